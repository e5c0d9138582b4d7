// What loads and stores can do by themselves, so that the instructions before them can go:
//
//     LSHIFT o, i, 2        LOAD x, b, o   becomes   LOAD x, b, i << 2
//     MAD    a, i, 16, b    LOAD x, a, 0   becomes   LOAD x, b, i << 4
//     ADD    a, b, o        LOAD x, a, 0   becomes   LOAD x, b, o
//
// The first two are TZC_PH_MergeLshiftIntoLS, the third is TZC_PH_FoldAddIntoAddress. Where an
// offset is a product and a number, addDistanceToBase() takes the number out of it, so that the
// first can follow. readBehindIndex() does the like for uniform arrays.
//
// convertToLocalAccess() gives accesses to the work group's memory their own opcodes.
#include <cstring>

#include "analysis/def_use/upkeep.h"
#include "opt/peephole/peephole.h"

namespace tzc {
namespace {

bool isPlainAccess(Use use) {
    return !use.isOutput() && (isPlainLoad(use.inst->opcode) || isPlainStore(use.inst->opcode));
}

bool isWord(const NUR_Operand* operand) {
    const uint32_t scalar = scalarTypeOf(operand->typeId);
    return scalar == NUR_TYPE_INT || scalar == NUR_TYPE_UINT;
}

bool namesLocalMemory(const NUR_Shader* shader, const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || operand->symbol->kind != NUR_SYM_UNIFORM) return false;
    const char* name = textAt(shader, operand->symbol->nameId);
    return !std::strcmp(name, "#sh_local_address") || !std::strcmp(name, "#sh_sharedVar");
}

// ---- shifts

constexpr uint32_t kLargestShift = 7;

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

bool isShiftOfOffset(const TZC_PH_CONTEXT& context, NUR_Inst* shift) {
    return hasPrivateResult(context, shift, kTraceShifts) &&
           channelCount(shift->dest->swizzle) == 1 && isWord(shift->dest) &&
           shiftBy(shift) <= kLargestShift && shift->src[0]->kind == NUR_OPND_SYMBOL &&
           !isModifiedOrShifted(shift->src[0]) && isWord(shift->src[0]);
}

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

// ---- elements of a uniform array, which may lie a few registers behind the index

constexpr uint32_t kMostBehindIndex = 3;  // what subIndex holds

bool isSmallStep(NUR_Inst* sum) {
    const NUR_Operand* step = sum->opcode == NUR_OP_ADD ? sum->src[1] : nullptr;
    return step && step->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(step) && isWord(step) &&
           isWord(sum->dest) && step->immediate <= kMostBehindIndex &&
           !regsRead(sum, sum->src[0]).overlaps(regsWritten(sum));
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
           std::has_single_bit(size->immediate) && size->immediate <= 1u << kLargestShift;
}

bool canFindElement(const TZC_PH_CONTEXT& context, NUR_Inst* sum, Use use) {
    if (!isPlainAccess(use) || use.operand != use.inst->src[0] || isModifiedOrShifted(use.operand))
        return false;
    const NUR_Operand* offset = use.inst->src[1];
    return offset->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(offset) &&
           !offset->immediate && channelCount(channelsRead(use.inst, use.operand)) == 1 &&
           canReadThrough(context, sum, use, {});
}

TZC_ERR findElement(TZC_PH_CONTEXT& context, const NUR_Inst* sum, Use use) {
    NUR_Operand* offset = use.inst->src[1];
    NUR_Operand index = throughSource(use, sum, 0);
    // The byte order is that of the access, whatever its address is made of.
    index.isBigEndian = offset->isBigEndian;
    index.typeId = scalarTypeOf(index.typeId);
    index.leftShift = std::countr_zero(sum->src[1]->immediate);
    TZC_TRY(replaceSource(context, {use.inst, offset}, index, sum, 0));
    return replaceSource(context, use, throughSource(use, sum, 2), sum, 2);
}

TZC_ERR foldElementIntoAddress(TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    if (!isAddressOfElement(context, sum)) return TZC_OK;
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, sum, &uses));
    if (uses->empty() ||
        !std::ranges::all_of(*uses, [&](Use use) { return canFindElement(context, sum, use); })) {
        return TZC_OK;
    }
    for (const Use use : *uses) {
        TZC_TRY(findElement(context, sum, use));
        context.trace.show(kTraceShifts, "into:\n", use.inst);
    }
    return context.chains.remove(sum);
}

// ---- what lies at the same place in each element

// What addDistanceToBase() does. All elements of an array have a member at the same distance from
// their start. So one sum does for all of them, where the access scales the index itself:
//
//     MUL   a, i, 64              MUL   a, i, 64
//     ADD   b, a, 16              ADD   b, block, 16
//     LOAD  x, block, b           LOAD  x, b, a
//     MUL   c, j, 64              MUL   c, j, 64
//     ADD   d, c, 16              ADD   d, block, 16      which is b, as TZC_LCSE finds later
//     LOAD  y, block, d           LOAD  y, d, c
//
// In a loop it does for all rounds, even of one element, and stands at the start of the function.

// Whether the sum moves an offset on by a number.
bool addsDistance(const TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    return sum->opcode == NUR_OP_ADD && hasRegNumber(sum->src[0]) &&
           sum->src[1]->kind == NUR_OPND_IMMEDIATE && isWord(sum->dest) &&
           channelCount(sum->dest->swizzle) == 1 && hasPrivateResult(context, sum, kTraceShifts) &&
           !regsRead(sum, sum->src[0]).overlaps(regsWritten(sum)) &&
           std::ranges::all_of(sourcesOf(sum), [](const NUR_Operand* source) {
               return !isModifiedOrShifted(source) && isWord(source);
           });
}

// Whether the access could have the distance in its base, which then is a register. That does not
// say of a volatile buffer that it may change at any time.
bool canTradeBase(const TZC_PH_CONTEXT& context, NUR_Inst* sum, Use use, const NUR_Operand* base) {
    return isPlainAccess(use) && use.operand == use.inst->src[1] &&
           !isModifiedOrShifted(use.operand) && namesUniform(use.inst->src[0]) &&
           !(base->symbol->qualifier & NUR_QUALIFIER_VOLATILE) && !hasRunTimeIndex(base) &&
           NUR_Operand_Identical(use.inst->src[0], base, context.shader) &&
           channelCount(channelsRead(use.inst, use.inst->src[0])) == 1 &&
           canReadThrough(context, sum, use, {});
}

// Whether the access could then scale the index itself.
bool canScaleItself(const TZC_PH_CONTEXT& context, NUR_Inst* product, Use use) {
    return comesBefore(product, use.inst) &&
           !context.chains.changerBetween(product, use.inst, product, product->src[0]);
}

bool isSameElement(const TZC_PH_CONTEXT& context, NUR_Inst* a, NUR_Inst* b) {
    const NUR_Inst* products[] = {context.chains.onlyDefOf(a, a->src[0]),
                                  context.chains.onlyDefOf(b, b->src[0])};
    return products[0] && products[1] &&
           NUR_Operand_Identical(products[0]->src[0], products[1]->src[0], context.shader);
}

// Collects who reads the sum, but for those whose own result nobody reads: such as a sum that an
// access has made needless.
TZC_ERR collectAccesses(TZC_PH_CONTEXT& context, NUR_Inst* sum, UseTable** outUses) {
    TZC_TRY(TZC_PH_CollectDestUsages(context, sum, outUses));
    (*outUses)->eraseIf([&](Use use) {
        return !use.isOutput() && worksByChannel(use.inst) && !namesOutput(use.inst->dest) &&
               !context.chains.isUsed(use.inst);
    });
    return TZC_OK;
}

// For one element an offset is as good, which accesses to other buffers can share. So a sum waits
// until another element comes. For each member context.members has
//     no entry     before the first sum
//     a sum        while it and all later ones wait, since they are for one element
//     null         when another element has come: from then on nobody waits
TZC_ERR waitForOthers(TZC_PH_CONTEXT& context, const MemberKey& member, NUR_Inst* sum,
                      bool* outWaits) {
    constexpr uint32_t kFarthest = 128;  // instructions
    NUR_Inst** first = context.members.find(member);
    *outWaits = !first || *first;
    if (!*outWaits) return TZC_OK;
    if (!first || sum->id > (*first)->id + kFarthest) return context.members.set(member, sum);
    // The loop below, when it is for another member, brings sums here again. Such a one may stand
    // before the first one, if that has since taken the place of one too far away.
    const bool isBehindFirst = comesBefore(*first, sum);
    if (!isBehindFirst || isSameElement(context, *first, sum)) return TZC_OK;
    *outWaits = false;
    // All that have waited stand between the first one and this one. They have their turn now,
    // which may remove them. The recursion ends, since with the null this comes only once for a
    // member.
    NUR_Inst* waiting = std::exchange(*first, nullptr);
    for (NUR_Inst* next; waiting != sum; waiting = next) {
        next = waiting->next;
        TZC_TRY(addDistanceToBase(context, waiting));
    }
    return TZC_OK;
}

// Adds the address of the member in an element that begins where the buffer does.
TZC_ERR addMemberAddress(TZC_PH_CONTEXT& context, Emitter&& code, const NUR_Operand& base,
                         const NUR_Inst* sum, NUR_Inst** outAddress) {
    code.add(NUR_TYPE_UINT, Value(&base).x().as(NUR_TYPE_UINT), sum->src[1]);
    *outAddress = code.last();
    TZC_TRY(code.finish());
    return noteWhetherLocal(context, *outAddress, namesLocalMemory(context.shader, &base));
}

// ---- sums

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

// ---- the work group's memory

bool TZC_PH_IsLocalAddress(const TZC_PH_CONTEXT& context, const NUR_Inst* inst,
                           const NUR_Operand* operand) {
    return namesLocalMemory(context.shader, operand) ||
           std::ranges::any_of(context.chains.defsOf(inst, operand), [&](uint32_t def) {
               return context.localAddresses.contains(defAt(context.chains.du, def)->inst);
           });
}

// What is loaded through an address is no address itself.
TZC_ERR markLocalAddress(TZC_PH_CONTEXT& context, const NUR_Inst* inst) {
    return readsMemory(inst->opcode) || writesMemory(inst->opcode)
               ? TZC_OK
               : context.localAddresses.set(inst);
}

}  // namespace

TZC_ERR TZC_PH_MergeLshiftIntoLS(TZC_PH_CONTEXT& context, NUR_Inst* shift) {
    if (shift->opcode == NUR_OP_MAD) return foldElementIntoAddress(context, shift);
    if (shift->opcode != NUR_OP_LSHIFT && shift->opcode != NUR_OP_MUL) return TZC_OK;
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

TZC_ERR addDistanceToBase(TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    if (context.hasBounds || !addsDistance(context, sum)) return TZC_OK;
    Chains& chains = context.chains;
    const bool isRepeated = sum->id < context.loopEnd;
    NUR_Inst* product = isRepeated ? nullptr : chains.onlyDefOf(sum, sum->src[0]);
    if (!isRepeated && !(product && isShiftOfOffset(context, product))) return TZC_OK;
    UseTable* uses;
    TZC_TRY(collectAccesses(context, sum, &uses));
    if (uses->empty() || uses->front().isOutput()) return TZC_OK;
    const NUR_Operand base = *uses->front().inst->src[0];
    if (!std::ranges::all_of(*uses, [&](Use use) {
            return canTradeBase(context, sum, use, &base) &&
                   (isRepeated || canScaleItself(context, product, use));
        }))
        return TZC_OK;

    const MemberKey member = {
        base.symbol,
        static_cast<uint32_t>(constantOffsetOf(&base)) << 2 | nurSwizzleChannel(base.swizzle, 0),
        sum->src[1]->immediate};
    NUR_Inst* address = context.loopAddresses.get(member);
    if (!address && isRepeated) {
        constexpr uint32_t kMost = 16;  // for each takes a channel in all of the function
        if (context.loopAddresses.size() == kMost) return TZC_OK;
        TZC_TRY(addMemberAddress(context, Emitter::atStart(functionOf(sum), upkeep(chains.du)),
                                 base, sum, &address));
        TZC_TRY(context.loopAddresses.set(member, address));
    } else if (!address) {
        bool waits;
        TZC_TRY(waitForOthers(context, member, sum, &waits));
        if (waits) return TZC_OK;
        TZC_TRY(addMemberAddress(context, Emitter::before(sum, upkeep(chains.du)), base, sum,
                                 &address));
        TZC_TRY(collectAccesses(context, sum, &uses));  // others may have been looked at
    }
    for (const Use use : *uses) {
        TZC_TRY(replaceSource(context, use, throughSource(use, sum, 0), sum, 0));
        NUR_Operand* source = use.inst->src[0];
        const bool isBigEndian = source->isBigEndian;
        Value(address->dest).storeIn(source);
        source->isBigEndian = isBigEndian;
        TZC_TRY(chains.linkToDef(use.inst, source, address));
    }
    return chains.isUsed(sum) ? TZC_OK : chains.remove(sum);
}

// table[i + 1] is read from the register behind that of table[i], so that both share the index.
TZC_ERR readBehindIndex(TZC_PH_CONTEXT& context, NUR_Inst* load) {
    if (load->opcode != NUR_OP_LDARR || !namesUniform(load->src[0])) return TZC_OK;
    const Chains& chains = context.chains;
    NUR_Operand* array = load->src[0];
    NUR_Inst* address = hasRegNumber(load->src[1]) ? chains.onlyDefOf(load, load->src[1]) : nullptr;
    if (!address || address->opcode != NUR_OP_MOVA || !hasRegNumber(address->src[0]) ||
        !tzcDU_IsUniqueUsageOfDef(chains.du, address, load, nullptr, 0, nullptr, nullptr, nullptr))
        return TZC_OK;
    const Use use = {address, address->src[0]};
    NUR_Inst* sum = chains.onlyDefOf(address, use.operand);
    if (!sum || !isSmallStep(sum) || array->subIndex + sum->src[1]->immediate > kMostBehindIndex ||
        isModifiedOrShifted(use.operand) || !canReadThrough(context, sum, use, {}))
        return TZC_OK;
    array->subIndex += sum->src[1]->immediate;
    return replaceSource(context, use, throughSource(use, sum, 0), sum, 0);
}

TZC_ERR TZC_PH_FoldAddIntoAddress(TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    if (sum->opcode != NUR_OP_ADD || scalarTypeOf(sum->dest->typeId) != NUR_TYPE_UINT ||
        !hasRegNumber(sum->dest) || context.chains.hidden.has(sum->dest) ||
        isModifiedOrShifted(sum->dest) || sum->src[0]->kind != NUR_OPND_SYMBOL) {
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

// Marks every address in the work group's memory, beginning with the uniform that holds the first:
// to follow each address back to the uniform would look at many instructions twice.
TZC_ERR findLocalAddresses(TZC_PH_CONTEXT& context) {
    for (const NUR_Function* function : functionsOf(context.shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            const auto isLocal = [&](const NUR_Operand* source) {
                return namesLocalMemory(context.shader, source);
            };
            if (std::ranges::any_of(sourcesOf(inst), isLocal))
                TZC_TRY(markLocalAddress(context, inst));
        }
    }
    for (uint32_t i = 0; i < context.localAddresses.size(); ++i) {
        UseTable* uses;
        TZC_TRY(TZC_PH_CollectDestUsages(
            context, const_cast<NUR_Inst*>(context.localAddresses.begin()[i].key), &uses));
        for (const Use use : *uses) {
            if (!use.isOutput()) TZC_TRY(markLocalAddress(context, use.inst));
        }
    }
    return TZC_OK;
}

TZC_ERR noteWhetherLocal(TZC_PH_CONTEXT& context, const NUR_Inst* added, bool isLocal) {
    context.localAddresses.erase(added);
    return isLocal ? context.localAddresses.set(added) : TZC_OK;
}

TZC_ERR convertToLocalAccess(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (opcode != NUR_OP_LOAD && opcode != NUR_OP_STORE && !isGlobalAtomic(opcode)) return TZC_OK;
    const NUR_Symbol* base = NUR_Operand_GetUnderlyingSymbol(inst->src[0]);
    if ((base && base->addressSpace == NUR_ADDRSPACE_GLOBAL) ||
        !TZC_PH_IsLocalAddress(context, inst, inst->src[0]))
        return TZC_OK;
    if (isGlobalAtomic(opcode)) {
        inst->opcode = opcode - NUR_OP_ATOMADD + NUR_OP_ATOMADD_L;
        context.shader->flags |= NUR_SHADERFLAG_LOCAL_ATOMICS;
    } else {
        inst->opcode = opcode == NUR_OP_LOAD ? NUR_OP_LOAD_L : NUR_OP_STORE_L;
    }
    return TZC_OK;
}

}  // namespace tzc
