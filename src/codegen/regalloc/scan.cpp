// The linear scan over one function: ranges get their colours in the order of their starts, while
// the active list knows those that hold registers. One after the other, a range gets the first of
// these that there is:
//
//     the colour that the chip or a caller has given it already     keepColor()
//     the register of a range that is dead while this one lives     borrowColor()
//     a free place                                                  findColor()
//     the place of a lighter range, which goes to memory            tzcRA_ChooseSpill()
//     a place in memory
//
// A range has one colour in all functions. The places of those that a caller has coloured count as
// taken from the start. So no new range gets in their way, and only they can meet each other.
#include "codegen/regalloc/forms.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// Outputs do so all together or not at all, which is decided before the scan: setsOutputsAside.
bool canLiveInMemory(const TZC_RA_LR* lr) {
    return !(lr->flags & (TZC_LR_BOUND | TZC_LR_OUTPUT));
}

bool overlap(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* a, const TZC_RA_LR* b) {
    bool isFound = false;
    forEachPlace(ctx, a, [&](uint32_t regA, uint32_t channelsA) {
        forEachPlace(ctx, b, [&](uint32_t regB, uint32_t channelsB) {
            isFound |= regA == regB && channelsA & channelsB;
        });
    });
    return isFound;
}

void spillActive(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr) {
    if (traces(ctx, TZC_RA_TRACE_COLORS)) say(ctx->dumper, "choose LR%d to spill\n", lr->index);
    tzcRA_RemoveFromActiveList(ctx, lr);
    spill(ctx, lr);
}

// ---- ranges that come with a colour

// An active range that is alive in the same place at the same time. Two that only callers need may
// share one: where they meet in a caller, its own scan has kept them apart. Two that the chip has
// put there itself stay.
TZC_RA_LR* findRival(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    for (TZC_RA_LR* other : ctx->active) {
        const bool mayShare =
            (lr->isPassing && other->isPassing) || lr->flags & other->flags & TZC_LR_BOUND;
        if (!mayShare && overlap(ctx, lr, other) && tzcRA_DoMeet(other, lr)) return other;
    }
    return nullptr;
}

// Leaves the range where it is, unless another one that is alive has come to lie there. Then one of
// the two goes to registers that nobody has used, or to memory.
TZC_ERR keepColor(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr) {
    tzcRA_ReleaseColor(ctx, lr);  // which tzcRA_AssignColors() has kept free for it until now
    while (TZC_RA_LR* rival = findRival(ctx, lr)) {
        TZC_RA_LR* moved = lr->flags & TZC_LR_BOUND ? rival : lr;  // not what the chip has placed
        const TZC_RA_COLOR color = tzcRA_FindBrandNewColor(ctx, moved);
        if (color.isValid()) {
            if (moved == rival) tzcRA_RemoveFromActiveList(ctx, rival);
            tzcRA_AssignColor(ctx, moved, color);
            if (moved == rival) TZC_TRY(tzcRA_AddToActiveList(ctx, rival));
        } else if (!ctx->reserve) {
            return TZC_ERR_REGISTERS_SHORT;
        } else if (canLiveInMemory(lr)) {
            spill(ctx, lr);
            return TZC_OK;
        } else if (canLiveInMemory(rival)) {
            spillActive(ctx, rival);
        } else {
            return TZC_ERR_NO_REGISTER;
        }
    }
    return tzcRA_AddToActiveList(ctx, lr);
}

// ---- new colours

// Whether something else in the register is needed while the range's load or store is under way.
bool isInBubble(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t reg) {
    if (!tzcRA_IsRegUsed(ctx, TZC_RA_GENERAL, reg, NUR_ENABLE_XYZW)) return false;
    const TZC_RA_FUNCTION* function = lr->function;
    bool isFound = false;
    for (uint32_t point = lr->memoryPoint + 1;
         point <= function->lastPoint() && point - lr->memoryPoint < ctx->options.bubble; ++point) {
        NUR_Inst* inst = function->at(point).inst;
        const auto look = [&](const NUR_Operand* operand) {
            const TZC_RA_LR* other = tzcRA_GetLRByUse(ctx, inst, operand);
            isFound |= other && other->regClass == TZC_RA_GENERAL && other->color.reg == reg &&
                       other->end > lr->start;
        };
        look(inst->dest);
        forEachRegisterSource(inst, look);
    }
    return isFound;
}

TZC_RA_COLOR findColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    const TZC_RA_COLOR first = tzcRA_FindNewColor(ctx, lr, ctx->usage[TZC_RA_GENERAL].firstReg);
    TZC_RA_COLOR color = first;
    while (color.isValid() && isMemoryData(ctx, lr) && isInBubble(ctx, lr, color.reg)) {
        color = tzcRA_FindNewColor(ctx, lr, color.reg + 1);
    }
    return color.isValid() ? color : first;  // to wait is better than to spill
}

// In a register that other ranges have, but do not use while this one lives.
TZC_RA_COLOR borrowColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    if (lr->regCount != 1 || lr->flags & TZC_LR_NEVER_BORROWS || ctx->shader->dual16Mode) return {};
    return tzcRA_FindUsedColor(ctx, lr);
}

// ---- spilling

bool isFree(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, TZC_RA_COLOR color) {
    if ((color.shift && lr->flags & TZC_LR_RESTRICTED) ||
        (color.reg % 2 && lr->flags & TZC_LR_PAIR_LOW)) {
        return false;
    }
    const uint32_t channels = tzcRA_GetLRChannelMask(ctx, lr) << color.shift;
    for (uint32_t reg = color.reg; reg < color.reg + lr->regCount; ++reg) {
        if (!tzcRA_AreChannelsFree(ctx, reg, channels, TZC_RA_GENERAL)) return false;
    }
    return true;
}

// An active range that can go to memory, weighs less and leaves room for this one. Short and busy
// ranges are light: tzcRA_ComputeLRWeights() has that rule of thumb. Of several, the one that would
// have ended first.
TZC_RA_LR* findLighterRange(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    for (uint32_t i = ctx->active.size(); i--;) {
        TZC_RA_LR* other = ctx->active[i];
        if (other->weight >= lr->weight || !canLiveInMemory(other) ||
            other->regCount < lr->regCount ||
            tzcRA_GetLRChannelMask(ctx, lr) & ~tzcRA_GetLRChannelMask(ctx, other)) {
            continue;
        }
        tzcRA_ReleaseColor(ctx, other);
        const bool leavesRoom = isFree(ctx, lr, other->color);
        tzcRA_HoldColor(ctx, other);
        if (leavesRoom) return other;
    }
    return nullptr;
}

// Finds a place for a range that cannot go to memory itself, and spills all ranges in it that can.
TZC_RA_COLOR clearPlace(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr) {
    const auto forEachMovable = [&](auto visit) {
        for (uint32_t i = ctx->active.size(); i--;) {
            if (canLiveInMemory(ctx->active[i])) visit(ctx->active[i]);
        }
    };
    forEachMovable([&](const TZC_RA_LR* other) { tzcRA_ReleaseColor(ctx, other); });
    TZC_RA_COLOR color;
    const uint32_t budget = tzcRA_GetRegBudget(ctx);
    for (uint32_t reg = ctx->usage[TZC_RA_GENERAL].firstReg;
         reg + lr->regCount <= budget && !color.isValid(); ++reg) {
        if (isFree(ctx, lr, {reg})) color = {reg};
    }
    forEachMovable([&](const TZC_RA_LR* other) { tzcRA_HoldColor(ctx, other); });
    if (!color.isValid()) return color;
    lr->color = color;
    forEachMovable([&](TZC_RA_LR* other) {
        if (overlap(ctx, lr, other)) spillActive(ctx, other);
    });
    return color;
}

}  // namespace

TZC_ERR tzcRA_ChooseSpill(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr, TZC_RA_COLOR* outColor) {
    *outColor = {};
    if (TZC_RA_LR* lighter = findLighterRange(ctx, lr)) {
        *outColor = lighter->color;
        spillActive(ctx, lighter);
        return TZC_OK;
    }
    if (canLiveInMemory(lr)) {
        if (traces(ctx, TZC_RA_TRACE_COLORS)) say(ctx->dumper, "choose LR%d to spill\n", lr->index);
        return TZC_OK;
    }
    *outColor = clearPlace(ctx, lr);
    if (outColor->isValid()) return TZC_OK;
    if (traces(ctx, TZC_RA_TRACE_COLORS)) say(ctx->dumper, "could not find spill candidates!!!\n");
    return TZC_ERR_NO_REGISTER;
}

void tzcRA_AssignColor(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr, TZC_RA_COLOR color) {
    lr->color = color;
    if (!color.isValid()) {
        lr->flags |= TZC_LR_SPILLED;
        lr->spillOffset = ctx->nextSpillOffset;
        ctx->nextSpillOffset += kSpilledRegSize * lr->regCount;
    }
    if (!traces(ctx, TZC_RA_TRACE_COLORS)) return;
    if (!color.isValid())
        return say(ctx->dumper, "spill LR%d to offset %d \n", lr->index, lr->spillOffset);
    say(ctx->dumper, "assign ");
    tzcRA_DumpColor(ctx, color, lr);
    say(ctx->dumper, " to LR%d\n", lr->index);
}

// ---- the active list

TZC_ERR tzcRA_AddToActiveList(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr) {
    if (isSpilled(lr)) return TZC_OK;
    uint32_t place = ctx->active.size();
    while (place && ctx->active[place - 1]->end <= lr->end) --place;
    TZC_TRY(ctx->active.insert(place, lr));
    if (traces(ctx, TZC_RA_TRACE_COLORS))
        say(ctx->dumper, "add LR%d to the active list\n", lr->index);
    tzcRA_HoldColor(ctx, lr);
    uint32_t& highest = ctx->usage[TZC_RA_GENERAL].highestReg;
    forEachPlace(ctx, lr, [&](uint32_t reg, uint32_t) {
        if (reg < NUR_HWREG_FIRST_SPECIAL) highest = std::max(highest, reg);
    });
    return TZC_OK;
}

void tzcRA_RemoveFromActiveList(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr) {
    uint32_t place = ctx->active.size() - 1;
    while (ctx->active[place] != lr) --place;
    ctx->active.erase(place);
    if (traces(ctx, TZC_RA_TRACE_COLORS)) {
        say(ctx->dumper, "remove LR%d from the active list ", lr->index);
        tzcRA_DumpColor(ctx, lr->color, lr);
        say(ctx->dumper, "\n");
    }
    tzcRA_ReleaseColor(ctx, lr);
}

// A debugger finds a value where it was left, also after its last use.
void tzcRA_ExpireActive(TZC_RA_CONTEXT* ctx, uint32_t point) {
    while (!ctx->isDebugging && !ctx->active.empty() && ctx->active.back()->end <= point) {
        tzcRA_RemoveFromActiveList(ctx, ctx->active.back());
    }
}

// ---- the scan

// The range lives in memory if it gets none. While somebody debugs, all do that can.
static TZC_ERR chooseColor(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr, TZC_RA_COLOR* outColor) {
    if (ctx->isDebugging && canLiveInMemory(lr)) return TZC_OK;
    *outColor = borrowColor(ctx, lr);
    if (!outColor->isValid()) *outColor = findColor(ctx, lr);
    if (outColor->isValid()) return TZC_OK;
    if (traces(ctx, TZC_RA_TRACE_COLORS))
        say(ctx->dumper, "could not find color for LR%d\n", lr->index);
    // Only an attempt that keeps registers in reserve for the spill code may spill.
    return ctx->reserve ? tzcRA_ChooseSpill(ctx, lr, outColor) : TZC_ERR_REGISTERS_SHORT;
}

TZC_ERR tzcRA_AssignColorToLR(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr) {
    if (isSpilled(lr)) return TZC_OK;
    if (lr->color.isValid()) return keepColor(ctx, lr);
    TZC_RA_COLOR color;
    TZC_TRY(chooseColor(ctx, lr, &color));
    tzcRA_AssignColor(ctx, lr, color);
    return tzcRA_AddToActiveList(ctx, lr);
}

TZC_ERR tzcRA_AssignColors(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function) {
    const bool isTraced = traces(ctx, TZC_RA_TRACE_COLORS);
    if (isTraced) say(ctx->dumper, "\nAssign colors:\t\t\t[%s]\n", nameOf(function));
    for (const TZC_RA_LR* lr : ctx->sorted) {
        if (!lr->color.isValid()) continue;
        tzcRA_HoldColor(ctx, lr);
        if (!isTraced) continue;
        say(ctx->dumper, "mark ");
        tzcRA_DumpColor(ctx, lr->color, lr);
        say(ctx->dumper, " to be used because of LR%d\n", lr->index);
    }
    for (TZC_RA_LR* lr : ctx->sorted) {
        tzcRA_ExpireActive(ctx, lr->start);
        TZC_TRY(tzcRA_AssignColorToLR(ctx, lr));
    }
    while (!ctx->active.empty()) tzcRA_RemoveFromActiveList(ctx, ctx->active.back());
    if (isTraced) {
        say(ctx->dumper, "\n============== liverange coloring [%s] ==============\n",
            nameOf(function));
        tzcRA_DumpLRsOfFunction(ctx, function, /*withColor=*/true);
    }
    return TZC_OK;
}
