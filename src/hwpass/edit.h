// Small changes to instructions and their operands.
#pragma once

#include "nur/emitter.h"

namespace tzc {

// Of an instruction with a destination and at least one source.
void turnIntoMove(NUR_Inst* inst, const Value& value);
// The source reads a plain register from now on, and keeps its type, swizzle and modifiers.
void readFrom(NUR_Operand* source, const NUR_Symbol* reg);
// Whether an index chooses the first element: it is 0, or missing.
bool isFirstElement(const NUR_Operand* index);
// Makes a source of `inst` read the element of `array` that the index chooses.
TZC_ERR readElement(NUR_Inst* inst, NUR_Operand* source, Value array, const NUR_Operand* index);
Value withoutModifiers(const Value& value);
Value zeroFor(const NUR_Operand* dest);
// The first `count` components.
Value leading(const Value& value, uint32_t count);

}  // namespace tzc
