// The uniforms of all stages of a program. A pass builds the table for itself; what lasts is what
// the pass writes into the shaders.
//
//     TZC_GLOBAL_UNIFORM_TABLE          the shaders of the stages
//         TZC_GLOBAL_UNIFORM_ITEMS      a list of the items, and three ways to find one: by symbol,
//                                       by location, and by the place in a stage's own list
//             TZC_GLOBAL_UNIFORM_ITEM   one uniform of the program: its symbol in each stage
#pragma once

#include "hwpass/uniform_blocks/stage_uniforms.h"
#include "nur/views.h"
#include "support/hash_table.h"
#include "tzc/link.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

inline constexpr uint32_t kNoLocation = 0xffffffff;
inline constexpr uint32_t kNoBlockOffset = 0xffffffff;

struct TZC_GLOBAL_UNIFORM_TABLE;

struct TZC_GLOBAL_UNIFORM_ITEM {
    TZC_UNI_LIST_NODE link;
    uint32_t id;
    TZC_GLOBAL_UNIFORM_TABLE* table;
    uint32_t symbolIds[kUniformStageCount];  // NUR_NONE where a stage does not declare it
    uint32_t flags;  // NUR_SymbolFlag of all its symbols; inactive until it is seen to be read
    uint32_t location;
    uint32_t range;  // of locations
    uint32_t regCount;
    uint32_t byteSize;
    uint32_t offset;  // in the block that it has moved to
    // An index may run through several members of an array of structures: all know the first.
    TZC_GLOBAL_UNIFORM_ITEM* group;
    TZC_GLOBAL_UNIFORM_ITEM* nextInGroup;
};

struct TZC_GLOBAL_UNIFORM_ITEMS {
    TZC_GLOBAL_UNIFORM_TABLE* owner;
    TZC_UNI_LIST items;                 // in the order they were made
    TZC_HASH_TABLE itemBySymbol;        // by its kind and name, whatever the stage
    TZC_GLOBAL_UNIFORM_ITEM** located;  // those that have a location, in its order
    uint32_t locatedCount;
    uint32_t longestRange;
    uint32_t nextItemId;
    uint32_t hasActiveUniform;
    TZC_MM* itemMemory;
    TZC_GLOBAL_UNIFORM_ITEM** itemOfUniform[kUniformStageCount];  // by the index in a stage's list
};

struct TZC_GLOBAL_UNIFORM_TABLE {
    NUR_Shader* stageShaders[kUniformStageCount];  // null for a stage that the program lacks
    TZC_GLOBAL_UNIFORM_ITEMS collection;
    TZC_DUMPER* dumper;
    TZC_MM* memory;
};

extern "C" {

// `shaders` has TZC_PEP_STAGE_COUNT entries; a compute shader stands alone. With robust access in
// the compile flags the shaders' block addresses get their bounds.
TZC_ERR tzcUF_InitGlobalUniformTable(TZC_GLOBAL_UNIFORM_TABLE* table, NUR_Shader* const* shaders,
                                     TZC_DUMPER* dumper, TZC_MM* mm, uint32_t compileFlags);
// Fails when the locations of two stages contradict each other; the items so far stay.
TZC_ERR tzcUF_BuildGlobalUniformTable(TZC_GLOBAL_UNIFORM_TABLE* table);

// For a walk that stops on its way and goes on later. Any other takes itemsOf(), below.
inline void tzcUF_InitGlobalUniformIterator(TZC_UL_ITERATOR* it, TZC_GLOBAL_UNIFORM_TABLE* table) {
    tzcULIterator_Init(it, &table->collection.items);
}
inline TZC_GLOBAL_UNIFORM_ITEM* tzcUF_GetFirstGlobalUniform(TZC_UL_ITERATOR* it) {
    return reinterpret_cast<TZC_GLOBAL_UNIFORM_ITEM*>(tzcULIterator_First(it));
}
inline TZC_GLOBAL_UNIFORM_ITEM* tzcUF_GetNextGlobalUniform(TZC_UL_ITERATOR* it) {
    return reinterpret_cast<TZC_GLOBAL_UNIFORM_ITEM*>(tzcULIterator_Next(it));
}
inline TZC_GLOBAL_UNIFORM_ITEM* tzcUF_GetLastGlobalUniform(const TZC_UL_ITERATOR* it) {
    return reinterpret_cast<TZC_GLOBAL_UNIFORM_ITEM*>(tzcULIterator_Last(it));
}

void tzcUF_DumpGlobalUniformItem(const TZC_GLOBAL_UNIFORM_ITEM* item);
void tzcUF_DumpGlobalUniformTable(const TZC_GLOBAL_UNIFORM_TABLE* table);

}  // extern "C"

namespace tzc {

inline auto itemsOf(const TZC_GLOBAL_UNIFORM_TABLE* table) {
    return listOf<TZC_GLOBAL_UNIFORM_ITEM>(table->collection.items);
}

// Null where the stage does not declare the uniform.
inline NUR_Symbol* symbolInStage(const TZC_GLOBAL_UNIFORM_ITEM* item, uint32_t stage) {
    const uint32_t id = item->symbolIds[stage];
    return id == NUR_NONE ? nullptr : symbolAt(item->table->stageShaders[stage], id);
}
// visit(stage, symbol) for each stage that declares it.
template <class Visit>
void forEachSymbolOf(const TZC_GLOBAL_UNIFORM_ITEM* item, Visit visit) {
    for (uint32_t stage = 0; stage < kUniformStageCount; ++stage) {
        if (NUR_Symbol* symbol = symbolInStage(item, stage)) visit(stage, symbol);
    }
}

// Of a uniform that the stage had when the table was built.
inline TZC_GLOBAL_UNIFORM_ITEM* itemOf(const TZC_GLOBAL_UNIFORM_TABLE* table, uint32_t stage,
                                       const NUR_Symbol* uniform) {
    return table->collection.itemOfUniform[stage][uniform->uniform->index];
}

}  // namespace tzc
