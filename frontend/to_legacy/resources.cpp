// What an application's shader asks of the built-in library about samplers, images and inputs. The
// kind of a function tells the linker what to pass beside the arguments of GLSL: a size, a second
// image, or the places of the samples.
#include <glslang/SPIRV/GLSL.std.450.h>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// clang-format off
const std::map<spv::Op, const char*> kAtomicNames = {
    {spv::OpAtomicIAdd, "Add"}, {spv::OpAtomicAnd, "And"}, {spv::OpAtomicOr, "Or"}, {spv::OpAtomicXor, "Xor"},
    {spv::OpAtomicSMin, "Min"}, {spv::OpAtomicUMin, "Min"}, {spv::OpAtomicSMax, "Max"}, {spv::OpAtomicUMax, "Max"},
    {spv::OpAtomicExchange, "Exchange"}, {spv::OpAtomicCompareExchange, "CompSwap"},
};
// clang-format on

// "float_2DArray"
std::string samplerName(const Type& image) {
    // The list is indexed by the SPIR-V dimension and must keep its order. For multisampled images
    // "MS" replaces the dimension, as in "int_MSArray".
    constexpr const char* kShapes[] = {"1D", "2D", "3D", "Cube", "2DRect", "buffer"};
    return glslNameOf(*image.element) + "_" +
           (image.image.isMultisampled ? "MS" : kShapes[image.image.dim]) +
           (image.image.isArrayed ? "Array" : "");
}

// "_2d_array"
std::string shapeName(const Type& image, const char* ofBuffer) {
    // Rectangles share the name of 2D images. The word for buffers comes from the caller, since
    // the load, store and atomic functions spell it differently from the size query.
    const char* shapes[] = {"_1d", "_2d", "_3d", "_cube", "_2d", ofBuffer};
    return std::string(shapes[image.image.dim]) + (image.image.isArrayed ? "_array" : "");
}

// "iimage_2d_array"
std::string imageName(const Type& image) {
    // Indexed by the scalar kind of the element, so the prefixes must stay in the order of Shape's
    // kinds.
    constexpr const char* kPrefixes[] = {"", "i", "u", "u"};
    return kPrefixes[image.element->shape().scalar] + ("image" + shapeName(image, "Buffer"));
}

ztFUNCTION_KIND levelQuery(uint32_t number) {
    // Relies on the kinds being numbered one after another, in the same order as the forms of
    // gather.
    return static_cast<ztFUNCTION_KIND>(ztFUNCTION_KIND_FIRST_LEVEL_QUERY + number);
}

}  // namespace

Value Emitter::callWith(const Instruction& in, const std::string& name, ztFUNCTION_KIND kind,
                        std::span<const Id> ids) {
    std::vector<LibraryArgument> arguments;
    for (const Id id : ids) arguments.push_back(argument(id));
    // An instruction without a result, such as an image write, passes no result type.
    return callLibrary("_kex_" + name, kind, arguments, in.type ? &resultType(in) : nullptr);
}

Operand Emitter::textureSize(Id sampler, const Operand& level, uint32_t count) {
    const Type& image = imageOf(module_.typeOf(sampler));
    std::vector<LibraryArgument> arguments = {argument(sampler)};
    // Only 1D, 2D, 3D and cube images that are not multisampled have levels, so only their
    // functions take one; level 0 stands in when none is given.
    if (image.image.dim < spv::DimRect && !image.image.isMultisampled)
        arguments.push_back({&integerType(1), Value{level ? level : 0}});
    return callLibrary("_kex_textureSize_" + samplerName(image), ztFUNCTION_KIND_TEXTURE_SIZE,
                       arguments, &integerType(count))[0];
}

// The component, or what is compared with, comes last.
Value Emitter::gather(const Instruction& in) {
    constexpr const char* kNames[] = {"textureGather_", "textureGatherOffset_",
                                      "textureGatherOffsets_"};
    constexpr uint32_t kOffset = +spv::ImageOperandsConstOffsetMask | spv::ImageOperandsOffsetMask;
    const uint32_t mask = in.operands.size() > 3 ? in[3] : 0;
    // Checked before the form is chosen, so that an operand the library functions have no argument
    // for stops the translation instead of being dropped.
    if (mask & ~(kOffset | spv::ImageOperandsConstOffsetsMask))
        spirv::notTranslated("an operand of " + in.name());
    // 0 is no offset, 1 a single offset, constant or not, and 2 an array of four. The same number
    // selects the name and the kind of the function.
    const uint32_t form = !mask ? 0 : mask & kOffset ? 1 : 2;
    std::vector<Id> ids = {in[0], in[1], in[2]};
    // The offset follows its mask in the instruction but goes before the component or reference in
    // the call: sampler, coordinate, offset, then in[2].
    if (form) ids.insert(ids.begin() + 2, in[4]);
    return callWith(in,
                    kNames[form] + samplerName(imageOf(module_.typeOf(in[0]))) +
                        (in.opcode == spv::OpImageDrefGather ? "Shadow" : ""),
                    levelQuery(form), ids);
}

Value Emitter::imageAtomic(const Instruction& in, const Texel& texel) {
    std::vector<Id> ids = {texel.image, texel.coordinate};
    // GLSL wants the comparator before the new value, while SPIR-V gives the value as operand 4
    // and the comparator as operand 5. The other atomics have their value at 3.
    if (in.opcode == spv::OpAtomicCompareExchange) ids.push_back(in[5]);
    ids.push_back(in[in.opcode == spv::OpAtomicCompareExchange ? 4 : 3]);
    return callWith(in,
                    std::string("imageAtomic") + kAtomicNames.at(in.opcode) + "_" +
                        imageName(*module_.typeOf(texel.image).element),
                    ztFUNCTION_KIND_IMAGE_ATOMIC, ids);
}

Value Emitter::interpolate(const Instruction& in) {
    constexpr const char* kNames[] = {"interpolateAtCentroid_", "interpolateAtSample_",
                                      "interpolateAtOffset_"};
    // The three GLSL.std.450 instructions have consecutive numbers, so the distance from the first
    // selects both name and kind. in[0] is the instruction set and in[1] this number, which is why
    // the arguments start at 2.
    const uint32_t form = in[1] - GLSLstd450InterpolateAtCentroid;
    return callWith(in, kNames[form] + glslNameOf(resultType(in)),
                    static_cast<ztFUNCTION_KIND>(ztFUNCTION_KIND_INTERPOLATE_AT_CENTROID + form),
                    in.from(2));
}

// An empty result means that no library function is called and the caller has to translate the
// instruction another way.
std::optional<Value> Emitter::resourceFunction(const Instruction& in) {
    if (kAtomicNames.contains(in.opcode)) {
        const Meaning target = meaning(in[0]);
        // Only an atomic on a texel goes to the library; one on any other pointer is left to the
        // caller.
        const Texel* texel = std::get_if<Texel>(&target);
        return texel ? std::optional(imageAtomic(in, *texel)) : std::nullopt;
    }
    // Compares opcode numbers: the fetch, gather, read, write and size instructions all lie in
    // this range. Others between them end in the default case.
    if (in.opcode < spv::OpImageFetch || in.opcode > spv::OpImageQuerySize) return std::nullopt;
    const Type& image = imageOf(module_.typeOf(in[0]));
    const auto first = [&](size_t count) { return in.from(0).first(count); };
    switch (in.opcode) {
        case spv::OpImageGather:
        case spv::OpImageDrefGather:
            return gather(in);
        case spv::OpImageFetch:
            if (image.image.isMultisampled) {
                // in[2] is the mask of image operands and is left out; in[3] is the sample to
                // fetch.
                return callWith(in,
                                "texelFetch_" + glslNameOf(*image.element) +
                                    (image.image.isArrayed ? "_array" : ""),
                                ztFUNCTION_KIND_LAST_LEVEL_QUERY, std::array{in[0], in[1], in[3]});
            }
            // A fetch from a buffer is done as an image load, with the same two arguments. Fetches
            // from other images are not library calls here.
            if (image.image.dim != spv::DimBuffer) return std::nullopt;
            [[fallthrough]];
        case spv::OpImageRead:
            return callWith(in, "image_load_" + imageName(image), ztFUNCTION_KIND_IMAGE_LOAD,
                            first(2));
        case spv::OpImageWrite:
            return callWith(in, "image_store_" + imageName(image), ztFUNCTION_KIND_IMAGE_STORE,
                            first(3));
        case spv::OpImageQuerySize:
        case spv::OpImageQuerySizeLod:
            // Sizes of sampled images are left to the caller. For storage images only the image is
            // passed, so a level given with the query has no part in it.
            if (!image.image.isStorage) return std::nullopt;
            return callWith(in, "image_size" + shapeName(image, "_buffer"),
                            ztFUNCTION_KIND_IMAGE_SIZE, first(1));

        default:
            return std::nullopt;
    }
}

}  // namespace frontend::legacy
