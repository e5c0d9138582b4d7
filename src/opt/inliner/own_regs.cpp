// Goes down each function and notes the writes that no way has missed so far. A register is the
// function's own when each read finds such a write above it. What a way has missed is a gap, in
// which no write counts. So t is not the function's own in either of these:
//
//     0  JMPC.ne  met, a, 0       who jumps goes 0, 2: the gap at `met` is 0 to 2
//     1  MOV      t, 1
//     2  LABEL    met
//     3  ADD      x, t, 1         may read what an earlier run of the function has left
//
//     0  JMPC.ne  middle, a, 0    who jumps goes 0, 4, 5, 2: the gap at `top` is 0 to 2
//     1  MOV      t, 1
//     2  LABEL    top
//     3  ADD      x, t, 1         likewise
//     4  LABEL    middle
//     5  JMPC.lt  top, x, 9
#include "opt/inliner/own_regs.h"

#include "support/try.h"
#include "tzc/nur/shader.h"

namespace tzc {
namespace {

struct Jumps {
    uint32_t first;
    uint32_t last;
};

// The label counts as a jump to itself.
Jumps jumpsTo(const NUR_Inst* label) {
    Jumps jumps = {label->id, label->id};
    for (const NUR_Link* link = label->dest->label->referrers; link; link = link->next) {
        const uint32_t jump = static_cast<const NUR_Inst*>(link->reference)->id;
        jumps.first = std::min(jumps.first, jump);
        jumps.last = std::max(jumps.last, jump);
    }
    return jumps;
}

// The end of the loop that the label begins, or the label itself. What jumps back into the loop
// from below belongs to it. So the code behind the end, such as the rest of an outer loop, can only
// come back to a label above this one, and what it has missed is in the gap of that.
uint32_t loopEndOf(const NUR_Inst* label) {
    uint32_t end = jumpsTo(label).last;
    for (const NUR_Inst* inst = label->next; inst && inst->id <= end; inst = inst->next) {
        if (inst->opcode == NUR_OP_LABEL) end = std::max(end, jumpsTo(inst).last);
    }
    return end;
}

}  // namespace

// The gaps lie apart and in order, so the search may end at the first one that ends above the
// place.
bool OwnRegs::isInGap(uint32_t place) const {
    for (uint32_t i = gaps_.size(); i-- && gaps_[i].to > place;) {
        if (gaps_[i].from < place) return true;
    }
    return false;
}

// The gap at a label begins at the first jump from above it that leads to the label, or into the
// loop that it begins.
TZC_ERR OwnRegs::passLabel(const NUR_Inst* label) {
    Gap gap = {jumpsTo(label).first, label->id};
    const uint32_t loopEnd = loopEndOf(label);
    if (loopEnd != label->id) {
        // Jumps that have ended by here matter to no later label either.
        jumpsDown_.eraseIf([&](const Gap& jump) { return jump.to <= label->id; });
        for (const Gap& jump : jumpsDown_) {
            if (jump.to <= loopEnd) gap.from = std::min(gap.from, jump.from);
        }
    }
    if (gap.from == gap.to) return TZC_OK;
    // It swallows the gaps that it touches, so that all still lie apart.
    while (!gaps_.empty() && gaps_.back().to > gap.from) {
        gap.from = std::min(gap.from, gaps_.back().from);
        gaps_.pop();
    }
    return gaps_.push(gap);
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
        return nurEnableHas(reg.written, channel) && !isInGap(reg.writtenAt[channel]);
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
        gaps_.clear();
        jumpsDown_.clear();
        for (NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_LABEL) {
                TZC_TRY(passLabel(inst));
            } else {
                look(function, hidden, inst);
            }
            const NUR_Label* target = jumpTarget(inst);
            if (target && target->definition->id > inst->id)
                TZC_TRY(jumpsDown_.push({inst->id, target->definition->id}));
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
