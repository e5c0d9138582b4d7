// What some threads have left out on their way to where a walk down a function has come. That is a
// *gap*: all between a jump and the label at which its thread comes in.
//
//     0  JMPC.ne  met, a, 0       who jumps goes 0, 2
//     1  MOV      t, 1
//     2  LABEL    met             from here on, 1 is in a gap
//
// A thread may also jump over a loop's label into the loop, and come to the label from below:
//
//     0  JMPC.ne  middle, a, 0    who jumps goes 0, 3, 4, 2
//     1  MOV      t, 1
//     2  LABEL    top             from here on, 1 is in a gap
//     3  LABEL    middle
//     4  JMPC.lt  top, x, 9
#pragma once

#include "nur/views.h"
#include "support/vector.h"

namespace tzc {

class Gaps {
  public:
    explicit Gaps(TZC_MM* mm) : gaps_(mm), jumpsDown_(mm) {}

    // Begins with another function.
    void clear();
    // Goes past the next instruction. All must be numbered.
    TZC_ERR pass(const NUR_Inst* inst);
    // Whether the instruction with this number is in a gap.
    bool has(uint32_t number) const;

  private:
    struct Gap {
        uint32_t from;
        uint32_t to;
    };
    TZC_ERR passLabel(const NUR_Inst* label);

    Vector<Gap> gaps_;       // from the top, and apart
    Vector<Gap> jumpsDown_;  // from each jump to its label, where that may still matter
};

}  // namespace tzc
