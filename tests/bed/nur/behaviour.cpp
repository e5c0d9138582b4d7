/*
 * Runs a shader on seeded inputs, keeps the results, and compares them with those of another
 * shader, or of the same one after a pass, on the same seeds. A comparison gives a text, which is
 * empty when nothing differs and otherwise tells of the first difference found. The new shader
 * goes through the checker first, and is not run when that complains. The old behaviour has to be
 * recorded before a pass starts, since the pass works on the shader in place.
 */
#include "bed/nur/behaviour.h"

#include <algorithm>
#include <cmath>

#include "bed/nur/checker.h"
#include "bed/nur/text/shader_text.h"
#include "bed/results.h"

namespace {

bool isClose(float a, float b, Tolerance tolerance) {
    if (std::isnan(a) || std::isnan(b)) return std::isnan(a) && std::isnan(b);
    // Two equal infinities differ by a NaN, which fails the comparison below, and beside a single
    // infinity the relative part of the allowance would be infinite too and let a finite number
    // pass.
    if (std::isinf(a) || std::isinf(b)) return a == b;
    // With the default tolerance, 100 and 100.005 are close: 0.005 is within 0.00001 + 0.0001 *
    // 100, about 0.01.
    return std::fabs(a - b) <=
           tolerance.absolute + tolerance.relative * std::max(std::fabs(a), std::fabs(b));
}

bool isSame(const EvalWord& before, const EvalWord& after, Tolerance tolerance) {
    if (!before.isDefined) return true;
    if (!after.isDefined) return false;
    return before.bits == after.bits ||
           (before.isFloat && isClose(before.asFloat(), after.asFloat(), tolerance));
}

std::string print(const EvalWord& word) {
    if (!word.isDefined) return "nothing";
    return word.isFloat ? std::to_string(word.asFloat()) : std::to_string(word.asInt());
}

std::string difference(const std::string& what, const EvalValues& before, const EvalValues& after,
                       Tolerance tolerance) {
    // Names that are only in `after` are not looked at.
    for (const auto& [name, words] : before) {
        const auto found = after.find(name);
        for (size_t i = 0; i < words.size(); ++i) {
            const bool exists = found != after.end() && i < found->second.size();
            EvalWord now = exists ? found->second[i] : EvalWord{};
            // The word is printed as the type it had before, so that the two values in the message
            // can be compared.
            now.isFloat = words[i].isFloat;
            if (isSame(words[i], now, tolerance)) continue;
            return what + " '" + name + "', word " + std::to_string(i) + ": " + print(words[i]) +
                   " became " + print(now);
        }
    }
    return "";
}

}  // namespace

std::string difference(const EvalResult& before, const EvalResult& after, Tolerance tolerance) {
    if (!before.error.empty()) return "it did not run before: " + before.error;
    if (!after.error.empty()) return "it does not run any more: " + after.error;
    if (before.isKilled != after.isKilled) {
        return before.isKilled ? "it is not killed any more" : "it is killed now";
    }
    if (before.vertices.size() != after.vertices.size()) {
        return std::to_string(before.vertices.size()) + " emitted vertices became " +
               std::to_string(after.vertices.size());
    }
    for (size_t i = 0; i < before.vertices.size(); ++i) {
        const std::string what = "output of vertex " + std::to_string(i);
        const std::string text = difference(what, before.vertices[i], after.vertices[i], tolerance);
        if (!text.empty()) return text;
    }
    std::string text;
    // A killed run has its memory compared, but not its outputs.
    if (!before.isKilled) text = difference("output", before.outputs, after.outputs, tolerance);
    // What the second run does not come to is as it was.
    EvalValues memory = after.memory;
    // insert leaves alone the names that are there already, so this adds just the ones that the
    // second run lacks.
    memory.insert(before.memoryAtStart.begin(), before.memoryAtStart.end());
    return text.empty() ? difference("memory", before.memory, memory, tolerance) : text;
}

Behaviour behaviourOf(NUR_Shader* shader, uint32_t runs) {
    Behaviour behaviour = {dumpShader(shader), {}};
    for (uint32_t seed = 0; seed < runs; ++seed) {
        EvalInput input;
        input.seed = seed;
        behaviour.results.push_back(evaluate(shader, input));
    }
    return behaviour;
}

std::string difference(const Behaviour& before, NUR_Shader* after) {
    noteResult(after);
    std::string text;
    for (const std::string& complaint : checkShader(after)) text += complaint + "\n";
    for (uint32_t seed = 0; seed < before.results.size() && text.empty(); ++seed) {
        EvalInput input;
        input.seed = seed;
        // Soon enough to say that a loop does not end any more.
        input.maxSteps = 10'000 + 20 * before.results[seed].steps;
        // Where the run took 500 steps before, it may now take 10'000 + 20 * 500 = 20'000.
        text = difference(before.results[seed], evaluate(after, input));
        if (!text.empty()) text = "run " + std::to_string(seed) + ": " + text + "\n";
    }
    if (text.empty()) return "";
    return text + "---- before\n" + before.text + "---- after\n" + dumpShader(after);
}

std::string sameBehaviour(NUR_Shader* before, NUR_Shader* after, uint32_t runs) {
    return difference(behaviourOf(before, runs), after);
}

std::string keepsBehaviour(NUR_Shader* shader, const std::function<void()>& pass, uint32_t runs) {
    const Behaviour before = behaviourOf(shader, runs);
    pass();
    return difference(before, shader);
}
