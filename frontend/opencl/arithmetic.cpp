// The instructions that compute, compare, convert and move lanes.
#include <algorithm>
#include <limits>

#include "opencl/translator.h"

namespace frontend::opencl {
namespace {

// Turns SPIR-V instructions that calculate, compare, convert or rearrange values into ztSL code.
// The Translator methods for whole instructions look at the opcode and give the resulting Value,
// or nullopt if the opcode is not theirs. Tables pair the plain opcodes with a ztSL code and with
// the sign to read integers by, since here the opcode and not the operand's type tells signed from
// unsigned. Instructions are emitted through code_, while many lane moves only regroup the lanes
// of a Value. A comparison that merely feeds the branch at the end of its block is left in the
// frame instead of being computed.
constexpr bool kSigned = true;

// An opcode or a condition of ztSL, and how it reads integers.
struct Form {
    uint32_t code;
    bool isSigned = false;

    // Without the flag the value passes unchanged, so the same Form serves floats.
    Value read(const Value& value) const { return isSigned ? value.signedIf(true) : value; }
};

// Integer and float opcodes share a code here. Logical operations are done bit by bit, with
// exclusive or for OpLogicalNotEqual.
const std::map<spv::Op, Form> kOperations = {
    {spv::OpIAdd, {ztSL_ADD}},
    {spv::OpFAdd, {ztSL_ADD}},
    {spv::OpISub, {ztSL_SUB}},
    {spv::OpFSub, {ztSL_SUB}},
    {spv::OpIMul, {ztSL_MUL}},
    {spv::OpFMul, {ztSL_MUL}},
    {spv::OpVectorTimesScalar, {ztSL_MUL}},
    {spv::OpUDiv, {ztSL_DIV}},
    {spv::OpSDiv, {ztSL_DIV, kSigned}},
    {spv::OpFDiv, {ztSL_DIV}},
    {spv::OpUMod, {ztSL_MOD}},
    {spv::OpSRem, {ztSL_MOD, kSigned}},
    {spv::OpFNegate, {ztSL_NEG}},
    {spv::OpShiftLeftLogical, {ztSL_LSHIFT}},
    {spv::OpShiftRightLogical, {ztSL_RSHIFT}},
    {spv::OpShiftRightArithmetic, {ztSL_RSHIFT, kSigned}},
    {spv::OpBitwiseAnd, {ztSL_AND_BITWISE}},
    {spv::OpLogicalAnd, {ztSL_AND_BITWISE}},
    {spv::OpBitwiseOr, {ztSL_OR_BITWISE}},
    {spv::OpLogicalOr, {ztSL_OR_BITWISE}},
    {spv::OpBitwiseXor, {ztSL_XOR_BITWISE}},
    {spv::OpLogicalNotEqual, {ztSL_XOR_BITWISE}},
    {spv::OpNot, {ztSL_NOT_BITWISE}},
    {spv::OpLogicalNot, {ztSL_NOT_BITWISE}},
    {spv::OpBitCount, {ztSL_POPCOUNT}},
};

// Not equal is here in its unordered form, true if an operand is a NaN. The ordered form is in
// classify().
const std::map<spv::Op, Form> kComparisons = {
    {spv::OpIEqual, {ztSL_COND_EQ}},
    {spv::OpLogicalEqual, {ztSL_COND_EQ}},
    {spv::OpPtrEqual, {ztSL_COND_EQ}},
    {spv::OpFOrdEqual, {ztSL_COND_EQ}},
    {spv::OpINotEqual, {ztSL_COND_NE}},
    {spv::OpPtrNotEqual, {ztSL_COND_NE}},
    {spv::OpFUnordNotEqual, {ztSL_COND_NE}},
    {spv::OpULessThan, {ztSL_COND_L}},
    {spv::OpSLessThan, {ztSL_COND_L, kSigned}},
    {spv::OpFOrdLessThan, {ztSL_COND_L}},
    {spv::OpULessThanEqual, {ztSL_COND_LE}},
    {spv::OpSLessThanEqual, {ztSL_COND_LE, kSigned}},
    {spv::OpFOrdLessThanEqual, {ztSL_COND_LE}},
    {spv::OpUGreaterThan, {ztSL_COND_G}},
    {spv::OpSGreaterThan, {ztSL_COND_G, kSigned}},
    {spv::OpFOrdGreaterThan, {ztSL_COND_G}},
    {spv::OpUGreaterThanEqual, {ztSL_COND_GE}},
    {spv::OpSGreaterThanEqual, {ztSL_COND_GE, kSigned}},
    {spv::OpFOrdGreaterThanEqual, {ztSL_COND_GE}},
};

// Whether it reads signed integers, and whether it gives such.
const std::map<spv::Op, std::pair<bool, bool>> kConversions = {
    {spv::OpUConvert, {false, false}},         {spv::OpSConvert, {kSigned, kSigned}},
    {spv::OpConvertPtrToU, {false, false}},    {spv::OpConvertUToPtr, {false, false}},
    {spv::OpSatConvertSToU, {kSigned, false}}, {spv::OpSatConvertUToS, {false, kSigned}},
    {spv::OpConvertUToF, {false, false}},      {spv::OpConvertSToF, {kSigned, false}},
    {spv::OpConvertFToU, {false, false}},      {spv::OpConvertFToS, {false, kSigned}},
    {spv::OpFConvert, {false, false}},
};

}  // namespace

// The index is SPIR-V's own numbering: to nearest even, toward zero, up, down. Anything from 4 on,
// such as the FPRoundingModeMax that convert() passes for a missing decoration, gives the default.
uint32_t roundingOf(uint32_t mode) {
    constexpr uint32_t kRoundings[] = {ztSL_ROUND_RTNE, ztSL_ROUND_RTZ, ztSL_ROUND_RTP,
                                       ztSL_ROUND_RTN};
    return mode < std::size(kRoundings) ? kRoundings[mode] : uint32_t{ztSL_ROUND_DEFAULT};
}

std::optional<Value> Translator::compute(const Instruction& in) {
    if (const auto found = kOperations.find(in.opcode); found != kOperations.end()) {
        const Value a = found->second.read(number(in[0]));
        // Instructions with one operand pass an empty second value.
        const Value b = in.operands.size() > 1 ? number(in[1]) : Value{};
        if (a.width() == 8 && (found->second.code == ztSL_DIV || found->second.code == ztSL_MOD)) {
            // Some chips divide in 16 bits, whatever sign the writer has left in the upper eight.
            const uint32_t format = integerFormat(16, a.isSigned());
            // The divisor takes the format of a first, so that both widen with the same sign. For
            // a signed -6 / -2 the bytes 0xFA and 0xFE become 0xFFFA and 0xFFFE, and the quotient
            // is 3; read as unsigned, the divisor would be 254.
            const Value divisor = code_.convert(format, b.as(a.format));
            return code_.convert(a.format,
                                 code_.op(found->second.code, code_.convert(format, a), divisor));
        }
        return code_.narrowed(formatOf(in), code_.op(found->second.code, a, b));
    }
    if (in.opcode == spv::OpSNegate)
        return code_.op(ztSL_SUB, constant(0, formatOf(in)), value(in[0]));
    if (in.opcode == spv::OpDot) {
        const Value a = number(in[0]);
        return code_.narrowed(formatOf(in), dot(a, number(in[1])));
    }
    if (in.opcode == spv::OpSelect) return code_.select(value(in[0]), value(in[1]), value(in[2]));
    if (in.opcode != spv::OpAny && in.opcode != spv::OpAll) return std::nullopt;
    const Value lanes = value(in[0]);
    // Folds the lanes into one, so four lanes take three operations and a single lane is returned
    // as it is.
    Value result = lanes[0];
    for (uint32_t i = 1; i < lanes.count(); ++i)
        result = code_.op(in.opcode == spv::OpAny ? ztSL_OR_BITWISE : ztSL_AND_BITWISE, result,
                          lanes[i]);
    return result;
}

Value Translator::dot(const Value& a, const Value& b) {
    // Indexed by the number of lanes less one: three lanes give DP3, and a single lane is a plain
    // product.
    constexpr uint32_t kByCount[] = {ztSL_MUL, ztSL_DP2, ztSL_DP3, ztSL_DP4};
    if (a.count() > 4) notTranslated("a dot product of more than four");
    const Value result = code_.temps(a.format, 1);
    code_.write(kByCount[a.count() - 1], result, a, b);
    return result;
}

std::optional<Value> Translator::compare(const Instruction& in) {
    const auto found = kComparisons.find(in.opcode);
    if (found == kComparisons.end()) return std::nullopt;
    const Comparison test = {found->second.code, found->second.read(number(in[0])), number(in[1])};
    // If the block ends in a branch on this very result and nothing else mentions it, the branch
    // can do the comparison itself. The test is then kept under the result's id and no code is
    // emitted. The empty Value still says that the instruction is dealt with, unlike nullopt.
    const Instruction& last = frame_->blocks[frame_->block].back();
    if (last.opcode != spv::OpBranchConditional || last[0] != in.result ||
        frame_->mentions[in.result] > 1)
        return code_.compare(test.condition, test.a, test.b);
    frame_->comparisons[in.result] = test;
    return Value{};
}

// By their bits, since a chip may not know that a NaN differs from itself.
std::optional<Value> Translator::classify(const Instruction& in) {
    using Limits = std::numeric_limits<float>;
    const auto bitsOf = [&](Id id) { return number(id).as(ztSL_UINT); };
    // Clears the sign bit and compares what is left with the bits of the bound. Infinity is
    // 0x7F800000 and a NaN lies above it, such as 0x7FC00000, so greater means NaN, equal means
    // infinite and less means finite. Negative infinity, 0xFF800000, loses its sign and is found
    // too.
    const auto magnitudeIs = [&](Id id, uint32_t condition, float bound = Limits::infinity()) {
        return code_.compare(condition, code_.op(ztSL_AND_BITWISE, bitsOf(id), constant(INT32_MAX)),
                             floatConstant(bound));
    };
    switch (in.opcode) {
        case spv::OpIsNan:
            return magnitudeIs(in[0], ztSL_COND_G);
        case spv::OpIsInf:
            return magnitudeIs(in[0], ztSL_COND_EQ);
        case spv::OpIsFinite:
            return magnitudeIs(in[0], ztSL_COND_L);
        case spv::OpIsNormal:
            // From the smallest normal number up to but not including infinity, which leaves out
            // zero and denormals.
            return code_.op(ztSL_AND_BITWISE, magnitudeIs(in[0], ztSL_COND_L),
                            magnitudeIs(in[0], ztSL_COND_GE, Limits::min()));
        case spv::OpSignBitSet:
            // As a signed integer the value is negative exactly if its top bit is set, so -0.0
            // counts as well.
            return code_.compare(ztSL_COND_L, bitsOf(in[0]).as(ztSL_INT), constant(0));
        case spv::OpUnordered:
        case spv::OpOrdered: {
            // Unordered means that at least one operand is a NaN, ordered that neither is. Hence
            // the opposite conditions, joined by or in one case and by and in the other.
            const bool wantsNan = in.opcode == spv::OpUnordered;
            const uint32_t condition = wantsNan ? ztSL_COND_G : ztSL_COND_LE;
            const Value first = magnitudeIs(in[0], condition);
            return code_.op(wantsNan ? ztSL_OR_BITWISE : ztSL_AND_BITWISE, first,
                            magnitudeIs(in[1], condition));
        }
        case spv::OpFOrdNotEqual:
        case spv::OpLessOrGreater: {
            const Value a = number(in[0]), b = number(in[1]);
            // Less or greater, rather than not equal, because the latter holds for a NaN and this
            // must not.
            const Value isLess = code_.compare(ztSL_COND_L, a, b);
            return code_.op(ztSL_OR_BITWISE, isLess, code_.compare(ztSL_COND_G, a, b));
        }
        default:
            return std::nullopt;
    }
}

std::optional<Value> Translator::convert(const Instruction& in) {
    if (in.opcode == spv::OpBitcast) return bitCast(formatOf(in), value(in[0]));
    const auto found = kConversions.find(in.opcode);
    if (found == kConversions.end()) return std::nullopt;
    const auto [readsSigned, givesSigned] = found->second;
    // Rounding and saturation are decorations of the result. The two OpSatConvert opcodes saturate
    // without one.
    const spirv::Decorations& marks = module_.decorations(in.result);
    const Modifiers modifiers = {
        .rounding = roundingOf(marks.get(spv::DecorationFPRoundingMode, spv::FPRoundingModeMax)),
        .saturates = marks.contains(spv::DecorationSaturatedConversion) ||
                     in.opcode == spv::OpSatConvertSToU || in.opcode == spv::OpSatConvertUToS};
    // OpenCL's SPIR-V declares its integers without a sign, so the opcode decides it for the
    // source and for the result. The Form serves only to read the operand, and its code of 0 is
    // not used.
    return code_.convert(givesSigned ? integerFormat(widthOf(formatOf(in)), true) : formatOf(in),
                         Form{0, readsSigned}.read(value(in[0])), modifiers);
}

// The first lane has the lowest bits.
Value Translator::bitCast(uint32_t format, Value from) {
    // Each turn halves the width and doubles the lanes, with the low half before the high one. Two
    // lanes of 64 bits become low 0, high 0, low 1, high 1.
    while (from.width() > widthOf(format)) {
        const auto [low, high] = code_.split(from);
        from = {};
        for (uint32_t i = 0; i < low.count(); ++i) (from += low[i]) += high[i];
    }
    // The reverse: even lanes are the low halves and odd lanes the high ones. The bytes 0x11,
    // 0x22, 0x33, 0x44 become 0x2211 and 0x4433, then 0x44332211.
    while (from.width() < widthOf(format)) {
        Value low, high;
        for (uint32_t i = 0; i < from.count(); ++i) (i % 2 ? high : low) += from[i];
        from = code_.join(low, high);
    }
    return from.as(format);
}

Value Translator::pick(const Value& vector, const Value& index) {
    // A known index needs no code. One beyond the end gives lane 0, as does the chain of selects
    // below when no lane matches.
    if (const auto known = index.constant()) return vector[*known < vector.count() ? *known : 0];
    const Value number = code_.convert(ztSL_UINT, index);
    Value result = vector[0];
    // One comparison and one select for each lane after the first, since the index is known only
    // at run time.
    for (uint32_t i = 1; i < vector.count(); ++i)
        result = code_.select(code_.compare(ztSL_COND_EQ, number, constant(i)), vector[i], result);
    return result;
}

std::optional<Value> Translator::moveLanes(const Instruction& in) {
    Value result, both;
    switch (in.opcode) {
        case spv::OpCopyObject:
            return value(in[0]);
        case spv::OpCompositeConstruct:
        case spv::OpSampledImage:
            // Strings the lanes of the parts together, so a float2 and two floats make four lanes.
            // A sampled image is likewise the lanes of the image followed by those of the sampler.
            for (const Id part : in.operands) result += value(part);
            return result;
        case spv::OpCompositeExtract:
            return value(in[0])[in[1]];
        case spv::OpCompositeInsert:
            result = value(in[1]);
            // The operands are the new part, the composite and the index. The change is made in a
            // copy, as the old composite may still be in use.
            result.lanes.at(in[2]) = value(in[0]).lanes[0];
            return result;
        case spv::OpVectorShuffle:
            (both = value(in[0])) += value(in[1]);
            // Lanes are numbered through both vectors: with two of four lanes, 5 is lane 1 of the
            // second. SPIR-V marks a lane of no interest with 0xFFFFFFFF, and lane 0 stands in for
            // it.
            for (const uint32_t lane : in.from(2)) result += both[lane < both.count() ? lane : 0];
            return result;
        case spv::OpVectorExtractDynamic:
            return pick(value(in[0]), value(in[1]));
        case spv::OpVectorInsertDynamic:
            // Compares the lane numbers with the index to get a mask. Index 2 of four lanes gives
            // false, false, true, false, and the select puts the new value where the mask is true.
            // An index beyond the end leaves the vector as it was.
            for (uint32_t i = 0; i < countOf(in); ++i) both += constant(i);
            both = code_.compare(ztSL_COND_EQ, both, code_.convert(ztSL_UINT, value(in[2])));
            return code_.select(both, value(in[1]), value(in[0]));
        default:
            return std::nullopt;
    }
}

}  // namespace frontend::opencl
