// Copies, conversions, fused operations, bit fields and jumps. A ztSL record has two sources, so
// what needs more comes as a group of records side by side, and becomes one instruction.
// docs/legacy.md has a table of the groups.
//
// docs/lowering.md explains the words of the tables. Where several ztSL opcodes have become one of
// NUR, withVariant() says which is meant. kRefusal, the last of a table, takes half a group, which
// has no meaning, and ends the link.
#include "legacy/convert/patterns/lists.h"

namespace tzc::convert {

using namespace notation;

namespace {

// ---- copies of several registers
//
// COPY result, value, bytes becomes one move for each register of 16 bytes. The registers of four
// long integers hold their low words and their high words, and move as such:
//
//     COPY  t10, t12, 32                 COPY  t10, 5, 32, where t10 is a long4
//
//     MOV   float4 t10, float4 t12       MOV   uint4 t10, 5
//     MOV   float4 t11, float4 t13       MOV   uint4 t11, 0

constexpr uint32_t kMostMoves = 4;

template <uint32_t least, uint32_t most>
bool copiesBytes(PatternContext*, NUR_Inst* inst) {
    const NUR_Operand* size = inst->src[1];
    return isImmediate(size) && size->immediate >= least && size->immediate <= most;
}
constexpr auto _tzcConv_IsCopySize16 = copiesBytes<0, 16>;
constexpr auto _tzcConv_IsCopySize32 = copiesBytes<17, 32>;
constexpr auto _tzcConv_IsCopySize64 = copiesBytes<49, 64>;

uint32_t _tzcConv_GetOperandRegisterType(const NUR_Operand* operand) {
    const NUR_Symbol* variable =
        operand->kind == NUR_OPND_SYMBOL ? NUR_Operand_GetUnderlyingSymbol(operand) : nullptr;
    const bool isOfWide = variable && typeInfo(variable->typeId).kind == NUR_TYPEKIND_VECTOR &&
                          typeInfo(variable->typeId).regCount > 1;
    return _tzcConv_GetRegisterType(isOfWide ? variable->typeId : operand->typeId);
}

// The two registers of a long value go as words.
void _tzcConv_SetRegisterType(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    inst->dest->typeId = _tzcConv_GetOperandRegisterType(inst->dest);
    if (!isImmediate(operand)) operand->typeId = inst->dest->typeId;
    bothToLowPart(context, inst, operand);
}

// An index register stays, and counts from the later register.
TZC_ERR moveUp(NUR_Shader* shader, NUR_Operand* operand, uint32_t count) {
    if (!namesSymbol(operand->kind)) return TZC_OK;
    if (!isIndexedByRegister(operand)) return advanceRegister(shader, operand, count);
    if (operand->symbol->kind != NUR_SYM_VIRREG) {
        if (operand->subIndex + count > kMaxSubIndex) return TZC_ERR_INVALID_ARGUMENT;
        operand->subIndex += count;
        return TZC_OK;
    }
    const uint32_t indexWord = std::exchange(operand->indexWord, 0);
    TZC_TRY(advanceRegister(shader, operand, count));
    operand->indexWord = indexWord;
    return TZC_OK;
}

template <uint32_t count>
void moveBothUp(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    check(context, moveUp(context->shader, inst->dest, count));
    check(context, moveUp(context->shader, operand, count));
}
// The registers of a long vector hold low words and high words in turn, so every second move takes
// the high word of a number.
template <uint32_t count>
void moveToRegister(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    if (count % 2 && isImmediate(operand) && isInt64(operand)) toUpperPart(context, inst, operand);
    moveBothUp<count>(context, inst, operand);
    _tzcConv_SetRegisterType(context, inst, operand);
}
constexpr auto _tzcConv_MoveToRegister1 = moveToRegister<1>;
constexpr auto _tzcConv_MoveToRegister2 = moveToRegister<2>;
constexpr auto _tzcConv_MoveToRegister3 = moveToRegister<3>;

void takeRestOfSize(PatternContext*, NUR_Inst*, NUR_Operand* size) {
    size->immediate -= kMostMoves * kRegisterBytes;
}

// clang-format off
// The action on o2 changes o1 as well.
#define MOVE(action) emit(NUR_OP_MOV, o1, o2(action))
#define THREE_MOVES \
    MOVE(_tzcConv_SetRegisterType), MOVE(_tzcConv_MoveToRegister1), MOVE(_tzcConv_MoveToRegister2)
constexpr TZC_PATTERN kCopy[] = {
    {{match(NUR_OP_COPY, o1, o2, o3).when(_tzcConv_IsCopySize16, sourceIs<0, isInt64>)},
     {MOVE(_tzcConv_SetRegisterType)}},
    {{match(NUR_OP_COPY, o1, o2, o3).when(_tzcConv_IsCopySize16)},
     {emit(NUR_OP_MOV, o1, o2)}},
    {{match(NUR_OP_COPY, o1, o2, o3).when(_tzcConv_IsCopySize32)},
     {MOVE(_tzcConv_SetRegisterType), MOVE(_tzcConv_MoveToRegister1)}},
    {{match(NUR_OP_COPY, o1, o2, o3).when(copiesBytes<33, 48>)},
     {THREE_MOVES}},
    {{match(NUR_OP_COPY, o1, o2, o3).when(_tzcConv_IsCopySize64)},
     {THREE_MOVES, MOVE(_tzcConv_MoveToRegister3)}},
    {{match(NUR_OP_COPY, o1, o2, o3).when(copiesBytes<65, UINT32_MAX>)},
     {THREE_MOVES, MOVE(_tzcConv_MoveToRegister3),
      emit(NUR_OP_COPY, o1, o2(moveBothUp<kMostMoves>), o3(takeRestOfSize))},
     TZC_PATTERN_RESUME_AT_NEW},
    kRefusal,
};
#undef THREE_MOVES
#undef MOVE
// clang-format on

// ---- conversions

void setComponents(NUR_Operand* operand, uint32_t componentTypeId) {
    operand->typeId = vectorType(componentTypeId, typeInfo(operand).componentCount);
}

// A recorded format of the right class is kept.
void typeBothSides(NUR_Operand* integer, NUR_Operand* real) {
    if (isFloat(integer))
        setComponents(integer,
                      componentOf(integer) == NUR_TYPE_HALF ? NUR_TYPE_SHORT : NUR_TYPE_INT);
    if (!isFloat(real))
        setComponents(real, isInt8(real) || isInt16(real) ? NUR_TYPE_HALF : NUR_TYPE_FLOAT);
}
void _tzcConv_SetI2FTypes(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    typeBothSides(inst->src[0], inst->dest);
}
void _tzcConv_SetF2ITypes(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    typeBothSides(inst->dest, inst->src[0]);
}

// CONV has the format of its source in a constant. An immediate half has the bits of a float.
void _tzcConv_SetConvertType(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const NUR_Operand* format = context->matched->src[1];
    if (isPacked(operand) || !isImmediate(format)) return;
    if (isImmediate(operand)) {
        if (!isInt64(operand))  // it may become one
            operand->immediateHigh = isSigned(operand) && operand->immediate >> 31 ? UINT32_MAX : 0;
        operand->typeId = _tzcConv_GetTypeFromFormat(format->immediate, /*components=*/1,
                                                     /*packed=*/false, /*halfAsFloat=*/true);
        return;
    }
    operand->typeId =
        _tzcConv_GetTypeFromFormat(format->immediate, typeInfo(inst->dest).componentCount,
                                   /*packed=*/false, /*halfAsFloat=*/false);
}

// clang-format off
// I2F and F2I say by their opcode which side is the float. Where the recorded formats say something
// else, the types are put right; CONVERT goes by them alone.
constexpr TZC_PATTERN kConvert[] = {
    {{match(withVariant(NUR_OP_CONVERT, kToFloat), o1, o2)
          .whenAny(sourceIs<0, isFloat>, destIs<isIntOrBool>)},
     {emit(NUR_OP_CONVERT, o1(_tzcConv_SetI2FTypes), o2)}},
    {{match(withVariant(NUR_OP_CONVERT, kToInteger), o1, o2)
          .whenAny(sourceIs<0, isIntOrBool>, destIs<isFloat>)},
     {emit(NUR_OP_CONVERT, o1(_tzcConv_SetF2ITypes), o2)}},
};

constexpr TZC_PATTERN kConv0[] = {
    {{match(NUR_OP_CONV0, o1, o2, o3)},
     {emit(NUR_OP_CONVERT, o1, o2(_tzcConv_SetConvertType))}},
};
// clang-format on

// ---- products and sums

bool _tzcConv_HasFmaSupport(PatternContext* context, NUR_Inst*) {
    return ztHW_HasFeature(conversionOf(context).caps, TZC_HW_FMA);
}

// clang-format off
// a * b + c in one instruction, which rounds once. The product stays for other code that reads it.
constexpr TZC_PATTERN kMul[] = {
    {{match(withVariant(NUR_OP_MUL, kFusable), o1, o2, o3)
          .when(_tzcConv_HasFmaSupport, destIs<isFloat>, sparesFirstSources),
      match(NUR_OP_ADD, o4, o1, o5).when(hasChannelsOfFirst)},
     {emit(NUR_OP_MUL, o1, o2, o3),
      emit(NUR_OP_FMA, o4, o2, o3, o5)}},
};

// Products and sums of complex numbers: three sources in two records
template <uint32_t opcode>
constexpr TZC_PATTERN kComplex[] = {
    {{match(opcode, o1, o2, o3),
      match(opcode, o4, o5, o6)},
     {emit(opcode, o4, o2, o3, o6)}},
    kRefusal,
};
// clang-format on

// ---- bit fields

// A BITINSERT takes one offset and one width for all channels; a BITEXTRACT takes one for each.
bool hasRangeForEachChannel(PatternContext*, NUR_Inst* inst) {
    return isDefined(inst->src[3]) && !(isReplicated(inst->src[2]) && isReplicated(inst->src[3]));
}

// clang-format off
// BITRANGE holds the offset and the width for the BITEXTRACT or BITINSERT behind it. Loads may
// stand between them, and go in front. kBitField then looks at a BITINSERT.
constexpr TZC_PATTERN kBitRange[] = {
    {{match(NUR_OP_BITRANGE, o1, o2, o3),
      match(NUR_OP_LOAD, o4, o5, o6).when(sparesFirstSources)},
     {emit(NUR_OP_LOAD, o4, o5, o6),
      emit(NUR_OP_BITRANGE, o1, o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_BITRANGE, o1, o2, o3),
      match(NUR_OP_BITEXTRACT, o4, o5, o6)},
     {emit(NUR_OP_BITEXTRACT, o4, o5, o2, o3)}},
    {{match(NUR_OP_BITRANGE, o1, o2, o3),
      match(NUR_OP_BITINSERT, o4, o5, o6)},
     {emit(NUR_OP_BITINSERT, o4, o5, o6, o2, o3)},
     TZC_PATTERN_RESUME_AT_NEW},
    kRefusal,
};

// The same for a BITINSERT alone, with both in one source: a number, or x and y of a register
constexpr TZC_PATTERN kBitRange1[] = {
    {{match(NUR_OP_BITRANGE1, o1, o2),
      match(NUR_OP_LOAD, o4, o5, o6).when(sparesFirstSources)},
     {emit(NUR_OP_LOAD, o4, o5, o6),
      emit(NUR_OP_BITRANGE1, o1, o2)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_BITRANGE1, o1, o2).when(sourceIs<0, isImmediate>),
      match(NUR_OP_BITINSERT, o4, o5, o6)},
     {emit(NUR_OP_BITINSERT1, o4, o5, o6, o2)}},
    {{match(NUR_OP_BITRANGE1, o1, o2),
      match(NUR_OP_BITINSERT, o4, o5, o6)},
     {emit(NUR_OP_BITINSERT2, o4, o5, o6, o2)}},
    kRefusal,
};

constexpr TZC_PATTERN kBitField[] = {
    {{match(kAnyOpcode, o1, o2, o3)}, kRefusal.replacement},  // without a range
    {{match(NUR_OP_BITINSERT, o1, o2, o3, o4, o5).when(hasRangeForEachChannel)},
     {emit(NUR_OP_BITINSERT, o1, o2, o3, o4, o5)},
     TZC_PATTERN_SCALAR},
};
// clang-format on

// ---- jumps

bool _tzcConv_IsVectorNotEqualJump(PatternContext* context, NUR_Inst* inst) {
    return hasFullLinker(context, inst) && inst->condition == NUR_COND_NE &&
           !(isReplicated(inst->src[0]) && isReplicated(inst->src[1]));
}

// clang-format off
// Vectors are unequal when any of their channels are.
constexpr TZC_PATTERN kJump[] = {
    {{match(NUR_OP_JMPC, o1, o2, o3).when(_tzcConv_IsVectorNotEqualJump)},
     {emit(NUR_OP_JMP_ANY, kSame, o1, o2, o3)}},
};
// clang-format on

}  // namespace

PatternList valuePatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_COPY:
            return kCopy;
        case NUR_OP_CONVERT:
            return kConvert;
        case NUR_OP_CONV0:
            return kConv0;
        case NUR_OP_MUL:
            return kMul;
        case NUR_OP_BITRANGE:
            return kBitRange;
        case NUR_OP_BITRANGE1:
            return kBitRange1;
        case NUR_OP_BITEXTRACT:
        case NUR_OP_BITINSERT:
            return kBitField;
        case NUR_OP_JMPC:
            return kJump;
        case NUR_OP_CMAD:
            return kComplex<NUR_OP_CMAD>;
        case NUR_OP_CMADCJ:
            return kComplex<NUR_OP_CMADCJ>;
        default:
            return {};
    }
}

}  // namespace tzc::convert
