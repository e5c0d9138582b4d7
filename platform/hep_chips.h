// The chips that a machine without one can pretend to have: one whose programs go the whole way
// through NUR, and variations of it by name.
#pragma once

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>
#include <random>
#include <string_view>
#include <vector>

#include "tzc/caps.h"

namespace chips {

// These features are the base of the chips that can be asked for by name. referenceCaps turns them
// on and fills in the limits, named then applies a Variation from the list or hands over to
// chanceCaps, and numbered suffixes switch single features last. Each step works on its own copy
// of the caps record, so one lookup does not affect another.
inline constexpr uint32_t kReferenceFeatures[] = {
    TZC_HW_TORVE0,      TZC_HW_FULL_LINKER,  TZC_HW_EXTENDED_INSTS,
    TZC_HW_IMMEDIATES,  TZC_HW_TEXLD_U,      TZC_HW_FLOOR_CEIL_SIGN,
    TZC_HW_IMAGE_INSTS, TZC_HW_SQRT_SIN_COS, TZC_HW_IMAGE_READ_2D,
};

// What the chips for linked programs have in common. The legacy generator derives the addresses of
// the code from the size of its area, and has five bits for the first sampler of a stage.
inline void setInstructionStates(ztHW_CAPS& caps, uint32_t areaSize, uint32_t limit,
                                 uint32_t vertexBase, uint32_t fragmentBase) {
    caps.threadRegCount = 64;
    // referenceCaps starts stages 4 and 5 at samplers 64 and 80, beyond the 31 that five bits can
    // hold; here they start at 0 and stage 0 at 16.
    caps.stageSamplerBase[0] = 16;
    caps.stageSamplerBase[4] = caps.stageSamplerBase[5] = 0;
    caps.instStateAreaSize = areaSize;
    // Only the two limits per stage change; instLimit keeps the value from referenceCaps.
    caps.vsInstLimit = caps.psInstLimit = limit;
    caps.vsInstStateBase = vertexBase;
    caps.psInstStateBase = fragmentBase;
}
inline void setSmallLimits(ztHW_CAPS& caps) {
    setInstructionStates(caps, 256, 256, 0x1000, 0x1800);
}
inline void setEs3Limits(ztHW_CAPS& caps) {
    setInstructionStates(caps, 1024, 512, 0x3000, 0x3000);
}
inline void setFullLimits(ztHW_CAPS& caps) {
    setInstructionStates(caps, 2048, 1024, 0x8000, 0x8000);
}
// One window for all constants, so that stages which overlap really collide.
inline void shareConstants(ztHW_CAPS& caps) {
    caps.constRegCount = caps.unifiedConstCount = 512;
    // The shares add up to the whole window: 192 + 3 * 32 + 224 = 512. A change to one must be
    // balanced by the others or by the count above.
    std::ranges::copy(std::array{192, 32, 32, 32, 224}, caps.stageConstRegCount);
    std::ranges::fill(caps.stageConstStateBase, 0xC000);
}
inline void setUnifiedLimits(ztHW_CAPS& caps) {
    setInstructionStates(caps, 1024, 1024, 0x3000, 0x3000);
    shareConstants(caps);
}

// named applies the removed features first, then the added ones, then setLimits, so a feature in
// both lists ends up on. "es3" relies on this: it removes the whole reference set and adds some of
// it back.
struct Variation {
    const char* name;
    std::vector<uint32_t> added;
    std::vector<uint32_t> removed = {};
    // Null keeps the limits of referenceCaps.
    void (*setLimits)(ztHW_CAPS&) = nullptr;
};

inline const std::vector<Variation>& variations() {
    static const std::vector<uint32_t> all(std::begin(kReferenceFeatures),
                                           std::end(kReferenceFeatures));
    static const std::vector<Variation> list = {
        {"reference", {}},
        {"all-stages",
         {TZC_HW_INST_STATES_V2, TZC_HW_GEOMETRY, TZC_HW_TESSELLATION, TZC_HW_IMAGE_ALL_STAGES}},
        {"dual16", {TZC_HW_DUAL16}},
        {"integer-division", {TZC_HW_INT32_DIV, TZC_HW_INT_DIV}},
        {"many-constant-reads", {TZC_HW_MANY_CONST_READS}},
        {"no-extended-instructions", {}, {TZC_HW_EXTENDED_INSTS}},
        {"no-immediates", {}, {TZC_HW_IMMEDIATES}},
        {"opencl", {TZC_HW_INTEGER, TZC_HW_INT_TYPE_FIELD, TZC_HW_INT_TYPE_FIELD2}},
        {"trigonometry-in-pi", {TZC_HW_DIV_TRIG_PI}},
        {"small",
         {TZC_HW_INTEGER, TZC_HW_INT_JMP_COMPARE, TZC_HW_F2I, TZC_HW_INT_TYPE_FIELD},
         {},
         setSmallLimits},
        {"unified",
         {TZC_HW_INTEGER, TZC_HW_DIV_TRIG_PI, TZC_HW_NARROW_INT, TZC_HW_INT_JMP_COMPARE,
          TZC_HW_SEPARATE_START_END_STATES, TZC_HW_UNIFIED_INST_STATES, TZC_HW_UNIFIED_CONST_REGS,
          TZC_HW_UNIFIED_SAMPLERS, TZC_HW_VERTEX_ID_INPUTS, TZC_HW_F2I, TZC_HW_INT_TYPE_FIELD2,
          TZC_HW_COMPUTE_ON_FRAGMENT_PIPE},
         {},
         setUnifiedLimits},
        {"full",
         {TZC_HW_UNIFORM_BLOCKS, TZC_HW_INST_STATES_V2, TZC_HW_GEOMETRY, TZC_HW_TESSELLATION,
          TZC_HW_INTEGER, TZC_HW_INT_JMP_COMPARE, TZC_HW_SEPARATE_START_END_STATES,
          TZC_HW_LAST_INST_STATE, TZC_HW_VERTEX_ID_INPUTS, TZC_HW_F2I, TZC_HW_INT_TYPE_FIELD,
          TZC_HW_INT_TYPE_FIELD2, TZC_HW_IMAGE_ALL_STAGES, TZC_HW_MEMORY_DEST,
          TZC_HW_COMPUTE_ON_FRAGMENT_PIPE, TZC_HW_SAMPLER_BASE_STATES, TZC_HW_STREAM_OUT,
          TZC_HW_VARYING_STATES_V2},
         {},
         setFullLimits},
        {"basic", {}, all, setSmallLimits},
        {"es3",
         {TZC_HW_TORVE0, TZC_HW_INTEGER, TZC_HW_FLOOR_CEIL_SIGN, TZC_HW_SQRT_SIN_COS,
          TZC_HW_IMMEDIATES, TZC_HW_INT_JMP_COMPARE, TZC_HW_VERTEX_ID_INPUTS,
          TZC_HW_KEEP_LINK_FLAG_8},
         all,
         setEs3Limits},
    };
    return list;
}

inline ztHW_CAPS referenceCaps() {
    // Starts from zero, so limits not named below are 0.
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
    // Sixteen samplers for each of six stages: the bases run 0, 16, 32, 48, 64, 80 and end at 96,
    // the count used for chips with sampler base states.
    for (uint32_t stage = 0; stage < 6; ++stage) caps.stageSamplerBase[stage] = 16 * stage;
    std::fill_n(caps.stageSamplerCount, 6, 16);
    caps.samplerCount = 32;  // without base states, an instruction must name each
    caps.maxStageSamplers = 16;
    caps.vtxBufferSizeKb = 16;
    caps.localMemorySize = 32768;
    caps.vertexReuseLimit = 4;
    caps.assumedWorkGroupSize = 128;
    caps.maxWorkGroupSize = 1024;
    caps.minWorkGroupSize = 1;
    caps.vsInstStateBase = 0x8000;
    caps.psInstStateBase = 0xA000;
    for (uint32_t stage = 0; stage < 5; ++stage) {
        // The step 0x500 is 1280, four times the 320 registers of a stage; stage 1 starts at
        // 0xC500 and stage 4 at 0xD400.
        caps.stageConstStateBase[stage] = 0xC000 + 0x500 * stage;
    }
    return caps;
}

// Any features and limits that may go together. An older one lacks the full linker.
inline ztHW_CAPS chanceCaps(uint32_t seed, bool isOlder) {
    // The same seed gives the same chip everywhere, since the standard fixes this generator's
    // sequence and the draws use plain remainders. Adding, dropping or reordering a draw changes
    // the chips behind existing seeds.
    std::mt19937 random(seed);
    ztHW_CAPS caps = referenceCaps();
    const auto set = [&](bool on, std::initializer_list<uint32_t> features) {
        for (const uint32_t feature : features) ztHW_SetFeature(&caps, feature, on);
    };
    const auto has = [&](uint32_t feature) { return ztHW_HasFeature(&caps, feature) != 0; };
    // Overwrites the reference features too; only the limits of referenceCaps survive.
    for (uint32_t& word : caps.features) word = random();
    set(false, {TZC_HW_FULL_LINKER});
    // These build on each other: code that works on addresses does so with integers.
    if (!isOlder) set(true, {TZC_HW_FULL_LINKER, TZC_HW_INTEGER});
    // Must come before the next test: integers turned on here still need the feature that the next
    // step adds for them.
    if (has(TZC_HW_UNIFORM_BLOCKS) || has(TZC_HW_B0_REGISTER)) set(true, {TZC_HW_INTEGER});
    if (has(TZC_HW_INTEGER))
        set(true, {TZC_HW_TORVE0});
    else
        set(false, {TZC_HW_VERTEX_ID_INPUTS});  // such ids are integers

    constexpr void (*kCodeAreas[])(ztHW_CAPS&) = {setSmallLimits, setEs3Limits, setFullLimits};
    const uint32_t area = random() % std::size(kCodeAreas);
    kCodeAreas[area](caps);
    // Chips with the smallest have no instruction cache, which comes with this feature.
    if (!area) set(false, {TZC_HW_SEPARATE_START_END_STATES});
    if (has(TZC_HW_UNIFIED_CONST_REGS)) shareConstants(caps);
    if (has(TZC_HW_SAMPLER_BASE_STATES)) caps.samplerCount = 96;
    // The remainder binds tighter than the shift, so this gives 1, 2, 4 or 8.
    caps.threadBudget = 1 << random() % 4;
    caps.localMemorySize = 8192 << random() % 3;
    caps.tempRegFileSize = 512 << random() % 2;
    caps.vtxBufferSizeKb = 8 << random() % 3;
    caps.assumedWorkGroupSize = 32 << random() % 3;
    return caps;
}

// Of a number in a chip's name, from `at` on.
inline uint32_t numberIn(std::string_view name, size_t at) {
    // Stays 0 when there are no digits or the number is too large, so "chance" alone means seed 0.
    uint32_t number = 0;
    std::from_chars(name.data() + at, name.data() + name.size(), number);
    return number;
}

// "chance17" and "older17" are of chance, and "full+40-62" has feature 40 and lacks 62.
inline std::optional<ztHW_CAPS> named(std::string_view name) {
    constexpr std::string_view kDigits = "0123456789";
    // Index of the first trailing digit, or the length when there is none. In "full+40-62" it is
    // 8, with the '-' at 7. A name made up of digits gives 0, because npos + 1 wraps.
    const size_t number = name.find_last_not_of(kDigits) + 1;
    // Needs a base name before the sign and digits after it, so the hyphen in "no-immediates" is
    // not taken for a suffix.
    if (number > 1 && number < name.size() &&
        (name[number - 1] == '+' || name[number - 1] == '-')) {
        // Strips one suffix per call: "full+40-62" asks for "full+40", which asks for "full". The
        // features are then set from left to right, so the last mention of a feature wins. An
        // unknown base name comes back empty through all levels.
        std::optional<ztHW_CAPS> caps = named(name.substr(0, number - 1));
        // Changes the feature alone; limits already derived from the base name stay as they are.
        if (caps) ztHW_SetFeature(&*caps, numberIn(name, number), name[number - 1] == '+');
        return caps;
    }
    for (const std::string_view kind : {"chance", "older"})
        if (name.substr(0, number) == kind)
            return chanceCaps(numberIn(name, number), kind == "older");
    // Names with digits of their own, such as "dual16" and "es3", get here whole, since neither
    // test above matches them.
    const auto variation = std::ranges::find(variations(), name, &Variation::name);
    if (variation == variations().end()) return std::nullopt;
    ztHW_CAPS caps = referenceCaps();
    for (uint32_t feature : variation->removed) ztHW_SetFeature(&caps, feature, false);
    for (uint32_t feature : variation->added) ztHW_SetFeature(&caps, feature, true);
    // Tested after both lists have been applied, so it sees the final features.
    if (ztHW_HasFeature(&caps, TZC_HW_SAMPLER_BASE_STATES)) caps.samplerCount = 96;
    if (variation->setLimits) variation->setLimits(caps);
    return caps;
}

}  // namespace chips
