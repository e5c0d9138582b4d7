/*
 * Turns lists of lanes into instructions on registers of four components. A wide operation goes
 * through opTo, which cuts its operands into groups of four lanes and hands each group to write;
 * write brings scattered lanes together with gathered and names them through operandOf. Building
 * and slicing values emits nothing. Instructions reach builder_ in the order of the calls, so
 * whatever copies an operand has to run before the instruction that reads it. For 64-bit results
 * join fills joined_, from which split can later take both words back without an instruction.
 */
#include "opencl/code.h"

#include <algorithm>
#include <bit>

namespace frontend::opencl {
namespace {

// Four 64-bit lanes fill two registers, so every count or step of registers is scaled by this.
uint32_t rowsOf(uint32_t format) {
    return widthOf(format) == 64 ? 2 : 1;
}

// The member that place names is the one that moves on after four lanes: the row for a uniform,
// the number for temps. Of six 64-bit lanes from temp 8, the first four lie in temp 8 and the last
// two in components 0 and 1 of temp 10.
Value inRegisters(Lane first, uint32_t Lane::*place, uint32_t format, uint32_t count) {
    Value value = {format, std::vector(count, first)};
    for (uint32_t i = 0; i < count; ++i) {
        value.lanes[i].*place += i / 4 * rowsOf(format);
        value.lanes[i].component = i % 4;
    }
    return value;
}

// The component is left out, since one operand can pick components of its register in any order.
// Comparing the bits keeps unequal constants apart.
bool shareOperand(const Lane& a, const Lane& b) {
    return a.kind == b.kind && a.number == b.number && a.row == b.row && a.bits == b.bits;
}

}  // namespace

// Any width other than 8, 16 and 64 falls through to the 32-bit formats.
uint32_t integerFormat(uint32_t width, bool isSigned) {
    if (width == 8) return isSigned ? ztSL_INT8 : ztSL_UINT8;
    if (width == 16) return isSigned ? ztSL_INT16 : ztSL_UINT16;
    if (width == 64) return isSigned ? ztSL_INT64 : ztSL_UINT64;
    return isSigned ? ztSL_INT : ztSL_UINT;
}

uint32_t typeOf(uint32_t format, uint32_t count) {
    for (const ztSHADER_TYPE_INFO& type : ztvShaderTypeInfo) {
        // Beyond four lanes the type has to have rows of four components. Sixteen 32-bit lanes
        // need (16 + 3) / 4 = 4 rows, and eight 64-bit lanes need 2 * 2 = 4 as well.
        const bool isVector = count > 4 ? type.components == 4 && type.rowType == type.type
                                        : type.components == count;
        if (isVector && type.rows == (count + 3) / 4 * rowsOf(format) && !type.isPacked &&
            ztTYPE_GetFormat(type.type) == format && type.category != ztCATEGORY_SAMPLER &&
            type.category != ztCATEGORY_CL_SAMPLER && type.category != ztCATEGORY_CL_IMAGE)
            return type.type;
    }
    throw Error(Error::BadSource, "a vector of " + std::to_string(count));
}

// ---- values

Value Value::slice(uint32_t first, uint32_t most) const {
    // An empty value comes back too, so opTo can slice an operand that was not given. For longer
    // values a start past the end throws, while a short last group is cut: slice(4, 4) of six
    // lanes gives two.
    if (count() <= 1) return *this;
    if (first >= count()) throw Error(Error::BadSource, "a lane that its vector does not have");
    return {format, {lanes.begin() + first, lanes.begin() + std::min(count(), first + most)}};
}

Value Value::spread(uint32_t total) const {
    // A vector is returned as it is, even when its count differs from the total.
    return count() == 1 ? Value{format, std::vector(total, lanes[0])} : *this;
}

Value& Value::operator+=(const Value& more) {
    // The first piece decides the format; lanes added later are taken under it without conversion.
    if (lanes.empty()) format = more.format;
    lanes.insert(lanes.end(), more.lanes.begin(), more.lanes.end());
    return *this;
}

std::optional<uint64_t> Value::constant() const {
    // A value without lanes makes at() throw, so callers need at least one lane.
    return lanes.at(0).kind == ztSL_KIND_CONSTANT ? std::optional(lanes[0].bits) : std::nullopt;
}

Value constant(uint64_t bits, uint32_t format) {
    // Bits above the width are cut off, so UINT64_MAX in a 16-bit format becomes 0xffff. Equal
    // constants thus have equal bits, which shareOperand compares.
    return {format, {{.bits = bits & UINT64_MAX >> (64 - widthOf(format))}}};
}

Value floatConstant(float number) {
    return constant(std::bit_cast<uint32_t>(number), ztSL_FLOAT);
}

Value valueOf(ztUNIFORM* uniform, uint32_t format, uint32_t count) {
    const Lane first = {.kind = ztSL_KIND_UNIFORM, .number = uniform->index, .uniform = uniform};
    return inRegisters(first, &Lane::row, format, count);
}

Value inTemps(uint32_t first, uint32_t format, uint32_t count) {
    return inRegisters({ztSL_KIND_TEMP, first}, &Lane::number, format, count);
}

// ---- instructions

Value Code::temps(uint32_t format, uint32_t count) {
    ztSHADER* shader = builder_.shader();
    // Six 64-bit lanes take (6 + 3) / 4 = 2 groups of two registers, hence 4 temps. The temps are
    // declared as uints whatever the format, which lives in the Value alone.
    const uint32_t registers = (count + 3) / 4 * rowsOf(format);
    const Value made =
        inTemps(ztSHADER_NewTempRegs(shader, registers, ztTYPE_UINT_X4), format, count);
    // An inlined copy of a function gets pairs of temps of its own only where a variable names
    // them.
    for (uint32_t first = 0; made.isLong() && shader->currentFunction && first < count;
         first += 4) {
        const uint32_t temp = made.lanes[first].number;
        check(ztSHADER_AddVariable(shader, ("long#" + std::to_string(temp)).c_str(),
                                   typeOf(format, made.slice(first, 4).count()), 1, temp));
    }
    return made;
}

// The lanes lie in one register, or are one constant.
Operand Code::operandOf(const Value& value, bool keepsHalves) {
    // An empty operand is what lets write and jump serve instructions with fewer operands.
    if (!value.count()) return {};
    // Outside a conversion a half is passed as a 16-bit integer, so that its bits are moved
    // unchanged.
    const uint32_t format = value.isHalf() && !keepsHalves ? uint32_t{ztSL_UINT16} : value.format;
    const Lane& first = value.lanes[0];
    if (first.kind == ztSL_KIND_CONSTANT)
        return Operand::constant(format, first.bits, value.count()).as(format);
    Operand whole = first.uniform ? builder_.read(first.uniform, format, 4)
                                  : Operand::of(first.kind, first.number, format, 4);
    whole.offset = first.row;
    std::vector<uint32_t> components;
    // The components become a swizzle, so reordering lanes inside one register costs no
    // instruction.
    for (const Lane& lane : value.lanes) components.push_back(lane.component);
    return whole.picked(components);
}

Value Code::gathered(const Value& value) {
    const auto isWithFirst = [&](const Lane& lane) { return shareOperand(lane, value.lanes[0]); };
    // For an empty value all_of is true without looking at lanes[0]. Lanes of temps 5 and 7 do not
    // share an operand and are moved into a new temp first.
    return std::ranges::all_of(value.lanes, isWithFirst) ? value : copy(value);
}

void Code::write(uint32_t opcode, const Value& target, const Value& a, const Value& b,
                 const Modifiers& modifiers) {
    const bool converts = opcode == ztSL_CONV;
    // The target is not gathered: a copy of it would take the result in its place. Its lanes
    // therefore have to lie in one register already.
    builder_.add({opcode, operandOf(target, converts), operandOf(gathered(a), converts),
                  operandOf(gathered(b)), modifiers.condition, modifiers.rounding,
                  modifiers.saturates});
}

// One instruction for each operand that lanes of a register come from.
void Code::move(const Value& target, const Value& value) {
    const Value whole = value.spread(target.count());
    for (uint32_t first = 0; first < target.count(); first += 4) {
        // Writing t9.xyzw from t1.x, t2.y, t1.z and a constant makes three moves: t9.xz from
        // t1.xz, then t9.y, then t9.w. They run one after another, so the target must not hold a
        // lane that a later one still reads.
        std::vector<std::pair<Value, Value>> moves;
        for (uint32_t i = first; i < std::min(first + 4, target.count()); ++i) {
            auto same = std::ranges::find_if(moves, [&](const auto& known) {
                return shareOperand(known.second.lanes[0], whole.lanes.at(i));
            });
            if (same == moves.end()) same = moves.emplace(same);
            same->first += target[i];
            // The source takes the target's format, so this copies bits and converts nothing.
            same->second += whole[i].as(target.format);
        }
        for (const auto& [to, from] : moves) builder_.move(operandOf(to), operandOf(from));
    }
}

Value Code::copy(const Value& value) {
    const Value result = temps(value.format, value.count());
    move(result, value);
    return result;
}

Value Code::opTo(uint32_t format, uint32_t opcode, const Value& a, const Value& b,
                 const Modifiers& modifiers) {
    // A scalar operand is repeated: sixteen lanes and a scalar give sixteen lanes in four
    // instructions.
    const Value result = temps(format, std::max(a.count(), b.count()));
    for (uint32_t first = 0; first < result.count(); first += 4)
        write(opcode, result.slice(first, 4), a.slice(first, 4), b.slice(first, 4), modifiers);
    return result;
}

Value Code::select(const Value& condition, const Value& ifTrue, const Value& ifFalse) {
    const auto isAll = [](const Value& value, uint64_t bits) {
        return std::ranges::all_of(
            value.lanes, [&](const Lane& lane) { return shareOperand(lane, {.bits = bits}); });
    };
    // What a comparison of vectors gives.
    if (condition.count() == ifTrue.count() && ifTrue.width() == 32 && isAll(ifTrue, UINT32_MAX) &&
        isAll(ifFalse, 0))
        return condition.as(ifTrue.format);
    // A 64-bit choice is made for the low and the high words apart, under the same condition.
    if (ifTrue.isLong()) {
        const auto yes = split(ifTrue), no = split(ifFalse.as(ifTrue.format));
        const Value low = select(condition, yes.first, no.first);
        return join(low, select(condition, yes.second, no.second)).as(ifTrue.format);
    }
    const Value result =
        temps(ifTrue.format, std::max({condition.count(), ifTrue.count(), ifFalse.count()}));
    for (uint32_t first = 0; first < result.count(); first += 4) {
        // Nothing may come between the two halves.
        const Value holds = gathered(condition.slice(first, 4));
        const Value yes = gathered(ifTrue.slice(first, 4));
        const Value no = gathered(ifFalse.slice(first, 4).as(ifTrue.format));
        // The first instruction fills the lanes whose condition is zero and the second the others,
        // so between them the whole group is written.
        write(ztSL_CMP, result.slice(first, 4), holds, no, {ztSL_COND_Z});
        write(ztSL_CMP, result.slice(first, 4), holds, yes, {ztSL_COND_NZ});
    }
    return result;
}

Value Code::convert(uint32_t format, const Value& value, const Modifiers& modifiers) {
    if (format == value.format) return value;
    // The order of the cases below matters: each recursive step removes one obstacle, until a
    // single instruction or a plain change of format is left.
    const bool toFloat = Value{format}.isFloat();
    const bool hasHalf = format == ztSL_FLOAT16 || value.isHalf();
    // An instruction would take the bits of a constant for those of a float.
    if (value.isHalf() && value.constant()) return convert(format, copy(value), modifiers);
    // Between halves and integers the way leads through a 32-bit float.
    if (toFloat != value.isFloat() && hasHalf)
        return convert(format, convert(ztSL_FLOAT, value, modifiers), modifiers);
    // I2F reads the whole word, which has the sign of whoever wrote it.
    if (toFloat && !value.isFloat() && value.width() < 32)
        return convert(format, convert(ztSL_INT, value), modifiers);
    if (toFloat != value.isFloat() && !modifiers.rounding && !modifiers.saturates)
        return opTo(format, toFloat ? ztSL_I2F : ztSL_F2I, value);
    // Between integers of one width just the reading of the bits changes. Saturation has to go on
    // to the conversion, since -1 as a saturated uint is 0 and not 0xffffffff.
    if (!toFloat && !value.isFloat() && value.width() == widthOf(format) && !modifiers.saturates)
        return value.as(format);
    // The conversion learns the source format from its second operand, a constant.
    return opTo(format, ztSL_CONV, value, constant(value.format), modifiers);
}

Value Code::widened(const Value& value) {
    return value.isHalf() ? convert(ztSL_FLOAT, value) : value;
}

Value Code::narrowed(uint32_t format, const Value& result) {
    return format == ztSL_FLOAT16 ? convert(format, result, {.rounding = ztSL_ROUND_RTNE}) : result;
}

Value Code::join(const Value& low, const Value& high) {
    const uint32_t format = integerFormat(2 * low.width());
    // The two words are remembered for each lane under the temp and component of the result. split
    // hands out these same lanes, so their temps must keep their contents for as long as the
    // joined value is in use.
    if (low.width() == 32) {
        const Value whole = opTo(format, ztSL_MOV_LONG, low.as(ztSL_UINT), high.as(ztSL_UINT));
        for (uint32_t i = 0; i < whole.count(); ++i)
            joined_[{whole.lanes[i].number, i % 4}] = {low[i].lanes[0], high[i].lanes[0]};
        return whole;
    }
    // Both halves are widened as unsigned, or a low byte of 0x80 would become 0xff80 and spoil the
    // upper one. Bytes 0x12 and 0x34 give 0x1200 | 0x34 = 0x1234.
    const Value upper =
        op(ztSL_LSHIFT, convert(format, high.signedIf(false)), constant(low.width()));
    return op(ztSL_OR_BITWISE, convert(format, low.signedIf(false)), upper);
}

std::pair<Value, Value> Code::split(const Value& value) {
    const Value whole = value.signedIf(false);
    const uint32_t half = value.width() / 2, format = integerFormat(half);
    if (value.isLong()) {
        Value low, high;
        for (const Lane& lane : value.lanes) {
            // A constant lane has number 0 and could match the entry of temp 0, hence the test of
            // the kind. One lane without known words sends the whole vector through the
            // instructions.
            const auto words = joined_.find({lane.number, lane.component});
            if (lane.kind != ztSL_KIND_TEMP || words == joined_.end())
                return {opTo(format, ztSL_LONGLO, whole), opTo(format, ztSL_LONGHI, whole)};
            low.lanes.push_back(words->second.first);
            high.lanes.push_back(words->second.second);
        }
        return {low, high};
    }
    // 0x1234 splits into 0x34 and 0x12; the unsigned shift brings zeros in from above.
    return {convert(format, whole), convert(format, op(ztSL_RSHIFT, whole, constant(half)))};
}

void Code::jump(uint32_t label, uint32_t condition, const Value& a, const Value& b) {
    // Nothing is gathered here, so each side has to lie in one register or be one constant. The
    // second is compared in the format of the first.
    builder_.jumpIf(condition, operandOf(a), operandOf(b.as(a.format)), label);
}

}  // namespace frontend::opencl
