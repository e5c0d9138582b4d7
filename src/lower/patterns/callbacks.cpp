// The shared callbacks that are more than a line.
#include "lower/patterns/callbacks.h"

#include "config/chip.h"
#include "nur/code/labels.h"
#include "tzc/options.h"

namespace tzc {

// ---------------------------------------------------------------- operations for other callbacks

void _tzcLOWER_SetComponentType(NUR_Operand* operand, uint32_t componentTypeId) {
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    // In a packed type the values are counted by its channels. The lower bound of 1 keeps a type
    // that counts none from asking for a vector of 0.
    const uint32_t count = type.flags & NUR_BUILTIN_PACKED ? type.channels : type.componentCount;
    operand->typeId = vectorType(componentTypeId, std::max(count, 1u));
}

uint32_t _tzcLOWER_GetTexldModifierFlags(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_TEXLD ? operand->texldFlags : 0;
}

bool _tzcLOWER_IsFloatIntMixInFS(const PatternContext* context, const NUR_Operand* a,
                                 const NUR_Operand* b) {
    if (context->shader->kind != NUR_SHADER_FRAGMENT) return false;
    // Float with float and int with bool pass, float with int is a mix. An operand that is neither
    // float, integer nor boolean makes this true beside whatever it meets.
    return !(isFloat(a) && isFloat(b)) && !(isIntOrBool(a) && isIntOrBool(b));
}

void copyShape(const NUR_Operand* from, NUR_Operand* to) {
    if (from->kind == NUR_OPND_PARAMETERS) from = from->parameters->args[0];
    to->typeId = from->typeId;
    // The channels follow from the type alone; the swizzle of `from` is not carried over.
    to->swizzle = leadingChannels(typeInfo(from).channels);
}

void linkJumpAt(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand, uint32_t rowsBack) {
    while (rowsBack--) inst = inst->prev;
    check(context, linkJump(functionOf(inst), inst, operand->label));
}

void toNextRegister(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    check(context, advanceRegister(context->shader, operand, 1));
}

void addAbsModifier(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->modifier |= NUR_SRCMOD_ABS;
    // The absolute value goes on top of a negation already there: for x = 3 that is |-3| = 3,
    // where the other order would give -3.
    if (operand->modifier & NUR_SRCMOD_NEG) operand->modifierOrder = NUR_MODORDER_NEG_FIRST;
}

// ---------------------------------------------------------------- conditions

bool hasFullLinker(PatternContext* context, NUR_Inst*) {
    const TZC_HW_CONFIG* chip = requestOf(context).systemContext->hwConfig;
    return usesFullLinker(chip);
}

bool hasTexldModifier(PatternContext*, NUR_Inst* inst) {
    return inst->src[2]->kind == NUR_OPND_TEXLD;
}

bool isBetweenInts(PatternContext*, NUR_Inst* inst) {
    return isIntOrBool(inst->dest) && isIntOrBool(inst->src[0]);
}

// A modifier at either end counts, since a saturating destination can change the value too.
static bool changesValue(const NUR_Inst* inst) {
    return !isUnmodified(inst->src[0]) || inst->dest->modifier;
}

bool changesWidthOrValue(PatternContext*, NUR_Inst* inst) {
    // Only sizes are compared, so int to uint counts as no change; isBetweenInts tells whether
    // floats are involved.
    return componentBytes(inst->dest) != componentBytes(inst->src[0]) || changesValue(inst);
}

bool isPlainCopy(PatternContext*, NUR_Inst* inst) {
    return componentOf(inst->dest) == componentOf(inst->src[0]) && !changesValue(inst);
}

bool keepsFirstSources(PatternContext* context, NUR_Inst* inst) {
    // Looks at the destination of this row alone, so each later row that could overwrite a source
    // has to ask for itself.
    return std::ranges::none_of(sourcesOf(context->matched), [inst](const NUR_Operand* source) {
        return shareRegister(inst->dest, source);
    });
}

// ---------------------------------------------------------------- actions

void readWrittenChannels(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    // The destination holds a write mask in this field, a source a selection. The mask is taken as
    // it stands now, so an action that changes it must run before.
    operand->swizzle = NUR_Enable_2_Swizzle(inst->dest->swizzle);
}

void writeAllOfVec4(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    operand->swizzle = NUR_ENABLE_XYZW;
    // Widens the symbol itself, so the operand must name one.
    operand->symbol->typeId = vectorType(componentOf(operand), NUR_CHANNEL_COUNT);
}

void negate(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    check(context, NUR_Operand_Negate(context->shader, operand));
}

void makeUnsigned(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    operand->typeId =
        NUR_TypeId_ConvertIntegerType(context->shader, operand->typeId, /*toUnsigned=*/true);
}

void readAsHighp(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    NUR_Operand_SetPrecision(operand, NUR_PRECISION_HIGH);
}

void precisionLikeSource0(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    NUR_Operand_SetPrecision(operand, NUR_Operand_GetPrecision(inst->src[0]));
}

void makeHighp(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    // Other operands that name this symbol keep the precision noted in themselves.
    if (operand->kind == NUR_OPND_SYMBOL) operand->symbol->precision = NUR_PRECISION_HIGH;
    operand->precision = NUR_PRECISION_HIGH;
}

void reverseCondition(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->condition = NUR_ConditionOp_Reverse(inst->condition);
}

void swapCondition(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    // `0 < x` turns into `x > 0`; reverseCondition would make it `0 >= x`, the opposite outcome.
    inst->condition = NUR_ConditionOp_SwapOperands(inst->condition);
}

void clearCondition(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    inst->condition = NUR_COND_NONE;
}

}  // namespace tzc
