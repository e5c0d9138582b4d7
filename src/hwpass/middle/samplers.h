// The sampler or image that a register stands for, and the symbols that the compiler makes beside
// those of the front end: samplers.cpp says what for.
#pragma once

#include "pass/pass.h"
#include "tzc/nur/nur.h"

namespace tzc {

struct SamplerSource {
    const NUR_Operand* operand = nullptr;  // an immediate, or a symbol that is no register
    const NUR_Operand* index = nullptr;    // of an array, when an instruction chose the element
    NUR_Inst* choice = nullptr;            // that instruction
};

// Follows what a source of `start` reads back through the copies in front of it. No operand when
// that leads nowhere.
SamplerSource _tzcIMG_TraceSamplerSource(const NUR_Inst* start, const NUR_Operand* source);

// A companion is a uniform in which the driver tells the size of an image, or the like, once for
// each binding. So all variables with the binding of this image use those of one, which is given.
NUR_Symbol* ownerOfCompanions(NUR_Symbol* image);

// The sampler that stands for a texture which is only asked for its levels or samples. It has an
// entry in the profile, where the driver finds the texture, but no slot.
TZC_ERR getTextureAlone(NUR_Symbol* image, NUR_Symbol** outTexture);

// ---- images.cpp

// Whether half of each texel, which then has 16 bytes, lies in a second image.
bool hasExtraLayer(const NUR_Symbol* image, const TZC_HW_CONFIG* hw);

// For kernels. An image that is read with several samplers has a variant for each, which the read
// is to name. What the chip cannot read or write becomes an EXTCALL.
TZC_ERR _tzcIMG_BindImageToSampler(NUR_Inst* read);
TZC_ERR _tzcIMG_ReplaceReadWithLibCall(const TZC_HW_CONFIG* hw, NUR_Inst* read);
TZC_ERR _tzcIMG_ReplaceWriteWithLibCall(const TZC_HW_CONFIG* hw, NUR_Inst* write);
// For graphics shaders: what the chip cannot do becomes an INTRINSIC.
TZC_ERR _tzcIMG_ReplaceWithIntrinsic(const TZC_HW_CONFIG* hw, NUR_Inst* access);

}  // namespace tzc
