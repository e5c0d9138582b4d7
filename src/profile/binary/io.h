// The two ends of a profile's stream. Each record is described once, in stage.h or program.h, as
// calls that a ProfileWriter and a ProfileReader both understand. This description has two:
//
//                                      the writer               the reader
//     io.words(array.index);           writes the word          reads it
//     io.table(array.parts,            writes the count, and    reads the count, makes so many
//              array.count, kByType);  each entry as kByType    entries, and fills each as
//                                      says                     kByType says
//
// Either keeps its first failure and does nothing after it. The reader trusts nothing: a count must
// fit the bytes that are left before memory is spent on it, and a table has its count only once it
// has its memory.
//
// table() stores a count and then its entries(). These are records() whose number was stored; of
// all other records() both ends know the number.
#pragma once

#include <utility>

#include "profile/owned.h"
#include "support/io_buffer.h"

namespace tzc {

// What both ends do in the same way.
template <class Io>
class ProfileStream {
  public:
    bool isGood() const { return isGood_; }
    uint32_t position() const { return buffer_->position; }

    template <class... Words>
    void words(Words&... values) {
        (self().word(values), ...);
    }
    // Plain words as they lie in memory.
    template <class Block>
    void block(Block& block) {
        self().bytes(&block, sizeof block);
    }

    // A flag, and the record when it is there.
    template <class Record, class Describe>
    void optional(Record*& record, Describe describe) {
        uint32_t isThere = record != nullptr;
        words(isThere);
        if (isThere) self().records(record, 1, describe);
    }

    // A mask of the records that are there, then these.
    template <class Record, class Describe>
    void masked(std::span<Record*> records, Describe describe) {
        uint32_t mask = 0;
        for (size_t i = 0; i < records.size(); ++i) mask |= (records[i] != nullptr) << i;
        words(mask);
        for (size_t i = 0; i < records.size(); ++i) {
            if (mask >> i & 1) self().records(records[i], 1, describe);
        }
    }

    // The count, then the entries.
    template <class Entry, class Describe>
    void table(Entry*& entries, uint32_t& count, Describe describe) {
        uint32_t stored = count;
        words(stored);
        self().entries(entries, count, stored, describe);
    }
    void wordTable(uint32_t*& values, uint32_t& count) {
        table(values, count, [](Io& io, uint32_t& value) { io.words(value); });
    }

    // Records that may lead back to their own kind.
    template <class Describe>
    void nested(Describe describe) {
        constexpr uint32_t kMaxDepth = 4;
        if (++depth_ > kMaxDepth) isGood_ = false;
        if (isGood_) describe();
        --depth_;
    }

  protected:
    explicit ProfileStream(TZC_IO_BUFFER* buffer) : buffer_(buffer) {}
    Io& self() { return static_cast<Io&>(*this); }

    TZC_IO_BUFFER* buffer_;
    bool isGood_ = true;
    uint32_t depth_ = 0;
};

// The writer changes nothing of what it is given.
class ProfileWriter : public ProfileStream<ProfileWriter> {
  public:
    static constexpr bool kReads = false;
    explicit ProfileWriter(TZC_IO_BUFFER* buffer) : ProfileStream(buffer) {}

    void word(uint32_t value) { isGood_ = isGood_ && !tzcIO_WriteUint(buffer_, value); }
    void word(int32_t value) { word(static_cast<uint32_t>(value)); }
    void word(uint64_t value) { isGood_ = isGood_ && !tzcIO_WriteUlong(buffer_, value); }
    void bytes(const void* from, uint32_t size) {
        isGood_ = isGood_ && !tzcIO_WriteBlock(buffer_, from, size);
    }
    void tag(const char (&letters)[5]) { bytes(letters, 4); }
    void check(bool) {}
    void** ownBlocksFrom(void**) { return nullptr; }

    // Without flag or count: what is not there is written as zeros.
    template <class Record, class Describe>
    void records(Record* first, uint64_t count, Describe describe) {
        for (uint64_t i = 0; i < count && isGood_; ++i) {
            if (first) {
                describe(*this, first[i]);
                continue;
            }
            Record absent;
            std::memset(static_cast<void*>(&absent), 0, sizeof absent);
            describe(*this, absent);
        }
    }
    template <class Entry, class Describe>
    void entries(Entry* entries, uint32_t, uint32_t stored, Describe describe) {
        records(entries, stored, describe);
    }

    void name(const char* text, uint32_t length) {
        word(text ? length : 0);
        bytes(text ? text : "", text ? length + 1 : 1);
    }
};

class ProfileReader : public ProfileStream<ProfileReader> {
  public:
    static constexpr bool kReads = true;
    explicit ProfileReader(TZC_IO_BUFFER* buffer) : ProfileStream(buffer) {}

    void word(uint32_t& value) { isGood_ = isGood_ && !tzcIO_ReadUint(buffer_, &value); }
    void word(int32_t& value) { isGood_ = isGood_ && !tzcIO_ReadInt(buffer_, &value); }
    void word(uint64_t& value) { isGood_ = isGood_ && !tzcIO_ReadUlong(buffer_, &value); }
    void bytes(void* to, uint32_t size) {
        isGood_ = isGood_ && !tzcIO_ReadBlock(buffer_, to, size);
    }
    void tag(const char (&letters)[5]) {
        char found[4] = {};
        bytes(found, sizeof found);
        check(std::memcmp(found, letters, sizeof found) == 0);
    }
    void check(bool holds) { isGood_ &= holds; }
    // From now on memory goes on this chain. Returns the one before.
    void** ownBlocksFrom(void** chain) { return std::exchange(chain_, chain); }

    // Zeroed.
    template <class Record>
    bool allocate(Record*& first, size_t count) {
        if (!isGood_) return false;
        first = static_cast<Record*>(addLoadedBlock(*chain_, count * sizeof(Record)));
        lacksMemory_ = !first;
        check(first != nullptr);
        return isGood_;
    }
    bool lacksMemory() const { return lacksMemory_; }

    template <class Record, class Describe>
    void records(Record*& first, uint64_t count, Describe describe) {
        // No record is stored in less than an eighth of its size.
        constexpr size_t kLeastBytes = (sizeof(Record) + 7) / 8;
        check(count <= (buffer_->capacity - buffer_->position) / kLeastBytes);
        if (!count || !allocate(first, count)) return;
        for (uint64_t i = 0; i < count && isGood_; ++i) describe(*this, first[i]);
    }
    template <class Entry, class Describe>
    void entries(Entry*& entries, uint32_t& count, uint32_t stored, Describe describe) {
        records(entries, stored, describe);
        count = entries ? stored : 0;
    }

    void name(char*& text, uint32_t& length) {
        uint32_t stored = 0;
        word(stored);
        records(text, uint64_t{stored} + 1,
                [](ProfileReader& io, char& letter) { io.block(letter); });
        if (text) text[length = stored] = 0;
    }

  private:
    void** chain_ = nullptr;
    bool lacksMemory_ = false;
};

}  // namespace tzc
