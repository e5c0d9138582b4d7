// The dependence graph as text.
#include "tzc/nur/dump.h"

#include "codegen/schedule/dag.h"

using namespace tzc;
using namespace tzc::is;

namespace {

struct FlagName {
    uint32_t flag;
    const char* name;
};

// The rows are tested in turn, so their order is the order of the names in the output.
constexpr FlagName kNodeFlags[] = {
    {TZC_IS_HAS_BINDING_PRED, "Has_Binding_Pred"},   {TZC_IS_HAS_BINDING_SUCC, "Has_Binding_Succ"},
    {TZC_IS_DEPENDS_ON_MOVA, "Depending_MOVA"},      {TZC_IS_FEW_DETOURS_TRIED, "4_Detours_Tried"},
    {TZC_IS_ALL_DETOURS_TRIED, "All_Detours_Tried"}, {TZC_IS_FORKS_MERGED, "Fork_Merged"},
};

// These names are printed with nothing between them, so each brings its own separator. The first
// two join on to the name of the memory, as in " MEM_FROM_STORE_TO_STORE"; the others begin with a
// space.
constexpr FlagName kEdgeFlags[] = {
    {TZC_IS_FROM_STORE, "_FROM_STORE"},
    {TZC_IS_TO_STORE, "_TO_STORE"},
    {TZC_IS_CONTINUOUS_BINDING, " CONTINUOUS_BINDING"},
    {TZC_IS_FROM_LDARR, " LOOSE_BINDING_LDARR"},
    {TZC_IS_FROM_MOVA, " LOOSE_BINDING_MOVA"},
    {TZC_IS_DODGING, " DODGING"},
    {TZC_IS_USES_RETURN_VALUE, " UseReturnValue"},
    {TZC_IS_BARRIER, " Barrier"},
    {TZC_IS_EMIT, " Emit"},
};

// Bits above the four channels are masked off before the lookup.
const char* nameOf(uint32_t channels) {
    return NUR_Enable_GetName(channels & NUR_ENABLE_XYZW, /*upperCase=*/1);
}

// Atomics win over the kind of memory. The kind is compared as a whole field, not bit by bit, and
// what is neither memory nor an image comes out as CACHE.
const char* memoryNameOf(uint32_t flags) {
    if (flags & TZC_IS_OF_ATOMICS) return "ATOM";
    const uint32_t kind = flags & TZC_IS_OF_MASK;
    return kind == TZC_IS_OF_MEMORY ? "MEM" : kind == TZC_IS_OF_IMAGES ? "IMAGE" : "CACHE";
}

}  // namespace

void _tzcIS_DumpNode(const TZC_IS_CONTEXT* ctx, uint32_t id) {
    const TZC_IS_DAG_NODE& node = ctx->dag.nodes[id];
    say(ctx->dumper, "[%d]", id);
    // A node without an instruction is the end that a tour adds to the graph.
    if (node.inst) {
        (void)NUR_Inst_Dump(ctx->dumper, node.inst);
    } else {
        say(ctx->dumper, "pseudo end\n");
    }
    if (node.flags) {
        say(ctx->dumper, "flags [ ");
        for (const auto& [flag, name] : kNodeFlags) {
            if (node.flags & flag) say(ctx->dumper, "%s ", name);
        }
        say(ctx->dumper, "] ");
    }
    say(ctx->dumper, "kill_priority: %d \n", node.killPriority);
}

void _tzcIS_DumpEdge(const TZC_IS_CONTEXT* ctx, uint32_t id) {
    // Indexed by edge.producer, so the names must keep the order of those values, and a new
    // producer needs a name here. Zero has an empty one and is not printed.
    constexpr const char* kProducers[] = {"", "REG", "TEX", "MEM", "IMAGE", "CACHE"};
    const TZC_IS_DAG_EDGE& edge = ctx->dag.edges[id];
    say(ctx->dumper, "conflict type: ");
    if (edge.producer) say(ctx->dumper, " %s_SET_TO", kProducers[edge.producer]);
    if (edge.rewritten) say(ctx->dumper, "_DEST_%s", nameOf(edge.rewritten));
    constexpr uint32_t kNamedSources = 4;  // the dump leaves out the fifth
    for (uint32_t slot = 0; slot < kNamedSources; ++slot) {
        // All sources share one word, with NUR_CHANNEL_COUNT bits for each. The product binds
        // before the shift, and the shift before the mask: with four channels, slot 2 is read from
        // bits 8 to 11.
        const uint32_t channels = edge.read >> NUR_CHANNEL_COUNT * slot & NUR_ENABLE_XYZW;
        if (channels) say(ctx->dumper, "_SRC%d_%s", slot, nameOf(channels));
    }
    if (edge.overwritten) say(ctx->dumper, " USE_TO_DEST_%s", nameOf(edge.overwritten));
    if (edge.flags & (TZC_IS_FROM_STORE | TZC_IS_TO_STORE))
        say(ctx->dumper, " %s", memoryNameOf(edge.flags));
    for (const auto& [flag, name] : kEdgeFlags) {
        if (edge.flags & flag) say(ctx->dumper, "%s", name);
    }
    say(ctx->dumper, " bubble: %d \n", edge.bubble);
}

// Prints both ends of the path and the edges between them. It stops behind `end`, or where no sole
// edge leads on; then `edge` is not read, as it only counts when a node was found.
void _tzcIS_DumpPath(const TZC_IS_CONTEXT* ctx, uint32_t from, uint32_t end, bool isSuccessor,
                     const TZC_IS_SET* edges) {
    for (uint32_t node = from, edge; node != NUR_NONE;) {
        _tzcIS_DumpNode(ctx, node);
        if (node == end) return;
        node = _tzcIS_GetSoleEdgeNode(&ctx->dag, node, isSuccessor, edges, &edge);
        if (node != NUR_NONE) _tzcIS_DumpEdge(ctx, edge);
    }
}

void _tzcIS_DumpNodeSet(const TZC_IS_CONTEXT* ctx, std::span<const uint32_t> nodes) {
    for (const uint32_t node : nodes) _tzcIS_DumpNode(ctx, node);
}

// Each edge is printed twice, once below the node it leaves and once below the node it enters, so
// that every node can be read without searching the rest. For F -> a, F shows a under "has
// dependence", and a shows F under "depends on".
void _tzcIS_DumpDAG(const TZC_IS_CONTEXT* ctx) {
    const TZC_IS_DAG* dag = &ctx->dag;
    say(ctx->dumper, "dependence graph:\n");
    for (uint32_t node = 0; node < dag->nodes.size(); ++node) {
        _tzcIS_DumpNode(ctx, node);
        if (dag->nodes[node].out.count) say(ctx->dumper, "has dependence: \n");
        forEachOut(dag, node, [&](uint32_t edge) {
            _tzcIS_DumpEdge(ctx, edge);
            _tzcIS_DumpNode(ctx, dag->edges[edge].to);
        });
        if (dag->nodes[node].in.count) say(ctx->dumper, "depends on: \n");
        forEachIn(dag, node, [&](uint32_t edge) {
            _tzcIS_DumpEdge(ctx, edge);
            _tzcIS_DumpNode(ctx, dag->edges[edge].from);
        });
        say(ctx->dumper, "\n");
    }
}
