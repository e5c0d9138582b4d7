// The temps of variables and outputs, and those that an index into them can reach.
#pragma once

#include "legacy/shader/views.h"

namespace tzc::sl {

struct TempRange {
    uint32_t first = ztNO_TEMP;
    uint32_t end = 0;

    bool holds(uint32_t temp) const { return temp >= first && temp < end; }
    uint32_t size() const { return first < end ? end - first : 0; }
    void include(TempRange other) {
        if (!other.size()) return;
        first = std::min(first, other.first);
        end = std::max(end, other.end);
    }
};

// The temps of the variable itself, without those of its members.
inline TempRange tempRangeOf(const ztVARIABLE* variable) {
    if (!hasTemps(variable) || variable->tempIndex == ztNO_TEMP) return {};
    return {variable->tempIndex, variable->tempIndex + registerCountOf(variable)};
}

// Where an output begins. The elements of an array all name its first temp, unless the front end
// gave each its own.
uint32_t firstTempOf(const ztSHADER* shader, const ztOUTPUT* output);
// Whether ztSHADER_AddOutputIndexed has moved elements of an array to temps that are not in a row.
// It gets the first one.
bool liesApart(const ztSHADER* shader, const ztOUTPUT* first);

// The temps of `from`, and of all that follows it in the tree of `root`: an index that counts from
// there can reach them. With `root` for both, all temps of that variable and its members.
TempRange tempRangeFrom(const ztSHADER* shader, const ztVARIABLE* root, const ztVARIABLE* from);

// The temps of the outermost array that the variable is a part of: an index may reach them all.
TempRange indexingRangeOf(const ztSHADER* shader, const ztVARIABLE* variable);
// The same range for the variable or the array of outputs that the temp lies in. Empty when it lies
// in none, in a variable whose length is 0, or in an output that liesApart().
TempRange indexingRangeAt(const ztSHADER* shader, uint32_t temp);

// As ztSHADER_ExpandArraysOfArrays(), but leaves the members of blocks alone: code finds these by
// their bytes, and the application asks for their dimensions.
void flattenArraysInRegisters(ztSHADER* shader);

}  // namespace tzc::sl
