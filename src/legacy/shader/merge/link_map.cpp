/*
 * Keeps a chain of maps on each shader, one for each library it copies from. The first request for
 * a library makes its map with every temp and uniform unmapped, and later requests find the same
 * one with what has been entered since.
 */
#include "legacy/shader/merge/link_map.h"

#include "legacy/shader/memory.h"

using namespace tzc;

static void freeMap(ztLIB_LINK_MAP* map) {
    sl::release(map->temps);
    sl::release(map->uniforms);
    sl::release(map->attributes);
    sl::release(map->outputs);
    sl::release(map);
}

void tzc::sl::mapTemps(ztLIB_LINK_MAP* map, uint32_t from, uint32_t to, uint32_t count) {
    // The sum has 64 bits so that a range near the top cannot wrap round to temp 0. What lies
    // beyond the map is skipped.
    for (uint32_t i = 0; i < count && uint64_t{from} + i < map->tempCount; ++i)
        map->temps[from + i] = to + i;
}

ztLIB_LINK_MAP* ztSHADER_GetLibLinkMap(const ztSHADER* library, ztSHADER* shader) {
    for (ztLIB_LINK_MAP* map : Chain(shader->libLinkMaps))
        if (map->library == library) return map;
    ztLIB_LINK_MAP* map;
    if (failed(sl::allocate(1, &map))) return nullptr;
    // The sizes are fixed here, so temps that the library gains later have no entry.
    map->tempCount = library->tempRegCount;
    // The lowest numbers are those of kernel arguments.
    map->uniformCount = library->maxKernelFunctionArgs + library->uniformCount;
    if (failed(sl::allocate(map->tempCount, &map->temps)) ||
        failed(sl::allocate(map->uniformCount, &map->uniforms))) {
        // The map is not in the chain yet, so nothing else refers to it.
        freeMap(map);
        return nullptr;
    }
    std::fill_n(map->temps, map->tempCount, ztNO_TEMP);
    std::fill_n(map->uniforms, map->uniformCount, sl::kUnmappedUniform);
    map->library = library;
    map->next = shader->libLinkMaps;
    return shader->libLinkMaps = map;
}

void ztSHADER_FreeLibLinkMaps(ztSHADER* shader) {
    for (ztLIB_LINK_MAP* map : Chain(shader->libLinkMaps)) freeMap(map);
    // Lets a later request start a new chain.
    shader->libLinkMaps = nullptr;
}
