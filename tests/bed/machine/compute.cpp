// What machine instructions compute, apart from memory and control flow.
#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "bed/machine/runner.h"
#include "bed/nur/eval/ops.h"
#include "codegen/mcode/fields.h"

namespace {

// Works out what one decoded instruction, `inst_`, does to its destination. The free functions
// calculate a single channel from raw 32-bit words, and the McRunner members read the sources,
// call these functions and write the result. An empty optional means that a function does not know
// the operation; the members use this both to find the right function and to raise McError. Some
// members change `inst_` or `lane_` between reading and writing, so the order of their steps
// matters.
float asFloat(uint32_t bits) {
    return std::bit_cast<float>(bits);
}
uint32_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}
int32_t asInt(uint32_t bits) {
    return static_cast<int32_t>(bits);
}

// Truncates; what does not fit becomes the nearest value that does.
uint32_t floatToInt(double value, bool isSigned) {
    // NaN has to go first: std::clamp would let it through, and converting it to an integer is
    // undefined.
    if (std::isnan(value)) return 0;
    // The limits are doubles because a float cannot hold 2147483647 or 4294967295 exactly. As
    // signed, 3e9 becomes 0x7FFFFFFF; as unsigned, -1.5 becomes 0.
    const double low = isSigned ? -2147483648.0 : 0.0;
    const double high = isSigned ? 2147483647.0 : 4294967295.0;
    // The step through int64_t holds both ranges, and a negative number then wraps to its two's
    // complement word: -1.5 as signed gives 0xFFFFFFFF.
    return static_cast<uint32_t>(static_cast<int64_t>(std::clamp(std::trunc(value), low, high)));
}

// Whether a and b, or a alone, meet a condition; nothing for conditions that are not known.
std::optional<bool> holds(uint32_t condition, McFormat format, uint32_t a, uint32_t b) {
    // One list serves floats, signed and unsigned words, since the types of x and y decide how
    // they compare. With a NaN the float comparisons are false, apart from NE and NZ, which are
    // true.
    const auto compare = [&](auto x, auto y) -> std::optional<bool> {
        const decltype(x) zero = 0;
        switch (condition) {
            case MC_COND_ALWAYS:
                return true;
            case MC_COND_GT:
                return x > y;
            case MC_COND_LT:
                return x < y;
            case MC_COND_GE:
                return x >= y;
            case MC_COND_LE:
                return x <= y;
            case MC_COND_EQ:
                return x == y;
            case MC_COND_NE:
                return x != y;
            case MC_COND_NOT:
                return x == zero;
            case MC_COND_NZ:
                return x != zero;
            case MC_COND_GEZ:
                return x >= zero;
            case MC_COND_GZ:
                return x > zero;
            case MC_COND_LEZ:
                return x <= zero;
            case MC_COND_LZ:
                return x < zero;
            default:
                return std::nullopt;
        }
    };
    // These conditions test the top bit of a alone. For a float that is bit 31 whatever the width
    // of the format; for an integer it is the top bit of its width.
    if (condition >= MC_COND_ANYMSB && condition <= MC_COND_SELMSB) {
        return (a >> (format.isFloat ? 31 : format.width - 1) & 1) != 0;
    }
    if (format.isFloat) {
        if (condition == MC_COND_FIN) return std::isfinite(asFloat(a));
        if (condition == MC_COND_INF) return std::isinf(asFloat(a));
        if (condition == MC_COND_NAN) return std::isnan(asFloat(a));
        if (condition == MC_COND_NML) return std::isnormal(asFloat(a));
        return compare(asFloat(a), asFloat(b));
    }
    switch (condition) {
        case MC_COND_AND:
            return (a & b) != 0;
        case MC_COND_OR:
            return (a | b) != 0;
        case MC_COND_XOR:
            return (a ^ b) != 0;
        // Tells whether the unsigned sum carries out of 32 bits: 0xFFFFFFFF + 1 wraps to 0, which
        // is less than a.
        case MC_COND_UC:
            return a + b < a;
        default:
            return format.isSigned ? compare(asInt(a), asInt(b)) : compare(a, b);
    }
}

// Infinity times zero is NaN by IEEE rules; with `infX0To0` it is 0 instead. Other products are
// not affected.
float multiply(float a, float b, bool infX0To0) {
    const bool infX0 = (std::isinf(a) && b == 0) || (a == 0 && std::isinf(b));
    return infX0To0 && infX0 ? 0.0f : a * b;
}

// The conversion rounds to nearest, so it may end up farther from zero than the exact value. One
// step back toward zero then gives the truncated float.
float towardZero(double exact) {
    const auto nearest = static_cast<float>(exact);
    return std::fabs(nearest) > std::fabs(exact) ? std::nextafter(nearest, 0.0f) : nearest;
}

// What the product loses when it is rounded toward zero.
float lowProduct(float a, float b) {
    return static_cast<float>(double{a} * b - towardZero(double{a} * b));
}

// The rounding counts where a mullo adds what it has lost.
float product(const TZC_MC_DECODED_INST& inst, float a, float b) {
    const float nearest = multiply(a, b, inst.control.infX0To0);
    // Zero, infinity, NaN and subnormal products keep the result of multiply(). Without this test,
    // a 0 that `infX0To0` made from infinity times zero would be calculated again as NaN.
    const bool truncates = inst.control.rounding == MC_ROUND_ZERO && std::isnormal(nearest);
    return truncates ? towardZero(double{a} * b) : nearest;
}

// One channel of an operation on floats.
std::optional<float> floatOp(const TZC_MC_DECODED_INST& inst, float a, float b, float c) {
    switch (inst.opcode) {
        case MC_OP_ADD:
            return a + b;
        case MC_OP_MUL:
        case MC_OP_NORM_MUL:
            return product(inst, a, b);
        case MC_OP_MAD:
            // The product is rounded before c is added, whereas MC_OP_FMA below rounds once at the
            // end. The two can differ in the last bits.
            return product(inst, a, b) + c;
        case MC_OP_CLAMP0_MAX:
            // c is the lower limit and b the upper one: a = 5, b = 1, c = 0 gives 1.
            return std::min(std::max(a, c), b);
        case MC_OP_FMA:
            return std::fma(a, b, c);
        case MC_OP_MULLO:
            return lowProduct(a, b);
        case MC_OP_DSX:
            return derivativeX(a);
        case MC_OP_DSY:
            return derivativeY(a);
        case MC_OP_FRC:
            // The fraction counts up from the next lower whole number, so -0.25 gives 0.75.
            return a - std::floor(a);
        case MC_OP_FLOOR:
            return std::floor(a);
        case MC_OP_CEIL:
            return std::ceil(a);
        case MC_OP_SIGN:
            return a > 0 ? 1.0f : a < 0 ? -1.0f : 0.0f;
        default:
            return std::nullopt;
    }
}

// The sign is taken from bit 31, so a narrower signed value must already be extended to the full
// word. 64 bits leave room for sums and signed products of two such values.
int64_t valueOf(McFormat format, uint32_t bits) {
    return format.isSigned ? int64_t{asInt(bits)} : int64_t{bits};
}

// `end` is one more than the largest value: 32768 for signed 16 bits, which gives -32768 to 32767,
// and 65536 for unsigned 16 bits, which gives 0 to 65535.
uint32_t clampTo(McFormat format, int64_t value) {
    const int64_t end = int64_t{1} << (format.width - format.isSigned);
    return static_cast<uint32_t>(std::clamp(value, format.isSigned ? -end : 0, end - 1));
}

// One channel of an operation on integers.
std::optional<uint32_t> intOp(uint32_t opcode, McFormat format, uint32_t a, uint32_t b,
                              uint32_t c) {
    const int64_t x = valueOf(format, a), y = valueOf(format, b), z = valueOf(format, c);
    // Multiplying as unsigned keeps the full 64 bits: an unsigned product can pass INT64_MAX, and
    // a signed one gets the same bits as in two's complement.
    const uint64_t product = static_cast<uint64_t>(x) * static_cast<uint64_t>(y);
    // An unsigned product above INT64_MAX would turn negative in clampTo() and come out as 0, so
    // it is cut to INT64_MAX first.
    const uint32_t clampedProduct = clampTo(
        format,
        format.isSigned ? x * y : static_cast<int64_t>(std::min<uint64_t>(product, INT64_MAX)));
    // The forms for the channels z and w compute the same.
    if (mcIsAny(opcode, MC_OP_IMULLO1, MC_OP_IMULLOSAT1, MC_OP_IMULHI1, MC_OP_IMADLO1,
                MC_OP_IMADLOSAT1, MC_OP_IMADHI1))
        --opcode;
    switch (opcode) {
        case MC_OP_ADD:
            return a + b;
        case MC_OP_CLAMP0_MAX:
            return std::min(std::max(x, z), y);
        case MC_OP_IADDSAT:
            return clampTo(format, x + y);
        case MC_OP_IMULLO0:
            return a * b;
        case MC_OP_IMULLOSAT0:
            return clampedProduct;
        case MC_OP_IMADLO0:
            return a * b + c;
        case MC_OP_IMADLOSAT0:
            // Saturates twice, first the product and then the sum. For signed 32 bits, 65536 *
            // 65536 - 1 becomes 0x7FFFFFFF - 1 = 0x7FFFFFFE.
            return clampTo(format, valueOf(format, clampedProduct) + z);
        case MC_OP_IMULHI0:
            return static_cast<uint32_t>(product >> format.width);
        case MC_OP_IMADHI0:
            return static_cast<uint32_t>(product >> format.width) + c;
        case MC_OP_IDIV0:
        case MC_OP_IMOD0:
            // Division by zero has no known result, so the caller decides what to do. The lowest
            // signed value divided by -1 is no problem, because x and y have 64 bits.
            if (b == 0) return std::nullopt;
            return static_cast<uint32_t>(opcode == MC_OP_IDIV0 ? x / y : x % y);
        case MC_OP_IABS:
            // The lowest 32-bit value has no positive counterpart and stays 0x80000000.
            return x < 0 ? 0 - a : a;
        case MC_OP_BIT_EXTRACT:
            // An empty field is 0 at any offset, and it must not reach widen() as a format of
            // width 0.
            if (c == 0) return 0;
            // b is checked first, because 32 - b would wrap around for a larger b and let bad
            // fields pass.
            if (b > 32 || c > 32 - b) return std::nullopt;
            return McFormat{false, format.isSigned, c}.widen(a >> b);
        default:
            return std::nullopt;
    }
}

uint32_t insertBits(uint32_t base, uint32_t bits, uint32_t offset, uint32_t count) {
    if (offset > 32 || count > 32 - offset) throw McError{"bits behind the word"};
    // The mask is built in 64 bits, since shifting a 32-bit 1 by a count of 32 is undefined.
    // Offset 8 and count 8 give 0xFF00, so putting 0 into 0xFFFFFFFF leaves 0xFFFF00FF.
    const uint64_t mask = ((uint64_t{1} << count) - 1) << offset;
    return static_cast<uint32_t>((base & ~mask) | (uint64_t{bits} << offset & mask));
}

// These only see bits, also those of floats.
std::optional<uint32_t> bitOp(const TZC_MC_DECODED_INST& inst, McFormat format, uint32_t a,
                              uint32_t b) {
    // `bits` drops what lies above the width, so that the extended sign of a narrow value is
    // neither counted nor rotated in.
    const uint32_t width = format.width, bits = McFormat{false, false, width}.widen(a);
    switch (inst.opcode) {
        case MC_OP_AND:
            return a & b;
        case MC_OP_OR:
            return a | b;
        case MC_OP_XOR:
            return a ^ b;
        case MC_OP_NOT:
            return ~a;
        case MC_OP_LSHIFT:
            return a << (b & 31);
        case MC_OP_RSHIFT:
            // A signed format shifts copies of the sign in from the left, an unsigned one zeros.
            return static_cast<uint32_t>(valueOf(format, a) >> (b & 31));
        case MC_OP_ROTATE:
            // Two copies side by side let the bits that leave at the top come back from the lower
            // copy: 0x80000001 rotated by 1 gives 3.
            return static_cast<uint32_t>((uint64_t{bits} << width | bits) << b % width >> width);
        case MC_OP_POPCOUNT:
            return std::popcount(bits);
        case MC_OP_LEADZERO:
            // Zero gives the full width.
            return width - std::bit_width(bits);
        case MC_OP_BYTE_REV:
            // The swap leaves the bytes of a narrow value at the top of the word: 0x1234 with 16
            // bits becomes 0x34120000 and is shifted down to 0x3412.
            return __builtin_bswap32(a) >> (32 - width);
        case MC_OP_BIT_REV: {
            uint32_t reversed = 0;
            for (uint32_t i = 0; i < width; ++i) reversed = reversed << 1 | (a >> i & 1);
            return reversed;
        }
        case MC_OP_EXTENDED:
            if (inst.subOpcode == MC_EXT_BIT_FINDLSB) return a ? std::countr_zero(a) : -1;
            if (inst.subOpcode != MC_EXT_BIT_FINDMSB) return std::nullopt;
            // For a negative value this looks for the highest 0 bit instead of the highest 1. Both
            // 0 and -1 have no such bit and give -1, while 8 gives 3.
            return std::bit_width(valueOf(format, a) < 0 ? ~a : a) - 1;
        default:
            return std::nullopt;
    }
}

// The operations of the unit that computes one value at a time.
std::optional<float> scalarOp(uint32_t opcode, float a, float b, bool anglesInPi) {
    // The argument counts in units of pi or of half pi. A quarter turn is therefore 0.5 with
    // `anglesInPi` and 1 without it.
    const double angle = a * std::numbers::pi * (anglesInPi ? 1.0 : 0.5);
    switch (opcode) {
        case MC_OP_RCP:
            return 1.0f / a;
        case MC_OP_RSQ:
            return 1.0f / std::sqrt(a);
        case MC_OP_SQRT:
            return std::sqrt(a);
        case MC_OP_EXP:
            return std::exp2(a);
        case MC_OP_LOG:
            return std::log2(a);
        case MC_OP_SIN:
            return static_cast<float>(std::sin(angle));
        case MC_OP_COS:
            return static_cast<float>(std::cos(angle));
        case MC_OP_DIV:
            return a / b;
        default:
            return std::nullopt;
    }
}

bool givesTwoFactors(uint32_t opcode) {
    return opcode == MC_OP_SIN || opcode == MC_OP_COS || opcode == MC_OP_LOG || opcode == MC_OP_DIV;
}

// 0 stands for every other operation, so compute() can use the size as its test too.
uint32_t dotProductSize(uint32_t opcode) {
    switch (opcode) {
        case MC_OP_DP2:
        case MC_OP_NORM_DP2:
            return 2;
        case MC_OP_DP3:
        case MC_OP_NORM_DP3:
            return 3;
        case MC_OP_DP4:
        case MC_OP_NORM_DP4:
            return 4;
        default:
            return 0;
    }
}

}  // namespace

// A subnormal result becomes zero with the same sign unless the instruction keeps denormals.
uint32_t resultBits(const TZC_MC_DECODED_INST& inst, float value) {
    const bool isLost = std::fpclassify(value) == FP_SUBNORMAL && !inst.control.denorm;
    return bitsOf(isLost ? std::copysign(0.0f, value) : value);
}

std::array<bool, 4> McRunner::condition() {
    const uint32_t condition = inst_.control.condition;
    std::array<bool, 4> results = {};
    // These conditions have no operands, so they must be settled before any source is read. All
    // four channels get the same answer.
    if (condition == MC_COND_ALWAYS || condition == MC_COND_HLP || condition == MC_COND_NOTHLP) {
        results.fill(condition == MC_COND_ALWAYS ||
                     machine_.isHelper == (condition == MC_COND_HLP));
        return results;
    }
    const bool joins = condition == MC_COND_ANYMSB || condition == MC_COND_ALLMSB;
    // `lane_` is moved to each lane in turn for the joined conditions. It has to be restored
    // below, because choose() uses it as its loop variable.
    const uint32_t lane = lane_;
    uint32_t count = 0;
    for (uint32_t i = 0; i < (joins ? laneCount() : 1); ++i) {
        lane_ = joins ? i : lane;
        const McChannels a = read(0);
        const McChannels b = _tzcMC_CondOperandCount(condition) > 1 ? read(1) : McChannels{};
        for (uint32_t channel = 0; channel < 4; ++channel) {
            const auto result = holds(condition, format(), a[channel], b[channel]);
            if (!result) throw McError{"a condition that is not known"};
            count += results[channel] = *result;
        }
    }
    lane_ = lane;
    // The answer covers all channels of all lanes: one hit is enough for ANYMSB, while ALLMSB
    // needs 4 * laneCount() of them.
    if (joins) results.fill(condition == MC_COND_ANYMSB ? count != 0 : count == 4 * laneCount());
    return results;
}

// Moves and choices.
void McRunner::choose() {
    // The sources of the condition come first and the values to move last. MC_OP_SELECT has two of
    // these, and the one for a true condition stands before the one for a false condition.
    const uint32_t opcode = inst_.opcode, last = inst_.sourceCount - 1;
    // Kept aside because the loop overwrites the mask in `inst_` for each partial write.
    const uint32_t writeMask = inst_.dest.writeMask;
    const bool joins = mcIsAny(inst_.control.condition, MC_COND_ANYMSB, MC_COND_ALLMSB);
    const uint32_t lanes = joins ? 1 : laneCount();
    for (; lane_ < lanes; ++lane_) {
        const auto chosen = condition();
        if (joins) inst_.control.pack = 1;  // of the tested source alone
        const uint32_t first = opcode == MC_OP_SELECT ? last - 1 : last;
        const bool isPlainMove = opcode == MC_OP_MOV && !inst_.control.condition;
        const McFormat yesFormat =
            opcode == MC_OP_SET || isPlainMove ? format() : formatOfCopy(first);
        const McFormat noFormat = opcode == MC_OP_SELECT ? formatOfCopy(last) : yesFormat;
        McChannels yes;
        // MC_OP_SET writes 1 in the form of its data type where the condition holds and 0
        // elsewhere, so it reads no value to move.
        yes.fill(format().isFloat ? bitsOf(1.0f) : 1);
        if (opcode != MC_OP_SET) yes = read(first, yesFormat);
        // Both values are read before the first write; otherwise a destination that is also the
        // second value would change too early.
        const McChannels no = opcode == MC_OP_SELECT ? read(last, noFormat) : McChannels{};

        uint32_t mask = 0;
        for (uint32_t channel = 0; channel < 4; ++channel) mask |= chosen[channel] << channel;
        // The channels are split between two writes. If x and z meet the condition and all four
        // are to be written, the first write has mask 0b0101 and the second 0b1010.
        inst_.dest.writeMask = writeMask & mask;
        write(yes, yesFormat);
        inst_.dest.writeMask = writeMask & ~mask;
        // A move leaves the channels that fail the condition as they were.
        if (opcode != MC_OP_MOV) write(no, noFormat);
    }
}

void McRunner::writeAddress() {
    const bool isB0 = inst_.opcode == MC_OP_EXTENDED;
    // The second source of movbix is always 0 in generated code.
    if (isB0 && (format().isFloat || read(1) != McChannels{})) {
        throw McError{"an operation that is not known"};
    }
    const bool isFloat = inst_.opcode == MC_OP_MOVAF;
    // MOVAF reads floats and truncates them below. The other operations take whole numbers, so a
    // float data type is replaced by kMcInt for the read.
    const McChannels value = read(0, isFloat ? kMcFloat : format().isFloat ? kMcInt : format());
    for (uint32_t channel = 0; channel < 4; ++channel) {
        if (!isWritten(channel)) continue;
        (isB0 ? machine_.b0 : machine_.a0)[channel] =
            isFloat ? floatToInt(asFloat(value[channel]), true) : value[channel];
    }
}

void McRunner::convert() {
    // The data type of the instruction describes one side of the conversion. The opcode, or a type
    // number in source 1, gives the other.
    McFormat from = format(), to = format();
    switch (inst_.opcode) {
        case MC_OP_I2F:
            to = kMcFloat;
            break;
        case MC_OP_F2I:
        case MC_OP_F2IRND:
            from = kMcFloat;
            break;
        case MC_OP_CONV:
            // Here source 1 names the type that is read, and the data type is that of the result.
            from = McFormat::of(read(1, kMcUint)[0]);
            if (inst_.control.destPacked || inst_.control.sourcePacked)
                throw McError{"packed components"};
            break;
        default:
            // Here the data type is that of the source, and the number of the result type sits
            // above the lowest four bits of source 1.
            to = McFormat::of(read(1, kMcUint)[0] / 16);
    }
    inst_.control.pack = 1;
    const bool rounds =
        inst_.opcode == MC_OP_F2IRND || inst_.control.rounding == MC_ROUND_NEAREST_EVEN;
    McChannels value = read(0, from);
    for (uint32_t& bits : value) {
        if (to.isFloat) {
            // From float to float the value stays as it was read; only the format passed to
            // write() differs.
            if (!from.isFloat) bits = bitsOf(static_cast<float>(valueOf(from, bits)));
            continue;
        }
        int64_t number = valueOf(from, bits);
        if (from.isFloat) {
            // std::nearbyint follows the current rounding mode, by default to the nearest even:
            // 2.5 gives 2 and 3.5 gives 4. Without `rounds`, floatToInt() cuts the fraction off.
            const float whole = rounds ? std::nearbyint(asFloat(bits)) : asFloat(bits);
            number = valueOf(to, floatToInt(whole, to.isSigned));
        }
        // floatToInt() has limited a float to 32 bits only. Saturation then applies the real
        // width, so 300.0 as unsigned 8 bits ends as 255.
        bits = inst_.control.saturate ? clampTo(to, number) : static_cast<uint32_t>(number);
    }
    // The limits of the integer type have been applied already, so write() must not find the flag
    // still set.
    if (!to.isFloat) inst_.control.saturate = 0;
    write(value, to);
}

// Source 1 has four bits for each component of the result, which name one of source 0; source 2 has
// a bit for each byte that is written.
void McRunner::shuffleBytes() {
    const uint32_t size = format().width / 8;
    if (size > 2) throw McError{"a data type that is not known"};
    const auto from = std::bit_cast<std::array<uint8_t, 16>>(read(0, kMcUint));
    const McChannels selectors = read(1, kMcUint);
    const uint32_t mask = read(2, kMcUint)[0];
    // Starts from the present destination, so that bytes outside the mask keep their values when
    // the register is written back.
    auto bytes = std::bit_cast<std::array<uint8_t, 16>>(temp(inst_.dest.reg, inst_.dest.relative));
    for (uint32_t byte = 0; byte < 16; ++byte) {
        if (!(mask >> byte & 1)) continue;
        const uint32_t component = byte / size;
        // Each selector word serves eight components. With 2-byte components, byte 5 is the upper
        // byte of component 2; if its selector is 3, it comes from byte 3 * 2 + 1 = 7.
        const uint32_t at =
            (selectors[component / 8] >> 4 * (component % 8) & 0xf) * size + byte % size;
        if (at >= 16) throw McError{"a component behind the register"};
        bytes[byte] = from[at];
    }
    write(std::bit_cast<McChannels>(bytes), kMcUint);
}

void McRunner::compute() {
    const uint32_t opcode = inst_.opcode;
    // A derivative that was supplied from outside wins. Without one, the operation goes on to
    // floatOp(), which derives it from the source value.
    if (derivative_ && mcIsAny(opcode, MC_OP_DSX, MC_OP_DSY)) return write(*derivative_);
    if (const uint32_t size = dotProductSize(opcode)) return dotProduct(size);
    // The arguments are dummies: the call only asks whether scalarOp() knows the opcode.
    if (scalarOp(opcode, 1, 1, false)) return computeScalar();
    if (opcode == MC_OP_ARC_TRIG) {
        const auto pair =
            evalArcTrig(read(2, kMcUint)[0], asFloat(read(0)[0]), asFloat(read(1)[0]));
        if (!pair) throw McError{"a mode that is not known"};
        McChannels value;
        value.fill(bitsOf((*pair)[1]));
        // The first value of the pair goes to the lowest written channel and the second to the
        // others. An empty mask would give 32, which the remainder turns into index 0.
        value[std::countr_zero(inst_.dest.writeMask) % 4] = bitsOf((*pair)[0]);
        return write(value);
    }

    McFormat type = format();
    // Tried with zeros just to learn whether the opcode is bitwise, so bitOp() must give a value
    // for zeros in every operation that it supports.
    const bool isBitwise = bitOp(inst_, type, 0, 0).has_value();
    // The 16 bits are then handled as an integer of that width and not as a number.
    if (isBitwise && type.width == 16) type.isFloat = false;
    const auto source = [&](uint32_t i) {
        return i < inst_.sourceCount ? read(i, type) : McChannels{};
    };
    const McChannels a = read(0, type), b = source(1), c = source(2);
    McChannels value = {};
    for (uint32_t i = 0; i < 4; ++i) {
        // Skipped channels cannot raise an error, so a zero divisor in a channel that is not
        // written does no harm.
        if (!isWritten(i)) continue;
        std::optional<uint32_t> bits;
        // Comes before the float branch, since bitwise operations may also carry a float data
        // type.
        if (isBitwise) {
            bits = bitOp(inst_, type, a[i], b[i]);
        } else if (type.isFloat) {
            const auto number = floatOp(inst_, asFloat(a[i]), asFloat(b[i]), asFloat(c[i]));
            if (number) bits = resultBits(inst_, *number);
        } else if (opcode == MC_OP_BIT_INSERT1) {
            // Each channel has its own field, with the offset in the low byte and the count above
            // it: 0x0804 means 8 bits from bit 4.
            bits = insertBits(a[i], b[i], c[i] & 0xff, c[i] >> 8);
        } else if (opcode == MC_OP_BIT_INSERT2) {
            // One field for all channels: x of the third source is the offset and y the count.
            bits = insertBits(a[i], b[i], c[0], c[1]);
        } else if (opcode == MC_OP_IADDSAT && inst_.sources[1].type != MC_SRC_IMMEDIATE &&
                   inst_.sources[1].negate) {
            // Negation wraps in 32 bits, so it is undone and the difference taken in 64 bits. For
            // unsigned 5 - 7, b arrives as 0xFFFFFFF9; 0 - b is 7 again and -2 is clamped to 0,
            // where a plain sum would give 0xFFFFFFFE.
            bits = clampTo(type, valueOf(type, a[i]) - valueOf(type, 0 - b[i]));  // a subtraction
        } else {
            bits = intOp(opcode, type, a[i], b[i], c[i]);
            // Packed components that nobody asked for are divided too.
            if (!bits && laneCount() > 1 && mcIsAny(opcode, MC_OP_IDIV0, MC_OP_IMOD0)) bits = 0;
        }
        if (!bits) throw McError{"an operation without a known result"};
        value[i] = *bits;
    }
    // These count the bits of their source.
    write(value, opcode == MC_OP_EXTENDED ? kMcInt : type);
}

void McRunner::dotProduct(uint32_t size) {
    if (!format().isFloat) throw McError{"a dot product of integers"};
    // Relies on the opcodes of the NORM forms following those of the plain ones. They use source 0
    // for both factors.
    const bool withItself = inst_.opcode >= MC_OP_NORM_DP2;
    const McChannels a = read(0), b = read(withItself ? 0 : 1);
    float sum = 0;
    for (uint32_t channel = 0; channel < size; ++channel) {
        sum += multiply(asFloat(a[channel]), asFloat(b[channel]), inst_.control.infX0To0);
    }
    McChannels value;
    value.fill(resultBits(inst_, sum));
    write(value);
}

void McRunner::computeScalar() {
    const bool newUnit = ztHW_HasFeature(&machine_.caps, TZC_HW_DIV_TRIG_PI);
    const bool hasFactors = newUnit && givesTwoFactors(inst_.opcode);
    if (!format().isFloat) throw McError{"an operation that is for floats"};
    // An operation that gives two factors needs exactly two channels to put them in; the others
    // need at least one.
    if (!inst_.dest.writeMask || (hasFactors && std::popcount(inst_.dest.writeMask) != 2)) {
        throw McError{"writes 2 channels, no more and no less"};
    }
    const McChannels a = read(0), b = inst_.sourceCount > 1 ? read(1) : McChannels{};
    const auto first = static_cast<uint32_t>(std::countr_zero(inst_.dest.writeMask));
    for (uint32_t channel = first; channel < 4; ++channel) {
        // One result serves all written channels, so their arguments must agree. They are compared
        // as bits, which lets equal NaNs pass.
        if (isWritten(channel) && (a[channel] != a[first] || b[channel] != b[first])) {
            throw McError{"two arguments for one result"};
        }
    }
    const float result = *scalarOp(inst_.opcode, asFloat(a[first]), asFloat(b[first]), newUnit);
    McChannels value;
    // Neither factor alone is the result, so that code which drops one is found out.
    value.fill(hasFactors ? bitsOf(2.0f) : resultBits(inst_, result));
    // The lowest written channel gets half the result and the other one 2, so their product is the
    // result: 6 / 2 gives 1.5 and 2.
    if (hasFactors) value[first] = bitsOf(result * 0.5f);
    write(value);
}
