// The blocks of memory, and the instructions that read and write them.
#include <algorithm>
#include <bit>

#include "bed/eval_run.h"
#include "nur/type_table.h"
#include "nur/views.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

// Keeps memory as named blocks of 32-bit words and runs loads, stores and atomics on them. A block
// is made the first time it is asked for, takes its words from the input or else from seeded
// values, and gets an address, so that an address the shader computes leads back to one word
// through wordAt(). Loads and stores share one walk over the words, visitMemory(), and differ in
// what their callback does with a word. An address outside the blocks throws EvalError.
std::string evalElementName(const std::string& name, uint32_t index) {
    return name + "[" + std::to_string(index) + "]";
}

const NUR_Type* evalInnermostType(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = typeAt(shader, typeId);
    while (type && type->kind == NUR_TYPEKIND_ARRAY) type = typeAt(shader, type->baseTypeId);
    return type;
}

// The same name, index, seed and type give the same value in each run; the type does not enter the
// hash but picks how it is read. A hash with remainder 0 modulo 81 gives the int -40 and the float
// -5.0. Floats are eighths from -5 to 5, which are exact in binary.
uint32_t evalSeededValue(const std::string& name, uint32_t index, uint32_t seed, uint32_t typeId) {
    uint64_t hash = 0xcbf29ce484222325 ^ seed;
    const auto mix = [&](uint64_t value) { hash = (hash ^ value) * 0x100000001b3; };
    for (const char letter : name) mix(static_cast<uint8_t>(letter));
    mix(index);
    // Multiplying carries changes upward but not down, and the results below lean on the low bits,
    // so the high bits are folded back into them.
    mix(hash >> 29);
    hash ^= hash >> 32;
    const auto number = static_cast<int32_t>(hash % 81) - 40;
    switch (typeId) {
        case NUR_TYPE_FLOAT:
            return std::bit_cast<uint32_t>(static_cast<float>(number) / 8);
        case NUR_TYPE_BOOL:
            return hash & 1;
        case NUR_TYPE_UINT:
            return hash % 64;
        default:
            return static_cast<uint32_t>(number);
    }
}

namespace {

// The part after the first dot, which is what the symbols of an expanded block are named after.
std::string blockName(const std::string& name) {
    // "A.b[2]" and "b[2]" both become "b[2]" and so mean the same block.
    const size_t dot = name.find('.');
    return dot == name.npos ? name : name.substr(dot + 1);
}

constexpr char kSpillName[] = "#spill";

}  // namespace

const EvalMemory::Block& EvalMemory::blockOf(const NUR_Symbol* symbol, uint32_t element) {
    const std::string name = textAt(shaderOf(symbol), symbol->nameId);
    const NUR_Type* type = typeAt(shader_, symbol->typeId);
    const bool isArray = type && type->kind == NUR_TYPEKIND_ARRAY;
    if (isArray && element >= arrayLengthOf(type)) throw EvalError{"no such block in the array"};
    return block(isArray ? evalElementName(name, element) : name);
}

const EvalMemory::Block& EvalMemory::block(const std::string& fullName) {
    const std::string name = blockName(fullName);
    const auto known = blocks_.find(name);
    if (known != blocks_.end()) return known->second;

    constexpr uint32_t kUnsizedRoom = 64;  // words of an array that is sized at run time
    const NUR_Symbol* symbol = nullptr;
    // For "b[2]" this looks for a symbol of that name and then for "b", each as a buffer before a
    // uniform block; the first hit stays.
    for (const std::string& key : {fullName, fullName.substr(0, fullName.find('['))}) {
        for (const uint32_t kind : {NUR_SYM_BUFFER, NUR_SYM_UBO}) {
            if (!symbol) symbol = NUR_Shader_FindSymbolByName(shader_, kind, key.c_str());
        }
    }
    if (!symbol) throw EvalError{"no block '" + fullName + "'"};

    const bool isBuffer = symbol->kind == NUR_SYM_BUFFER;
    const uint32_t size =
        isBuffer ? symbol->storageBlock->dataSize : symbol->uniformBlock->dataSize;
    const uint32_t flags = isBuffer ? symbol->storageBlock->flags : symbol->uniformBlock->flags;
    Block made;
    // Rounds up to whole words: 18 bytes take 5, and an unsized block gets 64 more.
    made.words.resize((size + 3) / 4 + (flags & NUR_BLOCK_UNSIZED ? kUnsizedRoom : 0));
    const NUR_Type* type = evalInnermostType(shader_, symbol->typeId);
    const auto given = input_.memory.find(name);
    if (given != input_.memory.end()) {
        made.words.clear();
        for (const uint32_t bits : given->second) made.words.push_back({bits, true});
    } else if (type && type->kind == NUR_TYPEKIND_STRUCT) {
        // Comes before fill(), which skips padding and arrays without a known stride; those words
        // keep these integers and are still defined.
        for (uint32_t i = 0; i < made.words.size(); ++i) {
            made.words[i] = {evalSeededValue(name, i, input_.seed, NUR_TYPE_INT), true};
        }
        fill(name, nullptr, type->typeId, 0, symbol->layoutFlags, made.words);
    }
    return add(name, std::move(made));
}

const EvalMemory::Block& EvalMemory::add(const std::string& name, Block made) {
    constexpr uint32_t kFirst = 0x10000;
    constexpr uint32_t kGap = 0x1000;
    made.address = kFirst;
    // Blocks lie in the order they were made, with more than kGap free bytes between them so that
    // an access slightly past the end hits no neighbour. A first block of 5 words ends at 0x10014,
    // and 0x12014 rounded down puts the next at 0x12000.
    if (const auto last = byAddress_.rbegin(); last != byAddress_.rend()) {
        const uint32_t end = last->first + static_cast<uint32_t>(last->second->words.size()) * 4;
        made.address = (end + 2 * kGap) / kGap * kGap;
    }
    // byAddress_ keeps a pointer into blocks_, so blocks_ has to be a container that does not move
    // its elements when others are added.
    Block& block = blocks_[name] = std::move(made);
    byAddress_[block.address] = &block;
    return block;
}

const EvalMemory::Block& EvalMemory::spilledRegisters() {
    constexpr uint32_t kSize = 0x10000;
    const auto known = blocks_.find(kSpillName);
    if (known != blocks_.end()) return known->second;
    // add() sets the address. The words start undefined, so reading a register that was never
    // spilled shows up as undefined.
    Block made = {0, std::vector<EvalWord>(kSize)};
    made.words[0].isDefined = true;  // counts the threads
    return add(kSpillName, std::move(made));
}

EvalWord& EvalMemory::wordAt(uint32_t address) {
    // The block that may hold the address is the last one that starts at or before it, one step
    // back from upper_bound(). With blocks at 0x10000 (5 words) and 0x12000, address 0x10010 is
    // word 4 of the first, while 0x10014 would be word 5 and throws.
    auto found = byAddress_.upper_bound(address);
    if (address % 4 == 0 && found != byAddress_.begin()) {
        Block& block = *(--found)->second;
        const uint32_t index = (address - block.address) / 4;
        if (index < block.words.size()) return block.words[index];
    }
    throw EvalError{"no word of memory at address " + std::to_string(address)};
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
    const NUR_Type* type = typeAt(shader_, typeId);
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        uint32_t stride = type->arrayStride;
        if (!stride && field && field->fieldInfo) stride = field->fieldInfo->arrayStride;
        if (!stride) return;
        const bool isUnsized = type->flags & NUR_TYPEFLAG_UNSIZED_ARRAY;
        const auto room = static_cast<uint32_t>(words.size()) * 4;
        // An unsized array takes as many whole elements as fit behind its offset: 272 bytes of
        // room, offset 16 and stride 16 make 16.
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
    uint32_t rows = 1;
    uint32_t columns = info.componentCount;
    uint32_t stride = 0;
    if (info.kind == NUR_TYPEKIND_MATRIX) {
        // A matrix is reached through a member, as block() starts from a struct, so field is set
        // here.
        const bool isRowMajor = (field->layoutFlags | layoutFlags) & NUR_LAYOUT_ROW_MAJOR;
        // Here rows counts the runs that lie stride bytes apart, and columns the words in a run.
        // With regCount 4 and componentCount 3 that is 4 runs of 3 words, or 3 runs of 4 if
        // row-major.
        rows = isRowMajor ? info.componentCount : info.regCount;
        columns = isRowMajor ? info.regCount : info.componentCount;
        stride = field->fieldInfo->matrixStride;
    }
    for (uint32_t row = 0; row < rows; ++row) {
        for (uint32_t column = 0; column < columns; ++column) {
            const uint32_t index = (offset + row * stride) / 4 + column;
            if (index >= words.size()) return;
            // Hashes the same name and word index as block() did, so an int member keeps its value
            // and a float gets that number divided by 8.
            words[index] = {evalSeededValue(name, index, input_.seed, info.componentTypeId), true};
        }
    }
}

// ---------------------------------------------------------------- instructions

// Calls access(word, register, channel) for every word of the value that lies at an address.
// `arrayStride` is that of the field, for array types that do not say theirs.
template <class Access>
void EvalRun::visitWords(uint32_t typeId, uint32_t address, uint32_t reg, MemoryLayout layout,
                         const Access& access) {
    const NUR_Type* type = typeAt(shader_, typeId);
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        const uint32_t stride = type->arrayStride ? type->arrayStride : layout.arrayStride;
        if (!stride) throw EvalError{"an array whose stride is not known"};
        const NUR_Type* element = typeAt(shader_, type->baseTypeId);
        const uint32_t size = regCountOf(type->baseTypeId);
        // An inner array without a stride of its own gets the outer stride divided by its length:
        // [3][4] with stride 64 makes 16. The layout is a copy, so the caller's stays as it is.
        if (element->kind == NUR_TYPEKIND_ARRAY)
            layout.arrayStride = stride / arrayLengthOf(element);
        for (uint32_t i = 0; i < arrayLengthOf(type); ++i) {
            visitWords(type->baseTypeId, address + i * stride, reg + i * size, layout, access);
        }
    } else if (type->kind == NUR_TYPEKIND_STRUCT) {
        for (uint32_t id : fieldsOf(type)) {
            const NUR_Symbol* field = symbolAt(shader_, id);
            const NUR_FieldInfo& info = *field->fieldInfo;
            const bool isRowMajor = field->layoutFlags & NUR_LAYOUT_ROW_MAJOR;
            // Strides come afresh from each field, not from the struct around it. Negative ones
            // become 0, which counts as not known.
            const MemoryLayout inside = {static_cast<uint32_t>(std::max(info.matrixStride, 0)),
                                         isRowMajor,
                                         static_cast<uint32_t>(std::max(info.arrayStride, 0))};
            visitWords(field->typeId, address + info.offset, reg + info.regOffset, inside, access);
        }
    } else if (!evalTypeOf(typeId) || evalIsNarrow(typeId)) {
        throw EvalError{"a type that is not known"};
    } else if (type->kind == NUR_TYPEKIND_MATRIX) {
        if (!layout.matrixStride) throw EvalError{"a matrix whose stride is not known"};
        const NUR_BuiltinTypeInfo& info = builtinType(typeId);
        // A register holds one column in both layouts; only the steps in memory change. With
        // matrixStride 16, column 1, row 2 lies at byte 24, or at 36 if row-major.
        const uint32_t columnStep = layout.isRowMajor ? 4 : layout.matrixStride;
        const uint32_t rowStep = layout.isRowMajor ? layout.matrixStride : 4;
        for (uint32_t column = 0; column < info.regCount; ++column) {
            for (uint32_t row = 0; row < info.componentCount; ++row) {
                const uint32_t at = address + column * columnStep + row * rowStep;
                access(state_.memory.wordAt(at), reg + column, row);
            }
        }
    } else {
        for (uint32_t channel = 0; channel < builtinType(typeId).channels; ++channel) {
            access(state_.memory.wordAt(address + 4 * channel), reg, channel);
        }
    }
}

// The same for what an instruction loads or stores. Of a vector the lowest written channel lies at
// the address, and the others follow it.
template <class Access>
void EvalRun::visitMemory(const Access& access) {
    const uint32_t start = address(0) + address(1);
    const NUR_Operand* dest = inst_->dest;
    if (isAggregate(dest->typeId)) {
        const NUR_Operand* base = inst_->src[0];
        const MemoryLayout layout = {static_cast<uint32_t>(base->matrixStride),
                                     (base->matrixLayout & NUR_LAYOUT_ROW_MAJOR) != 0, 0};
        return visitWords(dest->typeId, start, 0, layout, access);
    }
    if (!evalTypeOf(dest->typeId) || evalIsNarrow(dest->typeId)) {
        throw EvalError{"a type that is not known"};
    }
    // With channels 1 and 3 written, channel 1 lies at the start and channel 3 eight bytes on; the
    // gap between them stays in memory.
    const auto lowest = static_cast<uint32_t>(std::countr_zero(uint32_t{dest->swizzle}));
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!isWritten(channel)) continue;
        access(state_.memory.wordAt(start + 4 * (channel - lowest)), 0, channel);
    }
}

uint32_t EvalRun::address(uint32_t index) {
    // A missing part counts as 0, so visitMemory() can add base and offset without asking which
    // exist. An undefined part is an error, since no word could be named.
    if (index >= inst_->srcCount || inst_->src[index]->kind == NUR_OPND_UNDEF) return 0;
    const EvalWord word = source(index)[0];
    if (!word.isDefined) throw EvalError{"an address that nobody wrote"};
    return word.bits;
}

void EvalRun::load() {
    std::vector<EvalRegister> value;
    visitMemory([&](const EvalWord& word, uint32_t reg, uint32_t channel) {
        value.resize(std::max<size_t>(value.size(), reg + 1));
        value[reg][channel] = word;
    });
    for (uint32_t i = 0; i < value.size(); ++i) write(inst_->dest, value[i], i);
}

void EvalRun::store() {
    // The destination operand of a store gives the type and the written channels; the data is
    // source 2.
    const NUR_Operand* data = inst_->src[2];
    const bool isWhole = isAggregate(inst_->dest->typeId);
    const bool isFloat = evalTypeOf(data->typeId) == EvalType::Float;
    const EvalRegister value = isWhole ? EvalRegister{} : source(2);
    visitMemory([&](EvalWord& word, uint32_t reg, uint32_t channel) {
        word = isWhole ? registerAt(placeOf(data), reg)[channel] : value[channel];
        word.isFloat = isFloat;
    });
}

// Gives the old value. The address may come alone, without an offset.
void EvalRun::atomic() {
    const bool hasOffset = inst_->srcCount > 2 && inst_->src[2]->kind != NUR_OPND_UNDEF;
    EvalWord& word = state_.memory.wordAt(address(0) + (hasOffset ? address(1) : 0));
    const EvalRegister value = source(hasOffset ? 2 : 1);
    const EvalType type = typeOf(inst_->dest);
    if (type == EvalType::Float) throw EvalError{"an atomic operation on floats"};
    // Must be copied before the switch, since word refers to memory itself and the instruction
    // returns what was there.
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
            // The old value plays no part, so an exchange can make an undefined word defined.
            word = value[0];
            break;
        case NUR_OP_ATOMCMPXCHG:
        case NUR_OP_ATOMCMPXCHG_L:
            // Channel 0 is what to compare with and channel 1 the new value: old 5 with 5 and 9
            // stores 9, while old 4 stays. If either compared value is undefined, so is the word
            // afterwards.
            word = a == b ? value[1] : old;
            if (!old.isDefined || !value[0].isDefined) word = {};
            break;
        case NUR_OP_ATOMMIN:
        case NUR_OP_ATOMMIN_L:
            // The destination's type decides the sign: of 0xffffffff and 1, the smaller is the
            // first as int and the second as uint.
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
    EvalRegister result;
    // Fills all channels so that whichever one the destination writes gets the old value.
    result.fill(old);
    write(inst_->dest, result);
}
