// What the three passes for constants know of a value: constants.cpp, argument_constants.cpp and
// constant_vectors.cpp.
#pragma once

#include "legacy/opt/passes/passes.h"

namespace tzc::sl::opt {

// The constant that a value is, if it is one.
struct Known {
    bool isKnown;
    uint8_t format;
    uint32_t bits;

    bool operator==(const Known&) const = default;
};

// What the instruction writes, if it is the copy of a constant.
inline Known constantOf(const ztSL_INSTRUCTION& inst) {
    const Source source = sourceOf(inst, 0);
    if (!isCopy(inst) || !source.isConstant()) return {};
    return {true, static_cast<uint8_t>(source.format), source.bits()};
}

}  // namespace tzc::sl::opt
