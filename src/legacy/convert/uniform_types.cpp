// The NUR types of uniforms. A structure is a record without a type of its own, and its type is
// built from the records below it: typeOfUniform() and addFields() call each other for each level.
#include <cstring>

#include "legacy/convert/uniforms.h"
#include "lower/operands.h"

namespace tzc::convert {
namespace {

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

// Whether it is a vector, or an array of some, that is wider than the type of the record says.
bool isWideVector(const Conversion& c, const ztUNIFORM* uniform, uint32_t typeId) {
    return isOpenClKernel(c.nur) && symbolKindOf(uniform) == NUR_SYM_UNIFORM &&
           uniform->arrayLength > 1 && sl::dataFormatOf(uniform) < ztUNIFORM_NAMED_STRUCT &&
           sl::vectorWidthOf(uniform) >
               _tzcConv_GetTypeComponentCount(c.nur, typeId, /*inAll=*/false);
}

// A wide vector of OpenCL is declared as an array of its parts. Makes it the vector again, and
// gives the length that is left:
//
//     source          record            type       length
//     float16 a       float4 a[4]       float16    1
//     float16 a[3]    float4 a[3][4]    float16    3
//
// The record of the first is still marked as an array, so typeOfUniform() makes one of one element.
int32_t foldIntoVector(const Conversion& c, const ztUNIFORM* uniform, uint32_t* typeId) {
    const int32_t length = uniform->arrayLength;
    if (!isWideVector(c, uniform, *typeId)) return length;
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

// The records below an array of structures `s` have one of two forms. In the first there is one for
// each element, of which the first says what all hold. In the second the members follow at once:
//
//     s                s
//       s[0]             s.a
//         s[0].a         s.b
//         s[0].b
//       s[1]
//         ...
int32_t firstMemberOf(const ztSHADER* shader, const ztUNIFORM* structure) {
    const ztUNIFORM* child = uniformsOf(shader).at(structure->firstChild);
    const bool isElement = structure->arrayLength > 1 && child && !sl::hasTypeId(child);
    return isElement ? child->firstChild : structure->firstChild;
}

uint32_t _tzcConv_GetFirstLeafUniformIndex(const ztSHADER* shader, const ztUNIFORM* uniform) {
    while (uniform && !sl::hasTypeId(uniform)) uniform = uniformsOf(shader).at(uniform->firstChild);
    return uniform ? uniform->index : UINT16_MAX;
}

}  // namespace

uint32_t _tzcConv_GetTypeComponentCount(const NUR_Shader* nur, uint32_t typeId, bool inAll) {
    const NUR_BuiltinTypeInfo& type = typeInfo(elementType(nur, typeId));
    if (!inAll) return type.componentsPerReg;
    return type.componentCount * (type.kind == NUR_TYPEKIND_MATRIX ? type.regCount : 1);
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
        TZC_TRY(NUR_Shader_AddStructType(c.nur, /*isUnion=*/false, nameId, /*allowDuplicate=*/false,
                                         outTypeId));
        TZC_TRY(addFields(c, *outTypeId, firstMemberOf(c.shader, uniform)));
    }
    if (!(uniform->flags & ztUNIFORM_FLAG_ARRAY) && length <= 1) return TZC_OK;
    return NUR_Shader_AddArrayType(c.nur, *outTypeId, length, std::max(uniform->elementStride, 0),
                                   outTypeId);
}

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
        describeUniform(field, member);
        if (const ztUNIFORM_BLOCK* block = uniformBlocksOf(c.shader).at(member->blockIndex))
            field->layoutFlags |= _tzcConv_ConvertBlockLayout(block->storageKind);
        // A uniform has no virtual registers, so here the offset counts legacy uniforms.
        field->fieldInfo->regOffset = _tzcConv_GetFirstLeafUniformIndex(c.shader, member) - base;
    }
    return TZC_OK;
}

TZC_ERR declaredArgumentType(Conversion& c, const ztUNIFORM* uniform, bool isPointer,
                             uint32_t* outId) {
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
            TZC_TRY(NUR_Shader_AddTypedefType(c.nur, *outId, nameId, /*qualifier=*/0,
                                              /*addressSpace=*/0, outId));
    }
    return isPointer ? NUR_Shader_AddPointerType(c.nur, *outId, /*qualifier=*/0, /*addressSpace=*/0,
                                                 outId)
                     : TZC_OK;
}

}  // namespace tzc::convert
