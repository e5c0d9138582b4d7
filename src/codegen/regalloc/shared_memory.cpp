// Where the variables lie that a work group shares. Each group that runs has its own part of one
// memory. How many run at a time is known only now, from the register count; and so is whether all
// parts fit into the chip's local memory. If not, they lie in a buffer of the driver's.
//
// Who has written the code that finds a group's part, here of 64 bytes:
//
//     a front end, or                     IMOD    place, id, 0x1234
//     src/lower/high/shared_memory.cpp    IMADLO0 address, place, 64, base
//     TZC_MCPREPROC, for kernels of       IMOD    place, id, #workGroupCount
//     OpenCL's own driver                 IMADLO0 address, place, 64, base
//     TZC_MCPREPROC, where the chip       MOV     address, gl_LocalInvocationID.w
//     knows the address
//
// The last one is finished (isSharedMemoryRebased). In the others the number of groups is open. The
// first IMOD has a mark, isGroupPlace, and its number only fills the place; on a chip without
// immediates TZC_MCPREPROC has put #workGroupCount there too. The base is a uniform with the
// buffer's address, #sh_sharedVar or, in some kernels, #sh_local_address. Now they become:
//
//     the code is for local memory, and ...     groups       base
//         all groups fit                        that run     0, where local memory begins
//         the chip can run fewer at a time      that fit     0
//         neither, or it has atomics and the    that run     the uniform, for the buffer; LOAD_Ls
//         chip does none in local memory                     and STORE_Ls become LOADs and STOREs
//     the code is for the buffer                that run     the uniform
//
// Code is for local memory (NUR_SHADERFLAG_LOCAL_MEMORY) when the peephole optimizer was asked to
// make LOAD_Ls and STORE_Ls of its accesses, and could: see opt/peephole/local_memory.cpp. Those
// that run are rounded up: see placesFor().
#include <bit>

#include "codegen/regalloc/forms.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// Makes the uniform a constant: its register holds the number, and no longer a value of the
// driver's.
TZC_ERR makeLiteral(NUR_Symbol* uniform, uint32_t number) {
    const uint32_t value[std::size(NUR_Const().value.u32)] = {number};
    uniform->flags |= NUR_UNIFLAG_INITIALIZED | NUR_SYMFLAG_INACTIVE;
    return NUR_Shader_AddConstant(shaderOf(uniform), uniform->typeId, value,
                                  &uniform->uniform->constId);
}

// A group that runs alone has the place 0, so that nothing need be computed:
//
//     IMADLO0 address, place, 64, 0    becomes    IMADLO0 address, 0, 64, 0
void dropPlace(NUR_Inst* inst, const NUR_Operand* base) {
    if (inst->opcode == NUR_OP_IMADLO0 && base == inst->src[2]) Value(0u).storeIn(inst->src[0]);
}

// Makes all reads of the uniform read the number. Those that can do so as an immediate no longer
// name the uniform, and are told to changed(instruction, source). Others read more channels, or run
// on a chip without immediates.
template <class Changed>
TZC_ERR replaceUniform(TZC_RA_CONTEXT* ctx, const char* name, uint32_t number, Changed changed) {
    NUR_Symbol* uniform = NUR_Shader_FindSymbolByName(ctx->shader, NUR_SYM_UNIFORM, name);
    if (!uniform) return TZC_OK;
    bool isStillRead = false;
    for (NUR_Function* function : functionsOf(ctx->shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            for (NUR_Operand* source : sourcesOf(inst)) {
                if (!isUniform(source) || source->symbol != uniform) continue;
                if (!ctx->has(TZC_HW_IMMEDIATES) || channelsRead(inst, source) != NUR_ENABLE_X) {
                    isStillRead = true;
                    continue;
                }
                Value(number).storeIn(source);
                changed(inst, source);
            }
        }
    }
    if (isStillRead) return makeLiteral(uniform, number);
    uniform->flags = (uniform->flags & ~NUR_UNIFLAG_USED) | NUR_SYMFLAG_INACTIVE;
    return TZC_OK;
}

// A group finds its place by 16 bits of its id, and so does an invocation its private memory. The
// number of places has to divide what they hold: else two that run side by side could meet where
// those bits begin again.
uint32_t placesFor(uint32_t count) {
    constexpr uint32_t kMost = 1 << 15;
    return std::min(std::bit_ceil(count), kMost);
}

// More than one where the work group was cut.
uint32_t itemsPerThread(const NUR_Shader* shader) {
    uint32_t count = 1;
    for (const uint16_t factor : shader->layout.compute.cutFactors)
        count *= std::max<uint32_t>(factor, 1);
    return count;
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
    // The chip can be told to run fewer groups at a time.
    return ctx->has(TZC_HW_COMPUTE_GROUP_STATE) ? std::bit_floor(fitting) : 0;
}

}  // namespace

// Who puts in the number of groups:
//
//                          for local memory                 for the buffer
//     marked, 0x1234       tzcRA_PatchWorkGroupIdMod()      the same
//     marked, uniform      tzcRA_PatchSharedMemoryBase()    tzcRA_PatchWorkGroupIdMod()
//     unmarked, uniform    tzcRA_PatchSharedMemoryBase()    the driver

// Makes the code find its part in local memory. It has one of the two base addresses.
TZC_ERR tzcRA_PatchSharedMemoryBase(TZC_RA_CONTEXT* ctx, uint32_t groups) {
    TZC_TRY(replaceUniform(ctx, "#workGroupCount", groups, [](NUR_Inst*, NUR_Operand*) {}));
    const auto replaceBase = [ctx, groups](const char* name) {
        return replaceUniform(ctx, name, 0, [groups](NUR_Inst* inst, const NUR_Operand* source) {
            if (groups == 1) dropPlace(inst, source);
        });
    };
    if (isOpenClKernel(ctx->shader)) TZC_TRY(replaceBase("#sh_local_address"));
    return replaceBase("#sh_sharedVar");
}

// Puts the number of groups into the marked instructions. A work group that was cut has one in each
// copy of its code.
TZC_ERR tzcRA_PatchWorkGroupIdMod(NUR_Shader* shader, uint32_t groups) {
    for (NUR_Inst* inst : instsOf(shader->mainFunction)) {
        if (!inst->isGroupPlace) continue;
        // #workGroupCount, which all of them read on a chip without immediates.
        if (isUniform(inst->src[1])) return makeLiteral(inst->src[1]->symbol, groups);
        Value(groups).storeIn(inst->src[1]);
    }
    return TZC_OK;
}

void tzcRA_ConvertLocalToGlobal(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_LOAD_L) inst->opcode = NUR_OP_LOAD;
            if (inst->opcode == NUR_OP_STORE_L) inst->opcode = NUR_OP_STORE;
            if (isLocalAtomic(inst->opcode)) inst->opcode += NUR_OP_ATOMADD - NUR_OP_ATOMADD_L;
        }
    }
    shader->flags &= ~NUR_SHADERFLAG_LOCAL_MEMORY;
}

// Gives the code its numbers. *groups, those that run at a time, becomes the number of parts.
static TZC_ERR placeParts(TZC_RA_CONTEXT* ctx, uint32_t* groups) {
    NUR_Shader* shader = ctx->shader;
    *groups = placesFor(*groups);
    const bool isForLocal = shader->flags & NUR_SHADERFLAG_LOCAL_MEMORY;
    if (const uint32_t local = isForLocal ? countLocalGroups(ctx, *groups) : 0) {
        *groups = local;
        TZC_TRY(tzcRA_PatchSharedMemoryBase(ctx, local));
    } else {
        tzcRA_ConvertLocalToGlobal(shader);
    }
    // Kernels of OpenCL's own driver have no marked instruction.
    const bool isMarked = !isOpenClKernel(shader) || shader->clientKind == NUR_CLIENT_VK;
    return isMarked && shader->kind == NUR_SHADER_COMPUTE
               ? tzcRA_PatchWorkGroupIdMod(shader, *groups)
               : TZC_OK;
}

TZC_ERR tzcRA_PlaceSharedMemory(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    const bool isCompute = shader->kind == NUR_SHADER_COMPUTE;
    // Other stages have no groups, and no pass gives them shared memory. What a front end has made
    // for one all the same is a single part.
    uint32_t groups = isCompute ? NUR_Shader_CalcConcurrentWorkGroups(shader, ctx->hw) : 1;
    if (isCompute) {
        const uint32_t items = NUR_Shader_CalcConcurrentWorkItems(shader, ctx->hw);
        shader->state->concurrentItems =
            shader->privateMemorySize ? placesFor(items * itemsPerThread(shader)) : items;
        shader->groupsPerCore = NUR_Shader_CalcWorkGroupsPerCoreGroup(shader, ctx->hw);
    }
    const uint32_t partSize = NUR_Shader_GetLocalMemorySize(shader);
    if (shader->state->isSharedMemoryRebased) {
        // The chip runs no more groups than have room in its local memory.
        groups = std::min(groups, ctx->hw->caps.localMemorySize / partSize);
    } else if (partSize) {
        TZC_TRY(placeParts(ctx, &groups));
    } else {
        shader->flags &= ~NUR_SHADERFLAG_LOCAL_MEMORY;
    }
    if (isCompute) shader->concurrentGroups = groups;
    return TZC_OK;
}
