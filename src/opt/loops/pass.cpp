// The loop optimiser. The analyses are those of the whole shader, so each of its steps is taken in
// all functions before the next one:
//
//     hoist.cpp        What never changes goes in front of the loop.
//     inversion.cpp    A test at the top of a loop moves to its bottom. Then more can be hoisted.
//     elements.cpp     Addresses of buffers take over what is fixed of a sum.
//     unroll.cpp       Loops that count become copies of their code: altogether if their rounds are
//                      known and few, else several rounds at a time if they read memory.
//
// structure.cpp finds the loops, and counters.cpp how they count. endless.cpp warns of those that
// do not.
#include "analysis/call_graph.h"
#include "opt/common/unread.h"
#include "opt/constants/constants.h"
#include "opt/loops/loop.h"
#include "opt/passes.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

constexpr uint32_t kInstsWithCache = 8192;  // on a chip with an instruction cache
constexpr uint32_t kUsualHoistBudget = 16;

uint32_t instLimitOf(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    if (tzcHW_HasFeature(hw, TZC_HW_SEPARATE_START_END_STATES)) return kInstsWithCache;
    const bool isOnVertexPipe = shader->kind == NUR_SHADER_VERTEX ||
                                (shader->kind == NUR_SHADER_COMPUTE &&
                                 !tzcHW_HasFeature(hw, TZC_HW_COMPUTE_ON_FRAGMENT_PIPE));
    return isOnVertexPipe ? hw->caps.vsInstLimit : hw->caps.psInstLimit;
}

// How many values may be hoisted in a function before anybody asks how many registers its loops
// have to spare.
uint32_t hoistBudgetOf(NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    // Where a whole work group must run at a time, each thread has fewer registers.
    return shader->flags & NUR_SHADERFLAG_BOUNDED_BY_GROUP
               ? NUR_Shader_GetMaxRegCountForWorkGroup(shader, hw) / 2
               : kUsualHoistBudget;
}

// Needs the instructions numbered. Each loop is looked at with all that it contains, so a function
// whose loops lie in each other by the dozen would cost the square of its length.
bool hasUsualLoops(const NUR_Function* function) {
    constexpr uint64_t kMostTimes = 8;  // that an instruction is looked at, on average
    uint64_t loopedCount = 0;
    for (const NUR_Inst* inst : instsOf(function)) {
        const NUR_Label* label = jumpTarget(inst);
        if (label && label->definition && label->definition->id < inst->id)
            loopedCount += inst->id - label->definition->id;
    }
    return loopedCount && loopedCount <= kMostTimes * instCountOf(function);
}

// Lists the registers that functions write which this one calls, directly or not.
TZC_ERR findCalleeWrites(TZC_LOOP_OPTS* opts) {
    Set<const NUR_Function*> callees(opts->mm);
    for (const NUR_Inst* inst : instsOf(opts->function)) {
        if (calleeNode(inst)) TZC_TRY(callees.set(inst->dest->function));
    }
    for (uint32_t i = 0; i < callees.size(); ++i) {  // the set grows on the way
        for (NUR_Inst* inst : instsOf(callees.begin()[i].key)) {
            TZC_TRY(calleeNode(inst) ? callees.set(inst->dest->function)
                                     : tzcLOOP_AddDef(&opts->calleeWrites, regsWritten(inst)));
        }
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::listInnermostFirst(const TZC_LOOP_OPTS* opts, Vector<TZC_LOOP_INFO*>& loops) {
    Vector<TZC_LOOP_INFO*> open(opts->mm);
    for (TZC_LOOP_INFO* loop : opts->mgr->loops) {
        if (!loop->parent) TZC_TRY(open.push(loop));
    }
    while (!open.empty()) {
        TZC_TRY(loops.push(open.pop()));
        for (TZC_LOOP_INFO* child : loops.back()->children) TZC_TRY(open.push(child));
    }
    std::ranges::reverse(loops);
    return TZC_OK;
}

TZC_ERR tzcLOOP_ApplyToLoops(TZC_LOOP_OPTS* opts, TZC_ERR (*transformation)(TZC_LOOP_INFO*)) {
    Vector<TZC_LOOP_INFO*> loops(opts->mm);
    TZC_TRY(listInnermostFirst(opts, loops));
    for (TZC_LOOP_INFO* loop : loops) TZC_TRY(transformation(loop));
    return TZC_OK;
}

TZC_ERR tzcLOOP_InitializeOpts(TZC_LOOP_OPTS* opts, NUR_Function* function) {
    const TZC_HW_CONFIG* hw = hwConfigOf(opts->worker);
    opts->function = function;
    opts->options = optionsOf<TZC_LOOP_OPTIONS>(opts->worker);
    opts->instLimit = instLimitOf(function->shader, hw);
    opts->hoistBudget = hoistBudgetOf(function->shader, hw);
    // Such chips have room for more code and more registers, so more is unrolled and hoisted.
    opts->hasRelaxedLimits = tzcHW_HasFeature(hw, TZC_HW_WIDE_LOAD);
    return findCalleeWrites(opts);
}

void tzcLOOP_FinalizeOpts(TZC_LOOP_OPTS* opts) {
    tzcLOOP_DestroyLoopInfoMgr(opts);
}

TZC_ERR tzcLOOP_OptimizeFunction(TZC_LOOP_OPTS* opts, TZC_LOOP_STEP step) {
    const Trace& trace = opts->trace;
    NUR_Function* function = opts->function;
    switch (step) {
        case TZC_LOOP_HOIST:
            trace.show(kTraceHoistingBefore, "Loop invariant code motion starts for function\n",
                       function);
            TZC_TRY(tzcLOOP_ApplyToLoops(opts, tzcLOOP_HoistInvariants));
            trace.show(kTraceHoistingAfter, "Loop invariant code motion ends for function\n",
                       function);
            return TZC_OK;
        case TZC_LOOP_INVERT:
            for (const TZC_LOOP_INFO* loop : opts->mgr->loops) warnOfEndless(loop);
            trace.show(kTraceInversionBefore, "Loop inversion starts for function\n", function);
            TZC_TRY(tzcLOOP_ApplyToLoops(opts, tzcLOOP_InvertLoop));
            trace.show(kTraceInversionAfter, "Loop inversion ends for function\n", function);
            return TZC_OK;
        case TZC_LOOP_UNROLL:
            return unrollLoops(opts);
        default:  // TZC_LOOP_FOLD
            // The bounds of a copied inner loop may have been the outer one's counter, and be
            // constants now.
            if (!std::exchange(opts->hasCopiedLoops, false)) return TZC_OK;
            // Propagates constants. All other analyses go with the call graph.
            report(opts->worker, TZC_PASS_SPOILS_CALL_GRAPH);
            return tzcCPF_RunOnFunction(function->shader, hwConfigOf(opts->worker), opts->mm,
                                        function);
    }
}

// ---- the pass

namespace {

uint32_t stepsFor(const TZC_PASS_WORKER* worker) {
    const auto* data = static_cast<const TZC_LOOP_PASS_DATA*>(worker->passData);
    return optionsOf<TZC_LOOP_OPTIONS>(worker)->opts & (data ? data->opts : ~0u);
}

class LoopOptimizer {
  public:
    explicit LoopOptimizer(TZC_PASS_WORKER* worker)
        : worker_(worker),
          wanted_(stepsFor(worker)),
          trace_(worker),
          hidden_(worker->mm),
          readers_(worker->mm),
          functions_(worker->mm) {}
    ~LoopOptimizer() {
        for (TZC_LOOP_OPTS* opts : functions_) {
            tzcLOOP_FinalizeOpts(opts);
            opts->~TZC_LOOP_OPTS();
        }
    }

    TZC_ERR run() {
        if (!wanted_) return TZC_OK;
        showAll(kTraceFunctionBefore, "Loop optimizations start for function\n");
        if (std::ranges::any_of(functionsOf(shaderOf(worker_)), hasUsualLoops)) TZC_TRY(optimize());
        showAll(kTraceFunctionAfter, "Loop optimizations end for function\n");
        return TZC_OK;
    }

  private:
    void showAll(uint32_t bit, const char* title) const {
        for (const NUR_Function* function : functionsOf(shaderOf(worker_)))
            trace_.show(bit, title, function);
    }

    // Whether there is work left on the function. One that nobody calls any more has no node in a
    // call graph that was built anew.
    static bool isOpen(const TZC_LOOP_OPTS* opts) {
        return !opts->isDone && opts->function->callNode;
    }

    TZC_ERR open() {
        TZC_TRY(hidden_.find(shaderOf(worker_)));
        // What nobody reads would only be hoisted and copied. The chains are kept up, if there are
        // any.
        TZC_TRY(removeUnread(worker_, hidden_, builtChains(worker_), hasUsualLoops));
        TZC_TRY(require(worker_, TZC_PASS_NEEDS_CFG));
        NUR_Shader_RenumberInstIds(shaderOf(worker_));
        for (NUR_Function* function : functionsOf(shaderOf(worker_))) {
            if (!function->callNode || !hasUsualLoops(function)) continue;
            TZC_TRY(functions_.reserve(functions_.size() + 1));
            auto* opts = makeRecord<TZC_LOOP_OPTS>(worker_->mm, worker_, &hidden_, &readers_);
            if (!opts) return TZC_ERR_OUT_OF_MEMORY;
            functions_.pushReserved(opts);
            TZC_TRY(tzcLOOP_InitializeOpts(opts, function));
            TZC_TRY(findLoops(opts));
            opts->isDone = opts->mgr->loops.empty();
        }
        return TZC_OK;
    }

    TZC_ERR take(TZC_LOOP_STEP step) const {
        for (TZC_LOOP_OPTS* opts : functions_)
            if (isOpen(opts)) TZC_TRY(tzcLOOP_OptimizeFunction(opts, step));
        return TZC_OK;
    }

    // Each instruction reads what it did wherever it is moved, so one look serves all loops.
    TZC_ERR hoist() {
        readers_.forget();
        return take(TZC_LOOP_HOIST);
    }

    bool hasInverted() const {
        return std::ranges::any_of(functions_, &TZC_LOOP_OPTS::hasInverted);
    }
    uint32_t hoistedCount() const {
        uint32_t count = 0;
        for (const TZC_LOOP_OPTS* opts : functions_) count += opts->hoistedCount;
        return count;
    }
    // Whether the code has changed since the loops were last found.
    bool hasChanged() const { return hasInverted() || hoistedCount() != hoistedBefore_; }

    TZC_ERR findLoopsAgain() {
        hoistedBefore_ = hoistedCount();
        TZC_TRY(require(worker_, TZC_PASS_NEEDS_CFG));
        NUR_Shader_RenumberInstIds(shaderOf(worker_));
        for (TZC_LOOP_OPTS* opts : functions_) {
            opts->hasInverted = false;
            if (isOpen(opts)) TZC_TRY(findLoops(opts));
        }
        return TZC_OK;
    }

    TZC_ERR unroll() {
        for (const TZC_LOOP_OPTS* opts : functions_)
            if (isOpen(opts))
                trace_.show(kTraceUnrollingBefore, "Loop unrolling starts for function\n",
                            opts->function);
        TZC_TRY(take(TZC_LOOP_UNROLL));
        // A loop that was unrolled may let the one around it be unrolled next. Where none is left
        // for that, the step has set isDone.
        while (std::ranges::any_of(functions_, isOpen)) {
            TZC_TRY(require(worker_, TZC_PASS_NEEDS_CFG));
            TZC_TRY(take(TZC_LOOP_FOLD));
            TZC_TRY(findLoopsAgain());
            TZC_TRY(take(TZC_LOOP_UNROLL));
        }
        for (const TZC_LOOP_OPTS* opts : functions_)
            if (opts->function->callNode)
                trace_.show(kTraceUnrollingAfter, "Loop unrolling ends for function\n",
                            opts->function);
        return TZC_OK;
    }

    TZC_ERR optimize() {
        const bool hoists = wanted_ & TZC_LOOP_OPT_HOISTING;
        TZC_TRY(open());
        if (hoists) TZC_TRY(hoist());
        if (wanted_ & TZC_LOOP_OPT_INVERSION) TZC_TRY(take(TZC_LOOP_INVERT));
        // Code behind a test at the top of a loop may never run, and so stays in the loop. Once the
        // loop is inverted, that code runs whenever the guard lets the loop begin.
        if (hoists && hasInverted()) {
            report(worker_, TZC_PASS_SPOILS_DEF_USE);
            TZC_TRY(findLoopsAgain());
            TZC_TRY(hoist());
        }
        if (hoists) {
            for (TZC_LOOP_OPTS* opts : functions_)
                if (isOpen(opts)) TZC_TRY(tzcLOOP_ApplyToLoops(opts, moveIntoAddresses));
        }
        if (hasChanged()) report(worker_, TZC_PASS_SPOILS_DEF_USE);
        if (wanted_ & TZC_LOOP_OPT_UNROLLING) {
            if (hasChanged()) TZC_TRY(findLoopsAgain());
            TZC_TRY(unroll());
        }
        NUR_Shader_RenumberInstIds(shaderOf(worker_));
        return TZC_OK;
    }

    TZC_PASS_WORKER* worker_;
    uint32_t wanted_;
    Trace trace_;
    HiddenRegs hidden_;
    Readers readers_;
    Vector<TZC_LOOP_OPTS*> functions_;  // those that jump back
    uint32_t hoistedBefore_ = 0;        // the loops were last found
};

}  // namespace

void TZC_LOOP_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_LOOP;
}

uint32_t TZC_LOOP_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_LOOP_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const auto* options = optionsOf<TZC_LOOP_OPTIONS>(worker);
    const Trace trace(worker);
    if (optionsLeaveOut(shader->id, options->bs, options->as)) {
        trace.print(kAnyTrace, "Loop optimizations skip shader(%d)\n", shader->id);
        return TZC_OK;
    }
    trace.print(kAnyTrace, "Loop optimizations start for shader(%d)\n", shader->id);
    NUR_Shader_RenumberInstIds(shader);
    trace.shader(kTraceShaderBefore, "Before Loop optimizations.");
    TZC_TRY(LoopOptimizer(worker).run());
    trace.print(kAnyTrace, "Loop optimizations end for shader(%d)\n", shader->id);
    trace.dump(kTraceShaderAfter, "After Loop optimizations.");
    return TZC_OK;
}
