// Turns the emit rows of a matched pattern into machine instructions, one for each row:
//
//     TEXLDP t1, sampler, t2      rcp    r5.xyzw, r2.w      r5 is a scratch register
//                                 mul    r5, r2, r5
//                                 texld  r1, r5, sampler
//
// A row names operands of the matched instructions and scratch registers. What its instruction
// reads for a name follows from the binding, the first of these that holds:
//
//     scratch is set     that register: a scratch register, a producer's result, or the copy of a
//                        source, which serves in its place from the moment that it is made
//     sourceRow is set   the source of the matched instruction
//     targetRow is set   the pattern's result, as an earlier row has left it
//
// emitRow() makes the instruction of a row, lets the pattern's fix-up set what is left, and sends
// it out, in dual-16 code perhaps once a thread. Some operands need a move, in this order:
//
//     before all rows   a narrow integer that is not extended yet    extendNarrowSources()
//     before its row    a source that the row overwrites, and that   saveOverwrittenSources()
//                       a later one reads
//                       a source that the row would misread          rereadSources()
//     behind its row    a result that the row cannot saturate        saturateApart()
//                       a result that the row would widen wrongly    widenApart()
//
// The first two bring the source to a register that stays for the rest of the pattern, as the
// binding's scratch; the others only serve their row.
#include "legacy/codegen/engine/misread.h"
#include "legacy/codegen/engine/narrow.h"
#include "legacy/codegen/engine/operands.h"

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
        TZC_TRY(extendNarrowSources());
        for (; !rows_.empty(); rows_ = rows_.subspan(1)) {
            codegen_->addressComponentsInUse = 0;
            TZC_TRY(emitRow());
            releaseScratch(codegen_);
        }
        return ztSTATUS_OK;
    }

  private:
    const ztCG_PATTERN_ROW& current() const { return rows_[0]; }
    ztCG_DYING dying() const { return {match_.first, match_.first + match_.count}; }
    // Whether it names what the last matched instruction writes. A store has such a name too, but
    // writes no temp: the row only gets its mask.
    bool isResult(int8_t reference) const {
        return reference > 0 && reference < A &&
               match_.operands[reference].targetRow == static_cast<int32_t>(match_.count - 1);
    }
    bool writesResult() const {
        return isResult(current().dest) && sl::roleOf(match_.last()) == sl::Role::Written;
    }

    ztSTATUS setSource(TZC_MC_INST& inst, uint32_t slot, const sl::Source& source) const {
        return codegen_->isDual16 ? _ztCG_SetSourceFromOperandDual16(codegen_, inst, slot, source)
                                  : _ztCG_SetSourceFromOperand(codegen_, inst, slot, source);
    }

    ztSTATUS takeForPattern(uint32_t enable, ztCG_BINDING& binding);
    uint32_t _ztCG_GetReferenceMask(uint32_t reference) const;
    ztSTATUS _ztCG_FindReference(int8_t reference, ztCG_BINDING** binding);
    ztSTATUS prepareCopy(ztCG_BINDING& binding, TZC_MC_INST* move);
    ztSTATUS extendNarrowSources();
    ztSTATUS saveOverwrittenSources();
    bool mayReuseSources() const;
    ztSTATUS setDestination(Row& row);
    bool _ztCG_GetConstSource(uint32_t slot, uint32_t* bits) const;
    ztSTATUS placeConstants(Row& row);
    ztSTATUS _ztCG_EncodeSource(Row& row, uint32_t slot);
    bool saturatesHere() const;
    ztSTATUS readThroughMove(Row& row, uint32_t slot, uint32_t type);
    ztSTATUS rereadSources(Row& row);
    ztSTATUS emitInThreads(const Row& row);
    // The operand is what the move reads; none for a scratch register.
    ztSTATUS emitMove(const TZC_MC_INST& move, const sl::Source& operand) {
        return emitInThreads({codegen_, &match_, move, {{}, {}, operand}, 0});
    }
    ztSTATUS send(Row& row);
    ztSTATUS widenApart(Row& row);
    ztSTATUS saturateApart(Row& row);
    ztSTATUS finish(Row& row);
    void setType(Row& row) const;
    ztSTATUS emitRow();

    ztCODEGEN* codegen_;
    Match& match_;
    std::span<const ztCG_PATTERN_ROW> rows_;  // from the current one on
};

// A scratch register that stays until the whole pattern is out.
ztSTATUS Emission::takeForPattern(uint32_t enable, ztCG_BINDING& binding) {
    ztCG_PLACE place;
    TZC_TRY(takeScratch(codegen_,
                        {.type = _ztCG_MaskToVectorType(enable),
                         .mark = static_cast<int32_t>(match_.first),
                         .isAligned = true},
                        &place));
    binding.enable = enable;
    binding.scratch = place.reg;
    return ztSTATUS_OK;
}

// The channels of a scratch register, or of the result of a producer.
uint32_t Emission::_ztCG_GetReferenceMask(uint32_t reference) const {
    if (reference < A) return match_.operands[reference].enable;
    const uint32_t width = (reference - A) % kScratchWidths;
    return width ? sl::firstComponents(width) : match_.last().target.enable;
}

// What no temp holds gets its register when it is first named.
ztSTATUS Emission::_ztCG_FindReference(int8_t signedReference, ztCG_BINDING** found) {
    const uint32_t reference = std::abs(signedReference);
    const bool isScratch = reference >= A;
    ztCG_BINDING& binding =
        isScratch ? match_.scratch[(reference - A) / kScratchWidths] : match_.operands[reference];
    *found = &binding;
    if (binding.scratch < 0 && (isScratch || binding.readCount))
        return takeForPattern(_ztCG_GetReferenceMask(reference), binding);
    const bool isBound = binding.scratch >= 0 || binding.sourceRow >= 0 || binding.targetRow >= 0;
    return isBound ? ztSTATUS_OK : ztSTATUS_UNBOUND_REFERENCE;
}

// A move of the source into the scratch register that stands for it from now on. Its modifiers stay
// with those who read it.
ztSTATUS Emission::prepareCopy(ztCG_BINDING& binding, TZC_MC_INST* move) {
    sl::Source source = match_.sourceOf(binding);
    source.negate = source.absolute = 0;
    *move = instruction(
        MC_OP_MOV, codegen_->isDual16 ? _ztCG_TypeOfFormat(source.format) : uint32_t{MC_TYPE_F32});
    TZC_TRY(setSource(*move, 2, source));
    TZC_TRY(takeForPattern(sl::positionsRead(match_.code[binding.sourceRow]), binding));
    setDest(*move, binding.scratch, binding.enable);
    return ztSTATUS_OK;
}

ztSTATUS Emission::extendNarrowSources() {
    if (!codegen_->extendedFormats.size()) return ztSTATUS_OK;
    for (ztCG_BINDING& binding : match_.operands) {
        if (binding.sourceRow < 0 ||
            !needsExtension(codegen_, match_.code[binding.sourceRow], binding.sourceSlot))
            continue;
        TZC_MC_INST move;
        codegen_->addressComponentsInUse = 0;
        TZC_TRY(prepareCopy(binding, &move));
        TZC_TRY(emitExtension(codegen_, move, match_.sourceOf(binding).format));
    }
    return ztSTATUS_OK;
}

// Copies what later rows would find overwritten by the result. They read the copies.
ztSTATUS Emission::saveOverwrittenSources() {
    const uint32_t result = runOf(codegen_->tree, sl::targetOf(match_.last()));
    for (const ztCG_PATTERN_ROW& later : rows_.subspan(1)) {
        for (const int8_t reference : later.sources) {
            if (std::abs(reference) >= A) continue;
            ztCG_BINDING& binding = match_.operands[std::abs(reference)];
            if (binding.sourceRow < 0 || binding.scratch >= 0) continue;
            const sl::Source source = match_.sourceOf(binding);
            // What works on 64 bits does so word by word: a row reads the words that it writes, and
            // no later one needs these.
            if (!source.isTemp() || runOf(codegen_->tree, source) != result ||
                sl::isLong(source.format))
                continue;
            TZC_MC_INST move;
            TZC_TRY(prepareCopy(binding, &move));
            TZC_TRY(emitMove(move, source));
        }
    }
    return ztSTATUS_OK;
}

// Whether the result may take the register of a source that dies. Not if a later row reads the
// source. And an instruction that goes out channel by channel would have to copy the source first.
bool Emission::mayReuseSources() const {
    if (rows_.size() > 1) return false;
    const ztSL_INSTRUCTION& last = match_.last();
    const uint32_t opcode = current().opcode;
    const bool isInteger = opcode == MC_OP_I2F || !sl::isFloat(last.target.format);
    const bool isProductOrQuotient = opcode >= MC_OP_IMULLO0 && opcode < MC_OP_BIT_INSERT1;
    // Of integers, all operations go out like that on the earlier chips, and these on the later
    // ones.
    const bool splitsIntegers =
        codegen_->hasIntTypeField2 ? isProductOrQuotient : codegen_->hasIntTypeField;
    const bool maySplit = isScalarOperation(opcode) || (isInteger && splitsIntegers);
    return !maySplit || std::has_single_bit(uint32_t{last.target.enable});
}

ztSTATUS Emission::setDestination(Row& row) {
    if (!current().dest) return ztSTATUS_OK;
    ztCG_BINDING* binding;
    TZC_TRY(_ztCG_FindReference(current().dest, &binding));
    if (!isResult(current().dest)) {
        if (binding->scratch < 0) return ztSTATUS_UNBOUND_REFERENCE;
        setDest(row.inst, binding->scratch, binding->enable);
        return ztSTATUS_OK;
    }
    const sl::Target target = sl::targetOf(match_.last());
    if (!writesResult()) {
        mcSet(row.inst, kWriteMask, target.enable);
        return ztSTATUS_OK;
    }
    if (codegen_->isDual16) return _ztCG_SetDestDual16(codegen_, row.inst, target, &row.shift);
    return _ztCG_SetDest(codegen_, row.inst, target, mayReuseSources() ? dying() : ztCG_DYING{},
                         &row.shift);
}

// Whether the slot reads a constant that needs a register.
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
    ztCG_BINDING* binding = nullptr;
    if (std::abs(reference) != K) TZC_TRY(_ztCG_FindReference(reference, &binding));
    sl::Source& operand = row.operands[slot];
    if (binding && binding->sourceRow >= 0) operand = match_.sourceOf(*binding);

    if (!binding) {  // K: the fix-up puts its constant here, and keeps the sign
        _ztCG_SetSource(row.inst, slot, registerSource(MC_SRC_UNIFORM, 0, ztSL_SWIZZLE_XXXX));
    } else if (binding->scratch >= 0) {
        TZC_MC_SRC source =
            tempSource(binding->scratch, ztSL_ConvertEnable2Swizzle(binding->enable));
        source.negate = operand.negate;
        source.absolute = operand.absolute;
        _ztCG_SetSource(row.inst, slot, source);
    } else if (binding->sourceRow < 0) {  // what an earlier row has written to the result
        const sl::Target target = sl::targetOf(match_.code[binding->targetRow]);
        operand = target.read();
        TZC_TRY(setSourceFromTarget(codegen_, row.inst, slot, target));
    } else if (!operand.isConstant()) {
        TZC_TRY(setSource(row.inst, slot, operand));
    } else if (!hasSource(row.inst, slot)) {  // else placeConstants() has given it a register
        _ztCG_SetImmediateSource(row.inst, slot, {operand.format, operand.bits()});
    }
    if (reference < 0) _ztCG_SetSourceNeg(row.inst, slot);
    return ztSTATUS_OK;
}

// The last row that writes the result saturates it, if it is a float.
bool Emission::saturatesHere() const {
    const ztSL_INSTRUCTION& last = match_.last();
    return last.saturate && sl::isFloat(last.target.format) && writesResult() &&
           std::ranges::none_of(rows_.subspan(1),
                                [&](auto& later) { return isResult(later.dest); });
}

// The slot reads a scratch register instead, to which a move of the given type brings the source.
ztSTATUS Emission::readThroughMove(Row& row, uint32_t slot, uint32_t type) {
    const sl::Source& operand = row.operands[slot];
    TZC_MC_SRC source = sourceIn(row.inst, slot);
    const bool isNegatedAgain = source.negate != operand.negate;
    source.negate = operand.negate;
    uint32_t scratch;
    TZC_TRY(takeScratch(codegen_, ztSL_ENABLE_XYZW, &scratch));
    TZC_MC_INST move = helper(row.inst, MC_OP_MOV, type);
    setDest(move, scratch, ztSL_ENABLE_XYZW);
    _ztCG_SetSource(move, 2, source);
    TZC_TRY(emitMove(move, operand));
    _ztCG_SetSource(row.inst, slot, tempSource(scratch));
    if (isNegatedAgain) _ztCG_SetSourceNeg(row.inst, slot);
    return ztSTATUS_OK;
}

ztSTATUS Emission::rereadSources(Row& row) {
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) {
        if (!readsRegister(row.inst, slot)) continue;
        const sl::Source& operand = row.operands[slot];
        // What a fix-up has placed is as the result.
        const uint32_t type = operand.kind     ? _ztCG_TypeOfFormat(operand.format)
                              : writesResult() ? _ztCG_TypeOfFormat(row.format())
                                               : typeOf(row.inst);
        const Misreading misreading = misreadingOf(row, slot, type);
        if (misreading == Misreading::None) continue;
        TZC_TRY(readThroughMove(row, slot, type));
        // A small integer that the move has cut is a denormal half to an instruction of floats, and
        // this keeps those.
        if (misreading == Misreading::Width && codegen_->hasIsaExtensions)
            mcSet(row.inst, kDenorm, 1);
    }
    return ztSTATUS_OK;
}

// In dual-16 code an operand of high precision has a register for each thread, and what names one
// runs in one thread at a time. So do loads and stores. With a result in the pair r4 and r5:
//
//     add  r4, r1, r2       add.t0  r4, r1, r2
//                           add.t1  r5, r1, r2
ztSTATUS Emission::emitInThreads(const Row& row) {
    if (!codegen_->isDual16) return _ztCG_EmitInstruction(codegen_, row.inst);
    const auto isPair = [&](uint32_t slot) {
        return row.operands[slot].kind && reads(row.inst, slot, MC_SRC_HIGH_TEMP);
    };
    // Also right for the moves that are added: one to a scratch register has no such mark.
    const bool writesPair = mcGet(row.inst, kDestHighPrecision) && writesResult();
    const uint32_t chosen = threadOf(row.inst);
    if (chosen == MC_THREAD_BOTH && !isPair(0) && !isPair(1) && !isPair(2) && !writesPair &&
        !mcIsAny(opcodeOf(row.inst), MC_OP_LOAD, MC_OP_STORE))
        return _ztCG_EmitInstruction(codegen_, row.inst);

    TZC_MC_INST inst = row.inst;
    setThread(inst, MC_THREAD_0);
    if (chosen != MC_THREAD_1) TZC_TRY(_ztCG_EmitInstruction(codegen_, inst));
    if (chosen == MC_THREAD_0) return ztSTATUS_OK;
    setThread(inst, MC_THREAD_1);
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot)
        if (isPair(slot)) mcSet(inst, kMcSlots[slot].reg, mcGet(inst, kMcSlots[slot].reg) + 1);
    if (writesPair) mcSet(inst, kDestRegLow, mcGet(inst, kDestRegLow) + 1);
    return _ztCG_EmitInstruction(codegen_, inst);
}

ztSTATUS Emission::send(Row& row) {
    TZC_TRY(rereadSources(row));
    row.placeChannels();
    return emitInThreads(row);
}

// A SELECT of floats would widen a short as a half for a result of high precision. So it leaves
// the short in a scratch register, and a move of integers widens it.
ztSTATUS Emission::widenApart(Row& row) {
    TZC_MC_INST move = instruction(MC_OP_MOV, _ztCG_TypeOfFormat(row.format()));
    copyDest(move, row.inst);
    uint32_t scratch;
    TZC_TRY(takeScratch(codegen_, ztSL_ENABLE_XYZW, &scratch));
    setDest(row.inst, scratch, maskOf(row.inst));
    mcSet(row.inst, kSaturate, 0);
    TZC_TRY(send(row));
    mcSet(move, kWriteMask, maskOf(row.inst));
    mcSet(move, kSaturate, saturatesHere());
    _ztCG_SetSource(move, 2, readDest(row.inst));
    return emitMove(move, {});
}

ztSTATUS Emission::saturateApart(Row& row) {
    mcSet(row.inst, kSaturate, 0);
    TZC_TRY(send(row));
    TZC_MC_INST move = instruction(MC_OP_MOV, _ztCG_TypeOfFormat(row.format()));
    copyDest(move, row.inst);
    mcSet(move, kSaturate, 1);
    _ztCG_SetSource(move, 2, readDest(move));
    return emitMove(move, sl::targetOf(row.last()).read());
}

ztSTATUS Emission::finish(Row& row) {
    const uint32_t resultType = _ztCG_TypeOfFormat(row.format());
    if (codegen_->isDual16 && mcGet(row.inst, kDestHighPrecision) && writesResult() &&
        picksAnotherType(row.inst, resultType))
        return widenApart(row);
    // An instruction of one thread cannot saturate the result, nor can one of another type. But I2F
    // saturates the float, though its type is that of its source.
    const bool canSaturate = threadOf(row.inst) == MC_THREAD_BOTH &&
                             (typeOf(row.inst) == resultType || opcodeOf(row.inst) == MC_OP_I2F);
    return saturatesHere() && !canSaturate ? saturateApart(row) : send(row);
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

ztSTATUS Emission::emitRow() {
    const ztCG_PATTERN_ROW& pattern = current();
    Row row = {codegen_, &match_, instruction(pattern.opcode), {}, 0};
    mcSet(row.inst, kCondition, machineCondition(row.first().target.condition));
    mcSet(row.inst, kSaturate, saturatesHere());

    if (writesResult()) TZC_TRY(saveOverwrittenSources());
    TZC_TRY(setDestination(row));
    TZC_TRY(placeConstants(row));
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) TZC_TRY(_ztCG_EncodeSource(row, slot));
    if (pattern.sampler)
        TZC_TRY(setSampler(codegen_, row.inst, match_.sourceOf(match_.operands[pattern.sampler])));
    setType(row);

    const ztSTATUS status = pattern.fixup ? pattern.fixup(row) : ztSTATUS_OK;
    if (status == kMerged) return ztSTATUS_OK;
    return failed(status) ? status : finish(row);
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
