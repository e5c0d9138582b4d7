// Where the operands of ztSL lie on the chip.
#pragma once

#include "legacy/codegen/engine/pattern.h"

// Lets the slot read the operand; leaves it clear for none. Constants are not its business.
ztSTATUS _ztCG_SetSourceFromOperand(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                                    const tzc::sl::Source& source);
// Writes the target's temp, with its enable as the mask. `shift` says by how much the channels must
// still move to lie where the temp does. A temp that gets its register now may take that of a value
// which `dying` is the last to need.
ztSTATUS _ztCG_SetDest(ztCODEGEN* codegen, TZC_MC_INST& inst, const tzc::sl::Target& target,
                       ztCG_DYING dying, uint32_t* shift);

// The same in dual-16 code: these also mark what is a pair of registers, one for each thread. The
// instruction may then run twice, so its result takes no dying register.
ztSTATUS _ztCG_SetSourceFromOperandDual16(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                                          const tzc::sl::Source& source);
ztSTATUS _ztCG_SetDestDual16(ztCODEGEN* codegen, TZC_MC_INST& inst, const tzc::sl::Target& target,
                             uint32_t* shift);

namespace tzc::cg {

inline ztSTATUS setSourceFromOperand(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot,
                                     const sl::Source& source) {
    return codegen->isDual16 ? _ztCG_SetSourceFromOperandDual16(codegen, inst, slot, source)
                             : _ztCG_SetSourceFromOperand(codegen, inst, slot, source);
}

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
