// The exported functions that build a legacy shader, wrapped so that code reads like the code that
// it makes. It keeps the rules of the language: what an instruction cannot name is computed in
// front of it, or of its group. A failure is thrown.
#pragma once

#include <array>
#include <bit>
#include <initializer_list>
#include <utility>

#include "legacy.h"

namespace frontend::legacy {

void check(ztSTATUS status);

inline bool isLong(uint32_t format) {
    return format == ztSL_INT64 || format == ztSL_UINT64;
}
// The same width with or without a sign; floats and bools stay.
uint32_t withSign(uint32_t format, bool isSigned);
uint32_t bytesOf(uint32_t format);

// Up to four components of one register, or of a constant. A 64-bit one has its high words in the
// next register. The swizzle repeats its last component, so a scalar goes with every vector.
struct Operand {
    uint32_t kind = ztSL_KIND_NONE;
    uint32_t format = ztSL_FLOAT;
    uint32_t count = 1;
    uint32_t swizzle = ztSL_SWIZZLE_XXXX;
    uint32_t number = 0;                       // of the temp, attribute, uniform or output
    uint32_t precision = ztPRECISION_DEFAULT;  // a constant has none of its own
    // Registers further on: a number, which a temp has in its own, and x of an int temp.
    uint32_t offset = 0;
    std::optional<uint32_t> index;
    std::array<uint64_t, 4> bits = {};  // of a constant

    Operand() = default;
    Operand(uint32_t value) : Operand(constant(ztSL_UINT, value)) {}
    Operand(int32_t value) : Operand(constant(ztSL_INT, static_cast<uint32_t>(value))) {}
    Operand(float value) : Operand(constant(ztSL_FLOAT, std::bit_cast<uint32_t>(value))) {}
    // Narrow signed integers are extended to 32 bits, and a half has the bits of a float.
    static Operand constant(uint32_t format, uint64_t bits, uint32_t count = 1);
    // The first components of a register.
    static Operand of(uint32_t kind, uint32_t number, uint32_t format, uint32_t count);

    explicit operator bool() const { return kind != ztSL_KIND_NONE; }
    bool isConstant() const { return kind == ztSL_KIND_CONSTANT; }
    uint32_t channel(uint32_t component) const { return swizzle >> 2 * component & 3; }
    uint64_t constantAt(uint32_t component = 0) const { return bits[channel(component)]; }

    Operand picked(std::span<const uint32_t> components) const;
    // `length` components from `first` on; past the end, the last. As a target, it writes these.
    Operand components(uint32_t first, uint32_t length) const;
    Operand operator[](uint32_t component) const { return components(component, 1); }
    // The same bits.
    Operand as(uint32_t otherFormat) const;
};

// What has several registers is their list: the columns of a matrix, the elements of an array, the
// fields of a struct, and a wide vector by fours.
using Value = std::vector<Operand>;

// Component c of a source goes with channel c of the target.
struct Code {
    uint32_t opcode;
    Operand target = {};
    Operand a = {};
    Operand b = {};
    uint32_t condition = ztSL_ALWAYS;
    uint32_t rounding = ztSL_ROUND_DEFAULT;
    bool saturates = false;
};

// An argument of a call, and the temp that the callee has for it.
struct Argument {
    Operand parameter;
    ztARGUMENT_QUALIFIER direction;
    Operand in = {};
    Operand out = {};
    uint32_t opcode = ztSL_MOV;  // that fills the parameter
};

class Builder {
  public:
    explicit Builder(ztSHADER* shader);

    // Gives new temps a precision, as long as it lives.
    class Precision {
      public:
        Precision(Builder& builder, uint32_t precision)
            : builder_(builder), outer_(std::exchange(builder.precision_, precision)) {}
        ~Precision() { builder_.precision_ = outer_; }
        Precision(const Precision&) = delete;

      private:
        Builder& builder_;
        uint32_t outer_;
    };

    ztSHADER* shader() const { return shader_; }
    // The oldest chips have none: floats stand for all whole numbers and bools.
    bool hasIntegers() const { return hasIntegers_; }
    // For what floats cannot stand for.
    void requireIntegers() const;

    uint32_t sourceLocation = 0;  // line << 16 | column, for the code to come

    Operand temp(uint32_t format, uint32_t count = 1);
    // In a row, with the formats and counts of these, and the precisions that they have.
    Value tempsLike(const Value& shapes);
    // Every operand of a uniform begins here: kernels use the same numbers for their arguments.
    Operand read(ztUNIFORM* uniform, uint32_t format, uint32_t count);
    // Whether the uniform is a sampler that has a number.
    bool isSampler(const Operand& uniform) const;

    // Side by side.
    void group(std::span<const Code> members);
    void group(std::initializer_list<Code> members) { group({members.begin(), members.end()}); }
    void add(const Code& code) { group({code}); }

    // Into a new temp with the format of a, and as many components as the longer source.
    Operand op(uint32_t opcode, const Operand& a, const Operand& b = {});
    // The value fills the channels that the target names, in their order. It keeps its bits.
    void move(const Operand& target, const Operand& value);
    void move(const Value& target, const Value& value);
    Operand copy(const Operand& value);
    Value copy(const Value& value);
    // With all 32 bits, as it must be before they are read in another format.
    Operand widened(const Operand& value);
    // One vector of all their components.
    Operand join(std::span<const Operand> parts);
    Operand join(std::initializer_list<Operand> parts) {
        return join({parts.begin(), parts.end()});
    }
    // A bool for each component.
    Operand compare(uint32_t condition, const Operand& a, const Operand& b);
    Operand select(const Operand& condition, const Operand& yes, const Operand& no);
    Operand convert(const Operand& value, uint32_t format, uint32_t rounding = ztSL_ROUND_DEFAULT,
                    bool saturates = false);
    Operand dot(const Operand& a, const Operand& b);
    // Towards zero.
    Operand truncated(const Operand& x);

    Operand load(const Operand& base, const Operand& offset, uint32_t format, uint32_t count);
    void store(const Operand& address, const Operand& value);
    // Gives the word from before.
    Operand atomic(uint32_t opcode, const Operand& base, const Operand& offset,
                   const Operand& value);

    uint32_t newLabel() { return ++labelCount_; }
    void place(uint32_t label) { check(ztSHADER_AddLabel(shader_, label)); }
    void jump(uint32_t label) { jumpIf(ztSL_ALWAYS, {}, {}, label); }
    // The sources are scalars.
    void jumpIf(uint32_t condition, const Operand& a, const Operand& b, uint32_t label);
    // The linker counts on one instruction for each argument, directly around the CALL.
    void call(const ztFUNCTION* callee, std::span<const Argument> arguments);

  private:
    Operand onFloats(uint32_t opcode, const Operand& whole, const Operand& other);
    Operand held(const Operand& operand) const;
    Operand nameable(const Operand& source);
    void addSource(const Operand& source, uint32_t precisionOfConstants);
    void write(const Code& code);

    ztSHADER* shader_;
    const bool hasIntegers_;
    std::map<uint32_t, ztUNIFORM*> uniforms_;
    uint32_t labelCount_ = 0;
    uint32_t precision_ = ztPRECISION_HIGH;
};

}  // namespace frontend::legacy
