// What a type of SPIR-V is in registers, and what it is called on the legacy side.
#include <algorithm>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// Marks a slot of the table below that has no legacy type. The search treats it as no match, so
// such an image ends in notTranslated.
constexpr uint32_t kNone = ztTYPE_UNKNOWN;

// The types for floats, ints and uints, and for comparisons.
struct Kind {
    spv::Dim dim;
    bool isArrayed;
    bool isMultisampled;
    // Indexed by the scalar of the image: 0 for float, 1 for int, 2 for uint. Slot 3 is for depth
    // images.
    std::array<uint32_t, 4> samplers;
    // A row that lists no images keeps kNone in each slot, so a storage image of that kind is
    // refused.
    std::array<uint32_t, 3> images = {kNone, kNone, kNone};
};

// clang-format off
#define EACH(name) ztTYPE_##name, ztTYPE_I##name, ztTYPE_U##name
// No two rows share the same dim, isArrayed and isMultisampled, so the order of rows does not
// matter. EACH fills three slots in the order that the scalar index expects.
constexpr Kind kKinds[] = {
    {spv::Dim1D,     false, false, {EACH(SAMPLER_1D), ztTYPE_SAMPLER_1D_SHADOW}},
    {spv::Dim1D,     true,  false, {EACH(SAMPLER_1D_ARRAY), ztTYPE_SAMPLER_1D_ARRAY_SHADOW}},
    {spv::Dim2D,     false, false, {EACH(SAMPLER_2D), ztTYPE_SAMPLER_2D_SHADOW},                 {EACH(IMAGE_2D)}},
    {spv::Dim2D,     true,  false, {EACH(SAMPLER_2D_ARRAY), ztTYPE_SAMPLER_2D_ARRAY_SHADOW},     {EACH(IMAGE_2D_ARRAY)}},
    {spv::Dim2D,     false, true,  {EACH(SAMPLER_2D_MS), kNone}},
    {spv::Dim2D,     true,  true,  {EACH(SAMPLER_2D_MS_ARRAY), kNone}},
    {spv::Dim3D,     false, false, {EACH(SAMPLER_3D), kNone},                                    {EACH(IMAGE_3D)}},
    {spv::DimCube,   false, false, {EACH(SAMPLER_CUBE), ztTYPE_SAMPLER_CUBE_SHADOW},             {EACH(IMAGE_CUBE)}},
    {spv::DimCube,   true,  false, {EACH(SAMPLER_CUBE_ARRAY), ztTYPE_SAMPLER_CUBE_ARRAY_SHADOW}, {EACH(IMAGE_CUBE_ARRAY)}},
    {spv::DimRect,   false, false, {EACH(SAMPLER_2D_RECT), ztTYPE_SAMPLER_2D_RECT_SHADOW},       {EACH(IMAGE_2D)}},
    {spv::DimBuffer, false, false, {EACH(SAMPLER_BUFFER), kNone},                                {EACH(IMAGE_BUFFER)}},
};
#undef EACH
// clang-format on

uint32_t opaqueTypeIdOf(const Type& type) {
    const bool isSampled = type.kind == spv::OpTypeSampledImage;
    const Type& image = imageOf(type);
    if (!isSampled && !image.image.isStorage)
        spirv::notTranslated("a texture and a sampler that are bound apart");
    // Clamped to Uint, so that the index stays within the first three slots and can neither reach
    // the depth slot nor run past the images.
    const size_t scalar = std::min<size_t>(image.element->shape().scalar, Shape::Uint);
    for (const Kind& kind : kKinds) {
        if (kind.dim != image.image.dim || kind.isArrayed != image.image.isArrayed ||
            kind.isMultisampled != image.image.isMultisampled)
            continue;
        // Depth outweighs the scalar: a sampled 2D depth image takes slot 3,
        // ztTYPE_SAMPLER_2D_SHADOW. For a storage image isDepth is not asked.
        const uint32_t id =
            isSampled ? kind.samplers[image.image.isDepth ? 3 : scalar] : kind.images[scalar];
        if (id != kNone) return id;
    }
    spirv::notTranslated("this kind of image");
}

// Walks the type depth first and appends one operand per register. The order must agree with
// slotOf, since partOf cuts values apart by it.
void addShapes(const Type& type, Value& shapes) {
    if (type.isComposite()) {
        for (uint32_t i = 0; i < type.partCount(); ++i) addShapes(type.part(i), shapes);
    } else if (type.isOpaque()) {
        // A sampler is a number, but for that of a buffer, which is a descriptor like an image.
        const Type& image = imageOf(type);
        // A sampled 2D image gives a plain number, while a sampled buffer or a bare image gives
        // four uint channels.
        const bool isNumber = type.kind != spv::OpTypeImage && image.image.dim != spv::DimBuffer;
        shapes.push_back(isNumber ? Operand(0) : Operand::constant(ztSL_UINT, 0, 4));
    } else if (type.kind != spv::OpTypeVoid) {
        // The bits are zero, and Emitter::constant relies on that: it returns these shapes as they
        // are for false and null.
        shapes.push_back(Operand::constant(formatOf(type), 0, type.count));
    }
}

}  // namespace

uint32_t formatOf(const Type& type) {
    constexpr uint32_t kFormats[] = {ztSL_FLOAT, ztSL_INT, ztSL_UINT, ztSL_BOOL};
    // Narrow numbers share the format of 32 bits, so a half counts as ztSL_FLOAT. A width of zero
    // means that the type is no number.
    if (type.width && type.width <= 32 && type.shape().rows <= 4)
        return kFormats[type.shape().scalar];
    spirv::notTranslated(type.width ? "numbers of " + std::to_string(type.width) + " bits"
                                    : "a value of " + Instruction{type.kind}.name());
}

Value shapesOf(const Type& type) {
    constexpr uint32_t kMostSlots = 1 << 16;
    // Tested before the walk, which would otherwise append an operand for each slot of a huge
    // array.
    if (type.slots > kMostSlots) spirv::notTranslated("a value of so many registers");
    Value shapes;
    addShapes(type, shapes);
    return shapes;
}

uint32_t typeIdOf(const Type& type) {
    if (type.isOpaque()) return opaqueTypeIdOf(type);
    // A vec3 passes 3 and 1. A matrix of 2 columns and 3 rows passes 2 and 3.
    return ztTYPE_GetTypeFromFormat(
        formatOf(type), static_cast<int32_t>(type.count),
        type.isMatrix() ? static_cast<int32_t>(type.element->count) : 1);
}

uint32_t precisionOf(const Type& type, bool isRelaxed) {
    const Type& inner = type.withoutArrays();
    // Arrays are looked through, but a struct is not asked for its shape. It is high unless it is
    // marked as relaxed.
    const bool isBool = !inner.isStruct() && inner.shape().scalar == Shape::Bool;
    return isBool || isRelaxed ? ztPRECISION_MEDIUM : ztPRECISION_HIGH;
}

uint32_t elementCountOf(const Type& type) {
    // Multiplies the dimensions: float[2][3] gives 2 * 3 * 1 = 6. What is no array counts as one.
    return type.isArray() ? type.count * elementCountOf(*type.element) : 1;
}

std::string glslNameOf(const Type& type) {
    constexpr const char* kScalars[] = {"float", "int", "uint", "bool"};
    constexpr const char* kVectors[] = {"vec", "ivec", "uvec", "bvec"};
    const auto [scalar, rows, columns] = type.shape();
    // Columns come first, as in GLSL: 2 columns of 3 rows are "mat2x3", and 3 of 3 are just
    // "mat3".
    if (columns > 1)
        return "mat" + std::to_string(columns) +
               (rows == columns ? "" : "x" + std::to_string(rows));
    return rows == 1 ? kScalars[scalar] : kVectors[scalar] + std::to_string(rows);
}

// The table is built once and lives until the program ends, so callers may keep the reference. The
// vectors point at the scalars in the same array, which therefore lies on the heap and does not
// move when the lambda returns its owner.
const Type& integerType(uint32_t count, bool isSigned) {
    static const auto types = [] {
        auto all = std::make_unique<std::array<Type, 8>>();
        for (uint32_t i = 0; i < all->size(); ++i) {
            (*all)[i] = {.kind = i < 2 ? spv::OpTypeInt : spv::OpTypeVector,
                         .width = 32,
                         .isSigned = i % 2 != 0,
                         .element = i < 2 ? nullptr : &(*all)[i % 2],
                         .count = i / 2 + 1,
                         .slots = 1};
        }
        return all;
    }();
    // Unsigned and signed types alternate: three signed components give 2 * 2 + 1 = 5, the entry
    // with count 5 / 2 + 1 = 3. A count outside 1 to 4 makes at() throw.
    return types->at(2 * (count - 1) + isSigned);
}

const Type& imageOf(const Type& type) {
    // Other types come back unchanged, so callers need not ask first whether a sampler is wrapped
    // around the image.
    return type.kind == spv::OpTypeSampledImage ? *type.element : type;
}

Value partOf(const Value& whole, const Type& type, uint32_t index) {
    if (index >= type.partCount()) spirv::damaged("a part that its value does not have");
    // A vector fills one register, so its part is a channel. Parts of other types are runs of
    // registers: in a struct of vec3[2] and a float, part 1 starts at slot 2 and has one slot.
    if (type.isVector()) return {whole.at(0)[index]};
    const auto first = whole.begin() + type.slotOf(index);
    return {first, first + type.part(index).slots};
}

}  // namespace frontend::legacy
