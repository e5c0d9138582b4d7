// Writes ztSL for values of any length and width.
//
// A value is a list of lanes, each a constant or a component of some register. Values do not
// change, so to pick, insert and shuffle lanes takes no code; they are gathered, four to a
// register, when an instruction reads them.
#pragma once

#include "opencl.h"
#include "to_legacy/builder.h"

namespace frontend::opencl {

using legacy::check;
using legacy::Operand;

struct Lane {
    uint32_t kind = ztSL_KIND_CONSTANT;
    uint32_t number = 0;
    uint32_t row = 0;  // of a uniform
    uint64_t bits = 0;
    uint32_t component = 0;
    ztUNIFORM* uniform = nullptr;

    bool operator==(const Lane&) const = default;
};

inline uint32_t widthOf(uint32_t format) {
    return 8 * legacy::bytesOf(format);
}
uint32_t integerFormat(uint32_t width, bool isSigned = false);
uint32_t typeOf(uint32_t format, uint32_t count);
inline uint32_t enableOf(uint32_t count) {
    return (1u << count) - 1;
}

// Booleans are uints with all bits set or none.
struct Value {
    uint32_t format = ztSL_UINT;
    std::vector<Lane> lanes;

    uint32_t count() const { return static_cast<uint32_t>(lanes.size()); }
    uint32_t width() const { return widthOf(format); }
    bool isFloat() const { return format == ztSL_FLOAT || format == ztSL_FLOAT16; }
    bool isHalf() const { return format == ztSL_FLOAT16; }
    bool isLong() const { return width() == 64; }
    bool isSigned() const { return format == integerFormat(width(), true); }

    Value as(uint32_t other) const { return {other, lanes}; }
    Value signedIf(bool isSigned) const { return as(integerFormat(width(), isSigned)); }
    // As many of them as there are. A scalar stands for any lanes.
    Value slice(uint32_t first, uint32_t most) const;
    Value operator[](uint32_t index) const { return slice(index, 1); }
    Value spread(uint32_t total) const;
    Value& operator+=(const Value& more);
    // Of its first lane.
    std::optional<uint64_t> constant() const;
};

Value constant(uint64_t bits, uint32_t format = ztSL_UINT);
Value floatConstant(float number);
Value valueOf(ztUNIFORM* uniform, uint32_t format, uint32_t count);
Value inTemps(uint32_t first, uint32_t format, uint32_t count);

struct Modifiers {
    uint32_t condition = ztSL_ALWAYS;
    uint32_t rounding = ztSL_ROUND_DEFAULT;
    bool saturates = false;
};

class Code {
  public:
    explicit Code(ztSHADER* shader) : builder_(shader) {}

    Value temps(uint32_t format, uint32_t count);
    // One instruction, of up to four lanes. A value without lanes is no operand.
    void write(uint32_t opcode, const Value& target, const Value& a = {}, const Value& b = {},
               const Modifiers& modifiers = {});
    void move(const Value& target, const Value& value);
    Value copy(const Value& value);
    // Up to four lanes as something that one operand can name.
    Value gathered(const Value& value);

    // Lane by lane, to a result of that format, or else of a's.
    Value opTo(uint32_t format, uint32_t opcode, const Value& a, const Value& b = {},
               const Modifiers& modifiers = {});
    Value op(uint32_t opcode, const Value& a, const Value& b = {}) {
        return opTo(a.format, opcode, a, b.as(a.format));
    }
    Value compare(uint32_t condition, const Value& a, const Value& b) {
        return opTo(ztSL_UINT, ztSL_CMP, a, b.as(a.format), {condition});
    }
    Value select(const Value& condition, const Value& ifTrue, const Value& ifFalse);
    Value convert(uint32_t format, const Value& value, const Modifiers& modifiers = {});
    // Halves are only moved and converted: arithmetic has floats, and its result is rounded.
    Value widened(const Value& value);
    Value narrowed(uint32_t format, const Value& result);
    // An integer of twice the width, and its halves.
    Value join(const Value& low, const Value& high);
    std::pair<Value, Value> split(const Value& value);

    void enterLine(uint32_t line, uint32_t column) {
        builder_.sourceLocation = line << 16 | column;
    }
    uint32_t newLabel() { return builder_.newLabel(); }
    void place(uint32_t label) { builder_.place(label); }
    void jump(uint32_t label, uint32_t condition = ztSL_ALWAYS, const Value& a = {},
              const Value& b = {});
    void call(const ztFUNCTION* function) { builder_.call(function, {}); }

  private:
    Operand operandOf(const Value& value, bool keepsHalves = false);

    legacy::Builder builder_;
    // The words that 64-bit lanes were made of, by temp and component.
    std::map<std::pair<uint32_t, uint32_t>, std::pair<Lane, Lane>> joined_;
};

}  // namespace frontend::opencl
