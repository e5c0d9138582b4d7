// The modifier that vision-extension instructions carry among their sources.
#pragma once

#include <bit>

#include "nur/code/data_types.h"
#include "tzc/nur/opcode_queries.h"

namespace tzc {

// The word of a modifier operand. A bin is one packed component of the result.
struct VxModifier {
    uint32_t accumulateMode : 1;  // VX_IACCSQ
    uint32_t clampMode : 1;       // VX_CLAMP
    uint32_t rounding : 2;
    uint32_t sourceBin : 4;
    uint32_t endBin : 4;
    uint32_t startBin : 4;
    uint32_t mode : 6;  // of filters, gathers, scatters, atomics and VX_MAGPHASE
    uint32_t saturates : 1;
    uint32_t format0 : 3;  // McDataType, up to U8, of the first three sources
    uint32_t format1 : 3;
    uint32_t format2 : 3;
};

inline VxModifier vxModifier(const NUR_Operand& operand) {
    return std::bit_cast<VxModifier>(operand.vxModifier);
}

// Whether it may leave some of the bins from startBin to endBin as they were.
constexpr bool keepsPartOfBins(uint32_t opcode) {
    return opcode == NUR_OP_VX_SELECTADD || opcode == NUR_OP_VX_INDEXADD ||
           opcode == NUR_OP_VX_IMG_LOAD || opcode == NUR_OP_VX_IMG_LOAD_3D;
}

// The McDataType of a component, if it goes up to U8; F32 for all others.
uint32_t shortDataType(uint32_t componentTypeId);

// What the machine instruction has in place of this modifier: a state word of nine bits, which
// means something else for each operation.
uint32_t visionState(const NUR_Inst* inst, const NUR_Operand& modifier);
// Whether this is a VX_IADD that saturates. Its state word does not say so.
bool isSaturatingSum(const NUR_Inst* inst, const NUR_Operand& modifier);

}  // namespace tzc

extern "C" {

// The McDataType of an operand's components, as a modifier holds it.
uint32_t NUR_Operand_GetVXSourceFormat(const NUR_Operand* operand);
}
