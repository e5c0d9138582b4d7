// LDARR and STARR become moves whose operand an address register indexes. With a in r4 to r7:
//
//     the index i is in           a0.x, by a MOVA       r1.x              constant, 2
//     LDARR  t, a, i becomes                            MOVA a0.x, r1.x
//                                 MOV  t, r4[a0.x]      MOV  t, r4[a0.x]  MOV  t, r6
//
// An LDARR may also be folded, and leave no move: see folding.cpp.
#include "codegen/regalloc/forms.h"
#include "nur/type/table.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

TZC_RA_COLOR inAddressRegister(TZC_RA_COLOR color, bool isB0) {
    color.reg = isB0 ? NUR_HWREG_B0 : NUR_HWREG_A0;
    if (color.hasHigh()) color.highReg = color.reg;
    return color;
}

// An operand names its index by a symbol alone, and so each index needs one of its own.
TZC_ERR addAddressSymbol(TZC_RA_CONTEXT* ctx, bool isFloatIndex, TZC_RA_COLOR color,
                         NUR_Symbol** outSymbol) {
    TZC_TRY(addRegister(ctx->shader, isFloatIndex ? NUR_TYPE_FLOAT : NUR_TYPE_INT,
                        NUR_PRECISION_HIGH, outSymbol));
    (*outSymbol)->storageClass = NUR_STORAGE_ADDR_REG;
    tzcRA_WriteSymbolColor(ctx, *outSymbol, color);
    return TZC_OK;
}

TZC_ERR needAddressSymbol(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr) {
    if (lr->addressSymbol) return TZC_OK;
    return addAddressSymbol(ctx, lr->flags & TZC_LR_FLOAT_INDEX,
                            inAddressRegister(lr->color, lr->regClass == TZC_RA_B0),
                            &lr->addressSymbol);
}

void writeAddress(const TZC_RA_CONTEXT* ctx, NUR_Inst* move, NUR_Symbol* address) {
    NUR_Operand* dest = move->dest;
    dest->symbol = address;
    dest->flags &= ~NUR_OPNDFLAG_UNIFORM_INDEX;
    if (address->hwRegister == NUR_HWREG_B0) dest->flags |= NUR_OPNDFLAG_UNIFORM_INDEX;
    tzcRA_SetOperandColor(
        ctx, dest,
        {address->hwRegister, address->hwChannel, address->hwHighRegister, address->hwHighChannel});
    if (ctx->shader->dual16Mode) move->threadMode = NUR_THREAD_T0T1;
}

// The index as its general register holds it, where it has no address register:
//
//     a MOVA of a float has made it       a float, whatever the type of the index says
//     a MOVA of an integer                an integer, just so
//     any other instruction               what its type says
//
// Such a MOVA has become a plain move: see tzcRA_RewriteAddressMove(). If others than accesses read
// what a MOVA of an integer has made, its type counts too: they go by it as well.
Value indexValue(const TZC_RA_CONTEXT* ctx, const NUR_Inst* access) {
    const NUR_Operand* index = indexOf(access);
    const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx, access, index);
    const bool isOnlyIndex = lr && !(lr->flags & TZC_LR_NO_ADDRESS);  // and a MOVA has made it
    const bool isFromFloat = lr && lr->flags & TZC_LR_FLOAT_INDEX;
    const bool isFloatIndex = isFromFloat || (!isOnlyIndex && isFloat(index));
    return Value(index).x().as(isFloatIndex ? NUR_TYPE_FLOAT : NUR_TYPE_INT);
}

TZC_ERR addOwnMove(TZC_RA_CONTEXT* ctx, NUR_Inst* access, NUR_Symbol** outAddress) {
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, access, indexOf(access)));
    const Value index = indexValue(ctx, access);
    const bool isB0 = ctx->has(TZC_HW_B0_REGISTER) && isUniform(arrayOf(access));
    TZC_TRY(addAddressSymbol(ctx, index.typeId() == NUR_TYPE_FLOAT,
                             inAddressRegister(planOf(ctx, access).address, isB0), outAddress));
    Emitter code = Emitter::before(access);
    code.into(*outAddress).op(NUR_OP_MOVA, {index});
    if (NUR_Inst* move = code.last()) writeAddress(ctx, move, *outAddress);
    return code.finish();
}

TZC_ERR indexArray(TZC_RA_CONTEXT* ctx, NUR_Inst* access) {
    TZC_RA_LR* index = tzcRA_GetLRByUse(ctx, access, indexOf(access));
    NUR_Symbol* address = nullptr;
    if (index && index->regClass != TZC_RA_GENERAL) {
        TZC_TRY(needAddressSymbol(ctx, index));
        address = index->addressSymbol;
    } else {
        TZC_TRY(addOwnMove(ctx, access, &address));
    }
    NUR_Operand* array = arrayOf(access);
    if (array == access->dest) {
        TZC_TRY(tzcRA_RewriteDestOperand(ctx, access));
    } else {
        TZC_TRY(tzcRA_RewriteSrcOperand(ctx, access, array));
    }
    // What is left of a constant index belongs to a uniform; tzcRA_PrepareCode has made it fit.
    const int32_t offset = constantOffsetOf(array);
    NUR_Operand_SetRelIndexing(array, address->id);
    array->isImmediateIndex = 0;
    array->subIndex = offset;
    array->indexMode = NUR_INDEX_X + planOf(ctx, access).address.shift;
    return TZC_OK;
}

// Makes the array access a move. Its index goes, and the operand that named the array now names one
// element.
void becomeMove(const TZC_RA_CONTEXT* ctx, NUR_Inst* access) {
    NUR_Operand* array = arrayOf(access);
    if (access->opcode == NUR_OP_STARR) std::swap(access->src[0], access->src[1]);
    if (!fitsOneRegister(array->typeId)) {
        array->typeId = array == access->dest ? access->src[0]->typeId : access->dest->typeId;
    }
    NUR_Inst_FreeSource(access, 1);
    access->srcCount = 1;
    access->opcode = NUR_OP_MOV;
    access->typeId = access->dest->typeId;
    if (ctx->shader->dual16Mode) access->threadMode = NUR_THREAD_T0T1;
}

}  // namespace

// The address register gets the type of the source, which says how the bits are read.
TZC_ERR tzcRA_RewriteAddressMove(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, inst->src[0]));
    if (isFloat(inst->dest) != isFloat(inst->src[0])) {
        inst->typeId = inst->dest->typeId = inst->src[0]->typeId;
    }
    TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx, inst, inst->dest);
    if (!lr || lr->regClass == TZC_RA_GENERAL) {
        inst->opcode = NUR_OP_MOV;
        inst->dest->flags &= ~NUR_OPNDFLAG_UNIFORM_INDEX;
        return tzcRA_RewriteDestOperand(ctx, inst);
    }
    TZC_TRY(needAddressSymbol(ctx, lr));
    writeAddress(ctx, inst, lr->addressSymbol);
    return TZC_OK;
}

TZC_ERR tzcRA_RewriteArrayAccess(TZC_RA_CONTEXT* ctx, NUR_Inst* inst) {
    NUR_Operand* array = arrayOf(inst);
    NUR_Operand* index = indexOf(inst);
    const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx, inst, array);
    // Registers that nobody writes have no place, and need no index: any register does for them.
    const bool hasPlace = lr || !namesRegister(array);
    if (isConstantIndex(index)) {
        const int32_t start = array->isImmediateIndex ? array->index : 0;
        if (const int32_t element = constantIndexOf(index))
            NUR_Operand_SetRelIndexingImmed(array, start + element);
    } else if (isSpilled(lr)) {
        TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, index));
        const Value value = indexValue(ctx, inst);
        becomeMove(ctx, inst);
        return tzcRA_AccessSpilledArray(ctx, inst, array, value);
    } else if (hasPlace) {
        TZC_TRY(indexArray(ctx, inst));
        if (inst->opcode == NUR_OP_LDARR && tzcRA_FoldArrayRead(ctx, inst)) {
            return NUR_Function_DeleteInstruction(functionOf(inst), inst);
        }
    }
    becomeMove(ctx, inst);
    // These pass over the array if indexArray() has given it its register.
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, inst->src[0]));
    return tzcRA_RewriteDestOperand(ctx, inst);
}
