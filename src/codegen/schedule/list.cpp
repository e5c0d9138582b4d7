// List scheduling: of the instructions whose dependences are placed, a cascade of heuristics picks
// one at a time. Each narrows the candidates, unless it would leave none.
#include "codegen/schedule/dag.h"

using namespace tzc;
using namespace tzc::is;

namespace {

// A load whose result is still on its way.
struct Flight {
    uint32_t node;
    // Starts as the unit's bubble and falls by one with each instruction placed after the load.
    // With a bubble of 0 the flight still stays in the list for one step.
    uint32_t remaining;
};

// What loads one kind of data, and which of its results are still on their way.
struct Unit {
    TZC_IS_PRODUCER producer;
    uint32_t bubble;  // instructions that are wanted between a load and its first reader
    Vector<Flight> flights;
    // Zero means that a load may come at once.
    uint32_t busyFor = 0;  // instructions until it takes the next load
};

// What the heuristics share during one block. Each heuristic reads the candidates and only adds to
// `chosen`, which select() has emptied before; if it adds nothing, the candidates stay as they
// are. Both lists have room for all nodes, so adding cannot fail.
struct TZC_IS_SELECT_CONTEXT {
    TZC_IS_CONTEXT* ctx;
    TZC_IS_DAG* dag = &ctx->dag;
    Vector<uint32_t> candidates{ctx->mm};  // by ascending id
    Vector<uint32_t> chosen{ctx->mm};      // by the last heuristic
    uint32_t position = 0;
    uint32_t lastSelected = NUR_NONE;
    Unit textures = {TZC_IS_TEX, ctx->textureBubble, Vector<Flight>(ctx->mm)};
    Unit memory = {TZC_IS_MEM, ctx->memoryBubble, Vector<Flight>(ctx->mm)};
    // For each KILL, whether it depends on each node, and how many of those are still to be placed.
    Vector<bool> feedsKill{ctx->mm};
    Vector<uint32_t> killWork{ctx->mm};

    const TZC_IS_DAG_NODE& node(uint32_t id) const { return dag->nodes[id]; }
    bool feeds(uint32_t id, uint32_t kill) const {
        // One row for each KILL, with a column for each node: with 10 nodes, node 3 in the row of
        // KILL 2 is at 23.
        return feedsKill[kill * dag->nodes.size() + id];
    }

    template <class Test>
    void keep(Test test) {
        for (const uint32_t id : candidates) {
            if (test(id)) chosen.pushReserved(id);
        }
    }
    // With areLoads false this keeps all but the unit's own loads, so loads of the other unit stay
    // in.
    void keepLoads(const Unit& unit, bool areLoads = true) {
        keep([&](uint32_t id) { return (node(id).producer == unit.producer) == areLoads; });
    }
};
using Select = TZC_IS_SELECT_CONTEXT;

// ---- the heuristics

// Outside the window that the option gives, instructions stay in their places.
void preferRange(Select& s) {
    const auto isInside = [&](uint32_t value) {
        return !optionsLeaveOut(value, s.ctx->options->bi, s.ctx->options->ai);
    };
    // A position outside the window takes only the node with the same number. One inside takes
    // only nodes from inside, as any other would leave a gap at its own place. If the wanted node
    // is not ready, nothing is chosen and the other heuristics decide.
    s.keep([&](uint32_t id) { return isInside(s.position) ? isInside(id) : id == s.position; });
}

// What has to follow the last one without a gap. So far no dependence is marked so.
void preferBinding(Select& s) {
    if (s.lastSelected == NUR_NONE || !(s.node(s.lastSelected).flags & TZC_IS_HAS_BINDING_SUCC))
        return;
    forEachOut(s.dag, s.lastSelected, [&](uint32_t edge) {
        // The first such edge that leads to a candidate decides; the rest are passed over.
        if (!s.chosen.empty() || !(s.dag->edges[edge].flags & TZC_IS_CONTINUOUS_BINDING)) return;
        s.keep([&](uint32_t id) { return id == s.dag->edges[edge].to; });
    });
}

// What leads to a KILL: to the one that has the least of that still to be placed.
void preferNearestKill(Select& s) {
    uint32_t nearest = NUR_NONE;
    for (uint32_t kill = 0; kill < s.killWork.size(); ++kill) {
        // A KILL with nothing left to place is skipped, and of equals the earlier one stays. If 5,
        // 3 and 3 nodes are left, KILL 1 is taken, or KILL 2 if no candidate feeds KILL 1.
        if (!s.killWork[kill] || (nearest != NUR_NONE && s.killWork[nearest] <= s.killWork[kill]))
            continue;
        if (std::ranges::any_of(s.candidates, [&](uint32_t id) { return s.feeds(id, kill); })) {
            nearest = kill;
        }
    }
    if (nearest != NUR_NONE) s.keep([&](uint32_t id) { return s.feeds(id, nearest); });
}

void preferKills(Select& s) {
    s.keep([&](uint32_t id) { return s.node(id).inst->opcode == NUR_OP_KILL; });
}

// The unit is a template parameter so that each instance has the plain signature that the table of
// heuristics needs.
template <Unit Select::*kUnit>
void preferFirstLoad(Select& s) {
    if ((s.*kUnit).flights.empty()) s.keepLoads(s.*kUnit);
}

// Unlike preferFirstLoad(), this also asks for loads while others are on their way, as long as the
// unit can take one.
template <Unit Select::*kUnit>
void preferNextLoad(Select& s) {
    if (!(s.*kUnit).busyFor) s.keepLoads(s.*kUnit);
}

template <Unit Select::*kUnit>
void delayLoad(Select& s) {
    if (!(s.*kUnit).flights.empty()) s.keepLoads(s.*kUnit, /*areLoads=*/false);
}

// The longest wait among the loads that the node reads directly; 0 if it needs none that is on its
// way.
uint32_t _tzcIS_MaxBubbleOfPreds(const TZC_IS_DAG* dag, uint32_t node, const Unit& unit) {
    uint32_t most = 0;
    for (const Flight& flight : unit.flights) {
        if (_tzcIS_IsDirectPred(dag, node, flight.node)) most = std::max(most, flight.remaining);
    }
    return most;
}

void preferLeastStall(Select& s) {
    if (s.textures.flights.empty() && s.memory.flights.empty()) return;
    uint32_t least = UINT32_MAX;
    for (const uint32_t id : s.candidates) {
        const uint32_t stall = std::max(_tzcIS_MaxBubbleOfPreds(s.dag, id, s.textures),
                                        _tzcIS_MaxBubbleOfPreds(s.dag, id, s.memory));
        // Finds the least stall in one pass: a smaller one throws out what was chosen so far. With
        // stalls of 2, 0, 1 and 0, the second and the fourth candidate are left.
        if (stall < least) s.chosen.clear();
        least = std::min(least, stall);
        if (stall == least) s.chosen.pushReserved(id);
    }
}

// Counts cache loads too, which have no unit of their own, and does not look at what is on its
// way.
void preferAnyLoad(Select& s) {
    s.keep([&](uint32_t id) {
        const uint32_t producer = s.node(id).producer;
        return producer == TZC_IS_TEX || producer == TZC_IS_MEM || producer == TZC_IS_CACHE;
    });
}

void preferFirst(Select& s) {
    s.chosen.pushReserved(s.candidates.front());
}

void preferLast(Select& s) {
    s.chosen.pushReserved(s.candidates.back());
}

struct TZC_IS_HEURISTIC {
    uint32_t bit;  // in the option
    void (*choose)(Select&);
    const char* name;
};

// The order of the rows is their rank: a later one only chooses among what the earlier ones left.
// The nearest KILL stands here twice, with a bit for each place, so that it can rule over the
// loads or only settle ties. preferFirst leaves a single candidate, so nothing behind it would be
// asked.
constexpr TZC_IS_HEURISTIC kForward[] = {
    {TZC_IS_FORWARD_WINDOW, preferRange, "FW_PreferRange"},
    {TZC_IS_FORWARD_BINDING, preferBinding, "FW_PreferBinding"},
    {TZC_IS_FORWARD_NEAREST_KILL, preferNearestKill, "FW_Pre_PreferKillDep"},
    {TZC_IS_FORWARD_KILLS, preferKills, "FW_PreferKillDep"},
    {TZC_IS_FORWARD_FIRST_TEXTURE_LOAD, preferFirstLoad<&Select::textures>, "FW_PrePreferTexld"},
    {TZC_IS_FORWARD_FIRST_MEMORY_LOAD, preferFirstLoad<&Select::memory>, "FW_PrePreferMemld"},
    {TZC_IS_FORWARD_LEAST_STALL, preferLeastStall, "FW_PreferAntiBubble"},
    {TZC_IS_FORWARD_NEXT_TEXTURE_LOAD, preferNextLoad<&Select::textures>, "FW_PostPreferTexld"},
    {TZC_IS_FORWARD_NEXT_MEMORY_LOAD, preferNextLoad<&Select::memory>, "FW_PostPreferMemld"},
    {TZC_IS_FORWARD_DELAYED_TEXTURE_LOAD, delayLoad<&Select::textures>, "FW_DelayTexLd"},
    {TZC_IS_FORWARD_DELAYED_MEMORY_LOAD, delayLoad<&Select::memory>, "FW_DelayMemLd"},
    {TZC_IS_FORWARD_ANY_LOAD, preferAnyLoad, "FW_PostPreferTexldMemld"},
    {TZC_IS_FORWARD_NEAREST_KILL_LATE, preferNearestKill, "FW_Post_PreferKillDep"},
    {TZC_IS_FORWARD_ORDER, preferFirst, "FW_PreferOrder"},
};
// There are no rows for loads or KILLs here, as flights and the work of KILLs are only kept up
// when going forward.
constexpr TZC_IS_HEURISTIC kBackward[] = {
    {TZC_IS_BACKWARD_WINDOW, preferRange, "BW_PreferRange"},
    {TZC_IS_BACKWARD_ORDER, preferLast, "BW_PreferOrder"},
};

// ---- one step

void _tzcIS_DumpHeuristicResult(const Select& s) {
    // An empty choice changes nothing, so the candidates are the result then.
    _tzcIS_DumpNodeSet(s.ctx, s.chosen.empty() ? s.candidates : s.chosen);
}

void traceStep(const Select& s) {
    say(s.ctx->dumper, "candidates:\n");
    _tzcIS_DumpNodeSet(s.ctx, s.candidates);
    say(s.ctx->dumper, "Do Heuristics:\ninput instruction set:\n");
    _tzcIS_DumpNodeSet(s.ctx, s.candidates);
    if (!s.ctx->options->is_forward) return;
    for (const Unit* unit : {&s.textures, &s.memory}) {
        say(s.ctx->dumper, "%s bubble set:\n", unit == &s.textures ? "texld" : "memld");
        for (const Flight& flight : unit->flights) {
            _tzcIS_DumpNode(s.ctx, flight.node);
            if (flight.remaining) say(s.ctx->dumper, " value:%d\n", flight.remaining);
        }
    }
    say(s.ctx->dumper, "texld interface bubble: %d\n", s.textures.busyFor);
    say(s.ctx->dumper, "memld interface bubble: %d\n", s.memory.busyFor);
}

// Applies the heuristics in turn. Of the candidates that all of them leave, the order of the code
// decides.
uint32_t select(Select& s) {
    const TZC_IS_OPTIONS* options = s.ctx->options;
    const bool isTraced = traces(s.ctx, TZC_IS_TRACE_LIST);
    const auto rows = options->is_forward ? std::span<const TZC_IS_HEURISTIC>(kForward) : kBackward;
    const uint32_t enabled = options->is_forward ? options->fw_heuristics : options->bw_heuristics;
    if (isTraced) traceStep(s);
    for (const TZC_IS_HEURISTIC& row : rows) {
        // The caller gives at least one candidate, and no heuristic can take the last one away.
        if (s.candidates.size() <= 1) break;
        if (!(enabled & row.bit)) continue;
        s.chosen.clear();
        row.choose(s);
        if (isTraced) {
            say(s.ctx->dumper, "after %s:\n", row.name);
            _tzcIS_DumpHeuristicResult(s);
        }
        // `chosen` holds the old candidates after this, so the trace has to come first. The
        // heuristics choose in the order of the candidates, so the ids stay ascending, and the
        // front and the back below are the lowest and the highest.
        if (!s.chosen.empty()) s.candidates.swap(s.chosen);
    }
    const uint32_t selected = options->is_forward ? s.candidates.front() : s.candidates.back();
    if (isTraced) {
        say(s.ctx->dumper, "selected node:\n");
        _tzcIS_DumpNode(s.ctx, selected);
    }
    return selected;
}

// Lets one instruction's time pass for the loads on their way. The selected instruction has waited
// for those that it needs, so they are done.
TZC_ERR advance(const Select& s, Unit& unit, uint32_t selected) {
    // Flights at 1 or 0 go before the rest are counted down, so none falls below zero. With a
    // bubble of 2, a load placed at step 4 shows 2 at step 5 and 1 at step 6, and is gone at step
    // 7: two instructions lie between it and its reader.
    unit.flights.eraseIf([&](const Flight& flight) {
        return flight.remaining <= 1 || _tzcIS_IsDirectPred(s.dag, selected, flight.node);
    });
    for (Flight& flight : unit.flights) --flight.remaining;
    // Counted down before a new load sets it, or the load would use up one instruction of its own
    // gap.
    if (unit.busyFor) --unit.busyFor;
    if (s.node(selected).producer != unit.producer) return TZC_OK;
    unit.busyFor = s.ctx->interfaceBubble;
    return unit.flights.push({selected, unit.bubble});
}

TZC_ERR findWorkOfKills(Select& s) {
    const uint32_t count = s.dag->nodes.size();
    TZC_TRY(s.feedsKill.resize(uint64_t{count} * s.dag->kills.size()));
    for (const uint32_t kill : s.dag->kills) {
        const auto ancestors = _tzcIS_CollectAncestors(s.dag, kill);
        // The KILL's work is added only after its row is filled, so the size of killWork is the
        // number of the current row.
        for (const uint32_t id : ancestors) s.feedsKill[s.killWork.size() * count + id] = true;
        TZC_TRY(s.killWork.push(static_cast<uint32_t>(ancestors.size())));
    }
    return TZC_OK;
}

}  // namespace

// Fills ctx->order with the node for each position, from the first one on or, when going backward,
// from the last.
TZC_ERR _tzcIS_ListScheduleBB(TZC_IS_CONTEXT* ctx) {
    if (traces(ctx, TZC_IS_TRACE_LIST)) {
        say(ctx->dumper, "%s\nInstruction Scheduling: start list scheduling for BB %d\n%s\n",
            kStars, ctx->block->node.id, kStars);
    }
    const bool isForward = ctx->options->is_forward;
    const TZC_IS_DAG* dag = &ctx->dag;
    const uint32_t count = dag->nodes.size();
    Select s = {ctx};
    Vector<uint32_t> ready(ctx->mm);
    Vector<uint32_t> waitingFor(ctx->mm);
    for (Vector<uint32_t>* list : {&ready, &waitingFor, &s.candidates, &s.chosen})
        TZC_TRY(list->reserve(count));
    TZC_TRY(ctx->order.resize(count));
    if (isForward) TZC_TRY(findWorkOfKills(s));
    for (uint32_t id = 0; id < count; ++id) {
        // Counts edges, not nodes: two edges between the same nodes are also released one by one.
        // Going backward, a node waits for its successors instead.
        waitingFor.pushReserved((isForward ? s.node(id).in : s.node(id).out).count);
        if (!waitingFor[id]) ready.pushReserved(id);
    }
    const auto placeOf = [&](uint32_t id) { return std::ranges::lower_bound(ready, id); };
    const auto release = [&](uint32_t edge) {
        const uint32_t id = isForward ? dag->edges[edge].to : dag->edges[edge].from;
        if (--waitingFor[id]) return;
        // Keeps `ready` sorted, which the binary search and the order of the candidates rely on.
        // For 7 in 2, 5, 9, the place is that of the 9; 7 is added at the end and turned into it.
        // The place stays valid because room was reserved for all nodes.
        uint32_t* place = placeOf(id);
        ready.pushReserved(id);
        std::rotate(place, ready.end() - 1, ready.end());
    };

    for (uint32_t step = 0; step < count; ++step) {
        s.position = isForward ? step : count - 1 - step;
        s.candidates.clear();
        // A copy, because the heuristics cut the candidates down, while those not selected must
        // stay ready for the next step.
        for (const uint32_t id : ready) s.candidates.pushReserved(id);
        const uint32_t selected = ctx->order[s.position] = s.lastSelected = select(s);
        ready.erase(static_cast<uint32_t>(placeOf(selected) - ready.begin()));
        if (!isForward) {
            forEachIn(dag, selected, release);
            continue;
        }
        forEachOut(dag, selected, release);
        // Time passes only after the selection, which has to see the loads as they stood before
        // this instruction.
        TZC_TRY(advance(s, s.textures, selected));
        TZC_TRY(advance(s, s.memory, selected));
        // Takes off one where the placed node feeds the KILL. Each node is placed once, so the
        // count ends at zero and does not wrap.
        for (uint32_t kill = 0; kill < s.killWork.size(); ++kill)
            s.killWork[kill] -= s.feeds(selected, kill);
    }
    return TZC_OK;
}
