// Files in the temporary directory. Other users can write there and can foresee the names, so a
// path is used only when what lies there is the user's own: no link, no pipe, nobody else's file.
#pragma once

#include "tzc/shader_api.h"

namespace tzc {

// Before a read.
bool isOwnFile(const char* path);
// Before a write; a missing file is made, empty and for the user alone.
bool makeOwnFile(const char* path);
// Whether both are there, and the second was not written after the first.
bool isUpToDate(const char* path, const char* source);

}  // namespace tzc
