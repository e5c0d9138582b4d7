// Where a parameter is passed by reference, the copy of an inlined function may work on the
// argument itself. Then the move before or behind the call goes:
//
//     MOV   p, a
//     CALL  f             f:  MUL  r, p, 2             MUL  b, a, 2
//     MOV   b, r
#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/common/variables.h"
#include "opt/inliner/site.h"
#include "tzc/nur/query.h"

namespace tzc {
namespace {

// Whether the callee can work on `outer` itself in place of its parameter's register `reg`. It must
// not change an argument that only goes in, nor may anything else in it reach that variable: no
// operand of its own, no callee, no index that is known only at run time, and no EMIT an output.
bool canStandIn(const NUR_Function* callee, const NUR_Symbol* reg, const NUR_Operand* outer) {
    const Regs argument = {regOf(outer), hasRegNumber(outer), NUR_ENABLE_XYZW};
    bool canDo = true;
    for (NUR_Inst* inst : instsOf(callee)) {
        const uint32_t written = regOf(inst->dest);
        canDo &= !isCall(inst) && (outer->isDest || written != reg->regNumber) &&
                 !(isEmit(inst) && namesOutput(outer));
        forEachOperand(inst, [&](NUR_Operand* operand) {
            const Regs touched = operand->isDest ? regsWritten(inst) : regsRead(inst, operand);
            canDo &= !hasRunTimeIndex(operand) && !touched.overlaps(argument);
        });
    }
    return canDo;
}

// The one plain move, among those next to the call, that carries all of the register.
NUR_Inst* findArgumentMove(const Site& site, const NUR_Symbol* reg, bool isInput) {
    NUR_Inst* move = NUR_Inst_FindCallParamInst(site.callee, site.call, isInput, reg, nullptr);
    for (const NUR_Inst* inst = move; inst && inst != site.call;
         inst = isInput ? inst->next : inst->prev) {
        if (inst->opcode != NUR_OP_MOV && inst->opcode != NUR_OP_NOP) return nullptr;
    }
    if (!move) return nullptr;
    for (const NUR_Operand* operand : {move->dest, move->src[0]}) {
        if (operand->kind != NUR_OPND_SYMBOL || isModifiedOrShifted(operand) || isIndexed(operand))
            return nullptr;
    }
    const uint32_t enable = move->dest->swizzle;
    const uint32_t wanted = isBuiltinType(reg->typeId) ? NUR_TypeId_Conv2Enable(reg->typeId) : 0;
    const bool isWhole = !wanted || enable == wanted;
    const bool isInPlace =
        NUR_Swizzle_KeepEnabledChannels(enable, move->src[0]->swizzle) == NUR_SWIZZLE_XYZW;
    // A whole argument hides what was written before it, but a result may have several readers.
    const bool isOnlyOne =
        isInput || !NUR_Inst_FindCallParamInst(site.callee, move, /*backward=*/0, reg, nullptr);
    return isWhole && isInPlace && isOnlyOne ? move : nullptr;
}

// Whether another of the moves around the call names the register: f(x, x).
bool isPassedTwice(const Site& site, const NUR_Inst* move, uint32_t reg) {
    for (const bool isBefore : {true, false}) {
        const NUR_Inst* inst = site.call;
        while ((inst = isBefore ? inst->prev : inst->next) &&
               (inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_NOP)) {
            const bool isNamed = inst->opcode == NUR_OP_MOV &&
                                 (regOf(inst->dest) == reg || regOf(inst->src[0]) == reg);
            if (inst != move && isNamed) return true;
        }
    }
    return false;
}

}  // namespace

TZC_ERR useArgument(Site& site, const NUR_Symbol* parameter, bool* outIsDone) {
    const bool isInput = parameter->storageClass == NUR_STORAGE_INPARM;
    if (!(parameter->flags & NUR_SYMFLAG_PASS_BY_REF) || regCountOfVariable(parameter) != 1 ||
        (!isInput && parameter->storageClass != NUR_STORAGE_OUTPARM)) {
        return TZC_OK;
    }
    const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(site.shader, parameter->firstVirReg);
    NUR_Inst* move = reg ? findArgumentMove(site, reg, isInput) : nullptr;
    if (!move) return TZC_OK;
    const NUR_Operand* outer = isInput ? move->src[0] : move->dest;
    if (!canStandIn(site.callee, reg, outer) ||
        (hasRegNumber(outer) && isPassedTwice(site, move, regOf(outer))))
        return TZC_OK;
    TZC_TRY(site.twins().set(reg, outer->symbol));
    TZC_TRY(site.twins().set(parameter, outer->symbol));
    *outIsDone = true;
    return NUR_Function_ChangeInstToNop(site.caller, move);
}

}  // namespace tzc
