/* The records of the NUR representation, from the shader down to one operand.
 *
 * A front end builds a shader through the exported NUR_* functions and writes the fields that have
 * no function of their own. The layouts are therefore fixed; the binary form stores several of
 * these records as they lie in memory.
 */
#ifndef TZC_NUR_H
#define TZC_NUR_H

#include "tzc/base.h"
#include "tzc/dumper.h"
#include "tzc/list.h"
#include "tzc/memory.h"
#include "tzc/nur_intrinsics.h"
#include "tzc/nur_opcodes.h"
#include "tzc/nur_swizzle.h"
#include "tzc/nur_types.h"
#include "tzc/tables.h"

/* An id names an entry of one of the shader's or a function's tables. Bit 30 marks the ids that a
 * function's own tables hand out. */
#define NUR_NONE 0x3fffffffu
#define NUR_ID_INDEX_MASK 0x3fffffffu
#define NUR_ID_LOCAL 0x40000000u

typedef struct NUR_Shader NUR_Shader;
typedef struct NUR_Function NUR_Function;
typedef struct NUR_Inst NUR_Inst;
typedef struct NUR_Operand NUR_Operand;
typedef struct NUR_Symbol NUR_Symbol;
typedef struct NUR_Label NUR_Label;
typedef struct NUR_Uniform NUR_Uniform;

/* Owned by other rooms; the representation only points at them. */
struct TZC_BASIC_BLOCK;
struct TZC_CALL_GRAPH_NODE;
struct TZC_COMPILE_PARAM;
struct TZC_DI_CONTEXT;
struct TZC_DUMP_OPTIONS;
struct TZC_MC_INST;
struct TZC_SHADER_RES_ALLOC;
struct TZC_SHADER_RESOURCE_LAYOUT;

/* ---------------------------------------------------------------- lists */

/* A growable list of ids. */
typedef struct NUR_IdList {
    TZC_MM* mm;
    uint32_t capacity;
    uint32_t count;
    uint32_t* ids;
} NUR_IdList;

/* A growable array of elements of one size. */
typedef struct NUR_ValueList {
    TZC_MM* mm;
    uint32_t capacity;
    uint32_t count;
    uint32_t elementSize;
    void* elements;
} NUR_ValueList;

/* One cell of a reference list, such as the jumps that target a label. */
typedef struct NUR_Link {
    struct NUR_Link* next;
    void* reference;
} NUR_Link;

/* ---------------------------------------------------------------- constants */

/* A constant of up to 32 words; equal constants of a shader share one id. One component takes one
 * word (two for 64-bit types); halves are held as 32-bit floats. */
typedef struct NUR_Const {
    uint32_t id;
    uint32_t typeId;
    union {
        uint32_t u32[32];
        int32_t i32[32];
        float f32[32];
        uint64_t u64[16];
    } value;
} NUR_Const;

/* ---------------------------------------------------------------- types */

typedef enum NUR_TypeFlag {
    NUR_TYPEFLAG_DERIVED = 0x1, /* arrays, pointers and typedefs */
    NUR_TYPEFLAG_BUILTIN = 0x2,
    NUR_TYPEFLAG_UNION = 0x10,
    NUR_TYPEFLAG_ANONYMOUS = 0x40, /* the generated name takes part in identity */
    NUR_TYPEFLAG_UNSIZED_ARRAY = 0x40000,
} NUR_TypeFlag;

typedef struct NUR_Type {
    uint32_t baseTypeId; /* element, pointee, typedef base or return type */
    uint32_t flags;      /* NUR_TypeFlag, and the row's flags of a built-in type */
    uint32_t typeId;
    uint32_t kind : 4; /* NUR_TypeKind */
    uint32_t alignmentLog2 : 3;
    uint32_t qualifier : 3;    /* 1 const, 2 volatile, 4 restrict */
    uint32_t addressSpace : 2; /* NUR_AddressSpace */
    uint32_t duplicateCount : 8;
    uint32_t reservedBits : 12;
    uint32_t arrayStride; /* bytes; 0 when not given */
    uint32_t reserved0;
    uint32_t reserved1; /* NUR_NONE */
    uint32_t nameId;
    union {
        uint32_t arrayLength;
        uint32_t byteSize;      /* built-in types and pointers */
        NUR_IdList* fields;     /* symbol ids; NULL for a struct without fields */
        NUR_IdList* parameters; /* type ids of a function type */
        uint64_t payload;
    };
} NUR_Type;

typedef enum NUR_AddressSpace {
    NUR_ADDRSPACE_NONE = 0,
    NUR_ADDRSPACE_GLOBAL = 1,
    NUR_ADDRSPACE_CONSTANT = 2,
    NUR_ADDRSPACE_LOCAL = 3,
} NUR_AddressSpace;

/* Where a field lies in its struct. */
typedef struct NUR_FieldInfo {
    int32_t offset; /* the four are -1 until given or laid out */
    int32_t arrayStride;
    int32_t matrixStride;
    int32_t alignment;
    uint8_t isBitField : 1;
    uint8_t bitCount : 7;
    uint8_t startBit;
    uint16_t regOffset; /* virtual registers before the field */
} NUR_FieldInfo;

/* Symbol -> alias of the symbol. */
typedef struct NUR_SymAliasTable {
    TZC_HASH_TABLE* table;
    TZC_MM* mm;
} NUR_SymAliasTable;

/* ---------------------------------------------------------------- symbols */

typedef enum NUR_SymbolKind {
    NUR_SYM_UNKNOWN = 0,
    NUR_SYM_UNIFORM = 1,
    NUR_SYM_UBO = 2,
    NUR_SYM_VARIABLE = 3,
    NUR_SYM_BUFFER = 4,
    NUR_SYM_FIELD = 5,
    NUR_SYM_FUNCTION = 6,
    NUR_SYM_SAMPLER = 7,
    NUR_SYM_SAMPLER_T = 8,
    NUR_SYM_TEXTURE = 9,
    NUR_SYM_IMAGE = 10,
    NUR_SYM_IMAGE_T = 11,
    NUR_SYM_CONST = 12,
    NUR_SYM_VIRREG = 13,
    NUR_SYM_TYPE = 14,
    NUR_SYM_LABEL = 15,
    NUR_SYM_IOBLOCK = 16,
    NUR_SYM_KIND_COUNT = 17,
} NUR_SymbolKind;

/* What a variable-like symbol is to its shader or function. */
typedef enum NUR_StorageClass {
    NUR_STORAGE_NONE = 0,
    NUR_STORAGE_IN = 1,
    NUR_STORAGE_OUT = 2,
    NUR_STORAGE_PATCH_IN = 3,
    NUR_STORAGE_PATCH_OUT = 4,
    NUR_STORAGE_PATCH_INOUT = 5,
    NUR_STORAGE_INOUT = 6,
    NUR_STORAGE_LOCAL = 7,
    NUR_STORAGE_GLOBAL = 8,
    NUR_STORAGE_INPARM = 9,
    NUR_STORAGE_OUTPARM = 10,
    NUR_STORAGE_IOPARM = 11,
    NUR_STORAGE_FUNC_STATIC = 12,
    NUR_STORAGE_FILE_STATIC = 13,
    NUR_STORAGE_EXTERN = 14,
    NUR_STORAGE_REGISTER = 15,
    NUR_STORAGE_UNNAMED = 16,
    NUR_STORAGE_ADDR_REG = 17,
    NUR_STORAGE_SHARED = 18,
} NUR_StorageClass;

/* What a uniform-like symbol stands for; it takes the place of the storage class. */
typedef enum NUR_UniformKind {
    NUR_UNIFORM_PLAIN = 0,
    NUR_UNIFORM_KERNEL_ARG = 1,
    NUR_UNIFORM_KERNEL_ARG_LOCAL = 2,
    NUR_UNIFORM_KERNEL_ARG_SAMPLER = 3,
    NUR_UNIFORM_KERNEL_ARG_CONST = 4,
    NUR_UNIFORM_KERNEL_ARG_LOCAL_MEM_SIZE = 5,
    NUR_UNIFORM_KERNEL_ARG_PRIVATE = 6,
    NUR_UNIFORM_LOCAL_ADDR_SPACE = 7,
    NUR_UNIFORM_PRIVATE_ADDR_SPACE = 8,
    NUR_UNIFORM_CONST_ADDR_SPACE = 9,
    NUR_UNIFORM_GLOBAL_SIZE = 10,
    NUR_UNIFORM_LOCAL_SIZE = 11,
    NUR_UNIFORM_NUM_GROUPS = 12,
    NUR_UNIFORM_NUM_GROUPS_FOR_SINGLE_GPU = 13,
    NUR_UNIFORM_GLOBAL_OFFSET = 14,
    NUR_UNIFORM_WORK_DIM = 15,
    NUR_UNIFORM_TRANS_FEEDBACK_BUFFER = 16,
    NUR_UNIFORM_TRANS_FEEDBACK_STATE = 17,
    NUR_UNIFORM_PRINTF_ADDRESS = 18,
    NUR_UNIFORM_WORKITEM_PRINTF_BUFFER_SIZE = 19,
    NUR_UNIFORM_UNIFORM_BLOCK_MEMBER = 20,
    NUR_UNIFORM_UNIFORM_BLOCK_ADDR = 21,
    NUR_UNIFORM_LOD_MIN_MAX = 22,
    NUR_UNIFORM_LEVEL_BASE_SIZE = 23,
    NUR_UNIFORM_LEVELS_SAMPLES = 24,
    NUR_UNIFORM_UNIFORM_STRUCT = 25,
    NUR_UNIFORM_STORAGE_BLOCK_ADDR = 26,
    NUR_UNIFORM_SAMPLE_LOCATION = 27,
    NUR_UNIFORM_MULTISAMPLE_BUFFERS = 28,
    NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS = 29,
    NUR_UNIFORM_CONST_BORDER_VALUE = 30,
    NUR_UNIFORM_PUSH_CONSTANT = 31,
    NUR_UNIFORM_SAMPLED_IMAGE = 32,
    NUR_UNIFORM_EXTRA_LAYER = 33,
    NUR_UNIFORM_BASE_INSTANCE = 34,
    NUR_UNIFORM_GL_SAMPLER_FOR_IMAGE_T = 35,
    NUR_UNIFORM_GL_IMAGE_FOR_IMAGE_T = 36,
    NUR_UNIFORM_WORK_THREAD_COUNT = 37,
    NUR_UNIFORM_WORK_GROUP_COUNT = 38,
    NUR_UNIFORM_LOCALTIME_CONST = 39,
    NUR_UNIFORM_GENERAL_PATCH = 40,
    NUR_UNIFORM_WORK_GROUP_ID_OFFSET = 41,
    NUR_UNIFORM_GLOBAL_INVOCATION_ID_OFFSET = 42,
    NUR_UNIFORM_TEXEL_BUFFER_TO_IMAGE = 43,
    NUR_UNIFORM_GLOBAL_WORK_SCALE = 44,
    NUR_UNIFORM_VIEW_INDEX = 45,
    NUR_UNIFORM_KIND_COUNT = 46,
} NUR_UniformKind;

typedef enum NUR_Precision {
    NUR_PRECISION_DEFAULT = 0,
    NUR_PRECISION_LOW = 1,
    NUR_PRECISION_MEDIUM = 2,
    NUR_PRECISION_HIGH = 3,
    NUR_PRECISION_ANY = 4,
} NUR_Precision;

typedef enum NUR_Qualifier {
    NUR_QUALIFIER_CONST = 1,
    NUR_QUALIFIER_VOLATILE = 2,
    NUR_QUALIFIER_RESTRICT = 4,
    NUR_QUALIFIER_READ_ONLY = 8,
    NUR_QUALIFIER_WRITE_ONLY = 16,
} NUR_Qualifier;

/* Flags of a symbol. From bit 17 on the kinds of symbols use the bits each in its own way. */
typedef enum NUR_SymbolFlag {
    NUR_SYMFLAG_ENABLED = 0x1,
    NUR_SYMFLAG_INACTIVE = 0x2,
    NUR_SYMFLAG_FLAT = 0x4,
    NUR_SYMFLAG_INVARIANT = 0x8,
    NUR_SYMFLAG_NEEDS_EXPANSION = 0x10, /* its registers are given when symbols are expanded */
    NUR_SYMFLAG_NO_VIRREG = 0x20,       /* the value does not live in virtual registers */
    NUR_SYMFLAG_LOCAL = 0x40,           /* lives in a function's own table */
    NUR_SYMFLAG_FIELD = 0x80,
    NUR_SYMFLAG_COMPILER_GEN = 0x100,
    NUR_SYMFLAG_BUILTIN = 0x200,
    NUR_SYMFLAG_ARRAYED_PER_VERTEX = 0x400,
    NUR_SYMFLAG_PRECISE = 0x800,
    NUR_SYMFLAG_LD_ST_ATTR = 0x1000,
    NUR_SYMFLAG_STATICALLY_USED = 0x2000,
    NUR_SYMFLAG_IOBLOCK_MEMBER = 0x4000,
    NUR_SYMFLAG_INSTANCE_MEMBER = 0x8000,
    NUR_SYMFLAG_MATCH_BY_LOCATION = 0x10000, /* linking compares location and binding, not names */
    NUR_SYMFLAG_ALLOCATE_IF_UNUSED = 0x1000000,
    NUR_SYMFLAG_UNUSED = 0x2000000,
    NUR_SYMFLAG_VECTORIZED_OUT = 0x8000000, /* merged into another symbol */
    NUR_SYMFLAG_UNDEFINED = 0x20000000,
    NUR_SYMFLAG_PASS_BY_REF = 0x40000000,

    /* inputs and outputs */
    NUR_IOFLAG_CENTROID = 0x20000,
    NUR_IOFLAG_SAMPLE = 0x40000,
    NUR_IOFLAG_POINT_COORD = 0x4000000,

    /* uniforms, samplers, images */
    NUR_UNIFLAG_LOAD_TIME_CONST = 0x20000,
    NUR_UNIFLAG_INITIALIZED = 0x40000, /* has a value at compile time */
    NUR_UNIFLAG_USED = 0x80000,
    NUR_UNIFLAG_USED_IN_LTC = 0x100000,
    NUR_UNIFLAG_MOVED_TO_DUB = 0x200000,
    NUR_UNIFLAG_USED_IN_TEXTURE_SIZE = 0x400000,
    NUR_UNIFLAG_IMPLICITLY_USED = 0x800000,
    NUR_UNIFLAG_FORCED_ACTIVE = 0x1000000,
    NUR_UNIFLAG_MOVING_TO_DUBO = 0x2000000,
    NUR_UNIFLAG_ALWAYS_IN_DUB = 0x4000000,
    NUR_UNIFLAG_MOVED_TO_DUBO = 0x8000000,
    NUR_UNIFLAG_MOVED_TO_CUBO = 0x10000000,
    NUR_UNIFLAG_ATOMIC_COUNTER = 0x20000000,
    NUR_UNIFLAG_SAMPLER_AS_CONST = 0x40000000,

    /* uniform blocks */
    NUR_UBOFLAG_DEFAULT_BLOCK = 0x20000,
    NUR_UBOFLAG_CONSTANT_BLOCK = 0x40000,

    /* functions */
    NUR_FUNCSYM_KERNEL = 0x20000,
    NUR_FUNCSYM_MAIN = 0x40000,
    NUR_FUNCSYM_ENTRY = 0x100000,
    NUR_FUNCSYM_DECLARED_ONLY = 0x400000,
} NUR_SymbolFlag;

typedef enum NUR_SymbolFlag2 {
    NUR_SYMFLAG2_NOPERSPECTIVE = 0x1,
    NUR_SYMFLAG2_START_AT_X = 0x4,
    NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER = 0x10,
    /* function-static; on uniforms: named by the resource layout */
    NUR_SYMFLAG2_FUNC_STATIC = 0x1000,
} NUR_SymbolFlag2;

typedef enum NUR_LayoutFlag {
    NUR_LAYOUT_PACKED = 0x1,
    NUR_LAYOUT_SHARED = 0x2,
    NUR_LAYOUT_STD140 = 0x4,
    NUR_LAYOUT_ROW_MAJOR = 0x8,
    NUR_LAYOUT_COLUMN_MAJOR = 0x10,
    NUR_LAYOUT_HAS_LOCATION = 0x20,
    NUR_LAYOUT_STD430 = 0x40,
    NUR_LAYOUT_HAS_BINDING = 0x80,
    NUR_LAYOUT_HAS_OFFSET = 0x100,
    NUR_LAYOUT_HAS_BLEND = 0x200, /* the mode in bits 20 to 23 */
    NUR_LAYOUT_HAS_IMAGE_FORMAT = 0x400,
    NUR_LAYOUT_HAS_COMPONENT = 0x800,
} NUR_LayoutFlag;
#define NUR_LAYOUT_BLEND_SHIFT 20
#define NUR_LAYOUT_BLEND_MASK 0xfu

typedef struct NUR_UniformBlock NUR_UniformBlock;
typedef struct NUR_StorageBlock NUR_StorageBlock;
typedef struct NUR_IoBlock NUR_IoBlock;

struct NUR_Symbol {
    uint32_t kind : 6;              /* NUR_SymbolKind */
    uint32_t storageClass : 6;      /* NUR_StorageClass or NUR_UniformKind */
    uint32_t addressSpace : 2;      /* NUR_AddressSpace */
    uint32_t precision : 3;         /* NUR_Precision */
    uint32_t declaredPrecision : 3; /* NUR_Precision */
    uint32_t qualifier : 9;         /* NUR_Qualifier */
    uint32_t spareBits : 3;
    /* the hardware location after allocation, and the channel map of a uniform or image */
    uint32_t componentMap : 8;
    uint32_t hwRegister : 10;
    uint32_t hwChannel : 2;
    uint32_t hwHighRegister : 10;
    uint32_t hwHighChannel : 2;
    uint32_t reserved0;
    uint32_t typeId;
    uint32_t redirectId; /* first leaf of a flattened symbol */
    uint32_t flags;      /* NUR_SymbolFlag */
    uint32_t flags2;     /* NUR_SymbolFlag2 */
    uint32_t id;
    uint32_t ioBlockId;
    /* layout: these 52 bytes are stored as one block */
    uint32_t layoutFlags; /* NUR_LayoutFlag */
    uint32_t imageFormat;
    int32_t location;
    int32_t component;
    int32_t sourceLocation; /* location of the output that this one was split off */
    int32_t ioIndex;
    int32_t descriptorSet;
    int32_t binding;
    uint32_t offset;
    int32_t ioMemOffset;
    int32_t firstMappingIndex;
    int32_t constArrayIndex;
    int32_t firstUavIndex;

    union {
        NUR_Shader* ownerShader;
        NUR_Function* ownerFunction; /* with NUR_SYMFLAG_LOCAL */
    };
    union {
        uint32_t nameId;
        uint32_t regNumber; /* NUR_SYM_VIRREG */
        uint32_t constId;   /* NUR_SYM_CONST */
    };
    uint32_t reserved1;
    union {
        NUR_Uniform* uniform; /* uniforms, samplers and images */
        NUR_UniformBlock* uniformBlock;
        NUR_StorageBlock* storageBlock;
        NUR_IoBlock* ioBlock;
        NUR_FieldInfo* fieldInfo;
        NUR_Function* function;
        uint32_t firstVirReg; /* NUR_SYM_VARIABLE */
        uint32_t variableId;  /* NUR_SYM_VIRREG: the variable it belongs to */
        uint64_t payload;
    };
    union {
        uint32_t structTypeId; /* NUR_SYM_FIELD */
        uint32_t regOffset;    /* NUR_SYM_VIRREG: its place in the variable */
        uint32_t samplerId;    /* sampled image: its separate sampler */
    };
    uint32_t samplerFunctionId; /* sampled image: whose table holds the sampler */
    uint32_t functionId;        /* the function of a local; of a sampled image's separate image */
    uint32_t imageId;           /* sampled image: its separate image */
    union {
        uint32_t endVirReg; /* one past the last register; 0 unknown */
        __extension__ struct {
            uint16_t samplerIndex; /* sampled image: the elements of its two arrays */
            uint16_t imageIndex;
        };
    };
    uint32_t containerId; /* NUR_SYM_FIELD: the variable or field that contains it */
};

/* What is known of an image at compile time. */
typedef struct TZC_IMAGE_DESC {
    uint16_t known;
    uint16_t type;
    uint16_t order;
    uint16_t dataType;
    uint8_t imageClass;
    uint8_t reserved[23];
} TZC_IMAGE_DESC;

/* The record of a uniform, sampler or image symbol. */
struct NUR_Uniform {
    uint32_t symbolId;
    uint16_t index;           /* place in the shader's list of uniforms */
    uint16_t physicalIndex;   /* 0xffff none */
    uint32_t bindingKey : 12; /* 0xfff none */
    uint32_t imageClass : 2;
    uint32_t samplerClass : 2;
    uint32_t spareBits : 16;
    uint32_t flags;     /* NUR_UniformRecordFlag */
    uint16_t groupEnd;  /* last uniform of its group; 0xffff none */
    int16_t blockIndex; /* uniform block it is a member of; -1 none */
    int32_t offset;     /* bytes in that block; -1 none */
    int32_t usedCount;  /* elements in use; -1 not computed */
    uint32_t address;
    /* constant registers or sampler slots; all ones = none */
    int32_t requestedReg : 10;
    int32_t hwReg : 10;
    int32_t hwRegHigh : 10;
    uint32_t isPointer : 2;
    uint32_t swizzle;
    uint32_t typeId;       /* when the symbol has none */
    uint32_t linkedSymbol; /* the symbol that this uniform serves; NUR_NONE */
    union {
        uint32_t constId;
        uint32_t* constIds; /* one for each element of an array */
        uint64_t constPayload;
    };
    uint32_t resOpMaskCount;
    uint32_t reserved;
    uint32_t* resOpMasks; /* one for each element */
    union {
        uint32_t words[14];
        struct {
            uint32_t nextAddressId; /* next address uniform derived from this one */
            uint32_t ownerId;
            uint32_t companionId;
            uint32_t constSymbolId;
            uint32_t pair[2];
        } plain;
        struct {
            uint32_t lodMinMaxId;
            uint32_t levelBaseSizeId;
            uint32_t levelsSamplesId;
            uint32_t samplerRecordId;
            uint32_t texelBufferSamplerId;
            uint32_t boundValue; /* NUR_SAMPLER_UNBOUND */
        } sampler;
        struct {
            TZC_IMAGE_DESC desc;
            uint32_t boundSampler; /* NUR_SAMPLER_UNBOUND */
            uint32_t samplerId;
            uint32_t nextVariantId;
            uint32_t firstImageId;
            uint32_t libFuncNameId;
            uint32_t companionId;
        } image;
    };
};
#define NUR_SAMPLER_UNBOUND 0x7fffffffu

typedef enum NUR_UniformRecordFlag {
    NUR_UNIREC_BUFFER = 0x2,
    NUR_UNIREC_BUFFER_ACCESS = 0x4, /* push constants read from memory */
} NUR_UniformRecordFlag;

typedef enum NUR_BlockFlag {
    NUR_BLOCK_UNSIZED = 0x1, /* the last member is sized at run time */
    NUR_BLOCK_SHARED = 0x2,  /* shared memory; a storage block with an address uniform */
    NUR_BLOCK_MATCHED = 0x4, /* compared when the blocks of two stages are matched */
    NUR_BLOCK_CONSTANTS = 0x8,
    NUR_BLOCK_PUSH_CONSTANT = 0x10,
} NUR_BlockFlag;

struct NUR_UniformBlock {
    uint32_t symbolId;
    uint32_t flags; /* NUR_BlockFlag */
    uint16_t blockIndex;
    uint16_t reserved;
    uint32_t uniformId; /* the uniform that holds its address; NUR_NONE */
    uint32_t dataSize;
    uint32_t memberCount;
    NUR_Uniform** members;
};

struct NUR_StorageBlock {
    uint32_t symbolId;
    uint32_t flags; /* NUR_BlockFlag */
    uint16_t blockIndex;
    uint16_t reserved;
    uint32_t uniformId;
    uint32_t dataSize;
    uint32_t memberCount;
    uint32_t* members; /* symbol ids */
};

struct NUR_IoBlock {
    uint32_t symbolId;
    uint32_t flags;
    uint16_t blockIndex;
    uint16_t reserved;
    int32_t blockNameLength;    /* 0: the whole name */
    int32_t instanceNameLength; /* positive: members belong to the instance */
    uint32_t direction;         /* 1 in, 2 out */
};

/* ---------------------------------------------------------------- operands */

typedef enum NUR_OperandKind {
    NUR_OPND_NONE = 0,
    NUR_OPND_UNDEF = 1,
    NUR_OPND_SYMBOL = 2,
    NUR_OPND_VIRREG = 3,
    NUR_OPND_SAMPLER_INDEXING = 4,
    NUR_OPND_PARAMETERS = 5,
    NUR_OPND_TEXLD = 6, /* modifiers of a texture load */
    NUR_OPND_ARRAY = 7,
    NUR_OPND_FIELD = 8,
    NUR_OPND_LABEL = 9,
    NUR_OPND_FUNCTION = 10,
    NUR_OPND_INTRINSIC = 11,
    NUR_OPND_IMMEDIATE = 12,
    NUR_OPND_CONST = 13,
    NUR_OPND_UNUSED = 15, /* released */
    NUR_OPND_VX_MODIFIER = 16,
    NUR_OPND_SIZEOF = 17,
    NUR_OPND_OFFSETOF = 18,
    NUR_OPND_PHI = 19,
    NUR_OPND_NAME = 21,
} NUR_OperandKind;

typedef enum NUR_Rounding {
    NUR_ROUND_NONE = 0,
    NUR_ROUND_RTE = 1,
    NUR_ROUND_RTZ = 2,
    NUR_ROUND_RTP = 3,
    NUR_ROUND_RTN = 4,
    NUR_ROUND_GT = 6,
    NUR_ROUND_LT = 7,
} NUR_Rounding;

/* Modifier bits of a source. */
typedef enum NUR_SourceModifier {
    NUR_SRCMOD_NEG = 1,
    NUR_SRCMOD_ABS = 2, /* conjugate on complex opcodes */
    NUR_SRCMOD_X3 = 4,
} NUR_SourceModifier;

/* Modifier value of a destination. */
typedef enum NUR_DestModifier {
    NUR_DSTMOD_NONE = 0,
    NUR_DSTMOD_SAT = 1,
    NUR_DSTMOD_SAT0 = 2,
    NUR_DSTMOD_SAT1 = 3,
    NUR_DSTMOD_INT_SAT = 4,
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
    NUR_OPNDFLAG_T256_HI = 0x2,
    NUR_OPNDFLAG_T256_LO = 0x4,
    NUR_OPNDFLAG_5BIT_OFFSET = 0x8,
    NUR_OPNDFLAG_UNIFORM_INDEX = 0x10,
    NUR_OPNDFLAG_FULL_READ = 0x20, /* reads every channel that its swizzle names */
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
    NUR_TEXLDFLAG_GATHER = 0x10,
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
    uint64_t flags;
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
            uint32_t texldFlags : 6; /* NUR_TexldFlag, for NUR_OPND_TEXLD */
            uint32_t spareHeaderBit : 1;
        };
        uint32_t header;
    };
    uint32_t typeId;
    uint32_t swizzle : 8;       /* of a source; of a destination the write enable */
    uint32_t precision : 3;     /* NUR_Precision */
    uint32_t isBigEndian : 1;   /* of an address */
    uint32_t modifierOrder : 2; /* NUR_ModifierOrder */
    uint32_t componentOffset : 2;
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
        NUR_Operand* texld[NUR_TEXLD_SLOT_COUNT]; /* NUR_TexldSlot; NULL when absent */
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
    uint32_t
        first; /* first virtual register, or the value, constant id, uniform index, symbol id */
    uint32_t count;     /* virtual registers */
    uint32_t symbolReg; /* first register of the operand's symbol; NUR_NONE */
    uint32_t indexedReg;
    uint32_t flags : 16;   /* NUR_OperandInfoFlag */
    uint32_t regClass : 4; /* 1 for sampler indexing */
    uint32_t halfChannel : 2;
    uint32_t halfChannel2 : 2;
    uint32_t isOutputParameter : 1;
    uint32_t spareBits : 7;
    uint32_t secondId;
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
    NUR_THREAD_HIGHPVEC2 = 4,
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
    uint32_t flagA : 1;
    uint32_t flagB : 1;
    uint32_t typeId; /* of the result */
    union {
        __extension__ struct {
            uint32_t condition : 5; /* NUR_ConditionOp */
            uint32_t isPacked : 1;
            uint32_t isFullDef : 1; /* SWIZZLE: the destination is fully written */
            uint32_t isKept : 1;    /* a move that must not be removed */
            uint32_t srcCount : 3;
            uint32_t threadMode : 3; /* NUR_ThreadMode */
            uint32_t inBlock : 1;
            uint32_t resOpType : 6; /* NUR_ResOpType */
            uint32_t isFromPattern : 1;
            uint32_t isHoisted : 1;
            uint32_t isEndOfBlock : 1;
            uint32_t isUnaligned : 1;
            uint32_t spareBits : 7;
        };
        uint32_t control;
    };
    uint32_t reserved; /* 0xffffffff */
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

typedef enum NUR_FunctionFlag {
    NUR_FUNCFLAG_INTRINSICS = 0x1,
    NUR_FUNCFLAG_INLINE = 0x2,
    NUR_FUNCFLAG_NOINLINE = 0x4,
    NUR_FUNCFLAG_INLINEHINT = 0x8,
    NUR_FUNCFLAG_READNONE = 0x10,
    NUR_FUNCFLAG_READONLY = 0x20,
    NUR_FUNCFLAG_STRUCTRET = 0x40,
    NUR_FUNCFLAG_NORETURN = 0x80,
    NUR_FUNCFLAG_INREG = 0x100,
    NUR_FUNCFLAG_BYVAL = 0x200,
    NUR_FUNCFLAG_KERNEL = 0x400,
    NUR_FUNCFLAG_RECURSIVE = 0x800,
    NUR_FUNCFLAG_MAIN = 0x1000,
    NUR_FUNCFLAG_STATIC = 0x2000,
    NUR_FUNCFLAG_EXTERN = 0x4000,
    NUR_FUNCFLAG_FORCE_INLINE = 0x20000,
    NUR_FUNCFLAG_MAIN_KERNEL = 0x80000,
    NUR_FUNCFLAG_ENTRY = 0x100000,
    NUR_FUNCFLAG_STRICT_LOOPS = 0x400000, /* a back edge's target must dominate its source */
    NUR_FUNCFLAG_HAS_CALL = 0x800000,     /* known only when it is set */
    NUR_FUNCFLAG_HAS_BARRIER = 0x1000000,
} NUR_FunctionFlag;

/* A sampler with which a kernel reads an image. */
typedef struct NUR_KernelImageSampler {
    uint8_t imageNumber;
    uint8_t isConstSampler;
    uint32_t sampler;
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
    uint32_t isMain;             /* its code stands in the main function */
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
    NUR_IdList extraIds;
    NUR_KernelInfo* kernelInfo;
    int32_t firstTemp;
    int32_t tempCount;
    struct TZC_CALL_GRAPH_NODE* callNode; /* its control-flow graph lies in there */
    uint64_t debugEntry;                  /* all ones when none */
    struct TZC_DI_CONTEXT* debugInfo;
};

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
    NUR_SHADERFLAG_LEGACY_BIT0 = 0x1,
    NUR_SHADERFLAG_LEGACY_BIT1 = 0x2,
    NUR_SHADERFLAG_SEPARATE_PROGRAM = 0x4, /* linked without its neighbouring stages */
    NUR_SHADERFLAG_READS_INVOCATION_ID = 0x10,
    NUR_SHADERFLAG_READS_PRIMITIVE_ID_IN = 0x20,
    NUR_SHADERFLAG_SAMPLER_INDEXING = 0x40,
    NUR_SHADERFLAG_HIGHP_OUTPUT_ARRAY = 0x80,
    NUR_SHADERFLAG_BOUNDED_BY_GROUP = 0x100, /* also: holds a barrier */
    NUR_SHADERFLAG_SSA = 0x800,
    NUR_SHADERFLAG_FRONT_END_SSA = 0x1000,
    NUR_SHADERFLAG_ATTR_ACCESS_LOWERED = 0x4000,
    NUR_SHADERFLAG_SAMPLE_VALUES = 0x8000, /* a register holds its sample's id, position or mask */
    NUR_SHADERFLAG_POINT_COORD_FROM_GS = 0x10000, /* the geometry stage comes directly before */
    NUR_SHADERFLAG_PRIMITIVE_ID_FROM_GS = 0x20000,
    NUR_SHADERFLAG_SAMPLE_RATE = 0x40000, /* runs once for each sample */
    NUR_SHADERFLAG_POST_PASS = 0x80000,
    NUR_SHADERFLAG_PER_PATCH_LAYOUT = 0x100000,
    NUR_SHADERFLAG_COMPACT_PATCH_IO = 0x200000, /* at most 4 vertices on either side of the patch */
    NUR_SHADERFLAG_EMULATED_SHARED = 0x400000,
    NUR_SHADERFLAG_LOCAL_ATOMICS = 0x800000,
    NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS = 0x2000000,
    NUR_SHADERFLAG_BOUNDED_BY_GROUP_TOO = 0x10000000, /* has the uniform of the thread count */
    NUR_SHADERFLAG_COMPONENT_PACKING = 0x20000000,
} NUR_ShaderFlag;

typedef enum NUR_ShaderFlag2 {
    NUR_SHADERFLAG2_GROUP_ID_OFFSET = 0x4,
    NUR_SHADERFLAG2_NO_DUMP = 0x8,
    NUR_SHADERFLAG2_MACHINE_LOWERED = 0x10,
    NUR_SHADERFLAG2_ROBUST_ADDRESSES = 0x20,
    NUR_SHADERFLAG2_FLAT_INVOCATION_INDEX = 0x40,
} NUR_ShaderFlag2;

/* The outputs that transform feedback captures. */
typedef struct NUR_FeedbackRegInfo {
    uint32_t symbolId;
    uint32_t byteSize;
    int32_t itemCount;
    uint32_t reserved;
    uint64_t* items;
} NUR_FeedbackRegInfo;

typedef struct NUR_TransformFeedbackInfo {
    NUR_IdList* varyings;
    int32_t bufferMode; /* 0 interleaved */
    uint32_t reserved0;
    NUR_ValueList* regInfos; /* of NUR_FeedbackRegInfo */
    union {
        uint32_t stride;   /* interleaved */
        uint32_t* strides; /* one for each buffer */
    };
    uint32_t bufferCount;
    uint32_t reserved1;
} NUR_TransformFeedbackInfo;

/* The size of the work group, or how a primitive is put together. */
typedef union NUR_StageLayout {
    struct {
        uint32_t groupSize[3];
        uint32_t isGroupSizeDeclared;
        uint32_t isGroupSizeAdjusted;
        uint32_t defaultGroupSize;
        uint16_t cutFactors[3]; /* by which the work group was made smaller */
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
    uint32_t isNewRegAlloc;
    uint32_t patchId;
    uint32_t hintWords[7];
    uint32_t isMovaNeeded; /* LDARR takes its index through a MOVA */
    uint32_t addressRegId;
    uint32_t isSharedMemoryRebased;
    uint32_t isLocalAddressMade;
    uint32_t concurrentGroups;
    uint32_t concurrentItems;
    uint32_t groupsPerCore;
    uint32_t hasUniformBlocks;
    uint32_t usesBlockRegister;
    uint32_t isOwnOutputRead;
    uint32_t isPrivateMemoryUsed;
    void* componentPacking;
    uint32_t nextDuplicate; /* numbers the copies of variables */
    uint32_t nextLabelDuplicate;
} NUR_CompileState;

struct NUR_Shader {
    uint32_t magic;
    uint32_t clientKind; /* NUR_ClientKind */
    uint32_t id;
    uint32_t constUniformCount; /* numbers the constant uniforms */
    uint32_t legacyWord;
    uint32_t registerBase;
    uint32_t nextVirReg;
    uint32_t tempCount;
    struct TZC_DUMP_OPTIONS* dumpOptions; /* not owned */
    uint32_t level;                       /* NUR_Level */
    uint32_t kind;                        /* NUR_ShaderKind */
    uint32_t flags;                       /* NUR_ShaderFlag */
    uint32_t flags2;                      /* NUR_ShaderFlag2 */
    uint16_t clientApi;
    uint16_t clientApiHigh;
    uint32_t apiVersion; /* major << 24 | minor << 16 */
    uint32_t constUboIndex;
    uint32_t defaultUboIndex; /* in the list of uniform blocks; 0xffffffff none */
    uint32_t defaultUboWord;
    uint32_t privateMemorySize;
    uint32_t localMemorySize;
    uint32_t sourceEntryCount;
    uint32_t (*sourceEntries)[4];
    uint32_t constMemorySize;
    uint8_t* constMemory;

    NUR_IdList attributes;
    NUR_IdList* attrLocLists; /* NUR_LOCATION_LIST_COUNT, or NULL */
    NUR_IdList* inputLocLists;
    NUR_IdList outputs;
    NUR_IdList* outputLocLists;
    NUR_IdList outputRegs; /* register symbols of the outputs */
    NUR_IdList perPatchInputs;
    NUR_IdList perPatchOutputs;
    NUR_IdList perPatchOutputRegs;
    NUR_IdList extraIds; /* empty until somebody needs it */
    NUR_IdList uniforms;
    uint32_t isSamplerOffsetMode;
    int32_t samplerBase;
    uint32_t baseSamplerId;
    int32_t baseSamplerReg;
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
    uint8_t* sourceText; /* scrambled in files */
    uint32_t fragOutUsage;
    uint32_t instUsage[3][NUR_LEVEL_COUNT]; /* which kinds of instructions a level holds */
    uint32_t hasKill;
    uint32_t usesDsx;
    uint32_t usesDsy;
    uint32_t hasBarrier;
    uint32_t isEarlyFragTest;
    uint32_t lastFragData;
    uint32_t isConstSpilled;
    uint32_t spillUavIndex;
    uint32_t computeWords[2];
    uint32_t dual16Mode;
    uint32_t dual16Threshold; /* when set, no ratio of instructions speaks against the mode */
    uint32_t isLibrary;       /* not saved */

    TZC_BLOCK_TABLE stringTable;
    TZC_BLOCK_TABLE typeTable;
    TZC_BLOCK_TABLE constTable;
    TZC_BLOCK_TABLE symbalTable;
    NUR_SymAliasTable* symAliasTable;
    TZC_BLOCK_TABLE instTable;
    TZC_HASH_TABLE virRegTable; /* register number -> symbol id */
    TZC_BI_LIST functions;      /* nodes that hold a NUR_Function */
    NUR_Function* currentFunction;
    NUR_Function* mainFunction;
    NUR_Function* entryFunction;
    TZC_BI_LIST kernelFunctions;
    NUR_Function* kernelFunction;
    uint32_t kernelNameId;

    TZC_PMP pool;
    TZC_DUMPER* dumper;

    /* set by the register and uniform allocators */
    uint32_t hwRegCount;
    uint32_t isRegsAllocated;
    uint32_t isUnifiedUniforms;
    uint32_t isUniformsAllocated;
    uint32_t isUnifiedSamplers;
    uint32_t isSamplerRemapped;
    uint32_t stageInfoReg;
    uint32_t stageInfoChannel;
    uint32_t isRegSpilled;
    uint32_t specialInputReg;
    uint32_t specialInputChannel;
    uint32_t spillSize;
    uint32_t positionUsage[4];   /* channels of gl_Position that a fragment shader reads */
    uint32_t pointCoordUsage[4]; /* and of gl_PointCoord */
    uint64_t legacyWord64;

    struct TZC_COMPILE_PARAM* compileParam; /* the request under way; not owned */
    struct TZC_SHADER_RES_ALLOC* resAlloc;
    struct TZC_SHADER_RESOURCE_LAYOUT* resourceLayout; /* the request's; not owned */
    struct TZC_DI_CONTEXT* debugInfo;                  /* not owned */
    NUR_CompileState* state;
};

/* ---------------------------------------------------------------- access chains, bindings */

/* A resource's place in the API's numbering. */
typedef struct TZC_PROG_VK_BINDING {
    uint32_t type;
    uint32_t set;
    uint32_t binding;
    uint32_t arraySize;
} TZC_PROG_VK_BINDING;

#ifdef __cplusplus
#define TZC_LAYOUT(record, bytes) \
    static_assert(sizeof(record) == (bytes), #record " has a fixed size")
#define TZC_FIELD_AT(record, field, at) \
    static_assert(offsetof(record, field) == (at), #record "." #field " has a fixed place")
TZC_LAYOUT(NUR_IdList, 24);
TZC_LAYOUT(NUR_ValueList, 32);
TZC_LAYOUT(NUR_Const, 136);
TZC_LAYOUT(NUR_Type, 40);
TZC_LAYOUT(NUR_FieldInfo, 20);
TZC_LAYOUT(NUR_SymAliasTable, 16);
TZC_LAYOUT(NUR_Symbol, 136);
TZC_FIELD_AT(NUR_Symbol, layoutFlags, 36);
TZC_FIELD_AT(NUR_Symbol, ownerShader, 88);
TZC_LAYOUT(NUR_Uniform, 128);
TZC_FIELD_AT(NUR_Uniform, index, 4);
TZC_FIELD_AT(NUR_Uniform, resOpMaskCount, 56);
TZC_FIELD_AT(NUR_Uniform, resOpMasks, 64);
TZC_LAYOUT(NUR_UniformBlock, 32);
TZC_LAYOUT(NUR_StorageBlock, 32);
TZC_LAYOUT(NUR_IoBlock, 24);
TZC_LAYOUT(NUR_Operand, 72);
TZC_LAYOUT(NUR_Inst, 112);
TZC_LAYOUT(NUR_Label, 24);
TZC_LAYOUT(NUR_Link, 16);
TZC_LAYOUT(NUR_PhiOperand, 24);
TZC_LAYOUT(NUR_KernelInfo, 112);
TZC_LAYOUT(NUR_Function, 384);
TZC_LAYOUT(NUR_TransformFeedbackInfo, 40);
static_assert(sizeof(NUR_Shader) <= 1616, "callers allocate this many bytes for a shader");
#endif

#endif
