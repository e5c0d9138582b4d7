// What uniforms.cpp asks about one uniform: its codes, its type, and its value.
#pragma once

#include "legacy/convert/conversion.h"

namespace tzc::convert {

// ---- uniform_codes.cpp

// What the uniform is to NUR: one of NUR_UNIFORM_*, which is also the symbol's storage class.
uint32_t uniformKindOf(const ztUNIFORM* uniform);
uint32_t addressSpaceOf(uint32_t uniformKind);
// Whether it is a sampler, an image or a plain uniform: one of NUR_SYM_*.
uint32_t symbolKindOf(const ztUNIFORM* uniform);
// Sets precision, qualifiers, layout and image format of a uniform's symbol or field.
void describeUniform(NUR_Symbol* symbol, const ztUNIFORM* uniform);

// ---- uniform_types.cpp

// Counts for the type that is left when all arrays are taken off: in all, or in one register.
uint32_t _tzcConv_GetTypeComponentCount(const NUR_Shader* nur, uint32_t typeId, bool inAll);
// Makes the type, with those of all members.
TZC_ERR typeOfUniform(Conversion& c, const ztUNIFORM* uniform, uint32_t* outTypeId);
// Makes the type that the source declares for a kernel's argument: what a pointer points at, or a
// type with a name.
TZC_ERR declaredArgumentType(Conversion& c, const ztUNIFORM* uniform, bool isPointer,
                             uint32_t* outId);

// ---- uniform_values.cpp

// Gives the symbol the uniform's initial value, as one constant for each element.
TZC_ERR convertInitialValue(Conversion& c, const ztUNIFORM* uniform, NUR_Symbol* symbol);

}  // namespace tzc::convert
