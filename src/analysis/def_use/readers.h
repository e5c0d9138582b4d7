// Who reads what an instruction writes.
#pragma once

#include "analysis/def_use/def_use.h"
#include "support/try.h"

namespace tzc {

// visit(TZC_DU_USAGE*) returns a TZC_ERR. A usage comes once for each channel that it reads.
template <class Visit>
TZC_ERR forEachUsageOfResult(const TZC_DU_INFO* du, NUR_Inst* inst, Visit visit) {
    const DefRange range = defRangeOf(inst);
    for (uint32_t reg = range.first; reg != range.first + range.count; ++reg) {
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            if (!nurEnableHas(range.channelMask, channel)) continue;
            const uint32_t def = findDef(du, inst, reg, channel);
            if (def == NUR_NONE) continue;
            for (TZC_DU_USAGE* usage : usagesOf(du, defAt(du, def))) TZC_TRY(visit(usage));
        }
    }
    return TZC_OK;
}

}  // namespace tzc
