// What the chip cannot do with an image becomes a call of a library function: for kernels an
// EXTCALL that names it, for graphics shaders an INTRINSIC.
#include "hwpass/middle/images.h"

#include "hwpass/middle/image_library.h"
#include "hwpass/middle/sampler_source.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/symbol/names.h"
#include "support/try.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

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

// The uniform of the image that a kernel's instruction accesses. It learns what the instruction
// says of the image, by which the library function is chosen. Null for vision instructions, which
// need no function, and where the image is not known.
NUR_Uniform* describeImage(const NUR_Inst* inst) {
    const NUR_Symbol* image = nurOpcodeIsVisionExtension(inst->opcode) ? nullptr : imageIn(inst);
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

TZC_ERR turnIntoCall(NUR_Inst* inst, NUR_Uniform* uniform, const ImageFunctionName& name) {
    NUR_Shader* shader = functionOf(inst)->shader;
    TZC_TRY(NUR_Shader_AddString(shader, name.text, &uniform->image.libFuncNameId));
    TZC_TRY(gatherArguments(inst));
    NUR_Operand_SetName(inst->src[0], uniform->image.libFuncNameId);
    inst->opcode = NUR_OP_EXTCALL;
    return TZC_OK;
}

// Of a texel that lies in two images only the library finds both halves. Shaders of other
// clients come with its code already in them, and there each access is to one half.
bool needsBothHalves(const NUR_Symbol* image, const NUR_Inst* inst, const TZC_HW_CONFIG* hw) {
    return isImageAccess(inst->opcode) && shaderOf(image)->clientKind == NUR_CLIENT_VK &&
           hasExtraLayer(image, hw);
}

TZC_ERR _tzcIMG_ReplaceReadWithLibCall(const TZC_HW_CONFIG* hw, NUR_Inst* read) {
    NUR_Uniform* uniform = describeImage(read);
    ImageFunctionName name;
    if (!uniform ||
        !_tzcIMG_GetReadLibFuncName(&uniform->image.desc, uniform->image.boundSampler, hw, &name))
        return TZC_OK;
    return turnIntoCall(read, uniform, name);
}

TZC_ERR _tzcIMG_ReplaceWriteWithLibCall(const TZC_HW_CONFIG* hw, NUR_Inst* write) {
    NUR_Uniform* uniform = describeImage(write);
    ImageFunctionName name;
    if (!uniform || !_tzcIMG_GetWriteLibFuncName(&uniform->image.desc, hw, &name)) return TZC_OK;
    return turnIntoCall(write, uniform, name);
}

// The library for graphics has a function for each format, so an image must have one.
TZC_ERR _tzcIMG_ReplaceWithIntrinsic(const TZC_HW_CONFIG* hw, NUR_Inst* inst) {
    const NUR_Symbol* image = imageIn(inst);
    if (!image || (NUR_Shader_HwSupportsImageInst(shaderOf(image), hw, /*isGraphics=*/false) &&
                   !needsBothHalves(image, inst, hw)))
        return TZC_OK;
    if (!image->imageFormat) {
        const bool isAttachment =
            image->typeId >= NUR_TYPE_SUBPASS_INPUT && image->typeId <= NUR_TYPE_USUBPASS_INPUT_MS;
        return TZC_REFUSE(TZC_ERR_LIBRARY_UNAVAILABLE,
                          "the image '%s' has no format, by which the chip's code would know it%s",
                          nameOf(image),
                          isAttachment ? "; here an input attachment must be a sampler with "
                                         "NUR_UNIFLAG_READ_AS_TEXTURE"
                                       : "");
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

}  // namespace

TZC_ERR callLibraryIfNeeded(const TZC_HW_CONFIG* hw, NUR_Inst* access) {
    if (!isOpenClKernel(functionOf(access)->shader))
        return _tzcIMG_ReplaceWithIntrinsic(hw, access);
    if (writesMemory(access->opcode)) return _tzcIMG_ReplaceWriteWithLibCall(hw, access);
    TZC_TRY(_tzcIMG_BindImageToSampler(access));
    return _tzcIMG_ReplaceReadWithLibCall(hw, access);
}

NUR_Symbol* imageIn(const NUR_Inst* access) {
    NUR_Symbol* image = uniformIn(_tzcIMG_TraceSamplerSource(access, access->src[0]).operand);
    return image && isImage(image) ? image : nullptr;
}

bool hasExtraLayer(const NUR_Symbol* image, const TZC_HW_CONFIG* hw) {
    const uint32_t format = image->imageFormat;
    return (format == NUR_IMAGE_RGBA32F || format == NUR_IMAGE_RGBA32I ||
            format == NUR_IMAGE_RGBA32UI) &&
           !tzcHW_HasFeature(hw, TZC_HW_IMAGE_FORMAT_IN_INST) &&
           !(innermostType(shaderOf(image), image->typeId).flags & NUR_BUILTIN_IMAGE_BUFFER);
}

}  // namespace tzc
