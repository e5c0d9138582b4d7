// What link points say of a shader's resources, and the companions that serve these. The driver
// finds a companion in the profile, beside the resource that it is linked to.
#include "builtins/nur_link/link.h"
#include "hwpass/middle/sampler_queries.h"
#include "hwpass/middle/sampler_source.h"
#include "hwpass/walks.h"
#include "nur/symbol/names.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

template <class Predicate>
NUR_Symbol* findUniform(const NUR_Shader* shader, Predicate holds) {
    for (const uint32_t id : idsOf(shader->uniforms)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (symbol && hasUniform(symbol) && holds(symbol)) return symbol;
    }
    return nullptr;
}

NUR_Uniform* findByKey(const NUR_Shader* shader, uint32_t kind, uint32_t openClKind, uint32_t key) {
    const NUR_Symbol* found = findUniform(shader, [&](const NUR_Symbol* symbol) {
        return (symbol->kind == kind || symbol->kind == openClKind) &&
               symbol->uniform->bindingKey == key;
    });
    return found ? found->uniform : nullptr;
}

struct Companion {
    const char* suffix;
    uint32_t kind;
    uint32_t uniformKind;
    uint32_t typeId;
    uint32_t tag;
};

TZC_ERR getCompanion(const NUR_Symbol* owner, const Companion& wanted, NUR_Symbol** outCompanion) {
    NUR_Shader* shader = shaderOf(owner);
    uint32_t nameId, id;
    TZC_TRY(
        addFormattedString(shader, &nameId, "%s%s", textAt(shader, owner->nameId), wanted.suffix));
    const TZC_ERR err = NUR_Shader_AddSymbol(
        shader, wanted.kind, nameId, typeAt(shader, wanted.typeId), wanted.uniformKind, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    NUR_Symbol* companion = *outCompanion = symbolAt(shader, id);
    if (err) return TZC_OK;
    companion->flags |= NUR_SYMFLAG_COMPILER_GEN | NUR_UNIFLAG_USED;
    companion->precision = owner->precision;
    companion->qualifier = owner->qualifier;
    companion->addressSpace = owner->addressSpace;
    companion->layoutFlags = owner->layoutFlags & NUR_LAYOUT_HAS_IMAGE_FORMAT;
    companion->imageFormat = owner->imageFormat;
    companion->uniform->linkedSymbol = owner->id;
    companion->uniform->companionTag = wanted.tag;
    return TZC_OK;
}

}  // namespace

NUR_Symbol* tzc::resourceIn(const NUR_Inst* inst, const NUR_Operand* source) {
    return uniformIn(_tzcIMG_TraceSamplerSource(inst, source).operand);
}

TZC_ERR tzc::getExtraLayer(NUR_Symbol* resource, uint32_t tag, NUR_Symbol** outLayer) {
    resource = ownerOfCompanions(resource);
    return getCompanion(
        resource, {"$ExtraLayer", resource->kind, NUR_UNIFORM_EXTRA_LAYER, resource->typeId, tag},
        outLayer);
}

TZC_ERR tzc::getTexelBufferImage(NUR_Symbol* sampler, uint32_t tag, NUR_Symbol** outImage) {
    NUR_Shader* shader = shaderOf(sampler);
    uint32_t typeId = NUR_TypeId_ConvertSamplerTypeToImageType(
        shader, innermostType(shader, sampler->typeId).typeId);
    const uint32_t flags = builtinType(typeId).flags;
    if (!isBuiltinType(sampler->typeId))
        TZC_TRY(NUR_Shader_AddArrayType(shader, typeId, elementCountOf(sampler), /*stride=*/0,
                                        &typeId));
    TZC_TRY(getCompanion(
        sampler,
        {"$TexelBufferToImage", NUR_SYM_IMAGE, NUR_UNIFORM_TEXEL_BUFFER_TO_IMAGE, typeId, tag},
        outImage));
    nurSymbolSetImageFormat(*outImage, flags & NUR_BUILTIN_IMAGE_SIGNED     ? NUR_IMAGE_RGBA32I
                                       : flags & NUR_BUILTIN_IMAGE_UNSIGNED ? NUR_IMAGE_RGBA32UI
                                                                            : NUR_IMAGE_RGBA32F);
    sampler->uniform->sampler.texelBufferSamplerId = (*outImage)->id;
    sampler->uniform->flags |= NUR_UNIREC_BUFFER;
    return TZC_OK;
}

TZC_ERR tzc::getCompanionElement(const NUR_Inst* inst, const NUR_Operand* source,
                                 NUR_Symbol* companion, Value* outElement) {
    const uint32_t typeId = innermostType(shaderOf(companion), companion->typeId).typeId;
    const SamplerSource found = _tzcIMG_TraceSamplerSource(inst, source);
    if (found.choice) {
        // Behind the owner's `LDARR s, samplers, i`, where i is what it was:
        // `LDARR element, companion, i`.
        Emitter code = Emitter::after(found.choice);
        *outElement = code.op(NUR_OP_LDARR, typeId, {Value(companion, typeId), found.index});
        return code.finish();
    }
    NUR_Operand element = Value(companion, typeId).operand();
    element.indexWord = found.operand->indexWord;
    *outElement = &element;
    return TZC_OK;
}

TZC_ERR tzcLinkBindImageFormats(NUR_Shader* shader, const TZC_LIB_LINK_POINT* point) {
    const auto& given = point->data.imageFormats;
    for (const auto& [key, format] : std::span(given.formats, given.formatCount)) {
        if (NUR_Uniform* image = findByKey(shader, NUR_SYM_IMAGE, NUR_SYM_IMAGE_T, key))
            image->image.desc = format;
    }
    for (const auto& [key, value] : std::span(given.values, given.valueCount)) {
        if (NUR_Uniform* sampler = findByKey(shader, NUR_SYM_SAMPLER, NUR_SYM_SAMPLER_T, key))
            sampler->sampler.boundValue = value;
    }
    return TZC_OK;
}

TZC_ERR tzcLinkSetResourceValue(const TZC_LIB_LINK_POINT* point, NUR_Shader* shader) {
    const auto& given = point->data.resourceValue;
    NUR_Symbol* resource = findUniform(shader, [&](const NUR_Symbol* symbol) {
        return symbol->descriptorSet == static_cast<int32_t>(given.set) &&
               symbol->binding == static_cast<int32_t>(given.binding);
    });
    if (!resource) return TZC_OK;
    resource->imageFormat = given.value;
    if (given.value) resource->layoutFlags |= NUR_LAYOUT_HAS_IMAGE_FORMAT;
    return TZC_OK;
}
