// A merge joins shaders that were compiled apart, the *objects*, into one of them, the *shader*
// (interface.h). Each may declare an array without a size, and gives it the length that it needs
// itself. Before the objects are joined, the shader's arrays get the greatest of these lengths.
#pragma once

#include "legacy/shader/views.h"

namespace tzc::sl {

// Whether these are two records of one array without a size, and the first is longer.
inline bool isLonger(const ztVARIABLE* one, const ztVARIABLE* other) {
    return one->category == ztVARIABLE_NORMAL && one->type == other->type &&
           one->arrayDimCount == 1 && other->arrayDimCount == 1 &&
           one->arrayLength > other->arrayLength;
}
// An output has a record for each element, and this is for the first ones. Members of a block are
// paired by their order, and keep their lengths.
inline bool isLonger(const ztOUTPUT* one, const ztOUTPUT* other) {
    return !one->arrayIndex && !other->arrayIndex && one->declaredType == other->declaredType &&
           one->flags & other->flags & ztOUTPUT_FLAG_ARRAY && other->ioBlockIndex == -1 &&
           one->arrayLength > other->arrayLength;
}

// Makes the shader's arrays as long as the object needs them. A longer one gets new temps. So call
// this for all objects before any is joined, whose code would go on to name the old ones.
ztSTATUS lengthenArrays(ztSHADER* shader, const ztSHADER* object);

}  // namespace tzc::sl
