/* The shader record: construction, ids, strings, constants, id lists, and what the shader as a
 * whole can be asked. */
#ifndef TZC_NUR_SHADER_H
#define TZC_NUR_SHADER_H

#include "tzc/nur/nur.h"

struct TZC_HW_CONFIG;

TZC_BEGIN_DECLS

/* ---------------------------------------------------------------- construction */

/* Makes the caller's record a shader of the given kind with all built-in names and types. After a
 * failure the record is partly built; destroy it all the same. `unused` is NULL. */
TZC_API TZC_ERR NUR_Shader_Construct(void* unused, uint32_t kind, NUR_Shader* shader);
/* Without fullInit the shader gets its pool, dumper, instructions and register table only. */
TZC_API TZC_ERR NUR_Shader_Initialize(void* unused, uint32_t kind, NUR_Shader* shader,
                                      uint32_t fullInit);
/* Releases all that the shader owns; the record itself is the caller's. */
TZC_API TZC_ERR NUR_Shader_Destroy(NUR_Shader* shader);
TZC_API TZC_ERR NUR_Shader_CreateDumper(NUR_Shader* shader, void* unused, uint32_t bufferSize);

/* ---------------------------------------------------------------- ids, strings, constants */

/* The entry that an id names in any table of a shader or function; NULL when there is none. */
TZC_API void* NUR_GetSymFromId(const TZC_BLOCK_TABLE* table, uint32_t id);

TZC_API TZC_ERR NUR_Shader_AddString(NUR_Shader* shader, const char* text, uint32_t* outId);
/* `length` counts the terminating zero. NUR_NONE when the table cannot grow. */
TZC_API uint32_t NUR_StringTable_FindOrAdd(TZC_BLOCK_TABLE* table, const char* bytes,
                                           uint32_t length);
TZC_API uint32_t NUR_Shader_IsNameBuiltIn(const NUR_Shader* shader, uint32_t nameId);

/* `value` has a word for each component of a scalar or vector, or two when they have 64 bits. For
 * any other type it has 128 bytes, those behind what the type needs cleared. The columns of a
 * matrix have no gaps between them: a mat3 has 9 words. Equal constants share one id. */
TZC_API TZC_ERR NUR_Shader_AddConstant(NUR_Shader* shader, uint32_t typeId, const void* value,
                                       uint32_t* outId);

/* ---------------------------------------------------------------- lists */

/* When *slot is NULL the list itself comes from mm as well. */
TZC_API TZC_ERR NUR_IdList_Init(TZC_MM* mm, uint32_t capacity, NUR_IdList** slot);
/* Only for a list that NUR_IdList_Init allocated. */
TZC_API void NUR_IdList_Destroy(NUR_IdList* list);
TZC_API TZC_ERR NUR_IdList_Reserve(NUR_IdList* list, uint32_t capacity);
TZC_API TZC_ERR NUR_IdList_Add(NUR_IdList* list, uint32_t id);
TZC_API TZC_ERR NUR_IdList_Copy(NUR_IdList* destination, const NUR_IdList* source);
TZC_API void NUR_IdList_DeleteByIndex(NUR_IdList* list, uint32_t index);
TZC_API TZC_ERR NUR_IdList_DeleteByValue(NUR_IdList* list, uint32_t id);
/* NUR_NONE when the id is not in the list. */
TZC_API uint32_t NUR_IdList_FindIndex(const NUR_IdList* list, uint32_t id);

TZC_API TZC_ERR NUR_ValueList_Init(TZC_MM* mm, uint32_t capacity, uint32_t elementSize,
                                   NUR_ValueList** slot);
TZC_API void NUR_ValueList_Destroy(NUR_ValueList* list);
TZC_API TZC_ERR NUR_ValueList_Add(NUR_ValueList* list, const void* element);
/* The index is below the list's capacity; the count stays. */
TZC_API TZC_ERR NUR_ValueList_SetAt(NUR_ValueList* list, uint32_t index, const void* element);

/* The lists of inputs and outputs by location exist from the first call on. */
TZC_API TZC_ERR NUR_Shader_CreateAttrLocLists(NUR_Shader* shader);
TZC_API TZC_ERR NUR_Shader_CreateInputLocLists(NUR_Shader* shader);
TZC_API TZC_ERR NUR_Shader_CreateOutputLocLists(NUR_Shader* shader);
TZC_API TZC_ERR NUR_Shader_DestroyAttrLocLists(NUR_Shader* shader);
TZC_API TZC_ERR NUR_Shader_DestroyInputLocLists(NUR_Shader* shader);
TZC_API TZC_ERR NUR_Shader_DestroyOutputLocLists(NUR_Shader* shader);

/* ---------------------------------------------------------------- symbols and registers */

/* Gives a new symbol the record of its kind. With enterLists it joins the shader's list of its role
 * (`index` is NUR_NONE then); otherwise `index` is its place in a list that the caller fills. */
TZC_API TZC_ERR NUR_Shader_RegisterSymbol(NUR_Shader* shader, NUR_Symbol* symbol, uint32_t index,
                                          uint32_t enterLists);
/* Writes each symbol's place in the list into the symbol's record. */
TZC_API TZC_ERR NUR_Shader_ReindexSymbolList(NUR_Shader* shader, const NUR_IdList* list);

/* The first of `count` new virtual registers. */
TZC_API uint32_t NUR_Shader_AllocVirRegs(NUR_Shader* shader, uint32_t count);
/* Makes sure that no new register gets this number or one below. */
TZC_API void NUR_Shader_UpdateVirRegCount(NUR_Shader* shader, uint32_t number);
TZC_API uint32_t NUR_Shader_GetVirRegCount(const NUR_Shader* shader);
/* *outId is NUR_NONE when the register has no symbol. */
TZC_API TZC_ERR NUR_Shader_LookupVirRegSymId(NUR_Shader* shader, uint32_t number, uint32_t* outId);

/* ---------------------------------------------------------------- queries */

TZC_API uint32_t NUR_Shader_IsES(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsES11(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsES20(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsES30(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsES31(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsES32(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsES40(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsES31OrAbove(const NUR_Shader* shader);
/* 310 becomes 0x03010000, or 0x03010100 with `setsBit8`. */
TZC_API uint32_t NUR_Shader_DecodeLangVersionToCompilerVersion(const NUR_Shader* shader,
                                                               uint32_t setsBit8,
                                                               uint32_t langVersion);
/* 0x03020000 becomes 3 and 0x302. */
TZC_API void NUR_Shader_DecodeCompilerVersionToShVersion(const NUR_Shader* shader, uint32_t encoded,
                                                         uint32_t* outMajor, uint32_t* outVersion);

/* The NUR_Precision of a symbol that names none; `kind` is a shader kind. */
TZC_API uint32_t NUR_Shader_GetDefaultPrecision(const NUR_Shader* shader, uint32_t typeId,
                                                uint32_t kind);
TZC_API uint32_t NUR_ShaderKind_GetStageIndex(uint32_t kind);
TZC_API uint32_t NUR_Shader_GetLocalMemorySize(const NUR_Shader* shader);
/* Some chips have image instructions in compute shaders alone. A null shader stands for one of
 * these, and with `isGraphics` any shader counts as one of another stage. */
TZC_API uint32_t NUR_Shader_HwSupportsImageInst(const NUR_Shader* shader,
                                                const struct TZC_HW_CONFIG* hwConfig,
                                                uint32_t isGraphics);
/* 0 points, 1 lines, 2 and 3 triangles of either order. */
TZC_API uint32_t NUR_Shader_GetTessOutputPrimitive(uint32_t layoutCode);
TZC_API NUR_FeedbackRegInfo* NUR_Shader_GetTransformFeedbackVaryingRegInfo(const NUR_Shader* shader,
                                                                           uint32_t index);

/* ---------------------------------------------------------------- functions */

/* `name` may leave out the parameter types that follow "(" in the function's own name. */
TZC_API TZC_ERR NUR_Shader_FindFunctionByName(const NUR_Shader* shader, const char* name,
                                              NUR_Function** outFunction);
TZC_API uint32_t NUR_FunctionName_MatchPrefix(const char* functionName, const char* name);
TZC_API uint32_t NUR_Shader_GetTotalInstCount(const NUR_Shader* shader);
/* Numbers all instructions through the whole shader; returns how many there are. */
TZC_API uint32_t NUR_Shader_RenumberInstIds(NUR_Shader* shader);
/* gl_DeviceIndex becomes 0 and gl_ViewIndex a uniform. */
TZC_API TZC_ERR NUR_Shader_LowerDeviceAndViewIndex(NUR_Shader* shader);

TZC_END_DECLS

#endif
