// The exported functions that build a shader, wrapped so that code reads like the code that it
// makes. A failure is thrown.
#pragma once

#include <initializer_list>
#include <string>
#include <unordered_set>
#include <utility>

#include "frontend.h"

namespace frontend {

void check(TZC_ERR err);

// The type of so many components, and back.
uint32_t vectorOf(uint32_t scalarTypeId, uint32_t count);
uint32_t scalarOf(uint32_t typeId);
uint32_t countOf(uint32_t typeId);
// The integer type with that sign which has as many bits.
uint32_t withSign(uint32_t scalarTypeId, bool isSigned);
// Whether its numbers have less than 32 bits.
bool isNarrow(uint32_t typeId);
// With 32 bits in their place.
uint32_t widenedType(uint32_t typeId);

// What an operand reads or writes: a number, a constant, or a part of a symbol.
struct Value {
    enum Kind {
        Undefined,
        Immediate,
        Constant,
        Symbol
    } kind = Undefined;
    uint32_t typeId = NUR_TYPE_UNKNOWN;
    uint32_t swizzle = NUR_SWIZZLE_XXXX;
    uint32_t bits = 0;  // of an immediate; of a constant its id
    const NUR_Symbol* symbol = nullptr;
    // Registers into the symbol: a number, or all of it in x of a variable.
    uint32_t offset = 0;
    const NUR_Symbol* index = nullptr;

    Value() = default;
    Value(const NUR_Symbol* whole);
    Value(uint32_t number) : Value(NUR_TYPE_UINT, number) {}
    Value(int32_t number) : Value(NUR_TYPE_INT, static_cast<uint32_t>(number)) {}
    Value(float number);
    Value(uint32_t scalarTypeId, uint32_t word)
        : kind(Immediate), typeId(scalarTypeId), bits(word) {}

    explicit operator bool() const { return kind != Undefined; }
    uint32_t count() const { return countOf(typeId); }
    uint32_t precision() const { return symbol ? symbol->precision : uint32_t{NUR_PRECISION_HIGH}; }
    // `length` components from `first` on. As a destination, it writes these.
    Value components(uint32_t first, uint32_t length) const;
    Value operator[](uint32_t component) const { return components(component, 1); }
    // The same bits as another scalar type.
    Value as(uint32_t scalarTypeId) const;
    // As integers with or without a sign.
    Value withSign(bool isSigned) const {
        return as(frontend::withSign(scalarOf(typeId), isSigned));
    }
    // What lies so many registers further on.
    Value part(uint32_t registers, uint32_t partTypeId) const;
};

using Values = std::initializer_list<Value>;

class Builder {
  public:
    explicit Builder(NUR_Shader* shader) : shader_(shader) {}

    NUR_Shader* shader() const { return shader_; }
    NUR_Type* type(uint32_t typeId) const;
    NUR_Symbol* symbol(uint32_t symbolId) const;
    uint32_t text(const std::string& text) const;

    // ---- symbols

    // NUR_PRECISION_* of those to come. A bool never needs more than a medium one.
    uint32_t precision = NUR_PRECISION_HIGH;
    uint32_t precisionOf(uint32_t typeId) const;

    // The wanted name, or one like it that is free. Dots belong to the members of structs.
    std::string uniqueName(std::string wanted);
    NUR_Symbol* addSymbol(uint32_t kind, const std::string& name, uint32_t typeId,
                          uint32_t storageClass, uint32_t flags);
    Value variable(uint32_t typeId, const std::string& name = "");
    // Gives the first; without this the compiler chooses them.
    uint32_t reserveRegisters(const NUR_Symbol* variable, uint32_t count);
    Value constant(uint32_t typeId, std::span<const uint32_t> words);

    // ---- instructions. They go in front of `before`, or to the end of the function.

    struct Position {
        NUR_Function* function = nullptr;
        NUR_Inst* before = nullptr;
    } position;

    uint32_t line = 0, column = 0;  // of the source, for those to come

    NUR_Inst* add(uint32_t opcode, const Value& dest, Values sources = {}, uint32_t condition = 0);
    // Into a new variable.
    Value op(uint32_t opcode, uint32_t typeId, Values sources, uint32_t condition = 0);
    Value copy(const Value& value) { return op(NUR_OP_MOV, value.typeId, {value}); }
    // To a type of as many components, which may be a matrix.
    Value convert(uint32_t typeId, const Value& value);
    // The same numbers in 32 bits each.
    Value widened(const Value& value) {
        return isNarrow(value.typeId) ? convert(widenedType(value.typeId), value) : value;
    }
    // The value fills the channels that the destination names, in their order.
    void move(const Value& dest, const Value& value);
    // 1 or 0 for each component.
    Value compare(uint32_t condition, const Value& a, const Value& b = {});
    Value select(const Value& condition, const Value& yes, const Value& no, uint32_t typeId);
    Value intrinsic(uint32_t kind, uint32_t typeId, std::span<const Value> arguments);
    void call(NUR_Function* callee, std::span<const Value> arguments);

    NUR_Label* newLabel(const std::string& name);
    NUR_Inst* place(NUR_Label* label);
    void jump(NUR_Label* label) { addJump(NUR_OP_JMP, label, {}, 0); }
    void jumpIf(uint32_t condition, const Value& a, const Value& b, NUR_Label* label) {
        addJump(NUR_OP_JMPC, label, {a, b}, condition);
    }

    void read(NUR_Operand* source, const Value& value) const;
    // For the inside of another operand.
    NUR_Operand* newOperand(const Value& value) const;

  private:
    void addJump(uint32_t opcode, NUR_Label* label, Values sources, uint32_t condition);
    void setArguments(NUR_Operand* list, std::span<const Value> arguments) const;

    NUR_Shader* shader_;
    std::unordered_set<std::string> names_;
    uint32_t nextNumber_ = 0;
};

// What is made while it lives has that precision.
class WithPrecision {
  public:
    WithPrecision(Builder& code, uint32_t precision)
        : code_(code), before_(std::exchange(code.precision, precision)) {}
    WithPrecision(const WithPrecision&) = delete;
    ~WithPrecision() { code_.precision = before_; }

  private:
    Builder& code_;
    uint32_t before_;
};

}  // namespace frontend
