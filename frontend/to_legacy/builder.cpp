// Operands, and instructions from them.
#include "to_legacy/builder.h"

#include <algorithm>

#include "spirv/module.h"

namespace frontend::legacy {
namespace {

constexpr uint32_t kChannels = 4;
constexpr uint32_t kLastIndexRegister = 0x7fff;

// A bit for each channel that the target names: count 2 on y and z gives 0b0110. The count bounds
// the loop because the swizzle goes on repeating its last channel. An empty target gives 0.
uint32_t enableOf(const Operand& target) {
    uint32_t enable = 0;
    for (uint32_t i = 0; target && i < target.count; ++i) enable |= 1u << target.channel(i);
    return enable;
}

// An empty optional compares less than any number, so an operand without an index passes the test.
uint32_t indexModeOf(const Operand& operand) {
    if (operand.index > kLastIndexRegister) spirv::notTranslated("an index behind so many temps");
    return operand.index ? ztSL_INDEXED_X : ztSL_NOT_INDEXED;
}

// An instruction has room for one number, of 48 bits at most.
bool fitsInstruction(const Operand& constant) {
    // Components must all be equal to share the one number: (1, 1) fits and (1, 2) does not.
    const uint64_t bits = constant.constantAt();
    for (uint32_t i = 1; i < constant.count; ++i)
        if (constant.constantAt(i) != bits) return false;
    // A long fits only below 2^47, so one with all 64 bits set does not and needs ztSL_MOV_LONG.
    return !isLong(constant.format) || bits >> 47 == 0;
}

// Operations that mean the same when floats stand for whole numbers.
constexpr uint32_t kOnAnyNumbers[] = {ztSL_MOV, ztSL_SET, ztSL_CMP,  ztSL_ADD,
                                      ztSL_SUB, ztSL_MUL, ztSL_NEG,  ztSL_ABS,
                                      ztSL_MIN, ztSL_MAX, ztSL_SIGN, ztSL_GET_SAMPLER_IDX};

// True for bools and the 32-bit integers only. Narrow and 64-bit formats keep their own value
// under withSign and give false.
bool isWhole(const Operand& operand) {
    return operand && (operand.format == ztSL_BOOL || withSign(operand.format, true) == ztSL_INT);
}

// The highest of what they meet.
uint32_t precisionOfConstants(const Operand& target, const Operand& a, const Operand& b) {
    // Constants bring ztPRECISION_DEFAULT and so do not raise the result; the other operands
    // decide. If none has a precision, it is high.
    const uint32_t highest = std::max({target.precision, a.precision, b.precision});
    return highest ? highest : ztPRECISION_HIGH + 0u;
}

}  // namespace

void check(ztSTATUS status) {
    if (status < 0) throw Error(Error::Library, "the shader is not built: " + reasonFor(status));
}

// Clearing the lowest bit gives the signed format of a pair and adding 1 the unsigned one, so this
// depends on the signed ones having even values. ztSL_INT and ztSL_UINT are handled by name before
// that.
uint32_t withSign(uint32_t format, bool isSigned) {
    if (format == ztSL_INT || format == ztSL_UINT) return isSigned ? ztSL_INT : ztSL_UINT;
    // These come in pairs, the signed one first.
    if (format >= ztSL_INT8 && format <= ztSL_UINT64) return (format & ~1u) + !isSigned;
    return format;
}

// Folding the signs first leaves one test per width. Whatever is not named here, bools and floats
// included, takes 4.
uint32_t bytesOf(uint32_t format) {
    const uint32_t sameWidth = withSign(format, true);
    if (sameWidth == ztSL_INT8) return 1;
    if (sameWidth == ztSL_INT16 || format == ztSL_FLOAT16) return 2;
    return isLong(format) ? 8 : 4;
}

// ---- operands

Operand Operand::of(uint32_t kind, uint32_t number, uint32_t format, uint32_t count) {
    // Starts as the full register in the order xyzw and is then narrowed, so that a count of 2
    // gives the swizzle xyyy.
    Operand whole;
    whole.kind = kind;
    whole.precision = kind == ztSL_KIND_CONSTANT ? ztPRECISION_DEFAULT : ztPRECISION_HIGH;
    whole.format = format;
    whole.count = kChannels;
    whole.swizzle = ztSL_SWIZZLE_XYZW;
    whole.number = number;
    return whole.components(0, count);
}

Operand Operand::constant(uint32_t format, uint64_t bits, uint32_t count) {
    Operand made = of(ztSL_KIND_CONSTANT, 0, format, count);
    // All four words get the value, so any swizzle of this constant reads the same number.
    made.bits.fill(bits);
    return made;
}

// Components are counted within this operand, not within the register, so swizzles compose. On an
// operand that names y, z and w, picking {2, 0} gives w and y, and the unused places repeat y. The
// list must have at least one entry.
Operand Operand::picked(std::span<const uint32_t> components) const {
    Operand result = *this;
    result.count = static_cast<uint32_t>(components.size());
    result.swizzle = 0;
    for (uint32_t i = 0; i < kChannels; ++i) {
        const uint32_t component = components[std::min(i, result.count - 1)];
        result.swizzle |= channel(std::min(component, kChannels - 1)) << 2 * i;
    }
    return result;
}

// A length of 0 counts as 1 and more than 4 as 4. Asking xyzw for 4 components from 2 on gives
// zwww, with a count of 4.
Operand Operand::components(uint32_t first, uint32_t length) const {
    const uint32_t row[] = {first, first + 1, first + 2, first + 3};
    return picked({row, std::clamp(length, 1u, kChannels)});
}

// Registers are only relabelled. A constant that becomes 8 or 16 bits wide is cut to that width
// and extended again, which keeps the form that Operand::constant expects.
Operand Operand::as(uint32_t otherFormat) const {
    Operand result = *this;
    result.format = otherFormat;
    if (!isConstant() || otherFormat < ztSL_INT8 || otherFormat > ztSL_UINT16) return result;
    const uint32_t unused = 32 - 8 * bytesOf(otherFormat);
    for (uint64_t& word : result.bits) {
        // Moves the narrow value to the top of the word, and the shift back extends it. 0x1ff as 8
        // bits becomes 0xff000000, then 0xffffffff when signed and 0xff when unsigned.
        const uint32_t high = static_cast<uint32_t>(word) << unused;
        word = otherFormat == withSign(otherFormat, true)
                   ? static_cast<uint32_t>(static_cast<int32_t>(high) >> unused)
                   : high >> unused;
    }
    return result;
}

// Kernels count as having integers whatever the features say. The answer is fixed here, and held,
// op and convert all choose their path by it.
Builder::Builder(ztSHADER* shader)
    : shader_(shader),
      hasIntegers_(shader->type == ztSHADER_TYPE_CL ||
                   ztHW_HasFeature(ztGetHWCaps(), TZC_HW_INTEGER) ||
                   ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER)) {}

Operand Builder::temp(uint32_t format, uint32_t count) {
    // A long takes two registers in a row, the second for its high words. The returned number is
    // that of the first.
    const uint32_t number = ztSHADER_NewTempRegs(shader_, isLong(format) ? 2 : 1, ztTYPE_FLOAT_X4);
    if (number >= ztSL_NUMBER_MASK) spirv::notTranslated("so many temps");
    Operand made = Operand::of(ztSL_KIND_TEMP, number, format, count);
    made.precision = precision_;
    return made;
}

Value Builder::tempsLike(const Value& shapes) {
    Value temps;
    for (const Operand& shape : shapes) {
        // Lives for one round of the loop, so each temp gets the precision of its own shape.
        // Constants have none and take the current one.
        const Precision own(*this, shape.precision ? shape.precision : precision_);
        temps.push_back(temp(shape.format, shape.count));
    }
    return temps;
}

Operand Builder::read(ztUNIFORM* uniform, uint32_t format, uint32_t count) {
    // An operand carries only the number of its uniform. addSource and isSampler look the uniform
    // up here, so an operand of a uniform must come from this method.
    uniforms_[uniform->index] = uniform;
    Operand whole = Operand::of(ztSL_KIND_UNIFORM, uniform->index, format, count);
    whole.precision = uniform->precision;
    return whole;
}

bool Builder::isSampler(const Operand& operand) const {
    const ztUNIFORM* uniform = uniforms_.at(operand.number);
    return ztvShaderTypeInfo[uniform->type].category == ztCATEGORY_SAMPLER &&
           !(uniform->flags & ztUNIFORM_FLAG_BUFFER_SAMPLER);
}

// ---- instructions

// A library may have functions that no program of the chip calls.
void Builder::requireIntegers() const {
    if (!hasIntegers_ && shader_->type != ztSHADER_TYPE_LIBRARY)
        spirv::notTranslated("integers that floats cannot stand for, on a chip without any");
}

// As the chip has it.
Operand Builder::held(const Operand& operand) const {
    // Without integers, a whole number is relabelled as float, and a constant also gets the bits
    // of that float: the int -1 becomes 0xbf800000. Calling this twice does no harm, since the
    // result is no longer whole.
    if (hasIntegers_ || !isWhole(operand)) return operand;
    Operand result = operand.as(ztSL_FLOAT);
    for (uint64_t& word : result.bits) {
        const auto bits = static_cast<uint32_t>(word);
        const double value =
            operand.format == ztSL_INT ? static_cast<int32_t>(bits) : double{1} * bits;
        // A constant that a float cannot hold exactly, such as 16777217, needs real integers.
        if (static_cast<float>(value) != value) requireIntegers();
        word = std::bit_cast<uint32_t>(static_cast<float>(value));
    }
    return result;
}

// Operations that are others on floats. A quotient may come out a little too small, so half of one
// more is divided.
Operand Builder::onFloats(uint32_t opcode, const Operand& whole, const Operand& other) {
    // Both sources are floats from here on, so the calls of op below do not come back into this
    // method.
    const Operand a = held(whole), b = held(other);
    const bool isBool = whole.format == ztSL_BOOL;
    // Below 0 these begin again from above.
    if (whole.format == ztSL_UINT && (opcode == ztSL_SUB || opcode == ztSL_NEG)) requireIntegers();
    // Works on the sizes and puts the sign back, so the quotient goes towards zero: 7 / -2 gives
    // floor(7.5 / 2) = 3, then -3.
    if (opcode == ztSL_DIV) {
        const Operand more = op(ztSL_ADD, op(ztSL_ABS, a), 0.5f);
        const Operand size = op(ztSL_FLOOR, op(ztSL_DIV, more, op(ztSL_ABS, b)));
        return op(ztSL_MUL, op(ztSL_MUL, op(ztSL_SIGN, a), op(ztSL_SIGN, b)), size);
    }
    // The result has the sign of the divisor: for -7 and 3, floor(-6.5 / 3) is -3 and -7 + 9 is 2.
    // The half follows the sign of b so that it always pushes the quotient up.
    if (opcode == ztSL_MOD) {
        const Operand more = op(ztSL_ADD, a, op(ztSL_MUL, op(ztSL_SIGN, b), 0.5f));
        return op(ztSL_SUB, a, op(ztSL_MUL, b, op(ztSL_FLOOR, op(ztSL_DIV, more, b))));
    }
    // Bools are 0 or 1 here, so the product is their AND, the larger one their OR and inequality
    // their XOR.
    if (isBool && opcode == ztSL_AND_BITWISE) return op(ztSL_MUL, a, b);
    if (isBool && opcode == ztSL_OR_BITWISE) return op(ztSL_MAX, a, b);
    if (isBool && opcode == ztSL_XOR_BITWISE) return compare(ztSL_COND_NE, a, b);
    // Empty means that there is no replacement. op then emits the opcode itself, and write decides
    // whether it may stand on floats.
    return {};
}

// The same value in a form that a source has.
Operand Builder::nameable(const Operand& source) {
    if (source.isConstant() && !fitsInstruction(source)) return copy(source);
    // A large offset matters only together with an index; then it is added to the index in a new
    // temp and the operand keeps offset 0.
    if (!source.index || source.offset <= ztSL_LOW_OFFSET_MASK) return source;
    Operand near = source;
    near.offset = 0;
    near.index = op(ztSL_ADD, Operand::of(ztSL_KIND_TEMP, *source.index, ztSL_INT, 1),
                    static_cast<int32_t>(source.offset))
                     .number;
    return near;
}

void Builder::addSource(const Operand& source, uint32_t precisionOfConstants) {
    const uint32_t mode = indexModeOf(source), index = source.index.value_or(0);
    // An empty operand matches no case, so nothing is added for it.
    switch (source.kind) {
        case ztSL_KIND_CONSTANT: {
            // One component speaks for all, because group has already moved constants with
            // differing components to a temp.
            const uint64_t bits = source.constantAt();
            return check(ztSHADER_AddSourceConstantFormattedWithPrecision(
                shader_, &bits, source.format, precisionOfConstants));
        }
        case ztSL_KIND_TEMP:
            return check(ztSHADER_AddSourceIndexed(shader_, source.kind, source.number,
                                                   source.swizzle, mode, index, source.format,
                                                   source.precision));
        case ztSL_KIND_ATTRIBUTE:
            return check(ztSHADER_AddSourceAttributeIndexedFormatted(
                shader_, shader_->attributes[source.number], source.swizzle, source.offset, mode,
                index, source.format));
        case ztSL_KIND_OUTPUT:
            return check(ztSHADER_AddSourceOutputIndexedFormattedWithPrecision(
                shader_, shader_->outputs[source.number], source.swizzle, source.offset, mode,
                index, source.format, source.precision));
        case ztSL_KIND_SAMPLER:
            return check(ztSHADER_AddSourceSamplerIndexedFormattedWithPrecision(
                shader_, source.swizzle, mode, index, source.format, ztPRECISION_HIGH));
        case ztSL_KIND_UNIFORM:
            // The flag is set when an instruction really reads the uniform; read alone does not
            // set it.
            uniforms_.at(source.number)->flags |= ztUNIFORM_FLAG_STATICALLY_USED;
            return check(ztSHADER_AddSourceUniformIndexedFormatted(
                shader_, uniforms_.at(source.number), source.swizzle, source.offset, mode, index,
                source.format));
    }
}

void Builder::write(const Code& code) {
    // Looks at the formats from before held, which would hide that these were whole numbers.
    if ((isWhole(code.target) || isWhole(code.a) || isWhole(code.b)) &&
        !std::ranges::count(kOnAnyNumbers, code.opcode))
        requireIntegers();
    const Operand target = held(code.target);
    // The calls that follow name no instruction and add to the one begun here, so nothing else may
    // be emitted until both sources are in.
    check(ztSHADER_AddOpcodeConditionIndexed(
        shader_, code.opcode, code.condition, target.number, enableOf(target), indexModeOf(target),
        target.index.value_or(0), target.format, target ? target.precision : ztPRECISION_HIGH + 0u,
        sourceLocation));
    if (code.rounding) check(ztSHADER_AddRoundingMode(shader_, code.rounding));
    if (code.saturates) check(ztSHADER_AddSaturation(shader_, true));
    const uint32_t precision = precisionOfConstants(target, code.a, code.b);
    addSource(held(code.a), precision);
    addSource(held(code.b), precision);
}

void Builder::group(std::span<const Code> members) {
    // A copy, because nameable replaces the sources. It may emit instructions, so it runs for
    // every member before the first is written; otherwise they would land between members that
    // must be adjacent.
    std::vector<Code> ready(members.begin(), members.end());
    for (Code& code : ready) {
        code.a = nameable(code.a);
        code.b = nameable(code.b);
    }
    for (const Code& code : ready) write(code);
}

Operand Builder::op(uint32_t opcode, const Operand& a, const Operand& b) {
    // The float version is relabelled with the format of a, so callers see the same type on every
    // chip.
    if (!hasIntegers_ && isWhole(a))
        if (const Operand result = onFloats(opcode, a, b)) return result.as(a.format);
    const Operand result = temp(a.format, std::max(a.count, b.count));
    add({opcode, result, a, b});
    return result;
}

void Builder::move(const Operand& target, const Operand& value) {
    // A constant such as (1, 2) needs a move for each component, since every one carries a single
    // number.
    if (value.isConstant() && !fitsInstruction(value) && target.count > 1) {
        for (uint32_t i = 0; i < target.count; ++i) move(target[i], value[i]);
    } else if (value.isConstant() && !fitsInstruction(value)) {
        // A single component fails fitsInstruction only as a long that is too large. It goes as
        // two 32-bit halves, the low one first.
        const uint64_t bits = value.constantAt();
        add({ztSL_MOV_LONG, target, static_cast<uint32_t>(bits),
             static_cast<uint32_t>(bits >> 32)});
    } else {
        // Turns the order of components into one by channel. For a target of y and w this ends as
        // {0, 0, 0, 1}: y reads component 0 and w component 1. Each fill overwrites the channels
        // above it, so the target must name its channels in rising order.
        uint32_t byChannel[kChannels] = {};
        for (uint32_t i = 0; i < target.count; ++i)
            std::fill(byChannel + target.channel(i), byChannel + kChannels, i);
        add({ztSL_MOV, target, value.picked(byChannel).as(target.format)});
    }
}

void Builder::move(const Value& target, const Value& value) {
    // Moves go one after another, so a target that overlaps a later source would spoil it; copy
    // the source first in that case.
    if (target.size() != value.size()) spirv::damaged("a value of another type than its place");
    for (size_t i = 0; i < target.size(); ++i) move(target[i], value[i]);
}

Operand Builder::copy(const Operand& value) {
    const Operand result = tempsLike(Value{value})[0];
    move(result, value);
    return result;
}

Value Builder::copy(const Value& value) {
    const Value result = tempsLike(value);
    move(result, value);
    return result;
}

// Needs integers because the bits are about to be read in another format, and a float that stands
// for a whole number has other bits.
Operand Builder::widened(const Operand& value) {
    requireIntegers();
    if (value.isConstant() || value.precision == ztPRECISION_HIGH) return value;
    // Must be in place before temp is called, which takes the precision from the builder.
    const Precision high(*this, ztPRECISION_HIGH);
    const Operand result = temp(value.format, value.count);
    move(result, value);
    return result;
}

// Takes at least one part and at most four components in all. A vec2 and a float fill xy and z.
// The first part gives the format, and the others are moved bit by bit without conversion.
Operand Builder::join(std::span<const Operand> parts) {
    uint32_t count = 0;
    for (const Operand& part : parts) count += part.count;
    const Operand result = temp(parts[0].format, count);
    uint32_t next = 0;
    for (const Operand& part : parts) {
        move(result.components(next, part.count), part);
        next += part.count;
    }
    return result;
}

Operand Builder::compare(uint32_t condition, const Operand& a, const Operand& b) {
    const Operand result = temp(ztSL_BOOL, std::max(a.count, b.count));
    add({ztSL_SET, result, a, b, condition});
    return result;
}

Operand Builder::select(const Operand& condition, const Operand& yes, const Operand& no) {
    const Operand result = temp(yes.format, std::max({condition.count, yes.count, no.count}));
    // Made nameable once, so both instructions test the same operand and no helper is computed
    // twice.
    const Operand tested = nameable(condition);
    // The two conditions exclude each other, so each component gets its value from exactly one of
    // the pair.
    group({{ztSL_CMP, result, tested, no.as(yes.format), ztSL_COND_Z},
           {ztSL_CMP, result, tested, yes, ztSL_COND_NZ}});
    return result;
}

Operand Builder::convert(const Operand& value, uint32_t format, uint32_t rounding, bool saturates) {
    // The number is already held as a float, so only the label changes and no instruction is
    // needed.
    if (!hasIntegers_ && format == ztSL_FLOAT && isWhole(value)) return held(value);
    // Dropping the fraction is all that is left to do when the integer stays a float.
    if (!hasIntegers_ && value.format == ztSL_FLOAT && withSign(format, true) == ztSL_INT)
        return truncated(value).as(format);
    const Operand result = temp(format, value.count);
    // The short opcodes are for float and 32-bit integers without extras. Bools, narrow and long
    // formats, rounding and saturation go through ztSL_CONV, which takes the source format as its
    // second source.
    const bool isPlain = !rounding && !saturates;
    if (isPlain && format == ztSL_FLOAT && withSign(value.format, true) == ztSL_INT) {
        add({ztSL_I2F, result, value});
    } else if (isPlain && value.format == ztSL_FLOAT && withSign(format, true) == ztSL_INT) {
        add({ztSL_F2I, result, value});
    } else {
        add({ztSL_CONV, result, value, value.format, ztSL_ALWAYS, rounding, saturates});
    }
    return result;
}

Operand Builder::dot(const Operand& a, const Operand& b) {
    constexpr uint32_t kByCount[] = {ztSL_MUL, ztSL_DP2, ztSL_DP3, ztSL_DP4};
    // The count of a picks the opcode, so b must have as many components. For scalars it is a
    // plain product.
    const Operand result = temp(a.format);
    add({kByCount[a.count - 1], result, a, b});
    return result;
}

// For -2.7 this gives floor(2.7) = 2, then -2; a floor of the number itself would give -3.
Operand Builder::truncated(const Operand& x) {
    const Operand size = op(ztSL_FLOOR, op(ztSL_ABS, x));
    return op(ztSL_MUL, op(ztSL_SIGN, x), size);
}

// ---- memory

Operand Builder::load(const Operand& base, const Operand& offset, uint32_t format, uint32_t count) {
    const Operand result = temp(format, count);
    add({ztSL_LOAD, result, base, offset});
    return result;
}

// The target only says what is stored.
void Builder::store(const Operand& address, const Operand& value) {
    // The temp is never written. It lends its format and its mask, so a uvec2 stores two
    // components.
    add({ztSL_STORE1, tempsLike(Value{value})[0], address, value});
}

Operand Builder::atomic(uint32_t opcode, const Operand& base, const Operand& offset,
                        const Operand& value) {
    const Operand place = temp(value.format), result = temp(value.format);
    // The operation takes the loaded operand, not the address, which only the load in front of it
    // names. Grouping keeps the two adjacent. The result is a scalar even when the value has two
    // components, as for atomcmpxchg.
    group({{ztSL_LOAD, place, base, offset}, {opcode, result, place, value}});
    return result;
}

// ---- jumps and calls

void Builder::jumpIf(uint32_t condition, const Operand& a, const Operand& b, uint32_t label) {
    // This does not go through group and write, so it prepares the sources itself, and it must do
    // so before the jump is begun since nameable may emit code. For a plain jump both are empty
    // and pass unchanged.
    const Operand first = held(nameable(a)), second = held(nameable(b));
    check(ztSHADER_AddOpcodeConditionalFormatted(shader_, ztSL_JMP, condition, first.format, label,
                                                 sourceLocation));
    const uint32_t precision = precisionOfConstants({}, first, second);
    addSource(first, precision);
    addSource(second, precision);
}

void Builder::call(const ztFUNCTION* callee, std::span<const Argument> arguments) {
    // Collects what fills the parameters, inputs and those that go both ways, so that it can be
    // emitted as one group. Helpers for the sources then come before the first of them, and the
    // CALL follows the last directly.
    std::vector<Code> before;
    for (const Argument& argument : arguments) {
        if (argument.direction != ztARGUMENT_OUT)
            before.push_back({argument.opcode, argument.parameter, argument.in});
    }
    group(before);
    check(ztSHADER_AddOpcodeConditional(shader_, ztSL_CALL, ztSL_ALWAYS, callee->label,
                                        sourceLocation));
    // Results are copied only after the call, from the temps of the callee, in the order of the
    // arguments.
    for (const Argument& argument : arguments)
        if (argument.direction != ztARGUMENT_IN) move(argument.out, argument.parameter);
}

}  // namespace frontend::legacy
