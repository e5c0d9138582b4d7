// The indexes of the usages of one definition, in the order of linking. That is nearly always
// ascending, so that one of thousands is found by bisection. A removed index keeps its place, with
// a mark, and so a walk outlives every change.
#pragma once

#include <algorithm>

#include "support/memory.h"

struct TZC_DU_USAGE_LIST {
    bool empty() const { return first_ == end_; }

    // Places, for a walk; the one that comes back is past the end or holds an index.
    uint32_t firstPlace() const { return first_; }
    uint32_t placeAfter(uint32_t place) const {
        do ++place;
        while (place < end_ && data()[place] & kRemoved);
        return place;
    }
    bool isPastEnd(uint32_t place) const { return place >= end_; }
    uint32_t operator[](uint32_t place) const { return data()[place]; }

    // What it has outgrown stays in the pool.
    TZC_ERR append(TZC_MM* pool, uint32_t index) {
        if (end_ == std::max(capacity_, kFew)) {
            auto* grown = static_cast<uint32_t*>(tzcMM_Alloc(pool, 2 * end_ * sizeof index));
            if (!grown) return TZC_ERR_OUT_OF_MEMORY;
            std::copy_n(data(), end_, grown);
            many_ = grown;
            capacity_ = 2 * end_;
        }
        data()[end_++] = index;
        return TZC_OK;
    }

    // For a new list: where its indexes are to be written. Null when there is no memory.
    uint32_t* makeRoom(TZC_MM* pool, uint32_t count) {
        if (count > kFew) {
            many_ = tzc::allocArray<uint32_t>(pool, count);
            if (!many_) return nullptr;
            capacity_ = count;
        }
        end_ = count;
        return data();
    }

    void remove(uint32_t index) {
        uint32_t* begin = data() + first_;
        uint32_t* end = data() + end_;
        uint32_t* found =
            std::partition_point(begin, end, [=](uint32_t at) { return (at & ~kRemoved) < index; });
        if (found == end || *found != index) found = std::find(begin, end, index);
        if (found == end) return;
        *found |= kRemoved;
        while (!empty() && data()[first_] & kRemoved) ++first_;
    }

  private:
    static constexpr uint32_t kFew = 2;
    static constexpr uint32_t kRemoved = 1u << 31;

    uint32_t* data() { return capacity_ ? many_ : few_; }
    const uint32_t* data() const { return capacity_ ? many_ : few_; }

    union {
        uint32_t few_[kFew] = {};
        uint32_t* many_;
    };
    uint32_t first_ = 0;
    uint32_t end_ = 0;
    uint32_t capacity_ = 0;  // of many_
};
