// The patches of kernels: images and 64-bit integers become calls of the OpenCL patch libraries.
#pragma once

#include "builtins/patch/name.h"
#include "legacy/shader/emitter.h"
#include "tzc/legacy/directive.h"

// ---- images.cpp

// Also takes the uniform of the image and its sampler away, and leaves its slot empty.
ztSTATUS _ztPATCH_ReadImage(ztSHADER* shader, const ztREAD_IMAGE* read);
ztSTATUS _ztPATCH_WriteImage(ztSHADER* shader, const ztWRITE_IMAGE* write);

// The library function's name on a chip with image instructions, and on one without. The formats
// are those of the texel and the coordinate.
ztSTATUS _ztPATCH_ReadImageImgldFuncName(const ztREAD_IMAGE* read, uint32_t format,
                                         uint32_t coordinateFormat, tzc::patch::Name& name);
ztSTATUS _ztPATCH_ReadImageFuncName(const ztREAD_IMAGE* read, uint32_t format,
                                    uint32_t coordinateFormat, tzc::patch::Name& name);

// ---- long.cpp

// A jump becomes two instructions, so directives must be applied from the last instruction down.
ztSTATUS _ztPATCH_CLLongULong(ztSHADER* shader, const ztCL_LONG_ULONG* directive);

ztSTATUS _ztPATCH_LongFuncName(const ztSL_INSTRUCTION& inst, bool isScalar, tzc::patch::Name& name);

namespace tzc::patch {

// Calls a function of the library in place of the instruction, or for what a jump tests. No index
// changes until the caller finishes `code`. `channelCount` is how many components the instruction
// writes; 0 stands for any vector. It only matters for LSHIFT, which has a function of its own for
// a single component.
ztSTATUS replaceLongInstruction(sl::Emitter& code, ztSHADER* shader, ztSHADER* library,
                                uint32_t index, uint32_t channelCount);

}  // namespace tzc::patch
