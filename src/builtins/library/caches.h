// The legacy libraries of the process. Each is compiled when it is first asked for and stays in its
// slot until a driver frees it; callers borrow it, only read it, and need no lock for that.
#pragma once

#include "builtins/library/slot.h"
#include "builtins/library/sources.h"

enum ztCL_PATCH_LIB : uint32_t {
    ztCL_PATCH_IMAGES = 0,  // of the usual channel order, and those that use image instructions
    ztCL_PATCH_IMAGES_BGRA = 1,
    ztCL_PATCH_IMAGES_R = 2,
    ztCL_PATCH_EMPTY = 3,  // never filled
    ztCL_PATCH_LONG = 4,
    ztCL_PATCH_LIB_COUNT = 5,
};

extern tzc::Slot<ztSHADER> ztCLPatchLibs[ztCL_PATCH_LIB_COUNT];  // filled by loadClPatch
extern tzc::Slot<ztSHADER> ztTexFmtConvertLib;
extern tzc::Slot<ztSHADER> ztBlendLib;

extern "C" {

// `type` is a ztLIB_TYPE, and `compileType` the type of shader that the front end is told to make:
// a fragment shader of blend equations, and a library of all others.
ztSTATUS _ztSHADER_LoadBuiltinLibrary(const ztSHADER* shader, uint32_t compileType, uint32_t type,
                                      ztSHADER** library);
ztSTATUS _ztSHADER_LoadCLBuiltinLibrary(const ztSHADER* shader, uint32_t compileType, uint32_t type,
                                        ztSHADER** library);

// Of the GLSL built-in library, the part that has the function, its variants for single formats,
// and all that they call. Where nobody has the function, it is the whole library.
ztSTATUS _ztSHADER_LoadBuiltinFunction(const ztSHADER* shader, const char* name,
                                       ztSHADER** library);

// These fill ztTexFmtConvertLib and ztBlendLib.
ztSTATUS ztCompileTexFormatConvertLibrary();
ztSTATUS _ztSHADER_LoadBlendLibrary();

}  // extern "C"

namespace tzc {

// Fills the one slot, for a kernel that may be null.
ztSTATUS loadClPatch(const ztSHADER* kernel, uint32_t index);

}  // namespace tzc
