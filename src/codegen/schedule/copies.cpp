// A copy that is made while its original is still read takes a register of its own. Behind the last
// reader it can have the original's, and the move is gone:
//
//     MOV  c, a                 DP4  t, a, b
//     DP4  t, a, b              MOV  c, a
//     ADD  c.y, c.y, t          ADD  c.y, c.y, t
#include "codegen/schedule/dag.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/chains.h"

namespace tzc::is {
namespace {

// Whether both could stand for one register as long as neither is written again.
bool isPlainCopy(const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_MOV || inst->isKept) return false;
    const NUR_Operand *dest = inst->dest, *source = inst->src[0];
    return hasRegNumber(dest) && hasRegNumber(source) && !isIndexed(dest) && !isIndexed(source) &&
           !isModifiedOrShifted(dest) && !isModifiedOrShifted(source) &&
           NUR_Swizzle_KeepEnabledChannels(dest->swizzle, source->swizzle) == NUR_SWIZZLE_XYZW;
}

// Whether the operand is the register, or finds its own by what that holds. An element that is only
// chosen at run time may be any.
bool needsRegister(const NUR_Shader* shader, const NUR_Operand* operand, uint32_t reg) {
    const bool isChosen = namesSymbol(operand->kind) && isIndexedByRegister(operand);
    if (hasRegNumber(operand)) return isChosen || regOf(operand) + constantOffsetOf(operand) == reg;
    return isChosen && firstRegOf(symbolAt(shader, indexSymbolId(operand))) == reg;
}

// The last that reads the original, as long as the code runs straight on and touches neither what
// is copied nor the copy. Null if there is none close by.
NUR_Inst* lastReaderOfOriginal(NUR_Inst* copy) {
    constexpr uint32_t kClose = 8;
    const NUR_Shader* shader = functionOf(copy)->shader;
    const uint32_t original = regOf(copy->src[0]), other = regOf(copy->dest);
    NUR_Inst* last = nullptr;
    NUR_Inst* inst = copy->next;
    for (uint32_t i = 0; i < kClose && isInSameBlock(copy, inst); ++i, inst = inst->next) {
        if (endsStraightCode(inst) || mayTouchArray(inst) ||
            (inst->dest && (needsRegister(shader, inst->dest, original) ||
                            needsRegister(shader, inst->dest, other))))
            break;
        bool isOriginalRead = false, isCopyRead = false;
        forEachSource(inst, [&](const NUR_Operand* source) {
            isOriginalRead |= needsRegister(shader, source, original);
            isCopyRead |= needsRegister(shader, source, other);
        });
        if (isCopyRead) break;
        if (isOriginalRead) last = inst;
    }
    return last;
}

}  // namespace

TZC_ERR delayCopies(NUR_Function* function) {
    // From the end, so that each is moved once.
    NUR_Inst* previous;
    for (NUR_Inst* inst = lastInst(function); inst; inst = previous) {
        previous = inst->prev;
        NUR_Inst* reader = isPlainCopy(inst) ? lastReaderOfOriginal(inst) : nullptr;
        if (!reader || !isInSameBlock(reader, reader->next)) continue;
        TZC_TRY(NUR_Function_MoveInstructionBefore(function, reader->next, inst));
    }
    return TZC_OK;
}

}  // namespace tzc::is
