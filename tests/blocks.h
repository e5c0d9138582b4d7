// Failures of single blocks. The platform library only sees the chunks of the pools, and most
// blocks find room in one. Only the build with sanitizers has this.
#pragma once

#include <cstdint>

// The next `successes` blocks are given, and the one after them is not; kHepNeverFail ends it.
void failOneBlockAfter(uint64_t successes);
// Blocks so far, with one that failed.
uint64_t blockCount();
