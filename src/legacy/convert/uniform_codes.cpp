// The numbers by which both sides say what a uniform is, and the properties that its symbol or
// field has from them.
#include "legacy/convert/uniforms.h"

namespace tzc::convert {
namespace {

// For each ztIMAGE_FORMAT, whose names end alike.
constexpr uint8_t kImageFormats[] = {
    NUR_IMAGE_UNKNOWN,     NUR_IMAGE_RGBA32F,  NUR_IMAGE_RGBA16F, NUR_IMAGE_R32F,   NUR_IMAGE_RGBA8,
    NUR_IMAGE_RGBA8_SNORM, NUR_IMAGE_RGBA32I,  NUR_IMAGE_RGBA16I, NUR_IMAGE_RGBA8I, NUR_IMAGE_R32I,
    NUR_IMAGE_RGBA32UI,    NUR_IMAGE_RGBA16UI, NUR_IMAGE_RGBA8UI, NUR_IMAGE_R32UI};

// Two uniforms are known by name alone, and the name wins over whatever kind the record holds.
// Hence these tests come before the switch.
uint32_t kindOfNormal(const ztUNIFORM* uniform) {
    if (sl::nameOf(uniform) == "#num_groups") return NUR_UNIFORM_NUM_GROUPS;
    if (sl::nameOf(uniform) == "$ConstBorderValue") return NUR_UNIFORM_CONST_BORDER_VALUE;
    switch (const uint32_t kind = sl::kindOf(uniform)) {
        case ztUNIFORM_KIND_GLOBAL_OFFSET:
            return NUR_UNIFORM_GLOBAL_OFFSET;
        case ztUNIFORM_KIND_WORK_DIM:
            return NUR_UNIFORM_WORK_DIM;
        case ztUNIFORM_KIND_FEEDBACK_BUFFER:
            return NUR_UNIFORM_TRANS_FEEDBACK_BUFFER;
        case ztUNIFORM_KIND_FEEDBACK_STATE:
            return NUR_UNIFORM_TRANS_FEEDBACK_STATE;
        case ztUNIFORM_KIND_PRINTF_ADDRESS:
            return NUR_UNIFORM_PRINTF_ADDRESS;
        case ztUNIFORM_KIND_PRINTF_BUFFER_SIZE:
            return NUR_UNIFORM_WORKITEM_PRINTF_BUFFER_SIZE;
        case ztUNIFORM_KIND_STORAGE_BLOCK_ADDRESS:
            return NUR_UNIFORM_STORAGE_BLOCK_ADDR;
        case ztUNIFORM_KIND_GENERAL_PATCH:
            return NUR_UNIFORM_GENERAL_PATCH;
        case ztUNIFORM_KIND_EXTRA_LAYER:
            return NUR_UNIFORM_EXTRA_LAYER;
        case ztUNIFORM_KIND_GLOBAL_WORK_SCALE:
            return NUR_UNIFORM_GLOBAL_WORK_SCALE;
        case ztUNIFORM_KIND_NUM_GROUPS_SINGLE_GPU:
            return NUR_UNIFORM_NUM_GROUPS_FOR_SINGLE_GPU;
        default:
            // The cases above are the kinds that need translating. Of the rest, those up to
            // ztUNIFORM_KIND_NUM_GROUPS pass unchanged, and a higher number gives 0 rather than a
            // NUR kind that happens to share it.
            return kind <= ztUNIFORM_KIND_NUM_GROUPS ? kind : 0;  // numbered alike
    }
}

}  // namespace

// The category decides first. Only a normal uniform is looked at further, by its name and its own
// kind.
uint32_t uniformKindOf(const ztUNIFORM* uniform) {
    switch (uniform->category) {
        case ztUNIFORM_NORMAL:
            return kindOfNormal(uniform);
        case ztUNIFORM_STRUCT:
        case ztUNIFORM_TOP_LEVEL_STRUCT:
            return NUR_UNIFORM_UNIFORM_STRUCT;
        case ztUNIFORM_BLOCK_MEMBER:
            return NUR_UNIFORM_UNIFORM_BLOCK_MEMBER;
        case ztUNIFORM_BLOCK_ADDRESS:
            // Uniform blocks and storage blocks share this category, so the category alone cannot
            // tell them apart. A storage block address may also come from kindOfNormal(), by its
            // recorded kind.
            return sl::standsForStorageBlock(uniform) ? NUR_UNIFORM_STORAGE_BLOCK_ADDR
                                                      : NUR_UNIFORM_UNIFORM_BLOCK_ADDR;
        case ztUNIFORM_LOD_MIN_MAX:
            return NUR_UNIFORM_LOD_MIN_MAX;
        case ztUNIFORM_LEVEL_BASE_SIZE:
            return NUR_UNIFORM_LEVEL_BASE_SIZE;
        case ztUNIFORM_SAMPLE_LOCATION:
            return NUR_UNIFORM_SAMPLE_LOCATION;
        case ztUNIFORM_MULTISAMPLE_BUFFERS:
            return NUR_UNIFORM_MULTISAMPLE_BUFFERS;
        case ztUNIFORM_SAMPLER_FOR_CL_IMAGE:
            return NUR_UNIFORM_GL_SAMPLER_FOR_IMAGE_T;
        case ztUNIFORM_IMAGE_FOR_CL_IMAGE:
            return NUR_UNIFORM_GL_IMAGE_FOR_IMAGE_T;
        case ztUNIFORM_WORK_THREAD_COUNT:
            return NUR_UNIFORM_WORK_THREAD_COUNT;
        case ztUNIFORM_WORK_GROUP_COUNT:
            return NUR_UNIFORM_WORK_GROUP_COUNT;
        case ztUNIFORM_WORK_GROUP_ID_OFFSET:
            return NUR_UNIFORM_WORK_GROUP_ID_OFFSET;
        case ztUNIFORM_GLOBAL_ID_OFFSET:
            return NUR_UNIFORM_GLOBAL_INVOCATION_ID_OFFSET;
        case ztUNIFORM_VIEW_INDEX:
            return NUR_UNIFORM_VIEW_INDEX;
        // An unlisted category is no error and counts as plain.
        default:
            return NUR_UNIFORM_PLAIN;
    }
}

// Takes a NUR kind, such as uniformKindOf() gives, and not a legacy one.
uint32_t addressSpaceOf(uint32_t uniformKind) {
    switch (uniformKind) {
        case NUR_UNIFORM_KERNEL_ARG:
        case NUR_UNIFORM_KERNEL_ARG_SAMPLER:
            return NUR_ADDRSPACE_GLOBAL;
        case NUR_UNIFORM_KERNEL_ARG_PRIVATE:
        case NUR_UNIFORM_PRIVATE_ADDR_SPACE:
            // Private memory has no address space of its own to name here, unlike local memory
            // below.
            return NUR_ADDRSPACE_NONE;
        case NUR_UNIFORM_KERNEL_ARG_LOCAL:
        case NUR_UNIFORM_LOCAL_ADDR_SPACE:
            return NUR_ADDRSPACE_LOCAL;
        // Whatever is neither a kernel argument nor a private or local address space is constant,
        // plain uniforms and block addresses included.
        default:
            return NUR_ADDRSPACE_CONSTANT;
    }
}

// Goes by the category of the uniform's type, which is a different numbering from the uniform's
// own category in uniformKindOf(). The folding of wide OpenCL vectors relies on NUR_SYM_UNIFORM to
// leave samplers and images out.
uint32_t symbolKindOf(const ztUNIFORM* uniform) {
    switch (sl::typeInfoOf(uniform).category) {
        case ztCATEGORY_SAMPLER:
            return NUR_SYM_SAMPLER;
        case ztCATEGORY_CL_SAMPLER:
            return NUR_SYM_SAMPLER_T;
        case ztCATEGORY_IMAGE:
            return NUR_SYM_IMAGE;
        case ztCATEGORY_CL_IMAGE:
            return NUR_SYM_IMAGE_T;
        default:
            return NUR_SYM_UNIFORM;
    }
}

// Serves the fields of structures as well as symbols. The type id must be set beforehand, because
// the image format depends on it. Layout flags are added to those already there, and addFields()
// adds the block's own afterwards.
void describeUniform(NUR_Symbol* symbol, const ztUNIFORM* uniform) {
    symbol->precision = translatePrecision(uniform->precision);
    symbol->qualifier = _tzcConv_ConvertTypeQualifier(sl::qualifiersOf(uniform));
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    // Only a matrix has an order of rows and columns. Vectors and scalars get neither flag.
    if (type.rows > 1)
        symbol->layoutFlags |=
            uniform->stageBits.isRowMajor ? NUR_LAYOUT_ROW_MAJOR : NUR_LAYOUT_COLUMN_MAJOR;
    // The texel format in the record counts for images only. For all else 0 stands for none.
    uint32_t format = type.category == ztCATEGORY_IMAGE ? uniform->imageTexelFormat : 0;
    // Buffer samplers are not images, so their format follows from the sampled type: four
    // components of 32 bits, as float, int or unsigned. An isampler buffer takes ztIMAGE_RGBA32I,
    // for example, and ends up with NUR_IMAGE_RGBA32I.
    switch (symbol->typeId) {
        case NUR_TYPE_SAMPLER_BUFFER:
            format = ztIMAGE_RGBA32F;
            break;
        case NUR_TYPE_ISAMPLER_BUFFER:
            format = ztIMAGE_RGBA32I;
            break;
        case NUR_TYPE_USAMPLER_BUFFER:
            format = ztIMAGE_RGBA32UI;
            break;
    }
    // The table has 14 entries, so 1 to 13 go on. With 0 or a number past the end, both the format
    // and its flag stay as they were.
    if (!format || format >= std::size(kImageFormats)) return;
    symbol->imageFormat = kImageFormats[format];
    // The flag goes with the format: it is set here only once imageFormat has been written.
    symbol->layoutFlags |= NUR_LAYOUT_HAS_IMAGE_FORMAT;
}

}  // namespace tzc::convert
