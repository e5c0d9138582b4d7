// Code with calls that the converters and the links both have to get right. It reads `color` and
// leaves its result in t1.
#pragma once

// A global that one function alone names keeps its value from call to call.
inline constexpr char kKeptGlobal[] = R"(
    variable float4 kept = t9
    MOV t2.x, 1.0
    CALL remember
    MOV t2.x, 0.0
    CALL remember
    MOV t1, t3
    function remember(in t2, out t3) {
        JMP.EQ recall, t2.x, 0.0
        MOV t9, color
      recall:
        MOV t3, t9
        RET
    })";

// One function fetches from an element of `several`, chosen by `numbers`, and from `plain`.
inline constexpr char kSamplerArgument[] = R"(
    AND_BITWISE i2.x, numbers.x, 1
    GET_SAMPLER_IDX i3.x, several[i2.x]
    CALL fetch
    MOV t5, t4
    GET_SAMPLER_IDX i3.x, plain
    CALL fetch
    ADD t1, t4, t5
    function fetch(in t3, out t4) {
        TEXLD t4, sampler(0+i3.x), color.xy
        RET
    })";
