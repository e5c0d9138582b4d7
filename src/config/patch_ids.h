/* Applications that need a workaround, by the patch id that the driver gives them. Each workaround
 * has a set of its own; an id is switched on by adding it there. Only tests change them later. */
#ifndef CONFIG_PATCH_IDS_H
#define CONFIG_PATCH_IDS_H

#include <algorithm>
#include <cstdint>
#include <span>

namespace tzc {

using PatchIds = std::span<const uint32_t>;

inline bool isListed(PatchIds set, uint32_t patchId) {
    return std::find(set.begin(), set.end(), patchId) != set.end();
}

/* Pass options and code generation of the NUR path. */
inline PatchIds kNoFirstSchedulerApps;
inline PatchIds kNoAtomicPatchApps;
inline PatchIds kForceAtomicPatchApps;
inline PatchIds kSmallPropagationLimitApps;
inline PatchIds kPreciseTrigApps;
inline PatchIds kNoDual16SinCosApps;

/* The dual-16 decision. */
inline PatchIds kDual16TestedApps; /* in the shaders that suit it */
inline PatchIds kDual16AlwaysApps; /* in all that the legacy generator gets */

/* Legacy uniforms, optimiser and code generator. */
inline PatchIds kCutUniformArrayApps;
inline PatchIds kCutUniformArrayMoreApps; /* three matrices fewer */
inline PatchIds kMoreUniformVectorsApps;
inline PatchIds kCompareFunctionApps;
inline PatchIds kCompareFunctionInlineApps; /* of those: copies that have a CALL get own temps */
inline PatchIds kNoInlineBudgetApps;
inline PatchIds kKeepUnusedUniformApps;
inline PatchIds kLegacyTanApps; /* also min, max and the rounding of frac */
inline PatchIds kTruncatedDp3Apps;

/* Linking. */
inline PatchIds kConstantTexldApps;
inline PatchIds kAnyUniformPrecisionApps;
inline PatchIds kNoDual16RoundingApps;
inline PatchIds kKeepVertexAttributeApps;
inline PatchIds kPositionAttributeApps;
inline PatchIds kExactUniformCountApps;
inline PatchIds kShortConversionApps;

}  // namespace tzc

#endif
