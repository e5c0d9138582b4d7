// A pass that only takes notes, run in every way a pass can ask for.
#include "pass/pass_manager.h"

#include <gmock/gmock.h>

#include <functional>
#include <memory>

#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "tzc/nur/api.h"

using namespace tzc;
using testing::Each;
using testing::IsNull;

namespace {

// Runs a note-taking pass through the shader and program pass managers and checks what is built
// for it, what is left after it, which memory it gets and when it is passed over. A test fills a
// Notes record and hands its address over as pass data; the callbacks find it through that
// pointer, give out its property, log their calls and copy the worker. Afterwards the test
// compares these notes with alive(), which reads the analyses the manager still holds. Stages
// borrow options, chip and pass memory from their surroundings, so they must be finalized before
// that memory is.
constexpr uint32_t kAllAnalyses = TZC_PASS_NEEDS_WEBS | TZC_PASS_NEEDS_LIVENESS;

// What the pass is, and what it saw. It travels as the pass data.
template <class Worker>
struct Notes {
    // Has to stay the first member: the tests write `{{.flags = x}}` and run() writes
    // `{property}`, and both fill the record by position.
    TZC_PASS_PROPERTY property = {};
    bool hasWork = true;
    // A test's own behaviour goes here and not into perform, because a std::function can capture
    // the test's locals while perform is a plain function.
    std::function<TZC_ERR(Worker*)> work = [](Worker*) -> TZC_ERR { return TZC_OK; };

    // Callback names in the order of the calls, each with a trailing space. It stays empty if the
    // manager turns the pass away before asking it.
    std::string calls;
    // Copies made during the callbacks, so they can be read after the run. A callback that is not
    // reached leaves its copy zeroed, which the tests read as null pointers.
    Worker atNeedRun = {};
    Worker atPerform = {};
};
using ShaderPass = Notes<TZC_PASS_WORKER>;
using ProgramPass = Notes<TZC_PROGRAM_PASS_WORKER>;

// Worker appears only in the cast, not in the parameters, so it cannot be deduced and callers must
// name it, as in getPassProp<TZC_PASS_WORKER>.
template <class Worker>
void getPassProp(TZC_PASS_PROPERTY* property, void* passData) {
    auto* pass = static_cast<Notes<Worker>*>(passData);
    // The OR is zero only if all three fields are, so one check shows that the property arrives
    // cleared and that fields a pass leaves alone mean nothing asked for.
    EXPECT_EQ(property->flags | property->invalidatedAnalyses | property->memoryKind, 0u);
    *property = pass->property;
}
template <class Worker>
uint32_t needRun(Worker* worker) {
    auto* pass = static_cast<Notes<Worker>*>(worker->passData);
    pass->calls += "NeedRun ";
    // The copy shows which analyses and options are there at the moment of asking, which differs
    // from perform when the pass does not want them built first.
    pass->atNeedRun = *worker;
    return pass->hasWork;
}
// Takes its copy before calling work, so bits that work adds to the worker, such as spoiled
// analyses, do not show in atPerform.
template <class Worker>
TZC_ERR perform(Worker* worker) {
    auto* pass = static_cast<Notes<Worker>*>(worker->passData);
    pass->calls += "Perform ";
    pass->atPerform = *worker;
    return pass->work(worker);
}

// Names the analyses that exist, in a fixed order, so a plain string comparison covers all six at
// once. The CFG is asked of the shader and the others of the record. Each is tested on its own, so
// a gap can show: with the blocks spoiled the result is "calls du chains webs ".
std::string alive(const TZC_ANALYSES& analyses) {
    std::string names;
    if (tzcCG_IsBuilt(&analyses.callGraph)) names += "calls ";
    if (tzcNUR_IsCFGBuilt(analyses.shader)) names += "cfg ";
    if (isDuValid(&analyses.duInfo)) names += "du ";
    if (analyses.duInfo.isUsagesBuilt) names += "chains ";
    if (analyses.duInfo.isWebsBuilt) names += "webs ";
    if (tzcDFA_IsValid(&analyses.lvInfo.flow.dfa)) names += "live ";
    return names;
}

// A loop in which i is both read and written by the ADD, so its value travels round the back edge
// as well as straight down.
constexpr char kShader[] = R"(VK:vertex
level 3
int global i;
int out layout(location=0) result;
function @main(void)() {
    LABEL   head:
    ADD     i, i, 1
    JMPC.lt head, i, 5
    MOV     result, i
    RET
}
)";

// The same loop with a phi: i is 0 when coming from start and n when coming from head. The jump
// back stops at n = 5 while i is still 4, so the two values are not interchangeable when the phi
// is resolved.
constexpr char kSsaShader[] = R"(VK:vertex
int global i;
int global n;
int out layout(location=0) result;
function @main(void)() {
    LABEL   start:
    JMP     head
    LABEL   head:
    SPV_PHI i, {[0, start], [n, head]}
    ADD     n, i, 1
    JMPC.lt head, n, 5
    MOV     result, i
    RET
}
)";

// A request for one shader, with the manager that serves it.
struct Stage {
    // The request must hold its context and shader before the manager is initialized with it.
    // Pointers to members are handed out here, so a Stage must not move afterwards. It has no
    // destructor to finalize the manager; whoever creates a Stage does that.
    Stage(const char* text, TZC_PASS_MEMORY* memory, TZC_OPTIONS* options, TZC_HW_CONFIG* chip)
        : shader(readShader(text)) {
        context.hwConfig = chip;
        request.systemContext = &context;
        request.shader = shader.get();
        EXPECT_EQ(tzcPM_InitializeShaderPassManager(&pm, &request, memory, nullptr, options),
                  TZC_OK);
    }

    // Declared first and so destroyed last, after the request and the manager that refer to it.
    ShaderPtr shader;
    TZC_SYSTEM_CONTEXT context = {};
    TZC_COMPILE_PARAM request = {};
    TZC_SHADER_PASS_MANAGER pm;
};

class PassManager : public testing::Test {
  protected:
    // The memory and the options must be ready before use(), which passes their addresses to the
    // manager. The chip is already set by its member initializer.
    PassManager() {
        tzcPM_InitializePassMemory(&memory);
        tzcOPTN_InitializeOptions(&options, &chip, 0, 0);
        use(kShader);
    }
    // The stage's manager draws on the pass memory, so it is finalized first. The Stage object
    // itself goes only after this body, with the members.
    ~PassManager() override {
        finish();
        tzcPM_FinalizePassMemory(&memory);
    }

    // Replaces the stage by a fresh one without any analyses. The old manager is finalized here
    // because dropping the Stage would not do it; on the first call, from the constructor, there
    // is none.
    void use(const char* text) {
        if (stage) finish();
        stage = std::make_unique<Stage>(text, &memory, &options, &chip);
    }
    // The destructor calls this again, so a test that finishes early must leave a manager that can
    // be finalized a second time.
    void finish() { EXPECT_EQ(tzcPM_FinalizeShaderPassManager(&stage->pm, 1), TZC_OK); }

    // The address of the notes is the pass data, so they must live until the call returns. The
    // worker type of perform and needRun follows from the parameter types.
    TZC_ERR run(ShaderPass& pass, uint32_t instance = 0) {
        return tzcPM_RunShaderPass(&stage->pm, perform, getPassProp<TZC_PASS_WORKER>, needRun,
                                   instance, &pass);
    }
    // For runs where only the effect on the stage matters: the notes are dropped on return, and
    // the pass has work and succeeds.
    TZC_ERR run(TZC_PASS_PROPERTY property) {
        ShaderPass pass = {property};
        return run(pass);
    }
    // The qualification is needed, since this member hides the free function of the same name.
    std::string alive() const { return ::alive(stage->pm.analyses); }

    TZC_HW_CONFIG chip = useChip();
    TZC_OPTIONS options;
    TZC_PASS_MEMORY memory;
    std::unique_ptr<Stage> stage;
};

TEST_F(PassManager, BuildsWhatIsAskedForAndHandsOverWhatIsNamed) {
    // Building pulls in what an analysis rests on, but the worker gets only part of it. Webs, for
    // example, bring call graph, CFG, def-use and chains with them, yet only the def-use pointer
    // is handed over, and a pass that needs the CFG is given just the call graph.
    const struct {
        uint32_t flags;
        const char* built;
        const char* given;
    } cases[] = {
        {0, "", ""},
        {TZC_PASS_NEEDS_CALL_GRAPH, "calls ", "calls "},
        {TZC_PASS_NEEDS_CFG, "calls cfg ", "calls "},
        {TZC_PASS_NEEDS_DEF_USE, "calls cfg du ", "du "},
        {TZC_PASS_NEEDS_DU_CHAINS, "calls cfg du chains ", "du "},
        {TZC_PASS_NEEDS_WEBS, "calls cfg du chains webs ", "du "},
        {TZC_PASS_NEEDS_LIVENESS, "calls cfg du chains live ", "live "},
        {TZC_PASS_NEEDS_CFG | kAllAnalyses, "calls cfg du chains webs live ", "calls du live "},
    };
    for (const auto& [flags, built, given] : cases) {
        SCOPED_TRACE(built);
        // A fresh stage for each row, or analyses built for the row before would show up in this
        // one.
        use(kShader);
        ShaderPass pass = {{.flags = flags}};
        EXPECT_EQ(run(pass), TZC_OK);
        EXPECT_EQ(alive(), built);
        const TZC_PASS_WORKER& worker = pass.atPerform;
        // Spells the non-null pointers in the order alive() uses, so the table can write both
        // columns alike.
        EXPECT_EQ(std::string(worker.callGraph ? "calls " : "") + (worker.duInfo ? "du " : "") +
                      (worker.lvInfo ? "live " : ""),
                  given);
        EXPECT_EQ(worker.compileParam, &stage->request);
        // The property names neither an option kind nor a memory kind, so both pointers stay null.
        EXPECT_EQ(worker.options, nullptr);
        EXPECT_EQ(worker.mm, nullptr);
    }
}

TEST_F(PassManager, DestroysWhatIsSpoiledAndWhatRestsOnIt) {
    // Spoiling can be declared in the property or reported while the pass runs, and a reported
    // KEEPS bit takes a declared one back. Keeping the chains does not help when def-use goes,
    // since they rest on it. Spoiled blocks cost the CFG and liveness but leave def-use, chains
    // and webs, whereas a spoiled CFG leaves only the call graph.
    const struct {
        uint32_t declared;
        uint32_t reported;
        const char* left;
    } cases[] = {
        {0, 0, "calls cfg du chains webs live "},
        {TZC_PASS_SPOILS_CALL_GRAPH, 0, ""},
        {0, TZC_PASS_SPOILS_CFG, "calls "},
        {TZC_PASS_SPOILS_DEF_USE, 0, "calls cfg "},
        {TZC_PASS_SPOILS_DU_CHAINS, 0, "calls cfg du "},
        {TZC_PASS_SPOILS_WEBS, 0, "calls cfg du chains live "},
        {TZC_PASS_SPOILS_LIVENESS, 0, "calls cfg du chains webs "},
        {TZC_PASS_SPOILS_ALL, 0, ""},
        {TZC_PASS_SPOILS_DEF_USE | TZC_PASS_SPOILS_DU_CHAINS,
         TZC_PASS_KEEPS_DEF_USE | TZC_PASS_KEEPS_DU_CHAINS, "calls cfg du chains webs live "},
        {TZC_PASS_SPOILS_DEF_USE, TZC_PASS_KEEPS_DU_CHAINS, "calls cfg "},
        {TZC_PASS_SPOILS_BLOCKS, 0, "calls du chains webs "},
        {TZC_PASS_SPOILS_DEF_USE, TZC_PASS_SPOILS_BLOCKS, "calls "},
    };
    for (const auto& [declared, reported, left] : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << declared << " " << reported);
        // The stage is shared by all rows, so what the last row spoiled is built again before the
        // next one.
        ASSERT_EQ(run({.flags = kAllAnalyses}), TZC_OK);
        // The pass asks for no analyses itself, so nothing it spoils is rebuilt on its account.
        ShaderPass pass = {{.invalidatedAnalyses = declared}};
        pass.work = [bits = reported](TZC_PASS_WORKER* worker) -> TZC_ERR {
            report(worker, bits);
            return TZC_OK;
        };
        EXPECT_EQ(run(pass), TZC_OK);
        EXPECT_EQ(alive(), left);
    }
}

TEST_F(PassManager, AsksBeforeItRuns) {
    // A pass that is switched off is not even asked, and neither builds nor spoils. One without
    // work still has its declared CFG spoiled. One that fails keeps the CFG and the def-use info
    // built for it, because the declared spoiling is not applied.
    const struct {
        const char* name;
        bool isOn;
        bool hasWork;
        uint32_t flags;
        TZC_ERR result;
        const char* calls;
        const char* left;  // of the call graph and the CFG, which the pass spoils
    } cases[] = {
        {"off", false, true, TZC_PASS_BUILD_FIRST, TZC_OK, "", "calls cfg "},
        {"no work", true, false, 0, TZC_OK, "NeedRun ", "calls "},
        {"no work, built first", true, false, TZC_PASS_BUILD_FIRST, TZC_OK, "NeedRun ", "calls "},
        {"fails", true, true, 0, TZC_ERR_OUT_OF_RESOURCES, "NeedRun Perform ", "calls cfg du "},
        {"works", true, true, TZC_PASS_BUILD_FIRST, TZC_OK, "NeedRun Perform ", "calls "},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        use(kShader);
        // Gives the pass a CFG to spoil, so that "calls " and "calls cfg " tell the outcomes
        // apart.
        ASSERT_EQ(run({.flags = TZC_PASS_NEEDS_CFG}), TZC_OK);
        ShaderPass pass = {{.flags = row.flags | TZC_PASS_NEEDS_DEF_USE,
                            .invalidatedAnalyses = TZC_PASS_SPOILS_CFG,
                            .memoryKind = TZC_PASS_MEMORY_PRIVATE,
                            .optionKind = TZC_OPTION_CPP}};
        pass.hasWork = row.hasWork;
        pass.work = [&](TZC_PASS_WORKER*) { return row.result; };
        // The pass runs as instance 1. Switching instance 0 off shows that it follows its own
        // record and not the first one.
        options.cpp[0].on = 0;
        options.cpp[1].on = row.isOn;
        EXPECT_EQ(run(pass, 1), row.result);
        EXPECT_EQ(pass.calls, row.calls);
        EXPECT_EQ(alive(), row.left);
        EXPECT_EQ(pass.atNeedRun.options, row.isOn ? &options.cpp[1] : nullptr);
        // & binds tighter than &&, so this reads as on and built first. Without that flag def-use
        // is still missing when the pass is asked, and a pass that is off has no copy at all.
        const bool isBuiltFirst = row.isOn && row.flags & TZC_PASS_BUILD_FIRST;
        EXPECT_EQ(pass.atNeedRun.duInfo != nullptr, isBuiltFirst);
    }
}

TEST_F(PassManager, GivesMemoryOfEachKind) {
    // One slot for each memory kind, indexed by its value, so six must stay more than the highest
    // kind tried.
    std::vector<void*> first(6), second(6);
    for (std::vector<void*>* blocks : {&first, &second}) {
        for (uint32_t kind = TZC_PASS_MEMORY_NONE; kind <= TZC_PASS_MEMORY_ARENA2; ++kind) {
            ShaderPass pass = {{.memoryKind = kind}};
            pass.work = [&](TZC_PASS_WORKER* worker) -> TZC_ERR {
                // Without a memory kind there is no manager to allocate from, and the slot stays
                // null, as checked below.
                if (worker->mm) (*blocks)[kind] = tzcMM_Alloc(worker->mm, 3000);
                // Only the private pass of the first round fails, to see that its memory comes
                // back on that path too.
                return blocks == &first && kind == TZC_PASS_MEMORY_PRIVATE ? TZC_ERR_FAILURE
                                                                           : TZC_OK;
            };
            EXPECT_EQ(run(pass) != TZC_OK, blocks == &first && kind == TZC_PASS_MEMORY_PRIVATE);
            EXPECT_EQ((*blocks)[kind] != nullptr, kind != TZC_PASS_MEMORY_NONE) << kind;
        }
    }
    // Arena memory starts over for each pass, so the same address returns, for both arena kinds.
    // Shared and buddy blocks of the first round are still held, so the second round gets others.
    EXPECT_EQ(first[TZC_PASS_MEMORY_ARENA], first[TZC_PASS_MEMORY_ARENA2]);
    EXPECT_EQ(first[TZC_PASS_MEMORY_ARENA], second[TZC_PASS_MEMORY_ARENA]);
    EXPECT_NE(first[TZC_PASS_MEMORY_SHARED], second[TZC_PASS_MEMORY_SHARED]);
    EXPECT_NE(first[TZC_PASS_MEMORY_BUDDY], second[TZC_PASS_MEMORY_BUDDY]);
    // Two passes used private memory, one of them failing, and a single chunk served both.
    EXPECT_EQ(tzcBILST_GetNodeCount(&memory.privatePool.chunks), 1u);
}

// Whoever spoils only the chains did not say what new instructions define.
TEST_F(PassManager, ChainsFollowTheCodeAsItIs) {
    ASSERT_EQ(run({.flags = TZC_PASS_NEEDS_DU_CHAINS}), TZC_OK);
    // Set by the first pass and read by the second, which works because both run on the same
    // stage.
    NUR_Inst* added = nullptr;
    ShaderPass adder = {{.invalidatedAnalyses = TZC_PASS_SPOILS_DU_CHAINS}};
    adder.work = [&](TZC_PASS_WORKER* worker) {
        NUR_Function* main = shaderOf(worker)->mainFunction;
        NUR_Inst* like = firstInst(main)->next;
        return NUR_Function_AddCopiedInstructionAfter(main, like, like, 1, &added);
    };
    ASSERT_EQ(run(adder), TZC_OK);
    // Def-use still counts as valid although the code has changed since it was built. The next
    // request for chains has to take in the added instruction.
    EXPECT_EQ(alive(), "calls cfg du ");

    ShaderPass reader = {{.flags = TZC_PASS_NEEDS_DU_CHAINS}};
    reader.work = [&](TZC_PASS_WORKER* worker) -> TZC_ERR {
        NUR_Inst* definer = nullptr;
        // The copy writes the same operand as the instruction it was made from and stands closer
        // to the reader, so it alone must be found as the definition.
        EXPECT_TRUE(tzcDU_GetUniqueDefOfUsage(worker->duInfo, added->next, added->next->src[0], 0,
                                              &definer));
        EXPECT_EQ(definer, added);
        return TZC_OK;
    };
    EXPECT_EQ(run(reader), TZC_OK);
}

TEST_F(PassManager, PassesSeeNoSsaForm) {
    use(kSsaShader);
    ShaderPass idle;
    // A pass without work leaves the front end's SSA form in place; the form goes only when a pass
    // really runs.
    idle.hasWork = false;
    EXPECT_EQ(run(idle), TZC_OK);
    EXPECT_TRUE(stage->shader->flags & NUR_SHADERFLAG_FRONT_END_SSA);
    EXPECT_EQ(run(TZC_PASS_PROPERTY{}), TZC_OK);
    EXPECT_FALSE(stage->shader->flags & NUR_SHADERFLAG_FRONT_END_SSA);

    // Each round starts in the opposite form, as form ^ TZC_PASS_SSA is 0 for the SSA round and
    // TZC_PASS_SSA for the other. The second run thus has to convert, and either direction costs
    // def-use and all that rests on it.
    for (const uint32_t form : {TZC_PASS_SSA, TZC_PASS_FLAG{}}) {
        ASSERT_EQ(run({.flags = kAllAnalyses | (form ^ TZC_PASS_SSA)}), TZC_OK);
        EXPECT_EQ(run({.flags = form}), TZC_OK);
        EXPECT_EQ(stage->shader->flags & NUR_SHADERFLAG_SSA, form ? NUR_SHADERFLAG_SSA : 0);
        EXPECT_EQ(alive(), "calls cfg ");
    }
}

TEST_F(PassManager, LendsTheShaderTheRequest) {
    EXPECT_EQ(stage->shader->dumpOptions, &options.dump);
    EXPECT_EQ(stage->shader->compileParam, &stage->request);
    ASSERT_EQ(run({.flags = kAllAnalyses}), TZC_OK);
    // The shader may outlive the request, so finalizing must clear the borrowed pointers and take
    // the CFG down.
    finish();
    EXPECT_EQ(stage->shader->dumpOptions, nullptr);
    EXPECT_EQ(stage->shader->compileParam, nullptr);
    EXPECT_FALSE(tzcNUR_IsCFGBuilt(stage->shader.get()));

    stage->pm = {};  // of a request that never came to its manager
    EXPECT_EQ(tzcPM_FinalizeShaderPassManager(&stage->pm, 1), TZC_OK);
}

TEST_F(PassManager, ProgramPassesSeeAllStages) {
    TZC_PROGRAM_LINK_PARAM link = {};
    TZC_PROGRAM_PASS_MANAGER program;
    ASSERT_EQ(tzcPM_InitializeProgramPassManager(&program, &link, nullptr, &options), TZC_OK);
    // These stages use the program's stage memory and not the fixture's, which ties their lifetime
    // to the program manager.
    Stage vertex(kShader, &program.stageMemory, &options, &chip);
    Stage fragment(kShader, &program.stageMemory, &options, &chip);
    // Slots go by stage, with null for a stage the program lacks. The fragment stage sits at index
    // 4.
    TZC_ANALYSES* const stages[kStageCount] = {&vertex.pm.analyses,   nullptr, nullptr, nullptr,
                                               &fragment.pm.analyses, nullptr};
    tzcPM_SetProgramStageShaders(&program, stages);
    const auto run = [&](ProgramPass& pass) {
        return tzcPM_RunProgramPass(&program, perform, getPassProp<TZC_PROGRAM_PASS_WORKER>,
                                    needRun, 0, &pass);
    };

    ProgramPass pass = {{.flags = kAllAnalyses,
                         .invalidatedAnalyses = TZC_PASS_SPOILS_WEBS,
                         .memoryKind = TZC_PASS_MEMORY_PRIVATE}};
    pass.work = [](TZC_PROGRAM_PASS_WORKER* worker) -> TZC_ERR {
        // Reported spoiling is kept per stage: this costs only the fragment stage its CFG, while
        // the webs declared in the property go in both.
        worker->invalidatedAnalyses[4] |= TZC_PASS_SPOILS_CFG;
        return tzcMM_Alloc(worker->mm, 3000) ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
    };
    EXPECT_EQ(run(pass), TZC_OK);
    EXPECT_EQ(pass.atPerform.linkParam, &link);
    EXPECT_THAT(pass.atPerform.stages, testing::ElementsAreArray(stages));
    EXPECT_EQ(::alive(vertex.pm.analyses), "calls cfg du chains live ");
    EXPECT_EQ(::alive(fragment.pm.analyses), "calls ");

    // A pass that asks for no analyses gets no stages either.
    ProgramPass plain;
    EXPECT_EQ(run(plain), TZC_OK);
    EXPECT_THAT(plain.atPerform.stages, Each(IsNull()));

    (void)tzcPM_FinalizeShaderPassManager(&vertex.pm, 0);
    (void)tzcPM_FinalizeShaderPassManager(&fragment.pm, 0);
    // Comes last, since the stage managers finalized above still use its memory.
    tzcPM_FinalizeProgramPassManager(&program);
}

}  // namespace
