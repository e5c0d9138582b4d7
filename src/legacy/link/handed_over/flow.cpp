// Where jumps, calls and returns lead: whether functions begin and end where the code says so, and
// what of the code never runs.
//
// Whether the temps of a call hold what the function expects is told by temps.cpp and
// arguments.cpp.
#include "legacy/link/handed_over/flow.h"

#include "legacy/opt/passes/arithmetic.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"

namespace tzc::tree {

// ---------------------------------------------------------------- functions and calls

// What comes behind would belong to the function.
ztSTATUS checkFunctionEnds(const ztSHADER* shader) {
    const ztFUNCTION* open = shader->currentFunction;
    if (!open) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the function '%s' of the %s shader has no end",
                      open->name, sl::stageName(shader));
}

// Main steps over functions, but what leaves one without a RET comes back to nowhere. A label at
// the very end of a function has the index right behind it, so that one is within.
ztSTATUS checkJumps(const ztSHADER* shader) {
    for (const ztFUNCTION* routine : routinesOf(shader))
        for (const Inst& inst : codeOf(shader, routine))
            if (sl::isJump(inst) && inst.target.index - routine->codeStart > routine->codeLength)
                return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                                  "%s leaves the function '%s' of the %s shader", nameOf(inst),
                                  routine->name, sl::stageName(shader));
    return ztSTATUS_OK;
}

// A function without code starts at no instruction, so a call means it only by its label.
const ztFUNCTION* calleeOf(const ztSHADER* shader, const Inst& call) {
    const ztFUNCTION* callee = sl::findCallee(shader, call.target.index);
    const bool isMeant = callee && (callee->codeLength || sl::isFunctionLabel(call.target.index));
    return isMeant ? callee : nullptr;
}

// What a CALL may name, and what must be true of it:
//
//     an instruction               a function begins there
//     a function with code         nothing more
//     one of the built-in library  the shader asks for that library
ztSTATUS checkCallee(const ztSHADER* shader, const Inst& call) {
    const uint32_t target = call.target.index;
    const ztFUNCTION* callee = calleeOf(shader, call);
    if (!sl::isFunctionLabel(target)) {
        if (callee) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "CALL in the %s shader goes to instruction %u, where no function begins",
                          sl::stageName(shader), target);
    }
    if (!callee)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "CALL in the %s shader names no function by its label 0x%x",
                          sl::stageName(shader), target);
    if (callee->codeLength) return ztSTATUS_OK;
    if (sl::isFromBuiltinLibrary(callee)) {
        constexpr uint32_t kBringsLibrary =
            ztSHADER_FLAG_NEEDS_BUILTINS | ztSHADER_FLAG_NEEDS_CENTROID;
        if (shader->flags & kBringsLibrary) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the %s shader calls '%s' of the built-in library, and has no "
                          "ztSHADER_FLAG_NEEDS_BUILTINS",
                          sl::stageName(shader), callee->name);
    }
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the %s shader calls the function '%s', which has no code",
                      sl::stageName(shader), callee->name);
}

bool isCalled(const ztSHADER* shader, const ztFUNCTION* routine) {
    return std::ranges::any_of(codeOf(shader), [&](const Inst& inst) {
        return inst.opcode == ztSL_CALL &&
               (inst.target.index == routine->codeStart || inst.target.index == routine->label);
    });
}

// ---------------------------------------------------------------- what never runs

// A front end may end each block with a RET or a JMP, also where a `return` has ended it.
bool alwaysLeaves(const Inst& inst) {
    return (inst.opcode == ztSL_RET || inst.opcode == ztSL_JMP) && !inst.target.condition;
}

ztSTATUS Reach::prepare() {
    if (shader_->type == ztSHADER_TYPE_CL || !shader_->functionCount) return ztSTATUS_OK;
    TZC_TRY(isUncalled_.grow(codeOf(shader_).size()));
    const auto mark = [this](const ztFUNCTION* function, bool isUncalled) {
        std::fill_n(isUncalled_.begin() + function->codeStart, codeOf(shader_, function).size(),
                    isUncalled);
    };
    for (const ztFUNCTION* function : functionsOf(shader_)) mark(function, true);
    for (bool isNew = true; isNew;) {
        isNew = false;
        for (const Inst& inst : codeOf(shader_)) {
            if (inst.opcode != ztSL_CALL || isUncalled_[indexOf(shader_, inst)]) continue;
            const uint32_t target = inst.target.index;
            if (target < isUncalled_.size() && !isUncalled_[target]) continue;
            const ztFUNCTION* callee = calleeOf(shader_, inst);
            if (!callee || !callee->codeLength || !isUncalled_[callee->codeStart]) continue;
            mark(callee, false);
            isNew = true;
        }
    }
    return ztSTATUS_OK;
}

ztSTATUS Reach::goOnTo(const Inst& inst) {
    const uint32_t index = indexOf(shader_, inst);
    if (sl::isJump(inst)) {
        TZC_TRY(checkTarget(inst, index));
        noteJump(inst, index);
    }
    if (inst.opcode == ztSL_RET || inst.opcode == ztSL_KILL || inst.opcode == ztSL_CALL)
        exitEnd_ = index + 1;
    if (inst.opcode == ztSL_KILL && !inst.target.condition && index >= farthestTarget_)
        discardsAll_ |= !findFunction(index);
    isAlive_ = index >= isUncalled_.size() || !isUncalled_[index];
    const bool isEnd =
        inst.opcode == ztSL_RET && !inst.target.condition && index >= farthestTarget_;
    const bool mayBeLost = isMainOver_ || index < lostEnd_;
    // Most code is neither, and needs no search for the function that it stands in.
    if (!isEnd && !mayBeLost) return ztSTATUS_OK;
    if (const ztFUNCTION* function = findFunction(index))
        goOnInFunction(inst, function, isEnd);
    else
        goOnInMain(inst);
    return ztSTATUS_OK;
}

void Reach::goOnInFunction(const Inst& inst, const ztFUNCTION* function, bool isEnd) {
    if (indexOf(shader_, inst) < lostEnd_) warnOfLost(inst, function->name);
    if (isEnd) lostEnd_ = sl::bodyEndOf(function);
}

void Reach::goOnInMain(const Inst& inst) {
    if (!isMainOver_) {  // this RET ends main, and itself still runs
        isMainOver_ = true;
        return;
    }
    isAlive_ = false;
    hasDeadEnd_ |= !alwaysLeaves(inst);
    warnOfLost(inst, "main");
}

void Reach::warnOfLost(const Inst& inst, const char* function) {
    if (!alwaysLeaves(inst))
        TZC_WARN_ONCE(handed_, Doubt::kNeverRuns,
                      "%s in '%s' of the %s shader never runs: it stands behind a RET",
                      nameOf(inst), function, sl::stageName(shader_));
}

// Null in main. Since places come in their order, the last function is most often the right one.
const ztFUNCTION* Reach::findFunction(uint32_t index) {
    if (lastFound_ && sl::holds(lastFound_, index)) return lastFound_;
    const ztFUNCTION* routine = routinesOf(shader_).find(
        [&](const ztFUNCTION* routine) { return sl::holds(routine, index); });
    if (routine) lastFound_ = routine;
    return routine;
}

// ---------------------------------------------------------------- jumps

namespace {

// Whether the instruction counts only together with the one before it. checkGroups() has seen that
// no BITEXTRACT or BITINSERT stands alone.
bool isWithinGroup(std::span<const Inst> code, uint32_t index) {
    if (!index || index >= code.size()) return false;
    return sl::hasFlag(code[index - 1], sl::kTextureModifier) ||
           (code[index - 1].opcode == ztSL_IMAGE_SAMPLER &&
            sl::hasFlag(code[index], sl::kImageAccess)) ||
           code[index].opcode == ztSL_BITEXTRACT || code[index].opcode == ztSL_BITINSERT;
}

}  // namespace

// Refuses a jump between instructions that mean something only side by side, and one from outside
// into a function. Its first instruction is no such target: main steps over functions, so the label
// is meant for what follows. Jumps out of a function have been refused by checkJumps().
ztSTATUS Reach::checkTarget(const Inst& jump, uint32_t index) {
    const uint32_t target = jump.target.index;
    if (target > codeOf(shader_).size())
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader goes to instruction %u, and there are %u",
                          nameOf(jump), sl::stageName(shader_), target,
                          static_cast<uint32_t>(codeOf(shader_).size()));
    if (isWithinGroup(codeOf(shader_), target))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader leads into a group: its label stands between %s and "
                          "the %s that needs it",
                          nameOf(jump), sl::stageName(shader_), nameOf(codeOf(shader_)[target - 1]),
                          nameOf(codeOf(shader_)[target]));
    // Most jumps pass no border of a function, and need no search for the one that they enter.
    if (!isInStretch(index)) {
        stretchStart_ = 0, stretchEnd_ = UINT32_MAX;
        for (const ztFUNCTION* routine : routinesOf(shader_)) {
            for (const uint32_t border : {routine->codeStart, sl::codeEndOf(routine)}) {
                if (border <= index) stretchStart_ = std::max(stretchStart_, border);
                if (border > index) stretchEnd_ = std::min(stretchEnd_, border);
            }
        }
    }
    if (isInStretch(target) || target == stretchEnd_) return ztSTATUS_OK;
    const ztFUNCTION* entered = routinesOf(shader_).find([&](const ztFUNCTION* routine) {
        return sl::holds(routine, target) && target != routine->codeStart &&
               !sl::holds(routine, index);
    });
    if (!entered) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader goes to a label within the function '%s'", nameOf(jump),
                      sl::stageName(shader_), entered->name);
}

namespace {

// As a counter that grows by 0.
bool addsNothing(const Inst& inst) {
    if (inst.opcode != ztSL_ADD && inst.opcode != ztSL_SUB) return false;
    const Source sum = sl::sourceOf(inst, 0), step = sl::sourceOf(inst, 1);
    return step.isConstant() && !step.longBits() && sum.isTemp() && !sum.hasModifier() &&
           sum.number() == sl::targetOf(inst).number() &&
           sl::componentsRead(sum.swizzle, inst.target.enable) == inst.target.enable;
}

bool isWrittenIn(std::span<const Inst> code, const sl::TempUse& read) {
    const auto writes = [&](const sl::TempUse& use) {
        const uint32_t first = use.temp + use.offset, wanted = read.temp + read.offset;
        return use.isWritten() &&
               (use.isIndexed || (first < wanted + read.count && wanted < first + use.count &&
                                  use.components & read.components));
    };
    return std::ranges::any_of(code, [&](const Inst& inst) {
        return !addsNothing(inst) && std::ranges::any_of(sl::tempsOf(inst), writes);
    });
}

constexpr size_t kLongLoop = 256;  // many nested ones would take long

// The functions that a call runs: the one that it names, and those which that calls. None when they
// are many or long, or when nobody can say all that they do.
class Callees {
  public:
    Callees(const ztSHADER* shader, const Inst& call) : shader_(shader) {
        bool isKnown = add(call);
        for (uint32_t i = 0; i < count_; ++i)  // the list grows on the way
            for (const Inst& inst : codeOf(shader, functions_[i]))
                isKnown =
                    isKnown && inst.opcode != ztSL_KILL && (inst.opcode != ztSL_CALL || add(inst));
        if (!isKnown) count_ = 0;
    }
    bool areKnown() const { return count_; }
    bool write(const sl::TempUse& read) const {
        return std::any_of(functions_, functions_ + count_, [&](const ztFUNCTION* function) {
            return isWrittenIn(codeOf(shader_, function), read);
        });
    }

  private:
    bool add(const Inst& call) {
        const ztFUNCTION* callee = calleeOf(shader_, call);
        if (std::find(functions_, functions_ + count_, callee) != functions_ + count_) return true;
        const size_t length = callee ? codeOf(shader_, callee).size() : 0;
        length_ += length;
        if (!length || length_ >= kLongLoop || count_ == std::size(functions_)) return false;
        functions_[count_++] = callee;
        return true;
    }

    const ztSHADER* shader_;
    const ztFUNCTION* functions_[8];
    uint32_t count_ = 0;
    size_t length_ = 0;
};

// Forward, or on with a loop around this one.
bool leadsOut(const ztSHADER* shader, std::span<const Inst> loop, const Inst& inst) {
    return sl::isJump(inst) && (inst.target.index > indexOf(shader, loop.back()) ||
                                inst.target.index < indexOf(shader, loop.front()));
}

// The jump that alone decides, each time round, whether the loop goes on: its first or its last
// one. Null where there may be others.
const Inst* onlyTest(const ztSHADER* shader, std::span<const Inst> loop) {
    const Inst& last = loop.back();
    const Inst* test = last.target.condition ? &last : nullptr;
    bool isFirst = true;
    for (const Inst& inst : loop.first(loop.size() - 1)) {
        if (inst.opcode == ztSL_RET || inst.opcode == ztSL_KILL ||
            (inst.opcode == ztSL_CALL && !Callees(shader, inst).areKnown()))
            return nullptr;
        if (!sl::isJump(inst)) continue;
        if (leadsOut(shader, loop, inst)) {
            if (test || !isFirst || !inst.target.condition) return nullptr;
            test = &inst;
        }
        isFirst = false;
    }
    return test;
}

// Whether a temp has the same value at an instruction each time round: nothing in the loop writes
// it, or each round makes it of what is the same. Notes whether it is counted on the way.
bool isSameAt(const ztSHADER* shader, std::span<const Inst> loop, const Inst& reader,
              const sl::TempUse& read, bool& isCounted, uint32_t steps = 4) {
    const uint32_t start = indexOf(shader, loop.front()), end = indexOf(shader, reader);
    for (const Inst& inst : loop) {
        const uint32_t index = indexOf(shader, inst), target = inst.target.index;
        if (inst.opcode == ztSL_CALL && Callees(shader, inst).write(read)) return false;
        if (!sl::isJump(inst) || target <= start || target > end) continue;
        const uint32_t first = std::min(index, target), last = std::max(index, target);
        if (isWrittenIn(codeOf(shader).subspan(first, last - first), read)) return false;
    }
    for (uint32_t i = end - start; i--;) {
        const Inst& maker = loop[i];
        if (!isWrittenIn({&maker, 1}, read)) continue;
        const bool isStep = maker.opcode == ztSL_ADD || maker.opcode == ztSL_SUB;
        if (!steps || (!isStep && maker.opcode != ztSL_MOV) || sl::targetOf(maker).isIndexed() ||
            read.components & ~maker.target.enable)
            return false;
        isCounted |= isStep && sl::sourceOf(maker, 1).isConstant();
        return std::ranges::all_of(sl::tempsOf(maker), [&](const sl::TempUse& use) {
            return !use.isRead() ||
                   (!use.isIndexed && isSameAt(shader, loop, maker, use, isCounted, steps - 1));
        });
    }
    return !isWrittenIn(loop, read);
}

// What each round makes of constants in a temp that isSameAt() an instruction.
std::optional<uint32_t> valueAt(std::span<const Inst> loop, const Inst& reader,
                                const sl::TempUse& read) {
    for (size_t i = &reader - loop.data(); i-- > 0;) {
        const Inst& maker = loop[i];
        if (!isWrittenIn({&maker, 1}, read)) continue;
        Inst known = maker;
        for (const sl::TempUse& use : sl::tempsOf(maker)) {
            if (!use.isRead()) continue;
            const uint32_t which = use.place == sl::Place::Source1;
            const std::optional<uint32_t> value = valueAt(loop, maker, use);
            if (!value || sl::sourceOf(known, which).hasModifier()) return std::nullopt;
            sl::setSource(known, which, sl::constant(*value, known.source[which].format));
        }
        return sl::opt::ztOpt_EvaluateConstantCode(known);
    }
    return std::nullopt;
}

// Whether the last jump of a loop finds, by constants alone, that there is no second round.
bool endsAtOnce(std::span<const Inst> loop, const Inst& test, const sl::TempUse& counter) {
    const Source end = sl::sourceOf(test, 1);
    if (&test != &loop.back() || !end.isConstant()) return false;
    const std::optional<uint32_t> value = valueAt(loop, test, counter);
    return value && sl::opt::conditionHolds(test.target.condition, *value, end.bits(),
                                            test.source[0].format) == false;
}

// Whether a counter is set within its loop, so that what is counted is lost:
//
//     again:  MOV i2.x, 0
//             ADD t1, t1, t3
//             ADD i2.x, i2.x, 1
//             JMP.L again, i2.x, 4      always finds 1
//
// A loop that is to run once may set what it tests, and does not count it.
bool isSetAnew(const ztSHADER* shader, std::span<const Inst> loop, const Inst& test,
               const sl::TempUse& read) {
    const uint32_t start = indexOf(shader, loop.front()), end = indexOf(shader, test);
    bool isCounted = isWrittenIn(loop.subspan(end - start), read);
    return isSameAt(shader, loop, test, read, isCounted) && isCounted &&
           !endsAtOnce(loop, test, read);
}

// No unsigned number is less than 0. The last jump of a loop leads back, and any other one out.
bool neverLeaves(std::span<const Inst> loop, const Inst& test) {
    const uint32_t condition = &test == &loop.back() ? ztSL_COND_GE : ztSL_COND_L;
    const Source zero = sl::sourceOf(test, 1);
    return test.target.condition == condition && test.source[0].format == ztSL_UINT &&
           zero.format == ztSL_UINT && zero.isConstant() && !zero.bits();
}

// Whether it computes the counter from its last value and a constant.
bool isStep(const Inst& inst, const sl::TempUse& counter) {
    const Source last = sl::sourceOf(inst, 0), step = sl::sourceOf(inst, 1);
    return step.isConstant() && last.isTemp() && !last.hasModifier() && !last.isIndexed() &&
           !last.offset() && last.number() == counter.temp && !sl::isLong(step.format) &&
           sl::componentsRead(last.swizzle, counter.components) == counter.components;
}

// By how much it moves the counter: 1 for up, -1 for down, and 0 where that is not sure.
int32_t stepOf(const Inst& inst, const sl::TempUse& counter) {
    if ((inst.opcode != ztSL_ADD && inst.opcode != ztSL_SUB) || !isStep(inst, counter)) return 0;
    const bool isNegative = sl::sourceOf(inst, 1).bits() >> 31;
    return isNegative == (inst.opcode == ztSL_SUB) ? 1 : -1;
}

bool isSigned(uint32_t format) {
    return sl::isFloat(format) || sl::isSigned(format);
}

// Whether the test ends the loop when the counter is less, and each round makes it more, or the
// other way round. Its sense may be wrong. An unsigned one may be meant to pass 0.
bool countsAway(std::span<const Inst> loop, const Inst& test) {
    const uint32_t condition = test.target.condition;
    const bool isLess = condition == ztSL_COND_L || condition == ztSL_COND_LE;
    const bool isMore = condition == ztSL_COND_G || condition == ztSL_COND_GE;
    if (!isLess && !isMore) return false;
    const sl::TempUses temps = sl::tempsOf(test);
    const auto counter = std::ranges::find(temps, sl::Place::Source0, &sl::TempUse::place);
    if (counter == temps.end()) return false;
    int32_t way = 0;
    for (const Inst& inst : loop) {
        const auto isWritten = [&](const sl::TempUse& use) { return isWrittenIn({&inst, 1}, use); };
        if (inst.opcode == ztSL_CALL) return false;
        if (std::ranges::none_of(temps, isWritten)) continue;
        const int32_t step = isWritten(*counter) ? stepOf(inst, *counter) : 0;
        if (!step || (way && way != step)) return false;
        way = step;
    }
    const bool endsWhenLess = isLess != (&test == &loop.back());
    return way == (endsWhenLess ? 1 : -1);
}

// The constant that the counter has before the loop; null where nobody knows.
const Inst* startOf(const ztSHADER* shader, std::span<const Inst> loop,
                    const sl::TempUse& counter) {
    const uint32_t end = indexOf(shader, loop.front());
    const auto isWritten = [&](const Inst& inst) { return isWrittenIn({&inst, 1}, counter); };
    uint32_t index = end;
    do {
        if (!index--) return nullptr;
        const Inst& inst = shader->code[index];
        if (sl::isJump(inst) || inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET) return nullptr;
    } while (!isWritten(shader->code[index]));
    const Inst& start = shader->code[index];
    const bool isKnown = start.opcode == ztSL_MOV && sl::sourceOf(start, 0).isConstant() &&
                         !sl::targetOf(start).isIndexed();
    return isKnown ? &start : nullptr;
}

// Runs a loop that has constants for the start, the step and the end of its counter, and finds
// whether this comes back to a value that it had:
//
//             MOV i2.x, 0
//     again:  JMP.GE end, i2.x, 64
//             LSHIFT i2.x, i2.x, 1      0 again
//             JMP again
//
// One that counts away from its end may do so for ever, too, if it has no sign.
bool runsForEver(const ztSHADER* shader, std::span<const Inst> loop, const Inst& test) {
    constexpr uint32_t kMostRounds = 1024;
    const Source end = sl::sourceOf(test, 1);
    const sl::TempUses temps = sl::tempsOf(test);
    if (temps.end() - temps.begin() != 1 || !temps.begin()->isPlain() || end.isTemp() ||
        end.isUniform() || end.kind == ztSL_KIND_ATTRIBUTE || sl::sourceOf(test, 0).hasModifier())
        return false;
    const sl::TempUse& counter = *temps.begin();
    const Inst* step = nullptr;
    for (const Inst& inst : loop) {
        if (inst.opcode == ztSL_CALL) return false;
        if (!isWrittenIn({&inst, 1}, counter)) continue;
        if (step || !isStep(inst, counter)) return false;
        step = &inst;
    }
    const Inst* start = step ? startOf(shader, loop, counter) : nullptr;
    const uint32_t format = test.source[0].format;
    if (!start || sl::isFloat(format) || sl::isFloat(step->target.format)) return false;
    uint32_t value = sl::sourceOf(*start, 0).bits(), earlier = value;
    const auto count = [&] {
        const auto next = sl::opt::integerResult(step->opcode, sl::isSigned(step->target.format),
                                                 value, sl::sourceOf(*step, 1).bits());
        value = next.value_or(value);
        return next.has_value();
    };
    for (uint32_t round = 1; round <= kMostRounds; ++round) {
        if (step < &test && !count()) return false;
        const auto holds =
            sl::opt::conditionHolds(test.target.condition, value, end.bits(), format);
        if (!holds || *holds != (&test == &loop.back())) return false;
        if (step > &test && !count()) return false;
        if (value == earlier) return true;
        if (std::has_single_bit(round)) earlier = value;
    }
    return countsAway(loop, test);
}

// Whether all that a loop tests is the same each time round, and some of it lies in temps.
bool testsNothingNew(std::span<const Inst> loop) {
    constexpr uint32_t kMostTemps = 8;  // each goes over the loop
    uint32_t temps = 0;
    for (const Inst& inst : loop) {
        if (inst.opcode == ztSL_CALL) return false;
        const bool isTest = sl::isJump(inst) || inst.opcode == ztSL_RET || inst.opcode == ztSL_KILL;
        if (!isTest || !inst.target.condition) continue;
        for (const sl::TempUse& use : sl::tempsOf(inst))
            if (use.isIndexed || ++temps > kMostTemps || isWrittenIn(loop, use)) return false;
    }
    return temps;
}

// Whether some way leads from the first instruction of a loop to its last one.
bool comesRound(const ztSHADER* shader, std::span<const Inst> loop) {
    const uint32_t start = indexOf(shader, loop.front());
    bool isReached[kLongLoop] = {true};
    for (uint32_t i = 0; i + 1 < loop.size(); ++i) {
        const Inst& inst = loop[i];
        if (!isReached[i]) continue;
        const uint32_t target = inst.target.index - start;
        if (sl::isJump(inst) && target < loop.size()) isReached[target] = true;
        const bool isEnd = sl::isJump(inst) || inst.opcode == ztSL_RET || inst.opcode == ztSL_KILL;
        if (!isEnd || inst.target.condition) isReached[i + 1] = true;
    }
    return isReached[loop.size() - 1];
}

// Whether the last jump of the stretch is a `continue`: others behind it lead to the same head, and
// none from outside leads past the head into the stretch.
bool isContinue(const ztSHADER* shader, std::span<const Inst> stretch) {
    const uint32_t start = indexOf(shader, stretch.front()), end = indexOf(shader, stretch.back());
    bool goesOn = false;
    for (const Inst& inst : codeOf(shader)) {
        const uint32_t index = indexOf(shader, inst), target = inst.target.index;
        if (!sl::isJump(inst) || (index >= start && index <= end)) continue;
        if (target > start && target <= end) return false;
        goesOn |= target == start && index > end;
    }
    return goesOn;
}

}  // namespace

// The counter of a loop may have been forgotten. A test of uniforms alone may be meant to keep the
// loop from ever running.
bool Reach::testsTheSame(std::span<const Inst> loop, const Inst& test) const {
    if (neverLeaves(loop, test)) return true;
    const auto isChanged = [&](const sl::TempUse& use) {
        if (use.isIndexed) return true;
        if (isSetAnew(shader_, loop, test, use)) return false;
        return isWrittenIn(loop, use) || std::ranges::any_of(loop, [&](const Inst& inst) {
                   return inst.opcode == ztSL_CALL && Callees(shader_, inst).write(use);
               });
    };
    const sl::TempUses temps = sl::tempsOf(test);
    return temps.begin() != temps.end() && std::ranges::none_of(temps, isChanged);
}

// A loop ends by a jump behind it, by a RET or KILL, or perhaps by what it calls.
void Reach::noteJump(const Inst& jump, uint32_t index) {
    const uint32_t target = jump.target.index;
    const auto loop = target < index ? codeOf(shader_).subspan(target, index + 1 - target)
                                     : std::span<const Inst>();
    const auto isExit = [&](const Inst& inst) { return leadsOut(shader_, loop, inst); };
    farthestTarget_ = std::max(farthestTarget_, target);
    if (target == index)
        TZC_WARN_ONCE(handed_, Doubt::kNeverRuns,
                      "%s in the %s shader goes to itself, and never ends", nameOf(jump),
                      sl::stageName(shader_));
    else if (!jump.target.condition && target < index && exitEnd_ <= target &&
             std::ranges::none_of(loop, isExit))
        TZC_WARN_ONCE(handed_, Doubt::kNeverRuns,
                      "%s in the %s shader closes a loop that nothing leaves", nameOf(jump),
                      sl::stageName(shader_));
    else if (target < index && loop.size() < kLongLoop)
        warnOfTest(jump, loop);
}

void Reach::warnOfTest(const Inst& jump, std::span<const Inst> loop) {
    const Inst* test = onlyTest(shader_, loop);
    if (test && testsTheSame(loop, *test))
        TZC_WARN_ONCE(handed_, Doubt::kNeverRuns,
                      "%s in the %s shader closes a loop whose test always finds the same, and "
                      "which never ends unless it does at once",
                      nameOf(jump), sl::stageName(shader_));
    else if (test && isSigned(test->source[0].format) && countsAway(loop, *test))
        TZC_WARN_ONCE(handed_, Doubt::kNeverRuns,
                      "%s in the %s shader closes a loop that counts away from its end: a JMP out "
                      "of it has the condition that ends it",
                      nameOf(jump), sl::stageName(shader_));
    else if (test && runsForEver(shader_, loop, *test))
        TZC_WARN_ONCE(handed_, Doubt::kNeverRuns,
                      "%s in the %s shader closes a loop whose counter never comes to its end",
                      nameOf(jump), sl::stageName(shader_));
    else
        warnOfNoStep(jump, loop);
}

// Once the jump is taken, all tests find what they found before, and it is taken again. So ends a
// `continue` that leads to the head of its loop:
//
//     again:  JMP.GE end, i2.x, 4
//             JMP.EQ again, i2.x, 2     i2.x stays 2
//             ADD t1, t1, t3
//             ADD i2.x, i2.x, 1
//             JMP again
void Reach::warnOfNoStep(const Inst& jump, std::span<const Inst> stretch) {
    constexpr uint32_t kMostLooks = 4;  // each goes over all code
    if (looks_ == kMostLooks || !comesRound(shader_, stretch) || !testsNothingNew(stretch)) return;
    ++looks_;
    if (isContinue(shader_, stretch))
        TZC_WARN_ONCE(
            handed_, Doubt::kNeverRuns,
            "%s in the %s shader leads back to tests that find the same again, and so for "
            "ever: a `continue` goes on where the loop counts",
            nameOf(jump), sl::stageName(shader_));
}

bool followJump(const Inst& jump, sl::Scratch<bool>& isEntered, uint32_t& index) {
    const uint32_t target = jump.target.index;
    if (std::exchange(isEntered[target], true) || target >= index) return !sl::isGoto(jump);
    index = target - 1;  // the walk is about to take the next one
    return true;
}

}  // namespace tzc::tree
