#include "support/destroyed.h"

std::atomic<const void*> tzc::destroyedObjects[1 << kDestroyedBits];

void tzc::rememberDestroyed(const void* object) {
    destroyedPlaceOf(object).store(object, std::memory_order_relaxed);
}

void tzc::forgetDestroyed(const void* object) {
    (void)destroyedPlaceOf(object).compare_exchange_strong(object, nullptr,
                                                           std::memory_order_relaxed);
}

ztSTATUS tzc::refuseDestroyed(const char* what) {
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the %s has already been destroyed", what);
}

TZC_ERR tzc::refuseOwner(const void* owner, const char* added, const char* ownerKind) {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "%s is for %s %s%s", added, owner ? "a" : "no",
                      ownerKind, owner ? " that has already been destroyed" : "");
}
