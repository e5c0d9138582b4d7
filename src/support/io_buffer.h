// The byte buffer behind every binary form. Values lie least significant byte first on any host.
//
// A zeroed record is a buffer that only counts: so the writer that makes a binary also tells its
// size.
#pragma once

#include "tzc/base.h"

struct TZC_IO_BUFFER {
    uint32_t position;  // bytes written so far, or where to read next
    uint32_t capacity;
    uint8_t* data;   // from ztoOS_Allocate; null to count only
    uint32_t fixed;  // the data is the caller's: neither replaced nor freed
};

extern "C" {

TZC_ERR tzcIO_AllocateMem(uint32_t size, void** memory);
TZC_ERR tzcIO_Initialize(TZC_IO_BUFFER* buffer, uint32_t size);
TZC_ERR tzcIO_Finalize(TZC_IO_BUFFER* buffer);
// Makes room for `neededSize` bytes in all. TZC_ERR_TOO_SHORT for a fixed buffer that has less.
TZC_ERR tzcIO_Grow(TZC_IO_BUFFER* buffer, uint64_t neededSize);

TZC_ERR tzcIO_WriteInt(TZC_IO_BUFFER* buffer, int32_t value);
TZC_ERR tzcIO_WriteUint(TZC_IO_BUFFER* buffer, uint32_t value);
TZC_ERR tzcIO_WriteShort(TZC_IO_BUFFER* buffer, int16_t value);
TZC_ERR tzcIO_WriteUshort(TZC_IO_BUFFER* buffer, uint16_t value);
TZC_ERR tzcIO_WriteUlong(TZC_IO_BUFFER* buffer, uint64_t value);
TZC_ERR tzcIO_WriteFloat(TZC_IO_BUFFER* buffer, float value);
TZC_ERR tzcIO_WriteChar(TZC_IO_BUFFER* buffer, uint8_t value);
TZC_ERR tzcIO_WriteBlock(TZC_IO_BUFFER* buffer, const void* source, uint32_t length);

// TZC_ERR_TOO_SHORT when the data ends too early; position and output are then unchanged.
TZC_ERR tzcIO_ReadInt(TZC_IO_BUFFER* buffer, int32_t* value);
TZC_ERR tzcIO_ReadUint(TZC_IO_BUFFER* buffer, uint32_t* value);
TZC_ERR tzcIO_ReadFloat(TZC_IO_BUFFER* buffer, float* value);
TZC_ERR tzcIO_ReadShort(TZC_IO_BUFFER* buffer, int16_t* value);
TZC_ERR tzcIO_ReadUshort(TZC_IO_BUFFER* buffer, uint16_t* value);
TZC_ERR tzcIO_ReadUlong(TZC_IO_BUFFER* buffer, uint64_t* value);
TZC_ERR tzcIO_ReadChar(TZC_IO_BUFFER* buffer, uint8_t* value);
TZC_ERR tzcIO_ReadBlock(TZC_IO_BUFFER* buffer, void* destination, uint32_t length);

}  // extern "C"
