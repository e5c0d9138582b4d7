// From legacy shaders to the new linker and back: the stages are converted and linked, the shaders
// learn where their interface went, and the states become the caller's.
#include "legacy/link/bridge.h"

#include <utility>

#include "config/gates.h"
#include "config/patch_ids.h"
#include "legacy/convert/convert.h"
#include "legacy/link/phases.h"
#include "legacy/link/program_state.h"
#include "support/chunk_store.h"
#include "support/destroyed.h"
#include "support/dumper.h"
#include "tzc/debuginfo.h"
#include "tzc/driver_options.h"
#include "tzc/link.h"
#include "tzc/nur/api.h"
#include "tzc/shader_api.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// Indexed by TZC_PEP_STAGE.
constexpr uint32_t kKinds[] = {NUR_SHADER_VERTEX,   NUR_SHADER_TC,       NUR_SHADER_TE,
                               NUR_SHADER_GEOMETRY, NUR_SHADER_FRAGMENT, NUR_SHADER_COMPUTE};
constexpr uint32_t kWholeCompile = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN;
// Taken out as a set for ztLINK_REDUCED_OPTIMIZE, and only in linkProgram(): createKernel() does
// not look at that flag.
constexpr uint32_t kReducedPasses =
    TZC_DRIVER_COMMON_SUBEXPRESSIONS | TZC_DRIVER_DEAD_CODE | TZC_DRIVER_PEEPHOLE |
    TZC_DRIVER_COPY_PROPAGATION | TZC_DRIVER_CONSTANT_FOLDING | TZC_DRIVER_SCHEDULE |
    TZC_DRIVER_VECTORIZE | TZC_DRIVER_PACK_IO | TZC_DRIVER_FULL_ACTIVE_IO | TZC_DRIVER_DUAL16;

constexpr uint32_t when(bool holds, uint32_t bits) {
    return holds ? bits : 0;
}

// Owns all that the new linker is given and gives.
class Bridge {
  public:
    // `stages` is kept by reference, so it has to outlive the bridge. Without wanted states
    // `result_` stays null, though `states_` is still initialized and finalized.
    Bridge(const Stages& stages, uint32_t flags, bool wantsStates)
        : stages_(stages), flags_(flags), result_(wantsStates ? &states_ : nullptr) {}
    // `context_` points to `hw_` and `result_` to `states_` within the same object. A copy would
    // point into the first bridge, and both would destroy the same shaders.
    Bridge(const Bridge&) = delete;
    // Runs after a failure at any step too, so each part has to cope with what was never made. The
    // states go first, while the context they were made with and its `hw_` are still whole.
    ~Bridge() {
        (void)tzcFinalizeHwPipelineShadersStates(&context_, &states_);
        for (NUR_Shader* shader : converted_) {
            // Destroy ends what the shader holds, and the release below gives back the allocation
            // of the shader itself.
            if (shader) (void)NUR_Shader_Destroy(shader);
            sl::release(shader);
        }
        // Only createKernel() makes private data, and only when states are wanted.
        if (hw_.privateData) (void)tzcDestroyPrivateData(nullptr, hw_.privateData);
    }

    // Has to come first: the link calls take the converted shaders, `client_` and the initialized
    // states from here.
    ztSTATUS convert() {
        for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage)
            if (sourceOf(stage)) TZC_TRY(_ztBridgeConvertStage(stage));
        // The flag is set on the converted shader, since the link request has no field set for it.
        // It must be there before linkProgram() runs.
        NUR_Shader* fragment = converted_[TZC_PEP_STAGE_FRAGMENT];
        if (fragment && (flags_ & ztLINK_FRAGMENT_POST_PASS))
            fragment->flags |= NUR_SHADERFLAG_POST_PASS;
        return tzcInitializeHwPipelineShadersStates(&context_, &states_);
    }

    ztSTATUS linkProgram(bool isPipeline) {
        TZC_PROGRAM_LINK_PARAM request{};
        request.clientApi = client_;
        request.patchId = *ztGetPatchId();
        request.systemContext = &context_;
        request.compileFlags =
            kWholeCompile | when(flags_ & ztLINK_SEPARATE_STAGES, TZC_COMPILE_SEPARATE_STAGES) |
            when(sharesOutSamplers(isPipeline), TZC_COMPILE_SAMPLER_BUDGET) |
            when(flags_ & ztLINK_NO_DENORM_FLAG, TZC_COMPILE_NO_DENORM_FLAG) |
            when(flags_ & ztLINK_ROBUST_ACCESS, TZC_COMPILE_ROBUST_ACCESS) |
            when(flags_ & ztLINK_NO_UNIFIED_UNIFORMS, TZC_COMPILE_NO_UNIFIED_UNIFORMS) |
            when(isListed(kAnyUniformPrecisionApps, request.patchId),
                 TZC_COMPILE_ANY_UNIFORM_PRECISION) |
            when(isListed(kNoDual16RoundingApps, request.patchId), TZC_COMPILE_NO_DUAL16_ROUNDING);
        // A pipeline of stages moves no uniform to memory, and would not find those there.
        constexpr uint32_t kNoUniformBlocks = ztLINK_NO_UNIFORM_BLOCKS | ztLINK_SEPARATE_STAGES;
        // These bits name what is to be turned off. With ztLINK_SEPARATE_STAGES alone,
        // kNoUniformBlocks matches and just TZC_DRIVER_UNIFORM_BLOCKS is taken out; the same flag
        // has also set TZC_COMPILE_SEPARATE_STAGES above.
        request.driverOptionFlags =
            TZC_DRIVER_OFF(when(flags_ & kNoUniformBlocks, TZC_DRIVER_UNIFORM_BLOCKS) |
                           when(flags_ & ztLINK_NO_DUAL16, TZC_DRIVER_DUAL16) |
                           when(flags_ & ztLINK_REDUCED_OPTIMIZE, kReducedPasses) |
                           when(flags_ & ztLINK_NO_INLINE, TZC_DRIVER_INLINE));
        request.glslCaps = ztGetGLSLCaps();
        // Absent stages are copied as null. The request only borrows the pointers; the bridge
        // still destroys the shaders.
        std::ranges::copy(converted_, request.shaders);
        request.isValidated = when(flags_ & ztLINK_VALIDATED, 1);
        return tzcLinkProgram(&request, nullptr, result_);
    }

    ztSTATUS createKernel() {
        // For the functions that a kernel leaves to TZC_LINKINTLIB, which does nothing where only
        // the code is wanted.
        if (result_) TZC_TRY(tzcCreatePrivateData(nullptr, &hw_.privateData));
        TZC_COMPILE_PARAM request{};
        request.clientApi = client_;
        request.patchId = *ztGetPatchId();
        request.systemContext = &context_;
        request.compileFlags = kWholeCompile |
                               when(flags_ & ztLINK_NO_DENORM_FLAG, TZC_COMPILE_NO_DENORM_FLAG) |
                               when(flags_ & ztLINK_MULTI_GPU, TZC_COMPILE_MULTI_GPU);
        request.driverOptionFlags = TZC_DRIVER_INLINE;  // even with ztLINK_NO_INLINE
        request.shader = converted_[TZC_PEP_STAGE_COMPUTE];
        return tzcCreateKernel(&request, /*kep=*/nullptr, result_);
    }

    // Needs a finished link. It writes into the caller's own shaders stage by stage, so after a
    // failure the earlier stages are already changed. The hints filled in here are those that
    // handOver() duplicates, so it has to run before that.
    ztSTATUS convertBack() {
        for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
            NUR_Shader* linked = converted_[stage];
            if (!linked) continue;
            if (stage == TZC_PEP_STAGE_VERTEX) states_.hints.vertexShaderId = linked->id;
            // That of a compute shader goes there too.
            if (stage >= TZC_PEP_STAGE_FRAGMENT) states_.hints.fragmentShaderId = linked->id;
            TZC_TRY(tzcConvertNurShader2ZtShader(sourceOf(stage), linked, flags_));
            if (result_ && stage == TZC_PEP_STAGE_FRAGMENT)
                convert::numberColors(sourceOf(stage), linked, states_.hints);
        }
        const NUR_Shader* compute = converted_[TZC_PEP_STAGE_COMPUTE];
        if (result_ && compute && compute->debugInfo &&
            ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] >= ztDEBUG_TREE) {
            tzcDIDumpDIETree(compute->debugInfo, compute->debugInfo->cuDie, UINT32_MAX);
            tzcDIDumpLineTable(compute->debugInfo);
        }
        return ztSTATUS_OK;
    }

    // The buffers and the video memory change their owner.
    ztSTATUS handOver(ztPROGRAM_STATE* state) {
        // The copy of the hints is the one step here that can fail, so it comes first: on failure
        // `state` is untouched and `states_` still belongs to the destructor.
        ztHINTS* hints;
        TZC_TRY(sl::duplicate(&states_.hints, 1, &hints));
        forgetDestroyed(hints);
        warnOfHeldProgram(*state);
        // Leaves `states_` empty, so that the destructor does not finalize the buffers that the
        // caller now owns.
        const TZC_HW_PIPELINE_SHADERS_STATES made = std::exchange(states_, {});
        *state = {made.stateBufferSize, made.stateBuffer,    hints,
                  made.patchOffsets,    made.stateDeltaSize, made.stateDelta};
        return ztSTATUS_OK;
    }

  private:
    // The caller's array has another order than TZC_PEP_STAGE, and kPipelineOrder translates. Null
    // means that the program lacks the stage; convert() skips it, and its entry in `converted_`
    // stays null for all later steps.
    ztSHADER* sourceOf(uint32_t stage) const { return stages_[kPipelineOrder[stage]]; }

    // A driver knows the samplers of a pipeline by the numbers that they got stage by stage. Those
    // stay only where each stage counts upward from a base of its own.
    bool sharesOutSamplers(bool isPipeline) const {
        // Without wanted states the answer is false whatever the chip has. A program that is no
        // pipeline needs only unified samplers; a pipeline needs all three features.
        const auto has = [&](uint32_t feature) { return tzcHW_HasFeature(&hw_, feature); };
        return result_ && has(TZC_HW_UNIFIED_SAMPLERS) &&
               (!isPipeline ||
                (has(TZC_HW_SAMPLER_BASE_STATES) && has(TZC_HW_SAMPLERS_FROM_BOTTOM)));
    }

    ztSTATUS _ztBridgeConvertStage(uint32_t stage) {
        NUR_Shader* shader;
        TZC_TRY(sl::allocate(1, &shader));
        // Stored before anything else can fail, so that the destructor also frees a shader whose
        // construction or conversion went wrong.
        converted_[stage] = shader;
        TZC_TRY(
            tzcERR_ErrToStatus(NUR_Shader_Construct(/*unused=*/nullptr, kKinds[stage], shader)));
        TZC_TRY(tzcDoConvertZtShader2NurShader(sourceOf(stage), &hw_.caps, shader));
        // Each stage overwrites this, so the link request gets the client of the last one
        // converted.
        client_ = shader->clientKind;
        if (!ztSHADER_DumpCodeGenVerbose(sourceOf(stage))) return ztSTATUS_OK;
        return tzcERR_ErrToStatus(
            NUR_Shader_Dump(nullptr, "Converted NUR shader IR.", shader, true));
    }

    const Stages& stages_;
    uint32_t flags_;
    uint32_t client_ = 0;
    TZC_HW_CONFIG hw_ = {*ztGetHWCaps(), nullptr};
    // Holds the address of `hw_`, so private data that createKernel() adds later is seen through
    // the context as well.
    TZC_SYSTEM_CONTEXT context_ = {&hw_, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    // Indexed by TZC_PEP_STAGE, as kKinds is, and owned by the bridge.
    NUR_Shader* converted_[TZC_PEP_STAGE_COUNT] = {};
    TZC_HW_PIPELINE_SHADERS_STATES states_ = {};
    TZC_HW_PIPELINE_SHADERS_STATES* result_;  // null when the code is all that is wanted
};

}  // namespace

// Without a `state` only the caller's shaders are updated. With one, it is written only after
// every step before has succeeded.
ztSTATUS _ztLinkThroughNUR(const Stages& stages, bool isKernel, uint32_t flags,
                           ztPROGRAM_STATE* state, bool isPipeline) {
    const ChunkStore chunks;  // for the converted shaders too, which end with the bridge
    // Declared after `chunks` and so destroyed before it: the destructor still needs the converted
    // shaders' memory.
    Bridge bridge(stages, flags, state != nullptr);
    TZC_TRY(bridge.convert());
    TZC_TRY(isKernel ? bridge.createKernel() : bridge.linkProgram(isPipeline));
    TZC_TRY(bridge.convertBack());
    return state ? bridge.handOver(state) : ztSTATUS_OK;
}
