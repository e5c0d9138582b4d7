// Each lock is two mutexes, one inside the other. The system's is always there and keeps the
// threads apart by itself, also for a driver that takes no reference. The platform's lives while
// somebody has a reference. It is taken as well because a driver's platform library provides the
// locks: it may refuse one, and the driver gets that status.
#include "builtins/library/locks.h"

#include <pthread.h>

#include "hep.h"

namespace {

// Apart from the locks, where a debugger finds them by name
void* ztRecompileMutex;
void* ztRecompileRefCount;
void* ztLibFileMutex;
void* ztLibFileRefCount;

class CountedLock {
  public:
    constexpr CountedLock(void*& mutex, void*& counter) : mutex_(mutex), counter_(counter) {}

    ztSTATUS addReference() {
        pthread_mutex_lock(&guard_);
        const ztSTATUS status = count();
        pthread_mutex_unlock(&guard_);
        return status;
    }

    ztSTATUS dropReference() {
        pthread_mutex_lock(&guard_);
        int32_t before = 0;
        if (counter_) (void)ztoOS_AtomDecrement(nullptr, counter_, &before);
        if (before == 1) {
            if (mutex_) (void)ztoOS_DeleteMutex(nullptr, mutex_);
            (void)ztoOS_AtomDestroy(nullptr, counter_);
            mutex_ = counter_ = nullptr;
        }
        pthread_mutex_unlock(&guard_);
        return ztSTATUS_OK;
    }

    ztSTATUS acquire() {
        pthread_mutex_lock(&guard_);
        const ztSTATUS status =
            mutex_ ? ztoOS_AcquireMutex(nullptr, mutex_, HEP_INFINITE) : ztSTATUS_OK;
        if (tzc::failed(status)) pthread_mutex_unlock(&guard_);
        return status;
    }

    ztSTATUS release() {
        const ztSTATUS status = mutex_ ? ztoOS_ReleaseMutex(nullptr, mutex_) : ztSTATUS_OK;
        pthread_mutex_unlock(&guard_);
        return status;
    }

  private:
    // Without a mutex there is no reference either, so the next one tries again.
    ztSTATUS count() {
        int32_t before;
        if (!counter_) TZC_TRY(ztoOS_AtomConstruct(nullptr, &counter_));
        TZC_TRY(ztoOS_AtomIncrement(nullptr, counter_, &before));
        if (before) return ztSTATUS_OK;
        const ztSTATUS status = ztoOS_CreateMutex(nullptr, &mutex_);
        if (tzc::failed(status)) {
            mutex_ = nullptr;
            (void)dropReference();
        }
        return status;
    }

    pthread_mutex_t guard_ = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;  // the system's
    void*& mutex_;                                                    // the platform's
    void*& counter_;                                                  // of references on mutex_
};

constinit CountedLock recompilationLock(ztRecompileMutex, ztRecompileRefCount);
constinit CountedLock libFileLock(ztLibFileMutex, ztLibFileRefCount);

}  // namespace

ztSTATUS ztInitializeRecompilation() {
    return recompilationLock.addReference();
}
ztSTATUS ztFinalizeRecompilation() {
    return recompilationLock.dropReference();
}
ztSTATUS ztAcquireRecompilationLock() {
    return recompilationLock.acquire();
}
ztSTATUS ztReleaseRecompilationLock() {
    return recompilationLock.release();
}

ztSTATUS ztInitializeLibFile() {
    return libFileLock.addReference();
}
ztSTATUS ztFinalizeLibFile() {
    return libFileLock.dropReference();
}
ztSTATUS ztAcquireLibFileLock() {
    return libFileLock.acquire();
}
ztSTATUS ztReleaseLibFileLock() {
    return libFileLock.release();
}
