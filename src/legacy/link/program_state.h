// What a ztPROGRAM_STATE holds: a driver keeps it, hands it to the next link or load, and frees it.
#pragma once

#include "legacy/shader/views.h"
#include "support/destroyed.h"
#include "tzc/legacy/link.h"

namespace tzc::tree {

// A piece of video memory that the hints own.
struct VideoMemory {
    void** node;  // leads to null where the program has none
    uint32_t type;
    uint32_t patch;       // TZC_HW_PATCH: which places in the states have its address
    const char* loadTag;  // for whoever allocates it, and whoever frees it
    const char* freeTag;
};
// All of them, in the order in which a program is stored.
std::array<VideoMemory, TZC_HW_PATCH_COUNT> videoMemoriesOf(ztHINTS* hints);

// Beside the stages in ztHINTS.programmedStages: ztHINTS_Destroy() has freed some of it. What is
// left runs nowhere.
inline constexpr uint32_t kHasLostMemory = 1u << 31;

ztSTATUS checkHintsNotDestroyed(const ztHINTS* hints);

// A link goes on with the program that it finds, or frees it. This makes it ignore what lies in a
// record that was never zeroed, with a warning.
void ignoreGarbage(ztPROGRAM_STATE* state);
// For a state that is about to be overwritten: a program that it still holds would never be freed.
void warnOfHeldProgram(const ztPROGRAM_STATE& state);
// Gives the status. A stage may have been generated before the next one failed, so after a failure
// the state is freed.
ztSTATUS emptiedOnFailure(ztPROGRAM_STATE* state, ztSTATUS status);

}  // namespace tzc::tree
