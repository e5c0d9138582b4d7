// Which components of temps hold the same constant wherever they are read.
#pragma once

#include "legacy/tree/tree.h"

namespace tzc::tree {

// Writes what the generator may read as a constant: `constUsage` and `constValue` of the temp.
void findConstants(const ztLINKTREE* tree, ztLINKTREE_TEMP& temp);

}  // namespace tzc::tree
