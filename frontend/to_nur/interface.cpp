// The variables outside the functions: inputs and outputs, resources, private and shared ones. The
// compiler knows built-ins by their names, and declares none that the shader does not use.
#include <algorithm>

#include "to_nur/translator.h"

namespace frontend {
namespace {

// Gives the module's variables their symbols and files a Pointer to each one declared in globals_.
// declareVariables drives it: shared memory is laid out first, then the others are declared by
// storage class and given their initial values, and last come the code that fills shared memory
// and the list for transform feedback. Inputs and outputs get symbols through varyingSymbol, which
// keeps them in varyings_ and makes each on first need. Built-ins end in builtIn, where the name
// decides whether a symbol exists already. Descriptions of varyings, resources and push constants
// gather in shader_ along the way.
constexpr uint32_t kDeclared = NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED;
// Takes the place of a member's number in the keys of varyings_ when the whole variable is meant.
constexpr uint32_t kWhole = UINT32_MAX;

// clang-format off
const std::map<uint32_t, std::string> kBuiltInNames = {
    {spv::BuiltInPosition, "gl_Position"},
    {spv::BuiltInPointSize, "gl_PointSize"},
    {spv::BuiltInClipDistance, "gl_ClipDistance"},
    {spv::BuiltInCullDistance, "gl_CullDistance"},
    {spv::BuiltInVertexId, "gl_VertexID"},
    {spv::BuiltInInstanceId, "gl_InstanceID"},
    {spv::BuiltInVertexIndex, "gl_VertexIndex"},
    {spv::BuiltInInstanceIndex, "gl_InstanceIndex"},
    {spv::BuiltInPrimitiveId, "gl_PrimitiveID"},
    {spv::BuiltInInvocationId, "gl_InvocationID"},
    {spv::BuiltInLayer, "gl_Layer"},
    {spv::BuiltInTessLevelOuter, "gl_TessLevelOuter"},
    {spv::BuiltInTessLevelInner, "gl_TessLevelInner"},
    {spv::BuiltInTessCoord, "gl_TessCoord"},
    {spv::BuiltInPatchVertices, "gl_PatchVerticesIn"},
    {spv::BuiltInFragCoord, "gl_Position"},
    {spv::BuiltInPointCoord, "gl_PointCoord"},
    {spv::BuiltInFrontFacing, "gl_FrontFacing"},
    {spv::BuiltInSampleId, "gl_SampleID"},
    {spv::BuiltInSamplePosition, "gl_SamplePosition"},
    {spv::BuiltInSampleMask, "gl_SampleMask"},
    {spv::BuiltInFragDepth, "gl_FragDepth"},
    {spv::BuiltInHelperInvocation, "gl_HelperInvocation"},
    {spv::BuiltInNumWorkgroups, "gl_NumWorkGroups"},
    {spv::BuiltInWorkgroupId, "gl_WorkGroupID"},
    {spv::BuiltInLocalInvocationId, "gl_LocalInvocationID"},
    {spv::BuiltInGlobalInvocationId, "gl_GlobalInvocationID"},
    {spv::BuiltInLocalInvocationIndex, "gl_LocalInvocationIndex"},
    {spv::BuiltInSubgroupSize, "gl_SubgroupSize"},
    {spv::BuiltInNumSubgroups, "gl_NumSubgroups"},
    {spv::BuiltInSubgroupId, "gl_SubgroupID"},
    {spv::BuiltInSubgroupLocalInvocationId, "gl_SubgroupInvocationID"},
    {spv::BuiltInDeviceIndex, "gl_DeviceIndex"},
    {spv::BuiltInViewIndex, "gl_ViewIndex"},
};

// In the order of spv::ImageFormat. The compiler has no r11f_g11f_b10f.
constexpr NUR_ImageFormat kImageFormats[] = {
    NUR_IMAGE_UNKNOWN, NUR_IMAGE_RGBA32F, NUR_IMAGE_RGBA16F, NUR_IMAGE_R32F, NUR_IMAGE_RGBA8,
    NUR_IMAGE_RGBA8_SNORM, NUR_IMAGE_RG32F, NUR_IMAGE_RG16F, NUR_IMAGE_UNKNOWN, NUR_IMAGE_R16F,
    NUR_IMAGE_RGBA16, NUR_IMAGE_A2B10G10R10, NUR_IMAGE_RG16, NUR_IMAGE_RG8, NUR_IMAGE_R16,
    NUR_IMAGE_R8, NUR_IMAGE_RGBA16_SNORM, NUR_IMAGE_RG16_SNORM, NUR_IMAGE_RG8_SNORM,
    NUR_IMAGE_R16_SNORM, NUR_IMAGE_R8_SNORM, NUR_IMAGE_RGBA32I, NUR_IMAGE_RGBA16I, NUR_IMAGE_RGBA8I,
    NUR_IMAGE_R32I, NUR_IMAGE_RG32I, NUR_IMAGE_RG16I, NUR_IMAGE_RG8I, NUR_IMAGE_R16I, NUR_IMAGE_R8I,
    NUR_IMAGE_RGBA32UI, NUR_IMAGE_RGBA16UI, NUR_IMAGE_RGBA8UI, NUR_IMAGE_R32UI,
    NUR_IMAGE_A2B10G10R10UI, NUR_IMAGE_RG32UI, NUR_IMAGE_RG16UI, NUR_IMAGE_RG8UI, NUR_IMAGE_R16UI,
    NUR_IMAGE_R8UI,
};
// clang-format on

// Whether the shader may see a buffer change without a store to this variable.
bool mayChangeUnseen(const spirv::Module& module, const Instruction& variable, const Type& block) {
    // Either decoration counts on the variable, but on a member only volatile does; the members of
    // nested structures are not searched.
    const spirv::Decorations& whole = module.decorations(variable.result);
    return whole.contains(spv::DecorationAliased) || whole.contains(spv::DecorationVolatile) ||
           std::ranges::any_of(block.fields, [](const spirv::Field& field) {
               return field.decorations.contains(spv::DecorationVolatile);
           });
}

// Without anything between the numbers.
uint32_t capturedSize(const Type& type) {
    // Each component counts 4 bytes, so a vec3 takes 12, and a structure of a vec3 and two floats
    // takes 20.
    if (!type.isStruct() && !type.isArray())
        return type.shape().rows * type.shape().columns * sizeof(uint32_t);
    uint32_t size = 0;
    for (uint32_t i = 0; i < type.partCount(); ++i) size += capturedSize(type.part(i));
    return size;
}

// Whether the chip has instructions for them in this stage.
bool hasImages(const NUR_Shader* shader) {
    const TZC_HW_CONFIG chip = {*ztGetHWCaps(), nullptr};
    return NUR_Shader_HwSupportsImageInst(shader, &chip, false);
}

}  // namespace

uint32_t interpolationFlags(const spirv::Decorations& decorations) {
    return (decorations.contains(spv::DecorationFlat) ? NUR_SYMFLAG_FLAT : 0) |
           (decorations.contains(spv::DecorationInvariant) ? NUR_SYMFLAG_INVARIANT : 0) |
           (decorations.contains(spv::DecorationCentroid) ? NUR_IOFLAG_CENTROID : 0) |
           (decorations.contains(spv::DecorationSample) ? NUR_IOFLAG_SAMPLE : 0);
}

void Translator::declareVariables() {
    // Asking for these names takes them, so that a variable of the shader that bears one gets
    // another. builtIn finds symbols by name and would otherwise take such a variable for the
    // built-in.
    for (const auto& [which, name] : kBuiltInNames) code_.uniqueName(name);
    declareSharedMemory();
    for (const Instruction& variable : module_.variables) {
        const Type& type = *module_.type(variable.type).element;
        const WithPrecision declared(code_, precisionOf(variable.result));
        switch (variable[0]) {
            case spv::StorageClassInput:
            case spv::StorageClassOutput:
                // Variables outside the entry point's interface belong to other entry points of
                // the module. The continue also skips the initial value, for which globals_ would
                // have no entry.
                if (std::ranges::count(module_.interface, variable.result) == 0) continue;
                if (declareGroupMask(variable)) break;
                globals_[variable.result] = declareVarying(variable);
                break;
            case spv::StorageClassPrivate:
                globals_[variable.result] = {
                    .type = &type,
                    .symbol = code_.variable(typeId(type), module_.name(variable.result)).symbol};
                if (notes_)
                    notes_.addGlobal(
                        module_.name(variable.result), type,
                        code_.reserveRegisters(globals_[variable.result].symbol, type.slots));
                break;
            case spv::StorageClassUniformConstant:
            case spv::StorageClassUniform:
            case spv::StorageClassStorageBuffer:
            case spv::StorageClassPushConstant:
                globals_[variable.result] = declareResource(variable);
                break;
            case spv::StorageClassWorkgroup:
                break;
            default:
                spirv::notTranslated("storage class " + std::to_string(variable[0]));
        }
        // Operand 0 is the storage class and operand 1, if there, the initial value. Shared
        // variables wait for initializeSharedMemory, as one invocation alone is to write them.
        if (variable.operands.size() > 1 && variable[0] != spv::StorageClassWorkgroup)
            initialize(globals_.at(variable.result),
                       copyParts(value(variable[1]), module_.typeOf(variable[1]), type));
    }
    initializeSharedMemory();
    captureOutputs();
}

// Of what each vertex has, an invocation writes its own.
void Translator::initialize(const Pointer& pointer, const Value& value) {
    if (!pointer.awaitsElement) return store(pointer, value);
    const Value own = builtIn(spv::BuiltInInvocationId, true, NUR_TYPE_INT, kDeclared);
    const Type& vertex = *pointer.type->element;
    // The value holds the initial values of all vertices behind one another: invocation 2, with 3
    // slots a vertex, reads from slot 6 on and writes to its own vertex alone.
    Offset place;
    advance(place, own, vertex.slots);
    store(step(pointer, own), code_.copy(indexed(value.symbol, place, typeId(vertex))));
}

// ---- inputs and outputs

Pointer Translator::declareVarying(const Instruction& variable) {
    const bool isPerVertex = hasVertices(module_, shader_.stage, variable);
    const Type& type = typeOfOneVertex(module_, shader_.stage, variable);
    // The other stage counts on those that are not built in, used or not.
    if (module_.decorations(type.id).contains(spv::DecorationBlock)) {
        // Members get a symbol each. Built-in ones go without until something asks varyingSymbol
        // for them.
        for (uint32_t i = 0; i < type.fields.size(); ++i) {
            if (!type.fields[i].decorations.contains(spv::DecorationBuiltIn))
                varyingSymbol(variable, i);
        }
    } else if (!module_.decorations(variable.result).contains(spv::DecorationBuiltIn)) {
        varyingSymbol(variable, std::nullopt);
    }
    // Carries no symbol: the variable goes along instead, from which varyingSymbol can find the
    // one for a member. For per-vertex arrays the type keeps its outer dimension, and
    // awaitsElement says that the vertex is still to be chosen.
    return {.space = isPerVertex ? Pointer::Vertices : Pointer::Registers,
            .type = module_.type(variable.type).element,
            .variable = &variable,
            .awaitsElement = isPerVertex};
}

const NUR_Symbol* Translator::varyingSymbol(const Instruction& variable,
                                            std::optional<uint32_t> member) {
    // A reference to the entry itself, empty on first sight; the assignments to it further down
    // are what makes later calls return early.
    const NUR_Symbol*& known = varyings_[{variable.result, member.value_or(kWhole)}];
    if (known) return known;

    const Type* type = &typeOfOneVertex(module_, shader_.stage, variable);
    spirv::Decorations decorations = module_.decorations(variable.result);
    std::string name = nameOf(module_, variable);
    uint32_t location = decorations.get(spv::DecorationLocation);
    if (member) {
        // A member without a location of its own follows the one before it. In a block at 2 with a
        // vec4, a mat4 and a float they come to 2, 2 + 1 = 3 and 3 + 4 = 7; a location given
        // midway starts the count anew.
        for (uint32_t i = 0; i <= *member; ++i) {
            location = type->fields[i].decorations.get(
                spv::DecorationLocation, location + (i ? type->fields[i - 1].type->slots : 0));
        }
        const spirv::Field& field = type->fields[*member];
        decorations.merge(spirv::Decorations(field.decorations));
        // A block without an instance name shows its members under their own names, as GLSL does.
        name = module_.name(variable.result).empty() ? field.name : name + "." + field.name;
        type = field.type;
    } else if (const auto& fields = type->withoutArrays().fields; !fields.empty()) {
        // Of an array of blocks, the members say where it lies. Each has its own interpolation.
        for (const spv::Decoration which : {spv::DecorationLocation, spv::DecorationPatch}) {
            if (fields[0].decorations.contains(which))
                decorations.emplace(which, fields[0].decorations.at(which));
        }
        // The flags below are drawn from the variable's decorations, to which only location and
        // patch were copied, so per-sample members must be seen to here.
        for (const spirv::Field& field : fields) {
            if (field.decorations.contains(spv::DecorationSample) &&
                shader_.stage == Stage::Fragment)
                nurShaderSetFlag(code_.shader(), NUR_SHADERFLAG_SAMPLE_RATE);
        }
        location = decorations.get(spv::DecorationLocation);
    }

    const WithPrecision declared(
        code_, precisionFor(decorations.contains(spv::DecorationRelaxedPrecision)));
    uint32_t flags = kDeclared | interpolationFlags(decorations);
    // The stage before need not write an input that is only declared.
    if (isInput(variable) && !module_.isMentioned(variable.result))
        flags &= ~NUR_SYMFLAG_STATICALLY_USED;
    // This flag also makes builtIn choose the gl_in names for inputs and noteVarying leave out the
    // registers.
    if (hasVertices(module_, shader_.stage, variable)) flags |= NUR_SYMFLAG_ARRAYED_PER_VERTEX;
    // Interpolation at the sample makes sense only if the shader runs for each sample, which this
    // flag asks for.
    if (flags & NUR_IOFLAG_SAMPLE && shader_.stage == Stage::Fragment)
        nurShaderSetFlag(code_.shader(), NUR_SHADERFLAG_SAMPLE_RATE);
    if (decorations.contains(spv::DecorationBuiltIn)) {
        const uint32_t which = decorations.at(spv::DecorationBuiltIn);
        known = builtIn(which, isInput(variable), typeId(*type), flags);
        noteVarying(name, *type, known);
        return known;
    }
    if (decorations.get(spv::DecorationIndex)) spirv::notTranslated("a second source for blending");

    const uint32_t storage = decorations.contains(spv::DecorationPatch)
                                 ? isInput(variable) ? NUR_STORAGE_PATCH_IN : NUR_STORAGE_PATCH_OUT
                             : isInput(variable) ? NUR_STORAGE_IN
                                                 : NUR_STORAGE_OUT;
    // Stages are joined by location, so uniqueName is free to alter the name; describeVarying
    // below still gets the one from the module.
    NUR_Symbol* symbol = code_.addSymbol(NUR_SYM_VARIABLE, code_.uniqueName(name), typeId(*type),
                                         storage, flags | NUR_SYMFLAG_MATCH_BY_LOCATION);
    const uint32_t component = decorations.get(spv::DecorationComponent);
    nurSymbolSetLocation(symbol, static_cast<int32_t>(location));
    if (decorations.contains(spv::DecorationComponent))
        nurSymbolSetComponent(symbol, static_cast<int32_t>(component));
    if (decorations.contains(spv::DecorationNoPerspective)) nurSymbolSetNoPerspective(symbol);
    spirv::describeVarying(name, *type, location, component,
                           isInput(variable) ? shader_.inputs : shader_.outputs);
    noteVarying(name, *type, symbol);
    return known = symbol;
}

// Those of other vertices have no registers.
void Translator::noteVarying(const std::string& name, const Type& type, const NUR_Symbol* symbol) {
    const bool isInRegisters = !(symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX);
    // A nonzero endVirReg is taken to mean that registers are set aside already, so a built-in
    // that is reached more than once is not noted and allotted again.
    if (notes_ && isInRegisters && symbol->kind == NUR_SYM_VARIABLE && !symbol->endVirReg)
        notes_.addGlobal(name, type, code_.reserveRegisters(symbol, type.slots));
}

// For transform feedback. The library captures whole outputs, one behind the other in each buffer.
void Translator::captureOutputs() {
    using Place = std::pair<uint32_t, uint32_t>;  // buffer and offset
    struct Captured {
        const NUR_Symbol* symbol;
        uint32_t end, stride;
    };
    // Sorted by buffer and then by offset, so that the walk below meets the outputs in the order
    // they have in memory, however they are declared.
    std::map<Place, Captured> captured;
    for (const Instruction& variable : module_.variables) {
        const spirv::Decorations& whole = module_.decorations(variable.result);
        const Type& type = *module_.type(variable.type).element;
        const auto add = [&](const spirv::Decorations& own, const Type& part,
                             std::optional<uint32_t> member) {
            // Only an offset of its own makes an output captured; buffer and stride may come from
            // the variable around the member.
            if (!own.contains(spv::DecorationOffset)) return;
            const auto get = [&](spv::Decoration which) {
                return own.get(which, whole.get(which));
            };
            const uint32_t offset = own.at(spv::DecorationOffset);
            captured[{get(spv::DecorationXfbBuffer), offset}] = {varyingSymbol(variable, member),
                                                                 offset + capturedSize(part),
                                                                 get(spv::DecorationXfbStride)};
        };
        if (variable[0] != spv::StorageClassOutput) continue;
        add(whole, type, std::nullopt);
        for (uint32_t i = 0; i < type.fields.size(); ++i)
            add(type.fields[i].decorations, *type.fields[i].type, i);
    }
    if (captured.empty()) return;

    NUR_Shader* shader = code_.shader();
    check(NUR_IdList_Init(&shader->pool.mm, static_cast<uint32_t>(captured.size()),
                          &shader->transformFeedback.varyings));
    // The place at which the coming output has to begin. With a vec4 at 0 and a vec2 at 16 in
    // buffer 0, stride 24, it goes from (0, 0) to (0, 16), the last output ends at 24 without a
    // gap, and it moves on to (1, 0).
    Place next = {0, 0};
    for (auto at = captured.begin(); at != captured.end();) {
        const auto& [place, output] = *at++;
        const bool isLast = at == captured.end() || at->first.first != place.first;
        // Space before, between or behind the outputs has no place in a plain list, nor has a
        // buffer number that is left out.
        if (place != next || (isLast && output.stride > output.end))
            spirv::notTranslated("gaps between the outputs that transform feedback captures");
        next = isLast ? Place(place.first + 1, 0) : Place(place.first, output.end);
        check(NUR_IdList_Add(shader->transformFeedback.varyings, output.symbol->id));
        // Marks where one buffer ends and the next begins; the last buffer ends with the list.
        if (isLast && at != captured.end())
            code_.symbol(output.symbol->id)->flags2 |= NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
    }
}

// A symbol found by name and kind is returned as it was first made, and typeId and flags count
// only for a new one. Callers that need the place of the fragment, such as texelCoordinate, so
// share the declared input.
NUR_Symbol* Translator::builtIn(uint32_t which, bool isInput, uint32_t typeId, uint32_t flags) {
    if (!kBuiltInNames.contains(which)) spirv::notTranslated("built-in " + std::to_string(which));
    NUR_Shader* shader = code_.shader();
    const bool isGeometryInput = isInput && shader_.stage == Stage::Geometry;
    // Inputs that come once for each vertex are members of gl_in, which keeps them apart from an
    // output of the same name.
    std::string name = (isInput && flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX ? "gl_in." : "") +
                       kBuiltInNames.at(which);
    uint32_t kind = NUR_SYM_VARIABLE;
    uint32_t storage = isInput ? NUR_STORAGE_IN : NUR_STORAGE_OUT;
    switch (which) {
        case spv::BuiltInPrimitiveId:
            // A geometry shader can both read and write this built-in, and the suffix keeps the
            // two apart.
            if (isGeometryInput) name += "In";
            if (isGeometryInput) nurShaderSetFlag(shader, NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN);
            break;
        case spv::BuiltInInvocationId:
            if (isGeometryInput) nurShaderSetFlag(shader, NUR_SHADERFLAG_READS_INVOCATION_ID);
            break;
        case spv::BuiltInTessLevelOuter:
        case spv::BuiltInTessLevelInner:
            // Tessellation levels belong to the patch as a whole, whether or not the caller's
            // flags say so.
            storage = isInput ? NUR_STORAGE_PATCH_IN : NUR_STORAGE_PATCH_OUT;
            break;
        case spv::BuiltInSampleId:
        case spv::BuiltInSamplePosition:
            nurShaderSetFlag(shader, NUR_SHADERFLAG_SAMPLE_RATE);
            break;
        case spv::BuiltInSampleMask:
            if (isInput) name += "In";
            if (!isInput) storage = NUR_STORAGE_INOUT;
            break;
        case spv::BuiltInInstanceIndex:
            // Fixed to uint, so that the symbol does not depend on the type its first user asks
            // for.
            typeId = NUR_TYPE_UINT;
            break;
        case spv::BuiltInNumWorkgroups:
            // No stage input but a uniform, so the flags of the caller are replaced and not added
            // to.
            kind = NUR_SYM_UNIFORM;
            storage = NUR_UNIFORM_NUM_GROUPS;
            flags = NUR_UNIFLAG_USED | NUR_SYMFLAG_COMPILER_GEN;
            break;
    }
    NUR_Symbol* symbol = NUR_Shader_FindSymbolByName(shader, kind, name.c_str());
    return symbol ? symbol : code_.addSymbol(kind, name, typeId, storage, flags);
}

// ---- resources

Pointer Translator::declareResource(const Instruction& variable) {
    const Type& type = *module_.type(variable.type).element;
    const Type& inner = type.withoutArrays();
    if (!inner.isStruct() && !inner.isOpaque()) spirv::notTranslated("a uniform outside a block");
    const Resource resource =
        spirv::describeResource(module_, variable, code_.uniqueName(nameOf(module_, variable)));
    const uint32_t descriptor = resource.binding.type;
    const uint32_t flags = NUR_SYMFLAG_STATICALLY_USED | NUR_SYMFLAG_MATCH_BY_LOCATION;

    Pointer pointer = {.space = inner.isStruct() ? Pointer::Memory : Pointer::Resource,
                       .type = &type};
    // An array of arrays becomes one of all their elements.
    const auto blockTypeId = [&] {
        uint32_t id = typeId(inner);
        if (type.isArray())
            check(NUR_Shader_AddArrayType(code_.shader(), id, type.elementCount(), 0, &id));
        return id;
    };
    NUR_Symbol* symbol;
    if (descriptor == TZC_DESCRIPTOR_STORAGE_BUFFER) {
        symbol = code_.addSymbol(NUR_SYM_BUFFER, resource.name, blockTypeId(), 0,
                                 flags | NUR_SYMFLAG_NEEDS_EXPANSION);
        symbol->storageBlock->dataSize = resource.byteSize;
        noteBlock(resource.name, type, symbol);
        if (mayChangeUnseen(module_, variable, inner)) symbol->qualifier |= NUR_QUALIFIER_VOLATILE;
        // A runtime array can only be the last member, so a look at the back is enough.
        if (!inner.fields.empty() && inner.fields.back().type->kind == spv::OpTypeRuntimeArray)
            nurSymbolSetBlockFlag(symbol, NUR_BLOCK_UNSIZED);
    } else if (descriptor == TZC_DESCRIPTOR_UNIFORM_BUFFER) {
        symbol = code_.addSymbol(NUR_SYM_UBO, resource.name, blockTypeId(), 0,
                                 flags | NUR_SYMFLAG_NEEDS_EXPANSION | NUR_UNIFLAG_USED);
        symbol->uniformBlock->dataSize = resource.byteSize;
        noteBlock(resource.name, type, symbol);
    } else {
        // Only a texture can be read by samples.
        const bool isSampledAttachment = descriptor == TZC_DESCRIPTOR_INPUT_ATTACHMENT &&
                                         (inner.image.isMultisampled || !hasImages(code_.shader()));
        // A texture bound without its sampler is left an image here; samplerOf pairs it with one
        // when it is sampled.
        const bool isSampler = descriptor == TZC_DESCRIPTOR_SAMPLER || isSampledAttachment ||
                               descriptor == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER ||
                               descriptor == TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER;
        symbol = code_.addSymbol(isSampler ? NUR_SYM_SAMPLER : NUR_SYM_IMAGE, resource.name,
                                 resourceTypeId(type, isSampler), 0, flags | NUR_UNIFLAG_USED);
        if (isSampledAttachment) symbol->flags |= NUR_UNIFLAG_READ_AS_TEXTURE;
        const size_t format = inner.image.format;
        // The formats are numbered as in SPIR-V and index the table; one behind its end is treated
        // like one the compiler lacks.
        const uint32_t number = format < std::size(kImageFormats) ? kImageFormats[format] : 0;
        // Code in place of the chip's instructions would take it for one of halves.
        if (!isSampler && format && !number && !hasImages(code_.shader()))
            spirv::notTranslated("an image format that only the chip could know");
        if (format) nurSymbolSetImageFormat(symbol, number);
    }
    pointer.symbol = symbol;
    // The first index into an array of blocks chooses a block, so a pointer to the whole array
    // still lacks its element.
    pointer.awaitsElement = inner.isStruct() && type.isArray();

    // Push constants have no set or binding, and are reported through pushConstants and
    // pushedBlock and not among the resources.
    if (variable[0] != spv::StorageClassPushConstant) {
        nurSymbolSetBinding(symbol, static_cast<int32_t>(resource.binding.set),
                            static_cast<int32_t>(resource.binding.binding));
        shader_.resources.push_back(resource);
        return pointer;
    }
    // The memory of push constants begins at their first member.
    uint32_t first = inner.byteSize;
    // With members at 16 and 32 in a block of 48 bytes, first becomes 16, the size 32 and the
    // pointer's offset -16, which brings the member at 32 to 16.
    for (const spirv::Field& field : inner.fields) first = std::min(first, field.offset);
    nurSymbolSetBlockFlag(symbol, NUR_BLOCK_PUSH_CONSTANT);
    nurSymbolSetOffset(symbol, first);
    symbol->uniformBlock->dataSize = inner.byteSize - first;
    pointer.offset.fixed = -first;
    shader_.pushConstants = {first, inner.byteSize - first};
    shader_.pushedBlock = resource;
    return pointer;
}

void Translator::noteBlock(const std::string& name, const Type& type, const NUR_Symbol* symbol) {
    const bool isUniform = symbol->kind == NUR_SYM_UBO;
    const uint16_t index =
        isUniform ? symbol->uniformBlock->blockIndex : symbol->storageBlock->blockIndex;
    std::vector<SourceNotes::BlockPlace> places;
    for (uint32_t i = 0; i < type.elementCount(); ++i)
        places.push_back({index, static_cast<uint16_t>(i)});
    notes_.addBlock(name, type, isUniform, places);
}

// One buffer holds the shared variables of all groups that run at the same time. The compiler puts
// their number in place of the marker.
void Translator::declareSharedMemory() {
    // Has to fit into 16 bits, as the division below may be done in a USHORT.
    constexpr uint32_t kConcurrentGroupsMarker = 0x1234;
    std::vector<Pointer*> shared;
    uint32_t size = 0;
    for (const Instruction& variable : module_.variables) {
        if (variable[0] != spv::StorageClassWorkgroup) continue;
        const Type& type = *module_.type(variable.type).element;
        // Rounds up to the alignment: 20 bytes and an alignment of 16 give (20 + 15) / 16 * 16 =
        // 32.
        size = (size + type.alignment - 1) / type.alignment * type.alignment;
        // The entries stay without a symbol until the address exists; the pointers into globals_
        // are kept for that last step.
        shared.push_back(
            &(globals_[variable.result] = {.space = Pointer::Memory,
                                           .type = &type,
                                           .offset = {size},
                                           .layout = {type.withoutArrays().alignment}}));
        size += type.byteSize;
    }
    if (shared.empty()) return;
    // Makes the share of a group a multiple of 16, so that each share begins on such a boundary
    // from the start of the buffer.
    size = (size + 15) / 16 * 16;

    NUR_Symbol* memory = code_.addSymbol(NUR_SYM_BUFFER, "#sh_sharedVar", NUR_TYPE_UINT, 0,
                                         kDeclared | NUR_SYMFLAG_COMPILER_GEN);
    nurSymbolSetSharedMemory(code_.shader(), memory, size);
    const auto variable = [&](const char* name, uint32_t storage) {
        return Value(code_.addSymbol(NUR_SYM_VARIABLE, name, NUR_TYPE_UINT, storage,
                                     NUR_SYMFLAG_NEEDS_EXPANSION));
    };
    const Value index = variable("gl_WorkGroupIndex", NUR_STORAGE_IN);
    const Value group = variable("#sh_workgroupId", NUR_STORAGE_GLOBAL);
    const Value address = variable("#sh_localMemoryAddress", NUR_STORAGE_GLOBAL);
    // A chip without 32-bit division takes the remainder in 16 bits instead.
    const uint32_t divided =
        ztHW_HasFeature(ztGetHWCaps(), TZC_HW_INT32_DIV) ? NUR_TYPE_UINT : NUR_TYPE_USHORT;
    // Groups take turns with the shares: if 4 run at once and a share has 32 bytes, group 9 gets
    // share 9 % 4 = 1, which begins at memory + 32.
    code_.add(NUR_OP_IMOD, group.as(divided),
              {index.as(divided), {divided, kConcurrentGroupsMarker}});
    code_.add(NUR_OP_MAD, address, {group, size, memory});
    for (Pointer* pointer : shared) pointer->symbol = address.symbol;
}

// One invocation gives the shared variables their values, and all others wait for it.
void Translator::initializeSharedMemory() {
    const auto hasValue = [](const Instruction& variable) {
        return variable[0] == spv::StorageClassWorkgroup && variable.operands.size() > 1;
    };
    // Returns before any code is emitted, so that a shader without such initial values pays for no
    // wait.
    if (std::ranges::none_of(module_.variables, hasValue)) return;
    const Value index = builtIn(spv::BuiltInLocalInvocationIndex, true, NUR_TYPE_UINT, kDeclared);
    NUR_Label* filled = code_.newLabel(code_.uniqueName("filled"));
    // Invocation 0 falls through and does the stores; the others jump past them.
    code_.jumpIf(NUR_COND_NE, index, 0u, filled);
    for (const Instruction& variable : module_.variables)
        if (hasValue(variable)) store(globals_.at(variable.result), value(variable[1]));
    // The label stands before the wait, so that invocation 0 arrives there too. A barrier that one
    // invocation missed would hold up the group.
    code_.place(filled);
    waitForGroup();
}

}  // namespace frontend
