// Accesses to the work group's memory have opcodes of their own where it can lie on the chip. An
// access that goes there or elsewhere, by the pointer that it gets, could have neither: then all
// stay as they are, and a buffer holds the group's memory.
#include "analysis/address_origins.h"
#include "nur/constant/fold.h"
#include "opt/peephole/peephole.h"
#include "tzc/nur/constant.h"

namespace tzc {
namespace {

bool canGetLocal(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LOAD || inst->opcode == NUR_OP_STORE ||
           isGlobalAtomic(inst->opcode);
}

// The group's memory where the access may go there.
Origin originOf(const AddressOrigins& origins, const NUR_Inst* access) {
    const NUR_Symbol* base = NUR_Operand_GetUnderlyingSymbol(access->src[0]);
    return base && base->addressSpace == NUR_ADDRSPACE_GLOBAL
               ? Origin{}
               : origins.of(access, access->src[0], NUR_CHANNEL_X);
}

// Whether the instruction puts an address of the group's memory where nobody follows it: into other
// memory, or an array.
bool hidesAddress(const AddressOrigins& origins, const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (opcode != NUR_OP_STORE && opcode != NUR_OP_STARR && !isGlobalAtomic(opcode)) return false;
    for (const uint32_t channel : Channels(inst->dest->swizzle))
        if (origins.of(inst, sourcesOf(inst).back(), channel)) return true;
    return false;
}

// Whether the instruction compares an address of the group's memory with a constant, which can only
// be null. On the chip that is where the first group's memory begins.
bool testsForNull(const AddressOrigins& origins, const NUR_Inst* inst) {
    if (!inst->condition || !inst->srcCount) return false;
    const auto isAddress = [&](uint32_t which) {
        return bool{origins.of(inst, inst->src[which], NUR_CHANNEL_X)};
    };
    if (inst->srcCount == 1 || isOneOperandCondition(inst->condition)) return isAddress(0);
    return (isAddress(0) && NUR_Operand_IsConstOrInitUniform(inst->src[1])) ||
           (isAddress(1) && NUR_Operand_IsConstOrInitUniform(inst->src[0]));
}

void makeLocal(NUR_Shader* shader, NUR_Inst* access) {
    const uint32_t opcode = access->opcode;
    if (isGlobalAtomic(opcode)) {
        access->opcode = opcode - NUR_OP_ATOMADD + NUR_OP_ATOMADD_L;
        shader->flags |= NUR_SHADERFLAG_LOCAL_ATOMICS;
    } else {
        access->opcode = opcode == NUR_OP_LOAD ? NUR_OP_LOAD_L : NUR_OP_STORE_L;
    }
}

}  // namespace

TZC_ERR useLocalMemory(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    AddressOrigins origins(shader, worker->duInfo, worker->mm, holdsGroupMemory);
    TZC_TRY(origins.find());
    if (anyInst(shader, [&](const NUR_Inst* inst) {
            return hidesAddress(origins, inst) || testsForNull(origins, inst) ||
                   (canGetLocal(inst) && originOf(origins, inst).isVarious);
        }))
        return TZC_OK;
    for (NUR_Inst* inst : AllInsts(shader))
        if (canGetLocal(inst) && originOf(origins, inst)) makeLocal(shader, inst);
    // Later passes must know that the chip's local memory is in use.
    shader->flags |= NUR_SHADERFLAG_LOCAL_MEMORY;
    return TZC_OK;
}

}  // namespace tzc
