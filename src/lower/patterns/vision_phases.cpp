// VX_MAGPHASE, which the second vision extension has dropped. It takes up to four vectors (x, y),
// and writes their lengths, the magnitudes, and their angles, the phases, each four bins behind its
// magnitude. The bins asked for end with the last phase, or, where they are no more than four, with
// the last magnitude:
//
//     asked for    magnitudes    phases
//     0 to 7       0 to 3        4 to 7
//     0 to 5       0 to 1        4 to 5
//     0 to 3       0 to 3        4 to 7
//
// vision.h says what the instructions do that take its place, and docs/lowering.md explains the
// words of the tables.
#include "lower/patterns/vision.h"

namespace tzc {

using namespace notation;

namespace {

constexpr uint32_t kPhaseOffset = 4;

uint32_t lastMagnitude(const VxModifier& asked) {
    return lastOfAsked(asked) < kPhaseOffset ? asked.endBin : asked.endBin - kPhaseOffset;
}
void setLowerBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const VxModifier asked = vxModifier(*operand);
    setBinsOf(operand, asked.startBin, lastMagnitude(asked), /*sourceBin=*/0);
}
void setUpperBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const VxModifier asked = vxModifier(*operand);
    setBinsOf(operand, asked.startBin + kPhaseOffset, lastMagnitude(asked) + kPhaseOffset,
              /*sourceBin=*/0);
}

void setFirstFourBins(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    setBinsOf(operand, /*startBin=*/0, /*endBin=*/3, vxModifier(*operand).sourceBin);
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

// These have a vector in each channel. `phases` are the angles in parts of a full turn. Both
// results are packed at last. In channels x to w, `lengths` for shorts are
//
//     after SQRT            l0 l1 l2 l3      floats
//     after CONVERT         l0 l1 l2 l3      integers, one in each channel
//     after VX_BITEXTRACT   l0|l1 l2|l3      their low 16 bits side by side, as the result has them
//
// so VX_CLAMP, which changes nothing here, can copy the bins that are asked for.
constexpr Slot xSquares = t1, ySquares = t2, lengths = t3, xs = t4, ys = t5, angles = t6,
               phases = t7;

// The angle takes ARCTRIG twice. Its last source tells the chip which step to compute; the two
// numbers are the chip's own. For one channel, the rows below are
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
constexpr auto writeAngleTo = setShape<NUR_TYPE_FLOAT_X4, enable>;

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

// VX_MULSHIFT makes floats where its destination is one, and a product with 1 gives xs and ys so.
// VX_BITEXTRACT takes only the low bits, so it makes no difference that the lengths are signed. The
// destination is written last: it may be one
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
      ANGLE(readX, writeAngleTo<NUR_ENABLE_X>),
      ANGLE(readY, writeAngleTo<NUR_ENABLE_Y>),
      ANGLE(readZ, writeAngleTo<NUR_ENABLE_Z>),
      ANGLE(readW, writeAngleTo<NUR_ENABLE_W>),
      emit(NUR_OP_MUL, phases(writeFourFloats), angles(readXYZW), o4(setBinsPerRadian)),
      emit(NUR_OP_CONVERT, phases(fourUnsigned), phases),
      emit(NUR_OP_VX_BITEXTRACT, phases(fourUnsigned), phases, kInt<0>, _(packBins),
           o4(setBins<0, 3, 0>)),
      emit(NUR_OP_VX_CLAMP, o1, lengths(typeLikeDest), lengths(typeLikeDest),
           lengths(typeLikeDest), o4(setLowerBins)),
      emit(NUR_OP_VX_CLAMP, o1, phases(typeLikeDest), phases(typeLikeDest), phases(typeLikeDest),
           o4(setUpperBins))}},
};
// clang-format on

}  // namespace

PatternList visionPhasePatterns() {
    return kMagnitudeAndPhase;
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_VISION_PHASES
#include "lower/patterns/established_names.h"
