// The calls with which front ends write instructions, piece by piece. An instruction stands at
// shader->lastInstruction while it is open. Its second source closes it, or the next opcode, if it
// has fewer:
//
//                                 lastInstruction   instructionState
//                                 5                 ztBUILD_NOTHING
//     ztSHADER_AddOpcode          5                 ztBUILD_OPCODE
//     ztSHADER_AddSource          5                 ztBUILD_SOURCE0
//     ztSHADER_AddSource          6                 ztBUILD_NOTHING
//
// Of a source `indexReg` is the temp with its index. But without an index mode it may bring the
// high part of a constant offset, and for a constant the high half of its value.
#include "legacy/shader/code/builder.h"

#include "legacy/shader/code/calls.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"
#include "support/destroyed.h"

using namespace tzc;
using sl::Source;

namespace {

// The least number of instructions by which reserveCode() grows the code, and the unit it grows
// in.
constexpr uint32_t kCodeStep = 32;
// Numbers that mean special registers once temps are hardware registers.
constexpr uint32_t kFirstSpecialRegister = 128;
// The first number behind the special registers. newTemps() goes on from here when a range would
// run into them.
constexpr uint32_t kSpecialRegisterEnd = 140;

// Hands out the slot at an index, growing the code if it ends before that. The pointer leads into
// shader->code, so it may go stale when the code grows again: take it anew after each call that
// can add slots.
ztSTATUS slotAt(ztSHADER* shader, uint32_t index, ztSL_INSTRUCTION** slot) {
    if (index >= shader->codeCount) TZC_TRY(sl::reserveCode(shader, uint64_t{index} + 1));
    *slot = &shader->code[index];
    return ztSTATUS_OK;
}

// Where the next opcode goes. With nothing open, lastInstruction is itself the free slot. With an
// instruction open at 5, in whatever state, the comparison adds 1 and gives 6, so an opcode closes
// what was open before it.
uint32_t nextIndex(const ztSHADER* shader) {
    return shader->lastInstruction + (shader->instructionState != ztBUILD_NOTHING);
}

// Kernels with 64-bit integers take a road of their own.
void noteFormat(ztSHADER* shader, uint32_t format) {
    if (sl::isLong(format) && shader->type == ztSHADER_TYPE_CL)
        shader->flags |= ztSHADER_FLAG_NEEDS_INT64;
}

// Rounding and saturation stay as the slot has them: they may be given beforehand.
ztSTATUS open(ztSHADER* shader, uint32_t opcode, const sl::Target& target, uint32_t srcLoc) {
    // Refused before a slot is taken, so a bad opcode leaves both the code and the open
    // instruction as they were.
    if (opcode >= ztSL_OPCODE_COUNT)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "%u is no ztSL_OPCODE", opcode);
    const uint32_t index = nextIndex(shader);
    if (index == shader->codeCount) sl::warnIfTooLate(shader, "code");  // the first behind a link
    ztSL_INSTRUCTION* inst;
    TZC_TRY(slotAt(shader, index, &inst));
    inst->opcode = opcode;
    inst->target = target;
    // The index register has a field of its own in the instruction, beside the target, and has to
    // be stored separately.
    inst->targetIndexReg = target.indexReg;
    inst->srcLoc = srcLoc;
    noteFormat(shader, target.format);
    // The builder moves on only here. If slotAt() fails above, lastInstruction and the state still
    // describe the instruction before, which can go on taking sources.
    shader->lastInstruction = index;
    shader->instructionState = ztBUILD_OPCODE;
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- what is refused

// What a jump or call has for its target while code is built.
enum class TargetName : uint8_t {
    Label,
    Instruction
};

// JMP_ANY does not: it names an instruction by its index.
bool namesLabel(uint32_t opcode) {
    // For these two the target is the number of a label, whose list of users must learn of the
    // instruction. Hence they go through openConditional(), and the calls that take a temp refuse
    // them.
    return opcode == ztSL_JMP || opcode == ztSL_CALL;
}

// An instruction keeps only some bits of it.
ztSTATUS checkCondition(uint32_t condition) {
    if (condition < ztSL_CONDITION_COUNT) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "%u is no ztSL_CONDITION", condition);
}

// A swizzle in its place has eight bits, of which four would be kept.
ztSTATUS checkEnable(const ztSHADER* shader, uint32_t opcode, uint32_t enable) {
    if (enable <= ztSL_ENABLE_XYZW) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                      "%s in the %s shader enables 0x%x, which is no ztSL_ENABLE",
                      sl::opcodeInfo(opcode).name, sl::stageName(shader), enable);
}

// Above the number an operand has two bits of an offset. What has more is ztNO_TEMP, or no temp.
ztSTATUS checkTemp(const ztSHADER* shader, uint32_t temp) {
    // The largest value that the number and the offset bits above it can hold together. A larger
    // one would lose its upper bits in the operand and name some other temp.
    constexpr uint32_t kMost = ztSL_LOW_OFFSET_MASK << ztSL_NUMBER_BITS | ztSL_NUMBER_MASK;
    if (temp <= kMost) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "0x%x in the %s shader is no temp", temp,
                      sl::stageName(shader));
}

// Judges the register only if there is a mode. Without one, indexReg may carry a part of an offset
// or the high half of a constant, and may then be larger than any index register.
ztSTATUS checkIndex(uint32_t indexMode, uint32_t indexReg) {
    if (indexMode > ztSL_INDEXED_W)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "%u is no ztSL_INDEX_MODE", indexMode);
    if (!indexMode || indexReg <= sl::kLastIndexRegister) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "an index lies in temp %u, of at most %u",
                      indexReg, sl::kLastIndexRegister);
}

// ztPRECISION_ANY is the last value that counts as a precision here, so it is accepted too.
ztSTATUS checkPrecision(uint32_t precision) {
    if (precision <= ztPRECISION_ANY) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "%u is no ztPRECISION", precision);
}

ztSTATUS checkFormat(uint32_t format) {
    if (format < ztSL_INVALID_FORMAT) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "%u is no ztSL_FORMAT of an operand", format);
}

// For sources that bring a swizzle. The calls that take a constant by its value have none, and go
// to checkFormat() directly.
ztSTATUS checkReading(uint32_t swizzle, uint32_t format) {
    if (swizzle > ztSL_SWIZZLE_WWWW)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "0x%x is no ztSL_SWIZZLE", swizzle);
    return checkFormat(format);
}

// The value goes into two places, each with a half of it. All floats have 32 bits here, those of
// FLOAT16 too, and one without a high half would be next to 0: it is an integer, or a half's bits.
ztSTATUS checkConstant(const ztSHADER* shader, uint32_t lowHalf, uint32_t highHalf,
                       uint32_t format) {
    // The float 1.0 is 0x3F800000. Given whole as lowHalf it is above 0xFFFF and refused; given as
    // the halves 0 and 0x3F80 it passes. The integer 1 with a float format has a low half but no
    // high one, and is refused. With an integer format it passes, as does 0 with either. Long
    // formats are exempt.
    const bool isWhole = lowHalf > UINT16_MAX || (lowHalf && !highHalf && sl::isFloat(format));
    if (!isWhole || sl::isLong(format)) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                      "the constant %u of the %s shader needs ztSHADER_AddSourceConstantFormatted",
                      lowHalf, sl::stageName(shader));
}

// The last step for all sources. It takes the instruction from ztBUILD_OPCODE to ztBUILD_SOURCE0,
// and from there to ztBUILD_NOTHING in the next slot. Callers do their checks first, because a
// source that got here is stored.
ztSTATUS addSource(ztSHADER* shader, const Source& source) {
    if (shader->instructionState == ztBUILD_NOTHING)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "a source in the %s shader comes before its instruction, or is the third",
                          sl::stageName(shader));
    // ztBUILD_NOTHING was turned away above, so any state other than ztBUILD_OPCODE means that the
    // first source is there. The bool serves as the number of the source, 0 or 1.
    const bool isSecond = shader->instructionState != ztBUILD_OPCODE;
    sl::setSource(shader->code[shader->lastInstruction], isSecond, source);
    noteFormat(shader, source.format);
    // Closing raises lastInstruction, so the source has to be stored before this.
    if (isSecond)
        ztSHADER_NextInstruction(shader);
    else
        shader->instructionState = ztBUILD_SOURCE0;
    return ztSTATUS_OK;
}

// Without a mode the field of the index register has a part of the offset.
void warnOfNoMode(uint32_t indexReg) {
    TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
             "the index in temp %u does not count without a ztSL_INDEX_MODE", indexReg);
}

// Fills both fields whatever the mode is, since indexReg has a use without one too. Only a real
// index counts as a temp: the high half of a constant, which lies in the same field, would raise
// tempRegCount for nothing.
Source withIndex(ztSHADER* shader, Source source, uint32_t indexMode, uint32_t indexReg) {
    source.indexMode = indexMode;
    source.indexReg = indexReg;
    if (source.isIndexed()) ztSHADER_UpdateTempCount(shader, source.indexReg);
    return source;
}

// Adds a source that names an input, output or uniform. Callers have checked the record, its
// swizzle and its format; the index is checked here. What does not fit together only draws a
// warning, and the source is added all the same.
ztSTATUS addRecordSource(ztSHADER* shader, const Source& source, uint32_t offset,
                         uint32_t indexMode, uint32_t indexReg) {
    TZC_TRY(checkIndex(indexMode, indexReg));
    // The index goes in before atOffset(), because the two share a field. Without a mode the upper
    // part of the offset may go where the index register would be. With one that place is taken,
    // and only the low bits of the offset are left.
    const Source operand = withIndex(shader, source, indexMode, indexReg).atOffset(offset);
    // With two low bits, an offset of 5 beside an index counts as 5 & 3 = 1. The message shows the
    // offset as signed, so that a negative one can be recognised.
    if (operand.isIndexed() && offset > ztSL_LOW_OFFSET_MASK)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the offset %d beside an index in the %s shader counts as %u: add the "
                 "rest to the index",
                 static_cast<int32_t>(offset), sl::stageName(shader),
                 offset & ztSL_LOW_OFFSET_MASK);
    // A copied operand brings a part of its offset as indexReg, where atOffset() puts it too.
    if (indexReg && indexReg != operand.indexReg) warnOfNoMode(indexReg);
    return addSource(shader, operand);
}

// Operands name records by their places, where another shader has other ones.
template <class Record>
ztSTATUS checkOwner(const ztSHADER* shader, const Record* record, const Record* found) {
    // Callers look up `found` in this shader by the number that the record carries. Comparing
    // addresses also catches a record of another shader that happens to have the same number, and
    // a number that this shader does not have, for which `found` is null.
    if (record == found) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "'%s' does not belong to the %s shader",
                      sl::shownName(record), sl::stageName(shader));
}

// The arguments of kernels are in lists of their own, each numbered from 0.
ztSTATUS checkUniformOwner(const ztSHADER* shader, const ztUNIFORM* uniform) {
    // The current kernel is asked first. Its argument 0 and the program's uniform 0 both have the
    // index 0, so a number alone does not tell them apart, but the address does.
    const ztKERNEL_FUNCTION* kernel = shader->currentKernelFunction;
    if (kernel && uniformArgumentsOf(kernel).at(uniform->index) == uniform) return ztSTATUS_OK;
    const ztUNIFORM* found = sl::uniformByNumber(shader, uniform->index);
    // Also the way out for a uniform that the program does own: checkOwner() then finds both the
    // same and returns ztSTATUS_OK. Only a failure in a kernel program goes on to the longer
    // message, which names both places that were searched.
    if (found == uniform || shader->type != ztSHADER_TYPE_CL)
        return checkOwner(shader, uniform, found);
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "'%s' belongs neither to the program nor to %s%s",
                      uniform->name,
                      kernel ? "the kernel " : "a kernel that ztSHADER_BeginKernelFunction began",
                      kernel ? kernel->function.name : "");
}

// A lookup by name gives null for what is not there.
ztSTATUS checkGiven(const ztSHADER* shader, const void* record) {
    // Callers have to ask this before checkOwner() or checkUniformOwner(), for which the record's
    // index is read.
    if (record) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                      "the %s shader reads an input, output or uniform that is null",
                      sl::stageName(shader));
}

// Whether a constant offset must not run on into what comes next, as it may within a block.
bool endsAlone(const ztUNIFORM* uniform) {
    return uniform->category == ztUNIFORM_NORMAL && uniform->parent == -1;
}
// An input of a block may be read on into the next member, and one that is an array per vertex
// into the next vertex, so neither has an end that could be checked here.
bool endsAlone(const ztATTRIBUTE* input) {
    return input->ioBlockIndex == -1 && !(input->flags & ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY);
}
bool endsAlone(const ztOUTPUT* output) {
    return output->ioBlockIndex == -1 && !(output->flags & ztOUTPUT_FLAG_PER_VERTEX_ARRAY);
}

// Serves inputs and outputs. For a uniform the overload below is chosen, as a function that is no
// template wins over an equally good template.
template <class Record>
uint32_t registersOf(const Record* record) {
    return sl::registerCountOf(record);
}
// The length of an array of arrays may be that of its first dimension until the link.
uint32_t registersOf(const ztUNIFORM* uniform) {
    // A type of 4 rows in an array of 3 takes 12 registers. An element count of 0 or less is taken
    // as 1, so that the product is not 0 or, turned unsigned, huge.
    return sl::typeInfoOf(uniform).rows * std::max(sl::elementCountOf(uniform), 1);
}

// Code that never runs may reach behind the end, so that is no error.
template <class Record>
ztSTATUS checkOffset(const ztSHADER* shader, const Record* record, uint32_t offset) {
    // Negative offsets end here too: -1 arrives as 0xFFFFFFFF. It is printed as signed to show
    // what the front end meant.
    if (offset > UINT16_MAX)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the %s shader reads '%s' at the offset %d",
                          sl::stageName(shader), sl::shownName(record),
                          static_cast<int32_t>(offset));
    // Of a uniform with 4 registers, the offsets 0 to 3 pass and 4 draws the warning. The offset 0
    // passes whatever the count is. Records that do not end alone are left out, because what lies
    // behind them may be meant.
    const uint32_t count = registersOf(record);
    if (!offset || offset < count || !endsAlone(record)) return ztSTATUS_OK;
    TZC_WARN(ztSTATUS_INVALID_ARGUMENT, "the %s shader reads register %u of '%s', which has %u",
             sl::stageName(shader), offset, sl::shownName(record), count);
    return ztSTATUS_OK;
}

// The flags add up, so a uniform that is read both ways ends up with both of them.
void noteRead(ztUNIFORM* uniform, bool isIndexed) {
    uniform->flags |= isIndexed ? ztUNIFORM_FLAG_READ_INDEXED : ztUNIFORM_FLAG_READ_DIRECTLY;
}

// The one that rounding and saturation go to: they come right behind the opcode, and once there is
// a source they are meant for the next instruction.
ztSTATUS modifiedInstruction(ztSHADER* shader, ztSL_INSTRUCTION** inst) {
    // With an opcode at 5 and no source yet, this is 5. After the first source it is 5 + 1 = 6.
    // After the second, lastInstruction is already 6 and nothing is added. So both ways lead to
    // the same next slot, where open() keeps what was set beforehand.
    return slotAt(shader, shader->lastInstruction + (shader->instructionState == ztBUILD_SOURCE0),
                  inst);
}

// The open one, else the last.
ztSTATUS latestInstruction(ztSHADER* shader, ztSL_INSTRUCTION** inst) {
    // With 5 open, nextIndex() is 6 and the slot is 5; once it is closed, lastInstruction is 6 and
    // the slot is 5 again. Before the first instruction nextIndex() is 0, and subtracting 1 would
    // wrap.
    if (nextIndex(shader)) return slotAt(shader, nextIndex(shader) - 1, inst);
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the %s shader has no instruction to change",
                      sl::stageName(shader));
}

}  // namespace

namespace tzc::sl {

// Makes sure that there are at least `count` slots, and does nothing if there are. The code may
// move when it grows, so pointers to instructions that were taken earlier must not be used
// afterwards.
ztSTATUS reserveCode(ztSHADER* shader, uint64_t count) {
    if (count <= shader->codeCount) return ztSTATUS_OK;
    // Long code grows in proportion, or building it would take quadratic time.
    const uint64_t steps = std::max<uint64_t>(
        (count - shader->codeCount + kCodeStep - 1) / kCodeStep, shader->codeCount / kCodeStep);
    // From 0 slots, a wish for 1 gives (1 + 31) / 32 = 1 step, hence 32 slots. From 64, a wish for
    // 65 needs 1 step but takes 64 / 32 = 2, hence 128: long code about doubles.
    return resizeArray(shader->code, shader->codeCount, shader->codeCount,
                       shader->codeCount + steps * kCodeStep);
}

// Does for a complete instruction what the calls below do piece by piece: it counts the temps,
// marks the current function if a sampler is read, and marks uniforms as read directly or by
// index.
void noteOperands(ztSHADER* shader, const ztSL_INSTRUCTION& inst) {
    for (const TempUse& use : tempsOf(inst)) ztSHADER_UpdateTempCount(shader, use.temp);
    for (const Source& source : {sourceOf(inst, 0), sourceOf(inst, 1)}) {
        if (source.kind == ztSL_KIND_SAMPLER && shader->currentFunction)
            shader->currentFunction->flags |= ztFUNCTION_FLAG_USES_SAMPLER;
        if (!source.isUniform()) continue;
        // A number that no uniform has is passed over without an error.
        if (ztUNIFORM* uniform = uniformByNumber(shader, source.number()))
            noteRead(uniform, source.isIndexed());
    }
}

}  // namespace tzc::sl

// ---------------------------------------------------------------- temps and slots

void ztSHADER_UpdateTempCount(ztSHADER* shader, uint32_t index) {
    // Above the number an operand may carry bits of an offset. They are cut off, or they would
    // count as a very high temp.
    const uint32_t temp = index & ztSL_NUMBER_MASK;
    // Once temps are hardware registers, numbers from 128 on say nothing about how many temps are
    // in use, and must not raise the count. Before that they are temps like all others.
    if (temp >= kFirstSpecialRegister && shader->flags & ztSHADER_FLAG_HW_REGISTERS) return;
    // The count is one more than the highest temp seen, and this call never lowers it. Temp 7
    // makes it at least 8.
    shader->tempRegCount = std::max(shader->tempRegCount, temp + 1);
}

// The new temp is to be the second element of an array that was declared before.
static void warnOfShortArray(const ztSHADER* shader, uint32_t newTemp) {
    // Shared by both cases below, as variables and outputs differ in type but report the same
    // thing.
    const auto warn = [&](const auto* array, uint32_t count) {
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the %s shader takes 1 of the %u temps that its array '%s' needs",
                 sl::stageName(shader), count, sl::shownName(array));
    };
    // Only the last variable is looked at, as it is the one whose temps would come right before
    // the new one. The 64-bit subtraction gives -1 for a shader without variables, and at() then
    // finds nothing; in 32 bits it would wrap.
    const ztVARIABLE* last = variablesOf(shader).at(int64_t{shader->variableCount} - 1);
    // An array of 4 at temp 10 needs 10 to 13. If the next temp handed out is 11, only one was
    // taken for the array, and 11 would serve two purposes.
    if (last && last->arrayLength > 1 && newTemp == last->tempIndex + 1 &&
        sl::tempRangeOf(last).holds(newTemp))
        warn(last, sl::tempRangeOf(last).size());
    // ztSHADER_AddOutputIndexed may still give the new one to the second element of an output, so
    // only the temp behind it tells.
    const ztOUTPUT* element = outputsOf(shader).at(int64_t{shader->outputCount} - 1);
    // With the output's elements at temp 10, a new temp 12 shows that 11 has gone to something
    // else. Elements 0 and 1 are too early to tell, so the last output must be at least element 2.
    if (!element || element->arrayIndex < 2 || newTemp != element->tempIndex + 2) return;
    // Goes back from the last element to element 1: if element 3 is output 7, element 1 is output
    // 7 - 3 + 1 = 5. If both still have the same temp, the elements were not given temps of their
    // own. Types of several rows are left out.
    const ztOUTPUT* second =
        outputsOf(shader).at(int64_t{element->index} - element->arrayIndex + 1);
    if (second && second->tempIndex == element->tempIndex && sl::typeInfoOf(element).rows == 1)
        warn(element, sl::registerCountOf(element));
}

// Returns the first of `count` temps in a row. A result of 0 means failure, which is unambiguous
// because newTemps() starts at 1. Too small a count draws a warning, but exactly that many temps
// are still taken.
uint32_t ztSHADER_NewTempRegs(ztSHADER* shader, uint32_t count, uint32_t type) {
    if (failed(checkAlive(shader))) return 0;
    // What lies in the temps behind would overwrite the other columns, or all of it.
    const ztSHADER_TYPE_INFO& info = sl::typeInfo(type);
    // A matrix of 4 float rows that gets 1 temp is reported. A count of 0 is reported for each
    // type that has rows. Types of other categories may have fewer temps than rows.
    if (count < info.rows && (!count || info.category == ztCATEGORY_FLOAT))
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the %s shader takes %u of the %u temps that a %s needs", sl::stageName(shader),
                 count, info.rows, info.name);
    const uint32_t first = sl::newTemps(shader, count);
    // Can only be judged afterwards, since it depends on which number the new temp got.
    warnOfShortArray(shader, first);
    return first;
}

uint32_t sl::newTemps(ztSHADER* shader, uint32_t count) {
    // With one more than operands can name, a link refuses the shader.
    count = std::min(count, sl::kMostTemps + 1);
    // Temp 0 is never handed out, even by a shader that has used none so far.
    uint32_t first = std::max(shader->tempRegCount, 1u);
    // A range may end right below the special registers but not reach into them. From 125, three
    // temps are 125 to 127 and 125 + 3 = 128 passes. From 126 the end would be 129, so the range
    // begins at 140 instead, and the numbers between stay unused.
    if (ztSHADER_IsRegisterAllocated(shader) && first < kSpecialRegisterEnd &&
        first + count > kFirstSpecialRegister)
        first = kSpecialRegisterEnd;
    const uint32_t end = std::min(first + count, sl::kMostTemps + 1);
    shader->tempRegCount = end;
    // lastTemp is the last temp itself, not the one behind it, hence the 1 less. A function and a
    // kernel that are open at the same time both take note.
    if (shader->currentFunction) shader->currentFunction->lastTemp = end - 1;
    if (shader->currentKernelFunction) shader->currentKernelFunction->function.lastTemp = end - 1;
    return first;
}

// Adds exactly `count` slots, without rounding to steps as reserveCode() does. The sum is made in
// 64 bits, so a large count cannot wrap into a smaller array.
ztSTATUS ztSHADER_ExpandCode(ztSHADER* shader, uint32_t count) {
    return sl::resizeArray(shader->code, shader->codeCount, shader->codeCount,
                           uint64_t{shader->codeCount} + count);
}

// Moves on whatever the state is: called with nothing open, it leaves a slot behind unwritten. The
// slot it returns may lie behind the end of the code, which grows only when something is written
// there.
uint32_t ztSHADER_NextInstruction(ztSHADER* shader) {
    shader->instructionState = ztBUILD_NOTHING;
    return ++shader->lastInstruction;
}

// ---------------------------------------------------------------- opcodes

ztSTATUS ztSHADER_AddOpcodeConditionIndexed(ztSHADER* shader, uint32_t opcode, uint32_t condition,
                                            uint32_t temp, uint32_t enable, uint32_t indexMode,
                                            uint32_t indexReg, uint32_t format, uint32_t precision,
                                            uint32_t srcLoc) {
    // The full form for opcodes whose target is a temp; the shorter ones below fill in defaults
    // and end here. All arguments are checked before open() touches the code, so a refused call
    // changes no instruction.
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkCondition(condition));
    TZC_TRY(checkFormat(format));
    TZC_TRY(checkPrecision(precision));
    TZC_TRY(checkEnable(shader, opcode, enable));
    // With no component enabled nothing is written, and the temp may then be any number, such as
    // ztNO_TEMP.
    if (enable) TZC_TRY(checkTemp(shader, temp));
    TZC_TRY(checkIndex(indexMode, indexReg));
    if (indexReg && !indexMode) warnOfNoMode(indexReg);
    // Here the number would be taken for a temp, and no label would learn of the jump.
    if (namesLabel(opcode))
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "%s in the %s shader has no label, which ztSHADER_AddOpcodeConditional "
                          "takes",
                          sl::opcodeInfo(opcode).name, sl::stageName(shader));
    sl::Target target = sl::target(temp, enable, format, precision).when(condition);
    target.indexMode = indexMode;
    target.indexReg = indexReg;
    TZC_TRY(open(shader, opcode, target, srcLoc));
    // Counted only after open() has accepted the opcode, so that a refused call does not raise
    // tempRegCount.
    ztSHADER_UpdateTempCount(shader, temp);
    ztSHADER_UpdateTempCount(shader, target.indexReg);
    return ztSTATUS_OK;
}
// A second name for the same call, which takes a precision already.
ztSTATUS ztSHADER_AddOpcodeConditionIndexedWithPrecision(ztSHADER* shader, uint32_t opcode,
                                                         uint32_t condition, uint32_t temp,
                                                         uint32_t enable, uint32_t indexMode,
                                                         uint32_t indexReg, uint32_t format,
                                                         uint32_t precision, uint32_t srcLoc) {
    return ztSHADER_AddOpcodeConditionIndexed(shader, opcode, condition, temp, enable, indexMode,
                                              indexReg, format, precision, srcLoc);
}
// The same without a condition: the instruction is always carried out.
ztSTATUS ztSHADER_AddOpcodeIndexed(ztSHADER* shader, uint32_t opcode, uint32_t temp,
                                   uint32_t enable, uint32_t indexMode, uint32_t indexReg,
                                   uint32_t format, uint32_t precision, uint32_t srcLoc) {
    return ztSHADER_AddOpcodeConditionIndexed(shader, opcode, ztSL_ALWAYS, temp, enable, indexMode,
                                              indexReg, format, precision, srcLoc);
}
// Likewise a second name, here for ztSHADER_AddOpcodeIndexed.
ztSTATUS ztSHADER_AddOpcodeIndexedWithPrecision(ztSHADER* shader, uint32_t opcode, uint32_t temp,
                                                uint32_t enable, uint32_t indexMode,
                                                uint32_t indexReg, uint32_t format,
                                                uint32_t precision, uint32_t srcLoc) {
    return ztSHADER_AddOpcodeIndexed(shader, opcode, temp, enable, indexMode, indexReg, format,
                                     precision, srcLoc);
}
// With a condition but without an index for the target. The index register is 0, so no warning
// about a missing mode can arise.
ztSTATUS ztSHADER_AddOpcode2(ztSHADER* shader, uint32_t opcode, uint32_t condition, uint32_t temp,
                             uint32_t enable, uint32_t format, uint32_t precision,
                             uint32_t srcLoc) {
    return ztSHADER_AddOpcodeConditionIndexed(shader, opcode, condition, temp, enable,
                                              ztSL_NOT_INDEXED, /*indexReg=*/0, format, precision,
                                              srcLoc);
}
// The plain form, with neither condition nor index.
ztSTATUS ztSHADER_AddOpcode(ztSHADER* shader, uint32_t opcode, uint32_t temp, uint32_t enable,
                            uint32_t format, uint32_t precision, uint32_t srcLoc) {
    return ztSHADER_AddOpcode2(shader, opcode, ztSL_ALWAYS, temp, enable, format, precision,
                               srcLoc);
}

// Once packed, a label in front of the function names its first instruction, as one within it
// would. But to this one main jumps as well: it is that of main's end.
static void warnOfLabelInFront(const ztSHADER* shader, uint32_t id) {
    const ztFUNCTION* function = shader->currentFunction;
    ztLABEL* label;
    // Only a label that stands exactly at the function's first instruction can be mistaken for one
    // within it. The function's own label stands there by right, and is let through.
    if (!function || !ztSHADER_FindLabel(shader, id, &label) ||
        label->defined != function->codeStart || sl::isFunctionLabel(id))
        return;
    // Users in front of codeStart are jumps from earlier code. If the function begins at 20 and
    // label 7 is defined there, a jump at 12 shows that label 7 closes the code before. The jump
    // just recorded is in this list too, but lies within the function and so does not count.
    for (const ztLABEL_USER* user : Chain(label->users))
        if (user->index < function->codeStart) {
            TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                     "a jump in the function '%s' of the %s shader goes to label %u, which stands "
                     "in front of the function, and so begins it again: a RET leaves it",
                     function->name, sl::stageName(shader), id);
            // One such jump is proof enough, and more would only repeat the warning.
            return;
        }
}

// The common part of the conditional forms. `target` is a label's number, an instruction's index
// or whatever else the opcode takes there; `name` matters only for JMP and CALL.
static ztSTATUS openConditional(ztSHADER* shader, uint32_t opcode, uint32_t condition,
                                uint32_t format, uint32_t enable, uint32_t target, uint32_t srcLoc,
                                TargetName name = TargetName::Label) {
    // All that can fail comes before the instruction is touched.
    TZC_TRY(checkNotDestroyed(shader));
    TZC_TRY(checkCondition(condition));
    TZC_TRY(checkFormat(format));
    TZC_TRY(checkEnable(shader, opcode, enable));
    if (opcode == ztSL_JMP && sl::isFunctionLabel(target))
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "JMP in the %s shader goes to a function, which only CALL does",
                          sl::stageName(shader));
    ztSL_INSTRUCTION* slot;
    // The slot itself is not needed yet, but making it now means that open() cannot run out of
    // memory later. Otherwise the label could list a user that was never written.
    TZC_TRY(slotAt(shader, nextIndex(shader), &slot));
    if (namesLabel(opcode) && name == TargetName::Label) {
        // nextIndex() is where open() will put the instruction, as nothing in between changes
        // lastInstruction or the state. A CALL that names an instruction skips this, because its
        // number is no label's.
        TZC_TRY(sl::addLabelUser(shader, target, nextIndex(shader)));
        warnOfLabelInFront(shader, target);
    }
    // The target goes where other instructions have their temp. It is not passed to
    // ztSHADER_UpdateTempCount(), or label numbers would count as temps.
    return open(shader, opcode,
                sl::target(target, enable, format, ztPRECISION_DEFAULT).when(condition), srcLoc);
}

ztSTATUS ztSHADER_AddOpcodeConditionalFormattedEnable(ztSHADER* shader, uint32_t opcode,
                                                      uint32_t condition, uint32_t format,
                                                      uint32_t enable, uint32_t target,
                                                      uint32_t srcLoc) {
    TZC_TRY(checkAlive(shader));
    // A call may name a function that has code by its first instruction, in place of its label. The
    // front end may have a label of the same number, which is another matter.
    ztFUNCTION* callee;
    // Functions are searched only for a CALL. Whether one begins at that index is all that
    // matters, and `callee` is not used further.
    const bool namesInstruction =
        opcode == ztSL_CALL && _ztSHADER_FindFunctionByHeadIndex(shader, target, &callee);
    // Instruction keeps openConditional() from entering the number in the users of a label that
    // happens to have it.
    return openConditional(shader, opcode, condition, format, enable, target, srcLoc,
                           namesInstruction ? TargetName::Instruction : TargetName::Label);
}
// Without components to enable. Unlike the form above, it takes the target of a CALL for a label
// in any case, and does not look for a function that begins there.
ztSTATUS ztSHADER_AddOpcodeConditionalFormatted(ztSHADER* shader, uint32_t opcode,
                                                uint32_t condition, uint32_t format,
                                                uint32_t target, uint32_t srcLoc) {
    TZC_TRY(checkAlive(shader));
    return openConditional(shader, opcode, condition, format, ztSL_ENABLE_NONE, target, srcLoc);
}
// The shortest form, for jumps that compare floats or do not care about the format.
ztSTATUS ztSHADER_AddOpcodeConditional(ztSHADER* shader, uint32_t opcode, uint32_t condition,
                                       uint32_t target, uint32_t srcLoc) {
    TZC_TRY(checkAlive(shader));
    return openConditional(shader, opcode, condition, ztSL_FLOAT, ztSL_ENABLE_NONE, target, srcLoc);
}

// ---------------------------------------------------------------- sources

ztSTATUS ztSHADER_AddSourceIndexed(ztSHADER* shader, uint32_t kind, uint32_t index,
                                   uint32_t swizzle, uint32_t indexMode, uint32_t indexReg,
                                   uint32_t format, uint32_t precision) {
    // The form for a bare kind and number, behind which no record is looked up. So it neither
    // checks that an input, output or uniform of that number exists nor marks a uniform as read;
    // the calls that take records do.
    TZC_TRY(checkAlive(shader));
    if (kind >= ztSL_KIND_COUNT)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "%u is no ztSL_KIND", kind);
    // Other kinds have numbers of their own, to which the limit for temps does not apply.
    if (kind == ztSL_KIND_TEMP) TZC_TRY(checkTemp(shader, index));
    TZC_TRY(checkIndex(indexMode, indexReg));
    TZC_TRY(checkReading(swizzle, format));
    TZC_TRY(checkPrecision(precision));
    // For a constant, index and indexReg are the two halves of its value. They must be judged
    // together with the format, and are not counted as temps.
    if (kind == ztSL_KIND_CONSTANT)
        TZC_TRY(checkConstant(shader, index, indexReg, format));
    else
        ztSHADER_UpdateTempCount(shader, index);  // a uniform's number too: spare temps do no harm
    const Source source = sl::makeSource(kind, index, swizzle, format, precision);
    // withIndex() serves constants as well: it puts the high half where the index register would
    // be. The float 1.0 comes as index 0 and indexReg 0x3F80, without a mode.
    return addSource(shader, withIndex(shader, source, indexMode, indexReg));
}
// A second name for the call above.
ztSTATUS ztSHADER_AddSourceIndexedWithPrecision(ztSHADER* shader, uint32_t kind, uint32_t index,
                                                uint32_t swizzle, uint32_t indexMode,
                                                uint32_t indexReg, uint32_t format,
                                                uint32_t precision) {
    return ztSHADER_AddSourceIndexed(shader, kind, index, swizzle, indexMode, indexReg, format,
                                     precision);
}
// Without an index there is no high half either. So a constant can be an integer up to 65535 here,
// but of the floats only 0 passes.
ztSTATUS ztSHADER_AddSource(ztSHADER* shader, uint32_t kind, uint32_t index, uint32_t swizzle,
                            uint32_t format, uint32_t precision) {
    return ztSHADER_AddSourceIndexed(shader, kind, index, swizzle, ztSL_NOT_INDEXED, /*indexReg=*/0,
                                     format, precision);
}

// The full form for inputs; the four below fill in the precision, format or index.
ztSTATUS ztSHADER_AddSourceAttributeIndexedFormattedWithPrecision(
    ztSHADER* shader, const ztATTRIBUTE* attribute, uint32_t swizzle, uint32_t offset,
    uint32_t indexMode, uint32_t indexReg, uint32_t format, uint32_t precision) {
    TZC_TRY(checkAlive(shader));
    // Must come first, as the lines below read the attribute's index.
    TZC_TRY(checkGiven(shader, attribute));
    TZC_TRY(checkReading(swizzle, format));
    TZC_TRY(checkOwner(shader, attribute, attributesOf(shader).at(attribute->index)));
    // Only a constant offset can be compared with the size of the input. With an index, the
    // register that is reached is not known until the code runs.
    if (indexMode == ztSL_NOT_INDEXED) TZC_TRY(checkOffset(shader, attribute, offset));
    const Source source =
        sl::makeSource(ztSL_KIND_ATTRIBUTE, attribute->index, swizzle, format, precision);
    return addRecordSource(shader, source, offset, indexMode, indexReg);
}
ztSTATUS ztSHADER_AddSourceAttributeIndexedFormatted(ztSHADER* shader, const ztATTRIBUTE* attribute,
                                                     uint32_t swizzle, uint32_t offset,
                                                     uint32_t indexMode, uint32_t indexReg,
                                                     uint32_t format) {
    // Checked here as well, because the attribute's precision is read below while the arguments
    // are put together, before the full form makes its own check.
    TZC_TRY(checkAlive(shader));
    // Takes the precision from the input's declaration. A null input gets a default instead of
    // being read, and is then refused with a proper message by the full form.
    return ztSHADER_AddSourceAttributeIndexedFormattedWithPrecision(
        shader, attribute, swizzle, offset, indexMode, indexReg, format,
        attribute ? attribute->precision : uint32_t{ztPRECISION_DEFAULT});
}
// Reads as float, whatever the type of the input is. Callers with integers have to use a form that
// takes the format.
ztSTATUS ztSHADER_AddSourceAttributeIndexed(ztSHADER* shader, const ztATTRIBUTE* attribute,
                                            uint32_t swizzle, uint32_t offset, uint32_t indexMode,
                                            uint32_t indexReg) {
    return ztSHADER_AddSourceAttributeIndexedFormatted(shader, attribute, swizzle, offset,
                                                       indexMode, indexReg, ztSL_FLOAT);
}
// Without an index, so the whole offset is constant and is checked against the size of the input.
ztSTATUS ztSHADER_AddSourceAttributeFormatted(ztSHADER* shader, const ztATTRIBUTE* attribute,
                                              uint32_t swizzle, uint32_t offset, uint32_t format) {
    return ztSHADER_AddSourceAttributeIndexedFormatted(shader, attribute, swizzle, offset,
                                                       ztSL_NOT_INDEXED, /*indexReg=*/0, format);
}
ztSTATUS ztSHADER_AddSourceAttribute(ztSHADER* shader, const ztATTRIBUTE* attribute,
                                     uint32_t swizzle, uint32_t offset) {
    return ztSHADER_AddSourceAttributeFormatted(shader, attribute, swizzle, offset, ztSL_FLOAT);
}

ztSTATUS ztSHADER_AddSourceOutputIndexedFormattedWithPrecision(
    ztSHADER* shader, const ztOUTPUT* output, uint32_t swizzle, uint32_t offset, uint32_t indexMode,
    uint32_t indexReg, uint32_t format, uint32_t precision) {
    // The same steps as for an input, but against the shader's outputs. The null check again has
    // to come before output->index is read.
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkGiven(shader, output));
    TZC_TRY(checkReading(swizzle, format));
    TZC_TRY(checkOwner(shader, output, outputsOf(shader).at(output->index)));
    if (indexMode == ztSL_NOT_INDEXED) TZC_TRY(checkOffset(shader, output, offset));
    const Source source =
        sl::makeSource(ztSL_KIND_OUTPUT, output->index, swizzle, format, precision);
    return addRecordSource(shader, source, offset, indexMode, indexReg);
}

ztSTATUS ztSHADER_AddSourceUniformIndexedFormattedWithPrecision(
    ztSHADER* shader, ztUNIFORM* uniform, uint32_t swizzle, uint32_t offset, uint32_t indexMode,
    uint32_t frontEndBits, uint32_t indexReg, uint32_t format, uint32_t precision) {
    // The full form for uniforms. It differs from that for inputs in whom it asks for the owner,
    // in the bits of the front end, and in marking the uniform as read.
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkGiven(shader, uniform));
    TZC_TRY(checkReading(swizzle, format));
    // Accepts arguments of the kernel that is being built as well as uniforms of the shader
    // itself.
    TZC_TRY(checkUniformOwner(shader, uniform));
    if (indexMode == ztSL_NOT_INDEXED) TZC_TRY(checkOffset(shader, uniform, offset));
    Source source = sl::makeSource(ztSL_KIND_UNIFORM, uniform->index, swizzle, format, precision);
    // Passed on with the source as they are; nothing here checks or uses them.
    source.frontEndBits = frontEndBits;
    TZC_TRY(addRecordSource(shader, source, offset, indexMode, indexReg));
    // Marked only once the source is in the code, so that a refused one does not make the uniform
    // look used. The index mode decides which flag is set, and a constant offset still counts as a
    // direct read.
    noteRead(uniform, indexMode != ztSL_NOT_INDEXED);
    return ztSTATUS_OK;
}
ztSTATUS ztSHADER_AddSourceUniformIndexedFormatted(ztSHADER* shader, ztUNIFORM* uniform,
                                                   uint32_t swizzle, uint32_t offset,
                                                   uint32_t indexMode, uint32_t indexReg,
                                                   uint32_t format) {
    TZC_TRY(checkAlive(shader));
    // As with inputs, null gets a default precision here and is refused in the full form. The bits
    // of the front end are 0.
    return ztSHADER_AddSourceUniformIndexedFormattedWithPrecision(
        shader, uniform, swizzle, offset, indexMode, /*frontEndBits=*/0, indexReg, format,
        uniform ? uniform->precision : uint32_t{ztPRECISION_DEFAULT});
}
// Reads as float. A uniform of another type needs the form that takes a format.
ztSTATUS ztSHADER_AddSourceUniformIndexed(ztSHADER* shader, ztUNIFORM* uniform, uint32_t swizzle,
                                          uint32_t offset, uint32_t indexMode, uint32_t indexReg) {
    return ztSHADER_AddSourceUniformIndexedFormatted(shader, uniform, swizzle, offset, indexMode,
                                                     indexReg, ztSL_FLOAT);
}
// Without an index; the offset alone chooses the register.
ztSTATUS ztSHADER_AddSourceUniformFormatted(ztSHADER* shader, ztUNIFORM* uniform, uint32_t swizzle,
                                            uint32_t offset, uint32_t format) {
    return ztSHADER_AddSourceUniformIndexedFormatted(shader, uniform, swizzle, offset,
                                                     ztSL_NOT_INDEXED, /*indexReg=*/0, format);
}
// Neither index nor format: reads a float at a constant offset.
ztSTATUS ztSHADER_AddSourceUniform(ztSHADER* shader, ztUNIFORM* uniform, uint32_t swizzle,
                                   uint32_t offset) {
    return ztSHADER_AddSourceUniformFormatted(shader, uniform, swizzle, offset, ztSL_FLOAT);
}

ztSTATUS ztSHADER_AddSourceSamplerIndexedFormattedWithPrecision(ztSHADER* shader, uint32_t swizzle,
                                                                uint32_t indexMode,
                                                                uint32_t indexReg, uint32_t format,
                                                                uint32_t precision) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkIndex(indexMode, indexReg));
    TZC_TRY(checkReading(swizzle, format));
    // The number is fixed at 0 and there is no record, so there is no owner or offset to check.
    // The caller chooses only the index, the swizzle, the format and the precision.
    const Source source =
        withIndex(shader, sl::makeSource(ztSL_KIND_SAMPLER, 0, swizzle, format, precision),
                  indexMode, indexReg);
    // Stricter than addSource(), which would also take a sampler as the second source. It covers
    // the case with no open instruction too.
    if (shader->instructionState != ztBUILD_OPCODE)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "a sampler in the %s shader is not the first source of an instruction",
                          sl::stageName(shader));
    // The state was checked above, so addSource() cannot refuse the sampler any more, and the flag
    // is not set for nothing.
    if (shader->currentFunction) shader->currentFunction->flags |= ztFUNCTION_FLAG_USES_SAMPLER;
    return addSource(shader, source);
}
// Fills in the default precision.
ztSTATUS ztSHADER_AddSourceSamplerIndexedFormatted(ztSHADER* shader, uint32_t swizzle,
                                                   uint32_t indexMode, uint32_t indexReg,
                                                   uint32_t format) {
    return ztSHADER_AddSourceSamplerIndexedFormattedWithPrecision(
        shader, swizzle, indexMode, indexReg, format, ztPRECISION_DEFAULT);
}
// Fills in float as the format as well.
ztSTATUS ztSHADER_AddSourceSamplerIndexed(ztSHADER* shader, uint32_t swizzle, uint32_t indexMode,
                                          uint32_t indexReg) {
    return ztSHADER_AddSourceSamplerIndexedFormatted(shader, swizzle, indexMode, indexReg,
                                                     ztSL_FLOAT);
}

ztSTATUS ztSHADER_AddSourceConstantFormattedWithPrecision(ztSHADER* shader, const void* value,
                                                          uint32_t format, uint32_t precision) {
    TZC_TRY(checkAlive(shader));
    // Has to be caught here, as the value is read through the pointer below.
    if (!value)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "a constant of the %s shader has no value",
                          sl::stageName(shader));
    TZC_TRY(checkFormat(format));
    // Starts from zero because shorter formats fill only 32 of the 64 bits, and the rest would
    // otherwise be left over from the stack.
    uint64_t bits = 0;
    // The caller's value must have 8 bytes for the long formats and 4 for all others, those of 16
    // bits included. Copying bytes also works for a value of any type and alignment.
    std::memcpy(&bits, value, sl::isLong(format) ? sizeof(uint64_t) : sizeof(uint32_t));
    return addSource(shader, sl::constant(bits, format, precision));
}
// The usual way for a whole value: it is split into its halves further down, so the limits of
// checkConstant() do not apply.
ztSTATUS ztSHADER_AddSourceConstantFormatted(ztSHADER* shader, const void* value, uint32_t format) {
    return ztSHADER_AddSourceConstantFormattedWithPrecision(shader, value, format,
                                                            ztPRECISION_DEFAULT);
}
// The address of the parameter is enough, since the value is copied before the call returns.
ztSTATUS ztSHADER_AddSourceConstant(ztSHADER* shader, float value) {
    return ztSHADER_AddSourceConstantFormatted(shader, &value, ztSL_FLOAT);
}

// ---------------------------------------------------------------- rounding and the like

ztSTATUS ztSHADER_AddRoundingMode(ztSHADER* shader, uint32_t rounding) {
    TZC_TRY(checkAlive(shader));
    // ztSL_ROUND_RTN is the last mode that is accepted.
    if (rounding > ztSL_ROUND_RTN)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "%u is no ztSL_ROUNDING", rounding);
    ztSL_INSTRUCTION* inst;
    // May grow the code, because the mode can be given for an instruction that has no opcode yet.
    // It then waits in the slot until open() writes the rest around it.
    TZC_TRY(modifiedInstruction(shader, &inst));
    inst->rounding = rounding;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_AddSaturation(ztSHADER* shader, uint32_t saturate) {
    TZC_TRY(checkAlive(shader));
    ztSL_INSTRUCTION* inst;
    TZC_TRY(modifiedInstruction(shader, &inst));
    // Any value but 0 switches it on. Reduced to 0 or 1 first, a 2 cannot lose its only set bit in
    // a narrow field.
    inst->saturate = saturate != 0;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_UpdateResOpType(ztSHADER* shader, uint32_t type) {
    TZC_TRY(checkAlive(shader));
    ztSL_INSTRUCTION* inst;
    // Goes back to the instruction that was written last, even if its second source has closed it.
    // Rounding and saturation would go to the next one in that case.
    TZC_TRY(latestInstruction(shader, &inst));
    inst->resOpType = type;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_UpdateTargetPacked(ztSHADER* shader, uint32_t count) {
    TZC_TRY(checkAlive(shader));
    ztSL_INSTRUCTION* inst;
    TZC_TRY(latestInstruction(shader, &inst));
    // Stored without a check. The next opcode brings a new target and so replaces this; set it
    // after the opcode it belongs to.
    inst->target.packedCount = count;
    return ztSTATUS_OK;
}

// For source 1, call this before the second source is added. After that lastInstruction is already
// the next slot, and the count would land in an instruction that is yet to come.
ztSTATUS ztSHADER_UpdateSourcePacked(ztSHADER* shader, uint32_t source, uint32_t count) {
    TZC_TRY(checkAlive(shader));
    // Sources are counted from 1 here, and 0 would reach in front of the array below.
    if (source != 1 && source != 2)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "an instruction has no source %u", source);
    ztSL_INSTRUCTION* inst;
    // The first source leaves its instruction open, and the second has closed it.
    TZC_TRY(source == 1 ? slotAt(shader, shader->lastInstruction, &inst)
                        : latestInstruction(shader, &inst));
    // Source 1 is element 0 and source 2 is element 1. Adding the source stores it as a whole, so
    // the count has to be set after it.
    inst->source[source - 1].packedCount = count;
    return ztSTATUS_OK;
}
