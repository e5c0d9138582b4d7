/* What code names and where it lives: lists, constants, types, symbols and the records that hang on
 * symbols. The shader itself is in tzc/nur/nur.h. */
#ifndef TZC_NUR_SYMBOLS_H
#define TZC_NUR_SYMBOLS_H

#include "tzc/base.h"
#include "tzc/memory.h"
#include "tzc/nur/types.h"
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
    uint32_t qualifier : 3;      /* 1 const, 2 volatile, 4 restrict */
    uint32_t addressSpace : 2;   /* NUR_AddressSpace */
    uint32_t duplicateCount : 8; /* later structures of the same name, which got a number */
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
    NUR_SYM_UBO = 2,      /* a uniform block */
    NUR_SYM_VARIABLE = 3, /* inputs, outputs and parameters too */
    NUR_SYM_BUFFER = 4,   /* a storage block */
    NUR_SYM_FIELD = 5,
    NUR_SYM_FUNCTION = 6,
    NUR_SYM_SAMPLER = 7,   /* of a graphics API, with its texture or without */
    NUR_SYM_SAMPLER_T = 8, /* of OpenCL, as IMAGE_T */
    NUR_SYM_TEXTURE = 9,
    NUR_SYM_IMAGE = 10,
    NUR_SYM_IMAGE_T = 11,
    NUR_SYM_CONST = 12,
    NUR_SYM_VIRREG = 13, /* a virtual register */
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

/* What a uniform-like symbol stands for; it takes the place of the storage class. Those that have a
 * TZC_PRIV_CONST_* of the same name get their value from the driver. */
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

/* Flags of a symbol: those that all kinds share, and from bit 17 on each kind's own. */
typedef enum NUR_SymbolFlag {
    NUR_SYMFLAG_ENABLED = 0x1,  /* front ends set it; an input or output without it is not packed */
    NUR_SYMFLAG_INACTIVE = 0x2, /* a uniform that nothing reads, and that has no place */
    NUR_SYMFLAG_FLAT = 0x4,     /* a varying that is not interpolated, as no integer is */
    NUR_SYMFLAG_INVARIANT = 0x8,
    NUR_SYMFLAG_NEEDS_EXPANSION = 0x10, /* its registers are given when symbols are expanded */
    NUR_SYMFLAG_NO_VIRREG = 0x20,       /* the value does not live in virtual registers */
    NUR_SYMFLAG_LOCAL = 0x40,           /* lives in a function's own table */
    NUR_SYMFLAG_FIELD = 0x80,
    NUR_SYMFLAG_COMPILER_GEN = 0x100,
    NUR_SYMFLAG_BUILTIN = 0x200,
    NUR_SYMFLAG_ARRAYED_PER_VERTEX = 0x400, /* its type is that of one vertex; see ATTR_LD */
    NUR_SYMFLAG_PRECISE = 0x800,
    NUR_SYMFLAG_LD_ST_ATTR = 0x1000,      /* the library's own: it lies in memory */
    NUR_SYMFLAG_STATICALLY_USED = 0x2000, /* code names it: such an input must have an output */
    NUR_SYMFLAG_IOBLOCK_MEMBER = 0x4000,
    NUR_SYMFLAG_INSTANCE_MEMBER = 0x8000,
    NUR_SYMFLAG_MATCH_BY_LOCATION = 0x10000, /* linking compares location and binding, not names */

    /* variables, among them inputs, outputs and parameters */
    NUR_IOFLAG_CENTROID = 0x20000,
    NUR_IOFLAG_SAMPLE = 0x40000,
    NUR_SYMFLAG_ALLOCATE_IF_UNUSED = 0x1000000, /* an input has registers though none reads it */
    /* an input or output that its stage does not name; once linked, an output that the next stage
     * does not read */
    NUR_SYMFLAG_UNUSED = 0x2000000,
    NUR_IOFLAG_POINT_COORD = 0x4000000,     /* gets the point coordinate, whatever is written */
    NUR_SYMFLAG_VECTORIZED_OUT = 0x8000000, /* the library's own: merged into another symbol */
    NUR_SYMFLAG_UNDEFINED = 0x20000000, /* of gl_PointSize: not written; of others: not packed */
    NUR_SYMFLAG_PASS_BY_REF = 0x40000000,

    /* uniforms, samplers, images */
    NUR_UNIFLAG_LOAD_TIME_CONST = 0x20000,
    NUR_UNIFLAG_INITIALIZED = 0x40000, /* has a value at compile time */
    NUR_UNIFLAG_USED = 0x80000,
    NUR_UNIFLAG_USED_IN_LTC = 0x100000,
    /* DUB are the constant registers. DUBO is the block in memory for uniforms that find no place
     * there, and CUBO the one for constants. */
    NUR_UNIFLAG_MOVED_TO_DUB = 0x200000,
    NUR_UNIFLAG_USED_IN_TEXTURE_SIZE = 0x400000,
    /* Code need not read these. The first has a place all the same. The second has one only if it
     * is USED too, but is never INACTIVE: the driver needs its value. */
    NUR_UNIFLAG_IMPLICITLY_USED = 0x800000,
    NUR_UNIFLAG_FORCED_ACTIVE = 0x1000000,
    NUR_UNIFLAG_MOVING_TO_DUBO = 0x2000000, /* goes there even if registers are free */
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
/* Of an input attachment that the code reads as a texture, and that has a sampler slot for it. */
#define NUR_UNIFLAG_READ_AS_TEXTURE 0x80000000u

typedef enum NUR_SymbolFlag2 {
    NUR_SYMFLAG2_NOPERSPECTIVE = 0x1,
    NUR_SYMFLAG2_START_AT_X = 0x4, /* a uniform that a vision instruction reads */
    NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER = 0x10,
    NUR_SYMFLAG2_NEVER_WRITTEN = 0x20, /* an output, by all code that its stage came with */
    /* of a variable: static in a function; of a uniform: the resource layout has a binding */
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

/* What a texel holds. From NUR_IMAGE_R5G6B5 on it is one number, whose top bits are named first. */
typedef enum NUR_ImageFormat {
    NUR_IMAGE_UNKNOWN = 0,
    NUR_IMAGE_RGBA32F = 1,
    NUR_IMAGE_RG32F = 2,
    NUR_IMAGE_R32F = 3,
    NUR_IMAGE_RGBA32I = 4,
    NUR_IMAGE_RG32I = 5,
    NUR_IMAGE_R32I = 6,
    NUR_IMAGE_RGBA32UI = 7,
    NUR_IMAGE_RG32UI = 8,
    NUR_IMAGE_R32UI = 9,
    NUR_IMAGE_RGBA16F = 10,
    NUR_IMAGE_RG16F = 11,
    NUR_IMAGE_R16F = 12,
    NUR_IMAGE_RGBA16I = 13,
    NUR_IMAGE_RG16I = 14,
    NUR_IMAGE_R16I = 15,
    NUR_IMAGE_RGBA16UI = 16,
    NUR_IMAGE_RG16UI = 17,
    NUR_IMAGE_R16UI = 18,
    NUR_IMAGE_RGBA16 = 19,
    NUR_IMAGE_RGBA16_SNORM = 20,
    NUR_IMAGE_RG16 = 21,
    NUR_IMAGE_RG16_SNORM = 22,
    NUR_IMAGE_R16 = 23,
    NUR_IMAGE_R16_SNORM = 24,
    NUR_IMAGE_BGRA8 = 25,
    NUR_IMAGE_RGBA8 = 26,
    NUR_IMAGE_RGBA8_SNORM = 27,
    NUR_IMAGE_RG8 = 28,
    NUR_IMAGE_RG8_SNORM = 29,
    NUR_IMAGE_R8 = 30,
    NUR_IMAGE_R8_SNORM = 31,
    NUR_IMAGE_RGBA8I = 32,
    NUR_IMAGE_RG8I = 33,
    NUR_IMAGE_R8I = 34,
    NUR_IMAGE_RGBA8UI = 35,
    NUR_IMAGE_RG8UI = 36,
    NUR_IMAGE_R8UI = 37,
    NUR_IMAGE_R5G6B5 = 38,
    NUR_IMAGE_ABGR8_PACKED = 39,
    NUR_IMAGE_ABGR8I_PACKED = 40,
    NUR_IMAGE_ABGR8UI_PACKED = 41,
    NUR_IMAGE_A2R10G10B10 = 42,
    NUR_IMAGE_A2B10G10R10 = 43,
    NUR_IMAGE_A2B10G10R10UI = 44,
    NUR_IMAGE_FORMAT_COUNT = 45,
} NUR_ImageFormat;

typedef struct NUR_UniformBlock NUR_UniformBlock;
typedef struct NUR_StorageBlock NUR_StorageBlock;
typedef struct NUR_IoBlock NUR_IoBlock;

struct NUR_Symbol {
    uint32_t kind : 6;              /* NUR_SymbolKind */
    uint32_t storageClass : 6;      /* NUR_StorageClass or NUR_UniformKind */
    uint32_t addressSpace : 2;      /* NUR_AddressSpace */
    uint32_t precision : 3;         /* NUR_Precision */
    uint32_t declaredPrecision : 3; /* the library's own, where `precision` is ANY */
    uint32_t qualifier : 9;         /* NUR_Qualifier */
    uint32_t spareBits : 3;
    uint32_t componentMap : 8; /* not read */
    /* where an input or a register lies in the chip; High for the second thread of dual-16 */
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
    uint32_t ioBlockId; /* of an input or output: the interface block that it is a member of */
    /* layout: these 52 bytes are stored as one block */
    uint32_t layoutFlags; /* NUR_LayoutFlag */
    uint32_t imageFormat; /* NUR_ImageFormat */
    int32_t location;
    int32_t component;      /* the first one at the location */
    int32_t sourceLocation; /* location of the output that this one was split off */
    int32_t ioIndex;        /* its first register among the stage's inputs, or outputs */
    int32_t descriptorSet;
    int32_t binding;
    uint32_t offset;
    int32_t ioMemOffset;       /* in words, where it is handed over in memory */
    int32_t firstMappingIndex; /* in the table of the profile that lists its kind */
    int32_t constArrayIndex;   /* 0 if the profile has it among the constant registers, else -1 */
    int32_t firstUavIndex;     /* in the profile's table of blocks and images in memory */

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
        uint32_t endVirReg; /* one past the variable's last register; 0 unknown */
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
    uint16_t index;            /* place in the shader's list of uniforms */
    uint16_t physicalIndex;    /* position of the ztUNIFORM that it came from; 0xffff none */
    uint32_t bindingKey : 12;  /* its number among a kernel's arguments; 0xfff none */
    uint32_t imageClass : 2;   /* 1 for an image */
    uint32_t samplerClass : 2; /* 1 for a sampler; not read */
    uint32_t spareBits : 16;
    uint32_t flags;     /* NUR_UniformRecordFlag */
    uint16_t groupEnd;  /* an index reaches on to the one with this physicalIndex; 0xffff none */
    int16_t blockIndex; /* uniform block it is a member of; -1 none */
    int32_t offset;     /* bytes in that block; -1 none */
    int32_t usedCount;  /* elements in use; -1 not computed */
    uint32_t address;   /* of its constant register, in bytes */
    /* constant registers or sampler slots; all ones = none */
    int32_t requestedReg : 10; /* what the ztUNIFORM had */
    int32_t hwReg : 10;
    int32_t hwRegHigh : 10;
    uint32_t isPointer : 2; /* bit 0: holds an address; bit 1: declared as a pointer */
    uint32_t swizzle;       /* its channels in the register */
    uint32_t typeId;        /* when the symbol has none */
    uint32_t linkedSymbol;  /* the symbol that this uniform serves; NUR_NONE */
    union {
        uint32_t constId;
        uint32_t* constIds; /* one for each element of an array */
        uint64_t constPayload;
    };
    uint32_t resOpMaskCount;
    uint32_t companionTag; /* of one that a library link point has made: the driver's word for it */
    uint32_t* resOpMasks;  /* for each element a bit for each NUR_ResOpType that it serves */
    union {
        uint32_t words[14];
        struct {
            uint32_t nextAddressId; /* next address uniform derived from this one */
            uint32_t ownerId;       /* this and the rest are not used */
            uint32_t companionId;
            uint32_t constSymbolId;
            uint32_t pair[2];
        } plain;
        struct {
            uint32_t lodMinMaxId;
            uint32_t levelBaseSizeId;
            uint32_t levelsSamplesId;
            uint32_t reserved;
            uint32_t texelBufferSamplerId; /* not a sampler: the image of NUR_UNIREC_BUFFER */
            uint32_t boundValue;           /* NUR_SAMPLER_UNBOUND */
            uint32_t firstEntry;           /* in the profile's sampler mappings */
        } sampler;
        struct {
            TZC_IMAGE_DESC desc;
            uint32_t boundSampler; /* the value of its sampler, or NUR_SAMPLER_UNBOUND */
            uint32_t samplerId;
            /* An image of OpenCL that is read with several samplers has a symbol for each. */
            uint32_t nextVariantId;
            uint32_t firstImageId;
            uint32_t libFuncNameId; /* of the library function that reads or writes it */
            uint32_t companionId;   /* the uniform with its size */
        } image;
    };
};
#define NUR_SAMPLER_UNBOUND 0x7fffffffu

typedef enum NUR_UniformRecordFlag {
    NUR_UNIREC_BUFFER = 0x2,        /* a sampler, read from a buffer through an image */
    NUR_UNIREC_BUFFER_ACCESS = 0x4, /* push constants read from memory */
} NUR_UniformRecordFlag;

typedef enum NUR_BlockFlag {
    NUR_BLOCK_UNSIZED = 0x1,   /* the last member is sized at run time: see nurTypeSetUnsized */
    NUR_BLOCK_SHARED = 0x2,    /* shared memory; a storage block with an address uniform */
    NUR_BLOCK_MATCHED = 0x4,   /* names may differ between stages, which all have the flag */
    NUR_BLOCK_CONSTANTS = 0x8, /* the library's own, of NUR_UBOFLAG_CONSTANT_BLOCK */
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
TZC_LAYOUT(NUR_Link, 16);
#endif

#endif
