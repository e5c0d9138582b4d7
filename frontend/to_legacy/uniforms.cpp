// Uniforms, blocks, and private and shared variables. The block of the loose uniforms is none here:
// its members lie in registers. Code reaches a real block through its address alone, and the
// records of its members only say where they lie.
#include <algorithm>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// clang-format off
const std::map<uint32_t, ztIMAGE_FORMAT> kImageFormats = {
    {spv::ImageFormatRgba32f,    ztIMAGE_RGBA32F},
    {spv::ImageFormatRgba16f,    ztIMAGE_RGBA16F},
    {spv::ImageFormatR32f,       ztIMAGE_R32F},
    {spv::ImageFormatRgba8,      ztIMAGE_RGBA8},
    {spv::ImageFormatRgba8Snorm, ztIMAGE_RGBA8_SNORM},
    {spv::ImageFormatRgba32i,    ztIMAGE_RGBA32I},
    {spv::ImageFormatRgba16i,    ztIMAGE_RGBA16I},
    {spv::ImageFormatRgba8i,     ztIMAGE_RGBA8I},
    {spv::ImageFormatR32i,       ztIMAGE_R32I},
    {spv::ImageFormatRgba32ui,   ztIMAGE_RGBA32UI},
    {spv::ImageFormatRgba16ui,   ztIMAGE_RGBA16UI},
    {spv::ImageFormatRgba8ui,    ztIMAGE_RGBA8UI},
    {spv::ImageFormatR32ui,      ztIMAGE_R32UI},
};
// clang-format on

ztIMAGE_FORMAT imageFormatOf(const Type& type) {
    // Formats outside the table, unknown ones included, become ztIMAGE_DEFAULT. addMember also
    // asks this for types that are no images.
    const auto found = kImageFormats.find(type.image.format);
    return found == kImageFormats.end() ? ztIMAGE_DEFAULT : found->second;
}

// Without instructions for images, code would take one of another format for one of halves.
void requireFormat(const Type& type, Stage stage) {
    // Types other than images, unknown formats and listed formats pass at once. The chip decides
    // just for the rest.
    const TZC_HW_CONFIG chip = {*ztGetHWCaps(), nullptr};
    if (type.kind == spv::OpTypeImage && type.image.format != spv::ImageFormatUnknown &&
        !kImageFormats.contains(type.image.format) &&
        !NUR_Shader_HwSupportsImageInst(nullptr, &chip, stage != Stage::Compute))
        spirv::notTranslated("an image format that only the chip could know, which has no images");
}

// Its texels have 16 bytes, of which an image holds 8.
bool isWide(const Type& type) {
    // Four channels of 32 bits make 16 bytes, so these three formats need a second layer. With 16
    // bits each, as in rgba16f, 8 bytes suffice. Buffers are left out whatever their format.
    const ztIMAGE_FORMAT format = imageFormatOf(type);
    return type.image.dim != spv::DimBuffer &&
           (format == ztIMAGE_RGBA32F || format == ztIMAGE_RGBA32I || format == ztIMAGE_RGBA32UI);
}

// The layer repeats the type, the array lengths and the texel format of the image, and hangs below
// it, with position as its parent.
void addExtraLayer(ztSHADER* shader, int16_t position) {
    const ztUNIFORM* image = shader->uniforms[position];
    ztUNIFORM* layer;
    check(ztSHADER_AddUniformEx1(
        shader, (std::string("#sh_imageExtraLayer_") + image->name).c_str(), image->type,
        ztPRECISION_HIGH, -1, -1, -1, image->arrayDimCount, image->arrayLengths, ztUNIFORM_NORMAL,
        0, position, -1, image->imageTexelFormat, nullptr, &layer));
    layer->flags |= ztUNIFORM_KIND_EXTRA_LAYER | +ztUNIFORM_FLAG_COMPILER_MADE;
}

// Of the innermost dimension.
int32_t strideOf(const Type& type) {
    if (!type.isArray()) return 0;
    // Descends to the last array: for float[2][3] it returns the distance between floats, not that
    // between the rows of three.
    return type.element->isArray() ? strideOf(*type.element) : static_cast<int32_t>(type.stride);
}

}  // namespace

ztDESCRIPTION blockDescription(int16_t previous) {
    ztDESCRIPTION description = {};
    // The other fields start at zero. A previous of -1 starts a new chain of blocks.
    description.descWord = ztVARIABLE_BLOCK;
    description.prevBlock = previous;
    description.precision = ztPRECISION_HIGH;
    return description;
}

// Where a member hangs in its tree, and where it lies in its block.
struct Emitter::Link {
    // In the three indices, -1 stands for none: a record without a parent is at the top, and one
    // without a previous is the first among its siblings.
    int16_t parent = -1;
    int16_t previous = -1;
    // Also tells addMember which kind it has: with -1 the member is a loose uniform and lies in
    // registers, otherwise it lies in memory.
    int16_t block = -1;
    bool isStorage = false;
    // In bytes from the start of the block, not from the parent.
    uint32_t offset = 0;
    const spirv::Field* field = nullptr;  // the innermost one that holds it
    bool isRelaxed = false;               // that one, or the variable

    // The precision is replaced, not combined: a field counts by its own mark, whatever the struct
    // around it says.
    void enter(const spirv::Field& inner) {
        field = &inner;
        isRelaxed = inner.isRelaxed();
    }
};

void Emitter::declareVariables() {
    // The order matters, since the work that each variable adds to the prologue runs in the order
    // of declaration.
    for (const Instruction& variable : module_.variables) declareVariable(variable);
}

void Emitter::declareVariable(const Instruction& variable) {
    // The result of a variable is a pointer, so the type of what it holds is one step further in.
    const Type& type = *resultType(variable).element;
    Pointer& place = globals_[variable.result];
    switch (variable[0]) {
        case spv::StorageClassInput:
        case spv::StorageClassOutput:
            // An input or output that the interface does not list gets no varying, and its entry
            // in globals_ keeps its default.
            if (std::ranges::count(module_.interface, variable.result) == 0) break;
            place = declareVarying(variable);
            noteVariable(variable, place);
            break;
        case spv::StorageClassPrivate: {
            // Other objects know it by its name, so each part has a record.
            std::vector<int16_t> records;
            // The list is not read afterwards. Passing it makes declareTemps add a record even for
            // a single register, which would otherwise go without.
            place = Pointer::to(
                Pointer::Registers, type,
                declareTemps(module_.name(variable.result), type,
                             module_.isRelaxed(variable.result), ztVARIABLE_NORMAL, &records));
            noteVariable(variable, place);
            break;
        }
        case spv::StorageClassUniformConstant:
        case spv::StorageClassUniform:
        case spv::StorageClassStorageBuffer:
        case spv::StorageClassPushConstant: {
            // Loose are resources such as samplers, and the block named kLooseUniforms, whose
            // fields become uniforms of their own.
            const bool isLoose = variable[0] == spv::StorageClassUniformConstant ||
                                 module_.name(type.id) == kLooseUniforms;
            place = isLoose ? declareUniform(variable) : declareBlocks(variable);
            break;
        }
        case spv::StorageClassWorkgroup:
            place = declareShared(variable);
            break;
        default:
            spirv::notTranslated("storage class " + std::to_string(variable[0]));
    }
    // Operand 0 is the storage class. Operand 1, if there is one, is the initial value.
    if (variable.operands.size() < 2) return;
    const bool isShared = variable[0] == spv::StorageClassWorkgroup;
    // Added once, by the first shared variable with an initial value. initializeVariables reads it
    // whenever sharedValues_ has work.
    if (isShared && !localIndex_) localIndex_ = addLocalIndex();
    (isShared ? sharedValues_ : prologue_).push_back([&] {
        // Runs later, from initializeVariables. The captured variable is an element of
        // module_.variables, not a local, so it outlives this call.
        store(globals_.at(variable.result), value(variable[1]));
    });
}

void Emitter::initializeVariables() {
    // This must come before the shared values, because declareShared puts the moves that set the
    // shared addresses here.
    for (const auto& work : prologue_) work();
    if (sharedValues_.empty()) return;
    // One invocation stores them, and all others wait for it.
    const uint32_t filled = code_.newLabel();
    // Invocations with a local index other than 0 jump over the stores.
    code_.jumpIf(ztSL_COND_NE, *localIndex_, 0u, filled);
    for (const auto& work : sharedValues_) work();
    code_.place(filled);
    // Placed after the label, so that those who jumped also arrive here. A barrier within the
    // skipped part would be reached by one invocation alone. The memory barrier comes first, to
    // order the stores before the others go on.
    code_.group({{ztSL_MEM_BARRIER}, {ztSL_BARRIER}});
}

// A struct is a record with its fields below it, and an array of structs one with its elements. The
// dimensions of other arrays are one.
int16_t Emitter::addMember(const std::string& name, const Type& type, Link link, Value& registers) {
    ztSHADER* shader = code_.shader();
    const Type& inner = type.withoutArrays();
    const bool isLeaf = !inner.isStruct(), isInBlock = link.block != -1;
    // For a leaf the dimensions are multiplied, so float[2][3] has length 6. An array of structs
    // gives its own count, as its elements get records below. A runtime array has -1.
    const int32_t length = type.kind == spv::OpTypeRuntimeArray
                               ? -1
                               : static_cast<int32_t>(isLeaf ? elementCountOf(type) : type.count);
    // A struct has no legacy type of its own, and typeIdOf knows just opaque types and numbers, so
    // it is not asked.
    const uint32_t typeId = isLeaf ? typeIdOf(inner) : 0;
    requireFormat(inner, stage_);
    const auto matrixStride = static_cast<int16_t>(link.field ? link.field->matrixStride : 0);
    // Outside of blocks there is no place in memory, which -1 says.
    const int32_t offset = isInBlock ? static_cast<int32_t>(link.offset) : -1;
    const uint32_t precision = precisionOf(type, link.isRelaxed);
    int16_t position;
    // Members of storage blocks are recorded as variables, while those of uniform blocks and loose
    // uniforms are recorded as uniforms. Both ways leave their index in position.
    if (link.isStorage) {
        // The record gets no register, since code loads and stores through the address of the
        // block.
        check(ztSHADER_AddVariableEx(shader, name.c_str(), typeId, type.isArray(), &length,
                                     ztNO_TEMP,
                                     isLeaf ? ztVARIABLE_BLOCK_MEMBER : ztVARIABLE_STRUCT,
                                     precision, 0, link.parent, link.previous, &position));
        ztVARIABLE* variable = shader->variables[position];
        variable->ownerBlock = link.block;
        variable->memoryOffset = offset;
        variable->arrayStride = strideOf(type);
        variable->matrixStrideInBlock = matrixStride;
    } else {
        const uint32_t category = !isLeaf     ? ztUNIFORM_STRUCT
                                  : isInBlock ? ztUNIFORM_BLOCK_MEMBER
                                              : ztUNIFORM_NORMAL;
        ztUNIFORM* uniform;
        check(ztSHADER_AddUniformEx1(shader, name.c_str(), typeId, precision, -1, -1, offset,
                                     type.isArray(), &length, category, 0, link.parent,
                                     link.previous, imageFormatOf(inner), &position, &uniform));
        uniform->blockIndex = link.block;
        // A narrow leaf lies in memory in another format than in registers, so its format comes
        // from memoryFormatOf.
        uniform->imageFormat =
            isLeaf && isNarrow(inner) ? memoryFormatOf(inner) : ztTYPE_GetFormat(typeId);
        if (isInBlock) {
            uniform->elementStride = strideOf(type);
            uniform->vectorStride = matrixStride;
            // The field is set here, since declareBlocks enters one before each call. Shared
            // variables come without a field, but take the branch above.
            uniform->stageBits.isRowMajor = inner.isMatrix() && link.field->isRowMajor();
        }
        // Appends one operand per register, with offsets counted from the uniform: a vec4[3] gives
        // offsets 0, 1 and 2. Structs append nothing themselves. Their leaves do so in the
        // recursion, which keeps the order of slots.
        for (uint32_t i = 0; isLeaf && !isInBlock && i < type.slots; ++i) {
            registers.push_back(code_.read(uniform, shapesOf(inner)[0].format, 4));
            registers.back().offset = i;
        }
        if (isWide(inner)) addExtraLayer(shader, position);
    }
    if (isLeaf) return position;

    // Block, storage and precision pass down to the children. Parent and previous do not, since
    // the children start a chain of their own.
    Link below = link;
    below.parent = position;
    below.previous = -1;
    // Of an array in a storage block the first element stands for all.
    const uint32_t count = type.isArray() && link.isStorage ? 1 : type.partCount();
    for (uint32_t i = 0; i < count; ++i) {
        // Elements of an array enter no field, so they keep the one that holds the array, with its
        // precision and matrix stride.
        if (type.isStruct()) below.enter(type.fields[i]);
        // Offsets add up from the block: with an array at 16 and a stride of 32, element 2 lies at
        // 16 + 2 * 32 = 80, and a field at 4 within it at 84.
        below.offset = link.offset + (type.isStruct() ? below.field->offset : i * type.stride);
        // Each child becomes the previous of the next one, so the calls must follow the order of
        // the parts.
        below.previous = addMember(
            type.isStruct() ? name + "." + below.field->name : spirv::elementName(name, i),
            type.part(i), below, registers);
    }
    // The position of the record itself, not of its last child, so that the caller can link the
    // next sibling to it.
    return position;
}

void Emitter::addUniform(const std::string& name, const Type& type, bool isRelaxed,
                         Value& registers) {
    // The list may already hold the registers of earlier loose uniforms. Those from here on belong
    // to this one.
    const size_t known = registers.size();
    addMember(name, type, {.isRelaxed = isRelaxed}, registers);
    std::vector<uint32_t> numbers;
    for (size_t i = known; i < registers.size(); ++i) numbers.push_back(registers[i].number);
    notes_.addGlobal(name, type, {numbers, true});
}

Pointer Emitter::declareUniform(const Instruction& variable) {
    const Type& type = *resultType(variable).element;
    if (type.kind == spv::OpTypeRuntimeArray)
        spirv::notTranslated(
            "an array of resources without a length, which OpenGL has no layout for");
    Value registers;
    // A resource is named by its variable. The fields of the loose block go by their own names,
    // without that of the block.
    if (module_.name(type.id) != kLooseUniforms) {
        addUniform(module_.name(variable.result), type, module_.isRelaxed(variable.result),
                   registers);
    } else {
        // The registers of the fields follow each other in order, so together they are a value of
        // the whole struct, which the pointer can cut by slots.
        for (const spirv::Field& field : type.fields)
            addUniform(field.name, *field.type, field.isRelaxed(), registers);
    }
    return Pointer::to(Pointer::Registers, type, registers);
}

// An array of blocks is a chain of records.
Pointer Emitter::declareBlocks(const Instruction& variable) {
    ztSHADER* shader = code_.shader();
    const Type& type = *resultType(variable).element;
    const Type& inner = type.withoutArrays();
    if (type.kind == spv::OpTypeRuntimeArray)
        spirv::notTranslated("an array of blocks without a length, which OpenGL has no layout for");
    if (type.isArray() && type.element->isArray())
        spirv::notTranslated("an array of blocks of several dimensions");
    const TZC_PROG_VK_BINDING binding = spirv::describeResource(module_, variable, "").binding;
    const bool isStorage = binding.type == TZC_DESCRIPTOR_STORAGE_BUFFER;
    // Decides how members are called: "Block.member" with an instance name, and just "member"
    // without.
    const bool hasInstanceName = !module_.name(variable.result).empty();
    const std::string blockName = module_.name(inner.id);

    Value addresses;
    std::vector<SourceNotes::BlockPlace> places;
    int16_t previous = -1;
    // Does what both kinds of block need. It is generic because they are different structs that
    // share the names of these fields.
    const auto fill = [&](auto* block, uint32_t element) {
        // Uniform blocks share one array of addresses.
        const uint32_t address = isStorage ? 0 : element;
        places.push_back({static_cast<uint16_t>(block->index), static_cast<uint16_t>(address)});
        block->byteSize = inner.byteSize;
        // Elements take bindings in a row: with a binding of 3, element 2 gets 5.
        block->bindingPoint = binding.binding + element;
        if (hasInstanceName) block->blockFlags |= ztBLOCK_FLAG_HAS_INSTANCE_NAME;
        if (module_.isMentioned(variable.result)) block->blockFlags |= ztBLOCK_FLAG_STATICALLY_USED;
        // The address comes from a uniform that belongs to the block. That of a storage block has
        // two channels, that of a uniform block one.
        addresses.push_back(
            code_.read(shader->uniforms[block->uniformIndex], ztSL_UINT, 1 + isStorage));
        // Also sets previous outside of the lambda, so that the description of the next block is
        // linked to this one.
        Link link = {.block = previous = block->index, .isStorage = isStorage};
        for (const spirv::Field& field : inner.fields) {
            if (field.type->kind == spv::OpTypeRuntimeArray)
                block->blockFlags |= ztBLOCK_FLAG_UNSIZED;
            link.enter(field);
            link.offset = field.offset;
            // The addresses are passed where registers would go, but members of a block append
            // none, so there is still one operand per block.
            link.previous = addMember(hasInstanceName ? blockName + "." + field.name : field.name,
                                      *field.type, link, addresses);
            // True for the first field alone, whose record starts the chain of members.
            if (block->description.firstMember == -1)
                block->description.firstMember = link.previous;
        }
    };
    for (uint32_t i = 0; i < elementCountOf(type); ++i) {
        const std::string name = type.isArray() ? spirv::elementName(blockName, i) : blockName;
        const ztDESCRIPTION description = blockDescription(previous);
        if (isStorage) {
            ztSTORAGE_BLOCK* block;
            check(ztSHADER_AddStorageBlock(shader, name.c_str(), &description,
                                           ztBLOCK_LAYOUT_STD430, &block));
            fill(block, i);
        } else {
            ztUNIFORM_BLOCK* block;
            // HLSL has rules that no layout stands for.
            const bool isStd140 = module_.language != spv::SourceLanguageHLSL;
            check(ztSHADER_AddUniformBlock(shader, name.c_str(), &description,
                                           isStd140 ? +ztBLOCK_LAYOUT_STD140 : 0,
                                           type.isArray() ? i : -1, elementCountOf(type), &block));
            fill(block, i);
            // Reaches the address that fill has just appended, and picks the element's place in
            // the shared array.
            addresses.back().offset = i;
        }
    }
    notes_.addBlock(hasInstanceName ? module_.name(variable.result) : blockName, type, !isStorage,
                    places);
    Pointer pointer = Pointer::to(Pointer::Memory, type, addresses);
    // An array has one address for each block, so an element must be chosen before memory can be
    // reached.
    pointer.awaitsElement = type.isArray();
    return pointer;
}

// All lie in one block. The linker finds the MOV of its address, and adds the place of the group.
Pointer Emitter::declareShared(const Instruction& variable) {
    constexpr uint32_t kAlignment = 16;
    ztSHADER* shader = code_.shader();
    // The first shared variable makes the block and its address. Later ones reuse both and just
    // take up more bytes.
    if (!sharedBlock_) {
        const ztDESCRIPTION description = blockDescription(-1);
        check(ztSHADER_AddStorageBlock(shader, "#sh_sharedVar", &description, ztBLOCK_LAYOUT_STD430,
                                       &sharedBlock_));
        sharedBlock_->blockFlags |= ztBLOCK_FLAG_SHARED_VARIABLES | ztBLOCK_FLAG_STATICALLY_USED;
        check(ztSHADER_SetFlag(shader, ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY));
        sharedAddress_ = code_.temp(ztSL_UINT);
        const Operand given =
            code_.read(shader->uniforms[sharedBlock_->uniformIndex], ztSL_UINT, 1);
        // Pushed before the moves of single variables below, which add their offsets to this
        // register.
        prologue_.push_back([=, this] { code_.move(sharedAddress_, given); });
    }
    const Type& type = *resultType(variable).element;
    // The size so far is the place of this variable, so it must be read before the size grows at
    // the end.
    const uint32_t offset = sharedBlock_->byteSize;
    // An object gives each variable a register for its address, which the prologue fills.
    // Otherwise they share one, and the offset is kept in the pointer without code.
    const Operand address = source_.isObject ? code_.temp(ztSL_UINT) : sharedAddress_;
    Pointer pointer = Pointer::to(Pointer::Memory, type, {address});
    // Columns lie one alignment apart. In std430 a column of three floats has 12 bytes, but is
    // aligned to 16.
    pointer.layout.matrixStride = type.withoutArrays().alignment;
    if (!source_.isObject) {
        pointer.offset.fixed = offset;
    } else {  // the others know it by its name, and it may lie elsewhere there
        prologue_.push_back(
            [=, this] { code_.move(address, code_.op(ztSL_ADD, sharedAddress_, offset)); });
        // Stays empty, since members of a block append no registers.
        Value none;
        // Links the variable to the shared one before it, and remembers it for the next.
        lastShared_ = addMember(module_.name(variable.result), type,
                                {.previous = lastShared_,
                                 .block = sharedBlock_->index,
                                 .isStorage = true,
                                 .offset = offset},
                                none);
        int16_t& first = sharedBlock_->description.firstMember;
        if (first == -1) first = lastShared_;
    }
    // Rounds up to a multiple of 16, so that the next variable starts aligned: 20 bytes take (20 +
    // 15) / 16 * 16 = 32, and 16 stay 16.
    sharedBlock_->byteSize += (type.byteSize + kAlignment - 1) / kAlignment * kAlignment;
    return pointer;
}

}  // namespace frontend::legacy
