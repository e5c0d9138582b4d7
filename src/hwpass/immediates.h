// Values that are known at compile time, and the two places from which the chip reads them: the
// instruction itself, or a constant register.
#pragma once

#include <optional>

#include "nur/views.h"
#include "tzc/compile.h"

namespace tzc {

// What one channel of a constant, or of a uniform with a value, holds; before swizzle and
// modifiers. Nothing for other operands and for 64-bit values.
std::optional<uint32_t> knownWord(const NUR_Shader* shader, const NUR_Operand* source,
                                  uint32_t channel);
// Whether an instruction has no room for the operand's value, which is then that of *outValue. The
// room is 20 bits. With `mustFit16Bits` and in a dual-16 shader it is 16, and no float fits.
bool _tzcHWP_ImmNeedsUniform(const NUR_Shader* shader, const NUR_Operand* operand,
                             const TZC_HW_CONFIG* hw, bool mustFit16Bits, NUR_Const* outValue);
// Turns the source into a number of its component type. Its modifiers stay.
void makeImmediate(NUR_Operand* source, uint32_t word);
// An immediate takes its negation and absolute value into its bits.
void applyModifiersToImmediate(const NUR_Inst* inst, NUR_Operand* source);

// Afterwards the instruction has no constant operands, and only immediates that it has room for.
TZC_ERR moveValuesToUniforms(NUR_Inst* inst, const TZC_HW_CONFIG* hw, bool* outChanged);
// For code that is added when the passes are over that place numbers, and mark what dual-16 code
// does for one thread at a time.
TZC_ERR fitLateCode(InstRange added, const TZC_HW_CONFIG* hw);

}  // namespace tzc
