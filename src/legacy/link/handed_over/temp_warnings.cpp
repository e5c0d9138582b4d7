// Warnings of what is read before anything has written it, or is never written: temps, the outputs
// and variables that lie in them, and the arguments of functions. The notes that they go by are
// made in temps.cpp and early_reads.cpp. Whether a function does with its arguments what it
// declares is told by arguments.cpp.
#include "legacy/link/handed_over/early_reads.h"
#include "legacy/link/handed_over/temps.h"
#include "legacy/shader/code/calls.h"

namespace tzc::tree {
namespace {

// What must be written depends on the output:
//
//     a fragment's colour  any component, since the others of its target may be left as they are
//     its depth            x, whatever its type
//     a point size         its component
//     a position           all four, if it has some. Of one that has none the link tells
//     what is captured     any component
//
// A fragment's output with a name of its own is a colour, too.
bool isMissing(const ztSHADER* shader, const ztOUTPUT* output, uint32_t writtenToTemp) {
    const uint32_t written = writtenToTemp & componentsOf(output);
    if (shader->type == ztSHADER_TYPE_FRAGMENT) {
        if (sl::isBuiltin(output, ztBUILTIN_DEPTH)) return !(written & ztSL_ENABLE_X);
        const bool isTaken = !sl::isBuiltin(output) || sl::isBuiltin(output, ztBUILTIN_COLOR);
        return isTaken && !written;
    }
    if (shader->type != ztSHADER_TYPE_VERTEX) return false;
    const auto isOutput = [&](const auto& captured) { return captured.output == output; };
    if (!written && std::ranges::any_of(feedbackVaryingsOf(shader), isOutput)) return true;
    if (sl::isBuiltin(output, ztBUILTIN_POINT_SIZE)) return !(written & ztSL_ENABLE_X);
    return sl::isBuiltin(output, ztBUILTIN_POSITION) && written && ztSL_ENABLE_XYZW & ~written;
}

}  // namespace

void Temps::warnOfUnwrittenOutput() const {
    // An array of colours may be meant for some of the targets, but not for none.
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
        if (output->tempIndex == ztNO_TEMP && output->arrayLength == 1 &&
            shader_->type == ztSHADER_TYPE_FRAGMENT && !sl::isBuiltin(output)) {
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the output '%s' of the %s shader has no temp, and so no value",
                     sl::shownName(output), sl::stageName(shader_));
            return;
        }
        if (output->tempIndex == ztNO_TEMP ||
            (output->tempIndex >= notes_.size() && writtenBehind_) ||
            (output->flags & ztOUTPUT_FLAG_ARRAY && !isUnwrittenArray(output)))
            continue;
        const bool isTaken = output->tempIndex < notes_.size();
        const uint32_t written = isTaken ? notes_[output->tempIndex].written : 0;
        if (!isMissing(shader_, output, written)) continue;
        TZC_WARN(ztSTATUS_INVALID_DATA, "the %s shader never writes %sits output '%s'",
                 sl::stageName(shader_),
                 !(written & componentsOf(output))        ? ""
                 : sl::isBuiltin(output, ztBUILTIN_DEPTH) ? "x of "
                                                          : "some components of ",
                 sl::shownName(output));
        return;
    }
}

// ztSHADER_AddOutput leaves the fieldIndex 0, and takes the length of an array before the temp:
// with the two swapped, the colour in temp 5 becomes an array of 5 from temp 1 on.
void Temps::warnOfSwappedLength() const {
    if (shader_->type != ztSHADER_TYPE_FRAGMENT) return;
    const auto isWritten = [](const TempNotes& notes) { return notes.written != 0; };
    for (const ztOUTPUT* output : outputsOf(shader_)) {
        const bool startsArray = !output->arrayIndex && output->arrayLength > 1;
        if (!startsArray || output->tempIndex != 1 || output->fieldIndex || sl::isBuiltin(output))
            continue;
        // The colour is in the last temp of the array, and nothing in those before.
        const uint32_t last = output->arrayLength;
        if (last >= notes_.size() || !isWritten(notes_[last]) ||
            std::any_of(&notes_[1], &notes_[last], isWritten))
            continue;
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the fragment shader never writes its output '%s' but for the last of %u "
                 "elements: ztSHADER_AddOutput takes the arrayLength before the temp",
                 sl::shownName(output), last);
    }
}

// The caller writes it, unless it means a variable that has no value.
void Temps::warnOfUnwrittenArgument() const {
    for (const ztFUNCTION* routine : routinesOf(shader_))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
            if (argument.temp >= notes_.size()) continue;
            const TempNotes& notes = notes_[argument.temp];
            // One that is a result, too, may be there for that alone.
            if (argument.qualifier == ztARGUMENT_OUT ||
                (argument.qualifier == ztARGUMENT_INOUT && (notes.written || !routine->codeLength)))
                continue;
            const uint32_t read = notes.read & argument.enable, missing = read & ~notes.written;
            const bool isMissing = !notes.written || missing & notes.needed ||
                                   (missing && missing == read);  // the caller writes beside it
            if (!notes.read || !isMissing || !isCalled(shader_, routine)) continue;
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the %s shader calls '%s', and nothing writes %sits argument in temp %u",
                     sl::stageName(shader_), routine->name, notes.written ? "a component of " : "",
                     argument.temp);
            return;
        }
}

// The components that have a value, and which the function does not declare.
uint32_t Temps::readBeyond(const ztFUNCTION* function, const ztFUNCTION_ARGUMENT& argument) const {
    if (argument.qualifier == ztARGUMENT_OUT || !argument.enable || argument.temp >= notes_.size())
        return 0;
    const TempNotes& notes = notes_[argument.temp];
    return notes.read & notes.written & ~declaredIn(function, argument.temp);
}

// The components that the caller gives to a function, which reads them before it writes there.
uint32_t Temps::handedOver(const ztFUNCTION* routine, uint32_t temp) const {
    uint32_t given = 0, read = 0, changed = 0;
    for (const Inst& inst : codeOf(shader_)) {
        const bool isInside = sl::holds(routine, indexOf(shader_, inst));
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.isIndexed || temp - (use.temp + use.offset) >= use.count) continue;
            if (isInside && use.isRead()) read |= componentsTaken(shader_, inst, use) & ~changed;
            if (use.isWritten()) (isInside ? changed : given) |= use.components;
        }
    }
    return given & read;
}

// What an argument does not declare is lost when the function is not inlined.
void Temps::warnOfNarrowArgument() const {
    for (const ztFUNCTION* routine : functionsOf(shader_))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
            const uint32_t read = readBeyond(routine, argument);
            const uint32_t needed = read ? read & notes_[argument.temp].needed : 0;
            if (!needed || !(needed & handedOver(routine, argument.temp))) continue;
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the function '%s' of the %s shader reads more components of its argument in "
                     "temp %u than ztFUNCTION_AddArgument has enabled",
                     routine->name, sl::stageName(shader_), argument.temp);
            return;
        }
}

namespace {

// The notes on the temp of a result. Null when the argument is none, or nothing reads the temp.
const TempNotes* findReadResult(std::span<const TempNotes> notes,
                                const ztFUNCTION_ARGUMENT& argument) {
    const bool isResult = argument.qualifier == ztARGUMENT_OUT && argument.temp < notes.size();
    return isResult && notes[argument.temp].read ? &notes[argument.temp] : nullptr;
}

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
    const ztFUNCTION* main = functionsOf(shader_).find(
        [](const ztFUNCTION* routine) { return sl::nameOf(routine) == "main"; });
    if (main && main->codeLength && !isCalled(shader_, main)) {
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the %s shader never calls its function 'main': the code that runs lies in none",
                 sl::stageName(shader_));
        return;
    }
    uint32_t looks = 0;  // each goes over all code
    constexpr uint32_t kMostLooks = 4;
    for (const ztFUNCTION* routine : functionsOf(shader_))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
            const TempNotes* result = findReadResult(notes(), argument);
            if (!result || result->isResult || !routine->codeLength) continue;
            if (++looks > kMostLooks || !isReadBeside(shader_, routine, argument.temp)) continue;
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the %s shader reads temp %u, a result of '%s', which it never calls",
                     sl::stageName(shader_), argument.temp, routine->name);
            return;
        }
}

void Temps::warnOfUnwrittenResult() const {
    // One that has no code here may share the temp, and write it elsewhere.
    const auto mayWrite = [](const ztFUNCTION* routine, uint32_t temp) {
        return !routine->codeLength &&
               std::ranges::any_of(argumentsOf(routine), [&](const ztFUNCTION_ARGUMENT& argument) {
                   return argument.temp == temp && argument.qualifier != ztARGUMENT_IN;
               });
    };
    for (const ztFUNCTION* routine : functionsOf(shader_))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
            const TempNotes* result = findReadResult(notes(), argument);
            const bool isNeeded = result && (result->read & result->needed || result->isTaken);
            if (!isNeeded || !result->isResult || result->written ||
                sl::isVisionFunction(shader_, routine))
                continue;
            const uint32_t temp = argument.temp;
            if (functionsOf(shader_).find(
                    [&](const ztFUNCTION* other) { return mayWrite(other, temp); }))
                continue;
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the %s shader reads temp %u, a result of '%s', which never writes it",
                     sl::stageName(shader_), temp, routine->name);
            return;
        }
}

bool Temps::areUnwritten(const sl::TempRange& temps) const {
    return temps.size() && temps.end <= notes_.size() &&
           std::none_of(&notes_[temps.first], &notes_[0] + temps.end,
                        [](const TempNotes& notes) { return notes.written != 0; });
}

// Of a variable without a value a pass of NUR tells. Where the legacy generator follows, it knows
// none that have a value in part.
bool Temps::isToldLater(const ztVARIABLE* variable) const {
    return linkLevel() == ztNURCG_FULL_LINKER ||
           (linkLevel() == ztNURCG_NUR && areUnwritten(sl::tempRangeOf(variable)));
}

void Temps::warnOfUnwrittenTemp(const EarlyReads& earlyReads) const {
    if (readBehind_ && !writtenBehind_)
        TZC_WARN(ztSTATUS_INVALID_DATA, "the %s shader reads temp %u, to which nothing writes",
                 sl::stageName(shader_), readBehind_);
    for (uint32_t temp = 0; temp < notes_.size(); ++temp) {
        const TempNotes& notes = notes_[temp];
        const uint32_t early = earlyReads.componentsIn(temp);
        const bool isEarly = early && early & readOnFrom(temp, earlyReads.readerOf(temp));
        const bool isUnwritten =
            notes.read & notes.needed & ~notes.written || (notes.isTaken && !notes.written) ||
            (notes.isIndexed && areUnwritten(sl::indexingRangeAt(shader_, temp)));
        if (!isEarly && !isUnwritten) continue;
        const ztVARIABLE* variable = variablesOf(shader_).find(
            [&](const ztVARIABLE* variable) { return sl::tempRangeOf(variable).holds(temp); });
        if (variable && !isEarly && isToldLater(variable)) continue;
        const char* part = isUnwritten && notes.written ? "a component of " : "";
        if (*part) handed_.markTold(Doubt::kComponents);
        const char* when = isUnwritten ? ", to which nothing writes" : " before it is written";
        if (variable)
            TZC_WARN(ztSTATUS_INVALID_DATA, "the %s shader reads %s'%s'%s", sl::stageName(shader_),
                     part, sl::shownName(variable), when);
        else
            TZC_WARN(ztSTATUS_INVALID_DATA, "the %s shader reads %stemp %u%s",
                     sl::stageName(shader_), part, temp, when);
        return;
    }
}

// Nobody gets what is written beyond the declared ones.
void Temps::warnOfOutputComponents() const {
    for (const ztOUTPUT* output : outputsOf(shader_)) {
        if (sl::isBuiltin(output) || output->tempIndex >= notes_.size() ||
            output->arrayLength > 1 || !(notes_[output->tempIndex].written & ~componentsOf(output)))
            continue;
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the %s shader writes more components to its output '%s' than the %u that it has",
                 sl::stageName(shader_), output->name, sl::typeInfoOf(output).components);
        return;
    }
}

}  // namespace tzc::tree
