// The initial values of uniforms. The value lies in the shader's constant memory if the uniform has
// an offset there, else in its own record.
#include <cstring>

#include "legacy/convert/uniforms.h"

namespace tzc::convert {
namespace {

// In which format the memory holds the components. The type of a char or short says int.
uint32_t storedFormatOf(const ztUNIFORM* uniform) {
    const uint32_t format = ztTYPE_GetFormat(uniform->type);
    const uint32_t stored = sl::dataFormatOf(uniform) & ztUNIFORM_FORMAT_MASK;
    const bool isInt = format == ztSL_INT || format == ztSL_UINT;
    return isInt && stored >= ztSL_INT8 && stored <= ztSL_UINT16 ? stored : format;
}

uint32_t bytesOf(uint32_t format) {
    switch (format) {
        case ztSL_INT8:
        case ztSL_UINT8:
        case ztSL_BOOL:
            return 1;
        case ztSL_INT16:
        case ztSL_UINT16:
            return 2;
        default:
            return sl::isLong(format) ? 8 : 4;
    }
}

// In memory the components lie close together; a constant has a word for each that is not packed.
TZC_ERR readFromMemory(Conversion& c, const ztUNIFORM* uniform, uint32_t typeId, uint32_t element,
                       uint32_t* outId) {
    const uint32_t format = storedFormatOf(uniform);
    if (format == ztSL_FLOAT16) return TZC_ERR_INVALID_DATA;  // no road reads halves from there
    const uint32_t width = bytesOf(format);
    const uint32_t count = _tzcConv_GetTypeComponentCount(c.nur, typeId, /*inAll=*/true);
    const uint32_t size = count * width;
    const uint64_t stride = uniform->elementStride > 0 ? uniform->elementStride : size;
    const uint64_t at = uniform->offset + element * stride;
    NUR_Const constant = {};
    if (at + size > c.shader->constantMemorySize || size > sizeof constant.value)
        return TZC_ERR_INVALID_DATA;
    const uint8_t* bytes = static_cast<const uint8_t*>(c.shader->constantMemory) + at;
    if (width >= 4 || sl::typeInfoOf(uniform).isPacked) {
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

TZC_ERR readFromRecord(Conversion& c, const ztUNIFORM* uniform, uint32_t typeId, uint32_t element,
                       uint32_t* outId) {
    const NUR_BuiltinTypeInfo& type = builtinType(typeId);
    const uint32_t words = type.channels * type.regCount;
    uint32_t value[32] = {};
    for (uint32_t i = 0; i < words && element * words + i < ztUNIFORM_INITIALIZER_WORDS; ++i)
        value[i] = uniform->initializer[element * words + i];
    return NUR_Shader_AddConstant(c.nur, typeId, value, outId);
}

// The value of one element; element 0 is that of a uniform that is no array.
TZC_ERR readValue(Conversion& c, const ztUNIFORM* uniform, uint32_t typeId, uint32_t element,
                  uint32_t* outId) {
    return uniform->offset >= 0 ? readFromMemory(c, uniform, typeId, element, outId)
                                : readFromRecord(c, uniform, typeId, element, outId);
}

}  // namespace

TZC_ERR convertInitialValue(Conversion& c, const ztUNIFORM* uniform, NUR_Symbol* symbol) {
    symbol->flags |= NUR_UNIFLAG_INITIALIZED;
    NUR_Uniform* record = symbol->uniform;
    const NUR_Type* array = constArrayType(c.nur, *symbol, *record);
    if (!array) return readValue(c, uniform, symbol->typeId, 0, &record->constId);
    const uint32_t length = arrayLengthOf(array);
    record->constIds = nullptr;
    if (!length) return TZC_OK;
    if (length > UINT32_MAX / sizeof(uint32_t)) return TZC_ERR_INVALID_DATA;
    record->constIds =
        static_cast<uint32_t*>(tzcMM_Alloc(&c.nur->pool.mm, length * sizeof(uint32_t)));
    if (!record->constIds) return TZC_ERR_OUT_OF_MEMORY;
    for (uint32_t element = 0; element < length; ++element)
        TZC_TRY(readValue(c, uniform, array->baseTypeId, element, &record->constIds[element]));
    return TZC_OK;
}

}  // namespace tzc::convert
