/*
 * Keeps the process's global chip record in step with the chip that a test asks for. useChip finds
 * the record for a name, useCaps sets the option words, and publish copies the record into the
 * global one and derives the GLSL limits from there; setChipFeature goes through publish too.
 */
#include "bed/chip.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "hep_chips.h"
#include "tzc/libraries.h"
#include "tzc/options.h"
#include "tzc/shader_api.h"

namespace {

// Made at the first call and then shared by all chips of the process.
TZC_PRIVATE_DATA* driverContext() {
    static TZC_PRIVATE_DATA* const context = [] {
        TZC_PRIVATE_DATA* made = nullptr;
        (void)tzcCreatePrivateData(nullptr, &made);
        return made;
    }();
    return context;
}

void publish(const TZC_HW_CONFIG& chip) {
    // Must come before the copy, after which the two records no longer differ.
    if (std::memcmp(ztGetHWCaps(), &chip.caps, sizeof chip.caps)) forgetLibraries();
    *ztGetHWCaps() = chip.caps;
    (void)ztInitGLSLCaps(ztGetGLSLCaps());
}

}  // namespace

TZC_HW_CONFIG useChip(std::string_view name) {
    const std::optional<ztHW_CAPS> caps = chips::named(name);
    if (!caps) {
        std::fprintf(stderr, "There is no chip '%.*s'.\n", static_cast<int>(name.size()),
                     name.data());
        std::abort();
    }
    return useCaps(*caps);
}

TZC_HW_CONFIG useCaps(const ztHW_CAPS& caps) {
    const TZC_HW_CONFIG chip = {caps, driverContext()};
    ztGetOptimizerOption()[ztOPTION_NURCG_FORCED] = 0;
    ztGetOptimizerOption()[ztOPTION_LIB_SHADER_FILE] = ztLIB_FILE_NONE;
    publish(chip);
    return chip;
}

std::vector<std::string> chipNames() {
    std::vector<std::string> names;
    for (const chips::Variation& variation : chips::variations()) {
        const bool isOlder = std::ranges::count(variation.removed, TZC_HW_FULL_LINKER) != 0;
        if (!isOlder) names.push_back(variation.name);
    }
    return names;
}

std::string anyChip(uint32_t seed) {
    static const std::vector<std::string> names = chipNames();
    // Seed 17 gives "chance17"; seed 6 gives the name at 3, modulo the number of names.
    return seed % 2 ? "chance" + std::to_string(seed) : names[seed / 2 % names.size()];
}

// Publishes the whole record, so an outdated copy of the chip would also bring back its other
// features.
void setChipFeature(TZC_HW_CONFIG& chip, uint32_t feature, bool on) {
    ztHW_SetFeature(&chip.caps, feature, on);
    publish(chip);
}

void forgetLibraries() {
    (void)ztSHADER_FreeRecompilerLibrary();
    (void)ztSHADER_FreeBlendLibrary();
    (void)ztFreeCLPatchLibrary();
    (void)tzcFreeNurIntrinsicLib();
}
