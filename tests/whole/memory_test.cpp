// An allocation of a request fails, and only that one: each of the platform library's in turn, then
// the first block that each place in the code asks for. The request must say so, or give what it
// gives with all its memory. The sanitizer looks for leaks when the process ends.
#include <fstream>
#include <set>

#include "analysis/flow_graphs.h"
#include "bed/nur/passes.h"
#include "blocks.h"
#include "conform/case.h"
#include "conform/door.h"
#include "hep_test.h"
#include "link/request.h"
#include "link/stage_text.h"
#include "project.h"
#include "support/chunk_store.h"
#include "support/try.h"
#include "whole/roads.h"

namespace {

// Runs requests again and again, each time with one allocation made to fail, and compares the
// result with that of a run in which none fails. A Source is a pair of functions that arm the
// failure and count allocations, and an Attempt wraps them around one request. A test hands over a
// Run, which builds fresh input, passes the request to the Attempt and cleans up. failAtEachPlace
// and failEachAllocation call it first without a failure, to learn the expected bytes and the
// number of steps, and then once for each failure.
struct Source {
    void (*failOneAfter)(uint64_t successes);
    uint64_t (*count)();
};
constexpr Source kPlatform = {hepTestFailOneAllocationAfter, hepTestAllocationCount};
constexpr Source kBlocks = {failOneBlockAfter, blockCount};

class Attempt {
  public:
    Attempt(const Source& source, uint64_t successes) : source_(source), successes_(successes) {}

    // The failure is in this. Whether it has succeeded.
    bool operator()(const std::function<ztSTATUS()>& request) {
        // Spare chunks from an earlier run could serve this one without a new block, so they go
        // before the counting starts.
        tzc::releaseSpareChunks();
        const uint64_t before = source_.count();
        source_.failOneAfter(successes_);
        // Places are noted only when nothing is to fail. Their order is that of the blocks, so an
        // index into the list is also the number of successes before that block.
        if (successes_ == kHepNeverFail) noteBlockPlaces(&places);
        status = request();
        noteBlockPlaces(nullptr);
        // Disarmed before the caller reads the result or cleans up, so that a failure not yet used
        // up cannot strike there.
        source_.failOneAfter(kHepNeverFail);
        // The counter runs on over the whole process, so the request's share is a difference.
        allocations = source_.count() - before;
        return status == ztSTATUS_OK;
    }

    // Starts as a failure, so that a run which never makes its attempt cannot pass for a success.
    ztSTATUS status = ztSTATUS_FAILED;
    uint64_t allocations = 0;
    std::vector<uint64_t> places;  // of the blocks, when none fails

  private:
    const Source& source_;
    uint64_t successes_;
};

// `run` builds a request, attempts it, and gives the bytes that matter of the result.
using Run = std::function<std::string(Attempt&)>;

// Whether the failure was noticed.
bool failOne(const Run& run, const Source& source, uint64_t successes,
             const std::string& expected) {
    SCOPED_TRACE(testing::Message() << "after " << successes << " successes of the "
                                    << (&source == &kBlocks ? "blocks" : "platform library"));
    Attempt attempt(source, successes);
    const std::string result = run(attempt);
    // Any negative status counts as an answer here; any other status needs the same bytes as the
    // run without a failure.
    EXPECT_TRUE(attempt.status < 0 || result == expected) << attempt.status;
    // Checked after run has cleaned up, so a node that is left was lost on the way out of the
    // failure.
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
    // Narrower than the check above: another error is allowed, but it does not count as noticed.
    return attempt.status == ztSTATUS_OUT_OF_MEMORY;
}

// What another request has tried is left out.
void failAtEachPlace(const Run& run) {
    // Static, so it is shared by the tests of one process: which of them tries a place depends on
    // which runs first.
    static std::set<uint64_t> tried;
    hepTestCaptureConsole();
    Attempt whole(kBlocks, kHepNeverFail);
    run(whole);  // fills the caches
    // The first run may ask for blocks that later ones find in a cache. Its places are dropped, so
    // that the indices fit the runs that follow.
    whole.places.clear();
    const std::string expected = run(whole);
    ASSERT_EQ(whole.status, ztSTATUS_OK) << hepTestTakeConsole();
    ASSERT_NE(expected, "");
    for (size_t i = 0; i < whole.places.size() && !testing::Test::HasFailure(); ++i) {
        // Block i fails after i successes. For the places 7, 9, 7, 4 the failures come after 0, 1
        // and 3, since the second 7 is already in the set.
        if (tried.insert(whole.places[i]).second) failOne(run, kBlocks, i, expected);
    }
    hepTestTakeConsole();
}

// The pass over the places comes first and also leaves the caches filled, so the count taken here
// is that of a repeated run. With 5 allocations the failures come after 0, 1, 2, 3 and 4
// successes.
void failEachAllocation(const Run& run) {
    failAtEachPlace(run);
    Attempt whole(kPlatform, kHepNeverFail);
    const std::string expected = run(whole);
    uint32_t refusals = 0;
    for (uint64_t i = 0; i < whole.allocations && !testing::Test::HasFailure(); ++i)
        refusals += failOne(run, kPlatform, i, expected);
    hepTestTakeConsole();
    // Some failure must have come back as out of memory; otherwise the loop could pass without
    // having reached the request.
    EXPECT_GT(refusals, 0u);
}

std::string bytesOf(std::span<const TZC_MC_INST> code) {
    return {reinterpret_cast<const char*>(code.data()), code.size_bytes()};
}

// Joins the code of the stages in their order; a stage without instructions adds nothing.
std::string codeOf(std::span<const TZC_SHADER_EXECUTABLE_PROFILE> stages) {
    std::string bytes;
    for (const auto& sep : stages) bytes += bytesOf({sep.machineCode, sep.instCount});
    return bytes;
}

// Reads the code back from the hardware that a LegacyDriver sets up for the program, so the states
// that lead to the code are tested with it. Of a program that draws, only the vertex and fragment
// code is compared.
std::string codeOf(const LegacyProgram& program) {
    const Hardware chip = LegacyDriver(program, {}).hardware;
    if (program.computes()) return bytesOf(chip.codeOf(chip.computePipe()).insts);
    return bytesOf(chip.codeOf(Hardware::kVertex).insts) +
           bytesOf(chip.codeOf(Hardware::kFragment).insts);
}

// The real libraries take too long to be built so often.
ztSTATUS compileSmallLibrary(uint32_t, uint32_t, const char*, ztSHADER** shader, char**) {
    // Compiled at the first call and kept; later calls only copy it.
    static const auto library =
        frontend::legacy::compileLibrary(ztSHADER_TYPE_LIBRARY, R"(#version 450
        vec4 _kex_roundEven_vec4(vec4 x) { return floor(x + 0.5); }
        vec4 _blend_func(vec4 source, sampler2D target, float width, float height, vec4 equations,
                         vec4 factors, vec4 constant, vec4 position, float yInvert) {
            return source * constant + texture(target, position.xy * width);
        })");
    *shader = nullptr;
    TZC_TRY(ztSHADER_Construct(ztSHADER_TYPE_LIBRARY, shader));
    const ztSTATUS status = ztSHADER_Copy(*shader, library.get());
    // The caller's pointer is cleared as the shader is destroyed, so a failed copy leaves nothing
    // that could be used or freed twice.
    if (status < 0) (void)ztSHADER_Destroy(std::exchange(*shader, nullptr));
    return status;
}

const auto& pairWithLibrary() {
    static const auto modules = pairWith("void main() { o = roundEven(v); }");
    return modules;
}

// ---- the door of Vulkan

TEST(Memory, OfACompileWithTheFirstUseOfALibrary) {
    TZC_HW_CONFIG chip = useChip("full");
    ztSetGLSLCompiler(compileSmallLibrary);
    failEachAllocation([&](Attempt& attempt) {
        // Each run must meet the library for the first time; otherwise only the first one would
        // build it, and no failure would fall into that work.
        forgetLibraries();
        frontend::Program program({&pairWithLibrary().back().spirv, 1});
        TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip};
        TZC_COMPILE_PARAM request = program.compileRequest(frontend::Stage::Fragment, &context);
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        (void)tzcInitializeSEP(&sep);
        // The pointer still has the value of the run before. If the creation below fails, the
        // cleanup must not destroy that data again.
        chip.privateData = nullptr;
        const bool isDone = attempt([&] {
            TZC_TRY(tzcCreatePrivateData(nullptr, &chip.privateData));
            return tzcCompileShader(&request, &sep);
        });
        // The bytes are copied here because the profile that holds the code is finalized next.
        const std::string code = isDone ? codeOf({&sep, 1}) : "";
        (void)tzcFinalizeSEP(&sep);
        (void)tzcDestroyPrivateData(nullptr, chip.privateData);
        return code;
    });
}

TEST(Memory, OfALink) {
    const TZC_HW_CONFIG chip = useChip("full");
    // The request is built anew for each run, so what a failed link leaves in it cannot reach the
    // next one.
    failEachAllocation([&](Attempt& attempt) {
        LinkRequest request(chip,
                            {vertexText("vec2 out layout(location=0) v;", "MOV v, place.xy"),
                             fragmentText("vec2 in layout(location=0) v;", "MOV color, v.xyxy")});
        return attempt([&] { return request.link(); }) ? codeOf(request.pep.stages) : "";
    });
}

// Code and spilled registers take video memory.
TEST(Memory, OfTheStatesOfLinkedStages) {
    const PassOptionText options(kFewRegisters);
    LinkRequest linked(useChip("full"), crowdedPair());
    // Linked once and outside the attempts, so that the failures fall only on the programming of
    // the states.
    ASSERT_EQ(tzcLinkProgram(&linked.param, &linked.pep, nullptr), ztSTATUS_OK);
    TZC_HW_LINK_REQUEST request = {&linked.context};
    // These point into linked.pep, which therefore has to outlive the request.
    for (const uint32_t stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_FRAGMENT})
        request.stages[stage] = &linked.pep.stages[stage];
    failEachAllocation([&](Attempt& attempt) {
        attempt([&] { return tzcProgramHwShaderStages(&request, &linked.states, 0); });
        // Read before the states are finalized. Only the sum of both sizes is compared, not the
        // content of the buffers.
        const uint32_t size = linked.states.stateBufferSize + linked.states.stateDeltaSize;
        (void)tzcFinalizeHwPipelineShadersStates(&linked.context, &linked.states);
        return std::to_string(size);
    });
}

// ---- an analysis that no request above has reached

TEST(Memory, OfTheRelationOfBlocks) {
    failAtEachPlace([](Attempt& attempt) -> std::string {
        // The jump back to A makes a loop. The graph is built before the attempt, so only the
        // relation itself meets the failure.
        FlowGraphs graphs("function @main(void)() {\nLABEL A:\nJMPC.gt A, i, 0\nRET\n}");
        EXPECT_EQ(graphs.build(), TZC_OK);
        const bool isDone = attempt([&] {
            // The analysis has an error type of its own; whatever error it gives is taken for a
            // lack of memory.
            const TZC_ERR err = tzcNUR_BuildBBReachRelation(graphs.shader.get());
            return err ? ztSTATUS_OUT_OF_MEMORY : ztSTATUS_OK;
        });
        return isDone ? graphs.edges() : "";
    });
}

// ---- the legacy door

// These steps come before the roads part.
TEST(Memory, OfAPatchAndALinkWithTheFirstUseOfTheLibraries) {
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_LEGACY);
    ztSetGLSLCompiler(compileSmallLibrary);
    failEachAllocation([&](Attempt& attempt) {
        forgetLibraries();
        LegacyProgram program;
        // Translated before the attempt, so a failure cannot hit the front end.
        for (const auto& module : pairWithLibrary())
            program.add(LegacyShaderPtr(frontend::legacy::translate(module).release()));
        ztSHADER* fragment = program.shaders[Hardware::kFragment].get();
        ztPATCH_DIRECTIVE* directives = nullptr;
        const bool isDone = attempt([&] {
            // The order matters: the patch changes the fragment shader, and the link must see it
            // changed. The directives start as null because they are destroyed below even if this
            // step fails.
            TZC_TRY(ztCreateAlphaBlendDirective(0, &directives));
            TZC_TRY(ztSHADER_DynamicPatch(fragment, directives));
            return ztLinkShaders(program.shaders[0].get(), fragment, flags, &program.state);
        });
        (void)ztDestroyPatchDirective(&directives);
        return isDone ? codeOf(program) : "";
    });
}

class LegacyMemory : public testing::TestWithParam<uint32_t> {
  protected:
    const TZC_HW_CONFIG chip_ = useChip("full");
    const uint32_t flags_ = useLevel(GetParam());
};

TEST_P(LegacyMemory, OfAPipeline) {
    failEachAllocation([&](Attempt& attempt) {
        LegacyProgram program({R"(vertex
            attribute float4 a
            output float4 gl_Position = t1
            MUL t1, a, 1.5)",
                               R"(fragment
            uniform float4 u
            output float4 color location(0) = t1
            MOV t1, u)"});
        return attempt([&] { return program.linkAsPipeline(flags_); }) ? codeOf(program) : "";
    });
}

TEST_P(LegacyMemory, OfAKernelThatIsLinkedSavedAndLoaded) {
    // One program is linked and saved, and a second one loads the bytes. The code of the second is
    // compared, so a loss on the way through the buffer shows as well.
    failEachAllocation([&](Attempt& attempt) {
        LegacyProgram linked({R"(kernels
            kernel k(global data = u8.x) size(1, 1, 1) {
                LOAD i9.x, u8.x, 4u
                STORE i9.x, u8.x, 0u
                RET
            })"});
        LegacyProgram loaded;
        loaded.makeEmptyShaders(linked.type());
        void* buffer = nullptr;
        const bool isDone = attempt([&] {
            uint32_t size = 0;
            TZC_TRY(linked.link(flags_));
            TZC_TRY(linked.save(&buffer, &size));
            // The loading program takes the patch offsets from the linked one by hand, before it
            // loads.
            loaded.state.patchOffsets = linked.state.patchOffsets;
            return loaded.load(linked.type(), {static_cast<char*>(buffer), size});
        });
        (void)ztoOS_Free(nullptr, buffer);
        return isDone ? codeOf(loaded) : "";
    });
}

// ---- all doors

std::string profileOf(const TZC_PROGRAM_EXECUTABLE_PROFILE& pep) {
    // The call allocates the buffer, which is freed once its bytes are in the string.
    uint8_t* saved = nullptr;
    const uint32_t size = tzcSaveEPToBinary(TZC_EP_PROGRAM, &pep, &saved, 0);
    const std::string bytes(reinterpret_cast<char*>(saved), size);
    (void)ztoOS_Free(nullptr, saved);
    return bytes;
}

// Tries only the places, not each allocation of the platform library, and compares the whole saved
// profile rather than the code alone.
void failAsVulkan(const std::vector<frontend::GlslModule>& modules) {
    std::vector<frontend::Spirv> words;
    for (const frontend::GlslModule& module : modules) words.push_back(module.spirv);
    const TZC_HW_CONFIG chip = conform::useChipOf({});
    failAtEachPlace([&](Attempt& attempt) {
        frontend::Program program(words);
        LinkRequest request(chip);
        request.param = program.linkRequest(&request.context);
        return attempt([&] { return request.link(); }) ? profileOf(request.pep) : "";
    });
}

void failAsOpenGl(const std::vector<frontend::GlslModule>& modules, uint32_t level) {
    conform::useChipOf({});
    const uint32_t flags = useLevel(level);
    failAtEachPlace([&](Attempt& attempt) {
        LegacyProgram program;
        for (const frontend::GlslModule& module : modules)
            program.add(LegacyShaderPtr(frontend::legacy::translate(module).release()));
        return attempt([&] { return program.link(flags); }) ? codeOf(program) : "";
    });
}

// OpenGL has a control stage of its own. Modules lie in the order of their stages.
void addDefaultControl(const conform::Case& source, std::vector<frontend::GlslModule>& modules) {
    using frontend::Stage;
    std::set<Stage> stages;
    // The set sorts the stages and keeps one entry for several sources of a stage, so a position
    // in it is an index into the modules.
    for (const frontend::Source& each : source.sources) stages.insert(each.stage);
    const auto evaluation = stages.find(Stage::TessEvaluation);
    if (evaluation == stages.end() || stages.contains(Stage::TessControl)) return;
    // With vertex, evaluation and fragment stages this is 1, the evaluation module.
    const size_t index = std::distance(stages.begin(), evaluation);
    modules.push_back(frontend::compileDefaultControl(modules.at(index).spirv, source.pipeline));
}

TEST(Memory, OfProgramsOfManyKinds) {
    forgetLibraries();  // the small ones
    frontend::legacy::installCompilers();
    for (const auto& entry :
         std::filesystem::directory_iterator(projectRoot() / "tests/conform/cases")) {
        SCOPED_TRACE(entry.path());
        std::ifstream file(entry.path());
        const conform::Case source({std::istreambuf_iterator<char>(file), {}});
        std::vector<frontend::GlslModule> modules = frontend::compileGlslModules(source.sources);
        addDefaultControl(source, modules);
        failAsVulkan(modules);
        failAsOpenGl(modules, ztNURCG_FULL_LINKER);
        // The control stage added above counts too, so a program with tessellation ends here.
        if (modules.size() > 2) continue;  // older roads have no other stages
        failAsOpenGl(modules, ztNURCG_NUR);
        failAsOpenGl(modules, ztNURCG_LEGACY);
    }
}

INSTANTIATE_TEST_SUITE_P(Levels, LegacyMemory,
                         testing::Values(ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER));

}  // namespace
