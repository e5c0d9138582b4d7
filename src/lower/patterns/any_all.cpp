// ANY asks whether a component of a vector is true, and ALL whether all are. The chip looks at the
// top bits of the components that lie in a register, ANYMSB or ALLMSB. In OpenCL that is what makes
// an integer true. For a bool, and in the graphics languages, it is any bit, so each component is
// first made INT32_MIN or 0.
//
// A few small components leave a part of their last channel unused, which the chip looks at too. It
// must not count: for ANY it is cleared, for ALL it is set, and behind three shorts it repeats the
// last one. docs/lowering.md explains the words of the tables.
#include "lower/patterns/packed.h"
#include "lower/patterns/wide.h"

namespace tzc {

using namespace notation;

namespace {

// Two or three chars.
bool isPartOfChannel(const NUR_Operand* operand) {
    return isInt8(operand) && isPacked(operand) && typeInfo(operand).byteSize < kChannelBytes;
}
constexpr auto isThreeShorts = hasType<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3>;

template <uint32_t signedTypeId, uint32_t unsignedTypeId>
void typeBySign(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = isSigned(operand) ? signedTypeId : unsignedTypeId;
}
// All of the channel.
constexpr auto asWord = typeBySign<NUR_TYPE_INT, NUR_TYPE_UINT>;
// Machine code knows the type of one component, not their number: so this also does for two chars.
constexpr auto asChars = typeBySign<NUR_TYPE_CHAR_P3, NUR_TYPE_UCHAR_P3>;
constexpr auto asShorts = typeBySign<NUR_TYPE_SHORT_P3, NUR_TYPE_USHORT_P3>;

// Each turns the operand into a mask for the bytes that it takes of its channel, or leaves unused.
void toUsedBytes(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_INT, (1u << (8 * typeInfo(operand).byteSize)) - 1);
}
void toUnusedBytes(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    toUsedBytes(context, inst, operand);
    operand->immediate = ~operand->immediate;
}

// Stands at the source, whose signs the destination takes over.
void typeDestAsFourShorts(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    inst->dest->typeId = isSigned(operand) ? NUR_TYPE_SHORT_P4 : NUR_TYPE_USHORT_P4;
    inst->dest->swizzle = NUR_ENABLE_XY;
}
// The selectors and the mask of a SWIZZLE that writes four shorts, from the components 0, 1, 2, 2.
constexpr Slot kLastOneTwice = kUint<0x2210>, kAllFour = kInt<0xff>;

// clang-format off
constexpr TZC_PATTERN kAny[] = {
    {{match(NUR_OP_ANY, o1, o2).when(sourceIs<0, isWide>)},
     {emit(NUR_OP_ANY, t1(writeIntX), o2(toLowHalf)),
      emit(NUR_OP_ANY, t2(writeIntX), o2(toHighHalf)),
      emit(NUR_OP_OR_BITWISE, o1, t1, t2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_ANY, o1, o2).when(inKernel, sourceIs<0, isPartOfChannel>)},
     {emit(NUR_OP_AND_BITWISE, t1(writeX), o2(inTurn<asWord, typeDestLikeThis>), o2(toUsedBytes)),
      emit(NUR_OP_CSELECT, NUR_COND_ANYMSB, o1, t1(asChars), kInt<1>, kInt<0>)}},
    {{match(NUR_OP_ANY, o1, o2).when(inKernel, sourceIs<0, isThreeShorts>)},
     {emit(NUR_OP_SWIZZLE, t1(markFullWrite), o2(typeDestAsFourShorts), kLastOneTwice, kAllFour),
      emit(NUR_OP_CSELECT, NUR_COND_ANYMSB, o1, t1(asShorts), kInt<1>, kInt<0>)}},
    {{match(NUR_OP_ANY, o1, o2).when(inKernel, unless<sourceIs<0, isBool>>)},
     {emit(NUR_OP_CSELECT, NUR_COND_ANYMSB, o1, o2, kInt<1>, kInt<0>)}},
    {{match(NUR_OP_ANY, o1, o2)},
     {emit(NUR_OP_CSELECT, NUR_COND_NZ, t1(shapeLikeSource<0>), o2, kInt<INT32_MIN>, kInt<0>),
      emit(NUR_OP_CSELECT, NUR_COND_ANYMSB, o1, t1, kInt<1>, kInt<0>)}},
};

constexpr TZC_PATTERN kAll[] = {
    {{match(NUR_OP_ALL, o1, o2).when(sourceIs<0, isWide>)},
     {emit(NUR_OP_ALL, t1(writeIntX), o2(toLowHalf)),
      emit(NUR_OP_ALL, t2(writeIntX), o2(toHighHalf)),
      emit(NUR_OP_AND_BITWISE, o1, t1, t2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_ALL, o1, o2).when(inKernel, sourceIs<0, isPartOfChannel>)},
     {emit(NUR_OP_OR_BITWISE, t1(writeX), o2(inTurn<asWord, typeDestLikeThis>), o2(toUnusedBytes)),
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o1, t1(asChars), kInt<1>, kInt<0>)}},
    {{match(NUR_OP_ALL, o1, o2).when(inKernel, sourceIs<0, isThreeShorts>)},
     {emit(NUR_OP_SWIZZLE, t1(markFullWrite), o2(typeDestAsFourShorts), kLastOneTwice, kAllFour),
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o1, t1(asShorts), kInt<1>, kInt<0>)}},
    {{match(NUR_OP_ALL, o1, o2).when(inKernel, unless<sourceIs<0, isBool>>)},
     {emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o1, o2, kInt<1>, kInt<0>)}},
    {{match(NUR_OP_ALL, o1, o2)},
     {emit(NUR_OP_CSELECT, NUR_COND_NZ, t1(shapeLikeSource<0>), o2, kInt<INT32_MIN>, kInt<0>),
      emit(NUR_OP_CSELECT, NUR_COND_ALLMSB, o1, t1, kInt<1>, kInt<0>)}},
};
// clang-format on

}  // namespace

PatternList anyAllPatterns(uint32_t opcode) {
    return opcode == NUR_OP_ANY ? PatternList(kAny) : opcode == NUR_OP_ALL ? kAll : PatternList();
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_ANY_ALL
#include "lower/patterns/established_names.h"
