/* The legacy shader object: one stage, one program of OpenCL kernels or one library of functions,
 * as the OpenGL ES, OpenGL and OpenCL front ends build it.
 *
 * ztSHADER_Construct makes it and ztSHADER_Destroy releases it with everything it owns. Arrays are
 * an allocated size, a count and pointers to records; a slot may be empty. */
#ifndef TZC_LEGACY_SHADER_H
#define TZC_LEGACY_SHADER_H

#include "tzc/caps.h"
#include "tzc/legacy/block.h"
#include "tzc/legacy/code.h"
#include "tzc/legacy/function.h"
#include "tzc/legacy/io.h"
#include "tzc/legacy/types.h"
#include "tzc/legacy/uniform.h"
#include "tzc/legacy/variable.h"

TZC_BEGIN_DECLS

struct TZC_DI_CONTEXT;
struct ztLIB_LINK_MAP;

/* ztSHADER.type. A compute shader is of a graphics API, and CL a program of OpenCL kernels. */
enum {
    ztSHADER_TYPE_VERTEX = 1,
    ztSHADER_TYPE_FRAGMENT = 2,
    ztSHADER_TYPE_COMPUTE = 3,
    ztSHADER_TYPE_CL = 4,
    ztSHADER_TYPE_PRECOMPILED = 5,
    ztSHADER_TYPE_LIBRARY = 6,
    ztSHADER_TYPE_TCS = 9,
    ztSHADER_TYPE_TES = 10,
    ztSHADER_TYPE_GEOMETRY = 11,
};

/* ztSHADER.flags */
enum {
    /* This, 8 and 2000 are copied between legacy and NUR shaders, and not read. */
    ztSHADER_FLAG_FROM_NUR_1 = 0x1,
    ztSHADER_FLAG_HW_REGISTERS = 0x2,    /* temp indices are hardware registers already */
    ztSHADER_FLAG_UNIFORMS_MAPPED = 0x4, /* they keep the places that an earlier link chose */
    ztSHADER_FLAG_FROM_NUR_8 = 0x8,
    ztSHADER_FLAG_VERTEX_ID = 0x10,
    ztSHADER_FLAG_INSTANCE_ID = 0x20,
    ztSHADER_FLAG_NEEDS_BUILTINS = 0x40, /* the next link adds the library of built-in functions */
    ztSHADER_FLAG_EXTERN_FUNCTIONS = 0x80,
    ztSHADER_FLAG_EXTERN_VARIABLES = 0x100,
    ztSHADER_FLAG_NEEDS_CENTROID = 0x200,
    ztSHADER_FLAG_FIXED_ENTRY_TEMPS = 0x400, /* entry parts of kernels work in temps 0 to 7 */
    /* A link gives each work group its part of the memory for shared variables. */
    ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY = 0x800,
    ztSHADER_FLAG_NEEDS_INT64 = 0x1000, /* a kernel with 64-bit integers: builders set it */
    ztSHADER_FLAG_TO_NUR_2000 = 0x2000,
    ztSHADER_FLAG_KEEP_RESULTS = 0x4000,       /* also those that nobody reads */
    ztSHADER_FLAG_CHIP_SHARED_MEMORY = 0x8000, /* shared variables lie in the chip's own memory */
    ztSHADER_FLAG_TWO_SIDED = 0x10000,         /* back faces take the back colors */
    ztSHADER_FLAG_CLAMP_COLORS = 0x20000,      /* to 0 to 1, where the shader writes them */
    ztSHADER_FLAG_LONG_DIRECTIVE = 0x40000,    /* has a directive of ztPATCH_CL_LONG_ULONG */
    ztSHADER_FLAG_LINKED = 0x80000,
    ztSHADER_FLAG_LOADED_KERNEL = 0x100000,
    ztSHADER_FLAG_INVARIANT_OUTPUTS = 0x200000, /* those that are added from now on */
    ztSHADER_FLAG_LIBRARY_CONSTANTS = 0x400000, /* it took uniforms in a library's memory */
    ztSHADER_FLAG_HAS_MAIN = 0x800000,          /* the front end's: ztSHADER_MergeShader needs it */
    ztSHADER_FLAG_GROUP_ID_OFFSET = 0x1000000,  /* an offset is added to the work group id */
    ztSHADER_FLAG_QUERIES_IMAGES = 0x2000000,
    ztSHADER_FLAG_LINKED_ALONE = 0x4000000, /* with ztLINK_SEPARATE_STAGES */
    ztSHADER_FLAG_MERGED = 0x8000000,       /* an object whose functions another one has taken */
    ztSHADER_FLAG_FLOAT_ATTRIBUTES = 0x10000000, /* integers too arrive as floats */
    ztSHADER_FLAG_ALONE_ROBUST = 0x20000000,     /* and with ztLINK_ROBUST_ACCESS */
    ztSHADER_FLAG_ALONE_AT_LEVEL_0 = 0x40000000, /* and at that level */
};

/* ztSHADER.clientApiVersion */
typedef enum ztCLIENT_API {
    ztCLIENT_D3D = 1,
    ztCLIENT_ES11 = 2,
    ztCLIENT_ES20 = 3,
    ztCLIENT_ES30 = 4,
    ztCLIENT_ES31 = 5,
    ztCLIENT_ES32 = 6,
    ztCLIENT_GL = 7,
    ztCLIENT_VG = 8,
    ztCLIENT_CL = 9,
    ztCLIENT_VK = 10,
} ztCLIENT_API;

/* The low half of ztSHADER.compilerType: two letters. */
typedef enum ztLANGUAGE {
    ztLANGUAGE_ES = 'E' | 'S' << 8,
    ztLANGUAGE_GL = 'G' | 'L' << 8,
    ztLANGUAGE_CL = 'C' | 'L' << 8,
    ztLANGUAGE_DX = 'D' | 'X' << 8,
    ztLANGUAGE_VG = 'V' | 'G' << 8,
} ztLANGUAGE;

/* The version is that of the language: (3, 2) for ES 3.2, and (4, 4) for GLSL 4.40. */
#define ztCOMPILER_TYPE(language, shaderType) ((uint32_t)(language) | (uint32_t)(shaderType) << 16)
#define ztCOMPILER_VERSION(major, minor) ((uint32_t)(major) << 24 | (uint32_t)(minor) << 16)

/* ztSHADER.builtinProgram; 0 to 3 choose a built-in program in place of a fragment shader. */
#define ztNO_BUILTIN_PROGRAM 4u
/* A word of the geometry layout that the source leaves open. Then there is one invocation; a link
 * needs the others. */
#define ztLAYOUT_UNDECLARED 0xffffffffu

/* ztSHADER.codeIndexLists, by temp. The second lists load-time constants by uniform. */
enum {
    ztLIST_MATRIX_PRODUCTS = 0,
    ztLIST_SPLIT_MATRICES = 1,
};

#define ztSHADER_MAGIC 0x52444853u /* "SHDR" */
#define ztSHADER_LABEL_BUCKETS 32

typedef struct ztGEOMETRY_LAYOUT {
    uint32_t invocations;
    uint32_t maxVertices;
    uint32_t inputPrimitive; /* NUR_GEOMETRY_* of tzc/nur/setters.h, and not TZC_GS_INPUT_* */
    uint32_t outputPrimitive;
} ztGEOMETRY_LAYOUT;

/* What the source declares for its stage; one member is in use, by type. */
typedef union ztSTAGE_LAYOUT {
    struct {
        uint32_t localSize[3];
        uint32_t isSizeDeclared;
    } compute;
    struct {
        uint32_t outputVertices;
        ztUNIFORM* inputVertices;
    } tcs;
    struct {
        uint32_t primitiveMode; /* NUR_TESS_* of tzc/nur/setters.h, like the next two */
        uint32_t vertexSpacing;
        uint32_t ordering;
        uint32_t pointMode;
    } tes;
    ztGEOMETRY_LAYOUT geometry;
} ztSTAGE_LAYOUT;

struct ztSHADER {
    uint32_t magic;
    uint32_t clientApiVersion;        /* ztCLIENT_API */
    uint32_t id;                      /* from the process-wide counter; 0 is no shader's */
    uint32_t shaderId;                /* the driver's own */
    uint32_t constVectorUniformCount; /* this and the next number the uniforms of their kind */
    uint32_t ltcUniformNameCount;
    uint32_t tempRegCount;
    uint32_t sharedTempCount;      /* temps that all kernels of a program have in common */
    uint32_t defaultUBO;           /* -CREATEDEFAULTUBO is to make a block of the uniforms */
    int32_t defaultUboIndex;       /* of "#DefaultUBO", or -1 */
    int32_t constantUboIndex;      /* of "#ConstantUBO...", or -1 */
    uint32_t constantUboRegisters; /* registers of constants in that block */
    void* constantUboData;
    uint32_t constantUboPassBytes;  /* of it, from NUR's passes; the legacy generator adds more */
    uint32_t compilerType;          /* ztCOMPILER_TYPE */
    uint32_t compilerVersion;       /* ztCOMPILER_VERSION */
    uint32_t type;                  /* ztSHADER_TYPE_* */
    uint32_t flags;                 /* ztSHADER_FLAG_* */
    uint32_t maxKernelFunctionArgs; /* and the number of the first uniform */
    uint32_t kernelWord;            /* not read: it only travels with the shader */
    uint32_t constantMemorySize;
    void* constantMemory;
    uint32_t privateMemorySize;
    uint32_t localMemorySize;
    uint32_t typeNameBufferSize;
    char* typeNameBuffer;

    uint32_t attributeArraySize;
    uint32_t attributeCount;
    ztATTRIBUTE** attributes;
    uint32_t builtinInputCount;
    ztATTRIBUTE* builtinInputs[2]; /* gl_VertexID and gl_InstanceID, made on demand */

    uint32_t uniformArraySize;
    uint32_t uniformCount;
    uint32_t uniformMappingLevel; /* how many links gave uniforms registers; see mappingLevel */
    ztUNIFORM** uniforms;
    uint32_t samplerIndex; /* next free one */
    uint32_t uniformBlockArraySize;
    uint32_t uniformBlockCount;
    uint32_t uniformBlockWord; /* not read */
    ztUNIFORM_BLOCK** uniformBlocks;

    uint32_t inputLocationArraySize;
    uint32_t inputLocationCount;
    int32_t* inputLocations;
    uint32_t outputLocationArraySize;
    uint32_t outputLocationCount;
    int32_t* outputLocations;
    uint32_t locationWords[4]; /* not read */

    uint32_t outputArraySize;
    uint32_t outputCount;
    ztOUTPUT** outputs;
    uint32_t variableArraySize;
    uint32_t variableCount;
    ztVARIABLE** variables;
    uint32_t storageBlockArraySize;
    uint32_t storageBlockCount;
    ztSTORAGE_BLOCK** storageBlocks;
    uint32_t frontEndWord; /* the front end's, as the next: they only travel with the shader */
    uint16_t frontEndHalf;
    uint32_t ioBlockArraySize;
    uint32_t ioBlockCount;
    ztIO_BLOCK** ioBlocks;

    uint32_t functionArraySize;
    uint32_t functionCount;
    ztFUNCTION** functions;
    ztFUNCTION* currentFunction;
    uint32_t kernelFunctionArraySize;
    uint32_t kernelFunctionCount;
    ztKERNEL_FUNCTION** kernelFunctions;
    ztKERNEL_FUNCTION* currentKernelFunction; /* the open one, and later the loaded one */
    uint32_t functionLabelCount;              /* given out so far */

    ztSTAGE_LAYOUT layout;
    /* Of a control shader: how many vertices the application's patches have, which counts with
     * tcsInputVerticesPatched. Of a compute shader: whether workGroupSize was changed. */
    uint32_t inputPatchVertices;
    uint32_t workGroupSize; /* invocations to compile for, if the source declares no size */
    uint16_t workGroupCutFactors[3]; /* how much smaller the work group was made, in x, y and z */

    uint32_t codeCount;                      /* slots of `code` */
    uint32_t lastInstruction;                /* the one being built; once it is closed, the count */
    uint32_t instructionState;               /* ztBUILD_STATE */
    ztLABEL* labels[ztSHADER_LABEL_BUCKETS]; /* by id modulo the count */
    uint32_t labelLimit;                     /* above all ids in there but those of functions */
    ztSL_INSTRUCTION* code;
    int32_t* instructionMoveMap; /* the last user of each LOAD, or -1 */

    /* Load-time constants, which the driver computes. */
    uint32_t ltcUniformCount;          /* those that get a value */
    uint32_t ltcUniformBegin;          /* position of the first */
    ztINDEX_LIST* ltcCodeUniformIndex; /* by expression: the number of its uniform */
    uint32_t ltcInstructionCount;
    ztSL_INSTRUCTION* ltcExpressions;
    ztOPT_LTC_VALUE* ltcValues;      /* by uniform, those that are known when linking */
    uint32_t positionZFromW;         /* the position gets its z from w */
    ztINDEX_LIST* codeIndexLists[2]; /* ztLIST_* */
    uint32_t optimizationOption;     /* ztOPTIMIZE_* */

    uint32_t feedbackVaryingCount;
    ztFEEDBACK_VARYING* feedbackVaryings;
    uint32_t feedbackBufferMode;
    ztFEEDBACK_INFO* feedbackInfos; /* from here on the linker's; one for each varying */
    ztUNIFORM* feedbackStateUniform;
    ztUNIFORM* feedbackBufferUniform;   /* when all varyings go to one buffer */
    ztUNIFORM** feedbackBufferUniforms; /* else that of each varying, in an owned array */
    int32_t feedbackWord;               /* -1; not read */
    uint32_t feedbackVertexSize;        /* in bytes, over all varyings */

    uint32_t sourceSize;
    char* source;
    struct ztLIB_LINK_MAP* libLinkMaps;
    uint32_t builtinProgram;  /* constants may go into a block only at ztNO_BUILTIN_PROGRAM */
    uint32_t dual16Mode;      /* not 0: the linked code runs two pixels to a thread */
    uint32_t dual16Threshold; /* not 0: it shall, whatever that costs */
    uint32_t hwRegisterCount;
    uint32_t scratchRegisterCount; /* they follow those */
    uint32_t clipDistanceWord;     /* goes to the driver as ztHINTS.vsClipDistances */
    uint32_t disableEZ;            /* the driver must not test the depth early */
    uint32_t blendModeQualifier;   /* ztBLEND_* */
    uint32_t earlyFragTest;        /* the source asks for an early test */
    uint32_t usesLastFragData;
    uint32_t tcsInputVerticesPatched; /* see ztCreateTcsInputMismatch */
    ztSTATUS notStagesRelatedLinkError;
    struct TZC_DI_CONTEXT* debugInfo;
    uint32_t fragOutUsage;         /* 0 to 2, handed on to the driver */
    uint32_t patchInsertCounts[2]; /* not read */
};

/* Slots of ztSHADER_INFO.builtinSlot that the record's own flags are about. */
enum {
    ztINFO_SLOT_POSITION = 0,
    ztINFO_SLOT_POINT_SIZE = 1,
    ztINFO_SLOT_COLOR = 2,
    ztINFO_SLOT_FRONT_FACING = 3,
    ztINFO_SLOT_POINT_COORD = 4,
    ztINFO_SLOT_POSITION_W = 5,
    ztINFO_SLOT_DEPTH = 6,
    ztINFO_SLOT_VERTEX_ID = 8,
    ztINFO_SLOT_INSTANCE_ID = 9,
    ztINFO_SLOT_SUBSAMPLE_DEPTH = 20,
    ztINFO_SLOT_COUNT = 38,
};

/* A summary of a shader. The caller clears it first. */
typedef struct ztSHADER_INFO {
    uint32_t opcodeCount[ztSL_OPCODE_COUNT];
    int32_t builtinSlot[ztINFO_SLOT_COUNT]; /* an input's index, or the temp of anything else */
    uint32_t reserved195[4];
    uint32_t usesVertexIdTemp;
    uint32_t usesInstanceIdTemp;
    uint32_t usesDepthTemp;
    uint32_t readsPositionInput;
    uint32_t readsFrontFacingInput;
    uint32_t usesSubsampleDepthTemp;
    uint32_t forbidsDual16; /* the caller forbids two pixels to a thread */
    uint32_t usesHighPrecision;
    uint32_t usesIntegerTarget;
    uint32_t reserved208;
    uint32_t instructionEstimate; /* the caller's estimate of machine instructions */
} ztSHADER_INFO;

/* The getters' outputs may be null. A shader is destroyed once, as tzc/shader_api.h says. */
TZC_API ztSTATUS ztSHADER_Construct(uint32_t type, ztSHADER** shader);
TZC_API ztSTATUS ztSHADER_Destroy(ztSHADER* shader);
/* The id of the next shader; AlignId first moves it on to 1 modulo 16. */
TZC_API uint32_t ztSHADER_NextId(void);
TZC_API uint32_t ztSHADER_AlignId(void);
TZC_API ztSTATUS ztSHADER_SetShaderID(ztSHADER* shader, uint32_t id);
TZC_API ztSTATUS ztSHADER_GetShaderID(const ztSHADER* shader, uint32_t* id);
TZC_API ztSTATUS ztSHADER_GetType(const ztSHADER* shader, uint32_t* type);

/* Two words: compilerType and compilerVersion, as ztCOMPILER_TYPE and ztCOMPILER_VERSION make them.
 * Without them the language is ES 1.1, in which the outputs of a vertex shader have no locations. A
 * plain 320 counts as older than ES 3.0, and a link warns of it. */
TZC_API ztSTATUS ztSHADER_SetCompilerVersion(ztSHADER* shader, const uint32_t* words);
TZC_API ztSTATUS ztSHADER_GetCompilerVersion(ztSHADER* shader, uint32_t** words);
TZC_API ztSTATUS ztSHADER_SetClientApiVersion(ztSHADER* shader, uint32_t client);
TZC_API uint32_t ztSHADER_IsESCompiler(const ztSHADER* shader);
TZC_API uint32_t ztSHADER_IsOGLCompiler(const ztSHADER* shader);
TZC_API uint32_t ztSHADER_IsES11Compiler(const ztSHADER* shader);
TZC_API uint32_t ztSHADER_IsES30Compiler(const ztSHADER* shader);
TZC_API uint32_t ztSHADER_IsES31Compiler(const ztSHADER* shader);
TZC_API uint32_t ztSHADER_IsES32Compiler(const ztSHADER* shader);
/* ES from 3.0 to 3.2, or DX. */
TZC_API uint32_t ztSHADER_IsTorveCompiler(const ztSHADER* shader);

TZC_API ztSTATUS ztSHADER_SetFlag(ztSHADER* shader, uint32_t mask);
TZC_API ztSTATUS ztSHADER_ResetFlag(ztSHADER* shader, uint32_t mask);
/* No uniform moves to memory by this. Links at levels 1 and 2 see to that themselves where
 * registers run short, and at level 0 all uniforms need some. */
TZC_API ztSTATUS ztSHADER_SetDefaultUBO(ztSHADER* shader, uint32_t value);
/* 1 stands for ztOPTIMIZE_DEFAULT. */
TZC_API ztSTATUS ztSHADER_SetOptimizationOption(ztSHADER* shader, uint32_t option);
TZC_API ztSTATUS ztSHADER_SetDisableEZ(ztSHADER* shader, uint32_t value);
TZC_API ztSTATUS ztSHADER_GetDisableEZ(const ztSHADER* shader, uint32_t* value);
/* Leaves all but fragment shaders as they are. */
TZC_API ztSTATUS ztSHADER_SetEarlyFragTest(ztSHADER* shader, uint32_t value);
TZC_API ztSTATUS ztSHADER_GetEarlyFragTest(const ztSHADER* shader, uint32_t* value);
TZC_API ztSTATUS ztSHADER_SetNotStagesRelatedLinkError(ztSHADER* shader, ztSTATUS error);
TZC_API ztSTATUS ztSHADER_GetNotStagesRelatedLinkError(const ztSHADER* shader, ztSTATUS* error);
/* Takes 0 to 2. */
TZC_API void ztSHADER_SetFragOutUsage(ztSHADER* shader, uint32_t usage);
/* The shader owns the context from then on. */
TZC_API ztSTATUS ztSHADER_SetDebugInfo(ztSHADER* shader, struct TZC_DI_CONTEXT* context);
TZC_API struct TZC_DI_CONTEXT* ztSHADER_GetDebugInfo(const ztSHADER* shader);

TZC_API ztSTATUS ztSHADER_SetMaxKernelFunctionArgs(ztSHADER* shader, uint32_t count);
TZC_API ztSTATUS ztSHADER_SetPrivateMemorySize(ztSHADER* shader, uint32_t size);
TZC_API ztSTATUS ztSHADER_GetPrivateMemorySize(const ztSHADER* shader, uint32_t* size);
/* Of a kernel. The shared variables of a compute shader have a storage block with a byteSize. */
TZC_API ztSTATUS ztSHADER_SetLocalMemorySize(ztSHADER* shader, uint32_t size);
TZC_API ztSTATUS ztSHADER_GetLocalMemorySize(const ztSHADER* shader, uint32_t* size);
/* The bytes are copied. AddConstantMemorySize appends them; the other two replace. */
TZC_API ztSTATUS ztSHADER_SetConstantMemorySize(ztSHADER* shader, uint32_t size, const void* bytes);
TZC_API ztSTATUS ztSHADER_AddConstantMemorySize(ztSHADER* shader, uint32_t size, const void* bytes);
TZC_API ztSTATUS ztSHADER_AddTypeNameBuffer(ztSHADER* shader, uint32_t size, const char* bytes);
TZC_API ztSTATUS ztSHADER_GetConstantMemorySize(const ztSHADER* shader, uint32_t* size,
                                                void** bytes);

/* Invocations in all; at least 1. */
TZC_API ztSTATUS ztSHADER_GetWorkGroupSize(const ztSHADER* shader, uint32_t* size);
TZC_API ztSTATUS ztSHADER_GetTCSPatchOutputVertices(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetTCSPatchInputVertices(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetTCSInputVerticesUniform(const ztSHADER* shader, ztUNIFORM** uniform);
TZC_API ztSTATUS ztSHADER_GetTESPrimitiveMode(const ztSHADER* shader, uint32_t* mode);
TZC_API ztSTATUS ztSHADER_GetTESVertexSpacing(const ztSHADER* shader, uint32_t* spacing);
TZC_API ztSTATUS ztSHADER_GetTESOrdering(const ztSHADER* shader, uint32_t* ordering);
TZC_API ztSTATUS ztSHADER_GetTESPointMode(const ztSHADER* shader, uint32_t* mode);
TZC_API ztSTATUS ztSHADER_GetTESPatchInputVertices(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetGSLayout(const ztSHADER* shader, ztGEOMETRY_LAYOUT* layout);
TZC_API ztSTATUS ztSHADER_GetInstructionCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetLocationCount(const ztSHADER* shader, uint32_t isInput,
                                           uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetLocation(const ztSHADER* shader, uint32_t index, uint32_t isInput,
                                      int32_t* location);

/* Fails when an instruction names its target as a source, as code may that was never linked. */
TZC_API ztSTATUS ztSHADER_CheckValidity(const ztSHADER* shader);
TZC_API uint32_t ztSHADER_Has64BitOperation(const ztSHADER* shader);
/* Sets *clipW for one known pair of sources, which draws at the far plane. */
TZC_API ztSTATUS ztSHADER_CheckClipW(const char* vertexSource, const char* fragmentSource,
                                     uint32_t* clipW);
/* Whether a fragment shader may run two pixels to a thread. Without a record it collects one. */
TZC_API uint32_t ztSHADER_IsDual16Shader(const ztSHADER* shader, const ztSHADER_INFO* info);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(ztSHADER_INFO) == 840 && offsetof(ztSHADER_INFO, usesVertexIdTemp) == 199 * 4);
static_assert(offsetof(ztSHADER, compilerVersion) == offsetof(ztSHADER, compilerType) + 4);
#endif

#endif
