// Conditions and arithmetic on values that are known at compile time.
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "register_machine.h"

namespace tzc::test {
namespace {

// Checks with fixed cases how the library decides conditions and computes arithmetic on known
// values, how it reads constants and initialized uniforms, and how it packs, converts and indexes
// with them. The Fold fixture holds one shader and one function; its helpers append instructions
// and point their sources at constants or symbols. No shader is run: instructions are evaluated
// only after the matching predicate has said yes, and the results are compared with words worked
// out by hand. The cases that must be refused matter as much as the results, since folding them
// would change what a shader computes. Floats travel as their bit patterns in 32-bit words.
constexpr uint32_t bits(float value) {
    return std::bit_cast<uint32_t>(value);
}
const uint32_t kNan = bits(NAN);
// The same word is -2147483648 as a signed integer and 2147483648 as an unsigned one, so it shows
// which signedness a comparison used. Its one set bit is the top one, which the MSB conditions
// look at.
constexpr uint32_t kMin = 0x80000000;

// A function with operands of all kinds that can hold a known value.
struct Fold : testing::Test {
    TestShader shader;
    // Made from shader, so it must stay declared after it: members are initialized in the order of
    // their declaration.
    NUR_Function* function = shader.function("main");

    // Takes at most 32 words, which is not checked; those not given are zero. The id stays
    // NUR_NONE if adding fails, and the test goes on with a recorded failure, since ASSERT cannot
    // be used in a function that returns a value.
    uint32_t constant(uint32_t typeId, std::initializer_list<uint32_t> words) {
        uint32_t value[32] = {};
        std::copy(words.begin(), words.end(), value);
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddConstant(shader, typeId, value, &id), 0u);
        return id;
    }
    // Sets the flag and the constant together, as both belong to a uniform with a known value. For
    // an array the caller passes 0 and fills in constIds afterwards, one constant for each
    // element.
    NUR_Symbol* initUniform(const char* name, uint32_t typeId, uint32_t constId) {
        NUR_Symbol* symbol = shader.add(NUR_SYM_UNIFORM, name, typeId);
        symbol->flags |= NUR_UNIFLAG_INITIALIZED;
        symbol->uniform->constId = constId;
        return symbol;
    }
    // Appends to the fixture's one function, so instructions pile up over the cases of a loop.
    // Each case still gets new operands, which carry nothing over from the case before.
    NUR_Inst* inst(uint32_t opcode, uint32_t typeId, uint32_t condition = 0) {
        NUR_Inst* made = nullptr;
        EXPECT_EQ(NUR_Function_AddInstruction(function, opcode, typeId, &made), 0u);
        made->condition = condition;
        // Jumps have no destination to set up.
        if (made->dest) {
            made->dest->typeId = typeId;
            made->dest->swizzle = NUR_ENABLE_XYZW;
        }
        return made;
    }
    // The operand gets its type from the setter. A test that wants one register of a matrix or of
    // a 64-bit vector must set typeId after this call.
    void read(NUR_Operand* source, const NUR_Symbol* symbol, uint32_t swizzle = NUR_SWIZZLE_XYZW) {
        NUR_Operand_SetSymbol(source, function, symbol->id);
        source->swizzle = swizzle;
    }
    void readConst(NUR_Operand* source, uint32_t typeId, std::initializer_list<uint32_t> words) {
        NUR_Operand_SetConst(source, typeId, constant(typeId, words));
        source->swizzle = NUR_SWIZZLE_XYZW;
    }
};

// What folding should say; kOpen means that it must decline, because the answer is not known or
// the condition is not one it computes.
enum Outcome {
    kFalse,
    kTrue,
    kOpen
};

TEST_F(Fold, ConditionsOfImmediates) {
    struct Case {
        uint32_t condition;
        uint32_t typeA;
        uint32_t a;
        uint32_t typeB;
        uint32_t b;
        Outcome outcome;
    };
    // With mixed signedness the first operand's type decides: kMin < 1 is false if kMin is
    // unsigned, though the 1 is signed, and true the other way round. Near 1 halves are about
    // 0.001 apart, so 1.0001 rounds to 1. For the bitwise rows, 6 & 3 is 2 and counts as true,
    // while 4 & 3 is 0. The top bit of the byte 200 is bit 7, not bit 31, hence its open row.
    const Case cases[] = {
        {NUR_COND_NONE, NUR_TYPE_INT64, 0, NUR_TYPE_INT64, 0, kTrue},
        {NUR_COND_LT, NUR_TYPE_INT, kMin, NUR_TYPE_INT, 1, kTrue},
        {NUR_COND_LT, NUR_TYPE_UINT, kMin, NUR_TYPE_UINT, 1, kFalse},
        {NUR_COND_LT, NUR_TYPE_UINT, kMin, NUR_TYPE_INT, 1, kFalse},
        {NUR_COND_LT, NUR_TYPE_INT, kMin, NUR_TYPE_UINT, 1, kTrue},
        {NUR_COND_EQ, NUR_TYPE_FLOAT, kNan, NUR_TYPE_FLOAT, kNan, kFalse},
        {NUR_COND_NE, NUR_TYPE_FLOAT, kNan, NUR_TYPE_FLOAT, kNan, kTrue},
        {NUR_COND_EQ, NUR_TYPE_FLOAT, bits(0.0f), NUR_TYPE_FLOAT, bits(-0.0f), kTrue},
        // halves are floats in disguise, and 1.0001 is no half
        {NUR_COND_LT, NUR_TYPE_HALF, bits(-2.0f), NUR_TYPE_HALF, bits(-1.0f), kTrue},
        {NUR_COND_EQ, NUR_TYPE_HALF, bits(1.0001f), NUR_TYPE_HALF, bits(1.0f), kTrue},
        // bitwise conditions give bits, and any bit is true
        {NUR_COND_AND, NUR_TYPE_INT, 6, NUR_TYPE_INT, 3, kTrue},
        {NUR_COND_AND, NUR_TYPE_UINT, 4, NUR_TYPE_UINT, 3, kFalse},
        {NUR_COND_AND, NUR_TYPE_FLOAT, bits(1), NUR_TYPE_FLOAT, bits(1), kOpen},
        // the second operand does not matter, nor does its type
        {NUR_COND_LZ, NUR_TYPE_INT, uint32_t(-5), NUR_TYPE_FLOAT, bits(1), kTrue},
        {NUR_COND_SELMSB, NUR_TYPE_FLOAT, bits(-1), NUR_TYPE_INT, 0, kTrue},
        {NUR_COND_ALLMSB, NUR_TYPE_UINT, kMin, NUR_TYPE_UINT, 0, kTrue},
        {NUR_COND_ALLMSB, NUR_TYPE_INT, kMin, NUR_TYPE_INT, 0, kOpen},
        {NUR_COND_ANYMSB, NUR_TYPE_FLOAT, bits(-1), NUR_TYPE_FLOAT, 0, kOpen},
        {NUR_COND_NAN, NUR_TYPE_FLOAT, kNan, NUR_TYPE_FLOAT, 0, kOpen},
        {NUR_COND_UCARRY, NUR_TYPE_UINT, 1, NUR_TYPE_UINT, 1, kOpen},
        {NUR_COND_HELPER, NUR_TYPE_UINT, 1, NUR_TYPE_UINT, 1, kOpen},
        {NUR_COND_NE_UQ, NUR_TYPE_FLOAT, bits(1), NUR_TYPE_FLOAT, bits(2), kOpen},
        // the top bit of a narrow value is not that of its word
        {NUR_COND_SELMSB, NUR_TYPE_UCHAR, 200, NUR_TYPE_UCHAR, 0, kOpen},
        {NUR_COND_EQ, NUR_TYPE_UCHAR, 200, NUR_TYPE_UCHAR, 200, kTrue},
        {NUR_COND_EQ, NUR_TYPE_INT64, 1, NUR_TYPE_INT, 1, kOpen},
        {NUR_COND_EQ, NUR_TYPE_INT64, 1, NUR_TYPE_INT64, 1, kOpen},
        {NUR_COND_EQ, NUR_TYPE_CHAR_P4, 1, NUR_TYPE_CHAR_P4, 1, kOpen},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "condition " << c.condition << " type " << c.typeA);
        NUR_Inst* jump = inst(NUR_OP_JMPC, 0, c.condition);
        NUR_Operand_SetImmediate(jump->src[0], c.typeA, c.a);
        NUR_Operand_SetImmediate(jump->src[1], c.typeB, c.b);
        EXPECT_EQ(NUR_Inst_CanEvaluateCondition(jump), c.outcome != kOpen);
        // An open condition must not be evaluated: the predicate's yes is the precondition of the
        // call below.
        if (c.outcome == kOpen) continue;
        uint32_t channels[4];
        const uint32_t expected = c.outcome == kTrue;
        EXPECT_EQ(NUR_Inst_EvaluateCondition(jump, channels), expected);
        // The array starts uninitialized, so this also shows that all four channels are written,
        // even for scalar operands.
        EXPECT_THAT(channels, testing::Each(expected));
    }
}

// Arithmetic for drivers, which the library has no use for.
TEST_F(Fold, WhatOnlyDriversCompute) {
    const int32_t a[] = {1, 2, 3, 4}, b[] = {5, -6, 7, 8}, three = 3;
    // Runs one of the vector functions on four integers. Sources go in by address, which is why
    // the scale factor is passed as &three and not as a number.
    const auto result = [&](auto compute, const auto&... sources) {
        std::array<int32_t, 4> out{};
        compute(NUR_TYPE_INT_X4, sources..., out.data());
        return out;
    };
    EXPECT_THAT(result(NUR_ConstVec_Add, a, b), testing::ElementsAre(6, -4, 10, 12));
    EXPECT_THAT(result(NUR_ConstVec_MulComponents, a, b), testing::ElementsAre(5, -12, 21, 32));
    EXPECT_THAT(result(NUR_ConstVec_Scale, a, &three), testing::ElementsAre(3, 6, 9, 12));
    EXPECT_THAT(result(NUR_ConstVec_Double, b), testing::ElementsAre(10, -12, 14, 16));
    int32_t out;
    // Scalars are passed by address too: a + 2 points at 3 and b + 1 at -6, which gives the sum -3
    // and the product -18.
    NUR_ScalarConstVal_Add(NUR_TYPE_INT, a + 2, b + 1, &out);
    EXPECT_EQ(out, -3);
    NUR_ScalarConstVal_Mul(NUR_TYPE_INT, a + 2, b + 1, &out);
    EXPECT_EQ(out, -18);
    // A vector type makes the call do nothing, so out keeps the -18 from before. Had it multiplied
    // the first components, out would be 5.
    NUR_ScalarConstVal_Mul(NUR_TYPE_INT_X4, a, b, &out);  // no scalar
    EXPECT_EQ(out, -18);
    EXPECT_TRUE(NUR_ScalarConstVal_IsOne(NUR_TYPE_INT, a));
    // The integer 1 read as a float is a tiny denormal, not 1.0, so the type must decide how the
    // word is compared.
    EXPECT_FALSE(NUR_ScalarConstVal_IsOne(NUR_TYPE_FLOAT, a));
    const uint32_t same[] = {7, 7, 7, 7};
    EXPECT_TRUE(NUR_Const_AllComponentsEqual(NUR_TYPE_INT_X4, same, 7));
    EXPECT_FALSE(NUR_Const_AllComponentsEqual(NUR_TYPE_INT_X4, a, 1));
    // The words are all 7, but a sampler has no components to compare, so the answer is still
    // false.
    EXPECT_FALSE(NUR_Const_AllComponentsEqual(NUR_TYPE_SAMPLER_2D, same, 7));
    // As a float -0.0f equals 0, but as an integer its word is 0x80000000, so the same memory
    // passes for one type and fails for the other.
    const float zeros[] = {0, -0.0f, 0, 0};
    EXPECT_TRUE(NUR_Const_AllComponentsEqual(NUR_TYPE_FLOAT_X4, zeros, 0));
    EXPECT_FALSE(NUR_Const_AllComponentsEqual(NUR_TYPE_INT_X4, zeros, 0));
    // Five signed bits hold -16 to 15. Both ends pass here, and 16, one more than the upper end,
    // must fail although the other component still fits.
    NUR_Const offset = {.typeId = NUR_TYPE_INT_X2, .value = {.i32 = {-16, 15}}};
    EXPECT_TRUE(NUR_Const_Fits5BitOffset(&offset));
    offset.value.i32[1] = 16;
    EXPECT_FALSE(NUR_Const_Fits5BitOffset(&offset));
}

TEST_F(Fold, VectorsDecideByOneOrByAllChannels) {
    // The sources differ in the last channel alone. For JMPC that one channel makes NE true, while
    // EQ is false although three channels match. JMP_ANY with EQ is content with a single match,
    // and for CMOV one differing channel is not enough to make NE true.
    struct {
        uint32_t opcode;
        uint32_t condition;
        uint32_t expected;
    } const cases[] = {
        {NUR_OP_JMPC, NUR_COND_NE, 1},
        {NUR_OP_JMPC, NUR_COND_EQ, 0},
        {NUR_OP_JMP_ANY, NUR_COND_EQ, 1},
        {NUR_OP_CMOV, NUR_COND_NE, 0},
    };
    for (const auto& c : cases) {
        NUR_Inst* jump = inst(c.opcode, NUR_TYPE_INT_X4, c.condition);
        readConst(jump->src[0], NUR_TYPE_INT_X4, {1, 2, 3, 4});
        readConst(jump->src[1], NUR_TYPE_INT_X4, {1, 2, 3, 5});
        ASSERT_TRUE(NUR_Inst_CanEvaluateCondition(jump));
        // A caller that needs just the overall answer may pass null for the channels.
        EXPECT_EQ(NUR_Inst_EvaluateCondition(jump, nullptr), c.expected);
    }
}

// x != x is how shaders test for a NaN.
TEST_F(Fold, RegisterAgainstItself) {
    // Neither variable has a known value, so whatever is decided below follows from both sources
    // reading the same register.
    const NUR_Symbol* number = shader.add(NUR_SYM_VARIABLE, "i", NUR_TYPE_INT, NUR_STORAGE_GLOBAL);
    const NUR_Symbol* real = shader.add(NUR_SYM_VARIABLE, "f", NUR_TYPE_FLOAT, NUR_STORAGE_GLOBAL);
    // LT and GT are false for a NaN as well, so they can be decided for both types. LE, GE and EQ
    // hold for every float but NaN, and NE holds for NaN alone, so they stay open for floats;
    // folding NE to false would remove a shader's NaN test. NZ and AND depend on the value itself,
    // since x & x is x.
    struct {
        uint32_t condition;
        Outcome ofInt;
        Outcome ofFloat;
    } const cases[] = {
        {NUR_COND_LT, kFalse, kFalse},  {NUR_COND_GT, kFalse, kFalse},
        {NUR_COND_LE, kTrue, kOpen},    {NUR_COND_GE, kTrue, kOpen},
        {NUR_COND_EQ, kTrue, kOpen},    {NUR_COND_NE, kFalse, kOpen},
        {NUR_COND_NZ, kOpen, kOpen},    {NUR_COND_AND, kOpen, kOpen},
        {NUR_COND_EQ_UQ, kOpen, kOpen}, {NUR_COND_NONE, kTrue, kTrue},
    };
    for (const auto& c : cases) {
        for (const NUR_Symbol* symbol : {number, real}) {
            SCOPED_TRACE(testing::Message() << "condition " << c.condition);
            const Outcome outcome = symbol == number ? c.ofInt : c.ofFloat;
            NUR_Inst* jump = inst(NUR_OP_JMPC, 0, c.condition);
            read(jump->src[0], symbol);
            read(jump->src[1], symbol);
            EXPECT_EQ(NUR_Inst_CanEvaluateCondition(jump), outcome != kOpen);
            if (outcome != kOpen) {
                EXPECT_EQ(NUR_Inst_EvaluateCondition(jump, nullptr), outcome == kTrue);
            }
        }
    }
}

TEST_F(Fold, Arithmetic) {
    // Integer division by zero gives 0, and kMin / -1 wraps back to kMin, where plain C++ division
    // would be undefined. Signed division cuts towards zero, so -7 / 2 is -3, while the same word
    // unsigned is 4294967289 and gives 0x7ffffffc. Narrow results wrap at their own width and are
    // extended again: 100 + 100 is 200, which as a signed byte is -56, and 0xffff + 2 keeps its
    // lower 16 bits, 1.
    struct {
        uint32_t opcode;
        uint32_t typeId;
        uint32_t a;
        uint32_t b;
        uint32_t result;
    } const cases[] = {
        {NUR_OP_DIV, NUR_TYPE_INT, 7, 0, 0},
        {NUR_OP_DIV, NUR_TYPE_INT, kMin, uint32_t(-1), kMin},
        {NUR_OP_DIV, NUR_TYPE_INT, uint32_t(-7), 2, uint32_t(-3)},
        {NUR_OP_DIV, NUR_TYPE_UINT, uint32_t(-7), 2, 0x7ffffffc},
        {NUR_OP_SUB, NUR_TYPE_UINT, 1, 2, 0xffffffff},
        {NUR_OP_MUL, NUR_TYPE_INT, kMin, 2, 0},
        {NUR_OP_ADD, NUR_TYPE_CHAR, 100, 100, uint32_t(-56)},
        {NUR_OP_ADD, NUR_TYPE_USHORT, 0xffff, 2, 1},
        {NUR_OP_ADD, NUR_TYPE_FLOAT, bits(1.5f), bits(2.0f), bits(3.5f)},
        {NUR_OP_DIV, NUR_TYPE_FLOAT, bits(1.0f), bits(0.0f), bits(INFINITY)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "opcode " << c.opcode << " type " << c.typeId);
        NUR_Inst* add = inst(c.opcode, c.typeId);
        NUR_Operand_SetImmediate(add->src[0], c.typeId, c.a);
        NUR_Operand_SetImmediate(add->src[1], c.typeId, c.b);
        add->dest->swizzle = NUR_ENABLE_XZ;
        ASSERT_TRUE(NUR_Inst_IsConstArith(add));
        // The nines mark channels that nobody wrote. With x and z enabled, y and w must still hold
        // 9 after the call.
        uint32_t values[4] = {9, 9, 9, 9};
        NUR_Inst_EvaluateConstResult(add, values);
        EXPECT_THAT(values, testing::ElementsAre(c.result, 9, c.result, 9));
    }
    uint32_t typeId;
    // Types that do not match are not added: the first value comes back as it was, 1.5, together
    // with its type.
    EXPECT_EQ(NUR_Const_EvaluateBinaryOp(NUR_OP_ADD, bits(1.5f), NUR_TYPE_FLOAT, 2, NUR_TYPE_INT,
                                         &typeId),
              bits(1.5f));
    EXPECT_EQ(typeId, uint32_t{NUR_TYPE_FLOAT});
    // Halves from 2048 on are 2 apart, so 2049 lies midway between 2048 and 2050 and rounds to the
    // even neighbour, 2048.
    EXPECT_EQ(NUR_Const_EvaluateBinaryOp(NUR_OP_ADD, bits(2048), NUR_TYPE_HALF, bits(1),
                                         NUR_TYPE_HALF, &typeId),
              bits(2048));
}

// An operand whose value is not simply what lies there must not be folded as if it were.
TEST_F(Fold, OnlyPlainValuesAreConstant) {
    const NUR_Symbol* one = initUniform("one", NUR_TYPE_INT, constant(NUR_TYPE_INT, {1}));
    const NUR_Symbol* plain = shader.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_INT);
    // Builds 1 + 1, or 1 plus the symbol, and applies the change last so that no setter can undo
    // it. The unchanged integer case must be accepted, otherwise the refusals below would prove
    // nothing.
    const auto isFolded = [&](uint32_t typeId, const NUR_Symbol* symbol, auto change) {
        NUR_Inst* add = inst(NUR_OP_ADD, typeId);
        NUR_Operand_SetImmediate(add->src[0], typeId, 1);
        if (symbol) {
            read(add->src[1], symbol);
        } else {
            NUR_Operand_SetImmediate(add->src[1], typeId, 1);
        }
        change(add);
        return NUR_Inst_IsConstArith(add) != 0;
    };
    const auto asItIs = [](NUR_Inst*) {};
    EXPECT_TRUE(isFolded(NUR_TYPE_INT, one, asItIs));
    EXPECT_FALSE(isFolded(NUR_TYPE_INT, plain, asItIs));
    EXPECT_FALSE(isFolded(NUR_TYPE_HALF, nullptr, asItIs));
    EXPECT_FALSE(isFolded(NUR_TYPE_INT64, nullptr, asItIs));
    EXPECT_FALSE(isFolded(NUR_TYPE_CHAR_P4, nullptr, asItIs));
    // A folder that ignored the modifier would give 1 + 1 = 2 where the shader computes 1 - 1 = 0.
    EXPECT_FALSE(
        isFolded(NUR_TYPE_INT, one, [](NUR_Inst* add) { add->src[1]->modifier = NUR_SRCMOD_NEG; }));
    EXPECT_FALSE(isFolded(NUR_TYPE_INT, one, [](NUR_Inst* add) { add->src[1]->leftShift = 2; }));
    // The index comes from another uniform that has no initial value, so which register will be
    // read is not known yet.
    EXPECT_FALSE(isFolded(NUR_TYPE_INT, one, [&](NUR_Inst* add) {
        NUR_Operand_SetRelIndexing(add->src[1], plain->id);
        add->src[1]->indexMode = NUR_INDEX_X;
    }));
    EXPECT_FALSE(
        isFolded(NUR_TYPE_INT, nullptr, [](NUR_Inst* add) { add->dest->typeId = NUR_TYPE_FLOAT; }));
    // the move that takes its place still clamps, but cannot saturate the sum
    EXPECT_TRUE(isFolded(NUR_TYPE_INT, nullptr,
                         [](NUR_Inst* add) { add->dest->modifier = NUR_DSTMOD_SAT; }));
    EXPECT_FALSE(isFolded(NUR_TYPE_INT, nullptr,
                          [](NUR_Inst* add) { add->dest->modifier = NUR_DSTMOD_INT_SAT; }));
    EXPECT_FALSE(isFolded(NUR_TYPE_FLOAT, nullptr,
                          [](NUR_Inst* add) { add->dest->rounding = NUR_ROUND_RTZ; }));
    EXPECT_FALSE(NUR_Operand_IsConstOrInitUniform(nullptr));
}

// ---- reading operands

TEST_F(Fold, ValuesOfUniforms) {
    const uint32_t a = constant(NUR_TYPE_MAT2, {bits(1), bits(2), bits(3), bits(4)});
    const uint32_t b = constant(NUR_TYPE_MAT2, {bits(5), bits(6), bits(7), bits(8)});
    // The uniform keeps the pointer, and the fixture destroys its shader after the test body has
    // ended, when a local array would be gone.
    static uint32_t ids[2];  // outlives the shader
    ids[0] = a;
    ids[1] = b;
    NUR_Symbol* matrices = initUniform("m", shader.arrayOf(NUR_TYPE_MAT2, 2), 0);
    matrices->uniform->constIds = ids;

    NUR_Operand* operand = inst(NUR_OP_MOV, NUR_TYPE_FLOAT_X2)->src[0];
    read(operand, matrices, NUR_SWIZZLE_YYYY);
    operand->typeId = NUR_TYPE_FLOAT_X2;
    // The two matrices hold the numbers 1 to 8, two in each register. The index selects the matrix
    // by its first register, 0 or 2, and subIndex the column. Register 3 holds 7 and 8, and the
    // swizzle picks its second number, 2 * (3 + 1) = 8.
    for (uint32_t reg = 0; reg < 4; ++reg) {  // column by column
        NUR_Operand_SetRelIndexingImmed(operand, static_cast<int32_t>(reg & ~1u));
        operand->subIndex = reg & 1;
        uint32_t typeId = 0;
        EXPECT_TRUE(NUR_Operand_IsConstOrInitUniform(operand));
        EXPECT_EQ(NUR_Operand_GetConstChannelValue(operand, shader, 3, &typeId),
                  bits(2.0f * static_cast<float>(reg + 1)));
        EXPECT_EQ(typeId, uint32_t{NUR_TYPE_FLOAT});
    }
    // The loop leaves the index at register 2, the start of the second matrix, hence b. With 1 as
    // the last argument there is no constant left to find.
    EXPECT_EQ(NUR_Operand_GetUniformInitConst(shader, operand, matrices, matrices->uniform, 0), b);
    EXPECT_EQ(NUR_Operand_GetUniformInitConst(shader, operand, matrices, matrices->uniform, 1),
              NUR_NONE);
    // Two matrices of two registers fill registers 0 to 3, so 4 is the first one behind them and
    // -2 lies before them. Reading there yields 0, and the pointer for the type may be null.
    for (int32_t outside : {4, -2}) {
        NUR_Operand_SetRelIndexingImmed(operand, outside);
        EXPECT_FALSE(NUR_Operand_IsConstOrInitUniform(operand));
        EXPECT_EQ(NUR_Operand_GetConstChannelValue(operand, shader, 0, nullptr), 0u);
    }
}

// Registers of a 64-bit vector: the lower words of four components, then the upper ones.
TEST_F(Fold, HalvesOf64BitUniforms) {
    uint32_t words[32];
    // Component i / 2 takes two words, the lower one first. Component 5 has 5 in word 10 and 0x105
    // in word 11, so each expected value tells which component and which half it came from.
    for (uint32_t i = 0; i < 16; ++i) words[i] = i % 2 ? 0x100 + i / 2 : i / 2;
    uint32_t id = NUR_NONE;
    std::fill(words + 16, words + 32, 0);
    ASSERT_EQ(NUR_Shader_AddConstant(shader, NUR_TYPE_INT64_X8, words, &id), 0u);
    const NUR_Symbol* symbol = initUniform("l", NUR_TYPE_INT64_X8, id);

    const uint32_t expected[4][4] = {
        {0, 1, 2, 3}, {0x100, 0x101, 0x102, 0x103}, {4, 5, 6, 7}, {0x104, 0x105, 0x106, 0x107}};
    NUR_Operand* operand = inst(NUR_OP_MOV, NUR_TYPE_UINT_X4)->src[0];
    read(operand, symbol);
    operand->typeId = NUR_TYPE_UINT_X4;
    for (int32_t reg = 0; reg < 4; ++reg) {
        NUR_Operand_SetRelIndexingImmed(operand, reg);
        // The constant found is not the uniform's own but one with the four words of this
        // register, already sorted into lower or upper halves.
        const NUR_Const* part = constantAt(
            shader, NUR_Operand_GetUniformInitConst(shader, operand, symbol, symbol->uniform, 0));
        ASSERT_TRUE(part);
        EXPECT_EQ(part->typeId, uint32_t{NUR_TYPE_UINT_X4});
        for (uint32_t i = 0; i < 4; ++i) {
            EXPECT_EQ(part->value.u32[i], expected[reg][i]);
            // Reading a single channel must agree with the regrouped constant, whichever way the
            // value is fetched.
            EXPECT_EQ(NUR_Operand_GetConstChannelValue(operand, shader, i, nullptr),
                      expected[reg][i]);
        }
    }
}

// The widest vector has more registers than a constant has room for.
TEST_F(Fold, HalvesBeyondTheConstant) {
    const NUR_Symbol* symbol =
        initUniform("w", NUR_TYPE_UINT64_X32, constant(NUR_TYPE_UINT64_X32, {1, 2, 3}));
    NUR_Operand* operand = inst(NUR_OP_MOV, NUR_TYPE_UINT_X4)->src[0];
    read(operand, symbol);
    operand->typeId = NUR_TYPE_UINT_X4;
    // 32 components of 8 bytes need 16 registers, but a constant's 32 words fill just 8. Register
    // 7 is the last with a value, 8 the first without, and 15 the last of the vector.
    for (const int32_t reg : {7, 8, 15}) {
        NUR_Operand_SetRelIndexingImmed(operand, reg);
        EXPECT_EQ(NUR_Operand_GetUniformInitConst(shader, operand, symbol, symbol->uniform, 0) ==
                      NUR_NONE,
                  reg > 7)
            << reg;
    }
}

TEST_F(Fold, Zero) {
    NUR_Operand* operand = inst(NUR_OP_MOV, NUR_TYPE_FLOAT_X2)->src[0];
    // Each call overwrites the operand and leaves it set, which the check of immediateHigh further
    // down builds on.
    const auto isZero = [&](uint32_t typeId, uint32_t word) {
        NUR_Operand_SetImmediate(operand, typeId, word);
        return NUR_Operand_IsConstZero(shader, operand);
    };
    EXPECT_TRUE(isZero(NUR_TYPE_FLOAT, bits(-0.0f)));
    EXPECT_FALSE(isZero(NUR_TYPE_INT, bits(-0.0f)));
    EXPECT_FALSE(isZero(NUR_TYPE_BOOL, 0));
    EXPECT_TRUE(isZero(NUR_TYPE_INT64, 0));
    // The lower word is still 0 from the call above, so the upper word alone must make the value
    // nonzero.
    operand->immediateHigh = 1;
    EXPECT_FALSE(NUR_Operand_IsConstZero(shader, operand));

    // Every component counts. The 64-bit {0, 1} is 2^32, with its set bit in the upper word, and
    // the matrix has its one nonzero number in the last place.
    const auto isZeroConst = [&](uint32_t typeId, std::initializer_list<uint32_t> words) {
        readConst(operand, typeId, words);
        return NUR_Operand_IsConstZero(shader, operand);
    };
    EXPECT_TRUE(isZeroConst(NUR_TYPE_FLOAT_X2, {0, bits(-0.0f)}));
    EXPECT_FALSE(isZeroConst(NUR_TYPE_INT_X2, {0, 1}));
    EXPECT_FALSE(isZeroConst(NUR_TYPE_INT64, {0, 1}));
    EXPECT_FALSE(isZeroConst(NUR_TYPE_MAT2, {0, 0, 0, bits(1)}));
}

// Each kind of component is as wide as its type, and of packed types they lie side by side.
TEST_F(Fold, VectorsOfEveryKindOfComponent) {
    // Wider than any type in the rows and compared as a whole, so a write beyond a type's own
    // width shows up as a nonzero word.
    struct Value {
        uint64_t words[4];
        bool operator==(const Value&) const = default;
    };
    const auto pairOf = [](float x, float y) { return bits(x) | uint64_t{bits(y)} << 32; };
    // Results wrap at the component's width: 2^33 squared is 2^66, which leaves 0 in 64 bits. The
    // packed shorts are, from the lowest, 0x7fff, 1, -2 and 3, and 0x7fff squared is 0x3fff0001,
    // of which 1 remains. For packed halves, negating flips the top bit of each 16 and the
    // absolute value clears it.
    const struct {
        uint32_t typeId;
        Value a, sum, product, negated, absolute;  // with a itself
    } rows[] = {
        {NUR_TYPE_FLOAT_X2,
         {pairOf(1.5f, -2)},
         {pairOf(3, -4)},
         {pairOf(2.25f, 4)},
         {pairOf(-1.5f, 2)},
         {pairOf(1.5f, 2)}},
        {NUR_TYPE_INT64_X2,
         {uint64_t{1} << 33, ~uint64_t{0}},
         {uint64_t{1} << 34, ~uint64_t{1}},
         {0, 1},
         {0 - (uint64_t{1} << 33), 1},
         {uint64_t{1} << 33, 1}},
        {NUR_TYPE_UINT64_X2,
         {5, ~uint64_t{0}},
         {10, ~uint64_t{1}},
         {25, 1},
         {0 - uint64_t{5}, 1},
         {5, ~uint64_t{0}}},
        {NUR_TYPE_SHORT_P4,
         {0x0003fffe00017fff},
         {0x0006fffc0002fffe},
         {0x0009000400010001},
         {0xfffd0002ffff8001},
         {0x0003000200017fff}},
        // of halves in 16 bits the signs alone are known
        {NUR_TYPE_HALF_P4,
         {0x3c00bc0080000001},
         {},
         {},
         {0xbc003c0000008001},
         {0x3c003c0000000001}},
        {NUR_TYPE_SAMPLER_2D, {7}, {}, {}, {}, {}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.typeId);
        // Cleared before every call, because an unsupported type must leave the output untouched
        // and an earlier result would hide that.
        Value out = {};
        NUR_ConstVec_Add(row.typeId, &row.a, &row.a, &out);
        EXPECT_EQ(out, row.sum);
        out = {};
        NUR_ConstVec_MulComponents(row.typeId, &row.a, &row.a, &out);
        EXPECT_EQ(out, row.product);
        out = {};
        NUR_ConstVec_Negate(row.typeId, &row.a, &out);
        EXPECT_EQ(out, row.negated);
        out = {};
        NUR_ConstVec_Abs(row.typeId, &row.a, &out);
        EXPECT_EQ(out, row.absolute);
    }
    // all 16 numbers of a matrix
    std::array<float, 16> matrix, doubled{};
    for (int i = 0; i < 16; ++i) matrix[i] = static_cast<float>(i) - 3;
    NUR_ConstVec_Double(NUR_TYPE_MAT4, matrix.data(), doubled.data());
    for (int i = 0; i < 16; ++i) EXPECT_EQ(doubled[i], 2 * matrix[i]);
}

// ---- texel offsets

TEST_F(Fold, PackedOffsets) {
    // Cannot be mistaken for a packed offset, since three fields of five bits reach 0x7fff at
    // most.
    constexpr uint32_t kLeftAlone = 0xffffffff;
    NUR_Operand* operand = inst(NUR_OP_MOV, NUR_TYPE_INT_X2)->src[0];
    // Success must turn the operand into a flagged immediate; refusal must leave every byte of it
    // as it was.
    const auto pack = [&](uint32_t alreadyPacked = 0) {
        const NUR_Operand before = *operand;
        if (NUR_Operand_Pack5BitOffset(shader, nullptr, operand, alreadyPacked)) {
            EXPECT_EQ(uint32_t{operand->kind}, uint32_t{NUR_OPND_IMMEDIATE});
            EXPECT_EQ(operand->flags, uint32_t{NUR_OPNDFLAG_5BIT_OFFSET});
            return operand->immediate;
        }
        EXPECT_EQ(std::memcmp(&before, operand, sizeof before), 0);
        return kLeftAlone;
    };
    const auto packImmediate = [&](uint32_t typeId, int32_t value, uint32_t alreadyPacked = 0) {
        *operand = {};
        NUR_Operand_SetImmediate(operand, typeId, static_cast<uint32_t>(value));
        return pack(alreadyPacked);
    };
    // In five bits -3 is 29, or 0x1d, and a scalar fills both components: 0x1d | 0x1d << 5 is
    // 0x3bd. Values outside -16 to 15 are refused, and so is 0.
    EXPECT_EQ(packImmediate(NUR_TYPE_INT, -3), 0x3bdu);
    EXPECT_EQ(packImmediate(NUR_TYPE_INT, 16), kLeftAlone);
    EXPECT_EQ(packImmediate(NUR_TYPE_INT, -17), kLeftAlone);
    EXPECT_EQ(packImmediate(NUR_TYPE_INT, 0), kLeftAlone);
    EXPECT_EQ(packImmediate(NUR_TYPE_UINT, 15), 0x1efu);
    EXPECT_EQ(packImmediate(NUR_TYPE_FLOAT, 1), kLeftAlone);
    // 0x3bd is far out of range as a plain offset; the last argument says that it is packed
    // already, so it is taken over unchanged.
    EXPECT_EQ(packImmediate(NUR_TYPE_INT, 0x3bd, 1), 0x3bdu);

    const auto packConst = [&](uint32_t typeId, std::initializer_list<uint32_t> words,
                               uint32_t swizzle) {
        *operand = {};
        readConst(operand, typeId, words);
        operand->swizzle = swizzle;
        // The one constant that does not fit is recognized by its first word, -17. A new case that
        // fails in another component would need this check changed.
        EXPECT_EQ(NUR_Operand_Fits5BitOffset(shader, operand), words.begin()[0] != uint32_t(-17));
        return pack();
    };
    // -16 becomes 16 in five bits and 15 << 5 is 480, together 0x1f0. A swizzle of 0 would read x
    // everywhere if taken literally, yet the components are packed in their own order.
    EXPECT_EQ(packConst(NUR_TYPE_INT_X2, {uint32_t(-16), 15}, 0), 0x1f0u);
    EXPECT_EQ(packConst(NUR_TYPE_INT_X2, {uint32_t(-16), 15}, NUR_SWIZZLE_XYYY), 0x1f0u);
    EXPECT_EQ(packConst(NUR_TYPE_INT_X2, {1, 2}, NUR_SWIZZLE(1, 0, 0, 0)), 2u | 1u << 5);
    EXPECT_EQ(packConst(NUR_TYPE_INT_X2, {uint32_t(-17), 0}, 0), kLeftAlone);
    EXPECT_EQ(packConst(NUR_TYPE_INT_X3, {1, 2, 3}, 0), 1u | 2u << 5 | 3u << 10);
    // The words are small, but eight components are too many and a 64-bit one is too wide.
    for (const uint32_t typeId : {NUR_TYPE_INT_X8, NUR_TYPE_INT64}) {
        const NUR_Const tooLarge = {.typeId = typeId, .value = {.u32 = {1, 2, 3, 4, 5}}};
        EXPECT_FALSE(NUR_Const_Fits5BitOffset(&tooLarge));
    }

    *operand = {};
    read(operand, initUniform("o", NUR_TYPE_INT_X2, constant(NUR_TYPE_INT_X2, {4, 5})));
    operand->modifier = NUR_SRCMOD_NEG;
    EXPECT_EQ(pack(), kLeftAlone);
    // The refused operand is used again, so this passes only because refusing has not altered it.
    operand->modifier = 0;
    EXPECT_EQ(pack(), 4u | 5u << 5);
}

// ---- conversion and indexing

TEST_F(Fold, ConvertedImmediates) {
    // Immediates of half type hold the bits of a float, and 0.1 is not even rounded to a half.
    // Floats are cut towards zero and then clamped: 3e9 becomes 0x7fffffff as a signed integer but
    // fits an unsigned one, where -3 becomes 0. NaN becomes 0.
    struct {
        uint32_t from;
        uint32_t value;
        uint32_t to;
        uint32_t expected;
    } const cases[] = {
        {NUR_TYPE_INT, uint32_t(-2), NUR_TYPE_FLOAT, bits(-2.0f)},
        {NUR_TYPE_UINT, 0xffffffff, NUR_TYPE_HALF, bits(4294967296.0f)},
        {NUR_TYPE_FLOAT, bits(2.75f), NUR_TYPE_INT, 2},
        {NUR_TYPE_FLOAT, bits(-2.75f), NUR_TYPE_INT, uint32_t(-2)},
        {NUR_TYPE_FLOAT, bits(3e9f), NUR_TYPE_INT, 0x7fffffff},
        {NUR_TYPE_FLOAT, bits(3e9f), NUR_TYPE_UINT, 3000000000},
        {NUR_TYPE_FLOAT, bits(-3), NUR_TYPE_UINT, 0},
        {NUR_TYPE_FLOAT, kNan, NUR_TYPE_INT, 0},
        {NUR_TYPE_FLOAT, bits(0.1f), NUR_TYPE_HALF_P4, bits(0.1f)},
        {NUR_TYPE_INT, uint32_t(-1), NUR_TYPE_UINT, 0xffffffff},
    };
    NUR_Operand operand = {};
    for (const auto& c : cases) {
        NUR_Operand_SetImmediate(&operand, c.from, c.value);
        NUR_Operand_ConvertImmediate(&operand, c.to);
        EXPECT_EQ(operand.immediate, c.expected) << c.from << " to " << c.to;
        EXPECT_EQ(operand.typeId, c.to);
    }
    // Four numbers in one word have no single value to convert, so the operand must keep its type.
    NUR_Operand_SetImmediate(&operand, NUR_TYPE_CHAR_P4, 0x01020304);
    NUR_Operand_ConvertImmediate(&operand, NUR_TYPE_FLOAT);
    EXPECT_EQ(operand.typeId, uint32_t{NUR_TYPE_CHAR_P4});
}

TEST_F(Fold, PackedInstructions) {
    NUR_Inst* add = inst(NUR_OP_ADD, NUR_TYPE_HALF_P4);
    // The packed destination turns the integer 3 into the bits of 3.0f and marks the instruction
    // as packed. For the plain float destination further down the integer stays as it is.
    NUR_Operand_SetImmediateInt(add->src[1], 3);
    NUR_Inst_ConvertImmediateSources(add);
    EXPECT_TRUE(add->isPacked);
    EXPECT_EQ(add->src[1]->typeId, uint32_t{NUR_TYPE_HALF_P4});
    EXPECT_EQ(add->src[1]->immediate, bits(3));

    NUR_Inst* plain = inst(NUR_OP_ADD, NUR_TYPE_FLOAT);
    NUR_Operand_SetImmediateInt(plain->src[1], 3);
    NUR_Inst_ConvertImmediateSources(plain);
    EXPECT_FALSE(plain->isPacked);
    EXPECT_EQ(plain->src[1]->immediate, 3u);

    // A jump has no destination to judge by, so its source's type and its condition decide. The
    // same packed bytes count as packed for ANYMSB but not for EQ.
    for (uint32_t condition : {NUR_COND_ANYMSB, NUR_COND_EQ}) {
        NUR_Inst* jump = inst(NUR_OP_JMPC, 0, condition);
        jump->src[0]->typeId = NUR_TYPE_UCHAR_P4;
        NUR_Inst_ConvertImmediateSources(jump);
        EXPECT_EQ(jump->isPacked, condition == NUR_COND_ANYMSB);
    }
}

TEST_F(Fold, IndexFromOperand) {
    NUR_Operand* indexed = inst(NUR_OP_MOV, NUR_TYPE_FLOAT)->src[0];
    NUR_Operand* index = inst(NUR_OP_MOV, NUR_TYPE_UINT)->src[0];
    const auto constantIndex = [&] {
        EXPECT_EQ(NUR_Operand_SetRelIndexingFromOperand(shader, indexed, index), 0u);
        EXPECT_TRUE(indexed->isImmediateIndex);
        return int32_t{indexed->index};
    };
    // A float index is cut towards zero, so 2.9 selects 2.
    NUR_Operand_SetImmediateFloat(index, 2.9f);
    EXPECT_EQ(constantIndex(), 2);
    readConst(index, NUR_TYPE_INT_X2, {3, 4});
    index->swizzle = NUR_SWIZZLE_YYYY;
    EXPECT_EQ(constantIndex(), 4);

    NUR_Symbol* variable =
        shader.add(NUR_SYM_VARIABLE, "i", shader.arrayOf(NUR_TYPE_INT_X4, 2), NUR_STORAGE_GLOBAL);
    *index = {};
    read(index, variable, NUR_SWIZZLE_ZZZZ);
    // Must come before indexing, since the index will refer to one of these registers and not to
    // the variable itself.
    giveRegisters(shader, variable);
    NUR_Operand_SetRelIndexingImmed(index, 1);
    EXPECT_EQ(NUR_Operand_SetRelIndexingFromOperand(shader, indexed, index), 0u);
    EXPECT_TRUE(isIndexedByRegister(indexed));
    EXPECT_EQ(uint32_t{indexed->indexMode}, uint32_t{NUR_INDEX_Z});
    // The operand reads element 1 of the array, hence the second register, and its swizzle has
    // become the index mode.
    EXPECT_EQ(indexSymbolId(indexed),
              NUR_Shader_FindVirRegSymbol(shader, variable->firstVirReg + 1)->id);

    // no register holds the negative of the index
    index->modifier = NUR_SRCMOD_NEG;
    EXPECT_NE(NUR_Operand_SetRelIndexingFromOperand(shader, indexed, index), 0u);
    // Cleared so that the next refusal can be due to the uniform alone.
    index->modifier = 0;

    // a value in no register cannot index
    read(index, shader.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_INT));
    EXPECT_NE(NUR_Operand_SetRelIndexingFromOperand(shader, indexed, index), 0u);
    // The refused calls leave the register index set earlier in place.
    EXPECT_TRUE(isIndexedByRegister(indexed));
}

}  // namespace
}  // namespace tzc::test
