// Changing control flow while the graph stays right: where blocks go, and copies and new blocks.
#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "nur/code/labels.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// ---- where a block goes

TZC_BASIC_BLOCK* successorOfKind(const TZC_BASIC_BLOCK* block, uint32_t kind) {
    for (const auto* edge : successorEdgesOf<TZC_CFG_EDGE>(block)) {
        if (edge->kind == kind) return reinterpret_cast<TZC_BASIC_BLOCK*>(edge->edge.neighbour);
    }
    return nullptr;
}

// Removes the edges to all other successors. The edges to these two stay, with what the loop
// analysis has marked in them.
void keepSuccessors(TZC_BASIC_BLOCK* block, const TZC_BASIC_BLOCK* first,
                    const TZC_BASIC_BLOCK* second) {
    for (auto* successor : successorsOf<TZC_BASIC_BLOCK>(block)) {
        if (successor != first && successor != second) {
            (void)tzcCFG_RemoveEdge(block->cfg, block, successor);
        }
    }
}

TZC_ERR makeOnlySuccessor(TZC_BASIC_BLOCK* block, TZC_BASIC_BLOCK* successor) {
    keepSuccessors(block, successor, successor);
    return successor ? tzcCFG_AddEdge(block->cfg, block, successor, TZC_EDGE_ALWAYS) : TZC_OK;
}

TZC_ERR jumpTo(NUR_Inst* jump, TZC_BASIC_BLOCK* target) {
    if (!target->first) {
        // A label that is added at the function's end joins the exit block, and is its first
        // instruction then. Any other empty block has no place in the code where one could stand.
        if (target->flowKind != TZC_FLOW_EXIT) return TZC_ERR_INVALID_ARGUMENT;
        NUR_Function* function = functionOf(target);
        NUR_Inst* label;
        TZC_ERR err = NUR_Function_AddInstruction(function, NUR_OP_LABEL, NUR_TYPE_VOID, &label);
        if (!err) err = defineNewLabel(function, label);
        if (err) {
            if (label) (void)NUR_Function_DeleteInstruction(function, label);
            return err;
        }
    }
    return NUR_Inst_ChangeJmpTarget(jump, target->first);
}

TZC_ERR changeConditional(TZC_BASIC_BLOCK* block, TZC_BASIC_BLOCK* newTarget,
                          TZC_BASIC_BLOCK* newFallThrough) {
    //                                  edges so far
    // an ordinary jump                 TRUE to its target, FALSE to the next block
    // one that has just been added     ALWAYS to the next block
    // one to the next block            TRUE to the next block, for both ways
    TZC_BASIC_BLOCK* target = successorOfKind(block, TZC_EDGE_TRUE);
    TZC_BASIC_BLOCK* fallThrough = successorOfKind(block, TZC_EDGE_FALSE);
    if (!fallThrough) fallThrough = successorOfKind(block, TZC_EDGE_ALWAYS);
    if (!fallThrough && target) fallThrough = tzcCFG_GetNextBBByInstOrder(block);

    if (newTarget) {
        TZC_TRY(jumpTo(block->last, newTarget));
        target = newTarget;
    }
    if (newFallThrough) fallThrough = newFallThrough;
    block->flowKind = TZC_FLOW_CONDITIONAL;
    keepSuccessors(block, target, fallThrough);
    if (fallThrough) {
        TZC_TRY(tzcCFG_AddEdge(block->cfg, block, fallThrough, TZC_EDGE_FALSE));
    }
    // Last, since an edge that stands for both ways is marked as that of the jump.
    return target ? tzcCFG_AddEdge(block->cfg, block, target, TZC_EDGE_TRUE) : TZC_OK;
}

// ---- new code

// Directly behind or in front of an instruction.
struct Place {
    NUR_Inst* neighbour;
    bool isBehind;
};

// An entry block without code lies before all code, the exit block behind it. Any other empty block
// has no place in the code; then there is no neighbour.
Place placeBehind(const TZC_BASIC_BLOCK* block) {
    if (block->last) return {block->last, true};
    const bool isEntry = block->flowKind == TZC_FLOW_ENTRY;
    return {isEntry ? firstInst(functionOf(block)) : nullptr, false};
}
Place placeInFrontOf(const TZC_BASIC_BLOCK* block) {
    if (block->first) return {block->first, false};
    const bool isExit = block->flowKind == TZC_FLOW_EXIT;
    return {isExit ? lastInst(functionOf(block)) : nullptr, true};
}

TZC_ERR addCopy(NUR_Function* function, const NUR_Inst* from, const Place& place,
                uint32_t keepBlockBounds, NUR_Inst** outInst) {
    const auto add = place.isBehind ? NUR_Function_AddCopiedInstructionAfter
                                    : NUR_Function_AddCopiedInstructionBefore;
    TZC_TRY(add(function, from, place.neighbour, keepBlockBounds, outInst));
    return from->opcode == NUR_OP_CALL ? addCallSite(*outInst) : TZC_OK;
}

// Makes a block of the instructions that fill(function, &first, &last) puts in the place. After a
// failure nothing of them is left.
template <class Fill>
TZC_ERR makeBlockAt(TZC_CFG* cfg, const Place& place, TZC_BASIC_BLOCK** outNewBlock, Fill fill) {
    if (!place.neighbour) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Function* function = cfg->owner->function;
    NUR_Inst* before = place.isBehind ? place.neighbour : place.neighbour->prev;
    const NUR_Inst* after = place.isBehind ? place.neighbour->next : place.neighbour;

    NUR_Inst* first = nullptr;
    NUR_Inst* last = nullptr;
    TZC_ERR err = fill(function, &first, &last);
    TZC_BASIC_BLOCK* block = nullptr;
    if (!err) {
        const uint32_t flowKind = last ? flowKindOf(last) : TZC_FLOW_ORDINARY;
        block = tzcCFG_AddBasicBlock(cfg, first, last, flowKind);
        if (!block) err = TZC_ERR_OUT_OF_MEMORY;
    }
    if (!err) {
        if (outNewBlock) *outNewBlock = block;
        return TZC_OK;
    }
    for (NUR_Inst* inst = before ? before->next : firstInst(function); inst != after;) {
        NUR_Inst* next = inst->next;
        if (inst->opcode == NUR_OP_CALL) removeCallSite(inst);
        (void)NUR_Function_DeleteInstruction(function, inst);
        inst = next;
    }
    return err;
}

TZC_ERR copyBlock(const TZC_BASIC_BLOCK* source, const Place& place,
                  TZC_BASIC_BLOCK** outNewBlock) {
    const auto copyInsts = [&](NUR_Function* function, NUR_Inst** first, NUR_Inst** last) {
        Place next = place;
        for (const NUR_Inst* inst : instsOf(source)) {
            TZC_TRY(addCopy(function, inst, next, 0, last));
            if (!*first) *first = *last;
            next = {*last, true};
        }
        return TZC_OK;
    };
    return makeBlockAt(source->cfg, place, outNewBlock, copyInsts);
}

TZC_ERR insertBlock(TZC_CFG* cfg, uint32_t opcode, const Place& place,
                    TZC_BASIC_BLOCK** outNewBlock) {
    const auto addInst = [&](NUR_Function* function, NUR_Inst** first, NUR_Inst** last) {
        const auto add =
            place.isBehind ? NUR_Function_AddInstructionAfter : NUR_Function_AddInstructionBefore;
        TZC_TRY(add(function, opcode, NUR_TYPE_VOID, place.neighbour, 0, first));
        *last = *first;
        return opcode == NUR_OP_LABEL ? defineNewLabel(function, *first) : TZC_OK;
    };
    return makeBlockAt(cfg, place, outNewBlock, addInst);
}

}  // namespace

TZC_ERR tzcCFG_ChangeBBSuccessors(TZC_BASIC_BLOCK* block, TZC_BASIC_BLOCK* newTarget,
                                  TZC_BASIC_BLOCK* newFallThrough) {
    if (!newTarget && !newFallThrough) return TZC_OK;
    NUR_Inst* last = block->last;
    if (last && isConditionalJump(last)) {
        return changeConditional(block, newTarget, newFallThrough);
    }
    // Any other block has one successor, which the caller may give as either of the two.
    TZC_BASIC_BLOCK* successor = newTarget ? newTarget : newFallThrough;
    if (last && last->opcode == NUR_OP_JMP) {
        if (successor == tzcCFG_GetNextBBByInstOrder(block)) {
            (void)NUR_Function_ChangeInstToNop(functionOf(block), last);
            block->flowKind = TZC_FLOW_ORDINARY;
        } else
            TZC_TRY(jumpTo(last, successor));
    }
    return makeOnlySuccessor(block, successor);
}

// The flow kind stays that of the jump: only who builds a graph tells these kinds apart.
TZC_ERR tzcCFG_RemoveBBEndJmp(TZC_BASIC_BLOCK* block, uint32_t toNop) {
    if (!block->last || !isJump(block->last)) return TZC_OK;
    TZC_BASIC_BLOCK* next = tzcCFG_GetNextBBByInstOrder(block);
    NUR_Function* function = functionOf(block);
    if (toNop) {
        (void)NUR_Function_ChangeInstToNop(function, block->last);
    } else {
        (void)NUR_Function_RemoveInstruction(function, block->last);
    }
    return makeOnlySuccessor(block, next);
}

TZC_ERR tzcCFG_CopyBBAfter(TZC_BASIC_BLOCK* source, TZC_BASIC_BLOCK* position,
                           TZC_BASIC_BLOCK** outNewBlock) {
    return copyBlock(source, placeBehind(position), outNewBlock);
}

TZC_ERR tzcCFG_CopyBBBefore(TZC_BASIC_BLOCK* source, TZC_BASIC_BLOCK* position,
                            TZC_BASIC_BLOCK** outNewBlock) {
    return copyBlock(source, placeInFrontOf(position), outNewBlock);
}

TZC_ERR tzcCFG_CopyBBInstsToEnd(TZC_BASIC_BLOCK* destination, TZC_BASIC_BLOCK* source,
                                uint32_t beforeEndJump, uint32_t stopAtJump) {
    if (!destination->last) return TZC_ERR_INVALID_ARGUMENT;
    Place place{destination->last, !(beforeEndJump && isJump(destination->last))};
    bool isPastLabels = false;
    for (const NUR_Inst* inst : instsOf(source)) {
        isPastLabels = isPastLabels || inst->opcode != NUR_OP_LABEL;
        if (!isPastLabels) continue;
        if (stopAtJump && isJump(inst)) break;
        NUR_Inst* copy;
        TZC_TRY(addCopy(functionOf(destination), inst, place, 1, &copy));
        if (place.isBehind) place.neighbour = copy;
    }
    return TZC_OK;
}

TZC_ERR tzcCFG_InsertNewBBBefore(TZC_BASIC_BLOCK* block, uint32_t opcode,
                                 TZC_BASIC_BLOCK** outNewBlock) {
    return insertBlock(block->cfg, opcode, placeInFrontOf(block), outNewBlock);
}

TZC_ERR tzcCFG_InsertNewBBAfter(TZC_BASIC_BLOCK* block, uint32_t opcode,
                                TZC_BASIC_BLOCK** outNewBlock) {
    return insertBlock(block->cfg, opcode, placeBehind(block), outNewBlock);
}
