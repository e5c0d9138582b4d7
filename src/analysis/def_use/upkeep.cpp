// Keeps definitions and usages true while a pass changes instructions.
#include "analysis/def_use/upkeep.h"

#include "analysis/def_use/internal.h"

namespace tzc {
namespace {

// How many instructions back a register's last definition is looked for. Without a limit, a long
// block would cost the square of its length.
constexpr uint32_t kCloseBy = 64;

// visit(the registers, the channels) if the operand reads any.
template <class Visit>
TZC_ERR withRead(NUR_Inst* inst, NUR_Operand* operand, Visit visit) {
    TZC_ERR err = TZC_OK;
    const auto visitIt = [&](NUR_Operand* read, const NUR_OperandInfo&, RegRange regs) {
        if (read == operand) err = visit(regs, channelsRead(inst, read));
    };
    // Which registers of its array an LDARR reads is for its index to say, so both are looked at.
    inst->opcode == NUR_OP_LDARR ? forEachRead(inst, visitIt) : visitRead(inst, operand, visitIt);
    return err;
}

// Goes back to the last definition that leaves nothing of the earlier ones. Where none is found, or
// a call comes first, which may write the register, all definitions of it count as reaching.
TZC_ERR linkReaching(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand, uint32_t reg,
                     uint32_t channel) {
    NUR_Inst* earlier = inst->prev;
    for (uint32_t steps = 0; steps < kCloseBy && isInSameBlock(earlier, inst); ++steps) {
        if (findDef(du, earlier, reg, channel) != NUR_NONE) {
            TZC_TRY(addRead(du, earlier, inst, operand, reg, 1u << channel));
            if (tzcDU_IsKillingDef(du, earlier, reg, /*asksOthers=*/0) &&
                !defRangeOf(earlier).isRange)
                return TZC_OK;
        }
        if (earlier->opcode == NUR_OP_CALL) break;
        earlier = earlier->prev;
    }
    return addRead(du, ANY_DEF_INST, inst, operand, reg, 1u << channel);
}

TZC_ERR recordRead(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand, RegRange regs) {
    TZC_ERR err = TZC_OK;
    forEachRegChannel(regs.first, regs.count, channelsRead(inst, operand),
                      [&](uint32_t reg, uint32_t channel) {
                          if (!err) err = linkReaching(du, inst, operand, reg, channel);
                      });
    return err;
}

TZC_ERR recordAdded(void* analysis, InstRange added) {
    auto* du = static_cast<TZC_DU_INFO*>(analysis);
    for (NUR_Inst* inst : added) TZC_TRY(recordDefs(du, inst));
    for (NUR_Inst* inst : added) TZC_TRY(recordUsages(du, inst));
    return TZC_OK;
}

bool hasChains(const TZC_DU_INFO* du) {
    return du && du->isUsagesBuilt;
}

}  // namespace

Upkeep upkeep(TZC_DU_INFO* du) {
    return du ? Upkeep{recordAdded, du} : Upkeep{};
}

TZC_ERR recordDefs(TZC_DU_INFO* du, NUR_Inst* inst) {
    const DefRange range = du ? defRangeOf(inst) : DefRange{};
    if (!range) return TZC_OK;
    return tzcDU_AddNewDef(du, inst, range.first, range.count, range.channelMask, range.halfMask,
                           &range.defFlags, nullptr);
}

void forgetDefs(TZC_DU_INFO* du, NUR_Inst* inst) {
    const DefRange range = du ? defRangeOf(inst) : DefRange{};
    if (range)  // of all channels, whatever the destination enables by now
        tzcDU_DeleteDef(du, inst, range.first, range.count, NUR_ENABLE_XYZW, kBothHalves, nullptr);
}

TZC_ERR recordUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand) {
    if (!hasChains(du)) return TZC_OK;
    return withRead(inst, operand,
                    [&](RegRange regs, uint32_t) { return recordRead(du, inst, operand, regs); });
}

void forgetUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand) {
    if (!hasChains(du)) return;
    const uint32_t index = findUsage(du, inst, operand, /*isIndex=*/0);
    if (index != NUR_NONE) deleteUsage(du, index);
}

TZC_ERR copyUsage(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand, const NUR_Inst* fromInst,
                  const NUR_Operand* from) {
    if (!hasChains(du)) return TZC_OK;
    const uint32_t model = findUsage(du, fromInst, from, /*isIndex=*/0);
    if (model == NUR_NONE) return recordUsage(du, inst, operand);
    return withRead(inst, operand, [&](RegRange regs, uint32_t channels) {
        Vector<uint32_t> defs(du->reachingDefs.dfa.scratchMM);
        for (const uint32_t index : defIndexesOf(usageAt(du, model))) {
            const TZC_DU_DEF* def = defAt(du, index);
            if (def->reg - regs.first < regs.count && nurEnableHas(channels, def->channel))
                TZC_TRY(defs.push(index));
        }
        // A usage that nothing reaches is one all the same.
        return linkUsage(du, defs, inst, operand, /*isIndex=*/0, channels, kBothHalves,
                         /*outIndex=*/nullptr);
    });
}

// All at once, since each addition looks through the links that are there.
TZC_ERR copyChannelLinks(TZC_DU_INFO* du, NUR_Inst* inst, NUR_Operand* operand, uint32_t reg,
                         uint32_t channel, std::span<const uint32_t> from) {
    if (!hasChains(du) || findUsage(du, inst, operand, /*isIndex=*/0) == NUR_NONE) return TZC_OK;
    Vector<uint32_t> defs(du->reachingDefs.dfa.scratchMM);
    for (const uint32_t index : from) {
        const TZC_DU_DEF* def = defAt(du, index);
        if (def->channel != channel) continue;
        if (def->reg == reg) {
            TZC_TRY(defs.push(index));
        } else {
            // `STARR t, i, x` has a definition of t[0] and one of t[1]. If it reaches another
            // source as t[1], it reaches this one, which reads t[0], as t[0].
            TZC_TRY(addRead(du, def->inst, inst, operand, reg, 1u << channel));
        }
    }
    if (defs.empty()) return TZC_OK;
    return linkUsage(du, defs, inst, operand, /*isIndex=*/0, 1u << channel, kBothHalves,
                     /*outIndex=*/nullptr);
}

TZC_ERR recordUsages(TZC_DU_INFO* du, NUR_Inst* inst) {
    if (!hasChains(du)) return TZC_OK;
    TZC_ERR err = TZC_OK;
    forEachRead(inst, [&](NUR_Operand* operand, const NUR_OperandInfo&, RegRange regs) {
        if (!err) err = recordRead(du, inst, operand, regs);
    });
    return err;
}

void forgetUsages(TZC_DU_INFO* du, NUR_Inst* inst) {
    if (!hasChains(du)) return;
    for (NUR_Operand* operand : AllSources(inst)) {
        forgetUsage(du, inst, operand);
    }
    if (!isEmit(inst)) return;
    for (const uint32_t reg : arrayOf<uint32_t>(du->outputRegs)) {
        forgetUsage(du, inst, outputOperand(reg));
    }
}

TZC_ERR takeOverUsages(TZC_DU_INFO* du, NUR_Inst* to, NUR_Inst* from) {
    if (!hasChains(du)) return TZC_OK;
    const DefRange range = defRangeOf(to);
    TZC_ERR err = TZC_OK;
    forEachRegChannel(
        range.first, range.count, range.channelMask, [&](uint32_t reg, uint32_t channel) {
            const uint32_t old = findDef(du, from, reg, channel);
            const uint32_t heir = findDef(du, to, reg, channel);
            if (old == NUR_NONE || heir == NUR_NONE) return;
            for (auto usage = usagesOf(du, defAt(du, old)); !err && usage != usage.end(); ++usage)
                err = linkWithDef(du, usage.index(), heir);
            // It had lost the mark if `from` wrote the output behind it.
            defAt(du, heir)->flags |= defAt(du, old)->flags & TZC_DEF_OUTPUT;
        });
    return err;
}

TZC_ERR deleteInst(TZC_DU_INFO* du, NUR_Inst* inst, uint32_t* outEmptied) {
    forgetUsages(du, inst);
    forgetDefs(du, inst);
    return NUR_Function_DeleteInstructionCheckBB(functionOf(inst), inst, outEmptied);
}

}  // namespace tzc
