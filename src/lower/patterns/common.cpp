// The callbacks of common.h that are more than a line.
#include "lower/patterns/common.h"

#include "config/patch_ids.h"
#include "nur/symbol/builtin_names.h"

namespace tzc {

// ---------------------------------------------------------------- conditions

bool needsPreciseAngles(PatternContext* context, NUR_Inst*) {
    return isListed(kPreciseTrigApps, requestOf(context).patchId);
}

bool inVgShader(PatternContext* context, NUR_Inst*) {
    const NUR_Shader* shader = context->shader;
    return shader->clientKind == NUR_CLIENT_VG || shader->clientApi == NUR_API_VG;
}

bool allocatesRegisters(PatternContext* context, NUR_Inst*) {
    return context->shader->state->isNewRegAlloc;
}

// A source from another register is passed over. One that shares the first one's register fails
// when it reads a channel outside its mask: if the first writes xy, a read of z is left over.
bool readsOnlyFirstResult(PatternContext* context, NUR_Inst* inst) {
    const NUR_Operand* result = context->matched->dest;
    return std::ranges::none_of(sourcesOf(inst), [=](const NUR_Operand* source) {
        return shareRegister(result, source) && channelsRead(inst, source) & ~result->swizzle;
    });
}

// The match has already made sure that this instruction reads the channels in their places.
bool canRecomputeFirst(PatternContext* context, NUR_Inst* inst) {
    const NUR_Inst* first = context->matched;
    // Each channel written here was computed by the first one too, so its sources can be read
    // channel by channel.
    if (!(inst->dest->swizzle & ~first->dest->swizzle)) return true;
    // Otherwise some channel was never computed, as when the first writes x and this one xy. With
    // a single result and replicated sources, the same value comes out in any channel.
    return enabledCount(first->dest) == 1 && readsOnlyFirstResult(context, inst) &&
           std::ranges::all_of(sourcesOf(first), isReplicated);
}

// The operand's own type may be that of the descriptor's words, and that of a register may be
// anything: the variable knows best.
uint32_t imageTypeOf(const NUR_Shader* shader, const NUR_Operand* image) {
    if (!namesSymbol(image->kind)) return image->typeId;
    const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(image);
    // Without an underlying variable the operand's own symbol has to do. If neither leads to an
    // image, the operand's type is the fallback.
    const uint32_t typeId = elementType(shader, (variable ? variable : image->symbol)->typeId);
    return typeInfo(typeId).flags & NUR_BUILTIN_ANY_IMAGE ? typeId : image->typeId;
}

bool isUnordered(PatternContext*, NUR_Inst* inst) {
    return inst->condition >= NUR_COND_EQ_UQ;
}

bool isHelperInvocation(const NUR_Operand* operand) {
    const NUR_Symbol* input = NUR_Operand_GetUnderlyingSymbol(operand);
    return input && isNamed(input, NUR_NAME_GL_HELPER_INVOCATION);
}

// The condition is not looked at here, so the row has to ask for it.
bool asksForHelperInvocation(PatternContext*, NUR_Inst* inst) {
    return isHelperInvocation(inst->src[0]) && isBool(inst->src[0]) && isBool(inst->src[1]) &&
           hasBits<1>(inst->src[1]);
}

// ---------------------------------------------------------------- actions

void typeDestLikeThis(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    // Stands at a source but changes the destination, whose mask has to be set by then.
    inst->dest->typeId = vectorType(componentOf(operand), enabledCount(inst->dest));
}

void dropModifiers(PatternContext*, NUR_Inst*, NUR_Operand* operand) {
    clearModifiers(operand);
}

void spreadOverDest(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    uint32_t swizzle = 0, next = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        // With y and w written, y reads x and w reads y; channels not written keep selector 0.
        if (!nurEnableHas(inst->dest->swizzle, channel)) continue;
        swizzle = nurSwizzleSetChannel(swizzle, channel, next++);
    }
    operand->swizzle = swizzle;
}

void markFullWrite(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    // Not for one of several writes that fill a destination piece by piece, since the earlier
    // pieces would count as lost.
    inst->isFullDef = inst->opcode == NUR_OP_SWIZZLE;
}

void dropUnordered(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    // In the order of the conditions from EQ_UQ on.
    constexpr uint32_t kOrdered[] = {NUR_COND_EQ, NUR_COND_NE, NUR_COND_LT,
                                     NUR_COND_GT, NUR_COND_LE, NUR_COND_GE};
    // Needs one of the six conditions from EQ_UQ on, as any other would index outside the table.
    inst->condition = kOrdered[inst->condition - NUR_COND_EQ_UQ];
}

}  // namespace tzc
