// What whoever runs a shader has to know of its variables.
#include <algorithm>

#include "spirv/module.h"

namespace frontend::spirv {
namespace {

uint32_t descriptorTypeOf(const Module& module, const Type& pointer) {
    const Type& type = pointer.element->withoutArrays();
    if (type.isStruct()) {
        // Older modules keep storage buffers in the Uniform storage class and mark the struct with
        // BufferBlock, so the class alone does not tell.
        const bool isStorage = pointer.storage == spv::StorageClassStorageBuffer ||
                               module.decorations(type.id).contains(spv::DecorationBufferBlock);
        return isStorage ? TZC_DESCRIPTOR_STORAGE_BUFFER : TZC_DESCRIPTOR_UNIFORM_BUFFER;
    }
    if (type.kind == spv::OpTypeSampler) return TZC_DESCRIPTOR_SAMPLER;
    // A sampled image wraps the image type that holds the dimension. The dimension is tested
    // before the sampled kind, so a sampled image over a buffer becomes a uniform texel buffer and
    // not a combined image sampler.
    const Type::Image& image = (type.kind == spv::OpTypeSampledImage ? *type.element : type).image;
    if (image.dim == spv::DimSubpassData) return TZC_DESCRIPTOR_INPUT_ATTACHMENT;
    if (image.dim == spv::DimBuffer) {
        return image.isStorage ? TZC_DESCRIPTOR_STORAGE_TEXEL_BUFFER
                               : TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER;
    }
    if (type.kind == spv::OpTypeSampledImage) return TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
    return image.isStorage ? TZC_DESCRIPTOR_STORAGE_IMAGE : TZC_DESCRIPTOR_SAMPLED_IMAGE;
}

// `field` is the innermost one that holds the part.
void addMembers(const std::string& name, const Type& type, const Field* field, uint32_t offset,
                std::vector<Member>& members, size_t maxCount) {
    if (members.size() >= maxCount) return;
    if (type.isArray()) {
        const bool isSizedLater = type.kind == spv::OpTypeRuntimeArray;
        // An array of open length is shown by its element 0 alone. Element i lies i strides
        // further on: from offset 16 with stride 32, element 2 is at 80.
        for (uint32_t i = 0; i < (isSizedLater ? 1 : type.count); ++i) {
            addMembers(elementName(name, i), *type.element, field, offset + i * type.stride,
                       members, maxCount);
        }
    } else if (type.isStruct()) {
        // Each field replaces the one from outside, while an array hands its field on unchanged.
        // That is how matrices in an array still find their stride and order.
        for (const Field& inner : type.fields) {
            addMembers(field ? name + "." + inner.name : inner.name, *inner.type, &inner,
                       offset + inner.offset, members, maxCount);
        }
    } else {
        members.push_back({name, type.shape(), offset, field->matrixStride,
                           type.isMatrix() && field->isRowMajor(), type.width});
    }
}

}  // namespace

// The block has to be a struct: the walk starts without a field, and a leaf reads its matrix
// stride from the field around it. The outermost names get no prefix, so a result looks like
// "lights[1].color".
std::vector<Member> membersOf(const Type& block, size_t maxCount) {
    std::vector<Member> members;
    addMembers("", block, nullptr, 0, members, maxCount);
    return members;
}

void MatrixLayout::enter(const Field& field) {
    matrixStride = field.matrixStride;
    // The order counts only where the field holds matrices. Otherwise strideIn would take a plain
    // vector for a column of a row-major matrix and step by the matrix stride.
    isRowMajor = field.isRowMajor() && field.type->withoutArrays().isMatrix();
}

// The distance in bytes between neighbouring parts of the given type. For a matrix of floats with
// stride 16, column-major columns are 16 apart and the numbers in a column 4; row-major swaps the
// two, so its columns are 4 apart and the numbers in a column 16.
uint32_t MatrixLayout::strideIn(const Type& whole) const {
    if (whole.isArray()) return whole.stride;
    const bool crossesStride = whole.isMatrix() != isRowMajor;
    return crossesStride ? matrixStride : whole.width / 8;
}

// Looks through the functions of the module whether or not the entry point calls them. The
// derivative opcodes are one unbroken range.
static bool takesDerivatives(const Module& module) {
    return std::ranges::any_of(module.functionIds, [&](Id function) {
        return std::ranges::any_of(module.function(function).code, [](const Instruction& in) {
            return in.opcode >= spv::OpDPdx && in.opcode <= spv::OpFwidthCoarse;
        });
    });
}

StageLayout describeStage(const Module& module) {
    if (module.model > spv::ExecutionModelGLCompute)
        notTranslated("execution model " + std::to_string(module.model));
    if (module.model == spv::ExecutionModelGLCompute && takesDerivatives(module))
        notTranslated("derivatives between the threads of a work group");
    const auto has = [&](spv::ExecutionMode mode) { return module.modes.contains(mode); };
    // A mode that is absent, or has too few operands, counts as 1, which suits vertex counts,
    // invocations and group sizes alike.
    const auto number = [&](spv::ExecutionMode mode, size_t index = 0) {
        return has(mode) && index < module.modes.at(mode).size() ? module.modes.at(mode)[index] : 1;
    };
    // The place in the list of the mode that the shader has.
    const auto choice = [&](std::initializer_list<spv::ExecutionMode> modes) {
        // Without a match the answer is 0, the same as for the first mode in the list. The lists
        // therefore have to keep the order of the numbers that their fields expect.
        const auto found = std::find_if(modes.begin(), modes.end(), has);
        return found == modes.end() ? 0 : static_cast<uint32_t>(found - modes.begin());
    };
    const auto groupSize = [&](size_t axis) {
        // LocalSizeId wins over LocalSize, and its operands are ids of constants, not sizes.
        // Module::readConstant fills in this mode as well when it meets a constant decorated as
        // WorkgroupSize.
        if (!has(spv::ExecutionModeLocalSizeId)) return number(spv::ExecutionModeLocalSize, axis);
        const auto size = module.number(number(spv::ExecutionModeLocalSizeId, axis));
        if (!size) notTranslated("a work group whose size is computed");
        return *size;
    };
    // Fields are filled in for whichever stage it is. Triangles serves two of them: it is domain 0
    // in tessellation and input primitive 3 in a geometry shader.
    return {
        .stage = static_cast<Stage>(module.model),
        .outputVertices = number(spv::ExecutionModeOutputVertices),
        .domain = choice(
            {spv::ExecutionModeTriangles, spv::ExecutionModeQuads, spv::ExecutionModeIsolines}),
        .spacing = choice({spv::ExecutionModeSpacingEqual, spv::ExecutionModeSpacingFractionalEven,
                           spv::ExecutionModeSpacingFractionalOdd}),
        .ordering =
            has(spv::ExecutionModeVertexOrderCw) ? NUR_TESS_CLOCKWISE : NUR_TESS_COUNTER_CLOCKWISE,
        .pointMode = has(spv::ExecutionModePointMode),
        .invocations = number(spv::ExecutionModeInvocations),
        .inputPrimitive =
            choice({spv::ExecutionModeInputPoints, spv::ExecutionModeInputLines,
                    spv::ExecutionModeInputLinesAdjacency, spv::ExecutionModeTriangles,
                    spv::ExecutionModeInputTrianglesAdjacency}),
        .outputPrimitive = has(spv::ExecutionModeOutputLineStrip) ? NUR_GEOMETRY_LINE_STRIP
                           : has(spv::ExecutionModeOutputTriangleStrip)
                               ? NUR_GEOMETRY_TRIANGLE_STRIP
                               : NUR_GEOMETRY_POINTS,
        .testsEarly = has(spv::ExecutionModeEarlyFragmentTests),
        .groupSize = {groupSize(0), groupSize(1), groupSize(2)}};
}

bool isInput(const Instruction& variable) {
    return variable[0] == spv::StorageClassInput;
}

// Tells whether the outer array counts vertices and is no array of the source. In tessellation
// control that holds for inputs and outputs, in the two other stages for inputs alone. Data of a
// whole patch is excluded; a block may carry that decoration on its members, of which the first is
// asked.
bool hasVertices(const Module& module, Stage stage, const Instruction& variable) {
    const Type& type = *module.type(variable.type).element;
    const bool mayHave =
        stage == Stage::TessControl ||
        (isInput(variable) && (stage == Stage::TessEvaluation || stage == Stage::Geometry));
    const auto& fields = type.withoutArrays().fields;
    return mayHave && type.isArray() &&
           !module.decorations(variable.result).contains(spv::DecorationPatch) &&
           (fields.empty() || !fields[0].decorations.contains(spv::DecorationPatch));
}

const Type& typeOfOneVertex(const Module& module, Stage stage, const Instruction& variable) {
    const Type& type = *module.type(variable.type).element;
    return hasVertices(module, stage, variable) ? *type.element : type;
}

// A block without an instance name has a name on its type only.
std::string nameOf(const Module& module, const Instruction& variable) {
    const std::string name = module.name(variable.result);
    return name.empty() ? module.name(module.type(variable.type).element->withoutArrays().id)
                        : name;
}

// The number of coordinates without the layer of an arrayed image; a cube takes a direction of
// three.
uint32_t directionOf(const Type& image) {
    const spv::Dim dim = image.image.dim;
    return dim == spv::Dim1D || dim == spv::DimBuffer ? 1
           : dim == spv::Dim3D || dim == spv::DimCube ? 3
                                                      : 2;
}

std::string elementName(const std::string& name, uint32_t index) {
    return name + "[" + std::to_string(index) + "]";
}

Resource describeResource(const Module& module, const Instruction& variable,
                          const std::string& name) {
    constexpr uint32_t kMaxUniformBlockSize = 1 << 20;
    const Type& pointer = module.type(variable.type);
    const Type& type = pointer.element->withoutArrays();
    const Decorations& decorations = module.decorations(variable.result);
    // An unnamed variable leaves blockName empty, as nameOf falls back to that same name. The size
    // is that of one block, also where the binding is an array of them.
    Resource resource = {
        .name = name,
        .blockName = module.name(variable.result).empty() ? "" : module.name(type.id),
        .binding = {descriptorTypeOf(module, pointer),
                    decorations.get(spv::DecorationDescriptorSet),
                    decorations.get(spv::DecorationBinding), pointer.element->elementCount()},
        .byteSize = type.byteSize};
    if (resource.binding.type == TZC_DESCRIPTOR_UNIFORM_BUFFER) {
        if (type.byteSize > kMaxUniformBlockSize)
            notTranslated("a uniform block of more than a megabyte");
        resource.members = membersOf(type);
    }
    return resource;
}

// Numbers, vectors, matrices and arrays of them stay one entry; structs are split up, and arrays
// of structs by element too. The count is slots divided by slots: an array of three 4-column
// matrices has 12 / 4 = 3 elements.
void describeVarying(const std::string& name, const Type& type, uint32_t location,
                     uint32_t component, std::vector<Varying>& varyings) {
    const Type& inner = type.withoutArrays();
    if (!inner.isStruct()) {
        varyings.push_back(
            {name, inner.shape(), type.slots / std::max(inner.slots, 1u), location, component});
        return;
    }
    // The component applies to an undivided variable; parts of a struct start at component 0 of
    // their own location.
    for (uint32_t i = 0; i < type.partCount(); ++i) {
        describeVarying(type.isArray() ? elementName(name, i) : name + "." + type.fields[i].name,
                        type.part(i), location + type.slotOf(i), 0, varyings);
    }
}

}  // namespace frontend::spirv
