/* The representation as text, a readable listing whose columns line up. The text goes to a dumper,
 * which the printers flush once for each line. Set its `shader`, which they look ids up in;
 * NUR_Shader_Dump has a dumper of its own.
 *
 * The printers return TZC_ERR_FAILURE at the first id that names nothing; what was printed before
 * stays. */
#ifndef TZC_NUR_DUMP_H
#define TZC_NUR_DUMP_H

#include "tzc/nur/nur.h"

struct TZC_MC_INST;

TZC_BEGIN_DECLS

/* ---------------------------------------------------------------- shaders and functions */

/* Prints through the shader's own dumper; library shaders only when the options ask for it. */
TZC_API TZC_ERR NUR_Shader_Dump(void* unused, const char* title, NUR_Shader* shader,
                                uint32_t withTitle);
TZC_API TZC_ERR NUR_Function_Dump(TZC_DUMPER* dumper, const NUR_Function* function);
/* The ids name symbols of the table; an empty list prints nothing, not even the title. */
TZC_API TZC_ERR NUR_Shader_DumpSymbolList(TZC_DUMPER* dumper, const TZC_BLOCK_TABLE* table,
                                          const NUR_IdList* ids, const char* separator,
                                          uint32_t separatorAfterLast, const char* title);
TZC_API TZC_ERR NUR_Uniform_Dump(TZC_DUMPER* dumper, const NUR_Uniform* uniform);
TZC_API TZC_ERR NUR_UniformBlock_Dump(TZC_DUMPER* dumper, const NUR_UniformBlock* block);
TZC_API TZC_ERR NUR_StorageBlock_Dump(TZC_DUMPER* dumper, const NUR_StorageBlock* block);

/* ---------------------------------------------------------------- instructions */

TZC_API TZC_ERR NUR_Inst_Dump(TZC_DUMPER* dumper, const NUR_Inst* inst);
TZC_API TZC_ERR NUR_Inst_DumpOpcode(TZC_DUMPER* dumper, const NUR_Inst* inst);
TZC_API TZC_ERR NUR_Inst_DumpOperands(TZC_DUMPER* dumper, const NUR_Inst* inst);
TZC_API TZC_ERR NUR_Operand_Dump(TZC_DUMPER* dumper, const NUR_Inst* inst,
                                 const NUR_Operand* operand, uint32_t withQualifiers);
TZC_API TZC_ERR NUR_Enable_Dump(TZC_DUMPER* dumper, uint32_t enable);
TZC_API TZC_ERR NUR_Swizzle_Dump(TZC_DUMPER* dumper, uint32_t swizzle);

/* ---------------------------------------------------------------- symbols, types, constants */

typedef enum NUR_TypeDumpFlag {
    NUR_TYPEDUMP_FIELDS = 0x1,     /* the fields of structs */
    NUR_TYPEDUMP_OMIT_FLOAT = 0x2, /* nothing for the type float */
    NUR_TYPEDUMP_PLAIN_POINTER = 0x8,
    NUR_TYPEDUMP_TIGHT = 0x10, /* no blanks around lengths and stars */
} NUR_TypeDumpFlag;
/* Above the flags: how deep the fields are indented. */
#define NUR_TYPEDUMP_DEPTH_SHIFT 32

/* The type, the declaration and where the symbol lives. `flags` is 0 or NUR_TYPEDUMP_FIELDS. */
TZC_API TZC_ERR NUR_Symbol_Dump(TZC_DUMPER* dumper, const NUR_Symbol* symbol, uint32_t flags);
TZC_API TZC_ERR NUR_Symbol_DumpDecl(TZC_DUMPER* dumper, const NUR_Symbol* symbol,
                                    uint32_t withQualifiers, uint32_t withLayout);
/* The second is the same with a blank behind it. Without doIt both print nothing. */
TZC_API TZC_ERR NUR_Type_Dump(TZC_DUMPER* dumper, const NUR_Type* type, uint32_t doIt,
                              uint64_t flags);
TZC_API TZC_ERR NUR_Type_DumpPrefix(TZC_DUMPER* dumper, const NUR_Type* type, uint32_t doIt,
                                    uint64_t flags);
/* TZC_ERR_TOO_SHORT, and an untouched buffer, when the text does not fit. */
TZC_API TZC_ERR NUR_Type_DumpToString(NUR_Shader* shader, uint32_t typeId, char* buffer,
                                      uint32_t size);

/* How the components of a built-in type are printed. */
typedef struct NUR_ValueFormat {
    uint32_t typeId;
    const char* format;
    uint32_t componentCount;
    int32_t width; /* of a component in bits; -1 when the printer does it */
    uint32_t mode; /* NUR_VALUE_PRINTER, or 0 */
    const char* (*printer)(uint32_t value);
} NUR_ValueFormat;
#define NUR_VALUE_PRINTER 2u

TZC_API TZC_ERR NUR_Const_Dump(TZC_DUMPER* dumper, const NUR_Const* constant);
/* `format` may be NULL, for types whose values have no text. The flags are NUR_BuiltinTypeFlag. */
TZC_API TZC_ERR NUR_Dump_Values(TZC_DUMPER* dumper, const void* values,
                                const NUR_ValueFormat* format, uint32_t typeFlags);

/* ---------------------------------------------------------------- for the debugger
 *
 * Each prints one record on the console. An id that names nothing prints nothing. */

TZC_API void dbg_dumpNUR(const NUR_Inst* inst);
TZC_API void dbg_dumpNType(NUR_Shader* shader, const NUR_Type* type);
TZC_API void dbg_dumpNTypeId(NUR_Shader* shader, uint32_t typeId);
TZC_API void dbg_dumpNOperand(const NUR_Inst* inst, const NUR_Operand* operand);
TZC_API void dbg_dumpNSym(NUR_Shader* shader, const NUR_Symbol* symbol);
TZC_API void dbg_dumpNSymId(NUR_Shader* shader, uint32_t symbolId);
/* Takes the ids of the function's own symbols as well. */
TZC_API void dbg_dumpNLSymId(const NUR_Function* function, uint32_t symbolId);
TZC_API void dbg_dumpNNameId(NUR_Shader* shader, uint32_t nameId);
TZC_API void dbg_dumpNShader(NUR_Shader* shader);
TZC_API void dbg_dumpNFunc(const NUR_Function* function);
TZC_API void dbg_dumpMCode(const struct TZC_MC_INST* inst, uint32_t dual16);

TZC_END_DECLS

#endif
