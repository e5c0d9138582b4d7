// The header says what is too early, and why functions come last.
#include "legacy/link/handed_over/early_reads.h"

#include <algorithm>

#include "legacy/link/handed_over/temps.h"

namespace tzc::tree {

// ---------------------------------------------------------------- the order

ztSTATUS EarlyReads::note(const Inst& inst, const sl::TempUses& uses) {
    const uint32_t index = indexOf(shader_, inst);
    if (index >= body_.end) body_ = bodyAt(index);
    if (inst.opcode == ztSL_CALL) TZC_TRY(calls_.push({index, calleeOf(shader_, inst)}));
    if (!body_.function) noteTemps(inst, uses);
    return ztSTATUS_OK;
}

// Main may start behind other functions, and then counts from 0 all the same: no jump leads out of
// those.
EarlyReads::Body EarlyReads::bodyAt(uint32_t index) const {
    Body body = {nullptr, 0, static_cast<uint32_t>(codeOf(shader_).size())};
    for (const ztFUNCTION* function : routinesOf(shader_)) {
        if (sl::holds(function, index))
            return {function, function->codeStart, sl::codeEndOf(function)};
        if (function->codeStart > index) body.end = std::min(body.end, function->codeStart);
    }
    return body;
}

// Callers come before what they call, as main does. Most stand behind it, so the last function is
// the first here. Where a caller stands in front, less is found.
void EarlyReads::noteFunctions() {
    for (const ztKERNEL_FUNCTION* kernel : kernelsOf(shader_)) noteFunction(&kernel->function);
    for (uint32_t i = shader_->functionCount; i-- > 0;)
        if (const ztFUNCTION* function = functionsOf(shader_).at(i)) noteFunction(function);
    // The driver fills variables that are built in.
    for (const ztVARIABLE* variable : variablesOf(shader_)) {
        if (!sl::isBuiltin(variable)) continue;
        const sl::TempRange temps = sl::tempRangeOf(variable);
        for (uint32_t temp = temps.first; temp < std::min(temps.end, notes_.size()); ++temp)
            notes_[temp].inTime = ztSL_ENABLE_XYZW;
    }
}

void EarlyReads::noteFunction(const ztFUNCTION* function) {
    body_ = {function, function->codeStart, sl::bodyEndOf(function)};
    firstCall_ = callsEnd_ = 0;
    for (const Call& call : calls_) {
        if (call.callee != function) continue;
        if (!callsEnd_) firstCall_ = call.index;
        callsEnd_ = call.index + 1;
    }
    // The caller may be missing, and with it what writes the arguments.
    if (!callsEnd_)
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function))
            if (argument.temp < notes_.size()) notes_[argument.temp].inTime = ztSL_ENABLE_XYZW;
    for (const Inst& inst : codeOf(shader_, function)) noteTemps(inst, sl::tempsOf(inst));
}

// ---------------------------------------------------------------- reads and writes

// An index is not: it says what is copied.
static bool isCopied(const Inst& inst, const sl::TempUse& read) {
    return inst.opcode == ztSL_MOV && read.place == sl::Place::Source0;
}

void EarlyReads::noteTemps(const Inst& inst, const sl::TempUses& uses) {
    if (inst.opcode == ztSL_CALL) noteArguments(inst);
    for (const sl::TempUse& use : uses) {
        const uint32_t first = use.temp + use.offset;
        sl::TempRange temps = {first, first + use.count};
        if (use.isIndexed) {
            if (!use.isWritten()) continue;  // nobody knows which of them it reads
            if (!lastArray_.holds(first)) lastArray_ = sl::indexingRangeAt(shader_, first);
            temps = lastArray_;
        }
        for (uint32_t temp = temps.first; temp < std::min(temps.end, notes_.size()); ++temp) {
            // What is only updated, as the output that an ATTR_ST names, needs no value before.
            if (use.role == sl::Role::Read)
                noteRead(inst, componentsTaken(shader_, inst, use), isCopied(inst, use),
                         notes_[temp]);
            else if (use.isWritten())
                noteWrite(inst, componentsGiven(inst, use), notes_[temp]);
        }
    }
}

// A CALL reads what its function needs, and writes the results. An inout argument may be there for
// its result alone, so it counts as no read.
void EarlyReads::noteArguments(const Inst& call) {
    const ztFUNCTION* callee = calleeOf(shader_, call);
    if (!callee) return;
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(callee)) {
        if (argument.temp >= notes_.size()) continue;
        Notes& notes = notes_[argument.temp];
        if (argument.qualifier != ztARGUMENT_IN)
            noteWrite(call, argument.enable, notes);
        else if (argument.enable & ~notes.inTime && !notes.read) {
            if (notes.callee != callee) {
                notes.callee = callee;
                notes.neededByCallee = firstRead(callee, argument.temp);
            }
            noteRead(call, argument.enable & notes.neededByCallee, /*isCopied=*/false, notes);
        }
    }
}

// What the function reads of a temp before it writes there. 0 behind an index, which may have led
// to the temp.
uint32_t EarlyReads::firstRead(const ztFUNCTION* function, uint32_t temp) const {
    for (const Inst& inst : codeOf(shader_, function))
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.isIndexed) return 0;
            if (temp - (use.temp + use.offset) < use.count)
                return use.role == sl::Role::Read ? componentsTaken(shader_, inst, use) : 0;
        }
    return 0;
}

static bool writesOutput(const ztSHADER* shader, const Inst& inst) {
    return outputsOf(shader).find(
        [&](const ztOUTPUT* output) { return output->tempIndex == inst.target.index; });
}

// The farthest that anybody looks for what becomes of a copy.
constexpr uint32_t kFarthest = 16;

// Whether it does more with what it reads than to copy it on or to choose from it.
static bool computes(const Inst& inst) {
    return inst.opcode != ztSL_MOV && !inst.target.condition;
}

static bool leadsAway(const Inst& inst) {
    return sl::isJump(inst) || inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET;
}

// What the function of a CALL surely reads of the temp, which the caller gives it.
uint32_t EarlyReads::readByCallee(const Inst& call, uint32_t temp) const {
    const ztFUNCTION* callee = calleeOf(shader_, call);
    if (!callee || std::ranges::none_of(argumentsOf(callee), [&](const auto& argument) {
            return argument.temp == temp && argument.qualifier != ztARGUMENT_OUT;
        }))
        return 0;
    const std::span<const Inst> code = codeOf(shader_, callee);
    for (const Inst& inst : code.first(std::min<size_t>(kFarthest, code.size()))) {
        if (leadsAway(inst)) break;
        for (const sl::TempUse& use : sl::tempsOf(inst))
            if (use.isIndexed || temp - (use.temp + use.offset) < use.count)
                return !use.isIndexed && use.role == sl::Role::Read && computes(inst)
                           ? componentsTaken(shader_, inst, use)
                           : 0;
    }
    return 0;
}

// The components of the source whose copies are surely read, and not only to be copied on or to be
// chosen from.
uint32_t EarlyReads::readBehind(const Inst& move) const {
    const sl::Target target = sl::targetOf(move);
    const uint32_t temp = target.number() + target.offset(), start = indexOf(shader_, move) + 1;
    uint32_t left = target.isIndexed() ? 0 : move.target.enable, read = 0;
    for (const Inst& inst :
         codeOf(shader_).subspan(start, std::min(kFarthest, std::max(body_.end, start) - start))) {
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.isIndexed || temp - (use.temp + use.offset) >= use.count) continue;
            if (use.isRead() && computes(inst)) read |= left & componentsTaken(shader_, inst, use);
            if (use.isWritten()) left &= ~use.components;
        }
        if (left && inst.opcode == ztSL_CALL) read |= left & readByCallee(inst, temp);
        if (!left || leadsAway(inst)) break;
    }
    return sl::componentsRead(move.source[0].swizzle, read);
}

// Only the first read of what is unwritten counts.
void EarlyReads::noteRead(const Inst& inst, uint32_t components, bool isCopied, Notes& notes) {
    constexpr uint32_t kMostStretches = 64;  // each goes over the code of a function
    uint8_t unwritten = components & ~notes.inTime;
    if (!unwritten || notes.read) return;
    // A copy may be in vain, such as that of a variable that a function will only write.
    if (isCopied && !writesOutput(shader_, inst)) unwritten &= readBehind(inst);
    if (!unwritten) return;
    const uint32_t index = indexOf(shader_, inst);
    notes.read = unwritten;
    notes.start = index;
    if (++stretchCount_ <= kMostStretches) findStretch(index, notes);
}

// What a function writes is late, too, if all its CALLs are in the stretch.
void EarlyReads::noteWrite(const Inst& inst, uint32_t components, Notes& notes) const {
    const auto isInStretch = [&](uint32_t start, uint32_t end) {
        return start < end && ((start >= notes.start && end <= notes.end) ||
                               (start >= notes.tail && end <= notes.tailEnd));
    };
    const uint32_t index = indexOf(shader_, inst);
    const bool isLate = isInStretch(index, index + 1) || isInStretch(firstCall_, callsEnd_);
    (isLate ? notes.late : notes.inTime) |= components;
}

// The stretch of a reader goes on to the end of its function, even in most loops. But a loop may
// first pass the reader by:
//
//     again:  JMP.Z on, t3.x
//             ADD t1, t1, t2      its stretch ends at `on`
//     on:     MUL t2, t4, t4      this may run first
//             JMP.L again, t3.x, 4.0
//             MOV t5, t1          the tail begins here
//
// There is none when nobody can say. Then no writer is late.
void EarlyReads::findStretch(uint32_t index, Notes& notes) const {
    const std::span<const Inst> code = codeOf(shader_);
    const auto [function, start, end] = body_;
    if (end <= index) return;  // in the entry part of a kernel, behind its body
    uint32_t entry = end;      // of those that pass the reader by
    for (const Inst& inst : code.subspan(start, index - start))
        if (sl::isJump(inst) && inst.target.index > index)
            entry = std::min(entry, inst.target.index);
    notes.end = entry;
    // A function that is called twice is like a loop: the first call may pass the reader by, and
    // write behind the entry what the second reads.
    if (function && !sl::asKernel(function)) return;
    // From there only a loop leads back, or one behind the reader that leads into such a loop.
    uint32_t tail = 0;
    for (const Inst& inst : code.subspan(entry, end - entry))
        if (sl::isJump(inst) && inst.target.index < std::max(index + 1, tail))
            tail = indexOf(shader_, inst) + 1;
    if (tail) {
        notes.tail = tail;
        notes.tailEnd = end;
    } else {
        notes.end = end;
    }
}

}  // namespace tzc::tree
