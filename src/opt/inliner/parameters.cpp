// Which parameters the copies of an inlined function have to share.
//
// A copy can have a parameter of its own only when each value that goes in is written right before
// the call, and each one that comes out is read right behind it. The optimiser may have done away
// with such moves. When f has `inout p`, this is f(f(a)):
//
//     MOV   p, a
//     CALL  f
//     CALL  f               takes p as the first call has left it, so both copies must use one p
//
// Nor can it when the parameter has a *far name*: a function that the callee calls names it, as
// those of a legacy kernel may name its arguments.
#include <algorithm>

#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/common/variables.h"
#include "opt/inliner/inliner.h"

namespace tzc {
namespace {

// Goes through the code of a caller. A parameter stays shared if this meets
//
//     a write      that is partial, or of a channel that was written for the same call before
//     a read       where no call has left a result, or behind a new write; or by a texture read
//     the call     before all of a value that goes in was written, or after a write to a parameter
//                  that only comes out
//     a label, a jump, another call or the end, before the call for which something was written
//     any access   through an index, or to the parameter as a whole
class ParameterWalk {
  public:
    ParameterWalk(TZC_MM* mm, const NUR_Function* callee, Set<const NUR_Symbol*>& shared)
        : mm_(mm), callee_(callee), regs_(mm), shared_(shared) {}

    TZC_ERR run(const NUR_Function* caller, bool hasFarNames) {
        for (const uint32_t id : idsOf(callee_->parameters))
            TZC_TRY(addRegs(NUR_Function_GetSymFromId(callee_, id)));
        if (regs_.empty()) return TZC_OK;
        for (NUR_Inst* inst : instsOf(caller)) {
            if (mayNameReg(inst)) {
                forEachSource(inst, [&](const NUR_Operand* source) { read(inst, source); });
                if (inst->dest) write(inst);
            }
            if (inst->opcode == NUR_OP_CALL && NUR_Inst_GetCallee(inst) == callee_) {
                call();
            } else if (isTouched_ &&
                       (isCall(inst) || inst->opcode == NUR_OP_LABEL || jumpTarget(inst))) {
                leaveStraightCode();
            }
        }
        leaveStraightCode();
        if (hasFarNames) TZC_TRY(lookBelow());
        for (const auto& [number, reg] : regs_) {
            if (reg.isShared) TZC_TRY(shared_.set(wholeOf(reg.parameter)));
        }
        return TZC_OK;
    }

  private:
    struct Reg {
        const NUR_Symbol* parameter;
        uint32_t channels;  // of a value; none for samplers and the like
        uint32_t written;   // for the call to come
        bool holdsResult;
        bool isShared;
    };

    TZC_ERR addRegs(const NUR_Symbol* parameter) {
        for (uint32_t i = 0; parameter && i < regCountOfVariable(parameter); ++i) {
            const NUR_Symbol* reg =
                NUR_Shader_FindVirRegSymbol(callee_->shader, firstRegOf(parameter) + i);
            if (!reg) continue;
            firstReg_ = std::min(firstReg_, reg->regNumber);
            lastReg_ = std::max(lastReg_, reg->regNumber);
            const bool isNumber = isFloatType(reg->typeId) || isIntegerType(reg->typeId);
            TZC_TRY(regs_.set(reg->regNumber,
                              {parameter, isNumber ? NUR_TypeId_Conv2Enable(reg->typeId) : 0}));
        }
        return TZC_OK;
    }

    // Most instructions name registers from elsewhere, and nothing else. This soon says so, for a
    // caller is searched once for each function that comes into it.
    bool mayNameReg(const NUR_Inst* inst) const {
        const auto isElsewhere = [this](const NUR_Operand* operand) {
            if (!operand || operand->kind == NUR_OPND_IMMEDIATE || operand->kind == NUR_OPND_LABEL)
                return true;
            return operand->kind == NUR_OPND_SYMBOL && operand->symbol->kind == NUR_SYM_VIRREG &&
                   !isIndexedByRegister(operand) &&
                   operand->symbol->regNumber - firstReg_ > lastReg_ - firstReg_;
        };
        return !isElsewhere(inst->dest) || !std::ranges::all_of(sourcesOf(inst), isElsewhere);
    }

    // Notes what any access, read or write, says about sharing: the last line of the table above.
    // Returns the register that the operand names, or null if no parameter has it.
    Reg* noteAccess(const NUR_Inst* inst, const NUR_Operand* operand) {
        if (!namesSymbol(operand->kind)) return nullptr;
        if (isIndexedByRegister(operand)) {
            Reg* index = regs_.find(firstRegOf(symbolAt(callee_->shader, indexSymbolId(operand))));
            if (index) index->isShared = true;
        }
        const uint32_t number = firstRegOf(operand->symbol);
        Reg* reg = number >= firstReg_ && number <= lastReg_ ? regs_.find(number) : nullptr;
        if (!reg) return nullptr;
        reg->isShared |=
            operand->symbol->kind != NUR_SYM_VIRREG || isIndexed(operand) || mayTouchArray(inst);
        isTouched_ = true;
        return reg;
    }

    void read(const NUR_Inst* inst, const NUR_Operand* source) {
        if (Reg* reg = noteAccess(inst, source)) {
            // A texture read goes on reading the parameter, though redirectResults() could change
            // that.
            reg->isShared |=
                !reg->holdsResult || reg->written || nurOpcodeIsTextureSample(inst->opcode);
        }
    }

    void write(const NUR_Inst* inst) {
        if (Reg* reg = noteAccess(inst, inst->dest)) {
            reg->isShared |=
                reg->written & inst->dest->swizzle || NUR_Inst_IsPartialDestWrite(inst);
            reg->written |= inst->dest->swizzle;
        }
    }

    void call() {
        for (auto& [number, reg] : regs_) {
            const uint32_t storage = reg.parameter->storageClass;
            const bool isComplete = reg.written && !(reg.channels & ~reg.written);
            reg.isShared |= storage == NUR_STORAGE_OUTPARM ? reg.written != 0 : !isComplete;
            reg.written = 0;
            reg.holdsResult = storage != NUR_STORAGE_INPARM;
        }
        isTouched_ = true;
    }

    void leaveStraightCode() {
        if (!std::exchange(isTouched_, false)) return;
        for (auto& [number, reg] : regs_) {
            reg.isShared |= std::exchange(reg.written, 0) != 0;
            reg.holdsResult = false;
        }
    }

    // Looks for far names in all that the callee leads to.
    TZC_ERR lookBelow() {
        Set<const NUR_Function*> below(mm_);
        TZC_TRY(below.set(callee_));
        for (uint32_t i = 0; i < below.size(); ++i) {
            for (NUR_Inst* inst : instsOf(below.begin()[i].key)) {
                if (calleeNode(inst)) TZC_TRY(below.set(inst->dest->function));
                if (i == 0 || !mayNameReg(inst)) continue;
                forEachOperand(inst, [&](const NUR_Operand* operand) {
                    if (Reg* reg = noteAccess(inst, operand)) reg->isShared = true;
                });
            }
        }
        return TZC_OK;
    }

    TZC_MM* mm_;
    const NUR_Function* callee_;
    Map<uint32_t, Reg> regs_;
    uint32_t firstReg_ = NUR_NONE;  // most operands name none from here
    uint32_t lastReg_ = 0;          // to here
    Set<const NUR_Symbol*>& shared_;
    bool isTouched_ = false;  // since leaveStraightCode(), which has something to do then
};

}  // namespace

const NUR_Symbol* wholeOf(const NUR_Symbol* parameter) {
    const auto ownerOf = [shader = shaderOf(parameter)](uint32_t number) {
        const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, number);
        const NUR_Symbol* owner = reg ? variableOf(reg) : nullptr;
        return owner && owner->kind == NUR_SYM_VARIABLE ? owner : nullptr;
    };
    const NUR_Symbol* owner = ownerOf(firstRegOf(parameter));
    const NUR_Symbol* whole = owner && NUR_Symbol_SpansMultipleRegs(owner) ? owner : parameter;
    // Where an index may lead from one member to the next, each counts as reaching to the end.
    while (const NUR_Symbol* previous = ownerOf(firstRegOf(whole) - 1)) {
        if (previous->endVirReg <= firstRegOf(whole)) break;
        whole = previous;
    }
    return whole;
}

TZC_ERR findFarNames(TZC_MM* mm, const NUR_Shader* shader, bool* outHas) {
    Map<uint32_t, const NUR_Function*> owners(mm);  // of the registers of parameters
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const uint32_t id : idsOf(function->parameters)) {
            const NUR_Symbol* parameter = NUR_Function_GetSymFromId(function, id);
            for (uint32_t i = 0; parameter && i < regCountOfVariable(parameter); ++i)
                TZC_TRY(owners.set(firstRegOf(parameter) + i, function));
        }
    }
    Set<const NUR_Function*> callees(mm);  // of the function at hand
    for (const NUR_Function* function : functionsOf(shader)) {
        callees.clear();
        for (NUR_Inst* inst : instsOf(function))
            if (calleeNode(inst)) TZC_TRY(callees.set(inst->dest->function));
        const auto isFar = [&](const NUR_Symbol* symbol) {
            const NUR_Function* owner = symbol ? owners.get(firstRegOf(symbol)) : nullptr;
            return owner && owner != function && !callees.contains(owner);
        };
        for (NUR_Inst* inst : instsOf(function)) {
            forEachOperand(inst, [&](const NUR_Operand* operand) {
                if (!namesSymbol(operand->kind)) return;
                *outHas |=
                    isFar(operand->symbol) || (isIndexedByRegister(operand) &&
                                               isFar(symbolAt(shader, indexSymbolId(operand))));
            });
        }
    }
    return TZC_OK;
}

TZC_ERR findSharedParameters(const TZC_IL_CONTEXT& context, const NUR_Function* caller,
                             const NUR_Function* callee, Set<const NUR_Symbol*>& shared) {
    return ParameterWalk(context.mm, callee, shared).run(caller, context.hasFarNames);
}

}  // namespace tzc
