/* What a debugger is shown of a variable has to be the value that the source gives it. Passes merge
 * and drop assignments, and let variables share a value, so the place of a variable may hold an old
 * value at some machine instructions, while another place has the right one.
 *
 * A compile with debug information therefore notes first of all which lines the value of each
 * variable may come from, at each line of the source, and numbers the values. Once the machine code
 * stands, a place is told for those instructions where the value in it comes from these lines
 * alone, or has the number of the right one. */
#pragma once

#include "codegen/mcode/gen.h"
#include "tzc/nur/nur.h"

TZC_DECLARE_PASS(TZC_NOTEVALUES);

namespace tzc {

/* These inputs are bits of a special register, whatever place the allocator gives them. */
bool isFlagInput(const NUR_Symbol* symbol);
/* It holds the address of the memory to which registers are spilled. */
void noteBaseRegister(NUR_Shader* shader, uint32_t reg);
/* Of a variable that gets a copy of this register in the source; else the register itself. */
uint32_t registerToShow(NUR_Shader* shader, uint32_t reg);
/* For the code that the context has just generated. */
TZC_ERR keepTruePlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm);

}  // namespace tzc
