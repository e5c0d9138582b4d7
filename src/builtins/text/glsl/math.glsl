// Functions of floats, by component.
// What //@ and $ mean is said in builtins/library/template.h.

#define PI 3.14159265358979
// From here on every float is a whole number.
#define ALL_WHOLE 8388608.0

//@for widths

// ---- $T: angles

// A polynomial gives the angle in the first octant, within 2e-8 (Abramowitz and Stegun 4.4.49).
$T _kex_atan2_$T($T y, $T x) {
    $T across = abs(x), up = abs(y);
    $T t = min(across, up) / max(max(across, up), 1.2e-38);
    $T s = t * t;
    $T sum = 0.0028662257 * s - 0.0161657367;
    sum = sum * s + 0.0429096138;
    sum = sum * s - 0.0752896400;
    sum = sum * s + 0.1065626393;
    sum = sum * s - 0.1420889944;
    sum = sum * s + 0.1999355085;
    sum = sum * s - 0.3333314528;
    $T angle = sum * s * t + t;
    angle = mix(angle, 0.5 * PI - angle, $LESS(across, up));
    angle = mix(angle, PI - angle, $LESS(x, $T(0.0)));
    return mix(angle, -angle, $LESS(y, $T(0.0)));
}

$T _kex_atan_$T($T x) {
    return _kex_atan2_$T(x, $T(1.0));
}

$T _kex_asin_$T($T x) {
    return _kex_atan2_$T(x, sqrt((1.0 - x) * (1.0 + x)));
}

$T _kex_acos_$T($T x) {
    return _kex_atan2_$T(sqrt((1.0 - x) * (1.0 + x)), x);
}

// ---- $T: parts of a number

// Adding a half would round before its time.
$T _kex_roundEven_$T($T x) {
    $T below = floor(x);
    $T beyondHalf = x - below - 0.5;
    $T isOdd = 2.0 * fract(0.5 * below);
    $T rounded = below + step(0.0, beyondHalf) * max(sign(beyondHalf), isOdd);
    return mix(x, rounded, $LESS(abs(x), $T(ALL_WHOLE)));
}

$T _kex_modf_$T($T x, out $T whole) {
    $T truncated = trunc(x);
    whole = truncated;
    return mix($T(0.0), x - truncated, $LESS(abs(x), $T(ALL_WHOLE)));
}

// A denormal counts as zero. 0x3f000000 is the exponent of the numbers from 0.5 up to 1.
$T _kex_frexp_$T($T x, out $I exponent) {
    $U bits = floatBitsToUint(x);
    $U biased = bits >> 23 & 0xffu;
    $U unlessZero = 0u - min(biased, 1u);
    exponent = $I(biased - 126u & unlessZero);
    return uintBitsToFloat(bits & SIGN_BIT | (bits & 0x7fffffu | 0x3f000000u) & unlessZero);
}

// In two steps, since the power itself need not be a float.
$T _kex_ldexp_$T($T x, $I exponent) {
    $I all = clamp(exponent, -252, 254);
    $I first = all >> 1;
    return x * intBitsToFloat(first + 127 << 23) * intBitsToFloat(all - first + 127 << 23);
}

// ---- $T: others

$T _kex_fma_$T($T a, $T b, $T c) {
    return a * b + c;
}

$T _kex_reflect_$T($T incident, $T normal) {
    return incident - 2.0 * dot(normal, incident) * normal;
}

//@if $ROAD == nur
void _kex_modfstruct_$T($T x, out $T fraction, out $T whole) {
    fraction = _kex_modf_$T(x, whole);
}

void _kex_frexpstruct_$T($T x, out $T mantissa, out $I exponent) {
    mantissa = _kex_frexp_$T(x, exponent);
}

// What is no number does not count. The bits tell, where a comparison might be optimised away.
//@for F in min max
$T _kex_n$F_$T($T x, $T y) {
    $T chosen = mix($F(x, y), y, $LESS($U(INFINITY_BITS), floatBitsToUint(x) & ~SIGN_BIT));
    return mix(chosen, x, $LESS($U(INFINITY_BITS), floatBitsToUint(y) & ~SIGN_BIT));
}
//@end

$T _kex_nclamp_$T($T x, $T low, $T high) {
    return _kex_nmin_$T(_kex_nmax_$T(x, low), high);
}
//@else
$T _kex_round_$T($T x) {
    return _kex_roundEven_$T(x);
}

$T _kex_mix_$T($T x, $T y, $T a) {
    return x * (1.0 - a) + y * a;
}

$T _kex_tan_$T($T x) {
    return tan(x);
}

$T _kex_acosh_$T($T x) {
    return log(x + sqrt((x - 1.0) * (x + 1.0)));
}
//@end

//@end
