// The registers of the variables that a debugger knows of a shader.
//
// Each of these variables has one place in the machine code, and keeps all that the source assigns
// to it, so a debugger finds it there on whatever line it stops. For that, the optimiser drops
// no assignment to them (opt/common/hidden_regs.h), inlined copies of a function go on using its
// own, and the allocator gives their place to nothing else.
#pragma once

#include <algorithm>
#include <span>

#include "tzc/debuginfo.h"
#include "tzc/nur/nur.h"
#include "tzc/options.h"

namespace tzc {

inline std::span<const TZC_DI_SW_LOCATION> debuggedPlaces(const NUR_Shader* shader) {
    const TZC_DI_CONTEXT* info = shader->debugInfo;
    if (!info || ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] == ztDEBUG_OFF) return {};
    return {info->swLocs, info->swLocCount};
}
// Calls visit(first, last) for the registers of each variable.
template <class Visit>
void forEachDebugged(const NUR_Shader* shader, const Visit& visit) {
    for (const TZC_DI_SW_LOCATION& place : debuggedPlaces(shader))
        if (place.isRegister && !place.isUniform) visit(place.regFirst, place.regLast);
}
inline bool isDebugged(const NUR_Shader* shader, uint32_t reg) {
    bool isFound = false;
    forEachDebugged(shader,
                    [&](uint32_t first, uint32_t last) { isFound |= first <= reg && reg <= last; });
    return isFound;
}

}  // namespace tzc
