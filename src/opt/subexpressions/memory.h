// Which loads a store may spoil.
#pragma once

#include "opt/common/chains.h"

namespace tzc {

// Whether any store may change what the instruction reads.
bool mayBeStoredTo(const Chains& chains, NUR_Inst* load);
// Whether this one cannot.
bool missesLoad(const Chains& chains, const NUR_Shader* shader, NUR_Inst* store, NUR_Inst* load);

}  // namespace tzc
