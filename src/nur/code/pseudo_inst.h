// Values that stand in the place of an instruction where the def-use information has none.
#pragma once

#include "tzc/nur/nur.h"

// In a search: any instruction.
inline NUR_Inst* const ANY_DEF_INST = reinterpret_cast<NUR_Inst*>(intptr_t{-1});
inline NUR_Inst* const UNDEF_INST = reinterpret_cast<NUR_Inst*>(intptr_t{-2});  // never defined
// Defines gl_SampleMask.
inline NUR_Inst* const HW_SPECIAL_DEF_INST = reinterpret_cast<NUR_Inst*>(intptr_t{-3});
// Defines what comes from outside: inputs and the like.
inline NUR_Inst* const INPUT_DEF_INST = reinterpret_cast<NUR_Inst*>(intptr_t{-4});
// Reads the outputs at the end of the shader.
inline NUR_Inst* const OUTPUT_USAGE_INST = reinterpret_cast<NUR_Inst*>(intptr_t{-5});

namespace tzc {

inline bool isPseudoInst(const NUR_Inst* inst) {
    return reinterpret_cast<uintptr_t>(inst) >= reinterpret_cast<uintptr_t>(OUTPUT_USAGE_INST);
}

}  // namespace tzc
