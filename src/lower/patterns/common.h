// Callbacks that several families between the middle and the machine level use.
#pragma once

#include "lower/engine/notation.h"
#include "lower/patterns/callbacks.h"
#include "lower/patterns/lists.h"

namespace tzc {

// ---------------------------------------------------------------- conditions

// Whether the application takes the sine of large angles.
bool needsPreciseAngles(PatternContext*, NUR_Inst*);
bool inVgShader(PatternContext*, NUR_Inst*);
// Whether registers are allocated here, and not by the legacy code generator.
bool allocatesRegisters(PatternContext*, NUR_Inst*);
// Whether this instruction, which reads the first one's result, can compute that anew from the
// first one's sources, in all channels that it writes.
bool canRecomputeFirst(PatternContext*, NUR_Inst*);
// Whether this instruction reads the first one's destination only in channels that the first one
// writes.
bool readsOnlyFirstResult(PatternContext*, NUR_Inst*);
// Whether the condition also holds when a compared value is not a number.
bool isUnordered(PatternContext*, NUR_Inst*);

bool isHelperInvocation(const NUR_Operand* operand);
// Whether a SET.eq compares gl_HelperInvocation with true.
bool asksForHelperInvocation(PatternContext*, NUR_Inst* inst);

// The type of the symbol behind an operand that names an image, or an element of an array of them.
uint32_t imageTypeOf(const NUR_Shader* shader, const NUR_Operand* image);
template <uint32_t typeFlags>
bool imageHas(PatternContext* context, NUR_Inst* inst) {
    return typeInfo(imageTypeOf(context->shader, inst->src[0])).flags & typeFlags;
}

// ---------------------------------------------------------------- actions

// The destination gets components like the operand's, one for each channel that it writes.
void typeDestLikeThis(PatternContext*, NUR_Inst*, NUR_Operand*);
void dropModifiers(PatternContext*, NUR_Inst*, NUR_Operand*);
// The source, whose values lie from x on, gives them to the written channels in turn.
void spreadOverDest(PatternContext*, NUR_Inst*, NUR_Operand*);
// Marks a SWIZZLE as writing its whole destination, of whose old value nothing is left then.
void markFullWrite(PatternContext*, NUR_Inst*, NUR_Operand*);

// A temporary that takes the whole register.
template <uint32_t typeId>
void setWholeType(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId = typeId;
    operand->swizzle = NUR_ENABLE_XYZW;
}

// The instruction's condition no longer holds when a compared value is not a number.
void dropUnordered(PatternContext*, NUR_Inst*, NUR_Operand*);

}  // namespace tzc
