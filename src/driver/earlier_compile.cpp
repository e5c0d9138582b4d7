#include "driver/earlier_compile.h"

#include "analysis/address_origins.h"
#include "hwpass/walks.h"
#include "lower/high/expand.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"

using namespace tzc;

namespace {

// The way to NUR_LEVEL_LOW gives addresses their bounds, or leaves these out for good. Each access
// by the address of a block shows it.
TZC_ERR checkBounds(const NUR_Shader* shader, uint32_t compileFlags) {
    if (shader->level < NUR_LEVEL_LOW) return TZC_OK;
    const bool wantsBounds = compileFlags & TZC_COMPILE_ROBUST_ACCESS;
    for (const NUR_Inst* inst : AllInsts(shader)) {
        const NUR_Symbol* address = takesAddress(inst->opcode) ? uniformIn(inst->src[0]) : nullptr;
        if (!address || address->flags & NUR_SYMFLAG_COMPILER_GEN || !holdsBounds(address))
            continue;
        const bool hasBounds = inst->src[0]->swizzle == NUR_SWIZZLE_XYZZ;
        if (hasBounds == wantsBounds) break;
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the %s stage was compiled up to a level %s TZC_COMPILE_ROBUST_ACCESS, "
                          "and is compiled on %s it",
                          stageName(shader), hasBounds ? "with" : "without",
                          wantsBounds ? "with" : "without");
    }
    return TZC_OK;
}

// What the expansion looks at, if it knows the layout.
TZC_ERR checkLateLayout(const NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT* layout) {
    if (!layout || shader->clientKind != NUR_CLIENT_VK) return TZC_OK;
    warnOfLostReads(shader, *layout);
    return checkBindings(shader, *layout);
}

// Specialisation constants may come only now.
TZC_ERR checkLateValues(const NUR_Shader* shader) {
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* uniform = symbolAt(shader, id);
        if (uniform && uniform->kind == NUR_SYM_UNIFORM &&
            !(uniform->flags & NUR_SYMFLAG_COMPILER_GEN))
            TZC_TRY(checkValueOf(uniform));
    }
    return TZC_OK;
}

}  // namespace

bool tzc::wasCompiledBefore(const NUR_Shader* shader) {
    return shader->level >
           (shader->clientKind == NUR_CLIENT_VK ? +NUR_LEVEL_HIGH : +NUR_LEVEL_HIGH_EXPANDED);
}

TZC_ERR tzc::checkEarlierCompile(const NUR_Shader* shader, const TZC_COMPILE_PARAM* request) {
    if (!wasCompiledBefore(shader) || wasLegacy(shader)) return TZC_OK;
    TZC_TRY(checkBounds(shader, request->compileFlags));
    TZC_TRY(checkLateLayout(shader, request->resourceLayout));
    return checkLateValues(shader);
}
