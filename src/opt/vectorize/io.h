// Packs several inputs, or several outputs, of a stage into one vector variable.
#pragma once

#include "tzc/nur/nur.h"

// An array ties locations together, and each of these may have several members.
enum {
    TZC_VEC_IO_MAX_MEMBERS = 64
};

struct TZC_VEC_IO_GROUP {
    NUR_Symbol* members[TZC_VEC_IO_MAX_MEMBERS];  // in packing order
    uint32_t location;                            // of the packed variable; 0xffffffff none
    uint32_t count;
    uint32_t isOutputSide;  // else the packed variable is read-only
    // The members say their components themselves; else they follow one another.
    uint32_t isComponentMode;
};

struct TZC_VEC_IO_PARAM {
    NUR_Shader* shader;
    TZC_VEC_IO_GROUP* groups;
    uint32_t groupCount;
    TZC_MM* mm;
};

extern "C" {

// The members stay, marked NUR_SYMFLAG_VECTORIZED_OUT, and the code names the packed variables:
// def-use information no longer holds. A group that cannot be packed, or whose first member is
// packed already, is passed over.
TZC_ERR tzcVEC_VectorizeIoSymbols(const TZC_VEC_IO_PARAM* param);

// Whether two symbols may share a register.
uint32_t tzcVEC_AreIoSymbolsCompatible(const NUR_Shader* shader, const NUR_Symbol* a,
                                       const NUR_Symbol* b);

}  // extern "C"

namespace tzc {
// Whether the group is not passed over.
bool canVectorizeIo(const NUR_Shader* shader, const TZC_VEC_IO_GROUP& group);
}  // namespace tzc
