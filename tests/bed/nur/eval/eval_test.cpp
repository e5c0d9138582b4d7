/*
 * Runs short pieces of NUR code and compares outputs, memory or errors with values worked out by
 * hand. Many tests use kHead, which declares their variables, withMain, which wraps a row's
 * instructions into a main function, and someInput, which gives v, n and k their fixed values.
 * Tests of blocks, later levels and other stages bring their own shader text. The last test goes
 * one step further and compares two shaders through sameBehaviour.
 */
#include "bed/nur/eval/eval.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <set>

#include "bed/nur/behaviour.h"
#include "bed/nur/text/shader_text.h"
#include "tzc/nur/symbol.h"

namespace {

using testing::HasSubstr;

// Nothing writes the globals before a row does, and several rows rely on that: adding t to v gives
// four channels that nobody wrote. Those marked mp change their values only when the input has a
// halfSeed.
constexpr char kHead[] = R"(VK:fragment
vec4 in layout(location=0) v;
ivec4 in layout(location=1) n;
uvec4 in layout(location=2) k;
vec4 out layout(location=0) result;
ivec4 out layout(location=1) number;
vec4 global t;
vec4 global u;
mat4 global m;
vec4[4] global list;
int global i;
int global j;
vec4 global mp a;
vec4 global mp b;
int global mp c;
)";

// The last integer is there for overflow: 0x80000000 negated is itself again, and doubled it is 0.
// The -7 of n is 4294967289 in k, so the same instruction on both shows whether the sign counts.
EvalInput someInput() {
    EvalInput input;
    input.values["v"] = evalFloats({1.5, 2, 0.25, -4});
    input.values["n"] = {7, static_cast<uint32_t>(-7), 2, 0x80000000};
    input.values["k"] = {7, 0xfffffff9, 2, 0x80000000};
    return input;
}

// Adds the RET, so a row may end with a label. Code with functions of its own has to go through
// run instead.
std::string withMain(const std::string& code) {
    return kHead + std::string("function @main(void)() {\n") + code + "\nRET\n}\n";
}

EvalResult run(const std::string& text) {
    // The shader is released at the end of this statement. The result holds copies of words and
    // strings, so it may outlive it.
    return evaluate(readShader(text).get(), someInput());
}
EvalResult runCode(const std::string& code) {
    return run(withMain(code));
}

// A channel that nobody wrote comes out as NaN, so that rows can ask for it with kNan. A missing
// output gives an empty list, which matches no row of four values, where at() would throw.
std::vector<float> floatsOf(const EvalResult& result, const char* name = "result") {
    std::vector<float> values;
    if (!result.outputs.count(name)) return values;
    for (const EvalWord& word : result.outputs.at(name)) {
        values.push_back(word.isDefined ? word.asFloat() : NAN);
    }
    return values;
}
std::vector<int32_t> intsOf(const std::vector<EvalWord>& words) {
    std::vector<int32_t> values;
    for (const EvalWord& word : words) values.push_back(word.asInt());
    return values;
}

testing::Matcher<std::vector<float>> isNear(std::initializer_list<float> values) {
    std::vector<testing::Matcher<float>> each;
    for (const float value : values) {
        // The tolerance grows with the expected value: about 0.041 at 4100, and 1e-6 at 0. For NaN
        // the size is set to 0, because the tolerance would otherwise be NaN as well.
        const float size = std::isnan(value) ? 0 : std::fabs(value);
        each.push_back(testing::NanSensitiveFloatNear(value, size * 1e-5f + 1e-6f));
    }
    return testing::ElementsAreArray(each);
}

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

// v = (1.5, 2, 0.25, -4)
TEST(Eval, Floats) {
    // Modifiers work in the order in which they are written: of -4, abs.neg makes -4 and neg.abs
    // makes 4. MOD follows the sign of the divisor and REM that of the dividend: for -4 and 1.5,
    // MOD gives -4 + 3 * 1.5 = 0.5 and REM gives -4 + 2 * 1.5 = -1.
    const struct {
        // RSQ of -1.0 puts NaN into t, and nmin, nmax and nclamp must then take the other operand:
        // with v.y that is 2. In quantizeToF16, halves near 4101 are 4 apart, so it becomes 4100,
        // and 70000 lies beyond the largest half, 65504, and becomes infinity.
        const char* code;
        // A channel outside the write mask is expected as kNan. The refract row works on scalars:
        // the dot product is 0.25, the root of 1 - 0.25 * (1 - 0.0625) is 0.875, and 0.125 -
        // (0.125 + 0.875) gives -0.875. In the reflect row the dot product is -0.0625, which adds
        // 0.03125 to each channel.
        std::initializer_list<float> result;
    } kRows[] = {
        {"MOV result, v.wzyx", {-4, 0.25, 2, 1.5}},
        {"MOV result, v.neg", {-1.5, -2, -0.25, 4}},
        {"MOV result, v.abs.neg", {-1.5, -2, -0.25, -4}},
        {"MOV result, v.neg.abs", {1.5, 2, 0.25, 4}},
        {"MOV result.sat, v", {1, 1, 0.25, 0}},
        {"MOV result.yw, v.xxxy", {kNan, 1.5, kNan, 2}},
        {"MOV result, vec4(1.0, 2.0, 3.0, 4.0).xxyy", {1, 1, 2, 2}},
        {"ADD result, v, 1.0", {2.5, 3, 1.25, -3}},
        {"SUB result, v, v.y", {-0.5, 0, -1.75, -6}},
        {"MUL result, v, v", {2.25, 4, 0.0625, 16}},
        {"MAD result, v, v, v", {3.75, 6, 0.3125, 12}},
        {"DIV result, v, v.z", {6, 8, 1, -16}},
        {"MOD result, v, v.x", {0, 0.5, 0.25, 0.5}},
        {"REM result, v, v.x", {0, 0.5, 0.25, -1}},
        {"MAX result, v, 1.75", {1.75, 2, 1.75, 1.75}},
        {"MIN result, v, 1.75", {1.5, 1.75, 0.25, -4}},
        {"STEP result, 1.5, v", {1, 1, 0, 0}},
        {"FLOOR result, v", {1, 2, 0, -4}},
        {"FRAC result, v", {0.5, 0, 0.25, 0}},
        {"SIGN result, v", {1, 1, 1, -1}},
        {"RSQ result, v.abs", {0.8164966, 0.7071068, 2, 0.5}},
        {"POW result, v.abs, 2.0", {2.25, 4, 0.0625, 16}},
        {"SIN result, v", {0.9974950, 0.9092974, 0.2474040, 0.7568025}},
        {"DP2 result, v, v", {6.25, 6.25, 6.25, 6.25}},
        {"DP4 result.x, v, v", {22.3125, kNan, kNan, kNan}},
        {"DOT result, v.xyz, v.zyx", {4.75, 4.75, 4.75, 4.75}},
        {"NORM result.xy, v.xw", {0.3511234, -0.9363292, kNan, kNan}},
        {"CROSS result.xyz, v.xyz, v.yzx", {2.9375, -1.75, -3.625, kNan}},
        {"INTRINSIC result, mix, [v, v.x, 0.5]", {1.5, 1.75, 0.875, -1.25}},
        {"INTRINSIC result, clamp, [v, 0.0, 1.0]", {1, 1, 0.25, 0}},
        {"INTRINSIC result, smoothstep, [0.0, 4.0, v]", {0.3164063, 0.5, 0.0112305, 0}},
        {"INTRINSIC result, atan2, [v.wxyz, v]", {-1.2120257, 0.6435011, 1.4464413, 3.0791738}},
        {"INTRINSIC result, reflect, [v, v.z]", {1.53125, 2.03125, 0.28125, -3.96875}},
        {"INTRINSIC result, refract, [v.z, 1.0, 0.5]", {-0.875, -0.875, -0.875, -0.875}},
        {"RSQ t, -1.0 \n MOV t.zw, v.xxzw \n INTRINSIC result, nmin, [t, v.y]", {2, 2, 0.25, -4}},
        {"RSQ t, -1.0 \n MOV t.zw, v.xxzw \n INTRINSIC result, nmax, [t, v.y]", {2, 2, 2, 2}},
        {"RSQ t, -1.0 \n MOV t.zw, v.xxzw \n INTRINSIC result, nclamp, [t, 0.0, 0.125]",
         {0, 0, 0.125, 0}},
        {"INTRINSIC result, roundEven, [vec4(2.5, 3.5, -2.5, 0.5)]", {2, 4, -2, 0}},
        {"INTRINSIC result, quantizeToF16, [vec4(4101.0, 0.00001, -0.1, 70000.0)]",
         {4100, 0, -0.09997559, std::numeric_limits<float>::infinity()}},
        {"INTRINSIC result, unpackUnorm4x8, [0xff330080]", {0.5019608, 0, 0.2, 1}},
        {"INTRINSIC result, unpackSnorm4x8, [0x7f80c000]", {0, -0.503937, -1, 1}},
        {"INTRINSIC result.xy, unpackUnorm2x16, [0xffff3333]", {0.2, 1, kNan, kNan}},
        {"INTRINSIC result.xy, unpackSnorm2x16, [0x80007fff]", {1, -1, kNan, kNan}},
        {"INTRINSIC result, modf, [v, t]", {0.5, 0, 0.25, 0}},
        {"INTRINSIC t, modf, [v, result]", {1, 2, 0, -4}},
        {"INTRINSIC result, frexp, [v, number]", {0.75, 0.5, 0.5, -0.5}},
        {"CONVERT result, n", {7, -7, 2, -2147483648.0f}},
        {"CONVERT result, k", {7, 4294967289.0f, 2, 2147483648.0f}},
        {"SET.gt result, v, 1.5", {0, 1, 0, 0}},
        {"CSELECT.gz result, v, v, 9.0", {1.5, 2, 0.25, 9}},
        {"SELECT.lt result, v, 1.75, v", {1.75, 2, 1.75, 1.75}},
        {"MOV result, v \n CMOV.eq result, v, 2.0, 8.0", {1.5, 8, 0.25, -4}},
        {"MOV result, v \n CMOV.eq result.sat, v, 2.0, 8.0", {1.5, 1, 0.25, -4}},
        {"CMP.lez result, v, v, 5.0", {0, 0, 0, 5}},
        {"MOV result.x, u", {kNan, kNan, kNan, kNan}},
        {"ADD result, v, t", {kNan, kNan, kNan, kNan}},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.code);
        const EvalResult result = runCode(row.code);
        // Goes on after a failure, so that one run shows all the rows that are wrong.
        EXPECT_EQ(result.error, "");
        EXPECT_THAT(floatsOf(result), isNear(row.result));
    }
}

// n = (7, -7, 2, lowest), k the same bits unsigned
TEST(Eval, Integers) {
    // Plain arithmetic wraps, so the lowest integer doubled is 0, while ADDSAT stops at kLow, and
    // 1 - kLow stops at kHigh. Integer MOD keeps the sign of the dividend, unlike that of floats:
    // -7 and 4 give -3.
    constexpr int32_t kLow = std::numeric_limits<int32_t>::min();
    // Unsigned division and shift see -7 as 4294967289, and half of that is 2147483644, or kHigh -
    // 3. Converting -4.0 to unsigned gives 0, and -4000000000.0 to signed stops at kLow.
    constexpr int32_t kHigh = std::numeric_limits<int32_t>::max();
    // A shift by 33 shifts by 1. COMPARE gives -1 for true where SET gives 1. BITEXTRACT takes
    // three bits from bit 1: for -7 these are 100, which the sign extends to -4. BITINSERT puts
    // 101 into bits 4 to 6, so 7 becomes 7 + 80 = 87. BITFIND_MSB looks for the highest bit that
    // differs from the sign, bit 2 for -7.
    const struct {
        const char* code;
        // The 16-bit rows wrap and are then extended: 7 + 32767 = 32774 becomes -32762 as a signed
        // number, and 7 * 10000 = 70000 becomes 4464 as an unsigned one.
        std::array<int32_t, 4> result;
    } kRows[] = {
        {"MOV number, n.neg", {-7, 7, -2, kLow}},
        {"ADD number, n, n", {14, -14, 4, 0}},
        {"ADDSAT number, n, n", {14, -14, 4, kLow}},
        {"SUBSAT number, 1, n", {-6, 8, -1, kHigh}},
        {"MUL number, n, 3", {21, -21, 6, kLow}},
        {"MULHI number, n, n", {0, 0, 0, 0x40000000}},
        {"DIV number, n, 2", {3, -3, 1, kLow / 2}},
        {"MOD number, n, 4", {3, -3, 2, 0}},
        {"DIV uvec4 number, k, 2u", {3, kHigh - 3, 1, 0x40000000}},
        {"RSHIFT number, n, 1", {3, -4, 1, kLow / 2}},
        {"RSHIFT uvec4 number, k, 1u", {3, kHigh - 3, 1, 0x40000000}},
        {"LSHIFT number, n, 33", {14, -14, 4, 0}},
        {"AND_BITWISE number, n, 6", {6, 0, 2, 0}},
        {"NOT_BITWISE number, n", {-8, 6, -3, kHigh}},
        {"ABS number, n", {7, 7, 2, kLow}},
        {"MAX number, n, 3", {7, 3, 3, 3}},
        {"MAX uvec4 number, k, 3u", {7, -7, 3, kLow}},
        {"COMPARE.ge number, n, 2", {-1, 0, -1, 0}},
        {"COMPARE.ge number, k, 2u", {-1, -1, -1, -1}},
        {"COMPARE.lt number, v, 1.5", {0, 0, -1, -1}},
        {"BITEXTRACT number, n, 1, 3", {3, -4, 1, 0}},
        {"BITINSERT number, n, 5, 4, 3", {87, -39, 82, kLow + 80}},
        {"BITFIND_MSB number, n", {2, 2, 1, 30}},
        {"BITFIND_LSB number, n", {0, 0, 1, 31}},
        {"POPCOUNT number, n", {3, 30, 1, 1}},
        {"BITREV number, n", {kLow + 0x60000000, -1610612737, 0x40000000, 1}},
        {"UCARRY number, k, k", {0, 1, 0, 1}},
        {"CONVERT number, v", {1, 2, 0, -4}},
        {"CONVERT number.rte, v", {2, 2, 0, -4}},
        {"CONVERT uvec4 number, v", {1, 2, 0, 0}},
        {"MUL t, v, 1000000000.0 \n CONVERT number, t", {1500000000, 2000000000, 250000000, kLow}},
        {"BITCAST number, v", {0x3fc00000, 0x40000000, 0x3e800000, -1065353216}},
        {"ANY number, n", {1, 1, 1, 1}},
        {"INTRINSIC t, frexp, [v, number]", {1, 2, -1, 3}},
        {"INTRINSIC number.x, packUnorm4x8, [v] \n INTRINSIC number.y, packSnorm4x8, [v] \n"
         "INTRINSIC number.z, packUnorm2x16, [vec2 v.zw] \n"
         "INTRINSIC number.w, packSnorm2x16, [vec2 v.zw]",
         {0x0040ffff, static_cast<int32_t>(0x81207f7f), 0x4000, static_cast<int32_t>(0x80012000)}},
        {"ADD svec4 number, n, 32767", {-32762, 32760, -32767, 32767}},
        {"MUL usvec4 number, k, 10000u", {4464, 61072, 20000, 0}},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.code);
        const EvalResult result = runCode(row.code);
        // Ends the test, since after an error there are no outputs and at() below would throw.
        ASSERT_EQ(result.error, "");
        EXPECT_THAT(intsOf(result.outputs.at("number")), testing::ElementsAreArray(row.result));
    }
}

// The head is entered from start with t = v, u = v.wzyx and i = 0. Each of the three rounds
// through body swaps t and u and raises i, so at i = 3, when the jump to end is taken, t holds
// v.wzyx. The label of the block that was left decides which value each phi takes.
TEST(Eval, Phis) {
    const EvalResult result = runCode(R"(
        LABEL   start:
        JMP     head
        LABEL   head:
        SPV_PHI t, {[v, start], [u, body]}
        SPV_PHI u, {[v.wzyx, start], [t, body]}     // the two swap their values
        SPV_PHI i, {[0, start], [j, body]}
        JMPC.ge end, i, 3
        JMP     body
        LABEL   body:
        ADD     j, i, 1
        JMP     head
        LABEL   end:
        MOV     result, t
    )");
    EXPECT_EQ(result.error, "");
    EXPECT_THAT(floatsOf(result), isNear({-4, 0.25, 2, 1.5}));
}

// JMPC wants all channels, so v.w = -4 keeps the jump for v > 0.0 from being taken, while one
// channel above 1.75 is enough for JMP_ANY. The condition ne is the exception: the vectors differ
// although v.y is 2. The lz rows read the same bits, which are below zero only as a signed number,
// and nan meets eq_uq but not eq.
TEST(Eval, Jumps) {
    const struct {
        const char* jump;
        bool isTaken;
    } kRows[] = {
        {"JMPC.gt there, v.x, 1.0", true},
        {"JMPC.gt there, v.z, 1.0", false},
        {"JMPC.gt there, v, 0.0", false},
        {"JMPC.gt there, v, -5.0", true},
        {"JMP_ANY.gt there, v, 1.75", true},
        {"JMP_ANY.gt there, v, 2.0", false},
        {"JMPC.ne there, v, 2.0", true},
        {"JMPC.ne there, v.y, 2.0", false},
        {"JMPC.lz there, n.y", true},
        {"JMPC.lz there, k.y", false},
        {"JMPC.lt there, n.y, k.x", true},
        {"JMPC.and there, n.x, 8", false},
        {"JMP_ANY.eq_uq there, v.x, nan", true},
        {"JMPC.eq there, v.x, nan", false},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.jump);
        // Without the jump, number becomes 0 and RET keeps the code behind the label from running;
        // with it, number becomes 1.
        const EvalResult result = runCode(std::string(row.jump) + R"(
            MOV number, 0
            RET
            LABEL there:
            MOV number, 1)");
        ASSERT_EQ(result.error, "");
        EXPECT_EQ(result.outputs.at("number")[0].bits, row.isTaken);
    }
}

// The first call gets a = -v, so a.x is negative and RET leaves u = -2v. The second gets a = 2v
// and takes the jump, which doubles c to 8v and lets the function end without a RET. By then i has
// gone from 1 to 2, and as the place of list[i.x] is found at the return, the value lands in
// list[2]. The sum is 9v + 1.
TEST(Eval, Calls) {
    const EvalResult result = run(std::string(kHead) + R"(
        function @twice(void)(vec4 inparm a, vec2 ioparm b, vec4 outparm c) {
            ADD     c, a, a
            ADD     b, b, 1.0
            ADD     i, i, 1
            JMPC.gz again, a.x
            RET
            LABEL   again:
            MUL     c, c, 2.0
        }
        function @main(void)() {
            MOV     i, 0
            MOV     t, v
            PARM    @twice, [v.neg, t.yx, u]
            CALL    @twice
            PARM    @twice, [u.neg, t.zw, list[i.x]]
            CALL    @twice
            ADD     result, t, list[2]
            MOV     number, i
            RET
        }
    )");
    ASSERT_EQ(result.error, "");
    // t = v + (1, 1, 1, 1) through the swizzles; the second result is 4 * 2 * v
    EXPECT_EQ(result.outputs.at("number")[0].bits, 2u);
    EXPECT_THAT(floatsOf(result), isNear({14.5, 19, 3.25, -35}));
}

// A matrix lies in registers, one for each column. MUL m, v adds the columns weighted by v: x is
// 1.5 * 1.5 + 2 * 2 + 0 - 4 = 2.25. MUL v, m takes the dot product with each column: with (2, 2,
// 2, 2) it is 2 * -0.25 = -0.5.
TEST(Eval, ArraysAndMatrices) {
    // In the row that squares m, each column is 2v and the sum of its channels is -0.5, so each
    // column of the product is -v; the destination is also both sources. The last row multiplies
    // by a matrix and then by its inverse, which must give t back.
    const struct {
        const char* code;
        std::initializer_list<float> result;
    } kRows[] = {
        {"MOV list[2], v \n MOV i, 2 \n MOV result, list[i.x].wzyx", {-4, 0.25, 2, 1.5}},
        {"MOV i, 1 \n MOV list[1], v \n MOV list[i.x].y, 9.0 \n MOV result, list[1]",
         {1.5, 9, 0.25, -4}},
        {"STARR list, 3, v \n LDARR result, list, 3", {1.5, 2, 0.25, -4}},
        {"MOV m[0], v \n MOV m[1], v.y \n MOV m[2], 0.0 \n MOV m[3], 1.0 \n MUL result, m, v",
         {2.25, 3, 0.375, -6}},
        {"MOV m[0], v \n MOV m[1], v.y \n MOV m[2], 0.0 \n MOV m[3], 1.0 \n MUL result, v, m",
         {22.3125, -0.5, 0, -0.25}},
        {"MOV m[0], v \n MOV m[1], v \n MOV m[2], v \n MOV m[3], v \n MUL m, m, 2.0 \n"
         "MUL m, m, m \n MOV result, m[1]",
         {-1.5, -2, -0.25, 4}},
        {"MOV m[0], v \n MOV m[1], v.yxwz \n MOV m[2], v.zwxy \n MOV m[3], v.wzyx \n"
         "INTRINSIC result.x, determinant, [m]",
         {32.28515625, kNan, kNan, kNan}},
        {"MOV m[0], v \n MOV m[1], v.yxwz \n MOV m[2], v.zwxy \n MOV m[3], v.wyzx \n"
         "MOV t, vec4(1.0, 2.0, 3.0, 4.0) \n MUL u, m, t \n INTRINSIC m, matrixinverse, [m] \n"
         "MUL result, m, u",
         {1, 2, 3, 4}},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.code);
        const EvalResult result = runCode(row.code);
        EXPECT_EQ(result.error, "");
        EXPECT_THAT(floatsOf(result), isNear(row.result));
    }
}

// The text stops inside main: the test appends the instructions of a row, RET and the closing
// brace. The array u has one block for each element, and b ends in an array without a size, so the
// test decides how long it is.
constexpr char kBlocks[] = R"(VK:compute
group_size 1 1 1
struct Light {
    vec3 position;
    float[3] weights;
    mat3 transform;
    mat2 layout(row_major) place;
}
struct Scene {
    uint count;
    struct Light[2] lights;
    vec2[] rest;
}
struct Scene[2] uniform layout(std140 set=0 binding=0) u;
struct Scene buffer layout(std430 set=0 binding=1) b;
struct Light global light;
struct Light global copy;
vec4 global t;
mat3 global m;
mat2 global p;
uint global i;
uint global old;
function @main(void)() {
)";

// The matrix rows read the same words in two ways: with a stride of 16 bytes, column 1 is words 4,
// 5, 6, but with row_major it is words 1, 5, 9. In the ATOMMIN rows the same bits are -1 as an
// int, which is less than 2, and 4294967295 as a uint, which is not.
TEST(Eval, Memory) {
    // What goes into b is read back from its words.
    const struct {
        // Addresses count bytes and expected words count fours: the offset 4u.ls2 is 4 << 2 = 16
        // and hits word 4. Storing t.yzw at 16 puts the second to fourth components into words 4
        // to 6, without a gap for x.
        const char* code;
        uint32_t firstWord;
        std::vector<int32_t> words;
    } kRows[] = {
        {"STORE i, b, 4u, 77u", 1, {77}},
        {"MOV i, 4u \n STORE i, b, i, 77u", 1, {77}},
        {"STORE i, b, 4u.ls2, 77u", 4, {77}},
        {"STORE t.yzw, b, 16u, ivec4(1, 2, 3, 4)", 4, {2, 3, 4}},
        {"LOAD i, b, 0u \n ADD i, i, 1u \n STORE i, b, 4u, i", 0, {0, 1, 2}},
        {"LOAD t.zw, b, 4u \n STORE uint t, b, 0u, uint t.w", 0, {2, 1, 2}},
        {"LOAD m, b{matrix 16}, 0u \n STORE t.xyz, b, 0u, m[1]", 0, {4, 5, 6, 3}},
        {"LOAD m, b{matrix 16 row_major}, 0u \n STORE t.xyz, b, 0u, m[1]", 0, {1, 5, 9, 3}},
        {"LOAD p, b{matrix 8}, 0u \n STORE p, b{matrix 8 row_major}, 0u, p", 0, {0, 2, 1, 3}},
        {"ATOMADD old, b, 8u, 5u \n STORE old, b, 0u, old", 0, {2, 1, 7}},
        {"ATOMCMPXCHG old, b, 8u, uvec2(2u, 9u)", 0, {0, 1, 9}},
        {"ATOMCMPXCHG old, b, 8u, uvec2(3u, 9u)", 0, {0, 1, 2}},
        {"ATOMMIN int old, b, 8u, int -1", 0, {0, 1, -1}},
        {"ATOMMIN old, b, 8u, 4294967295u", 0, {0, 1, 2}},
        {"SUB i, uint b.yyyy, 80u \n STORE i, b, 0u, i", 0, {320}},
        {"LOAD i, u[1], 0u \n STORE i, b, 0u, i", 0, {55}},
        {"ADD i, uint u[1].x, 4u \n LOAD i, i, 0u \n STORE i, b, 0u, i", 0, {56}},
    };
    EvalInput input;
    // Word i holds i, so each value that is read tells where it came from. The 100 words also make
    // the size that b.y gives, 400 bytes, from which one row takes 80 to get 320.
    for (uint32_t i = 0; i < 100; ++i) input.memory["b"].push_back(i);
    // Two different words, so that a row which adds 4 to the address in u[1].x must read 56 and
    // not 55.
    input.memory["u[1]"] = {55, 56};
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.code);
        const ShaderPtr shader = readShader(std::string(kBlocks) + row.code + "\nRET\n}\n");
        const EvalResult result = evaluate(shader.get(), input);
        ASSERT_EQ(result.error, "");
        const auto words = intsOf(result.memory.at("b"));
        // Only the words that the row lists are compared; the others are not looked at.
        const auto first = words.begin() + row.firstWord;
        EXPECT_EQ(std::vector<int32_t>(first, first + row.words.size()), row.words);
    }
}

// A whole struct against its members, read one by one at the places that the rules of each layout
// give them.
TEST(Eval, LayoutsOfBlocks) {
    const struct {
        const char* layout;
        // In std140 the array starts at 16 with a stride of 16, so the mat3 starts at 64 and, with
        // three columns of 16 bytes, the mat2 at 112. In std430 the floats follow the vec3 at 12
        // and end at 24, the mat3 is aligned to 32, and the mat2 starts at 80.
        uint32_t weights, weightStride, transform, place;
    } kRows[] = {{"std140", 16, 16, 64, 112}, {"std430", 12, 4, 32, 80}};
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.layout);
        const auto at = [](uint32_t offset) { return std::to_string(offset) + "u\n"; };
        // In registers the struct takes one for position, three for weights, three for transform
        // and two for place. So light[3] is weights[2], light[5] the second column of transform
        // and light[8] the second column of place.
        std::string text = R"(VK:fragment
            struct Light {
                vec3 position;
                float[3] weights;
                mat3 transform;
                mat2 layout(row_major) place;
            }
            struct Light buffer layout(set=0 binding=0 )";
        text += std::string(row.layout) + R"() b;
            struct Light global light;
            vec4 out layout(location=0) whole;
            vec4 out layout(location=1) parts;
            vec4 global column;
            function @main(void)() {
            LOAD light, b, 0u
            MOV float whole.x, float light[0].y
            MOV float whole.y, float light[3].x
            MOV float whole.z, float light[5].z
            MOV float whole.w, float light[8].x
            LOAD float parts.x, b, 4u
        )";
        text += "LOAD float parts.y, b, " + at(row.weights + 2 * row.weightStride);
        // The columns of a mat3 are 16 bytes apart in both layouts, so this is z of the second
        // one, the same as light[5].z.
        text += "LOAD float parts.z, b, " + at(row.transform + 16 + 8);
        // In a row_major matrix the first row comes first, so the x of the second column lies 4
        // bytes in, whatever the stride.
        text += "LOAD float parts.w, b, " + at(row.place + 4) + "RET\n}\n";
        const ShaderPtr shader = readShader(text);
        // No input is needed: both outputs come from one run, and so from the same contents made
        // from the seed.
        const EvalResult result = evaluate(shader.get());
        ASSERT_EQ(result.error, "");
        EXPECT_EQ(floatsOf(result, "whole"), floatsOf(result, "parts"));
    }
}

// Each error must come from the evaluator and name what it met. Four is the first index behind the
// registers of list, and -1 counts as a huge unsigned one. Dividing by 0 is not an error by
// itself; the jump that depends on the quotient is. The endless loop is ended by the default of
// maxSteps.
TEST(Eval, SaysWhatItDoesNotKnow) {
    const struct {
        const char* code;
        const char* error;
    } kRows[] = {
        {"DST result, v, v", "main: 000: DST"},
        {"LITP result, v, v, v", "an instruction that is not known"},
        {"ADD snorm16 t.x, v, v", "a type that is not known"},
        {"SET.and result, v, v", "a condition that is not known"},
        {"INTRINSIC result, frexp, [v]", "a function that is not known"},
        {"MOV result.sat0, v", "a modifier that is not known"},
        {"JMPC.gt there, u.x, 0.0 \n LABEL there:", "a value that nobody wrote"},
        {"MOV result, list[i.x]", "an index that nobody wrote"},
        {"MOV i, 4 \n MOV result, list[i.x]", "an index behind the variable"},
        {"MOV i, -1 \n MOV result, list[i.x]", "an index behind the variable"},
        {"LOAD t, 4u, 0u", "no word of memory at address 4"},
        {"LOAD t, uint i, 0u", "an address that nobody wrote"},
        {"LABEL there: \n JMP there", "the shader does not end"},
        {"UNREACHABLE", "never to be reached"},
        {"DIV number, n, 0 \n JMPC.gt there, number.x, 0 \n LABEL there:", "nobody wrote"},
    };
    for (const auto& row : kRows) {
        EXPECT_THAT(runCode(row.code).error, HasSubstr(row.error)) << row.code;
    }
}

// Initial values hold where the input gives none. The destination channel picks from the swizzle,
// so with the mask yz, tint.xwy gives its second and third letters, w = 4 and y = 2. Of plain only
// two words are given, and y is the second of them.
TEST(Eval, ValuesOfUniforms) {
    const std::string text = std::string(kHead) + R"(
        struct Light { vec4 color; float[2] weights; }
        struct Light[2] uniform lights flags(0x1);
        float[2] uniform steps = {float(0.25), float(-2.0)};
        vec4 uniform tint = vec4(1.0, 2.0, 3.0, 4.0);
        vec4 uniform plain;
        function @main(void)() {
        MOV     i, 1
        MOV     result.x, steps[i.x].x
        MOV     result.yz, tint.xwy
        MOV     result.w, plain.y
        RET
        }
    )";
    const ShaderPtr shader = readShader(text);
    EvalInput input;
    input.values["plain"] = evalFloats({5, 6});
    EXPECT_THAT(floatsOf(evaluate(shader.get(), input)), isNear({-2, 4, 2, 6}));
}

// From the middle level on variables live in registers, and blocks are reached by their addresses.
TEST(Eval, ExpandedCode) {
    // The array list starts at temp(10), so temp(12) is its element 2, which LDARR finds through
    // a0. The parameter of half lives in temp(30), so the call needs no PARM: -4 goes in and -2
    // comes out. The last two lines meet in r3 although their temps differ: the vec2 written from
    // channel 1 covers the channel 2 that is then read.
    const ShaderPtr shader = readShader(R"(VK:fragment
        level 5
        struct Data { uint[4] words; }
        struct Data[2] buffer layout(std430) b;
        uvec2[2] storage block_addr b_BaseAddr;
        function @half(void)(float ioparm a ==> temp(30)) {
            MUL     a, a, 0.5
        }
        vec4 in v;
        vec4 out result;
        vec4[3] global list ==> temp(10);
        uint global loaded;
        int addr_reg a0;
        function @main(void)() {
            MOV     temp(12), v.wzyx
            MOVA    a0, 2
            LDARR   vec4 temp(20), vec4 list, a0
            MOV     float temp(30), float temp(20).x
            CALL    @half
            LOAD    loaded, uvec2 b_BaseAddr[1].xxxx, 8u
            CONVERT float result.x, loaded
            MOV     result.y, float temp(30).xxxx
            MOV     vec2 temp(21){r3.<1}, float 7.0
            MOV     result.z, float temp(22).xxxx{r3.<2}
        }
    )");
    EvalInput input = someInput();
    // The address of b[1] plus 8 bytes leads to the third word, 3, which result.x expects as a
    // float.
    input.memory["b[1]"] = {1, 2, 3, 4};
    const EvalResult result = evaluate(shader.get(), input);
    EXPECT_EQ(result.error, "");
    EXPECT_THAT(floatsOf(result), isNear({3, -2, 7, kNan}));
}

// Inputs arrive and outputs are expected where register allocation has put them.
TEST(Eval, AllocatedCode) {
    // v arrives in channels z and w of r1, and its swap (2, 1.5) goes to r5. The index in a0.y is
    // 1, so the operand at r4 reads r5, and adding 1.0 gives (3, 2.5). They are written from
    // channel 1 of r0 on, where the output is expected as well.
    const ShaderPtr shader = readShader(R"(VK:fragment
        level 7
        vec2 in v;
        vec2 out result;
        vec2[2] global list;
        int addr_reg a0;
        function @main(void)() {
            MOV     list[1]{r5.<0}, v.yx{r1.<2}
            MOVA    a0{a0.<1}, 1
            ADD     result{r0.<1}, vec2 list[a0.y]{r4.<0}, 1.0
        }
    )");
    const auto place = [&](NUR_Symbol* symbol, uint32_t reg, uint32_t channel) {
        symbol->hwRegister = reg;
        symbol->hwChannel = channel;
    };
    // The input above gets its place on the variable itself, but the output and the address
    // register get theirs on the symbol of their first virtual register.
    const auto firstRegister = [&](const char* name) {
        const NUR_Symbol* variable = findSymbol(shader.get(), name);
        return NUR_Shader_FindVirRegSymbol(shader.get(), variable->firstVirReg);
    };
    place(findSymbol(shader.get(), "v"), 1, 2);
    place(firstRegister("result"), 0, 1);
    place(firstRegister("a0"), NUR_HWREG_A0, 1);
    // From here on indices are read from hardware registers, so the places above must agree with
    // those in the text.
    shader->isRegsAllocated = 1;
    const EvalResult result = evaluate(shader.get(), someInput());
    EXPECT_EQ(result.error, "");
    EXPECT_THAT(floatsOf(result), isNear({3, 2.5, kNan, kNan}));
}

// Of 0.3, a medium precision copy may keep the half below, the half above or the number itself.
// Two copies of it are shortened alike, so their difference is 0 for each seed. The sum 65537.5 is
// too large for a half and may become the largest one or infinity. Of 65543 the low 16 bits are 7,
// while -7 fits and never changes.
TEST(Eval, MediumPrecisionWithASeed) {
    const struct {
        const char* code;
        std::set<float> results;
    } kRows[] = {
        {"MOV result, 0.3", {0.3f}},
        {"MOV a, 0.3 \n MOV result, a", {0.29980469f, 0.3f, 0.30004883f}},
        {"MOV a, 0.3 \n MOV b, 0.3 \n SUB result, a, b", {0}},
        {"ADD a, v.x, 65536.0 \n MOV result, a",
         {65504, 65537.5f, std::numeric_limits<float>::infinity()}},
        {"ADD c, n.y, 0 \n CONVERT result, c", {-7}},
        {"ADD c, n.x, 65536 \n CONVERT result, c", {7, 65543}},
    };
    for (const auto& row : kRows) {
        std::set<float> results;
        EvalInput input = someInput();
        // The sets must be equal, so within these 100 seeds each listed value has to turn up, and
        // no other.
        for (uint32_t seed = 0; seed < 100; ++seed) {
            input.halfSeed = seed;
            results.insert(floatsOf(evaluate(readShader(withMain(row.code)).get(), input))[0]);
        }
        EXPECT_EQ(results, row.results) << row.code;
    }
}

TEST(Eval, KillAndVertices) {
    // The condition holds in v.w alone, and one channel is enough to kill.
    EXPECT_TRUE(runCode("KILL.lz v").isKilled);
    EXPECT_FALSE(runCode("KILL.lz v.x").isKilled);

    const ShaderPtr shader = readShader(R"(VK:geometry
        vec4 out position;
        function @main(void)() {
            MOV position, 1.0
            EMIT0
            MOV position.x, 2.0
            EMIT0
            RESTART0
        }
    )");
    const EvalResult result = evaluate(shader.get());
    // Two vertices and the empty entry that RESTART0 adds.
    ASSERT_EQ(result.vertices.size(), 3u);
    EXPECT_EQ(result.vertices[0].at("position")[3].asFloat(), 1);
    EXPECT_EQ(result.vertices[1].at("position")[0].asFloat(), 2);
    EXPECT_FALSE(result.vertices[1].at("position")[3].isDefined);  // went with the first vertex
    EXPECT_TRUE(result.vertices[2].empty());
}

// Each invocation writes 100 plus its offset: 100, 104, 108, 112. The exclusive or with 12 turns
// offset 0 into 12 and 4 into 8, so each reads the word of its opposite. Without the first
// barrier, invocation 0 would read before the last one has written; without the second, it would
// overwrite word 0 before the last one has read it. The words end up reversed, and their sum is
// 424.
TEST(Eval, WorkGroup) {
    const ShaderPtr shader = readShader(R"(VK:compute
        group_size 4 1 1
        uint in "gl_LocalInvocationIndex";
        struct Data { uint[4] words; uint sum; }
        struct Data buffer layout(std430) b;
        uint global at;
        uint global value;
        uint global stored;
        function @main(void)() {
            LSHIFT  at, "gl_LocalInvocationIndex", 2u
            ADD     value, at, 100u
            STORE   stored, b, at, value
            BARRIER
            XOR_BITWISE at, at, 12u             // what the other end wrote
            LOAD    value, b, at
            BARRIER
            XOR_BITWISE at, at, 12u
            STORE   stored, b, at, value
            ATOMADD stored, b, 16u, value
            RET
        }
    )");
    std::vector<EvalInput> invocations(4);
    for (uint32_t i = 0; i < 4; ++i) invocations[i].values["gl_LocalInvocationIndex"] = {i};
    // Given to the first invocation only, because the group's memory is made from its input.
    invocations[0].memory["b"] = {0, 0, 0, 0, 0};
    const auto results = evaluateGroup(shader.get(), invocations);
    for (const EvalResult& result : results) EXPECT_EQ(result.error, "");
    EXPECT_THAT(intsOf(results[0].memory.at("b")), testing::ElementsAre(112, 108, 104, 100, 424));
}

TEST(Behaviour, SaysWhatChanged) {
    const std::string before = "ADD result, v, v \n MOV number, n";
    const struct {
        const char* after;
        const char* change;
    } kRows[] = {
        {"MUL result, v, 2.0 \n MOV number, n", ""},
        {"MUL result, v, 2.0001 \n MOV number, n", ""},
        {"ADD result, v, v \n MOV number, n \n MOV t, v", ""},
        {"ADD result, v, v \n ADD number, n, 1", "output 'number', word 0: "},
        {"ADD result.xyz, v, v \n MOV number, n", "output 'result', word 3: "},
        {"ADD result, v, v \n MOV number, n \n KILL", "it is killed now"},
        {"ADD result, v, v \n MOV number, n \n DST t, v, v", "it does not run any more"},
        {"ADD result, v, v \n MOV number, n \n LABEL a: \n JMP a", "does not end"},
    };
    const ShaderPtr old = readShader(withMain(before));
    for (const auto& row : kRows) {
        const ShaderPtr now = readShader(withMain(row.after));
        const std::string change = sameBehaviour(old.get(), now.get());
        // Carries the check for the rows without a change, since an empty string is part of every
        // text and the line below would accept anything.
        EXPECT_EQ(change.empty(), !*row.change) << change;
        EXPECT_THAT(change, HasSubstr(row.change));
    }
}

}  // namespace
