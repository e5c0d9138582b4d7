/* Limits that follow from the chip's features. */
#ifndef CONFIG_HW_LIMITS_H
#define CONFIG_HW_LIMITS_H

#include "tzc/compile.h"

TZC_BEGIN_DECLS

/* Temporary registers that a shader may use. */
uint32_t tzcGetHwMaxTempRegCount(const TZC_HW_CONFIG* hw);

/* The temporary registers that code in video memory gets, however few it uses. */
static inline uint32_t tzcGetHwMinTempRegCount(const ztHW_CAPS* caps) {
    return ztHW_HasFeature(caps, TZC_HW_NO_MIN_TEMP_REGS) ? 0 : 3;
}

TZC_END_DECLS

#endif
