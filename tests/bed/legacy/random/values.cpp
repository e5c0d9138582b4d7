// Random expressions. Each float carries a bound, so that none grows until rounding shows.
#include <algorithm>
#include <cmath>

#include "bed/legacy/random/writer.h"

using Value = RandomLegacyWriter::Value;
using Names = std::vector<std::string>;

// Instructions get into the text through here, and the count that block() works with grows here.
// Labels and braces are added to code_ directly and do not count. The expressions below write
// their steps this way and hand back a Value that names where the outcome lies, which components
// are set and how large it may be.
void RandomLegacyWriter::line(const std::string& opcode, const Names& operands) {
    code_ += "    " + opcode;
    for (const std::string& operand : operands)
        code_ += (&operand == &operands[0] ? " " : ", ") + operand;
    code_ += "\n";
    ++instCount_;
}

// A partial mask is drawn from 1 to 15, so it is never empty; read() would not end on an empty
// one.
uint32_t RandomLegacyWriter::someComponents() {
    return options_.partialWrites && oneIn(2) ? 1 + below(15) : 0xf;
}

// The number runs on across formats: after t4 comes i5, not i4, so two new temps never share a
// register. The precision is part of the name and goes along wherever it is used. Integers get
// none, and booleans are short unless all is high precision.
Value RandomLegacyWriter::newTemp(char format, uint32_t components) {
    const bool isShort = (format == 'b' && options_.precisions) || (format == 't' && isMedium());
    const std::string precision = isShort ? ".mp" : "";
    return {format + std::to_string(tempCount_++) + precision, components};
}

// Draws only when precisions are mixed; the other two settings use up no random number here.
bool RandomLegacyWriter::isMedium() {
    return options_.precisions == RandomLegacyOptions::kMediumPrecision ||
           (options_.precisions == RandomLegacyOptions::kMixedPrecisions && oneIn(2));
}

// Takes no draw, unlike isMedium(), which is why the uniforms come out alike for each seed.
std::string RandomLegacyWriter::uniformPrecision(bool isMixedOne) const {
    const bool isMedium = options_.precisions == RandomLegacyOptions::kMediumPrecision ||
                          (options_.precisions && isMixedOne);
    return isMedium ? "mediump " : "";
}

// As a target: mask 0x5 gives "t4.xz", and a full mask the bare name.
std::string RandomLegacyWriter::written(const Value& value) {
    std::string text = value.name + (value.components == 0xf ? "" : ".");
    for (uint32_t i = 0; i < 4 && value.components != 0xf; ++i)
        if (value.components >> i & 1) text += "xyzw"[i];
    return text;
}

// As a source: letters are drawn until enough of them are in the mask, so one that was not written
// is never read. Mask 0x5 may give "t4.xzzx", or "t4.z" as a scalar. Some full values stay bare,
// and constants have no components to choose from.
std::string RandomLegacyWriter::read(const Value& value, bool isScalar) {
    if (value.isConstant || (value.components == 0xf && !isScalar && oneIn(3))) return value.name;
    std::string text = value.name + ".";
    for (uint32_t count = isScalar || oneIn(4) ? 1 : 4; count;) {
        const uint32_t component = below(4);
        if (!(value.components >> component & 1)) continue;
        text += "xyzw"[component];
        --count;
    }
    return text;
}

// Signs and bars leave the magnitude alone, so the bound still holds. With both, the minus stands
// outside, as in "-|t4.x|".
std::string RandomLegacyWriter::modified(const Value& value) {
    std::string text = read(value);
    if (!options_.modifiers || value.isConstant) return text;
    if (oneIn(8)) text = "|" + text + "|";
    return oneIn(8) ? "-" + text : text;
}

// Braces around the sources keep the order in which they are drawn.
Value RandomLegacyWriter::emit(const std::string& opcode, char format, const Names& sources,
                               float bound, uint32_t components) {
    // The target is always a new temp, so it cannot be among its own sources. A mask of 0 asks for
    // a random one; opcodes that need certain components pass theirs.
    Value result = newTemp(format, components ? components : someComponents());
    result.bound = bound;
    Names operands = sources;
    operands.insert(operands.begin(), written(result));
    line(opcode, operands);
    return result;
}

// ---------------------------------------------------------------- floats

Value RandomLegacyWriter::floatConstant() {
    // Often 0 or 1, else quarters from -4 to 4: a draw of 1 gives -15 / 4 = -3.75. Quarters are
    // exact in binary and fit the six decimals that to_string prints. The cast comes first because
    // the unsigned draw would wrap below 16.
    const float value = oneIn(3) ? below(2) : (static_cast<int>(below(33)) - 16) / 4.0f;
    return {std::to_string(value), 0xf, std::fabs(value), true, true};
}

// A float that does not come from rounded arithmetic: an input, a uniform or a small integer.
// Tests, steps, texture levels and conversions to integers take their floats from here, and the
// float variables are left out for that reason.
Value RandomLegacyWriter::exactFloat() {
    constexpr float kInputBound = 5;
    if (options_.integers && oneIn(6)) {
        // The mask leaves 0 to 7, which a float holds exactly and which gives the bound 7 below.
        const Value small = emit("AND_BITWISE", 'i', {read(intLeaf()), "7"});
        Value converted = emit("I2F", 't', {read(small)}, 7);
        converted.isExact = true;
        return converted;
    }
    if (options_.copies > 1 && options_.memory && oneIn(6)) {
        const std::string block = "given" + std::to_string(below(options_.copies));
        // Offsets 0 and 16 are the two float4 of the block.
        Value loaded = emit("LOAD", 't', {block, std::to_string(16 * below(2))}, kInputBound, 0xf);
        loaded.isExact = true;
        return loaded;
    }
    // A later pick replaces an earlier one. If that one had computed an index, its instructions
    // stay behind as code that nobody reads.
    std::string name;
    if (oneIn(6)) name = "matrix[" + std::to_string(below(4)) + "]";
    if (options_.arrays && oneIn(6)) name = "table" + index(4);
    // Each element of s holds two float4, so from s[0].b a step of 2 leads to s[1].b.
    if (options_.arrays && oneIn(12)) name = oneIn(2) ? "\"s[1].a\"" : "\"s[0].b\"" + index(2, 2);
    if (!name.empty()) return {name, 0xf, kInputBound, true};
    return oneOf(floatInputs_);
}

Value RandomLegacyWriter::floatLeaf() {
    if (floats_.empty() || oneIn(3)) return oneIn(3) ? floatConstant() : exactFloat();
    // Elements are bounded like variables, since statements fill both in the same way.
    if (options_.arrays && oneIn(6)) return {"array" + index(4), 0xf, kVariableBound};
    return oneOf(floats_);
}

// Scales a value down until its bound fits; one that fits comes back as it is, without an
// instruction, and may thus be a variable itself. A bound of 20 against 4 is 5 times too large, so
// the factor is 1/8 and the new bound 2.5.
Value RandomLegacyWriter::bounded(const Value& value, float bound) {
    if (value.bound <= bound) return value;
    // At most 1/64 at a time, as 0.015625 is still exact with six decimals and 1/128 is not. What
    // is larger takes another round: 1000 against 2 goes to about 15.6, then by 1/8 to about 1.95.
    const float factor = std::exp2(-std::min(std::ceil(std::log2(value.bound / bound)), 6.0f));
    return bounded(emit("MUL", 't', {read(value), std::to_string(factor)}, value.bound * factor),
                   bound);
}

// Builds the tree from the leaves up, each level one less deep, down to a leaf at 0. Half of the
// draws give plain arithmetic, and a texel that is not possible becomes a simple move.
Value RandomLegacyWriter::floatValue(uint32_t depth) {
    if (!depth) return floatLeaf();
    switch (below(10)) {
        case 0:
            return smoothFunction(depth - 1);
        case 1:
            return vectorFunction(depth - 1);
        case 2:
            return stepFunction(depth - 1);
        case 3:
            if (options_.textures && !storesResults()) return texel(depth - 1);
            [[fallthrough]];
        case 4: {
            const Value a = floatValue(depth - 1);
            const bool saturates = options_.modifiers && oneIn(4);
            const std::string opcode = oneOf(Names{"MOV", "MOV", "ABS", "NEG", "SAT"});
            // None of these makes a magnitude larger, so the bound passes through.
            return emit(opcode + (saturates ? ".SAT" : ""), 't', {modified(a)}, a.bound);
        }
        default:
            break;
    }
    const Value a = bounded(floatValue(depth - 1), kVariableBound);
    const std::string opcode = oneOf(Names{"ADD", "ADD", "SUB", "MUL", "MUL", "MAX", "MIN"});
    // The opcode is drawn first because the limit depends on it: a factor of at most 2 lets a
    // product grow to twice kVariableBound. For sums, and for MAX and MIN as well, adding both
    // bounds is enough.
    const Value b = bounded(floatValue(below(depth)), opcode == "MUL" ? 2 : kVariableBound);
    const float bound = opcode == "MUL" ? a.bound * b.bound : a.bound + b.bound;
    return emit(opcode, 't', {modified(a), modified(b)}, bound);
}

Value RandomLegacyWriter::smoothFunction(uint32_t depth) {
    const Value a = bounded(floatValue(depth), 2);
    if (oneIn(2)) return emit(oneOf(Names{"SIN", "COS", "EXP"}), 't', {modified(a)}, 4);
    // The magnitude plus 1 lies between 1 and 3, which keeps the functions below away from zero
    // and negative arguments. It also explains their bounds: the root of 3 is about 1.73, and 3 to
    // the power 1.5 about 5.2.
    const Value size = emit("ABS", 't', {read(a)});
    const Value positive = emit("ADD", 't', {read(size), "1.0"});
    if (!oneIn(3)) return emit(oneOf(Names{"RCP", "RSQ", "SQRT", "LOG"}), 't', {read(positive)}, 2);
    if (oneIn(2) || !options_.divisions) return emit("POW", 't', {read(positive), "1.5"}, 6);
    const Value dividend = floatLeaf();
    // The divisor is at least 1, so the quotient is no larger than the dividend.
    return emit("DIV", 't', {read(dividend), read(positive)}, dividend.bound);
}

Value RandomLegacyWriter::vectorFunction(uint32_t depth) {
    const Value a = bounded(floatValue(depth), 4);
    if (oneIn(5)) {
        // From -4 to 4 it moves to 1 to 9, so the vector to normalize never has length zero.
        const Value away = emit("ADD", 't', {read(a), "5.0"});
        return emit("NORM", 't', {read(away)}, 1, oneOf<uint32_t>({0x3, 0x7, 0xf}));
    }
    const Value b = bounded(floatLeaf(), 2);
    const bool crosses = oneIn(4);
    const std::string opcode = crosses ? "CROSS" : oneOf(Names{"DP2", "DP3", "DP4"});
    // A dot product adds up to four products: 4 * 4 * 2 = 32 at most. A cross product adds two and
    // so stays below, and sets only x, y and z.
    return emit(opcode, 't', {read(a), read(b)}, 4 * a.bound * b.bound, crosses ? 0x7 : 0);
}

// These jump where their argument crosses a limit, and a tiny difference there would become a
// large one. So what decides is exact; the two values that select() chooses between may be any.
Value RandomLegacyWriter::stepFunction(uint32_t depth) {
    if (oneIn(3)) {
        const Value x = floatValue(depth);
        return select('t', x, floatLeaf());
    }
    const Value a = exactFloat();
    const Value b = oneIn(2) ? floatConstant() : exactFloat();
    // Rounding up or down can add up to 1 to the magnitude.
    Value result =
        oneIn(2) ? emit(oneOf(Names{"FLOOR", "CEIL", "FRAC", "SIGN"}), 't', {read(a)}, a.bound + 1)
                 : [&] {
                       const std::string opcode =
                           oneOf(Names{"STEP", "SET.L", "SET.GE", "SET.EQ", "SET.NE"});
                       return emit(opcode, 't', {read(a), read(b)}, 1);
                   }();
    result.isExact = true;
    return result;
}

// As front ends keep the outcome of a comparison.
Value RandomLegacyWriter::boolean() {
    const Value a = exactFloat();
    const Value b = oneIn(2) ? floatConstant() : exactFloat();
    return emit(oneOf(Names{"SET.L", "SET.GE", "SET.EQ", "SET.NE"}), 'b', {read(a), read(b)});
}

// Makes a choice of two writes to one temp under opposite conditions. Both use the same mask, so
// each component is set by exactly one of them.
Value RandomLegacyWriter::select(char format, const Value& x, const Value& y) {
    const bool testsBool = options_.precisions && format == 't' && oneIn(2);
    const bool testsInteger = !testsBool && (format == 'i' || (options_.integers && oneIn(2)));
    // The operand is kept as text because a second read() could draw other components, and then a
    // component might be written twice or not at all.
    const std::string tested =
        read(testsBool      ? boolean()
             : testsInteger ? emit("AND_BITWISE", 'i', {read(intLeaf()), "1"})
                            : exactFloat());
    Value result = newTemp(format, someComponents());
    result.bound = std::max(x.bound, y.bound);
    const std::string opcode = testsBool || testsInteger ? "CMP" : "SET";
    line(opcode + ".Z", {written(result), tested, read(x)});
    line(opcode + ".NZ", {written(result), tested, read(y)});
    return result;
}

Value RandomLegacyWriter::texel(uint32_t depth) {
    Value at = bounded(floatValue(depth), 4);
    // Coordinates get a temp with x and y set, since the value before may have been written only
    // in part.
    at = emit("MOV", 't', {read(at)}, 0, 0x3);
    const std::string sampler = oneIn(2) ? copyOf("picture") : copyOf("layers") + index(2);
    const bool hasModifier = oneIn(2);
    const std::string level = hasModifier ? read(exactFloat(), true) : "";
    const bool biases = options_.type == ztSHADER_TYPE_FRAGMENT && oneIn(2);
    // This sets the level for the fetch that follows. Sampler index and level are worked out
    // above, so that nothing comes between the two. Only fragment shaders draw a bias.
    if (hasModifier) line(biases ? "TEXBIAS" : "TEXLOD", {sampler, level});
    return emit("TEXLD", 't', {sampler, at.name + ".xy"}, 2, 0xf);
}

// ---------------------------------------------------------------- integers

Value RandomLegacyWriter::intLeaf() {
    // Needs the integers option: intInputs_ then holds at least "counts". Loop counters and
    // parameters among the inputs are read here but not assigned.
    return ints_.empty() || oneIn(3) ? oneOf(intInputs_) : oneOf(ints_);
}

static std::string asUnsigned(const std::string& operand) {
    return operand + ".uint";
}

// The first operand is built before the kind is drawn, so where a case ignores it, it stays as
// unused code. A case whose option is off breaks out to the plain operation at the end.
Value RandomLegacyWriter::intValue(uint32_t depth) {
    if (!depth) return intLeaf();
    const Value a = intValue(depth - 1);
    // From -4 to 19.
    const Value constant = {std::to_string(static_cast<int>(below(24)) - 4), 0xf, 0, true, true};
    // The same register under another letter: the shifted "u7" is read on as "i7".
    const auto asSigned = [](Value value) {
        value.name[0] = 'i';
        return value;
    };
    switch (below(14)) {
        case 0: {
            const std::string opcode = oneOf(Names{"MOV", "NEG", "ABS", "NOT_BITWISE"});
            return emit(opcode, 'i', {modified(a)});
        }
        case 1: {
            const std::string opcode = oneOf(Names{"LSHIFT", "RSHIFT"});
            return emit(opcode, 'i', {read(a), std::to_string(below(9))});
        }
        case 2:
            return asSigned(emit("RSHIFT", 'u', {asUnsigned(read(a)), std::to_string(below(32))}));
        case 3: {
            const Value exact = exactFloat();
            return emit("F2I", 'i', {read(exact)});
        }
        case 4:
            return select('i', a, oneIn(2) ? constant : intLeaf());
        case 5: {
            const std::string opcode = oneOf(Names{"CMP.L", "CMP.GE", "CMP.EQ", "CMP.NE"});
            return emit(opcode, 'i', {read(a), read(intLeaf())});
        }
        case 6:
            if (options_.divisions) {
                // The dividend is 0 to 4095 and the divisor 1 to 8, so there is no division by
                // zero and no sign to round differently.
                const Value dividend = emit("AND_BITWISE", 'i', {read(a), "4095"});
                const Value low = emit("AND_BITWISE", 'i', {read(intLeaf()), "7"});
                const Value divisor = emit("ADD", 'i', {read(low), "1"});
                const std::string opcode = oneOf(Names{"DIV", "MOD"});
                return emit(opcode, 'i', {read(dividend), oneIn(2) ? "3" : read(divisor)});
            }
            break;
        case 7:
            if (options_.memory) {
                const std::string offset = byteOffset();
                return emit("LOAD", 'i', {data_, offset}, 0, oneOf<uint32_t>({0x1, 0x3, 0x6, 0xf}));
            }
            break;
        case 8:
            if (options_.bitFields) {
                const Value result = newTemp('i', someComponents());
                // The field starts at bit 15 at most and is at most 16 wide, so it ends within the
                // 32 bits. The range and the instruction that uses it name the same target, hence
                // the temp is made by hand, and nothing is written between them.
                line("BITRANGE",
                     {written(result), std::to_string(below(16)), std::to_string(1 + below(16))});
                if (oneIn(2))
                    line("BITEXTRACT", {written(result), read(a)});
                else
                    line("BITINSERT", {written(result), read(a), read(intLeaf())});
                return result;
            }
            break;
        default:
            break;
    }
    const Value b = oneIn(3) ? constant : intValue(below(depth));
    const std::string opcode = oneOf(Names{"ADD", "ADD", "SUB", "MUL", "MAX", "MIN", "AND_BITWISE",
                                           "OR_BITWISE", "XOR_BITWISE"});
    return emit(opcode, 'i', {modified(a), modified(b)});
}

// Copy 0 goes by the plain name, as declared; with a single copy nothing is drawn.
std::string RandomLegacyWriter::copyOf(const std::string& name) {
    const uint32_t copy = options_.copies > 1 ? below(options_.copies) : 0;
    return copy ? name + std::to_string(copy) : name;
}

// Gives a subscript below count * step, constant or from a register. The register is masked by
// count - 1, which works for powers of two, such as the 2 and 4 asked for here.
std::string RandomLegacyWriter::index(uint32_t count, uint32_t step) {
    if (oneIn(3)) return "[" + std::to_string(below(count) * step) + "]";
    // Beside a register that counts to 1 there is room for a constant.
    const bool hasOffset = count == 4 && (!options_.integers || oneIn(3));
    const uint32_t components = options_.partialWrites ? 1u << below(4) : 0x1;
    const char format = options_.integers ? 'i' : 't';
    // With an offset the register holds 0 or 1 and the constant 0 to 2, so "[i9.y+2]" reaches 3 at
    // most. Without integers a comparison yields 0.0 or 1.0, and four elements are then reached by
    // the offset.
    Value at = options_.integers
                   ? emit("AND_BITWISE", format,
                          {read(intLeaf(), true), std::to_string(hasOffset ? 1 : count - 1)}, 0,
                          components)
                   : emit("SET.L", format, {read(oneOf(floatInputs_), true), "0.0"}, 0, components);
    const std::string factor = std::to_string(step) + (options_.integers ? "" : ".0");
    if (step > 1) at = emit("MUL", format, {written(at), factor}, 0, components);
    return "[" + written(at) + (hasOffset ? "+" + std::to_string(below(3)) : "") + "]";
}

// Multiples of 4 from 0 to 60. The mask 60 also clears the two lowest bits: 77 becomes 12, so an
// address stays aligned to a word.
std::string RandomLegacyWriter::byteOffset() {
    if (oneIn(2)) return std::to_string(4 * below(16)) + "u";
    return written(emit("AND_BITWISE", 'u', {asUnsigned(read(intLeaf(), true)), "60"}, 0, 0x1));
}

// Returns the condition and two scalar operands, and leaves any instructions they need in code_
// before the jump is written.
std::pair<std::string, Names> RandomLegacyWriter::test() {
    if (options_.precisions && oneIn(3)) {
        const Value tested = boolean();
        return {oneIn(2) ? ".EQ" : ".NE", {read(tested, true), "false"}};
    }
    const std::string condition = oneOf(Names{".NE", ".LE", ".L", ".EQ", ".G", ".GE"});
    if (options_.integers && oneIn(2)) {
        // Both sides lie between 0 and 3, so equal values are common and the branch is not nearly
        // always decided the same way.
        const Value low = emit("AND_BITWISE", 'i', {read(intLeaf()), "3"});
        return {condition, {read(low, true), std::to_string(below(4))}};
    }
    const Value a = exactFloat();
    const Value b = oneIn(2) ? floatConstant() : exactFloat();
    return {condition, {read(a, true), read(b, true)}};
}
