// Where the members of a uniform block lie: from a type to its place, and from a byte to its
// member.
#include "legacy/link/blocks/blocks.h"
#include "nur/type/table.h"

using namespace tzc;

namespace {

constexpr int32_t kWordBytes = 4;
constexpr int32_t kRowBytes = kRegisterBytes;  // signed, as all sizes here

struct Shape {
    int32_t alignment;
    int32_t size;
    int32_t matrixStride;
};

bool hasLayout(const ztSHADER_TYPE_INFO& type) {
    const uint32_t scalar = type.componentType;
    const bool isMatrix = scalar == ztTYPE_FLOAT && type.rowType != type.type;
    if (type.isPacked || (type.rows > 1 && !isMatrix)) return false;
    return scalar == ztTYPE_FLOAT || scalar == ztTYPE_BOOL || scalar == ztTYPE_INT ||
           scalar == ztTYPE_UINT || scalar == ztTYPE_ATOMIC_UINT;
}

// The bytes of a member by the layout of its block:
//
//                                            packed       shared       std140
//     one, two or four components            their own    their own    their own, in an array 16
//     three components                       12           16           16
//     each vector of a matrix, of two        8            8            16
//     each vector of a matrix, of more       their own    16           16
Shape shapeOf(const ztSHADER_TYPE_INFO& type, uint32_t layout, bool isArray) {
    if (!hasLayout(type)) return {};
    const bool isStandard = layout & ztBLOCK_LAYOUT_STD140;
    const bool isPacked = layout & ztBLOCK_LAYOUT_PACKED;
    const int32_t bytes = kWordBytes * type.components;
    const int32_t rows = type.rows;
    if (rows == 1) {
        if (type.components == 3) return {kRowBytes, isPacked ? bytes : kRowBytes, 0};
        const int32_t size = isArray && isStandard ? kRowBytes : bytes;
        return {size, size, 0};
    }
    const bool isTight = !isStandard && (isPacked || type.components == 2);
    const int32_t stride = isTight ? bytes : kRowBytes;
    // Drivers know this one with room for whole registers.
    return {stride, rows * (type.type == ztTYPE_FLOAT_3X2 ? kRowBytes : stride), stride};
}

// Whether a register of the member starts so many bytes into it. From one element to the next it is
// `elementStride` bytes, and from one vector of a matrix to the next `vectorStride`.
bool locate(const ztUNIFORM* member, int32_t bytes, uint32_t* reg, uint32_t* component) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
    int32_t element = 0;
    if ((member->flags & ztUNIFORM_FLAG_ARRAY) && member->elementStride > 0) {
        element = bytes / member->elementStride;
        bytes %= member->elementStride;
        if (element >= member->arrayLength) return false;
    }
    *reg = element * type.rows;
    *component = 0;
    if (!bytes) return true;
    if (type.rows == 1 || member->vectorStride <= 0) return false;
    const uint32_t vector = bytes / member->vectorStride, rest = bytes % member->vectorStride;
    if (!member->stageBits.isRowMajor) {
        *reg += vector;
        return vector < type.rows && !rest;
    }
    // Here a vector has one component of all registers.
    *reg += rest / kWordBytes;
    *component = vector;
    return vector < type.components && rest / kWordBytes < type.rows;
}

}  // namespace

int32_t ztLINKTREE_MemberLayout(int32_t offset, uint32_t type, uint32_t layout, bool isArray,
                                int32_t* matrixStride, int32_t* size, int32_t* alignment) {
    const Shape shape = shapeOf(sl::typeInfo(type), layout, isArray);
    if (matrixStride) *matrixStride = shape.matrixStride;
    if (size) *size = shape.size;
    *alignment = shape.alignment;
    if (layout & ztBLOCK_LAYOUT_PACKED) return offset;
    if (!shape.alignment) return 0;  // not a type for a block
    return (offset + shape.alignment - 1) / shape.alignment * shape.alignment;
}

int32_t ztLINKTREE_StructAlignment(const ztSHADER* shader, uint32_t layout,
                                   const ztUNIFORM* structure) {
    int32_t largest = 0;
    for (const ztUNIFORM* member : childrenOf(shader, structure)) {
        int32_t alignment;
        if (sl::hasTypeId(member))
            ztLINKTREE_MemberLayout(0, member->type, layout, member->flags & ztUNIFORM_FLAG_ARRAY,
                                    nullptr, nullptr, &alignment);
        else
            alignment = ztLINKTREE_StructAlignment(shader, layout, member);
        largest = std::max(largest, alignment);
    }
    return largest;
}

ztUNIFORM* ztLINKTREE_FindBlockMember(const ztSHADER* shader, const ztUNIFORM* address,
                                      uint32_t element, int32_t byteOffset, uint32_t* row,
                                      uint32_t* component) {
    if (address->blockIndex < 0) return nullptr;
    const ztUNIFORM_BLOCK* block =
        uniformBlocksOf(shader).at(int64_t{address->blockIndex} + element);
    if (!block) return nullptr;
    return ztLINKTREE_FindMemberAtOffset(shader, block->description.firstMember, byteOffset, row,
                                         component);
}

ztUNIFORM* ztLINKTREE_FindMemberAtOffset(const ztSHADER* shader, int32_t firstMember,
                                         int32_t byteOffset, uint32_t* row, uint32_t* component) {
    // Only the last member that begins at the byte, or in front of it, can have it.
    for (ztUNIFORM* member : Siblings(uniformsOf(shader), firstMember)) {
        const ztUNIFORM* next = uniformsOf(shader).at(member->nextSibling);
        if ((next && next->offset != -1 && next->offset <= byteOffset) || sl::isSampler(member))
            continue;
        if (!sl::hasTypeId(member)) {
            if (ztUNIFORM* found = ztLINKTREE_FindMemberAtOffset(shader, member->firstChild,
                                                                 byteOffset, row, component))
                return found;
        } else if (member->offset >= 0 && member->offset <= byteOffset &&
                   locate(member, byteOffset - member->offset, row, component)) {
            return member;
        }
    }
    return nullptr;
}
