// Which channels of which registers are taken, and where a range finds room among them.
#include <bit>
#include <cassert>

#include "codegen/regalloc/context.h"
#include "config/hw_limits.h"
#include "tzc/nur/query.h"

using namespace tzc;
using namespace tzc::ra;

// ---- how many there are

uint32_t tzcRA_GetSampleRegCount(const TZC_RA_CONTEXT* ctx) {
    const NUR_Shader* shader = ctx->shader;
    const bool hasValuesBehind = shader->kind == NUR_SHADER_FRAGMENT &&
                                 shader->flags & NUR_SHADERFLAG_SAMPLE_VALUES &&
                                 shader->specialInputReg == NUR_HWREG_MS_DEPTH;
    if (!hasValuesBehind && !ctx->hasSubsampleDepth) return 0;
    return shader->dual16Mode ? 2 : 1;
}

uint32_t tzcRA_GetRegBudget(TZC_RA_CONTEXT* ctx) {
    if (ctx->budget != NUR_NONE) return ctx->budget;
    uint32_t count = ctx->usage[TZC_RA_GENERAL].regCount;
    if (NUR_Shader_IsRegCountLimitedByWorkGroup(ctx->shader)) {
        count = std::min(count, NUR_Shader_GetMaxRegCountForWorkGroup(ctx->shader, ctx->hw));
    }
    // Spill code needs one more register, for the address of the memory.
    const uint32_t heldBack = tzcRA_GetSampleRegCount(ctx) + (ctx->reserve ? ctx->reserve + 1 : 0);
    ctx->budget = count > heldBack ? count - heldBack : 0;
    return ctx->budget;
}

// ---- who holds them

static void count(TZC_RA_HW_USAGE& usage, uint32_t reg, uint32_t channels, int32_t change) {
    if (reg >= NUR_HWREG_FIRST_SPECIAL) return;
    uint32_t used = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        uint32_t& holders = usage.holders[reg][channel];
        assert((change > 0 || holders || !nurEnableHas(channels, channel)) && "given back twice");
        if (nurEnableHas(channels, channel)) holders += change;
        used |= (holders != 0) << channel;
    }
    usage.usedChannels[reg] = static_cast<uint8_t>(used);
}

void tzcRA_MarkRegUsed(TZC_RA_CONTEXT* ctx, uint32_t regClass, uint32_t reg, uint32_t channels) {
    count(ctx->usage[regClass], reg, channels, 1);
}

void tzcRA_MarkRegFree(TZC_RA_CONTEXT* ctx, uint32_t regClass, uint32_t reg, uint32_t channels) {
    count(ctx->usage[regClass], reg, channels, -1);
}

static void countPlaces(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, int32_t change) {
    const bool isMemory = isMemoryData(ctx, lr);
    forEachPlace(ctx, lr, [&](uint32_t reg, uint32_t channels) {
        count(ctx->usage[TZC_RA_GENERAL], reg, channels, change);
        if (isMemory && reg < NUR_HWREG_FIRST_SPECIAL) ctx->memoryHolders[reg] += change;
    });
}

void tzcRA_HoldColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    countPlaces(ctx, lr, 1);
}

void tzcRA_ReleaseColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    countPlaces(ctx, lr, -1);
}

// ---- finding room
//
// The scan (scan.cpp) first tries to borrow for a new range: tzcRA_FindUsedColor() looks for a
// register whose ranges are all dead while the new one lives. These keep it, so a channel can have
// several holders. Else tzcRA_FindNewColor() gives the first free place. A range may also come with
// a colour, and find another one alive there. Then one of the two moves to where
// tzcRA_FindBrandNewColor() says.

namespace {

// The channels that a range wants free: its own, and those between them. Of xz, that is xyz.
uint32_t shapeOf(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    const uint32_t mask = tzcRA_GetLRChannelMask(ctx, lr);
    const uint32_t shape = (1u << std::bit_width(mask)) - (mask & -mask);
    return isHighpVec2(ctx, lr) ? shape | shape << 2 : shape;
}

// The least shift at which the shape avoids the taken channels; NUR_NONE when there is none.
uint32_t fit(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t shape, uint32_t taken) {
    if (!(shape & taken)) return 0;
    if (lr->flags & TZC_LR_RESTRICTED || isHighpVec2(ctx, lr)) return NUR_NONE;
    for (uint32_t shift = 1; shape << shift <= NUR_ENABLE_XYZW; ++shift) {
        if (!(shape << shift & taken)) return shift;
    }
    return NUR_NONE;
}

// The first registers in a row that all have room for the range at one shift.
TZC_RA_COLOR findRow(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t startReg) {
    const uint8_t* used = ctx->usage[TZC_RA_GENERAL].usedChannels;
    const uint32_t budget = tzcRA_GetRegBudget(ctx);
    const uint32_t shape = shapeOf(ctx, lr);
    for (uint32_t reg = startReg; reg + lr->regCount <= budget; ++reg) {
        if (used[reg] == NUR_ENABLE_XYZW || (lr->flags & TZC_LR_PAIR_LOW && reg % 2)) continue;
        uint32_t taken = 0;
        for (uint32_t i = reg; i < reg + lr->regCount && taken != NUR_ENABLE_XYZW; ++i) {
            // On most chips a register is busy as a whole while memory is read into it or written
            // from it.
            taken |= ctx->memoryHolders[i] ? uint32_t{NUR_ENABLE_XYZW} : used[i];
        }
        const uint32_t shift = fit(ctx, lr, shape, taken);
        if (shift != NUR_NONE) return {reg, shift};
    }
    return {};
}

// The place of what a MOV copies, so that the MOV has nothing to do. That is worth a wait for
// memory, so here only the channels must be free.
TZC_RA_COLOR preferredColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t startReg) {
    if (lr->copyOf == NUR_NONE || lr->regCount != 1) return {};
    const TZC_RA_LR* source = tzcRA_GetMasterLR(ctx, lr->copyOf);
    const uint32_t mask = tzcRA_GetLRChannelMask(ctx, source);
    if (source->regCount != 1 || tzcRA_GetLRChannelMask(ctx, lr) & ~mask) return {};
    const auto suits = [&](uint32_t reg, uint32_t shift) {
        return reg >= startReg && reg < tzcRA_GetRegBudget(ctx) &&
               (!shift || !(lr->flags & TZC_LR_RESTRICTED)) &&
               tzcRA_AreChannelsFree(ctx, reg, mask << shift, TZC_RA_GENERAL);
    };
    const TZC_RA_COLOR color = source->color;
    if (!suits(color.reg, color.shift)) return {};
    if (!needsHigh(ctx, lr)) return {color.reg, color.shift};
    return suits(color.highReg, color.highShift) ? color : TZC_RA_COLOR{};
}

// The second thread's registers are a row of their own, so that an index counts as in the first.
TZC_RA_COLOR freeColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t startReg) {
    const TZC_RA_COLOR low = findRow(ctx, lr, startReg);
    if (!low.isValid() || !needsHigh(ctx, lr)) return low;
    if (isHighpVec2(ctx, lr)) return {low.reg, low.shift, low.reg, NUR_CHANNEL_Z};
    const TZC_RA_COLOR high = findRow(ctx, lr, low.reg + lr->regCount);
    return high.isValid() ? TZC_RA_COLOR{low.reg, low.shift, high.reg, high.shift} : high;
}

// The scan will not come back to what lies in front of the point, so holes there are of no use any
// more. They stand at the end of the list.
void forgetHolesBefore(TZC_RA_LR* lr, uint32_t point) {
    std::span<const TZC_RA_INTERVAL>& holes = lr->holes;
    while (!holes.empty() && holes.back().end < point) holes = holes.first(holes.size() - 1);
}

// Whether an active range is dead all the time that a new one lives, and can leave it its register.
bool lends(TZC_RA_LR* lender, const TZC_RA_LR* lr) {
    if (lender->holes.empty()) return false;
    forgetHolesBefore(lender, lr->start);
    return !lender->holes.empty() && !tzcRA_DoMeet(lender, lr);
}

// The channels of the register that somebody needs while the range lives: those that have a holder
// who does not lend them.
uint32_t takenDuring(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t reg) {
    uint32_t lent[NUR_CHANNEL_COUNT] = {};
    for (TZC_RA_LR* lender : ctx->active) {
        if (!lends(lender, lr)) continue;
        forEachPlace(ctx, lender, [&](uint32_t place, uint32_t channels) {
            for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
                lent[channel] += place == reg && nurEnableHas(channels, channel);
            }
        });
    }
    const uint32_t* holders = ctx->usage[TZC_RA_GENERAL].holders[reg];
    uint32_t taken = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        taken |= (holders[channel] != lent[channel]) << channel;
    }
    return taken;
}

}  // namespace

TZC_RA_COLOR tzcRA_FindNewColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t startReg) {
    TZC_RA_COLOR color = preferredColor(ctx, lr, startReg);
    if (!color.isValid()) color = freeColor(ctx, lr, startReg);
    if (traces(ctx, TZC_RA_TRACE_COLORS)) {
        say(ctx->dumper, "find new ");
        tzcRA_DumpColor(ctx, color, lr);
        say(ctx->dumper, " for LR%d\n", lr->index);
    }
    return color;
}

// Whether both are alive in one gap. Where they only touch, one is read for the last time by what
// writes the other.
bool tzcRA_DoMeet(const TZC_RA_LR* a, const TZC_RA_LR* b) {
    uint32_t holesA = a->holes.size(), holesB = b->holes.size();  // to come, the next one last
    uint32_t startA = a->start, startB = b->start;
    for (;;) {
        const uint32_t endA = holesA ? a->holes[holesA - 1].start : a->end;
        const uint32_t endB = holesB ? b->holes[holesB - 1].start : b->end;
        if (startA < endB && startB < endA) return true;
        if (endA <= endB) {
            if (!holesA) return false;
            startA = a->holes[--holesA].end;
        } else {
            if (!holesB) return false;
            startB = b->holes[--holesB].end;
        }
    }
}

// For a range of one register: one whose ranges are all dead while this one lives. Dual-16 code
// does not ask for it, so no second thread needs a place.
TZC_RA_COLOR tzcRA_FindUsedColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    const uint32_t firstReg = ctx->usage[TZC_RA_GENERAL].firstReg;
    for (uint32_t i = ctx->active.size(); i--;) {
        TZC_RA_LR* lender = ctx->active[i];
        if (!lends(lender, lr)) continue;
        const uint32_t reg = lender->color.reg;
        if (reg < firstReg || reg >= NUR_HWREG_FIRST_SPECIAL || ctx->memoryHolders[reg]) continue;
        const uint32_t shift = fit(ctx, lr, shapeOf(ctx, lr), takenDuring(ctx, lr, reg));
        if (shift == NUR_NONE) continue;
        const TZC_RA_COLOR color = {reg, shift};
        if (traces(ctx, TZC_RA_TRACE_COLORS)) {
            say(ctx->dumper, "find used ");
            tzcRA_DumpColor(ctx, color, lr);
            say(ctx->dumper, "for LR%d\n", lr->index);
        }
        return color;
    }
    return {};
}

// Registers that no function has used so far.
TZC_RA_COLOR tzcRA_FindBrandNewColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    const TZC_RA_COLOR color = freeColor(ctx, lr, ctx->usage[TZC_RA_GENERAL].highestReg + 1);
    if (color.isValid() && traces(ctx, TZC_RA_TRACE_COLORS)) {
        say(ctx->dumper, "find brand new [r%d]\n", color.reg);
    }
    return color;
}
