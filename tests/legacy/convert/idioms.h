// Small shaders with what random ones seldom or never have, for both converters.
#pragma once

#include <string>

#include "legacy/call_texts.h"

// Tables of short shader texts in the legacy language, each paired with what its converted form is
// expected to have. A text is only a body: this head declares the names that the fragment tables
// use, and kComputeHead does the same for the memory tables. Some bodies begin with variables,
// uniforms or outputs of their own, so a head has to come directly before its body and stay open
// for more declarations. The output lies in t1, so whatever a fragment body computes has to end up
// in that register to count.
inline const std::string kHead = R"(fragment
    attribute float4 color
    uniform float4 table[7]
    uniform int4 numbers
    uniform struct s[2] { float4 a  float4 b }
    uniform sampler2D plain
    uniform sampler2D several[3]
    uniform sampler2DShadow shadow
    uniform samplerCubic cube
    output float4 result = t1
)";

// An aggregate whose members have defaults, so an entry gives only as many as it needs, in this
// order. A text alone means that no opcode is stated and that the shader compiles; to set the last
// member to false, an entry has to state an opcode too.
struct Idiom {
    // A plain pointer keeps the type usable in constexpr arrays. The text therefore needs static
    // storage, which string literals have and which kSamplerArgument and kKeptGlobal must have as
    // well.
    const char* code;
    // Zero states none. For instance, CMP.LZ and CMP.GEZ into the same register are two
    // instructions here, and the entry expects a single kind, NUR_OP_CSELECT, to show up for them.
    // Close neighbours can differ in this alone: JMP.NE on whole vectors states NUR_OP_JMP_ANY,
    // while JMP_ANY.NE on the same operands states nothing.
    uint32_t opcode = 0;  // that the converted shader has
    // False only for the entry with LONGHI in kOddIdioms.
    bool compiles = true;
};

// Indices from uniforms are masked first, so they stay inside their arrays whatever the uniforms
// hold. Registers count by member: each v with a, b and c takes three, so v[1] starts at t13 and
// the masked index 0 or 1 is multiplied by 3, which makes t12[3] the register t15. COPY counts
// bytes, 16 to a float4: 112u fills t10 to t16, and 48u stops at t12 and leaves the color in t13.
// FRAC brings the operands of ACOS and ASIN into the range from 0 to 1, where both are defined.
inline constexpr Idiom kIdioms[] = {
    // offsets and indices
    {"ADD t1, table[1], table[6]"},
    {"MOV i2.x, 2\n MOV t1, \"s[0].b\"[i2.x]"},
    {"MOV t1, \"s[0].b\"[2]"},
    {"MOV t1, \"s[0].a\"[1]"},
    {R"(variable float4 a[2] = t4
        MOV t4, color
        MOV t4[1], table[2]
        AND_BITWISE i2.x, numbers.x, 1
        MOV t1, t4[i2.x])"},
    {R"(variable struct v[2] { float4 a  struct inner { int b  float2 c } } = t10
        MOV t10, color
        MOV i11.x, 1
        MOV t12.xy, table[0]
        MOV t13, table[1]
        MOV i14.x, 2
        MOV t15.xy, table[2]
        AND_BITWISE i2.x, numbers.x, 1
        MUL i3.x, i2.x, 3
        MOV t12[i3.x].x, color.w
        ADD t1, t10[i3.x], t12[i3.x].xyxy)"},
    {R"(variable struct v { float a  float4 b[2] } = t10
        MOV t10.x, color.y
        MOV t11, table[0]
        MOV t12, table[1]
        AND_BITWISE i2.x, numbers.x, 1
        MUL t1, t11[i2.x], t10.x)"},
    {R"(variable matrix2x4 m = t10
        MOV t10, table[0]
        MOV t11, color
        CALL column
        MOV t2, t12
        MOV t10, table[3]
        MOV t11, table[4]
        CALL column
        ADD t1, t2, t12
        function column(in t10, in t11, out t12) {
            AND_BITWISE i3.x, numbers.x, 1
            MOV t12, t10[i3.x]
            RET
        })"},
    // selects
    {"CMP.LZ t1, color, table[0]\n CMP.GEZ t1, color, table[1]", NUR_OP_CSELECT},
    {"CMP.SELMSB t1, numbers, table[0]\n CMP.SELMSB t1, numbers.uint, table[1]", NUR_OP_CSELECT},
    {"MOV t1, color\n AND_BITWISE i2, numbers, 1\n SET.Z t1.yw, i2, table[0]\n SET.NZ t1.yw, i2, "
     "2.0",
     NUR_OP_CSELECT},
    {"SET.L t2, color, table[0]\n CMP.Z t3, t2, table[1]\n CMP.NZ t3, t2, table[0]\n ADD t1, t2, "
     "t3",
     NUR_OP_SELECT},
    {R"(SET.GE t2, color, table[0]
        MOV t4, table[2]
        CMP.Z t3, t2, t4
        CMP.NZ t3, t2, table[0]
        ADD t1, t4, t3)",
     NUR_OP_SELECT},
    {R"(MOV t2, table[0]
        SET.L t2, color, t2
        CMP.Z t1, t2, table[1]
        CMP.NZ t1, t2, t2)"},
    {R"(CMP.L i2, color, table[0]
        RSHIFT i3, i2, 31
        SET.Z t1, i3, table[1]
        SET.NZ t1, i3, table[0])",
     NUR_OP_SELECT},
    {R"(CMP.EQ i2, color, table[0]
        RSHIFT i3, i2, 31
        SET.Z t4, i3, table[0]
        SET.NZ t4, i3, color
        CMP.G i5, color, t4
        RSHIFT i6, i5, 31
        SET.Z t1, i6, t4
        SET.NZ t1, i6, color)",
     NUR_OP_SELECT},
    {"CMP.L i2, color, table[0]\n SET.GE i3, numbers, 0\n ADD i4, i2, i3\n I2F t1, i4"},
    // The choice is wider than the comparison.
    {"MOV t2, 0.0\n SET.L t2.xy, color, table[0]\n CMP.Z t1, t2, table[1]\n CMP.NZ t1, t2, "
     "table[0]"},
    // copies
    {R"(variable float4 a[7] = t10
        COPY t10, table[0], 112u
        ADD t2, t12, t14
        ADD t1, t2, t16)"},
    {R"(variable float4 a[4] = t10
        MOV t13, color
        AND_BITWISE i3.x, numbers.x, 3
        COPY t10, table[i3.x], 48u
        ADD t1, t12, t13)"},
    // arcs
    {"MOV t1, color\n FRAC t2, table[0]\n ACOS t1.y, t2.wzyx", NUR_OP_ARCTRIG},
    {"FRAC t1, color\n MUL t2, t1, -0.9\n ACOS t1.xzw, t2.wzyx", NUR_OP_ARCTRIG},
    {"FRAC t1, color\n ACOS t1, t1.yzwx\n FRAC t2, t1\n ACOS t1.zw, t2", NUR_OP_ARCTRIG},
    {"FRAC t1, color\n ASIN t1.z, -t1.x\n FRAC t2, t1\n ASIN t1.yw, t2.wzyx", NUR_OP_ARCTRIG},
    {"FRAC t2, color\n ASIN t1, t2.yzwx\n ASIN t1.xyw, -t2", NUR_OP_ARCTRIG},
    // other groups
    {"FMA_MUL t2, color, table[0]\n FMA_ADD t3, t2, table[1]\n ADD t1, t2, t3"},
    {"MOV t2, color\n FMA_MUL t2, t2, table[0]\n FMA_ADD t1, t2, table[1]"},
    {R"(AND_BITWISE i2, numbers, 7
        BITRANGE i3, i2, i2.wzyx
        BITINSERT i3, i2.yyxx, numbers
        I2F t1, i3)",
     NUR_OP_BITINSERT},
    {"BITRANGE1 i3, 1028\n BITINSERT i3, 1, numbers\n I2F t1, i3", NUR_OP_BITINSERT1},
    {"AND_BITWISE i2, numbers, 7\n BITRANGE1 i3, i2.zwww\n BITINSERT i3, 1, numbers\n I2F t1, i3",
     NUR_OP_BITINSERT2},
    {"MOV i2, 4\n BITRANGE1 i3, i2.zwww\n BITINSERT i3, 1, numbers\n I2F t1, i3"},
    {R"(AND_BITWISE i2, numbers, 7
        AND_BITWISE i3.x, numbers.z, 7
        BITRANGE i3.x, i2.x, i3.x
        BITEXTRACT i3.x, numbers.y
        I2F t1, i3.x)"},
    // constants with modifiers
    {"MUL t2, color, -|2.5|\n ADD t1, t2, |-1.5|"},
    {"MUL i2, numbers, -|-3|\n ADD i3, i2, |-5|\n SUB i4, i3, -7\n I2F t1, i4"},
    // conversions
    {"CONV.RTNE i2, color, float\n CONV t1, i2, int", NUR_OP_CONVERT},
    {"OR_BITWISE u2, numbers, 2147483648u\n I2F t1, u2"},
    // textures
    {"TEXLD t1, several[2], color.xy"},
    {"AND_BITWISE i2.x, numbers.x, 1\n TEXLD t1, several[i2.x], color.xy"},
    {"TEXBIAS plain, color.z\n TEXLD t1, plain, color.xy"},
    {"TEXLOD cube, 1.0\n TEXLD t1, cube, color.xyz"},
    {"TEXGRAD table[0].xy, table[1].xy\n TEXLD t1, plain, color.xy"},
    {"TEXLOD plain, color.x\n TEXLDP t1, plain, table[0].xyw"},
    {"TEXLD t1, shadow, color.xyz", NUR_OP_TEXLDPCF},
    {kSamplerArgument},
    // jumps
    {"MOV t1, color\n JMP.NE end, color, color.xyzx\n MOV t1, table[0]\n end:", NUR_OP_JMP_ANY},
    {"MOV t1, color\n JMP_ANY.L end, color, table[0]\n MOV t1, table[1]\n end:", NUR_OP_JMP_ANY},
    {"MOV t1, color\n JMP_ANY.NE end, color, color.xyzx\n MOV t1, table[1]\n end:"},
    {"MOV t1, color\n JMP_ANY.NZ end, numbers\n MOV t1, table[1]\n end:"},
    {"MOV t1, color\n JMP over\n over:\n function f() {\n RET\n }\n MOV t1.x, table[0].y"},
    {R"(MOV t2, color
        CALL f
        MOV t1, t3
        function f(in t2, out t3) {
            MOV t4, t2
            CALL g
            MOV t3, t5
            JMP.L leave, t3.x, 0.0
            MUL t3, t5, 2.0
          leave:
        }
        function g(in t4, out t5) {
            MOV t6, t4
            CALL h
            ADD t5, t7, 1.0
            RET
        }
        function h(in t6, out t7) {
            MUL t7, t6, table[1]
            RET
        })"},
    {kKeptGlobal},
    // two functions of one name
    {R"(MOV t2, color
        CALL f
        MOV t2, t3
        CALL 7
        MOV t1, t3
        function f(in t2, out t3) {
            MUL t3, t2, table[0]
            RET
        }
        function f(in t2, out t3) {
            ADD t3, t2, table[1]
            RET
        })"},
    // two outputs on one temp
    {"output float4 again = t1\n MUL t1, color, table[0]"},
};

// The counterpart of kHead for kMemoryIdioms and kOddMemoryIdioms. The texts use data.x as the
// address of the block and add byte offsets to it; the largest constant offset among them is 32,
// below the declared size of 64. Images are not declared here, so a text that needs one brings its
// own picture.
inline const std::string kComputeHead = R"(compute layout(1, 1, 1, 1)
    uniform int4 numbers
    uniform float4 values
    storageblock data size(64)
)";

// The same address is reached in different ways, because a converter has to follow how it came
// about. One store gets data.x plus 16 from a single ADD, another from a MOV and an ADD that
// overwrites its own operand. The atomic operations take their address either from a LOAD at
// offset 4 or from an ADD of 4, and ATOMCMPXCHG from a LOAD whose base was itself moved to another
// register first.
inline constexpr Idiom kMemoryIdioms[] = {
    {"ADD u2.y, data.x, 16u\n STORE1 t0.xy, u2.y, values.zw", NUR_OP_STORE},
    {"MOV u2.x, data.x\n ADD u2.x, u2.x, 16u\n STORE1 t0.x, u2.x, 2.0"},
    {"MOV t2, values\n STORE t2.yz, data.x, 8u\n STORE t2.x, data.x, 32u"},
    {"LOAD u2.x, data.x, 4u\n ATOMADD i3.x, u2.x, numbers.y\n STORE i3.x, data.x, 8u"},
    {"ADD u2.x, data.x, 4u\n ATOMMAX i3.x, u2.x, numbers.y\n STORE i3.x, data.x, 8u"},
    {R"(LOAD i4.xy, data.x, 4u
        MOV u2.x, data.x
        LOAD u5.x, u2.x, 4u
        ATOMCMPXCHG i3.x, u5.x, i4.xy
        STORE i3.x, data.x, 16u)"},
    {R"(BITRANGE i3.x, 4, 8
        LOAD i2.x, data.x, 4u
        BITEXTRACT i3.x, i2.x
        STORE i3.x, data.x, 16u)",
     NUR_OP_BITEXTRACT},
    {R"(uniform image2D picture
        AND_BITWISE i2.xy, numbers, 1
        MOV t5, values
        IMAGE_WR t5, picture, i2.yx)"},
};

// What no front end here writes.
inline constexpr Idiom kOddIdioms[] = {
    {"COPY t1, table[1], 12u"},
    {R"(variable float4 a[4] = t10
            variable float4 b[4] = t20
            COPY t10, table[1], 64u
            COPY t20, table[5], 32u
            COPY t22, table[0], 32u
            AND_BITWISE i3.x, numbers.x, 1
            COPY t21[i3.x], t11[i3.x], 32u
            ADD t2, t21, t22
            ADD t1, t2, t23)"},
    {"CONV t4.long, numbers, int\n COPY t6.long, t4.long, 32u\n LONGHI i2, t6.long\n I2F t1, "
     "i2",
     NUR_OP_LONGHI, false},
    {R"(SET.L t2, color, table[0]
            CMP.Z t3, t2, table[1]
            MOV t4, t3
            CMP.NZ t3, t2, t4
            ADD t1, t3, t4)"},
    // Comparisons that a move parts are no select.
    {R"(MOV t3, table[2]
            SET.L t2, color, t3
            CMP.Z t3, t2, table[1]
            MOV t4, t3
            CMP.NZ t3, t2, t4
            ADD t1, t3, t4)"},
    {"variable float4 a[2] = t10\n COPY t10, 1.5, 32u\n ADD t1, t10, t11"},
    {R"(variable float4 ""[2] = t10
            MOV t10, color
            MOV t11, table[0]
            AND_BITWISE i3.x, numbers.x, 1
            MOV t1, t10[i3.x])"},
    {"TEXLD t1, sampler(0+1), color.xy"},
    {"TEXLD t1, sampler(0+4), color", NUR_OP_TEXLDPCF},
    {R"(MOV t2.x, 1.0
            GET_SAMPLER_IDX i3.x, several[1+t2.x]
            TEXLD t1, sampler(0+i3.x), color.xy)"},
    {"TEXLOD plain, 1\n TEXLD_U t1, plain, numbers.xy", NUR_OP_TEXLD_U},
    {R"(output float4 again = t1
            MOV t1, color
            JMP.L on, color.x, 0.0
            RET
          on:
            MOV t1, table[0])"},
    {R"(MOV t1, color
            function idle() flags(0x80000) {
                MOV t1, table[0]
                RET
            })"},
};

// Here a wrong guess about the address would still give a plausible store. In the second text
// u2.xy holds data.x + 16 and data.x + 32, and the store uses u2.y, so taking the first sum would
// write 16 bytes too low. In the third, i5.x is -data.x and i2.x is -data.x - 16, so the negated
// operand comes to data.x + 16. The image coordinates are 1 or 2 in the first image text; in the
// last they are 1 - 1 = 0 for both components.
inline constexpr Idiom kOddMemoryIdioms[] = {
    {"MOV t2, values\n STORE t2.xy, data.x"},
    // The address is one of several sums, or less than one.
    {R"(MOV u4.x, 16u
            MOV u4.y, 32u
            ADD u2.xy, data.x, u4.xy
            STORE1 t0.xy, u2.y, values.zw)"},
    {R"(SUB i5.x, 0, data.x
            ADD i2.x, i5.x, -16
            STORE1 t0.x, -i2.x, 2.0)"},
    {R"(BITRANGE1 i3.x, 1028
            LOAD i2.x, data.x, 4u
            BITINSERT i3.x, i2.x, numbers.y
            STORE i3.x, data.x, 16u)",
     NUR_OP_BITINSERT1},
    {R"(uniform image2D picture
            AND_BITWISE i2.xy, numbers.xy, 1
            ADD i3.xy, i2.xy, 1
            IMAGE_RD t4, picture, i3.xy
            STORE t4, data.x, 0u)"},
    {R"(uniform image2D picture
            OR_BITWISE i2.xy, 1, 0
            ADD i3.xy, i2.xy, -1
            IMAGE_RD t4, picture, i3.yx
            STORE t4, data.x, 0u)"},
};
