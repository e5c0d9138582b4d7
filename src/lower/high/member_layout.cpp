// How the members of a block lie: whether they share bytes, and whether the chip can read them.
//
// The parts of a matrix are its columns, or its rows where each of these lies in one piece. In an
// array, those of one matrix may lie between those of another. Here m has columns that lie 16 bytes
// apart, and elements that lie 8 bytes apart:
//
//     byte         0         8         16        24
//     mat2 m[2]    m[0][0]   m[1][0]   m[0][1]   m[1][1]
#include <algorithm>

#include "lower/high/expand.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/type/size.h"
#include "nur/type/table.h"

using namespace tzc;

namespace {

struct MatrixParts {
    int64_t count;
    int64_t size;    // of one, in bytes
    int64_t stride;  // from one to the next; 0 or less where the member does not tell
};

MatrixParts partsOf(const NUR_BuiltinTypeInfo& matrix, const NUR_Symbol* member,
                    const NUR_Symbol* block) {
    const bool hasRows = isRowMajor(member, isRowMajor(block, /*isOuterRowMajor=*/false));
    const int64_t components = hasRows ? matrix.regCount : matrix.componentCount;
    return {.count = hasRows ? matrix.componentCount : matrix.regCount,
            .size = components * builtinType(matrix.componentTypeId).byteSize,
            .stride = member->fieldInfo->matrixStride};
}

bool isPrimitive(const NUR_BuiltinTypeInfo& type) {
    return type.kind == NUR_TYPEKIND_SCALAR || type.kind == NUR_TYPEKIND_VECTOR;
}

void warnOfMember(const NUR_Symbol* member, const NUR_Symbol* block, const char* what) {
    TZC_WARN(TZC_ERR_INVALID_DATA, "the member '%s' of '%s' in the %s stage has %s", nameOf(member),
             nameOf(block), stageName(shaderOf(block)), what);
}

// ---- one member and the next

// The first byte where another member may begin, or 0 where this one does not tell. Of the last
// part of a matrix only the first byte counts as taken.
int64_t endOf(const NUR_Symbol* member, const NUR_Symbol* block) {
    const NUR_FieldInfo& info = *member->fieldInfo;
    const NUR_BuiltinTypeInfo& type = typeInfo(member->typeId);
    if (info.offset < 0 || info.isBitField) return 0;
    if (isPrimitive(type)) return int64_t{info.offset} + bytesInMemory(type);
    if (type.kind != NUR_TYPEKIND_MATRIX || info.matrixStride <= 0) return 0;
    const MatrixParts parts = partsOf(type, member, block);
    const int64_t lastPart = info.offset + (parts.count - 1) * parts.stride;
    return lastPart + 1;
}

// How many bytes an element takes, or 0 if unknown. A struct ends with the last member that tells.
int64_t sizeOfElement(const NUR_Type* element, const NUR_Symbol* block) {
    if (element->kind != NUR_TYPEKIND_STRUCT) {
        const NUR_BuiltinTypeInfo& type = typeInfo(element->typeId);
        return isPrimitive(type) ? bytesInMemory(type) : 0;
    }
    int64_t end = 0;
    for (const uint32_t id : fieldsOf(element))
        end = std::max(end, endOf(symbolAt(shaderOf(block), id), block));
    return end;
}

int64_t strideOf(const NUR_Type* array, const NUR_Symbol* member) {
    return array->arrayStride ? array->arrayStride : member->fieldInfo->arrayStride;
}

// Whether an element of the array holds the first byte of another member. One may well lie between
// two elements.
bool holdsStart(const NUR_Symbol* member, const NUR_Symbol* other, const NUR_Symbol* block) {
    const NUR_Type* array = typeAt(shaderOf(block), member->typeId);
    const int64_t distance = int64_t{other->fieldInfo->offset} - member->fieldInfo->offset;
    const int64_t stride = strideOf(array, member);
    if (array->kind != NUR_TYPEKIND_ARRAY || member->fieldInfo->offset < 0 || stride <= 0)
        return false;
    const NUR_Type* element = typeAt(shaderOf(block), array->baseTypeId);
    return distance < arrayLengthOf(array) * stride &&
           distance % stride < std::max<int64_t>(sizeOfElement(element, block), 1);
}

// Returns whether it has warned.
bool warnOfSharedBytes(const NUR_Symbol* first, const NUR_Symbol* second, const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    if (first->fieldInfo->offset > second->fieldInfo->offset) std::swap(first, second);
    if (typeAt(shader, first->typeId)->flags & NUR_TYPEFLAG_UNSIZED_ARRAY) {
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the member '%s' of '%s' in the %s stage has no length, and '%s' lies behind it",
                 nameOf(first), nameOf(block), stageName(shader), nameOf(second));
        return true;
    }
    if (second->fieldInfo->offset >= endOf(first, block) && !holdsStart(first, second, block))
        return false;
    TZC_WARN(TZC_ERR_INVALID_DATA, "the members '%s' and '%s' of '%s' in the %s stage overlap",
             nameOf(first), nameOf(second), nameOf(block), stageName(shader));
    return true;
}

// ---- the elements of one member

// Whether a part of the first matrix of an array shares bytes with the first part of a later one.
// No other parts need comparing: where they share bytes, so do two that lie as far apart, and one
// of which is the first of its matrix.
bool doMatricesOverlap(const MatrixParts& parts, int64_t stride, int64_t length) {
    for (int64_t part = 0; part < parts.count; ++part) {
        const int64_t start = part * parts.stride, end = start + parts.size;
        // The next matrix whose first part ends behind the start.
        const int64_t next = std::max<int64_t>((start - parts.size) / stride + 1, 1);
        if (next < length && next * stride < end) return true;
    }
    return false;
}

void warnOfShortStride(const NUR_Symbol* member, const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    const NUR_Type* array = typeAt(shader, member->typeId);
    if (array->kind != NUR_TYPEKIND_ARRAY) return;
    const NUR_Type* element = typeAt(shader, array->baseTypeId);
    const int64_t stride = strideOf(array, member);
    if (stride <= 0) return;
    int64_t size;
    if (element->kind == NUR_TYPEKIND_MATRIX) {
        const MatrixParts parts = partsOf(typeInfo(element->typeId), member, block);
        const int64_t length =
            array->flags & NUR_TYPEFLAG_UNSIZED_ARRAY ? UINT32_MAX : arrayLengthOf(array);
        if (parts.stride <= 0 || !doMatricesOverlap(parts, stride, length)) return;
        size = (parts.count - 1) * parts.stride + parts.size;
    } else {
        size = sizeOfElement(element, block);
        if (stride >= size) return;
    }
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the elements of '%s' of '%s' in the %s stage are %d bytes apart, and "
             "take %d",
             nameOf(member), nameOf(block), stageName(shader), static_cast<int>(stride),
             static_cast<int>(size));
}

// The chip reads whole components. Those of a struct are as large as that of its first member.
void warnOfUnalignedMember(const NUR_Symbol* member, const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    const NUR_Type* type = typeInsideArrays(shader, member->typeId);
    while (type->kind == NUR_TYPEKIND_STRUCT && !fieldsOf(type).empty())
        type = typeInsideArrays(shader, symbolAt(shader, fieldsOf(type)[0])->typeId);
    const NUR_FieldInfo& info = *member->fieldInfo;
    if (info.offset < 0 || info.isBitField || isOpenClKernel(shader)) return;
    const uint32_t size = builtinType(typeInfo(type->typeId).componentTypeId).byteSize;
    if (size && static_cast<uint32_t>(info.offset) % std::min(size, 4u))
        warnOfMember(member, block, "an offset that splits the components which the chip reads");
}

// Offsets and strides decide where code reads, and applications fill a block by its declaration.
// There each element of an array begins at a multiple of 16, and no vector reaches over one.
bool warnOfOtherLayout(const NUR_Symbol* member, const NUR_Symbol* block) {
    constexpr int32_t kUnit = 16;
    if (block->kind != NUR_SYM_UBO || !(block->layoutFlags & NUR_LAYOUT_STD140)) return false;
    const NUR_Type* type = typeAt(shaderOf(block), member->typeId);
    const NUR_FieldInfo& info = *member->fieldInfo;
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        const int32_t stride =
            type->arrayStride ? static_cast<int32_t>(type->arrayStride) : info.arrayStride;
        if (stride <= 0 || stride % kUnit == 0) return false;
        warnOfMember(member, block,
                     "elements that are no multiple of 16 bytes apart, as in NUR_LAYOUT_STD140");
        return true;
    }
    const NUR_BuiltinTypeInfo& value = typeInfo(type->typeId);
    const int32_t size = isPrimitive(value) ? static_cast<int32_t>(bytesInMemory(value)) : 0;
    if (info.offset < 0 || info.isBitField || size > kUnit || info.offset % kUnit + size <= kUnit)
        return false;
    warnOfMember(member, block,
                 "an offset from which it reaches over a multiple of 16 bytes, as none does in "
                 "NUR_LAYOUT_STD140");
    return true;
}

}  // namespace

void tzc::warnOfMemberLayout(const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    const NUR_Type* type = typeInsideArrays(shader, block->typeId);
    if (type->kind != NUR_TYPEKIND_STRUCT || type->flags & NUR_TYPEFLAG_UNION) return;
    const std::span<const uint32_t> ids = fieldsOf(type);
    bool hasLength = !ids.empty(), isOther = false;
    for (const uint32_t id : ids) {
        const NUR_Symbol* member = symbolAt(shader, id);
        warnOfShortStride(member, block);
        warnOfUnalignedMember(member, block);
        isOther = isOther || warnOfOtherLayout(member, block);
        const NUR_Type* array = typeAt(shader, member->typeId);
        const bool isUnsized = array->flags & NUR_TYPEFLAG_UNSIZED_ARRAY;
        if (array->kind == NUR_TYPEKIND_ARRAY && (isUnsized || !array->arrayLength))
            hasLength = false;
        if (block->kind == NUR_SYM_UBO && isUnsized)
            warnOfMember(member, block, "no length, which only a storage block's may lack");
        if (array->kind == NUR_TYPEKIND_ARRAY && !isUnsized && !array->arrayLength)
            warnOfMember(member, block,
                         "the length 0: nurTypeSetUnsized marks one without a length");
    }
    if (hasLength && block->kind == NUR_SYM_BUFFER &&
        block->storageBlock->flags & NUR_BLOCK_UNSIZED) {
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "'%s' of the %s stage has the flag NUR_BLOCK_UNSIZED, and no member "
                 "that lacks a length",
                 nameOf(block), stageName(shader));
    }
    for (size_t i = 1; i < ids.size(); ++i) {
        if (warnOfSharedBytes(symbolAt(shader, ids[i - 1]), symbolAt(shader, ids[i]), block))
            return;  // one mistake often moves all members behind it
    }
}
