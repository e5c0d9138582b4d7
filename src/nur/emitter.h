// The one way to write new instructions, so that code reads like the code that it makes:
//
//     Emitter code = Emitter::before(inst);
//     const Value scaled = code.mul(NUR_TYPE_UINT_X2, Value(id).swizzled("yz"), size[0]);
//     NUR_Label* done = code.newLabel();
//     code.jumpIf(NUR_COND_EQ, scaled.y(), 0u, done);
//     code.into(inst->dest).add(scaled.x(), inst->src[1]);
//     code.place(done);
//     return code.finish();
//
// The first failure is kept, later calls do nothing, and finish() tells. Instructions join the
// block of their place; whoever adds labels or jumps has spoiled the control-flow graph.
#pragma once

#include <initializer_list>
#include <string_view>

#include "nur/views.h"
#include "support/try.h"

namespace tzc {

// What a source reads. It is a description, and may be used any number of times.
class Value {
  public:
    Value() = default;
    // A copy of what a source reads, or a destination has written, each channel in its place.
    Value(const NUR_Operand* operand);
    // All components of the type, which is the symbol's unless one is given.
    Value(const NUR_Symbol* symbol, uint32_t typeId = NUR_NONE);
    Value(uint32_t number) : Value(immediate(NUR_TYPE_UINT, number)) {}
    Value(int32_t number) : Value(immediate(NUR_TYPE_INT, static_cast<uint32_t>(number))) {}
    Value(float number);
    static Value immediate(uint32_t typeId, uint32_t bits);
    static Value constant(const NUR_Const* constant);

    // Chooses among the channels that the value reads now. The last of fewer than four is repeated.
    Value swizzled(std::string_view channels) const;
    Value swizzled(uint32_t swizzle) const;
    Value channel(uint32_t channel) const { return swizzled(channel * NUR_SWIZZLE_YYYY); }
    Value x() const { return channel(NUR_CHANNEL_X); }
    Value y() const { return channel(NUR_CHANNEL_Y); }
    Value z() const { return channel(NUR_CHANNEL_Z); }
    Value w() const { return channel(NUR_CHANNEL_W); }
    // Replaces the present swizzle.
    Value withSwizzle(uint32_t swizzle) const;

    // The same bits, read as another type.
    Value as(uint32_t typeId) const;
    // These only set a modifier, which costs no instruction.
    Value negated() const;
    Value absolute() const;

    // A register of an array or matrix: by number, or by what the x of `index` reads, which is a
    // register of the shader.
    Value element(int32_t index) const;
    Value indexedBy(const Value& index) const;
    Value withSubIndex(uint32_t subIndex) const;  // up to 3 registers further, beside the others

    uint32_t typeId() const { return operand_.typeId; }
    NUR_Symbol* symbol() const { return namesSymbol(operand_.kind) ? operand_.symbol : nullptr; }
    const NUR_Operand& operand() const { return operand_; }
    // Makes a source of a present instruction read this; what it held is not released.
    void storeIn(NUR_Operand* source) const;

  private:
    NUR_Operand operand_ = {};
};

// One channel of a vector, with the type of a component.
Value scalarOf(const Value& vector, uint32_t channel = NUR_CHANNEL_X);

// The place that an instruction writes.
class Dest {
  public:
    Dest(const NUR_Operand* operand);
    Dest(const NUR_Symbol* symbol, uint32_t typeId = NUR_NONE) : Dest(Value(symbol, typeId)) {}
    // Writes the channels that the value reads.
    Dest(const Value& value) : Dest(&value.operand()) {}

    Dest only(uint32_t enable) const;
    Dest as(uint32_t typeId) const;
    Dest withModifier(uint32_t destModifier) const;

    const NUR_Operand& operand() const { return operand_; }
    void storeIn(NUR_Operand* dest) const;

  private:
    NUR_Operand operand_;
};

using Sources = std::initializer_list<Value>;

// Told of the finished instructions, by whoever keeps an analysis up: see def_use/upkeep.h.
struct Upkeep {
    TZC_ERR (*record)(void* analysis, InstRange added) = nullptr;
    void* analysis = nullptr;
};

// Adds a register to the shader, or as many in a row as the type takes, and returns the symbol of
// the first.
TZC_ERR addRegister(NUR_Shader* shader, uint32_t typeId, uint32_t precision, NUR_Symbol** outReg);

class Emitter {
  public:
    class Target;

    static Emitter before(NUR_Inst* inst, Upkeep upkeep = {});
    static Emitter after(NUR_Inst* inst, Upkeep upkeep = {});
    static Emitter atStart(NUR_Function* function, Upkeep upkeep = {});
    static Emitter atEnd(NUR_Function* function, Upkeep upkeep = {});
    // At the end of the function when `inst` is null.
    static Emitter beforeOrAtEnd(NUR_Function* function, NUR_Inst* inst, Upkeep upkeep = {});
    Emitter(const Emitter&) = delete;
    ~Emitter();

    // The precision of all registers made from here on. It is high at first.
    void setPrecision(uint32_t precision) { precision_ = precision; }
    Value newRegister(uint32_t typeId);
    // A constant of four components of 32 bits at most.
    Value constant(uint32_t typeId, std::span<const uint32_t> bits);

    // ---- into a new register, which is returned

    Value op(uint32_t opcode, uint32_t typeId, Sources sources, uint32_t condition = 0);
    Value mov(uint32_t typeId, const Value& a) { return op(NUR_OP_MOV, typeId, {a}); }
    Value add(uint32_t typeId, const Value& a, const Value& b) {
        return op(NUR_OP_ADD, typeId, {a, b});
    }
    Value sub(uint32_t typeId, const Value& a, const Value& b) {
        return op(NUR_OP_SUB, typeId, {a, b});
    }
    Value mul(uint32_t typeId, const Value& a, const Value& b) {
        return op(NUR_OP_MUL, typeId, {a, b});
    }
    Value mad(uint32_t typeId, const Value& a, const Value& b, const Value& c) {
        return op(NUR_OP_MAD, typeId, {a, b, c});
    }

    // ---- into a given place, or none. Sources that are left out stay undefined.

    Target into(const Dest& dest);
    void effect(uint32_t opcode, Sources sources = {}, uint32_t typeId = NUR_TYPE_UNKNOWN);

    // ---- control flow

    // Returns null after a failure, which place() and the jumps accept.
    NUR_Label* newLabel(const char* name = nullptr);
    void place(NUR_Label* label);
    void jump(NUR_Label* label) { addJump(NUR_OP_JMP, 0, {}, label); }
    void jumpIf(uint32_t condition, const Value& a, const Value& b, NUR_Label* label) {
        addJump(NUR_OP_JMPC, condition, {a, b}, label);
    }
    void jumpIf(uint32_t condition, const Value& a, NUR_Label* label) {
        addJump(NUR_OP_JMPC, condition, {a}, label);
    }
    void call(NUR_Function* callee);

    // ---- what has been written; null before the first instruction and after a failure. Until
    // finish() anything may still be changed in it.

    NUR_Inst* first() const { return err_ ? nullptr : first_; }
    NUR_Inst* last() const { return err_ ? nullptr : last_; }
    NUR_Function* function() const { return function_; }

    // Keeps the failure of a step that was not done through the emitter; true while there is none.
    bool check(TZC_ERR err);
    TZC_ERR finish();

  private:
    enum class Place {
        Before,
        After,
        Start,
        End
    };

    Emitter(NUR_Function* function, Place place, NUR_Inst* anchor, Upkeep upkeep)
        : function_(function), place_(place), anchor_(anchor), upkeep_(upkeep) {}
    NUR_Inst* addInst(uint32_t opcode, uint32_t typeId, Sources sources, uint32_t condition);
    void addJump(uint32_t opcode, uint32_t condition, Sources sources, NUR_Label* label);

    NUR_Function* function_;
    Place place_;
    NUR_Inst* anchor_;
    Upkeep upkeep_;
    NUR_Inst* first_ = nullptr;
    NUR_Inst* last_ = nullptr;
    uint32_t precision_ = NUR_PRECISION_HIGH;
    TZC_ERR err_ = TZC_OK;
    bool isFinished_ = false;
};

// Writes an instruction whose destination is given. Each function returns what it has written.
class Emitter::Target {
  public:
    Target(Emitter& code, const Dest& dest) : code_(code), dest_(dest) {}

    Value op(uint32_t opcode, Sources sources, uint32_t condition = 0);
    Value mov(const Value& a) { return op(NUR_OP_MOV, {a}); }
    Value add(const Value& a, const Value& b) { return op(NUR_OP_ADD, {a, b}); }
    Value sub(const Value& a, const Value& b) { return op(NUR_OP_SUB, {a, b}); }
    Value mul(const Value& a, const Value& b) { return op(NUR_OP_MUL, {a, b}); }
    Value mad(const Value& a, const Value& b, const Value& c) { return op(NUR_OP_MAD, {a, b, c}); }

  private:
    Emitter& code_;
    Dest dest_;
};

inline Emitter::Target Emitter::into(const Dest& dest) {
    return {*this, dest};
}

}  // namespace tzc
