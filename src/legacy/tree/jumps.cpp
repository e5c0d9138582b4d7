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

// How many instructions before the two jumps are the same, in whole groups. Nothing else may lead
// to the jumps or between these instructions; only to the first of them.
uint32_t sharedTailLength(std::span<const ztSL_INSTRUCTION> code, const sl::Scratch<bool>& isEntry,
                          const sl::Scratch<bool>& startsGroup, uint32_t earlier, uint32_t later) {
    uint32_t length = 0;
    for (uint32_t back = 1; back <= earlier && later - back > earlier; ++back) {
        const ztSL_INSTRUCTION& inst = code[earlier - back];
        if (isEntry[earlier - back + 1] || isEntry[later - back + 1] || sl::isJump(inst) ||
            std::memcmp(&inst, &code[later - back], sizeof inst))
            break;
        if (startsGroup[earlier - back] && startsGroup[later - back]) length = back;
    }
    return length;
}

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
    sl::CodeOwners owners;
    sl::Scratch<bool> isEntry, startsGroup;
    // The jumps to a target that have kept their tails, the latest first; 0 for none.
    sl::Scratch<std::array<uint32_t, kMostTails>> keptJumpsTo;
    TZC_TRY(owners.build(shader));
    TZC_TRY(findEntries(shader, isEntry));
    TZC_TRY(startsGroup.grow(code.size()));
    TZC_TRY(keptJumpsTo.grow(code.size()));
    for (uint32_t index = 0; index < code.size(); index = sl::groupEnd(code, index))
        startsGroup[index] = true;

    for (uint32_t index = code.size(); index-- > 0;) {
        if (!sl::isGoto(code[index]) || code[index].target.index >= code.size()) continue;
        // The first kept jump with the same tail. Without one this jump is kept too, if there is
        // room.
        uint32_t later = 0, length = 0;
        for (uint32_t& kept : keptJumpsTo[code[index].target.index]) {
            if (!kept) {
                kept = index;
                break;
            }
            later = kept;
            if (owners.at(later) == owners.at(index))
                length = sharedTailLength(code, isEntry, startsGroup, index, later);
            if (length) break;
        }
        if (!length) continue;
        // `isEntry` need not learn of the new target: it lies in a tail that is kept.
        ztSL_INSTRUCTION jump = code[index];
        jump.target.index = later - length;
        std::fill_n(&code[index - length + 1], length, ztSL_INSTRUCTION{});
        index -= length;
        code[index] = jump;
    }
    return ztSTATUS_OK;
}
