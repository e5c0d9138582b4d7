// Copies the sources that a vision instruction cannot read where they are: pairs of sources must
// lie in two registers in a row, and most third sources are read without a swizzle.
#include <array>

#include "hwpass/edit.h"
#include "hwpass/machine/cleanup/steps.h"
#include "hwpass/walks.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

TZC_ERR _tzcFCP_CopySrcToTemp(NUR_Inst* inst, uint32_t index) {
    NUR_Operand* source = inst->src[index];
    Emitter code = Emitter::before(inst);
    const Value copy = code.mov(source->typeId, withoutModifiers(source));
    TZC_TRY(code.finish());
    readFrom(source, copy.symbol());
    source->swizzle = copy.operand().swizzle;
    return TZC_OK;
}

// ---- pairs

// Both halves of a pair must be in registers, and no register can lie beside two others. What does
// not fit is copied here, where the scheduler can still find a place for the copy. Register
// allocation looks again, at the final code (codegen/regalloc/prepare.cpp), and also copies what is
// left to it here, such as a register that is both halves.
class Pairs {
  public:
    explicit Pairs(TZC_MM* mm) : pairOfReg_(mm) {}

    TZC_ERR fit(NUR_Inst* inst, uint32_t first, bool* outChanged) {
        const Pair wanted = pairAt(inst, first);
        const bool isFree = !hasOtherPair(wanted[0], wanted) && !hasOtherPair(wanted[1], wanted);
        for (const uint32_t half : {0, 1}) {
            if (isFree && wanted[half] != NUR_NONE) continue;
            TZC_TRY(_tzcFCP_CopySrcToTemp(inst, first + half));
            *outChanged = true;
        }
        const Pair pair = pairAt(inst, first);
        for (const uint32_t reg : pair) TZC_TRY(pairOfReg_.set(reg, pair));
        return TZC_OK;
    }

  private:
    using Pair = std::array<uint32_t, 2>;  // NUR_NONE for what is in no register

    static Pair pairAt(const NUR_Inst* inst, uint32_t first) {
        const auto registerIn = [](const NUR_Operand* source) {
            return symbolIn(source) && !isIndexed(source) ? firstRegOf(source->symbol) : NUR_NONE;
        };
        return {registerIn(inst->src[first]), registerIn(inst->src[first + 1])};
    }

    bool hasOtherPair(uint32_t reg, const Pair& pair) const {
        return pairOfReg_.get(reg, pair) != pair;
    }

    Map<uint32_t, Pair> pairOfReg_;
};

// ---- third sources

// Whether the third source must be read without a swizzle: in most vision instructions, its bits
// serve other fields.
bool needsWholeThirdSource(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    const bool hasSwizzle = takesImage(opcode) || opcode == NUR_OP_VX_IACCSQ ||
                            opcode == NUR_OP_VX_LERP || opcode == NUR_OP_VX_MULSHIFT ||
                            opcode == NUR_OP_VX_BILINEAR || opcode == NUR_OP_VX_ATOMICADD;
    const NUR_Operand* source = sourceAt(inst, 2);
    return !hasSwizzle && (symbolIn(source) || isOfKind(source, NUR_OPND_CONST)) &&
           source->swizzle != NUR_SWIZZLE_XYZW;
}

// `border` is the function's copy of the border value, once there is one.
TZC_ERR copyThirdSource(NUR_Inst* inst, const NUR_Symbol** border) {
    NUR_Operand* source = inst->src[2];
    const bool isBorder = inst->opcode == NUR_OP_VX_CLAMP && uniformIn(source) &&
                          source->symbol->storageClass == NUR_UNIFORM_CONST_BORDER_VALUE;
    const NUR_Symbol* copy = isBorder ? *border : nullptr;
    if (!copy) {
        const NUR_BuiltinTypeInfo& type = typeInfo(source);
        const bool isPacked = type.flags & NUR_BUILTIN_PACKED;
        const uint32_t typeId = isPacked ? uint32_t{NUR_TYPE_UINT_X4}
                                         : vectorType(type.componentTypeId, NUR_CHANNEL_COUNT);
        Emitter code = isBorder ? Emitter::atStart(functionOf(inst)) : Emitter::before(inst);
        copy = code.mov(typeId, withoutModifiers(source).as(typeId)).symbol();
        TZC_TRY(code.finish());
        if (isBorder) *border = copy;
    }
    readFrom(source, copy);
    source->swizzle = NUR_SWIZZLE_XYZW;
    source->flags |= NUR_OPNDFLAG_FULL_READ;
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::fitVisionSources(TZC_PASS_WORKER* worker) {
    Pairs pairs(worker->mm);
    bool isChanged = false;
    for (NUR_Function* function : functionsOf(shaderOf(worker))) {
        const NUR_Symbol* border = nullptr;
        for (NUR_Inst* inst : instsOf(function)) {
            if (!isVision(inst->opcode)) continue;
            if (needsWholeThirdSource(inst)) {
                TZC_TRY(copyThirdSource(inst, &border));
                isChanged = true;
            }
            const uint32_t first = pairedSourceOf(inst);
            if (first != NUR_NONE) TZC_TRY(pairs.fit(inst, first, &isChanged));
        }
    }
    if (isChanged) report(worker, TZC_PASS_SPOILS_CFG);  // the entry block may have a copy
    return TZC_OK;
}
