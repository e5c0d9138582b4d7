/* The built-in types of the NUR representation. Their ids are the same in every shader. */
#ifndef TZC_NUR_TYPES_H
#define TZC_NUR_TYPES_H

#include "tzc/base.h"

/* _Xn is a vector of n components, _Pn one whose narrow components are packed into channels. A
 * matrix MATkXm has k columns of m rows. */
typedef enum NUR_TypeId {
    NUR_TYPE_UNKNOWN = 0,
    NUR_TYPE_VOID = 1,
    NUR_TYPE_FLOAT = 2,
    NUR_TYPE_HALF = 3,
    NUR_TYPE_INT = 4,
    NUR_TYPE_SHORT = 5,
    NUR_TYPE_CHAR = 6,
    NUR_TYPE_UINT = 7,
    NUR_TYPE_USHORT = 8,
    NUR_TYPE_UCHAR = 9,
    NUR_TYPE_SNORM16 = 10,
    NUR_TYPE_SNORM8 = 11,
    NUR_TYPE_UNORM16 = 12,
    NUR_TYPE_UNORM8 = 13,
    NUR_TYPE_INT64 = 14,
    NUR_TYPE_UINT64 = 15,
    NUR_TYPE_DOUBLE = 16,
    NUR_TYPE_BOOL = 17,
    NUR_TYPE_FLOAT_X2 = 18,
    NUR_TYPE_FLOAT_X3 = 19,
    NUR_TYPE_FLOAT_X4 = 20,
    NUR_TYPE_FLOAT_X8 = 21,
    NUR_TYPE_FLOAT_X16 = 22,
    NUR_TYPE_FLOAT_X32 = 23,
    NUR_TYPE_HALF_X2 = 24,
    NUR_TYPE_HALF_X3 = 25,
    NUR_TYPE_HALF_X4 = 26,
    NUR_TYPE_HALF_X8 = 27,
    NUR_TYPE_HALF_X16 = 28,
    NUR_TYPE_HALF_X32 = 29,
    NUR_TYPE_DOUBLE_X2 = 30,
    NUR_TYPE_DOUBLE_X3 = 31,
    NUR_TYPE_DOUBLE_X4 = 32,
    NUR_TYPE_DOUBLE_X8 = 33,
    NUR_TYPE_DOUBLE_X16 = 34,
    NUR_TYPE_DOUBLE_X32 = 35,
    NUR_TYPE_BOOL_X2 = 36,
    NUR_TYPE_BOOL_X3 = 37,
    NUR_TYPE_BOOL_X4 = 38,
    NUR_TYPE_BOOL_X8 = 39,
    NUR_TYPE_BOOL_X16 = 40,
    NUR_TYPE_BOOL_X32 = 41,
    NUR_TYPE_INT_X2 = 42,
    NUR_TYPE_INT_X3 = 43,
    NUR_TYPE_INT_X4 = 44,
    NUR_TYPE_INT_X8 = 45,
    NUR_TYPE_INT_X16 = 46,
    NUR_TYPE_INT_X32 = 47,
    NUR_TYPE_UINT_X2 = 48,
    NUR_TYPE_UINT_X3 = 49,
    NUR_TYPE_UINT_X4 = 50,
    NUR_TYPE_UINT_X8 = 51,
    NUR_TYPE_UINT_X16 = 52,
    NUR_TYPE_UINT_X32 = 53,
    NUR_TYPE_UCHAR_X2 = 54,
    NUR_TYPE_UCHAR_X3 = 55,
    NUR_TYPE_UCHAR_X4 = 56,
    NUR_TYPE_UCHAR_X8 = 57,
    NUR_TYPE_UCHAR_X16 = 58,
    NUR_TYPE_UCHAR_X32 = 59,
    NUR_TYPE_CHAR_X2 = 60,
    NUR_TYPE_CHAR_X3 = 61,
    NUR_TYPE_CHAR_X4 = 62,
    NUR_TYPE_CHAR_X8 = 63,
    NUR_TYPE_CHAR_X16 = 64,
    NUR_TYPE_CHAR_X32 = 65,
    NUR_TYPE_USHORT_X2 = 66,
    NUR_TYPE_USHORT_X3 = 67,
    NUR_TYPE_USHORT_X4 = 68,
    NUR_TYPE_USHORT_X8 = 69,
    NUR_TYPE_USHORT_X16 = 70,
    NUR_TYPE_USHORT_X32 = 71,
    NUR_TYPE_SHORT_X2 = 72,
    NUR_TYPE_SHORT_X3 = 73,
    NUR_TYPE_SHORT_X4 = 74,
    NUR_TYPE_SHORT_X8 = 75,
    NUR_TYPE_SHORT_X16 = 76,
    NUR_TYPE_SHORT_X32 = 77,
    NUR_TYPE_UINT64_X2 = 78,
    NUR_TYPE_UINT64_X3 = 79,
    NUR_TYPE_UINT64_X4 = 80,
    NUR_TYPE_UINT64_X8 = 81,
    NUR_TYPE_UINT64_X16 = 82,
    NUR_TYPE_UINT64_X32 = 83,
    NUR_TYPE_INT64_X2 = 84,
    NUR_TYPE_INT64_X3 = 85,
    NUR_TYPE_INT64_X4 = 86,
    NUR_TYPE_INT64_X8 = 87,
    NUR_TYPE_INT64_X16 = 88,
    NUR_TYPE_INT64_X32 = 89,
    NUR_TYPE_HALF_P2 = 90,
    NUR_TYPE_HALF_P3 = 91,
    NUR_TYPE_HALF_P4 = 92,
    NUR_TYPE_HALF_P8 = 93,
    NUR_TYPE_HALF_P16 = 94,
    NUR_TYPE_HALF_P32 = 95,
    NUR_TYPE_BOOL_P2 = 96,
    NUR_TYPE_BOOL_P3 = 97,
    NUR_TYPE_BOOL_P4 = 98,
    NUR_TYPE_BOOL_P8 = 99,
    NUR_TYPE_BOOL_P16 = 100,
    NUR_TYPE_BOOL_P32 = 101,
    NUR_TYPE_UCHAR_P2 = 102,
    NUR_TYPE_UCHAR_P3 = 103,
    NUR_TYPE_UCHAR_P4 = 104,
    NUR_TYPE_UCHAR_P8 = 105,
    NUR_TYPE_UCHAR_P16 = 106,
    NUR_TYPE_UCHAR_P32 = 107,
    NUR_TYPE_CHAR_P2 = 108,
    NUR_TYPE_CHAR_P3 = 109,
    NUR_TYPE_CHAR_P4 = 110,
    NUR_TYPE_CHAR_P8 = 111,
    NUR_TYPE_CHAR_P16 = 112,
    NUR_TYPE_CHAR_P32 = 113,
    NUR_TYPE_USHORT_P2 = 114,
    NUR_TYPE_USHORT_P3 = 115,
    NUR_TYPE_USHORT_P4 = 116,
    NUR_TYPE_USHORT_P8 = 117,
    NUR_TYPE_USHORT_P16 = 118,
    NUR_TYPE_USHORT_P32 = 119,
    NUR_TYPE_SHORT_P2 = 120,
    NUR_TYPE_SHORT_P3 = 121,
    NUR_TYPE_SHORT_P4 = 122,
    NUR_TYPE_SHORT_P8 = 123,
    NUR_TYPE_SHORT_P16 = 124,
    NUR_TYPE_SHORT_P32 = 125,
    NUR_TYPE_MAT2 = 126,
    NUR_TYPE_MAT3 = 127,
    NUR_TYPE_MAT4 = 128,
    NUR_TYPE_MAT2X3 = 129,
    NUR_TYPE_MAT2X4 = 130,
    NUR_TYPE_MAT3X2 = 131,
    NUR_TYPE_MAT3X4 = 132,
    NUR_TYPE_MAT4X2 = 133,
    NUR_TYPE_MAT4X3 = 134,
    NUR_TYPE_HMAT2 = 135,
    NUR_TYPE_HMAT3 = 136,
    NUR_TYPE_HMAT4 = 137,
    NUR_TYPE_HMAT2X3 = 138,
    NUR_TYPE_HMAT2X4 = 139,
    NUR_TYPE_HMAT3X2 = 140,
    NUR_TYPE_HMAT3X4 = 141,
    NUR_TYPE_HMAT4X2 = 142,
    NUR_TYPE_HMAT4X3 = 143,
    NUR_TYPE_DMAT2 = 144,
    NUR_TYPE_DMAT3 = 145,
    NUR_TYPE_DMAT4 = 146,
    NUR_TYPE_DMAT2X3 = 147,
    NUR_TYPE_DMAT2X4 = 148,
    NUR_TYPE_DMAT3X2 = 149,
    NUR_TYPE_DMAT3X4 = 150,
    NUR_TYPE_DMAT4X2 = 151,
    NUR_TYPE_DMAT4X3 = 152,
    NUR_TYPE_SAMPLER_1D = 153,
    NUR_TYPE_SAMPLER_2D = 154,
    NUR_TYPE_SAMPLER_3D = 155,
    NUR_TYPE_SAMPLER_CUBE = 156,
    NUR_TYPE_SAMPLER_CUBE_ARRAY = 157,
    NUR_TYPE_SAMPLER = 158,
    NUR_TYPE_ISAMPLER_1D = 159,
    NUR_TYPE_ISAMPLER_2D = 160,
    NUR_TYPE_ISAMPLER_3D = 161,
    NUR_TYPE_ISAMPLER_CUBE = 162,
    NUR_TYPE_ISAMPLER_CUBE_ARRAY = 163,
    NUR_TYPE_USAMPLER_1D = 164,
    NUR_TYPE_USAMPLER_2D = 165,
    NUR_TYPE_USAMPLER_3D = 166,
    NUR_TYPE_USAMPLER_CUBE = 167,
    NUR_TYPE_USAMPLER_CUBE_ARRAY = 168,
    NUR_TYPE_SAMPLER_EXTERNAL_OES = 169,
    NUR_TYPE_SAMPLER_1D_SHADOW = 170,
    NUR_TYPE_SAMPLER_2D_SHADOW = 171,
    NUR_TYPE_SAMPLER_CUBE_SHADOW = 172,
    NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW = 173,
    NUR_TYPE_SAMPLER_1D_ARRAY = 174,
    NUR_TYPE_SAMPLER_1D_ARRAY_SHADOW = 175,
    NUR_TYPE_SAMPLER_2D_ARRAY = 176,
    NUR_TYPE_ISAMPLER_2D_ARRAY = 177,
    NUR_TYPE_USAMPLER_2D_ARRAY = 178,
    NUR_TYPE_SAMPLER_2D_ARRAY_SHADOW = 179,
    NUR_TYPE_SAMPLER_2D_MS = 180,
    NUR_TYPE_ISAMPLER_2D_MS = 181,
    NUR_TYPE_USAMPLER_2D_MS = 182,
    NUR_TYPE_SAMPLER_2D_MS_ARRAY = 183,
    NUR_TYPE_ISAMPLER_2D_MS_ARRAY = 184,
    NUR_TYPE_USAMPLER_2D_MS_ARRAY = 185,
    NUR_TYPE_SAMPLER_BUFFER = 186,
    NUR_TYPE_ISAMPLER_BUFFER = 187,
    NUR_TYPE_USAMPLER_BUFFER = 188,
    NUR_TYPE_KEX_GENERIC_GL_SAMPLER = 189,
    NUR_TYPE_SUBPASS_INPUT = 190,
    NUR_TYPE_SUBPASS_INPUT_MS = 191,
    NUR_TYPE_ISUBPASS_INPUT = 192,
    NUR_TYPE_ISUBPASS_INPUT_MS = 193,
    NUR_TYPE_USUBPASS_INPUT = 194,
    NUR_TYPE_USUBPASS_INPUT_MS = 195,
    NUR_TYPE_IMAGE_1D = 196,
    NUR_TYPE_IMAGE_1D_DEPTH = 197,
    NUR_TYPE_IMAGE_1D_ARRAY = 198,
    NUR_TYPE_IMAGE_1D_ARRAY_DEPTH = 199,
    NUR_TYPE_IMAGE_1D_BUFFER = 200,
    NUR_TYPE_IIMAGE_1D = 201,
    NUR_TYPE_IIMAGE_1D_ARRAY = 202,
    NUR_TYPE_UIMAGE_1D = 203,
    NUR_TYPE_UIMAGE_1D_ARRAY = 204,
    NUR_TYPE_IMAGE_2D = 205,
    NUR_TYPE_IMAGE_2D_ARRAY = 206,
    NUR_TYPE_IMAGE_3D = 207,
    NUR_TYPE_IMAGE_2D_MSSA = 208,
    NUR_TYPE_IMAGE_2D_ARRAY_MSSA = 209,
    NUR_TYPE_IMAGE_2D_MSSA_DEPTH = 210,
    NUR_TYPE_IMAGE_2D_ARRAY_MSSA_DEPTH = 211,
    NUR_TYPE_IMAGE_2D_DEPTH = 212,
    NUR_TYPE_IMAGE_2D_ARRAY_DEPTH = 213,
    NUR_TYPE_IIMAGE_2D = 214,
    NUR_TYPE_IIMAGE_2D_MSSA = 215,
    NUR_TYPE_IIMAGE_2D_ARRAY_MSSA = 216,
    NUR_TYPE_UIMAGE_2D = 217,
    NUR_TYPE_UIMAGE_2D_MSSA = 218,
    NUR_TYPE_UIMAGE_2D_ARRAY_MSSA = 219,
    NUR_TYPE_IIMAGE_3D = 220,
    NUR_TYPE_UIMAGE_3D = 221,
    NUR_TYPE_IIMAGE_2D_ARRAY = 222,
    NUR_TYPE_UIMAGE_2D_ARRAY = 223,
    NUR_TYPE_IMAGE_CUBE = 224,
    NUR_TYPE_IMAGE_CUBE_DEPTH = 225,
    NUR_TYPE_IMAGE_CUBE_ARRAY = 226,
    NUR_TYPE_IMAGE_CUBE_DEPTH_ARRAY = 227,
    NUR_TYPE_IIMAGE_CUBE = 228,
    NUR_TYPE_IIMAGE_CUBE_DEPTH = 229,
    NUR_TYPE_IIMAGE_CUBE_ARRAY = 230,
    NUR_TYPE_UIMAGE_CUBE = 231,
    NUR_TYPE_UIMAGE_CUBE_DEPTH = 232,
    NUR_TYPE_UIMAGE_CUBE_ARRAY = 233,
    NUR_TYPE_IMAGE_BUFFER = 234,
    NUR_TYPE_IIMAGE_BUFFER = 235,
    NUR_TYPE_UIMAGE_BUFFER = 236,
    NUR_TYPE_KEX_GENERIC_GL_IMAGE = 237,
    NUR_TYPE_IMAGE1D_T = 238,
    NUR_TYPE_IMAGE1D_BUFFER_T = 239,
    NUR_TYPE_IMAGE1D_ARRAY_T = 240,
    NUR_TYPE_IMAGE2D_T = 241,
    NUR_TYPE_IMAGE2D_ARRAY_T = 242,
    NUR_TYPE_IMAGE3D_T = 243,
    NUR_TYPE_KEX_GENERIC_IMAGE_T = 244,
    NUR_TYPE_SAMPLER_T = 245,
    NUR_TYPE_EVENT_T = 246,
    NUR_TYPE_ATOMIC_UINT = 247,
    NUR_TYPE_ATOMIC_UINT_X4 = 248,
    NUR_TYPE_SAMPLER_2D_RECT = 249,
    NUR_TYPE_ISAMPLER_2D_RECT = 250,
    NUR_TYPE_USAMPLER_2D_RECT = 251,
    NUR_TYPE_SAMPLER_2D_RECT_SHADOW = 252,
    NUR_TYPE_ISAMPLER_1D_ARRAY = 253,
    NUR_TYPE_USAMPLER_1D_ARRAY = 254,
    NUR_TYPE_BUILTIN_COUNT = 255, /* ids from here on are the shader's own types */
} NUR_TypeId;

typedef enum NUR_TypeKind {
    NUR_TYPEKIND_UNKNOWN = 0,
    NUR_TYPEKIND_SCALAR = 1,
    NUR_TYPEKIND_VECTOR = 2,
    NUR_TYPEKIND_MATRIX = 3,
    NUR_TYPEKIND_SAMPLER = 4,
    NUR_TYPEKIND_IMAGE = 5,
    NUR_TYPEKIND_IMAGE_T = 6, /* OpenCL image */
    NUR_TYPEKIND_VOID = 7,
    /* from here on a shader's own types */
    NUR_TYPEKIND_POINTER = 8,
    NUR_TYPEKIND_ARRAY = 9,
    NUR_TYPEKIND_STRUCT = 10, /* or union */
    NUR_TYPEKIND_FUNCTION = 11,
    NUR_TYPEKIND_TYPEDEF = 13,
    NUR_TYPEKIND_ENUM = 14,
} NUR_TypeKind;

/* Flags of a built-in type. */
typedef enum NUR_BuiltinTypeFlag {
    NUR_BUILTIN_HAS_DATA = 0x1, /* values live in registers */
    NUR_BUILTIN_PACKED = 0x4,   /* several narrow components share a channel */

    NUR_BUILTIN_FLOAT = 0x10,
    NUR_BUILTIN_SIGNED = 0x20,
    NUR_BUILTIN_UNSIGNED = 0x40,
    NUR_BUILTIN_BOOL = 0x80,
    NUR_BUILTIN_INTEGER_OR_BOOL = 0xe0,

    NUR_BUILTIN_IMAGE_1D = 0x100,
    NUR_BUILTIN_IMAGE_2D = 0x200,
    NUR_BUILTIN_IMAGE_3D = 0x400,
    NUR_BUILTIN_IMAGE_ARRAY = 0x800,
    NUR_BUILTIN_IMAGE_BUFFER = 0x1000,
    NUR_BUILTIN_IMAGE_CUBE = 0x2000,
    NUR_BUILTIN_SUBPASS_INPUT = 0x4000,
    NUR_BUILTIN_ANY_IMAGE = 0x7f00,
    NUR_BUILTIN_IMAGE_FLOAT = 0x8000, /* what reading the image gives */
    NUR_BUILTIN_IMAGE_SIGNED = 0x10000,
    NUR_BUILTIN_IMAGE_UNSIGNED = 0x20000,
    NUR_BUILTIN_IMAGE_DEPTH = 0x8000000,

    NUR_BUILTIN_SAMPLER_1D = 0x80000,
    NUR_BUILTIN_SAMPLER_2D = 0x100000,
    NUR_BUILTIN_SAMPLER_3D = 0x200000,
    NUR_BUILTIN_SAMPLER_ARRAY = 0x400000, /* and rectangle samplers */
    NUR_BUILTIN_SAMPLER_CUBE = 0x1000000,
    NUR_BUILTIN_SAMPLER_SHADOW = 0x2000000,
    NUR_BUILTIN_SAMPLER_MS = 0x4000000,
    NUR_BUILTIN_SAMPLER_BUFFER = 0x8000000, /* on images this bit means depth */
} NUR_BuiltinTypeFlag;

typedef struct NUR_BuiltinTypeInfo {
    const char* name;    /* as in GLSL */
    const char* altName; /* as in OpenCL; NULL when there is none */
    uint32_t typeId;
    uint32_t componentCount; /* of a matrix: of one column */
    uint32_t channels;       /* register channels that one register of a value uses */
    uint32_t componentsPerReg;
    uint32_t regCount;        /* virtual registers of one value */
    uint32_t rowTypeId;       /* type of the value in one register; 0 for samplers */
    uint32_t componentTypeId; /* the scalar */
    uint32_t reserved0;
    uint32_t byteSize;
    uint32_t reserved1[2];
    uint32_t flags;     /* NUR_BuiltinTypeFlag */
    uint32_t alignment; /* bytes */
    uint32_t kind;      /* NUR_TypeKind */
    uint32_t nameId;    /* string ids, the same in every shader */
    uint32_t altNameId; /* nameId when there is no other name */
} NUR_BuiltinTypeInfo;

struct NUR_Shader;

TZC_BEGIN_DECLS

/* The type id is below NUR_TYPE_BUILTIN_COUNT. */
TZC_API const NUR_BuiltinTypeInfo* NUR_Shader_GetBuiltInTypes(uint32_t typeId);

/* The functions below take ids of built-in types. */

/* The channels that a value of the type uses. */
TZC_API uint32_t NUR_TypeId_Conv2Enable(uint32_t typeId);
/* The same for its components per register: a packed type counts components, not channels. */
TZC_API uint32_t NUR_TypeId_Conv2RegEnable(uint32_t typeId);
/* The swizzle that reads a value of the type. */
TZC_API uint32_t NUR_TypeId_Conv2Swizzle(uint32_t typeId);

/* The vector (fewer than two columns) or float matrix of the given shape, the scalar itself for
 * one component; 0 when there is none. */
TZC_API uint32_t NUR_TypeId_ComposeNonOpaqueType(uint32_t componentTypeId, uint32_t componentCount,
                                                 uint32_t columnCount);
/* The same for packed vectors; components of 32 and more bits give the plain vector. */
TZC_API uint32_t NUR_TypeId_ComposePackedType(uint32_t componentTypeId, uint32_t componentCount);

/* 1 to 3 coordinates; 2 for anything that says nothing of its dimension. */
TZC_API uint32_t NUR_TypeId_GetSamplerDimension(uint32_t typeId);
/* For texel buffers and textures of 1 to 3 dimensions; all others, also cubes, give IMAGE_2D. */
TZC_API uint32_t NUR_TypeId_ConvertSamplerTypeToImageType(struct NUR_Shader* shader,
                                                          uint32_t samplerTypeId);
/* The type of the same shape with components of the wanted signedness. */
TZC_API uint32_t NUR_TypeId_ConvertIntegerType(struct NUR_Shader* shader, uint32_t typeId,
                                               uint32_t toUnsigned);
/* Half types become ushort types of the same shape; others stay. */
TZC_API uint32_t NUR_TypeId_ConvertHalfToUshort(struct NUR_Shader* shader, uint32_t typeId);

TZC_END_DECLS

#endif
