// Predicates on conditions, on jumps, and on who reads a result.
//
// Most of those on jumps find a choice between two values, which comes as a jump over two
// instructions, a MOV, a jump over one, and a MOV. rows/flow.inc begins with an example.
#pragma once

#include "legacy/codegen/patterns/predicates/shapes.h"

namespace tzc::cg {

// ---- Conditions

template <uint32_t kCondition>
bool conditionIs(const Site& at) {
    return at.condition() == kCondition;
}
inline bool _ztCG_IsCondZeroTest(const Site& at) {
    return sl::isZeroTest(at.condition());
}
inline bool _ztCG_IsCondMsb(const Site& at) {
    return sl::isMsbTest(at.condition());
}
inline bool _ztCG_IsSameCondAsPrev(const Site& at) {
    return at.condition() == at.at(-1).condition();
}
// Whether it is about the order or the equality of two sources.
inline bool comparesSources(const Site& at) {
    return at.condition() >= ztSL_COND_NE && at.condition() <= ztSL_COND_GE;
}
// Always, for one that has none.
inline uint32_t inverseOf(uint32_t condition) {
    uint32_t inverse;
    return ztSL_InvertCondition(condition, &inverse) ? inverse : uint32_t{ztSL_ALWAYS};
}
inline bool isInvertible(const Site& at) {
    return inverseOf(at.condition()) != ztSL_ALWAYS;
}
inline bool _ztCG_IsInverseOfPrevCond(const Site& at) {
    return isInvertible(at) && inverseOf(at.condition()) == at.at(-1).condition();
}

// The McCondition that holds of b and a when this one holds of a and b.
constexpr uint32_t withOperandsExchanged(uint32_t condition) {
    // GT and LT, which are 1 and 2, take each other's place, and so do GE and LE.
    if (condition < MC_COND_GT || condition > MC_COND_LE) return condition;
    return condition & 1 ? condition + 1 : condition - 1;
}

// The condition as a test of one source alone, and which that is.
inline bool _ztCG_GetZeroCondition(const Site& at, uint32_t* condition, uint32_t* tested) {
    const auto isZero = [&](uint32_t which) {
        return _ztCG_IsFloatConstSource(at, which, 0) || _ztCG_IsIntConstSource(at, which, 0);
    };
    *condition = machineCondition(at.condition());
    *tested = 0;
    if (sl::isZeroTest(at.condition()) || sl::isMsbTest(at.condition())) return true;
    if (*condition < MC_COND_GT || *condition > MC_COND_NE || (!isZero(0) && !isZero(1)))
        return false;
    *tested = isZero(0);
    constexpr uint32_t kAgainstZero[] = {MC_COND_GZ,  MC_COND_LZ,  MC_COND_GEZ,
                                         MC_COND_LEZ, MC_COND_NOT, MC_COND_NZ};
    *condition =
        kAgainstZero[(*tested ? withOperandsExchanged(*condition) : *condition) - MC_COND_GT];
    return true;
}

// ---- Jumps

inline bool _ztCG_IsNotBranchTarget(const Site& at) {
    return !at.tree()->codeArray[at.index].callers;
}
inline bool _ztCG_HasOneIncomingBranch(const Site& at) {
    const ztLINKTREE_CODE_REF* callers = at.tree()->codeArray[at.index].callers;
    return callers && !callers->next;
}
template <uint32_t kCount>
bool skips(const Site& at) {
    return tree::jumpTarget(at.tree(), at.index) == at.index + 1 + kCount &&
           _ztCG_IsNotBranchTarget(at);
}
// Some older chips branch on floats alone. Those with one of these two features take integers too.
inline bool comparesBeforeBranch(const Site& at) {
    return at.condition() != ztSL_ALWAYS && !sl::isFloat(at.source(0).format) &&
           !at.codegen->hasIntJmpCompare && !feature<TZC_HW_VERTEX_ID_INPUTS>(at);
}
// So that a choice by channels is one choice.
inline bool comparesOneChannel(const Site& at) {
    const auto isOneValue = [](const sl::Source& source) {
        return source.isConstant() || source.swizzle == source.x().swizzle;
    };
    return isOneValue(at.source(0)) && isOneValue(at.source(1));
}
// A kill acts where any channel passes. Inverted, that is just where a jump is not taken, which
// goes by all channels. Only a jump on inequality goes by any, and so must compare a single one.
inline bool invertsToKill(const Site& at) {
    return isInvertible(at) && (_ztCG_IsFloatSource0(at) || at.codegen->hasIntJmpCompare) &&
           (at.condition() != ztSL_COND_NE || comparesOneChannel(at));
}
// Whether it compares the source of this number with 0.
template <uint32_t kTested>
bool testsAgainstZero(const Site& at) {
    uint32_t condition, tested;
    return _ztCG_GetZeroCondition(at, &condition, &tested) && tested == kTested;
}
template <uint32_t kValue>
bool movesFloat(const Site& at) {
    return at.format() == ztSL_FLOAT && _ztCG_IsFloatConstSource(at, 0, kValue);
}

// The move that becomes a select, behind the jump that skips it: one of floats, but for kernels on
// some chips, or one of integers, but for chips with hasIntTypeField, which select them one channel
// at a time.
inline bool _ztCG_IsSelectMove(const Site& at) {
    if (at.format() != at.at(-1).source(0).format || !_ztCG_IsNotBranchTarget(at)) return false;
    if (at.format() == ztSL_FLOAT)
        return !every<isKernel, feature<TZC_HW_NO_KERNEL_SELECT_MOVE>>(at);
    return !at.codegen->hasIntTypeField && _ztCG_IsIntTarget(at);
}

// A jump over a move into the very channel that it compares.
inline bool _ztCG_IsSelectJmp(const Site& at) {
    const sl::Source compared = at.source(0);
    const sl::Source moved = sl::targetOf(at.inst[1]).read();
    return every<comparesSources, _ztCG_IsFloatSource0, skips<1>, comparesOneChannel>(at) &&
           moved.format == ztSL_FLOAT && sl::readsSame(compared, moved);
}

// clang-format off
inline constexpr Predicate
    _ztCG_IsCondZ                 = conditionIs<ztSL_COND_Z>,
    _ztCG_IsCondNZ                = conditionIs<ztSL_COND_NZ>,
    _ztCG_IsUncondNotBranchTarget = every<conditionIs<ztSL_ALWAYS>, _ztCG_IsNotBranchTarget>,
    _ztCG_IsSkipOne               = every<conditionIs<ztSL_ALWAYS>, skips<1>>,
    _ztCG_IsSkipOneAny            = every<skips<1>, invertsToKill>,
    _ztCG_IsSkipTwoAny            = every<skips<2>, invertsToKill>,
    choosesMove                   = every<skips<2>, no<conditionIs<ztSL_ALWAYS>>, comparesOneChannel>,
    _ztCG_IsSkipTwoFloat          = every<choosesMove, _ztCG_IsFloatSource0>,
    _ztCG_IsSkipTwoInt            = every<choosesMove, no<_ztCG_IsFloatSource0>, supportsCL>,
    _ztCG_IsSkipTwoInvertible     = every<_ztCG_IsSkipTwoFloat, isInvertible>,
    _ztCG_IsZeroRightSkip         = every<choosesMove, testsAgainstZero<0>>,
    _ztCG_IsZeroCompareSkip       = every<choosesMove, testsAgainstZero<1>>,
    _ztCG_IsConstOneNotTarget     = every<movesFloat<1>, _ztCG_IsNotBranchTarget>,
    _ztCG_IsConstZeroNotTarget    = every<movesFloat<0>, _ztCG_IsNotBranchTarget>,
    _ztCG_IsOneBranchConstOne     = every<movesFloat<1>, _ztCG_HasOneIncomingBranch>,
    _ztCG_IsOneBranchConstZero    = every<movesFloat<0>, _ztCG_HasOneIncomingBranch>,
    _ztCG_IsSatNotBranchTarget    = every<saturates, _ztCG_IsNotBranchTarget>,
    _ztCG_IsNegSrc0NotBranchTarget = every<negates<0>, _ztCG_IsNotBranchTarget>,
    _ztCG_IsNegSrc1NotBranchTarget = every<negates<1>, _ztCG_IsNotBranchTarget>,
    // of the ADD behind a MULHI, which the row names
    _ztCG_IsPlainMulHiAdd         = every<no<flag<&ztCODEGEN::hasIntTypeField>>, _ztCG_IsNotBranchTarget>,
    _ztCG_IsAddrStoreLong1        = every<_ztCG_IsKernelStoreLong1, _ztCG_IsNotBranchTarget>,
    _ztCG_IsAddrStoreLong2        = every<_ztCG_IsKernelStoreLong2, _ztCG_IsNotBranchTarget>,
    _ztCG_IsSignedNarrowAdd       = every<_ztCG_IsSignedNarrowStore, _ztCG_IsNotBranchTarget>,
    _ztCG_IsUnsignedNarrowAdd     = every<_ztCG_IsUnsignedNarrowStore, _ztCG_IsNotBranchTarget>;
// clang-format on

// ---- Readers

inline const ztLINKTREE_TEMP& resultOf(const Site& at) {
    return at.tree()->tempArray[sl::targetOf(*at.inst).number()];
}

inline bool _ztCG_HasModifiedUse(const ztLINKTREE* tree, const ztLINKTREE_TEMP& temp) {
    for (const ztLINKTREE_ITEM* user : Chain(temp.users)) {
        if (user->kind != ztITEM_INSTRUCTION) continue;
        for (const uint32_t which : {0, 1}) {
            const sl::Source source = sl::sourceOf(tree->shader->code[user->index], which);
            if (source.isTemp() && source.number() == temp.index && source.hasModifier())
                return true;
        }
    }
    return false;
}
template <uint32_t kLeast, uint32_t kMost>
bool hasPlainUsers(const Site& at) {
    uint32_t count = 0;
    for (const ztLINKTREE_ITEM* user = resultOf(at).users; user; user = user->next)
        if (++count > kMost) return false;
    return count >= kLeast && !_ztCG_HasModifiedUse(at.tree(), resultOf(at));
}

// The LOAD before an atomic is one with it, however often its temp serves.
inline bool _ztCG_IsSingleUse(const Site& at) {
    if (at.inst->opcode == ztSL_LOAD) return at.tree()->codeArray[at.index].isGrouped();
    return hasPlainUsers<1, 1>(at);
}
inline bool _ztCG_IsPairUseConstZero(const Site& at) {
    return _ztCG_IsFloatConstSource(at, 0, 0) && hasPlainUsers<2, 2>(at);
}
inline bool _ztCG_IsAbsOfPrevSource(const Site& at) {
    sl::Source absolute = at.at(-1).source(0);
    if (absolute.hasModifier()) return false;
    absolute.absolute = 1;
    return sl::readsSame(at.source(0), absolute) && _ztCG_IsSingleUse(at);
}

// sign(a) * floor(abs(a)) is a truncation, for which one floor does when the result is an index,
// perhaps after it is scaled: no index is negative.
inline bool _ztCG_IsSignMulFloor(const Site& at) {
    const ztLINKTREE_TEMP& result = resultOf(at);
    if (at.source(0).swizzle != at.source(1).swizzle) return false;
    if (result.isIndexRegister) return true;
    if (!result.users || result.users->kind != ztITEM_INSTRUCTION) return false;
    const Site user = at.at(result.users->index - at.index);
    return user.inst->opcode == ztSL_MUL && resultOf(user).isIndexRegister;
}

// The correction that makes the quotient exact is long, so it must have room.
inline bool _ztCG_IsIntDivByRcp(const Site& at) {
    constexpr uint32_t kShortShader = 200, kLargeStateArea = 1024;
    return every<supportsCL, _ztCG_IsSingleUse>(at) &&
           (at.tree()->codeCount < kShortShader || at.codegen->useInstructionMemory ||
            at.tree()->hwCaps.instStateAreaSize >= kLargeStateArea);
}

inline bool readsConstant(const Site& at) {
    return at.source(0).isConstant() || at.source(1).isConstant();
}
inline bool readsMedium(const Site& at) {
    return at.source(0).precision == kMedium && at.source(1).precision == kMedium;
}

// clang-format off
inline constexpr Predicate
    _ztCG_IsSingleOrPairUse      = hasPlainUsers<1, 2>,
    _ztCG_IsIntSingleUse         = every<_ztCG_IsNonFloatTarget, _ztCG_IsSingleUse>,
    mayFuse                      = every<_ztCG_IsFloatTarget, no<saturates>, no<option<ztOPTION_SPLIT_MAD>>>,
    _ztCG_IsFusableMul           = every<mayFuse, _ztCG_IsSingleUse>,
    _ztCG_IsFmaSingleUse         = every<feature<TZC_HW_FMA>, _ztCG_IsSingleUse>,
    _ztCG_IsDual16SingleUseConst = every<isDual16, readsConstant, _ztCG_IsSingleUse>,
    _ztCG_IsDual16MediumDot      = every<isDual16, readsMedium, _ztCG_IsSingleUse>,
    _ztCG_IsDual16MulSub         = every<_ztCG_IsDual16HighSubUniform, _ztCG_IsFusableMul>;
// clang-format on

}  // namespace tzc::cg
