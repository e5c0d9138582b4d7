// Blocks of push constants. The driver binds ranges of them, each behind an address of its own.
#include <algorithm>

#include "lower/high/expand.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/type/size.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Adds `gap` to the offset of a load from the block. Where the instruction has none, or is no load,
// it adds to the block's address, which it reads then.
TZC_ERR countFromBefore(const NUR_Symbol* block, uint32_t gap, NUR_Inst* inst) {
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (!source || !namesSymbol(source->kind) || source->symbol != block) continue;
        const bool isLoad = inst->opcode == NUR_OP_LOAD && inst->src[1]->kind != NUR_OPND_UNDEF;
        NUR_Operand* counted = isLoad ? inst->src[1] : source;
        if (counted->kind == NUR_OPND_IMMEDIATE) {
            counted->immediate += gap;
            continue;
        }
        Emitter code = Emitter::before(inst);
        const Value moved = code.add(NUR_TYPE_UINT, counted, gap);
        TZC_TRY(code.finish());
        moved.storeIn(counted);
    }
    return TZC_OK;
}

// A block may be larger than what is pushed, as long as the rest is not read. A function that is
// never called may still read it, so this is a warning and no error. The code reads the block by
// this name, or later by that of its address.
void warnOfLostRead(const NUR_Symbol* block, const NUR_Symbol* name,
                    const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    const NUR_Shader* shader = shaderOf(block);
    if (!rangeAt(layout, block->offset)) return;  // refused later, if anything needs it
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode != NUR_OP_LOAD || !inst->dest ||
                inst->src[0]->kind != NUR_OPND_SYMBOL || inst->src[0]->symbol != name ||
                inst->src[1]->kind != NUR_OPND_IMMEDIATE)
                continue;
            const uint32_t first = name->offset + inst->src[1]->immediate,
                           size = std::max(bytesInMemory(typeInMemory(inst->dest)), 1u),
                           byte = rangeAt(layout, first) ? first + size - 1 : first;
            if (rangeAt(layout, byte)) continue;
            return TZC_WARN(
                TZC_ERR_INVALID_ARGUMENT,
                "the resource layout has no push constants at byte %u, which the %s stage reads "
                "from '%s'",
                byte, stageName(shader), nameOf(block));
        }
    }
}

bool isPushed(const NUR_Symbol* block) {
    return block->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT;
}

}  // namespace

const TZC_PUSH_CONST_RANGE* tzc::rangeAt(const TZC_SHADER_RESOURCE_LAYOUT& layout, uint32_t byte) {
    for (const TZC_PUSH_CONST_RANGE& range : std::span(layout.pushConsts, layout.pushConstCount)) {
        // Without a sign, a byte in front of the range comes out as a large number.
        if (byte - range.offset < range.size) return &range;
    }
    return nullptr;
}

TZC_ERR tzc::countFromRanges(NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    for (uint32_t id : idsOf(shader->uniformBlocks)) {
        NUR_Symbol* block = symbolAt(shader, id);
        if (!isPushed(block)) continue;
        dropBinding(block, "has the flag NUR_BLOCK_PUSH_CONSTANT");
        warnOfLostRead(block, block, layout);
        const TZC_PUSH_CONST_RANGE* range = rangeAt(layout, block->offset);
        if (!range || range->offset == block->offset) continue;
        const uint32_t gap = block->offset - range->offset;
        for (NUR_Function* function : functionsOf(shader)) {
            for (NUR_Inst* inst : instsOf(function)) TZC_TRY(countFromBefore(block, gap, inst));
        }
    }
    return TZC_OK;
}

void tzc::placeInRanges(NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    for (uint32_t id : idsOf(shader->uniformBlocks)) {
        const NUR_Symbol* block = symbolAt(shader, id);
        const TZC_PUSH_CONST_RANGE* range = rangeAt(layout, block->offset);
        if (!isPushed(block) || !range) continue;
        nurSymbolSetOffset(symbolAt(shader, block->uniformBlock->uniformId), range->offset);
    }
}

void tzc::warnOfLostReads(const NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout) {
    for (uint32_t id : idsOf(shader->uniformBlocks)) {
        const NUR_Symbol* block = symbolAt(shader, id);
        if (isPushed(block))
            warnOfLostRead(block, symbolAt(shader, block->uniformBlock->uniformId), layout);
    }
}
