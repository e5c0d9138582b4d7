// What tzcOPTN_SetDefaultOptions and tzcOPTN_ParseOptionString do for all records, for those of one
// kind alone. The library always sets up all of them, by the first two functions. The others are
// for code built with its sources that changes the options of a single pass, as a test does.
//
// BY_NAME(SCPP) makes tzcOPTN_InitializeSCPPOptions, which gives the records their defaults, and
// tzcOPTN_ParseSCPPOptions, which takes the items behind the option's name (":off:trace:1"). Kinds
// that TZC_OPTION does not name have the first only, such as tzcOPTN_InitializeLinkIntLibOptions.
#pragma once

#include "pass/options.h"

namespace tzc {

void initializeOptions(TZC_OPTIONS* options, TZC_OPTION_KIND kind, int32_t level);
void parseOptions(const char* items, TZC_OPTIONS* options, TZC_OPTION_KIND kind, uint32_t instance);

}  // namespace tzc

#define WITHOUT_NAME(Name, KIND)                                                         \
    inline void tzcOPTN_Initialize##Name##Options(TZC_OPTIONS* options, int32_t level) { \
        tzc::initializeOptions(options, TZC_OPTION_##KIND, level);                       \
    }
#define BY_NAME(KIND)                                                                 \
    WITHOUT_NAME(KIND, KIND)                                                          \
    inline void tzcOPTN_Parse##KIND##Options(const char* items, TZC_OPTIONS* options, \
                                             uint32_t instance) {                     \
        tzc::parseOptions(items, options, TZC_OPTION_##KIND, instance);               \
    }

extern "C" {
BY_NAME(SCPP)
BY_NAME(PAOPT)
BY_NAME(LOOP)
BY_NAME(CFO)
BY_NAME(DUBO)
BY_NAME(IL)
BY_NAME(PU)
BY_NAME(LOWERM2L)
BY_NAME(SCL)
BY_NAME(PH)
BY_NAME(SIMP)
BY_NAME(IS)
BY_NAME(RA)
BY_NAME(CPP)
BY_NAME(CPF)
BY_NAME(VEC)
BY_NAME(LCSE)
BY_NAME(DCE)
WITHOUT_NAME(IoPacking, IO_PACKING)
WITHOUT_NAME(FullActiveIo, FULL_ACTIVE_IO)
BY_NAME(DUAL16)
BY_NAME(FCP)
BY_NAME(GEN)
WITHOUT_NAME(Sep, SEP)
WITHOUT_NAME(LinkIntLib, LINKINTLIB)
BY_NAME(UNIFIEDUNIFORM)
BY_NAME(ATOMPATCH)
}

#undef BY_NAME
#undef WITHOUT_NAME
