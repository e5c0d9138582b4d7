// What single operations compute, one component at a time.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

// How the bits of a value are read.
enum class EvalType {
    Float,
    Int,
    Uint
};

// A component is held in 64 bits: an integer extended by its sign, a float or a half as it is.
struct EvalFormat {
    EvalType type;
    uint32_t width = 32;

    bool isFloat() const { return type == EvalType::Float; }
    // Cuts off what the format has no room for.
    uint64_t fit(uint64_t bits) const;
    float toFloat(uint64_t bits) const;
    uint64_t fromFloat(float value, bool truncates = false) const;
};

// How the components of a type lie in registers. Those of 64 bits take two registers for every four
// channels, the low words first.
struct EvalShape {
    EvalFormat format;
    uint32_t lanes = 1;   // components in a channel
    uint32_t groups = 1;  // of four channels
    uint32_t count = 4;   // components that mean something
};
// Of a matrix that of a column; nothing for doubles and normalised types.
std::optional<EvalShape> evalShapeOf(uint32_t typeId);
// The class of a built-in type whose components have a channel each and at most 32 bits; nothing
// for halves.
std::optional<EvalType> evalTypeOf(uint32_t typeId);
// The bits of a channel that belong to a value of the built-in type.
uint32_t evalChannelMask(uint32_t typeId, uint32_t channel);

// Whether a and b, or a alone, meet a condition; nothing for conditions that are not known.
std::optional<bool> evalCondition(uint32_t condition, EvalFormat formatA, uint64_t a,
                                  EvalFormat formatB, uint64_t b);

// Whether an operation only sees bits, also those of floats.
bool evalIsBitwise(uint32_t opcode);
// An operation whose components have nothing to do with each other; nothing when it is not known.
std::optional<uint64_t> evalInteger(uint32_t opcode, EvalFormat format, uint64_t a, uint64_t b,
                                    uint64_t c);
std::optional<float> evalFloat(uint32_t opcode, float a, float b, float c);
// The x and y of ARCTRIG. Mode 0, on the cosine and sine of an angle: that is x * sine + y. Mode 1,
// on a cosine twice: x is the angle over its sine.
std::optional<std::array<float, 2>> evalArcTrig(uint32_t mode, float a, float b);
// Either, on 32 bits.
std::optional<uint32_t> evalChannel(uint32_t opcode, EvalType type, uint32_t a, uint32_t b,
                                    uint32_t c);

// Floats are truncated to integers unless `rounding`, a NUR_Rounding, says otherwise; what does not
// fit 32 bits becomes the nearest value that does.
std::optional<uint64_t> evalConvert(uint64_t bits, EvalFormat from, EvalFormat to,
                                    uint32_t rounding, bool saturate);
