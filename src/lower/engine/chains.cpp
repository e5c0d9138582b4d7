// Keeps the def-use chains up where a pattern has replaced an instruction. Most patterns only spell
// it out: the new ones read what it has read, or what one of them has just written, and write its
// result once. After any other replacement the chains are of no more use.
#include <algorithm>

#include "analysis/def_use/upkeep.h"
#include "lower/engine/pattern.h"
#include "lower/operands.h"
#include "support/try.h"
#include "tzc/nur/function.h"

namespace tzc {
namespace {

// The new instructions, from `first` on, and the matched one, which still stands behind them.
class Spelling {
  public:
    Spelling(NUR_Inst* first, NUR_Inst* matched) : first_(first), matched_(matched) {}

    // Whether the new instructions only spell out the matched one, as here on the left:
    //
    //     MAD  r, a, b, c   becomes   MUL  t, a, b        and not   MUL  r, a, b
    //                                 ADD  r, t, c                  ADD  r, r, c
    bool isSpeltOut() {
        if (!takesSingleRegisters(matched_)) return false;
        uint32_t written = 0;
        for (NUR_Inst* inst = first_; inst != matched_; inst = inst->next) {
            if (!takesSingleRegisters(inst)) return false;
            for (NUR_Operand* source : sourcesOf(inst)) {
                if (!namesRegister(source)) continue;
                if (written && shareRegister(matched_->dest, source)) return false;
                if (!sameSource(inst, source) && !isTemporary(inst, source)) return false;
            }
            if (!shareRegister(matched_->dest, inst->dest)) continue;
            if (written & inst->dest->swizzle) return false;
            written |= inst->dest->swizzle;
        }
        return written == matched_->dest->swizzle;
    }

    TZC_ERR record(TZC_DU_INFO* chains) {
        for (NUR_Inst* inst = first_; inst != matched_; inst = inst->next)
            TZC_TRY(recordDefs(chains, inst));
        for (NUR_Inst* inst = first_; inst != matched_; inst = inst->next) {
            for (NUR_Operand* source : sourcesOf(inst)) {
                if (!namesRegister(source)) continue;
                const NUR_Operand* same = sameSource(inst, source);
                TZC_TRY(same ? copyUsage(chains, inst, source, matched_, same)
                             : recordUsage(chains, inst, source));
            }
            if (shareRegister(matched_->dest, inst->dest))
                TZC_TRY(takeOverUsages(chains, inst, matched_));
        }
        return TZC_OK;
    }

  private:
    static bool isSingle(const NUR_Operand* operand) {
        return operand->kind == NUR_OPND_SYMBOL
                   ? typeInfo(operand).regCount == 1
                   : isLiteral(operand) || operand->kind == NUR_OPND_UNDEF;
    }
    static bool takesSingleRegisters(const NUR_Inst* inst) {
        return namesRegister(inst->dest) && isSingle(inst->dest) &&
               !NUR_Inst_IsPartialDestWrite(inst) &&
               std::ranges::all_of(sourcesOf(inst),
                                   [](const NUR_Operand* source) { return isSingle(source); });
    }

    // What the matched instruction reads of those channels.
    const NUR_Operand* sameSource(NUR_Inst* inst, NUR_Operand* source) const {
        for (NUR_Operand* same : sourcesOf(matched_)) {
            if (shareRegister(same, source) &&
                !(channelsRead(inst, source) & ~channelsRead(matched_, same)))
                return same;
        }
        return nullptr;
    }
    // Whether an earlier one of the new instructions has written all that the source reads, and
    // that not into the register of the result.
    bool isTemporary(NUR_Inst* inst, NUR_Operand* source) const {
        for (NUR_Inst* writer = first_; writer != inst; writer = writer->next) {
            if (shareRegister(writer->dest, source) &&
                !(channelsRead(inst, source) & ~writer->dest->swizzle))
                return !shareRegister(writer->dest, matched_->dest);
        }
        return false;
    }

    NUR_Inst* first_;
    NUR_Inst* matched_;
};

}  // namespace

TZC_ERR keepChains(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN& pattern, NUR_Inst* first) {
    Spelling spelling(first, context->matched);
    if (pattern.match.size() != 1 || !spelling.isSpeltOut()) {
        context->chains = nullptr;
        return TZC_OK;
    }
    TZC_TRY(spelling.record(context->chains));
    forgetUsages(context->chains, context->matched);
    forgetDefs(context->chains, context->matched);
    return TZC_OK;
}

}  // namespace tzc
