// What one stage of a program is compiled with: its share of the program's request.
#pragma once

#include "pass/pass_manager.h"
#include "tzc/link.h"

namespace tzc {

struct StageRequest {
    TZC_COMPILE_PARAM param;
    TZC_SHADER_RESOURCE_LAYOUT layout;
    TZC_LIB_LINK_TABLE libraries;
    TZC_SHADER_PASS_MANAGER pm;
};

// Fills all but the pass manager for the stage in place `slot`. The memory must last as long.
// Libraries are compiled up to the level at which they will be linked, but at least to
// `leastLibraryLevel`.
TZC_ERR shareRequest(const TZC_PROGRAM_LINK_PARAM* request, uint32_t slot,
                     uint32_t leastLibraryLevel, TZC_MM* mm, StageRequest* outShare);

// Warns of libraries that no stage links.
void warnOfUnusedLibraries(const TZC_PROGRAM_LINK_PARAM* request);

// The highest level at which a library of the program is linked; 0 when it has none.
uint32_t libraryLevelOf(const TZC_PROGRAM_LINK_PARAM* request);

// Lets the pipeline link the stage's libraries on its next way up to this level.
TZC_LIB_LINK_TABLE* librariesForStep(StageRequest* stage, uint32_t level);

}  // namespace tzc
