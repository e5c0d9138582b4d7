// Jump threading: a jump goes straight past the tests that are decided by the time it comes to
// them. So what a short-circuit operator, an inlined function or a flag has left as a value becomes
// control flow again:
//
//     MOV      c, a                 MOV      c, a
//     JMPC.ne  met, a, 0            JMPC.ne  then, a, 0
//     MOV      c, b                 MOV      c, b
//     LABEL    met                  JMPC.eq  else, c, 0
//     JMPC.eq  else, c, 0           LABEL    then
//
// A *way* leads from a block over tests whose outcome it decides, which outcome.cpp finds. The
// blocks that it skips have only computed values. Threader takes each way in three steps:
//
//     findWay()     follows it as far as all tests are decided
//     findGoal()    goes back on it to where nobody misses what is skipped: neither its values
//                   (skipped_values.h) nor the threads that come together there (meetings.h)
//     redirect()    lets the way lead to that goal
//
// All ways are judged in the graph as it was, and then all are taken. A thread that goes several
// new ways would have come to the same place by the old ones. Nor does it miss a value there: what
// it reads would have been live at the goal of the way that skips the write, and findGoal() would
// not have allowed that one.
#include "opt/control_flow/threading.h"

#include "analysis/cfg.h"
#include "opt/common/chains.h"
#include "opt/control_flow/meetings.h"
#include "opt/control_flow/outcome.h"
#include "opt/control_flow/skipped_values.h"
#include "tzc/nur/api.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kMostSkipped = 8;  // blocks, and instructions of each

// ---- what may be skipped

bool isSkippable(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_LABEL || inst->opcode == NUR_OP_NOP) return true;
    return opcodeInfo(inst->opcode).definesValue && hasRegNumber(inst->dest) &&
           isPrivate(inst->dest) && !inst->isKept && !mayTouchArray(inst) &&
           !readsMemory(inst->opcode) && !writesMemory(inst->opcode) && !isVision(inst) &&
           inst->opcode != NUR_OP_INTRINSIC && !looksAtNeighbours(inst->opcode);
}

// Whether what the test asks for was there at the label already. Then it may hang on the way to the
// label.
bool isMadeBefore(const NUR_Inst* label, NUR_Inst* test) {
    Place place = placeTested(test);
    for (NUR_Inst* inst = test->prev; inst != label; inst = inst->prev) {
        if (!goBack(inst, place) || place.literal) return false;
    }
    return true;
}

// A loop keeps its one head, to which code behind it jumps back.
bool isHead(const NUR_Inst* label) {
    for (const NUR_Link* link = label->dest->label->referrers; link; link = link->next) {
        if (static_cast<const NUR_Inst*>(link->reference)->id > label->id) return true;
    }
    return false;
}

// Whether ways meet in front of some test that they may decide. Needs the instructions numbered.
bool hasCandidates(const NUR_Function* function) {
    const NUR_Inst* label = nullptr;  // the last one, while nothing but what may be skipped follows
    for (NUR_Inst* inst : instsOf(function)) {
        if (inst->opcode == NUR_OP_LABEL) {
            label = inst->dest->label->referrers ? inst : nullptr;
        } else if (label && isTest(inst)) {
            if (!isHead(label) && isMadeBefore(label, inst)) return true;
            label = nullptr;
        } else if (label && !isSkippable(inst)) {
            label = nullptr;
        }
    }
    return false;
}

// ---- ways

using BlockRow = std::span<TZC_BASIC_BLOCK* const>;

struct Way {
    NUR_Inst* start;  // the last instruction of the block where it begins
    bool isJump;      // which jumps into it; else the code runs on into it
    // In Threader::blocks_: the one where it begins, those that it may skip, and where it ends.
    // That is null behind the end of the function.
    uint32_t firstBlock;
    uint32_t blockCount;
    NUR_Inst* goal = nullptr;  // where it may lead at once: the start of a block; null for nowhere
};

class Threader {
  public:
    Threader(TZC_PASS_WORKER* worker, const Trace& trace, uint32_t traceBits)
        : worker_(worker),
          trace_(trace),
          traceBits_(traceBits),
          hidden_(worker->mm),
          skippedValues_(worker->mm),
          meetings_(worker),
          isHead_(worker->mm),
          blocks_(worker->mm),
          ways_(worker->mm) {}

    TZC_ERR run();

  private:
    TZC_ERR findHeads();
    TZC_ERR findWays();
    TZC_ERR findWay(TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to);
    bool canSkip(const TZC_BASIC_BLOCK* block) const;
    Verdict isTakenAtEnd(BlockRow way) const;
    TZC_ERR findGoal(Way& way);
    bool isMissed(BlockRow skipped, const TZC_BASIC_BLOCK* goal) const;
    TZC_ERR redirect(const Way& way);

    TZC_PASS_WORKER* worker_;
    const Trace& trace_;
    uint32_t traceBits_;
    HiddenRegs hidden_;
    SkippedValues skippedValues_;
    Meetings meetings_;
    Vector<uint8_t> isHead_;  // by global block id
    Vector<TZC_BASIC_BLOCK*> blocks_;
    Vector<Way> ways_;
};

TZC_ERR Threader::run() {
    TZC_TRY(require(worker_, TZC_PASS_NEEDS_CFG));
    TZC_TRY(findHeads());
    TZC_TRY(findWays());
    if (ways_.empty()) return TZC_OK;
    // Few shaders come so far, and fewer have registers that must be left alone.
    TZC_TRY(hidden_.find(shaderOf(worker_)));
    if (hidden_.hasAny()) TZC_TRY(findWays());
    for (const Way& way : ways_) {
        TZC_TRY(redirect(way));
        report(worker_, TZC_PASS_SPOILS_CFG);
    }
    return TZC_OK;
}

// Finds the heads of all loops: the blocks to which code behind them leads back.
TZC_ERR Threader::findHeads() {
    TZC_TRY(isHead_.resize(worker_->callGraph->nextBlockId));
    for (const NUR_Function* function : functionsOf(shaderOf(worker_))) {
        if (!cfgOf(function)) continue;
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            for (const auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) {
                if (block->last && next->first && next->first->id <= block->last->id)
                    isHead_[next->globalId] = true;
            }
        }
    }
    return TZC_OK;
}

// Finds the ways that may be shortened, and where each may go.
TZC_ERR Threader::findWays() {
    const NUR_Shader* shader = shaderOf(worker_);
    ways_.clear();
    blocks_.clear();
    for (const NUR_Function* function : functionsOf(shader)) {
        if (!cfgOf(function) || !hasCandidates(function)) continue;
        for (TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            if (!block->last) continue;
            for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) {
                // What only one way leads to is for constant propagation to decide.
                if (next->first && tzcUNILST_GetNodeCount(&next->node.predecessors) > 1)
                    TZC_TRY(findWay(block, next));
            }
        }
    }
    if (ways_.empty()) return TZC_OK;
    TZC_TRY(skippedValues_.find(shader));
    for (Way& way : ways_) TZC_TRY(findGoal(way));
    ways_.eraseIf([](const Way& way) { return !way.goal; });
    return TZC_OK;
}

bool Threader::canSkip(const TZC_BASIC_BLOCK* block) const {
    if (!block->first || block->instCount > kMostSkipped + 1 || isHead_[block->globalId])
        return false;
    for (NUR_Inst* inst : instsOf(block)) {
        if (inst == block->last && (inst->opcode == NUR_OP_JMP || isTest(inst))) return true;
        if (!isSkippable(inst) || (inst->dest && hidden_.has(inst->dest))) return false;
    }
    return true;
}

// Whether the jump at the end of the way is taken. Where there is none, the code runs on.
Verdict Threader::isTakenAtEnd(BlockRow way) const {
    const uint32_t opcode = way.back()->last->opcode;
    if (opcode == NUR_OP_JMPC) return outcomeOnWay(shaderOf(worker_), hidden_, way);
    return opcode == NUR_OP_JMP ? Verdict::kTrue : Verdict::kFalse;
}

// Follows the way that begins with the step from one block to the other. It is noted if it leads
// over a test.
TZC_ERR Threader::findWay(TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to) {
    const bool isJump = jumpTarget(from->last) && tzcCFG_GetJmpTargetBB(from) == to;
    const uint32_t first = blocks_.size();
    TZC_TRY(blocks_.push(from));
    bool hasTest = false;
    while (to && blocks_.size() - first <= kMostSkipped && canSkip(to)) {
        TZC_TRY(blocks_.push(to));
        const Verdict isTaken = isTakenAtEnd({blocks_.data() + first, blocks_.size() - first});
        if (isTaken == Verdict::kUnknown) {
            blocks_.pop();
            break;
        }
        hasTest = hasTest || to->last->opcode == NUR_OP_JMPC;
        const bool jumps = isTaken == Verdict::kTrue;
        to = jumps ? tzcCFG_GetJmpTargetBB(to) : tzcCFG_GetNextBBByInstOrder(to);
    }
    if (!hasTest) {
        blocks_.truncate(first);
        return TZC_OK;
    }
    for (uint32_t i = first + 1; i < blocks_.size(); ++i) {
        for (NUR_Inst* inst : instsOf(blocks_[i])) TZC_TRY(skippedValues_.add(inst));
    }
    TZC_TRY(blocks_.push(to));
    return ways_.push({from->last, isJump, first, blocks_.size() - first});
}

// Whether somebody misses what was skipped: the code from the goal on, or a debugger.
bool Threader::isMissed(BlockRow skipped, const TZC_BASIC_BLOCK* goal) const {
    const uint32_t line = skipped[0]->first->sourceLocation;
    for (const TZC_BASIC_BLOCK* block : skipped) {
        for (NUR_Inst* inst : instsOf(block)) {
            const Regs written = regsWritten(inst);
            if ((written && skippedValues_.isLive(written, goal)) ||
                (isDebugging() && inst->sourceLocation != line))
                return true;
        }
    }
    return false;
}

// The last block on the way that may come right behind its start. A way that would skip no test is
// not worth it.
TZC_ERR Threader::findGoal(Way& way) {
    const auto hasTest = [](BlockRow blocks) {
        return std::ranges::any_of(blocks, [](const TZC_BASIC_BLOCK* block) {
            return block->last->opcode == NUR_OP_JMPC;
        });
    };
    const BlockRow skippable(blocks_.data() + way.firstBlock + 1, way.blockCount - 2);
    for (BlockRow skipped = skippable; !way.goal && hasTest(skipped);
         skipped = skipped.first(skipped.size() - 1)) {
        TZC_BASIC_BLOCK* goal = blocks_[way.firstBlock + 1 + skipped.size()];
        if (!goal || !goal->first || isHead_[goal->globalId] || isMissed(skipped, goal)) continue;
        bool isAllowed;
        TZC_TRY(meetings_.maySkip(skipped, goal, &isAllowed));
        if (isAllowed) way.goal = goal->first;
    }
    return TZC_OK;
}

TZC_ERR Threader::redirect(const Way& way) {
    NUR_Inst* jump = way.start;
    if (!way.isJump) {
        TZC_TRY(NUR_Function_AddInstructionAfter(functionOf(jump), NUR_OP_JMP, NUR_TYPE_VOID, jump,
                                                 /*keepBlock=*/1, &jump));
    }
    trace_.show(traceBits_, "next test is decided before:\n", jump);
    TZC_TRY(NUR_Inst_ChangeJmpTarget(jump, way.goal));
    trace_.show(traceBits_, "to:\n", jump);
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::threadJumps(TZC_PASS_WORKER* worker, const Trace& trace, uint32_t traceBits) {
    NUR_Shader* shader = shaderOf(worker);
    if (!anyInst(shader, isTest)) return TZC_OK;
    NUR_Shader_RenumberInstIds(shader);
    return std::ranges::any_of(functionsOf(shader), hasCandidates)
               ? Threader(worker, trace, traceBits).run()
               : TZC_OK;
}
