// The chip samples a texture by one number, while Vulkan binds images and samplers apart. Each
// *pair* that the shader uses becomes a sampler of its own:
//
//     sampler2D both = { picture, smooth }         a variable without a register
//     TEXLD  c, both, uv                           both is now a uniform that names the two
//
// The same walk replaces accesses to images that the chip cannot do: see images.cpp.
#include "hwpass/middle/samplers.h"

#include <algorithm>

#include "hwpass/middle/images.h"
#include "hwpass/middle/sampler_source.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// The image or sampler that one half of a pair, such as a parameter, has been given.
NUR_Symbol* _tzcHWP_TraceSamplerSymbol(const NUR_Inst* inst, NUR_Symbol* part, uint32_t kind) {
    if (!part || part->kind == kind) return part;
    NUR_Operand read = {};
    read.kind = NUR_OPND_SYMBOL;
    read.symbol = part;
    // A texture that comes with its own sampler, or a texel buffer, serves as the image too.
    NUR_Symbol* found = uniformIn(_tzcIMG_TraceSamplerSource(inst, &read).operand);
    return found && (found->kind == kind || found->kind == NUR_SYM_SAMPLER) ? found : nullptr;
}

// The sampler that stands for this pair already: of the same elements, if the two lie in arrays.
NUR_Symbol* findCombined(const NUR_Shader* shader, const NUR_Symbol* pair) {
    for (uint32_t id : idsOf(shader->uniforms)) {
        NUR_Symbol* known = symbolAt(shader, id);
        if (known->storageClass == NUR_UNIFORM_SAMPLED_IMAGE && known->imageId == pair->imageId &&
            known->samplerId == pair->samplerId && known->imageIndex == pair->imageIndex &&
            known->samplerIndex == pair->samplerIndex) {
            return known;
        }
    }
    return nullptr;
}

// Makes the sampler that stands for the pair. From then on its halves are only used through it.
TZC_ERR addCombined(NUR_Shader* shader, const NUR_Symbol* pair, NUR_Symbol* image,
                    NUR_Symbol* sampler, NUR_Symbol** outCombined) {
    uint32_t id;
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_SAMPLER, pair->nameId,
                                 typeAt(shader, pair->typeId), NUR_UNIFORM_SAMPLED_IMAGE, &id));
    NUR_Symbol* combined = *outCombined = symbolAt(shader, id);
    combined->flags |= NUR_UNIFLAG_USED | NUR_SYMFLAG_COMPILER_GEN;
    combined->precision = pair->precision;
    nurSymbolSetSampledImage(combined, image, pair->imageIndex, sampler, pair->samplerIndex);
    for (NUR_Symbol* part : {image, sampler}) {
        if (!part) continue;
        part->flags &= ~NUR_UNIFLAG_USED;
        if (part->kind == NUR_SYM_IMAGE) part->uniform->image.samplerId = id;
    }
    return TZC_OK;
}

// Whether the pair says otherwise than its image what is read: another number of dimensions, or
// floats for integers. What has no dimensions, such as an input attachment, may be read as any.
bool isReadAsOther(const NUR_BuiltinTypeInfo& read, const NUR_BuiltinTypeInfo& image) {
    constexpr uint32_t kDimensions =
        NUR_BUILTIN_IMAGE_1D | NUR_BUILTIN_IMAGE_2D | NUR_BUILTIN_IMAGE_3D | NUR_BUILTIN_IMAGE_CUBE;
    constexpr uint32_t kShift = 11;  // from the flag of a sampler to that of an image
    static_assert(NUR_BUILTIN_SAMPLER_1D >> kShift == NUR_BUILTIN_IMAGE_1D &&
                  NUR_BUILTIN_SAMPLER_CUBE >> kShift == NUR_BUILTIN_IMAGE_CUBE);
    const uint32_t dimensions = read.flags >> kShift & kDimensions;
    if (!dimensions || !(image.flags & kDimensions)) return false;
    const bool givesIntegers = *read.name == 'i' || *read.name == 'u';
    return dimensions != (image.flags & kDimensions) ||
           givesIntegers == ((image.flags & NUR_BUILTIN_IMAGE_FLOAT) != 0);
}

TZC_ERR checkPair(const NUR_Symbol* pair, const NUR_Symbol* image, const NUR_Symbol* sampler) {
    const char* stage = stageName(shaderOf(image));
    const auto typeOf = [&](const NUR_Symbol* symbol) -> const NUR_BuiltinTypeInfo& {
        return innermostType(shaderOf(image), symbol->typeId);
    };
    if (sampler && typeOf(sampler).typeId != NUR_TYPE_SAMPLER)
        return TZC_REFUSE(TZC_ERR_NOT_A_SAMPLER,
                          "'%s' of the %s stage takes for a sampler '%s', which is a texture too",
                          nameOf(pair), stage, nameOf(sampler));
    if (typeOf(image).typeId == NUR_TYPE_SAMPLER)
        return TZC_REFUSE(TZC_ERR_NOT_A_SAMPLER,
                          "'%s' of the %s stage takes for an image '%s', a sampler without one",
                          nameOf(pair), stage, nameOf(image));
    if (image->kind == NUR_SYM_IMAGE && isReadAsOther(typeOf(pair), typeOf(image)))
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage has the type %s, and its image '%s' the type %s",
                          nameOf(pair), stage, typeOf(pair).name, nameOf(image),
                          typeOf(image).name);
    for (const auto& [half, element] :
         {std::pair{image, pair->imageIndex}, {sampler, pair->samplerIndex}}) {
        if (!half || element == NUR_ELEMENT_BY_REGISTER || element < elementCountOf(half)) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_INDEX,
                          "'%s' of the %s stage names element %u of '%s', which has %u",
                          nameOf(pair), stage, element, nameOf(half), elementCountOf(half));
    }
    return TZC_OK;
}

// Makes a source that names a pair, which is a variable without a register, name its sampler. The
// operand keeps its type: a pair may be sampled with and without a comparison.
TZC_ERR combine(NUR_Shader* shader, const NUR_Inst* inst, NUR_Operand* source) {
    NUR_Symbol* pair = symbolIn(source) ? underlyingSymbol(source) : nullptr;
    if (!pair || pair->kind != NUR_SYM_VARIABLE || !(pair->flags & NUR_SYMFLAG_NO_VIRREG))
        return TZC_OK;
    NUR_Symbol* image =
        _tzcHWP_TraceSamplerSymbol(inst, NUR_Symbol_GetSeparateImage(shader, pair), NUR_SYM_IMAGE);
    NUR_Symbol* sampler = _tzcHWP_TraceSamplerSymbol(
        inst, NUR_Symbol_GetSeparateSampler(shader, pair), NUR_SYM_SAMPLER);
    const bool needsSampler = pair->samplerId != NUR_NONE;
    if (!image || (needsSampler && !sampler))
        return TZC_REFUSE(TZC_ERR_NOT_A_SAMPLER,
                          "'%s' of the %s stage has no %s: nurSymbolSetSampledImage takes a "
                          "NUR_SYM_IMAGE, and then a NUR_SYM_SAMPLER",
                          nameOf(pair), stageName(shader), image ? "sampler" : "image");
    // Each inlined call has a pair of its own, so what was found may stay in it.
    nurSymbolSetSampledImage(pair, image, pair->imageIndex, sampler, pair->samplerIndex);
    TZC_TRY(checkPair(pair, image, sampler));

    NUR_Symbol* combined = findCombined(shader, pair);
    if (!combined) TZC_TRY(addCombined(shader, pair, image, sampler, &combined));
    source->kind = NUR_OPND_SYMBOL;
    source->symbol = combined;
    return TZC_OK;
}

// Whether there is anything to make pairs of.
bool hasTextures(const NUR_Shader* shader) {
    return std::ranges::any_of(idsOf(shader->uniforms), [shader](uint32_t id) {
        return symbolAt(shader, id)->kind != NUR_SYM_UNIFORM;
    });
}

}  // namespace

// The uniforms of an image do not tell its levels and samples, so the driver needs the texture.
TZC_ERR tzc::getTextureAlone(NUR_Symbol* image, NUR_Symbol** outTexture) {
    NUR_Shader* shader = shaderOf(image);
    NUR_Symbol whole = {};
    TZC_TRY(addFormattedString(shader, &whole.nameId, "%s$Texture", textAt(shader, image->nameId)));
    // No instruction samples it, so the type says only how many there are.
    whole.typeId = NUR_TYPE_SAMPLER;
    const bool isArray = !isBuiltinType(image->typeId);
    if (isArray)
        TZC_TRY(NUR_Shader_AddArrayType(shader, NUR_TYPE_SAMPLER, elementCountOf(image),
                                        /*stride=*/0, &whole.typeId));
    nurSymbolSetSampledImage(&whole, image, isArray ? NUR_ELEMENT_BY_REGISTER : 0,
                             /*sampler=*/nullptr, /*samplerElement=*/0);
    *outTexture = findCombined(shader, &whole);
    if (*outTexture) return TZC_OK;
    TZC_TRY(addCombined(shader, &whole, image, /*sampler=*/nullptr, outTexture));
    // It counts as used, though nothing samples it.
    (*outTexture)->flags |= NUR_UNIFLAG_USED_IN_TEXTURE_SIZE;
    return TZC_OK;
}

void TZC_COMBSAMPLER_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MIDDLE;
}

uint32_t TZC_COMBSAMPLER_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_COMBSAMPLER_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const bool mayHavePairs = shader->clientKind == NUR_CLIENT_VK && hasTextures(shader);
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (isImageAccess(inst->opcode) || inst->opcode == NUR_OP_IMG_ADDR) {
            TZC_TRY(callLibraryIfNeeded(hwConfigOf(worker), inst));
            report(worker, TZC_PASS_SPOILS_DEF_USE);
        }
        if (!mayHavePairs) continue;
        for (NUR_Operand* source : AllSources(inst)) {
            const NUR_Symbol* before = symbolIn(source);
            TZC_TRY(combine(shader, inst, source));
            if (symbolIn(source) != before) report(worker, TZC_PASS_SPOILS_DEF_USE);
        }
    }
    dumpIfAsked(shader, "After Generating combined sampler");
    return TZC_OK;
}
