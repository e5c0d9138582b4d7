// The places of those inputs and outputs that lie in memory, and not in registers: tessellation and
// geometry stages find what other vertices have there. Each takes slots of four channels.
#include "nur/symbol/builtin_names.h"
#include "profile/io_places.h"
#include "support/try.h"

using namespace tzc;

namespace {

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
