// Ways to write many examples for the judge of patterns.
#pragma once

#include <gtest/gtest.h>

#include "lower/pattern_judge.h"
#include "lower/patterns/lists.h"

using Examples = std::vector<PatternExample>;

// The search continues behind the inserted text, so a mark inside it is not replaced again. The
// mark must not be empty, as it would be found at every position and the loop would not end.
inline std::string replaced(std::string text, const std::string& mark, const std::string& with) {
    for (size_t at = 0; (at = text.find(mark, at)) != text.npos; at += with.size()) {
        text.replace(at, mark.size(), with);
    }
    return text;
}

// One example for each word, which takes the place of every $.
inline Examples each(const std::string& words, const PatternExample& example) {
    Examples examples;
    std::istringstream stream(words);
    for (std::string word; stream >> word;) {
        // The reference holds until the next emplace_back, which may move the elements.
        PatternExample& made = examples.emplace_back(example);
        for (std::string* text : {&made.code, &made.declarations, &made.meaning}) {
            *text = replaced(*text, "$", word);
        }
    }
    return examples;
}

inline Examples inKernel(Examples examples) {
    for (PatternExample& example : examples) example.isKernel = true;
    return examples;
}

// The arguments are variadic because the commas in a braced list would otherwise split it. A
// complaint is recorded without ending the test.
#define EXPECT_RIGHT(judge, ...)                                                     \
    if (const std::string text = (judge).complaintAbout(__VA_ARGS__); !text.empty()) \
    ADD_FAILURE() << text
