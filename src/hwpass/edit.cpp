#include "hwpass/edit.h"

#include "hwpass/walks.h"
#include "tzc/nur/api.h"

namespace tzc {

void turnIntoMove(NUR_Inst* inst, const Value& value) {
    value.storeIn(inst->src[0]);
    NUR_Inst_SetSrcNum(inst, 1);
    inst->opcode = NUR_OP_MOV;
    inst->condition = NUR_COND_NONE;
}

void readFrom(NUR_Operand* source, const NUR_Symbol* reg) {
    source->kind = NUR_OPND_SYMBOL;
    source->symbol = const_cast<NUR_Symbol*>(reg);
    source->precision = reg->precision;
    source->indexWord = 0;
    source->immediate = source->immediateHigh = 0;  // if it was a number
}

bool isFirstElement(const NUR_Operand* index) {
    return !index || index->kind == NUR_OPND_UNDEF ||
           (index->kind == NUR_OPND_IMMEDIATE && !index->immediate);
}

// There are three ways, by the index:
//
//     it is 0                       the source names the array
//     it is known, or the level     the source names the array, with the index: until the low level
//     is still high                 an operand may have a register for it
//     it is in a register           LDARR loads the whole element, which the source then reads
TZC_ERR readElement(NUR_Inst* inst, NUR_Operand* source, Value array, const NUR_Operand* index) {
    if (isFirstElement(index)) {
        array.storeIn(source);
        return TZC_OK;
    }
    NUR_Shader* shader = functionOf(inst)->shader;
    Emitter code = Emitter::before(inst);
    Value position = Value(index).x();
    const bool isKnown = NUR_Operand_IsConstOrInitUniform(index);
    if (isKnown || shader->level < NUR_LEVEL_MIDDLE_LOWERED) {
        const bool isPlainRegister = symbolIn(index) && index->symbol->kind == NUR_SYM_VIRREG &&
                                     !isIndexed(index) && !index->modifier;
        if (!isKnown && !isPlainRegister)
            position = code.mov(typeInfo(index).componentTypeId, position);
        TZC_TRY(code.finish());
        array.storeIn(source);
        return NUR_Operand_SetRelIndexingFromOperand(shader, source, &position.operand());
    }
    // Where registers are allocated in NUR, LDARR takes its index from an address register.
    const bool isAddress = symbolIn(index) && index->symbol->storageClass == NUR_STORAGE_ADDR_REG;
    if (shader->state->isNewRegAlloc && !isAddress) {
        position = code.op(NUR_OP_MOVA, typeInfo(index).componentTypeId, {position});
        if (code.last()) position.symbol()->storageClass = NUR_STORAGE_ADDR_REG;
    }
    const Value element =
        code.op(NUR_OP_LDARR, array.typeId(), {array.withSwizzle(NUR_SWIZZLE_XYZW), position});
    TZC_TRY(code.finish());
    element.storeIn(source);
    return TZC_OK;
}

Value withoutModifiers(const Value& value) {
    NUR_Operand operand = value.operand();
    operand.modifier = 0;
    operand.modifierOrder = NUR_MODORDER_NONE;
    operand.rounding = NUR_ROUND_NONE;
    operand.leftShift = 0;
    return Value(&operand);  // a copy
}

Value zeroFor(const NUR_Operand* dest) {
    const NUR_BuiltinTypeInfo& type = typeInfo(dest);
    if (type.componentTypeId == NUR_TYPE_FLOAT) return 0.0f;
    return type.flags & NUR_BUILTIN_UNSIGNED ? Value(0u) : Value(0);
}

Value leading(const Value& value, uint32_t count) {
    return value.swizzled(NUR_Swizzle_GenSwizzleByComponentCount(count))
        .as(vectorType(builtinType(value.typeId()).componentTypeId, count));
}

}  // namespace tzc
