// Operands that do not go together, such as an int in a sum of floats. Machine code has one type
// for an instruction and would read the wrong bits, so the expansion of a front end's shader
// refuses them first. checkTypes() at the end is where to begin.
#include "lower/high/misfits.h"

#include "lower/high/builtin_io.h"
#include "lower/operands.h"
#include "nur/code/data_types.h"
#include "nur/constant/fold.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// ---- conditions

// Only some operations look at a condition. A KILL may have one or none, and so may a STEP.
void warnOfCondition(const NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_KILL || inst->opcode == NUR_OP_STEP) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage has a condition, and does not look at it",
             nameOf(inst), stageName(functionOf(inst)->shader));
}

// The same in all types.
bool isZero(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_IMMEDIATE && !operand->immediate;
}

// Some conditions look at one value. With two, another one may be meant. A CMOV has a place for the
// second in any case, where a 0 may stand. What else is there may be meant for a SELECT.
void warnOfUnreadSource(const NUR_Inst* inst) {
    if (inst->srcCount < 2 || !isOneOperandCondition(inst->condition)) return;
    const NUR_Operand* second = inst->src[1];
    const bool isAlone = inst->srcCount == 2 || inst->src[2]->kind == NUR_OPND_UNDEF,
               isMeant = isAlone || (inst->opcode == NUR_OP_CMOV && !isZero(second));
    if (!isMeant || !valueTypeOf(second)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has a condition of one value, and does not read its "
             "second source",
             nameOf(inst), stageName(functionOf(inst)->shader));
}

bool isChoice(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_CSELECT || inst->opcode == NUR_OP_SELECT;
}

// Other languages have the condition of a choice last, which would make a number of it.
void warnOfLateCondition(const NUR_Inst* inst) {
    const auto isBool = [](const NUR_Operand* operand) {
        return typeFlagsOf(operand->typeId) & NUR_BUILTIN_BOOL;
    };
    const NUR_Operand* last = inst->src[2];
    if (inst->condition != NUR_COND_NZ || last->kind != NUR_OPND_SYMBOL || !isBool(last) ||
        isBool(inst->src[0]) || isBool(inst->dest))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has the boolean '%s' last, and its condition comes first",
             nameOf(inst), stageName(functionOf(inst)->shader), nameOf(last->symbol));
}

// A choice by a boolean asks whether that is true. EQ compares it with what is to be chosen.
void warnOfComparedChoice(const NUR_Inst* inst) {
    if (!isChoice(inst) || inst->src[1]->kind != NUR_OPND_SYMBOL ||
        !(typeFlagsOf(inst->src[0]->typeId) & NUR_BUILTIN_BOOL) ||
        typeFlagsOf(inst->src[1]->typeId) & NUR_BUILTIN_BOOL)
        return;
    TZC_WARN(
        TZC_ERR_INVALID_DATA,
        "%s in the %s stage compares a boolean with '%s', where NUR_COND_NZ asks whether it is "
        "true",
        nameOf(inst), stageName(functionOf(inst)->shader), nameOf(inst->src[1]->symbol));
}

// The bits of a half are no float, but could be compared as one with a 0.0.
bool takesHalfForFloat(const NUR_Operand* operand, const NUR_Operand* zero) {
    return typeInfo(operand->typeId).componentTypeId == NUR_TYPE_HALF && !isZero(operand) &&
           typeInfo(zero->typeId).componentTypeId == NUR_TYPE_FLOAT;
}

TZC_ERR checkComparison(const NUR_Inst* inst) {
    if (!opcodeInfo(inst->opcode).definesValue) {  // else checkValues() sees to that
        for (const NUR_Operand* source : sourcesOf(inst)) TZC_TRY(checkIsOneValue(inst, source));
        if (inst->srcCount) warnOfSwizzle(inst, inst->src[0]);
        if (inst->opcode == NUR_OP_JMPC && inst->srcCount > 1) warnOfSwizzle(inst, inst->src[1]);
    }
    warnOfUnreadSource(inst);
    if (inst->srcCount) warnOfTurnedBits(inst);
    if (isChoice(inst)) warnOfLateCondition(inst);
    if (inst->srcCount < 2 || !inst->condition || isOneOperandCondition(inst->condition))
        return TZC_OK;
    warnOfMask(inst);
    warnOfSign(inst);
    warnOfNarrowType(inst);
    warnOfComparedChoice(inst);
    const NUR_BuiltinTypeInfo* a = valueTypeOf(inst->src[0]);
    const NUR_BuiltinTypeInfo* b = valueTypeOf(inst->src[1]);
    const bool makesMatrix = inst->dest && isMatrix(&typeInfo(inst->dest->typeId));
    if ((isMatrix(a) || isMatrix(b)) && !makesMatrix) return refuseMatrices(inst, sourcesOf(inst));
    const bool looksAtZero = (isZero(inst->src[0]) || isZero(inst->src[1])) &&
                             !takesHalfForFloat(inst->src[0], inst->src[1]) &&
                             !takesHalfForFloat(inst->src[1], inst->src[0]);
    return a && b && !looksAtZero && !areAlike(*a, *b) ? refuseTypes(inst, *a, *b) : TZC_OK;
}

// ---- destinations

// The type of a destination says how many components come out.
void warnOfWideEnable(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo& type = typeInfo(inst->dest->typeId);
    if (channelCount(inst->dest->swizzle) <= type.componentCount) return;
    const bool isVector = type.kind == NUR_TYPEKIND_SCALAR || type.kind == NUR_TYPEKIND_VECTOR;
    if (!isVector || type.flags & NUR_BUILTIN_PACKED || type.regCount != 1 ||
        inst->dest->symbol->kind != NUR_SYM_VARIABLE)
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage writes %u components of '%s' with a %s",
             nameOf(inst), stageName(functionOf(inst)->shader), channelCount(inst->dest->swizzle),
             nameOf(inst->dest->symbol), type.name);
}

TZC_ERR checkWritten(const NUR_Inst* inst) {
    if (!inst->dest || inst->dest->kind != NUR_OPND_SYMBOL) return TZC_OK;
    const NUR_Symbol* symbol = inst->dest->symbol;
    const bool isOutput = symbol->kind == NUR_SYM_VARIABLE &&
                          !(builtinIo(symbol->nameId).readers & 1u << shaderOf(symbol)->kind);
    if (isReadOnly(inst->dest))
        return refuseSymbol(
            inst, isOutput ? "writes to an output that has NUR_STORAGE_IN," : "writes to", symbol);
    const uint32_t written = inst->dest->swizzle;
    if (written == NUR_ENABLE_X) return TZC_OK;
    warnOfWideEnable(inst);
    if (!(written >> componentsOf(inst->dest))) return TZC_OK;
    return refuseSymbol(inst, "writes a component behind the last one of", symbol);
}

// Whether the operation makes the integer 1 of what is true, whatever its result is.
bool makesOne(uint32_t opcode) {
    return opcode == NUR_OP_LOGICAL_NOT || opcode == NUR_OP_ANY || opcode == NUR_OP_ALL;
}
void warnOfOne(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* result = valueTypeOf(inst->dest);
    if (!holdsFloats(result)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage gives the integer 1 to a %s, where CONVERT makes one of a boolean",
             nameOf(inst), stageName(functionOf(inst)->shader), result->name);
}

// ---- elements of arrays

// The address of a block in an array of them.
bool readsAddress(const NUR_Inst* inst, const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    return inst->opcode == NUR_OP_LDARR && !holdsFloats(valueTypeOf(inst->dest)) &&
           typeAt(shader, block->typeId)->kind == NUR_TYPEKIND_ARRAY &&
           holdsStructs(shader, block->typeId);
}

// An index and a value may have changed places.
TZC_ERR checkElement(const NUR_Inst* inst) {
    const bool isRead = inst->opcode == NUR_OP_LDARR;
    const NUR_Operand *array = isRead ? inst->src[0] : inst->dest,
                      *index = isRead ? inst->src[1] : inst->src[0];
    const NUR_Symbol* block = blockIn(array);
    if (block && !readsAddress(inst, block))
        return refuseSymbol(inst, "is for arrays in registers, where LOAD must read", block);
    if (index->kind == NUR_OPND_SYMBOL && (!isBuiltinType(index->typeId) || textureIn(index) ||
                                           isReadWhole(index, builtinType(index->typeId))))
        return refuseSymbol(inst, "takes for an index", index->symbol);
    if (array->kind == NUR_OPND_IMMEDIATE && index->kind == NUR_OPND_SYMBOL && !index->indexWord &&
        !isBuiltinType(index->symbol->typeId))
        return refuseSymbol(inst, "takes for an index", index->symbol);
    const bool isArray = array->kind != NUR_OPND_SYMBOL || array->symbol->kind == NUR_SYM_VIRREG ||
                         !isBuiltinType(array->symbol->typeId) ||
                         builtinType(array->symbol->typeId).kind == NUR_TYPEKIND_MATRIX;
    if (!isArray) return refuseSymbol(inst, "takes for an array", array->symbol);
    if (array->kind != NUR_OPND_SYMBOL) return TZC_OK;
    const NUR_Type* element = typeInsideArrays(functionOf(inst)->shader, array->symbol->typeId);
    if (!isBuiltinType(element->typeId)) return TZC_OK;
    if (!isRead) TZC_TRY(checkIsOneValue(inst, inst->src[1]));
    const NUR_BuiltinTypeInfo* value = valueTypeOf(isRead ? inst->dest : inst->src[1]);
    if (!value) return TZC_OK;
    const NUR_BuiltinTypeInfo& type = builtinType(element->typeId);
    if (!areAlike(type, *value)) return refuseTypes(inst, type, *value);
    warnOfShortVector(inst, isRead ? array : inst->src[1], isRead ? type : *value);
    return TZC_OK;
}

// ---- stages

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
    TZC_WARN(TZC_ERR_INVALID_DATA, "BARRIER in the %s stage has nobody to wait for",
             stageName(shader));
}

// ---- all others

// Only the first source may be a texture or an image, and only where one is read or asked for its
// size and the like. Behind an image may stand a sampler.
TZC_ERR checkTexturesComeFirst(const NUR_Inst* inst) {
    const bool mayTakeTexture =
        numbersOf(inst->opcode) == Numbers::kUnlisted && !makesOne(inst->opcode);
    for (uint32_t i = mayTakeTexture; i < inst->srcCount; ++i) {
        const NUR_Symbol* texture = textureIn(inst->src[i]);
        const uint32_t type = inst->src[i]->typeId;
        if (texture && type != NUR_TYPE_SAMPLER && type != NUR_TYPE_SAMPLER_T)
            return refuseSymbol(inst, "takes a value from the texture", texture);
    }
    return TZC_OK;
}

// Nothing translates a BREAK or a TRAP, and the code would go on behind it.
TZC_ERR refuseLostJump(const NUR_Inst* inst) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage ends nothing, as a %s does",
                      nameOf(inst), stageName(functionOf(inst)->shader),
                      inst->opcode == NUR_OP_BREAK ? "JMP behind the loop" : "KILL or a RET");
}

// Nor these, which would vanish with what they should compute. Without a result they do no harm.
bool isLost(const NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_BLOCK:
        case NUR_OP_ENTRY:
        case NUR_OP_ASSERT:
        case NUR_OP_COMMENT:
        case NUR_OP_PRAGMA:
        case NUR_OP_IMG_QUERY:
            return inst->dest && inst->dest->kind != NUR_OPND_UNDEF;
        default:
            return false;
    }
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
    const bool asksImage = inst->opcode >= NUR_OP_IMG_WIDTH && inst->opcode <= NUR_OP_IMG_TYPE;
    if (asksImage && symbolOfKinds(inst->src[0], NUR_SYM_SAMPLER, NUR_SYM_SAMPLER))
        return refuseSymbol(inst, "asks an image, where GET_SAMPLER_LBS asks the texture",
                            inst->src[0]->symbol);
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
            return checkCross(inst, typeInfo(inst->dest->typeId), sourcesOf(inst));
        case NUR_OP_DOT:
            warnOfRepeatedComponent(inst, sourcesOf(inst));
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
            if (inst->srcCount > 1) warnOfSwizzle(inst, inst->src[1]);
            TZC_TRY(refuseMatrices(inst, sourcesOf(inst)));
            return checkComparison(inst);
        case NUR_OP_ALL:
        case NUR_OP_ANY:
            TZC_TRY(checkIsOneValue(inst, inst->src[0]));
            warnOfHighestBit(inst);
            [[fallthrough]];
        case NUR_OP_FWIDTH:
        case NUR_OP_JMPC:
        case NUR_OP_JMP_ANY:
            return refuseMatrices(inst, sourcesOf(inst));
        case NUR_OP_LENGTH:
        case NUR_OP_NORM:
            warnOfRepeatedComponent(inst, sourcesOf(inst));
            return refuseMatrices(inst, sourcesOf(inst));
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
            if (!isLost(inst)) return TZC_OK;
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "%s in the %s stage has a result, and nothing translates it",
                              nameOf(inst), stageName(functionOf(inst)->shader));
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

TZC_ERR misfits::refuseModifier(const NUR_Inst* inst, const char* operand, uint32_t modifier) {
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage has the modifier %u for a %s, which it does not take",
                      nameOf(inst), stageName(functionOf(inst)->shader), modifier, operand);
}

TZC_ERR misfits::refuseMatrices(const NUR_Inst* inst, std::span<NUR_Operand* const> sources) {
    for (const NUR_Operand* source : sources) {
        const NUR_BuiltinTypeInfo* type = source ? valueTypeOf(source) : nullptr;
        if (isMatrix(type))
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "%s in the %s stage takes a %s, and is only for scalars and vectors, "
                              "such as its columns",
                              nameOf(inst), stageName(functionOf(inst)->shader), type->name);
    }
    return TZC_OK;
}

TZC_ERR tzc::checkTypes(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT* layout) {
    const uint32_t opcode = inst->opcode;
    const NUR_OpcodeInfo& info = opcodeInfo(opcode);
    if (opcode == NUR_OP_PARM || isVision(opcode)) return TZC_OK;
    if (opcode == NUR_OP_BREAK || opcode == NUR_OP_TRAP) return refuseLostJump(inst);
    if (inst->condition && !(info.flags & NUR_OPF_HAS_CONDITION)) warnOfCondition(inst);
    if ((info.definesValue && !(info.flags & NUR_OPF_WRITES_MEMORY)) || isAtomic(opcode))
        TZC_TRY(checkWritten(inst));
    TZC_TRY(checkTexturesComeFirst(inst));
    TZC_TRY(checkReadComponents(inst));
    if (nurOpcodeIsTextureSample(opcode)) {
        TZC_TRY(checkTexture(inst));
        return layout ? checkTextureBinding(inst, *layout) : TZC_OK;
    }
    if (takesAddress(opcode)) return checkAccess(inst);
    if (makesOne(opcode)) warnOfOne(inst);
    if (opcode == NUR_OP_INTRINSIC) return checkIntrinsic(inst);
    if (info.flags & NUR_OPF_HAS_CONDITION) TZC_TRY(checkComparison(inst));
    if (opcode == NUR_OP_MUL) TZC_TRY(checkProduct(inst));
    if (info.flags & NUR_OPF_COMPONENTWISE) return checkValues(inst);
    TZC_TRY(checkOther(inst));
    const Numbers numbers = numbersOf(opcode);
    // NORM, FWIDTH, LENGTH and those that insert bits.
    if (numbers == Numbers::kFloats || numbers == Numbers::kIntegers) return checkValues(inst);
    // Products such as DOT: checkOther() has seen the lengths of their vectors.
    return numbers == Numbers::kFloatsOrIntegers ? checkKinds(inst) : TZC_OK;
}
