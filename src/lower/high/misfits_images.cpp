// Reads and writes of images that cannot be meant so: a texture for an image, a place with too few
// components, or a value of another type.
#include "lower/high/misfits.h"
#include "tzc/nur/query.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// What the access has, whether it is an operation or a function.
struct ImageAccess {
    const NUR_Operand* image;
    const NUR_Operand* place;
    const NUR_Operand* written;  // null for a read
    bool isRead;                 // else it may only ask for the address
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

constexpr bool isFormatOfIntegers(uint32_t format) {
    const bool isPacked = format == NUR_IMAGE_ABGR8I_PACKED || format == NUR_IMAGE_ABGR8UI_PACKED ||
                          format == NUR_IMAGE_A2B10G10R10UI;
    return isPacked || (format >= NUR_IMAGE_RGBA32I && format <= NUR_IMAGE_R32UI) ||
           (format >= NUR_IMAGE_RGBA16I && format <= NUR_IMAGE_R16UI) ||
           (format >= NUR_IMAGE_RGBA8I && format <= NUR_IMAGE_R8UI);
}

constexpr bool hasOneChannel(uint32_t format) {
    // These go RGBA, RG, R, and again.
    const bool isOfThree = format >= NUR_IMAGE_RGBA32F && format <= NUR_IMAGE_R16UI;
    return (isOfThree && format % 3 == 0) || format == NUR_IMAGE_R16 || format == NUR_IMAGE_R8 ||
           format == NUR_IMAGE_R16_SNORM || format == NUR_IMAGE_R8_SNORM ||
           format == NUR_IMAGE_R8I || format == NUR_IMAGE_R8UI;
}
static_assert(hasOneChannel(NUR_IMAGE_R32F) && hasOneChannel(NUR_IMAGE_R16UI) &&
              !hasOneChannel(NUR_IMAGE_RG16I));

// It goes into all channels. One that stands in the code is meant so, but a variable's may have
// been meant for the first.
void warnOfOneNumber(const NUR_Inst* inst, const NUR_Symbol* image, const NUR_Operand* texel) {
    if (texel->kind != NUR_OPND_SYMBOL || !image->imageFormat || hasOneChannel(image->imageFormat))
        return;
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_DATA),
                         "%s in the %s stage writes one number of '%s' to all channels of '%s'",
                         nameOf(inst), stageName(shaderOf(image)), nameOf(texel->symbol),
                         nameOf(image));
}

TZC_ERR checkFormat(const NUR_Symbol* symbol, const NUR_BuiltinTypeInfo& image) {
    const bool fits = isFormatOfIntegers(symbol->imageFormat) != givesFloats(image);
    if (!symbol->imageFormat || fits) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "the image '%s' of the %s stage has a format of %s, and the type %s",
                      nameOf(symbol), stageName(shaderOf(symbol)),
                      givesFloats(image) ? "integers" : "floats", image.name);
}

TZC_ERR checkAccessTo(const NUR_Inst* inst, const ImageAccess& access) {
    if (access.image->kind != NUR_OPND_SYMBOL) return TZC_OK;
    const NUR_Symbol* symbol = access.image->symbol;
    const NUR_BuiltinTypeInfo& image = typeInfo(access.image->typeId);
    if (symbol->kind == NUR_SYM_SAMPLER)
        return refuseSymbol(inst, "takes for an image, a NUR_SYM_IMAGE, the texture", symbol);
    if (const NUR_Symbol* block = blockIn(access.image))
        return refuseSymbol(inst, "takes for an image", block);
    if (!(image.flags & NUR_BUILTIN_ANY_IMAGE))
        return refuseTypes(inst, image, builtinType(NUR_TYPE_IMAGE_2D));
    if (access.image->swizzle == NUR_SWIZZLE_XXXX)
        return refuseSymbol(inst, "takes one number, as its swizzle says, for all that describes",
                            symbol);

    TZC_TRY(checkOwnType(inst, access.image));
    TZC_TRY(checkFormat(symbol, image));
    const NUR_BuiltinTypeInfo* place = valueTypeOf(access.place);
    // Lowering makes integers of the floats that a load has there. A function gets them as they
    // are.
    const bool convertsPlace = access.isRead && inst->opcode != NUR_OP_INTRINSIC;
    const bool fits = !place || ((convertsPlace || !holdsFloats(place)) &&
                                 place->componentCount >= coordinatesOf(image));
    if (!fits) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage has a %s for the place of a texel in '%s', whose "
                          "type is %s",
                          nameOf(inst), stageName(functionOf(inst)->shader), place->name,
                          nameOf(symbol), image.name);
    }
    const NUR_Operand* texel = access.written  ? access.written
                               : access.isRead ? inst->dest
                                               : nullptr;
    const NUR_BuiltinTypeInfo* value = texel ? valueTypeOf(texel) : nullptr;
    if (value && holdsFloats(value) != givesFloats(image)) return refuseTypes(inst, image, *value);
    if (value && access.written && inst->dest) warnOfShortVector(inst, access.written, *value);
    if (value && access.written && value->kind == NUR_TYPEKIND_SCALAR)
        warnOfOneNumber(inst, symbol, access.written);

    const uint32_t forbidden = access.written  ? NUR_QUALIFIER_READ_ONLY
                               : access.isRead ? NUR_QUALIFIER_WRITE_ONLY
                                               : 0;
    if (symbol->qualifier & forbidden) warnOfBrokenQualifier(inst, symbol);
    return TZC_OK;
}

// Whether the operation has a slice for its third coordinate. These are the second of each pair.
bool takesSlices(uint32_t opcode) {
    return (opcode - NUR_OP_IMG_READ) % 2 != 0;
}

}  // namespace

TZC_ERR misfits::checkImage(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (isOpenClKernel(functionOf(inst)->shader)) return TZC_OK;
    const bool writes = opcode >= NUR_OP_IMG_WRITE && opcode <= NUR_OP_IMG_STORE_3D;
    TZC_TRY(checkAccessTo(inst, {inst->src[0], inst->src[1], writes ? inst->src[2] : nullptr,
                                 opcode < NUR_OP_IMG_WRITE}));
    // The size of a slice and the depth are only with the images of kernels.
    const bool needsSize = opcode == NUR_OP_IMG_READ_3D || opcode == NUR_OP_IMG_WRITE_3D;
    const NUR_BuiltinTypeInfo& image = typeInfo(inst->src[0]->typeId);
    if (takesSlices(opcode) == hasSlices(image) && !needsSize) return TZC_OK;
    return TZC_REFUSE(
        TZC_ERR_INVALID_DATA, "%s in the %s stage is not for a %s%s", nameOf(inst),
        stageName(functionOf(inst)->shader), image.name,
        hasSlices(image) ? ", which NUR_INTRIN_IMAGE_LOAD and NUR_INTRIN_IMAGE_STORE take" : "");
}

TZC_ERR misfits::checkImageFunction(const NUR_Inst* inst) {
    const uint32_t function = inst->src[0]->intrinsic;
    const std::span<NUR_Operand*> args = argsOf(inst->src[1]->parameters);
    const bool writes = function == NUR_INTRIN_IMAGE_STORE || function == NUR_INTRIN_IMAGE_STORE_3D;
    if (args.size() < (writes ? 3u : 2u)) return TZC_OK;
    if (function == NUR_INTRIN_IMAGE_FETCH) {  // of textures, too
        const NUR_BuiltinTypeInfo* place = valueTypeOf(args[1]);
        return holdsFloats(place) ? refuseTypes(inst, *place, builtinType(NUR_TYPE_INT)) : TZC_OK;
    }
    return checkAccessTo(inst, {args[0], args[1], writes ? args[2] : nullptr,
                                !writes && function != NUR_INTRIN_IMAGE_ADDR});
}

// A texture has another description than an image, and a buffer of texels none of its rows.
TZC_ERR tzc::checkImageBinding(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    const NUR_Symbol* image = symbolOfKinds(inst->src[0], NUR_SYM_IMAGE, NUR_SYM_IMAGE);
    if (!image) return TZC_OK;
    const NUR_Type* type = typeInsideArrays(shaderOf(image), image->typeId);
    const bool isBuffer = typeInfo(type->typeId).flags & NUR_BUILTIN_IMAGE_BUFFER;
    for (const TZC_PROG_VK_BINDING& binding : std::span(layout.bindings, layout.bindingCount)) {
        const bool isOwn = static_cast<uint32_t>(image->descriptorSet) == binding.set &&
                           static_cast<uint32_t>(image->binding) == binding.binding;
        const bool isSampled = binding.type <= TZC_DESCRIPTOR_SAMPLED_IMAGE ||
                               binding.type == TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER;
        const bool bindsBuffer = binding.type == TZC_DESCRIPTOR_STORAGE_TEXEL_BUFFER;
        const bool isOnlyRead =
            binding.type == TZC_DESCRIPTOR_INPUT_ATTACHMENT && writesMemory(inst->opcode);
        if (!isOwn || (!isSampled && !isOnlyRead && bindsBuffer == isBuffer)) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the resource layout has %s at set %u, binding %u, where %s in the %s "
                          "stage takes '%s' for %s",
                          isSampled     ? "what is only sampled"
                          : isOnlyRead  ? "an input attachment"
                          : bindsBuffer ? "a buffer of texels"
                                        : "an image",
                          binding.set, binding.binding, nameOf(inst), stageName(shaderOf(image)),
                          nameOf(image),
                          isOnlyRead ? "what it may write"
                          : isBuffer ? "a buffer of texels"
                                     : "an image");
    }
    return TZC_OK;
}
