// A *test* is a conditional jump that compares one channel of a register with a number. Here is
// what it asks for, and where the value comes from that it asks for.
#pragma once

#include "analysis/def_use/upkeep.h"
#include "nur/constant/fold.h"
#include "opt/common/code.h"
#include "opt/common/trace.h"
#include "support/vector.h"

namespace tzc {

inline constexpr uint32_t kMostLookedAt = 64;  // instructions, for the outcome of a test

// Where a value comes from: it is what a register's channel holds, or only says whether that is 0.
struct Place {
    uint32_t reg;
    uint32_t channel;
    bool isTruth = false;    // the value is 1 when the channel is not 0, and else 0
    bool isNegated = false;  // the other way round

    bool isSameAs(const Place& other) const { return reg == other.reg && channel == other.channel; }
    bool isWrittenBy(NUR_Inst* inst) const {
        return regsWritten(inst).overlaps({reg, 1, 1u << channel});
    }
};

// Whether the jump compares one channel of a register with a number, and how that ends.
bool isTest(const NUR_Inst* jump);
Place placeTested(const NUR_Inst* jump);
Verdict outcomeFor(const NUR_Inst* jump, uint32_t value);
// Whether it only asks whether an integer is 0, and whether it goes when it is.
bool asksForTruth(const NUR_Inst* inst);
bool holdsForZero(const NUR_Inst* inst);

// Finds where the value of the place was before the instruction: there, elsewhere, or in a literal.
// Behind `MOV x, y` that of x was in y. False when the instruction has computed it, or may have.
bool goBack(NUR_Inst* inst, Place& place, const NUR_Operand** outLiteral);

// The comparison whose outcome the instruction writes to the place, from the same stretch of code.
// The place becomes that of the comparison.
NUR_Inst* comparisonBehind(NUR_Inst* writer, Place& place);
// Whether the comparison was true, by what a jump behind it did that compares the same values, by
// the same condition or its opposite.
Verdict outcomeLike(const NUR_Inst* jump, bool isTaken, NUR_Inst* comparison, uint32_t channel);

// Whether threads wait for each other there, or read each other's values.
bool isMeeting(const NUR_Shader* shader, const NUR_Inst* inst);
bool looksAtNeighbours(uint32_t opcode);

// Leads jumps past tests whose outcome is known on the way to them. Reports what it spoils.
TZC_ERR threadJumps(TZC_PASS_WORKER* worker, const Trace& trace, uint32_t traceBits);

// Lets jumps make the decisions themselves whose results they ask for. In `t = a < b; if (t) ...`
// the jump compares a with b, and one that asks for a junction, `a && b` or `a || b`, becomes two.
class Decider {
  public:
    Decider(TZC_PASS_WORKER* worker, TZC_DU_INFO* chains)
        : worker_(worker), shader_(shaderOf(worker)), chains_(chains), reads_(worker->mm) {}

    // *outSplit becomes 1 when there are more jumps than before.
    TZC_ERR run(uint32_t* outSplit);

  private:
    TZC_ERR compare(NUR_Inst* jump) const;
    TZC_ERR countReads();
    bool isReadOnce(uint32_t reg) const { return reg < reads_.size() && reads_[reg] == 1; }
    NUR_Inst* junctionFor(NUR_Inst* jump, Place& place) const;
    bool isWorthSplitting(NUR_Inst* jump, NUR_Inst* junction, uint32_t channel) const;
    TZC_ERR readTruth(NUR_Inst* jump, const NUR_Inst* junction, uint32_t index, uint32_t channel,
                      bool isTrue) const;
    TZC_ERR split(NUR_Inst* jump, uint32_t* outSplit, uint32_t depth = 0);

    TZC_PASS_WORKER* worker_;
    NUR_Shader* shader_;
    TZC_DU_INFO* chains_;
    Vector<uint32_t> reads_;  // by register; counted when they are first needed
};

}  // namespace tzc
