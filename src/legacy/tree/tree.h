// The link tree: who writes and who reads each temp and attribute of one stage, and the steps of a
// link that go by it. It owns its lists, not the shader. A step that changes the code ends by
// making the lists anew, so between steps they are exact. Lists have the latest instruction first.
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/temps.h"
#include "legacy/shader/views.h"

enum ztLINKTREE_ITEM_KIND : uint32_t {
    ztITEM_INSTRUCTION,
    ztITEM_TEMP,
    ztITEM_ATTRIBUTE,
    ztITEM_UNIFORM,
    ztITEM_SAMPLER,
    ztITEM_CONSTANT,
    ztITEM_OUTPUT,
};

struct ztLINKTREE_ITEM {
    ztLINKTREE_ITEM* next;
    ztLINKTREE_ITEM_KIND kind;
    uint32_t index;
    uint32_t count;  // of references
};

struct ztLINKTREE_CODE_REF {
    ztLINKTREE_CODE_REF* next;
    uint32_t index;
};

struct ztLINKTREE_TEMP;
struct ztLINKTREE_TEMP_REF {
    ztLINKTREE_TEMP_REF* next;
    ztLINKTREE_TEMP* temp;
};

// A lastUse is an instruction, the last in the order in which code is generated, or one of these.
enum : int32_t {
    ztLAST_USE_END = -1,  // of the stage
    ztLAST_USE_NONE = -2,
};

// Fields behind "Live ranges" are those of ztLINKTREE_ComputeLiveRanges.
struct ztLINKTREE_ATTRIBUTE {
    bool inUse;
    ztLINKTREE_ITEM* users;

    // Live ranges.
    int32_t lastUse;  // ztLAST_USE_END also without users
};

enum ztCONST_USAGE : int8_t {
    ztCONST_VARIES = -1,
    ztCONST_UNDECIDED = 0,
    ztCONST_KNOWN = 1,
};

struct ztLINKTREE_TEMP {
    uint32_t index;
    bool inUse;
    bool isOutput;
    bool isIndexRegister;
    bool isInRange;  // an index, an offset or an operand of several temps reaches or names it
    bool isIndexed;  // an index does
    uint8_t usage;   // the components that are written
    uint8_t format;  // of its last writer
    uint8_t precision;
    uint8_t argumentQualifier;
    ztFUNCTION* function;  // or kernel, whose argument it is
    ztVARIABLE* variable;
    ztLINKTREE_ITEM* definitions;
    ztLINKTREE_ITEM* users;  // instructions and outputs

    // Live ranges. A run is an indexed array, the halves of a 64-bit value, or one temp: it takes
    // registers in a row, and all its temps have the same lastUse.
    uint32_t runStart;
    uint32_t runLength;
    uint8_t runUsage;  // the components that any of them is written or read at; at least x
    int32_t lastUse;   // ztLAST_USE_NONE only when neither code nor an output names the run
    ztCONST_USAGE constUsage[4];
    uint32_t constValue[4];

    // The code generator's.
    int32_t reg;  // or -1
    uint8_t swizzle;
    int8_t shift;

    bool isArgument() const { return function; }
    // Whether all that reads it names it plainly, and is in `users`.
    bool isPrivate() const { return !isOutput && !isInRange && !function; }
};

// How small varyings share a slot.
enum ztPACKING : uint8_t {
    ztPACKING_2_2,
    ztPACKING_3_1,
    ztPACKING_2_1_1,
    ztPACKING_1_1_1_1,
};

struct ztLINKTREE_OUTPUT {
    int32_t tempIndex;   // or -1
    uint32_t tempCount;  // the rows of its type

    // The fields from here on tell of the link with the fragment stage. Say outputs 3 and 4 are an
    // array of two, whose input is attribute 1. Before it attribute 0 takes two slots, of which
    // packing frees one:
    //
    //                      output 3   output 4
    //     attributeIndex   1          1
    //     outputIndex      3          3
    //     element          0          1
    //     fragmentIndex    2          3
    //     slotShift        1          1
    bool isLinked;
    bool isArrayElement;
    bool isPacked;
    bool isCaptured;
    ztPACKING pattern;
    uint32_t packedOutput;  // the first output of its array or of its packing group
    uint32_t components;
    uint32_t rows;           // of the whole attribute
    uint32_t element;        // of its array
    uint32_t outputIndex;    // the first output of its array
    int32_t attributeIndex;  // or -1
    int32_t fragmentIndex;   // the first slot of the varying, before packing; and its last one
    int32_t fragmentLast;
    uint32_t slotShift;  // slots before it that packing has freed
};

struct ztLINKTREE_CODE {
    uint32_t stretch;  // the same for instructions that always run one after the other
    uint32_t groupStart;
    uint32_t groupEnd;

    // Live ranges.
    int32_t callLevel;  // 0 in main, -1 in a function that is never called
    int32_t loopEnd;    // of the outermost loop around it or its callers; else its own index
    ztFUNCTION* owner;  // or kernel; null in main
    // The jumps and calls that lead here. A jump of main into a function leads behind it.
    ztLINKTREE_CODE_REF* callers;
    // At a loop head or the start of a function: what must have its registers by then.
    ztLINKTREE_TEMP_REF* preservedTemps;

    bool isGrouped() const { return groupEnd - groupStart > 1; }
};

struct ztLINKTREE {
    ztSHADER* shader;
    ztHW_CAPS hwCaps;
    uint32_t patchId;
    uint32_t buildFlags;  // those of the link
    uint32_t attributeCount;
    ztLINKTREE_ATTRIBUTE* attributeArray;
    uint32_t tempCount;
    ztLINKTREE_TEMP* tempArray;
    uint32_t outputCount;
    uint32_t packedOutputCount;  // outputs that were moved into others
    ztLINKTREE_OUTPUT* outputArray;
    uint32_t codeCount;
    ztLINKTREE_CODE* codeArray;
    bool hasKill;
    bool isOptimized;          // so that temps which hold constants are looked for
    bool runsFromVideoMemory;  // the code goes to the instruction cache
    uint32_t uploadMode;       // not 0: the members of uniform blocks stay in registers
    // Hints for the driver, from ztLINKTREE_AnalysePosition().
    bool positionMatrixChain;  // the position is an attribute times matrices, and nothing else
    uint32_t positionMatrixCount;
    bool positionWFromZ;  // its w is a copy of some z
    void* itemPool;
    const char* shortage;  // what the code needs more of than there is, if the status is vague
    const char* supply;    // where there is only so much; null for the chip
};

namespace tzc::tree {

// The stages of a link, in the order of ztHINTS_MEMORY_SLOT. stages.h has that of the pipeline.
enum Slot : uint32_t {
    kVertex,
    kCompute,
    kTessControl,
    kTessEvaluation,
    kGeometry,
    kFragment,
    kSlotCount
};

struct TempRange {
    uint32_t first;
    uint32_t end;
};

// All temps that the use may mean.
TempRange rangeOf(const ztLINKTREE* tree, const sl::TempUse& use);
// Makes the lists anew after instructions were changed in their places. Liveness stays.
ztSTATUS refresh(ztLINKTREE* tree);
// A list node that lives until the next refresh.
template <class Node>
ztSTATUS push(ztLINKTREE* tree, Node** list, Node node) {
    static_assert(sizeof(Node) <= sizeof(ztLINKTREE_ITEM));
    void* memory;
    TZC_TRY(ztfMEM_FSMemPoolGetANode(tree->itemPool, &memory));
    node.next = *list;
    *list = &(*static_cast<Node*>(memory) = node);
    return ztSTATUS_OK;
}
// Where a JMP goes on: one of main steps over functions. The code count is the end of main.
uint32_t jumpTarget(const ztLINKTREE* tree, uint32_t index);
// Whether an instruction of the list lies in [first, end).
bool hasInstructionIn(ztLINKTREE_ITEM* list, uint32_t first, uint32_t end);
inline bool hasFeature(const ztLINKTREE* tree, uint32_t feature) {
    return ztHW_HasFeature(&tree->hwCaps, feature);
}
inline std::span<ztLINKTREE_TEMP> tempsOf(const ztLINKTREE* tree) {
    return {tree->tempArray, tree->tempCount};
}
// The link has no use for it. Its record is freed, unless something else points at that.
void dropOutput(ztLINKTREE* tree, uint32_t position);
// Whether only the elements of the array that the code reads count, and get registers.
bool mayBeCut(const ztLINKTREE* tree, const ztUNIFORM* uniform);
// Sources that name a sampler by its number name its uniform, so that the numbers may change.
void nameSamplers(ztSHADER* shader);
// Truncation of floats in ES 2 shaders, by means that the chip has. A change spoils the tree.
ztSTATUS convertTruncations(ztLINKTREE* tree, bool* changed);
// Copies its source as it is, under no condition, into one named temp.
bool isPlainMov(const ztSL_INSTRUCTION& inst);

}  // namespace tzc::tree

extern "C" {

// ---- tree.cpp

ztSTATUS ztLINKTREE_Construct(ztLINKTREE** tree);
// Needs packed code. After a failure the tree is only good for being destroyed.
ztSTATUS ztLINKTREE_Build(ztLINKTREE* tree, ztSHADER* shader, uint32_t linkFlags);
void ztLINKTREE_Destroy(ztLINKTREE* tree);
// Items come in order, so that a repeated one is the list's first.
ztSTATUS ztLINKTREE_AddItem(ztLINKTREE* tree, ztLINKTREE_ITEM** list, ztLINKTREE_ITEM_KIND kind,
                            uint32_t index);
// Takes back one reference; nothing when there is none.
ztSTATUS ztLINKTREE_RemoveItem(ztLINKTREE* tree, ztLINKTREE_ITEM** list, ztLINKTREE_ITEM_KIND kind,
                               uint32_t index);
// Whether `to` runs exactly when `from` has just run, with all that lies between.
bool ztLINKTREE_IsStraightRange(const ztLINKTREE* tree, uint32_t from, uint32_t to);

// ---- live_ranges.cpp

// What only the legacy code generator and the dump read; it holds until the next refresh.
ztSTATUS ztLINKTREE_ComputeLiveRanges(ztLINKTREE* tree);

// ---- calls.cpp: only tests ask for these

// The first function, or else kernel, that has this argument; null when none has.
ztFUNCTION* ztLINKTREE_FindArgumentFunction(const ztSHADER* shader, uint32_t temp,
                                            uint32_t qualifier);
// Finds the last CALL by which code of this call level, or a lower one, comes to the function.
// Needs the live ranges.
//
//     1  CALL f        in main, which has level 0
//     2  CALL f
//     4  CALL g        in f, which has level 1
//
// For g that is 2 at level 0, and 4 at level 1. `position` comes with an instruction. It gets the
// CALL, unless that instruction already lies behind the CALL, at the same level or a lower one.
ztSTATUS ztLINKTREE_FindCallSite(const ztLINKTREE* tree, const ztFUNCTION* function,
                                 int32_t callLevel, int32_t* position);

// ---- dump.cpp

void ztLINKTREE_Dump(const char* title, ztLINKTREE* tree, bool shaderOnly);
void ztLINKTREE_DumpList(const char* title, ztLINKTREE_ITEM* list);

// ---- dead_code.cpp

ztSTATUS ztLINKTREE_RemoveDeadCode(ztLINKTREE* tree);
// Deletes what the other steps have left without readers.
ztSTATUS ztLINKTREE_CleanUp(ztLINKTREE* tree);
// Without a search for dead code all is in use, but for attributes that packing has moved into
// others. The second also leaves out those that the passes of NUR have found unused.
void ztLINKTREE_MarkAllLive(ztLINKTREE* tree);
void ztLINKTREE_MarkAllLiveUnpacked(ztLINKTREE* tree);
void ztLINKTREE_RemoveUnusedAttributes(ztLINKTREE* tree);

// ---- position.cpp

// Tells the driver which attributes and matrices the position comes from.
ztSTATUS ztLINKTREE_AnalysePosition(ztLINKTREE* tree);

// ---- moves.cpp and const_vectors.cpp

// Takes MOVs out.
ztSTATUS ztLINKTREE_Optimize(ztLINKTREE* tree);
// Makes uniforms of constants that are moved into one temp.
ztSTATUS ztLINKTREE_AllocateConstVectors(ztLINKTREE* tree);

// ---- resources.cpp

ztSTATUS ztLINKTREE_AssignSamplers(ztLINKTREE* tree);
// Lowers it to a sampler and an element, as NUR has it; or, once the samplers have their last
// numbers, to the number itself.
void ztLINKTREE_LowerGetSamplerIdx(const ztSHADER* shader, ztSL_INSTRUCTION& inst, bool toNumber);
// Also marks anew which uniforms are used, unless it is skipped.
ztSTATUS ztLINKTREE_CheckResourceLimits(ztLINKTREE* tree, bool skip);

// ---- jumps.cpp and sources.cpp: these need no tree, and spoil one

// Jumps that lead to a jump go on at once, and what nothing reaches is removed.
ztSTATUS ztLINKTREE_ThreadJumps(ztSHADER* shader);
// Where two jumps to one place come behind the same instructions, only one keeps them.
ztSTATUS ztLINKTREE_MergeJumpTails(ztSHADER* shader);
// Instructions that read the temp that they write read a copy of it.
ztSTATUS ztLINKTREE_SplitTargetSourceOverlap(ztSHADER* shader);

}  // extern "C"
