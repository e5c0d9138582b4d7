// A *test* is a conditional jump that compares one channel of a register with a number. Here is
// what it asks for, and where the value that it asks for comes from.
#pragma once

#include "nur/constant/fold.h"
#include "opt/common/code.h"

namespace tzc {

inline constexpr uint32_t kMostLookedAt = 64;  // instructions, for the outcome of a test

// Where a value can be found. A truth value only says whether something is 0, and is found where
// that lies:
//
//     the value is                                isTruth   isNegated
//     what the channel holds
//     1 when the channel is not 0, and else 0     true
//     1 when the channel is 0, and else 0         true      true
struct Place {
    uint32_t reg;
    uint32_t channel;
    bool isTruth = false;
    bool isNegated = false;
    const NUR_Operand* literal = nullptr;  // has the value instead of the register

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

// Finds where a value was before the instruction, which behind it is in `place`. If that is x, the
// place becomes
//
//     ADD     a, b, 1     x, as before
//     MOV     x, y        y
//     SET.ne  x, y, 0     y, isTruth
//     SET.eq  x, y, 0     y, isTruth and isNegated, as it does for LOGICAL_NOT x, y
//     MOV     x, 5        the literal
//
// False when the instruction has computed the value, as ADD x, y, 1 has, or when it may have.
bool goBack(NUR_Inst* inst, Place& place);

// Whether a search back through straight code ends at the instruction: control may come from
// elsewhere, or it may change registers that it does not name. A jump on the way only leads away.
bool endsWalkBack(const NUR_Inst* inst);

// The comparison whose outcome the writer has put into the place: `SET.lt x, a, b`, or
//
//     COMPARE.lt      mask, a, b
//     CSELECT.selmsb  x, mask, 1, 0
//
// The place becomes that of the comparison. Null when there is none in the same straight code.
NUR_Inst* comparisonBehind(NUR_Inst* writer, Place& place);
// Whether the comparison was true, by what a jump behind it did that compares the same values, by
// the same condition or its opposite. Where the jump is taken here, t is true:
//
//     SET.lt   t, a, b
//     JMPC.lt  far, a, b
Verdict outcomeLike(const NUR_Inst* jump, bool isTaken, NUR_Inst* comparison, uint32_t channel);
// Whether the jump would read the same from this source of an instruction above it.
bool isReadableAt(const NUR_Inst* jump, NUR_Inst* inst, NUR_Operand* source);

}  // namespace tzc
