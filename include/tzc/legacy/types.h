/* What each type of the legacy side takes in registers, and a byte store for the driver. */
#ifndef TZC_LEGACY_TYPES_H
#define TZC_LEGACY_TYPES_H

#include "tzc/base.h"
#include "tzc/legacy/type_ids.h"

TZC_BEGIN_DECLS

typedef enum ztTYPE_CATEGORY {
    ztCATEGORY_NONE = 0,
    ztCATEGORY_FLOAT = 1, /* doubles and matrices too */
    ztCATEGORY_INT = 2,
    ztCATEGORY_UINT = 3,
    ztCATEGORY_BOOL = 4,
    ztCATEGORY_FIXED = 5,
    ztCATEGORY_IMAGE = 6,
    ztCATEGORY_CL_IMAGE = 7,
    ztCATEGORY_SAMPLER = 8,
    ztCATEGORY_CL_SAMPLER = 9,
    ztCATEGORY_ATOMIC = 10,
    ztCATEGORY_LONG = 11,
    ztCATEGORY_ULONG = 12,
    ztCATEGORY_CHAR = 13,
    ztCATEGORY_UCHAR = 14,
    ztCATEGORY_SHORT = 15,
    ztCATEGORY_USHORT = 16,
    ztCATEGORY_HALF = 17,
} ztTYPE_CATEGORY;

typedef struct ztSHADER_TYPE_INFO {
    uint32_t type;
    uint32_t components;        /* of one register */
    uint32_t logicalComponents; /* more than that where several are packed into one */
    uint32_t rows;              /* registers; a matrix has one for each column */
    uint32_t rowType;
    uint32_t componentType;
    uint32_t category; /* ztCATEGORY_* */
    uint32_t reserved28;
    const char* name;
    uint32_t isPacked;
    uint32_t reserved44;
} ztSHADER_TYPE_INFO;

TZC_API extern const ztSHADER_TYPE_INFO ztvShaderTypeInfo[ztTYPE_COUNT];

/* Outputs may be null. */
TZC_API void ztTYPE_GetTypeInfo(uint32_t type, uint32_t* components, uint32_t* rows,
                                const char** name);
TZC_API uint32_t ztTYPE_IsTypePacked(uint32_t type);
/* The ztSL format of a component; for samplers and images that of what they give. */
TZC_API uint32_t ztTYPE_GetFormat(uint32_t type);
/* Narrow formats give the 32-bit type of their kind, and a shape that no type has the widest. For a
 * matrix, `components` are its columns and `rows` its rows: the reverse of ztSHADER_TYPE_INFO. */
TZC_API uint32_t ztTYPE_GetTypeFromFormat(uint32_t format, int32_t components, int32_t rows);
/* The same of a vector, and the registers that it takes. Outputs may be null. */
TZC_API void ztTYPE_GetTypeAndRowsFromFormat(uint32_t format, int32_t components, uint32_t* rows,
                                             uint32_t* type);

/* Bytes in blocks of one size, named by an offset over all blocks. Offset 0 is never handed out. */
typedef struct ztBLOCKTABLE_SLOT {
    uint32_t freeBytes;
    uint8_t* data;
} ztBLOCKTABLE_SLOT;

typedef struct ztBLOCKTABLE {
    uint32_t blockSize;
    uint32_t alignment;
    uint32_t blockCount;
    ztBLOCKTABLE_SLOT* blocks;
} ztBLOCKTABLE;

TZC_API ztSTATUS ztBLOCKTABLE_Init(ztBLOCKTABLE* table, uint32_t blockSize, uint32_t slotCount,
                                   uint32_t alignment);
/* More than a block holds is an invalid argument. */
TZC_API ztSTATUS ztBLOCKTABLE_AddData(ztBLOCKTABLE* table, const void* bytes, uint32_t length,
                                      uint32_t* offset);
TZC_API ztSTATUS ztBLOCKTABLE_GetAddress(const ztBLOCKTABLE* table, uint32_t offset,
                                         void** address);
TZC_API ztSTATUS ztBLOCKTABLE_Destory(ztBLOCKTABLE* table);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(ztSHADER_TYPE_INFO) == 48 && offsetof(ztSHADER_TYPE_INFO, name) == 32);
#endif

#endif
