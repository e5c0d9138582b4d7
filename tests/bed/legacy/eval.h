// Runs a legacy shader, with the inputs and results of the NUR evaluator, so that it can be
// compared with itself after a change, with its conversion and with its machine code:
//
//     const EvalInput input = legacyInput(shader.get(), seed);
//     EXPECT_EQ(difference(evaluate(shader.get(), input), evaluate(converted, input)), "");
//     EXPECT_EQ(keepsBehaviour(shader.get(), [&] { optimise(shader.get()); }), "");
//
// docs/legacy.md says what the instructions mean. Whatever that leaves open, such as packed values,
// ends the run with an error that shows the instruction. Built-in inputs and outputs have the names
// that NUR gives them. Of a program of kernels one must be loaded.
#pragma once

#include <functional>

#include "bed/nur/behaviour.h"
#include "tzc/legacy/shader.h"

EvalResult evaluate(const ztSHADER* shader, const EvalInput& input = {});

// As for NUR: all invocations of a work group or a patch, in turn from barrier to barrier.
std::vector<EvalInput> groupInputs(const ztSHADER* shader, const EvalInput& common = {});
std::vector<EvalResult> evaluateGroup(const ztSHADER* shader,
                                      std::span<const EvalInput> invocations,
                                      EvalMemory* shared = nullptr);

// The seed, and the memory that a run makes from it for blocks and for the pointers of a kernel. A
// converted shader does not know where the members of its blocks lie, and must be given it.
EvalInput legacyInput(const ztSHADER* shader, uint32_t seed = 0);

// Each gives what is wrong: what the checker finds, the first thing that differs, and both shaders.
Behaviour behaviourOf(const ztSHADER* shader, uint32_t runs = 4);
std::string difference(const Behaviour& before, const ztSHADER* after);
std::string keepsBehaviour(const ztSHADER* shader, const std::function<void()>& change,
                           uint32_t runs = 4);
