// Failures of single blocks, whether from the platform library or from a pool, most of whose blocks
// find room in one chunk. Only the build with sanitizers has this.
#pragma once

#include <cstdint>
#include <vector>

// The next `successes` blocks are given, and the one after them is not; kHepNeverFail ends it.
void failOneBlockAfter(uint64_t successes);
// Blocks so far, with one that failed.
uint64_t blockCount();
// Adds a number for each block from now on, which says what functions have led to it; null ends it.
void noteBlockPlaces(std::vector<uint64_t>* places);
