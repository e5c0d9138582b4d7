#include "bed/chip.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "tzc/options.h"

namespace {

constexpr uint32_t kReferenceFeatures[] = {
    TZC_HW_TORVE0,      TZC_HW_FULL_LINKER,  TZC_HW_EXTENDED_INSTS,
    TZC_HW_IMMEDIATES,  TZC_HW_TEXLD_U,      TZC_HW_FLOOR_CEIL_SIGN,
    TZC_HW_IMAGE_INSTS, TZC_HW_SQRT_SIN_COS, TZC_HW_IMAGE_READ_2D,
};

struct Variation {
    const char* name;
    std::vector<uint32_t> added;
    std::vector<uint32_t> removed;
};

const std::vector<Variation>& variations() {
    static const std::vector<Variation> list = {
        {"reference", {}, {}},
        {"all-stages",
         {TZC_HW_INST_STATES_V2, TZC_HW_GEOMETRY, TZC_HW_TESSELLATION, TZC_HW_IMAGE_ALL_STAGES},
         {}},
        {"dual16", {TZC_HW_DUAL16}, {}},
        {"integer-division", {TZC_HW_INT32_DIV, TZC_HW_INT_DIV}, {}},
        {"many-constant-reads", {TZC_HW_MANY_CONST_READS}, {}},
        {"no-extended-instructions", {}, {TZC_HW_EXTENDED_INSTS}},
        {"no-immediates", {}, {TZC_HW_IMMEDIATES}},
        {"opencl", {TZC_HW_INTEGER, TZC_HW_INT_TYPE_FIELD, TZC_HW_INT_TYPE_FIELD2}, {}},
        {"trigonometry-in-pi", {TZC_HW_DIV_TRIG_PI}, {}},
        {"unified",
         {TZC_HW_UNIFIED_INST_STATES, TZC_HW_UNIFIED_CONST_REGS, TZC_HW_UNIFIED_SAMPLERS},
         {}},
    };
    return list;
}

ztHW_CAPS referenceCaps() {
    ztHW_CAPS caps = {};
    for (uint32_t feature : kReferenceFeatures) ztHW_SetFeature(&caps, feature, true);
    caps.chipModel = 0x100;
    caps.chipRevision = 0x1;
    caps.threadBudget = 8;
    caps.threadsPerCore = 256;
    caps.maxVaryingSlot = 16;
    caps.maxInputs = 16;
    caps.renderTargetCount = 8;
    caps.tempRegFileSize = 512;
    caps.instStateAreaSize = 2048;
    caps.instLimit = caps.vsInstLimit = caps.psInstLimit = 1024;
    caps.constRegCount = 320;
    caps.unifiedConstCount = 576;
    std::fill_n(caps.stageConstRegCount, 5, 320);
    for (uint32_t stage = 0; stage < 6; ++stage) caps.stageSamplerBase[stage] = 16 * stage;
    std::fill_n(caps.stageSamplerCount, 6, 16);
    caps.samplerCount = 96;
    caps.maxStageSamplers = 16;
    caps.vtxBufferSizeKb = 16;
    caps.localMemorySize = 32768;
    caps.vtxBufferBaseLimit = 4;
    caps.assumedWorkGroupSize = 128;
    caps.maxWorkGroupSize = 1024;
    caps.minWorkGroupSize = 1;
    caps.vsInstStateBase = 0x8000;
    caps.psInstStateBase = 0xA000;
    for (uint32_t stage = 0; stage < 5; ++stage) {
        caps.stageConstStateBase[stage] = 0xC000 + 0x500 * stage;
    }
    return caps;
}

void publish(const TZC_HW_CONFIG& chip) {
    *ztGetHWCaps() = chip.caps;
    ztInitGLSLCaps(ztGetGLSLCaps());
}

}  // namespace

TZC_HW_CONFIG useChip(std::string_view name) {
    const auto& all = variations();
    const auto variation =
        std::find_if(all.begin(), all.end(), [&](const Variation& v) { return name == v.name; });
    if (variation == all.end()) {
        std::fprintf(stderr, "There is no chip '%.*s'.\n", static_cast<int>(name.size()),
                     name.data());
        std::abort();
    }
    TZC_HW_CONFIG chip = {referenceCaps(), nullptr};
    for (uint32_t feature : variation->added) ztHW_SetFeature(&chip.caps, feature, true);
    for (uint32_t feature : variation->removed) ztHW_SetFeature(&chip.caps, feature, false);
    *ztGetPatchId() = 0;
    ztGetOptimizerOption()[ztOPTION_NURCG_FORCED] = 0;
    publish(chip);
    return chip;
}

std::vector<std::string> chipNames() {
    std::vector<std::string> names;
    for (const Variation& variation : variations()) names.push_back(variation.name);
    return names;
}

void setChipFeature(TZC_HW_CONFIG& chip, uint32_t feature, bool on) {
    ztHW_SetFeature(&chip.caps, feature, on);
    publish(chip);
}
