// The types that a shader makes: arrays, pointers, structs, functions, typedefs and enums.
#include "tzc/nur/type.h"

#include <algorithm>
#include <bit>

#include "nur/refusal.h"
#include "nur/shader/tables.h"
#include "nur/symbol/names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/block_table.h"
#include "support/destroyed.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Passed as the array length, it asks for the plain type. Zero can't mean that, since a length of
// 0 still makes an array type.
constexpr uint32_t kNoArray = UINT32_MAX;

// Same ids in the same order. A missing list counts as an empty one, so a function type made with
// null matches one made with an empty list.
bool sameParameters(const NUR_Type* a, const NUR_Type* b) {
    const auto idsA = a->parameters ? idsOf(*a->parameters) : std::span<uint32_t>();
    const auto idsB = b->parameters ? idsOf(*b->parameters) : std::span<uint32_t>();
    return std::equal(idsA.begin(), idsA.end(), idsB.begin(), idsB.end());
}

// Fields not named here start at zero, so two types made from the same arguments don't differ by
// leftover bits when matchTypes compares them.
NUR_Type makeType(uint32_t kind, uint32_t baseTypeId) {
    NUR_Type type = {.baseTypeId = baseTypeId, .reserved1 = NUR_NONE};
    type.kind = kind;
    return type;
}

// For arrays, pointers and typedefs, which are aligned as what they are made of.
TZC_ERR makeDerivedType(const NUR_Shader* shader, uint32_t kind, uint32_t baseTypeId,
                        NUR_Type* type) {
    TZC_TRY(checkOwner(shader, "a type"));
    const NUR_Type* base = typeAt(shader, baseTypeId);
    if (!base) return refuseType(baseTypeId);
    *type = makeType(kind, baseTypeId);
    // The flags of the base are not taken over, so a derived type doesn't pass for a built-in one.
    type->flags = NUR_TYPEFLAG_DERIVED;
    // Copied once: a later NUR_Type_SetAlignment on the base doesn't reach the types already
    // derived from it.
    type->alignmentLog2 = base->alignmentLog2;
    return TZC_OK;
}

// Adds without looking for an equal type; findOrAddType does that first. The id is known only once
// the entry exists, so it is written into the entry afterwards. That is harmless to the index, as
// neither hashOfType nor matchTypes reads typeId.
TZC_ERR addType(NUR_Shader* shader, const NUR_Type& type, uint32_t* outId) {
    const BlockTableView<NUR_Type> types(&shader->typeTable);
    const uint32_t id = types.add(type);
    if (id == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    types[id].typeId = id;
    if (outId) *outId = id;
    return TZC_OK;
}

// An equal type that is already there wins: its id is returned and the given type is dropped,
// along with whatever the comparison doesn't look at.
TZC_ERR findOrAddType(NUR_Shader* shader, const NUR_Type& type, uint32_t* outId) {
    const uint32_t id = BlockTableView<NUR_Type>(&shader->typeTable).search(type);
    if (id == kNoEntry) return addType(shader, type, outId);
    if (outId) *outId = id;
    return TZC_OK;
}

// Whether a value of the type is or contains a value of the struct.
bool contains(const NUR_Shader* shader, const NUR_Type* type, const NUR_Type* structType) {
    // Arrays and typedefs hold their base by value. A pointer ends the walk, and so a struct may
    // have a pointer to itself.
    while (type && (type->kind == NUR_TYPEKIND_ARRAY || type->kind == NUR_TYPEKIND_TYPEDEF))
        type = typeAt(shader, type->baseTypeId);
    if (!type || type->kind != NUR_TYPEKIND_STRUCT) return false;
    // Structs are compared by address, so structType has to be the table's own entry. The
    // recursion ends because NUR_Type_AddField refuses a member that would close a circle.
    return type == structType || std::ranges::any_of(fieldsOf(type), [&](uint32_t id) {
               const NUR_Symbol* field = symbolAt(shader, id);
               return field && contains(shader, typeAt(shader, field->typeId), structType);
           });
}

}  // namespace

// Covers only the kind and the base. Structs and enums made here have the base 0, so all structs
// share one hash, and all enums another; matchTypes tells them apart by name.
uint32_t tzc::hashType(const void* key) {
    return hashOfType(*static_cast<const NUR_Type*>(key));
}

// Alignment, byte size and a struct's fields are not compared, so types that differ only in these
// count as one.
uint32_t tzc::matchTypes(const void* entryKey, const void* searchedKey) {
    const auto* a = static_cast<const NUR_Type*>(entryKey);
    const auto* b = static_cast<const NUR_Type*>(searchedKey);
    // These two make up the hash, so types that match also have equal hashes.
    if (a->kind != b->kind || a->baseTypeId != b->baseTypeId) return false;
    switch (a->kind) {
        case NUR_TYPEKIND_STRUCT:
            // The XOR leaves the union bit set only if exactly one of the two is a union. Other
            // flags may differ.
            return a->nameId == b->nameId && !((a->flags ^ b->flags) & NUR_TYPEFLAG_UNION);
        case NUR_TYPEKIND_TYPEDEF:
        case NUR_TYPEKIND_ENUM:
            return a->nameId == b->nameId;
        case NUR_TYPEKIND_FUNCTION:
            return sameParameters(a, b);
        case NUR_TYPEKIND_POINTER:
            return a->qualifier == b->qualifier && a->addressSpace == b->addressSpace;
        case NUR_TYPEKIND_ARRAY:  // one that is sized at run time has been made with the length 0
            return a->arrayLength == b->arrayLength && a->arrayStride == b->arrayStride;
        default:
            // A built-in type has its own id as its base, so the check above has settled it.
            return true;
    }
}

// Stored as a power of two: 16 becomes 4, and both 0 and 1 become 0. Any other value, such as 12
// or 256, leaves the old alignment in place.
void NUR_Type_SetAlignment(NUR_Type* type, uint32_t bytes) {
    if (!nurIsThere(type, "the alignment of a type")) return;
    if (bytes == 0) {
        type->alignmentLog2 = 0;
    } else if (std::has_single_bit(bytes) && bytes <= 128) {
        type->alignmentLog2 = static_cast<uint32_t>(std::countr_zero(bytes));
    }
}
void NUR_Type_SetQualifier(NUR_Type* type, uint32_t qualifier) {
    if (!nurIsThere(type, "the qualifier of a type")) return;
    // Keeps the low three bits: 9 is stored as 1.
    type->qualifier = qualifier & 7;
}
void NUR_Type_SetAddrSpace(NUR_Type* type, uint32_t addressSpace) {
    if (!nurIsThere(type, "the address space of a type")) return;
    // Keeps the low two bits: 5 is stored as 1.
    type->addressSpace = addressSpace & 3;
}

TZC_ERR NUR_Shader_AddBuiltInType(NUR_Shader* shader, const NUR_BuiltinTypeInfo* row,
                                  uint32_t* outId) {
    NUR_Type type = makeBuiltinType(*row);
    // Replaces the name id from the row with the one that this shader's string table gives.
    TZC_TRY(NUR_Shader_AddString(shader, row->name, &type.nameId));

    uint32_t id;
    TZC_TRY(addType(shader, type, &id));
    // Rows are looked up by type id, so an entry is of use only at the row's own id. Built-in
    // types therefore have to be added in the order of their ids, before any other type.
    if (id != row->typeId) return TZC_ERR_OUT_OF_MEMORY;  // as if it had no place
    *outId = id;
    return TZC_OK;
}

TZC_ERR NUR_Shader_AddArrayType(NUR_Shader* shader, uint32_t elementTypeId, uint32_t length,
                                uint32_t stride, uint32_t* outId) {
    NUR_Type type;
    TZC_TRY(makeDerivedType(shader, NUR_TYPEKIND_ARRAY, elementTypeId, &type));
    type.arrayLength = length;
    // Part of what makes the type: the same element and length with strides of 16 and 32 give two
    // types.
    type.arrayStride = stride;
    return findOrAddType(shader, type, outId);
}

TZC_ERR NUR_Shader_AddPointerType(NUR_Shader* shader, uint32_t pointeeTypeId, uint32_t qualifier,
                                  uint32_t addressSpace, uint32_t* outId) {
    NUR_Type type;
    TZC_TRY(makeDerivedType(shader, NUR_TYPEKIND_POINTER, pointeeTypeId, &type));
    type.byteSize = 4;
    // Set before the search, because pointers that differ in qualifier or address space are
    // different types.
    NUR_Type_SetQualifier(&type, qualifier);
    NUR_Type_SetAddrSpace(&type, addressSpace);
    return findOrAddType(shader, type, outId);
}

TZC_ERR NUR_Shader_AddTypedefType(NUR_Shader* shader, uint32_t baseTypeId, uint32_t nameId,
                                  uint32_t qualifier, uint32_t addressSpace, uint32_t* outId) {
    NUR_Type type;
    TZC_TRY(makeDerivedType(shader, NUR_TYPEKIND_TYPEDEF, baseTypeId, &type));
    // The name and the base together identify a typedef, so one name over two bases gives two
    // types.
    type.nameId = nameId;
    NUR_Type_SetQualifier(&type, qualifier);
    NUR_Type_SetAddrSpace(&type, addressSpace);
    return findOrAddType(shader, type, outId);
}

TZC_ERR NUR_Shader_AddFunctionType(NUR_Shader* shader, uint32_t returnTypeId,
                                   NUR_IdList* parameterTypeIds, uint32_t* outId) {
    TZC_TRY(checkOwner(shader, "a type"));
    if (!typeAt(shader, returnTypeId)) return refuseType(returnTypeId);
    // Every id is checked before anything is added. Null stands for no parameters.
    if (parameterTypeIds) {
        for (const uint32_t id : idsOf(*parameterTypeIds))
            if (!typeAt(shader, id)) return refuseType(id);
    }
    NUR_Type type = makeType(NUR_TYPEKIND_FUNCTION, returnTypeId);
    // The type holds the caller's list itself, not a copy, so the list must outlive the type and
    // not change after this.
    type.parameters = parameterTypeIds;
    return findOrAddType(shader, type, outId);
}

TZC_ERR NUR_Shader_AddEnumType(NUR_Shader* shader, uint32_t nameId, uint32_t* outId) {
    TZC_TRY(checkOwner(shader, "a type"));
    // With no base, the name alone tells enums apart.
    NUR_Type type = makeType(NUR_TYPEKIND_ENUM, 0);
    type.nameId = nameId;
    return findOrAddType(shader, type, outId);
}

TZC_ERR NUR_Shader_AddStructType(NUR_Shader* shader, uint32_t isUnion, uint32_t nameId,
                                 uint32_t allowDuplicate, uint32_t* outId) {
    TZC_TRY(checkOwner(shader, "a type"));
    NUR_Type type = makeType(NUR_TYPEKIND_STRUCT, 0);
    type.flags = isUnion ? NUR_TYPEFLAG_UNION : 0;
    type.nameId = nameId;
    // Without duplicates, a second struct of the same name yields the id of the first, with the
    // fields it has by then.
    if (!allowDuplicate) return findOrAddType(shader, type, outId);

    // Has to come before addType, after which the search would find the new struct itself.
    const uint32_t existingId = BlockTableView<NUR_Type>(&shader->typeTable).search(type);
    uint32_t id;
    TZC_TRY(addType(shader, type, &id));
    if (existingId != kNoEntry)
        TZC_TRY(NUR_Shader_NameDuplicateStructType(shader, existingId, &id));
    if (outId) *outId = id;
    return TZC_OK;
}

// The older struct keeps its name and counts its duplicates: for "Light" the first becomes
// "Light_#dup1", the next "Light_#dup2".
TZC_ERR NUR_Shader_NameDuplicateStructType(NUR_Shader* shader, uint32_t existingTypeId,
                                           const uint32_t* newTypeId) {
    NUR_Type* existing = typeAt(shader, existingTypeId);
    if (!existing) return TZC_ERR_INVALID_ARGUMENT;
    ++existing->duplicateCount;
    NUR_Type* added = typeAt(shader, *newTypeId);
    if (!added) return TZC_OK;

    uint32_t nameId;
    TZC_TRY(addFormattedString(shader, &nameId, "%s_#dup%d", textAt(shader, existing->nameId),
                               existing->duplicateCount));
    // The new name must be in place before the entries are indexed again, or the two would still
    // compare equal.
    added->nameId = nameId;
    // The two had one name, and the index has one entry for each name: the new struct has taken
    // that of the older one, which gets it back.
    TZC_TRY(tzcBT_AddToHash(&shader->typeTable, existingTypeId, existing));
    return tzcBT_AddToHash(&shader->typeTable, *newTypeId, added);
}

TZC_ERR NUR_Type_AddField(NUR_Shader* shader, NUR_Type* structType, uint32_t fieldSymbolId) {
    TZC_TRY(checkOwner(shader, "a member"));
    NUR_Symbol* field = symbolAt(shader, fieldSymbolId);
    if (!field || field->kind != NUR_SYM_FIELD || !structType ||
        structType->kind != NUR_TYPEKIND_STRUCT)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "NUR_Type_AddField takes a struct, and a field that "
                          "NUR_Shader_AddFieldSymbol has made");
    // Checked through arrays, typedefs and nested structs, so that a struct always has a finite
    // size and walks over its members end.
    if (contains(shader, typeAt(shader, field->typeId), structType)) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the member '%s' would put a struct into itself", nameOf(field));
    }
    // A field gets its info on joining a struct, so one that has it is already a member and can't
    // be added again, here or elsewhere.
    if (field->fieldInfo) return refuseMember(shader, structType, field->nameId);
    TZC_MM* mm = &shader->pool.mm;
    auto* info = alloc<NUR_FieldInfo>(mm);
    if (!info) return TZC_ERR_OUT_OF_MEMORY;
    *info = {.offset = -1, .arrayStride = -1, .matrixStride = -1, .alignment = -1};

    if (!structType->fields) {
        TZC_TRY(NUR_IdList_Init(mm, 8, &structType->fields));
    }
    TZC_TRY(NUR_IdList_Add(structType->fields, fieldSymbolId));
    // Comes last: if the list can't grow, the field still counts as free and may be added again.
    field->fieldInfo = info;
    return TZC_OK;
}

// Returns the id directly, so any failure shows as NUR_TYPE_UNKNOWN. A length of 4 gives an array
// of four with stride 0; kNoArray gives the composed type itself.
uint32_t NUR_Shader_ComposeNonOpaqueArrayType(NUR_Shader* shader, uint32_t componentTypeId,
                                              uint32_t componentCount, uint32_t columnCount,
                                              uint32_t arrayLength) {
    const uint32_t typeId =
        NUR_TypeId_ComposeNonOpaqueType(componentTypeId, componentCount, columnCount);
    if (arrayLength == kNoArray || typeId == NUR_TYPE_UNKNOWN) return typeId;
    uint32_t arrayId;
    const TZC_ERR err =
        NUR_Shader_AddArrayType(shader, typeId, arrayLength, /*stride=*/0, &arrayId);
    return err ? uint32_t{NUR_TYPE_UNKNOWN} : arrayId;
}
