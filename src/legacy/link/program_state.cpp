/*
 * Tells whether a ztPROGRAM_STATE holds a program, and frees what it owns. The guess in
 * holdsProgram() decides both for ignoreGarbage(), which zeroes a record that fails it, and for
 * warnOfHeldProgram(), which only warns. Freeing runs from ztFreeProgramState() through
 * ztHINTS_Destroy(), which walks the table of videoMemoriesOf(), and must reach the video memory
 * before the hints that point to it are released. emptiedOnFailure() takes the same path after a
 * failure.
 */
#include "legacy/link/program_state.h"

#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "tzc/legacy/binary.h"

using namespace tzc;

namespace {

// The patchOffsets do not count: a state with nothing else set is empty, and ignoreGarbage()
// leaves it as it is.
bool isEmpty(const ztPROGRAM_STATE& state) {
    return !state.stateBuffer && !state.stateBufferSize && !state.stateDelta &&
           !state.stateDeltaSize && !state.hints;
}

// Random bytes are hardly ever like one.
bool holdsProgram(const ztPROGRAM_STATE& state) {
    const auto isAligned = [](const void* memory) {
        return reinterpret_cast<uintptr_t>(memory) % alignof(void*) == 0;
    };
    // A driver that loads a compute program gives the places of its link, also those in stateDelta,
    // which itself may be null then.
    const auto fits = [&](const uint32_t* buffer, uint32_t size, std::span<const uint32_t> places) {
        // Places count 32-bit words while size counts bytes: with a size of 16, places 1 to 3 pass
        // and 4 does not. Place 0 passes for any size, and without a buffer every place does.
        const auto isInside = [&](uint32_t at) { return !at || !buffer || at < size / 4; };
        return !buffer == !size && size % 4 == 0 && isAligned(buffer) &&
               std::ranges::all_of(places, isInside);
    };
    const TZC_HW_PATCH_OFFSETS& places = state.patchOffsets;
    return state.stateBuffer && isAligned(state.hints) && !isDestroyed(state.hints) &&
           fits(state.stateBuffer, state.stateBufferSize, places.stateBufferOffsets) &&
           fits(state.stateDelta, state.stateDeltaSize, places.stateDeltaOffsets);
}

}  // namespace

namespace tzc::tree {

std::array<VideoMemory, TZC_HW_PATCH_COUNT> videoMemoriesOf(ztHINTS* hints) {
    constexpr const char* kTemps = "temp register spill memory";
    constexpr const char* kConstants = "immediate constant spill memory";
    std::array<VideoMemory, TZC_HW_PATCH_COUNT> all;
    // Nothing checks the end of the array: three entries for each slot and one for the shared
    // memory must fit in TZC_HW_PATCH_COUNT. The entries point into the hints, so they are of use
    // only while those live.
    auto next = all.begin();
    for (uint32_t slot = 0; slot < ztHINTS_MEMORY_SLOT_COUNT; ++slot) {
        *next++ = {&hints->instMemNode[slot], HEP_VIDEO_MEMORY_INSTRUCTIONS,
                   TZC_HW_PATCH_INSTRUCTIONS + slot, "video memory for loading CL kernel",
                   "instruction memory"};
        *next++ = {&hints->tempSpillNode[slot], HEP_VIDEO_MEMORY_DATA,
                   TZC_HW_PATCH_TEMP_SPILL + slot, kTemps, kTemps};
        *next++ = {&hints->immSpillNode[slot], HEP_VIDEO_MEMORY_DATA,
                   TZC_HW_PATCH_CONST_SPILL + slot, kConstants, kConstants};
    }
    *next = {&hints->sharedMemNode, HEP_VIDEO_MEMORY_DATA, TZC_HW_PATCH_SHARED_MEMORY,
             "shared memory", "share variable memory"};
    return all;
}

ztSTATUS checkHintsNotDestroyed(const ztHINTS* hints) {
    return checkNotDestroyed(hints, "program of the ztPROGRAM_STATE");
}

void ignoreGarbage(ztPROGRAM_STATE* state) {
    // Garbage is overwritten and not freed, since its pointers may lead anywhere.
    if (!state || isEmpty(*state) || holdsProgram(*state)) return;
    TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
             "the ztPROGRAM_STATE was not zeroed before the link, and holds no program");
    *state = {};
}

void warnOfHeldProgram(const ztPROGRAM_STATE& state) {
    if (!holdsProgram(state)) return;
    TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
             "the ztPROGRAM_STATE still has a program, which is lost: "
             "ztFreeProgramState frees it");
}

ztSTATUS emptiedOnFailure(ztPROGRAM_STATE* state, ztSTATUS status) {
    // The result of the free is dropped so that the caller sees the first failure. Zeroing
    // afterwards also clears the patchOffsets, which the free leaves, and whatever remains when it
    // returns early.
    if (!failed(status) || !state) return status;
    (void)ztFreeProgramState(state);
    *state = {};
    return status;
}

}  // namespace tzc::tree

ztSTATUS ztHINTS_Destroy(ztHINTS* hints) {
    if (!hints) return ztSTATUS_OK;
    for (const tree::VideoMemory& memory : tree::videoMemoriesOf(hints)) {
        // Nodes are set to null once freed, so a second call finds nothing to do.
        if (!*memory.node) continue;
        (void)ztoSHADER_FreeVidMem(nullptr, memory.type, memory.freeTag, *memory.node);
        *memory.node = nullptr;
        hints->programmedStages |= tree::kHasLostMemory;
    }
    return ztSTATUS_OK;
}

ztSTATUS ztFreeProgramState(ztPROGRAM_STATE* state) {
    if (!state) return ztSTATUS_OK;
    // Comes before any release, so a refused state is left untouched.
    TZC_TRY(tree::checkHintsNotDestroyed(state->hints));
    if (state->hints) {
        TZC_TRY(ztHINTS_Destroy(state->hints));
        rememberDestroyed(state->hints);
    }
    sl::release(state->hints);
    sl::release(state->stateBuffer);
    sl::release(state->stateDelta);
    // Sizes go with their buffers: holdsProgram() rejects a null buffer with a size.
    state->stateBufferSize = state->stateDeltaSize = 0;
    return ztSTATUS_OK;
}

uint32_t ztHINTS_GetSamplerBaseOffset(const ztHINTS* hints, const ztSHADER* shader) {
    if (!hints || failed(checkAlive(shader))) return 0;
    // The order is that of samplerBaseOffsets: a fragment shader is found at 4 and reads entry 4.
    static constexpr uint32_t kTypes[ztHINTS_STAGE_SLOT_COUNT] = {
        ztSHADER_TYPE_VERTEX,   ztSHADER_TYPE_TCS,     ztSHADER_TYPE_TES, ztSHADER_TYPE_GEOMETRY,
        ztSHADER_TYPE_FRAGMENT, ztSHADER_TYPE_COMPUTE, ztSHADER_TYPE_CL};
    const uint32_t* found = std::ranges::find(kTypes, shader->type);
    // A type that is not listed reads entry 0, the one for vertex shaders.
    return hints->samplerBaseOffsets[found == std::end(kTypes) ? 0 : found - kTypes];
}
