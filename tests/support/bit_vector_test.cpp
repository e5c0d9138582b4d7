/*
 * Compares bit vectors, and the state vectors built from them, with simple models. The
 * parameterized tests draw random std::vector<bool> values, copy them into a TZC_BIT_VECTOR, run
 * an operation on both and read the result back bit by bit. Each runs for sizes around the 32-bit
 * word boundary, with the unused bits of the last word clear or set, since those bits must never
 * influence a result. The plain tests at the end fix the bit order, the behaviour without an
 * allocator and the mapping of states to bit planes.
 */
#include "support/bit_vector.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <vector>

#include "support/memory.h"
#include "support/state_vector.h"

namespace {

using Bits = std::vector<bool>;

// The sizes around a word's end, each with its padding all clear and all set.
struct BitVectorTest : testing::TestWithParam<std::tuple<int32_t, bool>> {
    BitVectorTest() {
        EXPECT_EQ(tzcPMP_Intialize(&pool, nullptr, 8192, 8, TZC_PMP_POOLED), TZC_OK);
        EXPECT_EQ(tzcBMS_Initialize(&buddy, &pool), TZC_OK);
    }
    ~BitVectorTest() override {
        // The buddy system lives on the pool and has to go first.
        tzcBMS_Finalize(&buddy, 0);
        (void)tzcPMP_Finalize(&pool);
    }

    // These vectors come from the pool and are not destroyed one by one; the destructor gives them
    // back with it.
    TZC_BIT_VECTOR* make(const Bits& bits) {
        TZC_BIT_VECTOR* bv = tzcBV_Create(&pool.mm, static_cast<int32_t>(bits.size()));
        for (size_t i = 0; i < bits.size(); ++i) {
            if (bits[i]) tzcBV_SetBit(bv, i);
        }
        // With 33 bits in two words, this sets the 31 bits behind the last valid one. An operation
        // that works on whole words has to mask them out.
        if (std::get<1>(GetParam())) tzcBV_SetPaddingBits(bv);
        return bv;
    }
    // Mostly equal bits, so that runs occur.
    Bits randomBits() {
        Bits bits(n);
        // From 1 to 12: with 1 the bit flips at every position, with 12 it holds for about twelve
        // positions, so some runs cross a word's end.
        const uint32_t turnAfter = 1 + random() % 12;
        bool bit = random() % 2;
        for (int32_t i = 0; i < n; ++i) {
            if (random() % turnAfter == 0) bit = !bit;
            bits[i] = bit;
        }
        return bits;
    }
    // Reads only valid bits, so padding never enters a comparison.
    static Bits read(const TZC_BIT_VECTOR* bv) {
        Bits bits(bv->bitCount);
        for (size_t i = 0; i < bits.size(); ++i) bits[i] = tzcBV_TestBit(bv, i);
        return bits;
    }

    const int32_t n = std::get<0>(GetParam());
    // Each test gets a new fixture and so the same sequence, which makes failures repeatable.
    std::mt19937 random{42};
    TZC_PMP pool;
    TZC_BMS buddy;
};

INSTANTIATE_TEST_SUITE_P(Sizes, BitVectorTest,
                         testing::Combine(testing::Values(1, 31, 32, 33, 64, 100),
                                          testing::Bool()));

template <class Combine>
Bits combined(const Bits& a, const Bits& b, Combine combine) {
    Bits result(a.size());
    for (size_t i = 0; i < a.size(); ++i) result[i] = combine(a[i], b[i]);
    return result;
}

TEST_P(BitVectorTest, SetOperationsAgreeWithPlainBits) {
    const auto bitOr = [](bool x, bool y) { return x || y; };
    const auto bitAnd = [](bool x, bool y) { return x && y; };
    const auto minus = [](bool x, bool y) { return x && !y; };
    const auto differ = [](bool x, bool y) { return x != y; };
    for (int round = 0; round < 100; ++round) {
        const Bits a = randomBits();
        // Every fourth round uses equal operands, which random bits would rarely give at the
        // larger sizes; Equal and Xor need both outcomes.
        const Bits b = round % 4 ? randomBits() : a;
        // The result starts with unrelated bits, so an operation that leaves some of them
        // unwritten shows up.
        TZC_BIT_VECTOR *va = make(a), *vb = make(b), *result = make(randomBits());
        const auto any = [](const Bits& bits) { return std::ranges::count(bits, true) > 0; };

        EXPECT_EQ(tzcBV_CountSetBits(va), std::ranges::count(a, true));
        EXPECT_EQ(tzcBV_Any(va), any(a));
        EXPECT_EQ(tzcBV_All(va), std::ranges::count(a, true) == n);
        EXPECT_EQ(tzcBV_Equal(va, vb), a == b);
        // The first vector contains the second when no bit of b is missing from a.
        EXPECT_EQ(tzcBV_Contains(va, vb), !any(combined(b, a, minus)));
        EXPECT_EQ(tzcBV_Intersects(va, vb), any(combined(a, b, bitAnd)));

        tzcBV_Or(result, va, vb);
        EXPECT_EQ(read(result), combined(a, b, bitOr));
        tzcBV_And(result, va, vb);
        EXPECT_EQ(read(result), combined(a, b, bitAnd));
        tzcBV_Minus(result, va, vb);
        EXPECT_EQ(read(result), combined(a, b, minus));
        // Xor also tells whether the operands differ at all.
        EXPECT_EQ(tzcBV_Xor(result, va, vb), a != b);
        EXPECT_EQ(read(result), combined(a, b, differ));
        tzcBV_Not(result, va);
        EXPECT_EQ(read(result), combined(a, Bits(n, true), differ));
        tzcBV_Copy(result, va);
        EXPECT_EQ(read(result), a);

        // The assigning forms work in place, so the target is reset to a each time. They return
        // whether the target changed: or-ing 0100 into 1100 changes nothing and gives 0.
        const auto expectAssign = [&](auto* assign, const Bits& expected) {
            tzcBV_Copy(result, va);
            EXPECT_EQ(assign(result, vb), a != expected);
            EXPECT_EQ(read(result), expected);
        };
        expectAssign(tzcBV_OrAssign, combined(a, b, bitOr));
        expectAssign(tzcBV_AndAssign, combined(a, b, bitAnd));
        expectAssign(tzcBV_MinusAssign, combined(a, b, minus));

        std::vector<int32_t> setBits;
        for (int32_t i = 0; i < n; ++i) {
            if (a[i]) setBits.push_back(i);
        }
        std::vector<int32_t> found;
        // The iteration has to yield ascending indexes and stop before the padding.
        for (int32_t i : tzc::SetBits(*va)) found.push_back(i);
        EXPECT_EQ(found, setBits);
    }
}

TEST_P(BitVectorTest, SearchesAgreeWithPlainBits) {
    // The runs of `length` equal bits that begin in [low, high] and end before `end`.
    const auto findRun = [](const Bits& bits, bool value, int32_t length, int32_t low, int32_t high,
                            int32_t end, bool last) {
        int32_t found = -1;
        // A negative start counts as 0. The bound on i + length requires the whole run to fit
        // before the end, while high limits only its first bit.
        for (int32_t i = std::max(low, 0); i <= high && i + length <= end; ++i) {
            if (std::all_of(bits.begin() + i, bits.begin() + i + length,
                            [value](bool bit) { return bit == value; })) {
                found = i;
                // Searching forward takes the first hit; searching backward goes on and keeps the
                // last one.
                if (!last) break;
            }
        }
        return found;
    };
    for (int round = 0; round < 400; ++round) {
        const Bits bits = randomBits();
        const TZC_BIT_VECTOR* bv = make(bits);
        // Ranges from -2 to n + 1, so that starts beyond both ends are covered.
        const int32_t start = static_cast<int32_t>(random() % (n + 4)) - 2;
        const int32_t window = static_cast<int32_t>(random() % (n + 3));
        const int32_t run = 1 + static_cast<int32_t>(random() % 9);
        // A negative start is moved to 0 before the window is added, and does not shorten it:
        // start -2 with window 5 ends at 5. At the other end the window is cut at n.
        const int32_t windowEnd = std::min(n, std::max(start, 0) + window);
        SCOPED_TRACE(testing::Message() << "start " << start << " window " << window << " run "
                                        << run << " bits " << testing::PrintToString(bits));

        EXPECT_EQ(tzcBV_FindSetBitForward(bv, start), findRun(bits, true, 1, start, n, n, false));
        EXPECT_EQ(tzcBV_FindClearBitForward(bv, start),
                  findRun(bits, false, 1, start, n, n, false));
        // A start past the end searches from the last bit, and a negative one finds nothing.
        EXPECT_EQ(tzcBV_FindSetBitBackward(bv, start), findRun(bits, true, 1, 0, start, n, true));
        EXPECT_EQ(tzcBV_FindClearBitBackward(bv, start),
                  findRun(bits, false, 1, 0, start, n, true));
        EXPECT_EQ(tzcBV_FindSetBitInRange(bv, start, window),
                  findRun(bits, true, 1, start, n, windowEnd, false));
        EXPECT_EQ(tzcBV_FindClearBitInRange(bv, start, window),
                  findRun(bits, false, 1, start, n, windowEnd, false));

        EXPECT_EQ(tzcBV_FindSetRunForward(bv, run, start),
                  findRun(bits, true, run, start, n, n, false));
        EXPECT_EQ(tzcBV_FindClearRunForward(bv, run, start),
                  findRun(bits, false, run, start, n, n, false));
        // Here start limits where the run begins, not where it ends: with run 3 and start 5, the
        // bits 5 to 7 are a valid hit.
        EXPECT_EQ(tzcBV_FindSetRunBackward(bv, run, start),
                  findRun(bits, true, run, 0, start, n, true));
        EXPECT_EQ(tzcBV_FindClearRunBackward(bv, run, start),
                  findRun(bits, false, run, 0, start, n, true));
        // The run must lie wholly inside the window; one that begins there and reaches beyond does
        // not count.
        EXPECT_EQ(tzcBV_FindSetRunInRange(bv, run, start, window),
                  findRun(bits, true, run, start, n, windowEnd, false));
        EXPECT_EQ(tzcBV_FindClearRunInRange(bv, run, start, window),
                  findRun(bits, false, run, start, n, windowEnd, false));
    }
}

TEST_P(BitVectorTest, RangesAgreeWithPlainBits) {
    for (int round = 0; round < 200; ++round) {
        const Bits bits = randomBits();
        const int32_t start = static_cast<int32_t>(random() % n);
        // Keeps the range non-empty and inside the vector: with n = 33 and start = 30 the count is
        // 1 to 3.
        const int32_t count = 1 + static_cast<int32_t>(random() % (n - start));
        const auto filled = [&](bool value) {
            Bits result = bits;
            std::fill_n(result.begin() + start, count, value);
            return result;
        };
        // Clearing the range changes the bits exactly when one of them was set.
        const bool anySet = bits != filled(false);

        TZC_BIT_VECTOR *set = make(bits), *cleared = make(bits);
        EXPECT_EQ(tzcBV_TestInRange(set, start, count) != 0, anySet);
        EXPECT_EQ(tzcBV_TestAndSetInRange(set, start, count) != 0, anySet);
        EXPECT_EQ(read(set), filled(true));
        EXPECT_EQ(tzcBV_TestAndClearInRange(cleared, start, count) != 0, anySet);
        EXPECT_EQ(read(cleared), filled(false));

        // The range is all set by now, so the first call must report 1 and the second, after the
        // clearing, 0. Together they restore the bit.
        EXPECT_EQ(tzcBV_TestAndClearBit(set, start), 1u);
        EXPECT_EQ(tzcBV_TestAndSetBit(set, start), 0u);
        EXPECT_EQ(read(set), filled(true));
    }
}

TEST_P(BitVectorTest, ResizeKeepsBitsAndAddsClearOnes) {
    TZC_BIT_VECTOR bv;
    ASSERT_EQ(tzcBV_Initialize(&bv, &buddy.mm, n), TZC_OK);
    tzcBV_SetAll(&bv);
    Bits expected(n, true);
    // The steps grow within a word and across words, shrink down to a single bit and grow again.
    for (int32_t size : {n + 1, n + 40, n, 1, n + 70, n + 71}) {
        ASSERT_EQ(tzcBV_Resize(&bv, size, 1), TZC_OK);
        // The model fills new places with false, and bits cut off by shrinking must not come back.
        expected.resize(size);
        ASSERT_EQ(read(&bv), expected) << size;
        // Leaves set bits where the next growth puts new elements; Resize has to clear them.
        tzcBV_SetPaddingBits(&bv);
    }
    // A last argument of 0 drops the old contents, so even the bits that fit come back clear.
    ASSERT_EQ(tzcBV_Resize(&bv, n, 0), TZC_OK);
    EXPECT_EQ(read(&bv), Bits(n));
    tzcBV_Finalize(&bv);
    // A finalized vector can be resized again, and starts out clear even though the old bits were
    // asked for.
    ASSERT_EQ(tzcBV_Resize(&bv, n, 1), TZC_OK);
    EXPECT_EQ(read(&bv), Bits(n));
    tzcBV_Finalize(&bv);
    EXPECT_EQ(buddy.bytesInUse, 0u);
}

TEST(BitOrder, BitZeroIsTheTopOfWordZero) {
    uint32_t words[2] = {};
    // The vector lies over a local array and has no allocator; 33 bits need two words.
    TZC_BIT_VECTOR bv{33, 2, words, nullptr};
    tzcBV_SetBit(&bv, 0);
    tzcBV_SetBit(&bv, 32);
    // Bits count down from the most significant one, so bit 32 is the top of the second word.
    EXPECT_THAT(words, testing::ElementsAre(0x80000000, 0x80000000));
}

TEST(BitVectorWithoutMemory, HoldsNoBits) {
    TZC_BIT_VECTOR bv;
    EXPECT_EQ(tzcBV_Initialize(&bv, nullptr, 0), TZC_OK);
    EXPECT_EQ(tzcBV_Any(&bv), 0u);
    EXPECT_EQ(tzcBV_FindSetBitForward(&bv, 0), -1);
    // Without an allocator only the size 0 works. Larger requests must return an error, and the
    // vector can still be finalized afterwards.
    EXPECT_NE(tzcBV_Initialize(&bv, nullptr, 5), TZC_OK);
    EXPECT_NE(tzcBV_Resize(&bv, 5, 1), TZC_OK);
    tzcBV_Finalize(&bv);
}

TEST(StateVector, HoldsAStateForEachElement) {
    TZC_PMP pool;
    EXPECT_EQ(tzcPMP_Intialize(&pool, nullptr, 1024, 8, TZC_PMP_POOLED), TZC_OK);
    // With k planes 2^k states can be told apart, so 4 states need 2 and 5 need 3. A single state
    // needs none, while a count of 0 gives one plane.
    for (auto [states, planes] : {std::pair{0, 1}, {1, 0}, {2, 1}, {3, 2}, {4, 2}, {5, 3}}) {
        EXPECT_EQ(tzcSV_Create(&pool.mm, 10, states)->planeCount, planes) << states;
    }

    TZC_STATE_VECTOR* sv = tzcSV_Create(&pool.mm, 10, 4);
    tzcSV_SetState(sv, 7, 2);
    // State 2 is binary 10: plane 1 holds the upper bit and plane 0 the lower.
    EXPECT_EQ(tzcBV_TestBit(&sv->planes[1], 7), 1u);
    EXPECT_EQ(tzcBV_TestBit(&sv->planes[0], 7), 0u);
    EXPECT_EQ(tzcSV_TestAndSetState(sv, 8, 1), 0u);
    EXPECT_EQ(tzcSV_TestAndSetState(sv, 8, 1), 1u);
    EXPECT_EQ(tzcSV_GetState(sv, 8), 1u);
    EXPECT_EQ(tzcSV_FindStateForward(sv, 0, 2), 7);
    // Element 8 is in state 1 and those after it are in state 0, so nothing is found from here.
    EXPECT_EQ(tzcSV_FindStateForward(sv, 8, 2), -1);
    // Neither element is in state 3; the states in the range are or-ed together.
    EXPECT_EQ(tzcSV_TestStateInRange(sv, 7, 2, 3), 1u);  // the union of 2 and 1
    EXPECT_EQ(tzcSV_CountWithState(sv, 0), 8u);

    TZC_STATE_VECTOR* copy = tzcSV_Create(&pool.mm, 10, 4);
    EXPECT_EQ(tzcSV_Equal(sv, copy), 0u);
    tzcSV_Copy(copy, sv);
    EXPECT_EQ(tzcSV_Equal(sv, copy), 1u);

    // Set padding must not leak into the elements that the resize adds: 8 of the old ones and all
    // 40 new ones are in state 0, which makes 48.
    tzcSV_SetPaddingToState(sv, 3);
    ASSERT_EQ(tzcSV_Resize(sv, 50, 1), TZC_OK);
    EXPECT_EQ(tzcSV_CountWithState(sv, 0), 48u);
    tzcSV_SetStateInRange(sv, 0, 50, 3);
    EXPECT_EQ(tzcSV_AllWithState(sv, 3), 1u);
    tzcSV_SetAllState(sv, 1);
    EXPECT_EQ(tzcSV_AllWithState(sv, 1), 1u);
    EXPECT_EQ(tzcSV_AnyWithState(sv, 3), 0u);
    (void)tzcPMP_Finalize(&pool);
}

}  // namespace
