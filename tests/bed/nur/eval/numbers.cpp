// Operands of any type, taken apart into their components and put together again.
#include <cmath>

#include "bed/nur/eval/run.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

// Applies the source modifiers to one component whose bits already fit the format. The order of
// negation and absolute value matters: for -5 with both set, negating first gives 5 and the
// absolute value keeps it, while the other order makes 5 and then -5.
uint64_t modified(const NUR_Operand* operand, EvalFormat format, uint64_t bits) {
    const uint32_t modifier = operand->modifier;
    const uint64_t sign = uint64_t{1} << (format.width - 1);
    // Flipping the top bit negates a float whatever else it holds, zero and NaN included. An
    // integer is subtracted from zero and fitted again, so that the upper bits stay copies of the
    // sign.
    const auto negated = [&] { return format.isFloat() ? bits ^ sign : format.fit(0 - bits); };
    const bool negatesFirst = operand->modifierOrder == NUR_MODORDER_NEG_FIRST;
    if (modifier & NUR_SRCMOD_NEG && negatesFirst) bits = negated();
    // The bit at width - 1 marks a negative float as well as a negative signed integer. An
    // unsigned one may have it set as part of its magnitude, so it is left out.
    if (modifier & NUR_SRCMOD_ABS && format.type != EvalType::Uint && bits & sign) bits = negated();
    if (modifier & NUR_SRCMOD_NEG && !negatesFirst) bits = negated();
    if (modifier & NUR_SRCMOD_X3) {
        if (format.isFloat()) throw EvalError{"three times a float"};
        bits *= 3;
    }
    // The shift comes after the tripling, and the result is not fitted again: an 8-bit 200 tripled
    // leaves as 600. writeNumbers cuts off the excess when it stores such a component.
    return bits << operand->leftShift;
}

// An immediate of a half has the bits of a float, one of a 64-bit type a second word.
uint64_t immediateOf(const NUR_Operand* operand, EvalFormat format) {
    if (format.isFloat()) return format.fromFloat(operand->immediateFloat);
    // The operand's own type decides whether there is a second word, not the format asked for,
    // which may be narrower and then drops the upper part in fit.
    if (isBuiltinType(operand->typeId) &&
        builtinType(builtinType(operand->typeId).componentTypeId).byteSize == 8) {
        return format.fit(uint64_t{operand->immediateHigh} << 32 | operand->immediate);
    }
    // The inner fit reads the word as 32 bits of the wanted signedness, the outer one brings it to
    // the wanted width. For a 64-bit signed format 0xffffffff thus becomes -1, for an unsigned one
    // it stays 4294967295.
    return format.fit(EvalFormat{format.type}.fit(operand->immediate));
}

}  // namespace

EvalShape EvalRun::shapeOf(const NUR_Operand* operand) const {
    uint32_t typeId = operand->typeId;
    if (!isBuiltinType(typeId)) {  // an element of an array, a pointer, or a part of a struct
        const NUR_Type* type = evalInnermostType(shader_, typeId);
        typeId = type && isBuiltinType(type->typeId) ? type->typeId : NUR_TYPE_UINT + 0u;
    }
    const auto shape = evalShapeOf(typeId == NUR_TYPE_UNKNOWN ? NUR_TYPE_UINT + 0u : typeId);
    // numbers makes four channels of every group and a component of every lane, so a product of 8
    // means at most 32 components.
    if (!shape || shape->groups * shape->lanes > 8) throw EvalError{"a type that is not known"};
    return *shape;
}

// One of the registers of an operand, without modifiers.
EvalRegister EvalRun::swizzled(const NUR_Operand* operand, const Place* place, uint32_t part) {
    EvalRegister value;
    uint32_t shift = 0;
    if (operand->kind == NUR_OPND_UNDEF) return value;
    if (operand->kind == NUR_OPND_IMMEDIATE) {
        const EvalShape shape = shapeOf(operand);
        auto bits = static_cast<uint32_t>(immediateOf(operand, shape.format));
        // A packed immediate is given once and repeated in every lane: 0x3c00 becomes 0x3c003c00.
        // The masks keep the extended sign of a negative value out of the other lanes before the
        // multiplication.
        if (shape.lanes > 1)
            bits = shape.lanes == 2 ? (bits & 0xffff) * 0x10001 : (bits & 0xff) * 0x1010101;
        value.fill({bits, true});
    } else if (operand->kind == NUR_OPND_CONST) {
        const NUR_Const* constant = constantAt(shader_, operand->constId);
        if (!constant) throw EvalError{"a constant that does not exist"};
        const std::vector<EvalRegister> registers = evalConstant(constant);
        // The caller's part counts from where the operand points inside the constant. An index
        // that is not immediate adds nothing here.
        part += operand->subIndex + (operand->isImmediateIndex ? operand->index : 0);
        if (part >= registers.size()) throw EvalError{"an index behind the constant"};
        value = registers[part];
    } else {
        // A place handed in is used as it is, otherwise it is worked out from the operand.
        const Place at = place ? *place : placeOf(operand);
        shift = at.shift;
        const uint32_t kind = at.symbol ? at.symbol->kind : 0;
        if (kind == NUR_SYM_UBO || kind == NUR_SYM_BUFFER) {
            // Reading a buffer as a whole gives no contents but its address in x and its size in
            // bytes in y.
            const auto [address, bytes] = state_.memory.rangeOf(at.symbol, at.offset);
            value[0] = {address, true};
            value[1] = {bytes, true};
        } else if (operand->kind == NUR_OPND_SAMPLER_INDEXING ||
                   (kind == NUR_SYM_SAMPLER && at.symbol->id == shader_->baseSamplerId)) {
            value.fill({at.offset, true});  // the index is the sampler
        } else {
            value = registerAt(at, 0, part);
            // The chip has it as a float, and whoever reads it as one knows that.
            const bool isFace = operand->typeId == NUR_TYPE_FLOAT &&
                                operand->symbol->typeId == NUR_TYPE_BOOL &&
                                isNamed(evalVariableOf(operand->symbol), NUR_NAME_GL_FRONT_FACING);
            if (isFace && value[0].bits == 1) value[0].bits = std::bit_cast<uint32_t>(1.0f);
        }
    }
    EvalRegister result;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        // A place may begin inside a register. With a shift of 2, a swizzle of x reads z; a
        // swizzle of z would reach channel 4, so that channel of the result keeps its initial
        // state.
        const uint32_t from = nurSwizzleChannel(operand->swizzle, channel) + shift;
        if (from < NUR_CHANNEL_COUNT) result[channel] = value[from];
    }
    return result;
}

// Reads an operand in the given shape, which may differ from that of its own type. The components
// come out by group, then channel, then lane, the order writeNumbers counts on with (4 * group +
// channel) * lanes + lane.
EvalRun::Numbers EvalRun::numbers(const NUR_Operand* operand, const EvalShape& shape,
                                  const Place* place) {
    Numbers value = {shape};
    const EvalFormat format = shape.format;
    // An operation on what is no number may give anything.
    const auto isOpen = [&](uint64_t bits) {
        return input_.leavesOpen && format.isFloat() && std::isnan(format.toFloat(bits));
    };
    if (operand->kind == NUR_OPND_IMMEDIATE) {
        // Every entry gets the same number, so neither swizzle nor lanes play a part.
        const uint64_t bits = modified(operand, format, immediateOf(operand, format));
        value.all.fill({bits, !isOpen(bits)});
        return value;
    }
    const bool isLong = format.width == 64;
    for (uint32_t group = 0, i = 0; group < shape.groups; ++group) {
        // With 64 bits, group 1 is made of registers 2 and 3. For narrower formats the low
        // register stands in for the high one, which leaves the check for defined words unchanged,
        // and fit drops the upper half.
        const EvalRegister low = swizzled(operand, place, isLong ? 2 * group : group);
        const EvalRegister high = isLong ? swizzled(operand, place, 2 * group + 1) : low;
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            const uint64_t bits = uint64_t{high[channel].bits} << 32 | low[channel].bits;
            for (uint32_t lane = 0; lane < shape.lanes; ++lane) {
                const uint64_t number =
                    modified(operand, format, format.fit(bits >> lane * format.width));
                value.all[i++] = {
                    number, low[channel].isDefined && high[channel].isDefined && !isOpen(number)};
            }
        }
    }
    return value;
}

EvalRun::Numbers EvalRun::numbersLike(const NUR_Operand* operand, const EvalShape& result,
                                      const Place* place) {
    EvalShape shape = shapeOf(operand);
    // With another number of lanes the operand is read in the layout of the result, so that
    // components pair up by index. An immediate needs no such change, having one value for every
    // index.
    if (shape.lanes != result.lanes && operand->kind != NUR_OPND_IMMEDIATE) {
        shape.format = result.format;
        shape.lanes = result.lanes;
    }
    shape.groups = std::min(shape.groups, result.groups);
    return numbers(operand, shape, place);
}

void EvalRun::writeNumbers(const NUR_Operand* dest, const Numbers& value, const Place* place) {
    const Place at = place ? *place : placeOf(dest);
    const EvalShape& shape = value.shape;
    const uint32_t width = shape.format.width;
    // In a packed register the lanes must be cut as unsigned, or the sign of a -1 in the lowest
    // byte would fill the three above it. A narrow component alone in its channel keeps its
    // extended sign.
    const EvalFormat stored = shape.lanes > 1 ? EvalFormat{EvalType::Uint, width} : shape.format;
    for (uint32_t part = 0; part < (width == 64 ? 2 : 1) * shape.groups; ++part) {
        EvalRegister& target = registerAt(at, 0, part);
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            // Channels that are not enabled keep what the register held before.
            if (!nurEnableHas(dest->swizzle, channel)) continue;
            if (channel + at.shift >= NUR_CHANNEL_COUNT)
                throw EvalError{"writes behind the register"};
            EvalWord word = {0, true};
            for (uint32_t lane = 0; lane < shape.lanes; ++lane) {
                const uint32_t group = width == 64 ? part / 2 : part;
                const EvalNumber number = value[(4 * group + channel) * shape.lanes + lane];
                // Even parts take the low word of a 64-bit number, odd parts the high one.
                const uint64_t bits =
                    width == 64 ? number.bits >> part % 2 * 32 : stored.fit(number.bits);
                word.bits |= static_cast<uint32_t>(bits << lane * width);
                // One undefined lane makes the whole word undefined.
                word.isDefined = word.isDefined && number.isDefined;
            }
            target[channel + at.shift] = word;
        }
    }
}

// Calls `compute` for the written components alone, with the index in the shape and a running
// count. When x and z of a plain vector are written, the calls get (0, 0) and (2, 1).
void EvalRun::computeEach(const std::function<Computed(uint32_t, uint32_t)>& compute) {
    const NUR_Operand* dest = inst_->dest;
    Numbers value = {shapeOf(dest)};
    const EvalFormat format = value.shape.format;
    const bool clamps = format.isFloat() && dest->modifier;
    if (clamps && dest->modifier != NUR_DSTMOD_SAT) throw EvalError{"a modifier that is not known"};
    for (uint32_t i = 0, ordinal = 0; i < value.size(); ++i) {
        if (!isWritten(i / value.shape.lanes % 4)) continue;
        const Computed computed = compute(i, ordinal++);
        EvalNumber& number = value.all[i] = computed.number;
        // Saturation turns NaN into 0, as evalFloat does it. A result marked as kept goes past it
        // with its bits unchanged.
        if (clamps && !computed.isKept) {
            number.bits =
                format.fromFloat(*evalFloat(NUR_OP_SAT, format.toFloat(number.bits), 0, 0));
        }
    }
    writeNumbers(dest, value);
}
