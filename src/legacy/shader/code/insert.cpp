// Opening room in the code, and moving code into it.
#include "legacy/shader/code/insert.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/shader.h"

using namespace tzc;

namespace tzc::sl {

namespace {

// The gaps with their positions. With two NOPs before instruction 1, the code 0 1 2 becomes
// 0 . . 1 2: the gap has position 1, and instruction 1 moves to 3. Which of those that went to 1 go
// to the gap now, and which to 3, is told at Entry.
using Gaps = std::span<const Gap>;

// The first gap that does not lie before this place.
template <class GapSpan>
auto firstFrom(GapSpan gaps, uint32_t index, uint32_t entry) {
    return std::ranges::partition_point(gaps, [&](const Gap& gap) {
        return gap.index < index || (gap.index == index && gap.entry < entry);
    });
}

// Where the instruction itself goes, behind all gaps before it.
uint32_t movedIndex(Gaps gaps, uint32_t index) {
    const auto next = firstFrom(gaps, index, kAllEnter + 1);
    return next == gaps.begin() ? index
                                : index + next[-1].position + next[-1].count - next[-1].index;
}

// The first gap before the instruction that lets all of these in, else the instruction.
uint32_t landing(Gaps gaps, uint32_t index, Entry entrants) {
    auto gap = firstFrom(gaps, index, entrants);
    // A jump passes a gap for calls alone, and may enter one for all behind it.
    if (gap != gaps.end() && (gap->entry & entrants) != entrants)
        gap = firstFrom(gaps, index, kAllEnter);
    return gap != gaps.end() && gap->index == index ? gap->position : movedIndex(gaps, index);
}

// The end of a stretch stays right behind its last instruction, in front of any gap.
uint32_t movedEnd(Gaps gaps, uint32_t start, uint32_t end) {
    return end > start ? movedIndex(gaps, end - 1) + 1 : landing(gaps, start, kCallsEnter);
}

// Moves functions and kernels, and fills `routineEnd` of the gaps at their starts.
void moveRoutines(ztSHADER* shader, std::span<Gap> gaps) {
    for (ztFUNCTION* routine : routinesOf(shader)) {
        // One without code lies nowhere, but for the one that is being built.
        if (!routine->codeLength && routine != shader->currentFunction) continue;
        const uint32_t start = routine->codeStart;
        const uint32_t end = codeEndOf(routine);
        const auto gap = firstFrom(gaps, start, kNobodyEnters);
        if (gap != gaps.end() && gap->index == start) gap->routineEnd = end;
        if (ztKERNEL_FUNCTION* kernel = asKernel(routine))
            kernel->codeEnd = movedEnd(gaps, start, kernel->codeEnd);
        routine->codeStart = landing(gaps, start, kCallsEnter);
        routine->codeLength = movedEnd(gaps, start, end) - routine->codeStart;
    }
}

// ---- targets

// In code that is not packed yet, the target of a jump is the index of an instruction or the id of
// a label. Nothing in the instruction tells the two apart, but the label has a list of its users.
// So moveTargets() first moves all targets as if they were indexes, and then the users of each
// label get its id back.

// Users that name the label no longer must leave its list before.
void dropStaleUsers(const ztSHADER* shader, ztLABEL* label) {
    for (ztLABEL_USER** link = &label->users; ztLABEL_USER* user = *link;) {
        if (usesLabel(shader, label, user)) {
            link = &user->next;
            continue;
        }
        *link = user->next;
        release(user);
    }
}

// A label goes where its users would; the first one speaks for all.
void moveLabel(const ztSHADER* shader, Gaps gaps, ztLABEL* label) {
    if (label->defined == ztLABEL_UNDEFINED) return;
    const ztLABEL_USER* user = label->users;
    const bool isCalled = label->function || isFunctionLabel(label->id) ||
                          (user && shader->code[user->index].opcode == ztSL_CALL);
    label->defined = movedTarget(gaps, isCalled ? ztSL_CALL : ztSL_JMP,
                                 user ? user->index : label->defined, label->defined);
}

void restoreLabelId(const ztSHADER* shader, Gaps gaps, const ztLABEL* label) {
    for (ztLABEL_USER* user : Chain(label->users)) {
        shader->code[user->index].target.index = label->id;
        user->index = movedIndex(gaps, user->index);
    }
}

void moveTargets(ztSHADER* shader, Gaps gaps) {
    forEachLabel(shader, [&](ztLABEL* label) { dropStaleUsers(shader, label); });
    for (uint32_t index = 0; index < shader->lastInstruction; ++index) {
        ztSL_INSTRUCTION& inst = shader->code[index];
        if (roleOf(inst) == Role::Jump && inst.target.index <= shader->lastInstruction)
            inst.target.index = movedTarget(gaps, inst.opcode, index, inst.target.index);
    }
    forEachLabel(shader, [&](ztLABEL* label) {
        moveLabel(shader, gaps, label);
        restoreLabelId(shader, gaps, label);
    });
}

void moveInstructions(ztSHADER* shader, Gaps gaps) {
    ztSL_INSTRUCTION* code = shader->code;
    uint32_t end = shader->lastInstruction;
    for (auto gap = gaps.rbegin(); gap != gaps.rend(); end = gap++->index) {
        std::memmove(code + gap->position + gap->count, code + gap->index,
                     (end - gap->index) * sizeof *code);
        std::fill_n(code + gap->position, gap->count, ztSL_INSTRUCTION{});
    }
}

}  // namespace

uint32_t movedTarget(Gaps gaps, uint32_t opcode, uint32_t from, uint32_t target) {
    if (opcode == ztSL_CALL) return landing(gaps, target, kCallsEnter);
    // A gap that calls do not enter lies in front of the function, and a loop at its top must not
    // jump out there.
    const auto gap = firstFrom(gaps, target, kNobodyEnters);
    const bool isInside = gap != gaps.end() && from >= target && from < gap->routineEnd;
    return landing(gaps, target, isInside ? kAllEnter : kJumpsEnter);
}

ztSTATUS openGaps(ztSHADER* shader, std::span<Gap> gaps) {
    closeInstruction(shader);
    uint64_t added = 0;
    for (Gap& gap : gaps) {
        gap.index = std::min(gap.index, shader->lastInstruction);
        gap.position = static_cast<uint32_t>(gap.index + added);
        gap.routineEnd = 0;
        added += gap.count;
    }
    const uint64_t count = shader->lastInstruction + added;
    if (count > shader->codeCount)
        TZC_TRY(resizeArray(shader->code, shader->codeCount, shader->codeCount, count));
    if (!added) return ztSTATUS_OK;
    moveRoutines(shader, gaps);  // also notes in `routineEnd` which jumps stay in their function
    moveTargets(shader, gaps);
    moveInstructions(shader, gaps);  // until now all go by the old places
    shader->lastInstruction = static_cast<uint32_t>(count);
    return ztSTATUS_OK;
}

}  // namespace tzc::sl

namespace {

const ztFUNCTION* routineStartingAt(const ztSHADER* shader, uint32_t index) {
    return routinesOf(shader).find([&](const ztFUNCTION* routine) {
        return routine->codeLength && routine->codeStart == index;
    });
}

// Instructions from `first` on go to the NOPs at `destination`.
void moveIntoGap(ztSHADER* shader, uint32_t destination, uint32_t first, uint32_t count) {
    const auto isMoved = [&](uint32_t index) { return index - first < count; };
    const auto follow = [&](uint32_t index) {
        return isMoved(index) ? index - first + destination : index;
    };
    // A jump to the end of the stretch may land on a function, which main steps over. If the
    // stretch now lies behind that function, main would run it again. So the jump goes behind the
    // stretch:
    //
    //     before    stretch  function  rest
    //     after              function  stretch  rest
    const bool endsAtRoutine = routineStartingAt(shader, first + count);
    const auto followFrom = [&](uint32_t from, uint32_t target) {
        const bool leavesStretch = endsAtRoutine && isMoved(from) && target == first + count &&
                                   sl::isJump(shader->code[from]);
        return leavesStretch ? destination + count : follow(target);
    };

    for (uint32_t index = 0; index < shader->lastInstruction; ++index) {
        ztSL_INSTRUCTION& inst = shader->code[index];
        if (sl::roleOf(inst) == sl::Role::Jump)
            inst.target.index = followFrom(index, inst.target.index);
    }
    forEachLabel(shader, [&](ztLABEL* label) {
        label->defined =
            label->users ? followFrom(label->users->index, label->defined) : follow(label->defined);
        for (ztLABEL_USER* user : Chain(label->users)) {
            shader->code[user->index].target.index = label->id;
            user->index = follow(user->index);
        }
    });
    std::swap_ranges(shader->code + first, shader->code + first + count,
                     shader->code + destination);
}

}  // namespace

ztSTATUS ztSHADER_InsertNOP2BeforeCode(ztSHADER* shader, int32_t index, int32_t count,
                                       uint32_t jumpsEnter, uint32_t callsEnter) {
    if (!shader) return ztSTATUS_INVALID_ARGUMENT;
    if (index < 0 || count <= 0) return ztSTATUS_OK;
    const ztFUNCTION* routine = routineStartingAt(shader, index);
    callsEnter |= routine && sl::asKernel(routine);  // a gap at its start belongs to a kernel
    const int entry = (jumpsEnter ? sl::kJumpsEnter : 0) | (callsEnter ? sl::kCallsEnter : 0);
    sl::Gap gap{static_cast<uint32_t>(index), sl::Entry(entry), static_cast<uint32_t>(count)};
    ztSHADER_UpdateTempCount(shader, 0);  // which an empty instruction names as its target
    return sl::openGaps(shader, {&gap, 1});
}

ztSTATUS ztSHADER_MoveCodeListBeforeCode(ztSHADER* shader, uint32_t destination, uint32_t first,
                                         uint32_t last) {
    if (!shader) return ztSTATUS_INVALID_ARGUMENT;
    const size_t codeCount = codeOf(shader).size();
    if (first > last || last >= codeCount || destination > codeCount ||
        (destination > first && destination <= last))
        return ztSTATUS_INVALID_ARGUMENT;
    sl::Gap gap{destination, sl::kCallsEnter, last - first + 1};
    TZC_TRY(sl::openGaps(shader, {&gap, 1}));
    moveIntoGap(shader, destination, destination <= first ? first + gap.count : first, gap.count);
    return ztSTATUS_OK;
}
