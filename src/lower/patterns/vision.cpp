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
//
// The places of VX_BITEXTRACT count from the start of the whole register, not of the bin. With the
// places 0, 32, 64 and 96 and the widths 8, the low bytes of four words become four packed bytes.
#include "lower/patterns/vision.h"

namespace tzc {

using namespace notation;

namespace {

// Of the bins that are asked for, the last one, counted from the first.
uint32_t lastOfAsked(const VxModifier& modifier) {
    return modifier.endBin - modifier.startBin;
}

// ---- VX_IADD

// Adds each of eight bins of one source, from bin `first` on, to that of the other.
template <uint32_t first>
void setPairSums(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    DotProduct sums = {
        .termKinds = inEachSum({kProduct, kProduct}),
        .termSources = inEachSum({0, 1}),
        .binSelects = {0x33221100 + first * 0x11111111, 0x77665544 + first * 0x11111111},
        .result = kOfPairs};
    std::ranges::fill(sums.coefficients, 1);
    setDotProduct(context, operand, sums);
}

constexpr auto addFirstBins = setPairSums<0>;
constexpr auto addLastBins = setPairSums<8>;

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
// clang-format on

// ---- VX_MAGPHASE

// VX_MAGPHASE takes up to four vectors (x, y). It writes their lengths, the magnitudes, and their
// angles, the phases, each four bins behind its magnitude. The bins asked for end with the last
// phase, or, where they are no more than four, with the last magnitude:
//
//     asked for    magnitudes    phases
//     0 to 7       0 to 3        4 to 7
//     0 to 5       0 to 1        4 to 5
//     0 to 3       0 to 3        4 to 7
constexpr uint32_t kPhaseOffset = 4;

uint32_t lastMagnitude(const VxModifier& asked) {
    return lastOfAsked(asked) < kPhaseOffset ? asked.endBin : asked.endBin - kPhaseOffset;
}
void setLowerBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const VxModifier asked = vxModifier(*operand);
    setBinsOf(operand, asked.startBin, lastMagnitude(asked), 0);
}
void setUpperBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const VxModifier asked = vxModifier(*operand);
    setBinsOf(operand, asked.startBin + kPhaseOffset, lastMagnitude(asked) + kPhaseOffset, 0);
}

void setFirstFourBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    setBinsOf(operand, 0, 3, vxModifier(*operand).sourceBin);
}

void setOnes(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, operand->typeId, isInt16(operand) ? 0x00010001 : 0x01010101);
}

// The factor from radians to a full turn of 256, or of 512: a bit of the modifier says which.
void setBinsPerRadian(PatternContext* context, NUR_Inst* inst, NUR_Operand* modifier) {
    constexpr uint32_t kFullTurnIs512 = 1 << 4;
    const bool is512 = vxModifier(*modifier).mode & kFullTurnIs512;
    (is512 ? setFloat<81.488f> : setFloat<40.744f>)(context, inst, modifier);
}

template <PatternAction forShorts, PatternAction forChars>
void byWidth(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    (isInt16(context->matched->dest) ? forShorts : forChars)(context, inst, operand);
}

constexpr auto fourSigned =
    byWidth<setWholeType<NUR_TYPE_SHORT_X4>, setWholeType<NUR_TYPE_CHAR_X4>>;
constexpr auto fourUnsigned =
    byWidth<setWholeType<NUR_TYPE_USHORT_X4>, setWholeType<NUR_TYPE_UCHAR_X4>>;
constexpr auto setLowShortFields = setWords<0x60402000, 0, 0x10101010, 0>;
constexpr auto packBins = byWidth<setLowShortFields, setLowByteFields>;

template <uint32_t typeId, uint32_t enable>
constexpr auto setShape = inTurn<setType<typeId>, setEnable<enable>>;

constexpr auto writeFourFloats = setWholeType<NUR_TYPE_FLOAT_X4>;
constexpr auto writeOneFloat = setShape<NUR_TYPE_FLOAT, NUR_ENABLE_X>;
constexpr auto writeTwoFloats = setShape<NUR_TYPE_FLOAT_X2, NUR_ENABLE_XY>;

// These have a vector in each channel. `phases` are the angles in parts of a full turn.
constexpr Slot xSquares = t1, ySquares = t2, lengths = t3, xs = t4, ys = t5, angles = t6,
               phases = t7;

// The angle takes ARCTRIG twice. For one channel, the rows below are
//
//     if (x == 0 && y == 0) {
//         angle = 0;
//     } else {
//         turned = ARCTRIG(x, y, kFirstArcStep);
//         unit = turned / sqrt(dot(turned, turned));
//         factors = ARCTRIG(unit.x, unit.y, kSecondArcStep);
//         angle = factors.x * unit.y + factors.y;
//         if (angle < 0) angle += kFullTurn;
//     }
constexpr Slot turned = t8, squaredLength = t9, unit = t10, factors = t11;
constexpr uint32_t kFirstArcStep = 131, kSecondArcStep = 3;
constexpr float kFullTurn = 6.2832f;  // 2 * pi

template <uint32_t enable>
constexpr auto writeFloatTo = setShape<NUR_TYPE_FLOAT_X4, enable>;

// clang-format off
// A label counts back to the jumps that lead to it.
#define ANGLE(readChannel, writeChannel)                                                          \
    emit(NUR_OP_JMPC, NUR_COND_NE, _, xs(readChannel), kFloat<0.0f>),                             \
    emit(NUR_OP_JMPC, NUR_COND_NE, _, ys(readChannel), kFloat<0.0f>),                             \
    emit(NUR_OP_MOV, angles(writeChannel), kFloat<0.0f>),                                         \
    emit(NUR_OP_JMP),                                                                             \
    emit(NUR_OP_LABEL, _(linkJumpsBack<3, 4>)), /* else: from the two JMPC NE */                  \
    emit(NUR_OP_ARCTRIG, turned(writeTwoFloats), xs(readChannel), ys(readChannel),                \
         kUint<kFirstArcStep>),                                                                   \
    emit(NUR_OP_DP2, squaredLength(writeOneFloat), turned, turned),                               \
    emit(NUR_OP_RSQ, unit(writeOneFloat), squaredLength),                                         \
    emit(NUR_OP_MUL, unit(writeTwoFloats), turned, unit),                                         \
    emit(NUR_OP_ARCTRIG, factors(writeTwoFloats), unit(readX), unit(readY),                       \
         kUint<kSecondArcStep>),                                                                  \
    emit(NUR_OP_MAD, angles(writeChannel), factors(readX), unit(readY), factors(readY)),          \
    emit(NUR_OP_JMPC, NUR_COND_GE, _, angles, kFloat<0.0f>),                                      \
    emit(NUR_OP_ADD, angles(writeChannel), angles, _(setFloat<kFullTurn>)),                       \
    emit(NUR_OP_LABEL, _(linkJumpsBack<2>)), /* from the JMPC GE */                               \
    emit(NUR_OP_LABEL, _(linkJumpsBack<11>)) /* from the JMP */

// A product with 1 gives xs and ys as floats. BITEXTRACT packs the low bits of integers, so it
// makes no difference that the lengths are signed. The destination is written last: it may be one
// of the sources.
constexpr TZC_PATTERN kMagnitudeAndPhase[] = {
    {{match(NUR_OP_VX_MAGPHASE, o1, o2, o3, o4)},
     {emit(NUR_OP_VX_MULSHIFT, xSquares(writeFourFloats), o2, o2, kInt<0>, o4(setFirstFourBins)),
      emit(NUR_OP_VX_MULSHIFT, ySquares(writeFourFloats), o3, o3, kInt<0>, o4(setFirstFourBins)),
      emit(NUR_OP_ADD, lengths(writeFourFloats), xSquares, ySquares),
      emit(NUR_OP_SQRT, lengths(writeFourFloats), lengths),
      emit(NUR_OP_CONVERT, lengths(fourSigned), lengths),
      emit(NUR_OP_VX_BITEXTRACT, lengths(fourUnsigned), lengths, kInt<0>, _(packBins),
           o4(setBins<0, 3, 0>)),
      emit(NUR_OP_VX_MULSHIFT, xs(writeFourFloats), o2, o2(setOnes), kInt<0>, o4(setFirstFourBins)),
      emit(NUR_OP_VX_MULSHIFT, ys(writeFourFloats), o3, o3(setOnes), kInt<0>, o4(setFirstFourBins)),
      ANGLE(readX, writeFloatTo<NUR_ENABLE_X>),
      ANGLE(readY, writeFloatTo<NUR_ENABLE_Y>),
      ANGLE(readZ, writeFloatTo<NUR_ENABLE_Z>),
      ANGLE(readW, writeFloatTo<NUR_ENABLE_W>),
      emit(NUR_OP_MUL, phases(writeFourFloats), angles(readXYZW), o4(setBinsPerRadian)),
      emit(NUR_OP_CONVERT, phases(fourUnsigned), phases(readXYZW)),
      emit(NUR_OP_VX_BITEXTRACT, phases(fourUnsigned), phases, kInt<0>, _(packBins),
           o4(setBins<0, 3, 0>)),
      emit(NUR_OP_VX_CLAMP, o1, lengths(typeLikeDest), lengths(typeLikeDest),
           lengths(typeLikeDest), o4(setLowerBins)),
      emit(NUR_OP_VX_CLAMP, o1, phases(typeLikeDest), phases(typeLikeDest), phases(typeLikeDest),
           o4(setUpperBins))}},
};
// clang-format on

// ---- VX_BILINEAR

// The first bins of a temporary, for those that are asked for and the next one.
void setBinsWithNext(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const VxModifier asked = vxModifier(*operand);
    setBinsOf(operand, 0, lastOfAsked(asked) + 1, asked.sourceBin);
}
// From the first bin of a temporary on.
void readFromFirstBin(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    setBinsOf(operand, vxModifier(*operand).startBin, vxModifier(*operand).endBin, 0);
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

constexpr auto readFirstWord = inTurn<setType<NUR_TYPE_UINT>, readX>;

// clang-format off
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
// clang-format on

// ---- VX_BITREPLACE

constexpr auto setAllBits = setWords<~0u, ~0u, ~0u, ~0u>;

// clang-format off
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
