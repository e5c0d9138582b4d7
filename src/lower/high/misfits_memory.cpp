// Accesses to memory that cannot be meant so: a texture or a float for an address, or a place that
// no member has.
#include "lower/high/misfits.h"
#include "nur/type/size.h"
#include "tzc/nur/swizzle.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// Code reads a block by its address, so the block itself is a uint, whatever lies in it.
TZC_ERR refuseAddress(const NUR_Inst* inst, const NUR_Operand* operand,
                      const NUR_BuiltinTypeInfo& type) {
    if (operand->kind != NUR_OPND_SYMBOL)
        return refuseTypes(inst, type, builtinType(NUR_TYPE_UINT));
    return TZC_REFUSE(
        TZC_ERR_INVALID_DATA,
        "%s in the %s stage takes '%s' for an address, which has the type %s and must be uint",
        NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader), nameOf(operand->symbol),
        type.name);
}

template <class Block>
const NUR_Symbol* blockAtAddress(const NUR_Symbol* uniform, const NUR_IdList& blocks,
                                 Block* NUR_Symbol::*record) {
    for (const uint32_t id : idsOf(blocks)) {
        const NUR_Symbol* block = symbolAt(shaderOf(uniform), id);
        if ((block->*record)->uniformId == uniform->id) return block;
    }
    return nullptr;
}

// The block that the address leads to, or null. The code of an expanded shader names a uniform that
// holds its address.
const NUR_Symbol* blockAt(const NUR_Operand* address) {
    const NUR_Symbol* uniform = symbolOfKinds(address, NUR_SYM_UNIFORM, NUR_SYM_UNIFORM);
    if (!uniform) return blockIn(address);
    const NUR_Shader* shader = shaderOf(uniform);
    if (uniform->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR)
        return blockAtAddress(uniform, shader->uniformBlocks, &NUR_Symbol::uniformBlock);
    if (uniform->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR)
        return blockAtAddress(uniform, shader->storageBlocks, &NUR_Symbol::storageBlock);
    return nullptr;
}

// What the access takes in memory. An atomic operation whose result nobody wants has no destination
// to say it, but a value.
const NUR_BuiltinTypeInfo& accessedType(const NUR_Inst* inst) {
    if (!isAtomic(inst->opcode)) return typeInMemory(inst->dest);
    if (inst->dest->kind != NUR_OPND_UNDEF) return typeInfo(inst->dest->typeId);
    return typeInfo(typeInfo(inst->src[2]->typeId).componentTypeId);
}

bool isPushed(const NUR_Symbol* block) {
    return block->kind == NUR_SYM_UBO && block->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT;
}

// Of a storage block that is a struct: whether its last member is an array without a length.
bool goesOnBehindMembers(const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    return block->storageBlock->flags & NUR_BLOCK_UNSIZED ||
           std::ranges::any_of(fieldsOf(typeInsideArrays(shader, block->typeId)),
                               [shader](uint32_t id) {
                                   return typeAt(shader, symbolAt(shader, id)->typeId)->flags &
                                          NUR_TYPEFLAG_UNSIZED_ARRAY;
                               });
}

// The bytes of a block, or 0 when they are not known here. What is no struct may stand for any
// buffer.
uint32_t sizeOf(const NUR_Symbol* block) {
    if (block->kind == NUR_SYM_UBO) return block->uniformBlock->dataSize;
    const bool isFixed =
        block->storageBlock->flags & NUR_BLOCK_SHARED ||
        (holdsStructs(shaderOf(block), block->typeId) && !goesOnBehindMembers(block));
    return isFixed ? block->storageBlock->dataSize : 0;
}

bool isEmpty(const NUR_Symbol* block) {
    const NUR_Type* type = typeInsideArrays(shaderOf(block), block->typeId);
    return type->kind == NUR_TYPEKIND_STRUCT && fieldsOf(type).empty();
}

// Code that never runs may reach there, so that is no error.
void warnOfAccessBehind(const NUR_Inst* inst) {
    const NUR_Symbol* block = blockAt(inst->src[0]);
    if (block && inst->src[1]->kind == NUR_OPND_SYMBOL)
        return warnOfDistance(inst, accessedType(inst), block);
    if (!block || inst->src[1]->kind != NUR_OPND_IMMEDIATE) return;
    const int32_t offset = static_cast<int32_t>(inst->src[1]->immediate);
    if (offset < 0) {
        if (mayBeSkipped(inst)) return;
        return TZC_WARN(
            TZC_ERR_INVALID_DATA, "%s in the %s stage has the offset %d, which lies before '%s'",
            NUR_OpcodeNames[inst->opcode], stageName(shaderOf(block)), offset, nameOf(block));
    }
    const NUR_BuiltinTypeInfo& type = accessedType(inst);
    const uint64_t end = uint64_t{inst->src[1]->immediate} + bytesInMemory(type);
    const uint32_t size = sizeOf(block);
    const bool isSizeKnown = size || isEmpty(block);
    if (end <= size || !isSizeKnown)
        return warnOfOtherMember(inst, inst->src[1]->immediate, type, block);
    if (mayBeSkipped(inst)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage reaches to byte %u of '%s', which has %u",
             NUR_OpcodeNames[inst->opcode], stageName(shaderOf(block)), static_cast<uint32_t>(end),
             nameOf(block), size);
}

// The chip reads whole components. Blocks begin aligned, but for push constants, which begin at the
// byte that they say. In a kernel the pointer itself may be unaligned.
TZC_ERR checkAlignment(const NUR_Inst* inst) {
    const NUR_Symbol* block = blockAt(inst->src[0]);
    const NUR_Operand* offset = inst->src[1];
    if (!block || offset->kind != NUR_OPND_IMMEDIATE || isOpenClKernel(shaderOf(block)))
        return TZC_OK;
    const NUR_BuiltinTypeInfo& type = accessedType(inst);
    const uint32_t size = std::min<uint32_t>(builtinType(type.componentTypeId).byteSize, 4);
    const uint32_t start = isPushed(block) ? block->offset : 0;
    if (!size || (start + offset->immediate) % size == 0) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage has the offset %u into '%s', which a %s needs to be a "
                      "multiple of %u%s",
                      NUR_OpcodeNames[inst->opcode], stageName(shaderOf(block)), offset->immediate,
                      nameOf(block), type.name, size,
                      start % size ? ", and the block does not begin at one" : "");
}

// A packed struct may have a member there. But far more often the offset counts elements.
void warnOfElementOffset(const NUR_Inst* inst) {
    const NUR_Symbol* memory = symbolOfKinds(inst->src[0], NUR_SYM_UNIFORM, NUR_SYM_BUFFER);
    const NUR_Operand* offset = inst->src[1];
    const NUR_BuiltinTypeInfo& type = accessedType(inst);
    const uint32_t size = std::min<uint32_t>(builtinType(type.componentTypeId).byteSize, 4);
    if (!memory || !isOpenClKernel(shaderOf(memory)) || offset->kind != NUR_OPND_IMMEDIATE ||
        !size || offset->immediate % size == 0)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the kernel takes a %s at the offset %u from '%s', which counts bytes",
             NUR_OpcodeNames[inst->opcode], type.name, offset->immediate, nameOf(memory));
}

// Which number is less depends on the sign, which only the type of the result tells.
void warnOfOtherSign(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result,
                     const NUR_Operand* value) {
    const NUR_BuiltinTypeInfo& type = typeInfo(value->typeId);
    const bool isOrdered = inst->opcode == NUR_OP_ATOMMIN || inst->opcode == NUR_OP_ATOMMAX,
               isSmall = value->kind == NUR_OPND_IMMEDIATE && !(value->immediate >> 31);
    if (!isOrdered || isSmall || !((type.flags ^ result.flags) & NUR_BUILTIN_UNSIGNED)) return;
    TZC_WARN(
        TZC_ERR_INVALID_DATA, "%s in the %s stage compares as %s, and its value is of the type %s",
        NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader), result.name, type.name);
}

// An atomic operation leaves in memory what it computes of its sources. Not every chip can compute
// with floats there.
TZC_ERR checkAtomic(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo& result = accessedType(inst);
    if (!(result.flags & NUR_BUILTIN_HAS_DATA)) return TZC_OK;
    if (holdsFloats(&result) && inst->opcode != NUR_OP_ATOMXCHG) {
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage works on floats, for which only ATOMXCHG is sure",
                 NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader));
    } else if (builtinType(result.componentTypeId).byteSize < sizeof(uint32_t)) {
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage works on the type %s, and sure are only those of 32 bits",
                 NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader), result.name);
    }
    for (uint32_t i = 2; i < inst->srcCount; ++i) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[i]);
        if (type && holdsFloats(type) != holdsFloats(&result))
            return refuseTypes(inst, result, *type);
        // What to compare with, and what to store.
        const bool takesTwo = inst->opcode == NUR_OP_ATOMCMPXCHG;
        if (type && (type->componentCount > 1) != takesTwo)
            return refuseTypes(
                inst, builtinType(takesTwo ? +NUR_TYPE_UINT_X2 : result.componentTypeId), *type);
        if (type) warnOfOtherSign(inst, result, inst->src[i]);
    }
    return TZC_OK;
}

// A cast may make an address of a number, but far more often the front end has not said that the
// kernel's argument is a pointer.
void warnOfUnmarkedPointer(const NUR_Inst* inst) {
    const NUR_Symbol* argument = symbolOfKinds(inst->src[0], NUR_SYM_UNIFORM, NUR_SYM_UNIFORM);
    const bool isUnmarked =
        argument && !argument->uniform->isPointer && argument->addressSpace == NUR_ADDRSPACE_NONE;
    if (!isUnmarked || !isOpenClKernel(shaderOf(argument))) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the kernel takes its argument '%s' for an address, and isPointer "
             "of its uniform is 0",
             NUR_OpcodeNames[inst->opcode], nameOf(argument));
}

// The destination of a STORE says how much is written. One number for all may be meant, but hardly
// that of a scalar variable.
void warnOfLoneNumber(const NUR_Inst* store, const NUR_Operand* value,
                      const NUR_BuiltinTypeInfo& stored, const NUR_BuiltinTypeInfo& type) {
    const uint32_t written = store->dest->swizzle;
    const bool isLone = value->kind == NUR_OPND_SYMBOL && type.kind == NUR_TYPEKIND_SCALAR &&
                        value->symbol->typeId == value->typeId;
    if (!isLone || stored.kind != NUR_TYPEKIND_VECTOR || !(written & (written - 1))) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage writes a %s, by the type of its destination, and '%s' "
             "is a %s",
             nameOf(store), stageName(functionOf(store)->shader), stored.name,
             nameOf(value->symbol), type.name);
}

// All that end in _S, for spilled registers, or in _L, for the chip's own memory. They know no
// addresses of blocks.
bool isForOwnMemory(uint32_t opcode) {
    return opcode >= NUR_OP_LOAD_S && opcode <= NUR_OP_ATOMXOR_L;
}

void warnOfQualifier(const NUR_Inst* inst) {
    const NUR_Symbol* argument = symbolOfKinds(inst->src[0], NUR_SYM_UNIFORM, NUR_SYM_UNIFORM);
    if (argument && argument->addressSpace == NUR_ADDRSPACE_CONSTANT && !isPlainLoad(inst->opcode))
        return TZC_WARN(TZC_ERR_INVALID_DATA,
                        "%s in the %s stage writes where '%s' points, which is constant memory by "
                        "its address space",
                        nameOf(inst), stageName(shaderOf(argument)), nameOf(argument));
    const NUR_Symbol* block = blockAt(inst->src[0]);
    if (!block) return;
    const bool isWrong =
        (block->qualifier & NUR_QUALIFIER_READ_ONLY && !isPlainLoad(inst->opcode)) ||
        (block->qualifier & NUR_QUALIFIER_WRITE_ONLY && !isPlainStore(inst->opcode));
    if (isWrong) warnOfBrokenQualifier(inst, block);
}

// The array whose first element the access takes for an address, without an index, or null.
const NUR_Symbol* arrayAtAddress(const NUR_Inst* access) {
    const NUR_Operand* address = access->src[0];
    const NUR_Symbol* array = symbolOfKinds(address, NUR_SYM_VARIABLE, NUR_SYM_VARIABLE);
    const bool isArray = array && !address->indexWord && !isBuiltinType(array->typeId) &&
                         isBuiltinType(typeInsideArrays(shaderOf(array), array->typeId)->typeId);
    return isArray ? array : nullptr;
}

}  // namespace

TZC_ERR tzc::addComputed(NUR_Shader* shader, Set<const NUR_Symbol*>& symbols) {
    for (uint32_t known = 0; known != symbols.size();) {
        known = symbols.size();
        for (NUR_Inst* inst : AllInsts(shader)) {
            const NUR_Operand* dest = inst->dest;
            if (!dest || !namesSymbol(dest->kind) || takesAddress(inst->opcode)) continue;
            for (const NUR_Operand* source : AllSources(inst))
                if (namesSymbol(source->kind) && symbols.contains(source->symbol))
                    TZC_TRY(symbols.set(dest->symbol));
        }
    }
    return TZC_OK;
}

// An array of pointers has one in its first element. But more often the front end takes an array in
// registers for memory.
TZC_ERR tzc::warnOfArraysAtAddresses(NUR_Shader* shader, TZC_MM* mm) {
    Set<const NUR_Symbol*> addresses(mm);
    for (NUR_Inst* inst : AllInsts(shader)) {
        const NUR_Symbol* array = takesAddress(inst->opcode) ? arrayAtAddress(inst) : nullptr;
        if (!array) continue;
        if (addresses.empty()) {
            for (const NUR_IdList* list :
                 {&shader->uniforms, &shader->uniformBlocks, &shader->storageBlocks}) {
                for (const uint32_t id : idsOf(*list)) {
                    const NUR_Symbol* symbol = symbolAt(shader, id);
                    if (symbol->kind != NUR_SYM_UNIFORM || symbol->uniform->isPointer ||
                        symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR)
                        TZC_TRY(addresses.set(symbol));
                }
            }
            TZC_TRY(addComputed(shader, addresses));
        }
        if (addresses.contains(array)) continue;
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage takes for an address the first element of '%s', an array in "
                 "registers: LDARR and STARR reach its elements",
                 nameOf(inst), stageName(shader), nameOf(array));
    }
    return TZC_OK;
}

void misfits::warnOfBrokenQualifier(const NUR_Inst* inst, const NUR_Symbol* symbol) {
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage does what the qualifier of '%s' rules out",
             nameOf(inst), stageName(shaderOf(symbol)), nameOf(symbol));
}

void misfits::warnOfSize(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_Symbol* block = source->symbol;
    const NUR_Shader* shader = shaderOf(block);
    if (source->typeId != NUR_TYPE_UINT_X2 || source->swizzle != NUR_SWIZZLE_YYYY) return;
    if (block->kind == NUR_SYM_UBO || block->storageBlock->flags & NUR_BLOCK_SHARED)
        return TZC_WARN(TZC_ERR_INVALID_DATA,
                        "%s in the %s stage asks how many bytes '%s' has, which only a storage "
                        "block tells",
                        nameOf(inst), stageName(shader), nameOf(block));
    if (!holdsStructs(shader, block->typeId) || goesOnBehindMembers(block)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage asks how many bytes are bound to '%s', which has no "
             "array without a length: nurTypeSetUnsized marks one",
             nameOf(inst), stageName(shader), nameOf(block));
}

TZC_ERR misfits::checkAccess(const NUR_Inst* inst) {
    const NUR_Operand *address = inst->src[0], *offset = inst->src[1];
    if (const NUR_Symbol* texture = textureIn(address))
        return refuseSymbol(inst, "takes for memory the texture", texture);
    if (address->kind == NUR_OPND_SYMBOL && !isBuiltinType(address->typeId) && !blockIn(address))
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage takes for an address all of '%s', which is neither a "
                          "NUR_SYM_UBO nor a NUR_SYM_BUFFER",
                          NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader),
                          nameOf(address->symbol));
    if (const NUR_Symbol* block =
            nurSwizzleChannel(address->swizzle, 0) ? blockIn(address) : nullptr)
        return refuseSymbol(inst, "takes for an address the size, which is in y, of", block);
    if (const NUR_Symbol* block = blockIn(offset))
        return refuseSymbol(inst, "takes for an offset", block);
    const NUR_Symbol *argument = symbolOfKinds(address, NUR_SYM_UNIFORM, NUR_SYM_UNIFORM),
                     *pointer = argument && argument->uniform->isPointer ? argument : nullptr;
    if (isForOwnMemory(inst->opcode) && (pointer || blockIn(address)))
        return refuseSymbol(inst, "is for the chip's own memory, where there is no",
                            address->symbol);
    if (argument && argument->flags & NUR_UNIFLAG_INITIALIZED)
        return refuseSymbol(inst, "takes for an address the constants of", argument);
    const NUR_Symbol* block = blockAt(address);
    if (block && block->kind == NUR_SYM_UBO && inst->opcode != NUR_OP_LOAD)
        return refuseSymbol(inst, "writes to", block);
    for (const NUR_Operand* operand : {address, offset}) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(operand);
        // Two integers may be an address and the size behind it.
        const bool isLong =
            type && (operand == address ? type->componentCount > 2 : isReadWhole(offset, *type));
        if (holdsFloats(type) || isLong) return refuseAddress(inst, operand, *type);
    }
    if (offset->kind == NUR_OPND_SYMBOL && !isBuiltinType(offset->typeId))
        return refuseSymbol(inst, "takes for an offset all of", offset->symbol);
    TZC_TRY(checkAlignment(inst));
    warnOfElementOffset(inst);
    warnOfQualifier(inst);
    warnOfUnmarkedPointer(inst);
    if (isAtomic(inst->opcode) || inst->opcode == NUR_OP_LOAD || inst->opcode == NUR_OP_STORE)
        warnOfAccessBehind(inst);
    const bool storesOne = inst->opcode == NUR_OP_STORE && fitsOneRegister(inst->dest->typeId);
    const NUR_Operand* value = isAtomic(inst->opcode) || storesOne ? inst->src[2] : nullptr;
    if (value) TZC_TRY(checkIsOneValue(inst, value));
    if (isAtomic(inst->opcode)) return checkAtomic(inst);
    if (inst->opcode == NUR_OP_STORE && inst->dest->modifier)
        return refuseModifier(inst, "result", inst->dest->modifier);
    if (!storesOne)
        return inst->opcode == NUR_OP_STORE ? checkFillsResult(inst, inst->src[2]) : TZC_OK;
    if (inst->dest->kind == NUR_OPND_SYMBOL && inst->dest->swizzle >> componentsOf(inst->dest))
        return refuseSymbol(inst, "writes a component behind the last one of", inst->dest->symbol);
    const NUR_BuiltinTypeInfo *stored = valueTypeOf(inst->dest), *type = valueTypeOf(inst->src[2]);
    // The code stores as many bytes as the value has.
    if (stored && type &&
        (!areAlike(*stored, *type) || !fitsShape(*stored, *type) ||
         builtinType(stored->componentTypeId).byteSize !=
             builtinType(type->componentTypeId).byteSize))
        return refuseTypes(inst, *stored, *type);
    if (type) warnOfShortVector(inst, inst->src[2], *type);
    if (stored && type) warnOfLoneNumber(inst, inst->src[2], *stored, *type);
    if (stored && type) warnOfLongVector(inst, inst->src[2], *stored, *type);
    return checkComponents(inst, inst->src[2], inst->dest->swizzle);
}
