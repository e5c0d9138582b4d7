// What `layout(location = 2, component = 1)` says of a stage's inputs and outputs: that no two
// variables claim the same component, which of them share a location, and how those become one
// variable, since the hardware knows whole locations alone. The variables that share a location are
// called its pack.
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

// Makes one variable of each pack. Where two stages meet, the link chooses the packs, the same on
// both sides (link/io/pack.cpp). An outer side is packed by tzcLNK_PackAliasedIo(), and a stage
// without neighbours by packLoneIo().
TZC_ERR vectorizeIo(NUR_Shader* shader, const IoPacks& packs, TZC_MM* mm);

// A location has one index and one slot, so what shares it must become one variable. For a stage
// without neighbours, at the middle level or below; it spoils all analyses.
TZC_ERR packLoneIo(const TZC_LINK_CONTEXT& context, NUR_Shader* shader);
inline bool mayShareLocations(const NUR_Shader* shader) {
    return shader->inputLocLists || shader->outputLocLists;
}

}  // namespace tzc

// No component of a location may be claimed twice, but by the attributes of OpenGL ES 2.0. Where
// symbols may share one, the shader's lists by location and its flags say so afterwards, also
// after an error.
TZC_ERR tzcLNK_CheckIoLocations(const TZC_LINK_CONTEXT& context, NUR_Shader* shader,
                                tzc::IoSide side);
inline TZC_ERR tzcLNK_PrepareFirstStageInputs(const TZC_LINK_CONTEXT& context, NUR_Shader* shader) {
    return tzcLNK_CheckIoLocations(context, shader, tzc::IoSide::kInputs);
}
inline TZC_ERR tzcLNK_PrepareLastStageOutputs(const TZC_LINK_CONTEXT& context, NUR_Shader* shader) {
    return tzcLNK_CheckIoLocations(context, shader, tzc::IoSide::kOutputs);
}

// Makes one variable of each pack on this side. packLoneIo() does so on both, and assigns memory
// offsets.
TZC_ERR tzcLNK_PackAliasedIo(const TZC_LINK_CONTEXT& context, NUR_Shader* shader, tzc::IoSide side);
