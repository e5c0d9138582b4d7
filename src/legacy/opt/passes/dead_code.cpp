// Deletes what cannot be reached, jumps to the next instruction, and whatever leads to no side
// effect and no output. Instructions that mean something only side by side, a group, stay or go
// together.
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// A RET counts as a side effect, and reads the outputs, or what its function gives back. What an
// intrinsic does is known only to its library.
bool isAlwaysKept(const ztSL_INSTRUCTION& inst) {
    return hasFlag(inst, kSideEffect) || inst.opcode == ztSL_INTRINSIC;
}

// Goes back from the codes with effects, through the values that they read, to those who made them.
class Liveness {
  public:
    explicit Liveness(const ztOPTIMIZER* optimizer) : optimizer_(optimizer) {}

    ztSTATUS find() {
        const Flow& flow = optimizer_->flow;
        TZC_TRY(isCodeLive_.grow(optimizer_->codes.size()));
        TZC_TRY(isValueLive_.grow(flow.values.size()));
        for (const ztOPT_CODE* code : flow.order)
            if (keepsResults(optimizer_) || isAlwaysKept(code->instruction)) TZC_TRY(keep(code));
        while (work_.size()) {
            const Value& value = flow.values[work_.pop()];
            if (value.code) TZC_TRY(keep(value.code));
            for (uint32_t link = value.operands; link; link = flow.links[link].next)
                TZC_TRY(need(flow.links[link].value));
        }
        return ztSTATUS_OK;
    }
    bool isLive(const ztOPT_CODE* code) const { return isCodeLive_[code->id]; }

  private:
    ztSTATUS need(uint32_t value) {
        return std::exchange(isValueLive_[value], true) ? ztSTATUS_OK : work_.push(value);
    }
    // Keeps the code with its whole group.
    ztSTATUS keep(const ztOPT_CODE* code) {
        if (isLive(code)) return ztSTATUS_OK;
        while (code->joinsPrevious) code = code->prev;
        do {
            isCodeLive_[code->id] = true;
            for (const Read& read : readsOf(optimizer_, code))
                for (const uint32_t value : read.values) TZC_TRY(need(value));
            code = code->next;
        } while (code && code->joinsPrevious);
        return ztSTATUS_OK;
    }

    const ztOPTIMIZER* optimizer_;
    Scratch<bool> isCodeLive_;
    Scratch<bool> isValueLive_;
    Scratch<uint32_t> work_;
};

}  // namespace

// Also deletes the jumps that skip nothing, and says whether there were any. It goes from the end,
// so that one sweep finds the jumps that only skip such jumps.
bool ztOpt_RemoveUnreachableCode(ztOPT_FUNCTION* function) {
    bool hasRemovedJump = false;
    uint32_t nextReal = function->lastCode->id;
    for (ztOPT_CODE* code = function->lastCode->prev; code; code = code->prev) {
        const ztOPT_CODE* target = code->target;
        const bool skipsNothing = target && target->id > code->id && target->id <= nextReal;
        hasRemovedJump |= skipsNothing;
        if (skipsNothing || !code->flow.isReachable) ztOpt_DeleteCode(code);
        if (code->instruction.opcode != ztSL_NOP) nextReal = code->id;
    }
    return hasRemovedJump;
}

ztSTATUS ztOpt_RemoveDeadCode(ztOPTIMIZER* optimizer) {
    // For a debugger, the passes behind the conversion decide what may go.
    if (leavesResultsToNur(optimizer)) return ztSTATUS_OK;
    bool hasChanged = false;
    // A jump that goes frees its condition; the second round takes that.
    for (uint32_t round = 0; round < 2; ++round) {
        TZC_TRY(needReads(optimizer));
        Liveness liveness(optimizer);
        TZC_TRY(liveness.find());
        bool hasDeleted = false, hasEmptiedBlocks = false;
        for (ztOPT_CODE* code : optimizer->codes) {
            const bool isLastRet = !code->next;  // which ends each function, even unreachable
            if (liveness.isLive(code) || isLastRet || code->instruction.opcode == ztSL_NOP)
                continue;
            hasDeleted = true;
            hasEmptiedBlocks |= !code->flow.isReachable;  // such code is dead by whole blocks
            ztOpt_DeleteCode(code);
        }
        bool hasRemovedJump = false;
        for (ztOPT_FUNCTION* function : optimizer->calleesFirst)
            hasRemovedJump |= ztOpt_RemoveUnreachableCode(function);
        // The upkeep follows neither.
        if (hasRemovedJump || hasEmptiedBlocks) ztOpt_DestroyDataFlow(optimizer);
        if (hasDeleted) TZC_TRY(endUpkeep(optimizer));  // removes the NOPs, if there is a data flow
        hasChanged |= hasDeleted || hasRemovedJump;
        if (!hasRemovedJump) break;
    }
    if (!hasChanged) return ztSTATUS_OK;
    if (!optimizer->hasFlow) TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    return dumpIfAsked(optimizer, "Removed dead code from the shader");
}
