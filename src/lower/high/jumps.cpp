// A front end gives every block a label and ends it with a jump. Most of these are not needed, and
// the lowering knows an if-then-else only when nothing stands between its instructions.
#include "lower/high/jumps.h"

#include <utility>

#include "nur/code/opcode_table.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/function.h"

namespace tzc {
namespace {

NUR_Inst* nextReal(const NUR_Inst* inst) {
    NUR_Inst* next = inst->next;
    while (next && next->opcode == NUR_OP_NOP) next = next->next;
    return next;
}

bool isFallenInto(const NUR_Inst* inst) {
    const NUR_Inst* before = inst->prev;
    while (before && before->opcode == NUR_OP_NOP) before = before->prev;
    return !before || (before->opcode != NUR_OP_JMP && before->opcode != NUR_OP_RET);
}

// Deletes the instructions from `inst` up to, but not including, `end`.
TZC_ERR deleteRun(NUR_Function* function, NUR_Inst* inst, const NUR_Inst* end) {
    while (inst != end)
        TZC_TRY(NUR_Function_DeleteInstruction(function, std::exchange(inst, inst->next)));
    return TZC_OK;
}

// The nearest label before the instruction, if nothing between the two can jump or end the thread;
// else null.
NUR_Inst* labelLeadingTo(const NUR_Inst* inst) {
    for (NUR_Inst* before = inst->prev; before; before = before->prev) {
        if (before->opcode == NUR_OP_LABEL) return before;
        if (before->opcode == NUR_OP_KILL || opcodeInfo(before->opcode).flags & NUR_OPF_CONTROL)
            break;
    }
    return nullptr;
}

void redirectJumps(NUR_Label* from, NUR_Label* to) {
    while (NUR_Link* link = from->referrers) {
        from->referrers = link->next;
        static_cast<NUR_Inst*>(link->reference)->dest->label = to;
        link->next = std::exchange(to->referrers, link);
    }
}

// Goes from the end to the start, so that a jump forward is moved once, however many labels it
// passes.
TZC_ERR bypassLabelsOfJumps(NUR_Function* function) {
    const NUR_Inst* nextLabel = nullptr;
    for (NUR_Inst* inst = lastInst(function); inst;) {
        NUR_Inst* label = std::exchange(inst, inst->prev);
        if (label->opcode != NUR_OP_LABEL) continue;
        const NUR_Inst* jump = nextReal(label);
        NUR_Label* target = jump && jump->opcode == NUR_OP_JMP ? jumpTarget(jump) : nullptr;
        const bool isBypassed = target && target != label->dest->label;
        if (isBypassed) redirectJumps(label->dest->label, target);
        // Then nothing leads to the label any more, nor to what follows it up to the next one.
        if (isBypassed && !isFallenInto(label) && nextLabel) {
            TZC_TRY(deleteRun(function, label, nextLabel));
        } else {
            nextLabel = label;
        }
    }
    return TZC_OK;
}

bool leadsToNext(const NUR_Inst* jump) {
    for (const NUR_Inst* next = nextReal(jump); next && next->opcode == NUR_OP_LABEL;
         next = nextReal(next)) {
        if (next->dest->label == jumpTarget(jump)) return true;
    }
    return false;
}

}  // namespace

TZC_ERR removeUnreachableBlocks(NUR_Function* function) {
    for (NUR_Inst* inst = firstInst(function); inst; inst = inst->next) {
        NUR_Inst* label = inst->opcode == NUR_OP_UNREACHABLE ? labelLeadingTo(inst) : nullptr;
        if (!label) continue;
        while (const NUR_Link* link = label->dest->label->referrers) {
            TZC_TRY(
                NUR_Function_DeleteInstruction(function, static_cast<NUR_Inst*>(link->reference)));
        }
        TZC_TRY(deleteRun(function, label, inst));
        TZC_TRY(NUR_Function_ChangeInstToNop(function, inst));
    }
    return TZC_OK;
}

TZC_ERR tidyJumps(NUR_Function* function) {
    TZC_TRY(bypassLabelsOfJumps(function));
    for (NUR_Inst* inst : instsOf(function)) {
        if (inst->opcode == NUR_OP_JMP && leadsToNext(inst))
            TZC_TRY(NUR_Function_DeleteInstruction(function, inst));
    }
    for (NUR_Inst* inst : instsOf(function)) {
        if (inst->opcode == NUR_OP_LABEL && !inst->dest->label->referrers) {
            TZC_TRY(NUR_Function_DeleteInstruction(function, inst));
        }
    }
    return TZC_OK;
}

}  // namespace tzc
