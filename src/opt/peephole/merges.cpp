// Arithmetic that the chip does in one instruction: a product that is only added to, a root that is
// only inverted, and the same scaling of several channels of a value.
#include "opt/peephole/peephole.h"
#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

bool refuseUse(const TZC_PH_CONTEXT& context, uint32_t traceBits, Use use, const char* reason) {
    return context.trace.refuse(traceBits, "not processed because of its usage in:\n", use.inst,
                                reason);
}

// Products and sums have the same low bits with a sign and without.
bool countsAlike(const NUR_Inst* inst, uint32_t typeId) {
    const auto isWord = [](uint32_t scalar) {
        return scalar == NUR_TYPE_INT || scalar == NUR_TYPE_UINT;
    };
    const uint32_t own = scalarTypeOf(inst->dest->typeId);
    const uint32_t other = scalarTypeOf(typeId);
    return own == other || (inst->opcode == NUR_OP_MUL && isWord(own) && isWord(other));
}

// Whether the reader takes the result as it was computed.
bool takesAsItIs(const TZC_PH_CONTEXT& context, uint32_t traceBits, const NUR_Inst* inst, Use use) {
    if (!countsAlike(inst, use.operand->typeId) || !countsAlike(inst, use.inst->dest->typeId)) {
        return refuseUse(context, traceBits, use, "\nis not of the same basic type of the def\n");
    }
    if (use.inst->dest->rounding != inst->dest->rounding)
        return refuseUse(context, traceBits, use, "\nhas different rounding mode\n");
    return !isModifiedOrShifted(use.operand) ||
           refuseUse(context, traceBits, use, "\nhas modifier\n");
}

// ---- MAD

bool isSubtraction(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_SUB || inst->opcode == NUR_OP_SUBSAT;
}

NUR_Operand* otherSource(Use use) {
    return use.inst->src[use.operand == use.inst->src[0]];
}

// Whether the source can be negated at no cost, and without a wrap that saturation would show.
bool isNegatable(NUR_Shader* shader, const NUR_Inst* sum, const NUR_Operand* source) {
    if (sum->opcode == NUR_OP_SUBSAT && !isFloatType(source->typeId)) return false;
    if (source->kind == NUR_OPND_CONST)
        return scalarTypeOf(constantAt(shader, source->constId)->typeId) ==
               scalarTypeOf(source->typeId);
    // A negated variable has its sign bit flipped, which negates floats only.
    if (source->kind == NUR_OPND_SYMBOL && isFloatType(source->typeId)) return true;
    return NUR_Operand_IsConstOrUnion(shader, source);  // an immediate
}

// The factor that takes the sign of x - a * b: an immediate if there is one.
uint32_t factorToNegate(NUR_Shader* shader, const NUR_Inst* product, const NUR_Inst* sum) {
    const bool isOnlySecondImmediate =
        product->src[0]->kind != NUR_OPND_IMMEDIATE && product->src[1]->kind == NUR_OPND_IMMEDIATE;
    return isOnlySecondImmediate || !isNegatable(shader, sum, product->src[0]) ? 1 : 0;
}

bool canBecomeMad(const TZC_PH_CONTEXT& context, NUR_Inst* product, Use use) {
    constexpr MergeTexts kTexts = {
        kTraceMad, "not processed because of the following usage and mul are not in the same bb:\n",
        "not processed because between mul and use_inst:\n",
        "\nthis intruction redefs mul_src0/mul_src1:\n"};
    const bool isSaturating = product->opcode == NUR_OP_MULSAT;
    const uint32_t opcode = use.isOutput() ? uint32_t{NUR_OP_NOP} : use.inst->opcode;
    if (isSaturating ? opcode != NUR_OP_ADDSAT && opcode != NUR_OP_SUBSAT
                     : opcode != NUR_OP_ADD && opcode != NUR_OP_SUB) {
        return refuseUse(context, kTraceMad, use, "\nis neither an add nor a sub\n");
    }
    if (!takesAsItIs(context, kTraceMad, product, use)) return false;
    // The int i * 48 and the uint i * 48 + 16 are the places of an array's element and of a member.
    // For other members, other blocks compute the same product, and can share it only as it is.
    const bool isPlaceOfMember =
        isLiteral(otherSource(use)) &&
        scalarTypeOf(use.inst->dest->typeId) != scalarTypeOf(product->dest->typeId);
    if (isPlaceOfMember)
        return refuseUse(context, kTraceMad, use, "\nadds a number to what others may share\n");
    for (const uint32_t def : context.chains.defsOf(use.inst, otherSource(use))) {
        if (defAt(context.chains.du, def)->inst == product)
            return refuseUse(context, kTraceMad, use, "\nhas identical source operands\n");
    }
    if (isSubtraction(use.inst)) {
        const bool isSubtracted = use.operand == use.inst->src[1];
        const NUR_Operand* negated =
            isSubtracted ? product->src[factorToNegate(context.shader, product, use.inst)]
                         : otherSource(use);
        if (!isNegatable(context.shader, use.inst, negated)) {
            return context.trace.refuse(kTraceMad, "not processed because of its usage in sub:\n",
                                        use.inst,
                                        "and this sub could not be converted to an add\n");
        }
    }
    return canReadThrough(context, product, use, kTexts);
}

TZC_ERR becomeMad(TZC_PH_CONTEXT& context, const NUR_Inst* product, Use use) {
    NUR_Inst* sum = use.inst;
    context.trace.show(kTraceMad, "merges with instruction:\n", sum);
    NUR_Operand factors[] = {throughSource(use, product, 0), throughSource(use, product, 1)};
    NUR_Operand* addend = otherSource(use);
    if (isSubtraction(sum)) {
        TZC_TRY(NUR_Operand_Negate(context.shader,
                                   addend == sum->src[1]
                                       ? addend
                                       : &factors[factorToNegate(context.shader, product, sum)]));
    }
    NUR_Operand* second;
    TZC_TRY(NUR_Function_NewOperand(functionOf(sum), &second));
    sum->opcode = product->opcode == NUR_OP_MULSAT ? NUR_OP_MADSAT : NUR_OP_MAD;
    sum->srcCount = 3;
    sum->src[0] = use.operand;
    sum->src[1] = second;
    sum->src[2] = addend;
    for (const uint32_t i : {0, 1})
        TZC_TRY(replaceSource(context, {sum, sum->src[i]}, factors[i], product, i));
    context.trace.show(kTraceMad, "into:\n", sum);
    return TZC_OK;
}

// ---- RSQ

bool canBecomeRsq(const TZC_PH_CONTEXT& context, NUR_Inst* root, Use use) {
    constexpr MergeTexts kTexts = {
        kTraceRsq,
        "not processed because of the following usage and sqrt are not in the same bb:\n",
        "not processed because between sqrt and use_inst:\n",
        "\nthis intruction redefs sqrt_src0:\n"};
    if (use.isOutput() || use.inst->opcode != NUR_OP_RCP)
        return refuseUse(context, kTraceRsq, use, "\nis not rcp\n");
    return takesAsItIs(context, kTraceRsq, root, use) && canReadThrough(context, root, use, kTexts);
}

TZC_ERR becomeRsq(TZC_PH_CONTEXT& context, const NUR_Inst* root, Use use) {
    use.inst->opcode = NUR_OP_RSQ;
    TZC_TRY(replaceSource(context, use, throughSource(use, root, 0), root, 0));
    context.trace.show(kTraceRsq, "into:\n", use.inst);
    return TZC_OK;
}

// ---- both

struct Merge {
    uint32_t traceBits;
    const char* title;
    const char* whenUnused;
    bool (*isPossible)(const TZC_PH_CONTEXT& context, NUR_Inst* inst, Use use);
    TZC_ERR (*apply)(TZC_PH_CONTEXT& context, const NUR_Inst* inst, Use use);
};

// Merges the instruction into all its readers, or into none.
TZC_ERR mergeIntoReaders(TZC_PH_CONTEXT& context, NUR_Inst* inst, const Merge& merge) {
    context.trace.show(merge.traceBits, merge.title, inst);
    if (!hasPrivateResult(context, inst, merge.traceBits) ||
        !context.chains.allUses(inst,
                                [&](Use use) { return merge.isPossible(context, inst, use); })) {
        return TZC_OK;
    }
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, inst, &uses));
    if (uses->empty()) {
        context.trace.show(merge.traceBits, merge.whenUnused);
        return TZC_OK;
    }
    for (const Use use : *uses) TZC_TRY(merge.apply(context, inst, use));
    return context.chains.remove(inst);
}

// ---- scalings: two products with one number, or two moves to address registers, become one
//
//     MUL  t.x, a.x, 4              MUL  t.xy, a.xy, 4
//     MUL  u.x, a.y, 4
//     ADD  v.x, t.x, u.x            ADD  v.x, t.x, t.y

// Lets the readers of a scaling read its result from `to`, which scales each channel in its place.
// The scaling wrote the channels `enable`, and each came from the source's channel that `swizzle`
// has there: u.x from a.y, so its readers now want t.y.
TZC_ERR TZC_PH_RedirectUsages(TZC_PH_CONTEXT& context, const UseTable& uses, NUR_Inst* to,
                              uint32_t enable, uint32_t swizzle) {
    for (const auto [user, source] : uses) {
        forgetUsage(context.chains.du, user, source);
        nameSamePlace(source, to->dest);
        source->swizzle = NUR_Swizzle_Merge(source->swizzle,
                                            NUR_Swizzle_FillDisabledFromPrevious(enable, swizzle));
        TZC_TRY(context.chains.linkToDef(user, source, to));
        context.trace.show(kTracePhVectors, "==> change its usage to :\n", user);
    }
    return TZC_OK;
}

bool isScaling(const TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    constexpr uint32_t kSmallFactors = 16;  // such as scale the index of an array
    const Trace& trace = context.trace;
    if (inst->srcCount > 2)
        return trace.refuse(kTracePhVectors, "==> bail out, because of src2.\n");
    if (inst->srcCount == 2) {
        const NUR_Operand* factor = inst->src[1];
        if (factor->kind != NUR_OPND_IMMEDIATE || factor->typeId != NUR_TYPE_INT ||
            isModifiedOrShifted(factor)) {
            return trace.refuse(kTracePhVectors, "==> bail out, because src1 is not int const.\n");
        }
        if (factor->immediate >= kSmallFactors)
            return trace.refuse(kTracePhVectors,
                                "==> bail out, because src1 is a too large const.\n");
    }
    NUR_Operand* source = inst->src[0];
    const size_t defCount = context.chains.defsOf(inst, source).size();
    if (defCount != 1)
        return trace.refuse(kTracePhVectors, defCount ? "==> bail out, because multiple def.\n"
                                                      : "first inst: not redundant\n");
    return channelCount(inst->dest->swizzle) == 1 && hasPrivateResult(context, inst, 0) &&
           !isModifiedOrShifted(inst->dest) && !isModifiedOrShifted(source) &&
           !context.chains.hidden.has(source) && regOf(source) != regOf(inst->dest) &&
           !NUR_Symbol_SpansMultipleRegs(inst->dest->symbol) &&
           context.chains.isOnlyDefOfItsUses(inst);
}

// Whether `first` can compute in `channels` of its register what both do.
bool canJoin(const TZC_PH_CONTEXT& context, NUR_Inst* first, NUR_Inst* inst, uint32_t channels) {
    constexpr uint32_t kMostDefs = 64;
    const Chains& chains = context.chains;
    uint32_t count = 0;
    for (const TZC_DU_DEF* def : defsOfReg(chains.du, regOf(first->dest))) {
        if (++count > kMostDefs ||
            (def->inst != first && nurEnableHas(channels | first->dest->swizzle, def->channel)))
            return false;
    }
    // An index into uniforms may get an address register of its own, with one channel.
    if (inst->opcode == NUR_OP_MOVA && tzcHW_HasFeature(context.hw, TZC_HW_B0_REGISTER) &&
        (TZC_VEC_MovaIndexesUniform(chains, first) || TZC_VEC_MovaIndexesUniform(chains, inst))) {
        return false;
    }
    return regOf(first->src[0]) == regOf(inst->src[0]) &&
           scalarTypeOf(first->dest->typeId) == scalarTypeOf(inst->dest->typeId) &&
           scalarTypeOf(first->src[0]->typeId) == scalarTypeOf(inst->src[0]->typeId) &&
           NUR_Operand_GetPrecision(first->dest) == NUR_Operand_GetPrecision(inst->dest) &&
           !chains.writerBetween(first, inst, regsRead(inst, inst->src[0])) &&
           // In a loop, such a reader wants the value from the last round, not the new one.
           !chains.readerBetween(first, inst, regsWritten(inst));
}

void TZC_PH_DeleteDestDef(const TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    forgetDefs(context.chains.du, inst);
}

// Lets `first` compute all of `channels`, each from the same channel of the source.
TZC_ERR widen(TZC_PH_CONTEXT& context, NUR_Inst* first, const NUR_Inst* inst, uint32_t channels) {
    NUR_Operand* source = first->src[0];
    const uint32_t oldEnable = first->dest->swizzle;
    const uint32_t oldSwizzle = source->swizzle;
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, first, &uses));
    TZC_PH_DeleteDestDef(context, first);
    first->dest->swizzle = channels;
    source->swizzle = NUR_Enable_2_Swizzle_WShift(channels);
    widenOperandType(first->dest, channels);
    widenOperandType(source, channels);
    TZC_VEC_WidenSymbolType(first->dest->symbol, channels);
    TZC_TRY(recordDefs(context.chains.du, first));
    TZC_TRY(copyUsage(context.chains.du, first, source, inst, inst->src[0]));
    context.trace.show(kTracePhVectors, "==> merged instruction:", first);
    return TZC_PH_RedirectUsages(context, *uses, first, oldEnable, oldSwizzle);
}

}  // namespace

TZC_ERR mergeIntoMad(TZC_PH_CONTEXT& context, NUR_Inst* product) {
    constexpr Merge kMad = {
        kTraceMad, "\nMUL instruction:\n",
        "is prevented from being merging because there is no following add/sub instruction.\n",
        canBecomeMad, becomeMad};
    return product->opcode == NUR_OP_MUL || product->opcode == NUR_OP_MULSAT
               ? mergeIntoReaders(context, product, kMad)
               : TZC_OK;
}

TZC_ERR mergeIntoRsq(TZC_PH_CONTEXT& context, NUR_Inst* root) {
    constexpr Merge kRsq = {
        kTraceRsq, "\nSQRT instruction:\n",
        "is prevented from being merging because there is no following rcp instruction.\n",
        canBecomeRsq, becomeRsq};
    return root->opcode == NUR_OP_SQRT ? mergeIntoReaders(context, root, kRsq) : TZC_OK;
}

TZC_ERR TZC_PH_Vectorize(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    const bool isAddress = inst->opcode == NUR_OP_MOVA;
    if (inst->opcode != NUR_OP_MUL && !isAddress) return TZC_OK;
    context.trace.show(kTracePhVectors, "\nInstruction:", inst);
    // There is one address register: only the last MOVA still has it.
    NUR_Inst* lastMova = isAddress ? std::exchange(context.lastMova, inst) : nullptr;
    if (!isScaling(context, inst)) return TZC_OK;
    NUR_Operand* source = inst->src[0];
    const ScalingKey key = {defAt(context.chains.du, context.chains.defsOf(inst, source)[0])->inst,
                            regOf(source), static_cast<uint16_t>(inst->opcode),
                            static_cast<uint16_t>(isAddress ? 0 : inst->src[1]->immediate)};
    NUR_Inst* first = context.scalings.get(key);
    const uint32_t channels =
        first ? channelsRead(first, first->src[0]) | channelsRead(inst, source) : 0;
    if (!first || (isAddress && first != lastMova) || !canJoin(context, first, inst, channels)) {
        context.trace.show(kTracePhVectors, "first inst: not redundant\n");
        return context.scalings.set(key, inst);
    }

    TZC_TRY(widen(context, first, inst, channels));
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, inst, &uses));
    TZC_TRY(TZC_PH_RedirectUsages(context, *uses, first, inst->dest->swizzle, source->swizzle));
    if (isAddress) context.lastMova = first;
    context.trace.show(kTracePhVectors, "==> redundant instruction removed:", inst,
                       "\n==> use the previous instruction:", first);
    return context.chains.remove(inst);
}

}  // namespace tzc
