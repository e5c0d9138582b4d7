// An operation on vectors of more than one register is done half by half, until each piece fits.
#include "lower/patterns/wide.h"

#include "nur/code/opcode_classes.h"
#include "nur/emitter.h"
#include "support/try.h"
#include "tzc/nur/function.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"

namespace tzc {

namespace {

enum Half : uint32_t {
    kLow,
    kHigh
};

uint32_t halfType(const NUR_BuiltinTypeInfo& type) {
    if (type.kind != NUR_TYPEKIND_VECTOR) return NUR_TYPE_UINT_X4;  // the descriptor of an image
    const uint32_t count = type.componentCount / 2;
    return type.flags & NUR_BUILTIN_PACKED
               ? NUR_TypeId_ComposePackedType(type.componentTypeId, count)
               : vectorType(type.componentTypeId, count);
}

// The operand has the type of the half by now.
TZC_ERR halveConstant(NUR_Shader* shader, NUR_Operand* operand, Half half) {
    const NUR_Const* whole = constantAt(shader, operand->constId);
    const uint32_t wordCount = typeInfo(operand).regCount * NUR_CHANNEL_COUNT;
    NUR_Const part = {};
    std::copy_n(whole->value.u32 + half * wordCount, wordCount, part.value.u32);
    return NUR_Shader_AddConstant(shader, operand->typeId, &part.value, &operand->constId);
}

// The half of a source arrives in the first channels; that of a destination stays where it is.
void halveChannels(NUR_Operand* operand, uint32_t channelCount, Half half) {
    const uint32_t kept = leadingChannels(channelCount / 2) << (half * channelCount / 2);
    operand->swizzle = operand->isDest
                           ? kept << firstChannel(operand->swizzle)
                           : NUR_Swizzle_Compose(operand->swizzle, NUR_Enable_2_Swizzle(kept));
}

TZC_ERR takeHalf(NUR_Shader* shader, NUR_Operand* operand, Half half) {
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    if (!isWide(operand)) {
        if (isPacked(operand)) {
            halveChannels(operand, type.channels, half);
            operand->typeId = halfType(type);
        }
        return TZC_OK;
    }
    operand->typeId = halfType(type);
    if (operand->kind == NUR_OPND_CONST) return halveConstant(shader, operand, half);
    return half == kHigh ? advanceRegister(shader, operand, type.regCount / 2) : TZC_OK;
}

bool isImageSymbol(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_SYMBOL && isImage(operand->symbol);
}

TZC_ERR keepHalf(NUR_Shader* shader, NUR_Inst* inst, Half half) {
    for (NUR_Operand* source : sourcesOf(inst)) TZC_TRY(takeHalf(shader, source, half));
    TZC_TRY(takeHalf(shader, inst->dest, half));
    inst->typeId = inst->dest->typeId;
    return TZC_OK;
}

// Null for what is no load or store.
const NUR_Operand* accessedDataOf(const NUR_Inst* inst) {
    return isPlainLoad(inst->opcode)    ? inst->dest
           : isPlainStore(inst->opcode) ? inst->src[2]
                                        : nullptr;
}

// Where the upper half of a load or a store lies.
TZC_ERR findUpperOffset(NUR_Inst* access, Value* outOffset) {
    const NUR_BuiltinTypeInfo& type = typeInfo(accessedDataOf(access));
    const uint32_t size = builtinType(type.componentTypeId).byteSize * type.componentCount / 2;
    const NUR_Operand* offset = access->src[1];
    Emitter code = Emitter::before(access);
    *outOffset = isImmediate(offset) ? Value(offset->immediate + size)
                                     : code.add(NUR_TYPE_UINT, Value(offset).x(), size);
    return code.finish();
}

}  // namespace

bool isWide(const NUR_Operand* operand) {
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    return type.regCount > (isInt64(operand) ? 2 : 1);
}

bool isSameEverywhere(const NUR_Operand* operand) {
    return typeInfo(operand).kind == NUR_TYPEKIND_SCALAR ||
           (!operand->isDest && !isPacked(operand) && operand->swizzle == NUR_SWIZZLE_XXXX);
}

// A COPY says itself how many registers it takes. Packed and 64-bit vectors have patterns for their
// way to memory. Eight chars fit one register, but not the eight floats that they are made from.
bool isTooWide(const NUR_Inst* inst) {
    if (const NUR_Operand* data = accessedDataOf(inst)) {
        return isWide(data) && typeInfo(data).kind == NUR_TYPEKIND_VECTOR && !isPacked(data) &&
               !isInt64(data);
    }
    if (!inst->srcCount || inst->opcode == NUR_OP_COPY) return false;
    const bool writesWide =
        isWide(inst->dest) ||
        (isPacked(inst->dest) && typeInfo(inst->dest).channels > 1 && isWide(inst->src[0]));
    // Only the offset and the width of a BITINSERT serve all components.
    return writesWide && (NUR_Inst_IsComponentwise(inst) || inst->opcode == NUR_OP_BITINSERT);
}

TZC_ERR _tzcLOWER_SplitWideInst(PatternContext* context, NUR_Inst* inst) {
    context->matched = inst;
    context->hasChanged = true;
    for (NUR_Operand* source : sourcesOf(inst)) {
        // What is read of an image is its descriptor, and its type says nothing of those words.
        if (isImageSymbol(source)) source->typeId = inst->dest->typeId;
        // The low half is written before the high half of a source is read. That spoils a source
        // that shares registers with the destination, unless both lie in the same place.
        const bool isInPlace = NUR_Operand_IsSameSymbolAndIndexing(source, inst->dest) &&
                               typeInfo(source).regCount == typeInfo(inst->dest).regCount;
        if (!isInPlace && shareRegister(inst->dest, source)) TZC_TRY(saveSource(context, source));
    }
    Value upperOffset;
    if (accessedDataOf(inst)) TZC_TRY(findUpperOffset(inst, &upperOffset));
    NUR_Inst* low;
    TZC_TRY(NUR_Function_AddCopiedInstructionBefore(functionOf(inst), inst, inst,
                                                    /*keepBlockBounds=*/true, &low));
    low->isFromPattern = 1;
    TZC_TRY(keepHalf(context->shader, low, kLow));
    if (accessedDataOf(inst)) upperOffset.storeIn(inst->src[1]);
    return keepHalf(context->shader, inst, kHigh);
}

void toLowHalf(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    check(context, takeHalf(context->shader, operand, kLow));
}

void toHighHalf(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    check(context, takeHalf(context->shader, operand, kHigh));
}

}  // namespace tzc
