// Textures and images. A coordinate is put together as the chip takes it: the direction, of a line
// with y = 0, then the layer, then what a depth is compared with.
#include <algorithm>
#include <array>

#include "to_nur/translator.h"

namespace frontend {
namespace {

// The types for floats, ints and uints, and for comparisons; 0 where there is none.
struct Kind {
    spv::Dim dim;
    bool isArrayed;
    bool isMultisampled;
    // Indexed by classOf, with the type for comparisons in the fourth place. Rows that leave it
    // out get 0 there, which samplerTypeId refuses.
    std::array<uint32_t, 4> samplers;
    // Left empty for subpass inputs with samples, which declareResource makes samplers and not
    // images.
    std::array<uint32_t, 3> images;
};

// clang-format off
#define EACH(name) NUR_TYPE_##name, NUR_TYPE_I##name, NUR_TYPE_U##name
// The order within EACH, floats, ints, then uints, has to stay that of classOf. A kind is found by
// dimension, layers and samples together, and each such combination has one row.
constexpr Kind kKinds[] = {
    {spv::Dim1D,          false, false, {EACH(SAMPLER_1D), NUR_TYPE_SAMPLER_1D_SHADOW},                 {EACH(IMAGE_1D)}},
    {spv::Dim1D,          true,  false, {EACH(SAMPLER_1D_ARRAY), NUR_TYPE_SAMPLER_1D_ARRAY_SHADOW},     {EACH(IMAGE_1D_ARRAY)}},
    {spv::Dim2D,          false, false, {EACH(SAMPLER_2D), NUR_TYPE_SAMPLER_2D_SHADOW},                 {EACH(IMAGE_2D)}},
    {spv::Dim2D,          true,  false, {EACH(SAMPLER_2D_ARRAY), NUR_TYPE_SAMPLER_2D_ARRAY_SHADOW},     {EACH(IMAGE_2D_ARRAY)}},
    {spv::Dim2D,          false, true,  {EACH(SAMPLER_2D_MS)},                                          {EACH(IMAGE_2D_MSSA)}},
    {spv::Dim2D,          true,  true,  {EACH(SAMPLER_2D_MS_ARRAY)},                                    {EACH(IMAGE_2D_ARRAY_MSSA)}},
    {spv::Dim3D,          false, false, {EACH(SAMPLER_3D)},                                             {EACH(IMAGE_3D)}},
    {spv::DimCube,        false, false, {EACH(SAMPLER_CUBE), NUR_TYPE_SAMPLER_CUBE_SHADOW},             {EACH(IMAGE_CUBE)}},
    {spv::DimCube,        true,  false, {EACH(SAMPLER_CUBE_ARRAY), NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW}, {EACH(IMAGE_CUBE_ARRAY)}},
    {spv::DimRect,        false, false, {EACH(SAMPLER_2D_RECT), NUR_TYPE_SAMPLER_2D_RECT_SHADOW},       {EACH(IMAGE_2D)}},
    {spv::DimBuffer,      false, false, {EACH(SAMPLER_BUFFER)},                                         {EACH(IMAGE_BUFFER)}},
    {spv::DimSubpassData, false, false, {EACH(SAMPLER_2D)},                                             {EACH(SUBPASS_INPUT)}},
    {spv::DimSubpassData, false, true,  {EACH(SAMPLER_2D_MS)},                                          {}},
};
#undef EACH
// clang-format on

const Kind& kindOf(const Type& type) {
    const Type::Image& image = type.image;
    for (const Kind& kind : kKinds) {
        if (kind.dim == image.dim && kind.isArrayed == image.isArrayed &&
            kind.isMultisampled == image.isMultisampled)
            return kind;
    }
    spirv::notTranslated("this kind of image");
}

// Gives the column of kKinds. It counts on Shape numbering floats, ints and uints in the order of
// the columns; whatever is numbered above Uint shares the last one.
size_t classOf(const Type& image) {
    return std::min<size_t>(image.element->shape().scalar, Shape::Uint);
}

// The instructions for slices want a descriptor of two registers, which nothing allots to an image.
// The functions of the library do with one, and take the coordinate as GLSL has it.
bool needsLibrary(const Type& image) {
    // The form of the coordinate hangs on this as well as the call, so texelCoordinate and whoever
    // uses its result must ask about the same image.
    return directionOf(image) == 3 || image.image.isArrayed;
}

}  // namespace

// An operand that the instruction lacks stays empty, and sampleOnce then leaves its modifier
// unset. The four offsets of a gather lie together in offsets, which sample takes apart.
struct Translator::ImageOperands {
    Value bias, lod, dx, dy, offset, offsets, sample;
    Value component, reference;  // of a gather
};

// ---- types and handles

uint32_t Translator::samplerTypeId(const Type& image, bool compares) {
    const uint32_t id = kindOf(image).samplers[compares ? 3 : classOf(image)];
    if (!id) spirv::notTranslated("sampling this kind of image");
    return id;
}

uint32_t Translator::resourceTypeId(const Type& type, bool isSampled) {
    // An array of arrays is flattened: [2][3] becomes a single array of 6, made from the type
    // beneath all its dimensions.
    if (type.isArray()) {
        uint32_t id;
        check(NUR_Shader_AddArrayType(code_.shader(),
                                      resourceTypeId(type.withoutArrays(), isSampled),
                                      type.elementCount(), 0, &id));
        return id;
    }
    if (type.kind == spv::OpTypeSampler) return NUR_TYPE_SAMPLER;
    const Type& image = type.kind == spv::OpTypeSampledImage ? *type.element : type;
    return isSampled ? samplerTypeId(image, image.image.isDepth)
                     : kindOf(image).images[classOf(image)];
}

// An image and a sampler that are bound apart are named by a variable that stands for both.
Value Translator::samplerOf(const Handle& handle, bool compares) {
    const Pointer& image = handle.resource;
    const uint32_t type = samplerTypeId(handle.imageType(), compares);
    // Textures bound together with their sampler, texel buffers and attachments read as textures
    // are samplers already and need no pair.
    if (image.symbol->kind == NUR_SYM_SAMPLER) return indexed(image.symbol, image.offset, type);

    // A fetch may come with an image alone, and a default Pointer then stands in for the sampler.
    const Pointer sampler = handle.sampler.value_or(Pointer());
    Offset chosen;  // among all pairs that it may be
    uint32_t pairCount = 1, pairType = type;
    // A fixed index is written into the pair itself. A variable one makes the pair an array over
    // all elements of that part: with 4 images and 3 samplers there are 12 pairs, and image 2 with
    // sampler 1 is number 2 + 1 * 4 = 6.
    const auto elementOf = [&](const Pointer& part) -> uint16_t {
        if (!part.offset.variable) return part.offset.fixed;
        advance(chosen, sumOf(part.offset), pairCount);
        pairCount *= code_.type(part.symbol->typeId)->arrayLength;
        return NUR_ELEMENT_BY_REGISTER;
    };
    const uint16_t imageElement = elementOf(image), samplerElement = elementOf(sampler);
    // A variable index into an array of one gives one pair, which is still declared as an array.
    if (pairCount > 1 || chosen.variable)
        check(NUR_Shader_AddArrayType(code_.shader(), type, pairCount, 0, &pairType));
    NUR_Symbol* pair = code_.addSymbol(NUR_SYM_VARIABLE, code_.uniqueName("sampled"), pairType,
                                       NUR_STORAGE_GLOBAL, 0);
    nurSymbolSetSampledImage(pair, image.symbol, imageElement, sampler.symbol, samplerElement);
    return indexed(pair, chosen, type);
}

Value Translator::imageOf(const Pointer& image) {
    if (image.type->image.isMultisampled) spirv::notTranslated("storage images with samples");
    return indexed(image.symbol, image.offset, resourceTypeId(*image.type, false));
}

// ---- sampling

Value Translator::coordinateOf(const Type& image, Value given, const Value& reference,
                               bool projects) {
    // A line has a direction of 1 but fills a plane of 2, the second being y = 0.
    const uint32_t direction = directionOf(image), plane = std::max(direction, 2u);
    const uint32_t scalar = scalarOf(given.typeId);
    const WithPrecision ofPlaces(
        code_, reference ? std::max(given.precision(), reference.precision()) : given.precision());
    // A line with layers and a reference makes 2 + 1 + 1 = 4 components. A cube with both would
    // make 5, so sample takes the reference away before it calls here.
    const Value result =
        code_.variable(vectorOf(scalar, plane + image.image.isArrayed + (reference ? 1 : 0)));
    // The divisor lies right behind the direction. That is also the place of a layer, but SPIR-V
    // has no projection of arrayed images.
    const auto projected = [&](const Value& part) {
        return projects ? code_.op(NUR_OP_DIV, part.typeId, {part, given[direction]}) : part;
    };
    code_.move(result.components(0, direction), projected(given.components(0, direction)));
    if (direction < plane) code_.move(result[1], {scalar, 0});
    if (image.image.isArrayed) {
        // Read by its place in the given coordinate, which has no y for a line: {u, layer} becomes
        // {u, 0, layer}.
        Value layer = given[direction];
        if (scalar == NUR_TYPE_FLOAT) {
            // Rounds to the nearest layer and stops at the first: 2.6 becomes 3, while -0.7 gives
            // floor(-0.2) = -1 and then 0. Integer layers go through untouched.
            layer = code_.op(NUR_OP_FLOOR, scalar, {code_.op(NUR_OP_ADD, scalar, {layer, 0.5f})});
            layer = code_.op(NUR_OP_MAX, scalar, {layer, 0.0f});
        }
        code_.move(result[plane], layer);
    }
    if (reference) code_.move(result[result.count() - 1], projected(reference));
    return result;
}

Translator::ImageOperands Translator::imageOperands(const Instruction& in, size_t first) {
    ImageOperands operands;
    const uint32_t mask = first < in.operands.size() ? in[first++] : 0;
    if (mask & (spv::ImageOperandsMinLodMask | spv::ImageOperandsOffsetsMask))
        spirv::notTranslated("an operand of " + in.name());
    // Operands lie in the order of their bits in the mask, and each one taken moves first on. The
    // calls below must therefore keep that order; Grad comes twice since its one bit stands for
    // two operands.
    const auto take = [&](uint32_t bit, Value& operand) {
        if (mask & bit) operand = value(in[first++]);
    };
    take(spv::ImageOperandsBiasMask, operands.bias);
    take(spv::ImageOperandsLodMask, operands.lod);
    take(spv::ImageOperandsGradMask, operands.dx);
    take(spv::ImageOperandsGradMask, operands.dy);
    take(spv::ImageOperandsConstOffsetMask | spv::ImageOperandsOffsetMask, operands.offset);
    take(spv::ImageOperandsConstOffsetsMask, operands.offsets);
    take(spv::ImageOperandsSampleMask, operands.sample);

    // The gradients get the same y = 0 for a line as the coordinate does in coordinateOf.
    for (Value* gradient : {&operands.dx, &operands.dy}) {
        if (!*gradient) continue;
        const WithPrecision same(code_, gradient->precision());
        const Value whole =
            code_.variable(vectorOf(NUR_TYPE_FLOAT, std::max(gradient->count(), 2u)));
        code_.move(whole.components(0, gradient->count()), *gradient);
        if (gradient->count() == 1) code_.move(whole[1], 0.0f);
        *gradient = whole;
    }
    return operands;
}

Value Translator::sampleOnce(uint32_t opcode, uint32_t typeId, const Value& sampler,
                             const Value& coordinate, const ImageOperands& operands) {
    const Value result = code_.variable(typeId);
    NUR_Inst* inst = code_.add(opcode, result, {sampler, coordinate});
    NUR_Operand* modifiers = inst->src[2];
    const auto set = [&](auto setter, const Value& operand) {
        if (operand) setter(modifiers, code_.newOperand(operand));
    };
    set(NUR_Operand_SetTexldBias, operands.bias);
    set(NUR_Operand_SetTexldLod, operands.lod);
    set(NUR_Operand_SetTexldFetchMS, operands.sample);
    set(NUR_Operand_SetTexldGradientDx, operands.dx);
    set(NUR_Operand_SetTexldGradientDy, operands.dy);
    set(NUR_Operand_SetTexldGatherComp, operands.component);
    set(NUR_Operand_SetTexldGatherRefZ, operands.reference);
    set(NUR_Operand_SetTexldOffset, operands.offset);
    check(NUR_Inst_UpdateResOpType(inst));
    return result;
}

// Of integer coordinates and no sample. What the chip lacks, the function of the library does; it
// takes the coordinate as GLSL has it.
Value Translator::fetch(uint32_t typeId, const Handle& handle, Value place,
                        const ImageOperands& operands) {
    const Type& image = handle.imageType();
    // The chip's instruction takes the padded coordinate of coordinateOf and has a modifier for
    // the offset; the library takes the plain one, and the offset must be added beforehand.
    if (ztHW_HasFeature(ztGetHWCaps(), TZC_HW_TEXLD_U)) {
        return sampleOnce(NUR_OP_TEXLD_U, typeId, samplerOf(handle, false),
                          coordinateOf(image, place, {}, false), operands);
    }
    if (operands.offset) {
        // Works on a copy, since place may be a value that other instructions still use. The layer
        // keeps out of it: {5, 7, 3} of a 2D array moved by {1, -1} becomes {6, 6, 3}.
        const Value moved = code_.copy(place), direction = place.components(0, directionOf(image));
        code_.add(NUR_OP_ADD, moved.components(0, direction.count()), {direction, operands.offset});
        place = moved;
    }
    Value arguments[] = {samplerOf(handle, false), place, operands.lod ? operands.lod : Value(0)};
    // A buffer has no levels, so its function is called without the third argument.
    const bool isBuffer = image.image.dim == spv::DimBuffer;
    return code_.intrinsic(NUR_INTRIN_IMAGE_FETCH, typeId, {arguments, isBuffer ? 2u : 3u});
}

Value Translator::sample(const Instruction& in) {
    const spv::Op op = in.opcode;
    const bool gathers = op == spv::OpImageGather || op == spv::OpImageDrefGather;
    const bool projects =
        op >= spv::OpImageSampleProjImplicitLod && op <= spv::OpImageSampleProjDrefExplicitLod;
    const bool compares =
        op == spv::OpImageSampleDrefImplicitLod || op == spv::OpImageSampleDrefExplicitLod ||
        op == spv::OpImageSampleProjDrefImplicitLod ||
        op == spv::OpImageSampleProjDrefExplicitLod || op == spv::OpImageDrefGather;
    const Handle handle = meaningAs<Handle>(in[0]);
    const Type& image = handle.imageType();
    // A reference or a component takes the third place, which moves the mask one further.
    ImageOperands operands = imageOperands(in, gathers || compares ? 3 : 2);

    // The coordinate of a cube array has no channel left for the reference.
    Value reference = compares ? value(in[2]) : Value();
    // A gather has modifiers for both. Emptying reference here keeps coordinateOf from adding it
    // to the coordinate as well.
    if (gathers) {
        operands.component = compares ? Value(0) : value(in[2]);
        operands.reference = std::exchange(reference, {});
    } else if (compares && image.image.dim == spv::DimCube && image.image.isArrayed) {
        // The reference is about to travel in the place of the bias, so neither a bias nor a level
        // can go with it.
        if (operands.bias || operands.lod)
            spirv::notTranslated("a level for the comparison with a cube array");
        operands.bias = std::exchange(reference, {});
    }
    const bool fetches = op == spv::OpImageFetch;
    const Value place = fetches ? value(in[1]).as(NUR_TYPE_INT) : value(in[1]);
    // With a sample, the fetch goes on below as a TEXLD with integer coordinates and the sample as
    // its modifier.
    if (fetches && !operands.sample) return fetch(resultType(in), handle, place, operands);
    const Value coordinate = coordinateOf(image, place, reference, projects);
    const Value sampler = samplerOf(handle, compares);
    const uint32_t opcode = compares ? NUR_OP_TEXLDPCF : NUR_OP_TEXLD;
    if (!operands.offsets) return sampleOnce(opcode, resultType(in), sampler, coordinate, operands);

    // Each component has an offset of its own; the texel at the corner itself comes in w.
    const Value result = code_.variable(resultType(in));
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        operands.offset = operands.offsets.part(i, NUR_TYPE_INT_X2);
        code_.move(result[i],
                   sampleOnce(opcode, result.typeId, sampler, coordinate, operands)[NUR_CHANNEL_W]);
    }
    return result;
}

Value Translator::querySize(const Instruction& in) {
    const Handle handle = meaningAs<Handle>(in[0]);
    const Pointer& resource = handle.resource;
    const Type& image = handle.imageType();
    // The type has to follow the kind of the symbol, as an image may have been declared as a
    // texture or as an image; the element goes separately as an operand.
    const Value named =
        Value(resource.symbol)
            .part(0, resourceTypeId(*resource.type, resource.symbol->kind == NUR_SYM_SAMPLER));
    const Value element = sumOf(resource.offset);
    if (in.opcode == spv::OpImageQueryLevels || in.opcode == spv::OpImageQuerySamples) {
        const uint32_t kind = in.opcode == spv::OpImageQueryLevels ? NUR_INTRIN_IMAGE_QUERY_LEVELS
                                                                   : NUR_INTRIN_IMAGE_QUERY_SAMPLES;
        return code_.intrinsic(kind, resultType(in),
                               Values{indexed(resource.symbol, resource.offset, named.typeId)});
    }
    const Value base = code_.op(NUR_OP_GET_SAMPLER_LBS, NUR_TYPE_INT_X4, {named, element});
    // The layers are counted in the type of the result but come from elsewhere: a 2D array asks
    // for 3 numbers, of which 2 are width and height.
    const uint32_t count = module_.type(in.type).count - image.image.isArrayed;
    Value size = base.components(0, count);
    if (in.opcode == spv::OpImageQuerySizeLod) {
        // Each level halves the size down to no less than 1: a width of 16 at level 5 is 16 >> 5 =
        // 0 and becomes 1. The layers are taken from base afterwards and so do not shrink.
        size = code_.op(
            NUR_OP_MAX, size.typeId,
            {code_.op(NUR_OP_RSHIFT, size.typeId, {size, value(in[1]).as(NUR_TYPE_INT)}), 1});
    }
    const Value result = code_.variable(resultType(in));
    code_.move(result.components(0, count), size.as(scalarOf(result.typeId)));
    // From z even for a line with layers, whose result has the count in its second component.
    if (image.image.isArrayed)
        code_.move(result[count], base[NUR_CHANNEL_Z].as(scalarOf(result.typeId)));
    return result;
}

// ---- storage images

// That of an input attachment counts from the fragment.
Value Translator::texelCoordinate(const Type& image, const Value& given) {
    if (needsLibrary(image)) return given.as(NUR_TYPE_INT);
    const Value coordinate = coordinateOf(image, given.as(NUR_TYPE_INT), {}, false);
    if (image.image.dim != spv::DimSubpassData) return coordinate;
    const Value fragment = builtIn(spv::BuiltInFragCoord, true, NUR_TYPE_FLOAT_X4,
                                   NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED);
    // The given coordinate is a distance from the fragment: {0, 0} at {10.5, 4.5} reads the texel
    // {10, 4}.
    return code_.op(
        NUR_OP_ADD, NUR_TYPE_INT_X2,
        {coordinate, code_.op(NUR_OP_CONVERT, NUR_TYPE_INT_X2, {fragment.components(0, 2)})});
}

Value Translator::texelAddress(const Texel& texel) {
    // An address needs all its 32 bits, whatever the precision in force where the texel is used.
    const WithPrecision ofAddresses(code_, NUR_PRECISION_HIGH);
    const Values operands = {imageOf(texel.image), texel.coordinate};
    return needsLibrary(*texel.image.type)
               ? code_.intrinsic(NUR_INTRIN_IMAGE_ADDR, NUR_TYPE_UINT, operands)
               : code_.op(NUR_OP_IMG_ADDR, NUR_TYPE_UINT, operands);
}

bool Translator::accessImage(const Instruction& in) {
    switch (in.opcode) {
        // Emits no code: the two parts are only remembered together until an instruction samples
        // them through samplerOf.
        case spv::OpSampledImage:
            define(in,
                   Handle{meaningAs<Handle>(in[0]).resource, meaningAs<Handle>(in[1]).resource});
            break;
        case spv::OpImage:
            define(in, meaningAs<Handle>(in[0]));
            break;
        case spv::OpImageTexelPointer: {
            const Pointer image = pointer(in[0]);
            define(in, Texel{image, texelCoordinate(*image.type, value(in[1]))});
            break;
        }
        case spv::OpImageRead: {
            const Handle handle = meaningAs<Handle>(in[0]);
            const Pointer image = handle.resource;
            // An attachment declared as a sampler is read through the texture instructions, its
            // place still counted from the fragment.
            if (image.symbol->kind == NUR_SYM_SAMPLER) {
                const Value place = texelCoordinate(*image.type, value(in[1]));
                const ImageOperands operands = imageOperands(in, 2);
                define(in, operands.sample ? sampleOnce(NUR_OP_TEXLD, resultType(in),
                                                        samplerOf(handle, false), place, operands)
                                           : fetch(resultType(in), handle, place, operands));
                break;
            }
            const uint32_t type = resultType(in);
            // Both ways of loading give four components, of which the result keeps as many as its
            // type has.
            const uint32_t whole = vectorOf(scalarOf(type), 4);
            const Values operands = {imageOf(image), texelCoordinate(*image.type, value(in[1]))};
            const Value texel = needsLibrary(*image.type)
                                    ? code_.intrinsic(NUR_INTRIN_IMAGE_LOAD, whole, operands)
                                    : code_.op(NUR_OP_IMG_READ, whole, operands);
            define(in, texel.components(0, countOf(type)));
            break;
        }
        case spv::OpImageWrite: {
            const Pointer image = meaningAs<Handle>(in[0]).resource;
            const Value texel = code_.copy(value(in[2]).components(0, 4));
            const Values operands = {imageOf(image), texelCoordinate(*image.type, value(in[1])),
                                     texel};
            needsLibrary(*image.type)
                ? code_.intrinsic(NUR_INTRIN_IMAGE_STORE, texel.typeId, operands)
                : code_.op(NUR_OP_IMG_WRITE, texel.typeId, operands);
            break;
        }
        case spv::OpImageQueryLod: {
            const Handle handle = meaningAs<Handle>(in[0]);
            // This query is given no layer even for an arrayed image, so the coordinate is built
            // as if there were none; the sampler keeps its real type.
            Type plane = handle.imageType();
            plane.image.isArrayed = false;
            const Values arguments = {samplerOf(handle, false),
                                      coordinateOf(plane, value(in[1]), {}, false)};
            define(in, code_.intrinsic(NUR_INTRIN_IMAGE_QUERY_LOD, resultType(in), arguments));
            break;
        }
        case spv::OpImageQuerySizeLod:
        case spv::OpImageQuerySize:
        case spv::OpImageQueryLevels:
        case spv::OpImageQuerySamples:
            define(in, querySize(in));
            break;
        default:
            // Sampling, fetches and gathers form one run of opcodes. For anything outside it and
            // the cases above, false tells the caller that nothing was emitted.
            if (in.opcode < spv::OpImageSampleImplicitLod || in.opcode > spv::OpImageDrefGather)
                return false;
            define(in, sample(in));
    }
    return true;
}

}  // namespace frontend
