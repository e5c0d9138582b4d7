// What gives indices and what gives memory slots to inputs and outputs have in common.
#pragma once

#include <bit>

#include "nur/code/questions.h"
#include "profile/io_layout.h"
#include "profile/sep/record.h"

namespace tzc {

// Which indices, locations or slots are taken: there are kMaxIoIndices of each.
class Places {
  public:
    static bool fits(int64_t first, uint32_t count) {
        return first >= 0 && first + count <= kMaxIoIndices;
    }
    bool isFree(int64_t first, uint32_t count) const {
        return fits(first, count) && !(taken_ & run(first, count));
    }
    // -1 when there is no room.
    int32_t findFree(uint32_t count) const {
        for (int32_t first = 0; fits(first, count); ++first) {
            if (isFree(first, count)) return first;
        }
        return -1;
    }
    int32_t end() const { return std::bit_width(taken_); }
    int32_t countBefore(int32_t place) const { return std::popcount(taken_ & run(0, place)); }

    void take(int64_t first, uint32_t count) {
        if (fits(first, count)) taken_ |= run(first, count);
    }
    void takeIndicesOf(IoSymbols symbols) {
        for (const NUR_Symbol* io : symbols) {
            if (isLive(io)) take(io->ioIndex, regCountOf(io));
        }
    }

  private:
    static uint64_t run(int64_t first, uint32_t count) {
        return count ? UINT64_MAX >> (64 - count) << first : 0;
    }

    uint64_t taken_ = 0;
};

// The built-ins that go from stage to stage have no location, so in a program of separate stages
// each has an index that its neighbour knows: the last ones. Clip and cull distances have one for
// each of up to eight; those of Vulkan never ask, for they have been packed into the two locations
// that are the last of these indices (lower/high/distances.h). Others have -1.
int32_t knownIndexOf(const NUR_Symbol* io);

}  // namespace tzc
