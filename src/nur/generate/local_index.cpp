// gl_LocalInvocationIndex, where the chip gives the three coordinates only:
//
//     index = (z * size.y + y) * size.x + x
//
// Where the group is one invocation high or deep, that coordinate is 0 and falls out.
#include <algorithm>

#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// The symbol of a new register that belongs to the variable.
TZC_ERR addReg(NUR_Shader* shader, uint32_t typeId, NUR_Symbol* variable, NUR_Symbol** outReg) {
    TZC_TRY(addRegister(shader, typeId, NUR_PRECISION_DEFAULT, outReg));
    NUR_Symbol* reg = *outReg;
    reg->variableId = variable->id;
    variable->firstVirReg = reg->regNumber;
    // An input that the chip delivers ends where its type says.
    if (NUR_Symbol_IsVirRegBacked(variable)) {
        variable->endVirReg = reg->endVirReg = reg->regNumber + 1;
    }
    return TZC_OK;
}

// The first location behind those that the inputs take.
int32_t nextInputLocation(const NUR_Shader* shader) {
    int32_t next = 0;
    for (uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* input = symbolAt(shader, id);
        if (!input || input->flags & (NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_VECTORIZED_OUT)) continue;
        const auto regs = static_cast<int32_t>(
            NUR_Type_GetVirRegCount(shader, typeAt(shader, input->typeId), kOwnLength));
        next = std::max(next, input->location + regs);
    }
    return next;
}

TZC_ERR findOrAddInvocationId(NUR_Shader* shader, const NUR_Symbol* indexVariable,
                              bool withLocation, NUR_Symbol** outId) {
    for (uint32_t id : idsOf(shader->attributes)) {
        *outId = symbolAt(shader, id);
        if (*outId && (*outId)->nameId == NUR_NAME_GL_LOCAL_INVOCATION_ID) return TZC_OK;
    }
    const int32_t location = withLocation ? nextInputLocation(shader) : -1;
    const uint32_t storage =
        indexVariable->storageClass ? indexVariable->storageClass : uint32_t{NUR_STORAGE_IN};
    uint32_t id;
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_LOCAL_INVOCATION_ID,
                                 typeAt(shader, NUR_TYPE_UINT_X4), storage, &id));
    NUR_Symbol* symbol = symbolAt(shader, id);
    NUR_Symbol_SetFlag(symbol, NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED);
    if (withLocation) symbol->location = location;
    *outId = symbol;
    NUR_Symbol* reg;  // without the w, in which some chips deliver the address of shared memory
    return addReg(shader, NUR_TYPE_UINT_X3, symbol, &reg);
}

}  // namespace

TZC_ERR NUR_Shader_GenLocalInvocationIndex(NUR_Shader* shader, NUR_Function* function,
                                           NUR_Symbol* indexVariable, NUR_Inst* before,
                                           uint32_t reuseRegister) {
    const uint32_t* size = shader->layout.compute.groupSize;
    if (!size[0]) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the code reads '%s' in work groups whose size is not known; "
                          "nurShaderSetWorkGroupSize says it",
                          nameOf(indexVariable));
    }
    NUR_Symbol* index = nullptr;
    if (reuseRegister) {
        index = NUR_Shader_FindVirRegSymbol(shader, indexVariable->firstVirReg);
        if (!index) return TZC_ERR_SYMBOL_NOT_FOUND;
    } else {
        TZC_TRY(addReg(shader, NUR_TYPE_UINT, indexVariable, &index));
    }
    NUR_Symbol_ClearFlag(indexVariable, NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED);
    NUR_Symbol_SetFlag(indexVariable, NUR_SYMFLAG_UNUSED);

    // To whoever reuses the register, tzc/nur/query.h promises a location as well.
    NUR_Symbol* invocationId;
    TZC_TRY(findOrAddInvocationId(shader, indexVariable, /*withLocation=*/reuseRegister,
                                  &invocationId));
    const Value id = Value(invocationId, NUR_TYPE_UINT_X3).as(NUR_TYPE_UINT);
    Emitter code = before ? Emitter::before(before) : Emitter::atStart(function);
    Value rows = id.y();
    if (size[2] != 1) {
        const Value layers = size[1] == 1 ? id.z() : code.mul(NUR_TYPE_UINT, id.z(), size[1]);
        rows = size[1] == 1 ? layers : code.add(NUR_TYPE_UINT, layers, id.y());
    }
    Emitter::Target result = code.into({index, NUR_TYPE_UINT});
    if (size[1] == 1 && size[2] == 1) {
        result.mov(id.x());
    } else {
        result.add(code.mul(NUR_TYPE_UINT, rows, size[0]), id.x());
    }
    return code.finish();
}
