// Whether a shader still does the same after a pass:
//
//     EXPECT_EQ(keepsBehaviour(shader.get(), [&] { runPass(shader.get()); }), "");
//
// The text says what is wrong: what the checker finds, a run that fails, the first output or word
// of memory that differs, and then the shader before and after.
#pragma once

#include <functional>
#include <string>

#include "bed/nur/eval/eval.h"

// Several runs, each with values of its own.
struct Behaviour {
    std::string text;  // of the shader
    std::vector<EvalResult> results;
};
Behaviour behaviourOf(NUR_Shader* shader, uint32_t runs = 4);

// Floats may differ a little. A value that nobody wrote before may be anything now.
struct Tolerance {
    float absolute = 1e-5f;
    float relative = 1e-4f;
};
// For a compiled shader: the chip's sines and logarithms, and chains of them, are no better.
inline constexpr Tolerance kChipTolerance = {2e-3f, 2e-4f};
std::string difference(const EvalResult& before, const EvalResult& after, Tolerance tolerance = {});
std::string difference(const Behaviour& before, NUR_Shader* after);

std::string sameBehaviour(NUR_Shader* before, NUR_Shader* after, uint32_t runs = 4);
std::string keepsBehaviour(NUR_Shader* shader, const std::function<void()>& pass,
                           uint32_t runs = 4);
