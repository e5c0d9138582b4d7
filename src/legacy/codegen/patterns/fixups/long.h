// Fix-ups for 64-bit integers. Their low words lie in one register and their high words in the
// next. In memory the two words of a channel follow each other, so that one access moves a pair of
// channels:
//
//     register r          x.lo  y.lo  z.lo  w.lo
//     register r + 1      x.hi  y.hi  z.hi  w.hi
//     at the address      x.lo  x.hi  y.lo  y.hi      pair 0
//     16 bytes further    z.lo  z.hi  w.lo  w.hi      pair 1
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
    return _ztCG_SetTypeRounding(row);
}

// From the four words that were loaded.
template <uint32_t kPair, LongWord kWord>
ztSTATUS movesLoaded(Row& row) {
    const LongPair pair(row, kPair);
    uint32_t swizzle = 0;
    for (const uint32_t channel : {X, Y, Z, W})
        swizzle |= (kWord + (channel > pair.base ? 2 : 0)) << 2 * channel;
    mcSet(row.inst, mcField::kWriteMask, pair.enable);
    setSwizzle(row.inst, 2, swizzle);
    if (kWord == kHighWord) TZC_TRY(writesHighWord(row));
    return _ztCG_SetTypeFromTarget(row);
}

// One word of each channel of the pair: x goes to the address, and z two words further.
template <uint32_t kPair, LongWord kWord>
ztSTATUS storesWords(Row& row) {
    const LongPair pair(row, kPair);
    if (kWord == kHighWord) TZC_TRY(readsHighWord<2>(row));
    const bool hasTwo = pair.first() != pair.last();
    mcSet(row.inst, mcField::kWriteMask, ztSL_ENABLE_X | (hasTwo ? ztSL_ENABLE_Z : 0));
    reswizzle(row.inst, 2, swizzleOf(pair.first(), pair.first(), pair.last(), pair.last()));
    return _ztCG_SetTypeRounding(row);
}
template <uint32_t kSlot, uint32_t kPair, LongWord kWord = kLowWord>
ztSTATUS offsetOfWords(Row& row) {
    const uint32_t channels = LongPair(row, kPair).first() - LongPair(row, 0).base;
    return placeConstant(row.codegen, row.inst, kSlot, channels * kLongBytes + kWord * kWordBytes);
}
template <uint32_t kPair, LongWord kWord>
inline constexpr Fixup storesAtOffset =
    all<offsetOfWords<1, kPair, kWord>, storesWords<kPair, kWord>>;

// The names of the stores are given, and follow no rule: Lo and Hi mean now a word and now a pair,
// and in StoreMask it is Hi that means pair 0. So go by this table, which leaves out the
// _ztCG_SetLong in front:
//
//                                  pair 0            pair 1
//     STORE1      its low words    Store1Low         Store2HighAddr
//                 its high words   Store1High        Store2High
//     STORE, or   its offset       StoreOffsetLo     StoreOffsetHi
//     ADD with    its low words    StoreMaskHi       StoreMaskLo
//     STORE1      its high words   StoreMaskHiHi     StoreMaskLoHi

// clang-format off
inline constexpr Fixup
    // Three bits of a 64-bit type are the 32-bit type with its sign. The rows of AND, OR and XOR,
    // of NOT, of MOV_LONG and of CONV each have a name of their own for this fix-up.
    _ztCG_SetLongType    = _ztCG_SetTypeFromTarget,
    _ztCG_SetLongTypeNot = _ztCG_SetLongType,
    _ztCG_SetLongTypeMov = _ztCG_SetLongType,
    _ztCG_SetLongTypeAny = _ztCG_SetLongType,

    _ztCG_SetLongHighReg    = all<_ztCG_SetLongType, writesHighWord>,
    _ztCG_SetLongMovHigh    = _ztCG_SetLongHighReg,
    _ztCG_SetLongHighZero   = all<constant<2, 0>, type<ztSL_UINT>, writesHighWord>,
    _ztCG_SetLongUnaryHigh  = all<_ztCG_SetLongHighReg, readsHighWord<2>>,
    _ztCG_SetLongBinaryHigh = all<_ztCG_SetLongUnaryHigh, readsHighWord<0>>,
    _ztCG_SetLongHiSource   = all<_ztCG_SetTypeByFormat, readsHighWord<2>>,
    _ztCG_MovLongLow        = all<_ztCG_SetLongType, _ztCG_MergeMov>,
    _ztCG_MovLongHigh       = all<_ztCG_SetLongUnaryHigh, _ztCG_MergeMov>,

    _ztCG_SetLongLoadMask  = loadsPair<0>,
    _ztCG_SetLongLoadLow   = movesLoaded<0, kLowWord>,
    _ztCG_SetLongLoadHigh  = movesLoaded<0, kHighWord>,
    _ztCG_SetLongLoad2Mask = loadsPair<1>,
    _ztCG_SetLongLoadLow2  = movesLoaded<1, kLowWord>,
    _ztCG_SetLongLoadHigh2 = movesLoaded<1, kHighWord>,

    _ztCG_SetLongStore1Low      = storesAtOffset<0, kLowWord>,
    _ztCG_SetLongStore1High     = storesAtOffset<0, kHighWord>,
    _ztCG_SetLongStore2HighAddr = storesAtOffset<1, kLowWord>,
    _ztCG_SetLongStore2High     = storesAtOffset<1, kHighWord>,
    _ztCG_SetLongStoreOffsetLo  = all<offsetOfWords<2, 0>, type<ztSL_INT>>,
    _ztCG_SetLongStoreOffsetHi  = all<offsetOfWords<2, 1>, type<ztSL_INT>>,
    _ztCG_SetLongStoreMaskHi    = storesWords<0, kLowWord>,
    _ztCG_SetLongStoreMaskHiHi  = storesWords<0, kHighWord>,
    _ztCG_SetLongStoreMaskLo    = storesWords<1, kLowWord>,
    _ztCG_SetLongStoreMaskLoHi  = storesWords<1, kHighWord>;
// clang-format on

}  // namespace tzc::cg
