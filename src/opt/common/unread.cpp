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

}  // namespace

// A register whose only readers change it, such as a counter, is as good as unread.
TZC_ERR tzc::removeUnread(TZC_PASS_WORKER* worker, const HiddenRegs& hidden, TZC_DU_INFO* chains,
                          bool (*isCleaned)(const NUR_Function*)) {
    NUR_Shader* shader = shaderOf(worker);
    Vector<uint32_t> reads(worker->mm);  // by register
    TZC_TRY(reads.resize(NUR_Shader_GetVirRegCount(shader)));
    const auto countReads = [&](NUR_Inst* inst, uint32_t change) {
        const uint32_t written = regOf(inst->dest);
        forEachSource(inst, [&](NUR_Operand* source) {
            const Regs regs = mayTouchArray(inst) ? regsRead(inst, source) : Regs{regOf(source), 1};
            for (uint32_t reg = regs.first; reg < reads.size() && reg - regs.first < regs.count;
                 ++reg)
                if (reg != written || !onlyGivesValue(hidden, inst)) reads[reg] += change;
        });
    };
    for (NUR_Inst* inst : AllInsts(shader)) countReads(inst, 1);
    uint32_t isBlockEmptied = 0;
    // From the end up, so that what feeds a removed instruction goes with it. An instruction
    // further down that only changes a register which has become unread goes in the next round.
    for (bool isDone = false; !isDone;) {
        isDone = true;
        for (const NUR_Function* function : functionsOf(shader)) {
            if (!isCleaned(function)) continue;
            for (NUR_Inst *inst = lastInst(function), *above; inst; inst = above) {
                above = inst->prev;
                const uint32_t reg = regOf(inst->dest);
                if (reg >= reads.size() || reads[reg] || !onlyGivesValue(hidden, inst)) continue;
                countReads(inst, UINT32_MAX);  // one less of each
                TZC_TRY(deleteInst(chains, inst, &isBlockEmptied));
                isDone = false;
            }
        }
    }
    if (isBlockEmptied) report(worker, TZC_PASS_SPOILS_CFG);
    return TZC_OK;
}
