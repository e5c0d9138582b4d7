// Whether an operation gets the kind of numbers that it is for: floats, halves, integers or truth
// values. kRules says what becomes of a source that holds another kind than the result, and
// kNumbers which operations have which rule. checkValues() near the end is where to begin.
#include <algorithm>
#include <array>
#include <initializer_list>

#include "lower/high/misfits.h"
#include "nur/symbol/builtin_names.h"
#include "support/numeric.h"
#include "tzc/nur/constant.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// ---- sources of another kind than the result

enum Fate : uint8_t {
    kPasses,
    kIsRefused,
    kWarnsOfBits,      // the bits are copied, where the number must be meant
    kWarnsOfTinyBits,  // the same, unless the bits may be those of a float on purpose
};

struct Rule {
    Numbers numbers;  // what the operation does with the source
    // What becomes of the source when it is not like the result, as areAlike() has it:
    Fate floatForBool;     // such as 0.5 for a bool
    Fate literalForFloat;  // such as 1 for a float
    Fate boolForFloat;     // a bool variable
    Fate other;            // such as an int variable for a float
    // Whether it warns of a vector that is shorter than the result, whatever it holds. Some
    // operations that are not listed do not go by components: COPY takes a number of bytes.
    bool warnsOfShortVector;
};

// clang-format off
constexpr Rule kRules[] = {
    //                           floatForBool  literalForFloat   boolForFloat  other         warnsOfShortVector
    {Numbers::kUnlisted,         kPasses,      kPasses,          kPasses,      kPasses,      false},  // COPY
    {Numbers::kAny,              kPasses,      kPasses,          kPasses,      kPasses,      true},   // CONVERT
    {Numbers::kCopied,           kIsRefused,   kWarnsOfTinyBits, kWarnsOfBits, kPasses,      true},   // MOV
    {Numbers::kChosen,           kIsRefused,   kWarnsOfTinyBits, kWarnsOfBits, kWarnsOfBits, true},   // CMOV
    {Numbers::kFloatsOrIntegers, kIsRefused,   kIsRefused,       kIsRefused,   kIsRefused,   true},   // ADD
    {Numbers::kFloats,           kIsRefused,   kIsRefused,       kIsRefused,   kIsRefused,   true},   // SQRT
    {Numbers::kIntegers,         kIsRefused,   kIsRefused,       kIsRefused,   kIsRefused,   true},   // LSHIFT
};
// clang-format on

Fate fateOf(const NUR_Operand* source, const NUR_BuiltinTypeInfo& type, const Rule& rule,
            const NUR_BuiltinTypeInfo& result) {
    if (areAlike(result, type)) return kPasses;
    if (result.flags & NUR_BUILTIN_BOOL) return rule.floatForBool;
    if (result.componentTypeId != NUR_TYPE_FLOAT) return rule.other;
    if (source->kind == NUR_OPND_IMMEDIATE || source->kind == NUR_OPND_CONST)
        return rule.literalForFloat;
    return type.flags & NUR_BUILTIN_BOOL ? rule.boolForFloat : rule.other;
}

void warnOfBits(const NUR_Inst* inst, const NUR_Operand* source, const NUR_BuiltinTypeInfo& type,
                const NUR_BuiltinTypeInfo& result) {
    const bool isZero = source->kind == NUR_OPND_IMMEDIATE && !source->immediate;
    if (isZero || !hasTypedNumbers(functionOf(inst)->shader)) return;  // 0 is the same in all types
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage copies the bits of a %s to a %s, where CONVERT makes "
             "one of the other",
             nameOf(inst), stageName(functionOf(inst)->shader), type.name, result.name);
}

// The bits of a small integer are nearly 0 as a float, and those of one below 0 are no number.
// Those of -1 may be a mask, but for a position.
void warnOfTinyBits(const NUR_Inst* inst, const NUR_Operand* literal,
                    const NUR_BuiltinTypeInfo& type) {
    NUR_Shader* shader = functionOf(inst)->shader;
    if (holdsFloats(&type) || !hasTypedNumbers(shader)) return;
    const NUR_Symbol* result = underlyingSymbol(inst->dest);
    const bool isPosition = result && result->nameId == NUR_NAME_GL_POSITION;
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        const uint32_t word = NUR_Operand_GetConstChannelValue(literal, shader, channel, nullptr);
        const bool isNegative = type.flags & NUR_BUILTIN_SIGNED &&
                                (isSmallIntegerInFloat(~word) || (isPosition && !~word));
        if (!isNoUsualFloat(word) && !isNegative) continue;
        return TZC_WARN(TZC_ERR_INVALID_DATA,
                        "%s in the %s stage takes the bits of the integer %d for a float",
                        nameOf(inst), stageName(shader), word);
    }
}

// ---- the operations

constexpr auto kNumbers = [] {
    std::array<Numbers, NUR_OP_MAXOPCODE> table = {};  // Numbers::kUnlisted for all others
    const auto list = [&table](Numbers numbers, std::initializer_list<uint32_t> opcodes) {
        for (const uint32_t opcode : opcodes) table[opcode] = numbers;
    };
    list(Numbers::kAny,
         {NUR_OP_CONVERT, NUR_OP_COMPARE, NUR_OP_SET, NUR_OP_SETP, NUR_OP_MOVA, NUR_OP_BITCAST,
          NUR_OP_I2F, NUR_OP_F2I, NUR_OP_F2IRND, NUR_OP_GETEXP, NUR_OP_GETMANT});
    list(Numbers::kCopied, {NUR_OP_MOV});
    list(Numbers::kChosen, {NUR_OP_CMOV, NUR_OP_CMP, NUR_OP_CSELECT, NUR_OP_SELECT});
    list(Numbers::kFloatsOrIntegers,
         {NUR_OP_ADD,  NUR_OP_SUB,   NUR_OP_MUL, NUR_OP_DIV, NUR_OP_MOD,  NUR_OP_REM,  NUR_OP_MAD,
          NUR_OP_SAT,  NUR_OP_MULLO, NUR_OP_ABS, NUR_OP_NEG, NUR_OP_SIGN, NUR_OP_MIN,  NUR_OP_MAX,
          NUR_OP_STEP, NUR_OP_DOT,   NUR_OP_DP2, NUR_OP_DP3, NUR_OP_DP4,  NUR_OP_CROSS});
    list(
        Numbers::kFloats,
        {NUR_OP_FLOOR, NUR_OP_CEIL,   NUR_OP_FIX,      NUR_OP_FRAC,   NUR_OP_RCP,      NUR_OP_SQRT,
         NUR_OP_RSQ,   NUR_OP_POW,    NUR_OP_EXP2,     NUR_OP_LOG2,   NUR_OP_PRE_LOG2, NUR_OP_SIN,
         NUR_OP_COS,   NUR_OP_TAN,    NUR_OP_ASIN,     NUR_OP_ACOS,   NUR_OP_ATAN,     NUR_OP_DSX,
         NUR_OP_DSY,   NUR_OP_FWIDTH, NUR_OP_NORM,     NUR_OP_LENGTH, NUR_OP_FMA,      NUR_OP_SINPI,
         NUR_OP_COSPI, NUR_OP_MUL_Z,  NUR_OP_NORM_MUL, NUR_OP_ADDLO,  NUR_OP_PRE_DIV});
    list(Numbers::kIntegers,
         {NUR_OP_AND_BITWISE, NUR_OP_OR_BITWISE, NUR_OP_XOR_BITWISE,    NUR_OP_NOT_BITWISE,
          NUR_OP_LSHIFT,      NUR_OP_RSHIFT,     NUR_OP_LOGICAL_RSHIFT, NUR_OP_ROTATE,
          NUR_OP_IMOD,        NUR_OP_MULHI,      NUR_OP_UCARRY,         NUR_OP_IMADLO0,
          NUR_OP_IMADLO1,     NUR_OP_IMADHI0,    NUR_OP_IMADHI1,        NUR_OP_BITFIND_MSB,
          NUR_OP_BITFIND_LSB, NUR_OP_CTZ,        NUR_OP_LEADZERO,       NUR_OP_POPCOUNT,
          NUR_OP_BITSEL,      NUR_OP_BITREV,     NUR_OP_BYTEREV,        NUR_OP_BITINSERT,
          NUR_OP_BITINSERT1,  NUR_OP_BITINSERT2, NUR_OP_BITEXTRACT,     NUR_OP_BITRANGE,
          NUR_OP_BITRANGE1,   NUR_OP_ADDSAT,     NUR_OP_SUBSAT,         NUR_OP_MULSAT,
          NUR_OP_MADSAT});
    return table;
}();

// ---- other checks of a source or a result

// Floats are kept between 0 and 1, and integers within their type.
TZC_ERR checkResultModifier(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const uint32_t modifier = inst->dest->modifier;
    if (!modifier || modifier == (holdsFloats(&result) ? NUR_DSTMOD_SAT : NUR_DSTMOD_INT_SAT))
        return TZC_OK;
    return refuseModifier(inst, "result", modifier);
}

// Whether the uniform has an address in x: that of a pointer, or of a block of an expanded shader.
// The registers of Direct3D may hold one whatever type they have.
bool holdsAddress(const NUR_Symbol* uniform) {
    const bool isOfBlock = uniform->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR ||
                           uniform->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR;
    return uniform->uniform->isPointer || (isOfBlock && hasTypedNumbers(shaderOf(uniform)));
}

// Whatever type the operand has, a texture is no value, and a block only an address and a size.
TZC_ERR checkResource(const NUR_Inst* inst, const NUR_Operand* source,
                      const NUR_BuiltinTypeInfo& result) {
    if (const NUR_Symbol* texture = textureIn(source))
        return refuseSymbol(inst, "takes a value from the texture", texture);
    const NUR_Symbol* block = blockIn(source);
    const bool convertsSize = inst->opcode == NUR_OP_CONVERT &&
                              source->typeId == NUR_TYPE_UINT_X2 &&
                              source->swizzle == NUR_SWIZZLE_YYYY;
    if (block && holdsFloats(&result) && !convertsSize)
        return refuseSymbol(inst, "takes a value, where LOAD must get it, from", block);
    if (block) warnOfSize(inst, source);
    const bool readsX = !nurSwizzleChannel(source->swizzle, 0);
    const NUR_Symbol *uniform = symbolOfKinds(source, NUR_SYM_UNIFORM, NUR_SYM_UNIFORM),
                     *pointer = uniform && readsX && holdsAddress(uniform) ? uniform : nullptr;
    if (pointer && holdsFloats(&result))
        return refuseSymbol(inst, "takes a value, where LOAD must get it, from the address in",
                            pointer);
    if ((pointer || (block && readsX)) && inst->opcode == NUR_OP_MUL)
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage multiplies the address of '%s': LOAD gets what lies there",
                 nameOf(inst), stageName(shaderOf(source->symbol)), nameOf(source->symbol));
    return TZC_OK;
}

bool isConversion(uint32_t opcode) {
    return opcode == NUR_OP_I2F || opcode == NUR_OP_F2I || opcode == NUR_OP_F2IRND ||
           opcode == NUR_OP_GETEXP || opcode == NUR_OP_GETMANT;
}

// I2F makes floats of integers, and the others make integers of floats.
TZC_ERR checkConversion(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result) {
    const bool makesFloats = inst->opcode == NUR_OP_I2F;
    const NUR_BuiltinTypeInfo &from = builtinType(makesFloats ? NUR_TYPE_INT : NUR_TYPE_FLOAT),
                              &to = builtinType(makesFloats ? NUR_TYPE_FLOAT : NUR_TYPE_INT);
    if (holdsFloats(&result) != makesFloats) return refuseTypes(inst, result, to);
    const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[0]);
    return type && holdsFloats(type) == makesFloats ? refuseTypes(inst, *type, from) : TZC_OK;
}

// Other languages take a number apart so, whose bits fill the vector. Here only a packed vector has
// its components side by side.
void warnOfSplitNumber(const NUR_Inst* bitcast, const NUR_BuiltinTypeInfo& number,
                       const NUR_BuiltinTypeInfo& result) {
    const uint32_t size = builtinType(result.componentTypeId).byteSize;
    if (number.kind != NUR_TYPEKIND_SCALAR || result.kind != NUR_TYPEKIND_VECTOR ||
        result.flags & NUR_BUILTIN_PACKED || number.byteSize != result.componentCount * size ||
        channelCount(bitcast->dest->swizzle) < 2)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage gives the lowest bits of a %s to each component of a %s",
             nameOf(bitcast), stageName(functionOf(bitcast)->shader), number.name, result.name);
}

// What the operation takes for this source. The first ones of a choice are for its condition, which
// may look at anything.
Numbers numbersOfSource(const NUR_Inst* inst, uint32_t source) {
    const bool choosesThird = inst->opcode == NUR_OP_CMOV || inst->opcode == NUR_OP_CMP;
    const bool isForCondition = source < (choosesThird ? 2 : 1);
    const Numbers numbers = kNumbers[inst->opcode];
    return numbers == Numbers::kChosen && isForCondition ? Numbers::kAny : numbers;
}

}  // namespace

Numbers misfits::numbersOf(uint32_t opcode) {
    return kNumbers[opcode];
}

TZC_ERR misfits::checkResult(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result,
                             Numbers numbers) {
    const bool isFloat = holdsFloats(&result);
    const char* made = numbers == Numbers::kFloats && !isFloat    ? "floats"
                       : numbers == Numbers::kIntegers && isFloat ? "integers"
                       : numbers == Numbers::kFloatsOrIntegers && result.flags & NUR_BUILTIN_BOOL
                           ? "numbers"
                           : nullptr;
    if (!made) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage makes %s, and its result is a %s",
                      nameOf(inst), stageName(functionOf(inst)->shader), made, result.name);
}

TZC_ERR misfits::checkIsOneValue(const NUR_Inst* inst, const NUR_Operand* source) {
    if (const NUR_Symbol* texture = textureIn(source))
        return refuseSymbol(inst, "takes a value from the texture", texture);
    const NUR_Symbol* block = blockIn(source);
    const NUR_BuiltinTypeInfo* type = valueTypeOf(source);
    if (block && (!type || holdsFloats(type)))
        return refuseSymbol(inst, "takes a value, where LOAD must get it, from", block);
    const bool isWhole = source->kind == NUR_OPND_SYMBOL &&
                         isArrayOrStruct(typeAt(functionOf(inst)->shader, source->typeId));
    return isWhole ? refuseSymbol(inst, "takes one value from all of", source->symbol) : TZC_OK;
}

TZC_ERR misfits::checkValue(const NUR_Inst* inst, const NUR_Operand* source, Numbers numbers,
                            const NUR_BuiltinTypeInfo& result) {
    if (source->modifier & NUR_SRCMOD_X3) return refuseModifier(inst, "source", source->modifier);
    if (source->kind == NUR_OPND_SYMBOL) {
        TZC_TRY(checkResource(inst, source, result));
        TZC_TRY(checkComponents(inst, source, channelsReadFor(inst, source)));
    }
    if (source->typeId == inst->dest->typeId) {
        warnOfUnshiftedVector(inst, source, typeInfo(source->typeId));
        return TZC_OK;
    }
    if (source->kind == NUR_OPND_SYMBOL && source->symbol->kind == NUR_SYM_FIELD)
        return refuseSymbol(inst,
                            "names a member of a struct, to which the id of another shader's "
                            "symbol may lead,",
                            source->symbol);
    if (!isBuiltinType(source->typeId) && source->kind == NUR_OPND_SYMBOL)
        return refuseSymbol(inst, "takes one value from all of", source->symbol);
    const NUR_BuiltinTypeInfo* type = valueTypeOf(source);
    if (!type) return TZC_OK;

    // The sources of a MUL may be a matrix and a vector: checkProduct() has seen whether they fit.
    const bool hasRightShape = inst->opcode == NUR_OP_MUL || fitsShape(result, *type);
    const Rule& rule = *std::ranges::find(kRules, numbers, &Rule::numbers);
    switch (hasRightShape ? fateOf(source, *type, rule, result) : kIsRefused) {
        case kPasses:
            break;
        case kIsRefused:
            return refuseTypes(inst, result, *type);
        case kWarnsOfBits:
            warnOfBits(inst, source, *type, result);
            break;
        case kWarnsOfTinyBits:
            warnOfTinyBits(inst, source, *type);
            break;
    }
    if (inst->opcode == NUR_OP_BITCAST) warnOfSplitNumber(inst, *type, result);
    if (rule.warnsOfShortVector) warnOfShortVector(inst, source, *type);
    if (type->kind == NUR_TYPEKIND_SCALAR) warnOfScalarType(inst, source);
    if (source->kind == NUR_OPND_CONST) warnOfShortConstant(inst, source, *type);
    warnOfLongVector(inst, source, result, *type);
    return TZC_OK;
}

TZC_ERR misfits::checkValues(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* result = valueTypeOf(inst->dest);
    if (!result) return checkAggregate(inst);
    TZC_TRY(checkResultModifier(inst, *result));
    if (isConversion(inst->opcode)) TZC_TRY(checkConversion(inst, *result));
    TZC_TRY(checkResult(inst, *result, kNumbers[inst->opcode]));
    for (uint32_t i = 0; i < inst->srcCount; ++i)
        TZC_TRY(checkValue(inst, inst->src[i], numbersOfSource(inst, i), *result));
    warnOfNumbers(inst, *result);
    return TZC_OK;
}

TZC_ERR misfits::checkKinds(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* result = valueTypeOf(inst->dest);
    for (const NUR_Operand* source : sourcesOf(inst)) {
        TZC_TRY(checkIsOneValue(inst, source));
        const NUR_BuiltinTypeInfo* type = valueTypeOf(source);
        if (result && type && !areAlike(*result, *type)) return refuseTypes(inst, *result, *type);
    }
    return TZC_OK;
}
