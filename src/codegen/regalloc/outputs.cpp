// Where outputs lie. The chip takes a few of a fragment's from fixed places; their ranges are bound
// there. All others may lie anywhere, and most often the scan colours them like any value. When
// that has failed, pass.cpp asks the next attempt for one of two other ways:
//
//     placesFragColorsFirst    A fragment's colours lay beyond the registers that the chip can take
//                              them from. Now outputs have their own right behind the inputs.
//     setsOutputsAside         Spilling all else left too few for the outputs. Now they wait in
//                              memory, and are loaded when the shader ends. In a geometry stage,
//                              where each EMIT0 reads them, they get their own as above.
//
// At the end of a shader nothing but its outputs is needed any more. So those that have waited may
// take all registers behind the stage's own, up to the one that holds the memory's address:
//
//     while it runs    | stage's own | inputs | ranges | reserve for spill code | address |
//     at its end       | stage's own | outputs ...                              | address |
#include "codegen/regalloc/places.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// None for an output that may lie anywhere.
TZC_RA_COLOR fixedOutputColor(const NUR_Shader* shader, const NUR_Symbol* output) {
    if (shader->kind != NUR_SHADER_FRAGMENT) return {};
    switch (output->nameId) {
        case NUR_NAME_GL_FRAG_DEPTH:
            return inNextRegister(0, NUR_CHANNEL_Z);
        case NUR_NAME_PS_OUT_LAYER:
            return inNextRegister(0, NUR_CHANNEL_W);
        case NUR_NAME_GL_SAMPLE_MASK:
            return sampleMaskColor(shader);
        case NUR_NAME_SUBSAMPLE_DEPTH:
            return {NUR_HWREG_MS_DEPTH};
        default:
            return {};
    }
}

void bindFixedOutputs(TZC_RA_CONTEXT* ctx) {
    for (const uint32_t id : idsOf(ctx->shader->outputs)) {
        const NUR_Symbol* output = symbolAt(ctx->shader, id);
        const TZC_RA_COLOR color = fixedOutputColor(ctx->shader, output);
        if (!color.isValid() || output->flags & NUR_SYMFLAG_UNUSED) continue;
        for (const TZC_DU_DEF* def : defsOfReg(ctx->du, firstRegOf(output))) {
            TZC_RA_LR* lr = tzcRA_GetLRByDef(ctx, def);
            if (!lr->color.isValid()) bind(ctx, lr, color);
        }
    }
}

// ---- without the scan

// Lines up the outputs that have no place yet in the registers from `next` on, and returns the
// register behind them. place(range, register) puts a range there, or to memory until the shader
// ends. Either leaves a flag of TZC_LR_OF_ATTEMPT, so that a range with several definitions is
// placed once. There is but one thread: an attempt that asks for this is not in dual-16 mode.
template <class Place>
uint32_t lineUpOutputs(TZC_RA_CONTEXT* ctx, uint32_t next, Place place) {
    constexpr uint32_t kWritten = TZC_LR_OUTPUT | TZC_LR_DEFINED;
    for (const uint32_t id : idsOf(ctx->shader->outputs)) {
        const NUR_Symbol* output = symbolAt(ctx->shader, id);
        const uint32_t first = firstRegOf(output);
        const uint32_t count = NUR_Symbol_GetVirRegCount(ctx->shader, output);
        uint32_t row = NUR_NONE;  // where the output's first register lies
        for (uint32_t reg = first; reg < first + count; ++reg) {
            for (const TZC_DU_DEF* def : defsOfReg(ctx->du, reg)) {
                TZC_RA_LR* lr = tzcRA_GetLRByDef(ctx, def);
                const bool hasPlace = lr->flags & TZC_LR_OF_ATTEMPT;
                if (hasPlace || (lr->flags & kWritten) != kWritten) continue;
                // The members of an array of structs are outputs each, and one range together.
                const bool isShared =
                    lr->firstReg < first || lr->firstReg + lr->regCount > first + count;
                if (isShared) {
                    place(lr, std::exchange(next, next + lr->regCount));
                } else {
                    if (row == NUR_NONE) row = std::exchange(next, next + count);
                    place(lr, row + lr->firstReg - first);
                }
            }
        }
    }
    return next;
}

// These two return what placeOutputs() does.
uint32_t giveOwnRegisters(TZC_RA_CONTEXT* ctx, uint32_t end) {
    const uint32_t newEnd = lineUpOutputs(
        ctx, end, [ctx](TZC_RA_LR* lr, uint32_t reg) { bind(ctx, lr, TZC_RA_COLOR{reg}); });
    setAside(ctx, end, newEnd - end);
    return newEnd;
}

// The scan may use the outputs' registers while the shader runs. But the address must lie behind
// them, and it comes behind the reserve, which begins at the end that is returned here, or behind
// what the scan takes. With outputs up to r19 and a reserve of 3, that end is r17 at least.
uint32_t keepInMemory(TZC_RA_CONTEXT* ctx, uint32_t end) {
    const auto wait = [ctx](TZC_RA_LR* lr, uint32_t reg) {
        lr->finalReg = reg;
        spill(ctx, lr);
    };
    const uint32_t outputsEnd = lineUpOutputs(ctx, ctx->usage[TZC_RA_GENERAL].firstReg, wait);
    return std::max(end + ctx->reserve, outputsEnd) - ctx->reserve;
}

// What a geometry stage emits need not reach its end.
const TZC_RA_LR* emittedRange(const TZC_RA_CONTEXT* ctx, uint32_t reg) {
    for (const TZC_DU_DEF* def : defsOfReg(ctx->du, reg)) {
        const TZC_RA_LR* lr = tzcRA_GetLRByDef(ctx, def);
        if (lr->flags & TZC_LR_OUTPUT) return lr;
    }
    return nullptr;
}

}  // namespace

uint32_t ra::placeOutputs(TZC_RA_CONTEXT* ctx, uint32_t end) {
    bindFixedOutputs(ctx);
    if (ctx->setsOutputsAside && ctx->shader->kind != NUR_SHADER_GEOMETRY)
        return keepInMemory(ctx, end);
    if (ctx->setsOutputsAside || ctx->placesFragColorsFirst) return giveOwnRegisters(ctx, end);
    return end;
}

bool tzcRA_IsFragColorOutOfReach(const TZC_RA_CONTEXT* ctx) {
    constexpr uint32_t kTargetRegs = 64;  // a render target has six bits for its register
    if (ctx->shader->kind != NUR_SHADER_FRAGMENT ||
        ctx->usage[TZC_RA_GENERAL].highestReg < kTargetRegs) {
        return false;
    }
    return std::ranges::any_of(ctx->ranges, [ctx](const TZC_RA_LR& lr) {
        if ((lr.flags & (TZC_LR_OUTPUT | TZC_LR_BOUND)) != TZC_LR_OUTPUT) return false;
        bool isHigh = false;
        if (lr.color.isValid())
            forEachPlace(ctx, &lr, [&](uint32_t reg, uint32_t) { isHigh |= reg >= kTargetRegs; });
        return isHigh;
    });
}

void ra::writeOutputColors(TZC_RA_CONTEXT* ctx, NUR_Symbol* output) {
    const TZC_RA_COLOR fixed = fixedOutputColor(ctx->shader, output);
    if (fixed.isValid()) tzcRA_WriteSymbolColor(ctx, output, fixed);
    forEachOutputReg(ctx, OUTPUT_USAGE_INST, output, [&](uint32_t reg, const TZC_RA_LR* lr) {
        if (!lr && ctx->shader->kind == NUR_SHADER_GEOMETRY) lr = emittedRange(ctx, reg);
        NUR_Symbol* symbol = NUR_Shader_FindVirRegSymbol(ctx->shader, reg);
        if (!symbol) return;
        if (lr) {
            const uint32_t offset = reg - lr->firstReg;
            tzcRA_WriteSymbolColor(
                ctx, symbol,
                isSpilled(lr) ? TZC_RA_COLOR{lr->finalReg + offset} : colorAt(lr, offset));
        } else if (fixed.isValid()) {
            tzcRA_WriteSymbolColor(ctx, symbol, fixed);
        }
    });
}
