// Accesses to an element of an array. With a constant index they become moves:
//
//     LDARR  a, array, 2         MOV  a, array[2]
//     STARR  array, 2, b         MOV  array[2], b
#include "nur/constant/fold.h"
#include "opt/constants/evaluate.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

namespace tzc {
namespace {

std::optional<uint32_t> constantIndex(const TZC_CPF& cpf, const NUR_Operand* index) {
    const MaybeConstant constant = tzcCPF_GetSrcChannelConst(cpf, index, 0);
    if (!constant) return std::nullopt;
    if (!isFloatType(constant->typeId))
        return constant->bits <= INT32_MAX ? std::optional(constant->bits) : std::nullopt;
    const float value = std::bit_cast<float>(constant->bits);
    return value >= 0 ? std::optional(truncateToInteger(value, /*isUnsigned=*/true)) : std::nullopt;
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

// An index outside the array gives the element that the operand names itself. That is no mistake:
// it may stand behind a test that is not true for it, as in the last round of an unrolled loop.
// False when no operand can name the element.
bool nameElement(const TZC_CPF& cpf, NUR_Inst* inst, NUR_Operand* base, uint32_t element) {
    if (namesUniform(base) && !hasRunTimeIndex(base)) {
        if (isInUniformArray(cpf.shader, base, element))
            NUR_Operand_SetRelIndexingImmed(base, base->index + static_cast<int32_t>(element));
        return true;
    }
    if (tzcCPF_GetTempIndex(cpf, base) == NUR_NONE) return false;
    const bool isInside = isInRegisterArray(inst, base, element);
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

}  // namespace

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

}  // namespace tzc
