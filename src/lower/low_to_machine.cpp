// The pass that gives every instruction its machine form. It runs a second time, for the scalar
// patterns alone, after the passes that may have made vector instructions again.
#include <algorithm>

#include "config/chip.h"
#include "lower/context.h"
#include "lower/operands.h"
#include "lower/passes.h"
#include "lower/patterns/common.h"
#include "nur/dump/trace.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/function.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

constexpr auto _tzcLOWER_CmpOpcodeL2M = hasOpcode;

// COPY d, s, bytes: one move for each register. The bits of a float would be a large number.
TZC_ERR expandCopy(NUR_Shader* shader, NUR_Inst* copy) {
    const uint32_t mostRegisters = NUR_Shader_GetVirRegCount(shader);
    if (!isImmediate(copy->src[1]) || copy->src[1]->immediate / kRegisterBytes > mostRegisters) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "COPY in the %s stage has no number of bytes in source 1, or one of more "
                          "than its %u registers",
                          stageName(shader), mostRegisters);
    }
    Emitter code = Emitter::before(copy);
    for (uint32_t i = 0; i * kRegisterBytes < copy->src[1]->immediate; ++i) {
        NUR_Operand to = *copy->dest, from = *copy->src[0];
        to.typeId = from.typeId = NUR_TYPE_UINT_X4;
        if (i) {
            code.check(advanceRegister(shader, &to, i));
            code.check(advanceRegister(shader, &from, i));
        }
        code.into(&to).mov(&from);
    }
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(copy), copy);
}

bool changesBitsOfInteger(const NUR_Inst* inst) {
    return isBitwiseOrShift(inst->opcode) && hasComponent<NUR_TYPE_INT, NUR_TYPE_UINT>(inst->dest);
}

// What the chip's own form of the instruction would do only in part; null if there is nothing.
const char* beyondTheChip(const NUR_Inst* inst, bool hasIntegers, bool hasB0, bool divides) {
    if (!divides && inst->opcode == NUR_OP_PRE_DIV)
        return "two factors: its description lacks TZC_HW_DIV_TRIG_PI";
    if (!hasIntegers && changesBitsOfInteger(inst))
        return "integers, nor for what is made of it, such as BITEXTRACT: its description lacks "
               "TZC_HW_TORVE0";
    if (!hasIntegers && hasB0 && inst->opcode == NUR_OP_LDARR && isUniform(inst->src[0]) &&
        !isImmediate(inst->src[1]))
        return "a float for the index: its description has TZC_HW_B0_REGISTER, which takes "
               "integers, and lacks TZC_HW_TORVE0";
    if (isInt64(inst->dest) || std::ranges::any_of(sourcesOf(inst), isInt64)) {
        const bool areKnown = isOpenClKernel(functionOf(inst)->shader) &&
                              ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR];
        return areKnown ? "64-bit integers: LONGLO and LONGHI give the words to compute with, and "
                          "MOV_LONG joins them"
                        : "64-bit integers: only kernels have them, and KD_OPTION must have "
                          "-OCLINT64INVIR:1";
    }
    if (inst->opcode == NUR_OP_SWIZZLE &&
        (typeInfo(inst->dest).regCount > 1 || typeInfo(inst->src[0]).regCount > 1))
        return "vectors of several registers";
    const bool isTextureRead = inst->srcCount > 2 && inst->src[2]->kind == NUR_OPND_TEXLD;
    if (!isTextureRead || !inst->src[2]->texldFlags) return nullptr;
    if (inst->opcode == NUR_OP_TEXLD_U && inst->src[2]->texldFlags & NUR_TEXLDFLAG_FETCH_MS)
        return "the number of a sample, which TEXLD takes";
    constexpr uint32_t kBoth = NUR_TEXLDFLAG_BIAS | NUR_TEXLDFLAG_LOD;
    return (inst->src[2]->texldFlags & kBoth) == kBoth
               ? "both a bias and a level, which exclude each other"
               : "all that is asked of the texture";
}

bool hasHelperInput(const NUR_Shader* shader) {
    return std::ranges::any_of(idsOf(shader->attributes), [shader](uint32_t id) {
        return isNamed(symbolAt(shader, id), NUR_NAME_GL_HELPER_INVOCATION);
    });
}

// The chip has no register for gl_HelperInvocation, only a condition, and a pattern uses that for
// `SET.eq answer, gl_HelperInvocation, true`. So whatever else reads the input reads the answer of
// such a SET in front of it.
TZC_ERR askForHelper(TZC_LOWER_CONTEXT* context, NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_SET && inst->condition == NUR_COND_EQ &&
        asksForHelperInvocation(context, inst))
        return TZC_OK;
    for (NUR_Operand* source : AllSources(inst)) {
        if (!isHelperInvocation(source)) continue;
        Emitter code = Emitter::before(inst);
        const Value isHelper = code.op(
            NUR_OP_SET, NUR_TYPE_BOOL,
            {Value(source).as(NUR_TYPE_BOOL), Value::immediate(NUR_TYPE_BOOL, 1)}, NUR_COND_EQ);
        TZC_TRY(code.finish());
        pointAt(source, isHelper.symbol());
        context->hasAnySetChanged = true;
        context->chains = nullptr;
    }
    return TZC_OK;
}

// Expands copies, refuses what the chip cannot do, and notes for the driver that the shader takes
// derivatives along y.
TZC_ERR prepare(TZC_LOWER_CONTEXT* context) {
    NUR_Shader* shader = context->shader;
    const bool hasHelper = hasHelperInput(shader),
               hasIntegers = tzcHW_HasFeature(context->hwConfig, TZC_HW_TORVE0),
               hasB0 = tzcHW_HasFeature(context->hwConfig, TZC_HW_B0_REGISTER),
               divides = tzcHW_HasFeature(context->hwConfig, TZC_HW_DIV_TRIG_PI);
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (hasHelper) TZC_TRY(askForHelper(context, inst));
            if (inst->opcode == NUR_OP_DSY || inst->opcode == NUR_OP_FWIDTH) {
                shader->flags2 |= NUR_SHADERFLAG2_USES_DSY;
            }
            if (inst->opcode == NUR_OP_COPY) {
                context->hasAnySetChanged = true;
                context->chains = nullptr;  // which do not know the new moves
                TZC_TRY(expandCopy(shader, inst));
            } else if (const char* what = beyondTheChip(inst, hasIntegers, hasB0, divides)) {
                return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                                  "the chip has no instruction for %s in the %s stage with %s",
                                  NUR_OpcodeNames[inst->opcode], stageName(shader), what);
            }
        }
    }
    return TZC_OK;
}

}  // namespace

void TZC_LL2MC_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_LOW | TZC_PASS_LEVEL_MACHINE;
}

// Without the full linker, the shader stays at the low level, from which the legacy code generator
// works.
uint32_t TZC_LL2MC_NeedRun(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    if (shader->level != NUR_LEVEL_LOW && shader->level != NUR_LEVEL_LOW_LOWERED) return false;
    if (usesFullLinker(hwConfigOf(worker))) return true;
    shader->level = NUR_LEVEL_LOW_LOWERED;
    return false;
}

TZC_ERR TZC_LL2MC_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const bool isScalarOnly = worker->passData && *static_cast<uint32_t*>(worker->passData);
    TZC_LOWER_CONTEXT context;
    tzcLOWER_InitContext(shader, &context, hwConfigOf(worker), worker->mm);
    SpoilsIfChanged spoils(worker, context);  // reports it when the pass returns
    context.chains = builtChains(worker);
    const auto run = [&](PatternChoice set) {
        return runPatternSet(&context, worker->compileParam, set, _tzcLOWER_CmpOpcodeL2M);
    };

    if (!isScalarOnly) {
        TZC_TRY(prepare(&context));
        TZC_TRY(run(_tzcLOWER_GetL2MPatternsA));  // what takes several instructions
        TZC_TRY(run(_tzcLOWER_GetL2MPatternsB));  // the machine's own form of each
    }
    TZC_TRY(run(_tzcLOWER_GetL2MPatternsC));  // what the chip does one channel at a time
    dumpIfAsked(shader, isScalarOnly ? "After Lowered to MachineLevel(Scalar only)."
                                     : "After Lowered to MachineLevel.");
    shader->level = NUR_LEVEL_LOW_LOWERED;
    return TZC_OK;
}
