/*
 * One pass finds the stage whose outputs can be captured, a second warns of the lists that go
 * unused; linking goes on either way.
 */
#include "link/feedback_checks.h"

#include "nur/code/questions.h"
#include "nur/refusal.h"

using namespace tzc;

void tzc::warnOfIdleFeedback(Stages stages, const TZC_HW_CONFIG* hw) {
    const NUR_Shader* last = nullptr;  // which the rasterizer follows
    // The last match wins, so the stages must come in pipeline order.
    for (const NUR_Shader* shader : stages)
        if (shader->kind != NUR_SHADER_FRAGMENT && shader->kind != NUR_SHADER_COMPUTE)
            last = shader;
    for (const NUR_Shader* shader : stages) {
        if (feedbackIdsOf(shader).empty()) continue;
        const bool isCapable = tzcHW_HasFeature(hw, TZC_HW_STREAM_OUT);
        // With lists on vertex and geometry stages, a capable chip gets one warning, for vertex;
        // any other chip gets two.
        if (shader == last && isCapable) continue;
        TZC_WARN(TZC_ERR_INVALID_DATA, "transform feedback captures nothing of the %s stage%s",
                 stageName(shader),
                 isCapable ? ", which is not the last one before the fragment stage"
                           : ": the chip has no TZC_HW_STREAM_OUT");
    }
}
