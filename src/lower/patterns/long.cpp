// Operations on 64-bit integers that treat the two words alike are done once on each. The low words
// of a vector lie in one register, its low part, and the upper words in the next one, its upper
// part. docs/lowering.md explains the words of the tables.
#include "lower/patterns/long.h"

#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/options.h"

namespace tzc {

using namespace notation;

namespace {

enum Word : uint32_t {
    kLowWord,
    kUpperWord
};

uint32_t signFill(const NUR_Operand* operand, uint32_t value) {
    return isSigned(operand) && value >> 31 ? UINT32_MAX : 0;
}

TZC_ERR takeConstantWords(NUR_Shader* shader, NUR_Operand* operand, Word word) {
    const NUR_Const* whole = constantAt(shader, operand->constId);
    const uint32_t count = typeInfo(whole->typeId).channels;
    NUR_Const part = {};
    for (uint32_t i = 0; i < count; ++i) {
        part.value.u32[i] = isInt64(operand) ? whole->value.u32[2 * i + word]
                                             : signFill(operand, whole->value.u32[i]);
    }
    return NUR_Shader_AddConstant(shader, vectorType(NUR_TYPE_UINT, count), &part.value,
                                  &operand->constId);
}

void typeAsPart(NUR_Operand* operand) {
    operand->typeId = vectorType(NUR_TYPE_UINT, typeInfo(operand).channels);
}

// What a modifier does to one word depends on the other.
constexpr auto hasPlainSources = allSourcesAre<isUnmodified>;

// clang-format off
// MOV_LONG joins two words, LONGLO and LONGHI take one out.
constexpr TZC_PATTERN kMovLong[] = {
    {{match(NUR_OP_MOV_LONG, o1, o2, o3)},
     {emit(NUR_OP_MOV, kSame, o1(toLowPart), o2),
      emit(NUR_OP_MOV, kSame, o1(toUpperPart), o3)},
     TZC_PATTERN_SAVES_SOURCES},
};

constexpr TZC_PATTERN kLongLo[] = {
    {{match(NUR_OP_LONGLO, o1, o2).when(hasPlainSources)},
     {emit(NUR_OP_MOV, kSame, o1(toLowPart), o2(toLowPart))}},
};

constexpr TZC_PATTERN kLongHi[] = {
    {{match(NUR_OP_LONGHI, o1, o2).when(hasPlainSources)},
     {emit(NUR_OP_MOV, kSame, o1(toLowPart), o2(toUpperPart))}},
};

constexpr TZC_PATTERN kBitwise[] = {
    {{match(kAnyOpcode, o1, o2, o3).when(writesLong, hasPlainSources)},
     {emit(kSameOpcode, o1(toLowPart), o2(toLowPart), o3(toLowPart)),
      emit(kSameOpcode, o1(toUpperPart), o2(toUpperPart), o3(toUpperPart))}},
};

constexpr TZC_PATTERN kNot[] = {
    {{match(NUR_OP_NOT_BITWISE, o1, o2).when(writesLong, hasPlainSources)},
     {emit(NUR_OP_NOT_BITWISE, o1(toLowPart), o2(toLowPart)),
      emit(NUR_OP_NOT_BITWISE, o1(toUpperPart), o2(toUpperPart))}},
};
// clang-format on

}  // namespace

bool splitsLongs(PatternContext* context, NUR_Inst* inst) {
    return isOpenClKernel(context->shader) && ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR] &&
           chipHas<TZC_HW_INTEGER>(context, inst);
}

void toLowPart(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    if (!isInt64(operand)) return;
    if (operand->kind == NUR_OPND_CONST) {
        check(context, takeConstantWords(context->shader, operand, kLowWord));
    }
    typeAsPart(operand);
}

void bothToLowPart(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    toLowPart(context, inst, inst->dest);
    if (operand) return toLowPart(context, inst, operand);
    for (NUR_Operand* source : sourcesOf(inst)) toLowPart(context, inst, source);
}

TZC_ERR takeUpperPart(PatternContext* context, NUR_Inst*, NUR_Operand* operand, uint32_t offset) {
    if (isImmediate(operand)) {
        becomeNumber(
            operand, NUR_TYPE_UINT,
            isInt64(operand) ? operand->immediateHigh : signFill(operand, operand->immediate));
        return TZC_OK;
    }
    if (operand->kind == NUR_OPND_CONST) {
        TZC_TRY(takeConstantWords(context->shader, operand, kUpperWord));
        typeAsPart(operand);
        return TZC_OK;
    }
    typeAsPart(operand);
    return advanceRegister(context->shader, operand, offset);
}

void toUpperPart(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    check(context, takeUpperPart(context, inst, operand, kUpperPartOffset));
}

PatternList longPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_MOV_LONG:
            return kMovLong;
        case NUR_OP_LONGLO:
            return kLongLo;
        case NUR_OP_LONGHI:
            return kLongHi;
        case NUR_OP_AND_BITWISE:
        case NUR_OP_OR_BITWISE:
        case NUR_OP_XOR_BITWISE:
            return kBitwise;
        case NUR_OP_NOT_BITWISE:
            return kNot;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_LONG
#include "lower/patterns/established_names.h"
