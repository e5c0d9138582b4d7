// Turns the emit rows of a matched pattern into machine instructions, one for each row:
//
//     TEXLDP t1, sampler, t2      rcp    r5.xyzw, r2.w      r5 is a scratch register
//                                 mul    r5, r2, r5
//                                 texld  r1, r5, sampler
//
// emitRow() has the steps. An example is the row emit(MC_OP_MAD, {4, 2, 3, -5}), which here stands
// for `MUL t2.x, a.x, 3.7` and `SUB t3.x, t2.x, b.y`. a is in r1, b in r2, and t3.x in r4.y:
//
//     setDestination()        mad  r4.x, …                      the channels are still those of t3
//     placeConstants()        mad  r4.x, …, c5.x, …
//     _ztCG_EncodeSource()    mad  r4.x, r1.x, c5.x, -r2.y
//     sendRow()               mad  r4.y, r1.x, c5.x, -r2.y      now they are those of the register
//
// What the instruction reads for a name in its row follows from the binding of the name, by the
// first of these that holds:
//
//     scratch is set     that register: a scratch register, a producer's result, or the copy of a
//                        source, which serves in its place from the moment that it is made
//     sourceRow is set   the source of the matched instruction
//     targetRow is set   the pattern's result, as an earlier row has left it
#include "legacy/codegen/engine/copies.h"
#include "legacy/codegen/engine/operands.h"
#include "legacy/codegen/engine/send.h"

using namespace tzc;
using namespace tzc::cg;
using namespace mcField;

namespace {

constexpr uint32_t kScratchWidths = B - A;  // the names of one scratch register, see Reference

class Emission {
  public:
    Emission(ztCODEGEN* codegen, Match& match)
        : codegen_(codegen), match_(match), rows_(match.emitRows()) {}

    ztSTATUS run() {
        TZC_TRY(extendNarrowSources(codegen_, match_));
        for (; !rows_.empty(); rows_ = rows_.subspan(1)) {
            codegen_->addressComponentsInUse = 0;
            TZC_TRY(emitRow());
            releaseScratch(codegen_);
        }
        return ztSTATUS_OK;
    }

  private:
    const ztCG_PATTERN_ROW& current() const { return rows_[0]; }
    std::span<const ztCG_PATTERN_ROW> rowsBehind() const { return rows_.subspan(1); }

    ztSTATUS emitRow();
    bool isResult(int8_t reference) const;
    bool isLastToGiveResult() const;

    uint32_t _ztCG_GetReferenceMask(uint32_t reference) const;
    ztSTATUS _ztCG_FindReference(int8_t reference, ztCG_BINDING** binding);

    ztSTATUS setDestination(Row& row);
    ztSTATUS writeResult(Row& row);

    bool _ztCG_GetConstSource(uint32_t slot, uint32_t* bits) const;
    ztSTATUS placeConstants(Row& row);
    ztSTATUS _ztCG_EncodeSource(Row& row, uint32_t slot);
    ztSTATUS readBinding(Row& row, uint32_t slot);

    void setType(Row& row) const;

    ztCODEGEN* codegen_;
    Match& match_;
    std::span<const ztCG_PATTERN_ROW> rows_;  // from the current one on
};

ztSTATUS Emission::emitRow() {
    const ztCG_PATTERN_ROW& pattern = current();
    Row row = {.codegen = codegen_, .match = &match_, .inst = instruction(pattern.opcode)};
    row.givesResult = isResult(pattern.dest) && sl::roleOf(match_.last()) == sl::Role::Written;
    row.saturatesResult = row.givesResult && isLastToGiveResult() && match_.last().saturate &&
                          sl::isFloat(row.format());
    mcSet(row.inst, kCondition, machineCondition(row.first().target.condition));
    mcSet(row.inst, kSaturate, row.saturatesResult);

    if (row.givesResult) TZC_TRY(saveOverwrittenSources(codegen_, match_, rowsBehind()));
    TZC_TRY(setDestination(row));
    TZC_TRY(placeConstants(row));
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) TZC_TRY(_ztCG_EncodeSource(row, slot));
    if (pattern.sampler)
        TZC_TRY(setSampler(codegen_, row.inst, match_.sourceOf(match_.operands[pattern.sampler])));
    setType(row);

    const ztSTATUS status = pattern.fixup ? pattern.fixup(row) : ztSTATUS_OK;
    if (status == kMerged) return ztSTATUS_OK;
    return failed(status) ? status : sendRow(row);
}

// Whether it names what the last matched instruction writes. A store has such a name too, but
// writes no temp: the row only gets its mask.
bool Emission::isResult(int8_t reference) const {
    return reference > 0 && reference < A &&
           match_.operands[reference].targetRow == static_cast<int32_t>(match_.count - 1);
}

bool Emission::isLastToGiveResult() const {
    return std::ranges::none_of(rowsBehind(), [&](auto& row) { return isResult(row.dest); });
}

// The channels of a scratch register, or of the result of a producer.
uint32_t Emission::_ztCG_GetReferenceMask(uint32_t reference) const {
    if (reference < A) return match_.operands[reference].enable;
    const uint32_t width = (reference - A) % kScratchWidths;
    return width ? sl::firstComponents(width) : match_.last().target.enable;
}

// The binding of a name. A scratch register is taken when a row first names it, and so is one for a
// producer's result, which has no temp.
ztSTATUS Emission::_ztCG_FindReference(int8_t signedReference, ztCG_BINDING** found) {
    const uint32_t reference = std::abs(signedReference);
    const bool isScratch = reference >= A;
    ztCG_BINDING& binding =
        isScratch ? match_.scratch[(reference - A) / kScratchWidths] : match_.operands[reference];
    *found = &binding;
    if (binding.scratch < 0 && (isScratch || binding.isProducersResult()))
        return takeForPattern(codegen_, match_, _ztCG_GetReferenceMask(reference), binding);
    const bool isBound = binding.scratch >= 0 || binding.sourceRow >= 0 || binding.targetRow >= 0;
    return isBound ? ztSTATUS_OK : ztSTATUS_UNBOUND_REFERENCE;
}

ztSTATUS Emission::setDestination(Row& row) {
    if (!current().dest) return ztSTATUS_OK;
    ztCG_BINDING* binding;
    TZC_TRY(_ztCG_FindReference(current().dest, &binding));
    if (row.givesResult) return writeResult(row);
    if (isResult(current().dest)) {  // of a store
        mcSet(row.inst, kWriteMask, match_.last().target.enable);
        return ztSTATUS_OK;
    }
    if (binding->scratch < 0) return ztSTATUS_UNBOUND_REFERENCE;
    setDest(row.inst, binding->scratch, binding->enable);
    return ztSTATUS_OK;
}

// Whether the instruction may go out channel by channel: one that gives a single result for all
// channels, or one of integers, by the table in machine/emit.cpp.
bool maySplit(const ztCODEGEN* codegen, uint32_t opcode, const ztSL_TARGET& result) {
    if (std::has_single_bit(uint32_t{result.enable})) return false;
    if (isScalarOperation(opcode)) return true;
    const bool isInteger = opcode == MC_OP_I2F || !sl::isFloat(result.format);
    if (!isInteger) return false;
    const bool isProductOrQuotient = opcode >= MC_OP_IMULLO0 && opcode <= MC_OP_IMADHISAT1;
    return codegen->hasIntTypeField2 ? isProductOrQuotient : codegen->hasIntTypeField;
}

ztSTATUS Emission::writeResult(Row& row) {
    const sl::Target target = sl::targetOf(match_.last());
    if (codegen_->isDual16) return _ztCG_SetDestDual16(codegen_, row.inst, target, &row.shift);
    // The result may take the register of a source that dies, unless a later row still reads the
    // source, or a later part of this instruction: that would take a copy.
    const bool mayReuseSources =
        rowsBehind().empty() && !maySplit(codegen_, current().opcode, match_.last().target);
    const ztCG_DYING matched = {match_.first, match_.first + match_.count};
    return _ztCG_SetDest(codegen_, row.inst, target, mayReuseSources ? matched : ztCG_DYING{},
                         &row.shift);
}

// Whether the slot reads a constant that must lie in a register, since it can be no immediate.
bool Emission::_ztCG_GetConstSource(uint32_t slot, uint32_t* bits) const {
    const int8_t reference = current().sources[slot];
    if (std::abs(reference) >= A) return false;
    const ztCG_BINDING& binding = match_.operands[std::abs(reference)];
    if (binding.sourceRow < 0) return false;
    const sl::Source source = match_.sourceOf(binding);
    if (!source.isConstant()) return false;
    *bits = source.bits();
    // Only by the sign of a register does a saturating sum know that it is a difference.
    const bool subtracts = reference < 0 && current().opcode == MC_OP_IADDSAT;
    return subtracts || !_ztCG_CanUseImmediate(codegen_, match_.code[binding.sourceRow]) ||
           !_ztCG_FitsImmediate({source.format, *bits});
}

// Those of one instruction share a register, since it can read but one:
//
//     mad  r1, r2, 2.0, 3.0       mad  r1, r2, c5.x, c5.y
ztSTATUS Emission::placeConstants(Row& row) {
    uint32_t values[kMcSlotCount], positions[kMcSlotCount], count = 0, slots = 0;
    for (uint32_t slot = 0, bits; slot < kMcSlotCount; ++slot) {
        if (!_ztCG_GetConstSource(slot, &bits)) continue;
        slots |= 1u << slot;
        positions[slot] = std::find(values, values + count, bits) - values;
        if (positions[slot] == count) values[count++] = bits;
    }
    ztCG_CONSTANT shared;
    const bool isShared = count > 1 && !failed(_ztCG_AllocConstant(
                                           codegen_, sl::firstComponents(count), values, &shared));
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) {
        if (!(slots >> slot & 1)) continue;
        if (!isShared) {
            TZC_TRY(placeConstant(codegen_, row.inst, slot, values[positions[slot]]));
            continue;
        }
        _ztCG_SetConstSource(row.inst, slot, shared);
        replicate(row.inst, slot, positions[slot]);
    }
    return ztSTATUS_OK;
}

ztSTATUS Emission::_ztCG_EncodeSource(Row& row, uint32_t slot) {
    const int8_t reference = current().sources[slot];
    if (!reference) return ztSTATUS_OK;
    if (std::abs(reference) == K)  // the fix-up puts its constant here, and keeps the sign
        _ztCG_SetSource(row.inst, slot, registerSource(MC_SRC_UNIFORM, 0, ztSL_SWIZZLE_XXXX));
    else
        TZC_TRY(readBinding(row, slot));
    if (reference < 0) _ztCG_SetSourceNeg(row.inst, slot);
    return ztSTATUS_OK;
}

// By the table at the top.
ztSTATUS Emission::readBinding(Row& row, uint32_t slot) {
    ztCG_BINDING* binding;
    TZC_TRY(_ztCG_FindReference(current().sources[slot], &binding));
    sl::Source& operand = row.operands[slot];
    if (binding->sourceRow >= 0) operand = match_.sourceOf(*binding);

    if (binding->scratch >= 0) {
        TZC_MC_SRC source =
            tempSource(binding->scratch, ztSL_ConvertEnable2Swizzle(binding->enable));
        source.negate = operand.negate;  // a copy is made without the modifiers
        source.absolute = operand.absolute;
        _ztCG_SetSource(row.inst, slot, source);
        return ztSTATUS_OK;
    }
    if (binding->sourceRow < 0) {
        const sl::Target target = sl::targetOf(match_.code[binding->targetRow]);
        operand = target.read();
        return setSourceFromTarget(codegen_, row.inst, slot, target);
    }
    if (!operand.isConstant()) return setSourceFromOperand(codegen_, row.inst, slot, operand);
    const bool hasRegister = hasSource(row.inst, slot);  // from placeConstants()
    if (!hasRegister) _ztCG_SetImmediateSource(row.inst, slot, {operand.format, operand.bits()});
    return ztSTATUS_OK;
}

// The type is float until something sets it.
void Emission::setType(Row& row) const {
    const uint32_t resultType = _ztCG_TypeOfFormat(row.format());
    const sl::Source& moved = row.operands[2];
    // A move needs its own where it does more than copy: dual-16 code also cuts or widens.
    if (current().opcode == MC_OP_MOV && (moved.hasModifier() || codegen_->isDual16))
        return _ztCG_SetInstType(row.inst,
                                 moved.kind ? _ztCG_TypeOfFormat(moved.format) : resultType);
    // What reads a texture has the type of its texels.
    if (current().sampler) return _ztCG_SetInstType(row.inst, resultType);
    // The other rows of a load compute coordinates, which are floats. In a CONV fix-ups set the
    // types.
    if (sl::hasFlag(row.last(), sl::kTextureLoad) || row.last().opcode == ztSL_CONV) return;
    if (row.format() == ztSL_FLOAT16) _ztCG_SetInstType(row.inst, resultType);
}

}  // namespace

bool _ztCG_CanUseImmediate(const ztCODEGEN* codegen, const ztSL_INSTRUCTION& inst) {
    return codegen->mayUseImmediates && (!codegen->isDual16 || inst.opcode == ztSL_CONV);
}

namespace tzc::cg {

uint32_t machineCondition(uint32_t condition) {
    static constexpr uint8_t kConditions[ztSL_CONDITION_COUNT] = {
        MC_COND_ALWAYS, MC_COND_NE,     MC_COND_LE,     MC_COND_LT,    MC_COND_EQ,
        MC_COND_GT,     MC_COND_GE,     MC_COND_AND,    MC_COND_OR,    MC_COND_XOR,
        MC_COND_NZ,     MC_COND_NOT,    MC_COND_GEZ,    MC_COND_GZ,    MC_COND_LEZ,
        MC_COND_LZ,     MC_COND_ALLMSB, MC_COND_ANYMSB, MC_COND_SELMSB};
    return condition < ztSL_CONDITION_COUNT ? kConditions[condition] : uint32_t{MC_COND_ALWAYS};
}

ztSTATUS emitMatch(ztCODEGEN* codegen, Match& match) {
    return Emission(codegen, match).run();
}

}  // namespace tzc::cg
