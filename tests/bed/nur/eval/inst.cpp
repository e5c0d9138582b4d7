// What instructions compute, apart from memory and control flow.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "bed/nur/eval/run.h"
#include "nur/code/opcode_classes.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/caps.h"
#include "tzc/nur/api.h"

using namespace tzc;

// Carries out the instruction in inst_ by choosing a handler from its opcode. An opcode without a
// case goes to computeVector(), then accessResource(), and reaches the component-wise
// computeChannels() when both return false. Most handlers fetch their sources as Numbers, work out
// one EvalNumber per component and hand it to computeEach(); those that need whole words or
// computed places use writeResult(), writeNumbers() or registerAt(). compare() and select() share
// conditions(), which evaluates the instruction's condition first. Each value carries isDefined
// beside its bits, and handlers pass it on, so a result that rests on an undefined input stays
// recognizable. Forms that a handler does not know end in an EvalError.
void EvalRun::compute() {
    const uint32_t opcode = inst_->opcode;
    if (isAtomic(opcode)) return atomic();
    switch (opcode) {
        case NUR_OP_LOAD:
        case NUR_OP_LOAD_L:
        case NUR_OP_LOAD_S:
            return load();
        case NUR_OP_STORE:
        case NUR_OP_STORE_L:
        case NUR_OP_STORE_S:
            return store();
        case NUR_OP_LDARR:
        case NUR_OP_STARR:
            return moveElement();
        case NUR_OP_ATTR_LD:
        case NUR_OP_ATTR_ST:
            return moveAttribute();
        case NUR_OP_SWIZZLE:
            return shuffleBytes();
        case NUR_OP_COMPARE:
        case NUR_OP_SET:
        case NUR_OP_CMP:
            return compare();
        case NUR_OP_CMOV:
        case NUR_OP_CSELECT:
        case NUR_OP_SELECT:
            return select();
        case NUR_OP_CONVERT:
        case NUR_OP_CONV:
        case NUR_OP_I2I:
        case NUR_OP_I2F:
        case NUR_OP_F2I:
        case NUR_OP_F2IRND:
            return convert();
        case NUR_OP_BITINSERT:
        case NUR_OP_BITINSERT1:
        case NUR_OP_BITINSERT2:
            return insertBits();
        case NUR_OP_PRE_LOG2:
        case NUR_OP_PRE_DIV:
        case NUR_OP_SINPI:
        case NUR_OP_COSPI:
            return computeFactors();
        case NUR_OP_ARCTRIG:
            return computeArc();
        case NUR_OP_INTRINSIC:
            return intrinsic();
        case NUR_OP_NONUNIFORM_ELECT:  // each invocation is a subgroup
            return computeEach([](uint32_t, uint32_t) { return EvalNumber{1, true}; });
        case NUR_OP_MOV:
            // Aggregates must branch off here, because computeChannels() throws for them.
            if (isAggregate(inst_->dest->typeId)) {
                return copyRegisters(inst_->dest, inst_->src[0]);
            }
            return computeChannels();
        default:
            if (!computeVector() && !accessResource()) computeChannels();
    }
}

namespace {

// Maps an integer opcode to the one that clamps. Both multiply-add forms share MADSAT. An integer
// destination with a modifier on any other opcode that gets here, a plain MOV included, throws.
uint32_t saturatingForm(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_ADD:
            return NUR_OP_ADDSAT;
        case NUR_OP_SUB:
            return NUR_OP_SUBSAT;
        case NUR_OP_MUL:
            return NUR_OP_MULSAT;
        case NUR_OP_MAD:
        case NUR_OP_IMADLO0:
            return NUR_OP_MADSAT;
        default:
            throw EvalError{"a modifier that is not known"};
    }
}

// Whether GLSL leaves open what a function gives for these numbers.
bool isOpenFor(uint32_t opcode, float a, float b) {
    switch (opcode) {
        case NUR_OP_POW:
            // A zero base is open with a zero or negative exponent, so pow(0, 0) is open while
            // pow(0, 2) is not.
            return a < 0 || (a == 0 && b <= 0);
        case NUR_OP_LOG2:
        case NUR_OP_RSQ:
            // Zero counts as open here too, not just negative numbers.
            return a <= 0;
        default:
            return false;
    }
}

// The caller combines this with a look at the shift count, which is open from the format's width
// on.
bool shifts(uint32_t opcode) {
    return opcode == NUR_OP_LSHIFT || opcode == NUR_OP_RSHIFT;
}

}  // namespace

// Evaluates one component at a time from up to three sources. Since compute() sends whatever
// nobody else took here, an aggregate destination means an unknown instruction.
void EvalRun::computeChannels() {
    if (isAggregate(inst_->dest->typeId)) throw EvalError{"an instruction that is not known"};
    const EvalShape shape = shapeOf(inst_->dest);
    const bool isInteger = !shape.format.isFloat();
    // For a float destination the opcode stays as it is, modifier or not; integers need an
    // operation that saturates by itself.
    const uint32_t opcode =
        isInteger && inst_->dest->modifier ? saturatingForm(inst_->opcode) : inst_->opcode;
    const bool divides = isInteger && (opcode == NUR_OP_DIV || opcode == NUR_OP_MOD ||
                                       opcode == NUR_OP_REM || opcode == NUR_OP_IMOD);
    const auto operand = [&](uint32_t i) {
        // An absent source still yields Numbers of the right shape, so the loop below can index b
        // and c without asking.
        return hasSource(i) ? numbersLike(inst_->src[i], shape) : Numbers{shape};
    };
    const Numbers a = operand(0), b = operand(1), c = operand(2);
    // These count the bits of their source.
    const bool followsSource =
        opcode == NUR_OP_BITFIND_MSB || opcode == NUR_OP_BITFIND_LSB || opcode == NUR_OP_ABS;
    // This is the format evalInteger() works in, and the steps below adjust it. Widening matters
    // for a 16-bit quotient: 0x10000 / 2 is 0x8000 in 32 bits, but cut to 16 bits first, the
    // dividend would be 0.
    EvalFormat format = followsSource ? a.shape.format : shape.format;
    // The chip selects one of these by a comparison, which has the first one's sign.
    if (isInteger && (opcode == NUR_OP_MAX || opcode == NUR_OP_MIN))
        format.type = a.shape.format.type;
    // A quotient depends on all bits of its sources.
    if (divides && shape.lanes == 1) format.width = std::max(format.width, 32u);
    // A move cuts no bits off; whoever reads the narrow type does.
    const bool keepsWidth = opcode == NUR_OP_MOV && isInteger && shape.lanes == 1 &&
                            !a.shape.format.isFloat() && a.shape.format.width > format.width &&
                            a.shape.format.width <= 32 && a.shape.groups == shape.groups;
    // Written in the source's own shape instead of the destination's, so a 32-bit value moved to a
    // 16-bit type keeps its upper half in the register.
    if (keepsWidth) return writeNumbers(inst_->dest, a);
    const bool isArithmetic = !isInteger && !evalIsBitwise(opcode);
    computeEach([&](uint32_t i, uint32_t) {
        bool isDefined = a[i].isDefined && (inst_->srcCount < 2 || b[i].isDefined) &&
                         (inst_->srcCount < 3 || c[i].isDefined);
        std::optional<uint64_t> bits;
        if (isArithmetic) {
            const auto value =
                evalFloat(opcode, a.shape.format.toFloat(a[i].bits),
                          b.shape.format.toFloat(b[i].bits), c.shape.format.toFloat(c[i].bits));
            if (value) bits = shape.format.fromFloat(*value);
            // Rounding toward zero is done afterwards: a double holds the product of two floats
            // exactly, so a result of larger magnitude was rounded away from zero. Taking one off
            // the bits moves either sign a step toward zero, for example from 0x3f800001 to
            // 0x3f800000, and turns an infinity from overflow into the largest finite number.
            if (opcode == NUR_OP_MUL && inst_->dest->rounding == NUR_ROUND_RTZ) {
                const double exact =
                    double{a.shape.format.toFloat(a[i].bits)} * b.shape.format.toFloat(b[i].bits);
                if (std::fabs(shape.format.toFloat(*bits)) > std::fabs(exact)) --*bits;
            }
        } else if (divides && format.fit(b[i].bits) == 0) {
            // What that gives is nobody's business, but must not spoil the others in its channel.
            bits = 0;
            // Packed lanes share the one isDefined of their word, so an undefined lane would take
            // its neighbours along. A quotient that has the channel to itself can be marked
            // undefined.
            isDefined = isDefined && shape.lanes > 1;
        } else {
            bits = evalInteger(opcode, format, a[i].bits, b[i].bits, c[i].bits);
        }
        if (!bits) throw EvalError{"an instruction that is not known"};
        // The bits are kept and just the flag changes. With a 32-bit format a shift by 31 is
        // defined and one by 32 is open, provided the input asks for open cases to be tracked.
        const bool isOpen = input_.leavesOpen &&
                            (isArithmetic ? isOpenFor(opcode, a.shape.format.toFloat(a[i].bits),
                                                      b.shape.format.toFloat(b[i].bits))
                                          : shifts(opcode) && b[i].bits >= format.width);
        return EvalNumber{*bits, isDefined && !isOpen};
    });
}

// Gives 1 or 0 for each component, in the shape of the first operand when there is a comparison.
// Callers need that shape to match the components with those of their destination.
EvalRun::Numbers EvalRun::conditions() {
    const uint32_t condition = inst_->condition;
    Numbers holds = {{{EvalType::Uint}}};
    if (condition == NUR_COND_NONE || condition == NUR_COND_HELPER ||
        condition == NUR_COND_NOTHELPER) {
        // An input that does not mention gl_HelperInvocation describes an invocation that is no
        // helper.
        const auto given = input_.values.find("gl_HelperInvocation");
        const bool isHelper = given != input_.values.end() && given->second.at(0);
        // Comparing the two booleans serves both helper conditions: with isHelper false, NOTHELPER
        // gives false == false, hence 1, and HELPER gives 0.
        holds.all.fill(
            {condition == NUR_COND_NONE || isHelper == (condition == NUR_COND_HELPER), true});
        return holds;
    }
    if (!hasSource(0)) return holds;
    // The range test relies on the conditions with one operand being numbered consecutively from
    // NOT to SELMSB.
    const bool comparesOne = condition >= NUR_COND_NOT && condition <= NUR_COND_SELMSB;
    if (!comparesOne && !hasSource(1)) return holds;
    const Numbers a = numbers(inst_->src[0]);
    // With one operand, b repeats a, so the loop and its check of isDefined need no special case.
    const Numbers b = comparesOne ? a : numbersLike(inst_->src[1], a.shape);
    holds.shape = a.shape;
    // The wider operand sets the number of groups, so that the loop reaches the end of both.
    holds.shape.groups = std::max(a.shape.groups, b.shape.groups);
    for (uint32_t i = 0; i < holds.size(); ++i) {
        const auto result =
            evalCondition(condition, a.shape.format, a[i].bits, b.shape.format, b[i].bits);
        if (!result) throw EvalError{"a condition that is not known"};
        holds.all[i] = {*result, a[i].isDefined && b[i].isDefined};
    }
    const bool takesAny = condition == NUR_COND_ANYMSB;
    if (!takesAny && condition != NUR_COND_ALLMSB) return holds;
    // ANYMSB starts at 0 and a component of 1 turns it to 1; ALLMSB starts at 1 and a component of
    // 0 turns it to 0. In both cases the value that decides equals takesAny.
    EvalNumber joined = {!takesAny, true};
    // The chip takes all components of a channel, also the one that a vector of three lacks.
    const uint32_t count = a.shape.lanes > 1 ? std::bit_ceil(a.shape.count) : holds.size();
    for (uint32_t i = 0; i < count; ++i) {
        // One undefined component makes the joined result undefined, even if another would already
        // decide it.
        joined.isDefined = joined.isDefined && holds[i].isDefined;
        if (holds[i].bits == takesAny) joined.bits = takesAny;
    }
    // Callers index by component, so each one gets the joined answer.
    holds.all.fill(joined);
    return holds;
}

// COMPARE gives a mask, SET one, CMP its last source; all three 0 when the condition fails.
void EvalRun::compare() {
    const Numbers holds = conditions();
    const EvalShape shape = shapeOf(inst_->dest);
    Numbers yes = {shape};
    const uint64_t mask = inst_->opcode == NUR_OP_COMPARE ? UINT64_MAX : 1;
    // A float destination gets 1.0 instead of the mask, for COMPARE as well as SET. CMP replaces
    // this default in the next step.
    yes.all.fill({shape.format.isFloat() ? shape.format.fromFloat(1) : mask, true});
    if (inst_->opcode == NUR_OP_CMP) yes = numbersLike(inst_->src[inst_->srcCount - 1], shape);
    computeEach([&](uint32_t i, uint32_t ordinal) {
        // With equally packed types, component i of the condition belongs to component i of the
        // result. Otherwise positions differ, and the running number of the component pairs them
        // up.
        const EvalNumber result = holds[holds.shape.lanes == shape.lanes ? i : ordinal];
        return result.bits && result.isDefined ? yes[i] : EvalNumber{0, result.isDefined};
    });
}

// Picks between two values by the condition. CMOV has its new value in source 2 and otherwise
// keeps what the destination holds; the other opcodes have the two values in sources 1 and 2.
void EvalRun::select() {
    const Numbers holds = conditions();
    const EvalShape shape = shapeOf(inst_->dest);
    const bool isMove = inst_->opcode == NUR_OP_CMOV;
    // To read the old destination it is turned into a source operand. Its swizzle is a write mask
    // there and would pick wrong channels as a source, and its modifier belongs to the write, so
    // the copy resets both and leaves the instruction alone.
    NUR_Operand old = *inst_->dest;
    old.swizzle = NUR_SWIZZLE_XYZW;
    old.modifier = 0;
    const Numbers yes = numbersLike(inst_->src[isMove ? 2 : 1], shape);
    const Numbers no = numbersLike(isMove ? &old : inst_->src[2], shape);
    computeEach([&](uint32_t i, uint32_t ordinal) -> Computed {
        const EvalNumber result = holds[holds.shape.lanes == shape.lanes ? i : ordinal];
        // An undefined condition makes the result undefined for CMOV too, rather than keeping the
        // old value.
        if (!result.isDefined) return EvalNumber{};
        // The flag beside the number is set just where CMOV falls back to the destination's old
        // value.
        return result.bits ? yes[i] : Computed{no[i], isMove};
    });
}

// Between packed and other types the components go over in their order.
void EvalRun::convert() {
    const NUR_Operand* dest = inst_->dest;
    const EvalShape shape = shapeOf(dest);
    const Numbers from = numbers(inst_->src[0]);
    // What a front end makes a bool of is 1 or 0 then. Behind that, CONVERT leaves any number.
    const bool comparesWithZero = functionOf(inst_)->shader->level <= NUR_LEVEL_HIGH_EXPANDED &&
                                  typeInfo(dest->typeId).flags & NUR_BUILTIN_BOOL &&
                                  !(typeInfo(inst_->src[0]->typeId).flags & NUR_BUILTIN_BOOL);
    // F2IRND rounds to even whatever rounding the destination names.
    const uint32_t rounding = inst_->opcode == NUR_OP_F2IRND ? NUR_ROUND_RTE + 0u : dest->rounding;
    computeEach([&](uint32_t i, uint32_t ordinal) {
        const bool isInStep = from.shape.lanes == 1 && shape.lanes == 1;
        // A packed vector of three leaves one lane without a component. It gets a defined 0,
        // because an undefined lane would spoil the one that shares its word.
        if (shape.lanes > 1 && ordinal >= shape.count) return EvalNumber{0, true};
        const EvalNumber value = from[isInStep ? i : ordinal];
        if (comparesWithZero) {
            const EvalFormat& format = from.shape.format;
            // Floats are compared as numbers because -0.0 has a bit set and must still give false.
            const bool isTrue =
                format.isFloat() ? format.toFloat(value.bits) != 0 : value.bits != 0;
            return EvalNumber{isTrue, value.isDefined};
        }
        const auto bits =
            evalConvert(value.bits, from.shape.format, shape.format, rounding, dest->modifier);
        if (!bits) throw EvalError{"a conversion that is not known"};
        // An integer that has no room for the float may be any.
        const bool isOpen = input_.leavesOpen && from.shape.format.isFloat() &&
                            !shape.format.isFloat() &&
                            std::fabs(from.shape.format.toFloat(value.bits)) >=
                                std::ldexp(1.0f, shape.format.width);
        // For a 32-bit integer, magnitudes from 2^32 on are open. 3e9 stays defined even when the
        // destination is signed.
        return EvalNumber{*bits, value.isDefined && !isOpen};
    });
}

// One element of an array whose index is computed.
void EvalRun::moveElement() {
    // LDARR has the array in source 0 and the index in source 1. STARR has the array as
    // destination, the index in source 0 and the value in source 1.
    const bool isRead = inst_->opcode == NUR_OP_LDARR;
    const NUR_Operand* array = isRead ? inst_->src[0] : inst_->dest;
    const NUR_Operand* index = inst_->src[isRead ? 1 : 0];
    uint32_t element = 0;
    // An index operand of the undefined kind selects element 0 instead of being read.
    if (index->kind != NUR_OPND_UNDEF) element = indexValue(read(index)[0], index->typeId);
    // If the place has a vertex, the computed index counts vertices; otherwise it counts registers
    // from the offset.
    Place place = placeOf(array);
    (place.vertex ? *place.vertex : place.offset) += element;
    const EvalShape shape = shapeOf(inst_->dest);
    const Numbers value =
        isRead ? numbersLike(array, shape, &place) : numbersLike(inst_->src[1], shape);
    if (isRead) return computeEach([&](uint32_t i, uint32_t) { return value[i]; });
    // The numbers are copied into the destination's shape, since writeNumbers() goes by the shape
    // it is given and value may have the source's format.
    Numbers result = {shape};
    for (uint32_t i = 0; i < result.size(); ++i) result.all[i] = value[i];
    writeNumbers(array, result, &place);
}

// The sources say the vertex and the register in the variable. Without a third one they say the
// vertex alone, behind the value of a store, and the operand's own index says the register.
void EvalRun::moveAttribute() {
    const bool isRead = inst_->opcode == NUR_OP_ATTR_LD;
    const NUR_Operand* attribute = isRead ? inst_->src[0] : inst_->dest;
    const auto index = [&](uint32_t i) {
        // A missing source counts as index 0, which lets the sums below cover the forms with fewer
        // sources.
        return hasSource(i) ? indexValue(read(inst_->src[i])[0], inst_->src[i]->typeId) : 0;
    };
    // A store with three sources has vertex, register and value in this order; with fewer, the
    // value comes first and the vertex second. A load has the attribute first, then vertex and
    // register.
    const bool isFilledStore = !isRead && hasSource(2);
    const uint32_t vertex = index(isFilledStore ? 0 : 1);
    Place place = placeOf(attribute);
    // An index that the operand already has is in place.vertex but means the register here, so it
    // moves to the offset before the next line replaces it. With own index 2 and vertex 5, the
    // offset grows by 2 and the vertex becomes 5. Without an own index, the 5 goes to the offset.
    place.offset += index(isFilledStore ? 1 : 2) + place.vertex.value_or(vertex);
    if (place.vertex) place.vertex = vertex;

    const NUR_Operand* from = inst_->src[isFilledStore ? 2 : 0];
    const Place to = isRead ? placeOf(inst_->dest) : place;
    // Aggregates go over register by register with their isDefined flags, without any conversion.
    if (isAggregate(inst_->dest->typeId)) {
        const Place source = isRead ? place : placeOf(from);
        for (uint32_t i = 0; i < regCountOf(inst_->dest->typeId); ++i) {
            registerAt(to, i) = registerAt(source, i);
        }
        return;
    }
    Numbers value = numbersLike(from, shapeOf(inst_->dest), isRead ? &place : nullptr);
    if (isRead) return computeEach([&](uint32_t i, uint32_t) { return value[i]; });
    // A store writes through writeNumbers() with its own place instead of computeEach(), and a
    // modifier is refused on this path.
    if (inst_->dest->modifier) throw EvalError{"a store with a modifier"};
    value.shape = shapeOf(inst_->dest);
    writeNumbers(inst_->dest, value, &place);
}

// Source 1 has four bits for each component of the result, which name one of source 0; source 2 has
// a bit for each byte that is written.
void EvalRun::shuffleBytes() {
    const NUR_Operand* dest = inst_->dest;
    const EvalShape shape = shapeOf(dest);
    // Components are one or two bytes wide; wider ones are refused, so the byte arithmetic below
    // covers just these two sizes.
    const uint32_t bytes = shape.format.width / 8;
    if (bytes > 2) throw EvalError{"a type that is not known"};
    const EvalRegister selectors = source(1);
    const EvalWord mask = source(2)[0];
    if (!mask.isDefined) throw EvalError{"a mask that nobody wrote"};
    // The source words are gathered in one run, group after group, so that a selector can reach
    // into the second register. They are copied before the first write, as are selectors and mask,
    // so the destination may overlap the sources.
    std::vector<EvalWord> from;
    for (uint32_t part = 0; part < shapeOf(inst_->src[0]).groups; ++part) {
        for (const EvalWord& word : swizzled(inst_->src[0], nullptr, part)) from.push_back(word);
    }
    const Place place = placeOf(dest);
    if (place.shift) throw EvalError{"bytes that do not start at x"};
    // A group is a register of 16 bytes, and the mask's 32 bits cover two at most.
    for (uint32_t byte = 0; byte < std::min(16 * shape.groups, 32u); ++byte) {
        if (!(mask.bits >> byte & 1)) continue;
        const uint32_t component = byte / bytes;
        const EvalWord selector = selectors[component / 8 % 4];
        // With two-byte components, byte 5 is the upper half of component 2, whose selector is in
        // bits 8 to 11. If that says 3, the byte comes from 3 * 2 + 1 = 7, the top byte of source
        // word 1.
        const uint32_t at = (selector.bits >> 4 * (component % 8) & 0xf) * bytes + byte % bytes;
        if (at / 4 >= from.size()) throw EvalError{"a component behind the register"};
        EvalWord& word = registerAt(place, 0, byte / 16)[byte / 4 % 4];
        const uint32_t shift = 8 * (byte % 4);
        // True if the mask has no lower byte of the same word. With mask 0b0110, byte 1 is the
        // first and byte 2 is not. The first byte drops the word's old isDefined, and later ones
        // can just clear it; bytes left unwritten have no say.
        const bool isFirst = !(mask.bits >> (byte & ~3u) & ((1u << byte % 4) - 1));
        word.bits = (word.bits & ~(0xffu << shift)) | (from[at / 4].bits >> 8 * (at % 4) & 0xff)
                                                          << shift;
        word.isDefined =
            (isFirst || word.isDefined) && from[at / 4].isDefined && selector.isDefined;
    }
}

// Replaces a field of bits in each channel of source 0 by the low bits of source 1. Offset and
// count come from single words and hold for all channels.
void EvalRun::insertBits() {
    const EvalRegister base = source(0), bits = source(1), third = source(2);
    EvalWord offset = third[0];
    // BITINSERT has the count in a source of its own, BITINSERT2 in the second channel of source
    // 2.
    EvalWord count = inst_->opcode == NUR_OP_BITINSERT ? source(3)[0] : third[1];
    if (inst_->opcode == NUR_OP_BITINSERT1) {  // both in one word
        // The count must be taken before the offset loses its upper bits. 0x0804 gives count 8 and
        // offset 4, hence the mask 0xff0.
        count = {offset.bits >> 8, offset.isDefined};
        offset.bits &= 0xff;
    }
    // Added in 64 bits, so that large values cannot wrap around and pass.
    if (uint64_t{offset.bits} + count.bits > 32) throw EvalError{"bits behind the word"};
    // The shift needs 64 bits as well: a count of 32 is allowed and gives a mask of all ones.
    const uint32_t mask = static_cast<uint32_t>(((uint64_t{1} << count.bits) - 1) << offset.bits);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t inserted =
            static_cast<uint32_t>(uint64_t{bits[channel].bits} << offset.bits);
        value[channel] = {(base[channel].bits & ~mask) | (inserted & mask),
                          base[channel].isDefined && bits[channel].isDefined && offset.isDefined &&
                              count.isDefined};
    }
    writeResult(value);
}

// Into the first two channels that are written.
void EvalRun::computeArc() {
    const EvalWord a = source(0)[0], b = source(1)[0];
    const auto pair = evalArcTrig(source(2)[0].bits, a.asFloat(), b.asFloat());
    if (!pair) throw EvalError{"a mode that is not known"};
    // The ordinal counts written channels, so a mask of y and w still gets the first result in y
    // and the second in w.
    computeEach([&](uint32_t, uint32_t ordinal) {
        return EvalNumber{std::bit_cast<uint32_t>((*pair)[ordinal % 2]),
                          a.isDefined && b.isDefined};
    });
}

// Some chips give these results as two factors; neither alone is the result, so that code which
// drops one is found out.
void EvalRun::computeFactors() {
    const bool isNewUnit = ztHW_HasFeature(ztGetHWCaps(), TZC_HW_DIV_TRIG_PI);
    const EvalRegister a = source(0);
    const EvalRegister b = source(1);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const double x = a[channel].asFloat();
        // The newer unit takes its argument in units of pi, the other in halves of it: for 0.5,
        // SINPI gives sin(pi/2) = 1 on the former and sin(pi/4), about 0.707, on the latter.
        const double angle = x * std::numbers::pi * (isNewUnit ? 1.0 : 0.5);
        double result = 0;
        switch (inst_->opcode) {
            case NUR_OP_PRE_LOG2:
                result = std::log2(x);
                break;
            case NUR_OP_PRE_DIV:
                result = x / b[channel].asFloat();
                break;
            case NUR_OP_SINPI:
                result = std::sin(angle);
                break;
            default:
                result = std::cos(angle);
        }
        // Source 1 is fetched in any case, but its flag counts only if the instruction has it.
        const bool isDefined =
            a[channel].isDefined && (inst_->srcCount < 2 || b[channel].isDefined);
        value[channel] = {std::bit_cast<uint32_t>(static_cast<float>(result)), isDefined, true};
    }
    const uint32_t enable = inst_->dest->swizzle;
    // The destination's swizzle has a bit for each written channel; these are the lowest and the
    // highest. They are used below once popcount has shown that there are exactly two.
    const int first = std::countr_zero(enable);
    const int second = std::bit_width(enable) - 1;
    // Until they are taken apart, two different arguments have two results.
    const auto isOneArgument = [&](const NUR_Operand* operand) {
        return operand->kind == NUR_OPND_IMMEDIATE ||
               nurSwizzleChannel(operand->swizzle, first) ==
                   nurSwizzleChannel(operand->swizzle, second);
    };
    // Splitting requires that both channels were computed from the same argument, since the second
    // one's own result is overwritten. In other cases each channel keeps its full result.
    if (isNewUnit && std::popcount(enable) == 2 &&
        std::ranges::all_of(sourcesOf(inst_), isOneArgument)) {
        // A result of 3 becomes 1.5 and 2, whose product is 3 again. The isDefined flags stay as
        // computed.
        value[first].bits = std::bit_cast<uint32_t>(value[first].asFloat() * 0.5f);
        value[second].bits = std::bit_cast<uint32_t>(2.0f);
    }
    writeResult(value);
}
