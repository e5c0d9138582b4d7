// The functions of the GLSL libraries, as machine code, against their published formulas. Each goes
// through both doors: as an intrinsic of NUR, and as a function that a legacy shader declares.
#include <cmath>
#include <cstring>
#include <random>

#include "bed/half.h"
#include "bed/legacy/program.h"
#include "frontend/glsl_run.h"
#include "legacy.h"

namespace {

using Words = std::array<uint32_t, 4>;
using Arguments = std::array<Words, 4>;  // a, b, c and d

// Expected values are computed in double and rounded to float once, here.
uint32_t bitsOf(double value) {
    return std::bit_cast<uint32_t>(static_cast<float>(value));
}
float floatOf(uint32_t bits) {
    return std::bit_cast<float>(bits);
}

// One line of the tables below: an expression in GLSL and a function that computes the same on the
// CPU. expectRight calls `expected` for each channel with all four arguments, and the result is
// always bits, so floats pass through bitsOf.
struct Case {
    // Of the vec4s a to d, or of the same words as the uvec4s p and q; in `e` and `k` is room for a
    // second result.
    std::string expression;
    std::vector<uint32_t> values;  // what the arguments are drawn from
    std::function<uint32_t(const Arguments&, int channel)> expected;
    double tolerance = 0;  // of floats; without one the bits count
};

template <class Function>
auto ofFloats(Function f) {
    // For functions that work channel by channel: f gets that channel of a and b. A function of
    // doubles sees the floats without loss.
    return [f](const Arguments& x, int i) { return bitsOf(f(floatOf(x[0][i]), floatOf(x[1][i]))); };
}
template <class Function>
auto ofWords(Function f) {
    // The return type turns a result of -1 into 0xffffffff, which is how the shader's uvec4 holds
    // it.
    return [f](const Arguments& x, int i) -> uint32_t { return f(x[0][i], x[1][i]); };
}

// Gives the extra values first and then 23 evenly spaced ones with both ends. From -5.5 to 5.5 the
// step is 0.5, so every tie for rounding in that range is hit exactly.
std::vector<uint32_t> between(double low, double high, std::initializer_list<float> more = {}) {
    std::vector<uint32_t> values = evalFloats(more);
    for (int i = 0; i <= 22; ++i) values.push_back(bitsOf(low + (high - low) * i / 22));
    return values;
}

// Has zero, single bits, all ones and the neighbours of the sign bit. 0x01ffffff has 25 ones,
// which is more than a float can hold: converted to float it rounds up to the next power of two,
// while 0x00ffffff still fits.
const std::vector<uint32_t> kWords = {0,          1,          2,          3,          0x80,
                                      0x7fff8000, 0x00ffffff, 0x01ffffff, 0x7fffffff, 0x80000000,
                                      0xffffffff, 0x12345678, 0xfffffffe, 0x8081fe7f};

// Gives 12 * 4 = 48 first arguments for each case, and the longest list of values has 35. With a
// list longer than 48 some values would not be tried as a first argument.
constexpr int kRounds = 12;

// One shader has all cases, each in a stretch of the buffer of its own.
std::string shaderFor(const std::vector<Case>& cases) {
    // A round takes five uvec4s: a, b, c, d and the result. Case 2 thus starts at element 5 * 12 *
    // 2 = 120, and its second round writes element 129. expectRight relies on the same layout, in
    // words.
    std::string text = R"(#version 450
        layout(local_size_x = 1) in;
        layout(std430, binding = 0) buffer Data { uvec4 words[]; };
        void main() { for (int at = 0; at < 5 * )" +
                       std::to_string(kRounds) + "; at += 5) {";
    for (size_t i = 0; i < cases.size(); ++i) {
        const std::string first = "at + " + std::to_string(5 * kRounds * i);
        // Decides by the text alone: an expression with an integer result has to begin with uvec4,
        // or it would be passed to floatBitsToUint.
        const bool givesFloats = !cases[i].expression.starts_with("uvec4");
        // Braces around each case let all of them use the same variable names. The ivec4 n takes
        // the exponents of frexp.
        text += "{ uvec4 p = words[" + first + "], q = words[" + first + " + 1], k; ivec4 n;" +
                "vec4 a = uintBitsToFloat(p), b = uintBitsToFloat(q), e," +
                "c = uintBitsToFloat(words[" + first + " + 2]), d = uintBitsToFloat(words[" +
                first + " + 3]); words[" + first +
                " + 4] = " + (givesFloats ? "floatBitsToUint(" : "(") + cases[i].expression +
                "); }\n";
    }
    return text + "}}";
}

EvalValues throughNur(const frontend::Source& source, const TZC_HW_CONFIG& chip,
                      uint64_t driverOptions, EvalInput input) {
    const frontend::Shader shader = frontend::translate(frontend::compileGlsl({&source, 1}).at(0));
    const CompiledStage compiled(shader.nur.get(), {.chip = chip, .driverOptions = driverOptions});
    EXPECT_EQ(compiled.complaint, "");
    // The fault is reported already; expectRight passes over a door whose memory is empty.
    if (!compiled.complaint.empty()) return {};
    const EvalResult result =
        compiled.run(input, {{"Data", std::vector<EvalWord>(input.memory["Data"].size())}});
    EXPECT_EQ(result.error, "");
    return result.memory;
}

EvalValues throughLegacy(const frontend::Source& source, const EvalInput& input, uint32_t level) {
    const uint32_t flags = useLevel(level);
    LegacyProgram program;
    // The compiled shader changes its owner here, from the front end's pointer to the one that the
    // program keeps.
    program.add(LegacyShaderPtr(frontend::legacy::compile({&source, 1}).at(0).release()));
    const ztSTATUS status = program.link(flags);
    EXPECT_EQ(status, ztSTATUS_OK);
    if (status) return {};
    LegacyDriver driver(program, input);
    // One group is enough: it has a single thread, and the loop in main does all rounds.
    driver.hardware.runGroup({});
    return driver.memory();
}

// Fills a buffer, runs one shader with all cases through each door, and compares every result with
// what the case expects.
void expectRight(const std::vector<Case>& cases, bool hasBitInsts = true,
                 uint32_t level = ztNURCG_FULL_LINKER) {
    // Other tests of the same process set front ends of their own.
    frontend::legacy::installCompilers();
    TZC_HW_CONFIG chip = useChip("full");
    setChipFeature(chip, TZC_HW_EXTENDED_INSTS, hasBitInsts);
    const bool isNew = level == ztNURCG_FULL_LINKER;
    // Must follow useChip and come before any compile, as the chip's features decide how the
    // library's code is made.
    if (!isNew) setChipFeature(chip, TZC_HW_FULL_LINKER, false);
    // A fixed seed gives the same arguments in every run, so a failure can be repeated.
    std::mt19937 random(1);
    EvalInput input;
    std::vector<uint32_t>& data = input.memory["Data"];
    for (const Case& each : cases) {
        // Each value comes as a first argument at least once.
        for (size_t i = 0; i < 20 * kRounds; ++i) {
            // The first four words of a round are the argument a. They walk through the list in
            // order: round 2, channel 1 takes value 2 * 4 + 1 = 9. All others are drawn at random,
            // the place of the result too, so a result that is not written shows as wrong.
            const size_t which = i % 20 < 4 ? i / 20 * 4 + i % 20 : random();
            data.push_back(each.values[which % each.values.size()]);
        }
    }
    const frontend::Source source = {frontend::Stage::Compute, shaderFor(cases)};
    std::map<std::string, EvalValues> results = {{"legacy", throughLegacy(source, input, level)}};
    // The front end of NUR counts on the instructions.
    if (hasBitInsts && isNew) {
        results["NUR"] = throughNur(source, chip, 0, input);
        results["NUR, inlined"] = throughNur(source, chip, frontend::kDriverOptions, input);
    }

    for (const auto& [door, memory] : results) {
        // Steps by one round of 20 words. A case has 240 of them, so word 500 belongs to case 2
        // and starts its second round.
        for (size_t at = 0; at < data.size() && !memory.empty(); at += 20) {
            const Case& each = cases[at / (20 * kRounds)];
            Arguments x;
            // The arguments come from the input and not from the memory after the run, so a stray
            // write of the shader cannot change what is expected.
            std::memcpy(&x, &data[at], sizeof x);
            for (int i = 0; i < 4; ++i) {
                const uint32_t got = memory.at("Data").at(at + 16 + i).bits,
                               want = each.expected(x, i);
                // Works as an absolute limit near zero and as a relative one for large values:
                // with 1e-6, a result of 3 may be off by 4e-6.
                const double room = each.tolerance * (1 + std::abs(floatOf(want)));
                ASSERT_TRUE(got == want || (room && std::abs(floatOf(got) - floatOf(want)) <= room))
                    << door << ": " << each.expression << ", channel " << i << " of " << std::hex
                    << x[0][i] << " (" << floatOf(x[0][i]) << ") and " << x[1][i] << " is " << got
                    << " (" << floatOf(got) << "), not " << want << " (" << floatOf(want) << ")";
            }
        }
    }
}

TEST(LibraryFunctions, GiveAnglesAndPartsOfNumbers) {
    // Neighbours of a half, where adding 0.5 and cutting would go wrong: 0.49999997 + 0.5 is 1 as
    // a float. 8388607.5 is the largest float with a fraction, and 8388609 is odd and already
    // whole.
    const auto halves =
        between(-5.5, 5.5, {0.49999997f, -0.50000006f, 8388607.5f, 8388609.0f, -1e30f});
    const auto scales = between(-3, 7, {1e-30f, -1e30f, 0.0f, 1.0f, 0.75f});
    // Makes the comparison go by value instead of by bits. For -3, x - trunc(x) is +0, and a -0
    // from the shader would otherwise fail.
    constexpr double kExact = 1e-30;  // either zero will do
    // The mantissa lies from 0.5 up to 1, so 7 is 0.875 * 2^3 and gives 3, and 1 gives 1. Zero
    // gives 0.
    const auto exponent = [](float x, float) {
        int power;
        std::frexp(x, &power);
        return power;
    };
    expectRight({
        {"asin(a)", between(-1, 1, {1e-4f}),
         ofFloats([](double x, double) { return std::asin(x); }), 1e-5},
        {"vec4(acos(a.x), acos(a.yzw))", between(-1, 1),
         ofFloats([](double x, double) { return std::acos(x); }), 1e-5},
        {"vec4(atan(a.xy, b.xy), atan(a.zw, b.zw))", between(-9, 13, {1e20f, -1e-20f}),
         ofFloats([](double y, double x) { return std::atan2(y, x); }), 1e-6},
        {"roundEven(a)", halves, ofFloats([](float x, float) { return std::nearbyint(x); }),
         kExact},
        {"modf(a, e)", halves, ofFloats([](float x, float) { return x - std::trunc(x); }), kExact},
        {"(modf(a, e), e)", halves, ofFloats([](float x, float) { return std::trunc(x); }), kExact},
        {"frexp(a, n)", scales,
         ofFloats([=](float x, float) { return std::ldexp(x, -exponent(x, 0)); })},
        {"vec4((frexp(a, n), n))", scales, ofFloats(exponent)},
        {"ldexp(a * 1e-20, ivec4(b) * 20)", between(-0.5, 8.9), ofFloats([](float x, float y) {
             // The cast cuts toward zero as ivec4 does, so b gives 0 to 8 and the exponent reaches
             // 160. That is beyond what a single float factor can hold, while 8.9e-20 * 2^160 is
             // still finite.
             return std::ldexp(x * 1e-20f, static_cast<int>(y) * 20);
         }),
         1e-6},
        {"vec4(reflect(a.xyz, b.xyz), reflect(a.w, b.w))", between(-1, 1),
         [](const Arguments& x, int i) {
             // The first three channels share the product of the vec3s; the last has just its own,
             // as the reflect of a scalar. The comparison of k and i picks the terms that belong
             // together.
             double dot = 0;
             for (int k = 0; k < 4; ++k)
                 dot += (k < 3) == (i < 3) ? floatOf(x[0][k]) * floatOf(x[1][k]) : 0;
             return bitsOf(floatOf(x[0][i]) - 2 * dot * floatOf(x[1][i]));
         },
         1e-6},
    });
}

TEST(LibraryFunctions, PackAndUnpack) {
    // Clamps, scales and rounds each channel, then keeps the low bits of the field. In four signed
    // fields, -1 becomes -127 and is stored as 0x81. The channel is ignored since the expression
    // repeats one word in all four.
    const auto packed = [](int count, double lowest, double largest) {
        return [=](const Arguments& x, int) {
            uint32_t word = 0;
            for (int i = 0, bits = 32 / count; i < count; ++i) {
                const auto field =
                    std::lround(std::clamp<double>(floatOf(x[0][i]), lowest, 1) * largest);
                word |= static_cast<uint32_t>(field & ((1 << bits) - 1)) << bits * i;
            }
            return word;
        };
    };
    // The type of the argument sets the width and sign of the field. The shift wraps at 32, so
    // with 16 bits channels 2 and 3 repeat 0 and 1, which matches .xyxy.
    const auto unpacked = []<class Field>(Field largest) {
        return [=](const Arguments& x, int i) {
            const auto field = static_cast<Field>(x[0][0] >> (8 * sizeof(Field) * i) % 32);
            // A signed field has one value below -largest: -128 / 127 is less than -1 and has to
            // give -1.
            return bitsOf(std::max(1.0 * field / largest, -1.0));
        };
    };
    const auto fractions = between(-1.31, 1.27, {0.0f, 1.0f, -1.0f});
    // 65504 is the largest finite half. 65519 is still nearer to it than to 65536, and 65520 lies
    // exactly between them. 1.00048828125 and 1.00146484375 are ties between two halves as well,
    // and 2e-8 is less than half of the smallest one.
    const auto halves = between(-70000, 69000,
                                {0.0f, 1.0f, 65504.0f, 65519.0f, 65520.0f, 1.00048828125f,
                                 1.00146484375f, 6e-8f, 2e-8f, -3.1e-5f, 6.1e-5f, INFINITY});
    expectRight({
        {"uvec4(packUnorm4x8(a))", fractions, packed(4, 0, 255)},
        {"uvec4(packSnorm4x8(a))", fractions, packed(4, -1, 127)},
        {"uvec4(packUnorm2x16(a.xy))", fractions, packed(2, 0, 65535)},
        {"uvec4(packSnorm2x16(a.xy))", fractions, packed(2, -1, 32767)},
        {"unpackUnorm4x8(p.x)", kWords, unpacked(uint8_t{255})},
        {"unpackSnorm4x8(p.x)", kWords, unpacked(int8_t{127})},
        {"unpackUnorm2x16(p.x).xyxy", kWords, unpacked(uint16_t{65535})},
        {"unpackSnorm2x16(p.x).xyxy", kWords, unpacked(int16_t{32767})},
        {"uvec4(packHalf2x16(a.xy), packHalf2x16(a.zw), 0, 0)", halves,
         [](const Arguments& x, int i) -> uint32_t {
             // Channel 0 packs a.x below a.y, and channel 1 packs a.z below a.w.
             return i > 1 ? 0
                          : floatToHalf(floatOf(x[0][2 * i])) |
                                floatToHalf(floatOf(x[0][2 * i + 1])) << 16;
         }},
        {"vec4(unpackHalf2x16(p.x), unpackHalf2x16(p.y))",
         {0x80000000, 0x3c00c000, 0x000103ff, 0x04007bff, 0x7c00fc00, 0x8001b555},
         [](const Arguments& x, int i) {
             // Channels 0 and 1 come from p.x, 2 and 3 from p.y, the lower half first: 0x3c00c000
             // gives -2 and then 1.
             return bitsOf(halfToFloat(x[0][i / 2] >> 16 * (i % 2)));
         }},
    });
}

TEST(LibraryFunctions, FindAndMoveBitsWithAndWithoutInstructions) {
    // Zero has a width of 0 and gives -1, the answer of findMSB when there is no bit. 0x80 gives
    // 7.
    const auto highest = [](uint32_t x, uint32_t) { return std::bit_width(x) - 1; };
    const auto reversed = [](uint32_t x, uint32_t) {
        uint32_t result = 0;
        for (int i = 0; i < 32; ++i) result |= (x >> i & 1) << (31 - i);
        return result;
    };
    // The field has 0, 8, 16 or 32 bits, and ends at the top of the word.
    const std::string field = "int(q.x & 3u) * 8 + (int(q.x) & 1 & int(q.x >> 1)) * 8";
    // The offset comes first and then the count: 8 bits start at 24 and 16 at 16. The mask turns
    // an offset of 32, for an empty field, into 0.
    const std::string range = "(32 - (" + field + ")) & 31, " + field;
    // Repeats the choice of the shader's text: the low two bits of q.x decide for all channels,
    // and 3 means 24 + 8 = 32 bits.
    const auto bitsIn = [](const Arguments& x) { return std::array{0, 8, 16, 32}[x[1][0] & 3]; };
    const std::vector<Case> cases = {
        {"uvec4(findMSB(p))", kWords, ofWords(highest)},
        {"uvec4(findMSB(ivec4(p)))", kWords,
         ofWords([=](uint32_t x, uint32_t) { return highest(x >> 31 ? ~x : x, 0); })},
        {"uvec4(findLSB(p.x), findLSB(ivec3(p.yzw)))", kWords,
         ofWords([](uint32_t x, uint32_t) { return x ? std::countr_zero(x) : -1; })},
        {"uvec4(bitfieldReverse(p))", kWords, ofWords(reversed)},
        {"uvec4(bitfieldExtract(ivec4(p), " + range + "))", kWords,
         [=](const Arguments& x, int i) -> uint32_t {
             // The field ends at the top, so one arithmetic shift moves it down and extends its
             // sign. An empty field is kept apart, because a shift of an int32_t by 32 is
             // undefined.
             return bitsIn(x) ? static_cast<int32_t>(x[0][i]) >> (32 - bitsIn(x)) : 0;
         }},
        {"uvec4(bitfieldInsert(p, q, " + range + "))", kWords,
         [=](const Arguments& x, int i) -> uint32_t {
             const int kept = 32 - bitsIn(x);
             // Done in 64 bits since `kept` can be 32: the mask is then all ones and q is shifted
             // out of the word, so p stays as it is. With 8 bits, the low 24 come from p and the
             // top 8 from the low end of q.
             return (x[0][i] & ((1ull << kept) - 1)) | uint64_t{x[1][i]} << kept;
         }},
    };
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        SCOPED_TRACE(level);
        expectRight(cases, true, level);
        // The same answers are due without the instructions. This run goes through the legacy door
        // alone, at each of the levels.
        expectRight(cases, false, level);
    }
}

// By the first column, and so on down.
double determinant(const std::vector<std::vector<double>>& m) {
    // An empty matrix counts as 1, which ends the recursion: a single number is its own
    // determinant.
    double sum = m.empty();
    for (size_t row = 0; row < m.size(); ++row) {
        // Drops the first column, and then the current row from each of the others. For two
        // columns this leaves m[0][0] * m[1][1] - m[0][1] * m[1][0].
        std::vector<std::vector<double>> minor(m.begin() + 1, m.end());
        for (auto& column : minor) column.erase(column.begin() + row);
        sum += (row % 2 ? -1 : 1) * m[0][row] * determinant(minor);
    }
    return sum;
}

TEST(LibraryFunctions, InvertMatrices) {
    std::vector<Case> cases;
    for (const int size : {2, 3, 4}) {
        // The diagonal keeps it far from singular.
        const std::string type = "mat" + std::to_string(size);
        // The words lie between -1 and 1, so each diagonal element is at least 4 and the other
        // three of its column add up to at most 3. Such a matrix has an inverse.
        const std::string matrix = type + "(mat4(a, b, c, d) + mat4(5.0))";
        // Builds the shader's matrix on the CPU, as columns of rows; a smaller one is the upper
        // left part of the mat4. It holds `size` by value because the cases outlive this turn of
        // the loop.
        const auto of = [size](const Arguments& x) {
            std::vector m(size, std::vector<double>(size));
            for (int i = 0; i < size * size; ++i)
                m[i / size][i % size] = floatOf(x[i / size][i % size]) + 5 * (i / size == i % size);
            return m;
        };
        cases.push_back({"vec4(determinant(" + matrix + "))", between(-1, 1),
                         [=](const Arguments& x, int) { return bitsOf(determinant(of(x))); },
                         1e-6});
        // Cramer's rule solves m * v = (1, 2, 3, 4).
        cases.push_back({"mat4(inverse(" + matrix + ")) * vec4(1, 2, 3, 4)", between(-1, 1),
                         [=](const Arguments& x, int i) {
                             auto m = of(x);
                             // Puts the right side, 1, 2 and so on, in place of column i, as the
                             // rule asks for unknown i.
                             for (int row = 0; row < size && i < size; ++row) m[i][row] = row + 1;
                             // A smaller inverse is filled up to a mat4 with the identity, so the
                             // channels beyond its size hand through the vector: for a mat2 the
                             // last two are 3 and 4.
                             return bitsOf(i < size ? determinant(m) / determinant(of(x)) : i + 1);
                         },
                         1e-6});
    }
    expectRight(cases);
}

}  // namespace
