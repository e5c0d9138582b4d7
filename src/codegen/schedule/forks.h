// Finds the forks above a join: the nodes from which several ways lead to it.
//
// The tour asks for the joins from the top down, and merges all detours above one before it asks
// for the next. All nodes that lead to the join are *marked*, and each knows its `ways`: how many
// of its edges end in marked nodes. A fork has several. Say J is a join, and then K:
//
//     F -> a -> J -> K             ways of          F  a  b  J  c
//     F -> b -> J                  asked for J      2  1  1  0        F is a fork
//     F -> c -> K                  merged           1  1  1  0        F -> b -> a -> J
//                                  asked for K      2  1  1  1  1     F is one again, by c
//
// For K, nobody goes up from J again: the old marks still hold. A merge moves the ends of edges,
// but only to other marked nodes, and takes edges from the fork alone, until one way is left. So
// marks are only made anew where the last join does not lead to the next.
//
// A limit leaves out the forks with more successors, and with them all forks farther up: their own
// ways cannot be followed down through one that has several. None of these loses an edge, so the
// marks hold for them as well.
#pragma once

#include "codegen/schedule/dag.h"

class TZC_IS_FORKS {
  public:
    explicit TZC_IS_FORKS(TZC_IS_DAG* dag) : dag_(dag) {}

    // For all nodes of the graph.
    TZC_ERR makeRoom();

    // Gives the forks above the join, each behind all that lie below it. The caller has to merge
    // their detours before the next call, and to say with keepWay() which edge is left. The list
    // holds until then.
    std::span<const uint32_t> _tzcIS_CollectForks(uint32_t join, uint32_t limit);
    void keepWay(uint32_t fork, uint32_t edge) { marks_[fork].down = edge; }

    // Whether the node is the join or leads to it.
    bool isMarked(uint32_t node) const { return marks_[node].walk == walk_; }
    // The edge by which a node with one way leads to the join.
    uint32_t wayDown(uint32_t node) const { return marks_[node].down; }

    // The next call makes all marks anew: for another limit.
    void forgetMarks() { lastJoin_ = NUR_NONE; }

  private:
    struct Mark {
        uint32_t walk;  // the node is marked if this is the current walk; else all is out of date
        uint32_t ways;
        uint32_t down;       // the edge of its last way that was found
        uint32_t unseenFor;  // the join for which the next field was filled in
        uint32_t unseen;     // the ways by which the search for forks has not come up yet
    };

    void markAbove(uint32_t join, uint32_t limit);
    void updateMarks(uint32_t join, uint32_t limit);
    bool areWaysRight() const;

    TZC_IS_DAG* dag_;
    tzc::Vector<Mark> marks_{dag_->mm};  // by node
    uint32_t walk_ = 0;                  // counts how often marks were made anew
    uint32_t lastJoin_ = NUR_NONE;
    tzc::Vector<uint32_t> forks_{dag_->mm};
    tzc::Vector<uint32_t> work_{dag_->mm};
    // What markAbove() has found: how many forks within the limit, and the last of them.
    uint32_t forkCount_ = 0;
    uint32_t newFork_ = NUR_NONE;
};
