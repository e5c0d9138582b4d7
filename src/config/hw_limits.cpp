#include "config/hw_limits.h"

#include <algorithm>

#include "config/chip.h"

using namespace tzc;

// How many an instruction can name. A chip says its number only where that is 121. The others are
// told apart by their stages.
static uint32_t namedRegCount(const TZC_HW_CONFIG* hw) {
    if (tzcHW_HasFeature(hw, TZC_HW_TEMP_REGS_121)) return 121;
    const bool hasAllStages = tzcHW_HasFeature(hw, TZC_HW_INST_STATES_V2) &&
                              tzcHW_HasFeature(hw, TZC_HW_GEOMETRY) &&
                              tzcHW_HasFeature(hw, TZC_HW_TESSELLATION);
    return hasAllStages ? 109 : 113;
}

// A core divides its registers among the threads that it runs in step.
uint32_t tzcGetHwMaxTempRegCount(const TZC_HW_CONFIG* hw) {
    const uint32_t ofCore = hw->caps.tempRegFileSize;  // 0 if the chip does not say
    return ofCore ? std::min(namedRegCount(hw), ofCore / kThreadsPerCore) : namedRegCount(hw);
}
