// Compares the def-use information that passes keep up, while they change code, with a new build.
#pragma once

#include <string>

struct TZC_ANALYSES;

// Complaints, a line each. What is kept must not say less than what is found anew, nor name what is
// gone. Unless isExact, it may link a usage with a definition that does not reach it after all.
// Needs the graphs.
std::string checkUpkeep(const TZC_ANALYSES& kept, bool isExact = false);
