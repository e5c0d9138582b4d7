// Whether the members of a uniform or storage block lie apart, fit its layout and end within its
// byteSize. Code goes by bytes alone: it is the application to which the driver tells these places.
//
//     std140          offset   elementStride   vectorStride   its end
//     vec4 a             0                                    16
//     mat2 b            16                          16        16 + 16 + 8
//     float c[3]        48          16                        48 + 2 * 16 + 4
//
// Whether a block lists its members at all is checked in blocks.cpp.
#include <bit>

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

namespace {

// The strides and the offset, which the two kinds of records have in different fields; -1 is none.
struct Place {
    int64_t offset;
    int64_t elementStride;
    int64_t vectorStride;
};
Place placeOf(const ztUNIFORM* member) {
    return {member->offset, member->elementStride, member->vectorStride};
}
Place placeOf(const ztVARIABLE* member) {
    return {member->memoryOffset, member->arrayStride, member->matrixStrideInBlock};
}

// ---- Where a value ends.

template <class Member>
bool hasElements(const Member* member) {
    return hasOpenLength(member) || member->arrayLength > 1;
}
template <class Member>
bool isOfWords(const Member* member) {
    return sl::hasTypeId(member) && ztTYPE_GetFormat(member->type) <= ztSL_UINT;
}
// How many words each of its vectors has in memory: of a matrix, what both a column and a row have
// at least, as it may lie there in either.
uint32_t wordsOfVector(const ztSHADER_TYPE_INFO& type) {
    return type.rows > 1 ? std::min(type.rows, type.components) : type.components;
}

// -1 for what has no plain words, such as a structure.
template <class Member>
int64_t endOfFirstElement(const Member* member) {
    const Place place = placeOf(member);
    if (!isOfWords(member) || place.offset < 0) return -1;
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
    const int64_t words = wordsOfVector(type);
    const int64_t vectorsBefore = type.rows > 1 ? words - 1 : 0;
    return place.offset + vectorsBefore * std::max<int64_t>(place.vectorStride, 0) + 4 * words;
}
template <class Member>
int64_t endOf(const Member* member) {
    const Place place = placeOf(member);
    if (hasOpenLength(member)) return place.offset;
    const int64_t elementsBefore = std::max(member->arrayLength - 1, 0);
    return endOfFirstElement(member) + elementsBefore * std::max<int64_t>(place.elementStride, 0);
}

// ---- What is wrong with the places.

// Of two siblings. A structure may have no place of its own: its values have theirs.
template <class Member>
bool overlap(const Member* one, const Member* other) {
    if (placeOf(one).offset > placeOf(other).offset) std::swap(one, other);
    if (!sl::hasTypeId(one) && placeOf(one).offset == -1) return false;
    return placeOf(one).offset == placeOf(other).offset || placeOf(other).offset < endOf(one);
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
const char* faultOfLayout(const ztUNIFORM_BLOCK* block, const ztUNIFORM* member) {
    if (hasElements(member) && member->elementStride <= 0) return "has an array without a stride";
    if (!isOfWords(member)) return nullptr;
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
    const int32_t words = wordsOfVector(type);
    if (type.rows > 1 && member->vectorStride <= 0) return "has a matrix without a stride";
    if (type.rows > 1 && member->vectorStride < 4 * words)
        return "has a matrix whose vectors overlap";
    return fitsLayout(block, member) ? nullptr : "has a member that its layout places elsewhere";
}
// Shared variables lie as their front end likes, and nobody asks for their strides.
const char* faultOfLayout(const ztSTORAGE_BLOCK*, const ztVARIABLE*) {
    return nullptr;
}

template <class Block, class Member>
const char* faultOfValue(const Block* block, const Member* value) {
    const Place place = placeOf(value);
    const bool hasStride = place.elementStride > 0;
    if (place.offset < 0) return "has a member without an offset";
    if (hasOpenLength(value) && !hasStride) return "ends in an array without a stride";
    if (hasElements(value) && hasStride &&
        place.offset + place.elementStride < endOfFirstElement(value))
        return "has an array whose elements overlap";
    return faultOfLayout(block, value);
}

// From the first of the values below a member to the end of the last.
struct Extent {
    int64_t start = INT64_MAX, end = 0;
};
template <class Member>
void extend(Members<Member> members, const Member* member, Extent* extent) {
    if (sl::hasTypeId(member)) {
        extent->start = std::min(extent->start, placeOf(member).offset);
        extent->end = std::max(extent->end, endOf(member));
    }
    for (const Member* child : Siblings(members, member->firstChild))
        extend(members, child, extent);
}

// An array of structures has them for children, or the members of the first one.
template <class Member>
bool areElementsTooLong(Members<Member> members, const Member* array) {
    const int64_t stride = placeOf(array).elementStride;
    if (!hasElements(array) || stride <= 0) return false;
    const Member* child = members.at(array->firstChild);
    Extent element;
    extend(members, child && sl::isStruct(child) ? child : array, &element);
    return element.end - element.start > stride;
}

template <class Block, class Member>
const char* faultOfSiblings(const Block* block, Members<Member> members, int32_t first) {
    const Member* previous = nullptr;
    for (const Member* member : Siblings(members, first)) {
        if (previous && overlap(previous, member)) return "has members that overlap";
        const char* fault = sl::hasTypeId(member)
                                ? faultOfValue(block, member)
                                : faultOfSiblings(block, members, member->firstChild);
        if (fault) return fault;
        if (!sl::hasTypeId(member) && areElementsTooLong(members, member))
            return "has an array of structures that overlap";
        previous = member;
    }
    return nullptr;
}

template <class Block, class Member>
const char* faultOfMembers(const Block* block, Members<Member> members) {
    const int32_t first = block->description.firstMember;
    if (const char* fault = faultOfSiblings(block, members, first)) return fault;
    Extent all;
    for (const Member* member : Siblings(members, first))
        if (sl::hasTypeId(member) || !hasOpenLength(member)) extend(members, member, &all);
    return all.end > block->byteSize ? "has members behind its byteSize" : nullptr;
}

// Whether the byte may belong to a component. A matrix may lie there in rows or in columns, and a
// structure may hold any byte.
bool mayHold(const ztUNIFORM* member, int64_t byte) {
    if (!isOfWords(member) || member->offset < 0) return true;
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
    int64_t place = byte - member->offset;
    if (place < 0) return false;
    if (hasElements(member) && member->elementStride > 0) {
        if (!hasOpenLength(member) && place / member->elementStride >= member->arrayLength)
            return false;
        place %= member->elementStride;
    }
    const int64_t words = std::max(type.rows, type.components);
    if (type.rows > 1 && member->vectorStride > 0) {
        if (place / member->vectorStride >= words) return false;
        place %= member->vectorStride;
    }
    return place < 4 * words;
}

}  // namespace

int64_t endOfVector(const ztUNIFORM* member) {
    if (!isOfWords(member) || member->offset < 0) return -1;
    return member->offset + int64_t{4} * sl::typeInfoOf(member).components;
}

bool liesBetweenMembers(const ztSHADER* shader, const ztUNIFORM_BLOCK* block, int64_t byte) {
    bool isBeforeEnd = false;
    for (const ztUNIFORM* member : Siblings(uniformsOf(shader), block->description.firstMember)) {
        if (mayHold(member, byte)) return false;
        isBeforeEnd |= byte < endOf(member);
    }
    return isBeforeEnd;
}

const char* faultOfPlaces(const ztSHADER* shader, const ztUNIFORM_BLOCK* block) {
    return faultOfMembers(block, uniformsOf(shader));
}
// A graphics shader that was saved has lost them: all are 0. Shared variables need none, and then
// keep the -1 with which they begin.
const char* faultOfPlaces(const ztSHADER* shader, const ztSTORAGE_BLOCK* block) {
    const int32_t none = isShared(block) ? -1 : 0;
    const auto isGiven = [none](int32_t place) { return place && place != none; };
    for (const ztVARIABLE* member : Siblings(variablesOf(shader), block->description.firstMember))
        if (isGiven(member->memoryOffset) || isGiven(member->arrayStride))
            return faultOfMembers(block, variablesOf(shader));
    return nullptr;
}

}  // namespace tzc::tree
