#include "link/stage_request.h"

#include <cstring>

#include "driver/compile.h"
#include "support/memory.h"

namespace tzc {
namespace {

TZC_ERR shareLayout(const TZC_PROGRAM_RESOURCE_LAYOUT* layout, uint32_t slot, TZC_MM* mm,
                    StageRequest* stage) {
    if (!layout) return TZC_OK;
    TZC_TRY(checkList(layout->sets, layout->setCount, "sets"));
    TZC_TRY(checkList(layout->pushConsts, layout->pushConstCount, "pushConsts"));
    const std::span sets(layout->sets, layout->setCount);
    size_t bindingCount = 0;
    for (const TZC_PROGRAM_DESCRIPTOR_SET& set : sets) {
        TZC_TRY(checkList(set.bindings, set.bindingCount, "bindings"));
        bindingCount += set.bindingCount;
    }
    auto* bindings = allocArray<TZC_PROG_VK_BINDING>(mm, bindingCount + 1);
    auto* ranges = allocArray<TZC_PUSH_CONST_RANGE>(mm, layout->pushConstCount + 1);
    if (!bindings || !ranges) return TZC_ERR_OUT_OF_MEMORY;

    TZC_SHADER_RESOURCE_LAYOUT& share = stage->layout = {0, bindings, 0, ranges};
    for (const TZC_PROGRAM_DESCRIPTOR_SET& set : sets) {
        for (const TZC_PROGRAM_BINDING& entry : std::span(set.bindings, set.bindingCount)) {
            TZC_TRY(checkBinding(entry.binding));
            if (entry.stageMask >> slot & 1) bindings[share.bindingCount++] = entry.binding;
        }
    }
    warnOfTwins({bindings, share.bindingCount}, stage->param.shader);
    for (const auto& entry : std::span(layout->pushConsts, layout->pushConstCount)) {
        if (entry.stageMask >> slot & 1) ranges[share.pushConstCount++] = entry.range;
    }
    stage->param.resourceLayout = &share;
    return TZC_OK;
}

TZC_ERR shareLibraries(const TZC_PROGRAM_LIB_LINK_TABLE* table, uint32_t slot, TZC_MM* mm,
                       StageRequest* stage) {
    if (!table || !table->count) return TZC_OK;
    TZC_TRY(checkList(table->entries, table->count, "libraries"));
    TZC_LIB_LINK_TABLE& share = stage->libraries;
    share.entries = allocArray<TZC_LIB_LINK_ENTRY>(mm, table->count);
    if (!share.entries) return TZC_ERR_OUT_OF_MEMORY;
    for (const TZC_PROGRAM_LIB_LINK_ENTRY& entry : std::span(table->entries, table->count)) {
        if (entry.stageMask >> slot & 1) share.entries[share.count++] = entry.entry;
    }
    stage->param.libraryLinks = &share;
    return TZC_OK;
}

}  // namespace

void warnOfUnusedLibraries(const TZC_PROGRAM_LINK_PARAM* request) {
    const TZC_PROGRAM_LIB_LINK_TABLE* table = request->libraryLinks;
    if (!table || !table->entries) return;
    // A driver may have one for all its fragment stages, and link a program without any.
    uint32_t stages = 1u << TZC_PEP_STAGE_FRAGMENT;
    for (uint32_t slot = 0; slot < std::size(request->shaders); ++slot)
        if (request->shaders[slot]) stages |= 1u << slot;
    for (const TZC_PROGRAM_LIB_LINK_ENTRY& entry : std::span(table->entries, table->count))
        if (!(entry.stageMask & stages))
            TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                     "the request has a library for no stage of the program: its stageMask is 0x%x",
                     entry.stageMask);
}

uint32_t libraryLevelOf(const TZC_PROGRAM_LINK_PARAM* request) {
    const TZC_PROGRAM_LIB_LINK_TABLE* table = request->libraryLinks;
    uint32_t level = 0;
    if (!table || !table->entries) return level;
    for (const TZC_PROGRAM_LIB_LINK_ENTRY& entry : std::span(table->entries, table->count))
        level = std::max(level, entry.entry.linkLevel);
    return level;
}

TZC_ERR shareRequest(const TZC_PROGRAM_LINK_PARAM* request, uint32_t slot,
                     uint32_t leastLibraryLevel, TZC_MM* mm, StageRequest* outShare) {
    // Up to the shader, the two requests have the same fields.
    std::memcpy(&outShare->param, request, offsetof(TZC_COMPILE_PARAM, shader));
    outShare->param.shader = request->shaders[slot];
    TZC_TRY(shareLayout(request->resourceLayout, slot, mm, outShare));
    TZC_TRY(shareLibraries(request->libraryLinks, slot, mm, outShare));
    return compileLibraries(&outShare->param, std::max(libraryLevelOf(request), leastLibraryLevel));
}

// The pipeline links the libraries when the shader stands at the level that the first entry names.
// If that is not where it stands now, the pipeline may never see it there, and would drop them. So
// they are linked at the end of the step:
//
//     the entry names    the shader stands at    the step leads to    linked at
//     2                  2                       4                    2
//     3                  2                       4                    4
//     2                  4                       4                    4
TZC_LIB_LINK_TABLE* librariesForStep(StageRequest* stage, uint32_t level) {
    if (!stage->libraries.count) return nullptr;
    const uint32_t now = stage->param.shader->level;
    uint32_t& linkLevel = stage->libraries.entries[0].linkLevel;
    if (linkLevel != now) linkLevel = std::max(level, now);
    return &stage->libraries;
}

}  // namespace tzc
