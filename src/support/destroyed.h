// What a driver has destroyed and hands over again gets a status, as long as its memory has not
// gone to another shader: whoever takes a shader asks here first, since what was freed must not be
// read. The table is small, and forgets an object when another takes its place.
#pragma once

#include "support/refuse.h"

namespace tzc {

// Before the memory goes back.
void rememberDestroyed(const void* object);
// For every object that is made: an earlier one may have had its memory.
void forgetDestroyed(const void* object);
bool isDestroyed(const void* object);

inline ztSTATUS checkNotDestroyed(const void* object, const char* what = "shader") {
    if (!isDestroyed(object)) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the %s has already been destroyed", what);
}

}  // namespace tzc
