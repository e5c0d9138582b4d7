// One buffer holds the memory of all work groups that run at the same time. Code that names the
// block means the part of its own group, whose address the main function computes first. A front
// end that computes it calls its block #sh_sharedVar.
#include <algorithm>
#include <cstring>

#include "lower/high/misfits.h"
#include "nur/code/group_place.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "support/map.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

constexpr const char* kSharedBlock = "#sh_sharedVar";
constexpr uint32_t kAlignment = 16;

// Whether the front end has left it to the code below to find a group's part of the block.
bool needsOwnPart(const NUR_Symbol* block) {
    return block && block->storageBlock->flags & NUR_BLOCK_SHARED &&
           std::strcmp(textAt(shaderOf(block), block->nameId), kSharedBlock) != 0;
}

// Whether the atomic operation leaves nothing of what lay in memory.
bool replacesAll(const NUR_Inst* atomic) {
    const auto takes = [atomic](uint32_t bits) {
        const NUR_Operand* value = atomic->src[2];
        return value->kind == NUR_OPND_IMMEDIATE && value->immediate == bits;
    };
    switch (atomic->opcode) {
        case NUR_OP_ATOMXCHG:
            return true;
        case NUR_OP_ATOMAND:
        case NUR_OP_ATOMMIN:
            return takes(0);
        case NUR_OP_ATOMOR:
        case NUR_OP_ATOMMAX:
            return takes(UINT32_MAX);
        default:
            return false;
    }
}

// Whether the instruction takes what lies in memory, and so cannot be the first to write there.
bool readsMemory(const NUR_Inst* inst) {
    return isPlainLoad(inst->opcode) || (isAtomic(inst->opcode) && !replacesAll(inst));
}

bool names(NUR_Inst* inst, const NUR_Symbol* symbol) {
    for (const NUR_Operand* source : AllSources(inst))
        if (namesSymbol(source->kind) && source->symbol == symbol) return true;
    return false;
}

// Whether some place in the argument's memory is computed from the input.
TZC_ERR isPlacedBy(NUR_Shader* shader, const NUR_Symbol* argument, const NUR_Symbol* input,
                   TZC_MM* mm, bool* outIsPlaced) {
    Set<const NUR_Symbol*> addresses(mm), numbers(mm);
    TZC_TRY(addresses.set(argument));
    TZC_TRY(numbers.set(input));
    TZC_TRY(addComputed(shader, addresses));
    TZC_TRY(addComputed(shader, numbers));
    const auto readsOne = [](std::span<NUR_Operand*> sources, const Set<const NUR_Symbol*>& of) {
        return std::ranges::any_of(sources, [&of](const NUR_Operand* source) {
            return namesSymbol(source->kind) && of.contains(source->symbol);
        });
    };
    *outIsPlaced = anyInst(shader, [&](NUR_Inst* inst) {
        // Behind the address and the offset stands what is stored.
        const bool isAccess = takesAddress(inst->opcode);
        const auto place = isAccess ? sourcesOf(inst).first(2) : sourcesOf(inst);
        return readsOne(place, addresses) && readsOne(place, numbers);
    });
    return TZC_OK;
}

// A kernel's `local` argument is the same address for all groups, of which each needs its own part.
// Code that asks for no place beyond its group may be meant for one group alone.
TZC_ERR warnOfSharedArgument(NUR_Shader* shader, TZC_MM* mm) {
    if (!isOpenClKernel(shader)) return TZC_OK;
    const auto isRead = [shader](const NUR_Symbol* symbol) {
        return symbol && anyInst(shader, [=](NUR_Inst* inst) { return names(inst, symbol); });
    };
    const auto inputRead = [=](uint32_t nameId) {
        const NUR_Symbol* input = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, nameId);
        return isRead(input) ? input : nullptr;
    };
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* argument = symbolAt(shader, id);
        if (argument->addressSpace != NUR_ADDRSPACE_LOCAL || !isRead(argument)) continue;
        const NUR_Symbol* place = inputRead(NUR_NAME_GL_GLOBAL_INVOCATION_ID);
        if (!place || inputRead(NUR_NAME_GL_WORK_GROUP_INDEX) ||
            inputRead(NUR_NAME_GL_WORK_GROUP_ID))
            return TZC_OK;
        bool isPlaced = false;
        TZC_TRY(isPlacedBy(shader, argument, place, mm, &isPlaced));
        if (isPlaced) return TZC_OK;
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "all work groups of the kernel share the memory of '%s': its code does not "
                 "read gl_WorkGroupIndex, by which each finds its own part",
                 nameOf(argument));
        return TZC_OK;
    }
    return TZC_OK;
}

// The instruction to which this one may lead besides the next one.
NUR_Inst* targetOf(const NUR_Inst* inst) {
    if (const NUR_Label* label = jumpTarget(inst)) return label->definition;
    return inst->opcode == NUR_OP_CALL ? firstInst(inst->dest->function) : nullptr;
}

// Finds a LOAD that runs before anything is stored in the block. There is none if some way through
// the code comes to a store without a LOAD of a number before: a vector may be loaded to change one
// of its components. Code that computes an address there may store.
TZC_ERR findEarlyLoad(const NUR_Shader* shader, const NUR_Symbol* shared, TZC_MM* mm,
                      const NUR_Inst** outLoad) {
    Set<NUR_Inst*> starts(mm);  // of the stretches between labels, as ways come to them
    TZC_TRY(starts.set(firstInst(shader->mainFunction)));
    const NUR_Inst* load = nullptr;
    for (uint32_t i = 0; i < starts.size(); ++i) {
        for (NUR_Inst* inst = starts.begin()[i].key; inst; inst = inst->next) {
            if (names(inst, shared)) {
                if (!readsMemory(inst)) return TZC_OK;
                load = inst;
                const bool isNumber = typeInfo(inst->dest).kind == NUR_TYPEKIND_SCALAR;
                if (isNumber || isAtomic(inst->opcode)) break;
            }
            if (NUR_Inst* target = targetOf(inst)) TZC_TRY(starts.set(target));
            if (inst->opcode == NUR_OP_JMP || inst->opcode == NUR_OP_RET) break;
            if (!inst->next || inst->next->opcode != NUR_OP_LABEL) continue;
            TZC_TRY(starts.set(inst->next));
            break;
        }
    }
    *outLoad = load;
    return TZC_OK;
}

// Code that reads only in some case, and never stores, may be for a setting that the shader does
// not have.
TZC_ERR warnOfNoStore(const NUR_Shader* shader, const NUR_Symbol* shared, TZC_MM* mm) {
    const NUR_Inst* load = nullptr;
    TZC_TRY(findEarlyLoad(shader, shared, mm, &load));
    const auto isMeant = [shared](NUR_Inst* inst) {
        return names(inst, shared) && (!readsMemory(inst) || !misfits::mayBeSkipped(inst));
    };
    if (load && anyInst(shader, isMeant))
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage reads from '%s', where nothing is stored before", nameOf(load),
                 stageName(shader), nameOf(shared));
    return TZC_OK;
}

TZC_ERR findOrAddVariable(NUR_Shader* shader, uint32_t nameId, uint32_t storage,
                          NUR_Symbol** outVariable) {
    uint32_t id;
    const TZC_ERR err = NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId,
                                             typeAt(shader, NUR_TYPE_UINT), storage, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    *outVariable = symbolAt(shader, id);
    if (err) return TZC_OK;
    (*outVariable)->precision = NUR_PRECISION_HIGH;
    (*outVariable)->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    return TZC_OK;
}

TZC_ERR addGlobal(NUR_Shader* shader, const char* name, NUR_Symbol** outVariable) {
    uint32_t nameId;
    TZC_TRY(NUR_Shader_AddString(shader, name, &nameId));
    return findOrAddVariable(shader, nameId, NUR_STORAGE_GLOBAL, outVariable);
}

// Lets all sources that name the block read the address. Returns whether there were any. The
// address does not say that the block is volatile, so the loads do.
bool replaceSources(const NUR_Shader* shader, const NUR_Symbol* block, const Value& address) {
    bool isNamed = false;
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            for (NUR_Operand* source : AllSources(inst))
                if (namesSymbol(source->kind) && source->symbol == block) {
                    const NUR_Operand named = *source;
                    address.storeIn(source);
                    nurOperandSetMatrixLayout(source, named.matrixStride, named.matrixLayout);
                    inst->isKept |=
                        isPlainLoad(inst->opcode) && block->qualifier & NUR_QUALIFIER_VOLATILE;
                    isNamed = true;
                }
        }
    }
    return isNamed;
}

TZC_ERR findOwnPart(NUR_Shader* shader, const TZC_HW_CONFIG* hw, NUR_Symbol* block) {
    // A front end may have written the shader's size before it knew all of the block.
    shader->localMemorySize = std::max(shader->localMemorySize, block->storageBlock->dataSize);
    NUR_Symbol *index, *group, *address;
    TZC_TRY(findOrAddVariable(shader, NUR_NAME_GL_WORK_GROUP_INDEX, NUR_STORAGE_IN, &index));
    TZC_TRY(addGlobal(shader, kGroupPlace, &group));
    TZC_TRY(addGlobal(shader, "#sh_localMemoryAddress", &address));
    // Before the code that finds the address, which must go on naming the block itself.
    if (replaceSources(shader, block, address) && !shader->localMemorySize) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the code uses shared memory of no bytes; nurSymbolSetSharedMemory says "
                          "how many it needs");
    }

    if (shader->localMemorySize > UINT32_MAX - kAlignment) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA, "a work group shares %u bytes, which no memory has",
                          shader->localMemorySize);
    }
    const uint32_t size = (shader->localMemorySize + kAlignment - 1) / kAlignment * kAlignment;
    shader->localMemorySize = block->storageBlock->dataSize = size;
    const NUR_Function* kernel = shader->kernelFunction;
    if (kernel && kernel->kernelInfo) kernel->kernelInfo->localMemorySize = size;
    const bool dividesWords = tzcHW_HasFeature(hw, TZC_HW_INT32_DIV);
    const uint32_t divided = dividesWords ? NUR_TYPE_UINT : NUR_TYPE_USHORT;
    Emitter code = Emitter::atStart(shader->mainFunction);
    // The group's index modulo the number of groups that run at a time. By the mark the register
    // allocator finds the instruction, and puts in the real number: a power of two, so that the low
    // 16 bits of the index are enough.
    code.into(Dest(group, divided))
        .op(NUR_OP_IMOD,
            {Value(index, divided), Value::immediate(divided, kGroupCountPlaceholder)});
    if (code.last()) code.last()->isGroupPlace = 1;
    code.into(address).mad(group, size, Value(block, NUR_TYPE_UINT).x());
    return code.finish();
}

}  // namespace

void dropBinding(NUR_Symbol* block, const char* what) {
    if (block->binding == -1) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "'%s' of the %s stage %s, which takes no binding", nameOf(block),
             stageName(shaderOf(block)), what);
    nurSymbolSetBinding(block, -1, -1);
    block->layoutFlags &= ~NUR_LAYOUT_HAS_BINDING;
}

TZC_ERR shareMemory(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    TZC_TRY(warnOfSharedArgument(shader, mm));
    NUR_Symbol* shared = nullptr;
    for (const uint32_t id : idsOf(shader->storageBlocks)) {
        NUR_Symbol* block = symbolAt(shader, id);
        if (!needsOwnPart(block)) continue;
        if (shared) {
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "'%s' and '%s' are both shared memory; one block holds it all",
                              nameOf(shared), nameOf(block));
        }
        shared = block;
    }
    if (!shared || !shader->mainFunction) return TZC_OK;
    if (shader->kind != NUR_SHADER_COMPUTE) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage is shared memory, which only work groups have",
                          nameOf(shared), stageName(shader));
    }
    // How many groups run at a time, each with its own copy, depends on their size.
    if (!shader->layout.compute.groupSize[0]) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the code shares '%s' in work groups whose size is not known; "
                          "nurShaderSetWorkGroupSize says it",
                          nameOf(shared));
    }
    dropBinding(shared, "is shared memory");
    TZC_TRY(warnOfNoStore(shader, shared, mm));
    TZC_TRY(NUR_Shader_AddString(shader, kSharedBlock, &shared->nameId));
    shared->flags |= NUR_SYMFLAG_COMPILER_GEN;
    return findOwnPart(shader, hw, shared);
}

}  // namespace tzc
