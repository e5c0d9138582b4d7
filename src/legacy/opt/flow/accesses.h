// Which cells a code reads and writes: by its operands, and implicitly:
//
//     CALL f                  reads and writes what f does. It also reads what f only may write,
//                             since the old value may come through.
//     RET                     reads what the function gives back: of main the outputs
//     an emit                 reads the outputs
//     BARRIER                 in a patch, reads and writes the outputs
//     a source by an output   reads the temps in which that lies
#pragma once

#include "legacy/opt/optimizer.h"

namespace tzc::sl::opt {

struct Access {
    uint32_t cell;
    uint8_t components;
    bool isWrite;
    bool isImplicit = true;
    Place place = Place::Target;
    bool keepsOld = false;  // a write that may leave some of what was there
};

// Whether it may leave some of its target as it was.
inline bool writesParts(const ztSL_INSTRUCTION& inst) {
    return inst.target.packedCount || inst.opcode == ztSL_INTRINSIC ||
           inst.opcode == ztSL_INTRINSIC_ST || inst.opcode == ztSL_COPY;
}

class Accesses {
  public:
    explicit Accesses(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), temps_(optimizer->tempArray) {}

    // To be called for a code before forEach().
    ztSTATUS listImplicit(const ztOPT_CODE* code) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        implicit_.truncate(0);
        for (const uint32_t which : {0, 1})
            if (inst.source[which].kind == ztSL_KIND_OUTPUT)
                TZC_TRY(addOutputSource(sourceOf(inst, which)));
        if (code->callee) return addCall(code);
        if (inst.opcode == ztSL_RET) return addReturn(code->function);
        if (isEmit(inst)) return ztOpt_MarkEmitUsers();
        // The invocations of a patch see each other's outputs.
        if (inst.opcode == ztSL_BARRIER && optimizer_->shader->type == ztSHADER_TYPE_TCS) {
            TZC_TRY(addOutputs(false));
            return addOutputs(true);
        }
        return ztSTATUS_OK;
    }

    // The code's reads, or its writes.
    template <bool kWrites, class Visit>
    ztSTATUS forEach(const ztOPT_CODE* code, Visit visit) const {
        for (const TempUse& use : usesOf(optimizer_, code)) {
            if (!(kWrites ? use.isWritten() : use.isRead()) || !use.components) continue;
            for (const ztOPT_TEMP& temp : std::span(&temps_[use.temp + use.offset], use.count))
                TZC_TRY(visit({temp.cell, use.components, kWrites, false, use.place,
                               kWrites && writesParts(code->instruction)}));
        }
        for (const Access& access : implicit_)
            if (access.isWrite == kWrites) TZC_TRY(visit(access));
        return ztSTATUS_OK;
    }

  private:
    ztSTATUS addOutputs(bool isWrite) {
        for (const uint32_t cell : optimizer_->outputCells)
            TZC_TRY(implicit_.push({cell, ztSL_ENABLE_XYZW, isWrite}));
        return ztSTATUS_OK;
    }

    // An emit reads all outputs. The summary of its function hands this on to the calls.
    ztSTATUS ztOpt_MarkEmitUsers() { return addOutputs(false); }

    // Those of all qualifiers (in, out and both) but one.
    ztSTATUS addArguments(const ztOPT_FUNCTION* function, uint32_t leftOut, bool isWrite) {
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function))
            if (argument.qualifier != leftOut && argument.enable)
                TZC_TRY(implicit_.push({temps_[argument.temp].cell, argument.enable, isWrite}));
        return ztSTATUS_OK;
    }

    ztSTATUS addCall(const ztOPT_CODE* call) {
        const ztOPT_FUNCTION* callee = call->callee;
        TZC_TRY(addArguments(callee, ztARGUMENT_OUT, false));
        TZC_TRY(addArguments(callee, ztARGUMENT_IN, true));
        for (const auto& [cell, written, read] : usageOf(optimizer_, callee)) {
            if (temps_[cell].isGlobal)
                TZC_TRY(implicit_.push({cell, static_cast<uint8_t>(read | written), false}));
            if (written) TZC_TRY(implicit_.push({cell, written, true}));
        }
        // One with a condition may leave them as they were.
        return call->instruction.target.condition ? addArguments(callee, ztARGUMENT_IN, false)
                                                  : ztSTATUS_OK;
    }

    ztSTATUS addReturn(const ztOPT_FUNCTION* function) {
        if (function == optimizer_->main) return addOutputs(false);
        for (const auto& [cell, written, read] : usageOf(optimizer_, function))
            if (written && temps_[cell].isGlobal) TZC_TRY(implicit_.push({cell, written, false}));
        return addArguments(function, ztARGUMENT_IN, false);
    }

    ztSTATUS addOutputSource(const Source& source) {
        const ztOUTPUT* output = outputsOf(optimizer_->shader).at(source.number());
        if (!output || output->tempIndex == ztNO_TEMP) return ztSTATUS_OK;
        const TempRange range = temps_[output->tempIndex].range;
        for (uint32_t temp = range.first; temp < range.end; ++temp)
            TZC_TRY(implicit_.push({temps_[temp].cell, ztSL_ENABLE_XYZW, false}));
        return ztSTATUS_OK;
    }

    ztOPTIMIZER* optimizer_;
    const Scratch<ztOPT_TEMP>& temps_;
    Scratch<Access> implicit_;
};

// summaries.cpp: finds what each function does to temps that others see, for the accesses of its
// calls.
ztSTATUS summarizeFunctions(ztOPTIMIZER* optimizer);
// values.cpp: fills the reads, still without their values, the values and the merges of the blocks.
// `work` is an empty list to use.
ztSTATUS makeValues(ztOPTIMIZER* optimizer, Scratch<uint32_t>& work);

}  // namespace tzc::sl::opt
