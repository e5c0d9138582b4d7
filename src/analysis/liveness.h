// Which definitions are live where: a definition is live at a point when a usage may still read its
// value on some way from there.
//
//     for (uint32_t index : liveOut(lv, block)) ... defAt(lv->du, index) ...
//
// Nothing keeps this up to date: whoever changes code spoils it.
#pragma once

#include <bit>

#include "analysis/def_use/def_use.h"

struct TZC_LIVE_SETS;

struct TZC_LV_INFO {
    TZC_BV_DFA flow;  // has sets, over all definitions, only after solveLivenessSets()
    TZC_DU_INFO* du;
    TZC_LIVE_SETS* sets;
    TZC_PMP pool;
};

extern "C" {

// Needs the def-use chains.
TZC_ERR tzcNUR_BuildLiveness(TZC_CALL_GRAPH* callGraph, TZC_LV_INFO* lv, TZC_DU_INFO* du);
TZC_ERR tzcNUR_DestroyLiveness(TZC_LV_INFO* lv);

}  // extern "C"

namespace tzc {

// Indexes of definitions, ascending. Only definitions that are read in another block than their own
// have a bit.
struct LiveDefs {
    class Iterator {
      public:
        Iterator(const LiveDefs* set, size_t word) : set_(set), word_(word) { skipEmpty(); }
        uint32_t operator*() const { return set_->defOfBit[word_ * 64 + std::countr_zero(bits_)]; }
        Iterator& operator++() {
            bits_ &= bits_ - 1;
            if (!bits_) {
                ++word_;
                skipEmpty();
            }
            return *this;
        }
        bool operator!=(const Iterator& other) const { return word_ != other.word_; }

      private:
        void skipEmpty() {
            while (word_ < set_->words.size() && !(bits_ = set_->words[word_])) ++word_;
        }

        const LiveDefs* set_;
        size_t word_;
        uint64_t bits_ = 0;
    };

    Iterator begin() const { return {this, 0}; }
    Iterator end() const { return {this, words.size()}; }

    std::span<const uint64_t> words;  // as many in every set; none for a block that came later
    const uint32_t* defOfBit;
};

// A set is good until the next question.
LiveDefs liveOut(const TZC_LV_INFO* lv, const TZC_BASIC_BLOCK* block);
bool isLiveOut(const TZC_LV_INFO* lv, const TZC_BASIC_BLOCK* block, uint32_t defIndex);
LiveDefs liveIn(const TZC_LV_INFO* lv, const TZC_BASIC_BLOCK* block);

// Four sets for each block, as a dump shows them. Costs the square of the shader's length.
TZC_ERR solveLivenessSets(TZC_LV_INFO* lv);

}  // namespace tzc
