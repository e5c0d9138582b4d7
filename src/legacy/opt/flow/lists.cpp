// Follows each read through the merged values down to the codes that wrote them.
#include "legacy/opt/flow/upkeep.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// Turns the values that the data flow keeps for each read and write into lists of codes, one set
// per code. spellOutDataFlow() makes sure that the reads are there and runs a ListBuilder, which
// walks the codes and follows each value through merges to its origins. Each origin that a code
// wrote is entered on both sides, at the writer and at the code that reads or overwrites it. The
// lists belong to the optimizer, so they stay after the builder is gone, until dropLists().
constexpr uint32_t kNodesPerBlock = 500;

class ListBuilder {
  public:
    explicit ListBuilder(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), flow_(optimizer->flow), lists_(optimizer->lists) {}

    // From the end, as the lists are sorted: so each user goes to the front without a search.
    ztSTATUS run() {
        TZC_TRY(marks_.grow(flow_.values.size()));
        TZC_TRY(lists_.grow(optimizer_->codes.size()));
        // Lists are filled here by position but found through `code->id` in addRead() and
        // addReplaced(), so the two must agree.
        for (uint32_t id = lists_.size(); id--;) {
            const ztOPT_CODE* code = lists_[id].code = optimizer_->codes[id];
            for (const Read& read : readsOf(optimizer_, code))
                for (const uint32_t value : read.values)
                    TZC_TRY(forEachOrigin(
                        value, [&](uint32_t origin) { return addRead(code, read, origin); }));
            for (const Value& value : valuesOf(optimizer_, code))
                if (!value.isGone)
                    TZC_TRY(forEachOrigin(value.replaced, [&](uint32_t origin) {
                        return addReplaced(code, origin);
                    }));
            // What goes to memory has no reading code to name, so the writer gets an output marker
            // as its user.
            if (hasFlag(code->instruction, kWritesMemory))
                TZC_TRY(ztOpt_AddIndexToList(optimizer_, &lists_[id].users, ztOPT_OUTPUT));
        }
        return ztSTATUS_OK;
    }

  private:
    // All that the value includes, but for the merged ones.
    template <class Visit>
    ztSTATUS forEachOrigin(uint32_t start, Visit visit) {
        // A new stamp makes the marks of all earlier walks stale, so that they need no clearing.
        ++stamp_;
        if (start != kNotRead) TZC_TRY(work_.push(start));
        while (work_.size()) {
            const uint32_t index = work_.pop();
            // Merged values can include each other around a loop; without the mark the walk would
            // not end.
            if (std::exchange(marks_[index], stamp_) == stamp_) continue;
            const Value& value = flow_.values[index];
            for (uint32_t link = value.operands; link; link = flow_.links[link].next)
                TZC_TRY(work_.push(flow_.links[link].value));
            // A gone value has no code and is not reported itself; what it had replaced shows
            // through in its place.
            if (value.isGone) TZC_TRY(work_.push(value.replaced));
            // A write that keeps part of the old value has both a code and operands, so it is
            // reported and the walk still goes on to earlier writes.
            if (value.code || index < kFirstValue) TZC_TRY(visit(index));
        }
        return ztSTATUS_OK;
    }

    // Values below kFirstValue stand for no code, so they are listed as markers.
    ztSTATUS addOrigin(ztOPT_LIST* list, uint32_t origin) const {
        if (origin >= kFirstValue)
            return ztOpt_AddCodeToList(optimizer_, list, flow_.values[origin].code);
        return ztOpt_AddIndexToList(optimizer_, list,
                                    origin == kInput    ? ztOPT_INPUT
                                    : origin == kGlobal ? ztOPT_GLOBAL
                                                        : ztOPT_UNDEFINED);
    }

    ztSTATUS addRead(const ztOPT_CODE* code, const Read& read, uint32_t origin) const {
        const ztOPT_CODE* definer = flow_.values[origin].code;
        ztOPT_LIST* users = definer ? &lists_[definer->id].users : nullptr;
        // What a RET hands on goes only into the writer's users, as a marker; the RET itself gets
        // no dependencies.
        if (code->instruction.opcode == ztSL_RET && read.isImplicit) {
            if (!users) return ztSTATUS_OK;
            const bool goesToCaller = ztOpt_FindFunctionOfCode(optimizer_, code) &&
                                      optimizer_->tempArray[read.cell].isGlobal;
            return ztOpt_AddIndexToList(optimizer_, users,
                                        goesToCaller ? ztOPT_GLOBAL : ztOPT_OUTPUT);
        }
        if (users) TZC_TRY(ztOpt_AddCodeToList(optimizer_, users, code));
        const bool isFirst =
            read.isImplicit || read.place == Place::Source0 || read.place == Place::Source0Index;
        ztOPTIMIZER_CODE_NODE& own = lists_[code->id];
        return addOrigin(isFirst ? &own.dependencies0 : &own.dependencies1, origin);
    }

    // With `MOV t, a` and then `MOV t, b`, the second gets the first in prevDefinitions, and the
    // first gets the second in nextDefinitions.
    ztSTATUS addReplaced(const ztOPT_CODE* code, uint32_t origin) const {
        if (origin == kUndefined) return ztSTATUS_OK;
        if (const ztOPT_CODE* earlier = flow_.values[origin].code)
            TZC_TRY(ztOpt_AddCodeToList(optimizer_, &lists_[earlier->id].nextDefinitions, code));
        return addOrigin(&lists_[code->id].prevDefinitions, origin);
    }

    ztOPTIMIZER* optimizer_;
    const Flow& flow_;
    Scratch<ztOPTIMIZER_CODE_NODE>& lists_;
    Scratch<uint32_t> marks_;
    Scratch<uint32_t> work_;
    uint32_t stamp_ = 0;
};

void ztOpt_ClearCodeDataFlow(ztOPTIMIZER* optimizer, ztOPTIMIZER_CODE_NODE& lists) {
    for (ztOPT_LIST* list : {&lists.users, &lists.dependencies0, &lists.dependencies1,
                             &lists.prevDefinitions, &lists.nextDefinitions})
        ztOpt_FreeList(optimizer, list);
}

}  // namespace

void opt::dropLists(ztOPTIMIZER* optimizer) {
    // The list heads lie in the array, so their nodes must be freed before it is cut to nothing.
    for (ztOPTIMIZER_CODE_NODE& lists : optimizer->lists) ztOpt_ClearCodeDataFlow(optimizer, lists);
    optimizer->lists.truncate(0);
}

ztSTATUS opt::spellOutDataFlow(ztOPTIMIZER* optimizer) {
    TZC_TRY(needReads(optimizer));
    if (optimizer->lists.size()) return ztSTATUS_OK;
    // The pool outlives dropLists() and serves the next lists too.
    if (!optimizer->listPool)
        TZC_TRY(ztfMEM_InitFSMemPool(&optimizer->listPool, nullptr, kNodesPerBlock,
                                     sizeof(ztOPTIMIZER_LIST_NODE)));
    return ListBuilder(optimizer).run();
}
