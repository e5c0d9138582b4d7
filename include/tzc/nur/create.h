/* Adding symbols, functions and labels to a shader, and the uniforms and blocks that the compiler
 * itself needs.
 *
 * Functions that return a code leave their outputs as they were when they fail. outId, outLabelId
 * and outFunction may be NULL.
 *
 * TZC_ERR_ALREADY_PRESENT means that the shader, the function or, for a field, the struct has a
 * symbol of this kind and name, whose id the output gets. Inputs, outputs and globals are all of
 * the kind NUR_SYM_VARIABLE, so each needs a name of its own; the stages may use the same. Nothing
 * is printed then, since whoever looks for a symbol may add it. TZC_ERR_INVALID_ARGUMENT comes for
 * a type that is null or unknown and for a kind or an opcode that there is not. */
#ifndef TZC_NUR_CREATE_H
#define TZC_NUR_CREATE_H

#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

/* ---------------------------------------------------------------- symbols of the shader */

/* `storageClass` is a NUR_UniformKind for uniforms, samplers, images and uniform blocks. */
TZC_API TZC_ERR NUR_Shader_AddSymbol(NUR_Shader* shader, uint32_t kind, uint32_t nameId,
                                     const NUR_Type* type, uint32_t storageClass, uint32_t* outId);
TZC_API TZC_ERR NUR_Shader_AddSymbolWithName(NUR_Shader* shader, uint32_t kind, const char* name,
                                             const NUR_Type* type, uint32_t storageClass,
                                             uint32_t* outId);
/* The existing one when the shader has it; NULL when memory is out. */
TZC_API NUR_Symbol* NUR_Shader_AddInput(NUR_Shader* shader, uint32_t typeId, uint32_t perPatch,
                                        uint32_t nameId);
TZC_API NUR_Symbol* NUR_Shader_AddOutput(NUR_Shader* shader, uint32_t typeId, uint32_t perPatch,
                                         uint32_t nameId);
TZC_API TZC_ERR NUR_Shader_AddFieldSymbol(NUR_Shader* shader, uint32_t nameId,
                                          const NUR_Type* fieldType, const NUR_Type* parentType,
                                          uint32_t storageClass, uint32_t* outId);
/* The member has no type, which the caller writes into the `typeId` of its symbol. Offsets and
 * strides that the caller leaves to the layout are -1. */
TZC_API TZC_ERR NUR_Type_AddFieldWithInfo(NUR_Shader* shader, NUR_Type* parentType,
                                          const char* name, int32_t offset, int32_t arrayStride,
                                          int32_t matrixStride, uint32_t isBitField,
                                          uint32_t startBit, uint32_t bitCount,
                                          uint32_t registerOffset, uint32_t* outId);
/* A copy under a new name. It has no virtual registers of its own yet. */
TZC_API TZC_ERR NUR_Shader_DuplicateVariable(NUR_Shader* shader, const NUR_Symbol* symbol,
                                             uint32_t* outId);
TZC_API TZC_ERR NUR_Shader_DuplicateVariablelFromSymId(NUR_Shader* shader, uint32_t symbolId,
                                                       uint32_t* outId);

/* ---------------------------------------------------------------- functions and what is in them */

/* TZC_ERR_ALREADY_PRESENT when the shader has a function of that name with a body, such as a second
 * main. */
TZC_API TZC_ERR NUR_Shader_AddFunction(NUR_Shader* shader, uint32_t isKernel, const char* name,
                                       uint32_t typeId, NUR_Function** outFunction);
TZC_API TZC_ERR NUR_Shader_AddFunctionLike(NUR_Shader* shader, const NUR_Shader* otherShader,
                                           const char* name);
TZC_API TZC_ERR NUR_Function_AddSymbol(NUR_Function* function, uint32_t kind, uint32_t nameId,
                                       const NUR_Type* type, uint32_t storageClass,
                                       uint32_t* outId);
TZC_API TZC_ERR NUR_Function_AddSymbolWithName(NUR_Function* function, uint32_t kind,
                                               const char* name, const NUR_Type* type,
                                               uint32_t storageClass, uint32_t* outId);
/* The storage class is NUR_STORAGE_INPARM, OUTPARM, or IOPARM for what goes both ways. */
TZC_API TZC_ERR NUR_Function_AddParameter(NUR_Function* function, const char* name, uint32_t typeId,
                                          uint32_t storageClass, uint32_t* outId);
TZC_API TZC_ERR NUR_Function_AddLocalVariable(NUR_Function* function, const char* name,
                                              uint32_t typeId, uint32_t* outId);

/* The id names an entry of the function's label table. A NULL name stands for a new one; a label of
 * the same name is cleared and used again. */
TZC_API TZC_ERR NUR_Function_AddLabel(NUR_Function* function, const char* name,
                                      uint32_t* outLabelId);
TZC_API TZC_ERR NUR_Function_DupLabel(NUR_Function* function, const NUR_Label* label,
                                      uint32_t* outLabelId);

/* ---------------------------------------------------------------- the compiler's own uniforms */

/* The uniform that holds the constant, new when there is none; the swizzle reads it. */
TZC_API TZC_ERR NUR_Shader_AddConstantUniform(NUR_Shader* shader, const NUR_Const* constant,
                                              NUR_Uniform** outUniform, uint32_t* outSwizzle);
/* Likewise for an array, with a constant for each element: a table that code may index without
 * writing it first. The element type is a built-in one. */
TZC_API TZC_ERR NUR_Shader_AddConstantArray(NUR_Shader* shader, uint32_t elementTypeId,
                                            const uint32_t* constIds, uint32_t count,
                                            NUR_Symbol** outUniform);
TZC_API TZC_ERR NUR_Shader_AddCompilerUniform(NUR_Shader* shader, const char* name,
                                              const NUR_Type* type, NUR_Symbol** outSymbol);
/* These two return NULL when memory is out. */
TZC_API NUR_Uniform* NUR_Shader_GetConstBorderValueUniform(NUR_Shader* shader);
TZC_API NUR_Uniform* NUR_Shader_GetTempRegSpillMemAddrUniform(NUR_Shader* shader,
                                                              uint32_t hasBounds);
/* The block of uniforms that stand outside any block. Without `create` the outputs are NULL when
 * there is none. Each output pointer may be NULL. */
TZC_API TZC_ERR NUR_Shader_GetDefaultUBO(NUR_Shader* shader, uint32_t create, NUR_Symbol** outBlock,
                                         NUR_Symbol** outAddressUniform);
/* The block of constants that the compiler moved to memory; new when there is none. */
TZC_API TZC_ERR NUR_Shader_GetConstantUBO(NUR_Shader* shader, NUR_Symbol** outBlock,
                                          NUR_Symbol** outAddressUniform);

TZC_END_DECLS

#endif
