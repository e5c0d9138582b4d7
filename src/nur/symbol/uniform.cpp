// Uniforms: finding them, and the types of those that hold addresses and push constants.
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

// Null for a null symbol as well as for one that hasUniform() turns down, so the result of a
// lookup may be passed in unchecked, as NUR_Shader_FindUniformByIndex() does.
NUR_Uniform* NUR_Symbol_GetUniformPointer(const NUR_Shader*, const NUR_Symbol* symbol) {
    return symbol && hasUniform(symbol) ? symbol->uniform : nullptr;
}

// Searches in the order of the shader's list, so the first one wins if several have the same
// index. Symbols without a uniform are passed over.
NUR_Uniform* NUR_Shader_FindUniformByIndex(const NUR_Shader* shader, uint32_t physicalIndex) {
    for (uint32_t id : idsOf(shader->uniforms)) {
        NUR_Uniform* uniform = NUR_Symbol_GetUniformPointer(shader, symbolAt(shader, id));
        if (uniform && uniform->physicalIndex == physicalIndex) return uniform;
    }
    return nullptr;
}

// Gives a symbol that holds addresses four unsigned integers for each address. Any other symbol
// keeps its type, and that counts as success.
TZC_ERR NUR_Shader_SetAddrUniformType(NUR_Shader* shader, NUR_Symbol* symbol) {
    const bool isAddress = symbol->kind == NUR_SYM_UNIFORM &&
                           (symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR ||
                            symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR ||
                            symbol->storageClass == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS);
    if (!isAddress) return TZC_OK;
    uint32_t typeId = NUR_TYPE_UINT_X4;
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    // An array keeps its outer length: one of 3 elements becomes an array of 3 NUR_TYPE_UINT_X4,
    // whatever its elements were.
    if (type && type->kind == NUR_TYPEKIND_ARRAY) {
        TZC_TRY(NUR_Shader_AddArrayType(shader, NUR_TYPE_UINT_X4, arrayLengthOf(type), /*stride=*/0,
                                        &typeId));
    }
    // Set only now, so the symbol keeps its old type when the array type can't be added.
    symbol->typeId = typeId;
    return TZC_OK;
}

// True as soon as one member, at any depth of nested structs, is an array or matrix with rows of
// fewer than three channels. An array of floats is enough for that, while an array of
// four-component vectors or a single float is not.
uint32_t NUR_Shader_TreatPushConstantAsBuffer(const NUR_Shader* shader, const NUR_Type* blockType) {
    for (uint32_t id : fieldsOf(blockType)) {
        const NUR_Symbol* member = symbolAt(shader, id);
        const NUR_Type* type = member ? typeAt(shader, member->typeId) : nullptr;
        bool isIndexed = type && type->kind == NUR_TYPEKIND_MATRIX;
        // Goes through all dimensions of an array down to the element, whose rows decide.
        while (type && type->kind == NUR_TYPEKIND_ARRAY) {
            isIndexed = true;
            type = typeAt(shader, type->baseTypeId);
        }
        if (!type) continue;
        if (type->kind == NUR_TYPEKIND_STRUCT) {
            if (NUR_Shader_TreatPushConstantAsBuffer(shader, type)) return true;
        } else if (isIndexed && isBuiltinType(type->typeId)) {
            // Rows this narrow lie closer together in memory than registers do.
            if (builtinType(builtinType(type->typeId).rowTypeId).channels < 3) return true;
        }
    }
    return false;
}
