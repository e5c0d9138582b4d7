// Chooses the registers in which a stage finds its inputs and uniforms, before any of its code is
// generated. The choice is written into the shader's records (`inputIndex` of an attribute,
// `physical` of a uniform), where the driver looks for it.
#pragma once

#include "legacy/codegen/codegen.h"

// Finds registers for the inputs, and for what the chip supplies or takes in registers beside them:
// the ids of the vertex and the instance, and the depth of a fragment. A shader whose registers NUR
// has allocated already keeps them.
ztSTATUS _ztCG_PlaceInputs(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints);
// Whether the code reads a component of the attribute with that number.
bool _ztCG_IsComponentRead(const ztLINKTREE* tree, uint32_t attribute, uint32_t component);
// Whether the code must leave r0 alone: some chips fill it for each vertex, even when the shader
// has no attribute that would lie there.
bool _ztCG_VertexStartsAtOne(const ztLINKTREE* tree, const ztCODEGEN* codegen);

// The constant registers of all uniforms, and the slots of the textures among them.
ztSTATUS _ztCG_MapUniforms(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints);
ztSTATUS _ztCG_NumberSamplers(ztLINKTREE* tree, ztCODEGEN* codegen, ztHINTS* hints);

namespace tzc::cg {

// Then two stages that were linked apart may meet in the middle.
bool fillsSamplersFromBothEnds(const ztLINKTREE* tree);
// The stage has more than are left for it.
ztSTATUS refuseSamplers(ztLINKTREE* tree);

// The attributes that are in use and that the chip puts into registers of their own.
bool takesRegisters(const ztLINKTREE* tree, const ztATTRIBUTE* attribute);

// The number of the chip's own source for the id, the position or the mask of the sample; 0 for any
// other input.
uint32_t sampleSourceOf(const ztATTRIBUTE* input);

}  // namespace tzc::cg
