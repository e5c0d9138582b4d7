// What the tables of comparisons and of branches ask of a condition and its two operands.
#pragma once

#include "lower/patterns/common.h"
#include "nur/code/conditions.h"

namespace tzc {

inline bool isOneValue(const NUR_Operand* source) {
    const uint32_t kind = typeInfo(source).kind;
    return (kind == NUR_TYPEKIND_SCALAR || kind == NUR_TYPEKIND_VECTOR) && isReplicated(source);
}

// In OpenCL an order of floats is not: when one of them is no number, its opposite fails as well.
inline bool isReversible(PatternContext*, NUR_Inst* inst) {
    return isConditionReversible(inst);
}
// Whether the condition is greater, less, equal or their opposites.
inline bool comparesTwoValues(PatternContext*, NUR_Inst* inst) {
    return NUR_ConditionOp_IsTwoOperandCompare(inst->condition);
}

// ---- a selection that compares by itself, with 0: CSELECT.lz x, o2, a, b

inline void compareWithZero(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->condition = NUR_ConditionOp_ToCompareWithZero(inst->condition);
}
// Whether a comparison with 0 means the same when the 0 is left out: beside an int, a uint is
// compared as a signed number, and alone as an unsigned one.
inline bool comparesAlike(PatternContext*, NUR_Inst* inst) {
    return isSigned(inst->src[0]) == isSigned(inst->src[1]);
}

// A selection has the type of the value that it compares. As an integer it moves any bits, as a
// float only floats of that width.
inline bool suitsSource(const NUR_Inst* inst, const NUR_Operand* operand, uint32_t index) {
    const NUR_Operand* compared = inst->src[index];
    return isIntOrBool(compared) ||
           (isFloat(operand) && componentBytes(operand) == componentBytes(compared));
}
// Whether the destination suits this source of the first instruction.
template <uint32_t index>
bool suitsComparedSource(PatternContext* context, NUR_Inst* inst) {
    return suitsSource(context->matched, inst->dest, index);
}

}  // namespace tzc
