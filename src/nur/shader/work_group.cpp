// The size of a work group, and what it leaves each thread of the chip's registers.
//
// Threads that wait for each other at a barrier must all have their registers at the same time.
// Each core runs four threads in step. A group of more threads than the cores run takes several
// *passes*, which share the registers: 64 threads on 4 cores take 4 passes, and each thread may
// have a quarter of the registers that it could have alone.
//
// Some memory is kept for every thread or group that may be there. These are more than have room at
// a time: they get their places in turn, and one that runs longer than the others still holds its
// own when as many have come and gone. So these counts are doubled.
#include <algorithm>

#include "config/chip.h"
#include "config/hw_limits.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"

using tzc::kThreadsPerCore;

namespace {

// With fewer, spilling may lack the registers that it needs itself.
constexpr uint32_t kEnoughRegisters = 8;

// Of one group of cores. In dual-16 mode each lane runs two threads, and counts twice.
uint32_t laneCount(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const uint32_t coreCount = hw->caps.threadBudget;
    return kThreadsPerCore * coreCount * (shader->dual16Mode ? 2 : 1);
}

// Never 0, so that one can divide by it.
uint32_t threadsAtATime(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    return std::max(laneCount(shader, hw), 1u);
}

uint32_t divideUp(uint64_t dividend, uint32_t divisor) {
    return static_cast<uint32_t>((dividend + divisor - 1) / divisor);
}

// How many times a lane has the registers of one thread, or of `passes` threads.
uint32_t roomInLane(const NUR_Shader* shader, const TZC_HW_CONFIG* hw, uint32_t passes = 1) {
    const uint64_t registers = uint64_t{std::max(shader->hwRegCount, 1u)} * passes;
    return static_cast<uint32_t>(hw->caps.tempRegFileSize / (kThreadsPerCore * registers));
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
    const uint32_t threads = threadsAtATime(shader, hw);
    uint32_t passes;
    if (shader->kind == NUR_SHADER_COMPUTE) {
        auto& layout = shader->layout.compute;
        if (!layout.isGroupSizeDeclared && !layout.isGroupSizeAdjusted) {
            layout.isGroupSizeAdjusted = 1;
            layout.defaultGroupSize = ztGetHWCaps()->assumedWorkGroupSize;
        }
        passes = divideUp(NUR_Shader_GetWorkGroupSize(shader), threads);
    } else if (shader->kind == NUR_SHADER_TC) {
        passes = divideUp(shader->layout.tess.outputVertexCount, threads);
    } else {
        return base;
    }
    // Where the kernel leaves the size open and the chip assumes none, the group is taken for a
    // small one.
    return base / std::max(passes, 1u);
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

// How many threads may be there: twice as many as have room.
uint32_t NUR_Shader_CalcConcurrentWorkItems(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    return std::max(2 * roomInLane(shader, hw) * laneCount(shader, hw), 2u);
}

// How many groups may be there: twice as many as have room. For example, with 16 lanes of 256
// registers, and 10 for each thread, 25 times 16 threads have room:
//
//     groups of 8 threads     so 50 groups have
//     groups of 40 threads    take 3 passes each, so 8 groups have. But when two passes of each
//                             have ended, others have come in their place: 24
uint32_t NUR_Shader_CalcConcurrentWorkGroups(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const uint32_t threads = threadsAtATime(shader, hw);
    const uint32_t items = std::max(NUR_Shader_GetWorkGroupSize(shader), 1u);
    const uint32_t passes = divideUp(items, threads);
    const uint32_t count = passes == 1 ? divideUp(uint64_t{threads} * roomInLane(shader, hw), items)
                                       : passes * roomInLane(shader, hw, passes);
    return std::max(2 * count, 2u);
}

// How many groups run at the same time; 0 when one takes several passes.
uint32_t NUR_Shader_CalcWorkGroupsPerCoreGroup(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    uint32_t count = threadsAtATime(shader, hw) / std::max(NUR_Shader_GetWorkGroupSize(shader), 1u);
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
