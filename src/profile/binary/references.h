// What the tables of a program's profile point to, after it was read from a file.
#pragma once

#include "profile/program/record.h"

namespace tzc {

// A file has copies of the entries that other tables point to. This leads the pointers back to the
// entries themselves: behind the first one lie those of an array's other elements. Returns false
// when a pointer has no such entry, or not as many as a driver reads. Of the compiler's own entries
// (TZC_PRIV_*) a driver reads just the one, so where the table has none the copy stays in use.
bool restoreReferences(Pep& pep);

}  // namespace tzc
