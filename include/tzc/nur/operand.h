/* Operands: making them, copying them, comparing them, and arithmetic on the values they hold. */
#ifndef TZC_NUR_OPERAND_H
#define TZC_NUR_OPERAND_H

#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

/* ---- what an operand is. Where an opcode has no destination or source, its place in the
 * instruction is null: to set that does nothing, and says so on the console. The setters of
 * tzc/nur/setters.h do the same. */

/* Takes the symbol's type and precision. An id that names no symbol changes nothing,
 * and is said on the console. Where the symbol leaves the precision open, this makes it any, and
 * the next two leave the operand its own. */
TZC_API void NUR_Operand_SetSymbol(NUR_Operand* operand, NUR_Function* function, uint32_t symbolId);
TZC_API void NUR_Operand_SetSymbolWithType(NUR_Operand* operand, NUR_Function* function,
                                           uint32_t symbolId, uint32_t typeId);
TZC_API void NUR_Operand_SetUniform(NUR_Operand* operand, const NUR_Uniform* uniform,
                                    NUR_Shader* shader);
TZC_API void NUR_Operand_SetSamplerIndexing(NUR_Operand* operand, NUR_Shader* shader,
                                            NUR_Symbol* samplerSymbol);
TZC_API void NUR_Operand_SetParameters(NUR_Operand* operand, NUR_Parameters* parameters);
TZC_API void NUR_Operand_SetLabel(NUR_Operand* operand, NUR_Label* label);
TZC_API void NUR_Operand_SetFunction(NUR_Operand* operand, NUR_Function* function);
TZC_API void NUR_Operand_SetIntrinsic(NUR_Operand* operand, uint32_t intrinsicKind);
TZC_API void NUR_Operand_SetName(NUR_Operand* operand, uint32_t stringId);
TZC_API void NUR_Operand_SetArray(NUR_Operand* operand, NUR_Operand* base,
                                  NUR_OperandLink* indexList);
TZC_API void NUR_Operand_SetFieldAccess(NUR_Operand* operand, NUR_Operand* base, uint32_t fieldId);
TZC_API void NUR_Operand_SetImmediate(NUR_Operand* operand, uint32_t typeId, uint32_t bits);
TZC_API void NUR_Operand_SetImmediateInt(NUR_Operand* operand, int32_t value);
TZC_API void NUR_Operand_SetImmediateUint(NUR_Operand* operand, uint32_t value);
TZC_API void NUR_Operand_SetImmediateBoolean(NUR_Operand* operand, uint32_t value);
TZC_API void NUR_Operand_SetImmediateFloat(NUR_Operand* operand, float value);
TZC_API void NUR_Operand_SetConst(NUR_Operand* operand, uint32_t typeId, uint32_t constId);

/* Texture-load modifiers: `inst->src[2]` collects them, each from NUR_Function_NewOperand. What
 * makes a read a gather is the component. RefZ alone is the value that any TEXLDPCF compares with,
 * in place of the last of its coordinate. */
TZC_API void NUR_Operand_SetTexldBias(NUR_Operand* operand, NUR_Operand* bias);
TZC_API void NUR_Operand_SetTexldLod(NUR_Operand* operand, NUR_Operand* lod);
TZC_API void NUR_Operand_SetTexldFetchMS(NUR_Operand* operand, NUR_Operand* sample);
TZC_API void NUR_Operand_SetTexldGradient(NUR_Operand* operand, NUR_Operand* dx, NUR_Operand* dy);
TZC_API void NUR_Operand_SetTexldGradientDx(NUR_Operand* operand, NUR_Operand* dx);
TZC_API void NUR_Operand_SetTexldGradientDy(NUR_Operand* operand, NUR_Operand* dy);
TZC_API void NUR_Operand_SetTexldGatherComp(NUR_Operand* operand, NUR_Operand* component);
TZC_API void NUR_Operand_SetTexldGatherRefZ(NUR_Operand* operand, NUR_Operand* refZ);
TZC_API void NUR_Operand_SetTexldGather(NUR_Operand* operand, NUR_Operand* component,
                                        NUR_Operand* refZ);
TZC_API void NUR_Operand_SetTexldOffset(NUR_Operand* operand, NUR_Operand* offset);

/* ---- single fields. A swizzle is for sources, and one that is given none reads xxxx; an enable is
 * for destinations. They share a field, so the wrong one is taken for the other. The functions
 * named Update do the same as those named Set. */

TZC_API void NUR_Operand_SetSwizzle(NUR_Operand* operand, uint32_t swizzle);
TZC_API void NUR_Operand_SetEnable(NUR_Operand* operand, uint32_t enable);
TZC_API void NUR_Operand_UpdateSwizzle(NUR_Operand* operand, uint32_t swizzle);
TZC_API void NUR_Operand_UpdateEnable(NUR_Operand* operand, uint32_t enable);
/* The index register is a symbol of the shader, not of a function; nurOperandSetIndexMode names its
 * channel. */
TZC_API void NUR_Operand_SetRelIndexing(NUR_Operand* operand, uint32_t symbolId);
TZC_API void NUR_Operand_SetRelIndexingImmed(NUR_Operand* operand, int32_t index);
/* The precision of a symbol operand is the symbol's, unless that is NUR_PRECISION_ANY. So to set it
 * changes all operands of that symbol. */
TZC_API uint32_t NUR_Operand_GetPrecision(const NUR_Operand* operand);
TZC_API void NUR_Operand_SetPrecision(NUR_Operand* operand, uint32_t precision);

/* ---- copies. A plain copy shares argument lists and modifiers with its source; a full duplicate
 * has its own. */

TZC_API void NUR_Operand_Copy(NUR_Operand* to, const NUR_Operand* from);
TZC_API void NUR_Operand_CopyWithEnable(NUR_Operand* to, const NUR_Operand* from, uint32_t enable);
TZC_API void NUR_Operand_CopyWithSwizzle(NUR_Operand* to, const NUR_Operand* from,
                                         uint32_t swizzle);
/* These make a source of what was a destination. It reads the channels that were written, one
 * behind the other: .yw becomes ywww. With WShift each stays in its place, which gives yyww. */
TZC_API void NUR_Operand_ReplaceUseOperandWithDef(const NUR_Operand* def, NUR_Operand* use);
TZC_API void NUR_Operand_Change2Src(NUR_Operand* operand);
TZC_API void NUR_Operand_Change2Src_WShift(NUR_Operand* operand);
/* It writes the channels that were read. */
TZC_API void NUR_Operand_Change2Dest(NUR_Operand* operand);
/* With keepType the operand of the instruction keeps the type that it has. */
TZC_API TZC_ERR NUR_Inst_CopyDest(NUR_Inst* inst, const NUR_Operand* from, uint32_t keepType);
TZC_API TZC_ERR NUR_Inst_CopySource(NUR_Inst* inst, uint32_t index, const NUR_Operand* from,
                                    uint32_t keepType);
TZC_API TZC_ERR NUR_Function_DupOperand(NUR_Function* function, const NUR_Operand* from,
                                        NUR_Operand** outOperand);
TZC_API TZC_ERR NUR_Function_DupFullOperand(NUR_Function* function, const NUR_Operand* from,
                                            NUR_Operand** outOperand);

/* ---- comparisons. The first looks at the symbol alone, the second at the index too. */

TZC_API uint32_t NUR_Operand_IsSameSymbol(const NUR_Operand* a, const NUR_Operand* b);
TZC_API uint32_t NUR_Operand_IsSameSymbolAndIndexing(const NUR_Operand* a, const NUR_Operand* b);
/* Whether both denote the same value. */
TZC_API uint32_t NUR_Operand_Identical(const NUR_Operand* a, const NUR_Operand* b,
                                       NUR_Shader* shader);
/* The channels of b that lie in a's enable, when both have the same symbol. */
TZC_API uint32_t NUR_Operand_OverlapsSameSymbol(const NUR_Operand* a, const NUR_Operand* b);
/* Whether both may touch the same channel of the same register. */
TZC_API uint32_t NUR_Operand_Overlaps(NUR_Inst* instA, NUR_Operand* a, NUR_Inst* instB,
                                      NUR_Operand* b);
TZC_API uint32_t NUR_Operand_OverlapsEnable(NUR_Inst* instA, NUR_Operand* a, uint32_t enableA,
                                            NUR_Inst* instB, NUR_Operand* b);
/* Whether `inner` is the operand or lies inside it. */
TZC_API uint32_t NUR_Operand_Contains(const NUR_Operand* operand, const NUR_Operand* inner);
TZC_API uint32_t NUR_Inst_ContainsOperand(const NUR_Operand* operand, const NUR_Inst* inst);
/* Whether both compute the same value; which channels they write it to does not count. */
TZC_API uint32_t NUR_Inst_Identical(const NUR_Inst* instA, const NUR_Inst* instB,
                                    NUR_Shader* shader, uint32_t checkPrecision,
                                    uint32_t allowSwap);
TZC_API TZC_ERR NUR_Operand_ReplaceSymbol(NUR_Function* function, void* ignored,
                                          NUR_Operand* operand, NUR_Symbol* oldSymbol,
                                          NUR_Symbol* newSymbol);

/* ---- questions to an operand. NUR_OperandInfo in tzc/nur/code.h says what the first one gives. */

TZC_API void NUR_Operand_GetOperandInfo(NUR_Inst* inst, NUR_Operand* operand,
                                        NUR_OperandInfo* outInfo);
/* The virtual register that this channel of a source comes from, and in *outValue the channel
 * there. A number gives 0xffffffff and its bits, and any other symbol NUR_OperandInfo.first. */
TZC_API uint32_t NUR_Operand_GetChannelVirReg(NUR_Shader* shader, NUR_Inst* inst,
                                              NUR_Operand* operand, uint32_t channel,
                                              uint32_t* outValue);
/* The channels that a source reads in its instruction; outSwizzle may be null. */
TZC_API uint32_t NUR_Operand_GetUsedChannels(const NUR_Operand* operand, const NUR_Inst* inst,
                                             uint32_t* outSwizzle);
TZC_API uint32_t NUR_Inst_ComputeResultPrecision(const NUR_Inst* inst);
TZC_API uint32_t NUR_Operand_IsPerPatch(const NUR_Operand* operand);
TZC_API uint32_t NUR_Operand_IsArrayedPerVertex(const NUR_Operand* operand);
/* Whether it is an immediate or a constant, or its type is a union. */
TZC_API uint32_t NUR_Operand_IsConstOrUnion(NUR_Shader* shader, const NUR_Operand* operand);
/* The operand's variable, also when it names one of the variable's registers. */
TZC_API NUR_Symbol* NUR_Operand_GetUnderlyingSymbol(const NUR_Operand* operand);
TZC_API uint32_t NUR_Operand_IsInputVariable(const NUR_Operand* operand);

/* ---- values. A 64-bit component takes two words, any other component one. */

TZC_API void NUR_ScalarConstVal_Negate(uint32_t typeId, const void* in, void* out);
TZC_API void NUR_ScalarConstVal_Abs(uint32_t typeId, const void* in, void* out);
TZC_API void NUR_ScalarConstVal_Add(uint32_t typeId, const void* a, const void* b, void* out);
TZC_API void NUR_ScalarConstVal_Mul(uint32_t typeId, const void* a, const void* b, void* out);
TZC_API uint32_t NUR_ScalarConstVal_IsOne(uint32_t typeId, const void* value);
TZC_API void NUR_ConstVec_Negate(uint32_t typeId, const void* in, void* out);
TZC_API void NUR_ConstVec_Abs(uint32_t typeId, const void* in, void* out);
TZC_API void NUR_ConstVec_Double(uint32_t typeId, const void* in, void* out); /* 2 * in */
TZC_API void NUR_ConstVec_Scale(uint32_t typeId, const void* in, const void* scalar, void* out);
TZC_API void NUR_ConstVec_Add(uint32_t typeId, const void* a, const void* b, void* out);
TZC_API void NUR_ConstVec_MulComponents(uint32_t typeId, const void* a, const void* b, void* out);
TZC_API uint32_t NUR_Const_AllComponentsEqual(uint32_t typeId, const void* values, uint32_t value);
TZC_API TZC_ERR NUR_Operand_Negate(NUR_Shader* shader, NUR_Operand* operand);
/* Truncates the mantissa, unlike tzcFloat32ToFloat16, which rounds. */
TZC_API uint16_t NUR_ConvFloat32ToFloat16(float value);
TZC_API float NUR_ConvFloat16ToFloat32(uint16_t bits);

TZC_END_DECLS

#endif
