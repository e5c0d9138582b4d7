// The one copier of functions from one legacy shader, the library, into another. It serves the
// merge of separately compiled shaders and the linking of built-in functions.
#pragma once

#include "legacy/shader/merge/link_map.h"
#include "legacy/shader/operand.h"

namespace tzc::sl {

// What linking the built-in library does besides.
struct CopyRules {
    // Runs before the copy gets its code, and may change the arguments of a declared function.
    ztSTATUS (*prepare)(ztSHADER* shader, const ztFUNCTION* original, ztFUNCTION* copy) = nullptr;
    // Brings in a callee that has code, in place of a plain copy. It may insert code.
    ztSTATUS (*linkCallee)(ztSHADER* shader, ztSHADER* library, const char* name,
                           ztFUNCTION** callee) = nullptr;
    // The library's constant memory will be appended to that of the kernel program.
    bool movesConstants = false;
};

// A copier finds a function by its name, so the shader must have no second one.
ztSTATUS checkForOverloads(const ztSHADER* shader, const ztFUNCTION* function);

// These warn of arguments that two objects declare in different ways. The declaration tells what
// the code around a call hands over, and what it gets back.
void warnOfComponents(const ztFUNCTION* one, const ztFUNCTION* other);
void warnOfQualifiers(const ztFUNCTION* declared, const ztFUNCTION* defined);

// A long argument of a kernel program has one record and several temps.
uint32_t tempsOfArgument(const ztSHADER* library, const ztFUNCTION* function, uint32_t position);

// Appends the library's function of that name and all that it calls, with the temps, variables,
// uniforms and attributes that they name. Calls that the shader has already, and the moves around
// them, are led to the copy. A function that has code is returned as it is. A library with labels
// is packed first. After a failure the shader keeps what was copied so far.
ztSTATUS copyFunction(ztSHADER* shader, ztSHADER* library, const char* name, const CopyRules& rules,
                      ztFUNCTION** copy);

}  // namespace tzc::sl

extern "C" {

// Calls copyFunction() without rules.
ztSTATUS _ztSHADER_CopyFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                ztFUNCTION** copy);

}  // extern "C"
