// Rounding, signs, products of vectors and the parts of a float, from what the chip has.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

// ---- a sum of two squares

bool _tzcPat_IsSameSymbolAsPrevSrc0(PatternContext*, NUR_Inst* inst) {
    return NUR_Operand_IsSameSymbolAndIndexing(inst->src[0], inst->prev->src[0]);
}

// One channel, which the sum can still compute from the source.
bool isSquareToKeep(PatternContext* context, NUR_Inst* inst) {
    return componentOf(inst->dest) == NUR_TYPE_FLOAT && _tzcPat_SparesMatchedSources(context, inst);
}

bool sparesFirstSquare(PatternContext* context, NUR_Inst* inst) {
    const NUR_Operand* first = context->matched->dest;
    return !shareRegister(first, inst->dest) || first->swizzle != inst->dest->swizzle;
}

// Whether the sum takes the same two squares in all of its channels.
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

// The same number in all channels.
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

// clang-format off
constexpr auto kIsPlainFloat = destIs<hasComponent<NUR_TYPE_FLOAT>, isUnmodified>;
constexpr auto _tzcPat_IsDestSingleChannel = _tzcPat_IsDestOneComponent;
constexpr auto _tzcPat_HasHwFeature22AndDestRound = allOf<chipHas<TZC_HW_IMMEDIATES>, destIs<isRounded>>;
constexpr auto _tzcPat_IsSrc0Channels1 = sourceIs<0, hasChannels<1>>;
constexpr auto _tzcPat_IsSrc0Channels2 = sourceIs<0, hasChannels<2>>;
constexpr auto _tzcPat_IsSrc0Channels3 = sourceIs<0, hasChannels<3>>;
constexpr auto _tzcPat_IsSrc0Channels4 = sourceIs<0, hasChannels<4>>;

constexpr auto _tzcPat_ComposeSwizzlePrev1 = readSquaredChannels;
constexpr auto _tzcPat_ComposeSwizzlePrev2 = readSquaredChannels;
// a.zxy * b.yzx
constexpr auto _tzcPat_SwapSwizzlePairs = inTurn<onSource<0, pick<NUR_SWIZZLE(2, 0, 1, 1)>>, onSource<1, pick<NUR_SWIZZLE(1, 2, 0, 0)>>>;
// The fields of a float.
constexpr auto _tzcPat_SetSrc1I0x7f800000 = onSource<1, setInt<0x7f800000>>;
constexpr auto _tzcPat_SetSrc1I23 = onSource<1, setInt<23>>;
constexpr auto _tzcPat_SetSrc1IMinus127 = onSource<1, setInt<-127>>;
constexpr auto _tzcPat_SetSrc1I0x7fffff = onSource<1, setInt<0x7fffff>>;
constexpr auto _tzcPat_SetSrc1U0x800000 = onSource<1, setUint<0x800000>>;

constexpr TZC_PATTERN kFloor[] = {
    {{match(NUR_OP_FLOOR, o1, o2).when(_tzcPat_HasHwFeature9)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_FLOOR, o1, o2)},
     {emit(NUR_OP_FRAC, t1, o2),
      emit(NUR_OP_SUB, o1, o2, t1)}},
};

constexpr TZC_PATTERN kCeil[] = {
    {{match(NUR_OP_CEIL, o1, o2).when(_tzcPat_HasHwFeature9)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_CEIL, o1, o2)},
     {emit(NUR_OP_FRAC, t1, o2(_tzcPat_NegateOperand)),
      emit(NUR_OP_ADD, o1, o2, t1)}},
};

constexpr TZC_PATTERN kSign[] = {
    {{match(NUR_OP_SIGN, o1, o2).when(_tzcPat_HasHwFeature9, _tzcPat_IsDestBaseFloat)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_SIGN, o1, o2).when(_tzcPat_IsDestBaseFloat)},
     {emit(NUR_OP_SELECT, NUR_COND_GZ, t1, o2, _(_tzcPat_SetImmFloat1), o2),
      emit(NUR_OP_SELECT, NUR_COND_EQ, t2, o2, _(_tzcPat_SetImmFloat0), t1),
      emit(NUR_OP_SELECT, NUR_COND_LZ, o1, o2, _(_tzcPat_SetImmFloatMinus1), t2)}},
    {{match(NUR_OP_SIGN, o1, o2)},
     {emit(NUR_OP_SELECT, NUR_COND_GZ, t1, o2, _(_tzcPat_SetImmInt1), o2),
      emit(NUR_OP_SELECT, NUR_COND_EQ, t2, o2, _(_tzcPat_SetImmInt0), t1),
      emit(NUR_OP_SELECT, NUR_COND_LZ, o1, o2, _(_tzcPat_SetImmIntMinus1), t2)}},
};

constexpr TZC_PATTERN kFrac[] = {
    {{match(NUR_OP_FRAC, o1, o2).when(_tzcPat_IsNotCLKernel)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_FRAC, o1, o2).when(_tzcPat_HasHwFeature22AndDestRound)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_FRAC, o1, o2).when(_tzcPat_HasHwFeature9)},
     {emit(NUR_OP_FLOOR, t1, o2),
      emit(NUR_OP_SUB, o1, o2, t1)}},
    {{match(NUR_OP_FRAC, o1, o2)},
     {}, TZC_PATTERN_KEEP},
};

constexpr TZC_PATTERN kSub[] = {
    {{match(NUR_OP_SUB, o1, o2, o3).when(_tzcPat_IsSrc0ImmZero)},
     {emit(NUR_OP_NEG, kSame, o1, o3)}},
};

// The maximum stays for its other readers.
constexpr TZC_PATTERN kMax[] = {
    {{match(NUR_OP_MAX, o1, o2, o3)
          .when(kIsPlainFloat, _tzcPat_SparesMatchedSources, isNumber<1, 0.0f>),
      match(NUR_OP_MIN, o4, o1, o5).when(kIsPlainFloat, _tzcPat_CanRecomputeFirst, isNumber<1, 1.0f>)},
     {emit(NUR_OP_MAX, o1, o2, o3),
      emit(NUR_OP_SAT, o4, o2)}},
};

// x * x + y * y of one vector is a dot product. The squares stay for their other readers.
constexpr TZC_PATTERN kMul[] = {
    {{match(NUR_OP_MUL, o1, o2, o2).when(_tzcPat_IsDestSingleChannel, isSquareToKeep),
      match(NUR_OP_MUL, o4, o3, o3)
          .when(_tzcPat_IsDestSingleChannel, _tzcPat_IsSameSymbolAsPrevSrc0, isSquareToKeep,
                sparesFirstSquare),
      match(NUR_OP_ADD, o5, o1, o4).when(addsOneValue)},
     {emit(NUR_OP_MUL, o1, o2, o2),
      emit(NUR_OP_MUL, o4, o3, o3),
      emit(NUR_OP_DP2, o5, o2(_tzcPat_ComposeSwizzlePrev2), o2(_tzcPat_ComposeSwizzlePrev2))}},
    {{match(NUR_OP_MUL, o1, o2, o2).when(_tzcPat_IsDestSingleChannel, isSquareToKeep),
      match(NUR_OP_MUL, o4, o3, o3)
          .when(_tzcPat_IsDestSingleChannel, _tzcPat_IsSameSymbolAsPrevSrc0, isSquareToKeep,
                sparesFirstSquare),
      match(NUR_OP_ADD, o5, o4, o1).when(addsOneValue)},
     {emit(NUR_OP_MUL, o1, o2, o2),
      emit(NUR_OP_MUL, o4, o3, o3),
      emit(NUR_OP_DP2, o5, o2(_tzcPat_ComposeSwizzlePrev2), o2(_tzcPat_ComposeSwizzlePrev2))}},
    {{match(NUR_OP_MUL, o1, o2, o2).when(_tzcPat_IsDestSingleChannel, isSquareToKeep),
      match(NUR_OP_MAD, o4, o3, o3, o1)
          .when(_tzcPat_IsDestSingleChannel, _tzcPat_IsSameSymbolAsPrevSrc0,
                _tzcPat_ReadsOnlyFirstResult)},
     {emit(NUR_OP_MUL, o1, o2, o2),
      emit(NUR_OP_DP2, o4, o2(_tzcPat_ComposeSwizzlePrev1), o2(_tzcPat_ComposeSwizzlePrev1))}},
};

constexpr TZC_PATTERN kCross[] = {
    {{match(NUR_OP_CROSS, o1, o2, o3)},
     {emit(NUR_OP_MUL, t1(_tzcPat_SwapSwizzlePairs), o2, o3),
      emit(NUR_OP_NEG, t2, t1),
      emit(NUR_OP_MAD, o1(_tzcPat_SwapSwizzlePairs), o3, o2, t2)}},
};

constexpr TZC_PATTERN kDot[] = {
    {{match(NUR_OP_DOT, o1, o2, o3).when(_tzcPat_IsSrc0Channels1)},
     {emit(NUR_OP_MUL, o1, o2, o3)}},
    {{match(NUR_OP_DOT, o1, o2, o3).when(_tzcPat_IsSrc0Channels2)},
     {emit(NUR_OP_DP2, o1, o2, o3)}},
    {{match(NUR_OP_DOT, o1, o2, o3).when(_tzcPat_IsSrc0Channels3)},
     {emit(NUR_OP_DP3, o1, o2, o3)}},
    {{match(NUR_OP_DOT, o1, o2, o3).when(_tzcPat_IsSrc0Channels4)},
     {emit(NUR_OP_DP4, o1, o2, o3)}},
};

constexpr TZC_PATTERN kGetExp[] = {
    {{match(NUR_OP_GETEXP, o1, o2).when(_tzcPat_Never)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_GETEXP, o1, o2)},
     {emit(NUR_OP_AND_BITWISE, t1(_tzcPat_SetSrc1I0x7f800000), o2),
      emit(NUR_OP_RSHIFT, t2(_tzcPat_SetSrc1I23), t1),
      emit(NUR_OP_ADD, o1(_tzcPat_SetSrc1IMinus127), t2)}},
};

constexpr TZC_PATTERN kGetMant[] = {
    {{match(NUR_OP_GETMANT, o1, o2).when(_tzcPat_Never)},
     {}, TZC_PATTERN_KEEP},
    {{match(NUR_OP_GETMANT, o1, o2)},
     {emit(NUR_OP_AND_BITWISE, t1(_tzcPat_SetSrc1I0x7fffff), o2),
      emit(NUR_OP_OR_BITWISE, o1(_tzcPat_SetSrc1U0x800000), t1)}},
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
