// How pattern tables are written. A pattern is {match rows, replacement rows, flags}:
//
//     using namespace tzc::notation;
//     constexpr TZC_PATTERN kFloor[] = {
//         {{match(NUR_OP_FLOOR, o1, o2).when(chipHas<TZC_HW_FLOOR_CEIL_SIGN>)}, {},
//         TZC_PATTERN_KEEP},
//         {{match(NUR_OP_FLOOR, o1, o2)},
//          {emit(NUR_OP_FRAC, t1, o2),
//           emit(NUR_OP_SUB, o1, o2, t1)}},
//     };
//
// o1, o2 ... are matched operands, t1, t2 ... temporaries, and _ is a slot that nothing is copied
// into. o2(action) runs the action on the operand once the instruction is put together. A
// temporary has the type and the channels of the last matched destination, unless its row says
// otherwise; as a source it reads what the last row that wrote it has written.
#pragma once

#include <concepts>

#include "lower/engine/pattern.h"

namespace tzc::notation {

struct Slot {
    int8_t reference;
    PatternAction action = nullptr;

    constexpr Slot operator()(PatternAction then) const { return {reference, then}; }
};

inline constexpr Slot _{0};
inline constexpr Slot o1{1}, o2{2}, o3{3}, o4{4}, o5{5}, o6{6}, o7{7}, o8{8}, o9{9}, o10{10},
    o11{11}, o12{12};
inline constexpr Slot t1{-1}, t2{-2}, t3{-3}, t4{-4}, t5{-5}, t6{-6}, t7{-7}, t8{-8}, t9{-9},
    t10{-10}, t11{-11}, t12{-12}, t13{-13}, t14{-14}, t15{-15};

struct Condition {
    int8_t code;

    constexpr Condition(NUR_ConditionOp condition) : code(static_cast<int8_t>(condition)) {}
    constexpr explicit Condition(int8_t special) : code(special) {}
};

// In a replacement row: the condition of the first or of the second matched instruction.
inline constexpr Condition kSame{int8_t{-1}}, kSameAsSecond{int8_t{-2}};

struct MatchRow : TZC_PATTERN_MATCH_INST {
    template <class... Predicates>
    constexpr MatchRow when(Predicates... all) const {
        MatchRow row = *this;
        uint32_t count = 0;
        ((row.predicates[count++] = all), ...);
        return row;
    }
    template <class... Predicates>
    constexpr MatchRow whenAny(Predicates... some) const {
        MatchRow row = when(some...);
        row.needsOnlyOne = true;
        return row;
    }
};

struct ReplacementRow : TZC_PATTERN_REPLACE_INST {
    constexpr ReplacementRow typed(uint32_t word) const {
        ReplacementRow row = *this;
        row.typeWord = word;
        return row;
    }
    // A temporary gets the type and channels of this matched operand,
    constexpr ReplacementRow like(Slot operand) const {
        return typed(static_cast<uint32_t>(operand.reference));
    }
    // or the matched destination's component type and these channels.
    constexpr ReplacementRow only(NUR_Enable channels) const {
        return typed(kTypeHasChannels | static_cast<uint32_t>(channels));
    }
};

template <std::same_as<Slot>... Slots>
constexpr MatchRow match(uint32_t opcode, Condition condition, Slots... slots) {
    return {{{opcode, condition.code, {slots.reference...}}, false, {}}};
}
template <std::same_as<Slot>... Slots>
constexpr MatchRow match(uint32_t opcode, Slots... slots) {
    return match(opcode, Condition{kAnyCondition}, slots...);
}

template <std::same_as<Slot>... Slots>
constexpr ReplacementRow emit(uint32_t opcode, Condition condition, Slots... slots) {
    return {{{opcode, condition.code, {slots.reference...}}, 0, {slots.action...}}};
}
template <std::same_as<Slot>... Slots>
constexpr ReplacementRow emit(uint32_t opcode, Slots... slots) {
    return emit(opcode, NUR_COND_NONE, slots...);
}

}  // namespace tzc::notation
