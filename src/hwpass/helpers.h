// What several hardware passes share.
#pragma once

#include "analysis/def_use/def_use.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "tzc/compile.h"
#include "tzc/nur/operand.h"

extern "C" {

// Whether all invocations of a work group read the same value through the operand: it is computed
// from uniforms, constants and gl_WorkGroupID alone. Needs the def-use chains.
TZC_ERR _tzcHWP_IsWorkGroupUniformOperand(NUR_Inst* inst, NUR_Operand* operand, TZC_DU_INFO* du,
                                          TZC_MM* mm, bool* outIsUniform);

// Whether an instruction has no room for the operand's value, which is then that of *outValue. The
// room is 20 bits. With `hasOnly16Bits` and in a dual-16 shader it is 16, and no float fits.
bool _tzcHWP_ImmNeedsUniform(const NUR_Shader* shader, const NUR_Operand* operand,
                             const TZC_HW_CONFIG* hw, bool hasOnly16Bits, NUR_Const* outValue);

}  // extern "C"

namespace tzc {

// When the legacy options ask for the steps of code generation.
void dumpIfVerbose(NUR_Shader* shader, const char* title);

// Only in these may a value have fewer than 32 bits because of its precision.
inline bool hasPrecisions(const NUR_Shader* shader) {
    return shader->kind == NUR_SHADER_FRAGMENT && shader->clientKind != NUR_CLIENT_GL &&
           shader->clientKind != NUR_CLIENT_VK;
}

// ---- inputs and outputs

// Null when the list has no live variable of that name.
NUR_Symbol* findLive(const NUR_Shader* shader, const NUR_IdList& variables, uint32_t nameId);
// The first I/O index behind those of the list's live variables. -1 while these have none: they get
// theirs together, and would take one that is given before.
int32_t nextIoIndex(const NUR_Shader* shader, const NUR_IdList& variables);
// Finds or makes an input that the chip fills, and makes it live.
TZC_ERR useBuiltinInput(NUR_Shader* shader, uint32_t nameId, uint32_t typeId,
                        NUR_Symbol** outInput);
// The symbol of a variable's first register; a variable of one register that has none gets one.
TZC_ERR registerOfVariable(NUR_Shader* shader, NUR_Symbol* variable, NUR_Symbol** outReg);

// The variable that the operand names, or one of whose registers; null for null.
NUR_Symbol* variableIn(const NUR_Operand* operand);
bool isInputOrOutput(const NUR_Symbol* symbol);
// The channels of the variable that any instruction reads.
uint32_t channelsReadAnywhere(const NUR_Shader* shader, const NUR_Symbol* variable);
bool isWritten(const NUR_Shader* shader, const NUR_Symbol* variable);

// Told from the code, without a control-flow graph.
inline bool startsBlock(const NUR_Inst* inst) {
    return !inst->prev || inst->opcode == NUR_OP_LABEL ||
           opcodeInfo(inst->prev->opcode).flags & NUR_OPF_CONTROL;
}

// ---- changing instructions

// Of an instruction with a destination and at least one source.
void turnIntoMove(NUR_Inst* inst, const Value& value);
// The source reads a plain register from now on, with its own type, swizzle and modifiers.
void readFrom(NUR_Operand* source, const NUR_Symbol* reg);
Value withoutModifiers(const Value& value);
Value zeroFor(const NUR_Operand* dest);

// ---- def-use

// visit(TZC_DU_USAGE*) returns a TZC_ERR. A usage comes once for each channel that it reads.
template <class Visit>
TZC_ERR forEachUsageOfResult(const TZC_DU_INFO* du, NUR_Inst* inst, Visit visit) {
    const DefRange range = defRangeOf(inst);
    for (uint32_t reg = range.first; reg != range.first + range.count; ++reg) {
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            if (!nurEnableHas(range.channelMask, channel)) continue;
            const uint32_t def = findDef(du, inst, reg, channel);
            if (def == NUR_NONE) continue;
            for (TZC_DU_USAGE* usage : usagesOf(du, defAt(du, def))) TZC_TRY(visit(usage));
        }
    }
    return TZC_OK;
}

}  // namespace tzc
