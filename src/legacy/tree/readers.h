// The readers of a temp, when they are to read something else in its place.
#pragma once

#include "legacy/tree/tree.h"

namespace tzc::tree {

// Whether the instruction reads the temp only as a source of this format, within the components.
bool readsAsSource(const ztSL_INSTRUCTION& inst, uint32_t temp, uint32_t format, uint32_t enable);
// Whether its sources may be of any kind. Elsewhere the kind of a source may say what is meant.
bool takesAnySource(const ztSL_INSTRUCTION& inst);
// All readers get the value, through their own swizzles and modifiers.
void replaceReads(const ztLINKTREE* tree, uint32_t temp, const sl::Source& value);

}  // namespace tzc::tree
