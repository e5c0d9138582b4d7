// Merging joins the shaders of one stage that were compiled apart, its objects. Here their inputs,
// outputs, uniforms, blocks and global variables become one interface.
#pragma once

#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/views.h"

namespace tzc::sl {

// Whether other objects mean the same variable by this name.
inline bool isGlobal(const ztVARIABLE* variable) {
    const bool isArgument = hasTemps(variable) && variable->category != ztVARIABLE_NORMAL;
    return !sl::isBuiltin(variable) && !isArgument &&
           !(variable->flags & (ztVARIABLE_FLAG_LOCAL | ztVARIABLE_FLAG_STATIC));
}

// An array without a size has as many elements as the object needs that uses most of it. To be
// called for all objects before the first is joined, as an array may move.
ztSTATUS lengthenArrays(ztSHADER* shader, const ztSHADER* object);

// Adds what an object declares outside its functions, and notes in the map what it has become. What
// both declare under one name is one thing.
ztSTATUS joinInterface(ztSHADER* shader, const ztSHADER* object, ztLIB_LINK_MAP* map);

// The linker gives each work group its part of the shared memory where main first takes the
// address. So when the initializers that the object has just brought to the start of main take it,
// they hand it on. The offsets that they add become those of the variables now; the shader's own
// stay.
void handOnSharedAddress(ztSHADER* shader, const ztSHADER* object,
                         std::span<ztSL_INSTRUCTION> initializers);

}  // namespace tzc::sl
