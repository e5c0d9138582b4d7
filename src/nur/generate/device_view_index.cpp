// Two inputs that no stage before delivers: there is one device, and the view that is drawn comes
// in a uniform.
#include "nur/symbol/builtin_names.h"
#include "nur/views.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Rewrites the operand in place when it names gl_DeviceIndex, and otherwise goes down into the
// operands nested in it: call parameters, texture modifiers and phi values. Null is passed over,
// so callers hand in each slot without testing it first.
void zeroDeviceIndex(NUR_Operand* operand) {
    if (!operand) return;
    switch (operand->kind) {
        case NUR_OPND_SYMBOL:
            if (isNamed(operand->symbol, NUR_NAME_GL_DEVICE_INDEX)) {
                NUR_Operand_SetImmediateInt(operand, 0);
            }
            break;
        case NUR_OPND_PARAMETERS:
            for (NUR_Operand* arg : argsOf(operand->parameters)) zeroDeviceIndex(arg);
            break;
        case NUR_OPND_TEXLD:
            for (NUR_Operand* modifier : operand->texld) zeroDeviceIndex(modifier);
            break;
        case NUR_OPND_PHI:
            for (NUR_PhiOperand& way : operandsOf(operand->phi)) zeroDeviceIndex(way.value);
            break;
        default:
            break;
    }
}

// Turns the input into a uniform without making a new symbol, so operands that point to it stay
// valid. It leaves the table before its kind changes and returns under the new one. If registering
// fails, it stays out of the table.
TZC_ERR makeUniform(NUR_Shader* shader, NUR_Symbol* viewIndex) {
    // The table finds symbols by kind and name.
    tzcBT_RemoveFromHash(&shader->symbalTable, viewIndex);
    viewIndex->kind = NUR_SYM_UNIFORM;
    viewIndex->storageClass = NUR_UNIFORM_VIEW_INDEX;
    viewIndex->addressSpace = NUR_ADDRSPACE_CONSTANT;
    viewIndex->qualifier = NUR_QUALIFIER_CONST;
    viewIndex->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION;
    viewIndex->layoutFlags = 0;
    if (TZC_ERR err = NUR_Shader_RegisterSymbol(shader, viewIndex, NUR_NONE, true)) return err;
    return tzcBT_AddToHash(&shader->symbalTable, viewIndex->id, viewIndex);
}

}  // namespace

TZC_ERR NUR_Shader_LowerDeviceAndViewIndex(NUR_Shader* shader) {
    uint32_t i = 0;
    // Deleting moves the next id into slot i, so i advances just for an attribute that stays. With
    // ids {device, view, a}, i stays 0 for two rounds, then steps past a.
    while (i < shader->attributes.count) {
        NUR_Symbol* attribute = symbolAt(shader, shader->attributes.ids[i]);
        if (attribute && isNamed(attribute, NUR_NAME_GL_DEVICE_INDEX)) {
            for (NUR_Function* function : functionsOf(shader)) {
                for (NUR_Inst* inst : instsOf(function)) {
                    for (NUR_Operand* source : sourcesOf(inst)) zeroDeviceIndex(source);
                }
            }
        } else if (attribute && isNamed(attribute, NUR_NAME_GL_VIEW_INDEX)) {
            // An error leaves here before the deletion below, so the id is then still in the
            // attribute list.
            if (TZC_ERR err = makeUniform(shader, attribute)) return err;
        } else {
            ++i;
            continue;
        }
        NUR_IdList_DeleteByIndex(&shader->attributes, i);
    }
    return TZC_OK;
}
