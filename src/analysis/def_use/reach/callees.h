// What a call of a function does to a register channel. A callee is walked once, backwards from its
// end to its start, and not for each call. The walk goes from one place where the value changes to
// the next (places.h). An example for r:
//
//     f: g(); g();        g: if (c) r = 1;
//
// The walk for f notes the calls by which it has entered a callee, and the functions that it has
// passed, from the end to the start:
//
//     comes to                     does                                 entered    passed
//     the end of f, a call of g    enters g                             call 2
//     the write in g               finds 1                              call 2
//     the start of g               goes on in front of call 2           call 2     g
//     the other call of g          goes on in front of it, at once      call 2     g
//     the start of f               is done                              call 2     g, f
//
// So f may write 1, and has a way that writes nothing.
#pragma once

#include "analysis/def_use/reach/walk.h"

namespace tzc {

class CalleeSummaries {
  public:
    struct Summary {
        KeptDefs::Answer written;  // what it or its callees write, and what reaches its end
        bool isPassed;             // some way through it writes nothing
    };

    // The answers are kept in `answers`.
    CalleeSummaries(const ShaderFlow& flow, const Writes& writes, ValuePlaces& places,
                    KeptDefs& answers, TZC_MM* mm)
        : flow_(flow),
          writes_(writes),
          places_(places),
          answers_(answers),
          known_(mm),
          walk_(places, mm),
          defs_(mm),
          entered_(mm),
          passed_(mm) {}
    TZC_ERR makeRoom(uint32_t defCount) { return defs_.makeRoom(defCount); }

    TZC_ERR find(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* callee, Summary* outSummary);

  private:
    struct Call {
        const TZC_CALL_GRAPH_NODE* callee;
        uint32_t placeBefore;  // the last place before the call; kNone when there is none
    };

    TZC_ERR goToEnd(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* callee);
    TZC_ERR goThroughCall(uint32_t regChannel, Call call);
    TZC_ERR leaveAtStart(const TZC_CALL_GRAPH_NODE* callee);

    const ShaderFlow& flow_;
    const Writes& writes_;
    ValuePlaces& places_;
    KeptDefs& answers_;
    Map<uint64_t, Summary> known_;  // by channel and function

    // the walk at hand
    BackwardWalk walk_;
    DefSet defs_;
    Vector<Call> entered_;
    Set<const TZC_CALL_GRAPH_NODE*> passed_;
};

}  // namespace tzc
