// The 3x3 filters of the first vision extension. Its three sources are three rows of pixels, and
// bin n of the result comes from bins n to n + 2 of each.
//
// Weighted sums are made four bins at a time: two dot products over the first two rows give two
// sums each, and a third adds the last row to all four.
#include <array>

#include "lower/patterns/vision.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

constexpr uint32_t kGroupSize = 4;
// The last two bins of a row have no window.
constexpr uint32_t kLastBin = 13;

VxModifier filterModifier(const PatternContext* context) {
    return vxModifier(*context->matched->src[3]);
}

// ---- the constants of the dot products

struct Filter {
    int16_t weights[3][3];
    uint32_t shift;  // the sum is divided by 2 to this power
};
constexpr Filter kBox = {{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}}, 0};
constexpr Filter kGaussian = {{{1, 2, 1}, {2, 4, 2}, {1, 2, 1}}, 4};
constexpr Filter kSobelX = {{{-1, 0, 1}, {-2, 0, 2}, {-1, 0, 1}}, 0};
constexpr Filter kSobelY = {{{-1, -2, -1}, {0, 0, 0}, {1, 2, 1}}, 0};
constexpr Filter kScharrX = {{{-3, 0, 3}, {-10, 0, 10}, {-3, 0, 3}}, 0};
constexpr Filter kScharrY = {{{-3, -10, -3}, {0, 0, 0}, {3, 10, 3}}, 0};

// Sixteen terms, each a bin of one of two sources times its coefficient.
struct DotProduct {
    uint32_t termKinds;
    uint32_t termSources;
    uint32_t binSelects[2];  // four bits for each term
    uint32_t factorSources = 0xaaaaaaaa;
    uint32_t factorBins[2] = {};
    uint32_t result;
    int16_t coefficients[16];
};
constexpr uint32_t kResultConfiguration = 0x5300;

void store(PatternContext* context, NUR_Operand* operand, const DotProduct& product) {
    const auto words = std::bit_cast<std::array<uint32_t, 16>>(product);
    succeeds(context, setConstantUniform(context->shader, operand, NUR_TYPE_UINT_X16, words));
}

// Two sums of eight terms, the windows of two rows at `base` and behind it. Bins beyond the row
// only reach results that nobody takes, so their fields may run over.
void _tzcPat_BuildDPBinSelB(uint32_t base, uint32_t* selects) {
    constexpr uint32_t kPlaces[] = {0, 1, 2, 0, 1, 2, 0, 0};
    for (uint32_t term = 0; term < std::size(kPlaces); ++term) {
        const uint32_t bin = base + kPlaces[term] < kRegisterBytes ? base + kPlaces[term] : 0;
        selects[0] |= bin << (4 * term);
        selects[1] |= (bin + 1) << (4 * term);
    }
}

// Four sums of four terms: a window of one row, and what the other rows have given.
void _tzcPat_BuildDPBinSelA(uint32_t base, uint32_t* selects) {
    for (uint32_t sum = 0; sum < kGroupSize; ++sum) {
        const uint32_t bin = base + sum;
        selects[sum / 2] |= (bin | (bin + 1) << 4 | (bin + 2) << 8 | sum << 12) << (16 * (sum % 2));
    }
}

template <const Filter& filter, uint32_t base>
void twoRows(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    DotProduct product = {0x55555555, 0x05400540, {}};
    product.result = kResultConfiguration;
    _tzcPat_BuildDPBinSelB(base, product.binSelects);
    for (int16_t* sum : {product.coefficients, product.coefficients + 8}) {
        std::ranges::copy(filter.weights[0], sum);
        std::ranges::copy(filter.weights[1], sum + 3);
    }
    store(context, operand, product);
}

template <const Filter& filter, uint32_t base>
void thirdRow(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    DotProduct product = {0xd5d5d5d5, 0x40404040, {}};
    product.result = kResultConfiguration | filter.shift;
    _tzcPat_BuildDPBinSelA(base, product.binSelects);
    for (uint32_t sum = 0; sum < kGroupSize; ++sum) {
        std::ranges::copy(filter.weights[2], product.coefficients + 4 * sum);
    }
    store(context, operand, product);
}

// ---- the bins of a group that the filter is asked for

// An instruction that writes none of them goes, and what it has read is left to dead code removal.
void drop(PatternContext* context, NUR_Inst* inst) {
    succeeds(context, NUR_Function_ChangeInstToNop(functionOf(inst), inst));
}

template <uint32_t first>
void _tzcPat_SetVXBinMask(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const VxModifier asked = filterModifier(context);
    Selection selection(componentBytes(inst->dest));
    for (uint32_t bin = first; bin < first + kGroupSize; ++bin) {
        if (bin >= asked.startBin && bin <= asked.endBin) selection.add(bin, bin);
    }
    selection.storeMask(operand);
    if (selection.isEmpty()) drop(context, inst);
}

template <uint32_t first, uint32_t sourceBin>
void writeGroup(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const VxModifier asked = filterModifier(context);
    const uint32_t last = std::min({first + kGroupSize - 1, uint32_t{asked.endBin}, kLastBin});
    if (last < first || last < asked.startBin) return drop(context, inst);
    _tzcPat_SetVXModifier(operand, first, last, sourceBin);
}

// All bins of the destination but the last so many.
template <uint32_t spared>
void allBins(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t count = componentBytes(inst->dest) == 1 ? 16 : 8;
    operand->vxModifier = std::bit_cast<uint32_t>(VxModifier{.endBin = count - 1 - spared});
}

template <uint32_t mode>
bool hasMode(PatternContext* context, NUR_Inst* inst) {
    return inst->src[3]->kind == NUR_OPND_VX_MODIFIER &&
           (filterModifier(context).mode & 0xf) == mode;
}

// clang-format off
constexpr auto kReadsPixels = allOf<sourceIs<0, hasComponent<NUR_TYPE_UCHAR>>, sourceIs<1, hasComponent<NUR_TYPE_UCHAR>>>;
constexpr auto _tzcPat_IsFilterMode0Uchar = allOf<hasMode<0>, kReadsPixels>;
constexpr auto _tzcPat_IsFilterMode1Uchar = allOf<hasMode<1>, kReadsPixels>;
constexpr auto _tzcPat_IsFilterMode2Uchar = allOf<hasMode<2>, kReadsPixels>;
constexpr auto _tzcPat_IsFilterMode3Uchar = allOf<hasMode<3>, kReadsPixels>;
constexpr auto _tzcPat_IsFilterMode4 = hasMode<4>;
constexpr auto _tzcPat_IsFilterMode5 = hasMode<5>;
constexpr auto _tzcPat_IsFilterMode8 = hasMode<8>;
constexpr auto _tzcPat_IsFilterMode9 = hasMode<9>;
constexpr auto _tzcPat_IsFilterMode10 = hasMode<10>;

constexpr auto _tzcPat_SetImmChannelMaskA = allBins<0>;
constexpr auto _tzcPat_SetImmChannelMaskB = allBins<2>;
constexpr auto _tzcPat_SetVXMod_0_1_4 = setBins<0, 1, 4>;
constexpr auto _tzcPat_SetVXMod_2_3_4 = setBins<2, 3, 4>;
constexpr auto _tzcPat_SetVXMod_0_3_4 = setBins<0, 3, 4>;
constexpr auto _tzcPat_SetVXMod_4_7_4 = setBins<4, 7, 4>;
constexpr auto _tzcPat_SetVXMod_8_11_4 = setBins<8, 11, 4>;
constexpr auto _tzcPat_SetVXMod_12_13_4 = setBins<12, kLastBin, 4>;
constexpr auto _tzcPat_SetVXBinMask0 = _tzcPat_SetVXBinMask<0>;
constexpr auto _tzcPat_SetVXBinMask4 = _tzcPat_SetVXBinMask<4>;
constexpr auto _tzcPat_SetVXBinMask8 = _tzcPat_SetVXBinMask<8>;
constexpr auto _tzcPat_SetVXBinMask12 = _tzcPat_SetVXBinMask<12>;

constexpr auto kFourSums = setWholeType<NUR_TYPE_INT_X4>;
constexpr auto _tzcPat_SetTypeFloatSameShape = setWholeType<NUR_TYPE_FLOAT_X4>;
// A little more than 1 / 9: each sum of nine pixels gives its mean, rounded down.
constexpr auto _tzcPat_SetImmF0_1111 = setBits<NUR_TYPE_FLOAT, 0x3de39000>;

constexpr auto _tzcPat_SetConstUniformDPA = twoRows<kScharrX, 0>;
constexpr auto _tzcPat_SetConstUniformDPB = twoRows<kScharrX, 2>;
constexpr auto _tzcPat_SetConstUniformDPC = thirdRow<kScharrX, 0>;
constexpr auto _tzcPat_SetConstUniformDPD = twoRows<kScharrY, 0>;
constexpr auto _tzcPat_SetConstUniformDPE = twoRows<kScharrY, 2>;
constexpr auto _tzcPat_SetConstUniformDPF = thirdRow<kScharrY, 0>;
constexpr auto _tzcPat_SetConstUniformDPG = twoRows<kBox, 0>;
constexpr auto _tzcPat_SetConstUniformDPH = twoRows<kBox, 2>;
constexpr auto _tzcPat_SetConstUniformDPI = thirdRow<kBox, 0>;

template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstA = twoRows<kSobelX, base>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstB = thirdRow<kSobelX, base>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstC = twoRows<kSobelY, base>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstD = thirdRow<kSobelY, base>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstE = twoRows<kGaussian, base>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstF = thirdRow<kGaussian, base>;
constexpr auto _tzcPat_SetVXFilterConstA0 = _tzcPat_SetVXFilterConstA<0>;
constexpr auto _tzcPat_SetVXFilterConstA2 = _tzcPat_SetVXFilterConstA<2>;
constexpr auto _tzcPat_SetVXFilterConstA4 = _tzcPat_SetVXFilterConstA<4>;
constexpr auto _tzcPat_SetVXFilterConstA6 = _tzcPat_SetVXFilterConstA<6>;
constexpr auto _tzcPat_SetVXFilterConstA8 = _tzcPat_SetVXFilterConstA<8>;
constexpr auto _tzcPat_SetVXFilterConstA10 = _tzcPat_SetVXFilterConstA<10>;
constexpr auto _tzcPat_SetVXFilterConstA12 = _tzcPat_SetVXFilterConstA<12>;
constexpr auto _tzcPat_SetVXFilterConstA14 = _tzcPat_SetVXFilterConstA<14>;
constexpr auto _tzcPat_SetVXFilterConstB0 = _tzcPat_SetVXFilterConstB<0>;
constexpr auto _tzcPat_SetVXFilterConstB4 = _tzcPat_SetVXFilterConstB<4>;
constexpr auto _tzcPat_SetVXFilterConstB8 = _tzcPat_SetVXFilterConstB<8>;
constexpr auto _tzcPat_SetVXFilterConstB12 = _tzcPat_SetVXFilterConstB<12>;
constexpr auto _tzcPat_SetVXFilterConstC0 = _tzcPat_SetVXFilterConstC<0>;
constexpr auto _tzcPat_SetVXFilterConstC2 = _tzcPat_SetVXFilterConstC<2>;
constexpr auto _tzcPat_SetVXFilterConstC4 = _tzcPat_SetVXFilterConstC<4>;
constexpr auto _tzcPat_SetVXFilterConstC6 = _tzcPat_SetVXFilterConstC<6>;
constexpr auto _tzcPat_SetVXFilterConstC8 = _tzcPat_SetVXFilterConstC<8>;
constexpr auto _tzcPat_SetVXFilterConstC10 = _tzcPat_SetVXFilterConstC<10>;
constexpr auto _tzcPat_SetVXFilterConstC12 = _tzcPat_SetVXFilterConstC<12>;
constexpr auto _tzcPat_SetVXFilterConstC14 = _tzcPat_SetVXFilterConstC<14>;
constexpr auto _tzcPat_SetVXFilterConstD0 = _tzcPat_SetVXFilterConstD<0>;
constexpr auto _tzcPat_SetVXFilterConstD4 = _tzcPat_SetVXFilterConstD<4>;
constexpr auto _tzcPat_SetVXFilterConstD8 = _tzcPat_SetVXFilterConstD<8>;
constexpr auto _tzcPat_SetVXFilterConstD12 = _tzcPat_SetVXFilterConstD<12>;
constexpr auto _tzcPat_SetVXFilterConstE0 = _tzcPat_SetVXFilterConstE<0>;
constexpr auto _tzcPat_SetVXFilterConstE2 = _tzcPat_SetVXFilterConstE<2>;
constexpr auto _tzcPat_SetVXFilterConstE4 = _tzcPat_SetVXFilterConstE<4>;
constexpr auto _tzcPat_SetVXFilterConstE6 = _tzcPat_SetVXFilterConstE<6>;
constexpr auto _tzcPat_SetVXFilterConstE8 = _tzcPat_SetVXFilterConstE<8>;
constexpr auto _tzcPat_SetVXFilterConstE10 = _tzcPat_SetVXFilterConstE<10>;
constexpr auto _tzcPat_SetVXFilterConstE12 = _tzcPat_SetVXFilterConstE<12>;
constexpr auto _tzcPat_SetVXFilterConstE14 = _tzcPat_SetVXFilterConstE<14>;
constexpr auto _tzcPat_SetVXFilterConstF0 = _tzcPat_SetVXFilterConstF<0>;
constexpr auto _tzcPat_SetVXFilterConstF4 = _tzcPat_SetVXFilterConstF<4>;
constexpr auto _tzcPat_SetVXFilterConstF8 = _tzcPat_SetVXFilterConstF<8>;
constexpr auto _tzcPat_SetVXFilterConstF12 = _tzcPat_SetVXFilterConstF<12>;

#define SUMS_OF_TWO_ROWS(firstPair, secondPair)                                                   \
    emit(NUR_OP_VX_DP8X2, t1(kFourSums), o2, o3, o5(_tzcPat_SetVXMod_0_1_4), _(firstPair)),       \
    emit(NUR_OP_VX_DP8X2, t1(kFourSums), o2, o3, o5(_tzcPat_SetVXMod_2_3_4), _(secondPair))
// Three ways on from there: through a temporary, straight into the destination, and as the mean.
#define THIRD_ROW_AND_MOVE(bins, weights, mask)                                                   \
    emit(NUR_OP_VX_DP4X4, t2, o4, t1(_tzcPat_CopySrc0Type), o5(bins), _(weights)),                \
    emit(NUR_OP_SWIZZLE, o1, t2, o5(_tzcPat_SetIdentitySelect), o5(mask))
#define THIRD_ROW(weights, first)                                                                 \
    emit(NUR_OP_VX_DP4X4, o1, o4, t1(_tzcPat_CopySrc0Type),                                       \
         o5(inTurn<onSource<3, weights>, writeGroup<first, 4>>))
#define THIRD_ROW_AND_MEAN(weights, first)                                                        \
    emit(NUR_OP_VX_DP4X4, t2(kFourSums), o4, t1(_tzcPat_CopySrc0Type),                            \
         o5(_tzcPat_SetVXMod_0_3_4), _(weights)),                                                 \
    emit(NUR_OP_I2F, t3(_tzcPat_SetTypeFloatSameShape), t2),                                      \
    emit(NUR_OP_MUL, t4(_tzcPat_SetTypeFloatSameShape), t3, _(_tzcPat_SetImmF0_1111)),            \
    emit(NUR_OP_F2I, t5(kFourSums), t4),                                                          \
    emit(NUR_OP_VX_BITEXTRACT, o1, t5, _(_tzcPat_SetImmInt0),                                     \
         _(_tzcPat_SetConstUniformByteShifts), o5(writeGroup<first, 0>))

constexpr TZC_PATTERN kFilter[] = {
    // The largest, the smallest, and the median of three medians
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode8)},
     {emit(NUR_OP_VX_VERTMAX3, o1, o2, o3, o4, o5(_tzcPat_SetImmChannelMaskA)),
      emit(NUR_OP_VX_HORZMAX3, o1, o1, o5(_tzcPat_SetImmChannelMaskB))}},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode9)},
     {emit(NUR_OP_VX_VERTMIN3, o1, o2, o3, o4, o5(_tzcPat_SetImmChannelMaskA)),
      emit(NUR_OP_VX_HORZMIN3, o1, o1, o5(_tzcPat_SetImmChannelMaskB))}},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode10)},
     {emit(NUR_OP_VX_VERTMED3, o1, o2, o3, o4, o5(_tzcPat_SetImmChannelMaskA)),
      emit(NUR_OP_VX_HORZMED3, o1, o1, o5(_tzcPat_SetImmChannelMaskB)),
      emit(NUR_OP_VX_VERTMAX3, t1, o2, o3, o4, o5(_tzcPat_SetImmChannelMaskA)),
      emit(NUR_OP_VX_VERTMIN3, t2, o2, o3, o4, o5(_tzcPat_SetImmChannelMaskA)),
      emit(NUR_OP_VX_HORZMAX3, t2, t2, o5(_tzcPat_SetImmChannelMaskB)),
      emit(NUR_OP_VX_HORZMIN3, t1, t1, o5(_tzcPat_SetImmChannelMaskB)),
      emit(NUR_OP_VX_VERTMED3, o1, t1, t2, o1, o5(_tzcPat_SetImmChannelMaskA))},
     TZC_PATTERN_SAVES_SOURCES},
    // Sobel in x and in y, Gauss
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode2Uchar)},
     {SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstA0, _tzcPat_SetVXFilterConstA2),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_0_3_4, _tzcPat_SetVXFilterConstB0, _tzcPat_SetVXBinMask0),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstA4, _tzcPat_SetVXFilterConstA6),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_4_7_4, _tzcPat_SetVXFilterConstB4, _tzcPat_SetVXBinMask4),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstA8, _tzcPat_SetVXFilterConstA10),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_8_11_4, _tzcPat_SetVXFilterConstB8, _tzcPat_SetVXBinMask8),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstA12, _tzcPat_SetVXFilterConstA14),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_12_13_4, _tzcPat_SetVXFilterConstB12, _tzcPat_SetVXBinMask12)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode3Uchar)},
     {SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstC0, _tzcPat_SetVXFilterConstC2),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_0_3_4, _tzcPat_SetVXFilterConstD0, _tzcPat_SetVXBinMask0),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstC4, _tzcPat_SetVXFilterConstC6),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_4_7_4, _tzcPat_SetVXFilterConstD4, _tzcPat_SetVXBinMask4),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstC8, _tzcPat_SetVXFilterConstC10),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_8_11_4, _tzcPat_SetVXFilterConstD8, _tzcPat_SetVXBinMask8),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstC12, _tzcPat_SetVXFilterConstC14),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_12_13_4, _tzcPat_SetVXFilterConstD12, _tzcPat_SetVXBinMask12)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode1Uchar)},
     {SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstE0, _tzcPat_SetVXFilterConstE2),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_0_3_4, _tzcPat_SetVXFilterConstF0, _tzcPat_SetVXBinMask0),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstE4, _tzcPat_SetVXFilterConstE6),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_4_7_4, _tzcPat_SetVXFilterConstF4, _tzcPat_SetVXBinMask4),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstE8, _tzcPat_SetVXFilterConstE10),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_8_11_4, _tzcPat_SetVXFilterConstF8, _tzcPat_SetVXBinMask8),
      SUMS_OF_TWO_ROWS(_tzcPat_SetVXFilterConstE12, _tzcPat_SetVXFilterConstE14),
      THIRD_ROW_AND_MOVE(_tzcPat_SetVXMod_12_13_4, _tzcPat_SetVXFilterConstF12, _tzcPat_SetVXBinMask12)},
     TZC_PATTERN_SAVES_SOURCES},
    // The mean
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode0Uchar)},
     {SUMS_OF_TWO_ROWS(_tzcPat_SetConstUniformDPG, _tzcPat_SetConstUniformDPH),
      THIRD_ROW_AND_MEAN(_tzcPat_SetConstUniformDPI, 0),
      SUMS_OF_TWO_ROWS((twoRows<kBox, 4>), (twoRows<kBox, 6>)),
      THIRD_ROW_AND_MEAN((thirdRow<kBox, 4>), 4),
      SUMS_OF_TWO_ROWS((twoRows<kBox, 8>), (twoRows<kBox, 10>)),
      THIRD_ROW_AND_MEAN((thirdRow<kBox, 8>), 8),
      SUMS_OF_TWO_ROWS((twoRows<kBox, 12>), (twoRows<kBox, 14>)),
      THIRD_ROW_AND_MEAN((thirdRow<kBox, 12>), 12)},
     TZC_PATTERN_SAVES_SOURCES},
    // Scharr in x and in y
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode4)},
     {SUMS_OF_TWO_ROWS(_tzcPat_SetConstUniformDPA, _tzcPat_SetConstUniformDPB),
      THIRD_ROW(_tzcPat_SetConstUniformDPC, 0),
      SUMS_OF_TWO_ROWS((twoRows<kScharrX, 4>), (twoRows<kScharrX, 6>)),
      THIRD_ROW((thirdRow<kScharrX, 4>), 4),
      SUMS_OF_TWO_ROWS((twoRows<kScharrX, 8>), (twoRows<kScharrX, 10>)),
      THIRD_ROW((thirdRow<kScharrX, 8>), 8),
      SUMS_OF_TWO_ROWS((twoRows<kScharrX, 12>), (twoRows<kScharrX, 14>)),
      THIRD_ROW((thirdRow<kScharrX, 12>), 12)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(_tzcPat_IsFilterMode5)},
     {SUMS_OF_TWO_ROWS(_tzcPat_SetConstUniformDPD, _tzcPat_SetConstUniformDPE),
      THIRD_ROW(_tzcPat_SetConstUniformDPF, 0),
      SUMS_OF_TWO_ROWS((twoRows<kScharrY, 4>), (twoRows<kScharrY, 6>)),
      THIRD_ROW((thirdRow<kScharrY, 4>), 4),
      SUMS_OF_TWO_ROWS((twoRows<kScharrY, 8>), (twoRows<kScharrY, 10>)),
      THIRD_ROW((thirdRow<kScharrY, 8>), 8),
      SUMS_OF_TWO_ROWS((twoRows<kScharrY, 12>), (twoRows<kScharrY, 14>)),
      THIRD_ROW((thirdRow<kScharrY, 12>), 12)},
     TZC_PATTERN_SAVES_SOURCES},
};
// clang-format on

}  // namespace

PatternList visionFilterPatterns() {
    return kFilter;
}

}  // namespace tzc
