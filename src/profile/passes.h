// The passes that make the executable profile of a shader.
#pragma once

#include "pass/pass.h"

struct TZC_SHADER_EXECUTABLE_PROFILE;

struct TZC_SEPGEN_PASS_DATA {
    TZC_SHADER_EXECUTABLE_PROFILE* sep;
    uint32_t standalone;
};

// TZC_SEPPOST gets the profile itself, or null.

TZC_DECLARE_PASS(TZC_IOLAYOUT);  // for a stage that no linker has laid out
TZC_DECLARE_PASS(TZC_SEPGEN);
TZC_DECLARE_PASS(TZC_SEPPOST);
