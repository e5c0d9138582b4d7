// Reads and writes of images that cannot be meant so: another kind of uniform in the place of the
// image, an image of another shape or other texels, and what its qualifiers forbid.
//
// Kernels have images of their own, of which only those who call a kernel know more.
#include <bit>

#include "builtins/library/sources.h"
#include "legacy/convert/types.h"
#include "legacy/link/handed_over/checks.h"
#include "nur/type/table.h"

namespace tzc::tree {

namespace {

// The instructions for those that have a third coordinate, of a slice, face or layer.
bool takesSlices(const Inst& access) {
    return access.opcode == ztSL_IMAGE_RD_3D || access.opcode == ztSL_IMAGE_WR_3D ||
           access.opcode == ztSL_IMAGE_ADDR_3D;
}

// Its type stands for images of every kind, so no access contradicts it.
bool isGeneric(const ztUNIFORM* image) {
    return image->type == ztTYPE_GENERIC_GL_IMAGE;
}
bool hasSlices(const ztUNIFORM* image) {
    uint32_t typeId = NUR_TYPE_UNKNOWN;
    (void)convert::translateType(image->type, &typeId);
    return typeFlagsOf(typeId) &
           (NUR_BUILTIN_IMAGE_3D | NUR_BUILTIN_IMAGE_CUBE | NUR_BUILTIN_IMAGE_ARRAY);
}

// What the texels of a ztIMAGE_FORMAT are read as.
uint32_t formatOfTexels(uint32_t imageFormat) {
    return imageFormat < ztIMAGE_RGBA32I    ? ztSL_FLOAT
           : imageFormat < ztIMAGE_RGBA32UI ? ztSL_INT
                                            : ztSL_UINT;
}

ztSTATUS checkFormat(const ztSHADER* shader, const ztUNIFORM* image) {
    const uint32_t format = sl::imageFormatOf(image);
    if (format == ztIMAGE_DEFAULT || isGeneric(image)) return ztSTATUS_OK;
    if (format > ztIMAGE_R32UI)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the imageTexelFormat %u of '%s' in the %s shader is no ztIMAGE_FORMAT",
                          format, image->name, sl::stageName(shader));
    if (formatOfTexels(format) == ztTYPE_GetFormat(image->type)) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "'%s' in the %s shader is of type %s, and its imageTexelFormat is %u, of "
                      "other numbers",
                      image->name, sl::stageName(shader), sl::typeInfoOf(image).name, format);
}

// Nothing converts the texel.
void warnOfTexel(HandedOver& handed, const Inst& access, const ztUNIFORM* image) {
    const bool isFloat = sl::isFloat(ztTYPE_GetFormat(image->type));
    if (isFloat == sl::isFloat(access.target.format) || !chipHas(TZC_HW_INTEGER)) return;
    TZC_WARN_ONCE(handed, Doubt::kNumbers,
                  "%s in the %s shader has a target of %s, and the texels of '%s' are %s",
                  nameOf(access), sl::stageName(handed.shader), isFloat ? "integers" : "floats",
                  image->name, isFloat ? "floats" : "integers");
}

// The chip writes whole texels, and nobody says what the rest gets.
void warnOfPartOfTexel(HandedOver& handed, const Inst& write, const ztUNIFORM* image) {
    const uint32_t format = sl::imageFormatOf(image);
    const uint32_t enable = write.target.enable;
    if (format == ztIMAGE_DEFAULT || format == ztIMAGE_R32F || format == ztIMAGE_R32I ||
        format == ztIMAGE_R32UI || !enable || enable == ztSL_ENABLE_XYZW)
        return;
    TZC_WARN_ONCE(handed, Doubt::kNoTarget,
                  "%s in the %s shader gives '%s' a part of a texel, which has four components",
                  nameOf(write), sl::stageName(handed.shader), image->name);
}

void warnOfQualifier(HandedOver& handed, const Inst& access, const ztUNIFORM* image) {
    const bool writes = sl::hasFlag(access, sl::kWritesMemory);
    const uint32_t forbidden = writes                                  ? ztQUALIFIER_READ_ONLY
                               : sl::hasFlag(access, sl::kReadsMemory) ? ztQUALIFIER_WRITE_ONLY
                                                                       : 0;
    if (sl::qualifiersOf(image) & forbidden)
        TZC_WARN_ONCE(handed, Doubt::kQualifier, "%s in the %s shader %s '%s', which is %s",
                      nameOf(access), sl::stageName(handed.shader), writes ? "writes to" : "reads",
                      image->name, writes ? "ztQUALIFIER_READ_ONLY" : "ztQUALIFIER_WRITE_ONLY");
}

ztSTATUS checkAccessedImage(HandedOver& handed, const Inst& access, const ztUNIFORM* image) {
    const ztSHADER* shader = handed.shader;
    if (image->category == ztUNIFORM_BLOCK_MEMBER)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the image '%s' of the %s shader is a ztUNIFORM_BLOCK_MEMBER, and lies "
                          "in no block",
                          image->name, sl::stageName(shader));
    TZC_TRY(checkFormat(shader, image));
    if (isGeneric(image)) return ztSTATUS_OK;
    if (hasSlices(image) != takesSlices(access))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader takes an image with %s coordinates, and '%s' is of "
                          "type %s",
                          nameOf(access), sl::stageName(shader),
                          takesSlices(access) ? "three" : "two", image->name,
                          sl::typeInfoOf(image).name);
    if (sl::hasFlag(access, sl::kReadsMemory | sl::kWritesMemory))
        warnOfTexel(handed, access, image);
    if (sl::hasFlag(access, sl::kWritesMemory)) warnOfPartOfTexel(handed, access, image);
    warnOfQualifier(handed, access, image);
    return ztSTATUS_OK;
}

// All components of its register describe the image. In any other order the chip would take the
// address for the size, or the like.
ztSTATUS checkDescription(const ztSHADER* shader, const Inst& access, const ztUNIFORM* image) {
    if (access.source[0].swizzle == ztSL_SWIZZLE_XYZW) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader takes '%s' with the swizzle 0x%02x: that of an image is "
                      "ztSL_SWIZZLE_XYZW",
                      nameOf(access), sl::stageName(shader), image->name, access.source[0].swizzle);
}

// Code may compute the address of a slice from it, by integers and one component at a time.
bool takesPartOfDescription(const Inst& inst, uint32_t which) {
    return !sl::isFloat(inst.source[which].format) &&
           std::has_single_bit(
               sl::componentsRead(inst.source[which].swizzle, sl::positionsRead(inst)));
}

// Only warned of: a kernel may get a description in a uniform of its own making, and read the first
// slice as a flat image.
void warnOfImageOfKernel(HandedOver& handed, const Inst& access, const ztUNIFORM* uniform) {
    const uint32_t type = uniform->type;
    const bool isFlat = type == ztTYPE_IMAGE_1D_T || type == ztTYPE_IMAGE_2D_T;
    const bool hasSlices = type == ztTYPE_IMAGE_3D_T || type == ztTYPE_IMAGE_2D_ARRAY_T;
    if (takesSlices(access) ? isFlat : hasSlices)
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the kernel shader takes an image with %s coordinates, and '%s' is of "
                      "type %s",
                      nameOf(access), isFlat ? "three" : "two", uniform->name,
                      sl::typeInfoOf(uniform).name);
    else if (std::has_single_bit(sl::componentsRead(access.source[0].swizzle, ztSL_ENABLE_XYZW)))
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "%s in the kernel shader takes one component of '%s' for an image, which has "
                      "four",
                      nameOf(access), uniform->name);
}

ztSTATUS checkImageOfKernel(HandedOver& handed, const Inst& inst, const ztUNIFORM* uniform) {
    if (!sl::hasFlag(inst, sl::kImageAccess)) return ztSTATUS_OK;
    if (sl::typeInfoOf(uniform).category == ztCATEGORY_CL_SAMPLER)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the kernel shader takes the sampler '%s' for an image",
                          nameOf(inst), uniform->name);
    warnOfImageOfKernel(handed, inst, uniform);
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS checkImage(HandedOver& handed, const Inst& inst, uint32_t which,
                    const ztUNIFORM* uniform) {
    const ztSHADER* shader = handed.shader;
    if (shader->type == ztSHADER_TYPE_CL)
        return which ? ztSTATUS_OK : checkImageOfKernel(handed, inst, uniform);
    const bool isImage = sl::typeInfoOf(uniform).category == ztCATEGORY_IMAGE;
    // A MOV may hand it to a function.
    const bool wantsValue = sl::hasFlag(inst, sl::kImageAccess)
                                ? which
                                : sl::hasFlag(inst, sl::kPerComponent) && inst.opcode != ztSL_MOV &&
                                      !takesPartOfDescription(inst, which);
    if (isImage && wantsValue)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader takes the image '%s' for a value", nameOf(inst),
                          sl::stageName(shader), uniform->name);
    if (which) return ztSTATUS_OK;  // only the first names an image
    if (!sl::hasFlag(inst, sl::kImageAccess)) {
        if (!isImage || !takesAddress(inst)) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader takes the image '%s' for an address, which "
                          "IMAGE_ADDR gives",
                          nameOf(inst), sl::stageName(shader), uniform->name);
    }
    if (!usesImageInsts(shader))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader: there the chip has no instructions for images, and "
                          "only functions of the library reach '%s'",
                          nameOf(inst), sl::stageName(shader), uniform->name);
    if (isImage) TZC_TRY(checkAccessedImage(handed, inst, uniform));
    if (isImage || sl::isBufferSampler(uniform)) return checkDescription(shader, inst, uniform);
    return TZC_REFUSE(
        ztSTATUS_INVALID_DATA, "%s in the %s shader takes '%s' for an image, which is of type %s",
        nameOf(inst), sl::stageName(shader), uniform->name, sl::typeInfoOf(uniform).name);
}

// A slice is named by its address, which is no constant.
void warnOfSlice(HandedOver& handed, const Inst& access, const Inst& maker) {
    if (!takesSlices(access) || maker.opcode != ztSL_MOV || !sl::sourceOf(maker, 0).isConstant() ||
        handed.shader->type == ztSHADER_TYPE_CL)
        return;
    TZC_WARN_ONCE(handed, Doubt::kAccess,
                  "%s in the %s shader has the number %u for a slice, and takes its address: that "
                  "of the image, and the number times the bytes of a slice",
                  nameOf(access), sl::stageName(handed.shader), sl::sourceOf(maker, 0).bits());
}

}  // namespace tzc::tree
