// What a front end may have forgotten in the code of a stage, or cannot have meant. Whatever comes
// later in a link takes the code for sound.
#include <bit>
#include <utility>

#include "legacy/link/phases.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"

namespace tzc::tree {

namespace {

using Inst = ztSL_INSTRUCTION;
using sl::Source;

bool compares(const Inst& inst) {
    return sl::isJump(inst) || inst.opcode == ztSL_KILL || inst.opcode == ztSL_SET ||
           inst.opcode == ztSL_CMP;
}

uint32_t neededSources(const Inst& inst) {
    if (!compares(inst)) return sl::opcodeInfo(inst.opcode).sourceCount;
    if (inst.target.condition == ztSL_ALWAYS) return 0;
    return inst.target.condition < ztSL_COND_NZ ? 2 : 1;  // from NZ on one is tested
}

// Components that a register of the type does not have, of those that the result depends on.
uint32_t componentsBeyond(const Inst& inst, const Source& source, const ztSHADER_TYPE_INFO& type) {
    if (!sl::hasFlag(inst, sl::kPerComponent) && !sl::isDotProduct(inst)) return 0;
    if (!type.components || type.isPacked) return 0;
    return sl::componentsRead(source.swizzle, sl::positionsRead(inst)) &
           ~sl::firstComponents(type.components);
}

class HandedOver {
  public:
    explicit HandedOver(const ztSHADER* shader) : shader_(shader) {}

    ztSTATUS check() {
        TZC_TRY(checkFunctions());
        TZC_TRY(written_.grow(shader_->tempRegCount));
        TZC_TRY(read_.grow(shader_->tempRegCount));
        for (const Inst& inst : codeOf(shader_)) {
            if (inst.opcode == ztSL_NOP) continue;
            TZC_TRY(checkSources(inst));
            if (inst.opcode == ztSL_CALL) TZC_TRY(checkCallee(inst));
            if (!inst.target.enable) warnOfNoTarget(inst);
            noteTemps(inst);
        }
        warnOfUnwrittenTemp();
        return ztSTATUS_OK;
    }

  private:
    static const char* nameOf(const Inst& inst) { return sl::opcodeInfo(inst.opcode).name; }

    // What comes behind would belong to the function.
    ztSTATUS checkFunctions() const {
        const ztFUNCTION* open = shader_->currentFunction;
        if (!open) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the function '%s' of the %s shader has no end",
                          open->name, sl::stageName(shader_));
    }

    ztSTATUS checkSources(const Inst& inst) {
        const uint32_t needed = neededSources(inst);
        for (const uint32_t which : {0u, 1u}) {
            const Source source = sl::sourceOf(inst, which);
            if (source.kind == ztSL_KIND_NONE) {
                if (which >= needed) continue;
                return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader has no %s source",
                                  nameOf(inst), sl::stageName(shader_), which ? "second" : "first");
            }
            if (source.isUniform()) TZC_TRY(checkUniform(inst, source, which));
            if (source.kind == ztSL_KIND_ATTRIBUTE) TZC_TRY(checkInput(inst, source, which));
        }
        return ztSTATUS_OK;
    }

    ztSTATUS checkUniform(const Inst& inst, const Source& source, uint32_t which) {
        const ztUNIFORM* uniform = sl::uniformByNumber(shader_, source.number());
        if (!uniform) return ztSTATUS_OK;
        const bool readsTexture = sl::hasFlag(inst, sl::kTextureLoad);
        // Images are textures too, in OpenCL.
        const uint32_t category = sl::typeInfoOf(uniform).category;
        const bool isValue = category >= ztCATEGORY_FLOAT && category <= ztCATEGORY_FIXED;
        if (readsTexture && !which && isValue) return refuseTexture(uniform);
        if (sl::isSampler(uniform) && (computes(inst) || (readsTexture && which)))
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s in the %s shader takes the sampler '%s' for a value",
                              nameOf(inst), sl::stageName(shader_), uniform->name);
        warnOfComponents(inst, source, uniform);
        return ztSTATUS_OK;
    }

    ztSTATUS checkInput(const Inst& inst, const Source& source, uint32_t which) {
        const ztATTRIBUTE* input = attributesOf(shader_).at(source.number());
        if (!input) return ztSTATUS_OK;
        if (!which && sl::hasFlag(inst, sl::kTextureLoad)) return refuseTexture(input);
        warnOfComponents(inst, source, input);
        return ztSTATUS_OK;
    }

    template <class Record>
    ztSTATUS refuseTexture(const Record* record) const {
        return TZC_REFUSE(ztSTATUS_NOT_A_SAMPLER,
                          "the %s stage reads a texture through '%s', which is no sampler",
                          sl::stageName(shader_), sl::shownName(record));
    }

    static bool computes(const Inst& inst) {
        return compares(inst) || sl::hasFlag(inst, sl::kPerComponent) || sl::isDotProduct(inst);
    }

    // Packed code names labels only where nothing is defined.
    ztSTATUS checkCallee(const Inst& inst) const {
        if (!sl::isFunctionLabel(inst.target.index)) return ztSTATUS_OK;
        const ztFUNCTION* callee = routinesOf(shader_).find(
            [&](const ztFUNCTION* routine) { return routine->label == inst.target.index; });
        if (!callee || callee->codeLength || sl::isFromBuiltinLibrary(callee)) return ztSTATUS_OK;
        ztLABEL* label;
        if (ztSHADER_FindLabel(shader_, callee->label, &label) &&
            label->defined != ztLABEL_UNDEFINED)
            return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the %s shader calls the function '%s', which has no code",
                          sl::stageName(shader_), callee->name);
    }

    // ---------------------------------------------------------------- what is legal

    void warnOfNoTarget(const Inst& inst) {
        if (sl::roleOf(inst) != sl::Role::Written || sl::hasFlag(inst, sl::kSideEffect) ||
            std::exchange(warnedOfNoTarget_, true))
            return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader writes nothing: it enables no component",
                             nameOf(inst), sl::stageName(shader_));
    }

    template <class Record>
    void warnOfComponents(const Inst& inst, const Source& source, const Record* record) {
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(record);
        const uint32_t beyond = componentsBeyond(inst, source, type);
        if (!beyond || std::exchange(warnedOfComponents_, true)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader reads component %c of '%s', which has %u",
                             nameOf(inst), sl::stageName(shader_), "xyzw"[std::countr_zero(beyond)],
                             sl::shownName(record), type.components);
    }

    void noteTemps(const Inst& inst) {
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.isIndexed) {
                mayWriteAny_ |= use.isWritten();
                continue;
            }
            const uint64_t first = uint64_t{use.temp} + use.offset;
            for (uint64_t temp = first; temp < first + use.count && temp < read_.size(); ++temp) {
                if (use.isRead()) read_[temp] = 1;
                if (use.isWritten()) written_[temp] = 1;
            }
        }
    }

    // Of a program of kernels one is left, and what the others did is gone.
    void warnOfUnwrittenTemp() {
        if (mayWriteAny_ || shader_->type == ztSHADER_TYPE_CL) return;
        for (const ztFUNCTION* routine : routinesOf(shader_))
            for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
                markWritten(argument.temp, 1);
        for (const ztVARIABLE* variable : variablesOf(shader_))
            if (sl::isBuiltin(variable) && sl::hasTemps(variable))
                markWritten(variable->tempIndex, sl::registerCountOf(variable));
        for (uint32_t temp = 0; temp < read_.size(); ++temp) {
            if (!read_[temp] || written_[temp]) continue;
            const ztVARIABLE* variable = variablesOf(shader_).find([&](const ztVARIABLE* variable) {
                return sl::hasTemps(variable) &&
                       temp - variable->tempIndex < sl::registerCountOf(variable);
            });
            if (variable && linkLevel() != ztNURCG_LEGACY) continue;  // a pass of NUR tells of it
            if (variable)
                tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                     "the %s shader reads '%s', to which nothing writes",
                                     sl::stageName(shader_), sl::shownName(variable));
            else
                tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                     "the %s shader reads temp %u, to which nothing writes",
                                     sl::stageName(shader_), temp);
            return;
        }
    }
    void markWritten(uint32_t first, uint32_t count) {
        for (uint32_t temp = first; temp < written_.size() && temp - first < count; ++temp)
            written_[temp] = 1;
    }

    const ztSHADER* shader_;
    sl::Scratch<uint8_t> written_, read_;
    bool mayWriteAny_ = false;
    bool warnedOfNoTarget_ = false, warnedOfComponents_ = false;
};

}  // namespace

ztSTATUS checkHandedOver(const ztSHADER* shader) {
    return shader->flags & ztSHADER_FLAG_LINKED ? ztSTATUS_OK : HandedOver(shader).check();
}

}  // namespace tzc::tree
