// First every jump takes over the comparison that it asks for, if it can. Where some ask for a
// junction, that costs more: reads are counted, and then such jumps are split.
#include "opt/control_flow/decisions.h"

#include "analysis/def_use/upkeep.h"
#include "nur/code/conditions.h"
#include "opt/common/unread.h"
#include "opt/control_flow/meetings.h"
#include "opt/control_flow/tests.h"
#include "tzc/nur/shader.h"

namespace tzc {
namespace {

// Whether the jump asks for a truth value, and has two sources to take those of a comparison.
bool isTruthTest(const NUR_Inst* jump) {
    return isTest(jump) && asksForTruth(jump) && jump->srcCount == 2;
}

// The comparison whose outcome the place has at the reader. The place becomes that of the
// comparison.
NUR_Inst* comparisonFor(const NUR_Inst* reader, Place& place) {
    uint32_t looked = 0;
    for (NUR_Inst* inst = reader->prev; inst && !endsWalkBack(inst); inst = inst->prev) {
        if (++looked > kMostLookedAt) return nullptr;
        if (!goBack(inst, place)) return comparisonBehind(inst, place);
        if (place.literal) return nullptr;
    }
    return nullptr;
}

// The same, if the jump could compare the same values.
NUR_Inst* comparisonReadableAt(const NUR_Inst* jump, const NUR_Inst* reader, Place& place) {
    NUR_Inst* comparison = comparisonFor(reader, place);
    return comparison && isReadableAt(jump, comparison, comparison->src[0]) &&
                   isReadableAt(jump, comparison, comparison->src[1])
               ? comparison
               : nullptr;
}

// Who may read a junction, and the copies of it on the way to the jump.
enum class Readers {
    Any,
    OnlyTheJump
};

class Decider {
  public:
    Decider(TZC_PASS_WORKER* worker, TZC_DU_INFO* chains)
        : worker_(worker), shader_(shaderOf(worker)), chains_(chains), reads_(worker->mm) {}

    TZC_ERR run(uint32_t* outSplit);

  private:
    TZC_ERR takeOverComparison(NUR_Inst* jump) const;
    TZC_ERR countReads();
    bool isReadOnce(uint32_t reg) const { return reg < reads_.size() && reads_[reg] == 1; }
    NUR_Inst* junctionFor(NUR_Inst* jump, Place& place, Readers readers) const;
    bool isWorthSplitting(NUR_Inst* jump, NUR_Inst* junction, uint32_t channel) const;
    TZC_ERR askFor(NUR_Inst* jump, const NUR_Inst* junction, uint32_t index, uint32_t channel,
                   bool goesIfTrue) const;
    TZC_ERR split(NUR_Inst* jump, uint32_t* outSplit, uint32_t depth = 0);

    TZC_PASS_WORKER* worker_;
    NUR_Shader* shader_;
    TZC_DU_INFO* chains_;
    Vector<uint32_t> reads_;  // by register; empty until countReads()
};

// ---- comparisons

TZC_ERR Decider::takeOverComparison(NUR_Inst* jump) const {
    Place place = placeTested(jump);
    const NUR_Inst* comparison = comparisonReadableAt(jump, jump, place);
    if (!comparison) return TZC_OK;
    // `if (!(a < b))` asks for a >= b.
    const bool isReversed = holdsForZero(jump) != place.isNegated;
    if (isReversed && !isConditionReversible(comparison)) return TZC_OK;
    jump->condition =
        isReversed ? NUR_ConditionOp_Reverse(comparison->condition) : comparison->condition;
    for (const uint32_t i : {0, 1}) {
        forgetUsage(chains_, jump, jump->src[i]);
        scalarOf(comparison->src[i], place.channel).storeIn(jump->src[i]);
        if (hasRegNumber(jump->src[i]))
            TZC_TRY(copyUsage(chains_, jump, jump->src[i], comparison, comparison->src[i]));
    }
    return TZC_OK;
}

// ---- junctions

// An instruction that replaces the value that it reads, as in t = t & b, is no further reader.
TZC_ERR Decider::countReads() {
    TZC_TRY(reads_.resize(NUR_Shader_GetVirRegCount(shader_)));
    for (NUR_Inst* inst : AllInsts(shader_)) {
        const uint32_t written = regOf(inst->dest);
        forEachSource(inst, [&](NUR_Operand* source) {
            const Regs read = regsRead(inst, source);
            for (uint32_t reg = read.first; reg < reads_.size() && reg - read.first < read.count;
                 ++reg)
                reads_[reg] += reg != written;
        });
    }
    return TZC_OK;
}

// The junction that the jump asks for. The place, which is that tested, becomes that of the
// junction. For `OnlyTheJump` reads must have been counted.
NUR_Inst* Decider::junctionFor(NUR_Inst* jump, Place& place, Readers readers) const {
    uint32_t looked = 0;
    for (NUR_Inst* inst = jump->prev; inst && !endsWalkBack(inst); inst = inst->prev) {
        if (++looked > kMostLookedAt) return nullptr;
        if (!place.isWrittenBy(inst)) continue;
        if (readers == Readers::OnlyTheJump && !isReadOnce(place.reg)) return nullptr;
        if (goBack(inst, place) && !place.literal) continue;
        const bool isJunction =
            inst->opcode == NUR_OP_AND_BITWISE || inst->opcode == NUR_OP_OR_BITWISE;
        return isJunction && !NUR_Inst_IsPartialDestWrite(inst) ? inst : nullptr;
    }
    return nullptr;
}

// Whether the two jumps can ask for its sources, and one of them takes over a comparison.
bool Decider::isWorthSplitting(NUR_Inst* jump, NUR_Inst* junction, uint32_t channel) const {
    bool isWorthIt = false;
    for (NUR_Operand* source : sourcesOf(junction)) {
        if (wordTypeOf(source->typeId) != NUR_TYPE_BOOL || isModifiedOrShifted(source) ||
            isIndexed(source) || !hasRegNumber(source) || !isReadableAt(jump, junction, source))
            return false;
        Place place = {regOf(source), nurSwizzleChannel(source->swizzle, channel)};
        isWorthIt =
            isWorthIt || (isReadOnce(place.reg) && comparisonReadableAt(jump, junction, place));
    }
    return isWorthIt;
}

// Makes the jump go when this source of the junction is true, or else when it is false.
TZC_ERR Decider::askFor(NUR_Inst* jump, const NUR_Inst* junction, uint32_t index, uint32_t channel,
                        bool goesIfTrue) const {
    jump->condition = goesIfTrue ? NUR_COND_NE : NUR_COND_EQ;
    forgetUsage(chains_, jump, jump->src[0]);
    scalarOf(junction->src[index], channel).storeIn(jump->src[0]);
    Value::immediate(NUR_TYPE_BOOL, 0).storeIn(jump->src[1]);
    return copyUsage(chains_, jump, jump->src[0], junction, junction->src[index]);
}

// A false a decides `a && b`, and a true one `a || b`. So a jump in front goes for that value of a,
// and the old one asks for b alone:
//
//     the jump goes to `far`     in front         the old jump
//     if a && b                  !a: to near      b: to far
//     if !(a && b)               !a: to far       !b: to far
//     if a || b                  a: to far        b: to far
//     if !(a || b)               a: to near       !b: to far
//                                                 near:
TZC_ERR Decider::split(NUR_Inst* jump, uint32_t* outSplit, uint32_t depth) {
    constexpr uint32_t kMostDepth = 8;
    if (!isTruthTest(jump)) return TZC_OK;
    Place place = placeTested(jump);
    NUR_Inst* junction =
        depth < kMostDepth ? junctionFor(jump, place, Readers::OnlyTheJump) : nullptr;
    if (!junction || !isWorthSplitting(jump, junction, place.channel))
        return takeOverComparison(jump);

    const bool goesIfTrue = holdsForZero(jump) == place.isNegated;
    const bool deciding = junction->opcode == NUR_OP_OR_BITWISE;
    NUR_Label* target = jumpTarget(jump);
    if (deciding != goesIfTrue) {
        Emitter behind = Emitter::after(jump);
        behind.place(target = behind.newLabel());
        TZC_TRY(behind.finish());
    }
    // As yet this jump asks what the old one does. askFor() gives each its own question.
    Emitter code = Emitter::before(jump);
    code.jumpIf(NUR_COND_NE, Value(jump->src[0]), Value::immediate(NUR_TYPE_BOOL, 0), target);
    NUR_Inst* first = code.last();
    TZC_TRY(code.finish());
    *outSplit = 1;
    TZC_TRY(askFor(first, junction, 0, place.channel, deciding));
    TZC_TRY(askFor(jump, junction, 1, place.channel, goesIfTrue));
    // The last one first: a label behind `first` would hide from it what stands above.
    TZC_TRY(split(jump, outSplit, depth + 1));
    return split(first, outSplit, depth + 1);
}

TZC_ERR Decider::run(uint32_t* outSplit) {
    bool hasJunctions = false;
    for (NUR_Inst* inst : AllInsts(shader_)) {
        if (!isTruthTest(inst)) continue;
        TZC_TRY(takeOverComparison(inst));
        if (!isTruthTest(inst)) continue;
        Place place = placeTested(inst);
        hasJunctions = hasJunctions || junctionFor(inst, place, Readers::Any);
    }
    // A jump more would part threads, and some have to come together.
    if (!hasJunctions ||
        anyInst(shader_, [this](const NUR_Inst* inst) { return isMeeting(shader_, inst); }))
        return TZC_OK;
    // What nobody reads would count as a reader.
    HiddenRegs hidden(worker_->mm);
    TZC_TRY(hidden.find(shader_));
    TZC_TRY(removeUnread(worker_, hidden, chains_, [](const NUR_Function*) { return true; }));
    TZC_TRY(countReads());
    for (NUR_Inst* inst : AllInsts(shader_)) TZC_TRY(split(inst, outSplit));
    return TZC_OK;
}

}  // namespace

TZC_ERR letJumpsDecide(TZC_PASS_WORKER* worker, TZC_DU_INFO* chains, uint32_t* outSplit) {
    return Decider(worker, chains).run(outSplit);
}

}  // namespace tzc
