// Gets rid of MOVs in three steps: retarget.cpp, bypass.cpp, and the one here.
#include "legacy/opt/passes/moves.h"
#include "legacy/opt/passes/passes.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// A MOV writes only the components that somebody reads.
ztSTATUS trimMoves(ztOPTIMIZER* optimizer) {
    if (keepsResults(optimizer)) return ztSTATUS_OK;
    ztSTATUS result = ztSTATUS_OK;
    for (ztOPT_CODE* code : optimizer->flow.order) {
        ztSL_INSTRUCTION& inst = code->instruction;
        if (!isMove(inst) || !hasPlainTarget(optimizer, inst)) continue;
        uint32_t used = 0;
        for (Value& value : valuesOf(optimizer, code)) {
            used |= value.isUsed << value.slot % 4;
            if (!value.isUsed) dropValue(value);
        }
        if (used == inst.target.enable) continue;
        inst.target.enable = used;
        if (used)
            inst.source[0].swizzle =
                composeSwizzles(inst.source[0].swizzle, ztSL_ConvertEnable2Swizzle(used));
        else
            ztOpt_DeleteCode(code);
        TZC_TRY(rereadOperands(optimizer, code));
        result = kChanged;
    }
    return result;
}

}  // namespace

ztSTATUS ztOpt_OptimizeMOVInstructions(ztOPTIMIZER* optimizer) {
    const ztSHADER* shader = optimizer->shader;
    // An emit leaves the outputs undefined, which the data flow does not say: a MOV behind it that
    // repeats one before it would go. With the workaround for compare functions, load-time
    // constants are found first.
    if (shader->type == ztSHADER_TYPE_GEOMETRY ||
        (optimizer->compareFunctionWorkaround && !shader->ltcUniformCount))
        return ztSTATUS_OK;
    using Step = ztSTATUS (*)(ztOPTIMIZER*);
    static constexpr Step kSteps[] = {retargetDefiners, bypassCopies, trimMoves};
    bool hasChanged = false;
    for (const Step step : kSteps) {
        if (!countCodes(optimizer, ztSL_MOV)) break;
        TZC_TRY(needReads(optimizer));
        const ztSTATUS status = step(optimizer);
        TZC_TRY(status);
        if (status != kChanged) continue;
        hasChanged = true;
        TZC_TRY(endUpkeep(optimizer));
    }
    if (!hasChanged) return ztSTATUS_OK;
    TZC_TRY(dumpIfAsked(optimizer, "Optimize MOV instructions in the shader"));
    return kChanged;
}
