// Finding the loops of a function. A loop is an edge back to a block that dominates its source,
// with all blocks that lead to that source without passing the head.
#include "analysis/cfg.h"
#include "opt/loops/loop.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// kForward takes in the edges of the walk's own tree as well, since both kinds lead to a block
// that was entered later. Only kBack makes a loop here.
enum EdgeClass : uint32_t {
    kForward = 1,
    kBack = 2,
    kCross = 3,
};

// Two counters that run apart, so preOrder and postOrder each start at 0. A chain A -> B gets the
// preOrder 0, 1 and the postOrder 1, 0.
struct DepthFirstWalk {
    uint32_t entered = 0;
    uint32_t left = 0;
};

TZC_BASIC_BLOCK* asBlock(TZC_DG_NODE* node) {
    return reinterpret_cast<TZC_BASIC_BLOCK*>(node);
}

uint32_t tzcLOOP_DfsNumberPre(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void* walk) {
    asBlock(node)->preOrder = static_cast<DepthFirstWalk*>(walk)->entered++;
    return 0;
}

uint32_t tzcLOOP_DfsNumberPost(TZC_DIRECTED_GRAPH*, TZC_DG_NODE* node, void* walk) {
    asBlock(node)->postOrder = static_cast<DepthFirstWalk*>(walk)->left++;
    return 0;
}

// Once all blocks have their numbers.
uint32_t tzcLOOP_ClassifyEdge(const TZC_BASIC_BLOCK* from, const TZC_BASIC_BLOCK* to) {
    // For an edge from E (pre 3, post 0) to H (pre 1, post 2), the first test fails and 0 <= 2
    // makes it kBack: H was still open when E was left. The `<=` matters for a block that jumps to
    // itself, where both pairs of numbers are equal.
    if (from->preOrder < to->preOrder) return kForward;
    return from->postOrder <= to->postOrder ? kBack : kCross;
}

void showAll(const TZC_LOOP_OPTS* opts, const char* title, bool withBlocks) {
    opts->trace.show(kTraceAnalysis, title);
    if (opts->trace.has(kTraceAnalysis)) tzcLOOP_DumpAllLoops(opts->mgr, withBlocks);
}

// Makes one loop of all that have the same head. Its end is the one that comes last in the code.
TZC_ERR mergeLoopsOfOneHead(TZC_LOOP_INFO_MGR* mgr) {
    // `i` stays after a removal, because another loop then takes that place. The loop that is kept
    // is the one entered in `byHead`, which is the first that was appended for the head.
    for (uint32_t i = 0; i < mgr->loops.size();) {
        TZC_LOOP_INFO* loop = mgr->loops[i];
        TZC_LOOP_INFO* kept = tzcLOOP_GetLoopOfHead(mgr->opts, loop->head);
        if (loop == kept) {
            ++i;
            continue;
        }
        TZC_TRY(tzcLOOP_MergeLoopBodies(kept, loop));
        // Instructions are numbered in their order; a block's `first` is its first one.
        if (loop->end->first->id > kept->end->first->id) kept->end = loop->end;
        // This frees the record, so its body and its end must have been taken over by now.
        tzcLOOP_RemoveLoopInfo(mgr, loop);
    }
    return TZC_OK;
}

// The blocks come out in the order in which they are first reached. Depth first, `next` stays 0
// and `open` is a stack that shrinks; otherwise `open` is a queue that only grows while `next`
// moves through it.
TZC_ERR listFromHead(BlockSet& blocks, const TZC_LOOP_INFO* loop, bool isDepthFirst) {
    Vector<TZC_BASIC_BLOCK*> open(loop->opts->mm);
    TZC_TRY(open.push(loop->head));
    for (uint32_t next = 0; next < open.size();) {
        TZC_BASIC_BLOCK* block = isDepthFirst ? open.pop() : open[next++];
        // A block can be pushed by several predecessors before its turn comes, and the head again
        // by each jump back.
        if (blocks.contains(block)) continue;
        TZC_TRY(blocks.set(block));
        const uint32_t before = open.size();
        for (auto* successor : successorsOf<TZC_BASIC_BLOCK>(block)) {
            if (tzcLOOP_IsBBInLoop(loop, successor)) TZC_TRY(open.push(successor));
        }
        // The stack gives back the last one first. With successors A, B pushed in that order B
        // would come first; reversed, A does.
        if (isDepthFirst) std::reverse(open.begin() + before, open.end());
    }
    return TZC_OK;
}

}  // namespace

// ---- records

TZC_ERR tzcLOOP_CreateLoopInfoMgr(TZC_LOOP_OPTS* opts) {
    opts->mgr = makeRecord<TZC_LOOP_INFO_MGR>(opts->mm, opts->mm);
    if (!opts->mgr) return TZC_ERR_OUT_OF_MEMORY;
    tzcLOOP_InitLoopInfoMgr(opts->mgr, opts);
    return TZC_OK;
}

void tzcLOOP_InitLoopInfoMgr(TZC_LOOP_INFO_MGR* mgr, TZC_LOOP_OPTS* opts) {
    mgr->opts = opts;
    mgr->nextId = 0;
}

// Frees the loops but only destructs the manager itself. Its memory is left to the caller, as in
// tzcLOOP_DestroyLoopInfoMgr().
void tzcLOOP_FinalizeLoopInfoMgr(TZC_LOOP_INFO_MGR* mgr) {
    for (TZC_LOOP_INFO* loop : mgr->loops) tzcLOOP_FinalizeLoopInfo(loop);
    mgr->~TZC_LOOP_INFO_MGR();
}

void tzcLOOP_DestroyLoopInfoMgr(TZC_LOOP_OPTS* opts) {
    if (!opts->mgr) return;
    tzcLOOP_FinalizeLoopInfoMgr(opts->mgr);
    // With `mgr` null a second call does nothing, and tzcLOOP_GetLoopOfHead() finds no loop
    // instead of reading freed memory.
    tzcMM_Free(opts->mm, std::exchange(opts->mgr, nullptr));
    opts->headOfPreHead.clear();
}

// The body stays empty until tzcLOOP_ComputeLoopBody(). Ids are not given out again after a
// removal, so they can have gaps.
TZC_ERR tzcLOOP_NewLoopInfo(TZC_LOOP_INFO_MGR* mgr, TZC_BASIC_BLOCK* head, TZC_BASIC_BLOCK* end) {
    TZC_LOOP_INFO* loop = makeRecord<TZC_LOOP_INFO>(mgr->opts->mm, mgr->opts, mgr->opts->mm);
    if (!loop) return TZC_ERR_OUT_OF_MEMORY;
    loop->id = mgr->nextId++;
    loop->head = head;
    loop->end = end;
    return tzcLOOP_AppendLoopInfo(mgr, loop);
}

// The first loop of a head keeps its entry in `byHead`; later ones are only in the list.
// mergeLoopsOfOneHead() tells by this which one to keep.
TZC_ERR tzcLOOP_AppendLoopInfo(TZC_LOOP_INFO_MGR* mgr, TZC_LOOP_INFO* loop) {
    if (!mgr->byHead.contains(loop->head)) TZC_TRY(mgr->byHead.set(loop->head, loop));
    return mgr->loops.push(loop);
}

void tzcLOOP_RemoveLoopInfo(TZC_LOOP_INFO_MGR* mgr, TZC_LOOP_INFO* loop) {
    mgr->loops.eraseIf([loop](const TZC_LOOP_INFO* other) { return other == loop; });
    // Where two loops share a head, the entry may name the other one, which must still be found
    // after this one is gone.
    if (mgr->byHead.get(loop->head) == loop) mgr->byHead.erase(loop->head);
    tzcLOOP_FinalizeLoopInfo(loop);
}

void tzcLOOP_FinalizeLoopInfo(TZC_LOOP_INFO* loop) {
    // Has to be read before the destructor runs, since it is reached through the loop.
    TZC_MM* mm = loop->opts->mm;
    loop->~TZC_LOOP_INFO();
    tzcMM_Free(mm, loop);
}

TZC_LOOP_INFO* tzcLOOP_GetLoopOfHead(const TZC_LOOP_OPTS* opts, const TZC_BASIC_BLOCK* block) {
    return opts->mgr ? opts->mgr->byHead.get(block) : nullptr;
}

// Goes up through the parents too, so that an outer loop holds whatever its inner ones hold.
TZC_ERR tzcLOOP_AddBBToLoop(TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    for (; loop; loop = loop->parent) TZC_TRY(loop->body.set(block));
    return TZC_OK;
}

// Goes down, not up: loops around this one keep the block. It can stop at a loop without the
// block, as the children hold no block that their parent lacks.
void tzcLOOP_RemoveBBFromLoop(TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    if (!loop->body.erase(block)) return;
    for (TZC_LOOP_INFO* child : loop->children) tzcLOOP_RemoveBBFromLoop(child, block);
}

TZC_ERR tzcLOOP_MergeLoopBodies(TZC_LOOP_INFO* target, const TZC_LOOP_INFO* source) {
    for (const auto& block : source->body) TZC_TRY(tzcLOOP_AddBBToLoop(target, block.key));
    return TZC_OK;
}

// ---- the analysis

TZC_ERR tzcLOOP_DetectNaturalLoops(TZC_LOOP_OPTS* opts) {
    // All blocks must be numbered before the first edge is classified, so the walk is finished
    // ahead of the loop over the edges. Each back edge gets a record of its own, even if several
    // share a head.
    TZC_CFG* cfg = cfgOf(opts->function);
    DepthFirstWalk walk;
    traverseDepthFirst(&cfg->graph, TZC_DG_FROM_ROOTS,
                       {.preVisit = tzcLOOP_DfsNumberPre, .postVisit = tzcLOOP_DfsNumberPost},
                       &walk);
    bool hasDominators = false;  // a function without a back edge needs none
    for (TZC_BASIC_BLOCK* end : blocksOf(cfg)) {
        for (auto* edge : successorEdgesOf<TZC_CFG_EDGE>(end)) {
            TZC_BASIC_BLOCK* head = asBlock(edge->edge.neighbour);
            edge->classification = tzcLOOP_ClassifyEdge(end, head);
            if (edge->classification != kBack) continue;
            if (!std::exchange(hasDominators, true)) TZC_TRY(opts->dominance.find(cfg));
            // Only natural loops, whose head dominates the end: no transformation can deal with a
            // cycle that has two entries. An end without instructions has no place in the code.
            if (end->first && dominates(opts, head, end))
                TZC_TRY(tzcLOOP_NewLoopInfo(opts->mgr, head, end));
        }
    }
    showAll(opts, "after natual loop detection:\n", /*withBlocks=*/false);
    return tzcCFG_ResetBBDfsOrders(opts->function);
}

// The body grows while it is walked, and adding a member again does not move it. With edges 1 ->
// 2, 1 -> 3, 2 -> 4, 3 -> 4 and 4 -> 1 it starts as 1, 4; the predecessors of 4 add 2 and 3, and
// theirs is 1, which is there already. If the head is also the end, the body has one block and no
// step is taken.
TZC_ERR tzcLOOP_ComputeLoopBody(TZC_LOOP_INFO* loop) {
    TZC_TRY(tzcLOOP_AddBBToLoop(loop, loop->head));
    TZC_TRY(tzcLOOP_AddBBToLoop(loop, loop->end));
    // Back from the end, block by block. The head, at 0, is where the walk stops.
    for (uint32_t i = 1; i < loop->body.size(); ++i) {
        for (auto* before : predecessorsOf<TZC_BASIC_BLOCK>(loop->body.begin()[i].key)) {
            TZC_TRY(tzcLOOP_AddBBToLoop(loop, before));
        }
    }
    return TZC_OK;
}

TZC_ERR tzcLOOP_ComputeLoopBodies(TZC_LOOP_OPTS* opts) {
    for (TZC_LOOP_INFO* loop : opts->mgr->loops) TZC_TRY(tzcLOOP_ComputeLoopBody(loop));
    showAll(opts, "after compute loop bodies:\n", /*withBlocks=*/true);
    return TZC_OK;
}

// A loop's parent is the smallest other one that holds its head.
TZC_ERR tzcLOOP_ComputeLoopTree(TZC_LOOP_OPTS* opts) {
    // Must come first: the search by head finds just one loop for each, and the sizes compared
    // below have to be final.
    TZC_TRY(mergeLoopsOfOneHead(opts->mgr));
    for (TZC_LOOP_INFO* outer : opts->mgr->loops) {
        for (const auto& block : outer->body) {
            TZC_LOOP_INFO* inner = tzcLOOP_GetLoopOfHead(opts, block.key);
            if (!inner || inner == outer) continue;
            // If loops of 9 and 5 blocks hold the head, the one with 5 becomes the parent,
            // whichever is seen first.
            if (!inner->parent || outer->body.size() < inner->parent->body.size())
                inner->parent = outer;
        }
    }
    // A parent can still be replaced until all loops have been seen as the outer one, so children
    // are entered only now.
    for (TZC_LOOP_INFO* loop : opts->mgr->loops) {
        if (loop->parent) TZC_TRY(tzcLOOP_AddChildLoop(loop->parent, loop));
    }
    showAll(opts, "after compute loop tree:\n", /*withBlocks=*/false);
    return TZC_OK;
}

// The end is left out, so its own way out is not among the breaks. The ends of loops that were
// merged into this one do count, as continues.
TZC_ERR tzcLOOP_FindBreaksAndContinues(TZC_LOOP_INFO* loop) {
    for (const auto& [block, _] : loop->body) {
        if (block == loop->end) continue;
        for (auto* next : successorsOf<TZC_BASIC_BLOCK>(block)) {
            if (next == loop->head) {
                TZC_TRY(tzcLOOP_AddContinueBB(loop, block));
            } else if (!tzcLOOP_IsBBInLoop(loop, next)) {
                TZC_TRY(loop->breaks.set(block));
            }
        }
    }
    return TZC_OK;
}

TZC_ERR tzcLOOP_IdentifyBreakContinues(TZC_LOOP_OPTS* opts) {
    for (TZC_LOOP_INFO* loop : opts->mgr->loops) TZC_TRY(tzcLOOP_FindBreaksAndContinues(loop));
    showAll(opts, "after identifying breaks & continues:\n", /*withBlocks=*/false);
    return TZC_OK;
}

// Can be called again after the code has changed; loops from before are freed then, so pointers to
// them must not be kept. The steps build on each other: bodies need the back edges, the tree needs
// the bodies, and breaks need the merged bodies.
TZC_ERR tzc::findLoops(TZC_LOOP_OPTS* opts) {
    opts->liveChannels.forget();
    tzcLOOP_DestroyLoopInfoMgr(opts);
    TZC_TRY(tzcLOOP_CreateLoopInfoMgr(opts));
    TZC_TRY(tzcLOOP_DetectNaturalLoops(opts));
    if (opts->mgr->loops.empty()) return TZC_OK;
    TZC_TRY(tzcLOOP_ComputeLoopBodies(opts));
    TZC_TRY(tzcLOOP_ComputeLoopTree(opts));
    return tzcLOOP_IdentifyBreakContinues(opts);
}

// ---- one loop

TZC_ERR tzcLOOP_ComputeEndDominators(TZC_LOOP_INFO* loop) {
    // These blocks run in each round that reaches the end. A break may still leave the loop ahead
    // of them, which the back bone rules out.
    loop->endDominators.clear();
    for (const auto& [block, _] : loop->body) {
        if (dominates(loop->opts, block, loop->end)) TZC_TRY(loop->endDominators.set(block));
    }
    showLoop(loop, kTraceHoisting, "after building loop end dominator set:\n",
             /*withBlocks=*/false);
    return TZC_OK;
}

// The back bone: the blocks that have run before the loop is left, whichever way.
TZC_ERR tzcLOOP_ComputeBackBone(TZC_LOOP_INFO* loop) {
    loop->backBone.clear();
    for (const auto& member : loop->body) {
        TZC_BASIC_BLOCK* block = member.key;
        const auto comesFirst = [&](const auto& exit) {
            return dominates(loop->opts, block, exit.key);
        };
        // The end is asked about separately because `breaks` does not list it. Without breaks the
        // second test holds for any block. The breaks must have been found before.
        if (dominates(loop->opts, block, loop->end) &&
            std::ranges::all_of(loop->breaks, comesFirst)) {
            TZC_TRY(loop->backBone.set(block));
        }
    }
    showLoop(loop, kTraceHoisting, "after building back bone bb set:\n", /*withBlocks=*/false);
    return TZC_OK;
}

uint32_t tzcLOOP_GetInstCount(const TZC_LOOP_INFO* loop) {
    uint32_t count = 0;
    for (const auto& block : loop->body) count += block.key->instCount;
    return count;
}

// Counts down the members from the head on; foreign blocks in between take nothing off. For a body
// of 2 laid out as head, X, B, the count goes 1, 1, 0 and B is returned. Null if a member lies
// before the head, as the count then never reaches 0.
TZC_BASIC_BLOCK* tzcLOOP_GetLastBBInLayout(const TZC_LOOP_INFO* loop) {
    uint32_t toCome = loop->body.size();
    TZC_BASIC_BLOCK* block = loop->head;
    while (block && (toCome -= tzcLOOP_IsBBInLoop(loop, block))) block = nextInOrder(block);
    return block;
}

// A pre-head is put in front of a loop when the dominators are known already. So it counts as the
// loop's head, but for the one question whether the head dominates it:
//
//     pre-head -> head -> block     pre-head and head dominate the block, and the pre-head the head
bool tzc::dominates(const TZC_LOOP_OPTS* opts, TZC_BASIC_BLOCK* above, TZC_BASIC_BLOCK* below) {
    TZC_BASIC_BLOCK* known = opts->headOfPreHead.get(below, below);
    // `below` is a pre-head and `above` its own head. Both would stand for the head in the next
    // line, and a block dominates itself, so the answer would be wrong.
    if (known != below && known == above) return false;
    return opts->dominance.holds(opts->headOfPreHead.get(above, above), known);
}

// If true, each way back jumps to the head, and code put right in front of it is run only by those
// who enter the loop. A block that lies directly before the head is refused even if it ends in a
// jump there.
bool tzc::isClosedByJumps(const TZC_LOOP_INFO* loop) {
    for (auto* before : predecessorsOf<TZC_BASIC_BLOCK>(loop->head)) {
        if (!tzcLOOP_IsBBInLoop(loop, before)) continue;
        if (tzcCFG_GetJmpTargetBB(before) != loop->head || nextInOrder(before) == loop->head)
            return false;
    }
    return true;
}

// Takes a list of the blocks, so the loop's body may change during the iteration. An order that is
// none of the three named here gives breadth first.
TZC_ERR tzcLOOPBBIterator_Init(TZC_LOOP_BB_ITERATOR* it, const TZC_LOOP_INFO* loop,
                               uint32_t order) {
    it->blocks.clear();
    if (order == TZC_LOOP_BODY_ORDER) {
        for (const auto& block : loop->body) TZC_TRY(it->blocks.set(block.key));
        return TZC_OK;
    }
    if (order != TZC_LOOP_LAYOUT_ORDER)
        return listFromHead(it->blocks, loop, order == TZC_LOOP_DEPTH_FIRST);
    const TZC_BASIC_BLOCK* last = tzcLOOP_GetLastBBInLayout(loop);
    // Blocks that lie between the head and the last member are listed too, even if they are not in
    // the loop.
    for (TZC_BASIC_BLOCK* block = loop->head; block;
         block = block == last ? nullptr : nextInOrder(block)) {
        TZC_TRY(it->blocks.set(block));
    }
    return TZC_OK;
}

// Has to start each iteration, since Init does not set the position back.
TZC_BASIC_BLOCK* tzcLOOPBBIterator_First(TZC_LOOP_BB_ITERATOR* it) {
    it->position = 0;
    return tzcLOOPBBIterator_Next(it);
}

TZC_BASIC_BLOCK* tzcLOOPBBIterator_Next(TZC_LOOP_BB_ITERATOR* it) {
    return it->position < it->blocks.size() ? it->blocks.begin()[it->position++].key : nullptr;
}
