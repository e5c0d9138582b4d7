// Takes what is known to be constant past one instruction, and in the last walk rewrites that. What
// becomes of it depends on whether its destination is followed, as a register is that nobody writes
// unseen:
//
//                              followed                             not followed
//     packed results           stays                                stays
//     foldable instructions    a move of the result; if that is     stays
//                              not known, its sources take
//                              constants
//     LDARR, STARR             a move from or to the element, if    stays
//                              the index is known
//     CMOV, by channel         a move, if it always moves           its sources take constants
//                              constants; a NOP, if it never moves
//     all others               its sources take constants           the same
#include "opt/constants/evaluate.h"

#include "nur/constant/fold.h"
#include "tzc/nur/constant.h"
#include "tzc/options.h"

namespace tzc {

// ---- reading

uint32_t tzcCPF_GetTempIndex(const TZC_CPF& cpf, const NUR_Operand* operand) {
    const uint32_t reg = regOf(operand);
    return reg < cpf.shader->nextVirReg && !cpf.hidden.isUnseen(reg) ? reg : NUR_NONE;
}

namespace {

// What the register of this value gives to somebody who takes it as the type. Registers have no
// type, so an int may be taken as a float with the same bits. But halves, and integers that are
// narrower than the register, have a form of their own there: a half is known only as a half, and
// any value as a narrow integer only if it fits.
MaybeConstant takenAs(const TZC_CPF_CONST& value, uint32_t typeId) {
    const bool isSameForm = (typeId == NUR_TYPE_HALF) == (value.typeId == NUR_TYPE_HALF) &&
                            cutToWidth(value.bits, typeId) == value.bits;
    return typeId && isSameForm ? MaybeConstant({value.bits, typeId}) : std::nullopt;
}

MaybeConstant uniformValue(NUR_Shader* shader, const NUR_Operand* source, uint32_t lane,
                           uint32_t element) {
    if (!(source->symbol->flags & NUR_UNIFLAG_INITIALIZED) || hasRunTimeIndex(source))
        return std::nullopt;
    NUR_Operand plain = *source;
    plain.modifier = plain.rounding = plain.leftShift = 0;
    NUR_Operand_SetRelIndexingImmed(&plain, source->index + static_cast<int32_t>(element));
    if (!NUR_Operand_IsConstOrInitUniform(&plain)) return std::nullopt;
    return TZC_CPF_CONST{NUR_Operand_GetConstChannelValue(&plain, shader, lane, nullptr),
                         scalarTypeOf(source->typeId)};
}

}  // namespace

MaybeConstant tzcCPF_GetSrcChannelConst(const TZC_CPF& cpf, const NUR_Operand* source,
                                        uint32_t lane, uint32_t element) {
    MaybeConstant stored;
    if (const uint32_t reg = tzcCPF_GetTempIndex(cpf, source); reg != NUR_NONE) {
        stored = cpf.constants.get({reg + element, nurSwizzleChannel(source->swizzle, lane)});
    } else if (isLiteral(source)) {
        stored = {literalValues(cpf.shader, source)[lane], scalarTypeOf(source->typeId)};
    } else if (source->kind == NUR_OPND_SYMBOL && source->symbol->kind == NUR_SYM_UNIFORM) {
        stored = uniformValue(cpf.shader, source, lane, element);
    }
    if (!stored) return std::nullopt;
    const MaybeConstant read = takenAs(*stored, tzcCPF_GetComponentType(source->typeId));
    return read ? applyModifiers(source, *read) : std::nullopt;
}

namespace {

std::array<MaybeConstant, 3> sourcesAt(const TZC_CPF& cpf, const NUR_Inst* inst, uint32_t lane) {
    std::array<MaybeConstant, 3> sources;
    for (uint32_t i = 0; i < std::min<uint32_t>(inst->srcCount, sources.size()); ++i) {
        sources[i] = tzcCPF_GetSrcChannelConst(cpf, inst->src[i], lane);
    }
    return sources;
}

bool isUnknown(const TZC_CPF& cpf, const NUR_Operand* source) {
    if (source->kind != NUR_OPND_SYMBOL) return false;
    const uint32_t reg = tzcCPF_GetTempIndex(cpf, source);
    if (reg != NUR_NONE) return !cpf.constants.hasAnyOf(reg);
    return source->symbol->kind != NUR_SYM_UNIFORM ||
           !(source->symbol->flags & NUR_UNIFLAG_INITIALIZED);
}

// Most instructions read a source that is not known, and that settles it: only a product may be 0
// all the same, and a choice one of the others.
bool mayBeKnown(const TZC_CPF& cpf, const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    const NUR_Operand* a = inst->src[0];
    if (isSelection(opcode) || opcode == NUR_OP_COMPARE || opcode == NUR_OP_SET ||
        opcode == NUR_OP_CMP)
        return inst->condition == NUR_COND_NONE || !isUnknown(cpf, a);
    if (inst->srcCount < 2) return !isUnknown(cpf, a);
    const NUR_Operand* b = inst->src[1];
    const auto mayBeZero = [&](const NUR_Operand* source) {
        return !isUnknown(cpf, source) && (source->kind != NUR_OPND_IMMEDIATE ||
                                           !source->immediate || isModifiedOrShifted(source));
    };
    const bool isProduct = opcode == NUR_OP_MUL || opcode == NUR_OP_MULHI;
    return (!isUnknown(cpf, a) && !isUnknown(cpf, b)) ||
           (isProduct && (mayBeZero(a) || mayBeZero(b)));
}

}  // namespace

// ---- writing

void tzcCPF_SetDestChannelNonConst(TZC_CPF& cpf, NUR_Inst* inst, uint32_t channels) {
    const Regs regs = regsWritten(inst);
    for (uint32_t reg = regs.first; reg < std::min(regs.first + regs.count, cpf.shader->nextVirReg);
         ++reg) {
        cpf.constants.forget(reg, channels);
    }
}

TZC_ERR tzcCPF_SetDestChannelConst(TZC_CPF& cpf, const NUR_Inst* inst, const Lanes& results,
                                   uint32_t element) {
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        const TZC_CPF_CONST_KEY key = {regOf(inst->dest) + element, channel};
        if (results[channel]) {
            TZC_TRY(cpf.constants.set(key, *results[channel]));
        } else {
            cpf.constants.forget(key.reg, 1u << channel);
        }
    }
    return TZC_OK;
}

MaybeConstant moved(const NUR_Inst* inst, MaybeConstant value) {
    if (!value || isModifiedOrShifted(inst->dest)) return std::nullopt;
    return takenAs(*value, tzcCPF_GetComponentType(inst->dest->typeId));
}

// ---- instructions with a rule of their own

namespace {

// Makes a conditional move with a known condition a plain move of the value that it chooses, which
// need not be known.
void becomeMoveOfChoice(TZC_CPF& cpf, NUR_Inst* inst) {
    std::optional<bool> takesFirst;
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        const std::optional<bool> holds = foldCondition(inst, sourcesAt(cpf, inst, channel));
        if (!holds || takesFirst.value_or(*holds) != *holds) return;
        takesFirst = holds;
    }
    if (!takesFirst || inst->isKept) return;
    const uint32_t chosen = *takesFirst ? 1 : 2;
    const NUR_Operand* source = inst->src[chosen];
    if (isModifiedOrShifted(inst->dest) || isModifiedOrShifted(source) ||
        !fitsOneRegister(source->typeId) ||
        scalarTypeOf(source->typeId) != scalarTypeOf(inst->dest->typeId))
        return;
    cpf.trace.show(kTraceConstants, "[CPF] Known choice\n", inst);
    becomeMove(inst, chosen);
    traceRewritten(cpf, inst);
}

// An instruction whose result is not known, or only in part, takes constants as its sources. What
// simplifies it next looks at it alone, and copy propagation finds a number only where a single
// move has written it.
TZC_ERR evaluateFoldable(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode) {
    if (!mayBeKnown(cpf, inst)) {
        if (mode == CpfMode::kRewrite) TZC_TRY(propagateIntoSources(cpf, inst));
        tzcCPF_SetDestChannelNonConst(cpf, inst, inst->dest->swizzle);
        return TZC_OK;
    }
    Lanes results;
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        if (const auto bits = foldChannel(inst, sourcesAt(cpf, inst, channel)))
            results[channel] = {*bits, scalarTypeOf(inst->dest->typeId)};
    }
    const bool rewrites = mode == CpfMode::kRewrite, isKnown = areAllKnown(inst, results);
    if (rewrites && !isKnown) {
        // Before the result is noted: it may overwrite what the condition reads.
        if (isSelection(inst->opcode)) becomeMoveOfChoice(cpf, inst);
        TZC_TRY(propagateIntoSources(cpf, inst));
    }
    TZC_TRY(tzcCPF_SetDestChannelConst(cpf, inst, results));
    return rewrites && isKnown ? tzcCPF_FoldInst(cpf, inst, results) : TZC_OK;
}

TZC_ERR evaluateConditionalMove(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode) {
    const uint32_t enable = inst->dest->swizzle;
    Lanes results;
    uint32_t unwritten = 0;
    for (const uint32_t channel : Channels(enable)) {
        const auto sources = sourcesAt(cpf, inst, channel);
        const std::optional<bool> holds = foldCondition(inst, sources);
        if (holds == true) {
            results[channel] = moved(inst, sources[2]);
        } else if (holds == false) {
            unwritten |= 1u << channel;
            results[channel] = cpf.constants.get({regOf(inst->dest), channel});
        }
    }
    TZC_TRY(tzcCPF_SetDestChannelConst(cpf, inst, results));
    if (mode != CpfMode::kRewrite) return TZC_OK;
    if (unwritten == enable) {
        ++cpf.changeCount;
        return NUR_Function_ChangeInstToNop(functionOf(inst), inst);
    }
    return !unwritten && areAllKnown(inst, results) ? tzcCPF_FoldInst(cpf, inst, results) : TZC_OK;
}

}  // namespace

bool makesConstants(const TZC_CPF& cpf, const NUR_Inst* inst) {
    return isFoldable(inst) ? mayBeKnown(cpf, inst)
                            : mayTouchArray(inst) || inst->opcode == NUR_OP_CMOV;
}

TZC_ERR tzcCPF_EvaluateInst(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode) {
    const bool isFollowed = tzcCPF_GetTempIndex(cpf, inst->dest) != NUR_NONE;
    if (isFollowed && writesPacked(inst)) {
        tzcCPF_SetDestChannelNonConst(cpf, inst, NUR_ENABLE_XYZW);
        return TZC_OK;
    }
    if (isFoldable(inst)) return isFollowed ? evaluateFoldable(cpf, inst, mode) : TZC_OK;
    switch (inst->opcode) {
        case NUR_OP_LDARR:
            return isFollowed ? evaluateArrayLoad(cpf, inst, mode) : TZC_OK;
        case NUR_OP_STARR:
            return isFollowed ? evaluateArrayStore(cpf, inst, mode) : TZC_OK;
        case NUR_OP_CMOV:
            if (isFollowed && isComponentwise(inst))
                return evaluateConditionalMove(cpf, inst, mode);
            break;
        default:
            break;
    }
    if (mode == CpfMode::kRewrite) TZC_TRY(propagateIntoSources(cpf, inst));
    if (isFollowed) tzcCPF_SetDestChannelNonConst(cpf, inst, inst->dest->swizzle);
    if (isCall(inst)) cpf.constants.forgetAll();
    return TZC_OK;
}

}  // namespace tzc
