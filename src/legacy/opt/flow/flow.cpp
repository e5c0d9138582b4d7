// Finds out which value each read gets: the code in static single assignment form.
//
//     summaries.cpp   lists what each function does to temps that others see
//     blocks.cpp      cuts the code into blocks, and finds the dominator tree
//     values.cpp      makes a value for each component that a code writes, and merged values where
//                     ways meet. What they are merged from is still open
//     the walk here   goes down the dominator tree, and keeps in `current_` what each slot (one
//                     component of a cell) holds. So it connects reads and merged values:
//
//        MOV  t, a              t holds value 1
//        JMP  c, join           join gets 1 for its merged value 3
//        MOV  t, b              t holds value 2, and join gets that too
//  join: ADD  u, t, 1           t holds value 3, which the ADD reads
//
// As the walk leaves a block, it takes back what that has changed, so that the next block finds
// what their common dominator has left. Most cells need no such care, as v here, which only one
// block writes, and which is read only there and below it:
//
//        JMP  c, else
//        MOV  v, a              v holds value 4
//        ADD  u, v, 1
//        RET
//  else: SIN  u, a              4 is still in v's slot, which is wrong, but nobody asks here
#include "legacy/opt/flow/accesses.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

class FlowBuilder {
  public:
    explicit FlowBuilder(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), temps_(optimizer->tempArray), flow_(optimizer->flow) {}

    ztSTATUS build() {
        TZC_TRY(reserve());
        TZC_TRY(flow_.links.grow(1));
        TZC_TRY(flow_.values.grow(kFirstValue));
        flow_.values[kUndefined].mayBeUndefined = true;
        TZC_TRY(flow_.cells.grow(temps_.size()));
        TZC_TRY(current_.grow(4 * temps_.size()));
        TZC_TRY(summarizeFunctions(optimizer_));
        TZC_TRY(buildBlocks(flow_, optimizer_->codes));
        TZC_TRY(makeValues(optimizer_, work_));
        for (const uint32_t entry : flow_.entries) TZC_TRY(ztOpt_BuildFunctionDataFlow(entry));
        TZC_TRY(ztOpt_MarkDefinitionsUsed(optimizer_));
        return spreadUndefined();
    }

  private:
    // What most shaders need at most, so that the arrays are not copied as they grow.
    ztSTATUS reserve() {
        const uint64_t count = optimizer_->codes.size();
        TZC_TRY(flow_.order.reserve(count));
        TZC_TRY(flow_.reads.reserve(2 * count));
        TZC_TRY(flow_.links.reserve(4 * count));
        TZC_TRY(flow_.values.reserve(6 * count));
        TZC_TRY(flow_.changes.reserve(3 * count));
        return undo_.reserve(2 * count);
    }

    // From here on the slot holds the value, until the walk leaves the block. No code writes it, so
    // it goes to the list of changes, by which a pass can follow the walk later.
    ztSTATUS ztOpt_AddDefinition(uint32_t slot, uint32_t value) {
        TZC_TRY(undo_.push({slot, std::exchange(current_[slot], value)}));
        return flow_.changes.push({slot, value});
    }

    ztSTATUS ztOpt_AddSpecialDefinitions(uint32_t cell, uint32_t special) {
        for (uint32_t slot = 4 * cell; slot < 4 * cell + 4; ++slot)
            TZC_TRY(ztOpt_AddDefinition(slot, special));
        return ztSTATUS_OK;
    }

    // Puts the code's values into their slots, and notes what these held, to be taken back.
    ztSTATUS ztOpt_AddDefinitions(const ztOPT_CODE* code) {
        uint32_t* const current = current_.begin();
        const CellFlow* const cells = flow_.cells.begin();
        for (uint32_t index = code->flow.firstValue; Value & value : valuesOf(optimizer_, code)) {
            const uint32_t slot = value.slot, before = std::exchange(current[slot], index++);
            value.replaced = valueFrom(before);
            // A write that keeps some of the old value links to it. values.cpp left that open.
            if (value.operands) flow_.links[value.operands].value = value.replaced;
            if (cells[slot / 4].mayStayInSlot()) continue;
            TZC_TRY(undo_.push({slot, before}));
        }
        return ztSTATUS_OK;
    }

    void ztOpt_AddUseOfDefinitions(Read& read) const {
        const uint32_t* const held = &current_[4 * read.cell];
        forEachComponent(read.components, [&](uint32_t component) {
            read.values[component] = valueFrom(held[component]);
        });
    }

    // What the slots hold now comes to the merged values of a successor.
    ztSTATUS ztOpt_MergeDefinitionTable(const Block& block, const Block& next) {
        for (uint32_t merge = next.merges; merge; merge = flow_.values[merge].nextMerge) {
            Value& value = flow_.values[merge];
            const uint32_t operand = valueFrom(current_[value.slot]);
            if (operand == merge) continue;
            if (Link& last = flow_.links[value.operands]; last.value == operand) {
                last.from = 0;  // comes on several ways
                continue;
            }
            TZC_TRY(flow_.link(value.operands, operand, &block - flow_.blocks.begin()));
            TZC_TRY(flow_.link(flow_.values[operand].includers, merge));
        }
        return ztSTATUS_OK;
    }

    // Takes back what the block that the walk leaves has put into the slots, the last change first.
    // This goes to the list of changes, too, for those who follow the walk.
    ztSTATUS ztOpt_FreeDefinitionTable() {
        const uint32_t start = undoStarts_.pop();
        TZC_TRY(flow_.changes.makeRoomFor(undo_.size() - start));
        Change* change = flow_.changes.end();
        uint32_t* const current = current_.begin();
        for (const Change *undo = undo_.end(), *first = undo_.begin() + start; undo != first;) {
            *change++ = *--undo;
            current[undo->slot] = undo->value;
        }
        flow_.changes.extendTo(change);
        undo_.truncate(start);
        return ztSTATUS_OK;
    }

    // What the slots hold at the start of the function.
    ztSTATUS defineWhatComesIn(const ztOPT_FUNCTION* function) {
        if (function != optimizer_->main) {
            for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function))
                if (argument.qualifier != ztARGUMENT_OUT)
                    TZC_TRY(ztOpt_AddSpecialDefinitions(temps_[argument.temp].cell, kInput));
            for (const ztOPT_GLOBAL_USAGE& usage : usageOf(optimizer_, function))
                if (temps_[usage.temp].isGlobal)
                    TZC_TRY(ztOpt_AddSpecialDefinitions(usage.temp, kGlobal));
        }
        // The hardware puts the vertex and instance ids there.
        for (const uint32_t cell : optimizer_->idCells)
            TZC_TRY(ztOpt_AddSpecialDefinitions(cell, kInput));
        return ztSTATUS_OK;
    }

    // A function begins with an empty block, and its code with the next one.
    static const ztOPT_FUNCTION* functionBehind(const Block& entry) {
        return (&entry)[1].first->function;
    }

    // Goes through a block with what its slots hold: connects the reads, and hands on to the merged
    // values of the blocks that follow.
    ztSTATUS enter(Block& block) {
        TZC_TRY(undoStarts_.push(undo_.size()));
        if (!block.first) TZC_TRY(defineWhatComesIn(functionBehind(block)));
        for (uint32_t merge = block.merges; merge; merge = flow_.values[merge].nextMerge)
            TZC_TRY(ztOpt_AddDefinition(flow_.values[merge].slot, merge));
        for (ztOPT_CODE* code = block.first; code;
             code = code == block.last ? nullptr : code->next) {
            code->flow.changesBefore = flow_.changes.size();
            for (Read& read : readsOf(optimizer_, code)) ztOpt_AddUseOfDefinitions(read);
            TZC_TRY(ztOpt_AddDefinitions(code));
            TZC_TRY(flow_.order.push(code));
        }
        for (const uint32_t next : block.successors)
            TZC_TRY(ztOpt_MergeDefinitionTable(block, flow_.blocks[next]));
        return ztSTATUS_OK;
    }

    // Walks down the dominator tree, children before siblings.
    ztSTATUS ztOpt_BuildFunctionDataFlow(uint32_t entry) {
        for (uint32_t at = entry;;) {
            TZC_TRY(enter(flow_.blocks[at]));
            uint32_t next = flow_.blocks[at].firstChild;
            for (; !next; at = flow_.blocks[at].dominator) {
                TZC_TRY(ztOpt_FreeDefinitionTable());
                if (at == entry) return ztSTATUS_OK;
                next = flow_.blocks[at].nextSibling;
            }
            at = next;
        }
    }

    // What is merged from a value that may be undefined may be so too. What a code writes never is,
    // though it may keep a part of an undefined value: nobody can tell which part a read wants.
    ztSTATUS spreadUndefined() {
        TZC_TRY(work_.push(kUndefined));
        while (work_.size())
            for (uint32_t link = flow_.values[work_.pop()].includers; link;
                 link = flow_.links[link].next)
                if (!std::exchange(flow_.values[flow_.links[link].value].mayBeUndefined, true))
                    TZC_TRY(work_.push(flow_.links[link].value));
        return ztSTATUS_OK;
    }

    ztOPTIMIZER* optimizer_;
    const Scratch<ztOPT_TEMP>& temps_;
    Flow& flow_;
    Scratch<uint32_t> current_;  // by slot; 0 while it is undefined
    Scratch<Change> undo_;
    Scratch<uint32_t> undoStarts_;  // of the blocks from the entry down to where the walk is
    Scratch<uint32_t> work_;
};

}  // namespace

ztSTATUS ztOpt_BuildDataFlow(ztOPTIMIZER* optimizer) {
    Flow& flow = optimizer->flow;
    // One that was kept up is not good enough: what it says of temps may be out of date.
    if (flow.isKeptUp) ztOpt_DestroyDataFlow(optimizer);
    if (optimizer->hasFlow) return ztSTATUS_OK;
    // Emptied, they keep their memory for the next one.
    [](auto&... arrays) { (arrays.truncate(0), ...); }(
        flow.blocks, flow.entries, flow.values, flow.links, flow.reads, flow.order, flow.changes,
        flow.cells, optimizer->globalUsage);
    // Now, so that no later removal spoils it.
    TZC_TRY(ztOpt_RemoveNOPs(optimizer));
    TZC_TRY(ztOpt_RebuildTempArray(optimizer));
    TZC_TRY(FlowBuilder(optimizer).build());
    optimizer->hasFlow = true;
    return ztSTATUS_OK;
}

void ztOpt_DestroyDataFlow(ztOPTIMIZER* optimizer) {
    dropLists(optimizer);
    optimizer->hasFlow = optimizer->flow.isKeptUp = false;
}

ztSTATUS ztOpt_RebuildDataFlow(ztOPTIMIZER* optimizer) {
    ztOpt_DestroyDataFlow(optimizer);
    return ztOpt_BuildDataFlow(optimizer);
}

// What the code reads by this operand, or null.
const Read* opt::readAt(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code, Place place) {
    for (const Read& read : readsOf(optimizer, code))
        if (read.place == place && !read.isImplicit) return &read;
    return nullptr;
}

// The components of the read that no write may have reached.
uint32_t opt::ztOpt_ListHasUndefined(const ztOPTIMIZER* optimizer, const Read& read) {
    uint32_t components = 0;
    for (uint32_t component = 0; component < 4; ++component)
        components |= optimizer->flow.values[read.values[component]].mayBeUndefined << component;
    return components;
}

// The code that alone gives all that is read, or null.
ztOPT_CODE* opt::definerOf(const ztOPTIMIZER* optimizer, const Read* read) {
    if (!read) return nullptr;
    ztOPT_CODE* definer = nullptr;
    for (const uint32_t index : read->values) {
        if (index == kNotRead) continue;
        const Value& value = optimizer->flow.values[index];
        if (!value.code || value.operands || (definer && definer != value.code)) return nullptr;
        definer = value.code;
    }
    return definer;
}
