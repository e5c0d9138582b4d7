// The register count says how many work groups run at a time, and so whether the shared variables
// of all of them fit into the chip's local memory. If not, they lie in a buffer of the driver's.
#include "codegen/regalloc/forms.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// What a front end writes for the number of groups, which it cannot know.
constexpr uint32_t kGroupCountPlaceholder = 0x1234;

// Makes all reads of the uniform's x read the number, and gives it up if there are no others:
// changed(instruction, source).
template <class Changed>
void replaceUniform(NUR_Shader* shader, const char* name, uint32_t number, Changed changed) {
    NUR_Symbol* uniform = NUR_Shader_FindSymbolByName(shader, NUR_SYM_UNIFORM, name);
    if (!uniform) return;
    bool isStillRead = false;
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            for (NUR_Operand* source : sourcesOf(inst)) {
                if (!isUniform(source) || source->symbol != uniform) continue;
                if (NUR_Operand_GetUsedChannels(source, inst, nullptr) != NUR_ENABLE_X) {
                    isStillRead = true;
                    continue;
                }
                Value(number).storeIn(source);
                changed(inst, source);
            }
        }
    }
    if (!isStillRead) uniform->flags = (uniform->flags & ~NUR_UNIFLAG_USED) | NUR_SYMFLAG_INACTIVE;
}

bool isGroupIdModulus(const NUR_Shader* shader, const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_IMOD) return false;
    const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(inst->dest);
    return (variable &&
            std::string_view(textAt(shader, variable->nameId)).starts_with("#sh_workgroupId")) ||
           (inst->src[1]->kind == NUR_OPND_IMMEDIATE &&
            inst->src[1]->immediate == kGroupCountPlaceholder);
}

// How many groups' variables lie in local memory; 0 when they lie in the buffer.
uint32_t countLocalGroups(const TZC_RA_CONTEXT* ctx, uint32_t groups) {
    const uint32_t fitting =
        ctx->hw->caps.localMemorySize / NUR_Shader_GetLocalMemorySize(ctx->shader);
    if (ctx->shader->flags & NUR_SHADERFLAG_LOCAL_ATOMICS &&
        !ctx->has(TZC_HW_LOCAL_MEMORY_ALWAYS)) {
        return 0;
    }
    if (groups <= fitting) return groups;
    return ctx->has(TZC_HW_COMPUTE_GROUP_STATE) ? fitting : 0;  // it can be told to run fewer
}

}  // namespace

// Local memory begins at address 0.
void tzcRA_PatchSharedMemoryBase(NUR_Shader* shader, uint32_t groups) {
    replaceUniform(shader, "#workGroupCount", groups, [](NUR_Inst*, NUR_Operand*) {});
    replaceUniform(
        shader, isOpenClKernel(shader) ? "#sh_local_address" : "#sh_sharedVar", 0,
        [groups](NUR_Inst* inst, const NUR_Operand* source) {
            if (groups == 1 && inst->opcode == NUR_OP_IMADLO0 && source == inst->src[2]) {
                Value(0u).storeIn(inst->src[0]);
            }
        });
}

// A work group that was cut has one for each copy of its code.
void tzcRA_PatchWorkGroupIdMod(NUR_Shader* shader, uint32_t groups) {
    uint32_t left = 1;
    for (const uint32_t factor : shader->layout.compute.cutFactors) left = std::max(left, factor);
    for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
        if (!isGroupIdModulus(shader, inst)) continue;
        Value(groups).storeIn(inst->src[1]);
        if (!--left) return;
    }
}

void tzcRA_ConvertLocalToGlobal(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_LOAD_L) inst->opcode = NUR_OP_LOAD;
            if (inst->opcode == NUR_OP_STORE_L) inst->opcode = NUR_OP_STORE;
            if (isLocalAtomic(inst->opcode)) inst->opcode += NUR_OP_ATOMADD - NUR_OP_ATOMADD_L;
        }
    }
    shader->flags &= ~NUR_SHADERFLAG_EMULATED_SHARED;
}

void tzcRA_PlaceSharedMemory(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    NUR_CompileState* state = shader->state;
    const bool isCompute = shader->kind == NUR_SHADER_COMPUTE;
    uint32_t groups = 1;
    if (isCompute) {
        groups = shader->concurrentGroups = NUR_Shader_CalcConcurrentWorkGroups(shader, ctx->hw);
        state->concurrentItems = NUR_Shader_CalcConcurrentWorkItems(shader, ctx->hw);
        shader->groupsPerCore = NUR_Shader_CalcWorkGroupsPerCoreGroup(shader, ctx->hw);
    }
    if (state->isSharedMemoryRebased) return;
    if (!NUR_Shader_GetLocalMemorySize(shader)) {
        shader->flags &= ~NUR_SHADERFLAG_EMULATED_SHARED;
        return;
    }
    if (shader->flags & NUR_SHADERFLAG_EMULATED_SHARED) {
        if (const uint32_t local = countLocalGroups(ctx, groups)) {
            groups = local;
            if (isCompute) shader->concurrentGroups = groups;
            tzcRA_PatchSharedMemoryBase(shader, groups);
        } else {
            tzcRA_ConvertLocalToGlobal(shader);
        }
    }
    if (isCompute && !isOpenClKernel(shader)) tzcRA_PatchWorkGroupIdMod(shader, groups);
}
