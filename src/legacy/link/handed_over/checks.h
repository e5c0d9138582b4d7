// What the files of this folder share. Together they check a shader as a front end hands it over.
// handed_over.cpp calls all of their checks, and says which file a new one belongs to.
#pragma once

#include <utility>

#include "legacy/link/handed_over/numbers.h"
#include "legacy/link/phases.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"

namespace tzc::tree {

using Inst = ztSL_INSTRUCTION;
using sl::Source;

// ---- telling

// A front end that does something odd most often does it everywhere. So of each kind only the first
// one in a shader is told, whichever check finds it.
enum class Doubt : uint8_t {
    kBlockMembers,       // the list of a block's members has a fault
    kAccess,             // of a block: its address, or the place in it
    kComponents,         // a uniform or input has fewer than are read
    kNumbers,            // floats are taken for integers, or the other way round
    kCoordinate,         // it has fewer components than the sampler takes
    kOtherSampler,       // a texture load and what modifies it name two
    kUnknownInput,       // no built-in one has the name
    kIndex,              // it leads into no array
    kNoCondition,        // there are sources, and nothing to test them with
    kUntestedCondition,  // there is one, and the opcode tests none
    kNoTarget,           // no component is written, or not all that are needed
    kOddConstant,        // a division by zero, or a shift by more bits than there are
    kExpectedValue,      // an exchange expects what it writes
    kWrongStage,         // there are no neighbours, or nobody waits
    kSpareSource,        // the opcode reads fewer than there are
    kSpareComponent,     // the opcode gives fewer than are written
    kBitTest,            // a condition tests the bits of floats
    kNeverRuns,          // what stands behind a RET, or behind a loop without an end
    kQualifier,          // what is read-only is written, or the other way round
    kPatchSize,          // it is given, and does not count
};

// A shader, and what has been told of it.
struct HandedOver {
    const ztSHADER* shader;
    const ztSHADER* evaluation;  // the program's stage of this kind, or null
    uint32_t told = 0;           // a bit for each Doubt

    // Gives whether it was untold.
    bool markTold(Doubt doubt) {
        const uint32_t bit = 1u << static_cast<uint32_t>(doubt);
        return !(std::exchange(told, told | bit) & bit);
    }
};

// A line on the console, with no other effect.
#define TZC_WARN(...) \
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA), __VA_ARGS__)
#define TZC_WARN_ONCE(handed, doubt, ...) \
    ((handed).markTold(doubt) ? TZC_WARN(__VA_ARGS__) : void())

inline const char* nameOf(const Inst& inst) {
    return sl::opcodeInfo(inst.opcode).name;
}

// ---- small questions

inline uint32_t indexOf(const ztSHADER* shader, const Inst& inst) {
    return &inst - shader->code;
}
// Whether jumps name labels, and not instructions: nobody has packed the code yet.
inline bool jumpsNameLabels(const ztSHADER* shader) {
    return shader->labelLimit;
}
inline bool isOfWorkGroup(const ztSHADER* shader) {
    return shader->type == ztSHADER_TYPE_COMPUTE || shader->type == ztSHADER_TYPE_CL;
}
inline bool isShared(const ztSTORAGE_BLOCK* block) {
    return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES;
}
// Samplers, images and atomic counters have none.
template <class Record>
bool isOfNumbers(const Record* record) {
    const uint32_t category = sl::typeInfoOf(record).category;
    return (category >= ztCATEGORY_FLOAT && category <= ztCATEGORY_FIXED) ||
           category >= ztCATEGORY_LONG;
}
// All four where nobody can say, as for a packed vector.
template <class Record>
uint32_t componentsOf(const Record* record) {
    if (!record || sl::typeInfoOf(record).isPacked) return ztSL_ENABLE_XYZW;
    return sl::firstComponents(sl::typeInfoOf(record).components);
}

// ---- declarations.cpp

ztSTATUS checkTempCount(const ztSHADER* shader);
ztSTATUS checkClient(const ztSHADER* shader);
ztSTATUS checkKernel(const ztSHADER* shader);
ztSTATUS checkPosition(const ztSHADER* shader);
ztSTATUS checkTypes(const ztSHADER* shader);
ztSTATUS checkStructures(const ztSHADER* shader);
ztSTATUS checkUniformNames(const ztSHADER* shader);
void warnOfComputedOutput(const ztSHADER* shader);
void warnOfSharedTemp(const ztSHADER* shader);
void warnOfUnknownOutput(const ztSHADER* shader);
void warnOfForeignOutput(const ztSHADER* shader);

bool hasBuiltinName(const ztATTRIBUTE* input);

// ---- builtins.cpp

// What the chip gives or takes; kAny and 4 for what is not built in.
Numbers numbersOfBuiltin(int32_t id);
uint32_t componentsOfBuiltin(int32_t id);
// For an input that an instruction reads.
ztSTATUS checkBuiltinInput(HandedOver& handed, const Inst& inst, const ztATTRIBUTE* input);
void warnOfBuiltinNumbers(HandedOver& handed, const Inst& inst, const Source& source,
                          const ztATTRIBUTE* input);

// ---- blocks.cpp

void warnOfBlocks(HandedOver& handed);
// Where the first register of a member ends that has plain words; -1 for any other.
int64_t endOfVector(const ztUNIFORM* member);

// ---- flow.cpp

ztSTATUS checkFunctionEnds(const ztSHADER* shader);
ztSTATUS checkJumps(const ztSHADER* shader);
ztSTATUS checkCallee(const ztSHADER* shader, const Inst& call);
void warnOfUncalledKernel(const ztSHADER* shader);

// Null where no function begins.
const ztFUNCTION* calleeOf(const ztSHADER* shader, const Inst& call);
// Goes over all code.
bool isCalled(const ztSHADER* shader, const ztFUNCTION* routine);

// Follows the walk through the code, and knows what of it never runs.
class Reach {
  public:
    explicit Reach(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}

    // Must be shown all instructions but NOPs, in their order. Refuses a jump into a function.
    ztSTATUS goOnTo(const Inst& inst);
    // False for an instruction behind the end of main that lies in no function: it never runs.
    bool isAlive() const { return isAlive_; }
    // Whether main has code behind its end.
    bool hasDeadEnd() const { return hasDeadEnd_; }

  private:
    ztSTATUS checkTarget(const Inst& jump, uint32_t index);
    bool isInStretch(uint32_t index) const { return index >= stretchStart_ && index < stretchEnd_; }
    void noteJump(const Inst& jump, uint32_t index);
    bool testsOldTemp(std::span<const Inst> loop) const;
    void warnOfLost(const Inst& inst, const char* function);
    const ztFUNCTION* findFunction(uint32_t index);

    HandedOver& handed_;
    const ztSHADER* shader_;
    const ztFUNCTION* function_ = nullptr;  // the last one found
    // The code around the last jump in which no function begins or ends.
    uint32_t stretchStart_ = 0, stretchEnd_ = 0;
    uint32_t farthestTarget_ = 0;  // of the jumps so far
    uint32_t exitEnd_ = 0;         // behind the last RET, KILL or CALL
    uint32_t lostEnd_ = 0;         // of what stands behind the last RET of a function
    bool isMainOver_ = false;
    bool isAlive_ = true;
    bool hasDeadEnd_ = false;
};

// ---- arguments.cpp

// What functions declare of their arguments. Goes over their code a second time.
ztSTATUS checkArguments(const ztSHADER* shader);
void warnOfLocalSize(HandedOver& handed);
// For a MOV, which may hand an argument to the body of the chosen kernel.
void warnOfKernelArgument(HandedOver& handed, const Inst& move);

// ---- instructions.cpp

ztSTATUS checkGroups(const ztSHADER* shader);
ztSTATUS checkPlace(const ztSHADER* shader, const Inst& inst);
void warnOfCondition(HandedOver& handed, const Inst& inst);
void warnOfLoneBarrier(HandedOver& handed);
void warnOfNoNeighbours(HandedOver& handed, const Inst& derivative);
// For one that enables no component.
void warnOfNoTarget(HandedOver& handed, const Inst& inst);
// For one whose second source is a constant.
void warnOfConstant(HandedOver& handed, const Inst& inst);
void warnOfAtomic(HandedOver& handed, const Inst& atomic);
// For one that has two sources, and can do with one.
void warnOfSpareSource(HandedOver& handed, const Inst& inst);
void warnOfCross(HandedOver& handed, const Inst& cross);
void warnOfNop(HandedOver& handed, const Inst& nop);

// ---- temps.cpp

// What the code does with a temp. To read one before it is written is odd, but in a loop the write
// may run first all the same. So the first read notes `end`, up to which nothing can run before it.
// If all writers stand between the two, the read came too early:
//
//     ADD  t2, t1, 1      the first read of t1
//     MOV  t1, 0          its only writer
struct TempNotes {
    uint8_t written, read;      // components
    uint8_t writtenAs, readAs;  // a bit for each kind of numbers
    uint8_t early;              // components whose first reader runs before the writers up to `end`
    uint8_t elsewhere;          // components with other writers
    uint8_t inKernel;           // those that the body of the chosen kernel cannot do without
    bool isResult;              // of a call
    uint32_t end;

    // Components whose writers all come behind their first reader.
    uint8_t writtenTooLate() const { return early & written & ~elsewhere; }
};

// The notes on all temps, and what they tell in the end.
class Temps {
  public:
    explicit Temps(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}
    ztSTATUS prepare() { return notes_.grow(shader_->tempRegCount); }

    // For each instruction that can run, in their order.
    void note(const Inst& inst);

    // All that follows is for the end of the walk.

    // Whether an index without an array may have written any temp, so that the notes say nothing.
    bool mayAllBeWritten() const { return mayAllBeWritten_; }
    void warnOfUnwrittenOutput() const;
    void warnOfUnwrittenArgument() const;
    void warnOfUncalledFunction() const;
    // Adds to the notes what no instruction shows: what callers, functions and the driver write.
    void noteOtherWriters();
    // The rest wants these notes too.
    void warnOfUnwrittenTemp() const;
    void warnOfOutputComponents() const;
    std::span<const TempNotes> notes() const { return {notes_.begin(), notes_.size()}; }

  private:
    void noteCall(const Inst& call);
    void noteEarlyRead(const Inst& inst, uint32_t components, TempNotes& notes) const;
    uint32_t endOfStretch(uint32_t index) const;
    sl::TempRange arrayAround(uint32_t temp);
    void noteArgument(const ztFUNCTION* routine, const ztFUNCTION_ARGUMENT& argument);

    HandedOver& handed_;
    const ztSHADER* shader_;
    sl::Scratch<TempNotes> notes_;
    sl::TempRange lastArray_;  // the next index likely leads to the same
    bool mayAllBeWritten_ = false;
    // The last ones of the temps beyond those that the shader has; 0 for none.
    uint32_t readBehind_ = 0, writtenBehind_ = 0;
};

// ---- primitives.cpp

// Of a tessellation or geometry stage.
ztSTATUS checkLayout(const ztSHADER* shader);
// For an ATTR_LD or ATTR_ST.
ztSTATUS checkVertex(const ztSHADER* shader, const Inst& access);
// For an input that is read: whether it says rightly whose it is.
ztSTATUS checkOwner(const ztSHADER* shader, const Inst& inst, uint32_t which,
                    const ztATTRIBUTE* input);
// For an input that is read.
void warnOfPatchSize(HandedOver& handed, const ztATTRIBUTE* input);
// At the end, when it is known which temps are written.
void warnOfLevels(const HandedOver& handed, std::span<const TempNotes> temps);

// Follows the walk through a geometry shader, and knows what it surely emits: up to the first jump
// or call of main.
class Vertices {
  public:
    explicit Vertices(const ztSHADER* shader) : shader_(shader) {}
    void note(const Inst& inst);
    // At the end.
    void warn() const;

  private:
    bool isInFunction(const Inst& inst) const;

    const ztSHADER* shader_;
    bool isStraight_ = true;     // no jump, call or return so far
    bool hasPosition_ = false;   // since the last vertex
    bool isPositioned_ = false;  // some vertex is
    bool lacksPosition_ = false;
};

// ---- textures.cpp

// Texture loads, and the instructions before them that modify them.
class Textures {
  public:
    explicit Textures(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}

    // For an instruction of either kind, with the sampler that it names.
    ztSTATUS check(const Inst& inst, const ztUNIFORM* sampler);
    // For a GET_SAMPLER_IDX: its target is an index for the source of a load.
    void choose(const Inst& inst, const ztUNIFORM* sampler) {
        chosen_ = sampler;
        chosenBy_ = inst.target.index;
    }
    // The sampler, or the array of them, that the last choice leads to; null for any other source.
    const ztUNIFORM* chosenFor(const Source& source) const {
        return source.isIndexed() && source.indexReg == chosenBy_ ? chosen_ : nullptr;
    }
    // For each instruction, behind its checks: it may modify the next one.
    ztSTATUS leave(const Inst& inst) {
        const Inst* before =
            std::exchange(modifier_, sl::hasFlag(inst, sl::kTextureModifier) ? &inst : nullptr);
        if (!modifier_) modifiersSampler_ = nullptr;
        return before && modifier_ ? refuseSecond(*before, inst) : ztSTATUS_OK;
    }
    // At the end, when it is known how much of each temp is written.
    void warnOfShortCoordinate(std::span<const TempNotes> temps) const;

  private:
    struct Coordinate {
        const Inst* inst;
        const ztUNIFORM* sampler;
        uint32_t needed;  // components
    };
    ztSTATUS refuseSecond(const Inst& modifier, const Inst& second) const;
    void warnOfCoordinate(const Coordinate& coordinate, uint32_t given) const;
    void warnOfDeclared(const Coordinate& coordinate, uint32_t declared) const;
    ztSTATUS checkKind(const Inst& load, const ztUNIFORM* sampler) const;
    ztSTATUS checkGather(const ztUNIFORM* sampler) const;

    HandedOver& handed_;
    const ztSHADER* shader_;
    sl::Scratch<Coordinate> inTemps_;
    const Inst* modifier_ = nullptr;  // the last instruction, if it modifies the next one
    const ztUNIFORM* modifiersSampler_ = nullptr;
    const ztUNIFORM* chosen_ = nullptr;
    uint32_t chosenBy_ = 0;  // a temp
};

// ---- sources.cpp

ztSTATUS checkSources(HandedOver& handed, Textures& textures, const Inst& inst);

// ---- accesses.cpp

// Of a uniform that the instruction reads: whether it uses the address of a block as one.
ztSTATUS checkAccess(HandedOver& handed, const Inst& inst, uint32_t which,
                     const ztUNIFORM* uniform);
// Of an atomic counter that an instruction names.
ztSTATUS checkCounter(HandedOver& handed, const ztUNIFORM* counter);

// ---- images.cpp

// Of a uniform that the instruction reads.
ztSTATUS checkImage(HandedOver& handed, const Inst& inst, uint32_t which, const ztUNIFORM* uniform);

// ---- unconverted.cpp

void warnOfFormat(HandedOver& handed, const Inst& inst);
void warnOfOtherNumbers(HandedOver& handed, const Inst& inst, uint32_t which);
void warnOfBitTest(HandedOver& handed, const Inst& inst);
void warnOfArgumentNumbers(HandedOver& handed, const Inst& move, const ztUNIFORM* argument);
void warnOfTexelNumbers(HandedOver& handed, const Inst& load, const ztUNIFORM* sampler);
void warnOfLevelNumbers(HandedOver& handed, const Inst& modifier, const Inst& load);
void warnOfMistakenTemp(HandedOver& handed, std::span<const TempNotes> temps);
void warnOfOutputNumbers(HandedOver& handed, std::span<const TempNotes> temps);

// ---- stages.cpp

void warnWithoutPosition(const Stages& stages);
ztSTATUS warnOfUnwritten(const Stages& stages);

}  // namespace tzc::tree
