// What `layout(location = 2, component = 1)` says of a stage's inputs and outputs: that no two
// variables claim the same component, which of them share a location, and how those become one
// variable, since the hardware knows whole locations alone. The variables that share a location are
// called its pack. These make one variable of each:
//
//     vectorizeIo()              between two stages: the link has chosen the packs, the same on
//                                both sides (link/io/pack.cpp)
//     tzcLNK_PackAliasedIo()     at the first inputs and the last outputs of a program
//     packLoneIo()               on both sides of a stage without neighbours
#pragma once

#include "opt/vectorize/io.h"
#include "profile/io_layout.h"

using TZC_IO_VEC_PACK = TZC_VEC_IO_GROUP;

namespace tzc {

using IoPacks = Vector<TZC_IO_VEC_PACK>;

// 0 for a variable that names no component.
uint32_t firstComponentOf(const NUR_Symbol* io);
// The variables at a location: those that each vertex has, or those that the whole patch has once,
// since a location may be used for one of each. A variable that fills several locations, such as a
// matrix, is in the pack of its first one, and that of the next is empty. So is the pack of a
// location with more variables than can become one.
TZC_IO_VEC_PACK packAt(const NUR_Shader* shader, IoSide side, uint32_t location, bool isPerPatch);

TZC_ERR vectorizeIo(NUR_Shader* shader, const IoPacks& packs, TZC_MM* mm);

// For a shader at the middle level or below. Spoils all analyses, and assigns memory offsets.
TZC_ERR packLoneIo(const TZC_LINK_CONTEXT& context, NUR_Shader* shader);

// Where symbols may share a location, the shader's lists by location and its flags say so
// afterwards. `outSecond` becomes one that claims a component again, if any may not.
TZC_ERR listLocations(const TZC_LINK_CONTEXT& context, NUR_Shader* shader, IoSide side,
                      const NUR_Symbol** outSecond);
inline bool mayShareLocations(const NUR_Shader* shader) {
    return shader->inputLocLists || shader->outputLocLists;
}

}  // namespace tzc

// The same, and refuses a component of a location that is claimed twice, but by the attributes of
// OpenGL ES 2.0.
TZC_ERR tzcLNK_CheckIoLocations(const TZC_LINK_CONTEXT& context, NUR_Shader* shader,
                                tzc::IoSide side);
inline TZC_ERR tzcLNK_PrepareFirstStageInputs(const TZC_LINK_CONTEXT& context, NUR_Shader* shader) {
    return tzcLNK_CheckIoLocations(context, shader, tzc::IoSide::kInputs);
}
inline TZC_ERR tzcLNK_PrepareLastStageOutputs(const TZC_LINK_CONTEXT& context, NUR_Shader* shader) {
    return tzcLNK_CheckIoLocations(context, shader, tzc::IoSide::kOutputs);
}

TZC_ERR tzcLNK_PackAliasedIo(const TZC_LINK_CONTEXT& context, NUR_Shader* shader, tzc::IoSide side);
