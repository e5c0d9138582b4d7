/*
 * Runs single passes or the whole pipeline on a test's shader and turns whatever goes wrong into
 * one text. A PassChecker hooks itself in as the watcher of passes and holds on to the first
 * complaint. Compiler sets up options, memory and pass manager in that order, and its runs go
 * through checked(), which keeps a PassChecker alive just for the step.
 */
#include "bed/nur/passes.h"

#include <cstdlib>
#include <utility>

#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "bed/nur/checker.h"
#include "bed/nur/flow_checker.h"
#include "bed/nur/text/shader_text.h"
#include "bed/nur/upkeep_checker.h"
#include "bed/results.h"

// Takes the place of the current watcher and remembers it. Checkers therefore have to be destroyed
// in the reverse order of their construction.
PassChecker::PassChecker()
    : outer_(std::exchange(tzc::passWatcher, static_cast<PassWatcher*>(this))) {}

PassChecker::~PassChecker() {
    tzc::passWatcher = outer_;
}

// buildsAnalyses() is not told the manager, so it is kept here. after() clears it, and analyses
// built between passes are then ignored.
void PassChecker::before(const tzc::Pass&, TZC_SHADER_PASS_MANAGER* pm) {
    pm_ = pm;
}

// What the passes before this one have kept up is complete again.
void PassChecker::buildsAnalyses(bool isDone) {
    if (!isDone || !pm_ || !complaint.empty() || !tzcNUR_IsCFGBuilt(pm_->analyses.shader)) return;
    complaint = checkUpkeep(pm_->analyses);
    if (complaint.empty()) return;
    // The pass blamed is the last one that finished, as the running one has only asked for the
    // analyses.
    complaint = "after " + lastPass_ + ": " + complaint + dumpShader(pm_->analyses.shader);
}

void PassChecker::after(const tzc::Pass& pass, TZC_SHADER_PASS_MANAGER* pm, TZC_ERR err) {
    pm_ = nullptr;
    lastPass_ = pass.name;
    if (err) failedPass = pass.name;
    // After a failure the shader is not checked, and a later pass does not replace the first
    // complaint.
    if (err || !complaint.empty()) return;
    NUR_Shader* shader = pm->analyses.shader;
    std::vector<std::string> lines = checkShader(shader);
    // The graphs are compared with the code only if the code itself has passed and both graphs
    // exist.
    if (lines.empty() && tzcCG_IsBuilt(&pm->analyses.callGraph) && tzcNUR_IsCFGBuilt(shader)) {
        lines = checkFlow(shader);
    }
    for (const std::string& line : lines) complaint += line + "\n";
    if (complaint.empty() && alsoCheck) complaint = alsoCheck(shader);
    if (!complaint.empty()) {
        complaint = "after " + std::string(pass.name) + ": " + complaint + dumpShader(shader);
    }
}

// The context points to the copied chip and the request to the context, so these members must stay
// declared in this order and the object must stay where it is.
Compiler::Compiler(NUR_Shader* shader, const TZC_HW_CONFIG& forChip, uint32_t compileFlags,
                   const std::string& optionText)
    : chip(forChip),
      context{.hwConfig = &chip},
      request{.clientApi = shader->clientApi,
              .systemContext = &context,
              .compileFlags = compileFlags,
              .shader = shader} {
    const char* outer = std::getenv("TZC_OPTION");
    // The environment's text is read before `text` replaces it, and is put behind that of the
    // caller. The variable gets its old value back when the constructor ends.
    const PassOptionText text(optionText + " " + (outer ? outer : ""));
    tzcOPTN_InitializeOptions(&options, &chip, compileFlags, 0);
    tzcPM_InitializePassMemory(&memory_);
    err = tzcPM_InitializeShaderPassManager(&pm, &request, &memory_, shader->dumper, &options);
}

Compiler::~Compiler() {
    // A destructor cannot return the failure, so the test ends here.
    if (tzcPM_FinalizeShaderPassManager(&pm, 0)) std::abort();
    tzcPM_FinalizePassMemory(&memory_);
    tzcOPTN_FinalizeOptions(&options);
}

std::string Compiler::checked(const std::function<TZC_ERR()>& step) {
    PassChecker checker;
    checker.alsoCheck = alsoCheck;
    err = step();
    noteResult(request.shader);
    // Success without a complaint gives an empty string. A complaint goes before the bare error
    // number because it says more.
    if (!err || !checker.complaint.empty()) return checker.complaint;
    return checker.failedPass + " failed with " + std::to_string(err);
}

// Before a pass it makes analyses that may be spoiled. Behind it the checkers hold those that the
// pass has not reported against a new build. Whoever checks more looks at the analyses too.
static const tzc::Pass kAsksForEverything = {
    "the next pass", [](TZC_PASS_WORKER*) { return TZC_OK; },
    [](TZC_PASS_PROPERTY* property, void*) {
        property->flags = TZC_PASS_NEEDS_CALL_GRAPH | TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    },
    [](TZC_PASS_WORKER*) { return 1u; }};

std::string Compiler::run(const tzc::Pass& pass, uint32_t instance, void* passData) {
    TZC_PASS_PROPERTY property = {};
    pass.getPassProp(&property, passData);
    // Switches the pass on for this instance, and it stays on in the options for later runs.
    if (auto* own = tzcOPTN_GetPassOptions(&options, property.optionKind, instance)) own->on = 1;
    const bool hasOthers = !alsoCheck && request.shader->level >= NUR_LEVEL_MIDDLE;
    return checked([&] {
        if (hasOthers) TZC_TRY(tzc::runPass(&pm, kAsksForEverything));
        TZC_TRY(tzc::runPass(&pm, pass, instance, passData));
        return hasOthers ? tzc::runPass(&pm, kAsksForEverything) : TZC_OK;
    });
}

std::string Compiler::compile(uint32_t flags, TZC_SHADER_EXECUTABLE_PROFILE* sep) {
    // The flags of an earlier compile have to go, or its levels would be asked for again.
    request.compileFlags &= ~(TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN);
    request.compileFlags |= flags;
    // Taken before the pipeline changes the level. A shader that is at level 6 already and is
    // asked for 4 is expected to stay at 6.
    const uint32_t level =
        std::max(request.shader->level, tzcGetTargetShaderLevelFromCompileFlags(&request));
    std::string complaint = checked([&] { return tzcRunShaderPassPipeline(&pm, sep, 0); });
    if (complaint.empty() && request.shader->level != level)
        complaint = "reached level " + std::to_string(request.shader->level);
    return complaint;
}

std::string Compiler::compileTo(uint32_t level) {
    return compile(tzcGetCompileFlagsFromShaderLevel(level), nullptr);
}

std::string Compiler::compileToCode(TZC_SHADER_EXECUTABLE_PROFILE* sep) {
    return compile(TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN, sep);
}

PassOptionText::PassOptionText(const std::string& text) {
    if (const char* outer = std::getenv("TZC_OPTION")) outer_ = outer;
    setenv("TZC_OPTION", text.c_str(), 1);
}

PassOptionText::~PassOptionText() {
    // An empty old value is treated like none, and the variable is removed.
    outer_.empty() ? unsetenv("TZC_OPTION") : setenv("TZC_OPTION", outer_.c_str(), 1);
}
