// Machine instructions in decoded form, and the operations of the codec that encodes and decodes
// them.
#pragma once

#include "nur/code/data_types.h"
#include "tzc/mcode.h"

static_assert(sizeof(TZC_MC_INST) == 16);
static_assert(sizeof(TZC_MC_CODEC) == 24);

enum McOpcode : uint32_t {
#define MC_OPCODE(number, id, name, category) MC_OP_##id = number,
#include "codegen/mcode/opcodes.inc"
    MC_OPCODE_COUNT,

    // Variants that differ from the encoded opcode in the operands they have.
    MC_PSEUDO_FIRST = 0xFFFF0000,
#define MC_PSEUDO(number, id, name, category, opcode) MC_PSEUDO_##id = MC_PSEUDO_FIRST + number,
#include "codegen/mcode/opcodes.inc"
};

// Sub-opcodes.
enum : uint32_t {
#define MC_EXTENDED(number, id, name, category) MC_EXT_##id = number,
#define MC_ZEMI(number, id, name, category) MC_VX_##id = number,
#include "codegen/mcode/opcodes.inc"

    MC_COMPLEX_MUL = 0,
    MC_COMPLEX_MAD = 1,
    MC_COMPLEX_ADD = 2,

    MC_NO_SUB_OPCODE = 0xFFFFFFFF,
};

// How an operation compares its first operands, a and b or a alone.
enum McCondition : uint32_t {
    MC_COND_ALWAYS,
    MC_COND_GT,
    MC_COND_LT,
    MC_COND_GE,
    MC_COND_LE,
    MC_COND_EQ,
    MC_COND_NE,
    MC_COND_AND,
    MC_COND_OR,
    MC_COND_XOR,
    MC_COND_NOT,
    MC_COND_NZ,
    MC_COND_GEZ,
    MC_COND_GZ,
    MC_COND_LEZ,
    MC_COND_LZ,
    MC_COND_FIN,
    MC_COND_INF,
    MC_COND_NAN,
    MC_COND_NML,
    MC_COND_ANYMSB,
    MC_COND_ALLMSB,
    MC_COND_SELMSB,
    MC_COND_UC,   // a + b has a carry
    MC_COND_HLP,  // the pixel is a helper, which only lends its values
    MC_COND_NOTHLP,
    MC_COND_COUNT,
};

enum McRounding : uint32_t {
    MC_ROUND_DEFAULT = 0,
    MC_ROUND_ZERO = 1,
    MC_ROUND_NEAREST_EVEN = 2,
};

// The threads of a dual-16 shader that an instruction runs on.
enum McThread : uint32_t {
    MC_THREAD_BOTH = 0,
    MC_THREAD_0 = 1,
    MC_THREAD_1 = 2,
};

// What is added to a register number when the instruction runs.
enum McRelative : uint32_t {
    MC_REL_NONE,
    MC_REL_A0_X,
    MC_REL_A0_Y,
    MC_REL_A0_Z,
    MC_REL_A0_W,
    MC_REL_LOOP,
    MC_REL_INSTANCE_ID,
    MC_REL_B0,
};

enum McSourceType : uint32_t {
    MC_SRC_TEMP = 0,
    MC_SRC_FACE = 1,  // whether the fragment faces the viewer
    MC_SRC_UNIFORM = 2,
    MC_SRC_HIGH_TEMP = 4,  // of high precision, in dual-16 code; the vertex id of some chips
    MC_SRC_SPECIAL = 5,    // the instance id, and what belongs to a sample or a primitive
    MC_SRC_LOCAL = 6,      // a variable in the memory of the work group
    MC_SRC_IMMEDIATE = 7,
    MC_SRC_SAMPLER = 240,  // not the chip's: a texture operation has a field of its own for it

    // in vision instructions
    MC_SRC_TEMP_PAIR = MC_SRC_FACE,
    MC_SRC_FOUR_UNIFORMS = MC_SRC_HIGH_TEMP,
};

// How the 20 bits of an immediate are read.
enum McImmediateKind : uint32_t {
    MC_IMM_FLOAT = 0,  // the top 20 bits of a single, exponent as it is
    MC_IMM_SIGNED = 1,
    MC_IMM_UNSIGNED = 2,
    MC_IMM_PACKED16 = 3,
};

inline constexpr uint32_t kMcSwizzleXyzw = 0xE4;

struct TZC_MC_INST_CONTROL {
    uint32_t condition;  // McCondition
    uint32_t dataType;   // McDataType
    uint32_t rounding;   // McRounding

    uint32_t pack : 2;    // 1 is the normal form, 0 works on packed components
    uint32_t denorm : 2;  // denormal numbers stay what they are
    uint32_t thread : 2;  // McThread
    uint32_t skpHp : 2;   // does nothing for helper pixels, which only lend their values
    uint32_t saturate : 2;
    uint32_t endOfBlock : 2;  // the code runs on into the target of a jump
    uint32_t keep : 1;        // for the generator alone: never drop this move

    // Three words whose meaning depends on the opcode. Those without a name are word1 to word3.
    union {
        uint32_t word1;
        uint32_t memoryFlags;  // McMemoryFlag; memory, image and atomic operations
        uint32_t infX0To0;     // mad, mul, dot products: infinity times 0 is 0
        uint32_t stage;        // load_attr, store_attr: 0 vertex, 1 and 2 tessellation, 3 geometry
        uint32_t zemiState;    // vision instructions: 9 bits
        uint32_t restart;      // emit
    };
    union {
        uint32_t word2;
        uint32_t offsetShift;  // load, store: the offset counts units of 1 << offsetShift
        uint32_t linear;       // load_attr, store_attr
        uint32_t sourceBin;    // vision instructions
        uint32_t destPacked;   // conv
    };
    union {
        uint32_t word3;
        uint32_t offsetTimes3;       // load, store
        uint32_t sourcePacked;       // conv
        uint32_t readsFourUniforms;  // vision instructions
    };
};

// Each flag has two bits; the codec takes any value but 0 for set and writes the lower one.
enum McMemoryFlag : uint32_t {
    MC_MEM_LOCAL = 0x01,
    MC_MEM_LOCAL_MASK = 0x03,
    MC_MEM_ZEMI = 0x04,
    MC_MEM_ZEMI_MASK = 0x0C,
    MC_MEM_BIG_ENDIAN = 0x10,
    MC_MEM_BIG_ENDIAN_MASK = 0x30,
    MC_MEM_UNALIGNED = 0x40,
    MC_MEM_UNALIGNED_MASK = 0xC0,
};

// Vision instructions and the image accesses with MC_MEM_ZEMI write a range of components, the
// others a mask of channels.
struct TZC_MC_DEST {
    uint32_t reg;
    uint32_t highPrecision;
    union {
        uint32_t writeMask;  // bit 0 is x
        uint32_t rangeFirst;
    };
    union {
        uint32_t relative;  // McRelative
        uint32_t rangeCount;
    };
};

struct TZC_MC_SRC {
    union {
        uint32_t reg;
        uint32_t value;  // of an immediate; a float as the bits of a single
    };
    union {
        uint32_t swizzle;  // two bits for each channel, x lowest
        uint32_t immediateKind;
    };
    uint32_t relative;  // McRelative
    uint32_t negate;    // applied after absolute
    uint32_t absolute;
    uint32_t readsConstant;  // the source takes the constant-register port
    uint32_t type;           // McSourceType
};

inline constexpr uint32_t kMcMaxSources = 4;

// A texture operation has the sampler as its first source, a conditional one its compared operands,
// a branch or call its target as the last.
struct TZC_MC_DECODED_INST {
    uint32_t opcode;     // McOpcode
    uint32_t subOpcode;  // of MC_OP_EXTENDED, MC_OP_ZEMI and MC_OP_CMPLX
    TZC_MC_INST_CONTROL control;
    TZC_MC_DEST dest;
    uint32_t hasDest;
    TZC_MC_SRC sources[kMcMaxSources];
    uint32_t sourceCount;
};

extern "C" {

// 1, or 0 for an instruction that the hardware does not have. Then the words are all zero, which
// would run as a nop: the caller must not use them.
uint32_t tzcMC_EncodeInst(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST* decoded,
                          TZC_MC_INST* inst);
// The same from single parts; `dest` may be null. The plain stores take only the written channels
// from it.
uint32_t tzcMC_MakeAndEncodeInst(const TZC_MC_CODEC* codec, uint32_t opcode, uint32_t subOpcode,
                                 const TZC_MC_INST_CONTROL* control, const TZC_MC_DEST* dest,
                                 const TZC_MC_SRC* sources, uint32_t count, TZC_MC_INST* inst);
// 1, or 0 for an unknown instruction.
uint32_t tzcMC_DecodeInst(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst,
                          TZC_MC_DECODED_INST* decoded);

// Prints `count` instructions, a line each.
void tzcMC_DumpInsts(const TZC_MC_INST* insts, uint32_t count, const ztHW_CAPS* hwConfig,
                     uint32_t dual16, TZC_DUMPER* dumper);

// The number of operands that a condition compares.
uint32_t _tzcMC_CondOperandCount(uint32_t condition);

}  // extern "C"

// The name that is printed, null for an unknown operation.
const char* mcOpcodeName(uint32_t opcode, uint32_t subOpcode);
