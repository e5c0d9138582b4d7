// Small changes to instructions and their operands.
#pragma once

#include "nur/emitter.h"

namespace tzc {

// Of an instruction with a destination and at least one source.
void turnIntoMove(NUR_Inst* inst, const Value& value);
// The source reads a plain register from now on, and keeps its type, swizzle and modifiers.
void readFrom(NUR_Operand* source, const NUR_Symbol* reg);
Value withoutModifiers(const Value& value);
Value zeroFor(const NUR_Operand* dest);

}  // namespace tzc
