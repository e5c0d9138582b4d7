/* The legacy shader object: one stage, one program of OpenCL kernels or one library of functions,
 * as the OpenGL ES, OpenGL and OpenCL front ends build it.
 *
 * ztSHADER_Construct makes it and ztSHADER_Destroy releases it with everything it owns. Arrays are
 * an allocated size, a count and pointers to records. */
#ifndef TZC_LEGACY_SHADER_H
#define TZC_LEGACY_SHADER_H

#include "tzc/caps.h"

TZC_BEGIN_DECLS

struct TZC_DI_CONTEXT;
struct ztATTRIBUTE;
struct ztFUNCTION;
struct ztIO_BLOCK;
struct ztKERNEL_FUNCTION;
struct ztLABEL;
struct ztLIB_LINK_MAP;
struct ztOUTPUT;
struct ztSL_INSTRUCTION;
struct ztSTORAGE_BLOCK;
struct ztUNIFORM;
struct ztUNIFORM_BLOCK;
struct ztVARIABLE;
struct ztFEEDBACK_VARYING;
struct ztINDEX_LIST;

/* ztSHADER.type */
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
    ztSHADER_FLAG_FROM_NUR_1 = 0x1,   /* 1, 8 and 1000000 come from the NUR shader's flags */
    ztSHADER_FLAG_HW_REGISTERS = 0x2, /* temp indices are hardware registers already */
    ztSHADER_FLAG_FROM_NUR = 0x4,
    ztSHADER_FLAG_FROM_NUR_8 = 0x8,
    ztSHADER_FLAG_VERTEX_ID = 0x10,
    ztSHADER_FLAG_INSTANCE_ID = 0x20,
    ztSHADER_FLAG_NEEDS_BUILTINS = 0x40,
    ztSHADER_FLAG_KERNELS_MERGED = 0x80,
    ztSHADER_FLAG_NEEDS_CENTROID = 0x200,
    ztSHADER_FLAG_LINK_800 = 0x800,
    ztSHADER_FLAG_NEEDS_INT64 = 0x1000, /* the 64-bit integer library patch */
    ztSHADER_FLAG_OPTIMIZER_4000 = 0x4000,
    ztSHADER_FLAG_LINK_20000 = 0x20000,
    ztSHADER_FLAG_LONG_UNPATCHED = 0x40000,
    ztSHADER_FLAG_LINKED = 0x80000,
    ztSHADER_FLAG_LOADED_KERNEL = 0x100000,
    ztSHADER_FLAG_OUTPUT_LOCATIONS = 0x200000, /* added outputs get output flag 200 */
    ztSHADER_FLAG_KERNEL_UNIFORM = 0x400000,
    ztSHADER_FLAG_FROM_NUR_1000000 = 0x1000000,
};
#define ztSHADER_FLAG_LINK_80000000 0x80000000u

#define ztSHADER_MAGIC 0x52444853u /* "SHDR" */
#define ztSHADER_LABEL_BUCKETS 32

typedef struct ztGEOMETRY_LAYOUT {
    uint32_t invocations;
    uint32_t maxVertices;
    uint32_t inputPrimitive;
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
        struct ztUNIFORM* inputVertices;
    } tcs;
    struct {
        uint32_t primitiveMode;
        uint32_t vertexSpacing;
        uint32_t ordering;
        uint32_t pointMode;
    } tes;
    ztGEOMETRY_LAYOUT geometry;
} ztSTAGE_LAYOUT;

struct ztSHADER {
    uint32_t magic;
    uint32_t clientApiVersion;
    uint32_t id;       /* from the process-wide counter, which starts at 0 */
    uint32_t shaderId; /* the driver's own */
    uint32_t constVectorUniformCount;
    uint32_t ltcUniformNameCount;
    uint32_t tempRegCount;
    uint32_t sharedTempCount;
    uint32_t defaultUBO;
    int32_t defaultUboIndex;  /* of "#DefaultUBO", or -1 */
    int32_t constantUboIndex; /* of "#ConstantUBO...", or -1 */
    uint32_t constantUboWord;
    void* constantUboData;
    uint32_t compilerType; /* two letters, then the type in the upper half */
    uint32_t compilerVersion;
    uint32_t type;  /* ztSHADER_TYPE_* */
    uint32_t flags; /* ztSHADER_FLAG_* */
    uint32_t maxKernelFunctionArgs;
    uint32_t kernelWord;
    uint32_t constantMemorySize;
    void* constantMemory;
    uint32_t privateMemorySize;
    uint32_t localMemorySize;
    uint32_t typeNameBufferSize;
    char* typeNameBuffer;

    uint32_t attributeArraySize;
    uint32_t attributeCount;
    struct ztATTRIBUTE** attributes;
    uint32_t builtinInputCount;
    struct ztATTRIBUTE* builtinInputs[2]; /* gl_VertexID and gl_InstanceID, made on demand */

    uint32_t uniformArraySize;
    uint32_t uniformCount;
    uint32_t uniformWord;
    struct ztUNIFORM** uniforms;
    uint32_t samplerIndex; /* next free one */
    uint32_t uniformBlockArraySize;
    uint32_t uniformBlockCount;
    uint32_t uniformBlockWord;
    struct ztUNIFORM_BLOCK** uniformBlocks;

    uint32_t inputLocationArraySize;
    uint32_t inputLocationCount;
    uint32_t* inputLocations;
    uint32_t outputLocationArraySize;
    uint32_t outputLocationCount;
    uint32_t* outputLocations;
    uint32_t locationWords[4];

    uint32_t outputArraySize;
    uint32_t outputCount;
    struct ztOUTPUT** outputs;
    uint32_t variableArraySize;
    uint32_t variableCount;
    struct ztVARIABLE** variables;
    uint32_t storageBlockArraySize;
    uint32_t storageBlockCount;
    struct ztSTORAGE_BLOCK** storageBlocks;
    uint32_t frontEndWord; /* this and the next only travel with the shader */
    uint16_t frontEndHalf;
    uint32_t ioBlockArraySize;
    uint32_t ioBlockCount;
    struct ztIO_BLOCK** ioBlocks;

    uint32_t functionArraySize;
    uint32_t functionCount;
    struct ztFUNCTION** functions;
    struct ztFUNCTION* currentFunction;
    uint32_t kernelFunctionArraySize;
    uint32_t kernelFunctionCount;
    struct ztKERNEL_FUNCTION** kernelFunctions;
    struct ztKERNEL_FUNCTION* currentKernelFunction;

    ztSTAGE_LAYOUT layout;
    uint32_t inputPatchVertices;
    uint32_t workGroupSize;
    uint16_t computeHalves[3];

    uint32_t codeCount; /* slots of `code` */
    uint32_t lastInstruction;
    uint32_t instructionState;
    struct ztLABEL* labels[ztSHADER_LABEL_BUCKETS]; /* by id modulo the count */
    struct ztSL_INSTRUCTION* code;
    uint32_t* instructionMoveMap;

    uint32_t ltcUniformCount;
    uint32_t ltcUniformBegin;
    struct ztINDEX_LIST* ltcCodeUniformIndex;
    uint32_t ltcInstructionCount;
    struct ztSL_INSTRUCTION* ltcExpressions;
    void* ltcValues;
    uint32_t uninitializedVarsFlag;
    struct ztINDEX_LIST* codeIndexLists[2];
    uint32_t optimizationOption; /* ztOPTIMIZE_* */

    uint32_t feedbackVaryingCount;
    struct ztFEEDBACK_VARYING* feedbackVaryings;
    uint32_t feedbackBufferMode;
    uint32_t feedbackWord; /* this and the next three are the linker's */
    void* feedbackStates;
    void* feedbackInterleavedState;
    int32_t feedbackWordPair[2];

    uint32_t sourceSize;
    char* source;
    struct ztLIB_LINK_MAP* libLinkMaps;
    uint32_t constantUboMode; /* 4: the linker gathers constants in a "#ConstantUBO..." block */
    uint32_t dual16Mode;
    uint32_t dual16Threshold;
    uint32_t hwRegisterCount;
    uint32_t disableEZ;
    uint32_t blendModeQualifier;
    uint32_t earlyFragTest;
    uint32_t usesLastFragData;
    uint32_t tcsInputVerticesPatched;
    uint32_t notStagesRelatedLinkError;
    struct TZC_DI_CONTEXT* debugInfo;
    uint32_t fragOutUsage;
    uint32_t patchInsertCounts[2];
};

TZC_END_DECLS

#endif
