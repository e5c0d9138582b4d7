// Calculating with values that are known at compile time. Every pass that folds a comparison or an
// operation asks here, so that all of them agree with what the hardware would do.
//
// Registers have no type: the type given with a value is that of the operand that reads it.
#pragma once

#include "nur/type/table.h"
#include "tzc/nur/opcodes.h"

namespace tzc {

enum class Verdict : uint8_t {
    kFalse,
    kTrue,
    kUnknown,
};

// Whether the condition looks at its first operand alone.
inline bool isOneOperandCondition(uint32_t condition) {
    return condition >= NUR_COND_NOT && condition <= NUR_COND_SELMSB;
}

// The component type of a value of which each component fills one word; NUR_TYPE_UNKNOWN for
// packed, 64-bit and normalised values, with which nothing here can calculate.
uint32_t wordTypeOf(uint32_t typeId);

// One channel of a condition. The types are component types. Conditions that look at a alone ignore
// b, whose type must then be that of a.
Verdict evaluateCondition(uint32_t condition, uint32_t a, uint32_t typeA, uint32_t b,
                          uint32_t typeB);

// A value that is stored to a narrow integer and read back.
uint32_t cutToWidth(uint32_t value, uint32_t componentTypeId);

// What an operand reads, as a constant of the operand's type; false when it is not known.
bool readValue(const NUR_Shader* shader, const NUR_Operand* operand, NUR_Const* outValue);

// Toward zero. What is too great or too small becomes the nearest integer, and a NaN becomes 0.
uint32_t truncateToInteger(float value, bool isUnsigned);

}  // namespace tzc
