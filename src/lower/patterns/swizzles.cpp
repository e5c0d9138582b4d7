// SWIZZLE moves the components of a packed vector about: packed.h says how its selectors and its
// mask are read. The chip does so within one register, and 16 shorts take two. Then each register
// of the result gets its components from each of the value by a SWIZZLE of its own:
//
//     d = 16 shorts of v    becomes    low half of d  from the low half of v
//                                      high half of d from the low half of v
//                                      low half of d  from the high half of v
//                                      high half of d from the high half of v
//
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/packed.h"
#include "lower/patterns/wide.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// ---- the selectors and the mask of one such part

constexpr uint32_t kShortBytes = 2;
constexpr uint32_t kShortsPerRegister = kRegisterBytes / kShortBytes;

enum To : uint32_t {
    kToLow,
    kToHigh
};
enum From : uint32_t {
    kFromLow,
    kFromHigh
};

bool isKnown(const NUR_Operand* selectors) {
    return NUR_Operand_IsConstOrInitUniform(selectors);
}

// Those of eight components are a word.
uint32_t selectorsFor(const PatternContext* context, const NUR_Operand* selectors, To half) {
    return NUR_Operand_GetConstChannelValue(selectors, context->shader, half, nullptr);
}
void readSelectorsFor(NUR_Operand* selectors, To half) {
    selectors->swizzle = NUR_Swizzle_Broadcast(selectors->swizzle, half);
    selectors->typeId = componentOf(selectors);
}

// Stands at the selectors. It leaves there, and in the mask, what goes from this half of the value
// to this half of the result. A SWIZZLE that moves nothing is dropped.
template <To to, From from>
void selectPart(PatternContext* context, NUR_Inst* inst, NUR_Operand* selectors) {
    NUR_Operand* mask = inst->src[2];
    const uint32_t maskOfHalf = mask->immediate >> (to * kRegisterBytes) & 0xffff;
    // Unknown ones belong to a value in one register, so all components come from there.
    if (!isKnown(selectors)) {
        readSelectorsFor(selectors, to);
        return becomeNumber(mask, NUR_TYPE_INT, maskOfHalf);
    }
    const uint32_t word = selectorsFor(context, selectors, to);
    Selection selection(kShortBytes);
    for (uint32_t i = 0; i < kShortsPerRegister; ++i) {
        const uint32_t selected = word >> (Selection::kSelectorBits * i) & 0xf;
        const bool isWritten = maskOfHalf >> (kShortBytes * i) & 1;
        if (isWritten && selected / kShortsPerRegister == uint32_t{from})
            selection.add(i, selected % kShortsPerRegister);
    }
    selection.storeSelectors(context, selectors);
    selection.storeMask(mask);
    if (selection.isEmpty()) check(context, NUR_Function_ChangeInstToNop(functionOf(inst), inst));
}

// ---- the patterns

// A single value counts as well.
bool liesInOneRegister(const NUR_Operand* operand) {
    return (isPacked(operand) && !isWide(operand)) || isSameEverywhere(operand);
}

// With two registers to read from, one must know which of them a component comes from.
constexpr auto readsTwoRegisters =
    allOf<sourceIs<0, isPacked, isWide>, sourceIs<1, isKnown>, sourceIs<2, isImmediate>>;
constexpr auto writesTwoRegisters = allOf<destIs<isPacked, isWide>, sourceIs<2, isImmediate>>;

void markAsMatched(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    inst->isFullDef = context->matched->isFullDef;
}

// clang-format off
// SWIZZLE result, value, selectors, mask. What no row can part, as its selectors or its mask are
// not known, stays whole and is refused later: see beyondTheChip().
constexpr TZC_PATTERN kSwizzle[] = {
    {{match(NUR_OP_SWIZZLE, o1, o2, o3, o4).when(destIs<liesInOneRegister>, readsTwoRegisters)},
     {emit(NUR_OP_SWIZZLE, o1, o2(toLowHalf), o3(selectPart<kToLow, kFromLow>), o4),
      emit(NUR_OP_SWIZZLE, o1, o2(toHighHalf), o3(selectPart<kToLow, kFromHigh>), o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_SWIZZLE, o1, o2, o3, o4)
          .when(writesTwoRegisters, sourceIs<0, liesInOneRegister>)},
     {emit(NUR_OP_SWIZZLE, o1(toLowHalf), o2, o3(selectPart<kToLow, kFromLow>), o4),
      emit(NUR_OP_SWIZZLE, o1(toHighHalf), o2, o3(selectPart<kToHigh, kFromLow>), o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_SWIZZLE, o1, o2, o3, o4).when(writesTwoRegisters, readsTwoRegisters)},
     {emit(NUR_OP_SWIZZLE, o1(toLowHalf), o2(toLowHalf), o3(selectPart<kToLow, kFromLow>), o4),
      emit(NUR_OP_SWIZZLE, o1(toHighHalf), o2(toLowHalf), o3(selectPart<kToHigh, kFromLow>), o4),
      emit(NUR_OP_SWIZZLE, o1(toLowHalf), o2(toHighHalf), o3(selectPart<kToLow, kFromHigh>), o4),
      emit(NUR_OP_SWIZZLE, o1(toHighHalf), o2(toHighHalf), o3(selectPart<kToHigh, kFromHigh>), o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_SWIZZLE, o1, o2, o3, o4)},
     {emit(NUR_OP_SWIZZLE, o1(markAsMatched), o2, o3, o4(markFullWriteIfAll))}},
};
// clang-format on

}  // namespace

PatternList swizzlePatterns(uint32_t opcode) {
    return opcode == NUR_OP_SWIZZLE ? kSwizzle : PatternList();
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_SWIZZLES
#include "lower/patterns/established_names.h"
