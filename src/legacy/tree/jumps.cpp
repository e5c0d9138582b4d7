// Rewrites of the jumps of packed code. Functions may lie in the middle of main's code, and main
// skips them: its jump to the start of one really leads behind it, and must not be followed.
#include "legacy/shader/code/calls.h"
#include "legacy/shader/emitter.h"
#include "legacy/tree/tree.h"

using namespace tzc;

namespace {

constexpr uint32_t kMostTails = 8;  // that a jump is compared with

// The instructions that something else than the one before leads to.
ztSTATUS findEntries(const ztSHADER* shader, sl::Scratch<bool>& isEntry) {
    TZC_TRY(isEntry.grow(codeOf(shader).size()));
    const auto mark = [&](uint32_t index) {
        if (index < isEntry.size()) isEntry[index] = true;
    };
    for (const ztSL_INSTRUCTION& inst : codeOf(shader))
        if (sl::roleOf(inst) == sl::Role::Jump) mark(inst.target.index);
    for (const ztFUNCTION* routine : routinesOf(shader))
        for (uint32_t edge : {routine->codeStart, sl::bodyEndOf(routine), sl::codeEndOf(routine)})
            mark(edge);
    return ztSTATUS_OK;
}

// The tail of a jump is what runs right before it. Two jumps to one place that have the same tail
// can do with one of them.
class Tails {
  public:
    explicit Tails(ztSHADER* shader) : code_(codeOf(shader)) {}

    ztSTATUS prepare(const ztSHADER* shader) {
        TZC_TRY(owners_.build(shader));
        TZC_TRY(findEntries(shader, isEntry_));
        TZC_TRY(startsGroup_.grow(code_.size()));
        for (uint32_t index = 0; index < code_.size(); index = sl::groupEnd(code_, index))
            startsGroup_[index] = true;
        return keptJumpsTo_.grow(code_.size());
    }

    // Finds a later jump to the same place, whose tail ends in the same instructions, and how many
    // they are. Without one this jump keeps its tail, for the earlier ones to be compared with.
    bool findSame(uint32_t jump, uint32_t* later, uint32_t* length) {
        for (uint32_t& kept : keptJumpsTo_[code_[jump].target.index]) {
            if (!kept) {
                kept = jump;
                return false;
            }
            *later = kept;
            *length = owners_.at(kept) == owners_.at(jump) ? sharedLength(jump, kept) : 0;
            if (*length) return true;
        }
        return false;
    }

  private:
    // In whole groups. Something else may lead to the first of these instructions, but to none
    // behind it, nor to the jumps. The earlier ones will be gone. Of the later ones each must run
    // right behind the one before, which it does not at the edge of a function; a further jump to
    // one would do no harm.
    uint32_t sharedLength(uint32_t earlier, uint32_t later) const {
        uint32_t length = 0;
        for (uint32_t back = 1; back <= earlier && later - back > earlier; ++back) {
            const ztSL_INSTRUCTION& inst = code_[earlier - back];
            if (isEntry_[earlier - back + 1] || isEntry_[later - back + 1] || sl::isJump(inst) ||
                std::memcmp(&inst, &code_[later - back], sizeof inst))
                break;
            if (startsGroup_[earlier - back] && startsGroup_[later - back]) length = back;
        }
        return length;
    }

    std::span<ztSL_INSTRUCTION> code_;
    sl::CodeOwners owners_;
    sl::Scratch<bool> isEntry_, startsGroup_;
    // By their target: the jumps that keep their tails, the latest first; 0 for none.
    sl::Scratch<std::array<uint32_t, kMostTails>> keptJumpsTo_;
};

}  // namespace

ztSTATUS ztLINKTREE_ThreadJumps(ztSHADER* shader) {
    const auto code = codeOf(shader);
    if (std::ranges::none_of(code, sl::isJump)) return ztSTATUS_OK;
    sl::CodeOwners owners;
    TZC_TRY(owners.build(shader));
    // Backwards, so that a jump further on already has its last target. A jump back is not
    // followed: a loop keeps the one that it has.
    for (uint32_t index = code.size(); index-- > 0;) {
        if (code[index].opcode != ztSL_JMP) continue;
        const uint32_t target = code[index].target.index;
        if (target == index + 1)
            code[index] = {};
        else if (target < code.size() && sl::isGoto(code[target]) &&
                 code[target].target.index > target && owners.at(target) == owners.at(index))
            code[index].target.index = code[target].target.index;
    }
    sl::Scratch<bool> isEntry;
    TZC_TRY(findEntries(shader, isEntry));
    bool isReached = true;
    for (uint32_t index = 0; index < code.size(); ++index) {
        isReached |= isEntry[index];
        // A function keeps the RET that closes it.
        if (!isReached && code[index].opcode != ztSL_RET) code[index] = {};
        if (sl::isGoto(code[index])) isReached = false;
    }
    return ztSTATUS_OK;
}

// The code at the left becomes that at the right:
//
//     MOV t1, a               JMP tail
//     JMP end                 ...
//     ...               tail: MOV t1, a
//     MOV t1, a               JMP end
//     JMP end
ztSTATUS ztLINKTREE_MergeJumpTails(ztSHADER* shader) {
    const auto code = codeOf(shader);
    if (std::ranges::count_if(code, sl::isGoto) < 2) return ztSTATUS_OK;
    Tails tails(shader);
    TZC_TRY(tails.prepare(shader));
    for (uint32_t index = code.size(); index-- > 0;) {
        uint32_t later, length;
        if (!sl::isGoto(code[index]) || code[index].target.index >= code.size() ||
            !tails.findSame(index, &later, &length))
            continue;
        // A jump to the later tail takes the place of this one. That needs not count as an entry:
        // it lies in a tail that is kept.
        ztSL_INSTRUCTION jump = code[index];
        jump.target.index = later - length;
        std::fill_n(&code[index - length + 1], length, ztSL_INSTRUCTION{});
        index -= length;
        code[index] = jump;
    }
    return ztSTATUS_OK;
}
