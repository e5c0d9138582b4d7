// What several passes need.
#include "legacy/opt/passes/passes.h"

namespace tzc::sl::opt {

namespace {

// Whether the code, or another one of its group, writes what the source reads.
bool isWrittenInGroup(const ztOPT_CODE* code, const Source& source) {
    const ztOPT_CODE* member = code;
    while (member->joinsPrevious) member = member->prev;
    do {
        const ztSL_INSTRUCTION& inst = member->instruction;
        if (targetIsTemp(inst)) {
            const uint32_t temp = targetOf(inst).number();
            if (source.isTemp() && source.number() == temp) return true;
            // One that stands alone reads its index before it writes the target. In a group another
            // member may have written that by then.
            if (isInGroup(code) && source.isIndexed() && source.indexReg == temp) return true;
        }
        member = member->next;
    } while (member && member->joinsPrevious);  // a RET may be the last code, and have sources
    return false;
}

}  // namespace

bool tryReplaceSource(ztOPT_CODE* code, uint32_t which, const Source& source) {
    ztSL_INSTRUCTION changed = code->instruction;
    // These name a place, and not a value.
    if (which == 0 && (hasFlag(changed, kAtomic) || changed.opcode == ztSL_ATTR_LD)) return false;
    if (isWrittenInGroup(code, source)) return false;

    setSource(changed, which, source);
    // Two SETs or CMPs in a row are a select if they test the same source 0, which then changes in
    // both. Two lone ones must not become a select by what one of them reads now:
    //
    //     SET.Z   t, c, a        SET.Z   t, c, a
    //     SET.NZ  t, c, b        SET.NZ  t, d, b      must not get c for d
    //
    // There is a next code: a function ends in a RET.
    if (which == 0 && (changed.opcode == ztSL_SET || changed.opcode == ztSL_CMP)) {
        if (code->joinsPrevious) return false;
        if (code->next->joinsPrevious)
            setSource(code->next->instruction, 0, source);
        else if (isSelectPair(changed, code->next->instruction) ||
                 (code->prev && isSelectPair(code->prev->instruction, changed)))
            return false;
    }
    code->instruction = changed;
    return true;
}

void History::pass(const ztOPT_CODE* code) {
    const ztSL_INSTRUCTION& inst = code->instruction;
    for (const TempUse& use : tempsOf(inst)) {
        for (uint32_t i = 0; i < use.count; ++i) {
            Cell& cell = cells_[optimizer_->tempArray[use.temp + use.offset + i].cell];
            if (use.isRead()) cell.read = code->id + 1;
            if (use.isWritten()) cell.written = code->id + 1;
        }
    }
    if (code->callee || std::ranges::any_of(readsOf(optimizer_, code), &Read::isImplicit))
        lastCall_ = code->id + 1;
}

bool History::ztOpt_IsOperandRedefined(const ztSL_INSTRUCTION& inst,
                                       const ztOPT_CODE* earlier) const {
    return std::ranges::any_of(tempsOf(inst), [&](const TempUse& use) {
        return use.isRead() && ztOpt_IsTempWrittenBetween(
                                   optimizer_->tempArray[use.temp + use.offset].cell, earlier);
    });
}

}  // namespace tzc::sl::opt
