#include "legacy/opt/ltc/diamond.h"

#include "legacy/opt/passes/arithmetic.h"
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// The same temp, components, type and precision.
bool haveOneTarget(const ztSL_INSTRUCTION& a, const ztSL_INSTRUCTION& b) {
    return !std::memcmp(&a.target, &b.target, sizeof a.target);
}

// Both are equally long. Nobody may jump into them.
bool haveLikeArms(const Diamond& diamond) {
    const auto [first, second] = diamond.arms;
    for (const ztOPT_CODE *a = first, *b = second; b != diamond.join; a = a->next, b = b->next)
        if ((a != first && (a->jumpCount || b->jumpCount)) ||
            !haveOneTarget(a->instruction, b->instruction))
            return false;
    return true;
}

}  // namespace

// An if with an else. One that asks for equality may have the second form, a jump over a jump:
//
//             JMP.c  second              JMP.EQ first
//                                        JMP    second
//     first:  SIN  t, a          first:  SIN  t, a
//             JMP  join                  JMP  join         the `exit`
//     second: COS  t, b          second: COS  t, b
//     join:                      join:
std::optional<Diamond> opt::diamondAt(const ztOPT_CODE* jump) {
    const ztSL_INSTRUCTION& inst = jump->instruction;
    const uint32_t format = inst.source[0].format;
    const auto isComparable = [&](const ztSL_SOURCE& source) {
        return source.kind != ztSL_KIND_NONE && isScalar(source) && source.format == format &&
               !source.negate && !source.absolute;
    };
    // The driver's evaluator compares two words of one format, without modifiers. And nobody else
    // may jump to where this one goes, further down.
    if (inst.target.condition < ztSL_COND_NE || inst.target.condition > ztSL_COND_GE ||
        !isWord(format) || !std::ranges::all_of(inst.source, isComparable) ||
        jump->target->id <= jump->id || jump->target->jumpCount != 1)
        return std::nullopt;
    Diamond diamond = {{jump->next, jump->target}};
    if (isGoto(jump->next->instruction)) {  // the second form
        diamond = {{jump->target, jump->next->target}};
        if (inst.target.condition != ztSL_COND_EQ || jump->next->jumpCount ||
            jump->target != jump->next->next || diamond.arms[1]->jumpCount != 1)
            return std::nullopt;
    } else if (jump->next->jumpCount) {
        return std::nullopt;
    }
    if (diamond.arms[1]->id <= diamond.arms[0]->id) return std::nullopt;
    // The first arm ends in the exit, and the second is as long without one.
    const ztOPT_CODE* exit = diamond.arms[1]->prev;
    const uint32_t length = exit->id - diamond.arms[0]->id;
    if (!isGoto(exit->instruction) || exit->jumpCount ||
        exit->target->id != diamond.arms[1]->id + length)
        return std::nullopt;
    diamond.join = exit->target;
    return haveLikeArms(diamond) ? std::optional(diamond) : std::nullopt;
}
