// What is known of each opcode, and the names of opcodes and conditions.
#pragma once

#include "tzc/nur/opcodes.h"

extern "C" {
extern const char* const NUR_OpcodeNames[NUR_OP_MAXOPCODE + 1];
extern const NUR_OpcodeInfo NUR_OpcodeInfoTable[NUR_OP_MAXOPCODE + 1];
// With the leading dot that joins them to the name of the opcode.
extern const char* const NUR_ConditionOpNames[NUR_COND_COUNT];
}

namespace tzc {

inline const NUR_OpcodeInfo& opcodeInfo(uint32_t opcode) {
    return NUR_OpcodeInfoTable[opcode];
}

}  // namespace tzc
