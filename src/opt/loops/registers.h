// How many channels of registers are taken where, as far as the order of the code tells. A value
// lives from the first instruction that names it to the last one. One that is brought into a loop
// lives to the end of the loop, since the next round wants it again:
//
//                                  alive behind it
//           MOV      a, 1          a
//           MOV      i, 0          a i
//     head: ADD      b, a, i       a i b
//           ADD      i, i, b       a i
//           JMPC.lt  head, i, 9
#pragma once

#include "support/vector.h"

struct TZC_LOOP_INFO;
struct TZC_LOOP_OPTS;

namespace tzc {

class LiveChannels {
  public:
    // The places of the first and the last instruction of a loop, or of a value's life.
    struct Stretch {
        uint32_t first;
        uint32_t last;
    };

    explicit LiveChannels(TZC_MM* mm) : counts_(mm), loops_(mm) {}

    // Sees the function as it is the first time, and again after forget(). Its loops must be known
    // and its instructions numbered.
    TZC_ERR open(const TZC_LOOP_OPTS* opts);
    void forget() { counts_.clear(); }

    // The most that are alive at any instruction of the loop.
    uint32_t mostIn(const TZC_LOOP_INFO* loop) const;
    // So many more are alive all through the loop.
    void add(const TZC_LOOP_INFO* loop, uint32_t channels);

  private:
    class Lives;

    // `start` is the number of the first place.
    TZC_ERR findLoops(const TZC_LOOP_OPTS* opts, uint32_t start);
    TZC_ERR findLives(const TZC_LOOP_OPTS* opts, uint32_t start, Lives& lives) const;
    void countLives(std::span<const Stretch> lives);
    std::span<uint32_t> countsIn(const TZC_LOOP_INFO* loop) const;

    Vector<uint32_t> counts_;  // by place
    Vector<Stretch> loops_;    // by the loop's id
};

}  // namespace tzc
