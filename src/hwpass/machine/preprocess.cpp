// Fits compute shaders to the way the chip gives them memory (memory_parts.cpp) and ids, and makes
// the uniform through which any shader reaches its spill memory.
#include <algorithm>

#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/machine/memory_parts.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// ---- the first work group of this chip, when several share a kernel

constexpr DriverUniform kGroupIdOffset = {"#workGroupIdOffset", NUR_TYPE_UINT_X3,
                                          NUR_UNIFORM_WORK_GROUP_ID_OFFSET, NUR_PRECISION_HIGH};

// The register in which kernels that were legacy shaders compute the address of their local memory:
// kLocalAddressTemp in legacy/shader/shared_temps.h. That needs the id of the work group without
// the offset.
constexpr uint32_t kLocalAddressReg = 2;

NUR_Inst* localAddressWrite(const NUR_Shader* shader) {
    if (!NUR_Shader_GetLocalMemorySize(shader)) return nullptr;
    for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
        if (symbolIn(inst->dest) && firstRegOf(inst->dest->symbol) == kLocalAddressReg) return inst;
    }
    return nullptr;
}

TZC_ERR offsetGroupId(NUR_Shader* shader, bool* outChanged) {
    NUR_Symbol* id = findLive(shader, shader->attributes, NUR_NAME_GL_WORK_GROUP_ID);
    const auto isOffset = [shader](uint32_t uniformId) {
        return symbolAt(shader, uniformId)->storageClass == kGroupIdOffset.kind;
    };
    if (!id || std::ranges::any_of(idsOf(shader->uniforms), isOffset)) return TZC_OK;
    NUR_Symbol *offset, *reg;
    TZC_TRY(getDriverUniform(shader, kGroupIdOffset, &offset));
    TZC_TRY(registerOfVariable(shader, id, &reg));
    NUR_Inst* place = localAddressWrite(shader);
    Emitter code = place ? Emitter::after(place) : Emitter::atStart(shader->mainFunction);
    const Value groupId(reg, NUR_TYPE_UINT_X3);
    code.into(groupId).add(groupId, offset);
    shader->flags2 |= NUR_SHADERFLAG2_GROUP_ID_OFFSET;  // tells the driver
    *outChanged = true;
    return code.finish();
}

// ---- subgroups, each of which is one invocation

TZC_ERR _tzcHWP_ReplaceBuiltinWithZero(NUR_Shader*, NUR_Operand* source) {
    makeImmediate(source, 0);
    return TZC_OK;
}

TZC_ERR _tzcHWP_ReplaceBuiltinWithOne(NUR_Shader*, NUR_Operand* source) {
    makeImmediate(source, 1);
    return TZC_OK;
}

// A kernel may leave the size to the driver.
TZC_ERR askForGroupSize(const NUR_Shader* shader, const NUR_Operand* source) {
    if (shader->layout.compute.groupSize[0]) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "the code reads '%s' in work groups whose size is not known; "
                      "nurShaderSetWorkGroupSize says it",
                      nameOf(variableIn(source)));
}

TZC_ERR _tzcHWP_ReplaceBuiltinWithWorkGroupSize(NUR_Shader* shader, NUR_Operand* source) {
    TZC_TRY(askForGroupSize(shader, source));
    makeImmediate(source, NUR_Shader_GetWorkGroupSize(shader));
    return TZC_OK;
}

// By gl_LocalInvocationIndex, which TZC_FCP computes.
TZC_ERR _tzcHWP_ReplaceBuiltinWithSymbol(NUR_Shader* shader, NUR_Operand* source) {
    TZC_TRY(askForGroupSize(shader, source));
    constexpr uint32_t kName = NUR_NAME_GL_LOCAL_INVOCATION_INDEX;
    NUR_Symbol* index = findLive(shader, shader->attributes, kName);
    if (!index) {
        TZC_TRY(useBuiltinInput(shader, kName, NUR_TYPE_UINT, &index));
        shader->flags2 |= NUR_SHADERFLAG2_FLAT_INVOCATION_INDEX;  // asks TZC_FCP for it
    }
    NUR_Symbol* reg;
    TZC_TRY(registerOfVariable(shader, index, &reg));
    readFrom(source, reg);
    return TZC_OK;
}

constexpr struct {
    uint32_t nameId;
    TZC_ERR (*replace)(NUR_Shader* shader, NUR_Operand* source);
} kSubgroupBuiltins[] = {
    {NUR_NAME_GL_SUBGROUP_SIZE, _tzcHWP_ReplaceBuiltinWithOne},
    {NUR_NAME_GL_NUM_SUBGROUPS, _tzcHWP_ReplaceBuiltinWithWorkGroupSize},
    {NUR_NAME_GL_SUBGROUP_ID, _tzcHWP_ReplaceBuiltinWithSymbol},
    {NUR_NAME_GL_SUBGROUP_INVOCATION_ID, _tzcHWP_ReplaceBuiltinWithZero},
};

TZC_ERR replaceSubgroups(NUR_Shader* shader, bool* outChanged) {
    for (const auto& [nameId, replace] : kSubgroupBuiltins) {
        NUR_Symbol* builtin = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, nameId);
        if (!builtin) continue;
        builtin->flags |= NUR_SYMFLAG_UNUSED;
        for (NUR_Inst* inst : AllInsts(shader)) {
            for (NUR_Operand* source : AllSources(inst)) {
                if (variableIn(source) != builtin) continue;
                TZC_TRY(replace(shader, source));
                *outChanged = true;
            }
        }
    }
    // The only invocation of a subgroup is always the elected one.
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (inst->opcode != NUR_OP_NONUNIFORM_ELECT) continue;
        Emitter code = Emitter::before(inst);
        code.into(inst->dest).mov(Value::immediate(NUR_TYPE_BOOL, 1));
        TZC_TRY(code.finish());
        TZC_TRY(NUR_Function_DeleteInstruction(functionOf(inst), inst));
        *outChanged = true;
    }
    return TZC_OK;
}

}  // namespace

void TZC_MCPREPROC_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
}

uint32_t TZC_MCPREPROC_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_MCPREPROC_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const uint32_t compileFlags = worker->compileParam->compileFlags;
    const bool hasBounds = compileFlags & TZC_COMPILE_ROBUST_ACCESS;
    // Makes the uniform when there is none.
    if (!NUR_Shader_GetTempRegSpillMemAddrUniform(shader, hasBounds)) return TZC_ERR_OUT_OF_MEMORY;

    if (shader->kind == NUR_SHADER_COMPUTE) TZC_TRY(fitMemoryParts(worker));
    bool isChanged = false;
    TZC_TRY(replaceSubgroups(shader, &isChanged));
    if (isOpenClKernel(shader) && compileFlags & TZC_COMPILE_MULTI_GPU &&
        tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_MULTI_GPU)) {
        TZC_TRY(offsetGroupId(shader, &isChanged));
    }
    if (isChanged) {
        report(worker, TZC_PASS_SPOILS_CFG);
        dumpIfAsked(shader, "After preprocess MC shader.");
    }
    return TZC_OK;
}
