// Unrolls loops that count and test at their bottom. One whose rounds are known becomes so many
// copies of its code. One that reads memory runs several rounds at a time while so many are sure to
// come, and a copy of it does the rest:
//
//     head:   limit = bound - rounds * step
//             to rest unless the counter passes the test with the limit
//     many:   the code, so many times
//             to many if the counter passes the test with the limit
//     rest:   a copy of the loop as it was
//
// `rest` tests at its bottom, so one more round must be sure to come when `many` runs on into it.
// That is why the limit is not bound - (rounds - 1) * step.
//
// The copies are made without the control-flow graph. So each sweep first decides about all loops
// that do not hold each other, then copies, and then has the graph and the loops made anew.
//
// What sets limits (options are in quotes):
//
//                            altogether                    several rounds at a time
//     rounds                 at most "fuf"                 "puf"
//     copies of the          at most "tof", counted over   any
//     innermost code         the loops in each other
//     new instructions       kMostAddedInsts               kLargestPartial
//     the whole shader       fits the chip                 fits the chip
//     it must not double     for long rounds and outer     for bodies that are not short
//                            loops: mayAdd()
#include "analysis/cfg.h"
#include "nur/emitter.h"
#include "nur/shader/legacy_flags.h"
#include "opt/loops/loop.h"
#include "opt/loops/rounds.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// All in instructions.
constexpr uint32_t kLargestPartial = 512;          // the copies of a loop that is unrolled partly
constexpr uint32_t kLargestPartialRelaxed = 2048;  // likewise, on a chip with more room
constexpr uint32_t kShortBody = 8;                 // its copies may more than double the shader

class Unroller {
  public:
    explicit Unroller(TZC_LOOP_OPTS* opts)
        : opts_(opts),
          function_(opts->function),
          plans_(opts->mm),
          labels_(opts->mm),
          copiedJumps_(opts->mm) {}

    TZC_ERR run();

  private:
    struct Plan {
        const TZC_LOOP_INFO* loop;
        NUR_Inst* label;  // the loop's code lies from here to the jump
        NUR_Inst* jump;
        uint32_t rounds;
    };

    TZC_ERR sweep(bool isFull);
    TZC_ERR tzcLOOP_UnrollLoop(TZC_LOOP_INFO* loop, bool isFull);
    TZC_ERR decideFull(Plan plan, uint32_t length);
    TZC_ERR decidePartial(Plan plan, uint32_t length);
    bool hasRoomForPartial(uint32_t length) const;
    bool mayUnrollNext(const TZC_LOOP_INFO* loop) const;
    TZC_ERR tzcLOOP_CopyLoopBody(const Plan& plan, NUR_Inst** inOutLast, NUR_Inst** outCompare);
    TZC_ERR unrollFully(const Plan& plan);
    TZC_ERR unrollPartly(const Plan& plan);
    void show(const char* title, NUR_Inst* first, NUR_Inst* last) const;

    TZC_LOOP_OPTS* opts_;
    NUR_Function* function_;
    uint32_t instCount_ = 0;  // of the shader, with what is planned
    Vector<Plan> plans_;
    Map<NUR_Label*, NUR_Label*> labels_;  // of one copy
    Vector<NUR_Inst*> copiedJumps_;       // likewise
};

// ---- deciding

TZC_ERR Unroller::decideFull(Plan plan, uint32_t length) {
    const TZC_LOOP_INFO* loop = plan.loop;
    const NUR_Label* head = jumpTarget(plan.jump);
    plan.rounds = countRounds(loop, opts_->options->fuf);
    // How often the unrolled loops around this one have repeated it. Without any it is 0, so that
    // `tof` sets no limit.
    const uint64_t factor = opts_->copyFactors.get(head);
    if (!plan.rounds || factor * plan.rounds > opts_->options->tof) return TZC_OK;
    const uint64_t added = uint64_t{plan.rounds - 1} * length;
    // A few rounds at a time add less, so decidePartial() may still take it.
    if (!mayAdd(loop, length, added, instCount_)) return TZC_OK;
    const bool hasRoom = added < kMostAddedInsts && added + instCount_ < opts_->instLimit;
    // A barrier keeps the rounds from overlapping, so copies save little more than the counting.
    const bool hasBarrier =
        countInsts(loop->head, NUR_Inst_IsBarrier) || countInsts(loop->end, NUR_Inst_IsBarrier);
    // Nor do several rounds at a time pay then: they are long, or do not overlap, or the shader has
    // little room left.
    if (added && (!hasRoom || (hasBarrier && !opts_->hasRelaxedLimits)))
        return opts_->notWorthCopies.set(head);
    instCount_ += static_cast<uint32_t>(added);
    return plans_.push(plan);
}

bool Unroller::hasRoomForPartial(uint32_t length) const {
    const uint32_t rounds = opts_->options->puf;
    const uint64_t added = uint64_t{rounds} * length;
    const bool isRelaxed = opts_->hasRelaxedLimits;
    if (rounds < 2 || added > (isRelaxed ? kLargestPartialRelaxed : kLargestPartial) ||
        added + instCount_ > opts_->instLimit)
        return false;
    // Only the tests become fewer. Where they count for little, the shader must not double.
    if (length > kShortBody && added > instCount_) return false;
    return isRelaxed || !(function_->shader->flags & kShaderKeepsResults);
}

TZC_ERR Unroller::decidePartial(Plan plan, uint32_t length) {
    plan.rounds = opts_->options->puf;
    if (!hasRoomForPartial(length) || opts_->notWorthCopies.contains(jumpTarget(plan.jump)) ||
        !gainsByOverlap(plan.loop) || !approachesFixedBound(plan.loop, plan.rounds))
        return TZC_OK;
    instCount_ += plan.rounds * length;
    return plans_.push(plan);
}

// Whether another sweep may unroll the loop, or copies of those that it held. It is not worth the
// analyses for an outermost loop that has grown too long and does not count to a literal.
bool Unroller::mayUnrollNext(const TZC_LOOP_INFO* loop) const {
    const NUR_Inst* jump = loop->end->last;
    if (!isConditionalJump(jump)) return !loop->children.empty();
    const NUR_Inst* label = jumpTarget(jump)->definition;
    // Where the code is laid out so, the loop is no single run of instructions to be counted.
    const bool isHeadBehindJump = label->id > jump->id;
    if (loop->parent || isHeadBehindJump || std::ranges::any_of(sourcesOf(jump), isLiteral))
        return true;
    uint32_t length = 0;
    for (const NUR_Inst* inst = label; inst != jump; inst = inst->next) length += !isIdle(inst);
    return hasRoomForPartial(length);
}

// Only plans it; sweep() makes the copies.
TZC_ERR Unroller::tzcLOOP_UnrollLoop(TZC_LOOP_INFO* loop, bool isFull) {
    showLoop(loop, kTraceUnrolling, "loop unrolling input loop:\n");
    if (instCount_ > opts_->instLimit || !isConditionalJump(loop->end->last)) return TZC_OK;
    if (isFull) {  // the other sweep follows one that has changed nothing
        TZC_TRY(tzcLOOP_BuildDefTable(loop));
        TZC_TRY(tzcLOOP_DetectIVs(loop));
        TZC_TRY(tzcLOOP_ComputeBounds(loop));
        warnOfMissedBound(loop);
    }
    // The jump back must come last in the code, since each copy runs on into the next.
    if (!loop->lowerBound.iv || tzcLOOP_GetLastBBInLayout(loop) != loop->end) return TZC_OK;
    const Plan plan = {loop, jumpTarget(loop->end->last)->definition, loop->end->last};
    uint32_t length = 0;
    for (const NUR_Inst* inst : InstRange(plan.label, plan.jump)) {
        // After a call the counter is no known constant, so the copies would compute as much as the
        // rounds.
        if (isCall(inst)) return TZC_OK;
        length += !isIdle(inst);
    }
    return isFull ? decideFull(plan, length) : decidePartial(plan, length);
}

// ---- copying

// All between the label and the jump, behind *inOutLast.
TZC_ERR Unroller::tzcLOOP_CopyLoopBody(const Plan& plan, NUR_Inst** inOutLast,
                                       NUR_Inst** outCompare) {
    labels_.clear();
    copiedJumps_.clear();
    for (NUR_Inst* inst = plan.label->next; inst != plan.jump; inst = inst->next) {
        if (isIdle(inst)) continue;
        TZC_TRY(NUR_Function_AddCopiedInstructionAfter(function_, inst, *inOutLast, 0, inOutLast));
        NUR_Inst* copy = *inOutLast;
        if (inst == plan.loop->upperBound.compare) *outCompare = copy;
        if (jumpTarget(copy)) TZC_TRY(copiedJumps_.push(copy));
        if (inst->opcode != NUR_OP_LABEL) continue;
        TZC_TRY(labels_.set(inst->dest->label, copy->dest->label));
        if (const uint32_t factor = opts_->copyFactors.get(inst->dest->label))
            TZC_TRY(opts_->copyFactors.set(copy->dest->label, factor));
    }
    for (NUR_Inst* jump : copiedJumps_) {
        if (NUR_Label* own = labels_.get(jumpTarget(jump)))
            TZC_TRY(NUR_Inst_ChangeJmpTarget(jump, own->definition));
    }
    return TZC_OK;
}

void Unroller::show(const char* title, NUR_Inst* first, NUR_Inst* last) const {
    if (!opts_->trace.has(kTraceUnrolling)) return;
    opts_->trace.show(kTraceUnrolling, title);
    for (const NUR_Inst* inst : InstRange(first, last)) opts_->trace.show(kTraceUnrolling, inst);
}

TZC_ERR Unroller::unrollFully(const Plan& plan) {
    const uint32_t outer = opts_->copyFactors.get(jumpTarget(plan.jump), /*otherwise=*/1);
    for (const TZC_LOOP_INFO* child : plan.loop->children) {
        if (child->head->first->opcode != NUR_OP_LABEL) continue;
        TZC_TRY(opts_->copyFactors.set(child->head->first->dest->label, outer * plan.rounds));
        // Bounds that this loop's counter decides may be constants in the copies.
        opts_->hasCopiedLoops |= child->lowerBound.iv && !(isLiteral(child->lowerBound.start) &&
                                                           isLiteral(child->upperBound.bound));
    }
    NUR_Inst* last = plan.jump;
    NUR_Inst* compare;
    for (uint32_t round = 1; round < plan.rounds; ++round)
        TZC_TRY(tzcLOOP_CopyLoopBody(plan, &last, &compare));
    TZC_TRY(NUR_Function_ChangeInstToNop(function_, plan.jump));
    show("full loop unrolling output:\n", plan.label, last);
    return TZC_OK;
}

TZC_ERR Unroller::unrollPartly(const Plan& plan) {
    const TZC_LOOP_UPPER_BOUND& test = plan.loop->upperBound;
    const uint32_t boundSlot = NUR_Inst_GetSourceIndex(test.compare, test.bound);
    const uint32_t typeId = scalarTypeOf(test.variable->typeId);
    NUR_Inst* last = plan.jump;
    NUR_Inst* compare = nullptr;
    const auto addJumpBack = [&] {
        TZC_TRY(NUR_Function_AddCopiedInstructionAfter(function_, plan.jump, last, 0, &last));
        if (test.compare == plan.jump) compare = last;
        return TZC_OK;
    };
    // The loop's own code is the first round of `many`. The other rounds follow.
    for (uint32_t round = 1; round < plan.rounds; ++round)
        TZC_TRY(tzcLOOP_CopyLoopBody(plan, &last, &compare));
    TZC_TRY(addJumpBack());
    NUR_Inst* manyJump = last;
    NUR_Operand* manyBound = compare->src[boundSlot];

    TZC_TRY(tzcLOOP_CopyLoopBody(plan, &last, &compare));
    TZC_TRY(addJumpBack());
    NUR_Inst* restJump = last;
    Emitter behind = Emitter::after(manyJump);
    NUR_Label* rest = behind.newLabel();
    behind.place(rest);
    TZC_TRY(behind.finish());

    Emitter code = Emitter::after(plan.label);
    NUR_Label* many = code.newLabel();
    const Value bound = Value(test.bound).x().as(typeId);
    const Value limit =
        code.sub(typeId, bound, Value::immediate(typeId, plan.rounds * test.iv->step));
    code.jumpIf(NUR_ConditionOp_Reverse(test.condition), Value(test.variable).x().as(typeId), limit,
                rest);
    // The subtraction may have wrapped round.
    code.jumpIf(static_cast<int32_t>(test.iv->step) > 0 ? NUR_COND_LT : NUR_COND_GT, bound, limit,
                rest);
    code.place(many);
    TZC_TRY(code.finish());

    limit.storeIn(manyBound);
    TZC_TRY(NUR_Inst_ChangeJmpTarget(manyJump, many->definition));
    TZC_TRY(NUR_Inst_ChangeJmpTarget(restJump, rest->definition));
    TZC_TRY(NUR_Function_ChangeInstToNop(function_, plan.jump));
    show("partial loop unrolling output:\n", plan.label, restJump);
    return TZC_OK;
}

// ---- sweeps

TZC_ERR Unroller::sweep(bool isFull) {
    plans_.clear();
    instCount_ = NUR_Shader_GetTotalInstCount(function_->shader);
    Vector<TZC_LOOP_INFO*> loops(opts_->mm);
    TZC_TRY(listInnermostFirst(opts_, loops));
    Set<const TZC_LOOP_INFO*> holdsPlan(opts_->mm);
    for (TZC_LOOP_INFO* loop : loops) {
        const uint32_t planned = plans_.size();
        if (!holdsPlan.contains(loop)) TZC_TRY(tzcLOOP_UnrollLoop(loop, isFull));
        if (holdsPlan.contains(loop) || plans_.size() > planned)
            TZC_TRY(holdsPlan.set(loop->parent));
    }
    if (!plans_.empty()) report(opts_->worker, TZC_PASS_SPOILS_CALL_GRAPH);
    for (const Plan& plan : plans_) TZC_TRY(isFull ? unrollFully(plan) : unrollPartly(plan));
    return TZC_OK;
}

TZC_ERR Unroller::run() {
    TZC_TRY(sweep(/*isFull=*/true));
    opts_->isDone = plans_.empty() ||
                    std::ranges::none_of(opts_->mgr->loops,
                                         [this](const auto* loop) { return mayUnrollNext(loop); });
    return plans_.empty() ? sweep(/*isFull=*/false) : TZC_OK;
}

}  // namespace

TZC_ERR tzc::unrollLoops(TZC_LOOP_OPTS* opts) {
    return Unroller(opts).run();
}
