// Finds the registers that something may read or write unseen, and that the optimiser therefore
// leaves alone.
#include "opt/common/hidden_regs.h"

#include <cassert>

#include "nur/shader/debugged.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/variables.h"
#include "tzc/nur/type.h"

namespace tzc {
namespace {

uint32_t regCountOfType(const NUR_Shader* shader, uint32_t typeId) {
    if (isBuiltinType(typeId)) return builtinType(typeId).regCount;
    const NUR_Type* type = typeAt(shader, typeId);
    return type ? NUR_Type_GetVirRegCount(shader, type, kOwnLength) : 1;
}

// Whether the operand names an array of which its instruction may touch any element. That hides
// nothing: regsOfArrayAccess() and the chains count with all of them.
bool standsForArray(const NUR_Inst* inst, const NUR_Operand* operand) {
    return inst->opcode == NUR_OP_COPY || (inst->opcode == NUR_OP_STARR && operand == inst->dest) ||
           (inst->opcode == NUR_OP_LDARR && operand == inst->src[0]);
}

bool isSharedWithOthers(const NUR_Shader* shader, const NUR_Operand* operand) {
    return hasAttributeMemory(shader) && isInAttributeMemory(operand);
}

// A quick answer for nearly all instructions, where no attribute lies in memory. HiddenRegs::look()
// must find nothing to hide in what passes here.
inline bool isSurelySeen(const NUR_Operand* operand) {
    constexpr uint32_t kHoldOthers =
        1 << NUR_OPND_TEXLD | 1 << NUR_OPND_PARAMETERS | 1 << NUR_OPND_ARRAY;
    if (operand->kind != NUR_OPND_SYMBOL)
        return !namesSymbol(operand->kind) && !(kHoldOthers >> operand->kind & 1);
    if (operand->indexWord) return false;
    const uint32_t kind = operand->symbol->kind;
    return kind == NUR_SYM_UNIFORM ||
           (kind == NUR_SYM_VIRREG && !(operand->flags & NUR_OPNDFLAG_HAS_HW_REG) &&
            isBuiltinType(operand->typeId) && builtinType(operand->typeId).regCount <= 1);
}

inline bool isSurelySeen(const NUR_Inst* inst) {
    if (inst->dest && !isSurelySeen(inst->dest)) return false;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (!isSurelySeen(source)) return false;
    }
    return true;
}

}  // namespace

TZC_ERR HiddenRegs::find(NUR_Shader* shader) {
    TZC_TRY(kinds_.resize(NUR_Shader_GetVirRegCount(shader)));
    const bool isQuick = !hasAttributeMemory(shader);
    for (const NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (isQuick && isSurelySeen(inst)) continue;
            forEachOperand(inst, [&](const NUR_Operand* operand) { look(shader, inst, operand); });
        }
    }
    if (awaitsCallers(shader)) hideInterface(shader);
    forEachDebugged(shader, [this](uint32_t first, uint32_t last) {
        hide(first, last - first + 1, kDebugged);
    });
    return TZC_OK;
}

TZC_ERR HiddenRegs::findAndNote(NUR_Shader* shader, TZC_DU_INFO* du) {
    if (du && du->seesAllRegs) {
        assert(find(shader) != TZC_OK || !hasAny_);  // debug builds look all the same
        return TZC_OK;
    }
    TZC_TRY(find(shader));
    if (du) du->seesAllRegs = !hasAny_;
    return TZC_OK;
}

bool HiddenRegs::isAny(const Regs& regs, uint32_t kinds) const {
    for (uint32_t i = 0; i < regs.count; ++i) {
        if (isAny(regs.first + i, kinds)) return true;
    }
    return false;
}

void HiddenRegs::look(NUR_Shader* shader, const NUR_Inst* inst, const NUR_Operand* operand) {
    if (!namesSymbol(operand->kind)) return;
    hasAny_ |= namesOtherwise(operand);
    if (isIndexedByRegister(operand)) hideVariable(symbolAt(shader, indexSymbolId(operand)));
    const uint32_t first = firstRegOf(operand->symbol);
    if (first == NUR_NONE) return;
    const uint32_t count =
        standsForArray(inst, operand) ? 1 : regCountOfType(shader, operand->typeId);
    if (count <= 1 && hasRegNumber(operand) && !isIndexed(operand) &&
        !(operand->flags & NUR_OPNDFLAG_HAS_HW_REG) && !isSharedWithOthers(shader, operand)) {
        return;
    }
    hideVariable(operand->symbol);
    // A value may also take several registers that belong to no variable.
    const uint32_t index = operand->isImmediateIndex ? static_cast<uint32_t>(operand->index) : 0;
    hide(first + index + operand->subIndex, count);
}

void HiddenRegs::hide(uint32_t first, uint32_t count, Kind kind) {
    if (first >= kinds_.size()) return;
    hasAny_ = true;
    for (uint32_t i = 0; i < std::min(count, kinds_.size() - first); ++i) kinds_[first + i] |= kind;
}

// All registers of the variable that the symbol is, or is a register of.
void HiddenRegs::hideVariable(const NUR_Symbol* symbol) {
    if (symbol && symbol->kind == NUR_SYM_VIRREG) {
        hide(symbol->regNumber, 1);
        symbol = variableOf(symbol);
    }
    if (symbol) hide(firstRegOf(symbol), regCountOfVariable(symbol));
}

void HiddenRegs::hideInterface(const NUR_Shader* shader) {
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const uint32_t id : idsOf(function->parameters)) {
            hideVariable(NUR_Function_GetSymFromId(function, id));
        }
    }
    for (const uint32_t id : idsOf(shader->globals)) {
        const NUR_Symbol* variable = symbolAt(shader, id);
        if (variable && variable->storageClass == NUR_STORAGE_GLOBAL) hideVariable(variable);
    }
}

}  // namespace tzc
