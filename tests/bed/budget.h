// What compiled code may cost the chip of the test bed: tests/budget.txt has a line for each road
// that CI takes, so that a rewrite which no longer fires is noticed. `./dev budget` writes the file
// anew.
#pragma once

#include <string>

#include "bed/machine/machine.h"

struct Expense {
    uint64_t passed = 0;  // of the programs
    McCosts costs;
    uint64_t results = 0;  // of bed/results.h
};

// Prints what is worse or better than in the file. False when anything is worse. A road without a
// line may cost what it does.
bool keepsBudget(const std::string& path, const std::string& road, const Expense& expense);
