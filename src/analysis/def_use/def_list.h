// The indexes of the definitions that reach one usage, in the order of linking. Nearly all usages
// have a few, which need no memory of their own.
#pragma once

#include <algorithm>
#include <span>

#include "support/memory.h"

class TZC_DU_DEF_LIST {
  public:
    uint32_t size() const { return size_; }
    std::span<const uint32_t> indexes() const { return {capacity_ ? many_ : few_, size_}; }

    // What it has outgrown stays in the pool.
    TZC_ERR append(TZC_MM* pool, std::span<const uint32_t> indexes) {
        const auto size = size_ + static_cast<uint32_t>(indexes.size());
        if (size > std::max(capacity_, kFew)) {
            const uint32_t capacity = std::max(size, 2 * size_);
            auto* grown = tzc::allocArray<uint32_t>(pool, capacity);
            if (!grown) return TZC_ERR_OUT_OF_MEMORY;
            std::copy_n(data(), size_, grown);
            many_ = grown;
            capacity_ = capacity;
        }
        std::ranges::copy(indexes, data() + size_);
        size_ = size;
        return TZC_OK;
    }

    template <class Condition>
    void eraseIf(Condition isGone) {
        size_ = static_cast<uint32_t>(std::remove_if(data(), data() + size_, isGone) - data());
    }

  private:
    static constexpr uint32_t kFew = 6;

    uint32_t* data() { return capacity_ ? many_ : few_; }

    union {
        uint32_t few_[kFew] = {};
        uint32_t* many_;
    };
    uint32_t size_ = 0;
    uint32_t capacity_ = 0;  // of many_; 0 while few_ has them
};
