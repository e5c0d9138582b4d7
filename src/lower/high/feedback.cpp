// Transform feedback captures outputs one behind the other. In place of a struct it captures the
// leaves. So that these do not get a buffer each where each output has one, the last leaf closes
// that of its struct. Of the outputs s, a struct of a and b, and t:
//
//                    captures          and begins the next buffer
//     bufferMode 1   s, t              behind each
//     bufferMode 0   s.a, s.b, t       behind s.b and t, with NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER
#include <algorithm>

#include "lower/high/expand.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

namespace tzc {

// *outLast becomes the last leaf.
static TZC_ERR captureLeavesOf(const NUR_Symbol* whole, NUR_IdList* captured,
                               NUR_Symbol** outLast) {
    NUR_Shader* shader = shaderOf(whole);
    for (uint32_t reg = symbolAt(shader, whole->redirectId)->firstVirReg; reg < whole->endVirReg;) {
        NUR_Symbol* leaf = *outLast = variableOf(NUR_Shader_FindVirRegSymbol(shader, reg));
        leaf->flags2 &= ~NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
        TZC_TRY(NUR_IdList_Add(captured, leaf->id));
        reg += NUR_Symbol_GetVirRegCount(shader, leaf);
    }
    return TZC_OK;
}

TZC_ERR captureLeaves(NUR_Shader* shader) {
    NUR_TransformFeedbackInfo& feedback = shader->transformFeedback;
    const auto isStruct = [&](uint32_t id) {
        return holdsStructs(shader, symbolAt(shader, id)->typeId);
    };
    if (!feedback.varyings || std::ranges::none_of(idsOf(*feedback.varyings), isStruct))
        return TZC_OK;
    NUR_IdList* captured = nullptr;
    TZC_TRY(NUR_IdList_Init(&shader->pool.mm, feedback.varyings->count, &captured));
    for (const uint32_t id : idsOf(*feedback.varyings)) {
        NUR_Symbol* last = symbolAt(shader, id);
        const uint32_t closesBuffer = last->flags2 & NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
        TZC_TRY(isStruct(id) ? captureLeavesOf(last, captured, &last)
                             : NUR_IdList_Add(captured, id));
        last->flags2 |= feedback.bufferMode ? +NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER : closesBuffer;
    }
    // A buffer for each varying has become one that ends behind it.
    if (feedback.bufferMode) feedback.strides = nullptr;
    feedback.bufferMode = 0;
    feedback.varyings = captured;
    // Only legacy shaders capture parts of outputs, and they come without structs.
    if (feedback.regInfos) feedback.regInfos->count = 0;
    return TZC_OK;
}

}  // namespace tzc
