/* Mutexes and atomic counters. */
#include <atomic>
#include <chrono>
#include <mutex>
#include <new>

#include "hep.h"

using Mutex = std::recursive_timed_mutex;
using Counter = std::atomic<int32_t>;

ztSTATUS ztoOS_CreateMutex(void*, void** mutex) {
    *mutex = new (std::nothrow) Mutex;
    return *mutex ? ztSTATUS_OK : ztSTATUS_OUT_OF_MEMORY;
}

ztSTATUS ztoOS_DeleteMutex(void*, void* mutex) {
    delete static_cast<Mutex*>(mutex);
    return ztSTATUS_OK;
}

ztSTATUS ztoOS_AcquireMutex(void*, void* mutex, uint32_t timeoutMilliseconds) {
    Mutex& target = *static_cast<Mutex*>(mutex);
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
    *atom = new (std::nothrow) Counter(0);
    return *atom ? ztSTATUS_OK : ztSTATUS_OUT_OF_MEMORY;
}

ztSTATUS ztoOS_AtomDestroy(void*, void* atom) {
    delete static_cast<Counter*>(atom);
    return ztSTATUS_OK;
}

ztSTATUS ztoOS_AtomIncrement(void*, void* atom, int32_t* oldValue) {
    *oldValue = static_cast<Counter*>(atom)->fetch_add(1);
    return ztSTATUS_OK;
}

ztSTATUS ztoOS_AtomDecrement(void*, void* atom, int32_t* oldValue) {
    *oldValue = static_cast<Counter*>(atom)->fetch_sub(1);
    return ztSTATUS_OK;
}
