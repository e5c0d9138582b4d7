// Random shaders that are valid, end, and read only what they wrote: the same for the same seed.
//
//     for (uint32_t seed : seeds(100)) {
//         const ShaderPtr shader = makeRandomShader(seed, {.level = 5});
//         EXPECT_EQ(keepsBehaviour(shader.get(), [&] { runPass(shader.get()); }), "") << seed;
//     }
//
// No jump, index, conversion to an integer or other step from one value to the next hangs on a
// float that a pass may compute a little differently, so results can be compared with a tolerance.
// What no later instruction reads is added to a sum that ends in an output, but for a little dead
// code.
#pragma once

#include <string>

#include "bed/nur/text/shader_text.h"

struct RandomShaderOptions {
    uint32_t instCount = 80;      // about as many
    uint32_t instsPerBranch = 8;  // an if or a loop for so many
    // 1 and 2 high, 3 and 4 middle, 5 and 6 low. From the middle level on indexed arrays are read
    // by LDARR and written by STARR, blocks are reached by their addresses, and arguments move
    // through registers.
    uint32_t level = 1;
    bool phis = false;  // at the high level: values meet in phis
    // Vertex, fragment or compute; the last stores its results into the block "results".
    uint32_t stage = NUR_SHADER_FRAGMENT;

    bool branches = true;
    bool loops = true;
    bool calls = true;
    bool floats = true;  // arithmetic on floats; integers are always there
    bool partialWrites = true;
    bool modifiers = true;
    bool arrays = true;
    bool memory = true;
    bool atomics = true;
    bool strays = false;  // half of the accesses to blocks may end outside, for robust access
    bool kills = false;
    bool aggregates = true;  // at the high level: matrices and structs
    bool divisions = true;   // by variables too
    // About every other float has medium precision. What a decision hangs on fits into 16 bits.
    bool precisions = false;

    // How many there are of each uniform block, storage block, texture and image.
    uint32_t copies = 1;

    // These need the high level, and floats.
    bool textures = false;
    bool images = false;
    bool math = false;  // functions of floats and of bits
    // Compute: four invocations that share memory, and store nothing but their results elsewhere.
    bool workGroup = false;

    // Compute, for the OpenCL client, which has no high level. The other three are a kernel's.
    bool isKernel = false;
    bool narrow = false;  // 8- and 16-bit integers, halves
    bool packed = false;
    bool longs = false;
};

ShaderPtr makeRandomShader(uint32_t seed, const RandomShaderOptions& options = {});
// The same as text, to put a small one into a test.
std::string randomShaderText(uint32_t seed, const RandomShaderOptions& options = {});
