// Copies instructions of the library into the shader, with all that they name. In this order:
//
// 1. bringCallees() copies the functions that they call. That may insert code into the shader.
// 2. The caller takes the place of the copy, where it has not done so before.
// 3. copyCode() writes the instructions there, with the shader's numbers.
#pragma once

#include <span>

#include "legacy/shader/memory.h"
#include "legacy/shader/merge/function_copy.h"

namespace tzc::sl {

// The temps that belong to the copied function alone, and where the copy has them.
struct OwnTemps {
    uint32_t from, to, count;

    bool holds(uint32_t temp) const { return temp - from < count; }
    uint32_t copyOf(uint32_t temp) const { return temp - from + to; }
};

struct CopyContext {
    ztSHADER* shader;
    ztSHADER* library;
    ztLIB_LINK_MAP* map;
    const CopyRules& rules;
    OwnTemps ownTemps;
};

// Of two shaders' functions of one name.
ztSTATUS checkArgumentCount(const ztFUNCTION* original, const ztFUNCTION* own);
// Where the library passes arguments to `original`, the copied code passes them to `own`.
ztSTATUS mapArguments(const CopyRules& rules, ztLIB_LINK_MAP* map, const ztFUNCTION* original,
                      const ztFUNCTION* own);

// Gives the shader's function for each CALL in the code, in their order.
ztSTATUS bringCallees(const CopyContext& context, std::span<const ztSL_INSTRUCTION> code,
                      Scratch<ztFUNCTION*>& callees);
// The jumps in the code count from `from`, where it starts in the library. The copy starts at `to`.
ztSTATUS copyCode(const CopyContext& context, std::span<const ztSL_INSTRUCTION> code, uint32_t from,
                  uint32_t to, const Scratch<ztFUNCTION*>& callees);

}  // namespace tzc::sl

extern "C" {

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
