// The 3x3 filters of the first vision extension: VX_FILTER d, r, s, t. The sources are three rows
// of pixels, and bin n of the result comes from the bins n to n + 2 of each, its window.
//
// Most filters are weighted sums. They are made in groups of four bins, each by three dot products.
// This is the group of the bins 4 to 7 with the weights of Scharr, -3 0 3, -10 0 10 and -3 0 3:
//
//     VX_DP8X2 sums, r, s      sums[0] = 3 * r[6] - 3 * r[4] + 10 * s[6] - 10 * s[4]
//                              sums[1] = 3 * r[7] - 3 * r[5] + 10 * s[7] - 10 * s[5]
//     VX_DP8X2 sums, r, s      sums[2] and sums[3] in the same way, from bins 6 and 7 on
//     VX_DP4X4 d, t, sums      d[4] = 3 * t[6] - 3 * t[4] + sums[0], and so on up to d[7]
//
// Each has two more sources: a modifier with the bins that it writes, and a constant with the
// weights and the bins that it reads. vision.h explains both, and docs/lowering.md the other words
// of the tables.
//
// A filter may be asked for some bins only, and all others of its destination must stay. Asked for
// the bins 0 to 5, the four groups of a weighted sum end like this:
//
//                 Sobel, Gaussian           Scharr, mean
//     bins 0-3    moves 0 to 3 into d       writes 0 to 3 of d
//     bins 4-7    moves 4 and 5 into d      writes 4 and 5 of d
//     others      dropped                   dropped
#include <array>

#include "lower/patterns/vision.h"
#include "tzc/nur/function.h"

namespace tzc {

using namespace notation;

namespace {

constexpr uint32_t kGroupSize = 4;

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

VxModifier filterModifier(const PatternContext* context) {
    return vxModifier(*context->matched->src[3]);
}
uint32_t filterMode(const PatternContext* context) {
    return filterModifier(context).mode & 0xf;
}

template <FilterMode mode>
bool filtersBy(PatternContext* context, NUR_Inst* inst) {
    return inst->src[3]->kind == NUR_OPND_VX_MODIFIER && filterMode(context) == mode;
}

uint32_t binCount(const NUR_Operand* operand) {
    return componentBytes(operand) == 1 ? 16 : 8;
}

// The last bin that is asked for and has a window: three bins make one, so the last two of a row
// begin none.
uint32_t lastWantedBin(const PatternContext* context) {
    const uint32_t lastWindow = binCount(context->matched->src[0]) - 3;
    return std::min<uint32_t>(filterModifier(context).endBin, lastWindow);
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

// The bins for two sums: the windows of two rows at `base`, and those one bin further on. For base
// 4 they are 4 5 6, 4 5 6, and then 5 6 7, 5 6 7; each sum has two more that do not count.
//
// For the last group, base 14, they run over the end of the row. That does no harm: it spoils only
// the sums of the bins 14 and 15, which have no window and are never written.
void selectTwoWindows(uint32_t base, uint32_t* selects) {
    constexpr uint32_t kPlaces[] = {0, 1, 2, 0, 1, 2, 0, 0};
    for (uint32_t term = 0; term < std::size(kPlaces); ++term) {
        const uint32_t bin = base + kPlaces[term] < kRegisterBytes ? base + kPlaces[term] : 0;
        selects[0] |= bin << (4 * term);
        selects[1] |= (bin + 1) << (4 * term);
    }
}

// The bins for four sums: a window of one row each, and the sum that the other rows have given. For
// base 4 they are 4 5 6 and sum 0, 5 6 7 and sum 1, and so on.
void selectFourWindows(uint32_t base, uint32_t* selects) {
    for (uint32_t sum = 0; sum < kGroupSize; ++sum) {
        const uint32_t bin = base + sum;
        selects[sum / 2] |= (bin | (bin + 1) << 4 | (bin + 2) << 8 | sum << 12) << (16 * (sum % 2));
    }
}

// For VX_DP8X2 sums, r, s: the windows at `base` and one bin further on. Each sum has three
// products from r, three from s, and two more with the coefficient 0.
template <const Filter& filter, uint32_t base>
void twoRows(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    DotProduct product = {.termKinds = inEachSum({kProduct}),
                          .termSources = inEachSum({0, 0, 0, 1, 1, 1, 0, 0}),
                          .result = kOfProducts};
    selectTwoWindows(base, product.binSelects);
    for (int16_t* sum : {product.coefficients, product.coefficients + 8}) {
        std::ranges::copy(filter.weights[0], sum);
        std::ranges::copy(filter.weights[1], sum + 3);
    }
    setDotProduct(context, operand, product);
}

// For VX_DP4X4 d, t, sums: each sum has three products from t, and the bin of `sums` that holds
// what the other rows have given.
template <const Filter& filter, uint32_t base>
void thirdRow(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    DotProduct product = {.termKinds = inEachSum({kProduct, kProduct, kProduct, kBinAlone}),
                          .termSources = inEachSum({0, 0, 0, 1}),
                          .result = kOfProducts | filter.shift};
    selectFourWindows(base, product.binSelects);
    for (uint32_t sum = 0; sum < kGroupSize; ++sum) {
        std::ranges::copy(filter.weights[2], product.coefficients + 4 * sum);
    }
    setDotProduct(context, operand, product);
}

// ---- the bins that the filter is asked for

// Not all ways to write the result can begin at any bin. Asked for the bins 2 to 5,
//
//     Sobel, Gaussian    move bins 2 and 3, then 4 and 5: as it should be
//     Scharr, mean       would write from the start of the group on, and so bins 0 and 1 too
//     the others         would always write from bin 0 on
//
// Where this holds, the table's first pattern makes the filter in a temporary, from bin 0 on, and
// moves bins 2 to 5.
bool wouldBeginTooEarly(PatternContext* context, NUR_Inst* inst) {
    if (inst->src[3]->kind != NUR_OPND_VX_MODIFIER) return false;
    const uint32_t mode = filterMode(context), start = filterModifier(context).startBin;
    if (mode == kMeanMode || mode == kScharrXMode || mode == kScharrYMode)
        return start % kGroupSize;
    return mode >= kLargestMode && mode <= kMedianMode && start;
}

// For an instruction that would write no bin that is asked for. Those that made its sources are
// left to dead code removal.
void drop(PatternContext* context, NUR_Inst* inst) {
    check(context, NUR_Function_ChangeInstToNop(functionOf(inst), inst));
}

// At the mask of a SWIZZLE: of the bins from `first` on, it moves those that are asked for.
template <uint32_t first, uint32_t count = kGroupSize>
void maskGroup(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t start = filterModifier(context).startBin, last = lastWantedBin(context);
    Selection selection(componentBytes(inst->dest));
    for (uint32_t bin = first; bin < first + count; ++bin) {
        if (bin >= start && bin <= last) selection.add(bin, bin);
    }
    selection.storeMask(operand);
    if (selection.isEmpty()) drop(context, inst);
}

// At the modifier: of the group, the instruction writes the bins up to the last that is asked for.
template <uint32_t first, uint32_t sourceBin>
void writeGroup(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t last = std::min(first + kGroupSize - 1, lastWantedBin(context));
    if (last < first || last < filterModifier(context).startBin) return drop(context, inst);
    setBinsOf(operand, first, last, sourceBin);
}

void writeUpTo(NUR_Operand* operand, uint32_t endBin) {
    operand->vxModifier = std::bit_cast<uint32_t>(VxModifier{.endBin = endBin});
}

// Writes all bins of the destination but the last `spared`.
template <uint32_t spared>
void allBins(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    writeUpTo(operand, binCount(inst->dest) - 1 - spared);
}

void upToLastAsked(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    writeUpTo(operand, lastWantedBin(context));
}

void startAtFirstBin(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    VxModifier modifier = vxModifier(*operand);
    modifier.startBin = 0;
    operand->vxModifier = std::bit_cast<uint32_t>(modifier);
}

// ---- the rows that make a group of four bins, from bin `first` on

// Dot products choose the bins of their sources in the constant. The field for the first source bin
// has this value all the same, for which no reason is known.
constexpr uint32_t kInConstant = 4;

constexpr auto writeFourSums = setWholeType<NUR_TYPE_INT_X4>;
constexpr auto writeFourFloats = setWholeType<NUR_TYPE_FLOAT_X4>;

constexpr Slot sums = t1, filtered = t2, floats = t3, ninths = t4, means = t5;

// All groups begin with the sums of two rows, for the first two bins and for the last two.
template <const Filter& filter, uint32_t first>
constexpr ReplacementRow kFirstSums = emit(NUR_OP_VX_DP8X2, sums(writeFourSums), o2, o3,
                                           o5(setBins<0, 1, kInConstant>),
                                           _(twoRows<filter, first>));
template <const Filter& filter, uint32_t first>
constexpr ReplacementRow kLastSums = emit(NUR_OP_VX_DP8X2, sums(writeFourSums), o2, o3,
                                          o5(setBins<2, 3, kInConstant>),
                                          _(twoRows<filter, first + 2>));

// Then the third row is added, mostly in a temporary: `bins` sets which of its bins are written.
// The sums are four ints, and yet VX_DP4X4 reads them in the type of the pixels. What tells the
// chip how wide they are is not known.
template <const Filter& filter, uint32_t first>
constexpr ReplacementRow addInTemporary(Slot to, PatternAction bins) {
    return emit(NUR_OP_VX_DP4X4, to, o4, sums(typeLikeSource0), o5(bins),
                _(thirdRow<filter, first>));
}

// Scharr filters add it straight in the destination. Here writeGroup() may drop the instruction,
// and then has no source left that a later action could fill. So the constant, source 3, is set
// first.
template <const Filter& filter, uint32_t first>
constexpr ReplacementRow kWriteWithThirdRow =
    emit(NUR_OP_VX_DP4X4, o1, o4, sums(typeLikeSource0),
         o5(inTurn<onSource<3, thirdRow<filter, first>>, writeGroup<first, kInConstant>>));

// Asked of Sobel, Gaussian and mean filters: their rows are sixteen bytes. Others take any type.
constexpr auto readsPixels =
    allOf<sourceIs<0, hasComponent<NUR_TYPE_UCHAR>>, sourceIs<1, hasComponent<NUR_TYPE_UCHAR>>>;
constexpr uint32_t kLastBin = 13;  // of these sixteen, the last that begins a window
constexpr uint32_t lastOfGroup(uint32_t first) {
    return std::min(first + kGroupSize - 1, kLastBin);
}

// A little more than 1 / 9: each sum of nine pixels gives its mean, rounded down.
constexpr uint32_t kOneNinth = 0x3de39000;

// These are macros, as a pattern needs its rows written out.
// clang-format off

// Sobel, Gaussian: the result is made in a temporary, and the bins that are asked for are moved.
#define MOVE_SUMS(filter, first)                                                                  \
    kFirstSums<filter, first>, kLastSums<filter, first>,                                          \
    addInTemporary<filter, first>(filtered, setBins<first, lastOfGroup(first), kInConstant>),     \
    emit(NUR_OP_SWIZZLE, o1, filtered, o5(selectInPlace), o5(maskGroup<first>))

// Scharr: the result is made in the destination.
#define WRITE_SUMS(filter, first) \
    kFirstSums<filter, first>, kLastSums<filter, first>, kWriteWithThirdRow<filter, first>

// Mean: a ninth of each sum is packed into the destination.
#define WRITE_MEANS(filter, first)                                                                \
    kFirstSums<filter, first>, kLastSums<filter, first>,                                          \
    addInTemporary<filter, first>(filtered(writeFourSums), setBins<0, 3, kInConstant>),           \
    emit(NUR_OP_I2F, floats(writeFourFloats), filtered),                                          \
    emit(NUR_OP_MUL, ninths(writeFourFloats), floats, _(setBits<NUR_TYPE_FLOAT, kOneNinth>)),     \
    emit(NUR_OP_F2I, means(writeFourSums), ninths),                                               \
    emit(NUR_OP_VX_BITEXTRACT, o1, means, kInt<0>, _(setLowByteFields), o5(writeGroup<first, 0>))

#define ALL_GROUPS(rows, filter) \
    rows(filter, 0), rows(filter, 4), rows(filter, 8), rows(filter, 12)

// For the median, from the columns of three pixels.
constexpr Slot maxima = t1, minima = t2, medians = t3;

// The largest pixel of a window is that of the largest ones in its columns: VERT compares the three
// rows, HORZ three neighbours.
constexpr TZC_PATTERN kFilter[] = {
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(wouldBeginTooEarly)},
     {emit(NUR_OP_VX_FILTER, t1, o2, o3, o4, o5(startAtFirstBin)),
      emit(NUR_OP_SWIZZLE, o1, t1, o5(selectInPlace), o5(maskGroup<0, 16>))},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kLargestMode>)},
     {emit(NUR_OP_VX_VERTMAX3, t1, o2, o3, o4, o5(allBins<0>)),
      emit(NUR_OP_VX_HORZMAX3, o1, t1, o5(upToLastAsked))}},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kSmallestMode>)},
     {emit(NUR_OP_VX_VERTMIN3, t1, o2, o3, o4, o5(allBins<0>)),
      emit(NUR_OP_VX_HORZMIN3, o1, t1, o5(upToLastAsked))}},
    // The median of the least maximum, the median of the medians and the greatest minimum of the
    // columns is that of all nine.
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kMedianMode>)},
     {emit(NUR_OP_VX_VERTMED3, medians, o2, o3, o4, o5(allBins<0>)),
      emit(NUR_OP_VX_HORZMED3, medians, medians, o5(allBins<2>)),
      emit(NUR_OP_VX_VERTMAX3, maxima, o2, o3, o4, o5(allBins<0>)),
      emit(NUR_OP_VX_VERTMIN3, minima, o2, o3, o4, o5(allBins<0>)),
      emit(NUR_OP_VX_HORZMAX3, minima, minima, o5(allBins<2>)),
      emit(NUR_OP_VX_HORZMIN3, maxima, maxima, o5(allBins<2>)),
      emit(NUR_OP_VX_VERTMED3, o1, maxima, minima, medians, o5(upToLastAsked))}},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kSobelXMode>, readsPixels)},
     {ALL_GROUPS(MOVE_SUMS, kSobelX)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kSobelYMode>, readsPixels)},
     {ALL_GROUPS(MOVE_SUMS, kSobelY)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kGaussianMode>, readsPixels)},
     {ALL_GROUPS(MOVE_SUMS, kGaussian)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kMeanMode>, readsPixels)},
     {ALL_GROUPS(WRITE_MEANS, kBox)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kScharrXMode>)},
     {ALL_GROUPS(WRITE_SUMS, kScharrX)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(NUR_OP_VX_FILTER, o1, o2, o3, o4, o5).when(filtersBy<kScharrYMode>)},
     {ALL_GROUPS(WRITE_SUMS, kScharrY)},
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
