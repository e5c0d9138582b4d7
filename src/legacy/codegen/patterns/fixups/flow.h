// Fix-ups of branches, and of the comparisons and selects that take the place of some.
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"
#include "legacy/codegen/patterns/predicates/flow.h"

namespace tzc::cg {

// The emitter records the branch where it comes to lie.
inline ztSTATUS _ztCG_AddJumpRecord(Row& row) {
    const ztSL_INSTRUCTION& branch = row.first();
    row.codegen->branchTarget = branch.opcode == ztSL_CALL
                                    ? branch.target.index
                                    : tree::jumpTarget(row.codegen->tree, row.match->first);
    return _ztCG_SetTypeFromSource(row);
}

// The jump of this row is not emitted, so what it led to may be no label any more. In the names
// below Drop is the pattern's first instruction, and Drop3 its third; but _ztCG_SetCmpTrueDrop
// drops the third.
template <uint32_t kRow>
ztSTATUS _ztCG_DropBranchRecord(Row& row) {
    ztLINKTREE* tree = row.codegen->tree;
    const uint32_t jump = row.match->first + kRow, target = tree::jumpTarget(tree, jump);
    if (target >= tree->codeCount) return ztSTATUS_OK;
    // Where other jumps lead as well, it stays a label.
    ztLINKTREE_CODE_REF*& callers = tree->codeArray[target].callers;
    if (callers && callers->index == jump && !callers->next) callers = nullptr;
    return ztSTATUS_OK;
}

inline ztSTATUS setCondition(Row& row, uint32_t condition) {
    mcSet(row.inst, mcField::kCondition, condition);
    return _ztCG_SetTypeFromSource(row);
}
inline ztSTATUS _ztCG_SetCondFromZtsl(Row& row) {
    return setCondition(row, machineCondition(row.first().target.condition));
}
inline ztSTATUS _ztCG_SetInvCond(Row& row) {
    return setCondition(row, machineCondition(inverseOf(row.first().target.condition)));
}
inline ztSTATUS exchangedCondition(Row& row) {
    return setCondition(row, withOperandsExchanged(machineCondition(row.first().target.condition)));
}
inline ztSTATUS zeroCondition(Row& row) {
    uint32_t condition, tested;
    if (!_ztCG_GetZeroCondition({row.codegen, &row.first(), row.match->first}, &condition, &tested))
        return ztSTATUS_FAILED;
    return setCondition(row, condition);
}
// Of a SELECT that tests what the row before has written. Its type is that of the moves between
// which the matched jump chose; the first of them is the next instruction.
inline ztSTATUS _ztCG_SetCondNzNext(Row& row) {
    mcSet(row.inst, mcField::kCondition, MC_COND_NZ);
    return setType(row, row.matched(1).target.format);
}

// Whether a fragment is a helper is a condition, not a register.
inline ztSTATUS _ztCG_SetSetType(Row& row) {
    const sl::Source a = sl::sourceOf(row.first(), 0), b = sl::sourceOf(row.first(), 1);
    const ztATTRIBUTE* attribute = a.kind == ztSL_KIND_ATTRIBUTE
                                       ? attributesOf(row.codegen->tree->shader).at(a.number())
                                       : nullptr;
    if (attribute && sl::isBuiltin(attribute, ztBUILTIN_HELPER_INVOCATION) &&
        row.first().target.condition == ztSL_COND_EQ && b.isConstant() && b.bits() == 1)
        return setCondition(row, MC_COND_HLP);
    return _ztCG_SetTypeFromSource(row);
}

inline ztSTATUS giveIfTrue(Row& row, uint32_t bits) {
    TZC_TRY(placeConstant(row.codegen, row.inst, 2, bits));
    return _ztCG_SetTypeFromSource(row);
}
inline constexpr uint32_t kHalfOne = 0x3C00;
inline ztSTATUS _ztCG_SetCmpOne(Row& row) {
    return giveIfTrue(row, row.format() == ztSL_FLOAT16 ? kHalfOne : kOne);
}
// Of a comparison of integers whose result is tested as a float. Dual-16 code keeps the low bits of
// what it gives.
inline ztSTATUS _ztCG_SetCmpFloatOne(Row& row) {
    return giveIfTrue(row, row.codegen->isDual16 ? kHalfOne : kOne);
}
// Branches on what a comparison of floats has given. One channel that differs is enough for a
// branch on inequality; any other needs all.
inline ztSTATUS branchIfTrue(Row& row) {
    const bool tellsInequality = row.first().target.condition == ztSL_COND_NE;
    TZC_TRY(_ztCG_AddJumpRecord(row));
    if (tellsInequality) TZC_TRY(placeValue(row, 1, {ztSL_FLOAT, 0}));
    mcSet(row.inst, mcField::kCondition, tellsInequality ? MC_COND_NE : MC_COND_NZ);
    return setType(row, ztSL_FLOAT);
}
inline ztSTATUS _ztCG_SetTrueByTarget(Row& row) {
    return sl::isFloat(row.format()) ? _ztCG_SetCmpOne(row) : giveIfTrue(row, 1);
}
// A float is only tested by a select, for which any number but 0 would do. Of -1.0 the low bits are
// 0, which are all that dual-16 code keeps in a comparison of integers.
inline ztSTATUS _ztCG_SetCmpAllOnes(Row& row) {
    const uint32_t format = row.first().target.format;
    if (row.codegen->isDual16 && format == ztSL_FLOAT && !sl::isFloat(row.sourceFormat()))
        return _ztCG_SetCmpFloatOne(row);
    return giveIfTrue(row, format == ztSL_FLOAT    ? bitsOf(-1)
                           : format == ztSL_UINT8  ? UINT8_MAX
                           : format == ztSL_UINT16 ? UINT16_MAX
                                                   : UINT32_MAX);
}

// clang-format off
inline constexpr Fixup
    _ztCG_AddBranch           = _ztCG_AddJumpRecord,
    _ztCG_SetCondFromZeroTest = all<_ztCG_SetCondFromZtsl, keepsDenormals>,
    _ztCG_SetInvCondDrop      = all<_ztCG_SetInvCond, _ztCG_DropBranchRecord<0>>,
    _ztCG_SetSwappedCondDrop  = all<exchangedCondition, _ztCG_DropBranchRecord<0>>,
    _ztCG_SetInvCondDrop3     = all<_ztCG_SetInvCond, _ztCG_DropBranchRecord<2>>,
    _ztCG_SetCondDrop3        = all<_ztCG_SetCondFromZtsl, _ztCG_DropBranchRecord<2>>,
    _ztCG_SetZeroCondDrop3    = all<zeroCondition, _ztCG_DropBranchRecord<2>>,
    _ztCG_SetTypeDrop3        = all<_ztCG_SetTypeFromSource, _ztCG_DropBranchRecord<2>>,
    _ztCG_SetCmpTrueDrop      = all<constant<2, 1>, _ztCG_SetTypeDrop3>;
// clang-format on

}  // namespace tzc::cg
