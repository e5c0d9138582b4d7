/* The built-in libraries: functions that the compiler compiles from its own text, through the
 * callbacks of tzc/caps.h, and copies into the shaders that need them. Each is kept for the whole
 * process, and in a file for later ones. */
#ifndef TZC_LIBRARIES_H
#define TZC_LIBRARIES_H

#include "tzc/caps.h"

TZC_BEGIN_DECLS

/* References on the platform's mutexes for the libraries in memory and for their files. The pairs
 * may be nested. */
TZC_API ztSTATUS ztInitializeRecompilation(void);
TZC_API ztSTATUS ztFinalizeRecompilation(void);
TZC_API ztSTATUS ztInitializeLibFile(void);
TZC_API ztSTATUS ztFinalizeLibFile(void);

/* Whole files, locked against other processes. */
TZC_API ztSTATUS ztSHADER_WriteBufferToFile(const void* buffer, uint32_t size, const char* path);
/* The caller frees *buffer with ztoOS_Free, also after a failure. An empty file is invalid data. */
TZC_API ztSTATUS ztSHADER_ReadBufferFromFile(const char* path, char** buffer, uint32_t* size);
TZC_API ztSTATUS ztSHADER_WriteShaderToFile(const ztSHADER* shader, const char* path);
/* Does nothing when *shader holds one already; else the caller destroys it. */
TZC_API ztSTATUS ztSHADER_ReadShaderFromFile(const char* path, ztSHADER** shader);

/* Loads or compiles all OpenCL patch libraries that are missing, unless number `index` (0 to 4) is
 * there. The shader may be null. */
TZC_API ztSTATUS ztLoadCLPatchLibrary(const ztSHADER* shader, uint32_t index);

/* A library suits the chip that it was first asked for. These four free all of them; no compile or
 * link may be running. */
TZC_API ztSTATUS ztSHADER_FreeRecompilerLibrary(void);
TZC_API ztSTATUS ztSHADER_FreeBlendLibrary(void);
TZC_API ztSTATUS ztFreeCLPatchLibrary(void);
TZC_API ztSTATUS tzcFreeNurIntrinsicLib(void);

TZC_END_DECLS

#endif
