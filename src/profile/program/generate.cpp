// The pass that completes a program's executable profile (PEP), from which the driver learns where
// attributes and fragment outputs lie, and for Vulkan the descriptors. It holds the executable
// profile of each stage (SEP), which earlier passes have filled.
#include "nur/type/table.h"
#include "profile/io_layout.h"
#include "profile/passes.h"
#include "profile/program/descriptors.h"

using namespace tzc;

namespace {

// Looks a built-in type up twice: first for its component type, then for the flags of that. A type
// that is not built in, such as a structure, gives 0.
uint32_t componentFlagsOf(const NUR_Type* type) {
    if (!isBuiltinType(type->typeId)) return 0;
    const uint32_t flags = builtinType(builtinType(type->typeId).componentTypeId).flags;
    return (flags & NUR_BUILTIN_FLOAT ? TZC_COMPONENT_FLOAT : 0) |
           (flags & NUR_BUILTIN_SIGNED ? TZC_COMPONENT_SIGNED : 0) |
           (flags & NUR_BUILTIN_UNSIGNED ? TZC_COMPONENT_UNSIGNED : 0);
}

// Fills one entry for the variable `io`. The entry must come zeroed, as from appendOwned(),
// because what is skipped here has to read as null or 0. After a failure it stays in the table,
// half filled.
template <class Entry>
TZC_ERR describe(const NUR_Shader* shader, const NUR_Symbol* io, const TZC_IO_MAPPING_TABLE& table,
                 Entry* entry) {
    const NUR_Type* element = typeInsideArrays(shader, io->typeId);
    entry->type = element->typeId;
    entry->componentFlags = componentFlagsOf(element);
    if constexpr (std::is_same_v<Entry, TZC_PROG_ATTRIBUTE_ENTRY>) {
        // This looks at the outermost type, while `element` has all arrays taken off: a vec4[3]
        // gives the type vec4 and the length 3.
        const NUR_Type* type = typeAt(shader, io->typeId);
        entry->arrayLength = type->kind == NUR_TYPEKIND_ARRAY ? arrayLengthOf(type) : 1;
    }
    // Points into the stage's own table, which lies in the same profile, so that table must not
    // move afterwards. For an unused variable the mapping stays null.
    if (isUsed(table, io->ioIndex)) entry->mapping = &table.ioRegMappings[io->ioIndex];

    const uint32_t regs = regCountOf(io);
    entry->name = copyOwnedText(textAt(shader, io->nameId));
    entry->locations = allocateOwned<uint32_t>(regs);
    if (!entry->name || !entry->locations) return TZC_ERR_OUT_OF_MEMORY;
    entry->nameLength = std::strlen(entry->name);
    // Without a location, which is a negative number, all are the same.
    for (uint32_t i = 0; i < regs; ++i)
        entry->locations[i] = io->location + (hasLocation(io) ? i : 0);
    entry->countOfLocations = entry->countOfValidLocations = regs;
    // A shift by 32 is undefined, so 32 registers or more get all bits. With 2 registers from
    // location 3, the locations are 3 and 4 and the mask is 0b11.
    entry->validLocationMask = regs < 32 ? (1u << regs) - 1 : UINT32_MAX;
    return TZC_OK;
}

// Dead variables are skipped before anything is appended, so ordinals have no gaps and equal the
// index. A later append may move the table: no pointer to an entry may be kept across the loop.
template <class Entry>
TZC_ERR listVariables(const NUR_Shader* shader, const NUR_IdList& ids,
                      const TZC_IO_MAPPING_TABLE& table, Entry*& entries, uint32_t& count) {
    for (uint32_t id : idsOf(ids)) {
        const NUR_Symbol* io = symbolAt(shader, id);
        if (!isLive(io)) continue;
        Entry* entry = appendOwned(entries, count);
        if (!entry) return TZC_ERR_OUT_OF_MEMORY;
        entry->ordinal = count - 1;
        TZC_TRY(describe(shader, io, table, entry));
    }
    return TZC_OK;
}

// A stage that is null adds nothing, and its table stays as it was.
TZC_ERR generate(NUR_Shader* const* shaders, const TZC_HW_CONFIG* hw, Pep* pep) {
    if (const NUR_Shader* vertex = shaders[TZC_PEP_STAGE_VERTEX]) {
        TZC_TRY(listVariables(vertex, vertex->attributes,
                              pep->stages[TZC_PEP_STAGE_VERTEX].inputMapping.perVertex,
                              pep->attributes, pep->countOfAttributes));
    }
    for (const auto& attribute : std::span(pep->attributes, pep->countOfAttributes)) {
        pep->longestAttributeName = std::max(pep->longestAttributeName, attribute.nameLength);
    }
    if (const NUR_Shader* fragment = shaders[TZC_PEP_STAGE_FRAGMENT]) {
        TZC_TRY(listVariables(fragment, fragment->outputs,
                              pep->stages[TZC_PEP_STAGE_FRAGMENT].outputMapping.perVertex,
                              pep->fragOutputs, pep->countOfFragOutputs));
    }
    return pep->clientKind == TZC_PEP_CLIENT_VK ? mapDescriptors(shaders, hw, pep) : TZC_OK;
}

// Earlier passes have lent the profile symbols, for mapDescriptors(). It outlives the shaders.
void returnSymbols(Sep& sep) {
    const auto giveBack = [](auto& entry) {
        if (entry.dataIsBorrowed) dropData(entry);
    };
    std::ranges::for_each(privConstsOf(sep), giveBack);
    std::ranges::for_each(privMemoriesOf(sep), giveBack);
    std::ranges::for_each(privSamplersOf(sep), giveBack);
}

}  // namespace

void TZC_PEPGEN_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
}

uint32_t TZC_PEPGEN_NeedRun(TZC_PROGRAM_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_PEPGEN_Perform(TZC_PROGRAM_PASS_WORKER* worker) {
    const auto [pep, clientKind] = *static_cast<const TZC_PEPGEN_PASS_DATA*>(worker->passData);
    NUR_Shader* shaders[kStageCount];
    for (uint32_t slot = 0; slot < kStageCount; ++slot) {
        // A stage without a valid profile counts as absent, even if a shader is linked there.
        shaders[slot] =
            tzcIsValidSEP(&pep->stages[slot]) ? worker->linkParam->shaders[slot] : nullptr;
    }
    // Must be set before generate(), which reads it to decide on the Vulkan tables.
    pep->clientKind = clientKind;
    // The error is kept instead of returned at once: the symbols must be given back after a
    // failure too, and not before mapDescriptors() has used them.
    const TZC_ERR err = generate(shaders, worker->linkParam->systemContext->hwConfig, pep);
    std::ranges::for_each(pep->stages, returnSymbols);
    return err;
}
