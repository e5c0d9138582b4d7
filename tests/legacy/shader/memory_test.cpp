// Every allocation fails in turn. There is a status each time, and the sanitizer sees no leak.
#include <gmock/gmock.h>

#include <functional>

#include "bed/chip.h"
#include "hep_test.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/samples.h"
#include "legacy/shader/shader.h"
#include "tzc/legacy/directive.h"
#include "tzc/legacy/merge.h"

using namespace tzc;

namespace {

// `work` throws at a failure, and arms the allocator when its preparations are done.
void failEachAllocation(const std::function<void(const std::function<void()>& arm)>& work) {
    useChip();
    hepTestCaptureConsole();
    uint64_t start = 0;
    // The first round lets nothing fail. `arm` notes the counter once the preparations are over,
    // so `count` covers the allocations of the tested calls alone.
    work([&] { start = hepTestAllocationCount(); });
    const uint64_t count = hepTestAllocationCount() - start;
    // A count of zero would skip the loop below, and the test would pass without having tried a
    // failure.
    ASSERT_GT(count, 0);
    // Round `successes` grants that many allocations and refuses the next one: with a count of 3,
    // the rounds 0, 1 and 2 fail the first, second and third. This holds as long as `work`
    // allocates equally often in each round.
    for (uint64_t successes = 0; successes < count; ++successes) {
        EXPECT_THROW(work([&] { hepTestFailAllocationsAfter(successes); }), std::runtime_error)
            << successes;
        // The limit must go before the next round, whose preparations run ahead of its own `arm`
        // and would otherwise meet the old limit.
        hepTestFailAllocationsAfter(kHepNeverFail);
    }
    hepTestTakeConsole();
}

// Arming comes first, so building the sample is tested as well. `require` turns a bad status into
// the exception that failEachAllocation expects, and the owning pointers release on the way out
// what had been built.
TEST(LegacyMemory, BuildingCopyingSavingAndLoading) {
    for (const auto make : {richVertexShader, richKernelProgram}) {
        failEachAllocation([&](auto arm) {
            arm();
            const LegacyShaderPtr shader = make();
            require(ztSHADER_InitTransformFeedbackVaryingInfo(shader.get()));
            copyLegacy(shader.get());
            ztSTATUS status;
            const LegacyShaderPtr loaded = loadLegacy(saveLegacy(shader.get()), &status);
            // The status is looked at before `loaded` is used, as a load that ran out of memory
            // has no shader to look into.
            require(status);
            if (loaded->kernelFunctionCount) require(ztSHADER_LoadKernel(loaded.get(), "first"));
        });
    }
}

// Who reads that a saved shader is damaged would look for the fault in the file.
TEST(LegacyMemory, LoadingBlamesNoFileForALackOfMemory) {
    for (const auto make : {richVertexShader, richKernelProgram}) {
        const std::string image = saveLegacy(make().get());
        // Beginning with the status that keeps the loop going makes the first round run. Each
        // round grants one more allocation until memory no longer is the trouble, and by then the
        // load must have succeeded.
        ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
        for (uint64_t successes = 0; status == ztSTATUS_OUT_OF_MEMORY; ++successes) {
            const LegacyShaderPtr shader = newShader(ztSHADER_TYPE_PRECOMPILED);
            const auto load = make == richVertexShader ? ztSHADER_Load : ztSHADER_LoadEx;
            hepTestCaptureConsole();
            // The limit spans the load alone, so a fresh shader can be made before it and the
            // console read after it.
            hepTestFailAllocationsAfter(successes);
            status = load(shader.get(), image.data(), image.size());
            hepTestFailAllocationsAfter(kHepNeverFail);
            EXPECT_EQ(hepTestTakeConsole().find("damaged"), std::string::npos) << successes;
        }
        EXPECT_EQ(status, ztSTATUS_OK);
    }
}

TEST(LegacyMemory, Inserting) {
    failEachAllocation([](auto arm) {
        const LegacyShaderPtr shader = richVertexShader();
        arm();
        // The emitter is made behind `arm`, so its own storage, the insertions at three places and
        // the move of code all take their turn at failing.
        sl::Emitter code(shader.get());
        const uint32_t label = code.before(2).newLabel();
        code.jump(label);
        code.after(5).define(label);
        code.atEnd().ret();
        require(code.finish());
        require(ztSHADER_MoveCodeListBeforeCode(shader.get(), 4, 0, 1));
    });
}

TEST(LegacyMemory, AJumpWithoutRoomIsNotThere) {
    ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
    for (uint64_t successes = 0; status != ztSTATUS_OK; ++successes) {
        // The bound ends the test if adding a single jump never succeeds.
        ASSERT_LT(successes, 10);
        const LegacyShaderPtr shader = newShader(ztSHADER_TYPE_VERTEX);
        hepTestFailAllocationsAfter(successes);
        status = ztSHADER_AddOpcodeConditional(shader.get(), ztSL_JMP, ztSL_ALWAYS, 3, 0);
        hepTestFailAllocationsAfter(kHepNeverFail);
        // The label is defined only for a jump that was added. If a refused jump had left a trace,
        // ztSHADER_Pack would meet a target without a label.
        if (status == ztSTATUS_OK) require(ztSHADER_AddLabel(shader.get(), 3));
        EXPECT_EQ(ztSHADER_Pack(shader.get()), ztSTATUS_OK) << successes;
    }
}

TEST(LegacyMemory, MergingShaders) {
    failEachAllocation([](auto arm) {
        const LegacyShaderPtr main =
            parseLegacy("vertex flags(0x800000)\nfunction f(out t1)\nCALL f");
        const LegacyShaderPtr other = parseLegacy(R"(vertex unpacked
            attribute float4 a
            uniform struct s[2] { float4 b }
            variable float4 v[2] = t2
            variable float4 result = t1
            variable float4 common = t9
            output float4 o = t10
            uniformblock Lights size(16) { float4 l offset(0) }
            storageblock data size(16)
            MOV t9, l
            MOV t10, t9
            function g() {
                RET
            }
            function f(out t1) {
                ADD v[1], a, "s[1].b"
                MOV t1, t2[1]
                MOV t2, a
                CALL g
                RET
            })");
        arm();
        ztSHADER *all[] = {main.get(), other.get()}, *merged;
        require(ztSHADER_MergeShader(2, all, &merged));
    });
}

TEST(LegacyMemory, MergingKernels) {
    // With a count of 1 the merge sees the first program alone, so copying a single input is
    // tested apart from joining two.
    for (const int32_t count : {1, 2}) {
        failEachAllocation([&](auto arm) {
            const LegacyShaderPtr first = richKernelProgram();
            const LegacyShaderPtr second = parseLegacy(
                "kernels constants(1) private(4)\nuniformblock b\nkernel k(int a = i9.x) "
                "{\nRET\n}");
            arm();
            ztSHADER *all[] = {first.get(), second.get()}, *merged;
            const ztSTATUS status = ztSHADER_MergeKernel(count, all, &merged);
            // The owner takes the result before the status is checked, because the exception from
            // `require` would otherwise leave a merged program unreleased.
            const LegacyShaderPtr owner(merged);
            require(status);
        });
    }
}

TEST(LegacyMemory, Directives) {
    failEachAllocation([](auto arm) {
        arm();
        ztPATCH_DIRECTIVE* list = nullptr;
        const ztNP2_TEXTURE_ENTRY entry{};
        ztSTATUS status = ztCreateDepthBiasDirective(&list);
        if (!failed(status)) status = ztCreateNP2TextureDirective(1, &entry, &list);
        // The list is destroyed before the creation status is checked. If the second directive
        // fails, the first is already in the list and would leak once `require` throws.
        require(ztDestroyPatchDirective(&list));
        require(status);
    });
}

}  // namespace
