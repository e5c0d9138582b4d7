/* The deep copy of a shader, step by step. tzcCopyShader does all of it.
 *
 * Every table is copied with its free places, so that each entry keeps its id and ids stay valid as
 * they are; only pointers are made anew, from the ids of what they point at. */
#ifndef TZC_NUR_COPY_H
#define TZC_NUR_COPY_H

#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

typedef struct NUR_CopyContext {
    TZC_MM* mm; /* of the new shader; everything is allocated from it */
    NUR_Shader* newShader;
    const NUR_Shader* sourceShader;
    NUR_Function* newFunction; /* while one function is copied */
    const NUR_Function* sourceFunction;
    TZC_UNI_LIST pendingSymbols; /* locals, whose functions are copied later */
} NUR_CopyContext;

/* Makes a copied entry the new shader's. */
typedef TZC_ERR NUR_CopyFixup(NUR_CopyContext* context, void* entry);
/* The entry that the hash index of a table knows by this id. */
typedef void* NUR_CopyKey(const TZC_BLOCK_TABLE* table, uint32_t id);

/* `entryFixup` may be NULL. */
TZC_API TZC_ERR NUR_Copy_BlockTable(NUR_CopyContext* context, TZC_BLOCK_TABLE* newTable,
                                    const TZC_BLOCK_TABLE* sourceTable, NUR_CopyFixup* entryFixup,
                                    NUR_CopyKey* keyOf);

/* These take entries that hold the bytes of the source's. */
TZC_API TZC_ERR NUR_Copy_FixupSymbol(NUR_CopyContext* context, NUR_Symbol* symbol);
TZC_API TZC_ERR NUR_Copy_FixupType(NUR_CopyContext* context, NUR_Type* type);
TZC_API TZC_ERR NUR_Copy_FixupOperand(NUR_CopyContext* context, NUR_Operand* operand);

TZC_API TZC_ERR NUR_Copy_FunctionList(NUR_CopyContext* context, TZC_BI_LIST* newList,
                                      const TZC_BI_LIST* sourceList);
/* The local symbols of all functions are copied before: one function may use those of another. */
TZC_API TZC_ERR NUR_Copy_Function(NUR_CopyContext* context, NUR_Function* newFunction,
                                  const NUR_Function* sourceFunction);
TZC_API TZC_ERR NUR_Copy_Instruction(NUR_CopyContext* context, NUR_Inst* newInst,
                                     const NUR_Inst* sourceInst);

TZC_END_DECLS

#endif
