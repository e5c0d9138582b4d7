// What single operations compute, one channel at a time.
#pragma once

#include <cstdint>
#include <optional>

// How the bits of a value are read.
enum class EvalType {
    Float,
    Int,
    Uint
};

// The class of a built-in type whose components have a channel each; nothing for 64-bit integers
// and floats of another size.
std::optional<EvalType> evalTypeOf(uint32_t typeId);

// An integer as a type of 8 or 16 bits holds it: cut off, and extended by its sign.
uint32_t evalNarrow(uint32_t typeId, uint32_t bits);
bool evalIsNarrow(uint32_t typeId);

// Whether a and b, or a alone, meet a condition; nothing for conditions that are not known.
std::optional<bool> evalCondition(uint32_t condition, EvalType typeA, uint32_t a, EvalType typeB,
                                  uint32_t b);

// An operation whose channels have nothing to do with each other; nothing when it is not known.
std::optional<uint32_t> evalChannel(uint32_t opcode, EvalType type, uint32_t a, uint32_t b,
                                    uint32_t c);

// Truncates unless `rounding`, a NUR_Rounding, says otherwise; what does not fit becomes the
// nearest value that does.
std::optional<uint32_t> evalConvert(uint32_t bits, EvalType from, EvalType to, uint32_t rounding,
                                    bool saturate);
