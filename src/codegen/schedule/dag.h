// The dependences among the instructions of one block: a node for each, and an edge from an earlier
// one to a later one that has to stay behind it. Any order that keeps all edges computes the same.
#pragma once

#include "codegen/mcode/latency.h"
#include "codegen/trace.h"
#include "nur/views.h"
#include "pass/pass.h"
#include "support/vector.h"

enum TZC_IS_TRACE : uint32_t {
    TZC_IS_TRACE_SET_UP = 0x1,
    TZC_IS_TRACE_INPUT_CFG = 0x2,
    TZC_IS_TRACE_INPUT_BLOCK = 0x4,
    TZC_IS_TRACE_DAG = 0x8,
    TZC_IS_TRACE_LIST = 0x10,
    TZC_IS_TRACE_MERGES = 0x20,
    TZC_IS_TRACE_MERGE_STEPS = 0x40,
    TZC_IS_TRACE_OUTPUT_BLOCK = 0x80,
    TZC_IS_TRACE_BUBBLES = 0x100,
    TZC_IS_TRACE_OUTPUT_CFG = 0x200,
};

// Where a result comes from, and so how long it takes.
enum TZC_IS_PRODUCER : uint32_t {
    TZC_IS_NO_PRODUCER = 0,
    TZC_IS_REG = 1,
    TZC_IS_TEX = 2,
    TZC_IS_MEM = 3,
    TZC_IS_IMAGE = 4,
    TZC_IS_CACHE = 5,  // attributes
};

enum TZC_IS_NODE_FLAG : uint32_t {
    // A binding neighbour must stand right beside it. Nothing sets these two so far, but an option
    // of the list scheduler is about them, and dumps name them.
    TZC_IS_HAS_BINDING_PRED = 0x1,
    TZC_IS_HAS_BINDING_SUCC = 0x2,
    TZC_IS_DEPENDS_ON_MOVA = 0x4,  // reads the result of one
    // how far the tour has come with what is above it
    TZC_IS_FEW_DETOURS_TRIED = 0x8,
    TZC_IS_ALL_DETOURS_TRIED = 0x20,
    TZC_IS_FORKS_MERGED = 0x80,
};

enum TZC_IS_EDGE_FLAG : uint32_t {
    TZC_IS_FROM_STORE = 0x1,
    TZC_IS_TO_STORE = 0x2,
    // one field, of two bits
    TZC_IS_OF_MEMORY = 0x4,
    TZC_IS_OF_IMAGES = 0x8,
    TZC_IS_OF_ATTRIBUTES = 0xc,
    TZC_IS_OF_MASK = 0xc,

    TZC_IS_OF_ATOMICS = 0x10,
    TZC_IS_CONTINUOUS_BINDING = 0x400,  // between binding neighbours; not set either
    TZC_IS_FROM_LDARR = 0x800,          // to a reader of the result
    TZC_IS_FROM_MOVA = 0x1000,          // likewise
    TZC_IS_DODGING = 0x2000,            // keeps an array or an index from being overwritten early
    TZC_IS_USES_RETURN_VALUE = 0x4000,  // of a call, before a texture is loaded
    // one end is an instruction that no other may cross
    TZC_IS_BARRIER = 0x8000,
    TZC_IS_EMIT = 0x10000,  // likewise, one that ends a vertex or a primitive
};

// Nodes and edges name each other by their places in the graph; NUR_NONE ends a list. A size of 32
// bytes makes edges cheap to find.
struct alignas(8) TZC_IS_DAG_EDGE {
    uint32_t from;
    uint32_t to;
    uint32_t nextOut = NUR_NONE;
    uint32_t nextIn = NUR_NONE;
    // channels
    uint32_t read : 20 = 0;        // four for each source of the later one
    uint32_t rewritten : 4 = 0;    // that both write
    uint32_t overwritten : 4 = 0;  // that the earlier one reads and the later one writes
    uint32_t producer : 3 = 0;     // TZC_IS_PRODUCER
    uint32_t flags = 0;            // TZC_IS_EDGE_FLAG
    uint32_t bubble = 0;           // instructions that are wanted between the two
};

struct TZC_IS_EDGE_LIST {
    uint32_t first = NUR_NONE;
    uint32_t last = NUR_NONE;
    uint32_t count = 0;
};

struct TZC_IS_DAG_NODE {
    NUR_Inst* inst;  // null for the end of a tour
    TZC_IS_EDGE_LIST out = {};
    TZC_IS_EDGE_LIST in = {};
    uint32_t flags = 0;  // TZC_IS_NODE_FLAG
    uint32_t producer = TZC_IS_NO_PRODUCER;
    uint32_t killPriority = 0;  // the higher, the sooner it lets a KILL end the thread
};

// A set of nodes or edges.
struct TZC_IS_SET {
    explicit TZC_IS_SET(TZC_MM* mm) : words(mm) {}
    bool has(uint32_t id) const { return words[id / 64] >> id % 64 & 1; }
    void add(uint32_t id) { words[id / 64] |= uint64_t{1} << id % 64; }

    tzc::Vector<uint64_t> words;
    bool isLent = false;
};

// The graph of one block; the next block uses it again. A node's id is the place of its instruction
// in the block.
struct TZC_IS_DAG {
    explicit TZC_IS_DAG(TZC_MM* memory) : mm(memory) {}

    TZC_MM* mm;
    tzc::Vector<TZC_IS_DAG_NODE> nodes{mm};
    tzc::Vector<TZC_IS_DAG_EDGE> edges{mm};  // removed ones keep their place
    tzc::Vector<uint32_t> kills{mm};
    tzc::Vector<uint32_t> ancestors{mm};  // what _tzcIS_MarkAncestors found last
    TZC_IS_SET nodeSets[2] = {TZC_IS_SET(mm), TZC_IS_SET(mm)};
    TZC_IS_SET edgeSet{mm};
};

// The last reader and the last writers of a register, or of a kind of memory.
struct TZC_IS_PLACE {
    uint32_t block = 0;  // blockNumber of the graph for which the rest was filled in
    uint32_t lastReader = NUR_NONE;
    uint32_t writers[NUR_CHANNEL_COUNT] = {NUR_NONE, NUR_NONE, NUR_NONE, NUR_NONE};
};

struct TZC_IS_CONTEXT {
    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    const TZC_IS_OPTIONS* options;
    TZC_DUMPER* dumper;
    TZC_MM* mm;

    TZC_MC_HW_LATENCY_INFO latency = {};
    uint32_t regCount = 0;
    bool mayOverlapImages = false;  // whether a storage block may share memory with an image
    // How many instructions should stand between a load and the first use of its result,
    uint32_t textureBubble = 0;
    uint32_t memoryBubble = 0;
    uint32_t cacheBubble = 0;
    uint32_t interfaceBubble = 0;  // and between two loads of one kind.

    TZC_BASIC_BLOCK* block = nullptr;
    uint32_t blockNumber = 0;  // counts the graphs
    TZC_IS_DAG dag{mm};
    tzc::Vector<TZC_IS_PLACE> places{mm};
    tzc::Vector<uint32_t> order{mm};  // the schedule: the ids of all nodes with instructions
};

// The instructions that may move: neither the labels in front nor the jump behind.
struct TZC_IS_RANGE {
    NUR_Inst* first;
    NUR_Inst* last;
    uint32_t count;
};

// ---- dag.cpp

TZC_ERR _tzcIS_NewNode(TZC_IS_DAG* dag, NUR_Inst* inst);
// Returns the edge between the two, which is made if there is none; null when memory is out. The
// pointer holds until the next edge is made.
TZC_IS_DAG_EDGE* _tzcIS_AddEdge(TZC_IS_DAG* dag, uint32_t from, uint32_t to);
void _tzcIS_RemoveEdge(TZC_IS_DAG* dag, uint32_t edge);
void _tzcIS_MoveEdgeEnd(TZC_IS_DAG* dag, uint32_t edge, uint32_t to);
bool _tzcIS_IsDirectPred(const TZC_IS_DAG* dag, uint32_t node, uint32_t other);
// The node's only successor, or its only predecessor, by way of the edges in the set (of any edge
// if that is null); NUR_NONE when it has none or several.
uint32_t _tzcIS_GetSoleEdgeNode(const TZC_IS_DAG* dag, uint32_t node, bool isSuccessor,
                                const TZC_IS_SET* edges, uint32_t* outEdge);
// Makes room for the sets and walks below, once all nodes and edges are there.
TZC_ERR _tzcIS_FinishDAG(TZC_IS_DAG* dag);
// Empties the graph for the next block.
void _tzcIS_DestroyDAG(TZC_IS_DAG* dag);

// Lend an empty set of nodes or edges; null when all are lent.
TZC_IS_SET* _tzcIS_BorrowNodeBV(TZC_IS_DAG* dag);
TZC_IS_SET* _tzcIS_BorrowEdgeBV(TZC_IS_DAG* dag);
void _tzcIS_ReturnNodeBV(TZC_IS_SET* set);  // of either kind

// Adds the node and all that it depends on to `nodes`, and the edges between them to `edges`, which
// may be null. The nodes are also returned, the nearest first, as a list that holds until the next
// call.
std::span<const uint32_t> _tzcIS_MarkAncestors(TZC_IS_DAG* dag, uint32_t node, TZC_IS_SET* nodes,
                                               TZC_IS_SET* edges);
// The same list alone.
std::span<const uint32_t> _tzcIS_CollectAncestors(TZC_IS_DAG* dag, uint32_t node);

// ---- dependences.cpp

TZC_IS_RANGE _tzcIS_GetBBSchedRange(const TZC_BASIC_BLOCK* block);
TZC_IS_PRODUCER _tzcIS_GetProducer(uint32_t opcode);
TZC_ERR _tzcIS_BuildDAG(TZC_IS_CONTEXT* ctx, const TZC_IS_RANGE& range);

// ---- list.cpp and tour.cpp; both fill ctx->order

TZC_ERR _tzcIS_ListScheduleBB(TZC_IS_CONTEXT* ctx);
// Adds the node at which the tour ends, and the priorities.
TZC_ERR _tzcIS_PrepareTour(TZC_IS_CONTEXT* ctx);
TZC_ERR _tzcIS_TourScheduleBB(TZC_IS_CONTEXT* ctx);

// ---- dump.cpp

void _tzcIS_DumpNode(const TZC_IS_CONTEXT* ctx, uint32_t node);
void _tzcIS_DumpEdge(const TZC_IS_CONTEXT* ctx, uint32_t edge);
// Prints a chain of nodes: it ends at `end`, or where a node has no successor (or predecessor) or
// several.
void _tzcIS_DumpPath(const TZC_IS_CONTEXT* ctx, uint32_t from, uint32_t end, bool isSuccessor,
                     const TZC_IS_SET* edges);
void _tzcIS_DumpNodeSet(const TZC_IS_CONTEXT* ctx, std::span<const uint32_t> nodes);
void _tzcIS_DumpDAG(const TZC_IS_CONTEXT* ctx);

namespace tzc::is {

// copies.cpp: before registers are allocated, moves copies behind the last reader of the original.
TZC_ERR delayCopies(NUR_Function* function);

inline constexpr char kStars[] = "********************************************************";

inline bool traces(const TZC_IS_CONTEXT* ctx, uint32_t bits = UINT32_MAX) {
    return ctx->options->trace & bits;
}

// Calls visit(edge id), which must not change the list of edges.
template <class Visit>
void forEachIn(const TZC_IS_DAG* dag, uint32_t node, Visit visit) {
    for (uint32_t i = dag->nodes[node].in.first; i != NUR_NONE; i = dag->edges[i].nextIn) visit(i);
}
template <class Visit>
void forEachOut(const TZC_IS_DAG* dag, uint32_t node, Visit visit) {
    for (uint32_t i = dag->nodes[node].out.first; i != NUR_NONE; i = dag->edges[i].nextOut)
        visit(i);
}

}  // namespace tzc::is
