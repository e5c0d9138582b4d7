// Numbers of 16 bits have more than one right result, and the cases were made for 32. So what they
// may give is tried out on the text: the evaluator takes each that has medium precision for one of
// those that 16 bits hold around it. A pixel that can go wrong there gets more tolerance, and where
// none helps, only a colour that came up there is no fault.
#include <algorithm>

#include "conform/script.h"

namespace conform {
namespace {

constexpr float kMostTolerance = 0x1p16;
constexpr float kStep = 4;
// The shaders allow themselves a hundred-thousandth of a value, and halves lie a thousandth apart.
constexpr float kLeastTolerance = 128;
constexpr uint32_t kSeeds = 40;

bool holds(const std::string& complaint) {
    return complaint.empty();
}

}  // namespace

Verdict judgePlainly(const Case& source, const Executable& program) {
    std::vector<std::string> complaints;
    try {
        complaints = play(source, program);
    } catch (const McError& error) {
        if (!lacksMeaning(source, program)) throw;
        return {Outcome::NotTranslated, "what no rule defines", error.what};
    }
    for (const std::string& complaint : complaints) {
        if (holds(complaint)) continue;
        if (allowsWrongColors(source, program))
            return {Outcome::NotTranslated, "a colour that no rule defines", complaint};
        return {Outcome::Wrong, "another colour", complaint};
    }
    return {};
}

Verdict judgeMedium(const Case& source, const Executable& program) {
    std::vector<std::string> open = play(source, program);
    // Others than those of 16 bits are not the application's to give.
    if (source.hasMediumIntegers) {
        const auto pixels = play(source, program, {.cutsIntegers = true});
        for (size_t i = 0; i < open.size(); ++i)
            if (holds(pixels[i])) open[i].clear();
    }
    if (std::ranges::all_of(open, holds)) return {};
    const EvaluatedCase reference(source);
    // Halves have one way of rounding.
    const uint32_t seeds = source.hasHalves ? 1 : kSeeds;
    // Those that are right however the numbers are rounded.
    const auto surePixels = [&](float tolerance) {
        std::vector<bool> sure;
        for (const std::string& complaint : open) sure.push_back(!holds(complaint));
        for (uint32_t seed = 0; seed < seeds && std::ranges::count(sure, true); ++seed) {
            const auto pixels = play(source, program, {tolerance, &reference, seed});
            for (size_t i = 0; i < open.size(); ++i) sure[i] = sure[i] && holds(pixels[i]);
        }
        return sure;
    };
    for (float tolerance = 1; tolerance <= kMostTolerance; tolerance *= kStep) {
        const std::vector<bool> sure = surePixels(tolerance);
        if (!std::ranges::count(sure, true)) continue;
        const auto pixels = play(source, program, {std::max(tolerance * kStep, kLeastTolerance)});
        for (size_t i = 0; i < open.size(); ++i) {
            if (!sure[i]) continue;
            if (!holds(pixels[i])) return {Outcome::Wrong, "another colour", pixels[i]};
            open[i].clear();
        }
        if (std::ranges::all_of(open, holds)) return {};
    }
    const std::string first = *std::ranges::find_if_not(open, holds);
    for (uint32_t seed = 0; seed < seeds; ++seed) {
        const auto pixels = play(source, program, {1, &reference, seed});
        for (size_t i = 0; i < open.size(); ++i)
            if (pixels[i] == open[i]) open[i].clear();
        if (std::ranges::all_of(open, holds)) return {Outcome::TooFine, "", first};
    }
    return {Outcome::Wrong, "a colour that no rounding gives",
            *std::ranges::find_if_not(open, holds)};
}

}  // namespace conform
