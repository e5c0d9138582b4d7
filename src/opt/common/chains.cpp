// Who reads a result, what lies between two instructions of a block, and changes that keep this
// known.
#include "opt/common/chains.h"

#include <optional>

#include "tzc/nur/shader.h"

namespace tzc {

TZC_ERR Chains::open() {
    NUR_Shader* shader = shaderOf(worker_);
    NUR_Shader_RenumberInstIds(shader);
    return hidden.findAndNote(shader, du);
}

void Chains::close() {
    report(worker_, TZC_PASS_SPOILS_WEBS | TZC_PASS_SPOILS_LIVENESS);
    if (isBlockEmptied_) report(worker_, TZC_PASS_SPOILS_BLOCKS);
    if (isGraphSpoiled_) report(worker_, TZC_PASS_SPOILS_CFG);
}

// ---- who writes, who reads

TZC_ERR Chains::collectDefs(const NUR_Inst* inst, const NUR_Operand* source,
                            Vector<NUR_Inst*>& defs) const {
    defs.clear();
    for (const uint32_t index : defsOf(inst, source)) {
        NUR_Inst* def = defAt(du, index)->inst;
        if (!defs.contains(def)) TZC_TRY(defs.push(def));
    }
    return TZC_OK;
}

bool Chains::isOnlyDefOfItsUses(NUR_Inst* inst) const {
    return allUses(
        inst, [&](Use use) { return !use.isOutput() && onlyDefOf(use.inst, use.operand) == inst; });
}

TZC_ERR Chains::collectUses(NUR_Inst* inst, Vector<Use>& uses) const {
    uses.clear();
    // A usage can be linked with several of the instruction's definitions. It is listed once, with
    // the one that it was linked with first.
    const auto isFirstLink = [&](const TZC_DU_USAGE* usage, const TZC_DU_DEF* def) {
        for (const uint32_t index : defIndexesOf(usage)) {
            if (defAt(du, index)->inst == inst) return defAt(du, index) == def;
        }
        return false;
    };
    const bool hasMemory = allDefs(inst, [&](const TZC_DU_DEF* def) {
        for (const TZC_DU_USAGE* usage : usagesOf(du, def)) {
            if (isFirstLink(usage, def) && uses.push({usage->inst, usage->operand})) return false;
        }
        return true;
    });
    return hasMemory ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
}

bool TZC_VEC_MovaIndexesUniform(const Chains& chains, NUR_Inst* mova) {
    if (mova->dest->flags & NUR_OPNDFLAG_UNIFORM_INDEX) return true;
    const NUR_Symbol* array = nullptr;
    chains.allUses(mova, [&](Use use) {
        if (use.isOutput()) return true;
        const NUR_Operand* base =
            use.inst->opcode == NUR_OP_LDARR ? use.inst->src[0] : use.inst->dest;
        array = base ? NUR_Operand_GetUnderlyingSymbol(base) : nullptr;
        return !array;
    });
    return array && array->kind == NUR_SYM_UNIFORM;
}

// ---- what stands between two instructions

// There are two ways to the answer: through the code, which is short when the two stand close
// together, and through the register's definitions, which is short when it has few.
struct Chains::Search {
    const TZC_DU_INFO* du;
    NUR_Inst* from;
    NUR_Inst* to;
    Regs regs;
    Access access;
    bool isEmitted;

    bool isAccessedBy(NUR_Inst* inst) const {
        if (isCall(inst) || (isEmitted && isEmit(inst))) return true;
        if (access == Access::kWrite) return regsWritten(inst).overlaps(regs);
        bool isRead = false;
        forEachSource(
            inst, [&](NUR_Operand* source) { isRead |= regsRead(inst, source).overlaps(regs); });
        return isRead;
    }

    bool isBetween(const NUR_Inst* inst) const {
        return comesBefore(from, inst) && comesBefore(inst, to);
    }

    // No answer when there are more entries to look at than `steps`.
    std::optional<NUR_Inst*> throughDefs(uint32_t steps) const {
        for (uint32_t reg = regs.first; reg != regs.first + regs.count; ++reg) {
            for (const TZC_DU_DEF* def : defsOfReg(du, reg)) {
                if (!steps--) return std::nullopt;
                if (!nurEnableHas(regs.channels, def->channel)) continue;
                if (access == Access::kWrite) {
                    if (isBetween(def->inst)) return def->inst;
                    continue;
                }
                for (const TZC_DU_USAGE* usage : usagesOf(du, def)) {
                    if (!steps--) return std::nullopt;
                    if (isBetween(usage->inst)) return usage->inst;
                }
            }
        }
        return nullptr;
    }
};

// Both ways are tried in turn, each for twice as long as before, so the shorter one sets the cost.
NUR_Inst* Chains::accessBetween(NUR_Inst* from, NUR_Inst* to, const Regs& regs,
                                Access access) const {
    constexpr uint32_t kDefsPerInst = 4;  // that take as long to look at as one instruction
    if (!regs) return nullptr;
    const Search search = {du, from, to, regs, access, isEmitted(regs)};
    // Calls count as accesses of everything, and EMITs of the outputs: the code alone shows them.
    const bool areDefsEnough = !search.isEmitted && from->block->flowKind != TZC_FLOW_CALL;
    NUR_Inst* inst = from->next;
    if (inst == to) return nullptr;
    for (uint32_t steps = 2;; steps *= 2) {
        if (areDefsEnough) {
            if (const auto found = search.throughDefs(steps * kDefsPerInst)) return *found;
        }
        for (uint32_t i = 0; i < steps; ++i, inst = inst->next) {
            if (inst == to) return nullptr;
            if (search.isAccessedBy(inst)) return inst;
        }
    }
}

NUR_Inst* Chains::changerBetween(NUR_Inst* from, NUR_Inst* to, NUR_Inst* inst,
                                 NUR_Operand* source) const {
    const Regs regs = regsRead(inst, source);
    const bool isUnknown =
        hidden.isUnseen(source) || hidden.isUnseen(regs) || hasRunTimeIndex(source);
    if (isUnknown) return from->next == to ? nullptr : from->next;
    return writerBetween(from, to, regs);
}

bool Chains::isEmitted(const Regs& regs) const {
    if (shaderOf(worker_)->kind != NUR_SHADER_GEOMETRY) return false;
    return std::ranges::any_of(arrayOf<uint32_t>(du->outputRegs),
                               [&](uint32_t reg) { return reg - regs.first < regs.count; });
}

bool mayShareAPlace(const NUR_Inst* first, const NUR_Inst* last) {
    if (!isDebugging()) return true;
    const uint32_t line = first->sourceLocation;
    while (first != last && first->sourceLocation == line) first = first->next;
    return first->sourceLocation == line;
}

// ---- changes

TZC_ERR Chains::linkToDef(NUR_Inst* inst, NUR_Operand* source, NUR_Inst* def) {
    return addRead(du, def, inst, source, regOf(source), channelsRead(inst, source));
}

TZC_ERR Chains::linkLike(NUR_Inst* inst, NUR_Operand* source, uint32_t channel, NUR_Inst* other,
                         const NUR_Operand* model) {
    if (!hasRegNumber(source)) return TZC_OK;
    // A destination stands for its own instruction. For a source the usage is made without any
    // definition, since perhaps none reaches it, and then gets those of the model.
    TZC_TRY(addRead(du, model->isDest ? other : UNDEF_INST, inst, source, regOf(source),
                    1u << channel));
    return copyChannelLinks(du, inst, source, regOf(source), channel, defsOf(other, model));
}

void Chains::dropChannels(NUR_Inst* inst, NUR_Operand* source, uint32_t channels) const {
    // From the end, since the list closes up.
    const std::span<const uint32_t> defs = defsOf(inst, source);
    for (size_t i = defs.size(); i-- > 0;) {
        const TZC_DU_DEF* def = defAt(du, defs[i]);
        if (!nurEnableHas(channels, def->channel)) continue;
        deleteRead(du, def->inst, inst, source, def->reg, 1u << def->channel);
    }
}

TZC_ERR Chains::redirectDef(NUR_Inst* def, const NUR_Operand& dest, NUR_Inst* former) {
    forgetDefs(du, def);
    NUR_Operand_Copy(def->dest, &dest);
    TZC_TRY(recordDefs(du, def));
    return takeOverUsages(du, def, former);
}

TZC_ERR Chains::makeNop(NUR_Inst* inst) {
    forgetUsages(du, inst);
    forgetDefs(du, inst);
    return NUR_Function_ChangeInstToNop(functionOf(inst), inst);
}

TZC_ERR Chains::moveBefore(NUR_Inst* place, NUR_Inst* inst) {
    inst->id = place->id;
    return NUR_Function_MoveInstructionBeforeCheckBB(functionOf(inst), place, inst,
                                                     &isBlockEmptied_);
}

}  // namespace tzc
