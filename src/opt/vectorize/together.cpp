// Makes A and B read and write the same registers:
//
//     - Each pair of their sources is brought into one register, if it is not there already.
//     - Now it is clear which channels both compute. They fall out of B if those who read them can
//       read A's.
//     - What is left of B's result goes to free channels of A's register.
#include "opt/vectorize/vectorize.h"

namespace tzc {
namespace {

// Brings the pair into one register, where it is not and can be.
TZC_ERR reconcile(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair, const Alignment& alignment) {
    const bool isNeeded = TZC_VEC_ClassifyOperandPair(vec, pair) == Likeness::kReconcilable;
    return isNeeded ? handlerFor(pair)->check(vec, pair, alignment) : TZC_OK;
}

// Finds the channels that both instructions compute from the same values. By now their sources are
// the same symbols, or literals.
Alignment alignmentOf(const TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b) {
    Alignment alignment;
    if (a->opcode != b->opcode) return alignment;
    // In a loop, an instruction between the two may read what B has written in the round before.
    if (NUR_Inst_IsPartialDestWrite(a) || vec.chains.readerBetween(a, b, regsWritten(b)))
        return alignment;
    const auto isSameValue = [&](uint32_t laneA, uint32_t laneB) {
        return allSourcePairs(a, b, [&](const TZC_VEC_OPND_PAIR& pair) {
            if (pair.isArrayIndex()) return true;  // one number, whatever the channel
            if (isLiteral(pair.a))
                return literalValues(vec.shader, pair.a)[laneA] ==
                       literalValues(vec.shader, pair.b)[laneB];
            return nurSwizzleChannel(pair.a->swizzle, laneA) ==
                   nurSwizzleChannel(pair.b->swizzle, laneB);
        });
    };
    for (const uint32_t laneB : Channels(b->dest->swizzle)) {
        for (const uint32_t laneA : Channels(a->dest->swizzle)) {
            if (!isSameValue(laneA, laneB)) continue;
            alignment.channels |= 1u << laneB;
            alignment.toA.lead(laneB, laneA);
            break;
        }
    }
    return alignment;
}

}  // namespace

TZC_ERR bringTogether(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool* outAreTogether) {
    TZC_ERR err = TZC_OK;
    const auto isSame = [&](const TZC_VEC_OPND_PAIR& pair) {
        const bool mayBeSame = pair.a->kind != NUR_OPND_SYMBOL ||
                               pair.a->symbol == pair.b->symbol || pair.isArrayIndex();
        return mayBeSame && TZC_VEC_ClassifyOperandPair(vec, pair) == Likeness::kSame;
    };
    const auto makeSame = [&](const TZC_VEC_OPND_PAIR& pair) {
        return !(err = reconcile(vec, pair, {})) && isSame(pair);
    };
    // To bring one pair of sources together may part an earlier pair, so all are compared once
    // more.
    *outAreTogether = allSourcePairs(a, b, makeSame) && allSourcePairs(a, b, isSame);
    if (!*outAreTogether) return err;

    const TZC_VEC_OPND_PAIR dests = {a, b, a->dest, b->dest};
    Alignment alignment = alignmentOf(vec, a, b);
    // Where both write the same to the same channels of one register, merge() needs no help.
    const bool isInPlace = isSame(dests) && alignment.toA.isIdentity();
    if (alignment.channels && !isInPlace) TZC_TRY(foldAlignedChannels(vec, a, b, alignment));
    if (!b->dest->swizzle) return TZC_OK;
    // If channels are still aligned, somebody reads others of B's besides, and cannot read two
    // registers. Only these others go into A's register, and the reader finds all of them there.
    TZC_TRY(reconcile(vec, dests, alignment));
    *outAreTogether = isSame(dests) && allSourcePairs(a, b, isSame);
    return TZC_OK;
}

}  // namespace tzc
