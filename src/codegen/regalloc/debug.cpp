// Tells the debug information where registers and uniforms have come to lie. There a variable has
// software locations, in virtual registers or in blocks. Each now gets a place in the chip, a
// TZC_DI_VARIABLE_LOCATION:
//
//     what lies there         isRegister  isConstant  regFirst                        offsetStart
//     a value in a register       1           0       the register
//     a spilled value             0           0       that with the memory's address  its offset
//     a uniform                   1           1       its constant register
//     a member of a block         0           1       that with the block's address   its offset
#include <bit>
#include <string_view>

#include "codegen/debug_locations.h"
#include "codegen/regalloc/forms.h"
#include "codegen/uniforms/allocator.h"
#include "hep.h"
#include "nur/shader/debugged.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/block_table.h"
#include "support/try.h"
#include "support/vector.h"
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

// Where the registers of the range lie, from the one with this number on.
TZC_DI_VARIABLE_LOCATION placeOf(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR& lr, uint32_t first) {
    if (isSpilled(&lr)) {
        return {.regFirst = narrow(ctx->baseReg),
                .channelMask = lr.channelMask,
                .offsetStart = narrow(lr.spillOffset + kSpilledRegSize * first)};
    }
    return {.isRegister = 1,
            .regFirst = narrow(lr.color.reg + lr.stride * first),
            .channelMask = narrow(lr.channelMask << lr.color.shift)};
}

// Null for a temporary.
const NUR_Symbol* variableIn(NUR_Shader* shader, const TZC_RA_LR& lr) {
    const NUR_Symbol* symbol = NUR_Shader_FindVirRegSymbol(shader, lr.firstReg);
    return symbol ? variableOf(symbol) : nullptr;
}

// These inputs are bits of a special register, whatever place they get here.
bool isFlagInput(const NUR_Symbol* symbol) {
    return isNamed(symbol, NUR_NAME_GL_FRONT_FACING) ||
           isNamed(symbol, NUR_NAME_GL_HELPER_INVOCATION);
}

// A debugger reads no special registers.
bool hasPlace(NUR_Shader* shader, const TZC_RA_LR& lr) {
    const NUR_Symbol* variable = variableIn(shader, lr);
    const bool isInTemp = lr.color.isValid() && lr.color.reg < NUR_HWREG_FIRST_SPECIAL;
    return isSpilled(&lr) || (isInTemp && !(variable && isFlagInput(variable)));
}

// The register by which the debug information knows the range. What the code makes of
// gl_FrontFacing, a boolean, passes for that input, which no debugger can read.
uint32_t registerToShow(NUR_Shader* shader, const TZC_RA_LR& lr) {
    const NUR_Symbol* variable = variableIn(shader, lr);
    if (!variable || textAt(shader, variable->nameId) != std::string_view(kBooleanFrontFacing))
        return lr.firstReg;
    for (const uint32_t id : idsOf(shader->attributes))
        if (isNamed(symbolAt(shader, id), NUR_NAME_GL_FRONT_FACING))
            return symbolAt(shader, id)->firstVirReg;
    return lr.firstReg;
}

// Of an array that is read by an index, the range may span registers whose values lie elsewhere.
// And a place has 16 bits for an offset.
bool hasValuesOf(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR& lr, uint32_t reg) {
    const uint32_t end = lr.spillOffset + kSpilledRegSize * (reg - lr.firstReg + 1);
    if (isSpilled(&lr) && end > UINT16_MAX) return false;
    bool isElsewhere = false;
    for (const TZC_DU_DEF* def : defsOfReg(ctx->du, reg)) {
        if (def->web == NUR_NONE) continue;
        if (tzcRA_GetLRByDef(ctx, def) == &lr) return true;
        isElsewhere = true;
    }
    return !isElsewhere;  // an input may arrive as a whole
}

// Whether the chip has put the value there. One input of tessellation evaluation is loaded.
bool isDelivered(NUR_Shader* shader, const TZC_RA_LR& lr) {
    const NUR_Symbol* variable = variableIn(shader, lr);
    const bool isLoaded =
        shader->kind == NUR_SHADER_TE && variable && isNamed(variable, NUR_NAME_GL_PRIMITIVE_ID);
    return lr.flags & TZC_LR_INCOMING && !isSpilled(&lr) && !isLoaded;
}

void mapRegisters(const TZC_RA_CONTEXT* ctx) {
    for (const TZC_RA_LR& lr : ctx->ranges) {
        if (lr.master != lr.index || lr.regClass != TZC_RA_GENERAL || !hasPlace(ctx->shader, lr))
            continue;
        const uint32_t shown = registerToShow(ctx->shader, lr);
        const EndBeforePcs endPc = isDelivered(ctx->shader, lr) ? kThereFromStart : kNotYetThere;
        // One place for each row of registers that has its values here.
        for (uint32_t first = 0, end; first < lr.regCount; first = end + 1) {
            end = first;
            while (end < lr.regCount && hasValuesOf(ctx, lr, lr.firstReg + end)) ++end;
            if (end == first) continue;
            tzcDIMapSWLocToHWLoc(ctx->shader->debugInfo,
                                 {.isRegister = 1,
                                  .regFirst = narrow(shown + first),
                                  .regLast = narrow(shown + end - 1),
                                  .channelMask = narrow(lr.channelMask)},
                                 {.endPc = endPc, .place = placeOf(ctx, lr, first)});
        }
    }
}

bool isInConstants(const NUR_Symbol* symbol) {
    constexpr uint32_t kReadAsConstant = NUR_UNIFLAG_SAMPLER_AS_CONST | NUR_UNIFLAG_USED;
    return isPlaced(symbol->uniform) && (!_tzcUA_IsSamplerUniform(symbol) ||
                                         (symbol->flags & kReadAsConstant) == kReadAsConstant);
}

void mapUniforms(const NUR_Shader* shader) {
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
                             {.place = {.isRegister = 1,
                                        .isConstant = 1,
                                        .regFirst = narrow(uniform->hwReg),
                                        .regLast = narrow(uniform->hwReg + last),
                                        .channelMask = narrow(channels)}});
    }
}

// The members of a block, from the address that a constant register holds. An array of blocks has
// an address for each element, whose number is a member's `regLast`.
void mapMembers(const NUR_Shader* shader, bool isUniform, uint16_t blockIndex, uint32_t uniformId) {
    TZC_DI_CONTEXT* info = shader->debugInfo;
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
            {.place = {.isConstant = 1,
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
            mapMembers(shader, /*isUniform=*/true, uniformBlockCount++,
                       symbol.uniformBlock->uniformId);
        if (symbol.kind == NUR_SYM_BUFFER)
            mapMembers(shader, /*isUniform=*/false, storageBlockCount++,
                       symbol.storageBlock->uniformId);
    }
}

}  // namespace

// A debugger's place has 16 bits for an offset, so it may not reach the end of the spill memory.
// That is filled from there on: first with what no debugger asks for, then with arrays and
// matrices.
TZC_ERR tzcRA_PlaceVariablesFirst(TZC_RA_CONTEXT* ctx) {
    uint32_t end = ctx->nextSpillOffset;
    if (end <= UINT16_MAX) return TZC_OK;
    enum Kind : uint8_t {
        kUnseen,
        kSeveralRegisters,
        kOneRegister
    };
    Vector<Kind> kinds(ctx->mm);
    for (const TZC_RA_LR& lr : ctx->ranges) {
        const Kind kindIfSeen = lr.regCount > 1 ? kSeveralRegisters : kOneRegister;
        TZC_TRY(kinds.push(isDebugged(ctx->shader, lr.firstReg) ? kindIfSeen : kUnseen));
    }
    for (const Kind kind : {kUnseen, kSeveralRegisters, kOneRegister})
        for (TZC_RA_LR& lr : ctx->ranges)
            if (lr.master == lr.index && isSpilled(&lr) && kinds[lr.index] == kind)
                lr.spillOffset = end -= kSpilledRegSize * lr.regCount;
    return TZC_OK;
}

void tzcRA_AddDebugHwLocations(TZC_RA_CONTEXT* ctx) {
    tzcDIClearHWLocs(ctx->shader->debugInfo);
    announce("------------hwLoc alloc for tmp reg----------------");
    mapRegisters(ctx);
    announce("\n------------hwLoc alloc for uniform reg----------------");
    mapUniforms(ctx->shader);
    mapBlocks(ctx->shader);
    announce("---------------------------------------------------");
}
