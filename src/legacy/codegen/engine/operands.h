// Where the operands of ztSL lie on the chip.
#pragma once

#include "legacy/codegen/engine/pattern.h"

// Leaves the slot clear for none. Constants are not its business.
ztSTATUS _ztCG_SetSourceFromOperand(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                                    const tzc::sl::Source& source);
// Sets the enable as the mask; `shift` says by how much the channels must move. A temp that gets
// its register now may take one that is dying.
ztSTATUS _ztCG_SetDest(ztCODEGEN* codegen, TZC_MC_INST& inst, const tzc::sl::Target& target,
                       ztCG_DYING dying, uint32_t* shift);

// These also mark what has high precision. The instruction may then run twice, so its result takes
// no dying register.
ztSTATUS _ztCG_SetSourceFromOperandDual16(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                                          const tzc::sl::Source& source);
ztSTATUS _ztCG_SetDestDual16(ztCODEGEN* codegen, TZC_MC_INST& inst, const tzc::sl::Target& target,
                             uint32_t* shift);

namespace tzc::cg {

// Reads the target's register, whatever else is known of the temp.
ztSTATUS setSourceFromTarget(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                             const sl::Target& target);
ztSTATUS setSampler(ztCODEGEN* codegen, TZC_MC_INST& inst, const sl::Source& sampler);

// The address register no longer holds the indices that the target overwrites; or none at all.
void forgetAddresses(ztCODEGEN* codegen, const sl::Target& written);
inline void forgetAddresses(ztCODEGEN* codegen) {
    std::ranges::fill(codegen->addressEntries, ztCODEGEN_ADDRESS_ENTRY{});
}

}  // namespace tzc::cg
