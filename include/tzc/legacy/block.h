/* The interface blocks of a legacy shader.
 *
 * Code reaches a uniform or storage block through a uniform that holds its address. The members are
 * uniforms, variables, and for an io block attributes or outputs. Whoever adds them writes the
 * block's index into their blockIndex, ownerBlock or ioBlockIndex, and the first one's index into
 * the block's description.firstMember.
 *
 * An array of blocks is a chain of records: the description of each element has the one before it
 * in prevBlock, and that of any other block -1. */
#ifndef TZC_LEGACY_BLOCK_H
#define TZC_LEGACY_BLOCK_H

#include "tzc/legacy/uniform.h"
#include "tzc/legacy/variable.h"

TZC_BEGIN_DECLS

#define ztUNIFORM_BLOCK_MAGIC 0x4b4c4255u /* "UBLK" */
#define ztSTORAGE_BLOCK_MAGIC 0x4b4c4253u /* "SBLK" */
#define ztIO_BLOCK_MAGIC 0x4b424f49u      /* "IOBK" */

/* A shader has one of each at most. The name of the second may have more behind it. */
#define ztDEFAULT_UBO_NAME "#DefaultUBO"
#define ztCONSTANT_UBO_NAME "#ConstantUBO"

/* storageKind of uniform and storage blocks. */
enum {
    ztBLOCK_LAYOUT_SHARED = 0x1,
    ztBLOCK_LAYOUT_STD140 = 0x2,
    ztBLOCK_LAYOUT_PACKED = 0x4,
    ztBLOCK_LAYOUT_STD430 = 0x8,
    ztBLOCK_LAYOUT_ROW_MAJOR = 0x10,
};

enum {
    ztBLOCK_FLAG_UNSIZED = 0x1,          /* the last member is an array without a size */
    ztBLOCK_FLAG_SHARED_VARIABLES = 0x2, /* those of a work group */
    ztBLOCK_FLAG_HAS_INSTANCE_NAME = 0x4,
    ztBLOCK_FLAG_STATICALLY_USED = 0x8,
};

typedef struct ztUNIFORM_BLOCK {
    uint32_t magic;
    ztDESCRIPTION description;
    int16_t index;
    int16_t auxHalf;      /* its element in an array of blocks, or -1 */
    int16_t uniformIndex; /* number of the address uniform */
    uint32_t stageWord;   /* ztSHADER_TYPE_* of the shader, which a link writes */
    uint32_t blockFlags;  /* ztBLOCK_FLAG_* */
    uint32_t storageKind; /* ztBLOCK_LAYOUT_* */
    uint32_t byteSize;
    uint32_t bindingPoint;
    uint32_t memberCount; /* 0 until somebody asks for the members */
    ztUNIFORM** members;
    int16_t linkedIndex; /* the same block in the other stage of a link */
    uint8_t isInMemory;  /* the linker's: some member is read from memory, not from a register */
    uint8_t isPlaced;    /* the linker's: it has decided that of each member */
    int32_t nameLength;
    char name[];
} ztUNIFORM_BLOCK;

typedef struct ztSTORAGE_BLOCK {
    uint32_t magic;
    ztDESCRIPTION description;
    int16_t index;
    int16_t uniformIndex;
    int32_t linkedIndex;
    uint32_t blockFlags;
    uint32_t storageKind;
    uint32_t byteSize;
    uint32_t bindingPoint;
    uint32_t memberCount;
    ztVARIABLE** members;
    int32_t nameLength;
    char name[];
} ztSTORAGE_BLOCK;

/* A block of outputs has description.isOutput. */
typedef struct ztIO_BLOCK {
    uint32_t magic;
    ztDESCRIPTION description;
    int16_t index;
    int32_t location;
    uint32_t blockFlags;
    uint32_t storageKind; /* the storage qualifier */
    uint32_t byteSize;
    uint32_t bindingPoint;
    int32_t blockNameLength; /* or the id of a built-in instance name */
    int32_t instanceNameLength;
    char names[]; /* "Block", or "Block.instance" */
} ztIO_BLOCK;

/* `addressCount` is the array length of the address uniform, which later elements of an array of
 * blocks share with the first. A call that fails leaves `*block` as it was. */
TZC_API ztSTATUS ztSHADER_AddUniformBlock(ztSHADER* shader, const char* name,
                                          const ztDESCRIPTION* description, uint32_t storageKind,
                                          int16_t element, uint16_t addressCount,
                                          ztUNIFORM_BLOCK** block);
TZC_API ztSTATUS ztSHADER_ReallocateUniformBlocks(ztSHADER* shader, uint32_t size);
TZC_API ztSTATUS ztSHADER_GetUniformBlockCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetUniformBlockCountUsedInShader(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetUniformBlock(const ztSHADER* shader, uint32_t position,
                                          ztUNIFORM_BLOCK** block);
TZC_API ztSTATUS ztSHADER_GetUniformBlockUniformCount(const ztSHADER* shader,
                                                      ztUNIFORM_BLOCK* block, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetUniformBlockUniform(const ztSHADER* shader, ztUNIFORM_BLOCK* block,
                                                 uint32_t member, ztUNIFORM** uniform);
TZC_API ztSTATUS ztUNIFORM_BLOCK_GetName(const ztUNIFORM_BLOCK* block, uint32_t* length,
                                         const char** name);

TZC_API ztSTATUS ztSHADER_AddStorageBlock(ztSHADER* shader, const char* name,
                                          const ztDESCRIPTION* description, uint32_t storageKind,
                                          ztSTORAGE_BLOCK** block);
TZC_API ztSTATUS ztSHADER_GetStorageBlockCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetStorageBlock(const ztSHADER* shader, uint32_t position,
                                          ztSTORAGE_BLOCK** block);
TZC_API ztSTATUS ztSHADER_GetStorageBlockVariableCount(const ztSHADER* shader,
                                                       ztSTORAGE_BLOCK* block, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetStorageBlockVariable(const ztSHADER* shader, ztSTORAGE_BLOCK* block,
                                                  uint32_t member, ztVARIABLE** variable);
/* Gives a chain of members, and all below them, size and stride of the top-level array around. */
TZC_API ztSTATUS ztSHADER_SetStorageBlockTopLevelMemberArrayInfo(ztSHADER* shader, int16_t first,
                                                                 uint32_t isTopLevel,
                                                                 uint32_t arraySize,
                                                                 int32_t arrayStride);
TZC_API uint32_t ztIsSBUnsized(const ztSTORAGE_BLOCK* block);
TZC_API ztVARIABLE* ztGetSBLastVariable(const ztSHADER* shader, const ztSTORAGE_BLOCK* block);
/* How many elements the unsized last member has in a buffer of that size; 0 without its
 * arrayStride, which a loaded shader has lost. */
TZC_API ztSTATUS ztGetSBUnsizedArrayLength(const ztSHADER* shader, const ztSTORAGE_BLOCK* block,
                                           int32_t bufferSize, int32_t* length);

/* The instance name may be null. */
TZC_API ztSTATUS ztSHADER_AddIoBlock(ztSHADER* shader, const char* name, const char* instanceName,
                                     const ztDESCRIPTION* description, uint32_t storageKind,
                                     ztIO_BLOCK** block);
TZC_API ztSTATUS ztSHADER_GetIoBlockCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetIoBlock(const ztSHADER* shader, uint32_t position, ztIO_BLOCK** block);
TZC_API ztSTATUS ztSHADER_GetIoBlockByName(const ztSHADER* shader, const char* name,
                                           const char* instanceName, ztIO_BLOCK** block);
/* What the functions above are to the other blocks. They find nothing: the members of an io block
 * are attributes or outputs. */
TZC_API ztSTATUS ztSHADER_GetIoBlockVariableCount(const ztSHADER* shader, const ztIO_BLOCK* block,
                                                  uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetIoBlockVariable(const ztSHADER* shader, const ztIO_BLOCK* block,
                                             uint32_t member, ztVARIABLE** variable);

TZC_END_DECLS

#endif
