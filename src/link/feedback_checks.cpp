#include "link/feedback_checks.h"

#include "nur/code/questions.h"
#include "nur/refusal.h"

using namespace tzc;

namespace {

TZC_ERR checkList(const NUR_Shader* shader, std::span<const uint32_t> ids) {
    const int32_t mode = shader->transformFeedback.bufferMode;
    if (mode != 0 && mode != 1)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "transform feedback of the %s stage has the bufferMode %d, of 0 and 1",
                          stageName(shader), mode);
    for (auto id = ids.begin(); id != ids.end(); ++id)
        if (std::find(ids.begin(), id, *id) != id)
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "transform feedback captures the output '%s' of the %s stage twice",
                              nameOf(symbolAt(shader, *id)), stageName(shader));
    return TZC_OK;
}

}  // namespace

bool tzc::isCaptured(const NUR_Shader* shader, uint32_t outputId) {
    const std::span<const uint32_t> ids = feedbackIdsOf(shader);
    return std::ranges::find(ids, outputId) != ids.end();
}

TZC_ERR tzc::checkFeedbackLists(Stages stages, const TZC_HW_CONFIG* hw) {
    const NUR_Shader* last = nullptr;  // which the rasterizer follows
    for (const NUR_Shader* shader : stages)
        if (shader->kind != NUR_SHADER_FRAGMENT && shader->kind != NUR_SHADER_COMPUTE)
            last = shader;
    for (const NUR_Shader* shader : stages) {
        const std::span<const uint32_t> ids = feedbackIdsOf(shader);
        if (ids.empty()) continue;
        TZC_TRY(checkList(shader, ids));
        const bool isCapable = tzcHW_HasFeature(hw, TZC_HW_STREAM_OUT);
        if (shader == last && isCapable) continue;
        TZC_WARN(TZC_ERR_INVALID_DATA, "transform feedback captures nothing of the %s stage%s",
                 stageName(shader),
                 isCapable ? ", which is not the last one before the fragment stage"
                           : ": the chip has no TZC_HW_STREAM_OUT");
    }
    return TZC_OK;
}
