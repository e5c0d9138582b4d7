// The 3x3 filters of the first vision extension, VX_FILTER d, r, s, t. The sources are three rows
// of pixels. Bin n of the result comes from its window, the bins n to n + 2 of each row. The last
// two bins of a row begin no window, so they are never written. Nor are the bins that the filter is
// not asked for: they keep what d had.
//
// Sobel, Gaussian, Scharr and mean filters are weighted sums. They are made in groups of four bins.
// Sobel X has the weights -1 0 1, -2 0 2 and -1 0 1. Asked for the bins 0 to 5, it makes its second
// group, MOVE_GROUP(4, 7), like this:
//
//     instruction                  bins    what it writes there
//     VX_DP8X2 sums, r, s          0-1     sums[0] = r[6] - r[4] + 2 * s[6] - 2 * s[4]
//                                          sums[1] = r[7] - r[5] + 2 * s[7] - 2 * s[5]
//     VX_DP8X2 sums, r, s          2-3     sums[2] = r[8] - r[6] + 2 * s[8] - 2 * s[6]
//                                          sums[3] = r[9] - r[7] + 2 * s[9] - 2 * s[7]
//     VX_DP4X4 filtered, t, sums   4-7     filtered[4] = t[6] - t[4] + sums[0], up to filtered[7]
//     SWIZZLE  d, filtered         4-5     d[4] = filtered[4], d[5] = filtered[5]
//
// Each instruction has a modifier with the bins that it writes. A dot product, VX_DP..., also has a
// constant with the weights and the bins that it reads. Of the groups 8-11 and 12-13, no bin is
// asked for here. So their SWIZZLE is dropped, and dead code removal takes the rest.
//
// The filters differ in how they write d, and so in the bins where they can begin:
//
//     filter                      rows          what writes d                 begins at
//     Sobel, Gaussian             MOVE_GROUP    SWIZZLE, from a temporary     any bin
//     Scharr                      WRITE_GROUP   VX_DP4X4 itself               0, 4, 8 or 12
//     mean                        MEAN_GROUP    VX_BITEXTRACT                 0, 4, 8 or 12
//     largest, smallest, median   no groups     a comparison of whole rows    0
//
// VX_DP4X4 and VX_BITEXTRACT put their first value into the first bin that they write, so that must
// be the first of a group. Asked to begin elsewhere, a filter is made in a temporary, from bin 0
// on, and the bins that are asked for are moved.
//
// MOVE_GROUP and WRITE_GROUP could stand for each other. There are two only so that the code of
// each filter stays as it is known.
//
// vision.h explains the instructions and their operands, docs/lowering.md the words of the tables.
#include "lower/patterns/vision.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

// ---- which filter

enum FilterMode : uint32_t {
    kMeanMode,
    kGaussianMode,
    kSobelXMode,
    kSobelYMode,
    kScharrXMode,
    kScharrYMode,
    kLargestMode = 8,
    kSmallestMode,
    kMedianMode,
};

struct Weights {
    int16_t rows[3][3];
    uint32_t shift;  // the sum is divided by 2 to this power
};
constexpr Weights kWeights[] = {
    {{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}}, 0},       // kMeanMode; MEAN_GROUP divides by 9
    {{{1, 2, 1}, {2, 4, 2}, {1, 2, 1}}, 4},       // kGaussianMode
    {{{-1, 0, 1}, {-2, 0, 2}, {-1, 0, 1}}, 0},    // kSobelXMode
    {{{-1, -2, -1}, {0, 0, 0}, {1, 2, 1}}, 0},    // kSobelYMode
    {{{-3, 0, 3}, {-10, 0, 10}, {-3, 0, 3}}, 0},  // kScharrXMode
    {{{-3, -10, -3}, {0, 0, 0}, {3, 10, 3}}, 0},  // kScharrYMode
};

// The modifier of the VX_FILTER: the mode, and the bins that are asked for.
VxModifier filterModifier(const PatternContext* context) {
    return vxModifier(*context->matched->src[3]);
}
uint32_t filterMode(const PatternContext* context) {
    return filterModifier(context).mode & 0xf;
}

template <FilterMode... modes>
bool filtersBy(PatternContext* context, NUR_Inst* inst) {
    return inst->src[3]->kind == NUR_OPND_VX_MODIFIER && ((filterMode(context) == modes) || ...);
}

// ---- the constants of the dot products
//
// A constant names a bin, a source and a coefficient for each term: DotProduct in vision.h. The
// last group also has sums for the bins 14 and 15, whose windows run over the end of the row.
// Nothing writes these two, so it does not matter which bins they select.

void selectBin(DotProduct& product, uint32_t term, uint32_t bin) {
    product.binSelects[term / 8] |= bin << (4 * (term % 8));
}

// For VX_DP8X2 sums, r, s, which gives the sums for the bins `first` and `first` + 1. Of Sobel X,
// those for the bins 4 and 5 have the terms
//
//     -1 * r[4]   0 * r[5]   1 * r[6]   -2 * s[4]   0 * s[5]   2 * s[6]   0 * r[4]   0 * r[4]
//     -1 * r[5]   0 * r[6]   1 * r[7]   -2 * s[5]   0 * s[6]   2 * s[7]   0 * r[5]   0 * r[5]
template <uint32_t first>
void weighTwoRows(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    DotProduct product = {.termKinds = inEachSum({kProduct}),
                          .termSources = inEachSum({0, 0, 0, 1, 1, 1, 0, 0}),
                          .result = kOfProducts};
    constexpr uint32_t kColumns[] = {0, 1, 2, 0, 1, 2, 0, 0};
    const Weights& weights = kWeights[filterMode(context)];
    for (uint32_t sum = 0; sum < 2; ++sum) {
        for (uint32_t i = 0; i < 8; ++i) {
            selectBin(product, 8 * sum + i, (first + sum + kColumns[i]) % 16);
        }
        std::ranges::copy(weights.rows[0], product.coefficients + 8 * sum);
        std::ranges::copy(weights.rows[1], product.coefficients + 8 * sum + 3);
    }
    setDotProduct(context, operand, product);
}

// For VX_DP4X4 filtered, t, sums, which gives the results for the bins `first` to `first` + 3. Of
// Sobel X, those for the bins 4 to 7 have the terms
//
//     -1 * t[4]   0 * t[5]   1 * t[6]   sums[0]
//     -1 * t[5]   0 * t[6]   1 * t[7]   sums[1]     and so on
template <uint32_t first>
void weighThirdRow(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const Weights& weights = kWeights[filterMode(context)];
    DotProduct product = {.termKinds = inEachSum({kProduct, kProduct, kProduct, kBinAlone}),
                          .termSources = inEachSum({0, 0, 0, 1}),
                          .result = kOfProducts | weights.shift};
    for (uint32_t sum = 0; sum < 4; ++sum) {
        for (uint32_t column = 0; column < 3; ++column) {
            // Only for the bins 14 and 15 can this be 16 or more, and spoil the next term too.
            selectBin(product, 4 * sum + column, first + sum + column);
        }
        selectBin(product, 4 * sum + 3, sum);
        std::ranges::copy(weights.rows[2], product.coefficients + 4 * sum);
    }
    setDotProduct(context, operand, product);
}

// ---- the bins that are written

uint32_t lastBin(const NUR_Operand* operand) {
    return componentBytes(operand) == 1 ? 15 : 7;
}
uint32_t lastWindow(const NUR_Operand* operand) {
    return lastBin(operand) - 2;
}

struct BinRange {
    uint32_t first, last;

    bool isEmpty() const { return last < first; }
};

// Of the bins from `first` to `last`, those that the filter is asked for and that have a window.
BinRange askedBins(const PatternContext* context, uint32_t first, uint32_t last) {
    const VxModifier asked = filterModifier(context);
    return {std::max<uint32_t>(first, asked.startBin),
            std::min<uint32_t>({last, asked.endBin, lastWindow(context->matched->src[0])})};
}

// At the mask of a SWIZZLE.
template <uint32_t first, uint32_t last>
void moveAskedBins(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const BinRange bins = askedBins(context, first, last);
    Selection selection(componentBytes(inst->dest));
    for (uint32_t bin = bins.first; bin <= bins.last; ++bin) selection.add(bin, bin);
    selection.storeMask(operand);
}

// At a modifier, as setBins<> is.
template <uint32_t first, uint32_t last, uint32_t sourceBin>
void writeAskedBins(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const BinRange bins = askedBins(context, first, last);
    setBinsOf(operand, bins.first, bins.last, sourceBin);
}

// Drops the instruction if it has no bin to write. Then it has no operands any more, so this must
// be the last action of a row.
template <uint32_t first, uint32_t last>
void dropIfNoneAsked(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    if (!askedBins(context, first, last).isEmpty()) return;
    check(context, NUR_Function_ChangeInstToNop(functionOf(inst), inst));
}

// ---- the rows of a group

// The operands of VX_FILTER. `bins` is its modifier: with the bins that are asked for, it has the
// mode, and how to round and saturate.
constexpr Slot d = o1, r = o2, s = o3, t = o4, bins = o5;

constexpr Slot sums = t1, filtered = t2, floats = t3, ninths = t4, means = t5;
constexpr auto asInts = setWholeType<NUR_TYPE_INT_X4>;
constexpr auto asFloats = setWholeType<NUR_TYPE_FLOAT_X4>;

// The bins that a dot product writes. Those that it reads stand in the constant. The modifier's
// field for them is 4 all the same, for which no reason is known.
constexpr uint32_t kInConstant = 4;
template <uint32_t first, uint32_t last>
constexpr auto writeBins = setBins<first, last, kInConstant>;

// A little more than 1 / 9: each sum of nine pixels gives its mean, rounded down.
constexpr uint32_t kOneNinth = 0x3de39000;

// These are macros, since a pattern needs its rows written out. All three add up r and s in the
// same way. VX_DP4X4 reads these sums, which are ints, in the type of the pixels: what tells the
// chip how wide they are is not known.

// clang-format off

// As in the example on top. The last two operands of SWIZZLE are its selectors and its mask: `bins`
// only holds their places, and the actions make them.
#define MOVE_GROUP(first, last)                                                                   \
    emit(NUR_OP_VX_DP8X2, sums(asInts), r, s, bins(writeBins<0, 1>), _(weighTwoRows<first>)),     \
    emit(NUR_OP_VX_DP8X2, sums(asInts), r, s, bins(writeBins<2, 3>), _(weighTwoRows<first + 2>)), \
    emit(NUR_OP_VX_DP4X4, filtered, t, sums(typeLikeSource0), bins(writeBins<first, last>),       \
         _(weighThirdRow<first>)),                                                                \
    emit(NUR_OP_SWIZZLE, d, filtered, bins(selectInPlace),                                        \
         bins(inTurn<moveAskedBins<first, last>, dropIfNoneAsked<first, last>>))

// The last operand of VX_DP4X4 is the constant, and here too `bins` only holds its place: an action
// at _ would run twice, but the instruction can be dropped only once.
#define WRITE_GROUP(first, last)                                                                  \
    emit(NUR_OP_VX_DP8X2, sums(asInts), r, s, bins(writeBins<0, 1>), _(weighTwoRows<first>)),     \
    emit(NUR_OP_VX_DP8X2, sums(asInts), r, s, bins(writeBins<2, 3>), _(weighTwoRows<first + 2>)), \
    emit(NUR_OP_VX_DP4X4, d, t, sums(typeLikeSource0),                                            \
         bins(writeAskedBins<first, last, kInConstant>),                                          \
         bins(inTurn<weighThirdRow<first>, dropIfNoneAsked<first, last>>))

// The four sums, as ints, become four means, and their low bytes the bins of d.
#define MEAN_GROUP(first, last)                                                                   \
    emit(NUR_OP_VX_DP8X2, sums(asInts), r, s, bins(writeBins<0, 1>), _(weighTwoRows<first>)),     \
    emit(NUR_OP_VX_DP8X2, sums(asInts), r, s, bins(writeBins<2, 3>), _(weighTwoRows<first + 2>)), \
    emit(NUR_OP_VX_DP4X4, filtered(asInts), t, sums(typeLikeSource0), bins(writeBins<0, 3>),      \
         _(weighThirdRow<first>)),                                                                \
    emit(NUR_OP_I2F, floats(asFloats), filtered),                                                 \
    emit(NUR_OP_MUL, ninths(asFloats), floats, _(setBits<NUR_TYPE_FLOAT, kOneNinth>)),            \
    emit(NUR_OP_F2I, means(asInts), ninths),                                                      \
    emit(NUR_OP_VX_BITEXTRACT, d, means, kInt<0>, _(setLowByteFields),                            \
         bins(inTurn<writeAskedBins<first, last, 0>, dropIfNoneAsked<first, last>>))

// clang-format on

// ---- the patterns

// Whether the filter is asked to begin at a bin where it cannot. The table on top says where it
// can.
bool cannotBeginThere(PatternContext* context, NUR_Inst* inst) {
    const uint32_t start = filterModifier(context).startBin;
    return (start % 4 && filtersBy<kMeanMode, kScharrXMode, kScharrYMode>(context, inst)) ||
           (start && filtersBy<kLargestMode, kSmallestMode, kMedianMode>(context, inst));
}

void startAtFirstBin(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    VxModifier modifier = vxModifier(*operand);
    modifier.startBin = 0;
    operand->vxModifier = std::bit_cast<uint32_t>(modifier);
}

// At the modifier of a comparison, which writes from bin 0 on: up to the last bin, to the last that
// begins a window, or to the last that is asked for.
void writeUpTo(NUR_Operand* operand, uint32_t last) {
    operand->vxModifier = std::bit_cast<uint32_t>(VxModifier{.endBin = last});
}
void writeAll(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    writeUpTo(operand, lastBin(inst->dest));
}
void writeWindows(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    writeUpTo(operand, lastWindow(inst->dest));
}
void writeAsked(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    writeUpTo(operand, askedBins(context, 0, 15).last);
}

constexpr auto readsBytes =
    allOf<sourceIs<0, hasComponent<NUR_TYPE_UCHAR>>, sourceIs<1, hasComponent<NUR_TYPE_UCHAR>>>;

constexpr Slot whole = t1;                              // the filter from bin 0 on
constexpr Slot columns = t1;                            // of each column, the largest or smallest
constexpr Slot maxima = t1, minima = t2, medians = t3;  // for the median

// clang-format off
constexpr TZC_PATTERN kFilter[] = {
    // The new VX_FILTER begins at bin 0, and is looked up here in turn.
    {{match(NUR_OP_VX_FILTER, d, r, s, t, bins).when(cannotBeginThere)},
     {emit(NUR_OP_VX_FILTER, whole, r, s, t, bins(startAtFirstBin)),
      emit(NUR_OP_SWIZZLE, d, whole, bins(selectInPlace),
           bins(inTurn<moveAskedBins<0, 15>, dropIfNoneAsked<0, 15>>))},
     TZC_PATTERN_RESUME_AT_NEW},

    // VERT compares the three pixels of each column, HORZ three neighbouring columns.
    {{match(NUR_OP_VX_FILTER, d, r, s, t, bins).when(filtersBy<kLargestMode>)},
     {emit(NUR_OP_VX_VERTMAX3, columns, r, s, t, bins(writeAll)),
      emit(NUR_OP_VX_HORZMAX3, d, columns, bins(writeAsked))}},
    {{match(NUR_OP_VX_FILTER, d, r, s, t, bins).when(filtersBy<kSmallestMode>)},
     {emit(NUR_OP_VX_VERTMIN3, columns, r, s, t, bins(writeAll)),
      emit(NUR_OP_VX_HORZMIN3, d, columns, bins(writeAsked))}},
    // The median of all nine is that of three: the least maximum of a column, the median of the
    // medians and the greatest minimum.
    {{match(NUR_OP_VX_FILTER, d, r, s, t, bins).when(filtersBy<kMedianMode>)},
     {emit(NUR_OP_VX_VERTMED3, medians, r, s, t, bins(writeAll)),
      emit(NUR_OP_VX_HORZMED3, medians, medians, bins(writeWindows)),
      emit(NUR_OP_VX_VERTMAX3, maxima, r, s, t, bins(writeAll)),
      emit(NUR_OP_VX_VERTMIN3, minima, r, s, t, bins(writeAll)),
      emit(NUR_OP_VX_HORZMAX3, minima, minima, bins(writeWindows)),
      emit(NUR_OP_VX_HORZMIN3, maxima, maxima, bins(writeWindows)),
      emit(NUR_OP_VX_VERTMED3, d, maxima, minima, medians, bins(writeAsked))}},

    // Sobel, Gaussian and mean filters are made for rows of sixteen bytes; of other pixels, they
    // stay as they are. Scharr filters also take eight shorts: then the last two groups have no bin
    // to write.
    {{match(NUR_OP_VX_FILTER, d, r, s, t, bins)
          .when(filtersBy<kSobelXMode, kSobelYMode, kGaussianMode>, readsBytes)},
     {MOVE_GROUP(0, 3), MOVE_GROUP(4, 7), MOVE_GROUP(8, 11), MOVE_GROUP(12, 13)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, d, r, s, t, bins).when(filtersBy<kMeanMode>, readsBytes)},
     {MEAN_GROUP(0, 3), MEAN_GROUP(4, 7), MEAN_GROUP(8, 11), MEAN_GROUP(12, 13)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, d, r, s, t, bins).when(filtersBy<kScharrXMode, kScharrYMode>)},
     {WRITE_GROUP(0, 3), WRITE_GROUP(4, 7), WRITE_GROUP(8, 11), WRITE_GROUP(12, 13)},
     TZC_PATTERN_SAVES_SOURCES},
};
// clang-format on

}  // namespace

PatternList visionFilterPatterns() {
    return kFilter;
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_VISION_FILTERS
#include "lower/patterns/established_names.h"
