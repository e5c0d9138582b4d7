// Where the members of uniform and storage blocks lie in memory. layOutMembers() places those of a
// struct one after the other: NUR_Type_CalcFieldLayout() finds the place of one, and
// NUR_Type_CalcStructFieldLayout() that of one that is a struct itself, or an array of structs.
// That lays out the inner members first, which give the struct its size.
#include <algorithm>

#include "nur/refusal.h"
#include "nur/type/size.h"
#include "nur/type/table.h"
#include "support/destroyed.h"
#include "support/try.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

constexpr uint32_t kNone = UINT32_MAX;
constexpr int32_t kNotGiven = -1;

uint64_t roundUp(uint64_t offset, uint32_t alignment) {
    if (alignment == 0 || alignment == kNone) return offset;
    return (offset + alignment - 1) / alignment * alignment;
}

// The distance between two columns, or rows when the matrix is stored by rows.
uint32_t matrixStride(const NUR_BuiltinTypeInfo& matrix, uint32_t layoutFlags) {
    const uint32_t columns = matrix.regCount;
    const uint32_t rows = matrix.componentCount;
    const uint32_t length = layoutFlags & NUR_LAYOUT_ROW_MAJOR ? columns : rows;
    // Only std430 puts the two-component rows of taller matrices next to one another.
    const bool isPair = length == 2 && (rows == 2 || layoutFlags & NUR_LAYOUT_STD430);
    // Half of what the last line gives floats, in every layout.
    if (matrix.componentTypeId == NUR_TYPE_HALF) return isPair ? 4 : 8;
    if (layoutFlags & NUR_LAYOUT_STD140) return 16;
    if (layoutFlags & NUR_LAYOUT_PACKED) return length * 4;
    return isPair ? 8 : 16;
}

// A field may say itself how its matrices are stored.
uint32_t layoutOf(const NUR_Symbol* field, uint32_t layoutFlags) {
    constexpr uint32_t kOrder = NUR_LAYOUT_ROW_MAJOR | NUR_LAYOUT_COLUMN_MAJOR;
    if (field->layoutFlags & NUR_LAYOUT_ROW_MAJOR) {
        return (layoutFlags & ~kOrder) | NUR_LAYOUT_ROW_MAJOR;
    }
    if (field->layoutFlags & NUR_LAYOUT_COLUMN_MAJOR) {
        return (layoutFlags & ~kOrder) | NUR_LAYOUT_COLUMN_MAJOR;
    }
    return layoutFlags;
}

// An array of arrays as one array of `element`, whose outer length is apart.
struct Shape {
    const NUR_Type* element;
    uint64_t outerLength = 1;
    uint64_t innerCount = 1;  // elements in one element of the outermost array
    uint64_t stride = 0;      // that the type of the outermost array says, or 0
    uint64_t innerSize = 0;   // of one element of that, if a type inside it says its stride
    bool isArray = false;
};

Shape shapeOf(const NUR_Shader* shader, uint32_t typeId) {
    Shape shape = {typeAt(shader, typeId)};
    while (shape.element && shape.element->kind == NUR_TYPEKIND_ARRAY) {
        const uint32_t length = arrayLengthOf(shape.element);
        if (shape.isArray) {
            shape.innerCount = std::min<uint64_t>(shape.innerCount * length, UINT32_MAX);
            if (!shape.innerSize) shape.innerSize = shape.element->arrayStride * shape.innerCount;
        } else {
            shape.outerLength = length;
            shape.stride = shape.element->arrayStride;
        }
        shape.isArray = true;
        shape.element = typeAt(shader, shape.element->baseTypeId);
    }
    return shape;
}

// What is known of a field, or of a value that takes its place.
struct Placement {
    uint64_t offset;
    uint64_t elementSize;  // of the innermost element
    uint32_t matrixStride;
    uint32_t alignment;
};

// From one element of the outermost array to the next; for a field that is no array, its size.
uint64_t strideOf(const Shape& shape, const NUR_FieldInfo* info, uint64_t elementSize) {
    if (shape.stride) return shape.stride;
    const bool isGiven = shape.isArray && info && info->arrayStride != kNotGiven;
    if (isGiven) return static_cast<uint32_t>(info->arrayStride);
    if (shape.innerSize) return shape.innerSize;
    return elementSize * shape.innerCount;
}

// An offset that the front end gave wins. Advances *offset past the field.
TZC_ERR placeField(const NUR_Symbol* field, const Shape& shape, const Placement& place,
                   uint32_t* offset, bool writeBack) {
    NUR_FieldInfo* info = field->fieldInfo;
    const bool hasOffset = info && info->offset != kNotGiven;
    const uint64_t start = hasOffset ? static_cast<uint32_t>(info->offset) : place.offset;
    const uint64_t stride = strideOf(shape, info, place.elementSize);
    if (stride > UINT32_MAX || start + stride * shape.outerLength > UINT32_MAX) {
        return TZC_ERR_OUT_OF_RESOURCES;
    }
    *offset = static_cast<uint32_t>(start + stride * shape.outerLength);
    if (writeBack && info) {
        info->offset = static_cast<int32_t>(start);
        if (shape.isArray) info->arrayStride = static_cast<int32_t>(stride);
        if (info->matrixStride == kNotGiven) {
            info->matrixStride = static_cast<int32_t>(place.matrixStride);
        }
        if (info->alignment == kNotGiven) info->alignment = static_cast<int32_t>(place.alignment);
    }
    return TZC_OK;
}

// The size up to the end of the last byte of any member: members may stand in any order.
TZC_ERR layOutMembers(NUR_Shader* shader, const NUR_Type* structType, uint32_t layoutFlags,
                      bool writeBack, uint32_t* outSize) {
    uint32_t size = 0;
    uint32_t offset = 0;
    for (uint32_t id : fieldsOf(structType)) {
        NUR_Symbol* member = symbolAt(shader, id);
        if (!member) return TZC_ERR_INVALID_DATA;
        if (structType->flags & NUR_TYPEFLAG_UNION) offset = 0;
        const NUR_Type* element = shapeOf(shader, member->typeId).element;
        TZC_TRY(element && element->kind == NUR_TYPEKIND_STRUCT
                    ? NUR_Type_CalcStructFieldLayout(shader, member, layoutFlags, element, &offset,
                                                     writeBack)
                    : NUR_Type_CalcFieldLayout(shader, member, layoutFlags, &offset, writeBack));
        size = std::max(size, offset);
    }
    *outSize = size;
    return TZC_OK;
}

}  // namespace

TZC_ERR NUR_Type_CalcByteOffset(const NUR_Shader*, const NUR_Type* type, uint32_t isArrayElement,
                                uint32_t layoutFlags, uint32_t offset, uint32_t* outOffset,
                                uint32_t* outSize, uint32_t* outMatrixStride,
                                uint32_t* outAlignment) {
    if (!type || !isBuiltinType(type->typeId)) return TZC_ERR_INVALID_ARGUMENT;
    const NUR_BuiltinTypeInfo& info = builtinType(type->typeId);
    uint32_t size = bytesInMemory(info);
    uint32_t alignment = info.alignment;
    uint32_t stride = kNone;
    if (info.kind == NUR_TYPEKIND_MATRIX) {
        stride = matrixStride(info, layoutFlags);
        alignment = stride;
        const bool isRowMajor = layoutFlags & NUR_LAYOUT_ROW_MAJOR;
        size = stride * (isRowMajor ? info.componentCount : info.regCount);
    } else if (info.channels == 0) {
        size = alignment = kNone;
    } else if (size < 16 && isArrayElement && layoutFlags & NUR_LAYOUT_STD140) {
        size = alignment = 16;
    }
    if (outOffset) {
        const bool isPacked = layoutFlags & NUR_LAYOUT_PACKED;
        *outOffset = isPacked ? offset : static_cast<uint32_t>(roundUp(offset, alignment));
    }
    if (outSize) *outSize = size;
    if (outMatrixStride) *outMatrixStride = stride;
    if (outAlignment) *outAlignment = alignment;
    return TZC_OK;
}

TZC_ERR NUR_Type_CalcFieldLayout(NUR_Shader* shader, NUR_Symbol* field, uint32_t layoutFlags,
                                 uint32_t* offset, uint32_t writeBack) {
    if (!field) return TZC_ERR_INVALID_ARGUMENT;
    layoutFlags = layoutOf(field, layoutFlags);
    const Shape shape = shapeOf(shader, field->typeId);
    uint32_t start, size, stride, alignment;
    TZC_TRY(NUR_Type_CalcByteOffset(shader, shape.element, shape.isArray, layoutFlags, *offset,
                                    &start, &size, &stride, &alignment));
    if (size == kNone) return TZC_ERR_INVALID_DATA;
    uint64_t elementSize = size;
    const NUR_FieldInfo* info = field->fieldInfo;
    if (stride != kNone && info && info->matrixStride > 0) {
        elementSize = uint64_t{size / stride} * static_cast<uint32_t>(info->matrixStride);
        elementSize = std::min<uint64_t>(elementSize, UINT32_MAX);
    }
    // Each element of an array is aligned, not only the first.
    if (shape.isArray && !(layoutFlags & NUR_LAYOUT_PACKED)) {
        elementSize = roundUp(elementSize, alignment);
    }
    return placeField(field, shape, {start, elementSize, stride, alignment}, offset, writeBack);
}

TZC_ERR NUR_Type_CalcStructFieldLayout(NUR_Shader* shader, NUR_Symbol* field, uint32_t layoutFlags,
                                       const NUR_Type* structType, uint32_t* offset,
                                       uint32_t writeBack) {
    layoutFlags = layoutOf(field, layoutFlags);
    uint32_t size, alignment;
    TZC_TRY(layOutMembers(shader, structType, layoutFlags, writeBack, &size));
    TZC_TRY(NUR_Type_CalcStructAlignment(shader, field, layoutFlags, structType, &alignment));
    if (layoutFlags & NUR_LAYOUT_STD140) alignment = std::max(alignment, 16u);
    const uint32_t padding = layoutFlags & NUR_LAYOUT_PACKED ? 1 : alignment;
    const Placement place = {roundUp(*offset, padding), roundUp(size, padding), kNone, alignment};
    return placeField(field, shapeOf(shader, field->typeId), place, offset, writeBack);
}

TZC_ERR NUR_Type_CalcStructAlignment(const NUR_Shader* shader, const NUR_Symbol* symbol,
                                     uint32_t layoutFlags, const NUR_Type* structType,
                                     uint32_t* outAlignment) {
    layoutFlags = layoutOf(symbol, layoutFlags);
    uint32_t largest = 0;
    for (uint32_t id : fieldsOf(structType)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        if (!field) return TZC_ERR_INVALID_DATA;
        const Shape shape = shapeOf(shader, field->typeId);
        uint32_t alignment;
        TZC_TRY(shape.element && shape.element->kind == NUR_TYPEKIND_STRUCT
                    ? NUR_Type_CalcStructAlignment(shader, field, layoutFlags, shape.element,
                                                   &alignment)
                    : NUR_Type_CalcByteOffset(shader, shape.element, shape.isArray,
                                              layoutOf(field, layoutFlags), 0, nullptr, nullptr,
                                              nullptr, &alignment));
        // One that is given counts for the struct, but not for the field's own place.
        const NUR_FieldInfo* info = field->fieldInfo;
        if (info && info->alignment != kNotGiven)
            alignment = static_cast<uint32_t>(info->alignment);
        largest = std::max(largest, alignment);
    }
    *outAlignment = largest;
    return TZC_OK;
}

TZC_ERR NUR_InterfaceBlock_CalcDataByteSize(NUR_Shader* shader, NUR_Symbol* block,
                                            uint32_t writeBack) {
    if (!block) return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "there is no block to lay out");
    TZC_TRY(checkOwner(shader, "the layout of a block"));
    const NUR_Type* type = shapeOf(shader, block->typeId).element;
    const bool isBlock = block->kind == NUR_SYM_UBO || block->kind == NUR_SYM_BUFFER;
    if (!isBlock || !type || type->kind != NUR_TYPEKIND_STRUCT)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "'%s' is no block of a struct's members",
                          nameOf(block));
    uint32_t size;
    TZC_TRY(layOutMembers(shader, type, block->layoutFlags, writeBack, &size));
    (block->kind == NUR_SYM_UBO ? block->uniformBlock->dataSize : block->storageBlock->dataSize) =
        size;
    return TZC_OK;
}
