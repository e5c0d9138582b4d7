// The slots of samplers, which are given out in a row.
#include <algorithm>

#include "codegen/uniforms/allocator.h"
#include "tzc/nur/query.h"

using namespace tzc;

// Where the stage's slots lie. With F slots for fragments and V for vertices:
//
//     a link has given out the slots            the stage's part, on some chips from the top down
//     each stage counts its own from 0          0 up to the stage's count
//     all stages share one row: fragment        0 up to F
//                               vertex          F up to F + V
//                               any other       0 up to F + V
TZC_ERR _tzcUA_GetSamplerRange(const NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                               SamplerRange* outRange) {
    const bool startsAtZero = tzcHW_HasFeature(hw, TZC_HW_SAMPLER_BASE_STATES);
    const bool isCompute = shader->kind == NUR_SHADER_COMPUTE;
    if (shader->isSamplerOffsetMode) {  // a link has given out the slots
        uint32_t count;
        TZC_TRY(NUR_Shader_CountSamplerRegs(shader, &count));
        const int64_t base = startsAtZero ? 0 : shader->samplerBase;
        const bool isDownward = !tzcHW_HasFeature(hw, TZC_HW_SAMPLERS_FROM_BOTTOM) &&
                                shader->kind != NUR_SHADER_FRAGMENT && !isCompute;
        *outRange = isDownward ? SamplerRange{base + count - 1, base, true}
                               : SamplerRange{base, base + count, false};
        return TZC_OK;
    }
    const uint32_t* counts = hw->caps.stageSamplerCount;
    const int64_t ofFragment = counts[TZC_PEP_STAGE_FRAGMENT];
    if (startsAtZero) {
        // NUR_ShaderKind_GetStageIndex() takes a compute shader for a vertex shader.
        const uint32_t stage = isCompute ? uint32_t{TZC_PEP_STAGE_COMPUTE}
                                         : NUR_ShaderKind_GetStageIndex(shader->kind);
        *outRange = {0, counts[stage], false};
    } else if (shader->kind == NUR_SHADER_FRAGMENT) {
        *outRange = {0, ofFragment, false};
    } else {
        *outRange = {shader->kind == NUR_SHADER_VERTEX ? ofFragment : 0,
                     ofFragment + counts[TZC_PEP_STAGE_VERTEX], false};
    }
    return TZC_OK;
}

TZC_ERR _tzcUA_PlaceSampler(UniformAllocation* run, NUR_Shader* shader, NUR_Symbol* sampler,
                            uint32_t minCount) {
    // A texel buffer whose descriptor lies in constant registers, as that of an image does. It is
    // a group of its own.
    if (sampler->flags & NUR_UNIFLAG_SAMPLER_AS_CONST && sampler->flags & NUR_UNIFLAG_USED) {
        return _tzcUA_PlaceUniformGroup(run, shader, sampler, kPlaceSampler);
    }
    SamplerRange& range = run->samplers;
    const int64_t count = std::max(elementCountOf(sampler), minCount);
    const int64_t slot = range.isDownward ? range.next + 1 - count : range.next;
    if (range.isDownward ? slot < range.limit : slot + count > range.limit) return kNoSamplerSlot;
    range.next += range.isDownward ? -count : count;
    sampler->uniform->hwReg = static_cast<int32_t>(slot);
    if (slot != sampler->uniform->requestedReg) shader->isSamplerRemapped = 1;
    return TZC_OK;
}
