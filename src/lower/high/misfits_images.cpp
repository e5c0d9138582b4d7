// Reads and writes of images that cannot be meant so: a texture for an image, a place with too few
// components, or a value of another type.
#include <algorithm>

#include "lower/high/misfits.h"
#include "tzc/nur/query.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

constexpr uint32_t kAttachmentsWithSamples[] = {
    NUR_TYPE_SUBPASS_INPUT_MS, NUR_TYPE_ISUBPASS_INPUT_MS, NUR_TYPE_USUBPASS_INPUT_MS};
constexpr uint32_t kImagesWithSamples[] = {
    NUR_TYPE_IMAGE_2D_MSSA,       NUR_TYPE_IMAGE_2D_ARRAY_MSSA,
    NUR_TYPE_IMAGE_2D_MSSA_DEPTH, NUR_TYPE_IMAGE_2D_ARRAY_MSSA_DEPTH,
    NUR_TYPE_IIMAGE_2D_MSSA,      NUR_TYPE_IIMAGE_2D_ARRAY_MSSA,
    NUR_TYPE_UIMAGE_2D_MSSA,      NUR_TYPE_UIMAGE_2D_ARRAY_MSSA};

enum class Access : uint8_t {
    kRead,
    kWrite,
    kAskForAddress,
};

// What an access has, whether it is an operation or a function.
struct ImageAccess {
    Access kind;
    const NUR_Operand* image;
    const NUR_Operand* place;
    const NUR_Operand* texel;  // what it reads or writes, or null
};

bool hasSlices(const NUR_BuiltinTypeInfo& image) {
    const bool areLayersRows = image.flags & NUR_BUILTIN_IMAGE_1D;
    return image.flags & (NUR_BUILTIN_IMAGE_3D | NUR_BUILTIN_IMAGE_CUBE) ||
           (image.flags & NUR_BUILTIN_IMAGE_ARRAY && !areLayersRows);
}

uint32_t coordinatesOf(const NUR_BuiltinTypeInfo& image) {
    if (hasSlices(image)) return 3;
    const bool isRow = image.flags & (NUR_BUILTIN_IMAGE_1D | NUR_BUILTIN_IMAGE_BUFFER);
    return isRow && !(image.flags & NUR_BUILTIN_IMAGE_ARRAY) ? 1 : 2;
}

bool givesFloats(const NUR_BuiltinTypeInfo& image) {
    return !(image.flags & (NUR_BUILTIN_IMAGE_SIGNED | NUR_BUILTIN_IMAGE_UNSIGNED));
}

constexpr uint32_t kFormatsOfIntegers[] = {
    NUR_IMAGE_RGBA32I,      NUR_IMAGE_RG32I,    NUR_IMAGE_R32I,          NUR_IMAGE_RGBA32UI,
    NUR_IMAGE_RG32UI,       NUR_IMAGE_R32UI,    NUR_IMAGE_RGBA16I,       NUR_IMAGE_RG16I,
    NUR_IMAGE_R16I,         NUR_IMAGE_RGBA16UI, NUR_IMAGE_RG16UI,        NUR_IMAGE_R16UI,
    NUR_IMAGE_RGBA8I,       NUR_IMAGE_RG8I,     NUR_IMAGE_R8I,           NUR_IMAGE_RGBA8UI,
    NUR_IMAGE_RG8UI,        NUR_IMAGE_R8UI,     NUR_IMAGE_ABGR8I_PACKED, NUR_IMAGE_ABGR8UI_PACKED,
    NUR_IMAGE_A2B10G10R10UI};
constexpr uint32_t kFormatsOfOneChannel[] = {
    NUR_IMAGE_R32F, NUR_IMAGE_R32I,     NUR_IMAGE_R32UI, NUR_IMAGE_R16F,
    NUR_IMAGE_R16I, NUR_IMAGE_R16UI,    NUR_IMAGE_R16,   NUR_IMAGE_R16_SNORM,
    NUR_IMAGE_R8,   NUR_IMAGE_R8_SNORM, NUR_IMAGE_R8I,   NUR_IMAGE_R8UI};

bool isOneOf(std::span<const uint32_t> numbers, uint32_t number) {
    return std::ranges::find(numbers, number) != numbers.end();
}

// It goes into all channels. One that stands in the code is meant so, but a variable's may have
// been meant for the first.
void warnOfOneNumber(const NUR_Inst* inst, const NUR_Symbol* image, const NUR_Operand* texel) {
    if (texel->kind != NUR_OPND_SYMBOL || !image->imageFormat ||
        isOneOf(kFormatsOfOneChannel, image->imageFormat))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage writes one number of '%s' to all channels of '%s'", nameOf(inst),
             stageName(shaderOf(image)), nameOf(texel->symbol), nameOf(image));
}

TZC_ERR checkIsImage(const NUR_Inst* inst, const NUR_Operand* operand) {
    const NUR_Symbol* symbol = operand->symbol;
    const NUR_BuiltinTypeInfo& type = typeInfo(operand->typeId);
    if (symbol->kind == NUR_SYM_SAMPLER)
        return refuseSymbol(inst, "takes for an image, a NUR_SYM_IMAGE, the texture", symbol);
    if (blockIn(operand)) return refuseSymbol(inst, "takes for an image", symbol);
    if (!(type.flags & NUR_BUILTIN_ANY_IMAGE))
        return refuseTypes(inst, type, builtinType(NUR_TYPE_IMAGE_2D));
    if (operand->swizzle == NUR_SWIZZLE_XXXX)
        return refuseSymbol(inst, "takes one number, as its swizzle says, for all that describes",
                            symbol);
    return checkOwnType(inst, operand);
}

TZC_ERR checkFormat(const NUR_Symbol* symbol, const NUR_BuiltinTypeInfo& image) {
    if (symbol->imageFormat >= NUR_IMAGE_FORMAT_COUNT)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the image '%s' of the %s stage has the format %u, and no NUR_IMAGE_ has "
                          "that number",
                          nameOf(symbol), stageName(shaderOf(symbol)), symbol->imageFormat);
    const bool hasIntegers = isOneOf(kFormatsOfIntegers, symbol->imageFormat);
    if (!symbol->imageFormat || hasIntegers != givesFloats(image)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "the image '%s' of the %s stage has a format of %s, and the type %s",
                      nameOf(symbol), stageName(shaderOf(symbol)),
                      hasIntegers ? "integers" : "floats", image.name);
}

// A place between 0 and 1, as for a texture, would always lead to the first texel.
void warnOfFloats(const NUR_Inst* inst, const NUR_Symbol* image) {
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has floats for the place of a texel in '%s', which takes whole "
             "numbers",
             nameOf(inst), stageName(shaderOf(image)), nameOf(image));
}

// Lowering makes integers of the floats that an operation has for the place that it reads. Writes
// and functions get them as they are.
TZC_ERR checkPlace(const NUR_Inst* inst, const ImageAccess& access,
                   const NUR_BuiltinTypeInfo& image) {
    const NUR_BuiltinTypeInfo* place = valueTypeOf(access.place);
    if (!place) return TZC_OK;
    const bool takesFloats = access.kind == Access::kRead && inst->opcode != NUR_OP_INTRINSIC;
    if ((takesFloats || !holdsFloats(place)) && place->componentCount >= coordinatesOf(image)) {
        // The place of a fragment is right in floats, too.
        if (holdsFloats(place) && !(image.flags & NUR_BUILTIN_SUBPASS_INPUT))
            warnOfFloats(inst, access.image->symbol);
        return TZC_OK;
    }
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage has a %s for the place of a texel in '%s', whose type is "
                      "%s",
                      nameOf(inst), stageName(functionOf(inst)->shader), place->name,
                      nameOf(access.image->symbol), image.name);
}

// Neither these operations nor the chip's have an operand for the sample: only a texture load has.
TZC_ERR checkHasNoSamples(const NUR_Inst* inst, const NUR_Operand* image) {
    if (isOneOf(kAttachmentsWithSamples, image->typeId))
        return refuseSymbol(inst,
                            "names no sample of an attachment, which is a texture with "
                            "NUR_UNIFLAG_READ_AS_TEXTURE then,",
                            image->symbol);
    if (isOneOf(kImagesWithSamples, image->typeId))
        return refuseSymbol(inst, "reaches no single sample of the image", image->symbol);
    return TZC_OK;
}

// Each fragment reads what lies under itself. Front ends have an offset from there, which is 0.
void warnOfFixedPlace(const NUR_Inst* inst, const NUR_Operand* attachment,
                      const NUR_Operand* place) {
    if (!(typeInfo(attachment->typeId).flags & NUR_BUILTIN_SUBPASS_INPUT)) return;
    const NUR_Inst* writer =
        place->kind == NUR_OPND_SYMBOL ? writerOf(inst, place->symbol, NUR_CHANNEL_X) : nullptr;
    if (writer && writer->opcode == NUR_OP_MOV) place = writer->src[0];
    if (place->kind != NUR_OPND_IMMEDIATE && place->kind != NUR_OPND_CONST) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage reads one texel of the attachment '%s' for all fragments, whose "
             "own place is in gl_Position",
             nameOf(inst), stageName(functionOf(inst)->shader), nameOf(attachment->symbol));
}

// Behind the place, a read has a sampler or an offset. A texel there is meant to be written.
TZC_ERR checkReadsNoTexel(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* type = valueTypeOf(inst->src[2]);
    const bool isValue =
        type && (type->kind == NUR_TYPEKIND_SCALAR || type->kind == NUR_TYPEKIND_VECTOR);
    if (!isValue || (!holdsFloats(type) && type->componentCount < NUR_CHANNEL_COUNT)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage has a texel, a %s, in source 2, as IMG_WRITE takes it",
                      nameOf(inst), stageName(functionOf(inst)->shader), type->name);
}

TZC_ERR checkAccessTo(const NUR_Inst* inst, const ImageAccess& access) {
    if (access.image->kind != NUR_OPND_SYMBOL) return TZC_OK;
    TZC_TRY(checkIsImage(inst, access.image));
    TZC_TRY(checkHasNoSamples(inst, access.image));
    const NUR_Symbol* symbol = access.image->symbol;
    const NUR_BuiltinTypeInfo& image = typeInfo(access.image->typeId);
    TZC_TRY(checkFormat(symbol, image));
    TZC_TRY(checkIsOneValue(inst, access.place));
    TZC_TRY(checkPlace(inst, access, image));
    warnOfFixedPlace(inst, access.image, access.place);

    const bool reads = access.kind == Access::kRead, writes = access.kind == Access::kWrite;
    if (writes && access.texel) TZC_TRY(checkIsOneValue(inst, access.texel));
    const NUR_BuiltinTypeInfo* value = access.texel ? valueTypeOf(access.texel) : nullptr;
    if (value && holdsFloats(value) != givesFloats(image)) return refuseTypes(inst, image, *value);
    // The destination of an operation that writes says how many components. A function may lack it.
    if (value && writes && inst->dest) warnOfShortVector(inst, access.texel, *value);
    if (value && writes && value->kind == NUR_TYPEKIND_SCALAR)
        warnOfOneNumber(inst, symbol, access.texel);
    if ((reads && symbol->qualifier & NUR_QUALIFIER_WRITE_ONLY) ||
        (writes && symbol->qualifier & NUR_QUALIFIER_READ_ONLY))
        warnOfBrokenQualifier(inst, symbol);
    return TZC_OK;
}

ImageAccess accessOf(const NUR_Inst* inst) {
    const NUR_Operand *image = inst->src[0], *place = inst->src[1];
    switch (inst->opcode) {
        case NUR_OP_IMG_WRITE:
        case NUR_OP_IMG_WRITE_3D:
        case NUR_OP_IMG_STORE:
        case NUR_OP_IMG_STORE_3D:
            return {Access::kWrite, image, place, inst->src[2]};
        case NUR_OP_IMG_ADDR:
        case NUR_OP_IMG_ADDR_3D:
            return {Access::kAskForAddress, image, place, nullptr};
        default:
            return {Access::kRead, image, place, inst->dest};
    }
}

}  // namespace

// The operations that end in _3D are for images with slices, and the others for all others.
TZC_ERR misfits::checkImage(const NUR_Inst* inst) {
    if (isOpenClKernel(functionOf(inst)->shader)) return TZC_OK;
    const ImageAccess access = accessOf(inst);
    TZC_TRY(checkAccessTo(inst, access));
    if (access.kind == Access::kRead) TZC_TRY(checkReadsNoTexel(inst));
    const NUR_BuiltinTypeInfo& image = typeInfo(inst->src[0]->typeId);
    switch (inst->opcode) {
        case NUR_OP_IMG_READ_3D:
        case NUR_OP_IMG_WRITE_3D:
            break;  // they need the size of a slice, which only the images of kernels have
        case NUR_OP_IMG_LOAD_3D:
        case NUR_OP_IMG_STORE_3D:
        case NUR_OP_IMG_ADDR_3D:
            if (hasSlices(image)) return TZC_OK;
            break;
        default:
            if (!hasSlices(image)) return TZC_OK;
    }
    return TZC_REFUSE(
        TZC_ERR_INVALID_DATA, "%s in the %s stage is not for a %s%s", nameOf(inst),
        stageName(functionOf(inst)->shader), image.name,
        hasSlices(image) ? ", which NUR_INTRIN_IMAGE_LOAD and NUR_INTRIN_IMAGE_STORE take" : "");
}

TZC_ERR misfits::checkImageFunction(const NUR_Inst* inst) {
    const std::span<NUR_Operand*> args = argsOf(inst->src[1]->parameters);
    if (args.size() < 2) return TZC_OK;
    switch (inst->src[0]->intrinsic) {
        case NUR_INTRIN_IMAGE_FETCH: {  // of textures, too
            const NUR_BuiltinTypeInfo* place = valueTypeOf(args[1]);
            if (holdsFloats(place)) return refuseTypes(inst, *place, builtinType(NUR_TYPE_INT));
            return TZC_OK;
        }
        case NUR_INTRIN_IMAGE_STORE:
        case NUR_INTRIN_IMAGE_STORE_3D:
            if (args.size() < 3) return TZC_OK;
            return checkAccessTo(inst, {Access::kWrite, args[0], args[1], args[2]});
        case NUR_INTRIN_IMAGE_ADDR:
            return checkAccessTo(inst, {Access::kAskForAddress, args[0], args[1], nullptr});
        default:
            return checkAccessTo(inst, {Access::kRead, args[0], args[1], inst->dest});
    }
}
