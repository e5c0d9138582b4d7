#include "opt/inliner/plan.h"

#include <cmath>

#include "config/call_stack.h"
#include "opt/common/code.h"
#include "opt/common/variables.h"
#include "support/map.h"
#include "support/refuse.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr uint32_t kForced = NUR_FUNCFLAG_INLINE | NUR_FUNCFLAG_FORCE_INLINE;  // must be inlined
constexpr double kRoundsOfLoop = 8;
constexpr double kInstsWorthARound = 16;  // what code may grow to save a call each time it runs

// Many moves go later on, and those of parameters with the calls.
int64_t workOf(const NUR_Function* function) {
    int64_t count = 0;
    for (const NUR_Inst* inst : instsOf(function))
        count += inst->opcode != NUR_OP_MOV && inst->opcode != NUR_OP_LABEL;
    return count;
}

// Whether a call costs little beside the work that the function does.
bool isLong(const NUR_Function* function, int64_t work) {
    int64_t steps = 2;  // there and back
    for (const uint32_t id : idsOf(function->parameters))
        steps += regCountOfVariable(NUR_Function_GetSymFromId(function, id));
    return work >= kInstsWorthACallStep * steps;
}

}  // namespace

TZC_ERR Plan::build() {
    TZC_DIRECTED_GRAPH* graph = &context_.callGraph->graph;
    Vector<TZC_CALL_GRAPH_NODE*> nodes(context_.mm);
    TZC_TRY(nodes.resize(tzcDG_GetNodeCount(graph)));
    nodes.truncate(tzcDG_PostOrderTraversal(graph, TZC_DG_DEPTH_FIRST, TZC_DG_FROM_ROOTS,
                                            /*reversed=*/1,
                                            reinterpret_cast<TZC_DG_NODE**>(nodes.data())));
    Map<const TZC_CALL_GRAPH_NODE*, uint32_t> indexes(context_.mm);
    TZC_TRY(rows_.reserve(nodes.size()));
    for (TZC_CALL_GRAPH_NODE* node : nodes) {
        const NUR_Function* function = node->function;
        const bool isMain = node == mainNode(context_.callGraph);
        // A RET goes, and so may the moves of the parameters.
        const int64_t saved = isMain ? 0 : 1 + int64_t{function->parameters.count};
        const uint32_t index = rows_.size();
        TZC_TRY(indexes.set(node, index));
        Row row = {};
        row.node = node;
        row.firstCall = calls_.size();
        row.ownSize = std::max<int64_t>(instCountOf(function) - saved, 0);
        row.mustStay = isMain;
        row.mustGo = !isMain && function->flags & kForced;
        row.isUnwanted = function->flags & NUR_FUNCFLAG_NOINLINE;
        rows_.pushReserved(row);
        if (row.mustGo) take(rows_.back());
        TZC_ERR err = TZC_OK;
        forEachCallOf(node, [&](const NUR_Inst* call) {
            // One from a function that comes later closes a cycle.
            const uint32_t* caller = indexes.find(functionOf(call)->callNode);
            if (!err && caller && *caller != index) err = calls_.push({{*caller, 1}, call});
        });
        TZC_TRY(err);
    }
    update();
    return TZC_OK;
}

bool Plan::mayTake(const Row& row) const {
    return !row.isTaken && !row.mustStay && !row.isUnwanted;
}

void Plan::take(Row& row) {
    row.isTaken = true;
    context_.trace.print(kTraceInliner, "\nSelect Inline Candidate for Function:\t[%s]\n",
                         nameOfFunction(row.node->function));
}

TZC_ERR Plan::fitCallStack() {
    const bool isShort = chains().fitStack();
    for (const Row& row : rows_)
        if (row.isTaken && !row.mustGo)
            context_.trace.print(kTraceInliner,
                                 "\nOptimize Call Stack Depth for Function:\t[%s] \n",
                                 nameOfFunction(row.node->function));
    return isShort ? TZC_OK
                   : TZC_REFUSE(TZC_ERR_OUT_OF_RESOURCES,
                                "the shader is too long without calls that nest deeper than %u",
                                kMaxCallDepth);
}

// By the loops that each call stands in: labels to which a later instruction jumps back.
TZC_ERR Plan::guessRounds() {
    NUR_Shader_RenumberInstIds(context_.shader);
    Map<const NUR_Inst*, double> rounds(context_.mm);
    Vector<uint32_t> loopEnds(context_.mm);  // of the loops around the instruction
    for (const NUR_Inst* inst : AllInsts(context_.shader)) {
        while (!loopEnds.empty() && loopEnds.back() < inst->id) loopEnds.pop();
        if (inst->opcode == NUR_OP_LABEL) {
            uint32_t end = inst->id;
            for (const NUR_Link* link = inst->dest->label->referrers; link; link = link->next)
                end = std::max(end, static_cast<const NUR_Inst*>(link->reference)->id);
            if (end != inst->id) TZC_TRY(loopEnds.push(end));
        } else if (inst->opcode == NUR_OP_CALL) {
            TZC_TRY(rounds.set(inst, std::pow(kRoundsOfLoop, loopEnds.size())));
        }
    }
    for (Call& call : calls_) call.rounds = rounds.get(call.inst, /*otherwise=*/1);
    return TZC_OK;
}

// Removes the long functions from the candidates. The work of one includes that of what it takes
// in itself, so callees are decided before their callers.
TZC_ERR Plan::keepShort(Vector<Row*>& candidates) const {
    if (candidates.empty()) return TZC_OK;
    struct Trial {
        int64_t work;
        bool isShort;  // a candidate that stays one
    };
    Vector<Trial> trials(context_.mm);  // by row
    TZC_TRY(trials.reserve(rows_.size()));
    for (const Row& row : rows_) trials.pushReserved({workOf(row.node->function), false});
    for (uint32_t index = rows_.size(); index--;) {
        const Row& callee = rows_[index];
        Trial& trial = trials[index];
        trial.isShort = mayTake(callee) && !isLong(callee.node->function, trial.work);
        if (!callee.isTaken && !trial.isShort) continue;
        for (const Call& call : callsOf(callee)) {
            int64_t& callerWork = trials[call.caller].work;
            callerWork = std::min(callerWork + trial.work, kManyInsts);
        }
    }
    candidates.eraseIf([&](const Row* row) { return !trials[row - rows_.begin()].isShort; });
    return TZC_OK;
}

// Whether the shader would stay within the limit with all of them.
bool Plan::haveRoom(const Vector<Row*>& candidates, const Limit& limit) {
    for (Row* row : candidates) row->isTaken = true;
    update();
    const bool hasRoom = length() <= limit.instCount;
    for (Row* row : candidates) row->isTaken = false;
    return hasRoom;
}

TZC_ERR Plan::fill(Limit limit) {
    Vector<Row*> candidates(context_.mm);
    for (Row& row : rows_) {
        if (!mayTake(row)) continue;
        if (row.calls <= 1) {
            take(row);
        } else {
            TZC_TRY(candidates.push(&row));
        }
    }
    if (!limit.takesLong) TZC_TRY(keepShort(candidates));
    if (!haveRoom(candidates, limit)) return takeBest(candidates, limit);
    for (Row* row : candidates) take(*row);
    return TZC_OK;
}

// Takes one after the other, as long as there is room: always the one that saves the most rounds of
// calls for each instruction that it adds. Beyond a soft limit only those go that save many.
TZC_ERR Plan::takeBest(const Vector<Row*>& candidates, const Limit& limit) {
    TZC_TRY(guessRounds());
    update();
    const int64_t softLimit =
        limit.isSoft ? std::max(limit.instCount, length() / 4 * 5) : limit.instCount;
    const auto limitFor = [&](const Row& row) {
        return row.growth() > row.rounds * kInstsWorthARound ? limit.instCount : softLimit;
    };
    // By products, since a growth may be 0.
    const auto savesMore = [](const Row& a, const Row& b) {
        return a.rounds * b.growth() > b.rounds * a.growth();
    };
    for (;;) {
        const int64_t present = length();
        Row* best = nullptr;
        for (Row* row : candidates) {
            const int64_t growth = row->growth();
            const bool hasRoom = growth <= 0 || present + growth <= limitFor(*row);
            if (!row->isTaken && hasRoom && (!best || savesMore(*row, *best))) best = row;
        }
        if (!best) return TZC_OK;
        take(*best);
        update();
    }
}
