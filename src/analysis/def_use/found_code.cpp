/*
 * Walks the functions of a call graph and turns their instructions into flat lists of writes and
 * reads. For each instruction, readInst() adds the write first and then the reads; reading an
 * input or the sample mask adds a pseudo write too. Blocks are kept as positions in these lists,
 * so entries must stay in the order they were added. findAlike() and placeIn() then work on the
 * finished lists.
 */
#include "analysis/def_use/found_code.h"

namespace tzc {

// ---- one instruction

TZC_ERR FoundCode::addDef(const FoundDef& def) {
    // Added in 64 bits, so that a range past the last 32-bit number shows as too large and does
    // not wrap to a small one.
    const uint64_t end = uint64_t{def.first} + def.count;
    if (end > NUR_NONE) return TZC_ERR_INVALID_DATA;
    regCount = std::max(regCount, static_cast<uint32_t>(end));
    firstReg = std::min(firstReg, def.first);
    return defs.push(def);
}

// A value that is there when the shader starts, in the channels that the operand names.
TZC_ERR FoundCode::addFromOutside(NUR_Inst* pseudoInst, uint32_t defFlags,
                                  const NUR_Operand* operand, const RegRange& regs) {
    const uint32_t channels = NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle);
    return addDef({.inst = pseudoInst,
                   .first = regs.first,
                   .count = regs.count,
                   .channelMask = static_cast<uint8_t>(channels),
                   .defFlags = static_cast<uint8_t>(defFlags)});
}

TZC_ERR FoundCode::addRead(NUR_Inst* inst, NUR_Operand* operand, const NUR_OperandInfo& info,
                           const RegRange& regs) {
    const uint32_t channels = channelsRead(inst, operand);
    TZC_TRY(reads.push({inst, operand, regs.first, regs.count, static_cast<uint8_t>(channels)}));
    // Reading one input twice adds two definitions here; numberDefs() gives a number to the first
    // for each register channel.
    if (info.flags & NUR_OPNDINFO_INPUT) {
        uint32_t flags = TZC_DEF_INPUT;
        if (info.flags & NUR_OPNDINFO_ARRAYED_PER_VERTEX) flags |= TZC_DEF_PER_VERTEX;
        if (info.flags & NUR_OPNDINFO_PER_PATCH) flags |= TZC_DEF_PER_PATCH;
        TZC_TRY(addFromOutside(INPUT_DEF_INST, flags, operand, regs));
    }
    if (info.flags & NUR_OPNDINFO_SAMPLE_MASK)
        TZC_TRY(addFromOutside(HW_SPECIAL_DEF_INST, TZC_DEF_SAMPLE_MASK, operand, regs));
    return TZC_OK;
}

TZC_ERR FoundCode::readInst(NUR_Inst* inst) {
    if (const DefRange range = defRangeOf(inst)) {
        TZC_TRY(addDef({.inst = inst,
                        .first = range.first,
                        .count = range.count,
                        .channelMask = static_cast<uint8_t>(range.channelMask),
                        .defFlags = static_cast<uint8_t>(range.defFlags | instFlags(inst)),
                        .isRange = range.isRange}));
    }
    hasEmit |= isEmit(inst);
    TZC_ERR err = TZC_OK;
    auto add = [&](NUR_Operand* operand, const NUR_OperandInfo& info, const RegRange& regs) {
        // The visitors return nothing, so the first error is kept here and later reads are
        // skipped.
        if (!err) err = addRead(inst, operand, info, regs);
    };
    if (inst->opcode == NUR_OP_LDARR) {  // its index says which elements it reads
        // With an array in registers 8 to 11, named by register 8, the constant index 2 reads
        // register 10 alone. The constant 5, or an index held in a register, counts as reading all
        // four.
        forEachRead(inst, add);
        return err;
    }
    const bool isCopy = inst->opcode == NUR_OP_COPY;
    for (NUR_Operand* operand : AllSources(inst)) {
        if (err || operand->kind == NUR_OPND_IMMEDIATE) continue;
        // A plain register is no input and no sample mask, so its read needs no addRead(). A COPY
        // reads the whole variable, of which plainRegOf() would give one register.
        const uint32_t plain = isCopy ? uint32_t{NUR_NONE} : plainRegOf(operand);
        if (plain != NUR_NONE) {
            const uint32_t channels = channelsRead(inst, operand);
            err = reads.push({inst, operand, plain, 1, static_cast<uint8_t>(channels)});
        } else {
            visitRead(inst, operand, add);
        }
    }
    return err;
}

// ---- all code

TZC_ERR FoundCode::read(const TZC_CALL_GRAPH* callGraph) {
    for (const TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        const uint32_t instCount = tzcBILST_GetNodeCount(&node->function->insts);
        TZC_TRY(defs.reserve(uint64_t{defs.size()} + instCount));
        TZC_TRY(reads.reserve(uint64_t{reads.size()} + 2 * instCount));
        const TZC_BASIC_BLOCK* block = nullptr;
        const NUR_Inst* call = nullptr;
        for (NUR_Inst* inst : instsOf(node->function)) {
            // The position is taken before readInst() adds anything, so that the block's first
            // instruction lies behind it.
            if (inst->inBlock && inst->block != block) {
                block = inst->block;
                call = callOf(block);
                TZC_TRY(blocks.push({block, false, {defs.size(), reads.size()}}));
            }
            TZC_TRY(readInst(inst));
            // Taken once the CALL is read, so its own entries belong to the part before.
            if (inst == call) TZC_TRY(blocks.push({block, true, {defs.size(), reads.size()}}));
        }
    }
    return TZC_OK;
}

TZC_ERR FoundCode::findDefIndexes(const TZC_DU_INFO* du) {
    for (FoundDef& def : defs) {
        def.firstIndex = defIndexes.size();
        if (isPseudoInst(def.inst)) continue;  // nobody looks here for values from outside
        TZC_ERR err = TZC_OK;
        forEachRegChannel(def.first, def.count, def.channelMask,
                          [&](uint32_t reg, uint32_t channel) {
                              if (!err) err = defIndexes.push(findDef(du, def.inst, reg, channel));
                          });
        TZC_TRY(err);
    }
    return TZC_OK;
}

TZC_ERR FoundCode::findAlike(TZC_MM* scratch) {
    constexpr uint8_t kDiffering = 0x80;  // in `alike`: instructions write different channels
    Vector<uint8_t> fromOutside(scratch);
    TZC_TRY(fromOutside.resize(regCount));
    TZC_TRY(alike.resize(regCount));
    for (const FoundDef& def : defs) {
        for (uint32_t reg = def.first; reg != def.first + def.count; ++reg) {
            if (isPseudoInst(def.inst)) {
                fromOutside[reg] |= def.channelMask;  // all of them are written at the start
            } else if (!alike[reg]) {
                alike[reg] = def.channelMask;
            } else if (alike[reg] != def.channelMask) {
                // No channel mask has this bit, so the mark differs from each later mask and
                // stays. Writes of xy, xy and x give 3, 3, then 0x80.
                alike[reg] = kDiffering;
            }
        }
    }
    for (uint32_t reg = 0; reg < regCount; ++reg) {
        if (!alike[reg]) {
            alike[reg] = fromOutside[reg];
        } else if (fromOutside[reg] || alike[reg] == kDiffering) {
            // With 0, searchedIn() returns all four channels. A value from outside that meets an
            // instruction's write leads here even if their channels agree.
            alike[reg] = 0;
        }
    }
    return TZC_OK;
}

TZC_ERR FoundCode::placeIn(const ShaderFlow& flow) {
    // A stretch that no block fills starts at the end of both lists: with 10 definitions and 20
    // reads, at {10, 20}.
    TZC_TRY(starts.resize(flow.size(), {defs.size(), reads.size()}));
    for (const Block& block : blocks)
        starts[flow.frontOf(block.block) + block.isBehindCall] = block.start;
    return TZC_OK;
}

}  // namespace tzc
