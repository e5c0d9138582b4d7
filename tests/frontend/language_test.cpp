// The language through both doors, against values that C++ works out. Most code here is both C++
// and GLSL.
#include <bit>
#include <cmath>

#include "frontend/glsl_run.h"
#include "frontend/legacy_run.h"

using frontend::Stage;

namespace {

// b has to stay above 0: functions below divide by it, add it until a sum is large enough, or look
// for its lowest set bit. The number of pairs is also written into the compute shader below as 7,
// both as group size and as array length.
constexpr std::pair<int, int> kArguments[] = {{0, 1}, {1, 2},  {2, 7}, {3, 3},
                                              {7, 2}, {-5, 3}, {27, 5}};

// An invocation for each pair of arguments.
void expectLegacyFunction(const std::string& code, int (*f)(int, int)) {
    // The arguments lie in one buffer, a and b in turn, and each invocation replaces its own a by
    // the result. b must come back unchanged, so {2, 7} is expected as {f(2, 7), 7}, which also
    // shows a write that went to the wrong component.
    std::vector<uint32_t> words;
    std::vector<int32_t> expected;
    for (const auto& [a, b] : kArguments) {
        words.insert(words.end(), {uint32_t(a), uint32_t(b)});
        expected.insert(expected.end(), {f(a, b), b});
    }
    computeOnEachRoad(code + R"(
        layout(local_size_x = 7) in;
        buffer Data { ivec2 pairs[7]; };
        void main() { uint i = gl_LocalInvocationID.x; pairs[i].x = f(pairs[i].x, pairs[i].y); })",
                      {.memory = {{"Data", words}}},
                      [&](const EvalValues& memory) { expectInts(memory.at("Data"), expected); });
}

// `code` defines int f(int a, int b).
void expectFunction(const std::string& code, int (*f)(int, int)) {
    expectLegacyFunction(code, f);
    useChip();
    const frontend::Shader shader = translated(Stage::Fragment, code + R"(
        layout(location = 0) flat in ivec2 given;
        layout(location = 0) out int result;
        void main() { result = f(given.x, given.y); })");
    // Unlike the compute shader above, this runs once for each pair, with the arguments as flat
    // inputs. The trace names the pair.
    for (const auto& [a, b] : kArguments) {
        SCOPED_TRACE(testing::Message() << a << ", " << b);
        const EvalResult ran =
            runBothWays(shader, {.values = {{"given", {uint32_t(a), uint32_t(b)}}}});
        if (ran.error.empty()) expectInts(ran.outputs.at("result"), {f(a, b)});
        // One failing pair is enough. This also sees failures from the legacy run, in which case
        // only the first pair is tried here.
        if (testing::Test::HasFailure()) return;
    }
}

// The body is compiled as C++ inside a namespace of its own, so each can define an f, and is also
// turned into a string that becomes GLSL. It must be valid in both languages; uint is defined for
// C++, which lacks it. Line breaks become spaces in the string, so a body can't hold directives
// such as #extension: tests that need those pass a raw string to expectFunction.
#define IN_BOTH_LANGUAGES(name, ...)           \
    namespace name {                           \
    using uint = unsigned;                     \
    __VA_ARGS__                                \
    }                                          \
    TEST(Language, name) {                     \
        expectFunction(#__VA_ARGS__, name::f); \
    }

// clang-format off
IN_BOTH_LANGUAGES(LoopsWithBreakAndContinue,
    int f(int a, int b) {
        int sum = 0;
        for (int i = 0; i < 9; i++) {
            if (i == a) continue;
            int j = 0;
            do {
                // Leaves only the inner loop. For (2, 7) this happens at i = 3, j = 4 and at i =
                // 4, j = 3, where the sum reaches 64 and the function returns -64 from within the
                // outer loop.
                if (j * i > 11) break;
                sum += i ^ j;
            } while (++j < b);
            if (sum > 60) return -sum;
        }
        // Ends because b is positive. For (0, 1) the sum arrives here as 36 and is raised to 40.
        while (true) {
            if (sum >= 40) break;
            sum += b;
        }
        return sum;
    })

IN_BOTH_LANGUAGES(SwitchesThatFallThrough,
    int f(int a, int b) {
        int r = 1;
        for (int i = 0; i < 3; i++) {
            switch (a + i) {
                case 0:
                case 1: r += 10; break;
                // Belongs to the loop and not to the switch, so it skips the doubling below. For
                // (1, 2), r goes 11, 22, 20, 40 and then stays at 40.
                case 3: continue;
                case -5: return 77;
                // The inner breaks leave only the inner switch. For (7, 2), r becomes 3 here and
                // is then still doubled to 6.
                case 7: switch (b) { case 2: r *= 3; break; default: r = 0; } break;
                default: r -= b;
            }
            r *= 2;
        }
        return r;
    })

IN_BOTH_LANGUAGES(ShortCircuitsMeetInPhis,
    int calls;
    bool count(bool value) { calls++; return value; }
    int f(int a, int b) {
        // In C++ the counter outlives a call, so without this the results would depend on earlier
        // calls.
        calls = 0;
        bool x = a > 1 && count(b > 2);
        bool y = count(x) || count(a == b) || (a < 0 && count(b != 3));
        // The number of calls is part of the result, so evaluating an operand that should have
        // been skipped changes it. For (2, 7) two calls give 100 + 10 - 2 = 108; for (-5, 3) the
        // operands after || are all needed, and three calls give 0 + 10 + 3 = 13.
        return (x ? 100 : 0) + (y == x ? 10 : 20) + (!y ? calls : -calls);
    })

IN_BOTH_LANGUAGES(FunctionsReturnFromAnywhere,
    int steps(int n) {
        // The loop has no condition, so the return inside is the only way out. steps(27) takes 111
        // rounds, steps(5) takes 5 and steps(3) takes 7, so f(27, 5) is 111012.
        for (int count = 0;; count++) {
            if (n <= 1) return count;
            if ((n & 1) == 0) n >>= 1; else n = 3 * n + 1;
        }
    }
    int pick(int n) { if (n > 2) return steps(n); else return n; }
    int f(int a, int b) { return pick(a) * 1000 + pick(b) + steps(3); })

IN_BOTH_LANGUAGES(SignedAndUnsignedIntegers,
    int f(int a, int b) {
        // For a = -5 the unsigned value is close to 2^32, so u >> 28 is 15, while a >> 1 keeps the
        // sign and gives -3. The remainder uses a + 9 because GLSL leaves it undefined for
        // negative operands, and -5 + 9 is 4.
        uint u = uint(a);
        return a / b + int(u / uint(b) % 1000u) + (a >> 1) + int(u >> 28) + (u < uint(b) ? 1 : 0) +
               ((~a & b << 3) | -b) + (a + 9) % b;
    })

IN_BOTH_LANGUAGES(ArraysOfStructsByRunTimeIndices,
    struct Node { int key; int pair[2]; };
    Node turned(Node n) { Node r; r.key = n.pair[1]; r.pair[0] = n.key; r.pair[1] = n.pair[0]; return r; }
    int f(int a, int b) {
        Node nodes[4];
        int grid[2][3];
        for (int i = 0; i < 4; i++) { nodes[i].key = i; nodes[i].pair[0] = 10 * i; nodes[i].pair[1] = a + i; }
        // The lowest bit of i is the row and the rest the column, so 0 to 5 fill all six elements.
        for (int i = 0; i < 6; i++) grid[i & 1][i >> 1] = i * b;
        // The masks keep even a negative a in range: -5 & 3 is 3. turned builds a separate node,
        // so the pair (3, 3), which reads and writes the same element, does not overwrite what it
        // still has to read.
        nodes[a & 3] = turned(nodes[b & 3]);
        nodes[b & 1].pair[a & 1] += grid[a & 1][(b & 1) + 1];
        int sum = 0;
        // Tripling the sum at each step gives every node its own weight, so two swapped nodes
        // show.
        for (int i = 0; i < 4; i++) sum = sum * 3 + nodes[i].key + 2 * nodes[i].pair[0] - nodes[i].pair[1];
        return sum;
    })
// clang-format on

TEST(Language, ArgumentsGoInAndOut) {
    // v.wx goes in as (6, a), and old takes the 6 before v changes. The new value (2 * a, 6 + a)
    // is copied back in the same order, to v.w and v.x. b only selects the element of old, so the
    // C++ side does not need it.
    expectFunction(R"(
        void change(inout ivec2 v, out int old, const in int by) { old = v.x; v = v.yx + by; }
        int f(int a, int b) {
            ivec4 v = ivec4(a, b, 5, 6);
            int old[2];
            change(v.wx, old[b & 1], a);
            return v.x * 1000 + v.w * 10 + old[b & 1];
        })",
                   [](int a, int b) {
                       (void)b;
                       return (6 + a) * 1000 + 2 * a * 10 + 6;
                   });
}

TEST(Language, ComponentsAndTablesByRunTimeIndices) {
    expectFunction(R"(
        const ivec2 table[3] = ivec2[](ivec2(1, 2), ivec2(3, 4), ivec2(5, 6));
        int f(int a, int b) {
            ivec4 v = ivec4(10, 20, 30, 40);
            v[a & 3] = b;
            mat2x3 m = mat2x3(1, 2, 3, 4, 5, 6);
            m[b & 1][a & 1] += 100.0;
            return v[b & 3] + (v + 1)[a & 3] + table[(a & 1) + 1][b & 1] + int(transpose(m)[1][1]);
        })",
                   [](int a, int b) {
                       int v[] = {10, 20, 30, 40};
                       v[a & 3] = b;
                       // The table gives 3 + 2 * (a & 1) + (b & 1), as only its last two rows are
                       // reached. transpose(m)[1][1] is the 5 in column 1, row 1, and has the
                       // added 100 only if a and b are both odd. For (1, 2) the sum is 30 + 3 + 5
                       // + 5 = 43.
                       return v[b & 3] + b + 1 + (3 + 2 * (a & 1) + (b & 1)) +
                              (a & b & 1 ? 105 : 5);
                   });
}

TEST(Language, RemaindersHaveTheSignOfTheDivisor) {
    expectFunction(R"(
        int f(int a, int b) {
            ivec2 v = ivec2(a - b, -a) % ivec2(4, 16);
            return (b - 2 * a) % 8 + 10 * v.x + 100 * v.y + 10000 * ((b - a) % 7) + 100000 * ((a - b) % -3);
        })",
                   [](int a, int b) {
                       // In C++ the remainder has the sign of the dividend; adding the divisor and
                       // taking it again moves the result to the divisor's side. 5 % -3 is 2, then
                       // 2 - 3 = -1, which stays -1.
                       const auto modulo = [](int x, int y) { return (x % y + y) % y; };
                       return modulo(b - 2 * a, 8) + 10 * modulo(a - b, 4) + 100 * modulo(-a, 16) +
                              10000 * modulo(b - a, 7) + 100000 * modulo(a - b, -3);
                   });
}

TEST(Language, BitsAndWideProducts) {
    expectFunction(R"(
        #extension GL_EXT_spirv_intrinsics : enable
        spirv_instruction(set = "GLSL.std.450", id = 75) int highestUnsigned(int);
        int f(int a, int b) {
            uint carry, high, low;
            uaddCarry(uint(a), 10u, carry);
            umulExtended(uint(a), 0x40000000u, high, low);
            return bitCount(a) + findMSB(a) * 3 + highestUnsigned(a) * 9 + findLSB(b) * 5 + bitfieldExtract(a, 1, 3) * 7 +
                   bitfieldInsert(b, a, 4, 2) + int(carry) + int(high & 0xffu) + a % b * 0 +
                   (any(lessThan(ivec2(a, b), ivec2(2))) ? 1000 : 0) + (ivec2(a, 3) == ivec2(b) ? 5000 : 0);
        })",
                   [](int a, int b) {
                       const auto u = uint32_t(a);
                       // findMSB looks for the highest 0 bit of a negative number, hence ~u: for
                       // -5 it gives 2, while the unsigned search finds bit 31. Both give -1 for
                       // 0. The high half of the product with 2^30 is u >> 2, and bits 1 to 3 are
                       // extracted with their sign, so -5 gives -3.
                       return std::popcount(u) + (int(std::bit_width(a < 0 ? ~u : u)) - 1) * 3 +
                              (int(std::bit_width(u)) - 1) * 9 + std::countr_zero(uint32_t(b)) * 5 +
                              (int(u << 28) >> 29) * 7 + ((b & ~0x30) | (a & 3) << 4) +
                              (u + 10 < u) + int(u >> 2 & 0xff) + (a < 2 || b < 2 ? 1000 : 0) +
                              (a == b && b == 3 ? 5000 : 0);
                   });
}

TEST(Language, FunctionsOfFloats) {
    const float x = 0.6f, y = -1.75f, z = 2.5f;
    const float length = std::sqrt(x * x + y * y + z * z);
    // The expected values follow from x, y and z by hand where C++ has no such function. mod(y, x)
    // is y + 3 * x, since y / x is about -2.9 and rounds down to -3. mat2(v, 1) has the columns
    // (x, y) and (z, 1), so multiplying from the left and from the right gives different results.
    const std::pair<const char*, std::vector<float>> cases[] = {
        {"vec4(sin(v.x), cos(v.y), tan(v.x), atan(v.z))",
         {std::sin(x), std::cos(y), std::tan(x), std::atan(z)}},
        {"vec4(pow(v.z, v.y), exp(v.x), log2(v.z), inversesqrt(v.z))",
         {std::pow(z, y), std::exp(x), std::log2(z), 1 / std::sqrt(z)}},
        {"vec4(floor(v.y), fract(v.y), mod(v.y, v.x), trunc(v.y))", {-2, 0.25f, y + 3 * x, -1}},
        {"vec4(normalize(v), length(v))", {x / length, y / length, z / length, length}},
        {"vec4(cross(v, vec3(0, 0, 1)), distance(v.xy, v.xz))", {y, -x, 0, z - y}},
        {"vec4(step(0.0, v.xy), clamp(v.yz, -1.0, 1.0))", {1, 0, -1, 1}},
        {"vec4(mix(v.xy, v.zz, bvec2(true, false)), mix(v.x, v.z, 0.25), fma(v.x, v.y, v.z))",
         {z, y, x + (z - x) / 4, x * y + z}},
        {"vec4(int(v.y), uint(v.z), v.x != v.y, isinf(v.x) || isnan(v.y))", {-1, 2, 1, 0}},
        {"vec4(mat2(v, 1) * v.xy, v.xy * mat2(v, 1))",
         {x * x + z * y, y * x + y, x * x + y * y, z * x + y}},
        {"vec4((mat2(v, 1) * mat2(0, 1, 2, 0) + outerProduct(v.xy, v.zz) * 2.0)[1], "
         "(-mat2(v.x))[1])",
         {2 * x + 2 * x * z, 2 * y + 2 * y * z, 0, -x}},
    };
    for (const auto& [expression, expected] : cases) {
        SCOPED_TRACE(expression);
        // v arrives as a uniform here and as a vertex input below, so its values are not constants
        // in either shader.
        computeOnEachRoad(
            std::string("uniform vec3 v; buffer Data { vec4 r; }; void main() { r = ") +
                expression + "; }",
            {.values = {{"v", evalFloats({x, y, z})}}},
            [&](const EvalValues& memory) { expectFloats(memory.at("Data"), expected); });
        const frontend::Shader shader =
            translated(Stage::Vertex,
                       std::string("in vec3 v; void main() { gl_Position = ") + expression + "; }");
        const EvalResult ran = runBothWays(shader, {.values = {{"v", evalFloats({x, y, z})}}});
        if (ran.error.empty()) expectFloats(ran.outputs.at("gl_Position"), expected);
    }
}

TEST(Language, AFunctionMayBeNamedLikeOneOfTheLibrary) {
    frontend::legacy::installCompilers();
    useChip();
    const frontend::Shader shader = translated(Stage::Fragment, R"(
        layout(location = 0) flat in vec2 given;
        layout(location = 0) out ivec2 result;
        uint _kex_packHalf2x16_vec2(vec2 a) { return a.x > 1.0 ? 7u : 5u; }
        void main() { result = ivec2(packHalf2x16(given), _kex_packHalf2x16_vec2(given)); })");
    const EvalResult ran = runBothWays(shader, {.values = {{"given", evalFloats({2, 0})}}});
    ASSERT_EQ(ran.error, "");
    // 2.0 as a half float is 0x4000 and sits in the low 16 bits. If the shader's function took the
    // place of the library's, the first result would be 7 as well.
    expectInts(ran.outputs.at("result"), {0x4000, 7});
}

// The discard sits in a called function, but it has to end main too. One shader runs with a value
// on each side of 0.5, so one that discards regardless fails as well.
TEST(Language, DiscardEndsTheShaderFromInsideACall) {
    const frontend::Shader shader = translated(Stage::Fragment, R"(
        in float alpha;
        out vec4 color;
        void test(float a) { if (a < 0.5) discard; }
        void main() { test(alpha); color = vec4(alpha); })");
    for (const float alpha : {0.25f, 0.75f}) {
        EXPECT_EQ(runBothWays(shader, {.values = {{"alpha", evalFloats({alpha})}}}).isKilled,
                  alpha < 0.5f);
    }
}

}  // namespace
