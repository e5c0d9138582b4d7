// Arithmetic that the chip does in one instruction: a product that is only added to, and a root
// that is only inverted.
//
//     MUL   t, a, b       ADD  x, t, c       becomes   MAD  x, a, b, c
//     SQRT  t, a          RCP  x, t          becomes   RSQ  x, a
#include "opt/peephole/peephole.h"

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

// ---- MAD, which can only add. So a difference needs something negated:
//
//     a * b - x         a * b + -x
//     x - a * b         -a * b + x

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

// The factor to negate in x - a * b: an immediate if there is one.
uint32_t factorToNegate(NUR_Shader* shader, const NUR_Inst* product, const NUR_Inst* sum) {
    const bool isOnlySecondImmediate =
        product->src[0]->kind != NUR_OPND_IMMEDIATE && product->src[1]->kind == NUR_OPND_IMMEDIATE;
    return isOnlySecondImmediate || !isNegatable(shader, sum, product->src[0]) ? 1 : 0;
}

bool canBecomeSum(const TZC_PH_CONTEXT& context, const NUR_Inst* product, Use use) {
    if (!isSubtraction(use.inst)) return true;
    const bool isSubtracted = use.operand == use.inst->src[1];
    const NUR_Operand* negated =
        isSubtracted ? product->src[factorToNegate(context.shader, product, use.inst)]
                     : otherSource(use);
    return isNegatable(context.shader, use.inst, negated) ||
           context.trace.refuse(kTraceMad, "not processed because of its usage in sub:\n", use.inst,
                                "and this sub could not be converted to an add\n");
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
    // The place of a member in the element i of an array is computed in two steps:
    //
    //     MUL   t, i, 48         an int: the place of the element
    //     ADD   place, t, 16     a uint: that of the member
    //
    // Other blocks compute the same t for other members. They can share it as long as it is a MUL.
    const bool isPlaceOfMember =
        isLiteral(otherSource(use)) &&
        scalarTypeOf(use.inst->dest->typeId) != scalarTypeOf(product->dest->typeId);
    if (isPlaceOfMember)
        return refuseUse(context, kTraceMad, use, "\nadds a number to what others may share\n");
    for (const uint32_t def : context.chains.defsOf(use.inst, otherSource(use))) {
        if (defAt(context.chains.du, def)->inst == product)
            return refuseUse(context, kTraceMad, use, "\nhas identical source operands\n");
    }
    return canBecomeSum(context, product, use) && canReadThrough(context, product, use, kTexts);
}

// The reader keeps its operands. With t as the one that reads the product:
//
//     ADD  x, c, t        or ADD  x, t, c
//     MAD  x, t, new, c   the two for the factors come first,
//     MAD  x, a, b, c     and then get them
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

}  // namespace tzc
