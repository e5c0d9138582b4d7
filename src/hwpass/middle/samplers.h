// Samplers that TZC_COMBSAMPLER makes, and other passes too.
#pragma once

#include "tzc/nur/nur.h"

namespace tzc {

// The sampler that stands for a texture which is only asked for its levels or samples. It has an
// entry in the profile, where the driver finds the texture, but no slot.
TZC_ERR getTextureAlone(NUR_Symbol* image, NUR_Symbol** outTexture);

}  // namespace tzc
