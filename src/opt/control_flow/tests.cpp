// What conditional jumps ask for. A truth value may have come a long way: by moves, negations, and
// the mask of which a COMPARE is made a bool.
#include "opt/control_flow/tests.h"

#include "analysis/def_use/upkeep.h"
#include "nur/code/conditions.h"

namespace tzc {
namespace {

// Asks that the operand's 32 bits are the value itself. Moves, tests and literals can then be
// followed by register, channel and number alone, with no modifier, shift or index to work out.
bool isPlainWord(const NUR_Operand* operand) {
    const uint32_t typeId = wordTypeOf(operand->typeId);
    // The type is checked for 0 before its size is looked up.
    const bool fillsWord =
        typeId == NUR_TYPE_BOOL || (typeId && builtinType(typeId).byteSize == sizeof(uint32_t));
    return fillsWord && !isModifiedOrShifted(operand) && !isIndexed(operand);
}

//     CSELECT.selmsb  x, mask, 1, 0
bool isBoolOfMask(const NUR_Inst* inst) {
    const auto isNumber = [](const NUR_Operand* source, uint32_t number) {
        return source->kind == NUR_OPND_IMMEDIATE && source->immediate == number;
    };
    // The order of 1 and 0 matters: with 0, 1 the bool would be the opposite of the mask, and
    // comparisonBehind() has no way to tell its caller so.
    return inst->opcode == NUR_OP_CSELECT && inst->condition == NUR_COND_SELMSB &&
           isNumber(inst->src[1], 1) && isNumber(inst->src[2], 0) && isPlainWord(inst->src[0]) &&
           hasRegNumber(inst->src[0]) && isIntegerType(inst->dest->typeId) &&
           !isModifiedOrShifted(inst->dest);
}

}  // namespace

// ---- what a test asks for

bool isTest(const NUR_Inst* jump) {
    if (jump->opcode != NUR_OP_JMPC || !jump->srcCount) return false;
    const NUR_Operand* source = jump->src[0];
    // Exactly one channel, because placeTested() keeps just the first one.
    if (!hasRegNumber(source) || !isPlainWord(source) ||
        channelCount(channelsRead(jump, source)) != 1)
        return false;
    // outcomeFor() reads the number from src[1] unless the condition takes one operand, so it has
    // to be an immediate here.
    return isOneOperandCondition(jump->condition) ||
           (jump->srcCount > 1 && jump->src[1]->kind == NUR_OPND_IMMEDIATE &&
            isPlainWord(jump->src[1]));
}

// Call it only when isTest() holds. The flags keep their defaults: the place stands for what the
// channel holds.
Place placeTested(const NUR_Inst* jump) {
    return {regOf(jump->src[0]), firstChannel(channelsRead(jump, jump->src[0]))};
}

Verdict outcomeFor(const NUR_Inst* jump, uint32_t value) {
    const uint32_t typeId = wordTypeOf(jump->src[0]->typeId);
    // Each side is read by its own type. For a one-operand condition, the second value is a mere
    // filler.
    return isOneOperandCondition(jump->condition)
               ? evaluateCondition(jump->condition, value, typeId, 0, typeId)
               : evaluateCondition(jump->condition, value, typeId, jump->src[1]->immediate,
                                   wordTypeOf(jump->src[1]->typeId));
}

bool asksForTruth(const NUR_Inst* inst) {
    const uint32_t condition = inst->condition;
    // Floats are left out: -0.0 equals 0 though its bits are not all 0.
    if (!isIntegerType(inst->src[0]->typeId)) return false;
    if (condition == NUR_COND_NZ || condition == NUR_COND_NOT) return true;
    return (condition == NUR_COND_NE || condition == NUR_COND_EQ) && inst->srcCount > 1 &&
           inst->src[1]->kind == NUR_OPND_IMMEDIATE && !inst->src[1]->immediate &&
           isIntegerType(inst->src[1]->typeId);
}
// Means something only once asksForTruth() has held, since EQ may also compare with 5.
bool holdsForZero(const NUR_Inst* inst) {
    return inst->condition == NUR_COND_EQ || inst->condition == NUR_COND_NOT;
}

// ---- where that comes from

bool goBack(NUR_Inst* inst, Place& place) {
    // Has to come first, because a call may change registers that isWrittenBy() does not see. On
    // every false, the place is left as it was.
    if (isCall(inst)) return false;
    if (!place.isWrittenBy(inst)) return true;
    const bool isNot = inst->opcode == NUR_OP_LOGICAL_NOT;
    const bool isTruth = isNot || (inst->opcode == NUR_OP_SET && asksForTruth(inst));
    if ((inst->opcode != NUR_OP_MOV && !isTruth) || NUR_Inst_IsPartialDestWrite(inst)) return false;
    const NUR_Operand* source = inst->src[0];
    if (!isPlainWord(inst->dest) || !isPlainWord(source) ||
        (isTruth && !(isIntegerType(inst->dest->typeId) && isIntegerType(source->typeId))))
        return false;
    // The register and channel stay those of the instruction's destination, so a caller must look
    // at the literal before it goes back further.
    if (isLiteral(source)) {
        place.literal = source;
    } else if (!hasRegNumber(source)) {
        return false;
    } else {
        place.reg = regOf(source);
        // For MOV v.y, t.x the channel goes from 1 to 0.
        place.channel = nurSwizzleChannel(source->swizzle, place.channel);
    }
    // Two negations cancel out. Back over NOT x, y and then SET.eq y, z, 0, isNegated becomes true
    // and then false: with z = 7, y is 0 and x is 1.
    place.isNegated ^= isNot || (isTruth && holdsForZero(inst));
    place.isTruth |= isTruth;
    return true;
}

bool endsWalkBack(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LABEL || isCall(inst) || isEmit(inst);
}

// The writer must be one that writes the place. When null comes back, the place may already name
// the mask.
NUR_Inst* comparisonBehind(NUR_Inst* writer, Place& place) {
    const bool isMask = isBoolOfMask(writer);
    if (isMask) {
        place.reg = regOf(writer->src[0]);
        place.channel = nurSwizzleChannel(writer->src[0]->swizzle, place.channel);
        uint32_t looked = 0;
        // Starts above the select, which may write the very register that it reads the mask from.
        // The 65th instruction ends the search.
        do {
            writer = writer->prev;
            if (!writer || endsWalkBack(writer) || ++looked > kMostLookedAt) return nullptr;
        } while (!place.isWrittenBy(writer));
    }
    const uint32_t opcode = isMask ? NUR_OP_COMPARE : NUR_OP_SET;
    return writer->opcode == opcode && writer->srcCount == 2 &&
                   NUR_ConditionOp_IsTwoOperandCompare(writer->condition) &&
                   isIntegerType(writer->dest->typeId) && !isModifiedOrShifted(writer->dest)
               ? writer
               : nullptr;
}

bool isReadableAt(const NUR_Inst* jump, NUR_Inst* inst, NUR_Operand* source) {
    if (!wordTypeOf(source->typeId) || hasRunTimeIndex(source)) return false;
    if (isLiteral(source) || namesUniform(source)) return true;
    if (!hasRegNumber(source) || !(isPrivate(source) || namesInput(source))) return false;
    const Regs read = regsRead(inst, source);
    // Begins with the instruction itself, which may overwrite its own source, as SET.lt a, a, b
    // does. It must stand above the jump in the same list, or the walk would run off the end.
    for (; inst != jump; inst = inst->next) {
        if (regsWritten(inst).overlaps(read)) return false;
    }
    return true;
}

Verdict outcomeLike(const NUR_Inst* jump, bool isTaken, NUR_Inst* comparison, uint32_t channel) {
    if (jump->srcCount != 2) return Verdict::kUnknown;
    for (const uint32_t i : {0, 1}) {
        const Value compared = scalarOf(comparison->src[i], channel);
        // The comparison may work on several channels, so its sources are narrowed to the one
        // asked for. Sides are matched in order: JMPC.gt b, a tells nothing about SET.lt t, a, b.
        if (!NUR_Operand_Identical(jump->src[i], &compared.operand(), functionOf(jump)->shader) ||
            !isReadableAt(jump, comparison, comparison->src[i]))
            return Verdict::kUnknown;
    }
    if (jump->condition == comparison->condition) return isTaken ? Verdict::kTrue : Verdict::kFalse;
    // The opposite decides only where exactly one of the two conditions holds; with a NaN, neither
    // a < b nor a >= b does. Otherwise, when JMPC.ge a, b is not taken, SET.lt t, a, b was true.
    return isConditionReversible(comparison) &&
                   jump->condition == NUR_ConditionOp_Reverse(comparison->condition)
               ? (isTaken ? Verdict::kFalse : Verdict::kTrue)
               : Verdict::kUnknown;
}

}  // namespace tzc
