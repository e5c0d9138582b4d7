// Where the inputs and the uniforms of a stage lie. It is fixed before any code is generated, and
// written into the shader's records, where the driver looks for it.
#pragma once

#include "legacy/codegen/codegen.h"

// Gives the inputs their registers, or notes those that they have, and so the vertex and instance
// ids, the loads of a kernel and the depth of a fragment.
ztSTATUS _ztCG_PlaceInputs(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints);
bool _ztCG_IsComponentRead(const ztLINKTREE* tree, uint32_t attribute, uint32_t component);
// The chip always fills r0 of a vertex, also when there is no attribute.
bool _ztCG_VertexStartsAtOne(const ztLINKTREE* tree, const ztCODEGEN* codegen);

// Constant registers and sampler numbers.
ztSTATUS _ztCG_MapUniforms(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints);
ztSTATUS _ztCG_NumberSamplers(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints);

namespace tzc::cg {

// The attributes that are in use and that the chip puts into registers of their own.
bool takesRegisters(const ztLINKTREE* tree, const ztATTRIBUTE* attribute);

// The number of the chip's own source for the id, the position or the mask of the sample; 0 for any
// other input.
uint32_t sampleSourceOf(const ztATTRIBUTE* input);

}  // namespace tzc::cg
