/* The compile request and the records that it points to: the caller builds them, and the compiler
 * reads them for the length of one call. */
#ifndef TZC_COMPILE_H
#define TZC_COMPILE_H

#include "tzc/caps.h"
#include "tzc/nur/symbols.h"

TZC_BEGIN_DECLS

struct TZC_HASH_TABLE;
struct TZC_PRIVATE_DATA;
struct TZC_PROG_VK_BINDING; /* in tzc/nur/nur.h */

/* The chip that a request compiles for. */
typedef struct TZC_HW_CONFIG {
    ztHW_CAPS caps;
    struct TZC_PRIVATE_DATA* privateData; /* the driver context's, or null */
} TZC_HW_CONFIG;

/* Whether the chip has a TZC_HW_* feature: 0 or 1. */
static inline uint32_t tzcHW_HasFeature(const TZC_HW_CONFIG* hw, uint32_t feature) {
    return ztHW_HasFeature(&hw->caps, feature);
}

/* Video memory for code (type 12) and for spilled and shared data (type 2). Hardware
 * states need both functions on chips that run code from there. The memory begins with `content`,
 * unless that is null, or with zeros when `zeroFill` is set; *node is what the second function gets
 * back. *gpuAddress stays as it is when the allocation fails; the compiler passes null for
 * `reserved`. */
typedef ztSTATUS (*TZC_ALLOCATE_VIDEO_MEMORY)(void* driver, uint32_t type, const char* name,
                                              uint32_t size, uint32_t alignment, void** node,
                                              void** reserved, uint32_t* gpuAddress,
                                              const void* content, uint32_t zeroFill);
typedef ztSTATUS (*TZC_FREE_VIDEO_MEMORY)(void* driver, uint32_t type, const char* name,
                                          void* node);

typedef struct TZC_SYSTEM_CONTEXT {
    TZC_HW_CONFIG* hwConfig;
    void* driver; /* passed back to the callbacks */
    TZC_ALLOCATE_VIDEO_MEMORY allocateVideoMemory;
    TZC_FREE_VIDEO_MEMORY freeVideoMemory;
} TZC_SYSTEM_CONTEXT;

/* Byte ranges of the push constants. */
typedef struct TZC_PUSH_CONST_RANGE {
    uint32_t offset;
    uint32_t size;
} TZC_PUSH_CONST_RANGE;

/* The descriptor bindings and push constants that all stages of a program agree on. */
typedef struct TZC_SHADER_RESOURCE_LAYOUT {
    uint32_t bindingCount;
    const struct TZC_PROG_VK_BINDING* bindings;
    uint32_t pushConstCount;
    const TZC_PUSH_CONST_RANGE* pushConsts;
} TZC_SHADER_RESOURCE_LAYOUT;

/* What a library link point does. */
enum {
    TZC_LIB_LINK_INTRINSICS = 0,     /* intrinsic and external calls */
    TZC_LIB_LINK_LAYERS = 1,         /* further output layers of a fragment shader */
    TZC_LIB_LINK_TEXEL_FETCH = 2,    /* texture reads of one binding */
    TZC_LIB_LINK_FACE_SELECT = 3,    /* gl_FrontFacing is turned round, by a select */
    TZC_LIB_LINK_FACE_TRUE = 4,      /* gl_FrontFacing is true */
    TZC_LIB_LINK_IMAGE_FORMATS = 5,  /* and then intrinsic and external calls */
    TZC_LIB_LINK_RESOURCE_VALUE = 6, /* gives the image of one binding its format */
};

/* What TZC_LIB_LINK_TEXEL_FETCH makes of a read. docs/libraries.md has the function's arguments. */
enum {
    TZC_TEXEL_FETCH_KEEP = 0,     /* nothing */
    TZC_TEXEL_FETCH_CALL = 1,     /* the function is called in its place */
    TZC_TEXEL_FETCH_CALL_TOO = 2, /* the same */
    TZC_TEXEL_FETCH_AS_IMAGE = 3, /* the function gets an image in place of the texel buffer */
    TZC_TEXEL_FETCH_KEEP_TOO = 4, /* as TZC_TEXEL_FETCH_KEEP */
    TZC_TEXEL_FETCH_CONSTANTS_ONLY = 5,  /* it gets neither the operation nor an extra layer */
    TZC_TEXEL_FETCH_MOVE_COORDINATE = 6, /* the read stays, and takes the function's coordinate */
};

/* TZC_LIB_LINK_CONSTANT.type; constants of other types are passed over. */
enum {
    TZC_LIB_CONSTANT_UVEC4 = 44
};

/* The records of TZC_LIB_LINK_IMAGE_FORMATS. A key is the number of a kernel's argument. */
typedef struct TZC_LIB_IMAGE_FORMAT {
    uint32_t key;
    TZC_IMAGE_DESC format;
} TZC_LIB_IMAGE_FORMAT;

typedef struct TZC_LIB_SAMPLER_VALUE {
    uint32_t key;
    uint32_t value; /* TZC_SAMPLER_VALUE */
} TZC_LIB_SAMPLER_VALUE;

typedef struct TZC_LIB_LINK_POINT {
    uint32_t kind;
    uint32_t linkImages; /* TZC_LIB_LINK_INTRINSICS: image intrinsics too */
    const char* name;    /* library function of the kinds LAYERS and TEXEL_FETCH */
    union {
        struct {
            uint32_t location;
            uint32_t layerCount;
        } layers;
        struct {
            uint32_t set;
            uint32_t binding;
            uint32_t companionTag; /* the driver's word for an image that is added */
            uint32_t resOpMask;    /* the reads that are meant: bit n - 1 for NUR_ResOpType n */
            uint32_t flags;        /* TZC_TEXEL_FETCH_EXTRA_LAYER */
            uint32_t mode;
        } texelFetch;
        struct {
            uint32_t formatCount;
            const TZC_LIB_IMAGE_FORMAT* formats;
            uint32_t valueCount;
            const TZC_LIB_SAMPLER_VALUE* values;
        } imageFormats;
        struct {
            uint32_t set;
            uint32_t binding;
            uint32_t companionTag; /* not read */
            uint32_t value;        /* NUR_ImageFormat */
        } resourceValue;
    } data;
} TZC_LIB_LINK_POINT;

enum {
    TZC_TEXEL_FETCH_EXTRA_LAYER = 0x1
};

/* A constant that a library function's parameter of the same name takes. */
typedef struct TZC_LIB_LINK_CONSTANT {
    const char* name;
    uint32_t value[4];
    uint32_t type;
} TZC_LIB_LINK_CONSTANT;

/* One library to link, when the shader reaches a level. */
typedef struct TZC_LIB_LINK_ENTRY {
    uint32_t linkLevel; /* 1 to 8 */
    NUR_Shader* library;
    struct TZC_HASH_TABLE* symbolMap; /* the compiler's; null */
    uint32_t constantCount;
    const TZC_LIB_LINK_CONSTANT* constants;
    uint32_t pointCount; /* 0 or 1 */
    TZC_LIB_LINK_POINT point;
} TZC_LIB_LINK_ENTRY;

typedef struct TZC_LIB_LINK_TABLE {
    uint32_t count;
    TZC_LIB_LINK_ENTRY* entries;
} TZC_LIB_LINK_TABLE;

/* compileFlags of a compile or link request. The first four name levels: a link needs them all. */
enum {
    TZC_COMPILE_TO_HIGH = 0x1,
    TZC_COMPILE_TO_MIDDLE = 0x2,
    TZC_COMPILE_TO_LOW = 0x4,
    TZC_COMPILE_TO_MACHINE = 0x8,
    TZC_COMPILE_LEVELS = 0xF,
    TZC_COMPILE_CODEGEN = 0x10,         /* machine code and the executable profile */
    TZC_COMPILE_SEPARATE_STAGES = 0x20, /* no stage depends on another */
    TZC_COMPILE_PROGRAM_PASSES = 0x40,  /* those that look at all stages of a link together */
    TZC_COMPILE_SAMPLER_BUDGET = 0x80,  /* across the stages; runs the program passes as well */
    TZC_COMPILE_ROBUST_ACCESS = 0x400,  /* bounds-checked memory, three-component addresses */
    TZC_COMPILE_NO_DENORM_FLAG = 0x800,
    TZC_COMPILE_NO_DUAL16_ROUNDING = 0x2000,
    TZC_COMPILE_ANY_UNIFORM_PRECISION = 0x4000, /* may differ between the stages */
    TZC_COMPILE_NO_UNIFIED_UNIFORMS = 0x8000,
    TZC_COMPILE_CLEANUP_BEFORE_LINK = 0x10000, /* of the library at middle level */
    TZC_COMPILE_KERNEL_FLAG = 0x20000,         /* sets NUR_SHADERFLAG_KERNEL_REQUEST */
    TZC_COMPILE_MULTI_GPU = 0x40000,           /* several chips share the kernel */
    TZC_COMPILE_NO_OPTION_DUMPS = 0x80000,     /* none, whatever the process options say */
};

typedef struct TZC_COMPILE_PARAM {
    uint32_t clientApi; /* NUR_ClientKind */
    uint32_t patchId;   /* of the application, by which workarounds are chosen */
    uint32_t skipMiddleLevelCleanups;
    uint32_t reserved12; /* not read */
    TZC_SYSTEM_CONTEXT* systemContext;
    uint32_t compileFlags;
    uint32_t reserved28;        /* not read */
    uint64_t driverOptionFlags; /* TZC_DRIVER_* of tzc/driver_options.h */
    NUR_Shader* shader;
    TZC_SHADER_RESOURCE_LAYOUT* resourceLayout; /* or null */
    TZC_LIB_LINK_TABLE* libraryLinks;           /* or null */
} TZC_COMPILE_PARAM;

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(TZC_HW_CONFIG) == 256 && offsetof(TZC_HW_CONFIG, privateData) == 248);
static_assert(sizeof(TZC_SYSTEM_CONTEXT) == 32);
static_assert(sizeof(TZC_SHADER_RESOURCE_LAYOUT) == 32 && sizeof(TZC_PUSH_CONST_RANGE) == 8);
static_assert(sizeof(TZC_LIB_LINK_ENTRY) == 96 && offsetof(TZC_LIB_LINK_ENTRY, point) == 48);
static_assert(sizeof(TZC_COMPILE_PARAM) == 64 && offsetof(TZC_COMPILE_PARAM, shader) == 40);
#endif

#endif
