// Where threads must be together, since they look at each other: those of a work group wait for
// each other, and fragments compare their values.
#pragma once

#include "analysis/cfg.h"
#include "opt/common/chains.h"
#include "support/vector.h"

namespace tzc {

// Whether the instruction takes values from the fragments beside its own.
bool looksAtNeighbours(uint32_t opcode);
// Whether threads must be together when they come to the instruction.
bool isMeeting(const NUR_Shader* shader, const NUR_Inst* inst);

class Meetings {
  public:
    explicit Meetings(TZC_PASS_WORKER* worker)
        : worker_(worker), isMeeting_(worker->mm), postDominators_(worker->mm) {}

    // Whether some threads may go straight to the goal, while others still come there over the
    // skipped blocks, which follow one another on one way. They part with that, and are sure to be
    // together again only at the `end`, to which all ways from the skipped blocks lead. So nothing
    // between the goal and the end may be a meeting:
    //
    //     JMPC.ne  met, a, 0       some will jump to `then` from here
    //     MOV      c, b
    //     LABEL    met             skipped
    //     JMPC.eq  end, c, 0
    //     LABEL    then            the goal: a BARRIER here forbids it
    //     LABEL    end             one here does not
    //
    // That is enough for a thread that takes several ways too. If one skips the end of another,
    // there is no meeting between its own goal and its own end either, nor in what it skips.
    TZC_ERR mayPart(std::span<TZC_BASIC_BLOCK* const> skipped, TZC_BASIC_BLOCK* goal, bool* outMay);

  private:
    TZC_ERR find();
    TZC_BASIC_BLOCK* endOf(std::span<TZC_BASIC_BLOCK* const> skipped) const;

    TZC_PASS_WORKER* worker_;
    bool areKnown_ = false;
    // By global block id. Empty where threads never look at each other.
    Vector<uint8_t> isMeeting_;
    Vector<TZC_BASIC_BLOCK*> postDominators_;
};

}  // namespace tzc
