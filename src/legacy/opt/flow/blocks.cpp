// Cuts the code into blocks, and finds which of them every way to a block passes: its dominators.
#include "legacy/opt/optimizer.h"
#include "support/dominator_search.h"

namespace tzc::sl::opt {

namespace {

bool endsBlock(const ztSL_INSTRUCTION& inst) {
    return isJump(inst) || inst.opcode == ztSL_RET;
}

// Each function begins with an empty block, its entry, to which no jump can lead back. Block 0
// belongs to no function, so among the successors 0 stands for none.
ztSTATUS cut(Flow& flow, std::span<ztOPT_CODE* const> codes) {
    for (ztOPT_CODE* code : codes) {
        if (!code->prev) {
            TZC_TRY(flow.entries.push(flow.blocks.size()));
            TZC_TRY(flow.blocks.push({.successors = {flow.blocks.size() + 1}}));
        }
        if (!code->prev || code->jumpCount || endsBlock(code->prev->instruction))
            TZC_TRY(flow.blocks.push({.first = code}));
        code->flow = {.block = flow.blocks.size() - 1};
        flow.blocks[code->flow.block].last = code;
    }
    for (Block& block : flow.blocks) {
        const ztOPT_CODE* last = block.last;
        if (!last) continue;
        if (last->next && (!endsBlock(last->instruction) || last->instruction.target.condition))
            block.successors[0] = last->next->flow.block;
        if (last->target) block.successors[1] = last->target->flow.block;
    }
    return ztSTATUS_OK;
}

// Puts the blocks that the entry leads to in post-order, and lists the predecessors of each. A
// block has been seen when it has any. The jump's target comes before the block behind the jump, so
// that the order, read backwards, is that of the code.
ztSTATUS rank(Flow& flow, uint32_t entry, Scratch<uint32_t>& postOrder, Scratch<uint32_t>& path) {
    TZC_TRY(path.push(entry));
    while (path.size()) {
        const uint32_t at = path[path.size() - 1];
        Block& block = flow.blocks[at];
        uint32_t& successorsSeen = block.mark;
        if (successorsSeen == 2) {
            TZC_TRY(postOrder.push(path.pop()));
            block.rank = postOrder.size();
            continue;
        }
        const uint32_t next = block.successors[1 - successorsSeen];
        ++successorsSeen;
        if (!next) continue;
        if (!flow.blocks[next].predecessors) TZC_TRY(path.push(next));
        TZC_TRY(flow.link(flow.blocks[next].predecessors, at));
    }
    return ztSTATUS_OK;
}

ztSTATUS findDominators(Flow& flow, std::span<const uint32_t> postOrder) {
    const auto count = static_cast<uint32_t>(postOrder.size());
    const auto blockAt = [&](uint32_t place) { return postOrder[count - 1 - place]; };
    const auto placeOf = [&](uint32_t block) { return count - flow.blocks[block].rank; };
    Scratch<DominatorLink> links;
    TZC_TRY(links.grow(count));
    for (const uint32_t entry : flow.entries)
        links[placeOf(entry)] = DominatorLink::root(placeOf(entry));
    tzc::findDominators(links, [&](uint32_t place, auto visit) {
        uint32_t link = flow.blocks[blockAt(place)].predecessors;
        for (; link; link = flow.links[link].next) visit(placeOf(flow.links[link].value));
    });
    for (uint32_t place = 0; place < count; ++place)
        flow.blocks[blockAt(place)].dominator = blockAt(links[place].above);
    return ztSTATUS_OK;
}

// Numbers the dominator trees so that all that a block dominates follows it without a gap. The
// first loop finds the size of each tree, from the leaves up. The second goes from the roots down,
// and notes in the mark of each block, which rank() needs no more, where its next child starts.
void numberTrees(Flow& flow, std::span<const uint32_t> postOrder) {
    for (const uint32_t at : postOrder) {
        Block& block = flow.blocks[at];
        ++block.treeSize;  // the block itself
        if (block.first) flow.blocks[block.dominator].treeSize += block.treeSize;
    }
    const auto nextChild = [&](Block& parent) -> uint32_t& { return parent.mark; };
    uint32_t nextRoot = 0;
    for (size_t i = postOrder.size(); i--;) {
        Block& block = flow.blocks[postOrder[i]];
        uint32_t& next = block.first ? nextChild(flow.blocks[block.dominator]) : nextRoot;
        block.treeStart = std::exchange(next, next + block.treeSize);
        nextChild(block) = block.treeStart + 1;
    }
}

// The block is in the frontier of whatever dominates one of its predecessors and lies below the
// block's own dominator: the values of several ways may meet in it.
ztSTATUS addToFrontiers(Flow& flow, uint32_t at) {
    const Block& block = flow.blocks[at];
    for (uint32_t link = block.predecessors; link; link = flow.links[link].next) {
        for (uint32_t above = flow.links[link].value; above != block.dominator;
             above = flow.blocks[above].dominator) {
            uint32_t& frontier = flow.blocks[above].frontier;
            if (frontier && flow.links[frontier].value == at) break;
            TZC_TRY(flow.link(frontier, at));
        }
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS buildBlocks(Flow& flow, std::span<ztOPT_CODE* const> codes) {
    TZC_TRY(flow.blocks.grow(1));
    TZC_TRY(cut(flow, codes));
    Scratch<uint32_t> postOrder, path;
    for (const uint32_t entry : flow.entries) TZC_TRY(rank(flow, entry, postOrder, path));
    TZC_TRY(findDominators(flow, postOrder));
    numberTrees(flow, postOrder);
    for (const uint32_t at : postOrder) {
        Block& block = flow.blocks[at];
        block.mark = block.secondMark = 0;
        if (!block.first) continue;
        block.nextSibling = flow.blocks[block.dominator].firstChild;
        flow.blocks[block.dominator].firstChild = at;
        TZC_TRY(addToFrontiers(flow, at));
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::sl::opt
