// What the compiler, and no driver, does with a legacy shader as a whole.
#pragma once

#include "tzc/legacy/shader.h"

extern "C" {

// Raises tempRegCount above the temp of an operand's index. Hardware registers from 128 on are
// special ones and do not count.
void ztSHADER_UpdateTempCount(ztSHADER* shader, uint32_t index);
uint32_t ztSHADER_IsRegisterAllocated(const ztSHADER* shader);

// Append so many locations in a row, or so many times -1.
ztSTATUS ztSHADER_AddInputLocations(ztSHADER* shader, int32_t location, uint32_t count);
ztSTATUS ztSHADER_AddOutputLocations(ztSHADER* shader, int32_t location, uint32_t count);

// Builds feedbackInfos and feedbackVertexSize unless they are there.
ztSTATUS ztSHADER_InitTransformFeedbackVaryingInfo(ztSHADER* shader);

// Adds to the record, which the caller has cleared.
ztSTATUS ztSHADER_CollectShaderInfo(const ztSHADER* shader, ztSHADER_INFO* info);
// Which of the three compute ids come first and second among the attributes, as the hints code it.
ztSTATUS ztSHADER_GetComputeIdAttributeOrder(const ztSHADER* shader, uint32_t* order);

// Marks the uniforms that the code uses, and raises usedArraySize to what it reads now. Old marks
// go first; but with ztLINK_VALIDATED the interface is settled, and what the application declared
// keeps them.
ztSTATUS ztSHADER_UpdateUniformUsage(ztSHADER* shader, uint32_t linkFlags);
// The same for one instruction. isLoadTime: it computes a constant when the program is loaded.
// followsGather: a TEXGATHER stands right before it, which makes a texture load gather.
void ztSHADER_MarkInstructionUniformUsage(ztSHADER* shader, const ztSL_INSTRUCTION* inst,
                                          uint32_t isLoadTime, uint32_t followsGather);

// Whether the chip has TZC_HW_FULL_LINKER; the first answer holds for the whole process.
uint32_t ztSHADER_UsesNurCodeGenerator(void);
// Whether it has TZC_HW_KEEP_LOAD_USERS, the feature with number 15.
uint32_t ztHasHWCapsBit15(void);

}  // extern "C"

namespace tzc::sl {

// Releases all that the shader owns, however far it was built. Its type and settings stay.
void cleanUp(ztSHADER* shader);

// "VS", "FS" and so on.
const char* shaderTypeName(uint32_t type);

// Each of these leaves the pointer null.
void freeRecord(ztUNIFORM*& uniform);
void freeRecord(ztVARIABLE*& variable);
// A function or a kernel, with what it does not share with the shader. Its slot and its label are
// the caller's matter.
void freeRoutine(ztSHADER* shader, ztFUNCTION* routine);
void freeList(ztINDEX_LIST*& list);
void freeFeedback(ztSHADER* shader);

}  // namespace tzc::sl
