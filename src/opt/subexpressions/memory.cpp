// Tells loads and stores of different buffers apart, and those of different parts of one.
#include "opt/subexpressions/memory.h"

namespace tzc {

namespace {

// The uniform with the start of the buffer that the instruction accesses, be it at a distance from
// there; null when that is unknown.
const NUR_Operand* bufferOf(const Chains& chains, NUR_Inst* inst) {
    NUR_Operand* base = inst->src[0];
    if (namesUniform(base)) return base;
    const NUR_Inst* sum = hasRegNumber(base) ? chains.onlyDefOf(inst, base) : nullptr;
    return sum && sum->opcode == NUR_OP_ADD && namesUniform(sum->src[0]) && isLiteral(sum->src[1])
               ? sum->src[0]
               : nullptr;
}

// Several variables may read and write one binding.
bool shareBinding(const NUR_Symbol* a, const NUR_Symbol* b) {
    return a->binding >= 0 && a->binding == b->binding && a->descriptorSet == b->descriptorSet;
}

}  // namespace

bool mayBeStoredTo(const Chains& chains, NUR_Inst* load) {
    if (!isPlainLoad(load->opcode)) return readsMemory(load->opcode);
    const NUR_Operand* buffer = bufferOf(chains, load);
    return !buffer || buffer->symbol->storageClass != NUR_UNIFORM_UNIFORM_BLOCK_ADDR;
}

bool missesLoad(const Chains& chains, const NUR_Shader* shader, NUR_Inst* store, NUR_Inst* load) {
    constexpr uint32_t kWidestAccess = 16;  // bytes
    if (!isPlainStore(store->opcode)) return false;
    if (load->opcode == NUR_OP_ATTR_LD) return true;
    if (!isPlainLoad(load->opcode)) return false;
    const NUR_Operand* written = bufferOf(chains, store);
    const NUR_Operand* read = written ? bufferOf(chains, load) : nullptr;
    if (!read) return false;
    // Two pointers that a kernel is given may lead into one buffer.
    if (!NUR_Operand_IsSameSymbolAndIndexing(written, read)) {
        return shader->clientApi != NUR_API_CL && !hasRunTimeIndex(written) &&
               !hasRunTimeIndex(read) && !shareBinding(written->symbol, read->symbol);
    }
    if (written != store->src[0] || read != load->src[0]) return false;
    const NUR_Operand* a = store->src[1];
    const NUR_Operand* b = load->src[1];
    if (a->kind != NUR_OPND_IMMEDIATE || b->kind != NUR_OPND_IMMEDIATE || isModifiedOrShifted(a) ||
        isModifiedOrShifted(b))
        return false;
    // Both count from one address, and lie so far apart that they do not meet.
    return nurSwizzleChannel(store->src[0]->swizzle, 0) ==
               nurSwizzleChannel(load->src[0]->swizzle, 0) &&
           fitsOneRegister(store->dest->typeId) &&
           std::max(a->immediate, b->immediate) - std::min(a->immediate, b->immediate) >=
               kWidestAccess;
}

}  // namespace tzc
