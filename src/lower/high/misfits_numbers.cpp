// Numbers that have the right type, but hardly the right value, such as 32 for a shift. Code that
// never runs may have them, so that is no error. warnOfNumbers() at the end is where to begin.
#include <algorithm>

#include "lower/high/misfits.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

void warnOfUndefined(const NUR_Inst* inst, const char* what, uint32_t number) {
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage %s %d, of which the result is not defined",
             nameOf(inst), stageName(functionOf(inst)->shader), what, static_cast<int>(number));
}

void warnOfShift(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const NUR_Operand* distance = inst->src[1];
    const uint32_t bits = 8 * builtinType(result.componentTypeId).byteSize;
    if (distance->kind == NUR_OPND_IMMEDIATE && distance->immediate >= bits)
        warnOfUndefined(inst, "shifts by", distance->immediate);
}

void warnOfDivision(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const NUR_Operand* divisor = inst->src[1];
    if (divisor->kind == NUR_OPND_IMMEDIATE && !divisor->immediate && !holdsFloats(&result))
        warnOfUndefined(inst, "divides by", 0);
}

// Whether the one is an int and the other a uint, and the number has the highest bit: it is below 0
// in the first type, and large in the second.
bool hasTwoMeanings(const NUR_Operand* number, const NUR_Operand* other) {
    if (number->kind != NUR_OPND_IMMEDIATE || !(number->immediate >> 31)) return false;
    const uint32_t a = typeInfo(number->typeId).componentTypeId,
                   b = typeInfo(other->typeId).componentTypeId;
    return (a == NUR_TYPE_INT && b == NUR_TYPE_UINT) || (a == NUR_TYPE_UINT && b == NUR_TYPE_INT);
}

// Of an operation whose result depends on the sign.
void warnOfTwoMeanings(const NUR_Inst* inst) {
    const NUR_Operand *a = inst->src[0], *b = inst->src[1];
    const NUR_Operand* number = hasTwoMeanings(a, b) ? a : hasTwoMeanings(b, a) ? b : nullptr;
    if (!number) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes an int and a uint, and one of them is %d or %u",
             nameOf(inst), stageName(functionOf(inst)->shader), static_cast<int>(number->immediate),
             number->immediate);
}

// Where so many bits from the first one on reach behind the last one of a number.
void warnOfBitsBehind(const NUR_Inst* inst, const NUR_Operand* first, const NUR_Operand* count,
                      const NUR_BuiltinTypeInfo& result) {
    const uint32_t bits = std::max(8u * builtinType(result.componentTypeId).byteSize, 32u);
    if (first->kind != NUR_OPND_IMMEDIATE || count->kind != NUR_OPND_IMMEDIATE ||
        uint64_t{first->immediate} + count->immediate <= bits)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes %d bits from bit %d on, and a number has %u", nameOf(inst),
             stageName(functionOf(inst)->shader), static_cast<int>(count->immediate),
             static_cast<int>(first->immediate), bits);
}

bool comparesWithOne(const NUR_Inst* inst) {
    return (inst->condition == NUR_COND_EQ || inst->condition == NUR_COND_NE) &&
           inst->src[1]->kind == NUR_OPND_IMMEDIATE && inst->src[1]->immediate == 1;
}

}  // namespace

void misfits::warnOfMask(const NUR_Inst* inst) {
    const NUR_Inst* before = inst->prev;
    if (!before || before->opcode != NUR_OP_COMPARE) return;
    const NUR_Operand *mask = before->dest, *source = inst->src[0];
    const bool readsMask = source->kind == NUR_OPND_SYMBOL && mask->kind == NUR_OPND_SYMBOL &&
                           source->symbol == mask->symbol &&
                           typeFlagsOf(source->typeId) & NUR_BUILTIN_BOOL;
    if (!readsMask || (inst->opcode != NUR_OP_CONVERT && !comparesWithOne(inst))) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes 1 for what is true in '%s', and COMPARE gives "
             "-1: see SET",
             nameOf(inst), stageName(functionOf(inst)->shader), nameOf(source->symbol));
}

void misfits::warnOfNumbers(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    switch (inst->opcode) {
        case NUR_OP_LSHIFT:
        case NUR_OP_RSHIFT:
        case NUR_OP_LOGICAL_RSHIFT:
            return warnOfShift(inst, result);
        case NUR_OP_DIV:
        case NUR_OP_MOD:
        case NUR_OP_REM:
        case NUR_OP_IMOD:
            warnOfDivision(inst, result);
            return warnOfTwoMeanings(inst);
        case NUR_OP_MIN:
        case NUR_OP_MAX:
            return warnOfTwoMeanings(inst);
        case NUR_OP_BITEXTRACT:
            return warnOfBitsBehind(inst, inst->src[1], inst->src[2], result);
        case NUR_OP_BITINSERT:
            return warnOfBitsBehind(inst, inst->src[2], inst->src[3], result);
        case NUR_OP_CONVERT:
            return warnOfMask(inst);
        default:
            return;
    }
}
