// In OpenCL an image is read as its sampler says, and the chip keeps both in one descriptor. So an
// image that is read in several ways gets a *variant* for each, a uniform of its own. The image
// itself serves the first way, and leads to the others:
//
//     picture  ->  picture$sharp$glImage  ->  picture$smooth$glImage
//
// Each way is told by a number, the *value* of a sampler (TZC_SAMPLER_VALUE in tzc/image.h).
#include "hwpass/middle/images.h"
#include "hwpass/middle/sampler_source.h"
#include "hwpass/walks.h"
#include "nur/symbol/names.h"
#include "support/try.h"
#include "tzc/image.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// Null at the end of the list.
NUR_Symbol* variantBehind(const NUR_Symbol* variant) {
    const uint32_t id = variant->uniform->image.nextVariantId;
    return id == NUR_NONE ? nullptr : symbolAt(shaderOf(variant), id);
}

void bind(NUR_Symbol* variant, const NUR_Symbol* image, const NUR_Symbol* sampler, uint32_t value) {
    auto& record = variant->uniform->image;
    record.boundSampler = value;
    record.samplerId = sampler ? sampler->id : NUR_NONE;
    record.firstImageId = image->id;
}

TZC_ERR addVariant(NUR_Shader* shader, const NUR_Symbol* image, const NUR_Symbol* sampler,
                   uint32_t value, NUR_Symbol** outVariant) {
    const char* name = textAt(shader, image->nameId);
    uint32_t nameId, id;
    // One sampler may be used with both kinds of coordinates: then the value tells them apart.
    if (sampler)
        TZC_TRY(addFormattedString(shader, &nameId, "%s$%s$glImage", name,
                                   textAt(shader, sampler->nameId)));
    if (!sampler || NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_IMAGE_T, nameId)) {
        TZC_TRY(addFormattedString(shader, &nameId, "%s$%x$glImage", name, value));
    }
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_IMAGE_T, nameId, typeAt(shader, image->typeId),
                                 NUR_UNIFORM_GL_IMAGE_FOR_IMAGE_T, &id));
    NUR_Symbol* variant = *outVariant = symbolAt(shader, id);
    variant->flags |= NUR_SYMFLAG_COMPILER_GEN;
    variant->precision = image->precision;
    variant->addressSpace = NUR_ADDRSPACE_CONSTANT;
    variant->qualifier |= NUR_QUALIFIER_CONST;
    variant->uniform->image.desc = image->uniform->image.desc;
    return TZC_OK;
}

// Finds or makes the variant for this value. The sampler is null when the code has only the value.
TZC_ERR _tzcIMG_GetImageVariantForSampler(NUR_Shader* shader, NUR_Symbol* image,
                                          const NUR_Symbol* sampler, uint32_t value,
                                          NUR_Symbol** outVariant) {
    *outVariant = image;
    if (image->uniform->image.boundSampler == NUR_SAMPLER_UNBOUND) {
        bind(image, image, sampler, value);
        return TZC_OK;
    }
    const NUR_Symbol* last = nullptr;
    for (NUR_Symbol* variant = image; variant; variant = variantBehind(variant)) {
        *outVariant = variant;
        if (variant->uniform->image.boundSampler == value) return TZC_OK;
        last = variant;
    }
    TZC_TRY(addVariant(shader, image, sampler, value, outVariant));
    bind(*outVariant, image, sampler, value);
    last->uniform->image.nextVariantId = (*outVariant)->id;
    return TZC_OK;
}

// An IMG_READ has the sampler behind the coordinates, and an IMG_LOAD an offset between them. The
// vision extension's reads have other things there.
const NUR_Operand* samplerOperandOf(const NUR_Inst* read) {
    if (nurOpcodeIsVisionExtension(read->opcode)) return nullptr;
    const bool hasOffset = read->opcode != NUR_OP_IMG_READ && read->opcode != NUR_OP_IMG_READ_3D;
    const NUR_Operand* operand = sourceAt(read, hasOffset ? 3 : 2);
    return operand ? _tzcIMG_TraceSamplerSource(read, operand).operand : nullptr;
}

}  // namespace

TZC_ERR _tzcIMG_BindImageToSampler(NUR_Inst* read) {
    NUR_Symbol* image = imageIn(read);
    if (!image) return TZC_OK;
    const NUR_Operand* source = samplerOperandOf(read);
    const NUR_Symbol* sampler = uniformIn(source);
    if (sampler && sampler->kind != NUR_SYM_SAMPLER && sampler->kind != NUR_SYM_SAMPLER_T)
        sampler = nullptr;
    uint32_t value = sampler                                ? sampler->uniform->sampler.boundValue
                     : isOfKind(source, NUR_OPND_IMMEDIATE) ? source->immediate
                                                            : 0;
    if (value == NUR_SAMPLER_UNBOUND) value = 0;
    if (typeInfo(read->src[1]).flags & NUR_BUILTIN_INTEGER_OR_BOOL)
        value |= TZC_SAMPLER_INTEGER_COORDS;

    NUR_Symbol* variant;
    TZC_TRY(_tzcIMG_GetImageVariantForSampler(functionOf(read)->shader, image, sampler, value,
                                              &variant));
    if (variant != image) read->src[0]->symbol = variant;
    return TZC_OK;
}

}  // namespace tzc
