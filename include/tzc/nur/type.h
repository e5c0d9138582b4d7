/* A shader's own types: arrays, pointers, structs and the like; what types occupy; how fields are
 * laid out in memory. */
#ifndef TZC_NUR_TYPE_H
#define TZC_NUR_TYPE_H

#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

/* ---------------------------------------------------------------- creation */

/* Only while the shader is constructed: the id obtained must be the row's. */
TZC_API TZC_ERR NUR_Shader_AddBuiltInType(NUR_Shader* shader, const NUR_BuiltinTypeInfo* row,
                                          uint32_t* outId);

/* 0 for none, and powers of two up to 128 bytes; others change nothing. */
TZC_API void NUR_Type_SetAlignment(NUR_Type* type, uint32_t bytes);
TZC_API void NUR_Type_SetQualifier(NUR_Type* type, uint32_t qualifier);
TZC_API void NUR_Type_SetAddrSpace(NUR_Type* type, uint32_t addressSpace);

/* Asking twice gives the same id. The stride is that in memory, in bytes. With 0 the layout of the
 * block that has the array as a member finds it: see NUR_InterfaceBlock_CalcDataByteSize. */
TZC_API TZC_ERR NUR_Shader_AddArrayType(NUR_Shader* shader, uint32_t elementTypeId, uint32_t length,
                                        uint32_t stride, uint32_t* outId);
TZC_API TZC_ERR NUR_Shader_AddPointerType(NUR_Shader* shader, uint32_t pointeeTypeId,
                                          uint32_t qualifier, uint32_t addressSpace,
                                          uint32_t* outId);
TZC_API TZC_ERR NUR_Shader_AddTypedefType(NUR_Shader* shader, uint32_t baseTypeId, uint32_t nameId,
                                          uint32_t qualifier, uint32_t addressSpace,
                                          uint32_t* outId);
/* A new type keeps the caller's list. */
TZC_API TZC_ERR NUR_Shader_AddFunctionType(NUR_Shader* shader, uint32_t returnTypeId,
                                           NUR_IdList* parameterTypeIds, uint32_t* outId);
TZC_API TZC_ERR NUR_Shader_AddEnumType(NUR_Shader* shader, uint32_t nameId, uint32_t* outId);

/* With allowDuplicate the struct is always a new one, renamed when its name is taken. */
TZC_API TZC_ERR NUR_Shader_AddStructType(NUR_Shader* shader, uint32_t isUnion, uint32_t nameId,
                                         uint32_t allowDuplicate, uint32_t* outId);
/* Counts one more struct of the existing one's name, and names *newTypeId after that number, unless
 * it is NUR_NONE. */
TZC_API TZC_ERR NUR_Shader_NameDuplicateStructType(NUR_Shader* shader, uint32_t existingTypeId,
                                                   const uint32_t* newTypeId);
/* Not twice, and no struct into itself. */
TZC_API TZC_ERR NUR_Type_AddField(NUR_Shader* shader, NUR_Type* structType, uint32_t fieldSymbolId);

/* The array length 0xffffffff stands for no array. 0 when there is no such type. */
TZC_API uint32_t NUR_Shader_ComposeNonOpaqueArrayType(NUR_Shader* shader, uint32_t componentTypeId,
                                                      uint32_t componentCount, uint32_t columnCount,
                                                      uint32_t arrayLength);

/* ---------------------------------------------------------------- what a value occupies */

/* The outer length 0xffffffff stands for the array's own. */
TZC_API uint32_t NUR_Type_GetVirRegCount(const NUR_Shader* shader, const NUR_Type* type,
                                         uint32_t outerLength);
/* The type of what virtual register n of a value holds. For the first register of a struct that is
 * the struct itself. */
TZC_API NUR_Type* NUR_Type_GetVirRegType(const NUR_Shader* shader, const NUR_Type* type,
                                         uint32_t n);
TZC_API uint32_t NUR_Type_GetTypeByteSize(const NUR_Shader* shader, const NUR_Type* type);
TZC_API uint32_t NUR_Type_GetLeafCount(const NUR_Shader* shader, const NUR_Type* type);
/* Counts the selected classes, plain values when none is; values or, without countElements, their
 * registers. */
TZC_API uint32_t NUR_Type_GetRegCountByClass(const NUR_Shader* shader, const NUR_Type* type,
                                             uint32_t samplers, uint32_t images, uint32_t atomics,
                                             uint32_t countElements);
TZC_API uint32_t NUR_Type_GetDataRegCount(const NUR_Shader* shader, const NUR_Type* type,
                                          uint32_t countElements);
/* Of a struct only up to the first register of its last field, that included. */
TZC_API uint32_t NUR_Type_GetVirRegCountToLastField(const NUR_Shader* shader, const NUR_Type* type);
TZC_API uint32_t NUR_Symbol_GetVirRegCount(const NUR_Shader* shader, const NUR_Symbol* symbol);

TZC_API uint32_t NUR_Type_IsStructOrStructArray(const NUR_Shader* shader, const NUR_Type* type);
/* 0 for types without elements. */
TZC_API uint32_t NUR_Type_GetElementTypeId(const NUR_Shader* shader, const NUR_Type* type);
TZC_API uint32_t NUR_Type_Conv2Enable(const NUR_Type* type);

/* ---------------------------------------------------------------- memory layout */

/* Layout flags are those of NUR_LayoutFlag. Every output may be NULL. A size, stride or alignment
 * of 0xffffffff means that there is none. */
TZC_API TZC_ERR NUR_Type_CalcByteOffset(const NUR_Shader* shader, const NUR_Type* type,
                                        uint32_t isArrayElement, uint32_t layoutFlags,
                                        uint32_t offset, uint32_t* outOffset, uint32_t* outSize,
                                        uint32_t* outMatrixStride, uint32_t* outAlignment);
/* These two advance *offset past the field; with writeBack they fill the field's NUR_FieldInfo. */
TZC_API TZC_ERR NUR_Type_CalcFieldLayout(NUR_Shader* shader, NUR_Symbol* field,
                                         uint32_t layoutFlags, uint32_t* offset,
                                         uint32_t writeBack);
TZC_API TZC_ERR NUR_Type_CalcStructFieldLayout(NUR_Shader* shader, NUR_Symbol* field,
                                               uint32_t layoutFlags, const NUR_Type* structType,
                                               uint32_t* offset, uint32_t writeBack);
TZC_API TZC_ERR NUR_Type_CalcStructAlignment(const NUR_Shader* shader, const NUR_Symbol* symbol,
                                             uint32_t layoutFlags, const NUR_Type* structType,
                                             uint32_t* outAlignment);
/* Lays out a uniform or storage block and records its size. */
TZC_API TZC_ERR NUR_InterfaceBlock_CalcDataByteSize(NUR_Shader* shader, NUR_Symbol* block,
                                                    uint32_t writeBack);

/* ---------------------------------------------------------------- identity and aliases */

/* Whether two types, each of its own shader, describe the same. */
TZC_API uint32_t NUR_Type_Identical(const NUR_Shader* shaderA, const NUR_Type* typeA,
                                    const NUR_Shader* shaderB, const NUR_Type* typeB);

TZC_API TZC_ERR NUR_Shader_CreateSymAliasTable(NUR_Shader* shader);
/* The place of the shader's alias table, which exists from then on; NULL when memory is out. */
TZC_API NUR_SymAliasTable** NUR_Shader_GetCreatedSymAliasTable(NUR_Shader* shader);
TZC_API TZC_ERR NUR_Shader_DestroySymAliasTable(NUR_Shader* shader);
TZC_API uint32_t NUR_SymAliasTable_IsEmpty(NUR_SymAliasTable* const* table);
/* Puts the alias at the end of the symbol's chain. It must not lead back into that chain. */
TZC_API TZC_ERR NUR_SymAliasTable_Insert(NUR_SymAliasTable** table, NUR_Symbol* symbol,
                                         NUR_Symbol* alias);
/* The end of the symbol's chain of aliases; NULL when it has none. */
TZC_API NUR_Symbol* NUR_SymAliasTable_GetAlias(NUR_SymAliasTable* const* table,
                                               const NUR_Symbol* symbol);

TZC_END_DECLS

#endif
