// What the pass prints, by the bits of its option's trace word.
#pragma once

#include <cstdint>

namespace tzc {

enum : uint32_t {
    kTraceInputGraph = 0x1,
    kTraceOutputGraph = 0x2,
    kTraceBlockInput = 0x4,
    kTraceBlockOutput = 0x8,
    kTraceNew = 0x10,
    kTraceCommon = 0x20,
    kTraceReplacement = 0x40,
    kTraceKills = 0x80,
};

}  // namespace tzc
