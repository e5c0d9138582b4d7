// The engine of the legacy code generator on code that nothing has optimised: registers, the
// address register, branches, calls, and what it refuses.
#include <regex>

#include "bed/legacy/random.h"
#include "bed/option_word.h"
#include "bed/seeds.h"
#include "generated.h"
#include "hep_test.h"

namespace {

// Feeds small shaders, written out or made at random, to the legacy code generator and checks what
// comes out. Many tests ask generatesRight, which reports nothing when the generated code and its
// source agree, and others compare printed instructions or a status through codeFor. The Engine
// tests call use before they generate, as it sets up the chip, and adjust limits and features
// after that call. The last two tests leave the engine out and drive the allocators of constants
// and registers directly.
constexpr char kHead[] = R"(fragment
    attribute float4 a
    attribute float4 b
    uniform float4 u[8]
    uniform float4 v
    uniform float4 w
    uniform int4 n
    output float4 o = t1
)";

// Where the chip lacks such divisions, the linker rewrites them, which nobody does here.
TZC_HW_CONFIG use(const char* chip) {
    TZC_HW_CONFIG config = useChip(chip);
    for (const uint32_t feature : {TZC_HW_INT32_DIV, TZC_HW_INT_DIV})
        setChipFeature(config, feature, true);
    useLevel(ztNURCG_LEGACY);
    return config;
}

// Gives one string to compare, however generation ends: the printed code, or "status " with the
// number and what went to the console. The capture starts after parsing, so messages of
// parseLegacy are not in it. Live ranges are on by default, and the expected texts count on the
// reuse of registers that they allow.
std::string codeFor(const std::string& text, uint32_t flags = ztLINK_LIVE_RANGES) {
    const LegacyShaderPtr shader = parseLegacy(text);
    Generated generated(shader.get(), flags);
    hepTestCaptureConsole();
    const ztSTATUS status = generated.generate();
    const std::string printed = hepTestTakeConsole();
    return status ? "status " + std::to_string(status) + ": " + printed : generated.text();
}

TEST(Engine, RandomShadersKeepTheirMeaning) {
    // The chip hangs on seed % 4 and the stage on seed / 4 % 2, so four seeds in a row take the
    // four chips through one stage and the next four through the other. Seed 13 gives small, a
    // vertex shader, live ranges because 13 % 5 is 3, and no kills because 13 % 3 is 1.
    for (const uint32_t seed : seeds(120)) {
        const std::string chip = std::array{"es3", "small", "unified", "full"}[seed % 4];
        use(chip.c_str());
        // Without live ranges no register is ever free again.
        const bool hasRanges = seed % 5;
        // Has to follow use, which sets up the chip. Seeds divisible by 5 release nothing, so they
        // need many registers and are held to 25 instructions as well.
        ztGetHWCaps()->threadRegCount = 127;
        const OptionWord noLimit(ztOPTION_FEATURES, ztFEATURE_NO_INSTRUCTION_LIMITS);
        const LegacyShaderPtr shader = makeRandomLegacy(
            seed, {.instCount = hasRanges ? 100u : 25u,
                   .type = seed / 4 % 2 ? ztSHADER_TYPE_VERTEX : ztSHADER_TYPE_FRAGMENT,
                   .bitFields = chip != "es3",
                   .kills = seed % 3 == 0});
        ASSERT_EQ(generatesRight(shader.get(), hasRanges ? ztLINK_LIVE_RANGES : 0), "") << seed;
    }
}

// Some of the table, and others with any features; what marks the ends of blocks comes later.
std::vector<std::string> manyChips() {
    // Three fixed names and twelve made from the seeds 3 to 14. The prefix "older" matters:
    // WhatLooksFusableAndIsNot goes by it to tell which chips to spare the cube arrays.
    std::vector<std::string> chips = {"es3", "small", "unified"};
    for (uint32_t seed = 3; seed < 15; ++seed)
        chips.push_back("older" + std::to_string(seed) + "-" +
                        std::to_string(TZC_HW_END_OF_BLOCK_BIT));
    return chips;
}

TEST(Engine, WhatLooksFusableAndIsNot) {
    // Near misses: each resembles something that could take fewer instructions, with a detail that
    // forbids it. In MUL t2, a, b and ADD t1, t2.xxxx, t2, for example, a multiply-add can take in
    // the product for one operand, while the other still needs it under a different swizzle. The
    // check is on results, not on text, so a wrong fusion shows as a wrong value.
    const char* cases[] = {
        // A label between a producer and its reader.
        "MOV t2, b \n JMP.L skip, a.x, 0.0 \n ADD t2, a, b \n skip: \n SAT t1, t2",
        // A second read of the product, and a pattern that fails after it has seen a swizzle.
        "MUL t2, a, b \n ADD t1, t2.xxxx, t2",
        "MUL t2.xy, a.xx, b.xy \n ADD t1.xy, t2.yx, v",
        // The two moves write other channels.
        "MOV t1, v \n JMP.L else, a.x, b.x \n MOV t1.x, a.y \n JMP end \n else: \n MOV t1.y, b.z "
        "\n end:",
        // The second jump has a condition.
        "JMP.L else, a.x, b.x \n MOV t1, a \n JMP.L end, a.y, b.y \n else: \n MOV t1, b \n end:",
        // Only equal vectors kill.
        "MOV t2, a \n MOV t2.y, b.x \n JMP.NE keep, a, t2 \n KILL \n keep: \n MOV t1, a",
        // The sum reads other channels of the product that it overwrites.
        "MUL t1, a, b \n ADD t1, t1, t1.yxwz",
        // Packed, the move would look like one onto itself.
        "MOV t1, a \n MOV t1.yz, t1.yzzz",
        "MOV t1, a \n MOV t1.x, t1.y \n MOV t1.y, t1.x",
        "MOV t1, a \n RCP t1.xy, t1.yx \n ATAN t1, t1",
        // The bias has no room in the coordinate: it is full, or a temp lies beside it.
        "uniform samplerCubeArray s \n MOV t2.x, v.x \n TEXBIAS s, t2.x \n TEXLD t1, s, a",
        "uniform sampler2D s \n attribute float3 c \n ADD t3.x, a.x, b.x \n MOV t2.x, v.x \n"
        "TEXBIAS s, t2.x \n TEXLD t1, s, c.xyyy \n MOV t1.y, t3.x",
        "uniform sampler2D s \n attribute float4 c \n MOV t2.x, v.x \n TEXBIAS s, t2.x \n"
        "TEXLD t1, s, c.xyyy \n ADD t1, t1, c.xyzz \n MUL t1, t1, c.zyxx \n ADD t1, t1, c.yyzx \n"
        "MUL t1, t1, c.xyzz \n ADD t1, t1, c.zyxx \n MUL t1, t1, c.yyzx \n ADD t1, t1, c.zzzz",
        // The length of a single component is its size, and two of a temp are two indices.
        "MOV t1, a \n NORM t1.x, b",
        "MOV i2.x, 1 \n MOV i2.y, 2 \n MOV t3, u[i2.x] \n ADD t1, t3, u[i2.y]",
        // Both writes may hit, since their indices differ.
        "variable float4 list[2] = t4 \n MOV i2.x, 0 \n MOV i3.x, 1 \n SET.Z t4[i2.x], a \n"
        "SET.NZ t4[i3.x], a \n ADD t1, t4, t5",
        // The index changes under the address register: by a load, by merged moves, in a callee.
        "MOV i2.x, 1 \n MOV t3, u[i2.x] \n MOV i2.x, 2 \n MOV i2.y, 3 \n ADD t1, t3, u[i2.x]",
        "uniform int4 next[4] = (3, 0, 0, 0) \n MOV i2.x, 0 \n MOV i2.x, next[i2.x].x \n MOV t1, "
        "u[i2.x]",
        "MOV i2.x, 1 \n MOV t3, u[i2.x] \n CALL f \n ADD t4, u[i2.x], t5 \n ADD t1, t3, t4 \n"
        "function f(out t5) { \n MOV i6.x, 4 \n MOV t5, u[i6.x] \n }",
        "MOV i2.x, 1 \n CALL f \n ADD t3, u[i2.x], t5 \n CALL f \n ADD t4, u[i2.x], t5 \n"
        "ADD t1, t3, t4 \n function f(out t5) { \n MOV i6.x, 4 \n MOV t5, u[i6.x] \n }",
        "MOV i2.x, 1 \n MOV t1, v \n JMP.L test, a.x, 0.0 \n MOV t1, u[i2.x] \n"
        "test: \n JMP.G end, u[i2.x].x, 0.0 \n MOV t1.x, b.x \n end:",
        // A jump picks between two writes through an index.
        "variable float4 list[2] = t4 \n MOV t4, a \n MOV t5, v \n AND_BITWISE i2.x, n.x, 1 \n"
        "JMP.L else, a.x, b.x \n MOV t4[i2.x], b \n JMP end \n else: \n MOV t4[i2.x], w \n end: \n"
        "ADD t1, t4, t5.wzyx",
        // Two instructions side by side are not of one function.
        "CALL f \n CALL g \n function f() { \n MUL t3, a, b \n } \n"
        "function g() { \n ADD t1, t3, v \n }",
        // A product that somebody else reads: another stage, or whoever has another index.
        "output float4 p location(1) = t2 \n MUL t2, a, b \n ADD t1, t2, v",
        "variable float4 list[2] = t4 \n MOV t4, a \n MOV t5, b \n MOV i2.x, 0 \n MOV i3.x, 1 \n"
        "MUL t4[i2.x], a, v \n ADD t1, t4[i3.x], w",
        "variable float4 list[2] = t4 \n MOV t4, a \n MOV t5, b \n MOV i2.x, 1 \n"
        "MUL t4[i2.x], a, v \n ADD t3, t4[i2.x], w \n ADD t1, t3, t5",
        // Two read the result, and in other orders.
        "MOV t1, v \n SET.L t2, a, b \n CMP.Z t1, t2, w \n CMP.NZ t1, t2.yxwz, b",
        "MOV t1, v \n SUB t2.xyz, 0.0, a \n DP3 t3.x, b, t2 \n ADD t5.x, t3.x, t3.x \n"
        "MUL t4.xyz, t5.x, b \n SUB t1.xyz, t2.yxzz, t4",
        "MUL.SAT t2, a, b \n SUB t1, v, t2",
        // The second jump to the label still comes there.
        "MOV t1, a \n JMP.L end, a.x, 0.0 \n JMP.G else, b.x, 0.0 \n MOV t1.x, v.x \n JMP end \n "
        "else: \n"
        "MOV t1.x, w.x \n end: \n MOV t1.y, w.y",
        // The same bits for another number.
        "MOV t1, a \n MOV t1.x, 1.0 \n MOV i1.y, 260096",
        // A jump on all channels over a move into them.
        "MOV t1, a \n JMP.GE on, t1, b \n MOV t1, b \n on:",
        "MOV t1, a \n JMP.L on, t1.x, b.x \n MOV t1.x, b.x \n on:",
        // A later jump comes there too, with another index.
        "MOV i2.x, 0 \n MOV t1, u[i2.x] \n JMP.G else, b.x, 0.0 \n MOV t1.x, v.x \n JMP end \n "
        "else: \n"
        "MOV t1.x, w.x \n end: \n ADD t3, t1, u[i2.x] \n MOV t1, t3 \n ADD i4.x, i2.x, 1 \n MOV "
        "i2.x, i4.x \n"
        "JMP.L end, i2.x, 3",
        "MOV t1, a \n MOV.SAT t1.x, 2.5 \n MOV t1.y, 0.5",
        "MUL.RTZ t1, a, b \n ADD t1, t1, v",
        "MUL t1, a, b \n ADD.RTZ t1, t1, v",
        // The index leads to the register that is written channel by channel.
        "variable float4 list[2] = t4 \n MOV t4, a \n MOV t5, b \n MOV i2.x, 1 \n"
        "RCP t5.xy, t4[i2.x].yx \n MOV t1, t5",
        // More indices than the address register holds, and two of them in one instruction.
        "variable float4 list[2] = t4 \n MOV t4, a \n MOV t5, b \n MOV i2.x, 1 \n MOV i2.y, 2 \n"
        "MOV i2.z, 3 \n MOV i2.w, 4 \n MOV i3.x, 5 \n MOV i3.y, 0 \n MOV i3.z, 1 \n"
        "ADD t6, u[i2.x], a \n ADD t7, u[i2.y], t6 \n ADD t8, u[i2.z], t7 \n ADD t9, u[i2.w], t8 \n"
        "MUL t10, t4[i3.z], u[i3.x] \n MUL t11, t4[i3.y], u[i2.w] \n ADD t12, t9, t10 \n ADD t1, "
        "t11, t12",
        // One component of the index is a float, and the next a whole number.
        "MOV t2.x, 1.0 \n MOV i2.y, 2 \n ADD t3, u[t2.x], a \n ADD t1, u[i2.y], t3",
        "MOV i2.x, 1 \n MOV t2.y, 2.0 \n ADD t3, u[i2.x], a \n ADD t1, u[t2.y], t3",
        // The constant is in the first element alone.
        "variable float4 list[2] = t4 \n MOV t4, 1.0 \n MOV t5, b \n ADD t1, a, t4[1]",
        // The index leads back into the array.
        "variable float4 list[2] = t4 \n MOV t4, a \n MOV t5, b \n MOV i2.x, -2 \n MOV t1, "
        "t4[3+i2.x]",
        "CALL f \n MOV t1, t2 \n function f(out t2) { \n MOV t2, a \n JMP.L on, a.x, 0.0 \n"
        "MOV t2, b \n RET \n on: \n NOP \n }",
        "CALL f \n MOV t1, t2 \n function f(out t2) { \n MOV t2, a \n JMP.L out, a.x, 0.0 \n"
        "MOV t2, b \n RET \n out: \n }",
        // Main returns early, and a function has no RET where it is left.
        "MOV t1, a \n JMP.L on, a.x, 0.0 \n RET \n on: \n MOV t1, b",
        "CALL f \n MOV t1, t2 \n function f(out t2) { \n MOV t2, a \n JMP.L out, a.x, 0.0 \n"
        "MOV t2, b \n out: \n }",
    };
    for (const std::string& chip : manyChips()) {
        use(chip.c_str());
        for (const std::string code : cases) {
            // A sampler for cube arrays is refused on such chips, which Refusals checks for es3,
            // so there would be no result to compare.
            const bool isOld = chip == "es3" || chip.starts_with("older");
            if (isOld && code.find("CubeArray") != code.npos) continue;
            EXPECT_EQ(generatesRight(parseLegacy(kHead + code).get()), "") << chip;
        }
    }
}

// x, the layer, and the depth to compare with.
TEST(Engine, ACoordinateOfThreeComponentsMayRepeatTheLast) {
    use("es3");
    // c has three components, so w lies beyond it and can only repeat the last one, as xyzz says
    // outright. Both spellings have to give the same instructions.
    const auto load = [](const std::string& coordinate) {
        return codeFor(
            "fragment \n attribute float3 c \n uniform sampler1DArrayShadow d \n"
            "output float4 o = t1 \n TEXLD t1, d, c." +
            coordinate);
    };
    EXPECT_EQ(load("xyzz"), load("xyzw"));
}

TEST(Engine, FormsThatFrontEndsSeldomWrite) {
    // Several cases reach a sampler by name, by number or through sampler(0+n). A samplerCubic
    // declared first moves the numbers, so that s[1] is not sampler 1 and a mix-up would fetch
    // from another type. The truncations multiply a sign by the floor of the magnitude: -2.5 gives
    // -1 * 2 = -2, where FLOOR alone gives -3.
    const char* cases[] = {
        "MUL t2.double, a, 1.5 \n ADD t1, t2.double, b",
        // A sampler by its number, and a depth that is compared at a quotient.
        "uniform sampler2D s[3] \n TEXLD t1, sampler(0+2), a.xy",
        "uniform sampler2D s[3] \n TEXLD t2, s[2], a.xy \n TEXLD t3, 1, a.yx \n ADD t1, t2, t3",
        "uniform sampler2D s[3] \n uniform sampler2DShadow d \n TEXLD t1, sampler(0+3), a",
        "uniform sampler2DShadow d \n TEXLDP t1, d, a",
        "uniform samplerCubic first \n uniform sampler2D s[3] \n MOV i2.x, s[1] \n"
        "TEXLD t1, i2.x, a.xy",
        "uniform samplerCubic first \n uniform sampler2D s[3] \n MOV i2.x, sampler(0+2) \n"
        "TEXLD t1, i2.x, a.xy",
        // The depths of all samples take the register behind those of the code.
        "output float4 \"#Subsample_Depth\" = t9 \n MUL t9, a, b \n ADD t1, t9.wzyx, a",
        "MUL t3, a, b \n SUB t1, -t3, v",
        "SET.Z t1, a, b \n SET.NZ t1, a.yxwz, v",
        "uniform samplerCubic first \n uniform sampler2D s[3] \n TEXLD t4, first, a.xyz \n"
        "TEXLD t5, s[2], a.xy \n MOV i3.x, 2 \n MOV i2.x, sampler(0+i3.x) \n TEXLD t6, i2.x, a.xy "
        "\n"
        "ADD t7, t4, t5 \n ADD t1, t6, t7",
        "MOD i2, n, 3 \n I2F t1, i2",
        // The divisor is one component of a constant.
        "uniform float4 k = (1.5, 2.5, 3.5, 0.5) \n MOD t1, a, k.yyyy",
        "uniform float4 k = (1.5, 2.5, 3.5, 0.5) \n MOD t1, a, k",
        "uniform float4 k = (1.5, 2.5, 3.5, 0.5) \n MOD t1, a, -k.zzzz",
        "uniform float4 k[2] = (1.5, 2.5, 3.5, 0.5) \n MOD t1, a, k[1].yyyy",
        // The compiler's own, but the driver computes it when the application sets others.
        "uniform float4 k flags(0x200000) \n MOD t1, a, k.yyyy",
        // A truncation, which may round down where it gives an index.
        "SIGN t2, a \n ABS t3, a \n FLOOR t4, t3 \n MUL t1, t2, t4",
        "SIGN t2, a \n FLOOR t4, |a| \n MUL t1, t2, t4.yxwz",
        "SIGN t2, |a| \n FLOOR t4, |a| \n MUL t1, t2, t4",
        "AND_BITWISE i2.x, n.x, 3 \n I2F t2.x, i2.x \n ADD t2.x, t2.x, 0.25 \n SIGN t3.x, t2.x \n"
        "ABS t4.x, t2.x \n FLOOR t5.x, t4.x \n MUL t6.x, t3.x, t5.x \n MOV t1, u[t6.x]",
        "AND_BITWISE i2.x, n.x, 3 \n I2F t2.x, i2.x \n ADD t2.x, t2.x, 0.25 \n SIGN t3.x, t2.x \n"
        "FLOOR t5.x, |t2.x| \n MUL t6.x, t3.x, t5.x \n MUL t7.x, t6.x, 2.0 \n MOV t1, u[t7.x]",
    };
    for (const std::string& chip : manyChips()) {
        use(chip.c_str());
        for (const char* code : cases)
            EXPECT_EQ(generatesRight(parseLegacy(kHead + std::string(code)).get()), "") << chip;
    }
}

// Short code may take more instructions for a quotient than long code.
TEST(Engine, ALongShaderDividesToo) {
    for (const char* chip : {"small", "unified"}) {
        use(chip);
        const OptionWord noLimit(ztOPTION_FEATURES, ztFEATURE_NO_INSTRUCTION_LIMITS);
        std::string text = kHead + std::string("MOV t1, a \n");
        // 210 steps that build on one another, so none can be dropped, make the shader long before
        // its division comes. The quotient is added to t1 at the end, where a wrong one shows.
        for (uint32_t i = 0; i < 210; ++i) text += i % 2 ? "MAX t1, t1, b\n" : "MIN t1, t1, a\n";
        EXPECT_EQ(generatesRight(parseLegacy(text + "MUL i2, n, 77 \n DIV i3, i2, n.wzyx \n"
                                                    "I2F t2, i3 \n ADD t1, t1, t2")
                                     .get()),
                  "")
            << chip;
    }
}

TEST(Engine, MemoryAtAnAddressAlone) {
    use("unified");
    // STORE and LOAD take the address data.x as it is, with no offset beside it, unlike the STORE
    // to data, 16 in WordsOfWorkarounds.
    EXPECT_EQ(generatesRight(parseLegacy(kHead + std::string(R"(storageblock data size(32)
                                 MOV t2, a
                                 STORE t2, data.x
                                 LOAD t3, data.x
                                 ADD t1, t3, b)"))
                                 .get()),
              "");
}

// A record holds a half as a float, and a narrow integer with any bits above it.
TEST(Engine, ATempWithANarrowConstantIsReadAsItsMoveLeftIt) {
    for (const char* chip : {"small", "unified"}) {
        use(chip);
        // In |-5| the sign has to go before the conversion, which gives 5.0. char(255) has the top
        // bit of its byte set, so what fills the bits above decides the number.
        for (const char* code : {"I2F t1, |char(255)|", "I2F t1, |-5|",
                                 "MOV t2.half, half(1.5) \n CONV t1, t2.half, half",
                                 "MOV t2.char, char(255) \n I2F t1, t2.char"})
            EXPECT_EQ(generatesRight(parseLegacy(kHead + std::string(code)).get()), "") << chip;
    }
}

TEST(Engine, AKernelsConstantsHaveTheirValuesFromMemory) {
    use("small");
    // The constants are words of 4 bytes and pairs starts at offset 4, so pairs[0] is (2, 3),
    // pairs[1] is (4, 5) and pairs[2] is (6, 7). which & 1 picks one of the last two, and the
    // kernel stores (6, 8) or (8, 10). With the offset dropped the sums would differ.
    EXPECT_EQ(legacyLinksRight({R"(kernels constants(1, 2, 3, 4, 5, 6, 7)
        uniform int2 pairs[3] flags(0x20) offset(4)
        kernel k(global data = u8.x, int which = i9.x) size(1, 1, 1) {
            AND_BITWISE i2.x, i9.x, 1
            ADD i3.xy, pairs[1+i2.x], pairs[0]
            STORE i3.xy, u8.x, 0u
            RET
        })"},
                               {.chip = "small", .level = ztNURCG_LEGACY}),
              "");
}

// A loop of more expansions than the chip has registers.
TEST(Engine, ScratchIsFreeAgainInsideALoop) {
    use("full");
    std::string text = kHead + std::string("MOV t1, a \n MOV i2.x, 0 \n again: \n");
    // i2.x counts to 2, so the body runs twice. If scratch stayed taken until the loop ends, 80
    // rounds of DP2 and FRAC would use up the registers.
    for (uint32_t i = 0; i < 80; ++i) text += "DP2 t3.x, t1, v \n FRAC t1.x, t3.x \n MOV t1, b \n";
    text += "ADD i2.x, i2.x, 1 \n JMP.L again, i2.x, 2";
    EXPECT_EQ(generatesRight(parseLegacy(text).get()), "");
}

// Each value outlives one call; more of them than the chip has registers.
TEST(Engine, WhatOutlivesALaterCallTakesNoRegisterAtTheFirst) {
    use("full");
    std::string text = kHead + std::string("MOV t1, a \n");
    // Round i writes t(10 + i) before its call and reads it right behind, so one kept value is
    // live at a time. The body of f is shared by the 80 calls; taken as one stretch from the first
    // call to the last, it would make the kept values overlap.
    for (uint32_t i = 0; i < 80; ++i) {
        const std::string kept = "t" + std::to_string(10 + i);
        text += "MUL " + kept + ", t1, b \n MOV t2, t1 \n CALL f \n MIN t1, t3, " + kept + "\n";
    }
    text += "function f(in t2, out t3) { \n DP2 t4, t2, v \n MAX t3, t4, w \n RET \n }";
    EXPECT_EQ(generatesRight(parseLegacy(text).get()), "");

    // Scalars share registers, so it is a matter of components.
    std::string scalars = kHead + std::string("MOV t1, a \n MOV t5.x, a.y \n");
    // Twelve scalars fit into three registers when four share one. Unlike the vectors above they
    // are read again by the sums behind the loop, so each lives on through the calls that follow
    // it.
    for (uint32_t i = 0; i < 12; ++i) {
        const std::string kept = "t" + std::to_string(10 + i) + ".x";
        scalars += "MUL " + kept + ", t5.x, b.x \n MOV t2.x, t5.x \n CALL f \n MIN t5.x, t3.x, " +
                   kept + "\n";
    }
    for (uint32_t i = 0; i < 12; ++i) scalars += "ADD t1, t1, t" + std::to_string(10 + i) + ".x \n";
    scalars +=
        "function f(in t2.x, out t3.x) { \n MUL t4.x, t2.x, v.x \n MAX t6.x, t4.x, w.x \n"
        "SUB t7.x, t6.x, t4.x \n MUL t3.x, t7.x, t6.x \n RET \n }";
    EXPECT_EQ(generatesRight(parseLegacy(scalars).get()), "");
}

// Each pipe has a limit of its own.
TEST(Engine, CodeMayBeTooLongForOneStageAlone) {
    const std::string body =
        "attribute float4 a \n output float4 o = t1 \n"
        "SIN t2, a \n COS t3, t2 \n MUL t1, t2, t3";
    for (const std::string stage : {"vertex", "fragment"}) {
        // The code must be refused exactly when the lowered limit belongs to its own stage. use
        // stands inside the loops to restore the limit that the round before lowered. Otherwise
        // both would be 3 in the second round, and the fragment shader would be refused there too.
        for (const bool isVertexShort : {false, true}) {
            use("es3");
            (isVertexShort ? ztGetHWCaps()->vsInstLimit : ztGetHWCaps()->psInstLimit) = 3;
            EXPECT_EQ(codeFor(stage + "\n" + body).starts_with("status"),
                      isVertexShort == (stage == "vertex"))
                << stage << isVertexShort;
        }
    }
}

// The numbers follow from kHead: u has c0 to c7, v is c8, w is c9 and n is c10, which leaves c11
// for literals, while a and b arrive in r1 and r2. Another declaration in kHead may shift these
// texts and those of the other tests that use it.
TEST(Engine, Words) {
    const struct {
        const char *chip, *code, *expected;
    } cases[] = {
        {"es3", "MUL t2, a, b \n ADD t3, t2.yxzw, 1.5 \n SAT t1, t3",
         "mad.sat r1, r1.yxzw, r2.yxzw, 1.500000\n"},
        {"es3", "MUL t2, u[0], v \n ADD t1, t2, w",
         "mov r3, c0\n"
         "mov r4, c8\n"
         "mad r1, r3, r4, c9\n"},
        {"es3", "MOV t1.x, 1.0 \n MOV t1.y, 2.0 \n MOV t1.z, a.x \n MOV t1.w, a.z",
         "mov r2.xy, c11.xyx\n"
         "mov r2.zw, r1.xxxz\n"},
        {"es3", "MUL t1, a, b \n ADD t1, v, -t1", "mad r1, -r1, r2, c8\n"},
        {"es3", "RCP t1, a.xyxy",
         "rcp r3.xz, r1.x\n"
         "rcp r3.yw, r1.y\n"},
        {"es3", "JMP.NE end, a, b \n MOV t1, a \n end:",
         "branch.ne r1.x, r2.x, 4\n"
         "branch.ne r1.y, r2.y, 4\n"
         "branch.ne r1.z, r2.z, 4\n"
         "branch.ne r1.w, r2.w, 4\n"},
        {"es3", "JMP.L keep, a.x, 0.0 \n KILL \n keep:", "texkill.ge r1.x, 0.000000\n"},
        {"es3", "MOV i2.x, n.x \n ADD t1, u[i2.x], a \n MUL t1, t1, u[1 + i2.x]",
         "mov r2.x, c10.x\n"
         "movai.u32 r2.x\n"
         "add r1, c0[a0.x], r1\n"
         "mul r1, r1, c1[a0.x]\n"},
        {"unified", "DIV t1.xy, a.xx, 3.0",
         "div.rtz r4.xy, r1.x, 3.000000\n"
         "mul r3.xy, r4.x, r4.y\n"},
        {"unified", "F2I t2.short, a \n MUL t1.short, t2.short, t2.short.yzwx",
         "f2i.s16 r1, r1\n"
         "imullo0.s16 r2.xy, r1.xyxy, r1.yzyz\n"
         "imullo1.s16 r2.zw, r1.zwzw, r1.wxwx\n"},
        {"small", "MULHI t1.char.x, n.char.x, 5",
         "mov r4, c10\n"
         "lshift.s32 r3.x, r4.x, c11.x\n"
         "rshift.s32 r3.x, r3.x, c11.x\n"
         "imullo0.s32 r3.y, r3.x, c11.y\n"
         "rshift.s32 r1.x, r3.y, c11.z\n"},
    };
    // A swizzle on the product moves to both factors, so (a * b).yxzw reads r1.yxzw and r2.yxzw.
    // The move behind the four branches vanishes because t1 shares r1 with a, and their target 4
    // is then the end of the code. One movai serves both u[i2.x] and u[1 + i2.x], since the added
    // 1 goes into the number of the constant, c1[a0.x].
    for (const auto& [chip, code, expected] : cases) {
        use(chip);
        EXPECT_EQ(codeFor(kHead + std::string(code)), expected) << code;
    }
}

// What only a chip would show: the machine of the tests computes the same with and without.
TEST(Engine, WordsOfWorkarounds) {
    // Marks the cases that switch no option on. OptionWord still needs a real word, so these name
    // the one for the nop behind a MUL and set it to 0.
    constexpr uint32_t kNone = ztOPTION_WORD_COUNT;
    const struct {
        uint32_t option;
        // When set, a compare-and-exchange writes pairs of components even if the code asks for
        // one: i1.x goes through r4.xy, i1.z through r4.zw and i1.xz through the full r4, and a
        // mov picks out what was wanted. A STORE to the block then names a result register too, r2
        // in its text. When not set, the atomic writes r1.x itself and the STORE has no result.
        bool hasMemoryDest;
        const char *code, *expected;
    } cases[] = {
        {ztOPTION_INSERT_NOP_MUL, false, "MUL t1, a, b", "mul r3, r1, r2\nnop\n"},
        {ztOPTION_INSERT_NOP_MUL, false, "MUL i1.x, n, n", "imullo0.s32 r1.x, c10.x, c10.x\n"},
        {ztOPTION_INSERT_NOP_DP3, false, "DP3 t1, a, b", "dp3 r3, r1, r2\nnop\n"},
        {ztOPTION_INSERT_NOP_DP4, false, "DP4 t1, a, b", "dp4 r3, r1, r2\nnop\n"},
        {kNone, false, "ADD u2.x, data.x, 4u \n ATOMCMPXCHG i1.x, u2.x, n",
         "mov r3, c11\natom_cmp_xchg.skpHp.s32 r1.x, r3.x, 4, c10\nmov r1.x, r1.x\n"},
        {kNone, true, "ADD u2.x, data.x, 4u \n ATOMCMPXCHG i1.x, u2.x, n",
         "mov r3, c11\natom_cmp_xchg.skpHp.s32 r4.xy, r3.x, 4, c10.xyxy\nmov r1.x, r4.x\n"},
        {kNone, true, "ADD u2.x, data.x, 4u \n ATOMCMPXCHG i1.z, u2.x, n",
         "mov r3, c11\natom_cmp_xchg.skpHp.s32 r4.zw, r3.x, 4, c10.xyxy\nmov r1.z, r4.z\n"},
        {kNone, true, "ADD u2.x, data.x, 4u \n ATOMCMPXCHG i1.xz, u2.x, n",
         "mov r3, c11\natom_cmp_xchg.skpHp.s32 r4, r3.x, 4, c10.xyxy\nmov r1.xz, r4.x\n"},
        {kNone, true, "ADD u2.x, data.x, 4u \n ATOMMIN i1.xy, u2.x, n.yzwx",
         "mov r3, c11\natom_min.skpHp.s32 r1.xy, r3.x, 4, c10.y\nmov r1.xy, r1.xy\n"},
        {kNone, true,
         "variable float4 v[2] = t4 \n MOV t4, a \n MOV t5, b \n MOV i2.x, n.x \n STORE t4[i2.x], "
         "data, 16",
         "mov r3, r1\nmov r4, r2\nmov r1.x, c10.x\nmovai.u32 r1.x\nstore.skpHp.denorm.f32 r2, "
         "c11.xy, 16, r3[a0.x]\n"},
        {kNone, false,
         "variable float4 v[2] = t4 \n MOV t4, a \n MOV t5, b \n MOV i2.x, n.x \n STORE t4[i2.x], "
         "data, 16",
         "mov r3, r1\nmov r4, r2\nmov r1.x, c10.x\nmovai.u32 r1.x\nstore.skpHp.denorm.f32 c11.xy, "
         "16, r3[a0.x]\n"},
        {kNone, true, "uniform image3D i \n MOV t3, a \n IMAGE_WR_3D t3, i, n",
         "mov r2, c12\nimg_store_3d.skpHp r2, c10, r1\n"},
        {kNone, true, "uniform image2D i \n MOV t3, a \n IMAGE_WR t3, i, n",
         "mov r2, c12\nimg_store.skpHp r2, c10, r1\n"},
        {kNone, true, "ADD u2.x, data.x, 4u \n ATOMADD i1.z, u2.x, n.y",
         "mov r3, c11\natom_add.skpHp.s32 r1.z, r3.x, 4, c10.y\nmov r1.z, r1.z\n"},
    };
    for (const auto& [option, hasMemoryDest, code, expected] : cases) {
        use("unified");
        const OptionWord word(option == kNone ? uint32_t{ztOPTION_INSERT_NOP_MUL} : option,
                              option != kNone);
        // Comes after use, which sets up the chip anew for each case. The block declared below
        // takes c11, so an image behind it is c12.
        ztHW_SetFeature(ztGetHWCaps(), TZC_HW_MEMORY_DEST, hasMemoryDest);
        EXPECT_EQ(codeFor(kHead + std::string("storageblock data size(64)\n") + code), expected)
            << code << hasMemoryDest;
    }
}

TEST(Engine, Refusals) {
    // Keeps the text of codeFor when generation failed and drops it otherwise, so an empty string
    // means that the code was accepted.
    const auto statusOf = [](const std::string& code) {
        const std::string text = codeFor(kHead + code);
        return text.starts_with("status") ? text : "";
    };
    use("es3");
    const std::string refusal = statusOf("BITSEL i1, n, n");
    EXPECT_TRUE(refusal.starts_with("status -1:      0: BITSEL          temp.int(1).hp, "));
    EXPECT_TRUE(refusal.ends_with("needs BITSEL, and the chip has no instructions for that\n"))
        << refusal;
    EXPECT_TRUE(statusOf("uniform sampler2D s \n TEXGRAD a.xy, a.zw \n TEXLD t1, s, a")
                    .find("needs textureGrad") != std::string::npos);
    for (const char* code :
         {"FINDLSB i1, n", "MOV t2.long, 1 \n ADD t4.long, t2.long, t2.long", "SIN t1.half, a.half",
          "CALL f \n function f() { \n RET.L a.x, b.x \n }",
          "uniform samplerCubeArray s \n TEXBIAS s, v.x \n TEXLD t1, s, a"})
        EXPECT_TRUE(statusOf(code).starts_with("status -1: ")) << code;
    // Narrowing a long to an int is a plain copy. A minus or an absolute value would first have to
    // be worked out in 64 bits, so the three forms with a modifier are refused although their
    // result has 32.
    EXPECT_EQ(statusOf("MOV i1, i2.long"), "");
    for (const char* code : {"MOV i1, -i2.long", "MOV i1, |i2.long|", "ADD i1, i3, -i2.long"})
        EXPECT_TRUE(statusOf(code).starts_with("status -1: ")) << code;

    // These fail with a status and no message, hence the end right after the colon. The index of c
    // is known at run time alone and may reach any of the 700 elements, so the array cannot be cut
    // down to a part that is used.
    for (const auto& [code, status] :
         {std::pair{"uniform sampler2D s[40]\n TEXLD t1, s[3], a", -1002},
          {"attribute float4 c[80]\n MOV t1, c[3]", -1019},
          {"uniform float4 c[700]\n MOV i2.x, n.x\n MOV t1, c[i2.x]", -16}})
        EXPECT_EQ(statusOf(code), "status " + std::to_string(status) + ": ") << code;

    const LegacyShaderPtr damaged = parseLegacy(kHead + std::string("MOV t1, v"));
    // Uniforms count from 0, so this index is one past the last. It is written in by hand because
    // no name in the text leads there, and generate has to notice it before it looks the uniform
    // up.
    damaged->code[0].source[0].index = damaged->uniformCount;
    EXPECT_EQ(Generated(damaged.get()).generate(), ztSTATUS_INVALID_INDEX);

    const auto repeated = [](uint32_t count, auto line) {
        std::string text;
        for (uint32_t i = 0; i < count; ++i) text += line(i) + "\n";
        return text;
    };
    const auto adds = [&](uint32_t count) {
        return repeated(count, [](uint32_t) { return std::string("ADD t1, a, b"); });
    };
    // The limit is inclusive: 512 instructions pass and 513 fail. Each ADD counts as one, although
    // the next overwrites its result.
    EXPECT_EQ(statusOf(adds(512)), "");
    EXPECT_EQ(statusOf(adds(513)),
              "status -1016: Shader has too many instructions: 513 (maximum is 512)\n");
    // t2 to t65 are written before the first of them is read, so 64 vectors are live at once. With
    // 128 instructions the code is far below the limit of 512, so it is the registers that run
    // out.
    EXPECT_EQ(
        statusOf(
            repeated(64, [](uint32_t i) { return "ADD t" + std::to_string(2 + i) + ", a, b"; }) +
            repeated(64, [](uint32_t i) { return "ADD t1, a, t" + std::to_string(2 + i); })),
        "status -16: ");
    // 0.123 to 69.123 are 70 different numbers, which cannot share components. Packed four to a
    // register they need 18, more than the 16 allowed here. The lowered limit stays in force, so a
    // check added below would meet it too.
    ztGetHWCaps()->stageConstRegCount[4] = 16;
    EXPECT_EQ(statusOf(repeated(
                  70, [](uint32_t i) { return "ADD t1, a, " + std::to_string(i) + ".123"; })),
              "status -1002: ");
}

TEST(Engine, EveryAllocationMayFail) {
    use("small");
    // allowed is the number of allocations that may succeed. It grows from 0 until generation gets
    // through, so the failure comes one allocation later in each round. Shader and generator are
    // made anew because a failed run may leave them half done, and before failures are switched
    // on, so that making them does not use up the count.
    for (uint32_t allowed = 0;; ++allowed) {
        const LegacyShaderPtr shader = makeRandomLegacy(3, {.instCount = 30});
        Generated generated(shader.get());
        hepTestFailAllocationsAfter(allowed);
        const ztSTATUS status = generated.generate();
        // Switched off before the checks, since evaluate and the text of a failed check need
        // memory too.
        hepTestFailAllocationsAfter(kHepNeverFail);
        if (status == ztSTATUS_OK) {
            EXPECT_EQ(generated.difference(evaluate(shader.get()), {}), "");
            break;
        }
        ASSERT_EQ(status, ztSTATUS_OUT_OF_MEMORY) << allowed;
    }
}

// The position has a register for each thread, and a branch has its target as a source.
TEST(Engine, Dual16) {
    TZC_HW_CONFIG chip = use("unified");
    setChipFeature(chip, TZC_HW_DUAL16, true);
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), always(ztOPTION_DUAL16_MODE, 3);
    const std::string text = R"(fragment
        attribute float4 gl_Position
        attribute mediump float4 a
        output mediump float4 o = t1
        ADD t1.mp, a, gl_Position
        JMP.L end, gl_Position.x, 0.5
        MUL t1.mp.xy, t1.mp, a
        end:)";
    constexpr uint32_t kFlags = ztLINK_LIVE_RANGES | ztLINK_POSITION_PROLOGUE;
    // An instruction serves both threads if its operands have half precision. The position has
    // more, in r0 for the first thread and r1 for the second, so what reads it appears twice, as
    // t0 and t1, while the MUL appears once. Both branches lead to 5, the end of the code, since
    // two adds, two branches and the mul are 0 to 4.
    EXPECT_EQ(codeFor(text, kFlags),
              "add.t0 r3, r2, r0.hp\n"
              "add.t1 r3, r2, r1.hp\n"
              "branch.t0.lt r0.hp.x, c0.hp.x, 5\n"
              "branch.t1.lt r1.hp.x, c0.hp.x, 5\n"
              "mul r3.xy, r3, r2\n");
    EXPECT_EQ(generatesRight(parseLegacy(text).get(), kFlags), "");
    EXPECT_EQ(codeFor(R"(fragment
        attribute float4 gl_Position
        attribute mediump float gl_Position.w
        output mediump float4 o = t1
        MOV t1.mp, gl_Position.w)",
                      kFlags),
              "mov.t0 r3.hp, r0.hp\n"
              "rcp.t0 r3.hp.w, r2.x\n"
              "mov.t1 r4.hp, r1.hp\n"
              "rcp.t1 r4.hp.w, r2.x\n"
              "mov.t0 r5, r3.hp.w\n"
              "mov.t1 r5, r4.hp.w\n");

    // Whether two integers differ is told by a float, of which only the low half stays.
    EXPECT_EQ(generatesRight(parseLegacy(R"(fragment
        attribute mediump float4 a
        output mediump float4 o = t1
        MUL t2.mp, a, 9.0
        F2I i3.mp, t2.mp
        MOV t1.mp, a
        CMP.NE t4.mp.x, i3.mp.x, i3.mp.y
        CMP.Z t1.mp.x, t4.mp.x, t1.mp.x
        CMP.NZ t1.mp.x, t4.mp.x, t2.mp.z)")
                                 .get(),
                             kFlags),
              "");

    // Of registers that are given, those of high precision are pairs.
    const LegacyShaderPtr allocated = parseLegacy(R"(fragment flags(2)
        output float4 o = t4
        MOV t4, t2)");
    allocated->dual16Mode = 1;
    Generated generated(allocated.get());
    ASSERT_EQ(generated.generate(), ztSTATUS_OK);
    EXPECT_EQ(generated.text(), "mov.t0 r4.hp, r2.hp\nmov.t1 r5.hp, r3.hp\n");
    // t4 has high precision and is the pair r4 and r5, so the highest register is 5.
    EXPECT_EQ(generated.codegen.maxRegister, 5u);

    const LegacyShaderPtr placed = parseLegacy(R"(fragment flags(2)
        attribute float4 gl_Position
        attribute mediump float4 a
        output mediump float4 o = t4
        ADD t4.mp, a.mp, gl_Position)");
    placed->dual16Mode = 1;
    // Counts r0 to r4: the position has r0 and r1, a is placed in r2 below, and t4.mp is r4 alone,
    // because at half precision both threads fit into one register.
    placed->hwRegisterCount = 5;
    placed->attributes[0]->inputIndex = 0;
    placed->attributes[1]->inputIndex = 2;
    Generated behindPositions(placed.get());
    ASSERT_EQ(behindPositions.generate(), ztSTATUS_OK);
    EXPECT_EQ(behindPositions.text(), "add.t0 r4, r2, r0.hp\nadd.t1 r4, r2, r1.hp\n");
}

// A float chooses an integer of 32 bits, or one of 16 that has to be widened.
TEST(Engine, Dual16ChoosesWholeIntegers) {
    TZC_HW_CONFIG chip = use("full");
    setChipFeature(chip, TZC_HW_DUAL16, true);
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), always(ztOPTION_DUAL16_MODE, 3);
    // u.x is 70003, too large for 16 bits. The first column is chosen where a.x is 0 and -7 where
    // it is not, and base brings the outcome back into the range of a half: 70003 - 70000 = 3,
    // -70003 + 70010 = 7 and -7 + 10 = 3. The other choice in a row, such as -7 - 70000 = -70007,
    // does not fit and is marked with 0 to be passed over.
    for (const auto& [chosen, base, results] : {std::tuple{"i6.x", "70000", std::array{3.0f, 0.0f}},
                                                {"-i6.x", "-70010", {7.0f, 0.0f}},
                                                {"i6.x", "-10", {0.0f, 3.0f}}}) {
        const LegacyShaderPtr shader = parseLegacy(R"(fragment flags(2)
            attribute mediump float4 a
            uniform int4 u
            output mediump float4 o = t4
            MOV i6, u
            MOV i8.mp, -7
            CMP.Z i10.x, a.mp.x, )" + std::string(chosen) +
                                                   R"(
            CMP.NZ i10.x, a.mp.x, i8.mp.x
            SUB i10.x, i10.x, )" + base + R"(
            I2F t4.mp.x, i10.x)");
        shader->dual16Mode = 1;
        shader->hwRegisterCount = 12;
        shader->attributes[0]->inputIndex = 2;
        Generated generated(shader.get());
        ASSERT_EQ(generated.generate(), ztSTATUS_OK);
        for (const uint32_t a : {0, 1}) {
            if (!results[a]) continue;  // more than a half can hold
            for (const uint32_t thread : {0, 1}) {
                const EvalInput input = {
                    .values = {{"a", evalFloats({float(a), 0, 0, 0})}, {"u", {70003, 0, 0, 0}}}};
                const EvalResult result = generated.run(input, thread);
                EXPECT_EQ(result.error, "");
                EXPECT_EQ(result.outputs.at("o")[0].asFloat(), results[a]) << generated.text();
            }
        }
    }
}

TEST(Engine, AProductAndASumStayApartWhenAsked) {
    use("es3");
    const OptionWord split(ztOPTION_SPLIT_MAD, 1);
    // Without the option such a pair becomes one mad, as Words shows. Other fusions stay on: in
    // the second check SAT still moves into the last add.
    EXPECT_EQ(codeFor(kHead + std::string("MUL t1, a, b \n ADD t1, t1, v")),
              "mul r1, r1, r2\nadd r1, r1, c8\n");
    EXPECT_EQ(codeFor(kHead + std::string("ABS t2, a \n MUL t3, t2, b \n ADD t4, t3, v \n"
                                          "SAT t1, t4")),
              "add r1, |r1|, c11.x\nmul r1, r1, r2\nadd.sat r1, r1, c8\n");
}

// A register has 16 bits for either thread, and a load fills those of one.
TEST(Engine, Dual16LoadsAConstantForEachThread) {
    TZC_HW_CONFIG chip = use("full");
    setChipFeature(chip, TZC_HW_DUAL16, true);
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), always(ztOPTION_DUAL16_MODE, 3);
    // With a single constant register the literal finds no room: k fills c0.xyz and the address of
    // the block takes c0.w. So 0.25 goes to the start of #ConstantUBO and is loaded into r3.x once
    // for each thread, after which one mul serves both.
    ztGetHWCaps()->stageConstRegCount[ztHINTS_STAGE_FRAGMENT] = 1;
    EXPECT_EQ(codeFor(R"(fragment
        attribute mediump float4 a
        uniform mediump float3 k
        uniformblock #ConstantUBO size(16) { float4 z offset(0) }
        output mediump float4 o = t1
        ADD t2.mp, a.mp, k.mp.xyzz
        MUL t1.mp, t2.mp, 0.25)"),
              "add r2, r1, c0.hp.xyz\nload.t0.denorm r3.x, c0.hp.w, 0\n"
              "load.t1.denorm r3.x, c0.hp.w, 0\nmul r1, r2, r3.x\n");
}

// In r0 and r1 lie the positions of the two fragments, and in all other registers both have a half.
TEST(Engine, Dual16ReadsThePositionEverywhere) {
    TZC_HW_CONFIG chip = use("unified");
    setChipFeature(chip, TZC_HW_DUAL16, true);
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), always(ztOPTION_DUAL16_MODE, 3);
    // Keeps the functions below within their domains. All four values are positive, which RSQ, LOG
    // and the divisions need, and ACOS and ASIN read z and y, 0.5 and 0.75, which lie between -1
    // and 1. They also differ, so that a wrong channel shows.
    const EvalInput input = {.values = {{"gl_Position", evalFloats({2.5f, 0.75f, 0.5f, 1.25f})}}};
    for (const std::string code : {"MOV t1.mp, -p.wzyx",
                                   "RCP t1.mp, p",
                                   "RSQ t1.mp, p",
                                   "SQRT t1.mp, p",
                                   "SIN t1.mp, p",
                                   "COS t1.mp, p",
                                   "TAN t1.mp, p.zzzz",
                                   "LOG t1.mp, p",
                                   "EXP t1.mp, p",
                                   "FRAC t1.mp, p",
                                   "FLOOR t1.mp, p",
                                   "CEIL t1.mp, p",
                                   "ABS t1.mp, -p",
                                   "SIGN t1.mp, p",
                                   "SAT t1.mp, p",
                                   "ATAN t1.mp, p",
                                   "ACOS t1.mp, p.zzyy",
                                   "ASIN t1.mp, p.zzyy",
                                   "NORM t1.mp, -p.yxzw",
                                   "ADD t1.mp, p, p.yxwz",
                                   "SUB t1.mp, a, p",
                                   "MUL t1.mp, p, p.w",
                                   "MUL t1.mp, u, p",
                                   "DIV t1.mp, p, p.yxwz",
                                   "DIV t1.mp, a, p",
                                   "MOD t1.mp, p, 0.75",
                                   "MOD t1.mp, a, p",
                                   "POW t1.mp, p, 2.5",
                                   "MIN t1.mp, p, a",
                                   "MAX t1.mp, a, p",
                                   "STEP t1.mp, p, a",
                                   "STEP t1.mp, a, p",
                                   "DP2 t1.mp, p, a",
                                   "DP3 t1.mp, p, p",
                                   "DP3 t1.mp, a, p",
                                   "DP4 t1.mp, p, u",
                                   "CROSS t1.mp.xyz, p, a",
                                   "CROSS t1.mp.xyz, a, p.zxy",
                                   "SET.L t1.mp, p, a",
                                   "SET.GE t1.mp, a, p",
                                   "CMP.L t1.mp, p, 1.0",
                                   "CMP.Z t1.mp, p, a \n CMP.NZ t1.mp, p, u",
                                   "SET.LZ t1.mp, p, a \n SET.GEZ t1.mp, p, p.w",
                                   "JMP.L end, p.x, a.x \n MUL t1.mp, p, 2.0 \n end:",
                                   "KILL.L p.x, 0.0",
                                   "JMP.G end, a.x, p.y \n MOV t1.mp, p.y \n end:",
                                   "TEXLD t1.mp, s, p.xy",
                                   "MUL t2.mp, p, a \n ADD t1.mp, t2.mp, p.yzwx",
                                   "DP3 t2.mp.x, p, a \n SQRT t1.mp, t2.mp.x",
                                   "MUL t2.mp, a, u \n SUB t1.mp, t2.mp, p",
                                   "DP2 t2.mp.x, p, p \n SQRT t1.mp, t2.mp.x",
                                   "MUL t2.mp, p, 0.5 \n FRAC t1.mp, t2.mp",
                                   "SUB t2.mp, p, u \n RCP t1.mp, t2.mp"}) {
        // The cases write p for the position. The word boundaries spare the p in t1.mp, which has
        // a letter before it. In the text below, t1 starts as a copy of a, so that channels which
        // a case leaves out, as CROSS does with w, have a value to compare.
        const std::string text = std::regex_replace(code, std::regex("\\bp\\b"), "gl_Position");
        EXPECT_EQ(generatesRight(parseLegacy(R"(fragment
            attribute float4 gl_Position
            attribute mediump float4 a
            uniform float4 u
            uniform sampler2D s
            output mediump float4 o = t1
            MOV t1.mp, a
        )" + text)
                                     .get(),
                                 ztLINK_LIVE_RANGES, input),
                  "");
    }
}

// Its square is more than a half can hold.
TEST(Engine, Dual16NormalisesThePosition) {
    TZC_HW_CONFIG chip = use("unified");
    setChipFeature(chip, TZC_HW_DUAL16, true);
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), always(ztOPTION_DUAL16_MODE, 3);
    // 1000.5 * 1000.5 is 1001000.25, and the largest finite half is 65504. A dot product in half
    // precision would overflow, so the length has to be worked out in 32 bits.
    const EvalInput input = {.values = {{"gl_Position", evalFloats({1000.5f, 700.5f, 0.5f, 1})}}};
    for (const std::string channels : {"xy", "xyz", "xyzw"})
        EXPECT_EQ(generatesRight(parseLegacy(R"(fragment
            attribute float4 gl_Position
            attribute mediump float4 a
            output mediump float4 o = t1
            MOV t1.mp, a
            NORM t1.mp.)" + channels + ", gl_Position")
                                     .get(),
                                 ztLINK_LIVE_RANGES, input),
                  "");
}

// Temps are registers, the code loads the address register, and scratch lies behind them all.
TEST(Engine, RegistersThatAreGiven) {
    TZC_HW_CONFIG chip = use("es3");
    const LegacyShaderPtr shader = parseLegacy(R"(vertex flags(2)
        uniform float4 u[4]
        uniform float4 v
        uniform int n
        output float4 o = t2
        MOVA i0.y, n.x
        CROSS t2.xyz, u[1 + i0.y], v
        MOV t2.w, t1.x)");
    // The code owns r0 to r2, so scratch starts at r3. CROSS takes two of it, r3 for the result
    // and r4 for a copy of one operand at a time, which gives the count of 2 checked below. The
    // mul makes u.zxy * v.yzx, and the mad subtracts it from v.zxy * u.yzx.
    shader->hwRegisterCount = 3;
    Generated generated(shader.get());
    ASSERT_EQ(generated.generate(), ztSTATUS_OK);
    EXPECT_EQ(generated.text(),
              "movai.u32 c5.x\n"
              "mov r4, c1[a0.y]\n"
              "mul r3, r4.zxy, c4.yzx\n"
              "mov r4, c4\n"
              "mad r3, r4.zxy, c1[a0.y].yzx, -r3\n"
              "mov r2.xyz, r3\n"
              "mov r2.w, r1.x\n");
    EXPECT_EQ(shader->scratchRegisterCount, 2u);

    // With the feature off, index 129 is read from r0.x and 128 from Ext0.x, while i1 remains the
    // plain register r1.
    setChipFeature(chip, TZC_HW_VERTEX_ID_INPUTS, false);
    const LegacyShaderPtr ids = parseLegacy(R"(vertex flags(2)
        output float4 o = t2
        I2F t2.x, i129.x
        I2F t2.y, i128.x
        I2F t2.zw, i1.x)");
    ids->hwRegisterCount = 3;
    Generated withIds(ids.get());
    ASSERT_EQ(withIds.generate(), ztSTATUS_OK);
    EXPECT_EQ(withIds.text(), "i2f.s32 r2.x, r0.x\ni2f.s32 r2.y, Ext0.x\ni2f.s32 r2.zw, r1.x\n");
}

TEST(Engine, ProloguesAndEpilogues) {
    use("es3");
    // A RET in main must not skip the epilogue, so it becomes a branch to 4, where z = (z + w) *
    // c0.x begins. The conditional jump goes to the move at 3, which runs on into the same two
    // instructions.
    EXPECT_EQ(codeFor(R"(vertex
        attribute float4 a
        output float4 gl_Position = t1
        MOV t1, a
        JMP.L on, a.x, 0.0
        RET
        on:
        MOV t1.x, 1.0)",
                      ztLINK_DEPTH_RANGE),
              "mov r1, r0\n"
              "branch.lt r0.x, 0.000000, 3\n"
              "branch 4\n"
              "mov r1.x, 1.000000\n"
              "add r1.z, r1.z, r1.w\n"
              "mul r1.z, r1.z, c0.x\n");
    // Before the code, w becomes the reciprocal of r1.x, the face is inverted from vFace0.x, and y
    // of the point becomes c0.x - y. Behind it, the dot product of the colour with c0.x is
    // compared with c0.y, and a smaller one kills the fragment.
    EXPECT_EQ(codeFor(R"(fragment
        attribute float4 gl_Position
        attribute float gl_Position.w
        attribute bool gl_FrontFacing
        attribute float2 gl_PointCoord
        output float4 gl_Color = t1
        ADD t1.xyz, gl_Position, gl_PointCoord.xyy
        I2F t1.w, gl_FrontFacing.x)",
                      ztLINK_POSITION_PROLOGUE | ztLINK_FRONT_FACING_PROLOGUE |
                          ztLINK_POINT_COORD_PROLOGUE | ztLINK_FRAGMENT_POST_PASS),
              "mov r3, r0\n"
              "rcp r3.w, r1.x\n"
              "set.not.s32 r1.y, vFace0.x\n"
              "add r2.y, c0.x, -r2.y\n"
              "add r4.xyz, r3, r2.xy\n"
              "i2f.s32 r4.w, r1.y\n"
              "dp4 r4.w, r4, c0.x\n"
              "texkill.lt r4, r4.w, c0.y\n");
}

// The depth lands in r0.z, over the position; that of the subsamples behind all other registers.
TEST(Engine, BuiltInsOfAFragment) {
    use("full");
    // The position is copied to r1 first, because r0.z is overwritten with 0.5 before t2 reads
    // gl_Position.z. t2 itself goes to r4, behind the r3 of t3.
    EXPECT_EQ(codeFor(R"(fragment
        attribute float4 gl_Position
        attribute bool gl_HelperInvocation
        output float gl_Depth = t1
        output float4 "#Subsample_Depth" = t2
        output float4 o = t3
        MOV t1.x, 0.5
        MOV t2, gl_Position.z
        I2F t3.x, gl_HelperInvocation.x
        MOV t3.y, t2.w)"),
              "mov r1, r0\n"
              "set.hlp.s32 r2.x\n"
              "mov r0.z, 0.500000\n"
              "mov r4, r1.z\n"
              "i2f.s32 r3.x, r2.x\n"
              "mov r3.y, r4.w\n");
}

TEST(Engine, FacesHelpersAndColoursThatNeedNoPrologue) {
    use("full");
    const std::tuple<const char*, uint32_t, const char*> cases[] = {
        {"\n attribute float gl_FrontFacing\n output float4 gl_Color = t1\n"
         "MOV t1, gl_FrontFacing.x",
         ztLINK_FRONT_FACING_PROLOGUE, "set.not r1.x, vFace0.x\nmov r2, r1.x\n"},
        {"\n attribute bool gl_HelperInvocation\n output int4 o = t1\n"
         "SET.EQ i1, gl_HelperInvocation.x, 1",
         0, "set.hlp.s32 r1.x\nset.hlp.s32 r2, r1.x, c0.x\n"},
        // Only one colour is blended, and so killed when it adds nothing.
        {"\n attribute float4 a\n output float4 gl_Color[2] = t1\n MOV t1, a\n MOV t2, a.yxwz",
         ztLINK_FRAGMENT_POST_PASS, "mov r2, r1\nmov r1, r1.yxwz\n"}};
    // In the last case there are two colours, so the dp4 and texkill that the same flag brings in
    // ProloguesAndEpilogues are absent. a is copied to r2 first because r1, where it arrived, then
    // takes the second colour.
    for (const auto& [text, flags, expected] : cases)
        EXPECT_EQ(codeFor("fragment" + std::string(text), ztLINK_LIVE_RANGES | flags), expected);

    // One front end finds the face in y.
    const LegacyShaderPtr shader = parseLegacy(R"(fragment language(DX)
        attribute float gl_FrontFacing
        output float4 o = t1
        MOV t1, gl_FrontFacing.x)");
    for (const auto& [version, expected] :
         {std::pair{2, "mov r1, vFace0.x\n"}, {3, "mov r1, vFace0.y\n"}}) {
        // The one thing that changes between the two rounds; the same shader goes through a new
        // Generated each time.
        shader->compilerVersion = version;
        Generated generated(shader.get());
        ASSERT_EQ(generated.generate(), ztSTATUS_OK);
        EXPECT_EQ(generated.text(), expected);
    }
}

// A register holds what the format says, whatever the target is taken for.
TEST(Engine, AnImageIsReadByItsFormat) {
    use("full");
    for (const auto& [format, type] : {std::pair{ztIMAGE_DEFAULT, ".f32 "},
                                       {ztIMAGE_RGBA32F, ".f32 "},
                                       {ztIMAGE_RGBA8_SNORM, ".f32 "},
                                       {ztIMAGE_RGBA32I, ".s32 "},
                                       {ztIMAGE_R32I, ".s32 "},
                                       {ztIMAGE_RGBA32UI, ".u32 "},
                                       {ztIMAGE_R32UI, ".u32 "}}) {
        const LegacyShaderPtr shader = parseLegacy(
            kHead + std::string("uniform image2D p \n MOV i2.xy, 0 \n IMAGE_RD t1, p, i2.xy"));
        // The image is declared behind the uniforms of kHead, so it is the last. t1 is a float4
        // throughout, yet the type in the load has to follow the format set here.
        shader->uniforms[shader->uniformCount - 1]->imageTexelFormat = format;
        Generated generated(shader.get());
        EXPECT_EQ(generated.generate(), ztSTATUS_OK);
        EXPECT_NE(generated.text().find(std::string("img_load.skpHp") + type), std::string::npos)
            << format << generated.text();
    }
}

// Without integers a truncated float stays one, also as an index.
TEST(Engine, AnIndexWithoutIntegers) {
    use("basic");
    // F2I cuts 2.75 to 2, so u[2] is the right answer. Rounded to the nearest on the way to the
    // address register, the value would lead to u[3].
    EXPECT_EQ(generatesRight(parseLegacy(R"(vertex client(3) version(1, 1)
        uniform float4 u[4]
        uniform float at = (2.75)
        output float4 o = t1
        F2I i2.x, at.x
        MOV t1, u[i2.x])")
                                 .get()),
              "");
}

TEST(Engine, TellsWhereTempsGo) {
    use("full");
    const LegacyShaderPtr shader = parseLegacy(kHead + std::string(R"(
        MOV t1, a
        again:
        JMP.L later, t1.x, 0.0
        MOV t2.xy, b
        later:
        ADD t1.xy, t1, t2
        JMP.L again, t1.y, 1.0)"));
    const OptionWord verbose(ztOPTION_DUMP_CODEGEN_VERBOSE, 1);
    Generated generated(shader.get());
    hepTestCaptureConsole();
    EXPECT_EQ(generated.generate(), ztSTATUS_OK);
    const std::string printed = hepTestTakeConsole();
    // Instructions count from 0, so the loop reaches from 1 to the jump at 4. t2 is read at 3, but
    // a pass that jumps over its MOV reads what an earlier pass left. It therefore keeps its
    // register up to 4 and gets it at the head of the loop. t1 is the output and has -1 for its
    // last use.
    EXPECT_EQ(printed.substr(printed.find("temp(1)")),
              "temp(1).xyzw assigned to register r1.xyzw (last use -1)\n"
              "allocate registers at loop/func head 1\n"
              "temp(2).xy assigned to register r3.xyyy (last use 4)\n"
              "end of allocate registers at loop/func head 1\n");
}

TEST(Constants, AreFoundInsideOneEntry) {
    ztCODEGEN codegen{};
    ASSERT_EQ(codegen.constantImage.grow(2), ztSTATUS_OK);
    _ztCG_MarkRegisterMap(codegen.constantImage, ztSL_ENABLE_XYZW, ztCG_FREE);
    // Packs the outcome into one number, with the register from bit 8 up and two bits for each
    // component of the swizzle below, the first one lowest. 0x0f9 is register 0 with y, z, w, w. A
    // failure comes back as its status. The calls fill the same image, so their order matters.
    const auto place = [&](std::vector<uint32_t> values) {
        ztCG_CONSTANT found;
        const ztSTATUS status = _ztCG_AllocConstant(
            &codegen, tzc::sl::firstComponents(values.size()), values.data(), &found);
        return status ? status : int(found.reg << 8 | found.swizzle);
    };
    EXPECT_EQ(place({5}), 0x000);
    EXPECT_EQ(place({6, 7, 8}), 0x0f9);  // yzww
    // 7 lies at z inside the entry made for 6, 7, 8, so no new room is taken, nor for 7, 8 next.
    EXPECT_EQ(place({7}), 0x0aa);
    EXPECT_EQ(place({7, 8}), 0x0fe);
    EXPECT_EQ(place({9}), 0x100);
    // 5 and 6 are neighbours in register 0 but came from two allocations, so they do not count as
    // a pair. New copies go to y and z behind the 9, which leaves one component, too few for 1 and
    // 2.
    EXPECT_EQ(place({5, 6}), 0x1a9);
    EXPECT_EQ(place({1, 2}), ztSTATUS_LIMIT_EXCEEDED);
}

TEST(Registers, FirstFit) {
    ztCODEGEN_REGISTER map[4];
    _ztCG_MarkRegisterMap(map, ztSL_ENABLE_XYZW, ztCG_FREE);
    // Returns the register above four bits of mask, from 1 for x to 8 for w, or -1 for a failure.
    // The requests share one map, so each depends on those before it.
    const auto take = [&](ztCG_REQUEST request) {
        ztCG_PLACE place;
        return tzc::failed(_ztCG_AllocRegister(map, request, &place))
                   ? -1
                   : int(place.reg << 4 | place.enable);
    };
    EXPECT_EQ(take({.type = ztTYPE_FLOAT, .mark = 7}), 0x01);
    EXPECT_EQ(take({.type = ztTYPE_FLOAT}), 0x02);
    // r0 has z and w left, so three components go to r1.xyz, and the next pair fills r0.zw. The
    // aligned scalar has to begin at x and passes r1.w by for r2.x. Three rows need one component
    // in successive registers, and w is free in r1, r2 and r3.
    EXPECT_EQ(take({.type = ztTYPE_FLOAT_X3}), 0x17);
    EXPECT_EQ(take({.type = ztTYPE_FLOAT_X2}), 0x0c);
    EXPECT_EQ(take({.type = ztTYPE_FLOAT, .isAligned = true}), 0x21);
    EXPECT_EQ(take({.type = ztTYPE_FLOAT, .rows = 3}), 0x18);
    // r0.x was taken with mark 7. As 7 is among the dying, its place may be used again.
    EXPECT_EQ(take({.type = ztTYPE_FLOAT, .dying = {7, 8}}), 0x01);
    // Whoever debugs is told of each shortage: no place, and more than there is.
    hepTestChip().userDebug = 1;
    // No register has four free components by now, since r3 lacks w and r2 lacks x and w. Five
    // rows are more than the map of four has at all.
    for (const uint32_t rows : {1, 5}) {
        hepTestCaptureConsole();
        EXPECT_EQ(take({.type = ztTYPE_FLOAT_X4, .rows = rows}), -1);
        EXPECT_EQ(hepTestTakeConsole(), "Error: Not enough register memory\n") << rows;
    }
    hepTestChip().userDebug = 0;
}

}  // namespace
