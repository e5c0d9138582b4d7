// Merging joins the shaders of one stage that were compiled apart, its objects. Here their inputs,
// outputs, uniforms, blocks and global variables become one interface.
#pragma once

#include "legacy/shader/merge/link_map.h"
#include "legacy/shader/views.h"

namespace tzc::sl {

// Whether other objects mean the same variable by this name.
inline bool isGlobal(const ztVARIABLE* variable) {
    const bool isArgument = hasTemps(variable) && variable->category != ztVARIABLE_NORMAL;
    return !sl::isBuiltin(variable) && !isArgument &&
           !(variable->flags & (ztVARIABLE_FLAG_LOCAL | ztVARIABLE_FLAG_STATIC));
}

// Front ends for older chips give an output without a location the number of its record.
inline bool isNumbered(const ztSHADER* shader, const ztOUTPUT* output) {
    return output->location == output->index && ztSHADER_GetOutputDefaultLocation(shader) != -1;
}

// Adds what an object declares outside its functions, and notes in the map what it has become. What
// both declare under one name is one thing. Arrays must have their lengths (array_lengths.h).
ztSTATUS joinInterface(ztSHADER* shader, const ztSHADER* object, ztLIB_LINK_MAP* map);

}  // namespace tzc::sl
