// The blocks of memory, and the instructions that read and write them.
#include <algorithm>
#include <bit>

#include "bed/half.h"
#include "bed/nur/eval/run.h"
#include "nur/code/opcode_classes.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

// Models the memory that an evaluated shader sees, and carries out its loads, stores and atomic
// operations on it. A block comes into being when it is first asked for by name, with words from
// the given input, from seeded values, or still undefined. It then gets an address of its own, and
// its first words are kept in atStart_. Instructions carry plain addresses: EvalRun sums them and
// visits each number of the value, and EvalMemory::wordAt() finds the word behind each. So a block
// has to be made before an address can lead to it. Whatever cannot be evaluated ends in an
// EvalError.
std::string evalElementName(const std::string& name, uint32_t index) {
    return name + "[" + std::to_string(index) + "]";
}

// The prefix has six letters, so vertex 2 of "gl_in.gl_Position" becomes "gl_Position@2", and
// other names only get the suffix.
std::string evalVertexName(const std::string& name, uint32_t vertex) {
    // A built-in input has the name that the stage before gives its output.
    return name.substr(name.starts_with("gl_in.") ? 6 : 0) + "@" + std::to_string(vertex);
}

// Peels off every level of array. The result is null if a type on the way is not found, so callers
// have to check it or know that the type exists.
const NUR_Type* evalInnermostType(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = typeAt(shader, typeId);
    while (type && type->kind == NUR_TYPEKIND_ARRAY) type = typeAt(shader, type->baseTypeId);
    return type;
}

// The same name, index, seed and type give the same value again, so a run can be repeated. Numbers
// stay small: integers from -40 to 40, floats from -5 to 5 in steps of 1/8, which a half holds
// exactly too, and unsigned ones from 0 to 63.
uint32_t evalSeededValue(const std::string& name, uint32_t index, uint32_t seed, uint32_t typeId) {
    uint64_t hash = 0xcbf29ce484222325 ^ seed;
    const auto mix = [&](uint64_t value) { hash = (hash ^ value) * 0x100000001b3; };
    for (const char letter : name) mix(static_cast<uint8_t>(letter));
    mix(index);
    // A product carries only upwards, so its low bits know nothing of the high ones. The bool and
    // unsigned cases use just the low bits, hence this step and the next fold the high bits down.
    mix(hash >> 29);
    hash ^= hash >> 32;
    const auto number = static_cast<int32_t>(hash % 81) - 40;
    switch (typeId) {
        case NUR_TYPE_FLOAT:
            return std::bit_cast<uint32_t>(static_cast<float>(number) / 8);
        case NUR_TYPE_HALF:
            return floatToHalf(static_cast<float>(number) / 8);
        case NUR_TYPE_BOOL:
            return hash & 1;
        case NUR_TYPE_UINT:
        case NUR_TYPE_USHORT:
        case NUR_TYPE_UCHAR:
            return hash % 64;
        default:
            return static_cast<uint32_t>(number);
    }
}

namespace {

// The part after the first dot, which is what the symbols of an expanded block are named after.
std::string blockName(const std::string& name) {
    const size_t dot = name.find('.');
    return dot == name.npos ? name : name.substr(dot + 1);
}

constexpr char kSpillName[] = "#spill";
constexpr char kPushedName[] = "push constants";
// Far behind the video memory of the platform, which a linked program has besides.
constexpr uint32_t kFirstAddress = 0x30000000;
// Each work group has its part of what follows, and all parts are the same words here.
constexpr uint32_t kSharedAddress = 0x40000000;

}  // namespace

// A push constant lies at its own offset within the one memory that all of them share. Other
// symbols begin where their block begins, so they add nothing.
uint32_t evalPushedOffset(const NUR_Symbol* symbol) {
    const bool isPushed =
        symbol->kind == NUR_SYM_UBO
            ? symbol->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT
            : symbol->kind == NUR_SYM_UNIFORM && symbol->uniform->flags & NUR_UNIREC_BUFFER_ACCESS;
    return isPushed ? symbol->offset : 0;
}

// Every element of an array of blocks is a block of its own, named like "name[2]", with its own
// address. For a symbol that is no array, the element is ignored. Asking for the range also makes
// the block if it is not there yet.
EvalMemory::Range EvalMemory::rangeOf(const NUR_Symbol* symbol, uint32_t element) {
    const std::string name = textAt(shaderOf(symbol), symbol->nameId);
    const NUR_Type* type = typeAt(shader_, symbol->typeId);
    const bool isArray = type && type->kind == NUR_TYPEKIND_ARRAY;
    if (isArray && element >= arrayLengthOf(type)) throw EvalError{"no such block in the array"};
    const Block& whole = block(isArray ? evalElementName(name, element) : name);
    return {whole.address + evalPushedOffset(symbol),
            static_cast<uint32_t>(whole.words.size() * 4)};
}

// All blocks of push constants are views of one memory. What no shader has declared so far is
// undefined.
const EvalMemory::Block& EvalMemory::pushed(const NUR_Symbol* block) {
    constexpr uint32_t kBytes = 1024;
    room(kPushedName, kBytes);
    // A symbol is merged in only once. A second time could not tell words that are still undefined
    // from words that the shader has left undefined since.
    if (!knownViews_.insert(block).second) return blocks_.at(kPushedName);
    std::vector<EvalWord>& words = blocks_.at(kPushedName).words;
    const NUR_Type* type = evalInnermostType(shader_, block->typeId);
    // The given words start at the lowest field of this view, not at the start of the memory. With
    // fields at offsets 16 and 32, first is 4, and the first given word goes to word 4.
    uint32_t first = UINT32_MAX;
    for (uint32_t id : fieldsOf(type)) {
        const auto offset = static_cast<uint32_t>(symbolAt(shader_, id)->fieldInfo->offset);
        first = std::min(first, offset / 4);
    }
    // The view is filled in on a copy, so that it cannot overwrite what is there already. Field
    // offsets count from the start of the shared memory, hence the copy has its full size.
    std::vector<EvalWord> own = words;
    fill(kPushedName, nullptr, type->typeId, 0, block->layoutFlags, own);
    const auto given = input_.memory.find(blockName(textAt(shader_, block->nameId)));
    for (uint32_t i = 0; given != input_.memory.end() && i < given->second.size(); ++i)
        own.at(first + i) = {given->second[i], true};
    // Only words that are still undefined take a value from this view. Where two views overlap,
    // the one that came first wins, and defined values that the shader has stored stay.
    for (uint32_t i = 0; i < words.size(); ++i) {
        if (!words[i].isDefined) words[i] = own[i];
    }
    // add() recorded this memory while all of it was undefined, so the record is renewed after
    // each new view.
    atStart_[kPushedName] = words;
    return blocks_.at(kPushedName);
}

// Tries the full name before the name without its index, so "Lights[2]" also finds the array
// "Lights". Under either name, a storage buffer goes before a uniform block.
const NUR_Symbol* EvalMemory::symbolOf(const std::string& name) const {
    for (const std::string& key : {name, name.substr(0, name.find('['))}) {
        for (const uint32_t kind : {NUR_SYM_BUFFER, NUR_SYM_UBO}) {
            if (const auto* symbol = NUR_Shader_FindSymbolByName(shader_, kind, key.c_str()))
                return symbol;
        }
    }
    return nullptr;
}

// Blocks with the same descriptor set and binding are one memory under Vulkan, so they need one
// common name. That is the least of their names in string order, which does not depend on which
// was asked for first. With "B" and "A" at one binding, "B[1]" becomes "A[1]". The answer is kept
// for each shader and name.
const std::string& EvalMemory::sharedName(const std::string& name) {
    const auto [known, isNew] = sharedNames_.try_emplace({shader_, name}, name);
    // Elsewhere a binding that nobody gave is 0 too.
    const bool mayShare = isNew && shader_->clientKind == NUR_CLIENT_VK;
    const NUR_Symbol* symbol = mayShare ? symbolOf(name) : nullptr;
    if (!symbol || symbol->binding < 0) return known->second;
    // Without a bracket this is the length of the name, so that the last substr() gives an empty
    // text. With npos it would throw.
    const size_t element = std::min(name.find('['), name.size());
    std::string first = name.substr(0, element);
    for (const NUR_IdList* list : {&shader_->uniformBlocks, &shader_->storageBlocks}) {
        for (const uint32_t id : idsOf(*list)) {
            const NUR_Symbol* other = symbolAt(shader_, id);
            const std::string text = textAt(shader_, other->nameId);
            if (other->binding == symbol->binding && other->descriptorSet == symbol->descriptorSet)
                first = std::min(first, text.substr(0, text.find('[')));
        }
    }
    return known->second = first + name.substr(element);
}

// Looks a block up under its shared name and makes it if it is new. Given words decide the size by
// their number, whatever the shader declares, and they are enough even if no symbol has the name.
// With neither words nor symbol it is an error.
const EvalMemory::Block& EvalMemory::block(const std::string& ownName) {
    const std::string& fullName = sharedName(ownName);
    const std::string name = blockName(fullName);
    const auto known = blocks_.find(name);
    if (known != blocks_.end()) return known->second;

    constexpr uint32_t kUnsizedRoom = 64;  // words of an array that is sized at run time
    const NUR_Symbol* symbol = symbolOf(fullName);
    // This comes before the given words are looked at, since pushed() places them itself, behind
    // the offset of the first field.
    if (symbol && symbol->kind == NUR_SYM_UBO &&
        symbol->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT) {
        return pushed(symbol);
    }
    const auto given = input_.memory.find(name);
    Block made = {};
    if (given != input_.memory.end()) {
        for (const uint32_t bits : given->second) made.words.push_back({bits, true});
        if (!symbol) return add(name, std::move(made));
    }
    if (!symbol) throw EvalError{"no block '" + fullName + "'"};

    const bool isBuffer = symbol->kind == NUR_SYM_BUFFER;
    const uint32_t size =
        isBuffer ? symbol->storageBlock->dataSize : symbol->uniformBlock->dataSize;
    const uint32_t flags = isBuffer ? symbol->storageBlock->flags : symbol->uniformBlock->flags;
    const NUR_Type* type = evalInnermostType(shader_, symbol->typeId);
    const bool isGiven = given != input_.memory.end();
    // The size is rounded up to whole words, and an unsized array at the end gets 64 more. A block
    // of 16 bytes with such an array has 4 + 64 = 68 words.
    if (!isGiven)
        made.words.resize((size + 3) / 4 + (flags & NUR_BLOCK_UNSIZED ? kUnsizedRoom : 0));
    if (!isGiven && type && type->kind == NUR_TYPEKIND_STRUCT) {
        // Every word first gets a defined integer, also padding and the fields that fill() passes
        // over. fill() then replaces those whose type it knows, so it has to come second.
        for (uint32_t i = 0; i < made.words.size(); ++i) {
            made.words[i] = {evalSeededValue(name, i, input_.seed, NUR_TYPE_INT), true};
        }
        fill(name, nullptr, type->typeId, 0, symbol->layoutFlags, made.words);
    }
    // Shared memory does not go through add(): it has a fixed address and no entry in byAddress_.
    // wordAt() and mayTouch() reach it through shared_, which points into blocks_.
    if (!isBuffer || !(flags & NUR_BLOCK_SHARED)) return add(name, std::move(made));
    made.address = kSharedAddress;
    atStart_[name] = made.words;
    return *(shared_ = &(blocks_[name] = std::move(made)));
}

// A block that exists is returned as it is, even if more bytes are wanted now, so the first call
// settles the size. The words of a new one are not given any value.
const EvalMemory::Block& EvalMemory::room(const std::string& name, uint32_t bytes) {
    const auto known = blocks_.find(name);
    return known != blocks_.end() ? known->second
                                  : add(name, {0, std::vector<EvalWord>((bytes + 3) / 4)});
}

// The size follows from the type and the size that the input states for this name. If fewer words
// are given than the image has, the rest are seeded: with 3 given words, word 3 is the first
// seeded one.
const EvalMemory::Block& EvalMemory::image(const std::string& name, uint32_t typeId) {
    const auto known = blocks_.find(name);
    if (known != blocks_.end()) return known->second;
    const uint32_t flags = builtinType(typeId).flags;
    const uint32_t texelType = flags & NUR_BUILTIN_IMAGE_SIGNED     ? NUR_TYPE_INT
                               : flags & NUR_BUILTIN_IMAGE_UNSIGNED ? NUR_TYPE_UINT
                                                                    : NUR_TYPE_FLOAT;
    const auto given = input_.memory.find(name);
    Block made = {};
    for (uint32_t i = 0; i < imageBytes(describeImage(typeId, 0, input_.sizeOfImage(name))) / 4;
         ++i) {
        const bool isGiven = given != input_.memory.end() && i < given->second.size();
        made.words.push_back(
            {isGiven ? given->second[i] : evalSeededValue(name, i, input_.seed, texelType), true});
    }
    return add(name, std::move(made));
}

// The address must be exactly the start of a block, as one inside it finds no owner. The layer is
// an image of its own, named after the owner, so asking again gives the same one.
const EvalMemory::Block& EvalMemory::extraLayer(uint32_t address, uint32_t typeId) {
    const auto owner = std::ranges::find_if(
        blocks_, [&](const auto& entry) { return entry.second.address == address; });
    if (owner == blocks_.end()) throw EvalError{"no such image"};
    return image(owner->first + "$ExtraLayer", typeId);
}

const EvalMemory::Block& EvalMemory::add(const std::string& name, Block made) {
    constexpr uint32_t kGap = 0x1000;
    made.address = kFirstAddress;
    if (const auto last = byAddress_.rbegin(); last != byAddress_.rend()) {
        const uint32_t end = last->first + static_cast<uint32_t>(last->second->words.size()) * 4;
        // Rounding down after adding two gaps leaves more than one and at most two gaps free, and
        // starts on a multiple of 0x1000. If the first block has 20 bytes, it ends at 0x30000014
        // and the next starts at 0x30002000. An access a little past the end thus hits no block
        // instead of the neighbour.
        made.address = (end + 2 * kGap) / kGap * kGap;
    }
    // The copy has to be taken before the words are moved away in the next line.
    atStart_[name] = made.words;
    Block& block = blocks_[name] = std::move(made);
    // This pointer leads into blocks_, so the entry must stay where it is for as long as addresses
    // are looked up. The words should not grow either, as later blocks are placed behind their
    // present end.
    byAddress_[block.address] = &block;
    return block;
}

const EvalMemory::Block& EvalMemory::spilledRegisters() {
    constexpr uint32_t kSize = 0x10000;
    const auto known = blocks_.find(kSpillName);
    if (known != blocks_.end()) return known->second;
    // The size counts words, so this is 256 KiB. All but the first stay undefined, which lets a
    // read of a register that was never spilled be noticed.
    Block made = {0, std::vector<EvalWord>(kSize)};
    made.words[0].isDefined = true;  // counts the threads
    return add(kSpillName, std::move(made));
}

// The register allocator lets the memory of the chip begin at 0.
uint32_t EvalMemory::localAddress(uint32_t address) {
    // Addresses from here on already belong to a block. Lower ones count from the start of the
    // shared block, so 0x10 becomes 0x40000010. Asking for the range makes that block if nobody
    // has used it before. Without a shared block the address stays as it is.
    if (address >= kFirstAddress) return address;
    for (uint32_t id : idsOf(shader_->storageBlocks)) {
        const NUR_Symbol* symbol = symbolAt(shader_, id);
        if (symbol->storageBlock->flags & NUR_BLOCK_SHARED) {
            return rangeOf(symbol, 0).address + address;
        }
    }
    return address;
}

// Eight bytes are two words, the low one first, and are defined only if both are. For narrower
// numbers, the bits above their width still hold what follows them in the word, so the caller has
// to cut them off.
EvalNumber EvalMemory::read(uint32_t address, uint32_t bytes) {
    if (bytes == 8) {
        const EvalWord low = wordAt(address), high = wordAt(address + 4);
        return {uint64_t{high.bits} << 32 | low.bits, low.isDefined && high.isDefined};
    }
    // This is the place of the number within its word: 2 for two bytes at address 6. A number that
    // is not aligned leaves an address that is no multiple of 4, such as 5 for two bytes at 7, and
    // wordAt() throws.
    const uint32_t inside = address % 4 / bytes * bytes;
    const EvalWord word = wordAt(address - inside);
    return {word.bits >> 8 * inside, word.isDefined};
}

void EvalMemory::write(uint32_t address, uint32_t bytes, EvalNumber value, bool isFloat) {
    if (bytes == 8) {
        write(address, 4, value, false);
        return write(address + 4, 4, {value.bits >> 32, value.isDefined}, false);
    }
    const uint32_t inside = address % 4 / bytes * bytes;
    // For two bytes at place 2 the mask is 0xFFFF0000, so the lower half of the word is kept.
    // Whether a word is defined is known only for the whole word, so a narrow write decides it for
    // the other bytes too.
    const uint32_t mask = UINT32_MAX >> (32 - 8 * bytes) << 8 * inside;
    EvalWord& word = wordAt(address - inside);
    word = {(word.bits & ~mask) | (static_cast<uint32_t>(value.bits) << 8 * inside & mask),
            value.isDefined, isFloat && bytes == 4, true};
}

// Returns the word itself, so changes through the reference are changes to memory. It throws for
// addresses that are unaligned, in a gap or before the first block.
EvalWord& EvalMemory::wordAt(uint32_t address) {
    if (shared_ && !shared_->words.empty() && address >= kSharedAddress && address % 4 == 0) {
        // The parts of the other work groups fall back on the same words. With 4 shared words,
        // address 0x40000014 is index 5 and so word 1. The check for empty words above keeps the
        // remainder from dividing by zero.
        return shared_->words[(address - kSharedAddress) / 4 % shared_->words.size()];
    }
    // upper_bound() finds the first block behind the address, so the one before it is the only
    // block that can hold it. Whether it does is seen from the index.
    auto found = byAddress_.upper_bound(address);
    if (address % 4 == 0 && found != byAddress_.begin()) {
        Block& block = *(--found)->second;
        const uint32_t index = (address - block.address) / 4;
        if (index < block.words.size()) return block.words[index];
    }
    throw EvalError{"no word of memory at address " + std::to_string(address)};
}

// Tells whether a robust access lies wholly within one block. Without robustness the answer is yes
// for any address, and a bad one then ends in the error of wordAt(). Shared memory wraps around,
// so nothing lies outside it.
bool EvalMemory::mayTouch(uint32_t address, uint32_t bytes) const {
    if (!input_.isRobust || (shared_ && address >= kSharedAddress)) return true;
    const auto next = byAddress_.upper_bound(address);
    if (next == byAddress_.begin()) return false;
    const auto& [start, block] = *std::prev(next);
    // The sum is made in 64 bits, so that it cannot wrap around and seem small.
    return address - start + uint64_t{bytes} <= 4 * block->words.size();
}

EvalValues EvalMemory::contents() const {
    EvalValues contents;
    for (const auto& [name, block] : blocks_) {
        if (name != kSpillName) contents[name] = block.words;
    }
    return contents;
}

// Gives the words that hold floats and the like a value of their type.
void EvalMemory::fill(const std::string& name, const NUR_Symbol* field, uint32_t typeId,
                      uint32_t offset, uint32_t layoutFlags, std::vector<EvalWord>& words) {
    // Walks down to the builtin types, with offsets in bytes from the start of the words. The
    // field may be null at a struct, which passes on its members, but a matrix needs one for its
    // stride and layout. Where no stride is known, the words keep what they had.
    const NUR_Type* type = typeAt(shader_, typeId);
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        uint32_t stride = type->arrayStride;
        if (!stride && field && field->fieldInfo) stride = field->fieldInfo->arrayStride;
        if (!stride) return;
        const bool isUnsized = type->flags & NUR_TYPEFLAG_UNSIZED_ARRAY;
        const auto room = static_cast<uint32_t>(words.size()) * 4;
        // An unsized array takes all the room that is left. With 68 words, an offset of 16 and a
        // stride of 16, these are (272 - 16) / 16 = 16 elements.
        const uint32_t count = isUnsized ? (room - offset) / stride : arrayLengthOf(type);
        for (uint32_t i = 0; i < count; ++i) {
            fill(name, field, type->baseTypeId, offset + i * stride, layoutFlags, words);
        }
        return;
    }
    if (type->kind == NUR_TYPEKIND_STRUCT) {
        for (uint32_t id : fieldsOf(type)) {
            const NUR_Symbol* member = symbolAt(shader_, id);
            fill(name, member, member->typeId, offset + member->fieldInfo->offset, layoutFlags,
                 words);
        }
        return;
    }
    if (!isBuiltinType(typeId)) return;
    const NUR_BuiltinTypeInfo& info = builtinType(typeId);
    if (info.componentTypeId == NUR_TYPE_HALF) {
        // Both halves of each touched word are set, even if the field covers just one. That does
        // no harm to a neighbouring half, as the values depend only on the block's name and the
        // place, and come out the same from either field.
        for (uint32_t i = offset / 4; 4 * i < offset + 2 * info.componentCount && i < words.size();
             ++i) {
            words[i].bits = evalSeededValue(name, 2 * i, input_.seed, NUR_TYPE_HALF) |
                            evalSeededValue(name, 2 * i + 1, input_.seed, NUR_TYPE_HALF) << 16;
        }
    }
    if (builtinType(info.componentTypeId).byteSize != 4) return;
    uint32_t rows = 1;
    uint32_t columns = info.componentCount;
    uint32_t stride = 0;
    if (info.kind == NUR_TYPEKIND_MATRIX) {
        const bool isRowMajor = (field->layoutFlags | layoutFlags) & NUR_LAYOUT_ROW_MAJOR;
        // Here a row is a run of numbers side by side in memory, which is a column of the matrix
        // unless the layout is row major. For 4 columns of 3 floats with a stride of 16, run 2 and
        // number 1 are word 32 / 4 + 1 = 9.
        rows = isRowMajor ? info.componentCount : info.regCount;
        columns = isRowMajor ? info.regCount : info.componentCount;
        stride = field->fieldInfo->matrixStride;
    }
    for (uint32_t row = 0; row < rows; ++row) {
        for (uint32_t column = 0; column < columns; ++column) {
            const uint32_t index = (offset + row * stride) / 4 + column;
            if (index >= words.size()) return;
            words[index] = {evalSeededValue(name, index, input_.seed, info.componentTypeId), true};
        }
    }
}

// ---------------------------------------------------------------- instructions

// Calls access(address, its format, register, channel) for every number of the value that lies at
// an address. `arrayStride` is that of the field, for array types that do not say theirs.
template <class Access>
void EvalRun::visitWords(uint32_t typeId, uint32_t address, uint32_t reg, MemoryLayout layout,
                         const Access& access) {
    const NUR_Type* type = typeAt(shader_, typeId);
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        const uint32_t stride = type->arrayStride ? type->arrayStride : layout.arrayStride;
        if (!stride) throw EvalError{"an array whose stride is not known"};
        const NUR_Type* element = typeAt(shader_, type->baseTypeId);
        const uint32_t size = regCountOf(type->baseTypeId);
        // The stride belongs to the outermost array, so an inner one gets its share. For 2
        // elements of 3 floats each and a stride of 48, the inner stride is 48 / 3 = 16. The
        // layout is a copy, so the caller's stays the same.
        if (element->kind == NUR_TYPEKIND_ARRAY)
            layout.arrayStride = stride / arrayLengthOf(element);
        for (uint32_t i = 0; i < arrayLengthOf(type); ++i) {
            visitWords(type->baseTypeId, address + i * stride, reg + i * size, layout, access);
        }
        return;
    }
    if (type->kind == NUR_TYPEKIND_STRUCT) {
        for (uint32_t id : fieldsOf(type)) {
            const NUR_Symbol* field = symbolAt(shader_, id);
            const NUR_FieldInfo& info = *field->fieldInfo;
            const uint32_t own = field->layoutFlags;
            // What the field itself says goes before what it inherits: a column major field ends
            // the row major layout of the struct around it.
            const bool isRowMajor = own & NUR_LAYOUT_ROW_MAJOR ||
                                    (layout.isRowMajor && !(own & NUR_LAYOUT_COLUMN_MAJOR));
            // The strides are those of this field alone. A negative one becomes 0, which counts as
            // unknown and leads to an error only if a matrix or array needs it.
            const MemoryLayout inside = {static_cast<uint32_t>(std::max(info.matrixStride, 0)),
                                         isRowMajor,
                                         static_cast<uint32_t>(std::max(info.arrayStride, 0))};
            visitWords(field->typeId, address + info.offset, reg + info.regOffset, inside, access);
        }
        return;
    }
    const auto shape = evalShapeOf(typeId);
    if (!shape || shape->lanes > 1 || shape->format.width > 32)
        throw EvalError{"a type that is not known"};
    const uint32_t bytes = shape->format.width / 8;
    if (type->kind == NUR_TYPEKIND_MATRIX) {
        if (!layout.matrixStride) throw EvalError{"a matrix whose stride is not known"};
        const NUR_BuiltinTypeInfo& info = builtinType(typeId);
        // Registers hold columns in either layout, and only the steps in memory change places. For
        // floats with a stride of 16, column 1 and row 2 lie at 16 + 8 = 24, or at 4 + 32 = 36 if
        // row major.
        const uint32_t columnStep = layout.isRowMajor ? bytes : layout.matrixStride;
        const uint32_t rowStep = layout.isRowMajor ? layout.matrixStride : bytes;
        for (uint32_t column = 0; column < info.regCount; ++column) {
            for (uint32_t row = 0; row < info.componentCount; ++row) {
                const uint32_t at = address + column * columnStep + row * rowStep;
                access(at, shape->format, reg + column, row);
            }
        }
    } else {
        for (uint32_t channel = 0; channel < builtinType(typeId).channels; ++channel) {
            access(address + bytes * channel, shape->format, reg, channel);
        }
    }
}

// A source that is absent counts as 0, so it can be added without a check. An undefined address is
// an error at once, since any word it led to would be chance.
uint32_t EvalRun::address(uint32_t index) {
    if (!hasSource(index)) return 0;
    const EvalWord word = source(index)[0];
    if (!word.isDefined) throw EvalError{"an address that nobody wrote"};
    return word.bits;
}

uint32_t EvalRun::accessAddress(bool hasOffset) {
    const uint32_t opcode = inst_->opcode;
    const uint32_t sum = address(0) + (hasOffset ? address(1) : 0);
    const bool isLocal =
        opcode == NUR_OP_LOAD_L || opcode == NUR_OP_STORE_L || isLocalAtomic(opcode);
    // The whole sum is translated, not the base alone, because localAddress() tells the two kinds
    // of address apart by their size.
    return isLocal ? state_.memory.localAddress(sum) : sum;
}

template <class Access>
void EvalRun::visitAggregate(const Access& access) {
    const NUR_Operand* base = inst_->src[0];
    const bool isBlock = base->kind == NUR_OPND_SYMBOL && (base->symbol->kind == NUR_SYM_UBO ||
                                                           base->symbol->kind == NUR_SYM_BUFFER);
    const uint32_t flags =
        isBlock && !base->matrixStride ? base->symbol->layoutFlags : base->matrixLayout;
    const MemoryLayout layout = {static_cast<uint32_t>(base->matrixStride),
                                 (flags & NUR_LAYOUT_ROW_MAJOR) != 0, 0};
    visitWords(inst_->dest->typeId, accessAddress(), 0, layout, access);
}

// Calls access(place among the components, address) for each that is loaded or stored. The lowest
// written one lies at the address, and the others follow it.
template <class Access>
void EvalRun::visitComponents(const EvalShape& shape, const Access& access) {
    const uint32_t start = accessAddress();
    const uint32_t enable = inst_->dest->swizzle;
    // Offsets count from the lowest written component, and gaps keep their room. If y and w are
    // written as floats, y lies at the address and w 8 bytes behind it, and 12 bytes are checked.
    const uint32_t lowest = std::countr_zero(enable) * shape.lanes;
    const uint32_t bytes = shape.lanes > 1
                               ? shape.format.width / 8 * shape.count
                               : shape.format.width / 8 * (std::bit_width(enable) - lowest);
    // A robust access that does not fit is left out as a whole. A store then changes nothing, and
    // a load keeps the zeros that it began with.
    if (!state_.memory.mayTouch(start, bytes)) return;
    for (uint32_t i = 0; i < shape.groups * 4 * shape.lanes; ++i) {
        // A packed vector may have fewer elements than lanes. With 3 elements in 4 lanes, the last
        // lane has no place in memory.
        const bool isPadding = shape.lanes > 1 && i >= lowest + shape.count;
        if (!isWritten(i / shape.lanes % 4) || isPadding) continue;
        access(i, start + shape.format.width / 8 * (i - lowest));
    }
}

void EvalRun::load() {
    if (isAggregate(inst_->dest->typeId)) {
        std::vector<EvalRegister> value;
        visitAggregate([&](uint32_t at, EvalFormat format, uint32_t reg, uint32_t channel) {
            // The number of registers is not known beforehand, so the list grows as the visit
            // reaches them.
            value.resize(std::max<size_t>(value.size(), reg + 1));
            const EvalNumber number = state_.memory.read(at, format.width / 8);
            value[reg][channel] = {static_cast<uint32_t>(format.fit(number.bits)), number.isDefined,
                                   format.isFloat()};
        });
        for (uint32_t i = 0; i < value.size(); ++i) write(inst_->dest, value[i], i);
        return;
    }
    Numbers value = {shapeOf(inst_->dest)};
    // Defined zeros stand for whatever the visit leaves out: the padding of packed vectors, and
    // robust loads outside their block.
    if (value.shape.lanes > 1 || input_.isRobust) value.all.fill({0, true});
    visitComponents(value.shape, [&](uint32_t i, uint32_t at) {
        value.all[i] = state_.memory.read(at, value.shape.format.width / 8);
    });
    writeNumbers(inst_->dest, value);
}

void EvalRun::store() {
    const NUR_Operand* data = inst_->src[2];
    if (isAggregate(inst_->dest->typeId)) {
        return visitAggregate([&](uint32_t at, EvalFormat format, uint32_t reg, uint32_t channel) {
            const EvalWord word = registerAt(placeOf(data), reg)[channel];
            state_.memory.write(at, format.width / 8, {word.bits, word.isDefined},
                                format.isFloat());
        });
    }
    // The chip stores by the type of the data, unless that of the destination is a half.
    const EvalShape dest = shapeOf(inst_->dest);
    const Numbers value = numbers(data);
    EvalShape shape = value.shape;
    if (dest.lanes == 1 &&
        (dest.format.width == 64 || (dest.format.isFloat() && dest.format.width == 16))) {
        shape.format = dest.format;
    }
    // How many components are visited follows the destination, whose mask also picks them.
    if (shape.lanes == 1) shape.groups = dest.groups;
    visitComponents(shape, [&](uint32_t i, uint32_t at) {
        state_.memory.write(at, shape.format.width / 8, value[i], shape.format.isFloat());
    });
}

// Gives the old value, if anybody wants it. The address may come alone, without an offset.
void EvalRun::atomic() {
    const bool hasOffset = hasSource(2), isWanted = inst_->dest->kind != NUR_OPND_UNDEF;
    const uint32_t at = accessAddress(hasOffset);
    // Outside its block, a robust atomic gives 0 and leaves memory alone. This has to be settled
    // before wordAt(), which would throw.
    if (!state_.memory.mayTouch(at, sizeof(uint32_t))) {
        EvalRegister nothing;
        nothing.fill({0, true});
        if (isWanted) write(inst_->dest, nothing);
        return;
    }
    EvalWord& word = state_.memory.wordAt(at);
    const EvalRegister value = source(hasOffset ? 2 : 1);
    // Minimum and maximum need the type: of 0xFFFFFFFF and 1, the first is the smaller as a signed
    // number and the larger as an unsigned one. If nobody wants the result, the data has to tell
    // it.
    const EvalType type = typeOf(isWanted ? inst_->dest : inst_->src[hasOffset ? 2 : 1]);
    if (type == EvalType::Float) throw EvalError{"an atomic operation on floats"};
    // This has to be a copy, as word refers to memory that changes below, and the result is the
    // value from before.
    const EvalWord old = word;
    const uint32_t a = old.bits;
    const uint32_t b = value[0].bits;
    word.isDefined = old.isDefined && value[0].isDefined;
    word.isFloat = false;
    switch (inst_->opcode) {
        case NUR_OP_ATOMADD:
        case NUR_OP_ATOMADD_L:
        case NUR_OP_ATOMADD_S:
            word.bits = a + b;
            break;
        case NUR_OP_ATOMSUB:
        case NUR_OP_ATOMSUB_L:
            word.bits = a - b;
            break;
        case NUR_OP_ATOMXCHG:
        case NUR_OP_ATOMXCHG_L:
            // The old value plays no part in what is stored, so the word is defined if the new one
            // is, even where the old one was not.
            word = value[0];
            break;
        case NUR_OP_ATOMCMPXCHG:
        case NUR_OP_ATOMCMPXCHG_L:
            // The first channel is what to compare with, the second what to store. If either side
            // of the comparison is undefined, nobody can tell the outcome, and the word becomes
            // undefined.
            word = a == b ? value[1] : old;
            if (!old.isDefined || !value[0].isDefined) word = {};
            break;
        case NUR_OP_ATOMMIN:
        case NUR_OP_ATOMMIN_L:
            word.bits = *evalChannel(NUR_OP_MIN, type, a, b, 0);
            break;
        case NUR_OP_ATOMMAX:
        case NUR_OP_ATOMMAX_L:
            word.bits = *evalChannel(NUR_OP_MAX, type, a, b, 0);
            break;
        case NUR_OP_ATOMOR:
        case NUR_OP_ATOMOR_L:
            word.bits = a | b;
            break;
        case NUR_OP_ATOMAND:
        case NUR_OP_ATOMAND_L:
            word.bits = a & b;
            break;
        case NUR_OP_ATOMXOR:
        case NUR_OP_ATOMXOR_L:
            word.bits = a ^ b;
            break;
        default:
            throw EvalError{"an atomic operation that is not known"};
    }
    // This comes after the switch, since an exchange replaces the whole word along with its flags.
    word.isStored = true;
    EvalRegister result;
    result.fill(old);
    if (isWanted) write(inst_->dest, result);
}
