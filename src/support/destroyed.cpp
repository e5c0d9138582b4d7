/*
 * Keeps a fixed table of the addresses of destroyed objects, and words the refusals that the
 * inline checks return.
 */
#include "support/destroyed.h"

tzc::DestroyedPair tzc::destroyedObjects[1 << kDestroyedBits];

void tzc::rememberDestroyed(const void* object) {
    DestroyedPair& pair = destroyedPlaceOf(object);
    // The two places take turns, so the older entry is overwritten. The turns survive a wrap of
    // the counter, since 2^32 is even.
    pair.objects[pair.next.fetch_add(1, std::memory_order_relaxed) % 2].store(
        object, std::memory_order_relaxed);
}

void tzc::forgetDestroyed(const void* object) {
    for (std::atomic<const void*>& place : destroyedPlaceOf(object).objects) {
        // Set anew for each place, because a failed exchange overwrites it with what it found.
        const void* expected = object;
        (void)place.compare_exchange_strong(expected, nullptr, std::memory_order_relaxed);
    }
}

ztSTATUS tzc::refuseDestroyed(const char* what) {
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the %s has already been destroyed", what);
}

TZC_ERR tzc::refuseOwner(const void* owner, const char* added, const char* ownerKind) {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "%s is for %s %s%s", added, owner ? "a" : "no",
                      ownerKind, owner ? " that has already been destroyed" : "");
}
