// Gathers the uniforms of a program's stages. Symbols of one kind and name are one uniform, and
// their locations must agree. Within a stage no two are alike, but a sampler and an image may share
// a name.
#include "hwpass/uniform_blocks/table.h"

#include <algorithm>
#include <cstring>

#include "nur/refusal.h"
#include "support/dumper.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

using Item = TZC_GLOBAL_UNIFORM_ITEM;
using Items = TZC_GLOBAL_UNIFORM_ITEMS;

uint32_t locationOf(const NUR_Symbol* symbol) {
    return static_cast<uint32_t>(symbol->location);
}

// What the compiler makes for each stage has its own value there, whatever its name.
bool belongsToOneStage(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    constexpr uint32_t kOwnConstant = NUR_SYMFLAG_COMPILER_GEN | NUR_UNIFLAG_INITIALIZED;
    const bool isConstantBlockAddress =
        shader->isConstSpilled && symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR &&
        symbol->uniform->blockIndex >= 0 &&
        uint32_t(symbol->uniform->blockIndex) == shader->constUboIndex;
    return isConstantBlockAddress || (symbol->flags & kOwnConstant) == kOwnConstant ||
           symbol->storageClass == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS;
}

uint32_t hashKindAndName(const void* symbol) {
    const auto* uniform = static_cast<const NUR_Symbol*>(symbol);
    return tzcHTBL_HashString(nameOf(uniform)) ^ uniform->kind;
}
uint32_t haveOneKindAndName(const void* a, const void* b) {
    const auto *one = static_cast<const NUR_Symbol*>(a), *other = static_cast<const NUR_Symbol*>(b);
    return one->kind == other->kind && !std::strcmp(nameOf(one), nameOf(other));
}

void _tzcUF_InitGlobalUniformItem(Item* item, Items* collection) {
    *item = {.id = collection->nextItemId++,
             .table = collection->owner,
             .location = kNoLocation,
             .offset = kNoBlockOffset,
             .group = item};
    std::ranges::fill(item->symbolIds, NUR_NONE);
}

Item* _tzcUF_NewGlobalUniformItem(Items* collection) {
    Item* item = alloc<Item>(collection->itemMemory);
    if (!item) return nullptr;
    _tzcUF_InitGlobalUniformItem(item, collection);
    tzcUNILST_Append(&collection->items, &item->link);
    return item;
}

// The place behind all items that start at the location or below it.
Item** locatedBehind(const Items& collection, uint32_t location) {
    return std::ranges::upper_bound(collection.located,
                                    collection.located + collection.locatedCount, location, {},
                                    &Item::location);
}

void locate(Items& collection, Item* item, uint32_t location, uint32_t range) {
    if (item->location == kNoLocation) {
        Item** place = locatedBehind(collection, location);
        Item** end = collection.located + collection.locatedCount++;
        std::copy_backward(place, end, end + 1);
        *place = item;
    }
    item->location = location;
    item->range = range;
    collection.longestRange = std::max(collection.longestRange, range);
}

TZC_ERR _tzcUF_AddSymbolToGlobalUniformItem(Item* item, NUR_Shader* shader,
                                            const NUR_Symbol* symbol) {
    Items& collection = item->table->collection;
    const uint32_t stage = NUR_ShaderKind_GetStageIndex(shader->kind);
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    item->symbolIds[stage] = symbol->id;
    collection.itemOfUniform[stage][symbol->uniform->index] = item;
    item->flags |= symbol->flags;
    // A uniform is inactive until a read of it is found. The code that reads the spill address is
    // not made before registers are allocated, so nobody would find that.
    if (symbol->storageClass != NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS) {
        item->flags |= NUR_SYMFLAG_INACTIVE;
    }
    if (locationOf(symbol) != kNoLocation) {
        locate(collection, item, locationOf(symbol), NUR_Type_GetLeafCount(shader, type));
    }
    item->regCount = NUR_Type_GetVirRegCount(shader, type, kOwnLength);
    item->byteSize = item->regCount * _tzcUF_GetElementStride(symbol);
    if (belongsToOneStage(shader, symbol)) return TZC_OK;
    return tzcHTBL_DirectSet(&collection.itemBySymbol, symbol, item);
}

// The item that starts at the location, or else one that starts below and reaches over it.
Item* _tzcUF_FindGlobalUniformByLocation(const Items* collection, uint32_t location,
                                         bool* outIsExact) {
    for (Item** place = locatedBehind(*collection, location); place != collection->located;) {
        Item* item = *--place;
        const uint32_t distance = location - item->location;
        *outIsExact = !distance;
        if (!distance || distance < item->range) return item;
        if (distance >= collection->longestRange) break;
    }
    return nullptr;
}

TZC_ERR refuseLocation(TZC_ERR err, const NUR_Shader* shader, const NUR_Symbol* uniform,
                       const char* why) {
    return TZC_REFUSE(err, "the uniform '%s' of the %s stage has the location %u, %s",
                      nameOf(uniform), stageName(shader), locationOf(uniform), why);
}

// *outItem is null when the uniform is a new one:
//
//     at its location            of its kind and name       the uniform
//     another item starts        any or none                is refused: LOCATION_MISMATCH
//     an item reaches over it    any or none                is refused: LOCATION_USED_TWICE
//     its own item starts        that one                   joins it
//     nothing                    one elsewhere              is refused: LOCATION_MISMATCH
//     nothing                    one without a location     joins it
//     nothing                    none                       is new
//
// Without a location it joins what has its kind and name. In OpenCL nothing is at a location.
// Nobody looks whether the uniform itself reaches over an item that starts further on.
TZC_ERR _tzcUF_MatchGlobalUniform(Items* collection, const NUR_Shader* shader,
                                  const NUR_Symbol* symbol, Item** outItem) {
    Item* own = belongsToOneStage(shader, symbol)
                    ? nullptr
                    : static_cast<Item*>(tzcHTBL_DirectGet(&collection->itemBySymbol, symbol));
    *outItem = own;
    const uint32_t location = locationOf(symbol);
    if (location == kNoLocation) return TZC_OK;
    bool isExact;
    const Item* there = shader->clientKind == NUR_CLIENT_CL
                            ? nullptr
                            : _tzcUF_FindGlobalUniformByLocation(collection, location, &isExact);
    if (there && there != own)
        return refuseLocation(isExact ? TZC_ERR_LOCATION_MISMATCH : TZC_ERR_LOCATION_USED_TWICE,
                              shader, symbol, "which another one has too");
    if (there && !isExact)
        return refuseLocation(TZC_ERR_LOCATION_USED_TWICE, shader, symbol,
                              "and an earlier one in another stage");
    if (own && own->location != kNoLocation && own->location != location)
        return refuseLocation(TZC_ERR_LOCATION_MISMATCH, shader, symbol,
                              "and another one in another stage");
    return TZC_OK;
}

TZC_ERR _tzcUF_AddShaderUniformToTable(Items* collection, NUR_Shader* shader,
                                       const NUR_Symbol* symbol) {
    Item* item = nullptr;
    TZC_TRY(_tzcUF_MatchGlobalUniform(collection, shader, symbol, &item));
    if (!item) item = _tzcUF_NewGlobalUniformItem(collection);
    return item ? _tzcUF_AddSymbolToGlobalUniformItem(item, shader, symbol) : TZC_ERR_OUT_OF_MEMORY;
}

}  // namespace

TZC_ERR tzcUF_InitGlobalUniformTable(TZC_GLOBAL_UNIFORM_TABLE* table, NUR_Shader* const* shaders,
                                     TZC_DUMPER* dumper, TZC_MM* mm, uint32_t compileFlags) {
    *table = {.collection = {.owner = table, .itemMemory = mm}, .dumper = dumper, .memory = mm};
    if (NUR_Shader* compute = shaders[kUniformStageCount]) {
        table->stageShaders[0] = compute;
    } else {
        std::copy_n(shaders, kUniformStageCount, table->stageShaders);
    }
    uint32_t uniformCount = 0;
    for (NUR_Shader* shader : table->stageShaders) {
        if (!shader) continue;
        shader->flags2 &= ~NUR_SHADERFLAG2_ROBUST_ADDRESSES;
        if (compileFlags & TZC_COMPILE_ROBUST_ACCESS) {
            shader->flags2 |= NUR_SHADERFLAG2_ROBUST_ADDRESSES;
        }
        uniformCount += shader->uniforms.count;
    }
    table->collection.located = allocArray<Item*>(mm, uniformCount + 1);
    if (!table->collection.located) return TZC_ERR_OUT_OF_MEMORY;
    return tzcHTBL_Initialize(&table->collection.itemBySymbol, mm, hashKindAndName,
                              haveOneKindAndName, static_cast<int32_t>(uniformCount + 1));
}

TZC_ERR tzcUF_BuildGlobalUniformTable(TZC_GLOBAL_UNIFORM_TABLE* table) {
    Items* collection = &table->collection;
    for (uint32_t stage = 0; stage < kUniformStageCount; ++stage) {
        NUR_Shader* shader = table->stageShaders[stage];
        if (!shader) continue;
        if (NUR_ShaderKind_GetStageIndex(shader->kind) != stage) return TZC_ERR_INVALID_ARGUMENT;
        // Also marks the uniforms that are read, and numbers all by their place in the list.
        TZC_TRY(tzcUF_CalcUniformUsedSizes(shader));
        collection->itemOfUniform[stage] =
            allocArray<Item*>(table->memory, shader->uniforms.count + 1);
        if (!collection->itemOfUniform[stage]) return TZC_ERR_OUT_OF_MEMORY;
        for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
            const NUR_Symbol* symbol = uniformAt(shader, position);
            if (symbol) TZC_TRY(_tzcUF_AddShaderUniformToTable(collection, shader, symbol));
        }
    }
    return TZC_OK;
}

void tzcUF_DumpGlobalUniformItem(const TZC_GLOBAL_UNIFORM_ITEM* item) {
    TZC_DUMPER* dumper = item->table->dumper;
    tzcDumper_PrintStrSafe(dumper, "global uniform item(id:%d):\n", item->id);
    tzcDumper_DumpBuffer(dumper);
    forEachSymbolOf(item, [&](uint32_t stage, const NUR_Symbol* symbol) {
        NUR_Shader* shader = item->table->stageShaders[stage];
        tzcDumper_PrintStrSafe(dumper, "shader(id:%d)\n", shader->id);
        tzcDumper_DumpBuffer(dumper);
        (void)NUR_Uniform_Dump(shader->dumper, symbol->uniform);
    });
    if (item->location != kNoLocation) {
        tzcDumper_PrintStrSafe(dumper, "location: %d\nrange: %d\n", item->location, item->range);
    }
    if (item->regCount) tzcDumper_PrintStrSafe(dumper, "reg count: %d\n", item->regCount);
    if (item->byteSize) tzcDumper_PrintStrSafe(dumper, "byte size: %d\n", item->byteSize);
    if (item->offset != kNoBlockOffset)
        tzcDumper_PrintStrSafe(dumper, "offset: %d\n", item->offset);
    tzcDumper_PrintStrSafe(dumper, "\n");
    tzcDumper_DumpBuffer(dumper);
}

void tzcUF_DumpGlobalUniformTable(const TZC_GLOBAL_UNIFORM_TABLE* table) {
    tzcDumper_PrintStrSafe(table->dumper, "global uniform table(%x)\n", fromWord<uint32_t>(table));
    for (const Item* item : itemsOf(table)) tzcUF_DumpGlobalUniformItem(item);
    tzcDumper_PrintStrSafe(table->dumper, "\n");
    tzcDumper_DumpBuffer(table->dumper);
}
