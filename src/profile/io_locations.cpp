// Lists by location what lies there, and packs what the lists hold. A shader has three such lists:
// inputLocLists and outputLocLists have the variables that name a component, which are packed, and
// attrLocLists has the attributes of OpenGL ES 2.0 when some claim the same components. These stay
// apart, and get one index (io_layout.cpp).
#include "profile/io_locations.h"

#include <bit>

#include "nur/refusal.h"
#include "opt/vectorize/sharing.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

constexpr uint32_t kLocationCount = NUR_LOCATION_LIST_COUNT;

bool isLocated(const NUR_Symbol* io) {
    return io->flags & NUR_SYMFLAG_ENABLED && !isBuiltIn(io) && hasLocation(io) &&
           !(io->flags & NUR_SYMFLAG_VECTORIZED_OUT);
}

// A bit for each location that the symbol covers; 0 when they do not all exist.
uint64_t locationsOf(const NUR_Symbol* io) {
    const uint64_t first = static_cast<uint32_t>(io->location), count = regCountOf(io);
    return first + count <= kLocationCount ? ((uint64_t{1} << count) - 1) << first : 0;
}

uint32_t endComponentOf(const NUR_Symbol* io) {
    uint32_t end;
    NUR_Symbol_GetComponentRange(io, /*wholeRegister=*/true, nullptr, &end);
    return end;
}

// `outSecond` becomes the one that claims a component again.
TZC_ERR findOverlap(IoSymbols symbols, const NUR_Symbol** outSecond) {
    uint64_t taken[NUR_CHANNEL_COUNT] = {};
    for (const NUR_Symbol* io : symbols) {
        if (!isLocated(io)) continue;
        const uint64_t locations = locationsOf(io);
        const uint32_t first = firstComponentOf(io), end = endComponentOf(io);
        if (!locations || first > end || end > NUR_CHANNEL_COUNT) {
            return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                              "'%s' of the %s stage does not fit at location %d, component %u",
                              nameOf(io), stageName(shaderOf(io)), io->location, first);
        }
        for (uint32_t component = first; component < end; ++component) {
            if (taken[component] & locations) *outSecond = io;
            taken[component] |= locations;
        }
    }
    return TZC_OK;
}

// What names no component begins with the first one. Alone it has its locations to itself.
void nameFirstComponents(IoSymbols symbols) {
    const auto namesComponent = [](const NUR_Symbol* io) {
        return isLocated(io) && io->layoutFlags & NUR_LAYOUT_HAS_COMPONENT;
    };
    uint64_t shared = 0;
    for (const NUR_Symbol* io : symbols)
        if (namesComponent(io)) shared |= locationsOf(io);
    if (!shared) return;
    for (NUR_Symbol* io : symbols) {
        if (isLocated(io) && !namesComponent(io) && locationsOf(io) & shared)
            nurSymbolSetComponent(io, 0);
    }
}

void clearLists(NUR_IdList* lists) {
    if (!lists) return;
    for (NUR_IdList& list : std::span(lists, kLocationCount)) list.count = 0;
}

TZC_ERR listAt(NUR_IdList* lists, uint64_t locations, const NUR_Symbol* io) {
    for (; locations; locations &= locations - 1) {
        TZC_TRY(NUR_IdList_Add(&lists[std::countr_zero(locations)], io->id));
    }
    return TZC_OK;
}

TZC_ERR listOverlappingAttributes(NUR_Shader* shader, IoSymbols attributes) {
    shader->flags |= NUR_SHADERFLAG_COMPONENT_PACKING;
    TZC_TRY(NUR_Shader_CreateAttrLocLists(shader));
    clearLists(shader->attrLocLists);
    for (const NUR_Symbol* io : attributes) {
        if (isLocated(io)) TZC_TRY(listAt(shader->attrLocLists, locationsOf(io), io));
    }
    return TZC_OK;
}

// An array ties its locations together, since it cannot be packed in parts. Where two arrays share
// a location, those of both are tied:
//
//     location       1       2       3
//     float a[2]     x       x                 component = 0
//     float b[2]             y       y         component = 1
//
// gives 1, 2 and 3 for a as well as for b.
uint64_t locationsTiedTo(const NUR_Symbol* io, const IoList& members) {
    uint64_t tied = 0, grown = locationsOf(io);
    while (tied != grown) {
        tied = grown;
        for (const NUR_Symbol* other : members) {
            if (locationsOf(other) & tied) grown |= locationsOf(other);
        }
    }
    return tied;
}

// Lists each variable at all locations that are tied to its own, so that one pack has all that lies
// at any of them. A list is sorted by the component where the variables end: at one location, where
// they do not overlap, that is their order.
TZC_ERR listByComponent(const TZC_LINK_CONTEXT& context, NUR_Shader* shader, IoSide side,
                        IoSymbols symbols) {
    IoList members(context.mm);
    for (NUR_Symbol* io : symbols) {
        if (!isLocated(io) || !(io->layoutFlags & NUR_LAYOUT_HAS_COMPONENT)) continue;
        const auto place =
            std::ranges::upper_bound(members, endComponentOf(io), {}, endComponentOf);
        TZC_TRY(members.insert(place - members.begin(), io));
    }
    if (members.empty()) return TZC_OK;

    const bool isInput = side == IoSide::kInputs;
    TZC_TRY(isInput ? NUR_Shader_CreateInputLocLists(shader)
                    : NUR_Shader_CreateOutputLocLists(shader));
    NUR_IdList* lists = isInput ? shader->inputLocLists : shader->outputLocLists;
    for (const NUR_Symbol* io : members) {
        const uint64_t tied = locationsTiedTo(io, members);
        TZC_TRY(listAt(lists, tied, io));
        // The second one to come here makes it shared.
        if (tied && lists[std::countr_zero(tied)].count > 1) {
            shader->flags2 |= isInput ? NUR_SHADERFLAG2_INPUTS_SHARE_LOCATIONS
                                      : NUR_SHADERFLAG2_OUTPUTS_SHARE_LOCATIONS;
        }
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::listLocations(const TZC_LINK_CONTEXT& context, NUR_Shader* shader, IoSide side,
                           const NUR_Symbol** outSecond) {
    IoLists lists(context.mm);
    TZC_TRY(tzcLNK_CollectIoLists(shader, side, &lists));
    clearLists(side == IoSide::kInputs ? shader->inputLocLists : shader->outputLocLists);
    nameFirstComponents(lists.perVertex);
    nameFirstComponents(lists.perPatch);
    TZC_TRY(listByComponent(context, shader, side, lists.perVertex));
    TZC_TRY(listByComponent(context, shader, side, lists.perPatch));
    *outSecond = nullptr;
    TZC_TRY(findOverlap(lists.perVertex, outSecond));
    TZC_TRY(findOverlap(lists.perPatch, outSecond));
    const bool mayAlias =
        side == IoSide::kInputs && shader->kind == NUR_SHADER_VERTEX && NUR_Shader_IsES20(shader);
    if (!*outSecond || !mayAlias) return TZC_OK;
    *outSecond = nullptr;
    return listOverlappingAttributes(shader, lists.perVertex);
}

TZC_ERR tzcLNK_CheckIoLocations(const TZC_LINK_CONTEXT& context, NUR_Shader* shader, IoSide side) {
    const NUR_Symbol* second;
    TZC_TRY(listLocations(context, shader, side, &second));
    if (!second) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_LOCATION_USED_TWICE,
                      "'%s' of the %s stage has location %d, which another one has too",
                      nameOf(second), stageName(shader), second->location);
}

uint32_t tzc::firstComponentOf(const NUR_Symbol* io) {
    uint32_t first;
    NUR_Symbol_GetComponentRange(io, /*wholeRegister=*/true, &first, nullptr);
    return first;
}

// ---- packing

TZC_IO_VEC_PACK tzc::packAt(const NUR_Shader* shader, IoSide side, uint32_t location,
                            bool isPerPatch) {
    const NUR_IdList* lists =
        side == IoSide::kInputs ? shader->inputLocLists : shader->outputLocLists;
    TZC_IO_VEC_PACK pack = {.location = location, .isOutputSide = side == IoSide::kOutputs};
    if (!lists || lists[location].count > TZC_VEC_IO_MAX_MEMBERS) return pack;
    for (const uint32_t id : idsOf(lists[location])) {
        NUR_Symbol* io = symbolAt(shader, id);
        const bool isOfPatch =
            io->storageClass == NUR_STORAGE_PATCH_IN || io->storageClass == NUR_STORAGE_PATCH_OUT;
        if (isOfPatch == isPerPatch) pack.members[pack.count++] = io;
    }
    // What an array ties together is packed at the first of its locations.
    const bool isListedBefore =
        location && pack.count &&
        NUR_IdList_FindIndex(&lists[location - 1], pack.members[0]->id) != NUR_NONE;
    if (isListedBefore) pack.count = 0;
    return pack;
}

TZC_ERR tzc::vectorizeIo(NUR_Shader* shader, const IoPacks& packs, TZC_MM* mm) {
    if (packs.empty()) return TZC_OK;
    const TZC_VEC_IO_PARAM param = {shader, packs.data(), packs.size(), mm};
    return tzcVEC_VectorizeIoSymbols(&param);
}

// An attribute or a colour has one format for the whole location.
static bool mayMixKinds(const NUR_Shader* shader, IoSide side) {
    return shader->kind !=
           (side == IoSide::kInputs ? uint32_t{NUR_SHADER_VERTEX} : uint32_t{NUR_SHADER_FRAGMENT});
}

// Packs the variables that name a component, and not the attributes in attrLocLists. The hardware
// fills and reads whole locations, so each variable must lie at its components. What does not begin
// with the first one is packed even when it lies there alone: the packed variable begins there.
TZC_ERR tzcLNK_PackAliasedIo(const TZC_LINK_CONTEXT& context, NUR_Shader* shader, IoSide side) {
    const NUR_IdList* lists =
        side == IoSide::kInputs ? shader->inputLocLists : shader->outputLocLists;
    if (!lists) return TZC_OK;
    IoPacks packs(context.mm);
    for (uint32_t location = 0; location < NUR_LOCATION_LIST_COUNT; ++location) {
        if (lists[location].count > TZC_VEC_IO_MAX_MEMBERS) return TZC_ERR_INVALID_DATA;
        for (const bool isPerPatch : {false, true}) {
            TZC_IO_VEC_PACK pack = packAt(shader, side, location, isPerPatch);
            const auto isLikeFirst = [&](const NUR_Symbol* io) {
                return canShareLocation(shader, pack.members[0], io);
            };
            pack.mixesKinds =
                mayMixKinds(shader, side) &&
                !std::ranges::all_of(std::span(pack.members, pack.count), isLikeFirst);
            if (pack.count > 1 || (pack.count && firstComponentOf(pack.members[0])))
                TZC_TRY(packs.push(pack));
        }
    }
    TZC_TRY(vectorizeIo(shader, packs, context.mm));
    for (const TZC_IO_VEC_PACK& pack : packs) {
        const NUR_Symbol* io = pack.members[0];
        if (io->flags & NUR_SYMFLAG_VECTORIZED_OUT) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "'%s' of the %s stage shares location %u with another type or "
                          "interpolation",
                          nameOf(io), stageName(shader), pack.location);
    }
    return TZC_OK;
}

TZC_ERR tzc::packLoneIo(const TZC_LINK_CONTEXT& context, NUR_Shader* shader) {
    for (const IoSide side : {IoSide::kOutputs, IoSide::kInputs})
        TZC_TRY(tzcLNK_PackAliasedIo(context, shader, side));
    return assignLoneMemOffsets(context, shader);
}
