// What a library function needs besides the arguments that a front end passes. That depends on the
// function's kind, a ztFUNCTION_KIND:
//
//     78       imageSize()                 the size of the image, in the image's place
//     79, 80   imageLoad(), imageStore()   the variant of the function for the image's format
//     82 - 84  interpolateAt...()          where the fragment and its samples lie
//     70 - 77  textureSize() and others    the size of the texture: see texture_sizes.cpp
//
// The first two only change the calls. For the others the link adds arguments: add...() declares
// them before the library's code is copied, and then pass...() fills them in every call.
#pragma once

#include "tzc/legacy/shader.h"

// `withLod` is takesLevelRange() of the kind.
ztSTATUS _ztLIB_AddLevelBaseSizeArgs(ztSHADER* shader, ztFUNCTION* function, bool withLod);
ztSTATUS _ztLIB_PassLevelBaseSize(ztSHADER* shader, const ztFUNCTION* function, uint32_t kind);

// Adds the uniform when the image has none.
ztSTATUS _ztLIB_GetImageSizeUniform(ztSHADER* shader, const ztUNIFORM* image, ztUNIFORM** size);

namespace tzc::patch {

// texture_sizes.cpp
bool takesLevelSizes(uint32_t kind);
bool readsLevelSizes(uint32_t kind);  // else the function looks at none, and none is passed
bool takesLevelRange(uint32_t kind);
// images.cpp
ztSTATUS passImageSizes(ztSHADER* shader, const ztFUNCTION* function);
ztSTATUS chooseImageVariants(ztSHADER* shader, ztSHADER* library, const ztFUNCTION* function);
// samples.cpp
ztSTATUS addSampleArguments(ztSHADER* shader, ztFUNCTION* function, uint32_t kind);
ztSTATUS passSampleArguments(ztSHADER* shader, const ztFUNCTION* function, uint32_t kind);

}  // namespace tzc::patch
