// What all steps that merge an instruction into its readers have in common: a reader takes what the
// instruction reads, from the channel that the result came from.
//
//     SQRT  t.xy, a.zw
//     RCP   u.x, t.y           becomes RSQ u.x, a.w
//
// When all its readers do so, nobody needs the first instruction any more.
#include "opt/peephole/peephole.h"

namespace tzc {
namespace {

// Hands out the one table that all steps share, with room for the readers that most results have.
TZC_ERR TZC_PH_CreateTable(TZC_PH_CONTEXT& context, UseTable** outTable) {
    constexpr uint32_t kUsualUses = 16;
    *outTable = &context.uses;
    return context.uses.reserve(kUsualUses);
}

}  // namespace

TZC_ERR TZC_PH_CollectDestUsages(TZC_PH_CONTEXT& context, NUR_Inst* inst, UseTable** outTable) {
    TZC_TRY(TZC_PH_CreateTable(context, outTable));
    return context.chains.collectUses(inst, **outTable);
}

bool hasPrivateResult(const TZC_PH_CONTEXT& context, NUR_Inst* inst, uint32_t traceBits) {
    const NUR_Operand* dest = inst->dest;
    if (dest->modifier)
        return context.trace.refuse(traceBits,
                                    "cannot be processed because its dest has modifier.\n");
    if (namesOutput(dest))
        return context.trace.refuse(traceBits, "not processed because its result is an output.\n");
    return hasRegNumber(dest) && hasPlainType(dest) && !inst->isPacked &&
           !context.chains.hidden.has(dest);
}

bool canReadThrough(const TZC_PH_CONTEXT& context, NUR_Inst* inst, Use use,
                    const MergeTexts& texts) {
    const Trace& trace = context.trace;
    if (!comesBefore(inst, use.inst))
        return trace.refuse(texts.traceBits, texts.inOtherBlock, use.inst);
    if (channelsRead(use.inst, use.operand) & ~inst->dest->swizzle) {
        return trace.refuse(texts.traceBits,
                            "not processed because of the following usage is not covered:\n",
                            use.inst);
    }
    NUR_Inst* other = nullptr;
    if (!tzcDU_IsUniqueDefOfUsage(context.chains.du, use.inst, use.operand, /*isIndex=*/0, inst,
                                  &other)) {
        // Traced with the modifiers, whichever step asks.
        return trace.refuse(kTraceModifiers, "prevented by another def instruction:\n", other,
                            "\nto usage instruction:\n", use.inst);
    }
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (const NUR_Inst* changer = context.chains.changerBetween(inst, use.inst, inst, source)) {
            return trace.refuse(texts.traceBits, texts.between, use.inst, texts.sourceChanged,
                                changer);
        }
    }
    return use.operand->kind == NUR_OPND_SYMBOL && hasPlainType(use.operand) && !use.inst->isPacked;
}

NUR_Operand throughSource(Use use, const NUR_Inst* inst, uint32_t index) {
    const NUR_Operand* from = inst->src[index];
    NUR_Operand value = *use.operand;
    readThrough(use.inst, &value, inst, index);
    value.modifier = from->modifier;
    value.modifierOrder = from->modifierOrder;
    value.rounding = from->rounding;
    value.leftShift = from->leftShift;
    const uint32_t lanes = NUR_TypeId_Conv2Enable(use.operand->typeId);
    value.typeId = from->kind == NUR_OPND_IMMEDIATE || !hasPlainType(from)
                       ? from->typeId
                       : typeCovering(from->typeId, lanes);
    return value;
}

TZC_ERR replaceSource(TZC_PH_CONTEXT& context, Use use, const NUR_Operand& value,
                      const NUR_Inst* inst, uint32_t index) {
    forgetUsage(context.chains.du, use.inst, use.operand);
    NUR_Operand_Copy(use.operand, &value);
    return copyUsage(context.chains.du, use.inst, use.operand, inst, inst->src[index]);
}

}  // namespace tzc
