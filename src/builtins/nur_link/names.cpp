// The name of the library function for an intrinsic: "_kex_", the intrinsic's name, and what tells
// its forms apart. ../text/glsl has a function for each name that is formed here:
//
//     _kex_image_load_iimage_2d_array_rgba32i     a load or store: the image's type and its format
//     _kex_image_load_iimage_2d_array_1           the same on a chip with instructions for images:
//                                                 no format, and _1 if a texel lies in two images
//     _kex_image_addr_image_2d_array              the address of a texel: the image's type
//     _kex_image_fetch_for_sampler_usampler2D     texelFetch: the sampler's type
//     _kex_image_query_size_lod_2d_array          a query: the shape
//     _kex_transpose_mat3                         the type of the result
//     _kex_reflect_vec3                           any other: the type of the first argument
//     _kex_texld_sampler2D_bias                   the same, and the modifier of a texture read
#include "builtins/nur_link/link.h"
#include "hep.h"
#include "hwpass/middle/images.h"
#include "hwpass/walks.h"
#include "nur/code/intrinsics.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// Indexed by NUR_Symbol.imageFormat. The formats of four 16-bit channels have the plain name.
// clang-format off
constexpr const char* kFormatSuffixes[] = {
    "",
    "_rgba32f", "_rg32f", "_r32f", "_rgba32i", "_rg32i", "_r32i", "_rgba32ui", "_rg32ui", "_r32ui",
    "",         "_rg16f", "_r16f", "",         "_rg16i", "_r16i", "",          "_rg16ui", "_r16ui",
    "_rgba16", "_rgba16_snorm", "_rg16", "_rg16_snorm", "_r16", "_r16_snorm",
    "_bgra8",
    "_rgba8",  "_rgba8_snorm",  "_rg8",  "_rg8_snorm",  "_r8",  "_r8_snorm",
    "_rgba8i", "_rg8i", "_r8i", "_rgba8ui", "_rg8ui", "_r8ui",
    "_r5g6b5_unorm_pack16", "_abgr8_unorm_pack32", "_abgr8i_pack32", "_abgr8ui_pack32",
    "_a2r10g10b10_unorm_pack32", "_a2b10g10r10_unorm_pack32", "_a2b10g10r10ui_pack32",
};
// clang-format on
static_assert(std::size(kFormatSuffixes) == NUR_IMAGE_FORMAT_COUNT);

// What the type of an image or a sampler says of its shape.
struct Shape {
    explicit Shape(const NUR_BuiltinTypeInfo& type) {
        const bool isSampler = type.kind == NUR_TYPEKIND_SAMPLER;
        const auto has = [&](uint32_t samplerFlag, uint32_t imageFlag) {
            return (type.flags & (isSampler ? samplerFlag : imageFlag)) != 0;
        };
        isBuffer = has(NUR_BUILTIN_SAMPLER_BUFFER, NUR_BUILTIN_IMAGE_BUFFER);
        isLine = has(NUR_BUILTIN_SAMPLER_1D, NUR_BUILTIN_IMAGE_1D);
        isCube = has(NUR_BUILTIN_SAMPLER_CUBE, NUR_BUILTIN_IMAGE_CUBE);
        isSolid = has(NUR_BUILTIN_SAMPLER_3D, NUR_BUILTIN_IMAGE_3D);
        // Rectangles have the flag of arrays too.
        const bool isRectangle = type.typeId >= NUR_TYPE_SAMPLER_2D_RECT &&
                                 type.typeId <= NUR_TYPE_SAMPLER_2D_RECT_SHADOW;
        isArray = has(NUR_BUILTIN_SAMPLER_ARRAY, NUR_BUILTIN_IMAGE_ARRAY) && !isRectangle;
        // The type's name begins with it: uimage2D, usampler2D.
        letter = type.name[0] == 'u' ? "u" : type.name[0] == 'i' && type.name[1] != 'm' ? "i" : "";
    }

    const char* direction() const {
        return isLine ? "_1d" : isCube ? "_cube" : isSolid ? "_3d" : "_2d";
    }
    const char* layers() const { return isArray && !isBuffer ? "_array" : ""; }

    bool isBuffer, isLine, isCube, isSolid, isArray;
    const char* letter;
};

class NameBuilder {
  public:
    NameBuilder(const TZC_LIB_LINK_CONTEXT& context, const NUR_Inst* inst)
        : context_(context),
          inst_(inst),
          type_(innermostType(context.shader, argument(0) ? argument(0)->typeId : 0)),
          shape_(type_) {}

    FunctionName build() {
        const uint32_t kind = inst_->src[0]->intrinsic;
        add("_kex_", NUR_IntrinsicKindNames[std::min<uint32_t>(kind, NUR_INTRIN_LAST)]);
        if (kind == NUR_INTRIN_IMAGE_LOAD || kind == NUR_INTRIN_IMAGE_STORE) {
            addImage();
        } else if (kind == NUR_INTRIN_IMAGE_ADDR) {
            // The faces of a cube lie in memory as slices do.
            add("_image", shape_.isCube ? "_3d" : shape_.direction(),
                shape_.isCube ? "" : shape_.layers());
        } else if (kind == NUR_INTRIN_IMAGE_FETCH_FOR_SAMPLER) {
            addFetchedSampler();
        } else if (kind >= NUR_INTRIN_IMAGE_QUERY_FORMAT && kind <= NUR_INTRIN_IMAGE_QUERY_TYPE &&
                   kind != NUR_INTRIN_IMAGE_QUERY_SIZE_FOR_SAMPLER) {
            addQueried(kind);
        } else if (kind == NUR_INTRIN_TRANSPOSE) {
            add("_", typeInfo(inst_->dest).name);
        } else {
            add("_", type_.name, hasModifier(NUR_TEXLD_BIAS) ? "_bias" : "",
                hasModifier(NUR_TEXLD_LOD) ? "_lod" : "");
        }
        return name_;
    }

  private:
    const NUR_Operand* argument(uint32_t index) const {
        const NUR_Operand* list = sourceAt(inst_, 1);
        const bool isThere = isOfKind(list, NUR_OPND_PARAMETERS) && index < list->parameters->count;
        return isThere ? list->parameters->args[index] : nullptr;
    }
    bool hasModifier(uint32_t slot) const {
        return isOfKind(argument(2), NUR_OPND_TEXLD) && argument(2)->texld[slot];
    }

    template <class... Texts>
    void add(Texts... texts) {
        for (const char* text : {static_cast<const char*>(texts)...})
            (void)ztoOS_StrCatSafe(name_.text, sizeof name_.text, text);
    }

    void addImage() {
        add("_", shape_.letter, "image", shape_.isBuffer ? "Buffer" : shape_.direction(),
            shape_.layers());
        const NUR_Symbol* image = argument(0) ? resourceIn(inst_, argument(0)) : nullptr;
        if (!image) return;
        if (NUR_Shader_HwSupportsImageInst(context_.shader, context_.hw, /*isGraphics=*/false)) {
            add(hasExtraLayer(image, context_.hw) ? "_1" : "");
        } else if (image->imageFormat < std::size(kFormatSuffixes)) {
            add(kFormatSuffixes[image->imageFormat]);
        }
    }

    // The shapes are spelt as in the names of the types: sampler2D, but sampler_2d_array. A line is
    // read as a row of a plane, and nothing is compared.
    void addFetchedSampler() {
        const bool isMultisample = type_.flags & NUR_BUILTIN_SAMPLER_MS;
        const char* shape = shape_.isBuffer  ? "Buffer"
                            : shape_.isSolid ? "3D"
                            : shape_.isCube  ? "Cube"
                            : isMultisample  ? "_2d_ms"
                            : shape_.isArray ? "_2d"
                                             : "2D";
        add("_", shape_.letter, "sampler", shape, shape_.layers(),
            hasModifier(NUR_TEXLD_OFFSET) ? "_offset" : "");
    }

    void addQueried(uint32_t kind) {
        const bool asksSize =
            kind == NUR_INTRIN_IMAGE_QUERY_SIZE_LOD || kind == NUR_INTRIN_IMAGE_QUERY_SIZE ||
            (kind >= NUR_INTRIN_IMAGE_QUERY_WIDTH && kind <= NUR_INTRIN_IMAGE_QUERY_ARRAY_SIZE);
        const char* shape = shape_.isBuffer ? "_samplerBuffer" : shape_.direction();
        if (isOpenClKernel(context_.shader)) {
            add("_", type_.name);
        } else if (asksSize || kind == NUR_INTRIN_IMAGE_QUERY_LOD) {
            add(shape, asksSize ? shape_.layers() : "");
        }
    }

    const TZC_LIB_LINK_CONTEXT& context_;
    const NUR_Inst* inst_;
    const NUR_BuiltinTypeInfo& type_;  // of the first argument
    const Shape shape_;
    FunctionName name_ = {};
};

}  // namespace

FunctionName intrinsicFunctionName(const TZC_LIB_LINK_CONTEXT& context,
                                   const LinkRequest& request) {
    if (request.inst->opcode == NUR_OP_INTRINSIC) return NameBuilder(context, request.inst).build();
    FunctionName name;  // an EXTCALL says it itself
    (void)ztoOS_StrCopySafe(name.text, sizeof name.text,
                            textAt(context.shader, request.inst->src[0]->nameId));
    return name;
}

}  // namespace tzc
