/*
 * Compares a shader that already stands above its front end's level with the request that takes it
 * further. checkEarlierCompile leads: it first refuses what the code so far cannot honour, such as
 * bounds that do not fit the flags, bindings or constant values, and then warns of numbers that
 * have changed. The warnings set the record from compiledFor against the current chip and layout,
 * and stop no compile. The pipeline asks once, before its first pass.
 */
#include "driver/earlier_compile.h"

#include <algorithm>

#include "analysis/address_origins.h"
#include "driver/primitive_checks.h"
#include "hwpass/walks.h"
#include "lower/high/expand.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"

using namespace tzc;

namespace {

// The way to NUR_LEVEL_LOW gives addresses their bounds, or leaves these out for good. Each access
// by the address of a block shows it.
TZC_ERR checkBounds(const NUR_Shader* shader, uint32_t compileFlags) {
    if (shader->level < NUR_LEVEL_LOW) return TZC_OK;
    const bool wantsBounds = compileFlags & TZC_COMPILE_ROBUST_ACCESS;
    for (const NUR_Inst* inst : AllInsts(shader)) {
        // Only accesses through the address of a uniform tell anything; other instructions give
        // null here and are passed over.
        const NUR_Symbol* address = takesAddress(inst->opcode) ? uniformIn(inst->src[0]) : nullptr;
        if (!address || address->flags & NUR_SYMFLAG_COMPILER_GEN || !holdsBounds(address))
            continue;
        // The swizzle is the trace that bounds leave: XYZZ reads the address from x and its limits
        // from y and z.
        const bool hasBounds = inst->src[0]->swizzle == NUR_SWIZZLE_XYZZ;
        // The first access that qualifies settles it for the whole shader, so a match ends the
        // search.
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
        // Ids may lead to no symbol, and uniforms that the compiler made carry no value from the
        // client.
        if (uniform && uniform->kind == NUR_SYM_UNIFORM &&
            !(uniform->flags & NUR_SYMFLAG_COMPILER_GEN))
            TZC_TRY(checkValueOf(uniform));
    }
    return TZC_OK;
}

void warnOfOtherChip(const NUR_Shader* shader, const ztHW_CAPS& caps) {
    const CompiledFor& known = compiledFor(shader);
    if (known.chipModel == caps.chipModel && known.chipRevision == caps.chipRevision) return;
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
             "the %s stage was compiled up to a level for revision 0x%x of the chip 0x%x, and is "
             "compiled on for revision 0x%x of the chip 0x%x",
             stageName(shader), known.chipRevision, known.chipModel, caps.chipRevision,
             caps.chipModel);
}

// The expansion has put the size into the code. In a group of one row, gl_LocalInvocationIndex is
// x, whatever size that has.
void warnOfOtherGroupSize(NUR_Shader* shader) {
    const uint32_t* known = compiledFor(shader).layout.compute.groupSize;
    const uint32_t* size = shader->layout.compute.groupSize;
    const auto reads = [shader](uint32_t nameId) {
        return NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, nameId) != nullptr;
    };
    // Judged by the new size: going from 8 x 1 x 1 to 16 x 1 x 1 leaves the index equal to x, but
    // 4 x 2 x 1 needs the row length.
    const bool hasRows = size[1] > 1 || size[2] > 1;
    if (std::equal(known, known + 3, size) ||
        (!reads(NUR_NAME_GL_WORK_GROUP_SIZE) &&
         !(hasRows && reads(NUR_NAME_GL_LOCAL_INVOCATION_INDEX))))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the compute stage was compiled up to a level for work groups of %u x %u x %u, and "
             "nurShaderSetWorkGroupSize has made them %u x %u x %u since",
             known[0], known[1], known[2], size[0], size[1], size[2]);
}

// The way to NUR_LEVEL_LOW puts it into the code.
void warnOfOtherPatchSize(const NUR_Shader* shader) {
    const uint32_t known = compiledFor(shader).layout.tess.inputVertexCount;
    const uint32_t count = shader->layout.tess.inputVertexCount;
    // Below NUR_LEVEL_LOW the count is not in the code yet, so a change from 3 to 4 still takes
    // effect.
    if (shader->level < NUR_LEVEL_LOW || known == count || !asksForVertexCount(shader)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the %s stage was compiled up to a level with %u for gl_PatchVerticesIn, and gets "
             "patches of %u vertices",
             stageName(shader), known, count);
}

}  // namespace

bool tzc::wasCompiledBefore(const NUR_Shader* shader) {
    // Front ends for Vulkan deliver NUR_LEVEL_HIGH and others NUR_LEVEL_HIGH_EXPANDED, so only a
    // level beyond that shows an earlier compile.
    return shader->level >
           (shader->clientKind == NUR_CLIENT_VK ? +NUR_LEVEL_HIGH : +NUR_LEVEL_HIGH_EXPANDED);
}

TZC_ERR tzc::checkEarlierCompile(NUR_Shader* shader, const TZC_COMPILE_PARAM* request) {
    if (!wasCompiledBefore(shader) || wasLegacy(shader)) return TZC_OK;
    TZC_TRY(checkBounds(shader, request->compileFlags));
    TZC_TRY(checkLateLayout(shader, request->resourceLayout));
    TZC_TRY(checkLateValues(shader));
    // The checks above read the shader itself; those below need the record, and without one there
    // is nothing to compare.
    if (!compiledFor(shader).isKnown) return TZC_OK;
    warnOfOtherChip(shader, request->systemContext->hwConfig->caps);
    // Then neither the group size nor the patch size is compared.
    if (compiledFor(shader).leavesSizeUnread) return TZC_OK;
    if (shader->kind == NUR_SHADER_COMPUTE) warnOfOtherGroupSize(shader);
    if (shader->kind == NUR_SHADER_TC || shader->kind == NUR_SHADER_TE)
        warnOfOtherPatchSize(shader);
    return TZC_OK;
}
