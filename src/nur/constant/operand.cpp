// What an operand reads when that is known at compile time: a number, a constant, or a register of
// a uniform that has a value.
#include <algorithm>
#include <bit>
#include <iterator>

#include "nur/code/questions.h"
#include "nur/constant/fold.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

constexpr uint32_t kConstWords = std::size(decltype(NUR_Const::value){}.u32);

bool changesValue(const NUR_Operand* operand) {
    return operand->modifier != 0 || operand->leftShift != 0;
}

// Whether the operand has no index, or one that is known at compile time.
bool hasConstantIndex(const NUR_Operand* operand) {
    return operand->isImmediateIndex ||
           (operand->indexMode == NUR_INDEX_NONE && operand->index == 0);
}

const NUR_Symbol* initUniformOf(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || !operand->symbol) return nullptr;
    const NUR_Symbol* symbol = operand->symbol;
    const bool hasValue = symbol->kind == NUR_SYM_UNIFORM && symbol->uniform &&
                          symbol->flags & NUR_UNIFLAG_INITIALIZED;
    return hasValue ? symbol : nullptr;
}

// One register of a uniform's value.
struct InitRegister {
    uint32_t constId = NUR_NONE;
    uint32_t index = 0;  // among the registers of that constant
    const NUR_BuiltinTypeInfo* type = nullptr;
};

// An array has one constant for each of its elements, which must not be arrays or structs.
InitRegister initRegisterOf(const NUR_Shader* shader, const NUR_Operand* operand,
                            const NUR_Symbol* symbol, const NUR_Uniform* uniform,
                            uint32_t elementBase) {
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    if (!type || !hasConstantIndex(operand)) return {};
    const bool isArray = type->kind == NUR_TYPEKIND_ARRAY;
    const uint32_t elementTypeId = isArray ? type->baseTypeId : type->typeId;
    const int64_t index = int64_t{operand->index} + operand->subIndex;
    if (!isBuiltinType(elementTypeId) || index < 0) return {};

    const NUR_BuiltinTypeInfo* info = &builtinType(elementTypeId);
    if (info->regCount == 0) return {};
    const uint64_t element = index / info->regCount;
    const auto reg = static_cast<uint32_t>(index % info->regCount);
    if (!isArray) return element ? InitRegister{} : InitRegister{uniform->constId, reg, info};
    const uint64_t place = elementBase + element;
    if (!uniform->constIds || place >= arrayLengthOf(type)) return {};
    return {uniform->constIds[place], reg, info};
}

// Where the constant has the word that a channel of the register holds. A component of 64 bits has
// its two words side by side there, but in different registers. The words of a long8:
//
//     in the constant    0     1     2     3     4     5     6     7     8     9     ...
//     component          0     0     1     1     2     2     3     3     4     4     ...
//     its half           low   high  low   high  low   high  low   high  low   high  ...
//     register           r0.x  r1.x  r0.y  r1.y  r0.z  r1.z  r0.w  r1.w  r2.x  r3.x  ...
uint32_t wordPlace(const InitRegister& reg, uint32_t channel) {
    if (!reg.type) return channel;  // a constant that no uniform gives
    if (!hasLongComponents(*reg.type)) return reg.index * reg.type->channels + channel;
    const uint32_t component = reg.index / 2 * NUR_CHANNEL_COUNT + channel;
    return 2 * component + reg.index % 2;
}

// Adds a constant of the words that a register of 64-bit components holds: all lower or all upper
// ones. There are more than four when the operand reads a longer vector.
uint32_t addWordsOfRegister(NUR_Shader* shader, const NUR_Operand* operand,
                            const InitRegister& reg) {
    const NUR_Const* whole = constantAt(shader, reg.constId);
    const uint32_t start = reg.index / 2 * NUR_CHANNEL_COUNT;  // the register's first component
    const uint32_t readCount =
        isBuiltinType(operand->typeId) ? builtinType(operand->typeId).componentCount : 0;
    const uint32_t count =
        std::min(reg.type->componentCount - start, std::max(readCount, uint32_t{4}));
    if (!whole || start + count > std::size(whole->value.u64)) return NUR_NONE;

    uint32_t words[kConstWords] = {};
    for (uint32_t i = 0; i < count; ++i) words[i] = whole->value.u32[wordPlace(reg, i)];
    uint32_t id;
    const uint32_t typeId = NUR_TypeId_ComposeNonOpaqueType(NUR_TYPE_UINT, count, 1);
    return NUR_Shader_AddConstant(shader, typeId, words, &id) ? NUR_NONE : id;
}

// The words that the operand's swizzle selects from; false when they are not known.
bool readWords(const NUR_Shader* shader, const NUR_Operand* operand,
               uint32_t (&words)[NUR_CHANNEL_COUNT]) {
    InitRegister reg;
    if (operand->kind == NUR_OPND_CONST) {
        reg.constId = operand->constId;
    } else if (const NUR_Symbol* symbol = initUniformOf(operand)) {
        reg = initRegisterOf(shader, operand, symbol, symbol->uniform, 0);
    }
    const NUR_Const* constant = constantAt(shader, reg.constId);
    if (!constant) return false;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t place = wordPlace(reg, channel);
        if (place >= kConstWords) return false;
        words[channel] = constant->value.u32[place];
    }
    return true;
}

}  // namespace

// The value as a constant of the operand's type. To an instruction, a swizzle of 0 is xxxx. But a
// front end also leaves it at 0 where it means a whole vector, such as a texel offset; so here 0
// stands for xyzw.
bool tzc::readValue(const NUR_Shader* shader, const NUR_Operand* operand, NUR_Const* outValue) {
    const uint32_t typeId = operand->typeId;
    if (!wordTypeOf(typeId) || builtinType(typeId).regCount != 1) {
        const NUR_Const* constant =
            operand->kind == NUR_OPND_CONST ? constantAt(shader, operand->constId) : nullptr;
        if (constant) *outValue = *constant;
        return constant;
    }
    uint32_t words[NUR_CHANNEL_COUNT];
    if (!readWords(shader, operand, words)) return false;
    *outValue = {.typeId = typeId};
    const uint32_t swizzle = operand->swizzle ? operand->swizzle : uint32_t{NUR_SWIZZLE_XYZW};
    for (uint32_t i = 0; i < builtinType(typeId).channels; ++i) {
        outValue->value.u32[i] = words[nurSwizzleChannel(swizzle, i)];
    }
    return true;
}

uint32_t NUR_Operand_IsConstOrInitUniform(const NUR_Operand* operand) {
    if (!operand || operand->kind == NUR_OPND_TEXLD || changesValue(operand)) return 0;
    if (operand->kind == NUR_OPND_IMMEDIATE || operand->kind == NUR_OPND_CONST) return 1;
    const NUR_Symbol* symbol = initUniformOf(operand);
    return symbol &&
           initRegisterOf(shaderOf(symbol), operand, symbol, symbol->uniform, 0).constId !=
               NUR_NONE;
}

uint32_t NUR_Operand_GetConstChannelValue(const NUR_Operand* operand, NUR_Shader* shader,
                                          uint32_t channel, uint32_t* outComponentType) {
    if (outComponentType) {
        *outComponentType = isBuiltinType(operand->typeId)
                                ? builtinType(operand->typeId).componentTypeId
                                : uint32_t{NUR_TYPE_UNKNOWN};
    }
    if (operand->kind == NUR_OPND_IMMEDIATE) return operand->immediate;
    uint32_t words[NUR_CHANNEL_COUNT];
    return readWords(shader, operand, words) ? words[nurSwizzleChannel(operand->swizzle, channel)]
                                             : 0;
}

uint32_t NUR_Operand_IsConstZero(NUR_Shader* shader, const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_IMMEDIATE) {
        NUR_Const value;
        return readValue(shader, operand, &value) && NUR_Const_IsZero(&value);
    }
    if (!isBuiltinType(operand->typeId)) return 0;
    const NUR_BuiltinTypeInfo& type = builtinType(operand->typeId);
    if (type.flags & NUR_BUILTIN_FLOAT) return operand->immediateFloat == 0;
    return type.flags & (NUR_BUILTIN_SIGNED | NUR_BUILTIN_UNSIGNED) && operand->immediate == 0 &&
           (!hasLongComponents(type) || operand->immediateHigh == 0);
}

uint32_t NUR_Const_IsZero(const NUR_Const* constant) {
    if (!isBuiltinType(constant->typeId)) return 0;
    const NUR_BuiltinTypeInfo& type = builtinType(constant->typeId);
    const uint32_t count = std::min(type.channels * type.regCount, kConstWords);
    for (uint32_t i = 0; i < count; ++i) {
        const bool isZero = type.flags & NUR_BUILTIN_FLOAT ? constant->value.f32[i] == 0
                                                           : constant->value.u32[i] == 0;
        if (!isZero) return 0;
    }
    return 1;
}

uint32_t NUR_Operand_GetUniformInitConst(NUR_Shader* shader, const NUR_Operand* operand,
                                         const NUR_Symbol* uniformSymbol,
                                         const NUR_Uniform* uniform, uint32_t elementBase) {
    const InitRegister reg = initRegisterOf(shader, operand, uniformSymbol, uniform, elementBase);
    if (reg.constId == NUR_NONE || !hasLongComponents(*reg.type)) return reg.constId;
    return addWordsOfRegister(shader, operand, reg);
}

// ---- an index that another operand gives

TZC_ERR NUR_Operand_SetRelIndexingFromOperand(NUR_Shader* shader, NUR_Operand* operand,
                                              const NUR_Operand* indexOperand) {
    const uint32_t channel = nurSwizzleChannel(indexOperand->swizzle, NUR_CHANNEL_X);
    if (NUR_Operand_IsConstOrInitUniform(indexOperand)) {
        uint32_t typeId;
        uint32_t index =
            NUR_Operand_GetConstChannelValue(indexOperand, shader, NUR_CHANNEL_X, &typeId);
        if (builtinType(typeId).flags & NUR_BUILTIN_FLOAT) {
            index = truncateToInteger(std::bit_cast<float>(index), /*isUnsigned=*/false);
        }
        NUR_Operand_SetRelIndexingImmed(operand, static_cast<int32_t>(index));
        return TZC_OK;
    }
    const bool isSymbol =
        indexOperand->kind == NUR_OPND_SYMBOL || indexOperand->kind == NUR_OPND_VIRREG;
    if (!isSymbol || !hasConstantIndex(indexOperand) || changesValue(indexOperand))
        return TZC_ERR_INVALID_ARGUMENT;
    const uint32_t reg =
        firstRegOf(indexOperand->symbol) + indexOperand->index + indexOperand->subIndex;
    uint32_t symbolId;
    TZC_TRY(findRegSymbol(shader, reg, &symbolId));
    NUR_Operand_SetRelIndexing(operand, symbolId);
    operand->indexMode = NUR_INDEX_X + channel;
    return TZC_OK;
}
