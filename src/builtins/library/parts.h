// Links take a library a function at a time: each that was ever called has a small library of its
// own, with those that it calls, and a file, so that a process reads no more than its shaders need.
#pragma once

#include <algorithm>
#include <string_view>

#include "hep.h"

namespace tzc {

inline constexpr uint32_t kPartNameSize = 256;

// Those that a process has. Whoever calls holds the recompilation lock.
template <class Library>
class Parts {
  public:
    // `whole` tells the libraries that they are from apart.
    Library* find(const void* whole, std::string_view function) const {
        for (const Part* part = first_; part; part = part->next)
            if (part->whole == whole && part->function == function) return part->library;
        return nullptr;
    }

    // The library becomes one of them, unless memory runs out.
    bool add(const void* whole, std::string_view function, Library* library) {
        auto* part = hepAllocate<Part>();
        if (!part) return false;
        part->next = first_;
        part->whole = whole;
        part->library = library;
        *std::ranges::copy(function.substr(0, kPartNameSize - 1), part->function).out = 0;
        first_ = part;
        return true;
    }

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
        char function[kPartNameSize];
    };
    Part* first_ = nullptr;
};

}  // namespace tzc
