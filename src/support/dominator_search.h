// The immediate dominators of a graph, whatever its nodes are. The cost grows with the edges, even
// where each node of a long chain also leads to the chain's end.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

namespace tzc {

// What is known of one node. Nodes are named by their places in an order in which each stands
// behind all that lead to it, but for loops.
struct DominatorLink {
    uint32_t above;  // the immediate dominator; that of a root is itself
    uint32_t leap;   // the same, or one much further up
    uint32_t depth;  // from 1; 0 while nothing is known

    static DominatorLink root(uint32_t place) { return {place, place, 1}; }
};

// A node's immediate dominator is the nearest one that all nodes before it have in common. Where
// loops come back, what is known at first comes from some of them only, so the rounds repeat until
// nothing changes.
class DominatorSearch {
  public:
    explicit DominatorSearch(std::span<DominatorLink> links) : links_(links) {}

    // False when another round is needed.
    template <class ForEachBefore>
    bool goRound(ForEachBefore forEachBefore) {
        bool isFinal = true;
        areLeapsTrue_ = true;
        for (uint32_t place = 0; place < links_.size(); ++place) {
            DominatorLink& link = links_[place];
            if (link.above == place) continue;
            uint32_t above = place;
            forEachBefore(place, [&](uint32_t before) {
                if (!links_[before].depth)
                    isFinal = false;
                else if (before != place)
                    above = above == place ? before : common(above, before);
            });
            const uint32_t known = std::exchange(link.above, above);
            if (!link.depth) {
                setLeap(link);
            } else if (known != above) {
                areLeapsTrue_ = isFinal = false;
            }
        }
        if (areLeapsTrue_) return isFinal;
        for (uint32_t place = 0; place < links_.size(); ++place)
            if (links_[place].above != place) setLeap(links_[place]);
        return isFinal;
    }

  private:
    uint32_t common(uint32_t a, uint32_t b) const {
        return areLeapsTrue_ ? commonByLeaps(a, b) : commonBySteps(a, b);
    }

    // Step by step, from the later place: a dominator always has an earlier one.
    uint32_t commonBySteps(uint32_t a, uint32_t b) const {
        while (a != b) {
            uint32_t& later = a > b ? a : b;
            later = links_[later].above;
        }
        return a;
    }

    uint32_t commonByLeaps(uint32_t a, uint32_t b) const {
        while (a != b) {
            if (links_[a].depth < links_[b].depth) std::swap(a, b);
            const DominatorLink &low = links_[a], &high = links_[b];
            if (low.depth > high.depth) {
                a = links_[low.leap].depth < high.depth ? low.above : low.leap;
            } else {
                // From one depth both leap equally far, as long as that does not bring them
                // together: where it does, a nearer one may be common too.
                const bool isBelow = low.leap != high.leap;
                a = isBelow ? low.leap : low.above;
                b = isBelow ? high.leap : high.above;
            }
        }
        return a;
    }

    // Leaps have such lengths that any common dominator is a few of them away: two of one length
    // are joined into the next (the jump pointers of skew-binary numbers). How far a node leaps
    // depends on its depth alone:
    //
    //     from the depth    2  3  4  5  6  7  8
    //     to the depth      1  2  1  4  5  4  1
    void setLeap(DominatorLink& link) const {
        const DominatorLink& above = links_[link.above];
        const DominatorLink& next = links_[above.leap];
        link.depth = above.depth + 1;
        // The leap of `above` leads to `next`. When that of `next` is as long, this one spans both.
        link.leap = above.depth - next.depth == next.depth - links_[next.leap].depth ? next.leap
                                                                                     : link.above;
    }

    std::span<DominatorLink> links_;
    // From the first change of a dominator to the end of the round, leaps and depths may be wrong.
    bool areLeapsTrue_ = true;
};

// forEachBefore(place, visit) gives the places of the nodes before one. The links of the roots are
// set, and all others are zero. Each node must be reached from one root: those that two lead to
// have no dominator in common, and the search for one would not end.
template <class ForEachBefore>
void findDominators(std::span<DominatorLink> links, ForEachBefore forEachBefore) {
    DominatorSearch search(links);
    while (!search.goRound(forEachBefore)) {
    }
}

}  // namespace tzc
