// What a Vulkan driver learns from a program's profile about the sampler slots of one stage, and
// about the constants that go with its textures.
#pragma once

#include <map>

#include "bed/texture.h"
#include "tzc/program_profile.h"

// Names what the driver puts into each slot that the code reads. Throws an McError when the profile
// names nothing, or two things, or no texture for a constant.
void bindTextures(const TZC_PROGRAM_EXECUTABLE_PROFILE& pep, uint32_t stage,
                  const NUR_Shader* source, std::map<uint32_t, Texture>& read);
