// The legacy code generator: machine code and states straight from ztSL, one stage at a time. It
// works in three phases: inputs and uniforms get their registers, patterns turn the code into
// machine instructions, and the states are written. The phases share one record, ztCODEGEN, whose
// parts stand below, each with its subject.
#pragma once

#include "legacy/tree/tree.h"
#include "tzc/legacy/link.h"
#include "tzc/mcode.h"

// What holds a component of a register: the instruction that needs it last, or one of these.
enum : int32_t {
    ztCG_FREE = -1,
    ztCG_SCRATCH = -2,  // until the machine instruction is out
    ztCG_FOR_GOOD = INT32_MAX,
};

struct ztCODEGEN_REGISTER {
    int32_t lastUse[4];
};

// A fragment shader that writes the depths of its samples has them in the register behind all
// others. This stands for it until those are known; no map has it.
inline constexpr uint32_t ztCG_PLACEHOLDER_REGISTER = 127;

// A constant that the stage needs beside its uniforms.
struct ztCG_CONST_ENTRY {
    uint32_t count;
    uint32_t values[4];
    uint32_t reg;
    uint32_t swizzle;  // reads its values in their order
    bool isInTemp;     // loaded from the constant block, where these follow each other
};

// What one component of the address register holds.
struct ztCODEGEN_ADDRESS_ENTRY {
    bool isLoaded;
    uint32_t temp;
    uint32_t component;
};

struct ztCODEGEN_BRANCH_FIXUP {
    uint32_t position;  // in its entry
    uint32_t target;    // a ztSL instruction; the code count is the end of the entry
};

// The instructions of an entry, with the branches among them, whose targets are set at last.
struct ztCODEGEN_CODE_CHUNK {
    tzc::sl::Scratch<TZC_MC_INST> insts;
    tzc::sl::Scratch<ztCODEGEN_BRANCH_FIXUP> branchFixups;
};

// The machine code of main, a function or a kernel.
struct ztCODEGEN_FUNCTION {
    uint32_t startPC = 0;
    uint32_t end = 0;                                     // where a jump to its end goes
    uint8_t written[ztCG_PLACEHOLDER_REGISTER + 1] = {};  // the components of each register
    ztCODEGEN_CODE_CHUNK code;
};

// A function that must leave a temp alone to which no register has been given yet. Such a temp has
// a list of them.
struct ztCODEGEN_PRESERVER {
    const ztCODEGEN_FUNCTION* function;
    uint32_t next;  // the position of the next entry plus 1; 0 in the last one
};

// Where the code of a ztSL instruction starts.
struct ztCODEGEN_INSTRUCTION_MAP {
    ztCODEGEN_FUNCTION* function;  // null when it was not generated
    uint32_t pc;
};

// Packs states into load-state commands and the delta list: states/writer.cpp has their forms.
// Without buffers it only counts.
struct ztCG_STATE_WRITER {
    uint32_t* stateBuffer;
    uint32_t stateCapacity;  // in bytes, as the offset
    uint32_t stateOffset;
    uint32_t* batchHeader;
    uint32_t batchCount;
    uint32_t batchAddress;
    uint32_t* deltaBuffer;
    uint32_t deltaIndex;
    uint32_t* deltaRecord;

    // Where the last value went, in words. In the delta list a mark follows it.
    uint32_t lastStateWord() const { return stateOffset / 4 - 1; }
    uint32_t lastDeltaWord() const { return deltaIndex - 2; }
};

namespace tzc::cg {

// What the chip can do, and what the options make of it.
struct Chip {
    uint32_t coreCount;
    uint32_t maxVaryings;
    uint32_t maxAttributes;
    bool hasIntegers;  // else every number is a float
    // The instructions say which type of integer they compute with. Older chips take one channel at
    // a time (IntTypeField), later ones all (IntTypeField2): see machine/emit.cpp.
    bool hasTypedIntegers;  // one of these two
    bool hasIntTypeField;
    bool hasIntTypeField2;
    bool hasNarrowIntTypes;  // of 8 and 16 bits
    bool hasIntJmpCompare;   // a branch compares integers
    bool hasFloorCeilSign;
    bool hasSqrtSinCos;
    bool hasDivTrigPi;   // a division, and angles in half turns
    bool hasTexLodBias;  // a texture load takes the level or bias beside the coordinate, not in it
    bool hasLodqFlush;
    bool hasExtendedInsts;
    bool hasIsaExtensions;  // immediates, rounding modes, integer conversions
    bool mayUseImmediates;
    bool supportsDual16;
    bool storesThroughDest;     // all but plain temps (machine/append.cpp)
    bool unifiedConstants;      // the vertex and the fragment stage share the constant registers
    bool hasInstructionCache;   // for code in video memory
    bool hasStatesV2;           // the states with V2 in their names, for control and code
    bool hasLowFragmentStates;  // those that hold fragment code begin lower (states/code.cpp)
};

// Which stage it is, and how it runs.
struct Stage {
    uint32_t stageKind;  // the shader's type; vertex for a kernel that runs on that pipe
    bool isKernel;
    bool isCompute;
    bool isTorve;              // written in ES 3 or DX; all else counts as an older language
    bool isDual16;             // two threads share each register, with 16 bits a channel
    bool isPreallocated;       // temps are registers already
    bool runsFromVideoMemory;  // or else from states
};

// How registers are taken, of either kind, is in machine/registers.h.
struct ConstantRegisters {
    tzc::sl::Scratch<ztCODEGEN_REGISTER> constantImage;
    uint32_t constantCount;
    uint32_t constantBase;                            // the state of the first
    tzc::sl::Scratch<ztCG_CONST_ENTRY> constantList;  // the newest last
    uint32_t lastSampler;                             // the highest number that one may have
};
struct TempRegisters {
    tzc::sl::Scratch<ztCODEGEN_REGISTER> registerMap;
    uint32_t registerCount;                            // how many there are
    uint32_t maxRegister;                              // the highest that was taken
    bool hasScratch;                                   // some component is ztCG_SCRATCH
    tzc::sl::Scratch<ztCODEGEN_PRESERVER> preservers;  // the entries of all lists
    // For each temp that begins a run: where its list starts, counted as `next`. It is empty until
    // preserve() makes the first list.
    tzc::sl::Scratch<uint32_t> firstPreserver;
};

// What is special about inputs and outputs. resources/inputs.cpp finds out what the stage has, and
// the prologues (engine/stage.cpp) fill the registers.
struct SpecialRegisters {
    bool preparesPositionW;
    uint32_t positionRegister;
    bool hasPositionPair;  // of dual-16 code: each thread has its own position, in r0 and r1
    bool frontFacingPrologue;
    uint32_t frontFacingRegister;
    uint32_t frontFacingEnable;  // 0 without that register
    uint32_t helperRegister;     // says in x whether the fragment is a helper
    bool pointCoordPrologue;
    uint32_t pointCoordRegister;
    bool idAttributes;           // the vertex and instance ids come in a register
    int32_t kernelLoadRegister;  // takes the loads of a kernel (machine/emit.cpp), or -1
    bool writesSampleDepths;     // with ztCG_PLACEHOLDER_REGISTER in the code
    uint32_t sampleDepthsTemp;
};

// The machine code, and where the engine stands in it.
struct Code {
    // Main has the first entry, then come the functions and the kernels by their positions.
    std::span<ztCODEGEN_FUNCTION> functions;
    tzc::sl::Scratch<ztCODEGEN_INSTRUCTION_MAP> instructionMap;  // by ztSL instruction

    ztCODEGEN_FUNCTION* currentFunction;  // null before and behind all code
    uint32_t currentInstruction;          // of ztSL: the first behind the pattern that is emitted
    uint32_t branchTarget;                // where the next branch or call goes
    bool lastRunsOn;  // the last instruction runs on into the next: no label is in between
    ztCODEGEN_ADDRESS_ENTRY addressEntries[4];
    uint32_t addressComponentsInUse;  // by the instruction that is being built
    // Indexed by the first temp of a run: the bits (1 << ztSL_INT8 and so on) of the formats that
    // are extended to a word in all that the code writes there (engine/narrow.h). It is empty when
    // the code reads no narrow integer.
    tzc::sl::Scratch<uint16_t> extendedFormats;

    uint32_t mainEnd;           // where the epilogues begin
    uint32_t endPC;             // behind the last instruction that the chip runs
    uint32_t instructionCount;  // of all entries
    bool killEmitted;
    // Behind the end lie a dp4 and a texkill. A driver may move the end over them, and so drop the
    // fragments whose colour is all but zero. The program counters behind each; 0 without them.
    uint32_t endBehindSum;
    uint32_t endBehindKill;
    TZC_MC_INST colorEpilogue[2];  // these two
};

}  // namespace tzc::cg

// Starts as zeros.
struct ztCODEGEN : tzc::cg::Chip,
                   tzc::cg::Stage,
                   tzc::cg::ConstantRegisters,
                   tzc::cg::TempRegisters,
                   tzc::cg::SpecialRegisters,
                   tzc::cg::Code {
    ~ztCODEGEN();

    ztLINKTREE* tree;
    uint32_t flags;  // ztLINK_*
    ztCG_STATE_WRITER states;
};

extern "C" {

// Appends the stage's states to those of the program, which a failure leaves as they were.
ztSTATUS ztCODEGEN_GenerateCode(ztLINKTREE* tree, uint32_t flags, ztPROGRAM_STATE* state);

// Fills a zeroed record: what the chip can do, empty maps and entries, and the live ranges.
ztSTATUS _ztCG_Initialize(ztLINKTREE* tree, uint32_t flags, ztCODEGEN* codegen);
// Fills the entries and resolves their branches. maxRegister already counts the inputs.
ztSTATUS _ztCG_GenerateCode(ztLINKTREE* tree, ztCODEGEN* codegen);

}  // extern "C"
