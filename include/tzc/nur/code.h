/* What a shader does: functions, their instructions, and the operands of these. The shader itself
 * is in tzc/nur/nur.h. */
#ifndef TZC_NUR_CODE_H
#define TZC_NUR_CODE_H

#include "tzc/list.h"
#include "tzc/nur/intrinsics.h"
#include "tzc/nur/opcodes.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/symbols.h"

/* ---------------------------------------------------------------- operands */

typedef enum NUR_OperandKind {
    NUR_OPND_NONE = 0,
    NUR_OPND_UNDEF = 1,
    NUR_OPND_SYMBOL = 2,           /* a variable, uniform, sampler and so on */
    NUR_OPND_VIRREG = 3,           /* the symbol of a virtual register */
    NUR_OPND_SAMPLER_INDEXING = 4, /* the sampler whose slot is in the index register */
    NUR_OPND_PARAMETERS = 5,       /* a list of arguments */
    NUR_OPND_TEXLD = 6,            /* modifiers of a texture load */
    NUR_OPND_ARRAY = 7,            /* an element of another operand */
    NUR_OPND_FIELD = 8,            /* a member of another operand */
    NUR_OPND_LABEL = 9,
    NUR_OPND_FUNCTION = 10,
    NUR_OPND_INTRINSIC = 11,
    NUR_OPND_IMMEDIATE = 12,   /* a scalar in the operand itself */
    NUR_OPND_CONST = 13,       /* an entry of the shader's table of constants */
    NUR_OPND_UNUSED = 15,      /* released */
    NUR_OPND_VX_MODIFIER = 16, /* of a vision instruction */
    NUR_OPND_SIZEOF = 17,
    NUR_OPND_OFFSETOF = 18,
    NUR_OPND_PHI = 19,
    NUR_OPND_NAME = 21, /* a string, such as the function of an EXTCALL */
} NUR_OperandKind;

typedef enum NUR_Rounding {
    NUR_ROUND_NONE = 0,
    NUR_ROUND_RTE = 1, /* to the nearest, in doubt to the even one */
    NUR_ROUND_RTZ = 2, /* toward 0 */
    NUR_ROUND_RTP = 3, /* up */
    NUR_ROUND_RTN = 4, /* down */
    NUR_ROUND_GT = 6,  /* this and the next are not used */
    NUR_ROUND_LT = 7,
} NUR_Rounding;

/* Modifier bits of a source. */
typedef enum NUR_SourceModifier {
    NUR_SRCMOD_NEG = 1,
    NUR_SRCMOD_ABS = 2, /* conjugate on complex opcodes */
    NUR_SRCMOD_X3 = 4,  /* of the offset of an access to memory: times 3 */
} NUR_SourceModifier;

/* Modifier value of a destination. A source has the same field, and takes SAT for NEG. */
typedef enum NUR_DestModifier {
    NUR_DSTMOD_NONE = 0,
    NUR_DSTMOD_SAT = 1,  /* clamps to the range from 0 to 1 */
    NUR_DSTMOD_SAT0 = 2, /* this and the next are not used */
    NUR_DSTMOD_SAT1 = 3,
    NUR_DSTMOD_INT_SAT = 4, /* an integer that does not fit becomes the nearest that does */
    NUR_DSTMOD_RTE = 5,
    NUR_DSTMOD_RTZ = 6,
    NUR_DSTMOD_RTP = 7,
} NUR_DestModifier;

typedef enum NUR_ModifierOrder {
    NUR_MODORDER_NONE = 0,
    NUR_MODORDER_ABS_FIRST = 1, /* -|x| */
    NUR_MODORDER_NEG_FIRST = 2, /* |-x| */
} NUR_ModifierOrder;

typedef enum NUR_OperandFlag {
    NUR_OPNDFLAG_HAS_HW_REG = 0x1,
    NUR_OPNDFLAG_T256_HI = 0x2, /* with the next one value of 256 bits */
    NUR_OPNDFLAG_T256_LO = 0x4,
    NUR_OPNDFLAG_5BIT_OFFSET = 0x8,    /* the offsets of an image access, packed into a number */
    NUR_OPNDFLAG_UNIFORM_INDEX = 0x10, /* the same for all threads */
    NUR_OPNDFLAG_FULL_READ = 0x20,     /* reads every channel that its swizzle names */
} NUR_OperandFlag;

/* How an operand is indexed. 1 to 4 name the channel of the index register. */
typedef enum NUR_IndexMode {
    NUR_INDEX_NONE = 0,
    NUR_INDEX_X = 1,
    NUR_INDEX_Y = 2,
    NUR_INDEX_Z = 3,
    NUR_INDEX_W = 4,
    NUR_INDEX_LOOP = 5,
    NUR_INDEX_VERTEX = 6,
} NUR_IndexMode;

/* The sub-operands of a texture-load modifier, and the bits that say which are there. */
typedef enum NUR_TexldSlot {
    NUR_TEXLD_BIAS = 0,
    NUR_TEXLD_LOD = 1, /* or the sample index */
    NUR_TEXLD_DX = 2,
    NUR_TEXLD_DY = 3,
    NUR_TEXLD_GATHER_COMP = 4,
    NUR_TEXLD_GATHER_REFZ = 5,
    NUR_TEXLD_OFFSET = 6,
    NUR_TEXLD_SLOT_COUNT = 7,
} NUR_TexldSlot;

typedef enum NUR_TexldFlag {
    NUR_TEXLDFLAG_BIAS = 0x1,
    NUR_TEXLDFLAG_LOD = 0x2,
    NUR_TEXLDFLAG_GRADIENT = 0x4,
    NUR_TEXLDFLAG_OFFSET = 0x8,
    NUR_TEXLDFLAG_GATHER = 0x10, /* COMP, REFZ or both */
    NUR_TEXLDFLAG_FETCH_MS = 0x20,
} NUR_TexldFlag;

/* Hardware registers from 128 on name inputs and address registers. */
typedef enum NUR_HwRegister {
    NUR_HWREG_FIRST_SPECIAL = 128,
    NUR_HWREG_INSTANCE_ID = 128,
    NUR_HWREG_VERTEX_ID = 129,
    NUR_HWREG_FACE = 130,
    NUR_HWREG_A0 = 131,
    NUR_HWREG_B0 = 132,
    NUR_HWREG_AL = 133,
    NUR_HWREG_NEXT_PC = 134,
    NUR_HWREG_MS_DEPTH = 135,
    NUR_HWREG_SAMPLE_POS = 136,
    NUR_HWREG_SAMPLE_ID = 137,
    NUR_HWREG_SAMPLE_MASK_IN = 138,
    NUR_HWREG_NONE = 0x3ff,
} NUR_HwRegister;

/* The arguments of a call; the operands follow the count. */
typedef struct NUR_Parameters {
    uint32_t count;
    NUR_Operand* args[];
} NUR_Parameters;

typedef struct NUR_PhiOperand {
    NUR_Operand* value;
    NUR_Label* label; /* of the predecessor */
    uint64_t flags;   /* only copied and saved */
} NUR_PhiOperand;

typedef struct NUR_PhiOperandArray {
    uint32_t count;
    NUR_PhiOperand* operands;
} NUR_PhiOperandArray;

typedef struct NUR_OperandLink {
    NUR_Operand* operand;
    struct NUR_OperandLink* next;
} NUR_OperandLink;

struct NUR_Operand {
    union {
        __extension__ struct {
            uint32_t kind : 5; /* NUR_OperandKind */
            uint32_t id : 20;  /* in the function's operand table; never changes */
            uint32_t isDest : 1;
            uint32_t rounding : 3; /* NUR_Rounding */
            uint32_t modifier : 3; /* NUR_SourceModifier or NUR_DestModifier */
        };
        __extension__ struct {
            uint32_t kindAndId : 25;
            uint32_t texldFlags : 6; /* NUR_TexldFlag; a NUR_OPND_TEXLD has these in their place */
            uint32_t spareHeaderBit : 1;
        };
        uint32_t header;
    };
    uint32_t typeId;
    uint32_t swizzle : 8;         /* of a source; of a destination the write enable */
    uint32_t precision : 3;       /* NUR_Precision */
    uint32_t isBigEndian : 1;     /* of an address */
    uint32_t modifierOrder : 2;   /* NUR_ModifierOrder */
    uint32_t componentOffset : 2; /* only copied and saved */
    uint32_t spareBits : 16;
    union {
        __extension__ struct {
            uint32_t hwChannel : 2; /* valid with NUR_OPNDFLAG_HAS_HW_REG */
            uint32_t hwRegister : 10;
            uint32_t hwHighRegister : 10; /* of the second thread in dual-16 mode */
            uint32_t hwHighChannel : 2;
            uint32_t leftShift : 3;
            uint32_t spareHwBits : 5;
        };
        uint32_t hwWord;
    };
    union {
        /* all that a NUR_OPND_TEXLD has of this union: NUR_TexldSlot; NULL when absent */
        NUR_Operand* texld[NUR_TEXLD_SLOT_COUNT];
        __extension__ struct {
            uint32_t flags; /* NUR_OperandFlag */
            uint32_t reserved;
            union {
                NUR_Symbol* symbol;
                NUR_Parameters* parameters;
                NUR_Label* label;
                NUR_Function* function;
                NUR_PhiOperandArray* phi;
                NUR_Operand* base;  /* NUR_OPND_ARRAY, NUR_OPND_FIELD */
                uint32_t intrinsic; /* NUR_IntrinsicKind */
                uint32_t constId;
                uint32_t nameId;
                uint32_t vxModifier;
                uint64_t payload;
            };
            union {
                __extension__ struct {
                    uint32_t isImmediateIndex : 1;
                    uint32_t indexMode : 3; /* NUR_IndexMode */
                    uint32_t subIndex : 2;  /* register within the symbol */
                    /* the constant index, or 20 bits of the index register's symbol id */
                    int32_t index : 20;
                    uint32_t spareIndexBits : 6;
                };
                uint32_t indexWord;
                NUR_OperandLink* indexList; /* NUR_OPND_ARRAY */
                uint32_t fieldId;           /* NUR_OPND_FIELD */
            };
            union {
                uint32_t immediate;
                float immediateFloat;
                int32_t matrixStride; /* of a block operand that is loaded or stored */
            };
            union {
                uint32_t immediateHigh; /* upper half of a 64-bit value */
                uint32_t matrixLayout;  /* NUR_LayoutFlag, with matrixStride */
            };
            void* nextFree; /* of a released operand */
            void* reservedTail[2];
        };
    };
};

/* What an operand touches; NUR_Operand_GetOperandInfo fills it. */
typedef struct NUR_OperandInfo {
    NUR_Operand* operand;
    uint32_t first;      /* virtual register, or the value, constant id, uniform index, symbol id */
    uint32_t count;      /* virtual registers */
    uint32_t symbolReg;  /* first register of the operand's symbol; NUR_NONE */
    uint32_t indexedReg; /* first register of the element that a constant index names */
    uint32_t flags : 16; /* NUR_OperandInfoFlag */
    uint32_t regClass : 4;    /* 1 for sampler indexing */
    uint32_t halfChannel : 2; /* this and the next are always 3, for both halves */
    uint32_t halfChannel2 : 2;
    uint32_t isOutputParameter : 1;
    uint32_t spareBits : 7;
    uint32_t secondId; /* always NUR_NONE */
} NUR_OperandInfo;

typedef enum NUR_OperandInfoFlag {
    NUR_OPNDINFO_ARRAY = 0x1,
    NUR_OPNDINFO_INPUT = 0x2,
    NUR_OPNDINFO_OUTPUT = 0x4,
    NUR_OPNDINFO_IMMEDIATE = 0x8,
    NUR_OPNDINFO_CONST = 0x10,
    NUR_OPNDINFO_VIRREG = 0x20, /* backed by virtual registers */
    NUR_OPNDINFO_UNIFORM = 0x40,
    NUR_OPNDINFO_SAMPLER = 0x80,
    NUR_OPNDINFO_SAMPLER_T = 0x100,
    NUR_OPNDINFO_IMAGE = 0x200,
    NUR_OPNDINFO_IMAGE_T = 0x400,
    NUR_OPNDINFO_TEXTURE = 0x800,
    NUR_OPNDINFO_TEMP = 0x1000, /* a register of no variable */
    NUR_OPNDINFO_SAMPLE_MASK = 0x2000,
    NUR_OPNDINFO_PER_PATCH = 0x4000,
    NUR_OPNDINFO_ARRAYED_PER_VERTEX = 0x8000,
} NUR_OperandInfoFlag;

/* ---------------------------------------------------------------- instructions */

#define NUR_MAX_SOURCES 5

typedef enum NUR_ThreadMode {
    NUR_THREAD_BOTH_DEFAULT = 0,
    NUR_THREAD_T0T1 = 1, /* one after the other */
    NUR_THREAD_T0 = 2,
    NUR_THREAD_T1 = 3,
    NUR_THREAD_HIGHPVEC2 = 4, /* not used */
} NUR_ThreadMode;

struct NUR_Inst {
    union {
        TZC_BI_LIST_NODE links; /* in the function's list */
        __extension__ struct {
            NUR_Inst* prev;
            NUR_Inst* next;
        };
    };
    union {
        NUR_Function* function;
        struct TZC_BASIC_BLOCK* block; /* with inBlock */
    };
    union {
        __extension__ struct {
            uint32_t sourceFile : 6;
            uint32_t sourceColumn : 10;
            uint32_t sourceLine : 16;
        };
        uint32_t sourceLocation;
    };
    uint32_t opcode : 10; /* NUR_Opcode */
    uint32_t id : 20;
    uint32_t flagA : 1; /* this and the next are only copied and saved */
    uint32_t flagB : 1;
    uint32_t typeId; /* of the result */
    union {
        __extension__ struct {
            uint32_t condition : 5; /* NUR_ConditionOp */
            uint32_t isPacked : 1;
            uint32_t isFullDef : 1; /* SWIZZLE: the destination is fully written */
            uint32_t isKept : 1;    /* a move or a load that must not be removed */
            uint32_t srcCount : 3;
            uint32_t threadMode : 3; /* NUR_ThreadMode */
            uint32_t inBlock : 1;
            uint32_t resOpType : 6;     /* NUR_ResOpType */
            uint32_t isFromPattern : 1; /* a lowering has made it */
            uint32_t isHoisted : 1;     /* only copied and saved */
            uint32_t isEndOfBlock : 1;
            uint32_t isUnaligned : 1;
            /* IMOD: finds a work group's part of the shared memory. Its divisor is how many run at
             * a time, for which another number stands until that is known */
            uint32_t isGroupPlace : 1;
            uint32_t spareBits : 6;
        };
        uint32_t control;
    };
    /* Instructions with the same number here, which write the same virtual register, keep it in one
     * place when hardware registers are given out. 0xffffffff none */
    uint32_t tie;
    NUR_Operand* dest;
    NUR_Operand* src[NUR_MAX_SOURCES];
    struct TZC_MC_INST* machineCode;
    uint32_t machineCodeCount;
    uint32_t machineCodeIndex; /* its pc; 0xffffffff none */
};

struct NUR_Label {
    uint32_t id;
    uint32_t symbolId;
    NUR_Inst* definition; /* the LABEL instruction */
    NUR_Link* referrers;  /* the jumps that target it */
};

/* ---------------------------------------------------------------- functions */

/* No pass asks for those without a comment: they are only kept and printed. */
typedef enum NUR_FunctionFlag {
    NUR_FUNCFLAG_INTRINSICS = 0x1,
    NUR_FUNCFLAG_INLINE = 0x2,   /* each call becomes the function's code */
    NUR_FUNCFLAG_NOINLINE = 0x4, /* none does, unless calls nest too deep */
    NUR_FUNCFLAG_INLINEHINT = 0x8,
    NUR_FUNCFLAG_READNONE = 0x10,
    NUR_FUNCFLAG_READONLY = 0x20,
    NUR_FUNCFLAG_STRUCTRET = 0x40,
    NUR_FUNCFLAG_NORETURN = 0x80,
    NUR_FUNCFLAG_INREG = 0x100,
    NUR_FUNCFLAG_BYVAL = 0x200,
    NUR_FUNCFLAG_KERNEL = 0x400, /* by NUR_FUNCSYM_KERNEL of its symbol; so are MAIN and ENTRY */
    NUR_FUNCFLAG_RECURSIVE = 0x800,
    NUR_FUNCFLAG_MAIN = 0x1000, /* where the shader begins */
    NUR_FUNCFLAG_STATIC = 0x2000,
    NUR_FUNCFLAG_EXTERN = 0x4000,
    NUR_FUNCFLAG_FORCE_INLINE = 0x20000, /* as INLINE */
    NUR_FUNCFLAG_MAIN_KERNEL = 0x80000,  /* the kernel whose code is that of main */
    NUR_FUNCFLAG_ENTRY = 0x100000,       /* main calls it first, to set global variables */
    NUR_FUNCFLAG_LINKED = 0x200000,      /* copied from a library */
    NUR_FUNCFLAG_STRICT_LOOPS = 0x400000,
    NUR_FUNCFLAG_HAS_CALL = 0x800000, /* known only when it is set */
    NUR_FUNCFLAG_HAS_BARRIER = 0x1000000,
} NUR_FunctionFlag;

/* A sampler with which a kernel reads an image. */
typedef struct NUR_KernelImageSampler {
    uint8_t imageNumber; /* of the ztUNIFORM */
    uint8_t isConstSampler;
    uint32_t sampler; /* the constant, or the number of a ztUNIFORM */
} NUR_KernelImageSampler;

typedef struct NUR_KernelProperty {
    uint32_t type;
    uint32_t valueCount;
    uint32_t values[3];
} NUR_KernelProperty;

/* What is known of an OpenCL kernel. */
typedef struct NUR_KernelInfo {
    uint32_t nameId;
    uint32_t localMemorySize;
    NUR_IdList uniformArgs; /* symbol ids */
    uint32_t samplerArgCount;
    NUR_ValueList imageSamplers; /* of NUR_KernelImageSampler */
    NUR_ValueList properties;    /* of NUR_KernelProperty */
    uint32_t isMain;             /* its code stands in the main function; may be left 0 */
} NUR_KernelInfo;

struct NUR_Function {
    TZC_BI_LIST insts; /* of NUR_Inst */
    uint32_t nextInstId;
    uint32_t nextLabelNumber;
    NUR_Shader* shader;
    uint32_t symbolId;
    uint32_t flags; /* NUR_FunctionFlag */
    uint32_t reserved;
    TZC_BLOCK_TABLE localSymbolTable;
    TZC_BLOCK_TABLE labelTable;
    TZC_BLOCK_TABLE operandTable;
    NUR_IdList localVariables;
    NUR_IdList parameters;
    NUR_IdList extraIds; /* only copied and saved */
    NUR_KernelInfo* kernelInfo;
    int32_t firstTemp;
    int32_t tempCount;
    struct TZC_CALL_GRAPH_NODE* callNode; /* its control-flow graph lies in there */
    uint64_t debugEntry;                  /* all ones when none */
    struct TZC_DI_CONTEXT* debugInfo;
};

#ifdef __cplusplus
TZC_LAYOUT(NUR_Operand, 72);
TZC_LAYOUT(NUR_Inst, 112);
TZC_LAYOUT(NUR_Label, 24);
TZC_LAYOUT(NUR_PhiOperand, 24);
TZC_LAYOUT(NUR_KernelInfo, 112);
TZC_LAYOUT(NUR_Function, 384);
#endif

#endif
