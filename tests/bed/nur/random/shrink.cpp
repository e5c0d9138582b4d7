/*
 * Shortens a failing shader text by taking out runs of lines, from 32 down to single ones, and
 * keeping each cut that leaves a valid shader with the same complaint. The validity check has to
 * come before `complain`, which expects valid text. Passes repeat until one removes nothing, since
 * a cut can make an earlier line removable.
 */
#include "bed/nur/random/shrink.h"

#include <numeric>
#include <sstream>
#include <vector>

#include "bed/nur/checker.h"
#include "bed/nur/text/shader_text.h"

namespace {

std::string gistOf(std::string complaint) {
    // Without a newline or ", word" find gives npos, and the minimum falls back to the whole
    // length.
    complaint.resize(std::min({complaint.size(), complaint.find('\n'), complaint.find(", word")}));
    std::erase_if(complaint, [](char c) { return c >= '0' && c <= '9'; });
    return complaint;
}

bool isValid(const std::string& text) {
    std::string error;
    const ShaderPtr shader = readShader(text, &error);
    return shader && shader->mainFunction && checkShader(shader.get()).empty();
}

}  // namespace

std::string shrinkShader(const std::string& text,
                         const std::function<std::string(const std::string&)>& complain) {
    const std::string gist = gistOf(complain(text));
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) lines.push_back(line + "\n");
    const auto join = [](const auto& all) {
        return std::accumulate(all.begin(), all.end(), std::string());
    };

    constexpr size_t kHead = 2;  // the stage and the level
    for (size_t before = SIZE_MAX; lines.size() < before;) {
        before = lines.size();
        for (const size_t count : {32, 8, 3, 2, 1}) {
            // From behind, so that readers go before what they read.
            for (size_t end = lines.size(); end >= kHead + count; --end) {
                std::vector<std::string> fewer = lines;
                fewer.erase(fewer.begin() + (end - count), fewer.begin() + end);
                const std::string shorter = join(fewer);
                if (!isValid(shorter) || gistOf(complain(shorter)) != gist) continue;
                lines = std::move(fewer);
                // Goes on before the gap: with 8 lines cut at 40, the next end is 32.
                end -= count - 1;
            }
        }
    }
    return join(lines);
}
