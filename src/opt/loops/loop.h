// The natural loops of a function: their blocks and nesting, and on request what they write and how
// they count.
//
// The records are derived from the control-flow graph. Hoisting and inversion keep them true;
// unrolling has them made anew. All lie in the pass's memory and go with it.
#pragma once

#include <new>

#include "analysis/dominators.h"
#include "opt/common/hidden_regs.h"
#include "opt/common/trace.h"
#include "opt/loops/readers.h"
#include "opt/loops/registers.h"
#include "support/map.h"

struct TZC_LOOP_INFO;
struct TZC_LOOP_OPTS;

namespace tzc {

using BlockSet = Set<TZC_BASIC_BLOCK*>;  // in the order of joining

enum LoopTrace : uint32_t {
    kTraceShaderBefore = 0x1,
    kTraceFunctionBefore = 0x2,
    kTraceAnalysis = 0x4,
    kTraceInversionBefore = 0x8,
    kTraceInversion = 0x10,
    kTraceInversionAfter = 0x20,
    kTraceHoistingBefore = 0x40,
    kTraceHoisting = 0x80,
    kTraceHoistingAfter = 0x100,
    kTraceUnrollingBefore = 0x200,
    kTraceUnrolling = 0x400,
    kTraceUnrollingAfter = 0x800,
    kTraceFunctionAfter = 0x1000,
    kTraceShaderAfter = 0x2000,
};

}  // namespace tzc

// ---- what a loop writes

struct TZC_LOOP_DEF {
    uint16_t counts[NUR_CHANNEL_COUNT];  // of the instructions that write each channel
};
using TZC_LOOP_DEF_TABLE = tzc::Map<uint32_t, TZC_LOOP_DEF>;  // by register

enum TZC_LOOP_BODY_FLAG : uint32_t {
    TZC_LOOP_EMITS = 0x1,
    TZC_LOOP_CHANGES_MEMORY = 0x2,  // or lets what others have written show
    TZC_LOOP_CALLS = 0x4,
};

// ---- how it counts

// A register channel that a constant changes in every round.
struct TZC_LOOP_IV {
    uint32_t reg;
    uint32_t channel;
    NUR_Inst* update;
    uint32_t typeId;  // float, int or uint
    uint32_t step;    // bits; a subtraction's is negated
    bool isBasic;     // nothing else writes it
};

// The loop goes on while `condition` holds between the variable and the bound.
struct TZC_LOOP_UPPER_BOUND {
    const TZC_LOOP_IV* iv;  // null: there is none
    NUR_Inst* compare;
    uint32_t condition;
    NUR_Operand* variable;
    NUR_Operand* bound;
};

struct TZC_LOOP_LOWER_BOUND {
    const TZC_LOOP_IV* iv;  // null: there is none
    const NUR_Operand* start;
};

// ---- loops

struct TZC_LOOP_INFO {
    TZC_LOOP_INFO(TZC_LOOP_OPTS* context, TZC_MM* mm)
        : opts(context),
          children(mm),
          body(mm),
          breaks(mm),
          continues(mm),
          backBone(mm),
          endDominators(mm),
          defTable(mm),
          ivs(mm) {}

    TZC_LOOP_OPTS* opts;
    uint32_t id = 0;
    TZC_BASIC_BLOCK* head = nullptr;
    TZC_BASIC_BLOCK* end = nullptr;      // leads back to the head
    TZC_BASIC_BLOCK* preHead = nullptr;  // in front of the head, once something was hoisted
    TZC_LOOP_INFO* parent = nullptr;
    tzc::Vector<TZC_LOOP_INFO*> children;
    tzc::BlockSet body;
    tzc::BlockSet breaks;         // other blocks than the end that lead out
    tzc::BlockSet continues;      // and that lead to the head
    tzc::BlockSet backBone;       // run before the loop is left, whichever way
    tzc::BlockSet endDominators;  // run in every round that comes to the end
    TZC_LOOP_DEF_TABLE defTable;
    uint32_t bodyFlags = 0;  // TZC_LOOP_BODY_FLAG; with the table
    tzc::Vector<TZC_LOOP_IV> ivs;
    TZC_LOOP_UPPER_BOUND upperBound = {};
    TZC_LOOP_LOWER_BOUND lowerBound = {};
};

struct TZC_LOOP_INFO_MGR {
    explicit TZC_LOOP_INFO_MGR(TZC_MM* mm) : loops(mm), byHead(mm) {}

    TZC_LOOP_OPTS* opts = nullptr;
    uint32_t nextId = 0;
    tzc::Vector<TZC_LOOP_INFO*> loops;
    tzc::Map<const TZC_BASIC_BLOCK*, TZC_LOOP_INFO*> byHead;  // the first with this head
};

// The work on one function.
struct TZC_LOOP_OPTS {
    TZC_LOOP_OPTS(TZC_PASS_WORKER* passWorker, const tzc::HiddenRegs* hiddenRegs,
                  tzc::Readers* allReaders)
        : worker(passWorker),
          mm(worker->mm),
          trace(worker),
          hidden(*hiddenRegs),
          readers(*allReaders),
          liveChannels(mm),
          calleeWrites(mm),
          dominance(mm),
          headOfPreHead(mm),
          copyFactors(mm),
          notWorthCopies(mm) {}

    TZC_PASS_WORKER* worker;
    TZC_MM* mm;
    tzc::Trace trace;
    const TZC_LOOP_OPTIONS* options = nullptr;
    NUR_Function* function = nullptr;
    TZC_LOOP_INFO_MGR* mgr = nullptr;
    const tzc::HiddenRegs& hidden;
    tzc::Readers& readers;            // opened when the first instruction could be hoisted
    tzc::LiveChannels liveChannels;   // likewise, in a large loop
    TZC_LOOP_DEF_TABLE calleeWrites;  // of all functions that this one leads to
    tzc::Dominance dominance;
    // A pre-head is newer than the dominators: dominates() asks for the head behind it instead.
    tzc::Map<const TZC_BASIC_BLOCK*, TZC_BASIC_BLOCK*> headOfPreHead;
    // Of inner loops, by their labels: how often unrolling has repeated them.
    tzc::Map<const NUR_Label*, uint32_t> copyFactors;
    // Loops, by their labels, that stay although their rounds are known.
    tzc::Set<const NUR_Label*> notWorthCopies;
    uint32_t instLimit = 0;    // of the whole shader
    uint32_t hoistBudget = 0;  // of values, before registers are counted
    uint32_t hoistedCount = 0;
    bool hasRelaxedLimits = false;  // the chip has room for more code and more registers
    bool hasInverted = false;       // a loop tests at its bottom that did not when it was found
    bool hasCopiedLoops = false;    // whose bounds may be constants now, for TZC_LOOP_FOLD to find
    bool isDone = false;            // has no loops, or none that unrolling could still change
};

enum TZC_LOOP_STEP : uint32_t {
    TZC_LOOP_HOIST,
    TZC_LOOP_INVERT,
    TZC_LOOP_UNROLL,  // one sweep
    TZC_LOOP_FOLD,    // the constants in copied inner loops
};

enum TZC_LOOP_BB_ORDER : uint32_t {
    TZC_LOOP_BODY_ORDER = 0,
    TZC_LOOP_BREADTH_FIRST = 1,
    TZC_LOOP_DEPTH_FIRST = 2,
    TZC_LOOP_LAYOUT_ORDER = 4,  // from the head to the last block of the body, and all between
};

// The sequence is made at once, so the loop may change during the walk.
struct TZC_LOOP_BB_ITERATOR {
    explicit TZC_LOOP_BB_ITERATOR(TZC_MM* mm) : blocks(mm) {}

    tzc::BlockSet blocks;
    uint32_t position = 0;
};

extern "C" {

// ---- the context and its records

TZC_ERR tzcLOOP_InitializeOpts(TZC_LOOP_OPTS* opts, NUR_Function* function);
void tzcLOOP_FinalizeOpts(TZC_LOOP_OPTS* opts);
TZC_ERR tzcLOOP_CreateLoopInfoMgr(TZC_LOOP_OPTS* opts);
void tzcLOOP_InitLoopInfoMgr(TZC_LOOP_INFO_MGR* mgr, TZC_LOOP_OPTS* opts);
void tzcLOOP_FinalizeLoopInfoMgr(TZC_LOOP_INFO_MGR* mgr);
void tzcLOOP_DestroyLoopInfoMgr(TZC_LOOP_OPTS* opts);
TZC_ERR tzcLOOP_NewLoopInfo(TZC_LOOP_INFO_MGR* mgr, TZC_BASIC_BLOCK* head, TZC_BASIC_BLOCK* end);
TZC_ERR tzcLOOP_AppendLoopInfo(TZC_LOOP_INFO_MGR* mgr, TZC_LOOP_INFO* loop);
// Only before the loop tree is made.
void tzcLOOP_RemoveLoopInfo(TZC_LOOP_INFO_MGR* mgr, TZC_LOOP_INFO* loop);
void tzcLOOP_FinalizeLoopInfo(TZC_LOOP_INFO* loop);
// Null when the block is no head.
TZC_LOOP_INFO* tzcLOOP_GetLoopOfHead(const TZC_LOOP_OPTS* opts, const TZC_BASIC_BLOCK* block);

// ---- the analysis, in this order.

// Needs the instructions numbered.
TZC_ERR tzcLOOP_DetectNaturalLoops(TZC_LOOP_OPTS* opts);
TZC_ERR tzcLOOP_ComputeLoopBodies(TZC_LOOP_OPTS* opts);
TZC_ERR tzcLOOP_ComputeLoopTree(TZC_LOOP_OPTS* opts);
TZC_ERR tzcLOOP_IdentifyBreakContinues(TZC_LOOP_OPTS* opts);

// ---- one loop

TZC_ERR tzcLOOP_ComputeLoopBody(TZC_LOOP_INFO* loop);
TZC_ERR tzcLOOP_FindBreaksAndContinues(TZC_LOOP_INFO* loop);
TZC_ERR tzcLOOP_ComputeEndDominators(TZC_LOOP_INFO* loop);
TZC_ERR tzcLOOP_ComputeBackBone(TZC_LOOP_INFO* loop);
uint32_t tzcLOOP_GetInstCount(const TZC_LOOP_INFO* loop);
// Null when some of the body lies before the head.
TZC_BASIC_BLOCK* tzcLOOP_GetLastBBInLayout(const TZC_LOOP_INFO* loop);

inline bool tzcLOOP_IsBBInLoop(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    return loop->body.contains(block);
}
inline bool tzcLOOP_IsBreakBB(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    return loop->breaks.contains(block);
}
inline bool tzcLOOP_IsContinueBB(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    return loop->continues.contains(block);
}
inline bool tzcLOOP_IsBackBoneBB(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    return loop->backBone.contains(block);
}
inline bool tzcLOOP_IsLoopEndDominator(const TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    return loop->endDominators.contains(block);
}

// Adds the block to the loop, which may be null, and to all loops around it.
TZC_ERR tzcLOOP_AddBBToLoop(TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block);
// Takes the block out of the loop and of the loops inside it.
void tzcLOOP_RemoveBBFromLoop(TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block);
TZC_ERR tzcLOOP_MergeLoopBodies(TZC_LOOP_INFO* target, const TZC_LOOP_INFO* source);
inline TZC_ERR tzcLOOP_AddChildLoop(TZC_LOOP_INFO* parent, TZC_LOOP_INFO* child) {
    return parent->children.push(child);
}
inline TZC_ERR tzcLOOP_AddContinueBB(TZC_LOOP_INFO* loop, TZC_BASIC_BLOCK* block) {
    return loop->continues.set(block);
}

TZC_ERR tzcLOOPBBIterator_Init(TZC_LOOP_BB_ITERATOR* it, const TZC_LOOP_INFO* loop, uint32_t order);
TZC_BASIC_BLOCK* tzcLOOPBBIterator_First(TZC_LOOP_BB_ITERATOR* it);
TZC_BASIC_BLOCK* tzcLOOPBBIterator_Next(TZC_LOOP_BB_ITERATOR* it);
inline void tzcLOOPBBIterator_Final(TZC_LOOP_BB_ITERATOR* it) {
    it->blocks.clear();
}

// ---- what it writes, and how it counts; each step needs the one before

TZC_ERR tzcLOOP_BuildDefTable(TZC_LOOP_INFO* loop);
TZC_ERR tzcLOOP_AddDef(TZC_LOOP_DEF_TABLE* table, const tzc::Regs& regs);
inline void tzcLOOP_ClearDefTable(TZC_LOOP_DEF_TABLE* table) {
    table->clear();
}
// How often the loop, with what it calls, writes the channel of these registers that it writes
// most.
uint32_t tzcLOOP_CountDefs(const TZC_LOOP_INFO* loop, const tzc::Regs& regs);
TZC_ERR tzcLOOP_DetectIVs(TZC_LOOP_INFO* loop);
const TZC_LOOP_IV* tzcLOOP_FindIV(const TZC_LOOP_INFO* loop, uint32_t reg, uint32_t channel);
TZC_ERR tzcLOOP_ComputeBounds(TZC_LOOP_INFO* loop);

// ---- dumps

void tzcLOOP_DumpLoopInfo(const TZC_LOOP_INFO* loop, bool withBlocks);
void tzcLOOP_DumpAllLoops(const TZC_LOOP_INFO_MGR* mgr, bool withBlocks);
void tzcLOOP_DumpIV(const TZC_LOOP_IV* iv, const tzc::Trace& trace);
void tzcLOOP_DumpIVList(const TZC_LOOP_INFO* loop);
void tzcLOOP_DumpUpperBound(const TZC_LOOP_UPPER_BOUND* bound, const tzc::Trace& trace);

// ---- the transformations

// Takes one step on loops that have been found. Reports what it spoils, and has nothing built
// again.
TZC_ERR tzcLOOP_OptimizeFunction(TZC_LOOP_OPTS* opts, TZC_LOOP_STEP step);
// Transforms the loops of the function, inner ones first.
TZC_ERR tzcLOOP_ApplyToLoops(TZC_LOOP_OPTS* opts, TZC_ERR (*transformation)(TZC_LOOP_INFO*));
TZC_ERR tzcLOOP_HoistInvariants(TZC_LOOP_INFO* loop);
TZC_ERR tzcLOOP_InvertLoop(TZC_LOOP_INFO* loop);

}  // extern "C"

namespace tzc {

template <class Record, class... Arguments>
Record* makeRecord(TZC_MM* mm, Arguments... arguments) {
    void* memory = tzcMM_Alloc(mm, sizeof(Record));
    return memory ? new (memory) Record(arguments...) : nullptr;
}

// All four steps of the analysis, on the graph as it is now.
TZC_ERR findLoops(TZC_LOOP_OPTS* opts);
TZC_ERR listInnermostFirst(const TZC_LOOP_OPTS* opts, Vector<TZC_LOOP_INFO*>& loops);
// The innermost that can be unrolled fully; when there is none, some partly, and that is all.
TZC_ERR unrollLoops(TZC_LOOP_OPTS* opts);
// Whether that is to be expected of a loop, as far as its length and its rounds tell. What it
// writes must be known.
TZC_ERR willUnrollFully(TZC_LOOP_INFO* loop, bool* outWill);

// For an element a[i + k] with a fixed k, the address of a[k] is computed in front of the loop, and
// i alone is the index.
TZC_ERR moveIntoAddresses(TZC_LOOP_INFO* loop);

// Warns of a loop that goes on for ever once it has begun its second round. What it writes must be
// known.
void warnOfEndless(const TZC_LOOP_INFO* loop);
// The same of one whose counter passes by its bound. Both bounds must be known.
void warnOfMissedBound(const TZC_LOOP_INFO* loop);

// Either block may be a pre-head that hoisting has added.
bool dominates(const TZC_LOOP_OPTS* opts, TZC_BASIC_BLOCK* above, TZC_BASIC_BLOCK* below);
// Whether all ways back to the head are jumps, so that code can stand in front of it.
bool isClosedByJumps(const TZC_LOOP_INFO* loop);

void showLoop(const TZC_LOOP_INFO* loop, uint32_t traceBit, const char* title,
              bool withBlocks = true);
void showLowerBound(const TZC_LOOP_INFO* loop);

}  // namespace tzc
