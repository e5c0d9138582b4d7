// What the longer patterns compute, against the C library; and texture loads in all their forms.
#include <numbers>

#include "generated.h"

namespace {

// The x of what the code gives for a in x and b in y.
class Function {
  public:
    // Parses the given lines behind a fixed header and generates their code at once, so the chip,
    // level and features must be set before a Function is made. The code under test finds its
    // operands in u.x and u.y and leaves its result in t1.x.
    explicit Function(const std::string& code)
        : shader_(parseLegacy("fragment \n uniform float4 u \n output float4 o = t1 \n" + code)),
          generated_(shader_.get()) {
        EXPECT_EQ(generated_.generate(), ztSTATUS_OK) << code;
    }
    // Feeds raw 32-bit patterns to code that was generated once, so calls are cheap to repeat and
    // integers, halves and floats pass through the same door.
    uint32_t bits(uint32_t a, uint32_t b = 0) const {
        const EvalResult result = generated_.run({.values = {{"u", {a, b, 0, 0}}}});
        EXPECT_EQ(result.error, "");
        return result.outputs.at("o")[0].bits;
    }
    float operator()(float a, float b = 0) const {
        return std::bit_cast<float>(bits(std::bit_cast<uint32_t>(a), std::bit_cast<uint32_t>(b)));
    }

  private:
    // Declared before generated_, which is built from its pointer and goes on using the shader in
    // run().
    LegacyShaderPtr shader_;
    Generated generated_;
};

TEST(Functions, AreAsGoodAsTheirSeries) {
    // TAN has two rows to step over its pole near 1.5708: one ends at 1.5, the next starts at 1.7
    // and stops short of the pole near 4.712. POW gets a negated base with an even power, so its
    // reference is simply a * a.
    const struct {
        const char* code;
        double (*exact)(double);
        double low, high, error;  // relative to the result where that is above 1
    } functions[] = {
        {"SIN t1.x, u.x", std::sin, -20, 20, 2e-5},
        {"COS t1.x, u.x", std::cos, -20, 20, 2e-3},
        {"TAN t1.x, u.x", std::tan, -1.5, 1.5, 3e-5},
        {"TAN t1.x, u.x", std::tan, 1.7, 4.5, 3e-5},
        {"ASIN t1.x, u.x", std::asin, -1, 1, 4e-5},
        {"ACOS t1.x, u.x", std::acos, -1, 1, 4e-5},
        {"ATAN t1.x, u.x", std::atan, -30, 30, 4e-5},
        {"LOG t1.x, u.x", std::log2, 0.01, 100, 1e-6},
        {"EXP t1.x, u.x", std::exp2, -10, 10, 1e-6},
        {"SQRT t1.x, u.x", std::sqrt, 0, 100, 1e-6},
        {"FLOOR t1.x, u.x", std::floor, -5, 5, 0},
        {"CEIL t1.x, u.x", std::ceil, -5, 5, 1e-7},
        {"POW t1.x, -u.x, 2.0", [](double a) { return a * a; }, 0.1, 9, 2e-6},
        {"MOD t1.x, u.x, 1.5", [](double a) { return a - 1.5 * std::floor(a / 1.5); }, 0.01, 9,
         2e-6},
    };
    for (const char* chip : {"basic", "es3", "unified"}) {
        useChip(chip);
        useLevel(ztNURCG_LEGACY);
        ztHW_SetFeature(ztGetHWCaps(), TZC_HW_INTEGER, true);  // for the version of the text
        for (const auto& [code, exact, low, high, error] : functions) {
            const Function function(code);
            double worst = 0;
            // Both ends are included: for SIN the 201 points run from -20 to 20 in steps of 0.2.
            for (uint32_t step = 0; step <= 200; ++step) {
                // Rounded to float first, and the reference is then computed from the rounded
                // value, so the rounding of the input does not count as an error of the code.
                const float a = low + (high - low) * step / 200;
                // Where the exact result is below 1 the plain difference counts. EXP at 10 gives
                // 1024, so its bound of 1e-6 allows to be off by about 0.001 there.
                const double off =
                    std::fabs(function(a) - exact(a)) / std::max(1.0, std::fabs(exact(a)));
                if (!(off <= worst)) worst = off;
            }
            EXPECT_LE(worst, error) << code << " on " << chip;
        }
    }
}

TEST(Functions, AWholeQuotientIsNotRoundedDown) {
    useChip("small");
    const Function quotient("RCP t2.x, u.y \n MUL t3.x, u.x, t2.x \n FLOOR t1.x, t3.x");
    // The largest dividend is 1000 * 59 = 59000, which a float holds exactly, so what can go wrong
    // lies in the reciprocal and the product. A product a hair below 49 would be floored to 48,
    // and the test wants 49.
    for (uint32_t b = 1; b < 60; ++b)
        for (const uint32_t q : {0, 1, 2, 7, 49, 1000}) EXPECT_EQ(quotient(q * b, b), q) << b;
}

TEST(Functions, HalvesByTheirBits) {
    TZC_HW_CONFIG chip = useChip("small");
    setChipFeature(chip, TZC_HW_IMMEDIATES, false);
    // narrow writes a half, widen reads a register declared as half, and named reads a plain
    // register that just the last operand calls half.
    const Function narrow("CONV t1.half.x, u.x, float"), widen("CONV t1.x, u.half.x, half"),
        named("CONV t1.x, u.x, half");  // whatever the uniform is declared as
    // Values that a half holds exactly, so they must survive in both directions. 65504 is the
    // largest finite half and 0x1p-14 the smallest normal one.
    const std::pair<float, uint32_t> exact[] = {
        {0, 0},          {1, 0x3c00},       {-2.5f, 0xc100},
        {65504, 0x7bff}, {0x1p-14f, 0x400}, {-INFINITY, 0xfc00}};
    for (const auto& [value, half] : exact) {
        EXPECT_EQ(narrow.bits(std::bit_cast<uint32_t>(value)), half) << value;
        EXPECT_EQ(widen.bits(half), std::bit_cast<uint32_t>(value)) << value;
        EXPECT_EQ(named.bits(half), std::bit_cast<uint32_t>(value)) << value;
    }
    // Rounding goes to nearest, ties to even: 0x1.002p0 lies midway between 0x3c00 and 0x3c01 and
    // goes down, 0x1.006p0 midway between 0x3c01 and 0x3c02 and goes up. 65519 is just under the
    // midpoint 65520 and stays finite. -0x1.fp-15 becomes the subnormal 992 * 2^-24, which is
    // 0x3e0 with the sign.
    const std::pair<float, uint32_t> beyond[] = {
        {1e-10f, 0},     {-0x1.fp-15f, 0x83e0}, {0x1.002p0f, 0x3c00}, {0x1.006p0f, 0x3c02},
        {65519, 0x7bff}, {65536, 0x7c00},       {-1e20f, 0xfc00},     {NAN, 0x7e00}};
    for (const auto& [value, half] : beyond)
        EXPECT_EQ(narrow.bits(std::bit_cast<uint32_t>(value)), half) << value;
    // The largest subnormal half, 1023 * 2^-24, must become a normal float.
    EXPECT_EQ(widen.bits(0x83ff), std::bit_cast<uint32_t>(-0x1.ff8p-15f));
    EXPECT_TRUE(std::isnan(std::bit_cast<float>(widen.bits(0x7e00))));
}

// What is too small or too large for a type becomes the last value on its side.
TEST(Functions, SaturatingConversionsStopAtBothEnds) {
    const struct {
        const char* format;
        int64_t low, high;
    } targets[] = {{"char", INT8_MIN, INT8_MAX},
                   {"uchar", 0, UINT8_MAX},
                   {"short", INT16_MIN, INT16_MAX},
                   {"ushort", 0, UINT16_MAX}};
    for (const char* chip : {"small", "unified", "full"}) {
        useChip(chip);
        useLevel(ztNURCG_LEGACY);
        for (const auto& [format, low, high] : targets) {
            const std::string target = std::string("CONV.SAT t1.") + format + ".x, ";
            const Function fromFloat(target + "u.x, float"), fromInt(target + "u.int.x, int");
            // The bits above the narrow type are left out of the comparison. For char, -129 is
            // clamped to -128 and compared as 0x80.
            const uint32_t mask = high > UINT8_MAX || low < INT8_MIN ? 0xffff : 0xff;
            // Both neighbours of each end and values far outside. They are all small enough for a
            // float to hold exactly, so the float and the integer source get the same number.
            for (const int64_t value : {low - 1000, low - 1, low, low + 1, int64_t{5}, high - 1,
                                        high, high + 1, high + 1000}) {
                const uint32_t wanted = std::clamp(value, low, high) & mask;
                EXPECT_EQ(fromFloat.bits(std::bit_cast<uint32_t>(float(value))) & mask, wanted)
                    << format << " " << value << " on " << chip;
                EXPECT_EQ(fromInt.bits(value) & mask, wanted)
                    << format << " " << value << " on " << chip;
            }
        }
    }
}

// The evaluators' textures depend on the sampler and on every operand of a read.
TEST(Textures, EveryLoadWithEveryModifier) {
    const struct {
        const char *opcode, *sampler, *coordinate;
    } loads[] = {
        {"TEXLD", "flat[1]", "c.xyyy"},      {"TEXLD", "flat[i5.x]", "c.zwww"},
        {"TEXLD", "cube", "c.xyzz"},         {"TEXLDP", "flat[2]", "c.xyzz"},
        {"TEXLDP", "flat[0]", "c.xyzw"},     {"TEXLDPCF", "depth", "c.xyzz"},
        {"TEXLD", "depth", "c.yxww"},        {"TEXLDPCF", "layers", "c.xyzw"},
        {"TEXLDPCFPROJ", "depth", "c.xyzw"},
    };
    for (const std::string chip : {"es3", "full"}) {
        for (const std::string stage : {"vertex", "fragment"}) {
            for (const std::string modifier : {"", "TEXBIAS", "TEXLOD", "TEXGRAD"}) {
                // A vertex shader has no neighbouring pixels whose level a bias could shift. With
                // these left out, twelve combinations of chip, stage and modifier remain for each
                // of the nine loads.
                if ((modifier == "TEXBIAS" && stage == "vertex") ||
                    (modifier == "TEXGRAD" && chip == "es3"))
                    continue;
                for (const auto& [opcode, sampler, coordinate] : loads) {
                    useChip(chip);
                    std::string text = stage + R"(
                        attribute float4 c
                        uniform float4 d
                        uniform sampler2D flat[3]
                        uniform samplerCubic cube
                        uniform sampler2DShadow depth
                        uniform sampler2DArrayShadow layers
                        output float4 o = t1
                        MOV i5.x, 2
                        ADD t2.x, c.x, d.x
                    )";
                    // The gradients are two operands without a sampler, while the other modifiers
                    // name the sampler of the load that follows and take one scalar.
                    if (modifier == "TEXGRAD")
                        text += "TEXGRAD d.xyz, d.wzy\n";
                    else if (!modifier.empty())
                        text += modifier + " " + sampler + ", d.y\n";
                    // t2.x is computed before the read and put out after it, so a read that
                    // overwrites its register shows up in t1.z.
                    text += std::string(opcode) + " t3.xy, " + sampler + ", " + coordinate +
                            "\n MOV t1.xy, t3.xy \n MOV t1.z, t2.x";
                    // Four different values, so a wrong channel shows. None is zero, since the
                    // projective loads divide by the last one: 0.9 for xyzw, 0.45 for xyzz.
                    const EvalInput input = {
                        .values = {{"c", evalFloats({0.3f, 0.7f, 0.45f, 0.9f})}}};
                    EXPECT_EQ(generatesRight(parseLegacy(text).get(), ztLINK_LIVE_RANGES, input),
                              "")
                        << chip;
                }
            }
        }
    }
}

}  // namespace
