// The two locks of the process: one for the list of libraries in memory, one for their files.
// Neither is held while a library is compiled. A thread may take a lock that it holds.
#pragma once

#include "support/try.h"
#include "tzc/libraries.h"

extern "C" {

ztSTATUS ztAcquireRecompilationLock();
ztSTATUS ztReleaseRecompilationLock();
ztSTATUS ztAcquireLibFileLock();
ztSTATUS ztReleaseLibFileLock();

}  // extern "C"

namespace tzc {

// Holds something up to the end of a scope, unless taking it failed:
//
//     const RecompilationLock lock;
//     TZC_TRY(lock.status);
template <ztSTATUS (*take)(), ztSTATUS (*giveBack)()>
struct Held {
    Held() = default;
    Held(const Held&) = delete;
    ~Held() {
        if (!failed(status)) (void)giveBack();
    }
    const ztSTATUS status = take();
};

using RecompilationLock = Held<ztAcquireRecompilationLock, ztReleaseRecompilationLock>;
using LibFileLock = Held<ztAcquireLibFileLock, ztReleaseLibFileLock>;

}  // namespace tzc
