// Splits integer operations on chips with typed instructions. An instruction of the chip does so
// many channels at a time:
//
//                  hasIntTypeField   hasIntTypeField2, the later chips
//     quotients    one               one
//     products     one               one of 32 bits, two of 16, all of 8
//     all others   one               all
//
// integers.cpp does those that the chip does not have at all. Loads and atomics of these chips come
// through here as well: their results need a move.
#include "legacy/codegen/machine/emit.h"

#include "legacy/codegen/machine/integers.h"

using namespace tzc;
using namespace tzc::cg;
using namespace mcField;

namespace {

// The loads of a kernel all land in the one register that resources/inputs.cpp has set aside for
// them, and a move takes each value on. That is a rule of the chips; its reason is not known here.
ztSTATUS emitLoad(ztCODEGEN* codegen, TZC_MC_INST inst) {
    if (codegen->kernelLoadRegister < 0) return _ztCG_AppendInstruction(codegen, inst);
    TZC_MC_INST move = helper(inst, MC_OP_MOV);
    copyDest(move, inst);
    setDest(inst, codegen->kernelLoadRegister, maskOf(inst));
    _ztCG_NoteRegisterUse(codegen, codegen->kernelLoadRegister);
    _ztCG_SetSource(move, 2, readDest(inst));
    TZC_TRY(_ztCG_AppendInstruction(codegen, inst));
    return _ztCG_AppendInstruction(codegen, move);
}

// The move waits for the old value to arrive. With the workaround a compare-exchange already ends
// in such a move, from the scratch register that it writes (append.cpp).
ztSTATUS emitAtomic(ztCODEGEN* codegen, TZC_MC_INST inst) {
    TZC_TRY(_ztCG_AppendInstruction(codegen, inst));
    if (codegen->storesThroughDest && opcodeOf(inst) == MC_OP_ATOM_CMP_XCHG) return ztSTATUS_OK;
    TZC_MC_INST move = helper(inst, MC_OP_MOV);
    copyDest(move, inst);
    _ztCG_SetSource(move, 2, readDest(inst));
    return _ztCG_AppendInstruction(codegen, move);
}

// What one instruction does at a time.
enum class Split {
    AllChannels,
    TwoChannels,  // x and y, then z and w, whose opcode is the next one
    OneChannel,
    EmulatedChannel,  // one, by the steps of integers.cpp where the chip needs them
};

bool isProduct(uint32_t opcode) {
    return mcIsAny(opcode, MC_OP_IMULLO0, MC_OP_IMULLOSAT0, MC_OP_IMULHI0, MC_OP_IMADLO0,
                   MC_OP_IMADLOSAT0, MC_OP_IMADHI0, MC_OP_IMADHISAT0);
}

bool isOtherIntegerOperation(const TZC_MC_INST& inst) {
    const uint32_t opcode = opcodeOf(inst);
    return (opcode >= MC_OP_IABS && opcode <= MC_OP_NOT) ||
           mcIsAny(opcode, MC_OP_I2F, MC_OP_F2I, MC_OP_F2IRND, MC_OP_IADDSAT) ||
           (opcode == MC_OP_ADD && typeOf(inst) != MC_TYPE_F32);
}

// By the table at the top.
Split splitOf(const ztCODEGEN* codegen, const TZC_MC_INST& inst) {
    const bool isMultiplied = isProduct(opcodeOf(inst));
    if (!codegen->hasIntTypeField2)
        return isMultiplied || isOtherIntegerOperation(inst) ? Split::EmulatedChannel
                                                             : Split::AllChannels;
    const uint32_t width = integerWidthOf(typeOf(inst));
    if (!isMultiplied || width == 8) return Split::AllChannels;
    return width == 16 ? Split::TwoChannels : Split::OneChannel;
}

// The part that writes `mask` and reads the positions that `outer` says.
ztSTATUS _ztCG_EmitMasked(ztCODEGEN* codegen, TZC_MC_INST inst, uint32_t mask, uint32_t outer,
                          Split split) {
    if (!(maskOf(inst) & mask)) return ztSTATUS_OK;
    mcSet(inst, kWriteMask, maskOf(inst) & mask);
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) reswizzle(inst, slot, outer);
    return split == Split::EmulatedChannel ? _ztCG_EmitNarrowInteger(codegen, inst)
                                           : _ztCG_AppendInstruction(codegen, inst);
}

// The parts run one after the other, so none may read what an earlier one has written.
ztSTATUS _ztCG_EmitSplit(ztCODEGEN* codegen, TZC_MC_INST inst, Split split) {
    TZC_TRY(readOneConstantRegister(codegen, inst));
    TZC_TRY(separateSources(codegen, inst));
    if (split != Split::TwoChannels) {
        for (const uint32_t channel : {X, Y, Z, W})
            TZC_TRY(_ztCG_EmitMasked(codegen, inst, 1u << channel, sl::replicate(channel), split));
        return ztSTATUS_OK;
    }
    for (const uint32_t half : {0, 1}) {
        TZC_TRY(_ztCG_EmitMasked(codegen, inst, ztSL_ENABLE_XY << 2 * half,
                                 _ztCG_ReplicateHalf(kMcSwizzleXyzw, half), split));
        mcSetOpcode(opcodeOf(inst) + 1, &inst);
    }
    return ztSTATUS_OK;
}

// The divider reads no constant register.
ztSTATUS emitDivision(ztCODEGEN* codegen, TZC_MC_INST inst) {
    for (const uint32_t slot : {0, 1})
        if (reads(inst, slot, MC_SRC_UNIFORM))
            TZC_TRY(_ztCG_CopySourceToScratch(codegen, inst, slot));
    return _ztCG_EmitSplit(codegen, inst, Split::EmulatedChannel);
}

}  // namespace

ztSTATUS _ztCG_EmitInstruction(ztCODEGEN* codegen, TZC_MC_INST inst) {
    if (!codegen->hasTypedIntegers) return _ztCG_AppendInstruction(codegen, inst);
    const uint32_t opcode = opcodeOf(inst);
    if (opcode == MC_OP_LOAD) return emitLoad(codegen, inst);
    if (codegen->hasIntTypeField2 && mcIsAtomic(opcode)) return emitAtomic(codegen, inst);
    if (mcIsAny(opcode, MC_OP_IDIV0, MC_OP_IMOD0)) return emitDivision(codegen, inst);
    const Split split = splitOf(codegen, inst);
    return split == Split::AllChannels ? _ztCG_AppendInstruction(codegen, inst)
                                       : _ztCG_EmitSplit(codegen, inst, split);
}
