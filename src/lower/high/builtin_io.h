// What Vulkan's stages have of the built-in inputs and outputs.
#pragma once

#include <cstdint>

namespace tzc {

struct BuiltinIo {
    uint32_t nameId;
    // The stages that have it as an input or output, with the bit 1 << NUR_ShaderKind for each.
    uint32_t readers, writers;
    // How many integers or truth values it consists of; 0 for any other. A longer type has nothing
    // behind them.
    uint32_t integers;
};

// Any other name belongs to all stages, and is that of no integers.
const BuiltinIo& builtinIo(uint32_t nameId);

}  // namespace tzc
