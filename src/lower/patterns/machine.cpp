// From the low level to the instructions that the chip has.
#include "config/chip.h"
#include "lower/patterns/common.h"
#include "nur/symbol/builtin_names.h"

namespace tzc {

using namespace notation;

namespace {

// ---- predicates

bool _tzcPat_NeedsCmovSelect(PatternContext* context, NUR_Inst* inst) {
    return !lowering(context).hasExtendedInsts ||
           _tzcLOWER_IsFloatIntMixInFS(context, inst->dest, inst->src[0]);
}

bool _tzcPat_IsHighpMix(PatternContext*, NUR_Inst* inst) {
    return isHighp(inst->dest) != isHighp(inst->src[0]);
}

bool _tzcPat_NoHwCapFma(PatternContext*, NUR_Inst*) {
    return !chipHas(TZC_HW_FMA);
}

bool _tzcPat_IsDestNotSat(PatternContext*, NUR_Inst* inst) {
    return inst->dest->kind != NUR_OPND_SYMBOL || inst->dest->modifier != NUR_DSTMOD_SAT;
}

bool truncates(const NUR_Operand* dest) {
    return dest->rounding == NUR_ROUND_NONE || dest->rounding == NUR_ROUND_RTZ;
}

bool isHelperInvocation(const NUR_Operand* operand) {
    const NUR_Symbol* input = NUR_Operand_GetUnderlyingSymbol(operand);
    return input && (input->kind == NUR_SYM_VARIABLE || input->kind == NUR_SYM_FIELD) &&
           (input->storageClass == NUR_STORAGE_IN || input->storageClass == NUR_STORAGE_INOUT) &&
           isNamed(input, NUR_NAME_GL_HELPER_INVOCATION);
}

template <uint32_t swizzle>
bool hasSwizzle(const NUR_Operand* source) {
    return source->swizzle == swizzle;
}

// ---- actions

void _tzcPat_ScalarizeDestAndSrc0(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    inst->dest->typeId = componentOf(inst->dest);
    inst->dest->swizzle = NUR_ENABLE_X;
    _tzcPat_ReplicateSwizzle0(context, inst, inst->src[0]);
}

// How CONV and I2I name a component type.
uint32_t _tzcLOWER_GetConvTypeCode(uint32_t componentTypeId) {
    constexpr struct {
        NUR_TypeId type;
        uint32_t code;
    } kCodes[] = {
        {NUR_TYPE_HALF, 1},     {NUR_TYPE_INT, 2},     {NUR_TYPE_BOOL, 2},
        {NUR_TYPE_SHORT, 3},    {NUR_TYPE_CHAR, 4},    {NUR_TYPE_UINT, 5},
        {NUR_TYPE_USHORT, 6},   {NUR_TYPE_UCHAR, 7},   {NUR_TYPE_INT64, 10},
        {NUR_TYPE_SNORM16, 11}, {NUR_TYPE_SNORM8, 12}, {NUR_TYPE_UINT64, 13},
        {NUR_TYPE_UNORM16, 14}, {NUR_TYPE_UNORM8, 15},
    };
    for (const auto& entry : kCodes) {
        if (entry.type == componentTypeId) return entry.code;
    }
    return 0;  // float
}

void _tzcPat_SetConvSrcTypeCode(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    becomeNumber(inst->src[1], NUR_TYPE_INT, _tzcLOWER_GetConvTypeCode(componentOf(inst->src[0])));
}

void _tzcPat_SetI2IDestTypeCode(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    constexpr uint32_t kCodeShift = 4;
    becomeNumber(inst->src[1], NUR_TYPE_INT,
                 _tzcLOWER_GetConvTypeCode(componentOf(inst->dest)) << kCodeShift);
    clearModifiers(inst->dest);
}

// The subtraction is a sum with the negated source, and the negative of an immediate may not fit.
void _tzcPat_ImmToConstUniform(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    if (!isBuiltinType(operand->typeId)) return;
    uint32_t word = isIntOrBool(operand) ? operand->immediate : 0;
    if (isPacked(operand) && isInt8(operand)) word = (word & 0xff) * 0x01010101;
    if (isPacked(operand) && isInt16(operand)) word = (word & 0xffff) * 0x00010001;
    const NUR_Operand before = *operand;
    const uint32_t wordType = isSigned(operand) ? NUR_TYPE_INT : NUR_TYPE_UINT;
    succeeds(context, setConstantUniform(context->shader, operand, wordType, {&word, 1}));
    operand->typeId = before.typeId;
    operand->modifier = before.modifier;
    operand->modifierOrder = before.modifierOrder;
}

// clang-format off
constexpr auto _tzcPat_NoHwFeature5 = unless<chipHas<TZC_HW_INST_STATES_V2>>;
constexpr auto _tzcPat_HasHwFeature13 = chipHas<TZC_HW_DUAL16>;
constexpr auto _tzcPat_IsSrc1Immediate = sourceIs<1, isImmediate>;
constexpr auto _tzcPat_IsDestEnableXOnly = destIs<hasEnable<NUR_ENABLE_X>>;
constexpr auto _tzcPat_IsDestEnableXYOnly = destIs<hasEnable<NUR_ENABLE_XY>>;
constexpr auto _tzcPat_IsDestEnableXYZOnly = destIs<hasEnable<NUR_ENABLE_XYZ>>;
constexpr auto _tzcPat_IsDestEnableXYZWOnly = destIs<hasEnable<NUR_ENABLE_XYZW>>;
constexpr auto _tzcPat_IsHelperInvocationEqTrue = allOf<sourceIs<0, isBool, isHelperInvocation>, sourceIs<1, isBool, hasBits<1>>>;
constexpr auto _tzcPat_IsI2F = allOf<destIs<isFloat>, sourceIs<0, isIntOrBool>>;
constexpr auto _tzcPat_IsF2IRound = allOf<destIs<isIntOrBool>, sourceIs<0, isFloat>>;
constexpr auto _tzcPat_IsF2ITrunc = allOf<_tzcPat_IsF2IRound, destIs<truncates>>;
constexpr auto _tzcPat_IsConjXY = allOf<_tzcPat_IsDestEnableXYOnly, sourceIs<0, hasSwizzle<NUR_SWIZZLE_XYYY>>>;
constexpr auto _tzcPat_IsConjXYZW = allOf<_tzcPat_IsDestEnableXYZWOnly, sourceIs<0, hasSwizzle<NUR_SWIZZLE_XYZW>>>;

constexpr auto _tzcPat_SetTypeIntSameCount = _tzcPat_SetTypeInt;
constexpr auto _tzcPat_SetDestEnableX = onDest<_tzcPat_SetEnableX>;
constexpr auto _tzcPat_SetImmBoolZero = setBool<false>;
constexpr auto _tzcPat_SetImmBoolOne = setBool<true>;
constexpr auto _tzcPat_AddAbsOrConj = addAbsModifier;
constexpr auto _tzcPat_AddAbsOrConjB = addAbsModifier;
constexpr auto _tzcPat_NegateConj = inTurn<_tzcPat_NegateOperand, _tzcPat_AddAbsOrConj>;
constexpr auto _tzcPat_SetEnableXZ = setEnable<NUR_ENABLE_XZ>;
constexpr auto _tzcPat_SetEnableYW = setEnable<NUR_ENABLE_YW>;
constexpr auto _tzcPat_SetSwizzleXZZZ = setSwizzle<NUR_SWIZZLE(0, 2, 2, 2)>;
constexpr auto _tzcPat_NegateSwizzleY = inTurn<_tzcPat_NegateOperand, _tzcPat_SetSwizzleY>;
constexpr auto _tzcPat_NegateSwizzleYYWW = inTurn<_tzcPat_NegateOperand, setSwizzle<NUR_SWIZZLE(1, 1, 3, 3)>>;
constexpr uint32_t kPlusOne = FloatBits(1.0f).bits;
constexpr uint32_t kMinusOne = FloatBits(-1.0f).bits;
constexpr auto setSignsOfConjugate = setUniform<NUR_TYPE_FLOAT_X4, kPlusOne, kMinusOne, kPlusOne, kMinusOne>;

// ---- set A

constexpr TZC_PATTERN kUnorderedCompare[] = {
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(_tzcPat_IsUnordered)},
     {TZC_UNORDERED_COMPARE_ROWS}},
};

constexpr TZC_PATTERN kConditionalMove[] = {
    {{match(NUR_OP_CMOV, o1, o2, o3, o4).when(_tzcPat_NeedsCmovSelect)},
     {emit(NUR_OP_COMPARE, kSame, t1(_tzcPat_SetTypeIntSameCount), o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, t1, o4, o1)}},
};

// In dual-16 mode the last step must not change the precision.
constexpr TZC_PATTERN kNormalize[] = {
    {{match(NUR_OP_NORM, o1, o2).when(_tzcPat_IsDestEnableXOnly, _tzcPat_HasHwFeature9)},
     {emit(NUR_OP_SIGN, o1, o2)}},
    {{match(NUR_OP_NORM, o1, o2).when(_tzcPat_IsDestEnableXOnly)},
     {emit(NUR_OP_SELECT, NUR_COND_GZ, t1, o2, _(setFloat<1.0f>), o2),
      emit(NUR_OP_SELECT, NUR_COND_LZ, o1, o2, _(setFloat<-1.0f>), t1)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(_tzcPat_IsDestEnableXYOnly, _tzcPat_HasHwFeature13, _tzcPat_IsHighpMix)},
     {emit(NUR_OP_NORM_DP2, t1(_tzcPat_SetDestEnableX), o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_NORM_MUL, t3, o2, t2),
      emit(NUR_OP_MOV, o1, t3)}},
    {{match(NUR_OP_NORM, o1, o2).when(_tzcPat_IsDestEnableXYOnly, _tzcPat_HasHwFeature13)},
     {emit(NUR_OP_NORM_DP2, t1(_tzcPat_SetDestEnableX), o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_NORM_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2).when(_tzcPat_IsDestEnableXYOnly)},
     {emit(NUR_OP_DP2, t1(_tzcPat_SetDestEnableX), o2, o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(_tzcPat_IsDestEnableXYZOnly, _tzcPat_HasHwFeature13, _tzcPat_IsHighpMix)},
     {emit(NUR_OP_NORM_DP3, t1(_tzcPat_SetDestEnableX), o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_NORM_MUL, t3, o2, t2),
      emit(NUR_OP_MOV, o1, t3)}},
    {{match(NUR_OP_NORM, o1, o2).when(_tzcPat_IsDestEnableXYZOnly, _tzcPat_HasHwFeature13)},
     {emit(NUR_OP_NORM_DP3, t1(_tzcPat_SetDestEnableX), o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_NORM_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2).when(_tzcPat_IsDestEnableXYZOnly)},
     {emit(NUR_OP_DP3, t1(_tzcPat_SetDestEnableX), o2, o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(_tzcPat_IsDestEnableXYZWOnly, _tzcPat_HasHwFeature13, _tzcPat_IsHighpMix)},
     {emit(NUR_OP_NORM_DP4, t1(_tzcPat_SetDestEnableX), o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_NORM_MUL, t3, o2, t2),
      emit(NUR_OP_MOV, o1, t3)}},
    {{match(NUR_OP_NORM, o1, o2).when(_tzcPat_IsDestEnableXYZWOnly, _tzcPat_HasHwFeature13)},
     {emit(NUR_OP_NORM_DP4, t1(_tzcPat_SetDestEnableX), o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_NORM_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2).when(_tzcPat_IsDestEnableXYZWOnly)},
     {emit(NUR_OP_DP4, t1(_tzcPat_SetDestEnableX), o2, o2),
      emit(NUR_OP_RSQ, t2(_tzcPat_ScalarizeDestAndSrc0), t1),
      emit(NUR_OP_MUL, o1, o2, t2)}},
};

// In a kernel the sum with zero gives a float its canonical form.
constexpr TZC_PATTERN kMax[] = {
    {{match(NUR_OP_MAX, o1, o2, o3).whenAny(_tzcPat_IsNotCLKernel, _tzcPat_IsDestBaseIntOrBool)},
     {emit(NUR_OP_SELECT, NUR_COND_LT, o1, o2, o3, o2)}},
    {{match(NUR_OP_MAX, o1, o2, o3)},
     {emit(NUR_OP_SELECT, NUR_COND_LT, t1, o2, o3, o2),
      emit(NUR_OP_ADD, o1, t1, _(_tzcPat_SetImmFloat0))}},
};

constexpr TZC_PATTERN kMin[] = {
    {{match(NUR_OP_MIN, o1, o2, o3).whenAny(_tzcPat_IsNotCLKernel, _tzcPat_IsDestBaseIntOrBool)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, o1, o2, o3, o2)}},
    {{match(NUR_OP_MIN, o1, o2, o3)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1, o2, o3, o2),
      emit(NUR_OP_ADD, o1, t1, _(_tzcPat_SetImmFloat0))}},
};

constexpr TZC_PATTERN kMad[] = {
    {{match(NUR_OP_MAD, o1, o2, o3, o4)
          .when(_tzcPat_IsDestBaseIntOrBool, _tzcPat_IsDestInt16, _tzcPat_NotCtxFeature4)},
     {emit(NUR_OP_IMADLO0, o1, o2, o3, o4),
      emit(NUR_OP_IMADLO1, o1, o2, o3, o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_MAD, o1, o2, o3, o4).when(_tzcPat_IsDestBaseIntOrBool)},
     {emit(NUR_OP_IMADLO0, o1, o2, o3, o4)}},
};

// ---- set B

constexpr TZC_PATTERN kCompare[] = {
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(_tzcPat_IsDestBaseFloat)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, _(_tzcPat_SetImmFloat1))}},
    {{match(NUR_OP_COMPARE, o1, o2, o3)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, _(_tzcPat_SetImmIntMinus1))}},
};

constexpr TZC_PATTERN kSet[] = {
    {{match(NUR_OP_SET, NUR_COND_EQ, o1, o2, o3).when(_tzcPat_IsHelperInvocationEqTrue)},
     {emit(NUR_OP_SET, NUR_COND_HELPER, o1, o2, o3)}},
    // The chip's SET gives the 1 of the type that it compares, which need not be the destination's.
    {{match(NUR_OP_SET, o1, o2, o3).when(_tzcPat_IsDestBaseIntOrBool, sourceIs<0, isFloat>)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, _(_tzcPat_SetImmInt1))}},
    {{match(NUR_OP_SET, o1, o2, o3).when(_tzcPat_IsDestBaseFloat, sourceIs<0, isIntOrBool>)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, _(_tzcPat_SetImmFloat1))}},
};

constexpr TZC_PATTERN kConvert[] = {
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsPlainCopy)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsF2ITrunc)},
     {emit(NUR_OP_F2I, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsF2IRound)},
     {emit(NUR_OP_F2IRND, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsI2F, _tzcPat_IsDestNotSat)},
     {emit(NUR_OP_I2F, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(_tzcPat_IsDestAndSrc0BaseInt, _tzcPat_HasCtxFeature22, _tzcPat_NeedsConversion)},
     {emit(NUR_OP_I2I, kSame, o1(_tzcPat_SetI2IDestTypeCode), o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(_tzcPat_IsDestAndSrc0BaseInt)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)},
     {emit(NUR_OP_CONV, kSame, o1(_tzcPat_SetConvSrcTypeCode), o2)}},
};

constexpr TZC_PATTERN kAbs[] = {
    {{match(NUR_OP_ABS, o1, o2).when(_tzcPat_IsDestBaseFloat)},
     {emit(NUR_OP_ADD, kSame, o1, _(_tzcPat_SetImmFloat0), o2(_tzcPat_AddAbsOrConj))}},
    {{match(NUR_OP_ABS, o1, o2).when(_tzcPat_IsSrc0Unsigned)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
};

constexpr TZC_PATTERN kNeg[] = {
    {{match(NUR_OP_NEG, o1, o2).when(_tzcPat_IsDestBaseIntOrBool)},
     {emit(NUR_OP_SUB, kSame, o1, _(_tzcPat_SetImmInt0), o2)}},
};

constexpr TZC_PATTERN kWidthOfPixel[] = {
    {{match(NUR_OP_FWIDTH, o1, o2)},
     {emit(NUR_OP_DSX, t1, o2),
      emit(NUR_OP_DSY, t2, o2),
      emit(NUR_OP_ADD, o1, t1(_tzcPat_AddAbsOrConj), t2(_tzcPat_AddAbsOrConj))}},
};

constexpr TZC_PATTERN kSubSat[] = {
    {{match(NUR_OP_SUBSAT, o1, o2, o3).when(_tzcPat_IsDestIntOrBool, _tzcPat_IsSrc1Immediate)},
     {emit(NUR_OP_SUBSAT, o1, o2, o3(_tzcPat_ImmToConstUniform))}},
};

constexpr TZC_PATTERN kFma[] = {
    {{match(NUR_OP_FMA, o1, o2, o3, o4).when(_tzcPat_NoHwCapFma)},
     {emit(NUR_OP_MUL, t1, o2, o3),
      emit(NUR_OP_ADD, o1, t1, o4)}},
};

constexpr TZC_PATTERN kSelect[] = {
    {{match(NUR_OP_CSELECT, o1, o2, o3, o4)},
     {emit(NUR_OP_SELECT, kSame, o1, o2, o3, o4)}},
};

// ---- set C

constexpr TZC_PATTERN kUnaryByChannel[] = {
    {{match(kAnyOpcode, o1, o2).when(_tzcPat_HasCtxFeature35, _tzcPat_IsDestNotOneComponent)},
     {emit(kSameOpcode, o1, o2)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kBinaryByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_HasCtxFeature35, _tzcPat_IsDestNotOneComponent)},
     {emit(kSameOpcode, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kSumByChannel[] = {
    {{match(NUR_OP_ADD, o1, o2, o3)
          .when(_tzcPat_HasCtxFeature35, _tzcPat_IsDestNotOneComponent, _tzcPat_IsDestInt32)},
     {emit(NUR_OP_ADD, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kProductByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3).when(_tzcPat_IsDestNotOneComponent, _tzcPat_IsDestInt32)},
     {emit(kSameOpcode, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kProductAndSumByChannel[] = {
    {{match(NUR_OP_MAD, o1, o2, o3, o4)
          .when(_tzcPat_IsDestNotOneComponent, _tzcPat_IsDestBaseIntOrBool)},
     {emit(NUR_OP_MAD, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(_tzcPat_IsDestNotOneComponent, _tzcPat_IsDestInt32)},
     {emit(kSameOpcode, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kHighProductByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4)
          .when(_tzcPat_IsDestNotOneComponent, _tzcPat_IsDestNotPackedInt)},
     {emit(kSameOpcode, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kJumpIfAny[] = {
    {{match(NUR_OP_JMP_ANY, o1, o2, o3).when(_tzcPat_NoHwFeature5)},
     {emit(NUR_OP_JMPC, kSame, o1, o2, o3)},
     TZC_PATTERN_SCALAR | TZC_PATTERN_ALL_CHANNELS},
};

constexpr TZC_PATTERN kLogicalNot[] = {
    {{match(NUR_OP_LOGICAL_NOT, o1, o2)},
     {emit(NUR_OP_SELECT, NUR_COND_NZ, o1, o2, _(_tzcPat_SetImmBoolZero),
           _(_tzcPat_SetImmBoolOne))}},
};

constexpr TZC_PATTERN kConjugate[] = {
    {{match(NUR_OP_CONJ, o1, o2).when(_tzcPat_IsConjXY)},
     {emit(NUR_OP_MOV, kSame, o1(_tzcPat_SetEnableX), o2(_tzcPat_SetSwizzleX)),
      emit(NUR_OP_MOV, kSame, o1(_tzcPat_SetEnableY), o2(_tzcPat_NegateSwizzleY))}},
    {{match(NUR_OP_CONJ, o1, o2).when(_tzcPat_IsConjXYZW)},
     {emit(NUR_OP_MOV, kSame, o1(_tzcPat_SetEnableXZ), o2(_tzcPat_SetSwizzleXZZZ)),
      emit(NUR_OP_MOV, kSame, o1(_tzcPat_SetEnableYW), o2(_tzcPat_NegateSwizzleYYWW))}},
    // Copy propagation may have given it any swizzle, or a constant.
    {{match(NUR_OP_CONJ, o1, o2)},
     {emit(NUR_OP_MUL, kSame, o1, o2, _(setSignsOfConjugate))}},
};

constexpr TZC_PATTERN kWithConjugate[] = {
    {{match(NUR_OP_CMADCJ, o1, o2, o3, o4)},
     {emit(NUR_OP_CMAD, kSame, o1, o2, o3(_tzcPat_AddAbsOrConjB), o4)}},
    {{match(NUR_OP_CMULCJ, o1, o2, o3)},
     {emit(NUR_OP_CMUL, kSame, o1, o2, o3(_tzcPat_AddAbsOrConjB))}},
    {{match(NUR_OP_CADDCJ, o1, o2, o3)},
     {emit(NUR_OP_CADD, kSame, o1, o2, o3(_tzcPat_AddAbsOrConjB))}},
    {{match(NUR_OP_CSUBCJ, o1, o2, o3)},
     {emit(NUR_OP_CADD, kSame, o1, o2, o3(_tzcPat_NegateConj))}},
};
// clang-format on

}  // namespace

PatternList _tzcLOWER_GetL2MPatternsA(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_COMPARE:
            return kUnorderedCompare;
        case NUR_OP_CMOV:
            return kConditionalMove;
        case NUR_OP_NORM:
            return kNormalize;
        case NUR_OP_MAX:
            return kMax;
        case NUR_OP_MIN:
            return kMin;
        case NUR_OP_MAD:
            return kMad;
        default:
            return imageAccessPatterns(inst->opcode);
    }
}

PatternList _tzcLOWER_GetL2MPatternsB(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_COMPARE:
            return kCompare;
        case NUR_OP_SET:
            return kSet;
        case NUR_OP_CONVERT:
            return kConvert;
        case NUR_OP_ABS:
            return kAbs;
        case NUR_OP_NEG:
            return kNeg;
        case NUR_OP_FWIDTH:
            return kWidthOfPixel;
        case NUR_OP_SUBSAT:
            return kSubSat;
        case NUR_OP_FMA:
            return kFma;
        case NUR_OP_CSELECT:
            return kSelect;
        default:
            return imageLoadPatterns(inst->opcode);
    }
}

PatternList _tzcLOWER_GetL2MPatternsC(PatternContext*, NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_I2F:
        case NUR_OP_F2I:
        case NUR_OP_F2IRND:
        case NUR_OP_NOT_BITWISE:
            return kUnaryByChannel;
        case NUR_OP_AND_BITWISE:
        case NUR_OP_OR_BITWISE:
        case NUR_OP_XOR_BITWISE:
        case NUR_OP_LSHIFT:
        case NUR_OP_RSHIFT:
        case NUR_OP_ROTATE:
            return kBinaryByChannel;
        case NUR_OP_ADD:
            return kSumByChannel;
        case NUR_OP_MUL:
        case NUR_OP_MULSAT:
        case NUR_OP_MULLO:
        case NUR_OP_MULHI:
            return kProductByChannel;
        case NUR_OP_MAD:
        case NUR_OP_MADSAT:
        case NUR_OP_IMADLO0:
            return kProductAndSumByChannel;
        case NUR_OP_IMADHI0:
        case NUR_OP_IMADHI1:
            return kHighProductByChannel;
        case NUR_OP_JMP_ANY:
            return kJumpIfAny;
        case NUR_OP_LOGICAL_NOT:
            return kLogicalNot;
        case NUR_OP_CONJ:
            return kConjugate;
        case NUR_OP_CMADCJ:
        case NUR_OP_CMULCJ:
        case NUR_OP_CADDCJ:
        case NUR_OP_CSUBCJ:
            return kWithConjugate;
        default:
            return {};
    }
}

}  // namespace tzc
