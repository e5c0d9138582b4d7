// Steps of a link that are not built. One that a right result needs fails.
#include "legacy/link/missing_steps.h"

#include "legacy/tree/tree.h"

// Packs the shaders of a link and refuses those that need more preparation than that, while the
// step for the legacy generator only reports failure. Both definitions are weak, so a strong one
// of the same name elsewhere in the program replaces them without a clash.
#define MISSING_STEP __attribute__((weak)) ztSTATUS

using namespace tzc;

namespace {

bool needsPreparation(const ztSHADER* shader) {
    constexpr uint32_t kFlags = ztSHADER_FLAG_NEEDS_BUILTINS | ztSHADER_FLAG_NEEDS_INT64 |
                                ztSHADER_FLAG_EXTERN_FUNCTIONS | ztSHADER_FLAG_NEEDS_CENTROID;
    // For a built-in, nameLength holds its ztBUILTIN number, not a length.
    const auto isId = [](const ztVARIABLE* variable) {
        return variable->nameLength == ztBUILTIN_VERTEX_ID ||
               variable->nameLength == ztBUILTIN_INSTANCE_ID;
    };
    const auto isHelper = [](const ztATTRIBUTE* attribute) {
        return attribute->nameLength == ztBUILTIN_HELPER_INVOCATION;
    };
    const auto isCounter = [](const ztUNIFORM* uniform) {
        return sl::typeInfoOf(uniform).category == ztCATEGORY_ATOMIC;
    };
    const auto isAssignment = [](const ztSL_INSTRUCTION& inst) {
        return inst.opcode == ztSL_SAMPLER_ASSIGN;
    };
    // One hit is enough, and the walk over the code comes last, only when all else found nothing.
    return (shader->flags & kFlags) || shader->feedbackVaryingCount || shader->blendModeQualifier ||
           functionsOf(shader).find(sl::isFromBuiltinLibrary) || variablesOf(shader).find(isId) ||
           attributesOf(shader).find(isHelper) || uniformsOf(shader).find(isCounter) ||
           std::ranges::any_of(codeOf(shader), isAssignment);
}

}  // namespace

MISSING_STEP ztPreLinkShaders(ztSHADER** slots, uint32_t) {
    for (ztSHADER* shader : Members<ztSHADER>(slots, tree::kSlotCount)) {
        // Checked before packing, so a refused shader stays unpacked, but those in earlier slots
        // are packed by then.
        if (needsPreparation(shader)) return ztSTATUS_LIBRARY_UNAVAILABLE;
        TZC_TRY(ztSHADER_Pack(shader));
    }
    return ztSTATUS_OK;
}

MISSING_STEP _ztLinkForLegacyGenerator(void) {
    return ztSTATUS_INVALID_REQUEST;
}
