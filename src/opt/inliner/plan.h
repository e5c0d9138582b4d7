// Which functions to inline, worked out on numbers before any code is copied. The plan always knows
// what it would cost to take in one more:
//
//     Plan plan(context);
//     TZC_TRY(plan.build());
//     TZC_TRY(plan.fitCallStack());
//     TZC_TRY(plan.fill(limit));
//     for (const Plan::Row& row : plan.rows()) if (row.isTaken) ...
#pragma once

#include "opt/inliner/inliner.h"
#include "support/vector.h"

namespace tzc {

class Plan {
  public:
    struct Row {
        TZC_CALL_GRAPH_NODE* node;
        uint32_t firstCall;  // see callsOf()
        int64_t ownSize;     // instructions that a copy adds, without those of other functions
        bool isTaken;        // copies take the place of all calls

        // What follows from all that is taken.
        int64_t size;    // with what is copied into it
        int64_t calls;   // also those in copies of its callers
        double rounds;   // how often they run: a loop is taken to go round eight times
        uint32_t depth;  // calls that lead here, on the longest way
        uint32_t below;  // calls that lead on from here, on the longest way

        int64_t growth() const { return (calls - 1) * size; }
    };

    struct Limit {
        int64_t instCount;
        bool isSoft = false;
        bool takesLong = false;  // also functions beside which a call costs next to nothing
    };

    explicit Plan(const TZC_IL_CONTEXT& context)
        : context_(context), rows_(context.mm), calls_(context.mm) {}

    // Lists the functions and takes those that must be inlined.
    TZC_ERR build();
    // Shortens the chains that the call stack cannot hold, where that adds the least.
    TZC_ERR fitCallStack();
    // Takes functions with one call, which cost nothing, and then those that save the most calls
    // for their length, as long as the shader stays within the limit. Beyond a soft one it may grow
    // by a quarter, for short functions and those of inner loops. What is long and has several
    // calls stays a function.
    TZC_ERR fill(Limit limit);

    const Vector<Row>& rows() const { return rows_; }  // callers first

  private:
    struct Call {
        const NUR_Inst* inst;
        uint32_t caller;
        uint32_t callee;
        double rounds;  // for each time that the caller runs
    };

    // Those that lead to the function.
    std::span<const Call> callsOf(const Row& callee) const {
        const Row* next = &callee + 1;
        return {calls_.begin() + callee.firstCall,
                next == rows_.end() ? calls_.end() : calls_.begin() + next->firstCall};
    }
    bool canTake(const Row& row) const;
    bool mayTake(const Row& row) const;
    bool mustTake(const Row& row) const;
    void take(Row& row);
    TZC_ERR cutLongChains();
    TZC_ERR keepShort(Vector<Row*>& candidates) const;
    bool haveRoom(const Vector<Row*>& candidates, const Limit& limit);
    TZC_ERR takeBest(const Vector<Row*>& candidates, const Limit& limit);
    TZC_ERR guessRounds();
    void update();
    int64_t length() const;

    const TZC_IL_CONTEXT& context_;
    Vector<Row> rows_;
    Vector<Call> calls_;  // in the order of the callees' rows
};

}  // namespace tzc
