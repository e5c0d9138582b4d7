// One way to say what a shader file holds, for measuring, writing and reading it:
//
//     io.u16(record.type).s16(record.arrayLength).zeros(2).u32(record.flags);
//
// The first failure is kept. After it nothing is written, fields are read as zero, and `bytes`
// leaves its target as it was.
#pragma once

#include "legacy/shader/memory.h"
#include "support/io_buffer.h"

namespace tzc::sl {

class Stream {
  public:
    // Without data it only counts.
    static Stream toWrite(void* data, uint32_t size) { return {data, size, /*isReading=*/false}; }
    static Stream toRead(const void* data, uint32_t size) {
        return {const_cast<void*>(data), size, /*isReading=*/true};
    }

    bool isReading() const { return isReading_; }
    bool isWriting() const { return !isReading_; }
    ztSTATUS status() const { return status_; }
    bool isGood() const { return !failed(status_); }
    uint32_t position() const { return buffer_.position; }
    uint32_t left() const { return buffer_.capacity - buffer_.position; }
    // Null while counting.
    uint8_t* cursor() const { return buffer_.data ? buffer_.data + buffer_.position : nullptr; }
    // Over bytes that somebody else has written or read at the cursor.
    void advance(uint32_t size) { buffer_.position += size; }

    // Each says whether all is still good.
    bool check(ztSTATUS status) {
        if (isGood() && failed(status)) status_ = status;
        return isGood();
    }
    bool require(bool holds) { return check(holds ? ztSTATUS_OK : ztSTATUS_INVALID_DATA); }
    // Call it before memory is taken for records: so many of at least that size can follow.
    bool hasRoomFor(uint64_t count, uint32_t size) {
        return require(isWriting() || count * size <= left());
    }

    // The low bits of the field; reading extends them with zeros, or for s16 with the sign.
    template <class Field>
    Stream& u8(Field& field) {
        return as<uint8_t>(field);
    }
    template <class Field>
    Stream& u16(Field& field) {
        return as<uint16_t>(field);
    }
    template <class Field>
    Stream& s16(Field& field) {
        return as<int16_t>(field);
    }
    template <class Field>
    Stream& u32(Field& field) {
        return as<uint32_t>(field);
    }
    // These must fit.
    template <class Field>
    Stream& count16(Field& field) {
        require(isReading() || static_cast<uint64_t>(field) <= UINT16_MAX);
        return u16(field);
    }
    template <class Field>
    Stream& exactS16(Field& field) {
        require(isReading() || static_cast<Field>(static_cast<int16_t>(field)) == field);
        return s16(field);
    }
    // Elements of an array, or -1. Of a length that does not fit, the low bits are kept.
    template <class Field>
    Stream& length16(Field& field) {
        u16(field);
        if (isReading() && field == UINT16_MAX) field = static_cast<Field>(-1);
        return *this;
    }

    Stream& bytes(void* data, uint64_t size) {
        if (!size || !require(size <= UINT32_MAX - position())) return *this;
        const TZC_ERR error = isReading() ? tzcIO_ReadBlock(&buffer_, data, size)
                                          : tzcIO_WriteBlock(&buffer_, data, size);
        require(!failed(error));
        return *this;
    }
    // At most eight; a reader passes over them.
    Stream& zeros(uint32_t size) {
        uint64_t nothing = 0;
        return bytes(&nothing, size);
    }
    Stream& padded(void* data, uint32_t size) { return bytes(data, size).zeros(size % 2); }

    // Makes the array when reading, with `spare` zeroed elements behind it. Says whether it is
    // there.
    template <class Element>
    bool prepare(Element*& array, uint32_t count, uint32_t storedSize, uint32_t spare = 0) {
        if (!count || !hasRoomFor(count, storedSize)) return false;
        return isReading() ? check(allocate(size_t{count} + spare, &array)) : require(array);
    }
    // Elements that lie in the file as they do in memory.
    template <class Element>
    Stream& array(Element*& array, uint32_t count, uint32_t spare = 0) {
        if (prepare(array, count, sizeof(Element), spare))
            bytes(array, uint64_t{count} * sizeof(Element));
        return *this;
    }

  private:
    Stream(void* data, uint32_t size, bool isReading)
        : buffer_{0, size, static_cast<uint8_t*>(data), data != nullptr}, isReading_(isReading) {}

    template <class Stored, class Field>
    Stream& as(Field& field) {
        Stored stored = isReading() ? Stored{} : static_cast<Stored>(field);
        bytes(&stored, sizeof stored);
        if (isReading()) field = static_cast<Field>(stored);
        return *this;
    }

    TZC_IO_BUFFER buffer_;
    bool isReading_;
    ztSTATUS status_ = ztSTATUS_OK;
};

}  // namespace tzc::sl
