// Uniforms become symbols. Code reads the leaves of a structure, so each leaf is a symbol of its
// own, and besides a field in the structure's type. With
//
//     struct Light { vec4 place; vec4 color; };
//     uniform Light lights[2];
//
// the legacy shader has these records:
//
//     lights                  a symbol, whose type is an array of 2 structures
//       lights[0]             nothing: it only says what the structure holds
//         lights[0].place     a symbol, and the field `place`
//         lights[0].color     a symbol, and the field `color`
//       lights[1]             nothing
//         lights[1].place     a symbol
//         lights[1].color     a symbol
//
// Every symbol remembers the position of its record for the way back.
#include "legacy/convert/uniforms.h"

namespace tzc::convert {
namespace {

constexpr FlagPair kUniformFlags[] = {
    {ztUNIFORM_FLAG_ATOMIC_COUNTER, NUR_UNIFLAG_ATOMIC_COUNTER},
    {ztUNIFORM_FLAG_BUILTIN, NUR_SYMFLAG_BUILTIN},
    {ztUNIFORM_FLAG_COMPILER_MADE, NUR_SYMFLAG_COMPILER_GEN},
    {ztUNIFORM_FLAG_USED_IN_SHADER, NUR_UNIFLAG_USED},
    {ztUNIFORM_FLAG_USED_IN_LTC, NUR_UNIFLAG_USED_IN_LTC},
    {ztUNIFORM_FLAG_FORCED_ACTIVE | ztUNIFORM_FLAG_HAS_SAMPLER_NUMBER, NUR_UNIFLAG_FORCED_ACTIVE},
    {ztUNIFORM_FLAG_BUFFER_SAMPLER, NUR_UNIFLAG_SAMPLER_AS_CONST},
    {ztUNIFORM_FLAG_STATICALLY_USED, NUR_SYMFLAG_STATICALLY_USED},
};

// Each kernel of a program may have brought a uniform of its own for the address of one memory. The
// first that code reads stands for all of them, and only that one is converted.
uint32_t standInFor(const ztSHADER* shader, uint32_t position) {
    const uint32_t kind = sl::kindOf(shader->uniforms[position]);
    if (kind != ztUNIFORM_KIND_LOCAL_ADDRESS && kind != ztUNIFORM_KIND_PRIVATE_ADDRESS)
        return position;
    const ztUNIFORM* read = uniformsOf(shader).find([kind](const ztUNIFORM* other) {
        return sl::kindOf(other) == kind && other->flags & sl::kUsedAnywhere;
    });
    return read ? sl::uniformPosition(shader, read->index) : position;
}

// A storage block is known by its own name, and not by that of the uniform with its address. By
// these names the passes know the memories in which each work group, or each work item, has a part.
const char* nameOf(const ztSHADER* shader, const ztUNIFORM* uniform) {
    if (sl::kindOf(uniform) == ztUNIFORM_KIND_LOCAL_ADDRESS) return "#sh_local_address";
    if (sl::kindOf(uniform) == ztUNIFORM_KIND_PRIVATE_ADDRESS) return "#private_address";
    const ztSTORAGE_BLOCK* block =
        storageBlocksOf(shader).at(sl::standsForStorageBlock(uniform) ? uniform->blockIndex : -1);
    return block ? nameInNur(block) : uniform->name;
}

// Stored shaders may have location 0 for what the application did not declare: it would clash. So
// would a structure with its first member.
void setLocation(const Conversion& c, NUR_Symbol* symbol, const ztUNIFORM* uniform) {
    const ztUNIFORM* member =
        sl::isStruct(uniform) ? uniformsOf(c.shader).at(uniform->firstChild) : nullptr;
    const bool isLocated = sl::isDeclared(uniform) && !(member && member->location != -1);
    symbol->location = isLocated ? uniform->location : -1;
    if (symbol->location != -1) symbol->layoutFlags |= NUR_LAYOUT_HAS_LOCATION;
}

// `block` is the uniform block that it is a member of, or null.
void setFlags(NUR_Symbol* symbol, const ztUNIFORM* uniform, const ztUNIFORM_BLOCK* block) {
    symbol->flags |= translateFlags(uniform->flags, kUniformFlags);
    if (uniform->parent != -1) symbol->flags |= NUR_SYMFLAG_FIELD;
    if (uniform->category == ztUNIFORM_BLOCK_ADDRESS) symbol->flags |= NUR_UNIFLAG_ALWAYS_IN_DUB;
    if (block && sl::nameOf(block) == ztDEFAULT_UBO_NAME)
        NUR_Symbol_SetFlag(symbol, NUR_UNIFLAG_MOVING_TO_DUBO);
    // A value that is known now need not wait for the load.
    if (uniform->flags & ztUNIFORM_FLAG_LOAD_TIME_CONSTANT &&
        !(uniform->flags & ztUNIFORM_FLAG_INITIALIZED))
        symbol->flags |= NUR_UNIFLAG_LOAD_TIME_CONST;
}

TZC_ERR fillRecord(Conversion& c, uint32_t position, NUR_Uniform* record) {
    const ztUNIFORM* uniform = c.shader->uniforms[position];
    record->physicalIndex = position;
    record->blockIndex = uniform->category == ztUNIFORM_BLOCK_MEMBER ? uniform->blockIndex : -1;
    record->groupEnd = c.indexingEnds[position];
    record->swizzle = uniform->swizzle;
    record->address = uniform->address;
    record->offset = uniform->offset;
    // A sampler may have been given a number, which counts in place of `physical`.
    record->requestedReg = uniform->binding == -1 ? uniform->physical : uniform->binding;
    // A pipeline leaves it the room that it had before.
    if (uniform->flags & ztUNIFORM_FLAG_FORCED_ACTIVE && uniform->usedArraySize)
        record->usedCount = static_cast<int32_t>(uniform->usedArraySize);
    // Bit 0 says that it holds an address, bit 1 that the source declares it as a pointer.
    record->isPointer =
        (uniform->stageBits.isPointer ? 1 : 0) | (uniform->flags & ztUNIFORM_FLAG_POINTER ? 2 : 0);
    const ztKERNEL_FUNCTION* kernel = c.shader->currentKernelFunction;
    if (isOpenClKernel(c.nur) && kernel && uniform->index < kernel->uniformArgumentCount)
        record->bindingKey = uniform->index;
    const bool hasDeclaredType =
        record->isPointer || sl::dataFormatOf(uniform) >= ztUNIFORM_NAMED_STRUCT;
    return hasDeclaredType ? declaredArgumentType(c, uniform, record->isPointer, &record->typeId)
                           : TZC_OK;
}

TZC_ERR _tzcConv_ConvertUniform(Conversion& c, uint32_t position) {
    const ztUNIFORM* uniform = c.shader->uniforms[position];
    const bool isMember = uniform->category == ztUNIFORM_BLOCK_MEMBER;
    const ztUNIFORM_BLOCK* block =
        uniformBlocksOf(c.shader).at(isMember ? uniform->blockIndex : -1);
    const uint32_t symbolKind = symbolKindOf(uniform);
    const uint32_t kind = uniformKindOf(uniform);
    uint32_t nameId, typeId;
    TZC_TRY(NUR_Shader_AddString(c.nur, nameOf(c.shader, uniform), &nameId));
    TZC_TRY(typeOfUniform(c, uniform, &typeId));
    // Two blocks may have members of one name.
    if (block && NUR_Shader_FindSymbolByNameId(c.nur, symbolKind, nameId))
        TZC_TRY(_tzcConv_MakeScopedName(c, block->name, uniform->name, &nameId));
    NUR_Symbol*& symbol = c.uniforms[position];
    TZC_TRY(addNumberedSymbol(c, symbolKind, nameId, uniform->index, typeId, kind, &symbol));
    describeUniform(symbol, uniform);
    symbol->addressSpace = addressSpaceOf(kind);
    symbol->binding = uniform->bindingPoint;
    setLocation(c, symbol, uniform);
    setFlags(symbol, uniform, block);
    TZC_TRY(fillRecord(c, position, symbol->uniform));

    const bool holdsValue = symbolKind == NUR_SYM_UNIFORM || symbolKind == NUR_SYM_SAMPLER_T;
    const bool hasValue = uniform->flags & ztUNIFORM_FLAG_INITIALIZED && holdsValue &&
                          sl::hasTypeId(uniform);  // that of a structure lies in its leaves
    return hasValue ? convertInitialValue(c, uniform, symbol) : TZC_OK;
}

// A counter to its buffer, and a sampler to the uniforms that hold its sizes.
void linkUniform(Conversion& c, const ztUNIFORM* uniform, NUR_Symbol* symbol) {
    if (const NUR_Symbol* buffer = symbolIn(c.uniforms, uniform->counterBuffer))
        symbol->uniform->linkedSymbol = buffer->id;
    const bool isLod = uniform->category == ztUNIFORM_LOD_MIN_MAX;
    NUR_Symbol* sampler = symbolIn(c.uniforms, uniform->parent);
    if (!sampler || (!isLod && uniform->category != ztUNIFORM_LEVEL_BASE_SIZE)) return;
    auto& companions = sampler->uniform->sampler;
    (isLod ? companions.lodMinMaxId : companions.levelBaseSizeId) = symbol->id;
    symbol->uniform->linkedSymbol = sampler->id;
    ztUNIFORM* parent = c.shader->uniforms[uniform->parent];
    parent->flags |= ztUNIFORM_FLAG_HAS_COMPANIONS;
    sampler->flags |= NUR_UNIFLAG_USED_IN_TEXTURE_SIZE;
    if (!(parent->flags & sl::kUsedAnywhere) && uniform->flags & sl::kUsedAnywhere)
        sampler->flags |= NUR_UNIFLAG_IMPLICITLY_USED;
}

}  // namespace

TZC_ERR convertUniforms(Conversion& c) {
    TZC_TRY(c.indexingEnds.resize(c.uniforms.size()));
    if (failed(sl::findIndexingEnds(c.shader, {c.indexingEnds.data(), c.indexingEnds.size()})))
        return TZC_ERR_OUT_OF_MEMORY;
    for (uint32_t position = 0; position < c.uniforms.size(); ++position) {
        const ztUNIFORM* uniform = c.shader->uniforms[position];
        if (!uniform || standInFor(c.shader, position) != position) continue;
        // A structure within another one, or in a block, is only a field in the type of that.
        const bool isOutermost = uniform->parent == -1 && uniform->blockIndex == -1;
        if (sl::hasTypeId(uniform) || isOutermost) TZC_TRY(_tzcConv_ConvertUniform(c, position));
    }
    for (uint32_t position = 0; position < c.uniforms.size(); ++position) {
        const ztUNIFORM* uniform = c.shader->uniforms[position];
        if (c.uniforms[position])
            linkUniform(c, uniform, c.uniforms[position]);
        else if (uniform)
            c.uniforms[position] = c.uniforms[standInFor(c.shader, position)];
    }
    return TZC_OK;
}

}  // namespace tzc::convert
