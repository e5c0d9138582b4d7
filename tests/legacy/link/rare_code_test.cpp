// What random programs seldom or never have, down each road: to the legacy generator alone, behind
// the passes of NUR, with the registers that these have allocated, and through the new linker.
#include <gtest/gtest.h>

#include "legacy/call_texts.h"
#include "legacy/link/random_programs.h"
#include "legacy/shader/views.h"

namespace {

constexpr char kVertex[] = R"(vertex
    attribute float4 a
    output float4 gl_Position = t1
    output float4 color = t2
    MOV t1, a
    MOV t2, a.yzwx)";

constexpr char kHead[] = R"(fragment shared(10)
    attribute float4 color
    uniform float4 table[7]
    uniform int4 numbers = (5, -4, 1, -2)
    uniform sampler2D plain
    uniform sampler2D several[3]
    uniform sampler2DShadow shadow
    output float4 result location(0) = t1
)";

constexpr const char* kBodies[] = {
    // Samplers by their numbers.
    "TEXLD t2, sampler(2), color \n TEXLD t3, sampler(0), color.yx \n ADD t1, t2, t3",
    "MOV t1, color \n JMP.L on, color.x, 0.0 \n RET \n on: \n MUL t1, color, table[1]",
    // Whole words that saturate, which the small chip must emulate.
    R"(MUL i2, numbers, 400000000
       ADDSAT i3, i2, i2.xyxy
       SUBSAT i4, i2, i2.yxwz
       I2F t1.xy, i3
       I2F t1.zw, i4.xxxy)",
    R"(MUL u2, numbers.uint, 400000000u
       ADDSAT u3, u2, u2.yzwx
       SUBSAT u4, u2, u2.wzyx
       XOR_BITWISE u5, u3, u4
       I2F t1, u5)",
    "MUL i2, numbers, 20000 \n MULSAT i3, i2, i2.xxwz \n ADDSAT i4, i3, i2 \n I2F t1, i4",
    "MUL u2, numbers.uint, 4000u \n MULSAT u3, u2, u2.xzwx \n I2F t1, u3",
    // The product leaves the range, and the sum would bring it back.
    R"(MUL i2, numbers, 40
       CONV t3.short, i2, int
       MULSAT t4.short, t3.short, t3.short
       ADDSAT t5.short, t4.short, t3.short.yxwz
       CONV i6, t5.short, short
       I2F t1, i6)",
    R"(MUL i2, numbers, 25
       CONV t3.char, i2, int
       ADDSAT t4.char, t3.char, t3.char.xywz
       LSHIFT t5.char, t4.char, 1
       CONV i6, t5.char, char
       I2F t1, i6)",
    R"(MUL i2, numbers, 25
       CONV t3.char, i2, int
       LEADZERO t4.char, t3.char
       ROTATE t5.char, t3.char, t4.char.yxwz
       CONV i6, t5.char, char
       CONV i7, t4.char, char
       I2F t8, i6
       I2F t9, i7
       ADD t1, t8, t9.wzyx)",
    // The first source says how two are compared.
    "CMP.L i2, numbers.uint, numbers.yzwx \n I2F t1, i2",
    "MOV t1, color \n JMP.G end, numbers.uint.y, 3 \n MOV t1, table[0] \n end:",
    // A vector of constants, and indices with offsets that a record has no room for.
    R"(MOV t2.xz, 1.5
       MOV t2.y, 2.5
       MOV t2.w, -7.0
       MUL t3, color, t2
       ADD t1, t3, t2.wzyx)",
    "AND_BITWISE i2.x, numbers.x, 1 \n ADD i3.x, i2.x, 5 \n MOV t1, table[i3.x]",
    // An index shares its temp with numbers of the other kind: in another component, in the same
    // one
    // before, and as the constant 0.0 that a counter starts with.
    R"(MUL t2.y, color.x, 3.0
       AND_BITWISE i2.x, numbers.x, 3
       MUL t1, table[i2.x], t2.y)",
    R"(MUL t2.x, color.x, 3.0
       MUL t3, color, t2.x
       AND_BITWISE i2.x, numbers.x, 3
       MUL t1, table[i2.x], t3)",
    R"(AND_BITWISE i2.y, numbers.x, 3
       I2F t2.x, numbers.x
       I2F t3, i2.y
       MUL t1, table[t2.x], t3)",
    R"(MOV t1, 0.0
       MOV t2.x, 0.0
       again:
       ADD t1, t1.yzwx, table[i2.x]
       ADD i2.x, i2.x, 1
       JMP.L again, i2.x, 5)",
    R"(MOV t1, 0.0
       MOV t2.x, 0.0
       again:
       MOV i3.x, i2.x
       ADD t1, t1.yzwx, table[i3.x]
       ADD i2.x, i2.x, 1
       JMP.L again, i2.x, 5)",
    // An output is written and read back through indices.
    R"(output float4 rest[2] location(1) = t7
       MOV t7, color
       MOV t8, color.wzyx
       AND_BITWISE i2.xy, numbers.xy, 1
       MOV t7[i2.y].xz, table[1]
       CALL read
       MUL t1, t9, table[0]
       MOV t8, table[1]
       function read(out t9) {
           MUL t9, output(1+i2.x), 2.0
           RET
       })",
    // Texture loads.
    "MOV t2, table[0] \n MOV t2.w, 2.0 \n TEXLDPCFPROJ t1, shadow, t2",
    "MOV t2.x, table[0].x \n TEXBIAS plain, t2.x \n TEXLD t1, plain, color.xy",
    R"(AND_BITWISE i2.x, numbers.x, 1
       ADD i4.x, i2.x, 1
       GET_SAMPLER_IDX i3.x, several[i4.x]
       TEXLD t1, sampler(0+i3.x), color.xy)",
    R"(AND_BITWISE i2.x, numbers.x, 1
       GET_SAMPLER_IDX i3.x, several[i2.x]
       TEXLD t1, i3.x, color.xy)",
    "GET_SAMPLER_IDX i3.x, several[2] \n TEXLD t1, i3.x, color.xy",
    // The second jump goes when the first is turned round, and then asks for any channel.
    "MOV t1, color \n JMP.L then, numbers, numbers.yzwx \n JMP else \n then: \n SIN t1, color \n "
    "else:",
    "MOV t1, color \n JMP_ANY.G end, numbers, numbers.yzwx \n SIN t1, color \n end:",
    // A vector need not begin at x.
    "MOV t1, color \n NORM t1.zw, table[1]",
    "MOV t1, color \n NORM t1.yz, -table[1].wzyx \n NORM t1.xw, t1",
    "NORM t1.x, table[0] \n NORM t1.yzw, table[0].xxyz",
    kKeptGlobal,
};

constexpr const char* kTexturesByNumber[] = {
    R"(GET_SAMPLER_IDX i3.x, shadow
       CALL lit
       MUL t1, t4, color
       function lit(in i3.x, out t4) {
           TEXLD t4, sampler(0+i3.x), color.xyzz
           RET
       })",
    // The function has not said that it takes a texture.
    R"(GET_SAMPLER_IDX i3.x, shadow
       CALL lit
       MUL t1, t4, color
       function lit(out t4) {
           TEXLD t4, sampler(0+i3.x), color.xyzz
           RET
       })",
    R"(GET_SAMPLER_IDX i3.x, shadow
       MOV t5, color
       CALL outer
       MOV t1, t4
       function outer(in i3.x, in t5, out t4) {
           SAMPLER_ASSIGN i6.x, i3.x
           CALL inner
           MOV t4, t7
           RET
       }
       function inner(in i6.x, in t5, out t7) {
           TEXLDP t7, sampler(0+i6.x), t5
           RET
       })",
    R"(GET_SAMPLER_IDX i3.x, several[1]
       CALL tap
       MOV t5, t4
       GET_SAMPLER_IDX i3.x, plain
       CALL tap
       ADD t1, t4, t5
       function tap(in i3.x, out t4) {
           TEXLD t4, sampler(0+i3.x).wzyx, color.xy
           RET
       })",
    R"(AND_BITWISE i2.x, numbers.x, 1
       GET_SAMPLER_IDX i3.x, several[i2.x]
       TEXLD t1, sampler(0+i3.x).yyxw, color.xy)",
    "GET_SAMPLER_IDX i3.x, plain \n TEXLD t1, sampler(0+i3.x).zzxw, color.xy",
    R"(GET_SAMPLER_IDX i3.x, several[1]
       CALL tap
       MUL t1, t4.xyxy, color
       function tap(in i3.x, out t4) {
           TEXLD t4.x, sampler(0+i3.x).w, color.xy
           TEXLD t4.y, sampler(0+i3.x).yzyy, color.yx
           RET
       })",
    // An index counts the textures in the structures.
    R"(uniform struct lights[3] { float4 tint  sampler2D map }
       AND_BITWISE i2.x, numbers.x, 1
       ADD i2.x, i2.x, 1
       GET_SAMPLER_IDX i3.x, "lights[0].map", i2.x
       CALL tap
       TEXLD t5, "lights[0].map"[i2.x], color.yx
       ADD t1, t4, t5
       function tap(in i3.x, out t4) {
           TEXLD t4, sampler(0+i3.x), color.xy
           RET
       })",
};

// Beside constants. Only the legacy generator computes with halves in a fragment.
constexpr char kHalves[] = R"(CONV t2.half, table[0], float
       MUL t3.half, t2.half, half(1.5)
       MOV t3.half.x, half(2.5)
       SET.L t4, t2.half, half(0.5)
       CONV t5, t3.half, half
       MUL.SAT t6.half, t2.half, half(1.5)
       CMP.L t7.half, t2.half, t3.half
       ADD t6.half, t6.half, t7.half
       CONV t8, t6.half, half
       ADD t9, t4, t5
       ADD t1, t8, t9)";

void expectRight(uint32_t level) {
    std::vector<std::string> bodies(std::begin(kBodies), std::end(kBodies));
    if (level != ztNURCG_FULL_LINKER) bodies.push_back(kHalves);
    for (const char* chip : {"small", "small-22", "full"})
        for (const std::string& body : bodies)
            EXPECT_EQ(linksRight({kVertex, kHead + body},
                                 {.chip = chip, .level = level, .withFlags = ztLINK_NO_INLINE}),
                      "")
                << chip;
}

// What it gives of the texel, and whether it compares, does not depend on how a load knows it. The
// smaller one of these chips cannot compute the number, so there the functions must go.
TEST(RareCode, ATextureIsReadByItsNumberAsByItsName) {
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        for (const auto& [chip, flags] :
             {std::pair("small-22", 0u), {"full", 0u}, {"full", uint32_t{ztLINK_NO_INLINE}}})
            for (const std::string body : kTexturesByNumber)
                EXPECT_EQ(linksRight({kVertex, kHead + body},
                                     {.chip = chip, .level = level, .withFlags = flags}),
                          "")
                    << chip << level << flags;
}

// The type of the argument says how the coordinate lies there.
TEST(RareCode, AFunctionKnowsTheShapeOfItsShadowTexture) {
    const std::string body = R"(
        uniform samplerCubeArrayShadow cubes
        variable samplerCubeArrayShadow s = t3
        GET_SAMPLER_IDX i3.x, cubes
        CALL lit
        MOV t1, t4
        function lit(in i3.x, out t4) {
            TEXBIAS sampler(0+i3.x), 0.4
            TEXLD t4, sampler(0+i3.x), color
            RET
        })";
    for (const uint32_t flags : {0u, uint32_t{ztLINK_NO_INLINE}})
        EXPECT_EQ(linksRight({kVertex, kHead + body}, {.chip = "full", .withFlags = flags}), "")
            << flags;
}

// Each function calls the next one twice, so more ways lead to the load than anybody could follow.
TEST(RareCode, ATextureGoesThroughManyCalls) {
    constexpr uint32_t kLast = 40;
    std::string text = std::string(kHead) +
                       "GET_SAMPLER_IDX i3.x, shadow\n MOV t5, color\n CALL f0\n MOV t1, t5\n";
    for (uint32_t i = 0; i <= kLast; ++i) {
        const std::string call = "CALL f" + std::to_string(i + 1) + "\n";
        text += "function f" + std::to_string(i) + "(in i3.x, inout t5) {\n" +
                (i < kLast ? call + call : "TEXLD t5, sampler(0+i3.x), t5\n") + "RET\n}\n";
    }
    useChip("full");
    LegacyProgram program({kVertex, text});
    EXPECT_EQ(program.link(useLevel(ztNURCG_LEGACY) | ztLINK_NO_INLINE), ztSTATUS_OK);
}

// The chip fills the register by the channel, whatever else lies there.
TEST(RareCode, AnImageIsReadIntoARegisterOfItsOwn) {
    const std::string text = R"(compute layout(1, 1, 1, 1)
        uniform image2D picture
        uniform int4 numbers
        uniform float4 k
        storageblock data size(16) { float4 a offset(0) }
        AND_BITWISE i3.xy, numbers.xy, 1
        MUL t2.x, k.x, k.y
        IMAGE_RD t4.x, picture, i3.xy
        MUL t5.x, k.z, k.w
        IMAGE_RD t6.xy, picture, i3.yx
        ADD t7.x, t4.x, t2.x
        ADD t7.y, t6.y, t5.x
        ADD t7.zw, t6.xxxy, t4.x
        STORE t7, data.x, 0u)";
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        EXPECT_EQ(linksRight({text}, {.chip = "full", .level = level}), "") << level;
}

// The coordinate is x, the layer, and what the depth is compared with.
TEST(RareCode, AnArrayOfLinesIsReadWithoutAY) {
    const std::string fragment = R"(fragment
        attribute float4 color
        uniform sampler1DArrayShadow lines
        uniform float3 given
        output float4 result location(0) = t1
        MUL t2.xy, color, 5.0
        MOV t2.z, 0.3
        TEXLDPCF t1.x, lines, t2.xyzz
        MOV t2.z, 0.5
        TEXLDPCF t1.y, lines, t2.xyzz
        MOV t2.z, 0.7
        TEXLDPCF t1.z, lines, t2.xyzz
        TEXLDPCF t1.w, lines, given.xyzz)";
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        EXPECT_EQ(linksRight({kVertex, fragment}, {.chip = "full", .level = level, .runs = 8}), "")
            << level;
}

// Where a load may scale its index itself, the default block has an address for each array.
TEST(RareCode, ALoadScalesItsIndex) {
    setenv("TZC_OPTION", "-DUBO:heuristics:1:opt:2", true);
    const std::string fragment = R"(fragment
        attribute float4 color
        uniform float4 first[5]
        uniform float4 second[4]
        uniform float2 third[6]
        uniform int4 numbers
        uniform float4 known[3] = (1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12)
        output float4 result location(0) = t1
        AND_BITWISE i2, numbers, 3
        MIN i2.w, i2.x, 1
        I2F t3, i2
        MOV t4, first[1+t3.x]
        ADD t5, t4, second[t3.y]
        ADD t5.xy, t5, third[2+t3.z]
        MUL t6, t5, second[t3.x]
        ADD t1, t6, known[1+t3.w])";
    for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER})
        for (const char* chip : {"unified", "full"})
            for (const char way : {'-', 'p', 'r'})
                EXPECT_EQ(linksRight({kVertex, fragment}, {.chip = chip,
                                                           .level = level,
                                                           .isPipeline = way == 'p',
                                                           .isReloaded = way == 'r'}),
                          "")
                    << chip << level << way;
    unsetenv("TZC_OPTION");
}

// Columns of three and of two components, which lie in memory as the default block has them.
TEST(RareCode, MatricesMoveIntoTheDefaultBlock) {
    const std::string fragment = R"(fragment
        attribute float4 color
        uniform float before
        uniform matrix3x3 turn
        uniform matrix2x2 small[3]
        uniform matrix4x4 whole[2]
        uniform int4 numbers
        uniform float2 after
        output float4 result location(0) = t1
        AND_BITWISE i2, numbers, 1
        MUL i3.x, i2.x, 4
        MUL i4.x, i2.y, 2
        MUL t5.xyz, turn[1], turn[2].zxy
        ADD t5.w, before.x, after.y
        ADD t6, t5, whole[1+i3.x]
        ADD t7, t6, whole[3]
        ADD t8.xy, t7, small[1+i4.x]
        ADD t8.zw, t7, small[5].xxyx
        ADD t1, t8, turn[0].xyzz)";
    for (const char* options : {"", "-DUBO:heuristics:1", "-DUBO:heuristics:1:opt:0"}) {
        setenv("TZC_OPTION", options, true);
        for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER})
            for (const char* chip : {"small", "unified", "full"})
                for (const auto& [flags, isPipeline] :
                     {std::pair{0u, false}, {uint32_t{ztLINK_ROBUST_ACCESS}, false}, {0u, true}})
                    EXPECT_EQ(linksRight({kVertex, fragment}, {.chip = chip,
                                                               .level = level,
                                                               .withFlags = flags,
                                                               .isPipeline = isPipeline}),
                              "")
                        << chip << " " << options << isPipeline << level;
    }
    unsetenv("TZC_OPTION");
}

// An index runs from member to member, also that of a loop which is unrolled.
TEST(RareCode, ArraysOfStructuresMoveIntoTheDefaultBlockWhole) {
    const std::string head = R"(fragment
        attribute float4 color
        uniform int which
        uniform struct lights[3] { float3 place  float power[2]  matrix3x3 turn  float4 tint }
        output float4 result location(0) = t1
        MOV t1, color
)";
    const std::string bodies[] = {
        R"(AND_BITWISE i2.x, which, 1
           MUL i2.x, i2.x, 7
           ADD t1, color, "lights[1].tint"[i2.x]
           MUL t1.xyz, t1, "lights[0].turn"[2+i2.x]
           ADD t1.w, t1, "lights[0].turn"[3+i2.x])",
        R"(MOV i2.y, 0
           again:
           MUL i3.x, i2.y, 7
           ADD t1.xyz, t1, "lights[0].place"[i3.x]
           MUL t1.w, t1.w, "lights[0].power"[1+i3.x].x
           ADD i2.y, i2.y, 1
           JMP.L again, i2.y, 3)"};
    for (const char* options : {"-DUBO:heuristics:1", "-DUBO:const_reg_reservation:300"}) {
        setenv("TZC_OPTION", options, true);
        for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER})
            for (const char* chip : {"small", "unified", "full"})
                for (const std::string& body : bodies)
                    EXPECT_EQ(linksRight({kVertex, head + body}, {.chip = chip, .level = level}),
                              "")
                        << options << chip << level;
    }
    unsetenv("TZC_OPTION");
}

// A driver looks into the block only for what has no register.
TEST(RareCode, AMemberThatHasMovedLeavesItsRegistersToItsNeighbours) {
    setenv("TZC_OPTION", "-DUBO:heuristics:1", true);
    for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        useChip("full");
        const uint32_t flags = useLevel(level) & ~uint32_t{ztLINK_CUT_UNIFORM_ARRAYS};
        LegacyProgram program({kVertex, R"(fragment
            attribute float4 color
            uniform int which
            uniform struct s[2] { matrix2x2 m }
            output float4 result location(0) = t1
            AND_BITWISE i2.x, which, 1
            ADD t1, color, "s[1].m"[i2.x].xyxy)"});
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        const ztSHADER* fragment = program.shaders[ztHINTS_STAGE_FRAGMENT].get();
        const ztUNIFORM* moved = tzc::uniformsOf(fragment).find(
            [](const ztUNIFORM* uniform) { return uniform->name == std::string_view("s[1].m"); });
        EXPECT_GE(moved->blockIndex, 0) << level;
        EXPECT_EQ(moved->physical, -1) << level;
    }
    unsetenv("TZC_OPTION");
}

TEST(RareCode, GoesStraightToTheGenerator) {
    expectRight(ztNURCG_LEGACY);
}

TEST(RareCode, StaysInNur) {
    expectRight(ztNURCG_FULL_LINKER);
}

TEST(RareCode, ComesBackFromNur) {
    expectRight(ztNURCG_NUR);
}

TEST(RareCode, ComesBackWithRegisters) {
    setenv("TZC_OPTION", "-RA:on", true);
    expectRight(ztNURCG_NUR);
    unsetenv("TZC_OPTION");
}

}  // namespace
