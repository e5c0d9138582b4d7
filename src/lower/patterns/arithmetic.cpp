// Rounding, signs, products of vectors and the parts of a float, from what the chip has.
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

// ---- a sum of two squares
//
//     MUL  a.x, v.x, v.x
//     MUL  b.x, v.y, v.y
//     ADD  d, a.x, b.x          becomes  DP2  d, v.xy, v.xy
//
// The squares stay for their other readers.

// Whether both square parts of one register, which a dot product reads as one source.
bool readsSameAsPrevious(PatternContext*, NUR_Inst* inst) {
    return NUR_Operand_IsSameSymbolAndIndexing(inst->src[0], inst->prev->src[0]);
}

// Whether the instruction squares a float that later rows can read again.
bool isSquareToKeep(PatternContext* context, NUR_Inst* inst) {
    return componentOf(inst->dest) == NUR_TYPE_FLOAT && keepsFirstSources(context, inst);
}

// Whether the second square does not overwrite the first.
bool keepsFirstSquare(PatternContext* context, NUR_Inst* inst) {
    const NUR_Operand* first = context->matched->dest;
    return !shareRegister(first, inst->dest) || first->swizzle != inst->dest->swizzle;
}

// Whether the sum takes the same two squares in all of its channels. A dot product gives them all
// the same.
bool addsOneValue(PatternContext*, NUR_Inst* inst) {
    return std::ranges::all_of(sourcesOf(inst), isReplicated);
}

uint32_t squaredChannel(const NUR_Inst* square) {
    return nurSwizzleChannel(square->src[0]->swizzle, firstChannel(square->dest->swizzle));
}

// The channels that the first two matched instructions square.
void readSquaredChannels(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t second = squaredChannel(context->matched->next);
    operand->swizzle = NUR_SWIZZLE(squaredChannel(context->matched), second, second, second);
    operand->typeId = NUR_TYPE_FLOAT_X2;
}

// ---- others

// Whether the source is this number in all channels.
template <uint32_t index, FloatBits value>
bool isNumber(PatternContext* context, NUR_Inst* inst) {
    const NUR_Operand* source = inst->src[index];
    if (isImmediate(source)) return isFloatValue<value>(source);
    if (source->kind != NUR_OPND_CONST || !isFloat(source) || !isUnmodified(source)) return false;
    const NUR_Const* constant = constantAt(context->shader, source->constId);
    const uint32_t count = typeInfo(constant->typeId).componentCount;
    return componentOf(source) == NUR_TYPE_FLOAT &&
           std::ranges::count(constant->value.u32, constant->value.u32 + count, value.bits) ==
               count;
}

template <uint32_t count>
bool hasChannels(const NUR_Operand* operand) {
    return typeInfo(operand).channels == count;
}

bool isRounded(const NUR_Operand* dest) {
    return dest->rounding != NUR_ROUND_NONE;
}

constexpr auto isPlainFloat = destIs<hasComponent<NUR_TYPE_FLOAT>, isUnmodified>;

// The first source reads zxy, and the second one yzx.
constexpr auto readZxyAndYzx =
    inTurn<onSource<0, pick<NUR_SWIZZLE(2, 0, 1, 1)>>, onSource<1, pick<NUR_SWIZZLE(1, 2, 0, 0)>>>;

// clang-format off
constexpr TZC_PATTERN kFloor[] = {
    {{match(NUR_OP_FLOOR, o1, o2).when(chipHas<TZC_HW_FLOOR_CEIL_SIGN>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_FLOOR, o1, o2)},
     {emit(NUR_OP_FRAC, t1, o2),
      emit(NUR_OP_SUB, o1, o2, t1)}},
};

constexpr TZC_PATTERN kCeil[] = {
    {{match(NUR_OP_CEIL, o1, o2).when(chipHas<TZC_HW_FLOOR_CEIL_SIGN>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_CEIL, o1, o2)},
     {emit(NUR_OP_FRAC, t1, o2(negate)),
      emit(NUR_OP_ADD, o1, o2, t1)}},
};

// The second of the three selections makes -0.0 a 0. Of integers it changes nothing.
constexpr TZC_PATTERN kSign[] = {
    {{match(NUR_OP_SIGN, o1, o2)
          .when(chipHas<TZC_HW_FLOOR_CEIL_SIGN>, destIs<isFloat>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_SIGN, o1, o2).when(destIs<isFloat>)},
     {emit(NUR_OP_SELECT, NUR_COND_GZ, t1, o2, kFloat<1.0f>, o2),
      emit(NUR_OP_SELECT, NUR_COND_EQ, t2, o2, kFloat<0.0f>, t1),
      emit(NUR_OP_SELECT, NUR_COND_LZ, o1, o2, kFloat<-1.0f>, t2)}},
    {{match(NUR_OP_SIGN, o1, o2)},
     {emit(NUR_OP_SELECT, NUR_COND_GZ, t1, o2, kInt<1>, o2),
      emit(NUR_OP_SELECT, NUR_COND_EQ, t2, o2, kInt<0>, t1),
      emit(NUR_OP_SELECT, NUR_COND_LZ, o1, o2, kInt<-1>, t2)}},
};

// A kernel gets a - floor(a), as from the legacy code generator. But a result that says how it is
// rounded must come from one instruction.
constexpr TZC_PATTERN kFrac[] = {
    {{match(NUR_OP_FRAC, o1, o2).when(unless<inKernel>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_FRAC, o1, o2).when(chipHas<TZC_HW_IMMEDIATES>, destIs<isRounded>)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_FRAC, o1, o2).when(chipHas<TZC_HW_FLOOR_CEIL_SIGN>)},
     {emit(NUR_OP_FLOOR, t1, o2),
      emit(NUR_OP_SUB, o1, o2, t1)}},
    {{match(NUR_OP_FRAC, o1, o2)},
     {}, TZC_PATTERN_KEEP},
};

// 0 - a. Those who read a NEG can read a itself, with a modifier.
constexpr TZC_PATTERN kSub[] = {
    {{match(NUR_OP_SUB, o1, o2, o3).when(sourceIs<0, isZero>)},
     {emit(NUR_OP_NEG, kSame, o1, o3)}},
};

// max(x, 0) followed by min(.., 1) is a saturation. The maximum stays for its other readers.
constexpr TZC_PATTERN kMax[] = {
    {{match(NUR_OP_MAX, o1, o2, o3).when(isPlainFloat, keepsFirstSources, isNumber<1, 0.0f>),
      match(NUR_OP_MIN, o4, o1, o5).when(isPlainFloat, canRecomputeFirst, isNumber<1, 1.0f>)},
     {emit(NUR_OP_MAX, o1, o2, o3),
      emit(NUR_OP_SAT, o4, o2)}},
    {{match(NUR_OP_MAX, o1, o2, o3).when(isPlainFloat, keepsFirstSources, isNumber<0, 0.0f>),
      match(NUR_OP_MIN, o4, o1, o5).when(isPlainFloat, canRecomputeFirst, isNumber<1, 1.0f>)},
     {emit(NUR_OP_MAX, o1, o2, o3),
      emit(NUR_OP_SAT, o4, o3)}},
};

// The sum may name the second square first, or be a MAD with it.
constexpr TZC_PATTERN kMul[] = {
    {{match(NUR_OP_MUL, o1, o2, o2).when(writesChannels<1>, isSquareToKeep),
      match(NUR_OP_MUL, o4, o3, o3)
          .when(writesChannels<1>, readsSameAsPrevious, isSquareToKeep, keepsFirstSquare),
      match(NUR_OP_ADD, o5, o1, o4).when(addsOneValue)},
     {emit(NUR_OP_MUL, o1, o2, o2),
      emit(NUR_OP_MUL, o4, o3, o3),
      emit(NUR_OP_DP2, o5, o2(readSquaredChannels), o2(readSquaredChannels))}},
    {{match(NUR_OP_MUL, o1, o2, o2).when(writesChannels<1>, isSquareToKeep),
      match(NUR_OP_MUL, o4, o3, o3)
          .when(writesChannels<1>, readsSameAsPrevious, isSquareToKeep, keepsFirstSquare),
      match(NUR_OP_ADD, o5, o4, o1).when(addsOneValue)},
     {emit(NUR_OP_MUL, o1, o2, o2),
      emit(NUR_OP_MUL, o4, o3, o3),
      emit(NUR_OP_DP2, o5, o2(readSquaredChannels), o2(readSquaredChannels))}},
    {{match(NUR_OP_MUL, o1, o2, o2).when(writesChannels<1>, isSquareToKeep),
      match(NUR_OP_MAD, o4, o3, o3, o1)
          .when(writesChannels<1>, readsSameAsPrevious, readsOnlyFirstResult)},
     {emit(NUR_OP_MUL, o1, o2, o2),
      emit(NUR_OP_DP2, o4, o2(readSquaredChannels), o2(readSquaredChannels))}},
};

// What a float product loses by rounding is an instruction of the chip.
constexpr TZC_PATTERN kMulLo[] = {
    {{match(NUR_OP_MULLO, o1, o2, o3).when(unless<destIs<isFloat>>)},
     {emit(NUR_OP_MUL, o1, o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
};

// a x b = b.zxy * a.yzx - a.zxy * b.yzx
constexpr TZC_PATTERN kCross[] = {
    {{match(NUR_OP_CROSS, o1, o2, o3)},
     {emit(NUR_OP_MUL, t1(readZxyAndYzx), o2, o3),
      emit(NUR_OP_NEG, t2, t1),
      emit(NUR_OP_MAD, o1(readZxyAndYzx), o3, o2, t2)}},
};

constexpr TZC_PATTERN kDot[] = {
    {{match(NUR_OP_DOT, o1, o2, o3).when(sourceIs<0, hasChannels<1>>)},
     {emit(NUR_OP_MUL, o1, o2, o3)}},
    {{match(NUR_OP_DOT, o1, o2, o3).when(sourceIs<0, hasChannels<2>>)},
     {emit(NUR_OP_DP2, o1, o2, o3)}},
    {{match(NUR_OP_DOT, o1, o2, o3).when(sourceIs<0, hasChannels<3>>)},
     {emit(NUR_OP_DP3, o1, o2, o3)}},
    {{match(NUR_OP_DOT, o1, o2, o3).when(sourceIs<0, hasChannels<4>>)},
     {emit(NUR_OP_DP4, o1, o2, o3)}},
};

// The exponent and the mantissa of a float, from its bits. No chip has an instruction for them. The
// exponent is stored 127 too large, and the mantissa without its highest bit, which is always 1.
constexpr TZC_PATTERN kGetExp[] = {
    {{match(NUR_OP_GETEXP, o1, o2)},
     {emit(NUR_OP_AND_BITWISE, t1(by<setInt<0x7f800000>>), o2),
      emit(NUR_OP_RSHIFT, t2(by<setInt<23>>), t1),
      emit(NUR_OP_ADD, o1(by<setInt<-127>>), t2)}},
};

constexpr TZC_PATTERN kGetMant[] = {
    {{match(NUR_OP_GETMANT, o1, o2)},
     {emit(NUR_OP_AND_BITWISE, t1(by<setInt<0x7fffff>>), o2),
      emit(NUR_OP_OR_BITWISE, o1(by<setUint<0x800000>>), t1)}},
};
// clang-format on

}  // namespace

PatternList arithmeticPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_FLOOR:
            return kFloor;
        case NUR_OP_CEIL:
            return kCeil;
        case NUR_OP_SIGN:
            return kSign;
        case NUR_OP_FRAC:
            return kFrac;
        case NUR_OP_SUB:
            return kSub;
        case NUR_OP_MAX:
            return kMax;
        case NUR_OP_MUL:
            return kMul;
        case NUR_OP_MULLO:
            return kMulLo;
        case NUR_OP_CROSS:
            return kCross;
        case NUR_OP_DOT:
            return kDot;
        case NUR_OP_GETEXP:
            return kGetExp;
        case NUR_OP_GETMANT:
            return kGetMant;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_ARITHMETIC
#include "lower/patterns/established_names.h"
