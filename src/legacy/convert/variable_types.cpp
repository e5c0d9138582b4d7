// The NUR types of variables: how a structure is built from its members, and when a variable is an
// array.
#include <string_view>

#include "legacy/convert/conversion.h"

namespace tzc::convert {
namespace {

uint32_t addressSpaceOf(uint32_t qualifiers) {
    if (qualifiers & ztQUALIFIER_PRIVATE_SPACE) return NUR_ADDRSPACE_NONE;
    if (qualifiers & ztQUALIFIER_GLOBAL_SPACE) return NUR_ADDRSPACE_GLOBAL;
    if (qualifiers & ztQUALIFIER_CONSTANT_SPACE) return NUR_ADDRSPACE_CONSTANT;
    return qualifiers & ztQUALIFIER_LOCAL_SPACE ? NUR_ADDRSPACE_LOCAL : NUR_ADDRSPACE_NONE;
}

// Front ends declare an array of structures in one of two ways, here a `v` of two elements with the
// members a and b:
//
//     v[2]                       v[2]
//       v[0]                       v.a  t10
//         v[0].a  t10              v.b  t11
//         v[0].b  t11
//       v[1]
//         v[1].a  t12
//         v[1].b  t13
//
// On the right the later elements have no records, but lie behind the first one all the same. If a
// and b are structures too, there are two of these below `v` on either side, and the name decides.
bool hasElements(const ztSHADER* shader, const ztVARIABLE* array) {
    const std::string_view name = sl::nameOf(array);
    int32_t count = 0;
    for (const ztVARIABLE* child : childrenOf(shader, array)) {
        const std::string_view childName = sl::nameOf(child);
        const bool isCalledMember =
            childName.starts_with(name) && childName.substr(name.size()).starts_with('.');
        if (!sl::isStruct(child) || isCalledMember) return false;
        ++count;
    }
    return count > 1 && count == array->arrayLength;
}

TZC_ERR typeOfStruct(Conversion& c, const ztVARIABLE* variable, uint32_t* outTypeId) {
    if (hasElements(c.shader, variable))
        return typeOfVariable(c, variablesOf(c.shader).at(variable->firstChild), outTypeId);
    uint32_t nameId;
    TZC_TRY(addName(c.nur, sl::builtinIdOf(variable), variable->name, &nameId));
    TZC_TRY(NUR_Shader_AddStructType(c.nur, /*isUnion=*/false, nameId, /*allowDuplicate=*/true,
                                     outTypeId));
    const uint32_t first = _tzcConv_GetVariableFirstTemp(c.shader, variable);
    for (const ztVARIABLE* member : childrenOf(c.shader, variable)) {
        uint32_t typeId;
        NUR_Symbol* field;
        TZC_TRY(typeOfVariable(c, member, &typeId));
        const char* name = sl::isBuiltin(member) ? "" : member->name;
        TZC_TRY(
            addName(c.nur, sl::builtinIdOf(member), _tzcConv_GetLastNameComponent(name), &nameId));
        TZC_TRY(addField(c.nur, *outTypeId, nameId, typeId, &field));
        if (!field) continue;
        describeVariable(field, member);
        field->fieldInfo->regOffset = _tzcConv_GetVariableFirstTemp(c.shader, member) - first;
    }
    return TZC_OK;
}

}  // namespace

uint32_t _tzcConv_GetVariableFirstTemp(const ztSHADER* shader, const ztVARIABLE* variable) {
    while (variable && sl::isStruct(variable))
        variable = variablesOf(shader).at(variable->firstChild);
    return variable && sl::hasTemps(variable) ? variable->tempIndex : ztNO_TEMP;
}

void describeVariable(NUR_Symbol* symbol, const ztVARIABLE* variable) {
    symbol->precision = translatePrecision(variable->precision);
    symbol->addressSpace = addressSpaceOf(variable->variableQualifiers);
    symbol->qualifier = _tzcConv_ConvertTypeQualifier(variable->variableQualifiers);
    if (variable->flags & ztVARIABLE_FLAG_PRECISE) symbol->flags |= NUR_SYMFLAG_PRECISE;
}

TZC_ERR typeOfVariable(Conversion& c, const ztVARIABLE* variable, uint32_t* outTypeId) {
    TZC_TRY(sl::isStruct(variable) ? typeOfStruct(c, variable, outTypeId)
                                   : translateType(variable->type, outTypeId));
    const uint32_t partTypeId = *outTypeId;
    const int32_t length = _tzcConv_FoldCLArrayIntoVector(c, variable, outTypeId);
    // An array of one element is still an array, unless its dimension was that of the parts.
    const int32_t foldedDimCount = *outTypeId != partTypeId;
    if (length > 1 || variable->arrayDimCount > foldedDimCount)
        TZC_TRY(NUR_Shader_AddArrayType(c.nur, *outTypeId, std::max(length, 1), /*stride=*/0,
                                        outTypeId));
    // An array of pointers is still something to index.
    if (!(variable->flags & ztVARIABLE_FLAG_POINTER) || length > 1) return TZC_OK;
    return NUR_Shader_AddPointerType(c.nur, *outTypeId, /*qualifier=*/0, /*addressSpace=*/0,
                                     outTypeId);
}

int32_t _tzcConv_FoldCLArrayIntoVector(const Conversion& c, const ztVARIABLE* variable,
                                       uint32_t* typeId) {
    const int32_t length = variable->arrayLength;
    if (!isOpenClKernel(c.nur) || !(variable->flags & ztVARIABLE_FLAG_WIDE_VECTOR)) return length;
    const int32_t parts =
        variable->arrayDimCount > 0 ? variable->arrayLengths[variable->arrayDimCount - 1] : length;
    if (parts <= 0 || length <= 0 || length % parts) return length;
    const NUR_BuiltinTypeInfo& part = typeInfo(*typeId);
    const uint32_t whole = vectorType(part.componentTypeId, parts * part.componentCount);
    // The code counts in registers, so there must be as many as before.
    if (!part.regCount || typeInfo(whole).regCount != parts * part.regCount) return length;
    *typeId = whole;
    return length / parts;
}

}  // namespace tzc::convert
