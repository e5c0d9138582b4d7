// Makes one instruction of a pair, A and B, if it can. tryPair(), at the end, lists the steps. Here
// both compute channel x, and B alone y:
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

// Calls visit(pair) for each source that the two instructions have, until that returns false.
template <class Visit>
bool allSourcePairs(NUR_Inst* a, NUR_Inst* b, Visit visit) {
    for (uint32_t i = 0; i < a->srcCount; ++i) {
        const TZC_VEC_OPND_PAIR pair = {a, b, a->src[i], b->src[i]};
        const bool isAbsent = pair.a->kind == NUR_OPND_UNDEF && pair.b->kind == NUR_OPND_UNDEF;
        if (!isAbsent && !visit(pair)) return false;
    }
    return true;
}

// Whether each pair of operands is the same, or reconcilable. *outMayMeet tells whether there is
// hope for the first that is not the same.
bool areAlike(const TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool* outMayMeet) {
    if (a->condition != b->condition || a->srcCount != b->srcCount ||
        a->threadMode != b->threadMode ||
        (a->dest->swizzle & b->dest->swizzle && NUR_Inst_IsPartialDestWrite(a))) {
        return false;
    }
    bool areSame = true;
    *outMayMeet = true;
    const auto mayMerge = [&](const TZC_VEC_OPND_PAIR& pair) {
        const Likeness likeness = TZC_VEC_ClassifyOperandPair(vec, pair);
        if (likeness == Likeness::kReconcilable && std::exchange(areSame, false))
            *outMayMeet = pair.a->isDest || mayWritersMeet(vec, pair);
        return likeness != Likeness::kUnlike;
    };
    return allSourcePairs(a, b, mayMerge) && mayMerge({a, b, a->dest, b->dest});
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

// Whether B's result would fit beside A's if nobody else wrote to A's register, and that kept no
// value for a whole loop.
bool isCrowdedOut(const TZC_VEC& vec, const NUR_Inst* a, const NUR_Inst* b) {
    const uint32_t wanted = channelCount(b->dest->swizzle);
    return regOf(a->dest) != regOf(b->dest) &&
           channelCount(a->dest->swizzle) + wanted <= NUR_CHANNEL_COUNT &&
           channelCount(channelsOf(vec, regOf(a->dest))) + wanted > NUR_CHANNEL_COUNT;
}

// When B overwrites A's result, or finds no room beside it, and that has one reader, A and the
// reader get a register of their own.
TZC_ERR giveFreshRegister(TZC_VEC& vec, NUR_Inst* a, const NUR_Inst* b) {
    NUR_Operand* dest = a->dest;
    Use use;
    if (a->opcode == NUR_OP_MOVA || !(writeTheSame(a, b) || isCrowdedOut(vec, a, b)) ||
        namesOutput(dest) || NUR_Symbol_SpansMultipleRegs(dest->symbol) ||
        !tzcDU_GetUniqueUsageOfDef(vec.chains.du, a, /*checkOperand=*/1, &use.inst, &use.operand,
                                   nullptr) ||
        use.isOutput() || isJoint(use.inst) || vec.chains.onlyDefOf(use.inst, use.operand) != a) {
        return TZC_OK;
    }
    NUR_Symbol* fresh;
    TZC_TRY(addRegisterLike(vec.shader, dest->symbol, &fresh));
    forgetUsage(vec.chains.du, use.inst, use.operand);
    forgetDefs(vec.chains.du, a);
    dest->symbol = use.operand->symbol = fresh;
    vec.noteChange();
    TZC_TRY(recordDefs(vec.chains.du, a));
    return vec.chains.linkToDef(use.inst, use.operand, a);
}

// Whether `inst`, which is one of the two, does the same in the place of the other. That is step 3,
// and is asked of each writer that comes up too.
bool canChangePlace(const TZC_VEC& vec, NUR_Inst* inst, NUR_Inst* a, NUR_Inst* b) {
    const Chains& chains = vec.chains;
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (chains.writerBetween(a, b, regsRead(inst, source))) return false;
    }
    return !chains.readerBetween(a, b, regsWritten(inst)) &&
           !chains.writerBetween(a, b, regsWritten(inst));
}

// An instruction, and those that write its sources.
struct Writers {
    NUR_Inst* insts[8];
    uint32_t count;

    std::span<NUR_Inst*> all() { return {insts, count}; }
    bool has(const NUR_Inst* inst) const {
        return std::find(insts, insts + count, inst) != insts + count;
    }
};

// Whether only registers can keep the instruction from going elsewhere in its block.
bool isFreeToMove(const TZC_VEC& vec, NUR_Inst* inst) {
    bool canMove = hasRegNumber(inst->dest) && isPrivate(inst->dest) && !inst->isKept &&
                   inst->opcode != NUR_OP_MOVA && !NUR_Inst_IsPartialDestWrite(inst) &&
                   (worksByChannel(inst) || isDotProduct(inst->opcode));
    forEachOperand(inst, [&](const NUR_Operand* operand) {
        canMove &= !hasRunTimeIndex(operand) && !vec.chains.hidden.has(operand);
    });
    return canMove;
}

bool touches(NUR_Inst* inst, const Regs& regs) {
    return regsWritten(inst).overlaps(regs) ||
           std::ranges::any_of(sourcesOf(inst), [&](NUR_Operand* source) {
               return regsRead(inst, source).overlaps(regs);
           });
}

// Lists what stands between A and B and makes what B reads, in the order of the block. That must
// not rest on A, and be little, or many results would wait for their readers.
bool findWriters(const TZC_VEC& vec, const NUR_Inst* a, NUR_Inst* b, Writers& writers) {
    writers = {.insts = {b}, .count = 1};
    for (uint32_t i = 0; i < writers.count; ++i) {
        NUR_Inst* reader = writers.insts[i];
        for (const NUR_Operand* source : sourcesOf(reader)) {
            for (const uint32_t def : vec.chains.defsOf(reader, source)) {
                NUR_Inst* writer = defAt(vec.chains.du, def)->inst;
                // With a load, which may still be on its way, A would come to wait for it.
                if (writer == a || (isInSameBlock(writer, a) && readsMemory(writer->opcode)))
                    return false;
                if (!comesBefore(a, writer) || !comesBefore(writer, reader) || writers.has(writer))
                    continue;
                if (writers.count == std::size(writers.insts) || !isFreeToMove(vec, writer))
                    return false;
                writers.insts[writers.count++] = writer;
            }
        }
    }
    std::ranges::sort(writers.all(), comesBefore);
    return true;
}

// Brings what makes B's sources in front of A, if that changes no result.
TZC_ERR bringWritersUp(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool* outAreUp) {
    Writers writers;
    *outAreUp = findWriters(vec, a, b, writers);
    if (!*outAreUp) return TZC_OK;
    for (NUR_Inst* writer : writers.all()) {
        if (writer == b) break;
        *outAreUp = !touches(a, regsWritten(writer)) && canChangePlace(vec, writer, a, writer);
        if (!*outAreUp) break;
        TZC_TRY(vec.chains.moveBefore(a, writer));
        vec.noteChange();
    }
    return TZC_OK;
}

// ---- step 4: the same registers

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

// Makes both instructions read and write the same registers, if that can be done. B may be left
// with no channel at all.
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
    // What is aligned still has a reader that wants other channels of B's too. These alone go into
    // A's register, where that reader finds all.
    TZC_TRY(reconcile(vec, dests, alignment));
    *outAreTogether = isSame(dests) && allSourcePairs(a, b, isSame);
    return TZC_OK;
}

// ---- step 5: one instruction

// Makes a MAD of a sum that has taken over the channels `ofOther` of a difference, or the other way
// round.
TZC_ERR becomeMad(TZC_VEC& vec, NUR_Inst* sum, uint32_t ofOther) {
    const uint32_t subtracted = sum->opcode == NUR_OP_SUB ? sum->dest->swizzle & ~ofOther : ofOther;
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

// Steps 1 and 2, but for what holds the two apart. Whether there is any hope for this pair counts
// last: with a fresh register A can meet others, even when this one comes to nothing.
TZC_ERR prepare(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool areNeighbours, bool* outAreReady) {
    *outAreReady = false;
    bool mayMeet;
    if (!areAlike(vec, a, b, &mayMeet) ||
        (a->opcode == NUR_OP_MOVA && !canMergeAddresses(vec, a, b, areNeighbours)))
        return TZC_OK;
    TZC_TRY(giveFreshRegister(vec, a, b));
    *outAreReady = mayMeet && !readsResult(b, a);
    return TZC_OK;
}

}  // namespace

//     1. They must be alike, and nothing may hold them apart.
//     2. If B overwrites A's result, or finds no room beside it, A gets a register of its own.
//     3. One of them must do the same in the place of the other: B in A's, or else A in B's.
//     4. bringTogether() makes their operands the same registers. Channels that both compute fall
//        out of B.
//     5. A takes over what is left of B, in the place that was found, and B goes.
TZC_ERR tryPair(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool areNeighbours, Outcome* outcome) {
    *outcome = Outcome::kApart;
    bool areReady = false;
    if (!vec.movesWriters) {
        // Most pairs end here, before anything has changed.
        if (areHeldApart(vec, a, b)) return TZC_OK;
        TZC_TRY(prepare(vec, a, b, areNeighbours, &areReady));
    } else if (channelCount(a->dest->swizzle) + channelCount(b->dest->swizzle) <=
               NUR_CHANNEL_COUNT) {
        // The last look is for those that were held apart: what writes B's sources comes up in
        // front of A. That moves code, so it waits until all else has been asked.
        TZC_TRY(prepare(vec, a, b, areNeighbours, &areReady));
        if (areReady && areHeldApart(vec, a, b)) TZC_TRY(bringWritersUp(vec, a, b, &areReady));
    }
    if (!areReady) return TZC_OK;

    const bool isAtA = canChangePlace(vec, b, a, b);
    if (!isAtA && (isReadBefore(vec, a, b) || !canChangePlace(vec, a, a, b))) return TZC_OK;

    bool areTogether;
    TZC_TRY(bringTogether(vec, a, b, &areTogether));
    if (!areTogether) return TZC_OK;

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
