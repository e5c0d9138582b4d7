// What a debugger sees of a program on several roads. It may never show a wrong value:
//
//     expectAllFound(frontend::Stage::Compute, {"void main() { int a = given.x; result.x = a; }"});
#pragma once

#include <map>
#include <regex>

#include "bed/chip_with.h"
#include "bed/option_word.h"
#include "bed/program/debugger.h"
#include "bed/refusal.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"
#include "hep_test.h"

// So that most indices come to all elements.
inline constexpr uint32_t kRuns = 12;
// For programs with ways that few inputs take.
inline constexpr uint32_t kManyRuns = 50;

using ViewsByRoad = std::map<std::string, DebuggerViews>;

// One way to compile a stage whose debug information is then checked. The name is the key under
// which the counts are gathered, and setup joins the rest with an input and a number of runs. The
// strings are only pointed to, so they have to outlive the road, as literals do.
struct DebuggerRoad {
    const char *name, *options;
    uint64_t driverOptions = 0;
    bool hasImmediates = true;  // else numbers are in constant registers

    // Each road takes the full chip and changes at most its immediates, so that roads differ in
    // nothing but these, the options and the driver options.
    CompileSetup setup(const EvalInput& input, uint32_t runs) const {
        return {.chip = chipWith({{TZC_HW_IMMEDIATES, hasImmediates}}, "full"),
                .options = options,
                .input = input,
                .runs = runs,
                .driverOptions = driverOptions};
    }
};
// The order matters: kFewRoads takes the first two, and viewFragment links with the setup of the
// first. The names matter as well, since a test looks up the optimised road among the results.
inline constexpr DebuggerRoad kDebuggerRoads[] = {{"optimised", ""},
                                                  {"inlined", "", TZC_DRIVER_INLINE},
                                                  {"unoptimised", kUnoptimised},
                                                  {"without immediates", "", 0, false}};
// For programs that take long.
inline constexpr auto kFewRoads = std::span(kDebuggerRoads).first<2>();

// One stage by itself.
inline void viewAlone(frontend::Stage stage, const std::string& text, const EvalInput& input,
                      uint32_t runs, ViewsByRoad* views,
                      std::span<const DebuggerRoad> roads = kDebuggerRoads) {
    SCOPED_TRACE(testing::Message() << "seed " << input.seed << "\n" << text);
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(stage, text);
    for (const DebuggerRoad& road : roads) {
        std::string complaint;
        // What the compile prints is caught, because it tells a program that is too much for a
        // road from a real complaint. The former only skips this road. Its entry in views has been
        // made by then, so a road that skips all its programs stays without a value found, which
        // the first expectAllFound rejects.
        const std::string said = hepTestPrintedBy([&] {
            complaint =
                debuggerErrs(shader.nur.get(), road.setup(input, runs), &(*views)[road.name]);
        });
        if (isTooMuch(said)) continue;
        // Leaves at the first complaint without trying the other roads. It returns from this
        // function alone, so callers have to ask for fatal failures themselves.
        ASSERT_EQ(complaint, "") << road.name << "\n" << said;
    }
}

// By itself, and through the other door.
inline void viewCompute(const std::string& text, EvalInput input, uint32_t runs,
                        ViewsByRoad* views) {
    // The input is a copy, so the caller's stays as it is. Both doors then compute group 0.
    input.values["gl_WorkGroupID"] = {0, 0, 0};
    viewAlone(frontend::Stage::Compute, text, input, runs, views);
    // Without this, the legacy road would still run after a failure and bury the first message.
    if (testing::Test::HasFatalFailure()) return;

    SCOPED_TRACE(testing::Message() << "legacy, seed " << input.seed << "\n" << text);
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, text}});
    const ztSTATUS status = program.link(flags);
    // A program that is too long is no failure, but views then gets no legacy entry from it.
    if (status == ztSTATUS_TOO_MANY_INSTRUCTIONS) return;
    ASSERT_EQ(status, ztSTATUS_OK);
    ASSERT_EQ(debuggerErrs(shader.nur.get(), program, input, runs, &(*views)["legacy"]), "");
}

// By itself, and behind a vertex shader that gives it `place`, `pos`, `given` and `more`.
inline void viewFragment(const std::string& text, const EvalInput& input, uint32_t runs,
                         ViewsByRoad* views, std::span<const DebuggerRoad> roads = kDebuggerRoads) {
    // The text has to come without a version, since the linked program below puts its own in
    // front.
    viewAlone(frontend::Stage::Fragment, text, input, runs, views, roads);
    if (testing::Test::HasFatalFailure()) return;

    // Interpolation would round.
    const std::string flat =
        std::regex_replace(text, std::regex("in ((\\w+ )?vec4 (place|pos);)"), "flat in $1");
    SCOPED_TRACE(testing::Message() << "linked, seed " << input.seed << "\n" << flat);
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Program program(frontend::compileGlsl(
        std::vector<frontend::Source>{{frontend::Stage::Vertex, R"(#version 450
            in vec4 first;
            in ivec4 second;
            flat out vec4 place, pos;
            flat out ivec4 given, more;
            void main() {
                place = pos = first;
                given = more = second;
                gl_Position = vec4(1);
            })"},
                                      {frontend::Stage::Fragment, "#version 450\n" + flat}}));
    // These are bare pointers. The program owns the shaders and has to live as long as they are
    // used.
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& each : program.shaders()) shaders.push_back(each.nur.get());
    const LinkedProgram linked(shaders, kDebuggerRoads[0].setup(input, runs));
    ASSERT_EQ(linked.complaint, "");
    // Only the fragment stage is looked at; the vertex shader is there to feed it.
    ASSERT_EQ(debuggerErrs(linked, Hardware::kFragment, &(*views)["linked"]), "");
}

// A debugger that shows nothing would not miss anything either, so each road must also have found
// a value.
inline void expectAllFound(const ViewsByRoad& all) {
    EXPECT_FALSE(all.empty());
    for (const auto& [road, views] : all) {
        EXPECT_GT(views.found, 0u) << road;
        EXPECT_EQ(views.missed, 0u) << road << ", " << views.firstMissed;
    }
}

// Each value that the programs need. A compute shader without a block has `given` and `result`.
inline void expectAllFound(frontend::Stage stage, const std::vector<std::string>& programs,
                           uint32_t runs = kRuns) {
    using frontend::Stage;
    for (std::string program : programs) {
        // The block takes a line of its own, so the lines of the program move down by one. A
        // program that already has a Data block keeps it and has to name its members itself.
        if (stage == Stage::Compute && program.find("buffer Data") == program.npos)
            program.insert(0, "buffer Data { ivec4 given, result; };\n");
        ViewsByRoad all;
        if (stage == Stage::Compute)
            viewCompute(program, {}, runs, &all);
        else if (stage == Stage::Fragment)
            viewFragment(program, {}, runs, &all);
        else
            viewAlone(stage, program, {}, runs, &all);
        SCOPED_TRACE(program);
        // Added up over the roads, unlike above: in a small program, a single road may have
        // nothing left to find.
        uint32_t found = 0;
        for (const auto& [road, views] : all) {
            found += views.found;
            EXPECT_EQ(views.missed, 0u) << road << ", " << views.firstMissed;
        }
        EXPECT_GT(found, 0u);
        // This also fails for a compute program that is too long for the legacy link, so programs
        // given here have to be short.
        EXPECT_EQ(all.contains("legacy"), stage == Stage::Compute);
    }
}
