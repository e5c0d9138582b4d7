// Whether code uses the address of a block as one, and where in the block it reads or writes; the
// same of atomic counters and of a kernel's constant memory. The first source of an access is the
// address. The second one is either the place in the block or a value:
//
//     LOAD    t1, B, 16     16 is the place, in bytes; also for LOAD_L and STORE
//     STORE1  t1, B, t2     t2 is the value; also for STORE_L and the atomics
//
// Whether the block is declared rightly is checked in blocks.cpp.
#include <bit>

#include "legacy/link/handed_over/checks.h"
#include "legacy/link/handed_over/flow.h"

namespace tzc::tree {

namespace {

// ---------------------------------------------------------------- the address

// An array of uniform blocks has one uniform with all addresses. Each storage block has one of its
// own, beside that of the next; the driver puts the size of the block behind the address.
void warnOfAddress(HandedOver& handed, const Inst& inst, const ztUNIFORM* uniform,
                   const ztSTORAGE_BLOCK* storage) {
    const Source source = sl::sourceOf(inst, 0);
    const bool isOfArray =
        storage && (storage->description.prevBlock != -1 || storage->description.nextBlock != -1);
    const uint32_t count = sl::registerCountOf(uniform);
    if (!source.isIndexed() && source.offset() >= count && !isOfArray)
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader takes its address from register %u of '%s', which has "
                      "%u: %s",
                      nameOf(inst), sl::stageName(handed.shader), source.offset(), uniform->name,
                      count,
                      takesOffset(inst) ? "the second source is the place in the block"
                                        : "the place in the block must be added to the address");
    else if (storage && sl::componentAt(source.swizzle, 0) == 1)
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader takes the size of '%s', in component y, for its address",
                      nameOf(inst), sl::stageName(handed.shader), uniform->name);
}

// Code with an index may want the address of any block in the array.
void warnOfMissingAddresses(HandedOver& handed, const Inst& inst, const ztUNIFORM* uniform) {
    if (!sl::sourceOf(inst, 0).isIndexed()) return;
    const Members<ztUNIFORM_BLOCK> blocks = uniformBlocksOf(handed.shader);
    uint32_t count = 0;
    for (const ztUNIFORM_BLOCK* block = blocks.at(uniform->blockIndex); block;
         block = blocks.at(block->description.nextBlock))
        ++count;
    if (count > sl::registerCountOf(uniform))
        TZC_WARN_ONCE(
            handed, Doubt::kAccess,
            "%s in the %s shader chooses among %u blocks, and the addressCount of '%s' is "
            "%u",
            nameOf(inst), sl::stageName(handed.shader), count, uniform->name,
            sl::registerCountOf(uniform));
}

// The front end may have swapped the address and the value. Only component x is the address: the
// block's size, in y, may well be stored.
void warnOfStoredAddress(HandedOver& handed, const Inst& inst, const ztUNIFORM* uniform) {
    const bool isValue = takesAddress(inst) && !takesOffset(inst);
    if (isValue && !sl::componentAt(inst.source[1].swizzle, 0))
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader takes the address of '%s' for the value, which is the "
                      "second source",
                      nameOf(inst), sl::stageName(handed.shader), uniform->name);
}

// An address has one component, and what a block tells of itself two.
void warnOfMovedAddress(HandedOver& handed, const Inst& inst, const ztUNIFORM* uniform) {
    if (inst.opcode == ztSL_MOV && inst.target.enable & (ztSL_ENABLE_Z | ztSL_ENABLE_W) &&
        sl::isFloat(inst.target.format))
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "MOV in the %s shader takes the address of '%s' for a vector, which a LOAD "
                      "reads from there",
                      sl::stageName(handed.shader), uniform->name);
}

// No buffer lies at a small address, and 0 asks whether there is one. Component y may have the size
// of the block.
void warnOfAddressAsValue(HandedOver& handed, const Inst& inst, uint32_t which,
                          const ztUNIFORM* uniform) {
    const Source other = sl::sourceOf(inst, !which);
    const bool isCompared = compares(inst) && inst.target.condition >= ztSL_COND_NE &&
                            inst.target.condition <= ztSL_COND_GE && other.isConstant() &&
                            other.bits() && other.bits() < 0x1000;
    const uint32_t read = sl::componentsRead(inst.source[which].swizzle, sl::positionsRead(inst));
    if ((inst.opcode == ztSL_I2F || isCompared) && read == ztSL_ENABLE_X &&
        handed.shader->type != ztSHADER_TYPE_CL)
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader takes the address of '%s' for a value, which a LOAD "
                      "reads from there",
                      nameOf(inst), sl::stageName(handed.shader), uniform->name);
}

// One member may be read-only beside others, and which one is written is not always known.
void warnOfReadOnly(HandedOver& handed, const Inst& store, const ztSTORAGE_BLOCK* block) {
    bool isReadOnly = block->description.firstMember != -1;
    for (const ztVARIABLE* member :
         Siblings(variablesOf(handed.shader), block->description.firstMember))
        isReadOnly &= (member->variableQualifiers & ztQUALIFIER_READ_ONLY) != 0;
    if (isReadOnly)
        TZC_WARN_ONCE(handed, Doubt::kQualifier,
                      "%s in the %s shader writes to '%s', whose members are ztQUALIFIER_READ_ONLY",
                      nameOf(store), sl::stageName(handed.shader), block->name);
}

// LOAD_L and STORE_L reach only the memory that a work group shares.
ztSTATUS checkLocalAccess(const ztSHADER* shader, const Inst& inst, const ztUNIFORM* uniform) {
    bool isElsewhere = uniform->category == ztUNIFORM_BLOCK_ADDRESS;
    if (sl::standsForStorageBlock(uniform)) {
        const ztSTORAGE_BLOCK* block = storageBlocksOf(shader).at(uniform->blockIndex);
        isElsewhere = block && !isShared(block);
    }
    if (!isElsewhere) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader takes the address of '%s', which does not lie in "
                      "the memory of the work group",
                      nameOf(inst), sl::stageName(shader), uniform->name);
}

// ---------------------------------------------------------------- the place in the block

// The bytes from the first component of an access to the last.
struct Stretch {
    int64_t start, end;
};

// One that begins within a vector and goes on behind it. In most layouts only a load across a
// boundary of 16 bytes can, so the members are seldom looked at.
void warnOfAccessAcross(HandedOver& handed, const Inst& inst, const ztUNIFORM_BLOCK* block,
                        Stretch bytes) {
    if (bytes.start / 16 == (bytes.end - 1) / 16 || inst.target.format > ztSL_UINT) return;
    for (const ztUNIFORM* member :
         Siblings(uniformsOf(handed.shader), block->description.firstMember)) {
        const int64_t memberEnd = endOfVector(member);
        if (member->offset >= bytes.start || bytes.start >= memberEnd || memberEnd >= bytes.end)
            continue;
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader begins at byte %u, within %s'%s', and goes on behind it",
                      nameOf(inst), sl::stageName(handed.shader),
                      static_cast<uint32_t>(bytes.start),
                      sl::registerCountOf(member) > 1 ? "the first vector of " : "", member->name);
        return;
    }
}

// One to where no member lies, as whoever forgets that an element of a std140 array has 16 bytes.
// Code may well read a whole row of 16 bytes, whatever it holds.
void warnOfAccessBetween(HandedOver& handed, const Inst& inst, const ztUNIFORM_BLOCK* block,
                         int64_t start) {
    if (start % 16 != 0 && inst.target.format <= ztSL_UINT &&
        liesBetweenMembers(handed.shader, block, start))
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader begins at byte %u of '%s', where no member lies",
                      nameOf(inst), sl::stageName(handed.shader), static_cast<uint32_t>(start),
                      block->name);
}

// Whether nothing lies behind its byteSize.
bool hasEnd(const ztUNIFORM_BLOCK* block) {
    return block->byteSize;
}
bool hasEnd(const ztSTORAGE_BLOCK* block) {
    return block->byteSize && !(block->blockFlags & ztBLOCK_FLAG_UNSIZED);
}

// Code that never runs may reach there, so that is no error.
template <class Block>
void warnOfPlace(HandedOver& handed, const Inst& inst, const Block* block) {
    const Source offset = sl::sourceOf(inst, 1);
    if (!takesOffset(inst) || !offset.isConstant() || sl::isFloat(offset.format) ||
        !inst.target.enable || !block)
        return;
    const bool isWord = inst.target.format <= ztSL_UINT;
    const uint32_t enable = inst.target.enable;
    const uint32_t components = std::bit_width(enable) - std::countr_zero(enable);
    const int64_t start = static_cast<int32_t>(offset.bits());
    const Stretch bytes = {start, start + (isWord ? 4 * components : components)};
    const bool isBehind = hasEnd(block) && bytes.end > block->byteSize;
    if ((isBehind || start < 0) && mayBeSkipped(handed.shader, inst)) return;
    if (isBehind)
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader reaches to byte %u of '%s', which has %u", nameOf(inst),
                      sl::stageName(handed.shader), static_cast<uint32_t>(bytes.end), block->name,
                      block->byteSize);
    else if (start < 0 || (isWord && start % 4 != 0))
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader goes to '%s' at byte %d, where no component begins",
                      nameOf(inst), sl::stageName(handed.shader), block->name,
                      static_cast<int32_t>(start));
    else if constexpr (std::is_same_v<Block, ztUNIFORM_BLOCK>) {
        warnOfAccessAcross(handed, inst, block, bytes);
        warnOfAccessBetween(handed, inst, block, start);
    }
}

// ---------------------------------------------------------------- each kind of memory

// The block of shared variables, if the source is its address.
const ztSTORAGE_BLOCK* sharedBlockIn(const ztSHADER* shader, const Source& source) {
    const ztUNIFORM* address =
        source.isUniform() ? sl::uniformByNumber(shader, source.number()) : nullptr;
    if (!address || !sl::standsForStorageBlock(address)) return nullptr;
    const ztSTORAGE_BLOCK* block = storageBlocksOf(shader).at(address->blockIndex);
    return block && isShared(block) ? block : nullptr;
}

// Whoever computes with the address may store through the sum.
bool mayStoreAt(const Inst& inst, uint32_t addressSource) {
    return addressSource || !takesAddress(inst) || sl::hasFlag(inst, sl::kWritesMemory);
}

void noteShared(HandedOver& handed, const Inst& inst, uint32_t which) {
    const ztSTORAGE_BLOCK* block = sharedBlockIn(handed.shader, sl::sourceOf(inst, which));
    if (!block) return;
    if (mayStoreAt(inst, which))
        handed.isSharedWritten = true;
    else
        handed.sharedRead = block;
}

// Whether some way through the code comes to what may store in shared variables, without a LOAD of
// a number from there before: a vector may be loaded to change one of its components.
ztSTATUS findFirstStore(const ztSHADER* shader, bool& isThere) {
    const std::span<const Inst> code = codeOf(shader);
    sl::Scratch<bool> isEntered;  // by such a way
    TZC_TRY(isEntered.grow(code.size() + 1));
    for (const ztFUNCTION* function : routinesOf(shader))
        isEntered[function->codeStart] = isEntered[sl::codeEndOf(function)] = true;
    bool isOnWay = true;
    for (uint32_t i = 0; i < code.size() && !isThere; ++i) {
        const Inst& inst = code[i];
        isOnWay |= isEntered[i];
        if (!isOnWay) continue;
        // A LOAD in front of an atomic operation may only name the place for it.
        isThere = sl::hasFlag(inst, sl::kAtomic);
        for (const uint32_t which : {0u, 1u}) {
            if (!sharedBlockIn(shader, sl::sourceOf(inst, which))) continue;
            isThere |= mayStoreAt(inst, which);
            isOnWay &= !std::has_single_bit(inst.target.enable);
        }
        if (sl::isJump(inst)) isOnWay = followJump(inst, isEntered, i);
    }
    return ztSTATUS_OK;
}

void warnOfStorageBlock(HandedOver& handed, const Inst& inst, const ztUNIFORM* address) {
    if (!takesAddress(inst)) return;
    const ztSTORAGE_BLOCK* block = storageBlocksOf(handed.shader).at(address->blockIndex);
    warnOfAddress(handed, inst, address, block);
    if (!block) return;
    warnOfPlace(handed, inst, block);
    if (sl::hasFlag(inst, sl::kWritesMemory)) warnOfReadOnly(handed, inst, block);
}

ztSTATUS checkUniformBlock(HandedOver& handed, const Inst& inst, const ztUNIFORM* address) {
    const ztSHADER* shader = handed.shader;
    if (sl::hasFlag(inst, sl::kWritesMemory))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader writes to the uniform block '%s'", nameOf(inst),
                          sl::stageName(shader), address->name);
    if (!takesAddress(inst)) return ztSTATUS_OK;
    warnOfPlace(handed, inst, uniformBlocksOf(shader).at(address->blockIndex));
    warnOfAddress(handed, inst, address, nullptr);
    warnOfMissingAddresses(handed, inst, address);
    return ztSTATUS_OK;
}

ztSTATUS checkConstantMemory(const ztSHADER* shader, const Inst& inst, const ztUNIFORM* address) {
    if (!sl::hasFlag(inst, sl::kWritesMemory)) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader writes to its constant memory, at '%s'", nameOf(inst),
                      sl::stageName(shader), address->name);
}

}  // namespace

// What a kernel takes to be constant lies in memory that the driver fills, and the variables of
// each work item in another. The shader says how large they are.
void warnOfOwnMemory(HandedOver& handed, const Inst& access, const ztUNIFORM* address) {
    const ztSHADER* shader = handed.shader;
    const bool isConstant = sl::kindOf(address) == ztUNIFORM_KIND_CONSTANT_ADDRESS;
    if (!isConstant && sl::kindOf(address) != ztUNIFORM_KIND_PRIVATE_ADDRESS) return;
    const uint32_t size = isConstant ? shader->constantMemorySize : shader->privateMemorySize;
    const Source offset = sl::sourceOf(access, 1);
    const uint32_t start = takesOffset(access) && offset.isConstant() ? offset.bits() : 0;
    if (start < size) return;
    TZC_WARN_ONCE(handed, Doubt::kAccess,
                  "%s in the %s shader goes to byte %u of its %s memory, which has %u: "
                  "ztSHADER_Set%sMemorySize says how many",
                  nameOf(access), sl::stageName(shader), start, isConstant ? "constant" : "private",
                  size, isConstant ? "Constant" : "Private");
}

// The address of a buffer is known to the driver alone, and no buffer lies at 0. But the memory of
// a work group does, and a kernel may test for a null pointer.
void warnOfConstantAddress(HandedOver& handed, const Inst& inst) {
    const bool isShared = inst.opcode == ztSL_LOAD_L || inst.opcode == ztSL_STORE_L;
    if (takesAddress(inst) && !isShared && !sl::sourceOf(inst, 0).longBits() &&
        handed.shader->type != ztSHADER_TYPE_CL)
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the %s shader takes 0 for its address: the uniform at the "
                      "uniformIndex of a block has one",
                      nameOf(inst), sl::stageName(handed.shader));
}

ztSTATUS checkShared(const HandedOver& handed) {
    if (!handed.sharedRead) return ztSTATUS_OK;
    bool isWritten = false;
    if (handed.isSharedWritten) TZC_TRY(findFirstStore(handed.shader, isWritten));
    if (!isWritten)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the %s shader reads the shared variables of '%s', to which nothing writes before",
                 sl::stageName(handed.shader), handed.sharedRead->name);
    return ztSTATUS_OK;
}

// What only orders the accesses of others has no source.
bool mayStore(const ztSHADER* shader, const Inst& inst) {
    if (inst.opcode != ztSL_CALL)
        return sl::hasFlag(inst, sl::kWritesMemory) && inst.source[0].kind != ztSL_KIND_NONE;
    const ztFUNCTION* callee = calleeOf(shader, inst);
    return !callee || !callee->codeLength;
}

// Of one that has outputs, warnOfComputedOutput() tells. A kernel may only try its compiler.
void warnOfNoStore(const HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    if (handed.mayStore || shader->type != ztSHADER_TYPE_COMPUTE || shader->outputCount) return;
    const auto computes = [](const Inst& inst) { return sl::roleOf(inst) == sl::Role::Written; };
    if (std::ranges::any_of(codeOf(shader), computes))
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the %s shader stores nothing: STORE and its like, atomic operations and "
                 "IMAGE_WR do",
                 sl::stageName(shader));
}

// Of two that have a word of a buffer in common.
void warnOfTwinCounter(const ztSHADER* shader) {
    const auto endOf = [](const ztUNIFORM* counter) {
        return counter->offset + 4 * std::max(counter->arrayLength, 1);
    };
    const auto isCounter = [](const ztUNIFORM* uniform) {
        return sl::typeInfoOf(uniform).category == ztCATEGORY_ATOMIC && uniform->counterBuffer >= 0;
    };
    for (const ztUNIFORM* counter : uniformsOf(shader)) {
        if (!isCounter(counter)) continue;
        const ztUNIFORM* twin = uniformsOf(shader).find([&](const ztUNIFORM* other) {
            return other->index > counter->index && isCounter(other) &&
                   other->counterBuffer == counter->counterBuffer &&
                   other->offset < endOf(counter) && counter->offset < endOf(other);
        });
        if (!twin) continue;
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the atomic counters '%s' and '%s' of the %s shader share the word at offset %d",
                 counter->name, twin->name, sl::stageName(shader),
                 std::max(counter->offset, twin->offset));
        return;
    }
}

ztSTATUS checkCounter(HandedOver& handed, const ztUNIFORM* counter) {
    const ztSHADER* shader = handed.shader;
    if (sl::typeInfoOf(counter).category != ztCATEGORY_ATOMIC) {
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "the atomic counter '%s' of the %s shader is of type %s, and not "
                      "ztTYPE_ATOMIC_UINT, so its offset does not count",
                      counter->name, sl::stageName(shader), sl::typeInfoOf(counter).name);
        return ztSTATUS_OK;
    }
    const ztUNIFORM* buffer = uniformsOf(shader).at(counter->counterBuffer);
    if (!buffer) return ztSTATUS_OK;  // whoever loads the counter refuses it
    if (!isOfNumbers(buffer))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the counterBuffer of '%s' in the %s shader is '%s' of type %s, and not "
                          "the uniform with the address of the buffer",
                          counter->name, sl::stageName(shader), buffer->name,
                          sl::typeInfoOf(buffer).name);
    if (counter->offset < 0 || counter->offset % 4 != 0)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the atomic counter '%s' of the %s shader has the offset %d, where no "
                          "word of its buffer begins",
                          counter->name, sl::stageName(shader), counter->offset);
    if (!(counter->flags & ztUNIFORM_FLAG_ATOMIC_COUNTER))
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "the atomic counter '%s' of the %s shader has no "
                      "ztUNIFORM_FLAG_ATOMIC_COUNTER, and may take a register of its own",
                      counter->name, sl::stageName(shader));
    return ztSTATUS_OK;
}

ztSTATUS checkAccess(HandedOver& handed, const Inst& inst, uint32_t which,
                     const ztUNIFORM* uniform) {
    const bool isOfBlock = uniform->category == ztUNIFORM_BLOCK_ADDRESS;
    if (isOfBlock) noteShared(handed, inst, which);
    if (isOfBlock) warnOfAddressAsValue(handed, inst, which, uniform);
    if (which) {
        if (isOfBlock) warnOfStoredAddress(handed, inst, uniform);
        return ztSTATUS_OK;
    }
    if (sl::typeInfoOf(uniform).category == ztCATEGORY_ATOMIC && takesAddress(inst) &&
        !sl::hasFlag(inst, sl::kAtomic))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader takes the atomic counter '%s' for an address, as "
                          "only ATOMADD and its like do",
                          nameOf(inst), sl::stageName(handed.shader), uniform->name);
    if (isOfBlock) warnOfMovedAddress(handed, inst, uniform);
    if (isOfBlock && sl::standsForStorageBlock(uniform))
        warnOfStorageBlock(handed, inst, uniform);
    else if (isOfBlock)
        TZC_TRY(checkUniformBlock(handed, inst, uniform));
    if (takesAddress(inst)) warnOfOwnMemory(handed, inst, uniform);
    if (sl::kindOf(uniform) == ztUNIFORM_KIND_CONSTANT_ADDRESS && takesAddress(inst))
        return checkConstantMemory(handed.shader, inst, uniform);
    const bool isLocal = inst.opcode == ztSL_LOAD_L || inst.opcode == ztSL_STORE_L;
    return isLocal ? checkLocalAccess(handed.shader, inst, uniform) : ztSTATUS_OK;
}

}  // namespace tzc::tree
