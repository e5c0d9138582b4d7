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
inline bool testsZero(const Site& at) {
    return sl::isZeroTest(at.condition());
}
inline bool testsMsb(const Site& at) {
    return sl::isMsbTest(at.condition());
}
// Whether it is about the order or the equality of two sources.
inline bool comparesSources(const Site& at) {
    return at.condition() >= ztSL_COND_NE && at.condition() <= ztSL_COND_GE;
}

// ztSL_ALWAYS for a condition that has no inverse.
inline uint32_t inverseOf(uint32_t condition) {
    uint32_t inverse;
    return ztSL_InvertCondition(condition, &inverse) ? inverse : uint32_t{ztSL_ALWAYS};
}
inline bool isInvertible(const Site& at) {
    return inverseOf(at.condition()) != ztSL_ALWAYS;
}

// Compared with the condition of the instruction before.
inline bool hasSameCondition(const Site& at) {
    return at.condition() == at.at(-1).condition();
}
inline bool hasInverseCondition(const Site& at) {
    return isInvertible(at) && inverseOf(at.condition()) == at.at(-1).condition();
}

// The McCondition that holds of b and a when this one holds of a and b.
constexpr uint32_t withOperandsExchanged(uint32_t condition) {
    // GT and LT, which are 1 and 2, take each other's place, and so do GE and LE.
    if (condition < MC_COND_GT || condition > MC_COND_LE) return condition;
    return condition & 1 ? condition + 1 : condition - 1;
}

// The condition as a test of one source alone, and which source that is: `0 < b` tests source 1 for
// GZ. False when it compares two values of which none is 0.
inline bool findZeroTest(const Site& at, uint32_t* condition, uint32_t* tested) {
    const auto isZero = [&](uint32_t which) {
        return isFloatConstant(at, which, 0) || isIntegerConstant(at, which, 0);
    };
    *condition = machineCondition(at.condition());
    *tested = 0;
    if (testsZero(at) || testsMsb(at)) return true;
    if (*condition < MC_COND_GT || *condition > MC_COND_NE || (!isZero(0) && !isZero(1)))
        return false;
    *tested = isZero(0);
    constexpr uint32_t kAgainstZero[] = {
        MC_COND_GZ,   // for MC_COND_GT
        MC_COND_LZ,   // MC_COND_LT
        MC_COND_GEZ,  // MC_COND_GE
        MC_COND_LEZ,  // MC_COND_LE
        MC_COND_NOT,  // MC_COND_EQ: it holds of 0
        MC_COND_NZ,   // MC_COND_NE
    };
    *condition =
        kAgainstZero[(*tested ? withOperandsExchanged(*condition) : *condition) - MC_COND_GT];
    return true;
}
// Whether the source of this number is the one that is tested.
template <uint32_t kTested>
bool comparesWithZero(const Site& at) {
    uint32_t condition, tested;
    return findZeroTest(at, &condition, &tested) && tested == kTested;
}

// ---- Labels and jumps

// No jump leads here.
inline bool isNoLabel(const Site& at) {
    return !at.tree()->codeArray[at.index].callers;
}
inline bool isLabelOfOneJump(const Site& at) {
    const ztLINKTREE_CODE_REF* callers = at.tree()->codeArray[at.index].callers;
    return callers && !callers->next;
}

// It jumps over so many instructions, and no jump leads here.
template <uint32_t kCount>
bool skips(const Site& at) {
    return tree::jumpTarget(at.tree(), at.index) == at.index + 1 + kCount && isNoLabel(at);
}
// So that a choice by channels is one choice.
inline bool comparesOneChannel(const Site& at) {
    const auto isOneValue = [](const sl::Source& source) {
        return source.isConstant() || source.swizzle == source.x().swizzle;
    };
    return isOneValue(at.source(0)) && isOneValue(at.source(1));
}
inline constexpr Predicate isUnconditional = conditionIs<ztSL_ALWAYS>;
// The first jump of a choice between two values.
inline constexpr Predicate startsChoice = every<skips<2>, no<isUnconditional>, comparesOneChannel>;

// The first value of a choice, if a SELECT can give it: one of floats, but for kernels on some
// chips, or one of integers, but for chips with hasIntTypeField, which select them one channel at a
// time.
inline bool isSelectable(const Site& at) {
    if (at.format() != at.at(-1).source(0).format || !isNoLabel(at)) return false;
    if (at.format() == ztSL_FLOAT)
        return !every<isKernel, feature<TZC_HW_NO_KERNEL_SELECT_MOVE>>(at);
    return !at.codegen->hasIntTypeField && formatIs<ztSL_INT, ztSL_UINT>(at);
}
template <uint32_t kValue>
bool movesFloat(const Site& at) {
    return at.format() == ztSL_FLOAT && isFloatConstant(at, 0, kValue);
}

// A jump over a move into the very channel that it compares.
inline bool skipsMoveIntoCompared(const Site& at) {
    const sl::Source compared = at.source(0);
    const sl::Source moved = sl::targetOf(at.inst[1]).read();
    return every<comparesSources, readsFloat, skips<1>, comparesOneChannel>(at) &&
           moved.format == ztSL_FLOAT && sl::readsSame(compared, moved);
}

// Whether a kill with the opposite condition can do the work of a jump over a kill:
//
//     JMP.lt next, a, b     is taken if a < b holds for all channels
//     KILL
//
// becomes TEXKILL.ge a, b, which kills if a >= b holds for any: just when the jump is not taken.
// But JMP.ne is taken if its condition holds for any channel, so it must compare a single one.
inline bool invertsToKill(const Site& at) {
    return isInvertible(at) && (readsFloat(at) || at.codegen->hasIntJmpCompare) &&
           (at.condition() != ztSL_COND_NE || comparesOneChannel(at));
}

// Some older chips branch on floats alone, so a comparison of integers comes before the branch.
// Those with one of these two features take integers too.
inline bool comparesBeforeBranch(const Site& at) {
    return at.condition() != ztSL_ALWAYS && !sl::isFloat(at.source(0).format) &&
           !at.codegen->hasIntJmpCompare && !feature<TZC_HW_VERTEX_ID_INPUTS>(at);
}

// ---- Readers of the result

inline const ztLINKTREE_TEMP& resultOf(const Site& at) {
    return at.tree()->tempArray[sl::targetOf(*at.inst).number()];
}

inline bool hasModifyingReader(const ztLINKTREE* tree, const ztLINKTREE_TEMP& temp) {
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
// Of the temp, at most so many and at least so many, none of which negates it or takes its absolute
// value.
template <uint32_t kLeast, uint32_t kMost = kLeast>
bool hasPlainReaders(const Site& at) {
    uint32_t count = 0;
    for (const ztLINKTREE_ITEM* user = resultOf(at).users; user; user = user->next)
        if (++count > kMost) return false;
    return count >= kLeast && !hasModifyingReader(at.tree(), resultOf(at));
}
// The LOAD before an atomic is one with it, however often its temp serves.
inline bool hasOneReader(const Site& at) {
    if (at.inst->opcode == ztSL_LOAD) return at.tree()->codeArray[at.index].isGrouped();
    return hasPlainReaders<1>(at);
}
inline constexpr Predicate hasOneOrTwoReaders = hasPlainReaders<1, 2>;

// A float product that may become part of a MAD.
inline constexpr Predicate mayFuse =
    every<givesFloat, no<saturates>, no<option<ztOPTION_SPLIT_MAD>>>;
inline constexpr Predicate isFusable = every<mayFuse, hasOneReader>;

// What this one rounds is the absolute value of what the instruction before has read.
inline bool readsAbsoluteOfPrevious(const Site& at) {
    sl::Source absolute = at.at(-1).source(0);
    if (absolute.hasModifier()) return false;
    absolute.absolute = 1;
    return sl::readsSame(at.source(0), absolute);
}

// sign(a) * floor(abs(a)) is a truncation, for which one floor does when the result is an index,
// perhaps after it is scaled: no index is negative.
inline bool givesIndex(const Site& at) {
    const ztLINKTREE_TEMP& result = resultOf(at);
    if (at.source(0).swizzle != at.source(1).swizzle) return false;
    if (result.isIndexRegister) return true;
    if (!result.users || result.users->kind != ztITEM_INSTRUCTION) return false;
    const Site user = at.at(result.users->index - at.index);
    return user.inst->opcode == ztSL_MUL && resultOf(user).isIndexRegister;
}

// The correction that makes a quotient exact is long, so it must have room.
inline bool hasRoomForExactQuotient(const Site& at) {
    constexpr uint32_t kShortShader = 200, kLargeStateArea = 1024;
    return every<hasTypedIntegers, hasOneReader>(at) &&
           (at.tree()->codeCount < kShortShader || at.codegen->runsFromVideoMemory ||
            at.tree()->hwCaps.instStateAreaSize >= kLargeStateArea);
}

}  // namespace tzc::cg
