// A library's function may take more arguments than the front end has declared and passes:
//
//     declared          textureSize(sampler, int lod)
//     in the library    textureSize(sampler, ivec3 size, ivec4 levels, int lod)
//
// So addArguments() first completes the declaration, sl::copyFunction gives it the library's code,
// and completeCalls() makes the calls pass what is new.
#include "builtins/link/function.h"

#include "builtins/link/kinds.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"

using namespace tzc;

namespace {

bool interpolates(uint32_t kind) {
    return kind >= ztFUNCTION_KIND_INTERPOLATE_AT_CENTROID &&
           kind <= ztFUNCTION_KIND_INTERPOLATE_AT_OFFSET;
}

ztSTATUS addArguments(ztSHADER* shader, const ztFUNCTION* original, ztFUNCTION* declared) {
    const uint32_t kind = declared->kind;
    if (declared->argumentCount >= original->argumentCount) return ztSTATUS_OK;  // it takes no more
    if (patch::takesLevelSizes(kind))
        return _ztLIB_AddLevelBaseSizeArgs(shader, declared, patch::takesLevelRange(kind));
    return interpolates(kind) ? patch::addSampleArguments(shader, declared, kind) : ztSTATUS_OK;
}

ztSTATUS completeCalls(ztSHADER* shader, ztSHADER* library, const ztFUNCTION* function,
                       uint32_t kind) {
    if (kind <= ztFUNCTION_KIND_LIBRARY) return ztSTATUS_OK;
    // Calls are followed back through the application's functions, up to those that are marked here
    // as recursive.
    TZC_TRY(ztSHADER_Pack(shader));
    TZC_TRY(ztSHADER_AnalyzeFunctions(shader, /*checkMain=*/false));
    if (patch::readsLevelSizes(kind)) return _ztLIB_PassLevelBaseSize(shader, function, kind);
    if (kind == ztFUNCTION_KIND_IMAGE_SIZE) return patch::passImageSizes(shader, function);
    if (kind == ztFUNCTION_KIND_IMAGE_LOAD || kind == ztFUNCTION_KIND_IMAGE_STORE)
        return patch::chooseImageVariants(shader, library, function);
    return interpolates(kind) ? patch::passSampleArguments(shader, function, kind) : ztSTATUS_OK;
}

// A library that only declares a function cannot give it either.
const ztFUNCTION* findLinkable(const ztSHADER* library, const char* name) {
    const ztFUNCTION* original = sl::functionByName(library, name);
    return original && original->codeLength ? original : nullptr;
}

}  // namespace

ztSTATUS _ztSHADER_CopyLibFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                   ztFUNCTION** out) {
    if (out) *out = nullptr;
    const ztFUNCTION* original = findLinkable(library, name);
    if (!original) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    ztFUNCTION* function = sl::functionByName(shader, name);
    if (function && function->codeLength) return sl::give(out, function);

    // The copy gets the original's kind, so that of the declaration is kept here.
    const uint32_t kind = function ? function->kind : uint32_t{ztFUNCTION_KIND_NORMAL};
    // Each callee comes back here. That ends, as a function has its length before its callees come.
    const sl::CopyRules rules = {
        .prepare = addArguments, .linkCallee = ztSHADER_LinkLibFunction, .movesConstants = true};
    ztSTATUS status = sl::copyFunction(shader, library, name, rules, &function);
    if (!failed(status)) status = completeCalls(shader, library, function, kind);
    if (!failed(status)) return sl::give(out, function);

    // The next link would take what is half done for done.
    const ztFUNCTION* begun = sl::functionByName(shader, name);
    if (begun && begun->codeLength) shader->notStagesRelatedLinkError = status;
    return status;
}

ztSTATUS ztSHADER_LinkLibFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                  ztFUNCTION** out) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkAlive(library));
    if (!name) return ztSTATUS_INVALID_ARGUMENT;
    if (!findLinkable(library, name))
        ztoOS_Print("Error: Failed to link unsatified function %s to shader (id:%d)", name,
                    shader->id);
    return _ztSHADER_CopyLibFunction(shader, library, name, out);
}

ztSTATUS _ztSHADER_FindOrLinkLibFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                         ztFUNCTION** out) {
    ztFUNCTION* own = sl::functionByName(shader, name);
    if (own && own->codeLength) return sl::give(out, own);
    return ztSHADER_LinkLibFunction(shader, library, name, out);
}

void _ztSHADER_FreeLibNames(ztSHADER* shader, const ztSHADER* library) {
    for (ztFUNCTION* function : functionsOf(shader))
        if (function->codeLength && sl::functionByName(library, sl::nameOf(function)))
            function->name[0] = '#';
}

ztSTATUS _ztSHADER_AddLibraryConstantMemory(ztSHADER* shader, const ztSHADER* library) {
    if (!(shader->flags & ztSHADER_FLAG_LIBRARY_CONSTANTS)) return ztSTATUS_OK;
    TZC_TRY(ztSHADER_AddConstantMemorySize(shader, library->constantMemorySize,
                                           library->constantMemory));
    shader->flags &= ~uint32_t{ztSHADER_FLAG_LIBRARY_CONSTANTS};
    return ztSTATUS_OK;
}
