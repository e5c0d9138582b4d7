/* Limits that follow from the chip's features. */
#ifndef CONFIG_HW_LIMITS_H
#define CONFIG_HW_LIMITS_H

#include "tzc/compile.h"

TZC_BEGIN_DECLS

/* Temporary registers that a shader may use. */
uint32_t tzcGetHwMaxTempRegCount(const TZC_HW_CONFIG* hw);

TZC_END_DECLS

#endif
