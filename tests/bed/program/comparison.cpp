/*
 * Puts the vertices, primitive ends and patch levels of an expected draw and of a drawn one into a
 * Comparison, under the same names. The helpers first bring both sides into one form, so that mere
 * differences of notation do not count.
 */
#include "bed/program/comparison.h"

#include <algorithm>

namespace {

// Those that separate two vertices.
std::vector<uint32_t> realRestarts(std::vector<uint32_t> restarts, size_t vertexCount) {
    // With 6 vertices, 0 3 3 6 becomes 3: first 0 and 6 go, then the doubled 3.
    std::erase_if(restarts, [&](uint32_t at) { return at == 0 || at == vertexCount; });
    // Drops equal neighbours only, so equal entries have to stand side by side.
    restarts.erase(std::unique(restarts.begin(), restarts.end()), restarts.end());
    return restarts;
}

// An array has a register for each level; on the chip they lie side by side.
std::vector<uint32_t> asArray(const McChannels& levels) {
    std::vector<uint32_t> words;
    for (const uint32_t level : levels) words.insert(words.end(), 4, level);
    return words;
}

}  // namespace

void compareVertices(const ExpectedDraw& expected, const Drawn& drawn, Comparison& both) {
    for (size_t i = 0; i < drawn.vertices.size(); ++i) {
        const std::string place = "vertex " + std::to_string(i) + ": ";
        const Drawn::Slots& slots = drawn.vertices[i];
        both.add(place, expected.vertices[i], "gl_Position", slots.at(0));
        // Without a slot for the size, kNothingWritten stands in for it, and nothing is read past
        // the slots.
        const bool hasSize = drawn.pointSizeSlot && *drawn.pointSizeSlot < slots.size();
        both.add(place, expected.vertices[i], "gl_PointSize",
                 hasSize ? slots[*drawn.pointSizeSlot] : kNothingWritten);
    }
}

void compareRestarts(const ExpectedDraw& expected, const Drawn& drawn, Comparison& both) {
    const size_t count = expected.vertices.size();
    both.add("ends of primitives", realRestarts(expected.restarts, count),
             realRestarts(drawn.restarts, count));
}

void compareLevels(const ExpectedDraw& expected, const Drawn& drawn, Comparison& both) {
    both.add("", expected.patch, "gl_TessLevelOuter", asArray(drawn.outerLevels));
    both.add("", expected.patch, "gl_TessLevelInner", asArray(drawn.innerLevels));
}
