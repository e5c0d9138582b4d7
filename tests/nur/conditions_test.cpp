// The algebra of condition codes, held against what the conditions say of real values.
#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <cstring>

#include "nur/code/opcode_table.h"
#include "tzc/nur/types.h"

namespace {

// The evaluator takes each operand as a raw 32-bit word beside a type id, so a float goes in by
// its bit pattern: bits(-2.f) is 0xc0000000, not a converted integer.
uint32_t bits(float value) {
    return std::bit_cast<uint32_t>(value);
}

// Gives both operands the same type and reduces the result to true or false. The reduction matters
// for the bitwise conditions, whose result is a mask: 6 and 3 gives 2, which holds just as 1 does.
bool holds(uint32_t condition, uint32_t a, uint32_t b, uint32_t type) {
    return NUR_ConditionOp_Evaluate(condition, a, type, b, type) != 0;
}

// Without the conditions of one operand and a NaN, the rules below hold for every type.
const uint32_t kIntegers[] = {0, 1, 2, 0x7fffffff, 0x80000000, 0xffffffff};
// Both zeros are listed because they compare equal although their bits differ, so a float
// comparison done on raw words would show up here.
const uint32_t kFloats[] = {bits(0.0f), bits(-0.0f),    bits(1.5f),
                            bits(-2.f), bits(INFINITY), bits(-INFINITY)};

// Runs the check on every ordered pair, equal values included, since the rules for swapping and
// reversing are easiest to get wrong at a == b.
template <class Check>
void forAllValues(Check check) {
    for (uint32_t a : kIntegers) {
        for (uint32_t b : kIntegers) {
            // The same words are tried under both integer types because their order differs:
            // 0xffffffff is below 1 as an int and above it as a uint.
            check(a, b, NUR_TYPE_INT);
            check(a, b, NUR_TYPE_UINT);
        }
    }
    for (uint32_t a : kFloats) {
        for (uint32_t b : kFloats) check(a, b, NUR_TYPE_FLOAT);
    }
}

TEST(Conditions, ReverseIsTheOppositeOfEveryDecidedCondition) {
    forAllValues([](uint32_t a, uint32_t b, uint32_t type) {
        // The loops over conditions rely on the codes being consecutive, so a code inserted
        // between the two bounds is tested as well.
        for (uint32_t c = NUR_COND_GT; c <= NUR_COND_LZ; ++c) {
            if (!NUR_ConditionOp_IsReversible(c)) continue;
            EXPECT_NE(holds(c, a, b, type), holds(NUR_ConditionOp_Reverse(c), a, b, type))
                << NUR_ConditionOpNames[c] << " of " << a << " and " << b << ", type " << type;
        }
    });
}

TEST(Conditions, ReversibleAreComparisonsAndFiniteness) {
    for (uint32_t c = 0; c < 40; ++c) {
        // The numbers are written out on purpose: they pin the codes themselves, so renumbering
        // the conditions fails here even if the constants still agree with each other.
        const bool isReversible = (c >= 1 && c <= 6) || (c >= 10 && c <= 17);
        EXPECT_EQ(NUR_ConditionOp_IsReversible(c), isReversible) << c;
        if (isReversible) {
            EXPECT_EQ(NUR_ConditionOp_Reverse(NUR_ConditionOp_Reverse(c)), c);
        }
    }
    EXPECT_EQ(NUR_ConditionOp_Reverse(NUR_COND_FIN), uint32_t{NUR_COND_INFIN});
}

// The operands are chosen so that the two readings disagree. As floats, -1 < -2 is false; as
// integers, their words 0xbf800000 < 0xc0000000 would be true, signed or unsigned.
TEST(Conditions, AFloatOnEitherSideMakesAComparisonOfFloats) {
    for (const auto& [typeA, typeB] :
         {std::pair{NUR_TYPE_INT, NUR_TYPE_FLOAT}, {NUR_TYPE_FLOAT, NUR_TYPE_INT}})
        EXPECT_FALSE(NUR_ConditionOp_Evaluate(NUR_COND_LT, bits(-1), typeA, bits(-2), typeB));
}

TEST(Conditions, SwappedOperandsGiveTheSameAnswer) {
    forAllValues([](uint32_t a, uint32_t b, uint32_t type) {
        for (uint32_t c = NUR_COND_GT; c <= NUR_COND_XOR; ++c) {
            EXPECT_EQ(holds(c, a, b, type), holds(NUR_ConditionOp_SwapOperands(c), b, a, type))
                << NUR_ConditionOpNames[c] << " of " << a << " and " << b << ", type " << type;
        }
    });
    // A condition of one operand has nothing to swap and comes back unchanged.
    EXPECT_EQ(NUR_ConditionOp_SwapOperands(NUR_COND_GZ), uint32_t{NUR_COND_GZ});
}

TEST(Conditions, CompareWithZeroMeansTheSameAsAZeroOperand) {
    forAllValues([](uint32_t a, uint32_t, uint32_t type) {
        for (uint32_t c = NUR_COND_GT; c <= NUR_COND_NE; ++c) {
            ASSERT_TRUE(NUR_ConditionOp_IsTwoOperandCompare(c));
            // The 7 is a decoy. The converted condition must ignore its second operand: for the
            // integer 1, "greater than 0" is true, but "greater than 7" would be false.
            EXPECT_EQ(holds(c, a, 0, type), holds(NUR_ConditionOp_ToCompareWithZero(c), a, 7, type))
                << NUR_ConditionOpNames[c] << " of " << a << " and 0, type " << type;
        }
    });
    for (uint32_t c : {NUR_COND_NONE, NUR_COND_AND, NUR_COND_GZ, NUR_COND_EQ_UQ}) {
        EXPECT_FALSE(NUR_ConditionOp_IsTwoOperandCompare(c));
        // Zero is the answer for a condition that has no form comparing with zero, so callers have
        // to ask IsTwoOperandCompare first or test the result.
        EXPECT_EQ(NUR_ConditionOp_ToCompareWithZero(c), 0u);
    }
}

TEST(Conditions, Evaluate) {
    const uint32_t nan = bits(NAN);
    const uint32_t minusOne = 0xffffffff;
    // The expected value is the exact result, not just its truth: comparisons give 1, bitwise
    // conditions give the resulting bits, and the msb conditions give 0x80000000. The two types
    // are separate fields so that mixed operands can be tried.
    struct Case {
        const char* what;
        uint32_t condition, a, typeA, b, typeB;
        uint64_t expected;
    };
    const Case cases[] = {
        {"none", NUR_COND_NONE, 0, NUR_TYPE_INT, 0, NUR_TYPE_INT, 1},
        {"uint -1 < 1", NUR_COND_LT, minusOne, NUR_TYPE_UINT, 1, NUR_TYPE_UINT, 0},
        {"int -1 < 1", NUR_COND_LT, minusOne, NUR_TYPE_INT, 1, NUR_TYPE_INT, 1},
        {"one signed side is enough", NUR_COND_LT, minusOne, NUR_TYPE_UINT, 1, NUR_TYPE_SHORT, 1},
        {"one float side is enough", NUR_COND_LT, bits(-1), NUR_TYPE_INT, 0, NUR_TYPE_FLOAT, 1},
        {"-0.0 == 0.0", NUR_COND_EQ, bits(-0.0f), NUR_TYPE_FLOAT, 0, NUR_TYPE_FLOAT, 1},
        {"NaN == NaN", NUR_COND_EQ, nan, NUR_TYPE_FLOAT, nan, NUR_TYPE_FLOAT, 0},
        {"NaN != NaN", NUR_COND_NE, nan, NUR_TYPE_FLOAT, nan, NUR_TYPE_FLOAT, 1},
        {"NaN >= 0", NUR_COND_GEZ, nan, NUR_TYPE_FLOAT, 0, NUR_TYPE_FLOAT, 0},
        {"uint >= 0", NUR_COND_GEZ, minusOne, NUR_TYPE_UINT, 0, NUR_TYPE_UINT, 1},
        {"6 and 3", NUR_COND_AND, 6, NUR_TYPE_INT, 3, NUR_TYPE_INT, 2},
        {"6 xor 3", NUR_COND_XOR, 6, NUR_TYPE_UINT, 3, NUR_TYPE_UINT, 5},
        {"float and", NUR_COND_AND, 6, NUR_TYPE_FLOAT, 3, NUR_TYPE_FLOAT, 0},
        {"msb of uint", NUR_COND_ANYMSB, minusOne, NUR_TYPE_UINT, 0, NUR_TYPE_UINT, 0x80000000},
        {"msb of bool", NUR_COND_ALLMSB, minusOne, NUR_TYPE_BOOL, 0, NUR_TYPE_BOOL, 0x80000000},
        {"selmsb of float", NUR_COND_SELMSB, bits(-1), NUR_TYPE_FLOAT, 0, NUR_TYPE_FLOAT,
         0x80000000},
        {"not decided by the values", NUR_COND_HELPER, 1, NUR_TYPE_UINT, 1, NUR_TYPE_UINT, 0},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(NUR_ConditionOp_Evaluate(c.condition, c.a, c.typeA, c.b, c.typeB), c.expected)
            << c.what;
    }
}

TEST(Conditions, Names) {
    // The table is indexed by condition code, so an entry left out or added would shift the names
    // after it. Checking codes that lie far apart catches that.
    EXPECT_STREQ(NUR_ConditionOpNames[NUR_COND_NONE], "");
    EXPECT_STREQ(NUR_ConditionOpNames[NUR_COND_LZ], ".lz");
    EXPECT_STREQ(NUR_ConditionOpNames[NUR_COND_SELMSB], ".selmsb");
    EXPECT_STREQ(NUR_ConditionOpNames[NUR_COND_GE_UQ], ".ge_uq");
}

}  // namespace
