// Textures and render targets that the driver keeps in another format than their own, comparisons
// of depth textures, and the sample mask. A sampler of any shape is passed as a sampler2D: the
// instruction is the same.
//
// What a patch says of a load (patch/conversions.cpp):
//     mode   0 nothing, 1 `value` is a bias, 2 it is the level; of a gather the channel, of a
//            multisample fetch the sample
//     code   0 plain, 1 projected, 2 gather, 3 gather and compare with `value`
//     flags  1 projected, 8 a cube array, whose reference is `value`
//
// These are constants in every call. Each test of one is an `if` with a single comparison, which the
// optimiser decides, so that one way is left. Fetches have functions of their own: a chip may lack
// their instructions, and is given the ways not taken too where little is optimised.
// What //@ and $ mean is said in builtins/library/template.h.
//@include glsl/header.glsl

// ---------------------------------------------------------------- swizzles

// Channel 4 is zero and 5 is one.
//@table kinds  T      V
//@             float  vec4
//@             int    ivec4
//@             uint   uvec4
//@end
//@for kinds
$T _txcvt_single_swizzle_$T($V texel, int channel) {
    if (channel == 0) return texel.r;
    if (channel == 1) return texel.g;
    if (channel == 2) return texel.b;
    if (channel == 3) return texel.a;
    if (channel == 4) return $T(0);
    return $T(1);
}
// Written out, so that its tests are decided also where it is not inlined.
$V _txcvt_swizzle_$T($V texel, int r, int g, int b, int a) {
    $V swizzled = $V(1);
//@for C in r g b a
    if ($C == 0) swizzled.$C = texel.r;
    if ($C == 1) swizzled.$C = texel.g;
    if ($C == 2) swizzled.$C = texel.b;
    if ($C == 3) swizzled.$C = texel.a;
    if ($C == 4) swizzled.$C = $T(0);
//@end
    return swizzled;
}
//@end

// ---------------------------------------------------------------- what is stored

vec4 _kex_sample(highp sampler2D s, vec4 at, int mode, float value) {
    if (mode == 1) return kex_asm_texld_bias(s, at, value);
    if (mode == 2) return kex_asm_texld_lod(s, at, value);
    return kex_asm_texld(s, at);
}

vec4 _kex_projected(vec4 at, int code) {
    if (code == 1) return at / at.w;
    return at;
}

// The four texels of a gather, each with all its channels.
mat4 _kex_storedTexels(highp sampler2D s, vec4 at) {
    vec4 r = kex_asm_texgather(s, at, 0), g = kex_asm_texgather(s, at, 1);
    vec4 b = kex_asm_texgather(s, at, 2), a = kex_asm_texgather(s, at, 3);
    return mat4(r.x, g.x, b.x, a.x, r.y, g.y, b.y, a.y, r.z, g.z, b.z, a.z, r.w, g.w, b.w, a.w);
}

ivec4 _kex_bytesOf(vec4 stored) { return ivec4(stored * 255.0 + 0.5); }

// A8R8G8B8 has alpha in its highest byte.
int _kex_wordOf(vec4 stored) {
    ivec4 bytes = _kex_bytesOf(stored);
    return bytes.a << 24 | bytes.r << 16 | bytes.g << 8 | bytes.b;
}

vec3 _kex_fromHalves(ivec3 halves) {
    ivec3 exponent = halves >> 10 & 31, fraction = halves & 1023;
    vec3 size = intBitsToFloat((exponent + 112) << 23 | fraction << 13);
    size = mix(size, vec3(fraction) / 16777216.0, equal(exponent, ivec3(0)));
    size = mix(size, intBitsToFloat(0x7f800000 | fraction << 13), equal(exponent, ivec3(31)));
    return mix(size, -size, greaterThan(halves, ivec3(0x7fff)));
}

// A fraction that is rounded up to 2 carries into the exponent; what is too large is infinite.
ivec3 _kex_toHalves(vec3 value) {
    ivec3 bits = floatBitsToInt(value);
    ivec3 exponent = clamp((bits >> 23 & 255) - 127, -14, 16);
    vec3 units = min(abs(value), 65536.0) * intBitsToFloat((137 - exponent) << 23);
    return ((exponent + 14) << 10) + ivec3(units + 0.5) | bits >> 16 & 0x8000;
}

// ---------------------------------------------------------------- textures

// Each makes a texel of what one or two layers hold.
vec4 _kex_decodeRed(vec4 stored, vec4 unused) { return vec4(stored.r, 0.0, 0.0, 1.0); }
vec4 _kex_decodeHalves(vec4 high, vec4 low) {
    return vec4(_kex_fromHalves(_kex_bytesOf(high).rgb << 8 | _kex_bytesOf(low).rgb), 1.0);
}
uvec4 _kex_decodeStencil(vec4 stored, vec4 unused) { return uvec4(_kex_bytesOf(stored).b, 0, 0, 1); }

//@table textures  FORMAT                        T      V      DECODE   LAYERS
//@                R8                            float  vec4   Red      1
//@                R8_1_X8R8G8B8                 float  vec4   Red      1
//@                R32F                          float  vec4   Red      1
//@                B16G16R16F_2_A8R8G8B8         float  vec4   Halves   2
//@                D24S8_1_A8R8G8B8_stencilMode  uint   uvec4  Stencil  1
//@end
//@table fetches  FETCH    INSTRUCTION          WHICH
//@               fetch    kex_asm_texld_u      int(value)
//@               fetchMS  kex_asm_texfetch_ms  mode
//@end
//@for textures
#undef KEX_SECOND_LAYER
#undef KEX_SECOND
//@if $LAYERS == 2
#define KEX_SECOND_LAYER , highp sampler2D second
#define KEX_SECOND(stored, none) stored
//@else
#define KEX_SECOND_LAYER
#define KEX_SECOND(stored, none) none
//@end
$V _txcvt_$FORMAT(highp sampler2D s, vec4 at, int mode, float value, int code KEX_SECOND_LAYER) {
    if (code == 3) return $V(kex_asm_texgather_pcf(s, at, 0, value));
    if (code != 2) {
        vec4 place = _kex_projected(at, code);
        return _kex_decode$DECODE(_kex_sample(s, place, mode, value),
                                  KEX_SECOND(_kex_sample(second, place, mode, value), vec4(0.0)));
    }
    mat4 one = _kex_storedTexels(s, at);
    mat4 two = KEX_SECOND(_kex_storedTexels(second, at), one);
    return $V(_txcvt_single_swizzle_$T(_kex_decode$DECODE(one[0], two[0]), mode),
              _txcvt_single_swizzle_$T(_kex_decode$DECODE(one[1], two[1]), mode),
              _txcvt_single_swizzle_$T(_kex_decode$DECODE(one[2], two[2]), mode),
              _txcvt_single_swizzle_$T(_kex_decode$DECODE(one[3], two[3]), mode));
}
//@for fetches
$V _txcvt_${FORMAT}_$FETCH(highp sampler2D s, vec4 at, int mode, float value, int code KEX_SECOND_LAYER) {
    return _kex_decode$DECODE($INSTRUCTION(s, ivec4(at), $WHICH),
                              KEX_SECOND($INSTRUCTION(second, ivec4(at), $WHICH), vec4(0.0)));
}
//@end
$V _txcvt_${FORMAT}_grad(highp sampler2D s, vec4 at, vec4 dx, vec4 dy, int code KEX_SECOND_LAYER) {
    vec4 place = _kex_projected(at, code);
    return _kex_decode$DECODE(kex_asm_texld_grad(s, place, dx, dy),
                              KEX_SECOND(kex_asm_texld_grad(second, place, dx, dy), vec4(0.0)));
}
//@end

// ---------------------------------------------------------------- comparisons

// Mode and function have the numbers of OpenGL. From NEVER, 0x200, on the bits of a function are
// less, equal and greater.
vec4 _kex_compare(float reference, vec4 depths, int compareMode, int function) {
    if (compareMode == 0) return depths;
    vec4 passes = vec4(0.0);
    if ((function & 1) != 0) passes += vec4(lessThan(vec4(reference), depths));
    if ((function & 2) != 0) passes += vec4(equal(vec4(reference), depths));
    if ((function & 4) != 0) passes += vec4(greaterThan(vec4(reference), depths));
    return passes;
}

float _kex_referenceOf(vec4 at, float value, int flags) {
    if ((flags & 8) != 0) return value;
    if ((flags & 1) != 0) return at.z / at.w;
    return at.w;
}

float _kex_depthInRed(vec4 stored) { return stored.r; }
float _kex_depthInWord(vec4 stored) { return intBitsToFloat(_kex_wordOf(stored)); }
float _kex_depthIn24Bits(vec4 stored) {
    return float(_kex_wordOf(stored) >> 8 & 0xffffff) / 16777215.0;
}

// A reference is clamped, unless the depth is known to be a float.
float _kex_referenceForFixed(float reference) { return clamp(reference, 0.0, 1.0); }
float _kex_referenceForFloat(float reference) { return reference; }

//@table depths  SUFFIX              IN      KIND
//@              -                   Red     Fixed
//@              _D24S8              24Bits  Fixed
//@              _D32F               Word    Float
//@              _S8D32F_1_G32R32F   Red     Float
//@              _S8D32F_2_A8R8G8B8  Word    Float
//@end
//@for depths
//@for SHAPE in _2DCoord _3DCoord
vec4 _txpcfcvt$SUFFIX$SHAPE(highp sampler2D s, vec4 at, int mode, float value, int flags,
                            int compareMode, int function) {
    vec4 stored = _kex_sample(s, _kex_projected(at, flags & 1), mode, value);
    return _kex_compare(_kex_referenceFor$KIND(_kex_referenceOf(at, value, flags)),
                        vec4(_kex_depthIn$IN(stored)), compareMode, function);
}
vec4 _txpcfcvt$SUFFIX${SHAPE}_grad(highp sampler2D s, vec4 at, vec4 dx, vec4 dy, int flags,
                                   int compareMode, int function) {
    vec4 stored = kex_asm_texld_grad(s, _kex_projected(at, flags & 1), dx, dy);
    return _kex_compare(_kex_referenceFor$KIND(_kex_referenceOf(at, 0.0, flags)),
                        vec4(_kex_depthIn$IN(stored)), compareMode, function);
}
//@end
vec4 _txpcfcvt${SUFFIX}_gather(highp sampler2D s, vec4 at, int mode, float value, int flags,
                               int compareMode, int function) {
    mat4 stored = _kex_storedTexels(s, at);
    vec4 depths = vec4(_kex_depthIn$IN(stored[0]), _kex_depthIn$IN(stored[1]),
                       _kex_depthIn$IN(stored[2]), _kex_depthIn$IN(stored[3]));
    return _kex_compare(_kex_referenceFor$KIND(value), depths, compareMode, function);
}
//@end

// ---------------------------------------------------------------- render targets

//@for FORMAT in R8 R8_1_X8R8G8B8 R32F
vec4 _outputcvt_$FORMAT(vec4 color) { return vec4(color.r, 0.0, 0.0, 1.0); }
//@end

void _outputcvt_B16G16R16F_2_A8R8G8B8(vec4 color, out vec4 high, out vec4 low) {
    ivec3 halves = _kex_toHalves(color.rgb);
    high = vec4(vec3(halves >> 8) / 255.0, 1.0);
    low = vec4(vec3(halves & 255) / 255.0, 1.0);
}

// The nearest number of the four samples, from the first on.
uint _alphaToMask(float share) { return (1u << uint(clamp(share, 0.0, 1.0) * 4.0 + 0.5)) - 1u; }

// coverage: the share, and whether to invert it. A sample that is not covered gets all ones.
void _kex_sampleMask(float alpha, int hasCoverage, vec2 coverage, uint mask, inout uvec4 depths) {
    uint covered = mask & _alphaToMask(alpha);
    if (hasCoverage != 0) covered &= _alphaToMask(coverage.x) ^ (coverage.y != 0.0 ? 15u : 0u);
    depths |= (uvec4(covered) >> uvec4(0, 1, 2, 3) & 1u) - 1u;
}

void main() {}
