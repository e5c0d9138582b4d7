// Pools and arenas keep the size that the caller asked for in the four bytes before each block.
#pragma once

#include "support/poison.h"

namespace tzc {

inline constexpr uint32_t kSizeWord = sizeof(uint32_t);

TZC_READS_POISON inline uint32_t sizeOfBlock(const void* block) {
    return static_cast<const uint32_t*>(block)[-1];
}
TZC_READS_POISON inline void* handOut(void* block, uint32_t size) {
    static_cast<uint32_t*>(block)[-1] = size;
    unpoison(block, size);
    return block;
}

}  // namespace tzc
