// How much memory a benchmark holds.
#pragma once

#include <malloc.h>

#include "support/chunk_store.h"

// All that the process has allocated, from the runtime or in large pages.
inline size_t bytesInUse() {
    const struct mallinfo2 heap = mallinfo2();
    return heap.uordblks + heap.hblkhd + tzc::bytesInRegions();
}
