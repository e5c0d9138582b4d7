// What may be left to the driver, whatever stands around it.
#pragma once

#include "tzc/legacy/shader.h"

namespace tzc::sl::opt {

// The evaluator gets it exactly right.
bool canEvaluate(const ztSHADER* shader, const ztSL_INSTRUCTION& inst);
// The driver has its value when the application sets uniforms.
bool isKnownAtLoadTime(const ztUNIFORM* uniform);
// Whether one of the sources is such a uniform.
bool readsKnownUniform(const ztSHADER* shader, const ztSL_INSTRUCTION& inst);

}  // namespace tzc::sl::opt
