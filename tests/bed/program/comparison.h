// What the evaluator expects of a draw and what the chip has drawn, under the same names.
#pragma once

#include "bed/program/reference.h"

// What is expected and what has come, side by side.
struct Comparison {
    void add(const std::string& name, const std::vector<EvalWord>& wanted,
             std::span<const uint32_t> got) {
        expected.outputs[name] = wanted;
        for (const uint32_t bits : got) actual.outputs[name].push_back({bits, true});
    }
    void add(const std::string& name, const std::vector<uint32_t>& wanted,
             std::vector<uint32_t> got) {
        std::vector<EvalWord> words = {{static_cast<uint32_t>(wanted.size()), true}};
        for (const uint32_t bits : wanted) words.push_back({bits, true});
        got.insert(got.begin(), got.size());
        add(name + " (count first)", words, got);
    }
    // Nothing when there is no such output.
    void add(const std::string& place, const EvalValues& outputs, const std::string& name,
             std::span<const uint32_t> got) {
        if (outputs.contains(name)) add(place + name, outputs.at(name), got);
    }

    EvalResult expected, actual;
};

// Positions and point sizes; the ends of primitives; the levels of a patch.
void compareVertices(const ExpectedDraw& expected, const Drawn& drawn, Comparison& both);
void compareRestarts(const ExpectedDraw& expected, const Drawn& drawn, Comparison& both);
void compareLevels(const ExpectedDraw& expected, const Drawn& drawn, Comparison& both);
