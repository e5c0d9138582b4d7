// Whether the uniform and storage blocks that the application sees list their members rightly. The
// link finds the members by these lists alone:
//
//     block.firstMember -> member -> nextSibling -> ... -> the last one
//
// All of them name the block, lie beside each other and end within its byteSize. What code reads
// and writes in a block is checked in accesses.cpp.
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
bool isOfBlock(const ztUNIFORM* member) {
    return member->category == ztUNIFORM_BLOCK_MEMBER || !sl::hasTypeId(member);
}
bool isOfBlock(const ztVARIABLE* member) {
    return member->category == ztVARIABLE_BLOCK_MEMBER || !sl::hasTypeId(member);
}

// ---- Where a member lies.

template <class Member>
bool isUnsized(const Member* member) {
    return member->arrayDimCount > 0 && member->arrayLength == -1;
}
template <class Member>
int64_t endOfFirstVector(const Member* member) {
    const bool isPlain = sl::hasTypeId(member) && placeOf(member) >= 0 &&
                         ztTYPE_GetFormat(member->type) <= ztSL_UINT;
    return isPlain ? placeOf(member) + int64_t{4} * sl::typeInfoOf(member).components : -1;
}
template <class Member>
int64_t endOf(const Member* member) {
    if (isUnsized(member)) return placeOf(member);
    const int64_t before = std::max(member->arrayLength - 1, 0);
    return endOfFirstVector(member) + before * std::max(strideOf(member), 0);
}
// A structure may have no place of its own: its values have theirs.
template <class Member>
bool overlap(const Member* one, const Member* other) {
    const Member* first = placeOf(one) <= placeOf(other) ? one : other;
    if (!sl::hasTypeId(first) && placeOf(first) == -1) return false;
    return placeOf(one) == placeOf(other) || std::max(placeOf(one), placeOf(other)) < endOf(first);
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
    if (previous && overlap(previous, member)) return "has members that overlap";
    if (isUnsized(member)) {
        if (strideOf(member) <= 0) return "ends in an array without a stride";
        if (!(block->blockFlags & ztBLOCK_FLAG_UNSIZED))
            return "ends in an array without a length, and has no ztBLOCK_FLAG_UNSIZED";
    }
    const bool hasElements = isUnsized(member) || member->arrayLength > 1;
    if (hasElements && strideOf(member) > 0 &&
        placeOf(member) + strideOf(member) < endOfFirstVector(member))
        return "has an array whose elements overlap";
    return nullptr;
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
    const Member* lost = members.find([&](const Member* member) {
        return sl::hasTypeId(member) && isOfBlock(member) && blockOf(member) == block->index &&
               member->parent == -1 && member->prevSibling == -1 && member != first;
    });
    return lost ? "has a member without a prevSibling, which is not its firstMember" : nullptr;
}

// What a compiler makes for itself, and a storage block of which the application sees nothing. A
// link refuses shared variables without a size when code reads them.
bool needsNoList(const ztSHADER*, const ztUNIFORM_BLOCK* block) {
    return *block->name == '#';
}
bool needsNoList(const ztSHADER* shader, const ztSTORAGE_BLOCK* block) {
    return *block->name == '#' || (isShared(block) && !block->byteSize) ||
           (block->description.firstMember == -1 &&
            !variablesOf(shader).find([&](const ztVARIABLE* variable) {
                return variable->category == ztVARIABLE_BLOCK_MEMBER &&
                       variable->ownerBlock == block->index;
            }));
}

template <class Block, class Member>
void warnOfBlocksOfKind(HandedOver& handed, const char* kind, Members<Block> blocks,
                        Members<Member> members) {
    for (const Block* block : blocks) {
        // In an array of blocks the first one stands for all.
        if (block->description.prevBlock != -1 || needsNoList(handed.shader, block)) continue;
        // Two that both are shared, or both are not, do not link.
        const Block* twin = blocks.find([&](const Block* other) {
            return (other->blockFlags ^ block->blockFlags) & ztBLOCK_FLAG_SHARED_VARIABLES &&
                   other->description.prevBlock == -1 && sl::haveOneName(other, block);
        });
        const char* fault = twin ? "has the name of another one" : faultOf(block, members);
        if (fault)
            TZC_WARN_ONCE(handed, Doubt::kBlockMembers, "the %s block '%s' of the %s shader %s",
                          kind, block->name, sl::stageName(handed.shader), fault);
    }
}

}  // namespace

int64_t endOfVector(const ztUNIFORM* member) {
    return endOfFirstVector(member);
}

void warnOfBlocks(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    warnOfBlocksOfKind(handed, "uniform", uniformBlocksOf(shader), uniformsOf(shader));
    warnOfBlocksOfKind(handed, "storage", storageBlocksOf(shader), variablesOf(shader));
}

}  // namespace tzc::tree
