// Scratch registers that stay until the whole pattern is out. Some hold a copy of a source:
// rows.cpp then reads the copy wherever a row names that source.
#pragma once

#include "legacy/codegen/engine/pattern.h"

namespace tzc::cg {

// Gives the binding a scratch register with these channels.
ztSTATUS takeForPattern(ztCODEGEN* codegen, const Match& match, uint32_t enable,
                        ztCG_BINDING& binding);

// Before all rows: copies each narrow integer that the pattern needs extended (narrow.h).
ztSTATUS extendNarrowSources(ztCODEGEN* codegen, Match& match);
// Before a row that writes the result: copies each source that this would overwrite, and that one
// of the rows behind it reads.
ztSTATUS saveOverwrittenSources(ztCODEGEN* codegen, Match& match,
                                std::span<const ztCG_PATTERN_ROW> rowsBehind);

}  // namespace tzc::cg
