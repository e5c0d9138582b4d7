// An instruction on a whole matrix, array or struct, which is being taken apart into instructions
// on one register each. The operands name registers, and no longer variables.
//
//     split.cpp           chooses what to take apart, and does so with copies and products
//     split_memory.cpp    with loads and stores
#pragma once

#include "lower/high/expand.h"
#include "nur/emitter.h"

namespace tzc {

inline bool isMatrix(const NUR_Operand* operand) {
    return operand && operand->kind != NUR_OPND_TEXLD && isBuiltinType(operand->typeId) &&
           builtinType(operand->typeId).kind == NUR_TYPEKIND_MATRIX;
}
inline uint32_t columnsOf(const NUR_Operand* matrix) {
    return builtinType(matrix->typeId).regCount;
}
inline uint32_t columnTypeOf(const NUR_Operand* matrix) {
    return builtinType(matrix->typeId).rowTypeId;  // of one register, which holds a column
}

class WholeInst {
  public:
    explicit WholeInst(NUR_Inst* inst);

    NUR_Inst* const inst;
    NUR_Shader* const shader;
    // Writes the new instructions. The registers that it makes have the precision of the data.
    // Indices and addresses need the highest one, so each is calculated by an emitter of its own.
    Emitter code;

    // The new code replaces the instruction.
    TZC_ERR replace();

    // ---- the registers of an operand

    // The scalar or vector that lies `n` registers into the operand.
    Value part(const NUR_Operand* operand, uint32_t n, uint32_t typeId) {
        const NUR_Operand part = _tzcHLEXPAND_SetRegOperand(operand, n, typeId);
        return Value(&part);  // a copy
    }
    Value column(const NUR_Operand* matrix, uint32_t n) {
        return part(matrix, n, columnTypeOf(matrix));
    }
    Emitter::Target destPart(uint32_t n, uint32_t typeId) {
        const NUR_Operand part = _tzcHLEXPAND_SetRegOperand(inst->dest, n, typeId);
        return code.into(&part);
    }
    Emitter::Target destColumn(uint32_t n) { return destPart(n, columnTypeOf(inst->dest)); }

    struct Index {
        uint32_t kind;   // NUR_GENKIND_IMMEDIATE or NUR_GENKIND_REGISTER
        uint32_t value;  // the number, or the symbol that has it in x
    };
    // The whole index of an operand, and `more`.
    Index _tzcHLEXPAND_GetIndexOperand(const NUR_Operand* operand, uint32_t more = 0);

    // Whether it is a register that the parts of the result are written to, one after the other.
    // What they all need must not stay there.
    bool liesInDest(const NUR_Symbol* symbol) const;

  private:
    NUR_Operand _tzcHLEXPAND_SetRegOperand(const NUR_Operand* operand, uint32_t n, uint32_t typeId);
    uint32_t partOfConstant(const NUR_Operand* operand, uint32_t n, uint32_t typeId);
};

// Takes a LOAD or STORE apart.
void splitAccess(WholeInst& access);

}  // namespace tzc
