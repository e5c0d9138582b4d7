// Names the single registers of a matrix, an array or a struct. The n-th one is
//
//     of what lies in registers        the symbol that each register has of its own
//     of a matrix in uniforms, inputs  the same symbol and index, with subIndex n: that costs no
//     and the like                     instruction, even where the index lies in a register
//     of an array or a struct there    the same symbol, with n added to the index
#include "lower/high/whole_inst.h"

#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

namespace tzc {

WholeInst::WholeInst(NUR_Inst* whole)
    : inst(whole), shader(functionOf(whole)->shader), code(Emitter::before(whole)) {
    if (const uint32_t precision = NUR_Operand_GetPrecision(whole->dest)) {
        code.setPrecision(precision);
    }
}

TZC_ERR WholeInst::replace() {
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

bool WholeInst::liesInDest(const NUR_Symbol* symbol) const {
    const NUR_Operand* dest = inst->dest;
    if (inst->opcode == NUR_OP_STORE || !namesSymbol(dest->kind)) return false;
    return symbol && symbol->kind == NUR_SYM_VIRREG &&
           symbol->regNumber - firstRegOf(dest->symbol) <
               NUR_Type_GetDataRegCount(shader, typeAt(shader, dest->typeId),
                                        /*countElements=*/false);
}

WholeInst::Index WholeInst::_tzcHLEXPAND_GetIndexOperand(const NUR_Operand* operand,
                                                         uint32_t more) {
    more += operand->subIndex;
    if (!isIndexedByRegister(operand)) {
        return {NUR_GENKIND_IMMEDIATE, more + (operand->isImmediateIndex ? operand->index : 0)};
    }
    const NUR_Symbol* symbol = symbolAt(shader, indexSymbolId(operand));
    if (symbol->kind != NUR_SYM_VIRREG || operand->indexMode != NUR_INDEX_X || more ||
        liesInDest(symbol)) {
        // A swizzle has two bits for each lane, and those of YYYY are all 1. So a channel's number
        // times YYYY reads that channel in all lanes.
        const Value index = Value(symbol, NUR_TYPE_UINT)
                                .withSwizzle((operand->indexMode - NUR_INDEX_X) * NUR_SWIZZLE_YYYY);
        Emitter sum = Emitter::before(inst);
        symbol =
            (more ? sum.add(NUR_TYPE_UINT, index, more) : sum.mov(NUR_TYPE_UINT, index)).symbol();
        if (!code.check(sum.finish())) return {NUR_GENKIND_IMMEDIATE, 0};
    }
    return {NUR_GENKIND_REGISTER, symbol->id};
}

uint32_t WholeInst::partOfConstant(const NUR_Operand* operand, uint32_t n, uint32_t typeId) {
    const uint32_t count = builtinType(typeId).componentCount;
    const uint32_t* words = constantAt(shader, operand->constId)->value.u32;
    const bool isInside = (n + 1) * count <= std::size(NUR_Const().value.u32);
    if (!code.check(isInside ? TZC_OK : TZC_ERR_INVALID_DATA)) return operand->constId;
    return code.constant(typeId, {words + n * count, count}).operand().constId;
}

NUR_Operand WholeInst::_tzcHLEXPAND_SetRegOperand(const NUR_Operand* operand, uint32_t n,
                                                  uint32_t typeId) {
    NUR_Operand part = *operand;
    const uint32_t enable = NUR_TypeId_Conv2Enable(typeId);
    part.typeId = typeId;
    part.swizzle = part.isDest ? enable : NUR_Enable_2_Swizzle_WShift(enable);
    if (operand->kind == NUR_OPND_CONST) {
        part.constId = partOfConstant(operand, n, typeId);
    } else if (!namesSymbol(operand->kind) || n == 0) {
        return part;
    } else if (NUR_Symbol_IsVirRegBacked(operand->symbol)) {
        uint32_t id;
        if (code.check(findRegSymbol(shader, firstRegOf(operand->symbol) + n, &id))) {
            part.symbol = symbolAt(shader, id);
        }
    } else if (isMatrix(operand) && operand->subIndex + n <= kMaxSubIndex) {
        part.subIndex += n;
    } else {
        const Index index = _tzcHLEXPAND_GetIndexOperand(operand, n);
        part.indexWord = 0;
        part.index = static_cast<int32_t>(index.value);
        part.isImmediateIndex = index.kind == NUR_GENKIND_IMMEDIATE;
        part.indexMode = part.isImmediateIndex ? NUR_INDEX_NONE : NUR_INDEX_X;
    }
    return part;
}

}  // namespace tzc
