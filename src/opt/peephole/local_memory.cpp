// Accesses to the work group's memory have opcodes of their own. To know them, one must know which
// addresses point there.
#include <cstring>

#include "opt/peephole/addresses.h"

namespace tzc {

bool namesLocalMemory(const NUR_Shader* shader, const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || operand->symbol->kind != NUR_SYM_UNIFORM) return false;
    const char* name = textAt(shader, operand->symbol->nameId);
    return !std::strcmp(name, "#sh_local_address") || !std::strcmp(name, "#sh_sharedVar");
}

namespace {

bool TZC_PH_IsLocalAddress(const TZC_PH_CONTEXT& context, const NUR_Inst* inst,
                           const NUR_Operand* operand) {
    return namesLocalMemory(context.shader, operand) ||
           std::ranges::any_of(context.chains.defsOf(inst, operand), [&](uint32_t def) {
               return context.localAddresses.contains(defAt(context.chains.du, def)->inst);
           });
}

// What is loaded through an address is no address itself.
TZC_ERR markLocalAddress(TZC_PH_CONTEXT& context, const NUR_Inst* inst) {
    return readsMemory(inst->opcode) || writesMemory(inst->opcode)
               ? TZC_OK
               : context.localAddresses.set(inst);
}

}  // namespace

// Marks every address in the work group's memory, beginning with the uniform that holds the first:
// to follow each address back to the uniform would look at many instructions twice.
TZC_ERR findLocalAddresses(TZC_PH_CONTEXT& context) {
    for (const NUR_Function* function : functionsOf(context.shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            const auto isLocal = [&](const NUR_Operand* source) {
                return namesLocalMemory(context.shader, source);
            };
            if (std::ranges::any_of(sourcesOf(inst), isLocal))
                TZC_TRY(markLocalAddress(context, inst));
        }
    }
    for (uint32_t i = 0; i < context.localAddresses.size(); ++i) {
        UseTable* uses;
        TZC_TRY(TZC_PH_CollectDestUsages(
            context, const_cast<NUR_Inst*>(context.localAddresses.begin()[i].key), &uses));
        for (const Use use : *uses) {
            if (!use.isOutput()) TZC_TRY(markLocalAddress(context, use.inst));
        }
    }
    return TZC_OK;
}

TZC_ERR noteWhetherLocal(TZC_PH_CONTEXT& context, const NUR_Inst* added, bool isLocal) {
    context.localAddresses.erase(added);
    return isLocal ? context.localAddresses.set(added) : TZC_OK;
}

TZC_ERR convertToLocalAccess(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (opcode != NUR_OP_LOAD && opcode != NUR_OP_STORE && !isGlobalAtomic(opcode)) return TZC_OK;
    const NUR_Symbol* base = NUR_Operand_GetUnderlyingSymbol(inst->src[0]);
    if ((base && base->addressSpace == NUR_ADDRSPACE_GLOBAL) ||
        !TZC_PH_IsLocalAddress(context, inst, inst->src[0]))
        return TZC_OK;
    if (isGlobalAtomic(opcode)) {
        inst->opcode = opcode - NUR_OP_ATOMADD + NUR_OP_ATOMADD_L;
        context.shader->flags |= NUR_SHADERFLAG_LOCAL_ATOMICS;
    } else {
        inst->opcode = opcode == NUR_OP_LOAD ? NUR_OP_LOAD_L : NUR_OP_STORE_L;
    }
    return TZC_OK;
}

}  // namespace tzc
