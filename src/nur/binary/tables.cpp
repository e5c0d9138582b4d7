// The binary form of a shader's tables: strings, types, constants, and what finds them.
#include <cstring>

#include "nur/binary/io.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "support/hash_table.h"

using namespace tzc;

namespace {

constexpr uint8_t kScramble = 0x5a;

// XOR with a fixed byte undoes itself, so saving and loading share this routine: 0x41 becomes
// 0x1b, and 0x1b becomes 0x41 again.
void scramble(uint8_t* text, uint32_t size) {
    for (uint32_t i = 0; i < size; ++i) text[i] ^= kScramble;
}

// ---- types

bool hasIdList(const NUR_Type& type) {
    return type.kind == NUR_TYPEKIND_STRUCT || type.kind == NUR_TYPEKIND_FUNCTION ||
           type.kind == NUR_TYPEKIND_ENUM;
}

// A list of ids follows its type: the record has only its address, which means nothing in a file.
template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Type>& type) {
    // The work is done on a copy because the saver's record is const. Clearing the address there
    // keeps the file independent of where the list lay in memory.
    NUR_Type raw = type;
    if (hasIdList(raw)) raw.payload = 0;
    io.bytes(&raw, sizeof raw);
    if constexpr (Io::kLoads) {
        type = raw;
        // Whatever word the file has in this place is dropped before newIdList() sees the record,
        // so it is never taken for an address.
        if (hasIdList(raw)) type.payload = 0;
    }
    // When loading, `raw` holds the kind just read, so the kind in the file decides whether a list
    // follows it.
    if (hasIdList(raw)) io.newIdList(type.fields);
}

// ---- constants

// How many words of a constant's value are stored, and how many bytes of each.
struct StoredValue {
    uint32_t count;
    uint32_t width;
    // Matters only when loading a width below 4: the upper bits of the word are then copies of the
    // sign bit instead of zeros.
    bool isSigned;
};

// Saver and Loader both derive the layout from the type id alone, and the file does not record it.
// A different answer for a type therefore changes the format. A type of 3 short channels in one
// register gives {3, 2, true}: 6 bytes.
StoredValue storedValue(uint32_t typeId) {
    constexpr StoredValue kWhole = {std::size(NUR_Const().value.u32), 4, false};
    if (!isBuiltinType(typeId)) return kWhole;
    const NUR_BuiltinTypeInfo& type = builtinType(typeId);
    const uint32_t count = type.channels * type.regCount;
    // The test of the count also keeps the loop in describe() inside the array of words.
    if (type.flags & NUR_BUILTIN_PACKED || count > kWhole.count) return kWhole;
    switch (type.componentTypeId) {
        case NUR_TYPE_FLOAT:
        case NUR_TYPE_INT:
        case NUR_TYPE_UINT:
        case NUR_TYPE_BOOL:
            // At full width nothing is extended, so the sign makes no difference, even for
            // NUR_TYPE_INT.
            return {count, 4, false};
        case NUR_TYPE_SHORT:
            return {count, 2, true};
        case NUR_TYPE_USHORT:
            return {count, 2, false};
        case NUR_TYPE_CHAR:
            return {count, 1, true};
        case NUR_TYPE_UCHAR:
            return {count, 1, false};
        default:
            return kWhole;
    }
}

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Const>& constant) {
    // The ids go first: when loading, storedValue() needs the type id that this line has just
    // read.
    io.words(constant.id, constant.typeId);
    const StoredValue stored = storedValue(constant.typeId);
    // Loading leaves the words from stored.count on as they are, so they must have been cleared
    // before.
    for (uint32_t i = 0; i < stored.count; ++i) {
        auto& word = constant.value.u32[i];
        if (stored.width == 4) {
            io.words(word);
        } else if (stored.width == 2) {
            // When saving, this cut is what gets written; when loading, io.half() replaces it, so
            // the extension has to come after that call. A stored 0xfffe is loaded as 0xfffffffe
            // for a short and as 0x0000fffe for a ushort.
            auto half = static_cast<uint16_t>(word);
            io.half(half);
            const auto extended = static_cast<uint32_t>(static_cast<int16_t>(half));
            if constexpr (Io::kLoads) word = stored.isSigned ? extended : half;
        } else {
            // The same with 8 bits: a stored 0xff becomes 0xffffffff for a char and 0x000000ff for
            // a uchar.
            auto byte = static_cast<uint8_t>(word);
            io.byte(byte);
            const auto extended = static_cast<uint32_t>(static_cast<int8_t>(byte));
            if constexpr (Io::kLoads) word = stored.isSigned ? extended : byte;
        }
    }
}

// ---- strings

// A new shader has the built-in names, which are not stored, and behind them the names of types.
// The file has these again, since it holds all from here on, and they must be the same.
constexpr uint32_t kFirstStringId = NUR_NAME_UPPER_BOUND;

// Whole blocks: strings of any length follow one another.
template <class Io>
void describeRawTable(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table, uint32_t firstId) {
    if (!describeTableHead(io, table, firstId)) return;
    // Only the first block can begin in its middle. With 1000 entries of one byte per block and
    // firstId 2300, the copy starts in block 2 at byte 300, and later blocks start at 0.
    uint32_t from = firstId % table.entriesPerBlock * table.entrySize;
    for (uint32_t block = firstId / table.entriesPerBlock; block <= table.currentBlock; ++block) {
        // Blocks before the current one go out at their full size. The bounds come from the table
        // itself, so when loading it must have its final size and its blocks by now.
        const uint32_t to = block == table.currentBlock ? table.usedBytes : table.blockSize;
        io.bytes(table.blocks[block] + from, to - from);
        from = 0;
    }
}

// Any id below the end of the table then names a text that ends inside its block.
bool allStringsEnd(const TZC_BLOCK_TABLE& table) {
    // A zero in the last byte of a full block stops a text that starts anywhere in that block.
    for (uint32_t block = 0; block < table.currentBlock; ++block) {
        if (table.blocks[block][table.blockSize - 1]) return false;
    }
    // With no bytes used there is nothing to check, and the index usedBytes - 1 would wrap around.
    return !table.usedBytes || !table.blocks[table.currentBlock][table.usedBytes - 1];
}

// The names of types come first among the stored strings, and their ids are constants.
bool hasTypeNames(const TZC_BLOCK_TABLE& table) {
    // A row without a name ends the built-in table. The comparison uses strcmp(), so
    // allStringsEnd() must have succeeded first.
    for (const NUR_BuiltinTypeInfo* row = NUR_BuiltInTypeTable; row->name; ++row) {
        const auto isAt = [&table](uint32_t id, const char* name) {
            return std::strcmp(static_cast<const char*>(entryAt(table, id)), name) == 0;
        };
        if (!isAt(row->nameId, row->name)) return false;
        if (row->altName && !isAt(row->altNameId, row->altName)) return false;
    }
    return true;
}

}  // namespace

void Saver::scrambled(uint32_t size, const uint8_t* text) {
    counted(size, text);
    uint8_t* data = io_->buffer->data;
    // The caller's text is const, so the copy in the buffer is changed instead. The position is
    // already behind the text, and going back by `size` finds its start.
    if (!error_ && text && data) scramble(data + io_->buffer->position - size, size);
}

void Loader::scrambled(uint32_t& size, uint8_t*& text) {
    counted(size, text);
    scramble(text, size);
}

static void clearTo(TZC_BLOCK_TABLE& table, uint32_t end) {
    // Clearing starts at usedBytes, so entries that the table already has stay as they are.
    std::memset(table.blocks[table.currentBlock] + table.usedBytes, 0, end - table.usedBytes);
}

bool tzc::openTable(Loader& io, TZC_BLOCK_TABLE& table, const StoredTable& stored,
                    uint32_t firstId) {
    constexpr uint32_t kLeastStoredSize = 8;  // of the entries of any table but the strings'
    // The head from the file must agree with this table's own layout, since the entries are placed
    // by that layout. The last block must also hold a whole number of entries.
    io.require(stored.firstId == firstId && stored.entrySize == table.entrySize &&
               stored.blockSize == table.blockSize &&
               stored.usedBytes <= table.entriesPerBlock * table.entrySize &&
               stored.usedBytes % table.entrySize == 0);
    if (io.error()) return false;
    // Computed in 64 bits, as a large block number from a file could wrap in 32. With 100 entries
    // of 12 bytes per block, block 2 and 60 used bytes give 200 + 5 = 205.
    const uint64_t end =
        uint64_t{stored.currentBlock} * table.entriesPerBlock + stored.usedBytes / table.entrySize;
    // Loading may extend a table but not shorten it, and each id stays below kNoEntry.
    io.require(end >= endId(table) && end >= firstId && end <= kNoEntry);
    if (io.error()) return false;
    // Comes before the reservation, so that a short file cannot ask for a huge table: 1000 new
    // entries need at least 8000 more bytes of input, or 1000 if an entry is a single byte.
    if (!io.has((end - firstId) * (table.entrySize == 1 ? 1 : kLeastStoredSize))) return false;
    if (end == 0) return true;
    // currentBlock is an index, so the number of blocks is one more.
    io.fail(tzcBT_ReserveBlocks(&table, stored.currentBlock + 1, /*allocate=*/true));
    if (io.error()) return false;
    // The first round clears only what is behind the existing entries. The step then sets
    // usedBytes to 0, so each further block is cleared from its start.
    for (; table.currentBlock < stored.currentBlock; ++table.currentBlock, table.usedBytes = 0)
        clearTo(table, table.blockSize);
    clearTo(table, stored.usedBytes);
    table.usedBytes = stored.usedBytes;
    return true;
}

void tzc::describeHashIndex(Saver& io, const TZC_BLOCK_TABLE& table, uint32_t firstId) {
    for (auto [entry, id] : HashTableView<const void*, uint32_t>(table.hashIndex)) {
        // Only ids are stored, in the order of the walk. Those below firstId are left out because
        // the loading side has them in its index already.
        if (id >= firstId) io.words(id);
    }
    io.none();
}

// From the last to the first, each to the head of its bucket, so that all buckets have the order
// that they had. Nothing is searched: a file can have all its entries in one bucket.
void tzc::describeHashIndex(Loader& io, TZC_BLOCK_TABLE& table, uint32_t firstId) {
    TZC_IO_BUFFER* buffer = io.context()->buffer;
    const uint32_t start = buffer->position;
    // This first pass only looks for the end of the list. With ids at 100, 104 and 108 and the end
    // mark at 112, `end` is 116, and the loop below reads 108, 104, 100. An empty list leaves it
    // nothing to do.
    while (io.word() != NUR_NONE && !io.error()) {
    }
    if (io.error()) return;
    const uint32_t end = buffer->position;
    constexpr uint32_t kIdSize = sizeof(uint32_t);
    for (uint32_t at = end - kIdSize; at > start && !io.error();) {
        at -= kIdSize;
        buffer->position = at;
        const uint32_t id = io.word();
        // The index has these entries already, and a second node would make duplicates.
        // describeStrings() relies on this, as its saver writes the ids from 0 on.
        if (id < firstId) continue;
        const void* entry = findEntry(table, id);
        io.require(entry);
        auto* node = io.allocate<TZC_HASH_NODE>();
        if (!node) return;
        TZC_HASH_TABLE* index = table.hashIndex;
        tzcHTBL_InitializeKeyValueNode(node, entry, toWord(id));
        // The hash is taken from the entry, so the entry must be loaded before its index.
        const uint32_t bucket = index->hash(entry) % static_cast<uint32_t>(index->bucketCount);
        tzcUNILST_Prepend(&index->buckets[bucket], &node->link);
        // The node is linked by hand, so the count must be kept by hand too.
        ++index->entryCount;
    }
    // The backward walk left the position near the start of the list; what is read next lies
    // behind the end mark.
    buffer->position = end;
}

template <class Io>
void tzc::describeStrings(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table) {
    // Must be read before describeRawTable() makes the table grow, or the new strings would count
    // as known and be left out of the index.
    const uint32_t knownEnd = Io::kLoads ? endId(table) : 0;  // the index has those of a new shader
    describeRawTable(io, table, kFirstStringId);
    if constexpr (Io::kLoads) {
        if (io.error()) return;
        // The order matters: hasTypeNames() may compare texts only once they are known to end.
        io.require(allStringsEnd(table) && hasTypeNames(table));
    }
    describeHashIndex(io, table, knownEnd);
}

template <class Io>
void tzc::describeTypes(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table) {
    using Type = RecordOf<Io, NUR_Type>;
    // The built-in types are not stored, so both the entries and the index begin behind them.
    describeTable(io, table, NUR_TYPE_BUILTIN_COUNT,
                  [&io](void* entry) { describe(io, *static_cast<Type*>(entry)); });
    describeHashIndex(io, table, NUR_TYPE_BUILTIN_COUNT);
}

template <class Io>
void tzc::describeConstants(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table) {
    using Const = RecordOf<Io, NUR_Const>;
    describeTable(io, table, 0, [&io](void* entry) { describe(io, *static_cast<Const*>(entry)); });
    // Follows the table because the loader finds each entry by its id and hashes its contents.
    describeHashIndex(io, table);
}

// The template bodies are in this file, so other files can link only to the forms instantiated
// here.
template void tzc::describeStrings(Saver&, const TZC_BLOCK_TABLE&);
template void tzc::describeStrings(Loader&, TZC_BLOCK_TABLE&);
template void tzc::describeTypes(Saver&, const TZC_BLOCK_TABLE&);
template void tzc::describeTypes(Loader&, TZC_BLOCK_TABLE&);
template void tzc::describeConstants(Saver&, const TZC_BLOCK_TABLE&);
template void tzc::describeConstants(Loader&, TZC_BLOCK_TABLE&);

// ---- lists

TZC_ERR tzcNUR_SaveIdList(TZC_NUR_SHADER_IO* io, const NUR_IdList* list) {
    return perform<Saver>(io, [=](Saver& saver) { saver.newIdList(list); });
}
TZC_ERR tzcNUR_LoadIdList(TZC_NUR_SHADER_IO* io, NUR_IdList* list) {
    return perform<Loader>(io, [=](Loader& loader) { loader.idList(*list); });
}
TZC_ERR tzcNUR_LoadIdListEx(TZC_NUR_SHADER_IO* io, NUR_IdList** slot, uint32_t allocate) {
    // Without `allocate`, *slot must already point to a list, which is filled in place; otherwise
    // *slot receives a new one.
    if (!allocate) return tzcNUR_LoadIdList(io, *slot);
    return perform<Loader>(io, [=](Loader& loader) { loader.newIdList(*slot); });
}

TZC_ERR tzcNUR_SaveValueList(TZC_NUR_SHADER_IO* context, const NUR_ValueList* list,
                             NUR_ElementWriter* elementWriter) {
    return perform<Saver>(context, [=](Saver& io) {
        const uint64_t size = uint64_t{list->elementSize} * list->count;
        // The 8 bytes are the two words in front of the elements.
        io.reserve(8 + size);
        io.words(list->elementSize, list->count);
        const auto* elements = static_cast<const uint8_t*>(list->elements);
        if (!elementWriter) io.bytes(elements, static_cast<uint32_t>(size));
        for (uint32_t at = 0; elementWriter && at < size; at += list->elementSize) {
            // The writer gets the byte offset of the element, not its index: elements of 12 bytes
            // have 0, 12, 24.
            io.fail(elementWriter(context, elements + at, at));
        }
        io.tag(kDebugTag);
    });
}

TZC_ERR tzcNUR_LoadValueList(TZC_NUR_SHADER_IO* context, NUR_ValueList** slot,
                             NUR_ElementReader* entryReader) {
    return perform<Loader>(context, [=](Loader& io) {
        // A list already in the slot fixes the element size: if it has 12, a file with 16 fails.
        // Without one, or with size 0 there, the file may choose from 1 to kMaxElementSize.
        const uint32_t wantedSize = *slot ? (*slot)->elementSize : 0;
        const uint32_t elementSize = io.word();
        const uint32_t count = io.word();
        // A list that nobody ever filled has no size. Even an empty one has room for one element,
        // which a file could make as big as it likes.
        constexpr uint32_t kMaxElementSize = 4096;
        if (elementSize || count) {
            io.require(wantedSize ? elementSize == wantedSize
                                  : elementSize && elementSize <= kMaxElementSize);
        }
        // Elements with a reader have a form of their own, which takes a word or more.
        const uint32_t storedSize = entryReader ? sizeof(uint32_t) : elementSize;
        // Checked before the list is allocated: 100 elements of 12 bytes need 1200 bytes of input,
        // or 400 with a reader.
        if (!io.has(uint64_t{count} * storedSize)) return;
        io.fail(NUR_ValueList_Init(io.mm(), count, elementSize, slot));
        if (io.error()) return;
        auto* elements = static_cast<uint8_t*>((*slot)->elements);
        const uint64_t size = uint64_t{elementSize} * count;
        if (!entryReader) io.bytes(elements, static_cast<uint32_t>(size));
        // If elementSize is 0, the check above has required count to be 0 as well, so `size` is 0
        // and the loop, whose step would be 0, is not entered.
        for (uint32_t at = 0; entryReader && at < size && !io.error(); at += elementSize) {
            io.fail(entryReader(context, elements + at, at));
        }
        (*slot)->count = count;
        io.tag(kDebugTag);
    });
}

// ---- tables

TZC_ERR tzcNUR_SaveBlockTable(TZC_NUR_SHADER_IO* context, const TZC_BLOCK_TABLE* table,
                              NUR_EntryWriter* entryWriter, uint32_t firstId) {
    return perform<Saver>(context, [=](Saver& io) {
        if (!entryWriter) return describeRawTable(io, *table, firstId);
        describeTable(io, *table, firstId,
                      [&](const void* entry) { io.fail(entryWriter(context, entry)); });
    });
}
// The entries follow those that the table has, but for strings: see kFirstStringId.
TZC_ERR tzcNUR_LoadBlockTable(TZC_NUR_SHADER_IO* context, TZC_BLOCK_TABLE* table,
                              NUR_EntryReader* entryReader) {
    return perform<Loader>(context, [=](Loader& io) {
        if (!entryReader) return describeRawTable(io, *table, kFirstStringId);
        const uint32_t perBlock = table->entriesPerBlock;
        // `id` starts at the first new entry and gives the reader its block number. With 100
        // entries per block and 250 present, the first 50 new ones get 2 and the next gets 3. This
        // needs the entries to be visited in the order of their ids.
        describeTable(io, *table, endId(*table), [&, id = endId(*table)](void* entry) mutable {
            io.fail(entryReader(context, entry, id++ / perBlock));
        });
    });
}
TZC_ERR tzcNUR_SaveHashIndex(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeHashIndex(saver, *table); });
}
TZC_ERR tzcNUR_SaveStringTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeStrings(saver, *table); });
}
TZC_ERR tzcNUR_LoadStringTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table) {
    return perform<Loader>(io, [=](Loader& loader) { describeStrings(loader, *table); });
}
TZC_ERR tzcNUR_SaveTypeTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeTypes(saver, *table); });
}
TZC_ERR tzcNUR_LoadTypeTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table) {
    return perform<Loader>(io, [=](Loader& loader) { describeTypes(loader, *table); });
}
TZC_ERR tzcNUR_SaveConstTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeConstants(saver, *table); });
}
TZC_ERR tzcNUR_LoadConstTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table) {
    return perform<Loader>(io, [=](Loader& loader) { describeConstants(loader, *table); });
}
TZC_ERR tzcNUR_SaveType(TZC_NUR_SHADER_IO* io, const NUR_Type* type) {
    return perform<Saver>(io, [=](Saver& saver) { describe(saver, *type); });
}
TZC_ERR tzcNUR_LoadType(TZC_NUR_SHADER_IO* io, NUR_Type* type) {
    return perform<Loader>(io, [=](Loader& loader) { describe(loader, *type); });
}
TZC_ERR tzcNUR_SaveConst(TZC_NUR_SHADER_IO* io, const NUR_Const* constant) {
    return perform<Saver>(io, [=](Saver& saver) { describe(saver, *constant); });
}
TZC_ERR tzcNUR_LoadConst(TZC_NUR_SHADER_IO* io, NUR_Const* constant) {
    // describe() fills only the words that the type stores, three for a type of 3 float channels
    // in one register, so the rest would keep old contents.
    constant->value = {};
    return perform<Loader>(io, [=](Loader& loader) { describe(loader, *constant); });
}
