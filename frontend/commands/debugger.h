// What a debugger finds, in print: machine code under the lines that it comes from, and where the
// variables are that can be named there, whenever that changes.
#pragma once

#include <span>
#include <string>

#include "tzc/tzc.h"

namespace frontend {

// Without the code, only its numbers.
void printWithSource(const TZC_DI_CONTEXT& info, std::span<const TZC_MC_INST> code,
                     const std::string& source);

}  // namespace frontend
