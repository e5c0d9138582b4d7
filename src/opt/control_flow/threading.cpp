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
// A *way* leads from a block over tests whose outcome it decides. It may skip them when nothing
// reads what they have written where it ends. All ways are found, and what is live is asked, in the
// graph as it was: whoever goes a new way would have come to the same place by the old one.
#include "analysis/cfg.h"
#include "analysis/dominators.h"
#include "opt/common/chains.h"
#include "opt/control_flow/tests.h"
#include "support/map.h"
#include "tzc/nur/api.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kMostSkipped = 8;  // blocks, and instructions of each
constexpr uint32_t kMostFacts = 4;
constexpr uint32_t kMostBetween = 256;  // blocks, up to where ways meet

// ---- what may be skipped

bool isSkippable(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_LABEL || inst->opcode == NUR_OP_NOP) return true;
    return opcodeInfo(inst->opcode).definesValue && hasRegNumber(inst->dest) &&
           isPrivate(inst->dest) && !inst->isKept && !mayTouchArray(inst) &&
           !readsMemory(inst->opcode) && !writesMemory(inst->opcode) && !isVision(inst) &&
           inst->opcode != NUR_OP_INTRINSIC && !looksAtNeighbours(inst->opcode);
}

// Whether a test behind the label may be decided by what happened in front of it.
bool hangsOnThePast(NUR_Inst* test, const NUR_Inst* label) {
    Place place = placeTested(test);
    const NUR_Operand* literal = nullptr;
    for (NUR_Inst* inst = test->prev; inst != label; inst = inst->prev) {
        if (!goBack(inst, place, &literal) || literal) return false;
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
            if (!isHead(label) && hangsOnThePast(inst, label)) return true;
            label = nullptr;
        } else if (label && !isSkippable(inst)) {
            label = nullptr;
        }
    }
    return false;
}

// ---- where a value is live

// Where the registers are live that are written on some way. What may be skipped writes one each.
class Liveness {
  public:
    explicit Liveness(TZC_MM* mm) : regs_(mm), lives_(mm), kills_(mm), open_(mm) {}

    TZC_ERR follow(NUR_Inst* inst) {
        const Regs written = regsWritten(inst);
        if (!written) return TZC_OK;
        if (regs_.empty())
            TZC_TRY(regs_.resize(NUR_Shader_GetVirRegCount(functionOf(inst)->shader)));
        Reg& reg = regs_[written.first];
        reg.isShared = reg.isShared || (reg.owner && reg.owner != functionOf(inst));
        reg.owner = functionOf(inst);
        return TZC_OK;
    }
    TZC_ERR find(const NUR_Shader* shader);
    bool isLive(const Regs& written, const TZC_BASIC_BLOCK* block) const {
        if (regs_[written.first].isShared) return true;
        for (const uint32_t channel : Channels(written.channels)) {
            if (lives_.contains({block->globalId, written.first * NUR_CHANNEL_COUNT + channel}))
                return true;
        }
        return false;
    }

  private:
    struct Reg {
        const NUR_Function* owner;  // where a way may skip a write of it; null for none
        const TZC_BASIC_BLOCK* block;
        uint8_t written;  // in that block
        bool isShared;    // with another function, or by two runs of one
    };
    struct Point {
        uint32_t blockId;
        uint32_t place;
    };
    struct Step {
        const TZC_BASIC_BLOCK* block;
        uint32_t place;
    };

    uint8_t& writtenIn(const TZC_BASIC_BLOCK* block, Reg& reg) const {
        if (std::exchange(reg.block, block) != block) reg.written = 0;
        return reg.written;
    }
    TZC_ERR look(const NUR_Function* function, const TZC_BASIC_BLOCK* block, NUR_Inst* inst);
    TZC_ERR enter(const TZC_BASIC_BLOCK* block, uint32_t place) {
        const Point point = {block->globalId, place};
        if (lives_.contains(point)) return TZC_OK;
        TZC_TRY(lives_.set(point));
        return open_.push({block, place});
    }

    Vector<Reg> regs_;
    Set<Point> lives_;   // at the start of the block
    Set<Point> kills_;   // written in the block, so that no earlier value gets past it
    Vector<Step> open_;  // that are live there, and whose predecessors are still to be asked
};

TZC_ERR Liveness::look(const NUR_Function* function, const TZC_BASIC_BLOCK* block, NUR_Inst* inst) {
    TZC_ERR err = TZC_OK;
    const auto isFollowed = [&](const NUR_Operand* operand) {
        const uint32_t reg = regOf(operand);
        return reg < regs_.size() && (regs_[reg].owner || mayTouchArray(inst));
    };
    forEachSource(inst, [&](NUR_Operand* source) {
        if (!isFollowed(source)) return;
        const Regs read = regsRead(inst, source);
        for (uint32_t i = read.first; i < read.first + read.count && i < regs_.size(); ++i) {
            Reg& reg = regs_[i];
            if (!reg.owner) continue;
            reg.isShared = reg.isShared || reg.owner != function;
            for (const uint32_t channel : Channels(read.channels & ~writtenIn(block, reg))) {
                if (!err) err = enter(block, i * NUR_CHANNEL_COUNT + channel);
            }
        }
    });
    if (err || !isFollowed(inst->dest)) return err;
    const Regs written = regsWritten(inst);
    if (!written || !regs_[written.first].owner || written.count > 1 ||
        NUR_Inst_IsPartialDestWrite(inst))
        return TZC_OK;
    writtenIn(block, regs_[written.first]) |= written.channels;
    for (const uint32_t channel : Channels(written.channels))
        TZC_TRY(kills_.set({block->globalId, written.first * NUR_CHANNEL_COUNT + channel}));
    return TZC_OK;
}

TZC_ERR Liveness::find(const NUR_Shader* shader) {
    lives_.clear();
    kills_.clear();
    for (Reg& reg : regs_) reg.block = nullptr;
    for (const NUR_Function* function : functionsOf(shader)) {
        if (!cfgOf(function)) continue;
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            for (NUR_Inst* inst : instsOf(block)) TZC_TRY(look(function, block, inst));
        }
    }
    while (!open_.empty()) {
        const Step step = open_.pop();
        if (step.block->flowKind == TZC_FLOW_ENTRY) {  // an earlier run may have left the value
            Reg& reg = regs_[step.place / NUR_CHANNEL_COUNT];
            reg.isShared = reg.isShared || reg.owner != shader->mainFunction;
        }
        for (const auto* before : predecessorsOf<TZC_BASIC_BLOCK>(step.block)) {
            if (!kills_.contains({before->globalId, step.place}))
                TZC_TRY(enter(before, step.place));
        }
    }
    return TZC_OK;
}

// ---- ways

struct Way {
    NUR_Inst* last;       // of the block where it begins
    bool isJump;          // `last` jumps into it; else the code runs on into it
    uint32_t firstBlock;  // in Threader::blocks_, where the skipped ones and the end follow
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
          liveness_(worker->mm),
          isHead_(worker->mm),
          blocks_(worker->mm),
          ways_(worker->mm),
          meetings_(worker->mm),
          postDominators_(worker->mm) {}

    TZC_ERR run();

  private:
    TZC_ERR findHeads();
    bool canSkip(const TZC_BASIC_BLOCK* block) const;
    Verdict outcomeOf(std::span<TZC_BASIC_BLOCK* const> way) const;
    TZC_ERR follow(TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to);
    bool isFree(std::span<TZC_BASIC_BLOCK* const> skipped, const TZC_BASIC_BLOCK* goal) const;
    TZC_ERR findMeetings();
    TZC_ERR findWays();
    TZC_ERR mayPart(std::span<TZC_BASIC_BLOCK* const> skipped, TZC_BASIC_BLOCK* goal, bool* outMay);
    TZC_ERR findGoal(Way& way);
    TZC_ERR redirect(const Way& way);

    TZC_PASS_WORKER* worker_;
    const Trace& trace_;
    uint32_t traceBits_;
    HiddenRegs hidden_;
    Liveness liveness_;
    Vector<uint8_t> isHead_;  // by global block id
    Vector<TZC_BASIC_BLOCK*> blocks_;
    Vector<Way> ways_;
    bool hasLooked_ = false;  // for meetings
    // By global block id. Empty where threads never look at each other.
    Vector<uint8_t> meetings_;
    Vector<TZC_BASIC_BLOCK*> postDominators_;
};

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

bool Threader::canSkip(const TZC_BASIC_BLOCK* block) const {
    if (!block->first || block->instCount > kMostSkipped + 1 || isHead_[block->globalId])
        return false;
    for (NUR_Inst* inst : instsOf(block)) {
        if (inst == block->last && (inst->opcode == NUR_OP_JMP || isTest(inst))) return true;
        if (!isSkippable(inst) || (inst->dest && hidden_.has(inst->dest))) return false;
    }
    return true;
}

// The one block that leads to this one; null when there are several.
const TZC_BASIC_BLOCK* onlyPredecessorOf(const TZC_BASIC_BLOCK* block) {
    const TZC_BASIC_BLOCK* only = nullptr;
    for (const auto* predecessor : predecessorsOf<TZC_BASIC_BLOCK>(block)) {
        if (std::exchange(only, predecessor)) return nullptr;
    }
    return only;
}

// What earlier tests have found out of values that were in some places. As a search goes back, the
// places follow their values.
class Facts {
  public:
    struct Fact {
        Place place;
        bool wasTrue;  // what the test asked for

        // What is in the place now, which may be the opposite of that.
        bool isTrue() const { return wasTrue != place.isNegated; }
    };

    void add(const Fact& fact) {
        if (count_ < kMostFacts) facts_[count_++] = fact;
    }
    // A fact ends where its value was made.
    void goBackOver(NUR_Inst* inst, const HiddenRegs& hidden) {
        for (uint32_t i = 0; i < count_;) {
            const NUR_Operand* literal = nullptr;
            Place& place = facts_[i].place;
            if (goBack(inst, place, &literal) && !literal && !hidden.isUnseen(place.reg))
                ++i;
            else
                facts_[i] = facts_[--count_];
        }
    }
    // Of the value that is in the place now.
    const Fact* find(const Place& place) const {
        for (const Fact& fact : std::span(facts_, count_)) {
            if (fact.place.isSameAs(place)) return &fact;
        }
        return nullptr;
    }

  private:
    Fact facts_[kMostFacts];
    uint32_t count_ = 0;
};

// Of the test at the end of the way, for whoever comes this way. The search goes back from the test
// to the start of the way, and on from there while only one block leads to the next. `asked` is
// where the value was that the test asks for, and whether the test asks for its opposite. The first
// of these that it meets gives the outcome:
//
//     a literal was written there           it is compared
//     a comparison has made the value       the jump behind that, if it compares the same, tells it
//     a test asked for the value of then    it told whether that is 0
//
// Two values that were in one place are the same. Here the second test asks for c, which was a, and
// so did the first:
//
//     MOV      c, a
//     JMPC.eq  met, a, 0
//     JMPC.eq  end, c, 0      is not taken
Verdict Threader::outcomeOf(std::span<TZC_BASIC_BLOCK* const> way) const {
    const TZC_BASIC_BLOCK* block = way.back();
    const NUR_Inst* test = block->last;
    Place asked = placeTested(test);
    if (hidden_.isUnseen(test->src[0])) return Verdict::kUnknown;
    // The outcome if what is in the place is true, or if it is false.
    const auto outcomeIfTrue = [&](bool isTrue) {
        return outcomeFor(test, isTrue != asked.isNegated);
    };
    Facts facts;
    size_t left = way.size() - 1;  // blocks of the way above this one
    uint32_t looked = 0;
    bool isTaken = false;  // the jump at the end of the block, on this way
    for (NUR_Inst* inst = block->last->prev;;) {
        for (; inst && inst->inBlock && inst->block == block; inst = inst->prev) {
            if (++looked > kMostLookedAt) return Verdict::kUnknown;
            const NUR_Operand* literal = nullptr;
            if (!goBack(inst, asked, &literal)) {
                // The value was made here. Where a comparison has made it, the jump at the end of
                // the block may compare the same, and then the way that was taken tells the result.
                // That of the last block is the test itself.
                NUR_Inst* comparison =
                    block->last->opcode == NUR_OP_JMPC ? comparisonBehind(inst, asked) : nullptr;
                if (!comparison || block == way.back()) return Verdict::kUnknown;
                const Verdict verdict =
                    outcomeLike(block->last, isTaken, comparison, asked.channel);
                return verdict == Verdict::kUnknown ? verdict
                                                    : outcomeIfTrue(verdict == Verdict::kTrue);
            }
            if (hidden_.isUnseen(asked.reg)) return Verdict::kUnknown;
            if (literal) {
                const uint32_t value = literalValues(shaderOf(worker_), literal)[asked.channel];
                return asked.isTruth ? outcomeIfTrue(value) : outcomeFor(test, value);
            }
            facts.goBackOver(inst, hidden_);
            if (const Facts::Fact* fact = facts.find(asked)) return outcomeIfTrue(fact->isTrue());
        }
        const TZC_BASIC_BLOCK* before = left ? way[--left] : onlyPredecessorOf(block);
        // One that jumps to the next block learns nothing from that.
        if (!before || !before->last ||
            (jumpTarget(before->last) &&
             tzcCFG_GetJmpTargetBB(before) == tzcCFG_GetNextBBByInstOrder(before)))
            return Verdict::kUnknown;
        inst = before->last;
        isTaken = tzcCFG_GetJmpTargetBB(before) == block;
        if (isTest(inst) && asksForTruth(inst) && (asked.isTruth || asksForTruth(test)) &&
            !hidden_.isUnseen(inst->src[0])) {
            const Facts::Fact fact = {placeTested(inst), isTaken != holdsForZero(inst)};
            if (fact.place.isSameAs(asked)) return outcomeIfTrue(fact.isTrue());
            facts.add(fact);
        }
        block = before;
    }
}

TZC_ERR Threader::follow(TZC_BASIC_BLOCK* from, TZC_BASIC_BLOCK* to) {
    const uint32_t first = blocks_.size();
    TZC_TRY(blocks_.push(from));
    bool hasTest = false;
    while (blocks_.size() - first <= kMostSkipped && canSkip(to)) {
        TZC_TRY(blocks_.push(to));
        const NUR_Inst* last = to->last;
        bool isTaken = last->opcode == NUR_OP_JMP;
        if (last->opcode == NUR_OP_JMPC) {
            const Verdict outcome = outcomeOf({blocks_.data() + first, blocks_.size() - first});
            if (outcome == Verdict::kUnknown) {
                blocks_.pop();
                break;
            }
            isTaken = outcome == Verdict::kTrue;
            hasTest = true;
        }
        to = isTaken ? tzcCFG_GetJmpTargetBB(to) : tzcCFG_GetNextBBByInstOrder(to);
        if (!to || !to->first) break;
    }
    if (!hasTest) {
        blocks_.truncate(first);
        return TZC_OK;
    }
    TZC_TRY(blocks_.push(to));
    for (uint32_t i = first + 1; i + 1 < blocks_.size(); ++i) {
        for (NUR_Inst* inst : instsOf(blocks_[i])) TZC_TRY(liveness_.follow(inst));
    }
    const bool isJump = jumpTarget(from->last) && tzcCFG_GetJmpTargetBB(from) == blocks_[first + 1];
    return ways_.push({from->last, isJump, first, blocks_.size() - first});
}

// Whether nothing behind the goal misses what was skipped, nor does a debugger.
bool Threader::isFree(std::span<TZC_BASIC_BLOCK* const> skipped,
                      const TZC_BASIC_BLOCK* goal) const {
    const uint32_t line = skipped[0]->first->sourceLocation;
    for (const TZC_BASIC_BLOCK* block : skipped) {
        for (NUR_Inst* inst : instsOf(block)) {
            const Regs written = regsWritten(inst);
            if ((written && liveness_.isLive(written, goal)) ||
                (isDebugging() && inst->sourceLocation != line))
                return false;
        }
    }
    return true;
}

// Finds the blocks in which threads must run side by side, if there are any: those of a work group
// wait for each other, and fragments compare their values.
TZC_ERR Threader::findMeetings() {
    const NUR_Shader* shader = shaderOf(worker_);
    if (!anyInst(shader, [=](const NUR_Inst* inst) { return isMeeting(shader, inst); }))
        return TZC_OK;
    TZC_TRY(meetings_.resize(worker_->callGraph->nextBlockId));
    TZC_TRY(postDominators_.resize(meetings_.size()));
    for (const NUR_Function* function : functionsOf(shader)) {
        if (!cfgOf(function)) continue;
        TZC_TRY(findImmediatePostDominators(cfgOf(function), postDominators_.begin()));
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            for (const NUR_Inst* inst : instsOf(block)) {
                if (isCall(inst) || isMeeting(shader, inst)) meetings_[block->globalId] = true;
            }
        }
    }
    return TZC_OK;
}

// Whether threads that came together to the goal over the skipped blocks need not do so any more:
// before their ways meet in any case, none of them looks at the others.
TZC_ERR Threader::mayPart(std::span<TZC_BASIC_BLOCK* const> skipped, TZC_BASIC_BLOCK* goal,
                          bool* outMay) {
    if (!std::exchange(hasLooked_, true)) TZC_TRY(findMeetings());
    *outMay = meetings_.empty();
    if (*outMay) return TZC_OK;
    const TZC_BASIC_BLOCK* end = skipped[0];  // where their ways meet
    while (end && std::ranges::find(skipped, end) != skipped.end())
        end = postDominators_[end->globalId];
    if (!end) return TZC_OK;
    Set<TZC_BASIC_BLOCK*> seen(worker_->mm);
    TZC_TRY(seen.set(goal));
    for (uint32_t i = 0; i < seen.size(); ++i) {  // it grows on the way
        TZC_BASIC_BLOCK* block = seen.begin()[i].key;
        if (block == end) continue;
        if (meetings_[block->globalId] || i == kMostBetween) return TZC_OK;
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) TZC_TRY(seen.set(next));
    }
    *outMay = true;
    return TZC_OK;
}

// The last block on the way that may come right behind its start.
TZC_ERR Threader::findGoal(Way& way) {
    const std::span<TZC_BASIC_BLOCK* const> blocks(blocks_.data() + way.firstBlock, way.blockCount);
    for (size_t end = blocks.size() - 1; end > 1 && !way.goal; --end) {
        const std::span<TZC_BASIC_BLOCK* const> skipped = blocks.subspan(1, end - 1);
        TZC_BASIC_BLOCK* goal = blocks[end];
        const bool hasTest = std::ranges::any_of(skipped, [](const TZC_BASIC_BLOCK* block) {
            return block->last->opcode == NUR_OP_JMPC;
        });
        if (!hasTest) break;  // nor does a shorter way skip any
        if (!goal || !goal->first || isHead_[goal->globalId] || !isFree(skipped, goal)) continue;
        bool isAllowed;
        TZC_TRY(mayPart(skipped, goal, &isAllowed));
        if (isAllowed) way.goal = goal->first;
    }
    return TZC_OK;
}

TZC_ERR Threader::redirect(const Way& way) {
    NUR_Inst* jump = way.last;
    if (!way.isJump) {
        TZC_TRY(NUR_Function_AddInstructionAfter(functionOf(jump), NUR_OP_JMP, NUR_TYPE_VOID, jump,
                                                 1, &jump));
    }
    trace_.show(traceBits_, "next test is decided before:\n", jump);
    TZC_TRY(NUR_Inst_ChangeJmpTarget(jump, way.goal));
    trace_.show(traceBits_, "to:\n", jump);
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
                    TZC_TRY(follow(block, next));
            }
        }
    }
    if (ways_.empty()) return TZC_OK;
    TZC_TRY(liveness_.find(shader));
    for (Way& way : ways_) TZC_TRY(findGoal(way));
    ways_.eraseIf([](const Way& way) { return !way.goal; });
    return TZC_OK;
}

TZC_ERR Threader::run() {
    NUR_Shader* shader = shaderOf(worker_);
    TZC_TRY(require(worker_, TZC_PASS_NEEDS_CFG));
    TZC_TRY(findHeads());
    TZC_TRY(findWays());
    if (ways_.empty()) return TZC_OK;
    // Few shaders come so far, and fewer have registers that must be left alone.
    TZC_TRY(hidden_.find(shader));
    if (hidden_.hasAny()) TZC_TRY(findWays());
    for (const Way& way : ways_) {
        TZC_TRY(redirect(way));
        report(worker_, TZC_PASS_SPOILS_CFG);
    }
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
