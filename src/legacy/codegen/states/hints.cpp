// What the hints tell a driver of a stage, but for what the states of its pipe say as well.
#include "legacy/codegen/states/states.h"
#include "legacy/shader/shader.h"
#include "link/states/values.h"
#include "tzc/exe_hints.h"

using namespace tzc;

namespace {

// A kernel has the slot of its own, or that of the vertex stage where it runs on that pipe: then
// its stageKind says so.
ztHINTS_STAGE_SLOT slotOf(const ztCODEGEN* codegen) {
    switch (codegen->stageKind) {
        case ztSHADER_TYPE_VERTEX:
            return ztHINTS_STAGE_VERTEX;
        case ztSHADER_TYPE_FRAGMENT:
            return ztHINTS_STAGE_FRAGMENT;
        case ztSHADER_TYPE_COMPUTE:
            return ztHINTS_STAGE_COMPUTE;
        default:
            return ztHINTS_STAGE_CL;
    }
}

// A bit for each group of opcodes, from bit 0 on: it is set if the code has one of them. The groups
// stand in the order in which TZC_HINT_middleMemoryUse and its like have their bits.
uint32_t census(const ztSHADER_INFO& info,
                std::initializer_list<std::initializer_list<uint32_t>> groups) {
    uint32_t bits = 0, bit = 1;
    for (const auto& group : groups) {
        for (const uint32_t opcode : group)
            if (info.opcodeCount[opcode]) bits |= bit;
        bit <<= 1;
    }
    return bits;
}

bool hasFlatInput(const ztLINKTREE* tree) {
    return attributesOf(tree->shader).find([&](const ztATTRIBUTE* attribute) {
        return tree->attributeArray[attribute->index].inUse &&
               std::ranges::count(attribute->componentModes, ztINTERPOLATE_FLAT);
    });
}

}  // namespace

namespace tzc::cg {

ztHINTS firstHints(const ztHW_CAPS& caps) {
    ztHINTS hints{};
    std::memset(hints.stageCodeSlots, 0xff, sizeof hints.stageCodeSlots);
    std::ranges::fill(hints.psOutputRegs, UINT32_MAX);
    hints.psPointCoordComp = hints.psRtIndexComp = hints.psPrimIdComp = UINT32_MAX;
    hints.psSpecialInputCode = UINT32_MAX;
    hints.unifiedConstMode = TZC_ALLOC_PACK_FLOAT;
    hints.vsInstEnd = hints.psInstStart = UINT32_MAX;
    hints.packedConstRegCount = hints.packedPsConstBase = UINT32_MAX;
    hints.gpipeSamplerBase = caps.stageSamplerBase[ztHINTS_STAGE_VERTEX];
    hints.psSamplerEnd = hints.gpipeSamplerBase - 1;
    return hints;
}

// Also reads what _ztCG_PlaceInputs() has put into the hints.
void noteInstructions(const ztCODEGEN* codegen, const ztSHADER_INFO& info, ztHINTS& hints) {
    const uint32_t slot = slotOf(codegen);
    hints.middleMemoryUse[slot] = hints.machineMemoryUse[slot] =
        census(info, {{ztSL_LOAD},
                      {ztSL_STORE, ztSL_STORE1},
                      {ztSL_IMAGE_RD, ztSL_IMAGE_RD_3D},
                      {ztSL_IMAGE_WR, ztSL_IMAGE_WR_3D},
                      {ztSL_ATOMADD, ztSL_ATOMSUB, ztSL_ATOMXCHG, ztSL_ATOMCMPXCHG, ztSL_ATOMMIN,
                       ztSL_ATOMMAX, ztSL_ATOMOR, ztSL_ATOMAND, ztSL_ATOMXOR}});
    hints.middleControlUse[slot] = hints.machineControlUse[slot] =
        census(info, {{ztSL_JMP, ztSL_JMP_ANY}, {ztSL_CALL}, {ztSL_KILL}});
    hints.middleTextureUse[slot] = hints.machineTextureUse[slot] = census(
        info,
        {{ztSL_TEXLD, ztSL_TEXLDP, ztSL_TEXLDPCF, ztSL_TEXLDPCFPROJ, ztSL_TEXLODQ, ztSL_TEXLD_U}});
    hints.computeBarrier = census(info, {{ztSL_BARRIER}});
    hints.psDsx = census(info, {{ztSL_DSX, ztSL_FWIDTH}});
    hints.psDsy = census(info, {{ztSL_DSY, ztSL_FWIDTH}});
    // Whether anything depends on which way y points.
    constexpr uint32_t kPositionY = 1, kPointCoordY = 4 + 1;
    hints.psFacingOrPos = hints.psInputMaskBytes[kPositionY] ||
                          hints.psInputMaskBytes[kPointCoordY] || hints.psFrontFacingIn ||
                          hints.psSamplePositionIn || hints.psDsx || hints.psDsy;
}

ztSTATUS noteStage(const ztLINKTREE* tree, const ztCODEGEN* codegen, ztHINTS& hints) {
    ztSHADER* shader = tree->shader;
    const uint32_t slot = slotOf(codegen);
    hints.programmedStages |= 1u << (codegen->isKernel ? uint32_t{ztHINTS_STAGE_CL} : slot);
    hints.samplerBaseOffsets[slot] =
        tree->hwCaps.stageSamplerBase[std::min<uint32_t>(slot, ztHINTS_STAGE_COMPUTE)];
    hints.disableEZ |= shader->disableEZ != 0;
    if (slot == ztHINTS_STAGE_VERTEX) {  // comes before the fragment stage
        hints.vsConstAddress = 4 * codegen->constantBase;
        hints.vsConstRegBase = hints.psFlatMode = 0;
        hints.positionMatrixChain = tree->positionMatrixChain;
        hints.positionMatrixCount = tree->positionMatrixCount;
        hints.positionWFromZ = tree->positionWFromZ;
    } else {
        std::ranges::fill(hints.psConstAddress, 4 * codegen->constantBase);
        std::ranges::fill(hints.psConstRegBase, 0);
        if (hasFlatInput(tree)) hints.psFlatMode = kFlatAsInGl;
    }
    if (!codegen->isKernel && !codegen->isCompute) return ztSTATUS_OK;
    // From a link of NUR these are something else: see hints.h.
    hints.computeHalfA = shader->layout.compute.localSize[0];
    hints.computeHalfB = shader->layout.compute.localSize[1];
    hints.computeHalfC = shader->layout.compute.localSize[2];
    return ztSHADER_GetComputeIdAttributeOrder(shader, &hints.computeIdOrder);
}

}  // namespace tzc::cg
