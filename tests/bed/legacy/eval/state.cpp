/*
 * Gives a legacy shader its memory, uniforms, attributes and temps, and collects what it leaves
 * behind. A LegacyWorld holds what invocations share: the memory blocks, the patch registers, the
 * image descriptors and the range that indexing from a temp may reach. It has to exist first,
 * since a LegacyState keeps a reference to it and takes its invocation number from it. A state
 * works out a uniform or attribute at the first read and answers later reads from its cache; the
 * value comes from the input, from a rule for that kind of uniform, or from the seed. Impossible
 * accesses throw an EvalError. At the end outputs() turns output registers into named values, and
 * giveMemory() reports the blocks.
 */
#include "bed/legacy/eval/state.h"

#include <cstring>

#include "bed/half.h"

using namespace tzc;

namespace {

// Comes on top of a stated size: an unsized block with a 16-byte head gets 4 + 64 words.
constexpr uint32_t kUnsizedWords = 64;  // of a block or a pointer that does not say how many

std::string builtinName(int32_t id) {
    switch (id) {
        case ztBUILTIN_DEPTH:
            return "gl_FragDepth";
        case ztBUILTIN_FRONT_SECONDARY_COLOR:
            return "gl_FrontSecondaryColor";
        case ztBUILTIN_BACK_SECONDARY_COLOR:
            return "gl_BackSecondaryColor";
        case ztBUILTIN_TEX_COORD:
            return "gl_TexCoord";
        default:
            return ztSHADER_GetCanonicalBuiltinName(id);
    }
}

template <class Record>
std::string evalName(const Record* record) {
    return evalNameOf(record->nameLength, record->name);
}

// The type that the seeded values of the NUR evaluator go by.
uint32_t seedTypeOf(uint32_t format) {
    switch (format) {
        case ztSL_FLOAT:
            return NUR_TYPE_FLOAT;
        case ztSL_FLOAT16:
            return NUR_TYPE_HALF;
        case ztSL_BOOL:
            return NUR_TYPE_BOOL;
        case ztSL_UINT:
        case ztSL_UINT8:
        case ztSL_UINT16:
            return NUR_TYPE_UINT;
        default:
            return NUR_TYPE_INT;
    }
}

// The little of a shader that the ids of its work items depend on.
NUR_Shader groupOf(const ztSHADER* shader) {
    // Starts out all zero, and only the kind and the group or patch size are filled in, so it
    // serves for work item ids and nothing else.
    NUR_Shader group{};
    if (shader->type == ztSHADER_TYPE_TCS) {
        group.kind = NUR_SHADER_TC;
        group.layout.tess.outputVertexCount = shader->layout.tcs.outputVertices;
    } else {
        group.kind = NUR_SHADER_COMPUTE;
        std::ranges::copy(shader->layout.compute.localSize, group.layout.compute.groupSize);
    }
    return group;
}

// Positions that are not passed, and always the last, are written zeros, so reading them is no
// read of an unwritten word.
EvalRegister wordsOf(uint32_t x, uint32_t y = 0, uint32_t z = 0) {
    return {{{x, true}, {y, true}, {z, true}, {0, true}}};
}

// The address goes in position 0 and the size in bytes in position 1: 64 words give a size of 256.
// The other two stay at their default.
EvalRegister addressOf(const EvalMemory::Block& block) {
    return {{{block.address, true}, {static_cast<uint32_t>(4 * block.words.size()), true}}};
}

bool isPointer(const ztUNIFORM* uniform) {
    const uint32_t kind = sl::kindOf(uniform);
    return uniform->stageBits.isPointer && uniform->category == ztUNIFORM_NORMAL &&
           (kind == ztUNIFORM_KIND_KERNEL_ARG || kind == ztUNIFORM_KIND_KERNEL_ARG_LOCAL ||
            kind == ztUNIFORM_KIND_KERNEL_ARG_CONSTANT);
}

// A word depends only on the name, its index, the seed and the type, so the same block has the
// same content wherever it is built.
std::vector<uint32_t> seededWords(const std::string& name, uint32_t count, uint32_t seed,
                                  uint32_t format) {
    std::vector<uint32_t> words(count);
    for (uint32_t i = 0; i < count; ++i)
        words[i] = evalSeededValue(name, i, seed, seedTypeOf(format));
    return words;
}

// Integers, but where a member of floats lies.
template <class Block, class Member>
void addBlock(EvalInput& input, const std::string& name, const Block* block, Members<Member> all,
              int32_t Member::*offset) {
    const bool isUnsized = !block->byteSize || block->blockFlags & ztBLOCK_FLAG_UNSIZED;
    // Rounds up to whole words: 10 bytes make (10 + 3) / 4 = 3.
    const uint32_t count = (block->byteSize + 3) / 4 + (isUnsized ? kUnsizedWords : 0);
    // The whole block is filled with integers first, padding included; the loop below then
    // overwrites the places of float members.
    std::vector<uint32_t> words = seededWords(name, count, input.seed, ztSL_INT);
    for (const Member* member : Siblings(all, block->description.firstMember)) {
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
        // A member with a negative offset has no place in the block.
        if (type.category != ztCATEGORY_FLOAT || member->*offset < 0) continue;
        const uint32_t registers = sl::registerCountOf(member);
        const uint32_t first = member->*offset / 4;
        // Registers lie four words apart, but the last one ends with its components: two registers
        // of three components cover 4 + 3 = 7 words. A negative arrayLength marks an array that
        // runs on to the end of the block.
        const uint32_t end =
            member->arrayLength < 0 ? count : first + 4 * (registers - 1) + type.components;
        // The index counts from the start of the block and not of the member, and the clamp keeps
        // a member that reaches past the block from writing outside the vector.
        for (uint32_t i = first; i < std::min(end, count); ++i)
            words[i] = evalSeededValue(name, i, input.seed, NUR_TYPE_FLOAT);
    }
    // emplace leaves a block alone that is already there, so content given by the caller wins over
    // the seeded one.
    input.memory.emplace(name, words);
}

// The elements of an array of uniform blocks lie in a row, and share the address uniform.
std::string blockNameOf(const ztSHADER* shader, const ztUNIFORM* address, uint32_t element) {
    // Each element of a uniform block array is a block of its own with its own name, found
    // blockIndex + element places into the list. Storage blocks and images go on to the naming
    // below.
    if (address->category == ztUNIFORM_BLOCK_ADDRESS && !sl::standsForStorageBlock(address)) {
        if (const auto* block = uniformBlocksOf(shader).at(address->blockIndex + element))
            return block->name;
    }
    const bool isArray = address->flags & ztUNIFORM_FLAG_ARRAY || address->arrayDimCount;
    return isArray ? evalElementName(address->name, element) : address->name;
}

// Adds the pointers and blocks that the input does not have yet. A second pass over its own result
// changes nothing, which matters because legacyInput and the constructor of LegacyWorld both call
// it.
EvalInput withMemory(const ztSHADER* shader, EvalInput input) {
    for (const ztUNIFORM* uniform : uniformsOf(shader)) {
        if (isPointer(uniform))
            input.memory.emplace(uniform->name,
                                 seededWords(uniform->name, kUnsizedWords, input.seed,
                                             uniform->imageFormat & ztUNIFORM_FORMAT_MASK));
        if (uniform->category != ztUNIFORM_BLOCK_ADDRESS) continue;
        // The same blockIndex is looked up in both lists, but it means something in only one of
        // them; standsForStorageBlock decides which result is used below.
        const auto* storage = storageBlocksOf(shader).at(uniform->blockIndex);
        const auto* block = uniformBlocksOf(shader).at(uniform->blockIndex);
        for (int32_t i = 0; i < uniform->arrayLength; ++i) {
            const std::string name = blockNameOf(shader, uniform, i);
            if (sl::standsForStorageBlock(uniform) && storage)
                addBlock(input, name, storage, variablesOf(shader), &ztVARIABLE::memoryOffset);
            else if (!sl::standsForStorageBlock(uniform) && block && name[0] != '#')
                addBlock(input, name, block, uniformsOf(shader), &ztUNIFORM::offset);
        }
    }
    return input;
}

EvalRegister& registerIn(LegacyState::Registers& registers, int64_t offset) {
    // The cast turns a negative offset into a huge number, so that one comparison catches both
    // ends: -1 becomes 2^64 - 1.
    if (static_cast<uint64_t>(offset) >= registers.size())
        throw EvalError{"an index outside the variable"};
    return registers[offset];
}

// Climbs until there is no parent. A uniform outside any struct is its own root.
const ztUNIFORM* rootOf(const ztSHADER* shader, const ztUNIFORM* uniform) {
    while (const ztUNIFORM* parent = uniformsOf(shader).at(uniform->parent)) uniform = parent;
    return uniform;
}

}  // namespace

// A negative length is no length but the id of a builtin, and the name itself is then not looked
// at.
std::string evalNameOf(int32_t nameLength, const char* name) {
    return nameLength < 0 ? builtinName(nameLength) : name;
}

EvalFormat evalFormatOf(uint32_t format) {
    switch (format) {
        case ztSL_FLOAT:
        case ztSL_DOUBLE:
            return {EvalType::Float};
        case ztSL_FLOAT16:
            return {EvalType::Float, 16};
        case ztSL_INT:
            return {EvalType::Int};
        case ztSL_BOOL:
        case ztSL_UINT:
            return {EvalType::Uint};
        case ztSL_INT8:
        case ztSL_UINT8:
        case ztSL_INT16:
        case ztSL_UINT16:
        case ztSL_INT64:
        case ztSL_UINT64:
            // isLong picks out the 64-bit formats. The rest are told apart by their order in the
            // enum: up to ztSL_UINT8 they have 8 bits, after it 16.
            return {sl::isSigned(format) ? EvalType::Int : EvalType::Uint, sl::isLong(format) ? 64u
                                                                           : format <= ztSL_UINT8
                                                                               ? 8u
                                                                               : 16u};
        default:
            throw EvalError{"a format that is not known"};
    }
}

uint32_t opaqueTypeOf(uint32_t type) {
#define SAME(name) \
    { ztTYPE_##name, NUR_TYPE_##name }
#define ALL_KINDS(name) SAME(name), SAME(I##name), SAME(U##name)
    static const std::map<uint32_t, uint32_t> kTypes = {
        ALL_KINDS(SAMPLER_1D),
        ALL_KINDS(SAMPLER_2D),
        ALL_KINDS(SAMPLER_3D),
        ALL_KINDS(SAMPLER_CUBE),
        ALL_KINDS(SAMPLER_1D_ARRAY),
        ALL_KINDS(SAMPLER_2D_ARRAY),
        ALL_KINDS(SAMPLER_CUBE_ARRAY),
        ALL_KINDS(SAMPLER_2D_MS),
        ALL_KINDS(SAMPLER_2D_MS_ARRAY),
        {ztTYPE_SAMPLER_BUFFER, NUR_TYPE_IMAGE_BUFFER},
        {ztTYPE_ISAMPLER_BUFFER, NUR_TYPE_IIMAGE_BUFFER},
        {ztTYPE_USAMPLER_BUFFER, NUR_TYPE_UIMAGE_BUFFER},
        ALL_KINDS(SAMPLER_2D_RECT),
        SAME(SAMPLER_EXTERNAL_OES),
        SAME(SAMPLER_1D_SHADOW),
        SAME(SAMPLER_2D_SHADOW),
        SAME(SAMPLER_CUBE_SHADOW),
        SAME(SAMPLER_1D_ARRAY_SHADOW),
        SAME(SAMPLER_2D_ARRAY_SHADOW),
        SAME(SAMPLER_CUBE_ARRAY_SHADOW),
        SAME(SAMPLER_2D_RECT_SHADOW),
        ALL_KINDS(IMAGE_2D),
        ALL_KINDS(IMAGE_3D),
        ALL_KINDS(IMAGE_CUBE),
        ALL_KINDS(IMAGE_2D_ARRAY),
        ALL_KINDS(IMAGE_CUBE_ARRAY),
        ALL_KINDS(IMAGE_BUFFER),
    };
#undef ALL_KINDS
#undef SAME
    // These types stand in the same order in both enums, so the distance from the first carries
    // over: two after ztTYPE_IMAGE_1D_T becomes two after NUR_TYPE_IMAGE1D_T. A type put into only
    // one of the enums would shift the rest.
    if (type >= ztTYPE_IMAGE_1D_T && type <= ztTYPE_IMAGE_3D_T)
        return type - ztTYPE_IMAGE_1D_T + NUR_TYPE_IMAGE1D_T;
    // Asked first so that an unknown type ends in an EvalError and not in the std::out_of_range of
    // at().
    if (!kTypes.count(type)) throw EvalError{"a sampler or image of a type that is not known"};
    return kTypes.at(type);
}

// Only the seed is set, so no value is given by name, and the memory of blocks and pointers is
// filled in right away.
EvalInput legacyInput(const ztSHADER* shader, uint32_t seed) {
    return withMemory(shader, {.seed = seed});
}

std::vector<EvalInput> groupInputs(const ztSHADER* shader, const EvalInput& common) {
    const NUR_Shader group = groupOf(shader);
    return groupInputs(&group, common);
}

// ---------------------------------------------------------------- memory

LegacyWorld::LegacyWorld(const ztSHADER* running, const EvalInput& given, EvalMemory* shared)
    : shader(running),
      input(withMemory(running, given)),
      ownMemory(nullptr, input),
      memory(shared ? *shared : ownMemory) {
    // Each temp of a variable gets the range for itself, because an index may start from any of
    // its registers and not just from the first. A temp that several variables use has all their
    // ranges included.
    const auto include = [&](sl::TempRange own, sl::TempRange range) {
        if (reach.size() < own.end) reach.resize(own.end);
        for (uint32_t temp = own.first; temp < own.end; ++temp) reach[temp].include(range);
    };
    for (const ztVARIABLE* variable : variablesOf(shader))
        if (!(variable->flags & ztVARIABLE_FLAG_UNUSED))
            include(sl::tempRangeOf(variable), sl::indexingRangeOf(shader, variable));
    for (const ztOUTPUT* output : outputsOf(shader)) {
        // Later elements of an array are passed over, as the register count of the first is taken
        // for the whole.
        if (output->arrayIndex || output->tempIndex == ztNO_TEMP) continue;
        const sl::TempRange range = {output->tempIndex,
                                     output->tempIndex + sl::registerCountOf(output)};
        include(range, range);
    }
}

// Makes the block at the first call, with the words of the input as its content; later calls find
// it by name with whatever has been stored since.
const EvalMemory::Block& LegacyWorld::block(const std::string& name) {
    const auto given = input.memory.find(name);
    if (given == input.memory.end()) throw EvalError{"no block '" + name + "'"};
    return room(name, 4 * given->second.size(), given->second.data());
}

const EvalMemory::Block& LegacyWorld::room(const std::string& name, uint32_t bytes,
                                           const void* content) {
    // Has to be asked before memory.room(), which makes the block. Content is copied only into a
    // new block, or a second invocation would wipe out what the first one stored.
    const bool isNew = !memory.blocks().count(name);
    const EvalMemory::Block& block = memory.room(name, bytes);
    for (uint32_t at = 0; isNew && content && at < bytes; at += 4) {
        // The word is zeroed before the copy because the last one may be partial: of 6 bytes, the
        // second word gets 2 and keeps zeros in the rest.
        EvalWord& word = memory.wordAt(block.address + at) = {0, true};
        std::memcpy(&word.bits, static_cast<const char*>(content) + at, std::min(bytes - at, 4u));
    }
    return block;
}

// A small address counts from the start of the work group's memory.
uint32_t LegacyWorld::localAddress(uint32_t address) {
    constexpr uint32_t kLocalBytes = 0x10000;
    // 0x20 becomes the start of the local memory plus 0x20, while 0x10000 and above are taken for
    // full addresses and returned as they are.
    if (address >= kLocalBytes) return address;
    // Shared variables live in a storage block if the shader has one marked for them. Otherwise
    // the local memory is an internal room that starts without content.
    for (const ztSTORAGE_BLOCK* storage : storageBlocksOf(shader))
        if (storage->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES)
            return block(storage->name).address + address;
    return room("#local", shader->localMemorySize, nullptr).address + address;
}

void LegacyWorld::giveMemory(EvalResult& result) const {
    for (const auto& [name, words] : memory.contents()) {
        // Names with '#' are internal rooms such as "#private0" and stay out of the result, unless
        // the input itself gave a block of that name.
        if (name.starts_with('#') && !input.memory.count(name)) continue;
        result.memory[name] = words;
        std::vector<EvalWord>& start = result.memoryAtStart[name] =
            memory.contentsAtStart().at(name);
        const auto given = input.memory.find(name);
        // Where the input gave words, the start shows those, marked as written, whatever the
        // memory recorded. Words past the given ones keep the record.
        for (size_t i = 0;
             given != input.memory.end() && i < given->second.size() && i < start.size(); ++i)
            start[i] = {given->second[i], true};
    }
}

// ---------------------------------------------------------------- registers

LegacyState::LegacyState(LegacyWorld& world, const EvalInput& input)
    : world_(world), shader_(world.shader), input_(input), invocation_(world.invocationCount++) {
    for (const ztVARIABLE* variable : variablesOf(shader_)) {
        const int32_t id = variable->nameLength;
        // These two builtins are read straight from their temps, so they must be filled before the
        // first instruction. Other variables start out unwritten.
        if ((id != ztBUILTIN_VERTEX_ID && id != ztBUILTIN_INSTANCE_ID) ||
            variable->flags & ztVARIABLE_FLAG_UNUSED)
            continue;
        const std::string name = builtinName(id);
        const uint32_t seeded = evalSeededValue(id == ztBUILTIN_VERTEX_ID ? "vertex" : "instance",
                                                0, input.seed, NUR_TYPE_UINT);
        // A value given under the builtin's name goes before the seeded one. It lands in position
        // 0, with written zeros behind it.
        temp(variable->tempIndex) =
            wordsOf(input.values.count(name) ? input.values.at(name).at(0) : seeded);
    }
}

// The offset is an index computed at run time and is checked against the variable; the part picks
// a register after that and is checked only against the limits of temp numbers.
EvalRegister& LegacyState::temp(uint32_t base, int64_t offset, uint32_t part) {
    const sl::TempRange reach = base < world_.reach.size() ? world_.reach[base] : sl::TempRange{};
    const int64_t number = base + offset + part;
    // With a reach of temps 4 to 7, base 5 takes offset 2 but not 3. Offset 0 is a plain access
    // and needs no check, nor can a base without a known reach be checked.
    if (offset && reach.size() && (base + offset < reach.first || base + offset >= reach.end))
        throw EvalError{"an index outside the variable"};
    if (number < 0 || number > ztSL_NUMBER_MASK) throw EvalError{"no such temp"};
    // Outputs per patch belong to all invocations of the patch, so they live in the world, under
    // vertex 0, and not in the temps of this state.
    if (shader_->type == ztSHADER_TYPE_TCS) {
        const ztOUTPUT* output = outputAt(number);
        if (output && output->flags & ztOUTPUT_FLAG_PER_PATCH) return world_.patch[{number, 0}];
    }
    // Temps come into being when first touched, and a new one counts as unwritten.
    if (temps_.size() <= static_cast<size_t>(number)) temps_.resize(number + 1);
    return temps_[number];
}

EvalRegister LegacyState::read(const sl::Source& source, int64_t offset, uint32_t part) {
    if (source.isTemp()) return temp(source.number(), offset, part);
    // A constant fills all four positions, so any swizzle of it reads the same bits.
    if (source.isConstant()) {
        EvalRegister same;
        same.fill({source.bits(), true});
        return same;
    }
    if (source.isUniform()) {
        // Lowers the offset to one within the leaf, so it must come before the offset is used
        // below.
        const ztUNIFORM* leaf = leafOf(source.number(), offset);
        if (!uniforms_.count(leaf)) uniforms_[leaf] = valueOf(leaf);
        return registerIn(uniforms_[leaf], offset + part);
    }
    if (source.kind == ztSL_KIND_SAMPLER) return wordsOf(source.number() + offset);
    if (source.kind == ztSL_KIND_OUTPUT) {
        const ztOUTPUT* output = outputsOf(shader_).at(source.number());
        if (!output) throw EvalError{"no such output"};
        return temp(tempOf(output), offset, part);
    }
    const ztATTRIBUTE* attribute = attributesOf(shader_).at(source.number());
    if (source.kind != ztSL_KIND_ATTRIBUTE || !attribute) throw EvalError{"no such source"};
    // Such an attribute has separate registers for each vertex, and only vertexRegister() is told
    // which one is meant.
    if (attribute->flags & ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY) throw EvalError{"which vertex?"};
    Registers& registers = attributes_[{attribute, std::nullopt}];
    // Empty registers mean that the attribute has not been read yet.
    if (registers.empty()) registers = valueOf(attribute, std::nullopt);
    return registerIn(registers, offset + part);
}

EvalRegister& LegacyState::vertexRegister(const sl::Source& source, int64_t offset,
                                          uint32_t vertex) {
    constexpr uint32_t kMostVertices = 32;
    if (vertex >= kMostVertices) throw EvalError{"no such vertex"};
    if (source.kind == ztSL_KIND_ATTRIBUTE) {
        const ztATTRIBUTE* attribute = attributesOf(shader_).at(source.number());
        if (!attribute) throw EvalError{"no such attribute"};
        // Without the flag the vertex is just one more index into the attribute's own registers,
        // so it is added to the offset. With it, each vertex has its own entry in the cache and
        // the offset stays as it is.
        const bool hasVertices = attribute->flags & ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY;
        const auto which = hasVertices ? std::optional(vertex) : std::nullopt;
        Registers& registers = attributes_[{attribute, which}];
        if (registers.empty()) registers = valueOf(attribute, which);
        return registerIn(registers, offset + (hasVertices ? 0 : vertex));
    }
    const ztOUTPUT* output =
        source.isTemp() ? outputAt(source.number()) : outputsOf(shader_).at(source.number());
    if (!output) throw EvalError{"no such output"};
    const uint32_t base = source.isTemp() ? source.number() : tempOf(output);
    if (!(output->flags & ztOUTPUT_FLAG_PER_VERTEX_ARRAY)) return temp(base, offset + vertex);
    // Called only for its checks: it throws if the offset leaves the output. The register itself
    // lies in the patch, where other invocations can read it too.
    temp(base, offset);
    return world_.patch[{base + offset, vertex}];
}

// Finds the member of a struct that an index lands in, and leaves in offset the rest within that
// member. From members of 1, 3 and 2 registers, offset 4 goes to 3, then to 0, in the third.
const ztUNIFORM* LegacyState::leafOf(uint32_t number, int64_t& offset) const {
    int32_t position = sl::uniformPosition(shader_, number);
    if (position == -1) throw EvalError{"no such uniform"};
    const ztUNIFORM* root = rootOf(shader_, shader_->uniforms[position]);
    // A negative offset never enters the loop and ends in the error below.
    for (; offset >= 0; ++position) {
        const ztUNIFORM* leaf = uniformsOf(shader_).at(position);
        if (!leaf || rootOf(shader_, leaf) != root) break;
        if (offset < sl::registerCountOf(leaf)) return leaf;
        // Only members of a struct follow one another as one variable; beyond any other uniform
        // lies something unrelated.
        if (root->category != ztUNIFORM_STRUCT) break;
        offset -= sl::registerCountOf(leaf);
    }
    throw EvalError{"an index outside the uniform"};
}

LegacyState::Registers LegacyState::filled(const std::string& name, uint32_t type,
                                           uint32_t count) const {
    const auto given = input_.values.find(name);
    const auto passed = input_.passed.find(name);
    const uint32_t format = ztTYPE_GetFormat(type);
    if (given == input_.values.end() && ztTYPE_IsTypePacked(type)) throw EvalError{"a packed type"};
    Registers registers(count);
    // Counts four words to a register whatever the type, so the second element of an array of
    // three-component vectors starts at word 4, in given lists as well.
    for (uint32_t i = 0; i < 4 * count; ++i) {
        EvalWord& word = registers[i / 4][i % 4];
        // Passed words go first and bring along whether they were written, so a value that the
        // stage before left unwritten stays so here. Positions past the end of a list stay
        // unwritten too.
        if (passed != input_.passed.end()) {
            if (i < passed->second.size()) word = passed->second[i];
        } else if (given != input_.values.end()) {
            if (i < given->second.size()) word = {given->second[i], true};
        } else if (i % 4 < sl::typeInfo(type).components) {
            word = {evalSeededValue(name, i, input_.seed, seedTypeOf(format)), true};
        }
    }
    return registers;
}

std::optional<EvalRegister> LegacyState::suppliedValue(const std::string& name) const {
    // No answer here sends the caller on to filled(), which takes the given words.
    if (input_.values.count(name)) return std::nullopt;
    if (name == "gl_HelperInvocation" || name == "gl_InvocationID") return wordsOf(0);
    if (shader_->type != ztSHADER_TYPE_COMPUTE && shader_->type != ztSHADER_TYPE_CL)
        return std::nullopt;
    const NUR_Shader group = groupOf(shader_);
    // The ids follow from the group size and the input; a name that is no work item id gives
    // nothing.
    const auto id = evalWorkItemId(&group, input_, name);
    return id ? std::optional(wordsOf((*id)[0], (*id)[1], (*id)[2])) : std::nullopt;
}

LegacyState::Registers LegacyState::valueOf(const ztATTRIBUTE* attribute,
                                            std::optional<uint32_t> vertex) const {
    const std::string name = evalName(attribute);
    if (const auto value = suppliedValue(name)) return {*value};
    return filled(vertex ? evalVertexName(name, *vertex) : name, attribute->type,
                  sl::registerCountOf(attribute));
}

// The order decides: values given by name come first, then memory of that name as an address and
// size, then load-time constants, and then what the category, the kind or a builtin name implies.
// An empty result leaves the uniform to filled().
std::optional<EvalRegister> LegacyState::suppliedValue(const ztUNIFORM* uniform) {
    if (input_.values.count(uniform->name)) return std::nullopt;
    if (world_.input.memory.count(uniform->name)) return addressOf(world_.block(uniform->name));
    if (uniform->flags & ztUNIFORM_FLAG_LOAD_TIME_CONSTANT) return loadTimeValue(uniform);
    const bool isFloat = sl::typeInfoOf(uniform).category == ztCATEGORY_FLOAT;
    switch (uniform->category) {
        case ztUNIFORM_LEVEL_BASE_SIZE:
            return wordsOf(kTextureSize[0], kTextureSize[1], kTextureSize[2]);
        case ztUNIFORM_LOD_MIN_MAX:
            // The smallest and the largest level: 5 levels give 0 and 4, as float bits if the
            // uniform is a float.
            return wordsOf(
                0, isFloat ? std::bit_cast<uint32_t>(kTextureLevels - 1.0f) : kTextureLevels - 1);
        case ztUNIFORM_WORK_GROUP_ID_OFFSET:
        case ztUNIFORM_GLOBAL_ID_OFFSET:
            return wordsOf(0);
        default:
            break;
    }
    switch (sl::kindOf(uniform)) {
        case ztUNIFORM_KIND_LOCAL_ADDRESS:
            return wordsOf(world_.localAddress(0));
        case ztUNIFORM_KIND_PRIVATE_ADDRESS:
            // The invocation number in the name keeps the private memories of invocations apart.
            return addressOf(world_.room("#private" + std::to_string(invocation_),
                                         shader_->privateMemorySize, nullptr));
        case ztUNIFORM_KIND_CONSTANT_ADDRESS:
            return addressOf(
                world_.room("#constant", shader_->constantMemorySize, shader_->constantMemory));
        default:
            return suppliedValue(uniform->name);
    }
}

LegacyState::Registers LegacyState::initializerOf(const ztUNIFORM* uniform) const {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    const bool isInMemory = uniform->offset >= 0 && uniform->category == ztUNIFORM_NORMAL;
    // The copy below moves four bytes for each component, so narrower or wider formats are
    // refused.
    if (isInMemory && evalFormatOf(uniform->imageFormat & ztUNIFORM_FORMAT_MASK).width != 32)
        throw EvalError{"a constant that is not made of words"};
    Registers registers(sl::registerCountOf(uniform));
    for (uint32_t i = 0; i < 4 * registers.size(); ++i) {
        if (i % 4 >= type.components) continue;
        EvalWord& word = registers[i / 4][i % 4] = {0, true};
        // In memory the registers are packed by components, without padding: with three
        // components, i = 5 is component 1 of register 1 and lies 4 * (3 + 1) = 16 bytes in. The
        // initializer array is indexed by i itself, so it has the gaps.
        const uint32_t at = uniform->offset + 4 * (i / 4 * type.components + i % 4);
        if (isInMemory && at + 4 <= shader_->constantMemorySize)
            std::memcpy(&word.bits, static_cast<const char*>(shader_->constantMemory) + at, 4);
        else if (!isInMemory && i < ztUNIFORM_INITIALIZER_WORDS)
            word.bits = uniform->initializer[i];
        else
            throw EvalError{"a constant that is not all there"};
        // The bits read above are those of a float, and a half register wants them in 16 bits.
        if (type.category == ztCATEGORY_HALF) word.bits = floatToHalf(word.asFloat());
    }
    return registers;
}

LegacyState::Registers LegacyState::descriptorsOf(const ztUNIFORM* image) {
    const uint32_t type = opaqueTypeOf(image->type);
    // One descriptor fills this many registers, so i / rows is the element of the array and i %
    // rows the part of its descriptor. With 2 rows, register 3 holds words 4 to 7 of element 1.
    const uint32_t rows = sl::typeInfoOf(image).rows;
    Registers registers(sl::registerCountOf(image));
    for (uint32_t i = 0; i < registers.size(); ++i) {
        const std::string name = blockNameOf(shader_, image, i / rows);
        const uint32_t address = world_.memory.image(name, type).address;
        // The descriptor is also kept in the world under its address, which ties the words in the
        // registers to the image.
        const auto words = std::bit_cast<std::array<uint32_t, 8>>(
            world_.images[address] = describeImage(type, address, input_.sizeOfImage(name)));
        for (uint32_t component = 0; component < 4; ++component)
            registers[i][component] = {words[i % rows * 4 + component], true};
    }
    return registers;
}

LegacyState::Registers LegacyState::valueOf(const ztUNIFORM* uniform) {
    const uint32_t category = sl::typeInfoOf(uniform).category;
    if (category == ztCATEGORY_IMAGE || category == ztCATEGORY_CL_IMAGE ||
        sl::isBufferSampler(uniform))
        return descriptorsOf(uniform);
    Registers registers(sl::registerCountOf(uniform));
    if (category == ztCATEGORY_SAMPLER || uniform->category == ztUNIFORM_BLOCK_ADDRESS) {
        for (uint32_t i = 0; i < registers.size(); ++i) {
            if (category == ztCATEGORY_SAMPLER)
                registers[i].fill({uniform->physical + i, true});
            else
                registers[i] = addressOf(world_.block(blockNameOf(shader_, uniform, i)));
        }
        return registers;
    }
    // Comes before the given values, so the input cannot replace an initialized uniform.
    if (uniform->flags & ztUNIFORM_FLAG_INITIALIZED) return initializerOf(uniform);
    // The one value is repeated in every register of an array.
    if (const auto value = suppliedValue(uniform)) return Registers(registers.size(), *value);
    return filled(uniform->name, uniform->type, registers.size());
}

// ---------------------------------------------------------------- outputs

// Elements that were never given a temp of their own follow the first.
uint32_t LegacyState::tempOf(const ztOUTPUT* output) const {
    // Stepping back by arrayIndex finds element 0. If this element names the same temp, it has
    // none of its own and its place is counted from there: temp 8, element 2 and one row give temp
    // 10.
    const ztOUTPUT* first = outputsOf(shader_).at(int64_t{output->index} - output->arrayIndex);
    if (!first || first->tempIndex != output->tempIndex || output->tempIndex == ztNO_TEMP)
        return output->tempIndex;
    return output->tempIndex + output->arrayIndex * sl::typeInfoOf(output).rows;
}

const ztOUTPUT* LegacyState::outputAt(uint32_t temp) const {
    return outputsOf(shader_).find([&](const ztOUTPUT* output) {
        // The first comparison is needed because the subtraction is unsigned and would wrap for a
        // smaller temp.
        return temp >= tempOf(output) && temp - tempOf(output) < sl::typeInfoOf(output).rows;
    });
}

EvalValues LegacyState::outputs() {
    EvalValues values;
    for (const ztOUTPUT* output : outputsOf(shader_)) {
        if (output->tempIndex == ztNO_TEMP) continue;
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(output);
        const EvalFormat format = evalFormatOf(ztTYPE_GetFormat(type.type));
        const bool hasVertices = output->flags & ztOUTPUT_FLAG_PER_VERTEX_ARRAY;
        const std::string name = evalName(output);
        for (uint32_t i = 0; i < (hasVertices ? shader_->layout.tcs.outputVertices : 1); ++i) {
            std::vector<EvalWord>& words = values[hasVertices ? evalVertexName(name, i) : name];
            // Elements of an array come as separate outputs and are appended to one list. The
            // resize leaves unwritten words for elements that were skipped, and relies on elements
            // coming in rising order, as it would cut off later ones.
            words.resize(4 * type.rows * output->arrayIndex);
            for (uint32_t at = tempOf(output); at < tempOf(output) + type.rows; ++at) {
                const EvalRegister value = hasVertices ? world_.patch[{at, i}] : temp(at);
                for (uint32_t component = 0; component < 4; ++component) {
                    EvalWord word = component < type.components ? value[component] : EvalWord{};
                    // Fitted as unsigned whatever the type, so that a narrow value is cut to its
                    // width without copies of the sign bit above it.
                    word.bits = EvalFormat{EvalType::Uint, format.width}.fit(word.bits);
                    word.isFloat = format.isFloat() && format.width == 32;
                    words.push_back(word);
                }
            }
        }
    }
    return values;
}

// Sets the registers back to unwritten and not to zero, so values from before do not pass for new
// ones.
void LegacyState::forgetOutputs() {
    for (const ztOUTPUT* output : outputsOf(shader_))
        for (uint32_t row = 0; output->tempIndex != ztNO_TEMP && row < sl::typeInfoOf(output).rows;
             ++row)
            temp(tempOf(output) + row) = {};
}
