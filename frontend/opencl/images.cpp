// Images, and the functions of the extension cl_kex_asm. The value of an image is its descriptor;
// that of a sampled image has the sampler behind it.
#include "opencl/translator.h"

namespace frontend::opencl {
namespace {

// Translates SPIR-V image instructions and calls of cl_kex_asm into image instructions of the
// target. accessImage picks the case: reads, with or without a sampler, meet in readImage, and
// sizes, order and format come from library functions that queryImage calls. assemble does the
// same work for calls that are known only by name. Signs of integer texels come from
// signedTexels_, which findSignedTexels must have filled before a read or a write is translated,
// since withSign takes an id that is not in it as unsigned.
constexpr uint32_t kSamplerLane = 8;

uint32_t dimensionsOf(const Type& image) {
    // Dimensions other than 3D and 2D count as one, image buffers among them.
    return image.image.dim == spv::Dim3D ? 3 : image.image.dim == spv::Dim2D ? 2 : 1;
}
uint32_t coordinatesOf(const Type& image) {
    // The layer of an array is one more coordinate, so a 2D array has 2 + 1 = 3 and takes the 3D
    // forms of read and write.
    return dimensionsOf(image) + image.image.isArrayed;
}

Value asCoordinate(const Value& at, const Type& image) {
    // Integer coordinates are taken as signed. Lanes past the last coordinate are cut off, such as
    // the fourth of a float4 that addresses a 3D image.
    return (at.isFloat() ? at : at.signedIf(true)).slice(0, coordinatesOf(image));
}

}  // namespace

uint32_t imageTypeOf(const Type& image) {
    // This test has to come first: dimensionsOf gives 1 for a buffer, which would otherwise end as
    // a plain 1D image.
    if (image.image.dim == spv::DimBuffer) return ztTYPE_IMAGE_1D_BUFFER_T;
    if (dimensionsOf(image) == 3) return ztTYPE_IMAGE_3D_T;
    if (dimensionsOf(image) == 2)
        return image.image.isArrayed ? ztTYPE_IMAGE_2D_ARRAY_T : ztTYPE_IMAGE_2D_T;
    return image.image.isArrayed ? ztTYPE_IMAGE_1D_ARRAY_T : ztTYPE_IMAGE_1D_T;
}

// Gives nothing for an opcode that is not handled here, but an empty Value for a write, which is
// handled and has no result.
std::optional<Value> Translator::accessImage(const Instruction& in) {
    Value sizes;
    switch (in.opcode) {
        case spv::OpImageSampleExplicitLod:
            return readImage(in, *module_.typeOf(in[0]).element, value(in[0]),
                             value(in[0])[kSamplerLane]);
        case spv::OpImageRead:
            // This read has no sampler operand, so the constant 0 stands in its place and
            // readImage treats it as a fixed sampler.
            return readImage(in, module_.typeOf(in[0]), value(in[0]), constant(0));
        case spv::OpImageWrite: {
            const Type& type = module_.typeOf(in[0]);
            useDescriptors();
            code_.write(coordinatesOf(type) == 3 ? ztSL_IMAGE_WR_3D : ztSL_IMAGE_WR,
                        code_.copy(withSign(value(in[2]), in[2])), value(in[0]).slice(0, 4),
                        asCoordinate(value(in[1]), type));
            return Value{};
        }
        case spv::OpImageQuerySize:
        case spv::OpImageQuerySizeLod: {
            constexpr const char* kSizes[] = {"width", "height", "depth"};
            const uint32_t dimensions = dimensionsOf(module_.typeOf(in[0]));
            // The layer count follows the dimensions: a 2D array asks for width, height and
            // array_size, a 1D array for width and array_size.
            for (uint32_t i = 0; i < countOf(in); ++i)
                sizes += queryImage(in[0], i < dimensions ? kSizes[i] : "array_size");
            return sizes;
        }
        case spv::OpImageQueryOrder:
            // SPIR-V numbers the channel orders from 0, beginning with R, so the first constant is
            // subtracted. The format below is rebased in the same way.
            return code_.op(ztSL_SUB, queryImage(in[0], "order"), constant(TZC_IMAGE_ORDER_R));
        case spv::OpImageQueryFormat:
            return code_.op(ztSL_SUB, queryImage(in[0], "format"), constant(TZC_IMAGE_SNORM_INT8));
        default:
            return std::nullopt;
    }
}

Value Translator::readImage(const Instruction& in, const Type& type, const Value& image,
                            const Value& sampler) {
    const Value descriptor = image.slice(0, 4);
    const auto fixed = sampler.constant();
    // The pair can be registered with the kernel only if the image is a uniform and the sampler is
    // a constant or a uniform. An object may go on without that; a kernel may not.
    const bool isNamed = descriptor.lanes[0].uniform && (fixed || sampler.lanes[0].uniform);
    if (isNamed)
        check(ztKERNEL_FUNCTION_AddImageSampler(kernel_, descriptor.lanes[0].number,
                                                fixed.has_value(),
                                                fixed.value_or(sampler.lanes[0].number)));
    else if (!isObject_)
        notTranslated("an image or a sampler that is chosen at run time");
    const Value at = code_.gathered(asCoordinate(value(in[1]), type));
    // A read fills four lanes whatever the result needs; the surplus is cut off at the return.
    const Value texel = withSign(code_.temps(formatOf(in), 4), in.result);
    // The read has no operand for the sampler, so this instruction goes directly before it, with
    // the same texel and descriptor.
    code_.write(ztSL_IMAGE_SAMPLER, texel, descriptor, sampler);
    code_.write(coordinatesOf(type) == 3 ? ztSL_IMAGE_RD_3D : ztSL_IMAGE_RD, texel, descriptor, at);
    return texel.slice(0, countOf(in));
}

// By the calls that compileOpenCl has put around the read or into the write.
Value Translator::withSign(const Value& texel, Id id) const {
    // Integer types of OpenCL SPIR-V carry no sign, so it has to be looked up by the id of the
    // texel.
    return texel.isFloat() ? texel : texel.signedIf(signedTexels_.contains(id));
}

void Translator::findSignedTexels() {
    for (const Id function : module_.functionIds) {
        for (const Instruction& in : module_.function(function).code) {
            if (in.opcode != spv::OpFunctionCall) continue;
            // For a read the mark wraps the finished texel, so the argument is the id to remember;
            // for a write the result of the call is what gets stored.
            if (module_.name(in[0]) == "kex_read_signed") signedTexels_.insert(in[1]);
            if (module_.name(in[0]) == "kex_write_signed") signedTexels_.insert(in.result);
        }
    }
}

// The flag says that an image has both registers. A driver that leaves images to the passes of NUR
// has them anyway, and the flag would take its kernels past those passes.
void Translator::useDescriptors() {
    if (!ztGetOptimizerOption()[ztOPTION_DRIVER_NUR_PATH])
        shader_->flags |= ztSHADER_FLAG_QUERIES_IMAGES;
}

Value Translator::queryImage(Id image, const std::string& what) {
    useDescriptors();
    const Value descriptor[] = {value(image)};
    return callLibrary("_kex_image_query_" + what + "_" +
                           ztvShaderTypeInfo[imageTypeOf(module_.typeOf(image))].name,
                       ztSL_UINT, descriptor);
}

// The format matters only to image reads, whose result has no argument to take it from.
Value Translator::assemble(const std::string& name, uint32_t format,
                           const std::vector<Value>& arguments) {
    const auto signedByName = [&](const Value& texel) {
        return name.ends_with("_i") ? texel.signedIf(true) : texel;
    };
    // Both marks pass their argument through; their effect lies in findSignedTexels.
    if (name == "kex_read_signed" || name == "kex_write_signed") return arguments.at(0);
    if (name == "kex_asm_longlo") return code_.split(arguments.at(0)).first;
    if (name == "kex_asm_longhi") return code_.split(arguments.at(0)).second;
    if (name == "kex_asm_mov_long") return code_.join(arguments.at(0), arguments.at(1));
    const bool reads = name.starts_with("kex_asm_image_rd_");
    if (!reads && !name.starts_with("kex_asm_image_wr_"))
        throw Error(Error::BadSource, "the function " + name + " is not defined");
    const Value texel =
        reads ? signedByName(code_.temps(format, 4)) : code_.copy(signedByName(arguments.at(2)));
    const Value at = arguments.at(1).signedIf(true);
    // Here the lanes of the coordinate choose the form of a write, as no image type is at hand.
    // Reads use the 3D form in every case.
    const uint32_t write = at.count() == 3 ? ztSL_IMAGE_WR_3D : ztSL_IMAGE_WR;
    code_.write(reads ? +ztSL_IMAGE_RD_3D : write, texel, arguments.at(0), at);
    return reads ? texel : Value{};
}

}  // namespace frontend::opencl
