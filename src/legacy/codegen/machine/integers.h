// Integer operations that the chip does not have, or not for narrow types.
#pragma once

#include "legacy/codegen/machine/registers.h"
#include "legacy/codegen/machine/words.h"

// Appends the instruction, or the steps that do its work. It writes one channel, and its sources
// are replicated. In spite of its name it also serves whole words.
ztSTATUS _ztCG_EmitNarrowInteger(ztCODEGEN* codegen, TZC_MC_INST inst);

namespace tzc::cg {

// In bits, of a McDataType.
constexpr uint32_t integerWidthOf(uint32_t type) {
    return mcIsAny(type, MC_TYPE_S8, MC_TYPE_U8)     ? 8
           : mcIsAny(type, MC_TYPE_S16, MC_TYPE_U16) ? 16
                                                     : 32;
}

}  // namespace tzc::cg
