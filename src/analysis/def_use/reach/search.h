// Finds the definitions of a register channel that reach the start of a stretch of code: of a
// block, or of the part of one behind a CALL. Only some stretches change the value, the places
// (places.h). From the nearest one that dominates the start, the search goes back from place to
// place, along all ways on which the value may have come.
//
// A function finds what all its callers had. Behind a call stands what the callee has written, and
// where it may write nothing, what stood before this very call. An example:
//
//     main: a = 1; f(); use(a);      f: use(a); if (c) a = 2;      g: a = 3; f();
//
//     from main's use, back to              finds
//     the call of f                         2, which f writes; f has a way that writes nothing
//     what stands before this call          1
//
//     from f's use, back to                 finds
//     the start of f, and so to all calls
//     the call in main                      1
//     the call in g                         3
//
// What a callee does is found by a walk of its own (reach/callees.h). It does not go from f's start
// to all calls: g's 3 never comes to main.
#pragma once

#include "analysis/def_use/reach/callees.h"

namespace tzc {

class ReachSearch {
  public:
    ReachSearch(const ShaderFlow& flow, const Writes& writes, const DominatorTree& tree, TZC_MM* mm)
        : flow_(flow),
          writes_(writes),
          tree_(tree),
          places_(flow, writes, tree, mm),
          answers_(mm),
          callees_(flow, writes, places_, answers_, mm),
          walk_(places_, mm),
          defs_(mm) {}
    TZC_ERR makeRoom(uint32_t defCount) {
        TZC_TRY(defs_.makeRoom(defCount));
        return callees_.makeRoom(defCount);
    }

    TZC_ERR findAtStart(uint32_t regChannel, uint32_t stretch, DefSet& found);

  private:
    static constexpr uint32_t kNone = NUR_NONE;
    using Place = ValuePlaces::Place;

    TZC_ERR searchFrom(uint32_t regChannel, uint32_t start);
    TZC_ERR goBefore(uint32_t regChannel, uint32_t at);
    TZC_ERR goToCallers(uint32_t regChannel, const TZC_CALL_GRAPH_NODE* function);

    const ShaderFlow& flow_;
    const Writes& writes_;
    const DominatorTree& tree_;
    ValuePlaces places_;
    KeptDefs answers_;
    CalleeSummaries callees_;

    // the search at hand
    BackwardWalk walk_;
    DefSet defs_;
};

}  // namespace tzc
