// The commands of a case, played as an application would.
#pragma once

#include "conform/door.h"

namespace conform {

struct Conditions {
    float tolerance = 1;  // times what the shaders of the case allow for themselves
    std::optional<uint32_t> halfSeed = {};  // Hardware::halfSeed
};

// What is wrong with each pixel that is probed; an empty text where nothing is.
std::vector<std::string> play(const Case& source, const Executable& program,
                              const Conditions& conditions = {});

// Every pixel must be right.
Verdict judgePlainly(const Case& source, const Executable& program);
// Of one whose fragments have medium precision; `exact` has integers of high precision. It is too
// fine when that comes to the same wrong colours as soon as its numbers have only 16 bits.
Verdict judgeMedium(const Case& source, const Executable& program, const Case& exact,
                    const Setup& setup);

}  // namespace conform
