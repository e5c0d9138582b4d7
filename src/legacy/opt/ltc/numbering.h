// Tells which expressions have the same value.
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/temps.h"

namespace tzc::sl::opt {

// What an expression computes, whatever temps it reads and writes: in `inst` their numbers are 0,
// as is srcLoc. In their place there are the expressions that gave the components which are read.
// These count from 1, and 0 is none.
struct Computation {
    ztSL_INSTRUCTION inst;
    uint32_t operands[4][4];  // by Place and component
    uint32_t partner;         // the first half of a select

    bool operator==(const Computation& other) const {
        return !std::memcmp(this, &other, sizeof other);
    }
};
static_assert(std::has_unique_object_representations_v<Computation>);

class Numbering {
  public:
    ztSTATUS prepare(uint32_t count) { return chains_.grow(std::bit_ceil(count + 1)); }

    // Gives the number of the first expression that computes the same: its own, if it is that.
    ztSTATUS numberOf(const Computation& computation, uint32_t own, uint32_t* first) {
        uint32_t hash = 0;
        uint32_t words[sizeof computation / 4];
        std::memcpy(words, &computation, sizeof computation);
        for (const uint32_t word : words) hash = (std::rotl(hash, 5) ^ word) * 0x9e3779b1;
        uint32_t& chain = chains_[hash >> 7 & (chains_.size() - 1)];
        for (uint32_t at = chain; at; at = entries_[at - 1].next)
            if (entries_[at - 1].computation == computation) return give(first, entries_[at - 1]);
        TZC_TRY(entries_.push({computation, own, chain}));
        chain = entries_.size();
        return give(first, entries_[chain - 1]);
    }

  private:
    struct Entry {
        Computation computation;
        uint32_t number;
        uint32_t next;  // from 1
    };
    static ztSTATUS give(uint32_t* first, const Entry& entry) {
        *first = entry.number;
        return ztSTATUS_OK;
    }

    Scratch<uint32_t> chains_;  // from 1
    Scratch<Entry> entries_;
};

}  // namespace tzc::sl::opt
