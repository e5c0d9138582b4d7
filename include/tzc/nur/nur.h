/* The records of the NUR representation: the shader here, its symbols in tzc/nur/symbols.h, its
 * code in tzc/nur/code.h.
 *
 * A front end builds a shader through the exported NUR_* functions and writes the fields that have
 * no function of their own. The layouts are therefore fixed; the binary form stores several of
 * these records as they lie in memory.
 */
#ifndef TZC_NUR_H
#define TZC_NUR_H

#include "tzc/dumper.h"
#include "tzc/nur/code.h"

/* ---------------------------------------------------------------- the shader */

#define NUR_SHADER_MAGIC 0x5244534eu /* "NSDR" */
#define NUR_LOCATION_LIST_COUNT 36
#define NUR_LEVEL_COUNT 9

/* How far a shader is compiled. */
typedef enum NUR_Level {
    NUR_LEVEL_HIGH = 1, /* as the front end hands it over */
    NUR_LEVEL_HIGH_EXPANDED = 2,
    NUR_LEVEL_HIGH_LOWERED = 3,
    NUR_LEVEL_MIDDLE = 4,
    NUR_LEVEL_MIDDLE_LOWERED = 5,
    NUR_LEVEL_LOW = 6,
    NUR_LEVEL_LOW_LOWERED = 7,
    NUR_LEVEL_MACHINE = 8,
} NUR_Level;

typedef enum NUR_ClientKind {
    NUR_CLIENT_UNKNOWN = 0,
    NUR_CLIENT_D3D = 1,
    NUR_CLIENT_ES11 = 2,
    NUR_CLIENT_ES20 = 3,
    NUR_CLIENT_ES30 = 4,
    NUR_CLIENT_ES31 = 5,
    NUR_CLIENT_ES32 = 6,
    NUR_CLIENT_GL = 7,
    NUR_CLIENT_VG = 8,
    NUR_CLIENT_CL = 9,
    NUR_CLIENT_VK = 10,
    NUR_CLIENT_KIND_COUNT = 11,
} NUR_ClientKind;

typedef enum NUR_ShaderKind {
    NUR_SHADER_UNKNOWN = 0,
    NUR_SHADER_VERTEX = 1,
    NUR_SHADER_FRAGMENT = 2,
    NUR_SHADER_PRECOMPILED = 3,
    NUR_SHADER_COMPUTE = 4,
    NUR_SHADER_TC = 5, /* tessellation control */
    NUR_SHADER_TE = 6, /* tessellation evaluation */
    NUR_SHADER_GEOMETRY = 7,
    NUR_SHADER_LIBRARY = 8,
    NUR_SHADER_KIND_COUNT = 9,
} NUR_ShaderKind;

/* The two letters of the API that the shader was written for. */
#define NUR_API_ES 0x5345u
#define NUR_API_CL 0x4c43u
#define NUR_API_VG 0x4756u

typedef enum NUR_ShaderFlag {
    NUR_SHADERFLAG_LEGACY_BIT0 = 0x1, /* this and the next are a legacy shader's, and not read */
    NUR_SHADERFLAG_LEGACY_BIT1 = 0x2,
    NUR_SHADERFLAG_SEPARATE_PROGRAM = 0x4, /* linked without its neighbouring stages */
    NUR_SHADERFLAG_READS_INVOCATION_ID = 0x10,
    NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN = 0x20,
    NUR_SHADERFLAG_SAMPLER_INDEXING = 0x40,
    NUR_SHADERFLAG_HIGHP_OUTPUT_ARRAY = 0x80, /* an output is an array of high precision */
    NUR_SHADERFLAG_BOUNDED_BY_GROUP = 0x100, /* has a barrier: all of a work group runs at a time */
    NUR_SHADERFLAG_SSA = 0x800,              /* the library's own, with PHI */
    NUR_SHADERFLAG_FRONT_END_SSA = 0x1000,   /* has SPV_PHI; set with the room for its values */
    NUR_SHADERFLAG_RESTARTS_STRIPS = 0x4000, /* a geometry shader begins new ones */
    NUR_SHADERFLAG_SAMPLE_VALUES = 0x8000, /* a register holds its sample's id, position or mask */
    NUR_SHADERFLAG_POINT_COORD_FROM_GS = 0x10000, /* the geometry stage comes directly before */
    NUR_SHADERFLAG_PRIMITIVE_ID_FROM_GS = 0x20000,
    NUR_SHADERFLAG_SAMPLE_RATE = 0x40000,       /* runs once for each sample */
    NUR_SHADERFLAG_POST_PASS = 0x80000,         /* gets the code of ztLINK_FRAGMENT_POST_PASS */
    NUR_SHADERFLAG_PER_PATCH_LAYOUT = 0x100000, /* the driver gives inputVertexCount, not code */
    NUR_SHADERFLAG_COMPACT_PATCH_IO = 0x200000, /* at most 4 vertices on either side of the patch */
    NUR_SHADERFLAG_LOCAL_MEMORY = 0x400000,     /* shared variables lie in the chip's own memory */
    NUR_SHADERFLAG_LOCAL_ATOMICS = 0x800000,    /* atomics on these, which not every chip has */
    NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS = 0x2000000,    /* skipMiddleLevelCleanups of the compile */
    NUR_SHADERFLAG_KERNEL_REQUEST = 0x4000000,        /* compiled with TZC_COMPILE_KERNEL_FLAG */
    NUR_SHADERFLAG_BOUNDED_BY_GROUP_TOO = 0x10000000, /* its private memory asks for the same */
    NUR_SHADERFLAG_COMPONENT_PACKING = 0x20000000,    /* attributes share locations: attrLocLists */
} NUR_ShaderFlag;

typedef enum NUR_ShaderFlag2 {
    NUR_SHADERFLAG2_INPUTS_SHARE_LOCATIONS = 0x1, /* each with components of its own */
    NUR_SHADERFLAG2_OUTPUTS_SHARE_LOCATIONS = 0x2,
    NUR_SHADERFLAG2_GROUP_ID_OFFSET = 0x4, /* the driver gives one, which is added */
    NUR_SHADERFLAG2_NO_DUMP = 0x8,
    NUR_SHADERFLAG2_USES_DSY = 0x10,
    NUR_SHADERFLAG2_ROBUST_ADDRESSES = 0x20,
    NUR_SHADERFLAG2_FLAT_INVOCATION_INDEX = 0x40,
} NUR_ShaderFlag2;

/* A part of an output that transform feedback captures. */
typedef struct NUR_FeedbackRegInfo {
    uint32_t symbolId; /* this, byteSize and items are only copied and saved */
    uint32_t byteSize;
    int32_t itemCount; /* registers that are captured, from the first on */
    uint32_t reserved;
    uint64_t* items;
} NUR_FeedbackRegInfo;

/* What transform feedback captures. docs/driver.md has an example. */
typedef struct NUR_TransformFeedbackInfo {
    NUR_IdList* varyings; /* ids of the outputs, one behind the other; null for none */
    int32_t bufferMode;   /* 0: up to NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER; 1: a buffer for each */
    uint32_t reserved0;
    NUR_ValueList* regInfos; /* a NUR_FeedbackRegInfo for each; null when all are captured whole */
    union {                  /* these and bufferCount are only copied and saved */
        uint32_t stride;     /* with bufferMode 0 */
        uint32_t* strides;   /* else one for each buffer */
    };
    uint32_t bufferCount;
    uint32_t reserved1;
} NUR_TransformFeedbackInfo;

/* The size of the work group, or how a primitive is put together. */
typedef union NUR_StageLayout {
    struct {
        uint32_t groupSize[3];
        uint32_t isGroupSizeDeclared;
        uint32_t isGroupSizeAdjusted; /* a compile has chosen defaultGroupSize */
        uint32_t defaultGroupSize;    /* items of a group whose size is not declared */
        uint16_t cutFactors[3];       /* by which the work group was made smaller */
        uint16_t reserved;
    } compute;
    struct {
        /* bits 0-3 domain, 4-6 spacing, 7-9 order, 10-11 point mode */
        uint16_t code;
        uint16_t reserved0;
        uint32_t outputVertexCount;
        uint32_t inputVertexCount;
        uint32_t isOutputVerticesRead;
        uint32_t reserved1;
    } tess;
    struct {
        uint32_t invocations;
        uint32_t maxVertices;
        uint32_t inputPrimitive;
        uint32_t outputPrimitive;
    } geometry;
    uint32_t words[8];
} NUR_StageLayout;

/* Instructions that belong to no function; only saving, loading and copying touch them. */
typedef struct NUR_InstGroup {
    int32_t capacity;
    uint32_t reserved0;
    uint32_t count;
    int32_t* values;
    NUR_Inst* insts;
} NUR_InstGroup;

/* What the passes of one compile tell each other. Nothing here is saved. */
typedef struct NUR_CompileState {
    uint32_t isNewRegAlloc; /* registers are allocated in NUR, not by the legacy generator */
    uint32_t patchId;       /* of the application; see TZC_COMPILE_PARAM */
    uint32_t previousKind;  /* NUR_ShaderKind of the stages that it is linked to; 0 none */
    uint32_t nextKind;
    uint32_t isIoLaidOut; /* inputs and outputs have their indices and their places in memory */
    uint32_t inputVerticesRead;     /* by a geometry shader: the highest constant index + 1 */
    uint32_t addressRegId;          /* not used */
    uint32_t isSharedMemoryRebased; /* the chip gives each group the address of its memory */
    uint32_t concurrentItems;       /* work items that run at the same time */
    uint32_t nextDuplicate;         /* numbers the copies of variables */
    uint32_t nextLabelDuplicate;
} NUR_CompileState;

struct NUR_Shader {
    uint32_t magic;
    uint32_t clientKind; /* NUR_ClientKind */
    uint32_t id;
    uint32_t constUniformCount; /* numbers the constant uniforms */
    uint32_t legacyWord;        /* ztSHADER.ltcUniformNameCount, for the way back */
    uint32_t registerBase;      /* only copied and saved */
    uint32_t nextVirReg;        /* the number for a new register */
    uint32_t tempCount;
    struct TZC_DUMP_OPTIONS* dumpOptions; /* not owned */
    uint32_t level;                       /* NUR_Level */
    uint32_t kind;                        /* NUR_ShaderKind */
    uint32_t flags;                       /* NUR_ShaderFlag */
    uint32_t flags2;                      /* NUR_ShaderFlag2 */
    uint16_t clientApi;
    uint16_t clientApiHigh;
    uint32_t apiVersion;        /* major << 24 | minor << 16 */
    uint32_t constUboIndex;     /* of the block for constants that find no register; as the next */
    uint32_t defaultUboIndex;   /* in the list of uniform blocks; 0xffffffff none */
    uint32_t defaultUboWord;    /* only copied and saved, as all that have no better name */
    uint32_t privateMemorySize; /* bytes for each work item, */
    uint32_t localMemorySize;   /* and for each work group */
    uint32_t sourceEntryCount;
    uint32_t (*sourceEntries)[4];
    uint32_t constMemorySize;
    uint8_t* constMemory;

    NUR_IdList attributes;
    /* Each LocLists has NUR_LOCATION_LIST_COUNT lists, or is NULL: here of attributes of OpenGL ES
     * 2.0 that share components, and in the other two of variables that name a component. */
    NUR_IdList* attrLocLists;
    NUR_IdList* inputLocLists;
    NUR_IdList outputs;
    NUR_IdList* outputLocLists;
    NUR_IdList outputRegs; /* register symbols of the outputs */
    NUR_IdList perPatchInputs;
    NUR_IdList perPatchOutputs;
    NUR_IdList perPatchOutputRegs;
    NUR_IdList extraIds; /* this and extraIds2 are only copied and saved */
    NUR_IdList uniforms;
    uint32_t isSamplerOffsetMode; /* a link has divided the sampler slots among the stages */
    int32_t samplerBase;          /* and this stage has those from here on */
    uint32_t baseSamplerId;       /* stands for slot 0, where the code computes the slot */
    int32_t baseSamplerReg;       /* not read */
    NUR_StageLayout layout;
    NUR_IdList globals;
    NUR_IdList sharedVariables;
    NUR_IdList uniformBlocks;
    NUR_IdList storageBlocks;
    NUR_IdList ioBlocks;
    NUR_IdList extraIds2;
    NUR_InstGroup instGroup;
    uint32_t storageBlockWord;
    NUR_TransformFeedbackInfo transformFeedback;
    uint32_t sourceTextSize;
    uint8_t* sourceText;                    /* scrambled in files */
    uint32_t fragOutUsage;                  /* handed on to the driver, as is lastFragData */
    uint32_t instUsage[3][NUR_LEVEL_COUNT]; /* of memory, control flow and textures */
    uint32_t hasKill;
    uint32_t usesDsx;
    uint32_t usesDsy;
    uint32_t hasBarrier;
    uint32_t isEarlyFragTest;
    uint32_t lastFragData;
    uint32_t isConstSpilled; /* constants lie in the block of constUboIndex */
    uint32_t spillUavIndex;  /* of the memory for spilled registers, in the profile's uavMapping */
    uint32_t concurrentGroups; /* work groups that run at the same time */
    uint32_t groupsPerCore;    /* those that one group of cores has */
    uint32_t dual16Mode;       /* runs two threads at a time, with 16 bits for each */
    uint32_t dual16Threshold;  /* when set, no ratio of instructions speaks against the mode */
    uint32_t isLibrary;        /* not saved */

    TZC_BLOCK_TABLE stringTable;
    TZC_BLOCK_TABLE typeTable;
    TZC_BLOCK_TABLE constTable;
    TZC_BLOCK_TABLE symbalTable;
    NUR_SymAliasTable* symAliasTable;
    TZC_BLOCK_TABLE instTable;
    TZC_HASH_TABLE virRegTable;    /* register number -> symbol id */
    TZC_BI_LIST functions;         /* nodes that hold a NUR_Function */
    NUR_Function* currentFunction; /* the one at hand while the shader is saved or loaded */
    NUR_Function* mainFunction;    /* the stage begins here */
    NUR_Function* entryFunction;   /* main calls it first, to set global variables; not read */
    TZC_BI_LIST kernelFunctions;
    NUR_Function* kernelFunction; /* the one that main calls; main itself, once it is inlined */
    uint32_t kernelNameId;

    TZC_PMP pool;
    TZC_DUMPER* dumper;

    /* set by the register and uniform allocators */
    uint32_t hwRegCount;
    uint32_t isRegsAllocated;
    uint32_t isUnifiedUniforms;   /* the stages agree where each uniform lies */
    uint32_t isUniformsAllocated; /* each uniform has its place; a new one clears this */
    uint32_t isUnifiedSamplers;
    uint32_t isSamplerRemapped; /* some sampler has another slot than it asked for */
    uint32_t stageInfoReg;      /* of the hardware's inputs to a tessellation or geometry stage */
    uint32_t stageInfoChannel;
    uint32_t isRegSpilled;    /* some values lie in memory */
    uint32_t specialInputReg; /* has the sample's id, position and mask */
    uint32_t specialInputChannel;
    uint32_t spillSize;          /* bytes of the memory for them */
    uint32_t positionUsage[4];   /* channels of gl_Position that a fragment shader reads */
    uint32_t pointCoordUsage[4]; /* and of gl_PointCoord */
    uint64_t legacyWord64;

    struct TZC_COMPILE_PARAM* compileParam; /* the request under way; not owned */
    struct TZC_SHADER_RES_ALLOC* resAlloc;
    struct TZC_SHADER_RESOURCE_LAYOUT* resourceLayout; /* the request's; not owned */
    struct TZC_DI_CONTEXT* debugInfo;                  /* not owned */
    NUR_CompileState* state;
};

/* ---------------------------------------------------------------- bindings */

/* A resource's place in the API's numbering. */
typedef struct TZC_PROG_VK_BINDING {
    uint32_t type; /* TZC_DESCRIPTOR_TYPE of tzc/nur/query.h */
    uint32_t set;
    uint32_t binding;
    uint32_t arraySize;
} TZC_PROG_VK_BINDING;

#ifdef __cplusplus
TZC_LAYOUT(NUR_TransformFeedbackInfo, 40);
static_assert(sizeof(NUR_Shader) <= 1616, "callers allocate this many bytes for a shader");
#endif

#endif
