// The register allocator: a linear scan over live ranges, one for each web of the def-use
// information.
//
// A run has two halves. The first only plans: it finds where every range is alive and colours the
// ranges function by function, callers first, as often as it takes to find out how many registers
// spill code needs. The second writes the plan into the code. So a run that fails leaves the
// shader as it was, and can be repeated with a smaller work group.
//
// The instructions of a function have the points 1, 2, ... in the order of the code. A range from
// point s to point e holds its register in the gaps behind s up to the gap in front of e: what an
// instruction reads for the last time may share a register with what it writes.
#pragma once

#include "analysis/def_use/def_use.h"
#include "codegen/trace.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "pass/pass.h"
#include "support/vector.h"
#include "tzc/nur/type.h"

enum TZC_RA_TRACE : uint32_t {
    TZC_RA_TRACE_TABLE = 0x1,   // the ranges of each function
    TZC_RA_TRACE_SORT = 0x2,    // the order in which they are coloured
    TZC_RA_TRACE_COLORS = 0x4,  // and spill code
    TZC_RA_TRACE_AFTER = 0x8,   // the shader
    TZC_RA_TRACE_ANY_STEP = 0xf,
    TZC_RA_TRACE_BEFORE = 0x10,  // the shader
    TZC_RA_TRACE_COUNT = 0x20,   // of registers
};

// A register, and the channel to which the value's x moves. In dual-16 mode a value of high
// precision has a second place, for the second thread.
struct TZC_RA_COLOR {
    uint32_t reg : 10 = NUR_HWREG_NONE;
    uint32_t shift : 2 = 0;
    uint32_t highReg : 10 = NUR_HWREG_NONE;
    uint32_t highShift : 2 = 0;

    bool isValid() const { return reg != NUR_HWREG_NONE; }
    bool hasHigh() const { return highReg != NUR_HWREG_NONE; }
};

enum TZC_RA_CLASS : uint8_t {
    TZC_RA_GENERAL = 0,
    TZC_RA_A0 = 1,
    TZC_RA_B0 = 2,  // indexes uniforms, on chips that have it
    TZC_RA_CLASS_COUNT = 3,
};

enum TZC_RA_LR_FLAG : uint32_t {
    // what the code says of a range
    TZC_LR_DEFINED = 1 << 0,  // something gives it a value; else it needs no register
    TZC_LR_READ = 1 << 1,
    TZC_LR_RESTRICTED = 1 << 2,  // its channels cannot move
    TZC_LR_INCOMING = 1 << 3,    // has its value when the shader starts
    TZC_LR_OUTPUT = 1 << 4,
    TZC_LR_SAMPLE_MASK = 1 << 5,      // holds that variable,
    TZC_LR_SUBSAMPLE_DEPTH = 1 << 6,  // or that one
    TZC_LR_CHANNEL_PAIRS = 1 << 7,    // is written two channels at a time
    TZC_LR_WHOLE_VARIABLE = 1 << 8,   // holds every value of a variable
    TZC_LR_INDEXED = 1 << 9,          // is an array that a register indexes
    TZC_LR_PAIR_LOW = 1 << 10,        // halves of a 256-bit operand: an even register and the next
    TZC_LR_PAIR_HIGH = 1 << 11,
    TZC_LR_NEVER_BORROWS = 1 << 12,  // the register of a range that is dead for a while
    TZC_LR_STORED = 1 << 13,         // to memory
    TZC_LR_LOADED = 1 << 14,         // from memory
    TZC_LR_HIGH_PRECISION = 1 << 15,
    TZC_LR_WIDE = 1 << 16,        // its two threads cannot share a register
    TZC_LR_NO_ADDRESS = 1 << 17,  // is more than an index that a MOVA makes within one function
    TZC_LR_INDEXES_UNIFORMS = 1 << 18,
    TZC_LR_INDEXES_OTHERS = 1 << 19,     // arrays of anything else,
    TZC_LR_INDEXES_REGISTERS = 1 << 20,  // and among those, of registers
    TZC_LR_FLOAT_INDEX = 1 << 21,        // a MOVA makes it from a float

    // what one attempt at colouring decides
    TZC_LR_BOUND = 1 << 24,  // the chip says where it lies
    TZC_LR_SPILLED = 1 << 25,
    TZC_LR_FOLDED = 1 << 26,  // an element whose readers go to the array themselves
    TZC_LR_OF_ATTEMPT = TZC_LR_BOUND | TZC_LR_SPILLED | TZC_LR_FOLDED,
};

// The gaps from start to end - 1.
struct TZC_RA_INTERVAL {
    uint32_t start;
    uint32_t end;
};

struct TZC_RA_FUNCTION;

// A live range. Several webs can make up one. It is then the record of one of them, the master; of
// the others only the index, the master and TZC_LR_PAIR_HIGH mean anything.
struct TZC_RA_LR {
    uint32_t index;   // of its web
    uint32_t master;  // its own index unless it is a part of another one
    uint32_t flags;   // TZC_RA_LR_FLAG
    uint32_t firstReg;
    uint32_t regCount;
    uint8_t channelMask;
    uint8_t regClass;      // TZC_RA_CLASS
    uint8_t stride;        // from one of its hardware registers to the next
    uint32_t linkCount;    // definitions, and links from them to usages
    uint32_t accessCount;  // operands that name it, and readers of an output
    uint32_t copyOf;       // the range that a MOV makes it from; NUR_NONE
    uint32_t memoryPoint;  // of the instruction that loads or stores it

    TZC_RA_COLOR color;
    uint32_t spillOffset;
    uint32_t finalReg;          // of a spilled output: into which it is loaded when the shader ends
    NUR_Symbol* addressSymbol;  // by which operands name it in an address register

    // within the function that is being coloured
    const TZC_RA_FUNCTION* function;
    uint32_t start;
    uint32_t end;
    std::span<const TZC_RA_INTERVAL> holes;  // where it is dead; the last one first
    float weight;
    bool isPassing;  // only a caller needs it
};

// Where a range is alive in one function.
struct TZC_RA_SPAN {
    uint32_t range;
    uint32_t next;  // of the same function; NUR_NONE
    TZC_RA_INTERVAL interval;
    uint32_t firstHole;
    uint32_t holeCount;
    bool isPassing;
};

struct TZC_RA_INST {
    NUR_Inst* inst;
    uint32_t nextLoadUse;  // the first point from here on that reads a loaded value
    bool mayRunTwice;      // once for each thread of a dual-16 shader

    // of an LDARR or STARR
    uint32_t foldEnd;  // the last reader of an element that can be folded; else 0
    bool isFolded;
    TZC_RA_COLOR address;  // the channel that holds its index
};

struct TZC_RA_FUNCTION {
    NUR_Function* function;
    std::span<TZC_RA_INST> insts;
    std::span<uint32_t> operandRanges;  // by operand id; NUR_NONE
    uint32_t firstSpan;
    bool hasAddresses;  // a MOVA, LDARR or STARR

    uint32_t lastPoint() const { return static_cast<uint32_t>(insts.size()); }
    TZC_RA_INST& at(uint32_t point) const { return insts[point - 1]; }
};

// Who holds the registers of a class.
struct TZC_RA_HW_USAGE {
    uint32_t regCount;
    uint32_t firstReg;    // those below are the chip's own
    uint32_t highestReg;  // so far; the reserve for spill code comes behind it
    uint8_t usedChannels[NUR_HWREG_FIRST_SPECIAL];
    // A channel has several holders when it is lent, or kept for several callers.
    uint32_t holders[NUR_HWREG_FIRST_SPECIAL][NUR_CHANNEL_COUNT];
};

// Where an input arrives.
struct TZC_RA_INPUT {
    NUR_Symbol* symbol;
    TZC_RA_COLOR color;  // none: nobody reads it
};

struct TZC_RA_CONTEXT {
    explicit TZC_RA_CONTEXT(TZC_PASS_WORKER* worker);

    bool has(uint32_t feature) const { return tzcHW_HasFeature(hw, feature); }
    // After changes that do not keep it up.
    TZC_ERR rebuildDefUse() const {
        return tzcNUR_BuildDefUsage(callGraph, du, /*buildChains=*/1, /*buildWebs=*/1);
    }

    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    TZC_DUMPER* dumper;
    TZC_MM* mm;
    TZC_CALL_GRAPH* callGraph;
    TZC_DU_INFO* du;
    TZC_RA_OPTIONS options;
    bool isDebugging;
    bool hasAddressBounds;  // addresses have three components

    // ---- the code; functions stand before those that they call
    tzc::Vector<TZC_RA_FUNCTION> functions{mm};
    tzc::Vector<uint32_t> functionByNode{mm};
    tzc::Vector<TZC_RA_INST> insts{mm};
    tzc::Vector<uint32_t> operandRanges{mm};
    tzc::Vector<TZC_RA_LR> ranges{mm};
    tzc::Vector<TZC_RA_SPAN> spans{mm};
    tzc::Vector<TZC_RA_INTERVAL> holes{mm};
    bool hasSubsampleDepth = false;
    bool hasMissedVertex = false;  // code has named a wrong one, which is told once

    // ---- one attempt at colouring
    bool isSpilling = false;
    uint32_t reserve = 0;  // registers for the operands of spill code
    uint32_t nextSpillOffset = 0;
    uint32_t budget = NUR_NONE;  // see tzcRA_GetRegBudget; NUR_NONE until someone asks
    // Registers of stores have stayed taken for longer than they must.
    bool haveBubblesGrown = false;
    bool setsOutputsAside = false;       // they take no part in the scan
    bool placesFragColorsFirst = false;  // right behind the inputs
    TZC_RA_HW_USAGE usage[TZC_RA_CLASS_COUNT] = {};
    uint32_t memoryHolders[NUR_HWREG_FIRST_SPECIAL] = {};  // values on their way from or to memory
    tzc::Vector<TZC_RA_LR*> sorted{mm};                    // by start
    tzc::Vector<TZC_RA_LR*> active{mm};                    // by end, the latest first
    tzc::Vector<TZC_RA_INPUT> inputs{mm};
    uint32_t attributeReg = NUR_HWREG_NONE;  // in which accesses to attributes compute
    uint32_t samplePosReg = NUR_HWREG_NONE;

    // ---- rewriting
    uint32_t firstFillReg = 0;  // of the `reserve`, behind all that the scan has given out
    uint32_t baseReg = 0;       // behind those: where the spilled values lie in memory
    uint32_t nextFillReg = 0;   // of the reserve, for the next operand of an instruction
    // The first of the two numbers that make up an offset is a multiple of this. 0: there is one.
    uint32_t spillOffsetStep = 0;
    const NUR_Inst* forwardedTo = nullptr;  // finds `forwarded` in the first fill register
    const TZC_RA_LR* forwarded = nullptr;
    // what operands name that stand for nothing but a hardware register
    NUR_Symbol* baseSymbol = nullptr;
    NUR_Symbol* scratchSymbol = nullptr;
    NUR_Symbol* unreadSymbol = nullptr;
};

// TZC_ERR_REGISTERS_SHORT: spilling would help. TZC_ERR_NO_REGISTER: nothing does.

// ---- prepare.cpp

// Rewrites the rare forms whose demands on registers could contradict each other.
TZC_ERR tzcRA_PrepareCode(TZC_RA_CONTEXT* ctx);
// Puts the sum of the LDARR's index and the offset into a general register, in front of the load.
TZC_ERR tzcRA_KeepIndex(NUR_Inst* load, int32_t offset, tzc::Value* outIndex);

// ---- opaque_copies.cpp and opaque_loads.cpp

// Lets those who read a copy of a sampler or image name the original.
TZC_ERR tzcRA_ForwardOpaqueCopies(TZC_RA_CONTEXT* ctx);
// Brings the loads of samplers and images close enough to their readers to be folded.
TZC_ERR tzcRA_PlaceOpaqueLoads(TZC_RA_CONTEXT* ctx);

// ---- table.cpp

// Makes the ranges of the whole shader from its webs.
TZC_ERR tzcRA_CreateLRTable(TZC_RA_CONTEXT* ctx);
void tzcRA_InitLR(TZC_RA_LR* lr, uint32_t index);
inline TZC_RA_LR* tzcRA_GetLR(const TZC_RA_CONTEXT* ctx, uint32_t index) {
    return &ctx->ranges[index];
}
inline TZC_RA_LR* tzcRA_GetMasterLR(const TZC_RA_CONTEXT* ctx, uint32_t index) {
    return tzcRA_GetLR(ctx, tzcRA_GetLR(ctx, index)->master);
}
// The master of the definition's range, or of the operand's; null when the operand has none.
TZC_RA_LR* tzcRA_GetLRByDef(const TZC_RA_CONTEXT* ctx, const TZC_DU_DEF* def);
// The operand may also be a destination. It must have been in the code when the table was made.
TZC_RA_LR* tzcRA_GetLRByUse(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst,
                            const NUR_Operand* operand);
// The range whose value an EMIT0, or OUTPUT_USAGE_INST, takes from an output's register.
TZC_RA_LR* tzcRA_GetOutputLR(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst, uint32_t reg);
// Null when nobody reads the input.
TZC_RA_LR* tzcRA_GetInputLR(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* input);
uint32_t tzcRA_GetLRChannelMask(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr);
// Which of its range's registers the operand names.
uint32_t tzcRA_GetRegOffset(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst,
                            const NUR_Operand* operand);

// ---- lifetimes.cpp

// Finds where each range is alive, as the spans of all functions.
TZC_ERR tzcRA_FindLifetimes(TZC_RA_CONTEXT* ctx);

// ---- ranges.cpp

void tzcRA_ResetForRestart(TZC_RA_CONTEXT* ctx, bool isSpilling, uint32_t reserve);
void tzcRA_ResetLRForFunction(TZC_RA_LR* lr);
// Sets where each range lives in the function.
void tzcRA_BuildLRTable(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function);
TZC_ERR tzcRA_SortLRs(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function);
void tzcRA_ComputeLRWeights(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function);

// ---- registers.cpp

// Of general registers, beside the reserve; 0 when there are too few.
uint32_t tzcRA_GetRegBudget(TZC_RA_CONTEXT* ctx);
// How many registers stand behind all others for the values of a sample.
uint32_t tzcRA_GetSampleRegCount(const TZC_RA_CONTEXT* ctx);
// Special registers are never marked, and always free.
void tzcRA_MarkRegUsed(TZC_RA_CONTEXT* ctx, uint32_t regClass, uint32_t reg, uint32_t channels);
void tzcRA_MarkRegFree(TZC_RA_CONTEXT* ctx, uint32_t regClass, uint32_t reg, uint32_t channels);
inline bool tzcRA_IsRegUsed(const TZC_RA_CONTEXT* ctx, TZC_RA_CLASS regClass, uint32_t reg,
                            uint32_t channels) {
    return ctx->usage[regClass].usedChannels[reg] & channels;
}
inline bool tzcRA_AreChannelsFree(const TZC_RA_CONTEXT* ctx, uint32_t reg, uint32_t channels,
                                  TZC_RA_CLASS regClass) {
    return !tzcRA_IsRegUsed(ctx, regClass, reg, channels);
}
// A channel counts its holders, and is free when none is left. So a range may release its colour to
// see what would fit there, and hold it again.
void tzcRA_HoldColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr);
void tzcRA_ReleaseColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr);
// The first free place for the range from `startReg` on.
TZC_RA_COLOR tzcRA_FindNewColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, uint32_t startReg);
// A register whose ranges are all dead while this one lives.
TZC_RA_COLOR tzcRA_FindUsedColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr);
// Whether both are alive in one place of the function.
bool tzcRA_DoMeet(const TZC_RA_LR* a, const TZC_RA_LR* b);
// Registers that no function has used so far.
TZC_RA_COLOR tzcRA_FindBrandNewColor(TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr);

// ---- scan.cpp

TZC_ERR tzcRA_AssignColors(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function);
TZC_ERR tzcRA_AssignColorToLR(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr);
// Spills a range; *outColor is what that leaves to `lr`, none when it is `lr` that has to go.
TZC_ERR tzcRA_ChooseSpill(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr, TZC_RA_COLOR* outColor);
// Without a valid colour the range is spilled.
void tzcRA_AssignColor(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr, TZC_RA_COLOR color);
TZC_ERR tzcRA_AddToActiveList(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr);
void tzcRA_RemoveFromActiveList(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr);
void tzcRA_ExpireActive(TZC_RA_CONTEXT* ctx, uint32_t point);

// ---- address.cpp

TZC_ERR tzcRA_ColorAddressRegs(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function);

// ---- folding.cpp

// The last reader of the LDARR's element, if all of them can read the array instead; else 0. Also
// notes it in the plan.
uint32_t tzcRA_FindFoldEnd(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load);
// Makes them do that, if tzcRA_ColorAddressRegs has decided so.
bool tzcRA_FoldArrayRead(const TZC_RA_CONTEXT* ctx, const NUR_Inst* load);

// ---- arrays.cpp

TZC_ERR tzcRA_RewriteAddressMove(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);
TZC_ERR tzcRA_RewriteArrayAccess(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);

// ---- inputs.cpp, outputs.cpp, stage_registers.cpp

// Binds the ranges whose place the chip dictates, and keeps the chip's own registers from all
// others.
TZC_ERR tzcRA_ColorAttributes(TZC_RA_CONTEXT* ctx);
// Whether the scan has put a fragment's colour into a register that the states cannot name.
bool tzcRA_IsFragColorOutOfReach(const TZC_RA_CONTEXT* ctx);
// Whether the input has a place that is the same in every shader of the stage.
bool tzcRA_GetFixedInputSlot(const NUR_Shader* shader, const NUR_Symbol* input,
                             TZC_RA_COLOR* outColor);
bool tzcRA_UsesPositionOrDepth(const NUR_Shader* shader);
void tzcRA_RecordFragPosUsage(TZC_RA_CONTEXT* ctx, const NUR_Symbol* input);
// Tells the symbols of inputs and outputs where they are.
void tzcRA_WriteInterfaceColors(TZC_RA_CONTEXT* ctx);
TZC_ERR tzcRA_InsertInputSelfCopies(TZC_RA_CONTEXT* ctx);

// ---- rewrite.cpp

void tzcRA_ResetOperandHwRegs(TZC_RA_CONTEXT* ctx);
TZC_ERR tzcRA_RewriteFunction(TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function);
TZC_ERR tzcRA_RewriteInst(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);
// What is spilled is loaded in front of the instruction and stored behind it.
TZC_ERR tzcRA_RewriteSrcOperand(TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* operand);
TZC_ERR tzcRA_RewriteDestOperand(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);
void tzcRA_SetOperandColor(const TZC_RA_CONTEXT* ctx, NUR_Operand* operand, TZC_RA_COLOR color);
void tzcRA_WriteSymbolColor(const TZC_RA_CONTEXT* ctx, NUR_Symbol* symbol, TZC_RA_COLOR color);

// ---- spill.cpp

// The most fill registers that one instruction of the function needs.
uint32_t tzcRA_CountSpillTemps(const TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function);
void tzcRA_LayoutSpillRegs(TZC_RA_CONTEXT* ctx);
// Makes the operand read the address of the thread's spill memory.
void tzcRA_SetOperandBaseReg(const TZC_RA_CONTEXT* ctx, NUR_Operand* operand);
TZC_ERR tzcRA_FillSource(TZC_RA_CONTEXT* ctx, NUR_Inst* inst, NUR_Operand* operand);
TZC_ERR tzcRA_SpillDest(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);
// `move` is an LDARR or STARR that has become a MOV; `index` has its register.
TZC_ERR tzcRA_AccessSpilledArray(TZC_RA_CONTEXT* ctx, NUR_Inst* move, NUR_Operand* array,
                                 const tzc::Value& index);
// Brings spilled outputs into their registers: in front of the main function's RET, or at its end.
TZC_ERR tzcRA_FillOutputs(TZC_RA_CONTEXT* ctx, NUR_Inst* before);
// Sizes the spill memory, and lets each thread find its part. Needs the register count.
TZC_ERR tzcRA_SetUpSpillMemory(TZC_RA_CONTEXT* ctx);

// ---- attributes.cpp

// The attribute slot that an operand names, and the channel of a value that has but one there.
struct TZC_RA_IO_LOCATION {
    uint32_t slot;
    uint32_t channel;
};
// The operand may be null.
TZC_RA_IO_LOCATION tzcRA_GetIoLocation(const NUR_Symbol* variable, const NUR_Operand* operand,
                                       uint32_t element);
TZC_ERR tzcRA_LowerPerVertexAttrLoad(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);
TZC_ERR tzcRA_LowerPerPatchAttrLoad(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);
TZC_ERR tzcRA_LowerAttrStore(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);
TZC_ERR tzcRA_LowerEmit(TZC_RA_CONTEXT* ctx, NUR_Inst* inst);
// From the tessellation control stage to the evaluation stage, through the patch's memory.
TZC_ERR tzcRA_PassPrimitiveId(TZC_RA_CONTEXT* ctx);
// Marks the inputs, or a control stage's outputs, that lie in attribute memory.
void tzcRA_MarkIoLocationsFixed(TZC_RA_CONTEXT* ctx);

// ---- shared_memory.cpp

// How many work groups run at a time, and where their shared variables lie.
TZC_ERR tzcRA_PlaceSharedMemory(TZC_RA_CONTEXT* ctx);
TZC_ERR tzcRA_PatchSharedMemoryBase(TZC_RA_CONTEXT* ctx, uint32_t groups);
TZC_ERR tzcRA_PatchWorkGroupIdMod(NUR_Shader* shader, uint32_t groups);
void tzcRA_ConvertLocalToGlobal(NUR_Shader* shader);

// ---- debug.cpp

// Among what is spilled, before any code names its memory.
TZC_ERR tzcRA_PlaceVariablesFirst(TZC_RA_CONTEXT* ctx);
void tzcRA_AddDebugHwLocations(TZC_RA_CONTEXT* ctx);

// ---- dump.cpp. Without a function, the ranges of all.

void tzcRA_DumpColor(const TZC_RA_CONTEXT* ctx, TZC_RA_COLOR color, const TZC_RA_LR* lr);
void tzcRA_DumpLR(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, bool withColor);
void tzcRA_DumpLRsOfFunction(const TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function,
                             bool withColor);
void tzcRA_DumpSortedLRs(const TZC_RA_CONTEXT* ctx, bool withColor);

namespace tzc::ra {

inline bool traces(const TZC_RA_CONTEXT* ctx, uint32_t bits) {
    return ctx->options.trace & bits;
}
// With TZC_RA_TRACE_COLORS: the title and the instructions.
void traceInsts(const TZC_RA_CONTEXT* ctx, const char* title, const NUR_Inst* first,
                const NUR_Inst* last);
const char* nameOf(const TZC_RA_FUNCTION* function);

inline const TZC_RA_FUNCTION* planOf(const TZC_RA_CONTEXT* ctx, const NUR_Function* function) {
    return &ctx->functions[ctx->functionByNode[function->callNode->node.id]];
}
inline TZC_RA_INST& planOf(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    return planOf(ctx, functionOf(inst))->at(inst->id);
}

// visit(span, range)
template <class Visit>
void forEachSpan(const TZC_RA_CONTEXT* ctx, const TZC_RA_FUNCTION* function, Visit visit) {
    for (uint32_t i = function->firstSpan; i != NUR_NONE; i = ctx->spans[i].next) {
        visit(ctx->spans[i], tzcRA_GetLR(ctx, ctx->spans[i].range));
    }
}

// What an EMIT0, or OUTPUT_USAGE_INST, takes from an output: visit(register, its range or null).
template <class Visit>
void forEachOutputReg(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst, const NUR_Symbol* output,
                      Visit visit) {
    const uint32_t first = firstRegOf(output);
    const uint32_t count = NUR_Symbol_GetVirRegCount(ctx->shader, output);
    const TZC_RA_LR* whole = nullptr;
    for (uint32_t reg = first; reg < first + count; ++reg) {
        const TZC_RA_LR* lr = tzcRA_GetOutputLR(ctx, inst, reg);
        if (lr && lr->flags & TZC_LR_WHOLE_VARIABLE) whole = lr;
        visit(reg, lr ? lr : whole);
    }
}

// Gives the range a place in the spill memory.
inline void spill(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr) {
    tzcRA_AssignColor(ctx, lr, {});
}
inline bool isSpilled(const TZC_RA_LR* lr) {
    return lr && lr->flags & TZC_LR_SPILLED;
}
inline bool needsHigh(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    return ctx->shader->dual16Mode && lr->flags & TZC_LR_HIGH_PRECISION;
}
// Both threads' values lie in one register, the second in zw.
inline bool isHighpVec2(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    return needsHigh(ctx, lr) && lr->regCount == 1 && lr->channelMask <= NUR_ENABLE_XY &&
           !(lr->flags & (TZC_LR_WIDE | TZC_LR_RESTRICTED));
}
// On most chips a register is busy as a whole while memory is read into it or written from it.
inline bool isMemoryData(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr) {
    return lr->flags & (TZC_LR_STORED | TZC_LR_LOADED) && !ctx->has(TZC_HW_WIDE_LOAD);
}

// The colour of one of the range's registers.
inline TZC_RA_COLOR colorAt(const TZC_RA_LR* lr, uint32_t offset) {
    TZC_RA_COLOR color = lr->color;
    color.reg = color.reg + offset * lr->stride;
    if (color.hasHigh()) color.highReg = color.highReg + offset * lr->stride;
    return color;
}

// The registers of a range that has a colour: visit(register, channels).
template <class Visit>
void forEachPlace(const TZC_RA_CONTEXT* ctx, const TZC_RA_LR* lr, Visit visit) {
    const uint32_t mask = tzcRA_GetLRChannelMask(ctx, lr);
    for (uint32_t offset = 0; offset < lr->regCount; ++offset) {
        const TZC_RA_COLOR color = colorAt(lr, offset);
        visit(color.reg, mask << color.shift & NUR_ENABLE_XYZW);
        if (color.hasHigh()) visit(color.highReg, mask << color.highShift & NUR_ENABLE_XYZW);
    }
}

// What lies in a hardware register, under the name of `symbol`.
Value inRegister(const NUR_Symbol* symbol, uint32_t reg, uint32_t typeId,
                 uint32_t swizzle = NUR_SWIZZLE_XYZW, uint32_t shift = 0);

}  // namespace tzc::ra
