/* Functions and kernels of a legacy shader: stretches of its one array of code.
 *
 * Temps are static. The caller writes and reads the temps of the arguments, and CALL moves
 * nothing. */
#ifndef TZC_LEGACY_FUNCTION_H
#define TZC_LEGACY_FUNCTION_H

#include "tzc/legacy/uniform.h"
#include "tzc/legacy/variable.h"

TZC_BEGIN_DECLS

#define ztFUNCTION_MAGIC 0x434e5546u        /* "FUNC" */
#define ztKERNEL_FUNCTION_MAGIC 0x4e43464bu /* "KFCN" */

enum {
    ztFUNCTION_FLAG_INTRINSIC = 0x1, /* a library has the body, and a link brings it */
    ztFUNCTION_FLAG_INLINE = 0x2,
    ztFUNCTION_FLAG_LOADED_KERNEL = 0x2, /* the same bit of a kernel */
    ztFUNCTION_FLAG_NO_INLINE = 0x4,
    ztFUNCTION_FLAG_INLINE_HINT = 0x8,
    ztFUNCTION_FLAG_READ_NONE = 0x10,
    ztFUNCTION_FLAG_READ_ONLY = 0x20,
    ztFUNCTION_FLAG_STRUCT_RETURN = 0x40,
    ztFUNCTION_FLAG_NO_RETURN = 0x80,
    ztFUNCTION_FLAG_IN_REGISTER = 0x100,
    ztFUNCTION_FLAG_BY_VALUE = 0x200,
    ztFUNCTION_FLAG_STATIC = 0x400,
    ztFUNCTION_FLAG_EXTERN = 0x800, /* declared only: another shader has the body */
    ztFUNCTION_FLAG_MANGLED = 0x1000,
    ztFUNCTION_FLAG_FROM_LIBRARY = 0x2000,
    ztFUNCTION_FLAG_PATCH_STUB = 0x4000, /* made by a patch to call a library; inlined first */
    ztFUNCTION_FLAG_USES_SAMPLER = 0x8000,
    ztFUNCTION_FLAG_IMAGE_ARGUMENT = 0x10000,
    ztFUNCTION_FLAG_CL_IMAGE_FUNCTION = 0x20000, /* reads or writes a kernel's image */
    ztFUNCTION_FLAG_GROWN_BY_INLINING = 0x40000,
    ztFUNCTION_FLAG_NOT_CALLED = 0x80000,
};

/* Kinds from ztFUNCTION_KIND_LIBRARY on get their body from the built-in library. */
typedef enum ztFUNCTION_KIND {
    ztFUNCTION_KIND_NORMAL = 0,
    ztFUNCTION_KIND_LIBRARY = 69,
    ztFUNCTION_KIND_TEXTURE_SIZE = 70,
    /* In spite of these two names, 71 to 74 gather, and 77 fetches from a multisample texture. */
    ztFUNCTION_KIND_FIRST_LEVEL_QUERY = 71,
    ztFUNCTION_KIND_LAST_LEVEL_QUERY = 77,
    ztFUNCTION_KIND_IMAGE_SIZE = 78,
    ztFUNCTION_KIND_IMAGE_LOAD = 79,
    ztFUNCTION_KIND_IMAGE_STORE = 80,
    ztFUNCTION_KIND_IMAGE_ATOMIC = 81,
    ztFUNCTION_KIND_INTERPOLATE_AT_CENTROID = 82,
    ztFUNCTION_KIND_INTERPOLATE_AT_SAMPLE = 83,
    ztFUNCTION_KIND_INTERPOLATE_AT_OFFSET = 84,
} ztFUNCTION_KIND;

typedef enum ztARGUMENT_QUALIFIER {
    ztARGUMENT_IN = 0,
    ztARGUMENT_OUT = 1, /* a result too */
    ztARGUMENT_INOUT = 2,
} ztARGUMENT_QUALIFIER;

enum {
    ztARGUMENT_FLAG_PRECISE = 0x1,
};

typedef struct ztFUNCTION_ARGUMENT {
    uint32_t temp;
    uint8_t enable;
    uint8_t qualifier; /* ztARGUMENT_QUALIFIER */
    uint8_t precision;
    uint8_t reserved7;
    int16_t variableIndex; /* or -1 */
    uint8_t flags;
    uint8_t reserved11;
} ztFUNCTION_ARGUMENT;

typedef struct ztFUNCTION {
    uint32_t magic;
    uint32_t argumentArraySize;
    uint32_t argumentCount;
    ztFUNCTION_ARGUMENT* arguments;
    uint32_t packedAwayArgumentCount; /* only stored shaders have any; the inliner counts them */
    uint32_t label;                   /* from 0xffffffff downwards */
    uint32_t flags;                   /* ztFUNCTION_FLAG_* */
    uint32_t kind;                    /* ztFUNCTION_KIND */
    /* It owns the list, and those of the records that are not the shader's. */
    uint32_t localVariableCount;
    ztVARIABLE** localVariables;
    uint32_t firstTemp;
    uint32_t lastTemp;
    uint32_t tempCount;
    uint32_t codeStart;
    uint32_t codeLength;
    uint32_t recursive;  /* it lies on a cycle of calls, or leads to one */
    uint16_t debugEntry; /* 0xffff: none */
    int32_t nameLength;
    char* name; /* lies behind the record */
} ztFUNCTION;

/* An image and a sampler that the kernel reads it with. */
typedef struct ztIMAGE_SAMPLER {
    uint8_t image; /* uniform number */
    uint32_t isConstantSampler;
    uint32_t sampler; /* the constant, or a uniform number */
} ztIMAGE_SAMPLER;

typedef enum ztKERNEL_PROPERTY_TYPE {
    ztKERNEL_REQUIRED_GROUP_SIZE = 0,
    ztKERNEL_GROUP_SIZE_HINT = 1,
} ztKERNEL_PROPERTY_TYPE;

typedef struct ztKERNEL_PROPERTY {
    uint32_t type;
    uint32_t valueCount;
} ztKERNEL_PROPERTY;

/* Its body ends at codeEnd. The rest of its code is the entry part, which moves the uniform
 * arguments into the argument temps and calls the body. */
typedef struct ztKERNEL_FUNCTION {
    ztFUNCTION function; /* with ztKERNEL_FUNCTION_MAGIC */
    uint32_t codeEnd;
    uint32_t isCalledByKernel;
    ztSHADER* shader;
    uint32_t localMemorySize;
    /* It owns those that are not among the shader's uniforms. */
    uint32_t uniformArgumentArraySize;
    uint32_t uniformArgumentCount;
    ztUNIFORM** uniformArguments;
    uint32_t samplerArgumentCount;
    uint32_t imageSamplerArraySize;
    uint32_t imageSamplerCount;
    ztIMAGE_SAMPLER* imageSamplers;
    uint32_t propertyArraySize;
    uint32_t propertyCount;
    ztKERNEL_PROPERTY* properties;
    uint32_t propertyValueArraySize;
    uint32_t propertyValueCount;
    uint32_t* propertyValues; /* of all properties, in their order */
    uint32_t isMain;          /* its code has become the shader's main code */
} ztKERNEL_FUNCTION;

/* Its temps are those that the shader gets from now to the end of the function's code. */
TZC_API ztSTATUS ztSHADER_AddFunction(ztSHADER* shader, const char* name, ztFUNCTION** function);
/* Leaves its code where it is. */
TZC_API ztSTATUS ztSHADER_DeleteFunction(ztSHADER* shader, ztFUNCTION* function);
TZC_API ztSTATUS ztSHADER_ReallocateFunctions(ztSHADER* shader, uint32_t size);
TZC_API ztSTATUS ztSHADER_BeginFunction(ztSHADER* shader, ztFUNCTION* function);
TZC_API ztSTATUS ztSHADER_EndFunction(ztSHADER* shader, ztFUNCTION* function);
/* Where there is none it gives ztSTATUS_NAME_NOT_FOUND, which is not negative, and leaves the
 * output alone. */
TZC_API ztSTATUS ztSHADER_GetFunctionByName(const ztSHADER* shader, const char* name,
                                            ztFUNCTION** function);
/* By the target of a CALL: its first instruction, or its label. */
TZC_API ztSTATUS ztSHADER_GetFunctionByHeadIndex(const ztSHADER* shader, uint32_t head,
                                                 ztFUNCTION** function);
TZC_API uint32_t ztSHADER_HasFunctionName(const ztSHADER* shader, const char* name);
/* Marks what is recursive and hands the sampler and image flags up to the callers. With checkMain
 * it is a failure when the main code of a graphics shader calls something recursive. */
TZC_API ztSTATUS ztSHADER_AnalyzeFunctions(ztSHADER* shader, uint32_t checkMain);

TZC_API ztSTATUS ztFUNCTION_AddArgument(ztFUNCTION* function, int16_t variableIndex, uint32_t temp,
                                        uint8_t enable, uint8_t qualifier, uint8_t precision,
                                        uint32_t isPrecise);
TZC_API ztSTATUS ztFUNCTION_ReallocateArguments(ztFUNCTION* function, uint32_t size);
/* The swizzle is only written for components in a row. */
TZC_API ztSTATUS ztFUNCTION_GetArgument(const ztFUNCTION* function, uint32_t position,
                                        uint32_t* temp, uint8_t* enable, uint8_t* swizzle);
TZC_API ztSTATUS ztFUNCTION_GetLabel(const ztFUNCTION* function, uint32_t* label);

TZC_API ztSTATUS ztSHADER_AddKernelFunction(ztSHADER* shader, const char* name,
                                            ztKERNEL_FUNCTION** kernel);
TZC_API ztSTATUS ztSHADER_ReallocateKernelFunctions(ztSHADER* shader, uint32_t size);
TZC_API ztSTATUS ztSHADER_BeginKernelFunction(ztSHADER* shader, ztKERNEL_FUNCTION* kernel);
TZC_API ztSTATUS ztKERNEL_FUNCTION_SetCodeEnd(ztKERNEL_FUNCTION* kernel);
TZC_API ztSTATUS ztSHADER_EndKernelFunction(ztSHADER* shader, ztKERNEL_FUNCTION* kernel,
                                            uint32_t localMemorySize);
TZC_API ztSTATUS ztSHADER_GetKernelFunctionCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetKernelFunction(const ztSHADER* shader, uint32_t position,
                                            ztKERNEL_FUNCTION** kernel);
/* Succeeds also when there is none, and leaves the output alone then. */
TZC_API ztSTATUS ztSHADER_GetKernelFunctionByName(const ztSHADER* shader, const char* name,
                                                  ztKERNEL_FUNCTION** kernel);
TZC_API ztSTATUS ztSHADER_GetKernelFunctionByHeadIndex(const ztSHADER* shader, uint32_t head,
                                                       ztKERNEL_FUNCTION** kernel);

TZC_API ztSTATUS ztKERNEL_FUNCTION_AddArgument(ztKERNEL_FUNCTION* kernel, int16_t variableIndex,
                                               uint32_t temp, uint8_t enable, uint8_t qualifier);
TZC_API ztSTATUS ztKERNEL_FUNCTION_ReallocateArguments(ztKERNEL_FUNCTION* kernel, uint32_t size);
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetArgument(const ztKERNEL_FUNCTION* kernel, uint32_t position,
                                               uint32_t* temp, uint8_t* enable, uint8_t* swizzle);
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetLabel(const ztKERNEL_FUNCTION* kernel, uint32_t* label);
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetName(const ztKERNEL_FUNCTION* kernel, uint32_t* length,
                                           const char** name);

TZC_API ztSTATUS ztKERNEL_FUNCTION_AddUniformArgument(ztKERNEL_FUNCTION* kernel, const char* name,
                                                      uint32_t type, uint32_t arrayLength,
                                                      ztUNIFORM** uniform);
TZC_API ztSTATUS ztKERNEL_FUNCTION_ReallocateUniformArguments(ztKERNEL_FUNCTION* kernel,
                                                              uint32_t size);
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetUniformArgumentCount(const ztKERNEL_FUNCTION* kernel,
                                                           uint32_t* count);
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetUniformArgument(const ztKERNEL_FUNCTION* kernel,
                                                      uint32_t position, ztUNIFORM** uniform);

TZC_API ztSTATUS ztKERNEL_FUNCTION_AddImageSampler(ztKERNEL_FUNCTION* kernel, uint8_t image,
                                                   uint32_t isConstantSampler, uint32_t sampler);
TZC_API ztSTATUS ztKERNEL_FUNCTION_ReallocateImageSamplers(ztKERNEL_FUNCTION* kernel,
                                                           uint32_t size);
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetImageSamplerCount(const ztKERNEL_FUNCTION* kernel,
                                                        uint32_t* count);
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetImageSampler(const ztKERNEL_FUNCTION* kernel,
                                                   uint32_t position, uint8_t* image,
                                                   uint32_t* isConstantSampler, uint32_t* sampler);

TZC_API ztSTATUS ztKERNEL_FUNCTION_AddKernelFunctionProperties(ztKERNEL_FUNCTION* kernel,
                                                               uint32_t type, uint32_t valueCount,
                                                               const uint32_t* values);
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetPropertyCount(const ztKERNEL_FUNCTION* kernel,
                                                    uint32_t* count);
/* `values` needs room for all of the property's. */
TZC_API ztSTATUS ztKERNEL_FUNCTION_GetProperty(const ztKERNEL_FUNCTION* kernel, uint32_t position,
                                               uint32_t* valueCount, uint32_t* type,
                                               uint32_t* values);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(ztFUNCTION_ARGUMENT) == 12 && offsetof(ztFUNCTION_ARGUMENT, flags) == 10);
static_assert(sizeof(ztIMAGE_SAMPLER) == 12 && offsetof(ztKERNEL_FUNCTION, function) == 0);
#endif

#endif
