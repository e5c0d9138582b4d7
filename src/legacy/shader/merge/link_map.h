// What the records and temps of one shader, the library, have become in another that copies from
// it.
#pragma once

#include "legacy/shader/views.h"

// What a shader has taken from one library so far, so that later copies share it.
struct ztLIB_LINK_MAP {
    ztLIB_LINK_MAP* next;
    const ztSHADER* library;
    uint32_t tempCount;
    uint32_t* temps;  // ztNO_TEMP: not yet
    uint32_t uniformCount;
    uint16_t* uniforms;    // by number; kUnmappedUniform: not yet
    uint32_t* attributes;  // these two only when the interfaces are joined
    uint32_t* outputs;
};

namespace tzc::sl {

inline constexpr uint16_t kUnmappedUniform = 0xffff;

// From now on these temps of the library become those of the shader from `to` on.
void mapTemps(ztLIB_LINK_MAP* map, uint32_t from, uint32_t to, uint32_t count);

}  // namespace tzc::sl

extern "C" {

// Null when memory runs out. The maps go by the library's address: free them before it may go.
ztLIB_LINK_MAP* ztSHADER_GetLibLinkMap(const ztSHADER* library, ztSHADER* shader);
void ztSHADER_FreeLibLinkMaps(ztSHADER* shader);

}  // extern "C"
