// Names of the intrinsics, and how front ends number them.
#include "nur/code/intrinsics.h"

#include <iterator>

const char* const NUR_IntrinsicKindNames[] = {
    "NONE",
    "UNKNOWN",
    "zemi_begin",
    "zemi_abs_diff",
    "zemi_iadd",
    "zemi_iacc_sq",
    "zemi_lerp",
    "zemi_filter",
    "zemi_mag_phase",
    "zemi_mul_shift",
    "zemi_dp16x1",
    "zemi_dp8x2",
    "zemi_dp4x4",
    "zemi_dp2x8",
    "zemi_clamp",
    "zemi_bi_linear",
    "zemi_select_add",
    "zemi_atomic_add",
    "zemi_bit_extract",
    "zemi_bit_replace",
    "zemi_dp32x1",
    "zemi_dp16x2",
    "zemi_dp8x4",
    "zemi_dp4x8",
    "zemi_dp2x16",
    "zemi_dp32x1_b",
    "zemi_dp16x2_b",
    "zemi_dp8x4_b",
    "zemi_dp4x8_b",
    "zemi_dp2x16_b",
    "zemi_img_load",
    "zemi_img_load_3d",
    "zemi_img_store",
    "zemi_img_store_3d",
    "zemi_vload2",
    "zemi_vload3",
    "zemi_vload4",
    "zemi_vload8",
    "zemi_vload16",
    "zemi_vstore2",
    "zemi_vstore3",
    "zemi_vstore4",
    "zemi_vstore8",
    "zemi_vstore16",
    "zemi_index_add",
    "zemi_vert_min3",
    "zemi_vert_max3",
    "zemi_vert_med3",
    "zemi_horz_min3",
    "zemi_horz_max3",
    "zemi_horz_med3",
    "zemi_error",
    "bit_extract",
    "zemi_dp16x1_b",
    "zemi_dp8x2_b",
    "zemi_dp4x4_b",
    "zemi_dp2x8_b",
    "zemi_gather",
    "zemi_gather_b",
    "zemi_scatter",
    "zemi_scatter_b",
    "zemi_atomic_s",
    "zemi_atomic_s_b",
    "zemi_end",
    "clamp",
    "min",
    "max",
    "nclamp",
    "nmin",
    "nmax",
    "abs",
    "sign",
    "floor",
    "ceil",
    "fract",
    "mix",
    "round",
    "roundEven",
    "trunc",
    "pow",
    "exp",
    "exp2",
    "log",
    "log2",
    "sqrt",
    "inversesqrt",
    "modf",
    "modfstruct",
    "step",
    "smoothstep",
    "fma",
    "frexp",
    "frexpstruct",
    "ldexp",
    "determinant",
    "matrixinverse",
    "matrixCompMult",
    "findlsb",
    "findmsb",
    "radians",
    "degrees",
    "sin",
    "cos",
    "tan",
    "asin",
    "acos",
    "atan",
    "sinh",
    "cosh",
    "tanh",
    "asinh",
    "acosh",
    "atanh",
    "atan2",
    "packSnorm4x8",
    "packUnorm4x8",
    "packSnorm2x16",
    "packUnorm2x16",
    "packHalf2x16",
    "packDouble2x32",
    "unpackSnorm2x16",
    "unpackUnorm2x16",
    "unpackHalf2x16",
    "unpackSnorm4x8",
    "unpackUnorm4x8",
    "unpackDouble2x32",
    "cross",
    "length",
    "distance",
    "normalize",
    "faceforward",
    "reflect",
    "refract",
    "isequal",
    "isnotequal",
    "isgreater",
    "isgreaterequal",
    "isless",
    "islessequal",
    "islessgreater",
    "isordered",
    "isunordered",
    "isfinite",
    "isnan",
    "isinf",
    "isnormal",
    "signbit",
    "lgamma",
    "lgamma_r",
    "shuffle",
    "shuffle2",
    "select",
    "bitselect",
    "any",
    "all",
    "async_work_group_copy",
    "async_work_group_strided_copy",
    "wait_group_events",
    "prefetch",
    "atomic_add",
    "atomic_sub",
    "atomic_inc",
    "atomic_dec",
    "atomic_xchg",
    "atomic_cmpxchg",
    "atomic_min",
    "atomic_max",
    "atomic_or",
    "atomic_and",
    "atomic_xor",
    "get_global_id",
    "get_local_id",
    "get_group_id",
    "get_work_dim",
    "get_global_size",
    "get_local_size",
    "get_global_offset",
    "get_num_groups",
    "interpolateAtCentroid",
    "interpolateAtSample",
    "interpolateAtOffset",
    "barrier",
    "transpose",
    "matrix_times_scalar",
    "mattrix_times_vector",
    "matrix_times_matrix",
    "vector_times_matrix",
    "outer_product",
    "image_store",
    "image_load",
    "image_store_3d",
    "image_load_3d",
    "vecGet",
    "vecSet",
    "uaddCarry",
    "usubBorrow",
    "umulExtended",
    "imulExtended",
    "convF32ToF16",
    "quantizeToF16",
    "image_fetch",
    "image_fetch_for_sampler",
    "image_addr",
    "image_query_format",
    "image_query_order",
    "image_query_size_lod",
    "image_query_size",
    "image_query_size_for_sampler",
    "image_query_lod",
    "image_query_levels",
    "image_query_samples",
    "image_query_width",
    "image_query_height",
    "image_query_depth",
    "image_query_array_size",
    "image_query_type",
    "texld",
    "texldpcf",
    "texld_proj",
    "texld_gather",
    "texld_fetch_ms",
    "swizzle",
    "madsat",
    "swizzle_full_def",
    "imadhi0",
    "imadlo0",
    "bitextract",
    "bitinsert",
    "LAST",
};

namespace {

constexpr NUR_IntrinsicKind kGlslStd450[] = {
    NUR_INTRIN_NONE,                     // None
    NUR_INTRIN_ROUND_EVEN,               // Round
    NUR_INTRIN_ROUND_EVEN,               // RoundEven
    NUR_INTRIN_TRUNC,                    // Trunc
    NUR_INTRIN_ABS,                      // FAbs
    NUR_INTRIN_ABS,                      // SAbs
    NUR_INTRIN_SIGN,                     // FSign
    NUR_INTRIN_SIGN,                     // SSign
    NUR_INTRIN_FLOOR,                    // Floor
    NUR_INTRIN_CEIL,                     // Ceil
    NUR_INTRIN_FRACT,                    // Fract
    NUR_INTRIN_RADIANS,                  // Radians
    NUR_INTRIN_DEGREES,                  // Degrees
    NUR_INTRIN_SIN,                      // Sin
    NUR_INTRIN_COS,                      // Cos
    NUR_INTRIN_TAN,                      // Tan
    NUR_INTRIN_ASIN,                     // Asin
    NUR_INTRIN_ACOS,                     // Acos
    NUR_INTRIN_ATAN,                     // Atan
    NUR_INTRIN_SINH,                     // Sinh
    NUR_INTRIN_COSH,                     // Cosh
    NUR_INTRIN_TANH,                     // Tanh
    NUR_INTRIN_ASINH,                    // Asinh
    NUR_INTRIN_ACOSH,                    // Acosh
    NUR_INTRIN_ATANH,                    // Atanh
    NUR_INTRIN_ATAN2,                    // Atan2
    NUR_INTRIN_POW,                      // Pow
    NUR_INTRIN_EXP,                      // Exp
    NUR_INTRIN_LOG,                      // Log
    NUR_INTRIN_EXP2,                     // Exp2
    NUR_INTRIN_LOG2,                     // Log2
    NUR_INTRIN_SQRT,                     // Sqrt
    NUR_INTRIN_INVERSESQRT,              // InverseSqrt
    NUR_INTRIN_DETERMINANT,              // Determinant
    NUR_INTRIN_MATRIXINVERSE,            // MatrixInverse
    NUR_INTRIN_MODF,                     // Modf
    NUR_INTRIN_MODFSTRUCT,               // ModfStruct
    NUR_INTRIN_MIN,                      // FMin
    NUR_INTRIN_MIN,                      // UMin
    NUR_INTRIN_MIN,                      // SMin
    NUR_INTRIN_MAX,                      // FMax
    NUR_INTRIN_MAX,                      // UMax
    NUR_INTRIN_MAX,                      // SMax
    NUR_INTRIN_CLAMP,                    // FClamp
    NUR_INTRIN_CLAMP,                    // UClamp
    NUR_INTRIN_CLAMP,                    // SClamp
    NUR_INTRIN_MIX,                      // FMix
    NUR_INTRIN_MIX,                      // IMix
    NUR_INTRIN_STEP,                     // Step
    NUR_INTRIN_SMOOTHSTEP,               // SmoothStep
    NUR_INTRIN_FMA,                      // Fma
    NUR_INTRIN_FREXP,                    // Frexp
    NUR_INTRIN_FREXPSTRUCT,              // FrexpStruct
    NUR_INTRIN_LDEXP,                    // Ldexp
    NUR_INTRIN_PACK_SNORM4X8,            // PackSnorm4x8
    NUR_INTRIN_PACK_UNORM4X8,            // PackUnorm4x8
    NUR_INTRIN_PACK_SNORM2X16,           // PackSnorm2x16
    NUR_INTRIN_PACK_UNORM2X16,           // PackUnorm2x16
    NUR_INTRIN_PACK_HALF2X16,            // PackHalf2x16
    NUR_INTRIN_PACK_DOUBLE2X32,          // PackDouble2x32
    NUR_INTRIN_UNPACK_SNORM2X16,         // UnpackSnorm2x16
    NUR_INTRIN_UNPACK_UNORM2X16,         // UnpackUnorm2x16
    NUR_INTRIN_UNPACK_HALF2X16,          // UnpackHalf2x16
    NUR_INTRIN_UNPACK_SNORM4X8,          // UnpackSnorm4x8
    NUR_INTRIN_UNPACK_UNORM4X8,          // UnpackUnorm4x8
    NUR_INTRIN_UNPACK_DOUBLE2X32,        // UnpackDouble2x32
    NUR_INTRIN_LENGTH,                   // Length
    NUR_INTRIN_DISTANCE,                 // Distance
    NUR_INTRIN_CROSS,                    // Cross
    NUR_INTRIN_NORMALIZE,                // Normalize
    NUR_INTRIN_FACEFORWARD,              // FaceForward
    NUR_INTRIN_REFLECT,                  // Reflect
    NUR_INTRIN_REFRACT,                  // Refract
    NUR_INTRIN_FINDLSB,                  // FindILsb
    NUR_INTRIN_FINDMSB,                  // FindSMsb
    NUR_INTRIN_FINDMSB,                  // FindUMsb
    NUR_INTRIN_INTERPOLATE_AT_CENTROID,  // InterpolateAtCentroid
    NUR_INTRIN_INTERPOLATE_AT_SAMPLE,    // InterpolateAtSample
    NUR_INTRIN_INTERPOLATE_AT_OFFSET,    // InterpolateAtOffset
    NUR_INTRIN_NMIN,                     // NMin
    NUR_INTRIN_NMAX,                     // NMax
    NUR_INTRIN_NCLAMP,                   // NClamp
};
static_assert(std::size(kGlslStd450) == 82);

constexpr NUR_IntrinsicKind kOwnSet[] = {
    NUR_INTRIN_TRANSPOSE,
    NUR_INTRIN_IMAGE_STORE,
    NUR_INTRIN_IMAGE_LOAD,
    NUR_INTRIN_VEC_GET,
    NUR_INTRIN_VEC_SET,
    NUR_INTRIN_UADD_CARRY,
    NUR_INTRIN_USUB_BORROW,
    NUR_INTRIN_UMUL_EXTENDED,
    NUR_INTRIN_IMUL_EXTENDED,
    NUR_INTRIN_CONV_F32_TO_F16,
    NUR_INTRIN_QUANTIZE_TO_F16,
    NUR_INTRIN_IMAGE_FETCH,
    NUR_INTRIN_IMAGE_ADDR,
    NUR_INTRIN_IMAGE_QUERY_FORMAT,
    NUR_INTRIN_IMAGE_QUERY_ORDER,
    NUR_INTRIN_IMAGE_QUERY_SIZE_LOD,
    NUR_INTRIN_IMAGE_QUERY_SIZE,
    NUR_INTRIN_IMAGE_QUERY_LOD,
    NUR_INTRIN_IMAGE_QUERY_LEVELS,
    NUR_INTRIN_IMAGE_QUERY_SAMPLES,
    NUR_INTRIN_IMAGE_FETCH_FOR_SAMPLER,
    NUR_INTRIN_TEXLD,
    NUR_INTRIN_TEXLDPCF,
    NUR_INTRIN_TEXLD_PROJ,
    NUR_INTRIN_TEXLD_GATHER,
    NUR_INTRIN_TEXLD_FETCH_MS,
    NUR_INTRIN_IMAGE_QUERY_SIZE_FOR_SAMPLER,
};
static_assert(std::size(kOwnSet) == 27);

}  // namespace

uint32_t NUR_IntrisicGetKind(uint32_t set, uint32_t index) {
    if (set == NUR_INTRINSET_GLSL_STD_450 && index < std::size(kGlslStd450)) {
        return kGlslStd450[index];
    }
    if (set == NUR_INTRINSET_NUR && index < std::size(kOwnSet)) return kOwnSet[index];
    return NUR_INTRIN_NONE;
}
