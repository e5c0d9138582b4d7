// Names of the intrinsics, and how front ends number them.
#include "nur/code/intrinsics.h"

#include <iterator>

// Turns the number a front end gives an intrinsic into a kind, and holds the printed name of each
// kind. The names, an enumeration of positions and a row of assertions expand from one list, so a
// list that strays from the order of the kinds stops the build instead of shifting names. The
// lookup picks one of two constant tables by instruction set and reads it by index. A pair that
// neither table covers yields NUR_INTRIN_NONE. Nothing here changes at run time, so calls need no
// order.
const char* const NUR_IntrinsicKindNames[] = {
#define INTRINSIC(kind, name) #name,
#include "nur/code/intrinsics.inc"
};

namespace {

// Each name stands at the number of its kind.
enum Position : uint32_t {
// Without values of their own the enumerators count from 0, so the third line of the list gets 2,
// which is also its index among the names. The list has to undefine INTRINSIC itself, as the macro
// gets a new body before each inclusion.
#define INTRINSIC(kind, name) kPosition_##kind,
#include "nur/code/intrinsics.inc"
};
// One assertion for each line of the list: a kind left out in the middle moves all behind it and
// fails here. The spelling of a name is not checked.
#define INTRINSIC(kind, name) \
    static_assert(uint32_t{kPosition_##kind} == uint32_t{NUR_INTRIN_##kind});
#include "nur/code/intrinsics.inc"

// Indexed by the instruction number of GLSL.std.450, which starts at 1, so row 0 only fills the
// gap. Variants for float, signed and unsigned share a kind: 37, 38 and 39 all give
// NUR_INTRIN_MIN, and the kind alone no longer tells them apart. Round may share with RoundEven
// because the standard leaves the direction of a half open; 2.5 becomes 2 for both.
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
// Numbers 1 to 81 and the unused 0. This catches a row lost or doubled, but not two rows that
// changed places.
static_assert(std::size(kGlslStd450) == 82);

// Here the place in the array is itself the number: 0 is TRANSPOSE and 21 is TEXLD. A row put in
// the middle would renumber all behind it, so whatever emits these numbers would have to change
// with it.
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

// Set 450 with index 38 reaches the UMin row and gives NUR_INTRIN_MIN.
uint32_t NUR_IntrisicGetKind(uint32_t set, uint32_t index) {
    // The bound belongs to the condition, so index 82 falls through to the last return instead of
    // reading past the table.
    if (set == NUR_INTRINSET_GLSL_STD_450 && index < std::size(kGlslStd450)) {
        return kGlslStd450[index];
    }
    if (set == NUR_INTRINSET_NUR && index < std::size(kOwnSet)) return kOwnSet[index];
    // Row 0 of the first table gives the same value, so a caller cannot tell that index from an
    // unknown set or number.
    return NUR_INTRIN_NONE;
}
