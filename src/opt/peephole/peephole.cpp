// The peephole optimiser runs a list of small steps over each block. The three that concern one
// instruction's own surroundings stand here; the others have files of their own.
#include "opt/peephole/peephole.h"

#include <atomic>

#include "analysis/cfg.h"
#include "config/chip.h"
#include "opt/passes.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Numbers the functions of all compiles, for the option that leaves some of them out.
std::atomic<uint32_t> functionCounter;

// ---- conditions that are known

void TZC_PH_DeleteSourceUsages(const TZC_PH_CONTEXT& context, NUR_Inst* inst, uint32_t count) {
    for (NUR_Operand* source : sourcesOf(inst).first(count))
        forgetUsage(context.chains.du, inst, source);
}

// A CMOV or jump whose condition compares constants becomes a MOV or JMP, or goes.
TZC_ERR removeKnownCondition(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    const bool isMove = inst->opcode == NUR_OP_CMOV;
    if ((!isMove && !isConditionalJump(inst)) || !NUR_Inst_CanEvaluateCondition(inst))
        return TZC_OK;
    LaneValues outcomes;
    bool holds = NUR_Inst_EvaluateCondition(inst, outcomes.data());
    if (isMove) {
        if (!hasPlainType(inst->dest) || !areAllEqual(outcomes, inst->dest->swizzle)) return TZC_OK;
        holds = outcomes[firstChannel(inst->dest->swizzle)];
    }
    context.trace.show(kTraceConditions, "\nInstruction\n", inst);
    if (!holds) {
        TZC_TRY(context.chains.makeNop(inst));
    } else {
        TZC_PH_DeleteSourceUsages(context, inst, isMove ? 2 : inst->srcCount);
        // A CMOV moves its source 2.
        isMove ? becomeMove(inst, /*keptSource=*/2) : becomeJump(inst);
    }
    context.trace.show(kTraceConditions, "==>change to\n", inst);
    context.chains.spoilGraph();  // a MOV ends earlier values, which the CMOV let through
    return TZC_OK;
}

// ---- definitions next to their only reader, which spares a register and lets later passes join
// them

// The instruction that alone computes what the source reads, and does so for nobody else.
NUR_Inst* privateDefOf(const Chains& chains, NUR_Inst* inst, NUR_Operand* source) {
    NUR_Inst* def = hasRegNumber(source) ? chains.onlyDefOf(inst, source) : nullptr;
    return def && chains.isOnlyReader(inst, def) ? def : nullptr;
}

TZC_ERR TZC_PH_MoveDefCloseToUse(TZC_PH_CONTEXT& context, NUR_Inst* user, NUR_Inst* def) {
    Chains& chains = context.chains;
    context.trace.show(kTraceMovedDefs, "\nInstruction:", user);
    if (def->next == user || !comesBefore(def, user) || !mayShareAPlace(def, user) ||
        readsMemory(def->opcode) || writesMemory(def->opcode) ||
        chains.hidden.has(regsWritten(def))) {
        return TZC_OK;
    }
    const NUR_Inst* obstacle = chains.writerBetween(def, user, regsWritten(def));
    forEachSource(def, [&](NUR_Operand* source) {
        if (!obstacle) obstacle = chains.changerBetween(def, user, def, source);
    });
    if (obstacle) {
        context.trace.show(kTraceMovedDefs, "prevented by another def instruction:\n", obstacle);
        return TZC_OK;
    }
    context.trace.show(kTraceMovedDefs, "Move \n", def, "close to \n", user);
    return chains.moveBefore(user, def);
}

// Brings an atomic its address, and a reader of an array element the load of that and its index.
TZC_ERR moveDefsCloser(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    const Chains& chains = context.chains;
    if (context.options.opts & TZC_PH_OPT_MOVE_ATOMIC_DEFS && isAtomic(inst->opcode)) {
        if (NUR_Inst* address = privateDefOf(chains, inst, inst->src[0]))
            TZC_TRY(TZC_PH_MoveDefCloseToUse(context, inst, address));
    }
    if (!(context.options.opts & TZC_PH_OPT_MOVE_LDARR_DEFS) || !chains.du->hasArrayLoads)
        return TZC_OK;
    for (NUR_Operand* source : sourcesOf(inst)) {
        const NUR_Inst* def = hasRegNumber(source) ? chains.onlyDefOf(inst, source) : nullptr;
        NUR_Inst* load =
            def && def->opcode == NUR_OP_LDARR ? privateDefOf(chains, inst, source) : nullptr;
        if (!load) continue;
        // Only one can stand right in front of the reader, so the first is enough.
        TZC_TRY(TZC_PH_MoveDefCloseToUse(context, inst, load));
        NUR_Inst* index = privateDefOf(chains, load, load->src[1]);
        return index ? TZC_PH_MoveDefCloseToUse(context, load, index) : TZC_OK;
    }
    return TZC_OK;
}

// ---- moves that change nothing

// Whether the earlier move has written the same there, and nothing has changed since.
bool repeats(const TZC_PH_CONTEXT& context, NUR_Inst* move, NUR_Inst* earlier) {
    const Chains& chains = context.chains;
    const NUR_Operand* a = earlier->dest;
    const NUR_Operand* b = move->dest;
    return a->swizzle == b->swizzle && a->typeId == b->typeId && a->modifier == b->modifier &&
           a->rounding == b->rounding && !move->isKept && !chains.hidden.has(b) &&
           NUR_Operand_Identical(earlier->src[0], move->src[0], context.shader) &&
           !regsRead(earlier, earlier->src[0]).overlaps(regsWritten(earlier)) &&
           !chains.writerBetween(earlier, move, regsWritten(move)) &&
           !chains.changerBetween(earlier, move, move, move->src[0]);
}

TZC_ERR removeRepeatedMove(TZC_PH_CONTEXT& context, NUR_Inst* move) {
    if (move->opcode != NUR_OP_MOV || !hasRegNumber(move->dest)) return TZC_OK;
    NUR_Inst* earlier = context.lastMoves.get(regOf(move->dest));
    if (!earlier || !repeats(context, move, earlier))
        return context.lastMoves.set(regOf(move->dest), move);
    TZC_TRY(takeOverUsages(context.chains.du, earlier, move));
    return context.chains.makeNop(move);
}

// ---- the steps, in their order

struct Step {
    uint32_t opts;  // the option bits of which one must be set
    TZC_ERR (*visit)(TZC_PH_CONTEXT& context, NUR_Inst* inst);
    uint32_t traceBits;
    const char* name;
    const char* end = "ended";
};

constexpr Step kSteps[] = {
    // Negation, absolute value and saturation become modifiers of operands.
    {TZC_PH_OPT_MODIFIERS, generateModifier, kTraceModifiers, "Modifier generation"},
    // Loads from uniform arrays add a small number to their index themselves.
    {TZC_PH_OPT_LSHIFT_LS, readBehindIndex},
    // Loads from a member of several elements share the address of that member in the first.
    {TZC_PH_OPT_LSHIFT_LS, addDistanceToBase},
    // A product that is only added to, and a root that is only inverted.
    {TZC_PH_OPT_MAD, mergeIntoMad, kTraceMad, "MAD"},
    {TZC_PH_OPT_RSQ, mergeIntoRsq, kTraceRsq, "RSQ"},
    // Loads and stores shift their offset themselves.
    {TZC_PH_OPT_LSHIFT_LS, TZC_PH_MergeLshiftIntoLS, kTraceShifts, "LSHIFT_LS"},
    // The same scaling of several channels of a value becomes one instruction.
    {TZC_PH_OPT_VECTORIZE, TZC_PH_Vectorize, kTracePhVectors, "peephole vectorization"},
    {TZC_PH_OPT_CONSTANT_CONDITIONS, removeKnownCondition, kTraceConditions,
     "peephole remove unused checking", "end"},
    {TZC_PH_OPT_MOVE_ATOMIC_DEFS | TZC_PH_OPT_MOVE_LDARR_DEFS, moveDefsCloser, kTraceMovedDefs,
     "peephole MOV DEF OPT"},
    // Loads and stores add their offset themselves.
    {TZC_PH_OPT_ADD_LS, TZC_PH_FoldAddIntoAddress},
    {TZC_PH_OPT_REPEATED_MOVS, removeRepeatedMove},
};

TZC_ERR TZC_PH_PerformOnBB(TZC_PH_CONTEXT& context, const TZC_BASIC_BLOCK* block) {
    const Trace& trace = context.trace;
    // What the steps have noted of the block before.
    context.scalings.known.clear();
    context.scalings.lastMova = nullptr;
    context.lastMoves.clear();
    context.members.inBlock.clear();
    // What comes before the last jump back may be repeated: addDistanceToBase() asks.
    if (block->first->opcode == NUR_OP_LABEL) {
        for (const NUR_Link* link = block->first->dest->label->referrers; link; link = link->next)
            context.members.loopEnd = std::max(context.members.loopEnd,
                                               static_cast<const NUR_Inst*>(link->reference)->id);
    }
    trace.block(kTracePhBlockInput, "Peephole Start for BB", block);
    for (const Step& step : kSteps) {
        if (!(context.options.opts & step.opts)) continue;
        if (trace.has(step.traceBits))
            trace.print(step.traceBits, "%s\n%s started\n%s\n", kHashes, step.name, kHashes);
        for (NUR_Inst* inst : instsOf(block)) TZC_TRY(step.visit(context, inst));
        if (trace.has(step.traceBits))
            trace.print(step.traceBits, "%s\n%s %s\n%s\n", kHashes, step.name, step.end, kHashes);
    }
    trace.block(kTracePhBlockOutput, "Peephole End for BB", block);
    return TZC_OK;
}

TZC_ERR performOnFunction(TZC_PH_CONTEXT& context, NUR_Function* function) {
    const Trace& trace = context.trace;
    const uint32_t number = functionCounter.fetch_add(1, std::memory_order_relaxed);
    if (optionsLeaveOut(number, context.options.bf, context.options.af)) {
        trace.print(kAnyTrace, "Peephole skips function(%d)\n", number);
        return TZC_OK;
    }
    const char* name = nameOfFunction(function);
    context.shader->currentFunction = function;
    trace.print(kAnyTrace, "%s\nPeephole starts for function %s(%d)\n%s\n", kStars, name, number,
                kStars);
    trace.graph(kTracePhInputGraph, "Peephole: input cfg of function", function);
    context.members.loopEnd = 0;
    context.members.atStart.clear();
    const bool isTreated = instCountOf(function) > 1;
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (!isTreated || !block->first) continue;
        if (optionsLeaveOut(block->node.id, context.options.bb, context.options.ab)) {
            trace.print(kAnyTrace, "Peephole skips basci block(%d)\n", block->node.id);
            continue;
        }
        // The last instruction of a known expression becomes one that computes all of it: DP3 does
        // a.x + a.y + a.z, and one MAD does a * 2 * 3 + b.
        for (NUR_Inst* inst : instsOf(block)) TZC_TRY(TZC_PH_MatchTree(context, inst));
        TZC_TRY(TZC_PH_PerformOnBB(context, block));
    }
    trace.print(kTracePhOutputGraph, "%s\nPeephole: output cfg of function %s: %s\n%s\n", kStars,
                name, isTreated ? "scheduled" : "not scheduled", kStars);
    trace.show(kTracePhOutputGraph, cfgOf(function));
    trace.print(kAnyTrace, "%s\nPeephole ends for function %s(%d)\n%s\n", kStars, name, number,
                kStars);
    return TZC_OK;
}

uint32_t stepsFor(const TZC_PH_CONTEXT& context) {
    uint32_t opts = context.options.opts;
    // What was a legacy shader gets this step only when the option asks for it.
    if (context.shader->clientKind == NUR_CLIENT_VK) opts |= TZC_PH_OPT_ADD_LS;
    // The legacy generator has no form for a shifted offset.
    if (!tzcHW_HasFeature(context.hw, TZC_HW_EXTENDED_INSTS) || !usesFullLinker(context.hw))
        opts &= ~TZC_PH_OPT_LSHIFT_LS;
    // The work group's memory must fit that of the chip.
    const uint32_t localSize = NUR_Shader_GetLocalMemorySize(context.shader);
    if (!localSize || localSize > context.hw->caps.localMemorySize)
        opts &= ~TZC_PH_OPT_LOCAL_MEMORY;
    return opts;
}

}  // namespace

void TZC_PH_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_PH;
}

uint32_t TZC_PH_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_PH_Perform(TZC_PASS_WORKER* worker) {
    TZC_PH_CONTEXT context(worker);
    const uint32_t id = context.shader->id;
    if (optionsLeaveOut(id, context.options.bs, context.options.as)) {
        context.trace.print(kAnyTrace, "Peephole skips shader(%d)\n", id);
        return TZC_OK;
    }
    context.trace.print(kAnyTrace, "Peephole starts for shader(%d)\n", id);
    context.trace.dump(0, "Before Peephole.");
    context.options.opts = stepsFor(context);
    TZC_TRY(context.chains.open());
    if (context.options.opts & TZC_PH_OPT_LOCAL_MEMORY) TZC_TRY(useLocalMemory(worker));
    for (NUR_Function* function : functionsOf(context.shader))
        TZC_TRY(performOnFunction(context, function));
    context.chains.close();
    context.trace.print(kAnyTrace, "Peephole ends for shader(%d)\n", id);
    context.trace.dump(0, "After Peephole.");
    return TZC_OK;
}
