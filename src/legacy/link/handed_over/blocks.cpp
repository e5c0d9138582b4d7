// Whether the uniform and storage blocks that the application sees list their members rightly. The
// link finds the members by these lists alone:
//
//     block.firstMember -> member -> nextSibling -> ... -> the last one
//
// All of them name the block, lie beside each other and end within its byteSize. What code reads
// and writes in a block is checked in accesses.cpp.
#include <bit>

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

namespace {

// ---- The records of members say the same in different fields.

int32_t placeOf(const ztUNIFORM* member) {
    return member->offset;
}
int32_t placeOf(const ztVARIABLE* member) {
    return member->memoryOffset;
}
int32_t strideOf(const ztUNIFORM* member) {
    return member->elementStride;
}
int32_t strideOf(const ztVARIABLE* member) {
    return member->arrayStride;
}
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

// ---- What it is.

template <class Member>
bool isOfWords(const Member* member) {
    return sl::hasTypeId(member) && ztTYPE_GetFormat(member->type) <= ztSL_UINT;
}

// ---- Where a member lies.

template <class Member>
bool isUnsized(const Member* member) {
    return member->arrayDimCount > 0 && member->arrayLength == -1;
}
template <class Member>
int64_t endOfFirstVector(const Member* member) {
    if (!isOfWords(member) || placeOf(member) < 0) return -1;
    return placeOf(member) + int64_t{4} * sl::typeInfoOf(member).components;
}
// How many words each of its vectors has in memory: of a matrix, what both a column and a row have
// at least, as it may lie there in either.
uint32_t wordsOfVector(const ztSHADER_TYPE_INFO& type) {
    return type.rows > 1 ? std::min(type.rows, type.components) : type.components;
}
// A matrix goes on at least that far.
int64_t endOfFirstElement(const ztUNIFORM* member) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
    const int64_t end = endOfFirstVector(member);
    if (end < 0 || type.rows <= 1) return end;
    const int64_t words = wordsOfVector(type);
    return member->offset + (words - 1) * std::max<int64_t>(member->vectorStride, 0) + 4 * words;
}
int64_t endOfFirstElement(const ztVARIABLE* member) {
    return endOfFirstVector(member);
}
template <class Member>
int64_t endOf(const Member* member) {
    if (isUnsized(member)) return placeOf(member);
    const int64_t before = std::max(member->arrayLength - 1, 0);
    return endOfFirstElement(member) + before * std::max(strideOf(member), 0);
}
// A structure may have no place of its own: its values have theirs.
template <class Member>
bool overlap(const Member* one, const Member* other) {
    const Member* first = placeOf(one) <= placeOf(other) ? one : other;
    if (!sl::hasTypeId(first) && placeOf(first) == -1) return false;
    return placeOf(one) == placeOf(other) || std::max(placeOf(one), placeOf(other)) < endOf(first);
}

template <class Member>
bool hasElements(const Member* member) {
    return isUnsized(member) || member->arrayLength > 1;
}

// Vectors of three and four words lie at multiples of 16 bytes, and in std140 each element and each
// vector of a matrix does.
bool fitsLayout(const ztUNIFORM_BLOCK* block, const ztUNIFORM* member) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
    const bool isStd140 = block->storageKind & ztBLOCK_LAYOUT_STD140;
    if (!isStd140 && !(block->storageKind & ztBLOCK_LAYOUT_STD430)) return true;
    const bool isOfSeveral = type.rows > 1 || hasElements(member);
    const uint32_t alignment =
        isStd140 && isOfSeveral ? 16 : 4 * std::bit_ceil(wordsOfVector(type));
    return member->offset % alignment == 0 &&
           (type.rows <= 1 || member->vectorStride % alignment == 0) &&
           (!hasElements(member) || member->elementStride % alignment == 0);
}

// A structure has its place from its members.
const char* faultOfPlace(const ztUNIFORM_BLOCK* block, const ztUNIFORM* member) {
    if (!sl::hasTypeId(member)) return nullptr;
    if (member->offset < 0) return "has a member without an offset";
    if (hasElements(member) && member->elementStride <= 0) return "has an array without a stride";
    if (!isOfWords(member)) return nullptr;
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
    const int32_t words = wordsOfVector(type);
    if (type.rows > 1 && member->vectorStride < 4 * words)
        return "has a matrix whose vectors overlap";
    return fitsLayout(block, member) ? nullptr : "has a member that its layout places elsewhere";
}
// A stored shader has lost all this.
const char* faultOfPlace(const ztSTORAGE_BLOCK*, const ztVARIABLE*) {
    return nullptr;
}

// ---- The list.

template <class Block, class Member>
const char* faultOfMember(const Block* block, const Member* member, const Member* previous) {
    if (!isOfBlock(member))
        return "has a member of another category than ztUNIFORM_BLOCK_MEMBER or "
               "ztVARIABLE_BLOCK_MEMBER";
    if (blockOf(member) != block->index)
        return "has a member with another blockIndex or ownerBlock";
    if (member->parent != -1) return "has a member whose parent is not -1";
    if (sl::hasTypeId(member) && !isOfNumbers(member)) return "has a member that is no number";
    if (previous && overlap(previous, member)) return "has members that overlap";
    if (isUnsized(member)) {
        if (strideOf(member) <= 0) return "ends in an array without a stride";
        if (!(block->blockFlags & ztBLOCK_FLAG_UNSIZED))
            return "ends in an array without a length, and has no ztBLOCK_FLAG_UNSIZED";
    }
    if (hasElements(member) && strideOf(member) > 0 &&
        placeOf(member) + strideOf(member) < endOfFirstVector(member))
        return "has an array whose elements overlap";
    return faultOfPlace(block, member);
}

template <class Block, class Member>
const char* faultOf(const Block* block, Members<Member> members) {
    if (!block->byteSize && !(block->blockFlags & ztBLOCK_FLAG_UNSIZED)) return "has no byteSize";
    const Member* first = members.at(block->description.firstMember);
    if (!first) return "names no firstMember";
    if (first->prevSibling != -1) return "names a firstMember that has another before it";
    const Member* previous = nullptr;
    int64_t end = 0;
    for (const Member* member : Siblings(members, block->description.firstMember)) {
        if (const char* fault = faultOfMember(block, member, previous)) return fault;
        end = std::max(end, endOf(member));
        previous = member;
    }
    if (end > block->byteSize) return "has members behind its byteSize";
    if (block->blockFlags & ztBLOCK_FLAG_UNSIZED && !isUnsized(previous))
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

// The code reaches all elements of an array of blocks through the first one, which the chain shows.
bool isLostElement(const ztUNIFORM_BLOCK* block) {
    return block->auxHalf > 0 && block->description.prevBlock == -1;
}
bool isLostElement(const ztSTORAGE_BLOCK*) {
    return false;
}

template <class Block, class Member>
void warnOfBlocksOfKind(HandedOver& handed, const char* kind, Members<Block> blocks,
                        Members<Member> members) {
    for (const Block* block : blocks) {
        // In an array of blocks the first one stands for all.
        if (block->description.prevBlock != -1) continue;
        // Of two with one name a link refuses those that are both shared, or both not.
        const Block* twin = blocks.find([&](const Block* other) {
            return (other->blockFlags ^ block->blockFlags) & ztBLOCK_FLAG_SHARED_VARIABLES &&
                   other->description.prevBlock == -1 && sl::haveOneName(other, block);
        });
        const char* fault = twin ? "has the name of another one"
                            : isLostElement(block)
                                ? "is an element of an array, not the first, and names no prevBlock"
                            : needsNoList(handed.shader, block) ? nullptr
                                                                : faultOf(block, members);
        if (fault)
            TZC_WARN_ONCE(handed, Doubt::kBlockMembers, "the %s block '%s' of the %s shader %s",
                          kind, block->name, sl::stageName(handed.shader), fault);
    }
}

// The compiler's own storage block may be of any use, but only shared variables have the flag.
void warnOfUnmarkedVariables(const ztSHADER* shader) {
    if (!(shader->flags & ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY) ||
        shader->type != ztSHADER_TYPE_COMPUTE || storageBlocksOf(shader).find(isShared))
        return;
    const ztSTORAGE_BLOCK* block = storageBlocksOf(shader).find([](const ztSTORAGE_BLOCK* block) {
        return *block->name == '#' && block->description.firstMember == -1 && block->byteSize;
    });
    if (block)
        TZC_WARN(
            "no storage block of the compute shader has ztBLOCK_FLAG_SHARED_VARIABLES, so all "
            "work groups share the memory of '%s'",
            block->name);
}

}  // namespace

int64_t endOfVector(const ztUNIFORM* member) {
    return endOfFirstVector(member);
}

void warnOfBlocks(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    warnOfBlocksOfKind(handed, "uniform", uniformBlocksOf(shader), uniformsOf(shader));
    warnOfBlocksOfKind(handed, "storage", storageBlocksOf(shader), variablesOf(shader));
    warnOfUnmarkedVariables(shader);
}

}  // namespace tzc::tree
