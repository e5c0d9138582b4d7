// Puts constants into the code: a result in place of the operation, or numbers as sources.
//
//     ADD  b, 2, 3       MOV  b, 5
//     MUL  c, x, b       MUL  c, x, 5
#include "config/chip.h"
#include "nur/emitter.h"
#include "opt/constants/evaluate.h"

namespace tzc {

void traceRewritten(TZC_CPF& cpf, const NUR_Inst* inst) {
    ++cpf.changeCount;
    cpf.trace.show(kTraceConstants, "[CPF] to instruction\n", inst, "\n");
}

bool writesPacked(const NUR_Inst* inst) {
    return inst->isPacked || (inst->dest && typeFlagsOf(inst->dest->typeId) & NUR_BUILTIN_PACKED);
}

bool areAllKnown(const NUR_Inst* inst, const Lanes& results) {
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        if (!results[channel]) return false;
    }
    return inst->dest->swizzle != 0;
}

// ---- the result

// An address register only takes the result of a MOVA, so that stays one.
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
    if (!isMove) becomeMove(inst, /*keptSource=*/0);
    Value(0u).storeIn(inst->src[0]);
    TZC_TRY(setLiteral(cpf.shader, inst->src[0], typeId, values, enable));
    traceRewritten(cpf, inst);
    return TZC_OK;
}

// ---- the sources

namespace {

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
    TZC_TRY(setLiteral(cpf.shader, source, constant->typeId, values, lanes));
    source->modifier = source->modifierOrder = source->leftShift = 0;
    traceRewritten(cpf, inst);
    return TZC_OK;
}

bool readsConstants(const TZC_CPF& cpf, const NUR_Operand* source) {
    const uint32_t reg = tzcCPF_GetTempIndex(cpf, source);
    return reg != NUR_NONE && cpf.constants.hasAnyOf(reg);
}

}  // namespace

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

}  // namespace tzc
