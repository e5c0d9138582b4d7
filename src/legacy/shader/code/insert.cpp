// Opening room in the code, and moving code into it. Either way all that names an instruction is
// corrected first, as long as everything still has its old place, and the instructions move last.
#include "legacy/shader/code/insert.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/shader.h"
#include "support/destroyed.h"

using namespace tzc;

namespace tzc::sl {

namespace {

using Gaps = std::span<const Gap>;

// The first gap that does not lie before this place.
template <class GapSpan>
auto firstFrom(GapSpan gaps, uint32_t index, Entry entry) {
    return std::ranges::partition_point(gaps, [&](const Gap& gap) {
        return gap.index < index || (gap.index == index && gap.entry < entry);
    });
}

// Where the instruction itself goes: as far behind the last gap before it as it was.
uint32_t movedIndex(Gaps gaps, uint32_t index) {
    const auto next = firstFrom(gaps, index + 1, kNobodyEnters);
    if (next == gaps.begin()) return index;
    const Gap& last = next[-1];
    return last.position + last.count + (index - last.index);
}

// The first gap before the instruction that lets all of these in, else the instruction.
uint32_t landing(Gaps gaps, uint32_t index, Entry entrants) {
    for (const Entry entry : {kJumpsEnter, kCallsEnter, kAllEnter}) {
        if ((entry & entrants) != entrants) continue;
        const auto gap = firstFrom(gaps, index, entry);
        if (gap != gaps.end() && gap->index == index && gap->entry == entry) return gap->position;
    }
    return movedIndex(gaps, index);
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
// a label, and only the label's list of users tells which. So moveTargets() takes the ids out,
// moves the indexes, and puts the ids back.
constexpr uint32_t kIdTakenOut = UINT32_MAX;

// Goes through the label's users, and takes those out of the list for which `stays` is false.
template <class Stays>
void keepUsers(ztLABEL* label, Stays stays) {
    for (ztLABEL_USER** link = &label->users; ztLABEL_USER* user = *link;) {
        if (stays(user)) {
            link = &user->next;
            continue;
        }
        *link = user->next;
        release(user);
    }
}

void takeOutId(ztSHADER* shader, ztLABEL* label) {
    keepUsers(label, [&](const ztLABEL_USER* user) {
        if (!usesLabel(shader, label, user)) return false;
        shader->code[user->index].target.index = kIdTakenOut;
        return true;
    });
}

// Whether calls name the label; jumps do otherwise.
bool isCalled(const ztSHADER* shader, const ztLABEL* label) {
    return label->function || isFunctionLabel(label->id) ||
           (label->users && shader->code[label->users->index].opcode == ztSL_CALL);
}

// The label goes where its first user must go. A user that must go elsewhere names the instruction
// there from now on.
template <class NewIndex, class NewTarget>
void moveLabel(ztSHADER* shader, ztLABEL* label, NewIndex newIndex, NewTarget newTarget) {
    const uint32_t old = label->defined;
    const auto targetFor = [&](uint32_t opcode, uint32_t from) {
        return old == ztLABEL_UNDEFINED ? old : newTarget(opcode, from, old);
    };
    label->defined = targetFor(isCalled(shader, label) ? ztSL_CALL : ztSL_JMP,
                               label->users ? label->users->index : old);
    keepUsers(label, [&](ztLABEL_USER* user) {
        ztSL_INSTRUCTION& inst = shader->code[user->index];
        const uint32_t target = targetFor(inst.opcode, user->index);
        const bool goesToLabel = target == label->defined;
        inst.target.index = goesToLabel ? label->id : target;
        user->index = newIndex(user->index);
        return goesToLabel;
    });
}

// `newIndex(index)` is where an instruction goes, and `newTarget(opcode, from, target)` where a
// jump or call at the old index `from` must go.
template <class NewIndex, class NewTarget>
void moveTargets(ztSHADER* shader, NewIndex newIndex, NewTarget newTarget) {
    forEachLabel(shader, [&](ztLABEL* label) { takeOutId(shader, label); });
    for (uint32_t index = 0; index < shader->lastInstruction; ++index) {
        ztSL_INSTRUCTION& inst = shader->code[index];
        if (roleOf(inst) == Role::Jump && inst.target.index <= shader->lastInstruction)
            inst.target.index = newTarget(inst.opcode, index, inst.target.index);
    }
    forEachLabel(shader, [&](ztLABEL* label) { moveLabel(shader, label, newIndex, newTarget); });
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
    moveTargets(
        shader, [&](uint32_t index) { return movedIndex(gaps, index); },
        [&](uint32_t opcode, uint32_t from, uint32_t target) {
            return movedTarget(gaps, opcode, from, target);
        });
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
    const auto newIndex = [&](uint32_t index) {
        return isMoved(index) ? index - first + destination : index;
    };
    // A jump inside the stretch to its end goes where the last instruction leads: on to what is
    // behind the stretch now. What was behind it may lead back to the stretch.
    const auto newTarget = [&](uint32_t opcode, uint32_t from, uint32_t target) {
        const bool endsStretch = opcode != ztSL_CALL && isMoved(from) && target == first + count;
        return endsStretch ? destination + count : newIndex(target);
    };
    sl::moveTargets(shader, newIndex, newTarget);
    std::swap_ranges(shader->code + first, shader->code + first + count,
                     shader->code + destination);
}

}  // namespace

ztSTATUS ztSHADER_InsertNOP2BeforeCode(ztSHADER* shader, int32_t index, int32_t count,
                                       uint32_t jumpsEnter, uint32_t callsEnter) {
    TZC_TRY(checkAlive(shader));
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
    TZC_TRY(checkAlive(shader));
    const size_t codeCount = codeOf(shader).size();
    if (first > last || last >= codeCount || destination > codeCount ||
        (destination > first && destination <= last))
        return ztSTATUS_INVALID_ARGUMENT;
    sl::Gap gap{destination, sl::kCallsEnter, last - first + 1};
    TZC_TRY(sl::openGaps(shader, {&gap, 1}));
    moveIntoGap(shader, destination, destination <= first ? first + gap.count : first, gap.count);
    return ztSTATUS_OK;
}
