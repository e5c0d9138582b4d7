// A legacy shader's twin in NUR, for as long as a test needs it.
#pragma once

#include "bed/results.h"
#include "hep.h"
#include "legacy/convert/convert.h"
#include "tzc/nur/api.h"

struct Converted {
    explicit Converted(ztSHADER* shader) : status(tzcConvertZtShader2NurShader(shader, &nur)) {
        if (status == ztSTATUS_OK) noteResult(nur);
    }
    Converted(const Converted&) = delete;
    ~Converted() {
        if (!nur) return;
        (void)NUR_Shader_Destroy(nur);
        (void)ztoOS_Free(nullptr, nur);
    }
    NUR_Shader* nur = nullptr;
    ztSTATUS status;
};
