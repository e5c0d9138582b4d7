// What the tables of a program's profile point to, after it was read from a file.
#pragma once

#include "profile/program/record.h"

namespace tzc {

// A file has copies of the entries that other tables point to. This leads the pointers back to the
// entries themselves, behind which lie those of an array's other elements:
//
//     an entry of I/O or samplers         fails without it, or with fewer than a driver reads
//     the texture or sampler of a pair    fails without it
//     a private entry (TZC_PRIV_*)        without it the copy stays: a driver reads just the one
//
// Returns false when it has failed.
bool restoreReferences(Pep& pep);

}  // namespace tzc
