/* Symbols: finding them, what they are and where they live, and how the symbols of two stages
 * match. */
#ifndef TZC_NUR_SYMBOL_H
#define TZC_NUR_SYMBOL_H

#include "tzc/nur/nur.h"

struct TZC_HW_CONFIG;

TZC_BEGIN_DECLS

/* ---------------------------------------------------------------- creation and look-up */

/* `owner` is the shader for its symbol table, the function for a local one. `key` is the name id,
 * or the number of a register or constant. For a field `type` is the struct. With
 * TZC_ERR_ALREADY_PRESENT *outId names the existing symbol. */
TZC_API TZC_ERR NUR_Symbol_Create(void* owner, TZC_BLOCK_TABLE* table, uint32_t kind, uint32_t key,
                                  const NUR_Type* type, uint32_t storageClass, uint32_t* outId);
/* The symbol is found by its new name from then on. */
TZC_API void NUR_Symbol_SetNameId(NUR_Symbol* symbol, uint32_t nameId);

/* NULL when the shader has no such symbol. A name looked for stays among the shader's strings. */
TZC_API NUR_Symbol* NUR_Shader_FindSymbolByNameId(NUR_Shader* shader, uint32_t kind,
                                                  uint32_t nameId);
TZC_API NUR_Symbol* NUR_Shader_FindSymbolByName(NUR_Shader* shader, uint32_t kind,
                                                const char* name);
TZC_API NUR_Symbol* NUR_Shader_FindVirRegSymbol(NUR_Shader* shader, uint32_t registerNumber);
TZC_API TZC_ERR NUR_Shader_GetSymIdByNameId(NUR_Shader* shader, uint32_t kind, uint32_t nameId,
                                            const NUR_Type* type, void* unused, uint32_t* outId);

TZC_API const char* NUR_Symbol_GetNameString(const NUR_Shader* shader, const NUR_Symbol* symbol);
TZC_API const char* NUR_SymbolKind_GetName(uint32_t kind);

/* ---------------------------------------------------------------- flags and fields */

TZC_API void NUR_Symbol_SetFlag(NUR_Symbol* symbol, uint32_t bits);
TZC_API void NUR_Symbol_ClearFlag(NUR_Symbol* symbol, uint32_t bits);
/* Null before NUR_Type_AddField has put the field into its struct: then nothing is set. */
TZC_API NUR_FieldInfo* NUR_Symbol_SetFieldOffsets(NUR_Symbol* field, uint32_t byteOffset,
                                                  uint32_t regOffset);
TZC_API uint32_t NUR_Symbol_IsFuncStatic(const NUR_Shader* shader, const NUR_Symbol* symbol);
/* Whether only the code gives it values: it is no uniform, and no input but those that the code
 * itself computes. */
TZC_API uint32_t NUR_Symbol_IsVirRegBacked(const NUR_Symbol* symbol);
TZC_API uint32_t NUR_Symbol_GetRegComponentCount(const NUR_Symbol* symbol);
/* The components that the symbol takes of its location: from *outStart up to *outEnd. Without a
 * component in its layout it starts at 0, and with `wholeRegister` it then takes all four. */
TZC_API void NUR_Symbol_GetComponentRange(const NUR_Symbol* symbol, uint32_t wholeRegister,
                                          uint32_t* outStart, uint32_t* outEnd);
/* Registers that one location takes in a dual-16 shader. */
TZC_API uint32_t NUR_Symbol_GetDual16IoRegCount(const NUR_Shader* shader,
                                                const struct TZC_HW_CONFIG* hwConfig,
                                                const NUR_Symbol* symbol);

/* ---------------------------------------------------------------- uniforms */

/* NULL for other kinds. */
TZC_API NUR_Uniform* NUR_Symbol_GetUniformPointer(const NUR_Shader* shader,
                                                  const NUR_Symbol* symbol);
/* The two halves of a sampled image; NULL when it has none. */
TZC_API NUR_Symbol* NUR_Symbol_GetSeparateSampler(const NUR_Shader* shader,
                                                  const NUR_Symbol* symbol);
TZC_API NUR_Symbol* NUR_Symbol_GetSeparateImage(const NUR_Shader* shader, const NUR_Symbol* symbol);
TZC_API NUR_Uniform* NUR_Shader_FindUniformByIndex(const NUR_Shader* shader,
                                                   uint32_t physicalIndex);
/* 1 when some uniform with a value at compile time holds all components of the constant;
 * *outSwizzle reads them. */
TZC_API uint32_t NUR_Shader_FindConstUniform(const NUR_Shader* shader, const NUR_Const* constant,
                                             NUR_Uniform** outUniform, uint32_t* outSwizzle);
/* Gives a uniform that holds an address the room for an address with its bounds. */
TZC_API TZC_ERR NUR_Shader_SetAddrUniformType(NUR_Shader* shader, NUR_Symbol* symbol);
/* Whether push constants of this type have members that cannot be read from registers. */
TZC_API uint32_t NUR_Shader_TreatPushConstantAsBuffer(const NUR_Shader* shader,
                                                      const NUR_Type* blockType);

/* Notes that an instruction of the type uses the element; 0xffffffff stands for all elements. */
TZC_API TZC_ERR NUR_Uniform_SetResOpBits(NUR_Shader* shader, NUR_Uniform* uniform,
                                         uint32_t resOpType, uint32_t elementIndex);
TZC_API TZC_ERR NUR_Uniform_MergeResOpBits(NUR_Shader* shader, const NUR_Uniform* source,
                                           uint32_t elementIndex, NUR_Uniform* destination);

/* ---------------------------------------------------------------- virtual registers */

/* A symbol's place in the variable that it belongs to. */
typedef struct NUR_VirRegOwnerInfo {
    const NUR_Symbol* symbol;
    NUR_Symbol* variable;
    uint32_t elementIndex;
    uint32_t regOffset; /* in that element */
} NUR_VirRegOwnerInfo;

TZC_API uint32_t NUR_Symbol_GetFieldVirRegIndex(const NUR_Symbol* field);
TZC_API NUR_VirRegOwnerInfo NUR_Symbol_GetVirRegOwnerInfo(const NUR_Shader* shader,
                                                          NUR_Symbol* symbol);
/* Whether the variable, or the one that this register or field belongs to, is an array or a matrix,
 * or has several registers for another reason, as a struct does. */
TZC_API uint32_t NUR_Symbol_SpansMultipleRegs(const NUR_Symbol* symbol);
TZC_API uint32_t NUR_Symbol_BelongsToVariable(const NUR_Symbol* symbol, const NUR_Symbol* variable);

/* ---------------------------------------------------------------- matching two stages */

/* Give the input first, whatever the parameters are called: in the other order an input such as
 * gl_in.gl_ClipDistance does not match its output. */
TZC_API uint32_t NUR_Symbol_IoNamesMatch(const NUR_Shader* shaderA, const NUR_Symbol* outSymbol,
                                         const NUR_Shader* shaderB, const NUR_Symbol* inSymbol);
/* These return 0 or the mismatch. Symbols that are no pair leave *matched 0; a *matched other than
 * 0 on entry says that the types were compared before. */
TZC_API TZC_ERR NUR_Symbol_CheckIdentical(const NUR_Shader* shaderA, const NUR_Symbol* a,
                                          const NUR_Shader* shaderB, const NUR_Symbol* b,
                                          uint32_t checkPrecision, uint32_t* matched);
TZC_API TZC_ERR NUR_Symbol_CheckUboIdentical(const NUR_Shader* shaderA, const NUR_Symbol* a,
                                             const NUR_Shader* shaderB, const NUR_Symbol* b,
                                             uint32_t* matched);
TZC_API TZC_ERR NUR_Symbol_CheckUboMemberIdentical(const NUR_Shader* shaderA, const NUR_Symbol* a,
                                                   const NUR_Shader* shaderB, const NUR_Symbol* b);

TZC_END_DECLS

#endif
