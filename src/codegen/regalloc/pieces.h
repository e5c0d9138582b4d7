// The code of a shader in pieces, and which ranges each piece reads and writes. lifetimes.cpp
// follows the ranges from piece to piece.
//
// A piece is a block, the part of one in front of a CALL or behind it, or the CALL itself. Each
// function also has an empty one at either end, its entry and its exit:
//
//     main:              piece 0, the entry         f:               piece 5, the entry
//         1  MOV  t, 0   piece 1                        1  ADD t, t, u   piece 6
//         2  CALL f      piece 2                                         piece 7, the exit
//         3  MOV  v, t   piece 3
//                        piece 4, the exit
//
// An edge leads from each piece to those that may run next, and from 2 to 5 as well, for the call.
// None leads from 7 back to 3: from behind the call, lifetimes.cpp itself goes on at 7, if the
// callee writes the range, and else at 2.
#pragma once

#include "codegen/regalloc/context.h"

namespace tzc::ra {

// One bit for each channel of each register of a range. In long ranges the registers are not told
// apart, and so no write ends the life of an earlier one.
using Lanes = uint32_t;

struct Access {
    enum Kind : uint32_t {
        kRead,
        kLateRead,  // may come after the instruction has begun to write
        kWrite,
        kPartialWrite,  // what was there before may still be read
    };
    uint32_t previous;  // of the same range, further up in the code; NUR_NONE
    uint32_t piece;
    uint32_t point : 30;
    Kind kind : 2;
    Lanes lanes;

    bool isWrite() const { return kind >= kWrite; }
};

struct Piece {
    uint32_t function;  // its place in TZC_RA_CONTEXT::functions
    uint32_t first;     // points; in an empty piece, the last one comes before the first
    uint32_t last;
    uint32_t callee = NUR_NONE;        // of a CALL
    uint32_t lastEdge = NUR_NONE;      // to the piece; the others follow by Edge::previous
    uint32_t earliestNext = NUR_NONE;  // in the main function: the least gap that may come next
    bool hasPlace = true;              // a block without instructions has none
};

constexpr uint32_t kMain = 0;  // callers are listed before the functions that they call

struct CodePieces {
    struct Edge {
        uint32_t from;
        uint32_t previous;  // to the same piece; NUR_NONE
    };
    struct Function {
        uint32_t entry;
        uint32_t exit;
        uint32_t earliestCall = NUR_NONE;  // the least gap of the main function behind a call of it
    };

    explicit CodePieces(TZC_MM* mm)
        : pieces(mm), edges(mm), functions(mm), accesses(mm), lastAccesses(mm) {}

    // visit(the number of a piece that an edge leads from)
    template <class Visit>
    void forEachPredecessor(uint32_t piece, Visit visit) const {
        for (uint32_t i = pieces[piece].lastEdge; i != NUR_NONE; i = edges[i].previous) {
            visit(edges[i].from);
        }
    }

    // The least gap of the main function that a write at this point of the piece may be followed
    // by. A value cannot be alive before: where some way leaves it unwritten, lifetimes.cpp would
    // else keep a register for it from the start of the shader. In a loop the gap lies further up:
    //
    //     1        MOV u, 0
    //     2  loop: JMP skip, if v
    //     3        MOV t, 1            may be followed by gap 1, in front of the loop's first point
    //     4  skip: ADD u, u, t
    //     5        JMP loop, if w
    uint32_t earliestGapBehind(const Piece& piece, uint32_t point) const {
        return piece.function == kMain ? std::min(point, piece.earliestNext)
                                       : functions[piece.function].earliestCall;
    }

    Vector<Piece> pieces;  // in the order of the code, but for those without a place
    Vector<Edge> edges;
    Vector<Function> functions;
    Vector<Access> accesses;        // in the order in which they happen
    Vector<uint32_t> lastAccesses;  // by range: where its chain of accesses begins
};

// Also finds, for each point, the next one that reads a loaded value (TZC_RA_INST::nextLoadUse).
TZC_ERR readPieces(TZC_RA_CONTEXT* ctx, CodePieces* code);

}  // namespace tzc::ra
