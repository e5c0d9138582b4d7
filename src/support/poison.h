// Lets the address sanitizer see inside the memory managers: what is not handed out is poisoned. In
// other builds these are nothing.
#pragma once

#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>

#include <cstdint>

// For a function that reads a manager's own words, or a record that may be gone.
#define TZC_READS_POISON __attribute__((no_sanitize("address")))

namespace tzc {

inline void poison([[maybe_unused]] const void* start, [[maybe_unused]] size_t size) {
    ASAN_POISON_MEMORY_REGION(start, size);
}
inline void unpoison([[maybe_unused]] const void* start, [[maybe_unused]] size_t size) {
    ASAN_UNPOISON_MEMORY_REGION(start, size);
}

// The leak checker follows pointers only in memory of the runtime. Other memory that may hold the
// only pointer to a block must be shown to it.
inline void showToLeakChecker([[maybe_unused]] const void* start, [[maybe_unused]] size_t size,
                              [[maybe_unused]] bool isShown) {
#if __has_feature(address_sanitizer) || defined(__SANITIZE_ADDRESS__)
    (isShown ? __lsan_register_root_region : __lsan_unregister_root_region)(start, size);
#endif
}

}  // namespace tzc
