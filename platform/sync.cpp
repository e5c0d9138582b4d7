/* Mutexes and atomic counters. */
#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>

#include "hep.h"

using Mutex = std::recursive_timed_mutex;
using Counter = std::atomic<int32_t>;

// The object is value-initialized, so a new counter starts at 0. If memory runs out, the caller
// gets null.
template <class T>
static ztSTATUS make(void** object) {
    T* memory = hepAllocate<T>();
    *object = memory ? std::construct_at(memory) : nullptr;
    return memory ? ztSTATUS_OK : ztSTATUS_OUT_OF_MEMORY;
}

// Accepts null. T must be the type that make() was given, and nobody may still hold a mutex.
template <class T>
static ztSTATUS destroy(void* object) {
    if (object) std::destroy_at(static_cast<T*>(object));
    return ztoOS_Free(nullptr, object);
}

ztSTATUS ztoOS_CreateMutex(void*, void** mutex) {
    return make<Mutex>(mutex);
}

ztSTATUS ztoOS_DeleteMutex(void*, void* mutex) {
    return destroy<Mutex>(mutex);
}

// The thread that holds the mutex may acquire it again, and must release it as often. A timeout
// counts as a failure, and then there is nothing to release.
ztSTATUS ztoOS_AcquireMutex(void*, void* mutex, uint32_t timeoutMilliseconds) {
    Mutex& target = *static_cast<Mutex*>(mutex);
    // Must be tested first, or it would be taken for a number of milliseconds.
    if (timeoutMilliseconds == HEP_INFINITE) {
        target.lock();
        return ztSTATUS_OK;
    }
    const std::chrono::milliseconds timeout(timeoutMilliseconds);
    return target.try_lock_for(timeout) ? ztSTATUS_OK : ztSTATUS_FAILED;
}

ztSTATUS ztoOS_ReleaseMutex(void*, void* mutex) {
    static_cast<Mutex*>(mutex)->unlock();
    return ztSTATUS_OK;
}

ztSTATUS ztoOS_AtomConstruct(void*, void** atom) {
    return make<Counter>(atom);
}

ztSTATUS ztoOS_AtomDestroy(void*, void* atom) {
    return destroy<Counter>(atom);
}

ztSTATUS ztoOS_AtomIncrement(void*, void* atom, int32_t* oldValue) {
    *oldValue = static_cast<Counter*>(atom)->fetch_add(1);
    return ztSTATUS_OK;
}

// Gives the value from before, so whoever gets 1 has brought the counter to 0.
ztSTATUS ztoOS_AtomDecrement(void*, void* atom, int32_t* oldValue) {
    *oldValue = static_cast<Counter*>(atom)->fetch_sub(1);
    return ztSTATUS_OK;
}
