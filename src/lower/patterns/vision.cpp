// Instructions of the first vision extension that the second one has dropped, from those that it
// has. A bin is one packed component; the modifier, mostly o5, says which bins an instruction
// writes: setBins<0, 7, ...> is the first eight. docs/lowering.md explains the words of the tables.
// For each bin of the sources a, b and c,
//
//     VX_DP2X8       adds two products: the last source names their bins and factors
//     VX_CLAMP       gives a between b and c; if all are equal, only moves them to the bins named
//     VX_MULSHIFT    gives a * b, shifted right by c
//     VX_LERP        goes from a to b, as far as c says
//     VX_BITEXTRACT  takes bits of a and b to its low end: c has their places, and their widths
#include "lower/patterns/vision.h"

namespace tzc {

using namespace notation;

namespace {

// ---- modifiers

void setFirstFourBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    setBinsOf(operand, 0, 3, vxModifier(*operand).sourceBin);
}

uint32_t lastOfAsked(const VxModifier& modifier) {
    return modifier.endBin - modifier.startBin;
}
// The first bins of a temporary, for those that are asked for and the next one.
void setBinsWithNext(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const VxModifier asked = vxModifier(*operand);
    setBinsOf(operand, 0, lastOfAsked(asked) + 1, asked.sourceBin);
}
// From the first bin of a temporary on.
void readFromFirstBin(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    setBinsOf(operand, vxModifier(*operand).startBin, vxModifier(*operand).endBin, 0);
}

// Four magnitudes, and behind them four phases:
//
//     asked for    magnitudes    phases
//     0 to 7       0 to 3        4 to 7
//     0 to 5       0 to 1        4 to 5
//     0 to 3       0 to 3        4 to 7
void setLowerBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t start = vxModifier(*operand).startBin, end = vxModifier(*operand).endBin;
    setBinsOf(operand, start, end - start >= 4 ? end - 4 : end, 0);
}
void setUpperBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t start = vxModifier(*operand).startBin, end = vxModifier(*operand).endBin;
    setBinsOf(operand, start + 4, end - start < 4 ? end + 4 : end, 0);
}

// ---- other operands

// Adds each of eight bins of one source to that of the other.
template <uint32_t firstSelects, uint32_t secondSelects>
void setPairSums(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    DotProduct sums = {0x55555555, 0x44444444, {firstSelects, secondSelects}};
    sums.result = kOfPairs;
    std::ranges::fill(sums.coefficients, 1);
    setDotProduct(context, operand, sums);
}

void setOnes(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, operand->typeId, isInt16(operand) ? 0x00010001 : 0x01010101);
}

// From radians to a full turn of 256, or of 512: a bit of the modifier says which.
void setBinsPerRadian(PatternContext* context, NUR_Inst* inst, NUR_Operand* modifier) {
    constexpr uint32_t kHalfTurnIs256 = 1 << 4;
    const bool isFiner = vxModifier(*modifier).mode & kHalfTurnIs256;
    (isFiner ? setFloat<81.488f> : setFloat<40.744f>)(context, inst, modifier);
}

bool isShort(PatternContext* context, NUR_Inst*) {
    return isInt16(context->matched->dest);
}
template <PatternAction forShorts, PatternAction forChars>
void byWidth(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    (isShort(context, inst) ? forShorts : forChars)(context, inst, operand);
}

// Each bin gets its right neighbour.
Selection nextBins(const PatternContext* context, const NUR_Inst* swizzle) {
    const uint32_t last =
        lastOfAsked(vxModifier(*NUR_Inst_GetZemiModifierOperand(context->matched)));
    const uint32_t count = kRegisterBytes / componentBytes(swizzle->dest);
    Selection selection(componentBytes(swizzle->dest));
    for (uint32_t bin = 0; bin <= last && bin + 1 < count; ++bin) selection.add(bin, bin + 1);
    return selection;
}

bool writesFirstByteAlone(PatternContext*, NUR_Inst* inst) {
    return isInt8(inst->dest) && !vxModifier(*NUR_Inst_GetZemiModifierOperand(inst)).endBin;
}

template <uint32_t typeId, uint32_t enable>
constexpr auto setShape = inTurn<setType<typeId>, setEnable<enable>>;

constexpr auto addFirstBins = setPairSums<0x33221100, 0x77665544>;
constexpr auto addLastBins = setPairSums<0xbbaa9988, 0xffeeddcc>;

constexpr auto writeFourFloats = setWholeType<NUR_TYPE_FLOAT_X4>;
constexpr auto writeOneFloat = setShape<NUR_TYPE_FLOAT, NUR_ENABLE_X>;
constexpr auto writeTwoFloats = setShape<NUR_TYPE_FLOAT_X2, NUR_ENABLE_XY>;
constexpr auto readFirstWord = inTurn<setType<NUR_TYPE_UINT>, readX>;
constexpr auto fourSigned =
    byWidth<setWholeType<NUR_TYPE_SHORT_X4>, setWholeType<NUR_TYPE_CHAR_X4>>;
constexpr auto fourUnsigned =
    byWidth<setWholeType<NUR_TYPE_USHORT_X4>, setWholeType<NUR_TYPE_UCHAR_X4>>;
constexpr auto setLowShortFields = setWords<0x60402000, 0, 0x10101010, 0>;
constexpr auto packBins = byWidth<setLowShortFields, setLowByteFields>;
constexpr auto setAllBits = setWords<~0u, ~0u, ~0u, ~0u>;

template <uint32_t enable>
constexpr auto writeFloatTo = setShape<NUR_TYPE_FLOAT_X4, enable>;
// The angle of a vector takes ARCTRIG twice. The first step makes another vector of it, whose
// length then becomes 1: (a, b). The second gives p and q, and the angle is p * b + q.
constexpr uint32_t kFirstArcStep = 131, kSecondArcStep = 3;
constexpr float kFullTurn = 6.2832f;  // 2 * pi

// clang-format off
// a + b + c, first a + b. Where c is 0, that is all. Sixteen bytes take two sums of eight bins
// each.
constexpr TZC_PATTERN kSumOfThree[] = {
    {{match(NUR_OP_VX_IADD, o1, o2, o3, o4, o5).when(sourceIs<2, isZero>, destIs<isInt16>)},
     {emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(setBins<0, 7, 0>), _(addFirstBins)),
      emit(NUR_OP_VX_CLAMP, o1, t1(typeLikeDest), t1(typeLikeDest), t1(typeLikeDest), o5)}},
    {{match(NUR_OP_VX_IADD, o1, o2, o3, o4, o5).when(sourceIs<2, isZero>)},
     {emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(setBins<0, 7, 0>), _(addFirstBins)),
      emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(setBins<8, 15, 0>), _(addLastBins)),
      emit(NUR_OP_VX_CLAMP, o1, t1(typeLikeDest), t1(typeLikeDest), t1(typeLikeDest), o5)}},
    {{match(NUR_OP_VX_IADD, o1, o2, o3, o4, o5).when(destIs<isInt16>)},
     {emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(setBins<0, 7, 0>), _(addFirstBins)),
      emit(NUR_OP_VX_DP2X8, t2, o4, t1, o5(setBins<0, 7, 0>), _(addFirstBins)),
      emit(NUR_OP_VX_CLAMP, o1, t2(typeLikeDest), t2(typeLikeDest), t2(typeLikeDest), o5)}},
    {{match(NUR_OP_VX_IADD, o1, o2, o3, o4, o5)},
     {emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(setBins<0, 7, 0>), _(addFirstBins)),
      emit(NUR_OP_VX_DP2X8, t2, o4, t1, o5(setBins<0, 7, 0>), _(addFirstBins)),
      emit(NUR_OP_VX_DP2X8, t1, o2, o3, o5(setBins<8, 15, 0>), _(addLastBins)),
      emit(NUR_OP_VX_DP2X8, t2, o4, t1, o5(setBins<8, 15, 0>), _(addLastBins)),
      emit(NUR_OP_VX_CLAMP, o1, t2(typeLikeDest), t2(typeLikeDest), t2(typeLikeDest), o5)}},
};

// The angle of (t5, t6) in one channel of t11, from 0 to a full turn; 0 where both are 0. A label
// counts back to the jumps that lead to it.
#define PHASE(readChannel, writeChannel)                                                          \
    emit(NUR_OP_JMPC, NUR_COND_NE, _, t5(readChannel), kFloat<0.0f>),                             \
    emit(NUR_OP_JMPC, NUR_COND_NE, _, t6(readChannel), kFloat<0.0f>),                             \
    emit(NUR_OP_MOV, t11(writeChannel), kFloat<0.0f>),                                            \
    emit(NUR_OP_JMP),                                                                             \
    emit(NUR_OP_LABEL, _(linkJumpsBack<3, 4>)), /* from the two JMPC NE */                        \
    emit(NUR_OP_ARCTRIG, t7(writeTwoFloats), t5(readChannel), t6(readChannel),                    \
         kUint<kFirstArcStep>),                                                                   \
    emit(NUR_OP_DP2, t8(writeOneFloat), t7, t7),                                                  \
    emit(NUR_OP_RSQ, t9(writeOneFloat), t8),                                                      \
    emit(NUR_OP_MUL, t9(writeTwoFloats), t7, t9),                                                 \
    emit(NUR_OP_ARCTRIG, t10(writeTwoFloats), t9(readX), t9(readY), kUint<kSecondArcStep>),       \
    emit(NUR_OP_MAD, t11(writeChannel), t10(readX), t9(readY), t10(readY)),                       \
    emit(NUR_OP_JMPC, NUR_COND_GE, _, t11, kFloat<0.0f>),                                         \
    emit(NUR_OP_ADD, t11(writeChannel), t11, _(setFloat<kFullTurn>)),                             \
    emit(NUR_OP_LABEL, _(linkJumpsBack<2>)), /* from the JMPC GE */                               \
    emit(NUR_OP_LABEL, _(linkJumpsBack<11>)) /* from the JMP */

// Of vectors (a, b): the length sqrt(a * a + b * b), t3, and the angle, t11 and then t12. t5 and t6
// are a and b as floats, which a product with 1 gives. BITEXTRACT packs the low bits of their
// integers, so it makes no difference that the lengths are signed. The destination is written last:
// it may be one of the sources.
constexpr TZC_PATTERN kMagnitudeAndPhase[] = {
    {{match(NUR_OP_VX_MAGPHASE, o1, o2, o3, o4)},
     {emit(NUR_OP_VX_MULSHIFT, t1(writeFourFloats), o2, o2, kInt<0>, o4(setFirstFourBins)),
      emit(NUR_OP_VX_MULSHIFT, t2(writeFourFloats), o3, o3, kInt<0>, o4(setFirstFourBins)),
      emit(NUR_OP_ADD, t3(writeFourFloats), t1, t2),
      emit(NUR_OP_SQRT, t3(writeFourFloats), t3),
      emit(NUR_OP_CONVERT, t3(fourSigned), t3),
      emit(NUR_OP_VX_BITEXTRACT, t3(fourUnsigned), t3, kInt<0>, _(packBins), o4(setBins<0, 3, 0>)),
      emit(NUR_OP_VX_MULSHIFT, t5(writeFourFloats), o2, o2(setOnes), kInt<0>, o4(setFirstFourBins)),
      emit(NUR_OP_VX_MULSHIFT, t6(writeFourFloats), o3, o3(setOnes), kInt<0>, o4(setFirstFourBins)),
      PHASE(readX, writeFloatTo<NUR_ENABLE_X>),
      PHASE(readY, writeFloatTo<NUR_ENABLE_Y>),
      PHASE(readZ, writeFloatTo<NUR_ENABLE_Z>),
      PHASE(readW, writeFloatTo<NUR_ENABLE_W>),
      emit(NUR_OP_MUL, t12(writeFourFloats), t11(readXYZW), o4(setBinsPerRadian)),
      emit(NUR_OP_CONVERT, t12(fourUnsigned), t12(readXYZW)),
      emit(NUR_OP_VX_BITEXTRACT, t12(fourUnsigned), t12, kInt<0>, _(packBins),
           o4(setBins<0, 3, 0>)),
      emit(NUR_OP_VX_CLAMP, o1, t3(typeLikeDest), t3(typeLikeDest), t3(typeLikeDest),
           o4(setLowerBins)),
      emit(NUR_OP_VX_CLAMP, o1, t12(typeLikeDest), t12(typeLikeDest), t12(typeLikeDest),
           o4(setUpperBins))}},
};

// A point between four pixels: first between the two rows, a and b, as far as c.y says, then
// between neighbouring bins, as far as c.x does.
constexpr TZC_PATTERN kBilinear[] = {
    // One byte: BITEXTRACT gives each byte a channel, so the neighbour is in y. The SWIZZLE below
    // would do as well.
    {{match(NUR_OP_VX_BILINEAR, o1, o2, o3, o4, o5).when(writesFirstByteAlone)},
     {emit(NUR_OP_VX_LERP, t1, o2, o3, o4(pickY), o5(setBinsWithNext)),
      emit(NUR_OP_BITEXTRACT, t2(setWholeType<NUR_TYPE_UINT_X4>), t1(readFirstWord),
           _(setWords<0, 8, 16, 24>), kUint<8>),
      emit(NUR_OP_VX_LERP, o1, t2(typeLikeDest), t2(inTurn<typeLikeDest, readY>), o4(pickX),
           o5(readFromFirstBin))}},
    {{match(NUR_OP_VX_BILINEAR, o1, o2, o3, o4, o5)},
     {emit(NUR_OP_VX_LERP, t1, o2, o3, o4(pickY), o5(setBinsWithNext)),
      emit(NUR_OP_SWIZZLE, t2, t1, o5(setSelectors<nextBins>),
           o5(inTurn<setByteMask<nextBins>, markFullWrite>)),
      emit(NUR_OP_VX_LERP, o1, t1, t2, o4(pickX), o5(readFromFirstBin))}},
};

// Puts a field of b into the low end of each bin of a that o5 names. t1 has ones in the place of
// the fields. What the other bins hold is of no use, so t1 would do without the first MOV too.
constexpr TZC_PATTERN kBitReplace[] = {
    {{match(NUR_OP_VX_BITREPLACE, o1, o2, o3, o4, o5)},
     {emit(NUR_OP_MOV, t1, _(setAllBits)),
      emit(NUR_OP_VX_BITEXTRACT, t1, o3(setAllBits), o3(setAllBits), o4, o5),
      emit(NUR_OP_VX_BITEXTRACT, t2, o3, o3, o4, o5),
      emit(NUR_OP_NOT_BITWISE, t3, t1),
      emit(NUR_OP_AND_BITWISE, t4, o2, t3),
      emit(NUR_OP_OR_BITWISE, o1, t4, t2)}},
};
// clang-format on

}  // namespace

void setBinsOf(NUR_Operand* operand, uint32_t startBin, uint32_t endBin, uint32_t sourceBin) {
    const VxModifier before = vxModifier(*operand);
    operand->kind = NUR_OPND_VX_MODIFIER;
    operand->vxModifier = std::bit_cast<uint32_t>(VxModifier{.rounding = before.rounding,
                                                             .sourceBin = sourceBin,
                                                             .endBin = endBin,
                                                             .startBin = startBin,
                                                             .saturates = before.saturates});
}

void setDotProduct(PatternContext* context, NUR_Operand* operand, const DotProduct& product) {
    const auto words = std::bit_cast<std::array<uint32_t, 16>>(product);
    succeeds(context, setConstantUniform(context->shader, operand, NUR_TYPE_UINT_X16, words));
}

PatternList visionPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_VX_IADD:
            return kSumOfThree;
        case NUR_OP_VX_FILTER:
            return visionFilterPatterns();
        case NUR_OP_VX_MAGPHASE:
            return kMagnitudeAndPhase;
        case NUR_OP_VX_BILINEAR:
            return kBilinear;
        case NUR_OP_VX_BITREPLACE:
            return kBitReplace;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_VISION
#include "lower/patterns/established_names.h"
