// The seeds of a test that draws random shaders:
//
//     for (uint32_t seed : seeds(40)) EXPECT_EQ(check(makeRandomShader(seed)), "") << seed;
//
// They are 0 to 39, so that a test does the same every time. `./dev soak` sets TZC_SOAK, from
// which they then count, and TZC_SEED=n gives that one alone.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <numeric>
#include <vector>

inline std::vector<uint32_t> seeds(uint32_t count) {
    const char* only = std::getenv("TZC_SEED");
    const char* first = only ? only : std::getenv("TZC_SOAK");
    std::vector<uint32_t> result(only ? 1 : count);
    std::iota(result.begin(), result.end(), first ? std::strtoul(first, nullptr, 10) : 0);
    return result;
}

// A share of what a few shaders show is only known for the usual ones.
inline bool areSeedsUsual() {
    return !std::getenv("TZC_SEED") && !std::getenv("TZC_SOAK");
}
