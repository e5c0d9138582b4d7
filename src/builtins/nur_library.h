// Library shaders: what a driver context keeps of them, and their end.
#pragma once

#include "tzc/nur/nur.h"

struct TZC_PRIVATE_DATA {
    NUR_Shader* libraries[2];  // filled when they are first linked
    TZC_PMP pool;              // made on first use
};
static_assert(sizeof(TZC_PRIVATE_DATA) == 128);

extern "C" TZC_ERR tzcDestroyNurLibShader(NUR_Shader* shader);
