// Where the inputs and outputs of one stage lie:
//
//     location       what the shader declares, if it does
//     index          by which the profile lists it (ioIndex)
//     known index    of a built-in that separate stages hand on (knownIndexOf)
//     slot           four channels of memory, for what lies there and not in registers
//     offset         where its slot begins, in channels (ioMemOffset)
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
#include "profile/passes.h"
#include "profile/sep/record.h"
#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Which indices, locations or slots are taken: there are kMaxIoIndices of each.
class Places {
  public:
    static bool fits(int64_t first, uint32_t count) {
        return first >= 0 && first + count <= kMaxIoIndices;
    }
    bool isFree(int64_t first, uint32_t count) const {
        return fits(first, count) && !(taken_ & run(first, count));
    }
    // -1 when there is no room.
    int32_t findFree(uint32_t count) const {
        for (int32_t first = 0; fits(first, count); ++first) {
            if (isFree(first, count)) return first;
        }
        return -1;
    }
    int32_t end() const { return std::bit_width(taken_); }
    int32_t countBefore(int32_t place) const { return std::popcount(taken_ & run(0, place)); }

    void take(int64_t first, uint32_t count) {
        if (fits(first, count)) taken_ |= run(first, count);
    }
    void takeIndicesOf(IoSymbols symbols) {
        for (const NUR_Symbol* io : symbols) {
            if (isLive(io)) take(io->ioIndex, regCountOf(io));
        }
    }

  private:
    static uint64_t run(int64_t first, uint32_t count) {
        return count ? UINT64_MAX >> (64 - count) << first : 0;
    }

    uint64_t taken_ = 0;
};

bool isSeparate(const NUR_Shader* shader) {
    return shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM;
}

// ---- indices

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

static_assert(kFirstDistanceLocation + 2 == kFirstDistanceIndex + kDistanceIndexCount,
              "the two locations of Vulkan's distances are the last of their indices");

// The built-ins that go from stage to stage have no location, so in a program of separate stages
// each has an index that its neighbour knows: the last ones. Clip and cull distances have one for
// each of up to eight; those of Vulkan never ask, for they have been packed into the two locations
// that are the last of these indices (lower/high/distances.h). Others have -1.
int32_t knownIndexOf(const NUR_Symbol* io) {
    if (!isSeparate(shaderOf(io))) return -1;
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

TZC_ERR refuseIndex(TZC_ERR code, const NUR_Symbol* io) {
    return TZC_REFUSE(code, "there is no location left for '%s' of the %s stage", nameOf(io),
                      stageName(shaderOf(io)));
}

// What has no location takes what is left. A colour's index is its render target, so the other
// built-ins come last.
TZC_ERR indexByLocation(IoSymbols symbols) {
    Places places;
    places.takeIndicesOf(symbols);
    for (NUR_Symbol* io : symbols) {
        if (needsIndex(io) && hasLocation(io) && !giveIndex(io, io->location, places)) {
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

bool locationsEndBy(IoSymbols symbols, uint32_t limit) {
    return std::ranges::all_of(symbols, [limit](const NUR_Symbol* io) {
        return !isLive(io) || !hasLocation(io) ||
               uint64_t{static_cast<uint32_t>(io->location)} + regCountOf(io) <= limit;
    });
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

// ---- memory offsets

bool hasFixedOffset(const NUR_Shader* shader, const NUR_Symbol* io) {
    return io->nameId == NUR_NAME_GL_TESS_LEVEL_OUTER ||
           io->nameId == NUR_NAME_GL_TESS_LEVEL_INNER ||
           (io->nameId == NUR_NAME_GL_PRIMITIVE_ID && shader->kind == NUR_SHADER_TE);
}

bool comesInRegister(const NUR_Symbol* input) {
    switch (input->nameId) {
        case NUR_NAME_GL_INVOCATION_ID:
        case NUR_NAME_GL_PRIMITIVE_ID:
        case NUR_NAME_GL_PRIMITIVE_IDIN:
        case NUR_NAME_GL_TESS_COORD:
        case NUR_NAME_GL_PATCH_VERTICES_IN:
            return true;
        default:
            return false;
    }
}

// The slots, of four channels each, of one list, or of the two that meet in memory: all locations
// are added before anything gets its place. For two variables with a location, and one without:
//
//     location 0    slot 0
//     location 3    slot 1, since locations without a variable take no room
//     none          slot 2, behind all others
class MemorySlots {
  public:
    explicit MemorySlots(int32_t first) : first_(first) {
        slots_.take(0, first);
        std::ranges::fill(knownSlots_, -1);
    }

    TZC_ERR addLocations(IoSymbols symbols, IoSide side) {
        for (const NUR_Symbol* io : symbols) {
            if (!isLocated(io, side)) continue;
            if (!locations_.fits(io->location, regCountOf(io))) return TZC_ERR_INVALID_DATA;
            locations_.take(io->location, regCountOf(io));
        }
        slots_.take(first_, locations_.countBefore(kMaxIoIndices));
        return TZC_OK;
    }

    TZC_ERR place(const NUR_Shader* shader, IoSymbols symbols, IoSide side) {
        for (NUR_Symbol* io : symbols) {
            if (isLocated(io, side)) {
                io->ioMemOffset = 4 * (first_ + locations_.countBefore(io->location));
            } else if (!isLive(io) || hasLocation(io)) {
                continue;
            } else if (hasFixedOffset(shader, io)) {
                tzcLNK_SetBuiltinMemOffset(shader->kind, io, {});
            } else if (side == IoSide::kOutputs || !comesInRegister(io)) {
                TZC_TRY(placeBehind(io));
            }
        }
        return TZC_OK;
    }

  private:
    // The code stores an output even if nobody reads it. One that was merged into another has no
    // place of its own.
    static bool isLocated(const NUR_Symbol* io, IoSide side) {
        return hasLocation(io) &&
               (side == IoSide::kInputs ? isLive(io) : !(io->flags & NUR_SYMFLAG_VECTORIZED_OUT));
    }

    // What both sides know by its index has one slot: where a stage has written gl_Position, the
    // next one reads it.
    TZC_ERR placeBehind(NUR_Symbol* io) {
        const int32_t known = knownIndexOf(io);
        const bool hasSlot = known >= 0 && knownSlots_[known] >= 0;
        const int32_t slot = hasSlot ? knownSlots_[known] : slots_.end();
        if (!slots_.fits(slot, regCountOf(io))) return TZC_ERR_INVALID_DATA;
        slots_.take(slot, regCountOf(io));
        if (known >= 0) knownSlots_[known] = slot;
        io->ioMemOffset = 4 * slot;
        return TZC_OK;
    }

    const int32_t first_;
    Places locations_, slots_;
    int32_t knownSlots_[kMaxIoIndices];  // by known index; -1 for none yet
};

TZC_ERR placeInMemory(const NUR_Shader* shader, IoSymbols symbols, IoSide side, int32_t firstSlot) {
    MemorySlots slots(firstSlot);
    TZC_TRY(slots.addLocations(symbols, side));
    return slots.place(shader, symbols, side);
}

constexpr int32_t kTessLevelSlots = kTessLevelComponents / 4;

TZC_ERR placeSideInMemory(const TZC_LINK_CONTEXT& context, const NUR_Shader* shader, IoSide side) {
    IoLists lists(context.mm);
    TZC_TRY(tzcLNK_CollectIoLists(shader, side, &lists));
    const bool hasLevels =
        shader->kind == (side == IoSide::kInputs ? NUR_SHADER_TE : NUR_SHADER_TC);
    TZC_TRY(placeInMemory(shader, lists.perVertex, side, 0));
    return placeInMemory(shader, lists.perPatch, side, hasLevels ? kTessLevelSlots : 0);
}

}  // namespace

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
            if (!locationsEndBy(*inputs, context.hwConfig->caps.maxInputs)) {
                return TZC_REFUSE(TZC_ERR_TOO_MANY_INPUTS,
                                  "the vertex stage has inputs at location %u or above, which the "
                                  "chip lacks",
                                  context.hwConfig->caps.maxInputs);
            }
            TZC_TRY(indexInOrder(shader, *inputs, TZC_ERR_TOO_MANY_INPUTS));
        } else {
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
        if (shader->kind == NUR_SHADER_FRAGMENT &&
            !locationsEndBy(*outputs, context.renderTargetLimit)) {
            return TZC_REFUSE(TZC_ERR_TOO_MANY_OUTPUTS,
                              "the fragment stage has outputs at location %u or above, for which "
                              "there are no targets%s",
                              context.renderTargetLimit,
                              context.renderTargetLimit ? "" : "; ztInitGLSLCaps sets the limits");
        }
        TZC_TRY(byLocation ? indexByLocation(*outputs)
                           : indexInOrder(shader, *outputs, TZC_ERR_VERTEX_BUFFER_FULL));
    }
    return TZC_OK;
}

TZC_ERR tzc::indexRemainingIo(const NUR_Shader* shader, const IoLists& inputs,
                              const IoLists& outputs) {
    TZC_TRY(indexLatecomers(inputs.perVertex, shader->kind != NUR_SHADER_VERTEX));
    for (const IoList* list : {&inputs.perPatch, &outputs.perVertex, &outputs.perPatch}) {
        TZC_TRY(indexLatecomers(*list, true));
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

void tzcLNK_SetBuiltinMemOffset(uint32_t shaderKind, NUR_Symbol* io,
                                const BuiltinOffsets& offsets) {
    // The primitive id lies behind the two inner levels.
    constexpr int32_t kOuterLevels = 0, kInnerLevels = 4, kPatchPrimitiveId = 6;
    int32_t offset = kNoOffset;
    switch (io->nameId) {
        case NUR_NAME_GL_TESS_LEVEL_OUTER:
            offset = kOuterLevels;
            break;
        case NUR_NAME_GL_TESS_LEVEL_INNER:
            offset = kInnerLevels;
            break;
        case NUR_NAME_GL_POSITION:
        case NUR_NAME_GL_IN_GL_POSITION:
            offset = offsets.position;
            break;
        case NUR_NAME_GL_POINT_SIZE:
        case NUR_NAME_GL_IN_GL_POINT_SIZE:
            offset = offsets.pointSize;
            break;
        case NUR_NAME_GL_PRIMITIVE_ID:
            offset = shaderKind == NUR_SHADER_TE ? kPatchPrimitiveId : offsets.primitiveId;
            break;
        case NUR_NAME_GL_POINT_COORD:
            offset = offsets.pointCoord;
            break;
    }
    if (offset != kNoOffset) io->ioMemOffset = offset;
}

TZC_ERR tzcLNK_AssignFirstStageInputMemOffsets(const TZC_LINK_CONTEXT& context,
                                               NUR_Shader* shader) {
    if (!hasAttributeMemory(shader)) return TZC_OK;
    return placeSideInMemory(context, shader, IoSide::kInputs);
}

TZC_ERR tzcLNK_AssignLastStageOutputMemOffsets(const TZC_LINK_CONTEXT& context,
                                               NUR_Shader* shader) {
    if (!writesOutputsToMemory(shader, context.hwConfig)) return TZC_OK;
    return placeSideInMemory(context, shader, IoSide::kOutputs);
}

TZC_ERR tzc::assignLoneMemOffsets(const TZC_LINK_CONTEXT& context, NUR_Shader* shader) {
    TZC_TRY(tzcLNK_AssignFirstStageInputMemOffsets(context, shader));
    return tzcLNK_AssignLastStageOutputMemOffsets(context, shader);
}

TZC_ERR tzc::assignPatchOffsets(const TZC_LINK_CONTEXT& context, const NUR_Shader* control,
                                const NUR_Shader* evaluation) {
    IoLists outputs(context.mm), inputs(context.mm);
    TZC_TRY(tzcLNK_CollectIoLists(control, IoSide::kOutputs, &outputs));
    TZC_TRY(tzcLNK_CollectIoLists(evaluation, IoSide::kInputs, &inputs));
    for (const bool isPerPatch : {false, true}) {
        const auto listOf = [&](const IoLists& lists) -> const IoList& {
            return isPerPatch ? lists.perPatch : lists.perVertex;
        };
        MemorySlots slots(isPerPatch ? kTessLevelSlots : 0);
        TZC_TRY(slots.addLocations(listOf(outputs), IoSide::kOutputs));
        TZC_TRY(slots.addLocations(listOf(inputs), IoSide::kInputs));
        TZC_TRY(slots.place(control, listOf(outputs), IoSide::kOutputs));
        TZC_TRY(slots.place(evaluation, listOf(inputs), IoSide::kInputs));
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
