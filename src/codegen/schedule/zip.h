// Two chains of nodes that end in one node are zipped into one chain, from the bottom up:
//
//     F -> a2 -> a1 -> J
//     F -> b2 -> b1 -> J        become, say,        F -> a2 -> b2 -> b1 -> a1 -> J
//
// Neither depends on the other, so every way of interleaving them is right, and the rules only
// choose a good one: what feeds a KILL goes early, a load gets other work between itself and its
// user, and else the order of the code stays.
#pragma once

#include "codegen/schedule/dag.h"

// A chain, as the edges by which its nodes lead down, the lowest first.
struct TZC_IS_CHAIN {
    explicit TZC_IS_CHAIN(TZC_MM* mm) : edges(mm), bubblesFrom(mm) {}

    tzc::Vector<uint32_t> edges;
    // Room for zip.cpp: for each edge, the bubbles of it and of all edges above it together.
    tzc::Vector<uint64_t> bubblesFrom;
};

// Both chains begin at one fork, the F above: the last edge of each leaves it. The edge that has
// become redundant is removed; returns the one that stays. The subgraph's edges are for a trace.
uint32_t _tzcIS_MergeDetour(TZC_IS_CONTEXT* ctx, TZC_IS_CHAIN* a, TZC_IS_CHAIN* b,
                            const TZC_IS_SET* subgraph);
// There is no F, and each chain begins at a root of its own.
void _tzcIS_MergeBranch(TZC_IS_CONTEXT* ctx, TZC_IS_CHAIN* a, TZC_IS_CHAIN* b);
