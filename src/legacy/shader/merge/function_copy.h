// The one copier of functions from one legacy shader, the library, into another. It serves the
// merge of separately compiled shaders and the linking of built-in functions.
#pragma once

#include <span>

#include "legacy/shader/operand.h"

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

// What linking the built-in library does besides.
struct CopyRules {
    // Runs before the copy gets its code, and may change the arguments of a declared function.
    ztSTATUS (*prepare)(ztSHADER* shader, const ztFUNCTION* original, ztFUNCTION* copy) = nullptr;
    // Brings a callee in, in place of a plain copy. It may insert code.
    ztSTATUS (*linkCallee)(ztSHADER* shader, ztSHADER* library, const char* name,
                           ztFUNCTION** callee) = nullptr;
    // The library's constant memory will be appended to that of the kernel program.
    bool movesConstants = false;
};

// What the copying of one function needs.
struct CopyContext {
    ztSHADER* shader;
    ztSHADER* library;
    ztLIB_LINK_MAP* map;
    const ztFUNCTION* original;
    const ztFUNCTION* copy;
    const CopyRules& rules;
};

// A long argument of a kernel program has one record and several temps.
uint32_t tempsOfArgument(const ztSHADER* library, const ztFUNCTION* function, uint32_t position);

// Appends the library's function of that name and all that it calls, with the temps, variables,
// uniforms and attributes that they name. Calls that the shader has already, and the moves around
// them, are led to the copy. A function that has code is returned as it is. A library with labels
// is packed first. After a failure the shader keeps what was copied so far.
ztSTATUS copyFunction(ztSHADER* shader, ztSHADER* library, const char* name, const CopyRules& rules,
                      ztFUNCTION** copy);

// Copies what an object does outside its functions, which is to give its variables their first
// values, to where main starts. joinInterface() must have chosen the temps for it.
ztSTATUS copyInitializers(ztSHADER* shader, ztSHADER* object, std::span<ztSL_INSTRUCTION>* copied);

}  // namespace tzc::sl

extern "C" {

// Null when memory runs out. The maps go by the library's address: free them before it may go.
ztLIB_LINK_MAP* ztSHADER_GetLibLinkMap(const ztSHADER* library, ztSHADER* shader);
void ztSHADER_FreeLibLinkMaps(ztSHADER* shader);

// Calls copyFunction() without rules.
ztSTATUS _ztSHADER_CopyFunction(ztSHADER* shader, ztSHADER* library, const char* name,
                                ztFUNCTION** copy);

// The shader's temp for one of the library. One that no rule gives another stays what it is: the
// first temps of a kernel program mean the same everywhere (shared_temps.h).
uint32_t ztSHADER_RemapFunctionTemp(const tzc::sl::CopyContext& context, uint32_t temp);
// These two are in uniform_copy.cpp. The first lets a source of the library name the shader's copy.
ztSTATUS _ztLIB_MapUniform(const tzc::sl::CopyContext& context, tzc::sl::Source& source);
// The shader's copy of the library's uniform at that position; its parent and its earlier siblings
// come first.
ztSTATUS ztSHADER_CopyUniformMapped(const tzc::sl::CopyContext& context, int32_t position,
                                    ztUNIFORM** copy);

}  // extern "C"
