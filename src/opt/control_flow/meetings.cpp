#include "opt/control_flow/meetings.h"

#include "analysis/dominators.h"
#include "support/map.h"

namespace tzc {

bool looksAtNeighbours(uint32_t opcode) {
    return opcode == NUR_OP_DSX || opcode == NUR_OP_DSY || opcode == NUR_OP_FWIDTH ||
           (opcode >= NUR_OP_TEXLD && opcode <= NUR_OP_LODQ_G);
}

bool isMeeting(const NUR_Shader* shader, const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_BARRIER ||
           (shader->kind == NUR_SHADER_FRAGMENT && looksAtNeighbours(inst->opcode));
}

// Finds the blocks with a meeting, or with a call, since the callee may have one.
TZC_ERR Meetings::find() {
    const NUR_Shader* shader = shaderOf(worker_);
    if (!anyInst(shader, [=](const NUR_Inst* inst) { return isMeeting(shader, inst); }))
        return TZC_OK;
    TZC_TRY(hasMeeting_.resize(worker_->callGraph->nextBlockId));
    TZC_TRY(postDominators_.resize(hasMeeting_.size()));
    for (const NUR_Function* function : functionsOf(shader)) {
        if (!cfgOf(function)) continue;
        TZC_TRY(findImmediatePostDominators(cfgOf(function), postDominators_.begin()));
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            for (const NUR_Inst* inst : instsOf(block)) {
                if (isCall(inst) || isMeeting(shader, inst)) hasMeeting_[block->globalId] = true;
            }
        }
    }
    return TZC_OK;
}

// The first block behind the skipped ones that all ways from them pass; null when there is none.
// The first of them speaks for all, since each way from another one is the rest of a way from it.
TZC_BASIC_BLOCK* Meetings::endOf(std::span<TZC_BASIC_BLOCK* const> skipped) const {
    TZC_BASIC_BLOCK* end = skipped[0];
    while (end && std::ranges::find(skipped, end) != skipped.end())
        end = postDominators_[end->globalId];
    return end;
}

// Whether no way from the goal comes to a meeting before it comes to the end.
TZC_ERR Meetings::isFreeBetween(TZC_BASIC_BLOCK* goal, const TZC_BASIC_BLOCK* end,
                                bool* outIsFree) const {
    constexpr uint32_t kMostBetween = 256;  // blocks; behind more of them the answer is no
    *outIsFree = false;
    Set<TZC_BASIC_BLOCK*> between(worker_->mm);
    TZC_TRY(between.set(goal));
    for (uint32_t i = 0; i < between.size(); ++i) {  // it grows on the way
        TZC_BASIC_BLOCK* block = between.begin()[i].key;
        if (block == end) continue;
        if (hasMeeting_[block->globalId] || i == kMostBetween) return TZC_OK;
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) TZC_TRY(between.set(next));
    }
    *outIsFree = true;
    return TZC_OK;
}

// Each jump is judged by itself. That is enough for a thread that takes two of them, where the
// second skips the end of the first. It is together with the others again only at the
// second end, and has come to no meeting by then: there is none up to the first end, none in the
// blocks that the second jump skips, and none from its goal to its end.
TZC_ERR Meetings::maySkip(std::span<TZC_BASIC_BLOCK* const> skipped, TZC_BASIC_BLOCK* goal,
                          bool* outMay) {
    if (!std::exchange(areKnown_, true)) TZC_TRY(find());
    *outMay = hasMeeting_.empty();
    if (*outMay) return TZC_OK;
    const TZC_BASIC_BLOCK* end = endOf(skipped);
    return end ? isFreeBetween(goal, end, outMay) : TZC_OK;
}

}  // namespace tzc
