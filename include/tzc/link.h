/* Linking a program or compiling a kernel: from shaders to all that a driver needs to run them. */
#ifndef TZC_LINK_H
#define TZC_LINK_H

#include "tzc/compile.h"
#include "tzc/hw_states.h"
#include "tzc/program_profile.h"

TZC_BEGIN_DECLS

/* In stage masks, stage s of TZC_PEP_STAGE is bit 1 << s. */

typedef struct TZC_PROGRAM_BINDING {
    TZC_PROG_VK_BINDING binding; /* its type is a TZC_DESCRIPTOR_TYPE of tzc/nur/query.h */
    uint32_t stageMask;
} TZC_PROGRAM_BINDING;

typedef struct TZC_PROGRAM_DESCRIPTOR_SET {
    uint32_t bindingCount;
    const TZC_PROGRAM_BINDING* bindings;
} TZC_PROGRAM_DESCRIPTOR_SET;

typedef struct TZC_PROGRAM_PUSH_CONST_RANGE {
    TZC_PUSH_CONST_RANGE range;
    uint32_t stageMask;
} TZC_PROGRAM_PUSH_CONST_RANGE;

/* The pipeline layout. */
typedef struct TZC_PROGRAM_RESOURCE_LAYOUT {
    uint32_t setCount;
    const TZC_PROGRAM_DESCRIPTOR_SET* sets; /* in any order: each binding names its set */
    uint32_t pushConstCount;
    const TZC_PROGRAM_PUSH_CONST_RANGE* pushConsts;
} TZC_PROGRAM_RESOURCE_LAYOUT;

typedef struct TZC_PROGRAM_LIB_LINK_ENTRY {
    TZC_LIB_LINK_ENTRY entry;
    uint32_t stageMask;
} TZC_PROGRAM_LIB_LINK_ENTRY;

typedef struct TZC_PROGRAM_LIB_LINK_TABLE {
    uint32_t count;
    TZC_PROGRAM_LIB_LINK_ENTRY* entries;
} TZC_PROGRAM_LIB_LINK_TABLE;

/* Begins as a TZC_COMPILE_PARAM does. */
typedef struct TZC_PROGRAM_LINK_PARAM {
    uint32_t clientApi; /* NUR_ClientKind */
    uint32_t patchId;   /* of the application, by which workarounds are chosen */
    uint32_t skipMiddleLevelCleanups;
    uint32_t reserved12;
    TZC_SYSTEM_CONTEXT* systemContext;
    uint32_t compileFlags;
    uint32_t reserved28;
    uint64_t driverOptionFlags;
    ztGLSL_CAPS* glslCaps;
    NUR_Shader* shaders[TZC_PEP_STAGE_COUNT];    /* null for an absent stage */
    TZC_PROGRAM_RESOURCE_LAYOUT* resourceLayout; /* or null */
    TZC_PROGRAM_LIB_LINK_TABLE* libraryLinks;    /* or null */
    uint64_t isValidated; /* the caller has checked the interfaces between the stages */
} TZC_PROGRAM_LINK_PARAM;

/* Fits the stages to each other and compiles them; the shaders are changed in place. The profile
 * and the states may each be NULL. The states come initialised, and the caller finalises both,
 * also after a failure, which leaves the profile empty. */
TZC_API ztSTATUS tzcLinkProgram(TZC_PROGRAM_LINK_PARAM* request,
                                TZC_PROGRAM_EXECUTABLE_PROFILE* pep,
                                TZC_HW_PIPELINE_SHADERS_STATES* states);
/* The same for an OpenCL kernel. After a failure the profile is empty. */
TZC_API ztSTATUS tzcCreateKernel(TZC_COMPILE_PARAM* request, TZC_KERNEL_EXECUTABLE_PROFILE* kep,
                                 TZC_HW_PIPELINE_SHADERS_STATES* states);
/* Kernels need no linking: it stores 0 and succeeds. */
TZC_API ztSTATUS tzcLinkKernelProgram(TZC_PROGRAM_LINK_PARAM* request, uint32_t* outResult);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(TZC_PROGRAM_BINDING) == 20 && sizeof(TZC_PROGRAM_PUSH_CONST_RANGE) == 12);
static_assert(sizeof(TZC_PROGRAM_LIB_LINK_ENTRY) == 104);
static_assert(sizeof(TZC_PROGRAM_LINK_PARAM) == 120 &&
              offsetof(TZC_PROGRAM_LINK_PARAM, glslCaps) == offsetof(TZC_COMPILE_PARAM, shader) &&
              offsetof(TZC_PROGRAM_LINK_PARAM, shaders) == 48 &&
              offsetof(TZC_PROGRAM_LINK_PARAM, resourceLayout) == 96);
#endif

#endif
