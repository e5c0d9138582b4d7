// What a driver has destroyed and hands over again gets a status, as long as its memory has not
// gone to another shader: whoever takes a shader asks here first, since what was freed must not be
// read. The table is small, and forgets an object when two others take its place.
#pragma once

#include <atomic>

#include "support/refuse.h"

namespace tzc {

inline constexpr uint32_t kDestroyedBits = 9;
// The last two of those that share a place. None moves, or it could come back after it was
// forgotten.
struct DestroyedPair {
    std::atomic<const void*> objects[2];
    std::atomic<uint32_t> next;  // counts on
};
extern DestroyedPair destroyedObjects[1 << kDestroyedBits];

inline DestroyedPair& destroyedPlaceOf(const void* object) {
    constexpr uint64_t kSpread = 0x9e3779b97f4a7c15;
    return destroyedObjects[reinterpret_cast<uintptr_t>(object) * kSpread >> (64 - kDestroyedBits)];
}

// Before the memory goes back.
void rememberDestroyed(const void* object);
// For every object that is made: an earlier one may have had its memory.
void forgetDestroyed(const void* object);
inline bool isDestroyed(const void* object) {
    const auto& objects = destroyedPlaceOf(object).objects;
    return object && (objects[0].load(std::memory_order_relaxed) == object ||
                      objects[1].load(std::memory_order_relaxed) == object);
}

ztSTATUS refuseDestroyed(const char* what);
inline ztSTATUS checkNotDestroyed(const void* object, const char* what = "shader") {
    return isDestroyed(object) ? refuseDestroyed(what) : ztSTATUS_OK;
}
// Of functions that need a shader.
inline ztSTATUS checkAlive(const void* shader) {
    return shader ? checkNotDestroyed(shader) : ztSTATUS_INVALID_ARGUMENT;
}

// For what adds something to a shader, or to one of its functions, which end with it.
TZC_ERR refuseOwner(const void* owner, const char* added, const char* ownerKind);
inline TZC_ERR checkOwner(const void* owner, const char* added, const char* ownerKind = "shader") {
    return owner && !isDestroyed(owner) ? TZC_OK : refuseOwner(owner, added, ownerKind);
}

}  // namespace tzc
