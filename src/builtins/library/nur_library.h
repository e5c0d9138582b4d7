// The NUR intrinsic libraries of the process: compiled like the legacy ones, and then converted.
#pragma once

#include "tzc/compile.h"
#include "tzc/nur/nur.h"

// Of a driver's context. It stays empty: threads may share it, so the libraries are the process's.
struct TZC_PRIVATE_DATA {
    NUR_Shader* libraries[2];
    TZC_PMP pool;
};
static_assert(sizeof(TZC_PRIVATE_DATA) == 128);

extern "C" {

// The library stays the cache's; it is null when the front end made none. Only the source text is
// allocated from `mm`.
TZC_ERR tzcGetNurIntrinsicLib(const TZC_HW_CONFIG* hw, TZC_MM* mm, uint32_t isOpenCl,
                              uint32_t isGraphics, uint32_t dump, NUR_Shader** library);
TZC_ERR tzcGetNurGLSLIntrinsicLib(const TZC_HW_CONFIG* hw, TZC_MM* mm, uint32_t isGraphics,
                                  uint32_t dump, NUR_Shader** library);
TZC_ERR tzcGetNurCLIntrinsicLib(const TZC_HW_CONFIG* hw, TZC_MM* mm, uint32_t dump,
                                NUR_Shader** library);

// A library that has the function and those that it calls; it stays the cache's too. Where nobody
// has the function, it is all that there is, or null.
TZC_ERR tzcGetNurIntrinsicFunction(const TZC_HW_CONFIG* hw, TZC_MM* mm, uint32_t isOpenCl,
                                   uint32_t isGraphics, const char* name, NUR_Shader** library);

TZC_ERR tzcDestroyNurLibShader(NUR_Shader* shader);

}  // extern "C"
