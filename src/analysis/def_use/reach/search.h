// Finds the definitions of a register channel that reach the start of a stretch: from the nearest
// place that dominates it backwards, along all ways on which the value may have come.
//
// A function finds what all its callers had. Behind a call stands what the callee has written, and
// where it may write nothing, what stood before this very call. An example:
//
//     main: a = 1; f(); use(a);      f: use(a); if (c) a = 2;      g: a = 3; f();
//
// Backwards from main's use stands a call. So f is summarized, by a search from its end to its
// start: it writes 2, and has a way that writes nothing. The search goes on in front of main's call
// and finds 1. It must not go from f's start to all callers, since g's 3 never comes to main. The
// use in f has been reached from any of them: it finds 1 and 3.
#pragma once

#include "analysis/def_use/reach/places.h"

namespace tzc {

class ReachSearch {
  public:
    ReachSearch(const ShaderFlow& flow, const Writes& writes, const DominatorTree& tree, TZC_MM* mm)
        : flow_(flow),
          writes_(writes),
          tree_(tree),
          places_(flow, writes, tree, mm),
          placesBefore_(mm),
          answers_(mm),
          summaries_(mm),
          pending_(mm),
          defs_(mm),
          calleeDefs_(mm),
          returns_(mm),
          passedThrough_(mm) {}
    TZC_ERR makeRoom(uint32_t defCount) {
        TZC_TRY(defs_.makeRoom(defCount));
        return calleeDefs_.makeRoom(defCount);
    }

    TZC_ERR findAtStart(uint32_t channel, uint32_t stretch, DefSet& found);

  private:
    static constexpr uint32_t kNone = NUR_NONE;
    using Run = ValuePlaces::Run;
    using Place = ValuePlaces::Place;

    // Where a way back has come to.
    struct Step {
        uint32_t place;
        bool isAtEnd;     // the place's own writes come next; else what lies before them
        bool isInCallee;  // come from a return, and so no way to all callers
    };
    // What a call of a function does to a channel.
    struct Summary {
        Run written;    // in answers_: those of its own and its callees' writes that reach its end
        bool isPassed;  // some way through it writes nothing
    };

    TZC_ERR go(Step step);
    TZC_ERR goTo(uint32_t channel, uint32_t stretch, bool isAtEnd, bool isInCallee);
    TZC_ERR goBefore(uint32_t channel, Step step);
    TZC_ERR goBeforeCall(uint32_t channel, Step step);
    TZC_ERR leaveCallee(const TZC_CALL_GRAPH_NODE* callee);
    // Follows all pending steps but the first `othersPending`, which belong to the search around
    // this one. What has been gathered in `defs` then becomes an answer.
    TZC_ERR follow(uint32_t channel, uint32_t othersPending, DefSet& defs, Run* outAnswer);
    TZC_ERR summarize(uint32_t channel, const TZC_CALL_GRAPH_NODE* callee);
    TZC_ERR searchFrom(uint32_t channel, uint32_t place);
    void addAnswer(Run answer, DefSet& defs) const {
        for (const auto& word : std::span(answers_.data() + answer.first, answer.count))
            defs.add(word);
    }

    const ShaderFlow& flow_;
    const Writes& writes_;
    const DominatorTree& tree_;
    ValuePlaces places_;
    Vector<uint32_t> placesBefore_;  // the nearest one for each way into a meeting
    Vector<DefSet::Word> answers_;
    Map<uint64_t, Summary> summaries_;  // by channel and function, when first needed

    // the search at hand
    uint32_t number_ = 0;      // marks the places that it has come to
    uint32_t lastNumber_ = 0;  // a summary, a search within this one, has taken later ones
    Vector<Step> pending_;
    DefSet defs_;

    // The callee that is being summarized for it, with those that it calls. The summary enters each
    // at its end, once. When it comes to the start of one, it goes on in front of the calls by
    // which it has entered, and at once in front of those that it meets later.
    DefSet calleeDefs_;
    Vector<Step> returns_;                           // the places behind the calls that it entered
    Set<const TZC_CALL_GRAPH_NODE*> passedThrough_;  // whose start it has come to
};

}  // namespace tzc
