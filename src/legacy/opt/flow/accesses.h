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

enum : bool {
    kRead,
    kWrite
};

struct Access {
    uint32_t cell;
    uint8_t components;
    bool isWrite;  // kRead or kWrite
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

    // To be called for a code before forEachRead() and forEachWrite().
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
            TZC_TRY(addOutputs(kRead));
            return addOutputs(kWrite);
        }
        return ztSTATUS_OK;
    }

    template <class Visit>
    ztSTATUS forEachRead(const ztOPT_CODE* code, Visit visit) const {
        return forEach<kRead>(code, visit);
    }
    template <class Visit>
    ztSTATUS forEachWrite(const ztOPT_CODE* code, Visit visit) const {
        return forEach<kWrite>(code, visit);
    }

  private:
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

    ztSTATUS addOutputs(bool isWrite) {
        for (const uint32_t cell : optimizer_->outputCells)
            TZC_TRY(implicit_.push({cell, ztSL_ENABLE_XYZW, isWrite}));
        return ztSTATUS_OK;
    }

    // An emit reads all outputs. The summary of its function hands this on to the calls.
    ztSTATUS ztOpt_MarkEmitUsers() { return addOutputs(kRead); }

    // What the function takes from its caller is read: its arguments that are in or inout.
    ztSTATUS addInputs(const ztOPT_FUNCTION* function) {
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function))
            if (argument.qualifier != ztARGUMENT_OUT) TZC_TRY(addArgument(argument, kRead));
        return ztSTATUS_OK;
    }
    // What it gives back, out or inout, is written by a CALL and read by a RET.
    ztSTATUS addResults(const ztOPT_FUNCTION* function, bool isWrite) {
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function->function))
            if (argument.qualifier != ztARGUMENT_IN) TZC_TRY(addArgument(argument, isWrite));
        return ztSTATUS_OK;
    }
    ztSTATUS addArgument(const ztFUNCTION_ARGUMENT& argument, bool isWrite) {
        if (!argument.enable) return ztSTATUS_OK;
        return implicit_.push({temps_[argument.temp].cell, argument.enable, isWrite});
    }

    ztSTATUS addCall(const ztOPT_CODE* call) {
        const ztOPT_FUNCTION* callee = call->callee;
        TZC_TRY(addInputs(callee));
        TZC_TRY(addResults(callee, kWrite));
        for (const auto& [cell, written, read] : usageOf(optimizer_, callee)) {
            if (temps_[cell].isGlobal)
                TZC_TRY(implicit_.push({cell, static_cast<uint8_t>(read | written), kRead}));
            if (written) TZC_TRY(implicit_.push({cell, written, kWrite}));
        }
        // A CALL with a condition may leave the results as they were, so it reads them too.
        return call->instruction.target.condition ? addResults(callee, kRead) : ztSTATUS_OK;
    }

    ztSTATUS addReturn(const ztOPT_FUNCTION* function) {
        if (function == optimizer_->main) return addOutputs(kRead);
        for (const auto& [cell, written, read] : usageOf(optimizer_, function))
            if (written && temps_[cell].isGlobal) TZC_TRY(implicit_.push({cell, written, kRead}));
        return addResults(function, kRead);
    }

    ztSTATUS addOutputSource(const Source& source) {
        const ztOUTPUT* output = outputsOf(optimizer_->shader).at(source.number());
        if (!output || output->tempIndex == ztNO_TEMP) return ztSTATUS_OK;
        const TempRange range = temps_[output->tempIndex].range;
        for (uint32_t temp = range.first; temp < range.end; ++temp)
            TZC_TRY(implicit_.push({temps_[temp].cell, ztSL_ENABLE_XYZW, kRead}));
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
