// The types that functions are repeated for. One body serves scalars and vectors alike, and has no
// branch, since the channels of a vector would not agree on it.
// What //@ and $ mean is said in builtins/library/template.h.

//@table widths   T      I      U      LESS
//@               float  int    uint   IS_LESS
//@               vec2   ivec2  uvec2  lessThan
//@               vec3   ivec3  uvec3  lessThan
//@               vec4   ivec4  uvec4  lessThan
//@end

// What a texture or image gives. A sampler is passed as its number, so one of two dimensions stands
// for every shape.
//@table classes  CLASS  G
//@               float  -
//@               int    i
//@               uint   u
//@end

#define IS_LESS(a, b) ((a) < (b))
// b where the condition, made unsigned, is 1, and a where it is 0.
#define CHOOSE(a, b, condition) ((a) ^ (((a) ^ (b)) & (0u - (condition))))

#define SIGN_BIT 0x80000000u
#define INFINITY_BITS 0x7f800000u

precision highp sampler2D;
precision highp isampler2D;
precision highp usampler2D;
