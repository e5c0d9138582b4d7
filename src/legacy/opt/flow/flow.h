// Who reads what, in static single assignment form: each write of a component is a value, and where
// paths with different values meet there is a merged one, a phi. A read thus names one value for
// each component, however many writes reach it, and the whole stays about as long as the code.
//
//     if (c)  MOV  t1.x, 1     value 5
//     else    MOV  t1.x, 2     value 6
//     ADD  t2.x, t1.x, 3       reads value 7, which is merged of 5 and 6
//
// All temps of an array that is indexed by a register are one cell, and a write to it is a value
// that includes the one before.
//
// The passes that run again and again keep it up through their edits (upkeep.h).
#pragma once

#include <bit>
#include <utility>

#include "legacy/shader/memory.h"
#include "legacy/shader/temps.h"

struct ztOPT_CODE;

namespace tzc::sl::opt {

// Values that no code of the function wrote.
enum : uint32_t {
    kNotRead,
    kUndefined,
    kInput,
    kGlobal,
    kFirstValue
};

// In tables of what each slot holds, those that nothing was written to have 0, which a reader must
// not take for kNotRead.
inline uint32_t valueFrom(uint32_t held) {
    return held ? held : uint32_t{kUndefined};
}

struct Value {
    ztOPT_CODE* code;    // null for a merged one
    uint32_t slot;       // 4 * cell + component
    uint32_t operands;   // links to the values that it includes
    uint32_t includers;  // and to the merged ones that include it
    uint32_t replaced;   // what the slot held before the code
    uint32_t nextMerge;  // of its block
    bool isUsed;
    bool mayBeUndefined;
    bool isGone;  // nobody read it, and it is written no more
};

// Link 0 ends a chain.
struct Link {
    uint32_t value;
    uint32_t next;
    uint32_t from;  // the predecessor that gives a merged value this operand; 0 for several
};

struct Read {
    uint32_t cell;
    uint32_t values[4];
    uint8_t components;
    Place place;
    bool isImplicit;  // by a call, a return or an emit
    bool isExposed;   // its own block has not written all of it before
};

struct CodeFlow {
    uint32_t block;
    uint32_t firstRead;
    uint32_t readCount;
    uint32_t firstValue;
    uint32_t valueCount;
    uint32_t changesBefore;  // how many of Flow::changes
    ztOPT_CODE* user;        // one of those that read it directly
    bool hasOtherUsers;      // or is read through a merged value
    bool isReachable;

    ztOPT_CODE* onlyUser() const { return hasOtherUsers ? nullptr : user; }
};

// Block 0 is none. Each function starts with one without codes.
struct Block {
    ztOPT_CODE* first;
    ztOPT_CODE* last;
    uint32_t successors[2];  // the code behind it, then the jump's target; 0 for none
    uint32_t predecessors;   // links, with blocks for values
    uint32_t frontier;       // likewise, the blocks right behind those that this one dominates
    uint32_t rank;           // in post-order, from 1; 0 when it is not reachable
    uint32_t dominator;
    uint32_t treeStart;  // the blocks that it dominates are numbered from here on
    uint32_t treeSize;
    uint32_t firstChild;
    uint32_t nextSibling;
    uint32_t merges;  // the first of the merged values at its start; nextMerge leads on
    uint32_t mark;    // these two are notes of the step at hand while the flow is built
    uint32_t secondMark;

    bool dominates(const Block& other) const { return other.treeStart - treeStart < treeSize; }
};

struct Change {
    uint32_t slot;
    uint32_t value;
};

// Where the values of a cell can meet on their way to a read, it has merged values. Most cells do
// without, since no read finds a value of more than one block:
//
//     hasMerges   isWrittenInOneBlock
//     no          yes                   all reads stand behind the writes, there or in blocks below
//     no          no                    each block reads only what it has written itself
//     yes         any                   all others
struct CellFlow {
    uint32_t writerCount;
    bool hasMerges;
    bool isWrittenInOneBlock;  // at most

    // Whether its last value may stay in the slot when the walk over the code leaves the block that
    // wrote it. It is wrong in the blocks that do not lie below, but none of them reads the cell.
    bool mayStayInSlot() const { return isWrittenInOneBlock && !hasMerges; }
    // Whether Flow::changes tell what it holds in all blocks below one that reads it. For a cell of
    // the second row they tell it only in the blocks that read it, as it has no merged values:
    //
    //        MOV  t, a          value 1
    //        ADD  u, t, 1       reads it
    //        JMP  c, join
    //        MOV  t, b          value 2
    //        ADD  u, t, 1       reads that
    //  join: ...                told to hold value 1, whichever way was taken; but nobody reads t
    bool isKnownBelowReads() const { return hasMerges || isWrittenInOneBlock; }
};

struct Flow {
    Scratch<Block> blocks;
    Scratch<uint32_t> entries;  // a block for each function
    Scratch<Value> values;
    Scratch<Link> links;
    Scratch<Read> reads;
    // The reachable codes, each behind all that dominate it.
    Scratch<ztOPT_CODE*> order;
    // What the slots get on that way beside the values that the codes write: what comes into the
    // function, merged values, and on the way back up in the dominator tree, what they held there.
    // So a pass can know what every slot holds at each code:
    //
    //     for (ztOPT_CODE* code : flow.order) {
    //         for (; change < code->flow.changesBefore; ++change)
    //             held[flow.changes[change].slot] = flow.changes[change].value;
    //         ... here `held` is what the code finds
    //         ... then it puts its own values there, from code->flow.firstValue on
    //     }
    Scratch<Change> changes;
    Scratch<CellFlow> cells;
    bool isKeptUp = false;  // through edits since it was built

    ztSTATUS link(uint32_t& chain, uint32_t value, uint32_t from = 0) {
        TZC_TRY(links.push({value, chain, from}));
        chain = links.size() - 1;
        return ztSTATUS_OK;
    }
};

template <class Visit>
void forEachComponent(uint32_t components, Visit visit) {
    for (; components; components &= components - 1) visit(std::countr_zero(components));
}

// Cuts the codes into blocks, and finds dominators and dominance frontiers.
ztSTATUS buildBlocks(Flow& flow, std::span<ztOPT_CODE* const> codes);

}  // namespace tzc::sl::opt
