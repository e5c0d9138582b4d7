/* Values that are known at compile time: reading them through an operand, deciding conditions and
 * doing arithmetic with them, and packing texel offsets.
 *
 * An operand is constant when it is an immediate, an entry of the shader's constant table, or a
 * uniform with a value at compile time. */
#ifndef TZC_NUR_CONSTANT_H
#define TZC_NUR_CONSTANT_H

#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

/* ---- reading an operand */

/* Not when the operand changes the value by a modifier or a shift, or a register chooses the
 * element. */
TZC_API uint32_t NUR_Operand_IsConstOrInitUniform(const NUR_Operand* operand);
/* What the operand reads into the channel; 0 for operands that are not constant. outComponentType
 * may be null. */
TZC_API uint32_t NUR_Operand_GetConstChannelValue(const NUR_Operand* operand, NUR_Shader* shader,
                                                  uint32_t channel, uint32_t* outComponentType);
TZC_API uint32_t NUR_Operand_IsConstZero(NUR_Shader* shader, const NUR_Operand* operand);
TZC_API uint32_t NUR_Const_IsZero(const NUR_Const* constant);
/* The constant that the operand reads of a uniform with a value, `elementBase` elements further on;
 * NUR_NONE when there is none. Of 64-bit values it is a new constant of either the lower or the
 * upper words. */
TZC_API uint32_t NUR_Operand_GetUniformInitConst(NUR_Shader* shader, const NUR_Operand* operand,
                                                 const NUR_Symbol* uniformSymbol,
                                                 const NUR_Uniform* uniform, uint32_t elementBase);

/* ---- conditions */

/* Whether the condition of a conditional instruction has the same outcome each time. */
TZC_API uint32_t NUR_Inst_CanEvaluateCondition(const NUR_Inst* inst);
/* The outcome, for an instruction whose condition can be evaluated. outChannels may be null; it
 * receives 0 or 1 for each of the four channels. */
TZC_API uint32_t NUR_Inst_EvaluateCondition(const NUR_Inst* inst, uint32_t* outChannels);

/* ---- arithmetic */

/* Whether NUR_Inst_EvaluateConstResult gives the result of an ADD, SUB, MUL or DIV. */
TZC_API uint32_t NUR_Inst_IsConstArith(const NUR_Inst* inst);
/* *outType, which may be null, becomes float, half, int or uint. A division by the integer 0 and an
 * operation that is not known give 0. */
TZC_API uint32_t NUR_Const_EvaluateBinaryOp(uint32_t opcode, uint32_t a, uint32_t typeA, uint32_t b,
                                            uint32_t typeB, uint32_t* outType);
/* Writes the channels that the destination enables; outValues has room for four. */
TZC_API void NUR_Inst_EvaluateConstResult(const NUR_Inst* inst, uint32_t* outValues);

/* ---- texel offsets, which instructions take as one immediate of five bits for each coordinate */

#define NUR_OFFSET_DOES_NOT_FIT 0xffffffffu /* from NUR_Const_Pack5BitOffsets */

TZC_API uint32_t NUR_Const_Fits5BitOffset(const NUR_Const* constant);
TZC_API uint32_t NUR_Operand_Fits5BitOffset(NUR_Shader* shader, const NUR_Operand* operand);
TZC_API uint32_t NUR_Const_Pack5BitOffsets(const NUR_Const* constant);
/* Makes the operand the packed immediate. 0, and no change, for an offset that does not fit or is
 * zero. With alreadyPacked an integer immediate is taken as it is. */
TZC_API uint32_t NUR_Operand_Pack5BitOffset(NUR_Shader* shader, void* ignored, NUR_Operand* operand,
                                            uint32_t alreadyPacked);

/* ---- conversion and indexing */

/* `typeId` is a built-in type. */
TZC_API void NUR_Operand_ConvertImmediate(NUR_Operand* operand, uint32_t typeId);
/* Gives the immediates of a packed operation its type, and marks it as packed. */
TZC_API void NUR_Inst_ConvertImmediateSources(NUR_Inst* inst);
/* Makes the value of the index operand, which reads one channel, the operand's relative index. */
TZC_API TZC_ERR NUR_Operand_SetRelIndexingFromOperand(NUR_Shader* shader, NUR_Operand* operand,
                                                      const NUR_Operand* indexOperand);

TZC_END_DECLS

#endif
