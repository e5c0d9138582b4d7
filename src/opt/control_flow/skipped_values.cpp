/*
 * Solves a backward data-flow problem, channel by channel, for the registers handed to add().
 * find() first walks the blocks forward, noting reads that no earlier write in the same block
 * covers and writes that stop older values, then carries the live points to predecessors until no
 * new ones turn up. isLive() only looks up the result, so the add() calls come first, then find(),
 * then the questions. A register marked as outlasting calls counts as live without a lookup.
 */
#include "opt/control_flow/skipped_values.h"

#include "analysis/cfg.h"
#include "opt/common/chains.h"
#include "tzc/nur/shader.h"

namespace tzc {

TZC_ERR SkippedValues::add(NUR_Inst* inst) {
    const Regs written = regsWritten(inst);
    if (!written) return TZC_OK;
    const NUR_Function* function = functionOf(inst);
    // Until an instruction writes a register the table stays empty, and the size check in
    // mayBeSkipped() then turns down every operand.
    if (regs_.empty()) TZC_TRY(regs_.resize(NUR_Shader_GetVirRegCount(function->shader)));
    Reg& reg = regs_[written.first];
    reg.outlastsCalls = reg.outlastsCalls || (reg.owner && reg.owner != function);
    reg.owner = function;
    return TZC_OK;
}

TZC_ERR SkippedValues::find(const NUR_Shader* shader) {
    lives_.clear();
    kills_.clear();
    // A block pointer left from an earlier search would make writtenIn() keep its old mask, which
    // could hide reads.
    for (Reg& reg : regs_) reg.block = nullptr;
    for (const NUR_Function* function : functionsOf(shader)) {
        if (!cfgOf(function)) continue;
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            for (NUR_Inst* inst : instsOf(block)) {
                // Reads go first: ADD c, c, 1 needs the old c, which its own write would otherwise
                // hide.
                TZC_TRY(noteReads(function, block, inst));
                TZC_TRY(noteWrite(block, inst));
            }
        }
    }
    while (!open_.empty()) {
        const Live live = open_.pop();
        if (live.block->flowKind == TZC_FLOW_ENTRY) {
            Reg& reg = regs_[live.channel / NUR_CHANNEL_COUNT];
            reg.outlastsCalls = reg.outlastsCalls || reg.owner != shader->mainFunction;
        }
        for (const auto* before : predecessorsOf<TZC_BASIC_BLOCK>(live.block)) {
            // A write there stops the value; reads above that write were already noted in the
            // first walk.
            if (!kills_.contains({before->globalId, live.channel}))
                TZC_TRY(noteLive(before, live.channel));
        }
    }
    return TZC_OK;
}

// False for most operands. Which registers an access to an array touches is seen later.
bool SkippedValues::mayBeSkipped(const NUR_Inst* inst, const NUR_Operand* operand) const {
    const uint32_t reg = regOf(operand);
    return reg < regs_.size() && (regs_[reg].owner || mayTouchArray(inst));
}

uint8_t& SkippedValues::writtenIn(const TZC_BASIC_BLOCK* block, Reg& reg) const {
    // The mask starts afresh when another block names the register, so blocks must be walked one
    // at a time.
    if (std::exchange(reg.block, block) != block) reg.written = 0;
    return reg.written;
}

// What is read before the block has written it is live at the block's start.
TZC_ERR SkippedValues::noteReads(const NUR_Function* function, const TZC_BASIC_BLOCK* block,
                                 NUR_Inst* inst) {
    TZC_ERR err = TZC_OK;
    forEachSource(inst, [&](NUR_Operand* source) {
        if (!mayBeSkipped(inst, source)) return;
        const Regs read = regsRead(inst, source);
        for (uint32_t i = read.first; i < read.first + read.count && i < regs_.size(); ++i) {
            Reg& reg = regs_[i];
            if (!reg.owner) continue;
            reg.outlastsCalls = reg.outlastsCalls || reg.owner != function;
            // If the block has written x and the instruction reads x and y, only y becomes live.
            for (const uint32_t channel : Channels(read.channels & ~writtenIn(block, reg))) {
                if (!err) err = noteLive(block, i * NUR_CHANNEL_COUNT + channel);
            }
        }
    });
    return err;
}

TZC_ERR SkippedValues::noteWrite(const TZC_BASIC_BLOCK* block, NUR_Inst* inst) {
    if (!mayBeSkipped(inst, inst->dest)) return TZC_OK;
    const Regs written = regsWritten(inst);
    // Only a certain write may kill. An access that may touch several registers, or a partial
    // write, can leave the old value in place.
    if (!written || !regs_[written.first].owner || written.count > 1 ||
        NUR_Inst_IsPartialDestWrite(inst))
        return TZC_OK;
    writtenIn(block, regs_[written.first]) |= written.channels;
    for (const uint32_t channel : Channels(written.channels))
        TZC_TRY(kills_.set({block->globalId, written.first * NUR_CHANNEL_COUNT + channel}));
    return TZC_OK;
}

TZC_ERR SkippedValues::noteLive(const TZC_BASIC_BLOCK* block, uint32_t channel) {
    const Point point = {block->globalId, channel};
    // Each point is queued once, so the search ends even in loops.
    if (lives_.contains(point)) return TZC_OK;
    TZC_TRY(lives_.set(point));
    return open_.push({block, channel});
}

bool SkippedValues::isLive(const Regs& written, const TZC_BASIC_BLOCK* block) const {
    if (regs_[written.first].outlastsCalls) return true;
    for (const uint32_t channel : Channels(written.channels)) {
        if (lives_.contains({block->globalId, written.first * NUR_CHANNEL_COUNT + channel}))
            return true;
    }
    return false;
}

}  // namespace tzc
