/*
 * Reduces subgroup operations to a copy or a constant, given that a subgroup has one invocation.
 * ownValueIn picks the operand to copy; it gives nothing for an exclusive scan, which leaves out
 * the invocation's own value, and identityOf has the constant for that case. isExclusiveScan tells
 * the two cases apart, and groupMask turns the mask built-ins into constants. No state is kept
 * between calls.
 */
#include "spirv/groups.h"

#include <bit>
#include <limits>

namespace frontend::spirv {

std::optional<Id> ownValueIn(const Instruction& in) {
    switch (in.opcode) {
        case spv::OpGroupNonUniformAll:
        case spv::OpGroupNonUniformAny:
        case spv::OpGroupNonUniformBroadcast:
        case spv::OpGroupNonUniformBroadcastFirst:
        case spv::OpGroupNonUniformShuffle:
        case spv::OpGroupNonUniformShuffleXor:
        case spv::OpGroupNonUniformShuffleUp:
        case spv::OpGroupNonUniformShuffleDown:
            return in[1];
        case spv::OpSubgroupAllKHR:
        case spv::OpSubgroupAnyKHR:
        case spv::OpSubgroupFirstInvocationKHR:
        case spv::OpSubgroupReadInvocationKHR:
            return in[0];
        default:
            if (in.opcode < spv::OpGroupNonUniformIAdd ||
                in.opcode > spv::OpGroupNonUniformLogicalXor || isExclusiveScan(in))
                return std::nullopt;
            // These name the kind of scan in operand 1, so the value comes one place later.
            return in[2];
    }
}

bool isExclusiveScan(const Instruction& in) {
    const bool counts = in.opcode == spv::OpGroupNonUniformBallotBitCount;
    const bool combines =
        in.opcode >= spv::OpGroupNonUniformIAdd && in.opcode <= spv::OpGroupNonUniformLogicalXor;
    // The opcode is tested first, because operand 1 means something else in other instructions or
    // is absent.
    return (counts || combines) && in[1] == spv::GroupOperationExclusiveScan;
}

// The width is 1 to 32. With 16 bits, SMin gives 0x7fff, UMin 0xffff and SMax the sign-extended
// 0xffff8000.
uint32_t identityOf(const Instruction& in, uint32_t width) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    const uint32_t spare = 32 - width;
    switch (in.opcode) {
        case spv::OpGroupNonUniformIMul:
        case spv::OpGroupNonUniformLogicalAnd:
            return 1;
        case spv::OpGroupNonUniformFMul:
            return std::bit_cast<uint32_t>(1.0f);
        case spv::OpGroupNonUniformFMin:
            return std::bit_cast<uint32_t>(kInfinity);
        case spv::OpGroupNonUniformFMax:
            return std::bit_cast<uint32_t>(-kInfinity);
        case spv::OpGroupNonUniformSMin:
            return INT32_MAX >> spare;
        case spv::OpGroupNonUniformSMax:
            return static_cast<uint32_t>(INT32_MIN >> spare);
        case spv::OpGroupNonUniformUMin:
        case spv::OpGroupNonUniformBitwiseAnd:
            return UINT32_MAX >> spare;
        default:
            return 0;
    }
}

std::optional<uint32_t> groupMask(uint32_t builtIn) {
    // In the order Eq, Ge, Gt, Le, Lt. The lone invocation is number 0, so bit 0 is set where the
    // comparison includes equality.
    constexpr uint32_t kMasks[] = {1, 1, 0, 1, 0};
    if (builtIn < spv::BuiltInSubgroupEqMask || builtIn > spv::BuiltInSubgroupLtMask)
        return std::nullopt;
    return kMasks[builtIn - spv::BuiltInSubgroupEqMask];
}

}  // namespace frontend::spirv
