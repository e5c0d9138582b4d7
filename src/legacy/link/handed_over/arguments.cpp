// Whether functions use their arguments as they declare them. A call moves nothing, so a wrong
// declaration shows only when an optimiser believes it, and drops what seems to be unused.
//
// The caller's side, an argument that nobody writes, is told of by temps.cpp, and what a kernel
// gets by kernels.cpp.
#include "legacy/link/handed_over/checks.h"
#include "legacy/link/handed_over/flow.h"

namespace tzc::tree {

namespace {

// And what its function does with it.
struct Argument {
    const ztFUNCTION* function;
    const ztFUNCTION_ARGUMENT* record;
    bool isRead;
    bool isReadFirst;       // before it is written, and in each call
    bool isReadBehindCall;  // the same, but the function has called another one by then
    bool isReadAbove;       // before it is written, unless a jump leads past that
    bool isWritten;
    bool isStarted;      // by more than sums of its last value and another
    uint8_t changed;     // the components that are written
    uint8_t readBeside;  // those that are read without any that it has
    bool isHandedOn;     // a call or an index may write it
};

class Arguments {
  public:
    explicit Arguments(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}

    ztSTATUS check() {
        for (const ztFUNCTION* function : routinesOf(shader_))
            for (const ztFUNCTION_ARGUMENT& record : argumentsOf(function)) {
                TZC_TRY(checkHasPlace(function, record));
                if (function->codeLength) TZC_TRY(all_.push({function, &record}));
            }
        if (!all_.size()) return ztSTATUS_OK;
        TZC_TRY(numbers_.grow(shader_->tempRegCount));
        for (uint32_t i = 0; i < all_.size(); ++i)
            if (all_[i].record->temp < numbers_.size()) numbers_[all_[i].record->temp] = i + 1;
        for (const ztFUNCTION* function : routinesOf(shader_)) noteUses(function);
        for (const Argument& argument : all_)
            if (const char* fault = faultOf(argument)) return warn(argument, fault);
        return std::ranges::any_of(all_, isChangedInput) ? warnOfLostResult() : ztSTATUS_OK;
    }

  private:
    ztSTATUS checkHasPlace(const ztFUNCTION* function, const ztFUNCTION_ARGUMENT& record) const {
        if (record.temp < sl::kMostTemps && record.enable <= ztSL_ENABLE_XYZW) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "an argument of '%s' in the %s shader has the temp 0x%x and the enable "
                          "0x%x: there is no such place",
                          function->name, sl::stageName(shader_), record.temp, record.enable);
    }

    // Null for any other temp. That of several functions is the last one's.
    Argument* argumentIn(uint32_t temp) const {
        const uint32_t number = temp < numbers_.size() ? numbers_[temp] : 0;
        return number ? &all_[number - 1] : nullptr;
    }
    static bool isChangedInput(const Argument& argument) {
        return argument.isWritten && argument.record->qualifier == ztARGUMENT_IN;
    }

    // What it hands on to another function may be written there, and an index may lead anywhere.
    void noteUses(const ztFUNCTION* function) {
        bool isBehindCall = false, writesAtIndex = false;
        bool isAtStart = true;  // up to the first jump all runs in its order
        bool hasLoop = false;
        for (const ztSL_INSTRUCTION& inst : codeOf(shader_, function)) {
            isBehindCall |= inst.opcode == ztSL_CALL;
            isAtStart &= !sl::isJump(inst) && !writesAtIndex;
            hasLoop |= sl::isJump(inst) && inst.target.index <= &inst - shader_->code;
            const sl::TempUses uses = sl::tempsOf(inst);
            for (const sl::TempUse& use : uses) {
                writesAtIndex |= use.isIndexed && use.isWritten();
                Argument* argument = argumentIn(use.temp + use.offset);
                if (!argument || argument->function != function) continue;
                // A copy may be in vain.
                const bool isUnset = !writesAtIndex && use.isRead() && !use.isWritten() &&
                                     !argument->isWritten && inst.opcode != ztSL_MOV;
                argument->isReadAbove |= isUnset && !isBehindCall;
                argument->isReadFirst |= isUnset && isAtStart && !isBehindCall;
                argument->isReadBehindCall |= isUnset && isAtStart && isBehindCall;
                argument->isRead |= use.isRead();
                argument->isWritten |= use.isWritten();
                const auto isSame = [&](const sl::TempUse& other) {
                    return other.isRead() && other.temp + other.offset == argument->record->temp;
                };
                argument->isStarted |= use.isWritten() && std::ranges::none_of(uses, isSame);
                if (use.isWritten())
                    argument->changed |= use.components;
                else if (inst.opcode != ztSL_MOV &&
                         !(use.components & declaredIn(function, argument->record->temp)))
                    argument->readBeside |= use.components;
            }
        }
        const bool mayWriteAny = isBehindCall || writesAtIndex;
        if (!mayWriteAny && !hasLoop) return;
        for (Argument& argument : all_) {
            if (argument.function != function) continue;
            argument.isHandedOn |= mayWriteAny;
            argument.isStarted |= writesAtIndex;
            argument.isReadAbove &= !hasLoop;
        }
    }

    // Whether anything but the function itself may write the temp.
    bool isGiven(const Argument& argument) const {
        const uint32_t temp = argument.record->temp;
        const auto writes = [&](const sl::TempUse& use) {
            return use.isWritten() && (use.isIndexed || temp - (use.temp + use.offset) < use.count);
        };
        const auto isResultIn = [&](const ztFUNCTION* other) {
            return !other->codeLength &&
                   std::ranges::count(argumentsOf(other), temp, &ztFUNCTION_ARGUMENT::temp);
        };
        return functionsOf(shader_).find(isResultIn) ||
               std::ranges::any_of(codeOf(shader_), [&](const ztSL_INSTRUCTION& inst) {
                   return !sl::holds(argument.function, &inst - shader_->code) &&
                          std::ranges::any_of(sl::tempsOf(inst), writes);
               });
    }

    const char* faultOf(const Argument& argument) const {
        if (!argument.isRead && !argument.isWritten) return nullptr;
        if (!argument.record->enable) return "has no components";
        if (argument.readBeside & ~argument.changed && !sl::asKernel(argument.function) &&
            handed_.markTold(Doubt::kComponents))
            return "is read in a component that ztFUNCTION_AddArgument has not enabled";
        if (argument.record->qualifier == ztARGUMENT_INOUT && argument.isWritten &&
            (argument.isReadAbove || argument.isReadBehindCall || !argument.isStarted) &&
            isCalled(shader_, argument.function) && !isGiven(argument))
            return "is a ztARGUMENT_INOUT, and no caller gives it a value";
        if (argument.record->qualifier != ztARGUMENT_OUT) return nullptr;
        if (sl::asKernel(argument.function))
            return "is a ztARGUMENT_OUT, and a kernel has no results";
        const bool isOnlySum = argument.isWritten && !argument.isStarted &&
                               !(argument.isHandedOn && isGiven(argument));
        const bool isReadFirst =
            argument.isReadFirst || (argument.isReadBehindCall && !isGiven(argument));
        if ((argument.isWritten && isReadFirst) || isOnlySum)
            return "is a ztARGUMENT_OUT, which it reads before it writes to it";
        return argument.isWritten || argument.isHandedOn
                   ? nullptr
                   : "is a ztARGUMENT_OUT, which it only reads";
    }

    // Whether some way leads from a CALL of its function to where the caller reads the input, as if
    // it were a result, and nothing writes there on that way.
    ztSTATUS findLateRead(const Argument& argument, bool& isThere) const {
        const std::span<const Inst> code = codeOf(shader_);
        const uint32_t temp = argument.record->temp;
        sl::Scratch<bool> isEntered;  // by such a way
        sl::Scratch<bool> isBorder;   // of a function
        TZC_TRY(isEntered.grow(code.size() + 1));
        TZC_TRY(isBorder.grow(code.size() + 1));
        for (const ztFUNCTION* function : routinesOf(shader_))
            isBorder[function->codeStart] = isBorder[sl::codeEndOf(function)] = true;
        bool isOnWay = false;
        for (uint32_t i = 0; i < code.size(); ++i) {
            const Inst& inst = code[i];
            isOnWay = (isOnWay && !isBorder[i]) || isEntered[i];
            if (inst.opcode == ztSL_CALL) {
                const ztFUNCTION* callee = calleeOf(shader_, inst);
                isOnWay =
                    callee == argument.function || (isOnWay && callee && !declaredIn(callee, temp));
            }
            if (!isOnWay) continue;
            for (const sl::TempUse& use : sl::tempsOf(inst)) {
                const bool isSame =
                    temp - (use.temp + use.offset) < use.count && use.components & argument.changed;
                if (!use.isIndexed && !isSame) continue;
                isThere |= isOnWay && !use.isIndexed && use.isRead();
                isOnWay &= !use.isWritten();
            }
            if (isThere) break;
            if (inst.opcode == ztSL_RET) isOnWay = false;
            if (isOnWay && sl::isJump(inst)) isOnWay = followJump(inst, isEntered, i);
        }
        return ztSTATUS_OK;
    }
    ztSTATUS warnOfLostResult() const {
        constexpr uint32_t kMostLooks = 16;  // each goes over all code
        uint32_t looks = 0;
        for (const Argument& argument : all_) {
            if (!isChangedInput(argument) || ++looks > kMostLooks) continue;
            bool isLost = false;
            TZC_TRY(findLateRead(argument, isLost));
            if (isLost)
                return warn(argument, "is a ztARGUMENT_IN, and read behind the call like a result");
        }
        return ztSTATUS_OK;
    }

    ztSTATUS warn(const Argument& argument, const char* fault) const {
        TZC_WARN(ztSTATUS_INVALID_DATA, "the argument of '%s' in temp %u of the %s shader %s",
                 argument.function->name, argument.record->temp, sl::stageName(shader_), fault);
        return ztSTATUS_OK;
    }

    HandedOver& handed_;
    const ztSHADER* shader_;
    sl::Scratch<Argument> all_;
    sl::Scratch<uint32_t> numbers_;  // for each temp that of its argument, from 1 on
};

}  // namespace

uint32_t declaredIn(const ztFUNCTION* function, uint32_t temp) {
    uint32_t components = 0;
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function))
        if (argument.temp == temp) components |= argument.enable;
    return components;
}

ztSTATUS checkArguments(HandedOver& handed) {
    return Arguments(handed).check();
}

}  // namespace tzc::tree
