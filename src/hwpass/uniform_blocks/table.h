// The uniforms of all stages of a program, with one item for each uniform as the program sees it.
// A pass builds the table for itself; what lasts is what the pass writes into the shaders.
#pragma once

#include "nur/views.h"
#include "support/hash_table.h"
#include "tzc/link.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

// Vertex, tessellation control, tessellation evaluation, geometry, fragment. A compute shader has
// the first slot.
inline constexpr uint32_t kUniformStageCount = 5;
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

// ---- one shader, without a table

// Marks the uniforms that instructions read, and raises each one's count of used elements to what
// they read.
TZC_ERR tzcUF_CalcUniformUsedSizes(NUR_Shader* shader);
// Uniforms that were split from one declaration form a group, which an index may run through. This
// is the place in the shader's list where the group of the uniform at `position` ends.
uint32_t tzcUF_FindLinkedUniformIndex(const NUR_Shader* shader, uint32_t position);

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

// The stage whose constant registers the shader has; kUniformStageCount for a library.
inline uint32_t constantStageOf(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const bool isOnFragmentSide =
        shader->kind == NUR_SHADER_COMPUTE && tzcHW_HasFeature(hw, TZC_HW_COMPUTE_ON_FRAGMENT_PIPE);
    return NUR_ShaderKind_GetStageIndex(isOnFragmentSide ? uint32_t{NUR_SHADER_FRAGMENT}
                                                         : shader->kind);
}

// A front end may call all textures used that it declares. After this tzcUF_CalcUniformUsedSizes
// marks those that the code reads.
void forgetUsedSamplers(NUR_Shader* shader);

// Because code reads it, or the front end says so, or the resource layout has a binding for it,
// which is what FUNC_STATIC means of a uniform.
inline bool needsRegisters(const NUR_Symbol* uniform) {
    return uniform->flags & (NUR_UNIFLAG_USED | NUR_UNIFLAG_IMPLICITLY_USED) ||
           NUR_Symbol_IsFuncStatic(nullptr, uniform);
}

// Null for an entry of the list that has no uniform's record.
inline NUR_Symbol* uniformAt(const NUR_Shader* shader, uint32_t position) {
    NUR_Symbol* symbol = symbolAt(shader, shader->uniforms.ids[position]);
    return symbol && hasUniform(symbol) && symbol->uniform ? symbol : nullptr;
}

}  // namespace tzc
