// Live ranges and colours as text, for the traces.
#include "tzc/nur/dump.h"
#include "codegen/regalloc/context.h"

using namespace tzc;
using namespace tzc::ra;

// The range includes last, which must be reachable from first through next. The title too is left
// out when either end is null.
void ra::traceInsts(const TZC_RA_CONTEXT* ctx, const char* title, const NUR_Inst* first,
                    const NUR_Inst* last) {
    if (!traces(ctx, TZC_RA_TRACE_COLORS) || !first || !last) return;
    say(ctx->dumper, "%s", title);
    for (const NUR_Inst* inst = first; inst != last->next; inst = inst->next) {
        (void)NUR_Inst_Dump(ctx->dumper, inst);
    }
}

const char* ra::nameOf(const TZC_RA_FUNCTION* function) {
    return nameOfFunction(function->function);
}

// Null for an ordinary register, which tells dumpPlace to print a class letter and number instead.
static const char* specialName(uint32_t reg) {
    switch (reg) {
        case NUR_HWREG_INSTANCE_ID:
            return "InstanceId";
        case NUR_HWREG_VERTEX_ID:
            return "VertexId";
        case NUR_HWREG_MS_DEPTH:
            return "subsampledepth";
        case NUR_HWREG_SAMPLE_POS:
            return "samplepos";
        case NUR_HWREG_SAMPLE_ID:
            return "sampleid";
        case NUR_HWREG_SAMPLE_MASK_IN:
            return "samplemaskin";
        default:
            return nullptr;
    }
}

static void dumpPlace(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t reg,
                      uint32_t shift) {
    if (const char* name = specialName(reg)) {
        say(ctx->dumper, "%s", name);
    } else {
        // The class picks the letter: 0 gives r, 1 gives a, 2 gives b. kClasses in tzcRA_DumpLR
        // has to keep the same order.
        say(ctx->dumper, "%c%d", "rab"[lr->regClass], reg);
        // With reg 4, three registers and a stride of 2, this gives r4-8: the end is where the
        // last step starts.
        if (lr->regCount > 1) say(ctx->dumper, "-%d", reg + (lr->regCount - 1) * lr->stride);
    }
    // The shift comes before the cut to four channels: xy, which is 3, shifted by 2 becomes 12 and
    // prints as zw.
    say(ctx->dumper, ".%s",
        NUR_Enable_GetName(tzcRA_GetLRChannelMask(ctx, lr) << shift & NUR_ENABLE_XYZW,
                           /*upperCase=*/0));
}

// A spilled range shows its offset, whatever its colour says. No newline follows, so the caller
// can go on with the line.
void tzcRA_DumpColor(const TZC_RA_CONTEXT* ctx, TZC_RA_COLOR color, const TZC_RA_LR* lr) {
    if (isSpilled(lr)) return say(ctx->dumper, "color:[spilled %d]", lr->spillOffset);
    if (!color.isValid()) return say(ctx->dumper, "color:[invalid]");
    say(ctx->dumper, "color:[");
    dumpPlace(ctx, lr, color.reg, color.shift);
    // A special register prints as a bare name, so a second place would add nothing.
    if (color.hasHigh() && !specialName(color.reg)) {
        say(ctx->dumper, "%s", lr->regCount > 1 ? "," : ", ");
        dumpPlace(ctx, lr, color.highReg, color.highShift);
    }
    say(ctx->dumper, "]");
}

// Index, registers and mask are the range's own. All else is read from its master, which for a
// master is the range itself.
void tzcRA_DumpLR(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, bool withColor) {
    constexpr const char* kClasses[] = {"G", "A0", "B0"};
    const TZC_RA_LR* master = tzcRA_GetLR(ctx, lr->master);
    say(ctx->dumper, "LR%d: \ttmp(%d", lr->index, lr->firstReg);
    if (lr == master && lr->regCount > 1) say(ctx->dumper, "-%d", lr->firstReg + lr->regCount - 1);
    say(ctx->dumper, ") \tmask[%d] \t", tzcRA_GetLRChannelMask(ctx, lr));
    say(ctx->dumper, "restricted:[%c] \t", master->flags & TZC_LR_RESTRICTED ? 'Y' : 'N');
    lr == master ? say(ctx->dumper, "master:[N] \t")
                 : say(ctx->dumper, "master:[%d] \t", lr->master);
    say(ctx->dumper, "type:[%s] \tweight:[%f] \t", kClasses[master->regClass], master->weight);
    say(ctx->dumper, "live interval:[%d, %d] \tdead intervals: ", master->start, master->end);
    // Runs from the last hole to the first. The test comes before the decrement, so an empty list
    // prints nothing.
    for (size_t i = master->holes.size(); i--;) {
        say(ctx->dumper, "[%d, %d] ", master->holes[i].start, master->holes[i].end);
    }
    if (withColor) {
        say(ctx->dumper, "\t");
        // The master goes in as the range too, so the channels here can differ from the mask
        // above.
        tzcRA_DumpColor(ctx, master->color, master);
    }
    say(ctx->dumper, "%s\n", isHighpVec2(ctx, master) ? "highpvec2\t" : "");
}

// A null function selects the ranges of all functions. Those whose master has no function are
// skipped either way.
void tzcRA_DumpLRsOfFunction(const TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function,
                             bool withColor) {
    for (const TZC_RA_LR& lr : ctx->ranges) {
        const TZC_RA_FUNCTION* owner = tzcRA_GetLR(ctx, lr.master)->function;
        if (owner && (!function || owner == function)) tzcRA_DumpLR(ctx, &lr, withColor);
    }
}

// Unlike tzcRA_DumpLRsOfFunction, this asks for no owner and keeps the order of the sorted list.
void tzcRA_DumpSortedLRs(const TZC_RA_CONTEXT* ctx, bool withColor) {
    for (const TZC_RA_LR* lr : ctx->sorted) tzcRA_DumpLR(ctx, lr, withColor);
}
