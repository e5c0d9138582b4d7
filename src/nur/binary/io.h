// One vocabulary for writing and reading the binary form, so that each record is described once:
//
//     template <class Io>
//     void describe(Io& io, RecordOf<Io, NUR_Label>& label) {
//         io.words(label.id, label.symbolId);
//     }
//
// The first failure stays: after it nothing is written, and every word, half and byte that is read
// is 0. bytes() then leaves its destination as it was.
#pragma once

#include <bit>

#include "nur/binary/binary.h"
#include "nur/views.h"
#include "support/memory.h"
#include "tzc/nur/function.h"
#include "tzc/nur/shader.h"

namespace tzc {

// What data says that does not fit together.
constexpr TZC_ERR kDamaged = TZC_ERR_TOO_SHORT;

constexpr uint32_t tagOf(const char (&letters)[5]) {
    uint32_t tag = 0;
    for (uint32_t i = 0; i < 4; ++i) tag |= uint32_t{static_cast<uint8_t>(letters[i])} << (8 * i);
    return tag;
}
constexpr uint32_t kDebugTag = tagOf("DBUG");

template <class Io, class Record>
using RecordOf = std::conditional_t<Io::kLoads, Record, const Record>;

// What both directions have in common.
class BinaryIo {
  public:
    explicit BinaryIo(TZC_NUR_SHADER_IO* io) : io_(io) {}

    TZC_ERR error() const { return error_; }
    void fail(TZC_ERR error) {
        if (!error_) error_ = error;
    }
    void require(bool holds) {
        if (!holds) fail(kDamaged);
    }
    TZC_NUR_SHADER_IO* context() const { return io_; }
    NUR_Shader* shader() const { return io_->shader; }

  protected:
    TZC_NUR_SHADER_IO* io_;
    TZC_ERR error_ = TZC_OK;
};

class Saver : public BinaryIo {
  public:
    static constexpr bool kLoads = false;
    using BinaryIo::BinaryIo;

    template <class... Word>
    void words(const Word&... values) {
        (word(std::bit_cast<uint32_t>(values)), ...);
    }
    void half(uint16_t value) {
        if (!error_) error_ = tzcIO_WriteUshort(io_->buffer, value);
    }
    void byte(uint8_t value) {
        if (!error_) error_ = tzcIO_WriteChar(io_->buffer, value);
    }
    void bytes(const void* source, uint32_t size) {
        if (!error_) error_ = tzcIO_WriteBlock(io_->buffer, source, size);
    }
    void tag(uint32_t letters) { word(letters); }
    void none() { word(NUR_NONE); }
    // Where only the size is asked for, room that is reserved counts, used or not.
    void reserve(uint64_t size) {
        if (!error_) error_ = tzcNUR_SaveReserve(io_, size);
    }

    // A word of bit-fields. `copy(to, from)` copies them by name, in either direction.
    template <class Stored, class Record, class Copy>
    void packed(const Record& record, Copy copy) {
        Stored stored = {};
        copy(stored, record);
        words(stored);
    }

    // The elements alone; their number is known.
    template <class Element>
    void array(const Element* elements, uint32_t count) {
        bytes(elements, count * static_cast<uint32_t>(sizeof(Element)));
    }
    template <class Element>
    void counted(uint32_t count, const Element* elements) {
        if (!elements) count = 0;
        words(count);
        array(elements, count);
    }
    // Hidden from whoever searches the file for readable text.
    void scrambled(uint32_t size, const uint8_t* text);

    void idList(const NUR_IdList& list) {
        words(list.count);
        array(list.ids, list.count);
    }
    void newIdList(const NUR_IdList* list) { list ? idList(*list) : none(); }
    void instGroup(const NUR_InstGroup& group);

    // The function whose operands, labels and local symbols follow.
    void enter(const NUR_Function* function) { io_->function = function; }
    void operand(const NUR_Operand* operand) { word(operand ? operand->id : NUR_NONE); }
    void label(const NUR_Label* label) { word(label ? label->id : NUR_NONE); }
    void function(const NUR_Function* function) { word(function ? function->symbolId : NUR_NONE); }

  private:
    void word(uint32_t value) {
        if (!error_) error_ = tzcIO_WriteUint(io_->buffer, value);
    }
};

class Loader : public BinaryIo {
  public:
    static constexpr bool kLoads = true;
    using BinaryIo::BinaryIo;

    TZC_MM* mm() const { return &shader()->pool.mm; }
    // Whether so many bytes follow.
    bool has(uint64_t size) {
        if (!error_) error_ = tzcNUR_LoadCheckRemaining(io_, size);
        return !error_;
    }

    template <class... Word>
    void words(Word&... values) {
        ((values = std::bit_cast<Word>(word())), ...);
    }
    uint32_t word() {
        uint32_t value = 0;
        if (!error_) error_ = tzcIO_ReadUint(io_->buffer, &value);
        return value;
    }
    void half(uint16_t& value) {
        value = 0;
        if (!error_) error_ = tzcIO_ReadUshort(io_->buffer, &value);
    }
    void byte(uint8_t& value) {
        value = 0;
        if (!error_) error_ = tzcIO_ReadChar(io_->buffer, &value);
    }
    void bytes(void* destination, uint32_t size) {
        if (!error_) error_ = tzcIO_ReadBlock(io_->buffer, destination, size);
    }
    void tag(uint32_t) { word(); }  // for whoever looks at a file, and not checked
    void reserve(uint64_t) {}

    template <class Stored, class Record, class Copy>
    void packed(Record& record, Copy copy) {
        Stored stored;
        words(stored);
        copy(record, stored);
    }

    template <class Element>
    void array(Element*& elements, uint32_t count) {
        elements = nullptr;
        const uint64_t size = uint64_t{count} * sizeof(Element);
        if (!count || !has(size)) return;
        elements = allocate<Element>(count);
        bytes(elements, static_cast<uint32_t>(size));
    }
    template <class Element>
    void counted(uint32_t& count, Element*& elements) {
        const uint32_t stored = word();
        array(elements, stored);
        count = elements ? stored : 0;
    }
    void scrambled(uint32_t& size, uint8_t*& text);

    void idList(NUR_IdList& list) {
        NUR_IdList* slot = &list;
        list.count = 0;
        readIds(slot, word());
    }
    // A new list, or null.
    void newIdList(NUR_IdList*& slot) {
        slot = nullptr;
        readIds(slot, word());
    }

    void instGroup(NUR_InstGroup& group);

    void enter(NUR_Function* function) { shader()->currentFunction = function; }
    // The records that ids of this function name. An id that names nothing is damage, but without a
    // function all are null.
    void operand(NUR_Operand*& operand) { find(operand, &NUR_Function::operandTable); }
    void label(NUR_Label*& label) { find(label, &NUR_Function::labelTable); }
    // A function that was removed, or is only declared, keeps its symbol; whoever calls it needs a
    // record all the same. Null when the id is no function's.
    void function(NUR_Function*& function) {
        NUR_Symbol* symbol = symbolAt(shader(), word());
        function = nullptr;
        if (error_ || !symbol || symbol->kind != NUR_SYM_FUNCTION) return;
        if (!symbol->function) {
            error_ =
                NUR_Function_Initialize(shader(), symbol, &symbol->function, /*withTables=*/false);
        }
        function = symbol->function;
    }

    template <class Record>
    Record* allocate(uint64_t count = 1) {
        if (error_) return nullptr;
        auto* records = allocArray<Record>(mm(), count);
        if (!records) fail(TZC_ERR_OUT_OF_MEMORY);
        return records;
    }
    // Keeps a record for the end of the load.
    void postpone(TZC_UNI_LIST& list, void* record) {
        if (auto* node = allocate<TZC_UNI_LIST_DATA_NODE>()) {
            node->userData = record;
            tzcUNILST_Append(&list, &node->links);
        }
    }
    void postponeOwner(NUR_Symbol& symbol, uint32_t functionId) {
        if (!error_)
            error_ = tzcNUR_PostponeOwner(mm(), &context()->pendingSymbols, &symbol, functionId);
    }

  private:
    void readIds(NUR_IdList*& slot, uint32_t count) {
        if (count == NUR_NONE || !has(uint64_t{count} * sizeof(uint32_t))) return;
        error_ = NUR_IdList_Init(mm(), count, &slot);
        if (error_) return;
        bytes(slot->ids, count * static_cast<uint32_t>(sizeof(uint32_t)));
        slot->count = count;
    }
    template <class Record>
    void find(Record*& record, TZC_BLOCK_TABLE NUR_Function::*table) {
        const uint32_t id = word();
        const NUR_Function* function = shader()->currentFunction;
        record = nullptr;
        if (id == NUR_NONE || !function) return;
        record = static_cast<Record*>(findEntry(function->*table, id));
        require(record);
    }
};

// ---- the parts of a shader

struct StoredTable {
    uint32_t firstId;
    uint32_t currentBlock;
    uint32_t usedBytes;
    uint32_t flags;
    uint32_t entrySize;
    uint32_t blockSize;
};
// Makes room for the entries that follow; false when they cannot be this table's.
bool openTable(Loader& io, TZC_BLOCK_TABLE& table, const StoredTable& stored, uint32_t firstId);

// The section of a table begins with this; the entries from firstId on follow, none after a
// failure.
template <class Io>
bool describeTableHead(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table, uint32_t firstId) {
    StoredTable stored = {firstId,     table.currentBlock, table.usedBytes,
                          table.flags, table.entrySize,    table.blockSize};
    // Less than the six words; but the size that a caller is told depends on it.
    io.reserve(20);
    io.words(stored.firstId, stored.currentBlock, stored.usedBytes, stored.flags, stored.entrySize,
             stored.blockSize);
    if constexpr (Io::kLoads) {
        return openTable(io, table, stored, firstId);
    } else {
        io.reserve(tzcBT_GetUsedSize(&table));
        return !io.error();
    }
}

template <class Io, class Describe>
void describeTable(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table, uint32_t firstId,
                   Describe describeEntry) {
    if (!describeTableHead(io, table, firstId)) return;
    for (uint32_t id = firstId; id < endId(table) && !io.error(); ++id) {
        describeEntry(entryAt(table, id));
    }
}

// The ids that the table's hash index knows. Those below `firstId` are left out when saving, and
// are known already when loading.
void describeHashIndex(Saver& io, const TZC_BLOCK_TABLE& table, uint32_t firstId = 0);
void describeHashIndex(Loader& io, TZC_BLOCK_TABLE& table, uint32_t firstId = 0);

template <class Io>
void describeStrings(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table);
template <class Io>
void describeTypes(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table);
template <class Io>
void describeConstants(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table);
template <class Io>
void describeSymbols(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table);
template <class Io>
void describeOperands(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table);
template <class Io>
void describeFunction(Io& io, RecordOf<Io, NUR_Function>& function);

// One step by itself, for the functions with names of their own.
template <class Io, class Step>
TZC_ERR perform(TZC_NUR_SHADER_IO* context, Step step) {
    Io io(context);
    step(io);
    return io.error();
}

}  // namespace tzc
