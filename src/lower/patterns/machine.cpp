// From the low level to the instructions that the chip has. Three runs, of the sets A, B and C, go
// over the shader one after the other. Later C runs alone, after passes that may have made vector
// instructions again. docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"
#include "nur/code/data_types.h"

namespace tzc {

using namespace notation;

namespace {

// ---- conditions

// In dual-16 mode, which only fragment shaders know, a conditional move would give a value another
// width by the type of what it compares. Whether a fragment shader will run in that mode is not
// known yet, so none of them gets one that mixes floats and integers.
bool needsTwoStepsToMove(PatternContext* context, NUR_Inst* inst) {
    return !lowering(context).hasExtendedInsts ||
           _tzcLOWER_IsFloatIntMixInFS(context, inst->dest, inst->src[0]);
}

bool changesPrecision(PatternContext*, NUR_Inst* inst) {
    return isHighp(inst->dest) != isHighp(inst->src[0]);
}

constexpr auto computesOneChannel =
    allOf<chipHas<TZC_HW_INT_TYPE_FIELD>, unless<chipHas<TZC_HW_INT_TYPE_FIELD2>>>;

bool isSaturated(const NUR_Operand* dest) {
    return dest->modifier == NUR_DSTMOD_SAT;
}

bool truncates(const NUR_Operand* dest) {
    return dest->rounding == NUR_ROUND_NONE || dest->rounding == NUR_ROUND_RTZ;
}

template <uint32_t swizzle>
bool hasSwizzle(const NUR_Operand* source) {
    return source->swizzle == swizzle;
}

// ---- actions

// Stands at the destination: writes x alone, and reads the first value alone.
void onXAlone(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    inst->dest->typeId = componentOf(inst->dest);
    inst->dest->swizzle = NUR_ENABLE_X;
    pickX(context, inst, inst->src[0]);
}

// Stands at the source. What the matched instruction reads for its written channels comes from x
// on, and so does the result.
void gatherFromX(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const NUR_Operand* matched = context->matched->dest;
    operand->swizzle =
        NUR_Swizzle_Compose(operand->swizzle, NUR_Enable_2_Swizzle(matched->swizzle));
    inst->dest->swizzle = leadingChannels(enabledCount(matched));
    inst->dest->typeId = vectorType(componentOf(matched), enabledCount(matched));
}

// The second source of a CONV is the type that it converts from, that of an I2I the type that it
// converts to.
void nameSourceType(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    becomeNumber(inst->src[1], NUR_TYPE_INT, _tzcLOWER_GetConvTypeCode(componentOf(inst->src[0])));
}

void nameDestType(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    becomeNumber(inst->src[1], NUR_TYPE_INT,
                 _tzcLOWER_GetConvTypeCode(componentOf(inst->dest)) << kI2ITypeShift);
    clearModifiers(inst->dest);
}

// The subtraction is a sum with the negated source, and the negative of an immediate may not fit.
void moveToUniform(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    uint32_t word = operand->immediate;
    if (isPacked(operand) && isInt8(operand)) word = (word & 0xff) * 0x01010101;
    if (isPacked(operand) && isInt16(operand)) word = (word & 0xffff) * 0x00010001;
    const NUR_Operand before = *operand;
    const uint32_t wordType = isSigned(operand) ? NUR_TYPE_INT : NUR_TYPE_UINT;
    succeeds(context, setConstantUniform(context->shader, operand, wordType, {&word, 1}));
    operand->typeId = before.typeId;
    operand->modifier = before.modifier;
    operand->modifierOrder = before.modifierOrder;
}

constexpr uint32_t kPlusOne = FloatBits(1.0f).bits;
constexpr uint32_t kMinusOne = FloatBits(-1.0f).bits;
constexpr auto setSignsOfConjugate =
    setUniform<NUR_TYPE_FLOAT_X4, kPlusOne, kMinusOne, kPlusOne, kMinusOne>;

// clang-format off
// ---- set A: operations that take several instructions

// A condition that also holds when o2 or o3 is not a number, which NAN asks: the destination gets
// its mask where any of the three holds.
constexpr TZC_PATTERN kUnorderedCompare[] = {
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(isUnordered)},
     {emit(NUR_OP_COMPARE, NUR_COND_NAN, t1(asBool), o2),
      emit(NUR_OP_COMPARE, NUR_COND_NAN, t2(asBool), o3),
      emit(NUR_OP_COMPARE, kSame, t3(asBool), o2(dropUnordered), o3),
      emit(NUR_OP_OR_BITWISE, t4(asBool), t1, t2),
      emit(NUR_OP_OR_BITWISE, t5(asBool), t3, t4),
      emit(NUR_OP_COMPARE, NUR_COND_NZ, o1, t5)}},
};

constexpr TZC_PATTERN kConditionalMove[] = {
    // What the destination keeps is not saturated.
    {{match(NUR_OP_CMOV, o1, o2, o3, o4)
          .when(needsTwoStepsToMove, destIs<isFloat, isSaturated>)},
     {emit(NUR_OP_COMPARE, kSame, t1(asInt), o2, o3),
      emit(NUR_OP_SAT, t2, o4),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1(dropModifiers), t1, t2, o1)}},
    {{match(NUR_OP_CMOV, o1, o2, o3, o4).when(needsTwoStepsToMove)},
     {emit(NUR_OP_COMPARE, kSame, t1(asInt), o2, o3),
      emit(NUR_OP_CSELECT, NUR_COND_SELMSB, o1, t1, o4, o1)}},
};

// a / |a|, where a is what the written channels read: a dot product of a with itself, into x alone,
// the root's reciprocal, and a product. Of a single number that is the sign. In dual-16 mode
// the product must not change the precision as well: a MOV behind it does that. Chips with that
// mode have NORM_DP and NORM_MUL, in which infinity times 0 is 0, so that a vector of length 0
// stays one.
constexpr TZC_PATTERN kNormalize[] = {
    {{match(NUR_OP_NORM, o1, o2).when(writesChannels<1>, chipHas<TZC_HW_FLOOR_CEIL_SIGN>)},
     {emit(NUR_OP_SIGN, o1, o2)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesChannels<1>)},
     {emit(NUR_OP_SELECT, NUR_COND_GZ, t1, o2, kFloat<1.0f>, o2),
      emit(NUR_OP_SELECT, NUR_COND_LZ, o1, o2, kFloat<-1.0f>, t1)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(writesOnly<NUR_ENABLE_XY>, chipHas<TZC_HW_DUAL16>, changesPrecision)},
     {emit(NUR_OP_NORM_DP2, t1(writeX), o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_NORM_MUL, t3, o2, t2),
      emit(NUR_OP_MOV, o1, t3)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XY>, chipHas<TZC_HW_DUAL16>)},
     {emit(NUR_OP_NORM_DP2, t1(writeX), o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_NORM_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XY>)},
     {emit(NUR_OP_DP2, t1(writeX), o2, o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(writesOnly<NUR_ENABLE_XYZ>, chipHas<TZC_HW_DUAL16>, changesPrecision)},
     {emit(NUR_OP_NORM_DP3, t1(writeX), o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_NORM_MUL, t3, o2, t2),
      emit(NUR_OP_MOV, o1, t3)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XYZ>, chipHas<TZC_HW_DUAL16>)},
     {emit(NUR_OP_NORM_DP3, t1(writeX), o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_NORM_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XYZ>)},
     {emit(NUR_OP_DP3, t1(writeX), o2, o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2)
          .when(writesOnly<NUR_ENABLE_XYZW>, chipHas<TZC_HW_DUAL16>, changesPrecision)},
     {emit(NUR_OP_NORM_DP4, t1(writeX), o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_NORM_MUL, t3, o2, t2),
      emit(NUR_OP_MOV, o1, t3)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XYZW>, chipHas<TZC_HW_DUAL16>)},
     {emit(NUR_OP_NORM_DP4, t1(writeX), o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_NORM_MUL, o1, o2, t2)}},
    {{match(NUR_OP_NORM, o1, o2).when(writesOnly<NUR_ENABLE_XYZW>)},
     {emit(NUR_OP_DP4, t1(writeX), o2, o2),
      emit(NUR_OP_RSQ, t2(onXAlone), t1),
      emit(NUR_OP_MUL, o1, o2, t2)}},
    // The chip's dot products begin at x, and so must any other result at first.
    {{match(NUR_OP_NORM, o1, o2)},
     {emit(NUR_OP_NORM, t1, o2(gatherFromX)),
      emit(NUR_OP_MOV, o1, t1(spreadOverDest))},
     TZC_PATTERN_RESUME_AT_NEW},
};

// kMax and kMin: SELECT passes a denormal number on. In a kernel the sum with 0 makes it 0.
constexpr TZC_PATTERN kMax[] = {
    {{match(NUR_OP_MAX, o1, o2, o3)
          .whenAny(unless<inKernel>, destIs<isIntOrBool>)},
     {emit(NUR_OP_SELECT, NUR_COND_LT, o1, o2, o3, o2)}},
    {{match(NUR_OP_MAX, o1, o2, o3)},
     {emit(NUR_OP_SELECT, NUR_COND_LT, t1, o2, o3, o2),
      emit(NUR_OP_ADD, o1, t1, kFloat<0.0f>)}},
};

constexpr TZC_PATTERN kMin[] = {
    {{match(NUR_OP_MIN, o1, o2, o3)
          .whenAny(unless<inKernel>, destIs<isIntOrBool>)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, o1, o2, o3, o2)}},
    {{match(NUR_OP_MIN, o1, o2, o3)},
     {emit(NUR_OP_SELECT, NUR_COND_GT, t1, o2, o3, o2),
      emit(NUR_OP_ADD, o1, t1, kFloat<0.0f>)}},
};

// Some chips compute with 16-bit integers in two channels at a time: IMADLO0 in x and y, IMADLO1 in
// z and w.
constexpr TZC_PATTERN kMad[] = {
    {{match(NUR_OP_MAD, o1, o2, o3, o4)
          .when(destIs<isIntOrBool>, destIs<isInt16>,
                unless<chipHas<TZC_HW_EXTENDED_INSTS>>)},
     {emit(NUR_OP_IMADLO0, o1, o2, o3, o4),
      emit(NUR_OP_IMADLO1, o1, o2, o3, o4)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_MAD, o1, o2, o3, o4).when(destIs<isIntOrBool>)},
     {emit(NUR_OP_IMADLO0, o1, o2, o3, o4)}},
};

// ---- set B: the machine's own form of each instruction

constexpr TZC_PATTERN kCompare[] = {
    {{match(NUR_OP_COMPARE, o1, o2, o3).when(destIs<isFloat>)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, kFloat<1.0f>)}},
    {{match(NUR_OP_COMPARE, o1, o2, o3)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, kInt<-1>)}},
};

constexpr TZC_PATTERN kSet[] = {
    // gl_HelperInvocation == true: the chip has a condition that tells.
    {{match(NUR_OP_SET, NUR_COND_EQ, o1, o2, o3).when(asksForHelperInvocation)},
     {emit(NUR_OP_SET, NUR_COND_HELPER, o1, o2, o3)}},
    // The chip's SET gives the 1 of the type that it compares, which need not be the destination's.
    {{match(NUR_OP_SET, o1, o2, o3)
          .when(destIs<isIntOrBool>, sourceIs<0, isFloat>)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, kInt<1>)}},
    {{match(NUR_OP_SET, o1, o2, o3).when(destIs<isFloat>, sourceIs<0, isIntOrBool>)},
     {emit(NUR_OP_CMP, kSame, o1, o2, o3, kFloat<1.0f>)}},
};

// Float to integer, F2I cuts and F2IRND rounds; integer to float, I2F; between integers, I2I; else
// CONV.
constexpr TZC_PATTERN kConvert[] = {
    {{match(NUR_OP_CONVERT, o1, o2).when(isPlainCopy)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(destIs<isIntOrBool>, sourceIs<0, isFloat>, destIs<truncates>)},
     {emit(NUR_OP_F2I, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(destIs<isIntOrBool>, sourceIs<0, isFloat>)},
     {emit(NUR_OP_F2IRND, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(destIs<isFloat>, sourceIs<0, isIntOrBool>, unless<destIs<isSaturated>>)},
     {emit(NUR_OP_I2F, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)
          .when(isBetweenInts, chipHas<TZC_HW_IMMEDIATES>, changesWidthOrValue)},
     {emit(NUR_OP_I2I, kSame, o1(nameDestType), o2)}},
    {{match(NUR_OP_CONVERT, o1, o2).when(isBetweenInts)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
    {{match(NUR_OP_CONVERT, o1, o2)},
     {emit(NUR_OP_CONV, kSame, o1(nameSourceType), o2)}},
};

// The chip takes |a| as a modifier of a source, so 0 + |a| gives it.
constexpr TZC_PATTERN kAbs[] = {
    {{match(NUR_OP_ABS, o1, o2).when(destIs<isFloat>)},
     {emit(NUR_OP_ADD, kSame, o1, kFloat<0.0f>, o2(addAbsModifier))}},
    {{match(NUR_OP_ABS, o1, o2).when(sourceIs<0, isUnsigned>)},
     {emit(NUR_OP_MOV, kSame, o1, o2)}},
};

// A float NEG is encoded as a MOV that negates its source. An integer takes a subtraction.
constexpr TZC_PATTERN kNeg[] = {
    {{match(NUR_OP_NEG, o1, o2).when(destIs<isIntOrBool>)},
     {emit(NUR_OP_SUB, kSame, o1, kInt<0>, o2)}},
};

constexpr TZC_PATTERN kSumOfDerivatives[] = {
    {{match(NUR_OP_FWIDTH, o1, o2)},
     {emit(NUR_OP_DSX, t1, o2),
      emit(NUR_OP_DSY, t2, o2),
      emit(NUR_OP_ADD, o1, t1(addAbsModifier), t2(addAbsModifier))}},
};

constexpr TZC_PATTERN kSubSat[] = {
    {{match(NUR_OP_SUBSAT, o1, o2, o3).when(destIs<isIntOrBool>, sourceIs<1, isImmediate>)},
     {emit(NUR_OP_SUBSAT, o1, o2, o3(moveToUniform))}},
};

constexpr TZC_PATTERN kFma[] = {
    {{match(NUR_OP_FMA, o1, o2, o3, o4).when(unless<chipHas<TZC_HW_FMA>>)},
     {emit(NUR_OP_MUL, t1, o2, o3),
      emit(NUR_OP_ADD, o1, t1, o4)}},
};

constexpr TZC_PATTERN kSelect[] = {
    {{match(NUR_OP_CSELECT, o1, o2, o3, o4)},
     {emit(NUR_OP_SELECT, kSame, o1, o2, o3, o4)}},
};

// ---- set C: what the chip does one channel at a time, complex conjugates, and LOGICAL_NOT
//
// All chips multiply 32-bit integers so, and in IMADHI those of any size that are not packed. Chips
// with types of integers also add, shift and convert them so.

constexpr TZC_PATTERN kUnaryByChannel[] = {
    {{match(kAnyOpcode, o1, o2).when(chipHas<TZC_HW_INT_TYPE_FIELD>, unless<writesChannels<1>>)},
     {emit(kSameOpcode, o1, o2)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kBinaryByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3)
          .when(chipHas<TZC_HW_INT_TYPE_FIELD>, unless<writesChannels<1>>)},
     {emit(kSameOpcode, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

// The later ones of these chips do them all at once.
constexpr TZC_PATTERN kUnaryByChannelAtFirst[] = {
    {{match(kAnyOpcode, o1, o2)
          .when(computesOneChannel, unless<writesChannels<1>>, destIs<isIntOrBool>)},
     {emit(kSameOpcode, o1, o2)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kBinaryByChannelAtFirst[] = {
    {{match(kAnyOpcode, o1, o2, o3)
          .when(computesOneChannel, unless<writesChannels<1>>, destIs<isIntOrBool>)},
     {emit(kSameOpcode, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kSumByChannel[] = {
    {{match(NUR_OP_ADD, o1, o2, o3)
          .when(chipHas<TZC_HW_INT_TYPE_FIELD>, unless<writesChannels<1>>, destIs<isInt32>)},
     {emit(NUR_OP_ADD, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kProductByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3).when(unless<writesChannels<1>>, destIs<isInt32>)},
     {emit(kSameOpcode, o1, o2, o3)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kProductAndSumByChannel[] = {
    // Only in the run of this set alone: in the first one, set A has left no MAD of integers.
    {{match(NUR_OP_MAD, o1, o2, o3, o4)
          .when(unless<writesChannels<1>>, destIs<isIntOrBool>)},
     {emit(NUR_OP_MAD, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
    {{match(kAnyOpcode, o1, o2, o3, o4).when(unless<writesChannels<1>>, destIs<isInt32>)},
     {emit(kSameOpcode, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
};

constexpr TZC_PATTERN kHighProductByChannel[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4)
          .when(unless<writesChannels<1>>, unless<destIs<isIntOrBool, isPacked>>)},
     {emit(kSameOpcode, o1, o2, o3, o4)},
     TZC_PATTERN_SCALAR},
};

// Where the chip has no JMP_ANY. JMPC jumps if its condition holds in all channels, or for NE in
// any, so there is one for each channel.
constexpr TZC_PATTERN kJumpIfAny[] = {
    {{match(NUR_OP_JMP_ANY, o1, o2, o3).when(unless<chipHas<TZC_HW_INST_STATES_V2>>)},
     {emit(NUR_OP_JMPC, kSame, o1, o2, o3)},
     TZC_PATTERN_SCALAR | TZC_PATTERN_ALL_CHANNELS},
};

constexpr TZC_PATTERN kLogicalNot[] = {
    {{match(NUR_OP_LOGICAL_NOT, o1, o2)},
     {emit(NUR_OP_SELECT, NUR_COND_NZ, o1, o2, kBool<false>, kBool<true>)}},
};

// Negates y, and w of a second number. Two moves do that without a constant register.
constexpr TZC_PATTERN kConjugate[] = {
    {{match(NUR_OP_CONJ, o1, o2)
          .when(writesOnly<NUR_ENABLE_XY>, sourceIs<0, hasSwizzle<NUR_SWIZZLE_XYYY>>)},
     {emit(NUR_OP_MOV, kSame, o1(writeX), o2(readX)),
      emit(NUR_OP_MOV, kSame, o1(writeY), o2(inTurn<negate, readY>))}},
    {{match(NUR_OP_CONJ, o1, o2)
          .when(writesOnly<NUR_ENABLE_XYZW>, sourceIs<0, hasSwizzle<NUR_SWIZZLE_XYZW>>)},
     {emit(NUR_OP_MOV, kSame, o1(setEnable<NUR_ENABLE_XZ>), o2(setSwizzle<NUR_SWIZZLE(0, 2, 2, 2)>)),
      emit(NUR_OP_MOV, kSame, o1(setEnable<NUR_ENABLE_YW>),
           o2(inTurn<negate, setSwizzle<NUR_SWIZZLE(1, 1, 3, 3)>>))}},
    // Copy propagation may have given it any swizzle, or a constant.
    {{match(NUR_OP_CONJ, o1, o2)},
     {emit(NUR_OP_MUL, kSame, o1, o2, _(setSignsOfConjugate))}},
};

// The abs modifier of a complex source stands for its conjugate.
constexpr TZC_PATTERN kWithConjugate[] = {
    {{match(NUR_OP_CMADCJ, o1, o2, o3, o4)},
     {emit(NUR_OP_CMAD, kSame, o1, o2, o3(addAbsModifier), o4)}},
    {{match(NUR_OP_CMULCJ, o1, o2, o3)},
     {emit(NUR_OP_CMUL, kSame, o1, o2, o3(addAbsModifier))}},
    {{match(NUR_OP_CADDCJ, o1, o2, o3)},
     {emit(NUR_OP_CADD, kSame, o1, o2, o3(addAbsModifier))}},
    {{match(NUR_OP_CSUBCJ, o1, o2, o3)},
     {emit(NUR_OP_CADD, kSame, o1, o2, o3(inTurn<negate, addAbsModifier>))}},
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
            return kSumOfDerivatives;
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
        case NUR_OP_ABS:
        case NUR_OP_LEADZERO:
            return kUnaryByChannelAtFirst;
        case NUR_OP_SUB:
        case NUR_OP_ADDSAT:
        case NUR_OP_SUBSAT:
            return kBinaryByChannelAtFirst;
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

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_MACHINE
#include "lower/patterns/established_names.h"
