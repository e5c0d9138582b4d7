/* What an instruction's operation asks of a resource, and of the vision unit. */
#ifndef TZC_NUR_OPCODE_QUERIES_H
#define TZC_NUR_OPCODE_QUERIES_H

#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

/* Gives a texture operation its NUR_ResOpType, unless it has one. Always succeeds. A front end
 * calls it once the modifiers are there, for the `resOpMasks` of a program's profile: nothing else
 * needs the type. */
TZC_API TZC_ERR NUR_Inst_UpdateResOpType(NUR_Inst* inst);

/* The modifier among the sources of a vision-extension instruction; null when there is none. */
TZC_API NUR_Operand* NUR_Inst_GetZemiModifierOperand(const NUR_Inst* inst);
/* The state word of a vision-extension instruction, whose modifier is given. A saturating VX_IADD
 * gets a saturating destination. */
TZC_API uint32_t NUR_Inst_GetZemiState(NUR_Inst* inst, const NUR_Operand* modifierOperand);

TZC_END_DECLS

#endif
