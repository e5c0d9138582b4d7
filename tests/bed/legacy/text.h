// Legacy shaders in text, built through the exported functions:
//
//     const LegacyShaderPtr shader = parseLegacy(R"(
//         fragment
//         attribute float4 color
//         uniform float4 table[4]
//         uniform int which
//         output float4 gl_Color = t1
//
//         MOV i2.x, which.x
//         MOV t3, table[i2.x]
//         CALL square
//         JMP.L done, color.w, 0.5
//         MUL t1, t4, color
//       done:
//         function square(in t3, out t4) {
//             MUL t4, t3, t3
//             RET
//         })");
//
// The first line is the type: vertex, fragment, compute, kernels, library, tcs, tes or geometry. On
// it may follow client(n), language(GL), version(3, 1), flags(n), layout(four words), args(n) for
// the most arguments of a kernel, shared(n) for sharedTempCount, private(bytes), constants(words),
// and `unpacked`. Graphics shaders are ES 3.1 unless it says otherwise.
//
// Declarations; types have the names of the type table:
//
//     attribute float4 a[2] flat location(3)      also patch, pervertex, noperspective, flags(n)
//     output float4 o[2] = t5                     the same words
//     variable float4 a[4] = t7                   flags(n), offset(n)
//     variable struct s[2] { float4 a  int b } = t20
//     uniform float4 k = (1.0, 2.0)               flags(n), offset(n)
//     uniform struct s[2] { float4 a  float b[2] }
//     uniformblock Lights size(32) { float4 a offset(0)  int b offset(16) }
//     storageblock data size(64) { ... }          shared, unsized; the members may be left out
//     function f(in t1.xy, inout i2.x, out t3) { ... }       flags(n), kind(n) before the body
//     function g(in t4, out t5)                   without a body: extern, unless it has a kind
//     kernel k(global data = u8.x, float4 scale = t9) size(4, 1, 1) { ... }
//
// A declaration may begin its type with lowp, mediump or defaultp. The entry part of a kernel is
// made from its arguments, of which `global` and `local` ones are pointers; `entry { ... }` behind
// the body adds to it.
//
// Instructions are as the dump has them, one a line, and there are short forms:
//
//     temp.int(5+temp(2).x).mp.xy   i5[i2.x].mp.xy      t, i, u and b give the format; .hp is
//     understood uniform(0+2).hp.neg.abs.xz    -|table[2].xz|      a name has the format of its
//     type temp.short(3)                 t3.short 1.5  7  7u  true  long(-3) a bare integer has the
//     format of its instruction
//
// "s[1].a" in quotes names a member. Jumps go to labels or to indices. A texture modifier gets the
// target of its load.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "tzc/legacy/shader.h"

struct LegacyShaderDeleter {
    void operator()(ztSHADER* shader) const { (void)ztSHADER_Destroy(shader); }
};
using LegacyShaderPtr = std::unique_ptr<ztSHADER, LegacyShaderDeleter>;

// Throws std::runtime_error with the line of what is wrong, or of what the library refuses.
LegacyShaderPtr parseLegacy(std::string_view text);

// As the library prints it, without title and banners; and the instructions alone, with single
// blanks.
std::string dumpShader(const ztSHADER* shader);
std::string dumpCode(const ztSHADER* shader);
