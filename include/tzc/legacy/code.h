/* Writing and editing the code of a legacy shader.
 *
 * An AddOpcode call opens an instruction and up to two AddSource calls fill it; whatever comes next
 * closes it. Jumps and calls name labels until ztSHADER_Pack puts instructions in their place.
 *
 * The front end numbers the labels of its jumps: any number below ztLOWEST_FUNCTION_LABEL will do,
 * and ztSHADER_AddLabel says where it lies, before or behind the jumps to it. The label of a
 * function is the `label` that ztSHADER_AddFunction gives it. */
#ifndef TZC_LEGACY_CODE_H
#define TZC_LEGACY_CODE_H

#include "tzc/legacy/function.h"
#include "tzc/legacy/instruction.h"
#include "tzc/legacy/io.h"

TZC_BEGIN_DECLS

/* ztSHADER.instructionState: what the instruction at lastInstruction has so far. */
typedef enum ztBUILD_STATE {
    ztBUILD_NOTHING = 0,
    ztBUILD_OPCODE = 1,
    ztBUILD_SOURCE0 = 2,
} ztBUILD_STATE;

#define ztLABEL_UNDEFINED 0xffffffffu
#define ztLOWEST_FUNCTION_LABEL 0x80000000u

typedef struct ztLABEL_USER {
    struct ztLABEL_USER* next;
    uint32_t index; /* of a JMP or CALL */
} ztLABEL_USER;

typedef struct ztLABEL {
    struct ztLABEL* next;
    uint32_t id;
    uint32_t defined; /* an instruction, or ztLABEL_UNDEFINED */
    ztLABEL_USER* users;
    ztFUNCTION* function; /* that starts here */
} ztLABEL;

/* A node of a list that has one at most for each index. */
typedef struct ztINDEX_LIST {
    struct ztINDEX_LIST* next;
    uint32_t index; /* an instruction or a temp */
    uint32_t data[2];
} ztINDEX_LIST;

/* The value of a load-time constant. */
typedef struct ztOPT_LTC_VALUE {
    uint32_t enable;     /* the components that are known */
    uint32_t sourceWord; /* the first word of the ztSL_SOURCE that it was worked out from */
    uint32_t format;
    int32_t index; /* of the expression; -1 when it cannot be computed */
    union {
        uint32_t bits;
        uint64_t slot;
    } value[4];
} ztOPT_LTC_VALUE;

/* All of these open one instruction; the names say what may be given besides. Those with
 * WithPrecision do the same as those without, and are there because front ends call both. A JMP or
 * CALL needs a label, so only the last three take it. Without a shader all that builds one answers
 * ztSTATUS_INVALID_ARGUMENT, and says nothing.
 *
 * Here and below, `format` is a ztSL_FORMAT such as ztSL_INT, and no ztTYPE: ztTYPE_INT is 11, as
 * ztSL_UNORM8 is. The `type` of a temp, uniform, input or output is a ztTYPE. */
TZC_API ztSTATUS ztSHADER_AddOpcode(ztSHADER* shader, uint32_t opcode, uint32_t temp,
                                    uint32_t enable, uint32_t format, uint32_t precision,
                                    uint32_t srcLoc);
TZC_API ztSTATUS ztSHADER_AddOpcode2(ztSHADER* shader, uint32_t opcode, uint32_t condition,
                                     uint32_t temp, uint32_t enable, uint32_t format,
                                     uint32_t precision, uint32_t srcLoc);
TZC_API ztSTATUS ztSHADER_AddOpcodeIndexed(ztSHADER* shader, uint32_t opcode, uint32_t temp,
                                           uint32_t enable, uint32_t indexMode, uint32_t indexReg,
                                           uint32_t format, uint32_t precision, uint32_t srcLoc);
TZC_API ztSTATUS ztSHADER_AddOpcodeIndexedWithPrecision(ztSHADER* shader, uint32_t opcode,
                                                        uint32_t temp, uint32_t enable,
                                                        uint32_t indexMode, uint32_t indexReg,
                                                        uint32_t format, uint32_t precision,
                                                        uint32_t srcLoc);
TZC_API ztSTATUS ztSHADER_AddOpcodeConditionIndexed(ztSHADER* shader, uint32_t opcode,
                                                    uint32_t condition, uint32_t temp,
                                                    uint32_t enable, uint32_t indexMode,
                                                    uint32_t indexReg, uint32_t format,
                                                    uint32_t precision, uint32_t srcLoc);
TZC_API ztSTATUS ztSHADER_AddOpcodeConditionIndexedWithPrecision(
    ztSHADER* shader, uint32_t opcode, uint32_t condition, uint32_t temp, uint32_t enable,
    uint32_t indexMode, uint32_t indexReg, uint32_t format, uint32_t precision, uint32_t srcLoc);
/* For JMP and CALL the target is a label, for JMP_ANY an instruction, for KILL 0. The two sources
 * that are compared follow. */
TZC_API ztSTATUS ztSHADER_AddOpcodeConditional(ztSHADER* shader, uint32_t opcode,
                                               uint32_t condition, uint32_t target,
                                               uint32_t srcLoc);
TZC_API ztSTATUS ztSHADER_AddOpcodeConditionalFormatted(ztSHADER* shader, uint32_t opcode,
                                                        uint32_t condition, uint32_t format,
                                                        uint32_t target, uint32_t srcLoc);
/* Here a CALL may also name the first instruction of a function. */
TZC_API ztSTATUS ztSHADER_AddOpcodeConditionalFormattedEnable(ztSHADER* shader, uint32_t opcode,
                                                              uint32_t condition, uint32_t format,
                                                              uint32_t enable, uint32_t target,
                                                              uint32_t srcLoc);

/* Without an open instruction a source is invalid data. An offset counts registers, as the
 * columns of a matrix do; beside an index register only its low two bits are kept. */
TZC_API ztSTATUS ztSHADER_AddSource(ztSHADER* shader, uint32_t kind, uint32_t index,
                                    uint32_t swizzle, uint32_t format, uint32_t precision);
TZC_API ztSTATUS ztSHADER_AddSourceIndexed(ztSHADER* shader, uint32_t kind, uint32_t index,
                                           uint32_t swizzle, uint32_t indexMode, uint32_t indexReg,
                                           uint32_t format, uint32_t precision);
TZC_API ztSTATUS ztSHADER_AddSourceIndexedWithPrecision(ztSHADER* shader, uint32_t kind,
                                                        uint32_t index, uint32_t swizzle,
                                                        uint32_t indexMode, uint32_t indexReg,
                                                        uint32_t format, uint32_t precision);

/* What a shorter name leaves out is this: no index, the float format, and the precision that the
 * attribute or uniform has. */
TZC_API ztSTATUS ztSHADER_AddSourceAttribute(ztSHADER* shader, const ztATTRIBUTE* attribute,
                                             uint32_t swizzle, uint32_t offset);
TZC_API ztSTATUS ztSHADER_AddSourceAttributeFormatted(ztSHADER* shader,
                                                      const ztATTRIBUTE* attribute,
                                                      uint32_t swizzle, uint32_t offset,
                                                      uint32_t format);
TZC_API ztSTATUS ztSHADER_AddSourceAttributeIndexed(ztSHADER* shader, const ztATTRIBUTE* attribute,
                                                    uint32_t swizzle, uint32_t offset,
                                                    uint32_t indexMode, uint32_t indexReg);
TZC_API ztSTATUS ztSHADER_AddSourceAttributeIndexedFormatted(ztSHADER* shader,
                                                             const ztATTRIBUTE* attribute,
                                                             uint32_t swizzle, uint32_t offset,
                                                             uint32_t indexMode, uint32_t indexReg,
                                                             uint32_t format);
TZC_API ztSTATUS ztSHADER_AddSourceAttributeIndexedFormattedWithPrecision(
    ztSHADER* shader, const ztATTRIBUTE* attribute, uint32_t swizzle, uint32_t offset,
    uint32_t indexMode, uint32_t indexReg, uint32_t format, uint32_t precision);
TZC_API ztSTATUS ztSHADER_AddSourceOutputIndexedFormattedWithPrecision(
    ztSHADER* shader, const ztOUTPUT* output, uint32_t swizzle, uint32_t offset, uint32_t indexMode,
    uint32_t indexReg, uint32_t format, uint32_t precision);

TZC_API ztSTATUS ztSHADER_AddSourceUniform(ztSHADER* shader, ztUNIFORM* uniform, uint32_t swizzle,
                                           uint32_t offset);
TZC_API ztSTATUS ztSHADER_AddSourceUniformFormatted(ztSHADER* shader, ztUNIFORM* uniform,
                                                    uint32_t swizzle, uint32_t offset,
                                                    uint32_t format);
TZC_API ztSTATUS ztSHADER_AddSourceUniformIndexed(ztSHADER* shader, ztUNIFORM* uniform,
                                                  uint32_t swizzle, uint32_t offset,
                                                  uint32_t indexMode, uint32_t indexReg);
TZC_API ztSTATUS ztSHADER_AddSourceUniformIndexedFormatted(ztSHADER* shader, ztUNIFORM* uniform,
                                                           uint32_t swizzle, uint32_t offset,
                                                           uint32_t indexMode, uint32_t indexReg,
                                                           uint32_t format);
/* The two frontEndBits are only carried along. */
TZC_API ztSTATUS ztSHADER_AddSourceUniformIndexedFormattedWithPrecision(
    ztSHADER* shader, ztUNIFORM* uniform, uint32_t swizzle, uint32_t offset, uint32_t indexMode,
    uint32_t frontEndBits, uint32_t indexReg, uint32_t format, uint32_t precision);

/* Only as the first source. The sampler number is in the index register, or is indexReg itself. */
TZC_API ztSTATUS ztSHADER_AddSourceSamplerIndexed(ztSHADER* shader, uint32_t swizzle,
                                                  uint32_t indexMode, uint32_t indexReg);
TZC_API ztSTATUS ztSHADER_AddSourceSamplerIndexedFormatted(ztSHADER* shader, uint32_t swizzle,
                                                           uint32_t indexMode, uint32_t indexReg,
                                                           uint32_t format);
TZC_API ztSTATUS ztSHADER_AddSourceSamplerIndexedFormattedWithPrecision(
    ztSHADER* shader, uint32_t swizzle, uint32_t indexMode, uint32_t indexReg, uint32_t format,
    uint32_t precision);

/* The value has 32 bits, or 64 for the two long formats, of which 48 are kept. */
TZC_API ztSTATUS ztSHADER_AddSourceConstant(ztSHADER* shader, float value);
TZC_API ztSTATUS ztSHADER_AddSourceConstantFormatted(ztSHADER* shader, const void* value,
                                                     uint32_t format);
TZC_API ztSTATUS ztSHADER_AddSourceConstantFormattedWithPrecision(ztSHADER* shader,
                                                                  const void* value,
                                                                  uint32_t format,
                                                                  uint32_t precision);

/* Right behind the AddOpcode call; later they go to the next instruction. */
TZC_API ztSTATUS ztSHADER_AddRoundingMode(ztSHADER* shader, uint32_t rounding);
TZC_API ztSTATUS ztSHADER_AddSaturation(ztSHADER* shader, uint32_t saturate);
/* Of the open instruction, else of the last one. */
TZC_API ztSTATUS ztSHADER_UpdateResOpType(ztSHADER* shader, uint32_t type);
TZC_API ztSTATUS ztSHADER_UpdateTargetPacked(ztSHADER* shader, uint32_t count);
/* Right behind the source. The first is number 1. */
TZC_API ztSTATUS ztSHADER_UpdateSourcePacked(ztSHADER* shader, uint32_t source, uint32_t count);

TZC_API ztSTATUS ztSHADER_AddLabel(ztSHADER* shader, uint32_t id);
TZC_API uint32_t ztSHADER_FindLabel(const ztSHADER* shader, uint32_t id, ztLABEL** label);
/* An id above all labels but those of functions. */
TZC_API uint32_t ztSHADER_FindNextUsedLabelId(const ztSHADER* shader);

/* The first of so many new temps in a row; never temp 0. The type does not count: a matrix needs a
 * temp for each column. */
TZC_API uint32_t ztSHADER_NewTempRegs(ztSHADER* shader, uint32_t count, uint32_t type);
/* Trims the code and empties the label table, as a link does where nobody has. A jump needs its
 * label; a call may do without. */
TZC_API ztSTATUS ztSHADER_Pack(ztSHADER* shader);
/* Multiplies the first dimension of uniforms and variables by the others, as a link does too. */
TZC_API ztSTATUS ztSHADER_ExpandArraysOfArrays(ztSHADER* shader);

/* The flags say whether jumps to the instruction, and calls of a function that starts with it, come
 * to the new ones. Those of a kernel always do. */
TZC_API ztSTATUS ztSHADER_InsertNOP2BeforeCode(ztSHADER* shader, int32_t index, int32_t count,
                                               uint32_t jumpsEnter, uint32_t callsEnter);
/* Leaves NOPs behind. Jumps into the moved code follow it. */
TZC_API ztSTATUS ztSHADER_MoveCodeListBeforeCode(ztSHADER* shader, uint32_t destination,
                                                 uint32_t first, uint32_t last);

/* An index that is in the list keeps its data. The searches answer 1 or 0; `node` may be null. */
TZC_API ztSTATUS ztSHADER_InsertList(ztSHADER* shader, ztINDEX_LIST** list, uint32_t index,
                                     uint32_t data0, uint32_t data1);
TZC_API ztSTATUS ztSHADER_UpdateList(ztSHADER* shader, ztINDEX_LIST* list, uint32_t index,
                                     uint32_t newIndex);
TZC_API ztSTATUS ztSHADER_DeleteList(ztSHADER* shader, ztINDEX_LIST** list, uint32_t index);
TZC_API uint32_t ztSHADER_FindList(const ztSHADER* shader, ztINDEX_LIST* list, uint32_t index,
                                   ztINDEX_LIST** node);
TZC_API uint32_t ztSHADER_FindListByData(const ztSHADER* shader, ztINDEX_LIST* list, uint32_t data0,
                                         uint32_t data1, ztINDEX_LIST** node);
/* The uniform that gets the value of a load-time expression, or -1. */
TZC_API int32_t ztSHADER_GetLtcCodeUniformIndex(const ztSHADER* shader, uint32_t expression);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(ztOPT_LTC_VALUE) == 48 && offsetof(ztOPT_LTC_VALUE, value) == 16);
static_assert(sizeof(ztINDEX_LIST) == 24);
#endif

#endif
