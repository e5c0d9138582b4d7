/* Applications that need a workaround, by the patch id that the driver gives them. Each workaround
 * has a set of its own; an id is switched on by adding it there. */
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
inline constexpr PatchIds kNoFirstSchedulerApps;
inline constexpr PatchIds kNoAtomicPatchApps;
inline constexpr PatchIds kForceAtomicPatchApps;
inline constexpr PatchIds kSmallPropagationLimitApps;
inline constexpr PatchIds kPreciseTrigApps;
inline constexpr PatchIds kNoDual16SinCosApps;

/* The dual-16 decision of the legacy side. */
inline constexpr PatchIds kDual16TestedApps;
inline constexpr PatchIds kDual16AlwaysApps;

/* Legacy uniforms, optimiser and code generator. */
inline constexpr PatchIds kCutUniformArrayApps;
inline constexpr PatchIds kCutUniformArrayMoreApps; /* three matrices fewer */
inline constexpr PatchIds kMoreUniformVectorsApps;
inline constexpr PatchIds kCompareFunctionApps;
inline constexpr PatchIds kCompareFunctionInlineApps; /* of those: inline only without a CALL */
inline constexpr PatchIds kNoInlineBudgetApps;
inline constexpr PatchIds kKeepUnusedUniformApps;
inline constexpr PatchIds kLegacyTanApps; /* also min, max and the rounding of frac */
inline constexpr PatchIds kLegacyCodegenApps;

/* Linking. */
inline constexpr PatchIds kConstantTexldApps;
inline constexpr PatchIds kAnyUniformPrecisionApps;
inline constexpr PatchIds kNoDual16RoundingApps;
inline constexpr PatchIds kKeepVertexAttributeApps;
inline constexpr PatchIds kPositionAttributeApps;
inline constexpr PatchIds kExactUniformCountApps;
inline constexpr PatchIds kShortConversionApps;

}  // namespace tzc

#endif
