/* Applications that need a workaround, by the patch id that the driver gives them. Each workaround
 * has a set of ids, and is on for these. All are empty as shipped; tests fill some. To add the ids
 * 17 and 42 to one:
 *
 *     inline constexpr uint32_t kPreciseTrigIds[] = {17, 42};
 *     inline PatchIds kPreciseTrigApps = kPreciseTrigIds;
 */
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
inline PatchIds kNoFirstSchedulerApps;      /* no scheduling before registers are allocated */
inline PatchIds kForceAtomicPatchApps;      /* runs hwpass/atomics_patch.cpp, */
inline PatchIds kNoAtomicPatchApps;         /* unless this switches it off */
inline PatchIds kSmallPropagationLimitApps; /* copies: in shorter functions only */
inline PatchIds kPreciseTrigApps;           /* large angles are reduced before a sine */
inline PatchIds kNoDual16SinCosApps;        /* no dual-16 mode for shaders with sines */

/* The dual-16 decision. */
inline PatchIds kDual16TestedApps; /* in the shaders that suit it */
inline PatchIds kDual16AlwaysApps; /* in all that the legacy generator gets */

/* Legacy uniforms, optimiser and code generator. */
inline PatchIds kCutUniformArrayApps;       /* arrays too long for a small chip are cut */
inline PatchIds kCutUniformArrayMoreApps;   /* three matrices fewer */
inline PatchIds kMoreUniformVectorsApps;    /* more constant registers than the chip names */
inline PatchIds kCompareFunctionApps;       /* see ztOPTIMIZER::compareFunctionWorkaround */
inline PatchIds kCompareFunctionInlineApps; /* of those: copies that have a CALL get own temps */
inline PatchIds kNoInlineBudgetApps;        /* inlines as much as the chip holds */
inline PatchIds kKeepUnusedUniformApps;     /* uniforms that no code reads get registers */
inline PatchIds kLegacyTanApps;    /* another tan; also min, max and the rounding of frac */
inline PatchIds kTruncatedDp3Apps; /* DP3 rounds toward zero */

/* Linking. */
inline PatchIds kConstantTexldApps;       /* a known texel takes the place of some reads */
inline PatchIds kAnyUniformPrecisionApps; /* stages may declare a uniform differently */
inline PatchIds kNoDual16RoundingApps;    /* two threads at once do not round toward zero */
inline PatchIds kKeepVertexAttributeApps; /* also those that no code reads */
inline PatchIds kPositionAttributeApps;   /* marks the attribute that becomes the position */
inline PatchIds kExactUniformCountApps;   /* a vec2 counts as two components, not four */
inline PatchIds kShortConversionApps;     /* truncated floats become 16-bit integers */

}  // namespace tzc

#endif
