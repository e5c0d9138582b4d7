// Uniforms. Code reads the leaves of a structure, so each is a uniform of its own beside its field
// in the structure's type. Every record remembers its legacy uniform for the way back.
#include <cstring>

#include "legacy/convert/conversion.h"
#include "legacy/shader/refusal.h"
#include "lower/operands.h"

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
constexpr uint32_t kUsedAnywhere = ztUNIFORM_FLAG_USED_IN_SHADER | ztUNIFORM_FLAG_USED_IN_LTC;

// For each ztIMAGE_FORMAT.
constexpr uint8_t kImageFormats[] = {
    NUR_IMAGE_UNKNOWN,     NUR_IMAGE_RGBA32F,  NUR_IMAGE_RGBA16F, NUR_IMAGE_R32F,   NUR_IMAGE_RGBA8,
    NUR_IMAGE_RGBA8_SNORM, NUR_IMAGE_RGBA32I,  NUR_IMAGE_RGBA16I, NUR_IMAGE_RGBA8I, NUR_IMAGE_R32I,
    NUR_IMAGE_RGBA32UI,    NUR_IMAGE_RGBA16UI, NUR_IMAGE_RGBA8UI, NUR_IMAGE_R32UI};

uint32_t kindOfNormal(const ztUNIFORM* uniform) {
    if (sl::nameOf(uniform) == "#num_groups") return NUR_UNIFORM_NUM_GROUPS;
    if (sl::nameOf(uniform) == "$ConstBorderValue") return NUR_UNIFORM_CONST_BORDER_VALUE;
    switch (const uint32_t kind = sl::kindOf(uniform)) {
        case ztUNIFORM_KIND_GLOBAL_OFFSET:
            return NUR_UNIFORM_GLOBAL_OFFSET;
        case ztUNIFORM_KIND_WORK_DIM:
            return NUR_UNIFORM_WORK_DIM;
        case ztUNIFORM_KIND_FEEDBACK_BUFFER:
            return NUR_UNIFORM_TRANS_FEEDBACK_BUFFER;
        case ztUNIFORM_KIND_FEEDBACK_STATE:
            return NUR_UNIFORM_TRANS_FEEDBACK_STATE;
        case ztUNIFORM_KIND_PRINTF_ADDRESS:
            return NUR_UNIFORM_PRINTF_ADDRESS;
        case ztUNIFORM_KIND_PRINTF_BUFFER_SIZE:
            return NUR_UNIFORM_WORKITEM_PRINTF_BUFFER_SIZE;
        case ztUNIFORM_KIND_STORAGE_BLOCK_ADDRESS:
            return NUR_UNIFORM_STORAGE_BLOCK_ADDR;
        case ztUNIFORM_KIND_GENERAL_PATCH:
            return NUR_UNIFORM_GENERAL_PATCH;
        case ztUNIFORM_KIND_EXTRA_LAYER:
            return NUR_UNIFORM_EXTRA_LAYER;
        case ztUNIFORM_KIND_GLOBAL_WORK_SCALE:
            return NUR_UNIFORM_GLOBAL_WORK_SCALE;
        case ztUNIFORM_KIND_NUM_GROUPS_SINGLE_GPU:
            return NUR_UNIFORM_NUM_GROUPS_FOR_SINGLE_GPU;
        default:
            return kind <= ztUNIFORM_KIND_NUM_GROUPS ? kind : 0;  // numbered alike
    }
}

uint32_t uniformKindOf(const ztUNIFORM* uniform) {
    switch (uniform->category) {
        case ztUNIFORM_NORMAL:
            return kindOfNormal(uniform);
        case ztUNIFORM_STRUCT:
        case ztUNIFORM_TOP_LEVEL_STRUCT:
            return NUR_UNIFORM_UNIFORM_STRUCT;
        case ztUNIFORM_BLOCK_MEMBER:
            return NUR_UNIFORM_UNIFORM_BLOCK_MEMBER;
        case ztUNIFORM_BLOCK_ADDRESS:
            return sl::standsForStorageBlock(uniform) ? NUR_UNIFORM_STORAGE_BLOCK_ADDR
                                                      : NUR_UNIFORM_UNIFORM_BLOCK_ADDR;
        case ztUNIFORM_LOD_MIN_MAX:
            return NUR_UNIFORM_LOD_MIN_MAX;
        case ztUNIFORM_LEVEL_BASE_SIZE:
            return NUR_UNIFORM_LEVEL_BASE_SIZE;
        case ztUNIFORM_SAMPLE_LOCATION:
            return NUR_UNIFORM_SAMPLE_LOCATION;
        case ztUNIFORM_MULTISAMPLE_BUFFERS:
            return NUR_UNIFORM_MULTISAMPLE_BUFFERS;
        case ztUNIFORM_SAMPLER_FOR_CL_IMAGE:
            return NUR_UNIFORM_GL_SAMPLER_FOR_IMAGE_T;
        case ztUNIFORM_IMAGE_FOR_CL_IMAGE:
            return NUR_UNIFORM_GL_IMAGE_FOR_IMAGE_T;
        case ztUNIFORM_WORK_THREAD_COUNT:
            return NUR_UNIFORM_WORK_THREAD_COUNT;
        case ztUNIFORM_WORK_GROUP_COUNT:
            return NUR_UNIFORM_WORK_GROUP_COUNT;
        case ztUNIFORM_WORK_GROUP_ID_OFFSET:
            return NUR_UNIFORM_WORK_GROUP_ID_OFFSET;
        case ztUNIFORM_GLOBAL_ID_OFFSET:
            return NUR_UNIFORM_GLOBAL_INVOCATION_ID_OFFSET;
        case ztUNIFORM_VIEW_INDEX:
            return NUR_UNIFORM_VIEW_INDEX;
        default:
            return NUR_UNIFORM_PLAIN;
    }
}

uint32_t addressSpaceOf(uint32_t uniformKind) {
    switch (uniformKind) {
        case NUR_UNIFORM_KERNEL_ARG:
        case NUR_UNIFORM_KERNEL_ARG_SAMPLER:
            return NUR_ADDRSPACE_GLOBAL;
        case NUR_UNIFORM_KERNEL_ARG_PRIVATE:
        case NUR_UNIFORM_PRIVATE_ADDR_SPACE:
            return NUR_ADDRSPACE_NONE;
        case NUR_UNIFORM_KERNEL_ARG_LOCAL:
        case NUR_UNIFORM_LOCAL_ADDR_SPACE:
            return NUR_ADDRSPACE_LOCAL;
        default:
            return NUR_ADDRSPACE_CONSTANT;
    }
}

uint32_t symbolKindOf(const ztUNIFORM* uniform) {
    switch (sl::typeInfoOf(uniform).category) {
        case ztCATEGORY_SAMPLER:
            return NUR_SYM_SAMPLER;
        case ztCATEGORY_CL_SAMPLER:
            return NUR_SYM_SAMPLER_T;
        case ztCATEGORY_IMAGE:
            return NUR_SYM_IMAGE;
        case ztCATEGORY_CL_IMAGE:
            return NUR_SYM_IMAGE_T;
        default:
            return NUR_SYM_UNIFORM;
    }
}

void describe(NUR_Symbol* symbol, const ztUNIFORM* uniform) {
    symbol->precision = translatePrecision(uniform->precision);
    symbol->qualifier = _tzcConv_ConvertTypeQualifier(sl::qualifiersOf(uniform));
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    if (type.rows > 1)
        symbol->layoutFlags |=
            uniform->stageBits.isRowMajor ? NUR_LAYOUT_ROW_MAJOR : NUR_LAYOUT_COLUMN_MAJOR;
    uint32_t format = type.category == ztCATEGORY_IMAGE ? uniform->imageTexelFormat : 0;
    switch (symbol->typeId) {
        case NUR_TYPE_SAMPLER_BUFFER:
            format = ztIMAGE_RGBA32F;
            break;
        case NUR_TYPE_ISAMPLER_BUFFER:
            format = ztIMAGE_RGBA32I;
            break;
        case NUR_TYPE_USAMPLER_BUFFER:
            format = ztIMAGE_RGBA32UI;
            break;
    }
    if (!format || format >= std::size(kImageFormats)) return;
    symbol->imageFormat = kImageFormats[format];
    symbol->layoutFlags |= NUR_LAYOUT_HAS_IMAGE_FORMAT;
}

uint32_t _tzcConv_GetFirstLeafUniformIndex(const ztSHADER* shader, const ztUNIFORM* uniform) {
    while (uniform && !sl::hasTypeId(uniform)) uniform = uniformsOf(shader).at(uniform->firstChild);
    return uniform ? uniform->index : UINT16_MAX;
}

// Counts for the type that is left when all arrays are taken off: in all, or in one register.
uint32_t _tzcConv_GetTypeComponentCount(const NUR_Shader* nur, uint32_t typeId, bool inAll) {
    const NUR_BuiltinTypeInfo& type = typeInfo(elementType(nur, typeId));
    if (!inAll) return type.componentsPerReg;
    return type.componentCount * (type.kind == NUR_TYPEKIND_MATRIX ? type.regCount : 1);
}

// The narrow components of a vector that is not packed have a word each anyway. Only OpenCL's long
// vectors, of 8 and 16, need the type to say so: all others lie in one register.
uint32_t widened(uint32_t typeId) {
    const NUR_BuiltinTypeInfo& type = builtinType(typeId);
    const bool isNarrow = type.flags & (NUR_BUILTIN_SIGNED | NUR_BUILTIN_UNSIGNED) &&
                          builtinType(type.componentTypeId).byteSize < kChannelBytes;
    if (!isNarrow || type.flags & NUR_BUILTIN_PACKED ||
        (type.componentCount != 8 && type.componentCount != 16))
        return typeId;
    return vectorType(type.flags & NUR_BUILTIN_SIGNED ? NUR_TYPE_INT : NUR_TYPE_UINT,
                      type.componentCount);
}

// A wide vector of OpenCL is declared as an array of its parts. Gives the length that is left.
int32_t foldIntoVector(const Conversion& c, const ztUNIFORM* uniform, uint32_t* typeId) {
    const int32_t length = uniform->arrayLength;
    if (!isOpenClKernel(c.nur) || symbolKindOf(uniform) != NUR_SYM_UNIFORM || length <= 1 ||
        sl::dataFormatOf(uniform) >= ztUNIFORM_NAMED_STRUCT ||
        sl::vectorWidthOf(uniform) <= _tzcConv_GetTypeComponentCount(c.nur, *typeId, false))
        return length;
    const int32_t parts =
        uniform->arrayDimCount > 0 ? uniform->arrayLengths[uniform->arrayDimCount - 1] : length;
    const uint32_t whole = c.typeOf(sl::dataFormatOf(uniform), sl::vectorWidthOf(uniform));
    // The code counts in registers, so there must be as many as before.
    if (parts <= 0 || length % parts ||
        builtinType(whole).regCount != parts * builtinType(*typeId).regCount)
        return length;
    *typeId = whole;
    return length / parts;
}

TZC_ERR typeOfUniform(Conversion& c, const ztUNIFORM* uniform, uint32_t* outTypeId) {
    int32_t length = uniform->arrayLength;
    if (sl::hasTypeId(uniform)) {
        TZC_TRY(translateType(uniform->type, outTypeId));
        *outTypeId = widened(*outTypeId);
        length = foldIntoVector(c, uniform, outTypeId);
    } else {
        uint32_t nameId;
        TZC_TRY(NUR_Shader_AddString(c.nur, uniform->name, &nameId));
        TZC_TRY(NUR_Shader_AddStructType(c.nur, false, nameId, false, outTypeId));
        // The children of an array are its elements, and the first says what all hold. Where that
        // is a leaf, they are the members themselves.
        const ztUNIFORM* child = uniformsOf(c.shader).at(uniform->firstChild);
        const bool hasElements = uniform->arrayLength > 1 && child && !sl::hasTypeId(child);
        TZC_TRY(addFields(c, *outTypeId, hasElements ? child->firstChild : uniform->firstChild));
    }
    if (!(uniform->flags & ztUNIFORM_FLAG_ARRAY) && length <= 1) return TZC_OK;
    return NUR_Shader_AddArrayType(c.nur, *outTypeId, length, std::max(uniform->elementStride, 0),
                                   outTypeId);
}

// What a kernel argument points at, or the named type that it has.
TZC_ERR argumentTypeOf(Conversion& c, const ztUNIFORM* uniform, bool isPointer, uint32_t* outId) {
    *outId = c.typeOf(sl::dataFormatOf(uniform) & ztUNIFORM_FORMAT_MASK,
                      std::max(sl::vectorWidthOf(uniform), 1u));
    const uint32_t nameAt = uniform->typeNamePlace;
    if (nameAt < c.shader->typeNameBufferSize) {
        const char* name = c.shader->typeNameBuffer + nameAt;
        if (!std::memchr(name, 0, c.shader->typeNameBufferSize - nameAt))
            return TZC_ERR_INVALID_DATA;
        uint32_t nameId;
        TZC_TRY(NUR_Shader_AddString(c.nur, name, &nameId));
        const uint32_t named = sl::dataFormatOf(uniform) & ~uint32_t{ztUNIFORM_FORMAT_MASK};
        if (named == ztUNIFORM_NAMED_STRUCT || named == ztUNIFORM_NAMED_UNION)
            TZC_TRY(
                NUR_Shader_AddStructType(c.nur, named == ztUNIFORM_NAMED_UNION, nameId, 0, outId));
        if (named == ztUNIFORM_NAMED_ENUM) TZC_TRY(NUR_Shader_AddEnumType(c.nur, nameId, outId));
        if (named == ztUNIFORM_NAMED_TYPEDEF)
            TZC_TRY(NUR_Shader_AddTypedefType(c.nur, *outId, nameId, 0, 0, outId));
    }
    return isPointer ? NUR_Shader_AddPointerType(c.nur, *outId, 0, 0, outId) : TZC_OK;
}

// In memory the components lie close together; a constant has a word for each that is not packed.
TZC_ERR readConstant(Conversion& c, const ztUNIFORM* uniform, uint32_t typeId, uint32_t element,
                     uint32_t* outId) {
    const ztSHADER_TYPE_INFO& info = sl::typeInfoOf(uniform);
    uint32_t format = ztTYPE_GetFormat(uniform->type);
    const uint32_t stored = sl::dataFormatOf(uniform) & ztUNIFORM_FORMAT_MASK;
    if ((format == ztSL_INT || format == ztSL_UINT) && stored >= ztSL_INT8 && stored <= ztSL_UINT16)
        format = stored;
    if (format == ztSL_FLOAT16) return TZC_ERR_INVALID_DATA;  // no road reads halves from there
    const bool isByte = format == ztSL_INT8 || format == ztSL_UINT8 || format == ztSL_BOOL;
    const bool isShort = format == ztSL_INT16 || format == ztSL_UINT16;
    const uint32_t width = isByte ? 1 : isShort ? 2 : sl::isLong(format) ? 8 : 4;
    const uint32_t count = _tzcConv_GetTypeComponentCount(c.nur, typeId, true);
    const uint32_t size = count * width;
    const uint64_t stride = uniform->elementStride > 0 ? uniform->elementStride : size;
    const uint64_t at = uniform->offset + element * stride;
    NUR_Const constant = {};
    if (at + size > c.shader->constantMemorySize || size > sizeof constant.value)
        return TZC_ERR_INVALID_DATA;
    const uint8_t* bytes = static_cast<const uint8_t*>(c.shader->constantMemory) + at;
    if (width >= 4 || info.isPacked) {
        std::memcpy(&constant.value, bytes, size);
    } else {
        const uint32_t sign = sl::isSigned(format) ? 1u << (8 * width - 1) : 0;
        for (uint32_t i = 0; i < count; ++i) {
            std::memcpy(&constant.value.u32[i], bytes + i * width, width);
            // Repeats the sign bit in all higher ones.
            constant.value.u32[i] = (constant.value.u32[i] ^ sign) - sign;
        }
    }
    return NUR_Shader_AddConstant(c.nur, typeId, &constant.value, outId);
}

// The value of a uniform, or of one element, lies in the shader's constant memory if the uniform
// has an offset there, else in its own record.
TZC_ERR readInitializer(Conversion& c, const ztUNIFORM* uniform, uint32_t typeId, uint32_t element,
                        uint32_t* outId) {
    if (uniform->offset >= 0) return readConstant(c, uniform, typeId, element, outId);
    const NUR_BuiltinTypeInfo& type = builtinType(typeId);
    const uint32_t words = type.channels * type.regCount;
    uint32_t value[32] = {};
    for (uint32_t i = 0; i < words && element * words + i < ztUNIFORM_INITIALIZER_WORDS; ++i)
        value[i] = uniform->initializer[element * words + i];
    return NUR_Shader_AddConstant(c.nur, typeId, value, outId);
}

TZC_ERR convertInitialValue(Conversion& c, const ztUNIFORM* uniform, NUR_Symbol* symbol) {
    symbol->flags |= NUR_UNIFLAG_INITIALIZED;
    NUR_Uniform* record = symbol->uniform;
    const NUR_Type* array = constArrayType(c.nur, *symbol, *record);
    if (!array) return readInitializer(c, uniform, symbol->typeId, 0, &record->constId);
    const uint32_t length = arrayLengthOf(array);
    record->constIds = nullptr;
    if (!length) return TZC_OK;
    if (length > UINT32_MAX / sizeof(uint32_t)) return TZC_ERR_INVALID_DATA;
    record->constIds =
        static_cast<uint32_t*>(tzcMM_Alloc(&c.nur->pool.mm, length * sizeof(uint32_t)));
    if (!record->constIds) return TZC_ERR_OUT_OF_MEMORY;
    for (uint32_t element = 0; element < length; ++element)
        TZC_TRY(
            readInitializer(c, uniform, array->baseTypeId, element, &record->constIds[element]));
    return TZC_OK;
}

TZC_ERR fillRecord(Conversion& c, uint32_t position, NUR_Uniform* record) {
    const ztUNIFORM* uniform = c.shader->uniforms[position];
    record->physicalIndex = position;
    record->blockIndex = uniform->category == ztUNIFORM_BLOCK_MEMBER ? uniform->blockIndex : -1;
    record->groupEnd = c.indexingEnds[position];
    record->swizzle = uniform->swizzle;
    record->address = uniform->address;
    record->offset = uniform->offset;
    record->requestedReg = uniform->binding == -1 ? uniform->physical : uniform->binding;
    // Bit 0 says that it holds an address, bit 1 that the source declares it as a pointer.
    record->isPointer =
        (uniform->stageBits.isPointer ? 1 : 0) | (uniform->flags & ztUNIFORM_FLAG_POINTER ? 2 : 0);
    const ztKERNEL_FUNCTION* kernel = c.shader->currentKernelFunction;
    if (isOpenClKernel(c.nur) && kernel && uniform->index < kernel->uniformArgumentCount)
        record->bindingKey = uniform->index;
    if (!record->isPointer && sl::dataFormatOf(uniform) < ztUNIFORM_NAMED_STRUCT) return TZC_OK;
    return argumentTypeOf(c, uniform, record->isPointer, &record->typeId);
}

const char* nameOf(const ztSHADER* shader, const ztUNIFORM* uniform) {
    const ztSTORAGE_BLOCK* block =
        storageBlocksOf(shader).at(sl::standsForStorageBlock(uniform) ? uniform->blockIndex : -1);
    return block ? nameInNur(block) : uniform->name;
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
    if (block && NUR_Shader_FindSymbolByNameId(c.nur, symbolKind, nameId))
        TZC_TRY(_tzcConv_MakeScopedName(c, block->name, uniform->name, &nameId));
    NUR_Symbol*& symbol = c.uniforms[position];
    TZC_TRY(addNumberedSymbol(c, symbolKind, nameId, uniform->index, typeId, kind, &symbol));
    describe(symbol, uniform);
    symbol->addressSpace = addressSpaceOf(kind);
    symbol->binding = uniform->bindingPoint;
    // Stored shaders may have location 0 for what the application did not declare: it would clash.
    const bool isDeclared = uniform->category != ztUNIFORM_BLOCK_ADDRESS &&
                            !(uniform->flags & ztUNIFORM_FLAG_COMPILER_MADE) &&
                            *uniform->name != '#';
    symbol->location = isDeclared ? uniform->location : -1;
    if (isDeclared && uniform->location != -1) symbol->layoutFlags |= NUR_LAYOUT_HAS_LOCATION;
    symbol->flags |= translateFlags(uniform->flags, kUniformFlags);
    if (uniform->parent != -1) symbol->flags |= NUR_SYMFLAG_FIELD;
    if (uniform->category == ztUNIFORM_BLOCK_ADDRESS) symbol->flags |= NUR_UNIFLAG_ALWAYS_IN_DUB;
    if (block && sl::nameOf(block) == ztDEFAULT_UBO_NAME)
        NUR_Symbol_SetFlag(symbol, NUR_UNIFLAG_MOVING_TO_DUBO);
    TZC_TRY(fillRecord(c, position, symbol->uniform));

    const bool holdsValue = symbolKind == NUR_SYM_UNIFORM || symbolKind == NUR_SYM_SAMPLER_T;
    if (uniform->flags & ztUNIFORM_FLAG_INITIALIZED)
        return holdsValue && sl::hasTypeId(uniform) ? convertInitialValue(c, uniform, symbol)
                                                    : TZC_OK;
    if (uniform->flags & ztUNIFORM_FLAG_LOAD_TIME_CONSTANT)
        symbol->flags |= NUR_UNIFLAG_LOAD_TIME_CONST;
    return TZC_OK;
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
    if (!(parent->flags & kUsedAnywhere) && uniform->flags & kUsedAnywhere)
        sampler->flags |= NUR_UNIFLAG_IMPLICITLY_USED;
}

}  // namespace

TZC_ERR addFields(Conversion& c, uint32_t structId, int32_t firstMember) {
    const Members<ztUNIFORM> all = uniformsOf(c.shader);
    const uint32_t base = _tzcConv_GetFirstLeafUniformIndex(c.shader, all.at(firstMember));
    for (const ztUNIFORM* member : Siblings(all, firstMember)) {
        uint32_t nameId, typeId;
        NUR_Symbol* field;
        TZC_TRY(NUR_Shader_AddString(c.nur, _tzcConv_GetLastNameComponent(member->name), &nameId));
        TZC_TRY(typeOfUniform(c, member, &typeId));
        TZC_TRY(addField(c.nur, structId, nameId, typeId, &field));
        if (!field) continue;  // another block of this name has brought it
        describe(field, member);
        if (const ztUNIFORM_BLOCK* block = uniformBlocksOf(c.shader).at(member->blockIndex))
            field->layoutFlags |= _tzcConv_ConvertBlockLayout(block->storageKind);
        // A uniform has no virtual registers, so here the offset counts legacy uniforms.
        field->fieldInfo->regOffset = _tzcConv_GetFirstLeafUniformIndex(c.shader, member) - base;
    }
    return TZC_OK;
}

TZC_ERR convertUniforms(Conversion& c) {
    TZC_TRY(c.indexingEnds.resize(c.uniforms.size()));
    if (failed(sl::findIndexingEnds(c.shader, {c.indexingEnds.data(), c.indexingEnds.size()})))
        return TZC_ERR_OUT_OF_MEMORY;
    for (uint32_t position = 0; position < c.uniforms.size(); ++position) {
        const ztUNIFORM* uniform = c.shader->uniforms[position];
        if (!uniform) continue;
        // A structure within another one, or in a block, is only a field in the type of that.
        const bool isOutermost = uniform->parent == -1 && uniform->blockIndex == -1;
        if (sl::hasTypeId(uniform) || isOutermost) TZC_TRY(_tzcConv_ConvertUniform(c, position));
    }
    for (uint32_t position = 0; position < c.uniforms.size(); ++position)
        if (c.uniforms[position])
            linkUniform(c, c.shader->uniforms[position], c.uniforms[position]);
    return TZC_OK;
}

}  // namespace tzc::convert
