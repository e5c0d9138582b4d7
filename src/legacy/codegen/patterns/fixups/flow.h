// Fix-ups of jumps, and of the comparisons and selects that take the place of some. The examples
// are patterns of rows/flow.inc.
//
// When its fix-up runs, a row already has its operands and the condition of the first instruction
// that the pattern matched. Its type is float, so a comparison still needs typeOfSource: the type
// of what it compares. Only where the condition must be another does a fix-up set that too.
//
// `if (a < b) t = y; else t = x;` comes as four instructions:
//
//     match(ztSL_JMP, {1, 2, 3}, ...),          JMP.lt  then, a, b
//     match(ztSL_MOV, {4, 5, _}, ...),          MOV     t, x
//     match(ztSL_JMP, {6, _, _}, ...),          JMP     end
//     match(ztSL_MOV, {4, 7, _}, ...),    then: MOV     t, y
//                                         end:
//
// and becomes two:
//
//     emit(MC_OP_SET, {A, 2, 3, _}, all<typeOfSource, dropsJump<2>>),
//     emit(MC_OP_SELECT, {4, A, 7, 5}, all<condition<MC_COND_NZ>, typeOfSource>),
//
//     set.lt     r0, a, b
//     select.nz  t, r0, y, x
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"
#include "legacy/codegen/patterns/predicates/flow.h"

namespace tzc::cg {

// The jump that row kRow has matched is not emitted. If no other one leads to the same place, that
// is no label any more, and what stands there may join the instruction before it. In the example
// row 2 has the jump to `end`. The jump to `then` needs nothing: its label lies in the pattern.
template <uint32_t kRow>
ztSTATUS dropsJump(Row& row) {
    ztLINKTREE* tree = row.codegen->tree;
    const uint32_t jump = row.match->first + kRow, target = tree::jumpTarget(tree, jump);
    if (target >= tree->codeCount) return ztSTATUS_OK;
    ztLINKTREE_CODE_REF*& callers = tree->codeArray[target].callers;
    if (callers && callers->index == jump && !callers->next) callers = nullptr;
    return ztSTATUS_OK;
}

// ---- Conditions that differ from the matched one
//
//     inverseCondition      JMP.lt next, a, b    over a KILL         texkill.ge  a, b
//     exchangedCondition    JMP.lt next, t, b    over a MOV t, x     select.gt   t, b, t, x
//     zeroTest              JMP.gt then, a, 0    as in the example   select.gz   t, a, y, x

inline ztSTATUS setCondition(Row& row, uint32_t condition) {
    mcSet(row.inst, mcField::kCondition, condition);
    return typeOfSource(row);
}
inline ztSTATUS inverseCondition(Row& row) {
    return setCondition(row, machineCondition(inverseOf(row.first().target.condition)));
}
inline ztSTATUS exchangedCondition(Row& row) {
    return setCondition(row, withOperandsExchanged(machineCondition(row.first().target.condition)));
}
inline ztSTATUS zeroTest(Row& row) {
    uint32_t condition, tested;
    if (!findZeroTest({row.codegen, &row.first(), row.match->first}, &condition, &tested))
        return ztSTATUS_FAILED;
    return setCondition(row, condition);
}

// Of a SET. Whether a fragment is a helper stands in no register: the chip has a condition for it.
// So `SET.eq t, gl_HelperInvocation, 1` becomes set.hlp.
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

// ---- What a CMP of the chip gives where its condition holds: the constant in slot 2. It depends
// on the matched instruction, and on who reads the result:
//
//     SET, or CMP for a float    the program               placesOne              1 or 1.0
//     CMP for an integer         the program               placesAllOnes          all bits
//     CMP before a choice        a select that tests it    placesTrueForSelect    all bits, or -1.0
//     JMP                        a branch on floats        placesTrueForBranch    1.0

inline ztSTATUS placeTrue(Row& row, uint32_t bits) {
    TZC_TRY(placeConstant(row.codegen, row.inst, 2, bits));
    return typeOfSource(row);
}
inline constexpr uint32_t kHalfOne = 0x3C00;

inline ztSTATUS placesOne(Row& row) {
    const uint32_t format = row.first().target.format;
    return placeTrue(row, format == ztSL_FLOAT16 ? kHalfOne : sl::isFloat(format) ? kOne : 1);
}
inline ztSTATUS placesAllOnes(Row& row) {
    const uint32_t format = row.first().target.format;
    return placeTrue(row, format == ztSL_UINT8    ? UINT8_MAX
                          : format == ztSL_UINT16 ? UINT16_MAX
                                                  : UINT32_MAX);
}

// The last two go to a scratch register and are only tested, so any float but 0 would do. In
// dual-16 code a comparison of integers leaves there the low 16 bits of the constant. Those of 1.0
// and -1.0 are 0, so it takes the half 1.0.
inline ztSTATUS placeTestedFloat(Row& row, float value) {
    const bool keepsLowBits = row.codegen->isDual16 && !sl::isFloat(row.sourceFormat());
    return placeTrue(row, keepsLowBits ? kHalfOne : bitsOf(value));
}
inline ztSTATUS placesTrueForSelect(Row& row) {
    const bool isFloat = row.first().target.format == ztSL_FLOAT;
    return isFloat ? placeTestedFloat(row, -1) : placesAllOnes(row);
}
inline ztSTATUS placesTrueForBranch(Row& row) {
    return placeTestedFloat(row, 1);
}

// ---- Branches and calls

inline void setBranchTarget(Row& row) {
    const ztSL_INSTRUCTION& branch = row.first();
    row.codegen->branchTarget = branch.opcode == ztSL_CALL
                                    ? branch.target.index
                                    : tree::jumpTarget(row.codegen->tree, row.match->first);
}
// With the condition and the sources of the matched one.
inline ztSTATUS branchesAsMatched(Row& row) {
    setBranchTarget(row);
    return typeOfSource(row);
}

// Some chips branch on floats alone. There a CMP compares integers first, and the branch tests what
// it gives:
//
//     emit(MC_OP_CMP, {A4, 1, 2, K}, placesTrueForBranch),
//     emit(MC_OP_BRANCH, {_, A4, _, _}, branchesIfTrue),
//
// A jump on inequality is taken if one channel differs, and so is the branch with `ne 0`. Any other
// jump needs all channels, as `nz` does.
inline ztSTATUS branchesIfTrue(Row& row) {
    setBranchTarget(row);
    const bool tellsInequality = row.first().target.condition == ztSL_COND_NE;
    if (tellsInequality) TZC_TRY(placeValue(row, 1, {ztSL_FLOAT, 0}));
    mcSet(row.inst, mcField::kCondition, tellsInequality ? MC_COND_NE : MC_COND_NZ);
    return setType(row, ztSL_FLOAT);
}

}  // namespace tzc::cg
