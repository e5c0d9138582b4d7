// The constants of the series for angles and their inverses, by their bits. Chips that have sine
// and cosine count the angle in half turns, or, older ones, in quarter turns: hence inHalfTurns and
// inQuarterTurns.
//
// The others sum up a series from its end, as in
//
//     sin(a) = a * (C4 - b * (C3 - b * (C2 - b * (C1 - b * C0)))), where b = a * a
//
// The first step takes C0 in slot 1 and C1 in slot 2 (sinC1C0), and each later one a coefficient in
// slot 2. The signs stand in rows/functions.inc.
#pragma once

#include "legacy/codegen/patterns/fixups/fields.h"

namespace tzc::cg {

inline constexpr uint32_t kHalf = bitsOf(0.5f), kHalfPi = 0x3FC90FDB, kPi = 0x40490FDB,
                          kTwoPi = 0x40C90FDB;

// clang-format off
inline constexpr Fixup
    inHalfTurns    = constant<1, 0x3EA2F983>,            // 1 / pi
    inQuarterTurns = constant<1, 0x3F22F983>,            // 2 / pi
    inTurns        = constants<0x3E22F983, kHalf>,       // 1 / (2 pi), and half a turn more
    turnsToAngle   = constants<kTwoPi, kPi>,             // and half a turn less

    sinC1C0 = constants<0x3610242F, 0x394A0219>,  // 2.1478734e-6, 0.00019265003
    sinC2   = constant<2, 0x3C082269>,            // 0.008308985
    sinC3   = constant<2, 0x3E2A9F95>,            // 0.16662438
    sinC4   = constant<2, 0x3F7FFEA6>,            // 0.9999794

    cosC1C0 = constants<0x379ECB97, 0x3AAFEFF1>,  // 1.8929872e-5, 0.0013422949
    cosC2   = constant<2, 0x3D2A0ED1>,            // 0.041518036
    cosC3   = constant<2, 0x3EFFEC8C>,            // 0.49985158

    tanC1C0         = constants<0x3CB327A4, 0x3D5D0DD1>,  // 62 / 2835, 17 / 315
    tanC2           = constant<2, 0x3E088889>,            // 2 / 15
    tanC3           = constant<2, 0x3EAAAAAB>,            // 1 / 3
    tanInPeriods    = constants<0x3EA2F983, kHalf>,       // 1 / pi
    tanQuarterAngle = constants<0x3F490FDB, 0x3EC90FDB>,  // pi / 4, pi / 8
    tanDivisorC1C0  = constants<bitsOf(0.25f), bitsOf(1.5f)>,
    tanDivisorC2    = constant<2, bitsOf(0.25f)>,

    asinC1C0      = constants<0x3CF8E38E, 0x3D36DB6E>,  // 35 / 1152, 5 / 112
    asinC2        = constant<2, 0x3D99999A>,            // 3 / 40
    asinC3        = constant<2, 0x3E2AAAAB>,            // 1 / 6
    isAboveHalf   = all<condition<MC_COND_GT>, absolute<0>, constant<1, kHalf>>,  // |a| > 1/2
    asinHalfRest  = all<absolute<0>, constant<1, kHalf>, constant<2, kHalf>>,     // 1/2 - |a|/2
    asinTwoHalfPi = constants<bitsOf(2), kHalfPi>,

    atanC1C0      = constants<0x3CBCE8EA, 0x3DB93E2A>,  // 0.02306028, 0.0904506
    atanC2        = constant<2, 0x3E3CEB34>,            // 0.18449098
    atanC3        = constant<2, 0x3EA9D2A7>,            // 0.33168527
    isAboveOne    = all<condition<MC_COND_GT>, absolute<0>, constant<1, kOne>>,   // |a| > 1
    atanRest      = all<constant<0, kHalfPi>, absolute<2>, negated<2>>;           // pi/2 - |a|
// clang-format on

}  // namespace tzc::cg
