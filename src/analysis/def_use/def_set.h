// A few definitions among many, gathered in any order and more than once. Those of a register
// channel have neighbouring indexes, so that hundreds of them fill a few words.
#pragma once

#include <bit>

#include "support/vector.h"

namespace tzc {

class DefSet {
  public:
    struct Word {
        uint64_t bits;
        uint32_t number;
    };

    explicit DefSet(TZC_MM* mm) : words_(mm), used_(mm) {}
    TZC_ERR makeRoom(uint32_t defCount) {
        TZC_TRY(words_.resize(defCount / 64 + 1));
        return used_.reserve(words_.size());
    }

    void add(uint32_t def) { add({uint64_t{1} << def % 64, def / 64}); }
    void add(const Word& word) {
        if (!words_[word.number]) used_.pushReserved(word.number);
        words_[word.number] |= word.bits;
    }

    // Both append, and leave the set empty.
    TZC_ERR moveTo(Vector<Word>& words) {
        TZC_TRY(words.reserve(uint64_t{words.size()} + used_.size()));
        for (const uint32_t number : used_)
            words.pushReserved({std::exchange(words_[number], 0), number});
        used_.clear();
        return TZC_OK;
    }
    // The highest index first.
    TZC_ERR moveTo(Vector<uint32_t>& defs) {
        TZC_TRY(defs.reserve(defs.size() + uint64_t{64} * used_.size()));
        if (used_.size() > 1) std::ranges::sort(used_);
        while (!used_.empty()) {
            const uint32_t number = used_.pop();
            for (uint64_t bits = std::exchange(words_[number], 0); bits;) {
                const auto bit = static_cast<uint32_t>(std::bit_width(bits)) - 1;
                bits ^= uint64_t{1} << bit;
                defs.pushReserved(number * 64 + bit);
            }
        }
        return TZC_OK;
    }

  private:
    Vector<uint64_t> words_;
    Vector<uint32_t> used_;  // the numbers of the words with a bit
};

// Answers that are kept, each for many who ask. They lie one behind the other.
class KeptDefs {
  public:
    struct Answer {
        uint32_t first;
        uint32_t count;
    };

    explicit KeptDefs(TZC_MM* mm) : words_(mm) {}
    // Leaves the set empty.
    TZC_ERR keep(DefSet& defs, Answer* outAnswer) {
        const uint32_t first = words_.size();
        TZC_TRY(defs.moveTo(words_));
        *outAnswer = {first, words_.size() - first};
        return TZC_OK;
    }
    void addTo(DefSet& defs, Answer answer) const {
        for (const DefSet::Word& word : std::span(words_.data() + answer.first, answer.count))
            defs.add(word);
    }

  private:
    Vector<DefSet::Word> words_;
};

}  // namespace tzc
