// A source that the instruction would misread by its own type first goes through a move, which has
// the type of the source. misread.cpp tells when, and why. An example is
// `SUB t4, t2, -i6`, where i6 is an integer in r6. Its row is emit(MC_OP_ADD, {1, 2, _, -3}):
//
//     add  r4, r2, r6             mov.s32  r0, -r6
//                                 add      r4, r2, -r0
//
// So the source has a minus, and so has its name in the row. On the left they cancel out. On the
// right the move has that of the source, and the instruction keeps that of the row.
#include "legacy/codegen/engine/misread.h"
#include "legacy/codegen/engine/send.h"

namespace tzc::cg {
namespace {

uint32_t typeOfSource(const Row& row, uint32_t slot) {
    const sl::Source& operand = row.operands[slot];
    if (operand.kind) return _ztCG_TypeOfFormat(operand.format);
    // A constant that a fix-up has placed, or a scratch register.
    return row.givesResult ? _ztCG_TypeOfFormat(row.format()) : typeOf(row.inst);
}

ztSTATUS readThroughMove(Row& row, uint32_t slot, uint32_t type, bool keeps32Bits) {
    const sl::Source operand = row.operands[slot];
    TZC_MC_SRC source = sourceIn(row.inst, slot);
    const bool isNegatedByRow = source.negate != operand.negate;
    source.negate = operand.negate;

    uint32_t scratch;
    TZC_TRY(takeScratch(row.codegen, ztSL_ENABLE_XYZW, &scratch));
    TZC_MC_INST move = helper(row.inst, MC_OP_MOV, type);
    setDest(move, scratch, ztSL_ENABLE_XYZW);
    mcSet(move, mcField::kDestHighPrecision, keeps32Bits);
    _ztCG_SetSource(move, 2, source);
    TZC_TRY(emitMoveToScratch(row.codegen, *row.match, move, operand));

    const uint32_t kind = keeps32Bits ? MC_SRC_HIGH_TEMP : MC_SRC_TEMP;
    _ztCG_SetSource(row.inst, slot, registerSource(kind, scratch, kMcSwizzleXyzw));
    if (keeps32Bits) row.operands[slot] = {};  // no pair: each thread has its own scratch register
    if (isNegatedByRow) _ztCG_SetSourceNeg(row.inst, slot);
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS rereadSources(Row& row) {
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) {
        if (!readsRegister(row.inst, slot)) continue;
        const uint32_t type = typeOfSource(row, slot);
        const Misreading misreading = misreadingOf(row, slot, type);
        if (misreading == Misreading::None) continue;
        // sendInstruction() sees to it that this is for one thread.
        const bool keeps32Bits = slot && choosesForPair(row) && misreading != Misreading::Exactness;
        TZC_TRY(readThroughMove(row, slot, type, keeps32Bits));
        // A small integer that the move has cut is a denormal half to an instruction of floats, and
        // this keeps those.
        if (misreading == Misreading::Width && !keeps32Bits && row.codegen->hasIsaExtensions)
            mcSet(row.inst, mcField::kDenorm, 1);
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::cg
