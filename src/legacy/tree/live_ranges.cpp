// How long the legacy code generator must keep each temp and attribute in its registers. It takes
// the instructions in an order of its own (order.h), and holds a register over one stretch of that.
// So the stretch must cover every place at which the value is live. That is found for one temp at a
// time, backwards from its readers: over a call that cannot write it, and else through the function
// and out to all its callers.
//
// A value may be live before the generator meets its name: at a loop head, or at the start of a
// function. There it is listed in `preservedTemps`.
//
//     block A     MOV t1, a       Back from the ADD, the search comes to the end of f, by the edge
//                 MOV t2, b       that names the call in C. f cannot write t1: the search for that
//     block F  f: MOV t2, c       goes on at C and A, and lists t1 at the start of f, which must
//                 RET             leave its register alone. The search for t2 goes into F, and ends
//     block C     CALL f          at the MOV there.
//     block D     ADD t3, t1, t2
#include <utility>

#include "legacy/tree/known_constants.h"
#include "legacy/tree/order.h"
#include "tzc/legacy/link.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// ---------------------------------------------------------------- one value

// What an instruction does to one temp.
struct Access {
    uint32_t place;
    uint8_t read, killed;
};

Access accessOf(const ztLINKTREE* tree, uint32_t index, uint32_t temp) {
    const ztSL_INSTRUCTION& inst = tree->shader->code[index];
    // A SET or CMP by itself writes in any case: one value where its condition holds, and 0
    // elsewhere. Of two that make a select only the second counts as a write, since it still reads
    // what was there before the first.
    const bool endsComparison = (inst.opcode == ztSL_SET || inst.opcode == ztSL_CMP) &&
                                tree->codeArray[index].groupEnd == index + 1;
    // A packed write may leave a part of the register as it was.
    const bool isSure =
        !inst.target.packedCount && (inst.target.condition == ztSL_ALWAYS || endsComparison);
    Access access{};
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        const auto [first, end] = rangeOf(tree, use);
        if (temp < first || temp >= end) continue;
        if (use.isRead())
            access.read |= use.components;
        else if (use.isWritten() && isSure && !use.isIndexed)
            access.killed |= use.components;
    }
    return access;
}

class Liveness {
  public:
    Liveness(ztLINKTREE* tree, const Order& order) : tree_(tree), order_(order) {}

    ztSTATUS prepare() { return marks_.grow(order_.blocks.size()); }

    // The place is left as it is where nothing that runs names the value. Also notes in the run
    // which components are read.
    ztSTATUS ofTemp(ztLINKTREE_TEMP& temp, uint32_t* lastPlace) {
        accesses_.truncate(0);
        for (ztLINKTREE_ITEM* list : {temp.definitions, temp.users}) {
            for (const ztLINKTREE_ITEM* item : Chain(list)) {
                if (item->kind != ztITEM_INSTRUCTION) continue;
                Access access = accessOf(tree_, item->index, temp.index);
                tree_->tempArray[temp.runStart].runUsage |= access.read;
                access.place = order_.placeOf(item->index);
                if (access.place != kNowhere) TZC_TRY(accesses_.push(access));
            }
        }
        if (!accesses_.size()) return ztSTATUS_OK;
        std::ranges::sort(accesses_, {}, &Access::place);
        // Where no write can have come, nothing is to be kept. But no instruction writes
        // gl_VertexID and gl_InstanceID: the chip has put them into their temps before the code
        // begins, so what has no definition is kept from there.
        const uint32_t floor = order_.blocks[order_.blockAt(accesses_[0].place)].floor;
        TZC_TRY(spread(&temp, temp.definitions ? floor : 0));
        *lastPlace = last_;
        return ztSTATUS_OK;
    }

    // An input is there from the beginning, and as a whole: x stands for all of it.
    ztSTATUS ofAttribute(const ztLINKTREE_ATTRIBUTE& attribute, uint32_t* lastPlace) {
        accesses_.truncate(0);
        for (const ztLINKTREE_ITEM* user : Chain(attribute.users)) {
            const uint32_t place = order_.placeOf(user->index);
            if (place == kNowhere) continue;
            TZC_TRY(accesses_.push({place, ztSL_ENABLE_X, 0}));
        }
        if (!accesses_.size()) return ztSTATUS_OK;
        std::ranges::sort(accesses_, {}, &Access::place);
        TZC_TRY(spread(nullptr, 0));
        *lastPlace = last_;
        return ztSTATUS_OK;
    }

  private:
    // What the search for one value has found at a block.
    struct Mark {
        uint32_t value;          // which one, from 1 on; what else stands here is an earlier one's
        uint8_t liveIn, killed;  // components
        uint32_t passedBy;       // the last value that was carried over a call of what starts here
    };

    Mark& markOf(uint32_t block) {
        Mark& mark = marks_[block];
        if (mark.value != value_) mark.liveIn = mark.killed = 0;
        mark.value = value_;
        return mark;
    }

    // Goes back from the readers, edge by edge, until a write or the floor ends the search. enter()
    // notes what is live at the start of a block, and leave() what is live at its end.
    ztSTATUS spread(ztLINKTREE_TEMP* temp, uint32_t floor) {
        ++value_;
        temp_ = temp;
        last_ = accesses_[accesses_.size() - 1].place;
        findWriters();
        // In the order of the code, so that what a block has written before it reads is left out.
        for (const Access& access : accesses_) {
            const uint32_t number = order_.blockAt(access.place);
            TZC_TRY(enter(number, access.read & ~markOf(number).killed));
            marks_[number].killed |= access.killed;
        }
        if (temp && temp->isOutput) TZC_TRY(enter(order_.exitBlock(), temp->usage));
        while (work_.size()) {
            const uint32_t block = work_.pop();
            for (uint32_t at = order_.blocks[block].firstEdge; at; at = order_.edges[at].next) {
                const Edge& edge = order_.edges[at];
                // Over a call that cannot write it, else through the function.
                const bool passes = edge.call != kNowhere && !mayWrite(edge.call);
                const uint32_t from = passes ? edge.call : edge.from;
                if (order_.blocks[from].last < floor) continue;
                if (passes && temp) TZC_TRY(ztLINKTREE_AddLiveAcrossCall(from));
                TZC_TRY(leave(from, marks_[block].liveIn));
            }
        }
        return ztSTATUS_OK;
    }

    void findWriters() {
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

    // Whether the temp may change during the call. All that a call runs comes before it in the
    // order, and is not the caller; so neither later writes nor those of the caller alone count.
    bool mayWrite(uint32_t call) const {
        const uint32_t place = order_.blocks[call].last;
        return firstWrite_ < place &&
               (hasSeveralWriters_ ||
                writer_ != tree_->codeArray[order_.instructionAt(place)].owner);
    }

    ztSTATUS leave(uint32_t number, uint32_t components) {
        last_ = std::max(last_, order_.blocks[number].last);
        return enter(number, components & ~markOf(number).killed);
    }

    ztSTATUS enter(uint32_t number, uint32_t components) {
        Mark& mark = markOf(number);
        if (!(components & ~mark.liveIn)) return ztSTATUS_OK;
        if (!mark.liveIn && temp_ && number != order_.exitBlock())
            TZC_TRY(ztLINKTREE_AddPreservedTemp(order_.instructionAt(order_.blocks[number].first)));
        mark.liveIn |= components;
        return work_.push(number);
    }

    // The function, and all that it calls, must leave the temp's registers alone.
    ztSTATUS ztLINKTREE_AddLiveAcrossCall(uint32_t call) {
        TZC_TRY(calls_.push(call));
        while (calls_.size()) {
            const uint32_t start =
                calleeStart(tree_, order_.instructionAt(order_.blocks[calls_.pop()].last));
            const uint32_t entry = order_.blockOf(start);
            if (std::exchange(marks_[entry].passedBy, value_) == value_) continue;
            TZC_TRY(ztLINKTREE_AddPreservedTemp(start));
            for (uint32_t at = order_.blocks[entry].firstCall; at; at = order_.edges[at].next)
                TZC_TRY(calls_.push(order_.edges[at].from));
        }
        return ztSTATUS_OK;
    }

    // Nothing happens unless a loop or a function starts at the instruction.
    ztSTATUS ztLINKTREE_AddPreservedTemp(uint32_t index) {
        ztLINKTREE_CODE& entry = tree_->codeArray[index];
        const bool startsLoop = loopJumpOf(tree_, index) >= 0;
        if (!startsLoop && !(entry.owner && entry.owner->codeStart == index)) return ztSTATUS_OK;
        ztLINKTREE_TEMP* first = &tree_->tempArray[temp_->runStart];
        if (entry.preservedTemps && entry.preservedTemps->temp == first) return ztSTATUS_OK;
        return push(tree_, &entry.preservedTemps, {nullptr, first});
    }

    ztLINKTREE* tree_;
    const Order& order_;
    sl::Scratch<Mark> marks_;  // by block
    sl::Scratch<Access> accesses_;
    sl::Scratch<uint32_t> work_;
    sl::Scratch<uint32_t> calls_;
    ztLINKTREE_TEMP* temp_ = nullptr;
    const ztFUNCTION* writer_ = nullptr;  // these three are about the functions that write it
    bool hasSeveralWriters_ = false;
    uint32_t firstWrite_ = kNowhere;
    uint32_t value_ = 0;
    uint32_t last_ = 0;
};

// ---------------------------------------------------------------- the temps

// Until the runs are known, runLength says how far the temp's own operands reach.
void findRuns(ztLINKTREE* tree) {
    for (ztLINKTREE_TEMP& temp : tempsOf(tree)) temp.runLength = 1;
    for (const ztSL_INSTRUCTION& inst : codeOf(tree->shader)) {
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.role == sl::Role::Named) continue;
            const auto [first, end] = rangeOf(tree, use);
            uint32_t& length = tree->tempArray[first].runLength;
            length = std::max(length, end - first);
        }
    }
    for (uint32_t start = 0, end; start < tree->tempCount; start = end) {
        end = start + 1;
        for (uint32_t number = start; number < end; ++number)
            end = std::max(end, number + tree->tempArray[number].runLength);
        for (ztLINKTREE_TEMP& temp : tempsOf(tree).subspan(start, end - start)) {
            temp.runStart = start;
            temp.runLength = end - start;
            temp.runUsage = 0;
        }
    }
}

// The hardware takes as many components of an output as its type has.
void widenOutputs(ztLINKTREE* tree) {
    for (const ztOUTPUT* output : outputsOf(tree->shader)) {
        const ztLINKTREE_OUTPUT& entry = tree->outputArray[output->index];
        if (entry.tempIndex < 0) continue;
        for (ztLINKTREE_TEMP& temp : tempsOf(tree).subspan(entry.tempIndex, entry.tempCount))
            temp.runUsage |= sl::firstComponents(sl::typeInfoOf(output).components);
    }
}

ztSTATUS findLastUse(ztLINKTREE* tree, const Order& order, Liveness& liveness,
                     std::span<ztLINKTREE_TEMP> run) {
    int64_t last = -1;
    bool isOutput = false;
    for (ztLINKTREE_TEMP& temp : run) {
        uint32_t place = kNowhere;
        TZC_TRY(liveness.ofTemp(temp, &place));
        if (place != kNowhere) last = std::max<int64_t>(last, place);
        isOutput |= temp.isOutput;
        run[0].runUsage |= temp.runUsage | temp.usage | ztSL_ENABLE_X;
    }
    const bool staysToEnd = isOutput || (last >= 0 && !(tree->buildFlags & ztLINK_LIVE_RANGES));
    for (ztLINKTREE_TEMP& temp : run) {
        temp.runUsage = run[0].runUsage;
        temp.lastUse = staysToEnd ? ztLAST_USE_END
                       : last < 0 ? ztLAST_USE_NONE
                                  : static_cast<int32_t>(order.instructionAt(last));
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS ztLINKTREE_ComputeLiveRanges(ztLINKTREE* tree) {
    Order order(tree);
    TZC_TRY(order.build());
    findLoopEnds(tree, order);
    for (ztLINKTREE_CODE& entry : std::span(tree->codeArray, tree->codeCount))
        entry.preservedTemps = nullptr;
    Liveness liveness(tree, order);
    TZC_TRY(liveness.prepare());
    for (ztLINKTREE_ATTRIBUTE& attribute : std::span(tree->attributeArray, tree->attributeCount)) {
        uint32_t place = kNowhere;
        if (tree->buildFlags & ztLINK_LIVE_RANGES) TZC_TRY(liveness.ofAttribute(attribute, &place));
        attribute.lastUse =
            place == kNowhere ? ztLAST_USE_END : static_cast<int32_t>(order.instructionAt(place));
    }
    findRuns(tree);
    widenOutputs(tree);
    for (uint32_t start = 0; start < tree->tempCount; start += tree->tempArray[start].runLength)
        TZC_TRY(findLastUse(tree, order, liveness,
                            tempsOf(tree).subspan(start, tree->tempArray[start].runLength)));
    for (ztLINKTREE_TEMP& temp : tempsOf(tree)) findConstants(tree, temp);
    return ztSTATUS_OK;
}
