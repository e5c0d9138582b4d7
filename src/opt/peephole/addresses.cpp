// What loads and stores can do by themselves, so that the instructions before them can go:
//
//     LSHIFT o, i, 2        LOAD x, b, o   becomes   LOAD x, b, i << 2
//     MAD    a, i, 16, b    LOAD x, a, 0   becomes   LOAD x, b, i << 4
//     ADD    a, b, o        LOAD x, a, 0   becomes   LOAD x, b, o
//
// TZC_PH_MergeLshiftIntoLS() does the first by mergeShift() and the second by mergeElement(), and
// TZC_PH_FoldAddIntoAddress() does the third.
//
// readBehindIndex() does the like for uniform arrays. Where an offset is a product and a number,
// members.cpp takes the number out of it before, so that the first can follow.
#include "opt/peephole/addresses.h"

#include "analysis/address_origins.h"
#include "analysis/def_use/upkeep.h"
#include "nur/code/named_symbols.h"

namespace tzc {
namespace {

constexpr uint32_t kLargestShift = 7;

bool holdsParts(const NUR_Operand* source) {
    const NUR_Symbol* uniform = uniformIn(source);
    return uniform && (holdsGroupMemory(uniform) || holdsPrivateMemory(uniform));
}

// By this sum a kernel finds the part of its work group or invocation. TZC_MCPREPROC, which has yet
// to fit it to the number of parts, would not know it in an access. The address may have a place
// inside of the part already.
bool mayLeadToPart(const TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    const auto leadsToParts = [&](NUR_Operand* source) {
        if (!hasRegNumber(source)) return holdsParts(source);
        const NUR_Inst* place = context.chains.onlyDefOf(sum, source);
        return place && place->opcode == NUR_OP_ADD && place->src[1]->kind == NUR_OPND_IMMEDIATE &&
               holdsParts(place->src[0]);
    };
    return isOpenClKernel(context.shader) && std::ranges::any_of(sourcesOf(sum), leadsToParts);
}

// ---- shifts

// By how much the instruction shifts its first source to the left; more than the largest for any
// other. The elements of an array are mostly counted by a product.
uint32_t shiftBy(const NUR_Inst* inst) {
    const NUR_Operand* number = inst->srcCount == 2 ? inst->src[1] : nullptr;
    if (!number || number->kind != NUR_OPND_IMMEDIATE || isModifiedOrShifted(number) ||
        !isWord(number))
        return UINT32_MAX;
    if (inst->opcode == NUR_OP_LSHIFT) return number->immediate;
    return inst->opcode == NUR_OP_MUL && std::has_single_bit(number->immediate)
               ? std::countr_zero(number->immediate)
               : UINT32_MAX;
}

}  // namespace

bool isShiftOfOffset(const TZC_PH_CONTEXT& context, NUR_Inst* shift) {
    return hasPrivateResult(context, shift, kTraceShifts) &&
           channelCount(shift->dest->swizzle) == 1 && isWord(shift->dest) &&
           shiftBy(shift) <= kLargestShift && shift->src[0]->kind == NUR_OPND_SYMBOL &&
           !isModifiedOrShifted(shift->src[0]) && isWord(shift->src[0]);
}

namespace {

bool canShiftItself(const TZC_PH_CONTEXT& context, NUR_Inst* shift, Use use) {
    constexpr MergeTexts kTexts = {
        kTraceShifts,
        "not processed because of the following usage and lshift are not in the same bb:\n",
        "not processed because between lshift and use_inst:\n",
        "\nthis intruction redefs lshift_src0:\n"};
    constexpr const char* kBecause = "not processed because of its usage in:\n";
    if (use.operand != use.inst->src[1]) return false;
    if (use.inst->dest->rounding != shift->dest->rounding)
        return context.trace.refuse(kTraceShifts, kBecause, use.inst,
                                    "\nhas different rounding mode\n");
    if (isModifiedOrShifted(use.operand))
        return context.trace.refuse(kTraceShifts, kBecause, use.inst, "\nhas modifier\n");
    return canReadThrough(context, shift, use, kTexts);
}

TZC_ERR mergeShift(TZC_PH_CONTEXT& context, NUR_Inst* shift) {
    context.trace.show(kTraceShifts, "\nlshift instruction:\n", shift);
    if (!isShiftOfOffset(context, shift)) return TZC_OK;
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, shift, &uses));
    const bool hasOtherReaders = !std::ranges::all_of(*uses, isPlainAccess);
    uses->eraseIf([](Use use) { return !isPlainAccess(use); });
    if (uses->empty()) {
        context.trace.show(
            kTraceShifts,
            "is prevented from being merging because there is no following L/S instruction.\n");
        return TZC_OK;
    }
    // A shift that others read too stays, and must not overwrite what the accesses would now read.
    if ((hasOtherReaders && regsRead(shift, shift->src[0]).overlaps(regsWritten(shift))) ||
        !std::ranges::all_of(*uses, [&](Use use) { return canShiftItself(context, shift, use); })) {
        return TZC_OK;
    }
    for (const Use use : *uses) {
        context.trace.show(kTraceShifts, "merges with instruction:\n", use.inst);
        NUR_Operand offset = throughSource(use, shift, 0);
        offset.leftShift = shiftBy(shift);
        TZC_TRY(replaceSource(context, use, offset, shift, 0));
        context.trace.show(kTraceShifts, "into:\n", use.inst);
    }
    if (hasOtherReaders) return TZC_OK;
    return context.chains.remove(shift);
}

// ---- the address of an element

// base + index * size, where nothing else is added.
bool isAddressOfElement(const TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    const auto isPlainWord = [](const NUR_Operand* source) {
        return source->kind == NUR_OPND_SYMBOL && !isModifiedOrShifted(source) && isWord(source);
    };
    const NUR_Operand* size = sum->src[1];
    return hasPrivateResult(context, sum, kTraceShifts) && channelCount(sum->dest->swizzle) == 1 &&
           isWord(sum->dest) && isPlainWord(sum->src[0]) && isPlainWord(sum->src[2]) &&
           size->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(size) &&
           std::has_single_bit(size->immediate) && size->immediate <= 1u << kLargestShift &&
           !mayLeadToPart(context, sum);
}

bool canScaleIndex(const TZC_PH_CONTEXT& context, NUR_Inst* sum, Use use) {
    if (!isPlainAccess(use) || use.operand != use.inst->src[0] || isModifiedOrShifted(use.operand))
        return false;
    const NUR_Operand* offset = use.inst->src[1];
    return offset->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(offset) &&
           !offset->immediate && channelCount(channelsRead(use.inst, use.operand)) == 1 &&
           canReadThrough(context, sum, use, {});
}

// The access becomes one that finds the element itself.
TZC_ERR scaleIndex(TZC_PH_CONTEXT& context, const NUR_Inst* sum, Use use) {
    NUR_Operand* offset = use.inst->src[1];
    NUR_Operand index = throughSource(use, sum, 0);
    // The byte order is that of the access, whatever its address is made of.
    index.isBigEndian = offset->isBigEndian;
    index.typeId = scalarTypeOf(index.typeId);
    index.leftShift = std::countr_zero(sum->src[1]->immediate);
    TZC_TRY(replaceSource(context, {use.inst, offset}, index, sum, 0));
    return replaceSource(context, use, throughSource(use, sum, 2), sum, 2);
}

TZC_ERR mergeElement(TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    if (!isAddressOfElement(context, sum)) return TZC_OK;
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, sum, &uses));
    if (uses->empty() ||
        !std::ranges::all_of(*uses, [&](Use use) { return canScaleIndex(context, sum, use); })) {
        return TZC_OK;
    }
    for (const Use use : *uses) {
        TZC_TRY(scaleIndex(context, sum, use));
        context.trace.show(kTraceShifts, "into:\n", use.inst);
    }
    return context.chains.remove(sum);
}

}  // namespace

TZC_ERR TZC_PH_MergeLshiftIntoLS(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_MAD) return mergeElement(context, inst);
    const bool mayShift = inst->opcode == NUR_OP_LSHIFT || inst->opcode == NUR_OP_MUL;
    return mayShift ? mergeShift(context, inst) : TZC_OK;
}

// ---- sums

namespace {

bool canAddItself(const TZC_PH_CONTEXT& context, NUR_Inst* sum, Use use) {
    if (!isPlainAccess(use) || use.operand != use.inst->src[0] || isModifiedOrShifted(use.operand))
        return false;
    const NUR_Operand* offset = use.inst->src[1];
    // A base that comes with its bounds has more than one channel.
    return offset->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(offset) &&
           (!offset->immediate || sum->src[1]->kind == NUR_OPND_IMMEDIATE) &&
           channelCount(channelsRead(use.inst, use.operand)) == 1 &&
           canReadThrough(context, sum, use, {});
}

TZC_ERR addItself(TZC_PH_CONTEXT& context, const NUR_Inst* sum, Use use) {
    NUR_Operand* offset = use.inst->src[1];
    NUR_Operand addend = throughSource(use, sum, 1);
    if (isLiteral(&addend)) {
        NUR_Operand_SetImmediateUint(offset,
                                     offset->immediate + literalValues(context.shader, &addend)[0]);
    } else {
        addend.isBigEndian = offset->isBigEndian;
        addend.typeId = scalarTypeOf(addend.typeId);
        TZC_TRY(replaceSource(context, {use.inst, offset}, addend, sum, 1));
    }
    return replaceSource(context, use, throughSource(use, sum, 0), sum, 0);
}

}  // namespace

TZC_ERR TZC_PH_FoldAddIntoAddress(TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    if (sum->opcode != NUR_OP_ADD || scalarTypeOf(sum->dest->typeId) != NUR_TYPE_UINT ||
        !hasRegNumber(sum->dest) || context.chains.hidden.has(sum->dest) ||
        isModifiedOrShifted(sum->dest) || sum->src[0]->kind != NUR_OPND_SYMBOL ||
        mayLeadToPart(context, sum)) {
        return TZC_OK;
    }
    bool isInPlace = false;
    for (const NUR_Operand* source : sourcesOf(sum)) {
        if (isModifiedOrShifted(source) || !isWord(source)) return TZC_OK;
        isInPlace |= regOf(source) == regOf(sum->dest);
    }
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, sum, &uses));
    const uint32_t useCount = uses->size();
    uses->eraseIf([&](Use use) { return !canAddItself(context, sum, use); });
    // Where the sum overwrites one of its summands, the readers can use the summands only if the
    // sum goes.
    if (isInPlace && (uses->size() != useCount || namesOutput(sum->dest))) return TZC_OK;
    for (const Use use : *uses) TZC_TRY(addItself(context, sum, use));
    if (!isInPlace) return TZC_OK;  // dead code elimination sees whether anybody reads it still
    return context.chains.remove(sum);
}

// ---- elements of a uniform array, which may lie a few registers behind the index

namespace {

constexpr uint32_t kMostBehindIndex = 3;  // what subIndex holds

bool isSmallStep(NUR_Inst* sum) {
    const NUR_Operand* step = sum->opcode == NUR_OP_ADD ? sum->src[1] : nullptr;
    return step && step->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(step) && isWord(step) &&
           isWord(sum->dest) && step->immediate <= kMostBehindIndex &&
           !regsRead(sum, sum->src[0]).overlaps(regsWritten(sum));
}

}  // namespace

// table[i + 1] is read from the register behind that of table[i], so that both share the index.
TZC_ERR readBehindIndex(TZC_PH_CONTEXT& context, NUR_Inst* load) {
    if (load->opcode != NUR_OP_LDARR || !namesUniform(load->src[0])) return TZC_OK;
    const Chains& chains = context.chains;
    NUR_Operand* array = load->src[0];
    NUR_Inst* address = hasRegNumber(load->src[1]) ? chains.onlyDefOf(load, load->src[1]) : nullptr;
    if (!address || address->opcode != NUR_OP_MOVA || !hasRegNumber(address->src[0]) ||
        !chains.isOnlyReader(load, address))
        return TZC_OK;
    const Use use = {address, address->src[0]};
    NUR_Inst* sum = chains.onlyDefOf(address, use.operand);
    if (!sum || !isSmallStep(sum) || array->subIndex + sum->src[1]->immediate > kMostBehindIndex ||
        isModifiedOrShifted(use.operand) || !canReadThrough(context, sum, use, {}))
        return TZC_OK;
    array->subIndex += sum->src[1]->immediate;
    return replaceSource(context, use, throughSource(use, sum, 0), sum, 0);
}

}  // namespace tzc
