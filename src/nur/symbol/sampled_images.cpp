// The halves of a sampled image, which is a variable that stands for an image and a sampler that
// are bound apart (nurSymbolSetSampledImage); and what operations each element of a resource
// serves, which such a variable passes on to its halves.
#include <algorithm>

#include "nur/views.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/function.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

// ---- the halves

// A half that is a local symbol lies in the table of the function `functionId`.
static NUR_Symbol* separatePart(const NUR_Shader* shader, uint32_t symbolId, uint32_t functionId) {
    if (symbolId == NUR_NONE) return nullptr;
    if (functionId == NUR_NONE) return symbolAt(shader, symbolId);
    const NUR_Symbol* function = symbolAt(shader, functionId);
    if (!function || function->kind != NUR_SYM_FUNCTION || !function->function) return nullptr;
    return NUR_Function_GetSymFromId(function->function, symbolId | NUR_ID_LOCAL);
}

NUR_Symbol* NUR_Symbol_GetSeparateSampler(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    return separatePart(shader, symbol->samplerId, symbol->samplerFunctionId);
}
NUR_Symbol* NUR_Symbol_GetSeparateImage(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    return separatePart(shader, symbol->imageId, symbol->functionId);  // the image's function
}

// ---- operations

namespace {

constexpr uint32_t kAllElements = UINT32_MAX;

TZC_ERR ensureMasks(NUR_Shader* shader, NUR_Uniform* uniform) {
    if (uniform->resOpMasks) return TZC_OK;
    const NUR_Symbol* symbol = symbolAt(shader, uniform->symbolId);
    const uint32_t count = symbol ? std::max(elementCountOf(symbol), 1u) : 1;
    uniform->resOpMasks = allocArray<uint32_t>(&shader->pool.mm, count);
    if (!uniform->resOpMasks) return TZC_ERR_OUT_OF_MEMORY;
    uniform->resOpMaskCount = count;
    return TZC_OK;
}

// Notes an operation in one half of a sampled image, which may be an array. The pair itself says
// which element it has, or that a register chooses it; then `chosen` is that element, or all.
TZC_ERR setInHalf(NUR_Shader* shader, const NUR_Symbol* half, uint32_t resOpType, uint16_t fixed,
                  uint32_t chosen) {
    if (!half || !hasUniform(half) || !half->uniform) return TZC_OK;
    const bool isChosen = fixed == NUR_ELEMENT_BY_REGISTER;
    return NUR_Uniform_SetResOpBits(shader, half->uniform, resOpType, isChosen ? chosen : fixed);
}

}  // namespace

TZC_ERR NUR_Uniform_SetResOpBits(NUR_Shader* shader, NUR_Uniform* uniform, uint32_t resOpType,
                                 uint32_t elementIndex) {
    if (resOpType >= 32) return TZC_ERR_INVALID_ARGUMENT;
    TZC_TRY(ensureMasks(shader, uniform));
    for (uint32_t i = 0; i < uniform->resOpMaskCount; ++i) {
        if (elementIndex == kAllElements || elementIndex == i) {
            uniform->resOpMasks[i] |= 1u << resOpType;
        }
    }
    const NUR_Symbol* symbol = symbolAt(shader, uniform->symbolId);
    if (!symbol || symbol->storageClass != NUR_UNIFORM_SAMPLED_IMAGE) return TZC_OK;
    // Where registers choose both halves, the pair has the index sampler * imageCount + image.
    const NUR_Symbol* image = NUR_Symbol_GetSeparateImage(shader, symbol);
    const bool isChosen = image && symbol->imageIndex == NUR_ELEMENT_BY_REGISTER;
    const uint32_t imageCount = isChosen ? std::max(elementCountOf(image), 1u) : 1;
    const bool isAny = elementIndex == kAllElements;
    TZC_TRY(setInHalf(shader, image, resOpType, symbol->imageIndex,
                      isAny ? kAllElements : elementIndex % imageCount));
    return setInHalf(shader, NUR_Symbol_GetSeparateSampler(shader, symbol), resOpType,
                     symbol->samplerIndex, isAny ? kAllElements : elementIndex / imageCount);
}

// Adds what the source's first element serves to this element, or to the first if there is none.
TZC_ERR NUR_Uniform_MergeResOpBits(NUR_Shader* shader, const NUR_Uniform* source,
                                   uint32_t elementIndex, NUR_Uniform* destination) {
    if (!source->resOpMasks) return TZC_OK;
    TZC_TRY(ensureMasks(shader, destination));
    const uint32_t index = elementIndex < destination->resOpMaskCount ? elementIndex : 0;
    destination->resOpMasks[index] |= source->resOpMasks[0];
    return TZC_OK;
}
