// What many rooms ask of the chip: of the process's own, or of the one that a request names.
#pragma once

#include <algorithm>

#include "config/patch_ids.h"
#include "tzc/caps.h"
#include "tzc/compile.h"
#include "tzc/options.h"

namespace tzc {

inline bool chipHas(uint32_t feature) {
    return ztHW_HasFeature(ztGetHWCaps(), feature);
}

// The threads that a shader core runs in step, each in a lane with its own part of the registers.
// ztHW_CAPS::threadBudget is the number of cores, whatever its name says.
inline constexpr uint32_t kThreadsPerCore = 4;

// Whether programs go the whole way through NUR, by the chip and the options.
inline bool usesFullLinker(const ztHW_CAPS* caps = ztGetHWCaps()) {
    return ztUseFullNewLinker(ztHW_HasFeature(caps, TZC_HW_FULL_LINKER));
}
inline bool usesFullLinker(const TZC_HW_CONFIG* hw) {
    return ztUseFullNewLinker(tzcHW_HasFeature(hw, TZC_HW_FULL_LINKER));
}

// The invocations that a work group may have; some chips do not say.
inline uint32_t mostInvocations(const ztHW_CAPS& caps) {
    return caps.maxWorkGroupSize ? std::max(caps.maxWorkGroupSize,
                                            ztGetGLSLCaps()->words[ztGLSL_WORK_GROUP_INVOCATIONS])
                                 : UINT32_MAX;
}

// The constant registers that the uniforms of a legacy shader may fill. All stages but the vertex
// stage count as the fragment stage.
inline uint32_t uniformVectorLimit(const ztHW_CAPS& caps, uint32_t patchId, bool isVertex) {
    constexpr uint32_t kRaisedVertexLimit = 256, kRaisedFragmentLimit = 224;
    const std::span limits(caps.stageConstRegCount);
    const uint32_t limit = isVertex ? limits.front() : limits.back();
    if (!isListed(kMoreUniformVectorsApps, patchId)) return limit;
    return std::max(limit, isVertex ? kRaisedVertexLimit : kRaisedFragmentLimit);
}

}  // namespace tzc
