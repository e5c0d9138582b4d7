// Instructions of the first vision extension that the second one has dropped, from those that it
// has. vision.h says what these do, and docs/lowering.md explains the words of the tables.
#include "lower/patterns/vision.h"

namespace tzc {

using namespace notation;

namespace {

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

// ---- VX_BILINEAR

// The first bins of a temporary, for those that are asked for and the next one.
void setBinsWithNext(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    const VxModifier asked = vxModifier(*operand);
    setBinsOf(operand, /*startBin=*/0, lastOfAsked(asked) + 1, asked.sourceBin);
}
// From the first bin of a temporary on.
void readFromFirstBin(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    setBinsOf(operand, vxModifier(*operand).startBin, vxModifier(*operand).endBin, /*sourceBin=*/0);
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
    if (operand->kind == NUR_OPND_SYMBOL) return;  // the action runs a second time
    const auto words = std::bit_cast<std::array<uint32_t, 16>>(product);
    check(context, setConstantUniform(context->shader, operand, NUR_TYPE_UINT_X16, words));
}

PatternList visionPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_VX_IADD:
            return kSumOfThree;
        case NUR_OP_VX_FILTER:
            return visionFilterPatterns();
        case NUR_OP_VX_MAGPHASE:
            return visionPhasePatterns();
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
