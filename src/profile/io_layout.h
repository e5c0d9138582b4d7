// Where the inputs and outputs of one stage lie when no neighbour has a say: their I/O indices,
// by which a profile lists them, and the offsets of those that live in memory. The table at the top
// of io_layout.cpp says who gives which index.
#pragma once

#include "nur/code/questions.h"
#include "nur/views.h"
#include "support/vector.h"
#include "tzc/compile.h"

struct TZC_LINK_CONTEXT {
    TZC_MM* mm;
    const TZC_HW_CONFIG* hwConfig;
    uint32_t renderTargetLimit;
};

namespace tzc {

enum class IoSide {
    kOutputs,
    kInputs
};

using IoList = Vector<NUR_Symbol*>;
using IoSymbols = std::span<NUR_Symbol* const>;

// Each list has indices and memory of its own.
struct IoLists {
    explicit IoLists(TZC_MM* mm) : perVertex(mm), perPatch(mm) {}
    IoList perVertex;
    IoList perPatch;  // and what else a primitive has only once
};

// Both numbers stand for none. The compiler itself writes only the first.
inline bool hasLocation(const NUR_Symbol* io) {
    return io->location != -1 && io->location != -2;
}
uint32_t regCountOf(const NUR_Symbol* io);
bool isBuiltIn(const NUR_Symbol* io);
// These are an input and an output at once. They get their one index last, free on both sides.
bool isOnBothSides(const NUR_Symbol* io);

inline bool writesOutputsToMemory(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    return shader->kind == NUR_SHADER_TC ||
           (shader->kind == NUR_SHADER_GEOMETRY &&
            !tzcHW_HasFeature(hw, TZC_HW_NO_GS_OUTPUT_MEM_OFFSETS));
}

// Offsets count components. A patch begins with its tessellation levels.
inline constexpr int32_t kNoOffset = -1;
inline constexpr int32_t kTessLevelComponents = 8;

struct BuiltinOffsets {
    int32_t position = kNoOffset;
    int32_t pointSize = kNoOffset;
    int32_t primitiveId = kNoOffset;
    int32_t pointCoord = kNoOffset;
};

// Gives an index to what is live and has none, because a pass made it or it lies on both sides.
TZC_ERR indexRemainingIo(const NUR_Shader* shader, const IoLists& inputs, const IoLists& outputs);

// The offsets of both sides, for a stage without neighbours.
TZC_ERR assignLoneMemOffsets(const TZC_LINK_CONTEXT& context, NUR_Shader* shader);
// Those of what goes between the tessellation stages, which are compiled apart from the others.
TZC_ERR assignPatchOffsets(const TZC_LINK_CONTEXT& context, const NUR_Shader* control,
                           const NUR_Shader* evaluation);

}  // namespace tzc

TZC_ERR tzcLNK_CollectIoLists(const NUR_Shader* shader, tzc::IoSide side, tzc::IoLists* lists);

// With `byLocation` the index is the location, else the next one. Indices that were given before
// stay. Every output is live afterwards.
TZC_ERR tzcLNK_AssignInputIndices(const TZC_LINK_CONTEXT& context, NUR_Shader* shader,
                                  bool byLocation);
TZC_ERR tzcLNK_AssignOutputIndices(const TZC_LINK_CONTEXT& context, NUR_Shader* shader,
                                   bool byLocation);

// Nothing happens to a side that lives in registers.
TZC_ERR tzcLNK_AssignFirstStageInputMemOffsets(const TZC_LINK_CONTEXT& context, NUR_Shader* shader);
TZC_ERR tzcLNK_AssignLastStageOutputMemOffsets(const TZC_LINK_CONTEXT& context, NUR_Shader* shader);
// For a built-in that the hardware expects at a certain place; others stay as they are.
void tzcLNK_SetBuiltinMemOffset(uint32_t shaderKind, NUR_Symbol* io,
                                const tzc::BuiltinOffsets& offsets);
