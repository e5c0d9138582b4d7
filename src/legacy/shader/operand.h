// Operands of ztSL as values. The record keeps each in three places; here it is one thing that can
// be read, changed and put back:
//
//     sl::setSource(inst, 1, sl::sourceOf(other, 0).swizzled(ztSL_SWIZZLE_WWWW));
#pragma once

#include <algorithm>
#include <bit>

#include "tzc/legacy/code.h"

extern "C" {

// One bit for each of the four components that is named; numbers above 3 name none.
uint32_t ztSL_ConvertSwizzle2Enable(uint32_t x, uint32_t y, uint32_t z, uint32_t w);
// Reads the enabled components in their places; the others repeat the next one, or the last.
uint32_t ztSL_ConvertEnable2Swizzle(uint32_t enable);
// Reads them from position x on, and repeats the last.
uint32_t ztSL_ConvertEnable2PackedSwizzle(uint32_t enable);
uint32_t ztSL_EnableComponentCount(uint32_t enable);
// 0xffff for a position above 3. The second gives the changed swizzle and leaves the source alone.
uint32_t ztSL_GetSwizzleComponent(uint32_t position, const ztSL_SOURCE* source);
uint32_t ztSL_SetSwizzleComponent(uint32_t position, uint32_t component, const ztSL_SOURCE* source);
void ztSL_ClearInstruction(ztSL_INSTRUCTION* inst);

}  // extern "C"

namespace tzc::sl {

constexpr uint32_t componentAt(uint32_t swizzle, uint32_t position) {
    return swizzle >> (2 * position) & 3;
}
constexpr uint32_t replicate(uint32_t component) {
    return component * ztSL_SWIZZLE_YYYY;
}
// The components that the swizzle reads at these positions.
constexpr uint32_t componentsRead(uint32_t swizzle, uint32_t positions = ztSL_ENABLE_XYZW) {
    uint32_t components = 0;
    for (uint32_t position = 0; position < 4; ++position)
        if (positions >> position & 1) components |= 1u << componentAt(swizzle, position);
    return components;
}
// `inner`, read through `outer`.
constexpr uint32_t composeSwizzles(uint32_t inner, uint32_t outer) {
    uint32_t swizzle = 0;
    for (uint32_t position = 0; position < 4; ++position)
        swizzle |= componentAt(inner, componentAt(outer, position)) << (2 * position);
    return swizzle;
}
constexpr uint32_t firstComponents(uint32_t count) {
    return count < 4 ? (1u << count) - 1 : uint32_t{ztSL_ENABLE_XYZW};
}

// Its values take two registers. A double is one float.
constexpr bool isLong(uint32_t format) {
    return format == ztSL_INT64 || format == ztSL_UINT64;
}
constexpr bool isFloat(uint32_t format) {
    return format == ztSL_FLOAT || format == ztSL_FLOAT16 || format == ztSL_DOUBLE;
}
constexpr bool isSigned(uint32_t format) {
    return format == ztSL_INT || format == ztSL_INT8 || format == ztSL_INT16 ||
           format == ztSL_INT64;
}

// Whether both are integers of one width, and just one of them has a sign.
constexpr bool differInSign(uint32_t a, uint32_t b) {
    constexpr uint32_t kPairs[][2] = {{ztSL_INT8, ztSL_UINT8},
                                      {ztSL_INT16, ztSL_UINT16},
                                      {ztSL_INT, ztSL_UINT},
                                      {ztSL_INT64, ztSL_UINT64}};
    return std::ranges::any_of(kPairs, [=](const auto& pair) {
        return (a == pair[0] && b == pair[1]) || (a == pair[1] && b == pair[0]);
    });
}

// What sources and targets have in common. Methods that give an operand leave this one alone.
template <class Self, class Word>
struct Operand : Word {
    uint16_t indexReg;

    bool isIndexed() const { return this->indexMode != ztSL_NOT_INDEXED; }
    // The number of the temp, attribute, uniform or output.
    uint32_t number() const { return this->index & ztSL_NUMBER_MASK; }
    void setNumber(uint32_t number) {
        this->index = (this->index & ~uint32_t{ztSL_NUMBER_MASK}) | (number & ztSL_NUMBER_MASK);
    }
    // Counted in registers, and added to the index register. The low two bits lie above the number,
    // and the rest in the place of the index register when there is none.
    uint32_t offset() const {
        return (this->index >> ztSL_NUMBER_BITS & ztSL_LOW_OFFSET_MASK) +
               (isIndexed() ? 0 : indexReg);
    }

    // Beside an index register only 0 to 3 fit.
    Self atOffset(uint32_t offset) const {
        Self operand = self();
        operand.index = number() | (offset & ztSL_LOW_OFFSET_MASK) << ztSL_NUMBER_BITS;
        if (!isIndexed()) operand.indexReg = offset & ~uint32_t{ztSL_LOW_OFFSET_MASK};
        return operand;
    }
    Self indexedBy(uint32_t temp, uint32_t component = 0) const {
        Self operand = self();
        operand.indexMode = ztSL_INDEXED_X + component;
        operand.indexReg = temp;
        return operand;
    }
    Self as(uint32_t format) const {
        Self operand = self();
        operand.format = format;
        return operand;
    }
    Self withPrecision(uint32_t precision) const {
        Self operand = self();
        operand.precision = precision;
        return operand;
    }

  protected:
    const Self& self() const { return static_cast<const Self&>(*this); }
};

// Source{} is none.
struct Source : Operand<Source, ztSL_SOURCE> {
    bool isTemp() const { return kind == ztSL_KIND_TEMP; }
    bool isUniform() const { return kind == ztSL_KIND_UNIFORM; }
    bool isConstant() const { return kind == ztSL_KIND_CONSTANT; }
    bool hasModifier() const { return negate || absolute; }

    // The value of a constant; of a long one the low word.
    uint32_t bits() const { return static_cast<uint32_t>(longBits()); }
    // Only 48 bits are stored; a signed constant is extended from there.
    uint64_t longBits() const {
        if (!isLong(format)) return (index & 0xffff) | uint32_t{indexReg} << 16;
        const uint64_t high = format == ztSL_INT64 ? uint64_t(int16_t(indexReg)) : indexReg;
        return high << 32 | index;
    }
    // The number of a sampler source, to which an index register is added. A constant offset lies
    // whole in the place of that, as ztSHADER_AddSourceSamplerIndexed puts it there.
    uint32_t samplerNumber() const { return number() + (isIndexed() ? 0 : indexReg); }

    // What it reads now, read through another swizzle.
    Source swizzled(uint32_t outer) const {
        Source source = *this;
        source.swizzle = composeSwizzles(swizzle, outer);
        return source;
    }
    Source x() const { return swizzled(ztSL_SWIZZLE_XXXX); }
    Source y() const { return swizzled(ztSL_SWIZZLE_YYYY); }
    Source z() const { return swizzled(ztSL_SWIZZLE_ZZZZ); }
    Source w() const { return swizzled(ztSL_SWIZZLE_WWWW); }
};

// A target with all that the instruction says of its result.
struct Target : Operand<Target, ztSL_TARGET> {
    uint8_t rounding;
    bool saturate;

    Target only(uint32_t components) const {
        Target target = *this;
        target.enable = components;
        return target;
    }
    Target when(uint32_t test) const {
        Target target = *this;
        target.condition = test;
        return target;
    }
    // Reads what it writes, each component in its place.
    Source read() const;
};

inline Source makeSource(uint32_t kind, uint32_t index, uint32_t swizzle, uint32_t format,
                         uint32_t precision) {
    Source source{};
    source.kind = kind;
    source.index = index;
    source.swizzle = swizzle;
    source.format = format;
    source.precision = precision;
    return source;
}
inline Source temp(uint32_t number, uint32_t format, uint32_t precision = ztPRECISION_HIGH) {
    return makeSource(ztSL_KIND_TEMP, number, ztSL_SWIZZLE_XYZW, format, precision);
}
inline Source constant(uint64_t bits, uint32_t format, uint32_t precision = ztPRECISION_HIGH) {
    const uint32_t lowBits = isLong(format) ? 32 : 16;
    const uint32_t low = static_cast<uint32_t>(bits & ((uint64_t{1} << lowBits) - 1));
    Source source = makeSource(ztSL_KIND_CONSTANT, low, ztSL_SWIZZLE_XXXX, format, precision);
    source.indexReg = static_cast<uint16_t>(bits >> lowBits);
    return source;
}
inline Source constant(float value) {
    return constant(std::bit_cast<uint32_t>(value), ztSL_FLOAT);
}
inline Source constant(int32_t value) {
    return constant(static_cast<uint32_t>(value), ztSL_INT);
}
inline Source constant(uint32_t value) {
    return constant(value, ztSL_UINT);
}
// All four components, in the format of its type and with its precision. An output is read as its
// temp.
Source read(const ztATTRIBUTE* attribute);
Source read(const ztUNIFORM* uniform);
Source read(const ztOUTPUT* output);

inline Target target(uint32_t temp, uint32_t enable, uint32_t format,
                     uint32_t precision = ztPRECISION_HIGH) {
    Target target{};
    target.index = temp;
    target.enable = enable;
    target.format = format;
    target.precision = precision;
    return target;
}

inline Source sourceOf(const ztSL_INSTRUCTION& inst, uint32_t which) {
    return {{inst.source[which], inst.sourceIndexReg[which]}};
}
inline void setSource(ztSL_INSTRUCTION& inst, uint32_t which, const Source& source) {
    inst.source[which] = source;
    inst.sourceIndexReg[which] = source.indexReg;
}
inline Target targetOf(const ztSL_INSTRUCTION& inst) {
    return {{inst.target, inst.targetIndexReg}, inst.rounding, inst.saturate != 0};
}
inline void setTarget(ztSL_INSTRUCTION& inst, const Target& target) {
    inst.target = target;
    inst.targetIndexReg = target.indexReg;
    inst.rounding = target.rounding;
    inst.saturate = target.saturate;
}
inline ztSL_INSTRUCTION instruction(uint32_t opcode, const Target& target = {},
                                    const Source& a = {}, const Source& b = {}) {
    ztSL_INSTRUCTION inst{};
    inst.opcode = opcode;
    setTarget(inst, target);
    setSource(inst, 0, a);
    setSource(inst, 1, b);
    return inst;
}

// The same bits, whatever format and precision say.
inline bool readsSame(const Source& a, const Source& b) {
    return a.kind == b.kind && a.index == b.index && a.indexReg == b.indexReg &&
           a.indexMode == b.indexMode && a.swizzle == b.swizzle && a.negate == b.negate &&
           a.absolute == b.absolute;
}

}  // namespace tzc::sl
