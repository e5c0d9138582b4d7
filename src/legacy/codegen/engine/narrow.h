// Patterns that widen a narrow integer, and chips that compute with it as with a word, take it to
// be extended to 32 bits in its register. ztSL only says what the low bits are, so a value that was
// written in one format and is read in another has to be extended again.
#pragma once

#include "legacy/codegen/engine/pattern.h"

namespace tzc::cg {

inline bool promotesIntegers(const ztCODEGEN* codegen) {
    return codegen->hasIntTypeField && !codegen->hasNarrowIntTypes;
}

// Fills codegen->extendedFormats, if the code reads any narrow integer.
ztSTATUS noteExtendedFormats(ztCODEGEN* codegen, std::span<const ztSL_INSTRUCTION> code);
bool needsExtension(const ztCODEGEN* codegen, const ztSL_INSTRUCTION& reader, uint32_t which);
// Turns a move of the source into the instructions that extend it on the way.
ztSTATUS emitExtension(ztCODEGEN* codegen, const TZC_MC_INST& move, uint32_t format);

}  // namespace tzc::cg
