// A select comes as two comparisons side by side, since a ztSL record has two sources, and becomes
// one instruction. docs/lowering.md explains the words of the tables.
#include "legacy/convert/patterns/lists.h"

namespace tzc::convert {

using namespace notation;

namespace {

// Two SETs or COMPAREs side by side that test one value against zero, in opposite ways, are a
// select: each gives its second source where its test holds. `x = v ? p : q` comes as
//
//     SET.NOT x, v, q                 CSELECT.NZ x, v, p, q
//     SET.NZ  x, v, p
//
// One that stands alone, such as `SET.LT x, a, b`, is a comparison and stays.

bool _tzcConv_IsZeroTestCondition(PatternContext*, NUR_Inst* inst) {
    return inst->condition >= NUR_COND_NOT && inst->condition <= NUR_COND_LZ;
}
bool _tzcConv_IsReversedCondition(PatternContext*, NUR_Inst* inst) {
    return inst->condition == NUR_ConditionOp_Reverse(inst->prev->condition);
}
// The tests of the highest bit have no opposite: the second half of a select repeats the first
// one's condition, and means elsewhere.
bool repeatsMsbTest(PatternContext*, NUR_Inst* inst) {
    return inst->condition >= NUR_COND_ANYMSB && inst->condition == inst->prev->condition;
}

// The same place is written after a look at the same bits, whatever the two take them for.
bool continuesSelect(PatternContext*, NUR_Inst* inst) {
    const NUR_Operand *a = inst->src[0], *b = inst->prev->src[0];
    const bool readsSame = isImmediate(a)
                               ? isImmediate(b) && a->immediate == b->immediate
                               : NUR_Operand_IsSameSymbolAndIndexing(a, b) &&
                                     a->swizzle == b->swizzle && a->modifier == b->modifier;
    return readsSame && isDefined(inst->src[1]) && isDefined(inst->prev->src[1]) &&
           NUR_Operand_IsSameSymbolAndIndexing(inst->dest, inst->prev->dest);
}

// `x = a < b ? b : other` comes as a comparison and a select, and SELECT does both at once:
//
//     SET.LT      holds, a, b         SET.LT    holds, a, b        which other code may read
//     COMPARE.NOT x, holds, other     SELECT.LT x, a, b, other
//     COMPARE.NZ  x, holds, b

bool comparesTwoWords(PatternContext*, NUR_Inst* inst) {
    const uint32_t component = componentOf(inst->src[0]);
    return NUR_ConditionOp_IsTwoOperandCompare(inst->condition) &&
           (component == NUR_TYPE_FLOAT || isInt32(inst->src[0])) &&
           componentOf(inst->src[1]) == component;
}
// A SELECT has one type for what it compares and what it gives.
bool givesComparedType(PatternContext* context, NUR_Inst* inst) {
    const uint32_t component = componentOf(context->matched->src[0]);
    return componentOf(inst->dest) == component && componentOf(inst->src[1]) == component &&
           typeInfo(inst->dest).regCount == 1;
}
constexpr auto _tzcConv_IsShiftBy31 = sourceIs<1, isInt32, hasBits<31>>;

constexpr Slot holds = o1, a = o2, b = o3, x = o4, other = o5, bit = o6;

// clang-format off
constexpr TZC_PATTERN kCompare[] = {
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(_tzcConv_IsZeroTestCondition),
      match(NUR_OP_COMPARE, o4, o5, o6).when(_tzcConv_IsReversedCondition, continuesSelect)},
     {emit(NUR_OP_CSELECT, kSame, o4, o2, o3, o6)}},
    {{match(NUR_OP_COMPARE, o1, o2, o3),
      match(NUR_OP_COMPARE, o4, o5, o6).when(repeatsMsbTest, continuesSelect)},
     {emit(NUR_OP_CSELECT, kSame, o4, o2, o3, o6)}},
    // A COMPARE gives a mask, and the select looks at its highest bit: x = a < b ? b : other
    {{match(NUR_OP_COMPARE, holds, a, b)
          .when(comparesTwoWords, destIs<isInt32>, sparesFirstSources),
      match(NUR_OP_RSHIFT, bit, holds, o7)
          .when(_tzcConv_IsShiftBy31, destIs<isInt32>, hasChannelsOfFirst, sparesFirstSources),
      match(NUR_OP_SET, NUR_COND_NOT, x, bit, other).when(hasChannelsOfFirst, givesComparedType),
      match(NUR_OP_SET, NUR_COND_NZ, x, bit, b).when(continuesSelect)},
     {emit(NUR_OP_COMPARE, kSame, holds, a, b),
      emit(NUR_OP_RSHIFT, bit, holds, o7),
      emit(NUR_OP_SELECT, kSame, x, a, b, other)}},
    // x = a < b ? a : b, which is b > a ? a : b
    {{match(NUR_OP_COMPARE, holds, a, b)
          .when(comparesTwoWords, destIs<isInt32>, sparesFirstSources),
      match(NUR_OP_RSHIFT, bit, holds, o7)
          .when(_tzcConv_IsShiftBy31, destIs<isInt32>, hasChannelsOfFirst, sparesFirstSources),
      match(NUR_OP_SET, NUR_COND_NOT, x, bit, b).when(hasChannelsOfFirst, givesComparedType),
      match(NUR_OP_SET, NUR_COND_NZ, x, bit, a).when(continuesSelect)},
     {emit(NUR_OP_COMPARE, kSame, holds, a, b),
      emit(NUR_OP_RSHIFT, bit, holds, o7),
      emit(NUR_OP_SELECT, kSame, x(swapCondition), b, a, b)}},
};

constexpr TZC_PATTERN kSet[] = {
    {{match(NUR_OP_SET, NUR_COND_NOT, o1, o2, o3),
      match(NUR_OP_SET, NUR_COND_NZ, o4, o5, o6).when(continuesSelect)},
     {emit(NUR_OP_CSELECT, NUR_COND_NZ, o4, o2, o6, o3)}},
    {{match(NUR_OP_SET, holds, a, b).when(comparesTwoWords, sparesFirstSources),
      match(NUR_OP_COMPARE, NUR_COND_NOT, x, holds, other)
          .when(hasChannelsOfFirst, givesComparedType),
      match(NUR_OP_COMPARE, NUR_COND_NZ, x, holds, b).when(continuesSelect)},
     {emit(NUR_OP_SET, kSame, holds, a, b),
      emit(NUR_OP_SELECT, kSame, x, a, b, other)}},
    // A move may stand between the comparison and the select, such as one that saves the old x.
    {{match(NUR_OP_SET, holds, a, b).when(comparesTwoWords, sparesFirstSources),
      match(NUR_OP_MOV, o6, o7)
          .when(sparesFirstSources, keepsFirstResult, unless<destIs<hasRunTimeIndex>>),
      match(NUR_OP_COMPARE, NUR_COND_NOT, x, holds, other)
          .when(hasChannelsOfFirst, givesComparedType),
      match(NUR_OP_COMPARE, NUR_COND_NZ, x, holds, b).when(continuesSelect)},
     {emit(NUR_OP_SET, kSame, holds, a, b),
      emit(NUR_OP_MOV, o6, o7),
      emit(NUR_OP_SELECT, kSame, x, a, b, other)}},
};
// clang-format on

}  // namespace

PatternList selectPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_COMPARE:
            return kCompare;
        case NUR_OP_SET:
            return kSet;
        default:
            return {};
    }
}

}  // namespace tzc::convert
