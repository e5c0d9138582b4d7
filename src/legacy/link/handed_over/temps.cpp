// The notes on what the code does with each temp.
#include "legacy/link/handed_over/temps.h"

#include "legacy/link/handed_over/textures.h"

namespace tzc::tree {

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

// Whether the instruction does more with a source than to copy it, or to choose between two.
bool takes(const Inst& inst, const sl::TempUse& use) {
    const bool isChoice = inst.target.condition && sl::roleOf(inst) == sl::Role::Written;
    return inst.opcode != ztSL_MOV && !(isChoice && use.place == sl::Place::Source1);
}

// Whether the instruction gives each component of a temp by that component of its sources alone, so
// that these are needed only if the result is.
bool passesOn(const Inst& inst) {
    if (inst.opcode == ztSL_MOV) return true;
    if (inst.opcode == ztSL_BITRANGE) return false;  // the instruction behind it takes them
    return sl::hasFlag(inst, sl::kPerComponent) && sl::roleOf(inst) == sl::Role::Written &&
           !inst.target.packedCount && !inst.source[0].packedCount && !inst.source[1].packedCount;
}

bool isPassedOn(const Inst& inst, const sl::TempUse& read) {
    return (read.place == sl::Place::Source0 || read.place == sl::Place::Source1) && passesOn(inst);
}

bool hasValue(const TempNotes& notes) {
    return notes.written & ~notes.empty;
}

bool areRead(const sl::TempUses& uses, uint32_t temp) {
    return std::ranges::any_of(
        uses, [&](const sl::TempUse& use) { return use.isRead() && use.temp == temp; });
}

}  // namespace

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

// Packed values are read as others are, too.
uint32_t componentsGiven(const Inst& inst, const sl::TempUse& use) {
    return inst.target.packedCount ? +ztSL_ENABLE_XYZW : use.components;
}

void Temps::note(const Inst& inst, const sl::TempUses& uses) {
    if (inst.opcode == ztSL_CALL) noteResults(inst);
    const uint32_t index = indexOf(shader_, inst);
    const ztKERNEL_FUNCTION* kernel = shader_->currentKernelFunction;
    isInKernel_ =
        shader_->type == ztSHADER_TYPE_CL && kernel && sl::holds(&kernel->function, index);
    numbers_.begin(inst);
    for (const sl::TempUse& use : uses) {
        const uint32_t first = use.temp + use.offset;
        sl::TempRange temps = {first, first + use.count};
        if (use.isIndexed) {
            temps = arrayAround(first, inst);
            if (first < notes_.size() && use.isRead()) notes_[first].isIndexed = true;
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
            if (use.isWritten()) noteWrite(inst, uses, use, notes_[temp]);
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

void Temps::noteRead(const Inst& inst, const sl::TempUse& use, TempNotes& notes) {
    const uint32_t components = componentsTaken(shader_, inst, use);
    if (shader_->type != ztSHADER_TYPE_CL) {
        notes.needed |= isPassedOn(inst, use) ? 0 : components;
    } else if (isInKernel_) {  // the others are gone, and so is what they did
        notes.needed |= neededBy(inst, use);
        notes.isTaken |= takes(inst, use);
    }
    notes.read |= components;
    numbers_.noteRead(use.place, components, notes.numbers);
    const bool isTest = use.place == sl::Place::Source0 &&
                        inst.source[1].kind == ztSL_KIND_CONSTANT &&
                        (compares(inst) || inst.opcode == ztSL_XOR_BITWISE);
    const bool isVertex = use.place == sl::Place::Source1 && sl::namesVertex(inst);
    const bool isIndex = use.place == sl::Place::Source0Index ||
                         use.place == sl::Place::Source1Index ||
                         use.place == sl::Place::TargetIndex;
    if (use.place == sl::Place::Source0Index && sl::hasFlag(inst, sl::kTextureLoad) &&
        inst.source[0].kind == ztSL_KIND_SAMPLER)
        notes.numberedLoad = &inst;
    if (use.place == sl::Place::Source1 && sl::hasFlag(inst, sl::kImageAccess)) {
        const uint32_t slice = sl::componentsRead(inst.source[1].swizzle, ztSL_ENABLE_Z);
        if (const Inst* maker = numbers_.makerOf(slice, notes.numbers))
            warnOfSlice(handed_, inst, *maker);
    }
    const bool isSampler = use.place == sl::Place::Source0 && sl::hasFlag(inst, sl::kTextureLoad);
    if (!isTest && !isVertex && !isIndex && !isSampler) return;
    const Inst* maker = numbers_.makerOf(components, notes.numbers);
    if (maker && isTest) warnOfTestedMask(handed_, inst, *maker);
    if (maker && isVertex) warnOfVertex(handed_, inst, *maker);
    if (maker && isSampler) warnOfSamplerNumber(handed_, inst, *maker);
    if (!maker || !isIndex) return;
    warnOfIndex(handed_, inst, use.place, *maker);
    numbers_.noteIndex(*maker, notes.numbers);
}

void Temps::noteWrite(const Inst& inst, const sl::TempUses& uses, const sl::TempUse& use,
                      TempNotes& notes) {
    const uint32_t components = componentsGiven(inst, use);
    const uint32_t again = notes.written & components & ~notes.writtenAgain;
    if (again && !areRead(uses, use.temp)) notes.writtenAgain |= again;
    notes.written |= components;
    numbers_.noteWrite(use, notes.numbers);
}

// Front ends copy a structure or a vector whole, also where a part of it has no value:
//
//     MOV  t3, a           s.a, and nothing writes s.b in t4
//     MOV  t5, t3
//     MOV  t6, t4          in vain, unless something reads t6
//     MUL  t1, t5, 2.0
//
// So what is copied is needed if its copy is, and has no other value, or is read before anything
// leads away. It may be copied on, mostly from a place before, or by a function behind. A sum of
// vectors, of which some components have no value, is alike. But a temp that has none at all is
// always missing to a sum, and so is its copy.
void Temps::needCopied() {
    const auto isOnlyPassedOn = [](const TempNotes& notes) {
        return notes.read & ~(notes.written | notes.needed);
    };
    const bool hasNarrowArgument = functionsOf(shader_).find([&](const ztFUNCTION* function) {
        return std::ranges::any_of(argumentsOf(function), [&](const ztFUNCTION_ARGUMENT& argument) {
            return readBeyond(function, argument) != 0;
        });
    });
    if (shader_->type == ztSHADER_TYPE_CL) return takeCopied();
    if (!hasNarrowArgument && std::ranges::none_of(notes_, isOnlyPassedOn)) return;
    for (const ztOUTPUT* output : outputsOf(shader_))
        if (output->tempIndex < notes_.size()) notes_[output->tempIndex].needed = ztSL_ENABLE_XYZW;
    for (const ztFUNCTION* function : functionsOf(shader_))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function))
            if (!function->codeLength && argument.temp < notes_.size())
                notes_[argument.temp].needed = ztSL_ENABLE_XYZW;
    for (const Inst& inst : codeOf(shader_)) noteEmptyCopy(inst);
    // The last place up to the instruction where a function begins or ends.
    const auto borderBefore = [this](uint32_t index) {
        uint32_t last = 0;
        for (const ztFUNCTION* routine : routinesOf(shader_))
            for (const uint32_t border : {routine->codeStart, sl::codeEndOf(routine)})
                if (border <= index) last = std::max(last, border);
        return last;
    };
    constexpr int kWalks = 2;
    uint32_t stretch = 0;
    for (int walk = 0; walk < kWalks; ++walk) {
        uint32_t border = codeOf(shader_).size();
        for (uint32_t i = border; i-- > 0;) {
            const Inst& inst = shader_->code[i];
            if (sl::isJump(inst) || inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET) ++stretch;
            if (i < border) {
                ++stretch;
                border = borderBefore(i);
            }
            needSources(inst, stretch);
        }
    }
}

// In the body of a kernel only a copy that is taken counts, and which has no other value.
void Temps::takeCopied() {
    if (!shader_->currentKernelFunction) return;
    const std::span<const Inst> body = codeOf(shader_, &shader_->currentKernelFunction->function);
    for (size_t i = body.size(); i-- > 0;) {
        const Source source = sl::sourceOf(body[i], 0);
        const sl::Target target = sl::targetOf(body[i]);
        const uint32_t from = source.number() + source.offset();
        const uint32_t to = target.number() + target.offset();
        if (body[i].opcode != ztSL_MOV || !source.isTemp() || source.isIndexed() ||
            target.isIndexed() || std::max(from, to) >= notes_.size())
            continue;
        const TempNotes& copy = notes_[to];
        notes_[from].isTaken |=
            copy.isTaken && !copy.writtenAgain && copy.written == body[i].target.enable;
    }
}

// The components of its target that something needs from this instruction.
uint32_t Temps::neededOf(const Inst& inst, uint32_t stretch) const {
    const sl::Target target = sl::targetOf(inst);
    const uint32_t temp = target.number() + target.offset();
    if (target.isIndexed() || temp >= notes_.size()) return 0;
    const TempNotes& notes = notes_[temp];
    const uint32_t awaited = notes.awaitedIn == stretch ? notes.awaited : 0;
    return ((notes.needed & ~notes.writtenAgain) | awaited) & inst.target.enable;
}

// Whether main computes with what the instruction gives to an output, or ends with it, at least
// where no condition leads elsewhere.
bool Temps::isHandedOn(const Inst& inst) const {
    const sl::Target target = sl::targetOf(inst);
    const uint32_t temp = target.number() + target.offset();
    const auto functionAt = [this](uint32_t index) {
        return routinesOf(shader_).find(
            [&](const ztFUNCTION* routine) { return sl::holds(routine, index); });
    };
    const auto isThere = [&](const ztOUTPUT* output) { return output->tempIndex == temp; };
    if (target.isIndexed() || !outputsOf(shader_).find(isThere) ||
        functionAt(indexOf(shader_, inst)))
        return false;
    const std::span<const Inst> code = codeOf(shader_);
    uint32_t left = inst.target.enable;
    for (uint32_t i = indexOf(shader_, inst) + 1; left && i < code.size(); ++i) {
        if (code[i].opcode == ztSL_CALL) return false;  // it may write there, too
        if (code[i].opcode == ztSL_RET) {
            const ztFUNCTION* function = functionAt(i);
            if (!function) break;
            i = sl::codeEndOf(function) - 1;  // main steps over it
        } else if (sl::isGoto(code[i])) {
            i = std::max(i + 1, code[i].target.index) - 1;  // a loop ends behind its last jump
        } else {
            for (const sl::TempUse& use : sl::tempsOf(code[i])) {
                if (temp - (use.temp + use.offset) >= use.count) continue;
                if (use.isRead() && code[i].opcode != ztSL_MOV && left & use.components)
                    return true;
                if (use.isWritten()) left &= ~use.components;
            }
        }
    }
    return left;
}

void Temps::noteEmptyCopy(const Inst& inst) {
    const sl::Target target = sl::targetOf(inst);
    const Source source = sl::sourceOf(inst, 0);
    const uint32_t from = source.number() + source.offset();
    const uint32_t to = target.number() + target.offset();
    if (inst.opcode != ztSL_MOV || !source.isTemp() || source.isIndexed() || target.isIndexed() ||
        std::max(from, to) >= notes_.size() || hasValue(notes_[from]))
        return;
    notes_[to].empty |= inst.target.enable & ~notes_[to].writtenAgain;
}

void Temps::needSources(const Inst& inst, uint32_t stretch) {
    const uint32_t needed = passesOn(inst) ? neededOf(inst, stretch) : 0;
    const sl::TempUses uses = sl::tempsOf(inst);
    const auto notesOf = [&](const sl::TempUse& use) {
        const uint32_t temp = use.temp + use.offset;
        return use.isIndexed || temp >= notes_.size() ? nullptr : &notes_[temp];
    };
    for (const sl::TempUse& use : uses)
        if (TempNotes* notes = notesOf(use); notes && use.role == sl::Role::Written)
            notes->awaited &= ~use.components;
    for (const sl::TempUse& use : uses) {
        TempNotes* notes = notesOf(use);
        if (!notes || !use.isRead()) continue;
        uint32_t components = componentsTaken(shader_, inst, use);
        if (isPassedOn(inst, use)) {
            const bool isMissing =
                inst.opcode == ztSL_MOV ? !notes->written && isHandedOn(inst) : !hasValue(*notes);
            const uint32_t swizzle = inst.source[use.place == sl::Place::Source1].swizzle;
            components = sl::componentsRead(swizzle, isMissing ? inst.target.enable : needed);
            notes->needed |= components;
        }
        if (notes->awaitedIn != stretch) notes->awaited = 0;
        notes->awaitedIn = stretch;
        notes->awaited |= components;
    }
}

// The components of the temp that count for the instruction: all, or those that it passes on to
// where something reads them.
uint32_t Temps::readOnFrom(uint32_t temp, const Inst& reader) const {
    const sl::Target target = sl::targetOf(reader);
    const uint32_t to = target.number() + target.offset();
    const auto isThere = [&](const ztOUTPUT* output) { return output->tempIndex == to; };
    if (!passesOn(reader) || target.isIndexed() || to >= notes_.size() ||
        outputsOf(shader_).find(isThere))
        return ztSL_ENABLE_XYZW;
    uint32_t components = 0;
    for (const sl::TempUse& use : sl::tempsOf(reader)) {
        if (!use.isRead() || use.temp + use.offset != temp) continue;
        if (!isPassedOn(reader, use)) return ztSL_ENABLE_XYZW;  // an index
        const uint32_t swizzle = reader.source[use.place == sl::Place::Source1].swizzle;
        components |= sl::componentsRead(swizzle, notes_[to].read & reader.target.enable);
    }
    return components;
}

void Temps::noteResults(const Inst& call) {
    const ztFUNCTION* callee = calleeOf(shader_, call);
    if (!callee) return;
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(callee))
        if (argument.temp < notes_.size() && argument.qualifier != ztARGUMENT_IN)
            notes_[argument.temp].isResult = true;
}

// The caller of a function may be missing, or its code. So what an argument declares counts as
// written. Of variables the driver fills those that are built in.
void Temps::noteOtherWriters() {
    const auto note = [&](uint32_t temp, uint32_t components) {
        if (temp >= notes_.size()) return;
        notes_[temp].written |= components;
        // A function may well take the bits of a float, as one that makes a hash.
        notes_[temp].numbers.writtenAs |= bitOf(Numbers::kAny);
    };
    for (const ztFUNCTION* routine : routinesOf(shader_)) {
        // Its code is gone, and the numbers of its arguments are those of other temps now.
        if (routine->flags & ztFUNCTION_FLAG_NOT_CALLED) continue;
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
            note(argument.temp, argument.enable ? argument.enable : +ztSL_ENABLE_XYZW);
    }
    for (const ztVARIABLE* variable : variablesOf(shader_)) {
        if (!sl::isBuiltin(variable)) continue;
        const sl::TempRange temps = sl::tempRangeOf(variable);
        for (uint32_t temp = temps.first; temp < std::min(temps.end, notes_.size()); ++temp)
            note(temp, ztSL_ENABLE_XYZW);
    }
}

}  // namespace tzc::tree
