// The uniforms and uniform blocks that the compiler adds for itself: constants, addresses, and the
// two blocks that take what does not fit into constant registers.
#include <algorithm>
#include <cstdio>

#include "nur/refusal.h"
#include "nur/symbol/names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/destroyed.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Makes the uniforms that the compiler itself needs, and gives back the existing one when a shader
// already has it. Single address or value uniforms are looked up by name, constants by their
// value, and the two blocks by an index or a flag kept in the shader. A block comes with a uniform
// for its address, and each of the two records where the other is. Constants are stored in the
// shader first, and a uniform then refers to them by id, alone or as an array.
NUR_Uniform* getCompilerUniform(NUR_Shader* shader, const char* name, uint32_t typeId,
                                uint32_t uniformKind, uint32_t precision) {
    NUR_Symbol* symbol = NUR_Shader_FindSymbolByName(shader, NUR_SYM_UNIFORM, name);
    // Kind and precision are set on a new uniform only. One that is found keeps its own type, even
    // if the caller now asks for another.
    if (!symbol) {
        const NUR_Type* type = typeAt(shader, typeId);
        if (NUR_Shader_AddCompilerUniform(shader, name, type, &symbol) != TZC_OK) return nullptr;
        symbol->storageClass = uniformKind;
        symbol->precision = precision;
    }
    return symbol->uniform;
}

// What differs between the default block and the block of constants; addCompilerBlock() does the
// rest alike for both.
struct CompilerBlock {
    const char* name;
    const char* addressName;
    uint32_t addressTypeId;
    // Added to the block's symbol. NUR_Shader_GetConstantUBO() later recognises its block by this
    // flag.
    uint32_t flags;
};

// Adds a struct type, a block of that type and a uniform for the block's address, then links the
// two symbols. The outputs are set only on success; what was added before a failed step is not
// taken back.
TZC_ERR addCompilerBlock(NUR_Shader* shader, const CompilerBlock& wanted, NUR_Symbol** outBlock,
                         NUR_Symbol** outAddress) {
    uint32_t nameId, typeId, blockId;
    TZC_TRY(NUR_Shader_AddString(shader, wanted.name, &nameId));
    TZC_TRY(NUR_Shader_AddStructType(shader, /*isUnion=*/false, nameId, /*allowDuplicate=*/false,
                                     &typeId));
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_UBO, nameId, typeAt(shader, typeId),
                                 NUR_UNIFORM_PLAIN, &blockId));
    NUR_Symbol* address;
    TZC_TRY(NUR_Shader_AddCompilerUniform(shader, wanted.addressName,
                                          typeAt(shader, wanted.addressTypeId), &address));

    NUR_Symbol* block = symbolAt(shader, blockId);
    block->addressSpace = NUR_ADDRSPACE_CONSTANT;
    block->qualifier = NUR_QUALIFIER_CONST;
    block->flags |= NUR_SYMFLAG_COMPILER_GEN | wanted.flags;
    block->layoutFlags = NUR_LAYOUT_PACKED;
    block->uniformBlock->uniformId = address->id;

    address->storageClass = NUR_UNIFORM_UNIFORM_BLOCK_ADDR;
    address->precision = NUR_PRECISION_HIGH;
    // The address finds the block by its place in shader->uniformBlocks, while the block finds the
    // address by symbol id.
    address->uniform->blockIndex = static_cast<int16_t>(block->uniformBlock->blockIndex);
    *outBlock = block;
    *outAddress = address;
    return TZC_OK;
}

// Either output may be null, for callers that want only the block or only the address.
void returnBlock(NUR_Symbol* block, NUR_Symbol* address, NUR_Symbol** outBlock,
                 NUR_Symbol** outAddress) {
    if (outBlock) *outBlock = block;
    if (outAddress) *outAddress = address;
}

// Under a new name. The caller gives it its value.
TZC_ERR addInitializedUniform(NUR_Shader* shader, uint32_t typeId, NUR_Symbol** outSymbol) {
    uint32_t nameId, id;
    TZC_ERR err;
    // The counter rises with each try, so a taken name leads to the next number: after
    // "#sh1_const_0" comes "#sh1_const_1". Any other error ends the loop.
    do {
        TZC_TRY(addFormattedString(shader, &nameId, "#sh%u_const_%u", shader->kind,
                                   shader->constUniformCount++));
        err = NUR_Shader_AddSymbol(shader, NUR_SYM_UNIFORM, nameId, typeAt(shader, typeId),
                                   NUR_UNIFORM_PLAIN, &id);
    } while (err == TZC_ERR_ALREADY_PRESENT);
    if (err) return err;
    *outSymbol = symbolAt(shader, id);
    (*outSymbol)->flags |= NUR_SYMFLAG_COMPILER_GEN | NUR_UNIFLAG_INITIALIZED;
    return TZC_OK;
}

// Each id must name a constant of exactly the element type; a constant of another type is refused,
// not converted.
TZC_ERR checkElements(const NUR_Shader* shader, uint32_t typeId,
                      std::span<const uint32_t> constIds) {
    for (const uint32_t id : constIds) {
        const NUR_Const* constant = constantAt(shader, id);
        if (constant && constant->typeId == typeId) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "an array of constants names %u, which is no constant of the type %s: "
                          "NUR_Shader_AddConstant makes one and gives its id",
                          id, builtinType(typeId).name);
    }
    return TZC_OK;
}

// Whether a uniform that the compiler made has just these values, and is still read as a uniform.
// One that was moved into a block is loaded from there.
bool holdsArray(const NUR_Symbol* symbol, uint32_t typeId, std::span<const uint32_t> constIds) {
    constexpr uint32_t kOwnConstant = NUR_SYMFLAG_COMPILER_GEN | NUR_UNIFLAG_INITIALIZED;
    constexpr uint32_t kMoved = NUR_UNIFLAG_MOVED_TO_DUBO | NUR_UNIFLAG_MOVED_TO_CUBO;
    // The same type id means the same number of elements, so the uniform has as many ids as are
    // compared here. That test has to come before the comparison.
    return symbol && symbol->kind == NUR_SYM_UNIFORM && symbol->typeId == typeId &&
           (symbol->flags & (kOwnConstant | kMoved)) == kOwnConstant && symbol->uniform->constIds &&
           std::ranges::equal(constIds, std::span(symbol->uniform->constIds, constIds.size()));
}

}  // namespace

// Gives a uniform and the swizzle that reads the constant from it. A new uniform is added only if
// none at hand holds the components.
TZC_ERR NUR_Shader_AddConstantUniform(NUR_Shader* shader, const NUR_Const* constant,
                                      NUR_Uniform** outUniform, uint32_t* outSwizzle) {
    // An array's uniform holds a constant for each element.
    if (!constant || !isBuiltinType(constant->typeId) || !outUniform || !outSwizzle)
        return TZC_ERR_INVALID_ARGUMENT;
    NUR_Uniform* held;
    // A wider uniform can serve: if one holds the words 5, 6, 7, 8 and 6 is wanted, the swizzle
    // selects component 1 in all four channels, which is 0x55.
    if (NUR_Shader_FindConstUniform(shader, constant, &held, outSwizzle)) {
        *outUniform = held;
        return TZC_OK;
    }
    uint32_t constId;
    TZC_TRY(NUR_Shader_AddConstant(shader, constant->typeId, &constant->value, &constId));
    NUR_Symbol* symbol;
    TZC_TRY(addInitializedUniform(shader, constant->typeId, &symbol));
    symbol->uniform->constId = constId;
    *outUniform = symbol->uniform;
    *outSwizzle = NUR_TypeId_Conv2Swizzle(constant->typeId);
    return TZC_OK;
}

// Gives a uniform whose elements are the constants named by constIds, in that order. An equal
// array that the compiler made earlier is shared.
TZC_ERR NUR_Shader_AddConstantArray(NUR_Shader* shader, uint32_t elementTypeId,
                                    const uint32_t* constIds, uint32_t count,
                                    NUR_Symbol** outUniform) {
    if (!isBuiltinType(elementTypeId) || !count || !constIds || !outUniform) {
        return TZC_REFUSE(
            TZC_ERR_INVALID_ARGUMENT,
            "NUR_Shader_AddConstantArray takes a built-in type, one constant or more, "
            "and a place for the uniform");
    }
    TZC_TRY(checkOwner(shader, "an array of constants"));
    // Checked before the array type is added, so a wrong id adds nothing to the shader.
    TZC_TRY(checkElements(shader, elementTypeId, {constIds, count}));
    uint32_t typeId;
    TZC_TRY(NUR_Shader_AddArrayType(shader, elementTypeId, count, /*stride=*/0, &typeId));
    for (uint32_t id : idsOf(shader->uniforms)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (!holdsArray(symbol, typeId, {constIds, count})) continue;
        *outUniform = symbol;
        return TZC_OK;
    }
    // The uniform gets its own copy of the ids, from the shader's pool, and does not depend on the
    // caller's array. It is allocated first, so that running out of memory here leaves no
    // initialized uniform without its constants.
    uint32_t* ids = allocArray<uint32_t>(&shader->pool.mm, count);
    if (!ids) return TZC_ERR_OUT_OF_MEMORY;
    std::copy_n(constIds, count, ids);
    TZC_TRY(addInitializedUniform(shader, typeId, outUniform));
    (*outUniform)->uniform->constIds = ids;
    return TZC_OK;
}

// For a name already taken, this returns TZC_ERR_ALREADY_PRESENT and still gives the existing
// symbol, which is not marked as the compiler's. A caller that accepts such a symbol has to test
// for that code.
TZC_ERR NUR_Shader_AddCompilerUniform(NUR_Shader* shader, const char* name, const NUR_Type* type,
                                      NUR_Symbol** outSymbol) {
    if (!outSymbol) return TZC_ERR_INVALID_ARGUMENT;
    uint32_t id;
    const TZC_ERR err =
        NUR_Shader_AddSymbolWithName(shader, NUR_SYM_UNIFORM, name, type, NUR_UNIFORM_PLAIN, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    *outSymbol = symbolAt(shader, id);
    if (!err) (*outSymbol)->flags |= NUR_SYMFLAG_COMPILER_GEN;
    return err;
}

// Added at the first call and found by its name afterwards; null if it cannot be added.
NUR_Uniform* NUR_Shader_GetConstBorderValueUniform(NUR_Shader* shader) {
    return getCompilerUniform(shader, "$ConstBorderValue", NUR_TYPE_UINT_X4,
                              NUR_UNIFORM_CONST_BORDER_VALUE, NUR_PRECISION_DEFAULT);
}

// The bounds take two more components of the address. hasBounds counts only in the call that adds
// the uniform.
NUR_Uniform* NUR_Shader_GetTempRegSpillMemAddrUniform(NUR_Shader* shader, uint32_t hasBounds) {
    // Room enough: 20 characters, at most 10 digits and the terminating zero make 31.
    char name[40];
    std::snprintf(name, sizeof(name), "#TempRegSpillMemAddr%u", shader->id);
    NUR_Uniform* uniform =
        getCompilerUniform(shader, name, hasBounds ? NUR_TYPE_UINT_X3 : NUR_TYPE_UINT,
                           NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS, NUR_PRECISION_HIGH);
    // Set at every call, so a uniform that was there before is marked as used too.
    if (uniform) symbolAt(shader, uniform->symbolId)->flags |= NUR_UNIFLAG_USED;
    return uniform;
}

// With create at 0 and no block yet, this still returns TZC_OK and sets the outputs to null, so
// callers must test the block itself.
TZC_ERR NUR_Shader_GetDefaultUBO(NUR_Shader* shader, uint32_t create, NUR_Symbol** outBlock,
                                 NUR_Symbol** outAddressUniform) {
    NUR_Symbol* block = nullptr;
    NUR_Symbol* address = nullptr;
    // An index at or past the end of the list stands for a shader without a default block.
    if (shader->defaultUboIndex < shader->uniformBlocks.count) {
        block = symbolAt(shader, shader->uniformBlocks.ids[shader->defaultUboIndex]);
        address = symbolAt(shader, block->uniformBlock->uniformId);
    } else if (create) {
        // Whoever wants the bounds widens the address: NUR_Shader_SetAddrUniformType().
        constexpr CompilerBlock kDefault = {"#DefaultUBO", "#DefaultUBO", NUR_TYPE_UINT,
                                            NUR_UBOFLAG_DEFAULT_BLOCK};
        TZC_TRY(addCompilerBlock(shader, kDefault, &block, &address));
        // Later calls find the block through this index.
        shader->defaultUboIndex = block->uniformBlock->blockIndex;
    }
    returnBlock(block, address, outBlock, outAddressUniform);
    return TZC_OK;
}

// Unlike the default block, this one is added whenever it is missing. It is searched for by its
// flag, not by constUboIndex.
TZC_ERR NUR_Shader_GetConstantUBO(NUR_Shader* shader, NUR_Symbol** outBlock,
                                  NUR_Symbol** outAddressUniform) {
    for (uint32_t id : idsOf(shader->uniformBlocks)) {
        NUR_Symbol* block = symbolAt(shader, id);
        if (!(block->flags & NUR_UBOFLAG_CONSTANT_BLOCK)) continue;
        returnBlock(block, symbolAt(shader, block->uniformBlock->uniformId), outBlock,
                    outAddressUniform);
        return TZC_OK;
    }
    // A robust address comes with its bounds.
    const bool isRobust = shader->flags2 & NUR_SHADERFLAG2_ROBUST_ADDRESSES;
    const CompilerBlock wanted = {"#ConstantUBO", "#ConstantUBO_addr",
                                  isRobust ? uint32_t{NUR_TYPE_UINT_X3} : uint32_t{NUR_TYPE_UINT},
                                  NUR_UBOFLAG_CONSTANT_BLOCK};
    NUR_Symbol* block;
    NUR_Symbol* address;
    TZC_TRY(addCompilerBlock(shader, wanted, &block, &address));
    // Set only when the block is new; a block found above is returned as it stands.
    block->uniformBlock->flags |= NUR_BLOCK_CONSTANTS;
    shader->constUboIndex = block->uniformBlock->blockIndex;
    shader->isConstSpilled = 1;
    returnBlock(block, address, outBlock, outAddressUniform);
    return TZC_OK;
}
