// The search goes back from the test to where its value comes from. `asked` is the place that has
// the value there (tests.h). From the bottom to the top:
//
//                                asked, before the line
//     JMPC.ne  met, a, 0
//     ...
//     LABEL    met               a, negated   the jump was taken, so a is true
//     SET.eq   t, a, 0           a, negated
//     MOV      c, t              t
//     JMPC.ne  end, c, 0         c            so c is false, and the test is not taken
//
// It ends in one of three ways:
//
//   - A literal was written to the place. It is compared.
//
//   - An earlier test asked for the value, as above, and told whether it is 0. That test may have
//     asked for another place that held the same value, which is what Facts are for. Here the
//     second one asks for c, which was a, and so did the first:
//
//     MOV      c, a
//     JMPC.eq  met, a, 0
//     JMPC.eq  end, c, 0         is not taken
//
//   - A comparison has made the value, and a jump behind it compares the same:
//
//     SET.lt   t, a, b
//     JMPC.lt  met, a, b
//     ...
//     LABEL    met               the jump was taken, so t is true
//     JMPC.ne  end, t, 0         is taken
#include "opt/control_flow/outcome.h"

#include <optional>

#include "analysis/cfg.h"
#include "opt/common/chains.h"

namespace tzc {
namespace {

// What tests on the way have told: whether some values are 0. As the search goes back, each fact
// follows its value from place to place.
class Facts {
  public:
    struct Fact {
        Place place;   // where the tested value is to be found now
        bool wasTrue;  // that value

        // Whether the place now holds anything but 0.
        bool isTrue() const { return wasTrue != place.isNegated; }
    };

    void add(const Fact& fact) {
        if (count_ < kMost) facts_[count_++] = fact;
    }
    // A fact ends where its value was made.
    void goBackOver(NUR_Inst* inst, const HiddenRegs& hidden) {
        for (uint32_t i = 0; i < count_;) {
            Place& place = facts_[i].place;
            if (goBack(inst, place) && !place.literal && !hidden.isUnseen(place.reg))
                ++i;
            else
                facts_[i] = facts_[--count_];
        }
    }
    // Null when nothing is known of what the place holds.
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
    Verdict outcomeIf(bool isTrue) const;
    Verdict outcomeForLiteral() const;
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
        if (!goBack(inst, asked_)) return outcomeByComparison(inst);
        if (hidden_.isUnseen(asked_.reg)) return Verdict::kUnknown;
        if (asked_.literal) return outcomeForLiteral();
        facts_.goBackOver(inst, hidden_);
        if (const Facts::Fact* fact = facts_.find(asked_)) return outcomeIf(fact->isTrue());
    }
    return std::nullopt;
}

// Goes to the end of the block before, and learns from the test there.
OutcomeSearch::Answer OutcomeSearch::enterBlockBefore() {
    const TZC_BASIC_BLOCK* before = takeBlockBefore();
    if (!before || !before->last) return Verdict::kUnknown;
    const NUR_Inst* jump = before->last;
    // Where both ways lead to the same block, nobody can tell whether the jump was taken.
    if (jumpTarget(jump) && tzcCFG_GetJmpTargetBB(before) == tzcCFG_GetNextBBByInstOrder(before))
        return Verdict::kUnknown;
    isTaken_ = tzcCFG_GetJmpTargetBB(before) == block_;
    block_ = before;
    const bool isTruthEnough = asked_.isTruth || asksForTruth(test_);
    if (!isTruthEnough || !isTest(jump) || !asksForTruth(jump) || hidden_.isUnseen(jump->src[0]))
        return std::nullopt;
    const Facts::Fact fact = {placeTested(jump), isTaken_ != holdsForZero(jump)};
    if (fact.place.isSameAs(asked_)) return outcomeIf(fact.isTrue());
    facts_.add(fact);
    return std::nullopt;
}

// The block before on the way. Above the way's start, it is the only one that leads to the block
// where the search is; null when there are several.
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

// The outcome of the test if the place that is asked for holds anything but 0, or if it holds 0.
Verdict OutcomeSearch::outcomeIf(bool isTrue) const {
    return outcomeFor(test_, isTrue != asked_.isNegated);
}

Verdict OutcomeSearch::outcomeForLiteral() const {
    const uint32_t value = literalValues(shader_, asked_.literal)[asked_.channel];
    return asked_.isTruth ? outcomeIf(value) : outcomeFor(test_, value);
}

// The writer has made the value. If it is a comparison, the jump at the end of its block may
// compare the same, and the way that was taken tells the result. But at the end of the last block
// stands the test itself.
Verdict OutcomeSearch::outcomeByComparison(NUR_Inst* writer) const {
    if (block_->last == test_ || block_->last->opcode != NUR_OP_JMPC) return Verdict::kUnknown;
    Place compared = asked_;
    NUR_Inst* comparison = comparisonBehind(writer, compared);
    if (!comparison) return Verdict::kUnknown;
    const Verdict verdict = outcomeLike(block_->last, isTaken_, comparison, compared.channel);
    return verdict == Verdict::kUnknown ? verdict : outcomeIf(verdict == Verdict::kTrue);
}

}  // namespace

Verdict outcomeOnWay(const NUR_Shader* shader, const HiddenRegs& hidden,
                     std::span<TZC_BASIC_BLOCK* const> way) {
    return OutcomeSearch(shader, hidden, way).run();
}

}  // namespace tzc
