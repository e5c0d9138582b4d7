// Fits compute shaders to the way the chip gives them memory and ids, and makes the uniform through
// which any shader reaches its spill memory.
#include <algorithm>
#include <bit>
#include <cstring>

#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Uniforms that the driver fills, because it finds them in the profile.
struct CompilerUniform {
    const char* name;
    uint32_t typeId;
    uint32_t kind;
    uint32_t precision;
};

constexpr CompilerUniform kThreadCount = {"#WorkThreadCount", NUR_TYPE_USHORT,
                                          NUR_UNIFORM_WORK_THREAD_COUNT, NUR_PRECISION_MEDIUM};
constexpr CompilerUniform kGroupCount = {"#workGroupCount", NUR_TYPE_USHORT,
                                         NUR_UNIFORM_WORK_GROUP_COUNT, NUR_PRECISION_MEDIUM};
constexpr CompilerUniform kGroupIdOffset = {"#workGroupIdOffset", NUR_TYPE_UINT_X3,
                                            NUR_UNIFORM_WORK_GROUP_ID_OFFSET, NUR_PRECISION_HIGH};

TZC_ERR findOrAdd(NUR_Shader* shader, const CompilerUniform& wanted, NUR_Symbol** outSymbol) {
    const TZC_ERR err = NUR_Shader_AddCompilerUniform(shader, wanted.name,
                                                      typeAt(shader, wanted.typeId), outSymbol);
    if (err) return err == TZC_ERR_ALREADY_PRESENT ? TZC_OK : err;
    (*outSymbol)->storageClass = wanted.kind;
    (*outSymbol)->addressSpace = NUR_ADDRSPACE_CONSTANT;
    (*outSymbol)->precision = wanted.precision;
    return TZC_OK;
}

bool isCalled(const NUR_Symbol* symbol, const char* name) {
    return symbol && !std::strcmp(textAt(shaderOf(symbol), symbol->nameId), name);
}

// ---- private and local memory, which exist only for as many as run at a time
//
// An invocation finds its own part at base + index * size. The bases are uniforms: there is
// "#private_address", "#sh_local_address" for the local memory of kernels, and "#sh_sharedVar" for
// shared variables, which no kernel from OpenCL's own driver has. fitMemoryAddresses() changes
// these, and leaves all others:
//
//     private memory from OpenCL's own driver   the index is taken modulo #WorkThreadCount
//     local memory that the chip divides        the address comes from the chip
//     other local memory from that driver       the index is taken modulo #workGroupCount

// The uniform to which the instruction adds an index, scaled or not.
NUR_Symbol* baseAddressOf(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_ADD) return uniformIn(inst->src[1]);
    return inst->opcode == NUR_OP_IMADLO0 ? uniformIn(inst->src[2]) : nullptr;
}

// The instruction that multiplies the index by the size of an area; null when it is not in the
// block.
NUR_Inst* scalingOf(NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_IMADLO0) return inst;
    const NUR_Symbol* scaled = symbolIn(inst->src[0]);
    while (scaled && !startsBlock(inst)) {
        inst = inst->prev;
        if (symbolIn(inst->dest) && firstRegOf(inst->dest->symbol) == firstRegOf(scaled))
            return inst;
    }
    return nullptr;
}

// Takes the index modulo the number of threads, or of work groups, that run at a time.
TZC_ERR wrapIndex(NUR_Shader* shader, NUR_Inst* inst, const CompilerUniform& count) {
    NUR_Inst* scaling = scalingOf(inst);
    if (!scaling || !scaling->srcCount) return TZC_ERR_FAILURE;
    NUR_Symbol* uniform;
    TZC_TRY(findOrAdd(shader, count, &uniform));
    NUR_Operand* index = scaling->src[0];
    const auto channel = static_cast<uint32_t>(std::countr_zero(uint32_t{scaling->dest->swizzle}));
    Emitter code = Emitter::before(scaling);
    code.op(NUR_OP_IMOD, NUR_TYPE_USHORT,
            {Value(index).channel(channel).as(NUR_TYPE_USHORT), uniform})
        .storeIn(index);
    return code.finish();
}

// Whether the chip itself says where a group's part of the local memory is. Into how many parts it
// divides the memory is a state that only the fragment unit has. The flag is set when the chip's
// own local memory is in use.
bool getsLocalAddressFromChip(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    return tzcHW_HasFeature(hw, TZC_HW_COMPUTE_GROUP_HINT) &&
           tzcHW_HasFeature(hw, TZC_HW_COMPUTE_GROUP_STATE) &&
           tzcHW_HasFeature(hw, TZC_HW_COMPUTE_ON_FRAGMENT_PIPE) &&
           shader->flags & NUR_SHADERFLAG_LOCAL_MEMORY;
}

// The chip puts the address of the group's memory into the w of gl_LocalInvocationID.
TZC_ERR takeLocalAddress(NUR_Shader* shader, NUR_Inst* inst, NUR_Symbol* base) {
    NUR_Symbol *id, *reg;
    TZC_TRY(useBuiltinInput(shader, NUR_NAME_GL_LOCAL_INVOCATION_ID, NUR_TYPE_UINT_X4, &id));
    TZC_TRY(registerOfVariable(shader, id, &reg));
    id->typeId = reg->typeId = NUR_TYPE_UINT_X4;
    turnIntoMove(inst, Value(reg).w().as(NUR_TYPE_UINT));
    shader->state->isSharedMemoryRebased = 1;
    // Nobody reads the uniform any more.
    base->flags = (base->flags & ~NUR_UNIFLAG_USED) | NUR_SYMFLAG_INACTIVE;
    return TZC_OK;
}

TZC_ERR fitMemoryAddresses(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const bool isKernel = isOpenClKernel(shader);
    // Only OpenCL's own driver gives memory for just as many as run at a time.
    const bool wraps = isKernel && shader->clientKind != NUR_CLIENT_VK;
    const bool hasLocalMemory = NUR_Shader_GetLocalMemorySize(shader);
    const bool hasImmediates = tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_IMMEDIATES);
    for (NUR_Inst* inst : AllInsts(shader)) {
        // Front ends guess how many work groups run at a time, and register allocation corrects the
        // number. On a chip without immediates it comes from the driver.
        if (!hasImmediates && inst->isGroupPlace) {
            NUR_Symbol* count;
            TZC_TRY(findOrAdd(shader, kGroupCount, &count));
            readFrom(inst->src[1], count);
            report(worker, TZC_PASS_SPOILS_DEF_USE);
        }
        NUR_Symbol* base = baseAddressOf(inst);
        if (!base) continue;
        const bool isLocal = hasLocalMemory && ((!wraps && isCalled(base, "#sh_sharedVar")) ||
                                                (isKernel && isCalled(base, "#sh_local_address")));
        if (wraps && shader->privateMemorySize && isCalled(base, "#private_address")) {
            TZC_TRY(wrapIndex(shader, inst, kThreadCount));
            // Register allocation then has to leave room for a whole work group at a time.
            shader->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP_TOO;
        } else if (isLocal && getsLocalAddressFromChip(shader, hwConfigOf(worker)) &&
                   isCalled(variableIn(inst->dest), "#sh_localMemoryAddress")) {
            TZC_TRY(takeLocalAddress(shader, inst, base));
        } else if (isLocal && wraps) {
            TZC_TRY(wrapIndex(shader, inst, kGroupCount));
        } else {
            continue;
        }
        report(worker, TZC_PASS_SPOILS_DEF_USE);
    }
    return TZC_OK;
}

// ---- the first work group of this chip, when several share a kernel

// The register in which converted kernels compute the address of their local memory. That needs the
// id of the work group without the offset.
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
    TZC_TRY(findOrAdd(shader, kGroupIdOffset, &offset));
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

void setNumber(NUR_Operand* source, uint32_t number) {
    makeImmediate(source, number);
    source->typeId = NUR_TYPE_UINT;
}

TZC_ERR _tzcHWP_ReplaceBuiltinWithZero(NUR_Shader*, NUR_Operand* source) {
    setNumber(source, 0);
    return TZC_OK;
}

TZC_ERR _tzcHWP_ReplaceBuiltinWithOne(NUR_Shader*, NUR_Operand* source) {
    setNumber(source, 1);
    return TZC_OK;
}

TZC_ERR _tzcHWP_ReplaceBuiltinWithWorkGroupSize(NUR_Shader* shader, NUR_Operand* source) {
    setNumber(source, NUR_Shader_GetWorkGroupSize(shader));
    return TZC_OK;
}

// By gl_LocalInvocationIndex, which TZC_FCP computes.
TZC_ERR _tzcHWP_ReplaceBuiltinWithSymbol(NUR_Shader* shader, NUR_Operand* source) {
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

    if (shader->kind == NUR_SHADER_COMPUTE) TZC_TRY(fitMemoryAddresses(worker));
    bool isChanged = false;
    if (!isOpenClKernel(shader)) {
        if (shader->clientKind == NUR_CLIENT_VK) TZC_TRY(replaceSubgroups(shader, &isChanged));
    } else if (compileFlags & TZC_COMPILE_MULTI_GPU &&
               tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_MULTI_GPU)) {
        TZC_TRY(offsetGroupId(shader, &isChanged));
    }
    if (isChanged) {
        report(worker, TZC_PASS_SPOILS_CFG);
        dumpIfAsked(shader, "After preprocess MC shader.");
    }
    return TZC_OK;
}
