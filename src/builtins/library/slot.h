// Where the process keeps a library. It is loaded when it is first asked for, once whatever the
// threads: who needs it in the meantime waits for it, and nobody else does. To find one that is
// there takes no lock.
#pragma once

#include <pthread.h>

#include <atomic>

#include "support/try.h"

namespace tzc {

template <class Library>
class Slot {
  public:
    // Null while there is none.
    Library* library() const { return library_.load(std::memory_order_acquire); }
    operator Library*() const { return library(); }

    // `load` gets a null pointer for the library, and leaves it so when it fails. Then the slot
    // stays empty, and the next who asks tries again.
    ztSTATUS fill(auto load) {
        if (*this) return ztSTATUS_OK;
        ztSTATUS status = ztSTATUS_OK;
        pthread_mutex_lock(&loading_);
        if (!*this) {
            Library* loaded = nullptr;
            status = load(loaded);
            library_.store(loaded, std::memory_order_release);
        }
        pthread_mutex_unlock(&loading_);
        return status;
    }

    // Nobody may use the library or load it meanwhile.
    void empty(auto destroy) {
        if (Library* library = library_.exchange(nullptr)) (void)destroy(library);
    }

  private:
    std::atomic<Library*> library_ = nullptr;
    pthread_mutex_t loading_ = PTHREAD_MUTEX_INITIALIZER;
};

}  // namespace tzc
