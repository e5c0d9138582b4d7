// What a debugger sees of one shader on several roads. It may never show a wrong value.
#pragma once

#include <map>

#include "bed/option_word.h"
#include "bed/program/debugger.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"

// So that most indices come to all elements.
inline constexpr uint32_t kRuns = 12;
using ViewsByRoad = std::map<std::string, DebuggerViews>;

// Also without optimising, with functions inlined, and through the other door.
inline void viewCompute(uint32_t seed, const std::string& text, ViewsByRoad* views) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Compute, text);
    const EvalInput input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}, .seed = seed};
    constexpr struct {
        const char *road, *options;
        uint64_t driverOptions;
    } kRoads[] = {
        {"optimised", "", 0}, {"unoptimised", kUnoptimised, 0}, {"inlined", "", TZC_DRIVER_INLINE}};
    for (const auto& [road, options, driverOptions] : kRoads)
        ASSERT_EQ(debuggerErrs(shader.nur.get(),
                               {.chip = useChip("full"),
                                .options = options,
                                .input = input,
                                .runs = kRuns,
                                .driverOptions = driverOptions},
                               &(*views)[road]),
                  "")
            << "seed " << seed << road << text;

    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, text}});
    const ztSTATUS status = program.link(flags);
    if (status == ztSTATUS_TOO_MANY_INSTRUCTIONS) return;
    ASSERT_EQ(status, ztSTATUS_OK) << "seed " << seed << text;
    ASSERT_EQ(debuggerErrs(shader.nur.get(), program, input, kRuns, &(*views)["legacy"]), "")
        << "legacy, seed " << seed << text;
}

// Alone, also with functions inlined, and behind a vertex shader.
inline void viewFragment(uint32_t seed, const std::string& text, DebuggerViews* views,
                         uint32_t runs = kRuns) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Shader shader = translated(frontend::Stage::Fragment, text);
    for (const uint64_t driverOptions : {uint64_t{0}, uint64_t{TZC_DRIVER_INLINE}})
        ASSERT_EQ(debuggerErrs(shader.nur.get(),
                               {.chip = useChip("full"),
                                .input = {.seed = seed},
                                .runs = runs,
                                .driverOptions = driverOptions},
                               views),
                  "")
            << "seed " << seed << text;

    // What the vertex shader gives is not interpolated, as that would round.
    std::string last = "#version 450\n" + text;
    if (const size_t place = last.find("vec4 place;"); place != last.npos)
        last.insert(last.rfind("in ", place), "flat ");
    const frontend::Program program(frontend::compileGlsl(
        std::vector<frontend::Source>{{frontend::Stage::Vertex, R"(#version 450
            in vec4 first;
            in ivec4 second;
            flat out vec4 place;
            flat out ivec4 given;
            void main() {
                place = first;
                given = second;
                gl_Position = vec4(1);
            })"},
                                      {frontend::Stage::Fragment, last}}));
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& each : program.shaders()) shaders.push_back(each.nur.get());
    const LinkedProgram linked(shaders,
                               {.chip = useChip("full"), .input = {.seed = seed}, .runs = runs});
    ASSERT_EQ(linked.complaint, "") << "seed " << seed;
    ASSERT_EQ(debuggerErrs(linked, Hardware::kFragment, views), "")
        << "linked, seed " << seed << last;
}

inline void expectAllFound(const ViewsByRoad& all) {
    EXPECT_EQ(all.size(), 4u);
    for (const auto& [road, views] : all) {
        EXPECT_GT(views.found, 0u) << road;
        EXPECT_EQ(views.missed, 0u) << road;
    }
}
