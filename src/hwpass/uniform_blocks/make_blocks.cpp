// Makes the symbols of the blocks, when it is known which uniforms have moved there.
#include "hwpass/uniform_blocks/blocks.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

using State = TZC_DUBO_STATE;

// Takes an array indexed by stage and skips stages whose entry is null. The kind of each symbol
// picks the dump, so one function prints both the blocks and the uniforms that hold their
// addresses.
void dumpForEachStage(const State* state, const char* title, NUR_Symbol* const* symbols) {
    trace(state, TZC_DUBO_TRACE_ANY, title);
    forEachStage(state, [&](uint32_t stage, NUR_Shader* shader) {
        const NUR_Symbol* symbol = symbols[stage];
        if (!symbol) return;
        trace(state, TZC_DUBO_TRACE_ANY, "shader(id:%d):\n", shader->id);
        (void)(symbol->kind == NUR_SYM_UBO
                   ? NUR_UniformBlock_Dump(shader->dumper, symbol->uniformBlock)
                   : NUR_Uniform_Dump(shader->dumper, symbol->uniform));
    });
    trace(state, TZC_DUBO_TRACE_ANY, "\n");
}
void _tzcUF_DumpDefaultUBOs(const State* state) {
    dumpForEachStage(state, "All Default UBOs:\n", state->dubo.symbol);
}
void _tzcUF_DumpConstantUBOs(const State* state) {
    dumpForEachStage(state, "All Constant UBOs:\n", state->cubo.symbol);
}

// Expects byteSize and the memberCount of each stage to be final. A block of size zero gets no
// symbols at all.
TZC_ERR constructBlock(State* state, TZC_DUBO_BLOCK* block) {
    if (!block->byteSize) return TZC_OK;
    const bool isDefault = block == &state->dubo;
    trace(state, TZC_DUBO_TRACE_CONSTRUCTION,
          isDefault ? "Construct Default UBOs:\n" : "Construct Constant UBOs:\n");
    for (uint32_t stage = 0; stage < kUniformStageCount; ++stage) {
        if (!block->memberCount[stage]) continue;
        NUR_Shader* shader = state->table->stageShaders[stage];
        // These are references, so the lookup below writes straight into the block, where the load
        // writer later finds the address by stage.
        NUR_Symbol*& symbol = block->symbol[stage];
        NUR_Symbol*& address = block->address[stage];
        TZC_TRY(isDefault ? NUR_Shader_GetDefaultUBO(shader, /*create=*/true, &symbol, &address)
                          : NUR_Shader_GetConstantUBO(shader, &symbol, &address));
        if (!address) return TZC_ERR_SYMBOL_NOT_FOUND;
        address->flags |= NUR_UNIFLAG_USED;
        // With robust addresses the bounds of the block stand behind the address, and loads read
        // all three components.
        if (isRobust(shader)) TZC_TRY(NUR_Shader_SetAddrUniformType(shader, address));
        NUR_UniformBlock* record = symbol->uniformBlock;
        // Each stage records the size of the whole block, even if it has only some of the members,
        // because the layout is shared.
        record->dataSize = block->byteSize;
        // The count restarts at zero because fillBlocks() uses it as the next free slot. With
        // three members it fills slots 0, 1 and 2 and ends at 3, the length allocated here.
        record->memberCount = 0;
        record->members = allocArray<NUR_Uniform*>(&shader->pool.mm, block->memberCount[stage]);
        if (!record->members) return TZC_ERR_OUT_OF_MEMORY;
    }
    if (isTraced(state, TZC_DUBO_TRACE_CONSTRUCTION)) {
        isDefault ? _tzcUF_DumpDefaultUBOs(state) : _tzcUF_DumpConstantUBOs(state);
        dumpForEachStage(
            state, isDefault ? "All Default UBO Addresses:\n" : "All Constant UBO Addresses:\n",
            block->address);
    }
    return TZC_OK;
}

// Members are listed in the order of the table.
void fillBlocks(State* state) {
    trace(state, TZC_DUBO_TRACE_FILLING, "Fill Auxiliary UBOs:\n");
    for (const TZC_GLOBAL_UNIFORM_ITEM* item : itemsOf(state->table)) {
        if (!(item->flags & kMovedToBlock)) continue;
        forEachSymbolOf(item, [&](uint32_t stage, const NUR_Symbol* member) {
            // The block follows from whether the item is initialized, and must already have a
            // symbol for this stage.
            NUR_UniformBlock* record = blockOf(state, item)->symbol[stage]->uniformBlock;
            member->uniform->blockIndex = static_cast<int16_t>(record->blockIndex);
            record->members[record->memberCount++] = member->uniform;
        });
    }
    if (!isTraced(state, TZC_DUBO_TRACE_FILLING)) return;
    _tzcUF_DumpDefaultUBOs(state);
    _tzcUF_DumpConstantUBOs(state);
}

}  // namespace

TZC_ERR tzc::makeBlocks(TZC_DUBO_STATE* state) {
    TZC_TRY(constructBlock(state, &state->dubo));
    TZC_TRY(constructBlock(state, &state->cubo));
    // Both blocks must be constructed first, since one walk over the table fills the two together.
    fillBlocks(state);
    return TZC_OK;
}
