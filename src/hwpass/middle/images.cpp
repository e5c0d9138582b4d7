// In OpenCL an image is read as its sampler says, and the chip keeps both in one descriptor: an
// image that is read with several samplers gets a variant for each. What the chip cannot read or
// write in that way becomes a call of a library function.
//
// Images of graphics shaders have no sampler. On chips without instructions for them, each access
// becomes an intrinsic function: see _tzcIMG_ReplaceWithIntrinsic().
#include "hwpass/middle/image_library.h"
#include "hwpass/middle/samplers.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/symbol/names.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

NUR_Symbol* imageOf(const NUR_Inst* inst) {
    NUR_Symbol* image = uniformIn(_tzcIMG_TraceSamplerSource(inst, inst->src[0]).operand);
    return image && isImage(image) ? image : nullptr;
}

// ---- variants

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

// The image itself serves the first `value` that it is read with, and a variant each further one.
TZC_ERR _tzcIMG_GetImageVariantForSampler(NUR_Shader* shader, NUR_Symbol* image,
                                          const NUR_Symbol* sampler, uint32_t value,
                                          NUR_Symbol** outVariant) {
    NUR_Symbol* variant = image;
    while (variant->uniform->image.boundSampler != value) {
        auto& record = variant->uniform->image;
        if (record.boundSampler == NUR_SAMPLER_UNBOUND) {
            record.boundSampler = value;
            record.samplerId = sampler ? sampler->id : NUR_NONE;
            record.firstImageId = image->id;
        } else if (record.nextVariantId == NUR_NONE) {
            TZC_TRY(addVariant(shader, image, sampler, value, &variant));
            record.nextVariantId = variant->id;
        } else {
            variant = symbolAt(shader, record.nextVariantId);
        }
    }
    *outVariant = variant;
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

// ---- library calls

uint8_t _tzcIMG_GetResultClass(const NUR_Operand* value) {
    const uint32_t flags = typeInfo(value).flags;
    if (flags & NUR_BUILTIN_FLOAT) return TZC_IMAGE_CLASS_FLOAT;
    return flags & NUR_BUILTIN_UNSIGNED ? TZC_IMAGE_CLASS_UNSIGNED : TZC_IMAGE_CLASS_SIGNED;
}

uint16_t imageTypeOf(uint32_t typeId) {
    switch (typeId) {
        case NUR_TYPE_IMAGE1D_T:
            return TZC_IMAGE_1D;
        case NUR_TYPE_IMAGE1D_BUFFER_T:
            return TZC_IMAGE_1D_BUFFER;
        case NUR_TYPE_IMAGE1D_ARRAY_T:
            return TZC_IMAGE_1D_ARRAY;
        case NUR_TYPE_IMAGE2D_ARRAY_T:
            return TZC_IMAGE_2D_ARRAY;
        case NUR_TYPE_IMAGE3D_T:
            return TZC_IMAGE_3D;
        default:
            return TZC_IMAGE_2D;
    }
}

// Notes in the image's record what the instruction knows of it. Null when the instruction stays as
// it is in any case.
NUR_Uniform* describeImage(const NUR_Inst* inst) {
    const NUR_Symbol* image = nurOpcodeIsVisionExtension(inst->opcode) ? nullptr : imageOf(inst);
    if (!image) return nullptr;
    image->uniform->image.desc.imageClass = _tzcIMG_GetResultClass(inst->dest);
    image->uniform->image.desc.type = imageTypeOf(image->typeId);
    return image->uniform;
}

// The sources become the list of arguments behind a new source 0.
TZC_ERR gatherArguments(NUR_Inst* inst) {
    NUR_Parameters* args;
    TZC_TRY(NUR_Function_NewParameters(functionOf(inst), inst->srcCount, &args));
    for (uint32_t i = 0; i < args->count; ++i) std::swap(args->args[i], inst->src[i]);
    NUR_Inst_SetSrcNum(inst, 2);
    NUR_Operand_SetParameters(inst->src[1], args);
    return TZC_OK;
}

TZC_ERR turnIntoCall(NUR_Inst* inst, NUR_Uniform* image, const ImageFunctionName& name) {
    NUR_Shader* shader = functionOf(inst)->shader;
    TZC_TRY(NUR_Shader_AddString(shader, name.text, &image->image.libFuncNameId));
    TZC_TRY(gatherArguments(inst));
    NUR_Operand_SetName(inst->src[0], image->image.libFuncNameId);
    inst->opcode = NUR_OP_EXTCALL;
    return TZC_OK;
}

// Of a texel that lies in two images only the library finds both halves. Shaders of other
// clients come with its code already in them, and there each access is to one half.
bool needsBothHalves(const NUR_Symbol* image, const NUR_Inst* inst, const TZC_HW_CONFIG* hw) {
    return isImageAccess(inst->opcode) && shaderOf(image)->clientKind == NUR_CLIENT_VK &&
           hasExtraLayer(image, hw);
}

}  // namespace

bool hasExtraLayer(const NUR_Symbol* image, const TZC_HW_CONFIG* hw) {
    const uint32_t format = image->imageFormat;
    return (format == NUR_IMAGE_RGBA32F || format == NUR_IMAGE_RGBA32I ||
            format == NUR_IMAGE_RGBA32UI) &&
           !tzcHW_HasFeature(hw, TZC_HW_IMAGE_FORMAT_IN_INST) &&
           !(innermostType(shaderOf(image), image->typeId).flags & NUR_BUILTIN_IMAGE_BUFFER);
}

TZC_ERR _tzcIMG_BindImageToSampler(NUR_Inst* read) {
    NUR_Symbol* image = imageOf(read);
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

TZC_ERR _tzcIMG_ReplaceReadWithLibCall(const TZC_HW_CONFIG* hw, NUR_Inst* read) {
    NUR_Uniform* image = describeImage(read);
    ImageFunctionName name;
    if (!image ||
        !_tzcIMG_GetReadLibFuncName(&image->image.desc, image->image.boundSampler, hw, &name))
        return TZC_OK;
    return turnIntoCall(read, image, name);
}

TZC_ERR _tzcIMG_ReplaceWriteWithLibCall(const TZC_HW_CONFIG* hw, NUR_Inst* write) {
    NUR_Uniform* image = describeImage(write);
    ImageFunctionName name;
    if (!image || !_tzcIMG_GetWriteLibFuncName(&image->image.desc, hw, &name)) return TZC_OK;
    return turnIntoCall(write, image, name);
}

// The library for graphics has a function for each format, so an image must have one.
TZC_ERR _tzcIMG_ReplaceWithIntrinsic(const TZC_HW_CONFIG* hw, NUR_Inst* inst) {
    const NUR_Symbol* image = imageOf(inst);
    if (!image || (NUR_Shader_HwSupportsImageInst(shaderOf(image), hw, false) &&
                   !needsBothHalves(image, inst, hw)))
        return TZC_OK;
    if (!image->imageFormat) {
        return TZC_REFUSE(TZC_ERR_LIBRARY_UNAVAILABLE,
                          "the image '%s' has no format, by which the chip's code would know it",
                          nameOf(image));
    }
    // A read may have empty sources behind the place, where the function takes other things.
    NUR_Inst_SetSrcNum(inst, writesMemory(inst->opcode) ? 3 : 2);
    TZC_TRY(gatherArguments(inst));
    NUR_Operand_SetIntrinsic(inst->src[0], inst->opcode == NUR_OP_IMG_ADDR ? NUR_INTRIN_IMAGE_ADDR
                                           : writesMemory(inst->opcode)    ? NUR_INTRIN_IMAGE_STORE
                                                                           : NUR_INTRIN_IMAGE_LOAD);
    inst->opcode = NUR_OP_INTRINSIC;
    return TZC_OK;
}

}  // namespace tzc
