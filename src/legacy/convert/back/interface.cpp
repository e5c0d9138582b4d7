// Brings back to a legacy shader what linking its NUR twin has decided: flags and layouts, where
// inputs lie, and all of the uniforms (uniforms.cpp). The driver goes on asking the legacy shader
// for it.
#include "config/chip.h"
#include "config/gates.h"
#include "legacy/convert/back/back.h"
#include "legacy/convert/convert.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/views.h"
#include "nur/shader/stage_layout.h"
#include "tzc/legacy/link.h"

namespace tzc::convert {

NUR_Symbol* findVariable(NUR_Shader* nur, int32_t builtinId, const char* name) {
    uint32_t nameId;
    return failed(_tzcConv_GetBuiltinNameId(builtinId, &nameId))
               ? NUR_Shader_FindSymbolByName(nur, NUR_SYM_VARIABLE, name)
               : NUR_Shader_FindSymbolByNameId(nur, NUR_SYM_VARIABLE, nameId);
}

namespace {

void copyHeaderBack(ztSHADER* shader, const NUR_Shader* nur) {
    // Nobody reads these two. The conversion to NUR takes them along, and they come back.
    if (nur->flags & NUR_SHADERFLAG_LEGACY_BIT0) shader->flags |= ztSHADER_FLAG_FROM_NUR_1;
    if (nur->flags & NUR_SHADERFLAG_LEGACY_BIT1) shader->flags |= ztSHADER_FLAG_FROM_NUR_8;
    if (nur->flags & NUR_SHADERFLAG_LOCAL_MEMORY) shader->flags |= ztSHADER_FLAG_CHIP_SHARED_MEMORY;
    if (nur->flags2 & NUR_SHADERFLAG2_GROUP_ID_OFFSET)
        shader->flags |= ztSHADER_FLAG_GROUP_ID_OFFSET;
    shader->constVectorUniformCount = nur->constUniformCount;
    shader->ltcUniformNameCount = nur->legacyWord;
    shader->id = nur->id;

    const NUR_StageLayout& from = nur->layout;
    ztSTAGE_LAYOUT& to = shader->layout;
    switch (nur->kind) {
        case NUR_SHADER_TC:
            to.tcs.outputVertices = from.tess.outputVertexCount;
            shader->inputPatchVertices = from.tess.inputVertexCount;
            break;
        case NUR_SHADER_COMPUTE:
            std::ranges::copy(from.compute.groupSize, to.compute.localSize);
            to.compute.isSizeDeclared = from.compute.isGroupSizeDeclared;
            // Without patches, the field says whether a pass has chosen the size of the group.
            shader->inputPatchVertices = from.compute.isGroupSizeAdjusted;
            shader->workGroupSize = from.compute.defaultGroupSize;
            std::ranges::copy(from.compute.cutFactors, shader->workGroupCutFactors);
            break;
        case NUR_SHADER_TE: {
            const uint32_t code = from.tess.code;
            // Two bits with a sign: 3 stands for -1.
            const uint32_t pointMode = (tessField(code, kTessPointMode) ^ 2) - 2;
            to.tes = {tessField(code, kTessDomain), tessField(code, kTessSpacing),
                      tessField(code, kTessOrder), pointMode};
            break;
        }
        case NUR_SHADER_GEOMETRY:
            to.geometry = {from.geometry.invocations, from.geometry.maxVertices,
                           from.geometry.inputPrimitive, from.geometry.outputPrimitive};
            break;
        case NUR_SHADER_FRAGMENT:
            shader->dual16Mode = nur->dual16Mode;
            break;
    }
}

void mapAttributes(ztSHADER* shader, NUR_Shader* nur, bool disablesUnused) {
    shader->flags |= ztSHADER_FLAG_HW_REGISTERS;
    shader->hwRegisterCount = nur->hwRegCount;
    for (ztATTRIBUTE* attribute : attributesOf(shader)) {
        if (sl::isIdInTemp(shader, attribute)) continue;
        IoNameRoom room;
        const NUR_Symbol* input =
            findVariable(nur, sl::builtinIdOf(attribute), nameInNur(shader, attribute, room));
        if (!input) continue;
        attribute->inputIndex =
            input->hwRegister == NUR_HWREG_NONE ? -1 : int32_t(input->hwRegister);
        if (!(input->flags & NUR_SYMFLAG_UNUSED)) {
            attribute->flags |= ztATTRIBUTE_FLAG_ALWAYS_USED;
            continue;
        }
        attribute->flags |= ztATTRIBUTE_FLAG_UNUSED;
        if (disablesUnused && !(attribute->flags & ztATTRIBUTE_FLAG_ALWAYS_USED))
            attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_ENABLED};
    }
}

uint32_t tempOf(const NUR_Shader* nur, const NUR_Symbol* variable) {
    if (!nur->isRegsAllocated) return variable->firstVirReg;
    return variable->hwRegister == NUR_HWREG_NONE ? ztNO_TEMP : variable->hwRegister;
}

// The legacy generator finds some inputs by their temps.
void mapInputTemps(ztSHADER* shader, NUR_Shader* nur) {
    for (ztVARIABLE* variable : variablesOf(shader)) {
        if (variable->parent != -1 || variable->flags & ztVARIABLE_FLAG_OUTPUT ||
            builtinStorage(sl::builtinIdOf(variable), shader->type) != NUR_STORAGE_IN)
            continue;
        const NUR_Symbol* input = findVariable(nur, sl::builtinIdOf(variable), variable->name);
        if (input && tempOf(nur, input) != ztNO_TEMP) variable->tempIndex = tempOf(nur, input);
    }
}

}  // namespace

void numberColors(ztSHADER* fragment, NUR_Shader* nur, const ztHINTS& hints) {
    for (ztOUTPUT* output : outputsOf(fragment)) {
        IoNameRoom room;
        const NUR_Symbol* color =
            findVariable(nur, sl::builtinIdOf(output), nameInNur(fragment, output, room));
        if (!color || color->ioIndex == -1) continue;
        const uint32_t index = color->ioIndex + output->arrayIndex;
        const uint32_t* target = std::ranges::find(hints.psRtOutputs, index);
        if (target != std::end(hints.psRtOutputs))
            output->renderTarget = target - hints.psRtOutputs;
    }
}

}  // namespace tzc::convert

using namespace tzc;

ztSTATUS tzcConvertNurShader2ZtShader(ztSHADER* shader, NUR_Shader* nur, uint32_t linkFlags) {
    if (!shader || !nur) return ztSTATUS_FAILED;
    // Where the machine code does not come from NUR, the legacy generator makes it, and needs the
    // code as the passes have left it.
    const bool keepsCode = usesFullLinker();
    convert::copyHeaderBack(shader, nur);
    TZC_TRY(convert::updateUniforms(shader, nur, linkFlags, keepsCode));
    // A pipeline still matches the inputs of its later stages with outputs.
    const bool isMatched =
        shader->type == ztSHADER_TYPE_VERTEX || !(linkFlags & ztLINK_SEPARATE_STAGES);
    if (nur->isRegsAllocated) convert::mapAttributes(shader, nur, keepsCode && isMatched);
    if (nur->isUniformsAllocated) convert::mapUniforms(shader, nur, linkFlags);
    if (!keepsCode) {
        convert::mapInputTemps(shader, nur);
        TZC_TRY(convert::replaceCode(shader, nur));
    }
    TZC_TRY(ztSHADER_Pack(shader));
    if (ztSHADER_DumpCodeGenVerbose(shader))
        sl::dumpShader("Converted ztSL shader IR (from NUR).", shader);
    return ztSTATUS_OK;
}
