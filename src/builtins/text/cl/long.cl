// Arithmetic on 64-bit integers, from that on their words: the code of a library is not patched.
//
// Every function works on four integers at once and without branches, so that those which its
// caller left undefined do no harm. The name says whether the ulong4 has a sign. A comparison of
// vectors gives -1, so a carry is subtracted.
// What //@ and $ mean is said in builtins/library/template.h.
//@include cl/header.cl

// The copies that the compiler makes of a function share its arguments, and the legacy generator
// keeps their registers from the first to the last.
#define INLINE __attribute__((always_inline))

#define SIGN(a) as_uint4(as_int4(HIGH(a)) >> 31)
#define MASK(condition) as_uint4(condition)
#define NUMBER(low, high) JOIN((uint4)(low), (uint4)(high))
#define WIDENED(word) JOIN(word, (uint4)0)

INLINE ulong4 _kex_choose(uint4 mask, ulong4 a, ulong4 b) {
    return JOIN(bitselect(LOW(b), LOW(a), mask), bitselect(HIGH(b), HIGH(a), mask));
}
INLINE ulong4 _kex_invert_if(uint4 mask, ulong4 a) { return JOIN(LOW(a) ^ mask, HIGH(a) ^ mask); }

// ---- sums and comparisons

INLINE ulong4 kex_Add64(ulong4 a, ulong4 b) {
    const uint4 low = LOW(a) + LOW(b);
    return JOIN(low, HIGH(a) + HIGH(b) - MASK(low < LOW(a)));
}
INLINE ulong4 _kex_Sub64(ulong4 a, ulong4 b) {
    return JOIN(LOW(a) - LOW(b), HIGH(a) - HIGH(b) + MASK(LOW(a) < LOW(b)));
}
INLINE ulong4 _kex_negate_if(uint4 mask, ulong4 a) {
    return JOIN((LOW(a) ^ mask) - mask, (HIGH(a) ^ mask) - (mask & MASK(LOW(a) == 0)));
}

INLINE uint4 _kex_differ(ulong4 a, ulong4 b) { return MASK((LOW(a) != LOW(b)) | (HIGH(a) != HIGH(b))); }
INLINE uint4 _kex_nonzero(ulong4 a) { return MASK((LOW(a) | HIGH(a)) != 0); }

//@table signs  L      WORD
//@             long   int4
//@             ulong  uint4
//@end
//@for signs
INLINE uint4 _kex_less_$L(ulong4 a, ulong4 b) {
    return MASK((as_$WORD(HIGH(a)) < as_$WORD(HIGH(b))) | ((HIGH(a) == HIGH(b)) & (LOW(a) < LOW(b))));
}
INLINE ulong4 _kex_min_$L(ulong4 a, ulong4 b) { return _kex_choose(_kex_less_$L(a, b), a, b); }
INLINE ulong4 _kex_max_$L(ulong4 a, ulong4 b) { return _kex_choose(_kex_less_$L(a, b), b, a); }
//@end

// The limit on the side that the mask of a sign says.
INLINE ulong4 _kex_limit(uint4 sign) { return JOIN(~sign, sign ^ INT_MAX); }

ulong4 _kex_AddSat_ulong(ulong4 a, ulong4 b) {
    const ulong4 sum = kex_Add64(a, b);
    const uint4 carries = _kex_less_ulong(sum, a);
    return JOIN(LOW(sum) | carries, HIGH(sum) | carries);
}
ulong4 _kex_SubSat_ulong(ulong4 a, ulong4 b) { return _kex_Sub64(_kex_max_ulong(a, b), b); }
ulong4 _kex_AddSat_long(ulong4 a, ulong4 b) {
    const ulong4 sum = kex_Add64(a, b);
    return _kex_choose((SIGN(a) ^ SIGN(sum)) & (SIGN(b) ^ SIGN(sum)), _kex_limit(SIGN(a)), sum);
}
ulong4 _kex_SubSat_long(ulong4 a, ulong4 b) {
    const ulong4 rest = _kex_Sub64(a, b);
    return _kex_choose((SIGN(a) ^ SIGN(b)) & (SIGN(a) ^ SIGN(rest)), _kex_limit(SIGN(a)), rest);
}

// ---- bits. OpenCL C takes the count of a shift modulo 32.

INLINE ulong4 _kex_LeftShift64(ulong4 a, uint4 count) {
    const uint4 low = LOW(a) << count, high = HIGH(a) << count | LOW(a) >> 1 >> ~count;
    const uint4 isFar = MASK((count & 32) != 0);
    return JOIN(low & ~isFar, bitselect(high, low, isFar));
}
INLINE ulong4 _kex_RightShift_ulong(ulong4 a, uint4 count) {
    const uint4 high = HIGH(a) >> count, low = LOW(a) >> count | HIGH(a) << 1 << ~count;
    const uint4 isFar = MASK((count & 32) != 0);
    return JOIN(bitselect(low, high, isFar), high & ~isFar);
}
INLINE ulong4 _kex_RightShift_long(ulong4 a, uint4 count) {
    return _kex_invert_if(SIGN(a), _kex_RightShift_ulong(_kex_invert_if(SIGN(a), a), count));
}
ulong4 kex_Rotate64(ulong4 a, uint4 count) {
    const ulong4 left = _kex_LeftShift64(a, count), right = _kex_RightShift_ulong(a, -count);
    return JOIN(LOW(left) | LOW(right), HIGH(left) | HIGH(right));
}

INLINE uint4 _kex_clz64(ulong4 a) { return clz(HIGH(a)) + (clz(LOW(a)) & MASK(HIGH(a) == 0)); }
uint4 kex_Popcount(ulong4 a) { return popcount(LOW(a)) + popcount(HIGH(a)); }

// ---- products

INLINE ulong4 kex_Mul_ulong(ulong4 a, ulong4 b) {
    return JOIN(LOW(a) * LOW(b), mul_hi(LOW(a), LOW(b)) + LOW(a) * HIGH(b) + HIGH(a) * LOW(b));
}
// The low half is the same with a sign.
INLINE ulong4 kex_Mul_long(ulong4 a, ulong4 b) { return kex_Mul_ulong(a, b); }
INLINE ulong4 kex_Mul64ThenNeg(ulong4 a, ulong4 b) { return _kex_negate_if(~0u, kex_Mul_ulong(a, b)); }

// The product has 96 bits; these are the upper 64.
INLINE ulong4 kex_Mul64_32RShift(ulong4 a, uint4 b) {
    return kex_Add64(JOIN(HIGH(a) * b, mul_hi(HIGH(a), b)), WIDENED(mul_hi(LOW(a), b)));
}
// (a * high + (a * low >> 32)) >> 32
INLINE ulong4 kex_Mul64HiLo_32RShift(ulong4 a, uint4 high, uint4 low) {
    const ulong4 lower = kex_Mul64_32RShift(a, low);
    const uint4 carries = MASK(LOW(lower) + LOW(a) * high < LOW(lower));
    return kex_Add64(kex_Add64(kex_Mul64_32RShift(a, high), WIDENED(HIGH(lower))),
                     WIDENED(carries & 1));
}
ulong4 kex_MulHi_ulong(ulong4 a, ulong4 b) { return kex_Mul64HiLo_32RShift(a, HIGH(b), LOW(b)); }
// Without its sign, a negative factor is too large by 2^64.
ulong4 kex_MulHi_long(ulong4 a, ulong4 b) {
    const ulong4 excess = kex_Add64(JOIN(LOW(a) & SIGN(b), HIGH(a) & SIGN(b)),
                                    JOIN(LOW(b) & SIGN(a), HIGH(b) & SIGN(a)));
    return _kex_Sub64(kex_MulHi_ulong(a, b), excess);
}

ulong4 kex_MadSat_ulong(ulong4 a, ulong4 b, ulong4 c) {
    const uint4 overflows = _kex_nonzero(kex_MulHi_ulong(a, b));
    const ulong4 sum = _kex_AddSat_ulong(kex_Mul_ulong(a, b), c);
    return JOIN(LOW(sum) | overflows, HIGH(sum) | overflows);
}
ulong4 kex_MadSat_long(ulong4 a, ulong4 b, ulong4 c) {
    const ulong4 low = kex_Add64(kex_Mul_long(a, b), c);
    const uint4 step = SIGN(c) - _kex_less_ulong(low, c);
    const ulong4 high = kex_Add64(kex_MulHi_long(a, b), JOIN(step, MASK(as_int4(step) < 0)));
    return _kex_choose(_kex_differ(high, JOIN(SIGN(low), SIGN(low))), _kex_limit(SIGN(high)), low);
}

// ---- floats

#define TO_NEAREST 0
#define TO_ZERO 1
#define UP 2
#define DOWN 3

// The first bit of the mantissa adds one to the exponent, and so does its overflow.
float4 _kex_to_float(ulong4 magnitude, uint4 sign, uint rounding) {
    const uint4 zeros = _kex_clz64(magnitude);
    const ulong4 normal = _kex_LeftShift64(magnitude, zeros);
    const uint4 mantissa = HIGH(normal) >> 8;
    const uint4 rest = (HIGH(normal) & 0xff) | min(LOW(normal), 1u);
    uint4 grows = 0;
    if (rounding == TO_NEAREST) grows = MASK(rest + (mantissa & 1) > 0x80);
    if (rounding >= UP) grows = MASK(rest != 0) & (rounding == UP ? ~sign : sign);
    const uint4 bits = ((127 + 62 - zeros) << 23) + mantissa - grows;
    return as_float4((bits & MASK(mantissa != 0)) | sign << 31);
}
float4 kex_I2F_ulong(ulong4 a, uint rounding) { return _kex_to_float(a, 0, rounding); }
float4 kex_I2F_long(ulong4 a, uint rounding) {
    return _kex_to_float(_kex_negate_if(SIGN(a), a), SIGN(a), rounding);
}

// Both words are exact: a float has fewer bits than either.
ulong4 kex_F2I_ulong_sat(float4 x) {
    const uint4 counts = MASK((as_int4(x) > 0) & ~isnan(x)), isBeyond = MASK(x >= 0x1p64f);
    const float4 high = floor(x * 0x1p-32f);
    return JOIN((convert_uint4(x - high * 0x1p32f) | isBeyond) & counts,
                (convert_uint4(high) | isBeyond) & counts);
}
ulong4 kex_F2I_long_sat(float4 x) {
    const uint4 sign = as_uint4(as_int4(x) >> 31);
    const ulong4 magnitude = kex_F2I_ulong_sat(as_float4(as_int4(x) & INT_MAX));
    return _kex_choose(SIGN(magnitude), _kex_limit(sign), _kex_negate_if(sign, magnitude));
}

float4 _kex_rint4(float4 x) {
    return select(x, convert_float4(convert_int4_rte(x)), fabs(x) < 0x1p23f);
}

// What does not fit is not defined without _sat, and may as well be the limit.
//@table roundings  MODE  WHOLE
//@                 _rte  _kex_rint4
//@                 _rtp  ceil
//@                 _rtn  floor
//@end
//@for signs
ulong4 kex_F2I_$L(float4 x) { return kex_F2I_$L_sat(x); }
//@for roundings
ulong4 kex_F2I_$L_sat$MODE(float4 x) { return kex_F2I_$L_sat($WHOLE(x)); }
ulong4 kex_F2I_$L$MODE(float4 x) { return kex_F2I_$L($WHOLE(x)); }
//@end
//@end

// ---- quotients

// The first guess at 2^64 / b is too small by up to 2^-18 of it. Two of Newton's steps bring it
// from below to within a little more than 1, and so the quotient to within 2.
ulong4 kex_Div_ulong(ulong4 a, ulong4 b) {
    const float4 divisor = convert_float4(HIGH(b)) * 0x1p32f + convert_float4(LOW(b));
    ulong4 inverse = kex_F2I_ulong_sat(native_recip(divisor) * 0x1.ffffcp63f);
    for (int step = 0; step < 2; ++step)
        inverse = kex_Add64(inverse, kex_MulHi_ulong(inverse, kex_Mul64ThenNeg(inverse, b)));
    ulong4 quotient = kex_MulHi_ulong(a, inverse);
    for (int step = 0; step < 2; ++step) {
        const uint4 isRight = _kex_less_ulong(kex_Add64(a, kex_Mul64ThenNeg(quotient, b)), b);
        quotient = kex_Add64(quotient, WIDENED(isRight + 1));
    }
    return quotient;
}
ulong4 kex_Div_long(ulong4 a, ulong4 b) {
    const ulong4 quotient = kex_Div_ulong(_kex_negate_if(SIGN(a), a), _kex_negate_if(SIGN(b), b));
    return _kex_negate_if(SIGN(a) ^ SIGN(b), quotient);
}
//@for signs
ulong4 kex_Mod_$L(ulong4 a, ulong4 b) { return kex_Add64(a, kex_Mul64ThenNeg(kex_Div_$L(a, b), b)); }
//@end

// ---- what stands for an instruction. The count of channels is not needed.

// MADSAT has no third source in ztSL, and adds nothing.
//@table binary  NAME              RESULT
//@              Add               kex_Add64(a,b)
//@              AddLo             kex_Add64(a,b)
//@              Sub               _kex_Sub64(a,b)
//@              Mul               OWN(kex_Mul)(a,b)
//@              MulLo             OWN(kex_Mul)(a,b)
//@              MulHi             OWN(kex_MulHi)(a,b)
//@              Div               OWN(kex_Div)(a,b)
//@              Mod               OWN(kex_Mod)(a,b)
//@              min               OWN(_kex_min)(a,b)
//@              max               OWN(_kex_max)(a,b)
//@              AddSat            OWN(_kex_AddSat)(a,b)
//@              SubSat            OWN(_kex_SubSat)(a,b)
//@              MulSat            OWN(kex_MadSat)(a,b,0)
//@              MadSat            OWN(kex_MadSat)(a,b,0)
//@              LeftShift         _kex_LeftShift64(a,LOW(b))
//@              LeftShift_scalar  _kex_LeftShift64(a,LOW(b))
//@              RightShift        OWN(_kex_RightShift)(a,LOW(b))
//@              Rotate            kex_Rotate64(a,LOW(b))
//@end
// A jump is taken when all four compare so, but when any differs.
//@table conditions  NAME          HOLDS                  WHEN
//@                  notEqual      _kex_differ(a,b)       any
//@                  equal         ~_kex_differ(a,b)      all
//@                  less          OWN(_kex_less)(a,b)    all
//@                  greater       OWN(_kex_less)(b,a)    all
//@                  lessEqual     ~OWN(_kex_less)(b,a)   all
//@                  greaterEqual  ~OWN(_kex_less)(a,b)   all
//@end
//@table narrow  T       LEAST      MOST
//@              char    CHAR_MIN   CHAR_MAX
//@              uchar   0          UCHAR_MAX
//@              short   SHRT_MIN   SHRT_MAX
//@              ushort  0          USHRT_MAX
//@              int     INT_MIN    INT_MAX
//@              uint    0          UINT_MAX
//@end

//@for signs
#define OWN(function) function##_$L

//@for binary
ulong4 $L_$NAME(uint count, ulong4 a, ulong4 b) { return $RESULT; }
//@end
ulong4 $L_clz(uint count, ulong4 a) { return WIDENED(_kex_clz64(a)); }
ulong4 $L_Popcount(uint count, ulong4 a) { return WIDENED(kex_Popcount(a)); }

//@for conditions
ulong4 $L_cmp_$NAME(uint count, ulong4 a, ulong4 b) {
    const uint4 holds = $HOLDS;
    return JOIN(holds, holds);
}
int $L_jmp_$NAME(ulong4 a, ulong4 b) { return $WHEN(as_int4($HOLDS)); }
//@end
ulong4 $L_cmp_nz(uint count, ulong4 a) {
    const uint4 holds = _kex_nonzero(a);
    return JOIN(holds, holds);
}
ulong4 $L_cmp_z(uint count, ulong4 a) { return _kex_invert_if(~0u, $L_cmp_nz(count, a)); }
int $L_jmp(ulong4 a) { return any(as_int4(_kex_nonzero(a))); }

float4 $L_I2F(uint count, ulong4 a) { return kex_I2F_$L(a, TO_NEAREST); }
float4 $L_I2F_rtz(uint count, ulong4 a) { return kex_I2F_$L(a, TO_ZERO); }
float4 $L_I2F_rtp(uint count, ulong4 a) { return kex_I2F_$L(a, UP); }
float4 $L_I2F_rtn(uint count, ulong4 a) { return kex_I2F_$L(a, DOWN); }
ulong4 $L_F2I(uint count, float4 x) { return kex_F2I_$L(x); }
//@for HOW in _rte _rtp _rtn _sat _sat_rte _sat_rtp _sat_rtn
ulong4 $L_F2I$HOW(uint count, float4 x) { return kex_F2I_$L$HOW(x); }
//@end

//@for narrow
$T4 $L_2${T}Convert_sat(uint count, ulong4 a) {
    //@if $L == long
    a = _kex_max_long(a, NUMBER($LEAST, $LEAST < 0 ? ~0u : 0));
    //@end
    return convert_$T4(LOW(_kex_min_$L(a, NUMBER($MOST, 0))));
}
//@end
ulong4 $L_2${L}Convert_sat(uint count, ulong4 a) { return a; }

#undef OWN
//@end

ulong4 long_abs(uint count, ulong4 a) { return _kex_negate_if(SIGN(a), a); }
ulong4 ulong_abs(uint count, ulong4 a) { return a; }
ulong4 long_2ulongConvert_sat(uint count, ulong4 a) { return _kex_max_long(a, 0); }
ulong4 ulong_2longConvert_sat(uint count, ulong4 a) { return _kex_min_ulong(a, _kex_limit(0)); }
