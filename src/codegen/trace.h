// The traces of the scheduler and the register allocator, whose lines are put together from pieces.
#pragma once

#include "tzc/dumper.h"

namespace tzc {

// Adds to the current line, which is printed once the text ends in a newline.
void say(TZC_DUMPER* dumper, const char* format, ...) __attribute__((format(printf, 2, 3)));

}  // namespace tzc
