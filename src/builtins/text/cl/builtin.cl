// The built-in functions of OpenCL C that a front end declares and leaves to the link.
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
