// Runs NUR code at any level, so that a test can compare what a shader computes with what it should
// compute, or with what it computed before a pass:
//
//     EvalInput input;
//     input.values["color"] = evalFloats({1, 0.5, 0, 1});
//     const EvalResult result = evaluate(shader.get(), input);
//     EXPECT_EQ(result.error, "");
//     EXPECT_EQ(result.outputs.at("result")[0].asFloat(), 0.5f);
//
// It knows floats, halves and integers of all widths, packed or not, and the textures and images of
// bed/texture.h. Whatever else it meets, such as the vision extension, ends the run with an error
// that shows the instruction; no result is ever guessed. A value that nobody wrote may be copied
// and computed with, and makes the result one that nobody wrote; to jump by it or to use it as an
// index or an address is an error.
//
// A half lies in the low 16 bits of its channel, a narrow integer is extended. Of 64-bit integers
// one register holds the low words of four components and the next one their high words.
#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "bed/texture.h"
#include "tzc/nur/nur.h"

struct EvalWord {
    uint32_t bits = 0;
    bool isDefined = false;
    bool isFloat = false;   // what it was written as
    bool isStored = false;  // in memory: by the shader

    float asFloat() const { return std::bit_cast<float>(bits); }
    int32_t asInt() const { return static_cast<int32_t>(bits); }
};

std::vector<uint32_t> evalFloats(std::initializer_list<float> values);

// By the names of EvalInput; outputs have four words to a register.
using EvalValues = std::map<std::string, std::vector<EvalWord>>;

struct EvalInput {
    // Inputs and uniforms by name, four words to a register; a member of a struct is "light.color",
    // or "lights[1].color", and one of the vertices of a patch or primitive "color@2". What is not
    // given is made from the seed and the name.
    std::map<std::string, std::vector<uint32_t>> values;
    // Blocks and images by name, "lights[1]" for one of an array. The others are made from the seed
    // too.
    std::map<std::string, std::vector<uint32_t>> memory;
    // Inputs that the stage before has made, and perhaps left unwritten. They hold over `values`.
    EvalValues passed;
    uint32_t seed = 0;
    uint32_t maxSteps = 2'000'000;
    // With a seed, what has medium precision becomes a number that 16 bits may keep of it.
    std::optional<uint32_t> halfSeed = {};
    std::map<std::string, ImageSize> imageSizes;
    // By the names of textures; the others are functions.
    std::map<std::string, std::shared_ptr<const Picture>> pictures;
    // Outside the blocks reads give 0 and writes nothing. Otherwise they are errors.
    bool isRobust = false;
    // What GLSL leaves open, such as 0 / 0, counts as written by nobody.
    bool leavesOpen = false;

    ImageSize sizeOfImage(const std::string& name) const {
        return imageSizes.contains(name) ? imageSizes.at(name) : ImageSize{};
    }
};

struct EvalResult {
    std::string error;  // empty when the shader ran to its end
    bool isKilled = false;
    uint32_t steps = 0;  // instructions that were executed
    EvalValues outputs;
    EvalValues memory;  // the blocks and images that the run has come to
    EvalValues memoryAtStart;
    // What a geometry shader emits: the outputs of each vertex, and none at the end of a primitive.
    std::vector<EvalValues> vertices;
};

// Runs the main function.
EvalResult evaluate(NUR_Shader* shader, const EvalInput& input = {});

// The inputs of all invocations of a work group, or of a tessellation control shader for one patch:
// `common`, and the ids that tell them apart.
std::vector<EvalInput> groupInputs(const NUR_Shader* shader, const EvalInput& common = {});

// The ids of work groups that a chip may run side by side: the one that the input gives, or some
// neighbours when it leaves that open.
std::vector<std::array<uint32_t, 3>> neighbouringGroups(const EvalInput& common);
// With one of them.
EvalInput inGroup(EvalInput common, const std::array<uint32_t, 3>& id);

// Runs the invocations of a work group or a patch, in turn from barrier to barrier. They share the
// memory that the first one's input describes, and the outputs of a patch.
std::vector<EvalResult> evaluateGroup(NUR_Shader* shader, std::span<const EvalInput> invocations);
// The same with memory that other stages have used before.
class EvalMemory;
std::vector<EvalResult> evaluateGroup(NUR_Shader* shader, std::span<const EvalInput> invocations,
                                      EvalMemory& memory);
