#include "opt/loops/hoisting.h"

#include "analysis/cfg.h"
#include "nur/emitter.h"
#include "opt/common/chains.h"

namespace tzc {

bool precedesInEveryRound(const TZC_LOOP_INFO* loop, const NUR_Inst* inst, const NUR_Inst* reader) {
    // A reader in another function may run in the middle of a round, if the loop calls any.
    if (functionOf(reader) != loop->opts->function) return !(loop->bodyFlags & TZC_LOOP_CALLS);
    return isInSameBlock(inst, reader) ? comesBefore(inst, reader)
                                       : dominates(loop->opts, inst->block, reader->block);
}

bool isLarge(const TZC_LOOP_INFO* loop) {
    return tzcLOOP_GetInstCount(loop) > loop->opts->options->licm && !loop->opts->hasRelaxedLimits;
}

TZC_ERR isWorthRegister(const TZC_LOOP_INFO* loop, bool isSmallGain, bool* outIs) {
    // With no more registers the chip still runs many threads at a time.
    constexpr uint32_t kSpareChannels = 16 * NUR_CHANNEL_COUNT;
    TZC_LOOP_OPTS* opts = loop->opts;
    const bool areMany = opts->hoistedCount >= opts->hoistBudget;
    *outIs = !areMany && !isSmallGain;
    if (*outIs) return TZC_OK;
    const uint32_t most = areMany ? opts->hoistBudget * NUR_CHANNEL_COUNT : kSpareChannels;
    TZC_TRY(opts->liveChannels.open(opts));
    *outIs = opts->liveChannels.mostIn(loop) < std::min(most, kSpareChannels);
    return TZC_OK;
}

void noteHoisted(const TZC_LOOP_INFO* loop, uint32_t channels) {
    ++loop->opts->hoistedCount;
    loop->opts->liveChannels.add(loop, channels);
}

namespace {

// A block of a label and a NOP in front of the head, which all ways from outside lead through.
TZC_ERR tzcLOOP_CreatePreHead(TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK** outBlock) {
    TZC_BASIC_BLOCK* head = loop->head;
    const TZC_BASIC_BLOCK* fallsIn = tzcCFG_GetPrevBBByInstOrder(head);
    TZC_TRY(tzcCFG_InsertNewBBBefore(head, NUR_OP_LABEL, outBlock));
    TZC_BASIC_BLOCK* block = *outBlock;
    Emitter code = Emitter::after(block->first);
    code.effect(NUR_OP_NOP);
    TZC_TRY(code.finish());
    TZC_TRY(tzcLOOP_AddBBToLoop(loop->parent, block));
    TZC_TRY(loop->opts->headOfPreHead.set(block, head));
    for (auto* before : predecessorsOf<TZC_BASIC_BLOCK>(head)) {
        if (tzcLOOP_IsBBInLoop(loop, before)) continue;
        const bool jumps = tzcCFG_GetJmpTargetBB(before) == head;
        TZC_TRY(tzcCFG_ChangeBBSuccessors(
            before, /*newTarget=*/jumps ? block : nullptr,
            /*newFallThrough=*/!jumps || before == fallsIn ? block : nullptr));
    }
    return tzcCFG_AddEdge(head->cfg, block, head, TZC_EDGE_ALWAYS);
}

}  // namespace

TZC_ERR openPreHead(TZC_LOOP_INFO* loop, NUR_Inst** outPlace) {
    if (!loop->preHead) TZC_TRY(tzcLOOP_CreatePreHead(loop, &loop->preHead));
    *outPlace = loop->preHead->last;
    return TZC_OK;
}

}  // namespace tzc
