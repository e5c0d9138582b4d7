// What the files of the local vectorizer share. It makes one instruction of two in a block that
// have the same opcode; only ADD and SUB also meet. The earlier one is always A, the later one B:
//
//     A:  MUL  t.x, s.x, 2
//     B:  MUL  u.x, s.y, 3         becomes   MUL  t.xy, s.xy, (2, 3)
//
// Their operands are judged in pairs. Those that name one register, as s here, or numbers are the
// *same*, and only need to be merged. Registers such as t and u are *reconcilable*: B's result may
// find room beside A's.
//
//     vectorize.cpp           which instructions are tried with each other
//     pair.cpp                makes one of two. Before that,
//         together.cpp        brings their operands into the same registers,
//         writers.cpp         moves what is in their way, in the last look at a block
//     operands.cpp            judges and merges one pair of their operands
//     relocation.cpp          moves one result, so that two operands name one register
//     joined_registers.cpp    does so with all that is written to a register
//     gathered.cpp            runs before all: vectors that are put together twice
#pragma once

#include "opt/common/chains.h"
#include "opt/vectorize/channel_map.h"
#include "support/map.h"

namespace tzc {

// A reader of one channel of a register, and who writes that.
struct Link {
    Use use;
    NUR_Inst* def;
    uint32_t channel;
};

struct TZC_VEC {
    explicit TZC_VEC(TZC_PASS_WORKER* worker)
        : shader(shaderOf(worker)),
          hw(hwConfigOf(worker)),
          chains(worker),
          mergedConstants(worker->mm),
          uses(worker->mm),
          links(worker->mm),
          isGrouped(worker->mm),
          readByIndex(worker->mm) {}

    void noteChange() {
        ++changeCount;
        lastAsked = nullptr;
    }

    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    Chains chains;
    Set<const NUR_Operand*> mergedConstants;  // each will read a constant register
    Vector<Use> uses;                         // of B's result, while it moves
    Vector<Link> links;                       // of B's register, while joinRegisters() runs
    Vector<bool> isGrouped;                   // by instruction id: it will be tried with others
    Vector<uint8_t> readByIndex;              // by register, the channels that an LDARR may choose
    uint32_t changeCount = 0;
    bool movesWriters = false;  // in the last look at a block: see writers.cpp
    // The last answer of firstReaderOf(), until something changes: of which instruction, and the
    // reader.
    const NUR_Inst* lastAsked = nullptr;
    const NUR_Inst* firstReader = nullptr;
};

// The channels of B's result that A computes as well:
//
//     A:  ADD  t.xy, a.xy, 1
//     B:  ADD  u.x,  a.y,  1       channels: x        toA leads x to y
struct Alignment {
    uint32_t channels = 0;
    ChannelMap toA;
};

enum class Likeness {
    kSame,
    kReconcilable,
    kUnlike,
};

struct TZC_VEC_OPND_PAIR;

// What to do with two operands of certain kinds.
struct TZC_VEC_OPND_HANDLER {
    Likeness (*compare)(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair);
    // Makes a reconcilable pair the same, if it can: B's result, with all who read it, goes to a
    // free channel of A's register. The shader computes the same in any case, so this may also have
    // been in vain.
    TZC_ERR (*check)(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair, const Alignment& alignment);
    // Lets A's operand serve B's channels too. The sources come after the destination.
    TZC_ERR (*merge)(TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair, uint32_t enableB);
};

// The operands of both instructions in one position.
struct TZC_VEC_OPND_PAIR {
    NUR_Inst* instA;
    NUR_Inst* instB;
    NUR_Operand* a;
    NUR_Operand* b;

    bool isArrayIndex() const { return instA->opcode == NUR_OP_LDARR && a == instA->src[1]; }
};

// Calls visit(pair) for each source that the two instructions have, until one call returns false.
template <class Visit>
bool allSourcePairs(NUR_Inst* a, NUR_Inst* b, Visit visit) {
    for (uint32_t i = 0; i < a->srcCount; ++i) {
        const TZC_VEC_OPND_PAIR pair = {a, b, a->src[i], b->src[i]};
        const bool isAbsent = pair.a->kind == NUR_OPND_UNDEF && pair.b->kind == NUR_OPND_UNDEF;
        if (!isAbsent && !visit(pair)) return false;
    }
    return true;
}

// Null when operands of their kinds never go together: then they are unlike.
const TZC_VEC_OPND_HANDLER* handlerFor(const TZC_VEC_OPND_PAIR& pair);
Likeness TZC_VEC_ClassifyOperandPair(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair);
// Whether those who write a reconcilable pair of sources are such that one may move to the other.
bool mayWritersMeet(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair);

// Whether a pair has been merged, and in whose place.
enum class Outcome {
    kApart,
    kAtA,
    kAtB
};
// Makes one instruction of the two, if it can. `areNeighbours`: no other candidate with their
// opcode stands between them.
TZC_ERR tryPair(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool areNeighbours, Outcome* outcome);
// Whether `inst`, which is the first or the last of a stretch of code, does the same at the other
// end.
bool canChangePlace(const TZC_VEC& vec, NUR_Inst* inst, NUR_Inst* first, NUR_Inst* last);
// Makes both read and write the same registers, if that can be done. B may be left with no channel
// at all.
TZC_ERR bringTogether(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool* outAreTogether);
// Brings what makes B's sources in front of A, if that changes no result.
TZC_ERR bringWritersUp(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, bool* outAreUp);

// ---- moving results to other channels, with examples in relocation.cpp and joined_registers.cpp

// The readers of the aligned channels read A's, if they can. Then B loses these channels, perhaps
// all, and nothing is aligned any more.
TZC_ERR foldAlignedChannels(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, Alignment& alignment);
// B writes free channels of A's register in place of its own, if it can; its readers follow.
TZC_ERR TZC_VEC_RelocateDest(TZC_VEC& vec, NUR_Inst* a, NUR_Inst* b, const Alignment& alignment);
// Whoever writes or reads B's register writes and reads free channels of A's, if all of them can.
TZC_ERR joinRegisters(TZC_VEC& vec, const NUR_Operand* a, const NUR_Operand* b);
// The channels that are written of a register that may be joined. Of any other all, so that there
// is no room for it beside another one.
uint32_t channelsOf(const TZC_VEC& vec, uint32_t reg);

// Lets readers of a vector that is gathered in the block read another one that holds the same.
TZC_ERR shareGathered(TZC_VEC& vec, const TZC_BASIC_BLOCK* block);

}  // namespace tzc
