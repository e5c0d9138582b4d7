// Predicates and actions of the patterns that lead from the high to the middle level.
#pragma once

#include "lower/engine/notation.h"
#include "lower/patterns/callbacks.h"
#include "nur/emitter.h"
#include "nur/refusal.h"

namespace tzc {

// ---- the arguments of an INTRINSIC

inline NUR_Operand* argumentOf(const NUR_Inst* call, uint32_t index) {
    // Null if the call has no list or a shorter one. The kind is tested first, as only an operand
    // of that kind has parameters to count.
    const NUR_Operand* list = call->src[1];
    const bool isThere = list->kind == NUR_OPND_PARAMETERS && index < list->parameters->count;
    return isThere ? list->parameters->args[index] : nullptr;
}
template <uint32_t index, OperandTest... tests>
bool argumentIs(PatternContext*, NUR_Inst* call) {
    // A missing argument fails before any test sees it. Without tests the fold is true, so
    // argumentIs<2> asks only whether there is a third argument.
    return argumentOf(call, index) && (tests(argumentOf(call, index)) && ...);
}
template <uint32_t index>
void takeArgument(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    // The arguments are those of the matched call, as the instruction being made has no such list.
    const NUR_Operand* argument = argumentOf(context->matched, index);
    if (argument) return NUR_Operand_Copy(operand, argument);
    // fillSlots() runs this twice for a source without a reference, and the second run must not
    // refuse again.
    if (context->error) return;
    check(context, TZC_REFUSE(TZC_ERR_INVALID_DATA, "%s in the %s stage has no argument %u",
                              nameOf(context->matched), stageName(context->shader), index));
}

// ---- channels of a coordinate

template <uint32_t count>
void readLeading(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = NUR_Swizzle_GenSwizzleByComponentCount(count);
    // The component is taken from the old type before that is replaced: with a count of 2, a
    // vector of four floats becomes one of two.
    operand->typeId = vectorType(componentOf(operand), count);
}
template <uint32_t enable>
inline constexpr auto writeFloatTo = onDest<setEnable<enable>, setType<NUR_TYPE_FLOAT>>;
template <uint32_t enable>
inline constexpr auto writeIntTo = onDest<setEnable<enable>, setType<NUR_TYPE_INT>, makeHighp>;

// Gradients have two components. Those of a 1D texture get a y of 0.
inline void flattenGradients(PatternContext* context, NUR_Inst* inst, NUR_Operand* modifiers) {
    if (modifiers->kind != NUR_OPND_TEXLD) return;
    Emitter code = Emitter::before(inst);
    for (NUR_Operand* gradient : {modifiers->texld[NUR_TEXLD_DX], modifiers->texld[NUR_TEXLD_DY]}) {
        if (!gradient) continue;
        // A gradient g becomes (g.x, 0) in a register of its own, so whatever g names keeps its
        // value. The moves stand before inst, which reads them.
        const Value flat = code.newRegister(NUR_TYPE_FLOAT_X2);
        code.into(flat.x().as(NUR_TYPE_FLOAT)).mov(Value(gradient).x().as(NUR_TYPE_FLOAT));
        code.into(flat.y().as(NUR_TYPE_FLOAT)).mov(0.0f);
        if (code.last()) flat.storeIn(gradient);
    }
    check(context, code.finish());
}

}  // namespace tzc
