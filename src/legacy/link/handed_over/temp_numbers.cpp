#include "legacy/link/handed_over/temp_numbers.h"

#include <bit>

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

bool holds(const ztUNIFORM* member, int64_t start, int64_t end) {
    return start >= member->offset && end <= endOfVector(member);
}

}  // namespace

// What lies at a constant place of a uniform block, as the list of its members says; kAny for what
// belongs to several. A front end mostly loads them in their order, so a few looks find each, and
// there are no more.
Numbers NumberWalk::numbersLoaded(const Inst& load) {
    const Source address = sl::sourceOf(load, 0), place = sl::sourceOf(load, 1);
    if (load.opcode != ztSL_LOAD || !load.target.enable || !address.isUniform() ||
        address.isIndexed() || !place.isConstant())
        return Numbers::kAny;
    const ztUNIFORM* uniform = sl::uniformByNumber(shader_, address.number());
    if (!uniform || uniform->category != ztUNIFORM_BLOCK_ADDRESS ||
        sl::standsForStorageBlock(uniform))
        return Numbers::kAny;
    const ztUNIFORM_BLOCK* block = uniformBlocksOf(shader_).at(uniform->blockIndex);
    if (!block) return Numbers::kAny;
    const uint32_t enable = load.target.enable;
    const int64_t start = place.bits();
    const int64_t end = start + 4 * (std::bit_width(enable) - std::countr_zero(enable));
    const Members<ztUNIFORM> members = uniformsOf(shader_);
    const bool goesOn = lastMember_ && lastMember_->blockIndex == block->index;
    const ztUNIFORM* member = goesOn ? lastMember_ : members.at(block->description.firstMember);
    constexpr uint32_t kMostLooks = 8;
    for (uint32_t looks = 0; member && looks < kMostLooks; ++looks) {
        if (holds(member, start, end)) {
            lastMember_ = member;
            return numbersOf(member);
        }
        member = members.at(member->nextSibling);
        if (!member && goesOn) member = members.at(block->description.firstMember);
    }
    return Numbers::kAny;
}

void NumberWalk::begin(const Inst& inst) {
    if (inst_ && (sl::isJump(*inst_) || inst_->opcode == ztSL_CALL || inst_->opcode == ztSL_RET))
        leapEnd_ = indexOf(shader_, *inst_) + 1;
    inst_ = &inst;
    const Numbers loaded = numbersLoaded(inst);
    kindWritten_ = loaded == Numbers::kAny ? kindWritten(shader_, inst) : bitOf(loaded);
}

// A zero that starts a sum has the numbers of what is added. In a temp that was read before, it may
// start something else.
void NumberWalk::noteWrite(const sl::TempUse& use, NumberNotes& notes) const {
    notes.writtenAs |= !kindWritten_ && notes.readAs ? bitOf(Numbers::kAny) : kindWritten_;
    notes.isWhole |= !sl::isFloat(inst_->target.format);
    const uint8_t sureKind = use.isIndexed ? 0 : kindWritten_;  // an index may lead to another temp
    notes.lastWrite = {use.components, sureKind, indexOf(shader_, *inst_) + 1};
}

// An index that was written as a float is cut off to an integer.
void NumberWalk::noteIndex(const Inst& maker, NumberNotes& notes) const {
    const bool isInteger =
        notes.lastWrite.writtenAs == bitOf(Numbers::kIntegers) ||
        (maker.opcode == ztSL_MOV && !sl::sourceOf(maker, 0).isTemp() &&
         numbersHeld(shader_, sl::sourceOf(maker, 0), false) == Numbers::kIntegers);
    notes.isCutOff |= isInteger && sl::isFloat(maker.target.format);
}

// A read mistakes the temp if it wants the other kind than the last write left there. That is sure
// if the write gave some component that is read, and nothing leads away in between.
void NumberWalk::noteRead(sl::Place place, uint32_t components, NumberNotes& notes) const {
    const Numbers wanted = numbersWantedAt(codeOf(shader_), *inst_, place);
    // A zero that was written just before is a number of either kind, whatever comes later.
    const bool isZero = !notes.writtenAs && notes.lastWrite.end && isIntact(notes);
    if (!isZero) notes.readAs |= bitOf(wanted);
    if (!(components & notes.lastWrite.components)) return;
    for (const Numbers held : {Numbers::kIntegers, Numbers::kFloats})
        if (areOpposite(held, wanted) && notes.lastWrite.writtenAs == bitOf(held) &&
            isIntact(notes))
            notes.mistakenAs |= bitOf(held);
}

const Inst* NumberWalk::makerOf(uint32_t components, const NumberNotes& notes) const {
    if (!notes.lastWrite.end || components & ~notes.lastWrite.components || !isIntact(notes))
        return nullptr;
    const Inst& maker = shader_->code[notes.lastWrite.end - 1];
    return sl::targetOf(maker).isIndexed() ? nullptr : &maker;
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
