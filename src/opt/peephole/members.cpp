// Where an offset is a product and a number, the number goes into the base. All elements of an
// array have a member at the same distance from their start. So one sum does for all of them, where
// the access scales the index itself:
//
//     MUL   a, i, 64              MUL   a, i, 64
//     ADD   b, a, 16              ADD   b, block, 16
//     LOAD  x, block, b           LOAD  x, b, a
//     MUL   c, j, 64              MUL   c, j, 64
//     ADD   d, c, 16              ADD   d, block, 16      which is b, as TZC_LCSE finds later
//     LOAD  y, block, d           LOAD  y, d, c
//
// In a loop it does for all rounds, even of one element, and stands at the start of the function:
// see shareAmongRounds(). Elsewhere it takes two elements: see shareAmongElements().
#include "analysis/def_use/upkeep.h"
#include "opt/peephole/addresses.h"

namespace tzc {
namespace {

// ---- which sums lead to a member

// Whether a jump behind the sum leads back to where the function has been before it.
bool mayRepeat(const TZC_PH_CONTEXT& context, const NUR_Inst* sum) {
    return sum->id < context.members.loopEnd;
}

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

// Where all accesses go that read a sum.
struct BufferMember {
    MemberKey key = {};  // without a buffer when the sum is not for a member, or not for that alone
    NUR_Operand base;    // of the accesses: where the buffer begins
};

// Outside of loops the number is worth moving only if the accesses can then scale the index, so
// that the product goes too.
TZC_ERR findMember(TZC_PH_CONTEXT& context, NUR_Inst* sum, BufferMember* outMember) {
    if (!addsDistance(context, sum)) return TZC_OK;
    const bool isRepeated = mayRepeat(context, sum);
    NUR_Inst* product = isRepeated ? nullptr : context.chains.onlyDefOf(sum, sum->src[0]);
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
    const uint32_t place =
        static_cast<uint32_t>(constantOffsetOf(&base)) << 2 | nurSwizzleChannel(base.swizzle, 0);
    *outMember = {{base.symbol, place, sum->src[1]->immediate}, base};
    return TZC_OK;
}

// ---- the address of the member

// Adds the address of the member in an element that begins where the buffer does.
TZC_ERR addMemberAddress(Emitter&& code, const BufferMember& member, const NUR_Inst* sum,
                         NUR_Inst** outAddress) {
    code.add(NUR_TYPE_UINT, Value(&member.base).x().as(NUR_TYPE_UINT), sum->src[1]);
    *outAddress = code.last();
    return code.finish();
}

// The accesses begin at the address, and read what the sum has added the distance to.
TZC_ERR beginAt(TZC_PH_CONTEXT& context, NUR_Inst* address, NUR_Inst* sum) {
    Chains& chains = context.chains;
    UseTable* uses;
    TZC_TRY(collectAccesses(context, sum, &uses));
    for (const Use use : *uses) {
        TZC_TRY(replaceSource(context, use, throughSource(use, sum, 0), sum, 0));
        NUR_Operand* base = use.inst->src[0];
        const bool isBigEndian = base->isBigEndian;
        Value(address->dest).storeIn(base);
        base->isBigEndian = isBigEndian;
        TZC_TRY(chains.linkToDef(use.inst, base, address));
    }
    return chains.isUsed(sum) ? TZC_OK : chains.remove(sum);
}

// ---- in loops

TZC_ERR shareAmongRounds(TZC_PH_CONTEXT& context, NUR_Inst* sum, const BufferMember& member) {
    constexpr uint32_t kMost = 16;  // for each takes a channel in all of the function
    NUR_Inst* address = context.members.atStart.get(member.key);
    if (!address) {
        if (context.members.atStart.size() == kMost) return TZC_OK;
        TZC_TRY(addMemberAddress(Emitter::atStart(functionOf(sum), upkeep(context.chains.du)),
                                 member, sum, &address));
        TZC_TRY(context.members.atStart.set(member.key, address));
    }
    return beginAt(context, address, sum);
}

// ---- elsewhere

bool isSameElement(const TZC_PH_CONTEXT& context, NUR_Inst* a, NUR_Inst* b) {
    const NUR_Inst* products[] = {context.chains.onlyDefOf(a, a->src[0]),
                                  context.chains.onlyDefOf(b, b->src[0])};
    return products[0] && products[1] &&
           NUR_Operand_Identical(products[0]->src[0], products[1]->src[0], context.shader);
}

// Each sum gets an address of its own. TZC_LCSE leaves one of them.
TZC_ERR addOwnAddress(TZC_PH_CONTEXT& context, NUR_Inst* sum, const BufferMember& member) {
    NUR_Inst* address;
    TZC_TRY(
        addMemberAddress(Emitter::before(sum, upkeep(context.chains.du)), member, sum, &address));
    return beginAt(context, address, sum);
}

// Looks again at an instruction of the block. If it is a sum that has waited, it has its turn.
TZC_ERR endWaiting(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    BufferMember member;
    TZC_TRY(findMember(context, inst, &member));
    const auto* known = member.key.buffer ? context.members.inBlock.find(member.key) : nullptr;
    return known && known->isOfSeveralElements ? addOwnAddress(context, inst, member) : TZC_OK;
}

// For one element an offset is as good, which accesses to other buffers can share. So sums wait
// until one for another element comes:
//
//                              first sum   several elements
//     ADD  b, a, 16    a[i].m  b           no       waits
//     ADD  c, a, 16    a[i].m  b           no       waits too
//     ADD  e, d, 16    a[j].m  b           yes      b, c and e have their turn
//     ADD  f, a, 16    a[i].m  b           yes      has its turn at once
TZC_ERR shareAmongElements(TZC_PH_CONTEXT& context, NUR_Inst* sum, const BufferMember& member) {
    constexpr uint32_t kFarthest = 128;  // instructions
    // A loop above may have left an address.
    if (NUR_Inst* address = context.members.atStart.get(member.key))
        return beginAt(context, address, sum);
    auto* known = context.members.inBlock.find(member.key);
    if (!known || (!known->isOfSeveralElements && sum->id > known->firstSum->id + kFarthest))
        return context.members.inBlock.set(member.key, {sum, false});
    if (!known->isOfSeveralElements) {
        if (isSameElement(context, known->firstSum, sum)) return TZC_OK;
        known->isOfSeveralElements = true;
        for (NUR_Inst *inst = known->firstSum, *next; inst != sum; inst = next) {
            next = inst->next;  // its turn may remove it
            TZC_TRY(endWaiting(context, inst));
        }
    }
    return addOwnAddress(context, sum, member);
}

}  // namespace

TZC_ERR addDistanceToBase(TZC_PH_CONTEXT& context, NUR_Inst* sum) {
    if (context.hasBounds) return TZC_OK;
    BufferMember member;
    TZC_TRY(findMember(context, sum, &member));
    if (!member.key.buffer) return TZC_OK;
    return mayRepeat(context, sum) ? shareAmongRounds(context, sum, member)
                                   : shareAmongElements(context, sum, member);
}

}  // namespace tzc
