// What instructions compute. The arithmetic itself is that of the NUR evaluator.
#include <cmath>
#include <numbers>
#include <utility>

#include "bed/legacy/eval/run.h"
#include "legacy/shader/opcodes.h"

using namespace tzc;

namespace {

// How an instruction maps to the NUR evaluator: the opcode there, and how many sources it must
// have here.
struct Arithmetic {
    uint32_t opcode;
    uint32_t sourceCount;
};

// For operations that have the same name on both sides. Those with different names are written out
// at the end of the table.
#define SAME(name, sources)        \
    {                              \
        ztSL_##name, {             \
            NUR_OP_##name, sources \
        }                          \
    }
// compute() looks here first, so an opcode in this table never reaches the flags or the switch
// there.
const std::map<uint32_t, Arithmetic> kArithmetic = {
    SAME(MOV, 1),
    SAME(MOVA, 1),
    SAME(SAT, 1),
    SAME(ABS, 1),
    SAME(NEG, 1),
    SAME(SIGN, 1),
    SAME(FLOOR, 1),
    SAME(CEIL, 1),
    SAME(FRAC, 1),
    SAME(RCP, 1),
    SAME(RSQ, 1),
    SAME(SQRT, 1),
    SAME(SIN, 1),
    SAME(COS, 1),
    SAME(TAN, 1),
    SAME(ASIN, 1),
    SAME(ACOS, 1),
    SAME(ATAN, 1),
    SAME(DSX, 1),
    SAME(DSY, 1),
    SAME(FWIDTH, 1),
    SAME(NOT_BITWISE, 1),
    SAME(LEADZERO, 1),
    SAME(POPCOUNT, 1),
    SAME(GETEXP, 1),
    SAME(GETMANT, 1),
    SAME(ADD, 2),
    SAME(SUB, 2),
    SAME(MUL, 2),
    SAME(DIV, 2),
    SAME(MOD, 2),
    SAME(MAX, 2),
    SAME(MIN, 2),
    SAME(STEP, 2),
    SAME(POW, 2),
    SAME(MULLO, 2),
    SAME(MULHI, 2),
    SAME(ADDSAT, 2),
    SAME(SUBSAT, 2),
    SAME(MULSAT, 2),
    SAME(UCARRY, 2),
    SAME(AND_BITWISE, 2),
    SAME(OR_BITWISE, 2),
    SAME(XOR_BITWISE, 2),
    SAME(LSHIFT, 2),
    SAME(RSHIFT, 2),
    SAME(ROTATE, 2),
    SAME(MOV_LONG, 2),
    SAME(CLAMP0MAX, 2),
    SAME(MUL_Z, 2),
    {ztSL_SAMPLER_ASSIGN, {NUR_OP_MOV, 1}},
    {ztSL_EXP, {NUR_OP_EXP2, 1}},
    {ztSL_LOG, {NUR_OP_LOG2, 1}},
    {ztSL_PRE_LOG2, {NUR_OP_LOG2, 1}},
    {ztSL_FINDLSB, {NUR_OP_BITFIND_LSB, 1}},
    {ztSL_FINDMSB, {NUR_OP_BITFIND_MSB, 1}},
    {ztSL_BIT_REVERSAL, {NUR_OP_BITREV, 1}},
    {ztSL_BYTE_REVERSAL, {NUR_OP_BYTEREV, 1}},
    {ztSL_FMA_MUL, {NUR_OP_MUL, 2}},
    {ztSL_FMA_ADD, {NUR_OP_ADD, 2}},
};
#undef SAME

// Nothing where the result is not defined.
std::optional<float> floatResult(uint32_t opcode, float a, float b) {
    // Put this way round, the test catches a NaN as well as zero and negative numbers.
    if (opcode == NUR_OP_LOG2 && !(a > 0)) return std::nullopt;
    // Zero wins over everything: zero times infinity is 0 here, where a plain product would be
    // NaN.
    if (opcode == NUR_OP_MUL_Z) return a == 0 || b == 0 ? 0.0f : a * b;
    // Clamps to the range from 0 to b: with b = 2, 5 becomes 2 and -1 becomes 0.
    if (opcode == NUR_OP_CLAMP0MAX) return std::min(std::max(a, 0.0f), b);
    if (const auto result = evalFloat(opcode, a, b, 0)) return result;
    // No result from the evaluator means that floats lack the operation, which ends the run. A
    // merely undefined result is returned as nothing above.
    throw EvalError{"floats do not have that"};
}

std::optional<uint64_t> integerResult(uint32_t opcode, EvalFormat format, uint64_t a, uint64_t b) {
    // The divisor is cut to the width of the format before the test, so in 16 bits 0x10000 counts
    // as zero too.
    if ((opcode == NUR_OP_DIV || opcode == NUR_OP_MOD) && !format.fit(b)) return std::nullopt;
    if (const auto result = evalInteger(opcode, format, a, b, 0)) return result;
    throw EvalError{"integers do not have that"};
}

// The chip decides what the operand counts: multiples of pi with the feature, of half of pi
// without it. For 0.5 the sine is thus 1 or about 0.707. The angle is computed in double and only
// the result is rounded to float.
float ofMultipleOfPi(uint32_t opcode, float a) {
    const bool isWhole = ztHW_HasFeature(ztGetHWCaps(), TZC_HW_DIV_TRIG_PI);
    const double angle = a * std::numbers::pi / (isWhole ? 1 : 2);
    return opcode == ztSL_SINPI   ? std::sin(angle)
           : opcode == ztSL_COSPI ? std::cos(angle)
                                  : std::tan(angle);
}

}  // namespace

void LegacyRun::compute() {
    const uint32_t opcode = inst().opcode;
    if (const auto found = kArithmetic.find(opcode); found != kArithmetic.end()) {
        const auto [operation, sourceCount] = found->second;
        // Read for its own sake. Where there is no second source, computeEach() passes the first
        // one twice, which suits only operations with one source.
        if (sourceCount == 2) read(1);
        // Bitwise operations take the integer path even for floats, since they work on the bits
        // and not on the number.
        if (format().isFloat() && !evalIsBitwise(operation))
            return computeFloats(
                [&, op = operation](float a, float b) { return floatResult(op, a, b); });
        // These ask what they read whether it has a sign.
        const bool followsSource =
            operation == NUR_OP_BITFIND_MSB || operation == NUR_OP_ABS || operation == NUR_OP_SIGN;
        // With an unsigned target, -3 from a signed source would otherwise count as 4294967293.
        const EvalFormat by = followsSource ? evalFormatOf(source(0).format) : format();
        return computeEach(
            [&, op = operation](uint64_t a, uint64_t b) { return integerResult(op, by, a, b); });
    }
    if (sl::hasFlag(inst(), sl::kAtomic)) return atomic(word(source(0)));
    if (sl::hasFlag(inst(), sl::kImageAccess)) return accessImage();
    if (sl::hasFlag(inst(), sl::kTextureLoad)) return sample();
    switch (opcode) {
        case ztSL_SINPI:
        case ztSL_COSPI:
        case ztSL_TANPI:
            return computeFloats([&](float a, float) { return ofMultipleOfPi(opcode, a); });
        case ztSL_DP2:
        case ztSL_DP3:
        case ztSL_DP4:
        case ztSL_NORM:
        case ztSL_CROSS:
            return computeVector();
        case ztSL_SET:
        case ztSL_CMP:
            // A comparison and its neighbour may together form a selection, and then select()
            // consumes both.
            return sl::isSelectPair(inst(), neighbour(1)) ? select() : compare();
        case ztSL_I2F:
        case ztSL_F2I:
        case ztSL_CONV:
        case ztSL_LONGLO:
        case ztSL_LONGHI:
            return convert();
        case ztSL_BITRANGE:
        case ztSL_BITRANGE1:
        case ztSL_BITEXTRACT:
        case ztSL_BITINSERT:
            return moveBits();
        case ztSL_CMAD:
            return multiplyComplex();
        case ztSL_COPY:
            return copy();
        case ztSL_LOAD:
        case ztSL_LOAD_L:
            return load();
        case ztSL_STORE:
        case ztSL_STORE1:
        case ztSL_STORE_L:
            return store();
        case ztSL_ATTR_LD:
        case ztSL_ATTR_ST:
            return moveAttribute();
        case ztSL_GET_SAMPLER_IDX:
        case ztSL_GET_SAMPLER_LMM:
        case ztSL_GET_SAMPLER_LBS:
            return sample();
        case ztSL_TEXBIAS:
        case ztSL_TEXLOD:
        case ztSL_TEXGRAD:
        case ztSL_TEXGATHER:
        case ztSL_TEXFETCH_MS:
            // These do nothing by themselves, but the load they modify must be the very next
            // instruction.
            if (sl::hasFlag(neighbour(1), sl::kTextureLoad)) return;
            throw EvalError{"no load follows"};
        case ztSL_IMAGE_SAMPLER:
            if (sl::hasFlag(neighbour(1), sl::kImageAccess)) return;
            throw EvalError{"no access follows"};
        default:
            throw EvalError{"an instruction that is not known"};
    }
}

// Applies the operation to each enabled component by itself. A component gets no defined result if
// a source is undefined there or the operation returns nothing. Both sources are read before the
// write, so the target may be one of them.
void LegacyRun::computeEach(
    const std::function<std::optional<uint64_t>(uint64_t, uint64_t)>& operation) {
    const Value a = read(0);
    const Value b = source(1).kind == ztSL_KIND_NONE ? a : read(1);
    Value result;
    for (uint32_t i = 0; i < 4; ++i) {
        if (!isEnabled(i) || !a[i].isDefined || !b[i].isDefined) continue;
        if (const auto bits = operation(a[i].bits, b[i].bits)) result[i] = {*bits, true};
    }
    write(result);
}

void LegacyRun::computeFloats(const std::function<std::optional<float>(float, float)>& operation) {
    if (!format().isFloat()) throw EvalError{"integers do not have that"};
    // Each source is decoded by its own format and the result encoded by that of the target, so
    // halves and floats may be mixed.
    const EvalFormat first = evalFormatOf(source(0).format);
    const EvalFormat second = evalFormatOf(source(1).format);
    computeEach([&](uint64_t a, uint64_t b) -> std::optional<uint64_t> {
        const auto value = operation(first.toFloat(a), second.toFloat(b));
        return value ? std::optional(format().fromFloat(*value)) : std::nullopt;
    });
}

void LegacyRun::computeVector() {
    if (!format().isFloat()) throw EvalError{"integers do not have that"};
    const uint32_t opcode = inst().opcode;
    // NORM works on the components that it writes, so with x and y enabled it gives a vector of
    // length one in two dimensions.
    const uint32_t positions = opcode == ztSL_NORM  ? +inst().target.enable
                               : opcode == ztSL_DP2 ? ztSL_ENABLE_XY
                               : opcode == ztSL_DP4 ? ztSL_ENABLE_XYZW
                                                    : ztSL_ENABLE_XYZ;
    bool isDefined = true;
    // Positions that do not take part stay zero, so the sum of four products below fits all sizes.
    // One undefined component among those read makes the whole result undefined.
    const auto floatsOf = [&](uint32_t which) {
        const Value value = read(which);
        std::array<float, 4> floats = {};
        for (uint32_t i = 0; i < 4; ++i) {
            if (!(positions >> i & 1)) continue;
            floats[i] = evalFormatOf(source(which).format).toFloat(value[i].bits);
            isDefined &= value[i].isDefined;
        }
        return floats;
    };
    const auto a = floatsOf(0);
    // NORM reads its only source twice, which makes dot the squared length: (3, 4) gives 25, and
    // the result is (0.6, 0.8).
    const auto b = floatsOf(opcode != ztSL_NORM);
    const float dot = a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
    Value result;
    for (uint32_t i = 0; i < 4; ++i) {
        // The other two axes in cyclic order. For y they are z and x, which gives a.z * b.x - a.x
        // * b.z.
        const uint32_t j = (i + 1) % 3, k = (i + 2) % 3;
        const float value = opcode == ztSL_NORM    ? a[i] / std::sqrt(dot)
                            : opcode == ztSL_CROSS ? a[j] * b[k] - a[k] * b[j]
                                                   : dot;
        // Left undefined: the fourth component of a cross product, and a vector of length zero
        // after NORM.
        const bool isOpen = (opcode == ztSL_CROSS && i == 3) || (opcode == ztSL_NORM && dot == 0);
        result[i] = {format().fromFloat(value), isDefined && !isOpen};
    }
    write(result);
}

void LegacyRun::compare() {
    // What true looks like depends on the target and the opcode: 1.0 for floats, 1 for SET on
    // integers and all bits set for CMP.
    const uint64_t yes = format().isFloat()          ? format().fromFloat(1)
                         : inst().opcode == ztSL_SET ? 1
                                                     : UINT64_MAX;
    Value result = conditions();
    // Replaces just the bits, so a comparison of undefined values stays undefined.
    for (EvalNumber& number : result) number.bits = number.bits ? yes : 0;
    write(result);
}

void LegacyRun::select() {
    // The conditions and the first choice belong to the first half, so they have to be read before
    // at_ moves on to the second.
    const Value holds = conditions();
    const Value x = read(1);
    const uint32_t enable = inst().target.enable;
    // Steps onto the second half and past it, so that it does not run again by itself.
    at_ = next_++;
    if (inst().target.enable != enable) throw EvalError{"the two halves write other components"};
    Value result = read(1);
    for (uint32_t i = 0; i < 4; ++i) {
        // A chosen x brings along whether it is defined, while the choice that was not taken has
        // no say. An undefined condition spoils the component either way.
        if (holds[i].bits) result[i] = x[i];
        result[i].isDefined &= holds[i].isDefined;
    }
    write(result);
}

void LegacyRun::convert() {
    // Indexed by the rounding of the instruction, so the order must follow its values; the check
    // below keeps the index within the table.
    static constexpr uint32_t kRoundings[] = {NUR_ROUND_NONE, NUR_ROUND_RTZ, NUR_ROUND_RTE,
                                              NUR_ROUND_RTP, NUR_ROUND_RTN};
    const uint32_t opcode = inst().opcode;
    if (inst().rounding >= std::size(kRoundings)) throw EvalError{"a rounding that is not known"};
    Source from = source(0);
    // CONV names the format of its operand in the second source, and a register is read as that. A
    // constant keeps its own format for the read.
    if (opcode == ztSL_CONV && !from.isConstant()) from = from.as(word(source(1)));
    const bool takesHalf = opcode == ztSL_LONGLO || opcode == ztSL_LONGHI;
    // A register has to be read as 64 bits, or its upper word would be out of reach.
    if (takesHalf && !from.isConstant()) from = from.as(ztSL_UINT64);
    const EvalFormat by = evalFormatOf(opcode == ztSL_CONV ? word(source(1)) : +from.format);
    if ((opcode == ztSL_I2F && (by.isFloat() || !format().isFloat())) ||
        (opcode == ztSL_F2I && (!by.isFloat() || format().isFloat())))
        throw EvalError{"the formats do not fit the conversion"};
    // For this client, rounding toward zero between float formats drops the fraction: 2.75 becomes
    // 2.
    const bool truncates = by.isFloat() && format().isFloat() &&
                           inst().rounding == ztSL_ROUND_RTZ &&
                           shader_->clientApiVersion == ztCLIENT_ES20;

    Value value = read(from);
    // F2I rounds toward zero and saturates whatever the instruction says: -2.7 becomes -2. LONGHI
    // shifts the upper word down, so 0x500000007 gives 5.
    for (auto& [bits, isDefined] : value) {
        if (takesHalf)
            bits >>= opcode == ztSL_LONGHI ? 32 : 0;
        else if (truncates)
            bits = format().fromFloat(std::trunc(by.toFloat(bits)));
        else if (opcode == ztSL_F2I)
            bits = *evalConvert(bits, by, format(), NUR_ROUND_RTZ, true);
        else
            bits = *evalConvert(bits, by, format(), kRoundings[inst().rounding], inst().saturate);
    }
    write(value);
}

// The range is kept for the instruction that follows, and nothing is written.
void LegacyRun::moveBits() {
    const uint32_t opcode = inst().opcode;
    if (opcode == ztSL_BITRANGE) {
        bitRange_ = {read(0), read(1)};
        return;
    }
    if (opcode == ztSL_BITRANGE1) {
        // A constant packs the offset into its low byte and the width above it: 0x0804 means 8
        // bits from bit 4. A register has them in x and y.
        const uint32_t both = source(0).bits();
        bitRange_ = source(0).isConstant()
                        ? std::array{read(sl::constant(both % 256)), read(sl::constant(both / 256))}
                        : std::array{read(source(0).x()), read(source(0).y())};
        return;
    }
    if (!bitRange_) throw EvalError{"no range comes before"};
    // Taking the range also clears it, so a second extraction or insertion without a range of its
    // own ends in the error above.
    const auto [offsets, widths] = *std::exchange(bitRange_, std::nullopt);
    Value result = read(0);
    // An extraction has nothing to insert and reads its first source again, which adds no new
    // reason to be undefined.
    const Value inserted = read(opcode == ztSL_BITINSERT);
    for (uint32_t i = 0; i < 4; ++i) {
        auto& [bits, isDefined] = result[i];
        const uint64_t offset = offsets[i].bits, width = widths[i].bits;
        // The offset is tested first, because 32 - offset would wrap around in unsigned numbers
        // beyond 32. Offset 24 with width 8 is the last that fits.
        isDefined &= offsets[i].isDefined && widths[i].isDefined && inserted[i].isDefined &&
                     offset <= 32 && width <= 32 - offset;
        if (!isDefined) continue;
        // The one has 64 bits, so that a width of 32 can be shifted. Offset 4 and width 8 give the
        // mask 0xff0; extracting with them from 0x12345 gives 0x34.
        const uint64_t mask = ((uint64_t{1} << width) - 1) << offset;
        if (opcode == ztSL_BITINSERT)
            bits = (bits & ~mask) | (inserted[i].bits << offset & mask);
        else
            bits = width ? EvalFormat{format().type, uint32_t(width)}.fit(bits >> offset) : 0;
    }
    write(result);
}

// Two CMADs in a row make one product and sum: the first holds both factors, the second the addend
// in its second source. (1 + 2i) * (3 + 4i) + (1 + 1i) gives -4 + 11i.
void LegacyRun::multiplyComplex() {
    if (neighbour(1).opcode != ztSL_CMAD) throw EvalError{"half of a pair"};
    const Value a = read(0), b = read(1);
    // Both factors must be read before this, since reads follow at_. It also keeps the second half
    // from running alone.
    at_ = next_++;
    const Value c = read(1);
    bool isDefined = true;
    const auto part = [&](const Value& value, uint32_t i) {
        isDefined &= value[i].isDefined;
        return format().toFloat(value[i].bits);
    };
    const float real = part(a, 0) * part(b, 0) - part(a, 1) * part(b, 1) + part(c, 0);
    const float imaginary = part(a, 0) * part(b, 1) + part(a, 1) * part(b, 0) + part(c, 1);
    write({{{format().fromFloat(real), isDefined}, {format().fromFloat(imaginary), isDefined}}});
}

void LegacyRun::copy() {
    const Source from = source(0), to = targetAsSource();
    LegacyState::Registers value;
    // The second source counts bytes, 16 to a register, so 40 bytes take three registers. All of
    // them are read before the first is written, so the ranges may overlap.
    for (uint32_t part = 0; 16 * part < word(source(1)); ++part)
        value.push_back(state_.read(from, offsetOf(from), part));
    // Worked out once before the writes, which might change the register that holds the index.
    const int64_t offset = offsetOf(to);
    for (uint32_t part = 0; part < value.size(); ++part)
        state_.temp(to.number(), offset, part) = value[part];
}
