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

// Finds the blocks with a meeting, or with a call that may lead to one.
TZC_ERR Meetings::find() {
    const NUR_Shader* shader = shaderOf(worker_);
    if (!anyInst(shader, [=](const NUR_Inst* inst) { return isMeeting(shader, inst); }))
        return TZC_OK;
    TZC_TRY(isMeeting_.resize(worker_->callGraph->nextBlockId));
    TZC_TRY(postDominators_.resize(isMeeting_.size()));
    for (const NUR_Function* function : functionsOf(shader)) {
        if (!cfgOf(function)) continue;
        TZC_TRY(findImmediatePostDominators(cfgOf(function), postDominators_.begin()));
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            for (const NUR_Inst* inst : instsOf(block)) {
                if (isCall(inst) || isMeeting(shader, inst)) isMeeting_[block->globalId] = true;
            }
        }
    }
    return TZC_OK;
}

// The nearest other block that every way from the first of them passes. So do the ways from the
// others, since the first leads to them without passing it. Null when there is none.
TZC_BASIC_BLOCK* Meetings::endOf(std::span<TZC_BASIC_BLOCK* const> skipped) const {
    TZC_BASIC_BLOCK* end = skipped[0];
    while (end && std::ranges::find(skipped, end) != skipped.end())
        end = postDominators_[end->globalId];
    return end;
}

TZC_ERR Meetings::mayPart(std::span<TZC_BASIC_BLOCK* const> skipped, TZC_BASIC_BLOCK* goal,
                          bool* outMay) {
    constexpr uint32_t kMostBetween = 256;  // blocks
    if (!std::exchange(areKnown_, true)) TZC_TRY(find());
    *outMay = isMeeting_.empty();
    if (*outMay) return TZC_OK;
    const TZC_BASIC_BLOCK* end = endOf(skipped);
    if (!end) return TZC_OK;
    Set<TZC_BASIC_BLOCK*> between(worker_->mm);
    TZC_TRY(between.set(goal));
    for (uint32_t i = 0; i < between.size(); ++i) {  // it grows on the way
        TZC_BASIC_BLOCK* block = between.begin()[i].key;
        if (block == end) continue;
        if (isMeeting_[block->globalId] || i == kMostBetween) return TZC_OK;
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) TZC_TRY(between.set(next));
    }
    *outMay = true;
    return TZC_OK;
}

}  // namespace tzc
