/*
 * Derives from the instructions and from plain graph searches what the graphs ought to hold, and
 * compares that with what they do hold. Mismatches are gathered as lines of text, so one run can
 * report several. FunctionChecker takes one function at a time and compares its blocks, ids and
 * edges with the list of instructions, while checkCalls does the same for call sites. Dominators
 * are found by leaving out one block after another, and reachability by following edges and calls
 * from every block. The stored results are only read, never used to work out the expected ones.
 */
#include "bed/nur/flow_checker.h"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "analysis/dominators.h"
#include "analysis/reachability.h"
#include "support/bit_vector.h"

using namespace tzc;

namespace {

using Block = TZC_BASIC_BLOCK;
using Blocks = std::set<const Block*>;
using Complaints = std::vector<std::string>;

// A symbol that cannot be found gives "?", so that a complaint can still be worded about a damaged
// shader.
std::string nameOf(const NUR_Function* function) {
    const NUR_Symbol* symbol = symbolAt(function->shader, function->symbolId);
    return symbol ? textAt(function->shader, symbol->nameId) : "?";
}
// Null is allowed, because the maps in checkSuccessors may hold a null block, as when a graph has
// no exit block.
std::string nameOf(const Block* block) {
    return block ? nameOf(functionOf(block)) + ": block " + std::to_string(block->node.id)
                 : "no block";
}

// These two blocks may be without code. They are exempt from the comparison of flow kinds, and
// arrival() stops at them even when they are empty.
bool isOuter(const Block* block) {
    return block->flowKind == TZC_FLOW_ENTRY || block->flowKind == TZC_FLOW_EXIT;
}

// ---- blocks against the function's list

class FunctionChecker {
  public:
    // Keeps a reference to the list, which therefore has to outlive the checker.
    FunctionChecker(const NUR_Function* function, Complaints& complaints)
        : function_(function), cfg_(cfgOf(function)), complaints_(complaints) {}

    // An inner block without code has no last instruction to derive successors from, so its own
    // edges are not compared. They still count, since arrival() walks along them from the blocks
    // in front.
    void check() {
        checkInsts();
        checkHalves();
        for (const Block* block : blocksOf(cfg_)) {
            checkCode(block);
            checkIds(block);
            if (block->first || isOuter(block)) checkSuccessors(block);
        }
    }

  private:
    void complain(const Block* block, const std::string& what) {
        complaints_.push_back(nameOf(block) + ": " + what);
    }

    void checkInsts() {
        size_t listed = 0;
        for (const NUR_Inst* inst : instsOf(function_)) {
            ++listed;
            // inBlock is tested first, so that the block pointer is followed only for an
            // instruction that claims to have a block.
            if (!inst->inBlock || inst->block->cfg != cfg_) {
                complaints_.push_back(nameOf(function_) + ": instruction " +
                                      std::to_string(inst->id) + " is in no block");
            }
        }
        // Together with the count in checkCode this finds code that stands in the function's list
        // but in no block's chain. With ten instructions listed and blocks that count 4 and 5, the
        // sums 10 and 9 differ.
        size_t counted = 0;
        for (const Block* block : blocksOf(cfg_)) counted += block->instCount;
        if (listed != counted) complaints_.push_back(nameOf(function_) + ": blocks miscount");
    }

    void checkCode(const Block* block) {
        // Both ends null is a valid empty block: the walk below does nothing and instCount has to
        // be 0. With just one end there is nothing sensible to walk, hence the return.
        if (!block->first != !block->last) return complain(block, "has one end only");
        uint32_t count = 0;
        for (const NUR_Inst* inst = block->first; inst; inst = inst->next) {
            ++count;
            if (!inst->inBlock || inst->block != block) complain(block, "holds foreign code");
            if (isJump(inst) && inst != block->last) complain(block, "goes on behind a jump");
            if (inst->opcode == NUR_OP_LABEL && inst != block->first) {
                complain(block, "has a label inside");
            }
            // A call has to be the last instruction, with at most a label in front. LABEL, CALL
            // passes; MOV, CALL and LABEL, CALL, MOV do not. prev is read only when the call is
            // not the first of the block.
            const bool isAlone =
                inst == block->last && (inst == block->first || inst->prev->opcode == NUR_OP_LABEL);
            if (inst->opcode == NUR_OP_CALL && !isAlone) complain(block, "has more than its call");
            // The chain runs on into the code of the next block, so the walk must stop at last and
            // not at null. Coming to null before last means that last is not on the chain.
            if (inst == block->last) break;
            if (!inst->next) complain(block, "does not reach its last instruction");
        }
        if (count != block->instCount) complain(block, "counts its instructions wrong");
        // Without a last instruction there is no kind to compare, and the entry and exit blocks
        // have kinds that no instruction gives them.
        if (!block->last || isOuter(block)) return;
        const uint32_t kind = flowKindOf(block->last);
        // A block keeps its kind when it loses its jump.
        const bool isFormerJump =
            kind == TZC_FLOW_ORDINARY &&
            (block->flowKind == TZC_FLOW_JUMP || block->flowKind == TZC_FLOW_CONDITIONAL);
        // The exception works one way only: a block still marked as a jump may end in a MOV, but a
        // block marked as ordinary may not end in a jump.
        if (kind != block->flowKind && !isFormerJump) complain(block, "has the wrong flow kind");
    }

    void checkIds(const Block* block) {
        // The node found must be this very one, not merely one with an equal id, so two blocks
        // that share an id are noticed.
        if (tzcDG_GetNodeById(&cfg_->graph, block->node.id) != &block->node) {
            complain(block, "cannot be found by its id");
        }
        TZC_CALL_GRAPH* callGraph = cfg_->owner->callGraph;
        if (block->cfg != cfg_) complain(block, "belongs to another graph");
        // The bound comes first, so the table is never asked for an id that the call graph has not
        // given out yet.
        if (block->globalId >= callGraph->nextBlockId ||
            tzcHTBL_DirectGet(&callGraph->blockTable, toWord(block->globalId)) != block) {
            complain(block, "cannot be found by its global id");
        }
    }

    // Each edge stands in the lists of both its ends.
    void checkHalves() {
        // An edge is written as its id, its source, its target and its kind. As these are sets,
        // the order within the lists of a block does not matter.
        std::set<std::tuple<uint32_t, const void*, const void*, uint32_t>> out, in;
        for (const Block* block : blocksOf(cfg_)) {
            for (const auto* half : successorEdgesOf<TZC_CFG_EDGE>(block)) {
                out.emplace(half->edge.id, &block->node, half->edge.neighbour, half->kind);
            }
            // Here the neighbour is the source, so the two ends change places to give the same
            // tuple as the other half.
            for (const auto* half : predecessorEdgesOf<TZC_CFG_EDGE>(block)) {
                in.emplace(half->edge.id, half->edge.neighbour, &block->node, half->kind);
            }
        }
        if (out != in) complaints_.push_back(nameOf(function_) + ": halves of edges differ");
    }

    // The block where control arrives, past blocks that have lost all their code.
    const Block* arrival(const Block* block) {
        // Empty blocks could form a ring, and the count of nodes bounds the steps so that the walk
        // ends. The block reached by then is returned, and the comparison with the expected one
        // shows the difference.
        for (size_t steps = 0; !block->first && !isOuter(block); ++steps) {
            const Block* next = tzcCFG_GetFirstSuccBB(block);
            if (!next || steps > tzcDG_GetNodeCount(&cfg_->graph)) break;
            block = next;
        }
        return block;
    }

    // No instruction means that the code has come to its end, which leads to the exit block.
    const Block* blockAt(const NUR_Inst* inst) { return inst ? inst->block : exitBlock(cfg_); }

    // Builds two maps from target to kind of edge, one from the last instruction and one from the
    // edges, and wants them equal. Expected targets need no arrival(), since a block that holds an
    // instruction is not empty.
    void checkSuccessors(const Block* block) {
        std::map<const Block*, uint32_t> expected;
        const NUR_Inst* last = block->last;
        // The entry block without code goes to the first instruction of the function; any other
        // block goes to whatever follows its last one.
        const Block* next = blockAt(last                                ? last->next
                                    : block->flowKind == TZC_FLOW_ENTRY ? firstInst(function_)
                                                                        : nullptr);
        if (block->flowKind == TZC_FLOW_EXIT) {
            // Nothing comes after it.
        } else if (last && last->opcode == NUR_OP_JMP) {
            expected[last->dest->label->definition->block] = TZC_EDGE_ALWAYS;
        } else if (last && isConditionalJump(last)) {
            // The order matters when a jump leads to the very next instruction: the map then has
            // one key, and TRUE has to overwrite FALSE. The maximum taken for the found edges
            // agrees with this as long as TZC_EDGE_TRUE is the larger number.
            expected[next] = TZC_EDGE_FALSE;
            expected[last->dest->label->definition->block] = TZC_EDGE_TRUE;
        } else if (last && last->opcode == NUR_OP_RET) {
            expected[exitBlock(cfg_)] = TZC_EDGE_ALWAYS;
        } else {
            expected[next] = TZC_EDGE_ALWAYS;
        }
        std::map<const Block*, uint32_t> found;
        for (const auto* edge : successorEdgesOf<TZC_CFG_EDGE>(block)) {
            // Where both ways arrive at one block, that of the jump counts.
            uint32_t& kind = found[arrival(reinterpret_cast<const Block*>(edge->edge.neighbour))];
            kind = std::max(kind, edge->kind);
        }
        if (found == expected) return;
        std::string text = "goes to";
        for (auto [to, kind] : found) text += " " + nameOf(to) + "/" + std::to_string(kind);
        text += ", its code to";
        for (auto [to, kind] : expected) text += " " + nameOf(to) + "/" + std::to_string(kind);
        complain(block, text);
    }

    const NUR_Function* function_;
    const TZC_CFG* cfg_;
    Complaints& complaints_;
};

// Every CALL is in its function's list and in the list of one edge, in the order of the code.
void checkCalls(const TZC_CALL_GRAPH* callGraph, Complaints& complaints) {
    // Collects the calls of a function from its code, once all together and once by callee, and
    // holds the first against the node's list and the second against the lists of its edges.
    for (const TZC_CALL_GRAPH_NODE* node : callNodesOf(callGraph)) {
        std::vector<NUR_Inst*> calls;
        std::map<const TZC_CALL_GRAPH_NODE*, std::vector<NUR_Inst*>> byCallee;
        for (NUR_Inst* inst : instsOf(node->function)) {
            if (inst->opcode != NUR_OP_CALL) continue;
            calls.push_back(inst);
            byCallee[inst->dest->function->callNode].push_back(inst);
        }
        // The lists are compared as permutations: {a, b} matches {b, a}, but neither {a} nor {a,
        // a}. The vector is taken by value, so the caller's stays as it was.
        const auto isSame = [](std::vector<NUR_Inst*> code, const auto& array) {
            const auto listed = arrayOf<NUR_Inst*>(array);
            return std::is_permutation(code.begin(), code.end(), listed.begin(), listed.end());
        };
        if (!isSame(calls, node->callSites)) {
            complaints.push_back(nameOf(node->function) + ": its list of calls is wrong");
        }
        for (const auto* edge : successorEdgesOf<TZC_CALL_EDGE>(node)) {
            const auto* callee = reinterpret_cast<TZC_CALL_GRAPH_NODE*>(edge->edge.neighbour);
            if (!isSame(byCallee[callee], edge->callSites)) {
                complaints.push_back(nameOf(node->function) + ": wrong calls of " +
                                     nameOf(callee->function));
            }
            // What is left after the loop are callees that no edge leads to. A second edge to the
            // same callee would meet an empty list here, and so fail if it has call sites.
            byCallee.erase(callee);
        }
        if (!byCallee.empty()) {
            complaints.push_back(nameOf(node->function) + ": calls without an edge");
        }
    }
}

// ---- dominators

// Everything from `start` on along the edges, never entering `without`.
Blocks reachableFrom(const Block* start, bool isPost, const Block* without) {
    // A block is put on the stack only when it is new to the set, so cycles end. A null start, or
    // a start equal to `without`, gives an empty set. For post-dominators the walk goes backwards.
    Blocks reached;
    std::vector<const Block*> open;
    const auto enter = [&](const Block* block) {
        if (block && block != without && reached.insert(block).second) open.push_back(block);
    };
    enter(start);
    while (!open.empty()) {
        const Block* block = open.back();
        open.pop_back();
        for (const Block* next :
             EdgeRange<Block, true>(isPost ? block->node.predecessors : block->node.successors)) {
            enter(next);
        }
    }
    return reached;
}

// A block dominates whatever is lost when it is left out. In a diamond E to A and B, both to C,
// leaving out A still reaches C through B, so A does not dominate C; leaving out E loses
// everything. Each block also loses itself and so counts among its own dominators.
void checkDominators(TZC_CFG* cfg, bool isPost, Complaints& complaints) {
    const Block* root = isPost ? exitBlock(cfg) : entryBlock(cfg);
    const Blocks all = reachableFrom(root, isPost, nullptr);
    std::map<const Block*, Blocks> dominators;
    for (const Block* block : all) {
        const Blocks others = reachableFrom(root, isPost, block);
        for (const Block* dominated : all) {
            if (!others.count(dominated)) dominators[dominated].insert(block);
        }
    }
    const auto dominates = [&](const Block* a, const Block* b) {
        return dominators[b].count(a) != 0;
    };
    // A bit vector without words counts as empty.
    const auto idsIn = [](const TZC_BIT_VECTOR& set) {
        std::set<uint32_t> ids;
        if (set.words) {
            for (int32_t id : SetBits(set)) ids.insert(static_cast<uint32_t>(id));
        }
        return ids;
    };
    const auto idsOfBlocks = [](const Blocks& blocks) {
        std::set<uint32_t> ids;
        for (const Block* block : blocks) ids.insert(block->node.id);
        return ids;
    };
    const std::string kind = isPost ? "post-dominat" : "dominat";
    Dominance withoutTree(&cfg->pool.mm);
    if (!isPost && withoutTree.find(cfg)) complaints.push_back("no dominance without a tree");
    for (const Block* block : blocksOf(cfg)) {
        // A block that the root does not reach gets an empty set here, and its stored set has to
        // be empty too. The reference stays valid although dominates() may add entries, because a
        // std::map does not move its elements.
        const Blocks& expected = dominators[block];
        for (const Block* above : blocksOf(cfg)) {
            if (!isPost && withoutTree.holds(above, block) != dominates(above, block)) {
                complaints.push_back(nameOf(block) + ": wrong dominance without a tree");
            }
        }
        if (idsIn(isPost ? block->postDominators : block->dominators) != idsOfBlocks(expected)) {
            complaints.push_back(nameOf(block) + ": wrong " + kind + "ors");
        }
        // The nearest one has all the others above it.
        const Block* nearest = nullptr;
        // The dominators of a block form a chain, so the search may visit them in any order, as it
        // does in a set sorted by address. The root and unreached blocks keep null.
        for (const Block* above : expected) {
            if (above != block && (!nearest || dominates(nearest, above))) nearest = above;
        }
        if ((isPost ? immediatePostDominator(block) : immediateDominator(block)) != nearest) {
            complaints.push_back(nameOf(block) + ": wrong place in the " + kind + "or tree");
        }
        Blocks frontier;
        for (const Block* other : all) {
            for (const Block* before : EdgeRange<Block, true>(isPost ? other->node.successors
                                                                     : other->node.predecessors)) {
                // A block does not strictly dominate itself, which lets the head of a loop into
                // its own frontier. With H to B and B back to H, H dominates B, a predecessor of
                // H, so H belongs there.
                const bool isStrict = block != other && dominates(block, other);
                if (dominates(block, before) && !isStrict) frontier.insert(other);
            }
        }
        if (idsIn(isPost ? block->postDomFrontier : block->domFrontier) != idsOfBlocks(frontier)) {
            complaints.push_back(nameOf(block) + ": wrong " + kind + "ance frontier");
        }
    }
}

}  // namespace

// Without a call graph there is nothing to hold against the code, and the answer is an empty list.
// Functions without a graph of their own are passed over.
std::vector<std::string> checkFlow(const NUR_Shader* shader) {
    Complaints complaints;
    const TZC_CALL_GRAPH* callGraph = callGraphOf(shader);
    if (!callGraph) return complaints;
    checkCalls(callGraph, complaints);
    for (const NUR_Function* function : functionsOf(shader)) {
        if (cfgOf(function)) FunctionChecker(function, complaints).check();
    }
    return complaints;
}

// The graph of every function must exist already, since it is handed on without a test.
std::vector<std::string> checkDominators(const NUR_Shader* shader) {
    Complaints complaints;
    for (const NUR_Function* function : functionsOf(shader)) {
        checkDominators(cfgOf(function), false, complaints);
        checkDominators(cfgOf(function), true, complaints);
    }
    return complaints;
}

std::vector<std::string> checkReachability(const NUR_Shader* shader) {
    if (needReachRelation(callGraphOf(shader))) return {"the relation cannot be built"};
    // Along the edges, into what a block calls, and from there to behind every call.
    std::map<const Block*, Blocks> next;
    std::vector<const Block*> blocks;
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const Block* block : blocksOf(cfgOf(function))) {
            blocks.push_back(block);
            for (const Block* successor : successorsOf<Block>(block)) next[block].insert(successor);
            const NUR_Inst* call = nullptr;  // edits may have put others in front of it
            for (const NUR_Inst* inst : instsOf(block))
                if (inst->opcode == NUR_OP_CALL) call = inst;
            // A block with a call keeps the edges to its successors and also leads into the
            // callee, so what stands behind the call counts as reached even if the callee has no
            // exit block.
            if (!call) continue;
            const TZC_CFG* callee = cfgOf(call->dest->function);
            next[block].insert(entryBlock(callee));
            if (!exitBlock(callee)) continue;
            for (const Block* successor : successorsOf<Block>(block)) {
                // The exit leads behind all calls of the function, not just the one by which it
                // was entered. If blocks 2 and 5 both call it, a path may go in from 2 and come
                // out behind 5.
                next[exitBlock(callee)].insert(successor);
            }
        }
    }
    // A start is not paired with itself at first. A to B to C gives AB, AC and BC; only an edge
    // back to A adds AA.
    std::set<std::pair<const Block*, const Block*>> pairs;
    for (const Block* start : blocks) {
        std::vector<const Block*> open = {start};
        while (!open.empty()) {
            const Block* block = open.back();
            open.pop_back();
            for (const Block* reached : next[block]) {
                if (pairs.insert({start, reached}).second) open.push_back(reached);
            }
        }
    }

    Complaints complaints;
    for (const Block* a : blocks) {
        for (const Block* b : blocks) {
            const bool isReached = pairs.count({a, b});
            // The relation is stored from both ends and each time with a copy, so four bits must
            // say the same.
            const auto agrees = [=](const TZC_BB_REACH_SETS& from, uint32_t fromId,
                                    const TZC_BB_REACH_SETS& to, uint32_t toId) {
                return tzcBV_TestBit(&from.reachable, toId) == isReached &&
                       tzcBV_TestBit(&from.reachableCopy, toId) == isReached &&
                       tzcBV_TestBit(&to.reaching, fromId) == isReached &&
                       tzcBV_TestBit(&to.reachingCopy, fromId) == isReached;
            };
            // Global ids serve for any two blocks, node ids only within one graph. The local sets
            // are held against the same pairs, so a way that leaves the function and comes back
            // counts there too.
            if (!agrees(a->globalReach, a->globalId, b->globalReach, b->globalId) ||
                (a->cfg == b->cfg &&
                 !agrees(a->localReach, a->node.id, b->localReach, b->node.id))) {
                complaints.push_back(nameOf(a) + " leads " + (isReached ? "" : "not ") + "to " +
                                     nameOf(b));
            }
        }
    }
    return complaints;
}
