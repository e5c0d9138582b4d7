// Moves one result into free channels of another register, or has its readers take it from there.
// One rule makes that safe: whoever reads a moved channel must get it from the movers alone, and
// nothing else may ever write its new place. Then it does not matter where in the shader the
// readers stand, and an instruction that could move in its block still can.
//
// foldAlignedChannels() comes first. What both compute alike is *aligned*. Who reads nothing else
// reads A's:
//
//     A:  MUL t.x,  a.x,  b.x          MUL t.x,  a.x,  b.x
//     B:  MUL u.xy, a.xy, b.xy         MUL u.y,  a.y,  b.y
//         ADD v.x,  u.x,  c.x          ADD v.x,  t.x,  c.x
//         ADD w.x,  u.y,  c.x          ADD w.x,  u.y,  c.x
//
// TZC_VEC_RelocateDest() then puts B's result beside A's, but for what is aligned, which is there:
//
//     A:  MUL t.x,  a.x,  b.x          MUL t.x,  a.x,  b.x
//     B:  MUL u.xy, a.xy, b.xy         MUL t.y,  a.y,  b.y
//         ADD v.xy, u.xy, c.xy         ADD v.xy, t.xy, c.xy
#include "opt/vectorize/moving.h"
#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

bool canReadersFollow(const TZC_VEC& vec, NUR_Inst* inst) {
    return vec.chains.allUses(inst, [&](Use use) {
        return canReadElsewhere(use) && vec.chains.onlyDefOf(use.inst, use.operand) == inst;
    });
}

// The channels of a register that somebody writes, seen from one of its writers.
struct Written {
    uint32_t byAnybody = 0;
    uint32_t byOthers = 0;
};

Written writtenBeside(const TZC_VEC& vec, const NUR_Inst* inst) {
    Written written;
    uint32_t count = 0;
    for (const TZC_DU_DEF* def : defsOfReg(vec.chains.du, regOf(inst->dest))) {
        if (++count > kMostDefs) return {NUR_ENABLE_XYZW, NUR_ENABLE_XYZW};
        written.byAnybody |= 1u << def->channel;
        if (def->inst != inst) written.byOthers |= 1u << def->channel;
    }
    return written;
}

// Whether A alone writes the channels of its register that B's readers would read. Then these find
// A's result there, wherever in the shader they stand.
bool isOnlyWriterOfAligned(const Written& written, const Alignment& alignment) {
    return !(alignment.toA.placesOf(alignment.channels) & written.byOthers);
}

// The readers in vec.uses, which read some of the channels `old`, find these in their places in A's
// register. B writes those that its destination enables by now, A the others.
TZC_ERR redirectReaders(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, uint32_t old,
                        const ChannelMap& places) {
    TZC_DU_INFO* du = vec.chains.du;
    const uint32_t ofB = regOf(b->dest) == regOf(a->dest) ? b->dest->swizzle : 0;
    for (const auto [inst, source] : vec.uses) {
        forgetUsage(du, inst, source);
        nameSamePlace(source, a->dest);
        source->swizzle = places.follow(source->swizzle, old);
        for (const uint32_t channel : Channels(channelsRead(inst, source))) {
            TZC_TRY(addRead(du, nurEnableHas(ofB, channel) ? b : a, inst, source, regOf(source),
                            1u << channel));
        }
    }
    vec.noteChange();
    return TZC_OK;
}

}  // namespace

TZC_ERR foldAlignedChannels(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, Alignment& alignment) {
    const uint32_t old = b->dest->swizzle;
    const uint32_t rest = old & ~alignment.channels;
    if (NUR_Symbol_SpansMultipleRegs(b->dest->symbol) ||
        !isOnlyWriterOfAligned(writtenBeside(vec, a), alignment) || !canReadersFollow(vec, b)) {
        return TZC_OK;
    }
    // A reader names one register. If A's and B's differ, it cannot get some channels from the one
    // and some from the other.
    const bool isOneRegister = regOf(a->dest) == regOf(b->dest);
    TZC_TRY(vec.chains.collectUses(b, vec.uses));
    const auto readsRest = [rest](Use use) { return channelsRead(use.inst, use.operand) & rest; };
    if (!isOneRegister && std::ranges::any_of(vec.uses, readsRest)) return TZC_OK;

    tzcDU_DeleteDef(vec.chains.du, b, regOf(b->dest), 1, alignment.channels, kBothHalves, nullptr);
    b->dest->swizzle = rest;
    // In one register a reader may also read some of the rest, which toA leads to itself. When t.y
    // is what A has in t.x, a reader of t.yz comes to read t.xz.
    const uint32_t read = isOneRegister ? old : alignment.channels;
    TZC_TRY(redirectReaders(vec, a, b, read, alignment.toA));
    alignment = {};
    if (!rest) return TZC_OK;  // B goes, with all that it reads
    for (NUR_Operand* source : sourcesOf(b)) vec.chains.dropUnreadChannels(b, source);
    return TZC_OK;
}

TZC_ERR TZC_VEC_RelocateDest(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, const Alignment& alignment) {
    const uint32_t old = b->dest->swizzle;
    const uint32_t moved = old & ~alignment.channels;
    if (!moved || channelCount(moved) + channelCount(a->dest->swizzle) > NUR_CHANNEL_COUNT ||
        !hasPlainType(a->dest))
        return TZC_OK;
    const Written written = writtenBeside(vec, a);
    const uint32_t free = freeChannels(vec, regOf(a->dest), written.byAnybody);
    if (channelCount(free) < channelCount(moved) || !isOnlyWriterOfAligned(written, alignment))
        return TZC_OK;
    ChannelMap places = alignment.toA;
    places.leadToFirst(moved, free);
    if (!canWriteElsewhere(b, moved, places) || !canReadersFollow(vec, b)) return TZC_OK;

    TZC_TRY(vec.chains.collectUses(b, vec.uses));
    forgetDefs(vec.chains.du, b);
    TZC_TRY(moveResult(vec, b, a->dest, moved, places));
    TZC_TRY(redirectReaders(vec, a, b, old, places));
    widenRegister(vec, a->dest->symbol, regOf(a->dest), written.byAnybody | b->dest->swizzle);
    return TZC_OK;
}

}  // namespace tzc
