// Whether the legacy generator runs two threads of a fragment shader at a time, on 16 bits each.
#include "config/chip.h"
#include "config/gates.h"
#include "config/patch_ids.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"
#include "support/try.h"

using namespace tzc;

namespace {

// Any other mode is never.
enum Dual16Mode {
    kDual16ByApplication = 1,  // only for those on two lists
    kDual16ByShader = 2,
    kDual16Always = 3
};
constexpr uint32_t kMostDual16Instructions = 1023;

// The generator relies on none of these conditions: two of the cases below do without them.
bool suitsDual16(const ztSHADER* shader, const ztSHADER_INFO* info) {
    ztSHADER_INFO own{};
    if (!info && failed(ztSHADER_CollectShaderInfo(shader, &own))) return false;
    if (!info) info = &own;
    return !info->usesHighPrecision && !info->usesIntegerTarget && !info->usesVertexIdTemp &&
           !info->usesInstanceIdTemp && !info->forbidsDual16 &&
           info->instructionEstimate <= kMostDual16Instructions && !info->opcodeCount[ztSL_CALL];
}

}  // namespace

uint32_t ztSHADER_IsDual16Shader(const ztSHADER* shader, const ztSHADER_INFO* info) {
    if (failed(checkAlive(shader))) return 0;
    if (shader->type != ztSHADER_TYPE_FRAGMENT || shader->clientApiVersion == ztCLIENT_GL ||
        shader->clientApiVersion == ztCLIENT_VG || sl::languageOf(shader) == ztLANGUAGE_VG)
        return 0;
    switch (ztGetDual16Mode(chipHas(TZC_HW_FULL_LINKER))) {
        case kDual16ByApplication:
            return isListed(kDual16AlwaysApps, *ztGetPatchId()) ||
                   (isListed(kDual16TestedApps, *ztGetPatchId()) && suitsDual16(shader, info));
        case kDual16ByShader:
            return suitsDual16(shader, info);
        case kDual16Always:
            return 1;
        default:
            return 0;
    }
}
