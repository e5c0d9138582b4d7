// Numbers of 16 bits have more than one right result, and the cases were made for 32. So what they
// may give is tried out: the same shaders, compiled for a chip without such numbers, run and take
// each for one of those that 16 bits hold around it. A pixel that can go wrong there gets more
// tolerance, and where none helps, only a colour that came up there is no fault.
#include <algorithm>
#include <set>

#include "conform/script.h"

namespace conform {
namespace {

constexpr float kMostTolerance = 0x1p16;
constexpr float kStep = 4;
// The shaders allow themselves a hundred-thousandth of a value, and halves lie a thousandth apart.
constexpr float kLeastTolerance = 128;

bool holds(const std::string& complaint) {
    return complaint.empty();
}

// What is said of each pixel when the numbers are rounded one way or the other.
using Outcomes = std::vector<std::set<std::string>>;

bool isSureIn(const std::set<std::string>& outcomes) {
    return std::ranges::all_of(outcomes, holds);
}

Outcomes outcomesOf(const Case& source, const Executable& reference, float tolerance,
                    uint32_t seeds) {
    Outcomes outcomes;
    for (uint32_t seed = 0; seed < seeds; ++seed) {
        const auto pixels = play(source, reference, {tolerance, seed});
        outcomes.resize(pixels.size());
        for (size_t i = 0; i < pixels.size(); ++i) outcomes[i].insert(pixels[i]);
    }
    return outcomes;
}

}  // namespace

Verdict judgePlainly(const Case& source, const Executable& program) {
    for (const std::string& complaint : play(source, program)) {
        if (!holds(complaint)) return {Outcome::Wrong, "another colour", complaint};
    }
    return {};
}

Verdict judgeMedium(const Case& source, const Executable& program, const Case& exact,
                    const Setup& setup) {
    constexpr uint32_t kSeeds = 10, kManySeeds = 40;
    std::vector<std::string> open = play(source, program);
    if (std::ranges::all_of(open, holds)) return {};
    Setup wide = setup;
    wide.hasDual16 = false;
    const std::unique_ptr<Executable> reference = setup.door(exact, wide);
    if (const Verdict verdict = judgePlainly(source, *reference);
        verdict.outcome != Outcome::Passed)
        return verdict;
    for (float tolerance = 1; tolerance <= kMostTolerance; tolerance *= kStep) {
        Outcomes possible = outcomesOf(source, *reference, tolerance, kSeeds);
        // A few seeds do not find the worst.
        const std::vector<std::string> pixels =
            play(source, program, {std::max(tolerance * kStep, kLeastTolerance)});
        for (size_t i = 0; i < open.size(); ++i) {
            if (holds(open[i]) || !isSureIn(possible[i])) continue;
            if (!holds(pixels[i])) {
                possible = outcomesOf(source, *reference, tolerance, kManySeeds);
                if (!isSureIn(possible[i])) continue;
                return {Outcome::Wrong, "another colour", pixels[i]};
            }
            open[i].clear();
        }
        if (std::ranges::all_of(open, holds)) return {};
    }
    const Outcomes possible = outcomesOf(source, *reference, 1, kManySeeds);
    for (size_t i = 0; i < open.size(); ++i) {
        if (!holds(open[i]) && !possible[i].contains(open[i]))
            return {Outcome::Wrong, "a colour that no rounding gives", open[i]};
    }
    return {Outcome::TooFine, "", *std::ranges::find_if_not(open, holds)};
}

}  // namespace conform
