// What a debugger sees of whole programs that draw.
#pragma once

#include "frontend/debugger_views.h"

// Each stage, or one alone. Also through the other door.
inline void viewDrawing(const std::vector<frontend::Source>& sources, const EvalInput& input,
                        uint32_t runs, ViewsByRoad* views,
                        std::optional<frontend::Stage> only = {}) {
    // Set before the first compile and kept as a named local, so it lives until the last view is
    // taken.
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    const frontend::Program program(frontend::compileGlsl(sources));
    StageShaders stages = {};
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& shader : program.shaders()) {
        shaders.push_back(shader.nur.get());
        // Both lists borrow their pointers from program, which must outlive them. A stage that the
        // program lacks stays null.
        stages[static_cast<uint32_t>(shader.stage)] = shaders.back();
    }
    // Calls view(stage, views) for each.
    const auto viewStages = [&](const std::string& road, const auto& view) {
        for (const frontend::Shader& shader : program.shaders()) {
            // A stage that is asked for but not in the program gives no views and no failure.
            if (only && shader.stage != *only) continue;
            const auto stage = static_cast<uint32_t>(shader.stage);
            const std::string name = road + ", stage " + std::to_string(stage);
            // ASSERT_EQ leaves only this lambda, so a failed view skips the later stages of its
            // road, and the next road still runs. The key reads like "legacy, stage 0".
            ASSERT_EQ(view(stage, &(*views)[name]), "") << name;
        }
    };
    for (const DebuggerRoad& road : kDebuggerRoads) {
        const LinkedProgram linked(shaders, road.setup(input, runs));
        // A failed link returns from viewDrawing itself, before the legacy part.
        ASSERT_EQ(linked.complaint, "") << road.name;
        viewStages(road.name, [&](uint32_t stage, DebuggerViews* seen) {
            return debuggerErrs(linked, stage, seen);
        });
    }

    useChip("full");
    const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
    LegacyProgram legacy;
    addGlsl(legacy, sources);
    ASSERT_EQ(legacy.link(flags), ztSTATUS_OK);
    viewStages("legacy", [&](uint32_t stage, DebuggerViews* seen) {
        return debuggerErrs(stages, legacy, stage, input, runs, seen);
    });
}
