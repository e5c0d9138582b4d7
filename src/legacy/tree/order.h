// The order in which the legacy code generator takes the instructions: main from its start, and a
// function just before its first call. It is cut into blocks, with edges for the ways that the code
// can run:
//
//     code                order                block  edges to it
//     0      MOV t1, a    0      MOV t1, a     A
//     1      MOV t2, b    1      MOV t2, b     A
//     2      CALL f       4  f:  MOV t2, c     F      from C
//     3      ADD t3 ...   5      RET           F
//     4  f:  MOV t2, c    2      CALL f        C      from A
//     5      RET          3      ADD t3 ...    D      from F, with the call C
//
// So no edge leads from a CALL to what stands behind it. One from the end of the function does, and
// names the call: whoever knows that the function does not matter goes from D straight back to C.
//
// An index is a number in the shader's code, and a place one in this order.
#pragma once

#include "legacy/tree/tree.h"

namespace tzc::tree {

constexpr uint32_t kNowhere = UINT32_MAX;

struct Block {
    uint32_t first, last;  // places
    uint32_t floor;        // the earliest place that can be reached from here
    uint32_t firstEdge;    // of those that lead here
    uint32_t firstCall;    // of a function's first block: its calls, as edges from their blocks
};

struct Edge {
    uint32_t from;
    uint32_t next;  // in the same list, of edges to a block or of a function's calls; 0 ends it
    uint32_t call;  // the block whose call it returns from, or kNowhere
};

class Order {
  public:
    explicit Order(ztLINKTREE* tree) : tree_(tree) {}

    // Also writes `owner`, `callers` and `callLevel` of the tree's code.
    ztSTATUS build();

    // kNowhere for code that is never generated.
    uint32_t placeOf(uint32_t index) const { return placeOf_[index]; }
    uint32_t instructionAt(uint32_t place) const { return instructions_[place]; }
    uint32_t instructionCount() const { return instructions_.size(); }
    uint32_t blockAt(uint32_t place) const { return blockAt_[place]; }
    uint32_t blockOf(uint32_t index) const { return blockAt_[placeOf_[index]]; }
    // The end of main, without instructions.
    uint32_t exitBlock() const { return blocks.size() - 1; }

    sl::Scratch<Block> blocks;
    sl::Scratch<Edge> edges;

  private:
    ztSTATUS findCallers();
    ztSTATUS followCalls();
    ztSTATUS cutBlocks();
    ztSTATUS startBlock(uint32_t place);
    ztSTATUS connect(uint32_t block);
    ztSTATUS lead(uint32_t from, const ztFUNCTION* owner, uint32_t to, uint32_t call = kNowhere,
                  uint32_t depth = 0);
    ztSTATUS addEdge(uint32_t from, uint32_t to, uint32_t call);
    void findFloors();

    ztLINKTREE* tree_;
    sl::Scratch<uint32_t> placeOf_;
    sl::Scratch<uint32_t> instructions_;
    sl::Scratch<uint32_t> blockAt_;
};

// The first instruction of the function, or kNowhere for anything but a call of one with code.
uint32_t calleeStart(const ztLINKTREE* tree, uint32_t index);
// The last jump back to the instruction, or -1.
int32_t loopJumpOf(const ztLINKTREE* tree, uint32_t head);

// loop_ends.cpp: writes `loopEnd` of the tree's code.
void findLoopEnds(ztLINKTREE* tree, const Order& order);

}  // namespace tzc::tree
