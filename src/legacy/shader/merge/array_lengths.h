// Arrays that are declared without a size have in each object the length that this one needs.
// Before objects are joined, those of the shader get the greatest one.
#pragma once

#include "legacy/shader/views.h"

namespace tzc::sl {

// Whether two records of one array differ so.
inline bool isLonger(const ztVARIABLE* one, const ztVARIABLE* other) {
    return one->category == ztVARIABLE_NORMAL && one->type == other->type &&
           one->arrayDimCount == 1 && other->arrayDimCount == 1 &&
           one->arrayLength > other->arrayLength;
}
// Of the first elements. Members of a block are paired by their order, and stay as they are.
inline bool isLonger(const ztOUTPUT* one, const ztOUTPUT* other) {
    return !one->arrayIndex && !other->arrayIndex && one->declaredType == other->declaredType &&
           one->flags & other->flags & ztOUTPUT_FLAG_ARRAY && other->ioBlockIndex == -1 &&
           one->arrayLength > other->arrayLength;
}

// Front ends for older chips give an output without a location the number of its record.
inline bool isNumbered(const ztSHADER* shader, const ztOUTPUT* output) {
    return output->location == output->index && ztSHADER_GetOutputDefaultLocation(shader) != -1;
}

// Makes the shader's arrays as long as the object needs them. A longer one gets new temps. So call
// this for all objects before any is joined, whose code would go on to name the old ones.
ztSTATUS lengthenArrays(ztSHADER* shader, const ztSHADER* object);

}  // namespace tzc::sl
