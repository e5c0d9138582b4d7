// The order in which constant propagation looks at the blocks of a function: by their numbers, so
// that code settles before what follows it is looked at. A loop whose start loses constants must be
// gone through again, but only when the whole nest of loops around it has been seen:
//
//     2: loop {
//     3:     loop {      goes through 2 3 4 5, and again 2 3 4 5 if constants were lost,
//     4:     }           not through 2 3 4 3 4 5 2 3 4 3 4 5
//     5: }
//
// If inner loops settled first, they would be gone through again for each loop around them.
#pragma once

#include "analysis/cfg.h"
#include "support/vector.h"

namespace tzc {

class BlockOrder {
  public:
    explicit BlockOrder(TZC_MM* mm)
        : isWaiting_(mm), ready_(mm), heads_(mm), nestEnds_(mm), nestStarts_(mm) {}

    TZC_ERR open(const TZC_CFG* cfg);
    // The block is to be looked at, since the block `from` has led to something new there.
    TZC_ERR add(const TZC_BASIC_BLOCK* block, uint32_t from);
    bool isWaiting(uint32_t id) const { return isWaiting_[id]; }
    // NUR_NONE at the end.
    TZC_ERR takeNext(uint32_t* outId);

    // The first block of the loop nest that the block is in, or the block itself. Nothing above it
    // can follow the block.
    uint32_t nestStart(uint32_t id) const { return nestStarts_[id]; }

  private:
    TZC_ERR push(uint32_t id);
    TZC_ERR releaseHeads();

    Vector<uint8_t> isWaiting_;    // by block
    Vector<uint32_t> ready_;       // a heap, with the lowest number on top
    Vector<uint32_t> heads_;       // of loops, which wait for the end of their nest
    Vector<uint32_t> nestEnds_;    // by block: the last one of the nest that it is in
    Vector<uint32_t> nestStarts_;  // by block
};

}  // namespace tzc
