// The memory that a stage accesses: images, blocks and what registers are spilled to. Its addresses
// lie in constant registers.
#include "profile/sep/generate.h"
#include "support/try.h"

using namespace tzc;

namespace {

// Fills a profile's UAV mapping table in two steps that share one walk. forEachMemory visits the
// placed images, the register spill memory, the constant spill block, the shared storage block and
// the local memory, in that order, and hands each to a visitor with the field that remembers its
// first entry. With kCreate the visitor appends entries and sets that field; in the other step it
// reads the field back and points the entries at the constant registers that receive the
// addresses. So creation must come first, and what the walk tests must not change in between.
template <class Test>
NUR_Symbol* findSymbol(const NUR_Shader* shader, const NUR_IdList& list, Test test) {
    for (uint32_t id : idsOf(list)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (test(symbol)) return symbol;
    }
    return nullptr;
}

struct Memory {
    TZC_UAV_KIND kind;
    uint32_t size;
    bool isAllocatedByDriver;
    const NUR_Symbol* address;  // the uniform that receives it
    uint32_t count = 1;         // of entries, each for memory of its own
};

// The entries of one memory must follow each other, since only the first is remembered and
// linkEntries counts on from it. On failure, entries added so far stay in the table.
TZC_ERR addEntries(const Memory& memory, TZC_UAV_MAPPING_TABLE* table) {
    for (uint32_t i = 0; i < memory.count; ++i) {
        uint32_t index;
        TZC_UAV_MAPPING* uav = tzcSEP_AddUavMapping(table, &index);
        if (!uav) return TZC_ERR_OUT_OF_MEMORY;
        tzcSEP_InitializeUavMapping(uav);
        uav->uavIndex = index;
        uav->uavKind = memory.kind;
        uav->uavSize = memory.size;
        uav->uavFlag = memory.isAllocatedByDriver;
        // The mask has a bit for the first 32 entries only: index 3 sets 0x8. A later entry is
        // still in the table, but a shift by 32 or more would be undefined.
        if (index < 32) table->uavMask |= 1u << index;
    }
    return TZC_OK;
}

void linkEntries(const Memory& memory, TZC_UAV_MAPPING* first, const Sep& sep) {
    for (uint32_t i = 0; i < memory.count; ++i) {
        TZC_CONST_SUB_ARRAY_MAPPING* registers = subArrayOf(sep, memory.address, i);
        // Without registers for this element, the entry's address fields stay as they were.
        if (!registers) continue;
        first[i].addrSourceKind = TZC_UAV_ADDR_LOCATION;
        // This points into the constant mapping and copies nothing, so the sub-arrays must stay
        // where they are from here on.
        first[i].addr.location = &registers->hwFirstConstLoc;
    }
}

template <class Block>
Memory blockMemory(const NUR_Shader* shader, const Block* block) {
    return {TZC_UAV_BLOCK, block->dataSize, true, symbolAt(shader, block->uniformId)};
}

// Calls visit(memory, firstEntry) for each. firstEntry is the field that remembers its entries.
template <class Visit>
TZC_ERR forEachMemory(NUR_Shader* shader, const Sep& sep, const Visit& visit) {
    for (uint32_t id : idsOf(shader->uniforms)) {
        NUR_Symbol* image = symbolAt(shader, id);
        if (!isImage(image) || !isPlaced(image) || !usedRegsOf(image)) continue;
        // An image takes one entry for each used register: with 4 of them, entries n to n + 3 are
        // made and firstUavIndex is n.
        TZC_TRY(visit({TZC_UAV_IMAGE, 0, false, image, usedRegsOf(image)}, image->firstUavIndex));
    }
    if (shader->isRegSpilled) {
        const NUR_Symbol* address = findSymbol(shader, shader->uniforms, [](NUR_Symbol* symbol) {
            return symbol->storageClass == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS;
        });
        TZC_TRY(visit({TZC_UAV_BLOCK, shader->spillSize, true, address}, shader->spillUavIndex));
    }
    if (NUR_Symbol* block = constantSpillBlock(shader))
        TZC_TRY(visit(blockMemory(shader, block->uniformBlock), block->firstMappingIndex));
    if (NUR_Symbol* block = sharedStorageBlock(shader))
        TZC_TRY(visit(blockMemory(shader, block->storageBlock), block->firstMappingIndex));
    if (NUR_Symbol* address = localAddressUniform(shader)) {
        const bool isCompute = shader->kind == NUR_SHADER_COMPUTE;
        const uint32_t size = isCompute ? hintOf(sep, TZC_HINT_localMemorySize) : 0;
        // The profile has one kind for images and the local memory.
        TZC_TRY(visit({TZC_UAV_IMAGE, size, true, address}, address->firstUavIndex));
    }
    return TZC_OK;
}

}  // namespace

NUR_Symbol* tzc::constantSpillBlock(const NUR_Shader* shader) {
    if (!shader->isConstSpilled) return nullptr;
    return findSymbol(shader, shader->uniformBlocks, [](const NUR_Symbol* block) {
        return block->kind == NUR_SYM_UBO && block->uniformBlock->flags & NUR_BLOCK_CONSTANTS;
    });
}

NUR_Symbol* tzc::sharedStorageBlock(const NUR_Shader* shader) {
    // Only the first shared block is looked at. It counts if code uses its address uniform and
    // that uniform has no initial value; otherwise the result is null and the walk makes no entry.
    NUR_Symbol* block = findSymbol(shader, shader->storageBlocks, [](const NUR_Symbol* block) {
        return block->kind == NUR_SYM_BUFFER && block->storageBlock->flags & NUR_BLOCK_SHARED;
    });
    const NUR_Symbol* address = block ? symbolAt(shader, block->storageBlock->uniformId) : nullptr;
    return uniformOf(address) && address->flags & kUsedByCode &&
                   !(address->flags & NUR_UNIFLAG_INITIALIZED)
               ? block
               : nullptr;
}

NUR_Symbol* tzc::localAddressUniform(const NUR_Shader* shader) {
    return findSymbol(shader, shader->uniforms, [shader](const NUR_Symbol* symbol) {
        return symbol->kind == NUR_SYM_UNIFORM && isPlaced(symbol) &&
               symbol->flags & NUR_UNIFLAG_USED && !(symbol->flags & NUR_UNIFLAG_INITIALIZED) &&
               std::strcmp(textAt(shader, symbol->nameId), "#sh_local_address") == 0;
    });
}

TZC_ERR tzcSEP_BuildUavMappings(NUR_Shader* shader, Sep* sep, MappingStep step) {
    TZC_UAV_MAPPING_TABLE& table = sep->uavMapping;
    return forEachMemory(shader, *sep, [&](const Memory& memory, auto& firstEntry) {
        if (step == MappingStep::kCreate) {
            // Must be read before addEntries raises the count. It is an index, so it holds
            // wherever uavMappings lies when the entries are linked.
            firstEntry = table.countOfUavMapping;
            return addEntries(memory, &table);
        }
        linkEntries(memory, table.uavMappings + firstEntry, *sep);
        return TZC_OK;
    });
}
