// Makes the values, and says where they merge:
//
//        MOV  t, a              value 1
//        JMP  c, join
//        MOV  t, b              value 2
//  join: ADD  u, t, 1           value 3, which is merged from 1 and 2
//
// In general a cell needs a merged value wherever ways from different writes meet: at the dominance
// frontiers of the blocks that write it, and at those of the merged values themselves. Most cells
// do with less:
//
// - One that a single block writes, and that is read only there and below it, needs none. See
//   findCellsWithMerges().
// - Another one may need them only below one block, its home. See Home.
#include "legacy/opt/flow/accesses.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

class ValueMaker {
  public:
    ValueMaker(ztOPTIMIZER* optimizer, Scratch<uint32_t>& work)
        : optimizer_(optimizer),
          temps_(optimizer->tempArray),
          flow_(optimizer->flow),
          accesses_(optimizer),
          work_(work) {}

    ztSTATUS run() {
        TZC_TRY(cells_.grow(temps_.size()));
        for (ztOPT_CODE* code : optimizer_->codes) TZC_TRY(record(code));
        findCellsWithMerges();
        for (uint32_t cell = 0; cell < temps_.size(); ++cell)
            if (flow_.cells[cell].hasMerges) TZC_TRY(placeMerges(cell));
        return ztSTATUS_OK;
    }

  private:
    // The home of a cell is the first block that writes it. A cell has one only if
    //
    //     - it writes all the components that others write,                 noteWrite()
    //     - no write keeps some of the old value, and                       noteWrite()
    //     - each block that reads what it has not written lies below it.    findCellsWithMerges()
    //
    // So every way to a read passes the home, which overwrites what came before. Values need only
    // be merged below it, and here not at the head of the loop, though t lives in it:
    //
    //     head: MOV  t, a        home
    //           JMP  c, join
    //           MOV  t, b
    //     join: ADD  u, t, 1     merged here
    //           JMP  d, head
    struct Home {
        uint32_t block;   // 0 for none, or no longer
        uint8_t written;  // components, by the home itself

        void noteWrite(uint32_t writer, uint32_t components, bool keepsOld) {
            if (writer == block) written |= components;
            if (keepsOld || components & ~written) block = 0;
        }
    };

    struct Cell {
        uint32_t writingBlocks;   // links
        uint32_t lastBlock;       // of these
        uint8_t writtenThere;     // components, by the last block
        uint8_t writtenAnywhere;  // by any
        Home home;
    };

    // Makes a value for each component that is written.
    ztSTATUS recordWrite(ztOPT_CODE* code, const Access& access) {
        Cell& cell = cells_[access.cell];
        if (cell.lastBlock != code->flow.block) {
            TZC_TRY(flow_.link(cell.writingBlocks, code->flow.block));
            if (!cell.lastBlock) cell.home.block = code->flow.block;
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
        cell.home.noteWrite(code->flow.block, access.components, keepsOld);
        TZC_TRY(flow_.values.makeRoomFor(4));
        Value *const first = flow_.values.end(), *end = first;
        forEachComponent(access.components, [&](uint32_t component) {
            *end++ = {code, 4 * access.cell + component};
        });
        flow_.values.extendTo(end);
        // Such a value includes the one before it. Which that is, the walk in flow.cpp will put in.
        constexpr uint32_t kOpen = kNotRead;
        if (keepsOld)
            for (Value& value : std::span(first, end)) TZC_TRY(flow_.link(value.operands, kOpen));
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
        TZC_TRY(accesses_.forEachRead(code, [&](const Access& access) {
            const Cell& cell = cells_[access.cell];
            const bool isExposed =
                cell.lastBlock != flow.block || access.components & ~cell.writtenThere;
            return flow_.reads.push(
                {access.cell, {}, access.components, access.place, access.isImplicit, isExposed});
        }));
        TZC_TRY(accesses_.forEachWrite(
            code, [&](const Access& access) { return recordWrite(code, access); }));
        flow.readCount = flow_.reads.size() - flow.firstRead;
        flow.valueCount = flow_.values.size() - flow.firstValue;
        return ztSTATUS_OK;
    }

    bool liesBelow(uint32_t block, uint32_t above) const {
        return block != above && flow_.blocks[above].dominates(flow_.blocks[block]);
    }

    // Finds the cells that need merged values, as CellFlow tells. A read whose own block has
    // written all of it needs none. Neither do the others when a single block writes the cell, and
    // they all lie below it. What is read and never written counts as merged too, which makes no
    // value.
    void findCellsWithMerges() {
        // Link 0 ends the list of a cell that no block writes, and has no next.
        for (uint32_t cell = 0; cell < temps_.size(); ++cell)
            flow_.cells[cell].isWrittenInOneBlock = !flow_.links[cells_[cell].writingBlocks].next;
        for (const ztOPT_CODE* code : optimizer_->codes) {
            for (const Read& read : readsOf(optimizer_, code)) {
                if (!read.isExposed) continue;
                uint32_t& home = cells_[read.cell].home.block;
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
        const uint32_t home = cells_[cell].home.block;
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

    ztOPTIMIZER* optimizer_;
    const Scratch<ztOPT_TEMP>& temps_;
    Flow& flow_;
    Accesses accesses_;
    Scratch<uint32_t>& work_;
    Scratch<Cell> cells_;
};

}  // namespace

ztSTATUS opt::makeValues(ztOPTIMIZER* optimizer, Scratch<uint32_t>& work) {
    return ValueMaker(optimizer, work).run();
}
