/* Joining legacy shaders that were compiled apart, and choosing one kernel of a program. What is
 * wrong with the shaders is printed, and the status is invalid data. */
#ifndef TZC_LEGACY_MERGE_H
#define TZC_LEGACY_MERGE_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

typedef struct ztSHADER ztSHADER;

/* Gives the shader with main, once it has the functions that it only declares: they are copied from
 * the others. Uniforms, blocks, inputs, outputs and global variables of one name become one.
 * Entries may be null. */
TZC_API ztSTATUS ztSHADER_MergeShader(int32_t count, ztSHADER* const* shaders, ztSHADER** merged);

/* A new program with the kernels, functions and memories of all. The caller destroys it, also after
 * a failure; it is null when none was begun. */
TZC_API ztSTATUS ztSHADER_MergeKernel(int32_t count, ztSHADER* const* shaders, ztSHADER** merged);

/* Makes the entry part of the kernel the main code, and its arguments the first uniforms. Kernels
 * that it does not call lose their code. */
TZC_API ztSTATUS ztSHADER_LoadKernel(ztSHADER* shader, const char* name);

TZC_END_DECLS

#endif
