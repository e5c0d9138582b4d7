// Runs encoded machine code, so that a test can compare what the last instruction words compute
// with what the shader said.
//
// It knows the operations on 8, 16 and 32 bits, packed or not, memory, and the textures and images
// of bed/texture.h. Whatever else it meets, such as the vision extension, ends the run with an
// error that shows the instruction; no result is ever guessed.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "bed/texture.h"
#include "codegen/mcode/inst.h"

using McChannels = std::array<uint32_t, 4>;

inline McChannels mcFloats(float x, float y = 0, float z = 0, float w = 0) {
    return {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y), std::bit_cast<uint32_t>(z),
            std::bit_cast<uint32_t>(w)};
}

// Words by address, in blocks: { start, contents }. An access outside the blocks is an error.
using McMemory = std::map<uint32_t, std::vector<uint32_t>>;

// Thrown by whatever cannot go on.
struct McError {
    std::string what;
};

// The vertices around a tessellation or geometry stage. A token is what the chip has put into a
// register for a vertex, a patch or a map of vertices; nobody but the chip knows what it means.
class McAttributes {
  public:
    // From the outputs of `stage`.
    virtual McChannels load(uint32_t stage, uint32_t token, uint32_t vertex, uint32_t slot) = 0;
    virtual void store(uint32_t token, uint32_t slot, const McChannels& value,
                       uint32_t channels) = 0;
    // Both return the token of the next vertex.
    virtual uint32_t emit(uint32_t token) = 0;
    virtual uint32_t restart(uint32_t token) = 0;

  protected:
    ~McAttributes() = default;
};

struct McMachine {
    // Registers start with a value that no program expects.
    static constexpr uint32_t kNotWritten = 0x7FCDEAD5;

    explicit McMachine(const ztHW_CAPS& chip);

    float temp(uint32_t reg, uint32_t channel) const {
        return std::bit_cast<float>(temps[reg][channel]);
    }

    ztHW_CAPS caps;
    std::vector<McChannels> temps;  // to use one more is an error
    std::vector<McChannels> uniforms;
    // Inputs that are no ordinary registers, by source type and number.
    std::map<std::pair<uint32_t, uint32_t>, McChannels> specials;
    McChannels a0 = {}, b0 = {};
    McMemory memory, localMemory;
    std::map<uint32_t, Texture> textures;  // by sampler
    // Only pixels have them. Elsewhere a read must say its level.
    bool hasNeighbours = true;
    // A pixel that is only there for the derivatives of its neighbours.
    bool isHelper = false;
    McAttributes* attributes = nullptr;
    // Which of the two threads of dual-16 code runs. Each has its half of an ordinary register;
    // what the other one writes becomes a value that no program expects.
    std::optional<uint32_t> dual16Thread;
    // With robust access a chip that compares addresses reads the first and the last byte that may
    // be touched behind each of them. Outside, reads give 0 and writes nothing.
    bool checksBounds = false;
    // A program that takes more does not end.
    uint32_t maxSteps = 2'000'000;
    // Off for code of the legacy generator, which leaves the bit clear that says "not packed".
    bool packsComponents = true;
};

struct McRunResult {
    std::string error;  // empty when the program ran to its end
    bool killed = false;
    uint32_t steps = 0;
};

// What all machines of this thread have spent.
struct McCosts {
    uint64_t instructions = 0;
    uint64_t waits = 0;      // of how many instructions, for what was still on its way
    uint64_t registers = 0;  // that each run has touched

    McCosts& operator+=(const McCosts& more) {
        instructions += more.instructions;
        waits += more.waits;
        registers += more.registers;
        return *this;
    }
};
inline thread_local McCosts mcCosts;

// Runs from the first instruction to behind `endPc`, the last one of the main function; what
// follows are the functions that it calls. Nops that the generator puts in place of barriers stop
// the run unless they are allowed: an instruction that was not encoded looks the same.
McRunResult mcRun(McMachine& machine, std::span<const TZC_MC_INST> code, uint32_t endPc,
                  bool allowNops = false);

// Runs the threads of a patch, or of work groups of one size that are on the chip at a time. All
// share the memory of the first. Each group in turn goes on to its next barrier; as many threads as
// fit the cores do so in step, and more of them one after the other. Four pixels, in two rows, take
// derivatives from each other; one by itself has those of bed/texture.h.
std::vector<McRunResult> mcRunGroups(std::span<McMachine> threads,
                                     std::span<const TZC_MC_INST> code, uint32_t endPc,
                                     size_t groupCount = 1);
