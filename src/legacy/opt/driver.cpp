// The order of the passes. After a failure no further pass runs and nothing is written back.
#include "config/chip.h"
#include "config/gates.h"
#include "legacy/opt/ltc/rules.h"
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/dump/dump.h"
#include "support/destroyed.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// The passes behind the conversion do these better.
constexpr uint32_t kLeftToFullLinker = ztOPTIMIZE_ARGUMENT_CONSTANTS | ztOPTIMIZE_CODE_PATCH |
                                       ztOPTIMIZE_DEFINITION_PLACEMENT | ztOPTIMIZE_LOAD_USERS |
                                       ztOPTIMIZE_MADD | ztOPTIMIZE_VECTOR_MERGE;
constexpr uint32_t kLeftOutWhenReduced =
    kLeftToFullLinker | ztOPTIMIZE_FOLD_LTC | ztOPTIMIZE_CONSTANTS;
constexpr uint32_t kMostCodesLeftUnrolled = 256;

class Driver {
  public:
    explicit Driver(ztOPTIMIZER* optimizer) : optimizer_(optimizer) {}

    ztSTATUS optimize() {
        adjustOptions();
        if (!isDebugged()) run(ztOpt_RemoveDeadCode);
        run([](ztOPTIMIZER* one) { return dumpIfAsked(one, "After preprocessing"); });
        run(notePositionZ);
        run(ztOpt_ZeroUninitializedVariables);
        if (has(ztOPTIMIZE_SINGLE_PASS)) {
            runEachOnce();
        } else if (optimizer_->optionWord && !isDebugged()) {
            treatFunctions();
            reroll();
            repeatCore();
            cleanUp();
            foldLoadTimeConstants();
            finishCode();
        }
        // Whatever the options say: not every road passes the inliner of NUR.
        run(ztOpt_FitCallStack);
        run(ztOpt_RemoveNOPs);
        run(ztOpt_CopyBackShader);
        return status_;
    }

  private:
    using Pass = ztSTATUS (*)(ztOPTIMIZER*);

    // A debugger finds the variables as they are given to the full linker, whose passes tell it
    // what they do.
    bool isDebugged() const { return optimizer_->usesFullLinker && optimizer_->shader->debugInfo; }
    bool has(uint32_t bit) const { return optimizer_->optionWord & bit; }
    bool goesOnToNur() const {
        return ztGetNURCGLevel(ztHW_HasFeature(&optimizer_->hwCaps, TZC_HW_FULL_LINKER)) !=
               ztNURCG_LEGACY;
    }
    bool hasFunctions() const { return optimizer_->calleesFirst.size() > 1; }
    // These two tell whether it changed something.
    bool run(Pass pass) {
        if (failed(status_) || std::ranges::find(idle_, pass) != idle_.end()) return false;
        const ztSTATUS result = pass(optimizer_);
        if (failed(result))
            status_ = result;
        else
            noteChanges(pass, result == kChanged);
        return result == kChanged;
    }
    bool run(uint32_t bit, Pass pass) { return has(bit) && run(pass); }

    // What passes go by besides the instructions. Some change it without saying so: they remove
    // NOPs and dead code, build the data flow anew, or compute load-time constants.
    struct State {
        uint32_t codes;
        uint32_t realCodes;
        bool hasFlow;
        bool isFlowKeptUp;
        bool hasLoadTimeValues;

        bool operator==(const State&) const = default;
    };
    State present() const {
        const auto isReal = [](const ztSL_INSTRUCTION& inst) { return inst.opcode != ztSL_NOP; };
        return {optimizer_->codes.size(), countCodes(optimizer_, isReal), optimizer_->hasFlow,
                optimizer_->flow.isKeptUp, optimizer_->shader->ltcValues != nullptr};
    }

    // A pass that has found nothing to do would find nothing again until something changes. So
    // run() leaves it out until then.
    void noteChanges(Pass pass, bool hasChanged) {
        hasChanged |= pass == ztOpt_UpdatePrecision &&  // which never says so
                      optimizer_->shader->type == ztSHADER_TYPE_FRAGMENT;
        const State before = std::exchange(state_, present());
        if (hasChanged || state_ != before) idle_.truncate(0);
        // An edit that is not reported has deleted codes, or thrown the data flow away.
        const bool mayHaveEdited =
            hasChanged || state_.realCodes != before.realCodes || !state_.hasFlow;
        if (!mayHaveEdited && failed(idle_.push(pass))) idle_.truncate(0);
    }

    void adjustOptions() {
        uint32_t& word = optimizer_->optionWord;
        if (isDebugged()) word &= ztOPTIMIZE_KEEP_OUTPUTS;
        if (optimizer_->usesFullLinker) word &= ~kLeftToFullLinker;
        if (has(ztOPTIMIZE_REDUCED)) word &= ~kLeftOutWhenReduced;
        const bool nurInlines = goesOnToNur() && ztGetOptimizerOption()[ztOPTION_INLINER];
        inlines_ = has(ztOPTIMIZE_INLINE) && !has(ztOPTIMIZE_NO_INLINE) && !nurInlines;
    }

    void runEachOnce() {
        run(ztOPTIMIZE_DEAD_CODE, ztOpt_RemoveDeadCode);
        run(ztOPTIMIZE_MOV, ztOpt_OptimizeMOVInstructions);
        if (inlines_) run(ztOpt_InlineFunctions);
        run(ztOPTIMIZE_PRECISION, ztOpt_UpdatePrecision);
        run(ztOPTIMIZE_CONSTANTS, ztOpt_PropagateConstants);
        // The checks go by constants, also where the options leave out that pass by itself.
        run(ztOPTIMIZE_REDUNDANT_CHECKS, ztOpt_PropagateConstants);
        run(ztOPTIMIZE_REDUNDANT_CHECKS, ztOpt_RemoveRedundantChecks);
        run(ztOPTIMIZE_MADD, ztOpt_OptimizeMADD);
        run(ztOPTIMIZE_LOAD_USERS, ztOpt_MoveLoadUsers);
    }

    // Makes functions smaller, inlines some, and cleans up behind that. Without any it only settles
    // the precisions.
    void treatFunctions() {
        if (!hasFunctions()) {
            run(ztOPTIMIZE_PRECISION, ztOpt_UpdatePrecision);
            return;
        }
        run(ztOPTIMIZE_DEAD_CODE, ztOpt_RemoveDeadCode);
        run(ztOPTIMIZE_CONSTANTS, ztOpt_PropagateConstants);
        run(ztOPTIMIZE_ARGUMENT_CONSTANTS, ztOpt_PropagateArgumentConstants);
        const bool hasInlined = inlines_ && !has(ztOPTIMIZE_REDUCED) && run(ztOpt_InlineFunctions);
        run(ztOPTIMIZE_PRECISION, ztOpt_UpdatePrecision);
        if (hasInlined) {
            run(ztOpt_RemoveDeadCode);
            run(ztOpt_OptimizeMOVInstructions);
        }
        run(ztOPTIMIZE_MOV, ztOpt_OptimizeMOVInstructions);
        if (run(ztOPTIMIZE_CONSTANTS, ztOpt_PropagateConstants)) {
            run(ztOpt_RemoveDeadCode);
            run(ztOPTIMIZE_REDUNDANT_CHECKS, ztOpt_RemoveRedundantChecks);
        }
        run(ztOPTIMIZE_ARGUMENT_CONSTANTS, ztOpt_PropagateArgumentConstants);
        run(ztOPTIMIZE_DEAD_CODE, ztOpt_RemoveDeadCode);
        run(ztOpt_RemoveNOPs);
    }

    void reroll() {
        if (!has(ztOPTIMIZE_REROLL_LOOPS) || has(ztOPTIMIZE_REDUCED) ||
            optimizer_->codes.size() <= kMostCodesLeftUnrolled)
            return;
        run(ztOpt_OptimizeMOVInstructions);
        run(ztOpt_RemoveNOPs);
        if (run(ztOpt_RerollLoops)) run(ztOpt_RemoveNOPs);
    }

    void optimizeMoves() {
        if (!has(ztOPTIMIZE_REDUCED)) run(ztOPTIMIZE_MOV, ztOpt_OptimizeMOVInstructions);
    }

    void repeatCore() {
        do {
            run(ztOPTIMIZE_DEAD_CODE, ztOpt_RemoveDeadCode);
            optimizeMoves();
            run(ztOpt_RemoveNOPs);
            // Only the last of the three that runs decides whether it goes on. What the others
            // leave to do is left to cleanUp(), which runs most of these passes once more.
            bool hasChanged = run(ztOpt_OptimizeConstantAssignment);
            if (has(ztOPTIMIZE_CONSTANTS)) hasChanged = run(ztOpt_PropagateConstants);
            if (has(ztOPTIMIZE_ARGUMENT_CONSTANTS))
                hasChanged = run(ztOpt_PropagateArgumentConstants);
            if (!hasChanged) return;
            run(ztOpt_RemoveDeadCode);
        } while (run(ztOPTIMIZE_REDUNDANT_CHECKS, ztOpt_RemoveRedundantChecks));
    }

    void cleanUp() {
        optimizeMoves();
        run(ztOPTIMIZE_DEAD_CODE, ztOpt_RemoveDeadCode);
        run(ztOpt_RemoveNOPs);
        run(ztOPTIMIZE_VECTOR_MERGE, ztOpt_MergeVectorInstructions);
        if (run(ztOPTIMIZE_CONSTANTS, ztOpt_PropagateConstants)) run(ztOpt_OptimizeMOVInstructions);
        run(ztOPTIMIZE_ARGUMENT_CONSTANTS, ztOpt_PropagateArgumentConstants);
        run(ztOPTIMIZE_MADD, ztOpt_OptimizeMADD);
        run(ztOPTIMIZE_DEFINITION_PLACEMENT, ztOpt_MoveDefinitionBeforeUser);
    }

    void foldLoadTimeConstants() {
        const ztSHADER* shader = optimizer_->shader;
        // An earlier run may have done it.
        if (!has(ztOPTIMIZE_FOLD_LTC) || shader->ltcInstructionCount || shader->ltcUniformCount)
            return;
        // What reads numbers alone is left to the passes of NUR, if they come.
        const auto mayBegin = [&](const ztSL_INSTRUCTION& inst) {
            return readsKnownUniform(shader, inst);
        };
        if (goesOnToNur() && !countCodes(optimizer_, mayBegin)) return;
        run(ztOpt_OptimizeMOVInstructions);
        run(ztOpt_RemoveDeadCode);
        run(ztOpt_RemoveNOPs);
        if (!run(ztOpt_CollectLoadTimeConstants)) return;
        run([](ztOPTIMIZER* one) { return ztSHADER_EvaluateLTCValueWithinLinkTime(one->shader); });
        run(ztOpt_OptimizeMOVInstructions);
        run(ztOpt_RemoveDeadCode);
    }

    // What is done once, at the end. By now more functions may be small enough to inline.
    void finishCode() {
        run(ztOPTIMIZE_CODE_PATCH, ztOpt_PatchTexld);
        run(ztOpt_RemoveNOPs);
        if (inlines_ && run(ztOpt_InlineDeepCallStacks)) {
            run(ztOpt_OptimizeMOVInstructions);
            run(ztOpt_RemoveDeadCode);
        }
        run(ztOPTIMIZE_REDUNDANT_CHECKS, ztOpt_RemoveRedundantChecks);
        run(ztOpt_RemoveNOPs);
        run(ztOpt_MergeBranches);
        run(ztOPTIMIZE_LOAD_USERS, ztOpt_MoveLoadUsers);
        if (!hasFunctions() || !inlines_ || !run(ztOpt_InlineFunctions)) return;
        release(optimizer_->shader->instructionMoveMap);  // it has the numbers of before
        run(ztOpt_RemoveDeadCode);
        run(ztOpt_OptimizeMOVInstructions);
    }

    ztOPTIMIZER* optimizer_;
    ztSTATUS status_ = ztSTATUS_OK;
    bool inlines_ = false;
    State state_ = present();  // behind the last pass
    Scratch<Pass> idle_;       // those that have found nothing since the last change
};

ztSTATUS optimize(ztSHADER* shader, const uint8_t* outputsRead, void* dumpFile,
                  bool usesFullLinker) {
    if (hasLabels(shader)) TZC_TRY(ztSHADER_Pack(shader));
    ztOPTIMIZER optimizer;
    optimizer.dumpFile = dumpFile;
    optimizer.usesFullLinker = usesFullLinker;
    optimizer.outputsRead = outputsRead;
    TZC_TRY(ztOpt_ConstructOptimizer(shader, &optimizer));
    return Driver(&optimizer).optimize();
}

// Those that ztOpt_PropagateArgumentConstants has left without components.
void dropEmptyArguments(ztFUNCTION* routine) {
    for (uint32_t i = 0; i < routine->argumentCount;) {
        if (routine->arguments[i].enable)
            ++i;
        else
            routine->arguments[i] = routine->arguments[--routine->argumentCount];
    }
}

void dumpAtEnd(const ztSHADER* shader, void* file, const char* title) {
    if (!ztSHADER_DumpOptimizerVerbose(shader)) return;
    ztOpt_Dump(file, title, nullptr, shader);
    ztDump_PutString(file, "ztOptimizeShader: end\n");
}

}  // namespace

ztSTATUS tzc::sl::opt::optimizeStage(ztSHADER* shader, const uint8_t* outputsRead, void* dumpFile) {
    if (codeOf(shader).empty() || !shader->optimizationOption) return ztSTATUS_OK;
    if (ztSHADER_DumpOptimizerVerbose(shader))
        ztDump_PutString(dumpFile, "ztOptimizeShader: start\n");
    const bool usesFullLinker = tzc::usesFullLinker();
    const ztSTATUS status = optimize(shader, outputsRead, dumpFile, usesFullLinker);
    if (!usesFullLinker)
        for (ztFUNCTION* routine : routinesOf(shader)) dropEmptyArguments(routine);
    if (ztGetOptimizerOption()[ztOPTION_PACK_REGISTERS]) {
        dumpAtEnd(shader, dumpFile, "Shader before packing register");
        (void)ztSHADER_PackRegister(shader);
        dumpAtEnd(shader, dumpFile, "Final shader after ztOptimizeShader()");
    }
    return status;
}

ztSTATUS ztOptimizeShader(ztSHADER* shader, void* dumpFile) {
    TZC_TRY(checkAlive(shader));
    return optimizeStage(shader, /*outputsRead=*/nullptr, dumpFile);
}
