/* One instruction of ztSL, the language of legacy shaders. Shader files store the record as it is.
 */
#ifndef TZC_LEGACY_INSTRUCTION_H
#define TZC_LEGACY_INSTRUCTION_H

#include "tzc/base.h"
#include "tzc/legacy/opcodes.h"

typedef enum ztSL_KIND {
    ztSL_KIND_NONE = 0,
    ztSL_KIND_TEMP = 1,
    ztSL_KIND_ATTRIBUTE = 2,
    ztSL_KIND_UNIFORM = 3,
    /* By the number that ztUNIFORM.physical holds, not by that of the uniform. ztSL_GET_SAMPLER_IDX
     * puts it into an index register where a sampler is chosen while the code runs; an indexed
     * ztSL_KIND_UNIFORM chooses one too. */
    ztSL_KIND_SAMPLER = 4,
    ztSL_KIND_CONSTANT = 5,
    ztSL_KIND_OUTPUT = 6,
    ztSL_KIND_COUNT = 7,
} ztSL_KIND;

/* The component of the index register that is added to an operand's number. */
typedef enum ztSL_INDEX_MODE {
    ztSL_NOT_INDEXED = 0,
    ztSL_INDEXED_X = 1,
    ztSL_INDEXED_Y = 2,
    ztSL_INDEXED_Z = 3,
    ztSL_INDEXED_W = 4,
} ztSL_INDEX_MODE;

typedef enum ztSL_FORMAT {
    ztSL_FLOAT = 0,
    ztSL_INT = 1,
    ztSL_BOOL = 2,
    ztSL_UINT = 3,
    ztSL_INT8 = 4,
    ztSL_UINT8 = 5,
    ztSL_INT16 = 6,
    ztSL_UINT16 = 7,
    ztSL_INT64 = 8,
    ztSL_UINT64 = 9,
    ztSL_SNORM8 = 10,
    ztSL_UNORM8 = 11,
    ztSL_FLOAT16 = 12,
    ztSL_DOUBLE = 13,
    ztSL_SNORM16 = 14,
    ztSL_UNORM16 = 15,
    /* Those below fit no instruction; they describe kernel arguments. */
    ztSL_INVALID_FORMAT = 16,
    ztSL_VOID = 17,
    ztSL_SAMPLER_T = 18,
    ztSL_EVENT_T = 20,
} ztSL_FORMAT;

/* Of operands and of declarations. */
typedef enum ztPRECISION {
    ztPRECISION_DEFAULT = 0,
    ztPRECISION_LOW = 1,
    ztPRECISION_MEDIUM = 2,
    ztPRECISION_HIGH = 3,
    ztPRECISION_ANY = 4,
} ztPRECISION;

typedef enum ztSL_CONDITION {
    ztSL_ALWAYS = 0,
    ztSL_COND_NE = 1,
    ztSL_COND_LE = 2,
    ztSL_COND_L = 3,
    ztSL_COND_EQ = 4,
    ztSL_COND_G = 5,
    ztSL_COND_GE = 6,
    ztSL_COND_AND = 7,
    ztSL_COND_OR = 8,
    ztSL_COND_XOR = 9,
    ztSL_COND_NZ = 10, /* from here on source 0 alone is tested */
    ztSL_COND_Z = 11,
    ztSL_COND_GEZ = 12,
    ztSL_COND_GZ = 13,
    ztSL_COND_LEZ = 14,
    ztSL_COND_LZ = 15,
    ztSL_COND_ALLMSB = 16,
    ztSL_COND_ANYMSB = 17,
    ztSL_COND_SELMSB = 18,
    ztSL_CONDITION_COUNT = 19,
} ztSL_CONDITION;

typedef enum ztSL_ROUNDING {
    ztSL_ROUND_DEFAULT = 0,
    ztSL_ROUND_RTZ = 1,
    ztSL_ROUND_RTNE = 2,
    ztSL_ROUND_RTP = 3,
    ztSL_ROUND_RTN = 4,
} ztSL_ROUNDING;

/* One bit for each component that is written. */
typedef enum ztSL_ENABLE {
    ztSL_ENABLE_NONE = 0x0,
    ztSL_ENABLE_X = 0x1,
    ztSL_ENABLE_Y = 0x2,
    ztSL_ENABLE_XY = 0x3,
    ztSL_ENABLE_Z = 0x4,
    ztSL_ENABLE_XYZ = 0x7,
    ztSL_ENABLE_W = 0x8,
    ztSL_ENABLE_XYZW = 0xf,
} ztSL_ENABLE;

/* Two bits for each position, the first in the low bits: the component that is read there. */
typedef enum ztSL_SWIZZLE {
    ztSL_SWIZZLE_XXXX = 0x00,
    ztSL_SWIZZLE_YYYY = 0x55,
    ztSL_SWIZZLE_ZZZZ = 0xaa,
    ztSL_SWIZZLE_WWWW = 0xff,
    ztSL_SWIZZLE_XYYY = 0x54,
    ztSL_SWIZZLE_XYZZ = 0xa4,
    ztSL_SWIZZLE_XYZW = 0xe4,
} ztSL_SWIZZLE;

/* An operand's index is a number and, above it, the low two bits of a constant offset. */
enum {
    ztSL_NUMBER_BITS = 20,
    ztSL_NUMBER_MASK = 0xfffff,
    ztSL_LOW_OFFSET_MASK = 0x3,
};

typedef struct ztSL_TARGET {
    uint32_t enable : 4;
    uint32_t indexMode : 3;
    uint32_t precision : 3;
    uint32_t condition : 5;
    uint32_t format : 4;
    uint32_t packedCount : 6; /* 0 when the components are not packed */
    uint32_t reserved : 7;
    uint32_t index; /* a temp; of JMP and CALL a label, and once packed an instruction */
} ztSL_TARGET;

typedef struct ztSL_SOURCE {
    uint32_t kind : 3;
    uint32_t indexMode : 3;
    uint32_t format : 4;
    uint32_t swizzle : 8;
    uint32_t precision : 3;
    uint32_t negate : 1;
    uint32_t absolute : 1;
    uint32_t frontEndBits : 2; /* only carried along */
    uint32_t packedCount : 6;
    uint32_t reserved : 1;
    uint32_t index; /* of a constant the low 16 bits, or the low 32 of a 64-bit one */
} ztSL_SOURCE;

/* A record of zeros is a NOP. An index register of an operand that is not indexed holds the rest of
 * its constant offset, the next 16 bits of a constant, or the number of a sampler. */
typedef struct ztSL_INSTRUCTION {
    uint8_t opcode;
    uint8_t rounding : 3;
    uint8_t saturate : 1;
    uint8_t resOpType : 4; /* the front end's, for ztUNIFORM.linkWord */
    uint16_t targetIndexReg;
    uint16_t sourceIndexReg[2];
    ztSL_TARGET target;
    ztSL_SOURCE source[2];
    uint32_t srcLoc; /* line << 16 | column */
} ztSL_INSTRUCTION;

#ifdef __cplusplus
static_assert(sizeof(ztSL_INSTRUCTION) == 36 && offsetof(ztSL_INSTRUCTION, targetIndexReg) == 2);
static_assert(offsetof(ztSL_INSTRUCTION, target) == 8 && offsetof(ztSL_INSTRUCTION, source) == 16);
static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "bit-fields fill words from bit 0");
#endif

#endif
