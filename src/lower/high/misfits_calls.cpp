// Calls: of built-in functions, which INTRINSIC stands for, and of the shader's own.
#include <algorithm>

#include "lower/high/misfits.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// ---- built-in functions

// Whether the function makes each component of its result from those of its arguments, all of them
// floats or all integers.
bool worksByComponents(uint32_t function) {
    return (function >= NUR_INTRIN_CLAMP && function <= NUR_INTRIN_INVERSESQRT) ||
           (function >= NUR_INTRIN_STEP && function <= NUR_INTRIN_FMA) ||
           (function >= NUR_INTRIN_RADIANS && function <= NUR_INTRIN_ATAN2);
}

// Whether its result is as long as those of its arguments that are vectors.
bool keepsLength(uint32_t function) {
    return worksByComponents(function) ||
           (function >= NUR_INTRIN_NORMALIZE && function <= NUR_INTRIN_REFRACT);
}

bool takesMatrices(uint32_t function) {
    return (function >= NUR_INTRIN_DETERMINANT && function <= NUR_INTRIN_MATRIX_COMP_MULT) ||
           (function >= NUR_INTRIN_TRANSPOSE && function <= NUR_INTRIN_OUTER_PRODUCT);
}

// The arguments of a function of GLSL, or 0 for one that is not known here.
uint32_t argumentCountOf(uint32_t function) {
    switch (function) {
        case NUR_INTRIN_CLAMP:
        case NUR_INTRIN_NCLAMP:
        case NUR_INTRIN_MIX:
        case NUR_INTRIN_SMOOTHSTEP:
        case NUR_INTRIN_FMA:
        case NUR_INTRIN_FACEFORWARD:
        case NUR_INTRIN_REFRACT:
            return 3;
        case NUR_INTRIN_MIN:
        case NUR_INTRIN_MAX:
        case NUR_INTRIN_NMIN:
        case NUR_INTRIN_NMAX:
        case NUR_INTRIN_POW:
        case NUR_INTRIN_STEP:
        case NUR_INTRIN_ATAN2:
        case NUR_INTRIN_CROSS:
        case NUR_INTRIN_DISTANCE:
        case NUR_INTRIN_REFLECT:
            return 2;
        case NUR_INTRIN_LENGTH:
        case NUR_INTRIN_NORMALIZE:
        case NUR_INTRIN_FINDLSB:
        case NUR_INTRIN_FINDMSB:
            return 1;
        default:
            return worksByComponents(function) ? 1 : 0;
    }
}

// What a function of known arguments is for.
Numbers numbersOfFunction(uint32_t function) {
    if (function == NUR_INTRIN_FINDLSB || function == NUR_INTRIN_FINDMSB) return Numbers::kIntegers;
    return function <= NUR_INTRIN_SIGN ? Numbers::kFloatsOrIntegers : Numbers::kFloats;
}

TZC_ERR checkArgumentCount(const NUR_Inst* inst) {
    const uint32_t count = inst->src[1]->parameters->count,
                   taken = argumentCountOf(inst->src[0]->intrinsic);
    if (!taken || count <= taken) return TZC_OK;  // one that is missing is missed where it is read
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage has %u arguments, and takes %u",
                      nameOf(inst), stageName(functionOf(inst)->shader), count, taken);
}

// The first functions are those of the vision extension of OpenCL. In a stage of graphics, somebody
// has taken the number of an opcode for that of a function.
TZC_ERR checkFunctionNumber(const NUR_Inst* inst) {
    const uint32_t function = inst->src[0]->intrinsic, kind = functionOf(inst)->shader->kind;
    const bool isOfKernels = function < NUR_INTRIN_ZEMI_END && function != NUR_INTRIN_BIT_EXTRACT;
    if (!isOfKernels || kind == NUR_SHADER_COMPUTE || kind == NUR_SHADER_LIBRARY) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage is a function of kernels: its number, %u, may be that of "
                      "an opcode",
                      nameOf(inst), stageName(functionOf(inst)->shader), function);
}

TZC_ERR checkDistance(const NUR_Inst* inst, std::span<NUR_Operand* const> args) {
    const NUR_BuiltinTypeInfo *a = args.size() == 2 ? valueTypeOf(args[0]) : nullptr,
                              *b = a ? valueTypeOf(args[1]) : nullptr;
    const bool areVectors = b && a->kind == NUR_TYPEKIND_VECTOR && b->kind == NUR_TYPEKIND_VECTOR;
    return areVectors && a->componentCount != b->componentCount ? refuseTypes(inst, *a, *b)
                                                                : TZC_OK;
}

// ---- the shader's own functions

// A scalar goes to all components of a parameter, but does not take more than one back.
bool fills(const NUR_Symbol* parameter, const NUR_BuiltinTypeInfo& type,
           const NUR_BuiltinTypeInfo& given) {
    if (given.kind == NUR_TYPEKIND_SCALAR && parameter->storageClass == NUR_STORAGE_INPARM)
        return true;
    return given.componentCount >= type.componentCount;
}

// Of an array or a struct, which goes to the parameter register by register.
TZC_ERR checkWholeArgument(const NUR_Inst* parm, const NUR_Symbol* parameter,
                           const NUR_Operand* argument) {
    if (!symbolOfKinds(argument, NUR_SYM_VARIABLE, NUR_SYM_UNIFORM) ||
        haveSameRegisters(shaderOf(parameter), parameter->typeId, argument->typeId))
        return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "a call of '%s' in the %s stage gives '%s' for '%s', which is an array or a "
                      "struct of another type or length",
                      nameOfFunction(parm->dest->function), stageName(shaderOf(parameter)),
                      nameOf(argument->symbol), nameOf(parameter));
}

void warnOfOneNumber(const NUR_Inst* parm, const NUR_Symbol* parameter,
                     const NUR_BuiltinTypeInfo& type) {
    tzcERR_ReportWarning(
        __FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
        "a call of '%s' in the %s stage gives one number for '%s', a %s, which has it everywhere",
        nameOfFunction(parm->dest->function), stageName(shaderOf(parameter)), nameOf(parameter),
        type.name);
}

}  // namespace

bool misfits::haveSameRegisters(const NUR_Shader* shader, uint32_t idA, uint32_t idB) {
    if (idA == idB) return true;
    const NUR_Type *a = typeAt(shader, idA), *b = typeAt(shader, idB);
    if (isBuiltinType(idA) && isBuiltinType(idB)) {
        const NUR_BuiltinTypeInfo &infoA = builtinType(idA), &infoB = builtinType(idB);
        return areAlike(infoA, infoB) && infoA.componentCount == infoB.componentCount &&
               infoA.regCount == infoB.regCount;
    }
    if (!a || !b) return false;
    if (a->kind != b->kind)
        return NUR_Type_GetDataRegCount(shader, a, false) ==
               NUR_Type_GetDataRegCount(shader, b, false);
    if (a->kind == NUR_TYPEKIND_ARRAY)
        return arrayLengthOf(a) == arrayLengthOf(b) &&
               haveSameRegisters(shader, a->baseTypeId, b->baseTypeId);
    return a->kind != NUR_TYPEKIND_STRUCT ||
           std::ranges::equal(fieldsOf(a), fieldsOf(b), [shader](uint32_t x, uint32_t y) {
               return haveSameRegisters(shader, symbolAt(shader, x)->typeId,
                                        symbolAt(shader, y)->typeId);
           });
}

// An OpenCL kernel has its arguments elsewhere, and vectors of its own.
TZC_ERR misfits::checkIntrinsic(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* result = inst->dest ? valueTypeOf(inst->dest) : nullptr;
    if (inst->src[1]->kind != NUR_OPND_PARAMETERS || isOpenClKernel(functionOf(inst)->shader))
        return TZC_OK;
    TZC_TRY(checkFunctionNumber(inst));
    TZC_TRY(checkArgumentCount(inst));
    const uint32_t function = inst->src[0]->intrinsic;
    if (result && function == NUR_INTRIN_CROSS) TZC_TRY(checkCross(inst, *result));
    if ((function >= NUR_INTRIN_IMAGE_STORE && function <= NUR_INTRIN_IMAGE_LOAD_3D) ||
        function == NUR_INTRIN_IMAGE_FETCH || function == NUR_INTRIN_IMAGE_ADDR)
        return checkImageFunction(inst);
    if (function >= NUR_INTRIN_IMAGE_QUERY_FORMAT && function <= NUR_INTRIN_IMAGE_QUERY_TYPE)
        return checkQuery(inst);
    const std::span<NUR_Operand*> args = argsOf(inst->src[1]->parameters);
    if (!takesMatrices(function)) TZC_TRY(refuseMatrices(inst, args));
    if (!result || !argumentCountOf(function)) return TZC_OK;
    TZC_TRY(checkNumbers(inst, *result, numbersOfFunction(function)));
    if (function == NUR_INTRIN_DISTANCE) TZC_TRY(checkDistance(inst, args));
    for (const NUR_Operand* argument : args) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(argument);
        if (keepsLength(function)) {
            TZC_TRY(checkValue(inst, argument, Numbers::kFloatsOrIntegers, *result));
        } else if (type && holdsFloats(type) != holdsFloats(result)) {
            return refuseTypes(inst, *result, *type);
        }
    }
    return TZC_OK;
}

TZC_ERR tzc::checkArgument(const NUR_Inst* parm, const NUR_Symbol* parameter,
                           const NUR_Operand* argument) {
    if (!argument || argument->kind == NUR_OPND_UNDEF) {
        if (parameter->storageClass == NUR_STORAGE_OUTPARM) return TZC_OK;
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "a call in the %s stage has no value for '%s' of '%s'",
                          stageName(shaderOf(parameter)), nameOf(parameter),
                          nameOfFunction(parm->dest->function));
    }
    if (parameter->storageClass == NUR_STORAGE_IN) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of '%s' in the %s stage has the storage class of an input, and a "
                          "parameter needs NUR_STORAGE_INPARM",
                          nameOf(parameter), nameOfFunction(parm->dest->function),
                          stageName(shaderOf(parameter)));
    }
    const NUR_BuiltinTypeInfo& type = typeInfo(parameter->typeId);
    if (!isBuiltinType(parameter->typeId)) return checkWholeArgument(parm, parameter, argument);
    if (!(type.flags & NUR_BUILTIN_HAS_DATA)) return TZC_OK;
    const NUR_Symbol* texture = textureIn(argument);
    if (texture && type.kind != NUR_TYPEKIND_SAMPLER && !(type.flags & NUR_BUILTIN_ANY_IMAGE))
        return refuseSymbol(parm, "takes a value from the texture", texture);
    if (const NUR_Symbol* block = holdsFloats(&type) ? blockIn(argument) : nullptr)
        return refuseSymbol(parm, "takes a value, where LOAD must get it, from", block);
    const NUR_BuiltinTypeInfo* given = valueTypeOf(argument);
    if (!given) return TZC_OK;
    if (areAlike(*given, type) && fitsShape(type, *given) && fills(parameter, type, *given)) {
        if (given->componentCount < type.componentCount) warnOfOneNumber(parm, parameter, type);
        if (given->componentCount > type.componentCount && isReadWhole(argument, *given)) {
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                                 "a call of '%s' in the %s stage gives '%s', a %s, for '%s', a %s",
                                 nameOfFunction(parm->dest->function),
                                 stageName(shaderOf(parameter)), nameOf(argument->symbol),
                                 given->name, nameOf(parameter), type.name);
        }
        return TZC_OK;
    }
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "a call of '%s' in the %s stage mixes the types %s and %s for '%s'",
                      nameOfFunction(parm->dest->function), stageName(shaderOf(parameter)),
                      type.name, given->name, nameOf(parameter));
}
