/* Functions, their instructions and what hangs on these: links, labels, argument lists. */
#ifndef TZC_NUR_FUNCTION_H
#define TZC_NUR_FUNCTION_H

#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

/* ---- functions */

/* Makes the record of a function symbol. Without tables it stays out of the shader's lists. */
TZC_API TZC_ERR NUR_Function_Initialize(NUR_Shader* shader, NUR_Symbol* functionSymbol,
                                        NUR_Function** outFunction, uint32_t withTables);
/* The symbol of a local id, or of an id of the shader. */
TZC_API NUR_Symbol* NUR_Function_GetSymFromId(const NUR_Function* function, uint32_t id);
/* The record stays in the shader's pool; its parameters become local variables. */
TZC_API TZC_ERR NUR_Shader_RemoveFunction(NUR_Shader* shader, NUR_Function* function);

/* ---- new instructions: one destination, if the opcode has one, and its number of sources */

/* Linked nowhere. The functions that link it as well may have a null outInst. */
TZC_API TZC_ERR NUR_Function_NewInstruction(NUR_Function* function, uint32_t opcode,
                                            uint32_t resultTypeId, NUR_Inst** outInst);
TZC_API TZC_ERR NUR_Function_AddInstruction(NUR_Function* function, uint32_t opcode,
                                            uint32_t resultTypeId, NUR_Inst** outInst);
TZC_API TZC_ERR NUR_Function_PrependInstruction(NUR_Function* function, uint32_t opcode,
                                                uint32_t resultTypeId, NUR_Inst** outInst);
/* With keepBlock the instruction joins the block of `reference`. */
TZC_API TZC_ERR NUR_Function_AddInstructionAfter(NUR_Function* function, uint32_t opcode,
                                                 uint32_t resultTypeId, NUR_Inst* reference,
                                                 uint32_t keepBlock, NUR_Inst** outInst);
TZC_API TZC_ERR NUR_Function_AddInstructionBefore(NUR_Function* function, uint32_t opcode,
                                                  uint32_t resultTypeId, NUR_Inst* reference,
                                                  uint32_t keepBlock, NUR_Inst** outInst);

/* ---- an instruction's operands; what a slot held is released */

TZC_API void NUR_Inst_SetSource(NUR_Inst* inst, uint32_t index, NUR_Operand* operand);
TZC_API void NUR_Inst_SetDest(NUR_Inst* inst, NUR_Operand* operand);
TZC_API void NUR_Inst_SetSrcNum(NUR_Inst* inst, uint32_t count);
TZC_API void NUR_Inst_FreeSource(NUR_Inst* inst, uint32_t index);
TZC_API void NUR_Inst_FreeDest(NUR_Inst* inst);
/* Gives the instruction `count` zeroed machine instructions, and its pc when withIndex is set. */
TZC_API TZC_ERR NUR_Inst_AllocMCInsts(NUR_Inst* inst, NUR_Shader* shader, uint32_t count,
                                      uint32_t index, uint32_t withIndex);

TZC_API TZC_ERR NUR_Function_NewOperand(NUR_Function* function, NUR_Operand** outOperand);
TZC_API TZC_ERR NUR_Function_FreeOperand(NUR_Function* function, NUR_Operand* operand);
TZC_API TZC_ERR NUR_Function_NewParameters(NUR_Function* function, uint32_t count,
                                           NUR_Parameters** outList);
TZC_API TZC_ERR NUR_Function_FreeParameters(NUR_Function* function, NUR_Parameters* list);
TZC_API TZC_ERR NUR_Function_FreeOperandList(NUR_Function* function, NUR_OperandLink* first);
TZC_API TZC_ERR NUR_Function_NewPhiOperandArray(NUR_Function* function, uint32_t count,
                                                NUR_PhiOperandArray** outArray);
TZC_API TZC_ERR NUR_Function_FreePhiOperandArray(NUR_Function* function,
                                                 NUR_PhiOperandArray* array);
TZC_API TZC_ERR NUR_Function_AddPhiOperandArrayForInst(NUR_Function* function, NUR_Inst* phi,
                                                       uint32_t count);

/* ---- links, through which a label knows the jumps that target it */

TZC_API TZC_ERR NUR_Function_NewLink(NUR_Function* function, NUR_Link** outCell);
TZC_API TZC_ERR NUR_Function_FreeLink(NUR_Function* function, NUR_Link* cell);
TZC_API void NUR_Link_AddLink(NUR_Link** list, NUR_Link* cell);
/* The cell that is unlinked is the caller's to free; null when there is none. */
TZC_API NUR_Link* NUR_Link_RemoveLink(NUR_Link** list, const void* reference);
TZC_API uint32_t NUR_Link_Count(const NUR_Link* list);
TZC_API uint32_t NUR_Link_Contains(const NUR_Link* list, const void* reference);
TZC_API TZC_ERR NUR_Label_Clear(NUR_Function* function, NUR_Label* label);
/* Enters every jump in the list of its target. Once only, when the function has all its jumps. */
TZC_API TZC_ERR NUR_Function_BuildLabelReferrers(NUR_Function* function);

/* ---- taking instructions out; Delete releases them too. Labels, jump lists and block bounds are
 * kept right. Move puts `inst` in front of `before`. The CheckBB forms store 1 through outEmptied
 * (or null) when that empties a block. */

TZC_API TZC_ERR NUR_Function_RemoveInstruction(NUR_Function* function, NUR_Inst* inst);
TZC_API TZC_ERR NUR_Function_DeleteInstruction(NUR_Function* function, NUR_Inst* inst);
TZC_API TZC_ERR NUR_Function_MoveInstructionBefore(NUR_Function* function, NUR_Inst* before,
                                                   NUR_Inst* inst);
TZC_API TZC_ERR NUR_Function_RemoveInstructionCheckBB(NUR_Function* function, NUR_Inst* inst,
                                                      uint32_t* outEmptied);
TZC_API TZC_ERR NUR_Function_DeleteInstructionCheckBB(NUR_Function* function, NUR_Inst* inst,
                                                      uint32_t* outEmptied);
TZC_API TZC_ERR NUR_Function_MoveInstructionBeforeCheckBB(NUR_Function* function, NUR_Inst* before,
                                                          NUR_Inst* inst, uint32_t* outEmptied);
TZC_API TZC_ERR NUR_Function_ChangeInstToNop(NUR_Function* function, NUR_Inst* inst);

/* ---- questions to an instruction */

/* 5 when the operand is not among the sources. */
TZC_API uint32_t NUR_Inst_GetSourceIndex(const NUR_Inst* inst, const NUR_Operand* operand);
TZC_API NUR_Function* NUR_Inst_GetCallee(const NUR_Inst* call);
TZC_API NUR_Inst* NUR_Inst_GetBranchTargetInst(const NUR_Inst* jump);
TZC_API struct TZC_BASIC_BLOCK* NUR_Inst_GetBranchTargetBB(const NUR_Inst* jump);
TZC_API uint32_t NUR_Inst_IsBarrier(const NUR_Inst* inst);
/* Whether each channel of the result comes from the same channel of the sources. */
TZC_API uint32_t NUR_Inst_IsComponentwise(const NUR_Inst* inst);
/* Whether part of the destination keeps its value. */
TZC_API uint32_t NUR_Inst_IsPartialDestWrite(const NUR_Inst* inst);
/* Whether a store takes its data from elsewhere than a temporary register: a number, a uniform, or
 * what an index chooses. */
TZC_API uint32_t NUR_Inst_StoreDataIsNonTemp(const NUR_Inst* inst);

/* ---- walks over operands */

typedef enum NUR_OperandIteratorMode {
    NUR_ITERATE_ARRAYS = 0x1,     /* the base and the indices of an array operand */
    NUR_ITERATE_TEXLD = 0x2,      /* the modifiers of a texture load */
    NUR_ITERATE_PARAMETERS = 0x4, /* the arguments of a list */
    NUR_ITERATE_ALL = 0x7,
} NUR_OperandIteratorMode;

typedef struct NUR_SrcOperandIterator {
    NUR_Inst* inst;
    uint32_t mode;  /* NUR_OperandIteratorMode */
    uint32_t state; /* 0 at a source, 1 inside it, 3 in the indices of an array; never 2 */
    uint32_t sourceIndex;
    uint32_t subIndex;
    NUR_OperandLink* cursor;
    uint32_t skipUndefined;
} NUR_SrcOperandIterator;

/* The destination first, then the sources. */
typedef struct NUR_OperandIterator {
    NUR_SrcOperandIterator sources;
    uint32_t position; /* of a sub-operand: its slot or argument; else 7 */
    uint32_t isDest;
    uint32_t skipUndefined;
    uint32_t step; /* at 1 the first source comes next, from 2 on another */
} NUR_OperandIterator;

TZC_API void NUR_SrcOperandIterator_Init(NUR_Inst* inst, NUR_SrcOperandIterator* iterator);
TZC_API void NUR_SrcOperandIterator_InitWithMode(NUR_Inst* inst, NUR_SrcOperandIterator* iterator,
                                                 uint32_t mode, uint32_t skipUndefined);
TZC_API void NUR_SrcOperandIterator_Reset(NUR_SrcOperandIterator* iterator);
/* The first source as it is; Next opens and skips as the mode says. */
TZC_API NUR_Operand* NUR_SrcOperandIterator_First(NUR_SrcOperandIterator* iterator);
TZC_API NUR_Operand* NUR_SrcOperandIterator_Next(NUR_SrcOperandIterator* iterator);
TZC_API void NUR_OperandIterator_Init(NUR_Inst* inst, NUR_OperandIterator* iterator, uint32_t mode,
                                      uint32_t skipUndefined);
TZC_API NUR_Operand* NUR_OperandIterator_First(NUR_OperandIterator* iterator);
TZC_API NUR_Operand* NUR_OperandIterator_Next(NUR_OperandIterator* iterator);

TZC_END_DECLS

#endif
