// Calls of built-in functions, which INTRINSIC stands for.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <initializer_list>

#include "lower/high/misfits.h"
#include "tzc/nur/constant.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// What the library knows of a function of GLSL.
struct Function {
    uint8_t argumentCount;  // 0 for one that is not known here
    Numbers numbers;
    bool keepsLength;  // whether the result is as long as those of the arguments that are vectors
};

constexpr auto kFunctions = [] {
    std::array<Function, NUR_INTRIN_LAST> table = {};
    const auto list = [&table](Function function, std::initializer_list<uint32_t> numbers) {
        for (const uint32_t number : numbers) table[number] = function;
    };
    list({1, Numbers::kFloatsOrIntegers, true}, {NUR_INTRIN_ABS, NUR_INTRIN_SIGN});
    list({2, Numbers::kFloatsOrIntegers, true},
         {NUR_INTRIN_MIN, NUR_INTRIN_MAX, NUR_INTRIN_NMIN, NUR_INTRIN_NMAX});
    list({3, Numbers::kFloatsOrIntegers, true}, {NUR_INTRIN_CLAMP, NUR_INTRIN_NCLAMP});
    list({1, Numbers::kFloats, true},
         {NUR_INTRIN_FLOOR,      NUR_INTRIN_CEIL,    NUR_INTRIN_TRUNC,    NUR_INTRIN_ROUND,
          NUR_INTRIN_ROUND_EVEN, NUR_INTRIN_FRACT,   NUR_INTRIN_EXP,      NUR_INTRIN_EXP2,
          NUR_INTRIN_LOG,        NUR_INTRIN_LOG2,    NUR_INTRIN_SQRT,     NUR_INTRIN_INVERSESQRT,
          NUR_INTRIN_RADIANS,    NUR_INTRIN_DEGREES, NUR_INTRIN_SIN,      NUR_INTRIN_COS,
          NUR_INTRIN_TAN,        NUR_INTRIN_ASIN,    NUR_INTRIN_ACOS,     NUR_INTRIN_ATAN,
          NUR_INTRIN_SINH,       NUR_INTRIN_COSH,    NUR_INTRIN_TANH,     NUR_INTRIN_ASINH,
          NUR_INTRIN_ACOSH,      NUR_INTRIN_ATANH,   NUR_INTRIN_NORMALIZE});
    list({2, Numbers::kFloats, true},
         {NUR_INTRIN_POW, NUR_INTRIN_ATAN2, NUR_INTRIN_STEP, NUR_INTRIN_REFLECT});
    list({3, Numbers::kFloats, true}, {NUR_INTRIN_MIX, NUR_INTRIN_FMA, NUR_INTRIN_SMOOTHSTEP,
                                       NUR_INTRIN_FACEFORWARD, NUR_INTRIN_REFRACT});
    list({1, Numbers::kFloats, false}, {NUR_INTRIN_LENGTH});
    list({2, Numbers::kFloats, false}, {NUR_INTRIN_DISTANCE, NUR_INTRIN_CROSS});
    list({1, Numbers::kIntegers, false}, {NUR_INTRIN_FINDLSB, NUR_INTRIN_FINDMSB});
    list({3, Numbers::kIntegers, true}, {NUR_INTRIN_MADSAT});
    return table;
}();

bool takesMatrices(uint32_t function) {
    switch (function) {
        case NUR_INTRIN_DETERMINANT:
        case NUR_INTRIN_MATRIXINVERSE:
        case NUR_INTRIN_MATRIX_COMP_MULT:
        case NUR_INTRIN_TRANSPOSE:
        case NUR_INTRIN_MATRIX_TIMES_SCALAR:
        case NUR_INTRIN_MATRIX_TIMES_VECTOR:
        case NUR_INTRIN_MATRIX_TIMES_MATRIX:
        case NUR_INTRIN_VECTOR_TIMES_MATRIX:
        case NUR_INTRIN_OUTER_PRODUCT:
            return true;
        default:
            return false;
    }
}

// The first functions, up to ZEMI_END, are those of the vision extension of OpenCL. In a stage of
// graphics, somebody has taken the number of an opcode for that of a function.
TZC_ERR checkFunctionNumber(const NUR_Inst* inst) {
    const uint32_t function = inst->src[0]->intrinsic, kind = functionOf(inst)->shader->kind;
    const bool isOfKernels = function < NUR_INTRIN_ZEMI_END && function != NUR_INTRIN_BIT_EXTRACT;
    if (!isOfKernels || kind == NUR_SHADER_COMPUTE || kind == NUR_SHADER_LIBRARY) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage is a function of kernels: its number, %u, may be that of "
                      "an opcode",
                      nameOf(inst), stageName(functionOf(inst)->shader), function);
}

// Whether its two vectors are of one length.
TZC_ERR checkDistance(const NUR_Inst* inst, std::span<NUR_Operand* const> args) {
    const NUR_BuiltinTypeInfo *a = args.size() == 2 ? valueTypeOf(args[0]) : nullptr,
                              *b = a ? valueTypeOf(args[1]) : nullptr;
    const bool areVectors = b && a->kind == NUR_TYPEKIND_VECTOR && b->kind == NUR_TYPEKIND_VECTOR;
    return areVectors && a->componentCount != b->componentCount ? refuseTypes(inst, *a, *b)
                                                                : TZC_OK;
}

// Of the functions that add up products of components.
void warnOfRepeatIn(const NUR_Inst* inst, std::span<NUR_Operand* const> args) {
    switch (inst->src[0]->intrinsic) {
        case NUR_INTRIN_FACEFORWARD:  // of its last two
            return warnOfRepeatedComponent(inst, args.last(std::min<size_t>(args.size(), 2)));
        case NUR_INTRIN_DISTANCE:
        case NUR_INTRIN_LENGTH:
        case NUR_INTRIN_NORMALIZE:
        case NUR_INTRIN_REFLECT:
        case NUR_INTRIN_REFRACT:
            return warnOfRepeatedComponent(inst, args);
        default:
            return;
    }
}

// The argument that chooses between the two others: the first of a SELECT, and the last of a mix if
// that is a boolean. NUR_NONE for other functions.
uint32_t conditionOf(uint32_t function, std::span<NUR_Operand* const> args) {
    if (function == NUR_INTRIN_SELECT) return 0;
    const bool isByBool = function == NUR_INTRIN_MIX && args.size() == 3 &&
                          typeFlagsOf(args[2]->typeId) & NUR_BUILTIN_BOOL;
    return isByBool ? 2 : NUR_NONE;
}

TZC_ERR checkChoice(const NUR_Inst* inst, std::span<NUR_Operand* const> args, uint32_t condition,
                    const NUR_BuiltinTypeInfo& result) {
    TZC_TRY(refuseMatrices(inst, args));
    for (uint32_t i = 0; i < args.size(); ++i)
        TZC_TRY(
            checkValue(inst, args[i], i == condition ? Numbers::kAny : Numbers::kChosen, result));
    return TZC_OK;
}

// GLSL has a scalar behind the vectors, as in mix(a, b, 0.5), and none before them. One that is to
// be spread may still stand there, but hardly before vectors alone.
void warnOfOrder(const NUR_Inst* inst, std::span<NUR_Operand* const> args) {
    const auto isOfKind = [](const NUR_Operand* argument, uint32_t kind) {
        return argument->kind == NUR_OPND_SYMBOL && typeInfo(argument->typeId).kind == kind &&
               argument->symbol->typeId == argument->typeId;
    };
    const uint32_t function = inst->src[0]->intrinsic;
    const bool isMix = function == NUR_INTRIN_MIX;
    if ((!isMix && function != NUR_INTRIN_CLAMP) || args.size() != 3 ||
        !isOfKind(args[0], NUR_TYPEKIND_SCALAR) || !isOfKind(args[2], NUR_TYPEKIND_VECTOR) ||
        (isMix && !isOfKind(args[1], NUR_TYPEKIND_VECTOR)))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has the scalar '%s' first and the vector '%s' last: its arguments "
             "are %s",
             nameOf(inst), stageName(functionOf(inst)->shader), nameOf(args[0]->symbol),
             nameOf(args[2]->symbol),
             isMix ? "the two values and then the share of the second"
                   : "the value, the least and the most");
}

// Between them there is nothing.
void warnOfLimits(const NUR_Inst* clamp, std::span<NUR_Operand* const> args,
                  const NUR_BuiltinTypeInfo& result) {
    // The first component of a vector stands for all. What is no number in the code is none here.
    const auto numberIn = [&](const NUR_Operand* limit) -> double {
        const NUR_BuiltinTypeInfo& type = typeInfo(limit->typeId);
        if (!areAlike(result, type) || type.componentTypeId == NUR_TYPE_HALF ||
            (limit->kind != NUR_OPND_IMMEDIATE && limit->kind != NUR_OPND_CONST))
            return NAN;
        const uint32_t bits = NUR_Operand_GetConstChannelValue(limit, functionOf(clamp)->shader,
                                                               NUR_CHANNEL_X, nullptr);
        if (holdsFloats(&type)) return std::bit_cast<float>(bits);
        // A front end may give an int where the numbers have no sign.
        return result.flags & NUR_BUILTIN_SIGNED ? static_cast<int32_t>(bits)
                                                 : static_cast<double>(bits);
    };
    if (args.size() != 3) return;
    const double least = numberIn(args[1]), most = numberIn(args[2]);
    if (!(least > most) || mayBeSkipped(clamp)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage keeps a number between %g and %g: the least comes first",
             nameOf(clamp), stageName(functionOf(clamp)->shader), least, most);
}

bool accessesImage(uint32_t function) {
    return function == NUR_INTRIN_IMAGE_LOAD || function == NUR_INTRIN_IMAGE_LOAD_3D ||
           function == NUR_INTRIN_IMAGE_STORE || function == NUR_INTRIN_IMAGE_STORE_3D ||
           function == NUR_INTRIN_IMAGE_FETCH || function == NUR_INTRIN_IMAGE_ADDR;
}
// All functions that are called IMAGE_QUERY_ and something, such as IMAGE_QUERY_SIZE.
bool queriesImage(uint32_t function) {
    return function >= NUR_INTRIN_IMAGE_QUERY_FORMAT && function <= NUR_INTRIN_IMAGE_QUERY_TYPE;
}

}  // namespace

TZC_ERR misfits::checkArgumentCount(const NUR_Inst* inst) {
    const uint32_t count = inst->src[1]->parameters->count,
                   taken = kFunctions[inst->src[0]->intrinsic].argumentCount;
    if (!taken || count <= taken) return TZC_OK;  // one that is missing is missed where it is read
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage has %u arguments, and takes %u",
                      nameOf(inst), stageName(functionOf(inst)->shader), count, taken);
}

// An OpenCL kernel may have its arguments elsewhere, and other functions than those of GLSL.
TZC_ERR misfits::checkIntrinsic(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* result = inst->dest ? valueTypeOf(inst->dest) : nullptr;
    const uint32_t function = inst->src[0]->intrinsic;
    if (inst->src[1]->kind != NUR_OPND_PARAMETERS ||
        (isOpenClKernel(functionOf(inst)->shader) && !kFunctions[function].argumentCount &&
         function != NUR_INTRIN_SELECT))
        return TZC_OK;
    TZC_TRY(checkFunctionNumber(inst));
    if (accessesImage(function)) return checkImageFunction(inst);
    if (queriesImage(function)) return checkQuery(inst);

    const std::span<NUR_Operand*> args = argsOf(inst->src[1]->parameters);
    if (const uint32_t condition = conditionOf(function, args); result && condition != NUR_NONE)
        return checkChoice(inst, args, condition, *result);
    if (result && function == NUR_INTRIN_CROSS && !isOpenClKernel(functionOf(inst)->shader))
        TZC_TRY(checkCross(inst, *result, args));
    if (!takesMatrices(function)) TZC_TRY(refuseMatrices(inst, args));
    const Function& known = kFunctions[function];
    if (known.argumentCount && inst->dest->kind <= NUR_OPND_UNDEF)
        TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage has no destination for its result",
                 nameOf(inst), stageName(functionOf(inst)->shader));
    if (!result || !known.argumentCount) return TZC_OK;
    TZC_TRY(checkResult(inst, *result, known.numbers));
    if (function == NUR_INTRIN_DISTANCE) TZC_TRY(checkDistance(inst, args));
    warnOfRepeatIn(inst, args);
    warnOfOrder(inst, args);
    if (function == NUR_INTRIN_CLAMP) warnOfLimits(inst, args, *result);
    for (const NUR_Operand* argument : args) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(argument);
        if (known.keepsLength) {
            TZC_TRY(checkValue(inst, argument, known.numbers, *result));
        } else if (type && holdsFloats(type) != holdsFloats(result)) {
            return refuseTypes(inst, *result, *type);
        } else if (type) {
            TZC_TRY(checkComponents(inst, argument, leadingChannels(type->componentCount)));
        }
    }
    return TZC_OK;
}
