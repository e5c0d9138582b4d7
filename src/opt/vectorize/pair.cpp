// Makes one instruction of a pair, A and B, if it can:
//
//     1. They must be alike, and nothing may hold them apart.
//     2. If B overwrites A's result, or finds no room beside it, A gets a register of its own.
//     3. One of them must do the same in the place of the other: B in A's, or else A in B's.
//     4. bringTogether() makes their operands the same registers (together.cpp). Channels that both
//        compute fall out of B.
//     5. A takes over what is left of B, in the place that was found, and B goes.
//
// Here both compute channel x, and B alone y:
//
//     A:  ADD t.x,  a.x,  b.x     ADD t.x,  a.x,  b.x      ADD t.xy, a.xy, b.xy
//     B:  ADD u.xy, a.xy, b.xy    ADD t.y,  a.y,  b.y
//         MUL v.xy, u.xy, c.xy    MUL v.xy, t.xy, c.xy     MUL v.xy, t.xy, c.xy
//         before                  behind step 4            behind step 5
//
// Two rules let the steps rest on each other:
//
//   - Each change leaves the shader computing the same. So a pair that fails a later test keeps
//     what earlier steps have changed.
//   - Step 3 proves that one of the two may stand in the place of the other, and only then step 4
//     changes their registers. The proof still holds, since a result moves only to channels that
//     nobody else ever writes, and all its readers follow: see relocation.cpp.
#include "opt/vectorize/vectorize.h"

#include "analysis/def_use/joints.h"
#include "config/chip.h"
#include "nur/code/dual16.h"
#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

// ---- step 1: are they alike, and does anything hold them apart?

// There is one address register, whose channels the MOVAs in between would want. So no other MOVA
// may stand between the two. In dual-16 mode each channel is there twice, so an index has two at
// most.
bool canMergeAddresses(const TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool areNeighbours) {
    const uint32_t count = channelCount(a->dest->swizzle) + channelCount(b->dest->swizzle);
    if (!areNeighbours || (hasPrecisions(vec.shader) && count > 2)) return false;
    // An index into uniforms lies in B0, on chips that have it.
    if (tzcHW_HasFeature(vec.hw, TZC_HW_B0_REGISTER) &&
        (TZC_VEC_MovaIndexesUniform(vec.chains, a) || TZC_VEC_MovaIndexesUniform(vec.chains, b))) {
        return false;
    }
    const NUR_Inst* inst = b->prev;
    while (inst->opcode != NUR_OP_MOVA) inst = inst->prev;
    return inst == a;
}

// Whether their operands are the same, or might become so.
bool areAlike(const TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b) {
    if (a->condition != b->condition || a->srcCount != b->srcCount ||
        a->threadMode != b->threadMode)
        return false;
    // Conditional moves stay in their channels, so none can make room for the other.
    if (a->dest->swizzle & b->dest->swizzle && NUR_Inst_IsPartialDestWrite(a)) return false;
    const auto isLike = [&](const TZC_VEC_OPND_PAIR& pair) {
        return TZC_VEC_ClassifyOperandPair(vec, pair) != Likeness::kUnlike;
    };
    return allSourcePairs(a, b, isLike) && isLike({a, b, a->dest, b->dest});
}

// Whether the first pair of sources that has to be reconciled can be. The others are asked when it
// is their turn, in step 4.
bool mayFirstSourcesMeet(const TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b) {
    bool mayMeet = true;
    allSourcePairs(a, b, [&](const TZC_VEC_OPND_PAIR& pair) {
        if (TZC_VEC_ClassifyOperandPair(vec, pair) != Likeness::kReconcilable) return true;
        mayMeet = mayWritersMeet(vec, pair);
        return false;
    });
    return mayMeet;
}

bool writeTheSame(const NUR_Inst* a, const NUR_Inst* b) {
    return a->dest->symbol == b->dest->symbol && a->dest->swizzle == b->dest->swizzle;
}

// The first one behind A in its block, or null. It is remembered, since many a B is tried with A.
const NUR_Inst* firstReaderOf(TZC_VEC& vec, NUR_Inst* a) {
    if (vec.lastAsked == a) return vec.firstReader;
    const NUR_Inst* first = nullptr;
    vec.chains.allUses(a, [&](Use use) {
        if (comesBefore(a, use.inst) && (!first || comesBefore(use.inst, first))) first = use.inst;
        return true;
    });
    vec.lastAsked = a;
    return vec.firstReader = first;
}

bool isReadBefore(TZC_VEC& vec, NUR_Inst* a, const NUR_Inst* b) {
    const NUR_Inst* reader = firstReaderOf(vec, a);
    return reader && comesBefore(reader, b);
}

// Whether A's result is wanted before B, and B wants one that comes behind A: neither can move to
// the other. That holds for most pairs, and the chains tell. A pair that writes the same register
// is let through: A may get a fresh one.
bool areHeldApart(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b) {
    return !writeTheSame(a, b) && isReadBefore(vec, a, b) &&
           std::ranges::any_of(sourcesOf(b), [&](const NUR_Operand* source) {
               return std::ranges::any_of(vec.chains.defsOf(b, source), [&](uint32_t def) {
                   const NUR_Inst* writer = defAt(vec.chains.du, def)->inst;
                   return comesBefore(a, writer) && comesBefore(writer, b);
               });
           });
}

bool readsResult(NUR_Inst* b, NUR_Inst* a) {
    return std::ranges::any_of(sourcesOf(b), [&](NUR_Operand* source) {
        return regsRead(b, source).overlaps(regsWritten(a));
    });
}

// ---- step 2: what stands in the way goes

// Whether B's result would fit beside A's, were it not for what others write to A's register.
bool isCrowdedOut(const TZC_VEC& vec, const NUR_Inst* a, const NUR_Inst* b) {
    const uint32_t wanted = channelCount(b->dest->swizzle);
    return regOf(a->dest) != regOf(b->dest) &&
           channelCount(a->dest->swizzle) + wanted <= NUR_CHANNEL_COUNT &&
           channelCount(channelsOf(vec, regOf(a->dest))) + wanted > NUR_CHANNEL_COUNT;
}

// Finds who alone reads A's result, and there nothing else.
bool findOnlyReader(const TZC_VEC& vec, NUR_Inst* a, Use* outUse) {
    return tzcDU_GetUniqueUsageOfDef(vec.chains.du, a, /*checkOperand=*/1, &outUse->inst,
                                     &outUse->operand, nullptr) &&
           !outUse->isOutput() && !isJoint(outUse->inst) &&
           vec.chains.onlyDefOf(outUse->inst, outUse->operand) == a;
}

// When B overwrites A's result, or finds no room beside it, and that has one reader, A and the
// reader get a register of their own.
TZC_ERR giveFreshRegister(TZC_VEC& vec, NUR_Inst* a, const NUR_Inst* b) {
    const bool isWanted = writeTheSame(a, b) || isCrowdedOut(vec, a, b);
    if (!isWanted || a->opcode == NUR_OP_MOVA) return TZC_OK;
    NUR_Operand* dest = a->dest;
    Use use;
    if (namesOutput(dest) || NUR_Symbol_SpansMultipleRegs(dest->symbol) ||
        !findOnlyReader(vec, a, &use))
        return TZC_OK;
    NUR_Symbol* fresh;
    TZC_TRY(addRegisterLike(vec.shader, dest->symbol, &fresh));
    forgetUsage(vec.chains.du, use.inst, use.operand);
    forgetDefs(vec.chains.du, a);
    dest->symbol = use.operand->symbol = fresh;
    vec.noteChange();
    TZC_TRY(recordDefs(vec.chains.du, a));
    return vec.chains.linkToDef(use.inst, use.operand, a);
}

}  // namespace

// ---- step 3: one place for both

bool canChangePlace(const TZC_VEC& vec, NUR_Inst* inst, NUR_Inst* first, NUR_Inst* last) {
    const Chains& chains = vec.chains;
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (chains.writerBetween(first, last, regsRead(inst, source))) return false;
    }
    return !chains.readerBetween(first, last, regsWritten(inst)) &&
           !chains.writerBetween(first, last, regsWritten(inst));
}

// ---- step 5: one instruction

namespace {

// Makes a MAD of a sum that has taken over the channels of a difference, or the other way round:
//
//     ADD  t.xy, a.xy, b.xy         MAD  t, b, (1, 1, -1, -1), a
//     SUB  u.zw, a.zw, b.zw         takenOver: zw
TZC_ERR becomeMad(TZC_VEC& vec, NUR_Inst* sum, uint32_t takenOver) {
    const uint32_t subtracted =
        sum->opcode == NUR_OP_SUB ? sum->dest->swizzle & ~takenOver : takenOver;
    LaneValues factors;
    for (uint32_t lane = 0; lane < NUR_CHANNEL_COUNT; ++lane)
        factors[lane] = std::bit_cast<uint32_t>(nurEnableHas(subtracted, lane) ? -1.0f : 1.0f);
    NUR_Operand* factor;
    TZC_TRY(NUR_Function_NewOperand(functionOf(sum), &factor));
    TZC_TRY(setConstant(vec.shader, factor, NUR_TYPE_FLOAT, factors, sum->dest->swizzle));
    sum->opcode = NUR_OP_MAD;
    sum->srcCount = 3;
    sum->src[2] = std::exchange(sum->src[0], sum->src[1]);
    sum->src[1] = factor;
    return TZC_OK;
}

// Lets A do B's work too: its destination and sources get B's channels besides.
TZC_ERR merge(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b) {
    TZC_ERR err = TZC_OK;
    const auto mergePair = [&](const TZC_VEC_OPND_PAIR& pair) {
        return !(err = handlerFor(pair)->merge(vec, pair, b->dest->swizzle));
    };
    if (mergePair({a, b, a->dest, b->dest})) allSourcePairs(a, b, mergePair);
    return err || a->opcode == b->opcode ? err : becomeMad(vec, a, b->dest->swizzle);
}

}  // namespace

// ---- the steps

TZC_ERR tryPair(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool areNeighbours, Outcome* outcome) {
    *outcome = Outcome::kApart;
    // Step 1. Most pairs are held apart, so that is asked first. The last look at a block can bring
    // these together, by moving code, and so does that only when all else is right.
    const bool isLastLook = vec.movesWriters;
    if (!isLastLook && areHeldApart(vec, a, b)) return TZC_OK;
    // With more than four channels some would have to fall out of B. No code is moved for that.
    const uint32_t channels = channelCount(a->dest->swizzle) + channelCount(b->dest->swizzle);
    if (isLastLook && channels > NUR_CHANNEL_COUNT) return TZC_OK;
    if (!areAlike(vec, a, b)) return TZC_OK;
    if (a->opcode == NUR_OP_MOVA && !canMergeAddresses(vec, a, b, areNeighbours)) return TZC_OK;
    const bool mayMeet = mayFirstSourcesMeet(vec, a, b);

    // Step 2 also helps where these two cannot meet. Once they write different registers, later
    // pairs and the scheduler can move one past the other.
    TZC_TRY(giveFreshRegister(vec, a, b));
    if (!mayMeet || readsResult(b, a)) return TZC_OK;
    if (isLastLook && areHeldApart(vec, a, b)) {
        bool areUp;
        TZC_TRY(bringWritersUp(vec, a, b, &areUp));
        if (!areUp) return TZC_OK;
    }

    // Step 3: B goes up to A, or else A down to B. Whether A's result is read on the way is quickly
    // told, and often decides the second.
    const bool isAtA = canChangePlace(vec, b, a, b);
    if (!isAtA && (isReadBefore(vec, a, b) || !canChangePlace(vec, a, a, b))) return TZC_OK;

    // Step 4
    bool areTogether;
    TZC_TRY(bringTogether(vec, a, b, &areTogether));
    if (!areTogether) return TZC_OK;

    // Step 5
    const bool hasRest = b->dest->swizzle != 0;
    *outcome = isAtA || !hasRest ? Outcome::kAtA : Outcome::kAtB;
    if (hasRest) TZC_TRY(merge(vec, a, b));
    if (*outcome == Outcome::kAtB) TZC_TRY(vec.chains.moveBefore(b, a));
    // Merged constants are counted, since each takes a constant register. B's go.
    for (const NUR_Operand* source : sourcesOf(b)) vec.mergedConstants.erase(source);
    vec.noteChange();
    return vec.chains.remove(b);
}

}  // namespace tzc
