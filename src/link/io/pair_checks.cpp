/*
 * Compares an output with the input it was matched to, and words the refusals for pairs that do
 * not fit and for inputs without an output. checkPair() tests type, then qualifiers, then size,
 * and the first difference decides the error. Every path through refuseUnwritten() ends in a
 * refusal: it tries the specific explanations first and falls back on the plain one, so the order
 * of its tests decides which message appears. The symbols and shaders are only read.
 */
#include "link/io/pair_checks.h"

#include <algorithm>
#include <cstring>

#include "link/io/interface.h"
#include "lower/high/distances.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/type/table.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"

using namespace tzc;

// ---- what is said

TZC_ERR tzc::refusePair(TZC_ERR code, const char* what, const NUR_Symbol* output,
                        const NUR_Symbol* input) {
    return TZC_REFUSE(code, "'%s' of the %s stage and '%s' of the %s stage differ in their %s",
                      nameOf(output), stageName(shaderOf(output)), nameOf(input),
                      stageName(shaderOf(input)), what);
}

TZC_ERR tzc::refuseQualifiers(const NUR_Symbol* output, const NUR_Symbol* input) {
    return refusePair(TZC_ERR_INTERFACE_MISMATCH, "qualifiers", output, input);
}

// Walks the whole stage, looking at sources alone, so an input that appears only as a destination
// does not count. It runs only once a refusal is certain.
static bool isInCode(const NUR_Symbol* input) {
    for (NUR_Inst* inst : AllInsts(shaderOf(input)))
        for (const NUR_Operand* source : AllSources(inst))
            if (underlyingSymbol(source) == input) return true;
    return false;
}

// Up to a level, where only one of the two got locations for its distances.
static bool haveOtherDistances(const NUR_Symbol* input, const NUR_Shader* producer) {
    const NUR_Shader* consumer = shaderOf(input);
    // The exclusive or holds when exactly one of the two stages has the flag. Distances are known
    // by name or, failing that, by a location from kFirstDistanceLocation on.
    return consumer->clientKind == NUR_CLIENT_VK &&
           (consumer->flags ^ producer->flags) & NUR_SHADERFLAG_SEPARATE_PROGRAM &&
           (isDistance(input->nameId) || input->location >= kFirstDistanceLocation);
}

TZC_ERR tzc::refuseUnwritten(const NUR_Symbol* input, const NUR_Shader* producer) {
    if (haveOtherDistances(input, producer)) {
        // Tells of the producer. As the flags are known to differ, the consumer has the opposite,
        // which is why the two words swap places in the message.
        const bool isApart = producer->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM;
        return TZC_REFUSE(TZC_ERR_NO_MATCHING_OUTPUT,
                          "the %s stage reads clip or cull distances, and was compiled up to a "
                          "level %s TZC_COMPILE_SEPARATE_STAGES, the %s stage %s it",
                          stageName(shaderOf(input)), isApart ? "without" : "with",
                          stageName(producer), isApart ? "with" : "without");
    }
    const auto isNamesake = [&](uint32_t id) {
        return !std::strcmp(nameOf(symbolAt(producer, id)), nameOf(input));
    };
    // The search goes through the opposite list: an input of the patch is sought among the outputs
    // per vertex, and one of a vertex among those per patch.
    const bool isOfPatch = isPerPatch(input);
    if (std::ranges::any_of(idsOf(isOfPatch ? producer->outputs : producer->perPatchOutputs),
                            isNamesake))
        return TZC_REFUSE(TZC_ERR_NO_MATCHING_OUTPUT,
                          "the %s stage reads '%s' of %s, and the %s stage writes it for %s",
                          stageName(shaderOf(input)), nameOf(input),
                          isOfPatch ? "the patch" : "a vertex", stageName(producer),
                          isOfPatch ? "each vertex" : "the patch");
    const auto lacksLocation = [&](uint32_t id) {
        const NUR_Symbol* output = symbolAt(producer, id);
        return output->location == -1 && !std::strcmp(nameOf(output), nameOf(input));
    };
    // Here -1 means no location. An input that has one can miss an output of the same name that
    // has none.
    if (input->location != -1 && std::ranges::any_of(idsOf(producer->outputs), lacksLocation)) {
        return TZC_REFUSE(TZC_ERR_NO_MATCHING_OUTPUT,
                          "the %s stage reads '%s', which has no location in the %s stage; "
                          "nurSymbolSetLocation gives it one",
                          stageName(shaderOf(input)), nameOf(input), stageName(producer));
    }
    // In LinkMode::kCheck the flag alone makes matchInput() treat an input as read, so one that no
    // instruction names can get this far.
    if (input->kind == NUR_SYM_VARIABLE && !isInCode(input)) {
        return TZC_REFUSE(TZC_ERR_NO_MATCHING_OUTPUT,
                          "'%s' of the %s stage has NUR_SYMFLAG_STATICALLY_USED, though no "
                          "instruction reads it, and the %s stage does not write it",
                          nameOf(input), stageName(shaderOf(input)), stageName(producer));
    }
    return TZC_REFUSE(TZC_ERR_NO_MATCHING_OUTPUT,
                      "the %s stage reads '%s', which the %s stage does not write",
                      stageName(shaderOf(input)), nameOf(input), stageName(producer));
}

// ---- what must be alike

// Only the input says how it is interpolated.
static bool inputDecides(const NUR_Symbol* input) {
    constexpr uint32_t kVersion44 = 0x04040000;
    const NUR_Shader* shader = shaderOf(input);
    // Clients other than these two get false, whatever their version, and then both sides must
    // agree.
    return shader->clientKind == NUR_CLIENT_VK ||
           (shader->clientKind == NUR_CLIENT_GL && shader->apiVersion >= kVersion44);
}

bool tzc::areInterpolatedAlike(const NUR_Symbol* output, const NUR_Symbol* input) {
    return inputDecides(input) ||
           (!((output->flags ^ input->flags) & NUR_SYMFLAG_FLAT) &&
            !((output->flags2 ^ input->flags2) & NUR_SYMFLAG2_NOPERSPECTIVE));
}

// In Vulkan an input may read the first components of a longer vector.
static bool readsPartOf(const NUR_Symbol* input, const NUR_Symbol* output) {
    if (!isBuiltinType(input->typeId) || !isBuiltinType(output->typeId)) return false;
    const NUR_BuiltinTypeInfo &part = builtinType(input->typeId),
                              &whole = builtinType(output->typeId);
    // A vec4 output may feed a vec2 input, as 2 <= 4 and both consist of floats. A vec2 cannot
    // feed a vec3, nor a vec4 an ivec2. A scalar output fails here, but equal types have passed
    // haveSameType() already.
    return whole.kind == NUR_TYPEKIND_VECTOR &&
           (part.kind == NUR_TYPEKIND_SCALAR || part.kind == NUR_TYPEKIND_VECTOR) &&
           part.componentTypeId == whole.componentTypeId &&
           part.componentCount <= whole.componentCount;
}

TZC_ERR tzc::checkPair(const NUR_Symbol* output, const NUR_Symbol* input) {
    const NUR_Shader* producer = shaderOf(output);
    const bool isVulkan = producer->clientKind == NUR_CLIENT_VK;
    if (!haveSameType(output, input) && !(isVulkan && readsPartOf(input, output))) {
        return refusePair(TZC_ERR_INTERFACE_MISMATCH, "type", output, input);
    }
    // The flags that both must have or both lack, by the rules of their language version.
    uint32_t alike = NUR_Shader_IsES20(shaderOf(input)) ? uint32_t{NUR_SYMFLAG_INVARIANT} : 0;
    if (!inputDecides(input) && !NUR_Shader_IsES31OrAbove(producer)) alike |= NUR_IOFLAG_SAMPLE;
    // With no bits in the mask the first test never refuses. Built-ins skip the comparison of
    // interpolation, but not that of the mask.
    if ((output->flags ^ input->flags) & alike ||
        (!isBuiltIn(input) && !areInterpolatedAlike(output, input))) {
        return refuseQualifiers(output, input);
    }
    // A shorter vector can pass the type test and still take fewer registers than its output. Both
    // sides later share one index, counted by the registers of the output, so the counts must be
    // equal.
    return regCountOf(output) == regCountOf(input)
               ? TZC_OK
               : refusePair(TZC_ERR_NO_MATCHING_OUTPUT, "size", output, input);
}
