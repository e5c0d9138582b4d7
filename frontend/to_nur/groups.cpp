// What invocations tell each other. A subgroup has but one, so most of it is a copy or a constant.
// The four fragments of a quad reach each other by derivatives alone.
#include "spirv/groups.h"
#include "to_nur/translator.h"

namespace frontend {

// Turns group operations into NUR code on the footing that a subgroup is one invocation. Whatever
// spirv::ownValueIn recognises passes the invocation's own value on; ballots become a single bit
// in the first word, and exclusive scans the identity of their operation. Quad swaps and
// broadcasts walk the two directions and fetch through neighbour, which leans on isSecondInQuad
// for the sign of the derivative. An empty result means that the instruction is not handled here.
// declareGroupMask works apart from this, while variables are declared, and enters a constant mask
// in globals_.
std::optional<Value> Translator::groupOperation(const Instruction& in) {
    const auto bitOf = [&](const Value& ballot, const Value& index) {
        const Value moved = code_.op(NUR_OP_RSHIFT, NUR_TYPE_UINT, {ballot[0], index});
        return code_.op(NUR_OP_AND_BITWISE, NUR_TYPE_UINT, {moved, 1u});
    };
    if (const auto own = spirv::ownValueIn(in)) return value(*own);
    switch (in.opcode) {
        case spv::OpGroupNonUniformElect:
            return code_.op(NUR_OP_NONUNIFORM_ELECT, NUR_TYPE_BOOL, {});
        case spv::OpGroupNonUniformAllEqual:
        case spv::OpSubgroupAllEqualKHR:
            return Value(NUR_TYPE_BOOL, 1);
        case spv::OpGroupNonUniformBallot:
        case spv::OpSubgroupBallotKHR: {
            // The comparison serves as an index: the core instruction has a scope before its
            // predicate, the KHR one has not.
            const Value own = value(in[in.opcode == spv::OpGroupNonUniformBallot]);
            const Value result = code_.op(NUR_OP_MOV, NUR_TYPE_UINT_X4, {0u});
            code_.move(result[0], code_.select(own, 1u, 0u, NUR_TYPE_UINT));
            return result;
        }
        case spv::OpGroupNonUniformInverseBallot:
            return code_.compare(NUR_COND_NE, bitOf(value(in[1]), 0u), 0u);
        case spv::OpGroupNonUniformBallotBitExtract:
            return code_.compare(NUR_COND_NE, bitOf(value(in[1]), code_.widened(value(in[2]))), 0u);
        case spv::OpGroupNonUniformBallotBitCount:
            // An exclusive scan counts the invocations before this one, of which there are none.
            return spirv::isExclusiveScan(in) ? Value(0u) : bitOf(value(in[2]), 0u);
        case spv::OpGroupNonUniformBallotFindLSB:
        case spv::OpGroupNonUniformBallotFindMSB:
            return Value(0u);
        case spv::OpGroupNonUniformQuadSwap:
        case spv::OpGroupNonUniformQuadBroadcast: {
            // Across in the first bit, down in the second.
            const uint32_t places = module_.number(in[2]).value_or(0);
            const bool swaps = in.opcode == spv::OpGroupNonUniformQuadSwap;
            Value result = value(in[1]);
            for (const uint32_t direction : {0u, 1u}) {
                const uint32_t bit = 1 << direction;
                // The number of a swap is 0 for across, 1 for down and 2 for both, so one more
                // gives the bits: 2 + 1 = 3 moves in both directions.
                if (swaps && (places + 1) & bit) result = neighbour(result, direction);
                if (swaps) continue;
                // A broadcast from 2, which is 0 across and 1 down, first gives each row the value
                // of its left fragment, then both rows that of the second row.
                const Value isThere =
                    code_.compare(NUR_COND_EQ, isSecondInQuad(direction), places & bit ? 1 : 0);
                result = code_.select(isThere, result, neighbour(result, direction), result.typeId);
            }
            return result;
        }
        default: {
            if (!spirv::isExclusiveScan(in)) return std::nullopt;
            const Type& type = module_.type(in.type);
            const uint32_t bits = spirv::identityOf(in, type.width);
            return code_.op(NUR_OP_MOV, typeId(type), {{scalarOf(typeId(type)), bits}});
        }
    }
}

// ---- quads, whose corner lies at even places

Value Translator::isSecondInQuad(uint32_t direction) {
    if (shader_.stage != Stage::Fragment) spirv::notTranslated("quads of other than fragments");
    const Value place = builtIn(spv::BuiltInFragCoord, true, NUR_TYPE_FLOAT_X4,
                                NUR_SYMFLAG_NEEDS_EXPANSION | NUR_SYMFLAG_STATICALLY_USED);
    // The centre 37.5 becomes 37, which is odd and so second; 36.5 becomes 36 and is first.
    const Value whole = code_.convert(NUR_TYPE_INT, place[direction]);
    return code_.op(NUR_OP_AND_BITWISE, NUR_TYPE_INT, {whole, 1});
}

// What the fragment beside or above has. The difference of 16 bits is exact in a float.
Value Translator::neighbour(const Value& given, uint32_t direction) {
    const WithPrecision ofBits(code_, NUR_PRECISION_HIGH);
    const Value isSecond = isSecondInQuad(direction);
    // A derivative is the second value less the first. With 5 and 9 it is 4: the first fragment
    // adds it and gets 9, the second takes it away and gets 5.
    const Value way = code_.select(isSecond, -1.0f, 1.0f, NUR_TYPE_FLOAT);
    // As bare bits, ints and floats go the same way, and no NaN enters the arithmetic.
    const Value bits = code_.copy(code_.widened(given)).as(NUR_TYPE_UINT);
    const uint32_t floats = vectorOf(NUR_TYPE_FLOAT, bits.count());
    const auto across = [&](const Value& half) {
        const Value own = code_.convert(floats, half);
        const Value step = code_.op(direction ? NUR_OP_DSY : NUR_OP_DSX, floats, {own});
        const Value other =
            code_.op(NUR_OP_ADD, floats, {own, code_.op(NUR_OP_MUL, floats, {step, way})});
        return code_.convert(bits.typeId, other);
    };
    const Value low = across(code_.op(NUR_OP_AND_BITWISE, bits.typeId, {bits, 0xffffu}));
    const Value high = across(code_.op(NUR_OP_RSHIFT, bits.typeId, {bits, 16u}));
    const Value result = code_.op(NUR_OP_OR_BITWISE, bits.typeId,
                                  {low, code_.op(NUR_OP_LSHIFT, bits.typeId, {high, 16u})});
    return isNarrow(given.typeId)
               ? code_.convert(given.typeId, result.as(scalarOf(widenedType(given.typeId))))
               : result.as(scalarOf(given.typeId));
}

bool Translator::declareGroupMask(const Instruction& variable) {
    const auto bits =
        spirv::groupMask(module_.decorations(variable.result).get(spv::DecorationBuiltIn));
    // Nothing has been emitted yet, so declareVariables can go on to declare the variable as a
    // varying.
    if (!bits) return false;
    const Type& type = *module_.type(variable.type).element;
    const Value mask = code_.op(NUR_OP_MOV, typeId(type), {0u});
    code_.move(mask[0], *bits);
    globals_[variable.result] = {.type = &type, .symbol = mask.symbol};
    return true;
}

}  // namespace frontend
