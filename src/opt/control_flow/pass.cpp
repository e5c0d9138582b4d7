// Tidies the jumps of every function by patterns of neighbouring instructions: NOPs, labels that
// nobody names or that stand side by side, jumps to the next instruction, a conditional jump over
// an unconditional one, jumps that always go or never, and what nobody reaches behind them. No
// analysis is needed, since labels know their jumps. Before that, jumps are led past tests that
// they decide (threading.cpp); after it, they make the comparisons themselves whose results they
// ask for (decisions.cpp).
//
//     JMPC.lt  near, a, b          JMPC.ge  far, a, b
//     JMP      far
//     LABEL    near                LABEL    near
#include <optional>

#include "analysis/def_use/upkeep.h"
#include "nur/code/conditions.h"
#include "nur/constant/fold.h"
#include "opt/common/code.h"
#include "opt/common/trace.h"
#include "opt/control_flow/decisions.h"
#include "opt/control_flow/threading.h"
#include "opt/passes.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/query.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kTraceInput = 0x1,
    kTraceFunctionInput = 0x2,
    kTracePatternsInput = 0x4,
    kTracePatterns = 0x8,
    kTracePatternsOutput = 0x10,
    kTraceSelectsInput = 0x20,
    kTraceSelectsOutput = 0x80,
    kTraceFunctionOutput = 0x100,
    kTraceOutput = 0x200,
};

struct Context {
    const TZC_HW_CONFIG* hw;
    uint32_t opts;
    Trace trace;
    TZC_DU_INFO* chains;      // null when there are none
    uint32_t isGraphSpoiled;  // blocks or edges have gone
    // Among them an edge on which the def-use chains still count: by it a value would come to a
    // reader, though no thread ever takes it.
    bool isWayLost;
};

Context tzcCFO_InitContext(const TZC_PASS_WORKER* worker) {
    return {hwConfigOf(worker), optionsOf<TZC_CFO_OPTIONS>(worker)->opts, Trace(worker),
            builtChains(worker)};
}

void tzcCFO_FinalizeContext(const Context& context, TZC_PASS_WORKER* worker) {
    if (context.isGraphSpoiled)
        report(worker, context.isWayLost ? TZC_PASS_SPOILS_CFG : TZC_PASS_SPOILS_BLOCKS);
}

TZC_ERR remove(Context& context, NUR_Inst* inst, const char* reason, const char* action) {
    if (reason) context.trace.show(kTracePatterns, reason);
    context.trace.show(kTracePatterns, action, inst);
    if (inst->opcode != NUR_OP_NOP) context.isGraphSpoiled = 1;
    return deleteInst(context.chains, inst, &context.isGraphSpoiled);
}

bool isLabel(const NUR_Inst* inst) {
    return inst && inst->opcode == NUR_OP_LABEL;
}

bool leadsTo(const NUR_Inst* jump, const NUR_Inst* label) {
    return isLabel(label) && jumpTarget(jump) == label->dest->label;
}

// The jumps to the label go to the heir.
void inheritJumps(NUR_Label* heir, NUR_Label* label) {
    NUR_Link** end = &label->referrers;
    for (; *end; end = &(*end)->next) {
        NUR_Operand_SetLabel(static_cast<NUR_Inst*>((*end)->reference)->dest, heir);
    }
    *end = heir->referrers;
    heir->referrers = std::exchange(label->referrers, nullptr);
}

// ---- a conditional jump over an unconditional one

enum class Reversal {
    kNone,
    kScalar,
    kVector
};

// How a test is turned round. A JMPC wants its condition to hold in all channels, and so fails when
// any has the opposite, for which newer chips have JMP_ANY:
//
//     of one channel           the opposite condition (kScalar)
//     of several, of integers  the same in a JMP_ANY (kVector)
//     of several, of floats    not at all
Reversal reversalOf(const Context& context, const NUR_Inst* jump) {
    if (!isConditionReversible(jump) || tzcHW_HasFeature(context.hw, TZC_HW_KEEP_JMP_OVER_JMP)) {
        return Reversal::kNone;
    }
    const NUR_Operand* a = jump->src[0];
    const NUR_Operand* b =
        jump->srcCount > 1 && jump->src[1]->kind != NUR_OPND_UNDEF ? jump->src[1] : a;
    const auto isScalar = [](const NUR_Operand* source) {
        return scalarTypeOf(source->typeId) == source->typeId;
    };
    const auto readsOneChannel = [jump](const NUR_Operand* source) {
        return source->kind == NUR_OPND_IMMEDIATE || channelCount(channelsRead(jump, source)) == 1;
    };
    if (!areSameClass(a->typeId, b->typeId)) return Reversal::kNone;
    if (isFloatType(a->typeId) && !(isScalar(a) && isScalar(b))) return Reversal::kNone;
    if (!isScalar(a) && tzcHW_HasFeature(context.hw, TZC_HW_EXTENDED_INSTS))
        return Reversal::kVector;
    return readsOneChannel(a) && readsOneChannel(b) ? Reversal::kScalar : Reversal::kNone;
}

TZC_ERR reverse(Context& context, NUR_Inst* jump, Reversal reversal) {
    NUR_Inst* skipped = jump->next;
    context.trace.show(kTracePatterns, "found pattern: \n",
                       reversal == Reversal::kVector
                           ? "jmpc.cond labelname, int s0, int s1\n"
                           : "jmpc.cond labelname, int s0.xxxx, int s1.yyyy\n",
                       "jmp labelname2\n", "label labelname\n", "change jmpc instruction:\n", jump);
    TZC_TRY(NUR_Inst_ChangeJmpTarget(jump, NUR_Inst_GetBranchTargetInst(skipped)));
    // JMPC.ne is the exception: it asks for any channel, and its opposite for all.
    if (reversal == Reversal::kVector && jump->condition != NUR_COND_NE)
        jump->opcode = NUR_OP_JMP_ANY;
    jump->condition = NUR_ConditionOp_Reverse(jump->condition);
    context.trace.show(kTracePatterns, "to:\n", jump);
    return remove(context, skipped, /*reason=*/nullptr, "remove instruction:\n");
}

// ---- a jump that always goes, or never

// Nothing when that is not known. The instruction before may have compared constants for it.
std::optional<bool> outcomeOf(const NUR_Inst* jump) {
    if (NUR_Inst_CanEvaluateCondition(jump)) return NUR_Inst_EvaluateCondition(jump, nullptr);
    const NUR_Inst* test = jump->prev;
    const bool isOfTest = test && (test->opcode == NUR_OP_SET || test->opcode == NUR_OP_COMPARE) &&
                          (jump->condition == NUR_COND_EQ || jump->condition == NUR_COND_NE) &&
                          jump->srcCount > 1 && readsResultOf(jump->src[0], test) &&
                          isImmediate(jump->src[1], 0);
    if (!isOfTest || !NUR_Inst_CanEvaluateCondition(test)) return std::nullopt;
    uint32_t outcomes[NUR_CHANNEL_COUNT];
    (void)NUR_Inst_EvaluateCondition(test, outcomes);
    return outcomes[NUR_CHANNEL_X] == (jump->condition == NUR_COND_NE);
}

// ---- the walk

// Makes at most one change, which leaves the instruction before `inst` in place.
TZC_ERR transform(Context& context, NUR_Inst* inst) {
    constexpr const char* kRemove = "remove instruction:\n";
    NUR_Inst* next = inst->next;
    switch (inst->opcode) {
        case NUR_OP_NOP:
            return remove(context, inst, "found nop:\n", kRemove);
        case NUR_OP_LABEL:
            if (!inst->dest->label->referrers) {
                return remove(context, inst, /*reason=*/nullptr,
                              "remove unused label instruction:\n");
            }
            if (!isLabel(next)) return TZC_OK;
            inheritJumps(inst->dest->label, next->dest->label);
            return remove(context, next, "found continuous labels:\n", kRemove);
        case NUR_OP_JMP:
            if (leadsTo(inst, next))
                return remove(context, inst, "found pattern jmp-to-next:\n", kRemove);
            // An unreached CALL must also leave the call graph. Who builds the next control-flow
            // graph sees to both.
            if (!next || isLabel(next) || isCall(next)) return TZC_OK;
            context.isWayLost = true;
            return remove(context, next, "found unreachable code:\n", kRemove);
        case NUR_OP_JMPC:
            if (const std::optional<bool> goes = outcomeOf(inst)) {
                context.isWayLost = true;
                if (!*goes) return remove(context, inst, "found jump that never goes:\n", kRemove);
                context.trace.show(kTracePatterns, "found jump that always goes:\n", inst);
                context.isGraphSpoiled = 1;
                forgetUsages(context.chains, inst);
                becomeJump(inst);
                return transform(context, inst);
            }
            if (leadsTo(inst, next))
                return remove(context, inst, "found pattern jmpc-to-next:\n", kRemove);
            if (next && next->opcode == NUR_OP_JMP && leadsTo(inst, next->next)) {
                const Reversal reversal = reversalOf(context, inst);
                if (reversal != Reversal::kNone) return reverse(context, inst, reversal);
            }
            return TZC_OK;
        default:
            return TZC_OK;
    }
}

// After a change the walk steps back, so that nested empty branches go in one walk.
TZC_ERR tzcCFO_TransformPatterns(Context& context, NUR_Function* function, bool* outChanged) {
    context.trace.show(kTracePatternsInput, "pattern transformation starts for function\n",
                       function);
    const uint32_t countAtStart = instCountOf(function);
    for (NUR_Inst* inst = firstInst(function); inst;) {
        NUR_Inst* previous = inst->prev;
        const uint32_t count = instCountOf(function);
        TZC_TRY(transform(context, inst));
        if (instCountOf(function) == count) {
            inst = inst->next;
        } else {
            inst = previous ? previous : firstInst(function);
        }
    }
    *outChanged = instCountOf(function) != countAtStart;
    context.trace.show(kTracePatternsOutput, "pattern transformation ends for function\n",
                       function);
    return TZC_OK;
}

TZC_ERR tzcCFO_OptimizeFunction(Context& context, NUR_Function* function) {
    if (!context.opts) return TZC_OK;
    context.trace.show(kTraceFunctionInput, "CFO start for function\n", function);
    for (bool isChanged = context.opts & TZC_CFO_OPT_PATTERNS; isChanged;) {
        TZC_TRY(tzcCFO_TransformPatterns(context, function, &isChanged));
    }
    if (context.opts & TZC_CFO_OPT_SELECTS) {  // a step that only the trace knows
        context.trace.show(kTraceSelectsInput, "select generation starts for function\n");
        context.trace.show(kTraceSelectsOutput, "select generation ends for function\n");
    }
    context.trace.show(kTraceFunctionOutput, "CFO end for function\n", function);
    return TZC_OK;
}

}  // namespace

void TZC_CFO_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_CFO;
}

uint32_t TZC_CFO_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_CFO_Perform(TZC_PASS_WORKER* worker) {
    const auto* options = optionsOf<TZC_CFO_OPTIONS>(worker);
    const NUR_Shader* shader = shaderOf(worker);
    const Trace trace(worker);
    const auto announce = [&](const char* what) {
        trace.print(kAnyTrace, "Control Flow Optimizations(pass %d) %s shader(%d)\n",
                    options->instance, what, shader->id);
    };
    if (optionsLeaveOut(shader->id, options->bs, options->as)) {
        announce("skip");
        return TZC_OK;
    }
    announce("start for");
    trace.shader(kTraceInput, "Before Control Flow Optimizations.");
    if (options->opts & TZC_CFO_OPT_THREADING) TZC_TRY(threadJumps(worker, trace, kTracePatterns));
    Context context = tzcCFO_InitContext(worker);
    for (NUR_Function* function : functionsOf(shader)) {
        if (firstInst(function)) TZC_TRY(tzcCFO_OptimizeFunction(context, function));
    }
    if (options->opts & TZC_CFO_OPT_THREADING)
        TZC_TRY(letJumpsDecide(worker, context.chains, &context.isGraphSpoiled));
    tzcCFO_FinalizeContext(context, worker);
    announce("end for");
    trace.dump(kTraceOutput, "After Control Flow Optimizations.");
    return TZC_OK;
}
