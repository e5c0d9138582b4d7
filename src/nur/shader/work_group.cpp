// The size of a work group, and what it leaves each thread of the chip's registers.
//
// Threads that wait for each other at a barrier must all have their registers at the same time.
// Each core runs four threads in step. A group of more threads than the cores run takes several
// *passes*, which share the registers: 64 threads on 4 cores take 4 passes, and each thread may
// have a quarter of the registers that it could have alone.
#include <algorithm>
#include <cmath>

#include "config/hw_limits.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"

namespace {

// Threads that a shader core runs in step.
constexpr uint32_t kThreadsInStep = 4;
// With fewer, spilling may lack the registers that it needs itself.
constexpr uint32_t kEnoughRegisters = 8;

// Threads that one group of cores runs at a time.
uint32_t threadsPerCoreGroup(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    return std::max(kThreadsInStep * hw->caps.threadBudget * (shader->dual16Mode ? 2 : 1), 1u);
}

float registersOf(const NUR_Shader* shader) {
    return static_cast<float>(std::max(shader->hwRegCount, 1u));
}

uint32_t passesNeeded(uint32_t items, uint32_t threads) {
    return static_cast<uint32_t>(
        std::ceil(static_cast<float>(items) / static_cast<float>(threads)));
}

float registersPerThreadGroup(const TZC_HW_CONFIG* hw) {
    return static_cast<float>(hw->caps.tempRegFileSize) / kThreadsInStep;
}

}  // namespace

uint32_t NUR_Shader_GetWorkGroupSize(const NUR_Shader* shader) {
    const auto& layout = shader->layout.compute;
    const bool isGraphicsCompute =
        shader->kind == NUR_SHADER_COMPUTE && shader->clientApi != NUR_API_CL;
    if (!isGraphicsCompute && !layout.isGroupSizeDeclared) return layout.defaultGroupSize;
    return layout.groupSize[0] * layout.groupSize[1] * layout.groupSize[2];
}

uint32_t NUR_Shader_IsWorkGroupSizeFixed(const NUR_Shader* shader) {
    return shader->kind != NUR_SHADER_COMPUTE || shader->layout.compute.isGroupSizeDeclared;
}

uint32_t NUR_Shader_IsRegCountLimitedByWorkGroup(const NUR_Shader* shader) {
    constexpr uint32_t kLimited =
        NUR_SHADERFLAG_BOUNDED_BY_GROUP | NUR_SHADERFLAG_BOUNDED_BY_GROUP_TOO;
    return (shader->flags & kLimited) != 0;
}

// A kernel that leaves the size of its groups open gets the assumed one here, since the answer
// depends on it.
uint32_t NUR_Shader_GetMaxRegCountForWorkGroup(NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const uint32_t base = tzcGetHwMaxTempRegCount(hw);
    if (!NUR_Shader_IsRegCountLimitedByWorkGroup(shader)) return base;
    const uint32_t threads = threadsPerCoreGroup(shader, hw);
    uint32_t passes;
    if (shader->kind == NUR_SHADER_COMPUTE) {
        auto& layout = shader->layout.compute;
        if (!layout.isGroupSizeDeclared && !layout.isGroupSizeAdjusted) {
            layout.isGroupSizeAdjusted = 1;
            layout.defaultGroupSize = ztGetHWCaps()->assumedWorkGroupSize;
        }
        passes = passesNeeded(NUR_Shader_GetWorkGroupSize(shader), threads);
    } else if (shader->kind == NUR_SHADER_TC) {
        passes = passesNeeded(shader->layout.tess.outputVertexCount, threads);
    } else {
        return base;
    }
    return passes ? base / passes : 0;
}

// Whether the group is to be cut and can be: when it leaves each thread too few registers, half as
// many threads can do the work of two invocations each.
uint32_t NUR_Shader_CheckEvenWorkGroupSize(NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    if (shader->kind != NUR_SHADER_COMPUTE ||
        NUR_Shader_GetMaxRegCountForWorkGroup(shader, hw) >= kEnoughRegisters) {
        return 0;
    }
    const uint32_t* size = shader->layout.compute.groupSize;
    if (!size[0]) return NUR_Shader_GetWorkGroupSize(shader) % 2 == 0;
    return size[0] % 2 == 0 || size[1] % 2 == 0 || size[2] % 2 == 0;
}

uint32_t NUR_Shader_CalcConcurrentWorkItems(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    auto count = static_cast<uint32_t>(registersPerThreadGroup(hw) / registersOf(shader));
    count *= (shader->dual16Mode ? 2 : 1) * hw->caps.threadBudget;
    return count ? 2 * kThreadsInStep * count : 2;
}

// How many groups may be there at a time. For example, with 256 registers, 10 for each thread, and
// 16 threads at a time, 25 times 16 threads have room:
//
//     groups of 8 threads     so 50 groups have
//     groups of 40 threads    take 3 passes each, so 8 groups have. But where only one thread is
//                             left, two of the passes have ended, and others have come: 24
//
// And groups find their places in turn, so that one that runs longer still holds its own when as
// many others have come and gone: hence twice as many.
uint32_t NUR_Shader_CalcConcurrentWorkGroups(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const uint32_t threads = threadsPerCoreGroup(shader, hw);
    const uint32_t items = std::max(NUR_Shader_GetWorkGroupSize(shader), 1u);
    const float file = registersPerThreadGroup(hw);
    const float registers = registersOf(shader);
    uint32_t count;
    if (threads >= items) {
        const double ready = static_cast<double>(threads) * std::trunc(file / registers);
        count = static_cast<uint32_t>(std::ceil(ready / items));
    } else {
        const float passes = static_cast<float>(passesNeeded(items, threads));
        count = static_cast<uint32_t>(passes * std::floor(file / (registers * passes)));
    }
    return count ? 2 * count : 2;
}

uint32_t NUR_Shader_CalcWorkGroupsPerCoreGroup(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    uint32_t count =
        threadsPerCoreGroup(shader, hw) / std::max(NUR_Shader_GetWorkGroupSize(shader), 1u);
    const uint32_t localSize = NUR_Shader_GetLocalMemorySize(shader);
    if (shader->flags & NUR_SHADERFLAG_LOCAL_MEMORY && localSize) {
        count = std::min(count, hw->caps.localMemorySize / localSize);
    }
    return count;
}

uint32_t NUR_Shader_AdjustWorkGroupSize(NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                                        uint32_t decrease, uint32_t step) {
    auto& layout = shader->layout.compute;
    if (shader->kind != NUR_SHADER_COMPUTE || shader->clientApi != NUR_API_CL ||
        layout.isGroupSizeDeclared) {
        return 0;
    }
    const int64_t size =
        int64_t{layout.defaultGroupSize} + (decrease ? -int64_t{step} : int64_t{step});
    if (size < int64_t{hw->caps.minWorkGroupSize} || size > int64_t{hw->caps.maxWorkGroupSize}) {
        return 0;
    }
    layout.isGroupSizeAdjusted = 1;
    layout.defaultGroupSize = static_cast<uint32_t>(size);
    return 1;
}
