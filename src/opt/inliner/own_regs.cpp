// Goes down each function and notes the writes that no way has missed so far. A register is the
// function's own when each read finds such a write above it. Here t is not: whoever jumps to `met`
// reads what an earlier run of the function has left, and so does on the right who jumps to
// `middle` and comes to `top` by the jump back.
//
//     JMPC.ne  met, a, 0            JMPC.ne  middle, a, 0
//     MOV      t, 1                 MOV      t, 1
//     LABEL    met                  LABEL    top
//     ADD      x, t, 1              ADD      x, t, 1
//                                   LABEL    middle
//                                   JMPC.lt  top, x, 9
#include "opt/inliner/own_regs.h"

#include "support/try.h"
#include "tzc/nur/shader.h"

namespace tzc {

// A write in a gap need not have been reached. The gaps lie apart and in order, so the search may
// end at the first one that ends above the place.
bool OwnRegs::isSkipped(uint32_t place) const {
    for (uint32_t i = skipped_.size(); i-- && skipped_[i].to > place;) {
        if (skipped_[i].from < place) return true;
    }
    return false;
}

// From the first jump to the label to the last, or the label itself.
OwnRegs::Gap OwnRegs::reachOf(const NUR_Inst* label) {
    Gap reach = {label->id, label->id};
    for (const NUR_Link* link = label->dest->label->referrers; link; link = link->next) {
        const uint32_t from = static_cast<const NUR_Inst*>(link->reference)->id;
        reach.from = std::min(reach.from, from);
        reach.to = std::max(reach.to, from);
    }
    return reach;
}

// Whoever has jumped down to the label has missed what stands in between.
TZC_ERR OwnRegs::passLabel(const NUR_Inst* label) {
    Gap gap = reachOf(label);
    uint32_t loopEnd = gap.to;
    gap.to = label->id;
    // The label begins a loop. Who jumps from above it into the middle of that comes here too, by
    // the jump back, and has missed what stands between the first jump and the label.
    if (loopEnd != label->id) {
        // What jumps back into the loop from below belongs to it.
        for (const NUR_Inst* inst = label->next; inst && inst->id <= loopEnd; inst = inst->next) {
            if (inst->opcode == NUR_OP_LABEL) loopEnd = std::max(loopEnd, reachOf(inst).to);
        }
        // Jumps that have ended by here matter to no later label either.
        jumps_.eraseIf([&](const Gap& jump) { return jump.to <= label->id; });
        for (const Gap& jump : jumps_) {
            if (jump.to <= loopEnd) gap.from = std::min(gap.from, jump.from);
        }
    }
    if (gap.from == gap.to) return TZC_OK;
    // It swallows the gaps that it touches, so that all still lie apart.
    while (!skipped_.empty() && skipped_.back().to > gap.from) {
        gap.from = std::min(gap.from, skipped_.back().from);
        skipped_.pop();
    }
    return skipped_.push(gap);
}

// Notes what the instruction reads and writes.
void OwnRegs::look(const NUR_Function* function, const HiddenRegs& hidden, NUR_Inst* inst) {
    const auto recordOf = [&](const NUR_Operand* operand) -> Reg* {
        const uint32_t number = regOf(operand);
        if (number >= regs_.size()) return nullptr;
        Reg& reg = regs_[number];
        reg.isShared |= (reg.function && reg.function != function) || !isPrivate(operand) ||
                        isIndexed(operand) || hidden.has(operand);
        reg.function = function;
        return &reg;
    };
    const auto isWritten = [&](const Reg& reg, uint32_t channel) {
        return nurEnableHas(reg.written, channel) && !isSkipped(reg.writtenAt[channel]);
    };
    const auto read = [&](Reg& reg, uint32_t channels) {
        for (const uint32_t channel : Channels(channels)) reg.isShared |= !isWritten(reg, channel);
    };
    forEachSource(inst, [&](NUR_Operand* source) {
        if (Reg* reg = recordOf(source)) read(*reg, channelsRead(inst, source));
    });
    Reg* reg = inst->dest ? recordOf(inst->dest) : nullptr;
    if (!reg) return;
    if (NUR_Inst_IsPartialDestWrite(inst)) read(*reg, inst->dest->swizzle);
    for (const uint32_t channel : Channels(inst->dest->swizzle))
        if (!isWritten(*reg, channel)) reg->writtenAt[channel] = inst->id;
    reg->written |= inst->dest->swizzle;
}

TZC_ERR OwnRegs::find(NUR_Shader* shader) {
    HiddenRegs hidden(mm_);
    TZC_TRY(hidden.find(shader));
    NUR_Shader_RenumberInstIds(shader);
    TZC_TRY(regs_.resize(NUR_Shader_GetVirRegCount(shader)));
    for (const NUR_Function* function : functionsOf(shader)) {
        skipped_.clear();
        jumps_.clear();
        for (NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_LABEL) {
                TZC_TRY(passLabel(inst));
            } else {
                look(function, hidden, inst);
            }
            const NUR_Label* target = jumpTarget(inst);
            if (target && target->definition->id > inst->id)
                TZC_TRY(jumps_.push({inst->id, target->definition->id}));
        }
    }
    return TZC_OK;
}

bool OwnRegs::has(const NUR_Function* function, const NUR_Symbol* reg) const {
    return reg->kind == NUR_SYM_VIRREG && reg->regNumber < regs_.size() &&
           regs_[reg->regNumber].function == function && !regs_[reg->regNumber].isShared;
}

TZC_ERR OwnRegs::add(const NUR_Function* function, const NUR_Symbol* reg) {
    if (reg->regNumber >= regs_.size()) TZC_TRY(regs_.resize(reg->regNumber + 1));
    regs_[reg->regNumber] = {.function = function};
    return TZC_OK;
}

}  // namespace tzc
