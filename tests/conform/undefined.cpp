// A judge must not ask for what no rule defines. Where the program gives another colour than the
// case wants, the evaluator says which channels are anybody's choice, or stops at what has no
// meaning.
#include <algorithm>
#include <cmath>
#include <sstream>

#include "conform/screen.h"
#include "conform/script.h"

namespace conform {
namespace {

// How the evaluator names them.
constexpr const char* kWithoutMeaning[] = {"nobody wrote", "behind the variable",
                                           "behind the constant", "no such", "never to be reached"};
// The vertices of a draw are made up, so that their numbers may lead anywhere.
constexpr const char* kWithoutMeaningInWorkGroups[] = {"no word of memory", "come to the barrier"};

Color foundColor(const std::string& complaint) {
    constexpr std::string_view kFound = "found ";
    Color color = {};
    const size_t at = complaint.rfind(kFound);
    if (at == complaint.npos) return color;
    std::istringstream words(complaint.substr(at + kFound.size()));
    for (float& channel : color) {
        std::string word;
        words >> word;
        channel = std::strtof(word.c_str(), nullptr);
    }
    return color;
}

// Of a buffer
bool isOpenWord(const std::string& complaint) {
    return complaint.ends_with("found " + std::to_string(kUndefinedWord));
}

bool allows(const std::string& reference, const std::string& complaint) {
    if (isOpenWord(reference)) return true;
    constexpr float kTolerance = 0.01f;
    const Color known = foundColor(reference), given = foundColor(complaint);
    bool isOpen = false;
    for (size_t i = 0; i < known.size(); ++i) {
        isOpen = isOpen || std::isnan(known[i]);
        if (std::abs(known[i] - given[i]) > kTolerance) return false;
    }
    return isOpen;
}

// What the judge says by the evaluator's colours, unless that stops.
template <class Judge>
bool asksReference(const Case& source, Judge judge) {
    try {
        return judge(EvaluatedCase(source, true));
    } catch (const EvalError& error) {
        const auto isSaid = [&](const char* words) {
            return error.what.find(words) != error.what.npos;
        };
        return std::ranges::any_of(kWithoutMeaning, isSaid) ||
               (source.sources[0].stage == frontend::Stage::Compute &&
                std::ranges::any_of(kWithoutMeaningInWorkGroups, isSaid));
    } catch (const Verdict&) {  // which it cannot say
        return false;
    } catch (const frontend::Error&) {
        return false;
    }
}

}  // namespace

bool allowsWrongColors(const Case& source, const Executable& program) {
    const std::vector<std::string> complaints = play(source, program);
    return asksReference(source, [&](const EvaluatedCase& reference) {
        const std::vector<std::string> known = play(source, program, {.reference = &reference});
        for (size_t i = 0; i < complaints.size(); ++i)
            if (!complaints[i].empty() && !allows(known[i], complaints[i])) return false;
        return true;
    });
}

bool passesByLuck(const Case& source, const Executable& program) {
    try {
        const EvaluatedCase reference(source, true);
        return std::ranges::any_of(
            play(source, program, {.reference = &reference}), [](const std::string& complaint) {
                return complaint.find("nan") != complaint.npos || isOpenWord(complaint);
            });
    } catch (const EvalError&) {
    } catch (const Verdict&) {
    } catch (const frontend::Error&) {
    }
    return false;
}

bool lacksMeaning(const Case& source, const Executable& program) {
    return asksReference(source, [&](const EvaluatedCase& reference) {
        (void)play(source, program, {.reference = &reference, .asksOnlyReference = true});
        return false;
    });
}

}  // namespace conform
