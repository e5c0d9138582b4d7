// Builds the values, which bring the code into static single assignment form:
//
//        MOV  t, a              value 1
//        JMP  c, join
//        MOV  t, b              value 2
//  join: ADD  u, t, 1           value 3, which is merged from 1 and 2; the ADD reads it
//
// In three steps:
//
// 1. record() makes a value for each component that a code writes.
// 2. placeMerges() puts merged values where ways from different writes meet: at the dominance
//    frontiers of the writes, and of the merged values themselves.
// 3. The walk goes down the dominator tree, and keeps in `current_` what each slot holds. So every
//    read gets its values, and every merged value what comes to it from the blocks before. As the
//    walk leaves a block, it takes back what that has changed.
//
// That would be right for every cell. Two shortcuts save most of the work, since most temps are
// written in one block and read there and below it:
//
// - Such a cell has no merged values, and what was written is not taken back: outside of what lies
//   below that block nobody reads it. See findCellsWithMerges().
// - A cell that needs merged values may need them only below one block, its home. See Cell.
#include "legacy/opt/flow/accesses.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

class FlowBuilder {
  public:
    explicit FlowBuilder(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer),
          temps_(optimizer->tempArray),
          flow_(optimizer->flow),
          accesses_(optimizer) {}

    ztSTATUS build() {
        TZC_TRY(reserve());
        TZC_TRY(flow_.links.grow(1));
        TZC_TRY(flow_.values.grow(kFirstValue));
        flow_.values[kUndefined].mayBeUndefined = true;
        TZC_TRY(flow_.cells.grow(temps_.size()));
        TZC_TRY(cells_.grow(temps_.size()));
        TZC_TRY(current_.grow(4 * temps_.size()));
        TZC_TRY(summarizeFunctions(optimizer_));
        TZC_TRY(buildBlocks(flow_, optimizer_->codes));
        for (ztOPT_CODE* code : optimizer_->codes) TZC_TRY(record(code));
        findCellsWithMerges();
        for (uint32_t cell = 0; cell < temps_.size(); ++cell)
            if (flow_.cells[cell].hasMerges) TZC_TRY(placeMerges(cell));
        for (const uint32_t entry : flow_.entries) TZC_TRY(ztOpt_BuildFunctionDataFlow(entry));
        TZC_TRY(ztOpt_MarkDefinitionsUsed(optimizer_));
        return spreadUndefined();
    }

  private:
    // The home is the first block that writes the cell, as long as
    //
    //     - it writes all the components that others write,
    //     - no write keeps some of the old value, and
    //     - each block that reads what it has not written itself lies below the home.
    //
    // Every way to a read then passes the home, which overwrites what came before. So values need
    // only be merged below it, and here not at the head of the loop, though t lives in it:
    //
    //     head: MOV  t, a        home
    //           JMP  c, join
    //           MOV  t, b
    //     join: ADD  u, t, 1     merged here
    //           JMP  d, head
    struct Cell {
        uint32_t writingBlocks;   // links
        uint32_t lastBlock;       // of these
        uint8_t writtenThere;     // components, by the last block
        uint8_t writtenAnywhere;  // by any
        uint8_t writtenAtHome;    // by the home
        uint32_t home;            // or 0
    };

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

    // ------------------------------------------------------------ values

    // Makes a value for each component that is written, and keeps the cell's `home` up.
    ztSTATUS recordWrite(ztOPT_CODE* code, const Access& access) {
        Cell& cell = cells_[access.cell];
        if (cell.lastBlock != code->flow.block) {
            TZC_TRY(flow_.link(cell.writingBlocks, code->flow.block));
            if (!cell.lastBlock) cell.home = code->flow.block;
            cell.lastBlock = code->flow.block;
            cell.writtenThere = 0;
        }
        // A write of one element leaves the rest of its array. One that keeps something reads the
        // old value, wherever that comes from.
        const bool keepsOld = access.keepsOld || temps_[access.cell].isInArray;
        flow_.cells[access.cell].hasMerges |= keepsOld;
        ++flow_.cells[access.cell].writerCount;
        cell.writtenThere |= access.components;
        cell.writtenAnywhere |= access.components;
        // The first block that writes it stays its home while it writes all that others do.
        if (cell.lastBlock == cell.home) cell.writtenAtHome = cell.writtenThere;
        if (keepsOld || access.components & ~cell.writtenAtHome) cell.home = 0;
        TZC_TRY(flow_.values.makeRoomFor(4));
        Value *const first = flow_.values.end(), *end = first;
        forEachComponent(access.components, [&](uint32_t component) {
            *end++ = {code, 4 * access.cell + component};
        });
        flow_.values.extendTo(end);
        // Such a value includes the one before it. The walk will say which that is.
        if (keepsOld)
            for (Value& value : std::span(first, end))
                TZC_TRY(flow_.link(value.operands, kNotRead));
        return ztSTATUS_OK;
    }

    // Makes the code's reads, still without their values, and the values that it writes.
    [[gnu::flatten]] ztSTATUS record(ztOPT_CODE* code) {
        CodeFlow& flow = code->flow;
        flow.isReachable = flow_.blocks[flow.block].rank;
        if (!flow.isReachable) return ztSTATUS_OK;
        TZC_TRY(accesses_.listImplicit(code));
        flow.firstRead = flow_.reads.size();
        flow.firstValue = flow_.values.size();
        TZC_TRY(accesses_.forEach<false>(code, [&](const Access& access) {
            const Cell& cell = cells_[access.cell];
            const bool isExposed =
                cell.lastBlock != flow.block || access.components & ~cell.writtenThere;
            return flow_.reads.push(
                {access.cell, {}, access.components, access.place, access.isImplicit, isExposed});
        }));
        TZC_TRY(accesses_.forEach<true>(
            code, [&](const Access& access) { return recordWrite(code, access); }));
        flow.readCount = flow_.reads.size() - flow.firstRead;
        flow.valueCount = flow_.values.size() - flow.firstValue;
        return ztSTATUS_OK;
    }

    bool liesBelow(uint32_t block, uint32_t above) const {
        return block != above && flow_.blocks[above].dominates(flow_.blocks[block]);
    }

    // Finds the cells that need merged values. A read whose own block has written all of it needs
    // none. Neither do the others when a single block writes the cell, and they all lie below it.
    void findCellsWithMerges() {
        for (uint32_t cell = 0; cell < temps_.size(); ++cell)
            flow_.cells[cell].isWrittenInOneBlock = !flow_.links[cells_[cell].writingBlocks].next;
        for (const ztOPT_CODE* code : optimizer_->codes) {
            for (const Read& read : readsOf(optimizer_, code)) {
                if (!read.isExposed) continue;
                uint32_t& home = cells_[read.cell].home;
                if (home && !liesBelow(code->flow.block, home)) home = 0;
                CellFlow& cell = flow_.cells[read.cell];
                cell.hasMerges |= !cell.isWrittenInOneBlock ||
                                  !liesBelow(code->flow.block, cells_[read.cell].lastBlock);
            }
        }
    }

    // Puts merged values where the ways from its writes meet: on their dominance frontiers, and on
    // those of the merged values.
    ztSTATUS placeMerges(uint32_t cell) {
        const uint32_t home = cells_[cell].home;
        // A block's first mark names the last cell for which its frontier was looked at, and the
        // second one the last cell that was merged in it; from 1.
        const auto isFirstTime = [&](uint32_t& mark) {
            return std::exchange(mark, cell + 1) != cell + 1;
        };
        const auto enqueue = [&](uint32_t block) {
            return isFirstTime(flow_.blocks[block].mark) ? work_.push(block) : ztSTATUS_OK;
        };
        for (uint32_t link = cells_[cell].writingBlocks; link; link = flow_.links[link].next)
            TZC_TRY(enqueue(flow_.links[link].value));
        while (work_.size()) {
            for (uint32_t link = flow_.blocks[work_.pop()].frontier; link;
                 link = flow_.links[link].next) {
                Block& block = flow_.blocks[flow_.links[link].value];
                if (!isFirstTime(block.secondMark) ||
                    (home && !liesBelow(flow_.links[link].value, home)))
                    continue;
                for (uint32_t component = 0; component < 4; ++component) {
                    if (!(cells_[cell].writtenAnywhere >> component & 1)) continue;
                    TZC_TRY(flow_.values.push(
                        {.slot = 4 * cell + component, .nextMerge = block.merges}));
                    block.merges = flow_.values.size() - 1;
                }
                TZC_TRY(enqueue(flow_.links[link].value));
            }
        }
        return ztSTATUS_OK;
    }

    // ------------------------------------------------------------ the walk

    uint32_t valueIn(uint32_t slot) const { return std::max<uint32_t>(current_[slot], kUndefined); }

    // From here on the slot holds the value, until the walk leaves the block. The list of changes
    // lets a pass follow the walk later.
    ztSTATUS ztOpt_AddDefinition(uint32_t slot, uint32_t value) {
        TZC_TRY(undo_.push({slot, std::exchange(current_[slot], value)}));
        return flow_.changes.push({slot, value});
    }

    ztSTATUS ztOpt_AddSpecialDefinitions(uint32_t cell, uint32_t special) {
        for (uint32_t slot = 4 * cell; slot < 4 * cell + 4; ++slot)
            TZC_TRY(ztOpt_AddDefinition(slot, special));
        return ztSTATUS_OK;
    }

    // Puts the code's values into their slots, and notes what these held, to be taken back: but for
    // cells that one block writes and nobody reads outside of what lies below it.
    ztSTATUS ztOpt_AddDefinitions(const ztOPT_CODE* code) {
        uint32_t* const current = current_.begin();
        const CellFlow* const cells = flow_.cells.begin();
        for (uint32_t index = code->flow.firstValue; Value & value : valuesOf(optimizer_, code)) {
            const uint32_t slot = value.slot, before = std::exchange(current[slot], index++);
            value.replaced = std::max<uint32_t>(before, kUndefined);
            if (cells[slot / 4].isWrittenInOneBlock && !cells[slot / 4].hasMerges) continue;
            if (value.operands) flow_.links[value.operands].value = value.replaced;
            TZC_TRY(undo_.push({slot, before}));
        }
        return ztSTATUS_OK;
    }

    void ztOpt_AddUseOfDefinitions(Read& read) const {
        const uint32_t* const held = &current_[4 * read.cell];
        forEachComponent(read.components, [&](uint32_t component) {
            read.values[component] = std::max<uint32_t>(held[component], kUndefined);
        });
    }

    // What the slots hold now comes to the merged values of a successor.
    ztSTATUS ztOpt_MergeDefinitionTable(const Block& block, const Block& next) {
        for (uint32_t merge = next.merges; merge; merge = flow_.values[merge].nextMerge) {
            Value& value = flow_.values[merge];
            const uint32_t operand = valueIn(value.slot);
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

    // Frees the slots of what the block that the walk leaves has defined: they hold again what they
    // held before it.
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
    Accesses accesses_;
    Scratch<Cell> cells_;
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
