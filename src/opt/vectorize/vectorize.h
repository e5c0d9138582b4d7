// What the files of the local vectorizer share. It merges a later instruction B of a block into an
// earlier one, A, with the same opcode, one pair of operands at a time. Only ADD and SUB also meet.
//
//     vectorize.cpp     which instructions are tried with each other
//     pair.cpp          makes one of two
//     operands.cpp      judges and merges one pair of their operands
//     relocation.cpp    moves results, so that two operands name one register
//     gathered.cpp      runs before: vectors that are put together twice
#pragma once

#include "opt/common/chains.h"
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
        isChanged = true;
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
    bool isChanged = false;
    bool movesWriters = false;  // what B reads is brought up to A: the last look at a block
    // What firstReaderOf() has found last, until the next change
    const NUR_Inst* lastAsked = nullptr;
    const NUR_Inst* firstReader = nullptr;  // null when there is none in its block
};

// Leads each channel to a place: where its value goes, or where the same value is found. At first
// that is the channel itself. Sets of channels are masks, as a destination's swizzle is one.
class ChannelMap {
  public:
    void lead(uint32_t channel, uint32_t place) {
        places_ = nurSwizzleSetChannel(places_, channel, place);
    }
    uint32_t placeOf(uint32_t channel) const { return nurSwizzleChannel(places_, channel); }
    uint32_t placesOf(uint32_t channels) const {
        return NUR_Swizzle_GetUsedChannels(channels, places_);
    }
    bool isIdentity() const { return places_ == NUR_SWIZZLE_XYZW; }

    // What a source with the swizzle `old` reads when its channels, which are among `channels`,
    // have gone to their places.
    uint32_t follow(uint32_t old, uint32_t channels) const {
        return NUR_Swizzle_Merge(old, NUR_Swizzle_FillDisabledFromPrevious(channels, places_));
    }
    // The lanes `lanes` of an instruction go to their places, and what this source gives them too.
    void moveLanes(NUR_Operand* source, uint32_t lanes) const {
        TZC_VEC_RemapSwizzle(source, lanes, places_);
    }

  private:
    uint32_t places_ = NUR_SWIZZLE_XYZW;
};

// The channels of B's result that are channels of A's as well. When A is ADD t.xy, a.xy, 1 and B is
// ADD u.x, a.y, 1, that is x, which A has in y.
struct Alignment {
    uint32_t channels = 0;
    ChannelMap toA;  // leads each of them to the channel of A that holds the same
};

enum class Likeness {
    kSame,
    kReconcilable,  // in different registers, which a check may make one
    kUnlike,
};

struct TZC_VEC_OPND_PAIR;

// What to do with two operands of certain kinds.
struct TZC_VEC_OPND_HANDLER {
    Likeness (*compare)(const TZC_VEC& vec, const TZC_VEC_OPND_PAIR& pair);
    // Makes a reconcilable pair the same, if it can; the code does what it did in any case.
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

// ---- moving results to other channels: relocation.cpp has an example of each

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
