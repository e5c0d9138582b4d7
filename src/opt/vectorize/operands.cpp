// Compares, reconciles and merges one pair of operands, by the table of their kinds at the end.
#include "nur/symbol/reg_symbol.h"
#include "opt/vectorize/sharing.h"
#include "opt/vectorize/vectorize.h"
#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

// ---- symbols

// Whether the operand's register is all of its value, and nobody outside the code sees it.
bool isMovable(const NUR_Operand* operand) {
    const NUR_Symbol* variable = underlyingSymbol(operand);
    const bool isInterface = variable && variable->storageClass >= NUR_STORAGE_IN &&
                             variable->storageClass <= NUR_STORAGE_INOUT;
    return hasRegNumber(operand) && !isInterface && !NUR_Symbol_SpansMultipleRegs(operand->symbol);
}

Likeness TZC_VEC_CompareRegSymbols(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair) {
    if (pair.isArrayIndex() && !NUR_Operand_Identical(pair.a, pair.b, vec.shader))
        return Likeness::kUnlike;
    return NUR_Operand_IsSameSymbolAndIndexing(pair.a, pair.b) ? Likeness::kSame
                                                               : Likeness::kUnlike;
}

// Whether the results that the two sources read would fit into one register. Most pairs fail here,
// before the code between them is searched.
bool doWritersFitOneRegister(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair) {
    const NUR_Inst* a = vec.chains.onlyDefOf(pair.instA, pair.a);
    const NUR_Inst* b = a ? vec.chains.onlyDefOf(pair.instB, pair.b) : nullptr;
    if (b)
        return channelCount(a->dest->swizzle) + channelCount(b->dest->swizzle) <= NUR_CHANNEL_COUNT;
    return channelCount(channelsOf(vec, regOf(pair.a))) +
               channelCount(channelsOf(vec, regOf(pair.b))) <=
           NUR_CHANNEL_COUNT;
}

Likeness TZC_VEC_CompareSymbols(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair) {
    const NUR_Operand* a = pair.a;
    const NUR_Operand* b = pair.b;
    if (a->symbol == b->symbol || pair.isArrayIndex()) return TZC_VEC_CompareRegSymbols(vec, pair);
    // The first questions are those that most pairs fail and that cost the least.
    const bool canShare = hasRegNumber(a) && hasRegNumber(b) && regOf(a) != regOf(b) &&
                          a->symbol->precision == b->symbol->precision &&
                          (a->isDest || doWritersFitOneRegister(vec, pair)) && isMovable(a) &&
                          isMovable(b) &&
                          tzcVEC_AreIoSymbolsCompatible(vec.shader, a->symbol, b->symbol);
    return canShare ? Likeness::kReconcilable : Likeness::kUnlike;
}

// The `check` of two symbols, which moves B's result beside A's if it can. Two sources come to read
// one register when the writer of B's moves into A's.
TZC_ERR TZC_VEC_CheckSymbols(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair,
                             const Alignment& alignment) {
    if (pair.a->isDest) {
        TZC_TRY(TZC_VEC_RelocateDest(vec, pair.instA, pair.instB, alignment));
        return regOf(pair.a) == regOf(pair.b) ? TZC_OK : joinRegisters(vec, pair.a, pair.b);
    }
    if (!mayWritersMeet(vec, pair)) return TZC_OK;
    NUR_Inst* writerA = vec.chains.onlyDefOf(pair.instA, pair.a);
    NUR_Inst* writerB = vec.chains.onlyDefOf(pair.instB, pair.b);
    return writerA && writerB ? TZC_VEC_RelocateDest(vec, writerA, writerB, {})
                              : joinRegisters(vec, pair.a, pair.b);
}

uint32_t withLanesOf(uint32_t swizzle, uint32_t other, uint32_t lanes) {
    for (const uint32_t lane : Channels(lanes))
        swizzle = nurSwizzleSetChannel(swizzle, lane, nurSwizzleChannel(other, lane));
    return swizzle;
}

TZC_ERR mergeDests(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair, uint32_t enableB) {
    NUR_Operand* dest = pair.a;
    dest->swizzle |= enableB;
    widenOperandType(dest, dest->swizzle);
    TZC_VEC_WidenSymbolType(dest->symbol, dest->swizzle);
    pair.instA->typeId = dest->typeId;
    TZC_TRY(recordDefs(vec.chains.du, pair.instA));
    return takeOverUsages(vec.chains.du, pair.instA, pair.instB);
}

TZC_ERR TZC_VEC_MergeSymbols(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair, uint32_t enableB) {
    if (pair.a->isDest) return mergeDests(vec, pair, enableB);
    if (pair.isArrayIndex()) return TZC_OK;
    NUR_Operand* source = pair.a;
    const uint32_t enable = pair.instA->dest->swizzle;
    source->swizzle = NUR_Swizzle_FillDisabledFromPrevious(
        enable, withLanesOf(source->swizzle, pair.b->swizzle, enableB));
    widenOperandType(source, enable);
    vec.chains.dropUnreadChannels(pair.instA, source);
    return copyUsage(vec.chains.du, pair.instA, source, pair.instB, pair.b);
}

// ---- immediates and constants

Likeness TZC_VEC_CompareConsts(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair) {
    // A merged constant will take a constant register. Equal ones share it, so this may be more
    // than there are.
    constexpr uint32_t kMostMergedConstants = 700;
    const bool canMerge =
        vec.mergedConstants.size() <= kMostMergedConstants &&
        (!pair.isArrayIndex() || NUR_Operand_Identical(pair.a, pair.b, vec.shader));
    return canMerge ? Likeness::kSame : Likeness::kUnlike;
}

TZC_ERR TZC_VEC_UpdateConstTable(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair) {
    vec.mergedConstants.erase(pair.b);
    return vec.mergedConstants.set(pair.a);
}

TZC_ERR TZC_VEC_MergeConstConst(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair, uint32_t enableB) {
    if (pair.isArrayIndex()) return TZC_OK;
    LaneValues values = literalValues(vec.shader, pair.a);
    const LaneValues valuesB = literalValues(vec.shader, pair.b);
    for (const uint32_t lane : Channels(enableB)) values[lane] = valuesB[lane];
    TZC_TRY(setConstant(vec.shader, pair.a, scalarTypeOf(pair.a->typeId), values,
                        pair.instA->dest->swizzle));
    return TZC_VEC_UpdateConstTable(vec, pair);
}
constexpr auto TZC_VEC_MergeImmConst = TZC_VEC_MergeConstConst;
constexpr auto TZC_VEC_MergeConstImm = TZC_VEC_MergeConstConst;

TZC_ERR TZC_VEC_MergeImmImm(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair, uint32_t enableB) {
    return pair.a->immediate == pair.b->immediate ? TZC_OK
                                                  : TZC_VEC_MergeConstConst(vec, pair, enableB);
}

// ---- the table

struct Row {
    uint32_t kindA;
    uint32_t kindB;
    TZC_VEC_OPND_HANDLER handler;
};

constexpr Row kHandlers[] = {
    {NUR_OPND_SYMBOL,
     NUR_OPND_SYMBOL,
     {TZC_VEC_CompareSymbols, TZC_VEC_CheckSymbols, TZC_VEC_MergeSymbols}},
    {NUR_OPND_VIRREG, NUR_OPND_VIRREG, {TZC_VEC_CompareRegSymbols, nullptr, TZC_VEC_MergeSymbols}},
    {NUR_OPND_IMMEDIATE, NUR_OPND_IMMEDIATE, {TZC_VEC_CompareConsts, nullptr, TZC_VEC_MergeImmImm}},
    {NUR_OPND_IMMEDIATE, NUR_OPND_CONST, {TZC_VEC_CompareConsts, nullptr, TZC_VEC_MergeImmConst}},
    {NUR_OPND_CONST, NUR_OPND_IMMEDIATE, {TZC_VEC_CompareConsts, nullptr, TZC_VEC_MergeConstImm}},
    {NUR_OPND_CONST, NUR_OPND_CONST, {TZC_VEC_CompareConsts, nullptr, TZC_VEC_MergeConstConst}},
};

bool areReadAlike(const NUR_Operand* a, const NUR_Operand* b) {
    constexpr uint32_t kOrdered = NUR_SRCMOD_ABS | NUR_SRCMOD_NEG;
    return a->modifier == b->modifier && a->rounding == b->rounding &&
           a->leftShift == b->leftShift &&
           ((a->modifier & kOrdered) != kOrdered || a->modifierOrder == b->modifierOrder) &&
           scalarTypeOf(a->typeId) == scalarTypeOf(b->typeId);
}

}  // namespace

bool mayWritersMeet(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair) {
    const NUR_Inst* writerA = vec.chains.onlyDefOf(pair.instA, pair.a);
    const NUR_Inst* writerB = vec.chains.onlyDefOf(pair.instB, pair.b);
    if (!writerA || !writerB) return true;  // joinRegisters() will look at all of them
    // B reads the result of one of the two, as `ADD u.x, u.x, 1` in a loop reads its own. Where
    // that goes is for the pair of destinations to decide.
    if (writerB == pair.instA || writerB == pair.instB) return false;
    // `STARR array, i, v` names all of the array, and not the one register of it that A reads.
    if (writerA->opcode == NUR_OP_STARR) return false;
    // A load can keep the whole register busy, for which the second one would have to wait.
    const bool areLoads = isPlainLoad(writerA->opcode) && isPlainLoad(writerB->opcode);
    return !areLoads || tzcHW_HasFeature(vec.hw, TZC_HW_WIDE_LOAD);
}

const TZC_VEC_OPND_HANDLER* handlerFor(const TZC_VEC_OPND_PAIR& pair) {
    const Row* row = std::ranges::find_if(kHandlers, [&pair](const Row& row) {
        return row.kindA == pair.a->kind && row.kindB == pair.b->kind;
    });
    return row == std::end(kHandlers) ? nullptr : &row->handler;
}

Likeness TZC_VEC_ClassifyOperandPair(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair) {
    const TZC_VEC_OPND_HANDLER* handler = handlerFor(pair);
    return handler && areReadAlike(pair.a, pair.b) ? handler->compare(vec, pair)
                                                   : Likeness::kUnlike;
}

}  // namespace tzc
