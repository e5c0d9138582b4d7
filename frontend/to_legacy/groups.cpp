// Subgroups, each of which has one invocation, and quads, whose fragments reach each other by
// derivatives alone.
#include "spirv/groups.h"
#include "to_legacy/emitter.h"

namespace frontend::legacy {

// With one invocation, a reduction gives that invocation's own value, and an exclusive scan, which
// has nobody before it, gives the identity of its operation: 0 for a sum, 1 for a product. Gives
// nothing for an operation it does not know.
std::optional<Value> Emitter::groupOperation(const Instruction& in) {
    if (const auto own = spirv::ownValueIn(in)) return value(*own);
    // The sole invocation has number 0, so its bit is in the first of the four words and the
    // others are not looked at.
    const auto bitOf = [&](const Operand& ballot, const Operand& index) {
        return code_.op(ztSL_AND_BITWISE, code_.op(ztSL_RSHIFT, ballot[0], index), 1u);
    };
    const auto isSet = [&](const Operand& ballot, const Operand& index) {
        return Value{code_.compare(ztSL_COND_NE, bitOf(ballot, index), 0u)};
    };
    switch (in.opcode) {
        case spv::OpGroupNonUniformElect:
        case spv::OpGroupNonUniformAllEqual:
        case spv::OpSubgroupAllEqualKHR:
            return Value{Operand::constant(ztSL_BOOL, 1)};
        case spv::OpGroupNonUniformBallot:
        case spv::OpSubgroupBallotKHR: {
            // The core instruction has a scope before the condition, the KHR one has not; the
            // comparison gives 1 or 0 as the place.
            const Operand own = operand(in[in.opcode == spv::OpGroupNonUniformBallot]);
            const Operand first = code_.select(own, 1u, 0u);
            return Value{code_.join({first, Operand::constant(ztSL_UINT, 0, 3)})};
        }
        case spv::OpGroupNonUniformInverseBallot:
            return isSet(operand(in[1]), 0u);
        case spv::OpGroupNonUniformBallotBitExtract:
            return isSet(operand(in[1]), operand(in[2]).as(ztSL_UINT));
        case spv::OpGroupNonUniformBallotBitCount:
            // The count up to and including the invocation is its own bit, 0 or 1; exclusive of it
            // nothing is counted.
            return Value{spirv::isExclusiveScan(in) ? Operand(0u) : bitOf(operand(in[2]), 0u)};
        case spv::OpGroupNonUniformBallotFindLSB:
        case spv::OpGroupNonUniformBallotFindMSB:
            return Value{0u};
        case spv::OpGroupNonUniformQuadSwap:
        case spv::OpGroupNonUniformQuadBroadcast:
            return Value{quadOperation(in)};
        default: {
            if (!spirv::isExclusiveScan(in)) return std::nullopt;
            const Type& type = resultType(in);
            return Value{
                Operand::constant(formatOf(type), spirv::identityOf(in, type.width), type.count)};
        }
    }
}

// Known of the invocation alone.
std::optional<Value> Emitter::groupBuiltIn(uint32_t which) {
    if (const auto mask = spirv::groupMask(which)) {
        Operand bits = Operand::constant(ztSL_UINT, 0, 4);
        bits.bits[0] = *mask;
        return Value{bits};
    }
    const uint32_t* size = code_.shader()->layout.compute.localSize;
    switch (which) {
        case spv::BuiltInSubgroupSize:
            return Value{1u};
        case spv::BuiltInSubgroupLocalInvocationId:
            return Value{0u};
        case spv::BuiltInNumSubgroups:
            // Each invocation is a subgroup, so a workgroup of 8 * 8 * 1 has 64, and the number of
            // a subgroup is the local index.
            return Value{size[0] * size[1] * size[2]};
        case spv::BuiltInSubgroupId:
            return Value{addLocalIndex()};
        default:
            return std::nullopt;
    }
}

// ---- quads, whose corner lies at even places

Operand Emitter::quadOperation(const Instruction& in) {
    // Across in the first bit, down in the second.
    const auto places = static_cast<uint32_t>(module_.number(in[2]).value_or(0));
    const bool swaps = in.opcode == spv::OpGroupNonUniformQuadSwap;
    Operand result = operand(in[1]);
    for (const uint32_t direction : {0u, 1u}) {
        const uint32_t bit = 1 << direction;
        // The directions 0, 1 and 2 are across, down and diagonal. Adding 1 gives the bits 01, 10
        // and 11, so a diagonal swap takes both steps, the second on the result of the first.
        if (swaps && (places + 1) & bit) result = neighbour(result, direction);
        if (swaps) continue;
        // The neighbour is read in both cases, not in a branch, because a derivative needs the
        // whole quad to run it. After the step across, both rows hold the wanted column, and the
        // step down then spreads the wanted row.
        const Operand isThere =
            code_.compare(ztSL_COND_EQ, isSecondInQuad(direction), places & bit ? 1 : 0);
        result = code_.select(isThere, result, neighbour(result, direction));
    }
    return result;
}

Operand Emitter::isSecondInQuad(uint32_t direction) {
    if (stage_ != Stage::Fragment) spirv::notTranslated("quads of other than fragments");
    const Operand place = addFragCoord();
    return code_.op(ztSL_AND_BITWISE, code_.convert(place[direction], ztSL_INT), 1);
}

// What the fragment beside or above has. The difference of 16 bits is exact in a float.
Operand Emitter::neighbour(const Operand& given, uint32_t direction) {
    const Builder::Precision ofBits(code_, ztPRECISION_HIGH);
    // A derivative is the second fragment less the first, the same for both: with 5 and 9 it is 4,
    // so the first adds it to reach 9 and the second subtracts it to reach 5.
    const Operand way = code_.select(isSecondInQuad(direction), -1.0f, 1.0f);
    const Operand bits = code_.widened(given).as(ztSL_UINT);
    const auto across = [&](const Operand& half) {
        const Operand own = code_.convert(half, ztSL_FLOAT);
        const Operand step = code_.op(direction ? ztSL_DSY : ztSL_DSX, own);
        return code_.convert(code_.op(ztSL_ADD, own, code_.op(ztSL_MUL, step, way)), ztSL_UINT);
    };
    const Operand low = across(code_.op(ztSL_AND_BITWISE, bits, 0xffffu));
    const Operand high = across(code_.op(ztSL_RSHIFT, bits, 16u));
    // Neither half is above 0xffff, so the two do not overlap, and the bits go back to the format
    // they came in without a conversion.
    return code_.op(ztSL_OR_BITWISE, low, code_.op(ztSL_LSHIFT, high, 16u)).as(given.format);
}

}  // namespace frontend::legacy
