// Calculating with the constants of ztSL, and which components a source reads. What has no sure
// result is not folded.
#pragma once

#include <optional>

#include "legacy/shader/temps.h"

namespace tzc::sl::opt {

// ---- constants

// What a source with this format and these modifiers gives for the bits.
uint32_t applyModifiers(const Source& source, uint32_t bits);
// The result of an instruction whose sources are constants.
std::optional<uint32_t> ztOpt_EvaluateConstantCode(const ztSL_INSTRUCTION& inst);
// Compares by the format of a.
std::optional<bool> conditionHolds(uint32_t condition, uint32_t a, uint32_t b, uint32_t format);

// One component, without regard to rounding modes and saturation.
std::optional<float> floatResult(uint32_t opcode, float a, float b);
std::optional<uint32_t> integerResult(uint32_t opcode, bool isSigned, uint32_t a, uint32_t b);
// Half away from zero.
uint32_t roundToInteger(double value, bool isSigned);

// ---- the components of sources

// The components that a source names, and those of them that the result depends on.
inline uint32_t ztOpt_SwizzleToEnable(const ztSL_SOURCE& source) {
    return componentsRead(source.swizzle);
}
inline uint32_t ztOpt_GetSourceEnable(const ztSL_INSTRUCTION& inst, const ztSL_SOURCE& source) {
    return componentsRead(source.swizzle, positionsRead(inst));
}
// Whether it names any component of the enable, and whether only such.
inline bool ztOpt_SwizzleReadsEnable(uint32_t swizzle, uint32_t enable) {
    return componentsRead(swizzle) & enable;
}
inline bool ztOpt_SwizzleWithinEnable(uint32_t swizzle, uint32_t enable) {
    return !ztOpt_SwizzleReadsEnable(swizzle, ~enable);
}
// One component, or a constant; so is a source that is not there.
inline bool isScalar(const ztSL_SOURCE& source) {
    return source.kind == ztSL_KIND_NONE || source.kind == ztSL_KIND_CONSTANT ||
           std::has_single_bit(ztOpt_SwizzleToEnable(source));
}

}  // namespace tzc::sl::opt
