// What a draw should give, by the evaluator on the stages as they were before they were linked. An
// input has the value of the output at its location and component, or else of its name.
#pragma once

#include "bed/nur/eval/state.h"
#include "bed/program/hardware.h"

using StageShaders = std::array<NUR_Shader*, Hardware::kStageCount>;

// The same as Drawn, by the names of the outputs.
struct ExpectedDraw {
    std::vector<EvalValues> vertices;
    std::vector<uint32_t> restarts;
    EvalValues patch;
    std::vector<EvalResult> fragments;
    EvalValues memory;
    EvalValues memoryAtStart;
};

// The ids and the tessellator's vertices for these stages; the attributes are the driver's to
// place.
Draw drawFor(const StageShaders& stages, uint32_t seed);
// For the vertex stage; its attributes differ from vertex to vertex.
EvalInput vertexInput(NUR_Shader* shader, const EvalInput& common, const Draw& draw,
                      uint32_t index);
// Throws an EvalError when a stage does not run.
ExpectedDraw expectedDraw(const StageShaders& stages, const EvalInput& input, const Draw& draw);
