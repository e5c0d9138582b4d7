// Where the members of packed variables lie, and who must be told so. io.cpp has the order.
#pragma once

#include "opt/vectorize/io.h"
#include "support/map.h"

namespace tzc {

// Where a member begins.
struct TZC_VEC_IO_PACKED {
    NUR_Symbol* variable;
    uint32_t regOffset;  // behind the variable's first register
    uint32_t channel;
};
using Packing = Map<const NUR_Symbol*, TZC_VEC_IO_PACKED>;  // by member

using Members = std::span<NUR_Symbol* const>;
inline Members membersOf(const TZC_VEC_IO_GROUP& group) {
    return {group.members, group.count};
}

// Every operand that names a member names its place.
TZC_ERR rewriteCode(NUR_Shader* shader, const Packing& packing);

// The varyings that transform feedback captures say themselves where they lie.
TZC_ERR locateAllCaptured(NUR_Shader* shader, const Packing& packing);
// So does what lies beside values of other kinds, for the chip interpolates it in its own way.
void locateMixed(const TZC_VEC_IO_GROUP& group, const Packing& packing);

}  // namespace tzc
