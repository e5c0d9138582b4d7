#include "opt/inliner/gaps.h"

#include "nur/code/questions.h"
#include "support/try.h"

namespace tzc {
namespace {

struct Jumps {
    uint32_t first;
    uint32_t last;
};

// The label counts as a jump to itself.
Jumps jumpsTo(const NUR_Inst* label) {
    Jumps jumps = {label->id, label->id};
    for (const NUR_Link* link = label->dest->label->referrers; link; link = link->next) {
        const uint32_t jump = static_cast<const NUR_Inst*>(link->reference)->id;
        jumps.first = std::min(jumps.first, jump);
        jumps.last = std::max(jumps.last, jump);
    }
    return jumps;
}

// The end of the loop that the label begins, or the label itself. What jumps back into the loop
// from below belongs to it. So the code behind the end, such as the rest of an outer loop, can only
// come back to a label above this one, and what it has missed is in the gap of that.
uint32_t loopEndOf(const NUR_Inst* label) {
    uint32_t end = jumpsTo(label).last;
    for (const NUR_Inst* inst = label->next; inst && inst->id <= end; inst = inst->next) {
        if (inst->opcode == NUR_OP_LABEL) end = std::max(end, jumpsTo(inst).last);
    }
    return end;
}

}  // namespace

void Gaps::clear() {
    gaps_.clear();
    jumpsDown_.clear();
}

TZC_ERR Gaps::pass(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_LABEL) return passLabel(inst);
    const NUR_Label* target = jumpTarget(inst);
    return target && target->definition->id > inst->id
               ? jumpsDown_.push({inst->id, target->definition->id})
               : TZC_OK;
}

// The gap at a label begins at the first jump from above it that leads to the label, or into the
// loop that it begins.
TZC_ERR Gaps::passLabel(const NUR_Inst* label) {
    Gap gap = {jumpsTo(label).first, label->id};
    const uint32_t loopEnd = loopEndOf(label);
    if (loopEnd != label->id) {
        // Jumps that have ended by here matter to no later label either.
        jumpsDown_.eraseIf([&](const Gap& jump) { return jump.to <= label->id; });
        for (const Gap& jump : jumpsDown_) {
            if (jump.to <= loopEnd) gap.from = std::min(gap.from, jump.from);
        }
    }
    if (gap.from == gap.to) return TZC_OK;
    // It swallows the gaps that it touches, so that all still lie apart.
    while (!gaps_.empty() && gaps_.back().to > gap.from) {
        gap.from = std::min(gap.from, gaps_.back().from);
        gaps_.pop();
    }
    return gaps_.push(gap);
}

// The search may end at the first gap that ends above the instruction.
bool Gaps::has(uint32_t number) const {
    for (uint32_t i = gaps_.size(); i-- && gaps_[i].to > number;) {
        if (gaps_[i].from < number) return true;
    }
    return false;
}

}  // namespace tzc
