// What is read before anything has written it, or is never written: temps, the outputs and
// variables that lie in them, and the arguments of functions. The notes come first, which the
// header explains with examples, and then the warnings.
//
// The notes also say which kinds of numbers a temp holds, of which unconverted.cpp makes its
// warnings. Whether a function does with its arguments what it declares is told by arguments.cpp.
#include "legacy/link/handed_over/temps.h"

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
uint32_t componentsTaken(const Inst& inst, const sl::TempUse& use) {
    if (use.place != sl::Place::Source1) return use.components;
    const bool isFlat = inst.opcode == ztSL_IMAGE_RD || inst.opcode == ztSL_IMAGE_WR ||
                        inst.opcode == ztSL_IMAGE_ADDR;
    if (!isFlat) return use.components;
    return sl::componentsRead(inst.source[1].swizzle, ztSL_ENABLE_XY);
}

// A bit for the kind of numbers that it writes; none for a zero, which is one of all.
uint8_t kindWritten(const ztSHADER* shader, const Inst& inst) {
    const Source source = sl::sourceOf(inst, 0);
    const bool isZero = inst.opcode == ztSL_MOV && source.isConstant() && !source.longBits();
    return isZero ? 0 : bitOf(numbersWritten(shader, inst));
}

}  // namespace

void Temps::note(const Inst& inst) {
    if (inst.opcode == ztSL_CALL) noteCall(inst);
    const uint32_t index = indexOf(shader_, inst);
    const ztKERNEL_FUNCTION* kernel = shader_->currentKernelFunction;
    isInKernel_ =
        shader_->type == ztSHADER_TYPE_CL && kernel && sl::holds(&kernel->function, index);
    const uint8_t kind = kindWritten(shader_, inst);
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        const uint32_t first = use.temp + use.offset;
        sl::TempRange temps = {first, first + use.count};
        if (use.isIndexed) {
            temps = arrayAround(first, inst);
            if (!use.isWritten()) continue;  // nobody knows which of them it reads
            mayAllBeWritten_ |= !temps.size();
        }
        if (temps.first >= notes_.size()) (use.isWritten() ? writtenBehind_ : readBehind_) = first;
        for (uint32_t temp = temps.first; temp < std::min(temps.end, notes_.size()); ++temp) {
            if (use.isRead()) noteRead(inst, use, notes_[temp]);
            if (use.isWritten()) noteWrite(inst, use, kind, notes_[temp]);
        }
    }
    if (sl::isJump(inst) || inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET)
        leapEnd_ = index + 1;
}

// The temps that an index behind this one can reach. Without an array it would reach whatever lies
// behind, and there are none.
sl::TempRange Temps::arrayAround(uint32_t temp, const Inst& inst) {
    if (!lastArray_.holds(temp)) lastArray_ = sl::indexingRangeAt(shader_, temp);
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

void Temps::noteRead(const Inst& inst, const sl::TempUse& use, TempNotes& notes) {
    const uint32_t components = componentsTaken(inst, use);
    // A copy may be in vain, such as that of a variable that a function will only write, and an
    // ATTR_ST names an output of its vertex. So neither counts as an early read.
    if (!use.isWritten() && inst.opcode != ztSL_MOV) noteEarlyRead(inst, components, notes);
    if (isInKernel_) notes.inKernel |= neededBy(inst, use);
    notes.read |= components;
    noteNumbersRead(inst, use.place, components, notes.numbers);
}

void Temps::noteWrite(const Inst& inst, const sl::TempUse& use, uint8_t kind, TempNotes& notes) {
    const uint32_t index = indexOf(shader_, inst);
    if (index >= notes.early.end) notes.early.elsewhere |= use.components;
    // Packed values are read as others are, too.
    notes.written |= inst.target.packedCount ? +ztSL_ENABLE_XYZW : use.components;
    notes.numbers.writtenAs |= kind;
    const uint8_t sureKind = use.isIndexed ? 0 : kind;  // an index may lead to another temp
    notes.numbers.lastWrite = {use.components, sureKind, index + 1};
}

// ---------------------------------------------------------------- what is read too early

// Only the first such read counts.
void Temps::noteEarlyRead(const Inst& inst, uint32_t components, TempNotes& notes) const {
    const uint8_t unwritten = components & ~notes.written;
    if (!unwritten || notes.early.components) return;
    notes.early.components = unwritten;
    notes.early.end = endOfStretch(indexOf(shader_, inst));
}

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
    if (jumpsNameLabels(shader_)) return 0;
    const std::span<const Inst> code = codeOf(shader_);
    uint32_t start = 0, end = code.size();
    for (const ztFUNCTION* routine : routinesOf(shader_)) {
        if (sl::holds(routine, index)) {
            start = routine->codeStart;
            end = std::min(end, sl::bodyEndOf(routine));
        } else if (routine->codeStart > index) {
            end = std::min(end, routine->codeStart);
        }
    }
    if (end <= index) return 0;  // in the entry part of a kernel, behind its body
    uint32_t entry = end;        // of those that pass the instruction by
    for (const Inst& inst : code.subspan(start, index - start))
        if (sl::isJump(inst) && inst.target.index > index)
            entry = std::min(entry, inst.target.index);
    // From there only a loop leads back.
    for (const Inst& inst : code.subspan(entry, end - entry))
        if (sl::isJump(inst) && inst.target.index <= index) return entry;
    return end;
}

// A function reads what its caller gives it. An inout argument may be there for its result alone,
// so it counts as no read.
void Temps::noteCall(const Inst& call) {
    const ztFUNCTION* callee = calleeOf(shader_, call);
    if (!callee) return;
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(callee)) {
        if (argument.temp >= notes_.size()) continue;
        TempNotes& notes = notes_[argument.temp];
        notes.isResult |= argument.qualifier != ztARGUMENT_IN;
        if (argument.qualifier != ztARGUMENT_IN) continue;
        // A read that was noted in front of the caller may be the function's own. The call takes
        // its place, as EarlyRead shows.
        const bool isUnwritten = argument.enable & ~notes.written;
        if (isUnwritten && notes.early.end <= indexOf(shader_, call)) notes.early.components = 0;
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

// The caller may be missing, or the code of the function, so what an argument declares counts as
// written elsewhere. Only an input that its caller writes too late stays so. Of one that no caller
// writes, warnOfUnwrittenArgument() tells.
void Temps::noteArgument(const ztFUNCTION* routine, const ztFUNCTION_ARGUMENT& argument) {
    TempNotes& notes = notes_[argument.temp];
    const uint8_t declared = argument.enable ? argument.enable : +ztSL_ENABLE_XYZW;
    uint8_t late = notes.writtenTooLate();
    if (late && (argument.qualifier != ztARGUMENT_IN || !isCalled(shader_, routine))) late = 0;
    notes.early.elsewhere |= declared & ~late;
    notes.written |= declared;
    // A function may well take the bits of a float, as one that makes a hash.
    notes.numbers.writtenAs |= bitOf(Numbers::kAny);
}

// ---------------------------------------------------------------- which numbers it holds

namespace {

// A level has the numbers of the coordinate behind it, whatever its own format says.
Numbers numbersWantedAt(std::span<const Inst> code, const Inst& inst, sl::Place place) {
    const bool isLevel = inst.opcode == ztSL_TEXLOD || inst.opcode == ztSL_TEXBIAS;
    const Inst* load = &inst + 1;
    if (isLevel && place == sl::Place::Source1 && load != code.data() + code.size() &&
        sl::hasFlag(*load, sl::kTextureLoad))
        return numbersWanted(*load, 1);
    const bool isSource = place == sl::Place::Source0 || place == sl::Place::Source1;
    if (!isSource) return storesLowBits(inst) ? Numbers::kIntegers : Numbers::kAny;
    return numbersWanted(inst, place == sl::Place::Source1);
}

}  // namespace

void Temps::noteNumbersRead(const Inst& inst, sl::Place place, uint32_t components,
                            NumberNotes& numbers) const {
    const Numbers wanted = numbersWantedAt(codeOf(shader_), inst, place);
    numbers.readAs |= bitOf(wanted);
    const bool isOfLastWrite = !(components & ~numbers.lastWrite.components);
    for (const Numbers held : {Numbers::kIntegers, Numbers::kFloats})
        if (areOpposite(held, wanted) && numbers.lastWrite.writtenAs == bitOf(held) &&
            isOfLastWrite && isLastWriteIntact(numbers, indexOf(shader_, inst)))
            numbers.mistakenAs |= bitOf(held);
}

// Whether instruction `index` surely finds what the last write left: no jump, CALL or RET stands
// between the two, and no function begins or ends there.
bool Temps::isLastWriteIntact(const NumberNotes& numbers, uint32_t index) const {
    const uint32_t start = numbers.lastWrite.end;
    const auto isBetween = [&](uint32_t border) { return border >= start && border <= index; };
    return start > leapEnd_ && !routinesOf(shader_).find([&](const ztFUNCTION* routine) {
        return isBetween(routine->codeStart) || isBetween(sl::codeEndOf(routine));
    });
}

// ---------------------------------------------------------------- the warnings

// What must be written depends on the output:
//
//     a fragment's colour  any component, since the others of its target may be left as they are
//     its depth            the same, but only if the code writes to its temp at all
//     a point size         its component
//     a position           all four, if it has some. Of one that has none the link tells
//
// A fragment's output with a name of its own is a colour, too. An array of colours may be meant for
// some of the targets, but not for none.
void Temps::warnOfUnwrittenOutput() const {
    const bool isFragment = shader_->type == ztSHADER_TYPE_FRAGMENT;
    const bool isVertex = shader_->type == ztSHADER_TYPE_VERTEX;
    const auto isUnwrittenArray = [&](const ztOUTPUT* first) {
        if (first->arrayIndex || sl::isBuiltin(first)) return false;
        for (uint32_t i = 0; i < first->arrayLength; ++i) {
            const ztOUTPUT* element = outputsOf(shader_).at(int64_t{first->index} + i);
            const uint32_t temp = element ? sl::firstTempOf(shader_, element) : ztNO_TEMP;
            if (temp >= notes_.size() || notes_[temp].written) return false;
        }
        return true;
    };
    for (const ztOUTPUT* output : outputsOf(shader_)) {
        if (output->tempIndex >= notes_.size() ||
            (output->flags & ztOUTPUT_FLAG_ARRAY && !isUnwrittenArray(output)))
            continue;
        const uint32_t writtenToTemp = notes_[output->tempIndex].written;
        const uint32_t written = writtenToTemp & componentsOf(output);
        uint32_t needed = 0;
        if (isFragment && (!sl::isBuiltin(output) || sl::isBuiltin(output, ztBUILTIN_COLOR) ||
                           (sl::isBuiltin(output, ztBUILTIN_DEPTH) && writtenToTemp)))
            needed = written ? 0 : ztSL_ENABLE_XYZW;
        else if (isVertex && sl::isBuiltin(output, ztBUILTIN_POINT_SIZE))
            needed = ztSL_ENABLE_X;
        else if (isVertex && written && sl::isBuiltin(output, ztBUILTIN_POSITION))
            needed = ztSL_ENABLE_XYZW;
        if (!(needed & ~written)) continue;
        TZC_WARN("the %s shader never writes %sits output '%s'", sl::stageName(shader_),
                 written ? "some components of " : "", sl::shownName(output));
        return;
    }
}

// The caller writes it, unless it means a variable that has no value.
void Temps::warnOfUnwrittenArgument() const {
    for (const ztFUNCTION* routine : routinesOf(shader_))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
            if (argument.qualifier != ztARGUMENT_IN || argument.temp >= notes_.size() ||
                !notes_[argument.temp].read || notes_[argument.temp].written ||
                !isCalled(shader_, routine))
                continue;
            TZC_WARN("the %s shader calls '%s', and nothing writes its argument in temp %u",
                     sl::stageName(shader_), routine->name, argument.temp);
            return;
        }
}

namespace {

// Whether code outside the function reads the temp, and none there writes it.
bool isReadBeside(const ztSHADER* shader, const ztFUNCTION* routine, uint32_t temp) {
    bool isRead = false;
    for (const Inst& inst : codeOf(shader)) {
        if (sl::holds(routine, indexOf(shader, inst))) continue;
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.isIndexed || temp - (use.temp + use.offset) >= use.count) continue;
            if (use.isWritten()) return false;
            isRead = true;
        }
    }
    return isRead;
}

}  // namespace

// The CALL may be forgotten, or lead to another function.
void Temps::warnOfUncalledFunction() const {
    uint32_t looks = 0;  // each goes over all code
    constexpr uint32_t kMostLooks = 4;
    for (const ztFUNCTION* routine : functionsOf(shader_))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
            if (argument.qualifier != ztARGUMENT_OUT || argument.temp >= notes_.size() ||
                !routine->codeLength || !notes_[argument.temp].read ||
                notes_[argument.temp].isResult || ++looks > kMostLooks ||
                !isReadBeside(shader_, routine, argument.temp))
                continue;
            TZC_WARN("the %s shader reads temp %u, a result of '%s', which it never calls",
                     sl::stageName(shader_), argument.temp, routine->name);
            return;
        }
}

void Temps::warnOfUnwrittenTemp() const {
    if (readBehind_ && !writtenBehind_)
        TZC_WARN("the %s shader reads temp %u, to which nothing writes", sl::stageName(shader_),
                 readBehind_);
    for (uint32_t temp = 0; temp < notes_.size(); ++temp) {
        const TempNotes& notes = notes_[temp];
        const bool isEarly = notes.writtenTooLate() & notes.read;
        // Of a program of kernels one is left, and what the others did is gone.
        const bool isOfKernels = shader_->type == ztSHADER_TYPE_CL;
        const bool isUnwritten = (isOfKernels ? notes.inKernel : notes.read) & ~notes.written;
        if (!isEarly && !isUnwritten) continue;
        const ztVARIABLE* variable = variablesOf(shader_).find(
            [&](const ztVARIABLE* variable) { return sl::tempRangeOf(variable).holds(temp); });
        // Of variables that are never written a pass of NUR tells.
        if (variable && !isEarly && linkLevel() != ztNURCG_LEGACY) continue;
        const char* part = isUnwritten && notes.written ? "a component of " : "";
        const char* when = isUnwritten ? ", to which nothing writes" : " before it is written";
        if (variable)
            TZC_WARN("the %s shader reads %s'%s'%s", sl::stageName(shader_), part,
                     sl::shownName(variable), when);
        else
            TZC_WARN("the %s shader reads %stemp %u%s", sl::stageName(shader_), part, temp, when);
        return;
    }
}

// Nobody gets what is written beyond the declared ones.
void Temps::warnOfOutputComponents() const {
    for (const ztOUTPUT* output : outputsOf(shader_)) {
        if (sl::isBuiltin(output) || output->tempIndex >= notes_.size() ||
            output->arrayLength > 1 || !(notes_[output->tempIndex].written & ~componentsOf(output)))
            continue;
        TZC_WARN("the %s shader writes more components to its output '%s' than the %u that it has",
                 sl::stageName(shader_), output->name, sl::typeInfoOf(output).components);
        return;
    }
}

}  // namespace tzc::tree
