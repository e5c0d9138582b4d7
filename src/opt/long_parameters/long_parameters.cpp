// Long arguments go through the thread's spill memory in place of one register for each element.
//
// The memory mirrors the registers of the parameters, 16 bytes for each: whoever wrote one of them
// stores to it, and the function loads where it read. So nothing depends on who passes what, or
// how. STORE_S and LOAD_S access the spill memory; the offset is their second source.
//
//     MOV   p, a                  STORE_S  spill, 0, a
//     CALL  f                     ADD      address, spill, 0
//                                 CALL     f
//
//     in f:  ADD  x, p, 1         LOAD_S   t, address, 0
//                                 ADD      x, t, 1
#include "opt/long_parameters/records.h"
#include "opt/passes.h"

using namespace tzc;

namespace {

TZC_ERR tzcPAOPT_InitContext(TZC_PAOPT_CONTEXT& context, const TZC_PASS_WORKER* worker) {
    context.threshold = optionsOf<TZC_PAOPT_OPTIONS>(worker)->threshold;
    return context.hidden.find(context.shader);
}

TZC_ERR tzcPAOPT_Optimize(TZC_PAOPT_CONTEXT& context, const TZC_PASS_WORKER* worker) {
    for (NUR_Function* function : functionsOf(context.shader))
        TZC_TRY(tzcPAOPT_CollectLongParams(context, function, worker->mm));
    if (!context.params.empty()) TZC_TRY(tzcPAOPT_CollectArguments(context));
    if (context.params.empty()) return TZC_OK;
    TZC_TRY(addSpillPointer(context, worker->compileParam->compileFlags));
    for (TZC_PAOPT_PARAM& param : context.params) TZC_TRY(moveToMemory(context, param));
    for (const NUR_Function* function : functionsOf(context.shader))
        TZC_TRY(tzcPAOPT_OptimizeCaller(context, function));
    for (const auto& [function, candidate] : context.candidates)
        TZC_TRY(tzcPAOPT_OptimizeCallee(context, function));
    return TZC_OK;
}

// The address is set in the blocks of the calls, which may hold nothing but the call: so the
// control-flow graph must be built anew.
void tzcPAOPT_FinalizeContext(const TZC_PAOPT_CONTEXT& context, TZC_PASS_WORKER* worker) {
    if (!context.candidates.empty()) report(worker, TZC_PASS_SPOILS_CFG);
}

// Only the register allocator gives each thread memory of its own.
bool hasWork(const TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    if (awaitsCallers(shader) || !shader->state->isNewRegAlloc) return false;
    for (const NUR_Function* function : functionsOf(shader)) {
        if (hasLongParameters(function, optionsOf<TZC_PAOPT_OPTIONS>(worker)->threshold))
            return true;
    }
    return false;
}

}  // namespace

void TZC_PAOPT_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CALL_GRAPH;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_PAOPT;
}

uint32_t TZC_PAOPT_NeedRun(TZC_PASS_WORKER* worker) {
    return Trace(worker).isWatched() || hasWork(worker);
}

TZC_ERR TZC_PAOPT_Perform(TZC_PASS_WORKER* worker) {
    const auto* options = optionsOf<TZC_PAOPT_OPTIONS>(worker);
    TZC_PAOPT_CONTEXT context(worker);
    const uint32_t id = context.shader->id;
    if (optionsLeaveOut(id, options->bs, options->as)) {
        context.trace.print(kAnyTrace, "Long Param Optimization skip shader(%d)\n", id);
        return TZC_OK;
    }
    context.trace.print(kAnyTrace, "Long Param Optimization start for shader(%d)\n", id);
    context.trace.shader(kTraceSteps, "Before Long Param Optimization.");
    if (hasWork(worker)) {
        TZC_TRY(tzcPAOPT_InitContext(context, worker));
        TZC_TRY(tzcPAOPT_Optimize(context, worker));
        tzcPAOPT_FinalizeContext(context, worker);
    }
    context.trace.dump(kTraceOutput, "After Long Param Optimization.");
    return TZC_OK;
}
