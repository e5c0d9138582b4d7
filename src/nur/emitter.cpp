/*
 * Builds operands and inserts instructions at one place in a function: before or after an
 * instruction, at the start, or at the end. Values and destinations hold copies of operands, and
 * each change returns a new copy, so one can be reused freely. Every instruction goes through
 * addInst, which remembers the first and last one added. The first error is kept and turns later
 * insertions into no-ops, so callers can chain calls and ask once, through finish, which also
 * hands the added range to the upkeep's record function.
 */
#include "nur/emitter.h"

#include <algorithm>
#include <bit>
#include <cassert>

#include "nur/code/labels.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

namespace tzc {

// ---- values

Value::Value(const NUR_Operand* operand) : operand_(*operand) {
    // Works on the copy, so the operand passed in stays a destination if it was one. Target::op
    // relies on this to give back what it has just written as something to read.
    NUR_Operand_Change2Src_WShift(&operand_);
}

Value::Value(const NUR_Symbol* symbol, uint32_t typeId) {
    operand_.kind = NUR_OPND_SYMBOL;
    operand_.symbol = const_cast<NUR_Symbol*>(symbol);
    operand_.typeId = typeId == NUR_NONE ? symbol->typeId : typeId;
    operand_.precision = symbol->precision;
    // Zero stands for a type without an enable of its own, which is then read through the full
    // swizzle.
    const uint32_t enable =
        isBuiltinType(operand_.typeId) ? NUR_TypeId_Conv2Enable(operand_.typeId) : 0;
    operand_.swizzle = NUR_Enable_2_Swizzle(enable ? enable : uint32_t{NUR_ENABLE_XYZW});
}

// Takes the bits of the number, not its integer value: 1.0f is stored as 0x3f800000.
Value::Value(float number) : Value(immediate(NUR_TYPE_FLOAT, std::bit_cast<uint32_t>(number))) {}

Value Value::immediate(uint32_t typeId, uint32_t bits) {
    Value value;
    NUR_Operand_SetImmediate(&value.operand_, typeId, bits);
    return value;
}

Value Value::constant(const NUR_Const* constant) {
    Value value;
    NUR_Operand_SetConst(&value.operand_, constant->typeId, constant->id);
    return value.withSwizzle(isBuiltinType(constant->typeId)
                                 ? NUR_TypeId_Conv2Swizzle(constant->typeId)
                                 : uint32_t{NUR_SWIZZLE_XYZW});
}

// The last letter fills the remaining channels, so "xy" reads x, y, y, y. At least one letter is
// needed, as the index is counted back from the size.
Value Value::swizzled(std::string_view channels) const {
    uint32_t swizzle = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const char letter = channels[std::min<size_t>(channel, channels.size() - 1)];
        swizzle = nurSwizzleSetChannel(swizzle, channel, letter - 'x');  // w wraps round to 3
    }
    return swizzled(swizzle);
}

// Selects among the channels the value already reads, whereas withSwizzle replaces them. A value
// read as zwzw and then swizzled yyyy becomes wwww.
Value Value::swizzled(uint32_t swizzle) const {
    uint32_t composed = 0;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t read = nurSwizzleChannel(swizzle, channel);
        composed =
            nurSwizzleSetChannel(composed, channel, nurSwizzleChannel(operand_.swizzle, read));
    }
    return withSwizzle(composed);
}

Value Value::withSwizzle(uint32_t swizzle) const {
    Value value = *this;
    value.operand_.swizzle = swizzle;
    return value;
}

Value Value::as(uint32_t typeId) const {
    Value value = *this;
    value.operand_.typeId = typeId;
    return value;
}

// Negates the value as a whole, with the absolute value applied first. So |x| becomes -|x|, and
// negating that gives |x| again. For |-x| the inner sign is cleared before the flip, which makes
// it -|x| as well.
Value Value::negated() const {
    Value value = *this;
    NUR_Operand& source = value.operand_;
    // In |-x| the negation says nothing.
    if (source.modifierOrder == NUR_MODORDER_NEG_FIRST && source.modifier & NUR_SRCMOD_ABS) {
        source.modifier &= ~NUR_SRCMOD_NEG;
    }
    source.modifier ^= NUR_SRCMOD_NEG;
    const bool hasBoth = source.modifier & NUR_SRCMOD_NEG && source.modifier & NUR_SRCMOD_ABS;
    source.modifierOrder = hasBoth ? NUR_MODORDER_ABS_FIRST : NUR_MODORDER_NONE;
    return value;
}

// A negation is dropped, as the sign has no effect under an absolute value.
Value Value::absolute() const {
    Value value = *this;
    value.operand_.modifier = (operand_.modifier & ~NUR_SRCMOD_NEG) | NUR_SRCMOD_ABS;
    value.operand_.modifierOrder = NUR_MODORDER_NONE;
    return value;
}

Value Value::element(int32_t index) const {
    Value value = *this;
    NUR_Operand_SetRelIndexingImmed(&value.operand_, index);
    // The index is a constant now, so no channel of an index register may remain from the copied
    // operand.
    value.operand_.indexMode = NUR_INDEX_NONE;
    return value;
}

Value Value::indexedBy(const Value& index) const {
    Value value = *this;
    if (!index.symbol()) return value;  // its register could not be made
    NUR_Operand_SetRelIndexing(&value.operand_, index.symbol()->id);
    // Only the first channel of the index counts: one swizzled to y gives NUR_INDEX_X + 1.
    value.operand_.indexMode = NUR_INDEX_X + nurSwizzleChannel(index.operand_.swizzle, 0);
    return value;
}

Value Value::withSubIndex(uint32_t subIndex) const {
    Value value = *this;
    value.operand_.subIndex = subIndex;
    return value;
}

void Value::storeIn(NUR_Operand* source) const {
    NUR_Operand_Copy(source, &operand_);
}

Dest::Dest(const NUR_Operand* operand) : operand_(*operand) {
    NUR_Operand_Change2Dest(&operand_);
}

Dest Dest::only(uint32_t enable) const {
    Dest dest = *this;
    // A destination keeps its enable in the field where a source keeps its swizzle.
    dest.operand_.swizzle = enable;
    return dest;
}

Dest Dest::as(uint32_t typeId) const {
    Dest dest = *this;
    dest.operand_.typeId = typeId;
    return dest;
}

Dest Dest::withModifier(uint32_t destModifier) const {
    Dest dest = *this;
    dest.operand_.modifier = destModifier;
    return dest;
}

void Dest::storeIn(NUR_Operand* dest) const {
    NUR_Operand_Copy(dest, &operand_);
}

// The type must be a built-in one, since its component type comes from the table.
Value scalarOf(const Value& vector, uint32_t channel) {
    return vector.channel(channel).as(builtinType(vector.typeId()).componentTypeId);
}

TZC_ERR addRegister(NUR_Shader* shader, uint32_t typeId, uint32_t precision, NUR_Symbol** outReg) {
    // A type that lists no registers still gets one.
    const uint32_t count = std::max(typeInfo(typeId).regCount, 1u);
    const uint32_t first = NUR_Shader_AllocVirRegs(shader, count);
    uint32_t id;
    TZC_TRY(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, first, typeAt(shader, typeId),
                                 NUR_STORAGE_NONE, &id));
    *outReg = symbolAt(shader, id);
    (*outReg)->precision = precision;
    // The end is one past the last register: 4 registers from 10 on end at 14. It is set only for
    // symbols that span several.
    if (count > 1) (*outReg)->endVirReg = first + count;
    return TZC_OK;
}

// ---- the emitter

Emitter Emitter::before(NUR_Inst* inst, Upkeep upkeep) {
    return {functionOf(inst), Place::Before, inst, upkeep};
}
Emitter Emitter::after(NUR_Inst* inst, Upkeep upkeep) {
    return {functionOf(inst), Place::After, inst, upkeep};
}
Emitter Emitter::atStart(NUR_Function* function, Upkeep upkeep) {
    return {function, Place::Start, nullptr, upkeep};
}
Emitter Emitter::atEnd(NUR_Function* function, Upkeep upkeep) {
    return {function, Place::End, nullptr, upkeep};
}
// A null instruction means the end of the function.
Emitter Emitter::beforeOrAtEnd(NUR_Function* function, NUR_Inst* inst, Upkeep upkeep) {
    return {function, inst ? Place::Before : Place::End, inst, upkeep};
}

// After a failure finish must have been called, or this assertion fires in debug builds.
Emitter::~Emitter() {
    assert((isFinished_ || !err_) && "a failure that nobody has asked for");
}

// Keeps the first error. It also returns false when the step at hand went well but an earlier one
// had failed.
bool Emitter::check(TZC_ERR err) {
    if (!err_) err_ = err;
    return !err_;
}

// Hands over the range once; later calls only return the error. After a failure the instructions
// added until then are still recorded, as they remain in the function. Instructions added after
// this call are not reported.
TZC_ERR Emitter::finish() {
    if (!isFinished_ && first() && upkeep_.record) {
        check(upkeep_.record(upkeep_.analysis, {first_, last_}));
    }
    isFinished_ = true;
    return err_;
}

// On failure the value is empty. Callers may pass it on unchecked, because the kept error stops
// addInst before it looks at its sources.
Value Emitter::newRegister(uint32_t typeId) {
    NUR_Symbol* reg;
    if (err_ || !check(addRegister(function_->shader, typeId, precision_, &reg))) return {};
    return reg;
}

Value Emitter::constant(uint32_t typeId, std::span<const uint32_t> bits) {
    // Components beyond the given bits stay zero. The caller must not pass more words than the
    // constant has room for, as the copy does not check.
    decltype(NUR_Const::value) value = {};
    std::ranges::copy(bits, value.u32);
    uint32_t id;
    if (err_ || !check(NUR_Shader_AddConstant(function_->shader, typeId, &value, &id))) return {};
    return Value::constant(constantAt(function_->shader, id));
}

// Inserts one instruction and fills its sources in order. Returns null once an error is held,
// including one from an operand in the middle, in which case the instruction stays in the
// function.
NUR_Inst* Emitter::addInst(uint32_t opcode, uint32_t typeId, Sources sources, uint32_t condition) {
    if (err_) return nullptr;
    NUR_Inst* inst;
    // Each new instruction goes directly before the same anchor, so a sequence keeps the order of
    // the calls.
    if (place_ == Place::Before) {
        check(NUR_Function_AddInstructionBefore(function_, opcode, typeId, anchor_, /*keepBlock=*/1,
                                                &inst));
    } else if (place_ == Place::End) {
        check(NUR_Function_AddInstruction(function_, opcode, typeId, &inst));
    } else if (NUR_Inst* previous = last_ ? last_ : anchor_) {
        check(NUR_Function_AddInstructionAfter(function_, opcode, typeId, previous, /*keepBlock=*/1,
                                               &inst));
    } else {
        check(NUR_Function_PrependInstruction(function_, opcode, typeId, &inst));
    }
    if (err_) return nullptr;
    if (!first_) first_ = inst;
    last_ = inst;
    inst->condition = condition;
    uint32_t slot = 0;
    for (const Value& source : sources) {
        const uint32_t kind = source.operand().kind;
        const bool isPlain =
            namesSymbol(kind) || kind == NUR_OPND_IMMEDIATE || kind == NUR_OPND_CONST;
        // A plain operand is copied into the one the instruction already has. Slots beyond its
        // source count have none to copy into and take the other path.
        if (isPlain && slot < inst->srcCount) {
            source.storeIn(inst->src[slot]);
        } else if (kind != NUR_OPND_NONE) {
            // Argument lists and texture modifiers have operands inside, which nobody may share.
            NUR_Operand* own;
            if (!check(NUR_Function_DupFullOperand(function_, &source.operand(), &own)))
                return nullptr;
            // Lets an instruction take more sources than it was made with: a source in slot 2
            // raises a count of 2 to 3.
            inst->srcCount = std::max<uint32_t>(inst->srcCount, slot + 1);
            NUR_Inst_SetSource(inst, slot, own);
        }
        // An empty value leaves its slot as it is but still counts, so later sources keep their
        // positions.
        ++slot;
    }
    return inst;
}

// Writes into the given destination, whose type becomes that of the instruction, and returns it as
// a source for the next step. An opcode that has no destination operand is an invalid argument.
Value Emitter::Target::op(uint32_t opcode, Sources sources, uint32_t condition) {
    const NUR_Operand& dest = dest_.operand();
    NUR_Inst* inst = code_.addInst(opcode, dest.typeId, sources, condition);
    if (inst && code_.check(inst->dest ? TZC_OK : TZC_ERR_INVALID_ARGUMENT))
        dest_.storeIn(inst->dest);
    return &dest;
}

// If no register can be made, the error is already held and the instruction is not added.
Value Emitter::op(uint32_t opcode, uint32_t typeId, Sources sources, uint32_t condition) {
    return into(newRegister(typeId)).op(opcode, sources, condition);
}

void Emitter::effect(uint32_t opcode, Sources sources, uint32_t typeId) {
    addInst(opcode, typeId, sources, 0);
}

// ---- control flow

NUR_Label* Emitter::newLabel(const char* name) {
    uint32_t id;
    if (err_ || !check(NUR_Function_AddLabel(function_, name, &id))) return nullptr;
    return labelAt(function_, id);
}

// Puts the label at the current place and ties both ways: the instruction names the label, and the
// label's definition points back. A null label from a failed newLabel is not touched, as the same
// error makes addInst return null.
void Emitter::place(NUR_Label* label) {
    NUR_Inst* inst = addInst(NUR_OP_LABEL, NUR_TYPE_UNKNOWN, {}, 0);
    if (!inst) return;
    NUR_Operand_SetLabel(inst->dest, label);
    label->definition = inst;
}

void Emitter::addJump(uint32_t opcode, uint32_t condition, Sources sources, NUR_Label* label) {
    NUR_Inst* inst = addInst(opcode, NUR_TYPE_UNKNOWN, sources, condition);
    // Linking comes after insertion because it needs the finished instruction; its failure is kept
    // like any other.
    if (inst) check(linkJump(function_, inst, label));
}

void Emitter::call(NUR_Function* callee) {
    NUR_Inst* inst = addInst(NUR_OP_CALL, NUR_TYPE_UNKNOWN, {}, 0);
    // The callee takes the destination operand, so a call returns no value through it.
    if (inst) NUR_Operand_SetFunction(inst->dest, callee);
}

}  // namespace tzc
