// Which uniforms hold a word of a constant: with thousands of numbers in the code, nobody can look
// at all uniforms for each. What it names must be checked, for a uniform stays listed when its
// value has moved to memory.
#pragma once

#include "nur/shader/state.h"
#include "support/map.h"

namespace tzc {

class KnownWords {
  public:
    explicit KnownWords(TZC_MM* mm) : chains_(mm), links_(mm) {}

    // In the order of the uniforms' positions in their list.
    TZC_ERR add(std::span<const uint32_t> words, uint32_t position) {
        for (const uint32_t word : words) {
            const uint32_t link = links_.size();
            const Chain chain = chains_.get(word);
            if (chain.length && links_[chain.last].position == position) continue;
            TZC_TRY(links_.push({position, 0}));
            if (chain.length) links_[chain.last].next = link;
            TZC_TRY(chains_.set(word, {chain.length ? chain.first : link, link, chain.length + 1}));
        }
        return TZC_OK;
    }
    // Asks holds(position) of each uniform that may hold all words, in order, until one does. There
    // must be a word.
    template <class Predicate>
    bool find(std::span<const uint32_t> words, Predicate holds) const {
        Chain rarest = {.length = UINT32_MAX};
        for (const uint32_t word : words) {
            const Chain chain = chains_.get(word);
            if (chain.length < rarest.length) rarest = chain;
        }
        for (uint32_t link = rarest.first; rarest.length--; link = links_[link].next) {
            if (holds(links_[link].position)) return true;
        }
        return false;
    }

    uint32_t readCount = 0;  // uniforms of the list that have been looked at

  private:
    struct Link {
        uint32_t position;
        uint32_t next;
    };
    struct Chain {
        uint32_t first;
        uint32_t last;
        uint32_t length;
    };

    Map<uint32_t, Chain> chains_;  // by word
    Vector<Link> links_;
};

// To be called when the list of uniforms or their values have changed, other than by new ones.
inline void forgetKnownWords(NUR_Shader* shader) {
    static_cast<ShaderState*>(shader->state)->knownWords = nullptr;
}

}  // namespace tzc
