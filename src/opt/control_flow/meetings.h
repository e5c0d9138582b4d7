// Meetings: the instructions at which GPU threads must be together, since they look at each other.
// At a barrier those of a work group wait for each other, and at a derivative or a texture read
// fragments compare their values with those of their neighbours.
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
        : worker_(worker), hasMeeting_(worker->mm), postDominators_(worker->mm) {}

    // Jump threading (threading.cpp) asks this before it lets a jump skip some blocks. Here the
    // first jump decides the second one too, since c is a, and so it may go to `then` at once:
    //
    //     before                       after
    //     MOV      c, a                MOV      c, a
    //     JMPC.ne  met, a, 0           JMPC.ne  then, a, 0     some threads jump: group A
    //     MOV      c, b                MOV      c, b           the others are group B
    //     LABEL    met                 LABEL    met            now only B comes here
    //     JMPC.eq  end, c, 0           JMPC.eq  end, c, 0
    //     LABEL    then                LABEL    then           the goal: A may be here before B
    //     ...                          ...
    //     LABEL    end                 LABEL    end            A and B are together again
    //
    // Before, A and B came together at `met`, and went on to `then` as one. Now they may run the
    // code from `then` on one after the other, up to the `end`: the first block that all ways from
    // the skipped blocks pass. So the jump may skip them if there is no meeting between the goal
    // and the end. One behind the end does no harm, and the skipped blocks never have one.
    //
    // `skipped` are the blocks in the order in which they follow one another.
    TZC_ERR maySkip(std::span<TZC_BASIC_BLOCK* const> skipped, TZC_BASIC_BLOCK* goal, bool* outMay);

  private:
    TZC_ERR find();
    TZC_BASIC_BLOCK* endOf(std::span<TZC_BASIC_BLOCK* const> skipped) const;
    TZC_ERR isFreeBetween(TZC_BASIC_BLOCK* goal, const TZC_BASIC_BLOCK* end, bool* outIsFree) const;

    TZC_PASS_WORKER* worker_;
    bool areKnown_ = false;
    // By global block id. Empty where threads never look at each other.
    Vector<uint8_t> hasMeeting_;
    Vector<TZC_BASIC_BLOCK*> postDominators_;
};

}  // namespace tzc
