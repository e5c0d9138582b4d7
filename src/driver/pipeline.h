// The one sequence of passes that takes a shader from its level to the one that a request asks for.
#pragma once

#include "pass/pass_manager.h"
#include "tzc/profile.h"

extern "C" {

// `sep`, which may be null, is filled when the request asks for code. With `standalone` no profile
// of a program or kernel will be made of it.
TZC_ERR tzcRunShaderPassPipeline(TZC_SHADER_PASS_MANAGER* pm, TZC_SHADER_EXECUTABLE_PROFILE* sep,
                                 uint32_t standalone);

// 2, 4, 6 or 8; 0 when the request names none.
uint32_t tzcGetTargetShaderLevelFromCompileFlags(const TZC_COMPILE_PARAM* request);
uint32_t tzcGetCompileFlagsFromShaderLevel(uint32_t level);

}  // extern "C"

namespace tzc {

// At which the request's libraries are linked; 0 when it has none.
uint32_t libraryLevelOf(const TZC_COMPILE_PARAM* request);

}  // namespace tzc
