// Where the inputs and outputs of one stage lie:
//
//     location       what the shader declares, if it does
//     index          by which the profile lists it (ioIndex)
//     known index    of a built-in that separate stages hand on (knownIndexOf)
//     slot           four channels of memory, for what lies there and not in registers
//     offset         where its slot begins, in channels (ioMemOffset); see io_memory.cpp
//
// Where two stages are linked, link/io/match.cpp gives both sides the same indices. All others come
// from here:
//
//     vertex attributes, and the outer sides   one after the other (indexInOrder)
//     of a linked program
//     colours, kernels, and stages that are    the location (indexByLocation); what has none takes
//     compiled or laid out by themselves       the index that its neighbour knows, or what is left
//     what passes have made since              the location if that is free, or any other index
//                                              (indexLatecomers)
//     what is an input and an output at once   last, one that is free on both sides
//                                              (indexRemainingIo)
#include "profile/io_layout.h"

#include "lower/high/distances.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "profile/io_locations.h"
#include "profile/io_places.h"
#include "profile/passes.h"
#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

bool needsIndex(const NUR_Symbol* io) {
    return isLive(io) && io->ioIndex == -1 && !isOnBothSides(io);
}

// The index may be taken: variables at one location share it.
bool giveIndex(NUR_Symbol* io, int32_t index, Places& places) {
    if (!places.fits(index, regCountOf(io))) return false;
    io->ioIndex = index;
    places.take(index, regCountOf(io));
    return true;
}

bool giveFreeIndex(NUR_Symbol* io, Places& places) {
    return giveIndex(io, places.findFree(regCountOf(io)), places);
}

TZC_ERR refuseIndex(TZC_ERR code, const NUR_Symbol* io) {
    return TZC_REFUSE(code, "there is no location left for '%s' of the %s stage", nameOf(io),
                      stageName(shaderOf(io)));
}

// The built-in inputs of a compute stage are known by their names alone. A front end may have given
// all of them the location 0.
bool isKnownByLocation(const NUR_Symbol* io) {
    return hasLocation(io) && !(isBuiltIn(io) && shaderOf(io)->kind == NUR_SHADER_COMPUTE);
}

// What has no location takes what is left. A colour's index is its render target, so the other
// built-ins come last.
TZC_ERR indexByLocation(IoSymbols symbols) {
    Places places;
    places.takeIndicesOf(symbols);
    for (NUR_Symbol* io : symbols) {
        if (needsIndex(io) && isKnownByLocation(io) && !giveIndex(io, io->location, places)) {
            return refuseIndex(TZC_ERR_VERTEX_BUFFER_FULL, io);
        }
    }
    for (NUR_Symbol* io : symbols) {
        if (needsIndex(io) && places.isFree(knownIndexOf(io), regCountOf(io)))
            (void)giveIndex(io, knownIndexOf(io), places);
    }
    for (const bool isLastRound : {false, true}) {
        for (NUR_Symbol* io : symbols) {
            const bool mustWait = !isLastRound && isBuiltIn(io) && io->nameId != NUR_NAME_GL_COLOR;
            if (needsIndex(io) && !mustWait && !giveFreeIndex(io, places)) {
                return refuseIndex(TZC_ERR_INVALID_DATA, io);
            }
        }
    }
    return TZC_OK;
}

// Tells of the first one that a neighbour of another link cannot find. What was a legacy shader
// stands at a higher level, and is linked again with its neighbours.
void warnWithoutLocation(const NUR_Shader* shader, IoSymbols varyings) {
    if (!(shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM) ||
        shader->level != NUR_LEVEL_HIGH_EXPANDED)
        return;
    const auto lost = std::ranges::find_if(varyings, [](const NUR_Symbol* io) {
        const bool isVarying = !isBuiltIn(io) || isLightingColor(io->nameId) ||
                               isNamed(io, NUR_NAME_GL_FOG_FRAG_COORD);
        return isLive(io) && !hasLocation(io) && isVarying && *nameOf(io) != '#';
    });
    if (lost == varyings.end()) return;
    TZC_WARN(TZC_ERR_NO_MATCHING_OUTPUT,
             "'%s' of the %s stage has no location, by which stages that are linked apart are "
             "joined: nurSymbolSetLocation gives it one",
             nameOf(*lost), stageName(shader));
}

// The index of another attribute at the same location; -1 when none has one.
int32_t aliasedIndex(const NUR_Shader* shader, const NUR_Symbol* io) {
    if (!(shader->flags & NUR_SHADERFLAG_COMPONENT_PACKING) || !shader->attrLocLists ||
        static_cast<uint32_t>(io->location) >= NUR_LOCATION_LIST_COUNT) {
        return -1;
    }
    for (uint32_t id : idsOf(shader->attrLocLists[io->location])) {
        const NUR_Symbol* alias = symbolAt(shader, id);
        if (alias->ioIndex != -1) return alias->ioIndex;
    }
    return -1;
}

TZC_ERR indexInOrder(const NUR_Shader* shader, IoSymbols symbols, TZC_ERR tooMany) {
    Places places;
    places.takeIndicesOf(symbols);
    for (NUR_Symbol* io : symbols) {
        if (!needsIndex(io)) continue;
        const int32_t shared = aliasedIndex(shader, io);
        if (!giveIndex(io, shared != -1 ? shared : places.end(), places)) {
            return refuseIndex(tooMany, io);
        }
    }
    return TZC_OK;
}

// The first that has a location there; null when all end by the limit.
const NUR_Symbol* findBeyond(IoSymbols symbols, uint32_t limit) {
    const auto beyond = std::ranges::find_if(symbols, [limit](const NUR_Symbol* io) {
        return isLive(io) && hasLocation(io) &&
               uint64_t{static_cast<uint32_t>(io->location)} + regCountOf(io) > limit;
    });
    return beyond == symbols.end() ? nullptr : *beyond;
}

// What a stage and its neighbours know each other by got its index when they were laid out, as by
// indexByLocation. What a pass has made since takes any that is free.
TZC_ERR indexLatecomers(IoSymbols symbols, bool byLocation) {
    Places places;
    places.takeIndicesOf(symbols);
    for (NUR_Symbol* io : symbols) {
        if (byLocation && needsIndex(io) && places.isFree(io->location, regCountOf(io)))
            (void)giveIndex(io, io->location, places);
    }
    for (NUR_Symbol* io : symbols) {
        if (needsIndex(io) && !giveFreeIndex(io, places))
            return refuseIndex(TZC_ERR_VERTEX_BUFFER_FULL, io);
    }
    return TZC_OK;
}

}  // namespace

static_assert(kFirstDistanceLocation + 2 == kFirstDistanceIndex + kDistanceIndexCount,
              "the two locations of Vulkan's distances are the last of their indices");

int32_t tzc::knownIndexOf(const NUR_Symbol* io) {
    switch (io->nameId) {
        case NUR_NAME_GL_POSITION:
        case NUR_NAME_GL_IN_GL_POSITION:
            return kMaxIoIndices - 1;
        case NUR_NAME_GL_POINT_SIZE:
        case NUR_NAME_GL_IN_GL_POINT_SIZE:
            return kMaxIoIndices - 2;
        case NUR_NAME_GL_PRIMITIVE_ID:
            return kMaxIoIndices - 3;
        case NUR_NAME_GL_LAYER:
            return kMaxIoIndices - 4;
        case NUR_NAME_GL_CLIP_DISTANCE:
        case NUR_NAME_GL_IN_GL_CLIP_DISTANCE:
            return kFirstDistanceIndex + kDistanceIndexCount / 2;
        case NUR_NAME_GL_CULL_DISTANCE:
        case NUR_NAME_GL_IN_GL_CULL_DISTANCE:
            return kFirstDistanceIndex;
        default:
            return -1;
    }
}

uint32_t tzc::regCountOf(const NUR_Symbol* io) {
    return NUR_Symbol_GetVirRegCount(shaderOf(io), io);
}

bool tzc::isBuiltIn(const NUR_Symbol* io) {
    return hasName(io) && NUR_Shader_IsNameBuiltIn(shaderOf(io), io->nameId);
}

bool tzc::isOnBothSides(const NUR_Symbol* io) {
    return isNamed(io, NUR_NAME_GL_SAMPLE_MASK) || isNamed(io, NUR_NAME_SUBSAMPLE_DEPTH);
}

TZC_ERR tzcLNK_CollectIoLists(const NUR_Shader* shader, IoSide side, IoLists* lists) {
    const bool isInput = side == IoSide::kInputs;
    const bool seesVertices = isInput ? hasAttributeMemory(shader) : shader->kind == NUR_SHADER_TC;
    for (uint32_t id : idsOf(isInput ? shader->attributes : shader->outputs)) {
        NUR_Symbol* io = symbolAt(shader, id);
        const bool isPerPatch = seesVertices && !(io->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX);
        TZC_TRY((isPerPatch ? lists->perPatch : lists->perVertex).push(io));
    }
    for (uint32_t id : idsOf(isInput ? shader->perPatchInputs : shader->perPatchOutputs)) {
        TZC_TRY(lists->perPatch.push(symbolAt(shader, id)));
    }
    return TZC_OK;
}

TZC_ERR tzcLNK_AssignInputIndices(const TZC_LINK_CONTEXT& context, NUR_Shader* shader,
                                  bool byLocation) {
    IoLists lists(context.mm);
    TZC_TRY(tzcLNK_CollectIoLists(shader, IoSide::kInputs, &lists));
    for (const IoList* inputs : {&lists.perVertex, &lists.perPatch}) {
        if (shader->kind == NUR_SHADER_VERTEX) {
            if (findBeyond(*inputs, context.hwConfig->caps.maxInputs)) {
                return TZC_REFUSE(TZC_ERR_TOO_MANY_INPUTS,
                                  "the vertex stage has inputs at location %u or above, which the "
                                  "chip lacks",
                                  context.hwConfig->caps.maxInputs);
            }
            TZC_TRY(indexInOrder(shader, *inputs, TZC_ERR_TOO_MANY_INPUTS));
        } else {
            if (byLocation) warnWithoutLocation(shader, *inputs);
            TZC_TRY(byLocation ? indexByLocation(*inputs)
                               : indexInOrder(shader, *inputs, TZC_ERR_VERTEX_BUFFER_FULL));
        }
    }
    return TZC_OK;
}

TZC_ERR tzcLNK_AssignOutputIndices(const TZC_LINK_CONTEXT& context, NUR_Shader* shader,
                                   bool byLocation) {
    IoLists lists(context.mm);
    TZC_TRY(tzcLNK_CollectIoLists(shader, IoSide::kOutputs, &lists));
    for (const IoList* outputs : {&lists.perVertex, &lists.perPatch}) {
        // No reader is known here that could do without one.
        for (NUR_Symbol* output : *outputs) output->flags &= ~NUR_SYMFLAG_UNUSED;
        const NUR_Symbol* lost = shader->kind == NUR_SHADER_FRAGMENT
                                     ? findBeyond(*outputs, context.renderTargetLimit)
                                     : nullptr;
        if (lost) {
            return TZC_REFUSE(TZC_ERR_TOO_MANY_OUTPUTS,
                              "the fragment stage has outputs at location %u or above, for which "
                              "there are no targets: '%s' takes %u from %u on%s",
                              context.renderTargetLimit, nameOf(lost), regCountOf(lost),
                              static_cast<uint32_t>(lost->location),
                              context.renderTargetLimit ? "" : "; ztInitGLSLCaps sets the limits");
        }
        if (byLocation && shader->kind != NUR_SHADER_FRAGMENT)
            warnWithoutLocation(shader, *outputs);
        TZC_TRY(byLocation ? indexByLocation(*outputs)
                           : indexInOrder(shader, *outputs, TZC_ERR_VERTEX_BUFFER_FULL));
    }
    return TZC_OK;
}

TZC_ERR tzc::indexRemainingIo(const NUR_Shader* shader, const IoLists& inputs,
                              const IoLists& outputs) {
    TZC_TRY(indexLatecomers(inputs.perVertex, shader->kind != NUR_SHADER_VERTEX));
    for (const IoList* list : {&inputs.perPatch, &outputs.perVertex, &outputs.perPatch}) {
        TZC_TRY(indexLatecomers(*list, /*byLocation=*/true));
    }
    Places places;
    places.takeIndicesOf(inputs.perVertex);
    places.takeIndicesOf(outputs.perVertex);
    for (const IoLists* side : {&inputs, &outputs}) {
        for (const IoList* list : {&side->perVertex, &side->perPatch}) {
            for (NUR_Symbol* io : *list) {
                if (isLive(io) && io->ioIndex == -1 && !giveFreeIndex(io, places)) {
                    return refuseIndex(TZC_ERR_VERTEX_BUFFER_FULL, io);
                }
            }
        }
    }
    return TZC_OK;
}

// ---- the passes for a stage that is compiled by itself

static TZC_LINK_CONTEXT contextOf(TZC_PASS_WORKER* worker) {
    const TZC_HW_CONFIG* hw = hwConfigOf(worker);
    return {worker->mm, hw, hw->caps.renderTargetCount};
}

void TZC_IOLAYOUT_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_ARENA;
    property->levelMask |= TZC_PASS_LEVEL_FIRST | TZC_PASS_LEVEL_HIGH | TZC_PASS_LEVEL_MIDDLE;
}

uint32_t TZC_IOLAYOUT_NeedRun(TZC_PASS_WORKER* worker) {
    const NUR_Shader* shader = shaderOf(worker);
    return shader->level >= NUR_LEVEL_HIGH_EXPANDED && !shader->state->isIoLaidOut;
}

// Refuses a component that is claimed twice, and notes which variables share a location. What does
// not fit is refused later: at its location when it gets its index, at its component by TZC_IOPACK.
static TZC_ERR checkSharedLocations(const TZC_LINK_CONTEXT& context, NUR_Shader* shader,
                                    IoSide side) {
    constexpr TZC_ERR kDoesNotFit = TZC_ERR_INVALID_ARGUMENT;
    const TZC_ERR err = tzcLNK_CheckIoLocations(context, shader, side);
    return err == kDoesNotFit ? TZC_OK : err;
}

TZC_ERR TZC_IOLAYOUT_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const TZC_LINK_CONTEXT context = contextOf(worker);
    for (const IoSide side : {IoSide::kInputs, IoSide::kOutputs})
        TZC_TRY(checkSharedLocations(context, shader, side));
    TZC_TRY(tzcLNK_AssignInputIndices(context, shader, /*byLocation=*/true));
    TZC_TRY(tzcLNK_AssignOutputIndices(context, shader, /*byLocation=*/true));
    return assignLoneMemOffsets(context, shader);
}

void TZC_IOPACK_GetPassProp(TZC_PASS_PROPERTY* property, void* data) {
    TZC_IOLAYOUT_GetPassProp(property, data);
}

uint32_t TZC_IOPACK_NeedRun(TZC_PASS_WORKER* worker) {
    return shaderOf(worker)->level >= NUR_LEVEL_MIDDLE && TZC_IOLAYOUT_NeedRun(worker);
}

TZC_ERR TZC_IOPACK_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    shader->state->isIoLaidOut = 1;
    if (!mayShareLocations(shader)) return TZC_OK;
    report(worker, TZC_PASS_SPOILS_ALL);
    return packLoneIo(contextOf(worker), shader);  // what shares a location becomes one variable
}
