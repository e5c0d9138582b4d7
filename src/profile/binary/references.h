// What the tables of a program's profile point to, after it was read from a file.
#pragma once

#include "profile/program/record.h"

namespace tzc {

// A file has copies of the entries that other tables point to. This leads the pointers back to the
// entries themselves: behind the first one lie those of an array's other elements. Returns false
// when a pointer has no such entry, or not as many as a driver reads. A private entry stands alone,
// so where there is none its copy does as well.
bool restoreReferences(Pep& pep);

}  // namespace tzc
