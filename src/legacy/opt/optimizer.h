// The working form of a legacy shader while it is optimised: a list of codes for main and for each
// function, with pointers for jumps and calls, and what is known of each temp.
//
// A pass asks for the data flow, edits the lists, and ends with `finish`, which marks the data flow
// as stale when there was a change. A deleted code stays in its list as a NOP, and so does the old
// place of a moved one: jumps keep their targets, and strangers do not become a group.
#pragma once

#include "legacy/opt/flow/flow.h"
#include "legacy/opt/flow/lists.h"
#include "legacy/shader/members/variables.h"
#include "tzc/legacy/optimizer.h"
#include "tzc/options.h"

struct ztOPT_FUNCTION;

struct ztOPT_CODE {
    ztOPT_CODE* next;  // null at the ends of its function
    ztOPT_CODE* prev;
    ztSL_INSTRUCTION instruction;
    ztOPT_FUNCTION* function;
    ztOPT_CODE* target;      // of a jump
    ztOPT_FUNCTION* callee;  // of a CALL
    ztOPT_CODE* nextCall;    // of the same callee
    ztOPT_CODE* scratch;     // free for each pass or edit, to which it means what that says

    // From the last renumbering.
    uint32_t id;
    uint32_t jumpCount;  // of those that come here
    bool joinsPrevious;  // in a group: they mean something only side by side

    uint32_t firstUse;  // in tempUses
    uint32_t useCount;
    tzc::sl::opt::CodeFlow flow;
};

// What a function and its callees do to a temp that others see too.
struct ztOPT_GLOBAL_USAGE {
    uint32_t temp;
    uint8_t written;
    uint8_t read;
};

// The code of a function, which is all that a dump needs of it.
struct ztOPTIMIZER_FUNCTION {
    ztOPT_CODE* firstCode;  // null once it is removed
    ztOPT_CODE* lastCode;   // a RET, which no pass deletes
    ztFUNCTION* function;   // of main: the kernel that has become it, or null
};

struct ztOPT_FUNCTION : ztOPTIMIZER_FUNCTION {
    ztOPT_CODE* calls;  // those that are NOPs by now do not count
    uint32_t codeCount;
    uint32_t firstUsage;  // in globalUsage
    uint32_t usageCount;
    uint32_t tempStart;  // these three go back to the shader with the code
    uint32_t tempEnd;
    uint32_t tempCount;
    uint32_t callDepth;
    ztOPT_FUNCTION* deepestCallee;
    const ztOPT_FUNCTION* callerBeingWalked;  // while the temps are classified
    bool isRecursive;
    bool emits;  // as far as ztOpt_FunctionEmits has looked
    uint8_t walkState;
};

// With variables v[3] at t5 and w[3] at t8, and the operands v[i], w[1] and t11[1]:
//
//                  t5   t6   t7   t8   t9   t10  t11  t12
//     range        5 to 7         8 to 10        none
//     cell         5    5    5    8    9    10   11   12
//     isInArray    yes  yes  yes
//     isInRun      yes            yes  yes       yes  yes
struct ztOPT_TEMP {
    ztVARIABLE* variable;
    ztOPT_FUNCTION* function;       // the first that names it, or the one whose argument it is
    ztFUNCTION_ARGUMENT* argument;  // or null
    tzc::sl::TempRange range;       // as far as an index may run from here
    uint32_t cell;                  // what stands for it in the data flow: itself, or its array
    uint8_t written;                // components, anywhere; of an array its cell alone knows
    bool isGlobal;                  // ztOpt_NoteTempUse() says when; of an array likewise
    bool isInArray;                 // that some operand reaches through an index register
    bool isOutput;
    bool holdsFloats;
    bool holdsIntegers;
    // An operand names it with an index or offset, or reaches it by its offset or width.
    bool isInRun;

    bool isMixed() const { return holdsFloats && holdsIntegers; }
    bool isUntouchable() const { return variable && variable->flags & ztVARIABLE_FLAG_LOCAL; }
};

struct ztOPTIMIZER {
    template <class T>
    using Array = tzc::sl::Scratch<T>;

    ztOPTIMIZER() = default;
    ~ztOPTIMIZER();

    ztSHADER* shader = nullptr;
    void* dumpFile = nullptr;
    uint32_t optionWord = 0;  // ztOPTIMIZE_*: which passes run
    uint32_t patchId = 0;
    const uint8_t* outputsRead = nullptr;  // as optimizeStage is given them
    ztHW_CAPS hwCaps{};
    bool usesFullLinker = false;
    bool newerChip = false;  // one instruction may take a uniform and a constant
    // For listed applications with functions named compare_...: these are always inlined, and more
    // becomes load-time constants.
    bool compareFunctionWorkaround = false;
    uint32_t maxVertexUniforms = 0;
    uint32_t maxFragmentUniforms = 0;
    uint32_t jumpCount = 0;  // and calls, at construction
    uint32_t tempCount = 0;  // at construction

    void* codePool = nullptr;
    void* listPool = nullptr;             // made for the first dump
    ztOPT_CODE* freeCodeList = nullptr;   // through `next`
    Array<ztOPT_FUNCTION> functionArray;  // main too, in the order of the code
    ztOPT_FUNCTION* main = nullptr;

    // The shader's own records, with what they get back unless the code is written back.
    struct NarrowedArgument {
        ztFUNCTION_ARGUMENT* argument;
        uint8_t enable;
    };
    Array<NarrowedArgument> narrowedArguments;

    Array<uint32_t> lastingTemps;  // global, even when only one function names them

    // From the last renumbering.
    Array<ztOPT_CODE*> codes;             // by id
    Array<ztOPT_FUNCTION*> calleesFirst;  // those that main reaches, and main at the end

    // These come with the data flow.
    Array<ztOPT_TEMP> tempArray;
    Array<tzc::sl::TempUse> tempUses;  // of the codes as they were then
    Array<uint32_t> outputCells;
    Array<uint32_t> idCells;  // the hardware puts the vertex and instance ids there
    Array<ztOPT_GLOBAL_USAGE> globalUsage;
    tzc::sl::opt::Flow flow;
    bool hasFlow = false;
    Array<ztOPTIMIZER_CODE_NODE> lists;  // by id; empty until a dump asks
};

// Takes the code apart into lists, and lets main begin by writing 0 to what is read of the outputs.
// Fails for code in which an instruction reads what it writes.
ztSTATUS ztOpt_ConstructOptimizer(ztSHADER* shader, ztOPTIMIZER* optimizer);
// The destructor calls it.
void ztOpt_DestroyOptimizer(ztOPTIMIZER* optimizer);
// The shader is as it was when this fails.
ztSTATUS ztOpt_CopyBackShader(ztOPTIMIZER* optimizer);
// Writes back and starts anew with the same options. No pointer into the old lists holds.
ztSTATUS ztOpt_RebuildOptimizer(ztOPTIMIZER* optimizer);

// Null for main.
inline ztOPT_FUNCTION* ztOpt_FindFunctionOfCode(const ztOPTIMIZER* optimizer,
                                                const ztOPT_CODE* code) {
    return code->function == optimizer->main ? nullptr : code->function;
}

// Also drops the functions that main does not reach.
ztSTATUS ztOpt_RenumberCode(ztOPTIMIZER* optimizer);
// Jumps to `code` stay there; calls come to the new code when it is the function's first.
ztSTATUS ztOpt_AddCodeBefore(ztOPTIMIZER* optimizer, ztOPT_CODE* code, const ztSL_INSTRUCTION& inst,
                             ztOPT_CODE** added = nullptr);
ztSTATUS ztOpt_AddCodeAfter(ztOPTIMIZER* optimizer, ztOPT_CODE* code, const ztSL_INSTRUCTION& inst,
                            ztOPT_CODE** added = nullptr);
// The instruction goes in front of the destination, and jumps to that run it too. The destination's
// record then holds it, and `displaced` the destination's instruction.
ztSTATUS ztOpt_PrependToCode(ztOPTIMIZER* optimizer, ztOPT_CODE* destination,
                             const ztSL_INSTRUCTION& inst, ztOPT_CODE** displaced = nullptr);
// The same with the instructions of a range without jumps, which becomes NOPs.
ztSTATUS ztOpt_MoveCodeListBefore(ztOPTIMIZER* optimizer, ztOPT_CODE* first, const ztOPT_CODE* last,
                                  ztOPT_CODE* destination, ztOPT_CODE** displaced);
// All of a function goes behind a code of another one: the records themselves, or copies.
void ztOpt_MoveCodeListAfter(ztOPT_FUNCTION* function, ztOPT_CODE* destination);
ztSTATUS ztOpt_CopyCodeListAfter(ztOPTIMIZER* optimizer, const ztOPT_FUNCTION* function,
                                 ztOPT_CODE* destination);
// Leaves a NOP, which ztOpt_RemoveNOPs() takes out later.
void ztOpt_DeleteCode(ztOPT_CODE* code);
// Up to `end`, which stays.
void ztOpt_ClearCodeRange(ztOPT_CODE* first, ztOPT_CODE* end);
// Keeps one between two instructions that would be a group side by side.
ztSTATUS ztOpt_RemoveNOPs(ztOPTIMIZER* optimizer);

// Describes the temps of the codes as they were last numbered.
ztSTATUS ztOpt_RebuildTempArray(ztOPTIMIZER* optimizer);
void ztOpt_DestroyTempArray(ztOPTIMIZER* optimizer);
// Does nothing while the last one is as it was built. It removes the NOPs first.
ztSTATUS ztOpt_BuildDataFlow(ztOPTIMIZER* optimizer);
// Finds out from the reads which values are used, and by which codes.
ztSTATUS ztOpt_MarkDefinitionsUsed(ztOPTIMIZER* optimizer);
// Call it after a change. The memory is kept for the next one.
void ztOpt_DestroyDataFlow(ztOPTIMIZER* optimizer);
ztSTATUS ztOpt_RebuildDataFlow(ztOPTIMIZER* optimizer);
// Works the depth out from those of the callees.
uint32_t ztOpt_ComputeCallDepth(ztOPT_FUNCTION* function);
// Gives the largest.
uint32_t ztOpt_ComputeCallDepths(ztOPTIMIZER* optimizer);
// Whether the callee, or one that it reaches, emits a vertex or ends a primitive.
bool ztOpt_FunctionEmits(ztOPTIMIZER* optimizer, const ztOPT_CODE* call);

// For a debugger.
void dbg_dumpOptimizer(ztOPTIMIZER* optimizer);
void dbg_dumpCode(ztOPTIMIZER* optimizer, const ztOPT_CODE* code);

namespace tzc::sl::opt {

// What a pass returns that has changed something. It is no failure.
inline constexpr ztSTATUS kChanged = static_cast<ztSTATUS>(16);

// Optimises as ztOptimizeShader does, for a stage of a program. For each output there is a mask of
// the components that somebody reads; without any masks all are.
ztSTATUS optimizeStage(ztSHADER* shader, const uint8_t* outputsRead, void* dumpFile);

// The end of a pass: kChanged, with the dump, or 0.
ztSTATUS finish(ztOPTIMIZER* optimizer, bool hasChanged, const char* title);
ztSTATUS dumpIfAsked(ztOPTIMIZER* optimizer, const char* title);
ztSTATUS newCode(ztOPTIMIZER* optimizer, ztOPT_FUNCTION* function, const ztSL_INSTRUCTION& inst,
                 ztOPT_CODE** code);
// Above all that the code and the declarations name.
inline uint32_t tempCountOf(const ztOPTIMIZER* optimizer) {
    return std::max(optimizer->tempCount, optimizer->shader->tempRegCount);
}
// The same for a shader that no optimiser has.
uint32_t countTemps(const ztSHADER* shader);
// Fills `lastingTemps`.
ztSTATUS findLastingTemps(ztOPTIMIZER* optimizer);
// The first of so many that nothing uses.
uint32_t newTemps(ztOPTIMIZER* optimizer, uint32_t count);
// The registers of an output's record; those of the first of an array are all of the array's.
TempRange tempsOfOutput(const ztOUTPUT* output);

inline bool isEmit(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_EMIT_VERTEX || inst.opcode == ztSL_END_PRIMITIVE;
}
inline std::span<TempUse> usesOf(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    return {optimizer->tempUses.begin() + code->firstUse, code->useCount};
}
inline std::span<Read> readsOf(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    return {optimizer->flow.reads.begin() + code->flow.firstRead, code->flow.readCount};
}
inline std::span<Value> valuesOf(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    return {optimizer->flow.values.begin() + code->flow.firstValue, code->flow.valueCount};
}
inline std::span<ztOPT_GLOBAL_USAGE> usageOf(const ztOPTIMIZER* optimizer,
                                             const ztOPT_FUNCTION* function) {
    return {optimizer->globalUsage.begin() + function->firstUsage, function->usageCount};
}
// The first at that place, or null.
const Read* readAt(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code, Place place);
// The components of the read that no write may have reached.
uint32_t ztOpt_ListHasUndefined(const ztOPTIMIZER* optimizer, const Read& read);
// The code that alone gives all that is read, or null.
ztOPT_CODE* definerOf(const ztOPTIMIZER* optimizer, const Read* read);

}  // namespace tzc::sl::opt
