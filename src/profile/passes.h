// The passes that make the executable profiles of shaders, programs and kernels.
#pragma once

#include "pass/pass.h"

struct TZC_SEPGEN_PASS_DATA {
    TZC_SHADER_EXECUTABLE_PROFILE* sep;
    uint32_t standalone;
};

struct TZC_PEPGEN_PASS_DATA {
    TZC_PROGRAM_EXECUTABLE_PROFILE* pep;  // with the profiles of its stages
    TZC_PEP_CLIENT clientKind;
};

// TZC_SEPPOST and TZC_KEPGEN get the profile itself, or null.

TZC_DECLARE_PASS(TZC_IOLAYOUT);  // for a stage that no linker has laid out
TZC_DECLARE_PASS(TZC_IOPACK);    // its second half, from the middle level on
TZC_DECLARE_PASS(TZC_SEPGEN);
TZC_DECLARE_PASS(TZC_SEPPOST);
TZC_DECLARE_PASS(TZC_KEPGEN);
TZC_DECLARE_PROGRAM_PASS(TZC_PEPGEN);
