// Gives the indexes of one function their channels of the address registers A0 and B0, in one walk
// over its instructions:
//
//     1  MOVA   i, u
//     2  LDARR  t, a, i
//     3  ADD    v, t, 1
//
// Here i gets a0.x at 1. The element t can be folded (folding.cpp): then 3 reads a[a0.x] itself,
// and no register holds t. So i keeps a0.x up to 3.
//
// When the channels run out, an index moves to a general register for all its life, and each of its
// accesses gets a MOVA of its own. Those that the walk has passed use the channel that the index
// has held until now, so that nothing has to be done twice. Only folds that reach farther are taken
// back.
#include <bit>

#include "codegen/regalloc/forms.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// An index, or a single access, that holds channels of an address register.
struct Holder {
    TZC_RA_LR* lr;  // null for an access with its own MOVA
    TZC_RA_CLASS regClass;
    uint32_t channels;
    uint32_t end;  // of the index's life, or the last reader of a folded element, if that is later
    // Up to there it cannot be moved out: a folded sampler or image has to be read in its array.
    uint32_t keptUntil;
};

struct AddressWalk {
    TZC_RA_CONTEXT* ctx;
    const TZC_RA_FUNCTION* function;
    uint32_t point = 0;
    Vector<Holder> holders{ctx->mm};
};

uint32_t channelsOf(TZC_RA_COLOR color, uint32_t mask) {
    return mask << color.shift | (color.hasHigh() ? mask << color.highShift : 0);
}

// Only the x of B0 can index. In dual-16 mode it does so for both threads; in A0 the index of the
// second follows that of the first.
TZC_RA_COLOR findChannels(const TZC_RA_CONTEXT* ctx, TZC_RA_CLASS regClass, uint32_t mask) {
    const uint32_t width = std::bit_width(mask);
    const uint32_t highOffset = ctx->shader->dual16Mode && regClass == TZC_RA_A0 ? width : 0;
    const uint32_t room = regClass == TZC_RA_B0 ? 1 : NUR_CHANNEL_COUNT;
    for (uint32_t shift = 0; shift + highOffset + width <= room; ++shift) {
        TZC_RA_COLOR color = {0, shift};
        if (ctx->shader->dual16Mode) color = {0, shift, 0, shift + highOffset};
        if (tzcRA_AreChannelsFree(ctx, 0, channelsOf(color, mask), regClass)) return color;
    }
    return {};
}

void release(AddressWalk& walk, uint32_t index) {
    const Holder& holder = walk.holders[index];
    tzcRA_MarkRegFree(walk.ctx, holder.regClass, 0, holder.channels);
    walk.holders.erase(index);
}

void setFolded(const AddressWalk& walk, TZC_RA_INST& entry, bool isFolded) {
    entry.isFolded = isFolded;
    TZC_RA_LR* element = tzcRA_GetLRByUse(walk.ctx, entry.inst, entry.inst->dest);
    element->flags = isFolded ? element->flags | TZC_LR_FOLDED : element->flags & ~TZC_LR_FOLDED;
}

// The index leaves its channel. So elements that are still to be read through it are folded no
// more.
void unfold(const AddressWalk& walk, const TZC_RA_LR* index) {
    const uint32_t first = walk.point > kMaxFoldDistance ? walk.point - kMaxFoldDistance : 1;
    for (uint32_t point = first; point < walk.point; ++point) {
        TZC_RA_INST& entry = walk.function->at(point);
        if (entry.isFolded && entry.foldEnd >= walk.point &&
            tzcRA_GetLRByUse(walk.ctx, entry.inst, indexOf(entry.inst)) == index) {
            setFolded(walk, entry, false);
        }
    }
}

// Finds room for the channels of `mask`. If there is none, indexes move out, those that end soonest
// first.
TZC_RA_COLOR tzcRA_ReplaceAddressReg(AddressWalk& walk, TZC_RA_CLASS regClass, uint32_t mask,
                                     uint32_t wantedBy) {
    TZC_RA_CONTEXT* ctx = walk.ctx;
    TZC_RA_COLOR color = findChannels(ctx, regClass, mask);
    while (!color.isValid()) {
        uint32_t victim = NUR_NONE;
        for (uint32_t i = 0; i < walk.holders.size(); ++i) {
            const Holder& holder = walk.holders[i];
            if (holder.regClass != regClass || !holder.lr || holder.keptUntil >= walk.point)
                continue;
            if (victim == NUR_NONE || holder.end < walk.holders[victim].end) victim = i;
        }
        if (victim == NUR_NONE) break;
        TZC_RA_LR* lr = walk.holders[victim].lr;
        if (traces(ctx, TZC_RA_TRACE_COLORS)) {
            say(ctx->dumper, "LR%d ", lr->index);
            tzcRA_DumpColor(ctx, lr->color, lr);
            say(ctx->dumper, " was replaced by LR%d\n", wantedBy);
        }
        release(walk, victim);
        unfold(walk, lr);
        lr->regClass = TZC_RA_GENERAL;
        lr->color = {};
        color = findChannels(ctx, regClass, mask);
    }
    return color;
}

TZC_ERR hold(AddressWalk& walk, const Holder& holder) {
    tzcRA_MarkRegUsed(walk.ctx, holder.regClass, 0, holder.channels);
    return walk.holders.push(holder);
}

void expire(AddressWalk& walk, uint32_t point) {
    for (uint32_t i = walk.holders.size(); i--;) {
        if (walk.holders[i].end <= point) release(walk, i);
    }
}

TZC_ERR colorIndex(AddressWalk& walk, TZC_RA_LR* lr) {
    const auto regClass = static_cast<TZC_RA_CLASS>(lr->regClass);
    lr->color = tzcRA_ReplaceAddressReg(walk, regClass, lr->channelMask, lr->index);
    if (!lr->color.isValid()) {
        lr->regClass = TZC_RA_GENERAL;
        return TZC_OK;
    }
    if (traces(walk.ctx, TZC_RA_TRACE_COLORS)) {
        say(walk.ctx->dumper, "find new ");
        tzcRA_DumpColor(walk.ctx, lr->color, lr);
        say(walk.ctx->dumper, " for LR%d\n", lr->index);
    }
    return hold(walk, {lr, regClass, channelsOf(lr->color, lr->channelMask), lr->end, 0});
}

// Null when the index has lost its channels, or never had any.
Holder* holderOf(AddressWalk& walk, const TZC_RA_LR* index) {
    if (!index) return nullptr;  // a single access holds channels without a range, too
    const auto isIts = [=](const Holder& holder) { return holder.lr == index; };
    const auto found = std::ranges::find_if(walk.holders, isIts);
    return found == walk.holders.end() ? nullptr : &*found;
}

// A sampler or image is always read in place. Other elements are while channels are not scarce: not
// in dual-16 mode, where each index takes two, and not by the last channel.
bool isWorthFolding(const TZC_RA_CONTEXT* ctx, const TZC_RA_INST& entry) {
    const NUR_Operand* array = arrayOf(entry.inst);
    return isOpaque(array) || (!ctx->shader->dual16Mode && entry.address.shift != NUR_CHANNEL_W);
}

// Finds the channel through which an array access reads its index, and decides whether the element
// is folded. The channel is that of the index if this holds one, and else one for the access alone.
TZC_ERR tzcRA_ColorAddressRegsOfInst(AddressWalk& walk, TZC_RA_INST& entry) {
    TZC_RA_CONTEXT* ctx = walk.ctx;
    NUR_Inst* inst = entry.inst;
    entry.isFolded = false;
    if (!isArrayAccess(inst) || isConstantIndex(indexOf(inst))) return TZC_OK;
    const NUR_Operand* array = arrayOf(inst);
    const uint32_t opaqueEnd = isOpaque(array) ? entry.foldEnd : 0;
    const TZC_RA_LR* index = tzcRA_GetLRByUse(ctx, inst, indexOf(inst));

    if (Holder* holder = holderOf(walk, index)) {
        const uint32_t channel = nurSwizzleChannel(indexOf(inst)->swizzle, NUR_CHANNEL_X);
        entry.address = index->color;
        entry.address.shift = index->color.shift + channel;
        entry.address.highShift = index->color.highShift + channel;
        if (!entry.foldEnd || !isWorthFolding(ctx, entry)) return TZC_OK;
        setFolded(walk, entry, true);
        holder->end = std::max(holder->end, entry.foldEnd);
        holder->keptUntil = std::max(holder->keptUntil, opaqueEnd);
        return TZC_OK;
    }

    const TZC_RA_CLASS regClass =
        ctx->has(TZC_HW_B0_REGISTER) && isUniform(array) ? TZC_RA_B0 : TZC_RA_A0;
    entry.address =
        tzcRA_ReplaceAddressReg(walk, regClass, NUR_ENABLE_X, index ? index->index : NUR_NONE);
    if (!entry.address.isValid()) return TZC_ERR_NO_REGISTER;
    if (!opaqueEnd) return TZC_OK;  // behind this access the channel is free again
    setFolded(walk, entry, true);
    return hold(walk,
                {nullptr, regClass, channelsOf(entry.address, NUR_ENABLE_X), opaqueEnd, opaqueEnd});
}

}  // namespace

TZC_ERR tzcRA_ColorAddressRegs(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function) {
    if (traces(ctx, TZC_RA_TRACE_COLORS)) {
        say(ctx->dumper, "============== Assign color for A0 registers ==============\n");
    }
    if (!function->hasAddresses) return TZC_OK;
    Vector<TZC_RA_LR*> indexes(ctx->mm);
    TZC_ERR err = TZC_OK;
    forEachSpan(ctx, function, [&](const TZC_RA_SPAN&, TZC_RA_LR* lr) {
        if (!err && lr->regClass != TZC_RA_GENERAL) err = indexes.push(lr);
    });
    TZC_TRY(err);
    std::ranges::sort(indexes, [](const TZC_RA_LR* a, const TZC_RA_LR* b) {
        return a->start != b->start ? a->start > b->start : a->index > b->index;
    });

    AddressWalk walk = {ctx, function};
    for (; walk.point <= function->lastPoint(); ++walk.point) {
        if (walk.point) TZC_TRY(tzcRA_ColorAddressRegsOfInst(walk, function->at(walk.point)));
        expire(walk, walk.point);
        while (!indexes.empty() && indexes.back()->start == walk.point) {
            TZC_TRY(colorIndex(walk, indexes.pop()));
        }
        expire(walk, walk.point);  // an index that nobody reads ends where it starts
    }
    expire(walk, NUR_NONE);
    return TZC_OK;
}
