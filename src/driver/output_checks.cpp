#include "driver/output_checks.h"

#include <algorithm>

#include "hwpass/variables.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "tzc/nur/operand.h"

using namespace tzc;

bool tzc::isCaptured(const NUR_Shader* shader, uint32_t outputId) {
    const NUR_IdList* captured = shader->transformFeedback.varyings;
    return captured && std::ranges::count(idsOf(*captured), outputId);
}

// Those whose lack a link does not notice.
static bool isBuiltinOutput(uint32_t nameId, uint32_t stage) {
    switch (nameId) {
        case NUR_NAME_GL_FRAG_DEPTH:
        case NUR_NAME_GL_SAMPLE_MASK:
            return stage == NUR_SHADER_FRAGMENT;
        case NUR_NAME_GL_TESS_LEVEL_OUTER:
        case NUR_NAME_GL_TESS_LEVEL_INNER:
            return stage == NUR_SHADER_TC;
        case NUR_NAME_GL_POINT_SIZE:
        case NUR_NAME_GL_LAYER:
        case NUR_NAME_GL_CLIP_DISTANCE:
        case NUR_NAME_GL_CULL_DISTANCE:
            return stage != NUR_SHADER_FRAGMENT;
        default:
            return false;
    }
}

// Code that also reads the variable may write the output from it.
void tzc::warnOfLostBuiltins(const NUR_Shader* shader) {
    if (wasLegacy(shader)) return;
    const auto warnIfLost = [shader](const NUR_Symbol* variable) {
        if (!isBuiltinOutput(variable->nameId, shader->kind) || !isWritten(shader, variable) ||
            channelsReadAnywhere(shader, variable))
            return;
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the %s stage writes '%s', which is no output, as its storage class says",
                 stageName(shader), nameOf(variable));
    };
    for (const uint32_t id : idsOf(shader->globals)) warnIfLost(symbolAt(shader, id));
    for (const NUR_Function* function : functionsOf(shader))
        for (const uint32_t id : idsOf(function->localVariables))
            warnIfLost(NUR_Function_GetSymFromId(function, id));
}

// Which of so many components of the output no instruction writes. Most are written last.
static uint32_t unwrittenOf(const NUR_Shader* shader, const NUR_Symbol* output, uint32_t count) {
    uint32_t missing = leadingChannels(count);
    for (const NUR_Function* function : functionsOf(shader))
        for (const NUR_Inst* inst = lastInst(function); inst && missing; inst = inst->prev)
            if (inst->dest && NUR_Operand_GetUnderlyingSymbol(inst->dest) == output)
                missing &= ~inst->dest->swizzle;
    return missing;
}

// Warns of what the chip takes from a stage that never writes it. It may be meant so, or forgotten.
//
//     gl_Position, for a fragment stage      if some components are missing; of a position without
//                                            any io/match.cpp tells, as of all that a stage reads
//     colours, gl_FragDepth, gl_SampleMask,  if nothing is written: a colour may be meant for a
//     gl_Layer, and what is captured         part of its target
//
// Legacy stages are asked when they are linked.
void tzc::warnOfUnwritten(const NUR_Shader* shader) {
    if (wasLegacy(shader)) return;
    for (const uint32_t id : idsOf(shader->outputs)) {
        const NUR_Symbol* output = symbolAt(shader, id);
        const bool isMask = isNamed(output, NUR_NAME_GL_SAMPLE_MASK);
        const bool isResult =
            shader->kind == NUR_SHADER_FRAGMENT
                ? output->location != -1 || isMask || isNamed(output, NUR_NAME_GL_FRAG_DEPTH)
                : isNamed(output, NUR_NAME_GL_LAYER) || isCaptured(shader, id);
        const bool isPosition =
            shader->state->nextKind == NUR_SHADER_FRAGMENT && isNamed(output, NUR_NAME_GL_POSITION);
        const uint32_t typeId =  // the mask is an array of one element
            isMask ? typeInsideArrays(shader, output->typeId)->typeId : output->typeId;
        if (!(isResult || isPosition) || !fitsOneRegister(typeId)) continue;
        const uint32_t count = builtinType(typeId).componentCount,
                       missing = unwrittenOf(shader, output, count);
        const bool isPart = channelCount(missing) < count;
        if (!missing || isPart != isPosition) continue;
        TZC_WARN(TZC_ERR_INVALID_DATA, "the %s stage never writes %sits output '%s'",
                 stageName(shader), isPart ? "some components of " : "", nameOf(output));
    }
}

void tzc::markUnwritten(const NUR_Shader* shader) {
    if (!(shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM)) return;
    for (const uint32_t id : idsOf(shader->outputs))
        if (!isWritten(shader, symbolAt(shader, id)))
            symbolAt(shader, id)->flags2 |= NUR_SYMFLAG2_NEVER_WRITTEN;
}

// It may be meant so, or forgotten. Legacy stages are asked when they are linked, and those that
// are compiled apart when they are joined.
void tzc::warnWithoutPosition(std::span<NUR_Shader* const> shaders, const Pep& pep) {
    uint32_t last = TZC_PEP_STAGE_FRAGMENT;
    while (last && !shaders[last - 1]) --last;
    if (!last-- || !shaders[TZC_PEP_STAGE_FRAGMENT] || wasLegacy(shaders[last]) ||
        (shaders[last]->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM) ||
        hasUsage(pep.stages[last].outputMapping.perVertex, TZC_IO_USAGE_POSITION))
        return;
    TZC_WARN(ztSTATUS_OUTPUT_NOT_FOUND,
             "no stage before the fragment stage has an output gl_Position");
}
