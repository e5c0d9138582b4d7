// How a refusal names what a front end has made.
#pragma once

#include <cstring>

#include "nur/code/intrinsics.h"
#include "nur/code/opcode_table.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/views.h"
#include "support/refuse.h"
#include "tzc/nur/symbol.h"

namespace tzc {

inline const char* stageName(const NUR_Shader* shader) {
    switch (shader->kind) {
        case NUR_SHADER_VERTEX:
            return "vertex";
        case NUR_SHADER_TC:
            return "tessellation control";
        case NUR_SHADER_TE:
            return "tessellation evaluation";
        case NUR_SHADER_GEOMETRY:
            return "geometry";
        case NUR_SHADER_FRAGMENT:
            return "fragment";
        case NUR_SHADER_COMPUTE:
            return "compute";
        default:
            return "library";
    }
}

// A register has the name of its variable.
inline const char* nameOf(const NUR_Symbol* symbol) {
    const NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
    if (variable) symbol = variable;
    return hasName(symbol) ? textAt(shaderOf(symbol), symbol->nameId) : "";
}

// Whether the MOV stands for a SPV_PHI, whose values first go to a copy of its variable.
inline bool isFromPhi(const NUR_Inst* inst) {
    const NUR_Operand* copy = inst->opcode == NUR_OP_MOV ? inst->dest : nullptr;
    return copy && copy->kind == NUR_OPND_SYMBOL && copy->symbol &&
           copy->symbol->kind == NUR_SYM_VARIABLE &&
           copy->symbol->storageClass == NUR_STORAGE_GLOBAL &&
           std::strstr(nameOf(copy->symbol), "_#dup");
}

// Its operation, or the function that an INTRINSIC calls.
inline const char* nameOf(const NUR_Inst* inst) {
    if (isFromPhi(inst)) return NUR_OpcodeNames[NUR_OP_SPV_PHI];
    const NUR_Operand* function = inst->opcode == NUR_OP_INTRINSIC ? inst->src[0] : nullptr;
    const bool isKnown =
        function && function->kind == NUR_OPND_INTRINSIC && function->intrinsic < NUR_INTRIN_LAST;
    return isKnown ? NUR_IntrinsicKindNames[function->intrinsic] : NUR_OpcodeNames[inst->opcode];
}

// Of a front end's symbol whose name is taken by `known`. Where it is the same variable, somebody
// may only look for it, and the library itself says nothing.
inline TZC_ERR refuseName(const NUR_Shader* shader, const NUR_Symbol* known, uint32_t typeId,
                          uint32_t storageClass) {
    const bool isVariable = known->kind == NUR_SYM_VARIABLE;
    if (shader->clientKind != NUR_CLIENT_VK || shader->level > NUR_LEVEL_HIGH ||
        (isVariable && known->typeId == typeId && known->storageClass == storageClass))
        return TZC_ERR_ALREADY_PRESENT;
    return TZC_REFUSE(TZC_ERR_ALREADY_PRESENT, "the %s stage has another %s '%s'",
                      stageName(shader), isVariable ? "variable" : "function",
                      textAt(shader, known->nameId));
}

inline TZC_ERR refuseMember(const NUR_Shader* shader, const NUR_Type* parent, uint32_t nameId) {
    if (shader->clientKind != NUR_CLIENT_VK || shader->level > NUR_LEVEL_HIGH)
        return TZC_ERR_ALREADY_PRESENT;
    return TZC_REFUSE(TZC_ERR_ALREADY_PRESENT, "the struct '%s' of the %s stage has a member '%s'",
                      textAt(shader, parent->nameId), stageName(shader), textAt(shader, nameId));
}

inline TZC_ERR refuseType(uint32_t typeId) {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "the shader has no type with the id %u", typeId);
}

}  // namespace tzc
