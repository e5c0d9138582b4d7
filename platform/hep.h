/* The driver's platform library, libHEP.so, as the compiler uses it.
 *
 * A status of 0 is success and a negative one a failure. The leading `os` handle, as every handle
 * of a file, mutex, counter, pool or video-memory node, is the platform's own; the compiler passes
 * null for `os`. */
#ifndef HEP_H
#define HEP_H

#include <stdarg.h>

#include "tzc/base.h"

#define HEP_PRINTF(formatIndex, firstArgument) \
    __attribute__((format(printf, formatIndex, firstArgument)))

TZC_BEGIN_DECLS

/* Memory. A new block is uninitialised; after a failure the out pointer is null. */
ztSTATUS ztoOS_Allocate(void* os, size_t size, void** memory);
ztSTATUS ztoOS_Free(void* os, void* memory); /* null is allowed */

/* Strings. The comparisons return zero for equal; the searches store null when nothing is found. */
int32_t ztoOS_StrCmp(const char* a, const char* b);
int32_t ztoOS_StrNCmp(const char* a, const char* b, size_t count);
int32_t ztoOS_MemCmp(const void* a, const void* b, size_t size);
ztSTATUS ztoOS_StrStr(const char* text, const char* pattern, char** position);
ztSTATUS ztoOS_StrFindReverse(const char* text, char character, char** position);
ztSTATUS ztoOS_StrDup(void* os, const char* source, char** copy); /* released with ztoOS_Free */

/* The result always ends in zero; text that does not fit is cut and the status negative. */
ztSTATUS ztoOS_StrCopySafe(char* destination, size_t size, const char* source);
ztSTATUS ztoOS_StrCatSafe(char* destination, size_t size, const char* source);

/* Formats into the buffer from *offset on and moves *offset to the new end, with the same rule for
 * text that does not fit. */
ztSTATUS ztoOS_PrintStrSafe(char* buffer, size_t size, uint32_t* offset, const char* format, ...)
    HEP_PRINTF(4, 5);
ztSTATUS ztoOS_PrintStrVSafe(char* buffer, size_t size, uint32_t* offset, const char* format,
                             va_list arguments) HEP_PRINTF(4, 0);

/* Reads a number at the start of the text: decimal, or hexadecimal with "0x", with or without a
 * sign. What follows it is ignored; text without a number gives 0 and a negative status. */
ztSTATUS ztoOS_StrToInt(const char* text, int32_t* value);

/* Prints to the console and ends the line there: a final "\n" is added when the text has none. */
void ztoOS_Print(const char* format, ...) HEP_PRINTF(1, 2);

/* Files. */
enum {
    HEP_OPEN_WRITE = 0, /* new content replaces the old one, from the first write on */
    HEP_OPEN_APPEND = 1,
    HEP_OPEN_READ = 2,
};
enum {
    HEP_SEEK_SET = 0,
    HEP_SEEK_CURRENT = 1,
    HEP_SEEK_END = 2,
};
ztSTATUS ztoOS_Open(void* os, const char* path, uint32_t mode, void** file);
ztSTATUS ztoOS_Close(void* os, void* file);
ztSTATUS ztoOS_Read(void* os, void* file, size_t size, void* data, size_t* bytesRead);
ztSTATUS ztoOS_Write(void* os, void* file, size_t size, const void* data);
ztSTATUS ztoOS_Flush(void* os, void* file);
ztSTATUS ztoOS_Seek(void* os, void* file, int64_t offset, uint32_t origin);
ztSTATUS ztoOS_SetPos(void* os, void* file, size_t position);
ztSTATUS ztoOS_GetPos(void* os, void* file, size_t* position);
ztSTATUS ztoOS_LockFile(void* os, void* file, uint32_t shared); /* waits for the lock */
ztSTATUS ztoOS_UnlockFile(void* os, void* file);

/* Environment, time, debug settings. */
ztSTATUS ztoOS_GetEnv(void* os, const char* name, char** value); /* null when it is not set */
ztSTATUS ztoOS_GetTime(uint64_t* microseconds);
ztSTATUS ztoOS_GetDebugLevel(uint32_t* level);
ztSTATUS ztoOS_GetDebugZone(uint32_t* zone);

/* Mutexes (the thread that holds one may take it again) and counters. */
#define HEP_INFINITE 0xFFFFFFFFu
ztSTATUS ztoOS_CreateMutex(void* os, void** mutex);
ztSTATUS ztoOS_DeleteMutex(void* os, void* mutex);
ztSTATUS ztoOS_AcquireMutex(void* os, void* mutex, uint32_t timeoutMilliseconds);
ztSTATUS ztoOS_ReleaseMutex(void* os, void* mutex);
ztSTATUS ztoOS_AtomConstruct(void* os, void** atom); /* starts at 0 */
ztSTATUS ztoOS_AtomDestroy(void* os, void* atom);
ztSTATUS ztoOS_AtomIncrement(void* os, void* atom, int32_t* oldValue);
ztSTATUS ztoOS_AtomDecrement(void* os, void* atom, int32_t* oldValue);

/* The same 32 bits as another type. */
float ztoMATH_UIntAsFloat(uint32_t bits);
uint32_t ztoMATH_FloatAsUInt(float value);

/* Pools of nodes of one size, and of arrays of elements of one size. New nodes are uninitialised
 * and aligned for any type; freeing the pool frees them all and clears the handle. A list that is
 * freed at once is linked through the first pointer of its nodes. */
ztSTATUS ztfMEM_InitFSMemPool(void** pool, void* os, uint32_t nodesPerBlock, uint32_t nodeSize);
ztSTATUS ztfMEM_FreeFSMemPool(void** pool);
ztSTATUS ztfMEM_FSMemPoolGetANode(void* pool, void** node);
ztSTATUS ztfMEM_FSMemPoolFreeANode(void* pool, void* node);
ztSTATUS ztfMEM_FSMemPoolFreeAList(void* pool, void* firstNode);
ztSTATUS ztfMEM_InitAFSMemPool(void** pool, void* os, uint32_t elementsPerBlock,
                               uint32_t elementSize);
ztSTATUS ztfMEM_FreeAFSMemPool(void** pool);
ztSTATUS ztfMEM_AFSMemPoolGetANode(void* pool, uint32_t elementCount, void** array);
ztSTATUS ztfMEM_AFSMemPoolFreeANode(void* pool, void* array);

/* Limits of the chip. Any out pointer may be null; a failed query leaves them all as they are. The
 * unnamed outputs belong to the driver and the compiler passes null for them; a driver whose query
 * has fewer of them ignores the rest. */
ztSTATUS ztoHAL_QueryStreamCaps(void* hal, uint32_t* attributes, uint32_t* out2, uint32_t* out3,
                                uint32_t* out4, uint32_t* out5, uint32_t* out6, uint32_t* out7,
                                uint32_t* out8, uint32_t* out9, uint32_t* out10);
ztSTATUS ztoHAL_QueryShaderCaps(void* hal, uint32_t* out1, uint32_t* vertexUniforms,
                                uint32_t* fragmentUniforms, uint32_t* varyings, uint32_t* out5,
                                uint32_t* out6, uint32_t* out7, uint32_t* out8, uint32_t* out9,
                                uint32_t* out10);
ztSTATUS ztoHAL_QueryTextureCaps(void* hal, uint32_t* out1, uint32_t* out2, uint32_t* out3,
                                 uint32_t* out4, uint32_t* out5, uint32_t* vertexSamplers,
                                 uint32_t* fragmentSamplers, uint32_t* out8, uint32_t* out9,
                                 uint32_t* out10);
ztSTATUS ztoHAL_QueryTargetCaps(void* hal, uint32_t* out1, uint32_t* out2, uint32_t* drawBuffers,
                                uint32_t* samples, uint32_t* out5, uint32_t* out6, uint32_t* out7,
                                uint32_t* out8, uint32_t* out9, uint32_t* out10);

/* Driver settings: zero or non-zero by option number, and a record whose first word turns the
 * messages about hardware shortfalls on. */
enum {
    HEP_OPTION_TESSELLATOR_CONTROL = 3,
};
uint32_t ztoHAL_GetOption(void* hal, uint32_t option);
const uint32_t* ztoHAL_GetUserDebugOption(void);

/* Video memory. The allocation leaves *gpuAddress alone when it fails. */
enum {
    HEP_VIDEO_MEMORY_DATA = 2, /* spilled registers and constants, shared memory */
    HEP_VIDEO_MEMORY_INSTRUCTIONS = 12,
};
typedef struct HepVideoMemory { /* what a node points to */
    size_t size;                /* in bytes, as asked for */
    uint32_t gpuAddress;
} HepVideoMemory;
ztSTATUS ztoSHADER_AllocateVidMem(void* driver, uint32_t type, const char* name, uint32_t size,
                                  uint32_t alignment, void** node, void** reserved,
                                  uint32_t* gpuAddress, const void* content, uint32_t zeroFill);
ztSTATUS ztoSHADER_FreeVidMem(void* driver, uint32_t type, const char* name, void* node);
/* The compiler passes 0 for the flags. */
ztSTATUS ztoSURF_LockNode(void* node, uint32_t flags, void** memory);
ztSTATUS ztoSURF_UnLockNode(void* node, uint32_t type);

/* Uniform upload of the legacy path. Strides are in bytes. */
ztSTATUS ztoSHADER_BindUniform(uint32_t address, uint32_t physical, uint32_t columns, uint32_t rows,
                               uint32_t arrays, uint32_t isRowMajor, uint32_t matrixStride,
                               uint32_t arrayStride, const void* values, uint32_t convert,
                               uint32_t shaderKind);
ztSTATUS ztoSHADER_ProgramUniform(uint32_t address, uint32_t columns, uint32_t rows,
                                  const void* values, uint32_t convert, uint32_t shaderKind);

TZC_END_DECLS

#ifdef __cplusplus
/* Uninitialised room for `count` records, or null. */
template <class T>
inline T* hepAllocate(size_t count = 1) {
    void* memory = nullptr;
    if (count > SIZE_MAX / sizeof(T) || ztoOS_Allocate(nullptr, count * sizeof(T), &memory) < 0)
        return nullptr;
    return static_cast<T*>(memory);
}
#endif

#endif
