// Links take a library a function at a time: each that was ever called has a small library of its
// own, with those that it calls, and a file, so that a process reads no more than its shaders need.
#pragma once

#include <algorithm>
#include <atomic>
#include <new>
#include <string_view>
#include <utility>

#include "builtins/library/locks.h"
#include "hep.h"

namespace tzc {

inline constexpr uint32_t kPartNameSize = 256;  // of a part's file, with the 0 at its end

// Those that a process has. To find one takes no lock.
template <class Library>
class Parts {
  public:
    // `whole` is the library that the part was taken from: two may have functions of one name.
    Library* find(const void* whole, std::string_view function) const {
        for (const Part* part = first_; part; part = part->next)
            if (part->whole == whole && part->function == function) return part->library;
        return nullptr;
    }

    // The library becomes one of them. Where another thread was faster, that one's takes its place;
    // when memory runs out, there is none.
    template <class Destroy>
    ztSTATUS add(const void* whole, std::string_view function, Library*& library, Destroy destroy) {
        const RecompilationLock lock;
        Library* other = find(whole, function);
        ztSTATUS status = lock.status;
        if (!other && !failed(status)) status = append(whole, function, library);
        if (other || failed(status)) (void)destroy(std::exchange(library, other));
        return status;
    }

    // While no compile or link is running.
    template <class Destroy>
    void empty(Destroy destroy) {
        while (Part* part = first_) {
            first_ = part->next;
            (void)destroy(part->library);
            (void)ztoOS_Free(nullptr, part);
        }
    }

  private:
    struct Part {
        Part* next;
        const void* whole;
        Library* library;
        std::string_view function;  // the text follows
    };

    ztSTATUS append(const void* whole, std::string_view function, Library* library) {
        void* memory;
        TZC_TRY(ztoOS_Allocate(nullptr, sizeof(Part) + function.size(), &memory));
        auto* text = static_cast<char*>(memory) + sizeof(Part);
        std::ranges::copy(function, text);
        first_ = new (memory) Part{first_, whole, library, {text, function.size()}};
        return ztSTATUS_OK;
    }

    std::atomic<Part*> first_ = nullptr;
};

}  // namespace tzc
