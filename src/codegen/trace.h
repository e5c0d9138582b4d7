// The traces of the scheduler and the register allocator, whose lines are put together from pieces.
#pragma once

#include "tzc/dumper.h"

namespace tzc {

// A text that ends in a newline sends the line off.
void say(TZC_DUMPER* dumper, const char* format, ...) __attribute__((format(printf, 2, 3)));

}  // namespace tzc
