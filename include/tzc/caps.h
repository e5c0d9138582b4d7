/* What the driver tells the compiler about the chip and the application, process-wide: the hardware
 * capability record, the application patch id, the front ends' compile callbacks and the GLSL
 * limits. */
#ifndef TZC_CAPS_H
#define TZC_CAPS_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

typedef struct ztSHADER ztSHADER;

/* Feature bits by number: bit n % 32 of feature word n / 32, which is also bit n % 8 of byte n / 8.
 * Where a bit means several things, the first is its name. The compiler asks for no other bits. */
enum {
    TZC_HW_TORVE0 = 0,         /* integers; older chips have only floats */
    TZC_HW_UNIFORM_BLOCKS = 1, /* Torve1: members may live in constant registers */
    TZC_HW_FULL_LINKER = 2,    /* Torve2: the NUR path, texture loads with LOD or bias */
    TZC_HW_LODQ_FLUSH = 3,     /* texture level queries, for the legacy generator */
    TZC_HW_EXTENDED_INSTS = 4, /* bit fields, halves, gather, vector compare-and-jump, offsets */
    TZC_HW_INST_STATES_V2 = 5, /* and image load and store */
    TZC_HW_GEOMETRY = 6,       /* stage supported */
    TZC_HW_TESSELLATION = 7,   /* stages supported */
    TZC_HW_INTEGER = 8,        /* ES 3.0 level */
    TZC_HW_FLOOR_CEIL_SIGN = 9,
    TZC_HW_SQRT_SIN_COS = 10,
    TZC_HW_DIV_TRIG_PI = 11,     /* sin and cos scaled by pi, div; encoded rounding toward zero */
    TZC_HW_DUAL16 = 13,          /* fragment shaders can run two threads at a time, in 16 bits */
    TZC_HW_KEEP_LOAD_USERS = 15, /* clear: the legacy optimiser gathers users of LOADs */
    TZC_HW_NARROW_INT = 16,      /* 8- and 16-bit integers */
    TZC_HW_SELECT_MAP_ANY_CHANNEL = 17, /* clear: a vertex's number outside x is copied */
    TZC_HW_SPECIAL_REG_SWIZZLE = 18,    /* clear: the sample position is copied before it is read */
    TZC_HW_ATTR_INDEX_IN_GROUP = 19,    /* vertex indices of inputs wrap at 16 */
    TZC_HW_DUAL16_SAMPLE_IN_R0 = 20,
    TZC_HW_NO_MIN_TEMP_REGS = 21, /* clear: code in video memory takes at least three */
    TZC_HW_IMMEDIATES = 22,       /* immediate operands, rounding modes, i2i */
    TZC_HW_INT_JMP_COMPARE = 23,
    TZC_HW_SEPARATE_START_END_STATES = 24, /* and an instruction cache for long code */
    TZC_HW_LAST_INST_STATE = 25,           /* and an instruction cache for all code */
    TZC_HW_UNIFIED_INST_STATES = 26,       /* and one instruction limit for all stages */
    TZC_HW_UNIFIED_CONST_REGS = 27,
    TZC_HW_UNIFIED_SAMPLERS = 28,
    TZC_HW_POSITION_W = 30,
    TZC_HW_VERTEX_ID_INPUTS = 31, /* vertex and instance ids come in ordinary registers */

    TZC_HW_F2I = 32,
    TZC_HW_NO_GS_OUTPUT_MEM_OFFSETS = 33, /* and all values of an output take one register */
    TZC_HW_DUAL16_NARROW_IO = 34,         /* high-precision I/O of two channels fits one register */
    TZC_HW_INT_TYPE_FIELD = 35,           /* types of integers, as OpenCL needs them; */
    TZC_HW_INT_TYPE_FIELD2 = 36,          /* some chips have this feature in its place */
    TZC_HW_VISION_INSTS = 38,
    TZC_HW_IMG_ATOM = 39,
    TZC_HW_FMA = 40,
    TZC_HW_MANY_CONST_READS = 41, /* several constant registers in one instruction */
    TZC_HW_B0_REGISTER = 42,      /* an address register that uniforms are indexed with */
    TZC_HW_BOUNDS_CHECK = 43,
    TZC_HW_KEEP_IMAGE_READ = 44, /* with a constant sampler */
    TZC_HW_TEXLD_U = 45,
    TZC_HW_TEXLD_U_FETCH = 46, /* with TZC_HW_TEXLD_U: images are read by texture loads */
    TZC_HW_IMAGE_ANY_SOURCE = 47,
    TZC_HW_LAST_FRAG_DATA = 48, /* the fragment stage can read its target as an image */
    TZC_HW_IMAGE_FORMAT_IN_INST = 49,
    TZC_HW_MULTISAMPLE_FETCH = 50,
    TZC_HW_WIDE_LOAD = 51, /* clear: a register is busy as a whole during a load or store */
    TZC_HW_IMAGE_INSTS = 52,
    TZC_HW_IMAGE_ALL_STAGES = 53,
    TZC_HW_VTX_BUFFER_COUNT_STATE = 54,
    TZC_HW_UNIFORM_BINDING = 55,
    TZC_HW_TEXLD_LOD = 57, /* texture loads with bias, LOD or gradient */
    TZC_HW_LOCAL_MEMORY_ALWAYS = 58,
    TZC_HW_KEEP_JMP_OVER_JMP = 59, /* but where single integers are compared */
    TZC_HW_PATCH_VERTICES_INPUT = 60,
    TZC_HW_FAST_HALF_READS = 61, /* dual-16: single-thread reads into half a register */
    TZC_HW_MEMORY_DEST = 62,     /* memory instructions with a destination */
    TZC_HW_NO_KERNEL_SELECT_MOVE = 63,

    TZC_HW_NO_SHADER_CENSUS = 65,  /* clear: loads with a level or bias reserve registers */
    TZC_HW_KEEP_LINK_FLAG_8 = 67,  /* clear: ztLINK_DEPTH_RANGE is passed over */
    TZC_HW_HELPER_INVOCATION = 68, /* and an input says whether the fragment is a helper */
    TZC_HW_REDUCED_BLEND_LIBRARY = 69,
    TZC_HW_GATHER_INSTS = 71,
    TZC_HW_TORVE1_SINGLE_PIPE = 72,
    TZC_HW_VX2 = 73,           /* vision instructions that the first version lacks */
    TZC_HW_TEMP_REGS_121 = 74, /* a thread can have so many */
    TZC_HW_ADVANCED_BLEND = 77,
    TZC_HW_VERTEX_ID_FROM_START = 78, /* clear: the chip counts the vertices of a draw from 0 */
    TZC_HW_FIXED_CONST_ALLOC = 79,
    TZC_HW_SAMPLERS_FROM_BOTTOM = 80,
    TZC_HW_INT32_DIV = 81,
    TZC_HW_INT_DIV = 82,
    TZC_HW_BIG_ENDIAN_FLAG = 84, /* of a memory instruction, as the next */
    TZC_HW_UNALIGNED_FLAG = 85,
    TZC_HW_END_OF_BLOCK_BIT = 86,
    TZC_HW_DYNAMIC_INDEXING = 87, /* without the dependency workaround */
    TZC_HW_COMPUTE_GROUP_STATE = 88,
    TZC_HW_LODQ = 89,
    TZC_HW_COMPUTE_GROUP_HINT = 90,
    TZC_HW_IMAGE_READ_2D = 92,        /* unfiltered integer reads need no library */
    TZC_HW_VISION_SOURCE0_LIMIT = 93, /* it is no immediate, and has a plain swizzle */
    TZC_HW_TEXTURES_AS_SAMPLERS = 94, /* textures are read through sampler slots alone */
    TZC_HW_MULTI_GPU = 95,

    TZC_HW_POINT_SIZE_CLAMP = 96,
    TZC_HW_MOVBIX_ANY_MASK = 97, /* clear: of the address register B0 only x can be written */

    TZC_HW_CTRL_FLAG_A = 129, /* the state that controls a stage has a bit that is always set */
    TZC_HW_COMPUTE_ON_FRAGMENT_PIPE = 130,
    TZC_HW_NO_CONST_SELECT_STATE = 131,
    TZC_HW_SAMPLER_BASE_STATES = 133, /* each stage numbers its samplers from 0 */
    TZC_HW_STREAM_OUT = 134,
    TZC_HW_VS_COUNT_IDS = 135, /* vertex inputs may start at register 0 */
    TZC_HW_VS_OUTPUT_BY_COMPONENTS = 136,
    TZC_HW_PS_INPUT_SLOT_STATES = 137,
    TZC_HW_CTRL_HIGH_BIT = 138, /* and one for code with atomics */
    TZC_HW_VARYING_STATES_V2 = 139,
    TZC_HW_INSTANCE_INDEX = 140, /* gl_InstanceIndex counts from the base instance */
    TZC_HW_NO_ATOMICS_PATCH = 141,
};

/* The hardware capability record, 62 words. Stages stand in the order vertex, tessellation control,
 * tessellation evaluation, geometry, fragment, compute. What is reserved is not read. What a zero
 * does stands in docs/driver.md. */
typedef struct ztHW_CAPS {
    uint32_t features[5]; /* TZC_HW_* */
    uint32_t chipModel;
    uint32_t chipRevision;
    uint32_t productId;
    uint32_t customerId;
    uint32_t threadBudget; /* shader cores */
    uint32_t threadsPerCore;
    uint32_t maxVaryingSlot;
    uint32_t maxInputs;
    uint32_t renderTargetCount;
    uint32_t tempRegFileSize;
    uint32_t threadRegCount; /* temporary registers of a thread, for the legacy generator */
    uint32_t instStateAreaSize;
    uint32_t instLimit; /* with TZC_HW_UNIFIED_INST_STATES */
    uint32_t vsInstLimit;
    uint32_t psInstLimit;
    uint32_t constRegCount;
    uint32_t unifiedConstCount;
    uint32_t reserved22;
    uint32_t stageConstRegCount[5]; /* vertex to fragment */
    uint32_t stageSamplerBase[6];
    uint32_t stageSamplerCount[6];
    uint32_t samplerCount;
    uint32_t maxStageSamplers;
    uint32_t vtxBufferSizeKb;
    uint32_t localMemorySize;  /* bytes on the chip that work groups share */
    uint32_t vertexReuseLimit; /* finished vertices that can be kept for reuse */
    uint32_t reserved45[2];
    float minPointSize;
    float maxPointSize;
    uint32_t assumedWorkGroupSize; /* of OpenCL kernels that leave theirs open */
    uint32_t maxWorkGroupSize;     /* and the default */
    uint32_t minWorkGroupSize;
    uint32_t vsInstStateBase;
    uint32_t psInstStateBase;
    uint32_t stageConstStateBase[5]; /* vertex to fragment */
    uint32_t vsRateWordA;            /* a vertex of n slots leaves room for A - n * B */
    uint32_t vsRateWordB;
    uint32_t reserved61;
} ztHW_CAPS;

/* Whether the chip has a TZC_HW_* feature: 0 or 1. There are 160 places for them; to set another
 * number does nothing. */
static inline uint32_t ztHW_HasFeature(const ztHW_CAPS* caps, uint32_t feature) {
    return caps->features[feature / 32] >> (feature % 32) & 1;
}
/* The same by feature word and bit. */
static inline uint32_t ztHW_HasBit(const ztHW_CAPS* caps, uint32_t word, uint32_t bit) {
    return caps->features[word] >> bit & 1;
}
static inline void ztHW_SetFeature(ztHW_CAPS* caps, uint32_t feature, uint32_t on) {
    if (feature / 32 >= sizeof caps->features / sizeof *caps->features) return;
    const uint32_t mask = 1u << (feature % 32);
    caps->features[feature / 32] = (caps->features[feature / 32] & ~mask) | (on ? mask : 0);
}

/* Word numbers of the GLSL limits that the compiler reads. Those that say "stages" are six words:
 * the samplers in the order vertex, compute, fragment, tessellation control, tessellation
 * evaluation, geometry; the others in the order vertex, fragment, compute and then the same. */
enum {
    ztGLSL_DRAW_BUFFERS = 0,
    ztGLSL_SAMPLES = 1,
    ztGLSL_STAGE_SAMPLERS = 2,
    ztGLSL_COMBINED_SAMPLERS = 8,
    /* Of OpenGL ES. Each uniform takes one for each row of each element, be it a single float. A
     * driver that lets applications pack them sets a higher number here than it tells them. */
    ztGLSL_STAGE_UNIFORM_VECTORS = 30,
    ztGLSL_UNIFORM_LOCATIONS = 36,
    ztGLSL_UNIFORM_BLOCK_SIZE = 46,     /* 64 bits */
    ztGLSL_STAGE_COUNTED_UNIFORMS = 60, /* atomic counters */
    ztGLSL_STORAGE_BLOCK_SIZE = 88,     /* 64 bits */
    ztGLSL_STAGE_IMAGES = 95,
    ztGLSL_WORK_GROUP_COUNT = 104, /* three dimensions */
    ztGLSL_WORK_GROUP_SIZE = 107,  /* three dimensions */
    ztGLSL_WORK_GROUP_INVOCATIONS = 110,
    ztGLSL_SHARED_MEMORY_SIZE = 111,
    ztGLSL_PATCH_VERTICES = 112, /* 0 without tessellation: then patches are not checked */
    ztGLSL_PRESETS = 118,        /* ten words that the driver may fill beforehand */
    ztGLSL_EXTENSIONS = 130,

    ztGLSL_WORD_COUNT = 132,
};

typedef struct ztGLSL_CAPS {
    uint32_t words[ztGLSL_EXTENSIONS];
    const char* extensions;
} ztGLSL_CAPS;

static inline uint64_t ztGLSL_Get64(const ztGLSL_CAPS* caps, uint32_t word) {
    return caps->words[word] | (uint64_t)caps->words[word + 1] << 32;
}

/* The front ends' compilers: source text in, a new shader and a log out. */
typedef ztSTATUS (*ztGLSL_COMPILER)(uint32_t shaderType, uint32_t sourceLength, const char* source,
                                    ztSHADER** shader, char** log);
typedef ztSTATUS (*ztCL_COMPILER)(void* hal, uint32_t sourceLength, const char* source,
                                  const char* options, ztSHADER** shader, char** log);

/* The driver fills these records through the pointers. */
TZC_API ztHW_CAPS* ztGetHWCaps(void);
TZC_API uint32_t* ztGetPatchId(void);

/* Null unregisters. */
TZC_API void ztSetGLSLCompiler(ztGLSL_COMPILER compiler);
TZC_API void ztSetCLCompiler(ztCL_COMPILER compiler);

TZC_API ztGLSL_CAPS* ztGetGLSLCaps(void);
/* Fills the record from the platform's limits and the capability record; always returns 0. */
TZC_API ztSTATUS ztInitGLSLCaps(ztGLSL_CAPS* caps);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(ztHW_CAPS) == 248 && offsetof(ztHW_CAPS, stageConstRegCount) == 23 * 4 &&
              offsetof(ztHW_CAPS, localMemorySize) == 43 * 4 &&
              offsetof(ztHW_CAPS, maxWorkGroupSize) == 50 * 4 &&
              offsetof(ztHW_CAPS, vsRateWordA) == 59 * 4);
static_assert(sizeof(ztGLSL_CAPS) == ztGLSL_WORD_COUNT * 4 &&
              offsetof(ztGLSL_CAPS, extensions) == ztGLSL_EXTENSIONS * 4);
#endif

#endif
