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

// That compute with their sources in the format of the target.
bool isArithmetic(const Inst& inst) {
    switch (inst.opcode) {
        case ztSL_ADD:
        case ztSL_SUB:
        case ztSL_MUL:
        case ztSL_DIV:
        case ztSL_MOD:
        case ztSL_MIN:
        case ztSL_MAX:
        case ztSL_POW:
        case ztSL_RCP:
        case ztSL_RSQ:
        case ztSL_SQRT:
        case ztSL_EXP:
        case ztSL_LOG:
            return true;
        default:
            return sl::isDotProduct(inst);
    }
}

// Whether the first source is an address.
bool takesAddress(const Inst& inst) {
    switch (inst.opcode) {
        case ztSL_LOAD:
        case ztSL_LOAD_L:
        case ztSL_STORE:
        case ztSL_STORE1:
        case ztSL_STORE_L:
            return true;
        default:
            return sl::hasFlag(inst, sl::kAtomic);
    }
}

enum class Numbers {
    kAny,
    kIntegers,
    kFloats
};

Numbers numbersOfFormat(uint32_t format) {
    return sl::isFloat(format) ? Numbers::kFloats : Numbers::kIntegers;
}

// Nothing is converted unasked. kAny where the bits are not computed with.
Numbers numbersTaken(const Inst& inst, uint32_t which) {
    const bool hasOffset = inst.opcode == ztSL_LOAD || inst.opcode == ztSL_STORE;
    if (which ? hasOffset : takesAddress(inst)) return Numbers::kIntegers;
    if (compares(inst) && inst.target.condition >= ztSL_COND_NE &&
        inst.target.condition <= ztSL_COND_GE)
        return numbersOfFormat(inst.source[0].format);
    const bool isConstant = inst.opcode == ztSL_MOV && inst.source[0].kind == ztSL_KIND_CONSTANT;
    return isArithmetic(inst) || isConstant ? numbersOfFormat(inst.target.format) : Numbers::kAny;
}

class HandedOver {
  public:
    explicit HandedOver(const ztSHADER* shader) : shader_(shader) {}

    ztSTATUS check() {
        TZC_TRY(checkFunctions());
        TZC_TRY(checkPosition());
        TZC_TRY(checkJumps());
        TZC_TRY(checkGroups());
        TZC_TRY(written_.grow(shader_->tempRegCount));
        TZC_TRY(read_.grow(shader_->tempRegCount));
        for (const Inst& inst : codeOf(shader_)) {
            if (inst.opcode == ztSL_NOP) continue;
            TZC_TRY(checkSources(inst));
            if (inst.opcode == ztSL_CALL) TZC_TRY(checkCallee(inst));
            TZC_TRY(checkPlace(inst));
            if (!inst.target.enable) warnOfNoTarget(inst);
            noteTemps(inst);
        }
        warnOfUnwrittenOutput();
        warnOfUnwrittenTemp();
        warnOfSharedTemp();
        warnOfLateOutput();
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

    ztSTATUS checkPosition() const {
        const ztOUTPUT* position = outputsOf(shader_).find(
            [](const ztOUTPUT* output) { return sl::isBuiltin(output, ztBUILTIN_POSITION); });
        if (!position || sl::typeInfoOf(position).components == 4) return ztSTATUS_OK;
        return TZC_REFUSE(
            ztSTATUS_INVALID_DATA, "the %s shader declares '%s' with %u of 4 components",
            sl::stageName(shader_), sl::shownName(position), sl::typeInfoOf(position).components);
    }

    // Some mean something only side by side.
    ztSTATUS checkGroups() const {
        sl::GroupScanner scanner;
        const Inst* last = nullptr;
        for (const Inst& inst : codeOf(shader_)) {
            if (inst.opcode == ztSL_NOP) continue;
            if (!scanner.continues(inst)) {
                TZC_TRY(checkModified(last));
                if (inst.opcode == ztSL_BITEXTRACT || inst.opcode == ztSL_BITINSERT)
                    return refuseAlone(inst, "BITRANGE before");
            }
            last = &inst;
        }
        return checkModified(last);
    }
    ztSTATUS checkModified(const Inst* lastOfGroup) const {
        if (!lastOfGroup || !sl::hasFlag(*lastOfGroup, sl::kTextureModifier)) return ztSTATUS_OK;
        return refuseAlone(*lastOfGroup, "texture load behind");
    }
    ztSTATUS refuseAlone(const Inst& inst, const char* partner) const {
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader has no %s it", nameOf(inst),
                          sl::stageName(shader_), partner);
    }

    // Main steps over functions, but what leaves one without a RET comes back to nowhere.
    ztSTATUS checkJumps() const {
        if (shader_->labelLimit) return ztSTATUS_OK;  // not packed: jumps name labels
        for (const ztFUNCTION* routine : routinesOf(shader_))
            for (const Inst& inst : codeOf(shader_, routine))
                if (sl::isJump(inst) &&
                    inst.target.index - routine->codeStart > routine->codeLength)
                    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                                      "%s leaves the function '%s' of the %s shader", nameOf(inst),
                                      routine->name, sl::stageName(shader_));
        return ztSTATUS_OK;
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
            warnOfOtherNumbers(inst, source, which);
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
        // The legacy generator finds the register that such a member may have.
        if (isValue && uniform->category == ztUNIFORM_BLOCK_MEMBER && linkLevel() != ztNURCG_LEGACY)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s in the %s shader reads '%s', which lies in a block: a LOAD takes "
                              "the block's address, and the place in it",
                              nameOf(inst), sl::stageName(shader_), uniform->name);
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
        if (shader_->type == ztSHADER_TYPE_FRAGMENT &&
            (sl::isBuiltin(input, ztBUILTIN_VERTEX_ID) ||
             sl::isBuiltin(input, ztBUILTIN_INSTANCE_ID)))
            return TZC_REFUSE(
                ztSTATUS_INVALID_DATA,
                "%s in the fragment shader reads '%s', which only a vertex shader has",
                nameOf(inst), sl::shownName(input));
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

    ztSTATUS checkPlace(const Inst& inst) const {
        if ((inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET) && inst.target.condition &&
            linkLevel() != ztNURCG_LEGACY)
            return TZC_REFUSE(
                ztSTATUS_INVALID_DATA,
                "%s in the %s shader has a condition, which a JMP must test before it",
                nameOf(inst), sl::stageName(shader_));
        if ((inst.opcode == ztSL_EMIT_VERTEX || inst.opcode == ztSL_END_PRIMITIVE) &&
            shader_->type != ztSHADER_TYPE_GEOMETRY)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s stands in the %s shader, and only geometry has it", nameOf(inst),
                              sl::stageName(shader_));
        return ztSTATUS_OK;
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
    static uint32_t categoryOf(const Record* record) {
        return record ? sl::typeInfoOf(record).category : uint32_t{ztCATEGORY_NONE};
    }

    // Where the builder is told no format it takes floats, so the declaration says more than that.
    // An offset leads to other members of a structure.
    Numbers numbersIn(const Source& source) const {
        if (source.isConstant() && !source.longBits()) return Numbers::kAny;
        if (source.isTemp() || source.isConstant() || !sl::isFloat(source.format))
            return numbersOfFormat(source.format);
        if (source.isIndexed() || source.offset()) return Numbers::kAny;
        const uint32_t category = source.isUniform()
                                      ? categoryOf(sl::uniformByNumber(shader_, source.number()))
                                  : source.kind == ztSL_KIND_ATTRIBUTE
                                      ? categoryOf(attributesOf(shader_).at(source.number()))
                                      : uint32_t{ztCATEGORY_NONE};
        if (category == ztCATEGORY_FLOAT) return Numbers::kFloats;
        const bool isInteger = category >= ztCATEGORY_INT && category <= ztCATEGORY_BOOL;
        return isInteger ? Numbers::kIntegers : Numbers::kAny;
    }

    // It may mean the bits. Without integers all numbers are floats.
    void warnOfOtherNumbers(const Inst& inst, const Source& source, uint32_t which) {
        const Numbers taken = numbersTaken(inst, which), given = numbersIn(source);
        if (taken == given || taken == Numbers::kAny || given == Numbers::kAny ||
            !chipHas(TZC_HW_INTEGER) || std::exchange(warnedOfNumbers_, true))
            return;
        const bool isFloat = given == Numbers::kFloats;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader takes the bits of %s: only %s converts",
                             nameOf(inst), sl::stageName(shader_),
                             isFloat ? "a float for an integer" : "an integer for a float",
                             isFloat ? "F2I" : "I2F");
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
                if (use.isWritten()) written_[temp] |= use.components;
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

    // Both outputs get the value. A front end may mean that, or have forgotten to take a new temp.
    void warnOfSharedTemp() const {
        for (const ztOUTPUT* output : outputsOf(shader_)) {
            const ztOUTPUT* first = outputsOf(shader_).find(
                [&](const ztOUTPUT* other) { return other->tempIndex == output->tempIndex; });
            if (first == output || output->arrayIndex || output->tempIndex == ztNO_TEMP) continue;
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the outputs '%s' and '%s' of the %s shader are one temp",
                                 sl::shownName(first), sl::shownName(output),
                                 sl::stageName(shader_));
            return;
        }
    }

    void warnOfLateOutput() const {
        const ztOUTPUT* position = outputsOf(shader_).find(
            [](const ztOUTPUT* output) { return sl::isBuiltin(output, ztBUILTIN_POSITION); });
        if (!position || shader_->type != ztSHADER_TYPE_FRAGMENT) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "the fragment shader has the output '%s', which comes too late",
                             sl::shownName(position));
    }

    // A colour may be meant for a part of its target, and an array of them for some of these. Of a
    // position that is missing altogether the link tells.
    void warnOfUnwrittenOutput() const {
        if (mayWriteAny_) return;
        for (const ztOUTPUT* output : outputsOf(shader_)) {
            if (output->flags & ztOUTPUT_FLAG_ARRAY || output->tempIndex >= written_.size())
                continue;
            const uint32_t written = written_[output->tempIndex];
            uint32_t needed = 0;
            if (shader_->type == ztSHADER_TYPE_FRAGMENT &&
                (!sl::isBuiltin(output) || sl::isBuiltin(output, ztBUILTIN_COLOR)))
                needed = written ? 0 : ztSL_ENABLE_XYZW;
            else if (shader_->type == ztSHADER_TYPE_VERTEX && written &&
                     sl::isBuiltin(output, ztBUILTIN_POSITION))
                needed = ztSL_ENABLE_XYZW;
            if (!(needed & ~written)) continue;
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the %s shader never writes %sits output '%s'",
                                 sl::stageName(shader_), written ? "some components of " : "",
                                 sl::shownName(output));
            return;
        }
    }

    void markWritten(uint32_t first, uint32_t count) {
        for (uint32_t temp = first; temp < written_.size() && temp - first < count; ++temp)
            written_[temp] = ztSL_ENABLE_XYZW;
    }

    const ztSHADER* shader_;
    sl::Scratch<uint8_t> written_, read_;
    bool mayWriteAny_ = false;
    bool warnedOfNoTarget_ = false, warnedOfComponents_ = false, warnedOfNumbers_ = false;
};

}  // namespace

ztSTATUS checkHandedOver(const ztSHADER* shader) {
    return shader->flags & ztSHADER_FLAG_LINKED ? ztSTATUS_OK : HandedOver(shader).check();
}

}  // namespace tzc::tree
