// Which variables may lie side by side in a register. Each question is stricter than the one
// before:
//
//     canShareRegister                integers and floats may mix, since the chip interpolates each
//                                     component in its own way
//     canShareLocation                only integers with a sign and without may mix, and all are
//                                     interpolated alike
//     tzcVEC_AreIoSymbolsCompatible   they have one precision, component type, shape and block too
//
// The first two are for packing inputs and outputs. The third is asked by the vectorizer of
// instructions, about registers; it knows about whole variables as well.
#pragma once

#include "nur/type/table.h"
#include "tzc/nur/nur.h"

namespace tzc {

bool canShareRegister(const NUR_Shader* shader, const NUR_Symbol* a, const NUR_Symbol* b);
bool canShareLocation(const NUR_Shader* shader, const NUR_Symbol* a, const NUR_Symbol* b);

// Of the symbol, or of its elements; null when that is no built-in type.
const NUR_BuiltinTypeInfo* baseTypeOf(const NUR_Shader* shader, const NUR_Symbol* symbol);

}  // namespace tzc

extern "C" uint32_t tzcVEC_AreIoSymbolsCompatible(const NUR_Shader* shader, const NUR_Symbol* a,
                                                  const NUR_Symbol* b);
