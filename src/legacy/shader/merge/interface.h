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

// Code takes the address of the shared memory S once, and adds the offsets of variables. The linker
// gives each work group its part of S where main first does so, and that is now in the initializers
// which the object has just brought to the start of main. So these hand the address on, and add the
// offsets that the object's variables have in the shader:
//
//     MOV  t, S                 MOV  t, S       the object's
//     ADD  c, t, 16             ADD  c, t, 32
//     MOV  a, S          ->     MOV  a, t       the shader's own
//     ADD  b, a, 16             ADD  b, a, 16
void handOnSharedAddress(ztSHADER* shader, const ztSHADER* object,
                         std::span<ztSL_INSTRUCTION> initializers);

}  // namespace tzc::sl
