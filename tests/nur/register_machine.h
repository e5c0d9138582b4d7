// Runs simple straight-line code, to see what it leaves in registers. A value is four words for
// each register; bits are never looked at but by the operations themselves.
#pragma once

#include <array>
#include <map>

#include "nur/type/table.h"
#include "nur/views.h"
#include "test_shader.h"

namespace tzc::test {

using Register = std::array<uint32_t, 4>;

// What an expansion of the shader's symbols does for a variable: registers, each with a symbol.
inline void giveRegisters(TestShader& shader, NUR_Symbol* variable) {
    const NUR_Type* type = shader.type(variable->typeId);
    const uint32_t count = NUR_Type_GetVirRegCount(shader, type, UINT32_MAX);
    const uint32_t first = NUR_Shader_AllocVirRegs(shader, count);
    variable->firstVirReg = first;
    // The end is exclusive: three registers from 20 on give 20 and 23. A nonzero end is also how
    // RegisterMachine::at() sees that a variable has registers.
    variable->endVirReg = first + count;
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t id = NUR_NONE;
        // A register symbol carries its register number in the place where other symbols have a
        // name id.
        EXPECT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, first + i,
                                       NUR_Type_GetVirRegType(shader, type, i), 0, &id),
                  0u);
        // The way back from a register to its variable and to its place within it, needed by
        // queries that are given only the register.
        symbolAt(shader, id)->variableId = variable->id;
        symbolAt(shader, id)->regOffset = i;
    }
}

// A test sets inputs through at(), runs a function and reads the results through at(). Registers
// keep their values between runs.
class RegisterMachine {
  public:
    explicit RegisterMachine(NUR_Shader* shader) : shader_(shader) {}

    // A symbol without virtual registers has a store of its own. An attribute has one for each
    // vertex.
    Register& at(const NUR_Symbol* symbol, uint32_t reg = 0, uint32_t vertex = 0) {
        // Registers share the key NUR_NONE, so a variable and its register symbols reach the same
        // store: register 1 of a variable that starts at 20 is the symbol with number 21. A store
        // that was not written yet starts as zeros.
        if (symbol->kind == NUR_SYM_VIRREG) return regs_[{NUR_NONE, 0, symbol->regNumber + reg}];
        if (symbol->kind == NUR_SYM_VARIABLE && symbol->endVirReg) {
            return regs_[{NUR_NONE, 0, symbol->firstVirReg + reg}];
        }
        return regs_[{symbol->id, vertex, reg}];
    }

    void run(const NUR_Function* function) {
        for (const NUR_Inst* inst : instsOf(function)) run(inst);
    }

  private:
    // Adds the row to a fixed index or to one channel of an index register. If that channel holds
    // 2 and the row is 1, the result is 3.
    uint32_t indexOf(const NUR_Operand* operand) {
        const uint32_t row = operand->subIndex;
        if (operand->isImmediateIndex) return static_cast<uint32_t>(operand->index) + row;
        if (operand->indexMode == NUR_INDEX_NONE) return row;
        const NUR_Symbol* index = symbolAt(shader_, indexSymbolId(operand));
        return at(index)[operand->indexMode - NUR_INDEX_X] + row;
    }

    Register read(const NUR_Operand* operand) {
        Register words;
        if (operand->kind == NUR_OPND_IMMEDIATE) {
            // An immediate fills all four words, so its swizzle does not matter.
            words.fill(operand->immediate);
            return words;
        }
        const NUR_Const* constant = nullptr;
        Register from = {};
        if (operand->kind == NUR_OPND_CONST) {
            constant = constantAt(shader_, operand->constId);
            for (uint32_t i = 0; i < 4; ++i) from[i] = constant->value.u32[i];
        } else {
            EXPECT_EQ(uint32_t{operand->kind}, uint32_t{NUR_OPND_SYMBOL});
            from = at(operand->symbol, indexOf(operand));
        }
        for (uint32_t i = 0; i < 4; ++i) words[i] = from[nurSwizzleChannel(operand->swizzle, i)];
        return words;
    }

    // Channels outside the mask keep their former value, so a vector can be built by several
    // instructions.
    void write(const NUR_Operand* dest, const Register& value) {
        Register& to = at(dest->symbol, indexOf(dest));
        for (uint32_t i = 0; i < 4; ++i) {
            if (nurEnableHas(dest->swizzle, i)) to[i] = value[i];
        }
    }

    void run(const NUR_Inst* inst) {
        if (inst->opcode == NUR_OP_ATTR_LD) {
            // The attribute is not read like a normal source: the first word of source 1 selects
            // the vertex and that of source 2 the register.
            const NUR_Operand* base = inst->src[0];
            const uint32_t vertex = read(inst->src[1])[0];
            write(inst->dest, at(base->symbol, read(inst->src[2])[0], vertex));
            return;
        }
        // All sources are copied before anything is written, so an instruction may write a
        // register that it also reads.
        Register a = read(inst->src[0]);
        const Register b = inst->srcCount > 1 ? read(inst->src[1]) : Register{};
        const Register c = inst->srcCount > 2 ? read(inst->src[2]) : Register{};
        for (uint32_t i = 0; i < 4; ++i) {
            // Channels that are not written are not calculated either. A divisor may be zero
            // there, and dividing by it would end the test.
            if (nurEnableHas(inst->dest->swizzle, i)) {
                a[i] = calculate(inst->opcode, a[i], b[i], c[i]);
            }
        }
        write(inst->dest, a);
    }

    // Works on unsigned 32-bit words that wrap around. Division and remainder are therefore right
    // only for values that are not negative, and float operands would be treated as plain
    // integers.
    static uint32_t calculate(uint32_t opcode, uint32_t a, uint32_t b, uint32_t c) {
        switch (opcode) {
            case NUR_OP_MOV:
                return a;
            case NUR_OP_ADD:
                return a + b;
            case NUR_OP_SUB:
                return a - b;
            case NUR_OP_MUL:
                return a * b;
            case NUR_OP_MAD:
                return a * b + c;
            case NUR_OP_DIV:
                return a / b;
            case NUR_OP_MOD:
                return a % b;
            default:
                ADD_FAILURE() << "opcode " << opcode;
                return 0;
        }
    }

    NUR_Shader* shader_;
    std::map<std::array<uint32_t, 3>, Register> regs_;
};

}  // namespace tzc::test
