#include "driver/vertex_checks.h"

#include "driver/primitive_checks.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/shader/stage_layout.h"
#include "nur/shader/state.h"

using namespace tzc;

namespace {

// `what` are its primitives, and `count` is how many vertices each has.
TZC_ERR checkVertices(const NUR_Shader* shader, const char* what, uint32_t count) {
    if (shader->state->inputVerticesRead <= count) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_INDEX,
                      "the %s stage reads vertex %u, and its %s have %u vertices",
                      stageName(shader), shader->state->inputVerticesRead - 1, what, count);
}

// Code that asks how many vertices a patch has may name others for larger ones.
TZC_ERR checkPatchVertices(NUR_Shader* shader) {
    return asksForVertexCount(shader)
               ? TZC_OK
               : checkVertices(shader, "patches", shader->layout.tess.inputVertexCount);
}

// The language lets it name any vertex that a patch can have.
void warnOfVerticesRead(const NUR_Shader* evaluation) {
    const uint32_t count = evaluation->layout.tess.inputVertexCount;
    if (evaluation->state->inputVerticesRead > count)
        TZC_WARN(TZC_ERR_INVALID_INDEX,
                 "the tessellation evaluation stage reads vertex %u, and its patches "
                 "have %u vertices",
                 evaluation->state->inputVerticesRead - 1, count);
}

// The control stage is for patches of one size. If the driver has not said which, the code needs so
// many as it names.
TZC_ERR checkPatchSize(const NUR_Shader* control, uint32_t most) {
    if (control->flags & NUR_SHADERFLAG_PER_PATCH_LAYOUT) return TZC_OK;
    const uint32_t taken = control->layout.tess.inputVertexCount;
    if (most && taken > most) {
        return TZC_REFUSE(TZC_ERR_INVALID_INDEX,
                          "the tessellation control stage reads vertex %u, and a patch has at most "
                          "%u vertices",
                          taken - 1, most);
    }
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "nurShaderSetInputVertexCount has not said how many vertices the patches "
             "of the pipeline have: the program is for patches of %u",
             taken);
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::checkVerticesRead(NUR_Shader* shader, uint32_t mostPatchVertices) {
    switch (shader->kind) {
        case NUR_SHADER_GEOMETRY:
            return checkVertices(shader, "primitives",
                                 verticesPerPrimitive(shader->layout.geometry.inputPrimitive));
        case NUR_SHADER_TC:
            if (wasLegacy(shader)) return TZC_OK;
            TZC_TRY(checkPatchSize(shader, mostPatchVertices));
            return checkPatchVertices(shader);
        case NUR_SHADER_TE:
            // One that is compiled alone may not know.
            if (!shader->layout.tess.inputVertexCount) return TZC_OK;
            if (!wasLegacy(shader)) return checkPatchVertices(shader);
            if (!asksForVertexCount(shader)) warnOfVerticesRead(shader);
            return TZC_OK;
        default:
            return TZC_OK;
    }
}

void tzc::warnOfUnknownPatch(const NUR_Shader* evaluation) {
    if (wasLegacy(evaluation) || evaluation->layout.tess.inputVertexCount) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "the tessellation evaluation stage does not know how many vertices a "
             "patch has: its control stage belongs into the same request, or "
             "nurShaderSetInputVertexCount says it");
}
