// Passes of the pipeline that are not built. They are skipped.
#include "builtins/passes.h"

#define MISSING_PASS(pass)                                                      \
    __attribute__((weak)) void pass##_GetPassProp(TZC_PASS_PROPERTY*, void*) {} \
    __attribute__((weak)) uint32_t pass##_NeedRun(TZC_PASS_WORKER*) {           \
        return 0;                                                               \
    }                                                                           \
    __attribute__((weak)) TZC_ERR pass##_Perform(TZC_PASS_WORKER*) {            \
        return TZC_ERR_FAILURE;                                                 \
    }

// Their data comes back unchanged, so linkAtMiddle sees no hasLinked.
MISSING_PASS(TZC_LINKLIB)
MISSING_PASS(TZC_LINKINTLIB)
