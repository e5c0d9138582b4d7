// Removes what no result of the shader depends on, channel by channel:
//
//     MUL  t.xy, a.xy, b.xy             MUL  t.x, a.x, b.x
//     MOV  color.x, t.x                 MOV  color.x, t.x
//
//     mark()            What has an effect beyond its registers is live, and so is what reaches an
//                       output. Then liveness flows back along the def-use chains. In the
//                       aggressive mode a jump is live only when it decides whether a live
//                       instruction runs (deciders.h).
//     sweepJumps()      Dead jumps go straight to the next place where something is live.
//     sweep()           All else loses its dead channels, or goes.
#include "analysis/cfg.h"
#include "analysis/def_use/joints.h"
#include "analysis/def_use/readers.h"
#include "analysis/dominators.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/chains.h"
#include "opt/common/trace.h"
#include "opt/dead_code/deciders.h"
#include "opt/passes.h"
#include "support/dumper.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// The mask of an instruction has a bit for each live channel, and one more while the instruction
// waits in the work list.
constexpr uint8_t kAllLive = NUR_ENABLE_XYZW;
constexpr uint8_t kListed = 0x10;

enum : uint32_t {
    kTraceInput = 0x1,
    kTraceMarked = 0x2,
    kTraceOutput = 0x4,
    kTraceAnalysis = 0x8,
    kTraceDeletion = 0x10,
    kTraceAddition = 0x20,
    kTraceGraphs = 0x40,
};

struct Context {
    explicit Context(TZC_PASS_WORKER* worker)
        : mm(worker->mm),
          shader(shaderOf(worker)),
          chains(worker),
          trace(worker),
          liveMasks(worker->mm),
          deciders(worker->mm),
          workList(worker->mm) {}

    // The chains to keep up; null when the control-flow graph is spoiled, since they then go with
    // it.
    TZC_DU_INFO* keptChains() const { return chains.isGraphSpoiled() ? nullptr : chains.du; }

    TZC_MM* mm;
    NUR_Shader* shader;
    Chains chains;
    Trace trace;
    Vector<uint8_t> liveMasks;  // by instruction id
    Deciders deciders;
    Vector<NUR_Inst*> workList;  // those that have become live
    uint32_t deletedChannels = 0;
};

void tzcDCE_DumpInst(const Context& context, uint32_t bits, const char* title,
                     const NUR_Inst* inst) {
    if (!context.trace.has(bits)) return;
    if (title) context.trace.show(bits, title);
    context.trace.show(bits, inst);
    tzcDumper_PrintStrSafe(context.trace.dumper(), "\t{");
    (void)NUR_Enable_Dump(context.trace.dumper(), context.liveMasks[inst->id] & kAllLive);
    context.trace.show(bits, "}");
}

// How many leading lanes of a source an instruction reads that does not work channel by channel.
uint32_t tzcDCE_GetReadChannelCount(const NUR_Inst* inst, const NUR_Operand* source) {
    return static_cast<uint32_t>(std::bit_width(lanesOf(inst, source)));
}

// Whether just those lanes of the source are needed whose channels are written.
bool followsDest(const NUR_Inst* inst, const NUR_Operand* source) {
    return isComponentwise(inst) && !(source->flags & NUR_OPNDFLAG_FULL_READ);
}

// The channels of the source's register that the live ones of the result come from.
uint32_t neededChannels(const NUR_Inst* inst, const NUR_Operand* source, uint32_t liveMask) {
    if (!liveMask) return 0;
    const uint32_t lanes = followsDest(inst, source)
                               ? liveMask & inst->dest->swizzle
                               : (1u << tzcDCE_GetReadChannelCount(inst, source)) - 1;
    return NUR_Swizzle_GetUsedChannels(lanes, source->swizzle);
}

// Whether the instruction must keep all of its channels: what it writes to one depends on which
// others it writes. The steps of a normalisation stay whole as well.
bool isAllOrNothing(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    return opcode == NUR_OP_NORM || opcode == NUR_OP_NORM_MUL ||
           (opcode >= NUR_OP_NORM_DP2 && opcode <= NUR_OP_NORM_DP4) || nurOpcodeIsComplex(opcode) ||
           isVision(inst) || readsMemory(opcode) || inst->isPacked ||
           typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_PACKED;
}

// ---- marking

TZC_ERR tzcDCE_AddToWorkList(Context& context, NUR_Inst* inst) {
    tzcDCE_DumpInst(context, kTraceAddition, "Adding:", inst);
    uint8_t& mask = context.liveMasks[inst->id];
    if (mask & kListed) return TZC_OK;
    mask |= kListed;
    return context.workList.push(inst);
}

TZC_ERR markChannels(Context& context, NUR_Inst* inst, uint32_t channels) {
    uint8_t& mask = context.liveMasks[inst->id];
    if (!(channels & ~mask)) return TZC_OK;
    const bool isFirst = !(mask & kAllLive);
    mask |= isFirst && hasRegNumber(inst->dest) && isAllOrNothing(inst) ? kAllLive : channels;
    return tzcDCE_AddToWorkList(context, inst);
}

TZC_ERR tzcDCE_MarkCritical(Context& context, NUR_Inst* inst) {
    return markChannels(context, inst, kAllLive);
}

// The channels of a write of an output that somebody outside gets.
uint32_t channelsThatLeave(const Context& context, NUR_Inst* inst) {
    const NUR_Symbol* variable = underlyingSymbol(inst->dest);
    // VECTORIZED_OUT: another output has taken its place.
    if (variable->flags & (NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_VECTORIZED_OUT)) return 0;
    const NUR_Type* type = typeInsideArrays(context.shader, variable->typeId);
    const uint32_t declared =
        type && isBuiltinType(type->typeId) ? NUR_TypeId_Conv2Enable(type->typeId) : kAllLive;

    const TZC_DU_INFO* du = context.chains.du;
    const Regs regs = regsWritten(inst);
    uint32_t leaving = 0;
    for (uint32_t reg = regs.first; reg != regs.first + regs.count; ++reg) {
        for (const uint32_t channel : Channels(regs.channels & declared & ~leaving)) {
            const uint32_t def = findDef(du, inst, reg, channel);
            if (def == NUR_NONE) continue;
            for (const TZC_DU_USAGE* usage : usagesOf(du, defAt(du, def))) {
                if (isOutputUsage(usage)) leaving |= 1u << channel;
            }
        }
    }
    return leaving;
}

// Marks what is live whoever reads it.
TZC_ERR markInst(Context& context, NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (opcode == NUR_OP_NOP || opcode == NUR_OP_LABEL) return TZC_OK;
    if (isJump(inst) && context.deciders.mayJumpsBeDead(inst->block)) return TZC_OK;
    // A function of the library that is yet to be linked may do anything. A vision instruction
    // writes a range of packed components, of which no account is kept here. A volatile read may be
    // all that a loop waits with.
    const bool isPure = hasRegNumber(inst->dest) && !writesMemory(opcode) && !readsVolatile(inst) &&
                        !isVision(inst) && opcode != NUR_OP_INTRINSIC &&
                        (opcodeInfo(opcode).definesValue || opcode == NUR_OP_STARR) &&
                        opcode != NUR_OP_EMIT && opcode != NUR_OP_RESTART &&
                        (!inst->isKept || isJoint(inst));
    if (!isPure || context.chains.hidden.has(regsWritten(inst)))
        return tzcDCE_MarkCritical(context, inst);
    return namesOutput(inst->dest) ? markChannels(context, inst, channelsThatLeave(context, inst))
                                   : TZC_OK;
}

TZC_ERR traceGraph(const Trace& trace, TZC_CFG* cfg) {
    TZC_TRY(tzcDOM_BuildPostDomTree(cfg));
    TZC_TRY(tzcDOM_BuildPostDomFrontier(cfg));
    trace.show(kTraceGraphs, cfg);
    return TZC_OK;
}

// Finds out which jumps may be dead.
TZC_ERR findDeciders(Context& context, const NUR_Function* function) {
    TZC_CFG* cfg = cfgOf(function);
    const bool hasJumps = std::ranges::any_of(blocksOf(cfg), [](const TZC_BASIC_BLOCK* block) {
        return block->last && isJump(block->last);
    });
    if (!hasJumps) return TZC_OK;
    if (context.trace.has(kTraceGraphs)) TZC_TRY(traceGraph(context.trace, cfg));
    return context.deciders.find(cfg);
}

// ---- propagation

TZC_ERR markSource(Context& context, NUR_Inst* inst, const NUR_Operand* source) {
    const uint32_t needed = neededChannels(inst, source, context.liveMasks[inst->id] & kAllLive);
    for (const uint32_t index : context.chains.defsOf(inst, source)) {
        const TZC_DU_DEF* def = defAt(context.chains.du, index);
        if (isRealInst(def->inst))
            TZC_TRY(markChannels(context, def->inst, needed & 1u << def->channel));
    }
    return TZC_OK;
}

// What an instruction on the list depends on is live too: the jumps that decide whether its block
// runs, and whatever has written its sources.
TZC_ERR propagate(Context& context) {
    for (uint32_t i = 0; i < context.workList.size(); ++i) {
        NUR_Inst* inst = context.workList[i];
        context.liveMasks[inst->id] &= kAllLive;
        TZC_TRY(context.deciders.markLive(
            inst->block, [&](NUR_Inst* jump) { return tzcDCE_MarkCritical(context, jump); }));
        tzcDCE_DumpInst(context, kTraceAnalysis, "Analysis:", inst);
        TZC_ERR err = TZC_OK;
        forEachSource(inst, [&](const NUR_Operand* source) {
            if (!err && hasRegNumber(source)) err = markSource(context, inst, source);
        });
        TZC_TRY(err);
    }
    return TZC_OK;
}

// A loop that has no effect may still be waiting, for another thread to write what its test depends
// on:
//
//     again:  LOAD     t, flag, 0             again:  LOAD     t, flag, 0
//             JMPC.eq  again, t, 0                    JMPC.eq  on, t, 0
//                                                     MOV      isDone, 1
//                                             on:     JMPC.eq  again, isDone, 0
TZC_ERR markWaitingLoops(Context& context) {
    const auto isDeadTest = [&](const NUR_Inst* inst) {
        return isJump(inst) && !context.liveMasks[inst->id] &&
               context.deciders.isLoopTest(inst->block);
    };
    if (!anyInst(context.shader, isDeadTest)) return TZC_OK;

    // Goes from the loads to all that depends on them.
    Vector<bool> isReached(context.mm), isDecided(context.mm);
    Vector<NUR_Inst*> reached(context.mm);
    TZC_TRY(isReached.resize(NUR_Shader_GetTotalInstCount(context.shader)));
    TZC_TRY(isDecided.resize(context.deciders.blockCount()));
    const auto reach = [&](NUR_Inst* inst) {
        return std::exchange(isReached[inst->id], true) ? TZC_OK : reached.push(inst);
    };
    const auto reachBlock = [&](const TZC_BASIC_BLOCK* block, const TZC_BASIC_BLOCK*) -> TZC_ERR {
        if (std::exchange(isDecided[block->globalId], true)) return TZC_OK;
        for (NUR_Inst* inst : instsOf(block)) TZC_TRY(reach(inst));
        return TZC_OK;
    };
    for (NUR_Inst* inst : AllInsts(context.shader)) {
        if (readsChangingMemory(inst) && context.deciders.isRepeated(inst->block))
            TZC_TRY(reach(inst));
    }
    context.workList.clear();
    for (uint32_t i = 0; i < reached.size(); ++i) {
        NUR_Inst* inst = reached[i];
        if (isJump(inst) && !context.liveMasks[inst->id]) {
            if (context.deciders.isLoopTest(inst->block))
                TZC_TRY(tzcDCE_MarkCritical(context, inst));
            TZC_TRY(context.deciders.forEachDecided(inst->block, reachBlock));
        }
        if (!hasRegNumber(inst->dest)) continue;
        TZC_TRY(forEachUsageOfResult(context.chains.du, inst, [&](TZC_DU_USAGE* usage) {
            return isRealInst(usage->inst) ? reach(usage->inst) : TZC_OK;
        }));
    }
    return propagate(context);
}

// ---- the sweep

// The label at the end of the function, which is made if there is none.
TZC_ERR endLabelOf(NUR_Function* function, NUR_Inst** outLabel) {
    if (lastInst(function)->opcode != NUR_OP_LABEL) {
        Emitter code = Emitter::after(lastInst(function));
        code.place(code.newLabel());
        TZC_TRY(code.finish());
    }
    *outLabel = lastInst(function);
    return TZC_OK;
}

TZC_ERR redirectDeadJump(Context& context, NUR_Inst* jump) {
    TZC_BASIC_BLOCK* goal = context.deciders.goalOf(jump->block);
    if (jump->opcode == NUR_OP_JMP && goal == NUR_Inst_GetBranchTargetBB(jump)) return TZC_OK;
    NUR_Function* function = functionOf(jump);
    NUR_Inst* target = goal->first;  // none in the exit: it lies behind all code
    if (!target && jump == lastInst(function)) {
        context.chains.spoilGraph();
        return NUR_Function_DeleteInstruction(function, jump);
    }
    if (!target) TZC_TRY(endLabelOf(function, &target));
    if (jump->opcode == NUR_OP_JMP && target == NUR_Inst_GetBranchTargetInst(jump)) return TZC_OK;
    context.chains.spoilGraph();
    becomeJump(jump);
    return NUR_Inst_ChangeJmpTarget(jump, target);
}

// Unlinks the source from the channels that only lanes outside `liveMask` read.
void tzcDCE_DropSourceUsages(const Context& context, NUR_Inst* inst, NUR_Operand* source,
                             uint32_t liveMask) {
    if (context.keptChains())
        context.chains.dropChannels(inst, source, ~neededChannels(inst, source, liveMask));
}

// Leaves the instruction only its live channels. The sources' other lanes repeat a live one, so
// that they name no channel that is not needed.
void narrow(const Context& context, NUR_Inst* inst, uint32_t liveMask) {
    const Regs regs = regsWritten(inst);
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (source->kind == NUR_OPND_TEXLD || !followsDest(inst, source)) continue;
        tzcDCE_DropSourceUsages(context, inst, source, liveMask);
        if (source->kind == NUR_OPND_IMMEDIATE) continue;
        source->swizzle = NUR_Swizzle_FillDisabledFromPrevious(liveMask, source->swizzle);
    }
    if (context.keptChains()) {
        tzcDU_DeleteDef(context.chains.du, inst, regs.first, regs.count, regs.channels & ~liveMask,
                        kBothHalves, nullptr);
    }
    inst->dest->swizzle = liveMask;
}

TZC_ERR tzcDCE_RemoveIfDead(Context& context, NUR_Inst* inst) {
    if (context.liveMasks[inst->id]) return TZC_OK;
    tzcDCE_DumpInst(context, kTraceDeletion, "Deleting:", inst);
    uint32_t isEmptied = 0;
    TZC_TRY(deleteInst(context.keptChains(), inst, &isEmptied));
    if (isEmptied) context.chains.noteEmptiedBlock();
    return TZC_OK;
}

// Jumps come first: when one of them changes, the chains need no upkeep.
TZC_ERR sweepJumps(Context& context, const NUR_Function* function) {
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        NUR_Inst* jump = block->last;
        // endLabelOf() may have put a label behind it.
        while (jump && jump->opcode == NUR_OP_LABEL && jump != block->first) jump = jump->prev;
        if (jump && isJump(jump) && !context.liveMasks[jump->id])
            TZC_TRY(redirectDeadJump(context, jump));
    }
    return TZC_OK;
}

TZC_ERR sweep(Context& context, const NUR_Function* function) {
    for (NUR_Inst* inst : instsOf(function)) {
        if (inst->opcode == NUR_OP_LABEL || isJump(inst)) continue;
        const uint32_t written = hasRegNumber(inst->dest) ? inst->dest->swizzle : kAllLive;
        const uint32_t liveMask = context.liveMasks[inst->id] & written;
        if (liveMask && liveMask == written) continue;
        context.deletedChannels += channelCount(written & ~liveMask);
        if (liveMask) narrow(context, inst, liveMask);
        TZC_TRY(tzcDCE_RemoveIfDead(context, inst));
    }
    return TZC_OK;
}

TZC_ERR mark(Context& context, bool isAggressive) {
    for (const NUR_Function* function : functionsOf(context.shader)) {
        if (isAggressive) TZC_TRY(findDeciders(context, function));
        for (NUR_Inst* inst : instsOf(function)) TZC_TRY(markInst(context, inst));
    }
    context.trace.show(kTraceMarked, "WorkList:");
    for (const NUR_Inst* inst : context.workList)
        tzcDCE_DumpInst(context, kTraceMarked, /*title=*/nullptr, inst);
    TZC_TRY(propagate(context));
    return isAggressive ? markWaitingLoops(context) : TZC_OK;
}

}  // namespace

void TZC_DCE_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW | TZC_PASS_LEVEL_MACHINE;
    property->optionKind = TZC_OPTION_DCE;
}

// Without a main function nothing says which results are wanted.
uint32_t TZC_DCE_NeedRun(TZC_PASS_WORKER* worker) {
    return shaderOf(worker)->mainFunction != nullptr;
}

TZC_ERR TZC_DCE_Perform(TZC_PASS_WORKER* worker) {
    Context context(worker);
    TZC_TRY(context.chains.open());
    TZC_TRY(context.liveMasks.resize(NUR_Shader_GetTotalInstCount(context.shader)));
    TZC_TRY(context.deciders.open(worker->callGraph->nextBlockId));
    context.trace.shader(kTraceInput, "DCE Begin");
    TZC_TRY(mark(context, optionsOf<TZC_DCE_OPTIONS>(worker)->opts & TZC_DCE_OPT_AGGRESSIVE));
    for (const NUR_Function* function : functionsOf(context.shader))
        TZC_TRY(sweepJumps(context, function));
    for (const NUR_Function* function : functionsOf(context.shader))
        TZC_TRY(sweep(context, function));

    if (context.deletedChannels) {
        context.trace.print(kTraceDeletion, "Delete %d components.", context.deletedChannels);
    }
    context.chains.close();
    context.trace.dump(kTraceOutput, "DCE End");
    return TZC_OK;
}
