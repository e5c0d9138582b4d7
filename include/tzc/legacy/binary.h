/* A legacy shader as bytes, for the same chip, and its copy in memory.
 *
 * A program of kernels takes the Ex pair of functions and every other shader the plain pair;
 * nothing in the bytes says which. Shaders of the tessellation and geometry stages can be saved,
 * with a warning, but not loaded. */
#ifndef TZC_LEGACY_BINARY_H
#define TZC_LEGACY_BINARY_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

typedef struct ztSHADER ztSHADER;

#define ztBINARY_VERSION 0x27010000u

/* *size is the room in the buffer, and becomes the size of the image; without a buffer that is all.
 * Invalid data when a count, a name or a memory is too large for its 16 bits. */
TZC_API ztSTATUS ztSHADER_Save(const ztSHADER* shader, void* buffer, uint32_t* size);
TZC_API ztSTATUS ztSHADER_SaveEx(const ztSHADER* shader, void* buffer, uint32_t* size);

/* Whether the image suits this chip and the type of the shader; a precompiled shader takes any
 * type. The shader gets its language, version, flags and client from it. *version, which may be
 * null, becomes the image's ztBINARY_VERSION, also when it does not suit. */
TZC_API ztSTATUS ztSHADER_LoadHeader(ztSHADER* shader, const void* buffer, uint32_t size,
                                     uint32_t* version);
/* These replace all that the shader holds. The bytes are not trusted; a failure leaves it empty. */
TZC_API ztSTATUS ztSHADER_Load(ztSHADER* shader, const void* buffer, uint32_t size);
TZC_API ztSTATUS ztSHADER_LoadEx(ztSHADER* shader, const void* buffer, uint32_t size);

/* Everything but kernels, feedback varyings and debug information. The two share no memory. After a
 * failure the target is only good for being destroyed. */
TZC_API ztSTATUS ztSHADER_Copy(ztSHADER* target, const ztSHADER* source);

TZC_END_DECLS

#endif
