// Checks the call graph and the control-flow graphs against the code that they describe, by means
// that have nothing in common with how they are built. A complaint to a line; none when all is
// right.
#pragma once

#include <string>
#include <vector>

#include "tzc/nur/nur.h"

// What always holds while the graphs exist: the bounds, counts and owners of blocks, edges that say
// what the jumps say, ids that lead to their blocks, call sites.
std::vector<std::string> checkFlow(const NUR_Shader* shader);

// For fresh results: dominators (a block dominates what cannot be reached without it), both trees
// and their frontiers; and which block can run after which.
std::vector<std::string> checkDominators(const NUR_Shader* shader);
std::vector<std::string> checkReachability(const NUR_Shader* shader);
