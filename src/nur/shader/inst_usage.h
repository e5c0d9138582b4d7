// What NUR_Shader::instUsage says of the code at each level: a bit for each kind of instruction in
// it. The execution hints hand the words on to the driver (TZC_HINT_middleMemoryUse and its like).
#pragma once

#include <cstdint>

namespace tzc {

// The rows of the table.
enum InstUsage : uint32_t {
    kMemoryUsage,
    kControlUsage,
    kTextureUsage,  // 1 if textures are read
};

enum MemoryUsage : uint32_t {
    kUsesLoads = 0x1,
    kUsesStores = 0x2,
    kUsesImageReads = 0x4,
    kUsesImageWrites = 0x8,
    kUsesAtomics = 0x10,
    kUsesBarriers = 0x20,
    kUsesVisionAtomics = 0x40,
};

enum ControlUsage : uint32_t {
    kUsesJumps = 0x1,
    kUsesCalls = 0x2,
    kUsesKills = 0x4,
};

}  // namespace tzc
