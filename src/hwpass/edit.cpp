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

}  // namespace tzc
