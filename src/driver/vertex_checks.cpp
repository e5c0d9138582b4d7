#include "driver/vertex_checks.h"

#include "driver/primitive_checks.h"
#include "nur/code/questions.h"
#include "nur/refusal.h"
#include "nur/shader/stage_layout.h"
#include "nur/shader/state.h"

using namespace tzc;

namespace {

// The language knows how many vertices its primitives have.
TZC_ERR checkVertices(const NUR_Shader* geometry) {
    const uint32_t count = verticesPerPrimitive(geometry->layout.geometry.inputPrimitive);
    if (geometry->state->inputVerticesRead <= count) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_INDEX,
                      "the geometry stage reads vertex %u, and its primitives have %u vertices",
                      geometry->state->inputVerticesRead - 1, count);
}

// The language lets it name any vertex that a patch can have. Of a stage that came as NUR the
// register allocator warns, if the code is still there.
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
            return checkVertices(shader);
        case NUR_SHADER_TC:
            return wasLegacy(shader) ? TZC_OK : checkPatchSize(shader, mostPatchVertices);
        case NUR_SHADER_TE:
            // One that is compiled alone may not know how many there are.
            if (wasLegacy(shader) && shader->layout.tess.inputVertexCount &&
                !asksForVertexCount(shader))
                warnOfVerticesRead(shader);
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
