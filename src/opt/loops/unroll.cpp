// Unrolls loops that count and test at their bottom. One whose rounds are known becomes so many
// copies of its code. One that reads memory runs several rounds at a time while so many are sure to
// come, and a copy of it does the rest:
//
//     head:   T = bound - rounds * step;  to rest unless the counter passes the test with T
//     many:   the code, so many times;    to many if the counter passes the test with T
//     rest:   a copy of the loop as it was
//
// `rest` tests at its bottom, so one more round must be sure to come when `many` runs on into it.
// That is why T is not bound - (rounds - 1) * step.
//
// The copies are made without the control-flow graph. So each sweep first decides about all loops
// that do not hold each other, then copies, and then has the graph and the loops made anew.
//
// Three options limit this: fuf, the most rounds of a loop that is unrolled altogether; tof, how
// often loops in each other may repeat the innermost code; and puf, the rounds at a time of one
// that is unrolled partly.
#include "analysis/cfg.h"
#include "nur/constant/fold.h"
#include "nur/emitter.h"
#include "opt/loops/loop.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// All in instructions.
constexpr uint32_t kMostAddedInsts = 1024;         // by a loop that is unrolled altogether
constexpr uint32_t kLargestPartial = 512;          // the copies of one that is unrolled partly
constexpr uint32_t kLargestPartialRelaxed = 2048;  // likewise, on a chip with more room
constexpr uint32_t kMostWritesInPart = 3;          // that keep some of what a register has held
constexpr uint32_t kShortBody = 8;                 // its copies may more than double the shader
constexpr uint32_t kSmallShader = 32;              // so much may come to any shader
constexpr uint32_t kLongRound = 96;                // beyond, copies must not double the shader
constexpr uint32_t kMostInstsPerRead = 32;         // with more, the reads hardly overlap

// Among the shader's flags. NUR_ShaderFlag has no name for it: it comes from legacy shaders with
// ztSHADER_FLAG_KEEP_RESULTS (kShaderKeepsResults in the conversion).
constexpr uint32_t kShaderWithoutPartialUnrolling = 0x1000000;

// The operation that updates the counter. A subtraction is an addition, since its step is stored
// negated.
uint32_t updateOpcode(const TZC_LOOP_IV* iv) {
    return iv->update->opcode == NUR_OP_SUB ? uint32_t{NUR_OP_ADD} : iv->update->opcode;
}

// Only a uint is counted by shifts.
uint32_t nextValue(const TZC_LOOP_IV* iv, uint32_t value) {
    if (iv->typeId == NUR_TYPE_FLOAT)
        return std::bit_cast<uint32_t>(std::bit_cast<float>(value) +
                                       std::bit_cast<float>(iv->step));
    if (updateOpcode(iv) == NUR_OP_ADD) return value + iv->step;
    return updateOpcode(iv) == NUR_OP_MUL ? value * iv->step : value >> (iv->step & 31);
}

// The number of rounds, found by running the counter. 0 when there are more than `most`, or it
// cannot be known.
uint32_t countRounds(const TZC_LOOP_INFO* loop, uint32_t most) {
    const TZC_LOOP_UPPER_BOUND& test = loop->upperBound;
    const bool isCounted = test.iv->typeId != NUR_TYPE_FLOAT || updateOpcode(test.iv) == NUR_OP_ADD;
    if (!isCounted || !isLiteral(test.bound) || !isLiteral(loop->lowerBound.start)) return 0;
    uint32_t value = loop->lowerBound.start->immediate;
    for (uint32_t rounds = 1; rounds <= std::min(most, kMostAddedInsts); ++rounds) {
        value = nextValue(test.iv, value);
        const Verdict goesOn =
            evaluateCondition(test.condition, value, scalarTypeOf(test.variable->typeId),
                              test.bound->immediate, scalarTypeOf(test.bound->typeId));
        if (goesOn != Verdict::kTrue) return goesOn == Verdict::kFalse ? rounds : 0;
    }
    return 0;
}

// Does nothing, nor does anybody jump there.
bool isIdle(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_NOP ||
           (inst->opcode == NUR_OP_LABEL && !inst->dest->label->referrers);
}

template <class Predicate>
uint32_t countInsts(const TZC_BASIC_BLOCK* block, Predicate predicate) {
    uint32_t count = 0;
    for (const NUR_Inst* inst : instsOf(block)) count += predicate(inst);
    return count;
}

bool loadsOrSamples(const NUR_Inst* inst) {
    return isPlainLoad(inst->opcode) || inst->opcode == NUR_OP_LODQ ||
           (inst->opcode >= NUR_OP_TEXLD && inst->opcode <= NUR_OP_TEXLD_FETCH_MS);
}
bool readsImage(const NUR_Inst* inst) {
    return isImageAccess(inst->opcode) && !writesMemory(inst->opcode) && readsMemory(inst->opcode);
}
bool isVisionButReadOrDot(const NUR_Inst* inst) {
    constexpr uint32_t kReadsAndDots[] = {
        NUR_OP_VX_IMG_LOAD, NUR_OP_VX_IMG_LOAD_3D, NUR_OP_VX_DP16X1, NUR_OP_VX_DP8X2,
        NUR_OP_VX_DP4X4,    NUR_OP_VX_DP2X8,       NUR_OP_VX_DP32X1, NUR_OP_VX_DP16X2,
        NUR_OP_VX_DP8X4,    NUR_OP_VX_DP4X8,       NUR_OP_VX_DP2X16};
    return isVision(inst) && !std::ranges::count(kReadsAndDots, uint32_t{inst->opcode});
}

// Whether the loop reads memory often enough for the reads of several rounds to overlap. Its first
// and last block count, which every round runs; what lies between is mostly one of several ways.
bool gainsByOverlap(const TZC_LOOP_INFO* loop) {
    const TZC_BASIC_BLOCK* head = loop->head;
    uint32_t reads = countInsts(head, loadsOrSamples) + countInsts(head, readsImage);
    uint32_t insts = head->instCount;
    if (loop->end != head) {
        reads += countInsts(loop->end, loadsOrSamples);
        insts += loop->end->instCount;
    }
    const auto writesInPart = [](const NUR_Inst* inst) {
        return NUR_Inst_IsPartialDestWrite(inst) != 0;
    };
    return reads && insts / reads <= kMostInstsPerRead && !countInsts(head, isVisionButReadOrDot) &&
           countInsts(head, writesInPart) <= kMostWritesInPart;
}

// Whether the counter is an integer that moves towards a bound that does not change, by steps of
// which so many fit into a word.
bool approachesFixedBound(const TZC_LOOP_INFO* loop, uint32_t rounds) {
    const TZC_LOOP_UPPER_BOUND& test = loop->upperBound;
    if (test.iv->typeId == NUR_TYPE_FLOAT || updateOpcode(test.iv) != NUR_OP_ADD) return false;
    const bool isSmallNumber = isLiteral(test.bound) && test.bound->immediate <= INT32_MAX;
    const uint32_t typeId = scalarTypeOf(test.variable->typeId);
    if (typeId != scalarTypeOf(test.bound->typeId) && !(isSmallNumber && typeId == NUR_TYPE_UINT))
        return false;
    const int64_t distance = int64_t{rounds} * static_cast<int32_t>(test.iv->step);
    const bool rises = test.condition == NUR_COND_LT || test.condition == NUR_COND_LE;
    const bool falls = test.condition == NUR_COND_GT || test.condition == NUR_COND_GE;
    // The copies would never run where the loop is known to have no more rounds than they hold, or
    // where so many steps lead from 0 past the bound. A start below 0 is not told apart.
    if (countRounds(loop, rounds) || (rises && isSmallNumber && distance >= test.bound->immediate))
        return false;
    return ((rises && distance > 0) || (falls && distance < 0)) &&
           std::abs(distance) <= INT32_MAX && !loop->opts->hidden.isUnseen(test.bound) &&
           !tzcLOOP_CountDefs(loop, regsRead(test.compare, test.bound));
}

// Copies save a few instructions of each round. That is little of a long one, and of an outer loop,
// as the time goes into the inner ones: the shader must not double for it.
bool mayAdd(const TZC_LOOP_INFO* loop, uint32_t length, uint64_t added, uint32_t shaderLength) {
    return (loop->children.empty() && length <= kLongRound) ||
           added <= std::max(shaderLength, kSmallShader);
}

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
    return isRelaxed || !(function_->shader->flags & kShaderWithoutPartialUnrolling);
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
    const uint32_t outer = opts_->copyFactors.get(jumpTarget(plan.jump), 1);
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
    for (uint32_t round = 1; round < plan.rounds; ++round)
        TZC_TRY(tzcLOOP_CopyLoopBody(plan, &last, &compare));
    TZC_TRY(addJumpBack());
    NUR_Inst* manyJump = last;
    NUR_Operand* manyBound = compare->src[boundSlot];
    TZC_TRY(tzcLOOP_CopyLoopBody(plan, &last, &compare));
    TZC_TRY(addJumpBack());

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
    TZC_TRY(NUR_Inst_ChangeJmpTarget(last, rest->definition));
    TZC_TRY(NUR_Function_ChangeInstToNop(function_, plan.jump));
    show("partial loop unrolling output:\n", plan.label, last);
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
    TZC_TRY(sweep(true));
    opts_->isDone = plans_.empty() ||
                    std::ranges::none_of(opts_->mgr->loops,
                                         [this](const auto* loop) { return mayUnrollNext(loop); });
    return plans_.empty() ? sweep(false) : TZC_OK;
}

}  // namespace

TZC_ERR tzc::willUnrollFully(TZC_LOOP_INFO* loop, bool* outWill) {
    const TZC_LOOP_OPTS* opts = loop->opts;
    *outWill = false;
    if (!(opts->options->opts & TZC_LOOP_OPT_UNROLLING) || !isConditionalJump(loop->end->last))
        return TZC_OK;
    TZC_TRY(tzcLOOP_DetectIVs(loop));
    TZC_TRY(tzcLOOP_ComputeBounds(loop));
    const uint32_t rounds = loop->lowerBound.iv ? countRounds(loop, opts->options->fuf) : 0;
    const uint32_t length = tzcLOOP_GetInstCount(loop);
    *outWill = rounds && uint64_t{rounds} * length < kMostAddedInsts &&
               mayAdd(loop, length, uint64_t{rounds - 1} * length,
                      NUR_Shader_GetTotalInstCount(opts->function->shader));
    return TZC_OK;
}

TZC_ERR tzc::unrollLoops(TZC_LOOP_OPTS* opts) {
    return Unroller(opts).run();
}
