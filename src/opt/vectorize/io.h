// Packs several inputs, or several outputs, of a stage into one vector variable.
#pragma once

#include "tzc/nur/nur.h"

// An array ties locations together, and each of these may have several members.
enum {
    TZC_VEC_IO_MAX_MEMBERS = 128
};

struct TZC_VEC_IO_GROUP {
    // They say their locations and components themselves.
    NUR_Symbol* members[TZC_VEC_IO_MAX_MEMBERS];
    uint32_t location;  // the first
    uint32_t count;
    uint32_t isOutputSide;  // else the packed variable is read-only
    uint32_t mixesKinds;    // canShareRegister() is enough, and not canShareLocation()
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

}  // extern "C"
