// Whether the uniform and storage blocks that the application sees list their members rightly. The
// link finds the members by these lists alone:
//
//     block.firstMember -> member -> nextSibling -> ... -> the last one
//
// All of them name the block. Where they lie in it is checked in places.cpp, and what code reads
// and writes there in accesses.cpp.
#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

namespace {

// ---------------------------------------------------------------- the members

int32_t blockOf(const ztUNIFORM* member) {
    return member->blockIndex;
}
int32_t blockOf(const ztVARIABLE* member) {
    return member->ownerBlock;
}
// What has no type id is a structure.
bool isOfBlock(const ztUNIFORM* member) {
    return member->category == ztUNIFORM_BLOCK_MEMBER || !sl::hasTypeId(member);
}
bool isOfBlock(const ztVARIABLE* member) {
    return member->category == ztVARIABLE_BLOCK_MEMBER || !sl::hasTypeId(member);
}

template <class Block, class Member>
const char* faultOfMember(const Block* block, const Member* member) {
    if (!isOfBlock(member))
        return "has a member of another category than ztUNIFORM_BLOCK_MEMBER or "
               "ztVARIABLE_BLOCK_MEMBER";
    if (blockOf(member) != block->index)
        return "has a member with another blockIndex or ownerBlock";
    if (member->parent != -1) return "has a member whose parent is not -1";
    if (sl::hasTypeId(member) && !isOfNumbers(member)) return "has a member that is no number";
    if (member->arrayDimCount > 0 && !member->arrayLength)
        return "has an array of length 0, and one without a length has -1";
    if (hasOpenLength(member) && !(block->blockFlags & ztBLOCK_FLAG_UNSIZED))
        return "ends in an array without a length, and has no ztBLOCK_FLAG_UNSIZED";
    return nullptr;
}

// Whoever asks for one of two by its name gets the first. Long blocks are not searched to the end.
template <class Member>
bool hasOlderTwin(Members<Member> members, const Member* member) {
    uint32_t left = 32;
    const Member* other = members.at(member->prevSibling);
    while (other && left && !sl::haveOneName(other, member)) {
        other = members.at(other->prevSibling);
        --left;
    }
    return other && left;
}

// Names are as in "Data.values". Two blocks may have members that only differ in the first part.
template <class Block, class Member>
bool hasNameOfOther(Members<Block> blocks, const Block* block, const Member* member) {
    const std::string_view name = sl::nameOf(member);
    const size_t dot = name.find('.');
    if (dot == std::string_view::npos) return false;
    const std::string_view owner(name.data(), dot);
    return !sl::nameOf(block).starts_with(owner) &&
           blocks.find([&](const Block* other) { return sl::nameOf(other) == owner; });
}

template <class Block, class Member>
const char* faultOfList(Members<Block> blocks, const Block* block, Members<Member> members) {
    const bool hasSize = block->byteSize || block->blockFlags & ztBLOCK_FLAG_UNSIZED;
    const Member* first = members.at(block->description.firstMember);
    if (!first) return hasSize ? "names no firstMember" : "has no byteSize";
    if (first->prevSibling != -1) return "names a firstMember that has another before it";
    const Member* last = nullptr;
    for (const Member* member : Siblings(members, block->description.firstMember)) {
        if (const char* fault = faultOfMember(block, member)) return fault;
        if (hasOlderTwin(members, member)) return "has two members of one name";
        if (hasNameOfOther(blocks, block, member))
            return "has a member with the name of another block";
        last = member;
    }
    if (!hasSize) return "has no byteSize";
    if (block->blockFlags & ztBLOCK_FLAG_UNSIZED && !hasOpenLength(last))
        return "has ztBLOCK_FLAG_UNSIZED, and no array without a length at its end";
    const Member* lost = members.find([&](const Member* member) {
        return sl::hasTypeId(member) && isOfBlock(member) && blockOf(member) == block->index &&
               member->parent == -1 && member->prevSibling == -1 && member != first;
    });
    return lost ? "has a member without a prevSibling, which is not its firstMember" : nullptr;
}

// A compiler makes blocks with a '#' for itself.
bool needsNoList(const ztSHADER*, const ztUNIFORM_BLOCK* block) {
    return *block->name == '#';
}
bool needsNoList(const ztSHADER* shader, const ztSTORAGE_BLOCK* block) {
    const bool hasList = block->description.firstMember != -1;
    // A link refuses shared variables without a size when code reads them.
    if (isShared(block) && !block->byteSize) return true;
    if (isShared(block) && hasList) return false;  // what is listed needs its room
    if (*block->name == '#') return true;
    // The application may see nothing of the block.
    return !hasList && !variablesOf(shader).find([&](const ztVARIABLE* variable) {
        return variable->category == ztVARIABLE_BLOCK_MEMBER &&
               variable->ownerBlock == block->index;
    });
}

template <class Block, class Member>
const char* faultOfMembers(const ztSHADER* shader, Members<Block> blocks, const Block* block,
                           Members<Member> members) {
    if (needsNoList(shader, block)) return nullptr;
    const char* fault = faultOfList(blocks, block, members);
    return fault ? fault : faultOfPlaces(shader, block);
}

// ---------------------------------------------------------------- the blocks

// The code reaches all elements of an array of blocks through the first one, which the chain shows.
bool isLostElement(const ztUNIFORM_BLOCK* block) {
    const int32_t element = block->auxHalf;  // or -1
    return element > 0 && block->description.prevBlock == -1;
}
bool isLostElement(const ztSTORAGE_BLOCK*) {
    return false;
}

// The uniform of the first block has the addresses of all. One that has no more than its own shows
// that no array is meant.
bool sharesAddress(const ztSHADER* shader, const ztUNIFORM_BLOCK* block) {
    const ztUNIFORM* address = sl::uniformByNumber(shader, block->uniformIndex);
    return block->auxHalf < 0 && block->description.prevBlock != -1 && address &&
           sl::registerCountOf(address) == 1;
}
bool sharesAddress(const ztSHADER*, const ztSTORAGE_BLOCK*) {
    return false;
}

// In an array of blocks the first one stands for all, if they are alike.
template <class Block>
const char* faultOfChain(const ztSHADER* shader, Members<Block> blocks, const Block* block) {
    if (isLostElement(block))
        return "is an element of an array, not the first, and names no prevBlock";
    if (sharesAddress(shader, block))
        return "names a prevBlock, whose address it shares, and no element of an array";
    const Block* previous = blocks.at(block->description.prevBlock);
    if (previous && block->byteSize && previous->byteSize != block->byteSize)
        return "has another byteSize than the block before it in its array";
    return nullptr;
}

// Of two with one name a link through NUR refuses those that are both shared, or both not.
template <class Block>
bool hasTwin(Members<Block> blocks, const Block* block) {
    return blocks.find([&](const Block* other) {
        const bool isTaken = other != block && (linkLevel() == ztNURCG_LEGACY ||
                                                (other->blockFlags ^ block->blockFlags) &
                                                    ztBLOCK_FLAG_SHARED_VARIABLES);
        return isTaken && other->description.prevBlock == -1 && sl::haveOneName(other, block);
    });
}

template <class Block, class Member>
void warnOfBlocksOfKind(HandedOver& handed, const char* kind, Members<Block> blocks,
                        Members<Member> members) {
    for (const Block* block : blocks) {
        const char* fault = faultOfChain(handed.shader, blocks, block);
        if (!fault && block->description.prevBlock == -1)
            fault = hasTwin(blocks, block) ? "has the name of another one"
                                           : faultOfMembers(handed.shader, blocks, block, members);
        if (fault)
            TZC_WARN_ONCE(handed, Doubt::kBlockMembers, "the %s block '%s' of the %s shader %s",
                          kind, block->name, sl::stageName(handed.shader), fault);
    }
}

// Only shared variables have the flag. A block with a '#' is the front end's own, and of any use.
void warnOfUnmarkedVariables(const ztSHADER* shader) {
    if (!(shader->flags & ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY) ||
        shader->type != ztSHADER_TYPE_COMPUTE || storageBlocksOf(shader).find(isShared))
        return;
    const ztSTORAGE_BLOCK* block = storageBlocksOf(shader).find(
        [](const ztSTORAGE_BLOCK* block) { return *block->name == '#' && block->byteSize; });
    if (block)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "no storage block of the compute shader has ztBLOCK_FLAG_SHARED_VARIABLES, so all "
                 "work groups share the memory of '%s'",
                 block->name);
}

// Whoever sets its flags may have left out the kind, by which the link and the driver find it.
void warnOfLostKind(const ztSHADER* shader) {
    const ztSTORAGE_BLOCK* block = storageBlocksOf(shader).find([&](const ztSTORAGE_BLOCK* block) {
        const ztUNIFORM* address = sl::uniformByNumber(shader, block->uniformIndex);
        return address && !sl::standsForStorageBlock(address);
    });
    if (block)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the uniform with the address of the storage block '%s' in the %s shader has no "
                 "ztUNIFORM_KIND_STORAGE_BLOCK_ADDRESS in its flags",
                 block->name, sl::stageName(shader));
}

void warnOfSharedVariables(const ztSHADER* shader) {
    const ztSTORAGE_BLOCK* shared =
        isOfWorkGroup(shader) ? nullptr : storageBlocksOf(shader).find(isShared);
    if (shared)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the storage block '%s' of the %s shader has ztBLOCK_FLAG_SHARED_VARIABLES, and "
                 "only work groups share variables",
                 shared->name, sl::stageName(shader));
}

}  // namespace

void warnOfBlocks(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    warnOfBlocksOfKind(handed, "uniform", uniformBlocksOf(shader), uniformsOf(shader));
    warnOfBlocksOfKind(handed, "storage", storageBlocksOf(shader), variablesOf(shader));
    warnOfUnmarkedVariables(shader);
    warnOfSharedVariables(shader);
    warnOfLostKind(shader);
}

}  // namespace tzc::tree
