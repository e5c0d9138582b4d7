// Tells the debug information where registers and uniforms have come to lie.
#include <bit>

#include "codegen/debug_locations.h"
#include "codegen/debug_values.h"
#include "codegen/regalloc/forms.h"
#include "codegen/uniforms/allocator.h"
#include "hep.h"
#include "nur/symbol/reg_symbol.h"
#include "support/block_table.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/type.h"
#include "tzc/options.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

uint16_t narrow(uint32_t value) {
    return static_cast<uint16_t>(std::min<uint32_t>(value, UINT16_MAX));
}

void announce(const char* title) {
    if (ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] >= ztDEBUG_LOCATION_TABLES) {
        ztoOS_Print("%s", title);
    }
}

TZC_DI_VARIABLE_LOCATION placeOf(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    if (isSpilled(lr)) {
        return {.regFirst = narrow(ctx->baseReg), .offsetStart = narrow(lr->spillOffset)};
    }
    return {.isRegister = 1,
            .regFirst = narrow(lr->color.reg),
            .channelMask = narrow(lr->channelMask << lr->color.shift)};
}

// A debugger reads no special registers.
bool hasPlace(NUR_Shader* shader, const TZC_RA_LR* lr) {
    const NUR_Symbol* symbol = NUR_Shader_FindVirRegSymbol(shader, lr->firstReg);
    const NUR_Symbol* variable = symbol ? variableOf(symbol) : nullptr;
    const bool isInTemp = lr->color.isValid() && lr->color.reg < NUR_HWREG_FIRST_SPECIAL;
    return isSpilled(lr) || (isInTemp && !(variable && isFlagInput(variable)));
}

// `prologue`: so many instructions have been put in front since the function was rewritten.
// `count`: the instructions of the functions so far.
void mapRanges(const TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function, uint32_t prologue,
               uint32_t& count) {
    const uint32_t first = count;
    count += tzcBILST_GetNodeCount(&function->function->insts);
    const auto numberOf = [&](uint32_t point) {
        if (point > function->lastPoint()) return narrow(count ? count - 1 : 0);
        return narrow(first + (point ? prologue + function->at(point).position : 0));
    };
    forEachSpan(ctx, function, [&](const TZC_RA_SPAN& span, const TZC_RA_LR* lr) {
        if (span.isPassing || lr->regClass != TZC_RA_GENERAL || !hasPlace(ctx->shader, lr)) return;
        const uint32_t reg = registerToShow(ctx->shader, lr->firstReg);
        tzcDIMapSWLocToHWLoc(ctx->shader->debugInfo,
                             {.isRegister = 1,
                              .regFirst = narrow(reg),
                              .regLast = narrow(reg + lr->regCount - 1),
                              .channelMask = narrow(lr->channelMask)},
                             {.startPc = numberOf(span.interval.start),
                              .endPc = numberOf(span.interval.end),
                              .place = placeOf(ctx, lr)});
    });
}

bool isInConstants(const NUR_Symbol* symbol) {
    constexpr uint32_t kReadAsConstant = NUR_UNIFLAG_SAMPLER_AS_CONST | NUR_UNIFLAG_USED;
    return isPlaced(symbol->uniform) && (!_tzcUA_IsSamplerUniform(symbol) ||
                                         (symbol->flags & kReadAsConstant) == kReadAsConstant);
}

void mapUniforms(const NUR_Shader* shader) {
    const uint16_t instCount = narrow(NUR_Shader_GetTotalInstCount(shader));
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        const NUR_Uniform* uniform = symbol->uniform;
        if (!isInConstants(symbol) || symbol->flags & NUR_SYMFLAG_COMPILER_GEN) continue;
        const uint32_t channels = NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, uniform->swizzle);
        const uint32_t last = std::max(NUR_Symbol_GetVirRegCount(shader, symbol), 1u) - 1;
        tzcDIMapSWLocToHWLoc(shader->debugInfo,
                             {.isRegister = 1,
                              .isUniform = 1,
                              .regFirst = uniform->index,
                              .regLast = narrow(uniform->index + last),
                              .channelMask = narrow(channels >> std::countr_zero(channels))},
                             {.endPc = instCount,
                              .place = {.isRegister = 1,
                                        .isConstant = 1,
                                        .regFirst = narrow(uniform->hwReg),
                                        .regLast = narrow(uniform->hwReg + last),
                                        .channelMask = narrow(channels)}});
    }
}

// The members of a block, from the address that a constant register holds.
void mapMembers(const NUR_Shader* shader, bool isUniform, uint16_t blockIndex, uint32_t uniformId) {
    TZC_DI_CONTEXT* info = shader->debugInfo;
    const uint16_t instCount = narrow(NUR_Shader_GetTotalInstCount(shader));
    const NUR_Symbol* address = symbolAt(shader, uniformId);
    if (!address || !isPlaced(address->uniform)) return;
    const uint32_t channels = NUR_Swizzle_GetUsedChannels(NUR_ENABLE_X, address->uniform->swizzle);
    const uint32_t count = std::max(NUR_Symbol_GetVirRegCount(shader, address), 1u);
    for (uint16_t i = 0; i < info->swLocCount; ++i) {
        const TZC_DI_SW_LOCATION member = info->swLocs[i];
        if (member.isRegister || member.isUniform != isUniform || member.regFirst != blockIndex ||
            member.regLast >= count)
            continue;
        tzcDIMapSWLocToHWLoc(
            info, member,
            {.endPc = instCount,
             .place = {.isConstant = 1,
                       .regFirst = narrow(address->uniform->hwReg + member.regLast),
                       .channelMask = narrow(channels),
                       .offsetStart = member.memStart,
                       .offsetEnd = member.memEnd}});
    }
}

// A block is known by its place in the front end's list. Arrays have left that since, and their
// elements have joined it, but symbols keep their order.
void mapBlocks(NUR_Shader* shader) {
    uint16_t uniformBlockCount = 0, storageBlockCount = 0;
    for (const NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&shader->symbalTable)) {
        if (symbol.kind == NUR_SYM_UBO)
            mapMembers(shader, true, uniformBlockCount++, symbol.uniformBlock->uniformId);
        if (symbol.kind == NUR_SYM_BUFFER)
            mapMembers(shader, false, storageBlockCount++, symbol.storageBlock->uniformId);
    }
}

}  // namespace

void tzcRA_AddDebugHwLocations(TZC_RA_CONTEXT* ctx) {
    tzcDIClearHWLocs(ctx->shader->debugInfo);
    noteBaseRegister(ctx->shader, ctx->isSpilling ? ctx->baseReg : NUR_NONE);
    announce("------------hwLoc alloc for tmp reg----------------");
    uint32_t count = 0;
    for (const TZC_RA_FUNCTION& function : ctx->functions) {
        const uint32_t prologue = &function == ctx->functions.data() ? ctx->prologueLength : 0;
        mapRanges(ctx, &function, prologue, count);
    }
    announce("\n------------hwLoc alloc for uniform reg----------------");
    mapUniforms(ctx->shader);
    mapBlocks(ctx->shader);
    announce("---------------------------------------------------");
}
