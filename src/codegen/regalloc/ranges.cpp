// The ranges of one function, made ready for an attempt at colouring them.
#include "codegen/regalloc/forms.h"

using namespace tzc;
using namespace tzc::ra;

void tzcRA_ResetLRForFunction(TZC_RA_LR* lr) {
    lr->function = nullptr;
    lr->start = lr->end = 0;
    lr->holes = {};
    lr->weight = 5;  // as dumps show it before tzcRA_ComputeLRWeights()
    lr->isPassing = false;
}

// Prepares another attempt at colouring. An attempt with spilling ends dual-16 mode, since spill
// code serves a single thread.
void tzcRA_ResetForRestart(TZC_RA_CONTEXT* ctx, bool isSpilling, uint32_t reserve) {
    for (TZC_RA_LR& lr : ctx->ranges) {
        lr.flags &= ~TZC_LR_OF_ATTEMPT;
        lr.color = {};
        lr.regClass = TZC_RA_GENERAL;
        lr.stride = 1;
    }
    ctx->isSpilling = isSpilling;
    ctx->reserve = reserve;
    ctx->nextSpillOffset =
        (ctx->shader->spillSize + kSpilledRegSize - 1) / kSpilledRegSize * kSpilledRegSize;
    ctx->budget = NUR_NONE;
    ctx->haveBubblesGrown = false;
    if (isSpilling) ctx->shader->dual16Mode = 0;
    for (TZC_RA_HW_USAGE& usage : ctx->usage) usage = {.regCount = usage.regCount};
    std::ranges::fill(ctx->memoryHolders, 0);
    ctx->active.clear();
}

// A store is still under way when the next instructions run, and whoever writes its register waits
// for it. So the register stays taken for a while, or until somebody reads a loaded value, for
// which the thread has to wait anyway. That of a loaded value is kept as long. With `bubble` 5:
//
//     10    STORE reads r1, for the last time
//     13    an instruction reads a loaded value     here r1 is free again
//     15    that is 10 + 5                          with wide bubbles it is free only here
//
// So a bubble ends at the earlier of the two places, and a wide one at the later.
static void addBubble(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function, TZC_RA_LR* lr) {
    if (lr->end > function->lastPoint()) return;
    const uint64_t load = function->at(lr->end).nextLoadUse;
    const uint64_t bubble = uint64_t{lr->end} + ctx->options.bubble;
    const bool isWide = ctx->options.opts & TZC_RA_OPT_WIDE_BUBBLES;
    // Should registers run out, the next attempt does without wide ones.
    ctx->haveBubblesGrown |= isWide && load != bubble;
    const uint64_t limit = isWide ? std::max(load, bubble) : std::min(load, bubble);
    lr->end = static_cast<uint32_t>(std::min<uint64_t>(limit, function->lastPoint()));
}

// An index that is no address lives in a general register, and comes to an address register anew
// for each access.
static TZC_RA_CLASS classOf(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    if (lr->flags & TZC_LR_NO_ADDRESS) return TZC_RA_GENERAL;
    // The array that it indexes may be spilled, and memory takes its index from a general register.
    if (ctx->isSpilling && lr->flags & TZC_LR_INDEXES_REGISTERS) return TZC_RA_GENERAL;
    if (!ctx->has(TZC_HW_B0_REGISTER) || !(lr->flags & TZC_LR_INDEXES_UNIFORMS)) return TZC_RA_A0;
    const bool fitsB0 = lr->channelMask == NUR_ENABLE_X && !(lr->flags & TZC_LR_INDEXES_OTHERS);
    return fitsB0 ? TZC_RA_B0 : TZC_RA_GENERAL;
}

void tzcRA_BuildLRTable(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function) {
    if (traces(ctx, TZC_RA_TRACE_TABLE))
        say(ctx->dumper, "\nBuild liverange table:\t[%s]\n", nameOf(function));
    forEachSpan(ctx, function, [&](const TZC_RA_SPAN& span, TZC_RA_LR* lr) {
        tzcRA_ResetLRForFunction(lr);
        lr->function = function;
        lr->start = span.interval.start;
        lr->end = span.interval.end;
        lr->holes = {ctx->holes.data() + span.firstHole, span.holeCount};
        lr->isPassing = span.isPassing;
        lr->regClass = classOf(ctx, lr);
        if (isMemoryData(ctx, lr)) addBubble(ctx, function, lr);
    });
    if (!traces(ctx, TZC_RA_TRACE_TABLE)) return;
    say(ctx->dumper, "\n============== liverange table [%s] ==============\n", nameOf(function));
    tzcRA_DumpLRsOfFunction(ctx, function, /*withColor=*/true);
}

TZC_ERR tzcRA_SortLRs(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function) {
    if (traces(ctx, TZC_RA_TRACE_SORT))
        say(ctx->dumper, "\nSort liveranges:\t\t[%s]\n", nameOf(function));
    const auto forEachGeneral = [&](auto visit) {
        forEachSpan(ctx, function, [&](const TZC_RA_SPAN&, TZC_RA_LR* lr) {
            if (lr->regClass == TZC_RA_GENERAL && !(lr->flags & TZC_LR_FOLDED)) visit(lr);
        });
    };
    // By counting. The spans come with the highest index first, and so do ranges of one start.
    Vector<uint32_t> places(ctx->mm);
    TZC_TRY(places.resize(function->lastPoint() + 2));
    forEachGeneral([&](const TZC_RA_LR* lr) { ++places[lr->start]; });
    uint32_t count = 0;
    for (uint32_t& place : places) count += std::exchange(place, count);
    TZC_TRY(ctx->sorted.resize(count));
    forEachGeneral([&](TZC_RA_LR* lr) { ctx->sorted[places[lr->start]++] = lr; });

    if (traces(ctx, TZC_RA_TRACE_SORT)) {
        say(ctx->dumper, "\n============== sorted liverange list [%s] ==============\n",
            nameOf(function));
        tzcRA_DumpSortedLRs(ctx, /*withColor=*/false);
    }
    return TZC_OK;
}

// When registers run out, a range may take the place of a lighter one, which goes to memory. The
// weight is the length, divided by the number of definitions and uses:
//
//     40 points, written once and read once        20    keeps its register
//     12 points, written once and read 5 times      2    goes to memory
//
// That is a rule of thumb: how many loads and stores it takes is not weighed.
void tzcRA_ComputeLRWeights(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function) {
    forEachSpan(ctx, function, [](const TZC_RA_SPAN&, TZC_RA_LR* lr) {
        lr->weight = static_cast<float>(lr->end - lr->start) / static_cast<float>(lr->linkCount);
    });
    if (!traces(ctx, TZC_RA_TRACE_COLORS)) return;
    say(ctx->dumper, "\n============== weighted liverange list [%s] ==============\n",
        nameOf(function));
    tzcRA_DumpLRsOfFunction(ctx, function, /*withColor=*/false);
}
