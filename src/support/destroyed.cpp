#include "support/destroyed.h"

#include <atomic>

namespace {

constexpr uint32_t kPlaceBits = 10;

std::atomic<const void*>& placeOf(const void* object) {
    static std::atomic<const void*> places[1 << kPlaceBits];
    constexpr uint64_t kSpread = 0x9e3779b97f4a7c15;
    return places[reinterpret_cast<uintptr_t>(object) * kSpread >> (64 - kPlaceBits)];
}

}  // namespace

void tzc::rememberDestroyed(const void* object) {
    placeOf(object).store(object, std::memory_order_relaxed);
}

void tzc::forgetDestroyed(const void* object) {
    (void)placeOf(object).compare_exchange_strong(object, nullptr, std::memory_order_relaxed);
}

bool tzc::isDestroyed(const void* object) {
    return object && placeOf(object).load(std::memory_order_relaxed) == object;
}
