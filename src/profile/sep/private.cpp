// The samplers of a stage, and its private entries: values, memory, samplers and outputs that the
// compiler added and that the driver must therefore supply without being told by the application.
// Private entries point to others, whose numbers the symbols have from the steps before.
#include "nur/refusal.h"
#include "nur/res_alloc.h"
#include "profile/sep/generate.h"
#include "support/try.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// A uniform that carries just one of these two flags still needs its value, so mapValue() tests
// for both at once.
constexpr uint32_t kUsedByCodeOrLtc = kUsedByCode | NUR_UNIFLAG_USED_IN_LTC;

// mapValue() searches these rows by storage class, and a uniform whose class has no row gets no
// value entry. Two kinds are absent because they are set elsewhere: mapDefaultBlock() adds the
// address of the default block, and mapValue() itself swaps the sampler kind of the base size for
// the image kind.
constexpr struct {
    NUR_UniformKind uniform;
    TZC_PRIV_CONST_KIND value;
} kValueKinds[] = {
    {NUR_UNIFORM_KERNEL_ARG_LOCAL_MEM_SIZE, TZC_PRIV_CONST_KERNEL_ARG_LOCAL_MEM_SIZE},
    {NUR_UNIFORM_LOCAL_ADDR_SPACE, TZC_PRIV_CONST_LOCAL_ADDR_SPACE},
    {NUR_UNIFORM_PRIVATE_ADDR_SPACE, TZC_PRIV_CONST_PRIVATE_ADDR_SPACE},
    {NUR_UNIFORM_CONST_ADDR_SPACE, TZC_PRIV_CONST_CONST_ADDR_SPACE},
    {NUR_UNIFORM_GLOBAL_SIZE, TZC_PRIV_CONST_GLOBAL_SIZE},
    {NUR_UNIFORM_LOCAL_SIZE, TZC_PRIV_CONST_LOCAL_SIZE},
    {NUR_UNIFORM_NUM_GROUPS, TZC_PRIV_CONST_NUM_GROUPS},
    {NUR_UNIFORM_NUM_GROUPS_FOR_SINGLE_GPU, TZC_PRIV_CONST_NUM_GROUPS_FOR_SINGLE_GPU},
    {NUR_UNIFORM_GLOBAL_OFFSET, TZC_PRIV_CONST_GLOBAL_OFFSET},
    {NUR_UNIFORM_WORK_DIM, TZC_PRIV_CONST_WORK_DIM},
    {NUR_UNIFORM_PRINTF_ADDRESS, TZC_PRIV_CONST_PRINTF_ADDRESS},
    {NUR_UNIFORM_WORKITEM_PRINTF_BUFFER_SIZE, TZC_PRIV_CONST_WORKITEM_PRINTF_BUFFER_SIZE},
    {NUR_UNIFORM_LOD_MIN_MAX, TZC_PRIV_CONST_LOD_MIN_MAX},
    {NUR_UNIFORM_LEVEL_BASE_SIZE, TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE},
    {NUR_UNIFORM_LEVELS_SAMPLES, TZC_PRIV_CONST_LEVELS_SAMPLES},
    {NUR_UNIFORM_SAMPLE_LOCATION, TZC_PRIV_CONST_SAMPLE_LOCATION},
    {NUR_UNIFORM_MULTISAMPLE_BUFFERS, TZC_PRIV_CONST_MULTISAMPLE_BUFFERS},
    {NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS, TZC_PRIV_CONST_TEMP_REG_SPILL_MEM_ADDRESS},
    {NUR_UNIFORM_BASE_INSTANCE, TZC_PRIV_CONST_BASE_INSTANCE},
    {NUR_UNIFORM_WORK_THREAD_COUNT, TZC_PRIV_CONST_WORK_THREAD_COUNT},
    {NUR_UNIFORM_WORK_GROUP_COUNT, TZC_PRIV_CONST_WORK_GROUP_COUNT},
    {NUR_UNIFORM_WORK_GROUP_ID_OFFSET, TZC_PRIV_CONST_WORK_GROUP_ID_OFFSET},
    {NUR_UNIFORM_GLOBAL_INVOCATION_ID_OFFSET, TZC_PRIV_CONST_GLOBAL_INVOCATION_ID_OFFSET},
    {NUR_UNIFORM_GLOBAL_WORK_SCALE, TZC_PRIV_CONST_GLOBAL_WORK_SCALE},
    {NUR_UNIFORM_VIEW_INDEX, TZC_PRIV_CONST_VIEW_INDEX},
};

// Whether it holds the second half of another one's texels: see hasExtraLayer().
bool isExtraLayer(const NUR_Symbol* symbol) {
    // The storage class counts only together with the compiler's flag. As & binds tighter than &&,
    // the flag test needs no parentheses.
    return uniformOf(symbol) && symbol->flags & NUR_SYMFLAG_COMPILER_GEN &&
           symbol->storageClass == NUR_UNIFORM_EXTRA_LAYER;
}

// Fills the sampler, private and default block tables of one profile from the symbols of one
// shader. Many entries hold plain pointers into other tables, so a table must have its final size
// before anything points into it. The first error ends the run and leaves what was added so far in
// the profile, whose release frees it.
class PrivateMapper {
  public:
    // Neither the shader nor the profile is owned. With `keepsSymbols` set, entries also point to
    // symbols of the shader, which must then live for as long as that data is read.
    PrivateMapper(NUR_Shader* shader, bool keepsSymbols, Sep* sep)
        : shader_(shader), keepsSymbols_(keepsSymbols), sep_(sep) {}

    TZC_ERR run() {
        // All samplers come first: private entries point into their table, which moves as it grows.
        for (uint32_t id : idsOf(shader_->uniforms)) TZC_TRY(mapSampler(symbolAt(shader_, id)));
        // This replaces the sums that mapSampler() made, so it has to follow the loop above.
        if (shader_->resAlloc) countSlots(*shader_->resAlloc);
        // It comes before the values because mapValue() looks at dubSize to learn whether a
        // default block can hold them.
        TZC_TRY(mapDefaultBlock());
        TZC_TRY(mapBlocks());
        for (uint32_t id : idsOf(shader_->uniforms)) {
            NUR_Symbol* symbol = symbolAt(shader_, id);
            TZC_TRY(mapValue(symbol));
            // An extra layer has no row in kValueKinds, so mapValue() has passed it over and its
            // entry is made here instead.
            if (!isExtraLayer(symbol)) continue;
            TZC_TRY(isImage(symbol) ? mapImageLayer(symbol) : mapSamplerLayer(symbol));
        }
        if (shader_->kind != NUR_SHADER_FRAGMENT) return TZC_OK;
        for (uint32_t id : idsOf(shader_->outputs)) TZC_TRY(mapOutput(symbolAt(shader_, id)));
        return TZC_OK;
    }

  private:
    // The answer means something only after the first loop of run(), in which mapSampler() sets
    // firstEntry. Null is accepted, since a linked symbol may be missing.
    static bool hasSamplerEntries(const NUR_Symbol* symbol) {
        return symbol && symbol->kind == NUR_SYM_SAMPLER && symbol->uniform &&
               symbol->uniform->sampler.firstEntry != kUnassigned;
    }
    // Among the sampler mappings, or for an image among those of the constants. A sampler that
    // lives in constant registers has entries in both.
    static uint32_t firstEntryOf(const NUR_Symbol* symbol) {
        // The sampler entries win when a symbol has both sorts. A null symbol gives kUnassigned,
        // which entryOfElement() passes on.
        if (hasSamplerEntries(symbol)) return symbol->uniform->sampler.firstEntry;
        return symbol ? symbol->firstMappingIndex : kUnassigned;
    }
    // A texture or image has no entries when the code reads only its extra layer.
    static uint32_t entryOfElement(uint32_t firstEntry, uint32_t element) {
        // Adding to kUnassigned would make a number that could pass for an index. Otherwise
        // element 2 of a texture whose entries begin at 5 is entry 7.
        return firstEntry == kUnassigned ? kUnassigned : firstEntry + element;
    }

    // The texture or image that a compiler-made uniform serves.
    NUR_Symbol* servedBy(const NUR_Symbol* symbol) const {
        // The symbol must have a uniform, which is not checked here. The callers allow for a null
        // result.
        return symbolAt(shader_, symbol->uniform->linkedSymbol);
    }

    template <class Entry>
    void lend(NUR_Symbol* symbol, Entry* entry) const {
        // The borrowed mark keeps dropData() from freeing a symbol that belongs to the shader when
        // the profile is released.
        if (!keepsSymbols_ || !symbol) return;
        entry->data = symbol;
        entry->dataIsBorrowed = 1;
    }

    // ---- samplers

    TZC_ERR mapSampler(NUR_Symbol* symbol) {
        if (symbol->kind != NUR_SYM_SAMPLER || symbol->id == shader_->baseSamplerId ||
            !symbol->uniform || !needsSlots(symbol)) {
            return TZC_OK;
        }
        TZC_SAMPLER_MAPPING_TABLE& table = sep_->samplerMapping;
        // Taken before the first append, the count is the index of this sampler's first entry,
        // from which the private entries later find theirs.
        symbol->uniform->sampler.firstEntry = table.countOfSamplerMapping;
        // Signed, because the highest slot starts at -1 and is compared with it below.
        const int32_t slot = symbol->uniform->hwReg;
        for (uint32_t i = 0; i < usedRegsOf(symbol); ++i) {
            const uint32_t index = table.countOfSamplerMapping;
            // The append may move the table, so the pointer is used within this round only, and
            // other entries are remembered by index.
            auto* entry = appendOwned(table.samplerMappings, table.countOfSamplerMapping);
            if (!entry) return TZC_ERR_OUT_OF_MEMORY;
            tzcSEP_InitializeSamplerMapping(entry);
            entry->samplerIndex = index;
            // Without a place the slot keeps the kUnassigned that the initializer gave it.
            if (isPlaced(symbol)) entry->hwSamplerSlot = slot + i;
            // The mask covers the first 32 entries. Later ones are mapped all the same but have no
            // bit, as a shift by 32 or more would be undefined.
            if (index < 32) table.samplerMask |= 1u << index;
        }
        // Entries follow usedRegsOf(), but the count and the highest slot follow elementCountOf().
        // If these give 3 and 8 for an array at slot 4, the entries take slots 4 to 6,
        // samplerCount grows by 8 and the highest slot becomes at least 11.
        const auto length = static_cast<int32_t>(elementCountOf(symbol));
        table.samplerCount += length;
        if (isPlaced(symbol)) {
            table.maxHwSamplerSlot = std::max(table.maxHwSamplerSlot, slot + length - 1);
        }
        return TZC_OK;
    }

    // With a layout, several variables may have one slot, and the driver fill more than they need.
    void countSlots(const TZC_SHADER_RES_ALLOC& placed) const {
        sep_->samplerMapping.samplerCount = placed.samplerSlotCount;
        // With no slots in the layout, lastSamplerSlot is not read and the maximum from
        // mapSampler() stands.
        if (placed.samplerSlotCount) sep_->samplerMapping.maxHwSamplerSlot = placed.lastSamplerSlot;
    }

    // Ties each sampler of an extra layer to the same element of the texture it serves. If the
    // texture's entries begin at 2 and those of the layer at 6, element 1 gets privIndex 3 and a
    // target at sampler mapping 7.
    TZC_ERR mapSamplerLayer(NUR_Symbol* symbol) {
        // This test also makes sure that firstEntryOf() below gives an index among the samplers,
        // and not the one among the constants that it falls back to.
        if (!hasSamplerEntries(symbol) || symbol->flags & NUR_SYMFLAG_INACTIVE) return TZC_OK;
        TZC_DYNAMIC_PRIV_MAPPING_TABLE& table = sep_->dynamicPrivMapping;
        for (uint32_t i = 0; i < usedRegsOf(symbol); ++i) {
            auto* entry = appendOwned(table.privSamplerMappings, table.countOfPrivSamplerMapping);
            if (!entry) return TZC_ERR_OUT_OF_MEMORY;
            entry->privKind = TZC_PRIV_SAMPLER_KIND;
            entry->privIndex = entryOfElement(firstEntryOf(servedBy(symbol)), i);
            entry->target = &sep_->samplerMapping.samplerMappings[firstEntryOf(symbol) + i];
            lend(symbol, entry);  // which leads to the texture: see listLayerSamplers()
        }
        return TZC_OK;
    }

    // ---- memory

    TZC_PRIV_MEM_MAPPING* addMemory(TZC_PRIV_MEM_KIND kind, uint32_t uavIndex) {
        // Returns null without memory. The UAV table must already be complete, since the entry
        // points into it, and the result is good until the next call, which may move the private
        // entries.
        TZC_STATIC_PRIV_MAPPING_TABLE& table = sep_->staticPrivMapping;
        auto* entry = appendOwned(table.privMemMappings, table.countOfPrivMemMapping);
        if (!entry) return nullptr;
        entry->privMemKind = kind;
        entry->uav = &sep_->uavMapping.uavMappings[uavIndex];
        return entry;
    }

    TZC_ERR mapSpilledConstants(const NUR_Symbol* block) {
        // For a storage block, firstMappingIndex counts among the UAV mappings. A uniform has a
        // separate firstUavIndex for that, as in mapBlocks().
        auto* entry = addMemory(TZC_PRIV_MEM_CONST_SPILL, block->firstMappingIndex);
        if (!entry) return TZC_ERR_OUT_OF_MEMORY;
        // The entry keeps the addresses of the literals themselves, hence the reference, and no
        // literal may be added to the profile afterwards. The list of pointers belongs to the
        // entry and is freed with it.
        for (TZC_CONST_VAL_MAPPING& literal : literalsOf(*sep_)) {
            if (literal.hwConstLoc.hwAccessMode != TZC_CONST_ACCESS_MEMORY) continue;
            auto** pointer = appendOwned(entry->constValPointers, entry->countOfConstValPointers);
            if (!pointer) return TZC_ERR_OUT_OF_MEMORY;
            *pointer = &literal;
        }
        return TZC_OK;
    }

    // Each kind of memory is optional, and one that the shader lacks leaves no entry. Failure to
    // append is the one error here.
    TZC_ERR mapBlocks() {
        if (shader_->isRegSpilled &&
            !addMemory(TZC_PRIV_MEM_TEMP_REG_SPILL, shader_->spillUavIndex)) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        if (const NUR_Symbol* block = constantSpillBlock(shader_)) {
            TZC_TRY(mapSpilledConstants(block));
        }
        const NUR_Symbol* shared = sharedStorageBlock(shader_);
        if (shared && !addMemory(TZC_PRIV_MEM_ADDRESS_IN_UNIFORM, shared->firstMappingIndex)) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        const NUR_Symbol* local = localAddressUniform(shader_);
        if (local && !addMemory(TZC_PRIV_MEM_ADDRESS_IN_UNIFORM, local->firstUavIndex)) {
            return TZC_ERR_OUT_OF_MEMORY;
        }
        return TZC_OK;
    }

    // Pairs each UAV of the extra layer with the UAV of the same element of its image. If the
    // image begins at 3 and the layer at 8, element 1 has privMemIndex 4 and points to UAV mapping
    // 9.
    TZC_ERR mapImageLayer(const NUR_Symbol* symbol) {
        if (!isPlaced(symbol)) return TZC_OK;
        NUR_Symbol* image = servedBy(symbol);
        for (uint32_t i = 0; i < usedRegsOf(symbol); ++i) {
            auto* entry = addMemory(TZC_PRIV_MEM_EXTRA_LAYER, symbol->firstUavIndex + i);
            if (!entry) return TZC_ERR_OUT_OF_MEMORY;
            entry->privMemIndex = entryOfElement(image ? image->firstUavIndex : kUnassigned, i);
            // The data is the image itself, whereas mapSamplerLayer() lends the symbol of the
            // layer.
            lend(image, entry);
        }
        return TZC_OK;
    }

    // ---- values

    TZC_PRIV_CONST_MAPPING* addValue(TZC_PRIV_CONST_KIND kind, TZC_CONST_SUB_ARRAY_MAPPING* place) {
        // `place` may be null for a value that goes to the default block; placeInDefaultBlock()
        // must then replace the location. The result is null without memory, and holds until the
        // next value is added.
        TZC_STATIC_PRIV_MAPPING_TABLE& table = sep_->staticPrivMapping;
        auto* entry = appendOwned(table.privConstantMappings, table.countOfPrivConstantMapping);
        if (!entry) return nullptr;
        entry->privConstKind = kind;
        entry->locationKind = TZC_PRIV_LOCATION_SUB_ARRAY;
        entry->location.subArray = place;
        return entry;
    }

    TZC_ERR mapDefaultBlock() {
        // An index outside the list means that there is no block to map, and is no error.
        if (shader_->defaultUboIndex >= shader_->uniformBlocks.count) return TZC_OK;
        const NUR_Symbol* block =
            symbolAt(shader_, shader_->uniformBlocks.ids[shader_->defaultUboIndex]);
        if (block->kind != NUR_SYM_UBO || !(block->flags & NUR_UBOFLAG_DEFAULT_BLOCK))
            return TZC_OK;
        const NUR_Symbol* address = symbolAt(shader_, block->uniformBlock->uniformId);
        // The driver passes the address of the block in constant registers, so without them the
        // block is left out and dubSize stays zero.
        if (!isPlaced(address) || !subArrayOf(*sep_, address)) return TZC_OK;

        sep_->defaultUboMapping.dubSize = block->uniformBlock->dataSize;
        // Read before addValue() appends, the size is the index that the new entry will have.
        sep_->defaultUboMapping.dubAddressEntryIndex = privConstsOf(*sep_).size();
        const bool isAdded =
            addValue(TZC_PRIV_CONST_DEFAULT_UBO_ADDRESS, subArrayOf(*sep_, address));
        return isAdded ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
    }

    // Links the two tables both ways: the entry holds the number of its member, and the member the
    // index of its entry.
    TZC_ERR placeInDefaultBlock(const NUR_Symbol* symbol, TZC_PRIV_CONST_MAPPING* entry) {
        TZC_DEFAULT_UBO_MAPPING_TABLE& table = sep_->defaultUboMapping;
        entry->locationKind = TZC_PRIV_LOCATION_DEFAULT_UBO;
        // The count before the append is the number of the new member.
        entry->location.dubMember = table.countOfDubMembers;
        auto* member = appendOwned(table.dubMembers, table.countOfDubMembers);
        if (!member) return TZC_ERR_OUT_OF_MEMORY;
        // The index comes from the distance to the start of the table, so `entry` must still point
        // into it: no other value may be added between addValue() and this line.
        member->privConstIndex = entry - privConstsOf(*sep_).data();
        member->memberOffset = symbol->uniform->offset;
        return TZC_OK;
    }

    // Null unless the texture stands for a storage image. The size of one is asked of the image
    // itself, and only its levels and samples of such a texture: see answerQuery() in
    // hwpass/middle/sampler_queries.cpp.
    const NUR_Symbol* storageImageBehind(const NUR_Symbol* texture) const {
        // Only a layout tells which images are storage images, so without one the answer is null.
        const NUR_Symbol* image =
            texture && shader_->resAlloc ? NUR_Symbol_GetSeparateImage(shader_, texture) : nullptr;
        if (!image) return nullptr;
        const std::span bindings(shader_->resAlloc->bindings, shader_->resAlloc->bindingCount);
        const bool isStored = std::ranges::any_of(bindings, [image](const auto& entry) {
            return entry.binding.type == TZC_DESCRIPTOR_STORAGE_IMAGE &&
                   isBoundAt(image, entry.binding);
        });
        return isStored ? image : nullptr;
    }

    // Adds an entry for a uniform whose value the driver must supply, provided that the uniform
    // has a place where the driver can put it.
    TZC_ERR mapValue(const NUR_Symbol* symbol) {
        // A layout binding keeps a uniform in the profile even when nothing uses it.
        if (!uniformOf(symbol) || symbol->flags & NUR_UNIFLAG_INITIALIZED ||
            !(symbol->flags & kUsedByCodeOrLtc || hasLayoutBinding(symbol))) {
            return TZC_OK;
        }
        const auto row = std::ranges::find_if(kValueKinds, [symbol](const auto& candidate) {
            return candidate.uniform == symbol->storageClass;
        });
        if (row == std::end(kValueKinds)) return TZC_OK;
        // Other shaders get the address of their spilled registers with the hardware states.
        if (row->value == TZC_PRIV_CONST_TEMP_REG_SPILL_MEM_ADDRESS &&
            !(shader_->flags2 & NUR_SHADERFLAG2_GROUP_ID_OFFSET)) {
            return TZC_OK;
        }
        auto* registers = isPlaced(symbol) ? subArrayOf(*sep_, symbol) : nullptr;
        // The flag alone is not enough: dubSize is nonzero only if mapDefaultBlock() found a block
        // whose address can be passed.
        const bool isInDefaultBlock =
            symbol->flags & NUR_UNIFLAG_MOVED_TO_DUBO && sep_->defaultUboMapping.dubSize;
        // With neither registers nor a place in the block there is nowhere to write the value, so
        // no entry is made.
        if (!registers && !isInDefaultBlock) return TZC_OK;

        TZC_PRIV_CONST_MAPPING* entry = addValue(row->value, registers);
        if (!entry) return TZC_ERR_OUT_OF_MEMORY;
        // The size, the levels and the samples are those of a texture, which the entry names.
        if (row->value >= TZC_PRIV_CONST_SAMPLER_LEVEL_BASE_SIZE &&
            row->value <= TZC_PRIV_CONST_LEVELS_SAMPLES) {
            // The test above relies on the order of the enumeration: a kind inserted between its
            // two ends would be treated as a query about a texture too.
            NUR_Symbol* texture = servedBy(symbol);
            if (const NUR_Symbol* image = storageImageBehind(texture))
                return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                                  "the %s stage asks how many levels or samples '%s' has, and a "
                                  "driver can tell only the size of a storage image",
                                  stageName(shader_), nameOf(image));
            // For an image the index below counts among the constant mappings and not the
            // samplers, and the changed kind tells the reader which table is meant.
            if (row->uniform == NUR_UNIFORM_LEVEL_BASE_SIZE && texture && isImage(texture)) {
                entry->privConstKind = TZC_PRIV_CONST_IMAGE_LEVEL_BASE_SIZE;
            }
            entry->privConstIndex = firstEntryOf(texture);
            lend(texture, entry);
        }
        return registers ? TZC_OK : placeInDefaultBlock(symbol, entry);
    }

    // ---- outputs

    TZC_ERR mapOutput(const NUR_Symbol* output) {
        // Maps only live outputs that the compiler made. The entry points into the table of output
        // registers, which must not grow afterwards. Its data is a copy of one word that the
        // profile owns, unlike the borrowed symbols of the other entries.
        if (!(output->flags & NUR_SYMFLAG_COMPILER_GEN) || !isLive(output)) return TZC_OK;
        TZC_DYNAMIC_PRIV_MAPPING_TABLE& table = sep_->dynamicPrivMapping;
        auto* entry = appendOwned(table.privOutputMappings, table.countOfPrivOutputMapping);
        if (!entry) return TZC_ERR_OUT_OF_MEMORY;
        entry->privKind = TZC_PRIV_OUTPUT_KIND;
        entry->privIndex = output->ioIndex;
        entry->target = &sep_->outputMapping.perVertex.ioRegMappings[output->ioIndex];
        // The location of the output whose second layer this is; see nur_link/fragments.cpp.
        return keepsSymbols_ ? giveData(*entry, output->sourceLocation) : TZC_OK;
    }

    NUR_Shader* shader_;
    bool keepsSymbols_;
    Sep* sep_;
};

}  // namespace

// Call this once the constants, UAVs and outputs are mapped, and append nothing to those tables or
// to the samplers later: the entries made here point into them.
TZC_ERR tzc::mapSamplersAndPrivates(NUR_Shader* shader, bool keepsSymbols, Sep* sep) {
    return PrivateMapper(shader, keepsSymbols, sep).run();
}
