// Fix-ups of branches, and of the comparisons and selects that take the place of some. The examples
// are patterns of rows/flow.inc. "If a < b then t = y, else t = x" comes as four instructions:
//
//     match(ztSL_JMP, {1, 2, 3}, ...),          JMP.lt  then, a, b
//     match(ztSL_MOV, {4, 5, _}, ...),          MOV     t, x
//     match(ztSL_JMP, {6, _, _}, ...),          JMP     end
//     match(ztSL_MOV, {4, 7, _}, ...),    then: MOV     t, y
//         emit(MC_OP_SET, {A, 2, 3, _}, all<typeOfSource, dropsJump<2>>),
//         emit(MC_OP_SELECT, {4, A, 7, 5}, choosesMove),
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"
#include "legacy/codegen/patterns/predicates/flow.h"

namespace tzc::cg {

// ---- Jumps

// The branch, or call, goes where the matched one went.
inline ztSTATUS branchesAsMatched(Row& row) {
    const ztSL_INSTRUCTION& branch = row.first();
    row.codegen->branchTarget = branch.opcode == ztSL_CALL
                                    ? branch.target.index
                                    : tree::jumpTarget(row.codegen->tree, row.match->first);
    return typeOfSource(row);
}

// The jump that row kRow has matched is not emitted. If no other one leads to the same place, that
// is no label any more, and what stands there may join the instruction before it. In the example
// row 2 has the jump to `end`; the place of the other one, `then`, goes with the pattern.
template <uint32_t kRow>
ztSTATUS dropsJump(Row& row) {
    ztLINKTREE* tree = row.codegen->tree;
    const uint32_t jump = row.match->first + kRow, target = tree::jumpTarget(tree, jump);
    if (target >= tree->codeCount) return ztSTATUS_OK;
    ztLINKTREE_CODE_REF*& callers = tree->codeArray[target].callers;
    if (callers && callers->index == jump && !callers->next) callers = nullptr;
    return ztSTATUS_OK;
}

// ---- Conditions: that of the first matched instruction, as it is or changed

inline ztSTATUS setCondition(Row& row, uint32_t condition) {
    mcSet(row.inst, mcField::kCondition, condition);
    return typeOfSource(row);
}
inline ztSTATUS sameCondition(Row& row) {
    return setCondition(row, machineCondition(row.first().target.condition));
}
inline ztSTATUS inverseCondition(Row& row) {
    return setCondition(row, machineCondition(inverseOf(row.first().target.condition)));
}
// For sources that have changed places: a < b is b > a.
inline ztSTATUS exchangedCondition(Row& row) {
    return setCondition(row, withOperandsExchanged(machineCondition(row.first().target.condition)));
}
// As a test of one source alone: a > 0 is GZ of a.
inline ztSTATUS zeroTest(Row& row) {
    uint32_t condition, tested;
    if (!findZeroTest({row.codegen, &row.first(), row.match->first}, &condition, &tested))
        return ztSTATUS_FAILED;
    return setCondition(row, condition);
}

// The SELECT of the example: it goes by what the row before has written, and has the type of the
// moves between which the jump chose.
inline ztSTATUS choosesMove(Row& row) {
    mcSet(row.inst, mcField::kCondition, MC_COND_NZ);
    return setType(row, row.matched(1).target.format);
}

// Of a SET. Whether a fragment is a helper is a condition, not a register.
inline ztSTATUS comparesOrTellsHelper(Row& row) {
    const sl::Source a = sl::sourceOf(row.first(), 0), b = sl::sourceOf(row.first(), 1);
    const ztATTRIBUTE* attribute = a.kind == ztSL_KIND_ATTRIBUTE
                                       ? attributesOf(row.codegen->tree->shader).at(a.number())
                                       : nullptr;
    if (attribute && sl::isBuiltin(attribute, ztBUILTIN_HELPER_INVOCATION) &&
        row.first().target.condition == ztSL_COND_EQ && b.isConstant() && b.bits() == 1)
        return setCondition(row, MC_COND_HLP);
    return typeOfSource(row);
}

// ---- What a CMP gives where its condition holds: the constant in slot 2

inline ztSTATUS placeTrue(Row& row, uint32_t bits) {
    TZC_TRY(placeConstant(row.codegen, row.inst, 2, bits));
    return typeOfSource(row);
}
inline constexpr uint32_t kHalfOne = 0x3C00;
inline ztSTATUS placesOne(Row& row) {
    return placeTrue(row, row.format() == ztSL_FLOAT16 ? kHalfOne : kOne);
}
// Of a comparison of integers whose result is tested as a float. Dual-16 code keeps the low bits of
// what it gives.
inline ztSTATUS placesTestedOne(Row& row) {
    return placeTrue(row, row.codegen->isDual16 ? kHalfOne : kOne);
}
inline ztSTATUS placesOneOfTarget(Row& row) {
    return sl::isFloat(row.format()) ? placesOne(row) : placeTrue(row, 1);
}
// A float is only tested by a select, for which any number but 0 would do. Of -1.0 the low bits are
// 0, which are all that dual-16 code keeps in a comparison of integers.
inline ztSTATUS placesAllOnes(Row& row) {
    const uint32_t format = row.first().target.format;
    if (row.codegen->isDual16 && format == ztSL_FLOAT && !sl::isFloat(row.sourceFormat()))
        return placesTestedOne(row);
    return placeTrue(row, format == ztSL_FLOAT    ? bitsOf(-1)
                          : format == ztSL_UINT8  ? UINT8_MAX
                          : format == ztSL_UINT16 ? UINT16_MAX
                                                  : UINT32_MAX);
}

// The branch behind such a CMP, on chips that branch on floats alone. One channel that differs is
// enough for a branch on inequality; any other needs all.
inline ztSTATUS branchesIfTrue(Row& row) {
    const bool tellsInequality = row.first().target.condition == ztSL_COND_NE;
    TZC_TRY(branchesAsMatched(row));
    if (tellsInequality) TZC_TRY(placeValue(row, 1, {ztSL_FLOAT, 0}));
    mcSet(row.inst, mcField::kCondition, tellsInequality ? MC_COND_NE : MC_COND_NZ);
    return setType(row, ztSL_FLOAT);
}

}  // namespace tzc::cg
