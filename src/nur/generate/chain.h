// An access chain leads from a variable, by a list of indices, to a place in it. The table in
// tzc/nur/generate.h shows the three ways to tell that place. Each has a file, whose top follows an
// example:
//
//     placeInRegisters()        chain_registers.cpp
//     offsetInBytes()           chain_bytes.cpp
//     placeForAttributeLoad()   chain_attributes.cpp, which divides the offset in bytes
//
// All three follow the indices one by one (chain_walk.h), and add up how far each part lies behind
// the start of its whole.
#pragma once

#include "nur/emitter.h"
#include "nur/generate/chain_walk.h"

namespace tzc {

// What the caller has given, how far its indices have been followed, and the code so far.
struct AccessChain {
    NUR_Shader* shader;
    NUR_Function* function;
    uint32_t id;  // tells its variables from those of other chains
    NUR_Symbol* base;
    NUR_AccessChainOptions options;
    bool isForAttributeLoad;  // the place is told for ATTR_LD

    ChainWalk walk;
    Emitter code;  // at the end of the function

    uint32_t registerCountOf(const NUR_Type* part) const;
    Value read(ChainNumber number) const;

    // Whether the base has registers for each vertex. Else it has them once, as a variable or a
    // copy of what one vertex has.
    bool loadsFromVertex() const { return options.isPerVertexLoaded && !walk.vertex().isNone(); }
    // The register of the base with that number. That of a vertex is loaded by an ATTR_LD.
    TZC_ERR readRegister(ChainNumber reg, uint32_t typeId, Value* outValue);

    // The chain's id is put behind the names, by which front ends know these variables.
    TZC_ERR addVariable(const char* name, uint32_t typeId, NUR_Symbol** outVariable);
    TZC_ERR addArray(const char* name, uint32_t elementTypeId, uint32_t length,
                     NUR_Symbol** outArray);
};

// Adds up an offset. Known numbers need no code; an index that is known only at run time does:
//
//     bytes.add(16)
//     bytes.add(i, 16)      offset = i * 16
//     bytes.add(j, 4)       offset = j * 4 + offset
//     bytes.finish()        offset = offset + 16
//
// The result is the variable `offset` here, and without i and j the number 16.
class ChainSum {
  public:
    explicit ChainSum(AccessChain& chain) : chain_(chain) {}
    void add(uint32_t number) { number_ += number; }
    TZC_ERR add(ChainNumber index, uint32_t stride);
    ChainNumber finish();

  private:
    AccessChain& chain_;
    uint32_t number_ = 0;
    NUR_Symbol* variable_ = nullptr;  // until an index needs it
};

// As NUR_AccessChainResult has them.
struct ChainPlace {
    ChainNumber offset;
    ChainNumber component;
    NUR_Symbol* vectorArray = nullptr;
};

TZC_ERR placeInRegisters(AccessChain& chain, ChainPlace* outPlace);
TZC_ERR offsetInBytes(AccessChain& chain, ChainNumber* outOffset);
TZC_ERR placeForAttributeLoad(AccessChain& chain, ChainPlace* outPlace);

}  // namespace tzc
