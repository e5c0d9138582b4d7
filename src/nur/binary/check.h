// What the rest of the compiler takes for granted in a shader, asked of one that comes from a file.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// Analyses keep something for each virtual register, so a small file must not claim any number.
constexpr uint32_t kMaxVirRegs = 1 << 20;

// TZC_ERR_TOO_SHORT, the code for damaged data, when something does not hold.
TZC_ERR checkLoadedShader(NUR_Shader* shader);
// Whether it is a uniform that the library has moved to a block, and the shader lacks that.
bool hasLostItsBlock(const NUR_Symbol* symbol);

}  // namespace tzc
