// Taking shaders out of the two SSA forms: that of front ends, whose SPV_PHI instructions choose a
// value by the block that came before, and the compiler's own, in which symbols stand for aliases.
// The library itself makes no PHIs and no aliases, and takes away what it is given.
//
// Passes see neither unless they ask for it. Def-use information, webs and liveness do not survive
// any of these; control-flow graphs do.
#pragma once

#include "tzc/nur/nur.h"

extern "C" {

// Only marks the shader.
TZC_ERR tzcNUR_TransformToSSA(NUR_Shader* shader);
TZC_ERR tzcNUR_TransformFromSSA(NUR_Shader* shader);
TZC_ERR tzcNUR_TransformFromSpirvSSA(NUR_Shader* shader);

// Names the alias in place of the operand's symbol, also inside argument lists and the modifiers of
// texture loads. The operand may be null.
TZC_ERR _tzcNUR_ReplaceOperandAlias(NUR_Shader* shader, NUR_Operand* operand);

}  // extern "C"
