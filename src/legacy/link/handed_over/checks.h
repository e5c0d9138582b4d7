// What the files of this folder share. Together they check a shader as a front end hands it over.
// handed_over.cpp calls all of their checks, and says which file a new one belongs to. A check that
// remembers something from one instruction to the next is a class, with a header of its own.
#pragma once

#include <utility>

#include "legacy/link/handed_over/numbers.h"
#include "legacy/link/phases.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"

namespace tzc::tree {

struct TempNotes;  // see temps.h
class Textures;    // see textures.h

using Inst = ztSL_INSTRUCTION;
using sl::Source;

// ---- telling

// A front end that does something odd most often does it everywhere. So of each kind only the first
// one in a shader is told, whichever check finds it.
enum class Doubt : uint8_t {
    kBlockMembers,       // the list of a block's members has a fault
    kAccess,             // of a block: its address, or the place in it
    kComponents,         // a uniform, input or argument has fewer than are read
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
    kNoVertex,           // an input has a value for each, and none is named
};

// A shader, and what has been told of it.
struct HandedOver {
    const ztSHADER* shader;
    const ztSHADER* evaluation;  // the program's tessellation evaluation stage, or null
    uint32_t told = 0;           // a bit for each Doubt
    // The block of shared variables, once code has loaded from it, and whether any may store there.
    const ztSTORAGE_BLOCK* sharedRead = nullptr;
    bool isSharedWritten = false;
    bool mayStore = false;  // anything that others can see, to memory

    // Gives whether it was untold.
    bool markTold(Doubt doubt) {
        const uint32_t bit = 1u << static_cast<uint32_t>(doubt);
        return !(std::exchange(told, told | bit) & bit);
    }
};

#define TZC_WARN_ONCE(handed, doubt, ...) \
    ((handed).markTold(doubt) ? TZC_WARN(ztSTATUS_INVALID_DATA, __VA_ARGS__) : void())

inline const char* nameOf(const Inst& inst) {
    return sl::opcodeInfo(inst.opcode).name;
}

// ---- small questions

inline uint32_t indexOf(const ztSHADER* shader, const Inst& inst) {
    return &inst - shader->code;
}
inline bool isOfWorkGroup(const ztSHADER* shader) {
    return shader->type == ztSHADER_TYPE_COMPUTE || shader->type == ztSHADER_TYPE_CL;
}
inline bool isShared(const ztSTORAGE_BLOCK* block) {
    return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES;
}
// Of a member of a block: it goes on to the end of the buffer.
template <class Record>
bool hasOpenLength(const Record* record) {
    return record->arrayDimCount > 0 && record->arrayLength == -1;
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
void warnOfVersion(const ztSHADER* shader);
void warnOfMergedObject(const ztSHADER* shader);
ztSTATUS checkPosition(const ztSHADER* shader);
ztSTATUS checkColors(const ztSHADER* shader);
ztSTATUS checkTypes(const ztSHADER* shader);
ztSTATUS checkStructures(const ztSHADER* shader);
ztSTATUS checkUniformNames(const ztSHADER* shader);
ztSTATUS checkUniformLocations(const Stages& stages);
void warnOfColorLocation(const ztSHADER* shader);
void warnOfComputedOutput(const ztSHADER* shader);
void warnOfSharedTemp(const ztSHADER* shader);
void warnOfTwinOutput(const ztSHADER* shader);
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

// ---- places.cpp

// What is wrong with the places of the block's members, as the end of a sentence about the block;
// null when all is right.
const char* faultOfPlaces(const ztSHADER* shader, const ztUNIFORM_BLOCK* block);
const char* faultOfPlaces(const ztSHADER* shader, const ztSTORAGE_BLOCK* block);
// Where the first register of a member ends that has plain words; -1 for any other.
int64_t endOfVector(const ztUNIFORM* member);
// Whether it belongs to no component, and others lie behind it.
bool liesBetweenMembers(const ztSHADER* shader, const ztUNIFORM_BLOCK* block, int64_t byte);

// ---- flow.cpp

ztSTATUS checkFunctionEnds(const ztSHADER* shader);
ztSTATUS checkJumps(const ztSHADER* shader);
ztSTATUS checkCallee(const ztSHADER* shader, const Inst& call);

// Null where no function begins.
const ztFUNCTION* calleeOf(const ztSHADER* shader, const Inst& call);
// Goes over all code.
bool isCalled(const ztSHADER* shader, const ztFUNCTION* routine);

// ---- arguments.cpp

// What functions declare of their arguments. Goes over their code a second time.
ztSTATUS checkArguments(HandedOver& handed);
// The components of the temp that are arguments of the function.
uint32_t declaredIn(const ztFUNCTION* function, uint32_t temp);

// ---- kernels.cpp

ztSTATUS checkKernel(const ztSHADER* shader);
void warnOfUncalledKernel(const ztSHADER* shader);
void warnOfLocalMemory(HandedOver& handed);
// For a MOV, which may hand an argument to the body of the chosen kernel.
void warnOfKernelArgument(HandedOver& handed, const Inst& move);
// For a MUL, which may find the part of a work group in the local memory.
void warnOfLocalPart(HandedOver& handed, const Inst& product);

// ---- instructions.cpp

ztSTATUS checkGroups(const ztSHADER* shader);
// Whether a jump leads past the instruction. It may have asked whether a number there does harm.
bool mayBeSkipped(const ztSHADER* shader, const Inst& inst);
ztSTATUS checkPlace(const ztSHADER* shader, const Inst& inst);
ztSTATUS checkCopy(const ztSHADER* shader, const Inst& copy);
void warnOfCondition(HandedOver& handed, const Inst& inst);
void warnOfLoneBarrier(HandedOver& handed);
void warnOfNoNeighbours(HandedOver& handed, const Inst& derivative);
void warnOfEvenDerivative(HandedOver& handed, const Inst& derivative);
// For one that enables no component.
void warnOfNoTarget(HandedOver& handed, const Inst& inst);
// For one whose second source is a constant.
void warnOfConstant(HandedOver& handed, const Inst& inst);
void warnOfAtomic(HandedOver& handed, const Inst& atomic);
// For one that has two sources, and can do with one.
void warnOfSpareSource(HandedOver& handed, const Inst& inst);
void warnOfCross(HandedOver& handed, const Inst& cross);
void warnOfNop(HandedOver& handed, const Inst& nop);

// ---- primitives.cpp

// Of a tessellation or geometry stage.
ztSTATUS checkLayout(const ztSHADER* shader);
// For an ATTR_LD or ATTR_ST.
ztSTATUS checkVertex(const ztSHADER* shader, const Inst& access);
// For an input that is read: whether it says rightly whose it is.
ztSTATUS checkOwner(HandedOver& handed, const Inst& inst, uint32_t which, const ztATTRIBUTE* input);
// For an ATTR_LD.
void warnOfMissingVertex(HandedOver& handed, const Inst& load);
// For an ATTR_LD or ATTR_ST whose vertex a temp names, which has got the number from the maker.
void warnOfVertex(HandedOver& handed, const Inst& access, const Inst& maker);
// For an input that is read.
void warnOfPatchSize(HandedOver& handed, const ztATTRIBUTE* input);
// At the end, when it is known which temps are written.
void warnOfLevels(const HandedOver& handed, std::span<const TempNotes> temps);

// ---- sources.cpp

ztSTATUS checkSources(HandedOver& handed, Textures& textures, const Inst& inst);
// Of an array whose index, at this place of the instruction, the maker has surely given.
void warnOfIndex(HandedOver& handed, const Inst& inst, sl::Place place, const Inst& maker);

// ---- accesses.cpp

// Of a uniform that the instruction reads: whether it uses the address of a block as one.
ztSTATUS checkAccess(HandedOver& handed, const Inst& inst, uint32_t which,
                     const ztUNIFORM* uniform);
// For an access through the uniform, or a copy of it.
void warnOfOwnMemory(HandedOver& handed, const Inst& access, const ztUNIFORM* address);
// For one whose first source is a constant.
void warnOfConstantAddress(HandedOver& handed, const Inst& inst);
// Whether others may see what it does: it stores, or calls a function that has no code here.
bool mayStore(const ztSHADER* shader, const Inst& inst);
// At the end, when it is known who stores there.
ztSTATUS checkShared(const HandedOver& handed);
void warnOfNoStore(const HandedOver& handed);
void warnOfTwinCounter(const ztSHADER* shader);
// Of an atomic counter that an instruction names.
ztSTATUS checkCounter(HandedOver& handed, const ztUNIFORM* counter);

// ---- unwritten_memory.cpp

// Of a kernel.
ztSTATUS warnOfUnwrittenMemory(const ztSHADER* shader);

// ---- images.cpp

// Of a uniform that the instruction reads.
ztSTATUS checkImage(HandedOver& handed, const Inst& inst, uint32_t which, const ztUNIFORM* uniform);
// For an access whose third coordinate the maker has surely given.
void warnOfSlice(HandedOver& handed, const Inst& access, const Inst& maker);

// ---- unconverted.cpp

void warnOfFormat(HandedOver& handed, const Inst& inst);
void warnOfOtherNumbers(HandedOver& handed, const Inst& inst, uint32_t which);
void warnOfConversion(HandedOver& handed, const Inst& conversion);
void warnOfNegatedBool(HandedOver& handed, const Inst& negation);
void warnOfBitTest(HandedOver& handed, const Inst& inst);
// For a test of a temp that the other instruction has written.
void warnOfTestedMask(HandedOver& handed, const Inst& test, const Inst& maker);
void warnOfArgumentNumbers(HandedOver& handed, const Inst& move, const ztUNIFORM* argument);
void warnOfTexelNumbers(HandedOver& handed, const Inst& load, const ztUNIFORM* sampler);
void warnOfLevelNumbers(HandedOver& handed, const Inst& modifier, const Inst& load);
void warnOfWholeCoordinate(HandedOver& handed, const Inst& load, const Inst* modifier);
void warnOfMistakenTemp(HandedOver& handed, std::span<const TempNotes> temps);
void warnOfOutputNumbers(HandedOver& handed, std::span<const TempNotes> temps);

// ---- stages.cpp

void warnWithoutPosition(const Stages& stages);
void warnOfOtherClient(const Stages& stages);
ztSTATUS warnOfUnwritten(const Stages& stages);

}  // namespace tzc::tree
