#include "hwpass/late/copied_regs.h"

#include "nur/code/questions.h"
#include "nur/emitter.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

bool isInvocationId(const NUR_Symbol* variable) {
    return isNamed(variable, NUR_NAME_GL_LOCAL_INVOCATION_ID) ||
           isNamed(variable, NUR_NAME_GL_GLOBAL_INVOCATION_ID);
}

// Whether the operand reads an input that has one value for the whole work group.
bool isSharedInput(const NUR_Operand* operand) {
    const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(operand);
    return variable && variable->storageClass == NUR_STORAGE_IN && !operand->isDest &&
           !isInvocationId(variable);
}

}  // namespace

TZC_ERR CopiedRegs::find(uint32_t copyCount) {
    copyCount_ = copyCount;
    TZC_TRY(isOwn_.resize(regCount_));
    TZC_TRY(variables_.resize(uint64_t{regCount_} * copyCount));
    for (NUR_Inst* inst : instsOf(shader_->mainFunction)) {
        forEachOperand(inst, [&](const NUR_Operand* operand) {
            if (!namesRegister(operand) || isSharedInput(operand)) return;
            // A store writes no register, and may name a variable that has none.
            const uint32_t reg = firstRegOf(operand->symbol);
            if (reg < regCount_) isOwn_[reg] = true;
        });
    }
    // Only the numbers: the registers' symbols are made as they are needed.
    NUR_Shader_AllocVirRegs(shader_, regCount_ * (copyCount - 1));
    return TZC_OK;
}

// The variable to which the registers `distance` further on belong.
TZC_ERR CopiedRegs::duplicateVariable(const NUR_Symbol* variable, uint32_t distance,
                                      NUR_Symbol** outDuplicate) {
    NUR_Symbol*& known = variables_[variable->firstVirReg + distance];
    if (!known) {
        NUR_Symbol model = *variable;
        model.storageClass = NUR_STORAGE_GLOBAL;
        model.flags &= ~NUR_SYMFLAG_UNUSED;
        model.firstVirReg += distance;
        if (model.endVirReg) model.endVirReg += distance;
        uint32_t id;
        TZC_TRY(NUR_Shader_DuplicateVariable(shader_, &model, &id));
        known = symbolAt(shader_, id);
    }
    *outDuplicate = known;
    return TZC_OK;
}

// What a copy has in place of a register: the register itself in copy 0, or when all share it. An
// operand may also name a variable, which stands for its first register. Its duplicate always names
// the register.
TZC_ERR CopiedRegs::findDuplicate(NUR_Symbol* symbol, uint32_t copy, NUR_Symbol** outDuplicate) {
    const uint32_t reg = firstRegOf(symbol);
    *outDuplicate = symbol;
    if (!copy || !isOwn(reg)) return TZC_OK;
    const uint32_t distance = copy * regCount_;
    if (symbol->kind == NUR_SYM_VARIABLE) {
        symbol = NUR_Shader_FindVirRegSymbol(shader_, reg);
        if (!symbol) return TZC_ERR_SYMBOL_NOT_FOUND;
    }
    *outDuplicate = NUR_Shader_FindVirRegSymbol(shader_, reg + distance);
    if (*outDuplicate) return TZC_OK;

    const NUR_Symbol* variable = variableOf(symbol);
    uint32_t id;
    TZC_TRY(NUR_Shader_AddSymbol(shader_, NUR_SYM_VIRREG, reg + distance,
                                 typeAt(shader_, symbol->typeId),
                                 variable ? NUR_STORAGE_NONE + 0u : symbol->storageClass, &id));
    NUR_Symbol* duplicate = *outDuplicate = symbolAt(shader_, id);
    duplicate->precision = symbol->precision;
    if (!variable) return TZC_OK;
    NUR_Symbol* owner;
    TZC_TRY(duplicateVariable(variable, distance, &owner));
    duplicate->variableId = owner->id;
    duplicate->regOffset = symbol->regOffset;
    duplicate->endVirReg = symbol->endVirReg ? symbol->endVirReg + distance : 0;
    return TZC_OK;
}

// No operand has an index register at this level, which would need a duplicate too.
TZC_ERR CopiedRegs::_tzcHWP_DuplicateOperandSymbol(NUR_Operand* operand, uint32_t copy) {
    return namesRegister(operand) ? findDuplicate(operand->symbol, copy, &operand->symbol) : TZC_OK;
}

// With two copies, a thread that the chip calls 3 is invocation 6 in copy 0, and 7 in copy 1. Only
// the dimension that is cut changes. The fourth channel of an id is the chip's, and comes along.
//
// All this begins the new code, which is written behind the old. That goes in the end.
TZC_ERR CopiedRegs::setUpInputs(uint32_t dimension) {
    const uint32_t enable = 1 << dimension;
    Emitter code = Emitter::atEnd(shader_->mainFunction);
    for (const uint32_t id : idsOf(shader_->attributes)) {
        const NUR_Symbol* input = symbolAt(shader_, id);
        const uint32_t reg = firstRegOf(input);
        NUR_Symbol* first = isOwn(reg) ? NUR_Shader_FindVirRegSymbol(shader_, reg) : nullptr;
        if (!first) continue;
        const Value all(first, NUR_TYPE_UINT_X4);
        const Value cut = all.channel(dimension).as(NUR_TYPE_UINT);
        if (isInvocationId(input)) code.into(cut).mul(cut, copyCount_);
        for (uint32_t copy = 1; copy < copyCount_; ++copy) {
            NUR_Symbol* own;
            if (!code.check(findDuplicate(first, copy, &own))) break;
            code.into(Dest(own, NUR_TYPE_UINT_X4)).mov(all);
            if (isInvocationId(input))
                code.into(Dest(own, NUR_TYPE_UINT).only(enable)).add(cut, copy);
        }
    }
    return code.finish();
}

}  // namespace tzc
