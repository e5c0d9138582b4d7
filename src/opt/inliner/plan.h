// Which functions to inline, worked out on numbers before any code is copied. The plan always knows
// what it would cost to take in one more:
//
//     Plan plan(context);
//     TZC_TRY(plan.build());
//     TZC_TRY(plan.fitCallStack());
//     TZC_TRY(plan.fill(limit));
//     for (const Plan::Row& row : plan.rows()) if (row.isTaken) ...
#pragma once

#include "opt/inliner/call_chains.h"
#include "opt/inliner/inliner.h"
#include "support/vector.h"

namespace tzc {

class Plan {
  public:
    struct Row : CalledFunction {
        TZC_CALL_GRAPH_NODE* node;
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
    struct Call : FunctionCall {
        const NUR_Inst* inst;
    };

    CallChains<Row, Call> chains() const {
        return {{rows_.begin(), rows_.end()}, {calls_.begin(), calls_.end()}};
    }
    std::span<const Call> callsOf(const Row& callee) const { return chains().callsOf(callee); }
    void update() const { chains().update(); }
    int64_t length() const { return chains().length(); }
    bool mayTake(const Row& row) const;
    void take(Row& row);
    TZC_ERR keepShort(Vector<Row*>& candidates) const;
    bool haveRoom(const Vector<Row*>& candidates, const Limit& limit);
    TZC_ERR takeBest(const Vector<Row*>& candidates, const Limit& limit);
    TZC_ERR guessRounds();

    const TZC_IL_CONTEXT& context_;
    Vector<Row> rows_;
    Vector<Call> calls_;  // in the order of the callees' rows
};

}  // namespace tzc
