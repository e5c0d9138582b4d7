#include "support/io_buffer.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "hep.h"
#include "support/try.h"

namespace {

template <class Value>
TZC_ERR write(TZC_IO_BUFFER* buffer, Value value) {
    uint8_t bytes[sizeof(Value)];
    std::memcpy(bytes, &value, sizeof bytes);
    if constexpr (std::endian::native == std::endian::big) std::ranges::reverse(bytes);
    return tzcIO_WriteBlock(buffer, bytes, sizeof(bytes));
}

template <class Value>
TZC_ERR read(TZC_IO_BUFFER* buffer, Value* value) {
    uint8_t bytes[sizeof(Value)];
    if (sizeof bytes > buffer->capacity - buffer->position) return TZC_ERR_TOO_SHORT;
    std::memcpy(bytes, buffer->data + buffer->position, sizeof bytes);
    if constexpr (std::endian::native == std::endian::big) std::ranges::reverse(bytes);
    std::memcpy(value, bytes, sizeof bytes);
    buffer->position += sizeof bytes;
    return TZC_OK;
}

}  // namespace

TZC_ERR tzcIO_AllocateMem(uint32_t size, void** memory) {
    return ztoOS_Allocate(nullptr, size, memory) < 0 ? TZC_ERR_OUT_OF_MEMORY : TZC_OK;
}

TZC_ERR tzcIO_Initialize(TZC_IO_BUFFER* buffer, uint32_t size) {
    *buffer = {};
    void* data = nullptr;
    TZC_TRY(tzcIO_AllocateMem(size, &data));
    buffer->data = static_cast<uint8_t*>(data);
    buffer->capacity = size;
    return TZC_OK;
}

TZC_ERR tzcIO_Finalize(TZC_IO_BUFFER* buffer) {
    if (buffer->data && !buffer->fixed) (void)ztoOS_Free(nullptr, buffer->data);
    *buffer = {};
    return TZC_OK;
}

TZC_ERR tzcIO_Grow(TZC_IO_BUFFER* buffer, uint64_t neededSize) {
    if (neededSize <= buffer->capacity) return TZC_OK;
    if (buffer->fixed) return TZC_ERR_TOO_SHORT;
    if (neededSize > UINT32_MAX) return TZC_ERR_OUT_OF_MEMORY;
    if (!buffer->data) {
        buffer->capacity = static_cast<uint32_t>(std::min<uint64_t>(neededSize + 16, UINT32_MAX));
        return TZC_OK;
    }

    const uint64_t roomy = std::max<uint64_t>(neededSize, 2) * 16 / 10;
    const auto capacity = static_cast<uint32_t>(std::min<uint64_t>(roomy, UINT32_MAX));
    void* data = nullptr;
    TZC_TRY(tzcIO_AllocateMem(capacity, &data));
    std::memcpy(data, buffer->data, buffer->position);
    (void)ztoOS_Free(nullptr, buffer->data);
    buffer->data = static_cast<uint8_t*>(data);
    buffer->capacity = capacity;
    return TZC_OK;
}

TZC_ERR tzcIO_WriteBlock(TZC_IO_BUFFER* buffer, const void* source, uint32_t length) {
    const uint64_t end = uint64_t{buffer->position} + length;
    TZC_TRY(tzcIO_Grow(buffer, end));
    if (buffer->data && length) std::memcpy(buffer->data + buffer->position, source, length);
    buffer->position = static_cast<uint32_t>(end);
    return TZC_OK;
}

TZC_ERR tzcIO_WriteInt(TZC_IO_BUFFER* buffer, int32_t value) {
    return write(buffer, value);
}
TZC_ERR tzcIO_WriteUint(TZC_IO_BUFFER* buffer, uint32_t value) {
    return write(buffer, value);
}
TZC_ERR tzcIO_WriteShort(TZC_IO_BUFFER* buffer, int16_t value) {
    return write(buffer, value);
}
TZC_ERR tzcIO_WriteUshort(TZC_IO_BUFFER* buffer, uint16_t value) {
    return write(buffer, value);
}
TZC_ERR tzcIO_WriteUlong(TZC_IO_BUFFER* buffer, uint64_t value) {
    return write(buffer, value);
}
TZC_ERR tzcIO_WriteFloat(TZC_IO_BUFFER* buffer, float value) {
    return write(buffer, value);
}
TZC_ERR tzcIO_WriteChar(TZC_IO_BUFFER* buffer, uint8_t value) {
    return write(buffer, value);
}

TZC_ERR tzcIO_ReadBlock(TZC_IO_BUFFER* buffer, void* destination, uint32_t length) {
    const uint64_t end = uint64_t{buffer->position} + length;
    if (end > buffer->capacity) return TZC_ERR_TOO_SHORT;
    if (length) std::memcpy(destination, buffer->data + buffer->position, length);
    buffer->position = static_cast<uint32_t>(end);
    return TZC_OK;
}

TZC_ERR tzcIO_ReadInt(TZC_IO_BUFFER* buffer, int32_t* value) {
    return read(buffer, value);
}
TZC_ERR tzcIO_ReadUint(TZC_IO_BUFFER* buffer, uint32_t* value) {
    return read(buffer, value);
}
TZC_ERR tzcIO_ReadFloat(TZC_IO_BUFFER* buffer, float* value) {
    return read(buffer, value);
}
TZC_ERR tzcIO_ReadShort(TZC_IO_BUFFER* buffer, int16_t* value) {
    return read(buffer, value);
}
TZC_ERR tzcIO_ReadUshort(TZC_IO_BUFFER* buffer, uint16_t* value) {
    return read(buffer, value);
}
TZC_ERR tzcIO_ReadUlong(TZC_IO_BUFFER* buffer, uint64_t* value) {
    return read(buffer, value);
}
TZC_ERR tzcIO_ReadChar(TZC_IO_BUFFER* buffer, uint8_t* value) {
    return read(buffer, value);
}
