// gl_LocalInvocationIndex, where the chip gives the three coordinates only:
//
//     index = x + y * size.x + z * size.x * size.y
#include <algorithm>

#include "nur/builtin_names.h"
#include "nur/views.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// The symbol of a new register, which belongs to the variable when one is given.
TZC_ERR addReg(NUR_Shader* shader, uint32_t typeId, NUR_Symbol* variable, NUR_Symbol** outReg) {
    // A register number and a symbol id are two separate numberings: `number` names the register,
    // while `id` is what finds its symbol.
    const uint32_t number = NUR_Shader_AllocVirRegs(shader, 1);
    uint32_t id;
    if (TZC_ERR err = NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, number, typeAt(shader, typeId),
                                           NUR_STORAGE_NONE, &id)) {
        return err;
    }
    NUR_Symbol* reg = symbolAt(shader, id);
    // The link runs both ways, so that the variable can be found from its register and the
    // register from its variable. Without a variable the register is a plain temporary.
    if (variable) {
        reg->variableId = variable->id;
        variable->firstVirReg = number;
        // The end is one past the last register, so a single register 7 gives 8.
        if (NUR_Symbol_IsVirRegBacked(variable)) variable->endVirReg = reg->endVirReg = number + 1;
    }
    *outReg = reg;
    return TZC_OK;
}

// The first location behind those that the inputs take.
int32_t nextInputLocation(const NUR_Shader* shader) {
    int32_t next = 0;
    for (uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* input = symbolAt(shader, id);
        // Inputs flagged like this take up no location, so theirs may be given out again.
        if (!input || input->flags & (NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_VECTORIZED_OUT)) continue;
        const auto regs = static_cast<int32_t>(
            NUR_Type_GetVirRegCount(shader, typeAt(shader, input->typeId), UINT32_MAX));
        // Gaps are not filled: inputs at 0 with one register and at 2 with three give max(1, 5) =
        // 5. Without inputs the answer stays 0.
        next = std::max(next, input->location + regs);
    }
    return next;
}

TZC_ERR findOrAddInvocationId(NUR_Shader* shader, const NUR_Symbol* indexVariable,
                              bool withLocation, NUR_Symbol** outId) {
    // An invocation id that the shader already has is taken as it stands: its location, flags and
    // register do not change.
    for (uint32_t id : idsOf(shader->attributes)) {
        *outId = symbolAt(shader, id);
        if (*outId && (*outId)->nameId == NUR_NAME_GL_LOCAL_INVOCATION_ID) return TZC_OK;
    }
    // Found before the new symbol exists, so that the symbol cannot count towards its own
    // location.
    const int32_t location = withLocation ? nextInputLocation(shader) : -1;
    const uint32_t storage =
        indexVariable->storageClass ? indexVariable->storageClass : uint32_t{NUR_STORAGE_IN};
    uint32_t id;
    if (TZC_ERR err =
            NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_LOCAL_INVOCATION_ID,
                                 typeAt(shader, NUR_TYPE_UINT_X4), storage, &id)) {
        return err;
    }
    NUR_Symbol* symbol = symbolAt(shader, id);
    NUR_Symbol_SetFlag(symbol, NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED);
    if (withLocation) symbol->location = location;
    *outId = symbol;
    NUR_Symbol* reg;
    // The register has three channels although the variable is typed with four, since the
    // generated code reads x, y and z only.
    return addReg(shader, NUR_TYPE_UINT_X3, symbol, &reg);
}

// Appends one instruction after the other behind a place that may be the start of the function.
class Code {
  public:
    Code(NUR_Function* function, NUR_Inst* before) : function_(function), before_(before) {}

    TZC_ERR add(uint32_t opcode, uint32_t typeId, const NUR_Symbol* dest, NUR_Inst** outInst) {
        TZC_ERR err;
        // Each instruction goes directly before the same fixed one, so adding A and then B gives
        // A, B, before_. Without such a place the first is prepended to the function and the later
        // ones follow last_, because prepending each would reverse them.
        if (before_) {
            err = NUR_Function_AddInstructionBefore(function_, opcode, typeId, before_, 1, outInst);
        } else if (last_) {
            err = NUR_Function_AddInstructionAfter(function_, opcode, typeId, last_, 1, outInst);
        } else {
            err = NUR_Function_PrependInstruction(function_, opcode, typeId, outInst);
        }
        if (err) return err;
        last_ = *outInst;
        NUR_Operand_SetSymbolWithType(last_->dest, function_, dest->id, typeId);
        NUR_Operand_SetEnable(last_->dest, NUR_TypeId_Conv2Enable(typeId));
        return TZC_OK;
    }
    void read(NUR_Operand* source, const NUR_Symbol* symbol, uint32_t typeId, uint32_t swizzle) {
        NUR_Operand_SetSymbolWithType(source, function_, symbol->id, typeId);
        NUR_Operand_SetSwizzle(source, swizzle);
    }

  private:
    NUR_Function* function_;
    NUR_Inst* before_;
    NUR_Inst* last_ = nullptr;
};

}  // namespace

TZC_ERR NUR_Shader_GenLocalInvocationIndex(NUR_Shader* shader, NUR_Function* function,
                                           NUR_Symbol* indexVariable, NUR_Inst* before,
                                           uint32_t reuseRegister) {
    NUR_Symbol* index = nullptr;
    // A reused register is the one that the variable names already, so it must have been allocated
    // earlier. A failed lookup returns before any flag is changed.
    if (reuseRegister) {
        index = NUR_Shader_FindVirRegSymbol(shader, indexVariable->firstVirReg);
        if (!index) return TZC_ERR_SYMBOL_NOT_FOUND;
    } else if (TZC_ERR err = addReg(shader, NUR_TYPE_UINT, indexVariable, &index)) {
        return err;
    }
    // This has to come before findOrAddInvocationId, whose search for a free location passes over
    // unused inputs.
    NUR_Symbol_ClearFlag(indexVariable, NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED);
    NUR_Symbol_SetFlag(indexVariable, NUR_SYMFLAG_UNUSED);

    NUR_Symbol* id;
    NUR_Symbol* scaled;
    NUR_Symbol* layers;
    NUR_Symbol* sum;
    // reuseRegister has a second role here: it decides whether a newly added id also gets a
    // location.
    if (TZC_ERR err = findOrAddInvocationId(shader, indexVariable, reuseRegister, &id)) return err;
    if (TZC_ERR err = addReg(shader, NUR_TYPE_UINT_X2, nullptr, &scaled)) return err;
    if (TZC_ERR err = addReg(shader, NUR_TYPE_UINT, nullptr, &layers)) return err;
    if (TZC_ERR err = addReg(shader, NUR_TYPE_UINT, nullptr, &sum)) return err;

    // The sizes go into the code as immediates, so groupSize must be final by now: a later change
    // would not reach these instructions.
    const uint32_t* size = shader->layout.compute.groupSize;
    Code code(function, before);
    NUR_Inst* inst;
    // One multiplication scales y and z together. With size (4, 2, 3) and id (3, 1, 2), the
    // swizzle picks (1, 2) and scaled becomes (4, 8).
    if (TZC_ERR err = code.add(NUR_OP_MUL, NUR_TYPE_UINT_X2, scaled, &inst)) return err;
    code.read(inst->src[0], id, NUR_TYPE_UINT_X2, NUR_SWIZZLE(1, 2, 2, 2));
    NUR_Operand_SetImmediateUint(inst->src[1], size[0]);

    // Only z still lacks the factor size.y: layers = 8 * 2 = 16.
    if (TZC_ERR err = code.add(NUR_OP_MUL, NUR_TYPE_UINT, layers, &inst)) return err;
    code.read(inst->src[0], scaled, NUR_TYPE_UINT, NUR_SWIZZLE_YYYY);
    NUR_Operand_SetImmediateUint(inst->src[1], size[1]);

    // The rows join the layers: sum = 16 + 4 = 20.
    if (TZC_ERR err = code.add(NUR_OP_ADD, NUR_TYPE_UINT, sum, &inst)) return err;
    code.read(inst->src[0], layers, NUR_TYPE_UINT, NUR_SWIZZLE_XXXX);
    code.read(inst->src[1], scaled, NUR_TYPE_UINT, NUR_SWIZZLE_XXXX);

    // Adding x last gives 20 + 3 = 23, which is 3 + 1 * 4 + 2 * 4 * 2. Only this step writes the
    // register of the index itself.
    if (TZC_ERR err = code.add(NUR_OP_ADD, NUR_TYPE_UINT, index, &inst)) return err;
    code.read(inst->src[0], sum, NUR_TYPE_UINT, NUR_SWIZZLE_XXXX);
    code.read(inst->src[1], id, NUR_TYPE_UINT, NUR_SWIZZLE_XXXX);
    return TZC_OK;
}
