// Operands that do not go together, such as an int in a sum of floats. Machine code has one type
// for an instruction and would read the wrong bits, so the expansion of a front end's shader
// refuses them first.
#include "lower/high/misfits.h"

#include <algorithm>
#include <array>

#include "lower/operands.h"
#include "nur/code/data_types.h"
#include "nur/constant/fold.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// What an operation is for. But for kAny, result and sources are all floats or all integers.
enum class Numbers : uint8_t {
    kAny,
    kFloatsOrIntegers,
    kFloats,
    kIntegers,
};

constexpr Numbers findNumbers(uint32_t opcode) {
    const auto isAmong = [opcode](uint32_t first, uint32_t last) {
        return opcode >= first && opcode <= last;
    };
    if (opcode == NUR_OP_SIGN) return Numbers::kAny;
    if (isAmong(NUR_OP_FLOOR, NUR_OP_FWIDTH) || isAmong(NUR_OP_SIN, NUR_OP_ATAN) ||
        opcode == NUR_OP_POW || opcode == NUR_OP_LENGTH)
        return Numbers::kFloats;
    if (isAmong(NUR_OP_AND_BITWISE, NUR_OP_ROTATE) || isAmong(NUR_OP_IMADLO0, NUR_OP_IMADHI1) ||
        isAmong(NUR_OP_BITFIND_MSB, NUR_OP_UCARRY) || opcode == NUR_OP_IMOD ||
        opcode == NUR_OP_MULHI)
        return Numbers::kIntegers;
    if (isAmong(NUR_OP_SAT, NUR_OP_NEG) || isAmong(NUR_OP_ADD, NUR_OP_DOT) ||
        isAmong(NUR_OP_MAD, NUR_OP_FMA))
        return Numbers::kFloatsOrIntegers;
    return Numbers::kAny;
}

constexpr auto kNumbers = [] {
    std::array<Numbers, NUR_OP_MAXOPCODE> numbers = {};
    for (uint32_t opcode = 0; opcode < numbers.size(); ++opcode)
        numbers[opcode] = findNumbers(opcode);
    return numbers;
}();

// ---- values

// Only products take a matrix and a vector; a scalar goes with everything.
bool haveOneShape(const NUR_BuiltinTypeInfo& a, const NUR_BuiltinTypeInfo& b) {
    if (a.kind != NUR_TYPEKIND_MATRIX && b.kind != NUR_TYPEKIND_MATRIX) return true;
    if (a.kind == NUR_TYPEKIND_SCALAR || b.kind == NUR_TYPEKIND_SCALAR) return true;
    return a.kind == b.kind && a.regCount == b.regCount && a.componentCount == b.componentCount;
}

// Whether the rows of a are as long as the columns of b. Two vectors are multiplied by components,
// unless it is their dot product, which matrices do not have.
bool canMultiply(uint32_t opcode, const NUR_BuiltinTypeInfo& a, const NUR_BuiltinTypeInfo& b) {
    if (a.kind == NUR_TYPEKIND_SCALAR || b.kind == NUR_TYPEKIND_SCALAR) return true;
    const bool areVectors = a.kind == NUR_TYPEKIND_VECTOR && b.kind == NUR_TYPEKIND_VECTOR;
    if (opcode == NUR_OP_MUL && areVectors) return true;
    if (opcode != NUR_OP_MUL && !areVectors) return false;
    return (a.kind == NUR_TYPEKIND_MATRIX ? a.regCount : a.componentCount) == b.componentCount;
}

bool isMatrix(const NUR_Operand* operand) {
    return typeInfo(operand->typeId).kind == NUR_TYPEKIND_MATRIX;
}

// The channels of the result that the source is read for. In a product with a matrix, or one that
// makes a matrix, a vector is read as long as it is, whatever the length of the result.
uint32_t channelsReadFor(const NUR_Inst* inst, const NUR_Operand* source) {
    if (inst->opcode == NUR_OP_MUL) {
        const NUR_BuiltinTypeInfo& type = typeInfo(source->typeId);
        if (type.kind == NUR_TYPEKIND_VECTOR &&
            (isMatrix(inst->dest) || isMatrix(inst->src[0]) || isMatrix(inst->src[1])))
            return leadingChannels(type.componentCount);
    }
    return inst->dest->swizzle;
}

// How many components the variable has, or an element of it. Where its type is not one vector, code
// may name all four.
uint32_t componentsOf(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || operand->symbol->kind != NUR_SYM_VARIABLE)
        return NUR_CHANNEL_COUNT;
    const NUR_Symbol* variable = operand->symbol;
    // Some built-in ones may be declared longer than they are.
    const uint32_t integers = integersIn(variable->nameId);
    if (integers && !(typeFlagsOf(variable->typeId) & NUR_BUILTIN_FLOAT)) return integers;
    const bool isElement = !isBuiltinType(variable->typeId) && isBuiltinType(operand->typeId);
    const NUR_BuiltinTypeInfo& type =
        typeInfo(isElement ? typeInsideArrays(shaderOf(variable), variable->typeId)->typeId
                           : variable->typeId);
    const bool isVector = type.regCount == 1 && !(type.flags & NUR_BUILTIN_PACKED) && type.channels;
    return isVector ? type.channels : uint32_t{NUR_CHANNEL_COUNT};
}

// One number comes from one channel. A swizzle that names more may be a write enable, which only a
// destination has.
void warnOfSwizzle(const NUR_Inst* inst, const NUR_Operand* source) {
    if (readsOneChannel(source) || source->kind != NUR_OPND_SYMBOL ||
        typeInfo(source->typeId).kind != NUR_TYPEKIND_SCALAR || componentsOf(source) == 1)
        return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage reads '%s' as one number, and its swizzle names more",
                         nameOf(inst), stageName(functionOf(inst)->shader), nameOf(source->symbol));
}

TZC_ERR refuseModifier(const NUR_Inst* inst, const char* operand, uint32_t modifier) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage has the modifier %u for a %s, which it does not take",
                      nameOf(inst), stageName(functionOf(inst)->shader), modifier, operand);
}

// Floats are kept between 0 and 1, and integers within their type.
TZC_ERR checkResultModifier(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const uint32_t modifier = inst->dest->modifier;
    if (!modifier || modifier == (holdsFloats(&result) ? NUR_DSTMOD_SAT : NUR_DSTMOD_INT_SAT))
        return TZC_OK;
    return refuseModifier(inst, "result", modifier);
}

bool isReadWhole(const NUR_Operand* source, const NUR_BuiltinTypeInfo& type) {
    return source->kind == NUR_OPND_SYMBOL && type.kind == NUR_TYPEKIND_VECTOR &&
           source->swizzle == NUR_Swizzle_GenSwizzleByComponentCount(type.componentCount);
}

// A vector goes whole into a shorter variable, and its last components nowhere.
void warnOfLongVector(const NUR_Inst* inst, const NUR_Operand* source,
                      const NUR_BuiltinTypeInfo& result, const NUR_BuiltinTypeInfo& type) {
    const bool isLonger = type.componentCount > result.componentCount && type.regCount == 1;
    if (!isLonger || !isReadWhole(source, type)) return;
    const uint32_t written = inst->dest->swizzle;
    const bool isVariableFull = written == leadingChannels(result.componentCount) &&
                                componentsOf(inst->dest) <= result.componentCount;
    // Else the last components count all the same.
    const bool isReadByComponents =
        inst->opcode != NUR_OP_LENGTH && channelsReadFor(inst, source) == written;
    if (!isVariableFull || !isReadByComponents) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage makes a %s of '%s', a %s", nameOf(inst),
                         stageName(functionOf(inst)->shader), result.name, nameOf(source->symbol),
                         type.name);
}

// Behind the address of a storage block stands how many bytes are bound. Code wants that for the
// length of the last array, which nobody may have marked as one without a length.
void warnOfSize(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_Symbol* block = source->symbol;
    const NUR_Shader* shader = shaderOf(block);
    const bool isSize = block->kind == NUR_SYM_BUFFER && source->typeId == NUR_TYPE_UINT_X2 &&
                        source->swizzle == NUR_SWIZZLE_YYYY;
    if (!isSize || !holdsStructs(shader, block->typeId) || goesOnBehindMembers(block)) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage asks how many bytes are bound to '%s', which has no "
                         "array without a length: nurTypeSetUnsized marks one",
                         nameOf(inst), stageName(shader), nameOf(block));
}

// Whatever type the operand has, a texture is no value, and a block only an address and a size.
TZC_ERR checkResource(const NUR_Inst* inst, const NUR_Operand* source,
                      const NUR_BuiltinTypeInfo& result) {
    if (const NUR_Symbol* texture = textureIn(source))
        return refuseSymbol(inst, "takes a value from the texture", texture);
    const NUR_Symbol* block = blockIn(source);
    if (block && holdsFloats(&result))
        return refuseSymbol(inst, "takes a value, where LOAD must get it, from", block);
    if (block) warnOfSize(inst, source);
    return TZC_OK;
}

TZC_ERR checkValue(const NUR_Inst* inst, const NUR_Operand* source, Numbers numbers,
                   const NUR_BuiltinTypeInfo& result) {
    if (source->modifier & NUR_SRCMOD_X3) return refuseModifier(inst, "source", source->modifier);
    if (source->kind == NUR_OPND_SYMBOL) {
        TZC_TRY(source->symbol->kind == NUR_SYM_VARIABLE
                    ? checkComponents(inst, source, channelsReadFor(inst, source))
                    : checkResource(inst, source, result));
    }
    if (source->typeId == inst->dest->typeId) return TZC_OK;
    if (!isBuiltinType(source->typeId)) {
        if (!typeAt(functionOf(inst)->shader, source->typeId)) return refuseType(source->typeId);
        if (source->kind == NUR_OPND_SYMBOL)
            return refuseSymbol(inst, "takes one value from all of", source->symbol);
    }
    const NUR_BuiltinTypeInfo* type = valueTypeOf(source);
    if (!type) return TZC_OK;
    // A copy may keep the bits, but those of a float are no truth value.
    const bool isTruth = inst->opcode == NUR_OP_MOV && result.flags & NUR_BUILTIN_BOOL;
    const bool isOfKind = (numbers == Numbers::kAny && !isTruth) || areAlike(result, *type);
    if (!isOfKind || (inst->opcode != NUR_OP_MUL && !haveOneShape(result, *type)))
        return refuseTypes(inst, result, *type);
    if (numbers != Numbers::kAny || inst->opcode == NUR_OP_MOV ||
        opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_CONDITION)
        warnOfShortVector(inst, source, *type);
    warnOfLongVector(inst, source, result, *type);
    return TZC_OK;
}

// I2F makes floats of integers, and F2I, F2IRND, GETEXP and GETMANT the reverse.
TZC_ERR checkConversion(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const bool makesFloats = inst->opcode == NUR_OP_I2F;
    const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[0]);
    if (holdsFloats(&result) != makesFloats)
        return refuseTypes(inst, result, builtinType(makesFloats ? NUR_TYPE_FLOAT : NUR_TYPE_INT));
    if (!type || holdsFloats(type) != makesFloats) return TZC_OK;
    return refuseTypes(inst, *type, builtinType(makesFloats ? NUR_TYPE_INT : NUR_TYPE_FLOAT));
}

// Code that never runs may have such numbers, so that is no error.
void warnOfNumber(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    if (inst->srcCount < 2 || inst->src[1]->kind != NUR_OPND_IMMEDIATE || holdsFloats(&result))
        return;
    const uint32_t opcode = inst->opcode;
    const bool isShift = opcode >= NUR_OP_LSHIFT && opcode <= NUR_OP_LOGICAL_RSHIFT,
               isDivision = opcode == NUR_OP_DIV || (opcode >= NUR_OP_MOD && opcode <= NUR_OP_IMOD);
    if (!isShift && !isDivision) return;
    const uint32_t number = inst->src[1]->immediate,
                   bits = 8 * builtinType(result.componentTypeId).byteSize;
    if (isShift ? number < bits : number != 0) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage %s %d, of which the result is not defined",
                         nameOf(inst), stageName(functionOf(inst)->shader),
                         isShift ? "shifts by" : "divides by", static_cast<int>(number));
}

// Of a BITEXTRACT or BITINSERT whose bits reach behind the last one of a number.
void warnOfBits(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const bool isExtract = inst->opcode == NUR_OP_BITEXTRACT;
    if (!isExtract && inst->opcode != NUR_OP_BITINSERT) return;
    const NUR_Operand *first = inst->src[isExtract ? 1 : 2], *count = inst->src[isExtract ? 2 : 3];
    const uint32_t bits = std::max(8u * builtinType(result.componentTypeId).byteSize, 32u);
    if (first->kind != NUR_OPND_IMMEDIATE || count->kind != NUR_OPND_IMMEDIATE ||
        uint64_t{first->immediate} + count->immediate <= bits)
        return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage takes %d bits from bit %d on, and a number has %u",
                         nameOf(inst), stageName(functionOf(inst)->shader),
                         static_cast<int>(count->immediate), static_cast<int>(first->immediate),
                         bits);
}

// Only a copy makes a whole array or struct at once, and takes as many registers from the source.
// Behind a shorter one lie other variables.
TZC_ERR checkWhole(const NUR_Inst* inst) {
    if (isBuiltinType(inst->dest->typeId)) return TZC_OK;
    if (inst->opcode != NUR_OP_MOV) {
        return inst->dest->kind == NUR_OPND_SYMBOL
                   ? refuseSymbol(inst, "makes one value, where MOV copies all of",
                                  inst->dest->symbol)
                   : TZC_OK;
    }
    const NUR_Symbol* source = symbolOfKinds(inst->src[0], NUR_SYM_VARIABLE, NUR_SYM_UNIFORM);
    // Arrays of vertices may be declared without their length.
    if (!source || source->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) return TZC_OK;
    const NUR_Shader* shader = functionOf(inst)->shader;
    const auto registersOf = [shader](uint32_t typeId) {
        return NUR_Type_GetRegCountByClass(shader, typeAt(shader, typeId), false, false, false,
                                           false);
    };
    if (source->typeId == inst->dest->typeId) return TZC_OK;
    const uint32_t count = registersOf(source->typeId);  // 0 for types that do not tell
    if (!count || count >= registersOf(inst->dest->typeId)) return TZC_OK;
    return refuseSymbol(inst, "fills an array or a struct with more than there is in", source);
}

TZC_ERR checkNumbers(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result, Numbers numbers) {
    if (numbers == Numbers::kFloats && !holdsFloats(&result))
        return refuseTypes(inst, result, builtinType(NUR_TYPE_FLOAT));
    if (numbers == Numbers::kIntegers && holdsFloats(&result))
        return refuseTypes(inst, result, builtinType(NUR_TYPE_UINT));
    if (numbers == Numbers::kFloatsOrIntegers && result.flags & NUR_BUILTIN_BOOL)
        return refuseTypes(inst, result, builtinType(NUR_TYPE_INT));
    return TZC_OK;
}

TZC_ERR checkValues(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* result = valueTypeOf(inst->dest);
    if (!result) return checkWhole(inst);
    TZC_TRY(checkResultModifier(inst, *result));
    if ((inst->opcode >= NUR_OP_I2F && inst->opcode <= NUR_OP_F2IRND) ||
        inst->opcode == NUR_OP_GETEXP || inst->opcode == NUR_OP_GETMANT)
        TZC_TRY(checkConversion(inst, *result));
    const Numbers numbers = kNumbers[inst->opcode];
    TZC_TRY(checkNumbers(inst, *result, numbers));
    for (const NUR_Operand* source : sourcesOf(inst))
        TZC_TRY(checkValue(inst, source, numbers, *result));
    warnOfNumber(inst, *result);
    warnOfBits(inst, *result);
    return TZC_OK;
}

// ---- built-in functions

// Whether the function makes each component of its result from those of its arguments, all of them
// floats or all integers.
bool worksByComponents(uint32_t function) {
    return (function >= NUR_INTRIN_CLAMP && function <= NUR_INTRIN_INVERSESQRT) ||
           (function >= NUR_INTRIN_STEP && function <= NUR_INTRIN_FMA) ||
           (function >= NUR_INTRIN_RADIANS && function <= NUR_INTRIN_ATAN2);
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
Numbers numbersOf(uint32_t function) {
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

TZC_ERR checkCross(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    return result.componentCount == 3 ? TZC_OK
                                      : refuseTypes(inst, result, builtinType(NUR_TYPE_FLOAT_X3));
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

// An OpenCL kernel has its arguments elsewhere, and vectors of its own.
TZC_ERR checkIntrinsic(const NUR_Inst* inst) {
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
    if (!result || !argumentCountOf(function)) return TZC_OK;
    TZC_TRY(checkNumbers(inst, *result, numbersOf(function)));
    for (const NUR_Operand* argument : argsOf(inst->src[1]->parameters)) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(argument);
        if (worksByComponents(function)) {
            TZC_TRY(checkValue(inst, argument, Numbers::kFloatsOrIntegers, *result));
        } else if (type && holdsFloats(type) != holdsFloats(result)) {
            return refuseTypes(inst, *result, *type);
        }
    }
    return TZC_OK;
}

// ---- products and elements

// The product of a matrix and a vector is as long as a column, or has a component for each column.
void warnOfShortProduct(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& a,
                        const NUR_BuiltinTypeInfo& b) {
    const bool isColumn = a.kind == NUR_TYPEKIND_MATRIX && b.kind == NUR_TYPEKIND_VECTOR,
               isRow = a.kind == NUR_TYPEKIND_VECTOR && b.kind == NUR_TYPEKIND_MATRIX;
    if (!isColumn && !isRow) return;
    const uint32_t count = isColumn ? a.componentCount : b.regCount;
    if (!(inst->dest->swizzle >> count)) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage makes more components than the %u of a %s and a %s",
                         nameOf(inst), stageName(functionOf(inst)->shader), count, a.name, b.name);
}

TZC_ERR checkProduct(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* a = valueTypeOf(inst->src[0]);
    const NUR_BuiltinTypeInfo* b = valueTypeOf(inst->src[1]);
    if (!a || !b) return TZC_OK;
    if (!areAlike(*a, *b) || !canMultiply(inst->opcode, *a, *b)) return refuseTypes(inst, *a, *b);
    const NUR_BuiltinTypeInfo &result = typeInfo(inst->dest->typeId),
                              &larger = a->kind == NUR_TYPEKIND_SCALAR ? *b : *a;
    const bool hasScalar = a->kind == NUR_TYPEKIND_SCALAR || b->kind == NUR_TYPEKIND_SCALAR;
    const bool isOfMatrix = hasScalar && larger.kind == NUR_TYPEKIND_MATRIX;
    if (isOfMatrix && (result.kind != NUR_TYPEKIND_MATRIX || !haveOneShape(result, larger)))
        return refuseTypes(inst, result, larger);
    if (inst->opcode == NUR_OP_MUL) warnOfShortProduct(inst, *a, *b);
    return TZC_OK;
}

// DP2 to DP4 say themselves how many components they read.
TZC_ERR checkDotProduct(const NUR_Inst* inst) {
    const uint32_t count = inst->opcode - NUR_OP_DP2 + 2;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(source);
        if (type && type->kind == NUR_TYPEKIND_VECTOR && type->componentCount < count)
            return refuseTypes(inst, builtinType(vectorType(NUR_TYPE_FLOAT, count)), *type);
    }
    return checkProduct(inst);
}

// An index and a value may have changed places.
TZC_ERR checkElement(const NUR_Inst* inst) {
    const bool isRead = inst->opcode == NUR_OP_LDARR;
    const NUR_Operand *array = isRead ? inst->src[0] : inst->dest,
                      *index = isRead ? inst->src[1] : inst->src[0];
    if (index->kind == NUR_OPND_SYMBOL && !isBuiltinType(index->typeId))
        return refuseSymbol(inst, "takes for an index", index->symbol);
    const bool isArray = array->kind != NUR_OPND_SYMBOL || array->symbol->kind == NUR_SYM_VIRREG ||
                         !isBuiltinType(array->symbol->typeId) ||
                         builtinType(array->symbol->typeId).kind == NUR_TYPEKIND_MATRIX;
    if (!isArray) return refuseSymbol(inst, "takes for an array", array->symbol);
    const NUR_BuiltinTypeInfo* value = valueTypeOf(isRead ? inst->dest : inst->src[1]);
    if (!value || array->kind != NUR_OPND_SYMBOL) return TZC_OK;
    const NUR_Type* element = typeInsideArrays(functionOf(inst)->shader, array->symbol->typeId);
    if (!isBuiltinType(element->typeId)) return TZC_OK;
    const NUR_BuiltinTypeInfo& type = builtinType(element->typeId);
    return areAlike(type, *value) ? TZC_OK : refuseTypes(inst, type, *value);
}

// ---- conditions

// Only some operations look at a condition. A KILL may have one or none, and so may a STEP.
void warnOfCondition(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_KILL || inst->opcode == NUR_OP_STEP) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage has a condition, and does not look at it",
                         nameOf(inst), stageName(functionOf(inst)->shader));
}

// Some conditions look at one value. With two, another one may be meant.
void warnOfUnreadSource(const NUR_Inst* inst) {
    const bool hasTwo = inst->srcCount > 1 && valueTypeOf(inst->src[1]) &&
                        (inst->srcCount == 2 || inst->src[2]->kind == NUR_OPND_UNDEF);
    if (!hasTwo || !isOneOperandCondition(inst->condition)) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage has a condition of one value, and does not read its "
                         "second source",
                         nameOf(inst), stageName(functionOf(inst)->shader));
}

TZC_ERR checkComparison(const NUR_Inst* inst) {
    if (inst->srcCount) warnOfSwizzle(inst, inst->src[0]);
    warnOfUnreadSource(inst);
    if (inst->srcCount < 2 || !inst->condition || isOneOperandCondition(inst->condition))
        return TZC_OK;
    const NUR_BuiltinTypeInfo* a = valueTypeOf(inst->src[0]);
    const NUR_BuiltinTypeInfo* b = valueTypeOf(inst->src[1]);
    return a && b && !areAlike(*a, *b) ? refuseTypes(inst, *a, *b) : TZC_OK;
}

// ---- destinations and arguments

// The type of a destination says how many components come out.
void warnOfWideEnable(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo& type = typeInfo(inst->dest->typeId);
    if (channelCount(inst->dest->swizzle) <= type.componentCount) return;
    const bool isVector = type.kind == NUR_TYPEKIND_SCALAR || type.kind == NUR_TYPEKIND_VECTOR;
    if (!isVector || type.flags & NUR_BUILTIN_PACKED || type.regCount != 1 ||
        inst->dest->symbol->kind != NUR_SYM_VARIABLE)
        return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage writes %u components of '%s' with a %s", nameOf(inst),
                         stageName(functionOf(inst)->shader), channelCount(inst->dest->swizzle),
                         nameOf(inst->dest->symbol), type.name);
}

TZC_ERR checkWritten(const NUR_Inst* inst) {
    if (!inst->dest || inst->dest->kind != NUR_OPND_SYMBOL) return TZC_OK;
    const NUR_Symbol* symbol = inst->dest->symbol;
    const bool isInput =
        symbol->kind == NUR_SYM_VARIABLE &&
        (symbol->storageClass == NUR_STORAGE_IN || symbol->storageClass == NUR_STORAGE_PATCH_IN);
    const bool isGiven =
        symbol->kind == NUR_SYM_UNIFORM || textureIn(inst->dest) || blockIn(inst->dest);
    if (isInput || isGiven) return refuseSymbol(inst, "writes to", symbol);
    const uint32_t written = inst->dest->swizzle;
    if (written == NUR_ENABLE_X) return TZC_OK;
    warnOfWideEnable(inst);
    if (!(written >> componentsOf(inst->dest))) return TZC_OK;
    return refuseSymbol(inst, "writes a component behind the last one of", symbol);
}

// A scalar goes to all components of a parameter, but does not take more than one back.
bool fills(const NUR_Symbol* parameter, const NUR_BuiltinTypeInfo& type,
           const NUR_BuiltinTypeInfo& given) {
    if (given.kind == NUR_TYPEKIND_SCALAR && parameter->storageClass == NUR_STORAGE_INPARM)
        return true;
    return given.componentCount >= type.componentCount;
}

// Whether each register of a value has the same in both types. A matrix may stand for an array.
bool haveSameRegisters(const NUR_Shader* shader, uint32_t idA, uint32_t idB) {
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

// ---- vertices and stages

TZC_ERR checkAttributeAccess(const NUR_Inst* inst) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    if (hasAttributeMemory(shader)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s stands in the %s stage, which reaches no other vertices",
                      NUR_OpcodeNames[inst->opcode], stageName(shader));
}

// A vertex has a number, and what is read or stored the type of the input or output.
TZC_ERR checkVertexValue(const NUR_Inst* inst, const NUR_Operand* vertex, const NUR_Operand* io,
                         const NUR_Operand* value) {
    const NUR_BuiltinTypeInfo *number = valueTypeOf(vertex), *wanted = valueTypeOf(io),
                              *given = valueTypeOf(value);
    if (holdsFloats(number)) return refuseTypes(inst, builtinType(NUR_TYPE_INT), *number);
    if (wanted && given && !areAlike(*wanted, *given)) return refuseTypes(inst, *wanted, *given);
    if (vertex->kind != NUR_OPND_IMMEDIATE || !(vertex->immediate >> 31)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_INDEX, "%s in the %s stage names vertex %d",
                      NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader),
                      static_cast<int>(vertex->immediate));
}

// A register may choose an element, or have come to a wrong place.
TZC_ERR checkElementChoice(const NUR_Inst* inst, const NUR_Operand* io,
                           const NUR_Operand* element) {
    if (element->kind != NUR_OPND_SYMBOL || io->kind != NUR_OPND_SYMBOL ||
        io->symbol->kind != NUR_SYM_VARIABLE || !fitsOneRegister(io->symbol->typeId))
        return TZC_OK;
    return refuseSymbol(inst, "has a register for the element of what is no array,", io->symbol);
}

TZC_ERR checkAttributeLoad(const NUR_Inst* inst) {
    TZC_TRY(checkAttributeAccess(inst));
    TZC_TRY(checkVertexValue(inst, inst->src[1], inst->src[0], inst->dest));
    TZC_TRY(checkElementChoice(inst, inst->src[0], inst->src[2]));
    const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[0]);
    if (type) warnOfShortVector(inst, inst->src[0], *type);
    return TZC_OK;
}

// Only a tessellation control stage stores its outputs, each invocation those of its own vertex or
// of the patch. All others write theirs as variables.
TZC_ERR checkAttributeStore(const NUR_Inst* inst) {
    TZC_TRY(checkAttributeAccess(inst));
    const NUR_Shader* shader = functionOf(inst)->shader;
    const NUR_Operand* output = inst->dest;
    if (output->kind != NUR_OPND_SYMBOL) return TZC_OK;
    if (shader->kind != NUR_SHADER_TC)
        return refuseSymbol(inst, "stores what a MOV and its like write,", output->symbol);
    const NUR_Operand* vertex = inst->src[0];
    TZC_TRY(checkVertexValue(inst, vertex, output, inst->src[2]));
    TZC_TRY(checkElementChoice(inst, output, inst->src[1]));
    const uint32_t count = shader->layout.tess.outputVertexCount;
    if (isPerPatch(output->symbol) || vertex->kind != NUR_OPND_IMMEDIATE || !count) return TZC_OK;
    if (vertex->immediate >= count) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage names vertex %u of '%s', which has %u", nameOf(inst),
                          stageName(shader), vertex->immediate, nameOf(output->symbol), count);
    }
    if (count == 1) return TZC_OK;  // there is only that of the invocation
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage names vertex %u of '%s', and writes that of the "
                         "invocation",
                         nameOf(inst), stageName(shader), vertex->immediate,
                         nameOf(output->symbol));
    return TZC_OK;
}

TZC_ERR checkEmit(const NUR_Inst* inst) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    if (shader->kind == NUR_SHADER_GEOMETRY) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s stands in the %s stage, and only geometry has it",
                      NUR_OpcodeNames[inst->opcode], stageName(shader));
}

// Warns of a wait for a work group that the stage does not have.
void warnOfLoneBarrier(const NUR_Inst* inst) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    if (shader->kind == NUR_SHADER_COMPUTE || shader->kind == NUR_SHADER_TC) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "BARRIER in the %s stage has nobody to wait for", stageName(shader));
}

// ---- all others

// Nothing translates a BREAK or a TRAP, and the code would go on behind it.
TZC_ERR refuseLostJump(const NUR_Inst* inst) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage ends nothing, as a %s does",
                      nameOf(inst), stageName(functionOf(inst)->shader),
                      inst->opcode == NUR_OP_BREAK ? "JMP behind the loop" : "KILL or a RET");
}

// CONV and I2I say by the chip's number which type they convert from, or to.
TZC_ERR checkTypeNumber(const NUR_Inst* inst) {
    const auto numberOf = [](const NUR_Operand* operand) {
        return _tzcLOWER_GetConvTypeCode(typeInfo(operand->typeId).componentTypeId);
    };
    const uint32_t number = inst->opcode == NUR_OP_CONV ? numberOf(inst->src[0])
                                                        : numberOf(inst->dest) << kI2ITypeShift;
    const NUR_Operand* given = inst->src[1];
    if (given->kind == NUR_OPND_IMMEDIATE && given->immediate == number) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage lacks the chip's number of a type in source 1: CONVERT "
                      "needs none",
                      NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader));
}

// A texture or an image is asked for its size, its levels and the like. Only its first and last
// level may come as floats.
TZC_ERR checkQuestion(const NUR_Inst* inst) {
    if (const NUR_Symbol* block = blockIn(inst->src[0]))
        return refuseSymbol(inst, "takes for a texture or an image", block);
    const NUR_BuiltinTypeInfo* result = valueTypeOf(inst->dest);
    if (holdsFloats(result) && inst->opcode != NUR_OP_GET_SAMPLER_LMM)
        return refuseTypes(inst, *result, builtinType(NUR_TYPE_INT));
    const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[0]);
    if (!type || type->flags & NUR_BUILTIN_ANY_IMAGE) return TZC_OK;
    return refuseTypes(inst, *type, builtinType(NUR_TYPE_IMAGE_2D));
}

// Operations that do not make each component of the result from the same ones of their sources.
TZC_ERR checkOther(const NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_CONV:
        case NUR_OP_I2I:
            return checkTypeNumber(inst);
        case NUR_OP_CROSS:
            return checkCross(inst, typeInfo(inst->dest->typeId));
        case NUR_OP_DOT:
            return checkProduct(inst);
        case NUR_OP_DP2:
        case NUR_OP_DP3:
        case NUR_OP_DP4:
            return checkDotProduct(inst);
        case NUR_OP_LDARR:
        case NUR_OP_STARR:
            return checkElement(inst);
        case NUR_OP_IMG_READ:
        case NUR_OP_IMG_READ_3D:
        case NUR_OP_IMG_LOAD:
        case NUR_OP_IMG_LOAD_3D:
        case NUR_OP_IMG_WRITE:
        case NUR_OP_IMG_WRITE_3D:
        case NUR_OP_IMG_STORE:
        case NUR_OP_IMG_STORE_3D:
        case NUR_OP_IMG_ADDR:
        case NUR_OP_IMG_ADDR_3D:
            return checkImage(inst);
        case NUR_OP_IMG_WIDTH:
        case NUR_OP_IMG_HEIGHT:
        case NUR_OP_IMG_DEPTH:
        case NUR_OP_IMG_DIM:
        case NUR_OP_IMG_FORMAT:
        case NUR_OP_IMG_ORDER:
        case NUR_OP_IMG_ARRAY_SIZE:
        case NUR_OP_IMG_TYPE:
        case NUR_OP_GET_SAMPLER_IDX:
        case NUR_OP_GET_SAMPLER_LMM:
        case NUR_OP_GET_SAMPLER_LBS:
        case NUR_OP_GET_SAMPLER_LS:
            return checkQuestion(inst);
        case NUR_OP_KILL:
            for (const NUR_Operand* source : sourcesOf(inst)) warnOfSwizzle(inst, source);
            warnOfUnreadSource(inst);
            return TZC_OK;
        case NUR_OP_STORE_ATTR:
        case NUR_OP_LOAD_ATTR:
        case NUR_OP_LOAD_ATTR_O:
            return checkAttributeAccess(inst);
        case NUR_OP_ATTR_LD:
            return checkAttributeLoad(inst);
        case NUR_OP_ATTR_ST:
            return checkAttributeStore(inst);
        case NUR_OP_EMIT0:
        case NUR_OP_RESTART0:
            return checkEmit(inst);
        case NUR_OP_BARRIER:
            warnOfLoneBarrier(inst);
            return TZC_OK;
        default:
            return TZC_OK;
    }
}

}  // namespace

TZC_ERR misfits::refuseSymbol(const NUR_Inst* inst, const char* what, const NUR_Symbol* symbol) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage %s '%s'", nameOf(inst),
                      stageName(functionOf(inst)->shader), what, nameOf(symbol));
}

TZC_ERR misfits::refuseTypes(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& a,
                             const NUR_BuiltinTypeInfo& b) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage mixes the types %s and %s",
                      nameOf(inst), stageName(functionOf(inst)->shader), a.name, b.name);
}

TZC_ERR misfits::checkComponents(const NUR_Inst* inst, const NUR_Operand* source,
                                 uint32_t channels) {
    const uint32_t count = componentsOf(source);
    if (count == NUR_CHANNEL_COUNT ||
        !(NUR_Swizzle_GetUsedChannels(channels, source->swizzle) >> count))
        return TZC_OK;
    return refuseSymbol(inst, "reads a component behind the last one of", source->symbol);
}

void misfits::warnOfShortVector(const NUR_Inst* inst, const NUR_Operand* source,
                                const NUR_BuiltinTypeInfo& type) {
    if (!isReadWhole(source, type) || !(channelsReadFor(inst, source) >> type.componentCount))
        return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage makes more components than '%s' has, a %s",
                         nameOf(inst), stageName(functionOf(inst)->shader), nameOf(source->symbol),
                         type.name);
}

TZC_ERR tzc::checkTypes(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT* layout) {
    const uint32_t opcode = inst->opcode;
    const NUR_OpcodeInfo& info = opcodeInfo(opcode);
    if (opcode == NUR_OP_PARM || isVision(opcode)) return TZC_OK;
    if (opcode == NUR_OP_BREAK || opcode == NUR_OP_TRAP) return refuseLostJump(inst);
    if (inst->condition && !(info.flags & NUR_OPF_HAS_CONDITION)) warnOfCondition(inst);
    if (info.definesValue && !(info.flags & NUR_OPF_WRITES_MEMORY)) TZC_TRY(checkWritten(inst));
    if (nurOpcodeIsTextureSample(opcode)) {
        TZC_TRY(checkTexture(inst));
        return layout ? checkTextureBinding(inst, *layout) : TZC_OK;
    }
    if (takesAddress(opcode)) return checkAccess(inst);
    if (opcode == NUR_OP_INTRINSIC) return checkIntrinsic(inst);
    if (info.flags & NUR_OPF_HAS_CONDITION && opcode != NUR_OP_CSELECT)
        TZC_TRY(checkComparison(inst));  // source 1 of a CSELECT is a value to choose
    if (opcode == NUR_OP_MUL) TZC_TRY(checkProduct(inst));
    if (info.flags & NUR_OPF_COMPONENTWISE) return checkValues(inst);
    TZC_TRY(checkOther(inst));
    // NORM, FWIDTH, LENGTH and BITINSERT still take the kind of number that they give.
    const Numbers numbers = kNumbers[opcode];
    return numbers == Numbers::kFloats || numbers == Numbers::kIntegers ? checkValues(inst)
                                                                        : TZC_OK;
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
    if (areAlike(*given, type) && haveOneShape(*given, type) && fills(parameter, type, *given)) {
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
