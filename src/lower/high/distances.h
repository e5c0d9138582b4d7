// Clip and cull distances. They come as arrays, which have a register for each element; as members
// of a struct, four of them fit into one. Stages that are linked together keep the arrays where
// they can (link/io/builtins.cpp). Those that are compiled apart never do, so that they need no
// look at each other.
#pragma once

#include "nur/views.h"
#include "support/try.h"

namespace tzc {

// Between stages that are compiled apart, eight of them share two locations behind all others. The
// last four are left to the built-ins that always have the last I/O indices, such as gl_Position.
inline constexpr int32_t kFirstDistanceLocation = NUR_LOCATION_LIST_COUNT - 6;

// Both kinds, also as a stage reads them of several vertices.
bool isDistance(uint32_t nameId);

// Makes a struct of an array of them, or of a single one. Its members are called after the stage
// that writes them, the same on both sides of an interface. Before the shader is expanded.
TZC_ERR separateDistances(NUR_Symbol* array, const char* producer);
// A stage may declare what it reads and what it writes as blocks of one type, and only one of them
// may change. So the input gets a type of its own.
TZC_ERR giveOwnBlockType(NUR_Symbol* input);

// Separates them in a shader that is compiled apart, and gives them their locations.
TZC_ERR locateDistances(NUR_Shader* shader);
// The same for outputs alone, also in a linked program: for a last stage that stores its outputs,
// and has room for the distances only when four share a slot.
TZC_ERR locateWrittenDistances(NUR_Shader* shader);

// Distances are variables of their own, or members of a block. This calls visit(symbol) for all
// variables and blocks on one side of a shader: NUR_STORAGE_IN or OUT.
template <class Visit>
TZC_ERR forEachIo(const NUR_Shader* shader, uint32_t storageClass, const Visit& visit) {
    const bool isInput = storageClass == NUR_STORAGE_IN;
    for (const uint32_t id : idsOf(isInput ? shader->attributes : shader->outputs))
        TZC_TRY(visit(symbolAt(shader, id)));
    for (const uint32_t id : idsOf(shader->ioBlocks)) {
        NUR_Symbol* block = symbolAt(shader, id);
        const uint32_t ownClass =
            block->storageClass ? block->storageClass : block->ioBlock->direction;
        if (ownClass == storageClass) TZC_TRY(visit(block));
    }
    return TZC_OK;
}

}  // namespace tzc
