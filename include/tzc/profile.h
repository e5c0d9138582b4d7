/* The profile of one compiled stage: its machine code and all that a driver must know to run it.
 *
 * The caller owns the record. The record owns its arrays, allocated through ztoOS_Allocate;
 * pointers from one entry to another own nothing. 0xffffffff stands for none or not assigned.
 * Records that say "saved as they are" keep these bytes in files. */
#ifndef TZC_PROFILE_H
#define TZC_PROFILE_H

#include "tzc/exe_hints.h"
#include "tzc/mcode.h"

TZC_BEGIN_DECLS

/* The top byte of shVersion. */
typedef enum TZC_SEP_CLIENT {
    TZC_SEP_CLIENT_UNKNOWN = 0,
    TZC_SEP_CLIENT_DX = 1,
    TZC_SEP_CLIENT_GL = 2,
    TZC_SEP_CLIENT_GLES = 3,
    TZC_SEP_CLIENT_CL = 4,
    TZC_SEP_CLIENT_VK = 5,
} TZC_SEP_CLIENT;

/* The third byte of shVersion. */
typedef enum TZC_SEP_STAGE {
    TZC_SEP_STAGE_UNKNOWN = 0,
    TZC_SEP_STAGE_VS = 1,
    TZC_SEP_STAGE_PS = 2,
    TZC_SEP_STAGE_GS = 3,
    TZC_SEP_STAGE_HS = 4,  /* tessellation control */
    TZC_SEP_STAGE_DS = 5,  /* tessellation evaluation */
    TZC_SEP_STAGE_GPS = 6, /* compute */
} TZC_SEP_STAGE;

#define TZC_SEP_VERSION 0x100u /* major << 8 | minor */

/* ---------------------------------------------------------------- inputs and outputs */

typedef enum TZC_IO_USAGE {
    TZC_IO_USAGE_POSITION = 0,
    TZC_IO_USAGE_BLENDWEIGHT = 1,
    TZC_IO_USAGE_BLENDINDICES = 2,
    TZC_IO_USAGE_NORMAL = 3,
    TZC_IO_USAGE_PSIZE = 4,
    TZC_IO_USAGE_TEXCOORD = 5,
    TZC_IO_USAGE_TANGENT = 6,
    TZC_IO_USAGE_BINORMAL = 7,
    TZC_IO_USAGE_TESSFACTOR = 8,
    TZC_IO_USAGE_POSITIONT = 9,
    TZC_IO_USAGE_COLOR = 10,
    TZC_IO_USAGE_FOG = 11,
    TZC_IO_USAGE_DEPTH = 12,
    TZC_IO_USAGE_SAMPLE = 13,
    TZC_IO_USAGE_VERTEXID = 14,
    TZC_IO_USAGE_PRIMITIVEID = 15,
    TZC_IO_USAGE_INSTANCEID = 16,
    TZC_IO_USAGE_INPUTCOVERAGE = 17,
    TZC_IO_USAGE_ISFRONTFACE = 18,
    TZC_IO_USAGE_SAMPLEINDEX = 19,
    TZC_IO_USAGE_OUTPUTCONTROLPOINTID = 20,
    TZC_IO_USAGE_FORKINSTANCEID = 21,
    TZC_IO_USAGE_JOININSTANCEID = 22,
    TZC_IO_USAGE_DOMAIN = 23,
    TZC_IO_USAGE_THREADID = 24, /* a kernel's global id */
    TZC_IO_USAGE_THREADGROUPID = 25,
    TZC_IO_USAGE_THREADIDINGROUP = 26, /* its local id */
    TZC_IO_USAGE_THREADIDINGROUPFLATTENED = 27,
    TZC_IO_USAGE_CLIPDISTANCE = 28,
    TZC_IO_USAGE_CULLDISTANCE = 29,
    TZC_IO_USAGE_RENDERTARGETARRAYINDEX = 30,
    TZC_IO_USAGE_VIEWPORTARRAYINDEX = 31,
    TZC_IO_USAGE_DEPTHGREATEREQUAL = 32,
    TZC_IO_USAGE_DEPTHLESSEQUAL = 33,
    TZC_IO_USAGE_INSIDETESSFACTOR = 34,
    TZC_IO_USAGE_SAMPLEMASK = 35,
    TZC_IO_USAGE_POINTCOORD = 36,
    TZC_IO_USAGE_FOGCOORD = 37,
    TZC_IO_USAGE_HELPERPIXEL = 38,
    TZC_IO_USAGE_SAMPLEDEPTH = 39,
    TZC_IO_USAGE_SAMPLEPOS = 40,
    TZC_IO_USAGE_INPUTVTXCPCOUNT = 41,
    TZC_IO_USAGE_INSTANCINGID = 42,
    TZC_IO_USAGE_GENERIC = 43,
    TZC_IO_USAGE_COUNT = 44,
} TZC_IO_USAGE;

typedef enum TZC_IO_CHANNEL_FLAG {
    TZC_IO_CHANNEL_USED = 0x1,
    TZC_IO_CHANNEL_FLAT = 0x4, /* or of type half */
    TZC_IO_CHANNEL_CENTROID = 0x8,
    TZC_IO_CHANNEL_PERSPECTIVE = 0x10,
    TZC_IO_CHANNEL_SAMPLE = 0x20,
    TZC_IO_CHANNEL_INTEGER = 0x40,       /* boolean ones too */
    TZC_IO_CHANNEL_HAS_HIGH_HALF = 0x80, /* hwRegNoHigh and hwChannelHigh are valid */
    TZC_IO_CHANNEL_STREAM_OUT = 0x100,
    TZC_IO_CHANNEL_STREAM_OUT_APART = 0x200, /* to a place of its own, not the slot's */
    /* Of a stage that is compiled apart: the code never writes the output, or reads the input */
    TZC_IO_CHANNEL_IDLE = 0x400,
} TZC_IO_CHANNEL_FLAG;

#define TZC_HW_REG_SPECIAL 0xfffffffeu /* a register of the hardware's own, without a number */

/* Saved as they are. */
typedef struct TZC_IO_CHANNEL_MAPPING {
    uint32_t flags;   /* TZC_IO_CHANNEL_FLAG */
    uint32_t ioUsage; /* TZC_IO_USAGE */
    uint32_t usageIndex;
    uint32_t hwRegNo; /* in memory: the component's index */
    uint8_t hwChannel;
    uint8_t soStreamBufferSlot; /* with TZC_IO_CHANNEL_STREAM_OUT_APART */
    uint8_t soSeqInStreamBuffer;
    uint8_t reserved0;
    uint32_t hwRegNoHigh; /* in dual-16 code the place of the second pixel's 32 bits */
    uint8_t hwChannelHigh;
    uint8_t reserved1[3];
} TZC_IO_CHANNEL_MAPPING;

/* One slot of four channels. */
typedef struct TZC_IO_REG_MAPPING {
    TZC_IO_CHANNEL_MAPPING ioChannelMapping[4];
    uint32_t ioIndex;
    uint32_t validChannelMask;
    uint32_t firstValidIoChannel;
    uint64_t reserved64;
    uint32_t soStreamBufferSlot;
    uint32_t soSeqInStreamBuffer;
    uint32_t inMemory; /* the code loads and stores it */
} TZC_IO_REG_MAPPING;

/* Saved as they are. */
typedef struct TZC_IO_USAGE_MAPPING {
    uint32_t mainIoIndex; /* of usage index 0, as the next two */
    uint32_t mainChannelMask;
    uint32_t mainFirstChannel;
    uint32_t reserved0;
    uint64_t ioIndexMask;
    uint32_t usageIndexMask; /* only that of the last slot recorded */
    uint32_t reserved1;
} TZC_IO_USAGE_MAPPING;

#define TZC_IO_INDEX_COUNT 64

typedef struct TZC_IO_MAPPING_TABLE {
    TZC_IO_REG_MAPPING* ioRegMappings; /* by I/O index */
    uint32_t countOfIoRegMapping;
    uint64_t ioIndexMask;
    TZC_IO_USAGE_MAPPING usageMappings[TZC_IO_USAGE_COUNT];
    uint64_t soIoIndexMask; /* slots that transform feedback captures */
    uint32_t ioMemAccessed; /* 1: some slot lies in memory */
    uint32_t reserved;      /* 0 as generated; else slots in memory have all four components */
    uint32_t isPerPrim;
} TZC_IO_MAPPING_TABLE;

typedef struct TZC_IO_MAPPING {
    TZC_IO_MAPPING_TABLE perVertex;
    TZC_IO_MAPPING_TABLE perPrim;
} TZC_IO_MAPPING;

/* ---------------------------------------------------------------- constants */

typedef struct TZC_CONST_HW_LOCATION TZC_CONST_HW_LOCATION;
typedef struct TZC_RESOURCE_MAPPING TZC_RESOURCE_MAPPING;
typedef struct TZC_UAV_MAPPING TZC_UAV_MAPPING;

typedef enum TZC_CONST_ACCESS {
    TZC_CONST_ACCESS_REGISTER = 0,
    TZC_CONST_ACCESS_MEMORY = 1,
} TZC_CONST_ACCESS;

/* What memBase holds. */
typedef enum TZC_CONST_MEM_KIND {
    TZC_CONST_MEM_VALUE = 0,
    TZC_CONST_MEM_LOCATION = 1, /* constant registers that hold the address */
    TZC_CONST_MEM_NO_BASE = 2,  /* the block of defaultUboMapping */
    TZC_CONST_MEM_RESOURCE = 3,
    TZC_CONST_MEM_UAV = 4,
} TZC_CONST_MEM_KIND;

struct TZC_CONST_HW_LOCATION {
    uint32_t hwAccessMode; /* TZC_CONST_ACCESS */
    union {
        uint32_t hwRegNo; /* the first register */
        uint32_t memKind; /* TZC_CONST_MEM_KIND */
    };
    uint32_t hwRegRange; /* registers; 0 in memory */
    union {
        uint32_t value;
        TZC_CONST_HW_LOCATION* location;
        TZC_RESOURCE_MAPPING* resource;
        TZC_UAV_MAPPING* uav;
    } memBase;
    uint32_t memReserved;
    uint32_t memOffset; /* in bytes */
    uint32_t memComponentSize;
    uint32_t validChannelMask;
    uint32_t firstValidChannel;
};

/* A uniform in constant registers, or a kernel's argument for which there are none. */
typedef struct TZC_CONST_SUB_ARRAY_MAPPING {
    uint32_t startIdx;
    uint32_t subArraySize; /* registers */
    uint32_t reservedIdx;
    uint32_t validChannelMask;
    TZC_CONST_HW_LOCATION hwFirstConstLoc;
} TZC_CONST_SUB_ARRAY_MAPPING;

/* All uniforms in constant registers. */
typedef struct TZC_CONST_ARRAY_MAPPING {
    uint32_t arrayIndex;
    uint32_t constKind; /* as generated 3: of all types */
    uint32_t totalRegCount;
    TZC_CONST_SUB_ARRAY_MAPPING* subArrayMappings;
    uint32_t countOfSubArrayMapping;
} TZC_CONST_ARRAY_MAPPING;

/* A literal, which the hardware states put where the code expects it. Channel c gets constValue[c],
 * if hwConstLoc.validChannelMask has it. */
typedef struct TZC_CONST_VAL_MAPPING {
    uint32_t constValue[4];
    TZC_CONST_HW_LOCATION hwConstLoc;
} TZC_CONST_VAL_MAPPING;

#define TZC_CONST_ARRAY_EXISTS 0x1u

typedef struct TZC_CONST_MAPPING_TABLE {
    TZC_CONST_ARRAY_MAPPING* constArrayMappings;
    uint32_t countOfConstArrayMapping; /* at most 1 as generated */
    uint32_t constUsageFlags;          /* TZC_CONST_ARRAY_EXISTS or 0 */
    uint32_t reservedWords[4];         /* saved as they are */
    TZC_CONST_VAL_MAPPING* constValMappings;
    uint32_t countOfConstValMapping;
    uint32_t hwConstRegCount;
    int32_t maxHwConstRegIndex;
} TZC_CONST_MAPPING_TABLE;

/* ---------------------------------------------------------------- samplers, resources, memory */

typedef struct TZC_SAMPLER_MAPPING {
    uint32_t samplerIndex;
    uint32_t slotCount; /* of a binding, in the tables of a program: the stage reads no more */
    uint32_t reservedWords[2];
    uint32_t hwSamplerSlot; /* of the chip; with TZC_HW_SAMPLER_BASE_STATES of the stage */
} TZC_SAMPLER_MAPPING;

typedef struct TZC_SAMPLER_MAPPING_TABLE {
    TZC_SAMPLER_MAPPING* samplerMappings;
    uint32_t countOfSamplerMapping;
    uint32_t samplerMask;       /* of the first 32 */
    uint32_t reservedBlock[11]; /* saved as they are */
    uint32_t samplerCount;      /* slots that are taken, all array elements included */
    int32_t maxHwSamplerSlot;
} TZC_SAMPLER_MAPPING_TABLE;

struct TZC_RESOURCE_MAPPING {
    uint32_t resourceIndex;
    uint32_t resourceKind;
    uint32_t kindWordA; /* kinds 0 and 2; saved as it is, like the next */
    uint32_t kindWordB; /* kind 0 */
    uint32_t hwResourceSlot;
};

/* Left empty by the compiler; only saved profiles fill it. */
typedef struct TZC_RESOURCE_MAPPING_TABLE {
    TZC_RESOURCE_MAPPING* resourceMappings;
    uint32_t countOfResourceMapping;
    uint32_t reservedBlockA[4]; /* saved as they are, as the next */
    uint32_t reservedBlockB[44];
} TZC_RESOURCE_MAPPING_TABLE;

typedef enum TZC_UAV_KIND {
    TZC_UAV_IMAGE = 0, /* or the local memory */
    TZC_UAV_BLOCK = 1, /* of uavSize bytes: spilled registers or constants, a storage block */
    TZC_UAV_STORAGE_BUFFER = 2,       /* of vk.descriptorSets, with what the driver binds */
    TZC_UAV_SIZED_STORAGE_BUFFER = 3, /* with an unsized member at uavSize, of stride uavKindWord */
} TZC_UAV_KIND;

typedef enum TZC_UAV_ADDR_SOURCE {
    TZC_UAV_ADDR_VALUE = 0,
    TZC_UAV_ADDR_LOCATION = 1, /* constant registers that receive the address */
    TZC_UAV_ADDR_SLOT = 2,     /* bound to the hardware slot in hwSlot */
} TZC_UAV_ADDR_SOURCE;

/* Memory that the code reads or writes through an address. */
struct TZC_UAV_MAPPING {
    uint32_t uavIndex;
    uint32_t uavKind;        /* TZC_UAV_KIND */
    uint32_t addrSourceKind; /* TZC_UAV_ADDR_SOURCE */
    uint32_t uavSize;
    union {
        uint32_t uavFlag; /* 1: the code's own, such as spilled registers and shared variables */
        uint32_t hwSlot;
    };
    /* Of a TZC_UAV_SIZED_STORAGE_BUFFER the stride of its member without a size. A saved profile
     * has it for images alone; else it comes back as 0. */
    uint32_t uavKindWord;
    union {
        uint32_t value;
        TZC_CONST_HW_LOCATION* location;
    } addr;
};

typedef struct TZC_UAV_MAPPING_TABLE {
    TZC_UAV_MAPPING* uavMappings;
    uint32_t countOfUavMapping;
    uint32_t uavMask;          /* of the first 32 */
    uint32_t reservedBlock[7]; /* saved as they are */
} TZC_UAV_MAPPING_TABLE;

/* ---------------------------------------------------------------- what the driver supplies */

/* Values that the code reads, and no application sets. The driver writes them where `location` of
 * the entry says. */
typedef enum TZC_PRIV_CONST_KIND {
    TZC_PRIV_CONST_NUM_GROUPS = 0,
    TZC_PRIV_CONST_IMAGE_LEVEL_BASE_SIZE = 1,
    TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE = 2,
    TZC_PRIV_CONST_LOD_MIN_MAX = 3,
    TZC_PRIV_CONST_LEVELS_SAMPLES = 4,
    TZC_PRIV_CONST_BASE_INSTANCE = 5,
    TZC_PRIV_CONST_SAMPLE_LOCATION = 6,
    TZC_PRIV_CONST_MULTISAMPLE_BUFFERS = 7,
    TZC_PRIV_CONST_LOCAL_ADDR_SPACE = 8,
    TZC_PRIV_CONST_PRIVATE_ADDR_SPACE = 9,
    TZC_PRIV_CONST_CONST_ADDR_SPACE = 10,
    TZC_PRIV_CONST_GLOBAL_SIZE = 11,
    TZC_PRIV_CONST_LOCAL_SIZE = 12,
    TZC_PRIV_CONST_GLOBAL_OFFSET = 13,
    TZC_PRIV_CONST_WORK_DIM = 14,
    TZC_PRIV_CONST_PRINTF_ADDRESS = 15,
    TZC_PRIV_CONST_WORKITEM_PRINTF_BUFFER_SIZE = 16,
    TZC_PRIV_CONST_WORK_THREAD_COUNT = 17, /* invocations that run at a time at most */
    TZC_PRIV_CONST_WORK_GROUP_COUNT = 18,  /* and work groups */
    TZC_PRIV_CONST_KERNEL_ARG_LOCAL_MEM_SIZE = 19,
    TZC_PRIV_CONST_WORK_GROUP_ID_OFFSET = 20,
    TZC_PRIV_CONST_GLOBAL_INVOCATION_ID_OFFSET = 21,
    TZC_PRIV_CONST_TEMP_REG_SPILL_MEM_ADDRESS = 22,
    TZC_PRIV_CONST_GLOBAL_WORK_SCALE = 23,
    TZC_PRIV_CONST_NUM_GROUPS_FOR_SINGLE_GPU = 25,
    TZC_PRIV_CONST_VIEW_INDEX = 26,
    TZC_PRIV_CONST_DEFAULT_UBO_ADDRESS = 27,
} TZC_PRIV_CONST_KIND;

/* Which member of `location` is in use. The compiler makes only the last two; the others may come
 * from a file. */
typedef enum TZC_PRIV_LOCATION_KIND {
    TZC_PRIV_LOCATION_CONST_VAL = 0,
    TZC_PRIV_LOCATION_REGISTER = 1,
    TZC_PRIV_LOCATION_SUB_ARRAY = 2,   /* constant registers */
    TZC_PRIV_LOCATION_DEFAULT_UBO = 3, /* a member of the block for what found no registers */
} TZC_PRIV_LOCATION_KIND;

/* `data` of this and the next records points to a uint32_t: the ordinal of the entry for the
 * binding in the program's profile, or for an output its location. Borrowed, it points into the
 * shader instead: save such a profile before destroying the shader. */
typedef struct TZC_PRIV_CONST_MAPPING {
    uint32_t privConstKind;  /* TZC_PRIV_CONST_KIND */
    uint32_t privConstIndex; /* the texture's first sampler entry, for sizes and levels */
    uint32_t dataIsBorrowed;
    void* data;
    uint32_t locationKind; /* TZC_PRIV_LOCATION_KIND */
    union {
        TZC_CONST_VAL_MAPPING* constVal;
        struct {
            uint32_t hwRegNo;
            uint32_t hwChannel;
        } reg;
        TZC_CONST_SUB_ARRAY_MAPPING* subArray;
        uint32_t dubMember; /* index into dubMembers */
    } location;
    uint32_t locationWord; /* with TZC_PRIV_LOCATION_CONST_VAL; saved as it is */
} TZC_PRIV_CONST_MAPPING;

/* Memory that no application binds; its address goes where `uav` says. On a single chip the
 * hardware states bring all of it but extra layers. */
typedef enum TZC_PRIV_MEM_KIND {
    TZC_PRIV_MEM_TEMP_REG_SPILL = 0,     /* for temporary registers */
    TZC_PRIV_MEM_CONST_SPILL = 1,        /* for uniforms and literals that found no registers */
    TZC_PRIV_MEM_ADDRESS_IN_UNIFORM = 4, /* what a work group shares */
    TZC_PRIV_MEM_EXTRA_LAYER = 5,        /* the second part of an image whose texels take two */
} TZC_PRIV_MEM_KIND;

typedef struct TZC_PRIV_MEM_MAPPING {
    uint32_t privMemKind;  /* TZC_PRIV_MEM_KIND */
    uint32_t privMemIndex; /* of an extra layer: the uavIndex of its image */
    uint32_t dataIsBorrowed;
    void* data;
    TZC_CONST_VAL_MAPPING** constValPointers; /* literals that live in the memory */
    uint32_t countOfConstValPointers;
    TZC_CONST_SUB_ARRAY_MAPPING** subArrayPointers;
    uint32_t countOfSubArrayPointers;
    TZC_UAV_MAPPING* uav;
} TZC_PRIV_MEM_MAPPING;

typedef struct TZC_STATIC_PRIV_MAPPING_TABLE {
    TZC_PRIV_CONST_MAPPING* privConstantMappings;
    uint32_t countOfPrivConstantMapping;
    TZC_PRIV_MEM_MAPPING* privMemMappings;
    uint32_t countOfPrivMemMapping;
} TZC_STATIC_PRIV_MAPPING_TABLE;

#define TZC_PRIV_OUTPUT_KIND 1u
#define TZC_PRIV_SAMPLER_KIND 2u

typedef struct TZC_PRIV_SAMPLER_MAPPING {
    uint32_t privKind; /* TZC_PRIV_SAMPLER_KIND */
    uint32_t privIndex;
    uint32_t dataIsBorrowed;
    void* data;
    TZC_SAMPLER_MAPPING* target;
} TZC_PRIV_SAMPLER_MAPPING;

typedef struct TZC_PRIV_OUTPUT_MAPPING {
    uint32_t privKind;  /* TZC_PRIV_OUTPUT_KIND */
    uint32_t privIndex; /* I/O index */
    uint32_t dataIsBorrowed;
    void* data;
    TZC_IO_REG_MAPPING* target;
} TZC_PRIV_OUTPUT_MAPPING;

typedef struct TZC_DYNAMIC_PRIV_MAPPING_TABLE {
    TZC_PRIV_SAMPLER_MAPPING* privSamplerMappings;
    uint32_t countOfPrivSamplerMapping;
    TZC_PRIV_OUTPUT_MAPPING* privOutputMappings;
    uint32_t countOfPrivOutputMapping;
} TZC_DYNAMIC_PRIV_MAPPING_TABLE;

typedef struct TZC_DEFAULT_UBO_MEMBER_MAPPING {
    uint32_t privConstIndex; /* into privConstantMappings */
    uint32_t reserved;
    uint32_t memberOffset; /* in bytes */
} TZC_DEFAULT_UBO_MEMBER_MAPPING;

typedef struct TZC_DEFAULT_UBO_MAPPING_TABLE {
    uint32_t dubAddressEntryIndex; /* into privConstantMappings: gets the block's address */
    TZC_DEFAULT_UBO_MEMBER_MAPPING* dubMembers;
    uint32_t countOfDubMembers;
    uint32_t dubSize; /* in bytes */
} TZC_DEFAULT_UBO_MAPPING_TABLE;

/* ---------------------------------------------------------------- the profile */

typedef struct TZC_SHADER_EXECUTABLE_PROFILE {
    uint32_t version; /* TZC_SEP_VERSION */
    uint32_t chip;
    uint32_t chipRevision;
    uint32_t productID;
    uint32_t customerID;
    uint32_t shVersion; /* client << 24 | stage << 16 | language major << 8 | language minor */
    TZC_MC_INST* machineCode; /* NULL: the record holds no stage */
    uint32_t instCount;
    uint32_t endPC; /* the last instruction of the main function; behind it lie the others */
    uint32_t tempRegCount;
    TZC_EXE_HINTS exeHints;
    TZC_IO_MAPPING inputMapping;
    TZC_IO_MAPPING outputMapping;
    TZC_CONST_MAPPING_TABLE constMapping;
    TZC_SAMPLER_MAPPING_TABLE samplerMapping;
    TZC_RESOURCE_MAPPING_TABLE resourceMapping;
    TZC_UAV_MAPPING_TABLE uavMapping;
    TZC_STATIC_PRIV_MAPPING_TABLE staticPrivMapping;
    TZC_DYNAMIC_PRIV_MAPPING_TABLE dynamicPrivMapping;
    TZC_DEFAULT_UBO_MAPPING_TABLE defaultUboMapping;
    void* loadedBlocks; /* the library's own: the memory of a profile that was read from a file */
} TZC_SHADER_EXECUTABLE_PROFILE;

struct NUR_Shader;
struct TZC_SYSTEM_CONTEXT;

/* Finalising frees all that the record owns and leaves it initialised. Both return 0. */
TZC_API ztSTATUS tzcInitializeSEP(TZC_SHADER_EXECUTABLE_PROFILE* sep);
TZC_API ztSTATUS tzcFinalizeSEP(TZC_SHADER_EXECUTABLE_PROFILE* sep);
/* Whether the record holds a stage. */
TZC_API uint32_t tzcIsValidSEP(const TZC_SHADER_EXECUTABLE_PROFILE* sep);
/* Prints the profile and its code on the console. `shader`, which it came from, may be NULL. */
TZC_API ztSTATUS tzcPrintSEP(const struct TZC_SYSTEM_CONTEXT* systemContext,
                             const TZC_SHADER_EXECUTABLE_PROFILE* sep,
                             const struct NUR_Shader* shader);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(TZC_IO_CHANNEL_MAPPING) == 28 &&
              offsetof(TZC_IO_CHANNEL_MAPPING, hwRegNoHigh) == 20);
static_assert(sizeof(TZC_IO_USAGE_MAPPING) == 32 &&
              offsetof(TZC_IO_USAGE_MAPPING, ioIndexMask) == 16);
static_assert(sizeof(TZC_IO_MAPPING_TABLE::usageMappings) == 1408);
static_assert(sizeof(TZC_CONST_MAPPING_TABLE::reservedWords) == 16);
static_assert(sizeof(TZC_SAMPLER_MAPPING_TABLE::reservedBlock) == 44);
static_assert(sizeof(TZC_RESOURCE_MAPPING_TABLE::reservedBlockA) == 16);
static_assert(sizeof(TZC_RESOURCE_MAPPING_TABLE::reservedBlockB) == 176);
static_assert(sizeof(TZC_UAV_MAPPING_TABLE::reservedBlock) == 28);
static_assert(sizeof(TZC_DEFAULT_UBO_MEMBER_MAPPING) == 12);
#endif

#endif
