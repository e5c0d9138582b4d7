// The expansions of functions and of division, down to machine forms, against the math library.
#include <cmath>
#include <numbers>
#include <random>

#include "lower/lowering.h"
#include "lower/patterns/common.h"

using namespace tzc;

namespace {

// Evaluates the shader on raw 32-bit words and returns the channels of its output d, so the shader
// must declare d. Shaders that read only a can leave b at its zeros.
std::vector<EvalWord> resultFor(NUR_Shader* shader, std::vector<uint32_t> a,
                                std::vector<uint32_t> b = {0, 0, 0, 0}) {
    const EvalResult result = evaluate(shader, {.values = {{"a", a}, {"b", b}}});
    EXPECT_EQ(result.error, "");
    return result.outputs.at("d");
}

constexpr char kFloats[] = "vec4 uniform a; vec4 uniform b; vec4 out d;";

struct Function {
    const char* code;
    // Gets the sample after its rounding to float, so that rounding is not counted as an error of
    // the shader.
    double (*exact)(double);
    double from, to;
    double tolerance;  // of values up to 1; of larger ones in proportion
    // Points that the even steps would miss, such as infinities or values just beside a jump.
    std::vector<float> alsoAt = {};
};

// The largest error over the range.
double errorOf(NUR_Shader* shader, const Function& function) {
    // Both ends are included, which makes 201 points after those of alsoAt.
    constexpr int kSteps = 200;
    std::vector<float> points = function.alsoAt;
    for (int i = 0; i <= kSteps; ++i) {
        points.push_back(
            static_cast<float>(function.from + (function.to - function.from) * i / kSteps));
    }
    double worst = 0;
    for (size_t i = 0; i < points.size(); i += 4) {
        // Four points are evaluated at once. Past the end the last point is repeated: with 201
        // points, the final group holds point 200 four times.
        const auto at = [&](size_t channel) {
            return points[std::min(i + channel, points.size() - 1)];
        };
        const auto result = resultFor(shader, evalFloats({at(0), at(1), at(2), at(3)}));
        for (size_t channel = 0; channel < 4; ++channel) {
            const double exact = function.exact(at(channel)), value = result[channel].asFloat();
            // Also lets equal infinities pass, whose difference would be NaN.
            if (value == exact) continue;
            // Absolute up to 1 and relative above: for 10 to the power 2.5, about 316.2, a
            // tolerance of 1e-5 allows an error of about 0.003.
            const double error = std::fabs(value - exact) / std::max(1.0, std::fabs(exact));
            // std::max(worst, NaN) would return worst and lose the NaN, so it is turned into
            // infinity, which no later point can lower.
            worst = std::isnan(error) ? INFINITY : std::max(worst, error);
        }
    }
    return worst;
}

TEST(Accuracy, FunctionsOnEveryKindOfChip) {
    constexpr double kPi = std::numbers::pi;
    // A tolerance of 0 demands the exact result, as for FLOOR, CEIL and FIX.
    const Function functions[] = {
        {"SIN d, a", std::sin, -kPi, kPi, 1e-5},
        {"SIN d, a", std::sin, -100, 100, 3e-5},
        {"COS d, a", std::cos, -kPi, kPi, 1e-5},
        {"TAN d, a", std::tan, -1.5, 1.5, 1e-4},
        {"ASIN d, a", std::asin, -1, 1, 4e-5, {0.5f, 0.500001f, -0.999999f}},
        {"ACOS d, a", std::acos, -1, 1, 4e-5},
        {"ATAN d, a", std::atan, -8, 8, 3e-5, {1, -1, 1e20f, INFINITY, -INFINITY}},
        {"SQRT d, a", std::sqrt, 0, 100, 1e-6, {INFINITY}},
        {"LOG2 d, a", std::log2, 0.01, 100, 1e-6},
        {"POW d, a, 2.5", [](double x) { return std::pow(x, 2.5); }, 0, 10, 1e-5},
        {"FLOOR d, a", std::floor, -5, 5, 0, {-0.0001f, 1e9f}},
        {"CEIL d, a", std::ceil, -5, 5, 0, {0.0001f, -1e9f}},
        {"FIX d, a", std::trunc, -5, 5, 0},
        {"MOD d, a, 0.75", [](double x) { return x - 0.75 * std::floor(x / 0.75); }, -5.01, 5,
         1e-5},
        {"REM d, a, 0.75", [](double x) { return std::fmod(x, 0.75); }, -5.01, 5, 1e-5},
    };
    // Each pass turns on the features numbered up to newest, and 0 stands for none of them. The
    // unary plus makes the enumerators integers, so that the list has a single type.
    for (uint32_t newest :
         {0, +TZC_HW_FLOOR_CEIL_SIGN, +TZC_HW_SQRT_SIN_COS, +TZC_HW_DIV_TRIG_PI}) {
        TZC_HW_CONFIG chip = useChip();
        for (uint32_t feature : {TZC_HW_FLOOR_CEIL_SIGN, TZC_HW_SQRT_SIN_COS, TZC_HW_DIV_TRIG_PI}) {
            setChipFeature(chip, feature, feature <= newest);
        }
        for (const Function& function : functions) {
            // Lowering rewrites the shader in place, so each function on each chip starts from a
            // new one.
            const ShaderPtr shader = shaderWith(kFloats, function.code);
            Compiler compiler(shader.get(), chip);
            ASSERT_EQ(lowerToMachine(compiler), "");
            EXPECT_LE(errorOf(shader.get(), function), function.tolerance)
                << function.code << " up to feature " << newest;
        }
    }
}

// No application is listed for these patterns, so their rows are run without the predicates.
TEST(Accuracy, PreciseTrigonometryOfLargeAngles) {
    const Function functions[] = {
        {"SIN d, a", std::sin, -1e5, 1e5, 2e-6},
        {"COS d, a", std::cos, -1e5, 1e5, 2e-6},
        {"TAN d, a", std::tan, -1.5, 1.5, 1e-5, {1000, 5e4, -400, 362}},
    };
    // Puts a match for any opcode in front of the replacement of the first listed row. Opcodes
    // without patterns get their empty list back, as there is no first row to read.
    const auto choose = [](TZC_PATTERN_CONTEXT*, NUR_Inst* inst) {
        using namespace notation;
        static constexpr TZC_PATTERN kAny = {{match(kAnyOpcode, o1, o2)}};
        // Static because the returned list is built from its address. Every call overwrites it, so
        // a list serves only until the next call.
        static TZC_PATTERN pattern;
        const PatternList list = functionPatterns(inst->opcode);
        if (list.empty()) return list;
        pattern = {kAny.match, list[0].replacement};
        return PatternList(&pattern, 1);
    };
    const TZC_HW_CONFIG chip = useChip("trigonometry-in-pi");
    for (const Function& function : functions) {
        const ShaderPtr shader = shaderWith(kFloats, function.code);
        TZC_LOWER_CONTEXT context;
        tzcLOWER_InitContext(shader.get(), &context, &chip, &shader->pool.mm);
        ASSERT_EQ(runPatternSet(&context, nullptr, choose, hasOpcode), TZC_OK);
        // Shows that the intended replacement was put in, which a small error alone would not
        // prove.
        EXPECT_EQ(instsOfMain(shader.get(), NUR_OP_MULLO).size(), 1u);
        EXPECT_LE(errorOf(shader.get(), function), function.tolerance) << function.code;
    }
}

TEST(Accuracy, IntegerDivisionIsExact) {
    // Edges of 16, 24, 31 and 32 bits; 0x1000001 is the first integer that a float cannot hold,
    // and 0xfffffff9 is -7 when signed.
    std::vector<uint32_t> numbers = {0,          1,          2,          3,         7,
                                     0xffff,     0x10001,    0xffffff,   0x1000001, 0x7fffffff,
                                     0x80000000, 0x80000001, 0xfffffff9, 0xffffffff};
    std::mt19937 random(1);
    // The random shift of 0 to 31 spreads the sizes, which unshifted words would leave mostly near
    // 32 bits. The fixed seed repeats the same numbers in each run.
    for (int i = 0; i < 22; ++i) numbers.push_back(random() >> (random() % 32));

    for (const bool isSigned : {false, true}) {
        const ShaderPtr shader =
            shaderWith(isSigned ? "ivec4 uniform a; ivec4 uniform b; ivec4 out d;"
                                : "uvec4 uniform a; uvec4 uniform b; uvec4 out d;",
                       "DIV d.x, a.x, b.x \n MOD d.y, a.x, b.x");
        Compiler compiler(shader.get());
        ASSERT_EQ(lowerToMachine(compiler), "");
        // With no DIV left, the results come from the expansion and not from the evaluator's own
        // division.
        ASSERT_TRUE(instsOfMain(shader.get(), NUR_OP_DIV).empty());
        for (const uint32_t a : numbers) {
            for (const uint32_t b : numbers) {
                // In 64 bits, -2147483648 / -1 does not overflow; its quotient 2147483648 is then
                // cut to the bits 0x80000000, with remainder 0.
                const int64_t x = isSigned ? int64_t{static_cast<int32_t>(a)} : int64_t{a};
                const int64_t y = isSigned ? int64_t{static_cast<int32_t>(b)} : int64_t{b};
                // Division by zero is pinned too: 7 / 0 gives 7 unsigned and 0 signed, and the
                // remainder is 7 in both.
                const int64_t quotient = y ? x / y : isSigned ? 0 : x;
                const auto result = resultFor(shader.get(), {a}, {b});
                ASSERT_EQ(result[0].bits, static_cast<uint32_t>(quotient)) << x << " / " << y;
                ASSERT_EQ(result[1].bits, static_cast<uint32_t>(x - quotient * y))
                    << x << " % " << y;
            }
        }
    }
}

TEST(Accuracy, HalvesByTheirBits) {
    TZC_HW_CONFIG chip = useChip("opencl");
    setChipFeature(chip, TZC_HW_EXTENDED_INSTS, false);
    // Lowers one conversion and checks that no CONV remains. The rounding is a suffix of the
    // destination, as in "CONVERT d.rtz, a".
    const auto lowered = [&](const char* declarations, const std::string& rounding = "") {
        ShaderPtr shader = shaderWith(declarations, "CONVERT d" + rounding + ", a");
        Compiler compiler(shader.get(), chip);
        EXPECT_EQ(lowerToMachine(compiler), "");
        EXPECT_TRUE(instsOfMain(shader.get(), NUR_OP_CONV).empty());
        return shader;
    };
    const ShaderPtr toHalf = lowered("float uniform a; half out d;");
    const ShaderPtr toFloat = lowered("half uniform a; float out d;");
    // Works on bits, so that -0 and 0 differ and a NaN can be compared; a half takes the low 16
    // bits.
    const auto convert = [](const ShaderPtr& shader, uint32_t bits) {
        return resultFor(shader.get(), {bits})[0].bits;
    };
    // Values that a half holds exactly, from the smallest normal one, 0x1p-14, to the largest
    // finite one, 65504.
    constexpr std::pair<float, uint32_t> kBothWays[] = {
        {0.0f, 0},       {-0.0f, 0x8000},    {1.0f, 0x3c00},     {-2.5f, 0xc100},
        {65504, 0x7bff}, {0x1p-14f, 0x0400}, {INFINITY, 0x7c00}, {-INFINITY, 0xfc00}};
    for (const auto& [value, half] : kBothWays) {
        EXPECT_EQ(convert(toHalf, std::bit_cast<uint32_t>(value)), half) << value;
        EXPECT_EQ(convert(toFloat, half), std::bit_cast<uint32_t>(value)) << value;
    }
    // Without a suffix, rounding is to nearest with ties to even: 0x1.002p0 lies midway between
    // 0x3c00 and 0x3c01 and goes to 0x3c00, while 0x1.006p0 goes up to 0x3c02. 65519 is just below
    // the midpoint 65520, where infinity begins.
    constexpr std::pair<float, uint32_t> kLossy[] = {
        {1.0009f, 0x3c01}, {0x1.002p0f, 0x3c00}, {0x1.006p0f, 0x3c02},
        {65519, 0x7bff},   {70000, 0x7c00},      {5e-5f, 0x0347},
        {0x1p-25f, 0},     {1e-20f, 0},          {NAN, 0x7e00}};
    for (const auto& [value, half] : kLossy) {
        EXPECT_EQ(convert(toHalf, std::bit_cast<uint32_t>(value)), half) << value;
    }
    // Overflow and underflow follow the direction: .rtp takes 70000 to infinity but -70000 only to
    // -65504, and raises 1e-20 to the smallest subnormal, 1. Infinities stay infinite even under
    // .rtz.
    struct {
        const char* rounding;
        std::vector<std::pair<float, uint32_t>> results;
    } const kDirected[] = {
        {".rtz",
         {{1.0009f, 0x3c00},
          {-1.0009f, 0xbc00},
          {70000, 0x7bff},
          {-70000, 0xfbff},
          {INFINITY, 0x7c00},
          {std::bit_cast<float>(0x7f800001), 0x7e00}}},
        {".rtp",
         {{1.0009f, 0x3c01},
          {-1.0009f, 0xbc00},
          {70000, 0x7c00},
          {-70000, 0xfbff},
          {65504, 0x7bff},
          {1e-20f, 1},
          {-1e-20f, 0x8000},
          {NAN, 0x7e00}}},
        {".rtn",
         {{1.0009f, 0x3c00},
          {-1.0009f, 0xbc01},
          {70000, 0x7bff},
          {-70000, 0xfc00},
          {-0.0f, 0x8000},
          {1e-20f, 0},
          {-1e-20f, 0x8001},
          {-INFINITY, 0xfc00}}},
    };
    for (const auto& [rounding, results] : kDirected) {
        const ShaderPtr shader = lowered("float uniform a; half out d;", rounding);
        for (const auto& [value, half] : results)
            EXPECT_EQ(convert(shader, std::bit_cast<uint32_t>(value)), half) << value << rounding;
    }
    // The largest negative subnormal in magnitude, -1023 * 2^-24, is a normal float, so its
    // leading bit must be found and the exponent adjusted.
    EXPECT_EQ(convert(toFloat, 0x83ff), std::bit_cast<uint32_t>(-0x1.ff8p-15f));
    EXPECT_TRUE(std::isnan(std::bit_cast<float>(convert(toFloat, 0x7e00))));
}

}  // namespace
