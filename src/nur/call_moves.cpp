// The moves around a call, which write the registers of the callee's parameters before it and read
// them behind it. With p and r for such registers, `b = f(a)` is
//
//     MOV  p, a
//     CALL f
//     MOV  b, r
//
// When the call is inlined, or gets another callee, the moves must name other registers than p and
// r: NUR_Function_MapCallSiteParameters() shows both cases.
#include "nur/code/opcode_table.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/hash_table.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/query.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

bool isOperandOf(const NUR_Operand* operand, const NUR_Symbol* parameter) {
    const uint32_t kind = operand->kind;
    if (kind != NUR_OPND_SYMBOL && kind != NUR_OPND_VIRREG && kind != NUR_OPND_SAMPLER_INDEXING)
        return false;
    // Nothing belongs to a register.
    return operand->symbol == parameter ||
           (parameter->kind != NUR_SYM_VIRREG &&
            NUR_Symbol_BelongsToVariable(operand->symbol, parameter));
}

NUR_Operand* sourceOf(NUR_Inst* inst, const NUR_Symbol* parameter) {
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (!source) continue;
        if (isOperandOf(source, parameter)) return source;
        if (source->kind != NUR_OPND_PARAMETERS || !source->parameters) continue;
        for (NUR_Operand* arg : argsOf(source->parameters)) {
            if (arg && isOperandOf(arg, parameter)) return arg;
        }
    }
    return nullptr;
}

// What a call writes to a register of a parameter. Pointers and samplers come as a whole.
uint32_t channelsOf(const NUR_Symbol* reg) {
    const uint32_t enable = isBuiltinType(reg->typeId) ? NUR_TypeId_Conv2Enable(reg->typeId) : 0;
    return enable ? enable : uint32_t{NUR_ENABLE_X};
}

NUR_Symbol* regSymbol(NUR_Function* function, const NUR_Symbol* parameter, uint32_t reg) {
    return NUR_Shader_FindVirRegSymbol(function->shader, parameter->firstVirReg + reg);
}

// The same for the parameter in that place of the function; null when there is none.
const NUR_Symbol* regSymbolAt(NUR_Function* function, uint32_t place, uint32_t reg) {
    const auto parameters = idsOf(function->parameters);
    const NUR_Symbol* parameter = place < parameters.size()
                                      ? NUR_Function_GetSymFromId(function, parameters[place])
                                      : nullptr;
    return parameter ? regSymbol(function, parameter, reg) : nullptr;
}

}  // namespace

NUR_Inst* NUR_Inst_FindCallParamInst(const NUR_Function* calledFunction, NUR_Inst* start,
                                     uint32_t backward, const NUR_Symbol* parameter,
                                     NUR_Operand** outOperand) {
    NUR_Inst* inst = start;
    while ((inst = backward ? inst->prev : inst->next)) {
        if (inst->opcode == NUR_OP_CALL && NUR_Inst_GetCallee(inst) == calledFunction) {
            return nullptr;
        }
        NUR_Operand* found = nullptr;
        if (!backward) {
            found = sourceOf(inst, parameter);
        } else if (opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_DEST && inst->dest &&
                   isOperandOf(inst->dest, parameter)) {
            found = inst->dest;
        }
        if (found) {
            if (outOperand) *outOperand = found;
            return inst;
        }
    }
    return nullptr;
}

namespace {

// What the moves name, and what they shall name.
struct Renaming {
    const NUR_Symbol* from;
    const NUR_Symbol* to;
};

void redirect(NUR_Function* caller, NUR_Operand* operand, const NUR_Symbol* to) {
    NUR_Operand_SetSymbolWithType(operand, caller, to->id, operand->typeId);
}

// Each channel may have a move of its own. `missing` are those that the call wants.
void redirectWriters(const NUR_Function* callee, NUR_Function* caller, NUR_Inst* beforeCall,
                     uint32_t missing, const Renaming& reg) {
    NUR_Operand* operand;
    NUR_Inst* inst = beforeCall;
    while (missing &&
           (inst = NUR_Inst_FindCallParamInst(callee, inst, /*backward=*/1, reg.from, &operand))) {
        missing &= ~uint32_t{operand->swizzle};
        redirect(caller, operand, reg.to);
    }
}

void redirectReaders(const NUR_Function* callee, NUR_Function* caller, NUR_Inst* afterCall,
                     const Renaming& reg) {
    if (reg.from == reg.to) return;  // the inner loop would find the same operand for ever
    NUR_Operand* operand;
    NUR_Inst* inst = afterCall;
    while ((inst = NUR_Inst_FindCallParamInst(callee, inst, /*backward=*/0, reg.from, &operand))) {
        for (; operand; operand = sourceOf(inst, reg.from)) redirect(caller, operand, reg.to);
    }
}

}  // namespace

// With `useMap`, as this library's inliner calls it, the call is about to be inlined. The moves
// name the parameters' registers p and r, and `map` leads to those that the inlined code uses, x
// and y:
//
//     MOV  p, a      becomes      MOV  x, a
//     MOV  b, r                   MOV  b, y
//
// Without it, as only others do, the moves name what `map` has for the parameters of `oldCallee`.
// If the CALL has got another callee since, with the parameters q and s, they follow that:
//
//     MOV  x, a      becomes      MOV  q, a
//     MOV  b, y                   MOV  b, s
TZC_ERR NUR_Function_MapCallSiteParameters(NUR_Shader*, NUR_Function* callee,
                                           NUR_Function* oldCallee, NUR_Function* caller,
                                           NUR_Inst* beforeCall, NUR_Inst* afterCall,
                                           uint32_t useMap, TZC_HASH_TABLE* map) {
    for (uint32_t i = 0; i < oldCallee->parameters.count; ++i) {
        const NUR_Symbol* parameter =
            NUR_Function_GetSymFromId(oldCallee, oldCallee->parameters.ids[i]);
        if (!parameter || parameter->kind != NUR_SYM_VARIABLE) continue;
        const uint32_t storage = parameter->storageClass;
        const uint32_t regCount = NUR_Symbol_GetVirRegCount(oldCallee->shader, parameter);
        for (uint32_t offset = 0; offset < regCount; ++offset) {
            const NUR_Symbol* own = regSymbol(oldCallee, parameter, offset);
            if (!own) continue;
            void* found = nullptr;
            if (map) tzcHTBL_DirectTestAndGet(map, own, &found);
            const NUR_Symbol* mapped = found ? static_cast<const NUR_Symbol*>(found) : own;

            Renaming reg = {mapped, mapped};
            if (useMap) {
                reg.from = own;
            } else if (callee != oldCallee) {
                reg.to = regSymbolAt(callee, i, offset);
            }
            if (!reg.to) continue;
            if (beforeCall && (storage == NUR_STORAGE_INPARM || storage == NUR_STORAGE_IOPARM))
                redirectWriters(callee, caller, beforeCall, channelsOf(own), reg);
            if (afterCall && (storage == NUR_STORAGE_OUTPARM || storage == NUR_STORAGE_IOPARM))
                redirectReaders(callee, caller, afterCall, reg);
        }
    }
    return TZC_OK;
}
