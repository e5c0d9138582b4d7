// The def-use chains as the optimiser's passes use them: who reads a result, what lies between two
// instructions of a block, and changes that keep the chains true.
#pragma once

#include "analysis/def_use/upkeep.h"
#include "opt/common/hidden_regs.h"
#include "pass/pass.h"

namespace tzc {

// A read of a result. That by an EMIT or by the end of the shader has no operand to look at.
struct Use {
    NUR_Inst* inst;
    NUR_Operand* operand;

    bool isOutput() const { return inst == OUTPUT_USAGE_INST || isEmit(inst); }
};

// Instruction ids say which of two instructions of a block comes first. One that was moved has the
// id of its neighbour.
inline bool comesBefore(const NUR_Inst* a, const NUR_Inst* b) {
    if (!isInSameBlock(a, b) || a->id > b->id) return false;
    if (a->id < b->id) return true;
    const NUR_Inst* next = a->next;
    while (next && next != b && next->id == a->id) next = next->next;
    return next == b;
}
// Whether one may go to the place of the other, which comes behind it in the same block, or write
// what that does. A debugger finds the variables at each line as those before have left them, so
// then code keeps to its line.
bool mayShareAPlace(const NUR_Inst* first, const NUR_Inst* last);

inline bool endsStraightCode(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LABEL || inst->opcode == NUR_OP_RET || jumpTarget(inst) ||
           isCall(inst) || isEmit(inst);
}

class Chains {
  public:
    explicit Chains(TZC_PASS_WORKER* worker)
        : du(worker->duInfo), hidden(worker->mm), worker_(worker) {}

    // Must be called before all others. Also numbers the instructions.
    TZC_ERR open();
    // Reports to the pass manager what could not be kept up.
    void close();

    // ---- who writes, who reads

    // The instruction that alone has written what the source reads, else null.
    NUR_Inst* onlyDefOf(NUR_Inst* inst, NUR_Operand* source) const {
        NUR_Inst* def;
        return tzcDU_GetUniqueDefOfUsage(du, inst, source, /*isIndex=*/0, &def) ? def : nullptr;
    }
    // Whether `inst` alone reads what `def` writes. If not, *outOther (it may be null) is another.
    bool isOnlyReader(NUR_Inst* inst, NUR_Inst* def, NUR_Inst** outOther = nullptr) const {
        return tzcDU_IsUniqueUsageOfDef(du, def, inst, /*operand=*/nullptr, /*isIndex=*/0, outOther,
                                        nullptr, nullptr);
    }
    std::span<const uint32_t> defsOf(const NUR_Inst* inst, const NUR_Operand* source) const {
        return defsReaching(du, inst, source);
    }
    // Lists the instructions that write what the source reads, each once. Pseudo instructions count
    // too.
    TZC_ERR collectDefs(const NUR_Inst* inst, const NUR_Operand* source,
                        Vector<NUR_Inst*>& defs) const;

    // Whether holds(Use) for all reads of the result; it is asked once for each channel read.
    template <class Predicate>
    bool allUses(NUR_Inst* inst, Predicate holds) const {
        return allDefs(inst, [&](const TZC_DU_DEF* def) {
            for (const TZC_DU_USAGE* usage : usagesOf(du, def)) {
                if (!holds(Use{usage->inst, usage->operand})) return false;
            }
            return true;
        });
    }
    // Whether it does for any of them.
    template <class Predicate>
    bool anyUse(NUR_Inst* inst, Predicate holds) const {
        return !allUses(inst, [&](Use use) { return !holds(use); });
    }
    bool isUsed(NUR_Inst* inst) const {
        return anyUse(inst, [](Use) { return true; });
    }
    // Whether every read of the result is by an operand that gets nothing from anywhere else.
    bool isOnlyDefOfItsUses(NUR_Inst* inst) const;
    // Lists the reads of the instruction's result, each once.
    TZC_ERR collectUses(NUR_Inst* inst, Vector<Use>& uses) const;

    // ---- what stands between two instructions of a block, the first before the second: any one
    // that does it, not always the first; null when there is none. A call reads and writes
    // everything, an EMIT all outputs.

    NUR_Inst* writerBetween(NUR_Inst* from, NUR_Inst* to, const Regs& regs) const {
        return accessBetween(from, to, regs, Access::kWrite);
    }
    NUR_Inst* readerBetween(NUR_Inst* from, NUR_Inst* to, const Regs& regs) const {
        return accessBetween(from, to, regs, Access::kRead);
    }
    // Whatever keeps a source of `inst`, which stands at one of the two ends, from being read at
    // the other.
    NUR_Inst* changerBetween(NUR_Inst* from, NUR_Inst* to, NUR_Inst* inst,
                             NUR_Operand* source) const;
    bool isEmitted(const Regs& regs) const;

    // ---- changes

    // Links a source that has no usage with what `def` writes.
    TZC_ERR linkToDef(NUR_Inst* inst, NUR_Operand* source, NUR_Inst* def);
    // Links one channel of a source with the definitions that `model`, a source of `other`, gets.
    // If that is the destination of `other`, links it with what `other` writes.
    TZC_ERR linkLike(NUR_Inst* inst, NUR_Operand* source, uint32_t channel, NUR_Inst* other,
                     const NUR_Operand* model);
    // Unlinks a source from the definitions of these channels, or of those that it reads no more.
    void dropChannels(NUR_Inst* inst, NUR_Operand* source, uint32_t channels) const;
    void dropUnreadChannels(NUR_Inst* inst, NUR_Operand* source) const {
        if (hasRegNumber(source)) dropChannels(inst, source, ~channelsRead(inst, source));
    }
    // Makes `def` write to `dest`, which `former` has written until then, and gives it the readers
    // that `former` has there.
    TZC_ERR redirectDef(NUR_Inst* def, const NUR_Operand& dest, NUR_Inst* former);
    TZC_ERR remove(NUR_Inst* inst) { return deleteInst(du, inst, &isBlockEmptied_); }
    TZC_ERR makeNop(NUR_Inst* inst);
    TZC_ERR moveBefore(NUR_Inst* place, NUR_Inst* inst);
    void noteEmptiedBlock() { isBlockEmptied_ = 1; }
    // Ways through the code have changed, and with them what reaches where.
    void spoilGraph() { isGraphSpoiled_ = 1; }
    bool isGraphSpoiled() const { return isGraphSpoiled_; }

    TZC_DU_INFO* const du;
    HiddenRegs hidden;

  private:
    enum class Access {
        kRead,
        kWrite
    };
    struct Search;

    template <class Predicate>
    bool allDefs(NUR_Inst* inst, Predicate holds) const {
        const Regs regs = regsWritten(inst);
        for (uint32_t reg = regs.first; reg != regs.first + regs.count; ++reg) {
            for (const uint32_t channel : Channels(regs.channels)) {
                const uint32_t def = findDef(du, inst, reg, channel);
                if (def != NUR_NONE && !holds(defAt(du, def))) return false;
            }
        }
        return true;
    }
    NUR_Inst* accessBetween(NUR_Inst* from, NUR_Inst* to, const Regs& regs, Access access) const;

    TZC_PASS_WORKER* worker_;
    uint32_t isGraphSpoiled_ = 0;
    uint32_t isBlockEmptied_ = 0;
};

// Whether a MOVA makes an index into uniforms, for which some chips have an address register of its
// own. The vectoriser has named it; all who join two MOVAs ask.
bool TZC_VEC_MovaIndexesUniform(const Chains& chains, NUR_Inst* mova);

}  // namespace tzc
