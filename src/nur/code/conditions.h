// Whether the condition of an instruction can be turned into its opposite, and where NaN counts.
#pragma once

#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/operand.h"

namespace tzc {

// Whether the source may be NaN, and the result must show it. Only OpenCL asks for that.
inline bool heedsNaN(const NUR_Inst* inst, const NUR_Operand* source) {
    const bool isFloat =
        isBuiltinType(source->typeId) && builtinType(source->typeId).flags & NUR_BUILTIN_FLOAT;
    return isFloat && functionOf(inst)->shader->clientApi == NUR_API_CL;
}

// Whether in each channel the reversed condition holds exactly when the instruction's own does not.
// NaN is neither finite nor infinite, and neither less nor more: in OpenCL an order of floats fails
// as well. A jump that tests several channels asks for all of them, so there its caller has more to
// look at.
inline bool isConditionReversible(const NUR_Inst* inst) {
    const uint32_t condition = inst->condition;
    if (!NUR_ConditionOp_IsReversible(condition) || !inst->srcCount) return false;
    if (condition == NUR_COND_FIN || condition == NUR_COND_INFIN) return false;
    const bool isOrder = (condition >= NUR_COND_GT && condition <= NUR_COND_LE) ||
                         (condition >= NUR_COND_GEZ && condition <= NUR_COND_LZ);
    return !isOrder || !heedsNaN(inst, inst->src[0]);
}

}  // namespace tzc
