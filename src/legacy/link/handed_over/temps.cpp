// The notes on what the code does with each temp. The header explains with examples when a read
// comes too early.
#include "legacy/link/handed_over/temps.h"

#include "legacy/link/handed_over/textures.h"

namespace tzc::tree {

// ---------------------------------------------------------------- the walk over the code

namespace {

// The components of a source that the result surely depends on. Kernels copy what has no value
// yet, and read packed vectors in several ways.
uint32_t neededBy(const Inst& inst, const sl::TempUse& use) {
    if (inst.opcode == ztSL_MOV || inst.target.condition || inst.target.packedCount ||
        inst.source[0].packedCount || inst.source[1].packedCount)
        return 0;
    if (use.place == sl::Place::Source0 && takesAddress(inst))
        return 1u << sl::componentAt(inst.source[0].swizzle, 0);
    const bool isSource = use.place == sl::Place::Source0 || use.place == sl::Place::Source1;
    return isSource && sl::hasFlag(inst, sl::kPerComponent) ? use.components : 0;
}

// An access to a flat image reads two components, whatever its swizzle names.
uint32_t componentsTaken(const ztSHADER* shader, const Inst& inst, const sl::TempUse& use) {
    if (use.place != sl::Place::Source1) return use.components;
    if (sl::hasFlag(inst, sl::kTextureLoad))
        return sl::componentsRead(inst.source[1].swizzle, positionsTaken(shader, inst));
    const bool isFlat = inst.opcode == ztSL_IMAGE_RD || inst.opcode == ztSL_IMAGE_WR ||
                        inst.opcode == ztSL_IMAGE_ADDR;
    if (!isFlat) return use.components;
    return sl::componentsRead(inst.source[1].swizzle, ztSL_ENABLE_XY);
}

}  // namespace

void Temps::note(const Inst& inst) {
    if (inst.opcode == ztSL_CALL) noteCall(inst);
    const uint32_t index = indexOf(shader_, inst);
    const ztKERNEL_FUNCTION* kernel = shader_->currentKernelFunction;
    isInKernel_ =
        shader_->type == ztSHADER_TYPE_CL && kernel && sl::holds(&kernel->function, index);
    numbers_.begin(inst);
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        const uint32_t first = use.temp + use.offset;
        sl::TempRange temps = {first, first + use.count};
        if (use.isIndexed) {
            temps = arrayAround(first, inst);
            if (!use.isWritten()) continue;  // nobody knows which of them it reads
            mayAllBeWritten_ |= !temps.size();
        }
        if (temps.first >= notes_.size()) {
            if (use.isWritten())
                writtenBehind_ = first;
            else
                readBehind_ = first;
        }
        for (uint32_t temp = temps.first; temp < std::min(temps.end, notes_.size()); ++temp) {
            if (use.isRead()) noteRead(inst, use, notes_[temp]);
            if (use.isWritten()) noteWrite(inst, use, notes_[temp]);
        }
    }
}

// The temps behind it are none of the variable's, whatever the index says.
void Temps::warnOfSingleElement(const Inst& inst, uint32_t temp) {
    const ztVARIABLE* variable = variablesOf(shader_).find(
        [&](const ztVARIABLE* variable) { return sl::tempRangeOf(variable).holds(temp); });
    if (variable && variable->arrayDimCount <= 0)
        TZC_WARN_ONCE(handed_, Doubt::kIndex,
                      "%s in the %s shader has an index behind temp %u, and its variable '%s' has "
                      "one element: ztSHADER_AddVariableEx makes arrays of one",
                      nameOf(inst), sl::stageName(shader_), temp, sl::shownName(variable));
}

// The temps that an index behind this one can reach. Without an array it would reach whatever lies
// behind, and there are none.
sl::TempRange Temps::arrayAround(uint32_t temp, const Inst& inst) {
    if (!lastArray_.holds(temp)) {
        lastArray_ = sl::indexingRangeAt(shader_, temp);
        if (lastArray_.size() == 1) warnOfSingleElement(inst, temp);
    }
    if (!lastArray_.size())
        TZC_WARN_ONCE(handed_, Doubt::kIndex,
                      "%s in the %s shader has an index behind temp %u, which is in no variable "
                      "with elements and no array of outputs",
                      nameOf(inst), sl::stageName(shader_), temp);
    else if (lastArray_.end > notes_.size())
        TZC_WARN_ONCE(handed_, Doubt::kIndex,
                      "%s in the %s shader has an index behind temp %u, whose variable goes on to "
                      "temp %u: the shader has %u",
                      nameOf(inst), sl::stageName(shader_), temp, lastArray_.end - 1,
                      notes_.size());
    return lastArray_;
}

bool Temps::writesOutput(const Inst& inst) const {
    return outputsOf(shader_).find(
        [&](const ztOUTPUT* output) { return output->tempIndex == inst.target.index; });
}

void Temps::noteRead(const Inst& inst, const sl::TempUse& use, TempNotes& notes) {
    const uint32_t components = componentsTaken(shader_, inst, use);
    // A copy to no output may be in vain, such as that of a variable that a function will only
    // write, and an ATTR_ST names an output of its vertex. So neither counts as an early read.
    if (!use.isWritten() &&
        (inst.opcode != ztSL_MOV || (components & ~notes.written && writesOutput(inst))))
        noteEarlyRead(inst, components, notes);
    if (isInKernel_) notes.inKernel |= neededBy(inst, use);
    notes.read |= components;
    numbers_.noteRead(use.place, components, notes.numbers);
    const bool isTest = use.place == sl::Place::Source0 &&
                        inst.source[1].kind == ztSL_KIND_CONSTANT && compares(inst);
    const bool isVertex = use.place == sl::Place::Source1 && inst.opcode == ztSL_ATTR_LD;
    if (!isTest && !isVertex) return;
    const Inst* maker = numbers_.makerOf(components, notes.numbers);
    if (maker && isTest) warnOfTestedMask(handed_, inst, *maker);
    if (maker && isVertex) warnOfMissingVertex(handed_, inst, *maker);
}

void Temps::noteWrite(const Inst& inst, const sl::TempUse& use, TempNotes& notes) {
    const uint32_t index = indexOf(shader_, inst);
    uint32_t written = use.components;
    if (notes.isResult && notes.early.components)
        written &= ~resultsIn(static_cast<uint32_t>(&notes - notes_.begin()), index);
    if (!isCalledTooLate(index, notes.early)) notes.early.noteWriter(index, written);
    // Packed values are read as others are, too.
    notes.written |= inst.target.packedCount ? +ztSL_ENABLE_XYZW : use.components;
    numbers_.noteWrite(use, notes.numbers);
}

// ---------------------------------------------------------------- what is read too early

// Only the first such read counts.
void Temps::noteEarlyRead(const Inst& inst, uint32_t components, TempNotes& notes) const {
    const uint8_t unwritten = components & ~(notes.written | notes.returned);
    if (!unwritten || notes.early.components) return;
    notes.early.components = unwritten;
    notes.early.start = indexOf(shader_, inst);
    notes.early.end = endOfStretch(notes.early.start);
}

namespace {

struct Body {
    uint32_t start, end;
};

// The code of the function that holds the instruction. That of main ends where the next function
// begins. It may start behind other functions, and then counts from 0 all the same: no jump leads
// out of those.
Body bodyAround(const ztSHADER* shader, uint32_t index) {
    Body body = {0, static_cast<uint32_t>(codeOf(shader).size())};
    for (const ztFUNCTION* routine : routinesOf(shader)) {
        if (sl::holds(routine, index))
            body = {routine->codeStart, std::min(body.end, sl::bodyEndOf(routine))};
        else if (routine->codeStart > index)
            body.end = std::min(body.end, routine->codeStart);
    }
    return body;
}

}  // namespace

// Where the stretch of an instruction ends: nothing from the instruction up to there can run before
// it has. Most often that is the end of its function, even in a loop. But the loop may first pass
// the instruction by:
//
//     again:  JMP.Z on, t3.x
//             ADD t1, t1, t2      its stretch ends at `on`:
//     on:     MUL t2, t4, t4      this may run first
//             JMP.L again, t3.x, 4.0
//
// 0 when nobody can say. Then no writer counts as too late.
uint32_t Temps::endOfStretch(uint32_t index) const {
    const std::span<const Inst> code = codeOf(shader_);
    const auto [start, end] = bodyAround(shader_, index);
    if (end <= index) return 0;  // in the entry part of a kernel, behind its body
    uint32_t entry = end;        // of those that pass the instruction by
    for (const Inst& inst : code.subspan(start, index - start))
        if (sl::isJump(inst) && inst.target.index > index)
            entry = std::min(entry, inst.target.index);
    // A later call of the function may read what this one writes.
    if (functionsOf(shader_).find(
            [index](const ztFUNCTION* function) { return sl::holds(function, index); }))
        return entry;
    // From there only a loop leads back.
    for (const Inst& inst : code.subspan(entry, end - entry))
        if (sl::isJump(inst) && inst.target.index <= index) return entry;
    return end;
}

// Whether the writer stands in a function behind the stretch, and all calls of that are within:
// then it cannot run before the read has, either.
bool Temps::isCalledTooLate(uint32_t index, const EarlyRead& early) {
    constexpr uint32_t kMostSearches = 16;
    if (!early.components || index < early.end || !early.end) return false;
    const ztFUNCTION* writer = functionsOf(shader_).find(
        [&](const ztFUNCTION* function) { return sl::holds(function, index); });
    if (!writer || sl::holds(writer, early.start) || ++searches_ > kMostSearches) return false;
    bool isCalled = false;
    for (const Inst& inst : codeOf(shader_)) {
        if (inst.opcode != ztSL_CALL || calleeOf(shader_, inst) != writer) continue;
        const uint32_t call = indexOf(shader_, inst);
        if (call < early.start || call >= early.end) return false;
        isCalled = true;
    }
    return isCalled;
}

// The components of a temp that the function around the instruction gives its callers. They have
// them when the CALL is over, wherever the function stands.
uint32_t Temps::resultsIn(uint32_t temp, uint32_t index) const {
    uint32_t results = 0;
    for (const ztFUNCTION* routine : routinesOf(shader_)) {
        if (!sl::holds(routine, index)) continue;
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
            if (argument.temp == temp && argument.qualifier != ztARGUMENT_IN)
                results |= argument.enable;
    }
    return results;
}

// A function reads what its caller gives it. An inout argument may be there for its result alone,
// so it counts as no read.
void Temps::noteCall(const Inst& call) {
    const ztFUNCTION* callee = calleeOf(shader_, call);
    if (!callee) return;
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(callee)) {
        if (argument.temp >= notes_.size()) continue;
        TempNotes& notes = notes_[argument.temp];
        if (argument.qualifier != ztARGUMENT_IN) {
            notes.isResult = true;
            notes.returned |= argument.enable;
            notes.early.noteWriter(indexOf(shader_, call), argument.enable);
            continue;
        }
        if (argument.enable & ~notes.written) notes.early.giveWayTo(indexOf(shader_, call));
        noteEarlyRead(call, argument.enable, notes);
    }
}

// Of variables the driver fills those that are built in.
void Temps::noteOtherWriters() {
    for (const ztFUNCTION* routine : routinesOf(shader_))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
            if (argument.temp < notes_.size()) noteArgument(routine, argument);
    for (const ztVARIABLE* variable : variablesOf(shader_)) {
        if (!sl::isBuiltin(variable)) continue;
        const sl::TempRange temps = sl::tempRangeOf(variable);
        for (uint32_t temp = temps.first; temp < std::min(temps.end, notes_.size()); ++temp) {
            notes_[temp].written = notes_[temp].early.elsewhere = ztSL_ENABLE_XYZW;
            notes_[temp].numbers.writtenAs |= bitOf(Numbers::kAny);
        }
    }
}

// The caller may be missing, or the code of the function. So what an argument declares counts as
// written, and in time but for two cases:
//
//     argument                    who writes it        afterwards
//     in, of a called function    only late writers    too late: warnOfUnwrittenTemp() tells
//     in, of a called function    nobody               written; warnOfUnwrittenArgument() has told
//     out, of a called function   read before calls    too late
//     any other                   anybody or nobody    written in time
void Temps::noteArgument(const ztFUNCTION* routine, const ztFUNCTION_ARGUMENT& argument) {
    TempNotes& notes = notes_[argument.temp];
    const uint8_t declared = argument.enable ? argument.enable : +ztSL_ENABLE_XYZW;
    // Asks what the code has written, so it comes before `written` changes.
    const uint8_t late = notes.writtenTooLate();
    const bool staysLate =
        late && argument.qualifier != ztARGUMENT_INOUT && isCalled(shader_, routine);
    notes.early.elsewhere |= staysLate ? declared & ~late : declared;
    notes.written |= declared;
    // A function may well take the bits of a float, as one that makes a hash.
    notes.numbers.writtenAs |= bitOf(Numbers::kAny);
}

}  // namespace tzc::tree
