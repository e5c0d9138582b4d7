// Only shaders with compareFunctionWorkaround need this: see collect.cpp.
#pragma once

#include <optional>

#include "legacy/opt/optimizer.h"

namespace tzc::sl::opt {

// The code of an if with an else, between its first jump and the place where the arms meet.
struct Diamond {
    ztOPT_CODE* arms[2];
    ztOPT_CODE* join;
};

// That of the jump, when the evaluator can decide it and both arms write the same, code by code.
std::optional<Diamond> diamondAt(const ztOPT_CODE* jump);

}  // namespace tzc::sl::opt
