#include "legacy/link/handed_over/temp_numbers.h"

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {
namespace {

// A bit for the kind of numbers that it writes; none for a zero, which is one of all.
uint8_t kindWritten(const ztSHADER* shader, const Inst& inst) {
    const Source source = sl::sourceOf(inst, 0);
    const bool isZero = inst.opcode == ztSL_MOV && source.isConstant() && !source.longBits();
    return isZero ? 0 : bitOf(numbersWritten(shader, inst));
}

// A level has the numbers of the coordinate behind it, whatever its own format says.
Numbers numbersWantedAt(std::span<const Inst> code, const Inst& inst, sl::Place place) {
    const bool isLevel = inst.opcode == ztSL_TEXLOD || inst.opcode == ztSL_TEXBIAS;
    const Inst* load = &inst + 1;
    if (isLevel && place == sl::Place::Source1 && load != code.data() + code.size() &&
        sl::hasFlag(*load, sl::kTextureLoad))
        return numbersWanted(*load, 1);
    const bool isSource = place == sl::Place::Source0 || place == sl::Place::Source1;
    if (!isSource) return storesLowBits(inst) ? Numbers::kIntegers : Numbers::kAny;
    return numbersWanted(inst, place == sl::Place::Source1);
}

}  // namespace

void NumberWalk::begin(const Inst& inst) {
    if (inst_ && (sl::isJump(*inst_) || inst_->opcode == ztSL_CALL || inst_->opcode == ztSL_RET))
        leapEnd_ = indexOf(shader_, *inst_) + 1;
    inst_ = &inst;
    kindWritten_ = kindWritten(shader_, inst);
}

void NumberWalk::noteWrite(const sl::TempUse& use, NumberNotes& notes) const {
    notes.writtenAs |= kindWritten_;
    const uint8_t sureKind = use.isIndexed ? 0 : kindWritten_;  // an index may lead to another temp
    notes.lastWrite = {use.components, sureKind, indexOf(shader_, *inst_) + 1};
}

// A read mistakes the temp if it wants the other kind than the last write left there. That is sure
// if the write gave all components that are read, and nothing leads away in between.
void NumberWalk::noteRead(sl::Place place, uint32_t components, NumberNotes& notes) const {
    const Numbers wanted = numbersWantedAt(codeOf(shader_), *inst_, place);
    notes.readAs |= bitOf(wanted);
    if (components & ~notes.lastWrite.components) return;
    for (const Numbers held : {Numbers::kIntegers, Numbers::kFloats})
        if (areOpposite(held, wanted) && notes.lastWrite.writtenAs == bitOf(held) &&
            isIntact(notes))
            notes.mistakenAs |= bitOf(held);
}

// Whether the instruction surely finds what the last write left: no jump, CALL or RET stands
// between the two, and no function begins or ends there.
bool NumberWalk::isIntact(const NumberNotes& notes) const {
    const uint32_t start = notes.lastWrite.end, index = indexOf(shader_, *inst_);
    const auto isBetween = [&](uint32_t border) { return border >= start && border <= index; };
    return start > leapEnd_ && !routinesOf(shader_).find([&](const ztFUNCTION* routine) {
        return isBetween(routine->codeStart) || isBetween(sl::codeEndOf(routine));
    });
}

}  // namespace tzc::tree
