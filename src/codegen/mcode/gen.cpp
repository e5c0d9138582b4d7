// Machine-code generation: the walk over a shader, the pc of every instruction, and the jumps.
#include "codegen/mcode/gen.h"

#include "codegen/mcode/debug_places.h"
#include "codegen/mcode/fields.h"
#include "codegen/mcode/translate.h"
#include "nur/code/opcode_table.h"
#include "nur/code/questions.h"
#include "nur/dump/trace.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "pass/options.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/function.h"
#include "tzc/nur/shader.h"
#include "tzc/options.h"

using namespace tzc;

static bool isTraced(const TZC_MC_GEN_CONTEXT* ctx) {
    return ctx->options && ctx->options->trace & TZC_GEN_TRACE_ON;
}

static void printLine(TZC_DUMPER* dumper, const char* line) {
    tzcDumper_PrintStrSafe(dumper, "%s", line);
    tzcDumper_DumpBuffer(dumper);
}

// Whether the image is a value that the passes could not follow back to a uniform.
static bool lacksImage(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst) {
    if (!isImageAccess(inst->opcode) || !tzcHW_HasFeature(ctx->hwConfig, TZC_HW_IMAGE_INSTS))
        return false;
    const NUR_Operand* image = inst->src[0];
    return !namesSymbol(image->kind) || !hasUniform(image->symbol);
}

// Whether the chip's description puts the texture into a slot that no instruction can name.
static bool isOutOfReach(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst) {
    const NUR_Operand* texture = inst->srcCount ? inst->src[0] : nullptr;
    if (!hasHwRegister(texture) || _tzcGEN_GetRegType(ctx, texture) != MC_SRC_SAMPLER) return false;
    const uint32_t slot = registerOf(ctx, inst, texture);
    return slot != kNoMcRegister && slot > mcField::kSampler.limit();
}

static void tellWhyRejected(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst) {
    if (isOutOfReach(ctx, inst))
        return (void)TZC_REFUSE(TZC_ERR_FAILURE,
                                "%s in the %s stage cannot name slot %u, where the texture lies by "
                                "the stageSamplerCount of the chip's description: the last is %u",
                                nameOf(inst), stageName(ctx->shader),
                                registerOf(ctx, inst, inst->src[0]), mcField::kSampler.limit());
    if (lacksImage(ctx, inst))
        return (void)TZC_REFUSE(TZC_ERR_FAILURE,
                                "%s in the %s stage gets no whole image: a MOV hands one on with "
                                "all four components, and no jump may decide which",
                                nameOf(inst), stageName(ctx->shader));
    const bool isFunction = inst->opcode == NUR_OP_INTRINSIC,
               isFetch = inst->opcode >= NUR_OP_TEXLD_U_F_L && inst->opcode <= NUR_OP_TEXLD_U_U_L,
               isOfHalves = _tzcGEN_GetInstType(ctx, inst) == MC_TYPE_F16;
    (void)TZC_REFUSE(TZC_ERR_FAILURE, "the chip has no instruction for %s in the %s stage%s",
                     nameOf(inst), stageName(ctx->shader),
                     isFunction ? ": a built-in library has it, which needs the privateData of "
                                  "tzcCreatePrivateData"
                     : inst->opcode == NUR_OP_EMIT
                         ? ": a compile makes it of EMIT0, and for a second one tzcCopyShader "
                           "must copy the shader before the first"
                     : isFetch    ? ": a built-in library has it, as NUR_INTRIN_IMAGE_FETCH, and "
                                    "a legacy shader reads the middle of the texel by TEXLD"
                     : isOfHalves ? ": it computes with floats, which CONVERT makes of halves"
                                  : "");
}

// Reports an instruction without a machine form. Its slot stays empty, and the whole generation
// fails.
static void reject(TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst) {
    if (!ctx->rejectedCount++) tellWhyRejected(ctx, inst);
    if (isTraced(ctx)) (void)NUR_Inst_Dump(ctx->dumper, inst);
}

// ---- single instructions

// Whether an opcode without a machine form can be left out: nothing depends on it.
static bool isMarker(uint32_t opcode) {
    const NUR_OpcodeInfo& info = opcodeInfo(opcode);
    return !info.definesValue && !(info.flags & (NUR_OPF_CONTROL | NUR_OPF_WRITES_MEMORY));
}

static bool isJumpOrCall(const NUR_Inst* inst) {
    return isJump(inst) || inst->opcode == NUR_OP_CALL;
}

// Whether main ends here and needs an empty slot behind it. A jump to the end of main leads there,
// and not into the next function. Main alone gets one too where it would end with a BARRIER.
static bool endsMain(const NUR_Function* function, const NUR_Inst* inst) {
    const NUR_Shader* shader = function->shader;
    return inst == lastInst(function) && function == shader->mainFunction &&
           (inst->opcode == NUR_OP_BARRIER || tzcBILST_GetNodeCount(&shader->functions) >= 2);
}

// A move of a register to itself, or of a value that nobody defined.
static bool movesNothing(const NUR_Inst* inst, const TZC_MC_DECODED_INST& decoded) {
    const TZC_MC_INST_CONTROL& control = decoded.control;
    const TZC_MC_DEST& dest = decoded.dest;
    // A move may be there for its own sake: to bear the mark of a block's end, or to show an input
    // in a trace of the chip.
    const bool isForTraces = ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_EXTRA_RA_STEP;
    if (decoded.opcode != MC_OP_MOV || control.condition || control.keep || inst->isEndOfBlock ||
        isForTraces) {
        return false;
    }
    if (!decoded.sourceCount) return true;

    // In dual-16 code the source is half of a register. A move to high precision widens it.
    const TZC_MC_SRC& src = decoded.sources[decoded.sourceCount - 1];
    if (dest.highPrecision || src.type != MC_SRC_TEMP || src.reg != dest.reg ||
        src.relative != dest.relative || src.negate || src.absolute || control.saturate) {
        return false;
    }
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (nurEnableHas(dest.writeMask, channel) &&
            nurSwizzleChannel(src.swizzle, channel) != channel) {
            return false;
        }
    }
    return true;
}

// Notes what the driver must know of the shader.
static void noteFeatures(NUR_Shader* shader, const NUR_Inst* inst, uint32_t mcOpcode) {
    if (mcOpcode == MC_OP_TEXKILL) shader->hasKill = 1;
    if (mcOpcode == MC_OP_DSX) shader->usesDsx = 1;
    if (mcOpcode == MC_OP_DSY) shader->usesDsy = 1;
    if (inst->opcode == NUR_OP_BARRIER && shader->kind == NUR_SHADER_COMPUTE) {
        shader->hasBarrier = 1;
    }
}

// Whether the stage has what the operation is for. Only fragments can be dropped. A derivative
// needs neighbours, which work items have too, since they may run where fragments do.
static bool suitsStage(const NUR_Shader* shader, uint32_t mcOpcode) {
    const bool hasFragments = shader->kind == NUR_SHADER_FRAGMENT;
    if (mcOpcode == MC_OP_TEXKILL) return hasFragments;
    if (mcOpcode == MC_OP_DSX || mcOpcode == MC_OP_DSY)
        return hasFragments || shader->kind == NUR_SHADER_COMPUTE;
    return true;
}

TZC_ERR _tzcGEN_GenInst(TZC_MC_GEN_CONTEXT* ctx, NUR_Function* function, NUR_Inst* inst,
                        uint32_t* count) {
    TZC_MC_GEN_INST_ENTRY& entry = ctx->entries[inst->id];
    entry.pc = ctx->pc;

    TZC_MC_DECODED_INST decoded;
    bool hasCode = true, hasForm = true;
    if (isJumpOrCall(inst)) {
        entry.previousJump = ctx->lastJump;
        ctx->lastJump = inst;
    } else if (inst->opcode == NUR_OP_NOP || inst->opcode == NUR_OP_LABEL ||
               (!opcodeInfo(inst->opcode).inMachineLevel && isMarker(inst->opcode))) {
        hasCode = false;
    } else {
        hasForm = _tzcGEN_GenCommon(ctx, inst, &decoded);
        hasCode = !hasForm || !movesNothing(inst, decoded);
    }

    *count = hasCode + endsMain(function, inst);
    TZC_TRY(NUR_Inst_AllocMCInsts(inst, ctx->shader, *count, *count ? ctx->pc : UINT32_MAX,
                                  /*withIndex=*/true));
    if (!hasCode || isJumpOrCall(inst)) return TZC_OK;
    if (hasForm) {
        noteFeatures(ctx->shader, inst, decoded.opcode);
        hasForm = suitsStage(ctx->shader, decoded.opcode) &&
                  tzcMC_EncodeInst(&ctx->codec, &decoded, inst->machineCode);
    }
    if (!hasForm) reject(ctx, inst);
    return TZC_OK;
}

// ---- jumps and calls

static const NUR_Inst* targetOf(const NUR_Inst* inst) {
    const NUR_Operand* target = inst->dest;
    if (!target) return nullptr;
    if (target->kind == NUR_OPND_LABEL) return target->label ? target->label->definition : nullptr;
    if (target->kind != NUR_OPND_FUNCTION || !target->function) return nullptr;
    return firstInst(target->function);
}

// A loop that nothing leaves ends with a plain jump back. The search in most others is short: they
// have a way out at their start.
static bool isEndless(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* start, const NUR_Inst* jump) {
    const auto pcOf = [ctx](const NUR_Inst* inst) { return ctx->entries[inst->id].pc; };
    if (jump->opcode != NUR_OP_JMP || pcOf(start) > pcOf(jump)) return false;
    const auto isInside = [&](const NUR_Inst* target) {
        return target && pcOf(target) >= pcOf(start) && pcOf(target) <= pcOf(jump);
    };
    const auto kills = [](const NUR_Inst* inst) { return inst->opcode == NUR_OP_KILL; };
    bool calls = false;
    for (const NUR_Inst* inst = start; inst && inst != jump; inst = inst->next) {
        if (inst->opcode == NUR_OP_RET || kills(inst)) return false;
        if (isJump(inst) && !isInside(targetOf(inst))) return false;
        calls |= inst->opcode == NUR_OP_CALL;
    }
    return !calls || !anyInst(ctx->shader, kills);  // a function may end the fragment
}

static void warnOfEndless(const NUR_Shader* shader) {
    TZC_WARN(TZC_ERR_INVALID_DATA, "the %s stage has a loop that nothing leaves",
             stageName(shader));
}

void _tzcGEN_BackPatch(TZC_MC_GEN_CONTEXT* ctx) {
    for (NUR_Inst* jump = ctx->lastJump; jump; jump = ctx->entries[jump->id].previousJump) {
        const NUR_Inst* target = targetOf(jump);
        TZC_MC_DECODED_INST decoded;
        if (!target || !_tzcGEN_GenCommon(ctx, jump, &decoded) ||
            decoded.sourceCount == kMcMaxSources) {
            reject(ctx, jump);
            continue;
        }
        // Legacy shaders are asked when they are linked. Other loops have been found already.
        if (!wasLegacy(ctx->shader) && !hasEndlessLoop(ctx->shader) && isEndless(ctx, target, jump))
            warnOfEndless(ctx->shader);
        TZC_MC_SRC& pc = decoded.sources[decoded.sourceCount++];
        pc = {};
        pc.type = MC_SRC_IMMEDIATE;
        pc.immediateKind = MC_IMM_UNSIGNED;
        pc.value = ctx->entries[target->id].pc;
        if (!tzcMC_EncodeInst(&ctx->codec, &decoded, jump->machineCode)) reject(ctx, jump);
    }
    ctx->lastJump = nullptr;
}

// ---- functions and shaders

// Moves, accesses and marks may still go. Arithmetic with several sources stays.
uint32_t leastMachineCode(const NUR_Shader* shader) {
    uint32_t count = 0;
    for (const NUR_Inst* inst : AllInsts(shader))
        count += isComponentwise(inst) && inst->srcCount > 1 && inst->opcode != NUR_OP_COPY;
    return count;
}

TZC_ERR _tzcGEN_GenFunction(TZC_MC_GEN_CONTEXT* ctx, NUR_Function* function) {
    for (NUR_Inst* inst : instsOf(function)) {
        uint32_t count = 0;
        TZC_TRY(_tzcGEN_GenInst(ctx, function, inst, &count));
        ctx->pc += count;
    }
    return TZC_OK;
}

static TZC_ERR genFunctions(TZC_MC_GEN_CONTEXT* ctx) {
    NUR_Function* main = ctx->shader->mainFunction;
    TZC_TRY(_tzcGEN_GenFunction(ctx, main));
    for (NUR_Function* function : functionsOf(ctx->shader)) {
        if (function != main) TZC_TRY(_tzcGEN_GenFunction(ctx, function));
    }
    _tzcGEN_BackPatch(ctx);
    return ctx->rejectedCount ? TZC_ERR_FAILURE : TZC_OK;
}

static void dumpHashTables(TZC_DUMPER* dumper, const NUR_Shader* shader) {
    printLine(dumper, "************* Dump hash table performance **************\n");
    const struct {
        const char* name;
        const TZC_HASH_TABLE* table;
    } tables[] = {
        {"stringTable", shader->stringTable.hashIndex},
        {"symbalTable", shader->symbalTable.hashIndex},
        {"typeTable", shader->typeTable.hashIndex},
        {"constTable", shader->constTable.hashIndex},
        {"instTable", shader->instTable.hashIndex},
        {"symAliasTable", shader->symAliasTable ? shader->symAliasTable->table : nullptr},
        {"virRegTable", &shader->virRegTable},
    };
    for (const auto& [name, table] : tables) {
        if (table) _tzcGEN_DumpHashTablePerf(dumper, name, table);
    }
}

// An instruction's id can tell so many apart.
static constexpr uint32_t kMaxInstCount = 1u << 20;

TZC_ERR generateMachineCode(NUR_Shader* shader, const TZC_HW_CONFIG* hwConfig,
                            uint32_t compileFlags, const TZC_PASS_OPTIONS* options,
                            TZC_DUMPER* dumper, TZC_MM* mm) {
    TZC_MC_GEN_CONTEXT ctx = {};
    ctx.shader = shader;
    ctx.hwConfig = hwConfig;
    ctx.compileFlags = compileFlags;
    ctx.options = options;
    ctx.dumper = dumper;
    // The slot behind main (endsMain) belongs to an instruction, so an empty main needs one.
    if (NUR_Function* main = shader->mainFunction; main && !firstInst(main)) {
        Emitter code = Emitter::atStart(main);
        code.effect(NUR_OP_NOP);
        TZC_TRY(code.finish());
    }
    if (const uint32_t count = NUR_Shader_RenumberInstIds(shader)) {
        if (count > kMaxInstCount) return TZC_ERR_OUT_OF_RESOURCES;
        ctx.entries = allocArray<TZC_MC_GEN_INST_ENTRY>(mm, count);
        if (!ctx.entries) return TZC_ERR_OUT_OF_MEMORY;
    }

    if (ztGetOptimizerOption()[ztOPTION_DUMP_HASH_TABLES]) dumpHashTables(dumper, shader);
    const bool isDumped = tzcOPTN_CheckDumpFlag(shader->dumpOptions, shader->id, TZC_DUMP_SHADER);
    if (isDumped) dumpTitled(shader, "Before Machine code gen");

    TZC_ERR err = TZC_ERR_INVALID_ARGUMENT;
    if (shader->state->isNewRegAlloc) {
        if (isTraced(&ctx)) printLine(dumper, "==============================");
        tzcMC_BeginCodec(&ctx.codec, &hwConfig->caps, shader->dual16Mode, 1);
        err = genFunctions(&ctx);
        tzcMC_EndCodec(&ctx.codec);
        if (!err && isDebugging() && shader->debugInfo && ctx.pc) err = setPcsOfPlaces(&ctx, mm);
        if (isTraced(&ctx)) printLine(dumper, "*******************************");
    }
    tzcMM_Free(mm, ctx.entries);
    if (isDumped) dumpTitled(shader, "After Machine code gen");
    return err;
}
