// Brings the uniforms of a NUR shader back to its legacy twin. The physicalIndex of a NUR uniform
// is the position of its legacy counterpart. A uniform that a pass has made has none, and gets one
// here if somebody needs it:
//
//     addDefaultBlock, addConstantBlock   addresses of the blocks to which passes move uniforms
//     addCounterpart                      what the driver must fill
//     addConstantCounterpart              constants that the legacy generator loads
//
// The default block comes before the uniforms, since updateUniform() makes some its members.
#include <cstring>

#include "config/gates.h"
#include "hwpass/uniform_blocks/stage_uniforms.h"
#include "legacy/convert/back/back.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/members/tables.h"
#include "legacy/shader/memory.h"
#include "lower/operands.h"
#include "tzc/legacy/link.h"

namespace tzc::convert {

ztUNIFORM* counterpartOf(const ztSHADER* shader, const NUR_Symbol* symbol) {
    return symbol && hasUniform(symbol) ? uniformsOf(shader).at(symbol->uniform->physicalIndex)
                                        : nullptr;
}

namespace {

constexpr uint16_t kNoCounterpart = UINT16_MAX;

ztDESCRIPTION blockDescription() {
    ztDESCRIPTION description = {};
    description.category = ztVARIABLE_BLOCK;
    description.firstMember = description.nextBlock = description.prevBlock = description.parent =
        -1;
    description.arrayLength = 1;
    return description;
}

const NUR_UniformBlock* blockAt(const NUR_Shader* nur, uint32_t index) {
    if (index >= nur->uniformBlocks.count) return nullptr;
    return symbolAt(nur, nur->uniformBlocks.ids[index])->uniformBlock;
}

// For either of the blocks to which passes move uniforms: adds it, and ties the address to it.
ztSTATUS _tzcConvBack_AddDefaultBlock(ztSHADER* shader, NUR_Shader* nur,
                                      const NUR_UniformBlock* from, const char* name,
                                      ztUNIFORM_BLOCK** outBlock) {
    NUR_Symbol* address = symbolAt(nur, from->uniformId);
    if (!address) return ztSTATUS_INVALID_DATA;
    const ztDESCRIPTION description = blockDescription();
    TZC_TRY(ztSHADER_AddUniformBlock(shader, name, &description, ztBLOCK_LAYOUT_PACKED, -1, 0,
                                     outBlock));
    (*outBlock)->byteSize = from->dataSize;
    address->uniform->physicalIndex = sl::uniformPosition(shader, (*outBlock)->uniformIndex);
    return counterpartOf(shader, address) ? ztSTATUS_OK : ztSTATUS_INVALID_DATA;
}

ztSTATUS addDefaultBlock(ztSHADER* shader, NUR_Shader* nur) {
    const NUR_UniformBlock* from = blockAt(nur, nur->defaultUboIndex);
    if (!from || !from->memberCount) return ztSTATUS_OK;
    ztUNIFORM_BLOCK* block;
    TZC_TRY(_tzcConvBack_AddDefaultBlock(shader, nur, from, ztDEFAULT_UBO_NAME, &block));
    sl::release(block->members);
    block->memberCount = 0;

    // Loads may have got uniforms with addresses inside the block. The driver finds them in a
    // chain.
    const NUR_Symbol* address = symbolAt(nur, from->uniformId);
    ztUNIFORM* previous = counterpartOf(shader, address);
    while ((address = symbolAt(nur, address->uniform->plain.nextAddressId))) {
        ztUNIFORM* next;
        TZC_TRY(ztSHADER_AddUniform(shader, textAt(nur, address->nameId), ztTYPE_UINT,
                                    /*arrayLength=*/1, ztPRECISION_HIGH, &next));
        next->category = ztUNIFORM_BLOCK_ADDRESS;
        next->addressChainOffset = address->uniform->offset;
        next->blockIndex = block->index;
        next->flags |= ztUNIFORM_FLAG_COMPILER_MADE | ztUNIFORM_FLAG_USED_IN_SHADER;
        address->uniform->physicalIndex = sl::uniformPosition(shader, next->index);
        previous->addressChainNext = next;
        previous = next;
    }
    // The count grows as the members are found.
    return sl::allocate(nur->uniforms.count, &block->members);
}

// Each element of an array has a constant.
ztSTATUS storeConstants(const NUR_Shader* nur, const NUR_Symbol* symbol, std::span<uint8_t> data) {
    const NUR_Uniform* record = symbol->uniform;
    const NUR_Type* array = constArrayType(nur, *symbol, *record);
    uint64_t at = static_cast<uint32_t>(record->offset);
    for (uint32_t id : array ? std::span<const uint32_t>(record->constIds, arrayLengthOf(array))
                             : std::span<const uint32_t>(&record->constId, 1)) {
        const NUR_Const* constant = constantAt(nur, id);
        if (!constant || !isBuiltinType(constant->typeId)) return ztSTATUS_INVALID_DATA;
        const uint32_t size = builtinType(constant->typeId).byteSize;
        if (at + size > data.size() || size > sizeof constant->value) return ztSTATUS_INVALID_DATA;
        std::memcpy(&data[at], &constant->value, size);
        at += size;
    }
    return ztSTATUS_OK;
}

ztSTATUS addConstantBlock(ztSHADER* shader, NUR_Shader* nur) {
    const NUR_UniformBlock* from = blockAt(nur, nur->constUboIndex);
    if (!from) return ztSTATUS_OK;
    ztUNIFORM_BLOCK* block;
    TZC_TRY(_tzcConvBack_AddDefaultBlock(shader, nur, from, ztCONSTANT_UBO_NAME, &block));
    uint8_t* data;
    TZC_TRY(sl::allocate(from->dataSize, &data));
    sl::release(shader->constantUboData);
    shader->constantUboData = data;
    shader->constantUboPassBytes = from->dataSize;
    for (uint32_t id : idsOf(nur->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(nur, id);
        if (hasUniform(symbol) && symbol->flags & NUR_UNIFLAG_MOVED_TO_CUBO)
            TZC_TRY(storeConstants(nur, symbol, {data, from->dataSize}));
    }
    return ztSTATUS_OK;
}

struct MadeUniform {
    uint32_t kind;
    uint32_t type;
    uint32_t precision;
    uint32_t category;
};
constexpr MadeUniform kMadeUniforms[] = {
    {NUR_UNIFORM_LOD_MIN_MAX, ztTYPE_FLOAT_X4, ztPRECISION_MEDIUM, ztUNIFORM_LOD_MIN_MAX},
    {NUR_UNIFORM_LEVEL_BASE_SIZE, ztTYPE_INT_X4, ztPRECISION_MEDIUM, ztUNIFORM_LEVEL_BASE_SIZE},
    {NUR_UNIFORM_CONST_BORDER_VALUE, ztTYPE_UINT_X4, ztPRECISION_HIGH, ztUNIFORM_NORMAL},
    {NUR_UNIFORM_WORK_THREAD_COUNT, ztTYPE_USHORT, ztPRECISION_MEDIUM, ztUNIFORM_WORK_THREAD_COUNT},
    {NUR_UNIFORM_WORK_GROUP_COUNT, ztTYPE_USHORT, ztPRECISION_MEDIUM, ztUNIFORM_WORK_GROUP_COUNT},
    {NUR_UNIFORM_WORK_GROUP_ID_OFFSET, ztTYPE_UINT_X3, ztPRECISION_HIGH,
     ztUNIFORM_WORK_GROUP_ID_OFFSET},
    {NUR_UNIFORM_GLOBAL_INVOCATION_ID_OFFSET, ztTYPE_UINT_X3, ztPRECISION_HIGH,
     ztUNIFORM_GLOBAL_ID_OFFSET},
    {NUR_UNIFORM_VIEW_INDEX, ztTYPE_INT, ztPRECISION_HIGH, ztUNIFORM_VIEW_INDEX},
};

// The memory of spilled registers comes with the hardware states. But a driver that spreads the
// work groups over several chips, and so gives an offset for their ids, provides it itself. It
// learns of it by this block.
ztSTATUS addSpillBlock(ztSHADER* shader, const NUR_Shader* nur, NUR_Symbol* address) {
    if (!nur->isRegSpilled || !(shader->flags & ztSHADER_FLAG_GROUP_ID_OFFSET)) return ztSTATUS_OK;
    ztDESCRIPTION description = blockDescription();
    description.descIndex = 1;  // saved with the block; nothing in the library reads it
    description.precision = ztPRECISION_HIGH;
    ztSTORAGE_BLOCK* block;
    TZC_TRY(ztSHADER_AddStorageBlock(shader, textAt(nur, address->nameId), &description,
                                     ztBLOCK_LAYOUT_SHARED, &block));
    block->byteSize = nur->spillSize;
    address->uniform->physicalIndex = sl::uniformPosition(shader, block->uniformIndex);
    sl::setKind(counterpartOf(shader, address), ztUNIFORM_KIND_SPILL_ADDRESS);
    return ztSTATUS_OK;
}

// A kernel that reads an image with several samplers takes it from a uniform for each.
ztSTATUS addImageVariant(ztSHADER* shader, const NUR_Shader* nur, NUR_Symbol* symbol) {
    NUR_Uniform* record = symbol->uniform;
    const ztUNIFORM* image = counterpartOf(shader, symbolAt(nur, record->image.firstImageId));
    if (!image) return ztSTATUS_INVALID_DATA;
    ztUNIFORM* variant;
    TZC_TRY(ztSHADER_AddUniform(shader, textAt(nur, symbol->nameId), image->type, /*arrayLength=*/1,
                                image->precision, &variant));
    variant->category = ztUNIFORM_IMAGE_FOR_CL_IMAGE;
    variant->parent = image->index;  // its number, where other parents are positions
    variant->initializer[0] = record->image.boundSampler;
    record->physicalIndex = sl::uniformPosition(shader, variant->index);
    return ztSTATUS_OK;
}

// Only the uniforms that the driver must fill get one.
ztSTATUS addCounterpart(ztSHADER* shader, const NUR_Shader* nur, NUR_Symbol* symbol) {
    const uint32_t kind = symbol->storageClass;
    if (kind == NUR_UNIFORM_GL_IMAGE_FOR_IMAGE_T) return addImageVariant(shader, nur, symbol);
    if (kind == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS) return addSpillBlock(shader, nur, symbol);
    const MadeUniform* made = std::ranges::find(kMadeUniforms, kind, &MadeUniform::kind);
    if (made == std::end(kMadeUniforms)) return ztSTATUS_OK;
    int16_t parent = -1, lastChild = -1;
    if (kind == NUR_UNIFORM_LOD_MIN_MAX || kind == NUR_UNIFORM_LEVEL_BASE_SIZE) {
        const ztUNIFORM* sampler =
            counterpartOf(shader, symbolAt(nur, symbol->uniform->linkedSymbol));
        if (!sampler) return ztSTATUS_INVALID_DATA;
        parent = sl::uniformPosition(shader, sampler->index);
        for (const ztUNIFORM* child : childrenOf(shader, sampler))
            lastChild = sl::uniformPosition(shader, child->index);
    }
    // The levels are floats or integers, as the first query wants them. An array of samplers has an
    // element for each.
    const bool isFloat = builtinType(elementType(nur, symbol->typeId)).flags & NUR_BUILTIN_FLOAT;
    const NUR_Type* type = typeAt(nur, symbol->typeId);
    const bool isArray = type->kind == NUR_TYPEKIND_ARRAY;
    const int32_t length = isArray ? arrayLengthOf(type) : 1;
    symbol->uniform->physicalIndex = static_cast<uint16_t>(shader->uniformCount);
    return sl::declareUniform(
        shader, textAt(nur, symbol->nameId),
        {.type = kind == NUR_UNIFORM_LOD_MIN_MAX && !isFloat ? +ztTYPE_INT_X4 : made->type,
         .precision = made->precision,
         .arrayLengths = {&length, isArray},
         .category = made->category,
         .parent = parent,
         .prevSibling = lastChild},
        nullptr);
}

ztSTATUS addTable(ztSHADER* shader, const NUR_Shader* nur, const NUR_Symbol* symbol, uint32_t type,
                  ztUNIFORM** outUniform) {
    const std::span ids(symbol->uniform->constIds, arrayLengthOf(typeAt(nur, symbol->typeId)));
    const uint32_t channels = builtinType(elementType(nur, symbol->typeId)).channels;
    sl::Scratch<uint32_t> words;
    TZC_TRY(words.reserve(ids.size() * channels));
    for (const uint32_t id : ids) {
        const NUR_Const* constant = constantAt(nur, id);
        if (!constant) return ztSTATUS_INVALID_DATA;
        for (uint32_t i = 0; i < channels; ++i) TZC_TRY(words.push(constant->value.u32[i]));
    }
    return sl::addTable(shader, type, static_cast<uint32_t>(ids.size()), words.begin(), outUniform);
}

// The legacy generator loads the constants that passes have put into uniforms.
ztSTATUS addConstantCounterpart(ztSHADER* shader, const NUR_Shader* nur, NUR_Symbol* symbol) {
    NUR_Uniform* record = symbol->uniform;
    const uint32_t typeId = elementType(nur, symbol->typeId);
    if (record->physicalIndex != kNoCounterpart || !(symbol->flags & NUR_UNIFLAG_INITIALIZED) ||
        !isBuiltinType(typeId))
        return ztSTATUS_OK;
    const NUR_BuiltinTypeInfo& declared = builtinType(typeId);
    const uint32_t format = declared.flags & NUR_BUILTIN_FLOAT ? ztSL_FLOAT : ztSL_INT;
    uint32_t rows, type;
    ztTYPE_GetTypeAndRowsFromFormat(format, declared.channels, &rows, &type);
    ztUNIFORM* uniform;
    const NUR_Type* array = constArrayType(nur, *symbol, *record);
    TZC_TRY(array ? addTable(shader, nur, symbol, type, &uniform)
                  : ztSHADER_AddConstVectorUniform(shader, type, /*value=*/nullptr, &uniform));
    record->physicalIndex = sl::uniformPosition(shader, uniform->index);
    return ztSTATUS_OK;
}

// The legacy generator gives a uniform as many components as its type has, and robust access has
// put bounds behind the addresses.
void makeRoomForBounds(ztSHADER* shader, const NUR_Shader* nur, const NUR_Symbol* symbol) {
    ztUNIFORM* uniform = counterpartOf(shader, symbol);
    if (!uniform) return;
    const uint32_t typeId = elementType(nur, symbol->typeId);
    const bool isWide = typeId == NUR_TYPE_UINT_X4 || typeId == NUR_TYPE_ATOMIC_UINT_X4;
    if (!isWide || sl::typeInfoOf(uniform).components == NUR_CHANNEL_COUNT) return;
    uniform->type = ztTYPE_UINT_X4;
    uniform->flags |= ztUNIFORM_FLAG_HAS_BOUNDS;
}

ztSTATUS moveToDefaultBlock(ztSHADER* shader, ztUNIFORM* uniform, const NUR_Symbol* symbol) {
    ztUNIFORM_BLOCK* block = uniformBlocksOf(shader).at(shader->defaultUboIndex);
    if (!block || !block->members) return ztSTATUS_INVALID_DATA;
    block->members[block->memberCount++] = uniform;
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    uniform->category = ztUNIFORM_BLOCK_MEMBER;
    uniform->blockIndex = shader->defaultUboIndex;
    uniform->offset = symbol->uniform->offset;
    uniform->flags |= ztUNIFORM_FLAG_IN_DEFAULT_BLOCK;
    const uint32_t stride = _tzcUF_GetElementStride(symbol);
    if (uniform->arrayLength > 1) uniform->elementStride = type.rows * stride;
    if (type.rows > 1)
        uniform->vectorStride = uniform->stageBits.isRowMajor ? type.rows * 4 : stride;
    return ztSTATUS_OK;
}

ztSTATUS updateUniform(ztSHADER* shader, const NUR_Shader* nur, NUR_Symbol* symbol) {
    const NUR_Uniform* record = symbol->uniform;
    if (record->physicalIndex == kNoCounterpart) TZC_TRY(addCounterpart(shader, nur, symbol));
    ztUNIFORM* uniform = counterpartOf(shader, symbol);
    if (!uniform) return ztSTATUS_OK;
    if (symbol->flags & NUR_UNIFLAG_MOVED_TO_DUBO)
        TZC_TRY(moveToDefaultBlock(shader, uniform, symbol));
    uniform->flags &= ~uint32_t{ztUNIFORM_FLAG_USED_IN_SHADER};
    if (symbol->flags & NUR_UNIFLAG_USED) uniform->flags |= ztUNIFORM_FLAG_USED_IN_SHADER;
    if (symbol->flags & NUR_UNIFLAG_INITIALIZED && !constArrayType(nur, *symbol, *record)) {
        if (const NUR_Const* constant = constantAt(nur, record->constId)) {
            std::copy_n(constant->value.u32, 4, uniform->initializer);
            uniform->flags |= ztUNIFORM_FLAG_INITIALIZED;
        }
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS updateUniforms(ztSHADER* shader, NUR_Shader* nur, uint32_t linkFlags, bool keepsCode) {
    TZC_TRY(addDefaultBlock(shader, nur));
    TZC_TRY(addConstantBlock(shader, nur));
    for (uint32_t id : idsOf(nur->uniforms)) {
        NUR_Symbol* symbol = symbolAt(nur, id);
        if (!hasUniform(symbol)) continue;
        if (!keepsCode) TZC_TRY(addConstantCounterpart(shader, nur, symbol));
        TZC_TRY(updateUniform(shader, nur, symbol));
        if (!keepsCode && (linkFlags & ztLINK_ROBUST_ACCESS))
            makeRoomForBounds(shader, nur, symbol);
    }
    return ztSTATUS_OK;
}

void mapUniforms(ztSHADER* shader, const NUR_Shader* nur, uint32_t linkFlags) {
    shader->flags |= ztSHADER_FLAG_UNIFORMS_MAPPED;
    const bool dumps = ztGetOptimizerOption()[ztOPTION_DUMP_UNIFORM];
    if (dumps) ztoOS_Print("NUR Uniform Mapping(id:%d): \n", static_cast<int>(nur->id));
    for (uint32_t id : idsOf(nur->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(nur, id);
        ztUNIFORM* uniform = counterpartOf(shader, symbol);
        if (!uniform) continue;
        const NUR_Uniform* record = symbol->uniform;
        uniform->physical = record->hwReg;
        uniform->binding = -1;  // from now on `physical` holds
        uniform->swizzle = record->swizzle;
        // With its bounds an address fills a register. Without them it does so too where a uniform
        // that wide was split from the same declaration, for all of these get the same channels.
        const bool isAddress =
            uniform->category == ztUNIFORM_BLOCK_ADDRESS || uniform->type == ztTYPE_ATOMIC_UINT;
        uniform->flags &= ~uint32_t{ztUNIFORM_FLAG_HAS_BOUNDS};  // those of an earlier link
        if (linkFlags & ztLINK_ROBUST_ACCESS && isAddress && record->hwReg >= 0 &&
            record->swizzle == NUR_SWIZZLE_XYZW)
            uniform->flags |= ztUNIFORM_FLAG_HAS_BOUNDS;
        uniform->address = record->address;
        uniform->usedArraySize = record->usedCount;
        const NUR_Symbol* buffer = symbolAt(nur, record->linkedSymbol);
        const bool counts =
            symbol->flags & NUR_UNIFLAG_ATOMIC_COUNTER && counterpartOf(shader, buffer);
        uniform->counterBuffer = counts ? buffer->uniform->physicalIndex : -1;
        const bool isUnseen = uniform->flags & (ztUNIFORM_CONSTANT_VECTOR | ztUNIFORM_LTC_RESULT);
        // The interface of a validated program is settled: what the application has declared stays,
        // read or not. ztSHADER_UpdateUniformUsage goes by that, too.
        if (symbol->flags & NUR_SYMFLAG_INACTIVE && (isUnseen || !(linkFlags & ztLINK_VALIDATED)))
            uniform->flags |= ztUNIFORM_FLAG_INACTIVE;
        uniform->stageBits.shaderType = shader->type;
        if (symbol->kind == NUR_SYM_UNIFORM && !sl::isStruct(uniform))
            uniform->location = symbol->location;
        if (symbol->kind == NUR_SYM_SAMPLER || symbol->kind == NUR_SYM_IMAGE)
            uniform->bindingPoint = symbol->binding;
        if (dumps) {
            ztoOS_Print("uniform %d name %s physical %d swizzle %d address %d\n", record->index,
                        uniform->name, uniform->physical, uniform->swizzle, uniform->address);
        }
    }
    if (dumps) ztoOS_Print("\n");
}

}  // namespace tzc::convert
