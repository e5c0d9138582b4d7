// What values of a type occupy: virtual registers, bytes, leaves.
#include <algorithm>

#include "nur/type/size.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

const NUR_Type* baseOf(const NUR_Shader* shader, const NUR_Type* type) {
    return typeAt(shader, type->baseTypeId);
}

const NUR_Type* fieldTypeOf(const NUR_Shader* shader, const NUR_Symbol* field) {
    return field ? typeAt(shader, field->typeId) : nullptr;
}

uint32_t regOffsetOf(const NUR_Symbol* field) {
    return field && field->fieldInfo ? field->fieldInfo->regOffset : 0;
}

const NUR_Symbol* lastFieldOf(const NUR_Shader* shader, const NUR_Type* structType) {
    const auto fields = fieldsOf(structType);
    return fields.empty() ? nullptr : symbolAt(shader, fields.back());
}

// Counts stay at the largest number when they do not fit.
uint32_t limited(uint64_t count) {
    return static_cast<uint32_t>(std::min<uint64_t>(count, UINT32_MAX));
}

// Sums what `leaf` says of every part of a value that is neither array nor struct. All members of a
// union count: when a variable is taken apart, each gets registers of its own.
template <class Leaf>
uint32_t sumOfLeaves(const NUR_Shader* shader, const NUR_Type* type, const Leaf& leaf) {
    if (!type) return 0;
    uint64_t sum = 0;
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        sum = uint64_t{arrayLengthOf(type)} * sumOfLeaves(shader, baseOf(shader, type), leaf);
    } else if (type->kind == NUR_TYPEKIND_STRUCT) {
        for (uint32_t id : fieldsOf(type)) {
            sum += sumOfLeaves(shader, fieldTypeOf(shader, symbolAt(shader, id)), leaf);
        }
    } else {
        sum = leaf(type);
    }
    return limited(sum);
}

bool isAtomicCounter(uint32_t typeId) {
    return typeId == NUR_TYPE_ATOMIC_UINT || typeId == NUR_TYPE_ATOMIC_UINT_X4;
}

// The members of a union lie over one another.
uint32_t unionRegCount(const NUR_Shader* shader, const NUR_Type* type) {
    uint32_t count = 1;
    for (uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        const uint32_t size =
            NUR_Type_GetVirRegCount(shader, fieldTypeOf(shader, field), kOwnLength);
        count = std::max(count, limited(uint64_t{regOffsetOf(field)} + size));
    }
    return count;
}

}  // namespace

// Arrays multiply what is inside them, and a struct ends where its last field does, so one way from
// the outside inwards finds the number. What has no size, such as a pointer, takes one register. A
// caller may give another outer length than the type's, such as the number of elements in use.
uint32_t NUR_Type_GetVirRegCount(const NUR_Shader* shader, const NUR_Type* type,
                                 uint32_t outerLength) {
    uint64_t factor = 1;
    uint64_t offset = 0;
    while (type) {
        if (isBuiltinType(type->typeId)) {
            return limited(offset + factor * builtinType(type->typeId).regCount);
        }
        if (type->kind == NUR_TYPEKIND_ARRAY) {
            const uint32_t length = outerLength != kOwnLength ? outerLength : arrayLengthOf(type);
            factor = limited(factor * length);
            type = baseOf(shader, type);
        } else if (type->kind == NUR_TYPEKIND_STRUCT && type->flags & NUR_TYPEFLAG_UNION) {
            return limited(offset + factor * unionRegCount(shader, type));
        } else if (type->kind == NUR_TYPEKIND_STRUCT) {
            const NUR_Symbol* last = lastFieldOf(shader, type);
            offset = limited(offset + factor * regOffsetOf(last));
            type = fieldTypeOf(shader, last);
        } else {
            break;
        }
        outerLength = kOwnLength;
    }
    return limited(offset + factor);
}

// The first register of a struct has the type of the whole struct, and any other one that of the
// first member that reaches so far.
NUR_Type* NUR_Type_GetVirRegType(const NUR_Shader* shader, const NUR_Type* type, uint32_t n) {
    if (!shader || !type) return nullptr;
    while (!isBuiltinType(type->typeId)) {
        const NUR_Type* part = nullptr;
        if (type->kind == NUR_TYPEKIND_ARRAY) {
            part = baseOf(shader, type);
            const uint32_t count = NUR_Type_GetVirRegCount(shader, part, kOwnLength);
            n = count ? n % count : 0;
        } else if (type->kind == NUR_TYPEKIND_STRUCT && n != 0) {
            for (uint32_t id : fieldsOf(type)) {
                const NUR_Symbol* field = symbolAt(shader, id);
                const NUR_Type* fieldType = fieldTypeOf(shader, field);
                const uint32_t first = regOffsetOf(field);
                if (n - first >= NUR_Type_GetVirRegCount(shader, fieldType, kOwnLength)) continue;
                part = fieldType;
                n -= first;
                break;
            }
        }
        if (!part) return typeAt(shader, type->typeId);
        type = part;
    }
    return typeAt(shader, builtinType(type->typeId).rowTypeId);
}

uint32_t NUR_Type_GetTypeByteSize(const NUR_Shader* shader, const NUR_Type* type) {
    return sumOfLeaves(shader, type, [shader](const NUR_Type* leaf) {
        if (isBuiltinType(leaf->typeId)) return bytesInMemory(builtinType(leaf->typeId));
        if (leaf->kind != NUR_TYPEKIND_TYPEDEF) return 0u;
        return NUR_Type_GetTypeByteSize(shader, baseOf(shader, leaf));
    });
}

uint32_t NUR_Type_GetLeafCount(const NUR_Shader* shader, const NUR_Type* type) {
    return sumOfLeaves(
        shader, type, [](const NUR_Type* leaf) -> uint32_t { return isBuiltinType(leaf->typeId); });
}

uint32_t NUR_Type_GetRegCountByClass(const NUR_Shader* shader, const NUR_Type* type,
                                     uint32_t samplers, uint32_t images, uint32_t atomics,
                                     uint32_t countElements) {
    return sumOfLeaves(shader, type, [=](const NUR_Type* leaf) -> uint32_t {
        // A pointer counts in every class.
        if (!isBuiltinType(leaf->typeId)) return leaf->kind == NUR_TYPEKIND_POINTER;
        const NUR_BuiltinTypeInfo& info = builtinType(leaf->typeId);
        const bool isSampler = info.kind == NUR_TYPEKIND_SAMPLER;
        const bool isImage = info.flags & NUR_BUILTIN_ANY_IMAGE;
        const bool isAtomic = isAtomicCounter(leaf->typeId);
        const bool isSelected = isSampler  ? samplers
                                : isImage  ? images
                                : isAtomic ? atomics
                                           : !samplers && !images && !atomics;
        if (!isSelected) return 0;
        return countElements ? 1 : info.regCount;
    });
}

uint32_t NUR_Type_GetDataRegCount(const NUR_Shader* shader, const NUR_Type* type,
                                  uint32_t countElements) {
    return NUR_Type_GetRegCountByClass(shader, type, /*samplers=*/false, /*images=*/false,
                                       /*atomics=*/false, countElements);
}

// For drivers and front ends; nothing in the library asks.
uint32_t NUR_Type_GetVirRegCountToLastField(const NUR_Shader* shader, const NUR_Type* type) {
    uint32_t count = 1;
    for (; type && type->kind == NUR_TYPEKIND_ARRAY; type = baseOf(shader, type)) {
        count *= arrayLengthOf(type);
    }
    if (type && isBuiltinType(type->typeId)) {
        return count * std::max(builtinType(type->typeId).regCount, 1u);
    }
    if (type && type->kind == NUR_TYPEKIND_STRUCT) {
        return count * (1 + regOffsetOf(lastFieldOf(shader, type)));
    }
    return count;
}

uint32_t NUR_Symbol_GetVirRegCount(const NUR_Shader*, const NUR_Symbol* symbol) {
    const NUR_Shader* owner = shaderOf(symbol);
    return NUR_Type_GetVirRegCount(owner, typeAt(owner, symbol->typeId), kOwnLength);
}

uint32_t NUR_Type_IsStructOrStructArray(const NUR_Shader* shader, const NUR_Type* type) {
    type = typeInsideArrays(shader, type);
    return type && type->kind == NUR_TYPEKIND_STRUCT;
}

uint32_t NUR_Type_GetElementTypeId(const NUR_Shader*, const NUR_Type* type) {
    if (!type) return 0;
    switch (type->kind) {
        case NUR_TYPEKIND_ARRAY:
            return type->baseTypeId;
        case NUR_TYPEKIND_MATRIX:
            return builtinType(type->typeId).rowTypeId;
        case NUR_TYPEKIND_VECTOR:
            return builtinType(type->typeId).componentTypeId;
        default:
            return 0;
    }
}

// For an array or a pointer, what its elements enable. A built-in type is its own base.
uint32_t NUR_Type_Conv2Enable(const NUR_Type* type) {
    return type && isBuiltinType(type->baseTypeId) ? NUR_TypeId_Conv2Enable(type->baseTypeId) : 0;
}
