// Numbers of 8 and 16 bits in GLSL: in memory, between stages, and computed with.
#include "bed/half.h"
#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"

using frontend::Stage;

namespace {

// Runs GLSL shaders that use 8 and 16 bit numbers and compares what they leave behind with results
// worked out by hand. compute() puts statements into a compute shader with fixed buffers, and
// someWords() gives the bits that its Data buffer starts with. The first test checks values in
// Result, the second one the bits of Data after stores. The third has a fragment shader of its
// own. Word offsets in the tests follow from the block layout in compute(), so both have to change
// together.
const std::string kExtensions = R"(#version 450
    #extension GL_EXT_shader_explicit_arithmetic_types : require
    #extension GL_EXT_shader_16bit_storage : require
    #extension GL_EXT_shader_8bit_storage : require
    )";

// `code` is the body of main, behind blocks of the same numbers in each width.
EvalResult compute(const std::string& code, const std::vector<uint32_t>& words) {
    SCOPED_TRACE(code);
    const std::string text = kExtensions + R"(
        layout(local_size_x = 1) in;
        struct Mixed { float16_t half_; int8_t byte_; uint16_t word; f16vec3 rest; i8vec4 bytes; };
        layout(binding = 0, std430) buffer Data {
            f16vec4 h[2]; i16vec2 s[2]; uint16_t u[4]; i8vec4 b[2]; uint8_t c[4]; f16mat2x3 m;
            Mixed x[2];
        };
        layout(binding = 1, std430) buffer Result { float r[4]; int n[4]; };
        layout(push_constant) uniform Pushed { float16_t pushedHalf; int16_t pushedShort; };
        void main() { )" + code +
                             " }";
    EvalInput input;
    input.memory["Data"] = words;
    // Starts as zeros, which some shaders rely on: they add n[0] to an index or a value, so that
    // it is no constant in the source.
    input.memory["Result"] = std::vector<uint32_t>(8);
    input.memory["Pushed"] = {0xfff9c000};  // -2, -7
    const EvalResult result = runBothWays(translated(Stage::Compute, text), input);
    expectOnEachRoad(text, input, result);
    return result;
}

// h = 1.5, -2, 0.25, 1000, 3, 4, 5, 6; s = -300, 7, 20000, -1; u = 1, 65535, 40000, 9
// b = -1, 2, -128, 127, 5, 6, 7, 8; c = 200, 100, 3, 255; m = 1, 2, 3 and 4, 5, 6
std::vector<uint32_t> someWords() {
    // The first number goes to the low 16 bits, which hold the lower offset: halves(1.5, -2) is
    // 0xc0003e00.
    const auto halves = [](float low, float high) {
        return floatToHalf(low) | floatToHalf(high) << 16;
    };
    // Words 0 to 3 are h, 4 and 5 s, 6 and 7 u, 8 and 9 b, and 10 is c. A column of m aligns to 8
    // bytes, so word 11 is a gap, and each column takes two words, with the last half unused. x
    // starts at word 16.
    std::vector<uint32_t> words = {halves(1.5, -2), halves(0.25, 1000), halves(3, 4), halves(5, 6),
                                   0x0007fed4,      0xffff4e20,         0xffff0001,   0x00099c40,
                                   0x7f8002ff,      0x08070605,         0xff0364c8,   0,
                                   halves(1, 2),    halves(3, 0),       halves(4, 5), halves(6, 0)};
    for (uint32_t i = 0; i < 2; ++i) {
        // Six words make one Mixed: half_ with byte_ (0xfe is -2) above it, word, two for rest,
        // bytes as 1, 2, -3, 4, and one that pads the size to a multiple of 8. half_ and word
        // differ between the elements, so a mix-up of them shows.
        const std::vector<uint32_t> mixed = {
            halves(7.0f + i, 0) | 0xfe0000, 600 + i, halves(1, 2), halves(3, 0), 0x04fd0201, 0};
        words.insert(words.end(), mixed.begin(), mixed.end());
    }
    return words;
}

// Several results differ from those of wider arithmetic: -300 * 200 wraps from -60000 to 5536, 200
// + 100 in a byte is 44, and 1000 + 0.3 rounds to 1000.5, as halves are 0.5 apart there. 1000 *
// 1000 exceeds the largest half, 65504, and becomes infinite, but 60000 does not.
TEST(NarrowNumbers, AreComputedInTheirOwnWidth) {
    const struct {
        const char* code;
        std::vector<float> floats;
        std::vector<int32_t> ints;
    } kCases[] = {
        {"f16vec4 a = h[0] * h[1].x + pushedHalf; r[0] = a.x; r[1] = a.y; r[2] = a.z; r[3] = a.w;",
         {2.5, -8, -1.25, 2998},
         {}},
        {"float16_t a = h[0].w + 0.3hf; r[0] = a; n[0] = int(isinf(h[0].w * h[0].w)); n[1] = "
         "int(isinf(h[0].w * 60.0hf));",
         {1000.5},
         {1, 0}},
        {"r[0] = sqrt(h[1].y) + max(h[0].x, h[0].y); r[1] = mix(h[0].x, h[1].x, 0.5hf); r[2] = "
         "dot(h[0].xyz, h[1].xyz); r[3] = length(h[1].xy);",
         {3.5, 2.25, -2.25, 5},
         {}},
        {"n[0] = int(s[0].x * int16_t(200)); n[1] = int(s[1].x + s[1].x); n[2] = int(u[1] + u[3]); "
         "n[3] = int(u[1] * u[1]);",
         {},
         {5536, -25536, 8, 1}},
        {"n[0] = int(s[0].x / s[0].y); n[1] = int(u[2] / u[3]); n[2] = int(s[0].x >> 2); n[3] = "
         "int(u[1] >> 4);",
         {},
         {-42, 4444, -75, 4095}},
        {"n[0] = int(b[0].w + b[0].y); n[1] = int(c[0] + c[1]); n[2] = int(b[0].z / b[1].x); n[3] "
         "= int(min(c[3], c[0]) << 1);",
         {},
         {-127, 44, -25, 144}},
        {"n[0] = int(s[0].x < s[0].y); n[1] = int(u[1] > u[0]); n[2] = int(b[0].x < b[0].y); n[3] "
         "= int(h[0].y < h[0].x);",
         {},
         {1, 1, 1, 1}},
        {"n[0] = int(int8_t(s[0].x)); n[1] = int(uint16_t(b[0].x)); n[2] = int(float16_t(s[1].x)); "
         "n[3] = int(uint8_t(h[0].w));",
         {},
         {-44, 65535, 20000, 232}},
        {"n[0] = int(packFloat2x16(h[0].xy)); n[1] = int(pack32(b[0])); n[2] = "
         "int(unpack8(pack16(b[0].xy)).y); r[0] = unpackFloat2x16(0x40003c00u).y;",
         {2},
         {int32_t(0xc0003e00), 0x7f8002ff, 2}},
        {"f16vec3 v = m * h[1].xy; r[0] = v.x; r[1] = v.z; f16vec2 w = h[1].xyz * m; r[2] = w.x; "
         "r[3] = transpose(m)[2][1];",
         {19, 33, 26, 6},
         {}},
        {"Mixed t = x[1]; r[0] = t.half_; n[0] = int(t.byte_); n[1] = int(t.word); r[1] = "
         "t.rest.z; n[2] = int(t.bytes.z);",
         {8, 3},
         {-2, 601, -3}},
        {"f16vec4 a[3]; for (int i = 0; i < 3; i++) a[i] = h[i & 1] * float16_t(i); r[0] = a[n[0] "
         "+ 2].x; r[1] = a[int(u[0])][int(s[0].y) - 6]; n[1] = int(pushedShort);",
         {3, 4},
         {0, -7}},
    };
    for (const auto& [code, floats, ints] : kCases) {
        const EvalResult ran = compute(code, someWords());
        if (!ran.error.empty()) continue;
        // The trace in compute() ended when that returned, so the checks below need their own.
        SCOPED_TRACE(code);
        const std::vector<EvalWord>& words = ran.memory.at("Result");
        expectFloats(words, floats);
        expectInts({words.begin() + 4, words.end()}, ints);
    }
}

TEST(NarrowNumbers, AreWrittenWithoutTheirNeighbours) {
    std::vector<uint32_t> expected = someWords();
    const EvalResult ran = compute(R"(
        h[1].y = -h[0].x; s[0] = s[1].yx; u[2] = uint16_t(n[0] + 77); b[1].z = int8_t(-9); c[n[0] + 1] = uint8_t(1);
        m[1][2] = 8.0hf; x[0] = x[1]; x[1].byte_ = int8_t(5); x[1].rest.yz = f16vec2(9, 10);)",
                                   expected);
    ASSERT_EQ(ran.error, "");
    expected[2] = (expected[2] & 0xffff) | floatToHalf(-1.5) << 16;
    expected[4] = 0x4e20ffff;
    expected[7] = 0x0009004d;
    // b[1].z is the third byte, and -9 is 0xf7.
    expected[9] = 0x08f70605;
    expected[10] = 0xff0301c8;
    // Column 1 of m starts at word 14, so its third row is the low half of this one.
    expected[15] = floatToHalf(8);
    // Has to precede the changes to word 22 and later, as the shader copies x[1] before it writes
    // to its members.
    std::copy_n(expected.begin() + 22, 6, expected.begin() + 16);
    expected[22] = (expected[22] & 0xff00ffff) | 0x050000;
    // rest starts two words into x[1]: y is the high half here, z the low half of the next word.
    expected[24] = (expected[24] & 0xffff) | floatToHalf(9) << 16;
    expected[25] = floatToHalf(10);
    const std::vector<EvalWord>& words = ran.memory.at("Data");
    for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(words.at(i).bits, expected[i]) << i;
}

TEST(NarrowNumbers, GoBetweenStagesInWholeWords) {
    const frontend::Shader shader = translated(Stage::Fragment, kExtensions + R"(
        struct Parts { float16_t a; f16vec2 b[2]; };
        layout(location = 0) in f16vec3 v;
        layout(location = 1) flat in i16vec2 s;
        layout(location = 2) in Parts parts;
        layout(location = 0) out f16vec4 o;
        layout(location = 1) out u16vec2 n;
        void main() {
            Parts own = parts;
            o = f16vec4(v * own.a, parts.b[1].y);
            o.x += 1.0hf;
            n = u16vec2(s) + uint16_t(own.b[0].x);
        })");
    // Each component has a whole word here, even of a 16 bit type. Elements of parts.b start four
    // words apart, so b[1] is 6, 7.
    const EvalResult ran =
        runBothWays(shader, {.values = {{"v", evalFloats({1, 2, 3})},
                                        {"s", {5, uint32_t(-1)}},
                                        {"parts.a", evalFloats({0.5})},
                                        {"parts.b", evalFloats({4, 0, 0, 0, 6, 7})}}});
    if (!ran.error.empty()) return;
    expectFloats(ran.outputs.at("o"), {1.5, 1, 1.5, 7});
    // The -1 in s becomes 65535, and adding 4 wraps it to 3.
    expectInts(ran.outputs.at("n"), {9, 3});
}

}  // namespace
