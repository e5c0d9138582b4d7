// Integers of 8 and 16 bits. ztSL promises only the low bits of the register that holds one. But
// some patterns and chips expect it to fill the register, with its sign or with zeros: it is
// *extended*. So a value that was written in one format and is read in another has to be extended
// again.
#pragma once

#include "legacy/codegen/engine/pattern.h"

namespace tzc::cg {

// Whether the chip computes with a narrow integer as with a word.
inline bool promotesIntegers(const ztCODEGEN* codegen) {
    return codegen->hasIntTypeField && !codegen->hasNarrowIntTypes;
}

// Fills codegen->extendedFormats, if the code reads any narrow integer.
ztSTATUS noteExtendedFormats(ztCODEGEN* codegen, std::span<const ztSL_INSTRUCTION> code);
// Whether this source has to be extended before the instruction reads it.
bool needsExtension(const ztCODEGEN* codegen, const ztSL_INSTRUCTION& reader, uint32_t which);
// Turns a move of the source into the instructions that extend it on the way.
ztSTATUS emitExtension(ztCODEGEN* codegen, const TZC_MC_INST& move, uint32_t format);

}  // namespace tzc::cg
