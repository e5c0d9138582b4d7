// All swizzles and enables, held against what they do to a vector of four values.
#include "tzc/nur/swizzle.h"

#include <gmock/gmock.h>

#include <array>
#include <bit>
#include <set>
#include <string>

namespace {

using Vector = std::array<int, 4>;
// The four values differ, so two equal results must have read the same channels. A value also
// names its channel: value / 10 - 1 gives 0 for 10 and 3 for 40.
constexpr Vector kVector = {10, 20, 30, 40};

// A swizzle holds two bits for each result channel, x in the lowest. 0x1b is 3, 2, 1, 0 from the
// low end up, "wzyx", and reads {40, 30, 20, 10}.
Vector read(const Vector& v, uint32_t swizzle) {
    return {v[swizzle & 3], v[swizzle >> 2 & 3], v[swizzle >> 4 & 3], v[swizzle >> 6 & 3]};
}

bool has(uint32_t enable, uint32_t channel) {
    return enable >> channel & 1;
}

std::string text(uint32_t swizzle) {
    std::string result;
    for (int i = 0; i < 4; ++i) result += "xyzw"[swizzle >> 2 * i & 3];
    return result;
}

// The letters must be among xyzw and at least four: find returns npos for another letter, which
// would set bits far outside its channel.
uint32_t swizzleOf(const std::string& text) {
    uint32_t swizzle = 0;
    for (int i = 0; i < 4; ++i) swizzle |= std::string("xyzw").find(text[i]) << 2 * i;
    return swizzle;
}

TEST(Swizzle, PairsOfSwizzles) {
    for (uint32_t a = 0; a < 256; ++a) {
        for (uint32_t b = 0; b < 256; ++b) {
            SCOPED_TRACE(text(a) + " " + text(b));
            // Compose applies a first and then picks from that result with b. Merge takes the same
            // two arguments the other way round.
            ASSERT_EQ(read(kVector, NUR_Swizzle_Compose(a, b)), read(read(kVector, a), b));
            ASSERT_EQ(read(kVector, NUR_Swizzle_Merge(a, b)), read(read(kVector, b), a));
            ASSERT_EQ(NUR_Swizzle_Remap(a, b), NUR_Swizzle_Merge(a, b));

            Vector written = kVector;
            // Channels that a does not name keep their own value, and where it names one twice the
            // later i wins. With a "xxxx", x ends with what b reads for w, while y, z and w stay.
            for (int i = 0; i < 4; ++i) written[a >> 2 * i & 3] = read(kVector, b)[i];
            ASSERT_EQ(read(kVector, NUR_Swizzle_Scatter(a, b)), written);

            // A channel that a does not read cannot be had; x stands for it.
            Vector mapped = read(kVector, b);
            for (int& value : mapped) {
                if (!testing::Value(read(kVector, a), testing::Contains(value))) {
                    value = read(kVector, a)[0];
                }
            }
            ASSERT_EQ(read(read(kVector, a), NUR_Swizzle_GetMapping(a, b)), mapped);
        }
        for (uint32_t channel = 0; channel < 4; ++channel) {
            const int value = read(kVector, a)[channel];
            ASSERT_EQ(read(kVector, NUR_Swizzle_Broadcast(a, channel)),
                      (Vector{value, value, value, value}));
        }
        // The last argument needs no mask, since a is below 256 and a >> 6 is at most 3.
        ASSERT_EQ(NUR_Swizzle_FromChannels(a & 3, a >> 2 & 3, a >> 4 & 3, a >> 6), a);
        ASSERT_EQ(NUR_Swizzle_IsNonDecreasing(a), std::ranges::is_sorted(read(kVector, a)));
    }
    // Channels that already agree stay where they are.
    EXPECT_EQ(text(NUR_Swizzle_GetMapping(swizzleOf("xxxx"), swizzleOf("xxxx"))), "xyzw");
    // The first reads {20, 20, 30, 40} and {40, 30, 30, 20} is wanted. The 20 for w lies in both x
    // and y, and since w itself does not hold it, the first of them is taken.
    EXPECT_EQ(text(NUR_Swizzle_GetMapping(swizzleOf("yyzw"), swizzleOf("wzzy"))), "wzzx");
}

TEST(Swizzle, UnderAnEnable) {
    for (uint32_t enable = 0; enable < 16; ++enable) {
        // countr_zero(0) would be 32, past the end of the vector, so an empty enable starts at x.
        const int first = enable == 0 ? 0 : std::countr_zero(enable);
        for (uint32_t s = 0; s < 256; ++s) {
            SCOPED_TRACE(text(s) + " " + NUR_Enable_GetName(enable, 0));
            const Vector in = read(kVector, s);
            Vector filled, repeated, kept, shifted;
            // Starting from the first enabled channel gives the disabled ones before it something
            // to repeat.
            int previous = in[first];
            uint32_t used = 0;
            for (int i = 0; i < 4; ++i) {
                if (has(enable, i)) previous = in[i];
                if (has(enable, i)) used |= 1u << (in[i] / 10 - 1);
                // With s "wyxz", in is {40, 20, 10, 30}. Under the enable xyw just z differs:
                // filled takes 40 from the first enabled channel, repeated 20 from the one before,
                // kept its own 30.
                filled[i] = enable == 0 ? kVector[0] : has(enable, i) ? in[i] : in[first];
                repeated[i] = enable == 0 ? kVector[0] : previous;
                kept[i] = has(enable, i) ? in[i] : kVector[i];
                // Under yw, first is 1, so the channels read in[0], in[0], in[1], in[2].
                shifted[i] = in[std::max(0, i - first)];
            }
            ASSERT_EQ(read(kVector, NUR_Swizzle_FillDisabledFromPrevious(enable, s)), repeated);
            ASSERT_EQ(read(kVector, NUR_Swizzle_KeepEnabledChannels(enable, s)), kept);
            ASSERT_EQ(read(kVector, NUR_Swizzle_SwizzleWShiftEnable(s, enable)), shifted);
            ASSERT_EQ(read(kVector, NUR_Swizzle_FillDisabledChannels(s, enable)), filled);
            ASSERT_EQ(NUR_Swizzle_GetUsedChannels(enable, s), used);

            uint32_t reverse = 0;
            // The way back exists if no two enabled channels read the same source. "xxyz" under xy
            // uses x alone, one channel against two, and fails. An empty enable counts as
            // reversible.
            const bool isOneToOne = std::popcount(used) == std::popcount(enable);
            ASSERT_EQ(NUR_Swizzle_Reverse(s, enable, &reverse), isOneToOne);
            ASSERT_EQ(NUR_Swizzle_Reverse(s, enable, nullptr), isOneToOne);
            if (!isOneToOne) continue;
            const Vector back = read(in, reverse);
            for (int i = 0; i < 4; ++i) {
                if (has(used, i)) {
                    ASSERT_EQ(back[i], kVector[i]);
                }
            }
        }
    }
}

TEST(Swizzle, MatchFindsTheChannelFilledFromTheSameSource) {
    const auto match = [](uint32_t enableA, uint32_t enableB, const char* a, const char* b) {
        return text(NUR_Swizzle_MatchEnabledChannels(enableA, enableB, swizzleOf(a), swizzleOf(b)));
    };
    EXPECT_EQ(match(0xf, 0xf, "wzyx", "xyzw"), "wzyx");
    EXPECT_EQ(match(0xf, 0xe, "xxxx", "xyxx"), "zzzz") << "x of b is disabled";
    // y of a is found in z of b, and w in x. The disabled x and z repeat the result for y.
    EXPECT_EQ(match(NUR_ENABLE_YW, 0xf, "xyzw", "wzyx"), "zzzx");
    EXPECT_EQ(match(0, 0xf, "xyzw", "xyzw"), "xxxx");
}

TEST(Swizzle, OfAnEnable) {
    const char* const names[] = {"none", "x",  "y",  "xy",  "z",  "xz",  "yz",  "xyz",
                                 "w",    "xw", "yw", "xyw", "zw", "xzw", "yzw", "xyzw"};
    const char* const inPlace[] = {"xxxx", "xxxx", "yyyy", "xyyy", "zzzz", "xzzz", "yyzz", "xyzz",
                                   "wwww", "xwww", "yyww", "xyww", "zzzw", "xzzw", "yyzw", "xyzw"};
    for (uint32_t enable = 0; enable < 16; ++enable) {
        const std::string name = names[enable];
        EXPECT_EQ(NUR_Enable_GetName(enable, 0), name);
        EXPECT_STRCASEEQ(NUR_Enable_GetName(enable, 1), name.c_str());
        EXPECT_NE(NUR_Enable_GetName(enable, 1), name);

        // The enabled letters move to the front and the last one fills up: yw becomes "ywww". The
        // name "none" has no channels and counts as x.
        std::string packed = enable == 0 ? "x" : name;
        packed.resize(4, packed.back());
        EXPECT_EQ(text(NUR_Enable_2_Swizzle(enable)), packed);
        EXPECT_EQ(text(NUR_Enable_2_Swizzle_WShift(enable)), inPlace[enable]);
    }
    // Bit 4 is no channel, yet 16 is not treated like 0: it gives the identity, where 0 gives
    // "xxxx".
    EXPECT_EQ(text(NUR_Enable_2_Swizzle_WShift(16)), "xyzw");
}

TEST(Swizzle, OfAComponentCount) {
    for (uint32_t count = 0; count < 40; ++count) {
        const uint32_t swizzle = NUR_Swizzle_GenSwizzleByComponentCount(count);
        switch (count) {
            case 2:
                EXPECT_EQ(text(swizzle), "xyyy");
                break;
            case 3:
                EXPECT_EQ(text(swizzle), "xyzz");
                break;
            case 4:
            case 8:
            case 16:
            case 32:
                EXPECT_EQ(text(swizzle), "xyzw");
                break;
            default:
                EXPECT_EQ(swizzle, 0u) << count;
        }
    }
}

}  // namespace
