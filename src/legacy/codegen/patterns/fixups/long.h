// Fix-ups for 64-bit integers. Their low words lie in one register and their high words in the
// next. In memory the two words of a channel follow each other, so that one access moves a pair of
// channels:
//
//     register r          x.lo  y.lo  z.lo  w.lo
//     register r + 1      x.hi  y.hi  z.hi  w.hi
//     at the address      x.lo  x.hi  y.lo  y.hi      pair 0
//     16 bytes further    z.lo  z.hi  w.lo  w.hi      pair 1
//
// So these rows of rows/memory.inc load x and y, and those below store them:
//
//     emit(MC_OP_LOAD, {A4, 2, 3, _}, loadsPair<0>),                        A = x.lo x.hi y.lo y.hi
//     emit(MC_OP_MOV, {1, _, _, A4}, movesLoaded<0, kLowWord>),             r.xy = A.xz
//     emit(MC_OP_MOV, {1, _, _, A4}, movesLoaded<0, kHighWord>),            (r + 1).xy = A.yw
//
//     emit(MC_OP_STORE, {1, 2, K, 3}, storesWordsAtOffset<0, kLowWord>),    to bytes 0 and 8
//     emit(MC_OP_STORE, {1, 2, K, 3}, storesWordsAtOffset<0, kHighWord>),   to bytes 4 and 12
//
// Pairs count from the lowest enabled channel, which is x here. A load begins where its pair does,
// a store at the first channel of the pair that is enabled.
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"
#include "legacy/codegen/patterns/fixups/merges.h"

namespace tzc::cg {

inline constexpr uint32_t kLongBytes = 8, kWordBytes = 4;
enum LongWord : uint32_t {
    kLowWord,
    kHighWord
};

// ---- High words. What says nothing of them works on the low ones.

inline ztSTATUS writesHighWord(Row& row) {
    mcSet(row.inst, mcField::kDestRegLow, mcGet(row.inst, mcField::kDestRegLow) + 1);
    return ztSTATUS_OK;
}

template <uint32_t kSlot>
ztSTATUS readsHighWord(Row& row) {
    const sl::Source& operand = row.operands[kSlot];
    if (operand.isConstant()) {
        const bool isSigned = sl::isSigned(operand.format);
        const uint64_t bits = sl::isLong(operand.format) || !isSigned
                                  ? operand.longBits()
                                  : static_cast<int64_t>(static_cast<int32_t>(operand.bits()));
        return placeValue(row, kSlot, {isSigned ? ztSL_INT : ztSL_UINT, uint32_t(bits >> 32)});
    }
    // A value of 32 bits has no high word in the next register. Only LONGHI, which is there to read
    // that word, may give its operand any format.
    if (!sl::isLong(operand.format) && row.last().opcode != ztSL_LONGHI) return ztSTATUS_FAILED;
    mcSet(row.inst, kMcSlots[kSlot].reg, mcGet(row.inst, kMcSlots[kSlot].reg) + 1);
    return ztSTATUS_OK;
}

// A row that computes the high word of the result from those of the sources in these slots.
template <uint32_t... kSlots>
inline constexpr Fixup onHighWords = all<typeOfTarget, writesHighWord, readsHighWord<kSlots>...>;

// ---- Memory

// The enabled channels of a pair.
struct LongPair {
    uint32_t base;  // the channel that the pair begins with
    uint32_t enable;

    LongPair(const Row& row, uint32_t number) {
        const uint32_t all = row.last().target.enable;
        base = std::countr_zero(all) + 2 * number;
        enable = all & ztSL_ENABLE_XY << base;
    }
    uint32_t first() const { return std::countr_zero(enable); }
    uint32_t last() const { return std::bit_width(enable) - 1; }
};

template <uint32_t kPair>
ztSTATUS loadsPair(Row& row) {
    const LongPair pair(row, kPair);
    mcSet(row.inst, mcField::kWriteMask,
          pair.last() == pair.base ? ztSL_ENABLE_XY : ztSL_ENABLE_XYZW);
    return typeInMemory(row);
}

// Takes one word of each channel out of the four that were loaded.
template <uint32_t kPair, LongWord kWord>
ztSTATUS movesLoaded(Row& row) {
    const LongPair pair(row, kPair);
    uint32_t swizzle = 0;
    for (const uint32_t channel : {X, Y, Z, W})
        swizzle |= (kWord + (channel > pair.base ? 2 : 0)) << 2 * channel;
    mcSet(row.inst, mcField::kWriteMask, pair.enable);
    setSwizzle(row.inst, 2, swizzle);
    if (kWord == kHighWord) TZC_TRY(writesHighWord(row));
    return typeOfTarget(row);
}

// Stores one word of each channel of the pair: x goes to the address, and z two words further.
template <uint32_t kPair, LongWord kWord>
ztSTATUS storesWords(Row& row) {
    const LongPair pair(row, kPair);
    if (kWord == kHighWord) TZC_TRY(readsHighWord<2>(row));
    const bool hasTwo = pair.first() != pair.last();
    mcSet(row.inst, mcField::kWriteMask, ztSL_ENABLE_X | (hasTwo ? ztSL_ENABLE_Z : 0));
    reswizzle(row.inst, 2, swizzleOf(pair.first(), pair.first(), pair.last(), pair.last()));
    return typeInMemory(row);
}
// Where these words begin behind the address of the store.
template <uint32_t kPair, LongWord kWord>
uint32_t offsetOfWords(const Row& row) {
    const uint32_t channels = LongPair(row, kPair).first() - LongPair(row, 0).base;
    return channels * kLongBytes + kWord * kWordBytes;
}
// The same with that offset in slot 1.
template <uint32_t kPair, LongWord kWord>
ztSTATUS storesWordsAtOffset(Row& row) {
    TZC_TRY(placeConstant(row.codegen, row.inst, 1, offsetOfWords<kPair, kWord>(row)));
    return storesWords<kPair, kWord>(row);
}
// Of an ADD that computes the address of the pair.
template <uint32_t kPair>
ztSTATUS addsOffsetOfPair(Row& row) {
    TZC_TRY(placeConstant(row.codegen, row.inst, 2, offsetOfWords<kPair, kLowWord>(row)));
    return setType(row, ztSL_INT);
}

}  // namespace tzc::cg
