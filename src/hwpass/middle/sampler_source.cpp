#include "hwpass/middle/sampler_source.h"

#include "hwpass/edit.h"
#include "hwpass/walks.h"
#include "nur/symbol/reg_symbol.h"

namespace tzc {
namespace {

bool isRegister(const NUR_Operand* operand) {
    return namesSymbol(operand->kind) && firstRegOf(operand->symbol) != NUR_NONE &&
           !(operand->symbol->flags & NUR_SYMFLAG_NO_VIRREG);
}

// The last instruction above `reader` that copies something to this channel of the register.
NUR_Inst* copyAbove(const NUR_Inst* reader, const NUR_Symbol* reg, uint32_t channel) {
    for (NUR_Inst* inst = reader->prev; inst; inst = inst->prev) {
        const bool copies = inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_MOVA ||
                            inst->opcode == NUR_OP_LDARR || inst->opcode == NUR_OP_GET_SAMPLER_IDX;
        if (copies && symbolIn(inst->dest) && firstRegOf(inst->dest->symbol) == firstRegOf(reg) &&
            nurEnableHas(inst->dest->swizzle, channel))
            return inst;
    }
    return nullptr;
}

}  // namespace

SamplerSource _tzcIMG_TraceSamplerSource(const NUR_Inst* start, const NUR_Operand* source) {
    const uint32_t baseSampler = functionOf(start)->shader->baseSamplerId;
    SamplerSource found;
    // In each round `reader` reads `source`, and of what that gives only this channel counts.
    uint32_t channel = NUR_CHANNEL_X;
    for (const NUR_Inst* reader = start; isRegister(source);) {
        channel = nurSwizzleChannel(source->swizzle, channel);
        NUR_Inst* copy = copyAbove(reader, source->symbol, channel);
        if (!copy) return {};
        reader = copy;
        source = copy->src[0];
        if (copy->opcode == NUR_OP_MOV || copy->opcode == NUR_OP_MOVA) continue;

        // LDARR or GET_SAMPLER_IDX: an element of source 0, which source 1 chooses.
        channel = NUR_CHANNEL_X;
        const NUR_Operand* index = copy->src[1];
        if (copy->opcode == NUR_OP_LDARR && source->symbol->id == baseSampler) {
            // The base sampler stands for all samplers. Its index, for one of them, leads on:
            //
            //     GET_SAMPLER_IDX  i, maps, 2
            //     LDARR            s, base, i         s is maps[2]
            source = index;
        } else if (!isFirstElement(index)) {
            found.index = index;
            found.choice = copy;
        }
    }
    found.operand = source;
    return found;
}

}  // namespace tzc
