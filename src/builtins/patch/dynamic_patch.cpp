// A driver learns at draw time what the chip cannot do for a shader, and says so in a list of
// directives. Each sees the code that those before it have made.
#include "builtins/library/caches.h"
#include "builtins/link/function.h"
#include "builtins/patch/directives.h"
#include "builtins/patch/opencl/opencl.h"
#include "config/gates.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"

using namespace tzc;

namespace {

// The kinds between have no name, and ask for nothing.
bool hasHandler(uint32_t kind) {
    return (kind >= ztPATCH_INPUT_CONVERSION && kind <= ztPATCH_DEPTH_COMPARISON) ||
           (kind >= ztPATCH_COLOR_FACTORING && kind <= ztPATCH_ALPHA_BLEND);
}

ztSTATUS applyToFragments(ztSHADER* shader, const ztPATCH_DIRECTIVE& directive) {
    switch (directive.kind) {
        case ztPATCH_OUTPUT_CONVERSION:
            return patch::convertOutput(shader, directive.outputConversion);
        case ztPATCH_COLOR_FACTORING:
            return patch::factorColor(shader, directive.colorFactoring);
        case ztPATCH_ALPHA_BLENDING:
            return patch::premultiplyColor(shader, directive.alphaBlending);
        case ztPATCH_DEPTH_BIAS:
            return patch::biasDepth(shader, directive.depthBias);
        case ztPATCH_REMOVE_ALPHA_ASSIGNMENT:
            patch::removeAlphaAssignments(shader, directive.removeAlphaAssignment);
            return ztSTATUS_OK;
        case ztPATCH_Y_FLIPPED_SHADER:
            return _ztPATCH_YFlipShader(shader, directive.yFlippedShader);
        case ztPATCH_SAMPLE_MASK:
            return patch::maskSamples(shader, directive.sampleMask);
        case ztPATCH_COLOR_KILL:
            return patch::killBlack(shader);
        case ztPATCH_ALPHA_BLEND:
            return patch::blendColor(shader, directive.alphaBlend);
        default:
            return ztSTATUS_OK;
    }
}

// An ignored directive is done before its payload is looked at, but a missing payload is a failure
// even where the stage would have made the directive idle. Past that test a handler may use its
// payload freely; the colour kill takes none.
ztSTATUS apply(ztSHADER* shader, const ztPATCH_DIRECTIVE& directive) {
    if (directive.kind == ztPATCH_IGNORED) return ztSTATUS_OK;
    if (!directive.payload && directive.kind != ztPATCH_COLOR_KILL) return ztSTATUS_FAILED;
    // The directive before this one may have left NOPs behind, so the code is packed for each and
    // not once for the list.
    TZC_TRY(ztSHADER_Pack(shader));
    switch (directive.kind) {
        case ztPATCH_INPUT_CONVERSION:
            return _ztPATCH_InputConversion(shader, directive.inputConversion);
        case ztPATCH_DEPTH_COMPARISON:
            return _ztPATCH_DepthComparison(shader, directive.depthComparison);
        case ztPATCH_NP2_TEXTURE:
            return patch::wrapCoordinates(shader, directive.np2Texture);
        case ztPATCH_GLOBAL_WORK_SIZE:
            return patch::linearizeWork(shader, directive.globalWorkSize);
        case ztPATCH_READ_IMAGE:
            return _ztPATCH_ReadImage(shader, directive.readImage);
        case ztPATCH_WRITE_IMAGE:
            return _ztPATCH_WriteImage(shader, directive.writeImage);
        case ztPATCH_Y_FLIPPED_TEXTURE:
            return patch::flipTexture(shader, directive.yFlippedTexture->uniform);
        case ztPATCH_CL_LONG_ULONG:
            return _ztPATCH_CLLongULong(shader, directive.longULong);
        case ztPATCH_TCS_INPUT_MISMATCH:
            if (shader->type != ztSHADER_TYPE_TCS) return ztSTATUS_OK;
            shader->inputPatchVertices = directive.tcsInputMismatch->inputVertices;
            shader->tcsInputVerticesPatched = true;
            return ztSTATUS_OK;
        default:
            // For another stage the remaining kinds are no error and change nothing.
            if (shader->type != ztSHADER_TYPE_FRAGMENT) return ztSTATUS_OK;
            return applyToFragments(shader, directive);
    }
}

// A directive with its place among those that have a handler; `status` means nothing until `apply`
// has run.
struct Step {
    const ztPATCH_DIRECTIVE* directive;
    uint32_t order;
    ztSTATUS status;

    // Those that name an instruction come first, and of them the last instruction: then nothing has
    // been inserted before the one that is meant.
    std::pair<int64_t, uint32_t> turn() const {
        // The payload is tested here because sorting comes before `apply`, which refuses a null
        // one.
        const bool namesInstruction =
            directive->kind == ztPATCH_CL_LONG_ULONG && directive->payload;
        // The smaller goes first: directives for the instructions 5 and 12 get -6 and -13, so 12
        // has its turn before 5. Even instruction 0 gets -1, ahead of the 0 of the ordinary ones.
        // With 64 bits a large number cannot overflow, and equal keys fall back on the order of
        // the list.
        return {namesInstruction ? -1 - int64_t{directive->longULong->instruction} : 0, order};
    }
};

// Collects the steps, runs them by `turn`, then reads their statuses in the driver's order. If a
// step cannot be stored, it returns before any directive has touched the code.
ztSTATUS applyAll(ztSHADER* shader, const ztPATCH_DIRECTIVE* list) {
    sl::Scratch<Step> steps;
    for (const ztPATCH_DIRECTIVE* directive : Chain(list)) {
        if (directive->kind == ztPATCH_CL_LONG_ULONG) shader->flags |= ztSHADER_FLAG_LONG_DIRECTIVE;
        if (hasHandler(directive->kind)) TZC_TRY(steps.push({directive, steps.size()}));
        if (!directive->kind || directive->kind > ztPATCH_ALPHA_BLEND)
            TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                     "a directive has the kind %u, which is no ztPATCH_KIND", directive->kind);
    }
    // Before any step links a function of the library: the kernel's own may have the same names.
    if (shader->flags & ztSHADER_FLAG_LONG_DIRECTIVE && ztGetCLCompiler() &&
        !failed(loadClPatch(shader, ztCL_PATCH_LONG)))
        _ztSHADER_FreeLibNames(shader, ztCLPatchLibs[ztCL_PATCH_LONG]);
    std::ranges::sort(steps, {}, &Step::turn);
    // A failure does not end this loop: the later directives still change the shader.
    for (Step& step : steps) step.status = apply(shader, *step.directive);

    // The first failure in the driver's order is reported, else the last status: a positive one is
    // an answer.
    std::ranges::sort(steps, {}, &Step::order);
    ztSTATUS status = ztSTATUS_OK;
    // Of the statuses OK, failure, failure the second is returned. A positive one followed by OK
    // gives OK, since the later overwrites it.
    for (const Step& step : steps) TZC_TRY(status = step.status);
    return status;
}

void dump(const ztSHADER* shader, const char* title) {
    if (ztSHADER_DumpCodeGenVerbose(shader)) sl::dumpShader(title, shader);
}

}  // namespace

ztSTATUS ztSHADER_DynamicPatch(ztSHADER* shader, ztPATCH_DIRECTIVE* list) {
    TZC_TRY(checkAlive(shader));
    dump(shader, "Before Dynamic Patche (recompile) Shader");
    if (list) sl::warnIfTooLate(shader, "directives");
    // The flag speaks for the present list alone, so what an earlier call left is removed before
    // `applyAll` reads it.
    shader->flags &= ~uint32_t{ztSHADER_FLAG_LONG_DIRECTIVE};
    // Kept and not returned at once, so that packing, the second dump and the release of the link
    // maps also follow a failure.
    const ztSTATUS status = applyAll(shader, list);
    const ztSTATUS packed = ztSHADER_Pack(shader);
    dump(shader, "Dynamic Patched (recompiled) Shader");
    ztSHADER_FreeLibLinkMaps(shader);
    // A failed directive outranks a failed packing. If neither failed, the directives' status is
    // returned, so that a positive answer is not lost.
    return failed(status) || !failed(packed) ? status : packed;
}
