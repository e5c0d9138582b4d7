// Finding the sampler or image that a register stands for, and what hangs on that.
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

// What stands for a texture where it is not sampled: it has an entry in the profile, like that of a
// sampler, but no slot.
TZC_ERR getTextureAlone(NUR_Symbol* image, NUR_Symbol** outTexture);

// ---- images.cpp

// Whether the texels of the image, of 16 bytes, lie half in a second image.
bool hasExtraLayer(const NUR_Symbol* image, const TZC_HW_CONFIG* hw);
// Makes a read name the variant of its image that goes with its sampler.
TZC_ERR _tzcIMG_BindImageToSampler(NUR_Inst* read);
// Where the chip cannot do it, the instruction becomes an EXTCALL.
TZC_ERR _tzcIMG_ReplaceReadWithLibCall(const TZC_HW_CONFIG* hw, NUR_Inst* read);
TZC_ERR _tzcIMG_ReplaceWriteWithLibCall(const TZC_HW_CONFIG* hw, NUR_Inst* write);
// Does the same for the graphics shaders, where the instruction becomes an INTRINSIC.
TZC_ERR _tzcIMG_ReplaceWithIntrinsic(const TZC_HW_CONFIG* hw, NUR_Inst* access);

}  // namespace tzc
