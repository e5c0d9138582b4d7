// What instructions compute, apart from memory and control flow.
#include <cmath>
#include <numbers>

#include "bed/eval_run.h"
#include "nur/opcode_classes.h"
#include "nur/type_table.h"
#include "nur/views.h"
#include "tzc/caps.h"
#include "tzc/nur_api.h"

using namespace tzc;

// Works out the result of one instruction, the one inst_ points to, and hands it to writeResult()
// or write(). compute() picks the function by opcode: atomics are sorted out first, and an opcode
// without a case of its own goes to computeVector() and, if that returns false, to
// computeChannels(). Values travel as registers of four words, each with its bits and a mark
// whether it is defined, and undefined inputs are mostly passed on as undefined results. What
// cannot be evaluated throws EvalError.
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
        case NUR_OP_COMPARE:
        case NUR_OP_SET:
        case NUR_OP_CMP:
            return compare();
        case NUR_OP_CMOV:
        case NUR_OP_CSELECT:
        case NUR_OP_SELECT:
            return select();
        case NUR_OP_CONVERT:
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
        case NUR_OP_INTRINSIC:
            return intrinsic();
        case NUR_OP_MOV:
            if (isAggregate(inst_->dest->typeId)) {
                return copyRegisters(inst_->dest, inst_->src[0]);
            }
            return computeChannels();
        default:
            if (!computeVector()) computeChannels();
    }
}

// The last stop for opcodes that nobody else took, so anything that is not componentwise, or that
// yields an aggregate, is refused here.
void EvalRun::computeChannels() {
    if (!NUR_Inst_IsComponentwise(inst_) || isAggregate(inst_->dest->typeId)) {
        throw EvalError{"an instruction that is not known"};
    }
    const uint32_t opcode = inst_->opcode;
    const EvalType type = typeOf(inst_->dest);
    const EvalRegister sources[] = {source(0), source(1), source(2)};
    const bool divides = type != EvalType::Float && (opcode == NUR_OP_DIV || opcode == NUR_OP_MOD ||
                                                     opcode == NUR_OP_REM || opcode == NUR_OP_IMOD);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!isWritten(channel)) continue;
        bool isDefined = true;
        for (uint32_t i = 0; i < inst_->srcCount; ++i) {
            isDefined = isDefined && sources[i][channel].isDefined;
        }
        const uint32_t b = sources[1][channel].bits;
        // What a division by zero gives is nobody's business.
        const bool isNothing = divides && b == 0;
        // For integers a zero divisor is swapped for 1 so that evalChannel() does not divide by
        // it: 7 / 0 is computed as 7 / 1, and the 7 is then marked undefined below.
        const auto bits = evalChannel(opcode, type, sources[0][channel].bits, isNothing ? 1 : b,
                                      sources[2][channel].bits);
        if (!bits) throw EvalError{"an instruction that is not known"};
        value[channel] = {*bits, isDefined && !isNothing};
    }
    writeResult(value);
}

// Whether the condition holds in each channel: 0 or 1.
std::array<EvalWord, 4> EvalRun::conditions() {
    const uint32_t condition = inst_->condition;
    std::array<EvalWord, 4> results;
    if (condition == NUR_COND_NONE) {
        results.fill({1, true});
        return results;
    }
    // Conditions from NOT to SELMSB look at one operand, which this range check can tell only
    // while the enum keeps them side by side. Source 1 is then not read as something to compare.
    const bool comparesOne = condition >= NUR_COND_NOT && condition <= NUR_COND_SELMSB;
    const EvalRegister a = source(0);
    const EvalRegister b = comparesOne ? a : source(1);
    const EvalType typeA = typeOf(inst_->src[0]);
    const EvalType typeB = comparesOne ? typeA : typeOf(inst_->src[1]);
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const auto holds = evalCondition(condition, typeA, a[channel].bits, typeB, b[channel].bits);
        if (!holds) throw EvalError{"a condition that is not known"};
        results[channel] = {*holds, a[channel].isDefined && b[channel].isDefined};
    }
    const bool takesAny = condition == NUR_COND_ANYMSB;
    if (!takesAny && condition != NUR_COND_ALLMSB) return results;
    // ANYMSB starts at 0 and one channel that holds turns it to 1; ALLMSB starts at 1 and one that
    // fails turns it to 0. Channels 1, 0, 1, 1 thus give 1 and 0. All four channels take part,
    // written or not, and a single undefined one makes the answer undefined.
    EvalWord joined = {!takesAny, true};
    for (const EvalWord& holds : results) {
        joined.isDefined = joined.isDefined && holds.isDefined;
        if (holds.bits == takesAny) joined.bits = takesAny;
    }
    results.fill(joined);
    return results;
}

// COMPARE gives a mask, SET one, CMP its last source; all three 0 when the condition fails.
void EvalRun::compare() {
    const auto holds = conditions();
    const bool isFloat = typeOf(inst_->dest) == EvalType::Float;
    const uint32_t one = isFloat ? std::bit_cast<uint32_t>(1.0f) : 1;
    const EvalRegister last = source(inst_->srcCount - 1);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        EvalWord yes = {one, true};
        // A mask is all bits set, which as a float would be a NaN, so COMPARE into a float gives
        // 1.0 like SET.
        if (inst_->opcode == NUR_OP_COMPARE && !isFloat) yes.bits = UINT32_MAX;
        if (inst_->opcode == NUR_OP_CMP) yes = last[channel];
        value[channel] = holds[channel].bits ? yes : EvalWord{0, true};
        // Comes last, as it has to override both outcomes: with an undefined condition neither the
        // value nor the 0 can be relied on.
        if (!holds[channel].isDefined) value[channel] = {};
    }
    writeResult(value);
}

void EvalRun::select() {
    const auto holds = conditions();
    const bool isMove = inst_->opcode == NUR_OP_CMOV;
    // CMOV has its value in source 2 and keeps what the destination held if the condition fails;
    // the others choose between sources 1 and 2.
    const EvalRegister yes = source(isMove ? 2 : 1);
    EvalRegister no = isMove ? EvalRegister{} : source(2);
    if (isMove) {
        const Place place = placeOf(inst_->dest);
        const EvalRegister& old = registerAt(place);
        // The destination's channel 0 lies at place.shift in the register. With a shift of 2,
        // channels 0 and 1 come from old[2] and old[3], and the loop ends before it leaves the
        // register.
        for (uint32_t channel = 0; channel + place.shift < NUR_CHANNEL_COUNT; ++channel) {
            no[channel] = old[channel + place.shift];
        }
    }
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!holds[channel].isDefined) continue;
        value[channel] = holds[channel].bits ? yes[channel] : no[channel];
    }
    writeResult(value);
}

void EvalRun::convert() {
    const NUR_Operand* dest = inst_->dest;
    if (evalIsNarrow(dest->typeId) || evalIsNarrow(inst_->src[0]->typeId)) {
        throw EvalError{"a conversion that is not known"};
    }
    const EvalType from = typeOf(inst_->src[0]);
    const EvalType to = typeOf(dest);
    // F2IRND fixes its rounding whatever the destination says.
    const uint32_t rounding = inst_->opcode == NUR_OP_F2IRND ? NUR_ROUND_RTE + 0u : dest->rounding;
    const EvalRegister in = source(0);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const auto bits = evalConvert(in[channel].bits, from, to, rounding, dest->modifier);
        if (!bits) throw EvalError{"a conversion that is not known"};
        value[channel] = {*bits, in[channel].isDefined};
    }
    // The conversion itself has saturated integers.
    if (to == EvalType::Float) return writeResult(value);
    // evalConvert() was already given the modifier, so an integer bypasses writeResult().
    write(dest, value);
}

// One element of an array whose index is computed.
void EvalRun::moveElement() {
    const bool isRead = inst_->opcode == NUR_OP_LDARR;
    const NUR_Operand* array = isRead ? inst_->src[0] : inst_->dest;
    const NUR_Operand* index = inst_->src[isRead ? 1 : 0];
    uint32_t element = 0;
    // An index operand of kind UNDEF stands for element 0.
    if (index->kind != NUR_OPND_UNDEF) element = indexValue(read(index)[0], index->typeId);
    if (!isRead) return write(array, source(1), element);
    const Place place = placeOf(array);
    writeResult(readFrom(array, registerAt(place, element), place.shift));
}

void EvalRun::insertBits() {
    const EvalRegister base = source(0), bits = source(1), third = source(2);
    EvalWord offset = third[0];
    EvalWord count = inst_->opcode == NUR_OP_BITINSERT ? source(3)[0] : third[1];
    if (inst_->opcode == NUR_OP_BITINSERT1) {  // both in one word
        // The count has to be taken out before the offset is cut to its low 8 bits: 0x0804 means
        // count 8, offset 4.
        count = {offset.bits >> 8, offset.isDefined};
        offset.bits &= 0xff;
    }
    // Added in 64 bits so that a huge offset or count cannot wrap round and pass.
    if (uint64_t{offset.bits} + count.bits > 32) throw EvalError{"bits behind the word"};
    // Count 8 at offset 4 gives the mask 0xff0, so inserting 0xAB into 0x12345678 makes
    // 0x12345AB8. The shifts use 64 bits because a count or an offset of 32 passes the check
    // above, and shifting a 32-bit word by 32 is undefined in C++.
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

// Some chips give these results as two factors; neither alone is the result, so that code which
// drops one is found out.
void EvalRun::computeFactors() {
    const bool isNewUnit = ztHW_HasFeature(ztGetHWCaps(), TZC_HW_DIV_TRIG_PI);
    const EvalRegister a = source(0);
    const EvalRegister b = source(1);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const double x = a[channel].asFloat();
        // With the feature the source counts in units of pi, without it in units of pi / 2: SINPI
        // gives 1 for 0.5 in the first case and for 1 in the second.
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
        const bool isDefined =
            a[channel].isDefined && (inst_->srcCount < 2 || b[channel].isDefined);
        value[channel] = {std::bit_cast<uint32_t>(static_cast<float>(result)), isDefined, true};
    }
    const uint32_t enable = inst_->dest->swizzle;
    // Splits the result when exactly two channels are written: the lowest gets half of it and the
    // highest gets 2, so their product is the result again. With mask 0b1010 and result 0.5,
    // channel 1 holds 0.25 and channel 3 holds 2.
    if (isNewUnit && std::popcount(enable) == 2) {
        const int first = std::countr_zero(enable);
        const int second = std::bit_width(enable) - 1;
        value[first].bits = std::bit_cast<uint32_t>(value[first].asFloat() * 0.5f);
        value[second].bits = std::bit_cast<uint32_t>(2.0f);
    }
    writeResult(value);
}
