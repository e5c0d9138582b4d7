#include "config/hw_limits.h"

// A chip says its number only where that is 121. The others are told apart by their stages.
uint32_t tzcGetHwMaxTempRegCount(const TZC_HW_CONFIG* hw) {
    if (tzcHW_HasFeature(hw, TZC_HW_TEMP_REGS_121)) return 121;
    const bool hasAllStages = tzcHW_HasFeature(hw, TZC_HW_INST_STATES_V2) &&
                              tzcHW_HasFeature(hw, TZC_HW_GEOMETRY) &&
                              tzcHW_HasFeature(hw, TZC_HW_TESSELLATION);
    return hasAllStages ? 109 : 113;
}
