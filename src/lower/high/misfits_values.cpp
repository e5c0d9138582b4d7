// Operations that make each component of their result from the same one of their sources: whether
// the operands have the right types, and whether each component that is read is there.
#include <algorithm>
#include <array>
#include <utility>

#include "lower/high/builtin_io.h"
#include "lower/high/misfits.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

constexpr struct {
    uint32_t first, last;
    Numbers numbers;
} kRanges[] = {
    {NUR_OP_CMOV, NUR_OP_CMOV, Numbers::kChosen},
    {NUR_OP_CMP, NUR_OP_CMP, Numbers::kChosen},
    {NUR_OP_SAT, NUR_OP_NEG, Numbers::kFloatsOrIntegers},
    {NUR_OP_FLOOR, NUR_OP_EXP2, Numbers::kFloats},
    {NUR_OP_SIGN, NUR_OP_SIGN, Numbers::kFloatsOrIntegers},
    {NUR_OP_FRAC, NUR_OP_FWIDTH, Numbers::kFloats},
    {NUR_OP_SIN, NUR_OP_ATAN, Numbers::kFloats},
    {NUR_OP_ADD, NUR_OP_REM, Numbers::kFloatsOrIntegers},
    {NUR_OP_IMOD, NUR_OP_IMOD, Numbers::kIntegers},
    {NUR_OP_MAX, NUR_OP_MULLO, Numbers::kFloatsOrIntegers},
    {NUR_OP_MULHI, NUR_OP_MULHI, Numbers::kIntegers},
    {NUR_OP_POW, NUR_OP_POW, Numbers::kFloats},
    {NUR_OP_DOT, NUR_OP_DP4, Numbers::kFloatsOrIntegers},
    {NUR_OP_CROSS, NUR_OP_STEP, Numbers::kFloatsOrIntegers},
    {NUR_OP_LENGTH, NUR_OP_LENGTH, Numbers::kFloats},
    {NUR_OP_AND_BITWISE, NUR_OP_ROTATE, Numbers::kIntegers},
    {NUR_OP_MAD, NUR_OP_FMA, Numbers::kFloatsOrIntegers},
    {NUR_OP_IMADLO0, NUR_OP_IMADHI1, Numbers::kIntegers},
    {NUR_OP_CSELECT, NUR_OP_SELECT, Numbers::kChosen},
    {NUR_OP_BITFIND_MSB, NUR_OP_UCARRY, Numbers::kIntegers},
};

constexpr auto kNumbers = [] {
    std::array<Numbers, NUR_OP_MAXOPCODE> numbers = {};
    for (const auto& range : kRanges)
        for (uint32_t opcode = range.first; opcode <= range.last; ++opcode)
            numbers[opcode] = range.numbers;
    return numbers;
}();

bool holdsMatrix(const NUR_Operand* operand) {
    return isMatrix(&typeInfo(operand->typeId));
}

// The channels of the result that the source is read for. In a product with a matrix, or one that
// makes a matrix, a vector is read as long as it is, whatever the length of the result.
uint32_t channelsReadFor(const NUR_Inst* inst, const NUR_Operand* source) {
    if (inst->opcode == NUR_OP_MUL) {
        const NUR_BuiltinTypeInfo& type = typeInfo(source->typeId);
        if (type.kind == NUR_TYPEKIND_VECTOR &&
            (holdsMatrix(inst->dest) || holdsMatrix(inst->src[0]) || holdsMatrix(inst->src[1])))
            return leadingChannels(type.componentCount);
    }
    return inst->dest->swizzle;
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

// I2F makes floats of integers, and F2I, F2IRND, GETEXP and GETMANT the reverse.
TZC_ERR checkConversion(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const bool makesFloats = inst->opcode == NUR_OP_I2F;
    const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[0]);
    if (holdsFloats(&result) != makesFloats)
        return refuseTypes(inst, result, builtinType(makesFloats ? NUR_TYPE_FLOAT : NUR_TYPE_INT));
    if (!type || holdsFloats(type) != makesFloats) return TZC_OK;
    return refuseTypes(inst, *type, builtinType(makesFloats ? NUR_TYPE_INT : NUR_TYPE_FLOAT));
}

// A copy keeps the bits, and those of a small integer are nearly 0 as a float.
void warnOfTinyFloat(const NUR_Inst* inst, const NUR_Operand* source,
                     const NUR_BuiltinTypeInfo& type) {
    if (holdsFloats(&type) || !isNoUsualFloat(source->immediate)) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage takes the bits of the integer %u for a float",
                         nameOf(inst), stageName(functionOf(inst)->shader), source->immediate);
}

// A MOV may be meant to copy the bits of another type, but who chooses a value wants the number.
void warnOfOtherKind(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result,
                     const NUR_BuiltinTypeInfo& type) {
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage copies the bits of a %s to a %s, where CONVERT makes "
                         "one of the other",
                         nameOf(inst), stageName(functionOf(inst)->shader), type.name, result.name);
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

// Of the lesser or greater of two numbers, or their quotient, where one is an int and the other a
// uint: a constant with the first bit is a number below 0 in the one type, and a large one in the
// other.
void warnOfSign(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    const bool looksAtSign = opcode == NUR_OP_MIN || opcode == NUR_OP_MAX || opcode == NUR_OP_DIV ||
                             (opcode >= NUR_OP_MOD && opcode <= NUR_OP_IMOD);
    if (!looksAtSign) return;
    const auto isOther = [](const NUR_Operand* number, const NUR_Operand* other) {
        if (number->kind != NUR_OPND_IMMEDIATE || !(number->immediate >> 31)) return false;
        const uint32_t a = typeInfo(number->typeId).componentTypeId,
                       b = typeInfo(other->typeId).componentTypeId;
        return (a == NUR_TYPE_INT && b == NUR_TYPE_UINT) ||
               (a == NUR_TYPE_UINT && b == NUR_TYPE_INT);
    };
    const NUR_Operand *a = inst->src[0], *b = inst->src[1];
    if (!isOther(a, b)) std::swap(a, b);
    if (!isOther(a, b)) return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage takes an int and a uint, and one of them is %d or %u",
                         nameOf(inst), stageName(functionOf(inst)->shader),
                         static_cast<int>(a->immediate), a->immediate);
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

// The copy keeps the bits of each register, which are another number in another type.
void warnOfOtherParts(const NUR_Inst* copy, const NUR_Symbol* source) {
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage copies the bits of '%s' to an array or a struct of "
                         "another type or length",
                         nameOf(copy), stageName(functionOf(copy)->shader), nameOf(source));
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
    if (count && count < registersOf(inst->dest->typeId))
        return refuseSymbol(inst, "fills an array or a struct with more than there is in", source);
    if (!haveSameRegisters(shader, inst->src[0]->typeId, inst->dest->typeId))
        warnOfOtherParts(inst, source);
    return TZC_OK;
}

}  // namespace

Numbers misfits::numbersOf(uint32_t opcode) {
    return kNumbers[opcode];
}

Numbers misfits::numbersOf(const NUR_Inst* inst, uint32_t source) {
    const Numbers numbers = numbersOf(inst->opcode);
    const uint32_t firstChosen = inst->opcode == NUR_OP_CMOV || inst->opcode == NUR_OP_CMP ? 2 : 1;
    return numbers == Numbers::kChosen && source < firstChosen ? Numbers::kAny : numbers;
}

uint32_t misfits::componentsOf(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || operand->symbol->kind != NUR_SYM_VARIABLE)
        return NUR_CHANNEL_COUNT;
    const NUR_Symbol* variable = operand->symbol;
    // Some built-in ones may be declared longer than they are.
    const uint32_t integers = builtinIo(variable->nameId).integers;
    if (integers && !(typeFlagsOf(variable->typeId) & NUR_BUILTIN_FLOAT)) return integers;
    const bool isElement = !isBuiltinType(variable->typeId) && isBuiltinType(operand->typeId);
    const NUR_BuiltinTypeInfo& type =
        typeInfo(isElement ? typeInsideArrays(shaderOf(variable), variable->typeId)->typeId
                           : variable->typeId);
    const bool isVector = type.regCount == 1 && !(type.flags & NUR_BUILTIN_PACKED) && type.channels;
    return isVector ? type.channels : uint32_t{NUR_CHANNEL_COUNT};
}

bool misfits::isReadWhole(const NUR_Operand* source, const NUR_BuiltinTypeInfo& type) {
    return source->kind == NUR_OPND_SYMBOL && type.kind == NUR_TYPEKIND_VECTOR &&
           source->swizzle == NUR_Swizzle_GenSwizzleByComponentCount(type.componentCount);
}

void misfits::warnOfMask(const NUR_Inst* inst) {
    const NUR_Inst* before = inst->prev;
    if (!before || before->opcode != NUR_OP_COMPARE) return;
    const bool isConverted = inst->opcode == NUR_OP_CONVERT;
    const bool isCompared = (inst->condition == NUR_COND_EQ || inst->condition == NUR_COND_NE) &&
                            inst->src[1]->kind == NUR_OPND_IMMEDIATE &&
                            inst->src[1]->immediate == 1;
    const NUR_Operand *mask = before->dest, *source = inst->src[0];
    if ((!isConverted && !isCompared) || source->kind != NUR_OPND_SYMBOL ||
        mask->kind != NUR_OPND_SYMBOL || source->symbol != mask->symbol ||
        !(typeFlagsOf(source->typeId) & NUR_BUILTIN_BOOL))
        return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage takes 1 for what is true in '%s', and COMPARE gives "
                         "-1: see SET",
                         nameOf(inst), stageName(functionOf(inst)->shader), nameOf(source->symbol));
}

void misfits::warnOfSwizzle(const NUR_Inst* inst, const NUR_Operand* source) {
    if (readsOneChannel(source) || source->kind != NUR_OPND_SYMBOL ||
        typeInfo(source->typeId).kind != NUR_TYPEKIND_SCALAR || componentsOf(source) == 1)
        return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage reads '%s' as one number, and its swizzle names more",
                         nameOf(inst), stageName(functionOf(inst)->shader), nameOf(source->symbol));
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

void misfits::warnOfLongVector(const NUR_Inst* inst, const NUR_Operand* source,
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

TZC_ERR misfits::checkNumbers(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result,
                              Numbers numbers) {
    if (numbers == Numbers::kFloats && !holdsFloats(&result))
        return refuseTypes(inst, result, builtinType(NUR_TYPE_FLOAT));
    if (numbers == Numbers::kIntegers && holdsFloats(&result))
        return refuseTypes(inst, result, builtinType(NUR_TYPE_UINT));
    if (numbers == Numbers::kFloatsOrIntegers && result.flags & NUR_BUILTIN_BOOL)
        return refuseTypes(inst, result, builtinType(NUR_TYPE_INT));
    return TZC_OK;
}

TZC_ERR misfits::checkValue(const NUR_Inst* inst, const NUR_Operand* source, Numbers numbers,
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
    const bool isCopied = inst->opcode == NUR_OP_MOV || numbers == Numbers::kChosen,
               isTruth = isCopied && result.flags & NUR_BUILTIN_BOOL,
               mayDiffer = (isCopied || numbers == Numbers::kAny) && !isTruth,
               isAlike = areAlike(result, *type);
    if ((!isAlike && !mayDiffer) || (inst->opcode != NUR_OP_MUL && !fitsShape(result, *type)))
        return refuseTypes(inst, result, *type);
    const bool isImmediate = source->kind == NUR_OPND_IMMEDIATE,
               isZero = isImmediate && !source->immediate;  // the same in all types
    if (isCopied && isImmediate && result.componentTypeId == NUR_TYPE_FLOAT) {
        warnOfTinyFloat(inst, source, *type);
    } else if (numbers == Numbers::kChosen && !isAlike && !isZero) {
        warnOfOtherKind(inst, result, *type);
    }
    if (numbers != Numbers::kAny || inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_CONVERT ||
        opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_CONDITION)
        warnOfShortVector(inst, source, *type);
    warnOfLongVector(inst, source, result, *type);
    return TZC_OK;
}

TZC_ERR misfits::checkValues(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* result = valueTypeOf(inst->dest);
    if (!result) return checkWhole(inst);
    TZC_TRY(checkResultModifier(inst, *result));
    if ((inst->opcode >= NUR_OP_I2F && inst->opcode <= NUR_OP_F2IRND) ||
        inst->opcode == NUR_OP_GETEXP || inst->opcode == NUR_OP_GETMANT)
        TZC_TRY(checkConversion(inst, *result));
    TZC_TRY(checkNumbers(inst, *result, numbersOf(inst->opcode)));
    for (uint32_t i = 0; i < inst->srcCount; ++i)
        TZC_TRY(checkValue(inst, inst->src[i], numbersOf(inst, i), *result));
    warnOfNumber(inst, *result);
    warnOfSign(inst);
    if (inst->opcode == NUR_OP_CONVERT) warnOfMask(inst);
    warnOfBits(inst, *result);
    return TZC_OK;
}

TZC_ERR misfits::checkKinds(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* result = valueTypeOf(inst->dest);
    for (const NUR_Operand* source : sourcesOf(inst)) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(source);
        if (result && type && !areAlike(*result, *type)) return refuseTypes(inst, *result, *type);
    }
    return TZC_OK;
}
