// How many channels of registers are taken where, as far as the order of the code tells: a value
// lives from the first instruction that names it to the last one, and all through a loop that it is
// brought into.
#pragma once

#include "support/vector.h"

struct TZC_LOOP_INFO;
struct TZC_LOOP_OPTS;

namespace tzc {

class LiveChannels {
  public:
    explicit LiveChannels(TZC_MM* mm) : counts_(mm), stretches_(mm) {}

    // Sees the function as it is the first time, and again after forget(). Its loops must be known
    // and its instructions numbered.
    TZC_ERR open(const TZC_LOOP_OPTS* opts);
    void forget() { counts_.clear(); }

    // The most that are alive at any instruction of the loop.
    uint32_t mostIn(const TZC_LOOP_INFO* loop) const;
    // So many more are alive all through the loop.
    void add(const TZC_LOOP_INFO* loop, uint32_t channels);

  private:
    // The places of the first and the last instruction of a loop, or of a value's life.
    struct Stretch {
        uint32_t first;
        uint32_t last;
    };

    // `start` is the number of the instruction whose place is 0.
    TZC_ERR findStretches(const TZC_LOOP_OPTS* opts, uint32_t start);
    std::span<uint32_t> countsIn(const TZC_LOOP_INFO* loop) const;

    Vector<uint32_t> counts_;    // by instruction
    Vector<Stretch> stretches_;  // by the loop's id
};

}  // namespace tzc
