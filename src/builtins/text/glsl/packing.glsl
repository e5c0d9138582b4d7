// Floats in fewer bits. The first component takes the lowest ones.
// What //@ and $ mean is said in builtins/library/template.h.

// ---- halves, each in the low 16 bits of its word

//@if $BITINSTS
//@for widths
$U _kex_convF32ToF16_$T($T x) {
    return kex_asm_to_half(x) & 0xffffu;
}

$T _kex_convF16ToF32_$U($U bits) {
    return kex_asm_from_half(bits);
}
//@end

uint _kex_packHalf2x16_vec2(vec2 v) {
    uvec2 halves = kex_asm_to_half(v);
    return bitfieldInsert(halves.x, halves.y, 16, 16);
}
//@else
#define SMALLEST_NORMAL_HALF 0x38800000u
// The exponents of a float and of a half differ by this.
#define EXPONENT_SHIFT 0x38000000u

//@for widths
// To the nearest, and from two to the even one. Beside 0.5 the last bit of a float is worth that of
// the smallest half, so there the addition rounds a denormal.
$U _kex_convF32ToF16_$T($T x) {
    $U bits = floatBitsToUint(x);
    $U size = bits & ~SIGN_BIT;
    $U normal = min(size - EXPONENT_SHIFT + 0xfffu + (size >> 13 & 1u) >> 13, 0x7c00u);
    $U denormal = floatBitsToUint(abs(x) + 0.5) - 0x3f000000u;
    $U number = CHOOSE(normal, denormal, $U($LESS(size, $U(SMALLEST_NORMAL_HALF))));
    return CHOOSE(number, 0x7e00u, $U($LESS($U(INFINITY_BITS), size))) | bits >> 16 & 0x8000u;
}

$T _kex_convF16ToF32_$U($U bits) {
    $U size = bits & 0x7fffu;
    $U normal = (size << 13) + EXPONENT_SHIFT;
    $U denormal = floatBitsToUint($T($I(size)) * (1.0 / 16777216.0));
    $U number = CHOOSE(normal, denormal, $U($LESS(size, $U(0x400u))));
    number |= INFINITY_BITS & 0u - $U($LESS($U(0x7bffu), size));
    return uintBitsToFloat(number | (bits & 0x8000u) << 16);
}
//@end

uint _kex_packHalf2x16_vec2(vec2 v) {
    uvec2 halves = _kex_convF32ToF16_vec2(v);
    return halves.x | halves.y << 16;
}
//@end

//@if $ROAD == nur
//@for widths
// A denormal becomes zero.
$T _kex_quantizeToF16_$T($T x) {
    $U bits = _kex_convF32ToF16_$T(x);
    $U isDenormal = $U($LESS(bits & 0x7fffu, $U(0x400u)));
    return _kex_convF16ToF32_$U(CHOOSE(bits, bits & 0x8000u, isDenormal));
}
//@end
//@end

vec2 _kex_unpackHalf2x16_uint(uint word) {
    return _kex_convF16ToF32_uvec2(uvec2(word, word >> 16));
}

// ---- fractions of the largest number that fits

// field / largest, rightly rounded, which neither a reciprocal nor the chip's division gives. The
// largest is a power of two less one, so the first term is exact and the second small.
#define FRACTION(field, largest) ((field) * (1.0 / (largest + 1.0)) + (field) * (1.0 / (largest + 1.0) / largest))

//@table fractions  NAME       T     FIELDS  LOWEST  LARGEST  BITS  STARTS
//@                 Unorm4x8   vec4  uvec4   0.0     255.0    8     0,8,16,24
//@                 Snorm4x8   vec4  ivec4   -1.0    127.0    8     0,8,16,24
//@                 Unorm2x16  vec2  uvec2   0.0     65535.0  16    0,16
//@                 Snorm2x16  vec2  ivec2   -1.0    32767.0  16    0,16
//@end

//@for fractions
uint _kex_pack$NAME_$T($T v) {
    i$T fields = i$T(round(clamp(v, $LOWEST, 1.0) * $LARGEST));
    fields = (fields & (1 << $BITS) - 1) << i$T($STARTS);
//@if $T == vec4
    fields.xy |= fields.zw;
//@end
    return uint(fields.x | fields.y);
}

$T _kex_unpack$NAME_uint(uint word) {
    $FIELDS fields = $FIELDS(word) << 32 - $BITS - i$T($STARTS) >> 32 - $BITS;
    $T field = $T(i$T(fields));
    return max(FRACTION(field, $LARGEST), $LOWEST);
}
//@end
