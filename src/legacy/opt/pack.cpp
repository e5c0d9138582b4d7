// Register packing, the last step of the optimiser: the temps get new numbers without gaps. They
// keep their order, and all that an index or an offset can reach counts as used, so every stride
// stays as it is.
#include "legacy/opt/optimizer.h"
#include "legacy/shader/code/calls.h"
#include "support/destroyed.h"
#include "tzc/debuginfo.h"
#include "tzc/legacy/link.h"

using namespace tzc;
using namespace tzc::sl;

namespace {

constexpr ztSTATUS kNoShader = static_cast<ztSTATUS>(19);  // callers know the bare number
// The shader's tempRegCount, which drivers see, has so many more than are in use. A variable whose
// temps are gone names the first of them.
constexpr uint32_t kSpareTemps = 2;

class Packer {
  public:
    explicit Packer(ztSHADER* shader) : shader_(shader), code_(codeOf(shader)) {}

    // Changes nothing unless all allocations succeed.
    ztSTATUS pack() {
        TZC_TRY(owners_.build(shader_));
        TZC_TRY(findLiveCode());
        TZC_TRY(temps_.grow(opt::countTemps(shader_) + 1));
        markOperands();
        markDeclarations();
        number();
        for (uint32_t i = 0; i < code_.size(); ++i) {
            if (!isLive_[i]) code_[i] = {};
            // Never fails: no number grows, so each fits where the old one was.
            TZC_TRY(
                renumberTemps(code_[i], [&](const TempUse& use) { return numberOf(use.temp); }));
        }
        for (ztFUNCTION* routine : routinesOf(shader_)) renumber(routine);
        for (ztVARIABLE* variable : variablesOf(shader_)) renumber(variable);
        for (ztOUTPUT* output : outputsOf(shader_))
            if (output->tempIndex != ztNO_TEMP) output->tempIndex = numberOf(output->tempIndex);
        renumberMatrixProducts();
        renumberDebugLocations();
        shader_->tempRegCount = firstFree_ + kSpareTemps;
        return ztSTATUS_OK;
    }

  private:
    struct Temp {
        const ztVARIABLE* variable;
        uint32_t number;
        bool isUsed;
        bool isRangeUsed;
    };

    ztSTATUS reach(const ztFUNCTION* routine, Scratch<uint32_t>& work) {
        if (!routine || !routine->codeLength || isLive(routine)) return ztSTATUS_OK;
        for (uint32_t i = routine->codeStart; i < codeEndOf(routine) && i < code_.size(); ++i) {
            isLive_[i] = true;
            if (code_[i].opcode == ztSL_CALL) TZC_TRY(work.push(i));
        }
        return ztSTATUS_OK;
    }

    ztSTATUS findLiveCode() {
        TZC_TRY(isLive_.grow(code_.size()));
        Scratch<uint32_t> work;
        for (uint32_t i = 0; i < code_.size(); ++i) {
            isLive_[i] = !owners_.at(i);
            if (isLive_[i] && code_[i].opcode == ztSL_CALL) TZC_TRY(work.push(i));
        }
        for (const ztKERNEL_FUNCTION* kernel : kernelsOf(shader_))
            if (kernel == shader_->currentKernelFunction || kernel->isCalledByKernel)
                TZC_TRY(reach(&kernel->function, work));
        while (work.size()) TZC_TRY(reach(owners_.calleeOf(code_[work.pop()]), work));
        return ztSTATUS_OK;
    }

    bool isLive(const ztFUNCTION* routine) const {
        return routine->codeLength && routine->codeStart < code_.size() &&
               isLive_[routine->codeStart];
    }

    void mark(TempRange range) {
        for (uint32_t temp = range.first; temp < std::min(range.end, temps_.size()); ++temp)
            temps_[temp].isUsed = true;
    }

    static TempRange liveTempsOf(const ztVARIABLE* variable) {
        return variable->flags & ztVARIABLE_FLAG_UNUSED ? TempRange{} : tempRangeOf(variable);
    }

    void markOperands() {
        for (const ztVARIABLE* variable : variablesOf(shader_))
            for (uint32_t temp = liveTempsOf(variable).first; temp < liveTempsOf(variable).end;
                 ++temp)
                temps_[temp].variable = variable;
        for (uint32_t i = 0; i < code_.size(); ++i) {
            if (!isLive_[i]) continue;
            for (const TempUse& use : tempsOf(code_[i])) {
                mark({use.temp, use.temp + use.offset + use.count});
                Temp& temp = temps_[use.temp];
                if (!use.isPlain() && temp.variable && !std::exchange(temp.isRangeUsed, true))
                    mark(indexingRangeOf(shader_, temp.variable));
            }
        }
    }

    bool isUsed(TempRange range) const {
        for (uint32_t temp = range.first; temp < std::min(range.end, temps_.size()); ++temp)
            if (temps_[temp].isUsed) return true;
        return false;
    }

    void markDeclarations() {
        for (const ztOUTPUT* output : outputsOf(shader_)) mark(opt::tempsOfOutput(output));
        for (const ztFUNCTION* routine : routinesOf(shader_)) {
            if (!isLive(routine)) continue;
            // The first temp of its range needs a number, even if no code names it.
            if (routine->tempCount) mark({routine->firstTemp, routine->firstTemp + 1});
            for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
                mark({argument.temp, argument.temp + 1});
            for (const ztVARIABLE* local : localVariablesOf(routine)) mark(liveTempsOf(local));
        }
        for (const ztVARIABLE* variable : variablesOf(shader_))
            if (isUsed(liveTempsOf(variable))) mark(liveTempsOf(variable));
    }

    // What all kernels of a program share keeps its number.
    void number() {
        const uint32_t kept = shader_->type == ztSHADER_TYPE_CL ? shader_->sharedTempCount : 0;
        firstFree_ = kept;
        for (uint32_t temp = 0; temp < temps_.size(); ++temp)
            if (temps_[temp].isUsed) temps_[temp].number = temp < kept ? temp : firstFree_++;
    }
    uint32_t numberOf(uint32_t temp) const {
        return temp < temps_.size() ? temps_[temp].number : 0;
    }

    // The front end's hints name temps too. One that names a temp which is gone goes with it.
    void renumberMatrixProducts() const {
        constexpr uint32_t kTemp = ztHINT_OPERAND(ztSL_KIND_TEMP, 0);
        const auto follow = [&](uint32_t& word, uint32_t kind) {
            const uint32_t temp = word & ztSL_NUMBER_MASK;
            if (word - temp != kind) return true;
            word = kind | numberOf(temp);
            return isUsed({temp, temp + 1});
        };
        for (ztINDEX_LIST** at = &shader_->codeIndexLists[ztLIST_MATRIX_PRODUCTS]; *at;) {
            ztINDEX_LIST* hint = *at;
            if (follow(hint->index, 0) && follow(hint->data[0], kTemp) &&
                follow(hint->data[1], kTemp)) {
                at = &hint->next;
            } else {
                *at = hint->next;
                release(hint);
            }
        }
    }

    // A debugger finds a variable by its temps. One whose temps are gone has no place.
    void renumberDebugLocations() const {
        if (!shader_->debugInfo) return;
        const TZC_DI_CONTEXT& info = *shader_->debugInfo;
        for (TZC_DI_SW_LOCATION& location : std::span(info.swLocs, info.swLocCount)) {
            if (!location.isRegister || location.isUniform) continue;
            uint32_t first = location.regFirst;
            uint32_t end = std::min(location.regLast + 1u, temps_.size());
            while (first < end && !temps_[first].isUsed) ++first;
            while (first < end && !temps_[end - 1].isUsed) --end;
            const bool isKept = first < end;
            location.regFirst = isKept ? static_cast<uint16_t>(numberOf(first)) : TZC_DI_NONE;
            location.regLast = isKept ? static_cast<uint16_t>(numberOf(end - 1)) : TZC_DI_NONE;
        }
    }

    void renumber(ztVARIABLE* variable) const {
        if (!tempRangeOf(variable).size()) return;
        const bool isKept =
            liveTempsOf(variable).size() && isUsed({variable->tempIndex, variable->tempIndex + 1});
        variable->tempIndex = isKept ? numberOf(variable->tempIndex) : firstFree_;
        if (!isKept) variable->flags |= ztVARIABLE_FLAG_UNUSED;
    }

    void renumber(ztFUNCTION* routine) const {
        if (!isLive(routine)) {
            routine->flags |= ztFUNCTION_FLAG_NOT_CALLED;
            return;
        }
        const uint32_t first = routine->firstTemp;
        if (routine->tempCount) {
            uint32_t last = std::min(routine->lastTemp, temps_.size() - 1);
            while (last > first && !temps_[last].isUsed) --last;
            routine->firstTemp = numberOf(first);
            routine->lastTemp = numberOf(std::max(first, last));
            routine->tempCount = routine->lastTemp - routine->firstTemp + 1;
        } else {
            // Where an empty range begins means nothing, and only shows in stored shaders: behind
            // the temp that it named, or at 0 if that is gone.
            routine->firstTemp = isUsed({first, first + 1}) ? numberOf(first) + 1 : 0;
            routine->lastTemp = 0;
        }
        for (ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
            argument.temp = numberOf(argument.temp);
        // Those that the shader lists too are renumbered there.
        for (ztVARIABLE* local : localVariablesOf(routine))
            if (variablesOf(shader_).at(local->index) != local) renumber(local);
    }

    ztSHADER* shader_;
    std::span<ztSL_INSTRUCTION> code_;
    CodeOwners owners_;
    Scratch<bool> isLive_;
    Scratch<Temp> temps_;
    uint32_t firstFree_ = 0;
};

}  // namespace

ztSTATUS ztSHADER_PackRegister(ztSHADER* shader) {
    if (!shader) return kNoShader;
    TZC_TRY(checkNotDestroyed(shader));
    // Without memory it stays unpacked, which is as right.
    (void)Packer(shader).pack();
    return ztSTATUS_OK;
}
