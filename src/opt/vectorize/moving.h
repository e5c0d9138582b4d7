// What a result needs to move to other channels, and what moves with it. relocation.cpp does so
// with one result, and joined_registers.cpp with all of a register.
//
// Sets of channels are masks here: `moved` those that move. A ChannelMap, `places`, says where each
// goes.
#pragma once

#include "opt/vectorize/vectorize.h"

namespace tzc {

// A register that more instructions write seldom has free channels, and takes long to examine.
inline constexpr uint32_t kMostDefs = 64;

// Whether the reader can take what it reads from other channels, or another register.
bool canReadElsewhere(Use use);
// Whether the instruction can compute its channels `moved` in their places.
bool canWriteElsewhere(const NUR_Inst* inst, uint32_t moved, const ChannelMap& places);
// The channels of a register that are free for others, when those in `written` are not.
uint32_t freeChannels(const TZC_VEC& vec, uint32_t reg, uint32_t written);

// The instruction writes to the places of its channels `moved`, in the register that `place` names.
// Its sources follow. It has no definitions at the time.
TZC_ERR moveResult(TZC_VEC& vec, NUR_Inst* inst, const NUR_Operand* place, uint32_t moved,
                   const ChannelMap& places);
// Widens the register's type, and that of the operands of component-wise instructions. All others
// take their width from the operand's type, which therefore stays.
void widenRegister(const TZC_VEC& vec, NUR_Symbol* symbol, uint32_t reg, uint32_t channels);

}  // namespace tzc
