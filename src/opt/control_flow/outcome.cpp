// The search goes back from the test to where its value comes from. `asked` is the place that holds
// the value there. Where it is negated, the test asks for the opposite of what the place holds.
// From the bottom to the top:
//
//                                asked, before the line
//     JMPC.ne  met, a, 0
//     ...
//     LABEL    met               not a        the jump was taken, so a is true
//     SET.eq   t, a, 0           not a
//     MOV      c, t              t
//     JMPC.ne  end, c, 0         c            so c is false, and the test is not taken
//
// The first of these that the search meets gives the outcome:
//
//     a literal was written there           it is compared
//     a comparison has made the value       the jump behind that, if it compares the same, tells it
//     a test asked for the value of then    it told whether that is 0
//
// An earlier test may also have asked for another place that held the same value. Here the second
// one asks for c, which was a, and so did the first. That is what Facts are for:
//
//     MOV      c, a
//     JMPC.eq  met, a, 0
//     JMPC.eq  end, c, 0      is not taken
#include "opt/control_flow/outcome.h"

#include <optional>

#include "analysis/cfg.h"
#include "opt/common/chains.h"

namespace tzc {
namespace {

// What earlier tests have found out of values that were in some places. As the search goes back,
// the places follow their values.
class Facts {
  public:
    struct Fact {
        Place place;
        bool wasTrue;  // what the test asked for

        // What is in the place now, which may be the opposite of that.
        bool isTrue() const { return wasTrue != place.isNegated; }
    };

    void add(const Fact& fact) {
        if (count_ < kMost) facts_[count_++] = fact;
    }
    // A fact ends where its value was made.
    void goBackOver(NUR_Inst* inst, const HiddenRegs& hidden) {
        for (uint32_t i = 0; i < count_;) {
            const NUR_Operand* literal = nullptr;
            Place& place = facts_[i].place;
            if (goBack(inst, place, &literal) && !literal && !hidden.isUnseen(place.reg))
                ++i;
            else
                facts_[i] = facts_[--count_];
        }
    }
    // Of the value that is in the place now.
    const Fact* find(const Place& place) const {
        for (const Fact& fact : std::span(facts_, count_)) {
            if (fact.place.isSameAs(place)) return &fact;
        }
        return nullptr;
    }

  private:
    static constexpr uint32_t kMost = 4;

    Fact facts_[kMost];
    uint32_t count_ = 0;
};

class OutcomeSearch {
  public:
    OutcomeSearch(const NUR_Shader* shader, const HiddenRegs& hidden,
                  std::span<TZC_BASIC_BLOCK* const> way)
        : shader_(shader),
          hidden_(hidden),
          test_(way.back()->last),
          above_(way.first(way.size() - 1)),
          block_(way.back()),
          asked_(placeTested(test_)) {}

    Verdict run() {
        if (hidden_.isUnseen(test_->src[0])) return Verdict::kUnknown;
        Answer answer = goBackFrom(test_->prev);
        while (!answer) {
            answer = enterBlockBefore();
            if (!answer) answer = goBackFrom(block_->last);
        }
        return *answer;
    }

  private:
    using Answer = std::optional<Verdict>;  // without one the search goes on

    Answer goBackFrom(NUR_Inst* last);
    Answer enterBlockBefore();
    const TZC_BASIC_BLOCK* takeBlockBefore();
    Verdict outcomeIfHolds(bool isTrue) const;
    Verdict outcomeForLiteral(const NUR_Operand* literal) const;
    Verdict outcomeByComparison(NUR_Inst* writer) const;

    const NUR_Shader* shader_;
    const HiddenRegs& hidden_;
    const NUR_Inst* test_;
    std::span<TZC_BASIC_BLOCK* const> above_;  // the part of the way that is still to come
    const TZC_BASIC_BLOCK* block_;             // where the search is
    bool isTaken_ = false;                     // the jump at its end, on this way
    Place asked_;
    Facts facts_;
    uint32_t looked_ = 0;  // at so many instructions
};

// From the instruction to the start of its block.
OutcomeSearch::Answer OutcomeSearch::goBackFrom(NUR_Inst* last) {
    for (NUR_Inst* inst = last; inst && inst->inBlock && inst->block == block_; inst = inst->prev) {
        if (++looked_ > kMostLookedAt) return Verdict::kUnknown;
        const NUR_Operand* literal = nullptr;
        if (!goBack(inst, asked_, &literal)) return outcomeByComparison(inst);
        if (hidden_.isUnseen(asked_.reg)) return Verdict::kUnknown;
        if (literal) return outcomeForLiteral(literal);
        facts_.goBackOver(inst, hidden_);
        if (const Facts::Fact* fact = facts_.find(asked_)) return outcomeIfHolds(fact->isTrue());
    }
    return std::nullopt;
}

// Goes to the end of the block before, and learns from the test there.
OutcomeSearch::Answer OutcomeSearch::enterBlockBefore() {
    const TZC_BASIC_BLOCK* before = takeBlockBefore();
    // One that jumps to the next block learns nothing from that.
    if (!before || !before->last ||
        (jumpTarget(before->last) &&
         tzcCFG_GetJmpTargetBB(before) == tzcCFG_GetNextBBByInstOrder(before)))
        return Verdict::kUnknown;
    isTaken_ = tzcCFG_GetJmpTargetBB(before) == block_;
    block_ = before;
    const NUR_Inst* jump = before->last;
    if (!isTest(jump) || !asksForTruth(jump) || !(asked_.isTruth || asksForTruth(test_)) ||
        hidden_.isUnseen(jump->src[0]))
        return std::nullopt;
    const Facts::Fact fact = {placeTested(jump), isTaken_ != holdsForZero(jump)};
    if (fact.place.isSameAs(asked_)) return outcomeIfHolds(fact.isTrue());
    facts_.add(fact);
    return std::nullopt;
}

// On the way, and above its start as long as only one block leads to the next. Null where several
// do.
const TZC_BASIC_BLOCK* OutcomeSearch::takeBlockBefore() {
    if (!above_.empty()) {
        const TZC_BASIC_BLOCK* before = above_.back();
        above_ = above_.first(above_.size() - 1);
        return before;
    }
    const TZC_BASIC_BLOCK* only = nullptr;
    for (const auto* predecessor : predecessorsOf<TZC_BASIC_BLOCK>(block_)) {
        if (std::exchange(only, predecessor)) return nullptr;
    }
    return only;
}

// The outcome if the value in the place is true, or if it is false.
Verdict OutcomeSearch::outcomeIfHolds(bool isTrue) const {
    return outcomeFor(test_, isTrue != asked_.isNegated);
}

Verdict OutcomeSearch::outcomeForLiteral(const NUR_Operand* literal) const {
    const uint32_t value = literalValues(shader_, literal)[asked_.channel];
    return asked_.isTruth ? outcomeIfHolds(value) : outcomeFor(test_, value);
}

// The writer has made the value. Where that is a comparison, the jump at the end of its block may
// compare the same, and then the way that was taken tells the result. The jump at the end of the
// last block is the test itself.
Verdict OutcomeSearch::outcomeByComparison(NUR_Inst* writer) const {
    if (block_->last == test_ || block_->last->opcode != NUR_OP_JMPC) return Verdict::kUnknown;
    Place compared = asked_;
    NUR_Inst* comparison = comparisonBehind(writer, compared);
    if (!comparison) return Verdict::kUnknown;
    const Verdict verdict = outcomeLike(block_->last, isTaken_, comparison, compared.channel);
    return verdict == Verdict::kUnknown ? verdict : outcomeIfHolds(verdict == Verdict::kTrue);
}

}  // namespace

Verdict outcomeOnWay(const NUR_Shader* shader, const HiddenRegs& hidden,
                     std::span<TZC_BASIC_BLOCK* const> way) {
    return OutcomeSearch(shader, hidden, way).run();
}

}  // namespace tzc
