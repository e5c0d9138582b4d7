// The code outside functions, when a merge joins an object to the shader (interface.h).
#pragma once

#include <span>

#include "legacy/shader/views.h"

namespace tzc::sl {

// Copies what an object does outside its functions, which is to give its variables their first
// values, to where main starts. joinInterface() must have chosen the temps for it.
ztSTATUS copyInitializers(ztSHADER* shader, ztSHADER* object, std::span<ztSL_INSTRUCTION>* copied);

}  // namespace tzc::sl
