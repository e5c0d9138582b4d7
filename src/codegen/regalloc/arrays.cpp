// LDARR and STARR become moves whose operand an address register indexes. An element that is only
// read close by needs no move at all: the LDARR is folded, which means that its readers go to the
// array. With a in r4 to r7, and the index i in a0.x:
//
//                            a move               folded
//     LDARR  t, a, i         MOV  t, r4[a0.x]
//     ADD    v, t, 1         ADD  v, t, 1         ADD  v, r4[a0.x], 1
//
// A fold takes three steps:
//  - pieces.cpp asks tzcRA_FindFoldEnd whether all readers of the element could do that. If so,
//    the array lives as long as they.
//  - address.cpp decides, since only there it shows whether the index can stay in its address
//    register all the way.
//  - tzcRA_FoldArrayRead changes the readers when the LDARR is rewritten. They are rewritten later,
//    and a flag in their operands then says that these have got their register.
#include "codegen/regalloc/forms.h"
#include "nur/type/table.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

// ---- folding

namespace {

bool isLoadedFromUniform(const TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* source) {
    NUR_Inst* def = nullptr;
    return namesRegister(source) && tzcDU_GetUniqueDefOfUsage(ctx->du, inst, source, 0, &def) &&
           def->opcode == NUR_OP_LDARR && (isUniform(def->src[0]) || isImage(def->src[0]));
}

// Whether the instruction reads a constant register besides, for which it has only one port. What
// is loaded from a uniform counts as one: its LDARR may be folded too.
bool readsOtherUniform(const TZC_RA_CONTEXT* ctx, const TZC_DU_USAGE* usage) {
    // An accessed image lies in a constant register, even if a temporary still names it.
    bool isFound = takesImage(usage->inst->opcode) && !isAccessedImage(usage->inst, usage->operand);
    forEachSourceOrModifier(usage->inst, [&](NUR_Operand* source) {
        isFound |= source != usage->operand && (isUniform(source) || isImage(source) ||
                                                isLoadedFromUniform(ctx, usage->inst, source));
    });
    return isFound;
}

// opaque.cpp relies on it that loads of samplers and images pass this, and all else that
// tzcRA_FindFoldEnd asks, where it has put them. A new condition must let them through.
bool canReadArray(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load, const TZC_DU_USAGE* usage) {
    if (isOutputUsage(usage)) return false;
    const NUR_Inst* reader = usage->inst;
    const NUR_Operand* source = usage->operand;
    // The index has to stay in the address register up to the reader.
    const bool isClose = isInSameBlock(load, reader) && reader->id > load->id &&
                         reader->id <= load->id + kMaxFoldDistance;
    // An operand has room for one index, which will be that of the array. An LDARR brings its own.
    const bool hasOwnIndex = constantOffsetOf(source) || reader->opcode == NUR_OP_LDARR;
    // What is stored through an index takes a register on its way to memory (writesRegister), and
    // the plan has none for it.
    const bool isStored = source == storedDataOf(reader);
    if (!isClose || hasOwnIndex || isStored) return false;

    // A sampler has to be read in its array, and so has an image that is accessed: no register can
    // stand in. A descriptor that is only worked with is a value like any other.
    const NUR_Operand* array = load->src[0];
    if (isOpaque(array) && (!isImage(array) || isAccessedImage(reader, source))) return true;

    // These have to do with a register, to be safe. An index goes through a MOVA of its own, and
    // ATTR_LD becomes several instructions, for which nothing is checked here. And no chip is known
    // to let a store find its place by an index.
    const bool isIndex = isArrayAccess(reader) && source == indexOf(reader);
    if (isIndex || reader->opcode == NUR_OP_ATTR_LD || storedDataOf(reader)) return false;
    // These have no use for the swizzle, which leads to the element's channels in the array.
    if (ignoresChannels(reader)) return false;
    return namesRegister(array) || !readsOtherUniform(ctx, usage);
}

bool isChangedBefore(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load, uint32_t point) {
    const TZC_RA_LR* array = tzcRA_GetLRByUse(ctx, load, load->src[0]);
    const TZC_RA_LR* index = tzcRA_GetLRByUse(ctx, load, load->src[1]);
    // The index of a sampler or image that lives in a general register goes through a MOVA of the
    // load's own, behind which it may change, as may the other elements of an array that it is in.
    if (isOpaque(load->src[0]) && index && index->flags & TZC_LR_NO_ADDRESS) index = nullptr;
    for (const NUR_Inst* inst = load->next; inst->id < point; inst = inst->next) {
        const TZC_RA_LR* written = tzcRA_GetLRByUse(ctx, inst, inst->dest);
        if (inst->opcode == NUR_OP_CALL || (written && (written == array || written == index))) {
            return true;
        }
    }
    return false;
}

// Whether the element could do without a register, as far as the load itself tells.
bool isFoldable(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load, const TZC_RA_LR* element) {
    const NUR_Operand* array = load->src[0];
    if (!element || isConstantIndex(load->src[1])) return false;  // unread, or a plain move
    // The readers keep their own modifiers, and have no room for others.
    if (array->modifier || load->dest->modifier || load->dest->rounding) return false;
    // A register that belongs to a variable or to the chip has to get the value in any case.
    if (element->regCount != 1 || element->flags & (TZC_LR_WHOLE_VARIABLE | TZC_LR_SAMPLE_MASK)) {
        return false;
    }
    // All indexes into uniforms take turns in the one channel of B0, so none may stay there.
    if (isUniform(array) && ctx->has(TZC_HW_B0_REGISTER)) return false;
    const bool hasRegisters = tzcRA_GetLRByUse(ctx, load, array);  // else nobody writes the array
    return !namesRegister(array) || hasRegisters;
}

// The point of the last reader; 0 when not all can read the array.
uint32_t findLastReader(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load) {
    const TZC_RA_LR* element = tzcRA_GetLRByUse(ctx, load, load->dest);
    if (!isFoldable(ctx, load, element)) return 0;
    uint32_t end = 0;
    uint32_t readers = 0;
    for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, webAt(ctx->du, element->index))) {
        if (!usage->inst) continue;
        if (!canReadArray(ctx, load, usage)) return 0;
        end = std::max<uint32_t>(end, usage->inst->id);
        ++readers;
    }
    const bool isOnlyWriter = element->accessCount == readers + 1;
    return end && isOnlyWriter && !isChangedBefore(ctx, load, end) ? end : 0;
}

// Makes a reader of the element read the array, which has been rewritten already and names the
// element by its index.
void readArray(const NUR_Operand* array, NUR_Operand* source) {
    const NUR_Operand old = *source;
    NUR_Operand_Copy(source, array);
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t from = nurSwizzleChannel(old.swizzle, channel);
        source->swizzle =
            nurSwizzleSetChannel(source->swizzle, channel, nurSwizzleChannel(array->swizzle, from));
    }
    source->typeId = old.typeId;
    source->modifier = old.modifier;
    source->modifierOrder = old.modifierOrder;
    source->rounding = old.rounding;
    source->leftShift = old.leftShift;
    source->isBigEndian = old.isBigEndian;
    // Without this flag the reader would get the register of the element, which has none, when it
    // is rewritten in its turn.
    source->flags = old.flags | (array->flags & NUR_OPNDFLAG_HAS_HW_REG);
}

// visit(usage)
template <class Visit>
void forEachElementReader(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load, Visit visit) {
    const TZC_RA_LR* element = tzcRA_GetLRByUse(ctx, load, load->dest);
    for (const TZC_DU_USAGE* usage : usagesOf(ctx->du, webAt(ctx->du, element->index))) {
        if (usage->inst) visit(usage);
    }
}

}  // namespace

uint32_t tzcRA_FindFoldEnd(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load) {
    const uint32_t end = findLastReader(ctx, load);
    planOf(ctx, load).foldEnd = end;
    if (!end) return 0;
    // In the array, each thread of a dual-16 shader has an index of its own.
    forEachElementReader(
        ctx, load, [&](const TZC_DU_USAGE* usage) { planOf(ctx, usage->inst).mayRunTwice = true; });
    return end;
}

bool tzcRA_FoldArrayRead(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load) {
    if (!planOf(ctx, load).isFolded) return false;
    forEachElementReader(ctx, load, [&](const TZC_DU_USAGE* usage) {
        readArray(load->src[0], usage->operand);
        if (ctx->shader->dual16Mode) usage->inst->threadMode = NUR_THREAD_T0T1;
    });
    return true;
}

// ---- address registers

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
// Such a MOVA has become a plain move: see tzcRA_RewriteAddressMove().
Value indexValue(const TZC_RA_CONTEXT* ctx, const NUR_Inst* access) {
    const NUR_Operand* index = indexOf(access);
    const TZC_RA_LR* lr = tzcRA_GetLRByUse(ctx, access, index);
    const bool isFromMova = lr && !(lr->flags & TZC_LR_NO_ADDRESS);
    const bool isFromFloat = lr && lr->flags & TZC_LR_FLOAT_INDEX;
    const bool isFloatIndex = isFromFloat || (!isFromMova && isFloat(index));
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
    TZC_TRY(tzcRA_RewriteSrcOperand(ctx, inst, inst->src[0]));
    return tzcRA_RewriteDestOperand(ctx, inst);
}
