// Runs encoded machine code, so that a test can compare what the last instruction words compute
// with what the shader said.
//
// It knows the 32-bit operations that plain shaders are made of. Whatever else it meets ends the
// run with an error that shows the instruction; no result is ever guessed.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "codegen/mc_inst.h"

using McChannels = std::array<uint32_t, 4>;

inline McChannels mcFloats(float x, float y = 0, float z = 0, float w = 0) {
    return {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y), std::bit_cast<uint32_t>(z),
            std::bit_cast<uint32_t>(w)};
}

// Words by address, in blocks: { start, contents }. An access outside the blocks is an error.
using McMemory = std::map<uint32_t, std::vector<uint32_t>>;

struct McMachine {
    // Registers start with a value that no program expects.
    static constexpr uint32_t kNotWritten = 0x7FCDEAD5;

    explicit McMachine(const ztHW_CAPS& chip);

    float temp(uint32_t reg, uint32_t channel) const {
        return std::bit_cast<float>(temps[reg][channel]);
    }

    ztHW_CAPS caps;
    std::vector<McChannels> temps;
    std::vector<McChannels> uniforms;
    // Inputs that are no ordinary registers, by source type and number.
    std::map<std::pair<uint32_t, uint32_t>, McChannels> specials;
    McChannels a0 = {}, b0 = {};
    McMemory memory, localMemory;
};

struct McRunResult {
    std::string error;  // empty when the program ran to its end
    bool killed = false;
    uint32_t steps = 0;
};

// Runs from the first instruction to behind `endPc`, the last one of the main function; what
// follows are the functions that it calls. Nops that the generator puts in place of barriers stop
// the run unless they are allowed: an instruction that was not encoded looks the same.
McRunResult mcRun(McMachine& machine, std::span<const TZC_MC_INST> code, uint32_t endPc,
                  bool allowNops = false);
