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

struct ztLINKTREE_ATTRIBUTE {
    bool inUse;
    ztLINKTREE_ITEM* users;
};

struct ztLINKTREE_TEMP {
    bool inUse;
    bool isOutput;
    bool isIndexRegister;
    bool isInRange;  // an index, an offset or an operand of several temps reaches it
    uint8_t usage;   // the components that are written
    uint8_t argumentQualifier;
    ztFUNCTION* function;  // or kernel, whose argument it is
    ztVARIABLE* variable;
    ztLINKTREE_ITEM* definitions;
    ztLINKTREE_ITEM* users;  // instructions and outputs

    // Whether all that reads it names it plainly, and is in `users`.
    bool isPrivate() const { return !isOutput && !isInRange && !function; }
};

struct ztLINKTREE_OUTPUT {
    int32_t tempIndex;  // or -1
    uint32_t rows;
};

struct ztLINKTREE_CODE {
    uint32_t run;  // the same for instructions that always run one after the other
    uint32_t groupStart;
    uint32_t groupEnd;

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
    ztLINKTREE_OUTPUT* outputArray;
    uint32_t codeCount;
    ztLINKTREE_CODE* codeArray;
    bool hasKill;
    bool positionWFromZ;
    void* itemPool;
};

namespace tzc::tree {

// The stages of a link.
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
// Whether an instruction of the list lies in [first, end).
bool hasInstructionIn(ztLINKTREE_ITEM* list, uint32_t first, uint32_t end);
// Copies its source as it is, under no condition, into one named temp.
bool isPlainMov(const ztSL_INSTRUCTION& inst);

}  // namespace tzc::tree

extern "C" {

ztSTATUS ztLINKTREE_Construct(ztLINKTREE** tree);
// Of packed code. After a failure the tree is only good for being destroyed.
ztSTATUS ztLINKTREE_Build(ztLINKTREE* tree, ztSHADER* shader, uint32_t linkFlags);
void ztLINKTREE_Destroy(ztLINKTREE* tree);
// Items come in order, so that a repeated one is the list's first.
ztSTATUS ztLINKTREE_AddItem(ztLINKTREE* tree, ztLINKTREE_ITEM** list, ztLINKTREE_ITEM_KIND kind,
                            uint32_t index);
// Whether `to` runs exactly when `from` has just run, with all that lies between.
bool ztLINKTREE_IsStraightRange(const ztLINKTREE* tree, uint32_t from, uint32_t to);

void ztLINKTREE_Dump(const char* title, const ztLINKTREE* tree, bool shaderOnly);
void ztLINKTREE_DumpList(const char* title, ztLINKTREE_ITEM* list);

ztSTATUS ztLINKTREE_RemoveDeadCode(ztLINKTREE* tree);
void ztLINKTREE_MarkAllLive(ztLINKTREE* tree);
void ztLINKTREE_MarkAllLiveUnpacked(ztLINKTREE* tree);
void ztLINKTREE_RemoveUnusedAttributes(ztLINKTREE* tree);
// Tells the driver which attributes and matrices the position comes from.
ztSTATUS ztLINKTREE_AnalysePosition(ztLINKTREE* tree);

ztSTATUS ztLINKTREE_Optimize(ztLINKTREE* tree);
ztSTATUS ztLINKTREE_AllocateConstVectors(ztLINKTREE* tree);
ztSTATUS ztLINKTREE_AssignSamplers(ztLINKTREE* tree);
ztSTATUS ztLINKTREE_CheckResourceLimits(ztLINKTREE* tree, bool skip);

// These need no tree, and spoil one.
ztSTATUS ztLINKTREE_ThreadJumps(ztSHADER* shader);
ztSTATUS ztLINKTREE_MergeJumpTails(ztSHADER* shader);
ztSTATUS ztLINKTREE_ConvertIntBranch(ztSHADER* shader);
ztSTATUS ztLINKTREE_SplitTargetSourceOverlap(ztSHADER* shader);
// Truncation of floats in ES 2 shaders, by means that every chip has.
ztSTATUS ztLINKTREE_ConvertConv(ztSHADER* shader, bool* changed);

}  // extern "C"
