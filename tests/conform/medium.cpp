// Floats of 16 bits have more than one right result, and the cases were made for 32. So what they
// may give is tried out: the same shaders, compiled for a chip without such floats, run and take
// numbers for one of the two halves around them. A pixel that can go wrong there gets more
// tolerance; where none helps, medium precision cannot hold the result.
#include <algorithm>

#include "conform/script.h"

namespace conform {
namespace {

constexpr float kMostTolerance = 0x1p12;
constexpr float kStep = 4;
// The shaders allow themselves a hundred-thousandth of a value, and halves lie a thousandth apart.
constexpr float kLeastTolerance = 128;

bool holds(const std::string& complaint) {
    return complaint.empty();
}

// Which pixels are right whatever way the numbers are rounded.
std::vector<bool> attainable(const Case& source, const Executable& reference, float tolerance) {
    constexpr uint32_t kSeeds = 10;
    std::vector<bool> result;
    for (uint32_t seed = 0; seed < kSeeds; ++seed) {
        const auto pixels = play(source, reference, {tolerance, seed});
        result.resize(pixels.size(), true);
        for (size_t i = 0; i < pixels.size(); ++i) result[i] = result[i] && holds(pixels[i]);
    }
    return result;
}

}  // namespace

Verdict judgePlainly(const Case& source, const Executable& program) {
    for (const std::string& complaint : play(source, program)) {
        if (!holds(complaint)) return {Outcome::Wrong, "another colour", complaint};
    }
    return {};
}

Verdict judgeMedium(const Case& source, const Executable& program, const Setup& setup) {
    std::vector<std::string> open = play(source, program);
    if (std::ranges::all_of(open, holds)) return {};
    Setup wide = setup;
    wide.hasDual16 = false;
    const std::unique_ptr<Executable> reference = setup.door(source, wide);
    if (const Verdict verdict = judgePlainly(source, *reference);
        verdict.outcome != Outcome::Passed)
        return verdict;
    for (float tolerance = 1; tolerance <= kMostTolerance; tolerance *= kStep) {
        const std::vector<bool> isAttainable = attainable(source, *reference, tolerance);
        // A few seeds do not find the worst.
        const std::vector<std::string> pixels =
            play(source, program, {std::max(tolerance * kStep, kLeastTolerance)});
        for (size_t i = 0; i < open.size(); ++i) {
            if (holds(open[i]) || !isAttainable[i]) continue;
            if (!holds(pixels[i])) return {Outcome::Wrong, "another colour", pixels[i]};
            open[i].clear();
        }
        if (std::ranges::all_of(open, holds)) return {};
    }
    return {Outcome::TooFine, "", *std::ranges::find_if_not(open, holds)};
}

}  // namespace conform
