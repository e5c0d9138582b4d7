// Operations on numbers. SPIR-V says the sign in the operation and ztSL in the formats of the
// operands. A matrix goes column by column.
#include <limits>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// Turns SPIR-V arithmetic, comparisons, conversions and bit operations into ztSL instructions.
// Emitter::arithmetic settles the sign with which the operands are read, fetches them, and handles
// what needs a whole vector or matrix itself or through a helper. The rest goes to elementwise one
// register at a time, which looks the opcode up in three tables before its own switch. A scalar
// comparison that needs no second step also leaves a conditional jump in the frame, under the id
// of its result. An opcode that nobody handles comes back as an empty Operand, which arithmetic
// passes on as nullopt.
enum Sign {
    // Has to stay the lowest value: readsSigned takes the greater of two lookups, and a table
    // without the opcode answers with this.
    kAsFirst,  // floats, and integers whose sign does not matter
    kSigned,
    kUnsigned
};

// An entry that names only a code is for operands that keep the sign they have, and its result is
// used as it is.
struct Form {
    uint32_t code;  // opcode or condition, as the table says
    Sign sign = kAsFirst;
    bool isNegated = false;  // it holds where the condition does not, so also for what is no number
};

// clang-format off
const std::unordered_map<uint32_t, Form> kOperations = {
    {spv::OpFNegate,              {ztSL_NEG}},
    {spv::OpFAdd,                 {ztSL_ADD}},
    {spv::OpFSub,                 {ztSL_SUB}},
    {spv::OpFMul,                 {ztSL_MUL}},
    {spv::OpFDiv,                 {ztSL_DIV}},
    {spv::OpFMod,                 {ztSL_MOD}},
    {spv::OpVectorTimesScalar,    {ztSL_MUL}},
    {spv::OpMatrixTimesScalar,    {ztSL_MUL}},
    {spv::OpSNegate,              {ztSL_NEG, kSigned}},
    {spv::OpIAdd,                 {ztSL_ADD}},
    {spv::OpISub,                 {ztSL_SUB}},
    {spv::OpIMul,                 {ztSL_MUL}},
    {spv::OpSDiv,                 {ztSL_DIV, kSigned}},
    {spv::OpUDiv,                 {ztSL_DIV, kUnsigned}},
    {spv::OpSRem,                 {ztSL_MOD, kSigned}},
    {spv::OpUMod,                 {ztSL_MOD, kUnsigned}},
    {spv::OpShiftLeftLogical,     {ztSL_LSHIFT}},
    {spv::OpShiftRightLogical,    {ztSL_RSHIFT, kUnsigned}},
    {spv::OpShiftRightArithmetic, {ztSL_RSHIFT, kSigned}},
    {spv::OpBitwiseAnd,           {ztSL_AND_BITWISE}},
    {spv::OpBitwiseOr,            {ztSL_OR_BITWISE}},
    {spv::OpBitwiseXor,           {ztSL_XOR_BITWISE}},
    {spv::OpNot,                  {ztSL_NOT_BITWISE}},
    {spv::OpBitReverse,           {ztSL_BIT_REVERSAL}},
    {spv::OpLogicalAnd,           {ztSL_AND_BITWISE}},
    {spv::OpLogicalOr,            {ztSL_OR_BITWISE}},
    {spv::OpLogicalNotEqual,      {ztSL_XOR_BITWISE}},
    {spv::OpDPdx,                 {ztSL_DSX}},
    {spv::OpDPdxFine,             {ztSL_DSX}},
    {spv::OpDPdxCoarse,           {ztSL_DSX}},
    {spv::OpDPdy,                 {ztSL_DSY}},
    {spv::OpDPdyFine,             {ztSL_DSY}},
    {spv::OpDPdyCoarse,           {ztSL_DSY}},
    {spv::OpFwidth,               {ztSL_FWIDTH}},
    {spv::OpFwidthFine,           {ztSL_FWIDTH}},
    {spv::OpFwidthCoarse,         {ztSL_FWIDTH}},
};

// One past the real conditions, so it equals none of them. It must not reach the builder as a
// condition; elementwise makes two comparisons of it.
constexpr uint32_t kLessOrGreater = ztSL_CONDITION_COUNT;
// A comparison that also holds for NaN is written as the opposite one, negated: OpFUnordLessThan
// is "not a >= b", and with a NaN a >= b fails, so the result is true. OpFUnordNotEqual needs no
// negation because ztSL_COND_NE is relied on to hold for NaN. For the same reason OpFOrdNotEqual
// cannot use it and asks for less or greater.
const std::unordered_map<uint32_t, Form> kComparisons = {
    {spv::OpLogicalEqual,           {ztSL_COND_EQ}},
    {spv::OpIEqual,                 {ztSL_COND_EQ}},
    {spv::OpINotEqual,              {ztSL_COND_NE}},
    {spv::OpSLessThan,              {ztSL_COND_L, kSigned}},
    {spv::OpSLessThanEqual,         {ztSL_COND_LE, kSigned}},
    {spv::OpSGreaterThan,           {ztSL_COND_G, kSigned}},
    {spv::OpSGreaterThanEqual,      {ztSL_COND_GE, kSigned}},
    {spv::OpULessThan,              {ztSL_COND_L, kUnsigned}},
    {spv::OpULessThanEqual,         {ztSL_COND_LE, kUnsigned}},
    {spv::OpUGreaterThan,           {ztSL_COND_G, kUnsigned}},
    {spv::OpUGreaterThanEqual,      {ztSL_COND_GE, kUnsigned}},
    {spv::OpFOrdEqual,              {ztSL_COND_EQ}},
    {spv::OpFOrdNotEqual,           {kLessOrGreater}},
    {spv::OpFOrdLessThan,           {ztSL_COND_L}},
    {spv::OpFOrdLessThanEqual,      {ztSL_COND_LE}},
    {spv::OpFOrdGreaterThan,        {ztSL_COND_G}},
    {spv::OpFOrdGreaterThanEqual,   {ztSL_COND_GE}},
    {spv::OpFUnordEqual,            {kLessOrGreater, kAsFirst, true}},
    {spv::OpFUnordNotEqual,         {ztSL_COND_NE}},
    {spv::OpFUnordLessThan,         {ztSL_COND_GE, kAsFirst, true}},
    {spv::OpFUnordLessThanEqual,    {ztSL_COND_G, kAsFirst, true}},
    {spv::OpFUnordGreaterThan,      {ztSL_COND_LE, kAsFirst, true}},
    {spv::OpFUnordGreaterThanEqual, {ztSL_COND_L, kAsFirst, true}},
};

// The signs of what is converted, and of the result.
const std::unordered_map<uint32_t, std::pair<Sign, Sign>> kConversions = {
    {spv::OpConvertFToS,    {kAsFirst, kSigned}},
    {spv::OpConvertFToU,    {kAsFirst, kUnsigned}},
    {spv::OpConvertSToF,    {kSigned, kAsFirst}},
    {spv::OpConvertUToF,    {kUnsigned, kAsFirst}},
    {spv::OpSConvert,       {kSigned, kSigned}},
    {spv::OpUConvert,       {kUnsigned, kUnsigned}},
    {spv::OpFConvert,       {kAsFirst, kAsFirst}},
};
// clang-format on

const Operand kFalse = Operand::constant(ztSL_BOOL, 0);

// The signs that an operation reads its operands with.
bool readsSigned(spv::Op opcode, bool isFirstSigned) {
    // An opcode stands in one of the two tables at most, so the greater of both answers is the
    // sign of the one that has it.
    const auto signIn = [&](const auto& table) {
        const auto found = table.find(opcode);
        return found == table.end() ? kAsFirst : found->second.sign;
    };
    // Of the pair only the first sign matters here, as it belongs to the operand; the second is
    // for the result.
    const auto conversion = kConversions.find(opcode);
    // OpSMod is in no table, since elementwise computes it in several steps, so its sign has to be
    // named here.
    const Sign sign = conversion != kConversions.end() ? conversion->second.first
                      : opcode == spv::OpSMod          ? kSigned
                                              : std::max(signIn(kOperations), signIn(kComparisons));
    // Where the operation leaves the sign open, the declared type of the first operand decides.
    return sign == kAsFirst ? isFirstSigned : sign == kSigned;
}

// With kAsFirst the format comes back untouched, which is what lets floats pass through here.
uint32_t signedAs(uint32_t format, Sign sign) {
    return sign == kAsFirst ? format : withSign(format, sign == kSigned);
}

Operand signedAs(const Operand& operand, Sign sign) {
    return operand.as(signedAs(operand.format, sign));
}

// The second source has the sign of the first.
Operand like(const Operand& b, const Operand& a) {
    // A format that stays the same when made signed counts as signed. That is the test on a, and b
    // then follows it.
    return b.as(withSign(b.format, a.format == withSign(a.format, true)));
}

}  // namespace

// Adds up the columns, each scaled by one component of the vector: with three columns m0 * v.x +
// m1 * v.y + m2 * v.z. The matrix must have at least one column, as the sum starts from it.
Operand Emitter::matrixTimesVector(const Value& matrix, const Operand& vector) {
    Operand sum = code_.op(ztSL_MUL, matrix[0], vector[0]);
    for (uint32_t i = 1; i < matrix.size(); ++i)
        sum = code_.op(ztSL_ADD, sum, code_.op(ztSL_MUL, matrix[i], vector[i]));
    return sum;
}

// The remainder takes the sign of the divisor.
Operand Emitter::signedModulo(const Instruction& in, const Operand& a, const Operand& b) {
    // The same ztSL_MOD serves OpFMod, whose result already has the sign of the divisor, so
    // nothing is corrected here.
    if (!code_.hasIntegers()) return code_.op(ztSL_MOD, a, b);
    const Operand zero = Operand::constant(a.format, 0);
    // Holds for negative a too, in two's complement: -3 mod 8 is -3 & 7 = 5. Every component of
    // the divisor has to be a known power of two, because one instruction serves the whole vector.
    if (module_.isKnown(in[1], spirv::isPowerOfTwo))
        return code_.op(ztSL_AND_BITWISE, a, code_.op(ztSL_SUB, b, Operand::constant(b.format, 1)));
    // The integer remainder has the sign of the dividend, so from here on it is corrected where
    // the divisor has the other sign.
    const Operand rest = code_.op(ztSL_MOD, a, b);
    // With a positive divisor only a negative remainder is wrong: for -7 mod 5 the rest is -2, and
    // -2 + 5 = 3.
    if (module_.isKnown(in[1], spirv::isPositive))
        return code_.select(code_.compare(ztSL_COND_L, rest, zero), code_.op(ztSL_ADD, rest, b),
                            rest);
    // The exclusive or is negative just when the signs differ. For 7 mod -5 the rest is 2, 2 ^ -5
    // is negative, and 2 + -5 = -3.
    const Operand differs = code_.compare(ztSL_COND_L, code_.op(ztSL_XOR_BITWISE, rest, b), zero);
    const Operand corrected = code_.select(differs, code_.op(ztSL_ADD, rest, b), rest);
    // A rest of 0 counts as positive in that test, so -10 mod -5 would be corrected to -5.
    // Selecting on the rest itself keeps it 0.
    return code_.select(rest, corrected, zero);
}

// The low word of a sum, difference or product, and what does not fit into it.
Value Emitter::extendedResult(const Instruction& in) {
    code_.requireIntegers();
    // The sign matters for the high word of a product. Carry and borrow are defined on unsigned
    // numbers, so their comparisons must be unsigned too.
    const Sign sign = in.opcode == spv::OpSMulExtended ? kSigned : kUnsigned;
    const Operand a = signedAs(operand(in[0]), sign), b = signedAs(operand(in[1]), sign);
    // A borrow is needed exactly when a is below b: 1 - 2 gives 0xffffffff and a borrow.
    if (in.opcode == spv::OpISubBorrow)
        return {code_.op(ztSL_SUB, a, b), code_.compare(ztSL_COND_L, a, b)};
    if (in.opcode != spv::OpIAddCarry)
        return {code_.op(ztSL_MUL, a, b), code_.op(ztSL_MULHI, a, b)};
    // A sum that wrapped is smaller than either operand, and one that did not is at least a:
    // 0xffffffff + 2 gives 1, which is below a, hence a carry.
    const Operand sum = code_.op(ztSL_ADD, a, b);
    return {sum, code_.compare(ztSL_COND_L, sum, a)};
}

// The instruction came with the chips that have uniform blocks. Others add up ever wider fields.
Operand Emitter::countedBits(const Operand& x) {
    if (ztHW_HasFeature(ztGetHWCaps(), TZC_HW_UNIFORM_BLOCKS)) return code_.op(ztSL_POPCOUNT, x);
    Operand sums = x;
    uint32_t width = 1;
    // Each round adds neighbouring fields of width bits into fields twice as wide, until one field
    // of 32 bits holds the count. For binary 1011 the pairs become 01 and 10, then 1 + 2 = 3, and
    // the later rounds leave 3.
    for (const uint32_t mask : {0x55555555u, 0x33333333u, 0x0f0f0f0fu, 0x00ff00ffu, 0x0000ffffu}) {
        // Both halves are masked before they are added, so that no bits of a neighbouring field
        // get into the sum.
        const Operand high = code_.op(ztSL_AND_BITWISE, code_.op(ztSL_RSHIFT, sums, width), mask);
        sums = code_.op(ztSL_ADD, code_.op(ztSL_AND_BITWISE, sums, mask), high);
        width *= 2;
    }
    return sums;
}

// The sign of the base tells a signed extraction, which repeats the top bit of the field, from an
// unsigned one.
Operand Emitter::bitField(const Instruction& in) {
    const bool inserts = in.opcode == spv::OpBitFieldInsert;
    const Operand base =
        signedAs(operand(in[0]), in.opcode == spv::OpBitFieldSExtract ? kSigned : kUnsigned);
    const Operand result = code_.temp(base.format, base.count);
    // Offset and count go into ztSL_BITRANGE and the base into the instruction after it, so the
    // two form one group. An insert has the new bits as operand 1, which moves offset and count
    // from 1 and 2 to 2 and 3.
    code_.group({{ztSL_BITRANGE, result, operand(in[1 + inserts]), operand(in[2 + inserts])},
                 {inserts ? ztSL_BITINSERT : ztSL_BITEXTRACT, result, base,
                  inserts ? like(operand(in[1]), base) : Operand()}});
    return result;
}

// What goes register by register. Nothing when the instruction is none of these.
Operand Emitter::elementwise(const Instruction& in, const Operand& first, const Operand& second) {
    // For an operation with one operand, second is empty here and just passes through.
    if (const auto found = kOperations.find(in.opcode); found != kOperations.end()) {
        const Operand a = signedAs(first, found->second.sign);
        return code_.op(found->second.code, a, like(second, a));
    }
    if (const auto found = kComparisons.find(in.opcode); found != kComparisons.end()) {
        const auto [condition, sign, isNegated] = found->second;
        const Operand a = signedAs(first, sign), b = like(second, a);
        Operand holds =
            code_.compare(condition == kLessOrGreater ? ztSL_COND_L + 0u : condition, a, b);
        // Kept as a jump on the same condition, under the id of the result. A vector, a negated
        // comparison or less-or-greater does not fit into a single jump with one condition.
        if (condition != kLessOrGreater && !isNegated && a.count == 1)
            frame_->comparisons.insert_or_assign(in.result, Code{ztSL_JMP, {}, a, b, condition});
        // The second half of less or greater. With a NaN both halves fail, so OpFOrdNotEqual gives
        // false and its negation OpFUnordEqual true.
        if (condition == kLessOrGreater)
            holds = code_.op(ztSL_OR_BITWISE, holds, code_.compare(ztSL_COND_G, a, b));
        return isNegated ? code_.compare(ztSL_COND_EQ, holds, kFalse) : holds;
    }
    if (const auto found = kConversions.find(in.opcode); found != kConversions.end()) {
        const auto [from, to] = found->second;
        // Between widths nothing changes but what is cut.
        if (from == to) return first;
        // The instruction outweighs the declared types: OpConvertUToF reads 0xffffffff as
        // 4294967295 even if its operand is declared signed.
        return code_.convert(signedAs(first, from), signedAs(formatOf(resultType(in)), to));
    }
    // All bits but the sign, so that negative infinity and NaNs with the sign set are found as
    // well.
    constexpr uint32_t kSizeBits = 0x7fffffff;
    constexpr auto kInfinity = std::bit_cast<uint32_t>(std::numeric_limits<float>::infinity());
    switch (in.opcode) {
        case spv::OpLogicalNot:
            return code_.compare(ztSL_COND_EQ, first, kFalse);
        case spv::OpBitCount:
            return countedBits(first.as(ztSL_UINT));
        case spv::OpBitcast:
            // With a float on either side the bit pattern counts, so the value is widened first.
            // Between integers the register is passed on as it is.
            return formatOf(resultType(in)) == ztSL_FLOAT || first.format == ztSL_FLOAT
                       ? code_.widened(first)
                       : first;
        case spv::OpIsNan:
        case spv::OpIsInf: {
            // Applies to the instructions made while it is in scope, so it has to come before the
            // first of them.
            const Builder::Precision high(code_, ztPRECISION_HIGH);
            const Operand bits = code_.widened(first).as(ztSL_UINT);
            // Compares bits as integers: without its sign infinity is 0x7f800000, and every NaN
            // lies above it, such as 0x7fc00000.
            return code_.compare(in.opcode == spv::OpIsNan ? ztSL_COND_G : ztSL_COND_EQ,
                                 code_.op(ztSL_AND_BITWISE, bits, kSizeBits), kInfinity);
        }
        case spv::OpFRem:
            // The quotient is cut towards zero, so the result has the sign of the dividend: -7 and
            // 5 give -7 - 5 * -1 = -2, where OpFMod gives 3.
            return code_.op(
                ztSL_SUB, first,
                code_.op(ztSL_MUL, second, code_.truncated(code_.op(ztSL_DIV, first, second))));
        case spv::OpSMod:
            return signedModulo(in, signedAs(first, kSigned), signedAs(second, kSigned));
        default:
            return {};
    }
}

// Relies on the numbering of SPIR-V opcodes: those outside the range are turned away before in[0]
// is looked up as a value.
std::optional<Value> Emitter::arithmetic(const Instruction& in) {
    // The operands of these are values.
    if (in.opcode < spv::OpConvertFToU || in.opcode > spv::OpFwidthCoarse) return std::nullopt;
    const Type& first = module_.typeOf(in[0]);
    if (in.opcode == spv::OpBitcast && (isNarrow(first) || isNarrow(resultType(in))))
        return Value{bitCast(in)};
    const bool isSigned = readsSigned(in.opcode, first.shape().scalar == Shape::Int);
    // Without a second operand b is one empty register rather than none, so that b.size() below is
    // not zero.
    const Value a = valueAs(in[0], isSigned),
                b = in.operands.size() > 1 ? valueAs(in[1], isSigned) : Value(1);
    Value result;
    switch (in.opcode) {
        case spv::OpDot:
            return Value{code_.dot(a[0], b[0])};
        case spv::OpMatrixTimesVector:
        case spv::OpMatrixTimesMatrix:
            // A vector is a value of one register, so it gives one result, and a matrix gives one
            // for each of its columns.
            for (const Operand& column : b) result.push_back(matrixTimesVector(a, column));
            return result;
        case spv::OpVectorTimesMatrix:
            // Component i of the result is the dot product with column i; the scalars are then
            // joined into one vector.
            for (const Operand& column : b) result.push_back(code_.dot(a[0], column));
            return Value{code_.join(result)};
        case spv::OpOuterProduct:
            // The result has a column for each component of the second vector: three components
            // times two give two columns of three.
            for (uint32_t i = 0; i < b[0].count; ++i)
                result.push_back(code_.op(ztSL_MUL, a[0], b[0][i]));
            return result;
        case spv::OpAny:
        case spv::OpAll: {
            // Folds the components into one bool, starting with the first.
            const uint32_t opcode = in.opcode == spv::OpAny ? ztSL_OR_BITWISE : ztSL_AND_BITWISE;
            Operand sum = a[0][0];
            for (uint32_t i = 1; i < a[0].count; ++i) sum = code_.op(opcode, sum, a[0][i]);
            return Value{sum};
        }
        case spv::OpIAddCarry:
        case spv::OpISubBorrow:
        case spv::OpUMulExtended:
        case spv::OpSMulExtended:
            return extendedResult(in);
        case spv::OpBitFieldInsert:
        case spv::OpBitFieldSExtract:
        case spv::OpBitFieldUExtract:
            return Value{bitField(in)};
        default:
            // A b of one register serves all columns, as the scalar of OpMatrixTimesScalar does;
            // otherwise the registers go in pairs.
            for (size_t i = 0; i < a.size(); ++i) {
                if (!result.emplace_back(elementwise(in, a[i], b[i % b.size()])))
                    return std::nullopt;
            }
            return result;
    }
}

}  // namespace frontend::legacy
