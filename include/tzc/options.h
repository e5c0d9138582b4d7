/* The process-wide option record of the legacy side: what its words mean, and how it is read and
 * set. The environment variable KD_OPTION fills it once; see ztGetOptionFromEnv. */
#ifndef TZC_OPTIONS_H
#define TZC_OPTIONS_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

/* Word numbers. A window is two words, low and high; see ztOPT_IsShaderIdInRange. The text that
 * sets each is in docs/settings.md. Some are for front ends, and the library does not read them. */
enum {
    ztOPTION_OPTIMIZER_FLAGS = 0, /* ztOPTIMIZE_* */

    ztOPTION_DUMP_SOURCE = 1,
    ztOPTION_DUMP_OPTIMIZER = 2,
    ztOPTION_DUMP_OPTIMIZER_VERBOSE = 3,
    ztOPTION_DUMP_CODEGEN = 4,
    ztOPTION_DUMP_CODEGEN_VERBOSE = 5,
    ztOPTION_DUMP_FINAL_IR = 6,
    ztOPTION_DUMP_SOURCE_LOCATION = 7,
    ztOPTION_DUMP_LOG = 8,
    ztOPTION_DUMP_PREPROCESSED = 9,
    ztOPTION_DUMP_UNIFORM = 10,
    ztOPTION_DUMP_ALL = 11,
    ztOPTION_RESERVED_12 = 12,
    ztOPTION_DUMP_BINARY_TO_FILE = 13,
    ztOPTION_DUMP_HASH_TABLES = 14,
    ztOPTION_DUMP_WINDOW = 15,
    ztOPTION_DUMP_RENUMBER = 17,
    ztOPTION_DUMP_LIBRARY = 18,

    ztOPTION_PACK_VARYING = 19, /* 0 off, 1 or 2 the way of packing */
    ztOPTION_PACK_VARYING_WINDOW = 20,
    ztOPTION_LOAD_BALANCE_SHADER = 22, /* 0 not set, -1 every shader, else one shader id */
    ztOPTION_LOAD_BALANCE_MIN = 23,
    ztOPTION_LOAD_BALANCE_MAX = 24,

    ztOPTION_NO_IMMEDIATE = 25,
    ztOPTION_FORCE_IMMEDIATE = 26,
    ztOPTION_CODE_PATCH = 27, /* any of the patches down to ztOPTION_SPLIT_VEC_DP4 */
    ztOPTION_HASH_HISTOGRAM_SIZE = 28,
    ztOPTION_PATCH_TEXLD_INTERVAL = 29, /* of so many texture loads one is repeated */
    ztOPTION_PATCH_TEXLD_REPEATS = 30,
    ztOPTION_INSERT_NOP = 31,
    ztOPTION_INSERT_NOP_MUL = 32,
    ztOPTION_INSERT_NOP_MULLO = 33,
    ztOPTION_INSERT_NOP_DP3 = 34,
    ztOPTION_INSERT_NOP_DP4 = 35,
    ztOPTION_INSERT_NOP_SEEN_TEXLD = 36,
    ztOPTION_SPLIT_MAD = 37,
    ztOPTION_SPLIT_VEC = 38, /* products of vectors become two; the next four say which */
    ztOPTION_SPLIT_VEC_MUL = 39,
    ztOPTION_SPLIT_VEC_MULLO = 40,
    ztOPTION_SPLIT_VEC_DP3 = 41,
    ztOPTION_SPLIT_VEC_DP4 = 42,

    ztOPTION_FEATURES = 43,     /* ztFEATURE_* */
    ztOPTION_SHADER_FILES = 44, /* pointer */
    ztOPTION_FOLD_LTC = 46,
    ztOPTION_DEBUG_LEVEL = 47, /* ztDEBUG_* */
    ztOPTION_DEFINITIONS = 48, /* pointer */

    ztOPTION_INLINER = 50,              /* leaves all inlining to NUR if the shader goes there */
    ztOPTION_INLINE_LEVEL = 51,         /* how much longer inlining may make the code */
    ztOPTION_INLINE_DEPTH_COMPARE = 52, /* always inlines the comparisons of depth textures */
    ztOPTION_INLINE_FORMAT_CONVERSION = 53, /* and the conversions of textures */
    ztOPTION_TESS_LEVEL = 54,               /* ztOPTION_TESS_LEVEL_UNSET: the shader's own */

    ztOPTION_DUAL16_GIVEN = 55,
    ztOPTION_DUAL16_MODE = 56,
    ztOPTION_DUAL16_WINDOW = 57,
    ztOPTION_DUAL16_HIGHP = 59, /* has 32 bits: 1 coordinates, 2 reciprocals, 4 fractions */
    ztOPTION_DUAL16_HIGHP_GIVEN = 60,

    ztOPTION_RESERVED_61 = 61,
    ztOPTION_INLINE_CONTROL = 62, /* pointer */
    ztOPTION_UPLOAD_UBO = 64,
    ztOPTION_CL_FP_CAPS = 65, /* ztCL_FP_* */

    ztOPTION_NURCG_LEVEL = 66, /* ztNURCG_* */
    ztOPTION_NURCG_LEVEL_FROM_ENV = 67,
    ztOPTION_NURCG_FORCED = 68,
    ztOPTION_NURCG_WINDOW = 69,

    ztOPTION_CREATE_DEFAULT_UBO = 71,
    ztOPTION_CL_PACKED_BASIC_TYPE = 72, /* kernels may use the vision extension */
    ztOPTION_CL_LOCAL_ADDRESS_SPACE = 73,
    ztOPTION_CL_OPENCV = 74,
    ztOPTION_CL_HAS_LONG = 75,
    ztOPTION_CL_INT64_IN_NUR = 76, /* 64-bit integers of kernels need no directives */
    ztOPTION_CL_UNIFORM_FOR_CONSTANT = 77,
    ztOPTION_CL_USE_NEG = 78,
    ztOPTION_CL_IMAGE_QUERY_INTRINSIC = 79,
    ztOPTION_CL_STRUCT_ARG_BY_VALUE = 80,
    ztOPTION_CL_HALF_AS_FLOAT = 81, /* kernels compute halves as floats */

    ztOPTION_LOG_NAME = 82, /* pointer */
    ztOPTION_LOG_FILE = 84, /* pointer */

    ztOPTION_APP_PATCH = 86,
    ztOPTION_APP_PATCH_WINDOW = 87,
    ztOPTION_FRAGMENT_FP_PRECISION = 89, /* 3 highp, 2 mediump, 1 lowp, 0 none */
    ztOPTION_CL_NURCG = 90,              /* kernels go through NUR */
    ztOPTION_PACK_REGISTERS = 91,
    ztOPTION_LIB_SHADER_FILE = 92, /* ztLIB_FILE_* */
    ztOPTION_DRIVER_NUR_PATH = 93, /* see tzcSetDriverNURPath */

    ztOPTION_WORD_COUNT = 94,
};

/* ztOPTION_OPTIMIZER_FLAGS, and the same word of each legacy shader. Most switch on the pass of the
 * legacy optimiser with this name. */
enum {
    ztOPTIMIZE_DEAD_CODE = 0x1,
    ztOPTIMIZE_MOV = 0x2,
    ztOPTIMIZE_INLINE = 0x4,
    ztOPTIMIZE_CONSTANTS = 0x8,
    ztOPTIMIZE_REDUNDANT_CHECKS = 0x10,
    ztOPTIMIZE_VECTOR_MERGE = 0x20,
    ztOPTIMIZE_FOLD_LTC = 0x40,
    ztOPTIMIZE_MADD = 0x80,
    ztOPTIMIZE_LOAD_USERS = 0x100,
    ztOPTIMIZE_DEFINITION_PLACEMENT = 0x200,
    ztOPTIMIZE_CODE_PATCH = 0x400, /* what ztOPTION_CODE_PATCH is about */
    ztOPTIMIZE_PRECISION = 0x800,
    ztOPTIMIZE_REROLL_LOOPS = 0x1000,
    ztOPTIMIZE_CL_LIBRARY = 0x2000,
    ztOPTIMIZE_KEEP_OUTPUTS = 0x4000, /* outputs are not set to zero first */
    ztOPTIMIZE_ARGUMENT_CONSTANTS = 0x8000,
    ztOPTIMIZE_NO_INLINE = 0x10000,
    ztOPTIMIZE_INLINE_LEVEL_1 = 0x20000, /* the next three bits are the levels 2 to 4 */
    ztOPTIMIZE_REDUCED = 0x200000,       /* the slower passes are left out */
    ztOPTIMIZE_DEFAULT = 0x7FC09AFF,     /* its bits from 0x400000 on are not read */
};
#define ztOPTIMIZE_SINGLE_PASS 0x80000000u /* each pass runs once */

/* ztOPTION_FEATURES. */
enum {
    ztFEATURE_LINK_TREE_STEP = 0x1,         /* not read */
    ztFEATURE_OWN_TEMPS_FOR_COPIES = 0x2,   /* when the legacy optimiser inlines a function */
    ztFEATURE_NO_INSTRUCTION_LIMITS = 0x4,  /* of the legacy generator */
    ztFEATURE_NO_CONST_MOV_PATTERN = 0x10,  /* of the same */
    ztFEATURE_ALTERNATIVE_LINK_STEP = 0x20, /* a legacy link leaves dead code in */
    ztFEATURE_EXTRA_RA_STEP = 0x40,         /* inputs are copied to themselves, for traces */
    ztFEATURE_ZERO_FRAGMENT_OUTPUTS = 0x80, /* also a colour that some path does not write */
    ztFEATURE_PARTIAL_IMAGE_READ = 0x100,   /* a read outside an image keeps what was there */
    ztFEATURE_MEMORY_INST_FLAG = 0x8000,    /* all loads and stores are marked as local */
    ztFEATURE_MEMORY_IMAGE_PASS = 0x10000,  /* images too: all are marked as unaligned */
};

/* ztOPTION_DEBUG_LEVEL; each level includes those below it. */
enum {
    ztDEBUG_OFF = 0,
    ztDEBUG_LOCATIONS = 1,
    ztDEBUG_LOCATION_TABLES = 2,
    ztDEBUG_TREE = 3,
    ztDEBUG_UNOPTIMIZED = 4,
};

/* ztOPTION_CL_FP_CAPS. */
enum {
    ztCL_FP_FAST_RELAXED_MATH = 0x1,
    ztCL_FP_FINITE_MATH_ONLY = 0x2,
    ztCL_FP_RTNE = 0x4,
    ztCL_FP_RTZ = 0x8,
    ztCL_FP_NO_FAST_RELAXED_MATH = 0x10,
};

/* ztOPTION_NURCG_LEVEL: who generates the code. */
enum {
    ztNURCG_LEGACY = 0,
    ztNURCG_NUR = 1,
    ztNURCG_FULL_LINKER = 2,
};

/* ztOPTION_LIB_SHADER_FILE. */
enum {
    ztLIB_FILE_NONE = 0,
    ztLIB_FILE_READ_WRITE = 1,
    ztLIB_FILE_WRITE = 2,
};

#define ztOPTION_TESS_LEVEL_UNSET 0xFFFFu

/* Bits of a link request that ztSetOptimizerOption turns into option words. */
enum {
    ztLINK_OPTIMIZE = 0x4,
    ztLINK_FOLD_LTC = 0x80,
    ztLINK_CL_LIBRARY = 0x1000,
    ztLINK_KEEP_OUTPUTS = 0x10000,
    ztLINK_RESET_INLINE_LEVEL = 0x1000000,
    ztLINK_LEGACY_CODEGEN = 0x10000000, /* level 0, also on a chip with TZC_HW_FULL_LINKER */
    ztLINK_NUR_CODEGEN = 0x20000000,    /* level 1, on any other chip */
    ztLINK_REDUCED_OPTIMIZE = 0x40000000,
};

/* A pointer takes the place of two words, so the record is aligned for one. */
typedef struct ztOPTIMIZER_OPTION {
    uint32_t words[ztOPTION_WORD_COUNT];
} __attribute__((aligned(8))) ztOPTIMIZER_OPTION;

/* Parses KD_OPTION into the record, once per process whichever record is given. */
TZC_API void ztGetOptionFromEnv(ztOPTIMIZER_OPTION* record);

/* The words of the process-wide record, after the environment was parsed. */
TZC_API uint32_t* ztGetOptimizerOption(void);
/* The same without parsing. */
TZC_API uint32_t* ztGetOptimizerOptionVariable(void);

/* Sets the words that follow from the flags of a link request. */
TZC_API void ztSetOptimizerOption(uint32_t linkFlags);

/* Set or clear ztFEATURE_* bits. */
TZC_API void ztOPT_SetFeature(uint32_t bits);
TZC_API void ztOPT_ResetFeature(uint32_t bits);

/* Whether the options and TZC_HW_FULL_LINKER of the chip, which is the argument, lead to the full
 * linker. */
TZC_API uint32_t ztUseFullNewLinker(uint32_t hwFlag);

/* What the options say of one shader: 0 or 1, with null for a shader of id 0. */
struct ztSHADER;
TZC_API uint32_t ztOPT_doVaryingPackingForShader(const struct ztSHADER* shader);
TZC_API uint32_t ztSHADER_GoNURPass(const struct ztSHADER* shader);
TZC_API uint32_t ztSHADER_DoPatch(const struct ztSHADER* shader);
TZC_API uint32_t ztSHADER_DumpSource(const struct ztSHADER* shader);

/* Changes *min and *max, which become ztHINTS::vsOutputRate and vsOutputBatch of the vertex stage,
 * when the options ask for it, and returns whether. */
TZC_API uint32_t ztOPT_getLoadBalanceForShader(const struct ztSHADER* shader, int32_t* min,
                                               int32_t* max);

TZC_END_DECLS

#endif
