// Operands: what they are made from, and their copies.
#include "tzc/nur/operand.h"

#include <algorithm>
#include <bit>

#include "nur/code/opcode_table.h"
#include "nur/code/open_swizzle.h"
#include "nur/constant/fold.h"
#include "nur/refusal.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/function.h"

using namespace tzc;

namespace {

// An instruction has null where its operation takes no operand. To set that does nothing.
bool isThere(const NUR_Operand* operand) {
    if (operand) return true;
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT, "an operand is set that its instruction does not have");
    return false;
}

// The target is checked first, so when both are missing only that is reported.
bool canCopy(const NUR_Operand* to, const NUR_Operand* from) {
    if (!isThere(to)) return false;
    if (from) return true;
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT, "an operand is copied that its instruction does not have");
    return false;
}

// Front ends append instructions, so it is most likely the last one that lacks the operand.
bool isThere(const NUR_Operand* operand, const NUR_Function* function, const NUR_Symbol* symbol) {
    // The last instruction serves the message alone; the answer depends on the operand. A function
    // without instructions falls back to the plain warning.
    if (operand) return true;
    const NUR_Inst* last = lastInst(function);
    if (!last) return isThere(operand);
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
             "'%s' is set as an operand that its instruction does not have; the last "
             "one is %s",
             nameOf(symbol), NUR_OpcodeNames[last->opcode]);
    return false;
}

// Null, and said, when there is none. Another shader's may have the id.
NUR_Symbol* symbolOf(const NUR_Function* function, uint32_t id) {
    if (!function) {
        TZC_WARN(TZC_ERR_INVALID_ARGUMENT, "an operand is to name the symbol %u of no function",
                 id);
        return nullptr;
    }
    NUR_Symbol* symbol = NUR_Function_GetSymFromId(function, id);
    const bool isLabel = symbol && symbol->kind == NUR_SYM_LABEL,
               isFunction = symbol && symbol->kind == NUR_SYM_FUNCTION;
    // The lookup can also find labels and functions. Operands name those through their own kinds,
    // with SetLabel and SetFunction, so here they count as not found and the warning says which of
    // them it was.
    if (symbol && !isLabel && !isFunction) return symbol;
    TZC_WARN(TZC_ERR_SYMBOL_NOT_FOUND,
             "an operand in '%s' of the %s stage is to name a symbol with the id %u, "
             "which %s",
             nameOfFunction(function), stageName(function->shader), id,
             isLabel             ? "is a label there"
             : isFunction        ? "is a function there"
             : id & NUR_ID_LOCAL ? "is local to another function"
                                 : "neither has");
    return nullptr;
}

// The modifiers of a texture load lie where operands of other kinds have their fields.
bool setKind(NUR_Operand* operand, uint32_t kind) {
    if (!isThere(operand)) return false;
    // Clears only when the kind changes to or from a texture load. From one texture load setter to
    // the next the slots stay, so a bias followed by an offset keeps both. Between two other kinds
    // nothing but the kind changes, and fields such as the swizzle or the index keep their old
    // values unless the caller sets them.
    if ((operand->kind == NUR_OPND_TEXLD) != (kind == NUR_OPND_TEXLD)) {
        operand->texldFlags = 0;
        std::ranges::fill(operand->texld, nullptr);
    }
    operand->kind = kind;
    return true;
}

// For kinds whose operand has no value type of its own; a type left from an earlier use would
// otherwise stay.
bool setUntyped(NUR_Operand* operand, uint32_t kind) {
    if (!setKind(operand, kind)) return false;
    operand->typeId = NUR_TYPE_UNKNOWN;
    return true;
}

// The two sides have modifiers of their own: what saturates a result would negate a source.
void setSide(NUR_Operand* operand, bool isDest) {
    // The kind has to be tested first, as a texture load has other bits where isDest lies. An
    // operand that is already on the wanted side keeps its modifiers.
    if (operand->kind == NUR_OPND_TEXLD || operand->isDest == isDest) return;
    operand->isDest = isDest;
    operand->rounding = NUR_ROUND_NONE;
    operand->modifier = 0;
    operand->modifierOrder = NUR_MODORDER_NONE;
}

void setScalarImmediate(NUR_Operand* operand, uint32_t typeId, uint32_t bits) {
    NUR_Operand_SetImmediate(operand, typeId, bits);
    // SetImmediate has already warned about a null operand and returned, so this only keeps the
    // writes below from reaching it.
    if (!operand) return;
    // One value feeds all four channels. The index fields are reset because the operand may have
    // been an indexed symbol before, and setKind leaves them alone.
    operand->swizzle = NUR_SWIZZLE_XXXX;
    operand->isImmediateIndex = 0;
    operand->indexMode = NUR_INDEX_NONE;
    operand->subIndex = 0;
    operand->index = 0;
}

void setTexld(NUR_Operand* operand, uint32_t slot, uint32_t flag, NUR_Operand* value) {
    if (!setKind(operand, NUR_OPND_TEXLD)) return;
    // Flags add up over several calls. The flag is raised for a null value too, so a raised flag
    // does not prove that the slot is filled.
    operand->texldFlags |= flag;
    operand->texld[slot] = value;
}

// Operands of these kinds take their precision from their symbol, unless that leaves it open.
bool hasSymbolPrecision(const NUR_Operand* operand) {
    // These three kinds must have a symbol by the time this is asked, since it is read without a
    // test for null.
    return (operand->kind == NUR_OPND_SYMBOL || operand->kind == NUR_OPND_VIRREG ||
            operand->kind == NUR_OPND_SAMPLER_INDEXING) &&
           operand->symbol->precision != NUR_PRECISION_ANY;
}

}  // namespace

// ---- what an operand is

void NUR_Operand_SetSymbol(NUR_Operand* operand, NUR_Function* function, uint32_t symbolId) {
    // The symbol is looked up before the operand is tested, so that the warning about a missing
    // operand can name the symbol.
    NUR_Symbol* symbol = symbolOf(function, symbolId);
    if (!symbol || !isThere(operand, function, symbol)) return;
    (void)setKind(operand, NUR_OPND_SYMBOL);
    operand->symbol = symbol;
    operand->typeId = symbol->typeId;
    // Runs after kind and symbol are set, because hasSymbolPrecision reads both. If the symbol
    // leaves its precision open, the operand's own one counts, and a value from its earlier use
    // would then show through.
    if (!hasSymbolPrecision(operand)) operand->precision = NUR_PRECISION_ANY;
}

// Takes the caller's type in place of the symbol's, and unlike SetSymbol leaves the operand's own
// precision as it was.
void NUR_Operand_SetSymbolWithType(NUR_Operand* operand, NUR_Function* function, uint32_t symbolId,
                                   uint32_t typeId) {
    NUR_Symbol* symbol = symbolOf(function, symbolId);
    if (!symbol || !isThere(operand, function, symbol)) return;
    (void)setKind(operand, NUR_OPND_SYMBOL);
    operand->symbol = symbol;
    operand->typeId = typeId;
}

// A null uniform, a null shader and an id that leads to no symbol all end in the same warning,
// with the operand unchanged.
void NUR_Operand_SetUniform(NUR_Operand* operand, const NUR_Uniform* uniform, NUR_Shader* shader) {
    NUR_Symbol* symbol = uniform && shader ? symbolAt(shader, uniform->symbolId) : nullptr;
    if (!symbol)
        return TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                        "an operand is to name a uniform, and gets none: the symbol may be of "
                        "another kind");
    if (!setKind(operand, NUR_OPND_SYMBOL)) return;
    operand->symbol = symbol;
    operand->typeId = symbol->typeId;
}

void NUR_Operand_SetSamplerIndexing(NUR_Operand* operand, NUR_Shader* shader,
                                    NUR_Symbol* samplerSymbol) {
    if (!samplerSymbol || samplerSymbol->kind != NUR_SYM_SAMPLER)
        return TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                        "an operand is to name a texture by its slot, and gets another symbol");
    // The type is not touched here, so the operand keeps the one it had. The shader's flag is
    // raised only once the operand is known to exist.
    if (!setKind(operand, NUR_OPND_SAMPLER_INDEXING)) return;
    operand->symbol = samplerSymbol;
    shader->flags |= NUR_SHADERFLAG_SAMPLER_INDEXING;
}

// Stores the pointer, not a copy of the list: operands given the same list share its arguments. A
// null list is accepted, and the copying code below tests for it.
void NUR_Operand_SetParameters(NUR_Operand* operand, NUR_Parameters* parameters) {
    if (!setUntyped(operand, NUR_OPND_PARAMETERS)) return;
    operand->parameters = parameters;
}

void NUR_Operand_SetLabel(NUR_Operand* operand, NUR_Label* label) {
    if (!setUntyped(operand, NUR_OPND_LABEL)) return;
    operand->label = label;
}

void NUR_Operand_SetFunction(NUR_Operand* operand, NUR_Function* function) {
    if (!setUntyped(operand, NUR_OPND_FUNCTION)) return;
    operand->function = function;
}

// The number itself goes into the payload; SetName and SetConst use the same field for their ids,
// so the kind decides how it is read.
void NUR_Operand_SetIntrinsic(NUR_Operand* operand, uint32_t intrinsicKind) {
    if (!setUntyped(operand, NUR_OPND_INTRINSIC)) return;
    operand->payload = intrinsicKind;
}

void NUR_Operand_SetName(NUR_Operand* operand, uint32_t stringId) {
    if (!setUntyped(operand, NUR_OPND_NAME)) return;
    operand->payload = stringId;
}

// Base and index list are taken as they are. NUR_Operand_Copy shares them too, and only
// NUR_Function_DupFullOperand makes new ones.
void NUR_Operand_SetArray(NUR_Operand* operand, NUR_Operand* base, NUR_OperandLink* indexList) {
    if (!setUntyped(operand, NUR_OPND_ARRAY)) return;
    operand->base = base;
    operand->indexList = indexList;
}

void NUR_Operand_SetFieldAccess(NUR_Operand* operand, NUR_Operand* base, uint32_t fieldId) {
    if (!setUntyped(operand, NUR_OPND_FIELD)) return;
    operand->base = base;
    operand->fieldId = fieldId;
}

// The value comes as 32 bits and the high word is derived from it. With NUR_TYPE_INT64, bits of
// 0xFFFFFFFE get a high word of all ones and read as -2; with any other type the high word is 0.
// The sign is taken from the bits as passed, not from the cut value.
void NUR_Operand_SetImmediate(NUR_Operand* operand, uint32_t typeId, uint32_t bits) {
    if (!setKind(operand, NUR_OPND_IMMEDIATE)) return;
    operand->typeId = typeId;
    operand->immediate = cutToWidth(bits, wordTypeOf(typeId));
    // as a 64-bit type reads it
    operand->immediateHigh = typeId == NUR_TYPE_INT64 && bits >> 31 ? UINT32_MAX : 0;
    operand->precision = NUR_PRECISION_HIGH;
}

void NUR_Operand_SetImmediateInt(NUR_Operand* operand, int32_t value) {
    setScalarImmediate(operand, NUR_TYPE_INT, static_cast<uint32_t>(value));
}
void NUR_Operand_SetImmediateUint(NUR_Operand* operand, uint32_t value) {
    setScalarImmediate(operand, NUR_TYPE_UINT, value);
}
void NUR_Operand_SetImmediateBoolean(NUR_Operand* operand, uint32_t value) {
    setScalarImmediate(operand, NUR_TYPE_BOOL, value);
}
// The bit pattern is kept, not a converted number: 1.0f is stored as 0x3F800000.
void NUR_Operand_SetImmediateFloat(NUR_Operand* operand, float value) {
    setScalarImmediate(operand, NUR_TYPE_FLOAT, std::bit_cast<uint32_t>(value));
}

// Leaves swizzle and index as they were, unlike the scalar immediates, so a caller that reuses an
// operand has to set them.
void NUR_Operand_SetConst(NUR_Operand* operand, uint32_t typeId, uint32_t constId) {
    if (!setKind(operand, NUR_OPND_CONST)) return;
    operand->typeId = typeId;
    operand->payload = constId;
    operand->precision = NUR_PRECISION_HIGH;
}

void NUR_Operand_SetTexldBias(NUR_Operand* operand, NUR_Operand* bias) {
    setTexld(operand, NUR_TEXLD_BIAS, NUR_TEXLDFLAG_BIAS, bias);
}
void NUR_Operand_SetTexldLod(NUR_Operand* operand, NUR_Operand* lod) {
    setTexld(operand, NUR_TEXLD_LOD, NUR_TEXLDFLAG_LOD, lod);
}
// Shares its slot with the level of detail; the flag tells which of the two the slot holds.
void NUR_Operand_SetTexldFetchMS(NUR_Operand* operand, NUR_Operand* sample) {
    setTexld(operand, NUR_TEXLD_LOD, NUR_TEXLDFLAG_FETCH_MS, sample);
}
// Dx and Dy raise the same flag, so the flag alone does not tell whether both slots are set.
void NUR_Operand_SetTexldGradientDx(NUR_Operand* operand, NUR_Operand* dx) {
    setTexld(operand, NUR_TEXLD_DX, NUR_TEXLDFLAG_GRADIENT, dx);
}
void NUR_Operand_SetTexldGradientDy(NUR_Operand* operand, NUR_Operand* dy) {
    setTexld(operand, NUR_TEXLD_DY, NUR_TEXLDFLAG_GRADIENT, dy);
}
void NUR_Operand_SetTexldGradient(NUR_Operand* operand, NUR_Operand* dx, NUR_Operand* dy) {
    NUR_Operand_SetTexldGradientDx(operand, dx);
    NUR_Operand_SetTexldGradientDy(operand, dy);
}
void NUR_Operand_SetTexldGatherComp(NUR_Operand* operand, NUR_Operand* component) {
    setTexld(operand, NUR_TEXLD_GATHER_COMP, NUR_TEXLDFLAG_GATHER, component);
}
void NUR_Operand_SetTexldGatherRefZ(NUR_Operand* operand, NUR_Operand* refZ) {
    setTexld(operand, NUR_TEXLD_GATHER_REFZ, NUR_TEXLDFLAG_GATHER, refZ);
}
void NUR_Operand_SetTexldGather(NUR_Operand* operand, NUR_Operand* component, NUR_Operand* refZ) {
    NUR_Operand_SetTexldGatherComp(operand, component);
    NUR_Operand_SetTexldGatherRefZ(operand, refZ);
}
void NUR_Operand_SetTexldOffset(NUR_Operand* operand, NUR_Operand* offset) {
    setTexld(operand, NUR_TEXLD_OFFSET, NUR_TEXLDFLAG_OFFSET, offset);
}

// ---- single fields

void NUR_Operand_SetSwizzle(NUR_Operand* operand, uint32_t swizzle) {
    if (!isThere(operand)) return;
    operand->swizzle = swizzle;
    closeSwizzle(operand);
}
void NUR_Operand_SetEnable(NUR_Operand* operand, uint32_t enable) {
    if (!isThere(operand)) return;
    // One field serves both sides: a destination keeps its enable here, a source its swizzle.
    // Which of them is meant depends on isDest, so the side has to be settled before this call.
    operand->swizzle = enable;
    // A source lacks its own then, be it that it had one.
    operand->isDest ? closeSwizzle(operand) : openSwizzle(operand);
}
void NUR_Operand_UpdateSwizzle(NUR_Operand* operand, uint32_t swizzle) {
    NUR_Operand_SetSwizzle(operand, swizzle);
}
void NUR_Operand_UpdateEnable(NUR_Operand* operand, uint32_t enable) {
    NUR_Operand_SetEnable(operand, enable);
}

// With isImmediateIndex at 0, the index is read as a symbol id, and with 1 as a plain number. The
// index mode is not set in either case.
void NUR_Operand_SetRelIndexing(NUR_Operand* operand, uint32_t symbolId) {
    if (!isThere(operand)) return;
    operand->isImmediateIndex = 0;
    // Cut to its 20 bits, a local id would name some symbol of the shader. All ones name none.
    operand->index = symbolId & NUR_ID_LOCAL ? -1 : static_cast<int32_t>(symbolId);
}
void NUR_Operand_SetRelIndexingImmed(NUR_Operand* operand, int32_t index) {
    if (!isThere(operand)) return;
    operand->isImmediateIndex = 1;
    operand->index = index;
}

// Argument lists, intrinsics and names have a fixed precision, whatever their field says. For the
// others the symbol's precision wins over the operand's own, except where the symbol's is
// NUR_PRECISION_ANY.
uint32_t NUR_Operand_GetPrecision(const NUR_Operand* operand) {
    switch (operand->kind) {
        case NUR_OPND_PARAMETERS:
        case NUR_OPND_INTRINSIC:
        case NUR_OPND_NAME:
            return NUR_PRECISION_HIGH;
        default:
            return hasSymbolPrecision(operand) ? operand->symbol->precision : operand->precision;
    }
}

// Where the precision is the symbol's, this changes that of all operands that name the symbol.
void NUR_Operand_SetPrecision(NUR_Operand* operand, uint32_t precision) {
    if (!isThere(operand)) return;
    // A symbol with an open precision stays open, and the value goes to this operand alone.
    // Setting NUR_PRECISION_ANY on a symbol that had a precision opens it, and from then on its
    // operands answer with their own.
    if (hasSymbolPrecision(operand)) {
        operand->symbol->precision = precision;
    } else {
        operand->precision = precision;
    }
}

// ---- copies

void NUR_Operand_Copy(NUR_Operand* to, const NUR_Operand* from) {
    if (!canCopy(to, from)) return;
    // The assignment overwrites the whole struct, so the target's id is saved around it; two
    // operands would share one id otherwise. The copy is shallow: argument lists, texture load
    // slots, bases and index lists are then shared with the original.
    const uint32_t id = to->id;
    *to = *from;
    to->id = id;
}

void NUR_Operand_CopyWithEnable(NUR_Operand* to, const NUR_Operand* from, uint32_t enable) {
    NUR_Operand_Copy(to, from);
    // The copy also brings the side of the original, and SetEnable acts by that side, not by the
    // one the target had before.
    NUR_Operand_SetEnable(to, enable);
}

void NUR_Operand_CopyWithSwizzle(NUR_Operand* to, const NUR_Operand* from, uint32_t swizzle) {
    NUR_Operand_Copy(to, from);
    NUR_Operand_SetSwizzle(to, swizzle);
}

void NUR_Operand_ReplaceUseOperandWithDef(const NUR_Operand* def, NUR_Operand* use) {
    if (!canCopy(use, def)) return;
    NUR_Operand_Copy(use, def);
    setSide(use, /*isDest=*/false);
    // A definition holds an enable where a use needs a swizzle. An enable of xz becomes xzzz, so
    // that the use reads the written channels packed to the front. The use keeps its own id, and
    // setSide has dropped the modifiers that belonged to the result.
    use->swizzle = NUR_Enable_2_Swizzle(def->swizzle);
}

void NUR_Operand_Change2Src(NUR_Operand* operand) {
    // An operand that is a source already is left alone. Without this test a second call would
    // take its swizzle for an enable and convert it again.
    if (!isThere(operand) || operand->kind == NUR_OPND_TEXLD || !operand->isDest) return;
    setSide(operand, /*isDest=*/false);
    operand->swizzle = NUR_Enable_2_Swizzle(operand->swizzle);
}

void NUR_Operand_Change2Src_WShift(NUR_Operand* operand) {
    if (!isThere(operand) || operand->kind == NUR_OPND_TEXLD || !operand->isDest) return;
    setSide(operand, /*isDest=*/false);
    // Here enabled channels stay in their places instead of moving to the front: yw becomes yyww,
    // where NUR_Operand_Change2Src gives ywww.
    operand->swizzle = NUR_Enable_2_Swizzle_WShift(operand->swizzle);
}

void NUR_Operand_Change2Dest(NUR_Operand* operand) {
    if (!isThere(operand) || operand->kind == NUR_OPND_TEXLD || operand->isDest) return;
    setSide(operand, /*isDest=*/true);
    // The channels that the source read become the ones that are written: xyyy turns into the
    // enable xy. Order and repetition are lost, so changing back need not give the old swizzle.
    operand->swizzle = NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle);
}

static TZC_ERR copyIntoSlot(NUR_Operand* slot, const NUR_Operand* from, bool isDest,
                            bool keepType) {
    if (!canCopy(slot, from)) return TZC_ERR_INVALID_ARGUMENT;
    // Saved before the copy, which overwrites it. The side is set after the copy for the same
    // reason: the copy brings isDest from the original, and setSide then drops modifiers that fit
    // only the other side.
    const uint32_t typeId = slot->typeId;
    NUR_Operand_Copy(slot, from);
    setSide(slot, isDest);
    if (keepType) slot->typeId = typeId;
    return TZC_OK;
}

TZC_ERR NUR_Inst_CopyDest(NUR_Inst* inst, const NUR_Operand* from, uint32_t keepType) {
    return copyIntoSlot(inst ? inst->dest : nullptr, from, /*isDest=*/true, keepType);
}

TZC_ERR NUR_Inst_CopySource(NUR_Inst* inst, uint32_t index, const NUR_Operand* from,
                            uint32_t keepType) {
    // An index out of range is treated like a slot without an operand, and ends in the same
    // warning and error.
    NUR_Operand* slot = inst && index < NUR_MAX_SOURCES ? inst->src[index] : nullptr;
    return copyIntoSlot(slot, from, /*isDest=*/false, keepType);
}

TZC_ERR NUR_Function_DupOperand(NUR_Function* function, const NUR_Operand* from,
                                NUR_Operand** outOperand) {
    // The new operand exists before the original is tested, so with a null original the caller
    // gets an error and yet a fresh operand in outOperand. NUR_Function_DupFullOperand sets null
    // instead.
    TZC_TRY(NUR_Function_NewOperand(function, outOperand));
    if (!canCopy(*outOperand, from)) return TZC_ERR_INVALID_ARGUMENT;
    NUR_Operand_Copy(*outOperand, from);
    return TZC_OK;
}

// Replaces what `operand` shares with the one it was copied from by duplicates. An argument can be
// the modifiers of a texture load, so this goes down as far as the operands do.
static TZC_ERR ownContents(NUR_Function* function, NUR_Operand* operand) {
    // Replaces the pointer in place: the old one is passed by value before its slot is written.
    // Empty slots stay empty. The recursion ends only if the operands form no cycle.
    const auto own = [function](NUR_Operand*& inner) {
        return inner ? NUR_Function_DupFullOperand(function, inner, &inner) : TZC_OK;
    };
    switch (operand->kind) {
        case NUR_OPND_PARAMETERS: {
            const NUR_Parameters* shared = operand->parameters;
            if (!shared) return TZC_OK;
            // Taken off before anything can fail, so that after an error the copy does not hold
            // the original's list. The array and phi cases do the same.
            operand->parameters = nullptr;
            NUR_Parameters* list;
            TZC_TRY(NUR_Function_NewParameters(function, shared->count, &list));
            operand->parameters = list;
            for (uint32_t i = 0; i < shared->count; ++i) {
                if (!shared->args[i]) continue;
                // The new list already has operands of its own, which keep their ids through the
                // copy. Where the original has no argument, the new operand stays as it was made.
                NUR_Operand_Copy(list->args[i], shared->args[i]);
                TZC_TRY(ownContents(function, list->args[i]));
            }
            return TZC_OK;
        }
        case NUR_OPND_TEXLD:
            for (NUR_Operand*& slot : operand->texld) {
                TZC_TRY(own(slot));
            }
            return TZC_OK;
        case NUR_OPND_ARRAY: {
            const NUR_OperandLink* shared = operand->indexList;
            operand->indexList = nullptr;
            TZC_TRY(own(operand->base));
            // `end` is the link that the next cell goes into, first the head and then the `next`
            // of the last cell, which keeps the order of the indices. A cell is linked only after
            // its operand is duplicated, so a failure leaves a shorter list without shared
            // operands.
            for (NUR_OperandLink** end = &operand->indexList; shared; shared = shared->next) {
                auto* cell = alloc<NUR_OperandLink>(&function->shader->pool.mm);
                if (!cell) return TZC_ERR_OUT_OF_MEMORY;
                cell->operand = shared->operand;
                TZC_TRY(own(cell->operand));
                *end = cell;
                end = &cell->next;
            }
            return TZC_OK;
        }
        case NUR_OPND_FIELD:
            return own(operand->base);
        case NUR_OPND_PHI: {
            NUR_PhiOperandArray* shared = operand->phi;
            if (!shared) return TZC_OK;
            operand->phi = nullptr;
            NUR_PhiOperandArray* array;
            TZC_TRY(NUR_Function_NewPhiOperandArray(function, shared->count, &array));
            operand->phi = array;
            for (uint32_t i = 0; i < shared->count; ++i) {
                // Takes over the whole entry first, then replaces its value by a duplicate;
                // whatever else the entry holds stays as in the original.
                array->operands[i] = shared->operands[i];
                TZC_TRY(own(array->operands[i].value));
            }
            return TZC_OK;
        }
        // Symbols, labels and functions are named, not contained, so the duplicate goes on
        // pointing to the same ones.
        default:
            return TZC_OK;
    }
}

TZC_ERR NUR_Function_DupFullOperand(NUR_Function* function, const NUR_Operand* from,
                                    NUR_Operand** outOperand) {
    NUR_Operand* operand;
    if (TZC_ERR err = NUR_Function_DupOperand(function, from, &operand)) {
        *outOperand = nullptr;
        return err;
    }
    *outOperand = operand;
    // The result is handed out before its contents are duplicated. If that fails, the caller gets
    // the error together with an operand that is only partly filled.
    return ownContents(function, operand);
}
