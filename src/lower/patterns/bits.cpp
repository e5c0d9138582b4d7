// Bit fields, the highest and the lowest bit that is set, and the carry of a sum: instructions of
// the chip, or sums and shifts. docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

constexpr auto hasBitInsts = chipHas<TZC_HW_EXTENDED_INSTS>;
constexpr auto highpFloat = inTurn<asFloat, makeHighp>;
constexpr auto highpInt = inTurn<asInt, makeHighp>;
constexpr auto highpUint = inTurn<asUint, makeHighp>;

// clang-format off
// 1 where the sum does not fit
constexpr TZC_PATTERN kCarry[] = {
    {{match(NUR_OP_UCARRY, o1, o2, o3).when(hasBitInsts)},
     {emit(NUR_OP_SET, NUR_COND_UCARRY, o1, o2, o3)}},
    {{match(NUR_OP_UCARRY, o1, o2, o3)},
     {emit(NUR_OP_ADD, t1(highpUint), o2, o3),
      emit(NUR_OP_SET, NUR_COND_LT, o1, t1, o2)}},
};

// BITINSERT result, value, inserted bits, offset, width. The chip takes offset and width as one
// source: in one number, offset | width << 8, or in x and y.
constexpr TZC_PATTERN kBitInsert[] = {
    // t1 becomes the mask of the field. At width 0 the shift is by 32, which shifts nothing.
    {{match(NUR_OP_BITINSERT, o1, o2, o3, o4, o5).when(unless<hasBitInsts>)},
     {emit(NUR_OP_SUB, t1(highpUint), kUint<32>, o5(asUint)),
      emit(NUR_OP_RSHIFT, t1(highpUint), kUint<~0u>, t1),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, t1(highpUint), o5(asUint), t1, kUint<0>),
      emit(NUR_OP_LSHIFT, t1(highpUint), t1, o4(asUint)),
      emit(NUR_OP_LSHIFT, t2(highpUint), o3(asUint), o4(asUint)),
      emit(NUR_OP_AND_BITWISE, t2(highpUint), t2, t1),
      emit(NUR_OP_NOT_BITWISE, t1(highpUint), t1),
      emit(NUR_OP_AND_BITWISE, t1(highpUint), o2(asUint), t1),
      emit(NUR_OP_OR_BITWISE, o1(onDest<asUint>), t1, t2)}},
    {{match(NUR_OP_BITINSERT, o1, o2, o3, o4, o5)
          .when(sourceIs<2, isLiteral>, sourceIs<3, isLiteral>)},
     {emit(NUR_OP_LSHIFT, t1, o5, kInt<8>).only(NUR_ENABLE_X),
      emit(NUR_OP_OR_BITWISE, t2, t1, o4).only(NUR_ENABLE_X),
      emit(NUR_OP_BITINSERT1, o1, o2, o3, t2)}},
    {{match(NUR_OP_BITINSERT, o1, o2, o3, o4, o5)},
     {emit(NUR_OP_MOV, t1, o4).only(NUR_ENABLE_X),
      emit(NUR_OP_MOV, t1, o5(pickX)).only(NUR_ENABLE_Y),
      emit(NUR_OP_BITINSERT2, o1, o2, o3, t1(readXY))}},
};

// The field goes to the top, and down again with its sign.
constexpr TZC_PATTERN kBitExtract[] = {
    {{match(NUR_OP_BITEXTRACT, o1, o2, o3, o4).when(hasBitInsts)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_BITEXTRACT, o1, o2, o3, o4)},
     {emit(NUR_OP_SUB, t1(highpUint), kUint<32>, o4(asUint)),
      emit(NUR_OP_SUB, t2(highpUint), t1, o3(asUint)),
      emit(NUR_OP_LSHIFT, t3(makeHighp), o2, t2),
      emit(NUR_OP_RSHIFT, t3(makeHighp), t3, t1),
      emit(NUR_OP_CSELECT, NUR_COND_NZ, o1, o4, t3, kInt<0>)}},
};

// The exponent of the number as a float. With the bit behind the highest cleared, that cannot be
// rounded up. Of a negative number the highest 0 counts, and of 0 and -1 there is none: -1.
constexpr TZC_PATTERN kFindHighest[] = {
    {{match(NUR_OP_BITFIND_MSB, o1, o2).when(hasBitInsts)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_BITFIND_MSB, o1, o2).when(sourceIs<0, isSigned>)},
     {emit(NUR_OP_RSHIFT, t1(highpInt), o2, kUint<31>),
      emit(NUR_OP_XOR_BITWISE, t1(highpInt), o2, t1),
      emit(NUR_OP_BITFIND_MSB, o1, t1(asUint))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_BITFIND_MSB, o1, o2)},
     {emit(NUR_OP_RSHIFT, t1(highpUint), o2, kUint<1>),
      emit(NUR_OP_NOT_BITWISE, t1(highpUint), t1),
      emit(NUR_OP_AND_BITWISE, t1(highpUint), o2, t1),
      emit(NUR_OP_I2F, t2(highpFloat), t1),
      emit(NUR_OP_RSHIFT, t1(highpUint), t2(asUint), kUint<23>),
      emit(NUR_OP_SUB, t1(highpInt), t1(asInt), kInt<127>),
      emit(NUR_OP_MAX, o1, t1(asInt), kInt<-1>)}},
};

// a & -a has no other bit.
constexpr TZC_PATTERN kFindLowest[] = {
    {{match(NUR_OP_BITFIND_LSB, o1, o2).when(hasBitInsts)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_BITFIND_LSB, o1, o2)},
     {emit(NUR_OP_SUB, t1(highpUint), kUint<0>, o2(asUint)),
      emit(NUR_OP_AND_BITWISE, t1(highpUint), o2(asUint), t1),
      emit(NUR_OP_BITFIND_MSB, o1, t1)},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

}  // namespace

PatternList bitPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_UCARRY:
            return kCarry;
        case NUR_OP_BITINSERT:
            return kBitInsert;
        case NUR_OP_BITEXTRACT:
            return kBitExtract;
        case NUR_OP_BITFIND_MSB:
            return kFindHighest;
        case NUR_OP_BITFIND_LSB:
            return kFindLowest;
        default:
            return {};
    }
}

}  // namespace tzc
