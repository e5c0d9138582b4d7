// Linking one function of a library into a legacy shader. The shader gets a copy of its own, and
// the library is only read. The exported entry is ztSHADER_LinkLibFunction.
#pragma once

#include "tzc/legacy/patch.h"

// Does the same as that entry, but reports a function that the library lacks by the status alone.
ztSTATUS _ztSHADER_CopyLibFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                   ztFUNCTION** function);
// The shader's own function of that name, if it has one with code, whatever the library holds.
ztSTATUS _ztSHADER_FindOrLinkLibFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                         ztFUNCTION** function);
// Renames the shader's own functions that have the name of one in the library. Call it before
// anything is linked from there.
void _ztSHADER_FreeLibNames(ztSHADER* shader, const ztSHADER* library);

// Appends the library's constant memory to that of a kernel program whose copies have taken some.
// It has to follow before anything is linked from another library.
ztSTATUS _ztSHADER_AddLibraryConstantMemory(ztSHADER* shader, const ztSHADER* library);
