// The binary form of a shader, in which a driver keeps compiled shaders. Loading trusts nothing:
// what does not fit together gives a code.
//
// io.h shows how a record is described, once for both directions; whoever changes one does it
// there. The functions here that save or load a single piece go by the same descriptions. They are
// mostly known outside this source, and few have a caller in it.
#pragma once

#include "support/io_buffer.h"
#include "support/list.h"
#include "tzc/nur/nur.h"

// One save or one load.
struct TZC_NUR_SHADER_IO {
    TZC_IO_BUFFER* buffer;
    NUR_Shader* shader;
    TZC_UNI_LIST pendingSymbols;   // of NUR_PendingSymbol
    TZC_UNI_LIST pendingBlocks;    // of NUR_PendingBlock
    TZC_UNI_LIST pendingOperands;  // loaded; their symbol is one of another function
    const NUR_Function* function;  // the one being saved
    TZC_IO_BUFFER ownBuffer;       // of tzcNUR_SaveShaderToNewBuffer
};

// How a load reports that the binary is another version's or another chip's.
enum NUR_LoadMessageMode : uint32_t {
    NUR_LOAD_INFO = 0,  // only when the options ask for the optimizer's messages
    NUR_LOAD_WARN = 1,
    NUR_LOAD_ERROR = 2,
};

// A local symbol whose function may not be there yet.
struct NUR_PendingSymbol {
    TZC_UNI_LIST_NODE links;
    NUR_Symbol* symbol;
    uint32_t functionId;  // of its function's symbol
};

// A uniform block whose members may not be there yet.
struct NUR_PendingBlock {
    TZC_UNI_LIST_NODE links;
    NUR_UniformBlock* block;
    const uint32_t* memberIds;  // of their symbols
};

extern "C" {

// Saves or loads one entry of a table. `block` is the number of the table's block that it lies in.
using NUR_EntryWriter = TZC_ERR(TZC_NUR_SHADER_IO* io, const void* entry);
using NUR_EntryReader = TZC_ERR(TZC_NUR_SHADER_IO* io, void* entry, uint32_t block);
// Saves or loads one element of a list. `offset` is its place in the list, in bytes.
using NUR_ElementWriter = TZC_ERR(TZC_NUR_SHADER_IO* io, const void* element, uint32_t offset);
using NUR_ElementReader = TZC_ERR(TZC_NUR_SHADER_IO* io, void* element, uint32_t offset);

TZC_ERR tzcNUR_InitShaderIO(TZC_NUR_SHADER_IO* io);
// The buffer stays: whoever gave it, or asked for a new one, has it.
TZC_ERR tzcNUR_FinalizeShaderIO(TZC_NUR_SHADER_IO* io);
// By which a file says what layout its records have.
uint32_t tzcNUR_ComputeLayoutSignature();

// ---- saving

uint32_t tzcNUR_SaveGetInitialBufferSize(const NUR_Shader* shader);
// With sizeQuery the buffer only counts.
TZC_ERR tzcNUR_SaveInitBuffer(TZC_NUR_SHADER_IO* io, TZC_IO_BUFFER* buffer,
                              const NUR_Shader* shader, uint32_t initialSize, uint32_t sizeQuery);
TZC_ERR tzcNUR_SaveShader(TZC_NUR_SHADER_IO* io, const NUR_Shader* shader);
// The binary is io->buffer->data, io->buffer->position bytes long, and the caller's to free.
TZC_ERR tzcNUR_SaveShaderToNewBuffer(const NUR_Shader* shader, TZC_NUR_SHADER_IO* io);
// TZC_ERR_TOO_SHORT when the binary is longer than `size`.
TZC_ERR tzcNUR_SaveShaderToBuffer(const NUR_Shader* shader, void* data, uint32_t size);
TZC_ERR tzcNUR_SaveQueryShaderSize(const NUR_Shader* shader, uint32_t* outSize);

TZC_ERR tzcNUR_SaveInt(TZC_NUR_SHADER_IO* io, int32_t value);
TZC_ERR tzcNUR_SaveUint(TZC_NUR_SHADER_IO* io, uint32_t value);
TZC_ERR tzcNUR_SaveShort(TZC_NUR_SHADER_IO* io, int16_t value);
TZC_ERR tzcNUR_SaveUshort(TZC_NUR_SHADER_IO* io, uint16_t value);
TZC_ERR tzcNUR_SaveFloat(TZC_NUR_SHADER_IO* io, float value);
TZC_ERR tzcNUR_SaveChar(TZC_NUR_SHADER_IO* io, uint8_t value);
TZC_ERR tzcNUR_SaveBlock(TZC_NUR_SHADER_IO* io, const void* source, uint32_t length);
// Grows the buffer early; a caller's area cannot grow and stays as it is.
TZC_ERR tzcNUR_SaveReserve(TZC_NUR_SHADER_IO* io, uint64_t size);

TZC_ERR tzcNUR_SaveIdList(TZC_NUR_SHADER_IO* io, const NUR_IdList* list);
TZC_ERR tzcNUR_SaveValueList(TZC_NUR_SHADER_IO* io, const NUR_ValueList* list,
                             NUR_ElementWriter* elementWriter);
TZC_ERR tzcNUR_SaveBlockTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table,
                              NUR_EntryWriter* entryWriter, uint32_t firstId);
TZC_ERR tzcNUR_SaveHashIndex(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_SaveStringTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_SaveTypeTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_SaveConstTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_SaveSymbolTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_SaveLabelTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_SaveOperandTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_SaveType(TZC_NUR_SHADER_IO* io, const NUR_Type* type);
TZC_ERR tzcNUR_SaveConst(TZC_NUR_SHADER_IO* io, const NUR_Const* constant);
TZC_ERR tzcNUR_SaveSymbol(TZC_NUR_SHADER_IO* io, const NUR_Symbol* symbol);
TZC_ERR tzcNUR_SaveLabelEntry(TZC_NUR_SHADER_IO* io, const NUR_Label* label);
TZC_ERR tzcNUR_SaveOperand(TZC_NUR_SHADER_IO* io, const NUR_Operand* operand);
TZC_ERR tzcNUR_SaveUniformRecord(TZC_NUR_SHADER_IO* io, const NUR_Uniform* uniform);
TZC_ERR tzcNUR_SaveUboRecord(TZC_NUR_SHADER_IO* io, const NUR_UniformBlock* block);
TZC_ERR tzcNUR_SaveSboRecord(TZC_NUR_SHADER_IO* io, const NUR_StorageBlock* block);
TZC_ERR tzcNUR_SaveIoBlockRecord(TZC_NUR_SHADER_IO* io, const NUR_IoBlock* block);
TZC_ERR tzcNUR_SaveParameters(TZC_NUR_SHADER_IO* io, const NUR_Parameters* list);
TZC_ERR tzcNUR_SaveLinkList(TZC_NUR_SHADER_IO* io, const NUR_OperandLink* firstCell);
TZC_ERR tzcNUR_SavePhiOperandArray(TZC_NUR_SHADER_IO* io, const NUR_PhiOperandArray* array);
TZC_ERR tzcNUR_SaveInstruction(TZC_NUR_SHADER_IO* io, const NUR_Inst* inst);
TZC_ERR tzcNUR_SaveInstructionList(TZC_NUR_SHADER_IO* io, const NUR_Function* function);
TZC_ERR tzcNUR_SaveFunctionExtraRecord(TZC_NUR_SHADER_IO* io, const NUR_KernelInfo* record);
TZC_ERR tzcNUR_SaveFunction(TZC_NUR_SHADER_IO* io, const NUR_Function* function);
// The transform feedback, and one element of its list of registers.
TZC_ERR tzcNUR_SaveIdListRecord(TZC_NUR_SHADER_IO* io, const NUR_TransformFeedbackInfo* record);
TZC_ERR tzcNUR_SaveIdListRecordEntry(TZC_NUR_SHADER_IO* io, const void* entry, uint32_t offset);

// ---- loading. TZC_ERR_INVALID_DATA for what is no shader binary, TZC_ERR_VERSION_MISMATCH for one
// of another version or chip, TZC_ERR_TOO_SHORT for a damaged one. After a failure the shader is
// only good to be destroyed.

// The shader is freshly constructed, of any kind.
TZC_ERR tzcNUR_LoadShaderFromBuffer(NUR_Shader* shader, TZC_NUR_SHADER_IO* io, uint32_t mode);
TZC_ERR tzcNUR_LoadShader(TZC_NUR_SHADER_IO* io, NUR_Shader* shader, uint32_t mode);
// Frees the buffer's memory; without `release` it does nothing.
void tzcNUR_LoadReleaseBuffer(TZC_NUR_SHADER_IO* io, uint32_t release);
// Lists a local symbol, which has no owner until then.
TZC_ERR tzcNUR_PostponeOwner(TZC_MM* mm, TZC_UNI_LIST* pendingSymbols, NUR_Symbol* symbol,
                             uint32_t functionId);
// Gives the listed symbols their owner, and empties the list.
TZC_ERR tzcNUR_LoadFixupFuncScopeSymbols(NUR_Shader* shader, TZC_UNI_LIST* pendingSymbols);

TZC_ERR tzcNUR_LoadInt(TZC_NUR_SHADER_IO* io, int32_t* value);
TZC_ERR tzcNUR_LoadUint(TZC_NUR_SHADER_IO* io, uint32_t* value);
TZC_ERR tzcNUR_LoadShort(TZC_NUR_SHADER_IO* io, int16_t* value);
TZC_ERR tzcNUR_LoadUshort(TZC_NUR_SHADER_IO* io, uint16_t* value);
TZC_ERR tzcNUR_LoadFloat(TZC_NUR_SHADER_IO* io, float* value);
TZC_ERR tzcNUR_LoadChar(TZC_NUR_SHADER_IO* io, uint8_t* value);
TZC_ERR tzcNUR_LoadBlock(TZC_NUR_SHADER_IO* io, void* destination, uint32_t length);
// TZC_ERR_TOO_SHORT when fewer than `size` bytes are left.
TZC_ERR tzcNUR_LoadCheckRemaining(TZC_NUR_SHADER_IO* io, uint64_t size);

TZC_ERR tzcNUR_LoadIdList(TZC_NUR_SHADER_IO* io, NUR_IdList* list);
// With `allocate` the slot receives a new list, or null.
TZC_ERR tzcNUR_LoadIdListEx(TZC_NUR_SHADER_IO* io, NUR_IdList** slot, uint32_t allocate);
// Fills the list in the slot, whose elementSize the file must have too, or a new one.
TZC_ERR tzcNUR_LoadValueList(TZC_NUR_SHADER_IO* io, NUR_ValueList** slot,
                             NUR_ElementReader* entryReader);
TZC_ERR tzcNUR_LoadBlockTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table,
                              NUR_EntryReader* entryReader);
TZC_ERR tzcNUR_LoadStringTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_LoadTypeTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_LoadConstTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_LoadSymbolTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_LoadLabelTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_LoadOperandTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table);
TZC_ERR tzcNUR_LoadType(TZC_NUR_SHADER_IO* io, NUR_Type* type);
TZC_ERR tzcNUR_LoadConst(TZC_NUR_SHADER_IO* io, NUR_Const* constant);
TZC_ERR tzcNUR_LoadSymbol(TZC_NUR_SHADER_IO* io, NUR_Symbol* symbol);
TZC_ERR tzcNUR_LoadLabelEntry(TZC_NUR_SHADER_IO* io, NUR_Label* label);
TZC_ERR tzcNUR_LoadOperand(TZC_NUR_SHADER_IO* io, NUR_Operand* operand);
TZC_ERR tzcNUR_LoadUniformRecord(TZC_NUR_SHADER_IO* io, NUR_Uniform* uniform, uint32_t kind);
TZC_ERR tzcNUR_LoadUboRecord(TZC_NUR_SHADER_IO* io, NUR_UniformBlock* block);
TZC_ERR tzcNUR_LoadSboRecord(TZC_NUR_SHADER_IO* io, NUR_StorageBlock* block);
TZC_ERR tzcNUR_LoadIoBlockRecord(TZC_NUR_SHADER_IO* io, NUR_IoBlock* block);
TZC_ERR tzcNUR_LoadParameters(TZC_NUR_SHADER_IO* io, NUR_Parameters** slot);
TZC_ERR tzcNUR_LoadPhiOperandArray(TZC_NUR_SHADER_IO* io, NUR_PhiOperandArray** slot);
TZC_ERR tzcNUR_LoadInstruction(TZC_NUR_SHADER_IO* io, NUR_Inst* inst);
TZC_ERR tzcNUR_LoadInstructionList(TZC_NUR_SHADER_IO* io, NUR_Function* function);
TZC_ERR tzcNUR_LoadFunctionExtraRecord(TZC_NUR_SHADER_IO* io, NUR_Function* function);
TZC_ERR tzcNUR_LoadFunction(TZC_NUR_SHADER_IO* io, NUR_Function* function);
// The transform feedback, and one element of its list of registers.
TZC_ERR tzcNUR_LoadIdListRecord(TZC_NUR_SHADER_IO* io, NUR_TransformFeedbackInfo* record);
TZC_ERR tzcNUR_LoadIdListRecordEntry(TZC_NUR_SHADER_IO* io, void* entry, uint32_t offset);

}  // extern "C"

namespace tzc {

// A new shader of what the buffer holds. Says nothing of a failure, since the caller may have
// another way to the shader.
ztSTATUS loadShader(TZC_IO_BUFFER* buffer, NUR_Shader** shaderOut);

}  // namespace tzc
