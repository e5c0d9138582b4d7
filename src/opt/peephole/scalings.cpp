// The same scaling of several channels of a value becomes one instruction: two products with one
// number, or two moves to address registers. Each channel of its result is made from the same one
// of the source:
//
//     MUL  t.x, a.y, 4              MUL  t.yz, a.yz, 4
//     MUL  u.x, a.z, 4
//     ADD  v.x, t.x, u.x            ADD  v.x, t.y, t.z
#include "opt/peephole/peephole.h"
#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

// Whether the instruction scales one channel of a value, and nobody else writes or sees its result.
bool isScaling(const TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    constexpr uint32_t kSmallFactors = 16;  // such as scale the index of an array
    const Trace& trace = context.trace;
    if (inst->srcCount > 2)
        return trace.refuse(kTracePhVectors, "==> bail out, because of src2.\n");
    if (inst->srcCount == 2) {
        const NUR_Operand* factor = inst->src[1];
        if (factor->kind != NUR_OPND_IMMEDIATE || factor->typeId != NUR_TYPE_INT ||
            isModifiedOrShifted(factor)) {
            return trace.refuse(kTracePhVectors, "==> bail out, because src1 is not int const.\n");
        }
        if (factor->immediate >= kSmallFactors)
            return trace.refuse(kTracePhVectors,
                                "==> bail out, because src1 is a too large const.\n");
    }
    NUR_Operand* source = inst->src[0];
    const size_t defCount = context.chains.defsOf(inst, source).size();
    if (defCount != 1)
        return trace.refuse(kTracePhVectors, defCount ? "==> bail out, because multiple def.\n"
                                                      : "first inst: not redundant\n");
    return channelCount(inst->dest->swizzle) == 1 &&
           hasPrivateResult(context, inst, /*traceBits=*/0) && !isModifiedOrShifted(inst->dest) &&
           !isModifiedOrShifted(source) && !context.chains.hidden.has(source) &&
           regOf(source) != regOf(inst->dest) &&
           !NUR_Symbol_SpansMultipleRegs(inst->dest->symbol) &&
           context.chains.isOnlyDefOfItsUses(inst);
}

// Whether `first` can compute in `channels` of its register what both do.
bool canJoin(const TZC_PH_CONTEXT& context, NUR_Inst* first, NUR_Inst* inst, uint32_t channels) {
    constexpr uint32_t kMostDefs = 64;
    const Chains& chains = context.chains;
    uint32_t count = 0;
    for (const TZC_DU_DEF* def : defsOfReg(chains.du, regOf(first->dest))) {
        if (++count > kMostDefs ||
            (def->inst != first && nurEnableHas(channels | first->dest->swizzle, def->channel)))
            return false;
    }
    // An index into uniforms may get an address register of its own, with one channel.
    if (inst->opcode == NUR_OP_MOVA && tzcHW_HasFeature(context.hw, TZC_HW_B0_REGISTER) &&
        (TZC_VEC_MovaIndexesUniform(chains, first) || TZC_VEC_MovaIndexesUniform(chains, inst))) {
        return false;
    }
    return regOf(first->src[0]) == regOf(inst->src[0]) &&
           scalarTypeOf(first->dest->typeId) == scalarTypeOf(inst->dest->typeId) &&
           scalarTypeOf(first->src[0]->typeId) == scalarTypeOf(inst->src[0]->typeId) &&
           NUR_Operand_GetPrecision(first->dest) == NUR_Operand_GetPrecision(inst->dest) &&
           !chains.writerBetween(first, inst, regsRead(inst, inst->src[0])) &&
           // In a loop, such a reader wants the value from the last round, not the new one.
           !chains.readerBetween(first, inst, regsWritten(inst));
}

// Lets the readers of a scaling read its result from `joined`. The scaling has written the channels
// `enable`, each from that channel of the source which `swizzle` has there: u.x from a.z. So its
// readers now want z.
TZC_ERR TZC_PH_RedirectUsages(TZC_PH_CONTEXT& context, const UseTable& uses, NUR_Inst* joined,
                              uint32_t enable, uint32_t swizzle) {
    for (const auto [user, source] : uses) {
        forgetUsage(context.chains.du, user, source);
        nameSamePlace(source, joined->dest);
        source->swizzle = NUR_Swizzle_Merge(source->swizzle,
                                            NUR_Swizzle_FillDisabledFromPrevious(enable, swizzle));
        TZC_TRY(context.chains.linkToDef(user, source, joined));
        context.trace.show(kTracePhVectors, "==> change its usage to :\n", user);
    }
    return TZC_OK;
}

void TZC_PH_DeleteDestDef(const TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    forgetDefs(context.chains.du, inst);
}

// Lets `first` compute all of `channels`, each from the same channel of the source.
TZC_ERR widen(TZC_PH_CONTEXT& context, NUR_Inst* first, const NUR_Inst* inst, uint32_t channels) {
    NUR_Operand* source = first->src[0];
    const uint32_t oldEnable = first->dest->swizzle;
    const uint32_t oldSwizzle = source->swizzle;
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, first, &uses));
    TZC_PH_DeleteDestDef(context, first);
    first->dest->swizzle = channels;
    source->swizzle = NUR_Enable_2_Swizzle_WShift(channels);
    widenOperandType(first->dest, channels);
    widenOperandType(source, channels);
    TZC_VEC_WidenSymbolType(first->dest->symbol, channels);
    TZC_TRY(recordDefs(context.chains.du, first));
    TZC_TRY(copyUsage(context.chains.du, first, source, inst, inst->src[0]));
    context.trace.show(kTracePhVectors, "==> merged instruction:", first);
    return TZC_PH_RedirectUsages(context, *uses, first, oldEnable, oldSwizzle);
}

}  // namespace

TZC_ERR TZC_PH_Vectorize(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    const bool isAddress = inst->opcode == NUR_OP_MOVA;
    if (inst->opcode != NUR_OP_MUL && !isAddress) return TZC_OK;
    context.trace.show(kTracePhVectors, "\nInstruction:", inst);
    // There is one address register: only the last MOVA still has it.
    NUR_Inst* lastMova = isAddress ? std::exchange(context.scalings.lastMova, inst) : nullptr;
    if (!isScaling(context, inst)) return TZC_OK;
    NUR_Operand* source = inst->src[0];
    const ScalingKey key = {defAt(context.chains.du, context.chains.defsOf(inst, source)[0])->inst,
                            regOf(source), static_cast<uint16_t>(inst->opcode),
                            static_cast<uint16_t>(isAddress ? 0 : inst->src[1]->immediate)};
    NUR_Inst* first = context.scalings.known.get(key);
    const uint32_t channels =
        first ? channelsRead(first, first->src[0]) | channelsRead(inst, source) : 0;
    if (!first || (isAddress && first != lastMova) || !canJoin(context, first, inst, channels)) {
        context.trace.show(kTracePhVectors, "first inst: not redundant\n");
        return context.scalings.known.set(key, inst);
    }

    TZC_TRY(widen(context, first, inst, channels));
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, inst, &uses));
    TZC_TRY(TZC_PH_RedirectUsages(context, *uses, first, inst->dest->swizzle, source->swizzle));
    if (isAddress) context.scalings.lastMova = first;
    context.trace.show(kTracePhVectors, "==> redundant instruction removed:", inst,
                       "\n==> use the previous instruction:", first);
    return context.chains.remove(inst);
}

}  // namespace tzc
