// The built-in functions of OpenCL C that a front end declares and leaves to the link.
// What //@ and $ mean is said in builtins/library/template.h.
//@include cl/header.cl

ulong _kex_mul_long(ulong a, ulong b) {
    const uint lowA = LOW((ulong4)a).x, lowB = LOW((ulong4)b).x;
    const uint high = mul_hi(lowA, lowB) + lowA * HIGH((ulong4)b).x + HIGH((ulong4)a).x * lowB;
    return JOIN((uint4)(lowA * lowB), (uint4)high).x;
}

// On the bits, so that it holds on a chip that takes small numbers for zero.
float _kex_nextafter(float from, float to) {
    if (isnan(from)) return from;
    const int a = as_int(from), b = as_int(to);
    const int rankA = a < 0 ? INT_MIN - a : a, rankB = b < 0 ? INT_MIN - b : b;
    if (isnan(to) || rankA == rankB) return to;
    if (rankA == 0) return as_float((b & INT_MIN) | 1);
    return as_float((rankA < rankB) == (a > 0) ? a + 1 : a - 1);
}

// ---- arc functions, to a few units in the last place

// For x up to a half, whose square is given.
float _kex_asin_base_1(float x, float square) {
    float sum = 4.2163199048e-2f * square + 2.4181311049e-2f;
    sum = sum * square + 4.5470025998e-2f;
    sum = sum * square + 7.4953002686e-2f;
    sum = sum * square + 1.6666752422e-1f;
    return sum * square * x + x;
}

// acos of x from a half on, as twice the asin of the root of (1 - x) / 2.
float _kex_acos_near_1(float x) {
    const float square = 0.5f - 0.5f * x;
    return 2.0f * _kex_asin_base_1(sqrt(square), square);
}

float _kex_asin_float(float x) {
    if (fabs(x) <= 0.5f) return _kex_asin_base_1(x, x * x);
    return copysign(M_PI_2_F - _kex_acos_near_1(fabs(x)), x);
}

float _kex_acos_float(float x) {
    if (fabs(x) <= 0.5f) return M_PI_2_F - _kex_asin_base_1(x, x * x);
    const float angle = _kex_acos_near_1(fabs(x));
    return x > 0.0f ? angle : M_PI_F - angle;
}

// The polynomial reaches as far as tan(pi / 8).
float _kex_atan_float(float y) {
    float x = fabs(y), base = 0.0f;
    if (x > 2.414213562f) {
        base = M_PI_2_F;
        x = -native_recip(x);
    } else if (x > 0.414213562f) {
        base = M_PI_4_F;
        x = (x - 1.0f) / (x + 1.0f);
    }
    const float square = x * x;
    float sum = 8.05374449538e-2f * square - 1.38776856032e-1f;
    sum = sum * square + 1.99777106478e-1f;
    sum = sum * square - 3.33329491539e-1f;
    return copysign(base + (sum * square * x + x), y);
}

float _kex_atan2_float(float y, float x) {
    if (isnan(x)) return x;
    const float rise = fabs(y), run = fabs(x);
    const float slope = rise == 0.0f ? 0.0f : rise == run ? 1.0f : rise / run;
    const float angle = _kex_atan_float(slope);
    return copysign(signbit(x) ? M_PI_F - angle : angle, y);
}

// ---- exponential functions and their like, as exact as the arcs

// The whole powers of 2 are split off, so that rounding the exponent does not count. The logarithm
// of 2 is taken in two parts, 0.693359375 and what that is too much; the first has so few bits that
// its product is exact.
float _kex_exp_float(float x) {
    if (fabs(x) > 200.0f) return x > 0.0f ? INFINITY : 0.0f;
    const float whole = rint(x * M_LOG2E_F);
    const float rest = x - whole * 0.693359375f + whole * 2.12194440e-4f;
    return exp2(whole) * exp2(rest * M_LOG2E_F);
}

float _kex_expm1_float(float x) {
    if (!(fabs(x) < 0.5f)) return _kex_exp_float(x) - 1.0f;
    float sum = 1.996217623e-4f * x + 1.399777338e-3f;
    sum = sum * x + 8.333182072e-3f;
    sum = sum * x + 4.166530419e-2f;
    sum = sum * x + 1.666666714e-1f;
    return (sum * x + 0.5f) * x * x + x;
}

// What 1 + x loses of x is made good by the same share of the logarithm.
float _kex_log1p_float(float x) {
    const float sum = 1.0f + x;
    return sum == 1.0f || x == INFINITY ? x : log(sum) * (x / (sum - 1.0f));
}

// From 9 on the other exponential is too small to count.
float _kex_sinh_float(float x) {
    const float size = fabs(x), root = _kex_exp_float(0.5f * size), less = _kex_expm1_float(size);
    return copysign(size > 9.0f ? 0.5f * root * root : 0.5f * (less + less / (less + 1.0f)), x);
}

float _kex_cosh_float(float x) {
    const float root = _kex_exp_float(0.5f * fabs(x)), power = root * root;
    return fabs(x) > 9.0f ? 0.5f * root * root : 0.5f * (power + 1.0f / power);
}

float _kex_tanh_float(float x) {
    const float less = _kex_expm1_float(2.0f * fabs(x));
    return copysign(fabs(x) > 10.0f ? 1.0f : less / (less + 2.0f), x);
}

// The logarithm of twice the number, for those whose square might have no room.
float _kex_log_of_twice(float x) { return log(x) + M_LN2_F; }

float _kex_asinh_float(float x) {
    const float size = fabs(x), square = size * size;
    const float near = _kex_log1p_float(size + square / (1.0f + sqrt(square + 1.0f)));
    return copysign(size > 1e4f ? _kex_log_of_twice(size) : near, x);
}

float _kex_acosh_float(float x) {
    if (x < 1.0f) return NAN;
    const float above = x - 1.0f;
    return x > 1e4f ? _kex_log_of_twice(x)
                    : _kex_log1p_float(above + sqrt(above * (above + 2.0f)));
}

float _kex_atanh_float(float x) {
    const float size = fabs(x);
    return copysign(0.5f * _kex_log1p_float(2.0f * size / (1.0f - size)), x);
}

// One step of Newton's behind the estimate.
float _kex_cbrt_float(float x) {
    if (x == 0.0f || isinf(x)) return x;
    const float root = exp2(log2(fabs(x)) * (1.0f / 3.0f));
    return copysign(root - (root - fabs(x) / (root * root)) * (1.0f / 3.0f), x);
}

// For x up to 0.75
float _kex_erf_near_0(float x) {
    const float square = x * x;
    float sum = -6.756479562e-4f * square + 5.115332112e-3f;
    sum = sum * square - 2.683511457e-2f;
    sum = sum * square + 1.128338654e-1f;
    sum = sum * square - 3.761261947e-1f;
    return sum * square * x + 1.128379166f * x;
}

// From there on. The square of x is taken in two parts, of which the first is exact.
float _kex_erfc_tail(float x) {
    if (x > 11.0f) return 0.0f;
    const float t = 1.0f / (1.0f + 0.5f * x), start = as_float(as_int(x) & 0xfffff000);
    float sum = 7.992691035e-2f * t - 1.873905207e-1f;
    sum = sum * t + 3.626140086e-2f;
    sum = sum * t + 9.043589293e-2f;
    sum = sum * t + 1.679548804e-1f;
    sum = sum * t + 2.492571472e-1f;
    sum = sum * t + 2.817809151e-1f;
    sum = sum * t + 2.821103843e-1f;
    return sum * t * _kex_exp_float(-start * start) * _kex_exp_float((start - x) * (start + x));
}

float _kex_erf_float(float x) {
    return fabs(x) < 0.75f ? _kex_erf_near_0(x) : copysign(1.0f - _kex_erfc_tail(fabs(x)), x);
}

float _kex_erfc_float(float x) {
    if (fabs(x) < 0.75f) return 1.0f - _kex_erf_near_0(x);
    return x < 0.0f ? 2.0f - _kex_erfc_tail(-x) : _kex_erfc_tail(x);
}

// ---- of half turns, whose whole number goes first

float _kex_sinpi_float(float x) {
    const float turned = x - 2.0f * rint(0.5f * x);
    return sin(M_PI_F * (fabs(turned) > 0.5f ? copysign(1.0f, turned) - turned : turned));
}

float _kex_cospi_float(float x) {
    return sin(M_PI_F * (0.5f - fabs(x - 2.0f * rint(0.5f * x))));
}

float _kex_tanpi_float(float x) { return _kex_sinpi_float(x) / _kex_cospi_float(x); }

// ---- what the two registers of a descriptor say of an image

//@for T in image1d_t image1d_buffer_t image1d_array_t image2d_t image2d_array_t image3d_t
uint _kex_image_query_width_$T(uint4 image, uint4 more) { return image.z & 0xffff; }
uint _kex_image_query_order_$T(uint4 image, uint4 more) { return more.z & 0xffff; }
uint _kex_image_query_format_$T(uint4 image, uint4 more) { return more.z >> 16; }
//@end
//@for T in image2d_t image2d_array_t image3d_t
uint _kex_image_query_height_$T(uint4 image, uint4 more) { return image.z >> 16; }
//@end
//@for Q in array_size_image1d_array_t array_size_image2d_array_t depth_image3d_t
uint _kex_image_query_$Q(uint4 image, uint4 more) { return more.y & 0xffff; }
//@end
