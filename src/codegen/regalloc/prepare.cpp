// A few forms ask more of a register than every value can give. Here they get a register of their
// own, and a move to or from it:
//  - the halves of a pair, two sources that are one value of 256 bits (pairedSourceOf). They must
//    lie side by side, as no part of an array can, nor half of another pair;
//  - a result that cannot leave its channel (staysInItsChannels), in an output that the chip
//    takes from another one, such as gl_FragDepth;
//  - the result of an ATOMCMPXCHG that also fills the channel beside it, where that is in use;
//  - the index i of u[i + 20], a uniform: beside a register, an operand has room up to + 3.
// Samplers and images in registers are a matter of their own: see opaque.h. keepsIndex() in
// opaque_loads.cpp also counts the moves that come from here.
#include <bit>

#include "codegen/regalloc/forms.h"
#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// The first steps change the code at once, and build the def-use information anew. What happens to
// results and pairs is decided by that before any of it is done: no change may spoil what another
// was decided by.
class Preparer {
  public:
    explicit Preparer(TZC_RA_CONTEXT* ctx) : ctx_(ctx), du_(ctx->du) {}

    TZC_ERR run() {
        TZC_TRY(tzcRA_ForwardOpaqueCopies(ctx_));
        TZC_TRY(addOffsetsToIndexes());
        TZC_TRY(tzcRA_PlaceOpaqueLoads(ctx_));
        for (NUR_Function* function : functionsOf(ctx_->shader)) {
            for (NUR_Inst* inst : instsOf(function)) {
                if (needsOwnResult(inst)) TZC_TRY(results_.push(inst));
                if (needsOwnPair(inst)) TZC_TRY(pairs_.push(inst));
            }
        }
        TZC_TRY(err_);
        if (results_.empty() && pairs_.empty()) return TZC_OK;
        for (NUR_Inst* inst : results_) TZC_TRY(moveResult(inst));
        for (NUR_Inst* inst : pairs_) TZC_TRY(movePair(inst));
        return ctx_->rebuildDefUse();
    }

  private:
    // ---- results

    bool needsOwnResult(const NUR_Inst* inst) const {
        if (!writesRegister(ctx_, inst)) return false;
        if (writesChannelPairs(ctx_, inst)) {
            const TZC_DU_WEB* web = webOfResult(ctx_, inst);
            if (web && web->channelMask != inst->dest->swizzle) return true;
        }
        if (ctx_->shader->kind != NUR_SHADER_FRAGMENT || !staysInItsChannels(inst)) return false;
        const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(inst->dest);
        return variable && (isNamed(variable, NUR_NAME_GL_FRAG_DEPTH) ||
                            isNamed(variable, NUR_NAME_PS_OUT_LAYER) ||
                            isNamed(variable, NUR_NAME_GL_SAMPLE_MASK));
    }

    static TZC_ERR moveResult(NUR_Inst* inst) {
        NUR_Operand* dest = inst->dest;
        Emitter code = Emitter::after(inst);
        code.setPrecision(NUR_Operand_GetPrecision(dest));
        const Value own = code.newRegister(dest->typeId).withSwizzle(NUR_SWIZZLE_XYZW);
        code.into(Dest(dest).withModifier(NUR_DSTMOD_NONE)).mov(own);
        if (NUR_Inst* move = code.last()) {
            move->threadMode = inst->threadMode;
            dest->symbol = own.symbol();
            dest->indexWord = 0;
        }
        return code.finish();
    }

    // ---- pairs

    // The web of a half that is a register of no variable's row and nobody's input or output.
    uint32_t plainWebOf(NUR_Inst* inst, NUR_Operand* half) const {
        const uint32_t usage =
            namesRegister(half) ? findUsage(du_, inst, half, /*isIndex=*/0) : NUR_NONE;
        const uint32_t web = usage == NUR_NONE ? NUR_NONE : usageAt(du_, usage)->web;
        if (web == NUR_NONE) return NUR_NONE;
        NUR_OperandInfo info;
        NUR_Operand_GetOperandInfo(inst, half, &info);
        const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(half);
        const bool isPlain = !(info.flags & (NUR_OPNDINFO_INPUT | NUR_OPNDINFO_OUTPUT)) &&
                             !(variable && NUR_Symbol_SpansMultipleRegs(variable));
        return isPlain ? web : NUR_NONE;
    }

    // Whether a half of the instruction's pair cannot lie beside the other one as it is, such as
    // one that already belongs to another pair. If both can, this notes that they do from now on.
    bool needsOwnPair(NUR_Inst* inst) {
        const uint32_t first = pairedSourceOf(inst);
        if (first == NUR_NONE) return false;
        if (!namesRegister(inst->src[first]) && !namesRegister(inst->src[first + 1])) return false;
        const uint32_t low = plainWebOf(inst, inst->src[first]);
        const uint32_t high = plainWebOf(inst, inst->src[first + 1]);
        if (low == NUR_NONE || high == NUR_NONE || low == high) return true;
        if (!err_) err_ = pairOfWeb_.resize(webCount(du_), {NUR_NONE, NUR_NONE});
        const auto allows = [&](uint32_t web) {
            return pairOfWeb_[web].low == NUR_NONE || pairOfWeb_[web] == Pair{low, high};
        };
        if (err_ || !allows(low) || !allows(high)) return true;
        pairOfWeb_[low] = pairOfWeb_[high] = {low, high};
        return false;
    }

    static TZC_ERR movePair(NUR_Inst* inst) {
        Emitter code = Emitter::before(inst);
        for (NUR_Operand* half : sourcesOf(inst).subspan(pairedSourceOf(inst), 2)) {
            const NUR_Operand old = *half;
            NUR_Operand bits = old;
            bits.modifier = 0;
            const Value copy = code.mov(
                NUR_TYPE_UINT_X4, Value(&bits).as(NUR_TYPE_UINT_X4).withSwizzle(NUR_SWIZZLE_XYZW));
            if (!code.last()) break;
            copy.as(old.typeId).withSwizzle(old.swizzle).storeIn(half);
            half->modifier = old.modifier;
            half->flags = old.flags;
        }
        return code.finish();
    }

    // ---- indexes

    TZC_ERR addOffsetsToIndexes() {
        bool isChanged = false;
        for (NUR_Inst* load : AllInsts(ctx_->shader)) {
            if (load->opcode != NUR_OP_LDARR || namesRegister(load->src[0]) ||
                isConstantIndex(load->src[1]))
                continue;
            const int32_t offset = constantOffsetOf(load->src[0]);
            if (offset >= 0 && offset <= kMaxSubIndex) continue;
            Value index;
            TZC_TRY(tzcRA_KeepIndex(load, offset, &index));
            index.storeIn(load->src[1]);
            load->src[0]->indexWord = 0;
            isChanged = true;
        }
        return isChanged ? ctx_->rebuildDefUse() : TZC_OK;
    }

    struct Pair {
        uint32_t low;
        uint32_t high;
        bool operator==(const Pair&) const = default;
    };

    TZC_RA_CONTEXT* ctx_;
    TZC_DU_INFO* du_;
    TZC_ERR err_ = TZC_OK;
    Vector<NUR_Inst*> results_{ctx_->mm};
    Vector<NUR_Inst*> pairs_{ctx_->mm};
    Vector<Pair> pairOfWeb_{ctx_->mm};
};

}  // namespace

TZC_ERR tzcRA_KeepIndex(NUR_Inst* load, int32_t offset, Value* outIndex) {
    const bool isFloatIndex = isFloat(load->src[1]);
    const uint32_t typeId = isFloatIndex ? NUR_TYPE_FLOAT : NUR_TYPE_INT;
    const Value index = Value(load->src[1]).x();
    const Value addend = isFloatIndex ? Value(static_cast<float>(offset)) : Value(offset);
    Emitter code = Emitter::before(load);
    *outIndex = offset ? code.add(typeId, index, addend) : code.mov(typeId, index);
    // An index has 32 bits, and so each thread computes its own.
    if (code.last() && functionOf(load)->shader->dual16Mode)
        code.last()->threadMode = NUR_THREAD_T0T1;
    return code.finish();
}

TZC_ERR tzcRA_PrepareCode(TZC_RA_CONTEXT* ctx) {
    return Preparer(ctx).run();
}
