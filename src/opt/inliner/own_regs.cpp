/*
 * Walks each function once and keeps a record per virtual register, from which has() tells whether
 * a register is one function's own. At each instruction find() moves gaps_ on, then notes reads,
 * the write and what arrays reach. Grounds for sharing set isShared, which find() never clears.
 */
#include "opt/inliner/own_regs.h"

#include "support/try.h"
#include "tzc/nur/shader.h"

namespace tzc {

// Null when the operand names no register.
OwnRegs::Reg* OwnRegs::recordOf(const NUR_Function* function, const HiddenRegs& hidden,
                                const NUR_Operand* operand) {
    const uint32_t number = regOf(operand);
    if (number >= regs_.size()) return nullptr;
    Reg& reg = regs_[number];
    // The test must see the former function, so the new one is stored only afterwards.
    reg.isShared |= (reg.function && reg.function != function) || !isPrivate(operand) ||
                    isIndexed(operand) || hidden.has(operand);
    reg.function = function;
    return &reg;
}

// What an index reaches has to stay together, and mapOwnReg() gives each register another place.
void OwnRegs::shareArray(const Regs& regs) {
    // A single register is left alone; three from register 4 mark 4, 5 and 6.
    for (uint32_t i = 0; regs.count > 1 && i < regs.count; ++i)
        if (regs.first + i < regs_.size()) regs_[regs.first + i].isShared = true;
}

// Whether every thread that comes here has written the channel.
bool OwnRegs::isWritten(const Reg& reg, uint32_t channel) const {
    return nurEnableHas(reg.written, channel) && !gaps_.has(reg.writtenAt[channel]);
}

void OwnRegs::noteRead(Reg& reg, uint32_t channels) const {
    for (const uint32_t channel : Channels(channels)) reg.isShared |= !isWritten(reg, channel);
}

void OwnRegs::noteWrite(Reg& reg, uint32_t channels, const NUR_Inst* inst) const {
    if (NUR_Inst_IsPartialDestWrite(inst)) noteRead(reg, channels);
    // An earlier write that still counts is kept: with writes at 1 and 5, a jump at 4 and its
    // label at 6, the gap hides 5 but not 1.
    for (const uint32_t channel : Channels(channels))
        if (!isWritten(reg, channel)) reg.writtenAt[channel] = inst->id;
    reg.written |= channels;
}

TZC_ERR OwnRegs::find(NUR_Shader* shader) {
    HiddenRegs hidden(mm_);
    TZC_TRY(hidden.find(shader));
    // Gaps compares these numbers, so they must follow the order of the code.
    NUR_Shader_RenumberInstIds(shader);
    TZC_TRY(regs_.resize(NUR_Shader_GetVirRegCount(shader)));
    for (const NUR_Function* function : functionsOf(shader)) {
        gaps_.clear();
        for (NUR_Inst* inst : instsOf(function)) {
            TZC_TRY(gaps_.pass(inst));
            // Sources go first, so that in r = r + 1 the read cannot count this very write.
            forEachSource(inst, [&](NUR_Operand* source) {
                if (Reg* reg = recordOf(function, hidden, source))
                    noteRead(*reg, channelsRead(inst, source));
            });
            if (Reg* reg = inst->dest ? recordOf(function, hidden, inst->dest) : nullptr)
                noteWrite(*reg, inst->dest->swizzle, inst);
            if (!mayTouchArray(inst)) continue;
            forEachSource(inst, [&](NUR_Operand* source) { shareArray(regsRead(inst, source)); });
            shareArray(regsWritten(inst));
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
    // has() asks only for the function and isShared, so no written channels are entered.
    regs_[reg->regNumber] = {.function = function};
    return TZC_OK;
}

}  // namespace tzc
