#include "opt/common/unread.h"

#include "analysis/def_use/joints.h"
#include "analysis/def_use/upkeep.h"
#include "nur/code/opcode_table.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Whether the instruction does no more than give one register a value, which only operands read. A
// vision instruction writes a range of packed components, of which no account is kept. A library
// function may do anything until it is linked. And a joint is kept for its readers alone.
bool onlyGivesValue(const HiddenRegs& hidden, const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    return hasRegNumber(inst->dest) && opcodeInfo(opcode).definesValue && !writesMemory(opcode) &&
           !mayTouchArray(inst) && !isVision(inst) && opcode != NUR_OP_INTRINSIC &&
           (!inst->isKept || isJoint(inst)) && isPrivate(inst->dest) && !hidden.has(inst->dest);
}

// How often registers are read. What an instruction reads of its own register does not count, if it
// does no more than write that. So both of these go when nobody else reads i:
//
//     MOV  i, 0
//     ADD  i, i, 1
class ReadCounts {
  public:
    ReadCounts(TZC_MM* mm, const HiddenRegs& hidden) : hidden_(hidden), counts_(mm) {}

    TZC_ERR open(const NUR_Shader* shader) {
        TZC_TRY(counts_.resize(NUR_Shader_GetVirRegCount(shader)));
        for (NUR_Inst* inst : AllInsts(shader))
            forEachRead(inst, [this](uint32_t reg) { ++counts_[reg]; });
        return TZC_OK;
    }
    void remove(NUR_Inst* inst) {
        forEachRead(inst, [this](uint32_t reg) { --counts_[reg]; });
    }
    // Whether the instruction only gives its register a value that nobody reads.
    bool isNeedless(const NUR_Inst* inst) const {
        const uint32_t reg = regOf(inst->dest);
        return reg < counts_.size() && !counts_[reg] && onlyGivesValue(hidden_, inst);
    }

  private:
    template <class Visit>
    void forEachRead(NUR_Inst* inst, Visit visit) const {
        const uint32_t written = regOf(inst->dest);
        forEachSource(inst, [&](NUR_Operand* source) {
            const Regs regs = mayTouchArray(inst) ? regsRead(inst, source) : Regs{regOf(source), 1};
            for (uint32_t reg = regs.first; reg < counts_.size() && reg - regs.first < regs.count;
                 ++reg)
                if (reg != written || !onlyGivesValue(hidden_, inst)) visit(reg);
        });
    }

    const HiddenRegs& hidden_;
    Vector<uint32_t> counts_;
};

}  // namespace

// From the end up, so that what feeds a removed instruction goes with it. An instruction further
// down that only changes a register which has become unread goes in the next round.
TZC_ERR tzc::removeUnread(TZC_PASS_WORKER* worker, const HiddenRegs& hidden, TZC_DU_INFO* chains,
                          bool (*isCleaned)(const NUR_Function*)) {
    const NUR_Shader* shader = shaderOf(worker);
    ReadCounts reads(worker->mm, hidden);
    TZC_TRY(reads.open(shader));
    uint32_t isBlockEmptied = 0;
    for (bool isDone = false; !isDone;) {
        isDone = true;
        for (const NUR_Function* function : functionsOf(shader)) {
            if (!isCleaned(function)) continue;
            for (NUR_Inst *inst = lastInst(function), *above; inst; inst = above) {
                above = inst->prev;
                if (!reads.isNeedless(inst)) continue;
                reads.remove(inst);
                TZC_TRY(deleteInst(chains, inst, &isBlockEmptied));
                isDone = false;
            }
        }
    }
    if (isBlockEmptied) report(worker, TZC_PASS_SPOILS_CFG);
    return TZC_OK;
}
