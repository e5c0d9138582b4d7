// Which instructions and uniforms load-time expressions may have. The driver computes them when the
// application sets uniforms, so that not every thread has to.
#pragma once

#include "tzc/legacy/shader.h"

namespace tzc::sl::opt {

// Whether the evaluator gets the result exactly right.
bool canEvaluate(const ztSHADER* shader, const ztSL_INSTRUCTION& inst);
// Whether the driver has its value then.
bool isKnownAtLoadTime(const ztUNIFORM* uniform);
// Whether one of the sources is such a uniform.
bool readsKnownUniform(const ztSHADER* shader, const ztSL_INSTRUCTION& inst);

}  // namespace tzc::sl::opt
