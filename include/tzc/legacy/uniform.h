/* The uniforms of a legacy shader: values, samplers, images, members of structures and blocks, the
 * addresses of blocks, and kernel arguments.
 *
 * Code names a uniform by its number, `index`. Other records name it by its position in the
 * shader's array, which is less by maxKernelFunctionArgs until a kernel is loaded. */
#ifndef TZC_LEGACY_UNIFORM_H
#define TZC_LEGACY_UNIFORM_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

typedef struct ztSHADER ztSHADER;
struct ztHINTS;

#define ztUNIFORM_MAGIC 0x46494e55u /* "UNIF" */
#define ztUNIFORM_INITIALIZER_WORDS 16

/* Every uniform has one: what it is in the source, or which value a driver has to give. */
typedef enum ztUNIFORM_CATEGORY {
    ztUNIFORM_NORMAL = 0,
    ztUNIFORM_STRUCT = 1, /* has no value itself, but children that have */
    ztUNIFORM_BLOCK_CATEGORY = 2,
    ztUNIFORM_BLOCK_MEMBER = 3,
    ztUNIFORM_BLOCK_ADDRESS = 4,
    ztUNIFORM_LOD_MIN_MAX = 5, /* this and the next are children of their sampler or image */
    ztUNIFORM_LEVEL_BASE_SIZE = 6,
    ztUNIFORM_TOP_LEVEL_STRUCT = 10,     /* treated as ztUNIFORM_STRUCT */
    ztUNIFORM_SAMPLE_LOCATION = 11,      /* where the samples lie in a pixel */
    ztUNIFORM_MULTISAMPLE_BUFFERS = 12,  /* whether the render target has several samples */
    ztUNIFORM_SAMPLER_FOR_CL_IMAGE = 14, /* an image and a sampler that a kernel reads it with */
    /* The same where the image stays one: `parent` is the number of the kernel's own, and the first
     * initializer word the value of the sampler. Such uniforms stand behind all that the kernel
     * declared. */
    ztUNIFORM_IMAGE_FOR_CL_IMAGE = 15,
    ztUNIFORM_WORK_THREAD_COUNT = 16,
    ztUNIFORM_WORK_GROUP_COUNT = 17,
    ztUNIFORM_WORK_GROUP_ID_OFFSET = 18,
    ztUNIFORM_GLOBAL_ID_OFFSET = 19,
    ztUNIFORM_VIEW_INDEX = 20,
} ztUNIFORM_CATEGORY;

/* The low bits of the flags, beside the category: a kernel's argument, or a value that the driver
 * fills in unasked. Most have none. An address or size is that of the memory with this name. */
typedef enum ztUNIFORM_KIND {
    ztUNIFORM_KIND_NONE = 0,
    ztUNIFORM_KIND_KERNEL_ARG = 1,
    ztUNIFORM_KIND_KERNEL_ARG_LOCAL = 2,
    ztUNIFORM_KIND_KERNEL_ARG_SAMPLER = 3,
    ztUNIFORM_KIND_KERNEL_ARG_CONSTANT = 4,
    ztUNIFORM_KIND_LOCAL_MEMORY_SIZE = 5, /* of all KERNEL_ARG_LOCAL of a work group */
    ztUNIFORM_KIND_KERNEL_ARG_PRIVATE = 6,
    ztUNIFORM_KIND_LOCAL_ADDRESS = 7,
    ztUNIFORM_KIND_PRIVATE_ADDRESS = 8,
    ztUNIFORM_KIND_CONSTANT_ADDRESS = 9,
    ztUNIFORM_KIND_GLOBAL_SIZE = 10,
    ztUNIFORM_KIND_LOCAL_SIZE = 11,
    ztUNIFORM_KIND_NUM_GROUPS = 12,
    ztUNIFORM_KIND_GLOBAL_OFFSET = 13,
    ztUNIFORM_KIND_WORK_DIM = 14,
    ztUNIFORM_KIND_FEEDBACK_BUFFER = 15, /* where transform feedback writes */
    ztUNIFORM_KIND_FEEDBACK_STATE = 16,  /* 0 while it is off */
    ztUNIFORM_KIND_PRINTF_ADDRESS = 17,
    ztUNIFORM_KIND_PRINTF_BUFFER_SIZE = 18,
    ztUNIFORM_KIND_STORAGE_BLOCK_ADDRESS = 19,
    ztUNIFORM_KIND_GENERAL_PATCH = 20, /* a value of the draw call; the name says which */
    ztUNIFORM_KIND_EXTRA_LAYER = 21,   /* the second image of one whose texels take two */
    ztUNIFORM_KIND_SPILL_ADDRESS = 22, /* for registers in memory; of a storage block too */
    ztUNIFORM_KIND_GLOBAL_WORK_SCALE = 23,
    ztUNIFORM_KIND_NUM_GROUPS_SINGLE_GPU = 24,
} ztUNIFORM_KIND;

enum {
    ztUNIFORM_KIND_MASK = 0x1f,
    ztUNIFORM_FLAG_INITIALIZED = 0x20, /* from `initializer`, or constant memory at `offset` */
    ztUNIFORM_FLAG_LOAD_TIME_CONSTANT = 0x40,
    ztUNIFORM_FLAG_ARRAY = 0x80,
    ztUNIFORM_FLAG_INACTIVE = 0x100, /* has no place: the application does not see it */
    ztUNIFORM_FLAG_USED_IN_SHADER = 0x200,
    ztUNIFORM_FLAG_USED_IN_LTC = 0x400, /* by ltcExpressions */
    ztUNIFORM_FLAG_READ_INDEXED = 0x800,
    ztUNIFORM_FLAG_IN_REGISTERS = 0x1000,   /* a member of a block that has registers too */
    ztUNIFORM_FLAG_FORCED_ACTIVE = 0x2000,  /* a pipeline must keep the place of an earlier link */
    ztUNIFORM_FLAG_HAS_COMPANIONS = 0x8000, /* a sampler whose sizes are asked for */
    ztUNIFORM_FLAG_READ_DIRECTLY = 0x10000, /* without an index */
    ztUNIFORM_FLAG_IN_DEFAULT_BLOCK = 0x20000, /* a link has put it into "#DefaultUBO" */
    ztUNIFORM_FLAG_GATHERED = 0x40000,         /* a sampler that a TEXGATHER reads */
    ztUNIFORM_FLAG_ATOMIC_COUNTER = 0x80000,
    ztUNIFORM_FLAG_BUILTIN = 0x100000,
    ztUNIFORM_FLAG_COMPILER_MADE = 0x200000,
    ztUNIFORM_FLAG_POINTER = 0x400000,               /* the source declares it as one */
    ztUNIFORM_FLAG_DEPTH_COMPARE_PATCHED = 0x800000, /* by ztPATCH_DEPTH_COMPARISON */
    ztUNIFORM_FLAG_TEXTURE_LAYER = 0x1000000,        /* a further layer of its parent */
    ztUNIFORM_FLAG_STATICALLY_USED = 0x2000000,
    ztUNIFORM_FLAG_LEVELS_QUERIED = 0x4000000,
    ztUNIFORM_FLAG_HAS_BOUNDS = 0x8000000, /* an address, from a link with ztLINK_ROBUST_ACCESS */
    ztUNIFORM_FLAG_BUFFER_SAMPLER = 0x10000000,     /* of texels in a buffer: read as a constant */
    ztUNIFORM_FLAG_HAS_SAMPLER_NUMBER = 0x40000000, /* and keeps it even when nobody reads it */

    /* A vector that the optimiser took out of the code, and a uniform that gets the value of a
     * load-time constant. */
    ztUNIFORM_CONSTANT_VECTOR = ztUNIFORM_FLAG_COMPILER_MADE | ztUNIFORM_FLAG_INITIALIZED,
    ztUNIFORM_LTC_RESULT = ztUNIFORM_FLAG_COMPILER_MADE | ztUNIFORM_FLAG_LOAD_TIME_CONSTANT,
};

/* What the source says of kernel arguments and images (argumentQualifiers), and of variables
 * (variableQualifiers). */
enum {
    ztQUALIFIER_VOLATILE = 0x1,
    ztQUALIFIER_RESTRICT = 0x2,
    ztQUALIFIER_READ_ONLY = 0x4,
    ztQUALIFIER_WRITE_ONLY = 0x8,
    ztQUALIFIER_CONSTANT_SPACE = 0x10,
    ztQUALIFIER_GLOBAL_SPACE = 0x20,
    ztQUALIFIER_LOCAL_SPACE = 0x40,
    ztQUALIFIER_PRIVATE_SPACE = 0x80,
    ztQUALIFIER_CONST = 0x100,
};

/* linkWord of a sampler, for drivers: which loads read it, by their resOpType. That is a number of
 * the front end's own, which it gives to the instruction. */
enum {
    ztUNIFORM_READ_BY_OTHER_TYPES = 0x1,
    ztUNIFORM_READ_BY_TYPE_1 = 0x100,
    ztUNIFORM_READ_BY_TYPE_2 = 0x200,
};

/* imageFormat: a ztSL format, and what the name of a kernel argument's type stands for. */
enum {
    ztUNIFORM_FORMAT_MASK = 0xff,
    ztUNIFORM_NAMED_STRUCT = 0x100,
    ztUNIFORM_NAMED_UNION = 0x200,
    ztUNIFORM_NAMED_ENUM = 0x300,
    ztUNIFORM_NAMED_TYPEDEF = 0x400,
};

/* imageTexelFormat of an image. */
typedef enum ztIMAGE_FORMAT {
    ztIMAGE_DEFAULT = 0,
    ztIMAGE_RGBA32F = 1,
    ztIMAGE_RGBA16F = 2,
    ztIMAGE_R32F = 3,
    ztIMAGE_RGBA8 = 4,
    ztIMAGE_RGBA8_SNORM = 5,
    ztIMAGE_RGBA32I = 6,
    ztIMAGE_RGBA16I = 7,
    ztIMAGE_RGBA8I = 8,
    ztIMAGE_R32I = 9,
    ztIMAGE_RGBA32UI = 10,
    ztIMAGE_RGBA16UI = 11,
    ztIMAGE_RGBA8UI = 12,
    ztIMAGE_R32UI = 13,
} ztIMAGE_FORMAT;

typedef struct ztUNIFORM_STAGE_BITS {
    uint16_t shaderType : 5; /* of the stage whose registers hold it */
    int16_t isRowMajor : 2;
    int16_t isPointer : 2;
} ztUNIFORM_STAGE_BITS;

/* Positions and links are -1 for none. A scalar's value goes into state 4 * physical + (swizzle &
 * 3), counted from that of constant register 0; column i of a matrix is i registers further. */
typedef struct ztUNIFORM {
    uint32_t magic;
    uint16_t index;
    int16_t blockIndex;    /* a uniform block; for the kinds 19 and 22 a storage block */
    int16_t pairedSampler; /* of ztUNIFORM_SAMPLER_FOR_CL_IMAGE; -1 for a constant sampler */
    uint16_t auxHalf;      /* of the same: its place among the pairs of the kernel */
    int16_t linkHalf;      /* position of the same uniform in the other stage of a link */
    uint8_t category;
    uint8_t swizzle; /* the low two bits: its first component in the register */
    ztUNIFORM_STAGE_BITS stageBits;
    uint16_t reserved16;
    int32_t physical;      /* register, or sampler number */
    int32_t binding;       /* sampler number in place of that; or -1 */
    int32_t address;       /* where values are uploaded */
    uint32_t mappingLevel; /* how many links have given it registers */
    uint32_t flags;        /* ztUNIFORM_KIND and ztUNIFORM_FLAG_* */
    uint32_t linkWord;     /* ztUNIFORM_READ_BY_* of a sampler */
    int32_t elementStride; /* array stride in bytes */
    int16_t vectorStride;  /* matrix stride in bytes */
    int32_t arrayLength;
    uint32_t usedArraySize; /* up to the last element that is read */
    int32_t arrayDimCount;
    int32_t* arrayLengths;
    int32_t offset;              /* in its block */
    uint32_t type;               /* for structures and blocks the index of a type name */
    uint32_t argumentQualifiers; /* ztQUALIFIER_* of a kernel argument or an image */
    uint32_t precision;
    int32_t bindingPoint; /* the binding of its declaration; -1 for none */
    int32_t location;
    uint32_t modelViewProj; /* of a matrix that makes the position: 1 is applied last; else 0 */
    uint32_t imageFormat;   /* of the data, in spite of the name: see ztUNIFORM_FORMAT_MASK */
    uint32_t argumentVectorWidth; /* vector width of a kernel argument */
    int32_t typeNamePlace;        /* where the name of its type lies in typeNameBuffer */
    uint32_t initializer[ztUNIFORM_INITIALIZER_WORDS];
    int16_t counterBuffer; /* of an atomic counter: the uniform with the address */
    int16_t ltcPlace;      /* of ztUNIFORM_LTC_RESULT: its place in ltcValues */
    int16_t firstChild;
    int16_t nextSibling;
    int16_t prevSibling;
    int16_t parent;
    uint16_t imageTexelFormat;          /* ztIMAGE_FORMAT of an image */
    struct ztUNIFORM* addressChainNext; /* further addresses into the default block */
    uint32_t addressChainOffset;
    int32_t nameLength;
    char name[];
} ztUNIFORM;

/* Outputs may be null, and arrayLength is 1 for what is no array. The first two take it and the
 * precision in opposite orders. A link refuses two uniforms of one name and different types. */
TZC_API ztSTATUS ztSHADER_AddUniform(ztSHADER* shader, const char* name, uint32_t type,
                                     uint32_t arrayLength, uint32_t precision, ztUNIFORM** uniform);
TZC_API ztSTATUS ztSHADER_AddUniformEx(ztSHADER* shader, const char* name, uint32_t type,
                                       uint32_t precision, uint32_t arrayLength,
                                       ztUNIFORM** uniform);
/* All that a declaration may say. The offset is that in the block. A member names its structure and
 * the member before it by their positions. -1 stands for none of these, and for no location or
 * binding, which is that of the source and becomes the bindingPoint. A structure or block has a
 * typeNameIndex in place of a type, and an image a ztIMAGE_FORMAT. *position becomes that of the
 * uniform. */
TZC_API ztSTATUS ztSHADER_AddUniformEx1(ztSHADER* shader, const char* name, uint32_t type,
                                        uint32_t precision, int32_t location, int32_t binding,
                                        int32_t offset, int32_t dimensionCount,
                                        const int32_t* lengths, uint32_t category,
                                        uint16_t typeNameIndex, int16_t parent, int16_t prevSibling,
                                        uint16_t imageFormat, int16_t* position,
                                        ztUNIFORM** uniform);
/* Constants: the states bring the values, and a driver writes none there. A value is
 * ztUNIFORM_INITIALIZER_WORDS words, or null for zeros. */
TZC_API ztSTATUS ztSHADER_AddUniformWithInitializer(ztSHADER* shader, const char* name,
                                                    uint32_t type, uint32_t unused,
                                                    uint32_t precision, const void* value,
                                                    ztUNIFORM** uniform);
TZC_API ztSTATUS ztSHADER_AddConstVectorUniform(ztSHADER* shader, uint32_t type, const void* value,
                                                ztUNIFORM** uniform);
/* The uniform of that name if there is one; another type is a mismatch. */
TZC_API ztSTATUS ztSHADER_FindAddUniform(ztSHADER* shader, const char* name, uint32_t type,
                                         uint32_t arrayLength, uint32_t precision,
                                         ztUNIFORM** uniform);
TZC_API ztSTATUS ztSHADER_ReallocateUniforms(ztSHADER* shader, uint32_t size);

TZC_API ztSTATUS ztSHADER_GetUniformCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetKernelUniformCount(const ztSHADER* shader, uint32_t* count);
/* Those that the kernel declared, without what a link has added. */
TZC_API ztSTATUS ztSHADER_GetKernelOriginalUniformCount(const ztSHADER* shader, uint32_t* count);
/* These five give null when there is none, and ztSTATUS_OK all the same. */
TZC_API ztSTATUS ztSHADER_GetUniform(const ztSHADER* shader, uint32_t position,
                                     ztUNIFORM** uniform);
TZC_API ztSTATUS ztSHADER_GetUniformByName(const ztSHADER* shader, const char* name, int32_t length,
                                           ztUNIFORM** uniform);
TZC_API ztSTATUS ztSHADER_GetUniformByUniformIndex(const ztSHADER* shader, uint16_t number,
                                                   ztUNIFORM** uniform);
TZC_API ztSTATUS ztSHADER_GetUniformByPhysicalAddress(const ztSHADER* shader, int32_t sampler,
                                                      ztUNIFORM** uniform);
TZC_API ztUNIFORM* ztSHADER_FindSamplerUniformByIndex(const ztSHADER* shader, int32_t sampler,
                                                      int32_t* element);

/* Registers, of normal uniforms unless a category is given. */
TZC_API ztSTATUS ztSHADER_GetUniformVectorCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetUniformVectorCountByCategory(const ztSHADER* shader, uint32_t category,
                                                          uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetUniformVectorCountUsedInShader(const ztSHADER* shader,
                                                            uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetSamplerCount(const ztSHADER* shader, uint32_t* count);

/* An offset runs on through the leaves of an array of structures. Gives the last position that it
 * can reach from the uniform, and the leaf in which `row` lies with the row inside that; each
 * output may be null. Invalid data when the leaf is asked for and there is none. */
TZC_API ztSTATUS ztSHADER_GetUniformIndexingRange(const ztSHADER* shader, int32_t position,
                                                  int32_t row, int32_t* last, int32_t* leaf,
                                                  int32_t* rowInLeaf);
/* The bases are those of the vertex, tessellation, geometry and fragment stages. */
TZC_API ztSTATUS ztSHADER_ComputeUniformPhysicalAddress(const uint32_t bases[5],
                                                        const ztUNIFORM* uniform,
                                                        uint32_t* address);

TZC_API ztSTATUS ztUNIFORM_GetType(const ztUNIFORM* uniform, uint32_t* type, uint32_t* arrayLength);
TZC_API ztSTATUS ztUNIFORM_GetTypeEx(const ztUNIFORM* uniform, uint32_t* type, uint32_t* category,
                                     uint32_t* precision, uint32_t* arrayLength);
TZC_API ztSTATUS ztUNIFORM_GetFlags(const ztUNIFORM* uniform, uint32_t* flags);
TZC_API ztSTATUS ztUNIFORM_SetFlags(ztUNIFORM* uniform, uint32_t flags);
TZC_API ztSTATUS ztUNIFORM_GetName(const ztUNIFORM* uniform, uint32_t* length, const char** name);
TZC_API ztSTATUS ztUNIFORM_GetIndex(const ztUNIFORM* uniform, uint16_t* number);
TZC_API ztSTATUS ztUNIFORM_GetSampler(const ztUNIFORM* uniform, uint32_t* sampler);
TZC_API ztSTATUS ztUNIFORM_GetFormat(const ztUNIFORM* uniform, uint32_t* format,
                                     int32_t* isPointer);
TZC_API ztSTATUS ztUNIFORM_SetFormat(ztUNIFORM* uniform, uint32_t format, int32_t isPointer);
TZC_API uint32_t ztUNIFORM_GetModelViewProjMatrix(const ztUNIFORM* uniform);

/* Upload so many elements through the platform, but no more than the uniform has. Their numbers
 * stand side by side, nine for a mat3. Bits stay as they are: a float uniform needs the functions
 * with an F. One that no code reads needs none; samplers and what lies in a block have no such
 * values. Where stages share constant registers, as with TZC_HW_UNIFIED_CONST_REGS, only those with
 * hints find the right ones. */
TZC_API ztSTATUS ztUNIFORM_SetValue(const ztUNIFORM* uniform, uint32_t count,
                                    const int32_t* values);
TZC_API ztSTATUS ztUNIFORM_SetValueF(const ztUNIFORM* uniform, uint32_t count, const float* values);
TZC_API ztSTATUS ztUNIFORM_SetValue_Ex(const ztUNIFORM* uniform, uint32_t count,
                                       const struct ztHINTS* hints, const int32_t* values);
TZC_API ztSTATUS ztUNIFORM_SetValueF_Ex(const ztUNIFORM* uniform, uint32_t count,
                                        const struct ztHINTS* hints, const float* values);

TZC_END_DECLS

#endif
