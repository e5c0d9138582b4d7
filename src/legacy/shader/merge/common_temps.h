// The temps that belong to none of a shader's functions, such as those of its outputs and global
// variables. When an object is joined, each becomes one of the shader's: first those of records
// that the shader has too, and then all others.
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/merge/link_map.h"

namespace tzc::sl {

bool isInFunction(const ztSHADER* shader, uint32_t temp);

class CommonTemps {
  public:
    explicit CommonTemps(ztLIB_LINK_MAP* map) : map_(map) {}

    ztSTATUS find(const ztSHADER* object);
    bool holds(uint32_t temp) const { return temp < isCommon_.size() && isCommon_[temp]; }

    // The temps of a record become those of its twin, which begin at `own`. A record of a function
    // has no common temps, and is left alone.
    void join(uint32_t theirs, uint32_t own, uint32_t count);
    // All others get new ones.
    void numberRest(ztSHADER* shader);
    // What the temp of a copied record has become.
    uint32_t follow(uint32_t temp) const { return holds(temp) ? map_->temps[temp] : temp; }

  private:
    ztLIB_LINK_MAP* map_;
    Scratch<bool> isCommon_;
};

}  // namespace tzc::sl
