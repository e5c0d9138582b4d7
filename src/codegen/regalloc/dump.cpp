// Live ranges and colours as text, for the traces.
#include <cstdarg>
#include <cstdio>

#include "codegen/regalloc/context.h"
#include "support/dumper.h"
#include "tzc/nur/dump.h"

using namespace tzc;
using namespace tzc::ra;

void ra::say(const TZC_RA_CONTEXT* ctx, const char* format, ...) {
    char text[256];
    va_list args;
    va_start(args, format);
    std::vsnprintf(text, sizeof text, format, args);
    va_end(args);
    const size_t length = std::strlen(text);
    const bool endsLine = length && text[length - 1] == '\n';
    if (endsLine) text[length - 1] = '\0';
    tzcDumper_PrintStrSafe(ctx->dumper, "%s", text);
    if (endsLine) tzcDumper_DumpBuffer(ctx->dumper);
}

void ra::traceInsts(const TZC_RA_CONTEXT* ctx, const char* title, const NUR_Inst* first,
                    const NUR_Inst* last) {
    if (!traces(ctx, TZC_RA_TRACE_COLORS) || !first || !last) return;
    say(ctx, "%s", title);
    for (const NUR_Inst* inst = first; inst != last->next; inst = inst->next) {
        (void)NUR_Inst_Dump(ctx->dumper, inst);
    }
}

const char* ra::nameOf(const TZC_RA_FUNCTION* function) {
    const NUR_Shader* shader = function->function->shader;
    return textAt(shader, symbolAt(shader, function->function->symbolId)->nameId);
}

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
        say(ctx, "%s", name);
    } else {
        say(ctx, "%c%d", "rab"[lr->regClass], reg);
        if (lr->regCount > 1) say(ctx, "-%d", reg + (lr->regCount - 1) * lr->stride);
    }
    say(ctx, ".%s",
        NUR_Enable_GetName(tzcRA_GetLRChannelMask(ctx, lr) << shift & NUR_ENABLE_XYZW, 0));
}

void tzcRA_DumpColor(const TZC_RA_CONTEXT* ctx, TZC_RA_COLOR color, const TZC_RA_LR* lr) {
    if (isSpilled(lr)) return say(ctx, "color:[spilled %d]", lr->spillOffset);
    if (!color.isValid()) return say(ctx, "color:[invalid]");
    say(ctx, "color:[");
    dumpPlace(ctx, lr, color.reg, color.shift);
    if (color.hasHigh() && !specialName(color.reg)) {
        say(ctx, "%s", lr->regCount > 1 ? "," : ", ");
        dumpPlace(ctx, lr, color.highReg, color.highShift);
    }
    say(ctx, "]");
}

void tzcRA_DumpLR(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, bool withColor) {
    constexpr const char* kClasses[] = {"G", "A0", "B0"};
    const TZC_RA_LR* master = tzcRA_GetLR(ctx, lr->master);
    say(ctx, "LR%d: \ttmp(%d", lr->index, lr->firstReg);
    if (lr == master && lr->regCount > 1) say(ctx, "-%d", lr->firstReg + lr->regCount - 1);
    say(ctx, ") \tmask[%d] \t", tzcRA_GetLRChannelMask(ctx, lr));
    say(ctx, "restricted:[%c] \t", master->flags & TZC_LR_RESTRICTED ? 'Y' : 'N');
    lr == master ? say(ctx, "master:[N] \t") : say(ctx, "master:[%d] \t", lr->master);
    say(ctx, "type:[%s] \tweight:[%f] \t", kClasses[master->regClass], master->weight);
    say(ctx, "live interval:[%d, %d] \tdead intervals: ", master->start, master->end);
    for (size_t i = master->holes.size(); i--;) {
        say(ctx, "[%d, %d] ", master->holes[i].start, master->holes[i].end);
    }
    if (withColor) {
        say(ctx, "\t");
        tzcRA_DumpColor(ctx, master->color, master);
    }
    say(ctx, "%s\n", isHighpVec2(ctx, master) ? "highpvec2\t" : "");
}

void tzcRA_DumpLRsOfFunction(const TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function,
                             bool withColor) {
    for (const TZC_RA_LR& lr : ctx->ranges) {
        const TZC_RA_FUNCTION* owner = tzcRA_GetLR(ctx, lr.master)->function;
        if (owner && (!function || owner == function)) tzcRA_DumpLR(ctx, &lr, withColor);
    }
}

void tzcRA_DumpSortedLRs(const TZC_RA_CONTEXT* ctx, bool withColor) {
    for (const TZC_RA_LR* lr : ctx->sorted) tzcRA_DumpLR(ctx, lr, withColor);
}
