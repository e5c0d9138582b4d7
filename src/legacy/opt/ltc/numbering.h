// Tells which expressions have the same value.
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/temps.h"

namespace tzc::sl::opt {

// What an expression computes, whatever temps it reads and writes. Here 0 and 1 compute the same,
// and so do 2 and 3, which read them:
//
//     0  ADD  t5.x, scale, 1
//     1  ADD  t9.x, scale, 1
//     2  SIN  t6, t5.x
//     3  SIN  t7, t9.x
struct Computation {
    ztSL_INSTRUCTION inst;    // with 0 for all temps and for srcLoc
    uint32_t operands[4][4];  // the expressions that it reads, from 1: by Place, and by component
    uint32_t partner;         // the first half of a select, from 1

    bool operator==(const Computation& other) const {
        return !std::memcmp(this, &other, sizeof other);
    }
};
static_assert(std::has_unique_object_representations_v<Computation>);

class Numbering {
  public:
    ztSTATUS prepare(uint32_t count) { return chains_.grow(std::bit_ceil(count + 1)); }

    // Finds the first expression that computes the same as the one at `index`, which it may be.
    ztSTATUS findFirst(const Computation& computation, uint32_t index, uint32_t* first) {
        uint32_t hash = 0;
        uint32_t words[sizeof computation / 4];
        std::memcpy(words, &computation, sizeof computation);
        for (const uint32_t word : words) hash = (std::rotl(hash, 5) ^ word) * 0x9e3779b1;
        uint32_t& chain = chains_[hash >> 7 & (chains_.size() - 1)];
        for (uint32_t at = chain; at; at = entries_[at - 1].next) {
            if (!(entries_[at - 1].computation == computation)) continue;
            *first = entries_[at - 1].index;
            return ztSTATUS_OK;
        }
        TZC_TRY(entries_.push({computation, index, chain}));
        chain = entries_.size();
        *first = index;
        return ztSTATUS_OK;
    }

  private:
    struct Entry {
        Computation computation;
        uint32_t index;
        uint32_t next;  // from 1
    };

    Scratch<uint32_t> chains_;  // from 1
    Scratch<Entry> entries_;
};

}  // namespace tzc::sl::opt
