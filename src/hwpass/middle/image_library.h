// The names of the library functions that read and write OpenCL images.
#pragma once

#include "tzc/image.h"

extern "C" uint32_t tzcGetImageLibModeForHWCfg(const TZC_HW_CONFIG* hw);

namespace tzc {

struct ImageFunctionName {
    char text[256];
};

// False when the chip needs no function. An image whose format is not known gets the usual one.
bool _tzcIMG_GetReadLibFuncName(TZC_IMAGE_DESC* image, uint32_t sampler, const TZC_HW_CONFIG* hw,
                                ImageFunctionName* outName);
bool _tzcIMG_GetWriteLibFuncName(TZC_IMAGE_DESC* image, const TZC_HW_CONFIG* hw,
                                 ImageFunctionName* outName);

}  // namespace tzc
