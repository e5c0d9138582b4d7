// What the chip cannot do with an image becomes a call of a library function.
#pragma once

#include "tzc/compile.h"
#include "tzc/nur/nur.h"

namespace tzc {

// Turns an access to an image into such a call, unless the chip can do it.
TZC_ERR callLibraryIfNeeded(const TZC_HW_CONFIG* hw, NUR_Inst* access);

// The image that an access names, or reads through copies; null when that is no image.
NUR_Symbol* imageIn(const NUR_Inst* access);

// Whether half of each texel, which then has 16 bytes, lies in a second image.
bool hasExtraLayer(const NUR_Symbol* image, const TZC_HW_CONFIG* hw);

// For kernels: makes a read name the variant of its image that has the read's sampler. See
// image_variants.cpp.
TZC_ERR _tzcIMG_BindImageToSampler(NUR_Inst* read);

}  // namespace tzc
