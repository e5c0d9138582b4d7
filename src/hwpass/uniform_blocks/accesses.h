// The reads of moved uniforms in one basic block, and which of them can share a load or the
// computation of an address.
#pragma once

#include "hwpass/uniform_blocks/blocks.h"
#include "nur/emitter.h"
#include "support/map.h"

// An index is the same as another one when all of this is.
struct TZC_UBO_INDEX_KEY {
    const void* holder;  // the symbol that it is read from; null for a read without index
    uint32_t channel;
    uint32_t version;  // how often this basic block has written that symbol before
};

// What loads.cpp has made of an index, so that a load can use it: the address for this element of
// an array that starts where the block does, which a MAD computes; or just the whole number, which
// an F2I has made of a float, and the load itself multiplies by the stride.
struct TZC_UBO_READY_INDEX {
    NUR_Inst* madeBy;  // null for a read without index
    bool isScaledByLoad;
};

struct TZC_UBO_ACCESS {
    NUR_Inst* inst;
    NUR_Operand* operand;
    NUR_Inst* mova;  // that has put the index into an address register, in this block; or null
    TZC_UBO_INDEX_KEY indexKey;
    uint32_t indexSymId;    // for traces; NUR_NONE for a read without index
    uint32_t indexSwizzle;  // the channel of that symbol
    int32_t constOffset;    // bytes from the start of the uniform
    uint32_t stride;

    TZC_UBO_ACCESS* identical;  // the first read of the same value, if that is another one
    TZC_UBO_ACCESS* sameIndex;  // the first read with the same index and stride, likewise
    uint32_t sameIndexId;       // its place among those
    uint32_t followerCount;     // of such a first read

    // what has been made for it
    TZC_UBO_READY_INDEX readyIndex;
    NUR_Inst* load;
};

namespace tzc {

class AccessFinder {
  public:
    explicit AccessFinder(const TZC_DUBO_STATE* state);

    // Of the basic block that starts at `first`, in the order of the code; good until the next
    // call. *outNext is the first instruction behind the block.
    TZC_ERR find(NUR_Inst* first, NUR_Inst** outNext);
    std::span<TZC_UBO_ACCESS> accesses() const { return accesses_; }

  private:
    struct Written {
        NUR_Inst* by = nullptr;  // last
        uint32_t count = 0;
        uint32_t sourceVersion = 0;  // of a MOVA: how often its source was written before
    };
    // What reads can share: the value, or only the computation of its address.
    struct SharedKey {
        TZC_UBO_INDEX_KEY index;
        const void* source;   // the uniform; for an address, the block that it is in
        int32_t constOffset;  // 0 for an address
        uint32_t stride;
    };

    TZC_ERR noteWrite(NUR_Inst* inst);
    Written writesOf(const NUR_Symbol* symbol) const;
    TZC_UBO_ACCESS describe(NUR_Inst* inst, NUR_Operand* operand) const;
    TZC_ERR group();

    const TZC_DUBO_STATE* state_;
    Vector<TZC_UBO_ACCESS> accesses_;
    Map<uint32_t, Written> written_;                  // by register
    Map<SharedKey, TZC_UBO_ACCESS*> firstReads_;      // of a value
    Map<SharedKey, TZC_UBO_ACCESS*> firstAddresses_;  // the first reads that compute an address
};

// What chooses the register of an indexed read, in its x.
Value indexOf(const NUR_Inst* inst, const NUR_Operand* operand);

// ---- trace_accesses.cpp

void traceReads(const TZC_DUBO_STATE* state, std::span<const TZC_UBO_ACCESS> accesses);
void traceIdenticals(const TZC_DUBO_STATE* state, std::span<const TZC_UBO_ACCESS> accesses);
void traceSameIndexes(const TZC_DUBO_STATE* state, std::span<const TZC_UBO_ACCESS> accesses);

}  // namespace tzc
