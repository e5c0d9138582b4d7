// The statements of a random shader that compute something.
#include <algorithm>
#include <bit>
#include <cmath>

#include "bed/nur/random/code.h"
#include "nur/code/opcode_table.h"

using namespace tzc;

namespace {

constexpr char kChannels[] = "xyzw";

// For the mask 0b0101 the bit width is 3 and the result 2, the last channel a swizzle must spell
// out. The mask must not be empty, as 0 would wrap to 0xffffffff.
uint32_t highestChannel(uint32_t enable) {
    return static_cast<uint32_t>(std::bit_width(enable)) - 1;
}

// std::to_string prints six decimals. The cut keeps the point and three digits, which hold an
// eighth exactly: -3.875000 becomes -3.875.
std::string number(double value) {
    std::string text = std::to_string(value);
    text.resize(text.find('.') + 4);  // eighths
    return text;
}

}  // namespace

bool RandomCode::has(uint32_t opcode) const {
    const NUR_OpcodeInfo& info = opcodeInfo(opcode);
    return isHigh() ? info.inHighLevel : isLow() ? info.inLowLevel : info.inMiddleLevel;
}

// One roll runs through all the thresholds, so a kind that is switched off leaves its share to the
// next test that holds: without arrays a 5 becomes a memory access, if memory is on. Without
// floats everything from 35 on turns into integers, so the lines after that need not ask for
// floats again.
void RandomCode::writeStatement() {
    if (writeExtra()) return;
    if (chance(8)) return writeCopy();
    const uint32_t choice = below(100);
    if (choice < 8 && options_.arrays) return writeArrayAccess();
    if (choice < 16 && options_.memory) return writeMemoryAccess();
    if (choice < 22 && options_.aggregates && isHigh() && options_.floats) {
        return writeAggregateAccess();
    }
    if (choice < 35) return writeSelection();
    if (choice < 61 || !options_.floats) return writeIntegers();
    if (choice < 65) return writeConversion();
    if (choice < 72) return writeExactFloats();
    if (choice < 78) return writeVectorProduct();
    if (choice < 81 && isHigh()) return writeIntrinsic();
    writeFloats();
}

// ---------------------------------------------------------------- targets

RandomCode::Target RandomCode::newTarget(Kind kind, uint32_t size) {
    // The mask holds the lowest `size` channels, 0b111 for 3. The name enters values_ only in
    // finish, so operands picked in between cannot read a result that is not written yet.
    return {declareResult(typeName(kind, size)), kind, (1u << size) - 1, kNew};
}

RandomCode::Target RandomCode::chooseTarget(Kind kind, bool isScalar) {
    std::vector<size_t> variables;
    for (size_t i = 0; i < values_.size(); ++i) {
        if (values_[i].isWritable && values_[i].kind == kind) variables.push_back(i);
    }
    if (variables.empty() || chance(50)) return newTarget(kind, isScalar ? 1 : 1 + below(4));
    const size_t index = pick(variables);
    const uint32_t all = (1u << values_[index].size) - 1;
    uint32_t enable = all;
    // For three channels `all` is 7 and the roll gives 1 to 7, so a partial write has at least one
    // channel. A scalar target then replaces the mask by a single bit.
    if (options_.partialWrites && chance(40)) enable = 1 + below(all);
    if (isScalar) enable = 1u << below(values_[index].size);
    keep(values_[index], enable);
    return {values_[index].name, kind, enable, index};
}

// The type counts the written channels and the mask names them: 0b1010 gives a type of two
// channels and `.yw`. The same text also serves as a source where an instruction goes on with what
// the line before wrote.
std::string RandomCode::print(const Target& target) const {
    std::string text = typeName(target.kind, std::popcount(target.enable)) + " " + target.name;
    text += ".";
    for (uint32_t channel = 0; channel < 4; ++channel) {
        if (target.enable >> channel & 1) text += kChannels[channel];
    }
    return text;
}

void RandomCode::finish(const Target& target, double bound, bool isExact) {
    unread_[target.name] |= target.enable;
    if (target.variable != kNew) {
        Value& value = values_[target.variable];
        // A whole write replaces every channel, so the new bound stands alone. A partial one
        // leaves old channels behind: a value of four channels bounded by 64 stays at 64 when its
        // x gets something up to 2.
        const bool isWhole = target.enable + 1 == 1u << value.size;
        value.bound = isWhole ? bound : std::max(value.bound, bound);
        return;
    }
    const auto size = static_cast<uint32_t>(std::popcount(target.enable));
    // Only a new value takes `isExact` from here. It is not writable, so chooseTarget never picks
    // it and nothing inexact is written over it.
    values_.push_back({target.name, target.kind, size, false, bound, isExact});
}

// ---------------------------------------------------------------- sources

// Random channels, each where it is read.
std::string RandomCode::read(const Value& value, uint32_t enable, bool mayModify) {
    const auto count = static_cast<uint32_t>(std::popcount(enable));
    std::string text = typeName(value.kind, count) + " " + value.name;
    // Callers switch modifiers off where a sign would undo a range that was just made, as for
    // shift amounts and divisors.
    if (mayModify && options_.modifiers && value.kind != Kind::Uint && chance(12)) {
        text += pick(std::vector<const char*>{".neg", ".abs", ".abs.neg"});
    }
    text += ".";
    const bool isStraight = chance(60);
    uint32_t from = below(value.size);
    // Letters count by position, so channels that are not enabled need one too and repeat the
    // last. For the mask 0b1010, four channels and a straight read that starts from 2, the text is
    // `.zyyw`. Only the second and the last letter mark a channel as read; the others are filling.
    for (uint32_t channel = 0; channel <= highestChannel(enable); ++channel) {
        if (enable >> channel & 1) {
            from = isStraight ? std::min(channel, value.size - 1) : below(value.size);
            unread_[value.name] &= ~(1u << from);
        }
        text += kChannels[from];
    }
    return text;
}

// Gives one scalar for all channels, or a constructor with a component for each enabled channel
// and a swizzle that puts them in place. The rows of the table are indexed by `kind` and must keep
// the order of that enumeration.
std::string RandomCode::constant(Kind kind, uint32_t enable) {
    // Around the ends of what an immediate holds, and beyond.
    constexpr const char* kLarge[][8] = {
        {"0.1", "-0.3", "3.14159", "1.00001", "-2.7182", "0.001", "0.33333", "3.99999"},
        {"524287", "524288", "-524288", "-524289", "65536", "2147483647", "-2147483647", "1000003"},
        {"524288u", "1048575u", "1048576u", "65535u", "0x80000000", "0xffffffff", "0x12345678",
         "0xff00ff"},
    };
    const auto scalar = [&]() -> std::string {
        if (chance(12)) return pick(kLarge[static_cast<size_t>(kind)]);
        // Gives -32 to 32, hence floats from -4 to 4 in eighths. The large floats stay below 4
        // too, which is why readFloat may report 4 as the bound of any constant.
        const int value = static_cast<int>(below(65)) - 32;
        if (kind == Kind::Float) return number(value / 8.0);
        if (kind == Kind::Int) return std::to_string(value);
        return std::to_string(below(64)) + "u";
    };
    const auto count = static_cast<uint32_t>(std::popcount(enable));
    if (count == 1 || chance(30)) return scalar();
    std::string text = typeName(kind, count) + "(";
    for (uint32_t i = 0; i < count; ++i) text += (i ? ", " : "") + scalar();
    text += ").";
    // Steps to the next component only after an enabled channel: the mask 0b1010 gives `.xxyy`,
    // whose second and fourth letters fetch the two components. The test against `count` keeps the
    // last letter inside the constructor.
    for (uint32_t channel = 0, next = 0; channel <= highestChannel(enable); ++channel) {
        text += kChannels[next];
        if (enable >> channel & 1 && next + 1 < count) ++next;
    }
    return text;
}

// Needs at least one value of the kind. Results that nobody has read get a preference, so fewer
// are left over; otherwise the twelve newest are favoured, as values_ grows at its end. The
// reference points into values_ and may dangle after the next push_back, so it has to be used or
// copied before that.
const RandomCode::Value& RandomCode::pickValue(Kind kind) {
    std::vector<const Value*> fitting, unread;
    for (const Value& value : values_) {
        if (value.kind != kind) continue;
        fitting.push_back(&value);
        if (unread_[value.name] && !value.isWritable) unread.push_back(&value);
    }
    if (!unread.empty() && chance(40)) return *pick(unread);
    constexpr size_t kNear = 12;
    if (fitting.size() > kNear && chance(80)) fitting.erase(fitting.begin(), fitting.end() - kNear);
    return *pick(fitting);
}

std::string RandomCode::readInteger(Kind kind, uint32_t enable, bool mayBeConstant) {
    if (mayBeConstant && chance(20)) return constant(kind, enable);
    return read(pickValue(kind), enable);
}

// Makes an integer of known range for operands that do not allow every value: AND with 31 gives a
// shift amount from 0 to 31, OR with 4 a divisor other than zero. It is read without modifiers, as
// `.neg` would turn 31 into -31.
std::string RandomCode::readMasked(Kind kind, uint32_t enable, const char* opcode, uint32_t mask) {
    const Target masked = newTarget(kind, std::popcount(enable));
    const std::string from = readInteger(kind, masked.enable);
    emit(std::string(opcode) + " " + print(masked) + ", " + from + ", " + std::to_string(mask) +
         (kind == Kind::Uint ? "u" : ""));
    finish(masked);
    return read(values_.back(), enable, false);
}

// Returns a source whose magnitude is at most `limit`, and reports the bound that really holds,
// from which callers work out that of their result. A constant may reach 4, so for a smaller limit
// a value is taken instead and scaled if need be.
std::string RandomCode::readFloat(uint32_t enable, double limit, double* bound) {
    if (chance(15)) {
        *bound = 4;
        if (limit >= 4) return constant(Kind::Float, enable);
    }
    const Value value = pickValue(Kind::Float);
    *bound = value.bound;
    if (value.bound <= limit) return read(value, enable);

    // The largest power of two that brings the value within the limit: for a limit of 8 and a
    // bound of 48 the quotient is 0.167, the exponent -3, the factor 0.125 and the new bound 6. A
    // bound of 0 has already returned, so it never divides.
    const double factor = std::exp2(std::floor(std::log2(limit / value.bound)));
    const Target smaller = newTarget(Kind::Float, value.size);
    emit("MUL " + print(smaller) + ", " + read(value, smaller.enable) + ", " +
         std::to_string(factor));
    *bound = value.bound * factor;
    finish(smaller, *bound);
    return read(values_.back(), enable);
}

// Gives 1 to `limit`, for divisors, roots and reciprocals: a magnitude up to limit - 1 is raised
// by one. With a limit and a bound of 64 the factor is 0.5, and the result lies between 1 and 33.
// Modifiers stay off at the end, since `.neg` would leave that range.
std::string RandomCode::readFromOneOn(uint32_t enable, double limit, double* bound) {
    const Target larger = newTarget(Kind::Float, std::popcount(enable));
    const std::string from = readFloat(larger.enable, limit - 1, bound);
    *bound += 1;
    emit("ABS " + print(larger) + ", " + from);
    emit("ADD " + print(larger) + ", " + print(larger) + ", 1.0");
    finish(larger, *bound);
    return read(values_.back(), enable, false);
}

// Null when no exact float is small enough. The pointer leads into values_, so it too must be used
// before anything is added there.
const RandomCode::Value* RandomCode::findExact(double limit) {
    std::vector<const Value*> fitting;
    for (const Value& value : values_) {
        if (value.isExact && value.bound <= limit) fitting.push_back(&value);
    }
    return fitting.empty() ? nullptr : pick(fitting);
}

// `end` must be a power of two, since the AND alone makes the range: 8 gives the mask 7, which
// maps negative integers to 0 to 7 as well. The name is recorded without finish, and so not marked
// unread, because the caller uses it right away.
std::string RandomCode::indexBelow(uint32_t end) {
    const Target index = newTarget(Kind::Int, 1);
    emit("AND_BITWISE " + print(index) + ", " + readInteger(Kind::Int, 1) + ", " +
         std::to_string(end - 1));
    values_.push_back({index.name, Kind::Int, 1});
    return index.name;
}

// Returns the suffix of a test and its operands as text. A float takes part only if findExact
// offers one, as a slight difference in any other could turn the decision; failing that, integers
// are compared.
RandomCode::Condition RandomCode::condition(uint32_t enable, bool hasOneOperand) {
    constexpr const char* kTwo[] = {".gt", ".lt", ".ge", ".le", ".eq", ".ne"};
    constexpr const char* kOne[] = {".not", ".nz", ".gez", ".gz", ".lez", ".lz"};
    const bool isOne = hasOneOperand || chance(20);
    const std::string code = isOne ? pick(kOne) : pick(kTwo);
    const Value* exact = options_.floats && chance(40) ? findExact(kLimit) : nullptr;
    if (exact) {
        const std::string first = read(*exact, enable);
        if (isOne) return {code, first};
        const Value* second = chance(50) ? findExact(kLimit) : nullptr;
        return {code, first + ", " + (second ? read(*second, enable) : number(below(9) / 2.0))};
    }
    const Kind kind = chance(75) ? Kind::Int : Kind::Uint;
    const std::string first = readInteger(kind, enable, false);
    return {code, isOne ? first : first + ", " + readInteger(kind, enable)};
}

// ---------------------------------------------------------------- floats

void RandomCode::writeFloats() {
    // Each row caps its sources, and `bound` turns what they really reach into the bound of the
    // result. Two halves of kLimit add up to kLimit; two factors up to 8 multiply to 64, the range
    // that writeConversion also clamps to.
    struct Operation {
        uint32_t opcode;
        uint32_t sourceCount;
        double limits[3];                      // of the sources
        double (*bound)(const double* sizes);  // of the result
    };
    constexpr double kAll = kLimit;
    // Also holds for DIV and SQRT, because the divisor of the one and the source of the other are
    // at least 1: neither result can exceed the first source.
    constexpr auto kFirst = [](const double* size) { return size[0]; };
    constexpr auto kSum = [](const double* size) { return size[0] + size[1]; };
    constexpr auto kProduct = [](const double* size) { return size[0] * size[1]; };
    constexpr auto kMad = [](const double* size) { return size[0] * size[1] + size[2]; };
    constexpr auto kLarger = [](const double* size) { return std::max(size[0], size[1]); };
    // Holds for sine and cosine, and for RCP and RSQ because their sources start at 1, which puts
    // the results between 0 and 1.
    constexpr auto kOne = [](const double*) { return 1.0; };
    static constexpr Operation kOperations[] = {
        {NUR_OP_ADD, 2, {kAll / 2, kAll / 2}, kSum},
        {NUR_OP_ADD, 2, {kAll / 2, kAll / 2}, kSum},
        {NUR_OP_SUB, 2, {kAll / 2, kAll / 2}, kSum},
        {NUR_OP_MUL, 2, {8, 8}, kProduct},
        {NUR_OP_MUL, 2, {8, 8}, kProduct},
        {NUR_OP_MAD, 3, {4, 8, kAll / 2}, kMad},
        {NUR_OP_MOV, 1, {kAll}, kFirst},
        {NUR_OP_ABS, 1, {kAll}, kFirst},
        {NUR_OP_NEG, 1, {kAll}, kFirst},
        {NUR_OP_SAT, 1, {kAll}, kFirst},
        {NUR_OP_MAX, 2, {kAll, kAll}, kLarger},
        {NUR_OP_MIN, 2, {kAll, kAll}, kLarger},
        {NUR_OP_SIN, 1, {8}, kOne},
        {NUR_OP_COS, 1, {8}, kOne},
        {NUR_OP_RCP, 1, {kAll}, kOne},
        {NUR_OP_RSQ, 1, {kAll}, kOne},
        {NUR_OP_SQRT, 1, {kAll}, kFirst},
        {NUR_OP_DIV, 2, {kAll, kAll}, kFirst},
    };
    const Operation* operation = &pick(kOperations);
    while (!has(operation->opcode) || (operation->opcode == NUR_OP_DIV && !options_.divisions)) {
        operation = &pick(kOperations);
    }
    const bool isScalar =
        opcodeInfo(operation->opcode).flags & NUR_OPF_SCALAR && (isLow() || chance(50));
    // These are steep near zero, and known from one on.
    const bool needsOne = operation->opcode == NUR_OP_RCP || operation->opcode == NUR_OP_RSQ ||
                          operation->opcode == NUR_OP_SQRT;
    // Chosen before the sources, which need its mask. If it is a variable, they may still read its
    // old value.
    const Target target = chooseTarget(Kind::Float, isScalar);
    std::string sources;
    double sizes[3] = {};
    for (uint32_t i = 0; i < operation->sourceCount; ++i) {
        const double limit = operation->limits[i];
        const bool isDivisor = operation->opcode == NUR_OP_DIV && i == 1;
        sources += ", " + (needsOne || isDivisor ? readFromOneOn(target.enable, limit, &sizes[i])
                                                 : readFloat(target.enable, limit, &sizes[i]));
    }
    std::string dest = print(target);
    // The last point is the one before the mask, so `.x` becomes `.sat.x`. Clamping to 0 to 1
    // never makes a magnitude larger, so the bound below still holds.
    if (options_.modifiers && chance(6)) dest.insert(dest.rfind('.'), ".sat");
    emit(std::string(NUR_OpcodeNames[operation->opcode]) + " " + dest + sources);
    finish(target, operation->bound(sizes));
}

void RandomCode::writeVectorProduct() {
    constexpr uint32_t kProducts[] = {NUR_OP_DP2, NUR_OP_DP3, NUR_OP_DP4};
    const uint32_t size = 2 + below(3);
    const Target target = chooseTarget(Kind::Float, true);
    double a, b;
    const std::string first = readFloat((1u << size) - 1, 4, &a);
    const std::string second = readFloat((1u << size) - 1, 4, &b);
    // A constant may be a bare scalar such as `0.125`, which does not show the size of the vector.
    // The DP opcodes carry the size themselves, with size 2 at index 0.
    const bool isDot = has(NUR_OP_DOT) && first.starts_with("vec");
    emit(std::string(isDot ? "DOT" : NUR_OpcodeNames[kProducts[size - 2]]) + " " + print(target) +
         ", " + first + ", " + second);
    // A sum of `size` products: four channels with both sources at 4 reach 64.
    finish(target, size * a * b);
}

void RandomCode::writeIntrinsic() {
    const Target target = newTarget(Kind::Float, 1 + below(4));
    double a, b = 3, c;
    std::string line = "INTRINSIC " + target.name + ", ";
    const std::string first = readFloat(target.enable, 16, &a);
    if (chance(50)) {
        line += "clamp, [" + first + ", -2.0, 3.0]";
    } else {
        const std::string second = readFloat(target.enable, 16, &b);
        line += "mix, [" + first + ", " + second + ", " + readFloat(target.enable, 1, &c) + "]";
    }
    emit(line);
    // mix is a * (1 - c) + b * c with c between -1 and 1, so it reaches at most 2 * a + b, or 48
    // for two sources at 16. For clamp `b` is still 3, which covers its range from -2 to 3.
    finish(target, 2 * a + b);
}

// Results that may be rounded, compared and jumped by.
void RandomCode::writeExactFloats() {
    constexpr uint32_t kOpcodes[] = {NUR_OP_ADD,  NUR_OP_SUB,  NUR_OP_FLOOR, NUR_OP_CEIL,
                                     NUR_OP_FRAC, NUR_OP_SIGN, NUR_OP_MIN,   NUR_OP_MAX};
    const Value* first = findExact(kLimit / 2);
    // The same search with nothing added in between, so it succeeds whenever the first one does.
    // Halves of kLimit keep a sum of the two within it.
    const Value* second = findExact(kLimit / 2);
    const uint32_t size = 1 + below(4);
    // Starts a new chain of exact floats from an integer: 0 to 31 converts without rounding, and
    // later calls build on the result.
    if (!first || chance(30)) {
        const Target target = newTarget(Kind::Float, size);
        const std::string small = readMasked(Kind::Int, target.enable, "AND_BITWISE", 31);
        emit("CONVERT " + print(target) + ", " + small);
        return finish(target, 31, true);
    }
    const uint32_t opcode = pick(kOpcodes);
    const Target target = newTarget(Kind::Float, size);
    std::string line = std::string(NUR_OpcodeNames[opcode]) + " " + print(target) + ", " +
                       read(*first, target.enable);
    const bool hasTwo = opcodeInfo(opcode).sourceCount == 2;
    if (hasTwo) line += ", " + read(*second, target.enable);
    emit(line);
    // FLOOR, CEIL, FRAC and SIGN end at most 1 beyond the size of their source, as when -2.5 is
    // floored to -3.
    finish(target, first->bound + (hasTwo ? second->bound : 1), true);
}

// ---------------------------------------------------------------- copies

// Its variable changes before anybody reads it, so that one cannot stand for the other.
void RandomCode::writeCopy() {
    std::vector<size_t> variables;
    for (size_t i = 0; i < values_.size(); ++i) {
        if (values_[i].isWritable) variables.push_back(i);
    }
    const size_t index = pick(variables);
    // A copy of the record, so that reading an integer as unsigned leaves the variable's own kind
    // alone. The index stays good when finish adds to values_, where a reference might not.
    Value variable = values_[index];
    if (variable.kind == Kind::Int && chance(30)) variable.kind = Kind::Uint;
    const Target copy = newTarget(variable.kind, 1 + below(4));
    emit("MOV " + print(copy) + ", " + read(variable, copy.enable, false));
    finish(copy, variable.bound);
    if (chance(30)) return;
    const uint32_t all = (1u << variable.size) - 1;
    // Put together by hand, because chooseTarget could pick another variable or a new value.
    const Target changed = {variable.name, values_[index].kind,
                            options_.partialWrites ? 1 + below(all) : all, index};
    keep(values_[index], changed.enable);
    double bound = 0;
    const std::string from = changed.kind == Kind::Float
                                 ? readFloat(changed.enable, kLimit, &bound)
                                 : readInteger(changed.kind, changed.enable);
    emit("MOV " + print(changed) + ", " + from);
    finish(changed, bound);
}

// ---------------------------------------------------------------- integers

void RandomCode::writeIntegers() {
    constexpr uint32_t kOpcodes[] = {
        NUR_OP_ADD,         NUR_OP_ADD,         NUR_OP_SUB,         NUR_OP_MUL,
        NUR_OP_MAD,         NUR_OP_MOV,         NUR_OP_MAX,         NUR_OP_MIN,
        NUR_OP_AND_BITWISE, NUR_OP_OR_BITWISE,  NUR_OP_XOR_BITWISE, NUR_OP_NOT_BITWISE,
        NUR_OP_LSHIFT,      NUR_OP_RSHIFT,      NUR_OP_ABS,         NUR_OP_NEG,
        NUR_OP_SIGN,        NUR_OP_DIV,         NUR_OP_MOD,         NUR_OP_BITEXTRACT,
        NUR_OP_POPCOUNT,    NUR_OP_LOGICAL_NOT, NUR_OP_CONVERT,     NUR_OP_ADDSAT,
    };
    uint32_t opcode = pick(kOpcodes);
    while (!has(opcode)) opcode = pick(kOpcodes);
    const Kind kind = chance(75) ? Kind::Int : Kind::Uint;
    const Target target = chooseTarget(kind, isLow() && opcodeInfo(opcode).flags & NUR_OPF_SCALAR);
    std::string line = std::string(NUR_OpcodeNames[opcode]) + " " + print(target);
    const std::string unit = kind == Kind::Uint ? "u" : "";
    // The source of a CONVERT is of the other kind, so that the type really changes; everything
    // else reads the kind of its target.
    if (opcode == NUR_OP_CONVERT) {
        const Kind other = kind == Kind::Int ? Kind::Uint : Kind::Int;
        line += ", " + readInteger(other, target.enable);
    } else {
        line += ", " + readInteger(kind, target.enable);
        // What a shift, a division or a choice of bits does is known for these alone.
        const bool shifts = opcode == NUR_OP_LSHIFT || opcode == NUR_OP_RSHIFT;
        const bool divides = opcode == NUR_OP_DIV || opcode == NUR_OP_MOD;
        if (opcode == NUR_OP_BITEXTRACT) {
            // Starts at bit 0 to 15 and takes 1 to 16 bits, so the field ends within the word: at
            // most 15 + 16 = 31.
            line += ", " + std::to_string(below(16)) + unit + ", " + std::to_string(1 + below(16)) +
                    unit;
        } else if (shifts && chance(50)) {
            line += ", " + readMasked(kind, target.enable, "AND_BITWISE", 31);
        } else if (divides && options_.divisions && chance(50)) {
            line += ", " + readMasked(kind, target.enable, "OR_BITWISE", 1u << below(4));
        } else if (shifts || divides) {
            // 1 to 9 suits both, being neither a shift by 32 or more nor a division by zero.
            line += ", " + std::to_string(1 + below(9)) + unit;
        } else {
            for (uint32_t i = 1; i < opcodeInfo(opcode).sourceCount; ++i) {
                line += ", " + readInteger(kind, target.enable);
            }
        }
    }
    emit(line);
    finish(target);
}

// Between floats and integers, in both directions.
void RandomCode::writeConversion() {
    const Kind kind = chance(60) ? Kind::Int : Kind::Uint;
    // Rounding to an integer needs an exact float: 2.9999 and 3.0 are close, but cut off they give
    // 2 and 3.
    const Value* exact = findExact(kLimit);
    if (chance(40)) {
        // Any integer may come in, and a large one is rounded, as 2147483647 has no exact float.
        // Clamping to -64 to 64 removes that difference, and integers within the range convert
        // exactly, so the result counts as exact. `large` is never passed to finish, so no other
        // statement reads it.
        const Target large = newTarget(Kind::Float, 1 + below(4));
        emit("CONVERT " + print(large) + ", " + readInteger(kind, large.enable));
        const Target target = newTarget(Kind::Float, std::popcount(large.enable));
        emit("MIN " + print(large) + ", " + print(large) + ", 64.0");
        emit("MAX " + print(target) + ", " + print(large) + ", -64.0");
        return finish(target, kLimit, true);
    }
    const Value from = *exact;
    const Target target = chooseTarget(kind);
    std::string source = read(from, target.enable, kind == Kind::Int);
    // A negative float has no defined unsigned value. So the magnitude is taken first, and read
    // without modifiers that could make it negative again.
    if (kind == Kind::Uint) {
        const Target positive = newTarget(Kind::Float, from.size);
        emit("ABS " + print(positive) + ", " + from.name);
        source = read({positive.name, Kind::Float, from.size}, target.enable, false);
    }
    // Lowering takes the last two apart.
    constexpr const char* kRoundings[] = {"", "", ".rtz", ".rte", ".rtp", ".rtn"};
    std::string dest = print(target);
    // The suffix goes before the mask, so `.x` becomes `.rtz.x`. The low level draws from the
    // first four entries alone, two of which are empty.
    dest.insert(dest.rfind('.'), kRoundings[below(isLow() ? 4 : 6)]);
    emit("CONVERT " + dest + ", " + source);
    finish(target);
}

// ---------------------------------------------------------------- choices

void RandomCode::writeSelection() {
    const Kind kind = options_.floats && chance(50) ? Kind::Float : Kind::Int;
    const Target target = chooseTarget(kind);
    double bounds[2] = {};
    const auto value = [&](uint32_t i) {
        return kind == Kind::Float ? readFloat(target.enable, kLimit, &bounds[i])
                                   : readInteger(kind, target.enable);
    };
    const std::string first = value(0), second = value(1);
    const double bound = std::max(bounds[0], bounds[1]);
    const uint32_t choice = below(3);
    // CMOV leaves the old channels where the test fails, so it needs a variable as its target, and
    // the bound has to cover the old value even if all channels are named. A test with one operand
    // goes on to the CSELECT at the end.
    if (choice == 0 && target.variable != kNew) {
        const Condition test = condition(target.enable, false);
        const bool hasTwo = test.operands.find(", ") != std::string::npos;
        if (hasTwo) {
            emit("CMOV" + test.code + " " + print(target) + ", " + test.operands + ", " + first);
            return finish({target.name, kind, target.enable, target.variable},
                          std::max(bound, values_[target.variable].bound));
        }
    }
    if (choice == 1) {
        const auto count = static_cast<uint32_t>(std::popcount(target.enable));
        const std::string type = count == 1 ? "bool" : "bvec" + std::to_string(count);
        const std::string mask = declareResult(type);
        const Condition test = condition((1u << count) - 1, false);
        // The mask has one component for each written channel and is named without a swizzle, so
        // these must be the lowest channels: 0b0011 passes, as 3 + 1 = 1 << 2, while 0b0101 goes
        // on to the CSELECT below.
        const bool isPlain = target.enable + 1 == 1u << count;
        if (isPlain) {
            emit("COMPARE" + test.code + " " + mask + ", " + test.operands);
            emit("CSELECT.selmsb " + print(target) + ", " + mask + ", " + first + ", " + second);
            return finish(target, bound);
        }
    }
    const Condition test = condition(target.enable, true);
    emit("CSELECT" + test.code + " " + print(target) + ", " + test.operands + ", " + first + ", " +
         second);
    finish(target, bound);
}

// ---------------------------------------------------------------- arrays, memory, aggregates

void RandomCode::writeArrayAccess() {
    const bool isFloat = options_.floats && chance(50);
    const Kind kind = isFloat ? Kind::Float : Kind::Int;
    // `fa` is used as 4 elements of four channels, `ia` as 8 of two. Reads report kLimit as their
    // bound, so `data` has to hold writes to the same limit.
    const Value element = {isFloat ? "fa" : "ia", kind, isFloat ? 4u : 2u, true, kLimit};
    const uint32_t length = isFloat ? 4 : 8;
    const bool isWrite = chance(50);
    const Target target =
        isWrite ? Target{element.name, kind, (1u << element.size) - 1, kNew} : chooseTarget(kind);
    double bound;
    const auto data = [&] {
        return isFloat ? readFloat(target.enable, kLimit, &bound)
                       : readInteger(kind, target.enable);
    };
    const bool isConstant = chance(40);
    // With a constant index, or any index at the high level, the element is named like a value,
    // such as `fa[2]`, and a MOV does the access. Otherwise LDARR and STARR take the index as an
    // operand.
    if (isConstant || isHigh()) {
        std::string index = std::to_string(below(length));
        if (!isConstant) index = indexBelow(length) + ".x";
        Value part = element;
        part.name += "[" + index + "]";
        if (isWrite) {
            const std::string from = data();
            emit("MOV " + print({part.name, kind, target.enable, kNew}) + ", " + from);
            return;
        }
        emit("MOV " + print(target) + ", " + read(part, target.enable));
        return finish(target, kLimit);
    }
    std::string index = indexBelow(length);
    // At this level the index goes through an address register, which MOVA fills before the
    // access.
    if (isLow()) {
        const std::string address = "a" + std::to_string(lastResult_++);
        declarations_ += "int addr_reg " + address + ";\n";
        emit("MOVA " + address + ", " + index);
        index = address;
    }
    if (isWrite) {
        const std::string from = data();
        emit("STARR " + print(target) + ", " + index + ", " + from);
        return;
    }
    emit("LDARR " + print(target) + ", " + read(element, target.enable, false) + ", " + index);
    finish(target, kLimit);
}

void RandomCode::writeMemoryAccess() {
    const bool isFloat = options_.floats && chance(50);
    const Kind kind = isFloat ? Kind::Float : Kind::Int;
    const bool isWrite = chance(50) && !options_.workGroup;
    const uint32_t size = 1 + below(4);
    // Floats stray to below the block, and integers to behind it.
    const bool strays = options_.strays && chance(50);
    // An access stays within a row of 16 bytes: three channels start at 0 or 4, and 4 + 12 = 16.
    // Without strays floats keep to bytes 0 to 63 and integers to 64 to 127, so neither is read as
    // the other. With strays -64u wraps around, and rows 4 to 7 bring floats back to 0 to 63.
    const uint32_t inside = 4 * below(5 - size) + (!isFloat ? 64u : strays ? -64u : 0u);
    const uint32_t rows = strays ? 8 : 4;
    std::string offset = std::to_string(inside + 16 * below(rows)) + "u";
    if (chance(50)) {
        const Target sum = newTarget(Kind::Uint, 1);
        // The same offset, computed by the shader, for which `rows` must be a power of two: 13 & 3
        // is row 1, the shift makes it 16, and with 68 for `inside` the offset is 84.
        emit("AND_BITWISE " + print(sum) + ", " + readInteger(Kind::Uint, 1) + ", " +
             std::to_string(rows - 1) + "u");
        emit("LSHIFT " + print(sum) + ", " + print(sum) + ", 4u");
        emit("ADD " + print(sum) + ", " + print(sum) + ", " + std::to_string(inside) + "u");
        values_.push_back({sum.name, Kind::Uint, 1});
        offset = sum.name;
    }
    const std::string data = copyOf("data");
    const std::string base = isHigh() ? data : "uvec2 " + data + "_BaseAddr.xxxx";
    const Target result = newTarget(kind, size);
    if (!isWrite) {
        const bool isGiven = chance(30);
        const std::string given = copyOf("given") + (isHigh() ? "" : "_BaseAddr");
        emit("LOAD " + print(result) + ", " + (isGiven ? given : base) + ", " + offset);
        return finish(result, kLimit);
    }
    if (!isFloat && options_.atomics && chance(30)) {
        constexpr const char* kAtomics[] = {"ATOMADD", "ATOMXCHG", "ATOMMIN", "ATOMMAX",
                                            "ATOMOR",  "ATOMAND",  "ATOMXOR"};
        const Target old = newTarget(kind, 1);
        const Target operand = newTarget(kind, 1);
        // The operand is never passed to finish, so later statements can pick the old value but
        // not this one.
        emit("MOV " + print(operand) + ", " + readInteger(kind, 1));
        emit(std::string(pick(kAtomics)) + " " + print(old) + ", " + base + ", " + offset + ", " +
             print(operand));
        return finish(old);
    }
    // What is stored is a value of its own, and nobody reads the destination.
    double bound = 0;
    // Floats are held to kLimit here, because a LOAD reports that as its bound.
    emit("MOV " + print(result) + ", " +
         (isFloat ? readFloat(result.enable, kLimit, &bound) : readInteger(kind, result.enable)));
    emit("STORE " + print(newTarget(kind, size)) + ", " + base + ", " + offset + ", " +
         result.name);
    finish(result, bound);
    // The STORE has just read it, so it does not count as left over, though later statements may
    // still pick it.
    unread_[result.name] = 0;
}

void RandomCode::writeAggregateAccess() {
    double bound;
    const std::string column = "[" + std::to_string(below(3)) + "]";
    // Pairs and matrices are not in values_, so no bound is recorded for them and the cases have
    // to agree: what goes into a pair stays within kLimit, which case 4 reports for its reads.
    switch (below(8)) {
        case 0:
            emit("MOV otherPair, pair");
            return;
        case 1:
            emit("MOV pair, otherPair");
            return;
        case 2: {
            const std::string from = readFloat(0xf, kLimit, &bound);
            emit("MOV vec4 pair[0], " + from);
            return;
        }
        case 3: {
            const std::string from = readFloat(0x1, kLimit, &bound);
            emit("MOV float otherPair[" + std::to_string(1 + below(3)) + "], " + from);
            return;
        }
        case 4: {
            const Target target = newTarget(Kind::Float, 1);
            emit("MOV " + target.name + ", float pair[" + std::to_string(1 + below(3)) + "]");
            return finish(target, kLimit);
        }
        case 5: {
            // Entries are held to 1, which the product in the last case counts on. Copying or
            // halving a matrix keeps to that.
            const std::string from = readFloat(0x7, 1, &bound);
            emit("MOV matrix" + column + ", " + from);
            return;
        }
        case 6:
            emit(chance(50) ? "MOV otherMatrix, matrix" : "MUL otherMatrix, matrix, 0.5");
            return;
        default: {
            const std::string vector = newTarget(Kind::Float, 3).name;
            const std::string from = readFloat(0x7, 8, &bound);
            emit("MOV " + vector + ", " + from);
            const Target target = newTarget(Kind::Float, 3);
            const std::string name = chance(50) ? "matrix" : "otherMatrix";
            emit("MUL " + target.name + ", " +
                 (chance(50) ? name + ", " + vector : vector + ", " + name));
            // Each channel sums three products of an entry up to 1 and a channel up to `bound`, so
            // with 8 it reaches 24.
            return finish(target, 3 * bound);
        }
    }
}
