// The execution hints of a stage: what the passes found out about it, in the profile's own codes.
#include "nur/shader/inst_usage.h"
#include "nur/shader/stage_layout.h"
#include "profile/sep/generate.h"
#include "tzc/nur/query.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Written as it stands to each evaluation stage outside Direct3D; no layout field of the shader
// lowers it.
constexpr uint32_t kMaxTessFactor = 64;

// Pairs a shader with the hint words that are filled from it, so that the functions below pass one
// object around. It owns neither, and both must outlive it.
class Hints {
  public:
    Hints(const NUR_Shader* shader, TZC_EXE_HINTS* hints) : shader(shader), hints_(hints) {}

    void set(TZC_HINT hint, uint32_t value) { tzcSetHint(hints_, hint, value); }
    // The masked bit is reduced to 0 or 1 before it is stored. A flag of weight 0x400 would
    // otherwise hand 1024 to the hint.
    void setFromFlag(TZC_HINT hint, uint32_t flag) { set(hint, (shader->flags & flag) != 0); }
    // For flags of the second word. Both words take a plain uint32_t, so the compiler will not
    // notice a NUR_SHADERFLAG2 constant that is passed to the method above.
    void setFromFlag2(TZC_HINT hint, uint32_t flag) { set(hint, (shader->flags2 & flag) != 0); }
    // By a table of the shader's own codes; one that is not in it leaves the hint 0.
    void translate(TZC_HINT hint, uint32_t code, std::initializer_list<uint32_t> table) {
        // The place in the table is the code. With three entries, code 2 picks the last one and
        // code 3 writes nothing.
        if (code < table.size()) set(hint, table.begin()[code]);
    }

    const NUR_Shader* const shader;

  private:
    TZC_EXE_HINTS* hints_;
};

// Where the driver's link is to put the samplers of the stage; below, its constants. Unless the
// program link has divided the samplers among the stages (budgetSamplers), each keeps to its own
// partition, which is TZC_ALLOC_UNIFIED.
uint32_t samplerMode(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    // This is asked first, so a shader with unified uniforms gets this mode whatever the hardware
    // offers and whatever was decided about its samplers.
    if (shader->isUnifiedUniforms) return TZC_ALLOC_GPIPE_BOTTOM_PS_TOP;
    if (!shader->isUnifiedSamplers) return TZC_ALLOC_UNIFIED;
    // Hardware that has both features gets the fixed mode, since this test comes before the one
    // for unified samplers.
    if (tzcHW_HasFeature(hw, TZC_HW_SAMPLERS_FROM_BOTTOM)) return TZC_ALLOC_FIXED;
    return tzcHW_HasFeature(hw, TZC_HW_UNIFIED_SAMPLERS) ? TZC_ALLOC_GPIPE_TOP_PS_BOTTOM
                                                         : TZC_ALLOC_UNIFIED;
}

// Follows the order of samplerMode, but isUnifiedSamplers plays no part: constants and samplers
// can end up in different modes.
uint32_t constantMode(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    if (shader->isUnifiedUniforms) return TZC_ALLOC_GPIPE_BOTTOM_PS_TOP;
    if (tzcHW_HasFeature(hw, TZC_HW_FIXED_CONST_ALLOC)) return TZC_ALLOC_FIXED;
    // Vulkan stays out of packing even on hardware with unified constant registers, and falls
    // through to TZC_ALLOC_UNIFIED.
    const bool isPacked =
        shader->clientKind != NUR_CLIENT_VK && tzcHW_HasFeature(hw, TZC_HW_UNIFIED_CONST_REGS);
    return isPacked ? TZC_ALLOC_PACK_FLOAT : TZC_ALLOC_UNIFIED;
}

void fillCommon(Hints& hints, const TZC_HW_CONFIG* hw) {
    const NUR_Shader* shader = hints.shader;
    // Direct3D counts as separate without the flag. The mask binds tighter than the `||`, and the
    // result is a bool, so the hint gets 0 or 1.
    hints.set(TZC_HINT_isSeparateProgram, shader->clientKind == NUR_CLIENT_D3D ||
                                              shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM);
    // The same three usages are recorded twice: here as they stood at the lowered middle level,
    // and below at the level of machine code.
    hints.set(TZC_HINT_middleMemoryUse, shader->instUsage[kMemoryUsage][NUR_LEVEL_MIDDLE_LOWERED]);
    hints.set(TZC_HINT_middleControlUse,
              shader->instUsage[kControlUsage][NUR_LEVEL_MIDDLE_LOWERED]);
    hints.set(TZC_HINT_middleTextureUse,
              shader->instUsage[kTextureUsage][NUR_LEVEL_MIDDLE_LOWERED]);
    hints.set(TZC_HINT_machineMemoryUse, shader->instUsage[kMemoryUsage][NUR_LEVEL_MACHINE]);
    hints.set(TZC_HINT_machineControlUse, shader->instUsage[kControlUsage][NUR_LEVEL_MACHINE]);
    hints.set(TZC_HINT_machineTextureUse, shader->instUsage[kTextureUsage][NUR_LEVEL_MACHINE]);

    hints.set(TZC_HINT_executeOnDual16, shader->dual16Mode);
    hints.set(TZC_HINT_allocCrByUnifiedMode, constantMode(shader, hw));
    hints.set(TZC_HINT_allocSrByUnifiedMode, samplerMode(shader, hw));
    hints.set(TZC_HINT_gprSpilled, shader->isRegSpilled);
    hints.set(TZC_HINT_gprSpillSize, shader->spillSize);
    hints.set(TZC_HINT_crSpilled, shader->isConstSpilled);
    hints.set(TZC_HINT_stageInfoRegNo, shader->stageInfoReg);
    hints.set(TZC_HINT_stageInfoChannel, shader->stageInfoChannel);
    hints.setFromFlag2(TZC_HINT_groupIdOffset, NUR_SHADERFLAG2_GROUP_ID_OFFSET);
    hints.setFromFlag2(TZC_HINT_robustAddresses, NUR_SHADERFLAG2_ROBUST_ADDRESSES);
}

void fillTessControl(Hints& hints) {
    const auto& layout = hints.shader->layout.tess;
    hints.set(TZC_HINT_inputCtrlPointCount, layout.inputVertexCount);
    hints.set(TZC_HINT_outputCtrlPointCount, layout.outputVertexCount);
    hints.setFromFlag(TZC_HINT_hsCompactPatchIo, NUR_SHADERFLAG_COMPACT_PATCH_IO);
    hints.set(TZC_HINT_readsOutputVertices, layout.isOutputVerticesRead);
}

void fillTessEvaluation(Hints& hints) {
    const auto& layout = hints.shader->layout.tess;
    // Set ahead of the return, so that Direct3D gets it too.
    hints.set(TZC_HINT_inputCtrlPointCount, layout.inputVertexCount);
    // There the control stage declares the rest.
    if (hints.shader->clientKind == NUR_CLIENT_D3D) return;
    // Several fields share layout.code, and tessField takes out one. The entries must keep the
    // order of the field's values: 0 is the triangle, 1 the quad, 2 the isoline.
    hints.translate(TZC_HINT_tessDomainType, tessField(layout.code, kTessDomain),
                    {TZC_TESS_DOMAIN_TRIANGLE, TZC_TESS_DOMAIN_QUAD, TZC_TESS_DOMAIN_ISOLINE});
    hints.translate(TZC_HINT_tessPartitionType, tessField(layout.code, kTessSpacing),
                    {TZC_TESS_PARTITION_INTEGER, TZC_TESS_PARTITION_FRACTIONAL_EVEN,
                     TZC_TESS_PARTITION_FRACTIONAL_ODD});
    hints.set(TZC_HINT_tessOutputPrim, NUR_Shader_GetTessOutputPrimitive(layout.code));
    hints.set(TZC_HINT_maxTessFactor, kMaxTessFactor);
}

void fillGeometry(Hints& hints) {
    const auto& layout = hints.shader->layout.geometry;
    hints.set(TZC_HINT_instanceCount, layout.invocations);
    hints.set(TZC_HINT_maxOutputVtxCount, layout.maxVertices);
    // The order has to match the codes of the input primitives, the adjacency forms included,
    // since the code itself is the index.
    hints.translate(TZC_HINT_inputPrim, layout.inputPrimitive,
                    {TZC_GS_INPUT_POINT, TZC_GS_INPUT_LINE, TZC_GS_INPUT_LINE_ADJ,
                     TZC_GS_INPUT_TRIANGLE, TZC_GS_INPUT_TRIANGLE_ADJ});
    hints.set(TZC_HINT_inputVtxCountPerPrim, verticesPerPrimitive(layout.inputPrimitive));
    // Points are not in the table, so they stay TZC_GS_OUTPUT_POINT_LIST.
    hints.translate(TZC_HINT_outputPrim, layout.outputPrimitive - NUR_GEOMETRY_LINE_STRIP,
                    {TZC_GS_OUTPUT_LINE_STRIP, TZC_GS_OUTPUT_TRIANGLE_STRIP});
    hints.setFromFlag(TZC_HINT_restartsStrips, NUR_SHADERFLAG_RESTARTS_STRIPS);
}

// Bit i is set when channel i has any usage at all: usages of 3, 0, 1, 0 give 0b0101, which is 5.
// The span may hold at most 32 channels, or the shift would leave the word.
uint32_t maskOf(std::span<const uint32_t> channelUsages) {
    uint32_t mask = 0;
    for (size_t i = 0; i < channelUsages.size(); ++i) mask |= (channelUsages[i] != 0) << i;
    return mask;
}

void fillFragment(Hints& hints) {
    const NUR_Shader* shader = hints.shader;
    hints.set(TZC_HINT_earlyPixelTestInRa, shader->isEarlyFragTest);
    hints.set(TZC_HINT_hasKill, shader->hasKill);
    hints.set(TZC_HINT_usesDsx, shader->usesDsx);
    hints.set(TZC_HINT_usesDsy, shader->usesDsy);
    // Taken from a flag, whereas usesDsy above comes from a field of its own; a change to one does
    // not reach the other.
    hints.setFromFlag2(TZC_HINT_takesDsy, NUR_SHADERFLAG2_USES_DSY);
    hints.set(TZC_HINT_psSpecialInputRegNo, shader->specialInputReg);
    hints.set(TZC_HINT_psSpecialInputChannel, shader->specialInputChannel);
    hints.setFromFlag(TZC_HINT_executeOnSampleFreq, NUR_SHADERFLAG_SAMPLE_RATE);
    hints.set(TZC_HINT_readsLastFragData, shader->lastFragData);
    hints.set(TZC_HINT_positionMask, maskOf(shader->positionUsage));
    hints.set(TZC_HINT_pointCoordMask, maskOf(shader->pointCoordUsage));
    hints.set(TZC_HINT_fragOutUsage, shader->fragOutUsage);
}

void fillCompute(Hints& hints) {
    const NUR_Shader* shader = hints.shader;
    const auto& layout = shader->layout.compute;
    // Only here is shader->state read. Other compute shaders, and kernels under Vulkan, leave
    // these two hints as they were.
    if (isOpenClKernel(shader) && shader->clientKind != NUR_CLIENT_VK) {
        hints.set(TZC_HINT_privateMemorySize, shader->privateMemorySize);
        hints.set(TZC_HINT_concurrentItems, shader->state->concurrentItems);
    }
    hints.set(TZC_HINT_localMemorySize, NUR_Shader_GetLocalMemorySize(shader));
    hints.set(TZC_HINT_concurrentGroups, shader->concurrentGroups);
    hints.set(TZC_HINT_groupsPerCores, shader->groupsPerCore);
    hints.set(TZC_HINT_workGroupSizeX, layout.groupSize[0]);
    hints.set(TZC_HINT_workGroupSizeY, layout.groupSize[1]);
    hints.set(TZC_HINT_workGroupSizeZ, layout.groupSize[2]);
    hints.set(TZC_HINT_workGroupSize, NUR_Shader_GetWorkGroupSize(shader));
    hints.set(TZC_HINT_useBarrier, shader->hasBarrier);
    hints.setFromFlag(TZC_HINT_chipSharedMemory, NUR_SHADERFLAG_LOCAL_MEMORY);
    hints.set(TZC_HINT_cutFactorX, layout.cutFactors[0]);
    hints.set(TZC_HINT_cutFactorY, layout.cutFactors[1]);
    hints.set(TZC_HINT_cutFactorZ, layout.cutFactors[2]);
}

}  // namespace

// Hints that do not apply are skipped, not cleared, so the words must be initialized beforehand,
// as TZC_SEPGEN_Perform does through tzcInitializeSEP.
void tzc::fillHints(const NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_EXE_HINTS* words) {
    Hints hints(shader, words);
    fillCommon(hints, hw);
    // A kind without a case, such as the vertex stage, keeps just the common hints.
    switch (shader->kind) {
        case NUR_SHADER_TC:
            return fillTessControl(hints);
        case NUR_SHADER_TE:
            return fillTessEvaluation(hints);
        case NUR_SHADER_GEOMETRY:
            return fillGeometry(hints);
        case NUR_SHADER_FRAGMENT:
            return fillFragment(hints);
        case NUR_SHADER_COMPUTE:
            return fillCompute(hints);
    }
}
