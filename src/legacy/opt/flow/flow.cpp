// Builds the values: lists what each code reads and writes, puts merged values on the dominance
// frontiers of the writes, and walks down the dominator tree to connect the reads. So is code
// brought into static single assignment form:
//
//        MOV  t, a              value 1
//        JMP  c, join
//        MOV  t, b              value 2
//  join: ADD  u, t, 1           value 3, which is merged from 1 and 2; the ADD reads it
//
// A CALL reads and writes for its callee. It also reads what the callee only may write, since the
// old value may come through.
#include "legacy/opt/optimizer.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

struct Access {
    uint32_t cell;
    uint8_t components;
    bool isWrite;
    bool isImplicit = true;
    Place place = Place::Target;
    bool keepsOld = false;  // a write that may leave some of what was there
};

// Whether it may leave some of its target as it was.
bool writesParts(const ztSL_INSTRUCTION& inst) {
    return inst.target.packedCount || inst.opcode == ztSL_INTRINSIC ||
           inst.opcode == ztSL_INTRINSIC_ST || inst.opcode == ztSL_COPY;
}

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
        TZC_TRY(cells_.grow(temps_.size()));
        TZC_TRY(current_.grow(4 * temps_.size()));
        TZC_TRY(summarizeFunctions());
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
        uint32_t usage;           // in globalUsage, from 1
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

    // ------------------------------------------------------------ what a code touches

    ztSTATUS addOutputs(bool isWrite) {
        for (const uint32_t cell : optimizer_->outputCells)
            TZC_TRY(accesses_.push({cell, ztSL_ENABLE_XYZW, isWrite}));
        return ztSTATUS_OK;
    }

    // Lists the accesses of an emit, which reads all outputs. The summary of its function hands
    // that on to the calls.
    ztSTATUS ztOpt_MarkEmitUsers() { return addOutputs(false); }

    // Those of all qualifiers (in, out and both) but one.
    ztSTATUS addArguments(const ztOPT_FUNCTION* function, uint32_t leftOut, bool isWrite) {
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function))
            if (argument.qualifier != leftOut && argument.enable)
                TZC_TRY(accesses_.push({temps_[argument.temp].cell, argument.enable, isWrite}));
        return ztSTATUS_OK;
    }

    ztSTATUS addCall(const ztOPT_CODE* call) {
        const ztOPT_FUNCTION* callee = call->callee;
        TZC_TRY(addArguments(callee, ztARGUMENT_OUT, false));
        TZC_TRY(addArguments(callee, ztARGUMENT_IN, true));
        for (const auto& [cell, written, read] : usageOf(optimizer_, callee)) {
            if (temps_[cell].isGlobal)
                TZC_TRY(accesses_.push({cell, static_cast<uint8_t>(read | written), false}));
            if (written) TZC_TRY(accesses_.push({cell, written, true}));
        }
        // One with a condition may leave them as they were.
        return call->instruction.target.condition ? addArguments(callee, ztARGUMENT_IN, false)
                                                  : ztSTATUS_OK;
    }

    // A RET reads what the function gives back: of main the outputs.
    ztSTATUS addReturn(const ztOPT_FUNCTION* function) {
        if (function == optimizer_->main) return addOutputs(false);
        for (const auto& [cell, written, read] : usageOf(optimizer_, function))
            if (written && temps_[cell].isGlobal) TZC_TRY(accesses_.push({cell, written, false}));
        return addArguments(function, ztARGUMENT_IN, false);
    }

    // A source that names an output reads the temps in which that lies.
    ztSTATUS addOutputSource(const Source& source) {
        const ztOUTPUT* output = outputsOf(optimizer_->shader).at(source.number());
        if (!output || output->tempIndex == ztNO_TEMP) return ztSTATUS_OK;
        const TempRange range = temps_[output->tempIndex].range;
        for (uint32_t temp = range.first; temp < range.end; ++temp)
            TZC_TRY(accesses_.push({temps_[temp].cell, ztSL_ENABLE_XYZW, false}));
        return ztSTATUS_OK;
    }

    // Those that no operand names as a temp.
    ztSTATUS listImplicitAccesses(const ztOPT_CODE* code) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        accesses_.truncate(0);
        for (const uint32_t which : {0, 1})
            if (inst.source[which].kind == ztSL_KIND_OUTPUT)
                TZC_TRY(addOutputSource(sourceOf(inst, which)));
        if (code->callee) return addCall(code);
        if (inst.opcode == ztSL_RET) return addReturn(code->function);
        if (isEmit(inst)) return ztOpt_MarkEmitUsers();
        // The invocations of a patch see each other's outputs.
        if (inst.opcode == ztSL_BARRIER && optimizer_->shader->type == ztSHADER_TYPE_TCS) {
            TZC_TRY(addOutputs(false));
            return addOutputs(true);
        }
        return ztSTATUS_OK;
    }

    // The code's reads or its writes, of which the implicit ones have been listed.
    template <bool kWrites, class Visit>
    ztSTATUS forEachAccess(const ztOPT_CODE* code, Visit visit) const {
        for (const TempUse& use : usesOf(optimizer_, code)) {
            if (!(kWrites ? use.isWritten() : use.isRead()) || !use.components) continue;
            for (const ztOPT_TEMP& temp : std::span(&temps_[use.temp + use.offset], use.count))
                TZC_TRY(visit({temp.cell, use.components, kWrites, false, use.place,
                               kWrites && writesParts(code->instruction)}));
        }
        for (const Access& access : accesses_)
            if (access.isWrite == kWrites) TZC_TRY(visit(access));
        return ztSTATUS_OK;
    }

    // ------------------------------------------------------------ functions

    // Lists what the function does to temps that others see: the globals, and the arguments that it
    // writes. Adds to `weight` a number that grows with this summary.
    [[gnu::flatten]] ztSTATUS summarize(ztOPT_FUNCTION* function, uint64_t& weight) {
        auto& usage = optimizer_->globalUsage;
        const uint32_t first = usage.size();
        const auto note = [&](const Access& access) {
            const ztOPT_TEMP& temp = temps_[access.cell];
            if (!temp.isGlobal && !(temp.argument && access.isWrite)) return ztSTATUS_OK;
            uint32_t& at = cells_[access.cell].usage;
            if (at <= first) {  // none, or that of another function
                TZC_TRY(usage.push({access.cell}));
                at = usage.size();
            }
            uint8_t& mask = access.isWrite ? usage[at - 1].written : usage[at - 1].read;
            forEachComponent(access.components & ~mask, [&](uint32_t) { ++weight; });
            mask |= access.components;
            return ztSTATUS_OK;
        };
        // Without the RET at the end, which hands on what the function has written, and reads
        // nothing of its own.
        for (const ztOPT_CODE* code = function->firstCode; code->next; code = code->next) {
            TZC_TRY(listImplicitAccesses(code));
            TZC_TRY(forEachAccess<false>(code, note));
            TZC_TRY(forEachAccess<true>(code, note));
        }
        function->firstUsage = first;
        function->usageCount = usage.size() - first;
        return ztSTATUS_OK;
    }

    // One round is enough unless the calls have a cycle.
    ztSTATUS summarizeFunctions() {
        const auto& functions = optimizer_->calleesFirst;
        for (ztOPT_FUNCTION* function : functions) function->firstUsage = function->usageCount = 0;
        const bool hasCycle = std::ranges::any_of(functions, &ztOPT_FUNCTION::isRecursive);
        for (uint64_t weight = 0, before = 1; weight != before;) {
            before = std::exchange(weight, 0);
            for (ztOPT_FUNCTION* function : functions)
                if (function != optimizer_->main) TZC_TRY(summarize(function, weight));
            if (!hasCycle) break;
        }
        return ztSTATUS_OK;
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
        TZC_TRY(listImplicitAccesses(code));
        flow.firstRead = flow_.reads.size();
        flow.firstValue = flow_.values.size();
        TZC_TRY(forEachAccess<false>(code, [&](const Access& access) {
            const Cell& cell = cells_[access.cell];
            const bool isExposed =
                cell.lastBlock != flow.block || access.components & ~cell.writtenThere;
            return flow_.reads.push(
                {access.cell, {}, access.components, access.place, access.isImplicit, isExposed});
        }));
        TZC_TRY(forEachAccess<true>(
            code, [&](const Access& access) { return recordWrite(code, access); }));
        flow.readCount = flow_.reads.size() - flow.firstRead;
        flow.valueCount = flow_.values.size() - flow.firstValue;
        return ztSTATUS_OK;
    }

    bool liesBelow(uint32_t block, uint32_t above) const {
        return block != above && flow_.blocks[above].dominates(flow_.blocks[block]);
    }

    // Finds the cells that need merged values. Most temps do not: they are written in one block,
    // which every way to their reads passes.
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
    // those of the merged values. The blocks' marks tell which have been seen for this cell.
    ztSTATUS placeMerges(uint32_t cell) {
        const uint32_t stamp = cell + 1, home = cells_[cell].home;
        const auto enqueue = [&](uint32_t block) {
            if (std::exchange(flow_.blocks[block].mark, stamp) == stamp) return ztSTATUS_OK;
            return work_.push(block);
        };
        for (uint32_t link = cells_[cell].writingBlocks; link; link = flow_.links[link].next)
            TZC_TRY(enqueue(flow_.links[link].value));
        while (work_.size()) {
            for (uint32_t link = flow_.blocks[work_.pop()].frontier; link;
                 link = flow_.links[link].next) {
                Block& block = flow_.blocks[flow_.links[link].value];
                if (std::exchange(block.secondMark, stamp) == stamp ||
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

    // A cell with one writing block and no merged values is read only below that block, so nothing
    // need be taken back.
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

    // Frees the slots of what the block and those below it have defined: they hold again what they
    // held before.
    ztSTATUS ztOpt_FreeDefinitionTable(const Block& block) {
        TZC_TRY(flow_.changes.makeRoomFor(undo_.size() - block.mark));
        Change* change = flow_.changes.end();
        uint32_t* const current = current_.begin();
        for (const Change *undo = undo_.end(), *first = undo_.begin() + block.mark;
             undo != first;) {
            *change++ = *--undo;
            current[undo->slot] = undo->value;
        }
        flow_.changes.extendTo(change);
        undo_.truncate(block.mark);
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

    // Goes through a block with what its slots hold: connects the reads, and hands on to the merged
    // values of the blocks that follow.
    ztSTATUS enter(Block& block) {
        block.mark = undo_.size();
        // A function begins with an empty block, and its code with the next one.
        if (!block.first) TZC_TRY(defineWhatComesIn((&block)[1].first->function));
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

    // Walks down the dominator tree, children before siblings. A block's mark is the length of the
    // undo list before it.
    ztSTATUS ztOpt_BuildFunctionDataFlow(uint32_t entry) {
        for (uint32_t at = entry;;) {
            TZC_TRY(enter(flow_.blocks[at]));
            uint32_t next = flow_.blocks[at].firstChild;
            for (; !next; at = flow_.blocks[at].dominator) {
                TZC_TRY(ztOpt_FreeDefinitionTable(flow_.blocks[at]));
                if (at == entry) return ztSTATUS_OK;
                next = flow_.blocks[at].nextSibling;
            }
            at = next;
        }
    }

    // What is merged from a value that may be undefined may be so too.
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
    Scratch<Access> accesses_;
    Scratch<Cell> cells_;
    Scratch<uint32_t> current_;  // by slot; 0 while it is undefined
    Scratch<Change> undo_;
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
