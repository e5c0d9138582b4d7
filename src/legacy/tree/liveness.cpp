#include "legacy/tree/liveness.h"

#include <utility>

using namespace tzc;
using namespace tzc::tree;

ztSTATUS Liveness::findLastPlace(ztLINKTREE_TEMP& temp, uint32_t* lastPlace) {
    *lastPlace = kNowhere;
    accesses_.truncate(0);
    for (ztLINKTREE_ITEM* list : {temp.definitions, temp.users}) {
        for (const ztLINKTREE_ITEM* item : Chain(list)) {
            if (item->kind != ztITEM_INSTRUCTION || order_.placeOf(item->index) == kNowhere)
                continue;
            TZC_TRY(accesses_.push(accessOf(item->index, temp.index)));
        }
    }
    if (!accesses_.size()) return ztSTATUS_OK;
    std::ranges::sort(accesses_, {}, &Access::place);
    // The floor is the earliest place to which the code may get from the first access on: all later
    // code counts as reachable (Order::findFloors). So what lies before the floor only runs while
    // nothing has been written yet, and the search need not go there.
    const uint32_t floor = order_.blocks[order_.blockAt(accesses_[0].place)].floor;
    // But gl_VertexID and gl_InstanceID, which no instruction writes, are there from the start: the
    // chip puts them into their temps.
    return search(&temp, temp.definitions ? floor : 0, lastPlace);
}

// An attribute is there from the start, and as a whole: x stands for all of it.
ztSTATUS Liveness::findLastPlace(const ztLINKTREE_ATTRIBUTE& attribute, uint32_t* lastPlace) {
    *lastPlace = kNowhere;
    accesses_.truncate(0);
    for (const ztLINKTREE_ITEM* user : Chain(attribute.users)) {
        const uint32_t place = order_.placeOf(user->index);
        if (place != kNowhere) TZC_TRY(accesses_.push({place, ztSL_ENABLE_X, 0}));
    }
    if (!accesses_.size()) return ztSTATUS_OK;
    std::ranges::sort(accesses_, {}, &Access::place);
    return search(nullptr, 0, lastPlace);
}

Liveness::Access Liveness::accessOf(uint32_t index, uint32_t temp) const {
    const ztSL_INSTRUCTION& inst = tree_->shader->code[index];
    // Most instructions with a condition leave the old value where it fails. A SET or CMP writes 0
    // there. But in a select the old value is still read behind the first of the two, so only the
    // second overwrites it:
    //
    //     CMP.Z  t1, a, x
    //     CMP.NZ t1, a, t1      t1 = a == 0 ? x : t1
    const bool endsComparison = (inst.opcode == ztSL_SET || inst.opcode == ztSL_CMP) &&
                                tree_->codeArray[index].groupEnd == index + 1;
    // A packed write may leave a part of the register as it was.
    const bool isSure =
        !inst.target.packedCount && (inst.target.condition == ztSL_ALWAYS || endsComparison);
    Access access = {order_.placeOf(index), 0, 0};
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        const auto [first, end] = rangeOf(tree_, use);
        if (temp < first || temp >= end) continue;
        if (use.isRead())
            access.read |= use.components;
        else if (use.isWritten() && isSure && !use.isIndexed)
            access.overwritten |= use.components;
    }
    return access;
}

// Nothing before the place `earliest` is looked at.
ztSTATUS Liveness::search(ztLINKTREE_TEMP* temp, uint32_t earliest, uint32_t* lastPlace) {
    ++searchNumber_;
    temp_ = temp;
    lastPlace_ = accesses_[accesses_.size() - 1].place;
    findWriters();
    // In the order of the code: what a block writes before it reads is not needed at its start.
    for (const Access& access : accesses_) {
        const uint32_t block = order_.blockAt(access.place);
        TZC_TRY(noteAtStart(block, access.read & ~markOf(block).overwritten));
        markOf(block).overwritten |= access.overwritten;
    }
    if (temp && temp->isOutput) TZC_TRY(noteAtStart(order_.exitBlock(), temp->usage));
    // What is live at the start of a block is live at the end of those that lead to it.
    while (work_.size()) {
        const uint32_t block = work_.pop();
        for (uint32_t at = order_.blocks[block].firstEdge; at; at = order_.edges[at].next) {
            const Edge& edge = order_.edges[at];
            const bool skipsFunction = edge.call != kNowhere && !mayWrite(edge.call);
            const uint32_t from = skipsFunction ? edge.call : edge.from;
            if (order_.blocks[from].last < earliest) continue;
            if (skipsFunction && temp) TZC_TRY(ztLINKTREE_AddLiveAcrossCall(from));
            TZC_TRY(noteAtEnd(from, markOf(block).liveAtStart));
        }
    }
    *lastPlace = lastPlace_;
    return ztSTATUS_OK;
}

void Liveness::findWriters() {
    writer_ = nullptr;
    firstWrite_ = kNowhere;
    hasSeveralWriters_ = false;
    for (const ztLINKTREE_ITEM* item : Chain(temp_ ? temp_->definitions : nullptr)) {
        const ztFUNCTION* owner = tree_->codeArray[item->index].owner;
        if (!owner) continue;
        hasSeveralWriters_ |= writer_ && writer_ != owner;
        writer_ = owner;
        firstWrite_ = std::min(firstWrite_, order_.placeOf(item->index));
    }
}

// Whether the call at the end of this block may change the temp. A wrong yes does no harm: the
// search then goes through the function and out to all its callers, and registers are kept longer.
bool Liveness::mayWrite(uint32_t call) const {
    const uint32_t place = order_.blocks[call].last;
    // All that a call runs lies before it in the order.
    if (firstWrite_ >= place) return false;
    // There is no recursion, so a call does not run the function that makes it.
    const ztFUNCTION* caller = tree_->codeArray[order_.instructionAt(place)].owner;
    const bool onlyCallerWrites = !hasSeveralWriters_ && writer_ == caller;
    return !onlyCallerWrites;
}

Liveness::Mark& Liveness::markOf(uint32_t block) {
    Mark& mark = marks_[block];
    if (mark.search != searchNumber_) mark.liveAtStart = mark.overwritten = 0;
    mark.search = searchNumber_;
    return mark;
}

ztSTATUS Liveness::noteAtStart(uint32_t block, uint32_t components) {
    Mark& mark = markOf(block);
    if (!(components & ~mark.liveAtStart)) return ztSTATUS_OK;
    if (!mark.liveAtStart && temp_ && block != order_.exitBlock())
        TZC_TRY(ztLINKTREE_AddPreservedTemp(order_.instructionAt(order_.blocks[block].first)));
    mark.liveAtStart |= components;
    return work_.push(block);
}

ztSTATUS Liveness::noteAtEnd(uint32_t block, uint32_t components) {
    lastPlace_ = std::max(lastPlace_, order_.blocks[block].last);
    return noteAtStart(block, components & ~markOf(block).overwritten);
}

// The function that is called, and all that it calls, must leave the temp's registers alone.
ztSTATUS Liveness::ztLINKTREE_AddLiveAcrossCall(uint32_t call) {
    TZC_TRY(calls_.push(call));
    while (calls_.size()) {
        const uint32_t start =
            calleeStart(tree_, order_.instructionAt(order_.blocks[calls_.pop()].last));
        const uint32_t entry = order_.blockOf(start);
        if (std::exchange(marks_[entry].skippedBy, searchNumber_) == searchNumber_) continue;
        TZC_TRY(ztLINKTREE_AddPreservedTemp(start));
        for (uint32_t at = order_.blocks[entry].firstCall; at; at = order_.edges[at].next)
            TZC_TRY(calls_.push(order_.edges[at].from));
    }
    return ztSTATUS_OK;
}

// Does nothing unless a loop or a function starts at the instruction.
ztSTATUS Liveness::ztLINKTREE_AddPreservedTemp(uint32_t index) {
    ztLINKTREE_CODE& entry = tree_->codeArray[index];
    const bool startsLoop = loopJumpOf(tree_, index) >= 0;
    const bool startsFunction = entry.owner && entry.owner->codeStart == index;
    if (!startsLoop && !startsFunction) return ztSTATUS_OK;
    ztLINKTREE_TEMP* first = &tree_->tempArray[temp_->runStart];
    if (entry.preservedTemps && entry.preservedTemps->temp == first) return ztSTATUS_OK;
    return push(tree_, &entry.preservedTemps, {nullptr, first});
}
