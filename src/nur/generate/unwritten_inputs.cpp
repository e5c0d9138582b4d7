// gl_DeviceIndex is always 0, since there is one device. gl_ViewIndex becomes a uniform, in which
// the driver says which view is drawn.
#include "nur/generate/unwritten_inputs.h"

#include <algorithm>

#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "support/try.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// Whether the symbol is the input itself or one of its registers.
bool belongsTo(NUR_Symbol* symbol, const NUR_Symbol* input) {
    return symbol && NUR_Symbol_GetVirRegOwnerInfo(shaderOf(symbol), symbol).variable == input;
}

void replaceIfItReads(const NUR_Symbol* input, NUR_Operand* operand, uint32_t number) {
    if (namesSymbol(operand->kind) && belongsTo(operand->symbol, input)) {
        const bool isUnsigned = typeInfo(input->typeId).flags & NUR_BUILTIN_UNSIGNED;
        isUnsigned ? NUR_Operand_SetImmediateUint(operand, number)
                   : NUR_Operand_SetImmediateInt(operand, static_cast<int32_t>(number));
    } else if (hasRunTimeIndex(operand) && isIndexedByRegister(operand) &&
               belongsTo(symbolAt(shaderOf(input), indexSymbolId(operand)), input)) {
        NUR_Operand_SetRelIndexingImmed(operand, number);
        operand->indexMode = NUR_INDEX_NONE;
    }
}

// A link comes here before the phis of a front end are taken out, and checked.
std::span<const NUR_PhiOperand> phiValuesOf(const NUR_Inst* inst) {
    const NUR_Operand* source = inst->opcode == NUR_OP_SPV_PHI ? inst->src[0] : nullptr;
    if (!source || source->kind != NUR_OPND_PHI || !source->phi) return {};
    return operandsOf(source->phi);
}

TZC_ERR makeUniform(NUR_Shader* shader, NUR_Symbol* input, uint32_t uniformKind) {
    // The table finds symbols by kind and name.
    tzcBT_RemoveFromHash(&shader->symbalTable, input);
    input->kind = NUR_SYM_UNIFORM;
    input->storageClass = uniformKind;
    input->addressSpace = NUR_ADDRSPACE_CONSTANT;
    input->qualifier = NUR_QUALIFIER_CONST;
    // It has no location any more, and the flags behind that one mean something else for uniforms.
    input->flags &= (NUR_SYMFLAG_MATCH_BY_LOCATION - 1) & ~NUR_SYMFLAG_NEEDS_EXPANSION;
    input->flags |= NUR_SYMFLAG_COMPILER_GEN;
    input->layoutFlags = 0;
    TZC_TRY(NUR_Shader_RegisterSymbol(shader, input, NUR_NONE, /*enterLists=*/true));
    return tzcBT_AddToHash(&shader->symbalTable, input->id, input);
}

}  // namespace

void tzc::readAsNumber(NUR_Shader* shader, uint32_t nameId, uint32_t number) {
    const auto ids = idsOf(shader->attributes);
    const auto found = std::ranges::find_if(
        ids, [&](uint32_t id) { return isNamed(symbolAt(shader, id), nameId); });
    if (found == ids.end()) return;
    const NUR_Symbol* input = symbolAt(shader, *found);
    const auto replace = [&](NUR_Operand* operand) { replaceIfItReads(input, operand, number); };
    for (NUR_Inst* inst : AllInsts(shader)) {
        forEachOperand(inst, replace);
        for (const NUR_PhiOperand& entry : phiValuesOf(inst)) {
            if (entry.value) replace(entry.value);
        }
    }
    NUR_IdList_DeleteByIndex(&shader->attributes, found - ids.begin());
}

TZC_ERR tzc::readFromDriver(NUR_Shader* shader, uint32_t nameId, uint32_t uniformKind) {
    for (uint32_t i = 0; i < shader->attributes.count; ++i) {
        NUR_Symbol* input = symbolAt(shader, shader->attributes.ids[i]);
        if (!isNamed(input, nameId)) continue;
        NUR_IdList_DeleteByIndex(&shader->attributes, i);
        return makeUniform(shader, input, uniformKind);
    }
    return TZC_OK;
}

TZC_ERR NUR_Shader_LowerDeviceAndViewIndex(NUR_Shader* shader) {
    readAsNumber(shader, NUR_NAME_GL_DEVICE_INDEX, 0);
    return readFromDriver(shader, NUR_NAME_GL_VIEW_INDEX, NUR_UNIFORM_VIEW_INDEX);
}
