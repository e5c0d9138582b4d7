// Common subexpression elimination: an instruction whose result an earlier one still holds becomes
// a move from there, and its readers in the block read the earlier result. The earlier one stands
// in the same block, or in one that is always passed before.
//
//     ADD  t, a, b              ADD  t, a, b
//     ADD  u, b, a              MOV  u, t
//     MUL  x, u, 2              MUL  x, t, 2
//
// known_values.h tells how such values are found, and when they are lost.
#include "analysis/dominators.h"
#include "opt/passes.h"
#include "opt/subexpressions/expressions.h"
#include "opt/subexpressions/known_values.h"
#include "opt/subexpressions/repeated_code.h"
#include "opt/subexpressions/trace_bits.h"

using namespace tzc;

namespace {

#define TITLE "Local Common Subexpression Elimination"

// Some code that a jump back may repeat, with all that may be run in between.
struct Loop {
    const TZC_BASIC_BLOCK* head;
    uint32_t lastId;
};

struct Context {
    explicit Context(TZC_PASS_WORKER* worker)
        : shader(shaderOf(worker)),
          hw(hwConfigOf(worker)),
          options(optionsOf<TZC_LCSE_OPTIONS>(worker)),
          chains(worker),
          trace(worker),
          known(worker, chains, trace),
          repeated(worker->mm),
          uses(worker->mm),
          dominance(worker->mm),
          loops(worker->mm),
          entered(worker->mm) {}

    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    const TZC_LCSE_OPTIONS* options;
    Chains chains;
    Trace trace;
    KnownValues known;
    RepeatedCode repeated;  // in the function at hand
    uint32_t visited = 0;   // so many of its instructions
    Vector<Use> uses;
    Dominance dominance;  // of the function at hand, once somebody has asked
    bool knowsDominance = false;
    Vector<Loop> loops;    // those to come, the next one last
    Vector<Loop> entered;  // those that the walk is in, the innermost last
    bool isChanged = false;
};

// ---- finding

// Whether all that the instruction reads and writes is seen by this pass.
bool isCandidate(const Context& context, NUR_Inst* inst) {
    if (!(optionFor(inst->opcode) & context.options->opts) || !hasRegNumber(inst->dest) ||
        NUR_Inst_IsPartialDestWrite(inst)) {
        return false;
    }
    // An attribute load names its input, and reads no register of it.
    bool isSeen = true;
    forEachOperand(inst, [&](const NUR_Operand* operand) {
        const bool isAttribute = inst->opcode == NUR_OP_ATTR_LD && operand == inst->src[0];
        isSeen &= (isAttribute || !context.chains.hidden.has(operand)) && !hasRunTimeIndex(operand);
    });
    return isSeen;
}

// Whether all ways to the instruction lead through the other one, and it is near enough for its
// result to be worth a register until then. Address registers are few.
TZC_ERR isAlwaysBefore(Context& context, const NUR_Inst* above, const NUR_Inst* inst, bool* outIs) {
    constexpr int32_t kFarthest = 256;
    *outIs = isInSameBlock(above, inst);
    if (*outIs || inst->opcode == NUR_OP_MOVA || inst->id - above->id > kFarthest) return TZC_OK;
    if (!std::exchange(context.knowsDominance, true))
        TZC_TRY(context.dominance.find(cfgOf(functionOf(inst))));
    *outIs = context.dominance.holds(above->block, inst->block);
    return TZC_OK;
}

TZC_ERR tzcLCSE_FindAvailableExpression(Context& context, const NUR_Inst* inst, uint64_t hash,
                                        KnownValues::Entry** outFound) {
    *outFound = nullptr;
    KnownValues::Entry* entry = context.known.find(inst, hash);
    if (!entry) return TZC_OK;
    bool isAvailable;
    TZC_TRY(isAlwaysBefore(context, entry->inst, inst, &isAvailable));
    if (isAvailable) *outFound = entry;
    return TZC_OK;
}

// ---- replacing

// Whether a test in the loop depends on the instruction, with at most so many others in between,
// and on nothing else that the loop changes. One with a counter ends by itself.
bool isAwaited(const Chains& chains, const Loop& loop, NUR_Inst* inst, uint32_t steps) {
    const uint32_t firstId = loop.head->first->id;
    const auto isOlder = [&](uint32_t index) {
        const NUR_Inst* def = defAt(chains.du, index)->inst;
        return def == inst || !isRealInst(def) || def->id < firstId;
    };
    return chains.anyUse(inst, [&](Use use) {
        if (use.isOutput() || use.inst->id < firstId || use.inst->id > loop.lastId) return false;
        const bool isAlone =
            std::ranges::all_of(sourcesOf(use.inst), [&](const NUR_Operand* source) {
                return !hasRegNumber(source) ||
                       std::ranges::all_of(chains.defsOf(use.inst, source), isOlder);
            });
        return isAlone &&
               (isJump(use.inst) || (steps && isAwaited(chains, loop, use.inst, steps - 1)));
    });
}

// Whether a loop that begins behind `common` may be waiting for another thread to write what `inst`
// reads.
bool mayWaitFor(const Context& context, const NUR_Inst* common, NUR_Inst* inst) {
    return readsChangingMemory(inst) && !isInSameBlock(common, inst) &&
           std::ranges::any_of(context.entered, [&](const Loop& loop) {
               return common->id < loop.head->first->id &&
                      isAwaited(context.chains, loop, inst, /*steps=*/3);
           });
}

// Whether a reader of `inst` can read the result of `common` instead.
bool canForward(const Context& context, Use use, NUR_Inst* inst, NUR_Inst* common) {
    const Chains& chains = context.chains;
    return !use.isOutput() && comesBefore(inst, use.inst) && !use.operand->modifier &&
           !use.operand->rounding && !isVision(use.inst) &&
           regsRead(use.inst, use.operand).count == 1 &&
           !(use.inst->opcode == NUR_OP_LDARR && use.operand == use.inst->src[0]) &&
           chains.onlyDefOf(use.inst, use.operand) == inst &&
           !chains.writerBetween(inst, use.inst, regsWritten(common));
}

// There is no move between address registers, so a MOVA goes only when nobody reads it any more.
bool canReplace(const Context& context, NUR_Inst* common, NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_MOVA) return true;
    const Chains& chains = context.chains;
    // An index into uniforms lies in an address register of its own, B0, on chips that have it.
    if (tzcHW_HasFeature(context.hw, TZC_HW_B0_REGISTER) &&
        TZC_VEC_MovaIndexesUniform(chains, common) != TZC_VEC_MovaIndexesUniform(chains, inst)) {
        return false;
    }
    return !regsWritten(inst).overlaps(regsWritten(common)) &&
           chains.allUses(inst, [&](Use use) { return canForward(context, use, inst, common); });
}

// Lets the readers of the move read the earlier result, where they can. When its register is
// written before they run, it gets one of its own.
TZC_ERR forward(Context& context, NUR_Inst* common, NUR_Inst* move) {
    if (regsWritten(move).overlaps(regsWritten(common))) return TZC_OK;
    TZC_TRY(context.chains.collectUses(move, context.uses));
    for (const Use use : context.uses) {
        if (!use.isOutput() && comesBefore(move, use.inst) &&
            context.chains.writerBetween(move, use.inst, regsWritten(common)) &&
            context.known.isRenamable(common))
            TZC_TRY(context.known.rename(common));
        if (!canForward(context, use, move, common)) continue;
        context.trace.show(kTraceReplacement, "change the use instruction:\n", use.inst);
        forgetUsage(context.chains.du, use.inst, use.operand);
        readThrough(use.inst, use.operand, move, 0);
        TZC_TRY(context.chains.linkToDef(use.inst, use.operand, common));
        context.trace.show(kTraceReplacement, "to:\n", use.inst, "\n");
    }
    return TZC_OK;
}

TZC_ERR tzcLCSE_ReplaceWithCommon(Context& context, NUR_Inst* common, NUR_Inst* inst) {
    context.trace.show(kTraceReplacement, "To be replaced instruction:\n", inst);
    forgetUsages(context.chains.du, inst);
    becomeMove(inst, /*keptSource=*/0);
    Value(common->dest).storeIn(inst->src[0]);
    // Both have done their work in the earlier instruction.
    inst->dest->rounding = NUR_ROUND_NONE;
    inst->dest->modifier = NUR_DSTMOD_NONE;
    TZC_TRY(context.chains.linkToDef(inst, inst->src[0], common));
    context.trace.show(kTraceReplacement, "Replaced instruction:\n", inst);
    context.isChanged = true;
    return forward(context, common, inst);
}

// Whether the instruction writes once more what the register still holds, as the copies of a
// function or the rounds of a loop do that compute it from the same values.
bool writesTheSameAgain(NUR_Inst* common, NUR_Inst* inst) {
    return regsWritten(common) == regsWritten(inst) && common->dest->typeId == inst->dest->typeId &&
           !inst->isKept && mayShareAPlace(common, inst);
}

// ---- the walk
//
// It takes the instructions in the order of the code. A way from one to a later one that never
// jumps back passes only what stands between them, which the walk has seen by then. For the ways
// that do jump back, enter() looks ahead at the start of every loop.

// Replaces the instruction when its value is known, or else remembers it.
TZC_ERR visit(Context& context, NUR_Inst* inst) {
    const uint32_t number = context.visited++;
    KnownValues& known = context.known;
    if (!isCandidate(context, inst)) return known.forgetOverwritten(inst);
    uint64_t hash = hashOf(context.shader, inst);
    KnownValues::Entry* found;
    TZC_TRY(tzcLCSE_FindAvailableExpression(context, inst, hash, &found));
    if (!found || mayWaitFor(context, found->inst, inst) ||
        !canReplace(context, found->inst, inst)) {
        const uint32_t renames = known.renameCount();
        TZC_TRY(known.forgetOverwritten(inst));
        // ADD t, t, 1 now reads the old t where that has been saved.
        if (known.renameCount() != renames) hash = hashOf(context.shader, inst);
        return known.remember(inst, hash, context.repeated.isWorthSaving(number));
    }
    if (writesTheSameAgain(found->inst, inst)) {
        context.trace.show(kTraceReplacement, "Removed instruction:\n", inst);
        context.isChanged = true;
        TZC_TRY(takeOverUsages(context.chains.du, found->inst, inst));
        return context.chains.remove(inst);
    }
    if (!std::exchange(found->isTraced, true)) {
        context.trace.show(kTraceCommon, "common expression instruction:\n", found->inst);
    }
    const bool isAddress = inst->opcode == NUR_OP_MOVA;
    TZC_TRY(tzcLCSE_ReplaceWithCommon(context, found->inst, inst));
    TZC_TRY(known.forgetOverwritten(inst));
    return isAddress ? context.chains.remove(inst) : TZC_OK;
}

// Lists the blocks to which later ones jump back, each with the end of what may run until it is
// reached again. That is the last jump back to it, or the end of another loop that begins before
// that jump and goes on behind it.
TZC_ERR findLoops(Context& context, const NUR_Function* function) {
    context.loops.clear();
    context.entered.clear();
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (!block->first) continue;
        uint32_t lastId = 0;
        for (const auto* before : predecessorsOf<TZC_BASIC_BLOCK>(block)) {
            if (before->last && before->last->id >= block->first->id)
                lastId = std::max(lastId, before->last->id);
        }
        if (lastId) TZC_TRY(context.loops.push({block, lastId}));
    }
    std::ranges::reverse(context.loops);
    for (uint32_t i = 0; i < context.loops.size(); ++i) {
        uint32_t& lastId = context.loops[i].lastId;
        for (uint32_t inner = i; inner-- && context.loops[inner].head->first->id <= lastId;)
            lastId = std::max(lastId, context.loops[inner].lastId);
    }
    return TZC_OK;
}

// What was known in front of a loop holds in it unless the loop changes it.
TZC_ERR enter(Context& context, const TZC_BASIC_BLOCK* block, uint32_t& steps) {
    while (!context.entered.empty() && context.entered.back().lastId < block->first->id)
        context.entered.pop();
    if (context.loops.empty() || context.loops.back().head != block) return TZC_OK;
    const uint32_t lastId = context.loops.back().lastId;
    TZC_TRY(context.entered.push(context.loops.pop()));
    for (NUR_Inst* inst = block->first; inst && inst->id <= lastId && !context.known.isEmpty();
         inst = inst->next) {
        if (!steps) {
            context.known.forgetAll();
            return TZC_OK;
        }
        --steps;
        TZC_TRY(context.known.forgetOverwritten(inst));
    }
    return TZC_OK;
}

TZC_ERR visitAll(Context& context, const NUR_Function* function) {
    const Trace& trace = context.trace;
    trace.print(kAnyTrace, "%s\n" TITLE " starts for function %s\n%s\n", kStars,
                nameOfFunction(function), kStars);
    trace.graph(kTraceInputGraph, TITLE ": input cfg of function", function);
    // Loops in each other by the dozen would cost the square of their length.
    constexpr uint32_t kMostTimes = 8;
    uint32_t steps = kMostTimes * instCountOf(function);
    context.knowsDominance = false;
    TZC_TRY(findLoops(context, function));
    TZC_TRY(context.repeated.find(function));
    context.visited = 0;
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (!block->first) continue;
        trace.block(kTraceBlockInput, TITLE " starts for BB", block, /*isIndented=*/true);
        TZC_TRY(enter(context, block, steps));
        for (NUR_Inst* inst : instsOf(block)) TZC_TRY(visit(context, inst));
        trace.block(kTraceBlockOutput, TITLE " ends for BB", block, /*isIndented=*/true);
    }
    context.known.forgetAll();
    trace.graph(kTraceOutputGraph, TITLE ": output cfg of function", function);
    trace.print(kAnyTrace, "%s\n" TITLE " ends for function %s\n%s\n", kStars,
                nameOfFunction(function), kStars);
    return TZC_OK;
}

}  // namespace

void TZC_LCSE_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_LCSE;
}

uint32_t TZC_LCSE_NeedRun(TZC_PASS_WORKER* worker) {
    const uint32_t opts = optionsOf<TZC_LCSE_OPTIONS>(worker)->opts;
    uint32_t candidates = 0;
    return Trace(worker).isWatched() || anyInst(shaderOf(worker), [&](const NUR_Inst* inst) {
               return optionFor(inst->opcode) & opts && ++candidates > 1;
           });
}

TZC_ERR TZC_LCSE_Perform(TZC_PASS_WORKER* worker) {
    Context context(worker);
    const NUR_Shader* shader = context.shader;
    const TZC_LCSE_OPTIONS* options = context.options;
    if (optionsLeaveOut(shader->id, options->bs, options->as)) {
        context.trace.print(kAnyTrace, TITLE " skips shader(%d)\n", shader->id);
        return TZC_OK;
    }
    context.trace.print(kAnyTrace, TITLE " starts for shader(%d)\n", shader->id);
    TZC_TRY(context.chains.open());
    TZC_TRY(context.known.open());
    uint32_t number = 0;
    for (const NUR_Function* function : functionsOf(shader)) {
        if (optionsLeaveOut(number, options->bf, options->af)) {
            context.trace.print(kAnyTrace, TITLE " skips function(%d)\n", number);
        } else if (firstInst(function)) {
            TZC_TRY(visitAll(context, function));
        }
        ++number;
    }
    if (context.isChanged || context.known.renameCount()) context.chains.close();
    context.trace.print(kAnyTrace, TITLE " ends for shader(%d)\n", shader->id);
    context.trace.dump(0, "LCSE End");
    return TZC_OK;
}
