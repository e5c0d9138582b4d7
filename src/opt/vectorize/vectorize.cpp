// Local vectorization packs narrow work of one block into fewer, wider instructions: two of the
// same opcode whose results land in one register, or can be made to, become one:
//
//     ADD t.x, a.x, b.x    ADD u.x, a.y, b.y    MUL v.x, t.x, u.x
//     ADD t.xy, a.xy, b.xy                      MUL v.x, t.x, t.y
//
// The earlier one of a pair is A, the later one B. Their operands in one position are
// *reconcilable* when they lie in different registers, but those who write these can be made to
// write one. Channels of B that compute what A has computed already are *aligned*: their readers
// read A's.
//
// Where one result after the other takes the same steps, as with calls of a function that were
// inlined, a last look at each block brings those of B up to A:
//
//     ADD t.x, a.x, 1    SQRT u.x, t.x    ADD v.x, a.y, 1    SQRT w.x, v.x    ...
//
// At last sums meet differences, as a MAD whose factors are 1 and -1:
//
//     ADD t.xy, a.xy, b.xy    SUB u.xy, a.xy, b.xy    MAD t, b.xyxy, (1, 1, -1, -1), a.xyxy
//
// A pair that fails a later test keeps what earlier steps have changed; each of those leaves the
// shader computing the same.
#include "opt/vectorize/vectorize.h"

#include "analysis/def_use/joints.h"
#include "config/chip.h"
#include "nur/code/dual16.h"
#include "opt/common/trace.h"
#include "opt/passes.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// ---- one pair

// Whether it writes an output of a whole patch, which stays as it is.
bool TZC_VEC_DefIsPerPatch(const TZC_VEC& vec, const NUR_Inst* inst) {
    const uint32_t def =
        findDef(vec.chains.du, inst, regOf(inst->dest), firstChannel(inst->dest->swizzle));
    return def != NUR_NONE && defAt(vec.chains.du, def)->flags & TZC_DEF_PER_PATCH;
}

// Whether the chip does it one channel at a time, so that a wider one would be taken apart again.
bool takesAnInstPerChannel(const TZC_VEC& vec, const NUR_Inst* inst) {
    const uint32_t typeId = scalarTypeOf(inst->dest->typeId);
    const bool isWhole = typeId == NUR_TYPE_INT || typeId == NUR_TYPE_UINT;
    switch (inst->opcode) {
        case NUR_OP_I2F:
        case NUR_OP_F2I:
        case NUR_OP_F2IRND:
        case NUR_OP_AND_BITWISE:
        case NUR_OP_OR_BITWISE:
        case NUR_OP_XOR_BITWISE:
        case NUR_OP_NOT_BITWISE:
        case NUR_OP_LSHIFT:
        case NUR_OP_RSHIFT:
        case NUR_OP_ROTATE:
            return tzcHW_HasFeature(vec.hw, TZC_HW_INT_TYPE_FIELD);
        case NUR_OP_ADD:
            return isWhole && tzcHW_HasFeature(vec.hw, TZC_HW_INT_TYPE_FIELD);
        case NUR_OP_MUL:
        case NUR_OP_MULHI:
        case NUR_OP_MAD:
            return isWhole;
        default:
            return false;
    }
}

bool isCandidate(const TZC_VEC& vec, NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    // Divisions go one channel at a time. DIV has the flag that says so, and MOD has not.
    if (!hasRegNumber(inst->dest) || inst->dest->swizzle == NUR_ENABLE_XYZW ||
        !inst->dest->swizzle || opcode == NUR_OP_MOD || opcodeInfo(opcode).flags & NUR_OPF_SCALAR ||
        !(worksByChannel(inst) || opcode == NUR_OP_LDARR) || inst->isPacked || inst->isKept) {
        return false;
    }
    bool isPlain = true;
    forEachOperand(inst, [&](const NUR_Operand* operand) {
        isPlain &=
            hasPlainType(operand) && !hasRunTimeIndex(operand) && !vec.chains.hidden.has(operand);
    });
    return isPlain &&
           !vec.chains.hidden.has(opcode == NUR_OP_LDARR ? regsRead(inst, inst->src[0]) : Regs{}) &&
           !TZC_VEC_DefIsPerPatch(vec, inst);
}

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
        TZC_VEC_OPND_PAIR pair = {a, b, a->src[i], b->src[i]};
        const bool isAbsent = pair.a->kind == NUR_OPND_UNDEF && pair.b->kind == NUR_OPND_UNDEF;
        if (!isAbsent && !visit(pair)) return false;
    }
    return true;
}

// *outMayMeet tells whether there is hope for the first sources that differ.
bool areAlike(const TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool* outMayMeet) {
    if (a->condition != b->condition || a->srcCount != b->srcCount ||
        a->threadMode != b->threadMode ||
        (a->dest->swizzle & b->dest->swizzle && NUR_Inst_IsPartialDestWrite(a))) {
        return false;
    }
    bool areSame = true;
    *outMayMeet = true;
    const auto mayMerge = [&](TZC_VEC_OPND_PAIR pair) {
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
// the other. That holds for most pairs, and the chains tell.
bool areHeldApart(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b) {
    return isReadBefore(vec, a, b) &&
           std::ranges::any_of(sourcesOf(b), [&](const NUR_Operand* source) {
               return std::ranges::any_of(vec.chains.defsOf(b, source), [&](uint32_t def) {
                   const NUR_Inst* writer = defAt(vec.chains.du, def)->inst;
                   return comesBefore(a, writer) && comesBefore(writer, b);
               });
           });
}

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

// Whether `inst`, which is one of the two, does the same in the place of the other.
bool canChangePlace(const TZC_VEC& vec, NUR_Inst* inst, NUR_Inst* a, NUR_Inst* b) {
    const Chains& chains = vec.chains;
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (chains.writerBetween(a, b, regsRead(inst, source))) return false;
    }
    return !chains.readerBetween(a, b, regsWritten(inst)) &&
           !chains.writerBetween(a, b, regsWritten(inst));
}

bool readsResult(NUR_Inst* b, NUR_Inst* a) {
    return std::ranges::any_of(sourcesOf(b), [&](NUR_Operand* source) {
        return regsRead(b, source).overlaps(regsWritten(a));
    });
}

// What makes the sources of an instruction, and the instruction itself.
struct Writers {
    NUR_Inst* insts[8];
    uint32_t count;

    std::span<NUR_Inst*> all() { return {insts, count}; }
    bool has(const NUR_Inst* inst) const {
        return std::find(insts, insts + count, inst) != insts + count;
    }
};

// Whether only registers can keep the instruction from going elsewhere in its block.
bool isMovable(const TZC_VEC& vec, NUR_Inst* inst) {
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
                if (writers.count == std::size(writers.insts) || !isMovable(vec, writer))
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

// Brings the pair into one register, where it is not and can be. To classify a pair chooses its
// handler, which knows how that goes with operands of their kinds.
TZC_ERR reconcile(TZC_VEC& vec, TZC_VEC_OPND_PAIR& pair, const Alignment& alignment) {
    const bool needsCheck = TZC_VEC_ClassifyOperandPair(vec, pair) == Likeness::kReconcilable;
    return needsCheck ? pair.handler->check(vec, pair, alignment) : TZC_OK;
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
            alignment.toA = nurSwizzleSetChannel(alignment.toA, laneB, laneA);
            break;
        }
    }
    return alignment;
}

// Whether a pair has been merged, and in whose place.
enum class Outcome {
    kApart,
    kAtA,
    kAtB
};

// Makes both instructions read and write the same registers, if that can be done. B may be left
// with no channel at all.
TZC_ERR bringTogether(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool* outAreTogether) {
    TZC_ERR err = TZC_OK;
    const auto isSame = [&](TZC_VEC_OPND_PAIR& pair) {
        const bool mayBeSame = pair.a->kind != NUR_OPND_SYMBOL ||
                               pair.a->symbol == pair.b->symbol || pair.isArrayIndex();
        return mayBeSame && TZC_VEC_ClassifyOperandPair(vec, pair) == Likeness::kSame;
    };
    const auto makeSame = [&](TZC_VEC_OPND_PAIR& pair) {
        return !(err = reconcile(vec, pair, {})) && isSame(pair);
    };
    // To bring one pair of sources together may part an earlier pair, so all are compared once
    // more.
    *outAreTogether = allSourcePairs(a, b, makeSame) && allSourcePairs(a, b, isSame);
    if (!*outAreTogether) return err;

    TZC_VEC_OPND_PAIR dests = {a, b, a->dest, b->dest};
    Alignment alignment = alignmentOf(vec, a, b);
    const uint32_t enable = b->dest->swizzle;
    if (alignment.channels && (!isSame(dests) || alignment.toA != NUR_SWIZZLE_XYZW))
        TZC_TRY(foldAlignedChannels(vec, a, b, alignment));
    if (!b->dest->swizzle) return TZC_OK;
    // Where somebody reads them together with others of B's, B still has the channels that A holds
    // too. Then reconcile() puts only the others into A's register, where that reader finds all.
    if (b->dest->swizzle != enable) alignment = {};
    TZC_TRY(reconcile(vec, dests, alignment));
    *outAreTogether = isSame(dests) && allSourcePairs(a, b, isSame);
    return TZC_OK;
}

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
    const auto mergePair = [&](TZC_VEC_OPND_PAIR pair) {
        (void)TZC_VEC_ClassifyOperandPair(vec, pair);  // chooses the handler
        return !(err = pair.handler->merge(vec, pair, b->dest->swizzle));
    };
    if (mergePair({a, b, a->dest, b->dest})) allSourcePairs(a, b, mergePair);
    return err || a->opcode == b->opcode ? err : becomeMad(vec, a, b->dest->swizzle);
}

// Makes one instruction of the two, if it can:
//
//     1. They must be alike, and nothing may hold them apart.
//     2. If B overwrites A's result, or finds no room beside it, A gets a register of its own. In
//        the last look at a block, what makes B's sources comes up in front of A.
//     3. One of them must do the same in the place of the other: B in A's, or else A in B's.
//     4. bringTogether() makes their operands the same registers. Channels that both compute fall
//        out of B.
//     5. A takes over what is left of B, in the place that was found, and B goes.
//
// `areNeighbours`: no other candidate with their opcode stands between them.
TZC_ERR tryPair(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool areNeighbours, Outcome* outcome) {
    *outcome = Outcome::kApart;
    if (vec.movesWriters &&
        channelCount(a->dest->swizzle) + channelCount(b->dest->swizzle) > NUR_CHANNEL_COUNT)
        return TZC_OK;
    bool mayMeet;
    // A pair that writes the same register is let through at first, since A may get a fresh one.
    // With that A can meet others, even when this pair comes to nothing.
    const auto areApart = [&] { return !writeTheSame(a, b) && areHeldApart(vec, a, b); };
    if ((!vec.movesWriters && areApart()) || !areAlike(vec, a, b, &mayMeet) ||
        (a->opcode == NUR_OP_MOVA && !canMergeAddresses(vec, a, b, areNeighbours)))
        return TZC_OK;
    TZC_TRY(giveFreshRegister(vec, a, b));
    if (!mayMeet || readsResult(b, a)) return TZC_OK;
    if (vec.movesWriters && areApart()) {
        bool areUp;
        TZC_TRY(bringWritersUp(vec, a, b, &areUp));
        if (!areUp) return TZC_OK;
    }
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

// ---- one block

// The candidates with one opcode, in the order of the block.
using Group = std::span<NUR_Inst*>;

void erase(Group& group, size_t index) {
    std::shift_left(group.begin() + static_cast<ptrdiff_t>(index), group.end(), 1);
    group = group.first(group.size() - 1);
}

TZC_ERR vectorizeGroup(TZC_VEC& vec, Group& group) {
    // Results of instructions that stand further apart would wait for each other in registers. So
    // each is tried with a few others only, however large the group.
    const uint32_t reach = vec.movesWriters ? 16 : 32;
    for (size_t i = 0; i < group.size(); ++i) {
        for (size_t j = i + 1; j < group.size();) {
            if (group[j]->id > group[i]->id + reach) break;
            // A writer may have moved in front of those that were before it.
            if (vec.movesWriters && comesBefore(group[j], group[i])) std::swap(group[i], group[j]);
            Outcome outcome;
            TZC_TRY(tryPair(vec, group[i], group[j], j == i + 1, &outcome));
            if (outcome == Outcome::kApart) {
                ++j;
            } else if (outcome == Outcome::kAtA) {
                erase(group, j);
            } else {
                // A goes on from B's place. Those between the two lose their turn as A in this
                // round.
                group[j] = group[i];
                erase(group, i);
                i = j - 1;
            }
        }
    }
    return TZC_OK;
}

// Whether it becomes fewer instructions when merged, or lets such a one that reads it be merged.
// The candidates behind it in the block are known.
bool isWorthMerging(const TZC_VEC& vec, NUR_Inst* inst) {
    return !takesAnInstPerChannel(vec, inst) || !vec.chains.allUses(inst, [&](Use use) {
        if (use.isOutput()) return true;
        if (isInSameBlock(inst, use.inst) && use.inst->id > inst->id)
            return !vec.isCandidate[use.inst->id];
        return !worksByChannel(use.inst) || takesAnInstPerChannel(vec, use.inst);
    });
}

// The groups, in the order in which their opcodes first occur, lie in `candidates`.
TZC_ERR formGroups(const TZC_VEC& vec, const TZC_BASIC_BLOCK* block, Vector<NUR_Inst*>& candidates,
                   Vector<Group>& groups) {
    candidates.clear();
    groups.clear();
    for (NUR_Inst* inst = block->last;; inst = inst->prev) {
        if (isCandidate(vec, inst) && isWorthMerging(vec, inst)) {
            vec.isCandidate[inst->id] = true;
            TZC_TRY(candidates.push(inst));
        }
        if (inst == block->first) break;
    }
    std::ranges::sort(candidates, {}, [](const NUR_Inst* inst) {
        return std::pair<uint32_t, uint32_t>(inst->opcode + 0u, inst->id + 0u);
    });
    for (NUR_Inst** first = candidates.begin(); first != candidates.end();
         first += groups.back().size()) {
        const auto isOther = [first](const NUR_Inst* inst) {
            return inst->opcode != (*first)->opcode;
        };
        TZC_TRY(groups.push(Group(first, std::find_if(first, candidates.end(), isOther))));
    }
    std::ranges::sort(groups, {}, [](Group group) { return group[0]->id + 0u; });
    return TZC_OK;
}

// Merges sums with differences, such as `place + step` with `place - step`. Each has met its own
// kind by then.
TZC_ERR joinSumsAndDifferences(TZC_VEC& vec, std::span<const Group> groups,
                               Vector<NUR_Inst*>& both) {
    const auto groupOf = [groups](uint32_t opcode) {
        return std::ranges::find_if(groups,
                                    [opcode](Group group) { return group[0]->opcode == opcode; });
    };
    const auto sums = groupOf(NUR_OP_ADD), differences = groupOf(NUR_OP_SUB);
    if (sums == groups.end() || differences == groups.end()) return TZC_OK;
    both.clear();
    for (const Group group : {*sums, *differences}) {
        for (NUR_Inst* inst : group) {
            // The factors take the constant register that an instruction may read.
            if (scalarTypeOf(inst->dest->typeId) == NUR_TYPE_FLOAT &&
                std::ranges::all_of(sourcesOf(inst), hasRegNumber))
                TZC_TRY(both.push(inst));
        }
    }
    std::ranges::sort(both, comesBefore);
    Group group(both.begin(), both.end());
    return vectorizeGroup(vec, group);
}

// Marks the registers that vision instructions write with NUR_SYMFLAG_UNDEFINED, which here means
// that they are packed with nothing else. Notes what may be read by an index.
TZC_ERR TZC_VEC_Prepare(TZC_VEC& vec) {
    for (NUR_Inst* inst : AllInsts(vec.shader)) {
        if (isVision(inst) && inst->dest->kind == NUR_OPND_SYMBOL)
            inst->dest->symbol->flags |= NUR_SYMFLAG_UNDEFINED;
        const Regs array = inst->opcode == NUR_OP_LDARR ? regsRead(inst, inst->src[0]) : Regs{};
        if (!array) continue;
        const uint32_t end = array.first + array.count;
        if (vec.readByIndex.size() < end) TZC_TRY(vec.readByIndex.resize(end));
        for (uint32_t reg = array.first; reg < end; ++reg) vec.readByIndex[reg] |= array.channels;
    }
    return TZC_OK;
}

}  // namespace

void TZC_VEC_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_VEC;
}

// For the legacy code generator only the peephole optimiser vectorizes. While code is debugged,
// what a line computes stays there.
uint32_t TZC_VEC_NeedRun(TZC_PASS_WORKER* worker) {
    const auto* options = optionsOf<TZC_VEC_OPTIONS>(worker);
    if (!usesFullLinker(hwConfigOf(worker)) || isDebugging() ||
        optionsLeaveOut(shaderOf(worker)->id, options->bs, options->as)) {
        return 0;
    }
    bool isSeen[NUR_OP_MAXOPCODE] = {};
    return Trace(worker).isWatched() || anyInst(shaderOf(worker), [&](const NUR_Inst* inst) {
               const uint32_t opcode =
                   inst->opcode == NUR_OP_SUB ? uint32_t{NUR_OP_ADD} : inst->opcode;
               return hasRegNumber(inst->dest) && inst->dest->swizzle != NUR_ENABLE_XYZW &&
                      std::exchange(isSeen[opcode], true);
           });
}

TZC_ERR TZC_VEC_Perform(TZC_PASS_WORKER* worker) {
    // In a block of many kinds of work, one merge often opens the way for another.
    constexpr uint32_t kGroupsForOneRound = 4;
    TZC_VEC vec(worker);
    const Trace trace(worker);
    TZC_TRY(vec.chains.open());
    TZC_TRY(TZC_VEC_Prepare(vec));
    trace.dump(0, "Before local vectorization");
    TZC_TRY(vec.isCandidate.resize(NUR_Shader_GetTotalInstCount(vec.shader)));
    Vector<NUR_Inst*> candidates(worker->mm);
    Vector<Group> groups(worker->mm);
    Vector<NUR_Inst*> sumsAndDifferences(worker->mm);
    for (NUR_Function* function : functionsOf(vec.shader)) {
        vec.shader->currentFunction = function;
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            if (block->instCount < 2) continue;
            TZC_TRY(shareGathered(vec, block));
            TZC_TRY(formGroups(vec, block, candidates, groups));
            for (uint32_t rounds = groups.size() > kGroupsForOneRound ? 2 : 1; rounds; --rounds) {
                const bool wasChanged = std::exchange(vec.isChanged, false);
                for (Group& group : groups) TZC_TRY(vectorizeGroup(vec, group));
                const bool isSettled = !vec.isChanged;
                vec.isChanged |= wasChanged;
                if (isSettled) break;
            }
            vec.movesWriters = true;
            for (Group& group : groups) TZC_TRY(vectorizeGroup(vec, group));
            TZC_TRY(joinSumsAndDifferences(vec, groups, sumsAndDifferences));
            vec.movesWriters = false;
        }
    }
    if (vec.isChanged) vec.chains.close();
    trace.dump(0, "After local vectorization");
    return TZC_OK;
}
