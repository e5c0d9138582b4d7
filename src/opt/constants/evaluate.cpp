// Takes what is known to be constant past one instruction, and in the last walk rewrites that: a
// constant result becomes a move, a constant source an immediate, a constant index a plain operand.
#include "config/chip.h"
#include "nur/constant/fold.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "opt/constants/state.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"
#include "tzc/options.h"

namespace tzc {
namespace {

using Lanes = std::array<MaybeConstant, NUR_CHANNEL_COUNT>;

// The register of an operand that is followed, else NUR_NONE.
uint32_t tzcCPF_GetTempIndex(const TZC_CPF& cpf, const NUR_Operand* operand) {
    const uint32_t reg = regOf(operand);
    return reg < cpf.shader->nextVirReg && !cpf.hidden.isUnseen(reg) ? reg : NUR_NONE;
}

// ---- reading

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

// What a lane of the source reads, `element` registers further on, as the type that it is read as.
MaybeConstant tzcCPF_GetSrcChannelConst(const TZC_CPF& cpf, const NUR_Operand* source,
                                        uint32_t lane, uint32_t element = 0) {
    MaybeConstant stored;
    if (const uint32_t reg = tzcCPF_GetTempIndex(cpf, source); reg != NUR_NONE) {
        stored = cpf.constants.get({reg + element, nurSwizzleChannel(source->swizzle, lane)});
    } else if (isLiteral(source)) {
        stored = {literalValues(cpf.shader, source)[lane], scalarTypeOf(source->typeId)};
    } else if (source->kind == NUR_OPND_SYMBOL && source->symbol->kind == NUR_SYM_UNIFORM) {
        stored = uniformValue(cpf.shader, source, lane, element);
    }
    if (!stored) return std::nullopt;
    // Registers have no type, but halves and narrow integers have a form of their own in them.
    const uint32_t typeId = tzcCPF_GetComponentType(source->typeId);
    if (!typeId || (typeId == NUR_TYPE_HALF) != (stored->typeId == NUR_TYPE_HALF) ||
        cutToWidth(stored->bits, typeId) != stored->bits) {
        return std::nullopt;
    }
    return applyModifiers(source, {stored->bits, typeId});
}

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

// ---- writing

void tzcCPF_SetDestChannelNonConst(TZC_CPF& cpf, NUR_Inst* inst, uint32_t channels) {
    const Regs regs = regsWritten(inst);
    for (uint32_t reg = regs.first; reg < std::min(regs.first + regs.count, cpf.shader->nextVirReg);
         ++reg) {
        cpf.constants.forget(reg, channels);
    }
}

// Of the enabled channels; the others keep what they had.
TZC_ERR tzcCPF_SetDestChannelConst(TZC_CPF& cpf, const NUR_Inst* inst, const Lanes& results,
                                   uint32_t element = 0) {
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

// The value that the destination of a move gets from a constant; none when the move changes its
// bits.
MaybeConstant moved(const NUR_Inst* inst, MaybeConstant value) {
    const uint32_t typeId = tzcCPF_GetComponentType(inst->dest->typeId);
    const bool isKept = value && typeId && !isModifiedOrShifted(inst->dest) &&
                        (typeId == NUR_TYPE_HALF) == (value->typeId == NUR_TYPE_HALF) &&
                        cutToWidth(value->bits, typeId) == value->bits;
    return isKept ? MaybeConstant({value->bits, typeId}) : std::nullopt;
}

// ---- rewriting

void traceRewritten(TZC_CPF& cpf, const NUR_Inst* inst) {
    ++cpf.changeCount;
    cpf.trace.show(kTraceConstants, "[CPF] to instruction\n", inst, "\n");
}

bool areAllKnown(const NUR_Inst* inst, const Lanes& results) {
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        if (!results[channel]) return false;
    }
    return inst->dest->swizzle != 0;
}

// The scalar type for a vector constant: the constant table has none of narrow integers.
uint32_t widened(uint32_t typeId) {
    if (typeId == NUR_TYPE_SHORT || typeId == NUR_TYPE_CHAR) return NUR_TYPE_INT;
    return typeId == NUR_TYPE_USHORT || typeId == NUR_TYPE_UCHAR ? uint32_t{NUR_TYPE_UINT} : typeId;
}

// Makes the instruction a move of its result. An address register only takes the result of a MOVA,
// so that stays one.
TZC_ERR tzcCPF_FoldInst(TZC_CPF& cpf, NUR_Inst* inst, const Lanes& results) {
    const bool isMove = inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_MOVA;
    if ((isMove && isLiteral(inst->src[0])) || inst->isKept) return TZC_OK;
    const uint32_t enable = inst->dest->swizzle;
    LaneValues values = {};
    for (const uint32_t channel : Channels(enable)) values[channel] = results[channel]->bits;
    const bool isScalar = areAllEqual(values, enable);
    // The legacy code generator takes no vector of different numbers.
    if (!isScalar && !usesFullLinker(cpf.hw)) return TZC_OK;

    cpf.trace.show(kTraceConstants, "[CPF] Fold Const\n", inst);
    const uint32_t typeId = scalarTypeOf(inst->dest->typeId);
    if (!isMove) becomeMove(inst, 0);
    Value(0u).storeIn(inst->src[0]);
    TZC_TRY(
        setLiteral(cpf.shader, inst->src[0], isScalar ? typeId : widened(typeId), values, enable));
    traceRewritten(cpf, inst);
    return TZC_OK;
}

// False when the source is a register that is not constant.
bool tzcCPF_PropagateConst(TZC_CPF& cpf, NUR_Inst* inst, NUR_Operand* source) {
    if (source->kind != NUR_OPND_SYMBOL || tzcCPF_GetTempIndex(cpf, source) == NUR_NONE)
        return true;
    const uint32_t lanes = lanesOf(inst, source);
    // Where no lane is read, the remainder makes it the first.
    const MaybeConstant constant =
        tzcCPF_GetSrcChannelConst(cpf, source, firstChannel(lanes) % NUR_CHANNEL_COUNT);
    if (!constant) return false;
    // On complex numbers a modifier means something else.
    if (channelCount(channelsRead(inst, source)) != 1 || isWidthTakenFromType(inst, source) ||
        (source->modifier && nurOpcodeIsComplex(inst->opcode))) {
        return true;
    }
    cpf.trace.show(kTraceConstants, "[CPF] Propagate const\n", inst);
    setImmediate(source, constant->typeId, constant->bits);
    source->modifier = source->modifierOrder = source->leftShift = 0;
    if (isVision(inst)) becomeVisionModifier(source);
    traceRewritten(cpf, inst);
    return true;
}

// Whether one channel of the result holds several values, so that the enabled ones do not tell what
// is read.
bool writesPacked(const NUR_Inst* inst) {
    return inst->isPacked || (inst->dest && typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_PACKED);
}

// A vector of different numbers lies in a constant register, of which an instruction reads one.
// Beside a uniform, one of the two is copied to a register later, as the vector is now. The legacy
// code generator takes none.
TZC_ERR propagateVector(TZC_CPF& cpf, NUR_Inst* inst, NUR_Operand* source) {
    const uint32_t lanes = lanesOf(inst, source);
    if (!worksByChannel(inst) || channelCount(lanes) < 2 || source->kind != NUR_OPND_SYMBOL ||
        tzcCPF_GetTempIndex(cpf, source) == NUR_NONE || !usesFullLinker(cpf.hw))
        return TZC_OK;
    LaneValues values = {};
    MaybeConstant constant;
    for (const uint32_t lane : Channels(lanes)) {
        constant = tzcCPF_GetSrcChannelConst(cpf, source, lane);
        if (!constant || constant->typeId == NUR_TYPE_HALF) return TZC_OK;
        values[lane] = constant->bits;
    }
    const auto isOtherLiteral = [source](const NUR_Operand* other) {
        return other != source && isLiteral(other);
    };
    if (std::ranges::any_of(sourcesOf(inst), isOtherLiteral)) return TZC_OK;
    cpf.trace.show(kTraceConstants, "[CPF] Propagate const\n", inst);
    TZC_TRY(setLiteral(cpf.shader, source, widened(constant->typeId), values, lanes));
    source->modifier = source->modifierOrder = source->leftShift = 0;
    traceRewritten(cpf, inst);
    return TZC_OK;
}

bool readsConstants(const TZC_CPF& cpf, const NUR_Operand* source) {
    const uint32_t reg = tzcCPF_GetTempIndex(cpf, source);
    return reg != NUR_NONE && cpf.constants.hasAnyOf(reg);
}

TZC_ERR propagateIntoSources(TZC_CPF& cpf, NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_COPY || writesPacked(inst)) return TZC_OK;
    const uint32_t modifierSource = nurOpcodeVxModifierSource(&opcodeInfo(inst->opcode));
    const uint32_t first = isPlainStore(inst->opcode) ? 1 : 0;  // a store keeps its address
    for (uint32_t i = first; i < inst->srcCount; ++i) {
        NUR_Operand* source = inst->src[i];
        // A vision instruction takes no number but its modifier. That never comes first: 0 is none.
        if (isVision(inst) && (!i || i != modifierSource)) continue;
        if (source->kind != NUR_OPND_TEXLD) {
            if (!readsConstants(cpf, source)) continue;
            tzcCPF_PropagateConst(cpf, inst, source);
            TZC_TRY(propagateVector(cpf, inst, source));
            continue;
        }
        // Few reads have several. Behind the first that is not known the others stay registers.
        for (NUR_Operand* slot : source->texld) {
            if (slot && !tzcCPF_PropagateConst(cpf, inst, slot)) break;
        }
    }
    return TZC_OK;
}

// ---- instructions with a rule of their own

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

bool readsConstants(const TZC_CPF& cpf, const NUR_Inst* inst) {
    return std::ranges::any_of(
        sourcesOf(inst), [&cpf](const NUR_Operand* source) { return readsConstants(cpf, source); });
}

// An instruction whose result is not known, or only in part, takes constants as its sources. What
// simplifies it next looks at it alone, and copy propagation finds a number only where a single
// move has written it.
TZC_ERR evaluateFoldable(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode) {
    if (!mayBeKnown(cpf, inst)) {
        if (mode == CpfMode::kRewrite && readsConstants(cpf, inst))
            TZC_TRY(propagateIntoSources(cpf, inst));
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
        if (readsConstants(cpf, inst)) TZC_TRY(propagateIntoSources(cpf, inst));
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

// ---- arrays

std::optional<uint32_t> constantIndex(const TZC_CPF& cpf, const NUR_Operand* index) {
    const MaybeConstant constant = tzcCPF_GetSrcChannelConst(cpf, index, 0);
    if (!constant) return std::nullopt;
    if (!isFloatType(constant->typeId))
        return constant->bits <= INT32_MAX ? std::optional(constant->bits) : std::nullopt;
    const float value = std::bit_cast<float>(constant->bits);
    return value >= 0 ? std::optional(truncateToInteger(value, true)) : std::nullopt;
}

// Whether the register so far behind the operand's belongs to its array.
bool isInRegisterArray(NUR_Inst* inst, NUR_Operand* base, uint32_t element) {
    const Regs array = base->isDest ? regsWritten(inst) : regsRead(inst, base);
    return element < array.first + array.count - regOf(base);
}

bool isInUniformArray(const NUR_Shader* shader, const NUR_Operand* base, uint32_t element) {
    // Leaves room in the operand's 20 bits for the index that it has already.
    constexpr uint32_t kLargestIndex = 1u << 18;
    const NUR_Symbol* symbol = base->symbol;
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    // The members of a struct, and all samplers, are reached from the first.
    if (!type || symbol->flags & NUR_SYMFLAG_FIELD || symbol->id == shader->baseSamplerId)
        return element < kLargestIndex;
    const uint32_t count = std::max(NUR_Type_GetVirRegCount(shader, type, kOwnLength),
                                    NUR_Type_GetLeafCount(shader, type));
    return uint64_t{element} + static_cast<uint32_t>(base->index) + base->subIndex < count;
}

// A round of a loop that never runs may have come to it, so that is no error.
void warnOfElement(TZC_CPF& cpf, const NUR_Operand* base, uint32_t element) {
    if (std::exchange(cpf.isToldOfIndex, true)) return;
    const bool hasName = namesUniform(base);
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(TZC_ERR_INVALID_INDEX),
                         "the %s stage has an index that comes to %u, behind the last element%s%s, "
                         "and gets another one",
                         stageName(cpf.shader), element, hasName ? " of " : "",
                         hasName ? nameOf(base->symbol) : "");
}

// An index outside the array gives the element that the operand names itself. False when no operand
// can name the element.
bool nameElement(TZC_CPF& cpf, NUR_Inst* inst, NUR_Operand* base, uint32_t element) {
    if (namesUniform(base) && !hasRunTimeIndex(base)) {
        if (isInUniformArray(cpf.shader, base, element))
            NUR_Operand_SetRelIndexingImmed(base, base->index + static_cast<int32_t>(element));
        else
            warnOfElement(cpf, base, element);
        return true;
    }
    if (tzcCPF_GetTempIndex(cpf, base) == NUR_NONE) return false;
    const bool isInside = isInRegisterArray(inst, base, element);
    if (!isInside) warnOfElement(cpf, base, element);
    NUR_Symbol* reg =
        NUR_Shader_FindVirRegSymbol(cpf.shader, regOf(base) + (isInside ? element : 0));
    if (reg) base->symbol = reg;
    return reg;
}

void becomeMoveOfElement(TZC_CPF& cpf, NUR_Inst* inst, uint32_t element) {
    const bool isLoad = inst->opcode == NUR_OP_LDARR;
    NUR_Operand* base = isLoad ? inst->src[0] : inst->dest;
    const uint32_t valueTypeId = (isLoad ? inst->dest : inst->src[1])->typeId;
    if (!fitsOneRegister(valueTypeId)) return;
    cpf.trace.show(kTraceConstants,
                   isLoad ? "[CPF] Fold Const LDARR\n" : "[CPF] Fold Const STARR\n", inst);
    if (!nameElement(cpf, inst, base, element)) return;
    if (!fitsOneRegister(base->typeId)) base->typeId = valueTypeId;
    becomeMove(inst, isLoad ? 0 : 1);
    traceRewritten(cpf, inst);
}

TZC_ERR evaluateArrayLoad(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode) {
    NUR_Operand* base = inst->src[0];
    const std::optional<uint32_t> element = constantIndex(cpf, inst->src[1]);
    const bool isInside =
        element &&
        (hasRegNumber(base) ? isInRegisterArray(inst, base, *element)
                            : namesUniform(base) && isInUniformArray(cpf.shader, base, *element));
    Lanes results;
    for (const uint32_t channel : Channels(isInside ? inst->dest->swizzle : 0)) {
        results[channel] = moved(inst, tzcCPF_GetSrcChannelConst(cpf, base, channel, *element));
    }
    TZC_TRY(tzcCPF_SetDestChannelConst(cpf, inst, results));
    if (mode != CpfMode::kRewrite || !element) return TZC_OK;
    if (areAllKnown(inst, results)) return tzcCPF_FoldInst(cpf, inst, results);
    becomeMoveOfElement(cpf, inst, *element);
    return TZC_OK;
}

TZC_ERR evaluateArrayStore(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode) {
    const std::optional<uint32_t> element = constantIndex(cpf, inst->src[0]);
    if (element && isInRegisterArray(inst, inst->dest, *element) &&
        fitsOneRegister(inst->src[1]->typeId)) {
        Lanes results;
        for (const uint32_t channel : Channels(inst->dest->swizzle)) {
            results[channel] = moved(inst, tzcCPF_GetSrcChannelConst(cpf, inst->src[1], channel));
        }
        TZC_TRY(tzcCPF_SetDestChannelConst(cpf, inst, results, *element));
    } else {
        tzcCPF_SetDestChannelNonConst(cpf, inst, inst->dest->swizzle);
    }
    if (mode == CpfMode::kRewrite && element) becomeMoveOfElement(cpf, inst, *element);
    return TZC_OK;
}

}  // namespace

bool makesConstants(const TZC_CPF& cpf, const NUR_Inst* inst) {
    return isFoldable(inst) ? mayBeKnown(cpf, inst)
                            : mayTouchArray(inst) || inst->opcode == NUR_OP_CMOV;
}

// What the last walk makes of an instruction whose destination is followed:
//
//     foldable         a move of the result; if that is not known, its sources take constants
//     LDARR, STARR     a move from or to the element, if the index is known
//     CMOV             a move, if it always moves constants; a NOP, if it never moves
//     any other        its sources take constants
//
// Any other CMOV stays as it is. Where the destination is not followed, so do the first two, and a
// CMOV is as any other.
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
