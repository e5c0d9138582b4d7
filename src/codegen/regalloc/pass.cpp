// Register allocation: colours until it fits, then rewrites. docs/words.md explains the words.
//
// An attempt at colouring goes through the ranges in the order in which their lives begin, and
// gives each a register that is free by then (linear scan). When registers run short, the next
// attempt holds some back, the *reserve*, and keeps ranges that find no place in memory.
#include "analysis/data_flow_dump.h"
#include "analysis/liveness.h"
#include "codegen/passes.h"
#include "codegen/regalloc/forms.h"
#include "codegen/regalloc/stages.h"
#include "codegen/uniforms/allocator.h"
#include "config/hw_limits.h"
#include "nur/dump/trace.h"
#include "nur/refusal.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"
#include "tzc/options.h"

using namespace tzc;
using namespace tzc::ra;

// How many registers a shader may have for its values.
static uint32_t generalRegCount(const TZC_RA_CONTEXT* ctx) {
    constexpr uint32_t kKeptByChip = 3;  // where vertices are worked on
    const NUR_Shader* shader = ctx->shader;
    const TZC_RA_OPTIONS& options = ctx->options;
    const uint32_t most = tzcGetHwMaxTempRegCount(ctx->hw);
    if (options.regs && options.regs < most &&
        !optionsLeaveOut(shader->id, options.bs, options.as)) {
        return options.regs;
    }
    const bool worksOnVertices = shader->kind == NUR_SHADER_VERTEX || hasAttributeMemory(shader);
    return worksOnVertices && ctx->has(TZC_HW_INST_STATES_V2) ? most - kKeptByChip : most;
}

TZC_RA_CONTEXT::TZC_RA_CONTEXT(TZC_PASS_WORKER* worker)
    : shader(shaderOf(worker)),
      hw(hwConfigOf(worker)),
      dumper(worker->dumper),
      mm(worker->mm),
      callGraph(worker->callGraph),
      du(worker->duInfo),
      options(*optionsOf<TZC_RA_OPTIONS>(worker)),
      isDebugging(tzc::isDebugging()),
      hasAddressBounds(worker->compileParam->compileFlags & TZC_COMPILE_ROBUST_ACCESS) {
    usage[TZC_RA_GENERAL].regCount = generalRegCount(this);
    usage[TZC_RA_A0].regCount = usage[TZC_RA_B0].regCount = 1;
}

// ---- colouring

namespace {

// Spilling helps against TZC_ERR_REGISTERS_SHORT, and not against TZC_ERR_NO_REGISTER.
bool isShortage(TZC_ERR err) {
    return err == TZC_ERR_REGISTERS_SHORT || err == TZC_ERR_NO_REGISTER;
}

TZC_ERR traceLiveness(const TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function) {
    say(ctx->dumper, "\nCFG with Liveness Information:\t[%s]\n", nameOf(function));
    TZC_LV_INFO lv = {};
    TZC_TRY(tzcNUR_BuildLiveness(ctx->callGraph, &lv, ctx->du));
    (void)tzcDFA_DumpCFGFlow(ctx->dumper, ctx->du, &lv.flow, cfgOf(function->function));
    return tzcNUR_DestroyLiveness(&lv);
}

TZC_ERR attemptColoring(TZC_RA_CONTEXT* ctx) {
    // Inputs, and all else whose place the chip dictates.
    TZC_TRY(tzcRA_ColorAttributes(ctx));
    for (const TZC_RA_FUNCTION& function : ctx->functions) {
        const bool isTraced = traces(ctx, TZC_RA_TRACE_ANY_STEP);
        if (isTraced) say(ctx->dumper, "\nProcessing function:\t[%s]\n", nameOf(&function));
        tzcRA_BuildLRTable(ctx, &function);  // where the ranges live in this function
        if (isTraced) TZC_TRY(traceLiveness(ctx, &function));
        TZC_TRY(tzcRA_ColorAddressRegs(ctx, &function));
        TZC_TRY(tzcRA_SortLRs(ctx, &function));       // by the start of their lives
        tzcRA_ComputeLRWeights(ctx, &function);       // the lighter of two is spilled
        TZC_TRY(tzcRA_AssignColors(ctx, &function));  // the scan
    }
    return tzcRA_GetRegBudget(ctx) ? TZC_OK : TZC_ERR_REGISTERS_SHORT;
}

// A kernel that leaves the size of its work group open gets more registers from a smaller one.
bool shrinkWorkGroup(TZC_RA_CONTEXT* ctx) {
    constexpr uint32_t kStep = 8;
    NUR_Shader* shader = ctx->shader;
    if (!NUR_Shader_IsRegCountLimitedByWorkGroup(shader) ||
        NUR_Shader_IsWorkGroupSizeFixed(shader)) {
        return false;
    }
    const uint32_t before = tzcRA_GetRegBudget(ctx);
    const NUR_StageLayout layout = shader->layout;
    while (NUR_Shader_AdjustWorkGroupSize(shader, ctx->hw, /*decrease=*/1, kStep)) {
        ctx->budget = NUR_NONE;  // to be computed anew
        if (tzcRA_GetRegBudget(ctx) > before) return true;
    }
    shader->layout = layout;
    return false;
}

// ---- one attempt after the other
//
// An attempt at colouring that does not succeed is followed by another. What one gives up, no later
// one has again:
//
//     what went wrong                              what is given up, the first that is left
//     the colours of a fragment lie too high       dual-16 mode; choosing their registers late
//     spill code needs more than the reserve       registers, for the reserve that it needs
//     the registers are too few                    wide bubbles, unless it spills; dual-16 mode;
//                                                  a part of the work group; one more register,
//                                                  for the reserve
//     an output finds none, whatever is spilled    the same, but in place of one more register the
//                                                  outputs' part in the scan
//
// The reserve for spill code is taken from the registers that can be coloured, and when none are
// left, that is an error. So this comes to an end.

// Row 1. The chip takes a fragment's colours from the first 64 registers only.
TZC_ERR bringFragColorsInReach(TZC_RA_CONTEXT* ctx) {
    // Outside dual-16 mode fewer are in use, and the colours may be low enough as they come.
    if (std::exchange(ctx->shader->dual16Mode, 0)) return TZC_OK;
    return std::exchange(ctx->placesFragColorsFirst, true) ? TZC_ERR_REGISTERS_SHORT : TZC_OK;
}

// Rows 3 and 4. Fails when nothing is left.
TZC_ERR makeRoom(TZC_RA_CONTEXT* ctx, TZC_ERR shortage) {
    if (!ctx->isSpilling && ctx->haveBubblesGrown) {
        // From now on registers stay taken for less long behind loads and stores.
        ctx->options.opts &= ~TZC_RA_OPT_WIDE_BUBBLES;
        return TZC_OK;
    }
    // One thread takes less room, and may have the values of its sample in r0, where two have none:
    // see placeSampleValues().
    if (std::exchange(ctx->shader->dual16Mode, 0)) return TZC_OK;
    if (shrinkWorkGroup(ctx)) return TZC_OK;
    if (!tzcRA_GetRegBudget(ctx)) return TZC_ERR_REGISTERS_SHORT;
    if (shortage == TZC_ERR_NO_REGISTER) {
        // Before anything spills, this comes from the inputs or the address registers, and nothing
        // helps. Later it may come from the scan, in which outputs give way neither to each other
        // nor to inputs. Without outputs the scan cannot fail.
        if (!ctx->isSpilling || ctx->setsOutputsAside) return shortage;
        ctx->setsOutputsAside = true;
        return TZC_OK;
    }
    if (traces(ctx, TZC_RA_TRACE_COLORS)) {
        say(ctx->dumper, "\n!!!%d registers is not enough!!! restart the coloring with spills.\n",
            tzcRA_GetRegBudget(ctx));
    }
    ++ctx->reserve;
    return TZC_OK;
}

// Row 2: how many registers spill code needs for the operands of one instruction.
uint32_t neededReserve(const TZC_RA_CONTEXT* ctx) {
    uint32_t needed = 0;
    for (const TZC_RA_FUNCTION& function : ctx->functions) {
        if (ctx->isSpilling) needed = std::max(needed, tzcRA_CountSpillTemps(ctx, &function));
    }
    return needed;
}

// Tries until it succeeds, or nothing is left to give up.
TZC_ERR colorShader(TZC_RA_CONTEXT* ctx) {
    // While somebody debugs, every value that can lives in memory.
    constexpr uint32_t kDebugReserve = 4;
    // The optimiser may have put parameters into the spill memory (isRegSpilled), which only an
    // attempt with a reserve sets up.
    ctx->reserve = ctx->isDebugging ? kDebugReserve : ctx->shader->isRegSpilled ? 1 : 0;
    for (;;) {
        // An attempt with a reserve spills, which also ends dual-16 mode.
        tzcRA_ResetForRestart(ctx, /*isSpilling=*/ctx->reserve != 0, ctx->reserve);
        const TZC_ERR err = attemptColoring(ctx);
        if (isShortage(err)) {
            TZC_TRY(makeRoom(ctx, err));
            continue;
        }
        TZC_TRY(err);
        if (tzcRA_IsFragColorOutOfReach(ctx)) {
            TZC_TRY(bringFragColorsInReach(ctx));
            continue;
        }
        const uint32_t needed = neededReserve(ctx);
        if (needed <= ctx->reserve) return TZC_OK;
        if (traces(ctx, TZC_RA_TRACE_COLORS)) {
            say(ctx->dumper,
                "\n!!!found an intruction with %d spilled operand!!! restart the coloring with "
                "spills.\n",
                needed);
        }
        ctx->reserve = needed;
    }
}

// The two threads' registers of such an input alternate, which no index can follow.
bool indexesHighInput(const TZC_RA_CONTEXT* ctx) {
    constexpr uint32_t kAll = TZC_LR_INCOMING | TZC_LR_INDEXED | TZC_LR_HIGH_PRECISION;
    return std::ranges::any_of(ctx->ranges,
                               [](const TZC_RA_LR& lr) { return (lr.flags & kAll) == kAll; });
}

TZC_ERR plan(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    // Code that goes back to ztSL cannot say for which thread an instruction or a register is.
    if (!ztUseFullNewLinker(ctx->has(TZC_HW_FULL_LINKER))) shader->dual16Mode = 0;
    const uint32_t dual16Mode = shader->dual16Mode;
    // Rewrites the rare forms whose demands on registers could contradict each other.
    TZC_TRY(tzcRA_PrepareCode(ctx));
    TZC_TRY(tzcRA_CreateLRTable(ctx));  // the ranges of the whole shader
    TZC_TRY(tzcRA_FindLifetimes(ctx));
    if (dual16Mode && indexesHighInput(ctx)) shader->dual16Mode = 0;
    const TZC_ERR err = colorShader(ctx);
    if (err) shader->dual16Mode = dual16Mode;
    return err;
}

// ---- rewriting

void tzcRA_ComputeRegCount(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    const TZC_RA_HW_USAGE& usage = ctx->usage[TZC_RA_GENERAL];
    const uint32_t sampleRegs = tzcRA_GetSampleRegCount(ctx);
    uint32_t count = (ctx->isSpilling ? ctx->baseReg : usage.highestReg) + 1 + sampleRegs;
    // The chip puts a sample's values into the last register that it gives the code, and it gives
    // no fewer than a minimum.
    if (sampleRegs) count = std::max(count, tzcGetHwMinTempRegCount(&ctx->hw->caps));
    // The watermark, an option: a shader that needs fewer registers still takes so many.
    if (ctx->options.wm > count && ctx->options.wm < usage.regCount) count = ctx->options.wm;
    const bool isInR0 = shader->flags & NUR_SHADERFLAG_SAMPLE_VALUES && !shader->specialInputReg;
    if (sampleRegs && !isInR0) shader->specialInputReg = count - 1;
    shader->hwRegCount = count;
    shader->isRegsAllocated = 1;
    if (traces(ctx, TZC_RA_TRACE_COUNT)) {
        say(ctx->dumper, "================ shader (id:%d) %d register used ================\n",
            shader->id, count);
    }
}

TZC_ERR rewrite(TZC_RA_CONTEXT* ctx) {
    NUR_Shader* shader = ctx->shader;
    if (ctx->isSpilling || hasAttributeMemory(shader)) {
        // Names for hardware registers that hold no variable: a given address, what is computed on
        // the way, and the destination that a store must have.
        for (NUR_Symbol** symbol : {&ctx->baseSymbol, &ctx->scratchSymbol, &ctx->unreadSymbol}) {
            TZC_TRY(addRegister(shader, NUR_TYPE_FLOAT_X4, NUR_PRECISION_HIGH, symbol));
        }
    }
    if (ctx->isSpilling) tzcRA_LayoutSpillRegs(ctx);  // the reserve lies behind all that are taken
    if (ctx->isDebugging) TZC_TRY(tzcRA_PlaceVariablesFirst(ctx));
    tzcRA_ResetOperandHwRegs(ctx);
    for (const TZC_RA_FUNCTION& function : ctx->functions)
        TZC_TRY(tzcRA_RewriteFunction(ctx, &function));
    if (shader->isRegSpilled && traces(ctx, TZC_RA_TRACE_ANY_STEP)) {
        dumpTitled(ctx->shader, "Shader after UpdateBaseOperandOfSpillLoadStore");
    }
    tzcRA_WriteInterfaceColors(ctx);  // tells inputs and outputs where they are
    tzcRA_ComputeRegCount(ctx);
    // Finds how many work groups run at a time, and whether the variables that each of them shares
    // lie in local memory or in a buffer.
    TZC_TRY(tzcRA_PlaceSharedMemory(ctx));
    // Marks the inputs, or a tessellation control stage's outputs, that lie in attribute memory.
    tzcRA_MarkIoLocationsFixed(ctx);

    TZC_TRY(tzcRA_PassPrimitiveId(ctx));   // from tessellation control to evaluation
    TZC_TRY(tzcRA_SetUpSpillMemory(ctx));  // its size, and code that finds the thread's part
    // To themselves, so that a trace of the chip shows what has arrived.
    if (ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_EXTRA_RA_STEP)
        TZC_TRY(tzcRA_InsertInputSelfCopies(ctx));
    // The numbers in the code that was added since uniforms got their registers.
    if (!ctx->has(TZC_HW_IMMEDIATES)) TZC_TRY(_tzcUA_PlaceLateNumbers(shader, ctx->hw, ctx->mm));
    return TZC_OK;
}

TZC_ERR allocate(TZC_RA_CONTEXT* ctx) {
    if (!tzcBILST_GetNodeCount(&ctx->shader->functions)) return TZC_OK;
    if (traces(ctx, TZC_RA_TRACE_BEFORE))
        dumpTitled(ctx->shader, "Shader before Register Allocation");
    if (!(ctx->options.opts & TZC_RA_OPT_ALLOCATE)) return TZC_OK;
    TZC_TRY(plan(ctx));
    return rewrite(ctx);
}

// Ends the sentence about a shortage.
const char* wayOut(const TZC_RA_CONTEXT* ctx, bool isBoundByGroup) {
    if (!ctx->hw->caps.threadBudget) return ": threadBudget in the chip's description is 0";
    if (!isBoundByGroup) return "";
    const auto& [x, y, z] = ctx->shader->layout.compute.groupSize;
    const bool isOddGroup = ctx->shader->kind == NUR_SHADER_COMPUTE && x * y * z % 2;
    return isOddGroup ? ": a smaller work group leaves each invocation more, and only one of an "
                        "even size can be halved"
                      : ": a smaller work group leaves each invocation more";
}

}  // namespace

// ---- the pass

void TZC_RA_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags |= TZC_PASS_NEEDS_CALL_GRAPH | TZC_PASS_NEEDS_WEBS;
    property->invalidatedAnalyses |= TZC_PASS_SPOILS_CFG;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
    property->optionKind = TZC_OPTION_RA;
}

uint32_t TZC_RA_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_RA_Perform(TZC_PASS_WORKER* worker) {
    TZC_RA_CONTEXT ctx(worker);
    NUR_Shader* shader = ctx.shader;
    // Whether addresses come with bounds, which the driver must supply.
    shader->flags2 &= ~NUR_SHADERFLAG2_ROBUST_ADDRESSES;
    if (ctx.hasAddressBounds) shader->flags2 |= NUR_SHADERFLAG2_ROBUST_ADDRESSES;
    if (traces(&ctx, TZC_RA_TRACE_ANY_STEP)) {
        say(ctx.dumper, "========================================================\n");
        say(ctx.dumper, "Linear Scan Register Allocation\n");
    }
    const TZC_ERR err = allocate(&ctx);
    if (isShortage(err)) {
        // The pipeline may try again with a smaller work group, in which each thread does the work
        // of several invocations.
        auto* canShrink = static_cast<uint32_t*>(worker->passData);
        if (canShrink) *canShrink = NUR_Shader_CheckEvenWorkGroupSize(shader, ctx.hw);
        if (canShrink && *canShrink) return err;
        const uint32_t most = ctx.usage[TZC_RA_GENERAL].regCount;
        const uint32_t left = NUR_Shader_GetMaxRegCountForWorkGroup(shader, ctx.hw);
        return TZC_REFUSE(err, "the %s stage needs more registers than the %u that it may have%s",
                          stageName(shader), std::min(most, left), wayOut(&ctx, left < most));
    }
    TZC_TRY(err);
    if (ctx.isDebugging && shader->debugInfo) tzcRA_AddDebugHwLocations(&ctx);
    if (traces(&ctx, TZC_RA_TRACE_AFTER) ||
        tzcOPTN_CheckDumpFlag(shader->dumpOptions, shader->id, TZC_DUMP_SHADER)) {
        dumpTitled(shader, "Shader after Register Allocation");
    }
    return TZC_OK;
}
