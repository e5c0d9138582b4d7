/*
 * Compares the figures of one run with the line that the budget file holds for its road.
 * keepsBudget reads the whole file into a map, stores the new figures first if it is to renew
 * them, and then compares, so a renewing run finds no difference. The columns of the file, kNames
 * and the tests on the index share one order and must change together.
 */
#include "bed/budget.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

namespace {

constexpr char kHead[] =
    "# passed, instructions, waits for loads, registers, the code itself; ./dev budget writes this "
    "file\n";
constexpr const char* kNames[] = {"programs pass", "instructions are executed",
                                  "instructions' time is waited", "registers are used",
                                  "is the number of the code"};
constexpr size_t kCode = std::size(kNames) - 1;
using Figures = std::array<uint64_t, std::size(kNames)>;

// A file that cannot be opened gives an empty map, with which every road passes.
std::map<std::string, Figures> readBudget(const std::string& path) {
    std::map<std::string, Figures> budget;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with('#')) continue;
        std::istringstream words(line);
        Figures figures;
        for (uint64_t& figure : figures) words >> figure;
        std::string road;
        // The road is the rest of the line and may hold blanks; std::ws drops the one behind the
        // last figure.
        std::getline(words >> std::ws, road);
        budget[road] = figures;
    }
    return budget;
}

void writeBudget(const std::string& path, const std::map<std::string, Figures>& budget) {
    std::ofstream file(path);
    file << kHead;
    for (const auto& [road, figures] : budget) {
        for (const uint64_t figure : figures) file << figure << ' ';
        file << road << '\n';
    }
}

}  // namespace

bool keepsBudget(const std::string& path, const std::string& road, const Expense& expense) {
    const auto& [passed, costs, results] = expense;
    const Figures now = {passed, costs.instructions, costs.waits, costs.registers, results};
    std::map<std::string, Figures> budget = readBudget(path);
    if (std::getenv("TZC_RENEW_BUDGET")) {
        budget[road] = now;
        writeBudget(path, budget);
    }
    // Asked before the operator[] below, which would add an empty line for the road.
    if (!budget.contains(road)) return true;
    const Figures& before = budget[road];
    bool isKept = true;
    for (size_t i = 0; i < now.size(); ++i) {
        if (now[i] == before[i]) continue;
        if (i == kCode && std::getenv("TZC_OTHER_TRANSLATORS")) continue;
        // More is worse except for the programs that pass, at index 0: 98 after 100 is worse
        // there, and so are 120 instructions after 100. A code number is worse as soon as it
        // differs.
        const bool isWorse = i == kCode || (now[i] > before[i]) == (i > 0);
        isKept = isKept && !isWorse;
        std::printf("%s, %s: %llu %s, and not %llu as in the budget\n",
                    i == kCode ? "OTHER"
                    : isWorse  ? "WORSE"
                               : "better",
                    road.c_str(), static_cast<unsigned long long>(now[i]), kNames[i],
                    static_cast<unsigned long long>(before[i]));
    }
    if (!isKept) std::puts("If that is on purpose, ./dev budget writes it down.");
    return isKept;
}
